// The way between slant range (from the antenna) and ground range (along the earth) of one record of a radar product.
// Records carry a polynomial for one of the two directions; the other one is solved from it. Beyond the image, where such
// polynomials say anything, the scale goes on straight.
#pragma once

#include <utility>
#include <vector>

namespace vexa {

class RangeScale {
public:
    // How a product writes it down. `toGround` counts from the slant range `slantOrigin`, `toSlant` from 0; one of them
    // may be empty, and where both are there `toSlant` speaks, as it is the product's own.
    struct Record {
        double time = 0, groundOrigin = 0, slantOrigin = 0;
        std::vector<double> toGround, toSlant;
        bool operator==(const Record&) const = default;
        void fields(auto& a) {
            a("AzimuthTime", time);
            a("GroundRangeOrigin", groundOrigin);
            a("SlantRangeOrigin", slantOrigin);
            a("SlantToGround", toGround);
            a("GroundToSlant", toSlant);
        }
    };

    // For an image that begins at `slantRange` and is `groundLength` wide. Raises E_FAIL for a record that doesn't grow
    // with the range.
    RangeScale(const Record& record, double slantRange, double groundLength);

    // Ground ranges here count from the first sample.
    double toGround(double slantRange) const {
        return (ownIsSlant_ ? reverse(slantRange) : forward(slantRange)) - groundOrigin_;
    }
    double toSlant(double groundRange) const {
        return ownIsSlant_ ? forward(groundRange + groundOrigin_) : reverse(groundRange + groundOrigin_);
    }

private:
    double forward(double x) const;
    double reverse(double y) const;
    std::pair<double, double> valueAndSlope(double x) const;

    std::vector<double> factors_;
    double origin_ = 0, groundOrigin_ = 0;
    bool ownIsSlant_ = false;
    struct End {
        double x = 0, y = 0, slope = 1;
    } from_, to_;
};

}  // namespace vexa
