// Complex radar images that say in their own record (SICD) how range and its rate follow from a pixel. Every way of forming
// an image comes down to that, so one solver serves them all.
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
    double slope(double x) const;  // of one in x alone
};

class SicdModel {
public:
    static SicdModel read(const std::string& xml);  // raises E_FAIL for a record that lacks something

    struct Pixel {
        double row, column;  // of the full image, from its first pixel's centre
    };
    Pixel toImage(const Geocentric& ground) const;  // not-a-number where no pixel shows the place
    std::optional<Geodetic> toGround(const Pixel& pixel, double height) const;

    // Where the image that comes with the record begins in the full one, and its size.
    int64_t firstRow() const { return firstRow_; }
    int64_t firstColumn() const { return firstColumn_; }
    int64_t rows() const { return rows_; }
    int64_t columns() const { return columns_; }

private:
    // How the image was formed.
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

    RangeContour contourAt(double row, double column) const;  // in metres from the centre

    std::variant<Plane, Polar, RangeAzimuth, ClosestApproach> formation_;
    int64_t firstRow_ = 0, firstColumn_ = 0, rows_ = 0, columns_ = 0;
    double centreRow_ = 0, centreColumn_ = 0, rowSpacing_ = 0, columnSpacing_ = 0;
    Geocentric centre_{}, alongRow_{}, alongColumn_{};
    RadarPolynomial time_, position_[3];
    bool looksRight_ = true;
};

}  // namespace vexa
