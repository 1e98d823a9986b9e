// The simulated flight (`TestBlock`) as a block of numbers, with the errors that a test wants.
#pragma once

#include "adjustment_engine/bundle.h"
#include "library/registration/base/test_block.h"

#include <cmath>
#include <random>

namespace vexa {

// Pixel noise and later errors come from one generator, one after the other, so a test that calls
// disturb() twice, or draws numbers in between, gets other errors. knownAs() reads the block it is
// given and draws nothing.
struct TestViews {
    Block block;  // all in its true place, but for noise in the pixels
    std::mt19937 random{1};

    // Twelve uniform numbers between 0 and 1 have a mean of 6 and a variance of 12 / 12 = 1. Less
    // 6, their sum has mean 0 and deviation 1, and stays between -6 and 6.
    double normal() {  // the same numbers everywhere, unlike standard distributions
        double sum = -6;
        for (int i = 0; i < 12; ++i) sum += random() / 4294967296.0;
        return sum;
    }
    explicit TestViews(double noise, double step = 6, int first = 0, int end = TestBlock::images, bool flat = false) {
        block.cameras = {{TestBlock::focalLength, {(TestBlock::columns - 1) / 2.0, (TestBlock::rows - 1) / 2.0}, {}}};
        for (int i = first; i < end; ++i) {
            const TestBlock::Camera camera = TestBlock::cameraOf(i);
            Rotation m = camera.rotation;
            // Reverses the second and third rows. With two rows reversed the determinant keeps its
            // sign, so this is still a rotation.
            for (size_t k = 3; k < 9; ++k) m[k] = -m[k];
            block.images.push_back({0, camera.centre, m});
        }
        for (const TestBlock::Point& point : TestBlock::points(step)) {
            // Sights are stored before it is known whether their point stays. They carry the index
            // that it would get; if there are fewer than two, they are cut off again and the next
            // point takes that index.
            const size_t before = block.sights.size();
            const TestBlock::Place ground{point.ground[0], point.ground[1], flat ? TestBlock::level : point.ground[2]};
            // Images are counted from `first`: if that is 3, image 5 becomes 2.
            for (const auto& [image, seen] : point.seenBy)
                if (const auto pixel = flat ? TestBlock::pixelOf(TestBlock::cameraOf(image), ground) : seen;
                    image >= first && image < end)
                    block.sights.push_back({image - first,
                                            static_cast<int32_t>(block.points.size()),
                                            {pixel.column + noise * normal(), pixel.row + noise * normal()}});
            if (block.sights.size() - before > 1) block.points.push_back(ground);
            else block.sights.resize(before);
        }
    }
    // Adds errors to the orientations, as receivers and gyroscopes have them.
    void disturb(double place, double degrees) {
        for (BlockImage& image : block.images) {
            for (double& v : image.centre) v += place * normal();
            const Rotation by = rotationOf(degrees * normal(), degrees * normal(), degrees * normal(), true),
                           m = image.rotation;
            // Multiplies `by` with the old rotation. That needs the copy `m`, as the result
            // overwrites the matrix element by element.
            for (size_t r = 0; r < 3; ++r)
                for (size_t c = 0; c < 3; ++c)
                    image.rotation[3 * r + c] = by[3 * r] * m[c] + by[3 * r + 1] * m[3 + c] + by[3 * r + 2] * m[6 + c];
        }
    }
    BundleOptions knownAs(const Block& now, double place, double degrees) const {
        BundleOptions options;
        // In radians: 0.1 degrees become about 0.001745.
        const double turn = degrees * 3.14159265358979 / 180;
        for (size_t i = 0; i < now.images.size(); ++i) {
            options.centres.push_back({static_cast<int32_t>(i), now.images[i].centre, {place, place, place}});
            options.turns.push_back({static_cast<int32_t>(i), now.images[i].rotation, {turn, turn, turn}});
        }
        return options;
    }
};

}  // namespace vexa
