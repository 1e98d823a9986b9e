// The epipolar geometry of two overlapping images, computed with their sensor models alone: pixel size, overlap, and
// the directions in which a place moves in the images when its height changes (the epipolar lines). After a rotation
// that turns these lines parallel to x, both images show a place in the same row, and the difference in x gives its
// height.
//
// Both transforms must lead to one common projected map.
#pragma once

#include <vexa/ref.h>
#include <vexa/xform.h>

#include "platform/geometry/planar.h"
#include "sensor/satellite/frame_matrix.h"

#include <vector>

namespace vexa {

struct HeightRange {
    double minHeight, maxHeight;
    double middle() const { return (minHeight + maxHeight) / 2; }
};
// The range of ground heights that a sensor knows: its minimum and maximum, or else a range around its constant height.
HeightRange heightsOf(IGeodataXform* xform);

// A grid of n × n points, the centres of equal parts of an area, at one height.
std::vector<WKSPointZ> gridIn(const Box2& area, int n, double height);

struct StereoImage {
    Ref<IGeodataXform> xform;
    Box2 extent;  // in image coordinates
};

struct EpipolarGeometry {
    std::array<double, 2> angles;  // directions of the epipolar lines in each image, in radians
    double scale;                  // of the second image's rows relative to those of the first
    // Half of the offset, in pixels of the first image; it is added for the first image and subtracted for the second.
    Coord shift;
};

class StereoView {
public:
    StereoView(StereoImage first, StereoImage second);

    const StereoImage& image(size_t i) const { return images_[i]; }
    double height() const { return height_; }  // the mean height of the ground

    // Moves points of the image `from`, with the heights of their ground, into the other image.
    std::vector<WKSPointZ> seenByOther(size_t from, std::vector<WKSPointZ> points) const;

    double resolution() const;  // mean pixel size on the ground
    WKSPointZ centre() const;   // of the overlap; raises E_INVALIDARG when there is no overlap
    double heightStep() const;  // the change of height that displaces a place by one pixel between the images

    // Raises E_INVALIDARG when the overlap is too small or the epipolar lines have no common direction.
    EpipolarGeometry geometry() const;
    Affine plane(size_t image, const EpipolarGeometry& geometry) const;  // from an image to the common epipolar plane

    // Shears the second image's plane so that lines at right angles to the epipolar lines of the first image stay at
    // right angles in the plane.
    Affine sheared(const Affine& second, const EpipolarGeometry& geometry) const;
    struct Pairs {
        std::vector<Coord> from, to;
    };
    // Points of the second image and the places in the plane where their rows match those of the first image, at the
    // mean height. Empty when the rows already match to a map unit.
    Pairs corrected(const Affine& first, const Affine& second) const;

    // Fits a projection matrix for this image to the ground that the other image shows.
    FittedMatrix projection(size_t image) const;

private:
    std::array<StereoImage, 2> images_;
    double height_, step_;  // the mean height, and the difference in height by which the epipolar lines are found
};

}  // namespace vexa
