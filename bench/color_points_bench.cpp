// Adjusts the colours of a large block of images by common points: bench_color_points [images a side] [terms] [folder]
// With a folder, the block and the result are written there, so that color_points.py can solve the same block.
#include "bench/stopwatch.h"
#include "color/points/point_adjustment.h"

#include <cmath>
#include <cstdio>
#include <fstream>
#include <random>

using namespace vexa;

// Makes a square block of overlapping images with known errors in gain, shift and slope, and times
// how adjustColors evens them out from the places they share. It then prints the mean difference
// between the first two images at each place, before and after the correction. With a folder it
// also writes the sights and the resulting colours as text.
int main(int count, char** words) {
    const int side = count > 1 ? std::atoi(words[1]) : 100, terms = count > 2 ? std::atoi(words[2]) : 3;
    constexpr int places = 32;  // along an image's side, of which neighbours share three fifths
    // With 32 places the step is 12, so neighbours share 20. A hundred images a side cover 99 * 12
    // + 32 = 1220 places.
    const int step = places * 2 / 5, all = (side - 1) * step + places;
    std::mt19937 random(3);
    std::uniform_real_distribution<double> any(-1, 1);
    std::vector<double> gains, shifts, slopes;
    for (int i = 0; i < side * side; ++i)
        gains.push_back(0.1 * any(random)), shifts.push_back(0.1 * any(random)), slopes.push_back(0.03 * any(random));
    std::vector<SharedPlace> points;
    for (int y = 0; y < all; ++y)
        for (int x = 0; x < all; ++x) {
            const double scene = 0.5 + 0.2 * std::sin(x / 7.0) * std::cos(y / 5.0);
            SharedPlace point;
            // Starts at the first row that can reach y, as trying every image would take far too
            // long. For y = 100 that is (100 - 32) / 12 = 5, which ends at 91 and is dropped by
            // the test below, while rows 6 to 8 contain it.
            for (int row = std::max((y - places) / step, 0); row < side && row * step <= y; ++row)
                for (int column = std::max((x - places) / step, 0); column < side && column * step <= x; ++column) {
                    const int left = x - column * step, top = y - row * step, image = row * side + column;
                    if (left >= places || top >= places) continue;
                    // The middle of the place, scaled to -1 to 1 over the image: from -0.96875 for
                    // the first to 0.96875 for the last.
                    const double u = (left + 0.5) / places * 2 - 1, v = (top + 0.5) / places * 2 - 1;
                    const auto i = static_cast<size_t>(image);
                    point.push_back(
                        {image, u, v, scene * (1 + gains[i]) + shifts[i] + slopes[i] * (u - v) + 0.01 * any(random)});
                }
            // A place in one image says nothing about differences. The sums below also rely on at
            // least two sights.
            if (point.size() > 1) points.push_back(std::move(point));
        }
    std::vector<PointColors> colors;
    // All false: no image is held fixed.
    const std::vector<bool> isFixed(static_cast<size_t>(side * side));
    const double seconds = bestSeconds(count > 3 ? 1 : 2, [&] { colors = adjustColors(points, isFixed, terms); });
    double before = 0, after = 0;
    for (const SharedPlace& point : points) {
        before += std::fabs(point[0].value - point[1].value);
        after += std::fabs(correctedValue(point[0], colors) - correctedValue(point[1], colors));
    }
    // The values are on a scale of 0 to 1, and 255 turns them into levels of 8 bits.
    std::printf("%d images, %d terms, %zu places: %.2f s; differences %.2f levels, then %.2f\n", side * side, terms,
                points.size(), seconds, before / static_cast<double>(points.size()) * 255,
                after / static_cast<double>(points.size()) * 255);
    if (count < 4) return 0;
    const std::string folder = words[3];
    std::ofstream sights(folder + "/sights.txt"), solved(folder + "/colors.txt");
    // Seventeen digits are enough to read back every double exactly.
    sights.precision(17), solved.precision(17);
    // The place's index comes first on each line, so lines with the same index show one place in
    // several images.
    for (size_t i = 0; i < points.size(); ++i)
        for (const ColorSight& s : points[i])
            sights << i << ' ' << s.image << ' ' << s.x << ' ' << s.y << ' ' << s.value << '\n';
    for (const PointColors& one : colors) solved << one.transpose() << '\n';
}
