// Lists the files of a folder and its subfolders for a transfer, breadth first.
#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <vector>

namespace vexa {

struct TransferItem {
    std::string base, name;  // the file `base`/`name` is copied to `name` below the output
    int32_t output = 0;
    uint64_t size = 0;
    bool isFolder = false;
};
std::string pathOf(const TransferItem& item);

// Splits a path, also one in a store, into folder and name. A raster that is a folder (*.crf) keeps its name in the
// output; of any other folder only the contents are copied.
TransferItem itemOf(const std::string& path, bool isFolder);

class FolderWalk {
public:
    // Leaves out files whose names don't match the filter, and the outputs themselves: an output inside a folder that
    // is copied would otherwise be copied into itself without end.
    explicit FolderWalk(std::string filter = {}, std::vector<std::string> outputs = {})
        : filter_(std::move(filter)), outputs_(std::move(outputs)) {}

    void add(const TransferItem& folder) { folders_.push_back({folder, {}}); }
    bool atEnd() const { return folders_.empty(); }
    const TransferItem& front() const { return folders_.front().item; }
    std::vector<TransferItem>
    nextItems();  // the files of the front folder; when it can't be read, raises and moves on to the next folder

private:
    struct Folder {
        TransferItem item;
        std::vector<std::string> links;  // targets of the symbolic links on the way to this folder
    };
    bool isLoop(Folder& folder) const;

    std::string filter_;
    std::vector<std::string> outputs_;
    std::deque<Folder> folders_;
};

}  // namespace vexa
