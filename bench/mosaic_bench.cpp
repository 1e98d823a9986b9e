// Reads a mosaic of a thousand files, compared with a virtual raster of GDAL over the same files, and a mosaic over a
// catalog of a hundred thousand images: bench_mosaic [folder] [bands]
#include <vexa/mosaic_raster.h>
#include <vexa/raster_dataset.h>

#include "bench/stopwatch.h"
#include "platform/com/activation.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_core/read_tiles.h"
#include "platform/raster_store/gdal.h"
#include "platform/tables/objects.h"

#include <gdal_utils.h>

#include <cstdio>
#include <filesystem>
#include <random>

using namespace vexa;

namespace {

constexpr int across = 40, down = 25, size = 512, step = 480;  // tiles overlap by 32 cells

std::vector<std::string> makeTiles(const std::string& folder, int bands) {
    std::filesystem::create_directories(folder);
    std::vector<std::string> files;
    std::vector<uint8_t> pixels(size * size);
    const char* options[] = {"TILED=YES", "COMPRESS=LZW", nullptr};
    for (int i = 0; i < across * down; ++i) {
        files.push_back(folder + "/tile" + std::to_string(i) + ".tif");
        if (std::filesystem::exists(files.back())) continue;
        DatasetHandle file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
            files.back().c_str(), size, size, bands, GDT_Byte, const_cast<char**>(options)));
        double transform[] = {i % across * static_cast<double>(step),  1, 0,
                              -i / across * static_cast<double>(step), 0, -1};
        file->SetGeoTransform(transform);
        for (int k = 0; k < size * size; ++k)
            pixels[static_cast<size_t>(k)] =
                static_cast<uint8_t>(1 + (k % size / 16 + k / size / 9 + k * 31 % 7 + i) % 250);
        for (int band = 1; band <= bands; ++band)
            if (file->GetRasterBand(band)->RasterIO(GF_Write, 0, 0, size, size, pixels.data(), size, size, GDT_Byte, 0,
                                                    0, nullptr) != CE_None)
                fail(E_FAIL, "A tile can't be written.");
    }
    return files;
}

// The files, and so many more images that were there once.
Ref<ITable> makeCatalog(const std::string& folder, const std::vector<std::string>& files) {
    const std::string path = folder + "/bench.qmd";
    for (const char* part : {"", "-wal", "-shm"}) std::filesystem::remove(path + part);
    MosaicStore store = MosaicStore::create(path, SpatialReference::fromCode(32633));
    const std::vector<int64_t> ids = store.add(files).ids;
    Table catalog = store.catalog();
    Transaction all(store.database());
    const auto raster = static_cast<size_t>(catalog.schema().findRaster());
    for (int i = across * down; i < 100'000; ++i) {
        Row row = *catalog.get(ids[static_cast<size_t>(i % (across * down))]);
        ItemRecord item = ItemRecord::unpack(std::get<Blob>(row.values[raster]));
        (*item.raster.transform)[0] += i / (across * down) * across * static_cast<double>(step);
        item.raster.path += ".gone";
        row.id = 0;
        row.values[raster] = item.pack();
        row.shape = polygonOf(item.raster.grid().extent());
        catalog.insert(row);
    }
    all.commit();
    return newTable(catalog);
}

}  // namespace

int main(int count, char** arguments) {
    setUpGdal();
    const std::string folder = count > 1 ? arguments[1] : "/tmp/vexa_mosaic_bench";
    const int bands = count > 2 ? atoi(arguments[2]) : 1;
    const std::vector<std::string> files = makeTiles(folder, bands);

    Ref<IRaster> mosaic;
    std::vector<Ref<IRasterDataset>> datasets;
    const double made = bestSeconds(1, [&] {
        mosaic = create<IRaster>(classes::MosaicRaster);
        check(mosaic.query<IMosaicRaster>()->put_MosaicOperatorType(MosaicLast));
        for (const std::string& file : files) {
            const auto dataset = create<IRasterDataset>(classes::RasterDataset);
            check(dataset->OpenFromFile(Bstr(file)));
            Ref<IRaster> raster;
            check(dataset->CreateDefaultRaster(raster.out()));
            check(mosaic.query<IRasterCollection>()->Append(raster.get()));
        }
        int32_t width = 0;
        check(mosaic.query<IRasterProps>()->get_Width(&width));
    });
    DatasetHandle virtualFile;
    const double built = bestSeconds(1, [&] {
        std::vector<const char*> names;
        for (const std::string& file : files) names.push_back(file.c_str());
        virtualFile.reset(GDALDataset::FromHandle(
            GDALBuildVRT((folder + "/all.vrt").c_str(), across * down, nullptr, names.data(), nullptr, nullptr)));
    });
    printf("%-34s %8.3f s %8.3f s\n", "made of 1000 files", made, built);

    const SourceBands pixels = pixelsOf(mosaic.get());
    const GridGeometry grid = pixels.source->shape()->grid;
    std::vector<uint8_t> buffer(static_cast<size_t>(bands) * 1024 * 1024);
    const auto theirs = [&](int32_t x, int32_t y, int32_t width, int32_t height) {
        if (virtualFile->RasterIO(GF_Read, x, y, width, height, buffer.data(), width, height, GDT_Byte, bands, nullptr,
                                  0, 0, 0, nullptr) != CE_None)
            fail(E_FAIL, "The virtual file can't be read.");
    };
    const auto ours = [&](int32_t x, int32_t y, int32_t width, int32_t height) {
        std::vector<OwnedPlane> owned;
        std::vector<Plane> planes;
        for (int band = 0; band < bands; ++band) planes.push_back(owned.emplace_back(width, height, PT_U8).plane());
        pixels.source->read(
            1,
            {static_cast<double>(x), static_cast<double>(y), static_cast<double>(width), static_cast<double>(height)},
            planes);
    };
    const auto whole = [&](const auto& read) {
        return bestSeconds(3, [&] { forEachTile(grid.columns, grid.rows, 1024, 1024, read); });
    };
    const auto windows = [&](const auto& read) {
        return bestSeconds(3, [&] {
            std::mt19937 random(1);
            for (int i = 0; i < 1000; ++i)
                read(static_cast<int32_t>(random() % static_cast<uint32_t>(grid.columns - 256)),
                     static_cast<int32_t>(random() % static_cast<uint32_t>(grid.rows - 256)), 256, 256);
        });
    };
    const double one = whole(ours), gdal = whole(theirs);
    printf("%-34s %8.3f s %8.3f s\n", "read whole, one thread", one, gdal);
    const double all = bestSeconds(
        3, [&] { readTiles(*pixels.source, 1024, 1024, [](const CellWindow&, std::span<const Plane>) {}); });
    printf("%-34s %8.3f s %8.3f s\n", "read whole, all cores (GDAL: one)", all, gdal);
    printf("%-34s %8.3f s %8.3f s\n", "1000 random windows of 256", windows(ours), windows(theirs));

    const Ref<ITable> catalog = makeCatalog(folder, files);
    const double opened = bestSeconds(3, [&] {
        mosaic = create<IRaster>(classes::MosaicRaster);
        check(mosaic.query<IMosaicRaster>()->putref_Catalog(catalog.get()));
        int32_t width = 0;
        check(mosaic.query<IRasterProps>()->get_Width(&width));
    });
    printf("%-34s %8.3f s\n", "opened: a catalog of 100,000", opened);
    const SourceBands large = pixelsOf(mosaic.get());
    const double read = windows([&](int32_t x, int32_t y, int32_t width, int32_t height) {
        const OwnedPlane plane(width, height, PT_U8);
        large.source->read(1, {double(x), double(y), double(width), double(height)}, plane.plane());
    });
    printf("%-34s %8.3f s\n", "the same windows of it", read);
}
