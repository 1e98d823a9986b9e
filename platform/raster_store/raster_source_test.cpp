#include "platform/raster_store/raster_source.h"

#include "platform/com/error.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/descriptions.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/open_raster.h"
#include "platform/raster_store/path_tests.h"
#include "platform/core/file.h"
#include "platform/core/still_wanted.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/save_raster.h"
#include "platform/raster_store/test_folder.h"
#include "platform/raster_store/slices/variable_path.h"

#include <array>
#include <cmath>
#include <cstring>
#include <future>
#include <random>
#include <sys/stat.h>
#include <thread>

using namespace vexa;

namespace {

constexpr int width = 90, height = 70;

double valueAt(int band, int x, int y) { return band * 7 + x % 13 + (y % 9) * 10; }

// Creates a file with GDAL alone.
void makeFile(const std::string& path, const char* format, GDALDataType type, int bands,
              std::vector<const char*> options = {}, const std::function<void(GDALDataset&)>& finish = {},
              const std::function<void(GDALDataset&)>& begin = {}) {
    setUpGdal();
    const GdalErrors errors(path);  // GDAL reports values that don't fit into 4 bits
    options.push_back(nullptr);
    GDALDriver* driver = GetGDALDriverManager()->GetDriverByName(format);
    const DatasetHandle dataset(
        driver->Create(path.c_str(), width, height, bands, type, const_cast<char**>(options.data())));
    ASSERT_TRUE(dataset);
    if (begin) begin(*dataset);
    for (int band = 1; band <= bands; ++band) {
        std::vector<double> values;
        for (int i = 0; i < width * height; ++i) values.push_back(valueAt(band, i % width, i / width));
        ASSERT_EQ(dataset->GetRasterBand(band)->RasterIO(GF_Write, 0, 0, width, height, values.data(), width, height,
                                                         GDT_Float64, 0, 0, nullptr),
                  CE_None);
    }
    if (finish) finish(*dataset);
}

double valueOf(const Plane& plane, int x, int y) {
    return visitPlane(plane, [&](auto view) { return static_cast<double>(view.at(x, y)); });
}

}  // namespace

class RasterSourceTest : public TestFolder {};

// The results are compared with GDAL's own reads and masks, inside of the raster, across its edges and beyond.
TEST_F(RasterSourceTest, ReadsWhatGdalReads) {
    struct Case {
        const char *name, *format;
        GDALDataType type;
        rstPixelType expected;
        int bands;
        std::vector<const char*> options;
        bool noData = false, mask = false;
    };
    const Case cases[] = {
        {"u8.tif", "GTiff", GDT_Byte, PT_U8, 3, {"TILED=YES", "BLOCKXSIZE=32", "BLOCKYSIZE=16"}, false, true},
        {"s8.tif", "GTiff", GDT_Byte, PT_S8, 1, {"PIXELTYPE=SIGNEDBYTE"}},
        {"u4.tif", "GTiff", GDT_Byte, PT_U4, 1, {"NBITS=4"}},
        {"u16.img", "HFA", GDT_UInt16, PT_U16, 2, {}, true},
        {"s16.dat", "ENVI", GDT_Int16, PT_S16, 1, {}, true},
        {"u32.tif", "GTiff", GDT_UInt32, PT_U32, 1, {"COMPRESS=DEFLATE"}, true},
        {"s32.tif", "GTiff", GDT_Int32, PT_S32, 1, {}, true},
        {"f32.tif", "GTiff", GDT_Float32, PT_F32, 1, {"COMPRESS=LZW", "INTERLEAVE=BAND"}, true},
        {"f64.tif", "GTiff", GDT_Float64, PT_F64, 1, {}, true},
        {"cf32.tif", "GTiff", GDT_CFloat32, PT_CF32, 1, {}},
        {"u16.crf", "CRF", GDT_UInt16, PT_U16, 2, {"BLOCKSIZE=32"}, false, true},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        makeFile(path(c.name), c.format, c.type, c.bands, c.options, [&](GDALDataset& dataset) {
            for (int band = 1; c.noData && band <= c.bands; ++band)
                dataset.GetRasterBand(band)->SetNoDataValue(valueAt(band, 5, 3));
            if (!c.mask) return;
            if (std::string(c.format) != "CRF") dataset.CreateMaskBand(GMF_PER_DATASET);
            std::vector<uint8_t> mask(width * height, 255);
            for (size_t i = 0; i < mask.size(); i += 3) mask[i] = 0;
            ASSERT_EQ(dataset.GetRasterBand(1)->GetMaskBand()->RasterIO(GF_Write, 0, 0, width, height, mask.data(),
                                                                        width, height, GDT_Byte, 0, 0, nullptr),
                      CE_None);
        });
        const auto source = RasterSource::open(path(c.name));
        const auto info = source->info();
        ASSERT_EQ(info->type(), c.expected);
        ASSERT_EQ(info->bands.size(), static_cast<size_t>(c.bands));

        const DatasetHandle gdal(GDALDataset::Open(path(c.name).c_str()));
        const size_t bytes = static_cast<size_t>(bytesPerPixel(c.expected));
        std::vector<uint8_t> pixels(width * height * bytes), mask(width * height);
        for (int band = 1; band <= c.bands; ++band) {
            GDALRasterBand& original = *gdal->GetRasterBand(band);
            ASSERT_EQ(original.RasterIO(GF_Read, 0, 0, width, height, pixels.data(), width, height,
                                        original.GetRasterDataType(), 0, 0, nullptr),
                      CE_None);
            ASSERT_EQ(original.GetMaskBand()->RasterIO(GF_Read, 0, 0, width, height, mask.data(), width, height,
                                                       GDT_Byte, 0, 0, nullptr),
                      CE_None);
            for (const auto& [left, top] : {std::pair(0, 0), {17, 9}, {-20, 50}, {80, -30}, {200, 0}}) {
                const OwnedPlane read(40, 50, c.expected);
                source->read(band, {static_cast<double>(left), static_cast<double>(top), 40, 50}, read.plane());
                int wrong = 0;
                for (int i = 0; i < 40 * 50; ++i) {
                    const int x = left + i % 40, y = top + i / 40;
                    const bool inside = x >= 0 && y >= 0 && x < width && y < height;
                    const size_t at = inside ? static_cast<size_t>(y * width + x) : 0;
                    wrong += read.plane().mask.isValid(static_cast<size_t>(i)) != (inside && mask[at] != 0);
                    if (inside)
                        wrong +=
                            std::memcmp(static_cast<uint8_t*>(read.plane().pixels) + static_cast<size_t>(i) * bytes,
                                        &pixels[at * bytes], bytes) != 0;
                }
                EXPECT_EQ(wrong, 0) << "band " << band << " at " << left << ", " << top;
            }
        }
        // The values are the same in another pixel type.
        const OwnedPlane wide(10, 10, PT_F64);
        source->read(1, {3, 3, 10, 10}, wide.plane());
        if (!isComplex(c.expected) && c.expected != PT_U4) {
            EXPECT_EQ(valueOf(wide.plane(), 4, 2), valueAt(1, 7, 5));
        }
    }
}

TEST_F(RasterSourceTest, BuildsTheSamePyramidsInWhateverOrderItsBandsLie) {
    std::map<std::string, std::vector<double>> found;
    for (const char* order : {"INTERLEAVE=PIXEL", "INTERLEAVE=BAND"}) {
        const std::string name = path(std::string(order + 11) + ".tif");
        makeFile(name, "GTiff", GDT_UInt16, 3, {order, "COMPRESS=LZW", "TILED=YES", "BLOCKXSIZE=32", "BLOCKYSIZE=16"});
        RasterSource::open(name)->buildPyramids(Resampling::bilinear, 2);
        const DatasetHandle file = openByContent(name, GDAL_OF_RASTER);
        for (GDALRasterBand* band : file->GetBands())
            for (int i = 0; i < 2; ++i) {
                GDALRasterBand& level = *band->GetOverview(i);
                std::vector<double> values(static_cast<size_t>(level.GetXSize()) *
                                           static_cast<size_t>(level.GetYSize()));
                ASSERT_EQ(level.RasterIO(GF_Read, 0, 0, level.GetXSize(), level.GetYSize(), values.data(),
                                         level.GetXSize(), level.GetYSize(), GDT_Float64, 0, 0, nullptr),
                          CE_None);
                EXPECT_GT(std::ranges::max(values), 0);
                found[order].insert(found[order].end(), values.begin(), values.end());
            }
    }
    EXPECT_EQ(found["INTERLEAVE=PIXEL"], found["INTERLEAVE=BAND"]);
}

// With so many bands, GDAL would read or decompress each block again for each band. The uncompressed ones are too many to
// be read at once.
TEST_F(RasterSourceTest, ReadsManyBandsTogether) {
    struct Case {
        std::vector<const char*> options;
        GDALDataType type;
        int bands;
    };
    for (const Case& c : {Case{{"INTERLEAVE=PIXEL", "COMPRESS=LZW", "BLOCKXSIZE=32", "BLOCKYSIZE=16"}, GDT_UInt16, 140},
                          Case{{"INTERLEAVE=BAND", "COMPRESS=LZW", "BLOCKXSIZE=32", "BLOCKYSIZE=16"}, GDT_UInt16, 140},
                          Case{{"INTERLEAVE=PIXEL", "BLOCKXSIZE=64", "BLOCKYSIZE=64"}, GDT_Float64, 600},
                          Case{{"INTERLEAVE=PIXEL", "BLOCKXSIZE=128", "BLOCKYSIZE=64"}, GDT_UInt16, 30}}) {
        SCOPED_TRACE(c.options[0] + std::string(", ") + c.options[1]);
        const std::string name = path(std::to_string(c.bands) + (c.options[0] + 11) + ".tif");
        std::vector<const char*> options = c.options;
        options.push_back("TILED=YES");
        makeFile(name, "GTiff", c.type, c.bands, options);
        std::vector<OwnedPlane> owned;
        std::vector<Plane> planes;
        for (int band = 3; band <= c.bands; ++band)
            planes.push_back(owned.emplace_back(43, 37, c.type == GDT_UInt16 ? PT_U16 : PT_F64).plane());
        RasterSource::open(name)->read(3, {47, 33, 43, 37}, planes);  // up to the last column and row
        int wrong = 0;
        for (int band = 3; band <= c.bands; ++band)
            for (int y = 0; y < 37; ++y)
                for (int x = 0; x < 43; ++x)
                    wrong += valueOf(planes[static_cast<size_t>(band - 3)], x, y) != valueAt(band, 47 + x, 33 + y);
        EXPECT_EQ(wrong, 0);
    }
}

// The cache holds fewer blocks than the bands need, as with large files.
TEST_F(RasterSourceTest, UnpacksBlocksOnceForAllBandsAtAnySize) {
    constexpr int bands = 60;
    makeFile(path("a.tif"), "GTiff", GDT_UInt16, bands, {"INTERLEAVE=PIXEL", "COMPRESS=LZW", "BLOCKYSIZE=10"});
    const auto source = RasterSource::open(path("a.tif"));
    const auto size = static_cast<int64_t>(std::filesystem::file_size(path("a.tif")));
    const CellArea area{0, 0, width, height};
    const GIntBig room = GDALGetCacheMax64();
    for (const Resampling how : {Resampling::nearest, Resampling::bilinear, Resampling::cubic, Resampling::majority}) {
        SCOPED_TRACE(static_cast<int>(how));
        const OwnedPlanes together(width / 3, height / 2, bands, PT_U16);
        GDALSetCacheMax64(1 << 14);
        const int64_t before = bytesRead();
        source->read(1, area, together, how);
        EXPECT_LT(bytesRead() - before, 3 * size);
        GDALSetCacheMax64(room);
        const OwnedPlane alone(width / 3, height / 2, PT_U16);
        for (const int band : {1, 31, bands}) {
            source->read(band, area, alone.plane(), how);
            EXPECT_EQ(std::memcmp(together[static_cast<size_t>(band - 1)].pixels, alone.plane().pixels,
                                  2 * alone.plane().size()),
                      0);
        }
    }
}

// Threads share what they unpack, and drop the rest. A single reader needs the blocks of the other bands next.
TEST_F(RasterSourceTest, KeepsUnpackedBandsOnceOtherThreadsAreDone) {
    makeFile(path("a.tif"), "GTiff", GDT_Byte, 2, {"INTERLEAVE=PIXEL", "COMPRESS=LZW", "BLOCKYSIZE=10"});
    const auto source = RasterSource::open(path("a.tif"));
    source->use([&](GDALDataset&) { source->use([](GDALDataset&) {}); });  // as two threads would
    const OwnedPlane row(width, 1, PT_U8);
    for (int y = 0; y < 10; ++y)
        for (const int band : {1, 2}) source->read(band, {0, static_cast<double>(y), width, 1}, row.plane());
    source->use([](GDALDataset& dataset) {
        GDALRasterBlock* const block = dataset.GetRasterBand(2)->TryGetLockedBlockRef(0, 0);
        ASSERT_TRUE(block);
        block->DropLock();
    });
}

TEST_F(RasterSourceTest, ThreadsUnpackASingleStripOnce) {
    constexpr int side = 2400, part = 600;
    std::vector<uint8_t> pixels(side * side);
    for (std::minstd_rand random; uint8_t & pixel : pixels) pixel = static_cast<uint8_t>(random());
    const char* const options[] = {"COMPRESS=LZW", "BLOCKYSIZE=2400", nullptr};
    setUpGdal();
    ASSERT_EQ(DatasetHandle(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
                                path("a.tif").c_str(), side, side, 1, GDT_Byte, const_cast<char**>(options)))
                  ->GetRasterBand(1)
                  ->RasterIO(GF_Write, 0, 0, side, side, pixels.data(), side, side, GDT_Byte, 0, 0, nullptr),
              CE_None);
    const auto source = RasterSource::open(path("a.tif"));
    ASSERT_TRUE(source->info()->isInOneStrip);
    const int64_t before = bytesRead();
    std::vector<std::jthread> threads;
    for (int column = 0; column < side; column += part)
        threads.emplace_back([&, column] {
            const OwnedPlane read(part, part, PT_U8);
            for (int row = 0; row < side; row += part) {
                source->read(1, {static_cast<double>(column), static_cast<double>(row), part, part}, read.plane());
                EXPECT_EQ(valueOf(read.plane(), 7, 9), pixels[static_cast<size_t>((row + 9) * side + column + 7)]);
            }
        });
    threads.clear();
    const auto size = static_cast<int64_t>(std::filesystem::file_size(path("a.tif")));
    EXPECT_LT(bytesRead() - before, 2 * size);

    source->use([&](GDALDataset& dataset) {
        DatasetHandle(GetGDALDriverManager()->GetDriverByName("PNG")->CreateCopy(path("a.png").c_str(), &dataset, FALSE,
                                                                                 nullptr, nullptr, nullptr));
    });
    const auto other = RasterSource::open(path("a.png"));
    const int64_t beforeOther = bytesRead();
    const OwnedPlane read(part, 1, PT_U8);
    for (const int row : {0, 2300, 2000, 1700, 1400, 1100, 800, 500, 200}) {
        other->read(1, {0, static_cast<double>(row), part, 1}, read.plane());
        EXPECT_EQ(valueOf(read.plane(), 7, 0), pixels[static_cast<size_t>(row * side + 7)]);
    }
    EXPECT_LT(bytesRead() - beforeOther, 2 * size) << "rows on the way to others are kept";
}

// The raster says that its bands lie together, as the file below it does.
TEST_F(RasterSourceTest, ReadsBandsOfSeveralTypesOfVirtualRasters) {
    makeFile(path("a.tif"), "GTiff", GDT_Byte, 2);
    std::ofstream text(path("b.vrt"));
    text << "<VRTDataset rasterXSize=\"90\" rasterYSize=\"70\"><Metadata domain=\"IMAGE_STRUCTURE\">"
            "<MDI key=\"INTERLEAVE\">PIXEL</MDI></Metadata>";
    for (const char* band : {"dataType=\"Byte\" band=\"1\"", "dataType=\"Float64\" band=\"2\""})
        text << "<VRTRasterBand blockXSize=\"32\" blockYSize=\"32\" " << band
             << "><SimpleSource><SourceFilename relativeToVRT=\"1\">a.tif</SourceFilename><SourceBand>2</SourceBand>"
                "</SimpleSource></VRTRasterBand>";
    text << "</VRTDataset>";
    text.close();
    const OwnedPlane bytes(40, 30, PT_U8), doubles(40, 30, PT_F64);
    RasterSource::open(path("b.vrt"))->read(1, {20, 10, 40, 30}, std::array{bytes.plane(), doubles.plane()});
    for (const OwnedPlane* read : {&bytes, &doubles}) EXPECT_EQ(valueOf(read->plane(), 39, 29), valueAt(2, 59, 39));
}

// Cells of several sizes and positions. Nearest neighbour follows a formula, and interpolation keeps a linear ramp.
TEST_F(RasterSourceTest, ReadsAtAnySize) {
    for (const bool pyramids : {false, true}) {
        const std::string name = path(pyramids ? "with.tif" : "without.tif");
        makeFile(name, "GTiff", GDT_Float32, 1, {}, [](GDALDataset& dataset) {
            std::vector<float> ramp;
            for (int i = 0; i < width * height; ++i) ramp.push_back(static_cast<float>(i % width + 1000 * (i / width)));
            ASSERT_EQ(dataset.GetRasterBand(1)->RasterIO(GF_Write, 0, 0, width, height, ramp.data(), width, height,
                                                         GDT_Float32, 0, 0, nullptr),
                      CE_None);
        });
        const auto source = RasterSource::open(name);
        if (pyramids) source->buildPyramids(Resampling::bilinear, 1);
        EXPECT_EQ(source->info()->bands[0].pyramids.size(), pyramids ? 1u : 0u);

        for (const double cell : {0.25, 0.5, 1.0, 1.5, 2.0, 3.0})
            for (const double shift : {0.0, 0.3, 0.75}) {
                const OwnedPlane read(12, 12, PT_F32);
                const CellArea area{20 + shift, 10 + shift, 12 * cell, 12 * cell};
                for (const Resampling how : {Resampling::nearest, Resampling::bilinear, Resampling::cubic}) {
                    if (pyramids && how == Resampling::nearest && cell > 1.5) continue;  // reads from a pyramid level
                    source->read(1, area, read.plane(), how);
                    double worst = 0;
                    for (int i = 0; i < 144; ++i) {
                        const double x = area.column + (i % 12 + 0.5) * cell, y = area.row + (i / 12 + 0.5) * cell;
                        const double expected = how == Resampling::nearest
                                                    ? std::floor(x + 1e-9) + 1000 * std::floor(y + 1e-9)
                                                    : x - 0.5 + 1000 * (y - 0.5);
                        worst = std::max(worst, std::abs(expected - valueOf(read.plane(), i % 12, i / 12)));
                    }
                    EXPECT_TRUE(read.plane().mask.allValid());
                    EXPECT_LT(worst, how == Resampling::nearest ? 1e-9 : 0.02)
                        << "cells of " << cell << " from " << shift << ", method " << static_cast<int>(how)
                        << (pyramids ? ", pyramids" : "");
                }
            }
    }
}

TEST_F(RasterSourceTest, KeepsHolesWhenItMixesPixels) {
    makeFile(path("holes.tif"), "GTiff", GDT_Int16, 1, {}, [](GDALDataset& dataset) {
        std::vector<int16_t> values(width * height, 100);
        for (int i = 0; i < width * height; ++i)
            if (i % width >= 10 && i % width < 20) values[static_cast<size_t>(i)] = -9999;
        ASSERT_EQ(dataset.GetRasterBand(1)->RasterIO(GF_Write, 0, 0, width, height, values.data(), width, height,
                                                     GDT_Int16, 0, 0, nullptr),
                  CE_None);
        dataset.GetRasterBand(1)->SetNoDataValue(-9999);
    });
    const auto source = RasterSource::open(path("holes.tif"));
    for (const double cell : {0.5, 2.0})
        for (const Resampling how :
             {Resampling::nearest, Resampling::bilinear, Resampling::cubic, Resampling::majority}) {
            const auto count = static_cast<int32_t>(40 / cell);
            const OwnedPlane read(count, 4, PT_S16);
            source->read(1, {0, 0, 40, 4 * cell}, read.plane(), how);
            for (int x = 0; x < count; ++x) {
                const double centre = (x + 0.5) * cell;
                const bool hole = centre >= 10 && centre < 20;
                EXPECT_EQ(read.plane().mask.isValid(static_cast<size_t>(x)), !hole) << x;
                if (!hole) {
                    EXPECT_EQ(valueOf(read.plane(), x, 0), 100) << x << " method " << static_cast<int>(how);
                }
            }
        }
}

// Scripts write GDAL's default geotransform into files. It means that there is no georeference, except in degrees,
// where a raster may begin at 0.
TEST_F(RasterSourceTest, KnowsNumbersThatTellNoPlace) {
    const auto placeOf = [&](const char* name, int code, bool hasPoints) {
        makeFile(path(name), "GTiff", GDT_Byte, 1, {}, [&](GDALDataset& dataset) {
            double untold[] = {0, 1, 0, 0, 0, 1};
            dataset.SetGeoTransform(untold);
            OGRSpatialReference reference;
            if (code) {
                reference.importFromEPSG(code);
                dataset.SetSpatialRef(&reference);
            }
        });
        if (hasPoints)
            std::ofstream(path(name) + ".aux.xml") << "<PAMDataset><GCPList Projection=\"EPSG:32633\"><GCP Id=\"\" "
                                                      "Pixel=\"0\" Line=\"0\" X=\"5\" Y=\"5\"/>"
                                                      "</GCPList></PAMDataset>";
        const auto info = RasterSource::open(path(name))->info();
        return std::tuple(info->transform.has_value(), info->reference.code(), info->groundPoints.size());
    };
    EXPECT_EQ(placeOf("scan.tif", 0, false), std::tuple(false, 0, 0u));
    EXPECT_EQ(placeOf("points.tif", 0, true), std::tuple(false, 32633, 1u));
    EXPECT_EQ(placeOf("degrees.tif", 4326, false), std::tuple(true, 4326, 0u));
}

TEST_F(RasterSourceTest, TellsWhatTheFileTells) {
    makeFile(path("map.tif"), "GTiff", GDT_Byte, 1, {}, [](GDALDataset& dataset) {
        double transform[6] = {500000, 30, 0, 4600000, 0, -20};
        dataset.SetGeoTransform(transform);
        OGRSpatialReference reference;
        reference.importFromEPSG(32633);
        dataset.SetSpatialRef(&reference);
        GDALColorTable colors;
        const GDALColorEntry red{255, 0, 0, 255};
        colors.SetColorEntry(1, &red);
        dataset.GetRasterBand(1)->SetColorTable(&colors);
        dataset.SetMetadataItem("TIFFTAG_SOFTWARE", "test");
        dataset.SetMetadataItem("EXIF_FocalLength", "(5)", "EXIF");  // as GDAL shows what cameras write into TIFF files
    });
    const auto source = RasterSource::open(path("map.tif"));
    const auto info = source->info();
    EXPECT_EQ(info->format, "TIFF");
    EXPECT_EQ(info->reference.code(), 32633);
    EXPECT_EQ(info->grid(), (GridGeometry{500000, 4600000, 30, 20, width, height}));
    EXPECT_EQ(info->bands[0].name, "Band_1");
    EXPECT_FALSE(info->bands[0].statistics);
    EXPECT_EQ(source->colors(1)[1], (ColorEntry{255, 0, 0, 255}));
    EXPECT_EQ(source->metadata()["TIFFTAG_SOFTWARE"], "test");
    EXPECT_EQ(source->metadata()["EXIF_FocalLength"], "(5)");
    EXPECT_EQ(descriptionsOf(*source)[0].items["EXIF_FocalLength"], "(5)") << "copies get it, too";

    source->setNoData(1, 8);
    source->setStatistics(1, {1, 99, 40, 5});
    source->setHistogram(1, {-0.5, 2.5, {3, 4, 5}});
    const auto again = RasterSource::open(path("map.tif"));
    EXPECT_EQ(again->info()->bands[0].statistics, (StoredStatistics{1, 99, 40, 5}));
    EXPECT_EQ(again->histogram(1)->counts, (std::vector<uint64_t>{3, 4, 5}));
    EXPECT_EQ(again->info()->bands[0].noData, 8);
    EXPECT_EQ(info->bands[0].noData, std::nullopt);  // this object isn't updated

    // Statistics and a histogram that are set together are stored both, or neither is.
    const StoredStatistics newer{2, 98, 41, 6};
    source->setStatistics(1, newer, BandHistogram{-0.5, 1.5, {6, 7}});
    EXPECT_EQ(source->info()->bands[0].statistics, newer);
    EXPECT_EQ(source->histogram(1)->counts, (std::vector<uint64_t>{6, 7}));
    EXPECT_THROW(source->setStatistics(1, {1, 2, 3, 4}, BandHistogram{}), Failure);
    EXPECT_EQ(source->info()->bands[0].statistics, newer);
}

// GDAL opens HDF files for changes, but says that they are only open for reading.
TEST_F(RasterSourceTest, StatisticsOfHdfFilesGoWithTheNoDataValue) {
    makeFile(path("a.hdf"), "HDF4Image", GDT_Byte, 1);
    const auto source = RasterSource::open(path("a.hdf"));
    source->setStatistics(1, {1, 99, 40, 5});
    source->setNoData(1, std::nullopt);
    EXPECT_FALSE(source->info()->bands[0].statistics);
}

// A program replaces an image, but leaves its companion, whose statistics describe the old pixels.
TEST_F(RasterSourceTest, BelievesNoStatisticsOfEarlierFiles) {
    makeFile(path("map.tif"), "GTiff", GDT_Byte, 1);
    const StoredStatistics old{1, 99, 40, 5}, fresh{7, 95, 50, 9};
    RasterSource::open(path("map.tif"))->setStatistics(1, old, BandHistogram{-0.5, 2.5, {3, 4, 5}});
    std::filesystem::rename(path("map.tif.aux.xml"), path("old"));  // GDAL would delete it
    makeFile(path("map.tif"), "GTiff", GDT_Byte, 1);
    std::filesystem::rename(path("old"), path("map.tif.aux.xml"));
    std::filesystem::last_write_time(path("map.tif"),  // the clock of another computer is fast
                                     std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
    const auto source = RasterSource::open(path("map.tif"));
    EXPECT_FALSE(source->info()->bands[0].statistics);
    EXPECT_FALSE(source->histogram(1));
    source->setMetadata("Season", "spring");  // makes the companion younger than the raster
    EXPECT_FALSE(source->info()->bands[0].statistics);
    source->setStatistics(1, fresh);
    EXPECT_EQ(source->info()->bands[0].statistics, fresh);
}

TEST_F(RasterSourceTest, MixesNoClassesInPyramids) {
    makeFile(path("a.tif"), "GTiff", GDT_Byte, 1);
    const auto source = RasterSource::open(path("a.tif"));
    source->setClassNames(1, {"none", "forest"});
    source->buildPyramids(Resampling::bilinear, 1);
    const OwnedPlane read(45, 35, PT_U8);
    source->read(1, {0, 0, 90, 70}, read.plane());
    EXPECT_EQ(valueOf(read.plane(), 10, 10), valueAt(1, 20, 20));
}

// GDAL crashed if there was a NoData value, and the pyramids of a mask weren't read.
TEST_F(RasterSourceTest, BuildsSmallPyramidsOfHighRasters) {
    for (const std::optional<double> noData : {std::optional<double>(), std::optional(7.0)}) {
        const NewRaster shape{.columns = 2, .rows = 5, .noData = noData, .options = {"COMPRESS=DEFLATE"}};
        const auto source = RasterWriter(path("a.tif"), formatNamed("TIFF"), shape, true).finish();
        source->buildPyramids(Resampling::nearest, 2);
        EXPECT_EQ(source->info()->bands[0].pyramids.size(), 1u);
    }
}

// The pixels are in another file with a relative path.
TEST_F(RasterSourceTest, DescribesVirtualRastersInTheirPlace) {
    makeFile(path("a.tif"), "GTiff", GDT_Byte, 1);
    std::ofstream(path("b.vrt"))
        << "<VRTDataset rasterXSize=\"90\" rasterYSize=\"70\"><VRTRasterBand dataType=\"Byte\" "
           "band=\"1\"><SimpleSource>"
           "<SourceFilename relativeToVRT=\"1\">a.tif</SourceFilename><SourceBand>1</SourceBand>"
           "</SimpleSource></VRTRasterBand></VRTDataset>";
    const auto source = RasterSource::open(path("b.vrt"));
    source->setStatistics(1, {1, 2, 3, 4});
    source->buildPyramids(Resampling::nearest, 1);
    EXPECT_EQ(source->info()->bands[0].statistics, (StoredStatistics{1, 2, 3, 4}));
    ASSERT_EQ(source->info()->bands[0].pyramids.size(), 1u);
    const OwnedPlane read(45, 35, PT_U8);
    source->read(1, {0, 0, 90, 70}, read.plane());
    EXPECT_EQ(valueOf(read.plane(), 10, 10), valueAt(1, 20, 20));
    EXPECT_EQ(listing(), (std::set<std::string>{"a.tif", "b.vrt", "b.vrt.ovr"}));
    std::filesystem::create_directory(path("elsewhere"));
    EXPECT_THROW(copyRasterFiles(path("b.vrt"), path("elsewhere/b.vrt")), Failure);
}

// The file contains the name of its pixels, and wouldn't find them after a rename.
TEST_F(RasterSourceTest, VirtualRastersStayWithTheirOwnPixels) {
    std::ofstream(path("a.pixels")) << std::string(90 * 70, 'x');
    std::ofstream(path("a.vrt"))
        << "<VRTDataset rasterXSize=\"90\" rasterYSize=\"70\"><VRTRasterBand dataType=\"Byte\" band=\"1\" "
           "subClass=\"VRTRawRasterBand\"><SourceFilename relativeToVRT=\"1\">a.pixels</SourceFilename>"
           "</VRTRasterBand></VRTDataset>";
    const auto before = listing();
    EXPECT_THROW(moveRasterFiles(path("a.vrt"), path("b.vrt")), Failure);
    EXPECT_EQ(listing(), before);
    std::filesystem::create_directory(path("elsewhere"));
    EXPECT_THROW(copyRasterFiles(path("a.vrt"), path("elsewhere/b.vrt")), Failure);
    copyRasterFiles(path("a.vrt"), path("elsewhere/a.vrt"));
    EXPECT_EQ(RasterSource::open(path("elsewhere/a.vrt"))->info()->columns, 90);
}

// GDAL's ILWIS driver doesn't tell which file has the pixels.
TEST_F(RasterSourceTest, RastersStayWithThePixelsOfTheirName) {
    makeFile(path("a.mpr"), "ILWIS", GDT_Byte, 1);
    const auto before = listing();
    EXPECT_THROW(moveRasterFiles(path("a.mpr"), path("b.mpr")), Failure);
    EXPECT_EQ(listing(), before);
    std::filesystem::create_directory(path("elsewhere"));
    EXPECT_THROW(copyRasterFiles(path("a.mpr"), path("elsewhere/a.mpr")), Failure);
}

// The raster "dem" has no extension, and so the stem of dem.tif.
TEST_F(RasterSourceTest, LeavesTheCompanionsOfOthersWithItsStem) {
    makeFile(path("dem.tif"), "GTiff", GDT_Byte, 1);
    for (const char* name : {"dem.prj", "dem.xml"}) std::ofstream(path(name)) << "of dem.tif";
    const auto before = listing();
    for (const bool isMoved : {false, true}) {
        saveRaster(*RasterSource::open(path("dem.tif")), path(isMoved ? "other" : "dem"), formatNamed("ENVI"));
        if (isMoved) moveRasterFiles(path("other"), path("dem"));
        removeRasterFiles(path("dem"));
        EXPECT_EQ(listing(), before);
    }
}

// Whether to go on may be asked of a window that draws the same raster before it answers.
TEST_F(RasterSourceTest, CanBeDrawnByWhomAReadAsks) {
    makeFile(path("a.tif"), "GTiff", GDT_UInt16, 2, {"INTERLEAVE=PIXEL", "COMPRESS=LZW"});
    const auto source = RasterSource::open(path("a.tif"));
    source->write(1, 0, 0, OwnedPlane(1, 1, PT_U16).plane());
    std::vector<std::future<void>> drawings;
    bool isDrawn = true;
    const StillWanted asking([&] {
        if (!isDrawn) return;
        const auto draw = [&] { source->read(1, {0, 0, 9, 9}, OwnedPlane(9, 9, PT_U16).plane()); };
        isDrawn = drawings.emplace_back(std::async(std::launch::async, draw)).wait_for(std::chrono::seconds(5)) ==
                  std::future_status::ready;
    });
    source->read(1, {0, 0, width, height}, OwnedPlanes(width / 2, height / 2, 2, PT_U16), Resampling::bilinear);
    EXPECT_TRUE(isDrawn);
}

TEST_F(RasterSourceTest, ServesManyThreadsAndOneWriter) {
    makeFile(path("shared.tif"), "GTiff", GDT_UInt16, 1,
             {"TILED=YES", "BLOCKXSIZE=16", "BLOCKYSIZE=16", "COMPRESS=LZW"});
    const auto source = RasterSource::open(path("shared.tif"));
    std::atomic<int> wrong = 0;
    std::atomic<bool> done = false;
    std::array<std::atomic<int>, 8> reads{};
    std::vector<std::thread> threads;
    for (int t = 0; t < 8; ++t)
        threads.emplace_back([&, t] {
            for (int turn = 0; !done; ++turn, ++reads[static_cast<size_t>(t)]) {
                const int x = (t * 31 + turn * 7) % 70, y = (t * 17 + turn * 11) % 50;
                const OwnedPlane read(20, 20, PT_U16);
                source->read(1, {static_cast<double>(x), static_cast<double>(y), 20, 20}, read.plane());
                wrong += valueOf(read.plane(), 19, 19) != valueAt(1, x + 19, y + 19);
            }
        });
    const OwnedPlane same(1, 1, PT_U16);  // written while others read, both before and after the flush
    same.plane().mask.setAll();
    *static_cast<uint16_t*>(same.plane().pixels) = static_cast<uint16_t>(valueAt(1, 0, 0));
    for (int i = 0; i < 20; ++i) {
        source->write(1, 0, 0, same.plane());
        for (std::atomic<int>& count : reads)  // readers don't wait for the flush
            for (const int before = count; count == before;) std::this_thread::yield();
        source->flush();
    }
    done = true;
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(wrong, 0);

    *static_cast<uint16_t*>(same.plane().pixels) = 4321;
    source->write(1, 5, 6, same.plane());
    const OwnedPlane read(1, 1, PT_U16);
    source->read(1, {5, 6, 1, 1}, read.plane());
    EXPECT_EQ(valueOf(read.plane(), 0, 0), 4321);
    source->flush();
    RasterSource::open(path("shared.tif"))->read(1, {5, 6, 1, 1}, read.plane());
    EXPECT_EQ(valueOf(read.plane(), 0, 0), 4321);
}

// GDAL has one lock for all netCDF files. Reads took it before that of the source, and changes after it: both waited for ever.
TEST_F(RasterSourceTest, ServesReadersWhileNetcdfFilesChange) {
    makeFile(path("shared.nc"), "netCDF", GDT_Float32, 1);
    const auto source = RasterSource::open(path("shared.nc"));
    std::atomic<int> last = 0, older = 0;
    std::atomic<bool> done = false;
    const auto look = [&] {
        const OwnedPlane read(1, 1, PT_F32);
        while (!done) {
            const int least = last;
            source->read(1, {0, 0, 1, 1}, read.plane());
            older += valueOf(read.plane(), 0, 0) < least;
        }
    };
    std::array<std::thread, 3> readers;
    for (std::thread& reader : readers) reader = std::thread(look);
    const OwnedPlane cell(1, 1, PT_F32);
    cell.plane().mask.setAll();
    for (int value = 100; value < 140; ++value) {
        *static_cast<float*>(cell.plane().pixels) = static_cast<float>(value);
        source->write(1, 0, 0, cell.plane());
        last = value;
        source->setStatistics(1, {.minimum = 0, .maximum = 200});
    }
    done = true;
    for (std::thread& reader : readers) reader.join();
    EXPECT_EQ(older, 0);
}

// The copy held the source's lock while it told its progress, and hosts look at the source then.
TEST_F(RasterSourceTest, ShowsNewPixelsWhileItIsCopied) {
    makeFile(path("edited.tif"), "GTiff", GDT_Byte, 1);
    const auto source = RasterSource::open(path("edited.tif"));
    const OwnedPlane cell(1, 1, PT_U8), read(1, 1, PT_U8);
    cell.plane().mask.setAll();
    *static_cast<uint8_t*>(cell.plane().pixels) = 200;
    source->write(1, 5, 6, cell.plane());
    CopyOptions options;
    options.progress = [&](double) { return source->read(1, {5, 6, 1, 1}, read.plane()), true; };
    saveRaster(*source, path("copy.mrf"), formatNamed("MRF"), options);
    EXPECT_EQ(valueOf(read.plane(), 0, 0), 200);
}

// After a flush, reads use other datasets than the writer's. None of them may return old pixels.
TEST_F(RasterSourceTest, ShowsNewPixelsWhileItFlushes) {
    makeFile(path("counter.tif"), "GTiff", GDT_UInt16, 1, {"COMPRESS=DEFLATE"});
    const auto source = RasterSource::open(path("counter.tif"));
    std::atomic<int> written = 0, older = 0;
    std::atomic<bool> done = false;
    const auto look = [&] {
        const OwnedPlane read(1, 1, PT_U16);
        while (!done) {
            const int least = written;
            source->read(1, {0, 0, 1, 1}, read.plane());
            older += valueOf(read.plane(), 0, 0) < least;
        }
    };
    std::array<std::thread, 3> readers;  // the readers also share decompressed tiles
    for (std::thread& reader : readers) reader = std::thread(look);
    const OwnedPlane all(width, height, PT_U16);
    all.plane().mask.setAll();
    for (int value = 1; value <= 300; ++value) {
        std::fill_n(static_cast<uint16_t*>(all.plane().pixels), width * height, static_cast<uint16_t>(value));
        source->write(1, 0, 0, all.plane());
        written = value;
        source->flush();
    }
    done = true;
    for (std::thread& reader : readers) reader.join();
    EXPECT_EQ(older, 0);
}

// The HDF5 library can't open a file for changes while it is open for reading. Because of the .hdr file, GDAL would
// then take it for raw pixels.
TEST_F(RasterSourceTest, ChangesNoFileByAnotherDriver) {
    makeFile(path("sea.nc"), "netCDF", GDT_Int16, 1, {"FORMAT=NC4"});
    files::write(path("sea.hdr"), "NROWS 70\nNCOLS 90\nNBANDS 1\nNBITS 16\nPIXELTYPE SIGNEDINT\nBYTEORDER I\n");
    const OwnedPlane pixels(width, height, PT_S16), found(width, height, PT_S16);
    pixels.plane().mask.setAll();
    fillPlane(pixels.plane(), 7);
    const auto source = RasterSource::open(path("sea.nc"));
    source->read(1, {0, 0, width, height}, found.plane());
    {
        const DatasetHandle other = openByContent(path("sea.nc"), GDAL_OF_RASTER);
        EXPECT_THROW(source->write(1, 0, 0, pixels.plane()), Failure);
    }
    source->read(1, {0, 0, width, height}, found.plane());
    EXPECT_EQ(valueOf(found.plane(), 5, 5), valueAt(1, 5, 5));
    source->write(1, 0, 0, pixels.plane());
    source->flush();
    source->read(1, {0, 0, width, height}, found.plane());
    EXPECT_EQ(valueOf(found.plane(), 5, 5), 7);
}

// A source must not read a file with other cells that has replaced its own.
TEST_F(RasterSourceTest, ReadsNoOtherFileThatTakesItsPlace) {
    makeFile(path("a.tif"), "GTiff", GDT_Byte, 1);
    makeFile(path("b.tif"), "GTiff", GDT_Int16, 1);
    const auto source = RasterSource::open(path("a.tif"));
    const OwnedPlane pixel(1, 1, PT_U8);
    source->read(1, {0, 0, 1, 1}, pixel.plane());
    source->use([&](GDALDataset&) {
        std::filesystem::rename(path("b.tif"), path("a.tif"));
        std::jthread([&] { EXPECT_THROW(source->read(1, {0, 0, 1, 1}, pixel.plane()), Failure); }).join();
    });
}

// The clock of the file system advances in steps, so two changes may have the same time.
TEST_F(RasterSourceTest, NoticesChangesOfOneTime) {
    makeFile(path("a.tif"), "GTiff", GDT_Byte, 1);
    const auto source = RasterSource::open(path("a.tif"));
    const auto time = std::filesystem::file_time_type::clock::now() + std::chrono::milliseconds(300);
    const auto valueAfterFilling = [&](int value) {
        DatasetHandle(GDALDataset::Open(path("a.tif").c_str(), GDAL_OF_UPDATE))->GetRasterBand(1)->Fill(value);
        std::filesystem::last_write_time(path("a.tif"), time);
        std::this_thread::sleep_for(std::chrono::milliseconds(value == 1 ? 20 : 400));
        const OwnedPlane pixel(1, 1, PT_U8);
        source->read(1, {0, 0, 1, 1}, pixel.plane());
        return valueOf(pixel.plane(), 0, 0);
    };
    EXPECT_EQ(valueAfterFilling(1), 1);
    EXPECT_EQ(valueAfterFilling(2), 2);
}

// GDAL writes pyramids in place, and returns zeros for blocks that aren't written yet.
TEST_F(RasterSourceTest, WaitsForPyramidsThatOthersBuild) {
    makeFile(path("a.tif"), "GTiff", GDT_Byte, 1);
    const auto zoomed = [](const RasterSource& source) {
        const OwnedPlane pixel(1, 1, PT_U8);
        source.read(1, {20, 20, 2, 2}, pixel.plane());
        return valueOf(pixel.plane(), 0, 0);
    };
    auto source = RasterSource::open(path("a.tif"));
    const double own = zoomed(*source);
    int levels[] = {2};
    ASSERT_EQ(DatasetHandle(GDALDataset::Open(path("a.tif").c_str(), GDAL_OF_RASTER))
                  ->BuildOverviews("NONE", 1, levels, 0, nullptr, nullptr, nullptr),
              CE_None);
    source->use([&](GDALDataset&) {  // while this one is in use, other threads get new datasets
        std::jthread([&] { EXPECT_EQ(zoomed(*source), own); }).join();
    });
    source.reset();
    source = RasterSource::open(path("a.tif"));
    EXPECT_EQ(zoomed(*source), own);
    EXPECT_TRUE(source->info()->bands[0].pyramids.empty());
    DatasetHandle(GDALDataset::Open(path("a.tif.ovr").c_str(), GDAL_OF_UPDATE))->GetRasterBand(1)->Fill(200);
    for (int turn = 0; turn < 100 && zoomed(*source) != 200; ++turn)
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(zoomed(*source), 200);
}

// If GDAL's threads fail to decompress a block, it stays in the cache as if it were valid.
TEST_F(RasterSourceTest, TellsOfDamagedBlocksEachTime) {
    constexpr int32_t columns = 1100, rows = 1000;
    NewRaster shape{.columns = columns, .rows = rows, .hasHoles = false};
    shape.options = {"TILED=YES", "COMPRESS=DEFLATE"};
    RasterWriter writer(path("a.tif"), formatNamed("TIFF"), shape);
    const OwnedPlane all(columns, rows, PT_U8);
    all.plane().mask.setAll();
    fillPlane(all.plane(), 3);
    writer.write(0, 0, std::array{all.plane()});
    writer.finish();
    const auto place = [&](const char* item) {
        const DatasetHandle file = openByContent(path("a.tif"), GDAL_OF_RASTER);
        return std::stoul(file->GetRasterBand(1)->GetMetadataItem(item, "TIFF"));
    };
    std::string bytes = files::read(path("a.tif"));
    const size_t size = place("BLOCK_SIZE_2_2");
    files::write(path("a.tif"), bytes.replace(place("BLOCK_OFFSET_2_2"), size, size, 'U'));
    const auto source = RasterSource::open(path("a.tif"));
    for (int i = 0; i < 4; ++i)
        EXPECT_THROW(source->read(1, {300, 300, 600, 600}, OwnedPlane(600, 600, PT_U8).plane()), Failure);
    for (int i = 0; i < 4; ++i)
        EXPECT_THROW(source->read(1, {500, 500, 90, 90}, OwnedPlane(90, 90, PT_U8).plane()), Failure);
}

TEST_F(RasterSourceTest, ContinuesFilesThatWereCut) {
    makeFile(path("whole.tif"), "GTiff", GDT_Byte, 1);
    const OwnedPlane whole(width, height, PT_U8), found(width, height, PT_U8);
    RasterSource::open(path("whole.tif"))->read(1, {0, 0, width, height}, whole.plane());
    NewRaster shape{.columns = width, .rows = height, .hasHoles = false};
    shape.options = {"TILED=YES", "BLOCKXSIZE=64", "BLOCKYSIZE=64", "SPARSE_OK=TRUE"};
    RasterWriter writer(path("cut.tif"), formatNamed("TIFF"), shape);
    const OwnedPlane corner(10, 10, PT_U8);
    corner.plane().mask.setAll();
    fillPlane(corner.plane(), 9);
    writer.write(70, 0, std::array{corner.plane()});
    writer.finish();
    std::filesystem::resize_file(path("cut.tif"), std::filesystem::file_size(path("cut.tif")) - 3000);
    const auto source = RasterSource::open(path("cut.tif"));
    source->write(1, 0, 0, whole.plane());
    source->flush();
    source->read(1, {0, 0, width, height}, found.plane());
    for (int i = 0; i < width * height; ++i)
        ASSERT_EQ(valueOf(found.plane(), i % width, i / width), valueAt(1, i % width, i / width)) << i;
}

// Lost pixels never become valid zeros. The file only grows by the pixels that are written, even if its directory is
// damaged.
TEST_F(RasterSourceTest, ShowsWhatWasLostAsHoles) {
    struct Case {
        std::vector<const char*> options;  // in addition to those for tiles
        int bands = 1;
        std::function<void(GDALDataset&)> more = {};
        bool canTell = true;
    };
    const auto makeMask = [](GDALDataset& dataset) {
        const ThreadOption place("GDAL_TIFF_INTERNAL_MASK", "YES");
        dataset.CreateMaskBand(GMF_PER_DATASET);
        dataset.GetRasterBand(1)->GetMaskBand()->Fill(255);
        dataset.GetRasterBand(1)->GetMaskBand()->FlushCache(false);  // writes the mask before the pixels
    };
    const auto setNoData = [](GDALDataset& dataset) { dataset.GetRasterBand(1)->SetNoDataValue(255); };
    const std::string file = path("lost.tif");
    for (Case c : {Case{{}},
                   {{}, 1, setNoData},
                   {{}, 1, makeMask},
                   {{"COMPRESS=DEFLATE"}},
                   {{"BIGTIFF=YES"}},
                   {{"ENDIANNESS=BIG"}},
                   {{"INTERLEAVE=PIXEL"}, 3},
                   {{"INTERLEAVE=BAND"}, 3, setNoData},
                   {{"INTERLEAVE=BAND"}, 3, {}, false}})
        for (const std::string damage : {"cut", "beyond the end", "without a size"}) {
            SCOPED_TRACE(std::string(c.options.empty() ? "plain, " : c.options[0] + std::string(", ")) + damage);
            std::filesystem::remove(file);
            auto options = c.options;
            options.insert(options.end(), {"TILED=YES", "BLOCKXSIZE=64", "BLOCKYSIZE=64"});
            makeFile(file, "GTiff", GDT_Byte, c.bands, options, {}, c.more);  // the directory stays before the pixels
            const auto numberOf = [&](const char* block) {
                const DatasetHandle dataset = openByContent(file, GDAL_OF_RASTER);
                return std::stoull(dataset->GetRasterBand(c.bands)->GetMetadataItem(block, "TIFF"));
            };
            std::string bytes = files::read(file);
            const auto asBytes = [&](uint64_t number, int width) {
                std::string text;
                for (int i = 0; i < width; ++i)
                    text += static_cast<char>(number >> 8 * (bytes[0] == 'M' ? width - 1 - i : i));
                return text;
            };
            const uint64_t offset = numberOf("BLOCK_OFFSET_1_1");  // the last of four blocks
            if (damage == "cut") {
                bytes.resize(offset + 5);
            } else if (damage == "beyond the end") {
                const size_t place = bytes.find(asBytes(offset, 4));
                ASSERT_NE(place, std::string::npos);
                bytes.replace(place, 4, "zzzz");
            } else {
                std::string sizes;
                for (const char* block : {"BLOCK_SIZE_0_0", "BLOCK_SIZE_1_0", "BLOCK_SIZE_0_1", "BLOCK_SIZE_1_1"})
                    sizes += asBytes(numberOf(block), 2);
                const size_t place = bytes.find(sizes);
                ASSERT_NE(place, std::string::npos);
                const bool areApart = !c.options.empty() && c.options[0] == std::string("INTERLEAVE=BAND");
                bytes.replace(place + 6 + (areApart ? 8 * static_cast<size_t>(c.bands - 1) : 0), 2, 2, '\0');
            }
            files::write(file, bytes);

            const auto source = RasterSource::open(file);
            EXPECT_THROW(source->checkIsWhole(), Failure);
            const OwnedPlane one(1, 1, PT_U8), found(width, height, PT_U8);
            one.plane().mask.setAll();
            fillPlane(one.plane(), 200);
            if (!c.canTell) {
                EXPECT_THROW(source->write(c.bands, 64, 64, one.plane()), Failure);
                EXPECT_EQ(files::read(file), bytes);
                continue;
            }
            source->write(c.bands, 64, 64, one.plane());
            source->flush();
            source->checkIsWhole();
            EXPECT_LT(std::filesystem::file_size(file), bytes.size() + 100'000);
            source->read(c.bands, {0, 0, width, height}, found.plane());
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x) {
                    const bool isWritten = x == 64 && y == 64, isLost = x >= 64 && y >= 64 && !isWritten;
                    ASSERT_EQ(found.plane().mask.isValid(static_cast<size_t>(y * width + x)), !isLost) << x << " " << y;
                    if (isLost) continue;
                    ASSERT_EQ(valueOf(found.plane(), x, y), isWritten ? 200 : valueAt(c.bands, x, y)) << x << " " << y;
                }
        }
}

// New pixels must not be written where the truncated mask continues.
TEST_F(RasterSourceTest, ContinuesMasksThatWereCut) {
    std::mt19937 random(1);
    makeFile(path("a.tif"), "GTiff", GDT_Byte, 1, {"TILED=YES", "BLOCKXSIZE=64", "BLOCKYSIZE=64", "COMPRESS=DEFLATE"},
             [&](GDALDataset& dataset) {
                 dataset.FlushCache(false);
                 const ThreadOption place("GDAL_TIFF_INTERNAL_MASK", "YES");
                 dataset.CreateMaskBand(GMF_PER_DATASET);
                 std::vector<uint8_t> mask(width * height);
                 for (uint8_t& pixel : mask) pixel = random() % 2 ? 255 : 0;
                 ASSERT_EQ(dataset.GetRasterBand(1)->GetMaskBand()->RasterIO(GF_Write, 0, 0, width, height, mask.data(),
                                                                             width, height, GDT_Byte, 0, 0, nullptr),
                           CE_None);
             });
    std::filesystem::resize_file(path("a.tif"), std::filesystem::file_size(path("a.tif")) - 90);
    const OwnedPlane written(width, height, PT_U8), found(width, height, PT_U8);
    written.plane().mask.setAll();
    const auto pixels = [](const OwnedPlane& plane) {
        return std::span(static_cast<uint8_t*>(plane.plane().pixels), size_t{width} * height);
    };
    for (uint8_t& pixel : pixels(written)) pixel = static_cast<uint8_t>(random());
    const auto source = RasterSource::open(path("a.tif"));
    source->write(1, 0, 0, written.plane());
    source->flush();
    source->read(1, {0, 0, width, height}, found.plane());
    EXPECT_TRUE(found.plane().mask.allValid());
    EXPECT_TRUE(std::ranges::equal(pixels(found), pixels(written)));
}

TEST_F(RasterSourceTest, KeepsMasksThatWereMadeAfterPyramids) {
    for (const bool changesPixels : {true, false}) {
        const std::string file = path(changesPixels ? "changed.tif" : "freed.tif");
        makeFile(file, "GTiff", GDT_Byte, 1, {}, [](GDALDataset& dataset) {
            const int factors[] = {2, 4};  // with the second level, GDAL would lose the mask
            dataset.BuildOverviews("NEAREST", 2, factors, 0, nullptr, nullptr, nullptr);
        });
        {
            const ThreadOption place("GDAL_TIFF_INTERNAL_MASK", "YES");
            const DatasetHandle dataset = openByContent(file, GDAL_OF_RASTER | GDAL_OF_UPDATE);
            dataset->CreateMaskBand(GMF_PER_DATASET);  // marks all pixels as invalid
        }
        const auto source = RasterSource::open(file);
        ASSERT_EQ(source->info()->bands[0].pyramids.size(), 2u);
        const OwnedPlane one(1, 1, PT_U8), found(2, 1, PT_U8);
        one.plane().mask.setAll();
        if (changesPixels) {
            source->write(1, 0, 0, one.plane());
            source->flush();
        } else source->dropPyramids();
        source->read(1, {0, 0, 2, 1}, found.plane());
        EXPECT_EQ(found.plane().mask.isValid(0), changesPixels);
        EXPECT_FALSE(found.plane().mask.isValid(1));
        EXPECT_TRUE(source->info()->bands[0].pyramids.empty());
    }
}

TEST_F(RasterSourceTest, ChangesCloudOptimisedFiles) {
    makeFile(path("a.tif"), "GTiff", GDT_Byte, 1);
    const auto source = saveRaster(*RasterSource::open(path("a.tif")), path("cog.tif"), formatNamed("COG"));
    const OwnedPlane pixel(1, 1, PT_U8), found(1, 1, PT_U8);
    fillPlane(pixel.plane(), 77);
    pixel.plane().mask.setAll();
    source->write(1, 5, 5, pixel.plane());
    source->flush();
    source->read(1, {5, 5, 1, 1}, found.plane());
    EXPECT_EQ(valueOf(found.plane(), 0, 0), 77);
}

// GDAL would write the first band of an RST file over the other two.
TEST_F(RasterSourceTest, ChangesSomeBandsOfRowsThatHoldAll) {
    const OwnedPlane written(8, 2, PT_U8);
    fillPlane(written.plane(), 200);
    written.plane().mask.setAll();
    const std::vector<Plane> three(3, written.plane());
    for (const auto& [first, count] : {std::pair(1, 1), {1, 2}, {2, 1}, {1, 3}}) {
        makeFile(path("a.rst"), "RST", GDT_Byte, 3);
        const auto source = RasterSource::open(path("a.rst"));
        source->write(first, 5, 3, std::span(three).first(static_cast<size_t>(count)));
        source->read(1, {0, 0, 1, height}, OwnedPlane(1, height, PT_U8).plane());
        while (GDALFlushCacheBlock()) {}  // a full cache writes what was used last, the first band, after the others
        source->flush();
        const OwnedPlanes found(width, height, source->info()->bands);
        source->read(1, {0, 0, width, height}, found);
        int wrong = 0;
        for (int band = 1; band <= 3; ++band)
            for (int i = 0; i < width * height; ++i) {
                const int x = i % width, y = i / width;
                const bool isNew = band >= first && band < first + count && x >= 5 && x < 13 && y >= 3 && y < 5;
                wrong += valueOf(found[static_cast<size_t>(band - 1)], x, y) != (isNew ? 200 : valueAt(band, x, y));
            }
        EXPECT_EQ(wrong, 0) << count << " from band " << first;
    }
}

TEST_F(RasterSourceTest, RefusesChangesThatWouldEndTheProcess) {
    constexpr size_t pixels = 62, rows = 8;
    std::string file("BM\x7e\0\0\0\0\0\0\0\x3e\0\0\0\x28\0\0\0\x08\0\0\0\x08\0\0\0\x01\0\x01\0", 30);
    file.resize(pixels + 4 * rows);
    std::ofstream(path("a.bmp"), std::ios::binary) << file;
    const OwnedPlane written(8, 2, PT_U8);
    written.plane().mask.setAll();
    {
        const DatasetHandle bitmap = openRasterFile(path("a.bmp"));
        GetGDALDriverManager()
            ->GetDriverByName("PCRaster")
            ->CreateCopy(path("a.map").c_str(), bitmap.get(), FALSE, nullptr, nullptr, nullptr)
            ->Release();
    }
    for (const auto& [name, packing, columns, rowCount] :
         {std::tuple("a.tif", "COMPRESS=LZW", 8, 5000), {"plain.tif", "COMPRESS=NONE", 9000, 20}}) {
        const char* const inOneStrip[] = {packing, "BLOCKYSIZE=5000", nullptr};
        DatasetHandle(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
            path(name).c_str(), columns, rowCount, 1, GDT_Byte, const_cast<char**>(inOneStrip)));
    }
    std::ofstream(path("a.grd")) << "DSAA\n8 2\n0 7\n0 1\n0 9\n1 2 3 4 5 6 7 8\n1 2 3 4 5 6 7 8\n";
    for (const auto& [name, why] : {std::pair("a.bmp", "share a byte"),
                                    {"a.map", "are bytes"},
                                    {"a.tif", "packed together"},
                                    {"a.grd", "written as a whole"}}) {
        const auto source = RasterSource::open(path(name));
        try {
            source->write(1, 0, 0, written.plane());
            source->flush();
            ADD_FAILURE() << name;
        } catch (const Failure& failure) {
            EXPECT_NE(failure.text().find(why), std::string::npos) << failure.text();
        }
    }
    const auto plain = RasterSource::open(path("plain.tif"));  // its rows are separate blocks, too
    EXPECT_EQ(plain->info()->bands[0].blockHeight, 1);
    plain->write(1, 0, 0, written.plane());
    EXPECT_NO_THROW(plain->flush());
}

// The first image of a .ovr file is marked as a pyramid level. It may still be used as a raster.
TEST_F(RasterSourceTest, KeepsAFirstImageThatIsMarkedAsPyramids) {
    makeFile(path("a.tif"), "GTiff", GDT_Byte, 1);
    RasterSource::open(path("a.tif"))->buildPyramids(Resampling::nearest, 2);
    std::filesystem::rename(path("a.tif.ovr"), path("half.tif"));
    const auto source = RasterSource::open(path("half.tif"));
    const OwnedPlane before(2, 1, PT_U8), after(2, 1, PT_U8);
    source->read(1, {0, 0, 2, 1}, before.plane());
    source->write(1, 0, 0, before.plane());
    source->flush();
    RasterSource::open(path("half.tif"))->read(1, {0, 0, 2, 1}, after.plane());
    EXPECT_EQ(valueOf(after.plane(), 1, 0), valueOf(before.plane(), 1, 0));
    EXPECT_TRUE(source->info()->bands[0].pyramids.empty());
}

// A few files have both a band of opacity and a mask.
TEST_F(RasterSourceTest, OpacityMakesNoHolesValid) {
    makeFile(path("a.tif"), "GTiff", GDT_Byte, 4, {"PHOTOMETRIC=RGB", "ALPHA=YES"}, [](GDALDataset& dataset) {
        const ThreadOption isInside("GDAL_TIFF_INTERNAL_MASK", "YES");
        ASSERT_EQ(dataset.CreateMaskBand(GMF_PER_DATASET), CE_None);
        ASSERT_EQ(dataset.GetRasterBand(1)->GetMaskBand()->Fill(0), CE_None);
    });
    const auto source = RasterSource::open(path("a.tif"));
    const OwnedPlanes pixels(3, 2, 4, PT_U8);
    source->read(1, {0, 0, 3, 2}, pixels);
    EXPECT_FALSE(pixels[0].mask.anyValid());
    source->write(1, 0, 0, pixels);
    source->flush();
    source->read(1, {0, 0, 3, 2}, pixels);
    EXPECT_FALSE(pixels[0].mask.anyValid());
}

// The mask is added to a file that has got pixels since it was opened.
TEST_F(RasterSourceTest, TakesItsFirstHoleLate) {
    for (const char* packing : {"COMPRESS=NONE", "COMPRESS=LZW", "NBITS=4"}) {
        makeFile(path("a.tif"), "GTiff", GDT_Byte, 1, {packing}, [&](GDALDataset& dataset) {
            dataset.GetRasterBand(1)->SetDescription("red");
            if (packing == std::string("NBITS=4"))
                dataset.GetRasterBand(1)->SetNoDataValue(255);  // no pixel can have it
        });
        const auto source = RasterSource::open(path("a.tif"));
        const OwnedPlane row(width, 1, PT_U8);
        clearPlane(row.plane());
        row.plane().mask.setAll();
        source->write(1, 0, 0, {&row.plane(), 1});
        source->flush();
        source->write(1, 0, 0, {&row.plane(), 1});  // packed blocks stay where they are in the file
        row.plane().mask.clear(0);
        source->write(1, 0, 1, {&row.plane(), 1});
        source->flush();
        const OwnedPlane all(width, height, PT_U8);
        source->read(1, {0, 0, width, height}, all.plane());
        EXPECT_EQ(all.plane().mask.countValid(), all.plane().size() - 1) << packing;
        EXPECT_FALSE(all.plane().mask.isValid(width)) << packing;
        EXPECT_FALSE(fileExists(path("a.tif.aux.xml"))) << packing;
        std::filesystem::remove(path("a.tif"));
    }
}

// GDAL ignores the lowest float where a header rounds it. The mask that it would then need leaves out all older holes.
TEST_F(RasterSourceTest, AddsHolesToThoseOfARoundedValue) {
    makeFile(path("a.dat"), "ENVI", GDT_Float32, 1, {}, [](GDALDataset& dataset) {
        float hole = std::numeric_limits<float>::lowest();
        EXPECT_EQ(dataset.GetRasterBand(1)->RasterIO(GF_Write, 0, 0, 1, 1, &hole, 1, 1, GDT_Float32, 0, 0, nullptr),
                  CE_None);
    });
    std::ofstream(path("a.hdr"), std::ios::app) << "data ignore value = -3.4028235e+38\n";
    const auto source = RasterSource::open(path("a.dat"));
    const OwnedPlane one(1, 1, PT_F32), all(width, height, PT_F32);
    one.plane().mask.clearAll();
    source->write(1, 5, 5, one.plane());
    source->flush();
    source->read(1, {0, 0, width, height}, all.plane());
    EXPECT_EQ(all.plane().mask.countValid(), all.plane().size() - 2);
}

// With the cells, GDAL writes the header of a BIL file again, and rounds the value. No cell of other programs would have it.
TEST_F(RasterSourceTest, ChangedBilFilesKeepTheirExactNoDataValue) {
    makeFile(path("a.bil"), "EHdr", GDT_Float32, 1);
    std::ofstream(path("a.hdr"), std::ios::app) << "NODATA -3.4028234663852886e+38\n";
    const auto source = RasterSource::open(path("a.bil"));
    const OwnedPlane one(1, 1, PT_F32);
    one.plane().mask.clearAll();
    source->write(1, 5, 5, one.plane());
    source->flush();
    const GDALDatasetUniquePtr other(GDALDataset::Open(path("a.bil").c_str()));
    EXPECT_EQ(other->GetRasterBand(1)->GetNoDataValue(), std::numeric_limits<float>::lowest());
}

// Some drivers store what they are told in a file of its own, even if the raster is only open for reading.
TEST_F(RasterSourceTest, FilesOfOtherProgramsKeepWhatTheyAreTold) {
    replaceFile(path("a.asc"), "ncols 2\nnrows 1\nxllcorner 0\nyllcorner 0\ncellsize 10\n1 2\n");
    makeFile(path("b.bil"), "EHdr", GDT_Byte, 1);
    makeFile(path("c.sdat"), "SAGA", GDT_Byte, 1);
    const auto utm32 = SpatialReference::fromCode(25832);
    replaceFile(path("a.qml"), "the colours of another program");
    for (const char* name : {"a.asc", "b.bil", "c.sdat"}) {
        SCOPED_TRACE(name);
        const auto expectTold = [&](const SpatialReference& reference) {
            RasterSource::open(path(name))->setReference(reference);
            EXPECT_EQ(RasterSource::open(path(name))->info()->reference.code(), reference.code());
            EXPECT_EQ(ownReferenceOf(*openRasterFile(path(name))).code(), reference.code()) << "for other programs";
        };
        expectTold(utm32);
        expectTold({});
        expectTold(SpatialReference::fromCode(25833));
    }
    replaceFile(path("a.shp"), "");
    EXPECT_THROW(RasterSource::open(path("a.asc"))->setReference({}), Failure) << "shapes have this reference, too";
    replaceFile(path("a.prj"), "[Project]");
    RasterSource::open(path("a.asc"))->setReference({});
    EXPECT_EQ(readFile(path("a.prj")), "[Project]") << "another program's";

    makeFile(path("d.mpr"), "ILWIS", GDT_Byte, 1);
    const std::array<double, 6> place{500000, 10, 0, 5500000, 0, -10};
    RasterSource::open(path("d.mpr"))->setTransform(place);
    EXPECT_EQ(RasterSource::open(path("d.mpr"))->info()->transform, place);
    replaceFile(path("other.mpr"), "[Map]\nGeoRef=d.grf\n");
    EXPECT_THROW(RasterSource::open(path("d.mpr"))->setTransform({0, 10, 0, 0, 0, -10}), Failure) << "both would move";

    makeFile(path("e.rst"), "RST", GDT_Byte, 1);
    Colors colors(256);
    for (size_t i = 0; i < colors.size(); ++i) colors[i].red = static_cast<uint8_t>(i);
    RasterSource::open(path("e.rst"))->setColors(1, colors);
    EXPECT_EQ(RasterSource::open(path("e.rst"))->colors(1), colors);
}

TEST_F(RasterSourceTest, EndsPyramidsAtOneCell) {
    makeFile(path("a.tif"), "GTiff", GDT_Byte, 1);
    const auto source = RasterSource::open(path("a.tif"));
    source->buildPyramids(Resampling::nearest, 1000);
    const auto levels = source->info()->bands[0].pyramids;
    ASSERT_EQ(levels.size(), 7u);
    EXPECT_EQ(levels.back(), std::pair(1, 1));
    DatasetHandle(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path("strip.tif").c_str(), 1100, 3, 1,
                                                                           GDT_Byte, nullptr));
    const auto strip = RasterSource::open(path("strip.tif"));
    strip->buildPyramids();
    EXPECT_EQ(strip->info()->bands[0].pyramids, (std::vector{std::pair(550, 2), {275, 1}}));
}

// The thumbnail of a photo isn't a pyramid level if it has another aspect ratio.
TEST_F(RasterSourceTest, TakesNoPreviewForAPyramid) {
    const DatasetHandle photo(
        GetGDALDriverManager()->GetDriverByName("MEM")->Create("", 900, 700, 1, GDT_Byte, nullptr));
    for (const char* height : {"35", "60"}) {
        const std::string name = path(std::string("preview") + height + ".jpg");
        CPLStringList options;
        options.SetNameValue("EXIF_THUMBNAIL", "YES");
        options.SetNameValue("THUMBNAIL_WIDTH", "45");
        options.SetNameValue("THUMBNAIL_HEIGHT", height);
        DatasetHandle(GetGDALDriverManager()->GetDriverByName("JPEG")->CreateCopy(name.c_str(), photo.get(), FALSE,
                                                                                  options.List(), nullptr, nullptr));
        EXPECT_EQ(RasterSource::open(name)->info()->bands[0].pyramids.size(), height[0] == '3' ? 3u : 2u);
    }
}

// GDAL's cubic interpolation spreads not-a-number.
TEST_F(RasterSourceTest, SpreadsNoHolesInPyramids) {
    makeFile(path("a.tif"), "GTiff", GDT_Float32, 1, {}, [](GDALDataset& dataset) {
        GDALRasterBand& band = *dataset.GetRasterBand(1);
        band.SetNoDataValue(NAN);
        float hole = NAN;
        for (int row = 0; row < height; row += 8)
            for (int column = 0; column < width; column += 8)
                ASSERT_EQ(band.RasterIO(GF_Write, column, row, 1, 1, &hole, 1, 1, GDT_Float32, 0, 0, nullptr), CE_None);
    });
    const auto source = RasterSource::open(path("a.tif"));
    source->buildPyramids(Resampling::cubic, 1);
    const OwnedPlane level(width / 2, height / 2, PT_F32);
    source->read(1, {0, 0, width, height}, level.plane());
    EXPECT_TRUE(level.plane().mask.allValid());
}

// GDAL 3.6 makes pyramids in floats, in which the lowest double is infinite.
TEST_F(RasterSourceTest, KnowsTheLowestDoubleInPyramids) {
    makeFile(path("a.tif"), "GTiff", GDT_Float64, 1, {}, [](GDALDataset& dataset) {
        GDALRasterBand& band = *dataset.GetRasterBand(1);
        std::vector<double> holes(size_t{40} * height, std::numeric_limits<double>::lowest());
        band.SetNoDataValue(holes[0]);
        ASSERT_EQ(band.RasterIO(GF_Write, 50, 0, 40, height, holes.data(), 40, height, GDT_Float64, 0, 0, nullptr),
                  CE_None);
    });
    const auto source = RasterSource::open(path("a.tif"));
    for (const Resampling how : {Resampling::nearest, Resampling::bilinear}) {
        source->buildPyramids(how, 1);
        const OwnedPlane level(width / 2, 1, PT_F64);
        source->read(1, {0, 0, width, 2}, level.plane());
        EXPECT_EQ(level.plane().mask.countValid(), 25u) << static_cast<int>(how);
    }
}

// The pyramids are built here and by GDAL, with masks inside and outside of the file.
TEST_F(RasterSourceTest, KeepsHolesInPyramids) {
    struct Case {
        const char* name;
        bool isInside, byOthers;
        Resampling how = Resampling::nearest;
        const char* packing = "";
    };
    for (const Case& c : {Case{"inside", true, false}, Case{"beside", false, false}, Case{"others", true, true},
                          Case{"mean", true, false, Resampling::bilinear, "DEFLATE"},
                          Case{"most", true, false, Resampling::majority}}) {
        SCOPED_TRACE(c.name);
        const std::string name = path(std::string(c.name) + ".tif");
        makeFile(name, "GTiff", GDT_Byte, 2, {}, [&](GDALDataset& dataset) {
            const ThreadOption place("GDAL_TIFF_INTERNAL_MASK", c.isInside ? "YES" : "NO");
            dataset.CreateMaskBand(GMF_PER_DATASET);
            std::vector<uint8_t> mask(width * height, 0);  // only a corner of 40 x 32 cells is valid
            for (size_t i = 0; i < mask.size(); ++i) mask[i] = i % width < 40 && i / width < 32 ? 255 : 0;
            ASSERT_EQ(dataset.GetRasterBand(1)->GetMaskBand()->RasterIO(GF_Write, 0, 0, width, height, mask.data(),
                                                                        width, height, GDT_Byte, 0, 0, nullptr),
                      CE_None);
        });
        if (c.byOthers) {
            const GdalErrors errors(name);
            int factors[] = {2, 4, 8};
            const DatasetHandle dataset(GDALDataset::Open(name.c_str()));
            ASSERT_EQ(dataset->BuildOverviews("NEAREST", 3, factors, 0, nullptr, nullptr, nullptr), CE_None);
        }
        const auto source = RasterSource::open(name);
        if (!c.byOthers) source->buildPyramids(c.how, 3, c.packing);
        ASSERT_EQ(source->info()->bands[0].pyramids.size(), 3u);
        for (const int step : {1, 2, 3, 4, 8})
            for (const Resampling how : {Resampling::nearest, Resampling::bilinear}) {
                const int columns = width / step, rows = height / step;
                const OwnedPlane read(columns, rows, PT_U8);
                source->read(2, {0, 0, double(columns * step), double(rows * step)}, read.plane(), how);
                int wrong = 0;
                for (int i = 0; i < columns * rows; ++i) {
                    const int x = i % columns * step, y = i / columns * step;
                    const bool isEdge = std::abs(x - 40) <= step || std::abs(y - 32) <= step;
                    wrong += !isEdge && read.plane().mask.isValid(static_cast<size_t>(i)) != (x < 40 && y < 32);
                }
                EXPECT_EQ(wrong, 0) << "step " << step << ", method " << static_cast<int>(how);
            }
    }
}

// JPEG changes NoData values, which would leave dark specks around NoData areas.
TEST_F(RasterSourceTest, PacksLevelsWithoutLossWhereValuesTellOfHoles) {
    for (const bool hasHoles : {true, false}) {
        const std::string name = path(hasHoles ? "holes.tif" : "whole.tif");
        makeFile(name, "GTiff", GDT_Byte, 1, {"COMPRESS=JPEG"}, [&](GDALDataset& dataset) {
            if (hasHoles) dataset.GetRasterBand(1)->SetNoDataValue(0);
        });
        RasterSource::open(name)->buildPyramids(Resampling::bilinear, 1);
        const DatasetHandle levels(GDALDataset::Open((name + ".ovr").c_str()));
        EXPECT_STREQ(levels->GetMetadataItem("COMPRESSION", "IMAGE_STRUCTURE"), hasHoles ? "DEFLATE" : "JPEG");
    }
}

// Some formats compute pyramid levels themselves, others store them inside. A variable of a file can't have any.
TEST_F(RasterSourceTest, BuildsPyramidsWhateverTheFormat) {
    makeFile(path("a.tif"), "GTiff", GDT_Byte, 1, {"COMPRESS=LZW"}, [](GDALDataset& dataset) {
        double place[] = {0, 1, 0, height, 0, -1};
        dataset.SetGeoTransform(place);
    });
    const DatasetHandle image(GDALDataset::Open(path("a.tif").c_str()));
    for (const auto& [driver, name] :
         {std::pair("JPEG", "a.jpg"), {"JP2OpenJPEG", "a.jp2"}, {"GPKG", "a.gpkg"}, {"PNG", "a.png"}}) {
        const char* smallTiles[] = {"BLOCKSIZE=16", nullptr};
        DatasetHandle(GetGDALDriverManager()->GetDriverByName(driver)->CreateCopy(
            path(name).c_str(), image.get(), 0,
            std::string_view(driver) == "GPKG" ? const_cast<char**>(smallTiles) : nullptr, nullptr, nullptr));
        const auto source = RasterSource::open(path(name));
        source->buildPyramids(Resampling::nearest, 2);
        const OwnedPlane hole(1, 1, PT_U8);
        hole.plane().mask.clear(0);
        EXPECT_THROW(source->write(1, 0, 0, hole.plane()), Failure) << name;
        EXPECT_EQ(source->info()->bands[0].pyramids.size(), 2u) << name;
        source->dropPyramids();
        EXPECT_FALSE(fileExists(path(name) + ".ovr"));
    }
    makeFile(path("two.tif"), "GTiff", GDT_Byte, 2);
    DatasetHandle(GetGDALDriverManager()->GetDriverByName("netCDF")->CreateCopy(
        path("two.nc").c_str(), DatasetHandle(GDALDataset::Open(path("two.tif").c_str())).get(), 0, nullptr, nullptr,
        nullptr));
    const std::set<std::string> before = listing();
    const auto variable = RasterSource::open(rasterNamed(path("two.nc/Band2")));
    EXPECT_THROW(variable->buildPyramids(Resampling::nearest, 1), Failure);
    EXPECT_EQ(listing(), before);
}

TEST_F(RasterSourceTest, RefusesWhatIsNoRaster) {
    makeFile(path("a.tif"), "GTiff", GDT_Byte, 1);
    RasterSource::open(path("a.tif"))->buildPyramids(Resampling::nearest, 1);
    std::ofstream(path("text.tif")) << "no pixels here";
    ASSERT_EQ(mkfifo(path("pipe.tif").c_str(), 0600), 0);  // would wait for a writer
    for (const std::string& name : {path("none.tif"), path("text.tif"), path("pipe.tif"), path("a.tif.ovr"), path(""),
                                    std::string("<VRTDataset/>"), std::string("PG:dbname=x")})
        EXPECT_THROW(RasterSource::open(name), Failure) << name;
    EXPECT_EQ(RasterSource::open("GTIFF_DIR:1:" + path("a.tif"))->info()->columns, width);
    // With a header for raw pixels, GDAL would take any file with its stem for pixels. Some extensions of companions
    // are also used for maps.
    makeFile(path("raw.img"), "ENVI", GDT_Byte, 1);
    makeFile(path("map.rsw"), "RMF", GDT_Byte, 1);
    for (const char* name : {"raw.igw", "raw.til", "raw.mrf", "tiles.TIL"}) std::ofstream(path(name)) << "1\n0\n";
    for (const char* name : {"raw.igw", "raw.til"}) EXPECT_FALSE(isRasterPath(path(name))) << name;
    for (const char* name : {"map.rsw", "tiles.TIL"}) EXPECT_TRUE(isRasterPath(path(name))) << name;
}
