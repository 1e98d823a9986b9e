// A hidden folder beside a raster that is being written. All of its files are written there and moved when they are
// complete. A full disk, an error or a killed process therefore never leaves half a raster, and a raster can be saved
// over the file that it is read from. If a process is killed while it replaces an old raster, a note in the folder says
// what is left to do. The next process that opens or saves the raster finishes it. Rasters for cloud stores are written
// to a temporary folder, and uploaded when they are complete.
//
// The hidden folder may be part of data from strangers. So a symbolic link in its place isn't followed, and the note
// can only name files beside the raster.
#pragma once

#include "platform/core/scratch.h"

#include <optional>
#include <string>
#include <vector>

namespace vexa {

class SaveFolder {
public:
    enum class Others { refuse, wait };
    // Raises if the target's folder can't be written to. If another process saves to the same name, `conflictRule` says
    // whether to raise at once or to wait for a while. Remains of a killed process are deleted.
    explicit SaveFolder(std::string target, Others conflictRule = Others::refuse);
    ~SaveFolder();  // deletes everything that wasn't published
    SaveFolder(const SaveFolder&) = delete;
    SaveFolder& operator=(const SaveFolder&) = delete;

    const std::string& path() const { return path_; }  // the path at which to write the raster
    const std::string& target() const { return target_; }

    // Call it when GDAL couldn't write the raster. On a full disk, netCDF's library can't close a file, and keeps it open
    // until the process ends. Its room only becomes free if the file is emptied.
    void freeRoom() const;
    // Adds a world file to the draft if one beside the target might place it elsewhere. `publish` calls this itself.
    void keepPlace() const;
    // `replace`: an existing raster is deleted with its companions; otherwise it raises an error. Other data in its file
    // is never deleted: if the new file lacks it, that is an error, too.
    void publish(bool replace);
    // The same for a raster that is elsewhere on this disk and is moved, with its new companions in this folder.
    // Deletes `old`, its former companions.
    void publishMoved(const std::string& from, const std::vector<std::string>& old);

    // Finishes the replacement that a killed process has begun. Fast if there is none.
    static void finishFor(const std::string& target);

private:
    std::string notePath() const { return folder_ + "/.publishing"; }
    void send(bool replace) const;  // uploads to a cloud store
    std::vector<std::string> companions() const;
    void takePlace(const std::vector<std::string>& old);  // moves the companions into place and deletes `old`
    void removeLeftBehind() const;
    void checkOthers() const;  // raises if another raster would read the new companions
    void writeRecoveryNote(const std::string& raster, const std::vector<std::string>& old) const;
    void finish(const std::vector<std::string>& old);
    void finishOld();

    std::string target_, folder_, path_;
    ScratchFileHelper scratchFile_;
    std::optional<FoundFolder> foundFolder_;
};

}  // namespace vexa
