// Balances the colours of a mosaic dataset and writes the result for comparisons (see balance.py):
// bench_balance CITY.qmd METHOD SURFACE THREADS [FOLDER]
#include <vexa/color_correction.h>
#include <vexa/mosaic.h>

#include "bench/stopwatch.h"
#include "color/balance/balance_images.h"
#include "color/correction_table.h"
#include "platform/com/activation.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/gdal.h"

#include <cstdio>
#include <cstdlib>
#include <fstream>

using namespace vexa;

namespace {

// Balances the mosaic dataset at the given path once, with a method, surface and thread count
// given as numbers, and prints the seconds this took. If a folder is given, the dataset is then
// opened again from its path and the stored corrections are applied to each image. The results go
// there as bare arrays in the machine's byte order, without any header, so a reader has to know
// their types: 16-bit pixels, and doubles for the terms.
template<class T> void write(const std::string& path, const T* values, size_t count) {
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(values), static_cast<std::streamsize>(count * sizeof(T)));
}

// The pixels of each image as it is shown, the values around its places, and the terms of the mosaic's surface.
void tellAll(const std::string& path, const std::string& folder) {
    const MosaicStore store = MosaicStore::open(path);
    const Table table = store.colorCorrection().value();
    const CorrectionTable rows(table);
    StoredCorrections corrections(path, table.name());
    const SpatialReference reference = store.catalog().schema().reference;
    for (const auto& [id, pixels] : pixelsIn(store.catalog())) {
        const SourceShape shape = pixels.shape();
        const int32_t width = shape.grid.columns, height = shape.grid.rows;
        // The planes only point to the pixels, while the owned planes hold the memory, so both
        // lists must live until the files are written.
        std::vector<OwnedPlane> owned;
        std::vector<Plane> planes;
        for (int32_t band = 0; band < pixels.count; ++band)
            planes.push_back(owned.emplace_back(width, height, PT_U16).plane());
        // The window is the whole image and the planes have as many cells, so the pixels come at
        // full resolution.
        pixels.read({0, 0, static_cast<double>(width), static_cast<double>(height)}, planes);
        // Changes the planes in place, so the files written below hold corrected values.
        corrections.of(id)->apply(1, shape.grid, reference, planes);
        const std::string name = folder + "/" + std::to_string(id);
        // Image 12 with three bands gives the files 12.0, 12.1 and 12.2.
        for (size_t band = 0; band < planes.size(); ++band)
            write(name + "." + std::to_string(band), planes[band].as<uint16_t>().pixels, planes[band].size());
        // Not each row has values of its own around its places. Without them there is no such
        // file.
        if (const auto row = rows.ofImage(id); row->planes)
            write(name + ".local", row->planes->means.data(), row->planes->means.size());
    }
    const auto all = rows.ofAll(0);
    if (const std::vector<double> terms = all->record->numbers(); !terms.empty())
        write(folder + "/terms", terms.data(), terms.size());
    if (all->planes) write(folder + "/cells", all->planes->means.data(), all->planes->means.size());
}

}  // namespace

int main(int count, char** arguments) {
    // The count includes the program's name, so four arguments make five.
    if (count < 5) return std::fprintf(stderr, "bench_balance CITY.qmd METHOD SURFACE THREADS [FOLDER]\n"), 2;
    setUpGdal();
    const std::string path = arguments[1];
    const auto city = create<IMosaicDataset>(classes::MosaicDataset);
    check(city->Open(Bstr(path)));
    // Only one round, because the correction stays in the dataset and a second round would not
    // start from the same state.
    const double seconds = bestSeconds(1, [&] {
        const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
        check(correction->put_BalanceMethod(std::atoi(arguments[2])));
        check(correction->put_SurfaceType(std::atoi(arguments[3])));
        check(correction->put_ThreadCount(std::atoi(arguments[4])));
        // Compared with S_OK rather than passed to check(), which lets S_FALSE through. The
        // object's own message becomes the error.
        if (correction->PrepareMosaicDataset(nullptr, nullptr, city.get()) != S_OK) {
            Bstr message;
            check(correction->get_Message(message.out()));
            fail(E_FAIL, message.str());
        }
    });
    if (count > 5) tellAll(path, arguments[5]);
    std::printf("%.3f\n", seconds);
}
