/*
 * Reads and stores georeferences that lie beside a raster rather than in it: transforms in the
 * companion, references in .prj files, and coefficients and control points in text files.
 * storeXform records the geotransform and the folder along with a transform, and storedXform uses
 * them to reject a transform whose raster has been moved on the map since, and to find files that
 * moved with the raster. The text readers share textBeside and numbersIn, which tolerate units,
 * brackets and different separators.
 */
#include "platform/raster_store/georeference/georeference_files.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/core/file_rights.h"
#include "platform/core/moved_folder.h"
#include "platform/core/path.h"
#include "platform/core/xml.h"
#include "platform/raster_store/aux_file.h"
#include "platform/raster_store/georeference/file_place.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/raster_source.h"

#include <cpl_string.h>
#include <pugixml.hpp>

#include <algorithm>
#include <filesystem>
#include <map>
#include <span>
#include <sstream>

namespace vexa {
namespace {

// The element's name, and its attributes for the geotransform and for the folder in which the raster lay.
constexpr auto xformName = "GeodataXform", beginning = "from", home = "folder";

// Reads the first of these files that exists.
std::optional<std::string> textBeside(const std::string& raster, std::span<const char* const> endings) {
    if (isWholeName(raster)) return std::nullopt;
    // The endings replace the raster's extension: "_gcp.txt" beside "scene.tif" means
    // "scene_gcp.txt". The order of the endings decides which file wins.
    const std::string stem = joinPath(splitPath(raster).folder, stemOf(raster));
    std::string text;
    for (const char* ending : endings)
        if (mayRead(stem + ending) && readFileIfThere(stem + ending, text)) return text;
    return std::nullopt;
}

std::vector<double> numbersIn(std::string_view text) {
    std::vector<double> numbers;
    // Reading stops at the first word that isn't a number, so "+12.5 pixels" gives 12.5, and a
    // heading gives nothing.
    for (const std::string& word : splitList(text, " \t\r,;()")) {
        double number = 0;
        if (!readNumber(word.starts_with('+') ? word.substr(1) : word, number)) break;  // a unit after the number
        numbers.push_back(number);
    }
    return numbers;
}

// Parses "LINE_NUM_COEFF_1: 0.5" and "lineNumCoef = (0.5, ...);" alike: both give "linenumcoef" with all of its
// numbers.
std::map<std::string, std::vector<double>> namedNumbers(const std::string& text) {
    std::map<std::string, std::vector<double>> numbersByName;
    // Points into the map, whose entries stay where they are when others are added.
    std::vector<double>* lastNumbers = nullptr;
    for (const std::string& line : splitList(text, "\n")) {
        const size_t sign = line.find_first_of(":=");
        if (sign != std::string::npos) {
            std::string name;
            for (const char c : lowerCase(line.substr(0, sign)))
                if (c >= 'a' && c <= 'z') name += c;
            // Only letters are left of the name by now, so "LINE_NUM_COEFF_1" to
            // "LINE_NUM_COEFF_20" all add to one entry. Cutting the endings makes "lineOffset" and
            // "LINE_OFF" the same as well.
            if (name.ends_with("coeff")) name.pop_back();
            if (name.ends_with("offset")) name.resize(name.size() - 3);
            lastNumbers = &numbersByName[name];
        }
        // Lines before the first name are skipped. Later lines without a sign continue the numbers
        // of the last name, as in lists in brackets that run over several lines.
        if (!lastNumbers) continue;
        const std::vector<double> numbers = numbersIn(sign == std::string::npos ? line : line.substr(sign + 1));
        lastNumbers->insert(lastNumbers->end(), numbers.begin(), numbers.end());
    }
    return numbersByName;
}

}  // namespace

void storeXform(const RasterInfo& raster, IUnknown* xform) {
    if (!xform) return setAuxElement(raster.path, xformName, std::nullopt);
    pugi::xml_document document;
    // The flag keeps text that consists only of blanks, which pugixml would otherwise drop.
    document.load_string(toXml(xform).c_str(), pugi::parse_default | pugi::parse_ws_pcdata_single);
    pugi::xml_node element = document.document_element();
    element.set_name(xformName);
    std::string place;
    for (const double number : raster.transform.value_or(std::array<double, 6>()))
        place += (place.empty() ? "" : " ") + numberText(number);
    // Written even without a geotransform. The empty value tells beginsThere that the raster had
    // none, while a missing attribute means that another program wrote the element.
    element.append_attribute(beginning) = raster.transform ? place.c_str() : "";
    element.append_attribute(home) = splitPath(raster.path).folder.c_str();
    std::ostringstream text;
    element.print(text, "", pugi::format_raw);
    setAuxElement(raster.path, xformName, text.str());
}

namespace {

bool beginsThere(const pugi::xml_node& element, const RasterInfo& raster) {
    const pugi::xml_attribute place = element.attribute(beginning);
    if (!place) return true;  // other programs don't store it
    const std::vector<double> numbers = numbersIn(place.value());
    // A copy of the raster's description with the geotransform it had when the transform was
    // stored. Anything but six numbers means that it had none.
    RasterInfo before = raster;
    before.transform.reset();
    if (numbers.size() == 6) std::ranges::copy(numbers, before.transform.emplace().begin());
    // Without a geotransform now, the grids that follow from both descriptions are compared
    // instead.
    if (!raster.transform) return before.grid() == raster.grid();
    // A raster that had no geotransform then counts as placed by untoldPlace, so a script that has
    // copied these default numbers into the file doesn't invalidate the transform.
    return areSamePlace(before.transform.value_or(untoldPlace), *raster.transform, raster.columns, raster.rows);
}

}  // namespace

Ref<IUnknown> storedXform(const RasterInfo& raster) {
    const auto element = auxElement(raster.path, xformName);
    pugi::xml_document document;
    // A missing, unreadable or outdated transform gives an empty result, not an error.
    if (!element || !document.load_string(element->c_str()) || !beginsThere(document.document_element(), raster))
        return {};
    // An elevation model that the transform names may have been moved together with the raster.
    const auto [from, to] =
        uppermostMoved(document.document_element().attribute(home).value(), splitPath(raster.path).folder);
    // Must live until fromXml has run, since the files are looked up while the transform is read.
    const MovedFolder moved(from, to, true);
    return fromXml(*element);
}

std::string prjFileOf(const std::string& raster) {
    // Of the names that aren't plain files, only those in GDAL's virtual file systems can have a
    // neighbour.
    if (isWholeName(raster) && !raster.starts_with("/vsi")) return "";
    for (const char* extension : {"prj", "PRJ"})
        if (std::string file = withExtension(raster, extension);
            isWholeName(raster) ? files::exists(file) : fileExists(file))
            return file;
    return "";
}

SpatialReference referenceBeside(const std::string& raster) {
    // In bytes. Larger files are projects of other programs, which use the same extension.
    constexpr uintmax_t most = 100'000;
    const std::string file = prjFileOf(raster);
    std::error_code none;
    // If the size can't be read, file_size returns the largest possible number, so the file is
    // skipped like one that is too big.
    if (file.empty() || (!isWholeName(file) && std::filesystem::file_size(file, none) > most)) return {};
    try {
        std::string text = isWholeName(file) ? files::read(file) : readFile(file);
        if (text.starts_with("\xEF\xBB\xBF")) text.erase(0, 3);  // byte order mark of some editors
        // WKT has brackets, and the older format is recognized by their absence.
        if (text.find('[') != std::string::npos) return SpatialReference::fromText(text);
        OGRSpatialReference inWords;  // the older format in words: "Projection UTM", "Zone 10"
        const CPLStringList lines(CSLTokenizeString2(text.c_str(), "\r\n", 0));
        return inWords.importFromESRI(const_cast<char**>(lines.List())) == OGRERR_NONE ? referenceOf(&inWords)
                                                                                       : SpatialReference();
    } catch (const Failure&) {
        return {};  // the file has another purpose, and the raster is readable without it
    }
}

SpatialReference referenceBeside(const std::string& raster, GDALDataset& dataset) {
    // A reference says nothing about a raster that has neither a geotransform nor ground control
    // points, so the .prj file isn't read then.
    return geoTransformOf(dataset) || dataset.GetGCPCount() > 0 ? referenceBeside(raster) : SpatialReference();
}

// The 90 numbers are five offsets, five scales, and four polynomials of 20 coefficients. Offsets
// and scales come in the order line, sample, latitude, longitude, height.
std::optional<std::array<double, 90>> readCoefficients(const std::string& raster) {
    std::string text = textBeside(raster, coefficientTexts).value_or("");
    // Without a text file, the metadata is written out as lines of the same form, so that one
    // parser serves both.
    if (text.empty())
        for (const auto& [name, value] : RasterSource::open(raster)->metadata("RPC")) text += name + ":" + value + "\n";
    if (text.empty()) return std::nullopt;
    const auto found = namedNumbers(text);
    std::array<double, 90> values;
    size_t at = 0;
    // Appends the numbers of the first name that has exactly `count` of them. A name with too few
    // or too many is treated as missing, so the result has no gaps or shifted places.
    const auto take = [&](std::initializer_list<const char*> names, size_t count) {
        for (const char* name : names)
            if (const auto numbers = found.find(name); numbers != found.end() && numbers->second.size() == count) {
                for (const double number : numbers->second) values[at++] = number;
                return;
            }
        fail(E_FAIL, "The coefficients of " + raster + " lack " + *names.begin() + ".");
    };
    // The order of these calls is the order of the result: offsets at 0 to 4, scales at 5 to 9,
    // and the polynomials from 10, 30, 50 and 70.
    for (const bool scale : {false, true}) {
        take({scale ? "linescale" : "lineoff"}, 1);
        take({scale ? "sampscale" : "sampoff"}, 1);
        take({scale ? "latscale" : "latoff"}, 1);
        take({scale ? "longscale" : "longoff", scale ? "lonscale" : "lonoff"}, 1);
        take({scale ? "heightscale" : "heightoff"}, 1);
    }
    for (const char* name : {"linenumcoef", "linedencoef", "sampnumcoef", "sampdencoef"}) take({name}, 20);
    return values;
}

std::vector<GroundPoint> readControlPoints(const std::string& raster, int32_t columns, int32_t rows) {
    std::vector<GroundPoint> points;
    const auto text = textBeside(raster, std::array{"_gcp.txt", "_GCP.TXT"});
    if (!text) return points;
    // The centres of the corner cells, clockwise from the upper left. For 100 x 80 cells they are
    // (0.5, 0.5), (99.5, 0.5), (99.5, 79.5) and (0.5, 79.5).
    const std::array<std::pair<double, double>, 4> corners{
        {{0.5, 0.5}, {columns - 0.5, 0.5}, {columns - 0.5, rows - 0.5}, {0.5, rows - 0.5}}};
    for (const std::string& line : splitList(*text, "\n")) {
        const std::vector<double> n = numbersIn(line);
        if (n.empty()) continue;  // a heading
        // Three numbers are x, y and z of the next corner, so the order of the lines matters and a
        // fifth such line is an error. Four or five numbers begin with the column and row, and a
        // missing height becomes 0.
        if (n.size() == 3 && points.size() < 4)
            points.push_back({corners[points.size()].first, corners[points.size()].second, n[0], n[1], n[2]});
        else if (n.size() == 4 || n.size() == 5) points.push_back({n[0], n[1], n[2], n[3], n.size() == 5 ? n[4] : 0});
        else fail(E_FAIL, "A line of the control points beside " + raster + " can't be read: \"" + line + "\".");
    }
    return points;
}

}  // namespace vexa
