// Balances overlapping images of one scene in differing light, and checks that they become one even picture.
#include <vexa/events.h>

#include "color/balance/mosaic_target.h"
#include "color/target_surface.h"
#include "color/test_city.h"
#include "command/new_command.h"
#include "command/run_commands.h"
#include "platform/com/object.h"
#include "platform/core/enumerator.h"
#include "platform/core/messages.h"
#include "platform/raster_core/block_planes.h"
#include "platform/tables/objects.h"

#include <numeric>

namespace vexa {
namespace {

// The 80 given to the base is the side of the square photos, in pixels. With a step of 50,
// neighbours in a row or column share a strip 30 pixels wide, and the 20 photos in 4 rows of 5
// cover 280 by 230 pixels.
class BalanceTest : public PhotographedCity {
protected:
    static constexpr int step = 50, across = 5, images = across * 4;
    BalanceTest() : PhotographedCity(80) {}

    // Scene values below `sea` are water, which has a single value in each image.
    void photograph(bool isWide = false, double sea = 0) {
        // The generator starts from the same seed at each call, so the narrow and the wide photos
        // of one test get the same sequence of gains, offsets and tilts, and a failure can be
        // repeated.
        std::mt19937 random(7);
        const auto between = [&](double low, double high) {
            return std::uniform_real_distribution<double>(low, high)(random);
        };
        std::vector<Place> at;
        // Photo 7, for example, lies at column 7 % 5 = 2 and row 7 / 5 = 1, so its corner is at
        // (100, 50). The catalog's object ids start at 1, which makes it object 8.
        for (int i = 0; i < images; ++i) at.push_back({i % across * step, i / across * step});
        // The base class has to be named, because the method of the same name here hides the one
        // that takes places and a scene.
        PhotographedCity::photograph(at, isWide, [&](const Place& place) {
            const double gain = between(0.75, 1.25), offset = between(-8, 8), tilt = between(-0.2, 0.2);
            // The returned function gets copies of what it uses, among them `side`, so it depends
            // neither on the reference `place` nor on the fixture. Its x and y are positions in
            // the whole mosaic, hence the distance to the photo's middle: with a tilt of 0.2, the
            // left edge is 10% darker and the right edge about 10% brighter.
            return [=, middle = place.x + side / 2, side = side](int x, int y) {
                const double scene = 100 + 25 * std::sin(x / 200.0) + 20 * std::cos(y / 150.0) + (x * 7 + y * 13) % 5;
                return (scene > sea ? scene * (1 + tilt * (x - middle) / side) : sea) * gain + offset;
            };
        });
    }
    // Setters must succeed, but the outcome of the run itself is returned unchecked, so that tests
    // can also expect S_FALSE or E_CANCELLED.
    HRESULT balance(ColorBalanceMethod method, int32_t threads = 4, ColorSurfaceType surface = GridSurface) {
        const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
        check(correction->put_BalanceMethod(method));
        check(correction->put_SurfaceType(surface));
        check(correction->put_ThreadCount(threads));
        return correction->PrepareMosaicDataset(nullptr, nullptr, city.get());
    }
    // A mask whose pixels are invalid in `count` columns from `first` on.
    Ref<IRaster> maskOver(int first, int count) {
        image("mask.tif", first, 0, count, side, 0);
        // The raster is filled with 0 above, so declaring 0 as its no-data value makes each of its
        // pixels invalid. The handle is a temporary that ends with this statement, before the file
        // is opened again for reading.
        DatasetHandle(GDALDataset::Open(path("mask.tif").c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE))
            ->GetRasterBand(1)
            ->SetNoDataValue(0);
        return full(open("mask.tif"));
    }
    // Opens the store anew, so it sees what a run has really written. Rows are put in the order of
    // their images, as tables filled in a different order must still compare equal. `row.id` is
    // left out of the comparison.
    std::vector<std::vector<Value>> stored() const {
        std::vector<std::vector<Value>> all;
        Cursor rows =
            MosaicStore::open(path("City.qmd")).colorCorrection().value().search({.orderBy = "ASSOCOBJECTID"});
        for (Row row; rows.readNext(row);) all.push_back(row.values);
        return all;
    }
};

// Cancels a run from its progress messages. With a last position of 20, steps up to 9 return S_OK
// and step 10 is the first to return S_FALSE.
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
        photograph(isWide);
        for (const ColorSurfaceType surface : {ConstantSurface, GridSurface, FirstOrderSurface, ThirdOrderSurface}) {
            ASSERT_EQ(balance(BalanceLocally, 4, surface), S_OK);
            const auto all = corrected();
            EXPECT_LT(difference(all), difference(pixels) / 5) << isWide << " " << surface;
            // Corrected pixels must stay off the ends of the 8-bit range. Values that pile up at
            // 0, 1 or 255 would have lost their differences, and could still make the overlaps
            // look even.
            for (const auto& image : all)
                EXPECT_EQ(std::ranges::count_if(image, [&](int value) { return value < 2 || value == 255; }), 0);
            if (surface != ConstantSurface) continue;
            const auto target = CorrectionTable(MosaicStore::open(path("City.qmd")).colorCorrection().value()).ofAll(0);
            EXPECT_EQ(std::pair(target->record->order, target->record->entries), std::pair(2, 3))
                << "other programs read a constant as a plane";
        }
    }
}

// Over 80 m, the coefficients of a third order have too few digits in map coordinates: images came out dark.
TEST(MosaicTarget, MeetsItsCellsInASmallFlight) {
    // Northings here are near 5.2 million. Their cubes reach 1.4e20, far beyond the 9e15 up to
    // which a double holds each whole number, while the area is just 80 m wide.
    const SpatialReference utm33 = SpatialReference::fromCode(32633);
    const MosaicColors mosaic{
        .reference = utm33, .tellsOpacity = {false}, .averages = {{.minimum = 1, .maximum = 255, .mean = 64}}};
    const ColorSettings settings{.surface = ThirdOrderSurface};
    const TargetGroup group{.extent = {412000, 5199920, 412080, 5200000}, .images = std::vector<size_t>(20)};
    MosaicTarget target(mosaic, {}, group, settings);
    const GridGeometry& grid = target.grid();
    // The brightness is a polynomial of second degree, which a third-order surface can follow
    // exactly. The tolerance of 0.5 below is thus for rounding, not for a shape that the surface
    // can't take.
    const auto brightness = [](int32_t column, int32_t row) { return 40.0 + column * column + 2 * row; };
    // The measures claim to touch the whole grid, so there must be one part for each cell, row by
    // row, as the loops below add them.
    ImageMeasures measures{.touchedCells = {0, 0, grid.columns, grid.rows}};
    for (int32_t row = 0; row < grid.rows; ++row)
        for (int32_t column = 0; column < grid.columns; ++column)
            measures.parts.push_back({.weight = 100, .mean = brightness(column, row)});
    target.add(measures);
    // The surface is taken from the row made for the table, not from the fitted target directly,
    // so digits lost on the way into the row count as well.
    const TargetSurface surface = targetOf(target.row(), {})->surface;
    // The cells of the grid serve as the pixels to compute, so that entry `column` of `means` can
    // be compared with the cell that was put in. Each row has to be started before its means are
    // asked for.
    TargetRows rows(surface, utm33, MapCells(grid), utm33);
    std::vector<float> means(static_cast<size_t>(grid.columns));
    for (int32_t row = 0; row < grid.rows; ++row) {
        rows.start(row);
        rows.means(0, means);
        for (int32_t column = 0; column < grid.columns; ++column)
            EXPECT_NEAR(means[static_cast<size_t>(column)], brightness(column, row), 0.5) << column << ' ' << row;
    }
}

// Forests are darker than fields by themselves. Balancing mustn't take that for a difference in light.
class LargeImagesTest : public PhotographedCity {
protected:
    LargeImagesTest() : PhotographedCity(300) {}
};
TEST_F(LargeImagesTest, TheSceneStaysAsItIs) {
    // The scene ignores the place, so the photos have no difference in light to remove. Fields
    // have the levels 60, 90, 120 and 150 plus a texture of 0 to 4: at x = 100, y = 0 the index is
    // 1 * 5 % 4 = 1, which gives 90. Photos of 300 pixels at a distance of 240 overlap by 60.
    photograph({{0, 0}, {240, 0}, {0, 240}, {240, 240}}, false, [](const Place&) {
        return [](int x, int y) { return (x / 95 * 5 + y / 75 * 3) % 4 * 30 + 60 + (x * 7 + y * 13) % 5; };
    });
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
    const Photos all = corrected();
    double changed = 0;
    for (size_t image = 0; image < all.size(); ++image)
        for (size_t i = 0; i < all[image].size(); ++i) changed += std::abs(all[image][i] - pixels[image][i]);
    // This is the mean change of a pixel over the four photos. A small change is allowed, since
    // balancing still adjusts slightly, but levelling the fields would cost far more than 4.
    EXPECT_LT(changed / (4 * side * side), 4) << "of 90 levels from the darkest field to the brightest";
}

TEST_F(BalanceTest, TheTableIsWholeAndTheSameOnAnyNumberOfThreads) {
    photograph();
    ASSERT_EQ(balance(BalanceLocally, 1), S_OK);
    const auto first = stored();
    // One row for each image and one for the target that they share.
    ASSERT_EQ(first.size(), images + 1U);
    ASSERT_EQ(balance(BalanceLocally, 8), S_OK);
    // The comparison is exact. Sums of floating-point numbers depend on their order, so adding up
    // measures as threads finish would already show here.
    EXPECT_TRUE(stored() == first);

    const Ref<IRasterStatusEvent> listener(vexa::make<StopsHalfway>());
    Ref<IConnectionPoint> point;
    uint32_t cookie = 0;
    check(create<IConnectionPointContainer>(classes::RasterStatus)
              ->FindConnectionPoint(IRasterStatusEvent::iid, point.out()));
    check(point->Advise(listener.get(), &cookie));
    // The cancelled run asks for a different surface than the stored one. With the same surface, a
    // run that wrongly replaced the table would leave equal rows, and the check below couldn't
    // tell.
    EXPECT_EQ(balance(BalanceLocally, 8, ConstantSurface), E_CANCELLED);
    // The listener stays connected until it is taken off by its cookie. Left in place, it could go
    // on cancelling runs.
    check(point->Unadvise(cookie));
    EXPECT_TRUE(stored() == first);
}

TEST_F(BalanceTest, NewImagesJoinThoseThatAreCorrected) {
    photograph();
    ASSERT_EQ(balance(BalanceLocally), S_OK);
    const auto first = stored();
    // Only the correction of image 3 goes; the target row and the other images stay. The
    // incremental run then has one image to measure, and must arrive at exactly the row that the
    // full run had stored.
    MosaicStore::open(path("City.qmd")).colorCorrection()->remove({.where = "ASSOCOBJECTID = 3"});
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    check(correction->put_BalanceMethod(BalanceLocally));
    check(correction->put_Incremental(VARIANT_TRUE));
    ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
    EXPECT_TRUE(stored() == first);

    check(correction->put_BalanceMethod(BalanceHistograms));
    // The stored corrections come from local balancing and can't be extended by histograms. The
    // run ends with S_FALSE and must leave the table as it is.
    EXPECT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_FALSE);
    EXPECT_TRUE(stored() == first) << "others were corrected anew";

    // Colour matching stores corrections as if each image had its full range.
    check(correction->put_Incremental(VARIANT_FALSE));
    check(correction->put_BalanceMethod(NoBalance));
    check(correction->put_ColorMatchingMethod(MatchDeviations));
    // Reprepare takes no arguments: it depends on the earlier PrepareMosaicDataset call of the
    // same object, and applies the settings changed since then.
    ASSERT_EQ(correction->Reprepare(), S_OK);
    const auto matched = stored();
    check(correction->put_Incremental(VARIANT_TRUE));
    check(correction->put_BalanceMethod(BalanceDeviations));
    check(correction->put_ColorMatchingMethod(NoMatching));
    // Matching and balancing both work with deviations here, but their stored corrections don't
    // mean the same. An incremental run that mixed them up would succeed instead of returning
    // S_FALSE.
    EXPECT_EQ(correction->Reprepare(), S_FALSE);
    EXPECT_TRUE(stored() == matched);
}

// New images in an area without earlier images show snow beside fields; the contrast between both has to stay.
TEST_F(BalanceTest, NewImagesKeepTheirOwnScene) {
    for (const bool isWide : {false, true}) {
        std::vector<Place> at;
        // Photos are laid out column by column here, four to a column. The first eight are at x =
        // 0 and 50 and end before x = 130, so they show fields only; the snow starts at 135.
        for (int i = 0; i < images; ++i) at.push_back({i / 4 * step, i % 4 * step});
        PhotographedCity::photograph(at, isWide, [](const Place&) {
            return [](int x, int y) { return (x < 135 ? 60 : 230) + (x * 7 + y * 13) % 5; };
        });
        const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
        // Object ids start at 1, so this corrects the photos 0 to 7 and makes a target that knows
        // nothing but fields.
        ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, newQueryFilter("OBJECTID <= 8").get(), city.get()), S_OK);
        check(correction->put_Incremental(VARIANT_TRUE));
        ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
        ASSERT_EQ(stored().size(), images + 1U);
        const auto all = corrected();
        // Photo 18 lies at x = 200 and shows snow only. Pulled to the target of the fields, its
        // 230 would fall towards 60. Steps of 97 pixels don't divide the row length of 80, so the
        // samples wander through the columns. The tolerance for wide photos is 3 * 16 = 48, as
        // they have 16 times as many levels.
        for (size_t pixel = 0; pixel < all[18].size(); pixel += 97)
            ASSERT_NEAR(all[18][pixel], pixels[18][pixel], isWide ? 48 : 3) << isWide;
    }
}

// With a common target, forests would get the brightness of the fields beside them.
TEST_F(BalanceTest, FlightsFarFromEachOtherAreAsEachAlone) {
    std::vector<Place> at;
    // The second flight is a copy of the first: 100,000 is a multiple of 5 and of 160, so the
    // texture and the stripes repeat exactly. Photo 20 + i must therefore look like photo i, which
    // is why `image % images` finds its counterpart below.
    for (const int far : {0, 100'000})
        for (int i = 0; i < images; ++i) at.push_back({far + i % across * step, far + i / across * step});
    PhotographedCity::photograph(at, false, [](const Place&) {
        return [](int x, int y) { return (x / 80 % 2 == 0 ? 60 : 150) + (x * 7 + y * 13) % 5; };
    });
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, newQueryFilter("OBJECTID <= 20").get(), city.get()), S_OK);
    const auto alone = corrected();
    // Joining has to come first, while only the first flight is corrected. After the full run, an
    // incremental one would find no new images.
    for (const bool joins : {true, false}) {
        check(correction->put_Incremental(joins ? VARIANT_TRUE : VARIANT_FALSE));
        ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
        const auto all = corrected();
        for (size_t image = 0; image < all.size(); ++image)
            for (size_t pixel = 0; pixel < all[image].size(); pixel += 97)
                ASSERT_NEAR(all[image][pixel], alone[image % images][pixel], 1) << image << " " << joins;
    }
}

// If masked pixels counted, the sea in photos of a coast would become black, as it would be taken for bright there.
TEST_F(BalanceTest, NewImagesLeaveWhatAMaskHidInOthers) {
    PhotographedCity::photograph({{0, 0}, {step, 0}}, false, [](const Place&) {
        return [](int x, int y) { return (x < 40 ? 150 : 40) + (x * 7 + y * 13) % 5; };
    });
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    // The mask hides x = 40 to 139, the dark sea. Pixels left of it are outside its extent and
    // count, so the first photo is measured on its bright 40 columns alone.
    check(correction->putref_SourceMask(nullptr, maskOver(40, 100).get()));
    ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, newQueryFilter("OBJECTID = 1").get(), city.get()), S_OK);
    const auto before = corrected();
    // Without the mask, the second photo at x = 50 is measured as a whole, and it shows nothing
    // but sea. Its measures overlap the part of the first photo that had been hidden.
    check(correction->putref_SourceMask(nullptr, nullptr));
    check(correction->put_Incremental(VARIANT_TRUE));
    ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
    const auto after = corrected();
    // Pixels 10, 50 and 60 are in the first row of the first photo: one on land, two in the sea
    // that the mask had hidden and the new photo covers. The existing correction must not move at
    // all.
    for (const size_t pixel : {10, 50, 60}) EXPECT_EQ(after[0][pixel], before[0][pixel]) << pixel;
}

// Black pixels are the corners of rotated photos or water in infrared, and must not count as dark ground.
TEST_F(BalanceTest, BlackTellsNoBrightness) {
    std::vector<Place> at;
    for (int i = 0; i < images; ++i) at.push_back({i % across * step, i / across * step});
    PhotographedCity::photograph(at, false, [](const Place&) {
        // Black patches are 25 wide and 40 high, and different photos contain different shares of
        // them. If they counted, the averages would differ although the ground is 100 to 104
        // throughout, and the corrected photos would drift away from their originals.
        return [](int x, int y) { return x / 25 % 3 == 0 && y / 40 % 2 == 0 ? 0 : 100 + (x * 7 + y * 13) % 5; };
    });
    ASSERT_EQ(balance(BalanceLocally), S_OK);
    const auto all = corrected();
    for (size_t image = 0; image < all.size(); ++image)
        for (size_t pixel = 0; pixel < all[image].size(); pixel += 97)
            ASSERT_NEAR(all[image][pixel], pixels[image][pixel], 2) << image;
}

// The reference picture covers half of the images, and comes from a camera with more levels and fewer bands. One of its
// roofs is far brighter than all else.
TEST_F(BalanceTest, APictureMayTellTheColorsAndAMaskWhatCounts) {
    photograph();
    const auto pictureWith = [&](const char* name, int ground, uint16_t bright, int width, int height) {
        image(name, 0, 0, 120, 230, ground, GDT_UInt16);
        std::vector<uint16_t> values(static_cast<size_t>(width * height), bright);
        // The handle is a temporary of the condition, so it is gone before the picture is opened
        // for reading. A failed write raises an error instead of letting the test go on with plain
        // ground.
        if (DatasetHandle(GDALDataset::Open(path(name).c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE))
                ->GetRasterBand(1)
                ->RasterIO(GF_Write, 3, 3, width, height, values.data(), width, height, GDT_UInt16, 0, 0, nullptr) !=
            CE_None)
            fail(E_FAIL, "The picture isn't written.");
        return full(open(name));
    };
    // The ground of the model is 180 * 16 = 2880, level 180 of a 12-bit picture shown in 8 bits.
    // The bright values 16000 and 11000 need 14 bits. If they set the depth, the ground of 2500 in
    // `reflectances` would become 2500 / 64 = 39 instead of 2500 / 16 = 156, which the limit of 60
    // below tells apart.
    const Ref<IRaster> model = pictureWith("model.tif", 180 * 16, 16000, 8, 5),
                       reflectances = pictureWith("reflectances.tif", 2500, 11000, 30, 20),
                       older = pictureWith("older.tif", 0, 180 * 16, 40, 30);
    // Three pictures without any usable colour: one doesn't touch the photos, one is black
    // throughout and one has NaN for each pixel. Each ends in the same message rather than in a
    // target.
    const Ref<IRaster> elsewhere = image("elsewhere.tif", 1000, 1000, 20, 20, 180),
                       black = image("black.tif", 0, 0, 120, 230, 0),
                       unknown = image("unknown.tif", 0, 0, 120, 230, NAN, GDT_Float32);
    // The mask covers exactly photo 0. Photo 1 starts at x = 50 and keeps its columns from x = 80
    // on, so it is still measured.
    const Ref<IRaster> mask = maskOver(0, side);
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    // The runs share one correction object, so method and mask stay set from one picture to the
    // next. The message is read right after each run, before another can replace it.
    const auto balanceLike = [&](const Ref<IRaster>& picture) {
        check(correction->putref_TargetColorRaster(picture.get()));
        const HRESULT done = correction->PrepareMosaicDataset(nullptr, nullptr, city.get());
        Bstr message;
        check(correction->get_Message(message.out()));
        return std::pair(done, message.str());
    };
    check(correction->put_BalanceMethod(BalanceLocally));
    check(correction->putref_SourceMask(nullptr, mask.get()));
    for (const auto& picture : {elsewhere, black, unknown})
        EXPECT_EQ(balanceLike(picture), std::pair(S_FALSE, std::string(messageText(683))));
    image("palette.tif", 0, 0, 120, 230, 180);
    GDALColorTable colors;
    // With a colour table, 180 is an index that stands for red and no longer a brightness, so such
    // a picture has to be refused.
    const GDALColorEntry red{255, 0, 0, 255};
    colors.SetColorEntry(180, &red);
    DatasetHandle(GDALDataset::Open(path("palette.tif").c_str()))->GetRasterBand(1)->SetColorTable(&colors);
    EXPECT_EQ(balanceLike(full(open("palette.tif"))), std::pair(S_FALSE, std::string(messageText(653))));
    const auto brightnessOf = [&](const std::vector<uint16_t>& shown) {
        // The start value 0.0 makes the sum a double.
        return std::accumulate(shown.begin(), shown.end(), 0.0) / (side * side);
    };
    ASSERT_EQ(balanceLike(reflectances).first, S_OK);
    // Photo 19 lies at x = 200, beyond the picture's width of 120. It shows that colours also
    // reach photos that the picture doesn't cover.
    EXPECT_GT(brightnessOf(corrected()[19]), 60) << "dark if clouds told the bit depth";
    ASSERT_EQ(balanceLike(older).first, S_OK);
    EXPECT_NEAR(brightnessOf(corrected()[19]), 180, 3) << "white if the black around it counted";
    const auto [done, message] = balanceLike(model);
    EXPECT_EQ(done, S_OK);
    EXPECT_TRUE(message.starts_with(messageText(659)) && message.ends_with(" keep their colors: 1 (i0)")) << message;
    const auto expectLike = [&](const std::vector<uint16_t>& shown) { EXPECT_NEAR(brightnessOf(shown), 180, 3); };
    const auto all = corrected();
    EXPECT_EQ(all[0], pixels[0]) << "the mask leaves nothing of it";
    expectLike(all[1]);
    expectLike(all[19]);

    // Incremental mode is still off, so this replaces the table with corrections of the first ten
    // images. Photo 19 is object 20 and joins in the next run, where it must come to the same
    // brightness as in the full run.
    ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, newQueryFilter("OBJECTID <= 10").get(), city.get()), S_OK);
    check(correction->put_Incremental(VARIANT_TRUE));
    ASSERT_EQ(balanceLike(model).first, S_OK);
    expectLike(corrected()[19]);
}

// Images of one group share a correction, so that the differences between them stay.
TEST_F(BalanceTest, ImagesOfAGroupGetTheSame) {
    photograph();
    Table catalog = MosaicStore::open(path("City.qmd")).catalog();
    catalog.addField({.name = "Flight", .type = FieldType::integer});
    // The field's position is looked up after the refresh, as it was added to the table just
    // before.
    catalog.refresh();
    const int flight = catalog.schema().find("Flight");
    // This cursor hides the constant `images` of the fixture, which is why the loop over ids below
    // names it as `BalanceTest::images`.
    Cursor images = catalog.search();
    // Objects 1 and 2 are left without a flight; from 3 on, odd ids get flight 1 and even ids
    // flight 0.
    for (Row row; images.readNext(row); catalog.update(row, {flight}))
        if (row.id > 2) row.values[static_cast<size_t>(flight)] = row.id % 2;
    for (const ColorBalanceMethod method : {BalanceHistograms, BalanceDeviations}) {
        const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
        check(correction->put_BalanceMethod(method));
        check(correction->put_GroupingField(Bstr("Flug")));
        // No field has this name, so the run must end with S_FALSE instead of balancing without
        // groups.
        EXPECT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_FALSE);
        check(correction->put_GroupingField(Bstr("Flight")));
        ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
        const CorrectionTable rows(MosaicStore::open(path("City.qmd")).colorCorrection().value());
        const auto levels = [&](int64_t id) { return rows.ofImage(id)->record->levels().table; };
        // Ids that differ by two belong to the same flight: 5 shares its levels with 3, and 6 with
        // 4.
        for (int64_t id = 5; id <= BalanceTest::images; ++id) EXPECT_EQ(levels(id), levels(id - 2));
        // Objects 1 and 2 both lack a flight but don't form a group with each other. Objects 3 and
        // 4 belong to different flights.
        for (int64_t id = 1; id <= 3; ++id) EXPECT_NE(levels(id), levels(id + 1)) << "without a flight, and another";
    }
}

// Corrections of images outside of a mosaic dataset can't be stored. They last as long as the correction object.
TEST_F(BalanceTest, ImagesNeedNoMosaicDataset) {
    photograph();
    ASSERT_EQ(balance(BalanceLocally), S_OK);
    // Has to be taken before the table is deleted below, since it shows the stored corrections.
    const auto expected = corrected()[7];
    std::vector<Ref<IDatasetName>> names;
    for (int i = 0; i < images; ++i) {
        Ref<IName> name;
        check(open(("i" + std::to_string(i) + ".tif").c_str()).query<IDataset>()->get_FullName(name.out()));
        names.push_back(name.query<IDatasetName>());
    }
    Ref<IFeatureClass> catalog;
    check(city->get_Catalog(catalog.out()));
    // With the stored corrections gone, equal pixels below can only come from what the correction
    // object itself keeps.
    check(create<IRasterColorCorrection>(classes::RasterColorCorrection)->DeleteAuxiliaryTable(city.get()));
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    const Ref<IRaster> eighth = full(open("i7.tif"));
    for (const bool isCatalog : {true, false}) {
        ASSERT_EQ(isCatalog ? correction->PrepareCatalog(nullptr, nullptr, catalog.get())
                            : correction->PrepareRasterNames(nullptr, enumerate<IEnumDatasetName>(names).get()),
                  S_OK);
        const Ref<IPixelBlock> block = newPixelBlock({1, side, side, PT_U8});
        check(eighth->Read(newPnt(0, 0).get(), block.get()));
        // Corrects the block in place. It was read from the file unchanged, so the corrected
        // pixels can be compared with those that the mosaic dataset gave for the same photo.
        ASSERT_EQ(correction->CorrectNamedRasterBlock(eighth.get(), newPnt(0, 0).get(), block.get()), S_OK);
        const auto* shown = static_cast<const uint8_t*>(planesOf(block.get())[0].pixels);
        EXPECT_TRUE(std::ranges::equal(expected, std::span(shown, expected.size()))) << isCatalog;
    }
    EXPECT_FALSE(MosaicStore::open(path("City.qmd")).colorCorrection());
}

// Commands that measure single images on other workers give the same result as the correction itself.
TEST_F(BalanceTest, CommandsMeasureSingleImages) {
    photograph();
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
    // Each result is matched to an image by counting, so results must be handed over one at a time
    // and in the catalog's order, although four workers measure them.
    runCommands(commands.get(), {.workers = 4}, [&](CommandResult& result) {
        const auto seen = result.value.object<IColorCorrectionParameters>();
        Bstr trouble;
        Ref<IDoubleArray> means;
        check(seen->get_CCErrorMsg(trouble.out()));
        // A failure leaves only this callback, not the test. The count then falls behind, so the
        // check after the run fails as well.
        ASSERT_EQ(trouble.str(), "");
        check(seen->get_CCLocalMeans(means.out()));
        std::vector<double> known = rows.ofImage(++count)->planes->means;
        // The stored vector is twice as long as the means that a command returns; its first half
        // is what both have in common.
        known.resize(known.size() / 2);
        EXPECT_EQ(valuesOf(means.get()), known);
    });
    EXPECT_EQ(count, BalanceTest::images);

    // The result of a stretched image tells its stretched colours. For an image that can't be measured it tells why,
    // and the command succeeds.
    const auto measure = [&](const char* file) {
        // Each job gets its own copy, so that the raster and the statistics of one image don't end
        // up in the pattern. The copy is made at the call, after the settings have been changed.
        const Ref<IPropertySet> job = copyOfValues(pattern.get());
        setProperty(job.get(), "Raster", Variant(path(file)));
        setProperty(job.get(), "DatasetOID", Variant(17));
        setProperty(job.get(), "RasMinMax", Variant(newDoubleArray(std::vector<double>{50, 150})));
        setProperty(job.get(), "RasMeanStdv", Variant(newDoubleArray(std::vector<double>{100, 25})));
        Variant answer;
        EXPECT_EQ(create<IRasterCommander>(classes::RasterCommander)
                      ->Execute(Bstr("ColorCorrection"), Variant(job).get(), answer.out()),
                  S_OK);
        return answer.object<IColorCorrectionParameters>();
    };
    check(settings->put_CCStretchType(StretchByExtremes));
    Ref<IDoubleArray> ends;
    check(measure("i0.tif")->get_CCMinMax(ends.out()));
    const auto [least, most] = std::ranges::minmax(pixels[0]);
    // The range 50 to 150 is stretched to 1 to 255, which makes 254 / 100 = 2.54 levels for each
    // value: 50 becomes 1, 100 becomes 128 and 150 becomes 255.
    const auto stretched = [](int value) { return std::round(1 + (value - 50) * 2.54); };
    EXPECT_EQ(valuesOf(ends.get()), (std::vector<double>{stretched(least), stretched(most)}));
    Bstr trouble;
    check(measure("none.tif")->get_CCErrorMsg(trouble.out()));
    EXPECT_EQ(trouble.str(), std::string(messageText(700)) + "17. " + messageText(719));
    // Cells this small would need a huge grid for a single photo. The trouble is told in the
    // result, while `measure` still expects the command to return S_OK.
    check(settings->put_CCNormalCellSize(1e-6));
    check(measure("i0.tif")->get_CCErrorMsg(trouble.out()));
    EXPECT_NE(trouble.str().find("too small cells"), std::string::npos);
}

// Histogram balancing looks at each image alone, wherever its pixels lie. Many pixels share one value, which shares a
// histogram bin with others in 12-bit images.
TEST_F(BalanceTest, LevelsFollowTheWholeMosaic) {
    // Wide photos come first, so that the 8-bit ones remain for the check of deviations after the
    // loop, which expects levels from 1 to 255.
    for (const bool isWide : {true, false}) {
        photograph(isWide, 105);
        std::vector<uint16_t> whole;
        for (const auto& image : pixels) whole.insert(whole.end(), image.begin(), image.end());
        std::ranges::sort(whole);
        ASSERT_EQ(balance(BalanceHistograms), S_OK);
        const auto matched = corrected();
        for (size_t i = 0; i < matched.size(); ++i)
            for (size_t pixel = 0; pixel < matched[i].size(); pixel += 97) {
                // Counts the pixels up to and including this value. The pixel itself is among
                // them, so the count is at least 1 and the index below can't become negative.
                const auto below =
                    std::ranges::count_if(pixels[i], [&](int value) { return value <= pixels[i][pixel]; });
                // The whole mosaic has 20 times as many pixels as a photo, so rank r in a photo
                // corresponds to rank 20 r in the sorted mosaic. Rank 3200 of 6400, for example,
                // takes the value at index 63999.
                ASSERT_NEAR(matched[i][pixel], whole[static_cast<size_t>(below) * images - 1], isWide ? 5 : 1);
            }
    }
    ASSERT_EQ(balance(BalanceDeviations), S_OK);
    const auto all = corrected();
    for (size_t i = 0; i < all.size(); ++i) {
        double mean = 0, squares = 0;
        for (const double value : pixels[i]) {
            mean += value / (side * side);
            squares += value * value / (side * side);
        }
        const double deviation = std::sqrt(squares - mean * mean);
        const auto [least, most] = std::ranges::minmax(pixels[i]);
        // Two deviations around the mean are stretched to 1 to 255, but no further than the values
        // that the photo really has. With ends at 80 and 160, a pixel of 120 becomes 1 + 40 * 254
        // / 80 = 128; values beyond the ends are clamped.
        const double low = std::max<double>(least, mean - 2 * deviation),
                     high = std::min<double>(most, mean + 2 * deviation);
        for (size_t pixel = 0; pixel < all[i].size(); pixel += 97)
            ASSERT_NEAR(all[i][pixel], std::clamp(1 + (pixels[i][pixel] - low) * 254 / (high - low), 1.0, 255.0), 1);
    }
}

}  // namespace vexa
