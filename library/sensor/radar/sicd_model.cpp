/*
 * Reads a SICD record into polynomials and vectors, and leads between pixels and the ground with
 * them. Everything passes through contourAt, which describes a pixel by the antenna's position and
 * velocity, the range and the range rate; the image formation algorithms differ only there.
 * toGround hands that contour to groundOnContour, while toImage searches for the pixel whose
 * contour meets a given place. Inside, rows and columns are metres from the scene's centre, and
 * only toGround and toImage convert from and to pixels. A model comes complete from fromXml, or an
 * error is raised.
 */
#include "sensor/radar/sicd_model.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"

#include <pugixml.hpp>

#include <cmath>
#include <cstring>

namespace vexa {
namespace {

// Finds an element by its path, whatever namespace the record declares.
pugi::xml_node elementAt(pugi::xml_node node, const char* path) {
    // The path is relative to the node. A missing element raises an error, so callers can use the
    // result without a test.
    const pugi::xml_node found = node.first_element_by_path(path);
    if (!found) fail(E_FAIL, std::string("The image's record lacks ") + path + ".");
    return found;
}
double numberAt(pugi::xml_node node, const char* path) {
    double value = 0;
    // Infinity and not-a-number are refused here, so that they can't spread through the geometry
    // later.
    if (!readNumber(elementAt(node, path).text().get(), value) || !std::isfinite(value))
        fail(E_FAIL, std::string("The image's record has no number as ") + path + ".");
    return value;
}
int64_t countAt(pugi::xml_node node, const char* path) {
    const double value = numberAt(node, path);
    // The limit lies below 2^53, so each whole number up to it is exact as a double and the
    // conversion can't overflow. A fraction is cut off.
    if (!(value >= 0 && value < 1e15)) fail(E_FAIL, "The size of the image is impossible.");
    return static_cast<int64_t>(value);
}
Geocentric vectorAt(pugi::xml_node node, const char* path) {
    const pugi::xml_node found = elementAt(node, path);
    return {numberAt(found, "X"), numberAt(found, "Y"), numberAt(found, "Z")};
}

// Terms may come in any order, and those left out count as zero. If an exponent pair occurs twice,
// the later one wins.
RadarPolynomial polynomialAt(pugi::xml_node node, const char* path) {
    RadarPolynomial polynomial;
    for (const pugi::xml_node term : elementAt(node, path).children("Coef")) {
        // A term without exponent1 gets -1 and is refused below. Without exponent2 it gets 0, so
        // polynomials in one variable are read by the same code.
        const int rowExponent = term.attribute("exponent1").as_int(-1),
                  columnExponent = term.attribute("exponent2").as_int(0);
        // The bounds have to be checked before the exponents serve as sizes, or one term could ask
        // for billions of rows.
        if (rowExponent < 0 || rowExponent > 60 || columnExponent < 0 || columnExponent > 60)
            fail(E_FAIL, "The image's record has an impossible polynomial.");
        // The table grows only as far as needed. A first term with the exponents 2 and 1 makes
        // three rows, of which the first two stay empty and the third is {0, value}. Both
        // evaluations must therefore cope with empty rows.
        if (polynomial.factors.size() <= static_cast<size_t>(rowExponent))
            polynomial.factors.resize(static_cast<size_t>(rowExponent) + 1);
        auto& row = polynomial.factors[static_cast<size_t>(rowExponent)];
        if (row.size() <= static_cast<size_t>(columnExponent)) row.resize(static_cast<size_t>(columnExponent) + 1);
        if (!readNumber(term.text().get(), row[static_cast<size_t>(columnExponent)]))
            fail(E_FAIL, "The image's record has a polynomial without numbers.");
    }
    if (polynomial.factors.empty()) fail(E_FAIL, "The image's record has an empty polynomial.");
    return polynomial;
}

}  // namespace

double RadarPolynomial::operator()(double x, double y) const {
    double sum = 0;
    // Horner's rule, for y within each row and for x over the rows. For {{1, 2}, {3}} at x = 2 and
    // y = 5, row 1 gives 3, row 0 gives 2 * 5 + 1 = 11, and the sum is 3 * 2 + 11 = 17.
    for (size_t i = factors.size(); i-- > 0;) {
        double row = 0;
        for (size_t j = factors[i].size(); j-- > 0;) row = row * y + factors[i][j];
        sum = sum * x + row;
    }
    return sum;
}

double RadarPolynomial::slope(double x) const {
    double sum = 0;
    // The constant term drops out, so the loop ends at 1. For 5 + 3x + 2x^2 at x = 4 the sum is
    // first 2 * 2 = 4, then 4 * 4 + 3 = 19.
    for (size_t i = factors.size(); i-- > 1;)
        sum = sum * x + static_cast<double>(i) * (factors[i].empty() ? 0 : factors[i][0]);
    return sum;
}

SicdModel SicdModel::fromXml(const std::string& xml) {
    pugi::xml_document document;
    if (!document.load_buffer(xml.data(), xml.size())) fail(E_FAIL, "The image's record is no XML.");
    const pugi::xml_node root = document.document_element();
    SicdModel model;
    model.firstRow_ = countAt(root, "ImageData/FirstRow");
    model.firstColumn_ = countAt(root, "ImageData/FirstCol");
    model.rows_ = countAt(root, "ImageData/NumRows");
    model.columns_ = countAt(root, "ImageData/NumCols");
    model.centreRow_ = numberAt(root, "ImageData/SCPPixel/Row"),
    model.centreColumn_ = numberAt(root, "ImageData/SCPPixel/Col");
    model.centre_ = vectorAt(root, "GeoData/SCP/ECF");
    model.rowSpacing_ = numberAt(root, "Grid/Row/SS");
    model.columnSpacing_ = numberAt(root, "Grid/Col/SS");
    // The spacings are divisors in toImage, so zero can't be allowed.
    if (!(model.rowSpacing_ > 0 && model.columnSpacing_ > 0)) fail(E_FAIL, "The image's pixels have no size.");
    model.alongRow_ = vectorAt(root, "Grid/Row/UVectECF");
    model.alongColumn_ = vectorAt(root, "Grid/Col/UVectECF");
    model.time_ = polynomialAt(root, "Grid/TimeCOAPoly");
    model.position_[0] = polynomialAt(root, "Position/ARPPoly/X");
    model.position_[1] = polynomialAt(root, "Position/ARPPoly/Y");
    model.position_[2] = polynomialAt(root, "Position/ARPPoly/Z");
    // Every text but "L" counts as right, while a missing element raises an error.
    model.looksRight_ = std::strcmp(elementAt(root, "SCPCOA/SideOfTrack").text().get(), "L") != 0;

    // The grid type decides first, and the algorithm matters for RGAZIM alone, where anything but
    // PFA and RGAZCOMP is refused. Parameters are read only for the formation chosen. The three
    // grids in the last condition need none and keep Plane, the variant's first alternative.
    const std::string grid = elementAt(root, "Grid/Type").text().get(),
                      formed = elementAt(root, "ImageFormation/ImageFormAlgo").text().get();
    if (grid == "RGAZIM" && formed == "PFA")
        model.formation_ = Polar{polynomialAt(root, "PFA/PolarAngPoly"), polynomialAt(root, "PFA/SpatialFreqSFPoly")};
    else if (grid == "RGAZIM" && formed == "RGAZCOMP") model.formation_ = RangeAzimuth{numberAt(root, "RgAzComp/AzSF")};
    else if (grid == "RGZERO")
        model.formation_ =
            ClosestApproach{polynomialAt(root, "RMA/INCA/TimeCAPoly"), polynomialAt(root, "RMA/INCA/DRateSFPoly"),
                            numberAt(root, "RMA/INCA/R_CA_SCP")};
    else if (grid != "XRGYCR" && grid != "XCTYAT" && grid != "PLANE")
        fail(E_FAIL, "Images of the type " + grid + " aren't known.");
    return model;
}

RangeContour SicdModel::contourAt(double row, double column) const {
    // The velocity is the derivative of the position polynomials. Range and rate stay zero until
    // one of the cases below sets them.
    const auto antennaAt = [this](double time) {
        RangeContour contour{};
        for (size_t axis = 0; axis < 3; ++axis) {
            contour.position[axis] = position_[axis](time);
            contour.velocity[axis] = position_[axis].slope(time);
        }
        contour.looksRight = looksRight_;
        return contour;
    };
    const double time = time_(row, column);
    RangeContour contour = antennaAt(time);
    // The rate is the change of the distance with time, so it is positive while the antenna moves
    // away from the place.
    const auto towards = [&](const Geocentric& place) {
        const Geocentric offset = minus(contour.position, place);
        contour.range = lengthOf(offset);
        contour.rate = dot(contour.velocity, offset) / contour.range;
    };
    if (const auto* polar = std::get_if<Polar>(&formation_)) {
        towards(centre_);
        // The turn is the change of the polar angle per second. It converts derivatives by angle
        // into derivatives by time.
        const double angle = polar->angle(time), turn = polar->angle.slope(time), scale = polar->scale(angle);
        const double along = row * std::cos(angle) + column * std::sin(angle),
                     across = column * std::cos(angle) - row * std::sin(angle);
        contour.range += scale * along;
        // The product rule for scale * along: the derivative of along by the angle is across, and
        // the turn leads from angle to time.
        contour.rate += (polar->scale.slope(angle) * along + scale * across) * turn;
    } else if (const auto* azimuth = std::get_if<RangeAzimuth>(&formation_)) {
        towards(centre_);
        contour.range += row;
        // The scale is that of the cosine between flight and view, and the range shrinks by speed times cosine.
        contour.rate -= lengthOf(contour.velocity) * azimuth->azimuthScale * column;
    } else if (const auto* closest = std::get_if<ClosestApproach>(&formation_)) {
        const double nearest = closest->time(column), since = time - nearest;
        // The speed is taken at the time of closest approach, whereas the contour keeps the
        // antenna's position at the pixel's own time.
        const Geocentric velocity = antennaAt(nearest).velocity;
        const double range = closest->range + row, speed = closest->rateScale(row, column) * dot(velocity, velocity);
        // The range is a hyperbola over time and the rate its derivative. With a nearest range of
        // 4, a speed term of 1 and 3 seconds since then, the range is sqrt(16 + 9) = 5 and the
        // rate 3 / 5 = 0.6.
        contour.range = std::sqrt(range * range + speed * since * since);
        contour.rate = speed * since / contour.range;
    } else {
        // The point lies in the image plane, not necessarily at the height asked for. Only its
        // range and rate are kept, and toGround follows them to that height.
        Geocentric place;
        for (size_t axis = 0; axis < 3; ++axis)
            place[axis] = centre_[axis] + row * alongRow_[axis] + column * alongColumn_[axis];
        towards(place);
    }
    return contour;
}

std::optional<Geodetic> SicdModel::toGround(const Pixel& pixel, double height) const {
    return groundOnContour(
        contourAt((pixel.row - centreRow_) * rowSpacing_, (pixel.column - centreColumn_) * columnSpacing_), height);
}

SicdModel::Pixel SicdModel::toImage(const Geocentric& ground) const {
    // Newton's method for the pixel with the range and range rate of the place. Both are nearly linear in row and
    // column.
    const auto missed = [&](double row, double column) {
        const RangeContour contour = contourAt(row, column);
        const Geocentric offset = minus(contour.position, ground);
        const double range = lengthOf(offset);
        return std::pair(range - contour.range, dot(contour.velocity, offset) / range - contour.rate);
    };
    // The search starts at the scene's centre.
    double row = 0, column = 0;
    for (int i = 0; i < 20; ++i) {
        constexpr double step = 1;  // metres
        const auto [range, rate] = missed(row, column);
        const auto [rangeDown, rateDown] = missed(row + step, column);
        const auto [rangeAside, rateAside] = missed(row, column + step);
        // The derivatives are differences over one metre: a and b of the range, c and d of the
        // rate, by row and by column.
        const double a = (rangeDown - range) / step, b = (rangeAside - range) / step, c = (rateDown - rate) / step,
                     d = (rateAside - rate) / step, size = a * d - b * c;
        // Cramer's rule for the step that brings both misses to zero. With a = 1, b = c = 0, d = 2
        // and misses of 3 and 4, size is 2 and the moves are -3 and -2.
        const double moveRow = (b * rate - d * range) / size, moveColumn = (c * range - a * rate) / size;
        row += moveRow;
        column += moveColumn;
        // Written as a negation so that not-a-number ends the search too, as when size is zero.
        if (!(std::hypot(moveRow, moveColumn) < 1e8)) break;
        if (std::fabs(moveRow) < 1e-4 * rowSpacing_ && std::fabs(moveColumn) < 1e-4 * columnSpacing_) {
            const RangeContour contour = contourAt(row, column);
            // Velocity cross position points to the right of the flight: northwards over the
            // equator at longitude 0 it points east.
            const bool isRight = dot(minus(ground, contour.position), cross(contour.velocity, contour.position)) > 0;
            if (isRight != looksRight_) break;  // at the same distance, but on the other side of the flight
            return {centreRow_ + row / rowSpacing_, centreColumn_ + column / columnSpacing_};
        }
    }
    return {NAN, NAN};
}

}  // namespace vexa
