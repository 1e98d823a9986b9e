// A band keeps its scale, colours and descriptions as long as its values keep their meaning, in whatever way it is
// copied. A mosaic of images with different properties is shown correctly.
#include <vexa/dataset.h>
#include <vexa/dataset_edit.h>
#include <vexa/focal_filters.h>
#include <vexa/function_raster.h>
#include <vexa/generation.h>
#include <vexa/mosaic_raster.h>
#include <vexa/pixel_filter.h>
#include <vexa/pixel_filters.h>
#include <vexa/raster_edit.h>

#include "platform/core/containers.h"
#include "platform/mosaic/catalog_raster.h"
#include "platform/mosaic/common_descriptions.h"
#include "platform/mosaic/item_source.h"
#include "platform/mosaic/test_folder.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/raster_input.h"

#include <functional>

namespace vexa {
namespace {

// Writes small images with a scale, colours, class names or band roles, sends them through a copy,
// filter, function or catalog, and compares what comes out with what went in. Typically full()
// opens a raster by its name, saved() writes it to the test folder, and the result is opened again
// through RasterSource, so the checks see what has reached the file rather than what an object
// remembers. mosaicOf() lays images side by side in a catalog. The test folder is the shared
// state: tests that use a file name again in a loop must remove the file and its side files
// between rounds.
class KeptMeaning : public MosaicFolder {
protected:
    Ref<IRaster> full(const std::string& name) {
        // datasetClass picks the class from the name, so the same call opens a plain file, a
        // catalog, or one row of a catalog such as "a.qmd/Raster.OBJECTID=2".
        const auto dataset = create<IRasterDataset>(datasetClass(name));
        Ref<IRaster> raster;
        check(dataset->OpenFromFile(Bstr(name)));
        check(dataset.query<IRasterDataset2>()->CreateFullRaster(raster.out()));
        return raster;
    }
    // The name is relative to the test folder, which is opened as a workspace because SaveAs wants
    // one. The full path is returned, so that calls can be nested: a saved raster can be opened
    // and saved again in one expression.
    std::string saved(const Ref<IRaster>& raster, const std::string& name, const char* format = "TIFF") {
        Ref<IWorkspace> folder;
        Ref<IDataset> made;
        check(
            create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)->OpenFromFile(Bstr(path("")), 0, folder.out()));
        check(raster.query<ISaveAs>()->SaveAs(Bstr(name), folder.get(), Bstr(format), made.out()));
        return path(name);
    }
    std::string mosaicOf(const std::string& name, const std::vector<std::string>& images) {
        MosaicStore::createOf(path(name), utm33, images);
        return path(name);
    }
    // Makes 10 x 10 opaque white pixels with one byte band per role. Cells are 10 units wide, so a
    // picture at left 0 ends at 100, where one at left 100 begins. In a catalog of both, columns 0
    // to 9 show the first and 10 to 19 the second.
    std::string picture(const std::string& name, double left, std::vector<int32_t> roles) {
        RasterWriter writer(path(name), formatNamed("TIFF"),
                            {.columns = 10,
                             .rows = 10,
                             .bands = static_cast<int32_t>(roles.size()),
                             .transform = transformOf({left, 5000000, 10, 10, 10, 10}),
                             .reference = utm33,
                             .hasHoles = false,
                             .colorRoles = roles});
        const OwnedPlane pixels(10, 10, PT_U8);
        std::fill_n(static_cast<uint8_t*>(pixels.plane().pixels), 100, uint8_t{255});
        pixels.plane().mask.setAll();
        // The bands are equal, so one plane is given once per role instead of filling a buffer for
        // each.
        writer.write(0, 0, std::vector<Plane>(roles.size(), pixels.plane()));
        writer.finish();
        return path(name);
    }
};

}  // namespace

TEST_F(KeptMeaning, OnAllRoads) {
    const Description whole{.items = {{"ACQUISITION_DATE", "2024-05-06"}}};
    // Entry 0 of the descriptions belongs to the whole raster and entry 1 to its first band. The
    // checks below use the same places.
    const NewRaster heights{
        .descriptions =
            {whole, {.items = {{"WAVELENGTH", "450"}}, .name = "Height", .unit = "m", .scale = 0.1, .offset = 50}}},
        classes{.colors = {{0, 0, 0}, {10, 100, 10}, {200, 0, 0}},
                .classNames = {"none", "forest", "town"},
                .descriptions = {whole, {}}};
    const AttributeTable table{{"Value", std::vector<int64_t>{1, 2}},
                               {"ClassName", std::vector<std::string>{"forest", "town"}}};
    const std::vector<std::string> images{image("h0.tif", 0, 1, heights), image("h1.tif", 100, 2, heights),
                                          image("c0.tif", 0, 1, classes), image("c1.tif", 100, 2, classes)};
    // Only the two class images get a table. Both get the same one, so the result must have these
    // names whether a road takes one image or merges both.
    for (int i : {2, 3}) RasterSource::open(images[static_cast<size_t>(i)])->setTable(1, table);
    for (const std::string& name : images)
        RasterSource::open(name)->setStatistics({{1, {.minimum = 1, .maximum = 2, .mean = 1}, std::nullopt}});

    using Road = std::function<std::string(const std::vector<std::string>&)>;
    // Keeps the extent but halves columns and rows, so a grid of 20 x 10 cells becomes one of 10 x
    // 5 with cells twice as wide. Saving then has to resample instead of copying the file's cells.
    const auto coarser = [&](const std::string& from) {
        const Ref<IRaster> raster = full(from);
        GridGeometry grid = gridOf(raster.get());
        grid = GridGeometry::divided(grid.extent(), grid.columns / 2, grid.rows / 2);
        setGrid(raster.get(), grid);
        return raster;
    };
    // Takes any filter object, asks it for its pixel filter interface and saves the filtered
    // raster. The roads that use it differ only in how they set up their filter.
    const auto through = [&](const std::string& from, const Ref<IUnknown>& filter) {
        const Ref<IRaster> raster = full(from);
        check(raster.query<IPixelOperation>()->putref_PixelFilter(filter.query<IPixelFilter>().get()));
        return saved(raster, "a.tif");
    };
    // Unlike full(), this gives the dataset itself, for roads that work on a band before a raster
    // is made.
    const auto datasetOf = [](const std::string& from) {
        const auto dataset = create<IRasterDataset>(classes::RasterDataset);
        check(dataset->OpenFromFile(Bstr(from)));
        return dataset;
    };
    // A road takes the paths of two neighbouring images with equal properties and returns the path
    // of its result. Most use only the first image; "item" takes row 2, which is the second. To
    // add a road, save the result as one of the files that the loop below removes, or it remains
    // for the next round.
    const std::pair<const char*, Road> roads[]{
        {"cells", [&](const auto& from) { return saved(coarser(from[0]), "a.tif"); }},
        {"mosaic", [&](const auto& from) { return saved(full(mosaicOf("a.qmd", from)), "a.tif"); }},
        {"mosaic, cells", [&](const auto& from) { return saved(coarser(mosaicOf("a.qmd", from)), "a.tif"); }},
        {"item",
         [&](const auto& from) { return saved(full(mosaicOf("a.qmd", from) + "/Raster.OBJECTID=2"), "a.tif"); }},
        {"a host's mosaic",
         [&](const auto& from) {
             // The mosaic is put together in memory from open rasters, without a catalog file. Its
             // properties can therefore come only from the rasters that were appended.
             const auto raster = create<IRaster>(classes::MosaicRaster);
             for (const std::string& image : from)
                 check(raster.template query<IRasterCollection>()->Append(full(image).get()));
             return saved(raster, "a.tif");
         }},
        {"joined bands",
         [&](const auto& from) {
             // The array holds a single raster, so the composite has one band, as the check for
             // two descriptions requires: one for the whole and one for the band.
             const auto rasters = newArray();
             check(rasters->Add(full(from[0]).get()));
             const auto arguments = create<IRasterFunctionArguments>(classes::BandCompositeFunctionArguments);
             check(arguments->PutValue(Bstr("Rasters"), Variant(rasters.template query<IUnknown>())));
             const auto joined = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
             check(joined->Init(create<IUnknown>(classes::BandCompositeFunction).get(), arguments.get()));
             Ref<IRaster> raster;
             check(joined.template query<IRasterDataset2>()->CreateFullRaster(raster.out()));
             return saved(raster, "a.tif");
         }},
        {"clipped",
         [&](const auto& from) {
             // The envelope covers the left half of the image, from 0 to 50 of its 100 units.
             // Cutting pixels off doesn't change what the remaining ones mean.
             const auto filter = create<IClipFilter>(classes::ClipFilter);
             check(filter->Add(newEnvelope({0, 4999900, 50, 5000000}, newReference(utm33).get()).get()));
             return through(from[0], filter);
         }},
        {"without background",
         [&](const auto& from) {
             // No pixel here is 77, as the first images of both pairs are filled with 1. The
             // filter is in place but has nothing to remove.
             const auto filter = create<IBackgroundFilter>(classes::BackgroundFilter);
             check(filter->put_BackgroundValue(Variant(77).get()));
             return through(from[0], filter);
         }},
        {"edited",
         [&](const auto& from) {
             const auto dataset = datasetOf(from[0]);
             Ref<IRasterBand> band;
             check(dataset.template query<IRasterBandCollection>()->Item(0, band.out()));
             const auto edits = band.query<IRasterTransaction>();
             // The pixel is changed within an operation, and one operation is kept for undoing,
             // which the Undo below needs.
             check(edits->put_MaxOperations(1));
             check(edits->BeginOperation());
             check(band.query<IRawPixels>()->Write(newPnt(3, 3).get(), newPixelBlock({1, 1, 1, PT_U8}).get()));
             check(edits->EndOperation());
             Ref<IRaster> raster;
             int32_t left = 0;
             check(dataset->CreateDefaultRaster(raster.out()));
             const std::string made = saved(raster, "a.tif");
             // Undo has to follow the saving. Before it, the copy is made from the edited band;
             // after it, the image is again as the following roads expect it, since they start
             // from the same file.
             check(edits->Undo(1, &left));
             return made;
         }},
        {"moved",
         [&](const auto& from) {
             const auto dataset = datasetOf(from[0]);
             Ref<IRasterBand> band;
             check(dataset.template query<IRasterBandCollection>()->Item(0, band.out()));
             // The extent moves by 500 units and keeps its size of 100 x 100. The raster is then
             // built from the moved band alone, so the description of the whole must be found by
             // way of the band.
             check(band.query<IRasterGeometryOps>()->SetExtent(newEnvelope({500, 4999900, 600, 5000000}).get(),
                                                               VARIANT_FALSE));
             const auto raster = create<IRaster>(classes::Raster);
             check(raster.template query<IRasterBandCollection>()->AppendBand(band.get()));
             return saved(raster, "a.tif");
         }},
        {"held in a row",
         [&](const auto& from) {
             // The row is built in memory from the opened file. The properties must therefore
             // travel within the record, as there is no catalog to ask.
             const auto item = sharedItemSource(ItemRecord::holding({RasterSource::open(from[0]), 1, 1}), {});
             return saved(rasterOver(item), "a.tif");
         }},
        {"block store",
         [&](const auto& from) { return saved(full(saved(coarser(from[0]), "a.crf", "CRF")), "a.tif"); }},
    };
    // Each road is taken twice, first with the heights and then with the classes, because scales
    // and units are kept in other places than colours, class names and tables.
    for (const auto& [name, road] : roads) {
        SCOPED_TRACE(name);
        const std::string made = road({images[0], images[1]});
        const std::vector<Description> told = descriptionsOf(*RasterSource::open(made));
        ASSERT_EQ(told.size(), 2u);
        const Description& band = told[1];
        EXPECT_EQ(told[0].items, whole.items);
        EXPECT_EQ(band.items.count("WAVELENGTH"), 1u);
        // The comparison is exact on purpose: scale and offset are handed on as they are, not
        // computed anew, so 0.1 must come back as the same double.
        EXPECT_EQ(std::tuple(band.name, band.unit, band.scale, band.offset), std::tuple("Height", "m", 0.1, 50.0));
        // The next round writes the same names. A side file left behind would lend its
        // descriptions to the new a.tif, and a road that loses them would still pass. Paths that a
        // road didn't make are no problem, since remove_all ignores them.
        for (const char* file : {"a.tif", "a.tif.aux.xml", "a.qmd", "a.crf"}) std::filesystem::remove_all(path(file));

        const auto shown = RasterSource::open(road({images[2], images[3]}));
        EXPECT_EQ(shown->classNames(1), classes.classNames);
        EXPECT_EQ(shown->colors(1).at(2), classes.colors[2]);
        const AttributeTable rows = shown->table(1);
        // The column is searched by its name, as a road may add columns or order them differently.
        // Its cells must still be the same names in the same order.
        EXPECT_TRUE(std::ranges::any_of(
            rows, [&](const auto& column) { return column.name == "ClassName" && column.cells == table[1].cells; }));
        for (const char* file : {"a.tif", "a.tif.aux.xml", "a.tif.vat.dbf", "a.qmd", "a.crf"})
            std::filesystem::remove_all(path(file));
    }
}

// A map with names of classes lies beside one whose classes were only counted, or that has no table at all.
TEST_F(KeptMeaning, TablesOfTheWholeHaveAllClasses) {
    using Codes = std::vector<int64_t>;
    using Names = std::vector<std::string>;
    const AttributeTable named{{"Value", Codes{1, 2}}, {"Count", Codes{5, 5}}, {"Name", Names{"forest", "town"}}},
        counted{{"Value", Codes{2, 7}}, {"Count", Codes{9, 9}}}, others{{"Value", Codes{8}}, {"Count", Codes{3}}},
        painted{{"Value", Codes{5}}, {"Count", Codes{0}}};
    // In the first case, class 2 occurs in two tables but once in the whole, and 7 and 8 get empty
    // names because only the first table has any. Counts are left out of the whole. If one image
    // has no table, or one with a count of 0, the whole gets no table at all, rather than one that
    // may lack classes.
    const struct {
        std::vector<AttributeTable> images;
        AttributeTable whole;
    } cases[]{{{named, counted, others}, {{"Value", Codes{1, 2, 7, 8}}, {"Name", Names{"forest", "town", "", ""}}}},
              {{counted, others}, {{"Value", Codes{2, 7, 8}}}},
              {{counted, {}}, {}},  // the whole is counted when somebody asks for its classes
              {{counted, painted}, {}}};
    for (const auto& one : cases)
        for (const bool isReversed : {false, true}) {
            std::vector<AttributeTable> images = one.images;
            if (isReversed) std::ranges::reverse(images);
            CommonDescriptions first, all;
            // The first image is collected on its own and joined last, as if two parts of a
            // catalog had been gathered separately. Together with the reversed order, this shows
            // that the result depends neither on the grouping nor on the sequence of images.
            first.add({{}, {.table = images[0]}});
            for (size_t i = 1; i < images.size(); ++i) all.add({{}, {.table = images[i]}});
            all.add(first);
            const AttributeTable whole = all.descriptions(true).at(1).table;
            // This must stop the test, because the next loop uses the same index for both tables.
            ASSERT_EQ(whole.size(), one.whole.size()) << isReversed;
            for (size_t i = 0; i < whole.size(); ++i) EXPECT_EQ(whole[i].cells, one.whole[i].cells) << isReversed;
        }
}

TEST_F(KeptMeaning, PicturesStayPictures) {
    const std::string mosaic =
        mosaicOf("City.qmd", {picture("a.tif", 0, {3, 4, 5, 6}), picture("b.tif", 100, {3, 4, 5, 6})});
    // The same four roles must survive from a plain file and from a single row of a catalog, whose
    // bands are described by the row.
    for (const std::string& road : {picture("c.tif", 0, {3, 4, 5, 6}), mosaic + "/Raster.OBJECTID=1"}) {
        std::vector<int32_t> roles;
        const auto info = RasterSource::open(saved(full(road), "saved.tif"))->info();
        for (const BandInfo& band : info->bands) roles.push_back(band.colorRole);
        EXPECT_EQ(roles, (std::vector<int32_t>{3, 4, 5, 6})) << road;
        std::filesystem::remove(path("saved.tif"));
    }
}

// Slopes and differences of a band are neither opacity nor heights, so they lose its role, scale and offset. A
// stretched image is opaque.
TEST_F(KeptMeaning, OtherValuesAreVisibleAndWithoutScale) {
    const std::string photo = picture("photo.tif", 0, {3, 4, 5, 6}),
                      heights = image("heights.tif", 0, 5, {.descriptions = {{}, {.scale = 0.1, .offset = 50}}});
    const auto spread = create<IFocalStatisticsFilter>(classes::FocalStatisticsFilter);
    check(spread->put_StatisticsType(FocalStandardDeviation));
    const auto steps = create<IStockConvolutionFilter>(classes::RasterConvolutionFilter);
    check(steps->put_KernelType(GradientRight));
    std::vector<Ref<IRaster>> rasters;
    // Three rasters are made per image, in this order: standard deviation, gradient, stretch. A
    // failure that prints 4 thus means the gradient of the heights.
    for (const std::string& from : {photo, heights}) {
        for (const auto& filter : {spread.query<IPixelFilter>(), steps.query<IPixelFilter>()}) {
            rasters.push_back(full(from));
            check(rasters.back().query<IPixelOperation>()->putref_PixelFilter(filter.get()));
        }
        const auto arguments = create<IRasterFunctionArguments>(classes::StretchFunctionArguments);
        check(arguments->PutValue(Bstr("Raster"), Variant(from)));
        const auto stretched = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
        check(stretched->Init(create<IUnknown>(classes::StretchFunction).get(), arguments.get()));
        // emplace_back adds an empty reference, which the call then fills. The raster is used
        // after the function dataset has gone out of scope, so it must keep alive what it reads
        // from.
        check(stretched.query<IRasterDataset2>()->CreateFullRaster(rasters.emplace_back().out()));
    }
    for (size_t i = 0; i < rasters.size(); ++i) {
        const auto made = RasterSource::open(saved(rasters[i], "a.tif"));
        const OwnedPlane pixel(1, 1, PT_F64);
        made->read(1, {5, 5, 1, 1}, pixel.plane());
        // The images are flat, so their deviations and gradients are 0. If the last band of the
        // photo were still taken for opacity, 0 would make the pixel invisible.
        EXPECT_TRUE(pixel.plane().mask.isValid(0)) << i;
        EXPECT_NE(made->info()->bands.back().colorRole, 6) << i;
        EXPECT_FALSE(descriptionsOf(*made).at(1).hasScale()) << i;
        std::filesystem::remove(path("a.tif"));
    }
    // The rasters above hold this filter by reference, so it may be changed only now that they are
    // saved. Scaled by 0.99, nine weights of 1/9 become 0.11 each and add up to 0.99 instead of 1,
    // which must still count as a mean that keeps the scale.
    check(steps->put_KernelType(SmoothMean));
    check(steps.query<IRasterConvolutionFilter>()->ScaleKernel(0.99));  // a kernel whose ninths were rounded by a host
    // A filter that only turns a value into NoData keeps the scale.
    const auto marks = create<IRemapFilter>(classes::RemapFilter);
    check(marks->AddClass(0, 0, 99));
    const Ref<IRaster> marked = full(heights);
    check(marked.query<IPixelOperation>()->putref_PixelFilter(marks.query<IPixelFilter>().get()));
    EXPECT_TRUE(descriptionsOf(*RasterSource::open(saved(marked, "marked.tif"))).at(1).hasScale());
    const Ref<IRaster> smooth = full(heights);
    check(smooth.query<IPixelOperation>()->putref_PixelFilter(steps.query<IPixelFilter>().get()));
    EXPECT_TRUE(descriptionsOf(*RasterSource::open(saved(smooth, "a.tif"))).at(1).hasScale());
}

// Lossy compression changes codes of colours, so the colours themselves are written.
TEST_F(KeptMeaning, PalettesBecomeColors) {
    const std::string codes = image("codes.tif", 0, 1, {.colors = {{0, 0, 0}, {10, 100, 200}}});
    const auto packed = create<IRasterStorageDef>(classes::RasterStorageDef);
    check(packed->put_CompressionType(Bstr("JPEG")));
    Ref<IWorkspace> folder;
    Ref<IRasterDataset> made;
    check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)->OpenFromFile(Bstr(path("")), 0, folder.out()));
    check(full(codes).query<ISaveAs2>()->SaveAsRasterDataset(Bstr("colors.tif"), folder.get(), Bstr("TIFF"),
                                                             packed.get(), made.out()));
    const auto picture = RasterSource::open(path("colors.tif"));
    // One band of codes has become three bands of colours. Code 1 stands for (10, 100, 200), so
    // the third band must show about 200; the tolerance of 8 allows for the loss of JPEG.
    ASSERT_EQ(picture->info()->bands.size(), 3u);
    EXPECT_EQ(picture->info()->bands[2].colorRole, 5);
    const OwnedPlane pixel(1, 1, PT_F64);
    picture->read(3, {5, 5, 1, 1}, pixel.plane());
    EXPECT_NEAR(*static_cast<const double*>(pixel.plane().pixels), 200, 8);
}

// The function of an image changes its values, but its row describes the file.
TEST_F(KeptMeaning, WhatAnImageShowsBehindItsFunction) {
    const NewRaster heights{.descriptions = {{}, {.scale = 0.1, .offset = 50}}},
        palette{.colors = {{0, 0, 0}, {10, 100, 200}}};
    // The stored 200 means 200 * 0.1 + 50 = 70, and the function adds 3, which gives 73. In the
    // second case, code 1 becomes a colour whose third band is 200, so the number of bands differs
    // from that of the file, too.
    const struct {
        std::string image;
        Guid function;
        size_t bands;
        double value;  // of the last band, with its scale applied
    } cases[]{{image("heights.tif", 0, 200, heights), classes::ArithmeticFunction, 1, 73},
              {image("codes.tif", 0, 1, palette), classes::ColormapToRGBFunction, 3, 200}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.image);
        const std::string all = mosaicOf("City.qmd", {one.image});
        const auto item = create<IRasterDataset>(classes::MosaicItem);
        check(item->OpenFromFile(Bstr(all + "/Raster.OBJECTID=1")));
        const auto arguments = create<IRasterFunctionArguments>(classes::ArithmeticFunctionArguments);
        check(arguments->PutValue(Bstr("Raster"), Variant(one.image)));
        check(arguments->PutValue(Bstr("Raster2"), Variant(3)));
        check(item.query<IFunctionRasterDataset>()->Init(create<IUnknown>(one.function).get(), arguments.get()));
        // The catalog is opened again by its path below, so the function must be stored in the row
        // first.
        check(item.query<IMemberDatasets>()->Save());

        const auto made = RasterSource::open(saved(full(all), "saved.tif"));
        ASSERT_EQ(made->info()->bands.size(), one.bands);
        const Description told = descriptionsOf(*made).back();
        const OwnedPlane pixel(1, 1, PT_F64);
        made->read(static_cast<int32_t>(one.bands), {5, 5, 1, 1}, pixel.plane());
        // True values are compared, so the test doesn't prescribe how they are stored: 73 without
        // a scale is as good as 230 with scale 0.1 and offset 50.
        EXPECT_NEAR(*static_cast<const double*>(pixel.plane().pixels) * told.scale + told.offset, one.value, 1e-4);
        for (const char* file : {"City.qmd", "saved.tif"}) std::filesystem::remove(path(file));
    }
}

// The files store 200 and 20, but 200 * 0.1 and 20 * 1 are the same height. Column 15 lies in the
// second image, so both sides of the seam are checked.
TEST_F(KeptMeaning, DifferentScalesShowOneGround) {
    const auto scaled = [](double scale) { return NewRaster{.descriptions = {{}, {.scale = scale}}}; };
    const std::string all =
        mosaicOf("City.qmd", {image("a.tif", 0, 200, scaled(0.1)), image("b.tif", 100, 20, scaled(1))});
    // open() takes no name. The tests that call it name their catalog City.qmd.
    const auto city = open();
    EXPECT_EQ(valueAt(city), 20);
    EXPECT_EQ(valueAt(city, 15), 20);
}

TEST_F(KeptMeaning, PixelsBecomeThoseOfFilesWithAnotherScale) {
    const std::string stored =
        image("a.tif", 0, 200, {.type = PT_S16, .descriptions = {{}, {.scale = 0.1, .offset = 50}}});
    const auto valueIn = [](const std::string& file) {
        const OwnedPlane pixel(1, 1, PT_F64);
        RasterSource::open(file)->read(1, {5, 5, 1, 1}, pixel.plane());
        return *static_cast<const double*>(pixel.plane().pixels);
    };
    const auto dataset = create<IRasterDatasetEdit>(classes::RasterDataset);
    check(dataset.query<IRasterDataset>()->OpenFromFile(Bstr(stored)));
    // The target stores heights as (value - 50) / 0.1, so the plain 60 has to be written as 100.
    // Copying the number itself would turn it into a height of 56.
    check(dataset->Mosaic(full(image("b.tif", 0, 60)).get(), 0));
    EXPECT_EQ(valueIn(stored), 100);
    const auto filled = create<IGenerateRasterHelper>(classes::GenerateRasterHelper);
    const auto from = create<IRasterDataset>(classes::RasterDataset);
    check(from->OpenFromFile(Bstr(stored)));
    const std::string plain = image("c.tif", 0, 1);
    const auto to = create<IRasterDataset>(classes::RasterDataset);
    check(to->OpenFromFile(Bstr(plain)));
    // This is the opposite direction: the stored 100 means 60, and the target has no scale, so 60
    // itself is written.
    check(filled->Generate(from.get(), nullptr, to.get(), nullptr));
    EXPECT_EQ(valueIn(plain), 60);
    // Reflectances would all be rounded to 0.
    const std::string reflectances =
        image("light.tif", 0, 200, {.type = PT_S16, .descriptions = {{}, {.scale = 0.0001}}});
    const auto light = create<IRasterDataset>(classes::RasterDataset);
    check(light->OpenFromFile(Bstr(reflectances)));
    // 200 * 0.0001 is 0.02, which the target can't hold. The call must fail instead of writing
    // zeros.
    EXPECT_TRUE(failed(filled->Generate(light.get(), nullptr, to.get(), nullptr)));
    const Ref<IRaster> wide = full(reflectances);
    // A wider integer type for the source doesn't help, since the true values are still fractions.
    check(wide.query<IRasterProps>()->put_PixelType(PT_S32));
    EXPECT_TRUE(failed(to.query<IRasterDatasetEdit>()->Mosaic(wide.get(), 0)));
    // Both refused calls must have left the target as it was.
    EXPECT_EQ(valueIn(plain), 60);
}

// The source's pixels are 0, which is the NoData value of the target file. Classes become invalid. Heights get the
// nearest other value, and so do pictures when a target is filled.
TEST_F(KeptMeaning, ValuesOfHolesThatAreGivenOn) {
    // An expected -1 stands for an invalid pixel. The last case is the only one that depends on
    // the way: pictures of three bands get 1 when the target is filled, but become invalid when
    // they are mosaicked into it.
    for (const bool isFilled : {true, false})
        for (const auto& [type, bands, expected] :
             {std::tuple(PT_U8, 1, -1.0), {PT_F32, 1, 1e-6}, {PT_U8, 3, isFilled ? 1.0 : -1.0}}) {
            // The target starts with 5, which is none of the expected values, so a call that
            // writes nothing is noticed.
            const std::string zeros = image("zeros.tif", 0, 0, {.bands = bands, .type = type}),
                              target = image("to.tif", 0, 5, {.bands = bands, .type = type, .noData = 0});
            const auto to = create<IRasterDataset>(classes::RasterDataset),
                       from = create<IRasterDataset>(classes::RasterDataset);
            check(to->OpenFromFile(Bstr(target))), check(from->OpenFromFile(Bstr(zeros)));
            if (isFilled)
                check(create<IGenerateRasterHelper>(classes::GenerateRasterHelper)
                          ->Generate(from.get(), nullptr, to.get(), nullptr));
            else check(to.query<IRasterDatasetEdit>()->Mosaic(full(zeros).get(), 0));
            const OwnedPlane pixel(1, 1, PT_F64);
            RasterSource::open(target)->read(1, {5, 5, 1, 1}, pixel.plane());
            // The tolerance must stay far below 1e-6, or a plain 0 would pass for the nearest
            // other value of the float case.
            EXPECT_NEAR(pixel.plane().mask.isValid(0) ? *static_cast<const double*>(pixel.plane().pixels) : -1,
                        expected, 1e-9)
                << isFilled << type << bands;
            for (const std::string& file : {zeros, target}) std::filesystem::remove(file);
        }
}

TEST_F(KeptMeaning, SumsAreOfTrueValues) {
    const auto arguments = create<IRasterFunctionArguments>(classes::ArithmeticFunctionArguments);
    const NewRaster heights{.descriptions = {{}, {.scale = 0.1, .offset = 50}}};
    // The raster is handed over as an object, not as a path. The sum must be 200 * 0.1 + 50 + 3 =
    // 73, while the stored numbers would give 203.
    check(arguments->PutValue(Bstr("Raster"), Variant(full(image("a.tif", 0, 200, heights)).query<IUnknown>())));
    check(arguments->PutValue(Bstr("Raster2"), Variant(3)));
    const auto sum = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(sum->Init(create<IUnknown>(classes::ArithmeticFunction).get(), arguments.get()));
    EXPECT_NEAR(valueAt(sum), 73, 1e-4);
}

TEST_F(KeptMeaning, OpacityIsNoColor) {
    mosaicOf("City.qmd",
             {picture("rgb.tif", 0, {3, 4, 5}), picture("rgba.tif", 100, {3, 4, 5, 6}), picture("gray.tif", 200, {1})});
    const auto city = open();
    EXPECT_EQ(valueAt(city), 255);
    EXPECT_EQ(valueAt(city, 15), 255);
    // Three colours with and without opacity belong together, so only the gray image is named as
    // another kind.
    const auto others = imagesOfOtherKinds(MosaicStore::open(path("City.qmd")));
    ASSERT_EQ(others.size(), 1u);
    EXPECT_EQ(others[0].image, path("gray.tif"));

    // Many programs mark infrared as opacity, too.
    std::vector<std::string> infrared{picture("a.tif", 0, {3, 4, 5, 0}), picture("b.tif", 100, {3, 4, 5, 6})};
    for (const char* name : {"Infrared.qmd", "Reversed.qmd"}) {
        const SourceBands shown = pixelsOf(full(mosaicOf(name, infrared)).get());
        EXPECT_EQ(std::pair(shown.count, shown.source->shape()->grid.columns), std::pair(4, 20)) << name;
        EXPECT_EQ(colorRoleOf(*shown.source, 4), 0) << name;  // the mosaic must not use it as opacity
        const auto named = imagesOfOtherKinds(MosaicStore::open(path(name)));
        ASSERT_EQ(named.size(), 1u) << name;
        // The image that comes first decides the kind, and the second is the one named. The list
        // is reversed only after this check, so infrared[1] is still the second image of the
        // catalog just made.
        EXPECT_EQ(named[0].image, infrared[1]);
        std::ranges::reverse(infrared);
    }
}

// One image has a NoData value, and its neighbour has none. A pixel that is 0 in a single colour is still valid.
TEST_F(KeptMeaning, StrongColorsAreNoHoles) {
    RasterWriter writer(path("a.tif"), formatNamed("TIFF"),
                        {.columns = 2,
                         .rows = 1,
                         .bands = 3,
                         .transform = transformOf({0, 5000000, 10, 10, 2, 1}),
                         .reference = utm33,
                         .noData = 0});
    const OwnedPlane none(2, 1, PT_U8), half(2, 1, PT_U8);
    // The masks declare both pixels valid although most values are 0. What is a hole must
    // therefore follow from the file's NoData value and the other bands.
    for (const Plane& plane : {none.plane(), half.plane()}) {
        std::fill_n(static_cast<uint8_t*>(plane.pixels), 2, uint8_t{0});
        plane.mask.setAll();
    }
    static_cast<uint8_t*>(half.plane().pixels)[0] = 9;
    // The left pixel becomes (0, 9, 9) and the right one (0, 0, 0). Only the right one is NoData
    // in all bands, so red must be valid on the left, where it is 0 as well.
    writer.write(0, 0, std::vector{none.plane(), half.plane(), half.plane()});
    writer.finish();
    const SourceBands shown =
        pixelsOf(full(mosaicOf("City.qmd", {path("a.tif"), picture("b.tif", 100, {3, 4, 5})})).get());
    const OwnedPlane red(2, 1, PT_U8);
    shown.source->read(1, {0, 0, 2, 1}, red.plane());
    EXPECT_EQ(std::pair(red.plane().mask.isValid(0), red.plane().mask.isValid(1)), std::pair(true, false));
}

TEST_F(KeptMeaning, ImagesThatAreMovedLater) {
    const std::string moved = image("b.tif", 100, 2);
    mosaicOf("City.qmd", {image("a.tif", 0, 1), moved});
    EXPECT_EQ(extentOfDataset(open()).xMax, 200);
    // The row is opened anew at each call, so the checks see what the catalog holds now and not
    // what an older object has kept.
    const auto item = [&] {
        const std::string name = path("City.qmd/Raster.OBJECTID=2");
        const auto dataset = create<IRasterDataset>(datasetClass(name));
        check(dataset->OpenFromFile(Bstr(name)));
        return dataset;
    };
    const auto properties = [&] { return item().query<IRasterKeyProperties>(); };
    check(properties()->SetProperty(Bstr("Strip"), Variant(7)));
    // New statistics of an image don't change its place, nor a footprint that was drawn by hand.
    const auto footprint = [&] { return extentOf(MosaicStore::open(path("City.qmd")).catalog().get(2)->shape); };
    // The drawn shape lies 10 units inside the image's extent of 100 to 200, so it can be told
    // from a footprint that was computed again.
    const Box2 drawn{110, 4999910, 190, 4999990};
    Table rows = MosaicStore::open(path("City.qmd")).catalog();
    Row row = rows.get(2).value();
    row.shape = polygonOf(drawn);
    rows.update(row, {Table::shapePlace});
    RasterSource::open(moved)->setStatistics({{1, {.minimum = 2, .maximum = 2, .mean = 2}, std::nullopt}});
    // The result isn't needed. Opening the catalog is the step at which a changed image could
    // alter its row.
    open();
    EXPECT_EQ(footprint(), drawn);
    // The left edge moves to 500. The image is 100 units wide, so the catalog, the row and the
    // footprint must now end at 600. The drawn footprint gives way here, because it belongs to the
    // old place.
    RasterSource::open(moved)->setTransform({500, 10, 0, 5000000, 0, -10});
    EXPECT_EQ(extentOfDataset(open()).xMax, 600);
    EXPECT_EQ(extentOfDataset(item()).xMax, 600);
    EXPECT_EQ(footprint().xMax, 600);
    Variant strip;
    // The property was set before the move. Updating the row must change the place of the image
    // without dropping what was stored with it.
    EXPECT_EQ(properties()->GetProperty(Bstr("Strip"), strip.out()), S_OK);
    EXPECT_EQ(strip, Variant(7));
}

}  // namespace vexa
