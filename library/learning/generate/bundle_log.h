// Which bundles of an output failed, pass by pass. It stays with the output, so that a later run makes just these.
#pragma once

#include "learning/tile_grid.h"
#include "platform/core/json.h"

#include <map>

namespace vexa {

struct BundleLog {
    struct Entry {
        HRESULT status = E_FAIL;
        std::string message;
    };

    TileGrid tiles;                                    // how the output was cut, its size aside
    std::vector<std::map<std::string, Entry>> passes;  // by the id of the bundle

    void record(TilePlace bundle, HRESULT status, const std::string& message);  // of the last pass
    std::vector<TilePlace> toFill() const;  // what failed in the last pass that has failures; row after row
    Json toJson() const;
    static BundleLog fromJson(const Json& json);  // raises E_INVALIDARG for what is no such log
};

}  // namespace vexa
