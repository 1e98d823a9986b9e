// A hidden folder beside a raster that is being made. All of its files are written there under their final names and
// move to their place when it is finished, so a full disk, an error or a killed process never leaves half a raster, and
// a raster can be saved over the very file that it is read from. A process that is killed while its raster takes the
// place of an old one, or whose disk fails just then, leaves a note of what is still to do, and the next who opens or
// saves the raster does it. What goes into a cloud store is made among the temporary files, and sent when it is whole.
//
// The folder may come with a raster of strangers: a link in its place isn't followed, and the note names nothing but files that
// lie beside the raster.
#pragma once

#include "platform/core/scratch.h"

#include <optional>
#include <string>
#include <vector>

namespace vexa {

class SaveFolder {
public:
    enum class Others { refuse, wait };
    // Raises an error when the folder of the target can't be written, or while somebody else saves to the same name.
    // What a killed process left of an earlier try is removed.
    explicit SaveFolder(std::string target, Others others = Others::refuse);
    ~SaveFolder();  // what wasn't published is gone
    SaveFolder(const SaveFolder&) = delete;
    SaveFolder& operator=(const SaveFolder&) = delete;

    const std::string& path() const { return path_; }  // where to write the raster
    const std::string& target() const { return target_; }

    // `replace`: an existing raster of this name goes, with its companions; otherwise it stays and an error is raised.
    void publish(bool replace);
    // The same for a raster that stands elsewhere on this disk, and whose companions are here; the old ones go.
    void publishMoved(const std::string& from, const std::vector<std::string>& old);

    // Ends what a killed process has begun to put in place of this raster. Costs nothing when there is nothing.
    static void finishFor(const std::string& target);

private:
    std::string notePath() const { return folder_ + "/.publishing"; }
    void send(bool replace) const;  // into a store
    std::vector<std::string> companions() const;
    void takePlace(const std::vector<std::string>& old);  // the companions; the old ones go
    void removeLeftBehind() const;
    void checkOthers() const;  // which other rasters would read
    void noteWhatIsLeft(const std::string& raster, const std::vector<std::string>& old) const;
    void finish(const std::vector<std::string>& old);
    void finishOld();

    std::string target_, folder_, path_;
    ScratchFileHelper elsewhere_;
    std::optional<FoundFolder> beside_;
};

}  // namespace vexa
