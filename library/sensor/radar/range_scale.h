// Converts between slant range (distance from the antenna) and ground range (along the earth) with one record of a
// radar product. The record has a polynomial for one direction; the other is solved from it. Outside the image, where
// the polynomials are arbitrary, the scale is continued as a straight line.
#pragma once

#include <utility>
#include <vector>

namespace vexa {

class RangeScale {
public:
    // The record as it stands in the product. The variable of `toGround` is the slant range less `slantOrigin`, that of
    // `toSlant` the ground range. One of the two may be empty. If both are there, `toSlant` is used, because it is the
    // producer's own.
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

    // `slantRange` is that of the first sample, `groundLength` the width of the image on the ground. Raises E_FAIL for
    // a record whose ranges don't increase.
    RangeScale(const Record& record, double slantRange, double groundLength);

    // Ground ranges are counted from the first sample.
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
    } sourceScale_, targetScale_;
};

}  // namespace vexa
