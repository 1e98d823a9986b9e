// What the images of a catalog say of their bands, as far as it is true of all of them.
#pragma once

#include "platform/raster_store/descriptions.h"

#include <optional>

namespace vexa {

class CommonDescriptions {
public:
    void add(const std::vector<Description>& image);
    void add(const CommonDescriptions& others);
    // Classes count only where images share their codes. Where stored numbers mean different ones, the mosaic shows these.
    std::vector<Description> descriptions(bool keepsCodes) const;

private:
    std::optional<std::vector<Description>> common_;
    bool namesAgree_ = true, tablesAgree_ = true, scalesAgree_ = true;
};

}  // namespace vexa
