// Colour corrections of planes compared with the same steps in OpenCV on one thread, and reading a mosaic dataset with
// and without corrections: bench_correction [folder]
#include <vexa/mosaic.h>

#include "bench/stopwatch.h"
#include "color/correction_table.h"
#include "platform/com/activation.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_source.h"

#include <opencv2/core.hpp>

#include <cstdio>
#include <filesystem>

using namespace vexa;

namespace {

// In-memory planes are 4096 pixels a side, while images of the mosaic are 3000 a side. The images
// lie 2800 apart, so neighbours overlap by 200 pixels.
constexpr int size = 4096, side = 3000;

template<class Work> double milliseconds(Work&& work) { return bestSeconds(5, work) * 1000; }

// Means rise from 60 to 180 over a place.
LocalSurface surfaceOver(const GridGeometry& place, int32_t bands, const SpatialReference& reference) {
    // The means lie row after row, 41 to a row, and band after band, so i % cells is the column.
    // Column 0 gets 60, column 20 gets 120 and column 40 gets 180, in each row and band alike.
    constexpr int cells = 41;
    LocalSurface local{GridGeometry::divided(place.extent(), cells, cells), reference, bands, {}, {}};
    for (int i = 0; i < bands * cells * cells; ++i) local.means.push_back(60 + i % cells * 3);
    return local;
}

void singleSteps() {
    cv::setNumThreads(1);
    const OwnedPlane bands[] = {{size, size, PT_U8}, {size, size, PT_U8}, {size, size, PT_U8}};
    cv::Mat three(size, size, CV_8UC3), table(1, 256, CV_8UC3), made, whole(size, size, CV_32F), power;
    // The upper bound of randu is exclusive for integers. The floats start at 1, so the power is
    // taken of positive numbers.
    cv::randu(three, 0, 255), cv::randu(table, 0, 255), cv::randu(whole, 1, 255);
    LevelMap map(PT_U8, 3);
    for (int band = 0; band < 3; ++band) {
        // OpenCV keeps the three bands interleaved and the planes keep them apart: pixel i of a
        // band comes from byte i * 3 + band, so pixel 10 of band 2 is byte 32.
        const Plane plane = bands[band].plane();
        plane.valid.setAll();
        for (size_t i = 0; i < plane.size(); ++i)
            static_cast<uint8_t*>(plane.pixels)[i] = three.data[i * 3 + static_cast<size_t>(band)];
        // As 7 and 256 have no common factor, each band's map is a permutation of the 256 levels.
        // Level 100 of band 2 becomes 702 % 256 = 190.
        for (int level = 0; level < 256; ++level) map.set(band, level, (level * 7 + band) % 256);
    }
    const GridGeometry cells{0, 0, 1, 1, size, size};
    Correction correction;
    auto target = std::make_shared<TargetColors>();
    // With a single term, the target is one constant mean of 120 for each of the three bands,
    // whereas the local means vary from column to column.
    target->range = {1, 255}, target->surface.terms = 1, target->surface.means = {120, 120, 120};
    correction.local = surfaceOver(cells, 3, {}), correction.target = target;
    for (int round = 0; round < 4; ++round) {
        // The same planes are passed in each run and aren't refilled in between. Three bands are
        // mapped here against one three-channel image in cv::LUT, so both sides handle the same
        // number of samples.
        const double levels = milliseconds([&] {
            for (int band = 0; band < 3; ++band) map.apply(band, bands[band].plane(), {});
        });
        const double lut = milliseconds([&] { cv::LUT(three, table, made); });
        // One band of the three is corrected, since cv::pow also works on a single channel of size
        // x size pixels.
        const double surface = milliseconds([&] { correction.apply(1, cells, {}, {{bands[0].plane()}}); });
        const double pow = milliseconds([&] { cv::pow(whole, 0.8, power); });
        std::printf("levels %.1f ms, cv::LUT %.1f ms: %.2f;  surface %.1f ms, cv::pow %.1f ms: %.2f\n", levels, lut,
                    levels / lut, surface, pow, surface / pow);
    }
}

void makeMosaic(const std::string& folder, bool hasPyramids) {
    // The folder and all that it holds are deleted first, so the folder given on the command line
    // must contain nothing worth keeping.
    std::filesystem::remove_all(folder), std::filesystem::create_directories(folder);
    const SpatialReference reference = SpatialReference::fromCode(32633);
    std::vector<std::string> files;
    std::vector<uint8_t> pixels(side * side);
    for (int i = 0; i < 16; ++i) {
        files.push_back(folder + "/" + std::to_string(i) + ".tif");
        const char* options[] = {"TILED=YES", nullptr};
        DatasetHandle file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
            files.back().c_str(), side, side, 3, GDT_Byte, const_cast<char**>(options)));
        // Images stand in a 4 x 4 grid that runs right and down from (0, 0). Image 6 has column 6
        // % 4 = 2 and row 6 / 4 = 1, so its upper left corner is (5600, -2800). The whole is 3 *
        // 2800 + 3000 = 11400 wide and high, the extent used below and in show().
        double transform[] = {i % 4 * 2800.0, 1, 0, -i / 4 * 2800.0, 0, -1};
        file->SetGeoTransform(transform);
        // Values stay between 40 and 189, inside the valid range of 1 to 255 given to the
        // corrections. For k = 100000 the sum is 2000 + 346, whose remainder by 150 is 96, so the
        // pixel is 136.
        for (size_t k = 0; k < pixels.size(); ++k) pixels[k] = static_cast<uint8_t>(40 + (k / 50 + k % 977) % 150);
        for (int band = 1; band <= 3; ++band)
            if (file->GetRasterBand(band)->RasterIO(GF_Write, 0, 0, side, side, pixels.data(), side, side, GDT_Byte, 0,
                                                    0, nullptr) != CE_None)
                fail(E_FAIL, "An image can't be written.");
        int levels[] = {2, 4, 8, 16};
        if (hasPyramids && file->BuildOverviews("NEAREST", 4, levels, 0, nullptr, nullptr, nullptr) != CE_None)
            fail(E_FAIL, "A pyramid can't be written.");
    }
    MosaicStore store = MosaicStore::create(folder + "/City.qmd", reference);
    // The images go in before the correction table is created and filled, because its rows refer
    // to them by number.
    store.add(files);
    store.createColorCorrection();
    CorrectionTable(*store.colorCorrection()).exchange([&](const CorrectionTable::TakeRow& take) {
        const std::vector<ValueRange> ranges(3, {1, 255});
        const GridGeometry one{0, 0, 11400, 11400, 1, 1};
        // A single cell covers the whole mosaic with a mean of 120 in each band, which is the
        // target that the images' own surfaces are corrected towards.
        take({.record = CorrectionRecord::of(CorrectionRecord::grid, {.balanceMethod = 0}, PT_U8, {1, 255}, ranges),
              .planes = LocalSurface{one, reference, 3, {120, 120, 120}, {}}});
        // Images are numbered from 1 here, while i counts from 0. Each surface takes the same
        // corner as the geotransform of its image, so the two formulas must change together.
        for (int i = 0; i < 16; ++i)
            take({.image = i + 1,
                  .planes = surfaceOver({i % 4 * 2800.0, -i / 4 * 2800.0, 1, 1, side, side}, 6, reference)});
    });
}

struct Shown {
    double first, again;  // the first time files are opened and corrections loaded
};
// Opens the mosaic with a new dataset object on each call, so that the first time includes making
// the raster and the second is the best of five further reads from that same raster. The switch
// for corrections is set before the raster is created.
Shown show(const std::string& folder, bool isCorrected, int width) {
    const auto city = create<IMosaicDataset>(classes::MosaicDataset);
    Ref<IMosaicDefinition> definition;
    Ref<IRaster> raster;
    check(city->Open(Bstr(folder + "/City.qmd")));
    check(city->get_Definition(definition.out()));
    check(definition->put_ApplyColorCorrection(isCorrected ? VARIANT_TRUE : VARIANT_FALSE));
    const OwnedPlane planes[] = {{width, width, PT_U8}, {width, width, PT_U8}, {width, width, PT_U8}};
    const std::vector<Plane> all{planes[0].plane(), planes[1].plane(), planes[2].plane()};
    // The lambda looks up the raster when it is called, so it must not run before CreateFullRaster
    // has filled the reference.
    const auto read = [&] { pixelsOf(raster.get()).read({0, 0, 11400, 11400}, all); };
    // Measured once, as a second run would no longer be a first opening.
    const double first = bestSeconds(1, [&] {
        check(city.query<IRasterDataset2>()->CreateFullRaster(raster.out()));
        read();
    });
    return {first * 1000, milliseconds(read)};
}

}  // namespace

int main(int count, char** arguments) {
    // GDAL must be set up before makeMosaic asks for its GeoTIFF driver.
    setUpGdal();
    singleSteps();
    const std::string folder = count > 1 ? arguments[1] : "/tmp/vexa_correction_bench";
    for (const bool hasPyramids : {true, false}) {
        makeMosaic(folder, hasPyramids);
        // Reading 11400 pixels into 712 shrinks them about 16 times and into 2850 exactly 4 times,
        // which are two of the pyramid levels that makeMosaic builds. Without pyramids the same
        // widths must be made from full resolution.
        for (const int width : {712, 2850})
            for (int round = 0; round < 4; ++round) {
                const Shown plain = show(folder, false, width), corrected = show(folder, true, width);
                std::printf(
                    "mosaic %s pyramids at %d: plain %.1f ms, corrected %.1f ms: %.2f;  opened anew %.1f ms, %.1f ms: "
                    "%.2f\n",
                    hasPyramids ? "with" : "without", width, plain.again, corrected.again,
                    corrected.again / plain.again, plain.first, corrected.first, corrected.first / plain.first);
            }
    }
}
