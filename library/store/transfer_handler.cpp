// The command "TransferFiles": copies the items of one batch. A failed item doesn't stop the others. The result has the
// number of items and the errors.
#include <vexa/transfer.h>

#include "command/commander.h"
#include "command/new_command.h"
#include "platform/core/path.h"
#include "platform/core/progress.h"
#include "platform/raster_store/files.h"
#include "store/connection_file.h"
#include "store/copy_file.h"
#include "store/folder_walk.h"
#include "command/store_place.h"
#include "store/transfer_result.h"

#include <filesystem>

namespace vexa {
namespace {

// Holds what the items share: the resolved output places, the overwrite flag and the growing
// result. Errors raised within withReportedErrors() become entries of the result, while an error
// of the constructor or of the output checks in copy() leaves the class and ends the whole
// command.
class Batch {
public:
    explicit Batch(const Args& args) : overwrite_(args.required("Overwrite").flag("Overwrite")) {
        for (const Variant& output : elementsOf(args.required("OutputURIs").object<IVariantArray>("OutputURIs").get()))
            outputs_.push_back(placeOf(output.text()));
    }

    void copy(const Args& item) {
        // An item without OutputElement goes to the first output. With two outputs, 1 names the
        // last one and 2 is refused.
        const auto index = static_cast<size_t>(item.number("OutputElement", 0));
        if (index >= outputs_.size()) fail(E_INVALIDARG, "An item names an output that isn't there.");
        const std::string& output = outputs_[index];
        if (!isWholeName(output) && !std::filesystem::is_directory(output))
            fail(E_INVALIDARG, "There is no folder " + output + ".");

        TransferItem inputItem{item.text("BasePath"), item.text("RelPath")};
        // From here on, errors belong to the item. Its base is resolved inside the guard too, so
        // that a bad input place costs one entry and not the batch.
        withReportedErrors(inputItem, [&] {
            inputItem.base = placeOf(inputItem.base);
            const std::string path =
                inputItem.name.empty() ? inputItem.base : joinInside(inputItem.base, inputItem.name);
            const std::optional<files::Facts> facts = files::facts(path);
            // A path without facts goes to copyTo() as well, where the failing transfer gives the
            // message.
            if (!facts || !facts->isFolder) return copyTo(output, inputItem);
            FolderWalk walk(item.text("Filter"), outputs_);
            walk.add(inputItem.name.empty() ? itemOf(inputItem.base, true) : inputItem);
            // Each step of the walk has a guard of its own. A folder that can't be listed adds an
            // error, and the loop goes on with what the walk still holds.
            while (!walk.atEnd())
                withReportedErrors(walk.front(), [&] {
                    for (const TransferItem& file : walk.nextItems()) copyTo(output, file);
                });
        });
    }

    TransferResult result;

private:
    void copyTo(const std::string& output, const TransferItem& file) {
        if (status_.IsCancelled()) fail(E_ABORT, "The transfer was cancelled.");
        withReportedErrors(file, [&] {
            transferFile(pathOf(file), joinInside(output, file.name), overwrite_,
                         [&] { return !status_.IsCancelled(); });
        });
    }

    // Adds an error to the result and goes on. Only cancelling ends the batch.
    template<class Work> void withReportedErrors(const TransferItem item, Work&& work) {
        // The item is a copy because the work may change the original: copy() replaces
        // inputItem.base while this guard is running, and the message keeps the path as it was
        // given.
        try {
            work();
        } catch (const Failure& failure) {
            if (failure.code() == E_ABORT || failure.code() == E_CANCELLED) throw;
            // Callers can tell just two codes apart. The cause of any other failure survives only
            // in the text.
            result.add(failure.code() == E_TARGET_EXISTS ? failure.code() : E_COPY_FAILED,
                       failure.text().empty() ? pathOf(item) + " can't be copied." : failure.text());
        } catch (const std::filesystem::filesystem_error& error) {
            result.add(E_COPY_FAILED, error.what());
        }
    }

    const bool overwrite_;
    std::vector<std::string> outputs_;
    RasterStatusHelper status_;
};

// Connection files of the stores involved, which this worker may not know yet.
std::vector<std::string> connectionsOf(const Args& args) {
    if (const auto texts = args.value("ConnectionFiles").object<IStringArray>()) return valuesOf(texts.get());
    std::vector<std::string> paths;
    for (const Variant& path : elementsOf(args.object<IVariantArray>("ConnectionFiles").get()))
        paths.push_back(path.text());
    return paths;
}

HRESULT transferFiles(const Args& args, Variant& result) {
    // This must come before the Batch, whose constructor resolves the output places and may need
    // the stores named here.
    readConnections(connectionsOf(args));
    Batch batch(args);
    for (const Variant& item : elementsOf(args.required("InputURIs").object<IVariantArray>("InputURIs").get())) {
        batch.copy(Args(item));
        ++batch.result.processedCount;
    }
    result = batch.result.pack();
    return S_OK;
}
CommandHandler transferring{"TransferFiles", &transferFiles, "InputURIs OutputURIs Overwrite:flag [ConnectionFiles]"};

}  // namespace
}  // namespace vexa
