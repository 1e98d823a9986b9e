/*
 * Collects the colours that images show at common ground places, and drops what can't be compared.
 * The constructor derives the density of places, the rim and the limit for differences from the
 * images. sample() then reads one image and changes nothing, and add() files its samples by place.
 * If places are to be searched for, lookAgain() follows once the samples of all images are added,
 * and move() stores the spots it finds. leaveOut() comes last, as it erases places and samples for
 * good. lookAgain() reads `places_`, so add(), move() and leaveOut() must not run at the same
 * time.
 */
#include "color/points/place_colors.h"

#include "color/image_pixels.h"
#include "color/points/found_again.h"
#include "color/points/image_sight.h"
#include "platform/core/messages.h"
#include "platform/core/median.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace vexa {
namespace {

constexpr int32_t leastPlaces = 15;  // an image with fewer common places is left out

// The mean around a pixel. Returns false if too many of the pixels around it are invalid.
template<class View> bool meanAround(const View& view, int32_t x, int32_t y, int32_t reach, double& mean) {
    double sum = 0, count = 0;
    for (int32_t row = std::max(y - reach, 0); row <= std::min(y + reach, view.height - 1); ++row)
        for (int32_t column = std::max(x - reach, 0); column <= std::min(x + reach, view.width - 1); ++column)
            if (view.isValid(column, row)) {
                sum += static_cast<double>(view.at(column, row));
                ++count;
            }
    mean = sum / std::max(count, 1.0);
    // The count is compared with the full window even at the image's edge. With a reach of 1, 7 of
    // 9 pixels must be valid, so a pixel in the outermost row, with only 6, fails.
    return count > 0.75 * (2 * reach + 1) * (2 * reach + 1);
}

// Invalidates pixels that are black in all colour bands. Many scenes and scans have a black border that isn't marked as
// NoData. But where nearly all is black, this is the ground at night, and too few places would be left without it.
void leaveOutBlack(std::span<const Plane> planes, const std::vector<bool>& tellsOpacity) {
    constexpr double mostBorder = 0.8;  // of the pixels: a turned scene that is 8 times as long as wide
    // Stays 1 where all colour bands are 0. Opacity bands have no say in this, but lose the pixel
    // below like the others.
    std::vector<uint8_t> isBlack(planes[0].size(), 1);
    for (size_t band = 0; band < planes.size(); ++band)
        if (!tellsOpacity[band])
            visitPlane(planes[band], [&](auto view) {
                for (size_t i = 0; i < isBlack.size(); ++i) isBlack[i] &= view.pixels[i] == 0;
            });
    const auto blackCount = static_cast<double>(std::ranges::count(isBlack, 1));
    if (blackCount > mostBorder * static_cast<double>(isBlack.size())) return;
    for (const Plane& plane : planes)
        for (size_t i = 0; i < isBlack.size(); ++i)
            if (isBlack[i]) plane.mask.clear(i);
}

}  // namespace

PlaceColors::PlaceColors(const SurveyedColors& survey, const PointChoice& choice, const ColorMatchOptions& terms)
    : images_(survey.images), mosaic_(survey.mosaic), choice_(choice), terms_(terms) {
    std::vector<Shape> extents;
    Box2 area;  // the mosaic's extent doesn't contain images that are new
    double sides = 0, spread = 0;
    for (const ImageColors& image : images_) {
        area.add(image.extent);
        cells_.push_back(GridGeometry::fitted(image.extent, mosaic_.cellSize, mosaic_.cellSize));
        extents.push_back(polygonOf(cells_.back().extent()));
        sides += std::min(cells_.back().columns, cells_.back().rows) / static_cast<double>(images_.size());
        for (const BandColors& band : image.bands) spread += band.maximum - band.minimum;
    }
    // Aims at 32 places along the shorter side of an average image: 200 cells give a step of 6.
    // The minimum of 3 also keeps the limits of std::clamp below in order.
    step_ = std::max(static_cast<int32_t>(sides / 32), 3);
    extents_.emplace(std::move(extents));
    const int32_t overlap = widthOfOverlaps();
    // Lets about three places fit across an overlap: 20 cells give a spacing of 6. If no images
    // overlap, the width is the largest integer, and the spacing equals the step.
    spacing_ = std::clamp(overlap / 3, 3, step_);
    // Where images overlap by more, few places lie at rims, and these count as odd. But strips of a flight may be joined
    // by no others.
    if (overlap < 40) rim_ = std::clamp(overlap / 5, 1, 4);
    const auto colors = std::max<ptrdiff_t>(std::ranges::count(mosaic_.tellsOpacity, false), 1);
    mostSpread_ = 0.7 * spread / static_cast<double>(images_.size()) / static_cast<double>(colors);
    ground_.emplace(area, spacing_ * mosaic_.cellSize, step_ * mosaic_.cellSize, mosaic_.reference, choice.ground);
}

// The width of the overlap that most images have with at least one other. Tiles may overlap by little more than their
// edges, and the places have to be dense enough to lie in there.
int32_t PlaceColors::widthOfOverlaps() const {
    std::vector<double> widths;
    for (size_t image = 0; image < images_.size(); ++image) {
        const Box2 own = cells_[image].extent();
        double widest = 0;
        // areasNear may return the image itself too, which doesn't count. Tiles of 200 cells that
        // are 180 apart share 20 by 200, so their width is 20.
        for (const size_t other : extents_->areasNear(own)) {
            const Box2 both = own.intersection(cells_[other].extent());
            if (other != image) widest = std::max(widest, std::min(both.width(), both.height()));
        }
        if (widest > 0) widths.push_back(widest / mosaic_.cellSize);
    }
    return widths.empty() ? std::numeric_limits<int32_t>::max() : static_cast<int32_t>(upperMedian(widths));
}

std::vector<PlaceSample> PlaceColors::sample(size_t image, const SourceBands& pixels, const SensorView& view,
                                             const GoesOn& goesOn) const {
    const GridGeometry& cells = cells_[image];
    std::vector<GroundPlaces::Place> places = ground_->placesIn(cells.extent());
    std::vector<Box2> others;
    for (const size_t other : extents_->areasNear(cells.extent()))
        if (other != image) others.push_back(cells_[other].extent());
    std::erase_if(places, [&](const GroundPlaces::Place& place) {  // places that no other image can see
        return std::ranges::none_of(others, [&](const Box2& seen) {
            return place.position.x > seen.xMin && place.position.x < seen.xMax && place.position.y > seen.yMin &&
                   place.position.y < seen.yMax;
        });
    });
    std::vector<WKSPointZ> shownPlaces, higherPlaces;
    for (const GroundPlaces::Place& place : places) shownPlaces.push_back(place.position);
    // The places are copied while they are still positions on the ground, as toShown overwrites
    // them next.
    if (choice_.looksAgain) raise(view, higherPlaces = shownPlaces, 10);
    toShown(view, shownPlaces);
    const OwnedPlanes planes = readCorrected(image, pixels, goesOn);
    const GrayImage gray = choice_.looksAgain ? grayOf(planes[0]) : GrayImage();
    std::vector<PlaceSample> samples;
    for (size_t i = 0; i < places.size(); ++i) {
        const Coord at = cells.cellsAt({shownPlaces[i].x, shownPlaces[i].y});
        PlaceSample sample{places[i].cell, static_cast<int32_t>(image), 0, 0, {}, {}};
        if (!take(sample, at, planes)) continue;
        if (choice_.looksAgain && !places[i].isTiePoint)
            sample.look = std::make_shared<const PlaceSample::Look>(
                PlaceSample::Look{chipAt(gray, sample.column, sample.row), places[i].position, higherPlaces[i]});
        samples.push_back(std::move(sample));
    }
    return samples;
}

void PlaceColors::add(std::vector<PlaceSample> samples) {
    for (PlaceSample& sample : samples) {
        std::vector<PlaceSample>& all = places_[sample.place];
        // All samples of a place share the look of the image added first, which lookAgain()
        // searches for in the others. So the order of calls affects the result, and has to be the
        // same in each run.
        if (!all.empty()) sample.look = all[0].look;
        all.push_back(std::move(sample));
    }
}

std::vector<PlaceSample> PlaceColors::lookAgain(size_t image, const SourceBands& pixels, const SensorView& view,
                                                const GoesOn& goesOn) const {
    std::vector<PlaceSample> samples;
    std::vector<WKSPointZ> ground, higherPlaces;
    for (const GroundPlaces::Place& place : ground_->placesIn(cells_[image].extent())) {
        // Skips places without a look, those where this image itself gave the look, and those
        // where it has no sample.
        const auto all = places_.find(place.cell);
        if (all == places_.end() || !all->second[0].look || all->second[0].image == static_cast<int32_t>(image))
            continue;
        const auto own = std::ranges::find(all->second, static_cast<int32_t>(image), &PlaceSample::image);
        if (own == all->second.end()) continue;
        samples.push_back(*own);
        ground.push_back(own->look->ground);
        higherPlaces.push_back(own->look->higherGround);
    }
    if (samples.empty()) return samples;
    toShown(view, ground);
    toShown(view, higherPlaces);
    const OwnedPlanes planes = readCorrected(image, pixels, goesOn);
    const GrayImage gray = grayOf(planes[0]);
    std::vector<PlaceSample> movedSamples;
    for (size_t i = 0; i < samples.size(); ++i) {
        PlaceSample& sample = samples[i];
        // The direction in which height displaces the place in this image, in pixels. Rows run
        // south, so y is reversed: with cells of 0.5, a higher place that appears 2 further east
        // and 1 further south gives 4 and 2.
        const Coord shift{(higherPlaces[i].x - ground[i].x) / mosaic_.cellSize,
                          (ground[i].y - higherPlaces[i].y) / mosaic_.cellSize};
        const auto spot =
            findAgain(sample.look->chip, gray, {static_cast<double>(sample.column), static_cast<double>(sample.row)},
                      shift, reachOf(step_));
        // Adding half a pixel makes the truncation in take() round. A place that isn't found is
        // not returned, so its earlier sample stays as it is.
        if (spot && take(sample, {spot->column + 0.5, spot->row + 0.5}, planes))
            movedSamples.push_back(std::move(sample));
    }
    return movedSamples;
}

// Each sample must still have its counterpart in `places_`. Those from lookAgain() do, as long as
// leaveOut() hasn't erased any.
void PlaceColors::move(std::vector<PlaceSample> samples) {
    for (PlaceSample& sample : samples)
        *std::ranges::find(places_.at(sample.place), sample.image, &PlaceSample::image) = std::move(sample);
}

std::vector<int64_t> PlaceColors::leaveOut() {
    std::erase_if(places_, [&](const auto& place) { return isTooDifferent(place.second); });
    std::vector<bool> isOut(images_.size());
    // Repeats until no image drops out, since each loss takes places from others. Say A shares 10
    // places with B only, and B another 8 with C. A goes in the first pass. B had 18 then, is left
    // with 8, and goes in the second.
    for (bool isSettled = false; !isSettled;) {
        isSettled = true;
        std::vector<int32_t> sharedCounts(images_.size());
        for (auto& [place, samples] : places_) {
            std::erase_if(samples, [&](const PlaceSample& one) { return isOut[static_cast<size_t>(one.image)]; });
            if (samples.size() > 1)
                for (const PlaceSample& one : samples) ++sharedCounts[static_cast<size_t>(one.image)];
        }
        std::erase_if(places_, [](const auto& place) { return place.second.size() < 2; });
        for (size_t image = 0; image < images_.size(); ++image)
            if (!isOut[image] && sharedCounts[image] < leastPlaces) {
                isOut[image] = true;
                isSettled = false;
            }
    }
    std::vector<int64_t> left;
    size_t settled = 0;
    for (size_t image = 0; image < images_.size(); ++image)
        if (terms_.isSettled(images_[image].id)) ++settled;
        else if (isOut[image]) left.push_back(images_[image].id);
    // Two of four images are already too many. But if any image is settled, nothing is raised,
    // however many are left out.
    if (settled == 0 && 2 * left.size() >= images_.size()) throw NotCorrected(message::tooLittleOverlap);
    std::ranges::sort(left);
    return left;
}

// Reads the image with its earlier correction, if there is one.
OwnedPlanes PlaceColors::readCorrected(size_t image, const SourceBands& pixels, const GoesOn& goesOn) const {
    const auto correction = terms_.corrections ? terms_.corrections->of(images_[image].id) : nullptr;
    OwnedPlanes planes = readOnto(cells_[image], pixels, mosaic_, goesOn);
    // This has to come before the correction, which may turn black into another value.
    leaveOutBlack(planes, mosaic_.tellsOpacity);
    if (correction) correction->apply(1, cells_[image], mosaic_.reference, planes);
    return planes;
}

// Reads the colours of the image at a place. Returns false for an invalid or excluded place.
bool PlaceColors::take(PlaceSample& sample, Coord at, std::span<const Plane> planes) const {
    const auto image = static_cast<size_t>(sample.image);
    // A place that the image doesn't show has no finite position. Comparisons with not-a-number
    // are false, so the negated condition rejects it, whereas a test for being outside would let
    // it through to the conversions below.
    if (!(at.x >= rim_ && at.y >= rim_ && at.x < cells_[image].columns - rim_ && at.y < cells_[image].rows - rim_))
        return false;
    sample.column = static_cast<int32_t>(at.x);
    sample.row = static_cast<int32_t>(at.y);
    sample.values.resize(planes.size());
    for (size_t band = 0; band < planes.size(); ++band)
        if (!visitPlane(planes[band],
                        [&](auto view) {
                            // A spacing of 6 gives a reach of 1, thus a mean of 3 by 3 pixels.
                            return meanAround(view, sample.column, sample.row, std::max(spacing_ / 4, 1),
                                              sample.values[band]);
                        }) ||
            (!mosaic_.tellsOpacity[band] && !counts(images_[image].bands[band], sample.values[band])))
            return false;
    return true;
}

// Compares the samples of a place directly, and also relative to each image's mean, as an image may be brighter as a
// whole.
bool PlaceColors::isTooDifferent(const std::vector<PlaceSample>& samples) const {
    for (size_t band = 0; band < mosaic_.tellsOpacity.size(); ++band) {
        if (mosaic_.tellsOpacity[band]) continue;
        const auto spreadOf = [&](auto&& valueOf) {
            double least = INFINITY, most = -INFINITY;
            for (const PlaceSample& one : samples) {
                least = std::min(least, valueOf(one));
                most = std::max(most, valueOf(one));
            }
            return most - least;
        };
        const auto own = [&](const PlaceSample& one) { return one.values[band]; };
        const auto fromMean = [&](const PlaceSample& one) {
            return own(one) - images_[static_cast<size_t>(one.image)].bands[band].mean;
        };
        // Both spreads must be too large. With a limit of 50, values of 80 and 140 differ by 60,
        // but if the means of their images are 90 and 150, both lie 10 below, and the place stays.
        // A single band is enough to reject it.
        if (spreadOf(own) > mostSpread_ && spreadOf(fromMean) > mostSpread_) return true;
    }
    return false;
}

// With a minimum of 0, a mean of 100 and a maximum of 250, values above 160 count as too bright
// and those below 50 as too dark, each only if the choice excludes them.
bool PlaceColors::counts(const BandColors& band, double value) const {
    return !(choice_.excludesBright && value > 0.6 * band.mean + 0.4 * band.maximum) &&
           !(choice_.excludesDark && value < 0.5 * (band.mean + band.minimum));
}

}  // namespace vexa
