// A hidden folder beside a raster that is being made. All of its files are written there under their final names and
// move to their place when it is finished, so a full disk, an error or a killed process never leaves half a raster, and
// a raster can be saved over the very file that it is read from.
#pragma once

#include <string>

namespace vexa {

class SaveFolder {
public:
    // Raises an error when the folder of the target can't be written, or while somebody else saves to the same name.
    // What a killed process left of an earlier try is removed.
    explicit SaveFolder(std::string target);
    ~SaveFolder();  // what wasn't published is gone
    SaveFolder(const SaveFolder&) = delete;
    SaveFolder& operator=(const SaveFolder&) = delete;

    const std::string& path() const { return path_; }  // where to write the raster
    const std::string& target() const { return target_; }

    // `replace`: an existing raster of this name goes, with its companions; otherwise it stays and an error is raised.
    void publish(bool replace);

private:
    std::string target_, folder_, path_;
    int lock_ = -1;
};

}  // namespace vexa
