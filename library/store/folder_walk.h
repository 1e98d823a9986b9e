// What is copied when a folder is: its files, folder by folder, the nearest first.
#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <vector>

namespace vexa {

struct TransferItem {
    std::string base, name;  // the file or folder `name` below `base`, which arrives as `name` below the output
    int32_t output = 0;
    uint64_t size = 0;
    bool isFolder = false;
};
std::string pathOf(const TransferItem& item);

// A path without the separators at its end, in its folder and its name; also in stores. A raster that is a folder (*.crf)
// keeps its name, all other folders only give what they hold.
TransferItem itemOf(const std::string& path, bool isFolder);

class FolderWalk {
public:
    // Files whose names don't match the filter are left out. So are the outputs: one that lies in a folder that is copied to
    // it would never come to an end.
    explicit FolderWalk(std::string filter = {}, std::vector<std::string> outputs = {})
        : filter_(std::move(filter)), outputs_(std::move(outputs)) {}

    void add(const TransferItem& folder) { folders_.push_back({folder, {}}); }
    bool atEnd() const { return folders_.empty(); }
    const TransferItem& front() const { return folders_.front().item; }
    std::vector<TransferItem>
    next();  // the files of the front folder; raises when it can't be read, and goes on after it

private:
    struct Folder {
        TransferItem item;
        std::vector<std::string> links;  // where those on the way to it lead
    };
    bool isLoop(Folder& folder) const;

    std::string filter_;
    std::vector<std::string> outputs_;
    std::deque<Folder> folders_;
};

}  // namespace vexa
