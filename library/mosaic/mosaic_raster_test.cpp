/*
 * Checks a raster that is composed of other rasters: which member shows at a place, what grid and
 * pixel type result, and that projecting, resampling, copying and saving keep the pixels. The
 * fixture's mosaic, members, rules and properties are interfaces of one object, and its helpers
 * read pixels through them, so a test calls renew before it builds another mosaic. Members are
 * mostly small images of a single value, so that a value read back tells which of them supplied
 * it. In between stand small classes for operators, colour corrections and lists of rasters that
 * the mosaic calls back while it reads. Virtual files of GDAL, saved copies and values worked out
 * by hand serve as the expected results.
 */
#include <vexa/color_correction.h>
#include <vexa/mosaic.h>
#include <vexa/mosaic_raster.h>
#include <vexa/persist.h>
#include <vexa/pixel_filters.h>

#include "mosaic/test_mosaic.h"
#include "platform/raster_store/save_raster.h"
#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/core/containers.h"
#include "platform/core/stream.h"
#include "platform/core/json.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/memory_source.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/plane_correction.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/raster_input.h"

#include "statistics/raster_tiles.h"
#include "statistics/scan_statistics.h"

#include <gdal_utils.h>

#include <atomic>
#include <filesystem>
#include <random>
#include <thread>

namespace vexa {
// Between the images lie tens of thousands of tiles without any. In degrees, the images are projected together.
TEST_F(MosaicRaster, PassesOverAllPixelsLeaveOutTheGroundBetweenImages) {
    for (const char* reference : {"EPSG:3857", "EPSG:4326"}) {
        SCOPED_TRACE(reference);
        // Each reference gets a mosaic of its own. Without this, the second pass would add its two
        // images to the members of the first.
        renew();
        check(members->Append(image("europe.tif", 0, 0, 30, 20, 5, GDT_Byte, "EPSG:3857").get()));
        // At 10 metres per cell, this image starts 9,000 km west and 1,000 km south of the first
        // one.
        check(members->Append(image("america.tif", -900'000, 100'000, 30, 20, 9, GDT_Byte, "EPSG:3857").get()));
        check(properties->put_SpatialReference(newReference(SpatialReference::fromText(reference)).get()));
        const SourceBands pixels = pixelsOf(mosaic.get());
        // The limit is on tiles and not on time, so the test fails at once if a pass goes through
        // the whole extent.
        ASSERT_LE(tileCountOf(pixels), 8);
        // Each image has a single value, so a minimum of 5 together with a maximum of 9 proves
        // that the pass reached both.
        const BandStatistics statistics = scanStatistics(pixels).at(0);
        EXPECT_EQ(statistics.running.minimum, 5);
        EXPECT_EQ(statistics.running.maximum, 9);
        // The ground that is passed over must still count as missing pixels. A caller that took
        // the band for complete would treat the gap as data.
        EXPECT_TRUE(hasHoles(*pixels.source, 1));
    }
}

// On a map centred on the Pacific, images in degrees lie on both sides of the date line.
TEST_F(MosaicRaster, PassesOverAllPixelsSeeImagesBeyondTheDateLine) {
    // The two columns are 33 cells or 330 degrees apart when counted westwards, but only 30
    // degrees apart across the date line. Both images reach from 40 to 50 degrees south.
    const int east170 = -49'983, west160 = -50'016, south40 = 550'004;  // a cell of 10 degrees each
    check(members->Append(image("zealand.tif", east170, south40, 1, 1, 5, GDT_Byte, "EPSG:4326").get()));
    check(members->Append(image("pacific.tif", west160, south40, 1, 1, 9, GDT_Byte, "EPSG:4326").get()));
    // The window is set on a raster over the mosaic's pixels and not on the mosaic, so the mosaic
    // is asked for places beyond its own range of longitudes.
    const Ref<IRaster> map = rasterOver(pixelsOf(mosaic.get()).source);
    const auto view = map.query<IRasterProps>();
    check(view->put_SpatialReference(newReference(SpatialReference::fromCode(3857)).get()));
    // Half the width of the world is about 20'037'508 metres here. The right edge at 24'000'000 is
    // thus a longitude of about 215.6 degrees, the same place as -144.4, and the window covers the
    // second image only if that turn is taken into account.
    check(view->put_Extent(newEnvelope({18'000'000, -5'530'000, 24'000'000, -5'500'000}).get()));
    check(view->put_Width(12'000));
    check(view->put_Height(300));
    const BandStatistics statistics = scanStatistics(pixelsOf(map.get())).at(0);
    EXPECT_EQ(statistics.running.minimum, 5);
    EXPECT_EQ(statistics.running.maximum, 9);
}

// Errors of shared base classes must name the class that was called.
TEST_F(MosaicRaster, ErrorsNameTheRasterThatFailed) {
    for (const auto& [name, id] : {std::pair("Raster", classes::Raster),
                                   {"GenericRaster", classes::GenericRaster},
                                   {"MosaicRaster", classes::MosaicRaster}}) {
        SCOPED_TRACE(name);
        // The raster is created by its class id and used through an interface that all three
        // classes offer, so the class name in the error can't come from the type used here.
        const auto raster = create<IRasterProps>(id);
        // A negative width is refused before there is any data, so an empty raster is enough to
        // get an error from each class.
        EXPECT_EQ(raster->put_Width(-1), E_INVALIDARG);
        Ref<IErrorInfo> error;
        Bstr source, help;
        ASSERT_EQ(GetErrorInfo(0, error.out()), S_OK);
        check(error->GetSource(source.out()));
        check(error->GetHelpFile(help.out()));
        // The quotation marks are part of the expected text, around the source as well as around
        // the name of the help file.
        EXPECT_EQ(source.str(), "\"vexaDataSourcesRaster." + std::string(name) + "\"");
        EXPECT_EQ(help.str(), "\"raster.hlp\"");
    }
}

// Grid and pixel type follow from the members until a caller sets them.
TEST_F(MosaicRaster, FollowsFromItsMembers) {
    int32_t width = 0, place = 0;
    // Without members there is no grid yet. This is told apart from a failure, because the same
    // call succeeds once a member is added.
    EXPECT_EQ(properties->get_Width(&width), E_PENDING);
    IEnvelope* extent = reinterpret_cast<IEnvelope*>(&width);  // as in a variable that nobody has set yet
    // A getter that fails must still overwrite its out parameter with null. A caller that releases
    // whatever the variable holds would otherwise use a pointer to nowhere.
    EXPECT_EQ(properties->get_Extent(&extent), E_PENDING);
    EXPECT_EQ(extent, nullptr);
    // Unlike size and extent, this can be set before the first member. It is read back below,
    // after members of two pixel types were added, to show that they don't replace it.
    EXPECT_EQ(properties->put_NoDataValue(Variant(99.0).get()), S_OK);
    check(members->Append(image("a.tif", 0, 0, 6, 4, 10).get()));
    EXPECT_EQ(size(), std::pair(6, 4));
    EXPECT_EQ(type(), PT_U8);
    const Ref<IRaster> second = image("b.tif", 4, 2, 6, 4, -3, GDT_Int16);
    check(members->Append(second.get()));
    // The second image starts at column 4 and row 2, so the union is 4 + 6 = 10 columns and 2 + 4
    // = 6 rows. The pixel type widens as well, since unsigned bytes can't hold -3.
    EXPECT_EQ(size(), std::pair(10, 6));
    EXPECT_EQ(type(), PT_S16);
    EXPECT_EQ(at(0, 0), 10);
    // Column 5 and row 3 lie in both images, and the member that was added first wins by default.
    EXPECT_EQ(at(5, 3), 10);
    EXPECT_EQ(at(9, 5), -3);
    // The corner at the upper right lies in the union but in neither image. The helper gives -1
    // for such a pixel, which is why the second image has the value -3 and not -1.
    EXPECT_EQ(at(9, 0), -1);
    check(rules->put_MosaicOperatorType(MosaicLast));
    EXPECT_EQ(at(5, 3), -3);
    EXPECT_EQ(members->Find(second.get(), &place), S_FALSE);  // the mosaic holds a copy
    EXPECT_EQ(members->Append(full(make("two.tif", 2)).get()), E_INVALIDARG);

    // Changes of a member show in the mosaic; changes of the raster that was added don't.
    const auto table = create<ILutFilter>(classes::LutFilter);
    // The table maps 10 to 17. It is later set on the first member alone, so the -3 of the second
    // one must stay as it is.
    check(table->put_Size(20));
    check(table->put_Value(10, 17));
    const auto filter = table.query<IPixelFilter>();
    // This narrows the raster that was added, not the copy in the mosaic. If the two were shared,
    // the read at column 9 below would no longer find the second image's cells unchanged.
    check(second.query<IRasterProps>()->put_Width(1));
    Ref<IRaster> first;
    // The member that the mosaic hands out is the one it reads from, in contrast to the raster
    // that was passed to Append.
    check(members->get_Raster(0, first.out()));
    check(first.query<IPixelOperation>()->putref_PixelFilter(filter.get()));
    EXPECT_EQ(at(0, 0), 17);
    EXPECT_EQ(at(9, 5), -3);

    Variant noData;
    check(properties->get_NoDataValue(noData.out()));
    EXPECT_EQ(noDataOf(noData, 0), 99);

    check(members->Remove(0));
    // With the first image gone, the grid shrinks to the second one. Its corner, which was column
    // 4 and row 2 before, is now the origin.
    EXPECT_EQ(size(), std::pair(6, 4));
    EXPECT_EQ(at(0, 0), -3);
    // One member is left, so 0 is the only valid index.
    EXPECT_EQ(members->Remove(1), E_INVALIDARG);
    check(members->Empty());
    EXPECT_EQ(size(), std::pair(6, 4));  // the grid stays for new members
}

// Nothing is asked between the settings, so the mosaic isn't made before the end, or still as it was at first.
TEST_F(MosaicRaster, TakesPlainNumbersInTheReferenceThatItHasThen) {
    const auto degrees = SpatialReference::fromCode(4326);
    const Ref<IRaster> member = image("a.tif", 0, 0, 60, 40, 10);
    // The box covers the upper left quarter of the member, 30 of 60 columns and 20 of 40 rows, so
    // its centre lies well inside the image.
    const Box2 inMetres{left, top - 20 * cell, left + 30 * cell, top};
    const Box2 inDegrees = projected(inMetres, Projection(SpatialReference::fromCode(32633), degrees));
    // An envelope without a reference is read in the reference that the mosaic has at that moment.
    // The cases differ in whether degrees are set before or after the envelope, and in whether the
    // grid was already worked out by then.
    for (const auto& [isProjectedFirst, isMadeFirst] : {std::pair(true, true), {true, false}, {false, false}}) {
        renew();
        check(members->Append(member.get()));
        // Asking for the size makes the mosaic work out its grid from the member. The later
        // settings must then change a grid that exists instead of being kept for its first use.
        if (isMadeFirst) EXPECT_EQ(size(), std::pair(60, 40));
        if (isProjectedFirst) check(properties->put_SpatialReference(newReference(degrees).get()));
        check(properties->put_Extent(newEnvelope(isProjectedFirst ? inDegrees : inMetres).get()));
        if (!isProjectedFirst) check(properties->put_SpatialReference(newReference(degrees).get()));
        // If metres were taken for degrees or the reverse, the window would lie far from the
        // member and its centre would be empty. The value 10 therefore shows that the numbers were
        // read in the right reference.
        EXPECT_EQ(at(size().first / 2, size().second / 2), 10) << isProjectedFirst;
        // A width set by the caller outlasts the members, although everything that followed from
        // them is gone.
        check(properties->put_Width(7));
        check(members->Empty());
        EXPECT_EQ(size().first, 7);
    }
}

// Goes through the ways to set a grid, with a fresh mosaic for each: a window with a size, a
// window alone, a rule for the cell size, and another reference. The values 10 and 20 on the left
// and right show that the window lies where it should and not only that it has the right size.
TEST_F(MosaicRaster, ShowsWhatCallersAskFor) {
    // Half of the first member, in cells of twice the size, set before there is any member.
    check(properties->put_Extent(
        newEnvelope({left + 30, top - 40, left + 90, top}, newReference(SpatialReference::fromCode(32633)).get())
            .get()));
    check(properties->put_Width(3));
    check(properties->put_Height(2));
    check(members->Append(image("a.tif", 0, 0, 6, 4, 10).get()));
    check(members->Append(image("b.tif", 6, 0, 6, 4, 20).get()));
    EXPECT_EQ(size(), std::pair(3, 2));
    // Pixels are 60 / 3 = 20 metres wide. The first column covers 30 to 50 metres from the left
    // edge, inside the first image, and the last one 70 to 90, inside the second, which begins at
    // 60.
    EXPECT_EQ(at(0, 0), 10);
    EXPECT_EQ(at(2, 1), 20);

    // An extent alone cuts the mosaic at whole cells of the first member, also when its size was known before.
    renew();
    check(members->Append(image("e.tif", 0, 0, 6, 4, 10).get()));
    check(members->Append(image("f.tif", 6, 0, 6, 4, 20).get()));
    // This call is part of the test: it makes the grid known, and the extent that is set next has
    // to replace it.
    EXPECT_EQ(size(), std::pair(12, 4));
    check(properties->put_Extent(newEnvelope({left + 20, top - 30, left + 84, top}, nullptr).get()));
    // The window is 64 metres wide, or 6.4 cells, of which 6 whole ones are kept. Its right edge
    // therefore moves from 84 back to 80, as the extent below confirms.
    EXPECT_EQ(size(), std::pair(6, 3));
    Ref<IEnvelope> extent;
    check(properties->get_Extent(extent.out()));
    EXPECT_EQ(boxOf(extent.get()), (Box2{left + 20, top - 30, left + 80, top}));
    // The window begins at the third column of the mosaic, so column 3 covers 50 to 60 metres and
    // is the last one of the first image.
    EXPECT_EQ(at(3, 2), 10);
    EXPECT_EQ(at(4, 2), 20);

    // The cell size is computed from those of the members, which are 20 x 10 and 10 x 20.
    renew();
    const auto cells = mosaic.query<IMosaicRaster2>();
    // There is no cell size to derive from while the mosaic has no members.
    EXPECT_EQ(cells->DeriveCellSize(1), E_FAIL);
    const Ref<IRaster> wide = image("w.tif", 0, 0, 6, 4, 10), high = image("h.tif", 6, 0, 6, 4, 20);
    // Halving the number of columns keeps the extent, so the cells become 20 wide and stay 10
    // high. The next line does the same for the rows of the other image.
    check(wide.query<IRasterProps>()->put_Width(3));
    check(high.query<IRasterProps>()->put_Height(2));
    check(members->Append(wide.get()));
    check(members->Append(high.get()));
    // Both images together cover 120 x 40 metres. The smallest side of a cell, 10, gives 12 x 4
    // cells, the largest, 20, gives 6 x 2, and the mean, 15, gives 8 x 2.67, which is rounded to 3
    // rows.
    const std::pair<int32_t, int32_t> expected[] = {{12, 4}, {6, 2}, {8, 3}};
    for (int32_t rule = 1; rule <= 3; ++rule) {
        check(cells->DeriveCellSize(rule));
        EXPECT_EQ(size(), expected[rule - 1]);
        // The last column must lie in the second image whatever the cell size. This would fail if
        // the grid were changed without the members being resampled to it.
        EXPECT_EQ(at(size().first - 1, 0), 20);
    }
    // Rules are numbered from 1 to 3, and a number beyond them is refused instead of being taken
    // for a default.
    EXPECT_EQ(cells->DeriveCellSize(4), E_INVALIDARG);

    // In another reference each member is projected by itself.
    renew();
    check(members->Append(image("c.tif", 0, 0, 60, 40, 10).get()));
    check(members->Append(image("d.tif", 30, 0, 60, 40, 20, GDT_Byte, "EPSG:25833").get()));
    check(properties->put_SpatialReference(newReference(SpatialReference::fromCode(3857)).get()));
    const auto [width, height] = size();
    // The second image starts at column 30 and is 60 wide, so about 90 columns are expected. A few
    // more or less are allowed, because the projection turns and stretches the images slightly.
    EXPECT_NEAR(width, 90, 3);
    EXPECT_NEAR(height, 40, 3);
    EXPECT_EQ(at(10, height / 2), 10);
    EXPECT_EQ(at(width - 10, height / 2), 20);
    // The reference is changed once more on a mosaic that was already read, so nothing that was
    // projected for the former reference may be used again.
    check(properties->put_SpatialReference(newReference(SpatialReference::fromCode(4326)).get()));
    EXPECT_EQ(at(size().first - 10, size().second / 2), 20);
}

// Where the upper image is transparent, the lower one shows with its own opacity.
TEST_F(MosaicRaster, SeesThroughTransparentPixels) {
    setUpGdal();
    // The transparent image is added first and is thus the upper one. The opaque image below it
    // has the value 100 + 255 / 5 = 151, so a 100 in the result would come from pixels that nobody
    // should see.
    for (const int opacity : {0, 255}) {
        const std::string name = std::to_string(opacity) + ".tif";
        // The option marks the second band as opacity. Without it the file would simply have two
        // bands of data, and the upper image would hide the lower one.
        const char* options[] = {"ALPHA=YES", nullptr};
        DatasetHandle file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
            path(name).c_str(), 6, 4, 2, GDT_Byte, const_cast<char**>(options)));
        // The height of a cell is negative, because rows are counted downwards while northings
        // grow upwards.
        double transform[] = {left, cell, 0, top, 0, -cell};
        file->SetGeoTransform(transform);
        file->GetRasterBand(1)->Fill(100 + opacity / 5);
        file->GetRasterBand(2)->Fill(opacity);
        // One brighter pixel in the corner makes the mean of a 2 x 2 window a fraction, which the
        // read into floating point numbers below relies on.
        uint8_t brighter = 152;
        ASSERT_EQ(file->GetRasterBand(1)->RasterIO(GF_Write, 0, 0, 1, 1, &brighter, 1, 1, GDT_Byte, 0, 0, nullptr),
                  CE_None);
        // Closing the dataset writes the pixels to disk. The file is opened again by its name on
        // the next line and could otherwise be incomplete.
        file.reset();
        check(members->Append(full(open(name.c_str())).get()));
    }
    Variant color, opacity;
    // Band 0 is the colour and band 1 the opacity. Both have to come from the lower image, since a
    // colour from one image with the opacity of the other would be wrong.
    check(mosaic.query<IRaster2>()->GetPixelValue(0, 2, 2, color.out()));
    check(mosaic.query<IRaster2>()->GetPixelValue(1, 2, 2, opacity.out()));
    EXPECT_EQ(std::pair(color.as<int>(), opacity.as<int>()), std::pair(151, 255));
    const OwnedPlane mixed(1, 1, PT_F32);  // of whole numbers
    // Four cells are reduced to one: (152 + 3 * 151) / 4 = 151.25. Had the result been rounded to
    // the mosaic's bytes on the way, or the transparent image been mixed in, it would miss the
    // tolerance.
    pixelsOf(mosaic.get()).source->read(1, {0, 0, 2, 2}, mixed.plane(), Resampling::bilinear);
    EXPECT_NEAR(mixed.plane().as<float>().at(0, 0), 151.25, 0.2);

    Ref<IRasterDataset> saved;
    check(mosaic.query<ISaveAs2>()->SaveAsRasterDataset(Bstr("both.tif"), place.get(), Bstr("TIFF"), nullptr,
                                                        saved.out()));
    DatasetHandle file(GDALDataset::Open(path("both.tif").c_str()));
    // GDAL counts bands from 1, so this is the opacity. It has to keep its meaning in the saved
    // file, or other programs would show it as data.
    EXPECT_EQ(file->GetRasterBand(2)->GetColorInterpretation(), GCI_AlphaBand);
}

// A saved mosaic equals the one that is shown, whether its members are resampled, projected or neither.
TEST_F(MosaicRaster, SavesWhatItShowsHoweverItIsResampled) {
    // Makes an image in memory whose values change unevenly from cell to cell, so that a shift by
    // part of a cell or another way of resampling gives other numbers. With 30 columns, cell 38 is
    // in column 8 and gets 8 * 38 / 7 = 43 in whole numbers. The remainder by 1000 adds sudden
    // jumps.
    const auto slope = [&](int code, const GridGeometry& grid) {
        const auto pixels =
            std::make_shared<MemorySource>(SourceShape{grid, SpatialReference::fromCode(code), {{PT_F32}}, {}});
        pixels->plane(1).mask.setAll();
        float* const values = pixels->plane(1).as<float>().pixels;
        for (int32_t i = 0; i < grid.columns * grid.rows; ++i)
            values[i] = static_cast<float>(i % grid.columns * i / 7 % 1000);
        return SourceBands{pixels, 1, 1};
    };
    // A source in memory gets a name under which it can be opened like a file, so the usual path
    // through a dataset is used and not a shortcut for tests.
    const auto shownBy = [&](const std::shared_ptr<const PixelSource>& pixels) {
        const auto dataset = create<IRasterDataset>(classes::RasterDataset);
        check(dataset->OpenFromFile(Bstr(nameOf(pixels))));
        return full(dataset);
    };
    const auto catalog = create<IMosaicDatasetEdit>(classes::MosaicDataset);
    check(catalog->Create(Bstr(path("all.qmd")), newReference(SpatialReference::fromCode(32633)).get()));
    std::vector<Ref<IRaster>> images;
    std::vector<std::string> files;
    // The images cover the cases in turn: one that sets the grid, one that lies 0.4 cells across
    // and 0.3 cells down off that grid, one with cells of 13 metres, and one in the neighbouring
    // zone that must be projected.
    for (const SourceBands& image :
         {slope(32633, {left, top, 10, 10, 30, 20}), slope(32633, {left + 304, top - 3, 10, 10, 30, 20}),
          slope(32633, {left, top - 200, 13, 13, 20, 15}), slope(32632, {934000, 5513000, 10, 10, 30, 20})}) {
        const std::string name = "image" + std::to_string(images.size()) + ".tif";
        Ref<IRasterDataset> saved;
        check(shownBy(image.source)
                  .query<ISaveAs2>()
                  ->SaveAsRasterDataset(Bstr(name), place.get(), Bstr("TIFF"), nullptr, saved.out()));
        images.push_back(full(saved));
        files.push_back(path(name));
    }
    check(catalog->AddItems(newStringArray(files).get(), nullptr, nullptr, nullptr));
    for (const rstResamplingTypes method : {ResampleNearest, ResampleBilinear, ResampleCubic}) {
        renew();
        for (const Ref<IRaster>& image : images) check(members->Append(image.get()));
        // The same files are shown once through the catalog of a mosaic dataset and once as
        // members that were added one by one.
        for (const Ref<IRaster>& raster : {full(open("all.qmd")), mosaic}) {
            check(raster->put_ResampleMethod(method));
            // The name holds the method and the kind of raster, so that no pass overwrites the
            // file of another.
            const std::string name = std::to_string(method) + (raster == mosaic ? "raster.tif" : "dataset.tif");
            Ref<IRasterDataset> saved;
            check(raster.query<ISaveAs2>()->SaveAsRasterDataset(Bstr(name), place.get(), Bstr("TIFF"), nullptr,
                                                                saved.out()));
            int32_t width = 0, height = 0;
            check(raster.query<IRasterProps>()->get_Width(&width));
            check(raster.query<IRasterProps>()->get_Height(&height));
            const auto shown = read(raster, 0, 0, width, height), kept = read(full(saved), 0, 0, width, height);
            const auto a = planeOf(shown.get(), 0).as<float>(), b = planeOf(kept.get(), 0).as<float>();
            // Pixels differ if only one of them is valid, or if both are valid with unequal
            // numbers. What lies under an invalid pixel doesn't count. The numbers are compared
            // exactly, since showing and saving should go through the same arithmetic.
            size_t differences = 0;
            for (size_t i = 0; i < a.size(); ++i)
                differences +=
                    a.mask.isValid(i) != b.mask.isValid(i) || (a.mask.isValid(i) && a.pixels[i] != b.pixels[i]);
            EXPECT_EQ(differences, 0u) << name;
        }
    }
}

// Longitudes are periodic: neighbours across the date line must lie side by side, whatever longitudes their references
// use.
TEST_F(MosaicRaster, JoinsImagesAcrossTheDateLine) {
    // Makes an image of one value in the given reference, which is opened by the name of its
    // source as if it were a file.
    const auto inMemory = [&](int code, const GridGeometry& grid, double value) {
        const auto pixels =
            std::make_shared<MemorySource>(SourceShape{grid, SpatialReference::fromCode(code), {{PT_U8}}, {}});
        fillPlane(pixels->plane(1), value);
        const auto dataset = create<IRasterDataset>(classes::RasterDataset);
        check(dataset->OpenFromFile(Bstr(nameOf(pixels))));
        return full(dataset);
    };
    // Looks up a place by its longitude, at a latitude that all the images of a case cover. The
    // lookup goes through the mosaic's own grid, so it also tells in which turn of longitude the
    // mosaic has put an image.
    const auto valueAt = [&](double longitude) {
        int32_t column = 0, row = 0;
        check(mosaic.query<IRaster2>()->MapToPixel(longitude, 0.5, &column, &row));
        return at(column, row);
    };
    // The first member is in degrees, and the mosaic continues its longitudes. An image from -179
    // to -178 pulls the one at 179 over to -181, whereas an image that starts at 181 leaves it at
    // 179 and moves the one at -180 to 180.
    const struct {
        double left, from, to;  // left edge of the image, and extent of the mosaic, in degrees
    } cases[] = {{178, 178, 180.9}, {-179, -181, -178}, {181, 179, 182}};
    for (const auto& [left, from, to] : cases) {
        renew();
        check(members->Append(inMemory(4326, {left, 1, 0.01, 0.01, 100, 100}, 10).get()));
        check(members->Append(inMemory(32660, {723000, 110000, 1000, 1000, 100, 110}, 20).get()));  // 179 to 179.9
        check(members->Append(inMemory(32601, {167000, 110000, 1000, 1000, 100, 110}, 30).get()));  // -180 to -179.1
        Ref<IEnvelope> extent;
        check(properties->get_Extent(extent.out()));
        EXPECT_NEAR(boxOf(extent.get()).xMin, from, 0.03);
        EXPECT_NEAR(boxOf(extent.get()).xMax, to, 0.03);
        // Where the first image has negative longitudes, the other two are found one turn farther
        // west: 179.5 becomes -180.5, and 180.5 becomes -179.5.
        const double turn = left < 0 ? -360 : 0;
        EXPECT_EQ(valueAt(left + 0.5), 10);
        EXPECT_EQ(valueAt(179.5 + turn), 20);
        EXPECT_EQ(valueAt(180.5 + turn), 30);
        // A map that ends at the date line shows one image at each of its ends.
        check(properties->put_Extent(newEnvelope({-180, -1, 180, 1}, nullptr).get()));
        // With 36000 columns for 360 degrees and 200 rows for 2 degrees, cells stay at 0.01
        // degrees in both directions, as in the first image.
        check(properties->put_Width(36000));
        check(properties->put_Height(200));
        EXPECT_EQ(valueAt(179.5), 20);
        EXPECT_EQ(valueAt(-179.5), 30);
    }

    // An image of the whole earth and one that continues beyond its end span more than one turn of longitude: places
    // are shown in both turns.
    renew();
    // The small image is added first, so it lies on top wherever both images cover a place.
    check(members->Append(inMemory(4326, {177, 3, 1, 1, 5, 5}, 9).get()));
    check(members->Append(inMemory(4326, {-180, 90, 1, 1, 360, 180}, 5).get()));
    // The small image reaches from 177 to 182 degrees, which is the same as from -183 to -178. It
    // must therefore also show at -179.5, where only the whole earth lies if longitudes are taken
    // as plain numbers.
    for (const double longitude : {-179.5, 177.5, 181.5}) EXPECT_EQ(valueAt(longitude), 9) << longitude;
    // The place at -177.5 is the same as 182.5, just past the end of the small image, so the one
    // below shows.
    for (const double longitude : {-177.5, 0.5}) EXPECT_EQ(valueAt(longitude), 5) << longitude;

    // A map of the whole earth in another reference begins where the mosaic does.
    renew();
    check(members->Append(inMemory(4326, {0, 90, 1, 1, 360, 180}, 5).get()));
    // This map runs from -180 to 180 degrees, the first one from 0 to 360. Joined as they are,
    // they would span 540 columns, but the size has to stay at one turn.
    check(members->Append(inMemory(3857, {-20037508, 20037508, 400750.16, 400750.16, 100, 100}, 9).get()));
    EXPECT_EQ(size(), std::pair(360, 180));
    renew();  // a map of the Pacific isn't split
    // The map runs from about 101 to 294 degrees and so crosses the date line. Its cells of 100 km
    // are about 0.9 degrees wide, which makes some 215 columns, while a map split at 180 would
    // need a whole turn with about 400.
    check(members->Append(inMemory(3832, {-5500000, 1000000, 100000, 100000, 215, 20}, 9).get()));
    check(properties->put_SpatialReference(newReference(SpatialReference::fromCode(4326)).get()));
    EXPECT_LT(size().first, 230);

    // The same with a footprint, for blending.
    renew();
    // The order is reversed here: the small image comes second and shows only because blending
    // gives it full weight inside its footprint.
    check(members->Append(inMemory(4326, {-180, 90, 1, 1, 360, 180}, 5).get()));
    check(members->Append(inMemory(4326, {177, 3, 1, 1, 5, 5}, 9).get()));
    const auto blending = mosaic.query<IMosaicRasterImpl>();
    check(blending->put_BlendWidth(0));
    // Footprints belong to members by their order. The null one stands for the whole earth, so
    // that the polygon goes with the small image.
    check(blending->AddFootprint(nullptr));
    check(blending->AddFootprint(newGeometry(polygonOf({177, -2, 182, 3})).get()));
    check(rules->put_MosaicOperatorType(MosaicBlend));
    // The footprint is given from 177 to 182 degrees but must hold at -179.5 too. If it were
    // tested in one turn only, the earth's 5 would show there.
    for (const double longitude : {-179.5, 178.5}) EXPECT_EQ(valueAt(longitude), 9) << longitude;
}

// Adjacent tiles in their own reference, in another one, and half a cell off the mosaic's grid must leave no gaps.
TEST_F(MosaicRaster, LeavesNoGapsBetweenTiles) {
    // Adds a tile to the mosaic. Only the validity of its pixels matters, so no values are
    // written, and at most 100 rows keep the fine tiles small.
    const auto tile = [&](double left, double top, int32_t cells, double cell) {
        const GridGeometry grid{left, top, cell, cell, cells, std::min(cells, 100)};
        const auto pixels =
            std::make_shared<MemorySource>(SourceShape{grid, SpatialReference::fromCode(4326), {{PT_U8}}, {}});
        const auto dataset = create<IRasterDataset>(classes::RasterDataset);
        check(dataset->OpenFromFile(Bstr(nameOf(pixels))));
        check(members->Append(full(dataset).get()));
    };
    // Counts empty pixels with a valid one on both sides, which is what a seam of one pixel
    // between two tiles looks like. The outer columns are skipped, as they lack a neighbour, and
    // the empty corners that a projection leaves don't count.
    const auto gaps = [&] {
        const auto [width, height] = size();
        const Ref<IPixelBlock> block = read(mosaic, 0, 0, width, height);
        const PlaneView<uint8_t> all = planeOf(block.get(), 0).as<uint8_t>();
        int32_t count = 0;
        for (int32_t y = 0; y < height; ++y)
            for (int32_t x = 1; x + 1 < width; ++x)
                count += !all.isValid(x, y) && all.isValid(x - 1, y) && all.isValid(x + 1, y);
        return count;
    };
    // Six by six tiles of one degree each, with edges that meet exactly. After the projection
    // these edges run at an angle through the cells of the mosaic.
    for (int i = 0; i < 36; ++i) tile(9 + i % 6, 52 - i / 6, 100, 0.01);
    check(properties->put_SpatialReference(newReference(SpatialReference::fromCode(3035)).get()));
    EXPECT_EQ(gaps(), 0);
    renew();
    constexpr double cell = 1.0 / 900;
    // The first tile sets the grid. The six others start half a cell before a whole degree, so
    // that their edges fall on the centres of the mosaic's cells, where rounding decides which
    // tile a cell belongs to.
    tile(8, 52, 900, cell);
    for (int i = 0; i < 6; ++i) tile(9 + i - cell / 2, 52, 900, cell);
    EXPECT_EQ(gaps(), 0);
}

// Pixels at the edge of a tile must be interpolated from both sides, and only once.
TEST_F(MosaicRaster, ShowsTilesOfAnotherReferenceAsOneRaster) {
    constexpr int32_t cells = 120;
    // Cuts a square out of one and the same pattern. Values depend on the column and row in the
    // whole area and not on those in the tile, so four tiles hold exactly the numbers of the
    // single image.
    const auto ground = [&](int32_t left, int32_t top, int32_t size) {
        const auto pixels = std::make_shared<MemorySource>(SourceShape{
            {14 + left * 1e-3, 51 - top * 1e-3, 1e-3, 1e-3, size, size}, SpatialReference::fromCode(4326), {{PT_F32}}});
        fillPlane(pixels->plane(1), 0);
        const PlaneView<float> plane = pixels->plane(1).as<float>();
        for (int32_t y = 0; y < size; ++y)
            for (int32_t x = 0; x < size; ++x)
                plane.at(x, y) = static_cast<float>((left + x) * 7919 % 101 + (top + y) * 104729 % 89);
        const auto dataset = create<IRasterDataset>(classes::RasterDataset);
        check(dataset->OpenFromFile(Bstr(nameOf(pixels))));
        return full(dataset);
    };
    // The area of 120 x 120 cells is shown at about its own size, then reduced about 2.5 times and
    // 10 times, so that a shown pixel takes in more and more cells on both sides of a seam.
    for (const int32_t shown : {120, 48, 12}) {
        Ref<IEnvelope> extent;
        Ref<IPixelBlock> blocks[2];
        // The first pass adds one image, the second one four tiles of half the size.
        for (const int32_t size : {cells, cells / 2}) {
            renew();
            for (int32_t top = 0; top < cells; top += size)
                for (int32_t left = 0; left < cells; left += size)
                    check(members->Append(ground(left, top, size).get()));
            check(mosaic->put_ResampleMethod(ResampleBilinear));
            check(properties->put_SpatialReference(newReference(SpatialReference::fromCode(3035)).get()));
            // The extent is taken from the single image and used again for the tiles. Each mosaic
            // would otherwise work out its own, and the pixels compared below might not lie at the
            // same places.
            if (!extent) check(properties->get_Extent(extent.out()));
            check(properties->put_Width(shown));
            check(properties->put_Height(shown));
            check(properties->put_Extent(extent.get()));
            // The comparison serves as an index: 0 for the single image and 1 for the tiles.
            blocks[size < cells] = read(mosaic, 0, 0, shown, shown);
        }
        const PlaneView<float> whole = planeOf(blocks[0].get(), 0).as<float>(),
                               tiles = planeOf(blocks[1].get(), 0).as<float>();
        // Neighbouring columns differ by 41 or 60 and rows by 24 or 65. A cell that is left out at
        // a seam or counted twice therefore moves the result by far more than the tolerance.
        for (size_t i = 0; i < whole.size(); ++i) ASSERT_NEAR(tiles.pixels[i], whole.pixels[i], 0.5) << shown;
    }
}

// Two tiles lie between the cells of the mosaic, whose corner is that of the image above them.
TEST_F(MosaicRaster, InterpolatesTilesBetweenItsCells) {
    // The offsets are in cells. The first image sets the grid, and the other two lie below it,
    // side by side, shifted by 0.4 cells across and 0.3 cells down.
    for (const auto& [left, top] : {std::pair(0.0, 0.0), {0.4, 20.3}, {20.4, 20.3}}) {
        const auto pixels = std::make_shared<MemorySource>(SourceShape{
            {14 + left * 1e-3, 51 - top * 1e-3, 1e-3, 1e-3, 20, 20}, SpatialReference::fromCode(4326), {{PT_F32}}});
        fillPlane(pixels->plane(1), 0);
        const PlaneView<float> plane = pixels->plane(1).as<float>();
        // Values rise by 1 for each column and by 2 for each row. Linear interpolation reproduces
        // such a slope exactly, so the expected value at any cell is its column plus twice its
        // row.
        for (int32_t y = 0; y < 20; ++y)
            for (int32_t x = 0; x < 20; ++x) plane.at(x, y) = static_cast<float>(left + x + 2 * (top + y));
        const auto dataset = create<IRasterDataset>(classes::RasterDataset);
        check(dataset->OpenFromFile(Bstr(nameOf(pixels))));
        check(members->Append(full(dataset).get()));
    }
    const OwnedPlane shown(38, 17, PT_F32);
    // The window keeps to cells that have tile centres on all sides. The first centre is at column
    // 0.4 and row 20.3, so column 0 and row 20 lie outside of them and could not be interpolated.
    pixelsOf(mosaic.get()).source->read(1, {1, 22, 38, 17}, shown.plane(), Resampling::bilinear);
    const PlaneView<float> plane = shown.plane().as<float>();
    // Column 20 lies between the last centre of the left tile, 19.4, and the first one of the
    // right tile, 20.4. Both are needed there: 0.4 * 19.4 + 0.6 * 20.4 = 20.
    for (int32_t y = 0; y < plane.height; ++y)
        for (int32_t x = 0; x < plane.width; ++x) ASSERT_NEAR(plane.at(x, y), 1 + x + 2 * (22 + y), 0.01) << x;
}

// A host's operator, which counts the rasters in the block that is being read.
struct [[gnu::visibility("hidden")]] HostMean : Object<HostMean, IMosaicOperator, IMosaicOperator2> {
    // Does the actual work. It is open to the test, which later hands this inner operator to the
    // mosaic as well.
    const Ref<IMosaicOperator> mean = create<IMosaicOperator>(classes::MeanMosaicker);

    HRESULT get_Properties(IPropertySet * *properties) override { return mean->get_Properties(properties); }
    HRESULT put_Properties(IPropertySet * properties) override { return mean->put_Properties(properties); }
    HRESULT Init(int32_t planes, int32_t width, int32_t height) override { return mean->Init(planes, width, height); }
    HRESULT put_Plane(int32_t plane) override { return mean->put_Plane(plane); }
    // The pixel holds the result so far and receives the new one. The mean of more than two
    // rasters needs their number too, which is why the operator has a state that Init starts for
    // each block.
    HRESULT Combine(int32_t x, int32_t y, int32_t value, int32_t * pixel) override {
        return mean->Combine(x, y, value, pixel);
    }
    HRESULT CombineDouble(int32_t x, int32_t y, double value, double* pixel) override {
        return mean.query<IMosaicOperator2>()->CombineDouble(x, y, value, pixel);
    }
};

// A custom operator gives the same result as the built-in rule of that name, if there are no fractions to lose. Copies
// of the mosaic share it, but threads that read them don't disturb each other.
TEST_F(MosaicRaster, AsksAnOperator) {
    const auto mean = vexa::make<HostMean>();
    // The operator has one method for whole numbers of 32 bits and one for floating point numbers.
    // The three types include values that fit the first and values that don't.
    for (const GDALDataType type : {GDT_Byte, GDT_UInt32, GDT_Float32}) {
        renew();
        int column = 0;
        for (const int value : {10, 20, 30})
            check(members->Append(image("m" + std::to_string(value) + ".tif", column++, 0, 6, 4, value, type).get()));
        // These columns lie under one, two, three, two and one image. The means are 10, 15, 20, 25
        // and 30, all of them whole, so the operator can lose nothing by rounding.
        const auto row = [&] { return std::vector{at(0, 2), at(1, 2), at(2, 2), at(6, 2), at(7, 2)}; };
        check(rules->put_MosaicOperatorType(MosaicMean));
        const std::vector<double> expected = row();
        EXPECT_EQ(expected[4], 30);
        EXPECT_EQ(expected[2], 20);
        check(rules->putref_MosaicOperator(mean.get()));
        rstMosaicOperatorType kind = 0;
        check(rules->get_MosaicOperatorType(&kind));
        // Setting an operator changes the rule as well, so a caller who reads the rule back isn't
        // told that the built-in mean is still in use.
        EXPECT_EQ(kind, MosaicCustom);
        EXPECT_EQ(row(), expected);

        std::vector<std::thread> readers;
        std::atomic<int> wrong = 0;
        // Each thread reads blocks of another size. If they shared the state of one operator, an
        // Init for one size would upset the counts of a read that is still going on in another.
        for (int32_t size = 1; size <= 4; ++size) {
            Ref<IClone> copy;
            check(mosaic.query<IClone>()->Clone(copy.out()));
            // The thread holds its own reference to the copy, since the variable outside ends with
            // this pass of the loop.
            readers.emplace_back([&wrong, size, raster = copy.query<IRaster>()] {
                const Ref<IPixelBlock> block = newPixelBlock({1, size, size, PT_F64});
                // Column 2 lies under all three images, so a correct count of rasters gives 20,
                // and any disturbance of the count gives something else.
                for (int i = 0; i < 200; ++i)
                    if (raster->Read(newPnt(2, 0).get(), block.get()) != S_OK ||
                        planeOf(block.get(), 0).as<double>().pixels[0] != 20)
                        ++wrong;
            });
        }
        for (std::thread& reader : readers) reader.join();
        EXPECT_EQ(wrong, 0);

        check(rules->putref_MosaicOperator(mean->mean.get()));  // is replaced by the built-in rule, and stored as such
        EXPECT_EQ(row(), expected);
        // The custom operator couldn't be checked in this way, as it has no form in which it could
        // be stored. With the built-in one the mosaic is written as text and read back, and must
        // show the same.
        mosaic = fromJson(toJson(mosaic.get())).query<IRaster>();
        EXPECT_EQ(row(), expected);
    }
}

// Tests blending first in a mosaic, where footprints and a width decide the weights, and then the
// operator alone, where the caller supplies the blocks and the order of calls.
TEST_F(MosaicRaster, BlendsByFootprintsAndOperators) {
    const auto blending = mosaic.query<IMosaicRasterImpl>();
    check(blending->AddFootprint(nullptr));  // for the first member that is added
    check(members->Append(image("a.tif", 0, 0, 20, 20, 100).get()));
    check(members->Append(image("b.tif", 0, 0, 20, 20, 200).get()));
    check(rules->put_MosaicOperatorType(MosaicBlend));
    EXPECT_EQ(at(10, 10), 100);  // the second image has no neighbour beyond its edge

    // The footprint of the second image begins at column 5; the blending zone is 4 cells wide.
    check(blending->put_BlendWidth(40));
    check(blending->put_BlendWidthUnit(2));
    // The polygon reaches far beyond the image on the other three sides, so only its left edge has
    // an influence on the row that is read.
    check(blending->AddFootprint(newGeometry(polygonOf({left + 50, top - 1000, left + 1000, top + 1000})).get()));
    const auto row = [&] { return std::vector{at(4, 9), at(5, 9), at(6, 9), at(7, 9), at(8, 9), at(9, 9), at(19, 9)}; };
    // The weight of the second image grows by a quarter for each column after the fifth. Column 7
    // is 2 cells inside the zone of 4 and gets 100 + 2 / 4 * (200 - 100) = 150, and from column 9
    // on the second image shows alone.
    const std::vector<double> blended{100, 100, 125, 150, 175, 200, 200};
    EXPECT_EQ(row(), blended);
    const Ref<IRaster> original = mosaic;
    // The helpers read from the mosaic of the fixture, so each stored copy takes its place for a
    // moment. The original has to be put back afterwards, because the blending object still
    // belongs to it.
    for (const Ref<IRaster>& again : stored()) EXPECT_EQ((mosaic = again, row()), blended);
    mosaic = original;

    check(blending->put_BlendWidth(1e12));
    EXPECT_EQ(at(19, 9), 100);  // the second image never gains any weight

    // The operator by itself in one block: 6 columns of the first image and 6 of the second, two of them shared.
    const auto blend = create<IMosaicOperator>(classes::BlendMosaicker);
    const auto properties = newPropertySet();
    // The operator can't do without a width of the zone, so properties that lack it are refused.
    EXPECT_EQ(blend->put_Properties(properties.get()), E_INVALIDARG);
    check(properties->SetProperty(Bstr("BlendingZone"), Variant(2)));
    check(blend->put_Properties(properties.get()));
    const Ref<IPixelBlock> whole = newPixelBlock({1, 10, 1, PT_U8}), next = newPixelBlock({1, 6, 1, PT_U8});
    // The last 4 of 10 columns are marked as empty. The first image thus ends at column 5, and the
    // second, which starts at column 4, shares columns 4 and 5 with it.
    planeOf(whole.get(), 0).mask.fill(6, 4, false);
    check(blend->Init(1, 10, 1));
    check(blend->put_Plane(0));
    // The operator needs both blocks before the first pixel is combined, since the weights depend
    // on where the new raster and the existing pixels overlap. Init and put_Plane come before it.
    check(blend.query<IMosaicOperator3>()->BeginSource(4, 0, next.get(), whole.get()));
    int32_t first = 100, second = 100;
    // At the start of the zone of 2 columns the second image weighs nothing, so 100 stays. One
    // column farther it weighs a half, which gives 150.
    check(blend->Combine(4, 0, 200, &first));
    check(blend->Combine(5, 0, 200, &second));
    EXPECT_EQ(std::pair(first, second), std::pair(100, 150));
    // Column 3 lies left of the raster that was begun at column 4, so there is no weight for it.
    EXPECT_EQ(blend->Combine(3, 0, 200, &first), E_INVALIDARG);
}

// Compares a saved mosaic with the shown one pixel by pixel, without and with a filter, and then
// checks that colours are saved as well.
TEST_F(MosaicRaster, IsSavedAsItShows) {
    check(members->Append(image("a.tif", 0, 0, 6, 4, 10).get()));
    check(members->Append(image("b.tif", 8, 2, 6, 4, 200, GDT_UInt16).get()));
    const auto invert = create<ILutFilter>(classes::LutFilter);
    check(invert->put_Size(20));
    check(invert->put_Value(10, 12));
    for (const bool filtered : {false, true}) {
        // The filter is set only in the second pass. It maps 10 to 12, so the saved file must hold
        // the filtered values and not those of the members.
        if (filtered) check(mosaic.query<IPixelOperation>()->putref_PixelFilter(invert.query<IPixelFilter>().get()));
        Ref<IRasterDataset> saved;
        check(mosaic.query<ISaveAs2>()->SaveAsRasterDataset(Bstr(filtered ? "filtered.tif" : "plain.tif"), place.get(),
                                                            Bstr("TIFF"), nullptr, saved.out()));
        const Ref<IRaster> shown = full(saved);
        // The second image starts at column 8 and row 2, which makes 14 columns and 6 rows with
        // two empty columns between the images.
        const Ref<IPixelBlock> expected = read(mosaic, 0, 0, 14, 6), found = read(shown, 0, 0, 14, 6);
        const auto a = planeOf(expected.get(), 0).as<uint16_t>(), b = planeOf(found.get(), 0).as<uint16_t>();
        ASSERT_EQ(planeOf(found.get(), 0).type, PT_U16);
        for (size_t i = 0; i < a.size(); ++i) {
            // Validity is compared first. Only then may empty pixels count as 0 on both sides in
            // the next comparison, which keeps whatever is stored under them out of it.
            ASSERT_EQ(a.mask.isValid(i), b.mask.isValid(i)) << i;
            ASSERT_EQ(a.mask.isValid(i) ? a.pixels[i] : 0, b.mask.isValid(i) ? b.pixels[i] : 0) << i;
        }
        EXPECT_EQ(b.pixels[0], filtered ? 12 : 10);
        // Pixel 13 is the end of the first row. It lies above the second image, which begins two
        // rows lower, and must stay empty in the file.
        EXPECT_FALSE(b.mask.isValid(13));
    }

    const auto colors = create<IRasterColormap>(classes::RasterColormap);
    check(colors->put_Colors(Variant(std::vector<int32_t>{0, 0xFF, 0xFF00, 0xFF0000})));
    renew();
    for (const char* name : {"c.tif", "d.tif"}) {
        // Only the file is needed here. It is opened anew below, because the colours have to be in
        // the dataset before a raster is made of it.
        image(name, 0, 0, 6, 4, 3);
        Ref<IRasterBand> band;
        const auto dataset = open(name);
        check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
        // Only the second member has colours. The mosaic must offer them although the first one,
        // whose pixels are on top, has none.
        if (name[0] == 'd') check(band.query<IRasterBandColormap>()->AlterColormap(colors.get()));
        check(members->Append(full(dataset).get()));
    }
    Ref<IRasterDataset> saved;
    check(mosaic.query<ISaveAs2>()->SaveAsRasterDataset(Bstr("colors.tif"), place.get(), Bstr("TIFF"), nullptr,
                                                        saved.out()));
    for (const Ref<IRaster>& raster : {mosaic, full(saved)}) {
        Ref<IRasterColormap> found;
        Variant packed;
        check(raster.query<IRaster2>()->get_Colormap(found.out()));
        ASSERT_TRUE(found);
        check(found->get_Colors(packed.out()));
        // Entry 3 belongs to the value of both images. The mask drops the highest byte, which
        // isn't part of the colour.
        EXPECT_EQ(packed.list<int32_t>().at(3) & 0xFFFFFF, 0xFF0000);
    }
}

// Checks in turn that a clone is independent of its original, that a stream and the stored forms
// restore the members and the rule, and that several threads can write one mosaic as text.
TEST_F(MosaicRaster, IsClonedAndStored) {
    check(members->Append(image("a.tif", 0, 0, 6, 4, 10).get()));
    check(members->Append(image("b.tif", 3, 0, 6, 4, 20).get()));
    check(rules->put_MosaicOperatorType(MosaicSum));
    EXPECT_EQ(at(4, 0), 30);
    const Ref<IRaster> original = mosaic;
    // The fixture keeps four references to the mosaic, and its helpers use them. They have to
    // change together, or settings would go to one mosaic while pixels are read from another.
    const auto use = [&](const Ref<IRaster>& other) {
        mosaic = other;
        members = other.query<IRasterCollection>();
        rules = other.query<IMosaicRaster>();
        properties = other.query<IRasterProps>();
    };
    Ref<IClone> copy;
    check(original.query<IClone>()->Clone(copy.out()));
    use(copy.query<IRaster>());
    EXPECT_EQ(at(4, 0), 30);
    // The window starts 40 metres or 4 columns to the right. Column 4 of the clone is then column
    // 8 of the original, where only the second image lies and the sum is 20 instead of 30.
    check(properties->put_Extent(newEnvelope({left + 40, top - 40, left + 90, top}, nullptr).get()));
    check(properties->put_Width(5));
    EXPECT_EQ(at(4, 0), 20);
    use(original);
    EXPECT_EQ(at(4, 0), 30);  // members keep their own grids

    const Ref<IBlobStream> stream = newMemoryStream();
    check(original.query<IPersistStream>()->Save(stream.get(), FALSE));
    // Writing leaves the position at the end of the stream, so it must go back to the start before
    // anything can be loaded.
    check(stream->Seek(0, 0, nullptr));
    renew();
    // The mosaic that loads isn't empty. Its image of 9 x 9 cells must be replaced and not joined:
    // the result has 4 rows, and an image that stayed would make it 9.
    check(members->Append(image("c.tif", 0, 0, 9, 9, 1).get()));
    check(mosaic.query<IPersistStream>()->Load(stream.get()));
    EXPECT_EQ(size(), std::pair(9, 4));
    for (const Ref<IRaster>& again : stored()) {
        use(again);
        // Column 4 lies under both images and column 8 under one. A sum of 30 shows that the rule
        // was restored too, since the default would give 10.
        EXPECT_EQ(std::pair(at(4, 0), at(8, 0)), std::pair(30.0, 20.0));
    }

    const std::string text = toJson(mosaic.get());
    std::vector<std::thread> writers;
    std::atomic<int> wrong = 0;
    for (int writer = 0; writer < 4; ++writer)
        writers.emplace_back([&] {
            // Writing only reads from the mosaic, so four threads at once must all get the text
            // that a single one got.
            for (int i = 0; i < 50; ++i) wrong += toJson(mosaic.get()) != text;
        });
    for (std::thread& writer : writers) writer.join();
    EXPECT_EQ(wrong, 0);
}

// Two images with different codes for colours: red is 1 and 2, green is only in the first, blue only in the second.
TEST_F(MosaicRaster, JoinsTheColoursOfItsMembers) {
    constexpr int32_t red = 0xFF, green = 0xFF00, blue = 0xFF0000;
    // Writes an image of one value, gives its band a table of colours and opens it as a raster.
    // The value is an index into that table, so the same colour can have different codes in two
    // images.
    const auto colored = [&](const char* name, int column, int value, const std::vector<int32_t>& colors) {
        image(name, column, 0, 6, 4, value);
        const auto colormap = create<IRasterColormap>(classes::RasterColormap);
        check(colormap->put_Colors(Variant(colors)));
        Ref<IRasterBand> band;
        const auto dataset = open(name);
        check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
        check(band.query<IRasterBandColormap>()->AlterColormap(colormap.get()));
        return full(dataset);
    };
    check(members->Append(colored("a.tif", 0, 1, {green, red}).get()));
    check(members->Append(colored("b.tif", 6, 2, {green, blue, red}).get()));
    check(members->Append(colored("c.tif", 12, 1, {green, blue, red}).get()));
    // Gives the colour that a viewer would show: the pixel's value looked up in the mosaic's
    // table. Checked access throws if the table has no such entry, and the first expectation below
    // depends on that.
    const auto colorAt = [&](int32_t x) {
        Ref<IRasterColormap> colormap;
        Variant colors;
        check(mosaic.query<IRaster2>()->get_Colormap(colormap.out()));
        check(colormap->get_Colors(colors.out()));
        return colors.list<int32_t>().at(static_cast<size_t>(at(x, 1))) & 0xFFFFFF;
    };
    EXPECT_THROW(colorAt(11), std::exception) << "the first one's colours know no value of 2";
    // From here on the mosaic builds one table for all members and translates their codes into it.
    check(rules->put_ColormapMode(3));
    EXPECT_EQ((std::vector{colorAt(0), colorAt(6), colorAt(12)}), (std::vector{red, red, blue}));
    // The second image stores red as 2, but the common table has it at 1, so its pixels must be
    // changed along with the table.
    EXPECT_EQ(at(6, 1), 1);
    Ref<IRasterDataset> saved;
    check(mosaic.query<ISaveAs2>()->SaveAsRasterDataset(Bstr("joined.tif"), place.get(), Bstr("TIFF"), nullptr,
                                                        saved.out()));
    // The saved file takes the place of the mosaic, so that the lookup uses the table and the
    // codes that were written to disk.
    mosaic = full(saved);
    EXPECT_EQ(colorAt(12), blue);
}

namespace {

// Adds the number of columns of the member, and 10 to pixels in its first column.
class Correction final : public Object<Correction, IRasterColorCorrection> {
public:
    static constexpr Guid clsid{"0A7C2B1E-94D3-4F60-8E5B-3C61D7A2F980"};
    static constexpr auto className = "Correction";
    HRESULT CorrectNamedRasterBlock(IRaster* raster, IPnt* topLeft, IPixelBlock* block) override {
        int32_t columns = 0;
        // The raster passed in tells which member the block belongs to. Members of different
        // widths thus get different corrections, which makes a mix-up visible.
        check(queryAs<IRasterProps>(raster)->get_Width(&columns));
        const auto plane = planesOf(block)[0].as<uint8_t>();
        for (int32_t y = 0; y < plane.height; ++y)
            for (int32_t x = 0; x < plane.width; ++x)
                plane.at(x, y) =
                    static_cast<uint8_t>(plane.at(x, y) + columns + (x + coordsOf(topLeft).first == 0 ? 10 : 0));
        return S_OK;
    }
};
class CorrectionFilter final : public Object<CorrectionFilter, IPixelFilter, IColorCorrectionFilter> {
public:
    static constexpr Guid clsid{"1B8D3C2F-A5E4-4071-9F6C-4D72E8B30A91"};
    static constexpr auto className = "CorrectionFilter";
    // The filter only carries the correction and starts in the state in which running it fails. A
    // mosaic has to ask for the correction and call put_Raster with null before it may run the
    // filter.
    explicit CorrectionFilter(Ref<IRasterColorCorrection> correction) : correction_(std::move(correction)) {}
    HRESULT GetSize(int32_t* columns, int32_t* rows) override { return *columns = *rows = 1, S_OK; }
    HRESULT GetCenterPosition(int32_t* column, int32_t* row) override { return *column = *row = 0, S_OK; }
    // Fails while the filter is on and otherwise leaves the block as it is, so the values that the
    // tests expect can come from the correction alone.
    HRESULT Filter(IPixelBlock*) override { return isOn_ ? E_FAIL : S_OK; }
    HRESULT get_ColorCorrection(IRasterColorCorrection** correction) override { return give(correction, correction_); }
    HRESULT putref_ColorCorrection(IRasterColorCorrection*) override { return E_NOTIMPL; }
    HRESULT put_Raster(IRaster* raster) override { return isOn_ = raster != nullptr, S_OK; }

private:
    const Ref<IRasterColorCorrection> correction_;
    bool isOn_ = true;
};

}  // namespace

// Applies a correction that depends on the member and on the position in it, so it has to happen
// before the members are joined.
TEST_F(MosaicRaster, CorrectsTheColoursOfEachMember) {
    check(members->Append(image("a.tif", 0, 0, 6, 4, 100).get()));
    check(members->Append(image("b.tif", 3, 0, 8, 4, 50).get()));
    check(rules->put_MosaicOperatorType(MosaicLast));
    // The filter is put into a collection, so the mosaic has to find the correction inside of it
    // and not only when it is set directly.
    const auto list = create<IPixelFilterCollection>(classes::PixelFilterCollection);
    check(list->Add(vexa::make<CorrectionFilter>(vexa::make<Correction>()).get()));
    const auto operation = mosaic.query<IPixelOperation>();
    check(operation->putref_PixelFilter(list.query<IPixelFilter>().get()));
    const auto row = [&] { return std::vector{at(0, 1), at(1, 1), at(3, 1), at(4, 1), at(10, 1)}; };
    // The first image adds its 6 columns, and 10 more in its first one: 100 + 6 + 10 = 116, then
    // 106. The second, which starts at column 3, gives 50 + 8 + 10 = 68 there and 58 after it.
    EXPECT_EQ(row(), (std::vector<double>{116, 106, 68, 58, 58}));
    check(operation->putref_PixelFilter(nullptr));
    // Without the filter the first values are back, so the correction changed what was read and
    // not the pixels of the members.
    EXPECT_EQ(row(), (std::vector<double>{100, 100, 50, 50, 50}));
}

namespace {

// Adds ten times the row's id, and 1 for each map column left of the pixel's centre.
class ItemCorrection final : public Object<ItemCorrection, IRasterColorCorrection, IItemCorrections> {
public:
    static constexpr Guid clsid{"4F6B9D21-83CE-4A5D-B7F0-19E2C85A6D34"};
    static constexpr auto className = "ItemCorrection";
    struct Shift final : PlaneCorrection {
        Shift(int64_t id, double left, double cell) : id(id), left(left), cell(cell) {}
        // The place comes from the map coordinates of each pixel's centre, not from its position
        // in the block, so windows and cell sizes lead to the same result. The number of the first
        // plane is a factor too, so a wrong number would change the values.
        void apply(int32_t first, const GridGeometry& cells, const SpatialReference&,
                   std::span<const Plane> planes) const override {
            for (const Plane& plane : planes) {
                const auto view = plane.as<uint8_t>();
                for (int32_t y = 0; y < view.height; ++y)
                    for (int32_t x = 0; x < view.width; ++x)
                        view.at(x, y) = static_cast<uint8_t>(view.at(x, y) + 10 * id * first +
                                                             std::floor((cells.centreOf(x, y).x - left) / cell));
            }
        }
        // The values are constant after construction, so several threads can apply the same object
        // at once.
        const int64_t id;
        const double left, cell;
    };
    ItemCorrection(double left, double cell) : left_(left), cell_(cell) {}
    HRESULT CorrectionOf(int64_t row, std::shared_ptr<const PlaneCorrection>* correction) override {
        // Row 2 gets no correction, yet the call succeeds. The mosaic has to accept this and show
        // that image unchanged.
        if (row != 2) *correction = std::make_shared<Shift>(row, left_, cell_);
        return S_OK;
    }
    HRESULT RowOf(IRaster*, int64_t* row) override { return *row = 0, S_OK; }

private:
    const double left_, cell_;
};

}  // namespace

// Corrections must not depend on the window, the cell size or the number of threads.
TEST_F(MosaicRaster, CorrectsTheImagesOfATableByTheirRows) {
    const auto dataset = create<IMosaicDataset>(classes::MosaicDataset);
    check(dataset.query<IMosaicDatasetEdit>()->Create(Bstr(path("Images.qmd")),
                                                      newReference(SpatialReference::fromCode(32633)).get()));
    std::vector<std::string> files;
    // Three images of 32 columns lie side by side, so a column divided by 32 gives the image, and
    // one more gives its row in the table.
    for (int i = 0; i < 3; ++i) {
        const std::string name = "c" + std::to_string(i) + ".tif";
        image(name, i * 32, 0, 32, 8, 100);
        files.push_back(path(name));
    }
    check(dataset.query<IMosaicDatasetEdit>()->AddItems(newStringArray(files).get(), nullptr, nullptr, nullptr));
    Ref<IFeatureClass> catalog;
    check(dataset->get_Catalog(catalog.out()));
    check(rules->putref_Catalog(catalog.get()));
    const auto filter = vexa::make<CorrectionFilter>(vexa::make<ItemCorrection>(left, cell));
    check(mosaic.query<IPixelOperation>()->putref_PixelFilter(filter.get()));
    // All windows are read from the same source, so a correction that was kept from an earlier
    // window would show up in a later one.
    const SourceBands pixels = pixelsOf(mosaic.get());
    // The factor is the number of mosaic columns in one pixel. The starts lie at an edge or in the
    // middle of an image, so that windows begin inside a member as well.
    for (const int factor : {1, 4, 16})
        for (const int from : {0, 16, 48}) {
            const OwnedPlane plane((96 - from) / factor, 8, PT_U8);
            pixels.read({static_cast<double>(from), 0, 96.0 - from, 8}, {{plane.plane()}});
            for (int32_t x = 0; x < plane.plane().width; ++x) {
                // The centre of the pixel counts. From 16 with a factor of 4, pixel 1 has its
                // centre at column 16 + 4 + 2 = 22 in row 1, which gives 100 + 10 + 22 = 132. The
                // largest value, 100 + 30 + 95 = 225, still fits into a byte.
                const int column = from + x * factor + factor / 2, row = column / 32 + 1;
                EXPECT_EQ(plane.plane().as<uint8_t>().at(x, 3), 100 + (row == 2 ? 0 : 10 * row + column))
                    << factor << " " << from << " " << x;
            }
        }
}

// With an image of the whole earth and one that continues beyond its end, a place has the same colour in each turn of
// longitude.
TEST_F(MosaicRaster, CorrectsImagesAlikeInEachTurn) {
    const SpatialReference degrees = SpatialReference::fromCode(4326);
    const auto dataset = create<IMosaicDataset>(classes::MosaicDataset);
    check(dataset.query<IMosaicDatasetEdit>()->Create(Bstr(path("Earth.qmd")), newReference(degrees).get()));
    std::vector<std::string> files;
    for (const GridGeometry& grid : {GridGeometry{-180, 90, 1, 1, 360, 180}, GridGeometry{177, 3, 1, 1, 5, 5}}) {
        const auto pixels = std::make_shared<MemorySource>(SourceShape{grid, degrees, {{PT_U8}}, {}});
        fillPlane(pixels->plane(1), 100);
        files.push_back(path(std::to_string(files.size()) + ".tif"));
        // The table takes files, so the images in memory are written to disk first.
        saveRaster(*RasterSource::open(nameOf(pixels)), files.back(), formatNamed("TIFF"));
    }
    check(dataset.query<IMosaicDatasetEdit>()->AddItems(newStringArray(files).get(), nullptr, nullptr, nullptr));
    Ref<IFeatureClass> catalog;
    check(dataset->get_Catalog(catalog.out()));
    check(rules->putref_Catalog(catalog.get()));
    const auto filter = vexa::make<CorrectionFilter>(vexa::make<ItemCorrection>(-180, 1));
    check(mosaic.query<IPixelOperation>()->putref_PixelFilter(filter.get()));
    // Column 1 is the longitude -178.5 in the first image: 100 + 10 for its row and 1 for the
    // column left of it. Column 361 is the same place one turn later. A correction at its plain
    // longitude of 181.5 would count 361 columns instead of 1.
    EXPECT_EQ(at(1, 90), 111);
    EXPECT_EQ(at(361, 90), 111);
}

// A mosaic over a table with a field of rasters: three images of 6 x 4 cells, each 3 columns farther right.
TEST_F(MosaicRaster, ReadsTheImagesOfATable) {
    const auto dataset = create<IMosaicDataset>(classes::MosaicDataset);
    check(dataset.query<IMosaicDatasetEdit>()->Create(Bstr(path("Images.qmd")),
                                                      newReference(SpatialReference::fromCode(32633)).get()));
    std::vector<std::string> files;
    for (const int value : {30, 10, 20}) {
        files.push_back(path(std::to_string(value) + ".tif"));
        // The name was added just before, so the number of files less one is 0, 1 and 2, and the
        // images start at columns 0, 3 and 6.
        image(std::to_string(value) + ".tif", static_cast<int>(files.size() - 1) * 3, 0, 6, 4, value);
    }
    check(dataset.query<IMosaicDatasetEdit>()->AddItems(newStringArray(files).get(), nullptr, nullptr, nullptr));
    Ref<IFeatureClass> catalog;
    Ref<IWorkspace> home;
    Ref<IDataset> table;
    check(dataset->get_Catalog(catalog.out()));
    check(dataset.query<IDataset>()->get_Workspace(home.out()));
    // The catalog is copied to an ordinary table, so that the mosaic reads from a table with a
    // field of rasters and not from the dataset that made it.
    check(catalog.query<IDataset>()->Copy(Bstr("Plain"), home.get(), table.out()));
    check(rules->putref_Catalog(table.get()));

    // Samples one pixel in every three columns: the first lies in image 30 only, the second in 30
    // and 10, the third in 10 and 20, the last in 20 only. The number of samples follows the
    // width, so a condition that leaves out images can shorten the row.
    const auto row = [&] {
        std::vector<double> values;
        for (int32_t x = 1; x < size().first; x += 3) values.push_back(at(x, 2));
        return values;
    };
    using Row = std::vector<double>;
    EXPECT_EQ(row(), (Row{30, 30, 10, 20}));
    // The order decides which image is on top. By ascending name, 10 comes before 20 and 30 and
    // wins both overlaps; descending, it loses both. With the condition for 10 alone, the grid
    // shrinks to that image's 6 columns, and two samples are left.
    const struct {
        const char *where, *order;
        bool isAscending;
        rstMosaicOperatorType rule;
        Row expected;
    } cases[] = {
        {"", "Name", true, MosaicFirst, {30, 10, 10, 20}},       {"", "Name", false, MosaicFirst, {30, 30, 20, 20}},
        {"", "OBJECTID", true, MosaicLast, {30, 10, 20, 20}},    {"", "", true, MosaicSum, {30, 40, 30, 20}},
        {"Name <> '10'", "", true, MosaicMax, {30, 30, 20, 20}}, {"Name = '10'", "", true, MosaicFirst, {10, 10}},
    };
    for (const auto& [where, order, isAscending, rule, expected] : cases) {
        check(rules->put_WhereClause(Bstr(where)));
        check(rules->put_OrderByField(Bstr(order)));
        check(rules->put_Ascending(isAscending ? VARIANT_TRUE : VARIANT_FALSE));
        check(rules->put_MosaicOperatorType(rule));
        EXPECT_EQ(row(), expected) << where << order << rule;
    }

    // Only images that are read are opened, and the collection lists those that touch an area.
    check(rules->put_WhereClause(nullptr));
    // The file of the image with the value 20 is gone from here on. Reads that don't touch it must
    // still succeed, and only those that need it may fail.
    std::filesystem::remove(files[2]);
    EXPECT_EQ(at(2, 0), 30);
    Variant value;
    // Column 11 lies in the missing image alone. The call must report an error and not an empty
    // pixel, which would look like ground without data.
    EXPECT_LT(mosaic.query<IRaster2>()->GetPixelValue(0, 11, 0, value.out()), 0);
    int32_t count = 0;
    Ref<IRaster> member;
    // The area ends 40 metres from the left edge. Image 10 starts at 30 and is touched, while
    // image 20 starts at 60 and isn't, so its missing file does no harm.
    check(members->Prepare(newEnvelope({left + 5, top - 20, left + 40, top}, nullptr).get()));
    check(members->get_RasterCount(&count));
    EXPECT_EQ(count, 2);
    EXPECT_EQ(members->get_Raster(1, member.out()), S_OK);
    // An index past the end of the prepared list isn't an error but the sign that there are no
    // more members.
    EXPECT_EQ(members->get_Raster(2, member.out()), S_FALSE);
    // The members come from the table, so none can be added by hand until the table is taken away
    // again.
    EXPECT_EQ(members->Append(full(make("ramp.tif")).get()), E_FAIL);
    Ref<IClone> copy;
    EXPECT_EQ(mosaic.query<IClone>()->Clone(copy.out()), E_FAIL);

    check(rules->put_WhereClause(Bstr("Name = 'none'")));
    EXPECT_EQ(members->Prepare(nullptr), E_FAIL);
    // Taking the table away makes this an ordinary mosaic again, to which members can be added.
    check(rules->putref_Catalog(nullptr));
    check(members->Append(image("plain.tif", 0, 0, 6, 4, 5).get()));
    EXPECT_EQ(at(0, 0), 5);
}

namespace {

// Hands out datasets by ids that start at 100. Ids and positions never agree, so a mosaic that
// passes an index where an id belongs gets an exception from the checked access and not a wrong
// image.
class Items final : public Object<Items, IMosaicItems> {
public:
    static constexpr Guid clsid{"2C9E4D30-B6F5-4182-A07D-5E83F9C41BA2"};
    static constexpr auto className = "Items";
    explicit Items(std::vector<Ref<IRasterDataset>> rasters) : rasters_(std::move(rasters)) {}
    HRESULT get_Count(int32_t* count) override { return give(count, static_cast<int32_t>(rasters_.size())); }
    HRESULT get_ID(int32_t index, int32_t* id) override { return give(id, 100 + index); }
    HRESULT GetItem(int32_t id, IRasterDataset** dataset) override {
        return give(dataset, rasters_.at(static_cast<size_t>(id - 100)));
    }
    // A null footprint with a successful result means that the item has none of its own.
    HRESULT GetFootprint(int32_t, IGeometry** footprint) override { return give(footprint, Ref<IGeometry>()); }

private:
    std::vector<Ref<IRasterDataset>> rasters_;
};

}  // namespace

// Covers a source with a gap in it and then one without any items, in place of a table or members
// added by hand.
TEST_F(MosaicRaster, ReadsWhatHandsOutRasters) {
    image("a.tif", 0, 0, 6, 4, 10);
    image("b.tif", 3, 0, 6, 4, 20);
    // The second item has no dataset. It must be skipped, so that the grid still spans both
    // images, 3 + 6 = 9 columns.
    const Ref<IMosaicItems> items = vexa::make<Items>(std::vector{open("a.tif"), Ref<IRasterDataset>(), open("b.tif")});
    check(mosaic.query<IMosaicRaster2>()->putref_ItemSource(items.get()));
    EXPECT_EQ(size(), std::pair(9, 4));
    EXPECT_EQ(at(4, 0), 10);
    Ref<IRaster> member;
    int32_t width = 0;
    check(members->get_Raster(1, member.out()));
    check(member.query<IRasterProps>()->get_Width(&width));
    EXPECT_EQ(width, 6);
    const Ref<IMosaicItems> none = vexa::make<Items>(std::vector<Ref<IRasterDataset>>());
    check(mosaic.query<IMosaicRaster2>()->putref_ItemSource(none.get()));
    // A source without items is an error, whereas a mosaic to which nothing was given yet answers
    // that it is pending.
    EXPECT_EQ(properties->get_Width(&width), E_FAIL);
}

// Overlapping tiles of noise with NoData must give the same pixels as a virtual raster that gdalbuildvrt makes of them,
// as a whole and in windows.
TEST_F(MosaicRaster, EqualsAVirtualFileOfItsMembers) {
    // The fixed seed gives the same noise and the same windows in each run, so a failure can be
    // repeated.
    std::mt19937 random(7);
    std::vector<std::string> files;
    for (int i = 0; i < 9; ++i) {
        const std::string name = "t" + std::to_string(i) + ".tif";
        // Tiles are 70 x 60 cells and start every 50 columns and 40 rows, so neighbours overlap by
        // 20 cells in both directions.
        image(name, i % 3 * 50, i / 3 * 40, 70, 60, 0);
        files.push_back(path(name));
        const DatasetHandle file(GDALDataset::Open(files.back().c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE));
        std::vector<uint8_t> pixels(70 * 60);
        // Values from 0 to 39 make about one pixel in 40 equal to the NoData value. In an overlap,
        // such holes have to show the tile below.
        for (uint8_t& pixel : pixels) pixel = static_cast<uint8_t>(random() % 40);
        file->GetRasterBand(1)->SetNoDataValue(0);
        ASSERT_EQ(
            file->GetRasterBand(1)->RasterIO(GF_Write, 0, 0, 70, 60, pixels.data(), 70, 60, GDT_Byte, 0, 0, nullptr),
            CE_None);
    }
    const auto dataset = create<IMosaicDataset>(classes::MosaicDataset);
    Ref<IFeatureClass> catalog;
    check(dataset.query<IMosaicDatasetEdit>()->Create(Bstr(path("Tiles.qmd")),
                                                      newReference(SpatialReference::fromCode(32633)).get()));
    check(dataset.query<IMosaicDatasetEdit>()->AddItems(newStringArray(files).get(), nullptr, nullptr, nullptr));
    check(dataset->get_Catalog(catalog.out()));
    for (const auto& [last, fromTable] : {std::pair(true, false), {false, false}, {true, true}, {false, true}}) {
        renew();
        if (fromTable) check(rules->putref_Catalog(catalog.get()));
        for (const std::string& file : files)
            if (!fromTable) check(members->Append(full(open(file.substr(path("").size()).c_str())).get()));
        check(rules->put_MosaicOperatorType(last ? MosaicLast : MosaicFirst));
        std::vector<const char*> names;
        for (const std::string& file : files) names.push_back(file.c_str());
        // In a virtual raster later files lie on top, as with the rule that the last one wins. For
        // the opposite rule the list is reversed, so that the first file is drawn last.
        if (!last) std::reverse(names.begin(), names.end());
        const DatasetHandle expected(
            GDALDataset::FromHandle(GDALBuildVRT(path("all.vrt").c_str(), 9, nullptr, names.data(), nullptr, nullptr)));
        ASSERT_TRUE(expected);
        ASSERT_EQ(size(), std::pair(expected->GetRasterXSize(), expected->GetRasterYSize()));
        const auto [width, height] = size();
        for (int i = 0; i < 40; ++i) {
            const auto upTo = [&](int most) {
                // The first pass gives 0 for every offset and so reads the whole raster. Later
                // ones give a number below the limit, so at least one column and one row remain:
                // at x = 100 of 170, at most 69 of the other 70 are cut off.
                return i ? static_cast<int>(random() % static_cast<unsigned>(most)) : 0;
            };
            const int x = upTo(width), y = upTo(height), w = width - x - upTo(width - x),
                      h = height - y - upTo(height - y);
            std::vector<uint8_t> pixels(static_cast<size_t>(w * h));
            ASSERT_EQ(
                expected->GetRasterBand(1)->RasterIO(GF_Read, x, y, w, h, pixels.data(), w, h, GDT_Byte, 0, 0, nullptr),
                CE_None);
            const Ref<IPixelBlock> block = read(mosaic, x, y, w, h);
            const auto view = planesOf(block.get())[0].as<uint8_t>();
            // The virtual raster gives the NoData value 0 where no tile has data, so invalid
            // pixels of the mosaic are compared as 0.
            for (size_t k = 0; k < pixels.size(); ++k)
                ASSERT_EQ(view.mask.isValid(k) ? view.pixels[k] : 0, pixels[k]) << x << " " << y << ": " << k;
        }
    }
}

}  // namespace vexa
