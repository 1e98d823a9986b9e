// How a new file tells its holes, which isn't settled before the last pixel is written. There are four ways:
//   - by a value that was given, or came along with the pixels;
//   - by one that is chosen here, where others wouldn't look for a mask, or each band has holes of its own;
//   - by a mask, once a valid pixel has such a value;
//   - by values that no pixel has, found at the end, where neither will do: then the writer begins a second draft with them.
#pragma once

#include "platform/raster_store/holes/own_holes.h"
#include "platform/raster_store/raster_writer.h"

#include <functional>
#include <string>
#include <vector>

class GDALDataset;

namespace vexa {

class ToldHoles {
public:
    using Values = std::vector<std::optional<double>>;  // of each band

    // Format and shape are the writer's own, and may be others for its next draft. `target` is how failures name the file;
    // `aside`, where holes of single bands wait for the end.
    ToldHoles(const RasterFormat& format, const NewRaster& shape, std::string target, std::string aside);

    // Before a draft is made; answers the value that its header has from the start.
    std::optional<double> begin(rstPixelType type, bool mayTellByMask);
    void makeMask(GDALDataset& draft) const;  // if it needs one
    void write(GDALDataset& draft, int32_t column, int32_t row, std::span<const Plane> planes,
               std::optional<double> inHoles);
    void finish(GDALDataset& draft);  // what its header says at last

    // Then: whether the holes need another draft with values that are free in all of its pixels, or would be found better in one.
    bool needsValues() const;
    bool wantsValues() const;
    // Takes the holes out of planes that are read from this draft, also when the next one has begun.
    std::function<void(int32_t column, int32_t row, std::span<const Plane> planes)> ofDraft();

    const Values& noData() const { return noData_; }  // that the file shall tell
    bool isIn(size_t band) const {
        return hasHoles_[band];
    }  // something invalid was written, or may be there by its value

private:
    void tellByMask(GDALDataset& draft);
    void note(std::span<const Plane> planes);
    bool prefersValues() const;

    const RasterFormat& format_;
    const NewRaster& shape_;
    const std::string target_;
    rstPixelType type_{};
    Values noData_;
    Values tells_;  // the values by which holes are told; none: by a mask
    std::vector<bool> hasHoles_;
    bool isLater_ = false;  // the header gets its value when the file is finished: its format has one for all bands
    bool mayTellByMask_ = true;
    bool isOurs_ = false;              // the values were chosen here: they stay if there are holes
    bool isBlank_ = true;              // nothing was written yet
    std::vector<CellWindow> written_;  // while values tell
    bool keepsOwn_ = true;             // of single bands: there is one mask for all
    OwnHoles own_;
};

}  // namespace vexa
