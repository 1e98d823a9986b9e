// Decides how a new file marks its invalid pixels ("holes"). That isn't certain before the last pixel is written. There
// are four ways:
//     1. a NoData value that the caller gives, or that comes with the pixels;
//     2. a NoData value that is chosen here, if readers of the format ignore masks, or each band has holes of its own;
//     3. a mask, as soon as a valid pixel has the NoData value;
//     4. a free value that is found at the end, if neither is possible: then the writer begins a second draft with it.
#pragma once

#include "platform/raster_store/holes/own_holes.h"
#include "platform/raster_store/raster_writer.h"

#include <functional>
#include <string>
#include <vector>

class GDALDataset;

namespace vexa {

class HoleMarks {
public:
    using Values = std::vector<std::optional<double>>;  // for each band

    // `format` and `shape` belong to the writer, which may change them for a second draft. `target` names the file in
    // errors. `aside` is the path for holes of single bands (OwnHoles).
    HoleMarks(const RasterFormat& format, const NewRaster& shape, std::string target, std::string aside);

    // Call it before each draft is created. Returns the NoData value that its header has from the start.
    std::optional<double> begin(rstPixelType type, bool mayTellByMask);
    void makeMask(GDALDataset& draft) const;  // creates a mask if the draft needs one
    void write(GDALDataset& draft, int32_t column, int32_t row, std::span<const Plane> planes,
               std::optional<double> inHoles);
    void finish(GDALDataset& draft);  // writes the final NoData value into the header

    // After finish(): whether another draft with free values is necessary, or would be better.
    bool needsValues() const;
    bool wantsValues() const;
    // Returns a function that marks the holes in planes which are read from this draft. It also works when the next
    // draft has begun.
    std::function<void(int32_t column, int32_t row, std::span<const Plane> planes)> ofDraft();

    const Values& noData() const { return noData_; }  // the values that the finished file shall have
    bool isIn(size_t band) const {
        return hasHoles_[band];
    }  // true if an invalid pixel was written, or may exist because of a NoData value

private:
    void switchToMask(GDALDataset& draft);
    void note(std::span<const Plane> planes);
    bool prefersValues() const;

    const RasterFormat& format_;
    const NewRaster& shape_;
    const std::string target_;
    rstPixelType type_{};
    Values noData_;
    Values tells_;  // the NoData values that mark holes; empty: a mask does
    std::vector<bool> hasHoles_;
    bool isLater_ = false;  // the header gets its value at the end, because the format has one value for all bands
    bool mayTellByMask_ = true;
    bool isOurs_ = false;                   // the values were chosen here, and are dropped if there are no holes
    bool isBlank_ = true;                   // no pixel was written yet
    std::vector<CellWindow> writtenAreas_;  // areas that were written while values mark holes
    bool keepsOwn_ = true;                  // for formats with one mask for all bands
    OwnHoles ownHoles_;
};

}  // namespace vexa
