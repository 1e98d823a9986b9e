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

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// The common pixels of an image and one of its neighbours.
struct Overlap {
    int32_t neighbour = 0;
    std::vector<SharedPixels> bands;
};

// A 3 x 3 smoothing filter, used when single levels are compared. It reduces noise and the effect of subpixel shifts
// between the images.
template<class View> double smoothed(const View& view, int32_t x, int32_t y) {
    const double own = static_cast<double>(view.row(y)[x]);
    if (x < 1 || y < 1 || x + 1 >= view.width || y + 1 >= view.height) return own;
    double sum = 7 * own;
    for (int32_t row = y - 1; row <= y + 1; ++row)
        for (int32_t column = x - 1; column <= x + 1; ++column) {
            if (!view.valid.isValid(view.index(column, row))) return own;
            sum += static_cast<double>(view.row(row)[column]);
        }
    return std::floor(sum / 16 + 0.5);
}

SharedPixels shared(const Plane& image, const Plane& neighbour, const LevelMap& levels, bool isSmooth) {
    SharedPixels pixels;
    visitPlane(image, [&](auto own) {
        using View = decltype(own);
        const View other = neighbour.as<typename View::Value>();
        for (int32_t y = 0; y < own.height; ++y)
            for (int32_t x = 0; x < own.width; ++x) {
                if (!own.valid.isValid(own.index(x, y)) || !other.valid.isValid(other.index(x, y))) continue;
                const auto entryIn = [&](const View& view) {
                    return levels.entryOf(isSmooth ? smoothed(view, x, y) : static_cast<double>(view.row(y)[x]));
                };
                pixels.own.push_back(static_cast<uint16_t>(entryIn(own)));
                pixels.other.push_back(static_cast<uint16_t>(entryIn(other)));
            }
    });
    return pixels;
}

}  // namespace

MatchedLevels matchedLevels(const Table& catalog, const SurveyedColors& survey, const ColorSettings& settings,
                            const ColorMatchOptions& options) {
    const auto& [images, mosaic] = survey;
    std::vector<Shape> footprints;
    for (const ImageColors& image : images) {
        const std::optional<Row> row = catalog.get(image.id);
        footprints.push_back(row ? row->shape : Shape());
    }
    const Neighbours neighbours = neighboursOf(images, footprints, mosaic.cellSize);
    std::vector<int32_t> first;
    for (size_t i = 0; i < images.size(); ++i)
        if (options.settled.empty() ? images[i].id == options.first : options.isSettled(images[i].id))
            first.push_back(static_cast<int32_t>(i));
    const std::vector<int32_t> order = matchOrder(neighbours, first);
    if (order.size() < images.size()) throw NotCorrected(message::notAllOverlap);
    const size_t known = std::max<size_t>(first.size(), 1);

    const auto pixels = pixelsIn(catalog);
    const auto pixelsOf = [&](int32_t image) -> const SourceBands& {
        const int64_t id = images[static_cast<size_t>(image)].id;
        const auto found = pixels.find(id);
        if (found == pixels.end()) throw NotCorrected(message::rasterNotRead, id);
        return found->second;
    };
    const auto correctionOf = [&](int64_t id) { return options.corrections ? options.corrections->of(id) : nullptr; };
    RasterStatusHelper status;
    const auto goesOn = [&] { status.FireSteps(0); };
    const auto shownOf = [&](int32_t image, const GridGeometry& cells) {
        const auto correction = correctionOf(images[static_cast<size_t>(image)].id);
        return readShown(cells, pixelsOf(image), mosaic, correction.get(), goesOn);
    };
    const LevelMap unchanged(mosaic.type, mosaic.bands());
    std::vector<LevelMap> base, shown(images.size());  // level maps of the images before and after matching
    for (const ImageColors& image : images)
        base.push_back(correctionOf(image.id) ? unchanged
                                              : balancedLevels(catalog, image, mosaic, settings).value_or(unchanged));
    const auto at = [](int32_t image) { return static_cast<size_t>(image); };
    for (size_t i = 0; i < known; ++i) shown[at(order[i])] = base[at(order[i])];

    const auto overlapsWith = [&](int32_t image, const std::vector<size_t>& ranks) {
        std::vector<Overlap> overlaps;
        for (const int32_t neighbour : neighbours.of[at(image)]) {
            if (ranks[at(neighbour)] >= ranks[at(image)]) continue;
            const GridGeometry cells = GridGeometry::fitted(
                images[at(image)].extent.common(images[at(neighbour)].extent), mosaic.cellSize, mosaic.cellSize);
            const std::vector<OwnedPlane> own = shownOf(image, cells), other = shownOf(neighbour, cells);
            Overlap& overlap = overlaps.emplace_back(neighbour);
            for (size_t band = 0; band < own.size(); ++band)
                overlap.bands.push_back(
                    mosaic.tellsOpacity[band]
                        ? SharedPixels()
                        : shared(own[band].plane(), other[band].plane(), unchanged, settings.matching == MatchLevels));
        }
        return overlaps;
    };
    // Matches an image to its neighbours that are matched already. Returns false if none of them shares a pixel with
    // it.
    const auto match = [&](int32_t image, const std::vector<Overlap>& overlaps) {
        LevelMap map = unchanged;
        bool isMatched = false;
        for (int32_t band = 0; band < mosaic.bands(); ++band) {
            SharedPixels all;
            for (const Overlap& overlap : overlaps) {
                const LevelMap& other = shown[at(overlap.neighbour)];
                if (other.table.empty()) continue;
                const size_t first = static_cast<size_t>(band) * static_cast<size_t>(map.entries);
                const SharedPixels& part = overlap.bands[static_cast<size_t>(band)];
                for (const uint16_t entry : part.own) all.own.push_back(base[at(image)].table[first + entry]);
                for (const uint16_t entry : part.other) all.other.push_back(other.table[first + entry]);
            }
            isMatched = isMatched || !all.own.empty();
            matchLevels(map, band, all, settings.matching);
        }
        if (isMatched) shown[at(image)] = base[at(image)].then(map);
        return isMatched;
    };

    status.FireStart(static_cast<int64_t>(images.size() - known),
                     options.showsProgress ? "Compute color matching. Hit Esc to stop." : "");
    std::vector<int32_t> waiting(order.begin() + static_cast<ptrdiff_t>(known), order.end());
    for (size_t before = images.size(); !waiting.empty() && waiting.size() < before;) {
        before = waiting.size();
        std::vector<size_t> ranks(images.size());  // order of matching; 0: matched already
        for (size_t i = 0; i < waiting.size(); ++i) ranks[at(waiting[i])] = i + 1;
        std::vector<int32_t> left;
        inOrder(
            waiting.size(), options.threads > 1 ? static_cast<size_t>(options.threads) : 0,
            [&](size_t i) { return overlapsWith(waiting[i], ranks); },
            [&](size_t i, const std::vector<Overlap>& overlaps) {
                if (match(waiting[i], overlaps)) status.FireSteps();
                else {
                    left.push_back(waiting[i]);
                    status.FireSteps(0);
                }
            },
            goesOn);
        waiting = std::move(left);
    }
    std::vector<int64_t> unmatched;
    for (const int32_t image : waiting) {
        shown[at(image)] = base[at(image)];
        unmatched.push_back(images[at(image)].id);
    }
    std::ranges::sort(unmatched);
    return {std::move(shown), std::move(unmatched), images[at(order[0])].id};
}

MatchedLevels matchImages(const Table& catalog, const SurveyedColors& survey, const ColorSettings& settings,
                          const ColorMatchOptions& options) {
    const auto& [images, mosaic] = survey;
    MatchedLevels matched = matchedLevels(catalog, survey, settings, options);
    ColorSettings stored;  // all steps are merged into one level map, which readers know as this method
    stored.balance = BalanceDeviations;
    std::vector<CorrectionRow> rows;
    for (size_t i = 0; i < images.size(); ++i) {
        // Unmatched images get no correction, so that a later run can match them through images that were added since.
        if (options.isSettled(images[i].id) ||
            (settings.balance == NoBalance && std::ranges::binary_search(matched.unmatched, images[i].id)))
            continue;
        CorrectionRow& row = rows.emplace_back();
        row.image = images[i].id;
        row.name = "colorMap_OID" + std::to_string(images[i].id);
        row.record = CorrectionRecord::of(matched.maps[i], stored.preStretch, bandRanges(mosaic));
    }
    CorrectionRow all = settingsRow(CorrectionRecord::parameters, mosaic, stored);
    all.record->settings.isMatched = true;
    storeCorrections(catalog, all, std::move(rows), options);
    return matched;
}

void storeCorrections(const Table& catalog, const CorrectionRow& settings, std::vector<CorrectionRow> images,
                      const ColorMatchOptions& options) {
    const bool adds = !options.settled.empty();
    MosaicStore store = MosaicStore::open(catalog.database().path());
    Transaction all(store.database());
    if (!store.colorCorrection()) store.createColorCorrection();
    CorrectionTable rows(store.colorCorrection().value());
    RasterStatusHelper status;
    const auto fill = [&](const CorrectionTable::TakeRow& take) {
        if (!adds) take(settings);
        inOrder(
            images.size(), options.threads > 1 ? static_cast<size_t>(options.threads) : 0,
            [&](size_t i) {
                images[i].pack();
                return std::move(images[i]);
            },
            [&](size_t, const CorrectionRow& row) { take(row), status.FireSteps(0); });
    };
    if (adds) rows.add(fill);
    else rows.exchange(fill);
    all.commit();
}

}  // namespace vexa
