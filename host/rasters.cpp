// The command `vexa info`: describes a raster.
#include "host/bands.h"
#include "host/command.h"
#include "host/rows.h"
#include "host/tiff_pages.h"
#include "host/values.h"

#include <vexa/camera.h>
#include <vexa/function_raster.h>
#include <vexa/mosaic.h>
#include <vexa/table.h>
#include <vexa/persist.h>
#include <vexa/raster_dataset.h>
#include <vexa/satellite.h>
#include <vexa/xforms.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <optional>

namespace host {
namespace {

using namespace vexa;

std::string noDataJson(const std::optional<double>& value) { return value ? json(*value) : "null"; }
// Needs at least one value, since the opening bracket comes with the first. printJson calls it for
// two or more bands; one without a NoData value becomes null, so positions still match the bands.
std::string noDataListJson(const std::vector<std::optional<double>>& values) {
    std::string text;
    for (const auto& value : values) text += (text.empty() ? "[" : ", ") + noDataJson(value);
    return text + "]";
}

// What a raster's heights count from, and their unit.
struct Heights {
    std::string reference;  // a code, or what is known without one
    double metresPerUnit = 1;
};

// A missing reference leaves the code at 0, just like one without heights, and both return
// nothing. The reference is therefore never null where its unit is read.
std::optional<Heights> heightsOf(const Ref<ISpatialReference>& reference) {
    int32_t code = 0;
    if (reference) check(reference->get_VerticalCode(&code), "reading the vertical reference");
    if (code == 0) return std::nullopt;
    Heights heights;
    check(reference->get_ZUnitFactor(&heights.metresPerUnit), "reading the vertical reference");
    // The ellipsoid's range has to be tested first, as its codes would otherwise pass for ESRI
    // ones. So 115700 gives "the ellipsoid", 5703 gives "EPSG:5703" and 105700 gives
    // "ESRI:105700".
    const bool isEllipsoid = code >= 115700 && code < 115900;
    heights.reference = isEllipsoid    ? "the ellipsoid"
                        : code < 0     ? "a datum without a code"
                        : code < 65536 ? "EPSG:" + std::to_string(code)
                                       : "ESRI:" + std::to_string(code);
    return heights;
}

std::string unitText(double metres) {
    // The two kinds of feet differ by only 2 parts in a million. The tolerance of 1e-7 is relative
    // and small enough to tell them apart; a looser one could call US survey feet plain feet.
    const auto is = [&](double unit) { return std::abs(metres / unit - 1) < 1e-7; };
    return is(1)               ? "metres"
           : is(0.3048)        ? "feet"
           : is(1200.0 / 3937) ? "US survey feet"
                               : "units of " + numberText(metres) + " m";
}

// All that is known of a raster, gathered by factsOf before anything is printed, so that printJson
// and printText work from the same values.
struct Facts {
    int32_t columns = 0, rows = 0, bands = 0, pyramids = 0;
    rstPixelType type = 0;
    std::string format, compression, reference;
    std::optional<Heights> heights;
    Variables variables;
    std::string placedBy;  // the sensor model; empty if the raster itself is on the map
    std::optional<PhotoPlace> photo;
    Box extent{};
    double cell[2] = {};
    std::vector<std::string> names;  // this list and the following ones have an element for each band
    std::vector<std::optional<double>> noData;
    std::vector<bool> hasMasks;
    std::vector<std::optional<Statistics>> statistics;
    std::vector<std::vector<Color>> colors;
    std::vector<std::vector<std::string>> tableFields;
};

Facts factsOf(const std::string& name) {
    const Ref<IRasterDataset> dataset = openRaster(name);
    Facts facts;
    Bstr text;
    check(dataset->get_Format(text.out()), "reading the format");
    facts.format = text.str();
    check(dataset->get_CompressionType(text.out()), "reading the compression");
    facts.compression = text.str();
    facts.variables = variablesIn(name, dataset);

    for (const auto& band : bandsOf(dataset)) {
        VARIANT noData;
        const auto shape = band.query<IRasterProps>();
        // Size, pixel type, cell size and pyramids are taken from the first band and stand for the
        // whole raster. The condition counts the bands as well.
        if (facts.bands++ == 0) {
            Ref<IPnt> cell;
            check(shape->get_Width(&facts.columns), "reading the size");
            check(shape->get_Height(&facts.rows), "reading the size");
            check(shape->get_PixelType(&facts.type), "reading the pixel type");
            check(shape->MeanCellSize(cell.out()), "reading the cell size");
            cell->get_X(&facts.cell[0]);
            cell->get_Y(&facts.cell[1]);
            check(band.query<IRasterPyramid>()->get_Levels(&facts.pyramids), "reading the pyramids");
        }
        facts.names.push_back(nameOf(band));
        check(shape->get_NoDataValue(&noData), "reading the NoData value");
        // Only a VARIANT that holds a double counts as a NoData value. For anything else an empty
        // element is added, because the lists have to stay as long as the number of bands.
        facts.noData.push_back(noData.vt == VT_R8 ? std::optional(noData.r8) : std::nullopt);
        facts.hasMasks.push_back(hasMask(band));
        facts.statistics.push_back(statisticsOf(band));
        facts.colors.push_back(colorsOf(band));
        facts.tableFields.push_back(tableFieldsOf(band));
    }

    Ref<IEnvelope> extent;
    check(dataset.query<IGeoDataset>()->get_Extent(extent.out()), "reading the extent");
    facts.extent = boxOf(extent);
    const Ref<ISpatialReference> reference = referenceOf(dataset);
    facts.reference = referenceText(reference.get());
    facts.heights = heightsOf(reference);
    // What places the raster is looked for in this order: a transform, then a reference, and only
    // without both the position of a camera. A transform without a sensor model inside is simply
    // called "a transform".
    if (const Ref<IGeodataXform> transform = transformOf(dataset))
        facts.placedBy = sensorIn(transform).empty() ? "a transform" : sensorIn(transform);
    else if (facts.reference.empty()) facts.photo = photoPlaceOf(name);
    return facts;
}

// There are three outcomes: null for a raster that isn't a photo, a problem for a photo whose
// position is unknown, and otherwise the position with its reference.
std::string json(const std::optional<PhotoPlace>& photo) {
    if (!photo) return "null";
    if (!photo->problem.empty()) return "{\"problem\": " + host::quoted(photo->problem) + "}";
    return "{\"position\": " + list(photo->place) +
           ", \"reference\": " + host::quoted(referenceText(photo->reference.get())) + "}";
}

std::string json(const std::optional<Heights>& heights) {
    if (!heights) return "null";
    // For the number, host::json has to be spelled out: the overloads in this unnamed namespace
    // hide the one outside it from a plain call.
    return "{\"above\": " + host::quoted(heights->reference) +
           ", \"metresPerUnit\": " + host::json(heights->metresPerUnit) + "}";
}

// Searches the table backwards, from code to name. A code that isn't in it is shown as its number.
std::string nameOf(rstPixelType type) {
    for (const auto& [name, code] : pixelTypes)
        if (code == type) return name;
    return std::to_string(type);
}

void printJson(const Facts& facts) {
    // The key noData has three forms: null if no band has a value, a single value for a raster of
    // one band, and a list with an element for each band otherwise.
    const bool noData =
        std::any_of(facts.noData.begin(), facts.noData.end(), [](const auto& value) { return value.has_value(); });
    // The strings are temporaries that live until this call ends. A c_str() stored in a variable
    // beforehand would point to freed memory.
    std::printf(
        "{\"columns\": %d, \"rows\": %d, \"bands\": %d, \"pixelType\": %s, \"noData\": %s, \"extent\": %s, "
        "\"cellSize\": %s, \"reference\": %s, \"heights\": %s, \"placedBy\": %s, \"photo\": %s, "
        "\"pyramids\": %d, \"format\": %s, \"compression\": %s, \"others\": %s, \"names\": %s, "
        "\"statistics\": [",
        facts.columns, facts.rows, facts.bands, host::quoted(nameOf(facts.type)).c_str(),
        !noData                    ? "null"
        : facts.noData.size() == 1 ? noDataJson(facts.noData[0]).c_str()
                                   : noDataListJson(facts.noData).c_str(),
        list(facts.extent).c_str(), list(facts.cell).c_str(), host::quoted(facts.reference).c_str(),
        json(facts.heights).c_str(), facts.placedBy.empty() ? "null" : host::quoted(facts.placedBy).c_str(),
        json(facts.photo).c_str(), facts.pyramids, host::quoted(facts.format).c_str(),
        host::quoted(facts.compression).c_str(), list(facts.variables.otherNames).c_str(), list(facts.names).c_str());
    // The lists for each band are printed piece by piece after the main call, which leaves the
    // first of them open. The last printf closes the final list and the object.
    for (size_t i = 0; i < facts.statistics.size(); ++i)
        std::printf("%s%s", i > 0 ? ", " : "", json(facts.statistics[i]).c_str());
    std::printf("], \"masks\": [");
    for (size_t i = 0; i < facts.hasMasks.size(); ++i)
        std::printf("%s%s", i > 0 ? ", " : "", facts.hasMasks[i] ? "true" : "false");
    std::printf("], \"colors\": [");
    for (size_t i = 0; i < facts.colors.size(); ++i) {
        std::printf(i > 0 ? ", " : "");
        if (facts.colors[i].empty()) std::printf("null");
        // The opening bracket comes with the first colour and the closing one after the loop, so a
        // band without colours prints just null.
        for (size_t c = 0; c < facts.colors[i].size(); ++c)
            std::printf("%s%s", c > 0 ? ", " : "[", list(facts.colors[i][c]).c_str());
        if (!facts.colors[i].empty()) std::printf("]");
    }
    std::printf("], \"tables\": [");
    for (size_t i = 0; i < facts.tableFields.size(); ++i) {
        const auto& names = facts.tableFields[i];
        std::printf("%s%s", i > 0 ? ", " : "", names.empty() ? "null" : list(names).c_str());
    }
    std::printf("]}\n");
}

void printText(const std::string& name, const Facts& facts) {
    std::printf("%s\n", name.c_str());
    std::printf("  format      %s%s%s\n", facts.format.c_str(), facts.compression.empty() ? "" : ", ",
                facts.compression.c_str());
    if (const std::string variables = text(facts.variables); !variables.empty())
        std::printf("  %s    %s\n",
                    facts.variables.areParts   ? "parts   "
                    : facts.variables.arePages ? "pages   "
                                               : "variable",
                    variables.c_str());
    std::printf("  size        %d x %d cells, %d %s of type %s\n", facts.columns, facts.rows, facts.bands,
                facts.bands == 1 ? "band" : "bands", nameOf(facts.type).c_str());
    // The names follow the order in which boxOf fills a Box: lower x, lower y, upper x, upper y.
    const auto [west, south, east, north] = facts.extent;
    const auto [width, height] = facts.cell;
    // Coordinates are given to a thousandth of a cell. For cells of 0.5 and 10000 columns that is
    // 0.0005, while the width of a cell below is given to 0.00000005, which adds up to the same
    // 0.0005 over all columns.
    std::printf("  extent      x %s to %s, y %s to %s\n", numberText(west, width / 1000).c_str(),
                numberText(east, width / 1000).c_str(), numberText(south, height / 1000).c_str(),
                numberText(north, height / 1000).c_str());
    // Errors of the cell size add up over the raster.
    std::printf("  cell size   %s x %s\n", numberText(width, width / 1000 / facts.columns).c_str(),
                numberText(height, height / 1000 / facts.rows).c_str());
    std::printf("  reference   %s\n", facts.reference.empty() ? "unknown" : facts.reference.c_str());
    if (facts.heights)
        std::printf("  heights     in %s above %s\n", unitText(facts.heights->metresPerUnit).c_str(),
                    facts.heights->reference.c_str());
    if (!facts.placedBy.empty()) std::printf("  placed by   %s\n", facts.placedBy.c_str());
    if (facts.photo && facts.photo->problem.empty())
        std::printf("  taken at    x %s, y %s, %s above the sea, in %s\n",
                    numberText(facts.photo->place[0], 1e-8).c_str(), numberText(facts.photo->place[1], 1e-8).c_str(),
                    numberText(facts.photo->place[2], 0.001).c_str(),
                    referenceText(facts.photo->reference.get()).c_str());
    else if (facts.photo) std::printf("  taken at    unknown: %s\n", facts.photo->problem.c_str());
    std::printf("  pyramids    %d %s\n", facts.pyramids, facts.pyramids == 1 ? "level" : "levels");
    // Any of the lists could set the number of rounds, as factsOf adds one element to each of them
    // for every band.
    for (size_t i = 0; i < facts.statistics.size(); ++i) {
        std::printf("  band %-6zu ", i + 1);
        if (const std::string& name = facts.names[i]; !name.starts_with("Band_")) std::printf(" \"%s\"", name.c_str());
        if (facts.noData[i]) std::printf(" NoData %s", numberText(*facts.noData[i]).c_str());
        if (facts.hasMasks[i]) std::printf(" a mask");
        if (const auto& s = facts.statistics[i]) std::printf(" %s", text(*s).c_str());
        std::printf("\n");
        if (const auto& colors = facts.colors[i]; !colors.empty()) {
            // Long colour tables are cut after eight entries, but the count before them is the
            // full one. An entry of 3, 255, 128, 0 is printed as 3 #FF8000.
            constexpr size_t shown = 8;
            std::printf("    %zu colours:", colors.size());
            for (size_t c = 0; c < std::min(colors.size(), shown); ++c)
                std::printf(" %d #%02X%02X%02X", colors[c][0], colors[c][1], colors[c][2], colors[c][3]);
            std::printf(colors.size() > shown ? " ...\n" : "\n");
        }
        if (const auto& names = facts.tableFields[i]; !names.empty()) {
            std::printf("    table:");
            // Comparing addresses rather than texts finds the first field, so a later field of the
            // same name would still get its comma.
            for (const std::string& name : names)
                std::printf("%s %s", &name == &names.front() ? "" : ",", name.c_str());
            std::printf("\n");
        }
    }
}

}  // namespace

// Names are the keys, and nameOf looks up a code by going through them all. If two names shared a
// code, it would return the alphabetically first.
const std::map<std::string, rstPixelType> pixelTypes = {
    {"u1", PT_U1},   {"u2", PT_U2},     {"u4", PT_U4},     {"u8", PT_U8},     {"s8", PT_S8},
    {"u16", PT_U16}, {"s16", PT_S16},   {"u32", PT_U32},   {"s32", PT_S32},   {"f32", PT_F32},
    {"f64", PT_F64}, {"cs16", PT_CS16}, {"cs32", PT_CS32}, {"cf32", PT_CF32}, {"cf64", PT_CF64}};

Ref<IWorkspace> workspaceOf(const std::string& folder) {
    Ref<IWorkspace> workspace;
    check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)->OpenFromFile(Bstr(folder), 0, workspace.out()),
          "opening " + folder);
    return workspace;
}

// Returns a short name such as EPSG:32632 if an authority's definition equals the reference,
// otherwise the full text of the reference, and an empty string if there is none.
std::string referenceText(ISpatialReference* reference) {
    if (!reference) return {};  // a function raster may have no reference
    int32_t code = 0;
    Bstr text;
    check(reference->get_FactoryCode(&code), "reading the reference");
    Ref<IClone> flatReference;  // the code stands for the map alone
    // The vertical code is removed from a clone, so the caller's reference keeps its heights. With
    // them, the comparison below would be between a reference with heights and one made from the
    // map's code alone.
    check(queryAs<IClone>(reference)->Clone(flatReference.out()), "reading the reference");
    check(flatReference.query<ISpatialReference>()->put_VerticalCode(0), "reading the reference");
    // The code is printed with the authority that defines it.
    for (const char* authority : {"EPSG:", "ESRI:", "IGNF:", "OGC:"}) {
        Ref<ISpatialReference> candidate;
        const std::string name = authority + std::to_string(code);
        if (code <= 0 || failed(create<ISpatialReferenceFactory>(classes::SpatialReferenceFactory)
                                    ->CreateFromText(Bstr(name), candidate.out())))
            continue;
        VARIANT_BOOL same = VARIANT_FALSE;
        // That an authority knows the number isn't enough, as the same number may mean something
        // else there. Only a definition equal to the reference gives it its name.
        check(candidate.query<IClone>()->IsEqual(flatReference.get(), &same), "comparing references");
        if (same) return name;
    }
    check(reference->ExportToText(text.out()), "reading the reference");
    return text.str();
}

// Returns null if the dataset lacks the interface, so callers have to test the result before they
// use it.
Ref<IGeodataXform> transformOf(const Ref<IRasterDataset>& image) {
    Ref<IGeodataXform> transform;
    if (const auto placed = image.query<IGeoDataset2>())
        check(placed->get_GeodataXform(transform.out()), "reading the way to the map");
    return transform;
}

Ref<ISpatialReference> referenceOf(const Ref<IRasterDataset>& dataset) {
    Ref<ISpatialReference> reference;
    check(dataset.query<IGeoDataset>()->get_SpatialReference(reference.out()), "reading the reference");
    return reference;
}

Box boxOf(const Ref<IEnvelope>& extent) {
    Box box;
    check(extent->QueryCoords(&box[0], &box[1], &box[2], &box[3]), "reading the extent");
    return box;
}

// The comparisons are strict, so boxes that merely touch don't overlap: with x from 0 to 10 and
// from 10 to 20, the test 10 < 10 fails.
bool doOverlap(const Box& a, const Box& b) { return a[0] < b[2] && b[0] < a[2] && a[1] < b[3] && b[1] < a[3]; }

// Finds the sensor model inside nested transforms by calling itself: an approximation is replaced
// by what it approximates, and a chain is searched from its start until one member yields a model.
// Returns null if there is none.
Ref<IGeodataXform> modelIn(const Ref<IGeodataXform>& transform) {
    Ref<IGeodataXform> innerTransform, result;
    if (const auto nearly = transform.query<IApproximationXform>()) {
        check(nearly->get_GeodataXform(innerTransform.out()), "reading the way to the map");
        return modelIn(innerTransform);
    }
    if (const auto chain = transform.query<ICompositeXform>()) {
        int32_t count = 0;
        check(chain->get_Count(&count), "reading the way to the map");
        for (int32_t i = 0; i < count && !result; ++i) {
            check(chain->get_Xform(i, innerTransform.out()), "reading the way to the map");
            result = modelIn(innerTransform);
        }
        return result;
    }
    return transform.query<ISensorXform>() ? transform : nullptr;
}

// An empty text means that no sensor model was found; factsOf relies on this to tell a plain
// transform from a sensor.
std::string sensorIn(const Ref<IGeodataXform>& transform) {
    const Ref<IGeodataXform> model = modelIn(transform);
    return !model ? "" : model.query<IRPCXform>() ? "rational polynomials (RPC)" : "a sensor's model";
}

// Returns nothing if the raster isn't a photo, which any one of three EXIF properties is enough to
// show. A photo whose position can't be found is still returned, with the reason in its problem.
std::optional<PhotoPlace> photoPlaceOf(const std::string& path) {
    const Ref<IRasterDataset> dataset = openRaster(path);
    // Rasters that are computed from a photo have its properties, but no file that tells where it was taken.
    if (dataset.query<IFunctionRasterDataset>()) return std::nullopt;
    const auto properties = dataset.query<IRasterKeyProperties>();
    // The result is compared with S_OK itself, so another success code doesn't count as a property
    // that is there. A dataset without key properties tells nothing.
    const auto tells = [&](const char* name) {
        Value value;
        return properties && properties->GetProperty(Bstr(name), value.out()) == S_OK;
    };
    // GDAL doesn't tell who made the camera of a TIFF file.
    if (!tells("EXIF_Make") && !tells("EXIF_GPSLatitude") && !tells("EXIF_DateTimeOriginal")) return std::nullopt;
    PhotoPlace place;
    const auto camera = create<IFrameXform>(classes::FrameXform);
    // The problem must not stay empty here, because the printing functions take an empty one to
    // mean that the position is known. Hence the fallback text if there is no story.
    if (failed(camera.query<ICustomXform>()->Initialize(Bstr(path), nullptr))) {
        place.problem = takeStory();
        if (place.problem.empty()) place.problem = "The photo can't be read.";
        return place;
    }
    Ref<IPoint> at;
    check(camera->get_SensorPosition(at.out()), "reading the photo's place");
    check(at->QueryCoords(&place.place[0], &place.place[1]), "reading the photo's place");
    check(at->get_Z(&place.place[2]), "reading the photo's place");
    check(camera->get_SpatialReference(place.reference.out()), "reading the photo's place");
    return place;
}

// Gives each image in use a name made of the catalog's path and its row, such as
// maps.gdb/flight/Raster.OBJECTID=7. The array of fields is empty because the row's ID is all that
// is needed.
std::vector<std::string> itemsOf(const std::string& catalog) {
    const auto mosaic = openRaster(catalog).query<IMosaicDataset>();
    if (!mosaic) throw Usage(catalog + " is no mosaic dataset");
    Ref<IFeatureClass> rows;
    check(mosaic->get_Catalog(rows.out()), "opening the catalog");
    std::vector<std::string> items;
    eachRow(rows.get(), imagesInUse, std::array<const char*, 0>{},
            [&](int64_t id, const auto&) { items.push_back(catalog + "/Raster.OBJECTID=" + std::to_string(id)); });
    return items;
}

// Tells which of several rasters in a file was opened and how to name the others. They may be
// variables, parts of a product or pages of a TIFF file; the result stays empty for a file with
// just one raster.
Variables variablesIn(const std::string& file, const Ref<IRasterDataset>& opened) {
    Variables result;
    Bstr completeName;  // NETCDF:"/data/cube.nc":temp, or SENTINEL2_L1C:/data/scene.SAFE/MTD_MSIL1C.xml:10m:EPSG_32632
    check(opened->get_CompleteName(completeName.out()), "reading the name");
    std::error_code none;
    // A name that is no path on the disk has nothing to list. The error code keeps exists from
    // throwing.
    if (!std::filesystem::exists(file, none)) return result;
    // The path is split into a folder and a name below, so it needs a real last part.
    // /data/scene.SAFE/ loses its slash, and a path that ends in . or .. is resolved to the folder
    // it stands for.
    auto path = std::filesystem::absolute(file);
    if (!path.has_filename()) path = path.parent_path();  // the path ends with a '/'
    if (path.filename() == "." || path.filename() == "..") path = std::filesystem::canonical(path);
    Ref<IDatasetName> fileName;
    check(workspaceOf(path.parent_path().string())
              .query<IWorkspaceNameImpl2>()
              ->FindName(nullptr, Bstr(path.filename().string()), DatasetRaster, fileName.out()),
          "listing the variables");
    if (!fileName) return result;
    // Keeps this value if the name lacks the interface, so the file then counts as no product.
    int32_t kind = OrdinaryRaster;
    if (const auto raster = fileName.query<IRasterDatasetNameImpl>())
        check(raster->get_Kind(&kind), "reading the name");
    result.areParts = kind == RasterProduct;
    // The name of one raster among several begins with its format: GPKG:/data/maps.gpkg:roads.
    const bool isWholeFile = completeName.str().starts_with('/');
    if (!result.areParts && isWholeFile) {
        // Pages are looked for only if the file as a whole was opened. With the pages 1, 3 and 4,
        // the first is the one shown and the others become GTIFF_DIR:3: and GTIFF_DIR:4: followed
        // by the file.
        const std::vector<int> pages = pagesOf(path.string());
        if (pages.size() < 2) return result;
        result.arePages = true;
        result.shownName = "the first page";
        for (size_t i = 1; i < pages.size(); ++i)
            result.otherNames.push_back("GTIFF_DIR:" + std::to_string(pages[i]) + ":" + file);
        return result;
    }
    Ref<IEnumDatasetName> names;
    check(fileName.query<IRasterDatasetName>()->get_SubsetNames(names.out()), "listing the variables");
    // A failure goes to check, while any success code other than S_OK ends the list.
    for (Ref<IDatasetName> one; check(names->Next(one.out()), "listing the variables") == S_OK;) {
        Bstr name;  // cube.nc\rain, or scene.SAFE/60m:EPSG_32632
        check(one->get_Name(name.out()), "listing the variables");
        // Without a separator, find_last_of returns npos, and adding 1 wraps it to 0, so the whole
        // name is kept.
        const std::string variable = name.str().substr(name.str().find_last_of(result.areParts ? '/' : '\\') + 1);
        // The character before the variable is part of each ending; without it, an opened
        // "terrain" would also pass for the variable "rain". The third form is for names in
        // quotes.
        const std::string ends[]{":" + variable, "/" + variable, ":\"" + variable + "\""};
        if (std::ranges::any_of(ends, [&](const std::string& end) { return completeName.str().ends_with(end); }))
            result.shownName = variable;
        else result.otherNames.push_back(file + (file.ends_with('/') ? "" : "/") + variable);
    }
    return result;
}

// Lists at most the given number of other names: five with a limit of 3 end in "and 2 more". The
// shown name is mentioned only if there are others, so a raster that is alone gives an empty text.
std::string text(const Variables& variables, size_t most) {
    const bool hasBoth = !variables.shownName.empty() && !variables.otherNames.empty();
    std::string text = hasBoth ? variables.shownName + "; others are " : "";
    for (size_t i = 0; i < std::min(variables.otherNames.size(), most); ++i)
        text += (i > 0 ? ", " : "") + variables.otherNames[i];
    if (variables.otherNames.size() > most)
        text += " and " + std::to_string(variables.otherNames.size() - most) + " more";
    return text;
}

// Names are opened from the workspace of the current folder, so relative ones start there. An
// empty name is refused first, as a mistake in the command's words.
Ref<IRasterDataset> openRaster(const std::string& name) {
    if (name.empty()) throw Usage("the name of a raster is empty");
    Ref<IRasterDataset> dataset;
    check(workspaceOf(".").query<IRasterWorkspace>()->OpenRasterDataset(Bstr(name), dataset.out()), "opening " + name);
    return dataset;
}

Ref<IRaster> wholeRaster(const std::string& name) {
    Ref<IRaster> raster;
    check(openRaster(name).query<IRasterDataset2>()->CreateFullRaster(raster.out()), "opening " + name);
    return raster;
}

// The facts are complete before the first character is printed, so a raster that can't be read
// leaves no half-written JSON behind.
void rasterInfo(const Arguments& arguments) {
    checkCount(arguments, 1, 1, "a raster is needed");
    const Facts facts = factsOf(arguments.words[0]);
    if (arguments.json) printJson(facts);
    else printText(arguments.words[0], facts);
}

}  // namespace host
