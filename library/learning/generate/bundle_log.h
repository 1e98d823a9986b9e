// Which bundles of an output failed, pass by pass. It stays with the output, so that a later run makes just these.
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

    using Pass = std::map<std::string, Entry>;  // by the id of the bundle

    TileGrid tiles;  // how the output was cut, its size aside
    std::vector<Pass> passes;

    void record(TilePlace bundle, HRESULT status, const std::string& message);  // of the last pass
    Pass lastFailures() const;                                                  // of the last pass that has any
    std::vector<TilePlace> toFill() const;                                      // the same, row after row
    // Adds to the last pass what an older log misses, however that was cut, but for the tiles that were tried again since;
    // these follow row after row.
    void join(const BundleLog& older, std::span<const TilePlace> tried);
    Json toJson() const;
    static BundleLog fromJson(const Json& json);  // raises E_INVALIDARG for what is no such log
};

}  // namespace vexa
