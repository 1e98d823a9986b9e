/*
 * Resamples a reference picture onto a grid over the mosaic's area and turns it into an image of
 * the mosaic, with the same pixel type and number of bands. The constructor does this once: it
 * reads the picture, drops opacity bands and unusable pixels, finds one factor between the two
 * value scales and fills `image_`. The other methods only read that image. Measures for a target
 * grid come from it by the same function that measures images, with the mean of the whole picture
 * where a cell has no pixels.
 */
#include "color/balance/model_colors.h"

#include "color/corrected_value.h"
#include "color/level_counts.h"
#include "color/survey.h"
#include "pixel/viewed_bands.h"
#include "platform/core/messages.h"
#include "platform/raster_store/computed_raster.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace vexa {
namespace {

constexpr double cellsASide = 2000;  // coarser than the picture: enough to measure brightness

// The brightness of an image, from which its bit depth follows. Files don't tell whether a camera has 8, 12 or 16 bits.
// Black doesn't count: pictures often have it where they show nothing.
class Brightness {
public:
    // Integer pixels of at most 8 bits all count as 8 bits, so a dark byte picture still has 255
    // as its highest value.
    explicit Brightness(rstPixelType type) : isByte_(isInteger(type) && bitsPerPixel(type) <= 8) {}
    void add(double value, double count = 1) {
        if (!(value > 0)) return;
        // The bits that a value needs: 255 gives log2(256) = 8, while 256 gives slightly more than
        // 8 and is rounded up to 9.
        const auto bits = static_cast<size_t>(std::clamp(std::ceil(std::log2(value + 1)), 1.0, 32.0));
        counts_[isByte_ ? 8 : bits] += count;
        all_.add(value, count);
    }
    double mean() const { return all_.mean; }
    // The highest value of the bit depth. A few pixels that are far brighter than all others, such as a roof in the sun,
    // don't count.
    double highest() const {
        size_t most = counts_.size() - 1;
        while (most > 0 && counts_[most] == 0) --most;
        double beyond = 0;
        bool areApart = false;
        // Goes down from the highest depth while less than 1 % of the weight lies above. With 20
        // pixels at 16 bits and 9980 at 12, `beyond` becomes 20, the empty depths 15 to 13 set
        // `areApart`, and depth 12 returns 4095. Without such a gap the bright pixels belong to
        // the rest, and the highest depth counts.
        for (size_t bits = most; bits > 0 && beyond < all_.weight / 100; --bits) {
            if (4 * counts_[bits] < beyond) areApart = true;
            else if (areApart) return std::exp2(bits) - 1;
            else beyond += counts_[bits];
        }
        return std::exp2(most) - 1;
    }

private:
    const bool isByte_;
    std::array<double, 33> counts_{};  // of the pixels that need this many bits
    Moments all_;
};

// The factor from the picture's values to those of the mosaic.
double gainFor(rstPixelType type, std::span<const Plane> planes, const MosaicColors& mosaic) {
    // Equal types share a scale, so a real difference in brightness is kept.
    if (type == mosaic.type) return 1;
    Brightness own(type), wanted(mosaic.type);
    for (const Plane& plane : planes) plane.as<float>().forEachValid([&](float value) { own.add(value); });
    for (size_t band = 0; band < mosaic.histograms.size(); ++band) {
        const BandStatistics& histogram = mosaic.histograms[band];
        // Each bin counts as many pixels at its level. Opacity isn't brightness, so its bands are
        // left out.
        for (size_t i = 0; i < histogram.bins.size() && !mosaic.tellsOpacity[band]; ++i)
            if (histogram.bins[i] > 0)
                wanted.add(histogram.limitMin + static_cast<double>(i) * histogram.resolution, histogram.bins[i]);
    }
    // The same ground isn't twice as bright or dark. If it seems so, the values don't use their bit depth, as those of
    // reflectances or of lamps at night, and the mosaic keeps its mean brightness.
    const double gain = wanted.highest() / own.highest(), change = own.mean() * gain / wanted.mean();
    return change > 0.5 && change < 2 ? gain : wanted.mean() / own.mean();
}

}  // namespace

// `mosaic_` is a copy, so the cell size set below doesn't change the caller's mosaic.
ModelColors::ModelColors(const SourceBands& picture, const MosaicColors& mosaic) : mosaic_(mosaic) {
    const SourceShape shape = picture.shape();
    const Box2 whole = MapWay(shape.reference, nullptr, mosaic.reference).toMap(shape.grid.extent()),
               common = whole.intersection(mosaic.extent);
    // A picture elsewhere is still read as a whole, so `histograms` works for it, and only
    // `measuresOn` raises an error.
    isThere_ = common.width() > 0 && common.height() > 0;
    const Box2& extent = isThere_ ? common : whole;
    mosaic_.cellSize = std::max(extent.width(), extent.height()) / cellsASide;
    const GridGeometry cells = GridGeometry::fitted(extent, mosaic_.cellSize, mosaic_.cellSize);
    std::vector<OwnedPlane> owned;
    std::vector<Plane> planes;
    std::vector<bool> isColor;
    // Opacity bands among the first ones are read too and dropped afterwards, so that plane and
    // band numbers agree while reading. The loop ends once there are enough colour bands. A single
    // band counts as colour whatever its role.
    for (int32_t band = 0; band < picture.count && std::ranges::count(isColor, true) < mosaic.bands(); ++band) {
        planes.push_back(owned.emplace_back(cells.columns, cells.rows, PT_F32).plane());
        isColor.push_back(picture.count == 1 || colorRoleOf(*picture.source, picture.firstBand + band) != opacityRole);
    }
    ViewedBands(picture, {.grid = cells, .reference = mosaic.reference, .xform = {}, .transformations = {}})
        .read(1, {0, 0, static_cast<double>(cells.columns), static_cast<double>(cells.rows)}, planes);
    // The counter is captured by reference, so it goes on even if the algorithm copies the
    // predicate.
    size_t next = 0;
    std::erase_if(planes, [&](const Plane&) { return !isColor[next++]; });

    // Pictures may be much smaller than their files, with NoData, not-a-number or black around them.
    bool isBlank = true;
    for (const Plane& plane : planes) {
        const auto view = plane.as<float>();
        // Clears values that aren't finite from the mask, as an infinite one would spoil the
        // means. Black pixels stay valid, but they alone don't make a picture.
        for (size_t i = 0; i < view.size(); ++i)
            if (!std::isfinite(view.pixels[i])) view.mask.clear(i);
            else if (view.pixels[i] > 0 && view.mask.isValid(i)) isBlank = false;
    }
    // Has to come before the gain, which divides by the picture's brightness. It also stops a
    // picture without any colour band, for which the modulo below would divide by zero.
    if (isBlank) throw NotCorrected(message::targetElsewhere);

    // One factor for all bands keeps the picture's hues.
    const double gain = gainFor(shape.type(), planes, mosaic);
    image_ = std::make_shared<MemorySource>(SourceShape{
        cells, mosaic.reference, std::vector<SourceBand>(static_cast<size_t>(mosaic.bands()), {mosaic.type})});
    for (int32_t band = 0; band < mosaic.bands(); ++band)
        visitPlane(image_->plane(band + 1), [&](auto view) {
            using T = typename decltype(view)::Value;
            // Repeats the bands in turn: a grey picture fills all bands, and two bands fill four
            // as 0, 1, 0, 1.
            const auto from = planes[static_cast<size_t>(band) % planes.size()].as<float>();
            for (int32_t y = 0; y < view.height; ++y)
                for (int32_t x = 0; x < view.width; ++x)
                    if (from.isValid(x, y))
                        view.at(x, y) = static_cast<T>(clampedTo(allOf<T>(), std::round(from.at(x, y) * gain)));
                    else view.mask.clear(view.index(x, y));
        });
}

// With cells 50 wide and a target that begins at x = 1000, the picture may begin as late as 1050.
bool ModelColors::covers(const GridGeometry& target) const {
    const Box2 own = image_->shape()->grid.extent(), wanted = target.extent();
    return own.xMin <= wanted.xMin + target.cellWidth && own.xMax >= wanted.xMax - target.cellWidth &&
           own.yMin <= wanted.yMin + target.cellHeight && own.yMax >= wanted.yMax - target.cellHeight;
}

ImageMeasures ModelColors::measuresOn(const GridGeometry& target) const {
    const SourceBands pixels{image_, 1, mosaic_.bands()};
    const ImageColors whole{0, image_->shape()->grid.extent(), mosaic_.averages};
    if (!isThere_) throw NotCorrected(message::targetElsewhere);
    const ImageMeasures modelMeasures = measureImage(pixels, whole, mosaic_, target, {});
    // A grid of one cell gives one entry for each band: the fallback for cells without pixels.
    const std::vector<Moments> wholeMoments =
        measureImage(pixels, whole, mosaic_, GridGeometry::divided(whole.extent, 1, 1), {}).parts;
    ImageMeasures measures;
    // The result covers the whole target, so its parts have to follow for every cell in the order
    // band, row, column, which `MosaicTarget::add` expects.
    measures.touchedCells = {0, 0, target.columns, target.rows};
    const CellWindow& part = modelMeasures.touchedCells;
    for (size_t band = 0; band < wholeMoments.size(); ++band)
        for (int64_t row = 0; row < target.rows; ++row)
            for (int64_t column = 0; column < target.columns; ++column) {
                const int64_t x = column - part.column, y = row - part.row;
                const bool isThere = x >= 0 && y >= 0 && x < part.columns && y < part.rows;
                // The index within the measured window. With 4 columns and 2 rows, band 1, y = 1
                // and x = 2 give (1 * 2 + 1) * 4 + 2 = 14. Outside the window it means nothing, so
                // `isThere` is tested before it is used.
                const auto place = static_cast<size_t>((static_cast<int64_t>(band) * part.rows + y) * part.columns + x);
                measures.parts.push_back(isThere && modelMeasures.parts[place].weight > 0 ? modelMeasures.parts[place]
                                                                                          : wholeMoments[band]);
            }
    return measures;
}

std::vector<BandStatistics> ModelColors::histograms() const {
    std::vector<BandStatistics> bandHistograms(static_cast<size_t>(mosaic_.bands()), levelsOf(mosaic_.type));
    for (int32_t band = 0; band < mosaic_.bands(); ++band)
        visitPlane(image_->plane(band + 1), [&](auto view) {
            // Counts every valid pixel once, black ones included, in levels of the mosaic's type.
            view.forEachValid([&](auto value) {
                bandHistograms[static_cast<size_t>(band)].addToHistogram(static_cast<double>(value), 1);
            });
        });
    return bandHistograms;
}

}  // namespace vexa
