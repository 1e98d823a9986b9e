// Rasters whose cells aren't aligned with the map: reading them in map coordinates gives the same pixels as GDAL's
// warper.
#include <vexa/raster_geometry.h>
#include <vexa/raster_xformer.h>
#include <vexa/satellite.h>

#include "dataset/test_ramps.h"
#include "platform/com/numbers.h"
#include "platform/core/path.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/raster_grid.h"
#include "xform/through.h"
#include "xform/transform_chain.h"

#include <gdal_priv.h>
#include <gdal_utils.h>

#include <cmath>
#include <fstream>
#include <functional>
#include <latch>
#include <map>
#include <thread>

namespace vexa {
namespace {

// Each test writes the same picture with a georeference of its own, opens it through the library
// and lets GDAL warp the file to the same grid. GDAL's answer is the expected one, so few tests
// contain pixel values themselves.
class PlacedReadTest : public RampFolder {
protected:
    // Other numbers here depend on this size: the offsets and scales of the RPC model are half of
    // it (150 and 100), and the control points are spread over 300 by 200.
    static constexpr int width = 300, height = 200;

    // An image of 8-bit pixels in which neighbours differ.
    std::string image(const char* name, const std::function<void(GDALDataset&)>& place) {
        // The drivers must be registered before GTiff can be looked up. Doing so again for each
        // image does no harm.
        GDALAllRegister();
        GDALDataset* const made = GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
            path(name).c_str(), width, height, 1, GDT_Byte, nullptr);
        std::vector<uint8_t> pixels;
        // The two waves add up to values from 8 to 248, so the cast to a byte never wraps. They
        // repeat after about 57 columns and 44 rows; a picture read from the wrong place therefore
        // differs nearly everywhere.
        for (int row = 0; row < height; ++row)
            for (int column = 0; column < width; ++column)
                pixels.push_back(static_cast<uint8_t>(128 + 60 * std::sin(column / 9.0) + 60 * std::cos(row / 7.0)));
        EXPECT_EQ(made->GetRasterBand(1)->RasterIO(GF_Write, 0, 0, width, height, pixels.data(), width, height,
                                                   GDT_Byte, 0, 0),
                  CE_None);
        // The georeference is added while the file is still open. Closing it writes everything to
        // disk, so the path may be opened by others only after that.
        place(*made);
        GDALClose(made);
        return path(name);
    }
    static OGRSpatialReference utm() {
        OGRSpatialReference reference;
        reference.importFromEPSG(32633);
        reference.SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
        return reference;
    }

    // An RPC model, as names and values, whose image depends on the height of the ground.
    static std::vector<std::pair<std::string, std::string>> suppliersModel() {
        // The middle of an image with cells of 10 m whose upper left corner is at 500000, 5500000:
        // half of 300 columns is 1500 m, half of 200 rows is 1000 m. RPC models count in degrees,
        // so the point is converted in place before it becomes LONG_OFF and LAT_OFF.
        Coord middle{501500, 5499000};
        Projection(SpatialReference::fromCode(32633), SpatialReference::fromCode(4326)).apply({&middle, 1});
        std::vector<std::pair<std::string, std::string>> model{{"LINE_OFF", "100"},
                                                               {"SAMP_OFF", "150"},
                                                               {"HEIGHT_OFF", "300"},
                                                               {"LINE_SCALE", "100"},
                                                               {"SAMP_SCALE", "150"},
                                                               {"LAT_SCALE", "0.009"},
                                                               {"LONG_SCALE", "0.021"},
                                                               {"HEIGHT_SCALE", "500"},
                                                               {"LAT_OFF", numberText(middle.y)},
                                                               {"LONG_OFF", numberText(middle.x)}};
        // Each list begins with the constant and the factors of longitude, latitude and height.
        // Lines thus grow southwards and samples eastwards. At the middle, ground 500 m above
        // HEIGHT_OFF has the scaled height 1 and moves the image by about 0.05 * 100 = 5 lines and
        // 0.1 * 150 = 15 samples.
        const double lists[][6]{{0, 0, -1, 0.05, 0.02}, {1, 0, 0, 0.01}, {0, 1, 0.1, 0.1, 0, 0.01}, {1, 0, 0, 0.01}};
        const char* const names[]{"LINE_NUM_COEFF", "LINE_DEN_COEFF", "SAMP_NUM_COEFF", "SAMP_DEN_COEFF"};
        for (int list = 0; list < 4; ++list) {
            std::string numbers;
            // A polynomial has 20 coefficients. The table above holds at most six of them, and the
            // others are written as zeros.
            for (int i = 0; i < 20; ++i) numbers += numberText(i < 6 ? lists[list][i] : 0) + " ";
            model.emplace_back(names[list], numbers);
        }
        return model;
    }

    // The same grid read by GDAL, without approximation; in UTM, unless `more` names another reference.
    static std::vector<uint8_t> warped(const std::string& file, const Box2& box, int columns, int rows,
                                       const std::string& more) {
        // An error threshold of 0 makes GDAL transform each pixel exactly instead of interpolating
        // between a few. The alpha band tells which pixels of the target were covered by the
        // source.
        std::string line = "-of MEM -et 0 -dstalpha " + more;
        if (more.find("-t_srs") == std::string::npos) line += " -t_srs EPSG:32633";
        line += " -ts " + std::to_string(columns) + " " + std::to_string(rows) + " -te";
        for (const double side : {box.xMin, box.yMin, box.xMax, box.yMax}) line += " " + numberText(side);
        // The line is cut at blanks, so neither a path nor an option in it may contain one. The
        // list points into these words, which must therefore stay unchanged until the options are
        // made; the null pointer marks its end.
        const std::vector<std::string> words = splitList(line, " ");
        std::vector<char*> list;
        for (const std::string& word : words) list.push_back(const_cast<char*>(word.c_str()));
        list.push_back(nullptr);
        GDALWarpAppOptions* const options = GDALWarpAppOptionsNew(list.data(), nullptr);
        GDALDatasetH source = GDALOpen(file.c_str(), GA_ReadOnly);
        GDALDatasetH target = GDALWarp("", nullptr, 1, &source, options, nullptr);
        // Room for two bands, one after the other: for 30 by 40 cells the pixels take bytes 0 to
        // 1199, and the validity of cell n is at 1200 + n.
        std::vector<uint8_t> result(static_cast<size_t>(columns) * rows * 2);
        EXPECT_EQ(GDALDatasetRasterIO(target, GF_Read, 0, 0, columns, rows, result.data(), columns, rows, GDT_Byte, 2,
                                      nullptr, 0, 0, 0),
                  CE_None);
        GDALClose(target);
        GDALClose(source);
        GDALWarpAppOptionsFree(options);
        return result;  // the pixels, followed by their validity
    }

    void save(const Ref<IRaster>& raster, const char* name) {
        Ref<IDataset> saved;
        check(raster.query<ISaveAs>()->SaveAs(Bstr(name), place.get(), Bstr("TIFF"), saved.out()));
    }

    // The name of the resampling method is appended to `more`, so this must end with "-r". The
    // grid is the raster's own, and GDAL is asked for exactly that one: the comparison is about
    // content, while a wrong extent shows only in too few common pixels.
    void compare(const Ref<IRaster>& raster, const std::string& file, const std::string& more = "-r") {
        const auto props = raster.query<IRasterProps>();
        Ref<IEnvelope> extent;
        int32_t columns = 0, rows = 0;
        check(props->get_Extent(extent.out()));
        check(props->get_Width(&columns));
        check(props->get_Height(&rows));
        // Nearest neighbours are copied, so they must agree exactly. Bilinear values are computed
        // and rounded, which may make a difference of one.
        for (const auto& [method, name, most] :
             {std::tuple{ResampleNearest, "near", 0}, {ResampleBilinear, "bilinear", 1}}) {
            check(raster->put_ResampleMethod(method));
            const std::vector<uint8_t> theirs = warped(file, boxOf(extent.get()), columns, rows, more + " " + name);
            size_t seen = 0, wrong = 0;
            // Blocks of odd sizes and origins must join without a seam.
            for (int32_t top = 0; top < rows; top += 71)
                for (int32_t left = 0; left < columns; left += 53) {
                    // The blocks at the right and lower edges are cut to what is left. In a grid
                    // of 300 columns the last block would start at 265 and be 35 wide.
                    const Ref<IPixelBlock> block =
                        read(raster, left, top, std::min(53, columns - left), std::min(71, rows - top));
                    const Plane plane = planeOf(block.get(), 0);
                    const auto view = plane.as<uint8_t>();
                    for (int32_t y = 0; y < view.height; ++y)
                        for (int32_t x = 0; x < view.width; ++x) {
                            const size_t at = static_cast<size_t>(top + y) * static_cast<size_t>(columns) +
                                              static_cast<size_t>(left + x);
                            const bool valid = theirs[at + theirs.size() / 2] != 0;
                            // Where either side has no pixel, only the validity is compared: it is
                            // an error if one side has a value and the other doesn't, and nothing
                            // to count if both are empty.
                            if (!valid || !view.isValid(x, y)) {
                                wrong += valid != view.isValid(x, y);
                                continue;
                            }
                            ++seen;
                            wrong += std::abs(view.at(x, y) - theirs[at]) > most;
                        }
                }
            // At least half of the image's 60000 pixels must have been compared, as otherwise two
            // empty pictures would pass.
            EXPECT_GT(seen, static_cast<size_t>(width * height / 2));
            EXPECT_LT(wrong, seen / 500) << name;  // a place may lie on the line between two cells
        }
    }
};

TEST_F(PlacedReadTest, TurnedFilesLieInTheMap) {
    const std::string file = image("turned.tif", [](GDALDataset& made) {
        const double c = 10 * std::cos(0.35), s = 10 * std::sin(0.35);
        // A column moves by (c, s) and a row by (s, -c). These steps are at right angles and both
        // 10 long, so the image is turned by 0.35 radians, about 20 degrees, but neither sheared
        // nor stretched.
        double t[]{500000, c, s, 5500000, s, -c};
        made.SetGeoTransform(t);
        const OGRSpatialReference reference = utm();
        made.SetSpatialRef(&reference);
    });
    const Ref<IRasterDataset> dataset = open("turned.tif");
    Ref<IGeodataXform> xform;
    check(dataset.query<IGeoDataset2>()->get_GeodataXform(xform.out()));
    EXPECT_TRUE(xform);
    const Ref<IRaster> raster = full(dataset);
    compare(raster, file);

    // The raster's own transformer gives the same pixels in any grid.
    Ref<IUnknown> made;
    check(raster.query<IRaster2>()->get_RasterXformer(made.out()));
    const auto reader = made.query<IRasterXformer>();
    ASSERT_TRUE(reader);
    // The part is 600 wide and 400 high. Cells of 20 by 10 divide it into 30 columns and 40 rows,
    // a grid that is neither that of the file nor that of the raster.
    const Box2 part{500600, 5498900, 501200, 5499300};
    check(reader->put_Extent(newEnvelope(part).get()));
    check(reader->put_CellSize(newPnt(20, 10).get()));
    int32_t columns = 0, rows = 0;
    check(reader->get_Width(&columns));
    check(reader->get_Height(&rows));
    EXPECT_EQ(columns, 30);
    EXPECT_EQ(rows, 40);
    const Ref<IPixelBlock> block = newPixelBlock({1, columns, rows, PT_U8});
    ASSERT_EQ(reader->Read(newPnt(0, 0).get(), block.get()), S_OK);
    const std::vector<uint8_t> theirs = warped(file, part, columns, rows, "-r bilinear");
    const auto ours = planeOf(block.get(), 0).as<uint8_t>();
    for (int32_t y = 0; y < rows; ++y)
        for (int32_t x = 0; x < columns; ++x)
            EXPECT_NEAR(ours.at(x, y), theirs[static_cast<size_t>(y * columns + x)], 1) << x << ' ' << y;
    // A second transformer reads the bands' own cells through the reader of the first.
    Ref<IPixelReader2> cells;
    check(reader.query<IRasterXformer2>()->get_PixelReader(cells.out()));
    const auto second = create<IRasterXformer2>(classes::RasterXformer);
    check(second->Init(raster.get()));
    ASSERT_EQ(second->putref_PixelReader(cells.get()), S_OK);
    // Setting the reader that is already in place changes nothing, which S_FALSE tells.
    EXPECT_EQ(second->putref_PixelReader(cells.get()), S_FALSE);
    check(second->put_Extent(newEnvelope(part).get()));
    check(second->put_CellSize(newPnt(20, 10).get()));
    const Ref<IPixelBlock> again = newPixelBlock({1, columns, rows, PT_U8});
    ASSERT_EQ(second->Read(newPnt(0, 0).get(), again.get()), S_OK);
    EXPECT_EQ(planeOf(again.get(), 0).as<uint8_t>().at(15, 20), ours.at(15, 20));
    check(second->putref_PixelResampler(create<IPixelResampler>(classes::RGB32PixelResampler).get()));
    ASSERT_EQ(second->Read(newPnt(0, 0).get(), again.get()), S_OK);
    for (int32_t x = 0; x < columns; ++x)
        EXPECT_EQ(planeOf(again.get(), 0).as<uint8_t>().at(x, 20), ours.at(x, 20)) << "it is bilinear, too";
    // The first call takes away the transform the reader had; the second finds nothing left to
    // remove.
    EXPECT_EQ(reader->putref_GeodataXform(nullptr), S_OK);
    EXPECT_EQ(reader->putref_GeodataXform(nullptr), S_FALSE);
    EXPECT_EQ(reader->put_CellSize(newPnt(0, 1).get()), E_INVALIDARG);
    // Update accepts only the raster the transformer was made for. Another one is refused even if
    // it comes from the same dataset.
    EXPECT_EQ(reader->Update(full(dataset).get()), E_UNEXPECTED);
    // The raster passed here is a temporary that ends with the statement, and the transformer
    // doesn't keep it alive. Update then has no raster to match, not even the one from the earlier
    // Init.
    check(second->Init(full(dataset).get()));
    EXPECT_EQ(second->Update(raster.get()), E_UNEXPECTED) << "its own raster is gone";
}

TEST_F(PlacedReadTest, ManyThreadsFindTheWayToTheMapAtOnce) {
    image("turned.tif", [](GDALDataset& made) {
        double t[]{500000, 10, 2, 5500000, 2, -10};
        made.SetGeoTransform(t);
    });
    std::atomic<int> wrong = 0;
    // A race shows only now and then, hence the many rounds. The dataset is opened anew in each,
    // as the transform is worked out on demand and later calls would find it ready.
    for (int round = 0; round < 200; ++round) {
        const Ref<IRasterDataset> dataset = open("turned.tif");  // its transform hasn't been asked for yet
        // The latch lets the threads go once all eight have arrived, so its count must equal their
        // number; with fewer threads they would wait forever. It is declared before the threads
        // because these are joined first at the end of the round and still use it until then.
        std::latch start(8);
        std::vector<std::jthread> threads;
        for (int t = 0; t < 8; ++t)
            threads.emplace_back([&] {
                Ref<IGeodataXform> xform;
                start.arrive_and_wait();
                if (dataset.query<IGeoDataset2>()->get_GeodataXform(xform.out()) != S_OK || !xform) ++wrong;
            });
    }
    EXPECT_EQ(wrong, 0);
}

TEST_F(PlacedReadTest, RastersTellTheirPlaceWhileAnotherThreadMovesThem) {
    make("a.tif");
    const Ref<IRaster> raster = full(open("a.tif"));
    std::atomic<bool> isMoving = true;
    std::atomic<int> wrong = 0;
    std::vector<std::jthread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&] {
            // The readers don't care which of the two references is in force at the moment. They
            // only demand that each call succeeds and that the pixel width is positive, so a
            // half-changed state counts as wrong.
            while (isMoving) {
                double width = 0;
                Ref<IEnvelope> all, analysis;
                wrong += raster.query<IRasterAnalysisProps>()->get_PixelWidth(&width) != S_OK || !(width > 0);
                wrong += raster.query<IRasterAnalysisProps>()->get_AnalysisExtent(analysis.out()) != S_OK;
                wrong += raster.query<IRasterDefaultProps>()->get_DefaultUnionExtent(all.out()) != S_OK;
            }
        });
    // Degrees and Web Mercator take turns, so each step really moves the raster and makes its
    // place be worked out again.
    for (int i = 0; i < 60; ++i)
        check(raster.query<IRasterProps>()->put_SpatialReference(
            newReference(SpatialReference::fromCode(i % 2 ? 3857 : 4326)).get()));
    // The flag must fall before the threads are cleared, because clearing joins them and they run
    // until they see it.
    isMoving = false;
    threads.clear();
    EXPECT_EQ(wrong, 0);
}

TEST_F(PlacedReadTest, WhatLiesInTheMapNeedsNoTransform) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    Ref<IRasterBand> band;
    check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
    // The band is asked as well as its dataset. Both must succeed with a null transform, which
    // callers have to take as lying upright in the map.
    for (const auto& placed : {dataset.query<IGeoDataset2>(), band.query<IGeoDataset2>()}) {
        Ref<IGeodataXform> xform;
        EXPECT_EQ(placed->get_GeodataXform(xform.out()), S_OK);
        EXPECT_FALSE(xform);
    }
}

// Extent and pixels are placed by the datum transformations that held at that time, whatever is chosen later.
TEST_F(PlacedReadTest, RastersKeepTheDatumTransformationsOfTheirPlace) {
    const std::string file = image("old.tif", [](GDALDataset& made) {
        // The cells are 1 m wide and the reference has another datum than UTM on WGS 84. Placing
        // the image in UTM therefore needs a datum transformation, and the choice of it moves the
        // extent.
        double t[]{5500000, 1, 0, 5500000, 0, -1};
        OGRSpatialReference reference;
        reference.importFromEPSG(31469);
        made.SetGeoTransform(t);
        made.SetSpatialRef(&reference);
    });
    // Each call opens a new raster and places it with the defaults that hold at that moment.
    const auto inUtm = [&] {
        const Ref<IRaster> raster = full(open("old.tif"));
        check(
            raster.query<IRasterProps>()->put_SpatialReference(newReference(SpatialReference::fromCode(32633)).get()));
        return raster;
    };
    const auto extentOf = [](const Ref<IRaster>& raster) {
        Ref<IEnvelope> extent;
        check(raster.query<IRasterProps>()->get_Extent(extent.out()));
        return boxOf(extent.get());
    };
    const Ref<IRaster> early = inUtm();
    const auto factory = create<ISpatialReferenceFactory>(classes::SpatialReferenceFactory);
    Ref<IDatumTransformation> coarse;
    Ref<IGeoTransformationOperationSet> defaults;
    check(factory->CreateTransformation(1673, coarse.out()));
    check(factory->get_DefaultTransformations(defaults.out()));
    check(defaults->Set(TransformForward, coarse.get()));
    const Box2 coarsely = extentOf(inUtm());
    // The defaults are shared, so the coarse transformation has to go before another raster is
    // placed; the comparison with a new one below, and whatever runs later, would otherwise use
    // it.
    check(defaults->Remove(TransformForward, coarse.get()));
    const Box2 best = extentOf(early);
    EXPECT_NE(best, coarsely);
    EXPECT_EQ(best, extentOf(inUtm()));

    const auto own = create<IGeoTransformationOperationSet>(classes::TransformationSet);
    // The set is still empty when the raster gets it. The transformation added afterwards must not
    // move the raster, neither its extent nor its pixels, until the same set is put a second time.
    check(early.query<IRaster2>()->putref_GeoTransformations(own.get()));
    check(own->Set(TransformForward, coarse.get()));
    EXPECT_EQ(extentOf(early), best);
    compare(early, file);
    check(early.query<IRaster2>()->putref_GeoTransformations(own.get()));
    EXPECT_EQ(extentOf(early), coarsely) << "it is placed anew";
}

TEST_F(PlacedReadTest, CopiesKeepTheirCells) {
    const std::string file = image("turned.tif", [](GDALDataset& made) {
        double t[]{500000, 9, 3, 5500000, 3, -9};
        made.SetGeoTransform(t);
    });
    save(full(open("turned.tif")), "copy.tif");
    double t[6];
    GDALDatasetH made = GDALOpen(path("copy.tif").c_str(), GA_ReadOnly);
    GDALGetGeoTransform(made, t);
    EXPECT_EQ(GDALGetRasterXSize(made), width);
    // This term says how far x moves from one row to the next. It is 3 in the source, so the copy
    // has the turned cells themselves and not an upright resampling of them.
    EXPECT_EQ(t[2], 3);
    GDALClose(made);

    // With another cell size the raster is upright.
    const Ref<IRaster> raster = full(open("turned.tif"));
    check(raster.query<IRasterProps>()->put_Width(100));
    save(raster, "upright.tif");
    made = GDALOpen(path("upright.tif").c_str(), GA_ReadOnly);
    GDALGetGeoTransform(made, t);
    EXPECT_EQ(GDALGetRasterXSize(made), 100);
    EXPECT_EQ(t[2], 0);
    GDALClose(made);
}

TEST_F(PlacedReadTest, SoDoThoseWithControlPoints) {
    const std::string file = image("points.tif", [](GDALDataset& made) {
        std::vector<GDAL_GCP> points(9);
        GDALInitGCPs(9, points.data());
        for (int i = 0; i < 9; ++i) {
            // The nine points form a grid of columns 0, 150, 300 and rows 0, 100, 200, which
            // includes the corners and the middle.
            const double column = i % 3 * 150, row = i / 3 * 100;
            points[i].dfGCPPixel = column;
            points[i].dfGCPLine = row;
            // The terms with products bend the image. At column 300 and row 200 they add 30 m to x
            // and 45 m to y, which is 3 and 4.5 cells, so a plain affine transform wouldn't pass
            // the comparison.
            points[i].dfGCPX = 500000 + 10 * column + 2 * row + 0.0005 * column * row;
            points[i].dfGCPY = 5500000 + column - 10 * row + 0.0005 * column * column;
        }
        const OGRSpatialReference reference = utm();
        made.SetGCPs(9, points.data(), &reference);
        // SetGCPs has made its own copy by now, so the points can be released before the file is
        // closed.
        GDALDeinitGCPs(9, points.data());
    });
    compare(full(open("points.tif")), file);
    // The file is opened anew for each step, so what is read back was really stored. The last code
    // is the first reference again, in which the comparison below expects the image.
    for (const int code : {32634, 32633}) {
        const Ref<ISpatialReference> other = newReference(SpatialReference::fromCode(code));
        check(open("points.tif").query<IGeoDatasetSchemaEdit>()->AlterSpatialReference(other.get()));
        Ref<ISpatialReference> now;
        check(open("points.tif").query<IGeoDataset>()->get_SpatialReference(now.out()));
        EXPECT_EQ(systemOf(now.get()).code(), code);
    }
    compare(full(open("points.tif")), file);
}

// People click the ticks along two edges of a sheet, each a little off. No point between them tells how far it bends.
TEST_F(PlacedReadTest, SheetsWithTwoRowsOfControlPointsLieFlat) {
    image("sheet.tif", [](GDALDataset& made) {
        std::vector<GDAL_GCP> points(8);
        GDALInitGCPs(8, points.data());
        for (int i = 0; i < 8; ++i) {
            const double column = i % 4 * 100, row = i / 4 * 200;
            // The remainders move each point by -1, 0 or 1 pixel, in another order for rows than
            // for columns. That is at most 10 m on the ground.
            points[i].dfGCPPixel = column + i * 7 % 3 - 1;
            points[i].dfGCPLine = row + i * 5 % 3 - 1;
            points[i].dfGCPX = 500000 + 10 * column;
            points[i].dfGCPY = 5500000 - 10 * row;
        }
        const OGRSpatialReference reference = utm();
        made.SetGCPs(8, points.data(), &reference);
        GDALDeinitGCPs(8, points.data());
    });
    // The sheet as it would be without the small errors: 300 columns and 200 rows of 10 m make
    // 3000 by 2000.
    const Box2 extent = gridOf(full(open("sheet.tif")).get()).extent(), sheet{500000, 5498000, 503000, 5500000};
    // Both boxes must hold each other once grown by 50 m, or five cells. One check alone would
    // accept an extent that is far too small or far too large.
    EXPECT_TRUE(sheet.grown(50, 50).holds(extent)) << extent.width() << " x " << extent.height();
    EXPECT_TRUE(extent.grown(50, 50).holds(sheet)) << extent.width() << " x " << extent.height();
}

// The supplier's RPC model counts more than a georeference in the file, which was computed without elevations. The
// model is stored in a text file beside the image or in the file's tags.
TEST_F(PlacedReadTest, SuppliersModelsCountMoreThanTheFile) {
    const auto model = suppliersModel();
    const std::string scene = image("scene.tif", [](GDALDataset& made) {
        // An ordinary upright georeference that lies roughly where the model does. If it were used
        // instead of the model, the comparison would fail, as it knows nothing of the slants and
        // products in the coefficients.
        double t[]{500000, 10, 0, 5500000, 0, -10};
        made.SetGeoTransform(t);
        const OGRSpatialReference reference = utm();
        made.SetSpatialRef(&reference);
    });
    std::ofstream text(path("scene_RPC.TXT"));
    for (const auto& [name, value] : model) {
        const std::vector<std::string> numbers = splitList(value, " ");
        // Single values are written under their plain name, such as "LINE_OFF: 100", and lists
        // with a number from 1 on, such as "LINE_NUM_COEFF_1: 0".
        for (size_t i = 0; i < numbers.size(); ++i)
            text << name << (numbers.size() > 1 ? "_" + std::to_string(i + 1) : "") << ": " << numbers[i] << '\n';
    }
    // The text must be on disk before the image is opened, since the model is looked for at that
    // time.
    text.close();
    // 300 is the HEIGHT_OFF of the model. GDAL is told to assume it for the whole ground so that
    // both sides use the same height.
    compare(full(open("scene.tif")), scene, "-rpc -to RPC_HEIGHT=300 -r");

    const std::string tagged = image("tagged.tif", [&](GDALDataset& made) {
        for (const auto& [name, value] : model) made.SetMetadataItem(name.c_str(), value.c_str(), "RPC");
    });
    // This file has the model only and no reference of its own, so its raster is in degrees and
    // GDAL has to be asked for these, too.
    compare(full(open("tagged.tif")), tagged, "-t_srs EPSG:4326 -rpc -to RPC_HEIGHT=300 -r");
}

// The model of a very small image is nearly affine. It must not be stored as an affine transform, as that would replace
// the file's own georeference.
TEST_F(PlacedReadTest, SmallSatelliteImagesThatAreMovedLeaveTheirFileWhereItLies) {
    // These entries replace those of the common model. Only the factors of latitude and longitude
    // remain, without height or products, and the scales shrink to some 22 m and 33 m, half of an
    // image of 200 by 300 cells of 0.22 m.
    const std::map<std::string, std::string> straight{{"LINE_NUM_COEFF", "0 0 -1 0"}, {"LINE_DEN_COEFF", "1 0 0 0"},
                                                      {"SAMP_NUM_COEFF", "0 1 0 0"},  {"SAMP_DEN_COEFF", "1 0 0 0"},
                                                      {"LAT_SCALE", "0.0002"},        {"LONG_SCALE", "0.00046"}};
    std::string zeros;
    // Sixteen zeros complete the four coefficients given above to the twenty of a polynomial.
    for (int i = 0; i < 16; ++i) zeros += " 0";
    double t[]{501467, 0.22, 0, 5499022, 0, -0.22};
    const std::string file = image("chip.tif", [&](GDALDataset& made) {
        made.SetGeoTransform(t);
        const OGRSpatialReference reference = utm();
        made.SetSpatialRef(&reference);
        for (const auto& [name, value] : suppliersModel()) {
            const auto own = straight.find(name);
            // Only the replaced lists need the zeros; the scales are single numbers, and entries
            // without a replacement are already complete.
            const std::string more = name.ends_with("COEFF") ? zeros : "";
            made.SetMetadataItem(name.c_str(), own == straight.end() ? value.c_str() : (own->second + more).c_str(),
                                 "RPC");
        }
    });
    const auto proc = create<IRasterGeometryProc>(classes::RasterGeometryProc);
    const Ref<IRaster> raster = full(open("chip.tif"));
    ASSERT_EQ(proc->Shift(100, 0, raster.get()), S_OK);
    ASSERT_EQ(proc->StoreGeoreference(raster.get()), S_OK);
    Ref<IGeodataXform> way;
    check(full(open("chip.tif")).query<IRaster2>()->get_GeodataXform(way.out()));
    // After storing, the file must still open with an RPC model inside its transform; an affine
    // one in its place would mean that the model was lost.
    EXPECT_TRUE(innerXform<IRPCXform>(way.get()));
    const std::unique_ptr<GDALDataset> stored(GDALDataset::Open(file.c_str()));
    // The array is filled again from the file, so the comparison shows what is stored there, not
    // the value set at the start. The shift by 100 must not have reached it.
    ASSERT_EQ(stored->GetGeoTransform(t), CE_None);
    EXPECT_EQ(t[0], 501467);
}

TEST_F(PlacedReadTest, SatellitesImagesComeBackToTheirPlaceAndLeaveIt) {
    image("scene.tif", [&](GDALDataset& made) {
        for (const auto& [name, value] : suppliersModel()) made.SetMetadataItem(name.c_str(), value.c_str(), "RPC");
    });
    const auto extentOf = [](const Ref<IRaster>& raster) {
        Ref<IEnvelope> extent;
        check(raster.query<IRasterProps>()->get_Extent(extent.out()));
        return boxOf(extent.get());
    };
    const auto proc = create<IRasterGeometryProc>(classes::RasterGeometryProc);
    const Ref<IRaster> raster = full(open("scene.tif"));
    const Box2 own = extentOf(raster);
    // Replaces the transform from the file by an affine one that has no sensor. Reset must find
    // the way back from there to the supplier's model, although the current transform has no part
    // of it.
    check(raster.query<IRaster2>()->put_GeodataXform(affineXform({1e-5, 0, 15, 0, 1e-5, 45}, nullptr).get()));
    ASSERT_EQ(proc->Shift(1, 0, raster.get()), S_OK);
    ASSERT_EQ(proc->Reset(raster.get()), S_OK);
    EXPECT_EQ(extentOf(raster), own) << "edits without a sensor know nothing of its heights";

    // Clearing goes further than Reset: the supplier's model is dropped as well. Once that is
    // stored, a newly opened raster must have the same extent and not fall back on the tags.
    ASSERT_EQ(proc.query<IRasterGeometryProc4>()->ClearTransforms(raster.get()), S_OK);
    const Box2 pixels = extentOf(raster);
    ASSERT_EQ(proc->StoreGeoreference(raster.get()), S_OK);
    EXPECT_EQ(extentOf(full(open("scene.tif"))), pixels);
}

// The images' own references are in degrees, so a catalog might resample them twice.
TEST_F(PlacedReadTest, CatalogsInAnyReferenceShowSatellitesImagesExactly) {
    const std::string file = image("scene.tif", [&](GDALDataset& made) {
        for (const auto& [name, value] : suppliersModel()) made.SetMetadataItem(name.c_str(), value.c_str(), "RPC");
    });
    // The catalog is in UTM, unlike the image. Going through a grid in degrees first would
    // resample the pixels twice, and the comparison with nearest neighbours allows no difference
    // in values.
    MosaicStore::create(path("Scenes.qmd"), SpatialReference::fromCode(32633)).add({file});
    compare(full(open("Scenes.qmd")), file, "-rpc -to RPC_HEIGHT=300 -r");
}

TEST_F(PlacedReadTest, SatellitesImagesLieOnTheGroundBelow) {
    const std::string file = image("scene.tif", [&](GDALDataset& made) {
        for (const auto& [name, value] : suppliersModel()) made.SetMetadataItem(name.c_str(), value.c_str(), "RPC");
    });
    const Ref<IRaster> raster = full(open("scene.tif"));
    const auto props = raster.query<IRasterProps>();
    Ref<IEnvelope> extent;
    check(props->get_Extent(extent.out()));
    // The heights cover a quarter of the extent more on each side, so that places at the edge of
    // the image have ground below them, too.
    const Box2 box = boxOf(extent.get()), around = box.grown(box.width() / 4, box.height() / 4);

    // Hills of 200 m, in degrees; the same in feet above a vertical datum that needs a grid file; and towers, each of
    // which covers some ten pixels.
    constexpr int side = 400;
    // The last number is the length of the file's height unit in metres: 1, or 1200/3937 for the
    // US survey foot. Zero isn't a unit but marks the file with towers.
    for (const auto& [name, reference, unit] : {std::tuple("hills.tif", "EPSG:4326", 1.0),
                                                {"national.tif", "EPSG:4326+6360", 1200.0 / 3937},
                                                {"towers.tif", "EPSG:4326", 0.0}}) {
        GDALDataset* const hills = GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
            path(name).c_str(), side, side, 1, GDT_Float32, nullptr);
        double t[]{around.xMin, around.width() / side, 0, around.yMax, 0, -around.height() / side};
        hills->SetGeoTransform(t);
        OGRSpatialReference degrees;
        degrees.SetFromUserInput(reference);
        hills->SetSpatialRef(&degrees);
        std::vector<float> heights;
        // The hills reach from 100 to 500 m. Divided by the unit, their mean of 300 m is stored as
        // 984.25 in the file in feet. Towers rise from 300 to 500 m on 9 by 9 cells out of each 45
        // by 45.
        for (int row = 0; row < side; ++row)
            for (int column = 0; column < side; ++column)
                heights.push_back(
                    static_cast<float>(unit > 0 ? (300 + 200 * std::sin(column / 40.0) * std::cos(row / 50.0)) / unit
                                                : 300 + 200 * (column % 45 < 9 && row % 45 < 9)));
        EXPECT_EQ(hills->GetRasterBand(1)->RasterIO(GF_Write, 0, 0, side, side, heights.data(), side, side, GDT_Float32,
                                                    0, 0),
                  CE_None);
        GDALClose(hills);
    }

    Ref<IGeodataXform> xform;
    check(raster.query<IRaster2>()->get_GeodataXform(xform.out()));
    check(raster->put_ResampleMethod(ResampleBilinear));
    int32_t columns = 0, rows = 0;
    check(props->get_Width(&columns));
    check(props->get_Height(&rows));
    // Reads the raster over the given heights. The transform is put back after its DEM was changed
    // so that the raster takes notice. Extent and size are set again after that, as the comparison
    // needs the very grid GDAL is asked for.
    const auto over = [&](const char* heights) {
        check(innerXform<ISensorXform>(xform.get())->putref_DEM(full(open(heights)).get()));
        check(raster.query<IRaster2>()->put_GeodataXform(xform.get()));
        check(props->put_Extent(extent.get()));
        check(props->put_Width(columns));
        check(props->put_Height(rows));
        return read(raster, 0, 0, columns, rows);
    };
    // The picture over flat ground at 300 m. It serves to measure how much the heights change at
    // all.
    const auto flat = warped(file, box, columns, rows, "-t_srs EPSG:4326 -rpc -to RPC_HEIGHT=300 -r bilinear");
    // The second number is the least mean change, in grey levels, that the heights must cause in
    // GDAL's picture. It is smaller for the towers, since they stand on 81 of 2025 cells, or 4 %
    // of the ground.
    for (const auto& [heights, least] : {std::pair("hills.tif", 5.0), {"towers.tif", 0.5}}) {
        SCOPED_TRACE(heights);
        const auto theirs =
            warped(file, box, columns, rows, "-t_srs EPSG:4326 -rpc -to RPC_DEM=" + path(heights) + " -r bilinear");
        const Ref<IPixelBlock> block = over(heights);
        const auto ours = planeOf(block.get(), 0).as<uint8_t>();
        double off = 0, moved = 0, seen = 0;
        for (int32_t y = 0; y < rows; ++y)
            for (int32_t x = 0; x < columns; ++x) {
                const size_t at = static_cast<size_t>(y) * static_cast<size_t>(columns) + static_cast<size_t>(x);
                // Only pixels valid in all three pictures count, so both means are taken over the
                // same places.
                if (!ours.isValid(x, y) || !theirs[at + theirs.size() / 2] || !flat[at + flat.size() / 2]) continue;
                off += std::abs(ours.at(x, y) - theirs[at]);
                moved += std::abs(flat[at] - theirs[at]);
                ++seen;
            }
        EXPECT_GT(seen, width * height / 2);
        EXPECT_LT(off / seen, 0.3);
        EXPECT_GT(moved / seen, least);
    }

    // Both files describe the same hills, in metres and in feet. If the unit were ignored, heights
    // of about 984 instead of 300 would shift the second picture by many pixels.
    const Ref<IPixelBlock> first = over("hills.tif"), again = over("national.tif");
    const auto ours = planeOf(first.get(), 0).as<uint8_t>(), same = planeOf(again.get(), 0).as<uint8_t>();
    double apart = 0, seen = 0;
    for (int32_t y = 0; y < rows; ++y)
        for (int32_t x = 0; x < columns; ++x)
            if (ours.isValid(x, y) && same.isValid(x, y)) {
                apart += std::abs(ours.at(x, y) - same.at(x, y));
                ++seen;
            }
    // The small allowance covers heights that were rounded when they were converted and stored as
    // 32-bit numbers.
    EXPECT_LT(apart / seen, 0.01);
}

TEST_F(PlacedReadTest, AStoredTransformComesBack) {
    make("a.tif");
    const auto proc = create<IRasterGeometryProc>(classes::RasterGeometryProc);
    Box2 turned;
    const auto extentOf = [](const Ref<IRaster>& raster) {
        Ref<IEnvelope> extent;
        check(raster.query<IRasterProps>()->get_Extent(extent.out()));
        return boxOf(extent.get());
    };
    {
        // The raster lives only in this block, so what is opened afterwards comes from the file
        // and not from an object that still holds the edits.
        const Ref<IRaster> raster = full(open("a.tif"));
        ASSERT_EQ(proc->Rotate(nullptr, 30, raster.get()), S_OK);
        ASSERT_EQ(proc->StoreGeoreference(raster.get()), S_OK);
        turned = extentOf(raster);
    }
    const Ref<IRasterDataset> again = open("a.tif");
    const Box2 box = extentOf(full(again));
    EXPECT_NEAR(box.xMin, turned.xMin, 10);
    EXPECT_NEAR(box.yMax, turned.yMax, 10);
    // The upright box around the turned raster must be wider than the raster itself. This fails if
    // the rotation was lost on the way.
    EXPECT_GT(box.width(), columns * cell);

    // Other programs read the georeference from a world file.
    check(again.query<IWorldFileExport2>()->Write());
    std::array<double, 6> lines;
    std::ifstream file(path("a.tfw"));
    for (double& line : lines) file >> line;
    // The first two lines of a world file are the steps in x and y for one column. Their combined
    // length is the cell size, and their ratio is the tangent of the angle, about 0.577 for 30
    // degrees. The sign is left open.
    EXPECT_NEAR(std::hypot(lines[0], lines[1]), cell, 1e-6);
    EXPECT_NEAR(std::abs(lines[1] / lines[0]), std::tan(M_PI / 6), 1e-6);

    // After the edits are cleared, the raster lies where its file says.
    const Ref<IRaster> raster = full(again);
    ASSERT_EQ(proc.query<IRasterGeometryProc4>()->ClearTransforms(raster.get()), S_OK);
    ASSERT_EQ(proc->StoreGeoreference(raster.get()), S_OK);
    // The width without rotation shows that storing the cleared state also removed the transform
    // stored before.
    EXPECT_EQ(extentOf(full(open("a.tif"))).width(), columns * cell);
}

}  // namespace
}  // namespace vexa
