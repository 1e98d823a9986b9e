// Edits of a raster's georeference, and image spaces, with real files.
#include <vexa/function_raster.h>
#include <vexa/image_space.h>
#include <vexa/mosaic_raster.h>
#include <vexa/persist.h>
#include <vexa/raster_geometry.h>
#include <vexa/xforms.h>

#include "dataset/test_ramps.h"
#include "platform/com/variant.h"
#include "xform/transform_chain.h"

#include <gdal_priv.h>

#include <cmath>
#include <fstream>
#include <functional>

namespace vexa {
namespace {

// Checks edits of a raster's georeference on small rasters that each test writes to disk first. A
// test opens a dataset, makes a fresh raster of it with full, edits that raster through proc, and
// compares its extent or a few of its cells with values worked out by hand. Edits stay with the
// raster object until StoreGeoreference writes them out, so many tests open the file again,
// through the library or directly through GDAL, to see what was really stored. The last tests turn
// to image coordinate systems, where shapes and rasters are placed by the pixels of an image
// instead of by a map.
class RasterGeometryTest : public RampFolder {
protected:
    // Inside the tests this name hides the extentOf of the namespace, which takes a shape; that
    // one has to be called as vexa::extentOf.
    static Box2 extentOf(const Ref<IRaster>& raster) {
        Ref<IEnvelope> extent;
        check(raster.query<IRasterProps>()->get_Extent(extent.out()));
        return boxOf(extent.get());
    }
    // Gives the whole text of the file with its line ends. A file that can't be opened gives an
    // empty string, so a count of its lines fails the test instead of stopping it.
    static std::string lines(const std::string& file) {
        std::ifstream in(file);
        return {std::istreambuf_iterator<char>(in), {}};
    }
    // The points have no spatial reference until the caller puts one on the geometry. Lists used
    // as pairs of from and to points are matched by position, so their order matters.
    static Ref<IPointCollection> listed(std::initializer_list<WKSPoint> points) {
        const auto list = create<IPointCollection>(classes::Multipoint);
        check(list->AddPoints(static_cast<int32_t>(points.size()), points.begin()));
        return list;
    }
    // An image without a georeference.
    Ref<IRasterDataset> image(const char* name) {
        // The driver lookup below finds GTiff once the drivers are registered. Registering them
        // again in a later call does no harm.
        GDALAllRegister();
        GDALDataset* const made =
            GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path(name).c_str(), 30, 20, 1, GDT_Byte, nullptr);
        for (int row = 0; row < 20; ++row)
            for (int column = 0; column < 30; ++column) {
                // The largest value is 29 + 19 * 8 = 181, so nothing overflows the byte. Values
                // aren't unique: column 8 of row 0 and column 0 of row 1 both hold 8.
                uint8_t value = static_cast<uint8_t>(column + row * 8);
                EXPECT_EQ(made->GetRasterBand(1)->RasterIO(GF_Write, column, row, 1, 1, &value, 1, 1, GDT_Byte, 0, 0),
                          CE_None);
            }
        // Closing writes the pixels to disk; before that, opening the file by name could find it
        // incomplete.
        GDALClose(made);
        return open(name);
    }

    const Ref<IRasterGeometryProc3> proc = create<IRasterGeometryProc3>(classes::RasterGeometryProc);
    // The outer edges of the cells of a raster from make, not the cell centres. Rows run down from
    // top, hence the subtraction for yMin.
    const Box2 whole{left, top - rows* cell, left + columns* cell, top};
};

// Each box, grown by the tolerance, must hold the other, so no side may differ by more than that.
// A check in one direction would accept a box that is much too small. The tolerance is in the
// units of the boxes.
bool near(const Box2& a, const Box2& b, double by = 1e-4) {
    return a.grown(by, by).holds(b) && b.grown(by, by).holds(a);
}

// Each edit is judged by two things: where the raster lies afterwards, and which cell of the file
// shows at a fixed position. The extent alone couldn't tell a flip from no edit at all.
TEST_F(RasterGeometryTest, MovesTheExtentWithTheRaster) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    const Coord middle = whole.centre();
    const double w = whole.width(), h = whole.height();
    struct Edit {
        const char* name;
        // The raster is passed in, not captured, so one table entry can run on a raster made later
        // in the loop.
        std::function<HRESULT(IRaster*)> work;
        Box2 extent;
        int32_t levels;
        std::pair<int, int> shown;  // the cell of the file that shows at column 3, row 5
    };
    // With 60 columns and 40 rows, a flip shows row 40 - 1 - 5 = 34 at row 5, and a mirror shows
    // column 60 - 1 - 3 = 56 at column 3. Rotating by 450 degrees is a full turn and 90 degrees
    // more, so width and height swap about the centre and column 60 - 1 - 5 = 54 of row 3 appears.
    // Rescaling keeps the lower left corner in place.
    const Edit edits[]{
        {"shift",
         [&](IRaster* r) { return proc->Shift(10, -5, r); },
         {whole.xMin + 10, whole.yMin - 5, whole.xMax + 10, whole.yMax - 5},
         2,
         {3, 5}},
        {"flip", [&](IRaster* r) { return proc->Flip(r); }, whole, 2, {3, rows - 6}},
        {"flip twice", [&](IRaster* r) { return proc->Flip(r), proc->Flip(r); }, whole, 2, {3, 5}},
        {"mirror", [&](IRaster* r) { return proc->Mirror(r); }, whole, 2, {columns - 4, 5}},
        {"rotate",
         [&](IRaster* r) { return proc->Rotate(nullptr, 450, r); },
         {middle.x - h / 2, middle.y - w / 2, middle.x + h / 2, middle.y + w / 2},
         2,
         {54, 3}},
        {"rescale",
         [&](IRaster* r) { return proc->Rescale(2, 3, r); },
         {whole.xMin, whole.yMin, whole.xMin + 2 * w, whole.yMin + 3 * h},
         3,
         {3, 5}},
        // Two points, one above the other: a rotation by 90 degrees.
        {"two points",
         [&](IRaster* r) {
             // The step (0, -100) becomes (100, 0), a quarter turn counterclockwise about the
             // upper left corner. A point a to the right of the corner and b below it goes b to
             // the right and a above, so the result spans h eastwards and w upwards.
             return proc->FitTwoPointSimilarity(listed({{left, top}, {left, top - 100}}).get(),
                                                listed({{left, top}, {left + 100, top}}).get(), r);
         },
         {left, top, left + h, top + w},
         2,
         {54, 3}},
        {"warp",
         [&](IRaster* r) {
             // Three pairs fix a first-order transform exactly. Since they all move 7 east, the
             // raster must be shifted without any change of size, and its cells keep their
             // positions.
             return proc->Warp(listed({{left, top}, {left + 100, top}, {left, top - 100}}).get(),
                               listed({{left + 7, top}, {left + 107, top}, {left + 7, top - 100}}).get(), 1, r);
         },
         {whole.xMin + 7, whole.yMin, whole.xMax + 7, whole.yMax},
         2,
         {3, 5}},
        {"spline",
         [&](IRaster* r) {
             // The same pairs with 0 as the kind of transform. When all points move alike, this
             // kind must give the plain shift too.
             return proc->Warp(listed({{left, top}, {left + 100, top}, {left, top - 100}}).get(),
                               listed({{left + 7, top}, {left + 107, top}, {left + 7, top - 100}}).get(), 0, r);
         },
         {whole.xMin + 7, whole.yMin, whole.xMax + 7, whole.yMax},
         2,
         {3, 5}},
    };
    for (const Edit& edit : edits) {
        // A new raster for each edit keeps the edits apart. None of them is stored, so the dataset
        // stays at its first place for the next round.
        const Ref<IRaster> raster = full(dataset);
        EXPECT_EQ(edit.work(raster.get()), S_OK) << edit.name;
        EXPECT_TRUE(near(extentOf(raster), edit.extent))
            << edit.name << " " << extentOf(raster).xMin << " " << extentOf(raster).yMin << " " << extentOf(raster).xMax
            << " " << extentOf(raster).yMax;
        // Column 3 and row 5 are counted in the edited raster, whose size may have changed by the
        // edit.
        const Ref<IPixelBlock> block = read(raster, 3, 5, 1, 1);
        EXPECT_EQ(planesOf(block.get())[0].as<double>().at(0, 0), valueAt(edit.shown.first, edit.shown.second))
            << edit.name;
        int32_t levels = 0;
        EXPECT_EQ(proc->GetLevelCount(raster.get(), &levels), S_OK);
        EXPECT_EQ(levels, edit.levels) << edit.name;
        // Reset drops all edits at once, also the two that "flip twice" has made.
        EXPECT_EQ(proc->Reset(raster.get()), S_OK);
        EXPECT_TRUE(near(extentOf(raster), whole)) << edit.name;
    }
    // An edit that fails leaves the raster as it was.
    const Ref<IRaster> raster = full(dataset);
    // This shift must survive the failures below. Without it, a failed edit that wrongly reset the
    // raster would go unnoticed.
    EXPECT_EQ(proc->Shift(10, 0, raster.get()), S_OK);
    // Two equal points have no distance between them, so neither a scale nor an angle can be found
    // from them.
    const auto twice = listed({{1, 1}, {1, 1}});
    EXPECT_EQ(proc->Rescale(0, 1, raster.get()), E_INVALIDARG);
    EXPECT_EQ(proc->FitTwoPointSimilarity(twice.get(), twice.get(), raster.get()), E_INVALIDARG);
    EXPECT_EQ(proc->Warp(twice.get(), twice.get(), 7, raster.get()), E_INVALIDARG);
    EXPECT_TRUE(failed(proc->Warp(twice.get(), twice.get(), 1, raster.get())));
    // Eight pairs are more than the six that a second-order polynomial needs, but y lies close to
    // 0 or to -1000 in all of them. There y squared is nearly -1000 times y, so the two terms
    // can't be told apart.
    const auto edges =
        listed({{0, 0}, {300, 1}, {700, 0}, {1000, 1}, {0, -1000}, {300, -1000}, {700, -1001}, {1000, -1000}});
    EXPECT_EQ(proc->Warp(edges.get(), edges.get(), 2, raster.get()), E_FAIL) << "nothing tells the bend between them";
    EXPECT_EQ(proc->Resample(0, -1, raster.get()), E_INVALIDARG);
    // Just the first shift by 10 is left; none of the refused calls has added to it or removed it.
    EXPECT_TRUE(near(extentOf(raster), {whole.xMin + 10, whole.yMin, whole.xMax + 10, whole.yMax}));
}

// For example a polynomial that a host has fitted to control points itself.
TEST_F(RasterGeometryTest, TransformsWithoutAReferenceStayInTheLastOne) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    const auto chains = proc.query<IRasterGeometryProc4>();
    for (const int code : {32633, 3857}) {
        const SpatialReference map = SpatialReference::fromCode(code);
        const Ref<IRaster> raster = full(dataset);
        // The reference is set before the extent is read, so the box before and the box after are
        // in the same reference.
        check(raster.query<IRasterProps>()->put_SpatialReference(newReference(map).get()));
        const Box2 before = extentOf(raster);
        // These coefficients add 35 to x and leave y alone. The second call has to build on the
        // result of the first, which gives 70 in total.
        for (int i = 0; i < 2; ++i)
            ASSERT_EQ(chains->AppendTransform(raster.get(), affineXform({1, 0, 35, 0, 1, 0}, nullptr).get()), S_OK);
        Ref<ISpatialReference> reference;
        check(raster.query<IRasterProps>()->get_SpatialReference(reference.out()));
        EXPECT_TRUE(systemOf(reference.get()).sameAs(map)) << systemOf(reference.get()).name();
        // The tolerance of 20 is less than one step of 35, so a lost or doubled step would still
        // be found.
        EXPECT_TRUE(near(extentOf(raster), {before.xMin + 70, before.yMin, before.xMax + 70, before.yMax}, 20)) << code;

        Ref<IRasterDataset> saved;
        const std::string name = std::to_string(code) + ".tif";
        ASSERT_EQ(
            raster.query<ISaveAs2>()->SaveAsRasterDataset(Bstr(name), place.get(), Bstr("TIFF"), nullptr, saved.out()),
            S_OK);
        // GDAL reads the saved file by itself here, so the reference must really be in the file
        // and not just in the raster object.
        const std::unique_ptr<GDALDataset> there(GDALDataset::Open(path(name).c_str()));
        ASSERT_TRUE(there && there->GetSpatialRef());
        EXPECT_STREQ(there->GetSpatialRef()->GetAuthorityCode(nullptr), std::to_string(code).c_str());
    }
}

// The extent must not grow with every step, as it would if it were the bounding box of the previous one.
TEST_F(RasterGeometryTest, ManySmallTurnsAreOneLargeOne) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    const Ref<IRaster> once = full(dataset), often = full(dataset);
    // One fixed centre for all turns. The result can then depend on nothing but the sum of the
    // angles, 18 * 5 = 90.
    const Ref<IPoint> middle = newPoint(whole.centre());
    ASSERT_EQ(proc->Rotate(middle.get(), 90, once.get()), S_OK);
    for (int i = 0; i < 18; ++i) ASSERT_EQ(proc->Rotate(middle.get(), 5, often.get()), S_OK);
    // If each turn started from the previous bounding box, the first 5 degrees alone would widen a
    // box of 600 x 400 to about 633, and the error would grow from step to step.
    EXPECT_TRUE(near(extentOf(often), extentOf(once)));
    int32_t width = 0, height = 0;
    check(often.query<IRasterProps>()->get_Width(&width));
    check(often.query<IRasterProps>()->get_Height(&height));
    // After a quarter turn, the grid has as many columns as there were rows, and the reverse.
    EXPECT_EQ(std::pair(width, height), std::pair(rows, columns));
    ASSERT_EQ(proc->StoreGeoreference(often.get()), S_OK);
    Ref<IEnvelope> told;
    // The file is opened again, so this extent comes from what was stored, not from the edited
    // raster.
    check(open("a.tif").query<IGeoDataset2>()->get_Extent(told.out()));
    EXPECT_TRUE(near(boxOf(told.get()), extentOf(once)));
}

TEST_F(RasterGeometryTest, MovesBandsOfSeveralDatasetsIfTheyHaveOneTransform) {
    // The turn is stored in the file, because the loop below opens the files by name and would not
    // see an edit of this raster object.
    const Ref<IRaster> turned = full(make("turned.tif"));
    check(proc->Rotate(nullptr, 30, turned.get()));
    check(proc->StoreGeoreference(turned.get()));
    make("a.tif");
    make("b.tif");
    check(make("next zone.tif")
              .query<IGeoDatasetSchemaEdit>()
              ->AlterSpatialReference(newReference(SpatialReference::fromCode(32634)).get()));
    // The file b.tif lies exactly where a.tif does, so both can be moved together. The other two
    // differ from it, one in its rotation and one in its reference, and one shift can't serve both
    // members.
    for (const auto& [other, result] :
         {std::pair("b.tif", S_FALSE), {"turned.tif", E_FAIL}, {"next zone.tif", E_FAIL}}) {
        // An empty raster that takes its bands from both files, so its bands belong to different
        // datasets.
        const auto raster = create<IRaster>(classes::Raster);
        for (const char* name : {"a.tif", other})
            check(raster.query<IRasterBandCollection>()->AppendBands(open(name).query<IRasterBandCollection>().get()));
        const Box2 before = extentOf(raster);
        EXPECT_EQ(proc->Shift(10, 0, raster.get()), result) << other;
        // S_FALSE is a success code: the shift is made all the same. After E_FAIL the raster must
        // not have moved at all.
        const double moved = result == S_FALSE ? 10 : 0;
        EXPECT_TRUE(near(extentOf(raster), {before.xMin + moved, before.yMin, before.xMax + moved, before.yMax}));
    }
}

TEST_F(RasterGeometryTest, KeepsAListOfTransforms) {
    const Ref<IRaster> raster = full(make("a.tif"));
    const auto list = proc.query<IRasterGeometryProc4>();
    // Nothing to remove isn't an error, but S_FALSE tells it apart from a real removal.
    EXPECT_EQ(list->RemoveTransform(raster.get(), 0), S_FALSE);
    EXPECT_EQ(proc->Shift(10, 0, raster.get()), S_OK);
    EXPECT_EQ(proc->Shift(20, 0, raster.get()), S_OK);
    Ref<IArray> transforms;
    Ref<IStringArray> names;
    ASSERT_EQ(list->DescribeTransforms(raster.get(), transforms.out(), names.out()), S_OK);
    int32_t count = 0;
    EXPECT_EQ(transforms->get_Count(&count), S_OK);
    // The two shifts stay separate entries; they aren't merged into one of 30.
    EXPECT_EQ(count, 2);
    // Index 0 is the oldest entry, the shift by 10. The later shift by 20 must stay in force
    // without it.
    EXPECT_EQ(list->RemoveTransform(raster.get(), 0), S_OK);
    EXPECT_TRUE(near(extentOf(raster), {whole.xMin + 20, whole.yMin, whole.xMax + 20, whole.yMax}));
    EXPECT_EQ(list->ClearTransforms(raster.get()), S_OK);
    EXPECT_TRUE(near(extentOf(raster), whole));

    // Without a point, the raster turns about its own centre, which is why the middle of the map
    // stays in the middle of the pixels below.
    EXPECT_EQ(proc->Rotate(nullptr, 30, raster.get()), S_OK);
    const WKSPoint map[]{{left + 300, top - 200}, {left, top}};
    WKSPoint pixels[2], back[2];
    ASSERT_EQ(proc->ConvertPoints(2, map, VARIANT_TRUE, raster.get(), pixels), S_OK);
    // Whole numbers lie at the centres of the pixels, so the middle of 60 columns is 29.5, between
    // columns 29 and 30. Rows count downwards from 0 and are positive here.
    EXPECT_NEAR(pixels[0].x, columns / 2 - 0.5, 1e-6) << "the middle stays in the middle";
    EXPECT_NEAR(pixels[0].y, rows / 2 - 0.5, 1e-6);
    // The flag gives the direction: true leads from map to pixels, false from pixels to map. The
    // second point is a corner that the rotation has moved, so its way back tests the whole
    // transform and not just its centre.
    ASSERT_EQ(proc->ConvertPoints(2, pixels, VARIANT_FALSE, raster.get(), back), S_OK);
    EXPECT_NEAR(back[1].x, map[1].x, 1e-6);
}

TEST_F(RasterGeometryTest, LaysGrids) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    const Ref<IRaster> raster = full(dataset);
    const auto size = [](const Ref<IRaster>& of) {
        int32_t width = 0, height = 0;
        check(of.query<IRasterProps>()->get_Width(&width));
        check(of.query<IRasterProps>()->get_Height(&height));
        return std::pair(width, height);
    };
    EXPECT_EQ(proc->Resample(ResampleNearest, 70, raster.get()), S_OK);
    // 600 / 70 is about 8.6 and 400 / 70 about 5.7, so the grid gets 9 columns and 6 rows.
    EXPECT_EQ(size(raster), std::pair(9, 6));
    EXPECT_EQ(proc->Reproject(newReference(SpatialReference::fromCode(25833)).get(), ResampleNearest, Variant(70.0),
                              raster.get()),
              S_OK);
    EXPECT_EQ(size(raster).first, 9);

    // With cells of 10 m for a raster in degrees, the grid is aligned in the target reference.
    const Ref<IRaster> degrees = full(dataset);
    // Setting a reference on a raster reprojects it and doesn't just relabel it: the rectified
    // width below would otherwise be far from the number of columns.
    check(degrees.query<IRasterProps>()->put_SpatialReference(newReference(SpatialReference::fromCode(4326)).get()));
    Ref<IRaster> rectified;
    ASSERT_EQ(proc->Rectify(Bstr("r"), place.get(), Bstr("TIFF"), 10,
                            newReference(SpatialReference::fromCode(32633)).get(), degrees.get(), rectified.out()),
              S_OK);
    // The way through degrees may add a few cells at the border but must not lose any, hence a
    // range and not one number.
    EXPECT_GE(size(rectified).first, columns);
    EXPECT_LE(size(rectified).first, columns + 4);
    // A name without an extension gets the one of its format.
    EXPECT_TRUE(std::filesystem::exists(path("r.tif")));
    // The name is taken by the file of the call before, which is reported as a failure and not as
    // a bad argument.
    EXPECT_EQ(proc->Rectify(Bstr("r"), place.get(), Bstr("TIFF"), 10, nullptr, degrees.get(), rectified.out()), E_FAIL);
    for (const auto& [name, format] : {std::pair("s", "PNG"), {"", "TIFF"}})
        EXPECT_EQ(proc->Rectify(Bstr(name), place.get(), Bstr(format), 10, nullptr, degrees.get(), rectified.out()),
                  E_INVALIDARG);
}

TEST_F(RasterGeometryTest, MixesWhatOverlapsWhileItRectifies) {
    const Ref<IRaster> bands = full(make("a.tif", 3)), other = full(make("b.tif", 3));
    // The shift isn't stored; the mosaic gets this edited raster object itself. Ten columns of the
    // first raster lie west of the second.
    ASSERT_EQ(proc->Shift(10 * cell, 0, other.get()), S_OK);
    const auto mosaic = create<IRaster>(classes::MosaicRaster);
    for (const auto& member : {bands, other}) check(mosaic.query<IRasterCollection>()->Append(member.get()));
    // Column 20 and row 7 are counted in the given raster, whose upper left corner is that of
    // a.tif in both cases below.
    const auto valueIn = [&](const Ref<IRaster>& raster, int32_t band) {
        const Ref<IPixelBlock> block = read(raster, 20, 7, 1, 1);
        return planesOf(block.get())[static_cast<size_t>(band)].as<double>().at(0, 0);
    };
    Ref<IRaster> rectified;
    ASSERT_EQ(proc->RectifyMean(Bstr("m"), place.get(), Bstr("TIFF"), cell, nullptr, mosaic.get(), rectified.out()),
              S_OK);
    // At column 20 of the mosaic, the first raster shows its column 20 and the second its column
    // 10. The values rise evenly along a row, so their mean is the value of column 15. The bands
    // aren't mixed: band 2 is the mean of band 2.
    EXPECT_NEAR(valueIn(rectified, 2), valueAt(15, 7, 2), 1e-6) << "of the rasters in a mosaic";
    ASSERT_EQ(proc->RectifyMean(Bstr("n"), place.get(), Bstr("TIFF"), cell, nullptr, bands.get(), rectified.out()),
              S_OK);
    // A single raster has nothing that overlaps, so the mean is taken over its three bands. Their
    // values rise evenly, which makes it the value of the middle band, 1.
    EXPECT_NEAR(valueIn(rectified, 0), valueAt(20, 7, 1), 1e-6) << "else of the bands";
}

TEST_F(RasterGeometryTest, SetsRastersUprightWhileItRectifies) {
    image("south.tif");
    // A positive last number means that y grows from row to row.
    double t[6]{left, cell, 0, top, 0, cell};  // the first row is the southern one
    GDALDataset* file = GDALDataset::Open(path("south.tif").c_str(), GDAL_OF_UPDATE);
    ASSERT_EQ(file->SetGeoTransform(t), CE_None);
    // The new transform reaches the file when it is closed, and the raster below has to find it
    // there.
    GDALClose(file);
    Ref<IRaster> rectified;
    ASSERT_EQ(proc->Rectify(Bstr("up.tif"), place.get(), Bstr("TIFF"), cell, nullptr, full(open("south.tif")).get(),
                            rectified.out()),
              S_OK);
    file = GDALDataset::Open(path("up.tif").c_str());
    EXPECT_EQ(file->GetGeoTransform(t), CE_None);
    // The image covers 20 rows north of its origin, so the upper edge of the upright result is 20
    // cells above top.
    EXPECT_EQ(t[3], top + 20 * cell);
    EXPECT_EQ(t[5], -cell);
    uint8_t corner = 0;
    EXPECT_EQ(file->GetRasterBand(1)->RasterIO(GF_Read, 0, 0, 1, 1, &corner, 1, 1, GDT_Byte, 0, 0), CE_None);
    // The northern row of the source is its last one, row 19. Its first column holds 0 + 19 * 8 =
    // 152.
    EXPECT_EQ(corner, 19 * 8);
    GDALClose(file);
}

TEST_F(RasterGeometryTest, StoresThePlaceOfAnImageForOtherPrograms) {
    {
        // The block ends the life of the raster before the file is opened again below.
        const Ref<IRaster> raster = full(image("i.tif"));
        ASSERT_EQ(proc->Rescale(2, 2, raster.get()), S_OK);
        const auto list = proc.query<IRasterGeometryProc4>();
        // Clearing takes back the scaling, so just the shift is stored. If the scaling were kept,
        // the box below would be 60 x 40.
        ASSERT_EQ(list->ClearTransforms(raster.get()), S_OK);
        ASSERT_EQ(proc->Shift(100, 50, raster.get()), S_OK);
        ASSERT_EQ(proc->StoreGeoreference(raster.get()), S_OK);
    }
    const Ref<IRaster> again = full(open("i.tif"));
    const Box2 box = extentOf(again);
    EXPECT_EQ(box.width(), 30);
    EXPECT_EQ(box.height(), 20);
    GDALDataset* const file = GDALDataset::Open(path("i.tif").c_str());
    double t[6] = {};
    EXPECT_EQ(file->GetGeoTransform(t), CE_None);
    // An image without a georeference has cells of size 1, and y falls from row to row.
    EXPECT_EQ(t[1], 1);
    EXPECT_EQ(t[5], -1);
    // The six numbers of GDAL start at the outer corner of the first pixel, as the extent does.
    EXPECT_NEAR(t[0], box.xMin, 1e-9);
    EXPECT_NEAR(t[3], box.yMax, 1e-9);
    GDALClose(file);
    const std::string text = lines(path("i.tfw"));
    // A world file has six numbers, one to a line, and here the last line is ended too.
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 6);

    // The whole georeference is stored or nothing: here there is no room for the reference.
    const Ref<IRaster> other = full(image("j.tif"));
    // A directory that isn't empty takes the name of the side file for the reference, so that file
    // can't be written.
    std::filesystem::create_directories(path("j.tif.aux.xml/taken"));
    const auto points = listed({{0, 0}, {10, 0}, {0, 10}}),
               there = listed({{left, top}, {left + 9, top}, {left, top + 9}});
    check(there.query<IGeometry>()->putref_SpatialReference(newReference(SpatialReference::fromCode(32633)).get()));
    ASSERT_EQ(proc->Warp(points.get(), there.get(), 1, other.get()), S_OK);
    EXPECT_TRUE(failed(proc->StoreGeoreference(other.get())));
    // The world file could have been written, but alone it would give the image a place without a
    // reference.
    EXPECT_FALSE(std::filesystem::exists(path("j.tfw")));

    // IMAGINE files ignore world files.
    image("k.tif");
    GDALDataset* const from = GDALDataset::Open(path("k.tif").c_str());
    // The copy is closed at once, which writes it to disk. The source must stay open until then.
    GDALClose(GetGDALDriverManager()->GetDriverByName("HFA")->CreateCopy(path("k.img").c_str(), from, FALSE, nullptr,
                                                                         nullptr, nullptr));
    GDALClose(from);
    const Ref<IRaster> imagine = full(open("k.img"));
    ASSERT_EQ(proc->Warp(points.get(), there.get(), 1, imagine.get()), S_OK);
    ASSERT_EQ(proc->StoreGeoreference(imagine.get()), S_OK);
    // The place must come from k.img or a side file that belongs to it, since a world file would
    // have no effect.
    EXPECT_TRUE(near(extentOf(full(open("k.img"))), extentOf(imagine)));
}

// When an image is warped again, the points are in image coordinates, not in map coordinates.
TEST_F(RasterGeometryTest, ControlPointsComeBackWithTheirImage) {
    const auto points = listed({{0, 0}, {10, 0}, {0, 10}}),
               there = listed({{left, top}, {left + 90, top}, {left, top + 90}});
    check(there.query<IGeometry>()->putref_SpatialReference(newReference(SpatialReference::fromCode(32633)).get()));
    Ref<IRaster> raster = full(image("i.tif"));
    ASSERT_EQ(proc->Warp(points.get(), there.get(), 1, raster.get()), S_OK);
    const Box2 first = extentOf(raster);
    ASSERT_EQ(proc->StoreGeoreference(raster.get()), S_OK);
    // The raster made from the reopened file replaces the edited one, so what follows rests on the
    // stored points alone.
    raster = full(open("i.tif"));
    EXPECT_TRUE(near(extentOf(raster), first));
    VARIANT_BOOL has = VARIANT_FALSE;
    ASSERT_EQ(proc.query<IDatasetXformOps>()->HasControlPointTransform(raster.get(), &has), S_OK);
    EXPECT_TRUE(has);
    // The same pairs must give the same place as the first time. That holds only if the from
    // points are still read in the image's own coordinates and not in those of the map where the
    // image now lies.
    ASSERT_EQ(proc->Warp(points.get(), there.get(), 1, raster.get()), S_OK);
    EXPECT_TRUE(near(extentOf(raster), first));
}

TEST_F(RasterGeometryTest, AnAlignedImageIsPlacedAnewByTwoPoints) {
    const auto points = listed({{0, 0}, {10, 0}, {0, 10}}),
               there = listed({{left, top}, {left + 90, top}, {left, top + 90}}), two = listed({{0, 0}, {10, 0}}),
               turned = listed({{left + 70, top}, {left + 150, top + 60}});
    const Ref<ISpatialReference> zone = newReference(SpatialReference::fromCode(32633));
    check(there.query<IGeometry>()->putref_SpatialReference(zone.get()));
    Ref<IRaster> raster = full(image("i.tif"));
    ASSERT_EQ(proc->Warp(points.get(), there.get(), 1, raster.get()), S_OK);
    ASSERT_EQ(proc->StoreGeoreference(raster.get()), S_OK);
    raster = full(open("i.tif"));
    // The step (10, 0) becomes (80, 60), which has a length of 100: a scale of 10 and a turn of
    // about 37 degrees. Both from points are image coordinates, although the file already has a
    // place on the map.
    ASSERT_EQ(proc->FitTwoPointSimilarity(two.get(), turned.get(), raster.get()), S_OK);
    const Box2 wanted = extentOf(raster);
    ASSERT_EQ(proc->StoreGeoreference(raster.get()), S_OK);
    // Storing must not apply the edit a second time to the raster that is still open.
    EXPECT_TRUE(near(extentOf(raster), wanted));
    EXPECT_TRUE(near(extentOf(full(open("i.tif"))), wanted));
}

// Other programs see the result of the control points after each change, and no georeference after they are removed.
TEST_F(RasterGeometryTest, AllProgramsSeeWhereControlPointsLead) {
    image("up.tif");
    image("turned.tif");
    image("UP.TIF");
    const SpatialReference toldBefore = SpatialReference::fromCode(32631);  // some hosts tell it before the points
    // This file has a reference before it gets control points, and must have the same one again
    // after they are removed.
    check(image("told.tif").query<IGeoDatasetSchemaEdit>()->AlterSpatialReference(newReference(toldBefore).get()));
    GDALDataset* const from = GDALDataset::Open(path("up.tif").c_str());
    GDALClose(GetGDALDriverManager()->GetDriverByName("PNG")->CreateCopy(path("turned.png").c_str(), from, FALSE,
                                                                         nullptr, nullptr, nullptr));
    GDALClose(from);
    // What GDAL reads from a file: the six numbers of the transform and the code of the reference.
    struct Told {
        std::array<double, 6> t;
        int32_t code;
        bool operator==(const Told&) const = default;
    };
    const auto told = [&](const std::string& name) {
        const std::unique_ptr<GDALDataset> file(GDALDataset::Open(path(name).c_str()));
        // These values stay if the file has neither a transform nor a reference: the numbers of an
        // image without a place, and 0 for the code.
        Told found{{0, 1, 0, 0, 0, 1}, 0};
        file->GetGeoTransform(found.t.data());
        if (const OGRSpatialReference* map = file->GetSpatialRef())
            found.code = std::atoi(map->GetAuthorityCode(nullptr));
        // Rounding to six decimals makes it possible to compare the numbers with == below.
        for (double& number : found.t) number = std::round(number * 1e6) / 1e6;
        return found;
    };
    for (const char* const name : {"up.tif", "turned.tif", "turned.png", "UP.TIF", "told.tif"}) {
        SCOPED_TRACE(name);
        // Files whose names begin with a small t get a rotated transform, the others one with
        // north up.
        const double turn = *name == 't' ? 2 : 0;
        // The extent before any control points, to which the file must return at the end.
        const Box2 alone = extentOf(full(open(name)));
        // The second round moves the points by 100 and changes the reference, so leftovers of the
        // first round would show.
        for (const double shift : {0.0, 100.0}) {
            // The first point is the outer corner of the upper left pixel, since whole numbers are
            // pixel centres and y falls with the rows. Ten columns lead 90 east and 10 * turn
            // north, ten rows 10 * turn east and 90 south. Divided by ten, these are the numbers
            // 9, turn, turn and -9 expected from GDAL.
            const auto points = listed({{-0.5, 0.5}, {9.5, 0.5}, {-0.5, -9.5}}),
                       there = listed({{left + shift, top},
                                       {left + shift + 90, top + 10 * turn},
                                       {left + shift + 10 * turn, top - 90}});
            const int32_t code = shift > 0 ? 32632 : 32633;
            check(there.query<IGeometry>()->putref_SpatialReference(
                newReference(SpatialReference::fromCode(code)).get()));
            const Ref<IRaster> raster = full(open(name));
            ASSERT_EQ(proc->Warp(points.get(), there.get(), 1, raster.get()), S_OK);
            const Box2 wanted = extentOf(raster);
            ASSERT_EQ(proc->StoreGeoreference(raster.get()), S_OK);
            EXPECT_EQ(told(name), (Told{{left + shift, 9, turn, top, turn, -9}, code}));
            EXPECT_TRUE(near(extentOf(raster), wanted));
            ASSERT_EQ(proc->StoreGeoreference(raster.get()), S_OK) << "hosts may store twice";
            EXPECT_TRUE(near(extentOf(full(open(name))), wanted));
            EXPECT_TRUE(*name != 'U' || std::filesystem::exists(path("UP.tfw"))) << "GDAL knows no UP.TFw";
        }
        const Ref<IRaster> raster = full(open(name));
        // Index -1 means the transform that came with the dataset; the raster was just opened and
        // has no edits of its own.
        ASSERT_EQ(proc.query<IRasterGeometryProc4>()->RemoveTransform(raster.get(), -1), S_OK);
        ASSERT_EQ(proc->StoreGeoreference(raster.get()), S_OK);
        EXPECT_TRUE(near(extentOf(full(open(name))), alone));
        EXPECT_EQ(told(name).code, name == std::string("told.tif") ? toldBefore.code() : 0);
        // Without a georeference GDAL may tell either sign for the height of a cell, so only its
        // size is checked.
        EXPECT_EQ(std::abs(told(name).t[5]), 1);
    }

    // A transform that isn't affine can't be stored as six numbers, and the old ones would be wrong.
    const auto points = listed({{0, 0}, {9, 0}, {0, -9}, {9, -9}, {20, -5}, {5, -15}}),
               first = listed({{left, top},
                               {left + 90, top},
                               {left, top - 90},
                               {left + 90, top - 90},
                               {left + 200, top - 50},
                               {left + 50, top - 150}}),
               bent = listed({{left, top},
                              {left + 90, top},
                              {left, top - 90},
                              {left + 90, top - 90},
                              {left + 240, top - 50},
                              {left + 50, top - 190}});
    // The affine points scale everything by 10. The bent ones take 20 to 240 instead of 200 and
    // -15 to -190 instead of -150, and six pairs are just enough for the second order. The last
    // round goes back to affine points, so the six numbers must also reappear after they were
    // gone.
    for (const auto& [there, order] : {std::pair(first, 1), {bent, 2}, {first, 1}}) {
        check(there.query<IGeometry>()->putref_SpatialReference(newReference(SpatialReference::fromCode(32633)).get()));
        const Ref<IRaster> raster = full(open("up.tif"));
        ASSERT_EQ(proc->Warp(points.get(), there.get(), order, raster.get()), S_OK);
        const Box2 wanted = extentOf(raster);
        ASSERT_EQ(proc->StoreGeoreference(raster.get()), S_OK);
        // With a second-order transform, GDAL must find no reference, while the library itself
        // still opens the raster in its right place.
        EXPECT_EQ(told("up.tif").code, order == 1 ? 32633 : 0);
        EXPECT_TRUE(near(extentOf(full(open("up.tif"))), wanted, 20));
    }
}

TEST_F(RasterGeometryTest, FunctionRastersKeepTheirPlaceInTheirFile) {
    const auto arguments = create<IRasterFunctionArguments>(classes::GeometricFunctionArguments);
    const auto chain = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    const Ref<IRasterDataset> file = make("a.tif");
    check(arguments->PutValue(Bstr("Raster"), Variant(Ref<IUnknown>(file)).get()));
    check(chain->Init(create<IUnknown>(classes::GeometricFunction).get(), arguments.get()));
    // The chain gets a file of its own, which is where StoreGeoreference can later write its
    // place.
    check(chain.query<IFunctionRasterFile>()->Save(Bstr(path("a.qfr")), nullptr));
    // Each round shifts by just 10. The total of 20 in the second shows that it starts from the
    // place stored in the first.
    for (const double moved : {10, 20}) {
        const Ref<IRaster> raster = full(chain.query<IRasterDataset>());
        ASSERT_EQ(proc->Shift(10, 0, raster.get()), S_OK);
        ASSERT_EQ(proc->StoreGeoreference(raster.get()), S_OK);
        // A second object reads the file from disk, so it can't share the state of the chain in
        // memory.
        const auto again = create<IRasterDataset>(classes::FunctionRasterDataset);
        check(again->OpenFromFile(Bstr(path("a.qfr"))));
        const Box2 there{whole.xMin + moved, whole.yMin, whole.xMax + moved, whole.yMax};
        EXPECT_TRUE(near(extentOf(full(again)), there));
        // The chain that is already open must know the new place too, not just its file.
        EXPECT_TRUE(near(extentOf(full(chain.query<IRasterDataset>())), there));
    }
    EXPECT_TRUE(near(extentOf(full(file)), whole)) << "the raster below stays where it is";
}

// At this latitude a degree of longitude is half as long as one of latitude.
TEST_F(RasterGeometryTest, TheTopOfAnImageInDegreesIsToldAsPeopleSeeIt) {
    image("degrees.tif");
    constexpr double small = 1e-4;  // rows run to the south-east, columns to the north-east
    // A column leads two units east and one north, a row two east and one south. At latitude 60,
    // two units of longitude are as long as one of latitude, so on the ground both directions lie
    // at 45 degrees.
    double t[6]{15, 2 * small, 2 * small, 60, small, -small};
    GDALDataset* const file = GDALDataset::Open(path("degrees.tif").c_str(), GDAL_OF_UPDATE);
    OGRSpatialReference degrees;
    degrees.importFromEPSG(4326);
    ASSERT_EQ(file->SetGeoTransform(t), CE_None);
    ASSERT_EQ(file->SetSpatialRef(&degrees), CE_None);
    GDALClose(file);
    const Ref<IRasterDataset> dataset = open("degrees.tif");
    const auto space = create<IImageCoordinateSystemHelper>(classes::ImageCoordinateSystemHelper);
    check(space->putref_Dataset(dataset.get()));
    Ref<IEnvelope> extent;
    check(dataset.query<IGeoDataset>()->get_Extent(extent.out()));
    double angle = 0;
    ASSERT_EQ(space->ComputeTopAngle(extent.get(), &angle), S_OK);
    // Taken from the plain numbers, the angle between north and the top would be about 63 degrees.
    // The tolerance allows for the slight change of latitude within the image.
    EXPECT_NEAR(angle, 45, 0.2);
}

// The rows of this image run north and its columns east. It can be shown as it was taken, or with north up.
TEST_F(RasterGeometryTest, RastersAreShownInTheSpaceOfTheirImage) {
    image("turned.tif");
    // Here x grows by one cell per row and y by one cell per column, so a row of pixels leads
    // north and the next row lies east of it.
    double t[6]{left, 0, cell, top, cell, 0};
    GDALDataset* const file = GDALDataset::Open(path("turned.tif").c_str(), GDAL_OF_UPDATE);
    OGRSpatialReference utm;
    utm.importFromEPSG(32633);
    ASSERT_EQ(file->SetGeoTransform(t), CE_None);
    ASSERT_EQ(file->SetSpatialRef(&utm), CE_None);
    GDALClose(file);
    // Both ways to show the image are tried with the plain dataset and with one behind a geometric
    // function. The pixels shown must be the same for both.
    for (const auto& [topup, isSwitched] :
         {std::pair{VARIANT_FALSE, false}, {VARIANT_TRUE, false}, {VARIANT_FALSE, true}, {VARIANT_TRUE, true}}) {
        Ref<IRasterDataset> dataset = open("turned.tif");
        if (isSwitched) {  // the raster shows the image's own pixels already
            const auto arguments = create<IRasterFunctionArguments>(classes::GeometricFunctionArguments);
            const auto chain = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
            check(arguments->PutValue(Bstr("Raster"), Variant(Ref<IUnknown>(dataset)).get()));
            check(chain->Init(create<IUnknown>(classes::GeometricFunction).get(), arguments.get()));
            dataset = chain.query<IRasterDataset>();
        }
        const auto space = create<IImageCoordinateSystemHelper>(classes::ImageCoordinateSystemHelper);
        check(space->put_Topup(topup));
        check(space->putref_Dataset(dataset.get()));
        // This is set after the dataset, for the case where the raster already shows the pixels of
        // the image.
        if (isSwitched) check(space->put_Enabled(VARIANT_TRUE));
        const Ref<IRaster> raster = full(dataset);
        ASSERT_EQ(space->ApplyToRaster(raster.get()), S_OK);
        int32_t width = 0, height = 0;
        check(raster.query<IRasterProps>()->get_Width(&width));
        check(raster.query<IRasterProps>()->get_Height(&height));
        // As it was taken, the image has 30 columns and 20 rows. With north up, its 20 rows become
        // the columns.
        EXPECT_EQ(std::pair(width, height), topup ? std::pair(20, 30) : std::pair(30, 20));
        const Ref<IPixelBlock> block = read(raster, 0, 0, width, height);
        const auto pixels = planesOf(block.get())[0].as<uint8_t>();
        // With north up, column 3 is row 3 of the image, and row 2 is its column 29 - 2 = 27,
        // which gives 27 + 24 = 51. As taken, the pixel is its own: 3 + 16 = 19.
        EXPECT_EQ(pixels.at(3, 2), topup ? 27 + 3 * 8 : 3 + 2 * 8);
    }
}

TEST_F(RasterGeometryTest, ShapesLieInTheSpaceOfAnImage) {
    const Ref<IRaster> raster = full(make("a.tif"));
    const auto utm = newReference(SpatialReference::fromCode(32633));
    const auto turn = create<IPolynomialXform>(classes::PolynomialXform);
    check(turn->putref_SpatialReference(utm.get()));
    // Both directions are set by hand, and neither follows from the other. The reverse gets the
    // opposite of each step in the same order of calls, yet it has to undo the move first and the
    // rotation last, as the values below require.
    for (const auto direction : {TransformForward, TransformReverse}) {  // a rotated image of 60 x 40 pixels of 10 m
        const bool forward = direction == TransformForward;
        check(turn->Rotate(direction, nullptr, forward ? 90 : -90));
        check(turn->Scale(direction, forward ? 10 : 0.1, forward ? 10 : 0.1));
        check(turn->Move(direction, forward ? left : -left, forward ? top : -top));
    }
    const auto space = create<IImageCoordinateSystem>(classes::ImageCoordinateSystem);
    const auto place = newPoint({left + 100, top + 50}, utm.get());
    // Without a transform, the space can't lead anywhere yet. The calls after this one complete
    // it.
    EXPECT_EQ(space->TransformGeometry(0, place.get()), E_FAIL);
    check(space->put_Name(Bstr("picture")));
    check(space->putref_GeodataXform(turn.get()));
    // 60 columns and 40 rows, with pixel centres at whole numbers: the half pixels are the outer
    // edges, and y is negative below the first row.
    check(space->putref_NativeExtent(newEnvelope({-0.5, -39.5, 59.5, 0.5}).get()));
    check(space->put_CellSize(newPnt(1, 1).get()));

    ASSERT_EQ(place->Project(space.get()), S_OK);
    double x = 0, y = 0, column = 0, row = 0;
    check(place->QueryCoords(&x, &y));
    // Forward, the image point (5, -10) is turned to (10, 5), scaled to (100, 50) and moved to
    // (left + 100, top + 50). This is the same way back.
    EXPECT_NEAR(x, 5, 1e-6);
    EXPECT_NEAR(y, -10, 1e-6);
    // Rows count downwards, so the sign of y changes: -10 is row 10.
    ASSERT_EQ(space->ToPixel(x, y, &column, &row), S_OK);
    EXPECT_NEAR(column, 5, 1e-6);
    EXPECT_NEAR(row, 10, 1e-6);
    ASSERT_EQ(place->Project(utm.get()), S_OK);
    check(place->QueryCoords(&x, &y));
    EXPECT_NEAR(x, left + 100, 1e-6);
    double width = 0, height = 0;
    // The point is in map coordinates again at this step, and one pixel there measures 10 m.
    ASSERT_EQ(space->ComputeCellSizeAt(place.get(), VARIANT_FALSE, &width, &height), S_OK);
    EXPECT_NEAR(width, 10, 1e-6);

    // A coordinate transform also leads to the image space and back.
    const auto way = create<ICoordinateXform2>(classes::CoordinateXform);
    check(way->putref_InputSpatialReference(utm.get()));
    check(way->putref_SpatialReference(space.get()));
    // The 30 units from south to north become 3 columns, from 5 to 8. The 20 units from west to
    // east become 2 rows, from -10 down to -12, so the western edge turns into yMax.
    const Ref<IEnvelope> area = newEnvelope({left + 100, top + 50, left + 120, top + 80}, utm.get());
    ASSERT_EQ(way->TransformExtent(TransformForward, area.get()), S_OK);
    const Box2 inside = boxOf(area.get());
    EXPECT_NEAR(inside.xMin, 5, 1e-6);
    EXPECT_NEAR(inside.yMax, -10, 1e-6);
    // The transform changes the envelope in place, so this call starts from the image coordinates
    // of the one before.
    ASSERT_EQ(way->TransformExtent(TransformReverse, area.get()), S_OK);
    EXPECT_NEAR(boxOf(area.get()).yMax, top + 80, 1e-6);

    const auto copy = create<IImageCoordinateSystem>(classes::ImageCoordinateSystem);
    VARIANT_BOOL same = VARIANT_TRUE;
    Bstr text;
    int32_t bytes = 0;
    ASSERT_EQ(space.query<IVEXASpatialReference>()->ExportToVEXASpatialReference(text.out(), &bytes), S_OK);
    // The text is read into a new object, so equality can't come from state it already had.
    const auto read = create<IVEXASpatialReference>(classes::ImageCoordinateSystem);
    ASSERT_EQ(read->ImportFromVEXASpatialReference(text), S_OK);
    EXPECT_EQ(read.query<ISpatialReference>()->IsSame(space.get(), &same), S_OK);
    EXPECT_EQ(read->ImportFromVEXASpatialReference(Bstr("<Other/>")), E_INVALIDARG);
    // The copy is still empty, so the two differ. The difference is told twice, by S_FALSE and
    // through the flag.
    EXPECT_EQ(copy->IsSame(space.get(), &same), S_FALSE);
    EXPECT_FALSE(same);
    ASSERT_EQ(copy.query<IClone>()->Assign(space.query<IClone>().get()), S_OK);
    EXPECT_EQ(copy->IsSame(space.get(), &same), S_OK);

    // An image of four degrees across the date line, where longitudes are ambiguous.
    const auto degrees = newReference(SpatialReference::fromCode(4326));
    const auto far = create<IPolynomialXform>(classes::PolynomialXform);
    check(far->putref_SpatialReference(degrees.get()));
    check(far->Move(TransformForward, 178, 10));
    check(far->Move(TransformReverse, -178, -10));
    const auto across = create<IImageCoordinateSystem>(classes::ImageCoordinateSystem);
    check(across->putref_GeodataXform(far.get()));
    check(across->putref_NativeExtent(newEnvelope({0, 0, 4, 4}).get()));
    // The extent runs on past 180 to 182 instead of jumping to -178. It tells which of the
    // equivalent longitudes the image uses.
    check(across->putref_Extent(newEnvelope({178, 10, 182, 14}, degrees.get()).get()));
    // Both numbers name the same meridian. The space has to read -179 as 181, and 181 - 178 gives
    // column 3 in both rounds; without that, the first would land 360 units away.
    for (const double longitude : {-179.0, 181.0}) {
        const Ref<IGeometry> spot = newGeometry(polygonOf({longitude, 11, longitude + 0.5, 12}), degrees.get());
        ASSERT_EQ(spot->Project(across.get()), S_OK);
        const Box2 there = vexa::extentOf(shapeOf(spot.get()));
        EXPECT_NEAR(there.xMin, 3, 1e-6) << longitude;
        // The upper edge of the polygon is at latitude 12, and the image starts at 10.
        EXPECT_NEAR(there.yMax, 2, 1e-6);
    }
}

}  // namespace
}  // namespace vexa
