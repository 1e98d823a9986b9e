// The sensor model of complex radar images with a SICD record, which tells the range and range rate of each pixel for
// every image formation algorithm. One solver (range_contour.h) therefore serves all of them.
#pragma once

#include "sensor/radar/range_contour.h"

#include <string>
#include <variant>
#include <vector>

namespace vexa {

// A polynomial in one or two variables: factors[i][j] belongs to x^i y^j.
struct RadarPolynomial {
    std::vector<std::vector<double>> factors;
    double operator()(double x, double y = 0) const;
    double slope(double x) const;  // the derivative by x; for polynomials in x alone
};

class SicdModel {
public:
    static SicdModel fromXml(const std::string& xml);  // raises E_FAIL for an incomplete record

    struct Pixel {
        double row, column;  // in the full image, from the centre of its first pixel
    };
    Pixel toImage(const Geocentric& ground) const;  // not-a-number where no pixel shows the place
    std::optional<Geodetic> toGround(const Pixel& pixel, double height) const;

    // The record's image may be a part of the full image: where it begins there, and its size.
    int64_t firstRow() const { return firstRow_; }
    int64_t firstColumn() const { return firstColumn_; }
    int64_t rows() const { return rows_; }
    int64_t columns() const { return columns_; }

private:
    // The image formation algorithm with its parameters: polar format (PFA), range and azimuth compression (RGAZCOMP),
    // range migration (RMA/INCA), or an image in a plane on the ground.
    struct Polar {
        RadarPolynomial angle, scale;
    };
    struct RangeAzimuth {
        double azimuthScale;
    };
    struct ClosestApproach {
        RadarPolynomial time, rateScale;
        double range;
    };
    struct Plane {};

    RangeContour contourAt(double row, double column) const;  // in metres from the scene's centre point

    std::variant<Plane, Polar, RangeAzimuth, ClosestApproach> formation_;
    int64_t firstRow_ = 0, firstColumn_ = 0, rows_ = 0, columns_ = 0;
    double centreRow_ = 0, centreColumn_ = 0, rowSpacing_ = 0, columnSpacing_ = 0;
    Geocentric centre_{}, alongRow_{}, alongColumn_{};
    RadarPolynomial time_, position_[3];
    bool looksRight_ = true;
};

}  // namespace vexa
