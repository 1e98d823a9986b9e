#include "registration/adjustment/engines.h"

#include "adjustment_engine/documents.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/draft.h"
#include "platform/core/file.h"
#include "platform/core/messages.h"
#include "platform/core/path.h"
#include "platform/core/process.h"
#include "platform/core/progress.h"
#include "platform/core/trace.h"
#include "platform/core/xml.h"
#include "registration/adjustment/remote_engine.h"
#include "common/module.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <optional>
#include <zlib.h>

namespace vexa {
namespace {

constexpr auto packedDescription = ".biz", packedSolution = ".boz";

class PackedFile {
public:
    PackedFile(std::string path, const char* mode) : path_(std::move(path)), file_(gzopen(path_.c_str(), mode)) {
        if (!file_) failWithErrno(path_, "can't be opened");
    }
    ~PackedFile() {
        if (file_) gzclose(file_);
    }
    PackedFile(const PackedFile&) = delete;
    gzFile get() const { return file_; }
    void close() {  // only a successful close shows that the file was written, or read, to its end
        if (gzclose(std::exchange(file_, nullptr)) != Z_OK) fail(E_FAIL, path_ + " is damaged, or can't be written.");
    }

private:
    const std::string path_;
    gzFile file_;
};

void pack(const std::string& from, const std::string& to) {
    std::ifstream plainFile(from, std::ios::binary);
    if (!plainFile) failWithErrno(from, "can't be opened");
    PackedFile packedFile(to, "wbe");
    std::vector<char> block(1 << 16);
    while (plainFile.read(block.data(), static_cast<std::streamsize>(block.size())), plainFile.gcount() > 0)
        if (gzwrite(packedFile.get(), block.data(), static_cast<unsigned>(plainFile.gcount())) != plainFile.gcount())
            fail(E_FAIL, to + " can't be written.");
    if (!plainFile.eof()) fail(E_FAIL, from + " can't be packed into " + to + ".");
    packedFile.close();
}

void unpack(const std::string& from, const std::string& to) {
    PackedFile packedFile(from, "rbe");
    std::ofstream plainFile(to, std::ios::binary);
    std::vector<char> block(1 << 16);
    for (int count = 1; count > 0;) {
        count = gzread(packedFile.get(), block.data(), static_cast<unsigned>(block.size()));
        int error = Z_OK;  // of a truncated file; from zlib 1.3.2 on, the next read forgets it
        gzerror(packedFile.get(), &error);
        if (count < 0 || error != Z_OK) fail(E_FAIL, from + " is damaged.");
        plainFile.write(block.data(), count);
    }
    packedFile.close();
    plainFile.close();
    if (!plainFile) failWithErrno(to, "can't be written");
}

bool isWritten(const std::string& path) {
    std::error_code none;
    const auto size = std::filesystem::file_size(path, none);
    return !none && size > 0;
}

// Runs an engine. The solution is moved to its path when it is complete, so that an older one there is never mistaken
// for it.
void run(const AdjustmentEngine& engine, const std::string& description, const std::string& solution,
         const std::optional<std::string>& options, ITrackCancel* cancel) {
    RasterStatusHelper status(cancel);
    status.FireStart(100, messageText(message::adjustingBlock));
    const Draft folder = Draft::folderFor(solution);
    const std::string ownPath = folder.path() + "/" + stemOf(solution);
    const bool isPacked = hasExtension(description, packedDescription),
               wantsPacked = hasExtension(solution, packedSolution);
    if (engine.isRemote()) {
        if (fileExists(withExtension(description, ".bpf")))
            fail(E_INVALIDARG, engine.name + " is a service and gets one file alone: measurements beside " +
                                   description + " don't reach it. Leave out the option \"bpf\".");
        std::string sent = description;
        if (!isPacked) pack(description, sent = ownPath + packedDescription);
        runRemoteEngine(engine, sent, ownPath + packedSolution, options, status);
        unpack(ownPath + packedSolution, ownPath + ".bao");  // a solution that can't be unpacked counts as none
    } else {
        std::string givenDescription = description;
        if (isPacked) {
            unpack(description, givenDescription = ownPath + ".bai");
            // The measurements may be in a file of their own.
            if (const std::string beside = withExtension(description, ".bpf"); fileExists(beside))
                copyFile(beside, ownPath + ".bpf");
        }
        std::vector<std::string> arguments{givenDescription, ownPath + ".bao"};
        if (options) {
            arguments.push_back(*options);
            std::ranges::replace_if(
                arguments.back(), [](char c) { return c == '"' || c == '\''; }, ' ');
        }
        std::optional<int> code;
        try {
            code = runProgram(engine.path, arguments, &status, ownPath + ".err", [&] {
                std::error_code none;  // not all engines tell how far they are
                const auto percent = std::filesystem::file_size(ownPath + names::progressEnding, none);
                if (!none) status.FirePosition(static_cast<int64_t>(percent));
            });
        } catch (const Failure& failure) {
            if (failure.code() == E_CANCELLED) throw;
            fail(E_FAIL, messageText(message::noEngine, {engine.name, engine.path, engine.help}));
        }
        const bool hasFailed = code.value_or(0) >= 128 || !isWritten(ownPath + ".bao");
        const std::string reason = reasonIn(ownPath + ".err", hasFailed);
        if (hasFailed)
            fail(E_FAIL, messageText(message::engineFailed, {engine.name}) + (reason.empty() ? "" : " " + reason));
        if (wantsPacked) pack(ownPath + ".bao", ownPath + packedSolution);
    }
    if (!isWritten(ownPath + ".bao")) fail(E_FAIL, messageText(message::engineFailed, {engine.name}));
    // Points of an older solution mustn't stay beside the new one.
    const std::string points = withExtension(solution, ".brf");
    if (fileExists(ownPath + ".brf")) renameFile(ownPath + ".brf", points);
    else removeFile(points);
    renameFile(ownPath + (wantsPacked ? packedSolution : ".bao"), solution);
}

class BlockAdjustmentEngineManager final : public Object<BlockAdjustmentEngineManager, IBlockAdjustmentEngineManager> {
public:
    static constexpr Guid clsid = classes::BlockAdjustmentEngineManager;
    static constexpr auto className = "BlockAdjustmentEngineManager";
    static constexpr bool perThread = true;
    static constexpr bool raisesErrors = true;

    BlockAdjustmentEngineManager() {
        std::string text;
        if (readFileIfThere(libraryFolder() + "/BlockAdjustmentEngines.dat", text))
            engines_ = adjustmentEngines(text, libraryFolder());
    }
    explicit BlockAdjustmentEngineManager(std::vector<AdjustmentEngine> engines) : engines_(std::move(engines)) {}

    HRESULT get_EngineCount(int32_t* count) override { return give(count, engines_.size()); }
    HRESULT get_EngineName(int32_t index, BSTR* name) override { return tell(index, name, &AdjustmentEngine::name); }
    HRESULT get_EnginePath(int32_t index, BSTR* path) override { return tell(index, path, &AdjustmentEngine::path); }

    HRESULT EngineExists(BSTR name, VARIANT_BOOL* exists) override {
        if (!name) return E_INVALIDARG;
        return guarded([&] {
            const std::string wanted = bstrToUtf8(name);
            const bool found = find(wanted);
            if (exists) *exists = found ? VARIANT_TRUE : VARIANT_FALSE;
            if (!found) setErrorText(E_FAIL, messageText(message::noEngine, {wanted, "", ""}));
            return found ? S_OK : S_FALSE;
        });
    }

    HRESULT Execute(BSTR name, BSTR description, BSTR solution, BSTR options, ITrackCancel* cancel) override {
        if (!name || !description || !solution) return E_INVALIDARG;
        return guarded([&] {
            const std::string wanted = bstrToUtf8(name), from = bstrToUtf8(description);
            const Trace trace(5, "Raster.BlockAdjustmentEngineManager.Execute",
                              [&] { return "Execute block adjustment with bai file: " + splitPath(from).name + "."; });
            const AdjustmentEngine* engine = find(wanted);
            if (!engine) fail(E_FAIL, messageText(message::noEngine, {wanted, "", ""}));
            try {
                run(*engine, from, bstrToUtf8(solution), options ? std::optional(bstrToUtf8(options)) : std::nullopt,
                    cancel);
            } catch (const Failure& failure) {
                if (failure.code() == E_CANCELLED) fail(E_ABORT, failure.text());
                throw;
            }
        });
    }

private:
    const AdjustmentEngine* find(const std::string& name) const {
        const auto found =
            std::ranges::find_if(engines_, [&](const auto& engine) { return equalNoCase(engine.name, name); });
        return found == engines_.end() ? nullptr : &*found;
    }
    HRESULT tell(int32_t index, BSTR* text, std::string AdjustmentEngine::*which) {
        if (!text) return E_POINTER;
        if (index < 0 || static_cast<size_t>(index) >= engines_.size()) return E_INVALIDARG;
        return give(text, engines_[static_cast<size_t>(index)].*which);
    }

    std::vector<AdjustmentEngine> engines_;
};
REGISTER_CLASS(BlockAdjustmentEngineManager);

}  // namespace

std::vector<AdjustmentEngine> adjustmentEngines(std::string_view xml, const std::string& folder) {
    std::vector<AdjustmentEngine> engines;
    try {
        readDocument(xml, [&](const XmlElement& root) {
            for (const XmlElement& child : root.children("BlockAdjustmentEngine")) {
                AdjustmentEngine& engine = engines.emplace_back();
                child.get("Name", engine.name);
                child.get("Path", engine.path);
                child.get("Help", engine.help);
                if (!engine.path.empty() && !engine.isRemote()) engine.path = joinPath(folder, engine.path);
            }
        });
    } catch (const Failure&) {
        engines.clear();
    }
    return engines;
}

Ref<IBlockAdjustmentEngineManager> newEngineManager(std::vector<AdjustmentEngine> engines) {
    return make<BlockAdjustmentEngineManager>(std::move(engines));
}

}  // namespace vexa
