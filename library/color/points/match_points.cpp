#include "color/points/match_points.h"

#include "color/balance/balance_images.h"
#include "color/balance/mosaic_target.h"
#include "color/image_pixels.h"
#include "color/points/point_adjustment.h"
#include "platform/core/in_order.h"
#include "platform/core/progress.h"
#include "platform/mosaic/mosaic_store.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>

namespace vexa {
namespace {

constexpr int32_t leastPlaces = 15;  // that an image has to share with others

using PlaceOnGround = std::pair<int64_t, int64_t>;  // column and row of the grid of all places
struct Sample {
    PlaceOnGround place;
    int32_t image, column, row;  // in the image's own cells
    std::vector<double> values;  // of its bands
};

// The mean around a pixel, as no two images show exactly the same place. False: a hole is near.
template<class View> bool meanAround(const View& view, int32_t x, int32_t y, double& mean) {
    mean = 0;
    for (int32_t row = y - 1; row <= y + 1; ++row)
        for (int32_t column = x - 1; column <= x + 1; ++column) {
            if (!view.isValid(column, row)) return false;
            mean += static_cast<double>(view.at(column, row)) / 9;
        }
    return true;
}

class PointRun {
public:
    PointRun(const SurveyedColors& survey, const PointChoice& choice, int64_t reference)
        : images_(survey.images), mosaic_(survey.mosaic), choice_(choice) {
        double sides = 0;
        for (const ImageColors& image : images_) {
            cells_.push_back(GridGeometry::fitted(image.extent, mosaic_.cellSize, mosaic_.cellSize));
            sides += std::min(cells_.back().columns, cells_.back().rows) / static_cast<double>(images_.size());
        }
        step_ = std::max(static_cast<int32_t>(sides / 32), 3);
        const auto found = std::ranges::find(images_, reference, &ImageColors::id);
        if (found != images_.end()) reference_ = static_cast<int32_t>(found - images_.begin());
    }

    std::vector<Sample> sample(size_t image, const SourceBands& pixels) const {
        const GridGeometry& cells = cells_[image];
        const std::vector<OwnedPlane> planes = readOnto(cells, pixels, mosaic_);
        std::vector<Sample> samples;
        const double spacing = step_ * mosaic_.cellSize;
        const Box2 extent = cells.extent();
        const auto first = [&](double from) { return static_cast<int64_t>(std::ceil(from / spacing)); };
        for (int64_t row = first(extent.yMin - mosaic_.extent.yMin); row * spacing + mosaic_.extent.yMin < extent.yMax;
             ++row)
            for (int64_t column = first(extent.xMin - mosaic_.extent.xMin);
                 column * spacing + mosaic_.extent.xMin < extent.xMax; ++column) {
                const Coord at = cells.cellsAt({static_cast<double>(column) * spacing + mosaic_.extent.xMin,
                                                static_cast<double>(row) * spacing + mosaic_.extent.yMin});
                Sample sample{{column, row},
                              static_cast<int32_t>(image),
                              static_cast<int32_t>(std::floor(at.x)),
                              static_cast<int32_t>(std::floor(at.y)),
                              std::vector<double>(planes.size())};
                if (sample.column < 1 || sample.row < 1 || sample.column + 1 >= cells.columns ||
                    sample.row + 1 >= cells.rows)
                    continue;
                bool isWhole = true;
                for (size_t band = 0; isWhole && band < planes.size(); ++band)
                    visitPlane(planes[band].plane(), [&](auto view) {
                        isWhole =
                            meanAround(view, sample.column, sample.row, sample.values[band]) &&
                            (mosaic_.tellsOpacity[band] || counts(images_[image].bands[band], sample.values[band]));
                    });
                if (isWhole) samples.push_back(std::move(sample));
            }
        return samples;
    }
    void add(std::vector<Sample> samples) {
        for (Sample& sample : samples) places_[sample.place].push_back(std::move(sample));
    }

    // Images with too few places are left out, which may take some from others.
    std::vector<int64_t> leaveOut() {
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
        for (size_t image = 0; image < images_.size(); ++image)
            if (isOut[image]) left.push_back(images_[image].id);
        if (2 * left.size() >= images_.size()) throw NotCorrected(751);
        return left;
    }

    std::vector<CorrectionRow> solve() const {
        std::vector<ColorModel> models;
        const auto bands = static_cast<size_t>(mosaic_.bands());
        for (const GridGeometry& cells : cells_) {
            ColorModel& model = models.emplace_back();
            model.coefficients.resize(bands * ColorModel::numbers);
            model.residuals.resize(bands * static_cast<size_t>(nodes(cells.columns) * nodes(cells.rows)));
        }
        for (size_t band = 0; band < bands; ++band)
            if (!mosaic_.tellsOpacity[band]) solve(band, models);
        std::vector<CorrectionRow> rows;
        for (size_t image = 0; image < images_.size(); ++image) {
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

    void solve(size_t band, std::vector<ColorModel>& models) const {
        constexpr std::array<Eigen::Index, 5> termsOfSurfaces{1, 4, 3, 5, 8};
        const Eigen::Index terms = termsOfSurfaces.at(static_cast<size_t>(choice_.surface));
        const double highest = std::max(mosaic_.averages[band].maximum, 1.0);
        std::vector<SharedPlace> points;
        for (const auto& [place, samples] : places_) {
            SharedPlace& point = points.emplace_back();
            for (const Sample& sample : samples) point.push_back(sightOf(sample, band, highest));
        }
        const std::vector<PointColors> colors = adjustColors(points, images_.size(), reference_, terms);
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
            const PointColors stored = highest * colors[image].cwiseProduct(termsOf(one, terms));
            std::ranges::copy(stored, c + ColorModel::firstTerm);
        }
        keepRest(band, highest, points, colors, models);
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
            const double target = targetOf(point, colors, reference_);
            for (size_t i = 0; i < samples.size(); ++i) {
                const Sample& sample = samples[i];
                if (sample.image == reference_) continue;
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
    const PointChoice choice_;
    std::vector<GridGeometry> cells_;  // of each image
    int32_t step_ = 3, reference_ = -1;
    std::map<PlaceOnGround, std::vector<Sample>> places_;
};

}  // namespace

std::vector<int64_t> matchAtPoints(const Table& catalog, const SurveyedColors& survey, const PointChoice& choice,
                                   const ColorMatchTerms& terms) {
    const auto& images = survey.images;
    PointRun run(survey, choice, terms.first);
    const auto pixels = pixelsIn(catalog);
    RasterStatusHelper status;
    status.FireStart(static_cast<int64_t>(images.size()),
                     terms.showsProgress ? "Compute color matching. Hit Esc to stop." : "");
    inOrder(
        images.size(), terms.threads > 1 ? static_cast<size_t>(terms.threads) : 0,
        [&](size_t i) {
            const auto found = pixels.find(images[i].id);
            if (found == pixels.end()) throw NotCorrected(692, images[i].id);
            return run.sample(i, found->second);
        },
        [&](size_t, std::vector<Sample> samples) { run.add(std::move(samples)), status.FireSteps(); });
    std::vector<int64_t> left = run.leaveOut();
    const std::vector<CorrectionRow> rows = run.solve();
    if (terms.isKept) {
        ColorSettings stored;
        stored.balance = BalanceAtPoints;
        exchangeCorrections(catalog, settingsRow(CorrectionRecord::parameters, survey.mosaic, stored), rows);
    }
    return left;
}

}  // namespace vexa
