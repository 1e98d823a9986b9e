// Divides a transfer into commands. Files that can't be found or read become items, too, so that their copies fail and
// are reported. Only files that don't match the filter are left out.
#include <vexa/transfer.h>

#include "command/new_command.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/path.h"
#include "platform/raster_store/files.h"
#include "store/folder_walk.h"
#include "command/store_place.h"

namespace vexa {
namespace {

// A batch counts as full when either limit is reached, so many tiny files are split by number and
// a few big ones by size.
constexpr size_t mostItems = 50;
constexpr uint64_t mostBytes = 524288;

// Init queues the sources and fills the first batch. Each call of Next then tops the batch up and
// takes one command's items from its front, so folders are walked step by step and not all in
// advance.
class TransferFilesCommands final : public Object<TransferFilesCommands, ITransferFilesCommands> {
public:
    static constexpr Guid clsid = classes::TransferFilesCommands;
    static constexpr auto className = "TransferFilesCommands";
    static constexpr bool raisesErrors = true;

    HRESULT Init(BSTR name, IPropertySet* commonProperties, IStringArray* inputs, BSTR filter,
                 VARIANT_BOOL pairwise) override {
        return guarded([&] {
            name_ = bstrToUtf8(name);
            commonProperties_ = Ref(commonProperties);
            filter_ = bstrToUtf8(filter);
            if (!inputs || name_.empty()) return E_INVALIDARG;
            const std::vector<std::string> inputPaths = valuesOf(inputs);
            if (inputPaths.empty()) return S_FALSE;
            sources_.clear();
            for (size_t i = 0; i < inputPaths.size(); ++i) {
                // A file name may contain ';'. If a file with the whole text as its name exists, the text is one source
                // and not a list.
                const bool isList = inputPaths[i].find(';') != std::string::npos && !files::facts(inputPaths[i]);
                // With pairwise, all parts of a list share the index of their input: "a;b" as the
                // second input gives two sources with output 1. Otherwise every source goes to
                // output 0.
                for (const std::string& path : isList ? splitList(inputPaths[i], ";") : std::vector{inputPaths[i]})
                    if (!path.empty()) sources_.push_back({path, pairwise ? static_cast<int32_t>(i) : 0});
            }
            std::vector<std::string> outputs;
            for (const Variant& output :
                 elementsOf(property(commonProperties, "OutputURIs").object<IVariantArray>().get()))
                outputs.push_back(output.text());
            walk_ = FolderWalk(filter_, outputs);
            batch_.clear();
            bytes_ = 0;
            nextIndex_ = 0;
            // The batch is filled before the first Next because IsLarge needs its totals. Three
            // files of 200000 bytes come to 600000, which is large; ten of 1000 bytes are not.
            fillBatch();
            isLarge_ = bytes_ > mostBytes || batch_.size() >= mostItems;
            return S_OK;
        });
    }

    HRESULT Next(IRasterCommand** command) override {
        if (!command) return E_POINTER;
        *command = nullptr;
        // The name stays empty until Init has set it, so this catches a call of Next without Init.
        if (name_.empty()) return E_FAIL;
        return guarded([&] {
            fillBatch();
            if (batch_.empty()) return S_FALSE;
            const auto items = create<IVariantArray>(classes::VariantArray);
            uint64_t takenBytes = 0;
            // Both limits are tested before an item is taken, so a command gets at least one item,
            // however big. A file of 500000 bytes is still followed by one of 1000000 in the same
            // command. What is left over waits for the next call.
            for (size_t count = 0; !batch_.empty() && count < mostItems && takenBytes < mostBytes; ++count) {
                check(items->Add(Variant(describe(batch_.front()))));
                takenBytes += batch_.front().size;
                batch_.pop_front();
            }
            bytes_ -= takenBytes;
            // InputURIs differs for each command, so it is set on a copy and commonProperties_
            // stays as Init received it.
            const Ref<IPropertySet> argument = copyOfValues(commonProperties_.get());
            setProperty(argument.get(), "InputURIs", Variant(items));
            return give(command, newCommand(name_, nextIndex_++, Variant(argument)));
        });
    }

    // Decided once in Init; it doesn't change as Next empties the batch.
    PROPERTY(VARIANT_BOOL, IsLarge, isLarge_);

private:
    bool isFull() const { return batch_.size() >= mostItems || bytes_ >= mostBytes; }
    void add(TransferItem item) {
        bytes_ += item.size;
        batch_.push_back(std::move(item));
    }

    // Continues where the last call stopped. Folders are walked only after all sources have been
    // taken, so files named directly come before the contents of folders. One step of the walk can
    // add several items and push the batch past its limits.
    void fillBatch() {
        for (; !isFull() && !sources_.empty(); sources_.pop_front()) {
            const auto& [name, output] = sources_.front();
            std::string path = name;
            try {
                path = placeOf(name);
            } catch (const Failure&) {}  // the copy of this source will fail and report why
            const std::optional<files::Facts> facts = files::facts(path);
            // Without facts the source passes for a file of size 0, and the filter still applies
            // to it.
            TransferItem item = itemOf(path, facts && facts->isFolder);
            item.output = output;
            item.size = facts ? facts->size : 0;
            if (item.isFolder) walk_.add(item);
            else if (matchesFilter(item.name, filter_)) add(std::move(item));
        }
        while (!isFull() && !walk_.atEnd()) {
            // Copied before nextItems runs, so that the handler still has the folder to add as an
            // item if the walk throws.
            TransferItem folder = walk_.front();
            try {
                for (TransferItem& item : walk_.nextItems()) add(std::move(item));
            } catch (const Failure&) {
                folder.size = 0;
                add(std::move(folder));
            }
        }
    }

    Ref<IPropertySet> describe(const TransferItem& item) const {
        const auto set = newPropertySet();
        setProperty(set.get(), "OutputElement", item.output);
        setProperty(set.get(), "BasePath", item.base);
        setProperty(set.get(), "RelPath", item.name);
        if (item.isFolder) setProperty(set.get(), "Filter", filter_);
        return set;
    }

    struct Source {
        std::string path;
        // Index into OutputURIs.
        int32_t output;
    };
    std::string name_, filter_;
    Ref<IPropertySet> commonProperties_;
    std::deque<Source> sources_;  // in the order of the input
    FolderWalk walk_;
    std::deque<TransferItem> batch_;  // files that were found but aren't part of a command yet
    uint64_t bytes_ = 0;              // total size of the files in batch_
    int32_t nextIndex_ = 0;
    bool isLarge_ = false;
};
REGISTER_CLASS(TransferFilesCommands);

}  // namespace
}  // namespace vexa
