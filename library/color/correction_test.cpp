// Corrects single planes of an image, with windows at various positions and resolutions.
#include "color/correction.h"
#include "color/map_cells.h"

#include "platform/geometry/projection.h"
#include "platform/raster_core/owned_plane.h"

#include <gtest/gtest.h>

#include <cmath>

namespace vexa {
namespace {

constexpr GridGeometry image{1000, 2000, 2, 2, 200, 120};
const SpatialReference utm33 = SpatialReference::fromCode(32633);

// Local means rise from 40 to 200 across the image. The target is 120 everywhere.
Correction alongSurface(bool isLinear) {
    Correction correction;
    LocalSurface local{{1000, 2000, 40, 40, 10, 6}, utm33, 2, {}, {}};
    for (int band = 0; band < 2; ++band)
        for (int cell = 0; cell < 60; ++cell) {
            local.means.push_back(40 + cell % 10 * 160 / 9.0 + band);
            local.deviations.push_back(10);
        }
    auto target = std::make_shared<TargetColors>();
    target->surface.type = 0;
    target->surface.terms = 1;
    target->surface.means = {120, 120};
    target->surface.deviations = {20, 20};
    target->surface.values.reference = utm33;
    target->range = {0, 255};
    target->isLinear = isLinear;
    correction.localSurface = std::move(local);
    correction.target = std::move(target);
    return correction;
}

double at(const Plane& plane, int32_t x, int32_t y) {
    return visitPlane(plane, [&](auto view) { return static_cast<double>(view.at(x, y)); });
}

// Corrects a part of the image at a resolution reduced by `factor`, with one value in all pixels.
OwnedPlane corrected(const Correction& correction, int32_t band, const CellWindow& part, int factor, double value,
                     rstPixelType type = PT_U8) {
    OwnedPlane owned(static_cast<int32_t>(part.columns) / factor, static_cast<int32_t>(part.rows) / factor, type);
    const Plane plane = owned.plane();
    visitPlane(plane, [&](auto view) {
        std::fill_n(view.pixels, view.size(), static_cast<typename decltype(view)::Value>(value));
    });
    plane.mask.fill(0, plane.size(), true);
    const Box2 place = image.extentOf(part);
    correction.apply(band, GridGeometry::divided(place, plane.width, plane.height), utm33, {&plane, 1});
    return owned;
}

double localMean(double x, int32_t band) {  // expected mean, `x` cells from the image's left edge
    return 40 + std::clamp(x / 20 - 0.5, 0.0, 9.0) * 160 / 9 + band - 1;
}

}  // namespace

TEST(Correction, CarriesLocalMeansOntoTheTarget) {
    const Correction byPower = alongSurface(false), byDeviation = alongSurface(true);
    for (const int factor : {1, 4})
        for (const CellWindow& part : {CellWindow{0, 0, 200, 120}, {40, 20, 120, 60}}) {
            const OwnedPlane power = corrected(byPower, 2, part, factor, 90),
                             linear = corrected(byDeviation, 1, part, factor, 90, PT_S16);
            for (int32_t x = 0; x < power.plane().width; x += 3) {
                const double place = static_cast<double>(part.column) + (x + 0.5) * factor;
                const double share = 90 / 255.0, exponent = std::log(120 / 255.0) / std::log(localMean(place, 2) / 255);
                EXPECT_NEAR(at(power.plane(), x, 5), 255 * std::pow(share, exponent) - 0.5, 0.51) << place;
                EXPECT_NEAR(at(linear.plane(), x, 5),
                            std::clamp((90 - localMean(place, 1)) * 2 + 120, 0.0, 255.0) - 0.5, 0.51)
                    << place;
            }
        }
}

// Temperatures below 0 and radar backscatter in decibels are negative, and must not count as black.
TEST(Correction, CarriesNegativeMeansOntoTheTarget) {
    Correction correction = alongSurface(false);
    correction.localSurface->means.assign(120, -2000);
    auto target = std::make_shared<TargetColors>(*correction.target);
    target->range = {-3000, -200};
    target->surface.means = {-1500, -1500};
    correction.target = target;
    const auto made = [&](double value) {
        return at(corrected(correction, 1, {0, 0, 200, 120}, 4, value, PT_S16).plane(), 9, 9);
    };
    EXPECT_NEAR(made(-2000), -1500, 1);
    EXPECT_LT(made(-2900), made(-2500));
    EXPECT_LT(made(-1500), made(-1000));
}

// Where the image has less contrast than the target, the contrast option changes pixels further.
TEST(Correction, AddsContrast) {
    Correction correction = alongSurface(false);
    const OwnedPlane plain = corrected(correction, 1, {0, 0, 200, 120}, 1, 60, PT_F32);
    auto target = std::make_shared<TargetColors>(*correction.target);
    target->addsContrast = true;
    target->contrast = 0.8;
    correction.target = target;
    const OwnedPlane more = corrected(correction, 1, {0, 0, 200, 120}, 1, 60, PT_F32);
    for (int32_t x = 0; x < 200; ++x) {
        const double without = at(plain.plane(), x, 9);
        EXPECT_NEAR(at(more.plane(), x, 9), std::clamp(without + (without - 60) * 10 * 0.8 / 20, 0.0, 255.0), 1e-3);
    }
}

// The numbers of a model for an image of 200 x 120 cells, with 10 x 6 residuals. Gain and trend are still 0.
std::vector<double> numbersOfModel(size_t bands) {
    std::vector<double> c(bands * ColorModel::numbers);
    c[ColorModel::trend] = 3;
    c[ColorModel::cellWidth] = c[ColorModel::cellHeight] = 2;
    c[ColorModel::columns] = 200;
    c[ColorModel::rows] = 120;
    c[ColorModel::spacing] = 20;
    c[ColorModel::residualColumns] = 10;
    c[ColorModel::residualRows] = 6;
    c[ColorModel::left] = 1000;
    c[ColorModel::top] = 2000;
    return c;
}

// A local surface, or a model with a trend, with a target that rises to the right and downwards.
Correction sloping(bool isModel) {
    Correction correction = alongSurface(false);
    auto target = std::make_shared<TargetColors>(*correction.target);
    target->surface.type = 2;
    target->surface.terms = 3;
    target->surface.means = {60, 0.2, -0.01, 60, 0.2, -0.01};
    correction.target = target;
    if (!isModel) return correction;
    std::vector<double> c = numbersOfModel(2);
    c[16] = 5;
    c[17] = 0.2;
    c[18] = 0.1;
    std::vector<double> rest;
    for (int i = 0; i < 60; ++i) rest.push_back(i % 10 + i / 10);
    correction.localSurface.reset();
    correction.model.emplace(ColorModel{c, rest, utm33});
    return correction;
}
double shown(const Correction& correction, const GridGeometry& cells, const SpatialReference& reference, int32_t x,
             int32_t y) {
    const OwnedPlane own(cells.columns, cells.rows, PT_F64);
    own.plane().mask.setAll();
    std::ranges::fill(std::span(own.plane().as<double>().pixels, own.plane().size()), 90.0);
    correction.apply(1, cells, reference, {{own.plane()}});
    return at(own.plane(), x, y);
}

// A pixel gets the same value, to the last bit, in every window that contains it, even far from the map's origin.
TEST(Correction, IsTheSameInAllWindows) {
    constexpr double size = 0.37, left = 500000.1, top = 5499999.7;
    const auto window = [&](int32_t x, int32_t columns) {
        return GridGeometry{left + x * size, top - 5 * size, size, size, columns, 1};
    };
    const MapCells all(window(0, 900));
    for (int32_t x = 0; x < 900; x += 13) {
        const Coord whole = all.centreOf(x, 0), part = MapCells(window(x, 1)).centreOf(0, 0);
        ASSERT_TRUE(whole.x == part.x && whole.y == part.y) << x;
        for (const Correction& correction : {alongSurface(false), alongSurface(true), sloping(false), sloping(true)})
            ASSERT_EQ(shown(correction, window(0, 900), utm33, x, 0), shown(correction, window(x, 1), utm33, 0, 0));
    }
}

// The same holds for mosaics in another spatial reference.
TEST(Correction, IsTheSameInAllReferences) {
    const SpatialReference utm32 = SpatialReference::fromCode(32632);
    const Projection way(utm32, utm33);
    for (const Correction& correction : {alongSurface(false), alongSurface(true), sloping(false), sloping(true)})
        for (const double size : {0.5, 6.0}) {
            const Coord corner = way.apply({1010, 1990}, TransformReverse);
            const GridGeometry cells{corner.x, corner.y, size, size, 60, 3};
            for (int32_t x = 0; x < 60; x += 7) {
                const Coord place = way.apply(cells.centreOf(x, 1));
                const GridGeometry one{place.x - 1, place.y + 1, 2, 2, 1, 1};
                EXPECT_NEAR(shown(correction, cells, utm32, x, 1), shown(correction, one, utm33, 0, 0), 0.5)
                    << size << " " << x;
            }
        }
}

// Bright clouds and NoData at either end of the range stay, and no valid pixel becomes NoData.
TEST(Correction, KeepsToItsRange) {
    for (const rstPixelType type : {PT_U8, PT_S8, PT_U16, PT_S16, PT_U32, PT_S32, PT_F32, PT_F64})
        for (const std::optional<double> noData : {std::optional<double>(), {0}, {255}, {97}, {127}})
            for (const bool isLinear : {false, true}) {
                Correction correction = alongSurface(isLinear);
                correction.noData = {noData, noData};
                correction.localSurface->means.assign(120, 254.9);
                for (const double value : {0, 11, 60, 127}) {
                    const OwnedPlane made = corrected(correction, 1, {0, 0, 200, 120}, 4, value, type);
                    for (int32_t x = 0; x < 50; ++x) {
                        const double now = at(made.plane(), x, 3);
                        EXPECT_TRUE(now >= 0 && now <= 255) << type << " " << now;
                        if (noData) {
                            ASSERT_NE(now, *noData) << type;
                        }
                        EXPECT_TRUE(isLinear || value < 11 || now > 1) << type << ": " << value << " became black";
                    }
                }
            }
}

TEST(Correction, FollowsAModel) {
    Correction correction;
    correction.target = std::make_shared<TargetColors>(TargetColors{.surface = {}, .range = {0, 255}});
    std::vector<double> c = numbersOfModel(1);
    // twice the value plus 10
    c[1] = 1;
    c[2] = 2;
    c[3] = 10;
    // From that the trend is subtracted: 5, and half a level for each cell to the right of the middle.
    c[16] = 5;
    c[17] = 0.5;
    correction.model.emplace(ColorModel{c, std::vector<double>(60, 3), utm33});
    const OwnedPlane made = corrected(correction, 1, {80, 0, 60, 10}, 1, 50);
    for (int32_t x = 0; x < 60; ++x) EXPECT_EQ(at(made.plane(), x, 2), std::floor(110 - 5 - 0.5 * (x - 20) - 3)) << x;

    // Centres of coarse pixels lie between two cells. The block's position must not decide which one is used.
    ColorModel fine = *correction.model;
    fine.coefficients[4] = fine.coefficients[5] = 0.37;
    fine.coefficients[17] = 3;
    const auto shownFrom = [&](int32_t first) {
        OwnedPlane owned(100 - first, 8, PT_U8);
        std::fill_n(owned.plane().as<uint8_t>().pixels, owned.plane().size(), 50);
        owned.plane().mask.fill(0, owned.plane().size(), true);
        fine.apply(0, {1000 + first * 0.74, 2000, 0.74, 0.74, 100 - first, 8}, utm33, owned.plane(), {0, 255}, {});
        return owned;
    };
    const OwnedPlane all = shownFrom(0);
    for (int32_t first = 1; first < 100; ++first)
        for (int32_t x = 0; x < 100 - first; ++x)
            ASSERT_EQ(at(shownFrom(first).plane(), x, 0), at(all.plane(), first + x, 0)) << first << " " << x;

    // A damaged record whose grid size is not-a-number is treated as one without residuals.
    c[10] = NAN;
    c[11] = 1;
    correction.model->coefficients.insert(correction.model->coefficients.end(), c.begin(), c.end());
    EXPECT_EQ(at(corrected(correction, 2, {80, 0, 60, 10}, 1, 50).plane(), 20, 2), at(made.plane(), 20, 2) + 3);
}

}  // namespace vexa
