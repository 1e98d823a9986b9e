#include "color/points/match_points.h"

#include "color/balance/balance_images.h"
#include "color/balance/mosaic_target.h"
#include "color/image_pixels.h"
#include "color/points/found_again.h"
#include "color/points/image_sight.h"
#include "color/points/point_adjustment.h"
#include "platform/core/in_order.h"
#include "platform/core/pack.h"
#include "platform/core/progress.h"
#include "platform/mosaic/item_record.h"
#include "platform/mosaic/mosaic_store.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <memory>

namespace vexa {
namespace {

constexpr int32_t leastPlaces = 15;  // that an image has to share with others

// How a place looks to the first image that sees it, and where the ray of that image leads when the ground is higher there.
struct Look {
    GrayImage chip;
    WKSPointZ ground, higher;
};
struct Sample {
    GroundPlaces::Cell place;
    int32_t image, column, row;  // in the image's own cells
    std::vector<double> values;  // of its bands
    std::shared_ptr<const Look> look;
};

// The mean around a pixel, as no two images show exactly the same place. False: too much of it isn't there.
template<class View> bool meanAround(const View& view, int32_t x, int32_t y, int32_t reach, double& mean) {
    double sum = 0, count = 0;
    for (int32_t row = std::max(y - reach, 0); row <= std::min(y + reach, view.height - 1); ++row)
        for (int32_t column = std::max(x - reach, 0); column <= std::min(x + reach, view.width - 1); ++column)
            if (view.isValid(column, row)) sum += static_cast<double>(view.at(column, row)), ++count;
    mean = sum / std::max(count, 1.0);
    return count > 0.75 * (2 * reach + 1) * (2 * reach + 1);
}

// How images were taken that lie in their map by that; or only those that have borders of film.
std::unordered_map<int64_t, SensorView> viewsIn(const Table& catalog, const SpatialReference& map, bool wantsAll) {
    std::unordered_map<int64_t, SensorView> views;
    const int raster = catalog.schema().findRaster();
    Cursor rows = catalog.search({.fields = catalog.schema().fields.at(static_cast<size_t>(raster)).name});
    for (Row row; rows.next(row);)
        if (const auto* bytes = std::get_if<Blob>(&row.values.at(static_cast<size_t>(raster)))) {
            const ItemRecord record = ItemRecord::unpack(*bytes);
            const auto xform = UnpackObject(record.xform).query<IGeodataXform>();
            if (!xform || !record.function.empty()) continue;
            if (SensorView view(xform.get(), map); wantsAll || view.betweenMarks())
                views.emplace(row.id, std::move(view));
        }
    return views;
}

class PointRun {
public:
    PointRun(const SurveyedColors& survey, const PointChoice& choice, const ColorMatchTerms& terms)
        : images_(survey.images), mosaic_(survey.mosaic), choice_(choice), terms_(terms) {
        double sides = 0, spread = 0;
        for (const ImageColors& image : images_) {
            cells_.push_back(GridGeometry::fitted(image.extent, mosaic_.cellSize, mosaic_.cellSize));
            sides += std::min(cells_.back().columns, cells_.back().rows) / static_cast<double>(images_.size());
            isFixed_.push_back(image.id == terms.first || terms.isSettled(image.id));
            for (const BandColors& band : image.bands) spread += band.maximum - band.minimum;
        }
        step_ = std::max(static_cast<int32_t>(sides / 32), 3);
        const auto colors = std::ranges::count(mosaic_.tellsOpacity, false);
        mostSpread_ =
            0.7 * spread / static_cast<double>(images_.size()) / static_cast<double>(std::max<ptrdiff_t>(colors, 1));
        ground_.emplace(mosaic_.extent, step_ * mosaic_.cellSize, mosaic_.reference, choice.ground);
    }
    bool asksSensors() const { return choice_.looksAgain || ground_->hasHeights(); }

    std::vector<Sample> sample(size_t image, const SourceBands& pixels, const SensorView& view) const {
        const GridGeometry& cells = cells_[image];
        const std::vector<GroundPlaces::Place> places = ground_->in(cells.extent());
        std::vector<WKSPointZ> shown, higher;
        for (const GroundPlaces::Place& place : places) shown.push_back(place.at);
        if (choice_.looksAgain) raise(view, higher = shown, 10);
        toShown(view, shown);
        const std::vector<OwnedPlane> planes = readShown(image, pixels);
        const GrayImage gray = choice_.looksAgain ? grayOf(planes[0].plane()) : GrayImage();
        std::vector<Sample> samples;
        for (size_t i = 0; i < places.size(); ++i) {
            const Coord at = cells.cellsAt({shown[i].x, shown[i].y});
            Sample sample{places[i].cell, static_cast<int32_t>(image), 0, 0, {}, {}};
            if (!take(sample, at, planes)) continue;
            if (choice_.looksAgain && !places[i].isTiePoint)
                sample.look = std::make_shared<const Look>(
                    Look{chipAt(gray, sample.column, sample.row), places[i].at, higher[i]});
            samples.push_back(std::move(sample));
        }
        return samples;
    }
    void add(std::vector<Sample> samples) {
        for (Sample& sample : samples) {
            std::vector<Sample>& all = places_[sample.place];
            if (!all.empty()) sample.look = all[0].look;
            all.push_back(std::move(sample));
        }
    }

    // The places of an image that show up elsewhere in it than expected.
    std::vector<Sample> lookAgain(size_t image, const SourceBands& pixels, const SensorView& view) const {
        std::vector<Sample> found;
        std::vector<WKSPointZ> ground, higher;
        for (const GroundPlaces::Place& place : ground_->in(cells_[image].extent())) {
            const auto all = places_.find(place.cell);
            if (all == places_.end() || !all->second[0].look || all->second[0].image == static_cast<int32_t>(image))
                continue;
            const auto own = std::ranges::find(all->second, static_cast<int32_t>(image), &Sample::image);
            if (own == all->second.end()) continue;
            found.push_back(*own), ground.push_back(own->look->ground), higher.push_back(own->look->higher);
        }
        if (found.empty()) return found;
        toShown(view, ground), toShown(view, higher);
        const std::vector<OwnedPlane> planes = readShown(image, pixels);
        const GrayImage gray = grayOf(planes[0].plane());
        std::vector<Sample> moved;
        for (size_t i = 0; i < found.size(); ++i) {
            Sample& sample = found[i];
            const Coord shift{(higher[i].x - ground[i].x) / mosaic_.cellSize,
                              (ground[i].y - higher[i].y) / mosaic_.cellSize};
            const auto spot =
                findAgain(sample.look->chip, gray,
                          {static_cast<double>(sample.column), static_cast<double>(sample.row)}, shift, reachOf(step_));
            if (spot && take(sample, {spot->column + 0.5, spot->row + 0.5}, planes)) moved.push_back(std::move(sample));
        }
        return moved;
    }
    void move(std::vector<Sample> samples) {
        for (Sample& sample : samples)
            *std::ranges::find(places_.at(sample.place), sample.image, &Sample::image) = std::move(sample);
    }

    // Places that look too different show a car, a wave or a cloud. Images with too few places are left out, which may take
    // some from others.
    std::vector<int64_t> leaveOut() {
        std::erase_if(places_, [&](const auto& place) { return isTooDifferent(place.second); });
        std::vector<bool> isOut(images_.size());
        for (bool isSettled = false; !isSettled;) {
            isSettled = true;
            std::vector<int32_t> shared(images_.size());
            for (auto& [place, samples] : places_) {
                std::erase_if(samples, [&](const Sample& one) { return isOut[static_cast<size_t>(one.image)]; });
                if (samples.size() > 1)
                    for (const Sample& one : samples) ++shared[static_cast<size_t>(one.image)];
            }
            std::erase_if(places_, [](const auto& place) { return place.second.size() < 2; });
            for (size_t image = 0; image < images_.size(); ++image)
                if (!isOut[image] && shared[image] < leastPlaces) isOut[image] = true, isSettled = false;
        }
        std::vector<int64_t> left;
        size_t settled = 0;
        for (size_t image = 0; image < images_.size(); ++image)
            if (terms_.isSettled(images_[image].id)) ++settled;
            else if (isOut[image]) left.push_back(images_[image].id);
        if (2 * left.size() >= images_.size() - settled) throw NotCorrected(751);
        return left;
    }

    std::vector<CorrectionRow> solve(const std::function<void()>& ask) const {
        std::vector<ColorModel> models;
        const auto bands = static_cast<size_t>(mosaic_.bands());
        for (const GridGeometry& cells : cells_) {
            ColorModel& model = models.emplace_back();
            model.coefficients.resize(bands * ColorModel::numbers);
            model.residuals.resize(bands * static_cast<size_t>(nodes(cells.columns) * nodes(cells.rows)));
        }
        for (size_t band = 0; band < bands; ++band)
            if (!mosaic_.tellsOpacity[band]) solve(band, models, ask);
        std::vector<CorrectionRow> rows;
        for (size_t image = 0; image < images_.size(); ++image) {
            if (terms_.isSettled(images_[image].id)) continue;
            CorrectionRow& row = rows.emplace_back();
            row.image = images_[image].id, row.name = "colorMap_OID" + std::to_string(row.image);
            const ColorModel& model = models[image];
            row.record = CorrectionRecord::of(CorrectionRecord::models, {.balanceMethod = BalanceAtPoints}, PT_F64,
                                              mosaic_.range, bandRanges(mosaic_));
            row.record->type = PT_F64, row.record->order = 2, row.record->entries = ColorModel::numbers;
            const auto* bytes = reinterpret_cast<const uint8_t*>(model.coefficients.data());
            row.record->data.assign(bytes, bytes + model.coefficients.size() * sizeof(double));
            const GridGeometry& cells = cells_[image];
            const double side = step_ * mosaic_.cellSize;
            row.planes = LocalSurface{{cells.left, cells.top, side, side, nodes(cells.columns), nodes(cells.rows)},
                                      mosaic_.reference,
                                      mosaic_.bands(),
                                      {model.residuals.begin(), model.residuals.end()},
                                      {}};
        }
        return rows;
    }

private:
    // As it was corrected before, if it was.
    std::vector<OwnedPlane> readShown(size_t image, const SourceBands& pixels) const {
        std::vector<OwnedPlane> owned = readOnto(cells_[image], pixels, mosaic_);
        const auto correction = terms_.corrections ? terms_.corrections->of(images_[image].id) : nullptr;
        std::vector<Plane> planes;
        for (const OwnedPlane& one : owned) planes.push_back(one.plane());
        if (correction) correction->apply(1, cells_[image], mosaic_.reference, planes);
        return owned;
    }
    // What the image shows there. False: nothing, or nothing that counts.
    bool take(Sample& sample, Coord at, const std::vector<OwnedPlane>& planes) const {
        const auto image = static_cast<size_t>(sample.image);
        if (!(at.x >= 1 && at.y >= 1 && at.x < cells_[image].columns - 1 && at.y < cells_[image].rows - 1))
            return false;
        sample.column = static_cast<int32_t>(at.x), sample.row = static_cast<int32_t>(at.y);
        sample.values.resize(planes.size());
        for (size_t band = 0; band < planes.size(); ++band)
            if (!visitPlane(planes[band].plane(),
                            [&](auto view) {
                                return meanAround(view, sample.column, sample.row, std::max(step_ / 4, 1),
                                                  sample.values[band]);
                            }) ||
                (!mosaic_.tellsOpacity[band] && !counts(images_[image].bands[band], sample.values[band])))
                return false;
        return true;
    }
    // In themselves, and also in how far they are from what each image shows on average: it may be brighter as a whole.
    bool isTooDifferent(const std::vector<Sample>& samples) const {
        for (size_t band = 0; band < mosaic_.tellsOpacity.size(); ++band) {
            if (mosaic_.tellsOpacity[band]) continue;
            const auto spreadOf = [&](auto&& valueOf) {
                double least = INFINITY, most = -INFINITY;
                for (const Sample& one : samples)
                    least = std::min(least, valueOf(one)), most = std::max(most, valueOf(one));
                return most - least;
            };
            const auto own = [&](const Sample& one) { return one.values[band]; };
            const auto fromMean = [&](const Sample& one) {
                return own(one) - images_[static_cast<size_t>(one.image)].bands[band].mean;
            };
            if (spreadOf(own) > mostSpread_ && spreadOf(fromMean) > mostSpread_) return true;
        }
        return false;
    }
    bool counts(const BandColors& band, double value) const {
        return !(choice_.excludesBright && value > 0.6 * band.mean + 0.4 * band.maximum) &&
               !(choice_.excludesDark && value < 0.5 * (band.mean + band.minimum));
    }
    int32_t nodes(int32_t cells) const { return cells / step_ + 1; }

    ColorSight sightOf(const Sample& sample, size_t band, double highest) const {
        const GridGeometry& cells = cells_[static_cast<size_t>(sample.image)];
        const int32_t x = cells.columns / 2, y = cells.rows / 2;
        return {sample.image, (sample.column - x) / std::max<double>(x, 1), (sample.row - y) / std::max<double>(y, 1),
                sample.values[band] / highest};
    }

    void solve(size_t band, std::vector<ColorModel>& models, const std::function<void()>& ask) const {
        constexpr std::array<Eigen::Index, 5> termsOfSurfaces{1, 4, 3, 5, 8};
        const Eigen::Index terms = termsOfSurfaces.at(static_cast<size_t>(choice_.surface));
        const double highest = std::max(mosaic_.averages[band].maximum, 1.0);
        std::vector<SharedPlace> points;
        for (const auto& [place, samples] : places_) {
            SharedPlace& point = points.emplace_back();
            for (const Sample& sample : samples) point.push_back(sightOf(sample, band, highest));
        }
        const std::vector<PointColors> colors = choice_.surface == GridSurface
                                                    ? adjustWithContrast(points, ask)
                                                    : adjustColors(points, isFixed_, terms, ask);
        for (size_t image = 0; image < images_.size(); ++image) {
            const GridGeometry& cells = cells_[image];
            double* c = models[image].coefficients.data() + band * ColorModel::numbers;
            c[ColorModel::trend] = static_cast<double>(terms), c[ColorModel::hasGain] = -1;
            c[ColorModel::cellWidth] = cells.cellWidth, c[ColorModel::cellHeight] = cells.cellHeight;
            c[ColorModel::columns] = cells.columns, c[ColorModel::rows] = cells.rows, c[ColorModel::spacing] = step_;
            c[9] = static_cast<double>(images_[image].id);
            c[ColorModel::residualColumns] = nodes(cells.columns), c[ColorModel::residualRows] = nodes(cells.rows);
            c[ColorModel::left] = cells.left, c[ColorModel::top] = cells.top;
            // Models count in cells and pixels: what each term is there for one of both.
            const ColorSight one{0, 1.0 / std::max(cells.columns / 2, 1), 1.0 / std::max(cells.rows / 2, 1),
                                 1 / highest};
            PointColors stored = highest * colors[image].cwiseProduct(termsOf(one, terms));
            if (!isFixed_[image]) stored[0] -= 0.5;  // as fractions of corrected levels are cut
            std::ranges::copy(stored, c + ColorModel::firstTerm);
        }
        keepRest(band, highest, points, colors, models);
    }

    // The contrast first, then a plane; both make four terms, the value's share last.
    std::vector<PointColors> adjustWithContrast(std::vector<SharedPlace> points,
                                                const std::function<void()>& ask) const {
        const std::vector<double> gains = adjustContrast(points, isFixed_);
        for (SharedPlace& point : points)
            for (ColorSight& sight : point) sight.value *= gains[static_cast<size_t>(sight.image)];
        std::vector<PointColors> colors = adjustColors(points, isFixed_, 3, ask);
        for (size_t image = 0; image < colors.size(); ++image) {
            colors[image].conservativeResize(4);
            colors[image][3] = 1 - gains[image];
        }
        return colors;
    }

    // Each node gets what is left around it, the nearest places most.
    void keepRest(size_t band, double highest, const std::vector<SharedPlace>& points,
                  const std::vector<PointColors>& colors, std::vector<ColorModel>& models) const {
        std::vector<std::vector<double>> weights;
        for (const GridGeometry& cells : cells_)
            weights.emplace_back(static_cast<size_t>(nodes(cells.columns) * nodes(cells.rows)));
        const auto restOf = [&](int32_t image) {
            return models[static_cast<size_t>(image)].residuals.begin() +
                   static_cast<ptrdiff_t>(band * weights[static_cast<size_t>(image)].size());
        };
        size_t next = 0;
        for (const auto& [place, samples] : places_) {
            const SharedPlace& point = points[next++];
            const double target = targetOf(point, colors, isFixed_);
            for (size_t i = 0; i < samples.size(); ++i) {
                const Sample& sample = samples[i];
                if (isFixed_[static_cast<size_t>(sample.image)]) continue;
                const auto image = static_cast<size_t>(sample.image);
                const double rest = (correctedValue(point[i], colors) - target) * highest;
                const int32_t across = nodes(cells_[image].columns), down = nodes(cells_[image].rows);
                const int32_t column = sample.column / step_, row = sample.row / step_;
                for (int32_t y = std::max(row - 1, 0); y <= std::min(row + 1, down - 1); ++y)
                    for (int32_t x = std::max(column - 1, 0); x <= std::min(column + 1, across - 1); ++x) {
                        const double weight = 1 / std::hypot(sample.column - x * step_ - step_ / 2,
                                                             sample.row - y * step_ - step_ / 2, 1);
                        const auto node = static_cast<size_t>(y * across + x);
                        weights[image][node] += weight;
                        restOf(sample.image)[static_cast<ptrdiff_t>(node)] += static_cast<float>(weight * rest);
                    }
            }
        }
        for (size_t image = 0; image < weights.size(); ++image)
            for (size_t node = 0; node < weights[image].size(); ++node)
                if (const double weight = weights[image][node]; weight > 0)
                    restOf(static_cast<int32_t>(image))[static_cast<ptrdiff_t>(node)] /= static_cast<float>(weight);
    }

    const std::vector<ImageColors>& images_;
    const MosaicColors& mosaic_;
    const PointChoice& choice_;
    const ColorMatchTerms& terms_;
    std::vector<GridGeometry> cells_;  // of each image
    std::vector<bool> isFixed_;
    int32_t step_ = 3;       // cells between two places
    double mostSpread_ = 0;  // between images, at a place that counts
    std::optional<GroundPlaces> ground_;
    std::map<GroundPlaces::Cell, std::vector<Sample>> places_;
};

}  // namespace

std::vector<int64_t> matchAtPoints(const Table& catalog, const SurveyedColors& survey, const PointChoice& choice,
                                   const ColorMatchTerms& terms) {
    const auto& images = survey.images;
    if (images.size() > 1000000) throw NotCorrected(750);
    PointRun run(survey, choice, terms);
    const auto pixels = pixelsIn(catalog);
    const auto views = viewsIn(catalog, survey.mosaic.reference, run.asksSensors());
    RasterStatusHelper status;
    status.FireStart(static_cast<int64_t>(images.size()) * (choice.looksAgain ? 2 : 1),
                     terms.showsProgress ? "Compute color matching. Hit Esc to stop." : "");
    const auto ofAll = [&](auto&& make, auto&& take) {
        inOrder(
            images.size(), terms.threads > 1 ? static_cast<size_t>(terms.threads) : 0,
            [&](size_t i) {
                const auto found = pixels.find(images[i].id);
                if (found == pixels.end()) throw NotCorrected(692, images[i].id);
                const auto view = views.find(images[i].id);
                return make(i, found->second, view == views.end() ? SensorView() : view->second);
            },
            [&](size_t, std::vector<Sample> samples) { take(std::move(samples)), status.FireSteps(); });
    };
    ofAll([&](auto&&... image) { return run.sample(image...); },
          [&](std::vector<Sample> samples) { run.add(std::move(samples)); });
    if (choice.looksAgain) {
        std::vector<std::vector<Sample>> moved;
        ofAll([&](auto&&... image) { return run.lookAgain(image...); },
              [&](std::vector<Sample> samples) { moved.push_back(std::move(samples)); });
        for (std::vector<Sample>& samples : moved) run.move(std::move(samples));
    }
    std::vector<int64_t> left = run.leaveOut();
    std::vector<CorrectionRow> rows = run.solve([&] { status.FireSteps(0); });
    ColorSettings stored;
    stored.balance = BalanceAtPoints;
    storeCorrections(catalog, settingsRow(CorrectionRecord::parameters, survey.mosaic, stored), std::move(rows), terms);
    return left;
}

}  // namespace vexa
