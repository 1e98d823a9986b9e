// Images of one scene in differing light, which lie over each other at their edges, become one picture.
#include <vexa/color_correction.h>
#include <vexa/events.h>
#include <vexa/mosaic.h>

#include "color/correction_table.h"
#include "command/run_commands.h"
#include "mosaic/test_mosaic.h"
#include "platform/com/object.h"
#include "platform/core/containers.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/owned_plane.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>

namespace vexa {
namespace {

class BalanceTest : public MosaicRaster {
protected:
    static constexpr int side = 80, step = 50, across = 5, images = across * 4;

    void photograph(bool isWide) {
        std::mt19937 random(7);
        const auto between = [&](double low, double high) {
            return std::uniform_real_distribution<double>(low, high)(random);
        };
        std::vector<std::string> files;
        for (int i = 0; i < images; ++i) {
            const int left = i % across * step, top = i / across * step;
            const std::string name = "i" + std::to_string(i) + ".tif";
            image(name, left, top, side, side, 0, isWide ? GDT_UInt16 : GDT_Byte);
            files.push_back(path(name));
            const double gain = between(0.75, 1.25), offset = between(-8, 8), tilt = between(-0.2, 0.2);
            std::vector<uint16_t>& own = pixels.emplace_back();
            for (int y = 0; y < side; ++y)
                for (int x = 0; x < side; ++x) {
                    const double scene = 100 + 25 * std::sin((left + x) / 200.0) + 20 * std::cos((top + y) / 150.0) +
                                         ((left + x) * 7 + (top + y) * 13) % 5;
                    const double seen = scene * gain * (1 + tilt * (x - side / 2) / side) + offset;
                    own.push_back(static_cast<uint16_t>(std::lround(seen * (isWide ? 16 : 1))));
                }
            const DatasetHandle file(GDALDataset::Open(files.back().c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE));
            ASSERT_EQ(file->GetRasterBand(1)->RasterIO(GF_Write, 0, 0, side, side, own.data(), side, side, GDT_UInt16,
                                                       0, 0, nullptr),
                      CE_None);
        }
        for (const std::string& file : files) {
            Ref<IRasterBand> band;
            check(open(file.substr(file.rfind('/') + 1).c_str()).query<IRasterBandCollection>()->Item(0, band.out()));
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
    HRESULT balance(ColorBalanceMethod method, int32_t threads = 4, ColorSurfaceType surface = GridSurface) {
        const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
        check(correction->put_BalanceMethod(method));
        check(correction->put_SurfaceType(surface));
        check(correction->put_ThreadCount(threads));
        return correction->PrepareMosaicDataset(nullptr, nullptr, city.get());
    }
    std::vector<std::vector<uint16_t>> corrected() const {
        const MosaicStore store = MosaicStore::open(path("City.qmd"));
        StoredCorrections corrections(path("City.qmd"), store.colorCorrection().value().name());
        std::vector<std::vector<uint16_t>> all;
        for (int i = 0; i < images; ++i) {
            const OwnedPlane own(side, side, PT_U16);
            const auto view = own.plane().as<uint16_t>();
            std::ranges::copy(pixels[static_cast<size_t>(i)], view.pixels);
            view.valid.setAll();
            corrections.of(i + 1)->apply(
                1, {left + i % across * step * cell, top - i / across * step * cell, cell, cell, side, side}, utm33,
                {&own.plane(), 1});
            all.emplace_back(view.pixels, view.pixels + side * side);
        }
        return all;
    }
    // How far neighbours are from each other where both show the same ground.
    static double difference(const std::vector<std::vector<uint16_t>>& all) {
        double sum = 0, count = 0;
        for (int i = 0; i < images; ++i)
            for (const auto& [x, y] : {std::pair(1, 0), {0, 1}}) {
                if (i % across + x >= across || i / across + y >= images / across) continue;
                const auto& one = all[static_cast<size_t>(i)];
                const auto& other = all[static_cast<size_t>(i + x + across * y)];
                for (int row = y * step; row < side; ++row)
                    for (int column = x * step; column < side; ++column, ++count)
                        sum += std::abs(one[static_cast<size_t>(row * side + column)] -
                                        other[static_cast<size_t>((row - y * step) * side + column - x * step)]);
            }
        return sum / count;
    }
    std::vector<std::vector<Value>> stored() const {
        std::vector<std::vector<Value>> all;
        Cursor rows =
            MosaicStore::open(path("City.qmd")).colorCorrection().value().search({.orderBy = "ASSOCOBJECTID"});
        for (Row row; rows.next(row);) all.push_back(row.values);
        return all;
    }

    const SpatialReference utm33 = SpatialReference::fromCode(32633);
    std::vector<std::vector<uint16_t>> pixels;
    Ref<IMosaicDataset> city;
};

class StopsHalfway final : public Object<StopsHalfway, IRasterStatusEvent> {
public:
    HRESULT Start(int32_t, int32_t last) override { return last_ = last, S_OK; }
    HRESULT Step(int32_t position) override { return 2 * position >= last_ ? S_FALSE : S_OK; }
    HRESULT Stop() override { return S_OK; }

private:
    int32_t last_ = 0;
};

}  // namespace

TEST_F(BalanceTest, LightBecomesEvenAroundEachPlace) {
    for (const bool isWide : {false, true}) {
        if (isWide) TearDown(), SetUp(), pixels.clear();
        photograph(isWide);
        for (const ColorSurfaceType surface : {ConstantSurface, GridSurface, FirstOrderSurface, ThirdOrderSurface}) {
            ASSERT_EQ(balance(BalanceLocally, 4, surface), S_OK);
            const auto all = corrected();
            EXPECT_LT(difference(all), difference(pixels) / 5) << isWide << " " << surface;
            for (const auto& image : all)
                EXPECT_EQ(std::ranges::count_if(image, [&](int value) { return value < 2 || value == 255; }), 0);
        }
    }
}

TEST_F(BalanceTest, TheTableIsWholeAndTheSameOnAnyNumberOfThreads) {
    photograph(false);
    ASSERT_EQ(balance(BalanceLocally, 1), S_OK);
    const auto first = stored();
    ASSERT_EQ(first.size(), images + 1U);
    ASSERT_EQ(balance(BalanceLocally, 8), S_OK);
    EXPECT_TRUE(stored() == first);

    const Ref<IRasterStatusEvent> listener(vexa::make<StopsHalfway>());
    Ref<IConnectionPoint> point;
    uint32_t cookie = 0;
    check(create<IConnectionPointContainer>(classes::RasterStatus)
              ->FindConnectionPoint(IRasterStatusEvent::iid, point.out()));
    check(point->Advise(listener.get(), &cookie));
    EXPECT_EQ(balance(BalanceLocally, 8, ConstantSurface), E_CANCELLED);
    check(point->Unadvise(cookie));
    EXPECT_TRUE(stored() == first);
}

TEST_F(BalanceTest, NewImagesJoinThoseThatAreCorrected) {
    photograph(false);
    ASSERT_EQ(balance(BalanceLocally), S_OK);
    const auto first = stored();
    MosaicStore::open(path("City.qmd")).colorCorrection()->remove({.where = "ASSOCOBJECTID = 3"});
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    check(correction->put_BalanceMethod(BalanceLocally));
    check(correction->put_Incremental(VARIANT_TRUE));
    ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
    EXPECT_TRUE(stored() == first);
}

TEST_F(BalanceTest, APictureMayTellTheColorsAndAMaskWhatCounts) {
    photograph(false);
    const Ref<IRaster> model = image("model.tif", 1000, 1000, 20, 20, 180);
    image("mask.tif", 0, 0, side, side, 0);
    DatasetHandle(GDALDataset::Open(path("mask.tif").c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE))
        ->GetRasterBand(1)
        ->SetNoDataValue(0);
    const Ref<IRaster> mask = full(open("mask.tif"));
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    check(correction->put_BalanceMethod(BalanceLocally));
    check(correction->putref_SourceMask(nullptr, mask.get()));
    ASSERT_EQ(correction->PrepareMosaicDataset(model.get(), nullptr, city.get()), S_OK);
    const CorrectionTable rows(MosaicStore::open(path("City.qmd")).colorCorrection().value());
    const auto isFlat = [&](int64_t id) {
        const std::vector<double> means = rows.ofImage(id)->planes->means;
        return std::ranges::all_of(means.begin(), means.begin() + means.size() / 2,
                                   [&](double mean) { return mean == means[0]; });
    };
    EXPECT_TRUE(isFlat(1));
    EXPECT_FALSE(isFlat(20));
    const auto all = corrected();
    EXPECT_NEAR(std::accumulate(all[19].begin(), all[19].end(), 0.0) / (side * side), 180, 3);
}

// Somebody else's workers measure what the correction itself would.
TEST_F(BalanceTest, CommandsMeasureSingleImages) {
    photograph(false);
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    check(correction->put_BalanceMethod(BalanceLocally));
    ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
    const auto settings = create<IColorCorrectionParameters>(classes::ColorCorrectionParameters);
    check(settings->put_CCNuBands(1));
    check(settings->put_PixelType(PT_U8));
    check(settings->put_CCNormalCellSize(cell));
    check(settings->putref_SpatialReference(newReference(utm33).get()));
    const Ref<IPropertySet> pattern = newPropertySet();
    setProperty(pattern.get(), "CCParameters", Variant(settings));
    Ref<IFeatureClass> catalog;
    Ref<ICursor> images;
    check(city->get_Catalog(catalog.out()));
    check(catalog->Search(nullptr, images.out()));
    const auto commands = create<IColorCorrectionCommands>(classes::ColorCorrectionCommands);
    check(commands->Init(Bstr("colorcorrection"), pattern.get(), images.get()));
    check(commands->putref_ColorCorrection(correction.get()));
    const CorrectionTable rows(MosaicStore::open(path("City.qmd")).colorCorrection().value());
    int32_t count = 0;
    runCommands(commands.get(), {.workers = 4}, [&](CommandResult& result) {
        const auto seen = result.value.object<IColorCorrectionParameters>();
        Bstr trouble;
        Ref<IDoubleArray> means;
        check(seen->get_CCErrorMsg(trouble.out()));
        ASSERT_EQ(trouble.str(), "");
        check(seen->get_CCLocalMeans(means.out()));
        std::vector<double> known = rows.ofImage(++count)->planes->means;
        known.resize(known.size() / 2);
        EXPECT_EQ(valuesOf(means.get()), known);
    });
    EXPECT_EQ(count, BalanceTest::images);
}

// Each image alone, wherever its pixels lie.
TEST_F(BalanceTest, LevelsFollowTheWholeMosaic) {
    photograph(false);
    std::vector<uint16_t> whole;
    for (const auto& image : pixels) whole.insert(whole.end(), image.begin(), image.end());
    std::ranges::sort(whole);
    ASSERT_EQ(balance(BalanceHistograms), S_OK);
    const auto matched = corrected();
    for (size_t i = 0; i < matched.size(); ++i)
        for (size_t pixel = 0; pixel < matched[i].size(); pixel += 97) {
            const auto below = std::ranges::count_if(pixels[i], [&](int value) { return value <= pixels[i][pixel]; });
            ASSERT_NEAR(matched[i][pixel], whole[static_cast<size_t>(below) * images - 1], 1);
        }
    ASSERT_EQ(balance(BalanceDeviations), S_OK);
    const auto all = corrected();
    for (size_t i = 0; i < all.size(); ++i) {
        double mean = 0, squares = 0;
        for (const double value : pixels[i]) mean += value / (side * side), squares += value * value / (side * side);
        const double deviation = std::sqrt(squares - mean * mean);
        const auto [least, most] = std::ranges::minmax(pixels[i]);
        const double low = std::max<double>(least, mean - 2 * deviation),
                     high = std::min<double>(most, mean + 2 * deviation);
        for (size_t pixel = 0; pixel < all[i].size(); pixel += 97)
            ASSERT_NEAR(all[i][pixel], std::clamp(1 + (pixels[i][pixel] - low) * 254 / (high - low), 1.0, 255.0), 1);
    }
}

}  // namespace vexa
