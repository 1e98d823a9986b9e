// The places in a source plane at which pixels are sampled, computed from map coordinates. Hosts give the coordinates
// in two layouts: a pair for each pixel, or one x for each column and one y for each row. Kernels see the places only.
//
//     places.forEach(plane, [&](const Place& place, int32_t column, int32_t row) { ... });
//
// Places outside the source, and those with not-a-number coordinates, are skipped.
#pragma once

#include "platform/raster_core/plane_view.h"
#include "platform/raster_core/vectorized.h"

#include <vector>

namespace vexa {

struct Place {
    int32_t x, y;    // the pixel that contains the place
    int32_t x0, y0;  // the upper left of the four pixels whose centres surround the place; may be outside the source
    double dx, dy;   // offset from the centre of (x0, y0), below 1
};

class SamplePlaces {
public:
    // `points` contains pairs of x and y. The source's upper left corner is at (left, top).
    SamplePlaces(const double* points, bool separable, int32_t columns, int32_t rows, double left, double top,
                 double cellWidth, double cellHeight)
        : points_(points),
          separable_(separable),
          columns_(columns),
          rows_(rows),
          left_(left),
          top_(top),
          width_(cellWidth),
          height_(cellHeight),
          x_(static_cast<size_t>(columns)),
          y_(separable ? size_t{1} : static_cast<size_t>(columns)) {
        if (separable)
            for (int32_t c = 0; c < columns; ++c) x_[static_cast<size_t>(c)] = (points[2 * c] - left) / cellWidth;
    }

    int32_t columns() const { return columns_; }
    int32_t rows() const { return rows_; }

    // Positions in source pixels. `x` has a value for each column, and so has `y`, unless `level` is set: then its only
    // value applies to the whole row. Valid until the next call.
    struct Row {
        const double *x, *y;
        bool level;
    };
    Row row(int32_t r) {
        if (separable_) {
            y_[0] = (top_ - points_[2 * static_cast<size_t>(r) + 1]) / height_;
        } else {
            const double* point = points_ + 2 * static_cast<size_t>(r) * static_cast<size_t>(columns_);
            vectorized([=, x = x_.data(), y = y_.data(), columns = x_.size(), left = left_, top = top_, width = width_,
                        height = height_] {
                for (size_t c = 0; c < columns; ++c) {
                    x[c] = (point[2 * c] - left) / width;
                    y[c] = (top - point[2 * c + 1]) / height;
                }
            });
        }
        return {x_.data(), y_.data(), separable_};
    }

    // Splits a position along one side of the source: the pixel that contains it, the last pixel whose centre isn't to
    // its right, and the distance from that centre.
    static void locate(double position, int32_t& pixel, int32_t& before, double& way) {
        pixel = static_cast<int32_t>(position);
        way = position - (pixel + 0.5);
        before = way < 0 ? pixel - 1 : pixel;
        if (way < 0) way += 1;
    }

    // Computes the place for a position in the source; false outside the source.
    static bool find(const Plane& source, double x, double y, Place& place) {
        if (!(x >= 0 && y >= 0 && x < source.width && y < source.height)) return false;
        locate(x, place.x, place.x0, place.dx);
        locate(y, place.y, place.y0, place.dy);
        return true;
    }

    template<class Work> void forEach(const Plane& source, Work&& work) {
        for (int32_t r = 0; r < rows_; ++r) {
            const Row sampleRow = row(r);
            Place place{};
            if (sampleRow.level) {
                if (!(sampleRow.y[0] >= 0 && sampleRow.y[0] < source.height)) continue;
                locate(sampleRow.y[0], place.y, place.y0, place.dy);
            }
            for (int32_t c = 0; c < columns_; ++c) {
                if (!(sampleRow.x[c] >= 0 && sampleRow.x[c] < source.width)) continue;
                if (!sampleRow.level) {
                    if (!(sampleRow.y[c] >= 0 && sampleRow.y[c] < source.height)) continue;
                    locate(sampleRow.y[c], place.y, place.y0, place.dy);
                }
                locate(sampleRow.x[c], place.x, place.x0, place.dx);
                work(std::as_const(place), c, r);
            }
        }
    }

    // The number of source pixels between adjacent places, measured in the middle of the region; -1 when it can't be
    // determined.
    double stepX() const {
        if (columns_ < 2 || rows_ < 2) return -1;
        const size_t middle = middleOfRow() + static_cast<size_t>(columns_ / 2);
        return withoutNaN((points_[2 * middle] - points_[2 * (middle - 1)]) / width_);
    }
    double stepY() const {
        if (columns_ < 2 || rows_ < 2) return -1;
        const size_t row = separable_ ? size_t{1} : static_cast<size_t>(columns_);
        const size_t middle =
            separable_ ? static_cast<size_t>(rows_ / 2) : middleOfRow() + static_cast<size_t>(columns_ / 2);
        return withoutNaN((points_[2 * (middle - row) + 1] - points_[2 * middle + 1]) / height_);
    }

private:
    size_t middleOfRow() const {
        return separable_ ? 0 : static_cast<size_t>(rows_ / 2) * static_cast<size_t>(columns_);
    }
    static double withoutNaN(double step) { return step == step ? step : -1; }

    const double* points_;
    bool separable_;
    int32_t columns_, rows_;
    double left_, top_, width_, height_;
    std::vector<double> x_, y_;
};

}  // namespace vexa
