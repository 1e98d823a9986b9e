#include "platform/raster_store/aux_file.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/core/file.h"
#include "platform/core/file_rights.h"
#include "platform/core/file_stamp.h"
#include "platform/core/path.h"
#include "platform/raster_store/derived_data.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/save_folder.h"

#include <pugixml.hpp>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <map>
#include <set>
#include <sstream>
#include <string_view>

namespace vexa {
namespace fs = std::filesystem;
namespace {

// Elements that GDAL writes itself. A "Subdataset" holds what GDAL stored for a part of the file; GDAL loses it when it
// writes for the whole file.
constexpr std::array<std::string_view, 7> gdalElements{"SRS",      "GeoTransform",  "GCPList", "Metadata",
                                                       "MaskBand", "PAMRasterBand", "Overview"};

}  // namespace

bool readBeside(const std::string& path, std::string& text) {
    if (!IsCloudStorage(path)) return readFileIfThere(path, text);
    if (!files::exists(path)) return false;
    text = files::read(path);
    return true;
}

namespace {

std::string ownFile(const std::string& path) { return IsSubDataset(path) ? ExtractFileName(path) : path; }
std::string auxFileOf(const std::string& path) { return ownFile(path) + ".aux.xml"; }

// False when the file doesn't exist or is empty, as after a write to a full disk.
bool loadAsItIs(const std::string& path, pugi::xml_document& document) {
    std::string text;
    if (!readBeside(auxFileOf(path), text) || text.empty()) return false;
    if (!document.load_buffer(text.data(), text.size(), pugi::parse_full) || !document.document_element())
        fail(E_FAIL, auxFileOf(path) + " is damaged.");
    return true;
}

// The system's own elements are copied into a metadata domain: GDAL preserves that when another program lets it rewrite
// the file, and load() restores the elements from it.
constexpr auto copies = "xml:vexa";

pugi::xml_node copiesIn(pugi::xml_document& document) {
    return document.document_element().find_child_by_attribute("Metadata", "domain", copies);
}

void copyToMetadata(pugi::xml_document& document, const char* name) {
    if (std::ranges::find(gdalElements, name) != gdalElements.end() || name == std::string_view("Subdataset")) return;
    pugi::xml_node root = document.document_element(), domain = copiesIn(document);
    if (!domain) {
        domain = root.append_child("Metadata");
        domain.append_attribute("domain") = copies;
        domain.append_attribute("format") = "xml";
        domain.append_child("Copies");
    }
    pugi::xml_node home = domain.first_child();
    while (home.remove_child(name)) {}
    for (const pugi::xml_node& element : root.children(name)) home.append_copy(element);
    if (!home.first_child()) root.remove_child(domain);
}

bool load(const std::string& path, pugi::xml_document& document) {
    if (!loadAsItIs(path, document)) return false;
    pugi::xml_node root = document.document_element();
    const auto all = copiesIn(document).first_element_by_path("Copies").children();
    if (std::ranges::none_of(all, [&](const pugi::xml_node& copy) { return !!root.child(copy.name()); }))
        for (const pugi::xml_node& copy : all) root.append_copy(copy);
    return true;
}

// The node that contains a raster's elements: the root, or the raster's "Part". The name of a part leaves out the path
// of the file, which may be moved.
pugi::xml_node nodeOfRaster(const std::string& path, pugi::xml_document& document, bool make = false) {
    pugi::xml_node root = document.document_element();
    if (!IsSubDataset(path)) return root;
    std::string name = path;
    const std::string file = ExtractFileName(path);
    name.erase(name.find(file), file.size());
    pugi::xml_node part = root.find_child_by_attribute("Part", "name", name.c_str());
    if (!part && make) (part = root.append_child("Part")).append_attribute("name").set_value(name.c_str());
    return part;
}

std::string textOf(const pugi::xml_node& node) {
    std::ostringstream text;
    node.print(text, "  ");
    return text.str();
}

pugi::xml_node parse(const std::string& element, pugi::xml_document& document) {
    if (!document.load_string(element.c_str())) fail(E_INVALIDARG, "This is no XML element.");
    return document.document_element();
}

}  // namespace

namespace {

bool isOlder(const std::string& file, const char* companion) {
    std::error_code none;
    const fs::path aux = file + companion;
    constexpr std::chrono::milliseconds closing{10};  // GDAL closes a raster shortly after its companion
    return fs::is_regular_file(file, none) && fs::is_regular_file(aux, none) &&
           fs::last_write_time(aux, none) + closing < fs::last_write_time(file, none);
}

// Tells whether the statistics were counted in another file than the present one. Files that are moved, unpacked or
// downloaded keep their time, so an older file may still be a replacement. Its size or time then differs from
// STATISTICS_FILE; times may differ by 2 seconds, to which archives round. Copies of both files are younger than the
// statistics, and count as the same.
bool areStatisticsOfAnotherFile(const std::string& file) {
    std::string text;
    std::error_code none;
    if (!fs::is_regular_file(file, none) || !mayRead(file + ".aux.xml") || !readFileIfThere(file + ".aux.xml", text))
        return false;
    const FileStamp stamp = stampOf(file);
    constexpr std::string_view begin = "key=\"STATISTICS_FILE\">";
    for (size_t position = text.find(begin); position != text.npos; position = text.find(begin, position + 1)) {
        long long size = 0, time = 0, countTime = 0;
        int length = 0;
        if (std::sscanf(text.c_str() + position + begin.size(), "%lld %lld %lld %n", &size, &time, &countTime,
                        &length) != 3)
            continue;
        // Another program may have recounted the band, and kept the unknown STATISTICS_FILE: then the mean differs, and
        // the mark says nothing.
        const size_t mean = position + begin.size() + static_cast<size_t>(length);
        const size_t first = std::min(text.rfind("<Metadata", position), position);
        const std::string band = text.substr(first, text.find("</Metadata>", position) - first);
        if (band.find("key=\"STATISTICS_MEAN\">" + text.substr(mean, text.find('<', mean) - mean) + '<') == band.npos)
            continue;
        if (stamp.seconds < countTime &&
            (std::abs(stamp.seconds - time) > 2 || static_cast<long long>(stamp.size) != size))
            return true;
    }
    return false;
}

}  // namespace

std::string markOfCounted(const std::string& path, double mean) {
    const FileStamp file = stampOf(ownFile(path));
    if (file == FileStamp{}) return "";
    return std::to_string(file.size) + ' ' + std::to_string(file.seconds) + ' ' + std::to_string(std::time(nullptr)) +
           ' ' + numberText(mean);
}
bool isAuxOutdated(const std::string& path, const char* companion) {
    const std::string file = ownFile(path);
    return isOlder(file, companion) || (companion == std::string_view(".aux.xml") && areStatisticsOfAnotherFile(file));
}
void renewAux(const std::string& path, const char* companion) {
    std::error_code none;  // without write access nothing was changed here, so an error doesn't matter
    const std::string file = ownFile(path);
    if (isOlder(file, companion)) fs::last_write_time(file + companion, fs::last_write_time(file, none), none);
}

std::optional<std::string> auxElement(const std::string& path, const std::string& name) {
    pugi::xml_document document;
    try {
        if (!mayRead(auxFileOf(path)) || !load(path, document)) return std::nullopt;
    } catch (const Failure&) {
        // A damaged file is ignored, as the pixels can still be read, unless it contains the element.
        if (std::string text; readBeside(auxFileOf(path), text) && text.find('<' + name) != text.npos) throw;
        return std::nullopt;
    }
    const pugi::xml_node found = nodeOfRaster(path, document).child(name.c_str());
    return found ? std::optional(textOf(found)) : std::nullopt;
}

namespace {

// Replaces all elements of this name.
void putElements(const std::string& path, const std::string& name, const std::vector<std::string>& elements) {
    const std::string file = auxFileOf(path);
    std::optional<SaveFolder> turn;  // cloud stores have no locks
    if (!isWholeName(file)) turn.emplace(file, SaveFolder::Others::wait);
    if (isAuxOutdated(path)) dropAuxStatistics(path, true);
    pugi::xml_document document;
    if (!load(path, document)) {
        if (elements.empty()) return;
        document.append_child("PAMDataset");
    }
    pugi::xml_node root = document.document_element(), home = nodeOfRaster(path, document, !elements.empty());
    while (home.remove_child(name.c_str())) {}
    for (const std::string& element : elements) {
        pugi::xml_document added;
        if (name != parse(element, added).name()) fail(E_INVALIDARG, "This is no element \"" + name + "\".");
        home.append_copy(added.document_element());
    }
    if (home != root && !home.first_child()) root.remove_child(home);
    copyToMetadata(document, home == root ? name.c_str() : "Part");
    if (root.first_child()) files::write(file, textOf(document));
    else files::remove(file);
}

}  // namespace

void setAuxElement(const std::string& path, const std::string& name, const std::optional<std::string>& element) {
    putElements(path, name, element ? std::vector{*element} : std::vector<std::string>());
}

std::optional<std::array<double, 6>> auxTransform(const std::string& path) {
    pugi::xml_document document;
    const std::optional<std::string> element = auxElement(path, "GeoTransform");
    if (!element || !document.load_string(element->c_str())) return std::nullopt;
    const std::vector<std::string> words = splitList(document.document_element().text().get(), ", \n");
    std::array<double, 6> transform;
    if (words.size() != transform.size()) return std::nullopt;
    for (size_t i = 0; i < words.size(); ++i)
        if (!readNumber(words[i], transform[i])) return std::nullopt;
    return transform;
}
void setAuxTransform(const std::string& path, const std::array<double, 6>& transform) {
    std::string text;
    for (const double number : transform) text += (text.empty() ? "" : ", ") + numberText(number);
    setAuxElement(path, "GeoTransform", "<GeoTransform>" + text + "</GeoTransform>");
}

void setAuxReference(const std::string& path, const std::string& text) {
    pugi::xml_document document;
    document.append_child("SRS").text().set(text.c_str());
    setAuxElement(path, "SRS", textOf(document));
}

void dropAuxHistograms(const std::string& path, std::span<const int32_t> bands) {
    pugi::xml_document document;
    if (bands.empty() || IsSubDataset(path) || !load(path, document)) return;
    const std::set<int32_t> wanted(bands.begin(), bands.end());
    bool isAny = false;
    for (pugi::xml_node band : document.document_element().children("PAMRasterBand"))
        if (wanted.contains(band.attribute("band").as_int())) isAny |= band.remove_child("Histograms");
    if (isAny) files::write(auxFileOf(path), textOf(document));
}

namespace {

bool dropAuxCounts(pugi::xml_node table) {
    int place = 0;
    pugi::xml_node column = table.child("FieldDefn");
    for (; column && !isCountColumn(column.child_value("Name")); ++place) column = column.next_sibling("FieldDefn");
    bool isChanged = false;
    for (pugi::xml_node row = column ? table.child("Row") : column; row; row = row.next_sibling("Row")) {
        pugi::xml_node cell = row.child("F");
        for (int i = 0; i < place; ++i) cell = cell.next_sibling("F");
        if (cell.text().as_double() == 0) continue;
        cell.text().set("0");
        isChanged = true;
    }
    return isChanged;
}

}  // namespace

bool dropAuxStatistics(const std::string& path, bool ofAllParts) {
    pugi::xml_document document;
    if ((IsSubDataset(path) && !ofAllParts) || !load(path, document)) return false;
    std::vector<pugi::xml_node> bands;
    const auto add = [&](const pugi::xml_node& raster) {
        for (const pugi::xml_node& band : raster.children("PAMRasterBand")) bands.push_back(band);
    };
    add(document.document_element());
    if (ofAllParts)
        for (const pugi::xml_node& part : document.document_element().children("Subdataset"))
            add(part.child("PAMDataset"));
    bool isChanged = false;
    for (pugi::xml_node& band : bands) {
        isChanged |= band.remove_child("Histograms");
        isChanged |= dropAuxCounts(band.child("GDALRasterAttributeTable"));
        for (pugi::xml_node items : band.children("Metadata"))
            for (pugi::xml_node item = items.first_child(); item;) {
                const pugi::xml_node next = item.next_sibling();
                if (std::string_view(item.attribute("key").value()).starts_with("STATISTICS_"))
                    isChanged |= items.remove_child(item);
                item = next;
            }
    }
    if (isChanged) files::write(auxFileOf(path), textOf(document));
    return isChanged;
}

std::vector<std::string> foreignAuxElements(const std::string& path) {
    std::vector<std::string> elements;
    pugi::xml_document document;
    if (load(path, document))
        for (const pugi::xml_node& child : nodeOfRaster(path, document).children())
            if (child.type() == pugi::node_element &&
                std::ranges::find(gdalElements, child.name()) == gdalElements.end())
                elements.push_back(textOf(child));
    return elements;
}

void restoreAuxElements(const std::string& path, const std::vector<std::string>& elements) {
    pugi::xml_document writtenDocument;
    try {
        loadAsItIs(path, writtenDocument);  // GDAL reports no error when it could write only a part
    } catch (const Failure&) {
        fail(STG_E_MEDIUMFULL, auxFileOf(path) + " can't be written whole: the disk is full.");
    }
    std::map<std::string, std::vector<std::string>> byName;  // the parts of a file share the name "Part"
    for (const std::string& element : elements) {
        pugi::xml_document document;
        byName[parse(element, document).name()].push_back(element);
    }
    for (const auto& [name, all] : byName)
        if (!nodeOfRaster(path, writtenDocument).child(name.c_str())) putElements(path, name, all);
}

}  // namespace vexa
