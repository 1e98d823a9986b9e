// Chains of functions as hosts build them, compared with plain loops over their input pixels.
#include <vexa/dataset_edit.h>
#include <vexa/function_raster.h>
#include <vexa/image_space.h>
#include <vexa/mosaic_raster.h>
#include <vexa/raster_edit.h>
#include <vexa/table.h>
#include <vexa/table_function.h>
#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/com/object.h"
#include "platform/core/containers.h"
#include "platform/core/progress.h"
#include "platform/core/test_persisted.h"
#include "platform/core/record.h"
#include "platform/core/test_thread.h"
#include "platform/function_rasters/clipped_source.h"
#include "platform/function_rasters/chain_input.h"
#include "platform/function_rasters/foreach_dataset.h"
#include "platform/function_rasters/raster_function.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/memory_source.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/raster_info_object.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"
#include "platform/tables/table.h"

#include <optional>
#include <set>
#include <thread>

namespace vexa {
namespace {

using Value = std::optional<float>;  // empty: invalid

// A raster with cells of 10 m. A rule gives its pixels, both in the file and in the test.
struct Sample {
    // Left edge, top edge, cell width, cell height, columns and rows. Rows count downwards from
    // the top edge, so row 0 of heights lies between 4600000 and 4599990.
    GridGeometry grid;
    rstPixelType type;
    // Bands count from 1, but columns and rows count from 0. The rule is a plain function pointer,
    // so a lambda that is given here can't capture anything.
    Value (*at)(int band, int x, int y);

    // Looks up the pixel under a map position. Positions outside of the grid are invalid just like
    // holes, so the expected values of a chain over rasters with different extents need no check
    // of their own for the overlap.
    Value in(int band, Coord place) const {
        const Coord cell = grid.cellsAt(place);
        // A plain cast would round towards zero: a position half a cell to the left of the grid
        // has cell.x = -0.5, which would become column 0. With floor it becomes -1 and is found to
        // be outside.
        const int x = static_cast<int>(std::floor(cell.x)), y = static_cast<int>(std::floor(cell.y));
        return x < 0 || y < 0 || x >= grid.columns || y >= grid.rows ? Value() : at(band, x, y);
    }
};
// The heights differ by 100 between bands, by 0.37 between columns and by 1.91 between rows, so a
// mixed-up band or a shifted window changes the values. One cell in 31 is a hole: (3, 10), for
// example, because 3 * 7 + 10 = 31.
const Sample heights{{500000, 4600000, 10, 10, 150, 130}, PT_F32, [](int band, int x, int y) {
                         return (x * 7 + y) % 31 == 0 ? Value() : Value(band * 100 + x * 0.37f - y * 1.91f);
                     }};
// This grid begins 20 columns to the right of heights and 10 rows below its top, so the two
// overlap only in part. The values are whole numbers and fit into PT_S16: band 1 goes from 3 + 0 -
// 89 = -86 to 3 + 16 - 0 = 19.
const Sample ground{{500200, 4599900, 10, 10, 170, 90}, PT_S16, [](int band, int x, int y) {
                        return (x + y * 5) % 43 == 0 ? Value() : Value(static_cast<float>(band * 3 + x % 17 - y));
                    }};

// Fixture for the chains below. It writes samples into real files, so that a chain reads through
// the same path as a host's data, and wraps a function with its arguments into a dataset. The
// expected values are computed from the samples and don't pass through the chain.
class FunctionRasters : public TestFolder {
protected:
    void SetUp() override {
        TestFolder::SetUp();
        // A fatal failure in SetUp keeps the body of the test from running, so a library that
        // can't be loaded is reported once here and not as a series of errors from create.
        ASSERT_EQ(LoadServer(RASTER_LIBRARY), S_OK);
    }

    // Writes the sample as a TIFF with the given number of bands, and returns the dataset that is
    // opened from the finished file. The file has the name that the test passes, so a test finds
    // it again through path(name).
    Ref<IUnknown> write(const std::string& name, const Sample& sample, int32_t bands) {
        NewRaster shape{.columns = sample.grid.columns,
                        .rows = sample.grid.rows,
                        .bands = bands,
                        .type = sample.type,
                        .transform = transformOf(sample.grid),
                        .reference = SpatialReference::fromCode(32633)};
        RasterWriter writer(path(name), formatNamed("TIFF"), shape);
        // The planes are views of the memory that these own, so both lists have to live until the
        // writer is done.
        std::vector<OwnedPlane> owned;
        std::vector<Plane> planes;
        for (int32_t band = 1; band <= bands; ++band) {
            planes.push_back(owned.emplace_back(shape.columns, shape.rows, shape.type).plane());
            visitPlane(planes.back(), [&](auto view) {
                for (int32_t y = 0; y < view.height; ++y)
                    for (int32_t x = 0; x < view.width; ++x) {
                        const Value value = sample.at(band, x, y);
                        // A hole is written as the value 0 with its mask bit cleared. Only the
                        // mask tells it from a real 0, which ground does contain.
                        view.mask.put(view.index(x, y), value.has_value());
                        view.at(x, y) =
                            static_cast<std::remove_reference_t<decltype(view.at(x, y))>>(value.value_or(0));
                    }
            });
        }
        writer.write(0, 0, planes);
        // The file has to be complete before it is opened by its path just below.
        writer.finish();
        const auto dataset = create<IRasterDataset>(classes::RasterDataset);
        check(dataset->OpenFromFile(Bstr(path(name))));
        return dataset;
    }

    // Creates a new function object of the class and binds it to the arguments. An error of Init
    // is raised as a Failure, so tests that look for a certain error code call Init themselves.
    // The dataset keeps using the given arguments object, and several tests change that object
    // later.
    static Ref<IRasterDataset2> datasetOf(const Guid& function, const Ref<IUnknown>& arguments) {
        const auto dataset = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
        check(dataset->Init(create<IUnknown>(function).get(), arguments.get()));
        return dataset.query<IRasterDataset2>();
    }
};

// Reads windows of this size on several threads, and counts the wrong pixels.
int differences(const PixelSource& source, int width, int height, int threads,
                const std::function<Value(int band, Coord place)>& expected) {
    // Windows, bands and cell centres all come from the shape that the source reports, so a wrong
    // grid also shows up as wrong pixels. A source with no cells would give no windows and 0
    // differences; tests that depend on the size check the grid as well.
    const auto shape = source.shape();
    // Both are shared by the threads: next hands out the windows, and wrong adds up the errors of
    // all of them.
    std::atomic<int> wrong = 0, next = 0;
    std::vector<CellWindow> windows;
    forEachTile(shape->grid.columns, shape->grid.rows, width, height, [&](int32_t x, int32_t y, int32_t w, int32_t h) {
        windows.push_back({x, y, w, h});
    });
    const auto work = [&] {
        // Each thread takes the next free index, so a window is read exactly once, and fast
        // threads read more of them. The counter runs past the end by one for each thread, which
        // is harmless because the index is compared before it is used.
        for (size_t i; (i = static_cast<size_t>(next++)) < windows.size();) {
            const CellWindow& window = windows[i];
            std::vector<OwnedPlane> owned;
            std::vector<Plane> planes;
            // Each window gets planes of its own, so threads never write to the same memory. They
            // are PT_F32 whatever the type of the source, which lets the comparison below work
            // with a single type.
            for (size_t band = 0; band < shape->bands.size(); ++band)
                planes.push_back(owned.emplace_back(window.columns, window.rows, PT_F32).plane());
            // The first argument is the first band, counted from 1, and the planes take the bands
            // from there on. The window is given in cells of the source and not in map units; as
            // its size equals that of the planes, no pixel is resampled.
            source.read(1, {double(window.column), double(window.row), double(window.columns), double(window.rows)},
                        planes);
            for (size_t band = 0; band < planes.size(); ++band)
                for (int32_t y = 0; y < window.rows; ++y)
                    for (int32_t x = 0; x < window.columns; ++x) {
                        const auto view = planes[band].as<float>();
                        // Two empty values are equal, and an empty one differs from any number, 0
                        // included. So a hole that is shown as a valid 0 counts as wrong, and so
                        // does a valid pixel that got lost. Numbers are compared exactly, so the
                        // expected value has to be computed in float too.
                        const Value is = view.isValid(x, y) ? Value(view.at(x, y)) : Value();
                        wrong += is != expected(int(band + 1), shape->grid.centreOf(window.column + x, window.row + y));
                    }
        }
    };
    std::vector<std::thread> all;
    for (int i = 0; i < threads; ++i) all.emplace_back(work);
    // The result may only be read after all threads have ended, and a std::thread that is
    // destroyed without a join would end the program.
    for (std::thread& thread : all) thread.join();
    return wrong;
}

// The edges of the area lie at the centres of coarse cells, where rounding errors decide whether a cell is inside.
TEST(ClippedSource, IsTheSameInAllWindowsOfCoarseCells) {
    const GridGeometry grid{500010.36, 5499979.28, 0.37, 0.37, 220, 200};
    // A source in memory whose pixels are all valid, so each invalid pixel that is counted below
    // comes from the clip alone.
    const auto all = std::make_shared<MemorySource>(SourceShape{grid, {}, {{PT_U8}}});
    all->plane(1).mask.setAll();
    // The windows below join two by two cells into a coarse one. An odd cell number therefore puts
    // an edge into the middle of a coarse cell: the left edge of cell 21 is the centre of coarse
    // cell 10, which covers cells 20 and 21. As 100 and 80 are even, the opposite edges lie at
    // centres too.
    for (int32_t cell = 21; cell < 60; cell += 2) {
        Shape area{.kind = ShapeKind::polygon};
        const Box2 box = grid.extentOf({cell, cell, 100, 80});
        area.addPart(
            std::vector<Coord>{{box.xMin, box.yMin}, {box.xMin, box.yMax}, {box.xMax, box.yMax}, {box.xMax, box.yMin}});
        const auto clipped = clippedSource(all, grid, area, true);
        // Takes its window in coarse cells, doubles it to get cells of the source, and reads it
        // into a plane of half the size. The result is the number of coarse cells that the clip
        // lets through.
        const auto valid = [&](int32_t column, int32_t row, int32_t width, int32_t height) {
            const OwnedPlane own(width, height, PT_U8);
            clipped->read(1, {column * 2.0, row * 2.0, width * 2.0, height * 2.0}, own.plane());
            return own.plane().mask.countValid();
        };
        // The same 110 x 100 coarse cells are read once as 1000 strips of 11 x 1 and once as a
        // whole. If the decision at an edge depended on where the window begins, the two counts
        // would differ for some position of the area.
        size_t parts = 0;
        for (int32_t row = 0; row < 100; ++row)
            for (int32_t column = 0; column < 110; column += 11) parts += valid(column, row, 11, 1);
        EXPECT_EQ(parts, valid(0, 0, 110, 100)) << cell;
    }
}

// Three functions are nested: a difference, then a choice of bands, then a clip. The result is
// compared with a loop over the samples for several window sizes and thread counts. Then the same
// chain has to survive other forms of its area, a raster, a saved copy and a name in a stream,
// with the same expected values each time.
TEST_F(FunctionRasters, AClipOfADifferenceIsWhatAPlainLoopGives) {
    const auto difference = create<IArithmeticFunctionArguments>(classes::ArithmeticFunctionArguments);
    check(difference->put_Operation(ArithmeticMinus));
    check(difference->putref_Raster(write("heights.tif", heights, 3).get()));
    check(difference->putref_Raster2(write("ground.tif", ground, 3).get()));
    const auto selection = create<IBandExtractionFunctionArguments>(classes::BandExtractionFunctionArguments);
    check(selection->putref_Raster(datasetOf(classes::ArithmeticFunction, difference).get()));
    // The indexes count from 0 here, unlike the bands of a source: {2, 0} makes band 3 the first
    // band of the result and band 1 the second. The expected values below choose 3 and 1 for the
    // same reason.
    check(selection->putref_Bands(newLongArray(std::vector<int32_t>{2, 0}).get()));
    Shape field{.kind = ShapeKind::polygon};
    field.addPart(std::vector<Coord>{{500231, 4599777}, {501333, 4599811}, {500871, 4598960}});
    // This part lies wholly inside the first one, so the clip has to agree with containsPoint
    // about the cells in it as well.
    field.addPart(std::vector<Coord>{{500700, 4599700}, {500900, 4599500}, {500700, 4599500}});
    const auto clip = create<IClipFunctionArguments>(classes::ClipFunctionArguments);
    check(clip->putref_Raster(datasetOf(classes::BandExtractionFunction, selection).get()));
    check(
        clip->putref_ClippingGeometry(newGeometry(field, newReference(SpatialReference::fromCode(32633)).get()).get()));

    // A pixel is valid only if both inputs are valid there and its centre lies in the area. Both
    // operands are float, as in the chain, so the results can be compared exactly.
    const auto expected = [&](int band, Coord place) -> Value {
        const Value a = heights.in(band == 1 ? 3 : 1, place), b = ground.in(band == 1 ? 3 : 1, place);
        return a && b && containsPoint(field, place) ? Value(*a - *b) : Value();
    };
    const auto dataset = datasetOf(classes::ClipFunction, clip);
    const Pixels pixels = pixelsBehind(Variant(dataset));
    // The box of the area is widened to whole cells: 500231 to 501333 becomes 500230 to 501340,
    // which is 111 columns, and the top 4599811 becomes 4599820. The bottom isn't that of the
    // area, 4598960, but the end of ground at 4599000, which leaves 82 rows.
    EXPECT_EQ(pixels->shape()->grid, (GridGeometry{500230, 4599820, 10, 10, 111, 82}));
    // 500 x 500 is larger than the raster, so it is read in one piece. The small windows have odd
    // sizes that don't fit into 111 x 82, and the last case reads single columns on 8 threads.
    for (const auto& [width, height, threads] : {std::tuple(500, 500, 1), {37, 23, 1}, {37, 23, 8}, {1, 82, 8}})
        EXPECT_EQ(differences(*pixels, width, height, threads, expected), 0) << width << " x " << height;

    // A second feature inside the first one, away from the inner part of that. It adds nothing to
    // the covered area, so the expected values stay the same, but only if overlapping features are
    // joined and don't cancel each other out.
    Shape within{.kind = ShapeKind::polygon};
    within.addPart(std::vector<Coord>{{500400, 4599760}, {500500, 4599760}, {500450, 4599700}});
    const TableSchema schema{.shape = ShapeKind::polygon, .reference = SpatialReference::fromCode(32633)};
    Table fields = Database::open(path("fields.gpkg"), Database::create).createTable("Fields", schema);
    for (const Shape& shape : {field, within}) {
        Row row = fields.newRow();
        row.shape = shape;
        fields.insert(row);
    }
    const auto byPath = create<IRasterFunctionArguments>(classes::ClipFunctionArguments);
    check(byPath->PutValue(Bstr("Raster"), Variant(datasetOf(classes::BandExtractionFunction, selection))));
    // A path may name the file alone or a table in it. Both have to give the same area, because
    // Fields is the only table that is created there.
    for (const char* name : {"fields.gpkg", "fields.gpkg/Fields"}) {
        check(byPath->PutValue(Bstr("ClippingGeometry"), Variant(path(name))));
        const Pixels same = pixelsBehind(Variant(datasetOf(classes::ClipFunction, byPath)));
        EXPECT_EQ(differences(*same, 500, 500, 1, expected), 0) << name;
    }
    // Nothing has this name, so Init has to refuse the argument at once and not wait until pixels
    // are read.
    check(byPath->PutValue(Bstr("ClippingGeometry"), Variant(path("none.shp"))));
    EXPECT_THROW(datasetOf(classes::ClipFunction, byPath), Failure);

    // The inputs of the function are the original objects.
    Ref<IUnknown> below, selected;
    check(clip->get_Raster(selected.out()));
    ASSERT_EQ(dataset.query<IRasterDatasetImpl>()->GetInputDataset(0, below.out()), S_OK);
    EXPECT_TRUE(sameObject(below.get(), selected.get()));
    // Only the raster counts as an input dataset, not the area that clips it. An index behind the
    // last input is answered with S_FALSE, which isn't an error.
    EXPECT_EQ(dataset.query<IRasterDatasetImpl>()->GetInputDataset(1, below.out()), S_FALSE);

    // A host gets from a raster back to its dataset, and saves a copy to a file.
    Ref<IRaster> raster;
    Ref<IRasterDataset> behind;
    ASSERT_EQ(dataset->CreateFullRaster(raster.out()), S_OK);
    ASSERT_EQ(raster.query<IRaster2>()->get_RasterDataset(behind.out()), S_OK);
    EXPECT_TRUE(sameObject(behind.get(), dataset.get()));
    EXPECT_EQ(differences(*pixelsOf(raster.get()).source, 200, 200, 1, expected), 0);
    Ref<IDataset> copy;
    // The copy is opened through RasterSource below, without the function, so its pixels must
    // really be in the file.
    ASSERT_EQ(dataset.query<ISaveAs>()->SaveAs(Bstr(path("copy.tif")), nullptr, Bstr("TIFF"), copy.out()), S_OK);
    EXPECT_EQ(differences(*RasterSource::open(path("copy.tif")), 200, 200, 1, expected), 0);

    // The extension stands for a chain but the format says TIFF. The contradiction is refused, and
    // the check below makes sure that no file is left behind by the attempt.
    EXPECT_EQ(dataset.query<ISaveAs>()->SaveAs(Bstr(path("copy.qfr")), nullptr, Bstr("TIFF"), copy.out()),
              E_INVALIDARG);
    EXPECT_FALSE(std::filesystem::exists(path("copy.qfr")));

    // A name contains the whole chain, also in its packed form.
    Ref<IName> name;
    Ref<IUnknown> again;
    ASSERT_EQ(dataset.query<IDataset>()->get_FullName(name.out()), S_OK);
    const Ref<IBlobStream> stream = newMemoryStream();
    SaveObject(name.get(), stream.get());
    // Saving leaves the position at the end of the stream, so it has to go back to the beginning
    // before the name can be loaded.
    check(stream->Seek(0, IStream::FromStart, nullptr));
    ASSERT_EQ(LoadObject<IName>(stream.get())->Open(again.out()), S_OK);
    EXPECT_EQ(differences(*pixelsBehind(Variant(again)), 61, 200, 2, expected), 0);
}

// The chain stretches two bands of one raster and one of another. Its file names them by relative paths.
TEST_F(FunctionRasters, AFileOfAChainMovesWithItsRasters) {
    // One raster lies next to the file of the chain and the other in a folder below it, so the
    // file holds both kinds of relative folder: \".\" and \"data\".
    std::filesystem::create_directories(path("here/data"));
    const auto rasters = newArray();
    check(rasters->Add(write("here/data/ground.tif", ground, 2).get()));
    check(rasters->Add(write("here/heights.tif", heights, 1).get()));
    const auto bands = create<IBandCompositeFunctionArguments>(classes::BandCompositeFunctionArguments);
    check(bands->putref_Rasters(rasters.get()));
    const auto stretch = create<IStretchFunctionArguments>(classes::StretchFunctionArguments);
    check(stretch->putref_Raster(datasetOf(classes::BandCompositeFunction, bands).get()));
    check(stretch->put_StretchType(StretchMinimumMaximum));
    check(stretch->put_Minimum(10));
    check(stretch->put_Maximum(200));
    const auto function = create<IRasterFunction>(classes::StretchFunction);
    // The output type is set on the function and not in its arguments, so the results are whole
    // numbers from 10 to 200.
    check(function->put_PixelType(PT_U8));
    const auto dataset = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    ASSERT_EQ(dataset->Init(function.get(), stretch.get()), S_OK);

    // Bands 1 and 2 come from ground, and band 3 is the single band of heights. The composite has
    // the grid of its first raster, so band 3 is empty wherever ground reaches beyond heights.
    const auto unstretched = [](int band, Coord place) {
        const Value value = ground.in(band == 3 ? 1 : band, place);
        return band < 3 ? value : heights.in(1, place);
    };
    // The range of each band is found over the grid of ground, because the stretch sees the
    // composite and not its files. Cells of heights outside of that grid don't count towards the
    // range of band 3.
    double least[] = {1e9, 1e9, 1e9}, greatest[] = {-1e9, -1e9, -1e9};
    for (int band = 0; band < 3; ++band)
        for (int64_t i = 0; i < ground.grid.cellCount(); ++i)
            if (const Value value = unstretched(band + 1, ground.grid.centreOf(i % 170, i / 170))) {
                least[band] = std::min<double>(least[band], *value);
                greatest[band] = std::max<double>(greatest[band], *value);
            }
    // The least value becomes 10 and the greatest 200, so the factor is 190 / (high - low). A
    // value in the middle of its range gives 0.5 * 190 + 10 = 105. Adding 0.5 before floor rounds
    // to the nearest integer.
    const auto expected = [&](int band, Coord place) -> Value {
        const Value value = unstretched(band, place);
        const double low = least[band - 1], high = greatest[band - 1];
        // A result halfway between two integers may be rounded either way.
        return value ? Value(std::floor(static_cast<float>((*value - low) * (190 / (high - low)) + 10) + 0.5f))
                     : Value();
    };
    EXPECT_EQ(pixelsBehind(Variant(dataset))->shape()->bands[2].type, PT_U8);
    EXPECT_EQ(differences(*pixelsBehind(Variant(dataset)), 67, 31, 4, expected), 0);

    check(dataset.query<IFunctionRasterFile>()->Save(Bstr(path("here/chain.qfr")), nullptr));
    // After this, an absolute path into the old folder leads nowhere. The chain can only be opened
    // if its rasters are looked for from the place of its own file.
    std::filesystem::rename(path("here"), path("there"));
    Ref<IWorkspace> workspace;
    Ref<IRasterDataset> again;
    check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)
              ->OpenFromFile(Bstr(path("there")), 0, workspace.out()));
    ASSERT_EQ(workspace.query<IRasterWorkspace>()->OpenRasterDataset(Bstr("chain.qfr"), again.out()), S_OK);
    EXPECT_EQ(differences(*pixelsBehind(Variant(again)), 67, 31, 4, expected), 0);

    Ref<IEnumDatasetName> listed;
    std::set<std::string> names;
    check(workspace->get_DatasetNames(DatasetRaster, listed.out()));
    // Next answers something other than S_OK at the end of the list, which ends the loop.
    for (Ref<IDatasetName> one; listed->Next(one.out()) == S_OK;) {
        Bstr name;
        check(one->get_Name(name.out()));
        names.insert(name.str());
    }
    // The file of the chain is listed like a raster. The file in the folder data isn't, because
    // only the folder of the workspace itself is searched.
    EXPECT_EQ(names, (std::set<std::string>{"chain.qfr", "heights.tif"}));

    // A file that is truncated anywhere is refused, and so is a chain that contains itself.
    const std::string text = files::read(path("there/chain.qfr"));
    // Lengths up to 200 are tried one by one, so that a cut falls at each place of the first
    // tokens; after that one length in 97 is tried. The cut file lies in the same folder, so the
    // rasters it names do exist and only the text is at fault.
    for (size_t length = 0; length < text.size() - 2; length += length < 200 ? 1 : 97) {
        files::write(path("there/cut.qfr"), text.substr(0, length));
        ASSERT_TRUE(failed(workspace.query<IRasterWorkspace>()->OpenRasterDataset(Bstr("cut.qfr"), again.out())))
            << length;
    }
    std::string circle = text;
    // 11 is the length of \"heights.tif\". That raster lies in the folder of the chain, so the new
    // name leads to the chain itself. The lists and types around it stay as they were, and only
    // the circle can cause the error.
    circle.replace(circle.find("heights.tif"), 11, "chain.qfr");
    files::write(path("there/chain.qfr"), circle);
    EXPECT_TRUE(failed(workspace.query<IRasterWorkspace>()->OpenRasterDataset(Bstr("chain.qfr"), again.out())));

    // A chain isn't saved if it couldn't be opened again: these files can't hold names that aren't UTF-8.
    const auto sum = create<IRasterFunctionArguments>(classes::ArithmeticFunctionArguments);
    // In UTF-8 the byte E9 must be followed by two continuation bytes, and a full stop is none.
    // The raster itself is written and opened under this name; only the text of a chain can't hold
    // it, and writeFunctionFile finds the replacement character there.
    check(sum->PutValue(Bstr("Raster"), Variant(write("caf\xE9.tif", ground, 1))));
    check(sum->PutValue(Bstr("Raster2"), Variant(1)));
    const auto odd = datasetOf(classes::ArithmeticFunction, sum).query<IFunctionRasterFile>();
    EXPECT_TRUE(failed(odd->Save(Bstr(path("odd.qfr")), nullptr)));
    EXPECT_FALSE(std::filesystem::exists(path("odd.qfr")));
}

// Runs on a thread with a small stack, as some hosts have.
TEST_F(FunctionRasters, FiftyInARowAreKeptInEveryForm) {
    // Wraps a raster into a dataset that adds 1 to it. Each call nests the chain one level deeper,
    // and the value of a pixel tells how many levels have been computed.
    const auto plusOne = [](const Ref<IUnknown>& raster) {
        const auto sum = create<IRasterFunctionArguments>(classes::ArithmeticFunctionArguments);
        check(sum->PutValue(Bstr("Raster"), Variant(raster)));
        check(sum->PutValue(Bstr("Raster2"), Variant(1)));
        return Ref<IUnknown>(datasetOf(classes::ArithmeticFunction, sum));
    };
    Ref<IUnknown> last = write("ground.tif", ground, 1);
    for (int i = 0; i < 50; ++i) last = plusOne(last);
    Ref<IName> name;
    check(last.query<IDataset>()->get_FullName(name.out()));
    // Writing, reading and drawing a chain go down level by level. All four forms are therefore
    // made, opened and read inside of this thread, and none of it happens on the larger stack of
    // the test.
    onSmallThread(512, [&] {
        for (const Ref<IUnknown>& kept : {fromRecord(recordOf(name.get())), fromXml(toXml(name.get())),
                                          fromJson(toJson(name.get())), copyOf(name).query<IUnknown>()}) {
            Ref<IUnknown> again;
            ASSERT_EQ(kept.query<IName>()->Open(again.out()), S_OK);
            EXPECT_EQ(differences(*pixelsBehind(Variant(again)), 170, 90, 1,
                                  [](int, Coord place) {
                                      // 50 levels add 50. All values are whole and small, so float
                                      // keeps them exactly and no error adds up on the way.
                                      const Value value = ground.in(1, place);
                                      return value ? Value(*value + 50) : value;
                                  }),
                      0);
        }
    });

    // A chain that is too deep to be read again isn't written.
    for (int i = 50; i < 70; ++i) last = plusOne(last);
    // The name of the long chain can still be asked for. It is only refused when it is turned into
    // a record, XML or JSON, or saved to a file.
    check(last.query<IDataset>()->get_FullName(name.out()));
    EXPECT_THROW(recordOf(name.get()), Failure);
    EXPECT_THROW(toXml(name.get()), Failure);
    EXPECT_THROW(toJson(name.get()), Failure);
    EXPECT_TRUE(failed(last.query<IFunctionRasterFile>()->Save(Bstr(path("long.qfr")), nullptr)));
    EXPECT_FALSE(std::filesystem::exists(path("long.qfr")));
}

// A dataset becomes both inputs of its own function. Each way to its pixels has to fail with an
// error and must not recurse until the stack ends.
TEST_F(FunctionRasters, OneThatReadsItselfIsRefused) {
    const auto sum = create<IRasterFunctionArguments>(classes::ArithmeticFunctionArguments);
    // The dataset starts with two ordinary files, because Init has to succeed before there is a
    // dataset that can be put into its own arguments.
    for (const char* raster : {"Raster", "Raster2"})
        check(sum->PutValue(Bstr(raster), Variant(write(raster, ground, 1))));
    const auto dataset = datasetOf(classes::ArithmeticFunction, sum);
    for (const char* raster : {"Raster", "Raster2"}) check(sum->PutValue(Bstr(raster), Variant(dataset)));
    Ref<IRaster> shown;
    EXPECT_TRUE(failed(dataset->CreateFullRaster(shown.out())));
    // The same question is asked a second time, because the first failure mustn't leave a state
    // behind that makes the next attempt succeed or hang.
    EXPECT_TRUE(failed(dataset->CreateFullRaster(shown.out())));
    SourceBands bands;
    EXPECT_TRUE(failed(dataset.query<IPixelSource>()->GetPixelSource(&bands)));
    for (const char* raster : {"Raster", "Raster2"})
        check(sum->PutValue(Bstr(raster), Variant()));  // ends the circle of references
}

// A band may be chosen by its name instead of its index. The bands of the written file are called
// band_1 to band_3, so band_3 has to show the third one.
TEST_F(FunctionRasters, BandsAreFoundByName) {
    const auto selection = create<IRasterFunctionArguments>(classes::BandExtractionFunctionArguments);
    check(selection->PutValue(Bstr("Raster"), Variant(write("heights.tif", heights, 3))));
    check(selection->PutValue(Bstr("BandNames"), Variant(newStringArray(std::vector<std::string>{"band_3"}))));
    EXPECT_EQ(differences(*pixelsBehind(Variant(datasetOf(classes::BandExtractionFunction, selection))), 150, 130, 1,
                          [](int, Coord p) { return heights.in(3, p); }),
              0);
    // The file has three bands, so this name isn't found. Init is called directly below, because
    // datasetOf would raise the error instead of giving its code.
    check(selection->PutValue(Bstr("BandNames"), Variant(newStringArray(std::vector<std::string>{"band_4"}))));
    EXPECT_EQ(create<IFunctionRasterDataset>(classes::FunctionRasterDataset)
                  ->Init(create<IUnknown>(classes::BandExtractionFunction).get(), selection.get()),
              E_INVALIDARG);
}

// The same heights are read in metres and in degrees. Their difference is at most that of half a cell.
TEST_F(FunctionRasters, RastersComeTogetherInTheReferenceOfTheFirst) {
    const auto file = write("heights.tif", heights, 1);
    Ref<IRaster> degrees;
    check(file.query<IRasterDataset2>()->CreateFullRaster(degrees.out()));
    // The raster still reads the same file, but it now shows it in longitude and latitude. To
    // subtract it from the first input, the chain has to bring it back to metres.
    check(degrees.query<IRasterProps>()->put_SpatialReference(newReference(SpatialReference::fromCode(4326)).get()));
    const auto difference = create<IArithmeticFunctionArguments>(classes::ArithmeticFunctionArguments);
    check(difference->put_Operation(ArithmeticMinus));
    check(difference->putref_Raster(file.get()));
    check(difference->putref_Raster2(degrees.get()));
    const Pixels pixels = pixelsBehind(Variant(datasetOf(classes::ArithmeticFunction, difference)));
    EXPECT_TRUE(pixels->shape()->reference == SpatialReference::fromCode(32633));
    // 5 cells are left out at each side of the 150 x 130 raster, where the way through the other
    // reference may find no source pixel.
    const OwnedPlane read(140, 120, PT_F32);
    pixels->read(1, {5, 5, 140, 120}, read.plane());
    int count = 0;
    read.plane().as<float>().forEachValid([&](float value) {
        // One column changes a height by 0.37 and one row by 1.91, so half a cell both ways makes
        // about 1.14. A shift of three rows would already give 5.73 and be noticed.
        EXPECT_LT(std::abs(value), 5);
        ++count;
    });
    // The window has 16800 cells, and each input has a hole in about one of 31. Without this check
    // the test would pass if all pixels were invalid.
    EXPECT_GT(count, 14000);
}

// The file has one mask for all bands, so the holes of single bands need a NoData value.
TEST_F(FunctionRasters, EachBandKeepsItsHolesWhenItIsSaved) {
    // The composite has the grid of heights. The second band gets holes wherever ground has some
    // and wherever heights reaches beyond it, so the two bands have quite different holes.
    const auto both = newArray();
    check(both->Add(write("heights.tif", heights, 1).get()));
    check(both->Add(write("ground.tif", ground, 1).get()));
    const auto bands = create<IBandCompositeFunctionArguments>(classes::BandCompositeFunctionArguments);
    check(bands->putref_Rasters(both.get()));
    const auto sum = create<IRasterFunctionArguments>(classes::ArithmeticFunctionArguments);
    check(sum->PutValue(Bstr("Raster"), Variant(datasetOf(classes::BandCompositeFunction, bands))));
    check(sum->PutValue(Bstr("Raster2"), Variant(1)));
    Ref<IDataset> copy;
    check(datasetOf(classes::ArithmeticFunction, sum)
              .query<ISaveAs>()
              ->SaveAs(Bstr(path("sum.tif")), nullptr, Bstr("TIFF"), copy.out()));
    EXPECT_EQ(differences(*RasterSource::open(path("sum.tif")), 150, 130, 1,
                          [](int band, Coord place) {
                              const Value value = (band == 1 ? heights : ground).in(1, place);
                              return value ? Value(*value + 1) : value;
                          }),
              0);
}

// A computed dataset has no file for statistics, so they are kept in memory while it is open.
TEST_F(FunctionRasters, StatisticsStayWithTheirDataset) {
    const auto sum = create<IRasterFunctionArguments>(classes::ArithmeticFunctionArguments);
    check(sum->PutValue(Bstr("Raster"), Variant(write("ground.tif", ground, 1))));
    check(sum->PutValue(Bstr("Raster2"), Variant(1)));
    const auto dataset = datasetOf(classes::ArithmeticFunction, sum);
    Ref<IRasterBand> band;
    Ref<IRasterStatistics> statistics;
    check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
    ASSERT_EQ(band->ComputeStatsAndHist(), S_OK);
    ASSERT_EQ(band->get_Statistics(statistics.out()), S_OK);
    double least = 0;
    check(statistics->get_Minimum(&least));
    // In band 1 the least value of ground is 3 + 0 - 89, in the last row where x % 17 is 0, and
    // the function adds 1. Column 0 of that row is valid, since 445 % 43 is 15, so the minimum
    // really occurs.
    EXPECT_EQ(least, 4 - 89);
}

// A block is written into band 2 of the input inside of an edit operation. The function above has
// to show it while it is only held by the open dataset, and show the pixels of the file again once
// that dataset is closed.
TEST_F(FunctionRasters, EditsOfABandShowBeforeTheyAreInItsFile) {
    const auto arguments = create<IArithmeticFunctionArguments>(classes::ArithmeticFunctionArguments);
    const Ref<IUnknown> file = write("heights.tif", heights, 2);
    check(arguments->putref_Raster(file.get()));
    check(arguments.query<IRasterFunctionArguments>()->PutValue(Bstr("Raster2"), Variant(10)));
    const Ref<IRasterDataset2> sum = datasetOf(classes::ArithmeticFunction, arguments);

    Ref<IRasterBand> band;
    // Item counts from 0, so this is band 2 in the counting of differences.
    check(file.query<IRasterBandCollection>()->Item(1, band.out()));
    const auto edit = band.query<IRasterTransaction2>();
    check(edit->put_MaxOperations(1));
    check(edit->BeginOperation());
    // One band of 40 columns and 30 rows. Written at (20, 60), it covers columns 20 to 59 and rows
    // 60 to 89. Its mask is set completely, so holes of heights inside of it become valid too.
    const Ref<IPixelBlock> block = newPixelBlock({1, 40, 30, PT_F32});
    fillPlane(planesOf(block.get())[0], 5);
    planesOf(block.get())[0].mask.setAll();
    check(band.query<IRawPixels>()->Write(newPnt(20, 60).get(), block.get()));
    check(edit->EndOperation());
    // The same source is used for both comparisons. It was taken once, so it must notice by itself
    // that the edits are gone after Close.
    const Pixels shown = pixelsOf(sum.get()).source;
    const auto differ = [&](bool areEditsShown) {
        return differences(*shown, 37, 41, 4, [&](int number, Coord place) {
            // Positions are centres of cells, so cell.x is 20.5 for the first edited column and
            // 59.5 for the last. The strict comparisons therefore hit exactly the block.
            const Coord cell = heights.grid.cellsAt(place);
            const bool isEdited = number == 2 && cell.x > 20 && cell.x < 60 && cell.y > 60 && cell.y < 90;
            const Value value = isEdited && areEditsShown ? Value(5) : heights.in(number, place);
            return value ? Value(*value + 10) : value;
        });
    };
    EXPECT_EQ(differ(true), 0);
    check(file.query<IRasterDataset4>()->Close());
    EXPECT_EQ(differ(false), 0) << "the file is still there";
}

// The error is raised for the first reader and for all others. Datasets further down still use their new arguments.
TEST_F(FunctionRasters, AChainThatGrewTooLongNeverShowsOldPixels) {
    const Ref<IUnknown> file = write("ground.tif", ground, 1);
    // The arguments are passed in, so that the test can keep those at the bottom of a chain and
    // change them after the chain has been built.
    const auto plus = [](const Ref<IUnknown>& raster, const Ref<IRasterFunctionArguments>& sum) {
        check(sum->PutValue(Bstr("Raster"), Variant(raster)));
        check(sum->PutValue(Bstr("Raster2"), Variant(1)));
        return Ref<IUnknown>(datasetOf(classes::ArithmeticFunction, sum));
    };
    const auto arguments = [] { return create<IRasterFunctionArguments>(classes::ArithmeticFunctionArguments); };
    const auto first = arguments(), middle = arguments();
    // Two separate chains start from the same file. With the 150 steps added below, each has 151
    // functions, and this length is still accepted by Init.
    std::vector<Ref<IUnknown>> lower{plus(file, first)}, upper{plus(file, middle)};
    for (int i = 0; i < 150; ++i)
        for (auto* chain : {&lower, &upper}) chain->push_back(plus(chain->back(), arguments()));
    // The upper chain now reads the top of the lower one, so it is 302 functions long. The change
    // is made deep inside, and its upper datasets were bound while the chain was still short.
    check(middle->PutValue(Bstr("Raster"), Variant(lower.back())));
    // The lower chain begins with 100 instead of 1, so lower[i] has to show ground + 100 + i. An
    // old result would show 1 + i instead.
    check(first->PutValue(Bstr("Raster2"), Variant(100)));
    Ref<IRaster> raster;
    for (int i = 0; i < 2; ++i)
        EXPECT_TRUE(failed(upper.back().query<IRasterDataset2>()->CreateFullRaster(raster.out())));
    for (int i = 0; i < 50; ++i)
        ASSERT_EQ(differences(*pixelsOf(lower[i].get()).source, 170, 90, 1,
                              [&](int, Coord place) {
                                  const Value value = ground.in(1, place);
                                  return value ? Value(*value + 100 + i) : value;
                              }),
                  0)
            << i;
}

// Arguments are changed below an open dataset.
TEST_F(FunctionRasters, EditsCountFromTheNextQuestionOn) {
    const auto below = create<IArithmeticFunctionArguments>(classes::ArithmeticFunctionArguments);
    check(below->putref_Raster(write("heights.tif", heights, 1).get()));
    // The same arguments through their general interface, which sets values by name. Raster2 is a
    // plain number here and not a raster.
    const auto numbers = below.query<IRasterFunctionArguments>();
    check(numbers->PutValue(Bstr("Raster2"), Variant(10)));
    const auto selection = create<IBandExtractionFunctionArguments>(classes::BandExtractionFunctionArguments);
    check(selection->putref_Raster(datasetOf(classes::ArithmeticFunction, below).get()));
    check(selection->putref_Bands(newLongArray(std::vector<int32_t>{0}).get()));
    const auto dataset = datasetOf(classes::BandExtractionFunction, selection);
    const auto refresh = dataset.query<IAutoRefresh>();
    // Asks for a new raster each time and compares it with heights plus one number. Creating that
    // raster is the question that decides which arguments count.
    const auto isShifted = [&](float by) {
        Ref<IRaster> raster;
        check(dataset->CreateFullRaster(raster.out()));
        return differences(*pixelsOf(raster.get()).source, 150, 130, 1, [&](int band, Coord place) {
                   const Value value = heights.in(band, place);
                   return value ? Value(*value + by) : value;
               }) == 0;
    };
    EXPECT_TRUE(isShifted(10));
    // This raster is kept through all changes below. It shows later what an older raster does when
    // the datasets under it change.
    Ref<IRaster> kept;
    check(dataset->CreateFullRaster(kept.out()));
    check(numbers->PutValue(Bstr("Raster2"), Variant(20)));
    EXPECT_TRUE(isShifted(20));
    // While automatic refresh is off, the dataset stays with the arguments it has seen last. The
    // change to 30 is therefore not visible, the result remains 20, and only the call of Refresh
    // brings it in.
    check(refresh->put_AutoRefresh(VARIANT_FALSE));
    check(numbers->PutValue(Bstr("Raster2"), Variant(30)));
    EXPECT_TRUE(isShifted(20));
    check(dataset.query<IFunctionRasterFile>()->Refresh());
    EXPECT_TRUE(isShifted(30));
    check(refresh->put_AutoRefresh(VARIANT_TRUE));
    // No operation has this number. The dataset has to report the error, and must not go on
    // showing the last result that worked.
    check(numbers->PutValue(Bstr("Operation"), Variant(77)));
    Ref<IRaster> raster;
    EXPECT_TRUE(failed(dataset->CreateFullRaster(raster.out())));
    // With a valid operation the same dataset works again. The number is still 30 and is now
    // subtracted, so the expected shift is -30.
    check(numbers->PutValue(Bstr("Operation"), Variant(int32_t{ArithmeticMinus})));
    // Only the width of the kept raster is set by hand. The new raster inside of isShifted keeps
    // its 150 columns, and the height of the kept one still follows its dataset, which is checked
    // below.
    check(kept.query<IRasterProps>()->put_Width(75));
    EXPECT_TRUE(isShifted(-30));

    // The input changes from 130 rows to 90. The copy of the properties has to give the new
    // number, although the kept raster was created over the old input.
    check(below->putref_Raster(write("ground.tif", ground, 1).get()));
    const auto like = create<IRasterImpl>(classes::GenericRaster);
    check(like->CopyProperties(kept.get()));
    int32_t height = 0;
    check(like.query<IRasterProps>()->get_Height(&height));
    EXPECT_EQ(height, ground.grid.rows);

    // The arithmetic function drops out of the chain, and the selection reads a file of 16-bit
    // integers directly. Setting a property is enough for the kept raster to find the new pixel
    // type.
    check(selection->putref_Raster(write("whole.tif", ground, 1).get()));
    check(kept.query<IRasterProps>()->put_Width(80));
    rstPixelType type = -1;
    check(kept.query<IRasterProps>()->get_PixelType(&type));
    EXPECT_EQ(type, ground.type) << "of the blocks that are drawn next";
}

// A host changes arguments, and uses the raster that it passed as one, while other threads read.
TEST_F(FunctionRasters, TheLastChangeCountsWhoeverDrawsMeanwhile) {
    const Ref<IUnknown> file = write("ground.tif", ground, 2);
    Ref<IRaster> given;
    check(file.query<IRasterDataset2>()->CreateFullRaster(given.out()));
    const auto selection = create<IBandExtractionFunctionArguments>(classes::BandExtractionFunctionArguments);
    check(selection->putref_Raster(given.get()));
    check(selection->putref_Bands(newLongArray(std::vector<int32_t>{0}).get()));
    const auto stretch = create<IStretchFunctionArguments>(classes::StretchFunctionArguments);
    check(stretch->putref_Raster(datasetOf(classes::BandExtractionFunction, selection).get()));
    const auto layer = datasetOf(classes::StretchFunction, stretch);
    const auto shown = [&] {
        Ref<IRaster> raster;
        check(layer->CreateFullRaster(raster.out()));
        // Column 1 is read because cell (0, 0) of ground is a hole: (0 + 0 * 5) % 43 is 0. At (1,
        // 0) the pixel is valid in all bands.
        const OwnedPlane pixel(1, 1, PT_F64);
        pixelsOf(raster.get()).read({1, 0, 1, 1}, {&pixel.plane(), 1});
        return pixel.plane().as<double>().at(0, 0);
    };
    std::atomic<bool> ends = false;
    std::vector<std::thread> readers;
    // The readers don't check values, since any moment between two changes is allowed. An error
    // still can't pass unseen: check raises it, and an exception that leaves a std::thread ends
    // the program.
    for (int i = 0; i < 4; ++i)
        readers.emplace_back([&] {
            while (!ends) shown();
        });
    // When both limits are i, each valid pixel becomes i, whichever band is chosen and whatever
    // its range. The value that is shown thus tells which round the arguments came from. Band and
    // width change as well, so that several levels of the chain have to be bound again.
    for (int i = 1; i <= 300; ++i) {
        check(selection->putref_Bands(newLongArray(std::vector<int32_t>{i % 2}).get()));
        check(stretch->put_Minimum(i));
        check(stretch->put_Maximum(i));
        check(given.query<IRasterProps>()->put_Width(100 + i % 3));
        std::this_thread::sleep_for(std::chrono::microseconds(200));
    }
    // The flag has to be set before the joins, or the readers would draw for ever and join would
    // wait for them. Only then is the result asked for, and it must be that of round 300 even if a
    // reader bound older arguments last.
    ends = true;
    for (std::thread& reader : readers) reader.join();
    EXPECT_EQ(shown(), 300);
}

// A function whose arguments are changed each time it is bound.
class Moved final : public RasterFunction<Moved> {
public:
    static constexpr Guid clsid{"0D6E4E0C-6F2B-4C41-9D2A-3B1C1F0B7A55"};
    static constexpr auto className = "MovedFunction";
    // Passes its raster on unchanged, but changes its own arguments before it returns. So the
    // arguments are already newer than the binding that is just being made, and code that repeated
    // the binding until nothing changes would not come to an end.
    Pixels compute(const FunctionInputs& inputs) {
        ++times;
        // The change is made on another thread, as if by someone else. The join ends it while
        // compute is still running, and also means that nobody changes times while that thread
        // reads it.
        std::thread([&] { check(slider->PutValue(Bstr("Place"), Variant(times))); }).join();
        return inputs.raster();
    }
    // Counts how often the function has been bound.
    int32_t times = 0;
    Ref<IRasterFunctionArguments> slider = create<IRasterFunctionArguments>(classes::RasterFunctionArguments);
};
// The function makes its own arguments outdated at each binding. Each question to the raster may
// bind it once and must then be content with the result.
TEST_F(FunctionRasters, AQuestionBindsItsChainOnceAtMost) {
    const Ref<Moved> function = make<Moved>();
    check(function->slider->PutValue(Bstr("Raster"), Variant(write("ground.tif", ground, 3))));
    const auto layer = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(layer->Init(static_cast<IRasterFunction*>(function.get()), function->slider.get()));
    // Init has bound the function too, and that isn't to be counted.
    function->times = 0;
    Ref<IRaster> raster;
    check(layer.query<IRasterDataset2>()->CreateDefaultRaster(raster.out()));
    check(raster.query<IRasterProps>()->put_Width(50));
    check(raster.query<IRasterProps>()->put_Height(40));
    // One binding each for CreateDefaultRaster, put_Width and put_Height. The Read that follows is
    // the fourth question, although it goes through all three bands.
    EXPECT_EQ(function->times, 3);
    check(raster->Read(newPnt(0, 0).get(), newPixelBlock({3, 50, 40, PT_F32}).get()));
    EXPECT_EQ(function->times, 4);
}

// A reading thread may wait until another one has bound the datasets below. Hosts may also change arguments inside of a
// callback.
TEST_F(FunctionRasters, ADrawingKeepsNothingThatWasChangedWhileItWasAsked) {
    const auto slider = create<IStretchFunctionArguments>(classes::StretchFunctionArguments);
    check(slider->putref_Raster(write("ground.tif", ground, 1).get()));
    const auto below = datasetOf(classes::StretchFunction, slider),
               layer = datasetOf(classes::ArithmeticFunction, [&] {
                   const auto sum = create<IArithmeticFunctionArguments>(classes::ArithmeticFunctionArguments);
                   check(sum->putref_Raster(below.get()));
                   check(sum.query<IRasterFunctionArguments>()->PutValue(Bstr("Raster2"), Variant(1000)));
                   return sum;
               }());
    // With equal limits each valid pixel gets exactly this value. So the stretch shows the number
    // it was moved to, and the layer above it 1000 more.
    const auto move = [&](int32_t to) { check(slider->put_Minimum(to)), check(slider->put_Maximum(to)); };
    const auto shown = [](const Ref<IRasterDataset2>& dataset) {
        Ref<IRaster> raster;
        check(dataset->CreateFullRaster(raster.out()));
        const OwnedPlane pixel(1, 1, PT_F64);
        pixelsOf(raster.get()).read({1, 0, 1, 1}, {&pixel.plane(), 1});
        return pixel.plane().as<double>().at(0, 0);
    };
    {
        const HostCall drawing;
        // While this thread is inside of a host call, another one sets 1, draws the lower dataset
        // so that it is bound with 1, and then sets 2. The join makes the order certain: the 2 is
        // set before the layer is drawn.
        std::thread([&] { move(1), shown(below), move(2); }).join();
        shown(layer);
    }
    // The call has ended with the block. The layer must show 1000 + 2, and not 1001 from what the
    // other thread had bound in between.
    EXPECT_EQ(shown(layer), 1002);
    const HostCall drawing;
    // Here the changes come from the same thread and in the middle of one host call. Each of them
    // has to be visible in the next drawing, so nothing may be kept for the whole length of the
    // call.
    for (const int32_t place : {3, 4}) {
        move(place);
        EXPECT_EQ(shown(layer), 1000 + place);
    }

    struct Drawing final : Object<Drawing, ITrackCancel> {  // reads while it is asked whether to go on
        std::function<void()> draw;
        HRESULT Cancel() override { return E_NOTIMPL; }
        HRESULT Reset() override { return E_NOTIMPL; }
        // Draws first and then answers that the work shall go on, which is why IsCancelled gives
        // false below.
        HRESULT Continue(VARIANT_BOOL* goOn) override { return draw(), give(goOn, true); }
    };
    const Ref<Drawing> host = make<Drawing>();
    // The same order as above, but started from inside of a callback: 5 is bound by another
    // thread, 6 is set after it, and the layer has to show 1006.
    host->draw = [&] {
        std::thread([&] { move(5), shown(below), move(6); }).join();
        EXPECT_EQ(shown(layer), 1006);
    };
    EXPECT_FALSE(RasterStatusHelper(host.get()).IsCancelled());
}

// A stretch depends on the range of its pixels, and a computed raster of classes has their colours.
TEST_F(FunctionRasters, WhatWasFoundInAFileIsLookedForAgainWhenItHasChanged) {
    const Ref<IUnknown> file =
        write("classes.tif", {ground.grid, PT_U8, [](int, int x, int) { return Value(x % 50); }}, 1);
    const auto arguments = create<IRasterFunctionArguments>(classes::RasterFunctionArguments);
    check(arguments->PutValue(Bstr("Raster"), Variant(file)));
    const auto stretched = datasetOf(classes::StretchFunction, arguments);
    const auto selection = create<IBandExtractionFunctionArguments>(classes::BandExtractionFunctionArguments);
    check(selection->putref_Raster(file.get()));
    check(selection->putref_Bands(newLongArray(std::vector<int32_t>{0}).get()));
    const auto selected = datasetOf(classes::BandExtractionFunction, selection);
    Ref<IRaster> raster, classes;
    check(stretched->CreateFullRaster(raster.out()));
    check(selected->CreateFullRaster(classes.out()));
    // Reads through the raster that was created before the file changes, so no new question to the
    // dataset helps it to find the new range.
    const auto at = [&](int32_t x) {
        Variant value;
        check(raster.query<IRaster2>()->GetPixelValue(0, x, 0, value.out()));
        return value.as<double>();
    };
    // The values go from 0 to 49, so 49 is the greatest one and is stretched to 255.
    EXPECT_NEAR(at(49), 255, 1e-3);

    // A second, independent way to the file. The datasets above aren't told about what is written
    // through it.
    const auto source = RasterSource::open(path("classes.tif"));
    const OwnedPlane larger(1, 1, PT_U8);
    larger.plane().as<uint8_t>().at(0, 0) = 98;
    larger.plane().mask.setAll();
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    // The new greatest value goes to column 60. Column 49 itself keeps its value of 49, and only
    // the range around it changes: 49 / 98 * 255 = 127.5.
    source->write(1, 60, 0, larger.plane());
    source->flush();
    // The table has 99 entries, one for each value from 0 to 98. The other raster, which only
    // selects the band, has to report this number of colours below.
    source->setColors(1, Colors(99, {1, 2, 3, 255}));
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    EXPECT_NEAR(at(49), 127.5, 1e-3);
    EXPECT_EQ(colorsOf(*pixelsOf(classes.get()).source, 1).size(), 99u);
}

// Checks the order in which ForeachDataset calls its operator, and what its answers do. The root R
// combines a template S and the raster a. S adds a, which is wrapped in a variable, to b, which is
// given only by its name. So a is reached in two ways.
TEST_F(FunctionRasters, AWalkMeetsEachNodeAndEndsWhereItIsTold) {
    const Ref<IUnknown> a = write("heights.tif", heights, 1), b = write("ground.tif", ground, 1);
    Ref<IName> name;
    check(b.query<IDataset>()->get_FullName(name.out()));
    const auto variable = create<IRasterFunctionVariable>(classes::RasterFunctionVariable);
    check(variable->put_Value(Variant(a)));
    const auto sum = create<IRasterFunctionArguments>(classes::ArithmeticFunctionArguments);
    // Raster2 is set before Raster, yet the walk meets a before b. The expected order is that of
    // the inputs of the function, not that in which they were set.
    check(sum->PutValue(Bstr("Raster2"), Variant(name)));
    check(sum->PutValue(Bstr("Raster"), Variant(variable)));
    const auto chain = create<IFunctionTemplate>(classes::FunctionTemplate);
    check(chain->putref_Function(create<IUnknown>(classes::ArithmeticFunction).get()));
    check(chain->putref_Arguments(sum.get()));
    const auto rasters = newArray();
    check(rasters->Add(chain.get()));
    check(rasters->Add(a.get()));
    const auto bands = create<IBandCompositeFunctionArguments>(classes::BandCompositeFunctionArguments);
    check(bands->putref_Rasters(rasters.get()));
    const auto root = datasetOf(classes::BandCompositeFunction, bands);

    // Writes each call as a sign and a letter: < before a node, = when its arguments are asked for
    // inputs, and > after it. At one chosen step it gives another answer than S_OK.
    struct Recorder final : ForeachOperator {
        std::string log, stopAt;
        HRESULT answer = S_OK;
        std::vector<std::pair<Ref<IUnknown>, char>> known;

        // Nodes are recognised by the identity of their objects, not by their names. One that the
        // test doesn't know becomes a question mark and makes the log differ.
        char letter(IUnknown* node) const {
            for (const auto& [object, name] : known)
                if (sameObject(object.get(), node)) return name;
            return '?';
        }
        HRESULT note(const char* how, IUnknown* node) {
            const std::string step = how + std::string(1, letter(node));
            // The step is logged before the answer is chosen, so the step at which the walk is
            // told to stop is the last one or a visible one in the log.
            log += step + " ";
            return step == stopAt ? answer : S_OK;
        }
        HRESULT BeforeOperate(IUnknown* node) override { return note("<", node); }
        HRESULT GetObjects(IRasterFunctionArguments* arguments, IArray** inputs) override {
            const HRESULT result = note("=", arguments);
            // The inputs are only collected if the answer is S_OK. Otherwise they aren't set at
            // all, and the walk has to judge by the result alone.
            return result == S_OK ? ForeachOperator::GetObjects(arguments, inputs) : result;
        }
        HRESULT Operate(IUnknown* node) override { return note(">", node); }
    };
    Ref<IRaster> raster;
    Variant opened;
    check(root->CreateFullRaster(raster.out()));
    // b was passed as a name, but the walk hands over a dataset. After the raster has been
    // created, the arguments give back that same dataset, and the recorder needs it to recognise
    // the node.
    check(sum->GetValue(Bstr("Raster2"), opened.out()));
    // S_FALSE before a node or at its arguments leaves out what is below, but > is still called
    // for the node and the walk goes on with S_OK. After a node it changes nothing. E_ABORT ends
    // the walk at once: not even the nodes that were begun get their >, and the caller receives
    // the code.
    const struct {
        const char* stopAt;
        HRESULT answer;
        HRESULT result;
        const char* log;
    } cases[] = {
        {"", S_OK, S_OK, "<R =r >r <S =s >s <a >a <b >b >S <a >a >R "},
        {"<S", S_FALSE, S_OK, "<R =r >r <S >S <a >a >R "},
        {"=s", S_FALSE, S_OK, "<R =r >r <S =s >s >S <a >a >R "},
        {">s", S_FALSE, S_OK, "<R =r >r <S =s >s <a >a <b >b >S <a >a >R "},
        {"<a", E_ABORT, E_ABORT, "<R =r >r <S =s >s <a "},
        {"=r", E_ABORT, E_ABORT, "<R =r "},
        {">b", E_ABORT, E_ABORT, "<R =r >r <S =s >s <a >a <b >b "},
    };
    for (const auto& [stopAt, answer, result, log] : cases) {
        Recorder recorder;
        recorder.known = {{root, 'R'}, {bands, 'r'}, {chain, 'S'}, {sum, 's'}, {a, 'a'}, {opened.object(), 'b'}};
        recorder.stopAt = stopAt;
        recorder.answer = answer;
        // The walk starts at a raster and not at the dataset, so it first has to find the dataset
        // behind it. The raster itself isn't logged.
        EXPECT_EQ(ForeachDataset(raster.get(), recorder), result);
        EXPECT_EQ(recorder.log, log);
    }
    EXPECT_EQ(functionsOfClass(root.get(), classes::ArithmeticFunction).size(), 1u);
    // The class may be that of a function or that of its arguments. Both searches find the one sum
    // inside of the template.
    EXPECT_EQ(functionsOfClass(root.get(), classes::ArithmeticFunctionArguments).size(), 1u);
    EXPECT_EQ(functionsOfClass(root.get(), classes::ClipFunction).size(), 0u);
}

// A template can hold a variable with a value of its own. Arguments that are passed to Init
// together with the template replace that value if they contain the name of the variable.
TEST_F(FunctionRasters, VariablesOfATemplateTakeTheValuesOfTheDataset) {
    const auto info = create<IRasterInfoEdit>(classes::RasterInfo);
    check(info->put_CellSize(newPnt(10, 10).get()));
    check(info->put_PixelType(PT_F32));
    // 500 by 1000 metres in cells of 10 m, which gives the 50 columns and 100 rows that are read
    // below.
    check(info->putref_Extent(newEnvelope({500000, 4599000, 500500, 4600000}).get()));
    const auto plane = create<IConstantFunctionArguments>(classes::ConstantFunctionArguments);
    check(plane->put_Constant(Variant(2.5)));
    check(plane->putref_RasterInfo(info.query<IRasterInfo>().get()));
    const auto height = create<IRasterFunctionVariable>(classes::RasterFunctionVariable);
    check(height->put_Name(Bstr("Height")));
    check(height->put_Value(Variant(1.0)));
    const auto sum = create<IRasterFunctionArguments>(classes::ArithmeticFunctionArguments);
    // The name is written in lower case here, and HEIGHT is in capitals below although the
    // variable is called Height. Names of arguments and variables are found without regard to
    // case.
    check(sum->PutValue(Bstr("raster"), Variant(datasetOf(classes::ConstantFunction, plane))));
    check(sum->PutValue(Bstr("Raster2"), Variant(height)));
    const auto chain = create<IFunctionTemplate>(classes::FunctionTemplate);
    check(chain->putref_Function(create<IUnknown>(classes::ArithmeticFunction).get()));
    check(chain->putref_Arguments(sum.get()));

    const auto given = create<IRasterFunctionArguments>(classes::RasterFunctionArguments);
    check(given->PutValue(Bstr("HEIGHT"), Variant(4)));
    // Without arguments the variable keeps its 1, and 2.5 + 1 = 3.5. With the given 4 the sum is
    // 6.5. Both datasets use the same template, so the second one also shows that the value wasn't
    // fixed by the first.
    for (const auto& [arguments, value] : {std::pair(Ref<IRasterFunctionArguments>(), 3.5f), {given, 6.5f}}) {
        const auto dataset = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
        ASSERT_EQ(dataset->Init(chain.get(), arguments.get()), S_OK);
        EXPECT_EQ(differences(*pixelsBehind(Variant(dataset)), 50, 100, 1, [&](int, Coord) { return Value(value); }),
                  0);
    }
}

// 216 colours fit into a palette and are kept exactly. For a ramp with many more colours, each pixel gets a similar
// one.
TEST_F(FunctionRasters, ColoursBecomeAPaletteAndComeBack) {
    // Each band has the six values 0, 50, 100, 150, 200 and 250, which makes 6 * 6 * 6 = 216
    // colours. Column 7 is invalid in all bands and has to stay so on the way through the palette.
    const Sample blocks{
        {500000, 4600000, 10, 10, 120, 90}, PT_U8, [](int band, int x, int y) {
            return x == 7 ? Value() : Value(band == 1 ? x / 20 * 50.f : band == 2 ? y / 15 * 50.f : (x + y) % 6 * 50.f);
        }};
    // Every value fits into a byte: the largest are 238, 178 and 208. The 120 * 90 pixels all have
    // different colours, far more than the 256 entries that a palette of bytes can hold.
    const Sample ramp{{500000, 4600000, 10, 10, 120, 90}, PT_U8, [](int band, int x, int y) {
                          return Value(band == 1 ? x * 2.f : band == 2 ? y * 2.f : static_cast<float>(x + y));
                      }};
    // The second number is the greatest error that is allowed in a single band: none for the
    // blocks, and 24 of 255 for the ramp.
    for (const auto& [sample, most] : {std::pair(blocks, 0.f), {ramp, 24.f}}) {
        const auto palette = datasetOf(classes::RGBToColormapFunction, write("colours.tif", sample, 3));
        EXPECT_EQ(pixelsBehind(Variant(palette))->shape()->bands.size(), 1u);
        Ref<IDataset> copy;
        ASSERT_EQ(palette.query<ISaveAs>()->SaveAs(Bstr(path("palette.tif")), nullptr, Bstr("TIFF"), copy.out()), S_OK);
        // The colours are restored once from the computed palette and once from the one that was
        // saved in a TIFF, so the file has to keep both the indexes and the table.
        for (const Ref<IUnknown>& one : {Ref<IUnknown>(palette), Ref<IUnknown>(copy)}) {
            const Pixels back = pixelsBehind(Variant(datasetOf(classes::ColormapToRGBFunction, one)));
            const OwnedPlane read(120, 90, PT_F32);
            float farthest = 0;
            for (int band = 1; band <= 3; ++band) {
                back->read(band, {0, 0, 120, 90}, read.plane());
                const auto view = read.plane().as<float>();
                for (int y = 0; y < 90; ++y)
                    for (int x = 0; x < 120; ++x) {
                        const Value value = sample.at(band, x, y);
                        EXPECT_EQ(view.isValid(x, y), value.has_value());
                        if (value) farthest = std::max(farthest, std::abs(*value - view.at(x, y)));
                    }
            }
            EXPECT_LE(farthest, most);
        }
        // The copy is released before its file is removed, and both names are free again for the
        // second sample.
        copy = nullptr;
        std::filesystem::remove(path("palette.tif"));
        std::filesystem::remove(path("colours.tif"));
    }
}

// All points lie on one inclined plane, so the right height is known everywhere. Each method has
// to meet the points themselves, and those that interpolate linearly also have to give the plane
// between them.
TEST_F(FunctionRasters, SurfacesMeetTheirPoints) {
    const auto heightAt = [](Coord p) { return 0.25 * p.x - 0.5 * p.y + 7; };
    Shape points{.kind = ShapeKind::multipoint};
    // The corners of the extent and three points inside of it. The inner ones lie at centres of
    // cells, so a pixel can be compared with a point without any interpolation.
    for (const Coord p : {Coord{0, 0}, {100, 0}, {100, 100}, {0, 100}, {35, 45}, {65, 25}, {55, 75}}) {
        points.points.push_back(p);
        points.z.push_back(heightAt(p));
    }
    const auto info = create<IRasterInfoEdit>(classes::RasterInfo);
    check(info->put_CellSize(newPnt(10, 10).get()));
    check(info->putref_Extent(newEnvelope({0, 0, 100, 100}).get()));
    for (const int32_t method :
         {SurfaceNearDistance, SurfaceTriangles, SurfaceNaturalNeighbor, SurfaceInverseDistance}) {
        SCOPED_TRACE(method);
        const auto arguments = create<IPointSurfaceFunctionArguments>(classes::PointSurfaceFunctionArguments);
        check(arguments->putref_Geometry(newGeometry(points).get()));
        check(arguments->put_Method(method));
        check(arguments->put_SearchDistance(20));
        check(arguments->putref_RasterInfo(info.query<IRasterInfo>().get()));
        const OwnedPlane read(10, 10, PT_F32);
        pixelsBehind(Variant(datasetOf(classes::PointSurfaceFunction, arguments)))
            ->read(1, {0, 0, 10, 10}, read.plane());
        const auto view = read.plane().as<float>();
        // These two methods reproduce a plane exactly. Weights by distance don't, so for the
        // others only the pixel at a point is compared.
        const bool isPlane = method == SurfaceTriangles || method == SurfaceNaturalNeighbor;
        // With a search distance of 20, cells that are farther from every point stay empty. The
        // centre (95, 45), for example, is 36 away from (65, 25), its nearest point. The other
        // methods fill the whole grid.
        EXPECT_EQ(view.mask.allValid(), method != SurfaceNearDistance);
        // Rows count from the top, so the centre of row y is at 95 - 10 * y.
        for (int y = 0; isPlane && y < 10; ++y)
            for (int x = 0; x < 10; ++x) EXPECT_NEAR(view.at(x, y), heightAt({x * 10 + 5.0, 95.0 - y * 10}), 1e-4);
        // Column 3 and row 5 have their centre at (35, 95 - 50) = (35, 45), where the height is
        // 8.75 - 22.5 + 7 = -6.75.
        EXPECT_FLOAT_EQ(view.at(3, 5), static_cast<float>(heightAt({35, 45})));  // at one of the points
    }
}

// Points from a table form a pyramid. The test checks heights between them, and the area that lies above a height.
TEST_F(FunctionRasters, SurfacesGoThroughTheFeaturesThatAreChosen) {
    const auto fields = create<IFieldsEdit>(classes::Fields);
    const auto definition = create<IGeometryDef>(classes::GeometryDef);
    check(definition->put_GeometryType(GeometryPoint));
    check(definition->put_HasZ(VARIANT_TRUE));
    // The order counts: Kind becomes field 2, and the rows are filled by that index below.
    for (const auto& [name, type] : {std::pair("OID", FieldOID), {"Shape", FieldGeometry}, {"Kind", FieldInteger}}) {
        const auto field = create<IFieldEdit>(classes::Field);
        check(field->put_Name(Bstr(name)));
        check(field->put_Type(type));
        if (type == FieldGeometry) check(field->putref_GeometryDef(definition.get()));
        check(fields->AddField(field.get()));
    }
    Ref<IFeatureWorkspace> workspace;
    Ref<ITable> table;
    check(
        create<ITableWorkspaceFactory>(classes::TableWorkspaceFactory)->Open(Bstr(""), VARIANT_TRUE, workspace.out()));
    check(workspace->CreateTable(Bstr("Heights"), fields.get(), table.out()));
    // Four corners at height 0 and a top of 60 in the middle. The last point lies at the same
    // place with height 9 but is of another kind, so the surface is only right if the condition
    // leaves it out.
    for (const auto& [x, y, z, kind] : std::vector<std::tuple<double, double, double, int>>{
             {0, 0, 0, 1}, {100, 0, 0, 1}, {100, 100, 0, 1}, {0, 100, 0, 1}, {50, 50, 60, 1}, {50, 50, 9, 2}}) {
        Ref<IRow> row;
        check(table->CreateRowBuffer(row.out()));
        check(row.query<IFeature>()->putref_Shape(
            newGeometry(Shape{.kind = ShapeKind::point, .points = {{x, y}}, .z = {z}}).get()));
        check(row->put_Value(2, Variant(kind).get()));
        check(row->Store());
    }
    const auto info = create<IRasterInfoEdit>(classes::RasterInfo);
    check(info->put_CellSize(newPnt(10, 10).get()));
    check(info->putref_Extent(newEnvelope({0, 0, 100, 100}).get()));
    const auto arguments = create<IPointSurfaceFunctionArguments>(classes::PointSurfaceFunctionArguments);
    check(arguments->putref_Geometry(table.get()));
    check(arguments->putref_RasterInfo(info.query<IRasterInfo>().get()));
    check(arguments.query<IRasterFunctionArguments>()->PutValue(Bstr("Where"), Variant("Kind = 1")));
    const auto function = create<IRasterFunction>(classes::PointSurfaceFunction);
    // The function is bound directly, without a dataset around it, because its key properties are
    // asked for below.
    ASSERT_EQ(function->Bind(arguments.query<IRasterFunctionArguments>().get()), S_OK);
    const OwnedPlane read(10, 10, PT_F32);
    pixelsOf(function.get()).source->read(1, {0, 0, 10, 10}, read.plane());
    // The centre of this cell is (5, 65). It is 5 from the nearest side, where the height is 0,
    // and the top is 50 from it, so the height is 60 * 5 / 50 = 6. The next one is at (45, 55), 45
    // from a side: 60 * 45 / 50 = 54.
    EXPECT_NEAR(read.plane().as<float>().at(0, 3), 6, 1e-4);
    EXPECT_NEAR(read.plane().as<float>().at(4, 4), 54, 1e-4);

    Variant surface;
    ASSERT_EQ(function.query<IRasterKeyProperties>()->GetProperty(Bstr("_TIN"), surface.out()), S_OK);
    // Cut at height h, the pyramid is a square with a side of 100 * (1 - h / 60). At 15 the side
    // is 75 and the area 5625, at 45 it is 25 and 625. At the top nothing is left, and from the
    // base downwards the whole 10000 counts.
    for (const auto& [height, expected] : {std::pair(-5.0, 10000.0), {0, 10000}, {15, 5625}, {45, 625}, {60, 0}}) {
        double area = -1;
        check(surface.object<ITriangulatedSurface>()->GetProjectedArea(height, 0, &area));
        EXPECT_NEAR(area, expected, 1e-6) << height;
    }
}

// The pixels don't change. The dataset has the new transform, and a raster over it shows the pixels in the new place.
TEST_F(FunctionRasters, GeometricFunctionsMoveTheirRaster) {
    const auto shift = create<IPlanarAffine>(classes::PlanarAffine);
    // 1000 m to the east and 500 m to the south. The extent of heights, 500000 to 501500 and
    // 4598700 to 4600000, moves by the same amounts below.
    check(shift->Move(1000, -500));
    const auto xform = create<IGeometricXform>(classes::GeometricXform);
    check(xform->putref_Transformation(shift.get()));
    const auto place = create<IGeometricFunctionArguments>(classes::GeometricFunctionArguments);
    check(place->putref_Raster(write("heights.tif", heights, 1).get()));
    check(place->putref_GeodataXform(xform.get()));
    const auto selection = create<IBandExtractionFunctionArguments>(classes::BandExtractionFunctionArguments);
    check(selection->putref_Raster(datasetOf(classes::GeometricFunction, place).get()));
    check(selection->putref_Bands(newLongArray(std::vector<int32_t>{0}).get()));
    const auto dataset = datasetOf(classes::BandExtractionFunction, selection);  // it has the same place as its raster

    Ref<IEnvelope> extent;
    check(dataset.query<IGeoDataset>()->get_Extent(extent.out()));
    EXPECT_EQ(boxOf(extent.get()), (Box2{501000, 4598200, 502500, 4599500}));
    Ref<IRaster> raster;
    ASSERT_EQ(dataset->CreateFullRaster(raster.out()), S_OK);
    const Pixels shown = pixelsOf(raster.get()).source;
    EXPECT_EQ(shown->shape()->grid.left, 501000);
    // A pixel that is shown at p comes from where it was before the shift, so the shift is taken
    // off again before heights is asked.
    EXPECT_EQ(differences(*shown, 150, 130, 1,
                          [](int band, Coord p) {
                              return heights.in(band, {p.x - 1000, p.y + 500});
                          }),
              0);

    // With image space switched on, the dataset has the place of its file.
    const auto space = create<IImageCoordinateSystemHelper>(classes::ImageCoordinateSystemHelper);
    check(space->putref_Dataset(dataset.get()));
    // The switch has to work in both directions: the second round checks that the moved extent
    // returns. The transform to the map has to be available in both states, since it leads from
    // one place to the other.
    for (const VARIANT_BOOL on : {VARIANT_TRUE, VARIANT_FALSE}) {
        check(space->put_Enabled(on));
        check(dataset.query<IGeoDataset>()->get_Extent(extent.out()));
        EXPECT_EQ(boxOf(extent.get()), on ? heights.grid.extent() : (Box2{501000, 4598200, 502500, 4599500}));
        Ref<IGeodataXform> toMap;
        check(space->get_GeodataXform(toMap.out()));
        EXPECT_TRUE(toMap);
    }
}

// An adjustment finds both images when it walks through the chain, and the result moves with them.
TEST_F(FunctionRasters, AnAdjustmentMovesBothRastersOfASharpenedPair) {
    // An operator that gives each geometric function it meets a new shift, and counts them. It
    // changes the arguments in place, so the dataset has to notice the change at the next
    // question.
    struct Move final : ForeachOperator {
        HRESULT Operate(IUnknown* node) override {
            const auto place = queryAs<IGeometricFunctionArguments>(node);
            // The walk also hands over functions, rasters and other arguments. They are passed by
            // with S_OK, because any error would end the walk.
            if (!place) return S_OK;
            const auto shift = create<IPlanarAffine>(classes::PlanarAffine);
            check(shift->Move(metres, 0));
            const auto xform = create<IGeometricXform>(classes::GeometricXform);
            check(xform->putref_Transformation(shift.get()));
            // The comma counts the node first and then returns the result of the setter, so a
            // failure there would also end the walk.
            return ++met, place->putref_GeodataXform(xform.get());
        }
        double metres = 0;
        int met = 0;
    } move;
    // Places a raster with the operator itself, while its shift is still 0. This gives both images
    // a transform from the start.
    const auto placed = [&](const Ref<IUnknown>& raster) {
        const auto place = create<IGeometricFunctionArguments>(classes::GeometricFunctionArguments);
        check(place->putref_Raster(raster.get()));
        check(move.Operate(place.get()));
        return datasetOf(classes::GeometricFunction, place);
    };
    const auto pair = create<IPansharpeningFunctionArguments>(classes::PansharpeningFunctionArguments);
    check(pair->putref_MultispectralRaster(placed(write("colours.tif", ground, 3)).get()));
    check(pair->putref_PanchromaticRaster(placed(write("grey.tif", ground, 1)).get()));
    const auto dataset = datasetOf(classes::PansharpeningFunction, pair);
    std::vector<std::vector<float>> seen;
    // The walk shifts both images by 0, then 10, then 0 metres. The last round shows that the
    // shifts replace each other and don't add up.
    for (const double metres : {0, 10, 0}) {
        move.metres = metres;
        move.met = 0;
        ASSERT_EQ(ForeachDataset(dataset.get(), move), S_OK);
        EXPECT_EQ(move.met, 2);
        Ref<IRaster> raster;
        check(dataset->CreateFullRaster(raster.out()));
        const Pixels pixels = pixelsOf(raster.get()).source;
        // The grid has to follow the shift. The pixels are read by cell numbers, so they stay the
        // same only if both images moved together; with one left behind, the colours would be
        // combined with other grey pixels.
        EXPECT_EQ(pixels->shape()->grid.left, ground.grid.left + metres);
        const OwnedPlane read(170, 90, PT_F32);
        pixels->read(2, {0, 0, 170, 90}, read.plane());
        std::vector<float>& values = seen.emplace_back();
        read.plane().as<float>().forEachValid([&](float value) { values.push_back(value); });
    }
    // Ensures that the lists aren't equal just because they are empty.
    EXPECT_GT(seen[0].size(), 5000u);
    EXPECT_EQ(seen[1], seen[0]);
    EXPECT_EQ(seen[2], seen[0]);
}

// Satellite images are placed by sensor models. The result is placed by the model of the fine raster, which can be
// adjusted.
TEST_F(FunctionRasters, SharpenedPairsKeepThePixelsAndThePlaceOfTheFineRaster) {
    // 40 x 20 cells of 40 m cover the same ground as 160 x 80 cells of 10 m. Each band has one
    // value everywhere, 100, 110 and 120, so all detail in the result has to come from the grey
    // raster.
    const Sample colours{{500200, 4599900, 40, 40, 40, 20},
                         PT_U8,
                         [](int band, int, int) { return Value(static_cast<float>(90 + 10 * band)); }},
        grey{{500200, 4599900, 10, 10, 160, 80}, PT_U8, [](int, int x, int y) {
                 return Value(static_cast<float>(60 + (x * 7 + y * 3) % 100));
             }};
    const auto turn = create<IPlanarAffine>(classes::PlanarAffine);
    check(turn->Rotate(0.5));
    const auto model = create<IGeometricXform>(classes::GeometricXform);
    check(model->putref_Transformation(turn.get()));
    const auto taken = [&](const std::string& name, const Sample& sample, int32_t bands) {
        const auto place = create<IGeometricFunctionArguments>(classes::GeometricFunctionArguments);
        check(place->putref_Raster(write(name, sample, bands).get()));
        check(place->putref_GeodataXform(model.query<IGeodataXform>().get()));
        return datasetOf(classes::GeometricFunction, place);
    };
    const auto pair = create<IPansharpeningFunctionArguments>(classes::PansharpeningFunctionArguments);
    check(pair->putref_MultispectralRaster(taken("colours.tif", colours, 3).get()));
    check(pair->putref_PanchromaticRaster(taken("grey.tif", grey, 1).get()));
    const auto dataset = datasetOf(classes::PansharpeningFunction, pair);
    Ref<IGeodataXform> place;
    check(dataset.query<IGeoDataset2>()->get_GeodataXform(place.out()));
    ASSERT_TRUE(place);
    // The same corner goes through the transform that the dataset reports and through the model
    // itself. Both have to give the same number.
    WKSPoint corner{500200, 4599900}, expected = corner;
    check(place->Transform(TransformForward, 1, &corner));
    check(model->Transform(TransformForward, 1, &expected));
    EXPECT_EQ(corner.x, expected.x);
    const Pixels pixels = pixelsBehind(Variant(dataset));
    EXPECT_EQ(pixels->shape()->grid, grey.grid);
    // The mean of the three colours is 110. The result is the grey value plus the distance of the
    // band from that mean: -10, 0 and 10, which is 10 * band - 20.
    EXPECT_EQ(
        differences(*pixels, 160, 80, 1,
                    [&](int band, Coord p) { return Value(*grey.in(1, p) + static_cast<float>(10 * band - 20)); }),
        0)
        << "without infrared, the colours make up the grey";
}

// The filter only takes integers, so computed colours are converted to the type of the panchromatic image.
TEST_F(FunctionRasters, ColoursThatWereComputedAreSharpened) {
    const auto colours = write("colours.tif", ground, 3), grey = write("grey.tif", ground, 1);
    const auto nearly = create<IRasterFunctionArguments>(classes::ArithmeticFunctionArguments);
    check(nearly->PutValue(Bstr("Raster"), Variant(colours)));
    // Adding a quarter makes the values fractional. Converted back to integers they are the
    // original values again, so both rounds must give the same pixels.
    check(nearly->PutValue(Bstr("Raster2"), Variant(0.25)));
    std::vector<float> seen[2];
    for (const auto& [one, values] : {std::pair(Ref<IUnknown>(colours), &seen[0]),
                                      {Ref<IUnknown>(datasetOf(classes::ArithmeticFunction, nearly)), &seen[1]}}) {
        const auto pair = create<IPansharpeningFunctionArguments>(classes::PansharpeningFunctionArguments);
        check(pair->putref_MultispectralRaster(one.get()));
        check(pair->putref_PanchromaticRaster(grey.get()));
        const Pixels pixels = pixelsBehind(Variant(datasetOf(classes::PansharpeningFunction, pair)));
        // The type is that of the grey raster, also when the colours arrive as computed fractions.
        EXPECT_EQ(pixels->shape()->bands[0].type, PT_S16);
        const OwnedPlane read(170, 90, PT_F32);
        pixels->read(2, {0, 0, 170, 90}, read.plane());
        read.plane().as<float>().forEachValid([&, to = values](float value) { to->push_back(value); });
    }
    EXPECT_GT(seen[0].size(), 5000u);
    EXPECT_EQ(seen[0], seen[1]);
}

// The input is a raster that shows the bands of its dataset in another order.
TEST_F(FunctionRasters, ChosenBandsAreSharpened) {
    const auto colours = write("colours.tif", ground, 3), grey = write("grey.tif", ground, 1);
    const auto chosen = create<IRaster>(classes::Raster);
    // The bands are appended from last to first, so band 1 of this raster is band 3 of the file.
    for (const int32_t band : {2, 1, 0}) {
        Ref<IRasterBand> one;
        check(colours.query<IRasterBandCollection>()->Item(band, one.out()));
        check(chosen.query<IRasterBandCollection>()->AppendBand(one.get()));
    }
    std::vector<float> seen[2];
    for (const int i : {0, 1}) {
        const auto pair = create<IPansharpeningFunctionArguments>(classes::PansharpeningFunctionArguments);
        // The temporary reference lives until the end of this statement, so the pointer is valid
        // during the call.
        check(pair->putref_MultispectralRaster(i == 0 ? colours.get() : Ref<IUnknown>(chosen).get()));
        check(pair->putref_PanchromaticRaster(grey.get()));
        const OwnedPlane read(170, 90, PT_F32);
        // Band 3 of the file and band 1 of the turned raster are the same colour, so the two lists
        // of pixels have to be equal.
        pixelsBehind(Variant(datasetOf(classes::PansharpeningFunction, pair)))
            ->read(i == 0 ? 3 : 1, {0, 0, 170, 90}, read.plane());
        read.plane().as<float>().forEachValid([&](float value) { seen[i].push_back(value); });
    }
    EXPECT_GT(seen[0].size(), 5000u);
    EXPECT_EQ(seen[0], seen[1]);
}

// Hosts pass rasters instead of datasets, and may have changed them before.
TEST_F(FunctionRasters, RastersAreSavedByTheNameOfTheirDataset) {
    Ref<IRaster> raster;
    const Ref<IUnknown> dataset = write("heights.tif", heights, 3);
    check(dataset.query<IRasterDataset2>()->CreateFullRaster(raster.out()));
    const auto selection = create<IBandExtractionFunctionArguments>(classes::BandExtractionFunctionArguments);
    check(selection->putref_Raster(raster.get()));
    // Index 1 is the second band, which is why the expected values below are those of band 2.
    check(selection->putref_Bands(newLongArray(std::vector<int32_t>{1}).get()));
    const auto file = datasetOf(classes::BandExtractionFunction, selection).query<IFunctionRasterFile>();
    ASSERT_EQ(file->Save(Bstr(path("second.qfr")), nullptr), S_OK);
    const auto again = create<IRasterDataset>(classes::FunctionRasterDataset);
    ASSERT_EQ(again->OpenFromFile(Bstr(path("second.qfr"))), S_OK);
    EXPECT_EQ(differences(*pixelsBehind(Variant(again)), 150, 130, 1, [](int, Coord p) { return heights.in(2, p); }),
              0);
    // The raster is halved after it was passed as an argument. A second save has to contain this
    // change and can't only name the dataset, or the opened chain would have 150 columns again.
    check(raster.query<IRasterProps>()->put_Width(75));
    ASSERT_EQ(file->Save(Bstr(path("half.qfr")), nullptr), S_OK);
    ASSERT_EQ(again->OpenFromFile(Bstr(path("half.qfr"))), S_OK);
    EXPECT_EQ(pixelsBehind(Variant(again))->shape()->grid.columns, 75);

    // A single band is passed where a raster is expected. Index 0 then means the only band of that
    // input, which is band 3 of the file, and the saved chain must not turn it into band 1.
    Ref<IRasterBand> third;
    check(dataset.query<IRasterBandCollection>()->Item(2, third.out()));
    const auto ofBand = create<IRasterFunctionArguments>(classes::BandExtractionFunctionArguments);
    check(ofBand->PutValue(Bstr("Raster"), Variant(Ref<IUnknown>(third))));
    check(ofBand->PutValue(Bstr("Bands"), Variant(Ref<IUnknown>(newLongArray(std::vector<int32_t>{0})))));
    const auto shown = datasetOf(classes::BandExtractionFunction, ofBand);
    ASSERT_EQ(shown.query<IFunctionRasterFile>()->Save(Bstr(path("third.qfr")), nullptr), S_OK);
    ASSERT_EQ(again->OpenFromFile(Bstr(path("third.qfr"))), S_OK);
    EXPECT_EQ(differences(*pixelsBehind(Variant(again)), 150, 130, 1, [](int, Coord p) { return heights.in(3, p); }),
              0);

    // A mosaic that holds the halved raster becomes the input of the same chain. Its width of 75
    // has to survive two levels: the raster inside of the mosaic, and the mosaic inside of the
    // file.
    const auto mosaic = create<IRaster>(classes::MosaicRaster);
    check(mosaic.query<IRasterCollection>()->Append(raster.get()));
    check(selection->putref_Raster(mosaic.get()));
    ASSERT_EQ(file->Save(Bstr(path("mosaic.qfr")), nullptr), S_OK);
    ASSERT_EQ(again->OpenFromFile(Bstr(path("mosaic.qfr"))), S_OK);
    EXPECT_EQ(pixelsBehind(Variant(again))->shape()->grid.columns, 75);
}

// Any chain that is saved can be opened again.
TEST_F(FunctionRasters, LongChainsAreRefusedBeforeTheyAreSaved) {
    Ref<IUnknown> last = write("heights.tif", heights, 1);
    int saved = 0, refused = 0;
    // The chain grows by one function in each round, and one length in ten is saved. Either the
    // save is refused and leaves no file, or the file can be opened.
    for (int length = 1; length <= 80; ++length) {
        const auto sum = create<IRasterFunctionArguments>(classes::ArithmeticFunctionArguments);
        check(sum->PutValue(Bstr("Raster"), Variant(last)));
        check(sum->PutValue(Bstr("Raster2"), Variant(1)));
        last = datasetOf(classes::ArithmeticFunction, sum);
        if (length % 10 != 0) continue;
        const std::string file = path("chain" + std::to_string(length) + ".qfr");
        if (last.query<IFunctionRasterFile>()->Save(Bstr(file), nullptr) != S_OK) {
            ++refused;
            EXPECT_FALSE(std::filesystem::exists(file));
            continue;
        }
        ++saved;
        const auto again = create<IRasterDataset>(classes::FunctionRasterDataset);
        ASSERT_EQ(again->OpenFromFile(Bstr(file)), S_OK) << length;
    }
    // At least five of the eight attempts have to work, and at least one has to be refused;
    // otherwise one of the two branches wouldn't have been tried.
    EXPECT_GE(saved, 5);
    EXPECT_GT(refused, 0);
}

// Never finds anything.
class Finder final : public Object<Finder, ITableFunction> {
public:
    HRESULT get_OutputFields(IFields**) override { return E_NOTIMPL; }
    HRESULT get_Properties(IPropertySet**) override { return E_NOTIMPL; }
    // Success without rows: the pointer is set to null first, and then S_OK is returned.
    HRESULT Classify(IRect*, IRaster*, IUnknown** rows) override { return *rows = nullptr, S_OK; }
};

// A function that answers rows has no pixels of its own. Its dataset shows the input unchanged, so
// the input is needed, and Init refuses to go without it.
TEST_F(FunctionRasters, AFunctionThatAnswersRowsShowsWhereItLooks) {
    const Ref<IUnknown> input = write("heights.tif", heights, 2);
    const auto dataset = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    const Ref<ITableFunction> finder = make<Finder>();
    // The second argument is the raster itself and not an arguments object.
    check(dataset->Init(finder.get(), input.get()));
    EXPECT_EQ(differences(*pixelsOf(dataset.get()).source, 64, 50, 1,
                          [](int band, Coord place) { return heights.in(band, place); }),
              0);
    EXPECT_EQ(create<IFunctionRasterDataset>(classes::FunctionRasterDataset)->Init(finder.get(), nullptr),
              E_INVALIDARG);
}

// Each case gives Init or the dataset something that can't become a chain. The same dataset is
// used throughout, so the last case also shows that it can still be initialized after many
// failures.
TEST_F(FunctionRasters, RefuseWhatIsNoChain) {
    const auto dataset = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    const auto function = create<IUnknown>(classes::BandExtractionFunction);
    Ref<IRaster> raster;
    // The dataset exists but has had no Init yet, so there is nothing to show.
    EXPECT_TRUE(failed(dataset.query<IRasterDataset2>()->CreateFullRaster(raster.out())));
    EXPECT_EQ(dataset->Init(nullptr, nullptr), E_INVALIDARG);
    EXPECT_TRUE(failed(dataset->Init(function.get(), nullptr)));
    EXPECT_TRUE(failed(dataset->Init(dataset.get(), nullptr)));
    const auto arguments = create<IRasterFunctionArguments>(classes::RasterFunctionArguments);
    check(arguments->PutValue(Bstr("Raster"), Variant(path("missing.tif"))));
    EXPECT_TRUE(failed(dataset->Init(function.get(), arguments.get())));
    // A template that is its own raster causes an error, and no endless recursion.
    const auto chain = create<IFunctionTemplate>(classes::FunctionTemplate);
    check(chain->putref_Function(function.get()));
    check(chain->putref_Arguments(arguments.get()));
    check(arguments->PutValue(Bstr("Raster"), Variant(chain)));
    // The bands are given too, so the error can't come from a selection without bands.
    check(arguments->PutValue(Bstr("Bands"), Variant(newLongArray(std::vector<int32_t>{0}))));
    EXPECT_TRUE(failed(dataset->Init(chain.get(), nullptr)));
    // Takes the template out of its own arguments again. Otherwise the two would hold each other
    // and never be released.
    check(arguments->Remove(Bstr("Raster")));
    // The pixel type can't hold these values.
    const SourceShape bytes{heights.grid, SpatialReference::fromCode(32633), {{PT_U8}}};
    const auto constant = create<IConstantFunctionArguments>(classes::ConstantFunctionArguments);
    check(constant->putref_RasterInfo(newRasterInfo(bytes).get()));
    // 2.5 isn't a whole number and 256 is above 255, the largest value of a byte. 2.0 is accepted
    // although it is passed as a double, so the value counts and not the type of the variant.
    for (const auto& [value, result] : {std::pair(2.5, E_INVALIDARG), {256.0, E_INVALIDARG}, {2.0, S_OK}}) {
        check(constant->put_Constant(Variant(value)));
        EXPECT_EQ(dataset->Init(create<IUnknown>(classes::ConstantFunction).get(), constant.get()), result) << value;
    }
}

}  // namespace
}  // namespace vexa
