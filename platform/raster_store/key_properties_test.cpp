/*
 * Checks key properties on small TIFF files, through the public functions and, for damage, through
 * a companion element written directly. The first test sets values with one source and reads them
 * with another that is opened later, then replaces and removes some. The second expects unusable
 * lists to read as if the property weren't there.
 */
#include "platform/raster_store/key_properties.h"

#include "platform/core/json.h"
#include "platform/geometry/objects.h"
#include "platform/raster_store/aux_file.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"

#include <nlohmann/json.hpp>

using namespace vexa;

class KeyPropertiesTest : public TestFolder {};

TEST_F(KeyPropertiesTest, ComeBackAsTheyWere) {
    const auto source =
        RasterWriter(path("a.tif"), formatNamed("TIFF"), {.columns = 4, .rows = 4, .bands = 2}).finish();
    // One value for each way of storing: a text with characters that XML must escape, numbers of
    // several types, and an array, which goes to the companion whole.
    const std::pair<const char*, Variant> values[] = {{"SensorName", Variant("a <sensor> & \"more\"")},
                                                      {"Wavelength", Variant(0.1)},
                                                      {"BlockCount", Variant(int32_t{7})},
                                                      {"Gains", Variant(std::vector<double>{1.5, 2.5})},
                                                      {"Float", Variant(0.1f)},
                                                      {"Thematic", Variant(true)}};
    // Band 1 is left out, so that the lookup there shows that bands don't share properties.
    for (const int32_t band : {0, 2})
        for (const auto& [name, value] : values) setKeyProperty(*source, name, value, band);
    setKeyProperty(*source, "log", Variant(newJsonObject(Json::parse(R"({"passes":[1,2],"b":{"c":null}})"))));
    setKeyProperty(*source, "place", Variant(newPoint({1, 2})));
    source->setStatistics(1, {1, 2, 3, 4});  // this makes GDAL rewrite the companion

    const auto again = RasterSource::open(path("a.tif"));
    for (const int32_t band : {0, 2})
        for (const auto& [name, value] : values) EXPECT_EQ(keyProperty(*again, name, band), value) << name;
    EXPECT_EQ(keyProperty(*again, "WAVELENGTH", 2), Variant(0.1));
    EXPECT_EQ(keyProperty(*again, "Wavelength", 1), std::nullopt);
    // The comparison of texts also requires that the members keep their order, "passes" before
    // "b", and that the null survives.
    EXPECT_EQ(jsonOf(keyProperty(*again, "Log")->object<IJSONObject>().get()).dump(),
              R"({"passes":[1,2],"b":{"c":null}})");
    EXPECT_TRUE(keyProperty(*again, "place")->object<IPoint>());
    EXPECT_EQ(again->metadata("", 2)["Wavelength"], "0.1");  // as other programs see it

    // The new text must displace both the number's metadata item and its type, though they were
    // stored under "Wavelength".
    setKeyProperty(*source, "wavelength", Variant("many"), 2);  // the name and type of the property may differ
    EXPECT_EQ(keyProperty(*again, "Wavelength", 2), Variant("many"));
    // The names differ in letter case from those that were set, and only band 0 is cleared.
    for (const char* name : {"LOG", "place", "sensorname", "wavelength", "blockcount", "gains", "float", "thematic"})
        setKeyProperty(*source, name, std::nullopt);
    EXPECT_FALSE(keyProperty(*source, "log") || keyProperty(*source, "Wavelength"));
}

// A companion may come from anywhere.
TEST_F(KeyPropertiesTest, ThatAreDamagedCountAsMissing) {
    const auto source = RasterWriter(path("a.tif"), formatNamed("TIFF"), {.columns = 4, .rows = 4}).finish();
    // Brackets nested 100000 deep would exhaust the stack of a parser that recurses without a
    // limit.
    const std::string deep = std::string(100000, '[') + std::string(100000, ']');
    // The second list has an entry with a valid name, so it only counts as missing if the list is
    // refused for its depth. The third can be parsed, but neither the number 1 nor an entry whose
    // name is a number is usable.
    for (const std::string& list : {deep, R"([{"name":"a","value":)" + deep + "}]", std::string(R"([1,{"name":2}])")}) {
        setAuxElement(source->path(), "KeyProperties", "<KeyProperties>" + list + "</KeyProperties>");
        EXPECT_EQ(keyProperty(*source, "a"), std::nullopt);
    }
}
