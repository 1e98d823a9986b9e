// Stores NoData pixels of single bands while a raster is written to a format with one mask for all bands: there, a
// pixel counts as valid if any band has a value. When the whole raster is known, a value is chosen that no valid pixel
// has, and written as NoData value.
#pragma once

#include "platform/raster_core/plane_view.h"

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace vexa {

class RasterSource;
class RasterWriter;

class OwnHoles {
public:
    // No file is created until there are such pixels.
    OwnHoles(std::string path, int32_t columns, int32_t rows, int32_t bands);
    ~OwnHoles();

    // Skips bands that have a NoData value.
    void keep(int32_t column, int32_t row, std::span<const Plane> planes,
              std::span<const std::optional<double>> noDataOfBands);
    bool hasPixels() const { return writer_ || source_; }
    void finish();                                                                       // call it before markInvalid()
    void markInvalid(int32_t column, int32_t row, std::span<const Plane> planes) const;  // the stored pixels

private:
    const std::string path_;
    const int32_t columns_, rows_, bands_;
    std::unique_ptr<RasterWriter> writer_;
    std::shared_ptr<RasterSource> source_;
};

// Finds a NoData value that no valid pixel has. It tries values from the end of the type's range that data rarely
// reach.
class FreeValue {
public:
    explicit FreeValue(rstPixelType type);
    void noteValuesOf(const Plane& plane);
    std::optional<double> ofType() const;
    // The value, and a type that holds both it and the data: a larger type if all tried values are taken.
    std::pair<rstPixelType, double> typeAndValue() const;

private:
    const rstPixelType type_;
    double end_, step_;
    std::vector<bool> areTaken_;
};

}  // namespace vexa
