/*
 * Collects the colour statistics of a mosaic's images and derives from them what the whole mosaic
 * has in common. add() takes one image at a time, leaves out blank ones, throws NotCorrected for
 * unsuitable ones and sums up the rest. putIntoGroup() belongs right after the add() of its image.
 * finish() comes last and only once: it turns the sums into averages, clipping shares, a range and
 * a cell size, then moves the result out.
 */
#include "color/survey.h"

#include "color/level_counts.h"
#include "platform/com/numbers.h"
#include "platform/core/messages.h"
#include "platform/core/path.h"
#include "platform/mosaic/image_footprint.h"
#include "platform/mosaic/item_source.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/owned_plane.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace vexa {
namespace {

// finish() makes cells large enough that even the largest extent holds no more than this. An
// extent of 64 million square units needs cells of at least 2 units.
constexpr double cellsOfLargest = 4000 * 4000;

// A message that ends with a full stop and a blank gets a label before the image. Any other runs
// straight on into the image's name.
std::string reasonOf(int32_t message, const std::string& image, bool hasHint) {
    std::string text = messageText(message);
    if (!image.empty() && text.ends_with(". ")) text += messageText(message::relevantObject);
    if (!image.empty()) text += image + ".";
    return hasHint ? text + " " + messageText(message::calculateStatisticsHint) : text;
}

// Whether the image has no valid pixel, and so will never have statistics. False if the file can't be read.
bool isEmpty(const ItemRecord& record) {
    // An image of 10000 by 600 pixels is read as 1000 by 600 cells, which limits the memory
    // needed.
    constexpr int32_t most = 1000;  // cells a side
    try {
        const auto source = newItemSource(record);
        const GridGeometry grid = source->shape()->grid;
        const OwnedPlane plane(std::min(grid.columns, most), std::min(grid.rows, most), source->shape()->type());
        source->read(1, {0, 0, static_cast<double>(grid.columns), static_cast<double>(grid.rows)}, plane.plane());
        return !plane.plane().mask.anyValid();
    } catch (const Failure&) {
        // The image then doesn't count as blank, so add() goes on to its checks instead of
        // silently leaving it out.
        return false;
    }
}

// Blank are whole-number images whose colour bands all deviate by less than 1, and those that lack
// statistics because no pixel is valid. One band with a larger deviation is enough to keep an
// image. The file is only opened if statistics are missing, as that takes longer than looking at
// the record.
bool isBlank(const ItemRecord& record) {
    bool isKnown = true, isEven = isInteger(record.raster.type());
    for (const BandInfo& band : record.raster.bands) {
        if (tellsOpacity(band)) continue;
        const auto& statistics = band.statistics;
        isKnown = isKnown && statistics.has_value();
        isEven = isEven && statistics && statistics->standardDeviation >= 0 && statistics->standardDeviation < 1;
    }
    return isEven || (!isKnown && isEmpty(record));
}

std::string textIn(const ItemRecord& photo, const char* property) {
    const auto found = photo.properties.find(property);
    return found == photo.properties.end() || found->second.isArray() ? "" : found->second.text();
}

double exposureOf(const ItemRecord& photo) {
    const auto number = [&](const char* property) {
        double value = NAN;
        for (const std::string& part : splitList(textIn(photo, property), "() ")) readNumber(part, value);
        return value;
    };
    // The logarithm turns ratios between images into differences: twice the exposure time adds
    // 0.69. A hundredth of a second at ISO 100 and f/2 gives log(0.25), about -1.39.
    const double light =
        number("EXIF_ExposureTime") * number("EXIF_ISOSpeedRatings") / std::pow(number("EXIF_FNumber"), 2);
    // A missing number makes the product not-a-number, which fails the first test; an f-number of
    // 0 makes it infinite, which fails the second.
    return light > 0 && std::isfinite(light) ? std::log(light) : NAN;
}

}  // namespace

// Message and image are kept beside the finished text, so that textWith() can build it again with
// a name in place of the id.
NotCorrected::NotCorrected(int32_t message, std::optional<int64_t> image, bool hasHint)
    : Failure(E_FAIL, reasonOf(message, image ? std::to_string(*image) : "", hasHint)),
      message_(message),
      image_(image),
      hasHint_(hasHint) {}

std::string NotCorrected::textWith(const std::function<std::string(int64_t)>& textOf) const {
    return image_ ? reasonOf(message_, textOf(*image_), hasHint_) : text();
}

// Values at which the given shares of pixels are cut off at both ends, with mean and deviation of
// what lies between. Shares of 0 cut off only the empty bins.
BandColors clippedColors(const BandStatistics& histogram, double lowShare, double highShare) {
    double all = 0;
    for (const double count : histogram.bins) all += count;
    // Also keeps histograms without bins from find(), which reads its first bin at once.
    if (!(all > 0)) return {};
    const auto find = [&](auto bin, auto end, double share) {
        // Stops at the bin where the share is reached, but never at an empty start. Counts of 0,
        // 10, 80 and 10 with a share of 0.05 need 5 pixels, so the second bin is the first one
        // kept.
        double sum = *bin;
        while (bin + 1 != end && (sum <= 0 || sum < all * share)) sum += *++bin;
        return bin;
    };
    const auto firstBin = find(histogram.bins.begin(), histogram.bins.end(), lowShare);
    // The base of a reverse iterator lies one bin further on, hence the 1. Large shares could make
    // the ends cross, so the last bin is at least the first.
    const auto lastBin = std::max(firstBin, find(histogram.bins.rbegin(), histogram.bins.rend(), highShare).base() - 1);
    const auto valueOf = [&](auto bin) {
        return histogram.limitMin + static_cast<double>(bin - histogram.bins.begin()) * histogram.resolution;
    };
    Moments between;
    for (auto bin = firstBin; bin <= lastBin; ++bin)
        if (*bin > 0) between.add(valueOf(bin), *bin);
    return {valueOf(firstBin), valueOf(lastBin), between.mean,
            between.weight > 1 ? std::sqrt(between.squares / (between.weight - 1)) : 0};
}

// Images that join are checked and listed like others, but don't change averages, histograms, the
// mosaic's extent or the cell size of the largest image. Returns false only for blank images,
// which don't get into the list.
bool SurveyOfColors::add(int64_t id, ItemRecord record, double finestCell, bool joins, double time) {
    MosaicColors& mosaic = surveyed_.mosaic;
    const std::vector<BandInfo>& bands = record.raster.bands;
    if (isBlank(record)) {
        mosaic.blank.push_back(id);
        return false;
    }
    // The first image that isn't blank sets the type and bands that all later ones must have.
    if (surveyed_.images.empty()) {
        mosaic.type = record.raster.type();
        for (const BandInfo& band : bands) mosaic.tellsOpacity.push_back(tellsOpacity(band));
        mosaic.averages.resize(bands.size());
    }
    if (static_cast<int32_t>(bands.size()) != mosaic.bands()) throw NotCorrected(message::bandCountsDiffer, id);
    if (record.raster.type() != mosaic.type) throw NotCorrected(message::pixelTypesDiffer, id);
    if (!isInteger(mosaic.type) || bitsPerPixel(mosaic.type) > 16)
        throw NotCorrected(message::pixelTypeNotCorrected, id);
    if (bands.size() == 1 && bands[0].hasColors) throw NotCorrected(message::colormapNotCorrected, id);
    // Comes after the checks, so levels are only made for whole numbers of at most 16 bits.
    if (mosaic.histograms.empty()) mosaic.histograms.assign(bands.size(), levelsOf(mosaic.type));

    ImageColors image{id, extentOf(footprintOf(record, mosaic.reference).shape), {}};
    const std::string camera = textIn(record, "EXIF_Model");
    // Cameras are numbered as they first appear, so models A, B, A give 0, 1, 0. The size is taken
    // before the new entry is added.
    image.camera = cameras_.try_emplace(camera, static_cast<int32_t>(cameras_.size())).first->second;
    image.exposure = exposureOf(record);
    image.time = time;
    for (size_t band = 0; band < bands.size(); ++band) {
        // Added even for opacity bands, so that band numbers agree with those of the record.
        BandColors& ownColors = image.bands.emplace_back();
        if (mosaic.tellsOpacity[band]) continue;
        const auto& statistics = record.raster.bands[band].statistics;
        // Written as a negation so that a deviation that is not-a-number is refused too.
        if (!statistics || !(statistics->standardDeviation >= 0)) throw NotCorrected(message::noStatistics, id, true);
        if (band >= record.histograms.size() || !record.histograms[band])
            throw NotCorrected(message::noHistogram, id, true);
        ownColors = {statistics->minimum, statistics->maximum, statistics->mean, statistics->standardDeviation};
        if (joins) continue;
        minimum_ = std::min(minimum_, ownColors.minimum);
        maximum_ = std::max(maximum_, ownColors.maximum);
        BandColors& sum = mosaic.averages[band];
        sum.minimum += ownColors.minimum;
        sum.maximum += ownColors.maximum;
        sum.mean += ownColors.mean;
        sum.deviation += ownColors.deviation;
        addLevels(mosaic.histograms[band], *record.histograms[band], {ownColors.minimum, ownColors.maximum});
    }
    // Without a given cell size, the mean of a pixel's width and height on the map is used: 1000
    // by 500 pixels over 200 by 100 units give 0.2.
    if (!(finestCell > 0))
        finestCell = (image.extent.width() / record.raster.columns + image.extent.height() / record.raster.rows) / 2;
    if (!(finestCell > 0)) throw NotCorrected(message::groundPixelIsZero, id);
    const double cells = std::round(image.extent.width() / finestCell) * std::round(image.extent.height() / finestCell);
    if (!joins) {
        ++countedImageCount_;
        mosaic.extent.add(image.extent);
        if (cells > mostCells_) {
            mostCells_ = cells;
            finestOfLargest_ = finestCell;
        }
    }
    // Includes joining images, so the limit in finish() holds for them as well.
    largestExtent_ = std::max(largestExtent_, image.extent.width() * image.extent.height());
    surveyed_.images.push_back(std::move(image));
    return true;
}

// Changes the image added last. After an add() that returned false this would be an earlier image,
// so it must only follow one that returned true.
void SurveyOfColors::putIntoGroup(const std::string& name) {
    auto& groups = surveyed_.mosaic.groups;
    ImageColors& image = surveyed_.images.back();
    image.group = groups_.try_emplace(name, static_cast<int32_t>(groups.size())).first->second;
    groups.resize(groups_.size());
    groups[static_cast<size_t>(image.group)].push_back(image.id);
}

// Gives each image of a group the mean statistics of the group.
void SurveyOfColors::shareColors() {
    // Each member adds its value divided by the group's size: means of 90 and 110 add 45 and 55,
    // and both images get 100.
    constexpr std::array values{&BandColors::minimum, &BandColors::maximum, &BandColors::mean, &BandColors::deviation};
    const auto& groups = surveyed_.mosaic.groups;
    std::vector<std::vector<BandColors>> groupColors(groups.size());
    for (const ImageColors& image : surveyed_.images) {
        if (image.group < 0) continue;
        const auto group = static_cast<size_t>(image.group);
        groupColors[group].resize(image.bands.size());
        for (size_t band = 0; band < image.bands.size(); ++band)
            for (const auto value : values)
                groupColors[group][band].*value += image.bands[band].*value / static_cast<double>(groups[group].size());
    }
    for (ImageColors& image : surveyed_.images)
        if (image.group >= 0) image.bands = groupColors[static_cast<size_t>(image.group)];
}

SurveyedColors SurveyOfColors::finish() {
    MosaicColors& mosaic = surveyed_.mosaic;
    // Joining images alone aren't enough, as there would be nothing to divide the sums by.
    if (countedImageCount_ == 0) throw NotCorrected(message::noRowSelected);
    const auto count = static_cast<double>(countedImageCount_);
    BandColors fullRange, clippedRange;  // over the bands: the full range, and the range after clipping
    double colors = 0;
    for (size_t band = 0; band < mosaic.averages.size(); ++band) {
        BandColors& own = mosaic.averages[band];
        own = {std::round(own.minimum / count), std::round(own.maximum / count), own.mean / count,
               own.deviation / count};
        // Keeps the range from being empty: 12 and 12 become 12 and 13.
        own.maximum = std::max(own.maximum, own.minimum + 1);
        if (mosaic.tellsOpacity[band]) continue;
        const BandColors whole = clippedColors(mosaic.histograms[band], 0, 0),
                         inner = clippedColors(mosaic.histograms[band], 0.05, 0.05);
        // With less than one level between its ends, a band has no range to work with.
        if (whole.maximum - whole.minimum < 1) throw NotCorrected(message::pixelTypeNotCorrected);
        fullRange.minimum += whole.minimum;
        fullRange.maximum += whole.maximum;
        clippedRange.minimum += inner.minimum;
        clippedRange.maximum += inner.maximum;
        ++colors;
    }
    // Long thin tails of the histogram hold few pixels, so less is clipped there, and more where the histogram ends
    // steeply.
    if (colors > 0) {
        // For a full range of 0 to 200 and a clipped one of 30 to 195, the span is 10. The low
        // tail of 30 gives 0.05 * 10 / 30, about 0.017, and the high one of 5 gives 0.05 * 2 =
        // 0.1, the most possible. Sums over the bands serve as well as means, since only their
        // ratio counts.
        const double span = (fullRange.maximum - fullRange.minimum) * 0.05;
        const auto part = [&](double end) { return 0.05 * (end > 0 ? std::min(2.0, span / end) : 2.0); };
        mosaic.lowClip = part(clippedRange.minimum - fullRange.minimum);
        mosaic.highClip = part(fullRange.maximum - clippedRange.maximum);
    }
    for (const BandStatistics& histogram : mosaic.histograms)
        mosaic.clippedBands.push_back(clippedColors(histogram, 0.05, 0.05));
    if (mosaic.type != PT_U8) {
        mosaic.range = correctedRange(mosaic.type, {minimum_, maximum_});
        mosaic.mean = (mosaic.range.maximum - mosaic.range.minimum) / 2;
        mosaic.deviation = mosaic.mean / 2.844;
    }
    // The side of a square with as many cells as the largest image. One of 6000 by 4000 cells
    // gives 4899, so its cells of 0.1 become 0.8.
    const double side = std::round(std::sqrt(mostCells_));
    const int coarser = side > 8000 ? 16 : side > 3000 ? 8 : side > 1500 ? 4 : side > 750 ? 2 : 1;
    mosaic.cellSize = finestOfLargest_ * coarser;
    // Limits the number of cells of wide images when the finest image is much finer than these.
    mosaic.cellSize = std::max(mosaic.cellSize, std::sqrt(largestExtent_ / cellsOfLargest));
    shareColors();
    return std::move(surveyed_);
}

}  // namespace vexa
