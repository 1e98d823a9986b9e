// Shows what the system does, on data that it makes itself.
#include "host/command.h"

#include <vexa/geometry.h>
#include <vexa/persist.h>
#include <vexa/pixel.h>
#include <vexa/raster_dataset.h>
#include <vexa/spatial_reference.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

namespace host {
namespace {

using vexa::Ref;

constexpr float noData = -9999;

vexa::VARIANT real(double number) {
    vexa::VARIANT value;
    value.vt = vexa::VT_R8;
    value.r8 = number;
    return value;
}

// A hill: heights as 32-bit floats, without data outside a circle.
Ref<vexa::IPixelBlock> makeHill(int size) {
    const auto block = create<vexa::IPixelBlock>(vexa::classes::PixelBlock);
    check(block.query<vexa::IPixelBlockImpl>()->Init(1, size, size, vexa::PT_F32), "making a pixel block");
    vexa::VARIANT pixels;
    check(block.query<vexa::IPixelBlock3>()->get_PixelDataByRef(0, &pixels), "reading the pixels");
    auto* heights = static_cast<float*>((*pixels.arrayRef)->data);
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x) {
            const double r = std::hypot(x - size / 2.0 + 0.5, y - size / 2.0 + 0.5) / (size / 2.0);
            heights[y * size + x] = r <= 1 ? static_cast<float>(900 * std::cos(r * 1.5)) : noData;
        }
    check(block.query<vexa::IPixelBlock3>()->Mask(real(noData)), "masking");
    return block;
}

void draw(const Ref<vexa::IPixelBlock>& block, int size) {
    for (int y = 0; y < size; y += 2) {
        std::printf("  ");
        for (int x = 0; x < size; ++x) {
            vexa::VARIANT height;
            const bool valid = block->GetVal(0, x, y, &height) == vexa::S_OK;
            std::putchar(valid ? " .:-=+*#%@"[std::min(9, std::max(0, static_cast<int>(height.r4 / 90)))] : ' ');
        }
        std::putchar('\n');
    }
}

struct Folder {
    std::filesystem::path path;
    Folder() {
        std::string name = std::filesystem::temp_directory_path() / "vexa-XXXXXX";
        if (!mkdtemp(name.data())) throw std::runtime_error("no folder can be made for the files: " + name);
        path = name;
    }
    ~Folder() {
        std::error_code ignored;
        std::filesystem::remove_all(path, ignored);
    }
};

void write(const Ref<vexa::IPixelBlock>& block, int size, const std::string& folder) {
    Ref<vexa::IWorkspace> workspace;
    check(create<vexa::IWorkspaceFactory>(vexa::classes::RasterWorkspaceFactory)
              ->OpenFromFile(vexa::Bstr(folder), 0, workspace.out()),
          "opening " + folder);
    const auto lowerLeft = create<vexa::IPoint>(vexa::classes::Point);
    check(lowerLeft->PutCoords(500000, 5500000), "placing the raster");
    Ref<vexa::ISpatialReference> reference;
    check(create<vexa::ISpatialReferenceFactory>(vexa::classes::SpatialReferenceFactory)
              ->CreateFromText(vexa::Bstr("EPSG:32633"), reference.out()),
          "making the reference");
    Ref<vexa::IRasterDataset> dataset;
    check(workspace.query<vexa::IRasterWorkspace2>()->CreateRasterDataset(
              vexa::Bstr("hill.tif"), vexa::Bstr("TIFF"), lowerLeft.get(), size, size, 25, 25, 1, vexa::PT_F32,
              reference.get(), vexa::VARIANT_TRUE, dataset.out()),
          "making the file");
    Ref<vexa::IRasterBand> band;
    check(dataset.query<vexa::IRasterBandCollection>()->Item(0, band.out()), "finding the band");
    check(band.query<vexa::IRasterProps>()->put_NoDataValue(real(noData)), "setting the NoData value");
    const auto pixels = band.query<vexa::IRawPixels>();
    check(pixels->Write(create<vexa::IPnt>(vexa::classes::Pnt).get(), block.get()), "writing the pixels");
    check(pixels->Flush(), "writing the pixels");
}

}  // namespace

void demo(const Arguments&) {
    constexpr int size = 40;
    const auto block = makeHill(size);
    std::printf("A hill in a pixel block, %d x %d pixels, without data outside its circle:\n\n", size, size);
    draw(block, size);

    const auto stream = create<vexa::IBlobStream>(vexa::classes::BlobStream);
    const auto objects = create<vexa::IObjectStream>(vexa::classes::ObjectStream);
    check(objects->putref_Stream(stream.get()), "binding the stream");
    check(objects->SaveObject(block.get()), "storing the block");
    uint64_t bytes = 0;
    check(stream->GetSize(&bytes), "measuring the stream");
    check(stream->Seek(0, vexa::IStream::FromStart, nullptr), "rewinding");
    Ref<vexa::IPixelBlock> again;
    check(objects->LoadObject(vexa::IPixelBlock::iid, nullptr, reinterpret_cast<void**>(again.out())),
          "loading the block");
    std::printf("\nStored in %llu bytes and loaded as a new object.\n", static_cast<unsigned long long>(bytes));

    const Folder folder;
    const std::string whole = folder.path / "hill.tif", half = folder.path / "half.tif";
    write(block, size, folder.path.string());
    copyRaster({{whole, half, "cellsize=50", "resampling=bilinear"}});
    std::printf("\nWritten as a file, and copied with cells of twice the size:\n\n");
    for (const std::string& file : {whole, half}) rasterInfo({{file}});
}

}  // namespace host
