/*
 * Checks the raster loader end to end by writing small rasters to a folder, loading one into
 * another and reading back the result. The fixture makes the loader and holds helpers: write()
 * turns a table of codes into a dataset, load() runs the loader, and shown() opens the file again
 * and spells its pixels as letters for colours. Tests set the loader's properties before they
 * load, and these stay set until changed. Wide rasters and plain codes are compared pixel by pixel
 * through a pixel block instead.
 */
#include <vexa/colormap.h>
#include <vexa/containers.h>
#include <vexa/pixel_filters.h>
#include <vexa/raster_loader.h>

#include "dataset/test_ramps.h"
#include "platform/com/variant.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/raster_writer.h"

namespace vexa {
namespace {

// The colours that shown() can name; any other colour gives '?', so tests need to build their
// colormaps from these wherever they expect a letter.
constexpr ColorEntry black{0, 0, 0}, white{255, 255, 255}, red{255, 0, 0}, blue{0, 0, 255}, green{0, 255, 0};

class LoaderTest : public RampFolder {
protected:
    void SetUp() override {
        RampFolder::SetUp();
        // A new loader for each test, so that a mode, background or NoData value set in one test
        // can't leak into the next.
        loader = create<IRasterLoader>(classes::RasterLoader);
    }
    void TearDown() override {
        loader = nullptr;
        RampFolder::TearDown();
    }

    // A raster with cells of 10 metres, placed this many cells right of the ramp's corner; negative cells are NoData.
    Ref<IRasterDataset> write(const char* name, int32_t right, const std::vector<std::vector<int>>& cells,
                              const Colors& colors = {}, rstPixelType type = PT_U8) {
        // The first row sets the width, so cells must not be empty and no other row may be shorter
        // than the first.
        const auto width = static_cast<int32_t>(cells[0].size()), height = static_cast<int32_t>(cells.size());
        RasterWriter writer(path(name), formatNamed("TIFF"),
                            {.columns = width,
                             .rows = height,
                             .type = type,
                             .transform = std::array<double, 6>{left + right * cell, cell, 0, top, 0, -cell},
                             .reference = SpatialReference::fromCode(32633),
                             .noData = noData,
                             .colors = colors});
        const OwnedPlane plane(width, height, type);
        // All pixels start as valid, and negative cells are then cleared one by one.
        plane.plane().mask.setAll();
        visitPlane(plane.plane(), [&](auto view) {
            for (int32_t y = 0; y < height; ++y)
                for (int32_t x = 0; x < width; ++x) {
                    const int value = cells[static_cast<size_t>(y)][static_cast<size_t>(x)];
                    if (value < 0) view.mask.clear(view.index(x, y));
                    else view.at(x, y) = static_cast<typename decltype(view)::Value>(value);
                }
        });
        writer.write(0, 0, std::array{plane.plane()});
        // The file must be finished before it is opened as a dataset.
        writer.finish();
        return open(name);
    }
    // A letter for the colour of each pixel in the file; '.' for NoData.
    std::string shown(const char* name) const {
        const auto file = RasterSource::open(path(name));
        const auto info = file->info();
        const Colors colors = file->colors(1);
        // Reading as PT_S32 lets the same code handle files of other integer types, and it must
        // agree with the int32_t view below.
        const OwnedPlane plane(info->columns, info->rows, PT_S32);
        file->read(1, {0, 0, static_cast<double>(info->columns), static_cast<double>(info->rows)}, plane.plane());
        std::string text;
        for (int32_t i = 0; i < info->columns * info->rows; ++i) {
            // A negative value becomes a huge index here and so fails the size test in the next
            // line.
            const auto value = static_cast<size_t>(plane.plane().as<int32_t>().pixels[i]);
            // A code beyond the colormap gets a colour that has no letter, so it shows as '?'
            // instead of passing for black.
            const ColorEntry color = value < colors.size() ? colors[value] : ColorEntry{1, 1, 1};
            // Validity is tested first, since a NoData pixel also has a code and perhaps a colour.
            text += !plane.plane().mask.isValid(static_cast<size_t>(i)) ? '.'
                    : color == black                                    ? 'k'
                    : color == white                                    ? 'w'
                    : color == red                                      ? 'r'
                    : color == blue                                     ? 'b'
                    : color == green                                    ? 'g'
                                                                        : '?';
        }
        return text;
    }
    HRESULT load(const Ref<IRasterDataset>& target, const Ref<IRasterDataset>& source) {
        return loader->Load(target.get(), full(source).get());
    }

    Ref<IRasterLoader> loader;
    // write() stores the value held at the time of the call, in targets too, so it must be set
    // before the files are written.
    std::optional<double> noData;  // NoData value of the raster that is loaded
};

TEST_F(LoaderTest, SettlesWhatBecomesOfColours) {
    struct Case {
        int32_t mode;
        // The pixels afterwards: black, white, black, white, with two cells of green and red loaded over their end.
        const char* after;
    };
    // Codes 5 and 7 lie beyond the two colours of the target, so green and red only appear if the
    // loader gives them new codes.
    Colors theirs(8, black);
    theirs[5] = green;
    theirs[7] = red;
    for (const Case& c : {Case{RefuseColormaps, "kwkw"}, {MatchColormaps, "kwkgr"}}) {
        SCOPED_TRACE(c.mode);
        const Ref<IRasterDataset> target = write("a.tif", 0, {{0, 1, 0, 1}}, {black, white});
        // Starts at column 3 of a target with four columns: one cell is overwritten and the
        // dataset grows to five.
        const Ref<IRasterDataset> source = write("b.tif", 3, {{5, 7}}, theirs);
        check(loader->put_ColormapMode(c.mode));
        EXPECT_EQ(load(target, source), c.mode == RefuseColormaps ? static_cast<HRESULT>(0x80048021u) : S_OK);
        EXPECT_EQ(shown("a.tif"), c.after);
        // The next round writes files with the same names.
        check(target.query<IDataset>()->Delete());
        check(source.query<IDataset>()->Delete());
    }

    // The codes are copied unchanged. Their colours are those of the dataset or of the raster that is loaded.
    for (const int32_t mode : {KeepColormap, TakeColormap}) {
        SCOPED_TRACE(mode);
        const Ref<IRasterDataset> target = write("a.tif", 0, {{0, 1, 0, 1}}, {black, white});
        const Ref<IRasterDataset> source = write("b.tif", 3, {{1, 0}}, {red, blue});
        check(loader->put_ColormapMode(mode));
        ASSERT_EQ(load(target, source), S_OK);
        // The codes become 0 1 0 1 0 in both modes. With black and white they read kwkwk, with red
        // and blue rbrbr.
        EXPECT_EQ(shown("a.tif"), mode == KeepColormap ? "kwkwk" : "rbrbr");
        check(target.query<IDataset>()->Delete());
        check(source.query<IDataset>()->Delete());
    }
}

// Some formats give empty datasets a reference or colours of their own.
TEST_F(LoaderTest, FillsEmptyDatasetsOfAllFormats) {
    const Ref<IRasterDataset> source = write("a.tif", 0, {{7, 8, 9}});
    Ref<IWorkspace> folder;
    check(source.query<IDataset>()->get_Workspace(folder.out()));
    // The mode is still RefuseColormaps. A colormap that the empty target has from its format must
    // not count as a reason to refuse.
    for (const auto& [format, name] : {std::pair("ENVI", "b.dat"), {"GIF", "c.gif"}}) {
        Ref<IRasterDataset> target;
        check(folder.query<IRasterWorkspace2>()->CreateRasterDataset(Bstr(name), Bstr(format), nullptr, 1, 1, 0, 0, 1,
                                                                     PT_U8, nullptr, VARIANT_TRUE, target.out()));
        EXPECT_EQ(load(target, source), S_OK) << format;
        EXPECT_EQ(RasterSource::open(path(name))->info()->grid(), RasterSource::open(path("a.tif"))->info()->grid());
    }
}

// Files pad their colormaps to the full length, and the colour of NoData may be transparent.
TEST_F(LoaderTest, FindsRoomForColoursInFullColourMaps) {
    Colors all(256, black), theirs(8, black);
    all[1] = white;
    // NoData takes the last of the 256 codes, which leaves 0 to 254 for colours.
    noData = 255;
    theirs[5] = green;
    theirs[7] = red;
    // The pixel of 200 is black like the padding. The greatest value keeps codes 0 to 200 in use,
    // so new colours start at 201 and the last pixel stays black.
    const Ref<IRasterDataset> target = write("a.tif", 0, {{0, 1, 0, 1, 200}}, all);
    check(loader->put_ColormapMode(MatchColormaps));
    ASSERT_EQ(load(target, write("b.tif", 1, {{5, 7}}, theirs)), S_OK);
    EXPECT_EQ(shown("a.tif"), "kgrwk");

    // No colour may get the code of NoData: when the colormap is full, the most similar colour is used.
    for (size_t i = 2; i < 254; ++i) all[i] = {static_cast<uint8_t>(i), 0, 0};
    const Ref<IRasterDataset> packed = write("c.tif", 0, {{0, 1, 0, 1}}, all);
    ASSERT_EQ(load(packed, open("b.tif")), S_OK);
    EXPECT_EQ(shown("c.tif").find('.'), std::string::npos);
}

TEST_F(LoaderTest, MatchesManyColourMapsAtOnce) {
    Ref<IRasterDataset> empty;
    check(workspace.query<IRasterWorkspace2>()->CreateRasterDataset(Bstr("a.tif"), Bstr("TIFF"), nullptr, 1, 1, 0, 0, 1,
                                                                    PT_U8, nullptr, VARIANT_TRUE, empty.out()));
    Colors far(301, black);
    // Code 300 doesn't fit into the 8-bit target, so red must be matched by colour and get a low
    // code.
    far[300] = red;
    const auto sources = create<IArray>(classes::Array);
    check(sources->Add(full(write("b.tif", 0, {{0, 1}}, {green, blue})).get()));
    check(sources->Add(loader.get()));  // not a raster, so it is skipped
    check(sources->Add(full(write("c.tif", 2, {{300, 0}}, far, PT_U16)).get()));
    check(loader->put_ColormapMode(MatchColormaps));
    ASSERT_EQ(loader->LoadRasters(empty.get(), sources.get()), S_OK);
    // Code 0 is green in one source and black in the other. Both keep their colours because each
    // member of the mosaic is matched through its own colormap.
    EXPECT_EQ(shown("a.tif"), "gbrk");
}

// Also for rasters that are larger than a single read.
TEST_F(LoaderTest, LeavesOutWhatLiesAroundTheData) {
    constexpr int width = 1100;
    std::vector<int> line(width, 9);
    // The zeros at both ends of the lines and in the outer rows touch the edge and count as
    // background; those of the lake are enclosed by nines and must be loaded as data.
    std::fill_n(line.begin(), 3, 0);
    std::fill_n(line.end() - 2, 2, 0);
    std::vector<int> lake = line;
    std::fill_n(lake.begin() + 1000, 50, 0);  // over the edge of a block
    const std::vector<int> outside(width, 0);
    const Ref<IRasterDataset> source = write("b.tif", 0, {outside, line, lake, line, outside});
    const Ref<IRasterDataset> target = write("a.tif", 0, std::vector(5, std::vector<int>(width, 4)));
    const Ref<IRaster> raster = full(source);
    check(loader->put_Background(Variant(0)));
    check(loader->put_ColormapMode(KeepColormap));
    ASSERT_EQ(loader->Load(target.get(), raster.get()), S_OK);
    const Ref<IPixelBlock> block = read(full(target), 0, 0, width, 5);
    const auto view = planeOf(block.get(), 0).as<uint8_t>();
    for (int y = 0; y < 5; ++y)
        for (int x = 0; x < width; ++x) {
            // Data fills rows 1 to 3 and columns 3 to 1097. Around it the target keeps its 4.
            const bool inside = y > 0 && y < 4 && x > 2 && x < width - 2, wet = y == 2 && x >= 1000 && x < 1050;
            ASSERT_EQ(view.at(x, y), !inside ? 4 : wet ? 0 : 9) << x << ", " << y;
        }
    Ref<IPixelFilter> filter;
    check(raster.query<IPixelOperation>()->get_PixelFilter(filter.out()));
    // The loader puts its filters on a copy, so the caller's raster must still have none.
    EXPECT_FALSE(filter);
}

TEST_F(LoaderTest, GivesOnesAnotherValueAndRefusesWhatDoesntFit) {
    const Ref<IRasterDataset> target = write("a.tif", 0, {{7, 7, 7, 7}});
    check(loader->put_ColormapMode(KeepColormap));
    // Despite its name, the property gives the value that replaces ones: 0 1 2 is loaded as 0 5 2,
    // and the fourth cell keeps its 7.
    check(loader->put_NoData(Variant(5)));
    check(loader->put_Background(Variant("black")));  // not a number, so there is no background
    ASSERT_EQ(load(target, write("b.tif", 0, {{0, 1, 2}})), S_OK);
    const Ref<IPixelBlock> block = read(full(target), 0, 0, 4, 1);
    const uint8_t* pixels = planeOf(block.get(), 0).as<uint8_t>().pixels;
    EXPECT_EQ(std::vector<uint8_t>(pixels, pixels + 4), (std::vector<uint8_t>{0, 5, 2, 7}));

    // The numbers of bands differ.
    EXPECT_EQ(load(make("three.tif", 3), target), E_INVALIDARG);
    // An empty array passes the check for null and is only refused once the mosaic without members
    // is loaded.
    EXPECT_EQ(loader->LoadRasters(target.get(), create<IArray>(classes::Array).get()), E_INVALIDARG);
    EXPECT_EQ(loader->Load(target.get(), nullptr), E_INVALIDARG);
}

}  // namespace
}  // namespace vexa
