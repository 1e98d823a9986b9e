// What a raster is, and copies of it in another form.
#include "host/bands.h"
#include "host/bar.h"
#include "host/command.h"
#include "host/interrupt.h"

#include <vexa/events.h>
#include <vexa/job_listeners.h>
#include <vexa/persist.h>
#include <vexa/raster_dataset.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <map>
#include <optional>
#include <unistd.h>

namespace host {
namespace {

using namespace vexa;

const std::map<std::string, rstPixelType> pixelTypes = {
    {"u1", PT_U1},   {"u2", PT_U2},     {"u4", PT_U4},     {"u8", PT_U8},     {"s8", PT_S8},
    {"u16", PT_U16}, {"s16", PT_S16},   {"u32", PT_U32},   {"s32", PT_S32},   {"f32", PT_F32},
    {"f64", PT_F64}, {"cs16", PT_CS16}, {"cs32", PT_CS32}, {"cf32", PT_CF32}, {"cf64", PT_CF64}};
const std::map<std::string, rstResamplingTypes> methods = {{"nearest", ResampleNearest},
                                                           {"bilinear", ResampleBilinear},
                                                           {"cubic", ResampleCubic},
                                                           {"majority", ResampleMajority}};

Ref<IWorkspace> workspaceOf(const std::string& folder) {
    Ref<IWorkspace> workspace;
    check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)->OpenFromFile(Bstr(folder), 0, workspace.out()),
          "opening " + folder);
    return workspace;
}

using host::json;
std::string json(const std::optional<double>& value) { return value ? json(*value) : "null"; }
template<class Values> std::string list(const Values& values) {
    std::string text = "[";
    for (const auto& value : values) text += (text.size() > 1 ? ", " : "") + json(value);
    return text + "]";
}

std::string referenceText(ISpatialReference* reference) {
    if (!reference) return {};  // a computed raster may have none
    int32_t code = 0;
    Bstr text;
    check(reference->get_FactoryCode(&code), "reading the reference");
    // A code counts with the authority that gave it.
    for (const char* authority : {"EPSG:", "ESRI:", "IGNF:", "OGC:"}) {
        Ref<ISpatialReference> known;
        const std::string name = authority + std::to_string(code);
        if (code <= 0 || failed(create<ISpatialReferenceFactory>(classes::SpatialReferenceFactory)
                                    ->CreateFromText(Bstr(name), known.out())))
            continue;
        VARIANT_BOOL same = VARIANT_FALSE;
        check(known.query<IClone>()->IsEqual(queryAs<IClone>(reference).get(), &same), "comparing references");
        if (same) return name;
    }
    check(reference->ExportToText(text.out()), "reading the reference");
    return text.str();
}

struct Facts {
    int32_t columns = 0, rows = 0, bands = 0, pyramids = 0;
    rstPixelType type = 0;
    std::string format, compression, reference;
    double extent[4] = {}, cell[2] = {};
    std::vector<std::optional<double>> noData;  // one for each band
    std::vector<std::optional<Statistics>> statistics;
    std::vector<std::vector<Color>> colors;
    std::vector<std::vector<std::string>> tableFields;
};

Facts factsOf(const Ref<IRasterDataset>& dataset) {
    Facts facts;
    Bstr text;
    check(dataset->get_Format(text.out()), "reading the format");
    facts.format = text.str();
    check(dataset->get_CompressionType(text.out()), "reading the compression");
    facts.compression = text.str();

    const auto bands = dataset.query<IRasterBandCollection>();
    check(bands->get_Count(&facts.bands), "counting the bands");
    for (int32_t i = 0; i < facts.bands; ++i) {
        Ref<IRasterBand> band;
        VARIANT noData;
        check(bands->Item(i, band.out()), "reading a band");
        const auto shape = band.query<IRasterProps>();
        if (i == 0) {
            Ref<IPnt> cell;
            check(shape->get_Width(&facts.columns), "reading the size");
            check(shape->get_Height(&facts.rows), "reading the size");
            check(shape->get_PixelType(&facts.type), "reading the pixel type");
            check(shape->MeanCellSize(cell.out()), "reading the cell size");
            cell->get_X(&facts.cell[0]);
            cell->get_Y(&facts.cell[1]);
            check(band.query<IRasterPyramid>()->get_Levels(&facts.pyramids), "reading the pyramids");
        }
        check(shape->get_NoDataValue(&noData), "reading the NoData value");
        facts.noData.push_back(noData.vt == VT_R8 ? std::optional(noData.r8) : std::nullopt);
        facts.statistics.push_back(statisticsOf(band));
        facts.colors.push_back(colorsOf(band));
        facts.tableFields.push_back(tableFieldsOf(band));
    }

    const auto place = dataset.query<IGeoDataset>();
    Ref<IEnvelope> extent;
    Ref<ISpatialReference> reference;
    check(place->get_Extent(extent.out()), "reading the extent");
    check(extent->QueryCoords(&facts.extent[0], &facts.extent[1], &facts.extent[2], &facts.extent[3]),
          "reading the extent");
    check(place->get_SpatialReference(reference.out()), "reading the reference");
    facts.reference = referenceText(reference.get());
    return facts;
}

std::string nameOf(rstPixelType type) {
    for (const auto& [name, code] : pixelTypes)
        if (code == type) return name;
    return std::to_string(type);
}

Ref<ISpatialReference> referenceNamed(const std::string& text) {
    const auto factory = create<ISpatialReferenceFactory>(classes::SpatialReferenceFactory);
    Ref<ISpatialReference> reference;
    if (std::filesystem::exists(text))
        check(factory->CreateFromPrjFile(Bstr(text), reference.out()), "reading " + text);
    else check(factory->CreateFromText(Bstr(text), reference.out()), "reading the reference \"" + text + "\"");
    return reference;
}

std::vector<double> numbersIn(const std::string& key, const std::string& text, size_t least, size_t most) {
    std::vector<double> numbers;
    for (const char* at = text.c_str(); *at;) {
        char* end = nullptr;
        numbers.push_back(std::strtod(at, &end));
        if (end == at || (*end && *end != ',')) throw Usage(key + " takes numbers with commas between them");
        at = *end ? end + 1 : end;
    }
    if (numbers.size() < least || numbers.size() > most)
        throw Usage(key + " takes " + std::to_string(most) + " numbers");
    return numbers;
}

template<class Value>
Value choice(const std::map<std::string, Value>& choices, const std::string& key, const std::string& text) {
    const auto found = choices.find(text);
    if (found != choices.end()) return found->second;
    std::string all;
    for (const auto& [name, value] : choices) all += (all.empty() ? "" : ", ") + name;
    throw Usage(key + " is one of " + all);
}

// Reference first, then the area, then the cells: each follows from the ones before where it isn't given.
void shape(const Ref<IRaster>& raster, const std::map<std::string, std::string>& options) {
    const auto given = [&](const char* key) { return options.count(key) > 0; };
    const auto properties = raster.query<IRasterProps>();
    if (given("pixeltype"))
        check(properties->put_PixelType(choice(pixelTypes, "pixeltype", options.at("pixeltype"))),
              "setting the pixel type");
    if (given("resampling"))
        check(raster->put_ResampleMethod(choice(methods, "resampling", options.at("resampling"))),
              "setting the resampling");
    if (!given("reference") && !given("extent") && !given("cellsize")) return;
    if (given("extent") || given("cellsize")) {
        // Who asks for a grid wants it upright: a raster that lies aslant keeps its own cells unless it was placed anew.
        Ref<IGeodataXform> way;
        check(raster.query<IRaster2>()->get_GeodataXform(way.out()), "reading the way to the map");
        if (way) check(raster.query<IRaster2>()->put_GeodataXform(way.get()), "placing the raster");
    }

    Ref<ISpatialReference> reference;
    if (given("reference")) {
        double x, y;
        Ref<IEnvelope> place;
        check(properties->get_SpatialReference(reference.out()), "reading the reference");
        check(properties->get_Extent(place.out()), "reading the extent");
        check(place->get_XMin(&x), "reading the extent");
        check(place->get_YMax(&y), "reading the extent");
        // What has no grid in a map counts its cells from the middle of the first.
        if ((!reference || referenceText(reference.get()).empty()) && x == -0.5 && y == 0.5)
            throw std::runtime_error("a raster without a place in a map can't be projected");
        reference = referenceNamed(options.at("reference"));
        check(properties->put_SpatialReference(reference.get()), "projecting the raster");
    }
    check(properties->get_SpatialReference(reference.out()), "reading the reference");
    double cell[2];
    if (given("cellsize")) {
        const auto numbers = numbersIn("cellsize", options.at("cellsize"), 1, 2);
        cell[0] = numbers.front(), cell[1] = numbers.back();
        if (!(cell[0] > 0 && cell[1] > 0)) throw Usage("cells have a size above 0");
    } else {
        const auto analysis = raster.query<IRasterAnalysisProps>();
        check(analysis->get_PixelWidth(&cell[0]), "reading the cell size");
        check(analysis->get_PixelHeight(&cell[1]), "reading the cell size");
    }
    Ref<IEnvelope> extent;
    double box[4];
    check(properties->get_Extent(extent.out()), "reading the extent");
    check(extent->QueryCoords(&box[0], &box[1], &box[2], &box[3]), "reading the extent");
    if (given("extent")) {
        const auto wanted = numbersIn("extent", options.at("extent"), 4, 4);
        if (!(wanted[2] > wanted[0] && wanted[3] > wanted[1])) throw Usage("extent is xmin,ymin,xmax,ymax");
        if (wanted[0] >= box[2] || wanted[2] <= box[0] || wanted[1] >= box[3] || wanted[3] <= box[1])
            throw Usage("this extent holds nothing of the raster, which reaches over " + list(box));
        std::copy(wanted.begin(), wanted.end(), box);
    }
    const double columns = std::max(1.0, std::round((box[2] - box[0]) / cell[0])),
                 rows = std::max(1.0, std::round((box[3] - box[1]) / cell[1]));
    if (columns > 2e9 || rows > 2e9) throw Usage("that are too many cells");
    // Whole cells, from the upper left corner on.
    check(extent->PutCoords(box[0], box[3] - rows * cell[1], box[0] + columns * cell[0], box[3]), "setting the extent");
    check(extent->putref_SpatialReference(reference.get()), "setting the extent");
    check(properties->put_Width(static_cast<int32_t>(columns)), "setting the size");
    check(properties->put_Height(static_cast<int32_t>(rows)), "setting the size");
    check(properties->put_Extent(extent.get()), "setting the extent");
}

}  // namespace

Ref<IRasterDataset> openRaster(const std::string& name) {
    if (name.empty()) throw Usage("a raster has a name");
    Ref<IRasterDataset> dataset;
    check(workspaceOf(std::filesystem::current_path().string())
              .query<IRasterWorkspace>()
              ->OpenRasterDataset(Bstr(name), dataset.out()),
          "opening " + name);
    return dataset;
}

void rasterInfo(const Arguments& arguments) {
    if (arguments.words.size() != 1) throw Usage("one raster is needed");
    const Facts facts = factsOf(openRaster(arguments.words[0]));
    if (arguments.json) {
        const bool noData =
            std::any_of(facts.noData.begin(), facts.noData.end(), [](const auto& value) { return value.has_value(); });
        std::printf(
            "{\"columns\": %d, \"rows\": %d, \"bands\": %d, \"pixelType\": %d, \"noData\": %s, \"extent\": %s, "
            "\"cellSize\": %s, \"reference\": %s, "
            "\"pyramids\": %d, \"format\": %s, \"compression\": %s, \"statistics\": [",
            facts.columns, facts.rows, facts.bands, facts.type,
            !noData                    ? "null"
            : facts.noData.size() == 1 ? json(facts.noData[0]).c_str()
                                       : list(facts.noData).c_str(),
            list(facts.extent).c_str(), list(facts.cell).c_str(), host::quoted(facts.reference).c_str(), facts.pyramids,
            host::quoted(facts.format).c_str(), host::quoted(facts.compression).c_str());
        for (size_t i = 0; i < facts.statistics.size(); ++i) {
            const auto& s = facts.statistics[i];
            if (i > 0) std::printf(", ");
            if (!s) std::printf("null");
            else
                std::printf(
                    "{\"minimum\": %s, \"maximum\": %s, \"mean\": %s, \"standardDeviation\": %s, "
                    "\"median\": %s, \"count\": %s}",
                    json(s->minimum).c_str(), json(s->maximum).c_str(), json(s->mean).c_str(),
                    json(s->deviation).c_str(), std::isnan(s->median) ? "null" : json(s->median).c_str(),
                    s->count > 0 ? json(s->count).c_str() : "null");
        }
        std::printf("], \"colors\": [");
        for (size_t i = 0; i < facts.colors.size(); ++i) {
            std::printf(i > 0 ? ", " : "");
            if (facts.colors[i].empty()) std::printf("null");
            for (size_t c = 0; c < facts.colors[i].size(); ++c)
                std::printf("%s%s", c > 0 ? ", " : "[", list(facts.colors[i][c]).c_str());
            if (!facts.colors[i].empty()) std::printf("]");
        }
        std::printf("], \"tables\": [");
        for (size_t i = 0; i < facts.tableFields.size(); ++i) {
            std::string names;
            for (const std::string& name : facts.tableFields[i])
                names += (names.empty() ? "" : ", ") + host::quoted(name);
            std::printf("%s%s", i > 0 ? ", " : "", names.empty() ? "null" : ("[" + names + "]").c_str());
        }
        std::printf("]}\n");
        return;
    }
    std::printf("%s\n", arguments.words[0].c_str());
    std::printf("  format      %s%s%s\n", facts.format.c_str(), facts.compression.empty() ? "" : ", ",
                facts.compression.c_str());
    std::printf("  size        %d x %d cells, %d %s of type %s\n", facts.columns, facts.rows, facts.bands,
                facts.bands == 1 ? "band" : "bands", nameOf(facts.type).c_str());
    std::printf("  extent      x %s to %s, y %s to %s\n", number(facts.extent[0]).c_str(),
                number(facts.extent[2]).c_str(), number(facts.extent[1]).c_str(), number(facts.extent[3]).c_str());
    std::printf("  cell size   %s x %s\n", number(facts.cell[0]).c_str(), number(facts.cell[1]).c_str());
    std::printf("  reference   %s\n", facts.reference.empty() ? "unknown" : facts.reference.c_str());
    std::printf("  pyramids    %d %s\n", facts.pyramids, facts.pyramids == 1 ? "level" : "levels");
    for (size_t i = 0; i < facts.statistics.size(); ++i) {
        std::printf("  band %-6zu ", i + 1);
        if (facts.noData[i]) std::printf(" NoData %s", number(*facts.noData[i]).c_str());
        if (const auto& s = facts.statistics[i]) std::printf(" %s", text(*s).c_str());
        std::printf("\n");
        if (const auto& colors = facts.colors[i]; !colors.empty()) {
            constexpr size_t shown = 8;
            std::printf("    %zu colours:", colors.size());
            for (size_t c = 0; c < std::min(colors.size(), shown); ++c)
                std::printf(" %d #%02X%02X%02X", colors[c][0], colors[c][1], colors[c][2], colors[c][3]);
            std::printf(colors.size() > shown ? " ...\n" : "\n");
        }
        if (const auto& names = facts.tableFields[i]; !names.empty()) {
            std::printf("    table:");
            for (const std::string& name : names)
                std::printf("%s %s", &name == &names.front() ? "" : ",", name.c_str());
            std::printf("\n");
        }
    }
}

void copyRaster(const Arguments& arguments) {
    if (arguments.words.size() < 2) throw Usage("a source and a target are needed");
    std::map<std::string, std::string> options;
    for (size_t i = 2; i < arguments.words.size(); ++i) {
        const std::string& word = arguments.words[i];
        const size_t equals = word.find('=');
        const std::string key = word.substr(0, equals);
        constexpr const char* keys[] = {"format", "pixeltype", "extent", "cellsize", "reference", "resampling"};
        if (equals == std::string::npos || std::find(std::begin(keys), std::end(keys), key) == std::end(keys))
            throw Usage("\"" + word + "\" is none of the options");
        options[key] = word.substr(equals + 1);
    }
    const std::string& target = arguments.words[1];
    if (std::filesystem::is_directory(target))
        throw std::runtime_error(target + " is a folder; the copy needs a name of its own");
    Ref<IRaster> raster;
    check(openRaster(arguments.words[0])->CreateDefaultRaster(raster.out()), "reading the raster");
    shape(raster, options);
    const bool isUrl = target.find("://") != std::string::npos;
    const auto folder = workspaceOf(isUrl ? target.substr(0, target.rfind('/'))
                                          : std::filesystem::absolute(target).parent_path().string());
    const Bar bar;
    Interrupt interrupt;
    const auto listener = create<ICancelListener>(classes::CancelListener);
    check(listener->putref_TrackCancel(&interrupt), "listening to Ctrl-C");
    Ref<IDataset> saved;
    check(raster.query<ISaveAs>()->SaveAs(Bstr(std::filesystem::path(target).filename().string()), folder.get(),
                                          Bstr(options["format"]), saved.out()),
          "saving " + target);
    if (!arguments.json) return;
    Bstr name;  // with the extension that it got
    check(saved->get_Name(name.out()), "reading the name");
    std::printf("{\"target\": %s}\n",
                host::quoted(std::filesystem::path(target).replace_filename(name.str()).string()).c_str());
}

}  // namespace host
