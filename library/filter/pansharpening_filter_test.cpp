/*
 * Tests how a filter blends a panchromatic raster into the colour bands of a pixel block, in
 * place. Band plays the rasters that the filter reads and records the grid, pixel type and
 * position asked of it. Sharpener holds one filter through three interfaces and runs the steps in
 * the order they need: PrepareRaster for the grid, PrepareBlock for the place, then Filter for the
 * block. The tests use short rows of pixels, some marked as NoData, and compare the results, the
 * return codes and what Band recorded.
 */
#include "filter/pansharpening.h"
#include "filter/test_block.h"

#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/com/variant.h"
#include "platform/core/test_persisted.h"
#include "platform/geometry/objects.h"

namespace vexa {
namespace {

// A raster whose blocks all have the same pixels. It remembers its settings.
class Band final : public Object<Band, IRaster, IRasterProps> {
public:
    static constexpr Guid clsid{"5C0DE5A1-0000-4000-8000-000000000013"};
    static constexpr auto className = "Band";
    static Ref<Band> of(Pixels pixels, Variant noData = {}) {
        const Ref<Band> made = make<Band>();
        made->pixels = std::move(pixels);
        made->noData = std::move(noData);
        return made;
    }
    Pixels pixels;
    Variant noData;
    int32_t width = 0, height = 0;
    rstPixelType type = PT_U8;
    Box2 extent;
    rstResamplingTypes resampling = ResampleNearest;
    HRESULT answer_ = S_OK;  // the result of setting the grid
    // Starts as 0, 0, so a read at any other position can be told from no read at all.
    std::pair<double, double> readAt;

    // Plane 0 gets the same pixels whatever the position is. The position is only kept for the
    // test to check.
    HRESULT Read(IPnt* topLeft, IPixelBlock* block) override {
        readAt = coordsOf(topLeft);
        write(block, 0, pixels);
        return S_OK;
    }
    // The block has one band of the current type, so a type set earlier through put_PixelType
    // shows in it.
    HRESULT CreatePixelBlock(IPnt* size, IPixelBlock** block) override {
        const auto [columns, rows] = coordsOf(size);
        return give(block, newPixelBlock({1, static_cast<int32_t>(columns), static_cast<int32_t>(rows), type}));
    }
    HRESULT CreateCursor(IRasterCursor**) override { return E_NOTIMPL; }
    HRESULT get_ResampleMethod(rstResamplingTypes* method) override { return give(method, resampling); }
    HRESULT put_ResampleMethod(rstResamplingTypes method) override { return resampling = method, S_OK; }
    HRESULT get_Width(int32_t* value) override { return give(value, width); }
    HRESULT put_Width(int32_t value) override { return width = value, S_OK; }
    HRESULT get_Height(int32_t* value) override { return give(value, height); }
    HRESULT put_Height(int32_t value) override { return height = value, S_OK; }
    HRESULT get_PixelType(rstPixelType* value) override { return give(value, type); }
    HRESULT put_PixelType(rstPixelType value) override { return type = value, S_OK; }
    HRESULT get_MapModel(IUnknown**) override { return E_NOTIMPL; }
    HRESULT put_MapModel(IUnknown*) override { return E_NOTIMPL; }
    // Detaches a copy, so the caller owns what it gets and noData stays intact for the next call.
    HRESULT get_NoDataValue(VARIANT* value) override { return *value = Variant(noData).detach(), S_OK; }
    HRESULT put_NoDataValue(VARIANT) override { return E_NOTIMPL; }
    HRESULT MeanCellSize(IPnt**) override { return E_NOTIMPL; }
    HRESULT get_IsInteger(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        return give(reference, Ref<ISpatialReference>());
    }
    HRESULT put_SpatialReference(ISpatialReference*) override { return S_OK; }
    HRESULT get_Extent(IEnvelope** out) override { return give(out, newEnvelope(extent)); }
    // Stores the extent even if answer_ is a failure, so a test can make the setting of the grid
    // fail at this step.
    HRESULT put_Extent(IEnvelope* value) override { return extent = boxOf(value), answer_; }
};

// Members are initialised in the order of declaration, so filter must stay first: the other two
// are queried from it.
struct Sharpener {
    Ref<IPansharpeningFilter2> filter = create<IPansharpeningFilter2>(classes::PansharpeningFilter);
    Ref<IPixelFilter2> reader = filter.query<IPixelFilter2>();
    Ref<IPixelFilter> pixels = filter.query<IPixelFilter>();

    // Two columns with cells of 5 by 5 give the extent 0, 0, 10, 5. The result of PrepareRaster is
    // returned instead of checked, because some tests expect it to fail.
    HRESULT prepare(int32_t columns, double cellWidth = 1, double cellHeight = 1) {
        const HRESULT result =
            reader->PrepareRaster(columns, 1, newEnvelope({0, 0, columns * cellWidth, cellHeight}).get());
        // PrepareBlock has to succeed even after PrepareRaster has failed.
        check(reader->PrepareBlock(newPnt(3, 4).get(), columns, 1));
        return result;
    }
    // The first plane sets the width, so all planes need the same length. They are read back after
    // a failure too, which lets a test show what a refused block holds.
    std::vector<Pixels> sharpened(rstPixelType type, const std::vector<Pixels>& planes, HRESULT answer = S_OK) {
        const Ref<IPixelBlock> block = newBlock(type, static_cast<int32_t>(planes[0].size()), planes);
        EXPECT_EQ(pixels->Filter(block.get()), answer);
        std::vector<Pixels> results;
        for (size_t i = 0; i < planes.size(); ++i) results.push_back(pixelsOf(block.get(), static_cast<int32_t>(i)));
        return results;
    }
};

TEST(Pansharpening, GivesTheSameInAllPixelTypesAndForOnePixel) {
    // Expected results for bands of 50, 60, 70 and 80 under a panchromatic value of 100, with
    // infrared as the fourth band and without it. SharpenMean is the simplest: (50 + 100) / 2 =
    // 75, whether or not there is infrared.
    const struct {
        int32_t method;
        std::vector<double> with, without;
    } cases[] = {{SharpenHSV, {42, 51, 60, 89}, {53, 64, 75}},
                 {SharpenBrovey, {17, 21, 24, 28}, {22, 27, 31}},
                 {SharpenDifference, {79, 89, 99, 109}, {94, 104, 114}},
                 {SharpenMean, {75, 80, 85, 90}, {75, 80, 85}}};
    for (const auto& [method, with, without] : cases) {
        for (const rstPixelType type : {PT_U8, PT_U16, PT_S16, PT_U32, PT_S32}) {
            Sharpener setup;
            check(setup.filter->put_SharpeningMethod(method));
            const Ref<Band> pan = Band::of(Pixels(9, 100));
            check(setup.filter->putref_PanchromaticRaster(pan.get()));
            EXPECT_EQ(setup.prepare(9), S_OK);
            std::vector<Pixels> bands = {Pixels(9, 50), Pixels(9, 60), Pixels(9, 70), Pixels(9, 80), Pixels(9, 1)};
            // NoData in infrared alone must make this pixel NoData in the three colours as well,
            // with their stored values unchanged.
            bands[3][4] = no(80);
            // HSV uses the ratio to the greatest value, so that the scale matters only where results are cut off.
            const auto results = setup.sharpened(type, bands);
            for (size_t i = 0; i < 4; ++i) {
                // PT_U8 must match exactly, while the other types may differ by 1.
                EXPECT_NEAR(results[i][0].value, with[i], type == PT_U8 ? 0 : 1) << method << " " << type;
                EXPECT_EQ(results[i][4], no(bands[i][4].value));
            }
            // A fifth band takes no part: it keeps its values, and its pixel 4 stays valid.
            EXPECT_EQ(results[4], bands[4]);
            bands.resize(3);
            const auto colours = setup.sharpened(type, bands);
            for (size_t i = 0; i < 3; ++i)
                EXPECT_NEAR(colours[i][8].value, without[i], type == PT_U8 ? 0 : 1) << method << " " << type;
        }
        Sharpener alone;
        check(alone.filter->put_SharpeningMethod(method));
        double red = 50, green = 60, blue = 70, infrared = 80;
        // This call needs neither a raster nor a preparation. Its results are doubles, so the
        // whole numbers of the table are matched loosely: 75 accepts 74.5 to 76.5.
        EXPECT_EQ(alone.filter->SharpenPixel(100, &red, &green, &blue, &infrared), S_OK);
        for (const auto& [value, expected] :
             {std::pair(red, with[0]), {green, with[1]}, {blue, with[2]}, {infrared, with[3]}})
            EXPECT_NEAR(value, expected + 0.5, 1) << method;
    }
    Sharpener setup;
    double red = 50, green = 60, blue = 70;
    check(setup.filter->put_SharpeningMethod(SharpenMean));
    EXPECT_EQ(setup.filter->SharpenPixel(100, &red, &green, &blue, nullptr), S_OK);
    EXPECT_EQ((std::vector{red, green, blue}), (std::vector<double>{75, 80, 85}));
    // The setter accepts an unknown method. Only its use is refused.
    check(setup.filter->put_SharpeningMethod(4));
    EXPECT_EQ(setup.filter->SharpenPixel(100, &red, &green, &blue, nullptr), E_NOTIMPL);
}

// The first six colours cover each order of the three channels. The next two have a tie for the
// greatest or the least value, and grey has no hue at all, where a division by the spread of the
// channels would fail.
TEST(Pansharpening, FindsEveryHue) {
    // Half the brightness with the same hue: all colours are halved.
    const double colours[][3] = {{200, 100, 0}, {100, 200, 0}, {0, 200, 100}, {0, 100, 200}, {100, 0, 200},
                                 {200, 0, 100}, {200, 200, 0}, {80, 80, 200}, {90, 90, 90}};
    for (const auto& colour : colours) {
        // The greatest channel counts as the brightness. For 200, 100, 0 the panchromatic value is
        // 100, and the result must be 100, 50, 0.
        double r = colour[0], g = colour[1], b = colour[2], pan = std::max({r, g, b}) / 2;
        sharpenPixel(SharpenHSV, {0.3, 0.3, 0.4, 0}, {0, 255, 255}, {&r, &g, &b, nullptr, &pan});
        EXPECT_NEAR(r, colour[0] / 2, 1e-9);
        EXPECT_NEAR(g, colour[1] / 2, 1e-9);
        EXPECT_NEAR(b, colour[2] / 2, 1e-9);
    }
}

// A computed result must not equal the NoData value of the panchromatic raster, or a valid pixel
// would turn into NoData. At the ends of the PT_U8 range it moves inwards by one: 0 becomes 1 and
// 255 becomes 254. NoData values inside the range, such as 100, or outside it, such as -9999,
// leave the ends alone.
TEST(PansharpeningFilter, KeepsClearOfNoData) {
    const struct {
        Variant noData;
        double dark, bright;
    } cases[] = {{{}, 0, 255},
                 {uint8_t{0}, 1, 255},
                 {uint8_t{255}, 0, 254},
                 {uint8_t{100}, 0, 255},
                 {int32_t{65535}, 0, 255},
                 {int16_t{-9999}, 0, 255},
                 {std::vector<uint8_t>{0, 255}, 1, 254}};
    for (const auto& [noData, dark, bright] : cases) {
        Sharpener setup;
        check(setup.filter->putref_PanchromaticRaster(Band::of({0, 255}, noData).get()));
        check(setup.prepare(2));
        const auto results = setup.sharpened(PT_U8, std::vector<Pixels>(3, {0, 200}));
        EXPECT_EQ(results[0], (Pixels{dark, bright}));
    }
}

TEST(PansharpeningFilter, FollowsTheRead) {
    Sharpener setup;
    const std::vector<Pixels> bands = {{50, 50}, {60, 60}, {70, 70}, {80, 80}};
    // Without a panchromatic raster both Filter and PrepareRaster answer E_PENDING, and the block
    // keeps its pixels.
    EXPECT_EQ(setup.sharpened(PT_U8, bands, E_PENDING), bands);
    EXPECT_EQ(setup.prepare(2), E_PENDING);
    const Ref<Band> pan = Band::of({100, no(100)}), infrared = Band::of({80, 80});
    check(setup.filter->putref_PanchromaticRaster(pan.get()));
    EXPECT_EQ(setup.sharpened(PT_U8, bands), bands);  // PrepareRaster wasn't called yet

    check(setup.filter->putref_InfraredRaster(infrared.get()));
    check(setup.filter->put_SharpeningMethod(SharpenMean));
    const Ref<Band> read = Band::of({});
    read->resampling = ResampleCubic;
    // The resampling of the raster being read is passed on to the infrared raster.
    check(setup.filter.query<IPixelFilter3>()->Prepare(read.get()));
    EXPECT_EQ(infrared->resampling, ResampleCubic);
    EXPECT_EQ(setup.prepare(2, 5, 5), S_OK);
    EXPECT_EQ(infrared->extent, (Box2{0, 0, 10, 5}));
    EXPECT_EQ(pan->width, 2);
    // Infrared comes from its own raster, so the fourth band of the block isn't changed.
    EXPECT_EQ(setup.sharpened(PT_U16, bands),
              (std::vector<Pixels>{{75, no(50)}, {80, no(60)}, {85, no(70)}, {80, no(80)}}));
    // PrepareRaster isn't told a pixel type, so the panchromatic raster has to take that of the
    // block.
    EXPECT_EQ(pan->type, PT_U16);
    EXPECT_EQ(pan->readAt, std::pair(3.0, 4.0));

    // Two bands are too few to sharpen. The block is refused unchanged.
    EXPECT_EQ(setup.sharpened(PT_U8, {{1, 2}, {3, 4}}, E_INVALIDARG), (std::vector<Pixels>{{1, 2}, {3, 4}}));
    EXPECT_EQ(setup.sharpened(PT_U8, std::vector<Pixels>(3, {1, 2, 3}), E_INVALIDARG)[0],
              (Pixels{1, 2, 3}));  // larger than the prepared size
    // The type is refused, yet the second pixel has already become NoData from the panchromatic
    // raster. The values themselves are unchanged.
    EXPECT_EQ(setup.sharpened(PT_F32, bands, E_NOTIMPL)[0], (Pixels{50, no(50)}));

    check(setup.filter->put_CellSizeThreshold(10));
    // With a threshold of 10, cells of 20 by 20 switch the sharpening off without an error. Cells
    // of 20 by 5 still get it, so one long side isn't enough.
    for (const auto& [width, height, active] : {std::tuple(5.0, 5.0, true), {20.0, 20.0, false}, {20.0, 5.0, true}}) {
        EXPECT_EQ(setup.prepare(2, width, height), S_OK);
        EXPECT_EQ(setup.sharpened(PT_U8, bands)[0][0].value, active ? 75 : 50);
    }
    pan->answer_ = E_ACCESSDENIED;  // blocks of another grid must not be combined
    EXPECT_EQ(setup.prepare(2), E_ACCESSDENIED);
    // The failure of PrepareRaster is remembered: Filter repeats it and leaves the bands alone.
    EXPECT_EQ(setup.sharpened(PT_U8, bands, E_ACCESSDENIED), bands);
}

TEST(PansharpeningFilter, StoresItsWeights) {
    const Sharpener setup;
    double weights[4];
    const auto ask = [&] {
        check(setup.filter->GetWeights(&weights[0], &weights[1], &weights[2], &weights[3]));
        return std::vector(weights, weights + 4);
    };
    EXPECT_EQ(ask(), (std::vector{0.166, 0.167, 0.167, 0.5}));
    // One negative weight is refused even though the sum is positive. Four zeros are refused too,
    // as they can't be scaled to a sum of 1.
    EXPECT_EQ(setup.filter->PutWeights(-1, 1, 1, 1), E_INVALIDARG);
    EXPECT_EQ(setup.filter->PutWeights(0, 0, 0, 0), E_INVALIDARG);
    EXPECT_EQ(setup.filter->PutWeights(1, 1, 1, 1), S_OK);
    // Weights are stored as shares of their sum: 1 of 4 gives 0.25.
    EXPECT_EQ(ask(), std::vector(4, 0.25));
    checkPersisted(setup.filter);
}

}  // namespace
}  // namespace vexa
