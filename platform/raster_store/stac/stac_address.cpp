/*
 * Turns the names under which STAC items are opened into addresses, and resolves the links between
 * STAC documents. stacItemNamed recognises the form of a name; for a connection file it calls
 * itemOf, which reads the file with readStacDocument and may ask the API's search for the
 * collection. An address on the web is then wrapped as STAC:"...", and addressOfStacItem takes it
 * out again. linkFrom decides whether a link may be followed and returns an empty text if not, so
 * its callers have to test for that.
 */
#include "platform/raster_store/stac/stac_address.h"

#include <vexa/transfer.h>

#include "platform/com/activation.h"
#include "platform/com/text.h"
#include "platform/core/json.h"
#include "platform/core/path.h"
#include "platform/core/progress.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/web_request.h"

#include <cpl_string.h>
#include <nlohmann/json.hpp>

#include <memory>

namespace vexa {
namespace {

constexpr std::string_view prefix = "STAC:\"", connection = ".qstac", mark = "stacitemhref";
constexpr size_t largest = size_t{16} << 20;  // STAC documents are texts of moderate size

bool isWeb(std::string_view link) {
    return equalNoCase(link.substr(0, 7), "http://") || equalNoCase(link.substr(0, 8), "https://");
}

}  // namespace

std::string linkFrom(const std::string& document, const std::string& link) {
    if (isWeb(link)) return link;
    constexpr std::string_view file = "file://";
    const bool isFile = link.starts_with(file) && !isWholeName(document);
    if (link.empty() || (!isFile && isWholeName(link))) return "";
    if (isWeb(document)) {
        const size_t host = document.find("://") + 3, root = std::min(document.find('/', host), document.size());
        if (link.starts_with("//")) return document.substr(0, host - 2) + link;
        if (link[0] == '/') return document.substr(0, root) + link;
        // The document's query and fragment are cut first, since a slash in them would count as a
        // folder.
        const std::string path = document.substr(0, document.find_first_of("?#", root));
        std::vector<std::string> parts = splitList(path.substr(root), "/");
        // The last part is the document's own name, unless the path ends in a slash. So ../b4.tif
        // in /v1/s/item.json leads to /v1/b4.tif. A ".." with no folder left is dropped and can't
        // climb into the host's name.
        if (!parts.empty() && path.back() != '/') parts.pop_back();
        const size_t question = std::min(link.find('?'), link.size());
        for (std::string& part : splitList(link.substr(0, question), "/"))
            if (part == ".." && !parts.empty()) parts.pop_back();
            else if (part != "." && part != "..") parts.push_back(std::move(part));
        std::string address = path.substr(0, root);
        for (const std::string& part : parts) address += "/" + part;
        return address + link.substr(question);
    }
    // Escapes such as %2F are decoded before the checks below, so that these judge the name that
    // will really be opened.
    const std::unique_ptr<char, decltype(&VSIFree)> plain(
        CPLUnescapeString(link.c_str() + (isFile ? file.size() : 0), nullptr, CPLES_URL), VSIFree);
    const std::string name = plain.get();
    if (name.empty() || name[0] == '\\' || isWholeName(name)) return "";
    if (name[0] == '/') return isWholeName(document) ? "" : name;
    return isFile ? "" : document.substr(0, document.rfind('/') + 1) + name;
}

std::string readStacDocument(const std::string& address) {
    std::string text;
    if (isWeb(address)) {
        RasterStatusHelper status;
        Bstr token, referer;
        if (knownClass(classes::CredentialManager))
            check(create<ICredentialManager>(classes::CredentialManager)
                      ->GetCredential(Bstr(address), token.out(), referer.out()));
        text = fetch({.url = address, .token = token.str(), .maxSize = largest}, status);
    } else {
        // One byte more than allowed is read, so that a file that is too large fails below instead
        // of being cut off unnoticed.
        text = files::read(address, 0, largest + 1);
    }
    if (text.size() > largest) fail(E_FAIL, address + " is too large for a text of a STAC catalog.");
    return text;
}

namespace {

// The address of an item that is given as "COLLECTION/ID" or "ID" of an API, or as the path of its file relative to the
// catalog's.
std::string itemOf(const std::string& file, const std::string& item) {
    const Json told = parseJson(readStacDocument(file));
    // The "url" is resolved like any other link, so it may also be a path relative to the
    // connection file.
    std::string catalog = linkFrom(file, textIn(told, "url"));
    if (catalog.empty()) fail(E_FAIL, file + " has no \"url\" of a STAC catalog.");
    if (hasExtension(item, ".json") || hasExtension(item, ".geojson")) return linkFrom(catalog, item);
    while (catalog.ends_with('/')) catalog.pop_back();
    if (hasExtension(catalog, ".json"))
        fail(E_FAIL, catalog + " has no search: its items are named by their files, such as scene/item.json.");
    // "S2/7" gives the collection S2 and the id 7. Without a slash, the whole text lands in
    // collection and is moved to id below.
    size_t slash = item.find('/');
    std::string collection = item.substr(0, slash), id = slash == std::string::npos ? "" : item.substr(slash + 1);
    if (id.empty()) {
        id = collection;
        const Json found = parseJson(readStacDocument(catalog + "/search?limit=1&ids=" + inUrl(id)));
        const Json& features = listIn(found, "features");
        // If nothing was found, collection stays empty, and the test below stops before it touches
        // features[0].
        collection = features.empty() ? "" : textIn(features[0], "collection");
        // The id is compared because a server that ignores the ids parameter would answer with
        // some other item.
        if (collection.empty() || textIn(features[0], "id") != id) fail(E_FAIL, catalog + " has no item " + id + ".");
    }
    return catalog + "/collections/" + inUrl(collection) + "/items/" + inUrl(id);
}

// An item may be named with a "container" for all of its rasters: "item.json/container".
std::string withoutContainer(const std::string& path) {
    constexpr std::string_view container = "/container";
    const size_t end = path.size() - std::min(path.size(), container.size());
    return equalNoCase(normalPath(path.substr(end)), container) ? path.substr(0, end) : path;
}

}  // namespace

std::string stacItemNamed(const std::string& itemName) {
    if (itemName.starts_with(prefix)) return itemName;
    // Positions found in plain are used to cut path, so both must have the same length.
    const std::string path = withoutContainer(normalPath(itemName)), plain = lowerCase(path);
    std::string address;
    if (const size_t at = plain.find(mark); at != std::string::npos) {
        // The character after the mark, such as "+", is skipped. The limit keeps substr from
        // throwing when the name ends with the mark.
        const std::string link = path.substr(std::min(at + mark.size() + 1, path.size()));
        address = isWeb(link) ? link : path.substr(0, at) + link;
    } else if (const size_t end = plain.find(std::string(connection) + "/"); end != std::string::npos && end > 0) {
        address = itemOf(path.substr(0, end + connection.size()), path.substr(end + connection.size() + 1));
    } else if (isWeb(path) && (hasExtension(path, ".json") || hasExtension(path, ".geojson"))) {
        address = path;
    } else {
        return hasExtension(path, ".json") ? path : itemName;
    }
    if (address.empty()) fail(E_FAIL, itemName + " leads to no item of a STAC catalog.");
    return isWeb(address) ? std::string(prefix) + address + "\"" : address;
}

std::string addressOfStacItem(const std::string& name) {
    // Removes the prefix and the closing quote. For a name that is only the prefix, the length
    // wraps around to a huge number, and substr still gives an empty text.
    return name.starts_with(prefix) ? name.substr(prefix.size(), name.size() - prefix.size() - 1) : "";
}

}  // namespace vexa
