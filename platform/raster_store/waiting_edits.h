// Edits of a raster's bands that aren't in its file yet wait in journals among the temporary files (library/raster/
// edit_journal.h). Beside each stands to which raster it belongs, and in which state that was: another one that came by the
// name has nothing to do with these edits. So whatever changes a raster's file, moves or renames it takes them along.
#pragma once

#include "platform/raster_store/pixel_mark.h"

#include <string>
#include <string_view>

namespace vexa {

// Where those of a dataset's band are kept: in a folder of this user alone, and the same tomorrow.
std::string journalPath(std::string_view dataset, std::string_view band);
std::string indexOf(const std::string& journal);  // its other files
std::string ownerOf(const std::string& journal);
void tellOwner(const std::string& journal, const std::string& owner);  // anew, in place: a full disk has room for it
void removeJournal(const std::string& path);

// Which raster a file holds, and for which of its bands a journal is: another text after each change of the file.
std::string stateOfRaster(const std::string& path, std::string_view band = {}, const PixelMark& pixels = {});
// Whether the raster is still as it was when somebody told `before`: by the size and time of its file, or by its pixels, as
// other programs build pyramids and write properties into it.
bool isSameState(std::string_view before, std::string_view now);
// Where a journal waits for a raster in this state while another one has its name.
std::string keptAside(const std::string& journal, std::string_view state);
std::string findAside(const std::string& journal, std::string_view state);  // empty: none does

// What a journal knows of the pixels of its raster: nothing of a file that has changed since.
PixelMark knownPixels(const std::string& journal, const std::string& path);
// These change now, and it is still the same raster.
void forgetPixels(const std::string& path, const std::vector<CellWindow>& areas);
PixelMark pixelsIn(std::string_view state);
std::string datasetIn(std::string_view state);

// While it lives, this process changes the raster's file, and nobody else does.
class WaitingEdits {
public:
    explicit WaitingEdits(const std::string& path) : path_(path), before_(stateOfRaster(path)) {}
    ~WaitingEdits();
    WaitingEdits(const WaitingEdits&) = delete;
    void leave() { before_.clear(); }  // they belong to a raster that is gone
    void noteWritten(const CellWindow& area);

private:
    const std::string path_;
    std::string before_;
    std::vector<CellWindow> written_;  // a few that hold all that was
};

void moveEdits(const std::string& from, const std::string& to);  // of a raster, or of all in a folder

}  // namespace vexa
