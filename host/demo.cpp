// The command `vexa demo`: computes a landscape, its drainage, and a picture of both.
#include "host/command.h"

#include <vexa/geometry.h>
#include <vexa/pixel.h>
#include <vexa/raster_dataset.h>
#include <vexa/spatial_reference.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

namespace host {
namespace {

using namespace vexa;

// Makes a synthetic height grid, writes it as a raster into a temporary folder, and runs three
// operations there, each of which reads the file that the one before it wrote. The filled heights
// and the flow are then read back into blocks in memory, and `Terrain` looks at them through bare
// pointers to derive water, height level and light for each cell. From that, `draw` prints
// letters, and `paint` makes a colour picture if a target is named. All blocks share one size and
// are indexed as `y * columns + x`, with row 0 in the north.
constexpr int32_t columns = 640, rows = 360;
constexpr double cellSize = 25;  // metres

struct Folder {
    std::filesystem::path path;
    Folder() {
        std::string name = std::filesystem::temp_directory_path() / "vexa-XXXXXX";
        // `mkdtemp` replaces the six X in place, so `name` holds the real path only after this
        // call.
        if (!mkdtemp(name.data())) throw std::runtime_error("no folder can be made for the files: " + name);
        path = name;
    }
    ~Folder() {
        std::error_code ignored;
        // The overload with an error code doesn't throw; an exception that leaves a destructor
        // would end the program.
        std::filesystem::remove_all(path, ignored);
    }
    std::string file(const char* name) const { return path / name; }
};

// ---- a landscape

double randomAt(int x, int y) {
    // Unsigned arithmetic wraps around by definition, so negative coordinates and large products
    // are fine. The same x and y give the same number each time, which lets neighbouring squares
    // agree on their shared corners.
    uint32_t hash = static_cast<uint32_t>(x) * 374761393u + static_cast<uint32_t>(y) * 668265263u;
    hash = (hash ^ hash >> 13) * 1274126177u;
    // Dividing by 2^32 maps the hash to 0 up to, but not including, 1.
    return (hash ^ hash >> 16) / 4294967296.0;
}

// Value noise: random numbers at integer coordinates, with smooth interpolation.
double noiseAt(double x, double y) {
    const int left = static_cast<int>(std::floor(x)), top = static_cast<int>(std::floor(y));
    // Runs from 0 to 1 with slope 0 at both ends, so no creases show where squares meet; 0.25
    // becomes 0.15625, and 0.5 stays 0.5.
    const auto smooth = [](double part) { return part * part * (3 - 2 * part); };
    const double across = smooth(x - left), down = smooth(y - top);
    return std::lerp(std::lerp(randomAt(left, top), randomAt(left + 1, top), across),
                     std::lerp(randomAt(left, top + 1), randomAt(left + 1, top + 1), across), down);
}

// Ridges of all sizes, and a slope to the south, where the water leaves.
float heightAt(int x, int y) {
    // The slope falls by 2.2 per row, about 790 from the first row to the last, which is nearly as
    // much as all ridges together can add (about 827).
    double height = 900 - 2.2 * y, size = 150, ridge = 420;
    // Each octave halves width and height: 150 cells and 420 first, about 4.7 cells and 13 last. A
    // ridge peaks where the noise is 0.5, and the shift by `17 * octave` keeps the octaves from
    // using the same random numbers along x.
    for (int octave = 0; octave < 6; ++octave, size /= 2, ridge *= 0.5)
        height += ridge * (1 - std::abs(2 * noiseAt(x / size + 17 * octave, y / size) - 1));
    return static_cast<float>(height);
}

// ---- pixels

Ref<IPixelBlock> newBlock(int32_t bands, rstPixelType type) {
    const auto block = create<IPixelBlock>(classes::PixelBlock);
    check(block.query<IPixelBlockImpl>()->Init(bands, columns, rows, type), "making a pixel block");
    return block;
}

// `T` has to match the pixel type of the block, as the cast checks nothing: float for PT_F32,
// uint8_t for PT_U8. The pointer is good only as long as the block lives.
template<class T> T* pixelsOf(const Ref<IPixelBlock>& block, int32_t band) {
    VARIANT pixels;  // refers to the memory of the block, without a copy
    check(block.query<IPixelBlock3>()->get_PixelDataByRef(band, &pixels), "reading the pixels");
    return static_cast<T*>((*pixels.arrayRef)->data);
}

Ref<IWorkspace> open(const Folder& folder) {
    Ref<IWorkspace> workspace;
    check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)
              ->OpenFromFile(Bstr(folder.path.string()), 0, workspace.out()),
          "opening the folder");
    return workspace;
}

// `bands` and `type` have to be those that the block was made with. The raster covers 16 by 9 km,
// from 640 by 360 cells of 25 m, and its reference counts in metres, as `cellSize` does.
void write(const Folder& folder, const char* name, const Ref<IPixelBlock>& block, int32_t bands, rstPixelType type) {
    const auto lowerLeft = create<IPoint>(classes::Point);
    check(lowerLeft->PutCoords(500000, 5500000), "placing the raster");
    Ref<ISpatialReference> reference;
    check(create<ISpatialReferenceFactory>(classes::SpatialReferenceFactory)
              ->CreateFromText(Bstr("EPSG:32633"), reference.out()),
          "making the reference");
    Ref<IRasterDataset> dataset;
    check(open(folder).query<IRasterWorkspace2>()->CreateRasterDataset(Bstr(name), Bstr("TIFF"), lowerLeft.get(),
                                                                       columns, rows, cellSize, cellSize, bands, type,
                                                                       reference.get(), VARIANT_TRUE, dataset.out()),
          "making the file");
    Ref<IRaster> raster;
    check(dataset->CreateDefaultRaster(raster.out()), "reading the file");
    check(raster.query<IRasterEdit>()->Write(create<IPnt>(classes::Pnt).get(), block.get()), "writing the pixels");
    check(raster.query<IRasterEdit>()->Refresh(), "writing the pixels");
}

Ref<IPixelBlock> read(const Folder& folder, const char* name) {
    Ref<IRasterDataset> dataset;
    check(open(folder).query<IRasterWorkspace>()->OpenRasterDataset(Bstr(name), dataset.out()), "opening the file");
    Ref<IRaster> raster;
    check(dataset->CreateDefaultRaster(raster.out()), "reading the file");
    const Ref<IPixelBlock> block = newBlock(1, PT_F32);
    // Set before `Read`, so that the pixels arrive in the type of the block and `pixelsOf<float>`
    // fits, whatever type the operation stored.
    check(raster.query<IRasterProps>()->put_PixelType(PT_F32), "reading the file");
    check(raster->Read(create<IPnt>(classes::Pnt).get(), block.get()), "reading the pixels");
    return block;
}

// ---- pictures

struct Terrain {
    // Borrowed from blocks that the caller has to keep alive while this is used.
    const float *heights, *filledHeights;
    const float* flow;  // flow accumulation: the number of cells that drain through each cell
    float minHeight, maxHeight;

    // Filled depressions are lakes.
    bool isLake(int x, int y) const { return filledHeights[y * columns + x] > heights[y * columns + x] + 5; }
    // At 625 square metres a cell, a river starts where about 0.19 square kilometres drain
    // through.
    bool isRiver(int x, int y) const { return flow[y * columns + x] > 300; }
    bool isWater(int x, int y) const { return isLake(x, y) || isRiver(x, y); }
    // 0 at the lowest cell and 1 at the highest; needs a landscape that isn't flat, or it would
    // divide by 0.
    double level(int x, int y) const { return (heights[y * columns + x] - minHeight) / (maxHeight - minHeight); }

    // Hillshade with light from the north-west: the cosine of the angle of incidence.
    double light(int x, int y) const {
        const auto height = [&](int column, int row) {
            return heights[std::clamp(row, 0, rows - 1) * columns + std::clamp(column, 0, columns - 1)];
        };
        // Clamping repeats the outermost cells, so slopes at the border come out at about half
        // their size instead of reading outside the grid. Rows count southwards, hence `y + 1` is
        // the southern neighbour.
        const double east = (height(x + 1, y) - height(x - 1, y)) / (2 * cellSize),
                     south = (height(x, y + 1) - height(x, y - 1)) / (2 * cellSize);
        // Level ground gets 0.7. Ground that rises to the east and south faces the light: with
        // both slopes 0.5 it gets 1.2 / sqrt(1.5), about 0.98. Slopes turned away would go below 0
        // and are cut off there.
        return std::max(0.0, (0.5 * east + 0.5 * south + 0.7) / std::sqrt(east * east + south * south + 1));
    }
};

// Gives 24 lines of 80 letters. Blocks are 15 cells high and 8 wide because letters in a terminal
// are about twice as high as wide.
void draw(const Terrain& terrain) {
    constexpr int letterWidth = 8, letterHeight = 15;  // cells for each letter
    for (int top = 0; top + letterHeight <= rows; top += letterHeight) {
        std::printf("  ");
        for (int left = 0; left + letterWidth <= columns; left += letterWidth) {
            int water = 0;
            for (int i = 0; i < letterWidth * letterHeight; ++i)
                water += terrain.isWater(left + i % letterWidth, top + i / letterWidth);
            // The factor stays below 10 so that the highest cell, at level 1, gets index 9, the
            // last of the ten letters.
            const int level = static_cast<int>(terrain.level(left + letterWidth / 2, top + letterHeight / 2) * 9.99);
            // 8 of the 120 cells are enough for water, so a river one cell wide still shows if it
            // crosses the whole block.
            std::putchar(water >= letterWidth ? '~' : " .:-=+*#%@"[level]);
        }
        std::putchar('\n');
    }
}

Ref<IPixelBlock> paint(const Terrain& terrain) {
    using Color = std::array<double, 3>;
    const auto mixed = [](const Color& a, const Color& b, double share) {
        return Color{std::lerp(a[0], b[0], share), std::lerp(a[1], b[1], share), std::lerp(a[2], b[2], share)};
    };
    constexpr Color tints[] = {{110, 152, 98}, {178, 190, 130}, {214, 190, 140}, {180, 146, 116}, {244, 240, 236}};
    constexpr Color river{44, 104, 168}, lake{110, 160, 204};
    const Ref<IPixelBlock> picture = newBlock(3, PT_U8);
    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < columns; ++x) {
            // Staying below 4 keeps `tint + 1` inside the five tints. Level 0.5 gives 1.9995: tint
            // 1, mixed almost wholly into tint 2.
            const double level = terrain.level(x, y) * 3.999;
            const int tint = static_cast<int>(level);
            Color color = mixed(tints[tint], tints[tint + 1], level - tint);
            for (double& part : color) part *= 0.35 + 0.9 * terrain.light(x, y);
            // Comes after the shading, so lakes have one even colour, while rivers keep 15 % of
            // the shaded ground.
            if (terrain.isLake(x, y)) color = lake;
            else if (terrain.isRiver(x, y)) color = mixed(color, river, 0.85);
            for (int32_t band = 0; band < 3; ++band)
                pixelsOf<uint8_t>(picture, band)[y * columns + x] =
                    static_cast<uint8_t>(std::min(255.0, color[static_cast<size_t>(band)]));
        }
    return picture;
}

}  // namespace

void demo(const Arguments& arguments) {
    checkCount(arguments, 0, 1, "only one picture is made");
    // Declared before the blocks, so it is destroyed after them, and the files also go when a step
    // throws.
    const Folder folder;
    const std::string heights = folder.file("heights.tif"), filledHeights = folder.file("filled.tif"),
                      directions = folder.file("directions.tif"), accumulation = folder.file("flow.tif");
    const Ref<IPixelBlock> landscape = newBlock(1, PT_F32);
    float* const pixels = pixelsOf<float>(landscape, 0);
    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < columns; ++x) pixels[y * columns + x] = heightAt(x, y);
    write(folder, "heights.tif", landscape, 1, PT_F32);

    runOperation({{"Fill", "Surface=" + heights, "Fill=" + filledHeights}});
    // Takes the filled surface, since water would otherwise end in each depression instead of
    // reaching the border.
    runOperation({{"FlowDirection", "Surface=" + filledHeights, "Direction=" + directions}});
    runOperation({{"FlowAccumulation", "Direction=" + directions, "Accumulation=" + accumulation}});

    const Ref<IPixelBlock> surface = read(folder, "filled.tif"), flow = read(folder, "flow.tif");
    const auto [lowest, highest] = std::minmax_element(pixels, pixels + columns * rows);
    // Level and light come from the original heights; the filled ones serve only to find lakes.
    const Terrain terrain{pixels, pixelsOf<float>(surface, 0), pixelsOf<float>(flow, 0), *lowest, *highest};
    std::printf("A landscape of %d x %d cells, with its rivers and lakes:\n\n", columns, rows);
    draw(terrain);

    if (arguments.words.empty()) {
        std::printf("\nThe command `demo landscape.jpg` draws it in colours. The command `help` lists all others.\n");
        return;
    }
    write(folder, "picture.tif", paint(terrain), 3, PT_U8);
    // Has to happen before the function returns, because the picture in the folder is deleted with
    // it.
    copyRaster({{folder.file("picture.tif"), arguments.words[0]}});
}

}  // namespace host
