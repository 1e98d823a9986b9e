// The descriptions of bands on which all images of a catalog agree.
#pragma once

#include "platform/raster_store/descriptions.h"

#include <optional>
#include <set>

namespace vexa {

class CommonDescriptions {
public:
    void add(const std::vector<Description>& image);
    void add(const CommonDescriptions& others);
    // `keepsCodes`: the mosaic shows the codes of the images unchanged. Otherwise class names and attribute tables are
    // left out, because they describe other codes.
    std::vector<Description> descriptions(bool keepsCodes) const;

private:
    struct Codes {
        std::set<int64_t> listedCodes;  // in the attribute tables
        bool areAll;                    // false when an image has no table, or an old one
    };
    void add(const std::vector<Description>& image, const std::vector<Codes>& codes);

    std::optional<std::vector<Description>> descriptions_;  // tables of codes and counts alone are left out
    std::vector<Codes> codes_;                              // one for each description
    bool namesAgree_ = true, tablesAgree_ = true, scalesAgree_ = true;
};

}  // namespace vexa
