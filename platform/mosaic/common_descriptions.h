// The descriptions of bands on which all images of a catalog agree.
#pragma once

#include "platform/raster_store/descriptions.h"

#include <optional>

namespace vexa {

class CommonDescriptions {
public:
    void add(const std::vector<Description>& image);
    void add(const CommonDescriptions& others);
    // `keepsCodes`: the mosaic shows the codes of the images unchanged. Otherwise class names and attribute tables are
    // left out, because they describe other codes.
    std::vector<Description> descriptions(bool keepsCodes) const;

private:
    std::optional<std::vector<Description>> common_;
    bool namesAgree_ = true, tablesAgree_ = true, scalesAgree_ = true;
};

}  // namespace vexa
