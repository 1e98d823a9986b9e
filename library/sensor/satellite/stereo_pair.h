// Two images of one ground, and what can be told of them by looking through their sensors alone: how large their pixels are,
// where both see, and how a place moves in them when it rises. That way is its epipolar line. Turned so that these lines run
// along x, both images show each place in the same row, and its height is the distance between the two.
//
// The transforms lead from the images to one common map, in which lengths are the same in all directions.
#pragma once

#include <vexa/ref.h>
#include <vexa/xform.h>

#include "platform/geometry/planar.h"
#include "sensor/satellite/frame_matrix.h"

#include <vector>

namespace vexa {

struct HeightRange {
    double lowest, highest;
    double middle() const { return (lowest + highest) / 2; }
};
// Of the ground in an image, as its sensor knows it: its own bounds, else its constant height.
HeightRange heightsOf(IGeodataXform* xform);

// The middles of n × n equal parts of an area, at one height.
std::vector<WKSPointZ> gridIn(const Box2& area, int n, double height);

struct StereoImage {
    Ref<IGeodataXform> xform;
    Box2 extent;  // in the image
};

struct EpipolarGeometry {
    std::array<double, 2> angles;  // of the epipolar lines in each image, in radians
    double scale;                  // that makes the rows of the second image as far apart as those of the first
    Coord shift;                   // in pixels of the first, for it, and against it for the second
};

class StereoView {
public:
    StereoView(StereoImage first, StereoImage second);

    const StereoImage& image(size_t i) const { return images_[i]; }
    double height() const { return height_; }  // in the middle of the ground

    // Image points, with the heights of their ground, to where the other image shows them.
    std::vector<WKSPointZ> seenByOther(size_t from, std::vector<WKSPointZ> points) const;

    double resolution() const;  // of the ground, a pixel
    WKSPointZ centre() const;   // of what both see; raises E_INVALIDARG when there is nothing
    double heightStep() const;  // that moves a place by a pixel against the other image

    // Raises E_INVALIDARG when too little is seen by both, or the lines have no common direction.
    EpipolarGeometry geometry() const;
    Affine plane(size_t image, const EpipolarGeometry& geometry) const;  // from an image to the common epipolar plane

    // The second image's plane, sheared so that what lies across the lines of the first image does so in the plane, too.
    Affine sheared(const Affine& second, const EpipolarGeometry& geometry) const;
    struct Pairs {
        std::vector<Coord> from, to;
    };
    // Points of the second image, and where they have to lie so that its rows match the first's at the middle height. None
    // where they do so already, within a unit of the map.
    Pairs corrected(const Affine& first, const Affine& second) const;

    // How the image shows the ground that the other one sees.
    FittedMatrix projection(size_t image) const;

private:
    std::array<StereoImage, 2> images_;
    double height_, step_;  // places a step higher and lower tell how the images change
};

}  // namespace vexa
