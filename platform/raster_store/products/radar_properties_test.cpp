/*
 * Tests the way from annotations to properties at three depths: from a text alone, through a
 * product folder that GDAL opens, and through a NITF file in memory. One Sentinel-1 annotation is
 * the base of the first two tests, and variants are made by editing copies of it, so that a
 * different result can be traced to the edited element. The second and the third test ask
 * keyProperty for the result, so they also cover opening the raster.
 */
#include "platform/raster_store/products/radar_properties.h"

#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/core/json.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/key_properties.h"
#include "platform/raster_store/test_folder.h"

#include <gdal_priv.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace vexa {
namespace {

// The two orbit states differ only in their time and in x, 1 and 1.5, by which a test can tell
// them apart. There is no burst list, so the text as it stands is accepted.
const std::string annotation =
    R"(<product><adsHeader><missionId>S1A</missionId><productType>GRD</productType></adsHeader>
<generalAnnotation><productInformation><pass>Descending</pass><radarFrequency>5.405e+09</radarFrequency></productInformation>
<orbitList count="2"><orbit><time>2021-04-01T05:25:19.0</time><position><x>1</x><y>2</y><z>3</z></position><velocity><x>4</x>
<y>5</y><z>6</z></velocity></orbit><orbit><time>2021-04-01T05:25:29.0</time><position><x>1.5</x><y>2</y><z>3</z></position>
<velocity><x>4</x><y>5</y><z>6</z></velocity></orbit></orbitList></generalAnnotation>
<imageAnnotation><imageInformation><productFirstLineUtcTime>2021-04-01T05:26:23.794457</productFirstLineUtcTime>
<productLastLineUtcTime>2021-04-01T05:26:48.793373</productLastLineUtcTime><slantRangeTime>5.3e-03</slantRangeTime>
<rangePixelSpacing>10</rangePixelSpacing><azimuthTimeInterval>1.5e-03</azimuthTimeInterval>
<numberOfSamples>25788</numberOfSamples><numberOfLines>16685</numberOfLines></imageInformation></imageAnnotation>
<coordinateConversion><coordinateConversionList><coordinateConversion><azimuthTime>2021-04-01T05:26:21.8</azimuthTime>
<sr0>800942.8</sr0><srgrCoefficients>0.03 1.96</srgrCoefficients><gr0>0</gr0><grsrCoefficients>8e5 0.5</grsrCoefficients>
</coordinateConversion></coordinateConversionList></coordinateConversion></product>)";

class RadarProperties : public TestFolder {};

TEST_F(RadarProperties, AreReadFromAnAnnotation) {
    const auto all = sentinel1Properties(annotation);
    EXPECT_EQ(all.at("SAR_Product_MissionId").text(), "S1A");
    EXPECT_EQ(all.at("SAR_Product_Cols").as<int32_t>(), 25788);
    EXPECT_EQ(all.at("SAR_Product_LastLineUtcTime").text(), "2021-04-01T05:26:48.793373");
    const Json orbit = jsonOf(all.at("SAR_Product_OrbitStateVectors").object<IJSONArray>().get());
    // This ends the test if a state is missing, since the next line indexes the second one.
    ASSERT_EQ(orbit.size(), 2u);
    EXPECT_EQ(orbit[1]["position"]["x"], 1.5);
    const Json records = jsonOf(all.at("SAR_Product_CoordinateConversion").object<IJSONArray>().get());
    EXPECT_EQ(records[0]["grsrCoefficients"], "8e5 0.5");

    std::string part = annotation;
    // Opening and closing tag are both renamed, with their lengths of 16 and 17 characters, so
    // that the XML stays well formed. The failure then comes from the missing element and not from
    // the parser.
    part.replace(part.find("<slantRangeTime>"), 16, "<other>").replace(part.find("</slantRangeTime>"), 17, "</other>");
    EXPECT_THROW(sentinel1Properties(part), Failure);

    // The times for the whole image are only right for its first burst.
    const auto withBursts = [](const std::string& count) {
        std::string text = annotation;
        // The last "</product>" closes the root, so the new element becomes the root's last child,
        // where sentinel1Properties looks for it.
        return text.insert(text.rfind("</product>"), "<swathTiming><burstList count=\"" + count + "\"/></swathTiming>");
    };
    // The two counts lie on either side of the limit: 0 is accepted like a missing list, and more
    // than one burst is refused.
    EXPECT_FALSE(sentinel1Properties(withBursts("0")).empty());
    EXPECT_THROW(sentinel1Properties(withBursts("9")), Failure);
}

// The folder of a product, with the least content that GDAL needs to open it.
TEST_F(RadarProperties, AreThoseOfAProductsFolder) {
    // GDAL's drivers must be registered before GetDriverByName can find GTiff below.
    setUpGdal();
    const std::string folder = path("some.SAFE");
    // The empty part makes the product's folder itself, before the two folders in it.
    for (const char* part : {"", "/annotation", "/measurement"}) makeFolders(folder + part);
    std::string part = annotation;
    // The size becomes 6 columns and 4 rows like that of the TIFF below, because fromSentinel1
    // takes only an annotation that has the raster's size.
    part.replace(part.find("<numberOfSamples>25788"), 22,
                 "<outputPixels>16 bit Unsigned Integer</outputPixels><numberOfSamples>6");
    part.replace(part.find("<numberOfLines>16685"), 20, "<numberOfLines>4");
    part.replace(part.find("<productType>"), 13,
                 "<polarisation>VV</polarisation><mode>IW</mode><swath>IW</swath><productType>");
    part.insert(part.rfind("</product>"),
                "<geolocationGrid><geolocationGridPointList><geolocationGridPoint><line>0</line><pixel>2</pixel>"
                "<latitude>47</latitude><longitude>12</longitude><height>9</height></geolocationGridPoint>"
                "</geolocationGridPointList></geolocationGrid>");
    replaceFile(folder + "/annotation/a.xml", part);
    // Closing the dataset writes the TIFF to the disk, which must be done before the product is
    // opened.
    GDALClose(GetGDALDriverManager()->GetDriverByName("GTiff")->Create((folder + "/measurement/a.tiff").c_str(), 6, 4,
                                                                       1, GDT_UInt16, nullptr));
    replaceFile(folder + "/annotation/c.xml", "<calibration/>");
    // The chain of identifiers must hold: dmdID names the metadata objects, their pointers name
    // the data objects, and these contain the relative paths of the files written above.
    replaceFile(folder + "/manifest.safe", R"(<xfdu:XFDU><informationPackageMap><xfdu:contentUnit>
<xfdu:contentUnit unitType="Measurement Data Unit" repID="s1Level1MeasurementSchema" dmdID="description calibration"><dataObjectPointer dataObjectID="image"/></xfdu:contentUnit>
</xfdu:contentUnit></informationPackageMap><metadataSection>
<metadataObject ID="calibration"><dataObjectPointer dataObjectID="factors"/></metadataObject>
<metadataObject ID="description"><dataObjectPointer dataObjectID="text"/></metadataObject></metadataSection><dataObjectSection>
<dataObject ID="text" repID="s1Level1ProductSchema"><byteStream><fileLocation href="./annotation/a.xml"/></byteStream></dataObject>
<dataObject ID="factors" repID="s1Level1CalibrationSchema"><byteStream><fileLocation href="./annotation/c.xml"/></byteStream></dataObject>
<dataObject ID="image" repID="s1Level1MeasurementSchema"><byteStream><fileLocation href="./measurement/a.tiff"/></byteStream></dataObject>
</dataObjectSection></xfdu:XFDU>)");
    // The folder and its manifest are two names for the same product, so both must give the same
    // results.
    for (const std::string& name : {folder, folder + "/manifest.safe"}) {
        const auto source = RasterSource::open(name);
        const auto found = keyProperty(*source, "SAR_Product_MissionId");
        ASSERT_TRUE(found) << name;
        EXPECT_EQ(found->text(), "S1A");
        ASSERT_EQ(source->info()->groundPoints.size(), 1u);
        EXPECT_EQ(source->info()->groundPoints[0].column, 2.5) << "products count from the middle of the first pixel";
        EXPECT_EQ(source->info()->groundPoints[0].row, 0.5);
        source->setStatistics(1,
                              // Statistics are stored beside the product.
                              {.minimum = 2, .maximum = 5, .mean = 3, .standardDeviation = 1});
        // This ends the test before the next line reads from an empty optional.
        ASSERT_TRUE(source->info()->bands[0].statistics);
        EXPECT_EQ(source->info()->bands[0].statistics->maximum, 5);
    }
}

// A file with an XML text between binary segments, as other programs write it.
TEST_F(RadarProperties, GiveTheRecordOfAComplexImage) {
    GDALDataset* const memory = GetGDALDriverManager()->GetDriverByName("MEM")->Create("", 9, 7, 1, GDT_Byte, nullptr);
    // Between the segment's name and the record stand header fields of fixed width. The number of
    // blanks must therefore stay as it is, or the record would begin at the wrong place.
    const std::string record = "<SICD xmlns=\"urn:SICD:1.2.1\"><ImageData/></SICD>",
                      segment = "DES=XML_DATA_CONTENT=02U" + std::string(166, ' ') + "0000" + record;
    char** const options = CSLAddString(nullptr, segment.c_str());
    // Paths below /vsimem/ lie in GDAL's file system in memory, so this test leaves nothing on the
    // disk.
    constexpr const char* path = "/vsimem/radar.ntf";
    GDALClose(
        GetGDALDriverManager()->GetDriverByName("NITF")->CreateCopy(path, memory, FALSE, options, nullptr, nullptr));
    // CreateCopy takes over neither the options nor the source, so both are released here once the
    // copy is finished.
    CSLDestroy(options);
    GDALClose(memory);
    const auto source = RasterSource::open(path);
    const auto found = keyProperty(*source, "Sensor Independent Complex Data (SICD) XML");
    ASSERT_TRUE(found);
    // The record must come back character for character, whether GDAL gives the segment as encoded
    // data or as XML elements.
    EXPECT_EQ(found->text(), record);
}

}  // namespace
}  // namespace vexa
