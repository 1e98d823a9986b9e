// Edits that aren't saved to the raster's file yet are kept in journals in a temporary folder
// (library/raster/edit_journal.h). Beside each journal, an owner file tells to which file the edits belong, so that they
// aren't applied to another raster that has got the same name. All code that replaces, moves or renames a raster's file
// must update the owner files.
#pragma once

#include <string>
#include <string_view>

namespace vexa {

// The journal of a band: in a folder that belongs to the user, under a name that doesn't change between processes.
std::string journalPath(std::string_view dataset, std::string_view band);
std::string indexOf(const std::string& journal);  // the path of the journal's index
std::string ownerOf(const std::string& journal);  // the path of its owner file
// Overwrites the owner file in place, so that it works on a full disk.
void writeOwner(const std::string& journal, const std::string& owner);
void removeJournal(const std::string& path);

// Identifies the file of a raster, and optionally the band of a journal.
std::string stateOfRaster(const std::string& path, std::string_view band = {});
// Tells whether both are the same file, which may have been changed in place, or an exact copy that has its time.
bool isSameState(std::string_view before, std::string_view now);
// The path to which a journal is moved while another raster has the name of its own.
std::string keptAside(const std::string& journal, std::string_view state);
std::string findAside(const std::string& journal, std::string_view state);  // empty if there is none
std::string datasetIn(std::string_view state);
std::string identityIn(std::string_view state);  // no later file has the same

// Put it around a change of the raster's file by this process, while others are locked out. At its end the owner files
// get the new state.
class WaitingEdits {
public:
    explicit WaitingEdits(const std::string& path) : path_(path), oldState_(stateOfRaster(path)) {}
    ~WaitingEdits();
    WaitingEdits(const WaitingEdits&) = delete;
    void leave() { oldState_.clear(); }  // the raster was replaced, and its edits stay with the old one

private:
    const std::string path_;
    std::string oldState_;
};

void moveEdits(const std::string& from, const std::string& to);  // for a raster, or for all rasters in a folder

}  // namespace vexa
