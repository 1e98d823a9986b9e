// What this process remembers of the rasters that it has created, as long as it runs. Nobody else knows these yet, so what
// hosts tell of them goes into the file itself, where every program finds it (file_change.h).
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace vexa {

struct CreatedRaster {
    bool hasOpenHoles = true;  // no value for no data has taken the place of its mask yet (holes/new_raster.h)
    bool lacksBlocks = false;  // a TIFF file that gets the blocks which nobody wrote when its cells are first saved
};

void noteCreated(const std::string& path, const CreatedRaster& raster);  // replaces what was known
std::optional<CreatedRaster> createdRaster(const std::string& path);     // empty: others have made it

// A changed copy counts as the same raster, also after it has taken the place of the first one.
void noteCreatedCopy(const std::string& copy, const std::string& raster);
void passOnCreated(std::string_view oldState, std::string_view newState);  // see stateOfRaster in waiting_edits.h

}  // namespace vexa
