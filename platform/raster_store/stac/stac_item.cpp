/*
 * Reads the JSON text of a STAC item into a StacItemInfo: its date, and the images among its
 * assets with their size, place, reference and bands. GetSTACItemInfo checks the document, chooses
 * the assets by type and role, resolves their links with linkFrom, and has assetOf and bandOf
 * collect the facts. A fact may stand at the band, the asset or the item, so find searches a list
 * of places from the nearest to the farthest. What an item leaves out stays empty, and
 * StacAsset::isTold reports whether the image itself has to be opened for it.
 */
#include "platform/raster_store/stac/stac_item.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/core/json.h"
#include "platform/core/path.h"
#include "platform/raster_store/stac/stac_address.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <initializer_list>

namespace vexa {
namespace {

// The JSON objects that may contain a property of a band: the band itself, its asset and the item.
using Places = std::vector<const Json*>;

// The order of the places counts before that of the names: any of the names at a band wins over
// all names at its asset. A null counts as missing, so the search goes on. The result points into
// the parsed document and is valid only as long as that.
const Json* find(const Places& places, std::initializer_list<const char*> names) {
    for (const Json* place : places)
        for (const char* name : names)
            if (const auto found = place->find(name); found != place->end() && !found->is_null()) return &*found;
    return nullptr;
}
std::string textOf(const Json* value) { return value && value->is_string() ? value->get<std::string>() : ""; }
std::optional<double> numberOf(const Json* value) {  // also accepts numbers as texts, such as "nan"
    double number = 0;
    if (value && value->is_number()) return value->get<double>();
    return value && value->is_string() && readNumber(value->get<std::string>(), number) ? std::optional(number)
                                                                                        : std::nullopt;
}
// An entry that is no number becomes 0 and isn't left out, so that the others keep their
// positions.
std::vector<double> numbersOf(const Json* list) {
    std::vector<double> numbers;
    if (list && list->is_array())
        for (const Json& one : *list) numbers.push_back(numberOf(&one).value_or(0));
    return numbers;
}

// A type without an entry here gives an empty text. isTold is then false, and the type is taken
// from the file.
std::string gdalTypeNamed(const std::string& type) {
    for (const auto& [name, own] : {std::pair("uint8", "Byte"),
                                    {"uint16", "UInt16"},
                                    {"int16", "Int16"},
                                    {"uint32", "UInt32"},
                                    {"int32", "Int32"},
                                    {"float32", "Float32"},
                                    {"float64", "Float64"},
                                    {"cint16", "CInt16"},
                                    {"cint32", "CInt32"},
                                    {"cfloat32", "CFloat32"},
                                    {"cfloat64", "CFloat64"}})
        if (type == name) return own;
    return "";
}

// Names with a prefix such as "raster:" come from extensions of STAC; newer items may use the
// plain ones, so both are tried.
StacBand bandOf(const Places& places, const std::string& name) {
    StacBand band{.name = name, .unit = textOf(find(places, {"unit"}))};
    band.type = gdalTypeNamed(textOf(find(places, {"data_type"})));
    band.noData = numberOf(find(places, {"nodata"}));
    band.scale = numberOf(find(places, {"raster:scale", "scale"}));
    band.offset = numberOf(find(places, {"raster:offset", "offset"}));
    band.wavelength = numberOf(find(places, {"eo:center_wavelength", "center_wavelength"}));
    band.width = numberOf(find(places, {"eo:full_width_half_max", "full_width_half_max"}));
    return band;
}

// The address is left empty here; GetSTACItemInfo sets it from the link that it has already
// checked.
StacAsset assetOf(const std::string& key, const Json& asset, const Json& properties) {
    StacAsset result{.key = key};
    const Places places{&asset, &properties};
    const std::vector<double> shape = numbersOf(find(places, {"proj:shape"})),
                              place = numbersOf(find(places, {"proj:transform"}));
    const auto isSize = [](double size) { return size >= 1 && size <= INT32_MAX; };
    // proj:shape lists rows before columns. Both are set or neither is, so isTold needs to test
    // only the columns.
    if (shape.size() == 2 && std::ranges::all_of(shape, isSize)) {
        result.rows = static_cast<int32_t>(shape[0]);
        result.columns = static_cast<int32_t>(shape[1]);
    }
    // STAC lists a matrix row by row, while GDAL wants the left edge first. So 10, 0, 600000, 0,
    // -10, 5000000 becomes 600000, 10, 0, 5000000, 0, -10. A full matrix of nine numbers also
    // fits, as its last row isn't used.
    if (place.size() >= 6) result.transform = {place[2], place[0], place[1], place[5], place[3], place[4]};
    // The number 32633 becomes EPSG:32633, a text is taken as it is, and a PROJJSON object is
    // written back to text, which GDAL reads as well.
    if (const Json* code = find(places, {"proj:code", "proj:epsg", "proj:wkt2", "proj:projjson"}))
        result.reference = (code->is_number() ? "EPSG:" : "") + (code->is_string() ? textOf(code) : code->dump());

    // The three lists describe the same bands by position, and entry i of each adds to band i.
    // They may differ in length, so the longest one counts.
    const Json &all = listIn(asset, "bands"), &colors = listIn(asset, "eo:bands"),
               &values = listIn(asset, "raster:bands");
    // At least one band is made, even if no list exists, because addFactsFromFile uses the first
    // band as the pattern for those that it finds in the file.
    const size_t count = std::max({all.size(), colors.size(), values.size(), size_t{1}});
    for (size_t i = 0; i < count; ++i) {
        Places bandPlaces;
        for (const Json* list : {&all, &colors, &values})
            if (i < list->size() && (*list)[i].is_object()) bandPlaces.push_back(&(*list)[i]);
        // The name is sought before the asset and the item join the places, as a name found there
        // would be given to all of the bands.
        std::string name = textOf(find(bandPlaces, {"name"}));
        if (name.empty()) name = count == 1 ? key : key + "_" + std::to_string(i + 1);
        bandPlaces.insert(bandPlaces.end(), places.begin(), places.end());
        result.bands.push_back(bandOf(bandPlaces, name));
    }
    return result;
}

bool isImage(const Json& asset) {
    const std::string type = lowerCase(textIn(asset, "type"));
    if (type.empty()) {
        std::string link = textIn(asset, "href");
        // Signed links end in a query, which would hide the extension: b4.tif?sig=1 has to be seen
        // as b4.tif.
        link.resize(std::min(link.find('?'), link.size()));
        return std::ranges::any_of(std::initializer_list<const char*>{".tif", ".tiff", ".jp2"},
                                   [&](const char* extension) { return hasExtension(link, extension); });
    }
    // Only the start is compared, because parameters may follow, as in "image/tiff;
    // application=geotiff".
    return std::ranges::any_of(std::initializer_list<const char*>{"image/tiff", "image/vnd.stac.geotiff", "image/jp2",
                                                                  "image/jpeg", "image/png"},
                               [&](const char* image) { return type.starts_with(image); });
}
// A role that isn't a text equals none of the wanted words, so it is passed over without a
// failure.
bool hasRole(const Json& asset, std::initializer_list<const char*> wanted) {
    return std::ranges::any_of(listIn(asset, "roles"), [&](const Json& role) {
        return std::ranges::any_of(wanted, [&](const char* one) { return role == one; });
    });
}

// An asset without roles is recognised by its key.
bool isSmallPicture(const std::string& key, const Json& asset) {
    return hasRole(asset, {"thumbnail", "overview"}) ||
           (listIn(asset, "roles").empty() && (key == "thumbnail" || key == "overview"));
}

}  // namespace

// A missing noData value counts as untold, because only the file can say whether the band has a
// mask instead.
bool StacAsset::isTold() const {
    return columns > 0 && transform && !reference.empty() &&
           std::ranges::all_of(bands, [](const StacBand& band) { return !band.type.empty() && band.noData; });
}

StacItemInfo GetSTACItemInfo(const std::string& text, const std::string& address) {
    const Json item = parseJson(text);
    const std::string version = textIn(item, "stac_version");
    if (textIn(item, "type") != "Feature" || version.empty()) fail(E_FAIL, address + " is no item of a STAC catalog.");
    if (!version.starts_with("1."))
        fail(E_FAIL, address + " is an item of version " + version + ", not of 1.0 or 1.1.");
    const Json &assets = objectIn(item, "assets"), &properties = objectIn(item, "properties");
    // If any asset has the role "data", those without it are masks, previews and the like.
    const bool tellsData = std::ranges::any_of(
        assets.items(), [](const auto& asset) { return isImage(asset.value()) && hasRole(asset.value(), {"data"}); });
    StacItemInfo info{address, textIn(properties, "datetime"), {}};
    if (info.date.empty()) info.date = textIn(properties, "start_datetime");  // an item for many days, such as a mosaic
    std::string foreignLink;
    for (const auto& [key, asset] : assets.items()) {
        if (!isImage(asset) || isSmallPicture(key, asset) || hasRole(asset, {"metadata"})) continue;
        if (tellsData && !hasRole(asset, {"data"})) continue;
        // linkFrom also makes relative links whole, based on the address of the item.
        const std::string link = textIn(asset, "href"), place = linkFrom(address, link);
        if (place.empty()) {
            // A refused link only leaves out its asset. It is remembered for the message below,
            // which is needed only if no other asset remains.
            foreignLink = link;
            continue;
        }
        info.assets.push_back(assetOf(key, asset, properties));
        info.assets.back().address = place;
    }
    // Callers may rely on at least one asset: compositeText takes the first one without a test,
    // and gridOf looks for the finest.
    if (info.assets.empty())
        fail(E_FAIL,
             address + (foreignLink.empty() ? " has no assets with images that can be read."
                                            : " leads to " + foreignLink +
                                                  ". Only http and https are read, and files by items on the disk."));
    return info;
}

}  // namespace vexa
