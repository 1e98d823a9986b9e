// Holes of single bands, while a file is written that has one mask for all: there a pixel is valid when any band has it.
// They are kept aside until the whole raster is known, and with it a value that none of its pixels have.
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
    OwnHoles(std::string path, int32_t columns, int32_t rows, int32_t bands);  // nothing is there until there are some
    ~OwnHoles();

    // Bands with a value for no data tell their holes by that.
    void keep(int32_t column, int32_t row, std::span<const Plane> planes,
              std::span<const std::optional<double>> noDataOfBands);
    bool any() const { return writer_ || source_; }
    void finish();                                                                // then they can be read
    void take(int32_t column, int32_t row, std::span<const Plane> planes) const;  // out of what the mask has as valid

private:
    const std::string path_;
    const int32_t columns_, rows_, bands_;
    std::unique_ptr<RasterWriter> writer_;
    std::shared_ptr<RasterSource> source_;
};

// Looks for a value that can stand for no data: one that no valid pixel has, from the end of the type's range on that data
// reach least.
class FreeValue {
public:
    explicit FreeValue(rstPixelType type);
    void pass(const Plane& plane);
    std::optional<double> ofType() const;
    // With the type that holds it beside the data: a larger one when these take all values that were tried.
    std::pair<rstPixelType, double> found() const;

private:
    const rstPixelType type_;
    double end_, step_;
    std::vector<bool> taken_;
};

}  // namespace vexa
