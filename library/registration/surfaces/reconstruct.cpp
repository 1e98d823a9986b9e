// The command with which an outside engine works off one task of a reconstruction. A failure is also the command's
// result, as a text: some callers only tell it from a success by the type of the value.
#include <vexa/image_registration.h>

#include "command/commander.h"
#include "platform/com/module.h"
#include "platform/com/numbers.h"
#include "platform/core/path.h"
#include "platform/core/progress.h"
#include "platform/core/trace.h"
#include "raster/shared_objects.h"
#include "registration/surfaces/reconstruction_engine.h"

#include <proj.h>

#include <cstdlib>
#include <filesystem>
#include <future>

namespace vexa {
namespace {

void writeLog(int level, const std::string& text) {
    if (traces(level)) writeTrace("KELDA", text);
}

// Splits PROJ's search path at its colons and keeps the folders that exist. The index also counts
// missing ones, so the numbers in the log are places in the search path.
std::vector<std::string> projectionFolders() {
    std::vector<std::string> existingFolders;
    int index = 0;
    const char* const all = proj_info().searchpath;
    for (const std::string& folder : splitList(all ? all : "", ":")) {
        const std::string name = "ZERIDDATA_HOME[" + numberText(index++) + "]";
        const bool exists = std::filesystem::is_directory(folder);
        writeLog(200, name + (exists ? ": " : " not found: ") + folder);
        if (exists) existingFolders.push_back(folder);
    }
    return existingFolders;
}

// The folder with networks and what runs them: the one that the user has chosen, else the one that the host knows.
std::string learningFolder() {
    // An empty variable counts as not set. Without the service, the result is an empty text.
    const char* const chosen = std::getenv("QRN_DL_ENV_PATH");
    if (chosen && *chosen) return chosen;
    Bstr folder;
    if (const auto service = sharedObject(IDeepLearningEnvironment::key).query<IDeepLearningEnvironment>())
        check(service->get_Folder(folder.out()));
    return folder.str();
}

void reconstruct(const std::string& task, const std::string& folder, IPropertySet* credentials) {
    RasterStatusHelper status;
    zn::Engine engine;
    engine.SetProjectionEngineDataHomes(projectionFolders());
    // Failing to find or set this folder is only logged, and the reconstruction goes on.
    try {
        const std::string learning = learningFolder();
        writeLog(200, "Set deep learning environment: " + learning);
        engine.SetDeepLearningEnvironment(learning);
    } catch (const Failure&) {
        writeLog(2, "Failed to set deep learning environment.");
    }
    // Without credentials this returns E_INVALIDARG and does nothing. The result is ignored
    // because credentials are optional.
    engine.ApplyVsiCredentials(credentials);
    engine.SetProcessingDirectory(folder);

    // The engine works on a thread of its own so that this one can watch for a cancel. The path is
    // resolved here, before that thread starts. The thread uses `engine` by reference, which holds
    // because `work` is declared later: its destructor runs first and waits for the thread, even
    // when Cancel raises.
    std::future<void> work = std::async(std::launch::async, [&, path = zn::ResolveVsiPath(task)] {
        const LiveThread alive;
        engine.Process(path);
    });
    while (work.wait_for(std::chrono::milliseconds(100)) != std::future_status::ready)
        if (status.IsCancelled()) {
            // Cancelling is only a request. The loop ends, and get() below still waits until
            // Process has returned.
            engine.Cancel();
            break;
        }
    // Raises here whatever Process raised on its thread, including ProcessingCancelled.
    work.get();
}

HRESULT kelda(const Args& args, Variant& result) {
    // Arguments are read outside the try block, so a bad one raises to the caller and leaves
    // `result` untouched.
    const std::string task = args.required("TaskPath").text("TaskPath");
    if (task.empty()) fail(E_INVALIDARG, "The task has no path.");
    const auto options = args.object<IPropertySet>("ReconOptions");
    std::string folder = property(options.get(), "ProcessingFolder").text();
    if (folder.empty()) folder = (std::filesystem::temp_directory_path() / "MorvikProc").string();
    const auto credentials = property(options.get(), "Credentials").object<IPropertySet>();
    try {
        reconstruct(task, folder, credentials.get());
        // The type tells the outcome: a number for success or a cancel, a text for a failure.
        result = Variant(int32_t{0});
    } catch (const zn::ProcessingCancelled&) {
        result = Variant(int32_t{E_ABORT});
        return E_ABORT;
    } catch (const std::exception& failure) {
        const std::string told = failure.what(), text = told.empty() ? "An unknown runtime error occurred." : told;
        result = Variant(text);
        setErrorText(E_FAIL, text);
        return E_FAIL;
    }
    return S_OK;
}
CommandHandler reconstructing{"KELDA", &kelda, "TaskPath:text [ReconOptions]"};

}  // namespace
}  // namespace vexa
