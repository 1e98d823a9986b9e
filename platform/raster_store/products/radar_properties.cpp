/*
 * Translates the descriptions that come with radar images into one set of named properties.
 * radarProperties chooses a reader by the name of GDAL's driver. The readers for Sentinel-1 and
 * RADARSAT-2 search the XML files of the product and hand a text to the public function that fills
 * the map, while the one for NITF passes on the embedded record. A required element that is absent
 * raises a failure in nodeAt. radarProperties catches it and returns an empty map, but direct
 * callers of the two public text functions get the failure itself.
 */
#include "platform/raster_store/products/radar_properties.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/core/date.h"
#include "platform/core/json.h"
#include "platform/core/path.h"
#include "platform/core/trace.h"
#include "platform/raster_store/files.h"

#include <cpl_string.h>
#include <gdal_priv.h>
#include <nlohmann/json.hpp>
#include <pugixml.hpp>

#include <sstream>

namespace vexa {
namespace {

using Properties = std::map<std::string, Variant>;

// pugixml gives an empty node for a path that isn't there, and reading from it would quietly yield
// an empty text. Failing here names the path instead.
pugi::xml_node nodeAt(pugi::xml_node node, const char* path) {
    const pugi::xml_node found = node.first_element_by_path(path);
    if (!found) fail(E_FAIL, std::string("The radar product's annotation lacks ") + path + ".");
    return found;
}
std::string textAt(pugi::xml_node node, const char* path) { return nodeAt(node, path).text().get(); }
double numberAt(pugi::xml_node node, const char* path) { return parseNumber(textAt(node, path)); }

// A vector from three elements.
Json vectorAt(pugi::xml_node node, const char* x, const char* y, const char* z) {
    return {{"x", numberAt(node, x)}, {"y", numberAt(node, y)}, {"z", numberAt(node, z)}};
}

// Nodes are only handles into the document, so callers must keep the returned document for as long
// as they use its nodes.
pugi::xml_document parseDocument(const std::string& text) {
    pugi::xml_document document;
    if (!document.load_buffer(text.data(), text.size())) fail(E_FAIL, "The radar product's annotation is no XML.");
    return document;
}

double secondsBetween(const std::string& first, const std::string& last) {
    Moment from, to;
    if (!readMoment(first, from) || !readMoment(last, to)) fail(E_FAIL, "The times of the radar image are none.");
    // Days and seconds are subtracted separately, so midnight needs no special case: from 23:59:58
    // to 00:00:03 on the next day gives 86400 + (3 - 86398) = 5.
    return (to.day - from.day) * 86400.0 + (to.seconds - from.seconds);
}

void put(Properties& properties, const char* name, const Variant& value) {
    properties[std::string("SAR_Product_") + name] = value;
}

// The XML files of a product that are in this folder of it, independent of how the product was opened.
std::vector<std::string> textsIn(const RasterSource& source, std::string_view folder) {
    CPLStringList files;
    // GetFileList hands over a list that the caller must free. CPLStringList takes it over and
    // keeps it beyond the callback.
    source.use([&](GDALDataset& dataset) { files = CPLStringList(dataset.GetFileList()); });
    std::vector<std::string> texts;
    // Only the direct parent folder is compared: for "annotation", x.SAFE/annotation/a.xml is
    // taken, but x.SAFE/annotation/calibration/c.xml is not. An empty `folder` takes the XML files
    // of all folders.
    for (int i = 0; i < files.size(); ++i)
        if (hasExtension(files[i], ".xml") && (folder.empty() || splitPath(splitPath(files[i]).folder).name == folder))
            texts.push_back(files::read(files[i]));
    return texts;
}

// Takes the first annotation whose columns and rows equal those of the opened raster, and gives an
// empty map if none does. A failure while reading an annotation isn't caught here, so it ends the
// search.
Properties fromSentinel1(const RasterSource& source) {
    const auto info = source.info();
    // There is an annotation for each polarisation and swath. Images of the same size have the same geometry.
    for (const std::string& text : textsIn(source, "annotation")) {
        Properties all = sentinel1Properties(text);
        if (all["SAR_Product_Cols"].as<int32_t>() == info->columns &&
            all["SAR_Product_Rows"].as<int32_t>() == info->rows)
            return all;
    }
    return {};
}

Properties fromRadarsat2(const RasterSource& source) {
    // A product may list other XML files, such as lookup tables. The text is searched before any
    // parsing, and the bracket is left open so that an element with attributes is found, too.
    for (const std::string& text : textsIn(source, ""))
        if (text.find("<product") != text.npos) return radarsat2Properties(text);
    return {};
}

Properties fromNitf(const RasterSource& source) {
    Properties properties;
    source.use([&](GDALDataset& dataset) {
        // The domain is a list of texts, of which the first is an XML document with one "des"
        // element per segment. A file without such segments leaves the map empty.
        CSLConstList const segments = dataset.GetMetadata("xml:DES");
        if (!segments || !*segments) return;
        const pugi::xml_document document = parseDocument(*segments);
        for (const pugi::xml_node segment : document.document_element().children("des")) {
            const pugi::xml_node data = segment.find_child_by_attribute("field", "name", "DESDATA");
            std::string content = data.attribute("value").value();
            // The decoded bytes overwrite the start of the same buffer, and the string is then cut
            // to their number: 8 characters without padding become 6 bytes. The lower limit of 0
            // keeps a negative length from turning into a huge size.
            const int length = CPLBase64DecodeInPlace(reinterpret_cast<GByte*>(content.data()));
            content.resize(static_cast<size_t>(std::max(length, 0)));
            // From GDAL 3.9 on, segments that hold XML are elements themselves.
            if (const pugi::xml_node record = data.child("xml_content").first_element_by_path("SICD")) {
                std::ostringstream text;
                // Raw format adds no line breaks or indentation of its own, so the record doesn't
                // get white space that it didn't have.
                record.print(text, "", pugi::format_raw);
                content = text.str();
            }
            // Segments with other contents are passed over. If several hold such a record, they
            // share one key and the last one remains.
            if (content.find("<SICD") != std::string::npos)
                properties["Sensor Independent Complex Data (SICD) XML"] = Variant(content);
        }
    });
    return properties;
}

}  // namespace

// What is read through nodeAt, textAt or numberAt is required. Burst list and coordinate
// conversions are looked up directly instead, so they may be absent: a missing burst list counts
// as 0 bursts and passes the check, and missing conversions only leave out their property.
Properties sentinel1Properties(const std::string& annotation) {
    const pugi::xml_document document = parseDocument(annotation);
    const pugi::xml_node product = document.document_element();
    const pugi::xml_node general = nodeAt(product, "generalAnnotation"),
                         image = nodeAt(product, "imageAnnotation/imageInformation");
    // Bursts overlap on the ground, so the times of the lines can't be interpolated between the first and the last.
    if (product.first_element_by_path("swathTiming/burstList").attribute("count").as_int() > 1)
        fail(E_FAIL, "The radar image is made of bursts, whose lines don't follow each other in time.");
    Properties properties;
    put(properties, "MissionId", textAt(product, "adsHeader/missionId"));
    put(properties, "ProductType", textAt(product, "adsHeader/productType"));
    // The side isn't read from the annotation, since the radar of Sentinel-1 looks to the right of
    // its track.
    put(properties, "ObservationDirection", "right");
    put(properties, "OrbitState", lowerCase(textAt(general, "productInformation/pass")));
    // Both orders are fixed here, whereas radarsat2Properties reads them from its annotation.
    put(properties, "LineTimeOrdering", "Increasing");
    put(properties, "PixelTimeOrdering", "Increasing");
    put(properties, "RadarFrequency", numberAt(general, "productInformation/radarFrequency"));
    put(properties, "FirstLineUtcTime", textAt(image, "productFirstLineUtcTime"));
    put(properties, "LastLineUtcTime", textAt(image, "productLastLineUtcTime"));
    put(properties, "AzimuthTimeInterval", numberAt(image, "azimuthTimeInterval"));
    put(properties, "SlantRangeTime", numberAt(image, "slantRangeTime"));
    put(properties, "RangePixelSpacing", numberAt(image, "rangePixelSpacing"));
    // The sizes are stored as reals like the other numbers. fromSentinel1 converts them to
    // integers before it compares them with the raster.
    put(properties, "Rows", numberAt(image, "numberOfLines"));
    put(properties, "Cols", numberAt(image, "numberOfSamples"));

    // Times and lists of coefficients stay texts as in the annotation, while positions and
    // velocities become numbers.
    Json orbit = Json::array(), conversions = Json::array();
    for (const pugi::xml_node orbitState : nodeAt(general, "orbitList").children("orbit"))
        orbit.push_back({{"time", textAt(orbitState, "time")},
                         {"position", vectorAt(orbitState, "position/x", "position/y", "position/z")},
                         {"velocity", vectorAt(orbitState, "velocity/x", "velocity/y", "velocity/z")}});
    for (const pugi::xml_node conversion :
         product.first_element_by_path("coordinateConversion/coordinateConversionList")
             .children("coordinateConversion"))
        conversions.push_back({{"azimuthTime", textAt(conversion, "azimuthTime")},
                               {"gr0", numberAt(conversion, "gr0")},
                               {"sr0", numberAt(conversion, "sr0")},
                               {"srgrCoefficients", textAt(conversion, "srgrCoefficients")},
                               {"grsrCoefficients", textAt(conversion, "grsrCoefficients")}});
    put(properties, "OrbitStateVectors", newJsonArray(orbit));
    // The key is left out if there are no records, rather than stored with an empty array.
    if (!conversions.empty()) put(properties, "CoordinateConversion", newJsonArray(conversions));
    return properties;
}

// Gives mostly the same keys as sentinel1Properties, but derives two of them: the time between
// lines comes from the first and the last time, and SlantRangeTime from the first ground range
// record. Without such records, SlantRangeTime is missing.
Properties radarsat2Properties(const std::string& annotation) {
    const pugi::xml_document document = parseDocument(annotation);
    const pugi::xml_node product = document.document_element();
    const pugi::xml_node source = nodeAt(product, "sourceAttributes"),
                         raster = nodeAt(product, "imageAttributes/rasterAttributes"),
                         made = nodeAt(product, "imageGenerationParameters");
    const std::string first = textAt(made, "sarProcessingInformation/zeroDopplerTimeFirstLine"),
                      last = textAt(made, "sarProcessingInformation/zeroDopplerTimeLastLine");
    const double lines = numberAt(raster, "numberOfLines");
    // Any product type other than SLC is treated as ground range and reported as GRD.
    const bool slant = textAt(made, "generalProcessingInformation/productType") == "SLC";
    Properties properties;
    put(properties, "MissionId", textAt(source, "satellite"));
    put(properties, "ProductType", slant ? "SLC" : "GRD");
    put(properties, "ObservationDirection", lowerCase(textAt(source, "radarParameters/antennaPointing")));
    put(properties, "OrbitState", lowerCase(textAt(source, "orbitAndAttitude/orbitInformation/passDirection")));
    put(properties, "LineTimeOrdering", textAt(raster, "lineTimeOrdering"));
    put(properties, "PixelTimeOrdering", textAt(raster, "pixelTimeOrdering"));
    put(properties, "RadarFrequency", numberAt(source, "radarParameters/radarCenterFrequency"));
    put(properties, "FirstLineUtcTime", first);
    put(properties, "LastLineUtcTime", last);
    // Between the first and the last line lie lines - 1 steps: 5 lines within 2 seconds are 0.5
    // seconds apart. A single line has no interval and gets 0, which also avoids a division by
    // zero.
    put(properties, "AzimuthTimeInterval", lines > 1 ? secondsBetween(first, last) / (lines - 1) : 0);
    put(properties, "RangePixelSpacing", numberAt(raster, "sampledPixelSpacing"));
    put(properties, "Rows", lines);
    put(properties, "Cols", numberAt(raster, "numberOfSamplesPerLine"));

    Json orbit = Json::array(), conversions = Json::array();
    for (const pugi::xml_node orbitState : nodeAt(source, "orbitAndAttitude/orbitInformation").children("stateVector"))
        orbit.push_back({{"time", textAt(orbitState, "timeStamp")},
                         {"position", vectorAt(orbitState, "xPosition", "yPosition", "zPosition")},
                         {"velocity", vectorAt(orbitState, "xVelocity", "yVelocity", "zVelocity")}});
    put(properties, "OrbitStateVectors", newJsonArray(orbit));
    for (const pugi::xml_node conversion : made.children("slantRangeToGroundRange")) {
        // The list is still empty only at the first record, so the time is taken from that one.
        if (conversions.empty())
            put(properties, "SlantRangeTime", numberAt(conversion, "slantRangeTimeToFirstRangeSample"));
        const double origin = numberAt(conversion, "groundRangeOrigin");
        // The failure gives up the whole map, so that no coefficients are passed on that count
        // from another origin.
        if (origin != 0) fail(E_FAIL, "Ground ranges that don't count from the image's edge aren't known.");
        // The first coefficient is the constant term and so the slant range at the origin: "8e5
        // 0.5" gives 8e5. A text without a blank is taken whole, because find then returns npos.
        const std::string factors = textAt(conversion, "groundToSlantRangeCoefficients");
        conversions.push_back({{"azimuthTime", textAt(conversion, "zeroDopplerAzimuthTime")},
                               {"gr0", origin},
                               {"sr0", parseNumber(factors.substr(0, factors.find(' ')))},
                               {"grsrCoefficients", factors}});
    }
    // The pixels of an SLC image already lie in slant range, so its records serve for
    // SlantRangeTime alone.
    if (!slant && !conversions.empty()) put(properties, "CoordinateConversion", newJsonArray(conversions));
    return properties;
}

Properties radarProperties(const RasterSource& source) {
    const std::string driver = source.info()->driver;
    // Only Failure is caught. Other exceptions, such as those of the standard library, reach the
    // caller.
    try {
        if (driver == "SAFE") return fromSentinel1(source);
        if (driver == "RS2") return fromRadarsat2(source);
        if (driver == "NITF") return fromNitf(source);
    } catch (const Failure& failure) {
        // A failure is only traced, since the pixels are still readable.
        if (traces(1)) writeTrace("Raster.RadarProperties", source.path() + ": " + failure.text());
    }
    return {};
}

}  // namespace vexa
