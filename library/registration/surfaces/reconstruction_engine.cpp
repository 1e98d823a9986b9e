/*
 * Wraps the C functions of an engine that is loaded at run time. Each Engine loads the function
 * table, creates a handle and passes settings and tasks through it; statuses go through
 * CheckResult, which turns them into exceptions. In the other direction, the engine calls back
 * through plain functions whose `user` pointer leads to the caller's log or progress function.
 * Paths are split into a container and a rest, so that only the rest is normalised before the
 * engine gets it.
 */
#include "registration/surfaces/reconstruction_engine.h"

#include "platform/core/containers.h"
#include "platform/core/file.h"
#include "platform/core/properties_in.h"
#include "platform/raster_store/files.h"
#include "common/module.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <dlfcn.h>
#include <filesystem>
#include <regex>

namespace vexa::zn {
namespace {

constexpr auto fileName = "libzn.so";

// The engine fills this structure, so order and sizes must stay. The id ends at byte 28, and four
// bytes of padding bring the pointer to 32.
struct NativeMessage {
    int64_t seconds;
    int32_t level;
    std::array<uint8_t, 16> id;
    const char* text;
};
static_assert(offsetof(NativeMessage, id) == 12 && offsetof(NativeMessage, text) == 32, "as the engine has it");

using LogCallback = int32_t (*)(void* user, const NativeMessage* message);
using ProgressCallback = int32_t (*)(void* user, double done);

// Calls a function of the caller. No exception may pass through the engine.
int32_t passOn(auto&& call) noexcept {
    try {
        call();
        // The engine only learns 0 or 1; the exception's text is lost here.
        return 0;
    } catch (...) {
        return 1;
    }
}

}  // namespace

// The signatures are a contract with the engine: looking up a name yields a bare address, so
// neither the compiler nor the loader notices a wrong argument.
struct Engine::Library {
    int32_t (*create)(void** handle, LogCallback log, void* user);
    void (*destroy)(void* handle);
    int32_t (*getError)(void* handle, char* text, int32_t size);
    int32_t (*setOption)(void* handle, const char* path, const char* key, const char* value);
    int32_t (*setDataHomes)(void* handle, const char* folders);
    int32_t (*setLearning)(void* handle, const char* folder);
    int32_t (*setFolder)(void* handle, const char* folder);
    int32_t (*process)(void* handle, const char* task, ProgressCallback progress, void* user);
    int32_t (*cancel)(void* handle);

    Library() {
        const std::string own = libraryFolder() + "/" + fileName;
        // A copy in our own folder comes first, else the loader searches for the bare name.
        // RTLD_NOW makes unresolved symbols fail here and not in the middle of a task.
        // RTLD_NODELETE keeps the library in memory, and later engines get the same one again.
        file_ = dlopen(fileExists(own) ? own.c_str() : fileName, RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
        if (!file_) fail(E_FAIL, std::string("Failed to load ") + fileName);
        for (const char* name :
             {"zn_get_version", "zn_get_build_id", "zn_get_current_executable", "zn_engine_set_name",
              "zn_engine_set_child_process_executable", "zn_engine_setup_as_child", "zn_engine_process_as_child",
              "zn_engine_add_auxiliary_data", "zn_engine_get_auxiliary_data", "zn_engine_estimate_storage_requirements",
              "zn_engine_query_total_resolution", "zn_engine_generate_tasks", "zn_engine_get_iteration_info",
              "zn_engine_get_stage_info", "zn_engine_get_tasks", "zn_engine_get_progress",
              "zn_engine_get_task_progress", "zn_engine_get_task_log", "zn_engine_generate_metadata"})
            find(name);  // a missing one means another version, whose arguments may differ as well
        find("zn_engine_create", create);
        find("zn_engine_destroy", destroy);
        find("zn_engine_get_error", getError);
        find("zn_engine_set_vsi_path_option", setOption);
        find("zn_engine_set_projection_engine_data_homes", setDataHomes);
        find("zn_engine_set_deep_learning_environment", setLearning);
        find("zn_engine_set_processing_directory", setFolder);
        find("zn_engine_process", process);
        find("zn_engine_cancel_processing", cancel);
    }

private:
    void* find(const char* name) const {
        void* const found = dlsym(file_, name);
        if (!found) fail(E_FAIL, "Failed to resolve function symbol");
        return found;
    }
    // The type of the member that is passed in decides the cast, so each name must go with its own
    // member.
    template<class Function> void find(const char* name, Function& function) const {
        function = reinterpret_cast<Function>(find(name));
    }
    void* file_;
};

Engine::Engine(const std::string& folder, Log log) : library_(std::make_unique<const Library>()), log_(std::move(log)) {
    // Only a lambda without captures converts to a C function pointer, so the log travels as
    // `user`. That is the address of `log_`, and this object must therefore stay in place while
    // the handle lives.
    const LogCallback callback = [](void* user, const NativeMessage* message) {
        return passOn([&] {
            constexpr int64_t unitsInSecond = 10'000'000;
            // Three seconds become 30,000,000 units. The id stays empty when all its bytes are 0.
            LogMsg told{message->seconds * unitsInSecond, message->level, {}, message->text ? message->text : ""};
            if (std::ranges::any_of(message->id, [](uint8_t byte) { return byte != 0; }))
                std::memcpy(&told.id.emplace(), message->id.data(), sizeof(Guid));
            (*static_cast<const Log*>(user))(told);
        });
    };
    void* const user = const_cast<Log*>(&log_);
    if (library_->create(&handle_, log_ ? callback : nullptr, log_ ? user : nullptr) != 0)
        fail(E_FAIL, "Could not create engine");
    // The destructor doesn't run when a constructor raises, so the handle has to be destroyed
    // here.
    try {
        if (!folder.empty()) SetProcessingDirectory(folder);
    } catch (...) {
        library_->destroy(handle_);
        throw;
    }
}
// The body runs before the members are destroyed, so the function table still exists for this
// call.
Engine::~Engine() { library_->destroy(handle_); }

void Engine::CheckResult(int32_t status) const {
    constexpr int32_t cancelled = 2;
    if (status == 0) return;
    if (status == cancelled) throw ProcessingCancelled();
    std::array<char, 8192> text{};
    const bool isTold = library_->getError(handle_, text.data(), text.size()) == 0;
    // Ends the text even if the engine has filled the whole buffer; at most 8191 characters
    // remain.
    text.back() = 0;
    fail(E_FAIL, isTold ? text.data() : "Unknown error occurred");
}

// Joins the folders as "/a;/b". An empty list leaves the engine's own setting alone.
void Engine::SetProjectionEngineDataHomes(std::span<const std::string> folders) {
    std::string all;
    for (const std::string& folder : folders) all += (all.empty() ? "" : ";") + folder;
    if (!all.empty()) CheckResult(library_->setDataHomes(handle_, all.c_str()));
}
void Engine::SetDeepLearningEnvironment(const std::string& folder) {
    CheckResult(library_->setLearning(handle_, folder.c_str()));
}
void Engine::SetProcessingDirectory(const std::string& folder) {
    CheckResult(library_->setFolder(handle_, folder.c_str()));
}
void Engine::SetVsiPathOptions(const VsiPath& place, const std::map<std::string, std::string>& options) {
    const std::string path = ToEnginePath(place);
    // An empty value is passed as a null pointer, not as an empty text.
    for (const auto& [key, value] : options)
        CheckResult(library_->setOption(handle_, path.c_str(), key.c_str(), value.empty() ? nullptr : value.c_str()));
}

// Each property is named by a path and holds a property set with the options for it. Options that
// aren't texts are skipped. Missing credentials are told by the result, but failures of the engine
// raise.
HRESULT Engine::ApplyVsiCredentials(IPropertySet* credentials) {
    if (!credentials) return E_INVALIDARG;
    for (const auto& [place, value] : propertiesIn(credentials)) {
        if (place.empty()) continue;
        std::map<std::string, std::string> options;
        for (const auto& [key, option] : propertiesIn(value.object<IPropertySet>().get()))
            if (!key.empty() && option.type() == VT_BSTR) options.emplace(key, option.text());
        SetVsiPathOptions(ParseVsiPath(place), options);
    }
    return S_OK;
}

void Engine::Process(const VsiPath& task, const std::function<void(double done)>& progress) {
    const ProgressCallback callback = [](void* user, double done) {
        return passOn([&] { (*static_cast<const std::function<void(double)>*>(user))(done); });
    };
    // The engine gets the address of the caller's function, which must live until this call
    // returns.
    void* const user = const_cast<std::function<void(double)>*>(&progress);
    CheckResult(library_->process(handle_, ToEnginePath(task).c_str(), progress ? callback : nullptr,
                                  progress ? user : nullptr));
}
// Meant to be called from another thread while Process runs. Process then raises
// ProcessingCancelled if the engine reports that status.
void Engine::Cancel() { CheckResult(library_->cancel(handle_)); }

VsiPath ParseVsiPath(const std::string& path) {
    if (!path.starts_with("/vsi")) return {"", path};
    if (path.find('\n') != std::string::npos) fail(E_FAIL, "Could not parse vsi path " + path);
    const std::string head = path.substr(0, 1024);  // regular expressions recurse as deep as a text is long
    // Takes one or more handlers and the first name after them: "/vsis3/bucket/a/b.tif" splits
    // into "/vsis3/bucket/" and "a/b.tif", and "/vsizip/vsis3/bucket/c.zip" after "bucket/". The
    // match must begin at the start of the path.
    const std::regex container("(?:/vsi[a-z]+3?/?)+/(?:\\w+://)?[^/]+/?");
    std::smatch found;
    if (!std::regex_search(head, found, container, std::regex_constants::match_continuous)) return {"", path};
    // The rest is cut from the whole path, so what lies beyond the first 1024 characters isn't
    // lost.
    return {found.str(), path.substr(static_cast<size_t>(found.length()))};
}
VsiPath ResolveVsiPath(const std::string& path) { return ParseVsiPath(files::gdalName(path)); }

std::string ToEnginePath(const VsiPath& path) {
    std::string rest = path.path;
    // Backslashes are ordinary characters to std::filesystem here, so they must be replaced before
    // normalising: "a\..\b//c.tif" becomes "b/c.tif". The prefix is left out of this, because a
    // "//" within it, as after a scheme, would shrink to one slash.
    std::ranges::replace(rest, '\\', '/');
    return path.prefix + std::filesystem::path(rest).lexically_normal().string();
}

}  // namespace vexa::zn
