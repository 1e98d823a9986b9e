/*
 * Reads a lens description from a property set and moves points between the raw image and the one
 * without distortion. The constructor picks a reader by the model's name, and the reader fills one
 * plane for each image and the lens between them. A point is then turned upright, taken from
 * pixels to the lens plane, moved by the lens, taken back to pixels in the other image's plane and
 * turned back as scanned. With the identity model, points pass unchanged.
 */
#include "sensor/camera/distortion_model.h"

#include "platform/com/error.h"
#include "platform/core/containers.h"

#include <cmath>

namespace vexa {
namespace {

// A value that isn't a number counts as missing and gives the default without an error.
double numberOf(IPropertySet* parameters, const char* name, double otherwise) {
    const Variant value = property(parameters, name);
    return value.isNumber() ? value.as<double>() : otherwise;
}
double requiredNumber(IPropertySet* parameters, const char* name) {
    const Variant value = property(parameters, name);
    if (!value.isNumber()) fail(E_INVALIDARG, std::string("The lens needs a number for \"") + name + "\".");
    return value.as<double>();
}
// Stored documents misspell the parameter as "cx_undistrot", so both spellings are read.
double idealX(IPropertySet* parameters, double otherwise) {
    // The misspelt name wins when both are present.
    return numberOf(parameters, "cx_undistrot", numberOf(parameters, "cx_undistort", otherwise));
}

}  // namespace

DistortionModel::DistortionModel(IPropertySet* parameters) {
    if (!parameters) fail(E_POINTER, "A lens needs its parameters.");
    const Variant model = property(parameters, "Model");
    if (model.type() != VT_BSTR) fail(E_INVALIDARG, "The parameters don't name their lens model.");
    const std::string name = model.text();
    if (name == "OpenCV Perspective") readPixels(parameters);
    else if (name == "Vexa Perspective") readFilm(parameters);
    else if (name != "Identity") fail(E_FAIL, "There is no lens model \"" + name + "\".");
    moves_ = name != "Identity";
}

// With fx = fy = 1000, cx = 512 and cy = 407, the pixel 612, -507 becomes 0.1, 0.1 in the lens
// plane: the negative unit turns y downwards again. Terms for the ideal image that are missing are
// taken from the raw one.
void DistortionModel::readPixels(IPropertySet* parameters) {
    const auto number = [&](const char* name, double otherwise) { return numberOf(parameters, name, otherwise); };
    const double fx = requiredNumber(parameters, "fx"), fy = requiredNumber(parameters, "fy"),
                 cx = requiredNumber(parameters, "cx"), cy = requiredNumber(parameters, "cy");
    const double idealFx = number("fx_undistort", fx);
    // OpenCV's y grows downwards, as rows do; image space has y upwards.
    rawPlane_ = {{cx, -cy}, {1 / fx, -1 / fy}};
    idealPlane_ = {{idealX(parameters, cx), -number("cy_undistort", cy)},
                   {1 / idealFx, -1 / number("fy_undistort", fy)}};
    // OpenCV's p1 is the tangential term along y, so p1 and p2 change places.
    lens_ = KonradyLens({0, number("k1", 0), number("k2", 0), number("k3", 0), number("p2", 0), number("p1", 0)}, true,
                        {}, std::fabs(1 / idealFx));
}

void DistortionModel::readFilm(IPropertySet* parameters) {
    const auto number = [&](const char* name, double otherwise) { return numberOf(parameters, name, otherwise); };
    // With a pixel of 0.5, a width of 500 and a height of 400, the image has 1001 columns and 801
    // rows, and its middle is the pixel 500, -400. A principal point at 6, -3.5 then lies at pixel
    // 512, -407.
    struct Frame {
        double pixel, columns, rows;
        Frame(double pixelSize, double width, double height)
            : pixel(pixelSize), columns(std::trunc(width / pixelSize) + 1), rows(std::trunc(height / pixelSize) + 1) {}
        Plane planeAround(double x, double y) const {  // the principal point, counted from the middle of the image
            return {{x / pixel + columns / 2 - 0.5, y / pixel - rows / 2 + 0.5}, {pixel, pixel}};
        }
    };
    const double pixel = requiredNumber(parameters, "ps"), width = requiredNumber(parameters, "w"),
                 height = requiredNumber(parameters, "h");
    const Frame rawFrame(pixel, width, height);
    const Frame ideal(number("ps_undistort", pixel), number("w_undistort", width), number("h_undistort", height));
    rawPlane_ = rawFrame.planeAround(requiredNumber(parameters, "cx"), requiredNumber(parameters, "cy"));
    // Without values of its own, the ideal principal point is the middle of the ideal image, not
    // the raw image's point as in readPixels.
    idealPlane_ = ideal.planeAround(idealX(parameters, 0), number("cy_undistort", 0));
    lens_ = KonradyLens(
        {number("k0", 0), number("k1", 0), number("k2", 0), number("k3", 0), number("p1", 0), number("p2", 0)},
        number("dd", 1) != 0, {}, pixel);
    const double fiducials = number("FCS", 1);
    // The range is checked before the cast, so NaN and huge numbers give 1 and never reach it.
    // Fractions are cut off: 2.7 counts as 2.
    fiducials_ = fiducials >= 2 && fiducials < 5 ? static_cast<int32_t>(fiducials) : 1;
    columns_ = rawFrame.columns;
    rows_ = rawFrame.rows;
}

// In an upright image of 1001 by 801 pixels, the scan's corner 0, 0 goes to 1000, 0 for 2, to
// 1000, -800 for 3 and to 0, -800 for 4.
Coord DistortionModel::upright(Coord p) const {
    switch (fiducials_) {
        case 2: return {p.y + columns_ - 1, -p.x};
        case 3: return {columns_ - 1 - p.x, 1 - rows_ - p.y};
        case 4: return {-p.y, p.x - rows_ + 1};
        default: return p;
    }
}
// The inverse of upright: for 2, 1000, 0 goes back to 0, 0. Both methods have to change together.
Coord DistortionModel::asScanned(Coord p) const {
    switch (fiducials_) {
        case 2: return {-p.y, p.x - columns_ + 1};
        case 4: return {p.y + rows_ - 1, -p.x};
        default: return upright(p);  // a half turn is its own inverse
    }
}

Coord DistortionModel::undistorted(Coord raw) const {
    return moves_ ? asScanned(idealPlane_.toPixel(lens_.undistorted(rawPlane_.fromPixel(upright(raw))))) : raw;
}
// The same steps as in undistorted, with the two planes exchanged and the lens applied the other
// way.
Coord DistortionModel::distorted(Coord ideal) const {
    return moves_ ? asScanned(rawPlane_.toPixel(lens_.distorted(idealPlane_.fromPixel(upright(ideal))))) : ideal;
}

}  // namespace vexa
