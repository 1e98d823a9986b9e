#include "color/points/match_points.h"

#include "color/balance/balance_images.h"
#include "color/balance/mosaic_target.h"
#include "color/points/gradual_light.h"
#include "color/points/odd_sights.h"
#include "color/points/side_light.h"
#include "color/points/steady_drift.h"
#include "color/record_in.h"
#include "platform/core/in_order.h"
#include "platform/core/messages.h"
#include "platform/core/median.h"
#include "platform/core/pack.h"
#include "platform/core/progress.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <span>
#include <utility>

namespace vexa {
namespace {

// The sensor views of images that were placed in the map by a sensor model; without `wantsAll` only of those with film
// borders.
std::unordered_map<int64_t, SensorView> viewsIn(const Table& catalog, const SpatialReference& map, bool wantsAll) {
    std::unordered_map<int64_t, SensorView> views;
    Cursor rows = catalog.search({.fields = "Raster"});
    for (Row row; rows.readNext(row);) {
        const std::optional<ItemRecord> record = recordIn(catalog, row);
        const auto xform = record ? UnpackObject(record->xform).query<IGeodataXform>() : nullptr;
        if (!xform || !record->showsImageItself()) continue;
        if (SensorView view(xform.get(), map); wantsAll || view.betweenMarks()) views.emplace(row.id, std::move(view));
    }
    return views;
}

// Computes the colour models of all images from the colours that they show at common places.
class PointModels {
public:
    PointModels(const SurveyedColors& survey, const PlaceColors& places, int32_t surface,
                const ColorMatchOptions& terms)
        : images_(survey.images), mosaic_(survey.mosaic), places_(places), surface_(surface), terms_(terms) {
        std::vector<double> widths, heights;
        for (const ImageColors& image : images_) {
            isFixed_.push_back(image.id == terms.firstImage || terms.isSettled(image.id));
            isHeld_.push_back(isFixed_.back() && !terms.settledImages.empty());
            widths.push_back(image.extent.width() / 2);
            heights.push_back(image.extent.height() / 2);
        }
        const auto usual = [](std::vector<double> values) { return upperMedian(values); };
        const double width = usual(widths), height = usual(heights);
        for (size_t i = 0; i < images_.size(); ++i) {
            const Box2& extent = images_[i].extent;
            const GridGeometry& cells = places_.cellsOf(i);
            middles_.emplace_back((extent.xMin + extent.xMax) / 2 / width, -(extent.yMin + extent.yMax) / 2 / height);
            units_.emplace_back(unitOf(widths[i], width) / cells.cellWidth,
                                unitOf(heights[i], height) / cells.cellHeight);
        }
        for (const auto& [place, samples] : places_.samplesByPlace()) sightCount_ += samples.size();
        groups_ = connectedImages(pointsIn(0, OddSights(sightCount_)), images_.size());
        const auto model = std::ranges::find(images_, terms.firstImage, &ImageColors::id);
        if (model != images_.end() && terms.settledImages.empty()) follow(static_cast<size_t>(model - images_.begin()));
    }

    std::vector<CorrectionRow> solve(const std::function<void()>& ask) const {
        std::vector<ColorModel> models;
        const auto bands = static_cast<size_t>(mosaic_.bands());
        for (size_t image = 0; image < images_.size(); ++image) {
            const GridGeometry& cells = places_.cellsOf(image);
            ColorModel& model = models.emplace_back();
            model.coefficients.resize(bands * ColorModel::numbers);
            model.residuals.resize(bands * static_cast<size_t>(nodes(cells.columns) * nodes(cells.rows)));
        }
        const OddSights isOdd = oddSights(ask);
        std::vector<SharedPlace> sums = sumsOfColors(isOdd);
        const std::vector<Eigen::Vector2d> light =
            surface_ == ConstantSurface ? std::vector<Eigen::Vector2d>(images_.size(), Eigen::Vector2d::Zero())
                                        : findLight(sums, isHeld_, captures(), ask);
        removeLight(sums, light);
        const std::vector<double> gains = contrastGains(std::move(sums), ask);
        std::vector<AdjustedBand> adjusted(bands);
        for (size_t band = 0; band < bands; ++band)
            if (!mosaic_.tellsOpacity[band]) {
                std::vector<SharedPlace> points = unlitPointsIn(band, isOdd, light);
                adjusted[band].means = meansOf(points);
                adjusted[band].colors = adjust(std::move(points), gains, ask);
            }
        removeTintDrift(adjusted);
        for (size_t band = 0; band < bands; ++band)
            if (!mosaic_.tellsOpacity[band]) store(band, isOdd, light, std::move(adjusted[band]), models);
        std::vector<CorrectionRow> rows;
        for (size_t image = 0; image < images_.size(); ++image) {
            if (terms_.isSettled(images_[image].id)) continue;
            CorrectionRow& row = rows.emplace_back();
            row.image = images_[image].id;
            row.name = "GlobalFit_OID" + std::to_string(row.image);
            ColorModel& model = models[image];
            row.record = CorrectionRecord::of(CorrectionRecord::models, {.balanceMethod = BalanceAtPoints}, PT_F64,
                                              mosaic_.range, bandRanges(mosaic_));
            row.record->type = PT_F64;
            row.record->order = 2;
            row.record->entries = ColorModel::numbers;
            const auto* bytes = reinterpret_cast<const uint8_t*>(model.coefficients.data());
            row.record->data.assign(bytes, bytes + model.coefficients.size() * sizeof(double));
            const GridGeometry& cells = places_.cellsOf(image);
            const double side = places_.step() * mosaic_.cellSize;
            row.planes = LocalSurface{{cells.left, cells.top, side, side, nodes(cells.columns), nodes(cells.rows)},
                                      mosaic_.reference,
                                      mosaic_.bands(),
                                      std::move(model.residuals),
                                      {}};
        }
        return rows;
    }

private:
    using OddSights = std::vector<bool>;  // whether each sample is odd, in the order of the places

    struct AdjustedBand {
        std::vector<double> means;  // by image, of the values without light from one side
        std::vector<PointColors> colors;
    };

    // The unit in which positions in an image are measured. Photos of a flight share one unit on the ground, as light
    // from one side changes by the same amount over the same ground. In units of its own extent, a rotated photo would
    // seem to have other light, and the difference would be taken for rising exposures.
    static double unitOf(double own, double usual) {
        constexpr double mostApart = 2;  // beyond this ratio the images are of different kinds
        return std::max(own, usual) > mostApart * std::min(own, usual) ? own : usual;
    }

    int32_t nodes(int32_t cells) const { return cells / places_.step() + 1; }

    double highestIn(size_t band) const { return std::max(mosaic_.averages[band].maximum, 1.0); }

    // A point for each place, in the order of the places, without odd sights.
    template<class ValueOf> std::vector<SharedPlace> pointsOf(const OddSights& isOdd, ValueOf&& valueOf) const {
        std::vector<SharedPlace> points;
        size_t next = 0;
        for (const auto& [place, samples] : places_.samplesByPlace()) {
            SharedPlace& point = points.emplace_back();
            point.reserve(samples.size());
            for (const PlaceSample& sample : samples) {
                if (isOdd[next++]) continue;
                const GridGeometry& cells = places_.cellsOf(static_cast<size_t>(sample.image));
                const Eigen::Vector2d& unit = units_[static_cast<size_t>(sample.image)];
                point.push_back({sample.image, (sample.column - cells.columns / 2) / unit.x(),
                                 (sample.row - cells.rows / 2) / unit.y(), valueOf(sample)});
            }
        }
        return points;
    }
    std::vector<SharedPlace> pointsIn(size_t band, const OddSights& isOdd) const {
        return pointsOf(
            isOdd, [&, highest = highestIn(band)](const PlaceSample& sample) { return sample.values[band] / highest; });
    }
    std::vector<SharedPlace> sumsOfColors(const OddSights& isOdd) const {
        std::vector<double> weights;
        for (size_t band = 0; band < mosaic_.tellsOpacity.size(); ++band)
            weights.push_back(mosaic_.tellsOpacity[band] ? 0 : 1 / highestIn(band));
        return pointsOf(isOdd, [&](const PlaceSample& sample) {
            return std::inner_product(weights.begin(), weights.end(), sample.values.begin(), 0.0);
        });
    }

    std::vector<SharedPlace> unlitPointsIn(size_t band, const OddSights& isOdd,
                                           const std::vector<Eigen::Vector2d>& light) const {
        std::vector<SharedPlace> points = pointsIn(band, isOdd);
        removeLight(points, light);
        return points;
    }

    std::vector<double> contrastGains(std::vector<SharedPlace> sums, const std::function<void()>& ask) const {
        return surface_ == GridSurface ? adjustContrast(std::move(sums), middles_, isHeld_, groups_, ask)
                                       : std::vector<double>();
    }

    std::vector<PointColors> adjust(std::vector<SharedPlace> points, const std::vector<double>& gains,
                                    const std::function<void()>& ask) const {
        constexpr std::array<Eigen::Index, 5> termsOfSurfaces{1, 4, 3, 5, 8};
        return surface_ == GridSurface
                   ? adjustWithContrast(std::move(points), gains, isHeld_, groups_, ask)
                   : adjustColors(points, isHeld_, termsOfSurfaces.at(static_cast<size_t>(surface_)), groups_, ask);
    }

    std::vector<double> meansOf(const std::vector<SharedPlace>& points) const {
        std::vector<Moments> values(images_.size());
        for (const SharedPlace& point : points)
            for (const ColorSight& sight : point) values[static_cast<size_t>(sight.image)].add(sight.value, 1);
        std::vector<double> means;
        for (const Moments& one : values) means.push_back(one.mean);
        return means;
    }

    // A tint is how much brighter an image is in one band than in all, as a fraction of its brightness.
    void removeTintDrift(std::vector<AdjustedBand>& bands) const {
        const auto excessOf = [&](const AdjustedBand& band, size_t image) {
            const PointColors& own = band.colors[image];
            const double mean = band.means[image];
            return mean > 0 ? own.dot(termsOf({0, 0, 0, mean}, own.size())) / mean : 0;
        };
        std::vector<double> meanExcess(images_.size());
        const auto count = static_cast<double>(std::ranges::count(mosaic_.tellsOpacity, false));
        for (const AdjustedBand& band : bands)
            for (size_t image = 0; image < band.colors.size(); ++image)
                meanExcess[image] += excessOf(band, image) / count;
        for (AdjustedBand& band : bands) {
            std::vector<double> tints;
            for (size_t image = 0; image < band.colors.size(); ++image)
                tints.push_back(excessOf(band, image) - meanExcess[image]);
            std::vector<double> realTints = tints;
            removeDrift(realTints, middles_, groups_, isHeld_);
            for (size_t image = 0; image < tints.size(); ++image)
                band.colors[image][0] += (realTints[image] - tints[image]) * band.means[image];
        }
    }

    // Exposures are relative to the mean of the images of the same group and camera; 0 where some of these have none.
    std::vector<ImageCapture> captures() const {
        std::map<std::pair<int32_t, int32_t>, std::pair<double, double>> sums;  // sum and count
        const auto sumOf = [&](size_t image) -> auto& { return sums[{groups_[image], images_[image].camera}]; };
        for (size_t image = 0; image < images_.size(); ++image) {
            sumOf(image).first += images_[image].exposure;
            ++sumOf(image).second;
        }
        std::vector<ImageCapture> captures;
        for (size_t image = 0; image < images_.size(); ++image) {
            const auto [sum, count] = sumOf(image);
            captures.push_back(
                {middles_[image], std::isfinite(sum) ? images_[image].exposure - sum / count : 0, images_[image].time});
        }
        return captures;
    }

    void follow(size_t model) {
        followers_.push_back(model);
        for (size_t image = 0; image < groups_.size(); ++image)
            if (image != model && groups_[image] == groups_[model]) followers_.push_back(image);
    }

    // Gives all images the light and contrast of the middle of one image, which itself stays unchanged. That image
    // isn't held fixed during the adjustment, because the sun on one side of it would then spread from image to image.
    void matchToModel(std::vector<PointColors>& colors) const {
        const bool hasShare = surface_ == GridSurface;  // the last term is a factor for the value
        const PointColors own = colors[followers_[0]];
        const double gain = hasShare ? 1 - own[3] : 1;
        for (const size_t image : followers_) {
            PointColors& one = colors[image];
            one[0] -= own[0];
            one /= gain;
            if (hasShare) one[3] += 1 - 1 / gain;
        }
        colors[followers_[0]].setZero();
    }

    // Finds odd sights, such as clouds, iteratively. A first adjustment that includes them is good enough to find most;
    // an adjustment without these finds the others.
    OddSights oddSights(const std::function<void()>& ask) const {
        constexpr int rounds = 3;
        const OddSights nowhere(sightCount_);
        OddSights isOdd = nowhere;
        for (int round = 0; round < rounds; ++round) {
            OddSights found = nowhere;
            const std::vector<double> gains = contrastGains(sumsOfColors(isOdd), ask);
            for (size_t band = 0; band < mosaic_.tellsOpacity.size(); ++band)
                if (!mosaic_.tellsOpacity[band])
                    addOddSights(pointsIn(band, nowhere), adjust(pointsIn(band, isOdd), gains, ask), found);
            if (std::exchange(isOdd, found) == found) break;
        }
        return isOdd;
    }

    // Adds the light that was removed before the adjustment. A stored model can't multiply by it, so it subtracts what the
    // light adds to the image's mean; the residuals contain the rest.
    std::vector<PointColors> withLight(std::vector<PointColors> colors, const std::vector<Eigen::Vector2d>& light,
                                       const std::vector<double>& unlitMeans) const {
        for (size_t image = 0; image < colors.size(); ++image)
            if (!isFixed_[image] && surface_ != ConstantSurface)
                colors[image].segment(1, 2) += light[image] * unlitMeans[image];
        return colors;
    }

    void store(size_t band, const OddSights& isOdd, const std::vector<Eigen::Vector2d>& light, AdjustedBand adjusted,
               std::vector<ColorModel>& models) const {
        const double highestValue = highestIn(band);
        const std::vector<SharedPlace> points = pointsIn(band, isOdd), unlitPoints = unlitPointsIn(band, isOdd, light);
        std::vector<PointColors>& unlitColors = adjusted.colors;
        if (!followers_.empty()) matchToModel(unlitColors);
        const std::vector<PointColors> colors = withLight(unlitColors, light, adjusted.means);
        std::vector<double> targets;
        for (size_t place = 0; place < points.size(); ++place)
            targets.push_back(
                settledAt(points[place], isFixed_).value_or(targetOf(unlitPoints[place], unlitColors, isFixed_)));
        const Eigen::Index terms = colors.front().size();
        for (size_t image = 0; image < images_.size(); ++image) {
            const GridGeometry& cells = places_.cellsOf(image);
            double* c = models[image].coefficients.data() + band * ColorModel::numbers;
            c[ColorModel::trend] = static_cast<double>(terms);
            c[ColorModel::hasGain] = -1;
            c[ColorModel::cellWidth] = cells.cellWidth;
            c[ColorModel::cellHeight] = cells.cellHeight;
            c[ColorModel::columns] = cells.columns, c[ColorModel::rows] = cells.rows,
            c[ColorModel::spacing] = places_.step();
            c[9] = static_cast<double>(images_[image].id);
            c[ColorModel::residualColumns] = nodes(cells.columns);
            c[ColorModel::residualRows] = nodes(cells.rows);
            c[ColorModel::left] = cells.left;
            c[ColorModel::top] = cells.top;
            // The stored model counts in cells and pixel values: scale each term from the adjustment's units.
            const ColorSight one{0, 1 / units_[image].x(), 1 / units_[image].y(), 1 / highestValue};
            PointColors stored = highestValue * colors[image].cwiseProduct(termsOf(one, terms));
            if (!isFixed_[image]) stored[0] -= 0.5;  // because corrected levels are truncated, not rounded
            std::ranges::copy(stored, c + ColorModel::firstTerm);
        }
        keepRest(band, highestValue, points, isOdd, colors, targets, models);
    }

    // Stores the residuals in the image's grid: each node gets the mean of the residuals around it, weighted by inverse
    // distance, as far as it is light.
    void keepRest(size_t band, double highestValue, const std::vector<SharedPlace>& points, const OddSights& isOdd,
                  const std::vector<PointColors>& colors, const std::vector<double>& targets,
                  std::vector<ColorModel>& models) const {
        std::vector<std::vector<double>> weights;
        std::vector<ImageDifferences> rest;
        for (ColorModel& model : models) {
            const size_t count = model.residuals.size() / static_cast<size_t>(mosaic_.bands());
            weights.emplace_back(count);
            rest.push_back({nodes(places_.cellsOf(rest.size()).columns),
                            std::span(model.residuals).subspan(band * count, count), std::vector<double>(count)});
        }
        size_t next = 0, nextSample = 0;
        for (const auto& [place, samples] : places_.samplesByPlace()) {
            const SharedPlace& point = points[next];
            const double target = targets[next++];
            double spread = 0;
            for (const ColorSight& sight : point)
                spread += std::pow((correctedValue(sight, colors) - target) * highestValue, 2) /
                          static_cast<double>(point.size());
            size_t nextSight = 0;
            for (const PlaceSample& sample : samples) {
                if (isOdd[nextSample++]) continue;
                const ColorSight& sight = point[nextSight++];
                if (isFixed_[static_cast<size_t>(sample.image)]) continue;
                const auto image = static_cast<size_t>(sample.image);
                const double residual = (correctedValue(sight, colors) - target) * highestValue;
                const int32_t columnCount = rest[image].columns, rowCount = nodes(places_.cellsOf(image).rows);
                const int32_t column = sample.column / places_.step(), row = sample.row / places_.step();
                for (int32_t y = std::max(row - 1, 0); y <= std::min(row + 1, rowCount - 1); ++y)
                    for (int32_t x = std::max(column - 1, 0); x <= std::min(column + 1, columnCount - 1); ++x) {
                        const double weight = 1 / std::hypot(sample.column - x * places_.step() - places_.step() / 2,
                                                             sample.row - y * places_.step() - places_.step() / 2, 1);
                        const auto node = static_cast<size_t>(y * columnCount + x);
                        weights[image][node] += weight;
                        rest[image].nodes[node] += weight * residual;
                        rest[image].spreads[node] += weight * spread;
                    }
            }
        }
        for (size_t image = 0; image < weights.size(); ++image)
            for (size_t node = 0; node < weights[image].size(); ++node) {
                rest[image].nodes[node] /= weights[image][node];  // 0 / 0: nothing is known
                rest[image].spreads[node] /= weights[image][node];
            }
        keepLight(rest);
    }

    const std::vector<ImageColors>& images_;
    const MosaicColors& mosaic_;
    const PlaceColors& places_;
    const int32_t surface_;
    const ColorMatchOptions& terms_;
    // `isFixed_` marks images that keep their colours, and `isHeld_` those of them that are also held fixed in the
    // adjustment.
    std::vector<bool> isFixed_, isHeld_;
    size_t sightCount_ = 0;
    std::vector<int32_t> groups_;    // index of each image's group
    std::vector<size_t> followers_;  // the model image first, then the images of its group that take its colours
    // Centre of each image, in units of half the usual extent, to the right and down.
    std::vector<Eigen::Vector2d> middles_;
    std::vector<Eigen::Vector2d> units_;  // unit of positions in each image, in its cells
};

}  // namespace

std::vector<int64_t> matchAtPoints(const Table& catalog, const SurveyedColors& survey, const PointChoice& choice,
                                   const ColorMatchOptions& terms) {
    const auto& images = survey.images;
    if (images.size() > 1000000) throw NotCorrected(message::tooManyImages);
    PlaceColors places(survey, choice, terms);
    const auto pixels = pixelsIn(catalog);
    const auto views = viewsIn(catalog, survey.mosaic.reference, places.asksSensors());
    RasterStatusHelper status;
    status.FireStart(static_cast<int64_t>(images.size()) * (choice.looksAgain ? 2 : 1),
                     terms.showsProgress ? "Compute color matching. Hit Esc to stop." : "");
    const auto goesOn = [&] { status.FireSteps(0); };
    const auto ofAll = [&](auto&& make, auto&& take) {
        inOrder(
            images.size(), terms.threads,
            [&](size_t i) {
                const auto found = pixels.find(images[i].id);
                if (found == pixels.end()) throw NotCorrected(message::rasterNotRead, images[i].id);
                const auto view = views.find(images[i].id);
                return make(i, found->second, view == views.end() ? SensorView() : view->second, goesOn);
            },
            [&](size_t, std::vector<PlaceSample> samples) { take(std::move(samples)), status.FireSteps(); }, goesOn);
    };
    ofAll([&](auto&&... image) { return places.sample(image...); },
          [&](std::vector<PlaceSample> samples) { places.add(std::move(samples)); });
    if (choice.looksAgain) {
        std::vector<std::vector<PlaceSample>> moved;
        ofAll([&](auto&&... image) { return places.lookAgain(image...); },
              [&](std::vector<PlaceSample> samples) { moved.push_back(std::move(samples)); });
        for (std::vector<PlaceSample>& samples : moved) places.move(std::move(samples));
    }
    std::vector<int64_t> left = places.leaveOut();
    std::vector<CorrectionRow> rows = PointModels(survey, places, choice.surface, terms).solve(goesOn);
    // Images that were left out get no correction, so that a later run can match them through images that were added
    // since.
    std::erase_if(rows, [&](const CorrectionRow& row) { return std::ranges::binary_search(left, row.image); });
    ColorSettings stored;
    stored.balance = BalanceAtPoints;
    CorrectionRow all = settingsRow(CorrectionRecord::models, survey.mosaic, stored);
    all.record->order = 2;
    all.record->entries = ColorModel::numbers;
    all.record->data.resize(survey.mosaic.averages.size() * ColorModel::numbers * sizeof(double));
    storeCorrections(catalog, all, std::move(rows), terms);
    return left;
}

}  // namespace vexa
