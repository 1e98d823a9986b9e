// A copy has everything that the original has, or isn't made. What the format can't hold is in the companion file.
#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/georeference/file_place.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/open_raster.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/save_raster.h"
#include "platform/raster_store/test_folder.h"

#include <gdal_rat.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <ctime>
#include <filesystem>
#include <thread>
#include <tuple>

using namespace vexa;

namespace {

// The size that make and valuesOf share. The largest sum in a pixel is 49 + 3 * 39 + band, which
// is 167 in band 1, so the remainder of 250 changes nothing in files with few bands, and the
// values fit into a byte.
constexpr int32_t width = 50, height = 40;

// Reads a whole band as real numbers, whatever its type, so that rasters of different types can be
// compared. Holes become -1e9, which no test pixel has. Comparing two results therefore compares
// the places of the holes as well as the values. The raster must have the size above, or the read
// would resample it.
std::vector<double> valuesOf(const RasterSource& source, int32_t band, Resampling how = Resampling::nearest) {
    const OwnedPlane plane(width, height, PT_F64);
    source.read(band, {0, 0, width, height}, plane.plane(), how);
    std::vector<double> values;
    for (size_t i = 0; i < plane.plane().size(); ++i)
        values.push_back(plane.plane().mask.isValid(i) ? static_cast<double*>(plane.plane().pixels)[i] : -1e9);
    return values;
}

}  // namespace

// Sources are made by GDAL alone, without this library's writer, so that a mistake in the writer
// can't hide itself by being in both the source and the copy.
class FaithfulCopyTest : public TestFolder {
protected:
    // Creates a file with GDAL. Its pixels are (column + 3 row + band) % 250.
    std::string make(const std::string& name, GDALDataType type, int bands, std::vector<const char*> options,
                     const std::function<void(GDALDataset&)>& finish = {}) {
        setUpGdal();
        const GdalErrors errors(name);
        // GDAL's lists of options end with a null pointer. The list is a copy of the caller's, so
        // adding to it does no harm.
        options.push_back(nullptr);
        GDALDriver* driver = GetGDALDriverManager()->GetDriverByName("GTiff");
        const DatasetHandle dataset(
            driver->Create(path(name).c_str(), width, height, bands, type, const_cast<char**>(options.data())));
        // Called before the pixels are written, so it can set what belongs in the header, such as
        // a mask, a palette or a NoData value. Pixels that it wrote would be overwritten below.
        if (finish) finish(*dataset);
        for (int band = 1; band <= bands; ++band) {
            std::vector<double> values;
            // Column 7 of row 2 in band 1 gets 7 + 6 + 1 = 14. Columns, rows and bands all change
            // the value, so shifted, flipped or exchanged data are noticed.
            for (int i = 0; i < width * height; ++i) values.push_back((i % width + 3 * (i / width) + band) % 250);
            EXPECT_EQ(dataset->GetRasterBand(band)->RasterIO(GF_Write, 0, 0, width, height, values.data(), width,
                                                             height, GDT_Float64, 0, 0, nullptr),
                      CE_None);
        }
        return path(name);
    }
};

// A format may either keep the place within the tolerance or refuse with a reason. What it must
// not do is to write a copy that lies elsewhere. Each pair of format and place is tried, and both
// outcomes must leave the name free.
TEST_F(FaithfulCopyTest, LandsWhereTheOriginalLies) {
    const std::array<double, 6> places[] = {{500000, 20, 0, 4600000, 0, -20},
                                            {500000, 20, 5, 4600000, 4, -20},  // rotated
                                            {500000, 20, 0, 4600000, 0, 20},   // rows run north
                                            {500000, 20, 0, 4600000, 0, -30},
                                            {500000.013, 0.05, 0, 4600000.017, 0, -0.05}};
    for (const char* format : {"TIFF", "COG", "IMG", "CRF", "ENVI", "BIL", "BSQ", "MRF", "JP2", "PNG", "BMP", "ASC",
                               "RST", "HDF", "NITF", "GIF", "JPEG"}) {
        int kept = 0;
        for (const auto& place : places) {
            SCOPED_TRACE(std::string(format) + " " + std::to_string(kept));
            const auto source = RasterSource::open(make("a.tif", GDT_Byte, 1, {}, [&](GDALDataset& dataset) {
                OGRSpatialReference reference;
                reference.importFromEPSG(32633);
                dataset.SetSpatialRef(&reference);
                dataset.SetGeoTransform(const_cast<double*>(place.data()));
            }));
            const RasterFormat chosen = formatNamed(format);
            const std::string name = path("copy." + chosen.extension);
            try {
                const auto copy = saveRaster(*source, name, chosen);
                const auto told = RasterSource::open(name)->info();
                // Some formats store the corners instead of a transform. Four points are enough to
                // check the place, so either is accepted.
                ASSERT_TRUE(told->transform || told->groundPoints.size() == 4);
                // The tolerance shrinks with the cells: cells of 20 allow 0.01, and cells of 0.05
                // allow 0.001, a fiftieth of a cell.
                for (size_t i = 0; i < 6 && told->transform; ++i)
                    EXPECT_NEAR((*told->transform)[i], place[i], std::min(0.01, 0.02 * place[1]));
                // Each point must lie where the transform of the source puts its column and row.
                // For the rotated place, column 50 and row 40 give x = 500000 + 1000 + 200 and y =
                // 4600000 + 200 - 800.
                for (const GroundPoint& p : told->groundPoints) {
                    EXPECT_NEAR(p.x, place[0] + p.column * place[1] + p.row * place[2], 0.01);
                    EXPECT_NEAR(p.y, place[3] + p.column * place[4] + p.row * place[5], 0.01);
                }
                EXPECT_TRUE(told->reference.sameAs(source->info()->reference));
                // JPEG changes pixels when it compresses them, so only the place is compared
                // there.
                if (std::string(format) != "JPEG") {
                    EXPECT_EQ(valuesOf(*copy, 1), valuesOf(*source, 1));
                }
                removeRasterFiles(name);
                ++kept;
            } catch (const Failure& failure) {
                // A refusal must say what the format can't do; an error from elsewhere doesn't
                // pass for one.
                EXPECT_TRUE(failure.text().find("can't") != std::string::npos) << failure.text();
            }
            // Holds for both outcomes: a copy was removed above, and a refused one must not have
            // left a file.
            EXPECT_FALSE(fileExists(name));
            removeRasterFiles(path("a.tif"));
        }
        // For these two formats, the companion has the exact georeference.
        const bool isRough = std::string(format) == "NITF" || std::string(format) == "HDF";
        // At least one place must succeed, as a format that refuses everything would otherwise
        // pass the loop.
        EXPECT_GE(kept, isRough ? 5 : 1) << format;
    }
}

// The records in the header of a NITF file tell how a sensor saw the image, for example.
TEST_F(FaithfulCopyTest, KeepsTheRecordsOfNitfHeaders) {
    const RasterFormat format = formatNamed("NITF");
    const auto source = saveRaster(*RasterSource::open(make("a.tif", GDT_Byte, 1, {})), path("a.ntf"), format,
                                   {.options = {"TRE=SENSOR=seen from above"}});
    // The item is null if the file has no such record, which becomes an empty text here. The text
    // is copied while the dataset is in use, as the pointer belongs to GDAL.
    const auto recordsIn = [](const RasterSource& file) {
        std::string text;
        file.use([&](GDALDataset& dataset) {
            const char* const found = dataset.GetMetadataItem("SENSOR", "TRE");
            text = found ? found : "";
        });
        return text;
    };
    EXPECT_EQ(recordsIn(*source), "seen from above");
    EXPECT_EQ(recordsIn(*saveRaster(*source, path("b.ntf"), format)), "seen from above");
    // A record about the whole image would be wrong for a cut of 5 by 5 cells, so it must be gone
    // there, while the whole copy above keeps it.
    EXPECT_EQ(recordsIn(*saveRaster(*source, path("c.ntf"), format, {.part = CellWindow{0, 0, 5, 5}})), "");
}

// Some drivers flip rasters without a geotransform.
TEST_F(FaithfulCopyTest, StaysUprightWithoutAPlace) {
    for (const bool hasPoints : {false, true}) {
        const auto source = RasterSource::open(make("a.tif", GDT_Int16, 1, {}, [&](GDALDataset& dataset) {
            // Three points, at the corners of the first row and at the start of the last one,
            // tilted a little. They are given without a transform, which is what the drivers have
            // to cope with.
            if (hasPoints)
                FilePlace{SpatialReference::fromCode(32633),
                          {},
                          {{0, 0, 500000, 5500000}, {width, 0, 500500, 5500010}, {0, height, 500010, 5499600}},
                          {}}
                    .writeTo(dataset);
        }));
        for (const char* format : {"ASC", "netCDF", "RST", "ENVI", "IMG", "NITF", "MRF"}) {
            if (hasPoints && std::string(format) == "NITF") continue;  // this format needs four points
            SCOPED_TRACE(format);
            const std::string name = path("copy." + formatNamed(format).extension);
            EXPECT_EQ(valuesOf(*saveRaster(*source, name, formatNamed(format)), 1), valuesOf(*source, 1)) << hasPoints;
            removeRasterFiles(name);
        }
        removeRasterFiles(path("a.tif"));
    }
}

// Some drivers forget the unit, replace the ellipsoid by a sphere, or write a file that only names an unknown
// reference.
TEST_F(FaithfulCopyTest, NamesTheMapSoThatOthersFindThePlace) {
    const std::pair<const char*, Coord> maps[]{{"EPSG:32633", {500000, 5500000}},
                                               {"EPSG:2263", {1000000, 200000}},
                                               {"EPSG:3857", {1000000, 6000000}},
                                               {"EPSG:4326", {10, 50}},
                                               {"EPSG:4807", {5, 53}},
                                               {"EPSG:2056", {2600000, 1200000}},
                                               {"EPSG:31467", {3500000, 5500000}},
                                               {"EPSG:27700", {400000, 300000}}};
    std::map<std::string, int> kept;
    for (const char* format : {"TIFF", "IMG", "ENVI", "BIL", "BIP", "RST", "PCIDSK", "ERS", "NITF", "GRIB"})
        for (const auto& [map, corner] : maps) {
            SCOPED_TRACE(std::string(format) + " " + map);
            const SpatialReference reference = SpatialReference::fromText(map);
            // Cells of 10 would be far too large in degrees: 50 of them would go around the globe
            // and more.
            const double cell = reference.isGeographic() ? 0.001 : 10;
            const std::array<double, 6> place{corner.x, cell, 0, corner.y, 0, -cell};
            const auto source = RasterSource::open(make("a.tif", GDT_Byte, 1, {}, [&](GDALDataset& dataset) {
                const OGRSpatialReference said = gdalReferenceOf(reference);
                dataset.SetSpatialRef(&said);
                dataset.SetGeoTransform(const_cast<double*>(place.data()));
            }));
            const RasterFormat chosen = formatNamed(format);
            const std::string name = path("copy." + chosen.extension);
            try {
                saveRaster(*source, name, chosen);
            } catch (const Failure& failure) {
                // A refused map isn't counted. The rest of the round is skipped, as there is no
                // copy to look at.
                EXPECT_NE(failure.text(), "");
                continue;
            }
            ++kept[format];
            // Opened with GDAL alone, as other programs do, so that nothing this library adds when
            // it reads can hide a reference that the file lacks.
            const DatasetHandle there(GDALDataset::Open(name.c_str()));
            ASSERT_TRUE(there && there->GetSpatialRef());
            const SpatialReference told = referenceOf(there->GetSpatialRef());
            // Stays on the datum of the reference, and brings units and prime meridian to degrees
            // from Greenwich. EPSG:4807 counts in grads from Paris: its 5 becomes 4.5 degrees, to
            // which the meridian of Paris is added.
            const auto degrees = [&](const SpatialReference& of) {
                Coord p = Projection(of, of.geographic()).apply(corner);
                return Coord{p.x * of.geographic().degreesPerUnit() + of.primeMeridian(),
                             p.y * of.geographic().degreesPerUnit()};
            };
            EXPECT_NEAR(degrees(told).x, degrees(reference).x, 1e-6);
            EXPECT_NEAR(degrees(told).y, degrees(reference).y, 1e-6);
            // Here the datum matters, as both references are brought to the same one. The limit of
            // 5e-5 degrees is about five metres, which leaves room for rounded parameters but not
            // for a missing shift.
            const auto onTheGlobe = [&](const SpatialReference& of) {
                if (of.name() == "NTF (Paris)") return corner;  // PROJ doesn't know GDAL's name for this datum
                return Projection(of, SpatialReference::fromCode(4326)).apply(corner);
            };
            // The copy is judged as this library sees it and as GDAL alone does; both must lead to
            // the same place.
            for (const SpatialReference& seen : {RasterSource::open(name)->info()->reference, told}) {
                EXPECT_NEAR(onTheGlobe(seen).x, onTheGlobe(reference).x, 5e-5) << "the datum is lost";
                EXPECT_NEAR(onTheGlobe(seen).y, onTheGlobe(reference).y, 5e-5) << "the datum is lost";
            }
            removeRasterFiles(name);
            // Only a.tif may remain. Header, projection and companion files of the copy must all
            // be known to removeRasterFiles, or the next format would find them.
            EXPECT_EQ(std::distance(std::filesystem::directory_iterator(path("")), {}), 1) << "something is left of it";
        }
    // Five of the eight maps must work for these formats. The others may refuse more, as long as
    // what they do write is right.
    for (const char* format : {"TIFF", "ENVI", "BIL", "BIP", "RST", "ERS", "NITF"})
        EXPECT_GE(kept[format], 5) << format;
}

// Without them, other programs take heights in feet for metres.
TEST_F(FaithfulCopyTest, TellsTheCodesOfMapAndHeights) {
    const auto source = RasterSource::open(make("a.tif", GDT_Byte, 1, {}, [](GDALDataset& dataset) {
        std::array<double, 6> place{150000, 10, 0, 450000, 0, -10};
        dataset.SetGeoTransform(place.data());
    }));
    // Once for the TIFF file itself and once for a NITF copy. Both get the two references one
    // after the other, so the second must replace the first with all its codes.
    for (const auto& raster : {source, saveRaster(*source, path("b.ntf"), formatNamed("NITF"))})
        for (const auto& [name, map, heights] :
             {std::tuple("EPSG:7415", "28992", "5709"), {"EPSG:8767", "2263", "6360"}}) {
            SCOPED_TRACE(raster->path() + " " + name);
            raster->setReference(SpatialReference::fromText(name));
            // A new dataset is opened while the raster is still in use, so the reference must be
            // in the files by the time that setReference returns.
            const DatasetHandle there(GDALDataset::Open(raster->path().c_str()));
            ASSERT_TRUE(there && there->GetSpatialRef());
            // This comparison also takes null pointers, so a missing code is reported as a failure
            // and doesn't end the program.
            EXPECT_STREQ(there->GetSpatialRef()->GetAuthorityCode("PROJCS"), map);
            EXPECT_STREQ(there->GetSpatialRef()->GetAuthorityCode("VERT_CS"), heights);
        }
}

// IMAGINE files store datum parameters with each reference, which must not make it a different one.
TEST_F(FaithfulCopyTest, OfImagineFilesTakesAnyReference) {
    const auto copy =
        saveRaster(*RasterSource::open(make("a.tif", GDT_Byte, 1, {})), path("b.img"), formatNamed("IMG"));
    const SpatialReference above = SpatialReference::fromCode(25833, SpatialReference::ellipsoidalHeights);
    // The 0 stands for the reference with ellipsoidal heights above, which has the same map code
    // as the first one.
    for (const int code : {25833, 23033, 3035, 31468, 0}) {
        const SpatialReference wanted = code ? SpatialReference::fromCode(code) : above;
        EXPECT_NO_THROW(copy->setReference(wanted)) << code;
        const SpatialReference told = copy->info()->reference;
        EXPECT_EQ(told.name(), wanted.name()) << code;
        // The second time the file already holds this reference, along with its datum parameters.
        // Setting it again must still be accepted.
        EXPECT_NO_THROW(copy->setReference(wanted)) << code;
    }
}

TEST_F(FaithfulCopyTest, TakesHeightsToOtherFormats) {
    const auto source = RasterSource::open(make("a.tif", GDT_Float32, 1, {}, [](GDALDataset& dataset) {
        std::array<double, 6> place{500000, 10, 0, 5300000, 0, -10};
        dataset.SetGeoTransform(place.data());
    }));
    // The last number is the height code expected in the copy. For netCDF with ellipsoidal heights
    // it is 0: the map must be kept even though the heights aren't.
    for (const auto& [format, code, heights, kept] : {std::tuple("IMG", 25833, 7837, 7837),
                                                      {"IMG", 25833, 6360, 6360},
                                                      {"IMG", 32633, 6360, 6360},
                                                      {"netCDF", 25833, 7837, 7837},
                                                      {"netCDF", 25833, SpatialReference::ellipsoidalHeights, 0}}) {
        const SpatialReference map = SpatialReference::fromCode(code);
        source->setReference(map.withVertical(heights));
        const auto copy = saveRaster(*source, path(std::string("b.") + format), formatNamed(format));
        EXPECT_EQ(copy->info()->reference.code(), code) << format << " " << heights;
        EXPECT_EQ(copy->info()->reference.verticalCode(), kept) << format << " " << heights;
        if (std::string_view(format) == "IMG") {  // a netCDF file keeps its first reference
            // A reference without heights must also remove the old heights, and not just exchange
            // the map.
            copy->setReference(map);
            EXPECT_EQ(copy->info()->reference.verticalCode(), 0) << heights;
        }
        // The next round may use the same name and doesn't ask to replace anything.
        removeRasterFiles(copy->path());
    }
}

// For text grids the reference is in a .prj file, which other rasters with the same stem may read.
TEST_F(FaithfulCopyTest, LearnsItsMapLater) {
    const auto source = RasterSource::open(make("a.tif", GDT_Byte, 1, {}));
    const auto copy = saveRaster(*source, path("b.asc"), formatNamed("ASC"));
    // Nothing else has the stem "b" yet, so the .prj file can be written without changing another
    // raster.
    copy->setReference(SpatialReference::fromCode(25832));
    EXPECT_EQ(copy->info()->reference.code(), 25832);
    {
        const DatasetHandle there(GDALDataset::Open(path("b.asc").c_str()));
        ASSERT_TRUE(there->GetSpatialRef());
        EXPECT_EQ(there->GetSpatialRef()->GetUTMZone(), 32);
    }
    // From here on b.asc and b.bil share the stem, and with it the .prj file.
    saveRaster(*copy, path("b.bil"), formatNamed("BIL"));
    // Another reference for b.asc would move b.bil as well, so it must be refused. The check below
    // makes sure that the refusal came before anything was written.
    EXPECT_THROW(copy->setReference(SpatialReference::fromCode(25833)), Failure);
    EXPECT_EQ(RasterSource::open(path("b.bil"))->info()->reference.code(), 25832);
}

// Each band has a hole value of its own, or none. Column 15 of row 0 has 16, 17 and 18 in the
// three bands: a hole in bands 2 and 3 and a valid pixel in band 1. One mask for the whole file
// would lose the 16, and one hole value for the whole file would miss a band or hide valid pixels.
TEST_F(FaithfulCopyTest, KeepsTheHolesOfEachBand) {
    const auto source = RasterSource::open(make("a.tif", GDT_Byte, 3, {}));
    source->setNoData(2, 17);
    source->setNoData(3, 18);
    // Makes sure that the first band really has no hole value, as the test would otherwise prove
    // less than it seems.
    ASSERT_EQ(source->info()->bands[0].noData, std::nullopt);
    // The second type of a format makes the pixels go through a conversion, which must leave the
    // holes where they are.
    for (const auto& [format, type] : {std::pair("TIFF", PT_U8),
                                       {"TIFF", PT_S16},
                                       {"COG", PT_U8},
                                       {"IMG", PT_U8},
                                       {"CRF", PT_U8},
                                       {"ENVI", PT_U8},
                                       {"ENVI", PT_S16},
                                       {"BSQ", PT_U8},
                                       {"MRF", PT_U8},
                                       {"PNG", PT_U8},
                                       {"NITF", PT_U8}}) {
        SCOPED_TRACE(format);
        const std::string name = path("copy." + formatNamed(format).extension);
        try {
            const auto copy = saveRaster(*source, name, formatNamed(format), {.type = type});
            for (int32_t band = 1; band <= 3; ++band) EXPECT_EQ(valuesOf(*copy, band), valuesOf(*source, band)) << band;
            removeRasterFiles(name);
        } catch (const Failure& failure) {
            // Only these two may refuse, and must then say what they can't keep. The other formats
            // have to make the copy.
            EXPECT_TRUE(std::string(format) == "MRF" || std::string(format) == "PNG") << failure.text();
            EXPECT_TRUE(failure.text().find("can't keep") != std::string::npos) << failure.text();
        }
    }
}

// Some programs write a NoData value that the pixel type can't have. It must not mark any pixel.
TEST_F(FaithfulCopyTest, LosesNoPixelsToAValueThatNoneHas) {
    // The value lies below the range of bytes, 0 to 255, and also below that of 16-bit numbers,
    // -32768 to 32767. Cut to fit either range it would become a value that pixels can have.
    const auto tellsOne = [](GDALDataset& dataset) { dataset.GetRasterBand(1)->SetNoDataValue(-99999); };
    const auto bytes = RasterSource::open(make("a.tif", GDT_Byte, 1, {}, tellsOne)),
               numbers = RasterSource::open(make("b.tif", GDT_Int16, 1, {}, tellsOne));
    for (const auto& [source, name] : {std::pair(bytes, "IMG"), {bytes, "PNG"}, {numbers, "ENVI"}, {numbers, "MRF"}}) {
        const RasterFormat format = formatNamed(name);
        EXPECT_EQ(valuesOf(*saveRaster(*source, path("copy." + format.extension), format), 1), valuesOf(*source, 1))
            << name;
    }
}

// The holes come from a mask, and the formats must express them by a NoData value or a mask that
// GDAL alone understands too. The types include signed bytes, for which older drivers need an
// option.
TEST_F(FaithfulCopyTest, KeepsHolesInHeaders) {
    const auto masked = [](GDALDataset& dataset) {
        dataset.CreateMaskBand(GMF_PER_DATASET);
        std::vector<uint8_t> mask(width * height, 255);
        // Cell 7 is the only hole. The value 8 is written there later, and it also stands in
        // column 4 of row 1 and column 1 of row 2. Taking it as the NoData value would hide those
        // two as well.
        mask[7] = 0;
        EXPECT_EQ(dataset.GetRasterBand(1)->GetMaskBand()->RasterIO(GF_Write, 0, 0, width, height, mask.data(), width,
                                                                    height, GDT_Byte, 0, 0, nullptr),
                  CE_None);
    };
    for (const auto& [type, options] : {std::pair(GDT_Float64, std::vector<const char*>()),
                                        {GDT_Float32, {}},
                                        {GDT_Byte, {"PIXELTYPE=SIGNEDBYTE"}}}) {
        const auto source = RasterSource::open(make("a.tif", type, 1, options, masked));
        for (const char* format : {"ERS", "ENVI", "IMG", "netCDF"}) {
            SCOPED_TRACE(std::string(format) + " " + GDALGetDataTypeName(type));
            const std::string name = path("copy." + formatNamed(format).extension);
            EXPECT_EQ(valuesOf(*saveRaster(*source, name, formatNamed(format)), 1), valuesOf(*source, 1));
            {
                const DatasetHandle there(GDALDataset::Open(name.c_str()));
                std::vector<uint8_t> mask(width * height);
                EXPECT_EQ(there->GetRasterBand(1)->GetMaskBand()->RasterIO(GF_Read, 0, 0, width, height, mask.data(),
                                                                           width, height, GDT_Byte, 0, 0, nullptr),
                          CE_None);
                // Exactly one hole, and in the right place. More of them would mean that the
                // chosen NoData value also occurs in valid pixels.
                EXPECT_TRUE(mask[7] == 0 && std::ranges::count(mask, 0) == 1) << "GDAL sees others";
            }
            removeRasterFiles(name);
        }
    }
    // An ERS raster named a.tif.ers would write its pixels to a.tif.
    EXPECT_THROW(saveRaster(*RasterSource::open(path("a.tif")), path("a.tif.ers"), formatNamed("ERS")), Failure);
    // The refusal must come before a.tif is touched, so it is still a TIFF file.
    EXPECT_EQ(RasterSource::open(path("a.tif"))->info()->driver, "GTiff");
}

// Units must be read before the new file replaces the old one.
TEST_F(FaithfulCopyTest, KeepsUnitsOfARasterThatReplacesItself) {
    // One type differs from that of the source and one is the same, so that both ways of copying
    // are covered.
    for (const rstPixelType type : {PT_U8, PT_S16}) {
        const std::string name = make("a.tif", GDT_Int16, 2, {}, [](GDALDataset& dataset) {
            EXPECT_EQ(dataset.GetRasterBand(2)->SetUnitType("m"), CE_None);
        });
        const auto source = RasterSource::open(name);
        // The source is still open under the name that the new file takes.
        const auto saved =
            saveRaster(*source, name, formatNamed("TIFF"), {.type = type, .colors = Colors(), .replace = true});
        EXPECT_EQ(saved->info()->bands[1].unit, "m") << type;
        removeRasterFiles(name);
    }
}

// Without their scale the numbers would be wrong, so otherwise no copy is made.
TEST_F(FaithfulCopyTest, KeepsTheScaleOfNumbers) {
    make("a.tif", GDT_Byte, 1, {});
    // With this scale and offset a pixel of 100 means 60 m. A copy that lost them would still look
    // complete, but its heights would be wrong.
    const Description told{.items = {{"WAVELENGTH", "450"}}, .name = "Height", .unit = "m", .scale = 0.1, .offset = 50};
    // The description of band 1 is the second entry, as the checks below read it back from there;
    // the first one is left empty.
    writeDescriptions({{}, told}, path("a.tif"));
    const auto source = RasterSource::open(path("a.tif"));
    for (const char* format :
         {"TIFF", "COG", "IMG", "CRF", "ENVI", "BIL", "PNG", "JP2", "MRF", "RST", "netCDF", "HDF", "GPKG"})
        for (const rstPixelType type : {PT_U8, PT_F32}) {
            SCOPED_TRACE(std::string(format) + " of type " + std::to_string(type));
            const std::string name = path("copy." + formatNamed(format).extension);
            try {
                const std::vector<Description> kept =
                    descriptionsOf(*saveRaster(*source, name, formatNamed(format), {.type = type, .replace = true}));
                EXPECT_EQ(std::tuple(kept[1].scale, kept[1].offset, kept[1].unit), std::tuple(0.1, 50.0, "m"));
                EXPECT_EQ(kept[1].items.count("WAVELENGTH"), 1u);
            } catch (const Failure& failure) {
                // The text lists the formats that may refuse. For any other one a failure is an
                // error of the test.
                EXPECT_NE(std::string("PNG JP2 HDF GPKG").find(format), std::string::npos) << failure.text();
            }
            // After a refusal there may be no file, and then there is nothing to remove.
            if (fileExists(name)) removeRasterFiles(name);
        }
}

TEST_F(FaithfulCopyTest, TellsStatisticsOfItsOwnPixelsAlone) {
    const auto source = RasterSource::open(make("a.tif", GDT_Byte, 3, {"PHOTOMETRIC=RGB"}));
    // These numbers are made up: band 1 only reaches 167, not 249. Statistics in a copy are thus
    // only a matter of being carried over.
    source->setStatistics({{1, {.minimum = 1, .maximum = 249, .mean = 80, .standardDeviation = 9}, std::nullopt}});
    // LZW gives back the same pixels, so the statistics still hold. JPEG changes the pixels, both
    // as a format and as compression within a TIFF file, so they must be dropped.
    for (const auto& [format, option, keeps] :
         {std::tuple("TIFF", "COMPRESS=LZW", true), {"TIFF", "COMPRESS=JPEG", false}, {"JPEG", "QUALITY=75", false}}) {
        const auto copy =
            saveRaster(*source, path("copy"), formatNamed(format), {.options = {option}, .replace = true});
        EXPECT_EQ(copy->info()->bands[0].statistics.has_value(), keeps) << option;
    }
    // Another image replaces the old one, whose companion file stays.
    const std::string name = path("a.tif");
    // Only the bytes of the image are exchanged. The companion file still tells the statistics of
    // the old one, as the next line makes sure.
    replaceFile(name, readFile(make("other.tif", GDT_Byte, 3, {"PHOTOMETRIC=RGB"})));
    ASSERT_TRUE(fileExists(name + ".aux.xml"));
    // Puts the image clearly after its companion file. Both were written within moments, which a
    // coarse file time might not tell apart.
    std::filesystem::last_write_time(name, std::filesystem::file_time_type::clock::now() + std::chrono::seconds(5));
    for (const char* format : {"TIFF", "PNG", "CRF"})
        EXPECT_FALSE(saveRaster(*RasterSource::open(name), path("copy." + formatNamed(format).extension),
                                formatNamed(format), {.replace = true})
                         ->info()
                         ->bands[0]
                         .statistics)
            << format;
    // Copying the files one by one gives them new times. Outdated statistics must not look valid
    // again because of that.
    copyRasterFiles(name, path("same.tif"));
    EXPECT_FALSE(RasterSource::open(path("same.tif"))->info()->bands[0].statistics);
}

// The test covers copies with and without a change of the pixel type, which are made in different ways.
TEST_F(FaithfulCopyTest, KeepsTheRolesOfBands) {
    for (const int bands : {3, 4, 5})
        for (const GDALDataType type : {GDT_Byte, GDT_UInt16}) {
            SCOPED_TRACE(std::to_string(bands) + " bands of type " + std::to_string(type));
            const auto source =
                RasterSource::open(make("a.tif", type, bands, {"PHOTOMETRIC=RGB"}, [&](GDALDataset& dataset) {
                    // From four bands on, the last one holds the opacity. With five bands, the
                    // fourth has no role.
                    if (bands > 3) dataset.GetRasterBand(bands)->SetColorInterpretation(GCI_AlphaBand);
                }));
            for (const rstPixelType stored : {PT_U16, PT_F32, PT_U8}) {
                saveRaster(*source, path("copy.tif"), formatNamed("TIFF"), {.type = stored, .replace = true});
                const DatasetHandle gdal(GDALDataset::Open(path("copy.tif").c_str()));
                // For five bands the expected roles are red, green, blue, undefined and alpha. The
                // unknown role in the middle must not be filled by the next one, nor the opacity
                // move forward.
                for (int band = 1; band <= bands; ++band)
                    EXPECT_EQ(gdal->GetRasterBand(band)->GetColorInterpretation(), band < 4 ? GCI_RedBand + band - 1
                                                                                   : band == bands ? GCI_AlphaBand
                                                                                                   : GCI_Undefined)
                        << "band " << band << " as type " << stored;
            }
        }
}

TEST_F(FaithfulCopyTest, TellsWhichColumnNamesTheClasses) {
    const auto source = RasterSource::open(make("a.tif", GDT_Byte, 1, {}, [](GDALDataset& dataset) {
        GDALDefaultRasterAttributeTable table;
        table.CreateColumn("Value", GFT_Integer, GFU_MinMax);
        table.CreateColumn("Land", GFT_String, GFU_Name);
        table.SetValue(0, 0, 7);
        table.SetValue(0, 1, "forest");
        EXPECT_EQ(dataset.GetRasterBand(1)->SetDefaultRAT(&table), CE_None);
    }));
    saveRaster(*source, path("a.img"), formatNamed("IMG"))->use([](GDALDataset& copy) {
        // Column 1 is "Land". GDAL returns -1 if no column has this use, which is what a copy that
        // only keeps titles and types would give.
        EXPECT_EQ(copy.GetRasterBand(1)->GetDefaultRAT()->GetColOfUsage(GFU_Name), 1);
    });
}

// The NoData value of 255 is also the value of full opacity. The opacity must therefore not be
// treated like a colour: where there are no data it becomes 0, and its 255 elsewhere isn't a hole.
TEST_F(FaithfulCopyTest, FillsOpacityWithNothingWhereThereIsNoData) {
    RasterWriter writer(
        path("a.tif"), formatNamed("TIFF"),
        {.columns = 4, .rows = 1, .bands = 4, .noData = 255, .hasAlpha = true, .colorRoles = {3, 4, 5, 6}});
    std::vector<OwnedPlane> owned;
    std::vector<Plane> planes;
    for (int i = 0; i < 4; ++i) {
        planes.push_back(owned.emplace_back(4, 1, PT_U8).plane());
        std::fill_n(static_cast<uint8_t*>(planes.back().pixels), 4, uint8_t(i == 3 ? 255 : 9));
        planes.back().mask.setAll();
        // The third cell is a hole in all four bands, though the opacity plane holds 255 there.
        planes.back().mask.clear(2);
    }
    writer.write(0, 0, planes);
    const auto saved = writer.finish();
    const OwnedPlane opacity(4, 1, PT_U8);
    saved->read(4, {0, 0, 4, 1}, opacity.plane());
    const auto* values = static_cast<uint8_t*>(opacity.plane().pixels);
    EXPECT_EQ(std::vector<int>(values, values + 4), (std::vector<int>{255, 255, 0, 255}));
    // The opacity itself has no holes, neither where it is 255 nor in the cell without data.
    EXPECT_TRUE(opacity.plane().mask.allValid());
}

TEST_F(FaithfulCopyTest, CutsWhatFewBitsCannotHold) {
    const auto source = RasterSource::open(make("a.tif", GDT_Byte, 1, {}));
    for (const auto& [type, most] : {std::pair(PT_U1, 1), {PT_U2, 3}, {PT_U4, 15}}) {
        const auto copy = saveRaster(*source, path("copy.tif"), formatNamed("TIFF"), {.type = type, .replace = true});
        std::vector<double> expected = valuesOf(*source, 1);
        // Larger values become the largest one that the bits can hold, and aren't reduced to their
        // last bits: 100 becomes 1, 3 or 15, and not 0, 0 or 4.
        for (double& value : expected) value = std::min<double>(value, most);
        EXPECT_EQ(valuesOf(*copy, 1), expected) << most;
    }
}

TEST_F(FaithfulCopyTest, SeesNoDataBelowZeroInSignedBytes) {
    const auto source =
        RasterSource::open(make("a.tif", GDT_Byte, 1, {"PIXELTYPE=SIGNEDBYTE"},
                                [](GDALDataset& dataset) { dataset.GetRasterBand(1)->SetNoDataValue(-128); }));
    const OwnedPlane column(1, height, PT_S8);
    std::fill_n(static_cast<int8_t*>(column.plane().pixels), height, int8_t{-128});
    // The cells are written as valid ones, so it is their value of -128 alone that makes them
    // holes when they are read.
    column.plane().mask.setAll();
    // Fills column 20 from top to bottom.
    source->write(1, 20, 0, column.plane());
    source->flush();
    for (const Resampling how : {Resampling::nearest, Resampling::bilinear, Resampling::majority}) {
        const OwnedPlane read(10, 8, PT_S8);
        // The window starts half a cell off, so each result lies between two columns and the ways
        // of resampling really differ. Column 20 must still give exactly one hole in the row.
        source->read(1, {15.5, 0, 10, 8}, read.plane(), how);
        int holes = 0;
        for (size_t i = 0; i < 10; ++i) {
            holes += !read.plane().mask.isValid(i);
            if (read.plane().mask.isValid(i)) {
                // The valid cells of this row are 16 or more. If a -128 were mixed into a mean, it
                // would show: with the 20 beside it the mean would be -54.
                EXPECT_GE(static_cast<int8_t*>(read.plane().pixels)[i], 0) << i;
            }
        }
        EXPECT_EQ(holes, 1);
    }
}

// If the format can't hold the palette, the pixels are written without it.
TEST_F(FaithfulCopyTest, WritesPixelsWhoseColoursHaveNoPlace) {
    const auto source = RasterSource::open(make("a.tif", GDT_UInt16, 1, {}, [](GDALDataset& dataset) {
        // The colour belongs to pixel value 1000, which is beyond a palette of 256 entries.
        GDALColorTable colors;
        const GDALColorEntry red{255, 0, 0, 255};
        colors.SetColorEntry(1000, &red);
        dataset.GetRasterBand(1)->SetColorTable(&colors);
    }));
    ASSERT_TRUE(source->info()->bands[0].hasColors);
    for (const char* format : {"PNG", "JP2", "ENVI", "IMG", "BIL", "COG"}) {
        SCOPED_TRACE(format);
        // The name begins with the format, as different formats may have the same extension and
        // nothing is replaced here.
        const auto copy =
            saveRaster(*source, path(format + ("." + formatNamed(format).extension)), formatNamed(format));
        EXPECT_EQ(valuesOf(*copy, 1), valuesOf(*source, 1));
    }
}

// GDAL's own copying would need minutes and gigabytes for this file.
TEST_F(FaithfulCopyTest, NeedsNoTransferFunctionOfRealNumbers) {
    const auto source =
        RasterSource::open(make("a.tif", GDT_Float32, 1,
                                {"SOURCE_PRIMARIES_RED=0.64,0.33,1.0", "SOURCE_PRIMARIES_GREEN=0.3,0.6,1.0",
                                 "SOURCE_PRIMARIES_BLUE=0.15,0.06,1.0", "SOURCE_WHITEPOINT=0.3127,0.329,1.0"}));
    // The band also gets a table, so that the copy has more to carry over than pixels.
    source->setTable(1, {{"Value", std::vector<int64_t>{1}}, {"Count", std::vector<int64_t>{1}}});
    const auto start = std::chrono::steady_clock::now();
    // The time covers the copy and the reading of both files, so the limit below is a generous one
    // for 2000 pixels.
    EXPECT_EQ(valuesOf(*saveRaster(*source, path("b.tif"), formatNamed("TIFF")), 1), valuesOf(*source, 1));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(3));
}

TEST_F(FaithfulCopyTest, RefusesHalfAFile) {
    const auto source = RasterSource::open(make("a.tif", GDT_Byte, 1, {}));
    for (const char* format : {"JPEG", "JP2", "PNG", "TIFF", "IMG"}) {
        SCOPED_TRACE(format);
        const std::string whole = path("whole." + formatNamed(format).extension),
                          half = path("half." + formatNamed(format).extension);
        saveRaster(*source, whole, formatNamed(format));
        const std::string content = readFile(whole);
        replaceFile(half, content.substr(0, content.size() / 2));
        // The failure may come when the file is opened or when it is copied; both are within this
        // check. Either way no copy may be left.
        EXPECT_THROW(saveRaster(*RasterSource::open(half), path("copy.tif"), formatNamed("TIFF")), Failure);
        EXPECT_FALSE(fileExists(path("copy.tif")));
        const OwnedPlane all(width, height, PT_U8);
        // Reading must tell as well, not only saving, as the caller would otherwise take the
        // filled-up rest for pixels.
        EXPECT_THROW(RasterSource::open(half)->read(1, {0, 0, width, height}, all.plane()), Failure);
    }
}

// GDAL only warns of a damage in the middle, and returns wrong pixels from there on. It warns only one of the readers.
TEST_F(FaithfulCopyTest, KnowsADamagedPhotoAfterAnyRead) {
    saveRaster(*RasterSource::open(make("a.tif", GDT_Byte, 1, {})), path("a.jpg"), formatNamed("JPEG"));
    const std::string whole = readFile(path("a.jpg"));
    std::string damaged = whole;
    // Writes an end-of-image marker into the compressed data at three quarters. The decoder stops
    // there, while the file keeps its length and its real end, so a look at the end alone finds
    // nothing wrong.
    damaged.replace(damaged.size() * 3 / 4, 2, "\xFF\xD9");
    const OwnedPlane all(width, height, PT_U8);
    // The two ways to use a photo, reading and saving. Neither is expected to throw, but both must
    // leave the source marked as damaged.
    const std::function<void(const RasterSource&)> uses[] = {[&](const RasterSource& photo) {
                                                                 photo.read(1, {0, 0, width, height}, all.plane());
                                                             },
                                                             [&](const RasterSource& photo) {
                                                                 std::filesystem::remove(path("copy.tif"));
                                                                 saveRaster(photo, path("copy.tif"),
                                                                            formatNamed("TIFF"));
                                                             }};
    for (const auto& use : uses) {
        replaceFile(path("a.jpg"), damaged);
        const auto photo = RasterSource::open(path("a.jpg"));
        // The damage isn't known yet after opening, as no pixels have been decoded.
        EXPECT_FALSE(photo->isDamaged());
        // The second round matters because GDAL may have given its warning in the first.
        // Statistics are stored in between, which must not make the photo look whole again.
        for (int i = 0; i < 2; ++i) {
            use(*photo);
            EXPECT_TRUE(photo->isDamaged());
            photo->setStatistics(1, {.minimum = 0, .maximum = 255});
        }
        // The same name with good bytes: the damage belongs to the opened source and must not
        // stick to the path.
        replaceFile(path("a.jpg"), whole);
        const auto repaired = RasterSource::open(path("a.jpg"));
        use(*repaired);
        EXPECT_FALSE(repaired->isDamaged());
    }
}

// A thumbnail before the pixels has an end marker of its own, and phones append whole videos.
TEST_F(FaithfulCopyTest, KnowsWherePhotosEnd) {
    saveRaster(*RasterSource::open(make("a.tif", GDT_Byte, 1, {})), path("a.jpg"), formatNamed("JPEG"));
    std::string photo = readFile(path("a.jpg"));
    // Puts a segment right after the two bytes that start the file. Its length of 8 includes the
    // length field itself, and its content has an end marker. The text is made with its size of
    // 10, as it would otherwise end at the zero byte.
    photo.insert(2, std::string("\xFF\xE5\x00\x08 \xFF\xD9 --", 10));
    // The sizes lie around 65536, where a search from the end in blocks of that size could miss a
    // marker on the border, and far beyond it.
    for (const size_t more : {0, 1, 65534, 65535, 65536, 200000}) {
        replaceFile(path("b.jpg"), photo + std::string(more, '-'));
        EXPECT_NO_THROW(RasterSource::open(path("b.jpg"))->checkIsWhole()) << more;
    }
    // The cut photo still has the end marker in the segment at its front. Finding some marker
    // isn't enough; it must be the one after the pixels.
    replaceFile(path("b.jpg"), photo.substr(0, photo.size() * 3 / 4));
    EXPECT_THROW(RasterSource::open(path("b.jpg"))->checkIsWhole(), Failure);
}

// Other programs store free space and the time of the last change after the blocks of an IMAGINE file. GDAL writes
// zeros there.
void fillAsOthersDo(const std::string& imagine) {
    std::string content = readFile(imagine);
    // Finds the name with the zero bytes around it. The 1 skips the first of them, and turns the
    // result for "not found" into 0, which is what the next line tests.
    const size_t name = content.find(std::string("\0RasterDMS\0", 11)) + 1;
    if (name == 0) return;  // the pixels are in another file
    uint32_t table[2];      // position and size
    // Both numbers stand right before the name. They are copied as bytes because they may lie at
    // any address.
    std::memcpy(table, &content[name - sizeof table], sizeof table);
    const uint32_t behind[] = {0, 2000, 1'200'000'000, 0};
    // Overwrites the last 16 bytes of the block that the table points to; the size of the file
    // stays the same.
    std::memcpy(&content[table[0] + table[1] - sizeof behind], behind, sizeof behind);
    replaceFile(imagine, content);
}

// The raster of 50 by 40 cells is smaller than one tile. The option must still be obeyed, and the
// tiled source must be read correctly although most of its tile lies outside the raster.
TEST_F(FaithfulCopyTest, TilesAreWantedAndReadWhateverTheSize) {
    const std::string original = make("a.tif", GDT_Byte, 1, {});
    {
        // The block closes both datasets, so that the tiled file is complete before it is opened
        // below.
        const DatasetHandle source = openRasterFile(original);
        const DatasetHandle made(GetGDALDriverManager()->GetDriverByName("PCIDSK")->CreateCopy(
            path("tiled.pix").c_str(), source.get(), FALSE, CPLStringList().AddString("INTERLEAVING=TILED"), nullptr,
            nullptr));
    }
    saveRaster(*RasterSource::open(path("tiled.pix")), path("copy.tif"), formatNamed("TIFF"),
               {.options = {"TILED=YES"}});
    const auto copy = RasterSource::open(path("copy.tif"));
    EXPECT_EQ(copy->info()->bands[0].blockHeight, 256);
    EXPECT_EQ(valuesOf(*copy, 1), valuesOf(*RasterSource::open(original), 1));
}

// GDAL reserves room for tiles and pyramids in these files, and doesn't write all of it.
TEST_F(FaithfulCopyTest, ReadsPcidskFilesWithPyramidsUnlessTheyWereCut) {
    const std::string original = make("a.tif", GDT_Float32, 3, {}), name = path("a.pix");
    for (const char* options : {"INTERLEAVING=BAND", "INTERLEAVING=TILED", "INTERLEAVING=TILED TILEVERSION=1"}) {
        SCOPED_TRACE(options);
        {
            const GdalErrors errors(name);
            const DatasetHandle source(GDALDataset::Open(original.c_str()));
            DatasetHandle file(GetGDALDriverManager()->GetDriverByName("PCIDSK")->CreateCopy(
                name.c_str(), source.get(), FALSE, CPLStringList(CSLTokenizeString(options)), nullptr, nullptr));
            // Closed first, so that the pyramids are added to a finished file, as another program
            // would do it later.
            file.reset();
            file.reset(GDALDataset::Open(name.c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE));
            const int levels[] = {2, 4};
            ASSERT_EQ(file->BuildOverviews("NEAREST", 2, levels, 0, nullptr, nullptr, nullptr), CE_None);
        }
        EXPECT_EQ(valuesOf(*RasterSource::open(name), 3), valuesOf(*RasterSource::open(original), 3));
        std::filesystem::resize_file(name, std::filesystem::file_size(name) / 2);
        // The last band is asked for, and the failure may come from opening the file or from
        // reading it.
        EXPECT_THROW(valuesOf(*RasterSource::open(name), 3), Failure);
        removeRasterFiles(name);
    }
}

// GDAL's drivers return zeros or grey for the missing pixels of truncated files, or search for them forever.
TEST_F(FaithfulCopyTest, RefusesWhatWasCutOff) {
    const std::string original = make("a.tif", GDT_Byte, 1, {});
    // The third text names the file that holds the pixels. With USE_SPILL this is a second file,
    // cut.ige, which is then the one to be shortened.
    for (const auto& [driver, option, pixels] : {std::tuple("ENVI", "", "cut.ENVI"),
                                                 {"netCDF", "", "cut.netCDF"},
                                                 {"PCIDSK", "", "cut.PCIDSK"},
                                                 {"JPEG", "", "cut.JPEG"},
                                                 {"HFA", "COMPRESSED=YES", "cut.HFA"},
                                                 {"HFA", "USE_SPILL=YES", "cut.ige"},
                                                 {"AAIGrid", "", "cut.AAIGrid"}}) {
        SCOPED_TRACE(std::string(driver) + option);
        const std::string name = path(std::string("cut.") + driver);
        {
            const GdalErrors errors(name);
            const DatasetHandle source(GDALDataset::Open(original.c_str()));
            const DatasetHandle made(GetGDALDriverManager()->GetDriverByName(driver)->CreateCopy(
                name.c_str(), source.get(), FALSE, CPLStringList().AddString(option), nullptr, nullptr));
            ASSERT_TRUE(made);
        }
        if (std::string(driver) == "HFA") fillAsOthersDo(name);
        // The whole file must be accepted first. Otherwise a driver that is refused for another
        // reason would pass the checks below.
        saveRaster(*RasterSource::open(name), path("copy.tif"), formatNamed("TIFF"));
        removeRasterFiles(path("copy.tif"));
        const auto size = std::filesystem::file_size(path(pixels));
        // Without compression 1000 bytes are 20 of the 40 rows. The size of a JPEG file doesn't
        // follow from its pixels, so a share of the file is cut off instead.
        std::filesystem::resize_file(path(pixels),
                                     size - (std::string(driver) == "JPEG" ? size / 4 : width * height / 2));
        const auto half = RasterSource::open(name);
        // Both output formats are tried, and neither may leave a file behind.
        EXPECT_THROW(saveRaster(*half, path("copy.tif"), formatNamed("TIFF")), Failure);
        EXPECT_THROW(saveRaster(*half, path("copy.crf"), formatNamed("CRF")), Failure);
        EXPECT_FALSE(fileExists(path("copy.tif")) || fileExists(path("copy.crf")));
        // A read at half the resolution skips pixels, but must notice the missing rows all the
        // same.
        const OwnedPlane small(width / 2, height / 2, PT_U8);
        EXPECT_THROW(half->read(1, {0, 0, width, height}, small.plane()), Failure);
        if (std::string(driver) == "ENVI") {  // the remaining pixels can be read
            const OwnedPlane line(width, 1, PT_U8);
            // Row 19 is the last one left and row 20 the first one lost, so a single missing row
            // is told apart from its neighbour.
            EXPECT_NO_THROW(half->read(1, {0, height / 2 - 1, width, 1}, line.plane()));
            EXPECT_THROW(half->read(1, {0, height / 2, width, 1}, line.plane()), Failure);
        }
    }
}

// GDAL doesn't read small parts of long rows, or short rows, as it reads whole rows: there, lost pixels become zeros.
TEST_F(FaithfulCopyTest, RefusesRowsThatWereCutOff) {
    setUpGdal();
    // Rows of 40 and of 60000 bytes, which GDAL reads in different ways. Half of the file is cut
    // off, so rows 0 to 19 remain in both cases.
    for (const int columns : {20, 30000}) {
        const std::string name = path("cut.bil");
        {
            const GdalErrors errors(name);
            const DatasetHandle made(GetGDALDriverManager()->GetDriverByName("EHdr")->Create(
                name.c_str(), columns, height, 1, GDT_Int16, nullptr));
            ASSERT_TRUE(made && made->GetRasterBand(1)->Fill(7) == CE_None);
        }
        std::filesystem::resize_file(name, std::filesystem::file_size(name) / 2);
        const auto half = RasterSource::open(name);
        const OwnedPlane part(10, height / 2, PT_S16);
        EXPECT_NO_THROW(half->read(1, {0, 0, 10, height / 2}, part.plane())) << columns;
        // The window begins at the first lost row. Zeros in place of these pixels would look like
        // real values, so a failure is needed.
        EXPECT_THROW(half->read(1, {0, height / 2, 10, height / 2}, part.plane()), Failure) << columns;
        removeRasterFiles(name);
    }
}

// GDAL's cache is too small for all bands of a row of tiles here, as it is for real images with hundreds of bands.
TEST_F(FaithfulCopyTest, ReadsManyBandsOnce) {
    constexpr int side = 300, bands = 200;
    setUpGdal();
    const char* const options[] = {"INTERLEAVE=BIP", nullptr};
    // The handle lasts only for this statement, so the file is closed afterwards. Only the last
    // band gets a value, which shows later whether the copy reached it.
    DatasetHandle(GetGDALDriverManager()->GetDriverByName("ENVI")->Create(path("a.dat").c_str(), side, side, bands,
                                                                          GDT_Byte, const_cast<char**>(options)))
        ->GetRasterBand(bands)
        ->Fill(7);
    const auto source = RasterSource::open(path("a.dat"));
    const GIntBig room = GDALGetCacheMax64();
    // The raster has 18 million bytes, and the cache now holds about 4 million. The setting is one
    // for the whole program, so it is put back at the end.
    GDALSetCacheMax64(4 << 20);
    using Type = std::optional<rstPixelType>;
    for (const Type& type : {Type(), Type(PT_U16)}) {  // as it is, and through a view
        const int64_t before = bytesRead();
        const auto copy = saveRaster(*source, path(type ? "c.tif" : "b.tif"), formatNamed("TIFF"), {.type = type});
        // Allows a tenth more than the file's 18 million bytes, for headers and the like. A second
        // pass would need 36 million.
        EXPECT_LT(bytesRead() - before, 1.1 * side * side * bands);
        const OwnedPlane cell(1, 1, copy->info()->type());
        copy->read(bands, {side - 1, side - 1, 1, 1}, cell.plane());
        // For 16-bit numbers this looks at the first byte, which is the lower one on little-endian
        // machines, so 7 fits both types.
        EXPECT_EQ(*static_cast<uint8_t*>(cell.plane().pixels), 7);
    }
    GDALSetCacheMax64(room);
}

// With as many bands, steps that look at all of them for each one take longer than all others.
TEST_F(FaithfulCopyTest, OfLongSeriesTakesSeconds) {
    // A search through all bands for each band would be 400 million steps, while the pixels are
    // just 20,000 bytes. The limits below are therefore about the work for each band, not about
    // the data.
    constexpr int bands = 20'000;
    setUpGdal();
    const char* const options[] = {"INTERLEAVE=BAND", nullptr};
    DatasetHandle(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path("a.tif").c_str(), 1, 1, bands, GDT_Byte,
                                                                           const_cast<char**>(options)))
        ->GetRasterBand(bands)
        ->Fill(7);
    const auto source = RasterSource::open(path("a.tif"));
    // GDAL 3.10 alone takes 5 s to open the second file twice, as each write does.
    for (const auto& [name, format, type, writeSeconds] :
         {std::tuple("b.tif", "TIFF", PT_U16, 4), {"b.bsq", "BSQ", PT_U8, 15}}) {
        const std::clock_t start = std::clock();  // of the processor, as other programs may be at work
        const auto copy = saveRaster(*source, path(name), formatNamed(format), {.type = type});
        // This is processor time, added up over the threads of the program.
        EXPECT_LT(std::clock() - start, 15 * CLOCKS_PER_SEC) << name;
        const OwnedPlane cell(1, 1, PT_U8);
        // The last band is the one that holds 7, so a copy that lost or exchanged bands at the end
        // is noticed.
        copy->read(bands, {0, 0, 1, 1}, cell.plane());
        EXPECT_EQ(*static_cast<uint8_t*>(cell.plane().pixels), 7) << name;
        const OwnedPlanes cells(1, 1, bands, type);
        // Another value than before, and valid everywhere, so that the write has something to
        // change in each band.
        for (const Plane& one : cells) fillPlane(one, 8), one.mask.setAll();
        const std::clock_t copied = std::clock();
        // Hands over all bands in one call. Opening or flushing the file once for each band would
        // exceed the limit.
        copy->write(1, 0, 0, cells);
        EXPECT_LT(std::clock() - copied, writeSeconds * CLOCKS_PER_SEC) << name;
    }
}

// As they do when its cache is full, or before GDAL reads a JPEG 2000 file.
TEST_F(FaithfulCopyTest, KeepsAllBandsWhileOtherThreadsEmptyTheCache) {
    const auto source = RasterSource::open(make("a.tif", GDT_Byte, 3, {}));
    // Throws out cached blocks one after the other, again and again. A block that holds several
    // bands may then have to be written while only some of its bands have arrived.
    const auto emptyCache = [](const std::stop_token& end) {
        while (!end.stop_requested()) {
            GDALRasterBlock::FlushCacheBlock(TRUE);
            std::this_thread::sleep_for(std::chrono::microseconds(20));  // others would wait long for GDAL's lock
        }
    };
    // The threads are declared after the source, so they are stopped and joined before it goes
    // away, even if a check leaves the test early.
    const std::jthread one(emptyCache), other(emptyCache);
    // The raster fits into a single block of 64 by 64 cells, so the bands of a format that stores
    // them together share one block.
    for (const auto& [format, option] :
         {std::pair("MRF", "COMPRESS=DEFLATE"), {"MRF", "COMPRESS=PNG"}, {"NITF", "BLOCKYSIZE=64"}})
        for (int i = 0; i < 10; ++i) {
            const auto copy = saveRaster(*source, path(std::string("a.") + format), formatNamed(format),
                                         {.options = {option, "BLOCKXSIZE=64"}, .replace = true});
            for (int band = 1; band <= 3; ++band)
                ASSERT_EQ(valuesOf(*copy, band), valuesOf(*source, band)) << format << option << band;
        }
}

TEST_F(FaithfulCopyTest, KeepsTheMasksOfPyramids) {
    constexpr int side = 400;
    const OwnedPlane plane(side, side, PT_U8);
    std::ranges::fill_n(static_cast<uint8_t*>(plane.plane().pixels), side * side, uint8_t{7});
    // The pixels hold 7, but all of them are holes. Only the mask tells that, as no NoData value
    // is given.
    plane.plane().mask.clearAll();
    RasterWriter writer(path("a.tif"), formatNamed("TIFF"), {.columns = side, .rows = side});
    writer.write(0, 0, {&plane.plane(), 1});
    const auto source = writer.finish();
    source->buildPyramids(Resampling::nearest, 1);
    // The option lets GDAL take the pyramids over from the source instead of computing them, so
    // their masks have to be offered to it too.
    saveRaster(*source, path("b.tif"), formatNamed("TIFF"), {.options = {"COPY_SRC_OVERVIEWS=YES"}});
    const DatasetHandle copy(GDALDataset::Open(path("b.tif").c_str()));  // this library would find the holes anyway
    GDALRasterBand* const coarse = copy->GetRasterBand(1)->GetOverview(0);
    ASSERT_TRUE(coarse);
    // Begins as valid, so that a read which writes nothing doesn't pass for a hole. Any cell would
    // do for the check, as the whole raster is empty.
    uint8_t valid = 1;
    EXPECT_EQ(coarse->GetMaskBand()->RasterIO(GF_Read, 9, 9, 1, 1, &valid, 1, 1, GDT_Byte, 0, 0, nullptr), CE_None);
    EXPECT_EQ(valid, 0);
}
