/*
 * Works out one level map per image and stores the result. `matchedLevels` orders the images by
 * their overlaps, lets the start images keep their levels and takes the rest in passes: worker
 * threads read the overlaps, then `ShownLevels::match` fits one image after another, because a fit
 * needs the final maps of its neighbours. `ShownLevels` holds the maps before and after matching;
 * an empty table in `matchedMaps_` marks an image that still waits. `matchImages` turns the maps
 * into rows, and `storeCorrections` writes them in one transaction.
 */
#include "color/match/match_images.h"

#include "color/balance/balance_images.h"
#include "color/balance/mosaic_target.h"
#include "color/image_pixels.h"
#include "color/match/level_match.h"
#include "color/match/match_order.h"
#include "platform/core/in_order.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/owned_planes.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// The common pixels of an image and one of its neighbours.
struct Overlap {
    size_t neighbour = 0;
    std::vector<SharedPixels> bands;
};

// A 3 x 3 smoothing filter, used when single levels are compared. It reduces noise and the effect of subpixel shifts
// between the images.
template<class View> double smoothedValue(const View& view, int32_t x, int32_t y) {
    const double own = static_cast<double>(view.row(y)[x]);
    if (x < 1 || y < 1 || x + 1 >= view.width || y + 1 >= view.height) return own;
    // The loop adds the pixel itself once more, so it has weight 8 and its eight neighbours have
    // weight 1, 16 in total. For a pixel of 100 among neighbours of 116 the sum is 700 + 100 + 928
    // = 1728, which gives 108.
    double sum = 7 * own;
    for (int32_t row = y - 1; row <= y + 1; ++row)
        for (int32_t column = x - 1; column <= x + 1; ++column) {
            // One invalid neighbour is enough to return the raw value, as at the image's edge, so
            // that no masked value enters the sum.
            if (!view.mask.isValid(view.index(column, row))) return own;
            sum += static_cast<double>(view.row(row)[column]);
        }
    return std::floor(sum / 16 + 0.5);
}

// Both planes must cover the same grid and have the same pixel type, as the neighbour is viewed
// with the type found for the image. The two lists grow together, so position n means the same
// place in both.
SharedPixels sharedPixelsOf(const Plane& image, const Plane& neighbour, const LevelMap& levels, bool isSmooth) {
    SharedPixels pixels;
    visitPlane(image, [&](auto imageView) {
        using View = decltype(imageView);
        const View neighbourView = neighbour.as<typename View::Value>();
        for (int32_t y = 0; y < imageView.height; ++y)
            for (int32_t x = 0; x < imageView.width; ++x) {
                if (!imageView.mask.isValid(imageView.index(x, y)) ||
                    !neighbourView.mask.isValid(neighbourView.index(x, y)))
                    continue;
                const auto entryIn = [&](const View& view) {
                    return levels.entryOf(isSmooth ? smoothedValue(view, x, y) : static_cast<double>(view.row(y)[x]));
                };
                pixels.ownLevels.push_back(static_cast<uint16_t>(entryIn(imageView)));
                pixels.otherLevels.push_back(static_cast<uint16_t>(entryIn(neighbourView)));
            }
    });
    return pixels;
}

std::vector<Shape> footprintsOf(const std::vector<ImageColors>& images, const Table& catalog) {
    std::vector<Shape> footprints;
    for (const ImageColors& image : images) {
        const std::optional<Row> row = catalog.get(image.id);
        footprints.push_back(row ? row->shape : Shape());
    }
    return footprints;
}

// The images that stay as they are: settled ones, or else the one that the caller has chosen.
std::vector<size_t> firstOf(const std::vector<ImageColors>& images, const ColorMatchOptions& options) {
    // With settled images, `firstImage` has no effect. If no id fits, the list stays empty and
    // `matchOrder` picks the start.
    std::vector<size_t> first;
    for (size_t i = 0; i < images.size(); ++i)
        if (options.settledImages.empty() ? images[i].id == options.firstImage : options.isSettled(images[i].id))
            first.push_back(i);
    return first;
}

// The levels that images show before and after they are matched.
class ShownLevels {
public:
    ShownLevels(const Table& catalog, const SurveyedColors& survey, const ColorSettings& settings,
                const ColorMatchOptions& options, std::function<void()> goesOn)
        : images_(survey.images),
          mosaic_(survey.mosaic),
          method_(settings.matching),
          options_(options),
          goesOn_(std::move(goesOn)),
          pixels_(pixelsIn(catalog)),
          unchangedLevels_(mosaic_.type, mosaic_.bands()) {
        // `readImage` applies a given correction when it reads the pixels, so such an image starts
        // with unchanged levels. The others start with their balanced levels, if there are any.
        for (const ImageColors& image : images_)
            earlierMaps_.push_back(correctionOf(image)
                                       ? unchangedLevels_
                                       : balancedLevels(catalog, image, mosaic_, settings).value_or(unchangedLevels_));
        matchedMaps_.resize(images_.size());
    }

    // The earlier map may contain a balance or a stretch, so an image that is kept can still look
    // different from its stored pixels.
    void keep(size_t image) { matchedMaps_[image] = earlierMaps_[image]; }
    std::vector<LevelMap> take() { return std::move(matchedMaps_); }

    // Any number of threads may ask.
    Overlap overlapOf(size_t image, size_t neighbour) const {
        // Both images are read on one grid of mosaic cells, so equal indices mean the same place.
        // Nothing here reads `matchedMaps_`, which `match` changes; the entries are therefore
        // still unmapped, and `match` maps them.
        const GridGeometry cells = GridGeometry::fitted(images_[image].extent.intersection(images_[neighbour].extent),
                                                        mosaic_.cellSize, mosaic_.cellSize);
        const OwnedPlanes own = readImage(image, cells), other = readImage(neighbour, cells);
        Overlap overlap{neighbour, {}};
        // Bands that tell opacity get an empty entry: the index still fits the band, and without
        // pixels `match` leaves its levels as they are.
        for (size_t band = 0; band < mosaic_.tellsOpacity.size(); ++band)
            overlap.bands.push_back(
                mosaic_.tellsOpacity[band]
                    ? SharedPixels()
                    : sharedPixelsOf(own[band], other[band], unchangedLevels_, method_ == MatchLevels));
        return overlap;
    }

    // Matches an image to its neighbours that are matched already. Returns false if none of them shares a pixel with
    // it.
    bool match(size_t image, const std::vector<Overlap>& overlaps) {
        LevelMap map = unchangedLevels_;
        bool isMatched = false;
        for (int32_t band = 0; band < mosaic_.bands(); ++band) {
            const size_t firstEntry = static_cast<size_t>(band) * static_cast<size_t>(map.entries);
            SharedPixels allPixels;
            for (const Overlap& overlap : overlaps) {
                const LevelMap& other = matchedMaps_[overlap.neighbour];
                // This neighbour stood earlier in the same pass but found no shared pixels itself,
                // so it has no final levels yet.
                if (other.table.empty()) continue;
                const SharedPixels& part = overlap.bands[static_cast<size_t>(band)];
                // The image enters the fit as its earlier map shows it, the neighbour as its final
                // map shows it. The pixels of all matched neighbours go into a single fit.
                for (const uint16_t entry : part.ownLevels)
                    allPixels.ownLevels.push_back(earlierMaps_[image].table[firstEntry + entry]);
                for (const uint16_t entry : part.otherLevels)
                    allPixels.otherLevels.push_back(other.table[firstEntry + entry]);
            }
            isMatched = isMatched || !allPixels.ownLevels.empty();
            matchLevels(map, band, allPixels, method_);
        }
        // The fit was made on levels that had passed the earlier map, so that map has to be
        // applied first. Without shared pixels the entry stays empty and the image waits.
        if (isMatched) matchedMaps_[image] = earlierMaps_[image].then(map);
        return isMatched;
    }

private:
    std::shared_ptr<const Correction> correctionOf(const ImageColors& image) const {
        return options_.corrections ? options_.corrections->of(image.id) : nullptr;
    }
    OwnedPlanes readImage(size_t image, const GridGeometry& cells) const {
        const auto pixels = pixels_.find(images_[image].id);
        if (pixels == pixels_.end()) throw NotCorrected(message::rasterNotRead, images_[image].id);
        return readShown(cells, pixels->second, mosaic_, correctionOf(images_[image]).get(), goesOn_);
    }

    // The survey and the options are held by reference and must outlive this object.
    const std::vector<ImageColors>& images_;
    const MosaicColors& mosaic_;
    const int32_t method_;
    const ColorMatchOptions& options_;
    const std::function<void()> goesOn_;
    const std::unordered_map<int64_t, SourceBands> pixels_;
    const LevelMap unchangedLevels_;
    std::vector<LevelMap> earlierMaps_, matchedMaps_;  // by image; an image that waits has no entries in `matchedMaps_`
};

}  // namespace

MatchedLevels matchedLevels(const Table& catalog, const SurveyedColors& survey, const ColorSettings& settings,
                            const ColorMatchOptions& options) {
    const auto& [images, mosaic] = survey;
    const Neighbours neighbours = neighboursOf(images, footprintsOf(images, catalog), mosaic.cellSize);
    const std::vector<size_t> first = firstOf(images, options), order = matchOrder(neighbours, first);
    // `matchOrder` leaves out images that it can't reach, so a shorter order means that the
    // overlaps don't connect all images.
    if (order.size() < images.size()) throw NotCorrected(message::notAllOverlap);
    RasterStatusHelper status;
    const auto goesOn = [&] { status.FireSteps(0); };
    ShownLevels levels(catalog, survey, settings, options, goesOn);
    // Start images have path length 0 and a step is at least 1 long, so they fill the front of the
    // order. With two settled images the first two entries are kept; if none was chosen,
    // `matchOrder` has picked one, hence the 1.
    const auto known = order.begin() + std::max<ptrdiff_t>(std::ssize(first), 1);
    std::for_each(order.begin(), known, [&](size_t image) { levels.keep(image); });

    std::vector<size_t> waitingImages(known, order.end());
    status.FireStart(std::ssize(waitingImages),
                     options.showsProgress ? "Compute color matching. Hit Esc to stop." : "");
    // An image that shares no pixel with a matched neighbour waits until others have been matched.
    for (size_t before = images.size(); !waitingImages.empty() && waitingImages.size() < before;) {
        // If a pass matches nothing, `left` is as long as this and the loop ends.
        before = waitingImages.size();
        std::vector<size_t> ranks(images.size());  // order of matching; 0: matched already
        for (size_t i = 0; i < waitingImages.size(); ++i) ranks[waitingImages[i]] = i + 1;
        const auto compare = [&](size_t i) {
            std::vector<Overlap> overlaps;
            // Takes neighbours that are matched or stand earlier in this pass. For i = 2, the
            // image at position 1 has rank 2 and is read; the one at position 3 has rank 4 and
            // isn't. The choice doesn't depend on which thread is done first, so the number of
            // threads can't change the result.
            for (const size_t neighbour : neighbours.of[waitingImages[i]])
                if (ranks[neighbour] <= i) overlaps.push_back(levels.overlapOf(waitingImages[i], neighbour));
            return overlaps;
        };
        std::vector<size_t> left;
        const auto match = [&](size_t i, const std::vector<Overlap>& overlaps) {
            // This changes the maps and `left` without a lock, so it relies on `inOrder` to make
            // these calls one at a time and in ascending order.
            const bool isMatched = levels.match(waitingImages[i], overlaps);
            if (!isMatched) left.push_back(waitingImages[i]);
            status.FireSteps(isMatched);
        };
        inOrder(waitingImages.size(), options.threads, compare, match, goesOn);
        waitingImages = std::move(left);
    }
    std::vector<int64_t> unmatchedImages;
    for (const size_t image : waitingImages) {
        levels.keep(image);
        unmatchedImages.push_back(images[image].id);
    }
    // `matchImages` looks up these ids by binary search, which needs them ascending.
    std::ranges::sort(unmatchedImages);
    return {levels.take(), std::move(unmatchedImages), images[order[0]].id};
}

MatchedLevels matchImages(const Table& catalog, const SurveyedColors& survey, const ColorSettings& settings,
                          const ColorMatchOptions& options) {
    const auto& [images, mosaic] = survey;
    MatchedLevels matchedMaps = matchedLevels(catalog, survey, settings, options);
    ColorSettings storedSettings;  // all steps are merged into one level map, which readers know as this method
    storedSettings.balance = BalanceDeviations;
    std::vector<CorrectionRow> rows;
    // If a balance was chosen, an unmatched image does get a row, because the map it keeps comes
    // from the balance step.
    for (size_t i = 0; i < images.size(); ++i) {
        // Unmatched images get no correction, so that a later run can match them through images that were added since.
        if (options.isSettled(images[i].id) ||
            (settings.balance == NoBalance && std::ranges::binary_search(matchedMaps.unmatchedImages, images[i].id)))
            continue;
        CorrectionRow& row = rows.emplace_back();
        row.image = images[i].id;
        row.name = "colorMap_OID" + std::to_string(images[i].id);
        row.record = CorrectionRecord::of(matchedMaps.maps[i], storedSettings.preStretch, bandRanges(mosaic));
    }
    CorrectionRow all = settingsRow(CorrectionRecord::parameters, mosaic, storedSettings);
    all.record->settings.isMatched = true;
    storeCorrections(catalog, all, std::move(rows), options);
    return matchedMaps;
}

void storeCorrections(const Table& catalog, const CorrectionRow& settings, std::vector<CorrectionRow> images,
                      const ColorMatchOptions& options) {
    const bool adds = !options.settledImages.empty();
    MosaicStore store = MosaicStore::open(catalog.database().path());
    Transaction transaction(store.database());
    if (!store.colorCorrection()) store.createColorCorrection();
    CorrectionTable rows(store.colorCorrection().value());
    RasterStatusHelper status;
    const auto fill = [&](const CorrectionTable::TakeRow& take) {
        // When images are added to settled ones, the settings row in the table stays and just the
        // new rows are written.
        if (!adds) take(settings);
        inOrder(
            images.size(), options.threads,
            [&](size_t i) {
                // Packing is the part that runs on several threads. A call touches its own element
                // alone, so it needs no lock.
                images[i].pack();
                return std::move(images[i]);
            },
            [&](size_t, const CorrectionRow& row) { take(row), status.FireSteps(0); });
    };
    if (adds) rows.add(fill);
    else rows.exchange(fill);
    transaction.commit();
}

}  // namespace vexa
