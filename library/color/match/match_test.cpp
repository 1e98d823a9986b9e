// Photos of one scene by cameras that see light differently come to look as one of them does, however far from it they lie.
#include <vexa/color_correction.h>
#include <vexa/mosaic.h>

#include "color/correction_table.h"
#include "mosaic/test_mosaic.h"
#include "platform/core/containers.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/owned_plane.h"

#include <algorithm>
#include <cmath>
#include <random>

namespace vexa {
namespace {

struct Place {
    int x, y;
};

class MatchTest : public MosaicRaster {
protected:
    static constexpr int side = 90, step = 60;

    void photograph(const std::vector<Place>& at, bool isWide = false) {
        places = at, pixels.clear();
        std::mt19937 random(11);
        const auto between = [&](double low, double high) {
            return std::uniform_real_distribution<double>(low, high)(random);
        };
        std::vector<std::string> files;
        for (const auto& [left, top] : places) {
            const std::string name = "m" + std::to_string(pixels.size()) + ".tif";
            image(name, left, top, side, side, 0, isWide ? GDT_UInt16 : GDT_Byte);
            files.push_back(path(name));
            const double gain = between(0.8, 1.15), offset = between(-12, 12), gamma = between(0.8, 1.25);
            std::vector<uint16_t>& own = pixels.emplace_back();
            for (int y = top; y < top + side; ++y)
                for (int x = left; x < left + side; ++x) {
                    const double scene =
                        115 + 45 * std::sin(x / 9.0) * std::cos(y / 11.0) + 25 * std::sin((x + y) / 31.0);
                    const double seen = 255 * std::pow(scene / 255, gamma) * gain + offset;
                    own.push_back(static_cast<uint16_t>(std::lround(std::clamp(seen, 1.0, 254.0) * (isWide ? 16 : 1))));
                }
            const DatasetHandle file(GDALDataset::Open(files.back().c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE));
            ASSERT_EQ(file->GetRasterBand(1)->RasterIO(GF_Write, 0, 0, side, side, own.data(), side, side, GDT_UInt16,
                                                       0, 0, nullptr),
                      CE_None);
        }
        for (size_t i = 0; i < files.size(); ++i) {
            Ref<IRasterBand> band;
            check(open(("m" + std::to_string(i) + ".tif").c_str()).query<IRasterBandCollection>()->Item(0, band.out()));
            check(band->ComputeStatsAndHist());
        }
        city = create<IMosaicDataset>(classes::MosaicDataset);
        check(city.query<IMosaicDatasetEdit>()->Create(Bstr(path("City.qmd")), newReference(utm33).get()));
        check(city.query<IMosaicDatasetEdit>()->AddItems(newStringArray(files).get(), nullptr, nullptr, nullptr));
    }
    void TearDown() override {
        city = nullptr;
        MosaicRaster::TearDown();
    }
    HRESULT match(ColorMatchingMethod method, int32_t threads = 4, ColorPreStretch stretch = NoPreStretch) {
        const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
        check(correction->put_ColorMatchingMethod(method));
        check(correction->put_PreStretch(stretch));
        check(correction->put_ThreadCount(threads));
        check(correction->put_TargetRasterOID(1));
        const HRESULT done = correction->PrepareMosaicDataset(nullptr, nullptr, city.get());
        Bstr text;
        check(correction->get_Message(text.out()));
        message = text.str();
        return done;
    }
    std::vector<std::vector<uint16_t>> corrected() const {
        const MosaicStore store = MosaicStore::open(path("City.qmd"));
        StoredCorrections corrections(path("City.qmd"), store.colorCorrection().value().name());
        std::vector<std::vector<uint16_t>> all;
        for (size_t i = 0; i < places.size(); ++i) {
            const OwnedPlane own(side, side, PT_U16);
            const auto view = own.plane().as<uint16_t>();
            std::ranges::copy(pixels[i], view.pixels);
            view.valid.setAll();
            corrections.of(static_cast<int64_t>(i) + 1)
                ->apply(1, {left + places[i].x * cell, top - places[i].y * cell, cell, cell, side, side}, utm33,
                        {&own.plane(), 1});
            all.emplace_back(view.pixels, view.pixels + side * side);
        }
        return all;
    }
    // How far two images are from each other where both show the same ground.
    double difference(const std::vector<std::vector<uint16_t>>& all, size_t one, size_t other) const {
        const int x = places[other].x - places[one].x, y = places[other].y - places[one].y;
        double sum = 0, count = 0;
        for (int row = std::max(y, 0); row < std::min(side, side + y); ++row)
            for (int column = std::max(x, 0); column < std::min(side, side + x); ++column, ++count)
                sum += std::abs(all[one][static_cast<size_t>(row * side + column)] -
                                all[other][static_cast<size_t>((row - y) * side + column - x)]);
        return sum / count;
    }

    const SpatialReference utm33 = SpatialReference::fromCode(32633);
    std::vector<Place> places;
    std::vector<std::vector<uint16_t>> pixels;
    Ref<IMosaicDataset> city;
    std::string message;
};

}  // namespace

TEST_F(MatchTest, ColorsReachTheFarthestImage) {
    const std::vector<Place> chain{{0, 0},        {step, 0},     {2 * step, 0}, {3 * step, 0},
                                   {4 * step, 0}, {5 * step, 0}, {6 * step, 0}, {7 * step, 0}};
    const std::vector<Place> ring{
        {0, 0},           {step, 0},     {2 * step, 0}, {2 * step, step}, {2 * step, 2 * step},
        {step, 2 * step}, {0, 2 * step}, {0, step}};
    for (const bool isWide : {false, true})
        for (const auto& at : {chain, ring}) {
            TearDown(), SetUp();
            photograph(at, isWide);
            for (const ColorMatchingMethod method : {MatchDeviations, MatchHistograms, MatchLevels}) {
                ASSERT_EQ(match(method), S_OK) << message;
                const auto all = corrected();
                EXPECT_EQ(all[0], pixels[0]);
                double before = 0, after = 0;
                for (size_t i = 3; i + 1 < at.size(); ++i)
                    before += difference(pixels, i, i + 1), after += difference(all, i, i + 1);
                EXPECT_LT(after, before / 5) << isWide << " " << method;
            }
        }
}

TEST_F(MatchTest, ColorsMeetInTheMiddleOrComeToOneImage) {
    photograph({{0, 0}, {step, 0}, {0, step}, {step, step}, {2 * step, step}});
    for (const auto& [reference, surface] : {std::pair(-1, GridSurface), {1, GridSurface}, {-1, ThirdOrderSurface}}) {
        const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
        check(correction->put_BalanceMethod(BalanceAtPoints));
        check(correction->put_SurfaceType(surface));
        check(correction->put_MatchingReferenceOID(reference));
        ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
        const auto all = corrected();
        double before = 0, after = 0;
        for (const auto& [one, other] : {std::pair(0, 1), {0, 2}, {1, 3}, {2, 3}, {3, 4}})
            before += difference(pixels, one, other), after += difference(all, one, other);
        EXPECT_LT(after, before / 5) << reference << " " << surface;
        EXPECT_EQ(all[0] == pixels[0], reference == 1);
    }
}

// Levels that were stretched first are matched as they look then, by one map for both.
TEST_F(MatchTest, TheTableIsTheSameOnAnyNumberOfThreadsAndStaysWhenNothingFits) {
    photograph({{0, 0}, {step, 0}, {0, step}, {step, step}, {2 * step, step}});
    ASSERT_EQ(match(MatchHistograms, 1, StretchByDeviation), S_OK);
    const auto first = corrected();
    for (size_t i = 1; i < places.size(); ++i) EXPECT_LT(difference(first, i - 1, i), 2) << i;
    EXPECT_NE(first[0], pixels[0]);
    ASSERT_EQ(match(MatchHistograms, 8, StretchByDeviation), S_OK);
    EXPECT_EQ(corrected(), first);

    image("far.tif", 1000, 1000, side, side, 90);
    Ref<IRasterBand> band;
    check(open("far.tif").query<IRasterBandCollection>()->Item(0, band.out()));
    check(band->ComputeStatsAndHist());
    check(city.query<IMosaicDatasetEdit>()->AddItems(newStringArray(std::vector{path("far.tif")}).get(), nullptr,
                                                     nullptr, nullptr));
    EXPECT_EQ(match(MatchHistograms), S_FALSE);
    EXPECT_NE(message.find("Not all of the raster datasets overlap"), std::string::npos) << message;
    EXPECT_EQ(corrected(), first);
}

}  // namespace vexa
