// A log of the tiles ("bundles") that failed in each pass over an output raster. It is stored with the output, so that
// a later run can fill just these tiles.
#pragma once

#include "learning/tile_grid.h"
#include "platform/core/json.h"

#include <map>
#include <span>

namespace vexa {

struct BundleLog {
    struct Entry {
        HRESULT status = E_FAIL;
        std::string message;
    };

    using Pass = std::map<std::string, Entry>;  // by bundle id

    TileGrid tiles;  // tile size and origin; the raster's size isn't stored
    std::vector<Pass> passes;
    // The runs in which these tiles failed also emptied cells where their source had none. Not set if only some did.
    bool clears = false;

    void record(TilePlace bundle, HRESULT status, const std::string& message);  // adds a failure to the last pass
    Pass lastFailures() const;              // failures of the last pass that has any
    std::vector<TilePlace> toFill() const;  // tiles of lastFailures, row by row
    // Adds the failures of an older log to the last pass, except for tiles that were tried again since. The older log
    // may have another tile size. `tried` is sorted row by row.
    void join(const BundleLog& older, std::span<const TilePlace> tried);
    Json toJson() const;
    static BundleLog fromJson(const Json& json);  // raises E_INVALIDARG for an invalid log
};

}  // namespace vexa
