// The command `vexa copy`: copies a raster to another format, reference, grid or pixel type.
#include "host/bands.h"
#include "host/bar.h"
#include "host/command.h"
#include "host/image_gaps.h"
#include "host/interrupt.h"
#include "host/values.h"

#include <vexa/formats.h>
#include <vexa/mosaic.h>
#include <vexa/packings.h>
#include <vexa/persist.h>
#include <vexa/raster_dataset.h>
#include <vexa/satellite.h>
#include <vexa/spatial_reference.h>
#include <vexa/statistics.h>
#include <vexa/xform.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <map>
#include <optional>

namespace host {
namespace {

using namespace vexa;

const std::map<std::string, rstResamplingTypes> methods = {{"nearest", ResampleNearest},
                                                           {"bilinear", ResampleBilinear},
                                                           {"cubic", ResampleCubic},
                                                           {"majority", ResampleMajority}};

std::vector<double> numbersIn(const std::string& key, const Arguments& arguments, size_t minCount, size_t maxCount) {
    const std::string text = arguments.text(key);
    std::vector<double> numbers;
    for (const char* at = text.c_str(); *at;) {
        char* end = nullptr;
        numbers.push_back(std::strtod(at, &end));
        if (end == at || (*end && *end != ','))
            throw Usage(key + "=" + text + " isn't made of numbers with commas between them");
        at = *end ? end + 1 : end;
    }
    if (numbers.size() < minCount || numbers.size() > maxCount)
        throw Usage(key + "=" + text + " has " + std::to_string(numbers.size()) + " numbers, not " +
                    std::to_string(maxCount));
    return numbers;
}

template<class Value>
Value choiceIn(const Arguments& arguments, const std::string& key, const std::map<std::string, Value>& choices) {
    const auto found = choices.find(lowerCase(arguments.text(key)));
    if (found != choices.end()) return found->second;
    std::string all;
    for (const auto& [name, value] : choices) all += (all.empty() ? "" : ", ") + name;
    throw Usage(key + "=" + arguments.text(key) + " isn't known; known are " + all);
}

const std::map<std::string, std::string> packings = {
    {"none", "NONE"}, {"deflate", "DEFLATE"},   {"jpeg", "JPEG"}, {"lerc", "LERC"}, {"lzma", "LZMA"},
    {"lzw", "LZW"},   {"packbits", "PACKBITS"}, {"webp", "WEBP"}, {"zstd", "ZSTD"}};

bool isSame(const Ref<ISpatialReference>& a, const Ref<ISpatialReference>& b) {
    VARIANT_BOOL same = VARIANT_FALSE;
    if (a && b) check(a.query<IClone>()->IsEqual(b.query<IClone>().get(), &same), "comparing references");
    return same != VARIANT_FALSE;
}

// The exact transform of a radar image by its orbit; null for all other images. Radar images are normally placed by tie
// points, since the exact transform needs a DEM.
Ref<IGeodataXform> orbitTransform(const Ref<IRasterDataset>& dataset) {
    for (const Guid& kind : {classes::SARXform, classes::SICDXform})
        if (const auto radar = create<ISARXform>(kind); radar->InitSensorModel(dataset.get()) == S_OK)
            return radar.query<IGeodataXform>();
    return nullptr;
}

int32_t verticalCodeOf(const Ref<ISpatialReference>& reference) {  // 0 without a vertical reference
    int32_t code = 0;
    if (reference) check(reference->get_VerticalCode(&code), "reading the vertical reference");
    return code;
}
int32_t verticalCodeOf(const Ref<IRaster>& raster) {
    Ref<ISpatialReference> reference;
    check(raster.query<IRasterProps>()->get_SpatialReference(reference.out()), "reading the reference");
    return verticalCodeOf(reference);
}

// Whether heights have to be converted from sea level to the ellipsoid, from which sensor models measure. The
// difference is tens of metres. Elevation models without a vertical reference are used as they are.
bool isAboveSeaLevel(const Ref<IRaster>& heights) {
    const int32_t code = verticalCodeOf(heights);
    // Codes in this range stand for heights above an ellipsoid. All others count as heights above sea level, because
    // they differ from the geoid by only a metre or two.
    if (code == 0 || (code >= 115700 && code < 115900)) return false;
    const auto place = create<IPoint>(classes::Point);
    check(place->PutCoords(0, 0), "reading the heights");
    check(place->put_Z(0), "reading the heights");
    check(place->putref_SpatialReference(referenceNamed("EPSG:4326+5773").get()), "reading the heights");
    if (place->Project(referenceNamed("EPSG:4979").get()) == S_OK) return true;
    std::fprintf(stderr,
                 "PROJ lacks the geoid's grid: heights above the sea are taken as heights above the ellipsoid.\n");
    return false;
}

// Places an image by its sensor model, which needs the height of the ground.
void placeOnGround(const Ref<IRasterDataset>& dataset, const Ref<IRaster>& raster, const Arguments& arguments) {
    Ref<IGeodataXform> transform = transformOf(dataset);
    const std::string sensor = sensorIn(transform);
    if (!arguments.has("dem")) {
        Ref<IRaster> ground;
        const auto model = modelIn(transform).query<ISensorXform>();
        if (model && (failed(model->get_DEM(ground.out())) || !ground))
            std::fprintf(stderr,
                         "The image is placed by %s, as if the ground were level; dem=RASTER tells its heights.\n",
                         sensor.c_str());
        return;
    }
    if (sensor.empty()) transform = orbitTransform(dataset);
    if (!transform) throw Usage("dem is for images that are placed by a sensor's model (RPC); this one isn't");
    Ref<IRaster> ground;
    check(openRaster(arguments.text("dem"))->CreateDefaultRaster(ground.out()), "reading the heights");
    check(transform.query<ISensorXform>()->putref_DEM(ground.get()), "taking the heights");
    if (isAboveSeaLevel(ground))
        check(transform.query<ISensorXform>()->put_CorrectGeoid(VARIANT_TRUE), "taking the heights");
    if (!sensor.empty()) transform = alignedOverHeights(raster, transform);
    check(raster.query<IRaster2>()->put_GeodataXform(transform.get()), "placing the raster");
}

// The images of a mosaic dataset get the heights of their ground from `vexa adjust`, not while they are copied.
void checkHeightsInMosaic(const std::string& source, const Ref<IRasterDataset>& dataset, const Arguments& arguments) {
    if (!dataset.query<IMosaicDataset>()) return;
    if (arguments.has("dem"))
        throw Usage("dem is for single images; `vexa adjust --heights` puts those of a mosaic dataset over a model");
    const std::vector<std::string> images = itemsOf(source);
    if (images.empty() || !modelIn(transformOf(openRaster(images[0]))).query<IRPCXform>() || arePlacedOverDem(source))
        return;
    std::fprintf(stderr,
                 "The images are placed by rational polynomials (RPC), as if the ground were level; `vexa adjust "
                 "--heights` puts them over an elevation model.\n");
}

// The size of square cells in another reference that keeps the resolution along the raster's diagonal.
double squareCell(const Ref<IRaster>& raster, double width, double height) {
    int32_t columns = 0, rows = 0;
    const auto properties = raster.query<IRasterProps>();
    check(properties->get_Width(&columns), "reading the size");
    check(properties->get_Height(&rows), "reading the size");
    return std::hypot(columns * width, rows * height) / std::hypot(columns, rows);
}

// Whether pixel values are codes of colours, which can't be interpolated. In many bitmaps the palette is a grey scale,
// in which each code is its own grey value; these can.
bool hasPalette(const Ref<IRaster>& raster) {
    Ref<IRasterColormap> colors;
    check(raster.query<IRaster2>()->get_Colormap(colors.out()), "reading the colours");
    return colors && !std::ranges::all_of(colorsOf(colors), [](const Color& color) {
               const auto& [code, red, green, blue, opacity] = color;
               return red == code && green == code && blue == code && opacity == 255;
           });
}

// The period of the longitude, by which coordinates may differ for the same place; 0 for projected references.
double periodOfLongitude(const Ref<ISpatialReference>& reference) {
    double left = 0, right = 0;
    if (reference.query<IGeographicCoordinateSystem>())
        check(reference.query<ISpatialReferenceRange>()->GetTurn(&left, &right), "reading the reference");
    return right - left;
}

// Values of the first band at a few places on the diagonal, or not-a-number where there is none. Each may take a while,
// as JPEG 2000 files unpack a large block for it.
std::vector<double> sampleOf(const Ref<IRaster>& raster) {
    constexpr int64_t count = 4;
    int32_t columns = 0, rows = 0;
    check(raster.query<IRasterProps>()->get_Width(&columns), "reading the size");
    check(raster.query<IRasterProps>()->get_Height(&rows), "reading the size");
    std::vector<double> values;
    for (int64_t i = 0; i < count; ++i) {
        const auto middle = [&](int32_t size) { return static_cast<int32_t>(size * (2 * i + 1) / (2 * count)); };
        Value value;
        const bool isNumber =
            raster.query<IRaster2>()->GetPixelValue(0, middle(columns), middle(rows), value.out()) == S_OK &&
            value.v.vt != VT_EMPTY && VariantChangeType(&value.v, &value.v, VT_R8) == S_OK;
        values.push_back(isNumber ? value.v.r8 : std::nan(""));
    }
    return values;
}

void setPixelType(const Ref<IRaster>& raster, const Arguments& arguments) {
    const rstPixelType type = choiceIn(arguments, "pixeltype", pixelTypes);
    const std::vector<double> oldValues = sampleOf(raster);
    check(raster.query<IRasterProps>()->put_PixelType(type), "setting the pixel type");
    const std::vector<double> newValues = sampleOf(raster);
    // Fractions may be rounded, but heights beyond the range would all become the same.
    for (size_t i = 0; i < oldValues.size(); ++i)
        if (std::abs(oldValues[i] - newValues[i]) >= 1) {
            std::fprintf(stderr, "pixeltype=%s has no room for some of the values: %s becomes %s.\n",
                         arguments.text("pixeltype").c_str(), numberText(oldValues[i], 1).c_str(),
                         numberText(newValues[i]).c_str());
            return;
        }
}

void setPixels(const Ref<IRaster>& raster, const Arguments& arguments) {
    if (arguments.has("pixeltype")) setPixelType(raster, arguments);
    if (!arguments.has("resampling")) return;
    const rstResamplingTypes method = choiceIn(arguments, "resampling", methods);
    if (hasPalette(raster) && method != ResampleNearest && method != ResampleMajority)
        throw Usage("resampling=" + arguments.text("resampling") +
                    " would mix the codes of this raster's colours; nearest and majority don't");
    check(raster->put_ResampleMethod(method), "setting the resampling");
}

// Makes photos and rotated rasters follow a new grid. They would keep their own cells, because a grid has no rotation;
// setting their own transform once more changes that. False for upright rasters, which lie in a grid already.
bool followGrid(const Ref<IRaster>& raster) {
    VARIANT_BOOL isUpright = VARIANT_FALSE;
    check(raster.query<IRasterPrivate>()->get_IsPixelToMapTransSimple(&isUpright), "reading the way to the map");
    if (isUpright) return false;
    Ref<IGeodataXform> transform;
    check(raster.query<IRaster2>()->get_GeodataXform(transform.out()), "reading the way to the map");
    check(raster.query<IRaster2>()->put_GeodataXform(transform.get()), "placing the raster");
    return true;
}

// Lets a new reference tell the heights as the raster's own does. Pixels move to another map, but their values stay as
// they are: in another unit, or above another level, they would be wrong.
void keepHeights(const Ref<ISpatialReference>& own, const Ref<ISpatialReference>& reference) {
    constexpr int32_t untold = 0, unnamed = -1;
    const int32_t heights = verticalCodeOf(own), wanted = verticalCodeOf(reference);
    if (heights == untold || heights == unnamed || heights == wanted) return;
    check(reference->put_VerticalCode(heights), "keeping the reference of heights");
    if (wanted != untold)
        std::fprintf(stderr,
                     "Heights aren't converted: the copy has them as its source does, in the vertical reference %d.\n",
                     heights);
}

// Projects the raster and returns whether its reference is another one now.
bool project(const Ref<IRasterDataset>& dataset, const Ref<IRaster>& raster, const std::string& referenceName) {
    const auto properties = raster.query<IRasterProps>();
    Ref<ISpatialReference> rasterReference;
    Ref<IEnvelope> place;
    check(properties->get_SpatialReference(rasterReference.out()), "reading the reference");
    check(properties->get_Extent(place.out()), "reading the extent");
    const auto [west, south, east, north] = boxOf(place);
    // A raster without a georeference has its origin at the centre of the first pixel.
    if (referenceText(rasterReference.get()).empty() && west == -0.5 && north == 0.5)
        throw std::runtime_error("the raster has no georeference, so it can't be projected");
    const Ref<ISpatialReference> reference = referenceNamed(referenceName);
    // The heights in an image's sensor model are those of the ground, not of its pixels.
    if (!modelIn(transformOf(dataset))) keepHeights(rasterReference, reference);
    check(properties->put_SpatialReference(reference.get()), "projecting the raster");
    return !isSame(rasterReference, reference);
}

struct CellSize {
    double width, height;
};

CellSize cellSizeFor(const Ref<IRaster>& raster, const Arguments& arguments, bool isProjected) {
    CellSize cell;
    if (arguments.has("cellsize")) {
        const auto numbers = numbersIn("cellsize", arguments, 1, 2);
        cell = {numbers.front(), numbers.back()};
        if (!(cell.width > 0 && cell.height > 0))
            throw Usage("cellsize=" + arguments.text("cellsize") + " isn't above 0");
        return cell;
    }
    const auto analysis = raster.query<IRasterAnalysisProps>();
    check(analysis->get_PixelWidth(&cell.width), "reading the cell size");
    check(analysis->get_PixelHeight(&cell.height), "reading the cell size");
    if (isProjected) cell.width = cell.height = squareCell(raster, cell.width, cell.height);
    return cell;
}

// Cuts the raster's own extent `box` to the wanted one. In degrees, the wanted one may lie a whole turn beside it. With
// `own`, the size of the raster's cells, the cut follows their edges, so that nothing is resampled.
void cutTo(Box& box, const Arguments& arguments, const Ref<ISpatialReference>& reference,
           const std::optional<CellSize>& own) {
    auto targetBox = numbersIn("extent", arguments, 4, 4);
    if (!(targetBox[2] > targetBox[0] && targetBox[3] > targetBox[1]))
        throw Usage("extent=" + arguments.text("extent") + " is empty: it is XMIN,YMIN,XMAX,YMAX");
    const auto reaches = [&](double by) { return targetBox[0] < box[2] + by && targetBox[2] > box[0] + by; };
    if (const double turn = periodOfLongitude(reference); !reaches(0) && (reaches(turn) || reaches(-turn))) {
        const double by = reaches(turn) ? turn : -turn;
        box[0] += by;
        box[2] += by;
    }
    if (!reaches(0) || targetBox[1] >= box[3] || targetBox[3] <= box[1])
        throw Usage("extent=" + arguments.text("extent") + " holds nothing of the raster, which reaches over " +
                    list(box));
    for (size_t i = 0; i < 4 && own; ++i) {
        const double corner = i % 2 ? box[3] : box[0], size = i % 2 ? own->height : own->width;
        const double near = corner + std::round((targetBox[i] - corner) / size) * size;
        if (std::abs(near - targetBox[i]) > 1e-6 * size) targetBox[i] = near;
    }
    std::ranges::copy(targetBox, box.begin());
}

// Sets first the reference, then the cell size, then the extent, because each default depends on the values before it.
void setGrid(const Ref<IRasterDataset>& dataset, const Ref<IRaster>& raster, const Arguments& arguments) {
    setPixels(raster, arguments);
    if (!arguments.has("reference") && !arguments.has("extent") && !arguments.has("cellsize") && !arguments.has("dem"))
        return;
    placeOnGround(dataset, raster, arguments);
    const bool wasAslant = followGrid(raster),
               isElsewhere = arguments.has("reference") && project(dataset, raster, arguments.text("reference"));
    const bool isProjected = isElsewhere || (wasAslant && arguments.has("reference"));
    const CellSize cell = cellSizeFor(raster, arguments, isProjected);

    const auto properties = raster.query<IRasterProps>();
    Ref<ISpatialReference> reference;
    Ref<IEnvelope> extent;
    check(properties->get_SpatialReference(reference.out()), "reading the reference");
    check(properties->get_Extent(extent.out()), "reading the extent");
    Box box = boxOf(extent);
    const bool hasOwnCells = !isProjected && !arguments.has("cellsize");
    if (arguments.has("extent")) cutTo(box, arguments, reference, hasOwnCells ? std::optional(cell) : std::nullopt);
    const double columns = std::max(1.0, std::round((box[2] - box[0]) / cell.width)),
                 rows = std::max(1.0, std::round((box[3] - box[1]) / cell.height));
    constexpr double maxCount = 2e9;
    if (columns > maxCount || rows > maxCount)
        throw Usage(numberText(columns) + " x " + numberText(rows) + " cells are too many: a row or column has up to " +
                    numberText(maxCount));
    // The extent is a whole number of cells from the upper left corner.
    check(extent->PutCoords(box[0], box[3] - rows * cell.height, box[0] + columns * cell.width, box[3]),
          "setting the extent");
    check(extent->putref_SpatialReference(reference.get()), "setting the extent");
    check(properties->put_Width(static_cast<int32_t>(columns)), "setting the size");
    check(properties->put_Height(static_cast<int32_t>(rows)), "setting the size");
    check(properties->put_Extent(extent.get()), "setting the extent");
}

// Keeps the compression of the source where it is lossless.
Ref<IRasterStorageDef> storageOf(const Ref<IRasterDataset>& dataset, const Arguments& arguments) {
    Bstr own;
    check(dataset->get_CompressionType(own.out()), "reading the compression");
    std::string packing = isLossless(own.str()) ? own.str() : "";
    if (arguments.has("compress")) packing = choiceIn(arguments, "compress", packings);
    const auto storage = create<IRasterStorageDef>(classes::RasterStorageDef);
    check(storage->put_CompressionType(Bstr(packing)), "choosing the compression");
    return storage;
}

std::vector<std::string> bandNames(const Ref<IUnknown>& raster) {
    std::vector<std::string> names;
    for (const auto& band : bandsOf(raster)) names.push_back(nameOf(band));
    return names;
}

bool isNamedAsTiff(const std::string& path) {
    const std::string extension = lowerCase(std::filesystem::path(path).extension());
    return extension == ".tif" || extension == ".tiff" || extension == ".tff" || extension == ".gtiff";
}

bool isPackedAsJpeg(const Arguments& arguments) { return lowerCase(arguments.text("compress")) == "jpeg"; }
// Whether the target has no room for opacity, so that a mask has to replace it.
bool isJpeg(const std::string& target, const Arguments& arguments) {
    const std::string format = lowerCase(arguments.has("format") ? arguments.text("format")
                                                                 : std::filesystem::path(target).extension().string());
    if (format == "cog") return isPackedAsJpeg(arguments);
    constexpr const char* names[] = {"jpeg", "jpg", "jfif", ".jpeg", ".jpg", ".jfif"};
    return std::ranges::find(names, format) != std::end(names);
}
bool isTiff(const std::string& target, const Arguments& arguments) {
    const std::string format = lowerCase(arguments.text("format"));
    if (!format.empty()) return format == "tiff" || format == "tif" || format == "gtiff";
    Ref<IFormatData> known;  // names that no format knows become TIFF files, such as "city.2026"
    return isNamedAsTiff(target) ||
           create<IFormatTest>(classes::FormatList)->FindFormat(Bstr(target), known.out()) != S_OK;
}
// Whether each pixel of the band is fully opaque or not at all. A mask says the same, and its edges stay sharp.
// Infrared, which files often declare as opacity, has other values, too.
bool isLikeMask(const Ref<IRasterBand>& band) {
    Ref<IUnknown> found;
    int32_t count = 0;
    const auto known = band.query<IRasterBandImpl>();
    if (!known || known->get_UniqueValues(found.out()) != S_OK) return false;
    const auto values = found.query<IUniqueValues>();
    check(values->get_UniqueCount(&count), "counting the values of the opacity");
    for (int32_t i = 0; i < count && i < 3; ++i) {
        VARIANT value{};
        check(values->get_UniqueValue(i, &value), "reading the values of the opacity");
        if (value.vt != VT_I4 || (value.i4 != 0 && value.i4 != 255)) return false;
    }
    return count > 0;
}
// `onlyIfAlike`: the target can also keep the band, although JPEG would blur its edges.
void maskByOpacity(const Ref<IRasterDataset>& dataset, const Ref<IRaster>& raster, bool onlyIfAlike) {
    Bstr format;
    check(dataset->get_Format(format.out()), "reading the format");
    const auto bands = bandsOf(dataset);
    // In this format each band has a mask of its own.
    if ((bands.size() != 2 && bands.size() != 4) || format.str() == "CRF") return;
    for (const auto& band : bands)
        if (hasMask(band) != (&band != &bands.back())) return;  // opacity masks all other bands, but not itself
    if (onlyIfAlike && !isLikeMask(bands.back())) return;
    check(raster.query<IRasterBandCollection>()->Remove(static_cast<int32_t>(bands.size()) - 1),
          "leaving out the opacity");
    std::fprintf(
        stderr, "JPEG has no opacity: a mask takes its place, and what can be seen through in part is seen in full.\n");
}

// Whether the exact place is stored only beside the file, where other programs don't read it: as a transform, or
// because the format rounds coordinates.
bool isExactPlaceOnlyBeside(const std::string& path, const std::string& format) {
    std::ifstream file(path + ".aux.xml");
    const std::string text{std::istreambuf_iterator<char>(file), {}};
    const bool rounds = format == "NITF" || format == "HDF";
    return text.find("<GeodataXform") != std::string::npos ||
           (rounds && text.find("<GeoTransform") != std::string::npos && text.find("<SRS") == std::string::npos);
}

// Warns about what the new file doesn't store as it was in the source, or as the user wanted it.
void warnOfLosses(const Ref<IRaster>& raster, const Ref<IRasterDataset>& savedDataset, const std::string& path,
                  const Arguments& arguments) {
    const auto warn = [&](const char* text) { std::fprintf(stderr, text, path.c_str()); };
    Bstr packed, format;
    check(savedDataset->get_CompressionType(packed.out()), "reading the compression");
    check(savedDataset->get_Format(format.out()), "reading the format");
    if (arguments.has("compress") && choiceIn(arguments, "compress", packings) != "NONE" && packed.str().empty())
        warn("compress= has no effect: the format of %s has a compression of its own, or none.\n");
    if (arguments.text("format").empty() && format.str() == "TIFF" && !isNamedAsTiff(path))
        warn("%s is a TIFF file, as no format with this extension can be written; format=NAME chooses another.\n");
    if (isExactPlaceOnlyBeside(path, format.str()))
        warn("Other programs don't see exactly where %s lies: its file can't tell that.\n");
    Ref<IRaster> made;
    check(savedDataset->CreateDefaultRaster(made.out()), "reading the copy");
    const std::vector<std::string> names = bandNames(raster), kept = bandNames(made);
    Ref<IGeodataXform> transform;
    check(raster.query<IRaster2>()->get_GeodataXform(transform.out()), "reading the way to the map");
    // The reference of an image may have heights, though its pixels are none.
    const bool isImage = names.size() > 1 || (transform && transform.query<ISensorXform>());
    if (!isImage && verticalCodeOf(raster) != 0 && verticalCodeOf(made) == 0)
        warn(
            "%s doesn't tell what its heights count from, nor in which unit: its format has no place for that on this "
            "map.\n");
    if (kept.size() == 1 && hasPalette(raster) && !hasPalette(made))
        warn("%s has no colours, only their codes: this format or pixel type has no palette.\n");
    if (kept.size() > 1 && kept.size() == names.size() && kept != names)
        warn("The names of the bands are lost: the format of %s has no place for them.\n");
}

bool isUrl(const std::string& path) { return path.find("://") != std::string::npos; }

// `damage`: what the library tells of a damaged source; empty if that is whole.
Ref<IRasterDataset> save(const Ref<IRaster>& raster, const std::string& target, const Arguments& arguments,
                         const Ref<IRasterStorageDef>& storage, std::string& damage) {
    const auto folder = workspaceOf(isUrl(target) ? target.substr(0, target.rfind('/'))
                                                  : std::filesystem::absolute(target).parent_path().string());
    const Bar bar;
    const Interrupt interrupt;
    Ref<IRasterDataset> saved;
    if (check(raster.query<ISaveAs2>()->SaveAsRasterDataset(Bstr(std::filesystem::path(target).filename().string()),
                                                            folder.get(), Bstr(arguments.text("format")), storage.get(),
                                                            saved.out()),
              "saving " + target) == S_FALSE)
        damage = takeStory();
    return saved;
}

}  // namespace

Ref<ISpatialReference> referenceNamed(const std::string& text) {
    const auto factory = create<ISpatialReferenceFactory>(classes::SpatialReferenceFactory);
    const bool isCode = !text.empty() && text.find_first_not_of("0123456789") == std::string::npos;
    Ref<ISpatialReference> reference;
    std::error_code isNoPath;  // a reference as WKT is longer than any file name
    if (!isCode && std::filesystem::exists(text, isNoPath))
        check(factory->CreateFromPrjFile(Bstr(text), reference.out()), "reading " + text);
    else
        check(factory->CreateFromText(Bstr((isCode ? "EPSG:" : "") + text), reference.out()),
              "reading the reference \"" + text + "\"");
    return reference;
}

void copyRaster(const Arguments& arguments) {
    checkCount(arguments, 2, 2, "a source and a target are needed");
    const std::string& target = arguments.words[1];
    if (std::filesystem::is_directory(target))
        throw std::runtime_error(target + " is a folder; the copy needs a name of its own");
    const auto dataset = openRaster(arguments.words[0]);
    if (const Variables variables = variablesIn(arguments.words[0], dataset);
        !variables.shownName.empty() && !variables.otherNames.empty())
        std::fprintf(stderr, "This copies %s.\n", text(variables, 5).c_str());
    checkHeightsInMosaic(arguments.words[0], dataset, arguments);
    Ref<IRaster> raster;
    check(dataset->CreateDefaultRaster(raster.out()), "reading the raster");
    if (isJpeg(target, arguments)) maskByOpacity(dataset, raster, false);
    else if (isPackedAsJpeg(arguments) && isTiff(target, arguments)) maskByOpacity(dataset, raster, true);
    setGrid(dataset, raster, arguments);
    std::string damage;
    const Ref<IRasterDataset> savedDataset = save(raster, target, arguments, storageOf(dataset, arguments), damage);

    Bstr name;  // with the extension that was added
    check(savedDataset.query<IDataset>()->get_Name(name.out()), "reading the name");
    const std::string written =
        isUrl(target) ? name.str() : std::filesystem::path(target).replace_filename(name.str()).string();
    warnOfLosses(raster, savedDataset, written, arguments);
    if (arguments.json) std::printf("{\"target\": %s}\n", host::quoted(written).c_str());
    else std::printf("%s is written\n", written.c_str());
    if (!damage.empty()) throw Answered(damage);
}

}  // namespace host
