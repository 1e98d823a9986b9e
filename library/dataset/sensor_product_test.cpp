// Sensor products with the folders that their suppliers specify and the least that the files must contain.
#include <vexa/raster_dataset.h>

#include "platform/com/activation.h"
#include "platform/core/date.h"
#include "platform/core/file.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/products/acquisition_date.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"

namespace vexa {
namespace {

// Each method writes one small product below the test's folder, with names relative to that
// folder. Images have one value throughout, a different one for each part that a test must tell
// apart, so reading a single cell shows which file was opened.
struct SensorProducts : TestFolder {
    // Writes an image of 16-bit cells that all hold the given value, which must therefore lie
    // between 0 and 65535. The folders above the file are made if they are missing.
    void image(const std::string& name, int32_t columns, int32_t rows, int value, const char* format = "TIFF",
               int32_t bands = 1) const {
        std::filesystem::create_directories(std::filesystem::path(path(name)).parent_path());
        NewRaster shape;
        shape.columns = columns;
        shape.rows = rows;
        shape.bands = bands;
        shape.type = PT_U16;
        RasterWriter writer(path(name), formatNamed(format), shape);
        const OwnedPlane pixels(columns, rows, PT_U16);
        const Plane plane = pixels.plane();
        std::fill_n(plane.as<uint16_t>().pixels, plane.size(), static_cast<uint16_t>(value));
        // Cells are marked valid even if their value is 0. Whether 0 means NoData is left to the
        // metadata of the product.
        plane.mask.fill(0, plane.size(), true);
        // All bands share one plane, so the memory needed doesn't grow with their number.
        writer.write(0, 0, std::vector<Plane>(static_cast<size_t>(bands), plane));
        writer.finish();
    }
    // The XML declaration is put in front here and has to be the first thing in the file, so
    // callers pass only the root element and what is in it.
    void text(const std::string& name, const std::string& text) const {
        std::filesystem::create_directories(std::filesystem::path(path(name)).parent_path());
        replaceFile(path(name), "<?xml version=\"1.0\" encoding=\"UTF-8\"?>" + text);
    }
    // The name may carry attributes, of which the closing tag takes none: "Size resolution="10""
    // is closed by "</Size>". Without a space, find gives npos and substr returns the whole name.
    // The inside is inserted as it is, so it may be XML itself.
    static std::string element(const std::string& name, const std::string& inside) {
        return "<" + name + ">" + inside + "</" + name.substr(0, name.find(' ')) + ">";
    }

    // A radar product: an image, a description and a calibration table for each polarisation.
    void sentinel1(const std::string& folder) const {
        // The manifest links its entries by ID. The unit for vv refers to about-vv and gain-vv,
        // these metadata objects refer to file-about-vv and file-gain-vv, and those data objects
        // give the paths of the files. The unit points to the image directly, as pixels-vv. A
        // changed prefix has to change at both ends.
        std::string units, metadata, objects;
        for (const std::string way : {"vv", "vh"}) {
            units += "<xfdu:contentUnit unitType=\"Measurement Data Unit\" dmdID=\"about-" + way + " gain-" + way +
                     "\"><dataObjectPointer dataObjectID=\"pixels-" + way + "\"/></xfdu:contentUnit>";
            for (const std::string kind : {"about", "gain"})
                metadata += "<metadataObject ID=\"" + kind + "-" + way + "\"><dataObjectPointer dataObjectID=\"file-" +
                            kind + "-" + way + "\"/></metadataObject>";
            // Only the first entry spells out its type, and the others are converted to it. The
            // IDs are plain character pointers, so they are joined to the string in brackets
            // first; two pointers couldn't be added.
            for (const auto& [id, schema, file] :
                 {std::tuple("file-about-", "s1Level1ProductSchema", "./annotation/" + way + ".xml"),
                  {"file-gain-", "s1Level1CalibrationSchema", "./annotation/gain-" + way + ".xml"},
                  {"pixels-", "s1Level1MeasurementSchema", "./measurement/" + way + ".tiff"}})
                objects += "<dataObject ID=\"" + (id + way) + "\" repID=\"" + schema +
                           "\"><byteStream><fileLocation href=\"" + file + "\"/></byteStream></dataObject>";
            // The 30 samples and 20 lines stated here have to agree with the image that is written
            // at the end of the loop.
            text(folder + "/annotation/" + way + ".xml",
                 "<product><adsHeader><missionId>S1A</missionId><productType>GRD</productType><polarisation>" +
                     std::string(way == "vv" ? "VV" : "VH") +
                     "</polarisation><mode>IW</mode><swath>IW</swath></adsHeader><imageAnnotation><imageInformation>"
                     "<numberOfSamples>30</numberOfSamples><numberOfLines>20</numberOfLines>"
                     "<outputPixels>16 bit Unsigned Integer</outputPixels><rangePixelSpacing>10</rangePixelSpacing>"
                     "<azimuthPixelSpacing>10</azimuthPixelSpacing></imageInformation></imageAnnotation></product>");
            std::string lines;
            for (const char* line : {"0", "19"})
                lines += "<calibrationVector><azimuthTime>2020-01-01T00:00:00.000000</azimuthTime><line>" +
                         std::string(line) +
                         "</line><pixel count=\"2\">0 29</pixel><sigmaNought count=\"2\">1 1</sigmaNought>"
                         "<betaNought count=\"2\">1 1</betaNought><gamma count=\"2\">1 1</gamma></calibrationVector>";
            text(folder + "/annotation/gain-" + way + ".xml",
                 "<calibration><adsHeader><startTime>2020-01-01T00:00:00.000000</startTime>"
                 "<stopTime>2020-01-01T00:00:02.000000</stopTime></adsHeader><calibrationVectorList count=\"2\">" +
                     lines + "</calibrationVectorList></calibration>");
            // VV is listed first and holds 5, which is what the whole product must show in its
            // first cell. The 6 identifies VH.
            image(folder + "/measurement/" + way + ".tiff", 30, 20, way == "vv" ? 5 : 6);
        }
        // Written after the loop, which gathers the entries of both polarisations.
        text(folder + "/manifest.safe",
             "<xfdu:XFDU xmlns:xfdu=\"urn:ccsds:schema:xfdu:1\"><informationPackageMap><xfdu:contentUnit>" + units +
                 "</xfdu:contentUnit></informationPackageMap><metadataSection>" + metadata +
                 "</metadataSection><dataObjectSection>" + objects + "</dataObjectSection></xfdu:XFDU>");
    }

    // Bands of three resolutions in tiles. The first tile has only NoData.
    void sentinel2(const std::string& folder) const {
        const std::string tile = "GRANULE/L1C_T32TQM_A000001_20200101T000000";
        std::string bands, images, places;
        // All images cover the same 600 metres, so the cell size decides the number of cells: 60
        // at 10 metres, 30 at 20 and 10 at 60.
        for (const auto& [size, names] : {std::pair(10, std::vector<std::string>{"B02", "B03", "B04", "B08"}),
                                          {20, {"B05", "B06", "B07", "B8A", "B11", "B12"}},
                                          {60, {"B01", "B09", "B10"}}}) {
            for (const std::string& band : names) {
                const std::string file = tile + "/IMG_DATA/T32TQM_20200101T000000_" + band;
                // The value of a cell is the resolution of its band, which tells the parts apart.
                // B02 gets 0, which the product's metadata declares to be NoData.
                image(folder + "/" + file + ".jp2", 600 / size, 600 / size, band == "B02" ? 0 : size, "JP2");
                // The list of bands leaves out the zero that file names have: B02 becomes B2,
                // while B8A and B11 stay as they are.
                bands += element("BAND_NAME", band[1] == '0' ? "B" + band.substr(2) : band);
                // The path is relative to the product's folder and has no extension, so .jp2 is
                // added only where the image is written.
                images += element("IMAGE_FILE", file);
            }
            const std::string resolution = std::to_string(size), count = std::to_string(600 / size);
            // Every resolution starts at the same upper left corner. YDIM is negative because rows
            // run south: 10 rows of 60 metres lead from 5000000 to 4999400.
            places +=
                element("Size resolution=\"" + resolution + "\"", element("NROWS", count) + element("NCOLS", count)) +
                element("Geoposition resolution=\"" + resolution + "\"", "<ULX>600000</ULX><ULY>5000000</ULY>" +
                                                                             element("XDIM", resolution) +
                                                                             element("YDIM", "-" + resolution));
        }
        // The manifest describes no bands. These are in MTD_MSIL1C.xml, and their places are in
        // the MTD_TL.xml of the tile.
        text(folder + "/manifest.safe",
             "<xfdu:XFDU xmlns:xfdu=\"urn:ccsds:schema:xfdu:1\"><!-- sentinel-2 --></xfdu:XFDU>");
        // Two entries matter to the tests: DATATAKE_SENSING_START, which becomes the acquisition
        // date in a mosaic, and the special value NODATA, which turns the zeros of B02 into holes.
        // The granule's identifier is also the name of its folder.
        text(folder + "/MTD_MSIL1C.xml",
             "<n1:Level-1C_User_Product xmlns:n1=\"https://psd-14.sentinel2.eo.esa.int/PSD/User_Product_Level-1C.xsd\">"
             "<n1:General_Info><Product_Info><PROCESSING_LEVEL>Level-1C</PROCESSING_LEVEL><Datatake>"
             "<SPACECRAFT_NAME>Sentinel-2A</SPACECRAFT_NAME><DATATAKE_SENSING_START>2020-01-01T12:00:00.000Z"
             "</DATATAKE_SENSING_START></Datatake><Query_Options>"
             "<PRODUCT_FORMAT>SAFE_COMPACT</PRODUCT_FORMAT>" +
                 element("Band_List", bands) +
                 "</Query_Options><Product_Organisation><Granule_List><Granule "
                 "granuleIdentifier=\"L1C_T32TQM_A000001_20200101T000000\" imageFormat=\"JPEG2000\">" +
                 images +
                 "</Granule></Granule_List></Product_Organisation></Product_Info><Product_Image_Characteristics>"
                 "<Special_Values><SPECIAL_VALUE_TEXT>NODATA</SPECIAL_VALUE_TEXT><SPECIAL_VALUE_INDEX>0"
                 "</SPECIAL_VALUE_INDEX></Special_Values></Product_Image_Characteristics></n1:General_Info>"
                 "</n1:Level-1C_User_Product>");
        // The code 32632 reappears in the names of the parts, such as 60m:EPSG_32632.
        text(folder + "/" + tile + "/MTD_TL.xml",
             "<n1:Level-1C_Tile_ID "
             "xmlns:n1=\"https://psd-14.sentinel2.eo.esa.int/PSD/S2_PDI_Level-1C_Tile_Metadata.xsd\">"
             "<n1:Geometric_Info><Tile_Geocoding metadataLevel=\"Brief\"><HORIZONTAL_CS_NAME>WGS84 / UTM zone 32N"
             "</HORIZONTAL_CS_NAME><HORIZONTAL_CS_CODE>EPSG:32632</HORIZONTAL_CS_CODE>" +
                 places + "</Tile_Geocoding></n1:Geometric_Info></n1:Level-1C_Tile_ID>");
    }

    // The processed product of the same scene: surface reflectances and land cover classes.
    void sentinel2AtGround(const std::string& folder) const {
        // The kind names the root element of the product's metadata and is used for both its
        // opening and its closing tag.
        const std::string tile = "GRANULE/L2A_T32TQM_A000001_20200101T000000", kind = "Level-2A_User_Product";
        std::string images;
        for (const std::string band : {"B01", "B09", "SCL"}) {
            const std::string file = tile + "/IMG_DATA/R60m/T32TQM_20200101T000000_" + band + "_60m";
            // The classes hold 4 and the other bands 60. All images have cells of 60 metres, so 10
            // by 10 of them cover the scene.
            image(folder + "/" + file + ".jp2", 10, 10, band == "SCL" ? 4 : 60, "JP2");
            images += element("IMAGE_FILE", file);
        }
        text(folder + "/manifest.safe",
             "<xfdu:XFDU xmlns:xfdu=\"urn:ccsds:schema:xfdu:1\"><!-- sentinel-2 --></xfdu:XFDU>");
        // Unlike the metadata of the other Sentinel-2 product, this declares no NoData value. A
        // hole can thus not come from a special value named here.
        text(folder + "/MTD_MSIL2A.xml",
             "<n1:" + kind + " xmlns:n1=\"https://psd-14.sentinel2.eo.esa.int/PSD/User_Product_Level-2A.xsd\">" +
                 "<n1:General_Info><Product_Info><PRODUCT_URI>S2A_MSIL2A_20200101T000000_N0213_R122_T32TQM_"
                 "20200101T120000.SAFE</PRODUCT_URI><Query_Options><PRODUCT_FORMAT>SAFE_COMPACT</PRODUCT_FORMAT>"
                 "</Query_Options><Product_Organisation><Granule_List><Granule granuleIdentifier=\"L2A_T32TQM_A000001_"
                 "20200101T000000\" imageFormat=\"JPEG2000\">" +
                 images +
                 "</Granule></Granule_List></Product_Organisation></Product_Info></n1:General_Info></n1:" + kind + ">");
        text(folder + "/" + tile + "/MTD_TL.xml",
             "<n1:Level-2A_Tile_ID "
             "xmlns:n1=\"https://psd-14.sentinel2.eo.esa.int/PSD/S2_PDI_Level-2A_Tile_Metadata.xsd\">"
             "<n1:Geometric_Info><Tile_Geocoding><HORIZONTAL_CS_CODE>EPSG:32632</HORIZONTAL_CS_CODE>"
             "<Size resolution=\"60\"><NROWS>10</NROWS><NCOLS>10</NCOLS></Size><Geoposition resolution=\"60\">"
             "<ULX>600000</ULX><ULY>5000000</ULY><XDIM>60</XDIM><YDIM>-60</YDIM></Geoposition></Tile_Geocoding>"
             "</n1:Geometric_Info></n1:Level-2A_Tile_ID>");
    }

    // The metadata refers to the image by a name relative to its own folder, and repeats its size
    // of 30 by 20 cells and its single band.
    void dimap(const std::string& folder) const {
        image(folder + "/IMAGERY.TIF", 30, 20, 3);
        text(folder + "/METADATA.DIM",
             "<Dimap_Document><Metadata_Id><METADATA_FORMAT version=\"1.1\">DIMAP</METADATA_FORMAT></Metadata_Id>"
             "<Dataset_Sources><Source_Information><Scene_Source><MISSION>SPOT</MISSION></Scene_Source>"
             "</Source_Information></Dataset_Sources><Raster_Dimensions><NCOLS>30</NCOLS><NROWS>20</NROWS><NBANDS>1</"
             "NBANDS></Raster_Dimensions><Data_Access>"
             "<DATA_FILE_FORMAT>GEOTIFF</DATA_FILE_FORMAT><Data_File><DATA_FILE_PATH href=\"IMAGERY.TIF\"/></Data_File>"
             "</Data_Access></Dimap_Document>");
    }

    // The description names the image and the table of gains, both by file names in the same
    // folder. If one of them is renamed, product.xml has to follow.
    void radarsat(const std::string& folder) const {
        image(folder + "/imagery_HH.tif", 30, 20, 4);
        std::string gains;
        // One gain for each of the 30 samples in a line.
        for (int i = 0; i < 30; ++i) gains += "1 ";
        text(folder + "/lutSigma.xml", "<lut><offset>0</offset>" + element("gains", gains) + "</lut>");
        text(folder + "/product.xml",
             "<product "
             "xmlns=\"http://www.rsi.ca/rs2/prod/xml/schemas\"><sourceAttributes><satellite>RADARSAT-2</satellite>"
             "</sourceAttributes><imageGenerationParameters>"
             "<generalProcessingInformation><productType>SGF</productType></generalProcessingInformation>"
             "</imageGenerationParameters><imageAttributes><productFormat>GeoTIFF</productFormat><rasterAttributes>"
             "<dataType>Magnitude Detected</dataType><bitsPerSample dataStream=\"Magnitude\">16</bitsPerSample>"
             "<numberOfSamplesPerLine>30</numberOfSamplesPerLine><numberOfLines>20</numberOfLines></rasterAttributes>"
             "<lookupTable incidenceAngleCorrection=\"Sigma Nought\">lutSigma.xml</lookupTable>"
             "<fullResolutionImageData "
             "pole=\"HH\">imagery_HH.tif</fullResolutionImageData></imageAttributes></product>");
    }

    // Writes one file with two images, of 7 and of 8. It has to return void, as ASSERT_TRUE leaves
    // the function with a plain return.
    void nitf(const std::string& file) const {
        // The driver manager finds only drivers that are registered, so GDAL is set up before the
        // driver is asked for.
        setUpGdal();
        GDALDriver& driver = *GetGDALDriverManager()->GetDriverByName("NITF");
        // The order matters: NUMI=2 creates the file with room for two images, and
        // APPEND_SUBDATASET=YES then puts the second into the existing file.
        for (const char* option : {"NUMI=2", "APPEND_SUBDATASET=YES"}) {
            const bool first = option[0] == 'N';
            image("one.tif", 30, 20, first ? 7 : 8);
            const DatasetHandle one(GDALDataset::Open(path("one.tif").c_str()));
            // GDAL takes options as a list that ends with a null pointer.
            const char* const options[] = {option, nullptr};
            ASSERT_TRUE(DatasetHandle(driver.CreateCopy(path(file).c_str(), one.get(), FALSE,
                                                        const_cast<char**>(options), nullptr, nullptr)));
            // The image was only a source for the copy. Left in the folder, it would be listed as
            // one more dataset beside the products.
            std::filesystem::remove(path("one.tif"));
        }
    }

    // Reads the upper left cell of a band, counted from 0. The mask isn't looked at, so this suits
    // only cells that have data.
    static int valueOf(const Ref<IUnknown>& dataset, int32_t band = 0) {
        Ref<IRasterBand> found;
        check(dataset.query<IRasterBandCollection>()->Item(band, found.out()));
        const OwnedPlane cell(1, 1, PT_U16);
        pixelsOf(found.get()).read({0, 0, 1, 1}, {&cell.plane(), 1});
        return cell.plane().as<uint16_t>().at(0, 0);
    }
    // Inside the tests this name hides the function textOf of the namespace, which they have to
    // call as vexa::textOf.
    static std::string textOf(const Ref<IDatasetName>& name) {
        Bstr text;
        check(name->get_Name(text.out()));
        return text.str();
    }
};

TEST_F(SensorProducts, AreOneEntryAndOpenWithTheirParts) {
    sentinel1("a.SAFE");
    sentinel2("b.SAFE");
    dimap("c");
    radarsat("d");
    nitf("e.ntf");
    // Names must come in the order of this table. The first band of b.SAFE is B4, so its first
    // cell is 10 and not the 0 of B02. The parts of e.ntf are counted from 0, so part 1 is the
    // second image, with 8.
    const struct {
        const char* name;
        int value;  // of the first cell of the whole product
        size_t parts;
        const char* part;  // the name of one of its parts
        int partValue;
        std::string sensor;
    } products[] = {{"a.SAFE", 5, 3, "UNCALIB:IW_VH:AMPLITUDE", 6, "S1A"},
                    {"b.SAFE", 10, 4, "60m:EPSG_32632", 60, "Sentinel-2A"},
                    {"c", 3, 0, "", 0, "SPOT"},
                    {"d", 4, 2, "UNCALIB", 4, "RADARSAT-2"},
                    {"e.ntf", 7, 2, "1", 8, ""}};
    Ref<IWorkspace> workspace;
    check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)->OpenFromFile(Bstr(path("")), 0, workspace.out()));
    Ref<IEnumDatasetName> names;
    check(workspace->get_DatasetNames(DatasetRaster, names.out()));
    for (const auto& product : products) {
        SCOPED_TRACE(product.name);
        Ref<IDatasetName> name;
        // An assertion, since the name is used right after it.
        ASSERT_EQ(names->Next(name.out()), S_OK);
        EXPECT_EQ(textOf(name), product.name);
        int32_t kind = 0;
        check(name.query<IRasterDatasetNameImpl>()->get_Kind(&kind));
        EXPECT_EQ(kind, RasterProduct);
        Ref<IUnknown> opened;
        ASSERT_EQ(name.query<IName>()->Open(opened.out()), S_OK);
        EXPECT_EQ(valueOf(opened), product.value);
        Bstr sensor;
        check(opened.query<IRasterDataset>()->get_SensorType(sensor.out()));
        EXPECT_EQ(sensor.str(), product.sensor);

        Ref<IEnumDatasetName> parts;
        check(name->get_SubsetNames(parts.out()));
        size_t count = 0;
        bool found = false;
        // The count goes up in the loop's header, so parts that are skipped by continue are
        // counted as well.
        for (Ref<IDatasetName> part; parts->Next(part.out()) == S_OK; ++count) {
            check(part.query<IRasterDatasetNameImpl>()->get_Kind(&kind));
            EXPECT_EQ(kind, RasterProductPart);
            // A part's full name is that of the product, a slash and its own, such as
            // b.SAFE/60m:EPSG_32632.
            if (textOf(part) != std::string(product.name) + "/" + product.part) continue;
            found = true;
            ASSERT_EQ(part.query<IName>()->Open(opened.out()), S_OK);
            EXPECT_EQ(valueOf(opened), product.partValue);
        }
        EXPECT_EQ(count, product.parts);
        // For a product without parts, nothing may have been found.
        EXPECT_EQ(found, product.parts > 0);
    }
    Ref<IDatasetName> none;
    // The images and descriptions inside the folders must not appear as entries of their own.
    EXPECT_EQ(names->Next(none.out()), S_FALSE);
}

TEST_F(SensorProducts, OfSentinel2HaveHolesAndADateAndTellOfBandsWithoutFile) {
    sentinel2("b.SAFE");
    MosaicStore days = MosaicStore::create(path("Days.qmd"), SpatialReference::fromCode(32632));
    ASSERT_EQ(days.add({path("b.SAFE")}).ids.size(), 1u);
    // The highest OBJECTID is that of the image added last. Although only one field is asked for,
    // its value stands at the position that the field has in the whole schema.
    const auto told = [&](const char* field) {  // of the last image
        Row row;
        Cursor rows = days.catalog().search({.fields = field, .orderBy = "OBJECTID DESC"});
        return rows.readNext(row)
                   ? vexa::textOf(row.values.at(static_cast<size_t>(days.catalog().schema().find(field))))
                   : "no image";
    };
    EXPECT_EQ(told("AcquisitionDate"), "2020-01-01T12:00:00.000Z");
    EXPECT_EQ(told("Name"), "b");

    // The true-colour image has all bands in one file, whose name is that of no band.
    image("b.SAFE/GRANULE/L1C_T32TQM_A000001_20200101T000000/IMG_DATA/T32TQM_20200101T000000_TCI.jp2", 60, 60, 9, "JP2",
          3);
    const OwnedPlane picture(1, 1, PT_U8);
    // MTD_MSIL1C.xml doesn't list this image, and the part has to open nevertheless. Bands are
    // counted from 1 here, whereas valueOf counts from 0.
    RasterSource::open(path("b.SAFE/TCI:EPSG_32632"))->read(1, {0, 0, 1, 1}, picture.plane());
    EXPECT_EQ(picture.plane().as<uint8_t>().at(0, 0), 9);
    ASSERT_EQ(days.add({path("b.SAFE/TCI:EPSG_32632")}).ids.size(), 1u);
    EXPECT_EQ(told("Name"), "b_TCI:EPSG_32632") << "other products have such a part, too";

    // Tells three states apart: a band with data gives its name, one whose cell is NoData gets a
    // minus sign, and one that can't be read is left out because read throws. The source is opened
    // anew in each call, so that it meets the files as they are then.
    const auto readable = [&] {
        const auto source = RasterSource::open(path("b.SAFE"));
        std::string bands;
        for (int32_t band = 1; band <= 4; ++band) {
            const OwnedPlane cell(1, 1, PT_U16);
            try {
                source->read(band, {0, 0, 1, 1}, cell.plane());
                bands += source->info()->bands[static_cast<size_t>(band - 1)].name.substr(0, 2) +
                         (cell.plane().mask.allValid() ? " " : "- ");
            } catch (const Failure&) {}
        }
        return bands;
    };
    // B02 was written with zeros, so it can be read but has no data.
    EXPECT_EQ(readable(), "B4 B3 B2- B8 ");
    std::filesystem::remove(
        path("b.SAFE/GRANULE/L1C_T32TQM_A000001_20200101T000000/IMG_DATA/T32TQM_20200101T000000_B03.jp2"));
    EXPECT_EQ(readable(), "B4 B2- B8 ") << "zeros would pass for what the satellite saw";
    // The product still opens without the file, but a mosaic must refuse it.
    EXPECT_EQ(days.add({path("b.SAFE")}).refusedImages.size(), 1u);
}

// Many users don't download the classes. Zeros in their place would be a class, or ground without clouds.
TEST_F(SensorProducts, OfSentinel2HaveHolesWhereClassesWerentDownloaded) {
    sentinel2AtGround("c.SAFE");
    const std::string name = path("c.SAFE/60m:EPSG_32632");
    // Lists the bands whose first cell has data. No exception is caught, so every band has to be
    // readable, even one whose file is gone. Three characters of a name are enough: they give
    // "B1," with the comma that follows the band, and "SCL" whole.
    const auto valid = [&] {
        const auto source = RasterSource::open(name);
        std::string bands;
        for (int32_t band = 1; const BandInfo& info : source->info()->bands) {
            const OwnedPlane cell(1, 1, PT_U16);
            source->read(band++, {0, 0, 1, 1}, cell.plane());
            if (cell.plane().mask.allValid()) bands += info.name.substr(0, 3) + " ";
        }
        // Throws if the source counts as incomplete, which it must not do for want of the classes.
        source->checkIsWhole();
        return bands;
    };
    EXPECT_EQ(valid(), "B1, B9, SCL ");
    std::filesystem::remove(
        path("c.SAFE/GRANULE/L2A_T32TQM_A000001_20200101T000000/IMG_DATA/R60m/"
             "T32TQM_20200101T000000_SCL_60m.jp2"));
    // The classes are still a band, but one without data. For the reflectance band that is removed
    // in the test before, reading fails instead.
    EXPECT_EQ(valid(), "B1, B9, ");
}

TEST_F(SensorProducts, OfLandsatTellWhenTheyWereTaken) {
    // The names in collection 1.
    const std::pair<const char*, const char*> groups[] = {{"L1_METADATA_FILE", "PRODUCT_METADATA"},
                                                          {"LANDSAT_METADATA_FILE", "IMAGE_ATTRIBUTES"}};
    for (const auto& [all, inner] : groups) {
        // The group's name is part of the file names, so that the two rounds don't share files.
        // The image and its MTL file belong together by their common beginning.
        const std::string scene = std::string("LC08_L1TP_042034_20200620_") + inner;
        image(scene + "_B4.TIF", 8, 8, 1);
        // Written directly, because text() would put an XML declaration in front.
        replaceFile(path(scene + "_MTL.txt"),
                    std::string("GROUP = ") + all + "\n  GROUP = " + inner +
                        "\n    SPACECRAFT_ID = \"LANDSAT_8\"\n    DATE_ACQUIRED = 2020-06-20\n"
                        "    SCENE_CENTER_TIME = \"18:31:47.1234560Z\"\n  END_GROUP = " +
                        inner + "\nEND_GROUP = " + all + "\nEND\n");
        // The image itself holds no date. It has to be found in the MTL file beside it.
        const auto date = acquisitionDate(*RasterSource::open(path(scene + "_B4.TIF")));
        ASSERT_TRUE(date) << all;
        // The date and the time come from separate entries, and the fraction is cut to
        // milliseconds: 47.1234560 becomes 47.123.
        EXPECT_EQ(dateText(*date), "2020-06-20T18:31:47.123Z");
    }
}

}  // namespace
}  // namespace vexa
