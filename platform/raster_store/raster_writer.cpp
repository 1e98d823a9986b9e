#include "platform/raster_core/as_area.h"
#include "platform/raster_store/raster_writer.h"

#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/core/progress.h"
#include "platform/core/still_wanted.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/gdal_gaps/locked_copy.h"
#include "platform/raster_store/gdal_gaps/series_source.h"
#include "platform/raster_store/georeference/file_place.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/save_folder.h"
#include "platform/raster_store/slices/band_slices.h"
#include "platform/raster_store/holes/hole_marks.h"
#include "platform/raster_store/window_write.h"
#include "platform/raster_store/written_file.h"

#include <gdal_utils.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <ranges>

namespace vexa {
namespace fs = std::filesystem;

std::array<double, 6> transformOf(const GridGeometry& grid) {
    // Cell sizes that were computed from an extent differ in their last digits, but some programs require square cells.
    // So nearly square cells are written as square ones.
    const bool isSquare = std::abs(grid.cellHeight / grid.cellWidth - 1) < 1e-12;
    return {grid.left, grid.cellWidth, 0, grid.top, 0, -(isSquare ? grid.cellWidth : grid.cellHeight)};
}

namespace {

// A palette in which no two colours are equal. Equal colours are changed by the least possible amount. At most 256
// colours are kept, for 8-bit codes.
Colors distinctColors(const Colors& colors) {
    Colors result;
    for (const ColorEntry& original : colors | std::views::take(256)) {
        ColorEntry color = original;
        const auto move = [](uint8_t& part, uint8_t from) { from < 128 ? ++part : --part; };
        for (int turn = 0; std::ranges::count(result, color) > 0; ++turn)
            if (turn % 3 == 0) move(color.blue, original.blue);
            else if (turn % 3 == 1) move(color.green, original.green);
            else move(color.red, original.red);
        result.push_back(color);
    }
    return result;
}

// In a netCDF file all bands belong to one variable, so they share name, unit and scale, which are stored as netCDF's
// own attributes.
std::vector<Description> inOneVariable(std::vector<Description> descriptions, const std::string& path) {
    if (descriptions.size() < 2) return descriptions;
    Description commonDescription = descriptions[1];
    for (size_t band = 2; band < descriptions.size(); ++band) {
        const Description& one = descriptions[band];
        if (one.scale != commonDescription.scale || one.offset != commonDescription.offset)
            fail(E_NOTIMPL, "The format of " + path + " has one scale for all bands, and these have different ones.");
        keepCommon(commonDescription.items, one.items);
        if (one.name != commonDescription.name) commonDescription.name.clear();
        if (one.unit != commonDescription.unit) commonDescription.unit.clear();
    }
    if (!commonDescription.name.empty()) commonDescription.items["long_name"] = commonDescription.name;
    if (!commonDescription.unit.empty()) commonDescription.items["units"] = commonDescription.unit;
    for (size_t band = 1; band < descriptions.size(); ++band) {
        Description one = commonDescription;
        for (const auto& [name, value] :
             descriptions[band].items)  // coordinates of the band, such as its time or level
            if (name.starts_with("NETCDF_DIM_")) one.items[name] = value;
        descriptions[band] = std::move(one);
    }
    return descriptions;
}

}  // namespace

struct RasterWriter::State {
    State(const std::string& path, const RasterFormat& format, const NewRaster& shape, bool replace)
        : format(format),
          shape(shape),
          type(storedType(format, shape.type)),
          replace(replace),
          save(path),
          holes(this->format, this->shape, save.target(), oldFolder() / "holes.tif") {
        if (format.driver == "netCDF") this->shape.descriptions = inOneVariable(shape.descriptions, save.target());
        // PNG has no palettes for 16-bit codes.
        if (format.driver == "PNG" && type > PT_U8) this->shape.colors.clear();
        // GDAL writes the first of three bands over the others, so it has to copy a finished raster, band by band.
        if (format.driver == "RST" && shape.bands > 1) this->format.canCreate = false;
        if (format.driver != "GPKG" || !isInteger(type) || (shape.bands == 4 && shape.colors.empty())) return;
        // A GeoPackage stores colours instead of codes, and finds the codes again by their colours, so these must
        // differ. That only works for a finished raster. Written block by block, it would have no codes, and always
        // four bands. Nor could it have holes if a valid pixel gets the value that was chosen for them.
        this->format.canCreate = false;
        if (type <= PT_U8) this->shape.colors = distinctColors(shape.colors);
        // In signed integers, it marks holes by the lowest value only.
        if (type == PT_S16 && shape.noData && *shape.noData != INT16_MIN) {
            this->shape.noData = INT16_MIN;
            this->shape.noDataMayGo = true;  // if a valid cell has it, the raster is refused
        }
    }

    CPLStringList optionsOf(const RasterFormat& made, const std::vector<std::string>& more,
                            bool addsOpacity = false) const {
        const auto bands = static_cast<size_t>(shape.bands) + addsOpacity;
        return creationOptions(made, type, {shape.columns, shape.rows, bands, hasPlainBands()}, more);
    }
    bool hasPlainBands() const {
        return !shape.hasAlpha && !shape.colorRoles.empty() && shape.colorRoles.back() != GCI_AlphaBand;
    }

    void begin();
    void close(const GdalErrors& errors) {
        holes.finish(*dataset);
        closeChecked(std::move(dataset), errors);
    }
    bool writeAgain();
    std::string draft() const { return format.canCreate ? save.path() : save.path() + ".draft.tif"; }
    fs::path oldFolder() const { return save.path() + ".old"; }  // holds the first draft while writeAgain makes another

    RasterFormat format;
    NewRaster shape;
    rstPixelType type;
    bool replace;
    SaveFolder save;
    DatasetHandle dataset;  // the draft; some formats are only written from a finished raster
    // The NoData values that a mask replaces. White may be one of them, and pixels that are red have it in their first band
    // alone. They are valid, and keep their colour.
    std::vector<std::optional<double>> colorsOfHoles;
    WantedFile expectedFile;
    HoleMarks holes;
};

namespace {

// Errors are ignored here: checkWritten examines the finished raster.
void describeDraft(GDALDataset& dataset, const RasterFormat& format, const NewRaster& shape,
                   std::optional<double> noData, std::span<const int32_t> roles) {
    const GdalErrors later(dataset.GetDescription());
    FilePlace{shape.reference, shape.transform, shape.groundPoints, shape.coefficients}.inHeader(format).writeTo(
        dataset);
    GDALColorTable colors = gdalColorsOf(shape.colors);
    for (int i = 1; i <= shape.bands; ++i) {
        GDALRasterBand& band = *dataset.GetRasterBand(i);
        const auto role = static_cast<GDALColorInterp>(roles[static_cast<size_t>(i - 1)]);
        if (role > GCI_PaletteIndex && role != band.GetColorInterpretation()) band.SetColorInterpretation(role);
        if (noData) band.SetNoDataValue(*noData);
        if (!shape.colors.empty()) band.SetColorTable(&colors);
    }
    writeDescriptionsTo(shape.descriptions, dataset);
}

// Tells whether the bands are all steps of the dimensions (time, level, ...) in their metadata, in the right order.
bool areSlices(GDALDataset& dataset) {
    const std::string prefix = "NETCDF_DIM_";
    std::vector<std::string> names = splitList(itemOf(dataset, prefix + "EXTRA"), "{,}");
    std::reverse(names.begin(), names.end());  // the last dimension varies fastest
    size_t steps = 1;
    for (const std::string& name : names) {
        const std::vector<std::string> values = splitList(itemOf(dataset, prefix + name + "_VALUES"), "{,}");
        for (size_t band = 0; band < static_cast<size_t>(dataset.GetRasterCount()); ++band)
            if (values.empty() || itemOf(*dataset.GetRasterBand(static_cast<int>(band) + 1), prefix + name) !=
                                      values[band / steps % values.size()])
                return false;
        steps *= values.size();
    }
    return !names.empty() && steps == static_cast<size_t>(dataset.GetRasterCount());
}

// Describes the bands as one dimension. Without it, GDAL writes each band as a variable of its own, and a file with
// several variables doesn't open as one raster.
void describeDimension(GDALDataset& dataset) {
    makeDimensionsWritable(dataset);
    if (dataset.GetRasterCount() < 2 || areSlices(dataset)) return;
    std::string numbers;
    for (int i = 1; i <= dataset.GetRasterCount(); ++i) numbers += (i > 1 ? "," : "") + std::to_string(i);
    dataset.SetMetadataItem("NETCDF_DIM_EXTRA", "{band}");
    dataset.SetMetadataItem("NETCDF_DIM_band_DEF", ("{" + std::to_string(dataset.GetRasterCount()) + ",4}").c_str());
    dataset.SetMetadataItem("NETCDF_DIM_band_VALUES", ("{" + numbers + "}").c_str());
}

// A view of the raster whose last band is its mask.
DatasetHandle withOpacity(GDALDataset& dataset, const GdalErrors& errors) {
    CPLStringList arguments;
    const auto add = [&](const std::string& word) { arguments.AddString(word.c_str()); };
    const int bands = dataset.GetRasterCount();
    for (int i = 1; i <= bands; ++i) {
        add("-b");
        add(std::to_string(i));
    }
    for (const char* word : {"-b", "mask", "-mask", "none", "-of", "VRT"}) add(word);
    add("-colorinterp_" + std::to_string(bands + 1));
    add("alpha");
    const std::unique_ptr<GDALTranslateOptions, void (*)(GDALTranslateOptions*)> how(
        GDALTranslateOptionsNew(arguments.List(), nullptr), GDALTranslateOptionsFree);
    DatasetHandle view(GDALDataset::FromHandle(GDALTranslate("", GDALDataset::ToHandle(&dataset), how.get(), nullptr)));
    if (!view) errors.raise("can't be written");
    return view;
}

void checkGoesOn(RasterStatusHelper& status) {
    status.FireSteps(0);
    checkWanted();
}
struct CopyStatus {
    LockedCopy turn;
    RasterStatusHelper status{};
};
int goesOn(double, const char*, void* copy) {
    try {
        static_cast<CopyStatus*>(copy)->turn.makeRoom();
        checkGoesOn(static_cast<CopyStatus*>(copy)->status);
    } catch (const Failure&) {  // exceptions must not pass through GDAL
        return FALSE;
    }
    return TRUE;
}

}  // namespace

void RasterWriter::State::begin() {
    expectedFile = {
        shape.columns,    shape.rows,        type, shape.transform, shape.reference, {}, shape.colors, hasPlainBands(),
        shape.classNames, shape.descriptions};
    const CPLStringList wantedOptions = optionsOf(format, shape.options);
    checkPacking(format, type, {shape.columns, shape.rows, static_cast<size_t>(shape.bands)}, wantedOptions);
    std::vector<int32_t> roles = shape.colorRoles;
    roles.resize(static_cast<size_t>(shape.bands), GCI_Undefined);
    if (shape.hasAlpha) roles.back() = GCI_AlphaBand;
    const bool hasOpacity = std::ranges::count(roles, GCI_AlphaBand) > 0;
    if (!hasOpacity && blursNoData(format, wantedOptions)) {
        std::vector<std::optional<double>> values = shape.noDataOfBands;
        values.resize(static_cast<size_t>(shape.bands), shape.noData);
        if (std::ranges::any_of(values, [](const auto& value) { return value.has_value(); })) {
            shape.hasHoles = true;
            colorsOfHoles = std::move(values);
        }
        shape.noData.reset();
        shape.noDataOfBands.clear();
    }
    const std::optional<double> noData = holes.begin(type, !hasOpacity && !changesPixels(format, wantedOptions));

    const GdalErrors errors(save.target());
    const InternalMasks masks;
    const PackingThreads threads;
    const RasterFormat draftFormat = format.canCreate ? format : formatNamed("TIFF");
    CPLStringList options = format.canCreate ? wantedOptions : optionsOf(draftFormat, {});
    if (format.driver == "netCDF") roles.assign(roles.size(), GCI_Undefined);  // netCDF has no colour roles
    // Three bands of bytes are taken for a photo, which other programs would otherwise show in grey.
    if (draftFormat.driver == "GTiff" && shape.colorRoles.empty() && shape.bands == 3 && type == PT_U8 &&
        !shape.hasAlpha)
        roles = {GCI_RedBand, GCI_GreenBand, GCI_BlueBand};
    const bool isRgb =
        shape.bands > 2 && roles[0] == GCI_RedBand && roles[1] == GCI_GreenBand && roles[2] == GCI_BlueBand;
    // The GeoTIFF driver takes the last of four bands for opacity by default.
    if (draftFormat.driver == "GTiff" && shape.bands > 1) options.SetNameValue("ALPHA", "NO");
    if (draftFormat.driver == "GTiff" && !options.FetchNameValue("PHOTOMETRIC"))
        options.SetNameValue("PHOTOMETRIC", isRgb ? "RGB" : "MINISBLACK");
    GDALDriver& driver = *GetGDALDriverManager()->GetDriverByName(draftFormat.driver.c_str());
    dataset.reset(driver.Create(draft().c_str(), shape.columns, shape.rows, shape.bands, gdalTypeOf(type),
                                const_cast<char**>(options.List())));
    if (!dataset) errors.raise("can't be written");
    // GDAL can't read a BMP file to which no pixels were written, so it is filled first.
    if (draftFormat.driver == "BMP") dataset->GetRasterBand(1)->Fill(0);
    // Nor can it read a BIL file with long rows that lacks its end.
    if (draftFormat.driver == "EHdr") {
        uint8_t cell = 0;
        if (dataset->GetRasterBand(shape.bands)
                ->RasterIO(GF_Write, shape.columns - 1, shape.rows - 1, 1, 1, &cell, 1, 1, GDT_Byte, 0, 0, nullptr) !=
            CE_None)
            errors.raise("can't be written");
    }
    makeRoomFor(*dataset);
    describeDraft(*dataset, format, shape, noData, roles);
    if (format.driver == "netCDF") describeDimension(*dataset);
    // Writes the header now: on a full disk GDAL would go on without it, and corrupt memory.
    if (draftFormat.driver == "GTiff") dataset->FlushCache(false);
    if (errors.hasError()) dataset.reset();  // later errors would only follow from this one
    errors.check("can't be written");
    // Formats with a NoData value store a mask in a separate file, so they get one only when the first invalid pixel is
    // written.
    if (format.canCreate && !format.hasNoData) holes.makeMask(*dataset);
}

// Writes the pixels to a new draft with a NoData value in place of the mask. False if that isn't necessary, and no
// value of the pixel type is free.
bool RasterWriter::State::writeAgain() {
    auto oldDraft = RasterSource::open(draft());
    RasterStatusHelper status;
    const auto forEachPart = [&, type = type, takeHoles = holes.ofDraft()](auto&& work) {
        forEachTile(shape.columns, shape.rows, 2048, 512, [&](int32_t x, int32_t y, int32_t width, int32_t height) {
            checkGoesOn(status);
            const OwnedPlanes planes(width, height, static_cast<size_t>(shape.bands), type);
            oldDraft->read(1, asArea({x, y, width, height}), planes);
            takeHoles(x, y, planes);
            work(x, y, planes);
        });
    };
    FreeValue freeValue(type);
    forEachPart([&](int32_t, int32_t, std::span<const Plane> planes) {
        for (const Plane& plane : planes) freeValue.noteValuesOf(plane);
    });
    if (!holes.needsValues() && !freeValue.ofType()) return false;
    oldDraft.reset();
    fs::create_directory(oldFolder());
    for (const fs::directory_entry& file : fs::directory_iterator(splitPath(draft()).folder))
        if (file.path() != oldFolder()) fs::rename(file.path(), oldFolder() / file.path().filename());
    oldDraft = RasterSource::open(oldFolder() / fs::path(draft()).filename());
    std::tie(shape.type, shape.noData) = freeValue.typeAndValue();
    shape.noDataOfBands.clear();
    type = storedType(format, shape.type);
    begin();
    forEachPart([&](int32_t x, int32_t y, std::span<const Plane> planes) { holes.write(*dataset, x, y, planes, {}); });
    fs::remove_all(oldFolder());
    return true;
}

RasterWriter::RasterWriter(const std::string& path, const RasterFormat& format, const NewRaster& shape, bool replace) {
    if (shape.columns < 1 || shape.rows < 1 || shape.bands < 1)
        fail(E_INVALIDARG, "The raster has no cells or no bands.");
    const std::string file = pathIn(format, path);
    checkHoldsPixels(file);
    if (!replace && fileExists(file)) fail(E_FAIL, file + " exists.");
    state_ = std::make_unique<State>(file, format, shape, replace);
    // A raster without georeference has a grid in pixel coordinates (RasterInfo::grid). Other programs would take its
    // transform for a real one, so it isn't written. With a reference it is written: a raster of the whole earth in
    // degrees may begin there. Some formats always need a transform, netCDF only for several bands. Without one, their
    // drivers choose another, flip the rows or fail.
    constexpr std::string_view placed[] = {"AAIGrid", "BT", "GPKG", "RST", "SAGA"};
    const bool isPlaced =
        std::ranges::count(placed, format.driver) > 0 || (format.driver == "netCDF" && shape.bands > 1);
    const auto inPixels = transformOf({-0.5, 0.5, 1, 1, shape.columns, shape.rows});
    auto& place = state_->shape.transform;
    if (!shape.reference.isKnown() && !isPlaced && place == inPixels) place.reset();
    if (!shape.reference.isKnown() && isPlaced && !place && shape.groundPoints.empty() && shape.coefficients.empty())
        place = inPixels;
    state_->begin();
}

RasterWriter::~RasterWriter() {
    if (!state_ || !state_->dataset) return;
    const GdalErrors errors(state_->save.target());
    // GDAL fills missing blocks with the NoData value when it closes a file, which takes long. Without the value, it
    // only extends the file.
    for (auto* const band : state_->dataset->GetBands()) band->DeleteNoDataValue();
    state_->dataset.reset();
}

rstPixelType RasterWriter::type() const { return state_->type; }

void RasterWriter::write(int32_t column, int32_t row, std::span<const Plane> planes, std::optional<double> inHoles) {
    State& s = *state_;
    if (!s.dataset) fail(E_UNEXPECTED, s.save.target() + " is finished.");
    if (planes.size() != static_cast<size_t>(s.dataset->GetRasterCount()))
        fail(E_INVALIDARG, "Each band needs its plane.");
    if (s.colorsOfHoles.empty()) return s.holes.write(*s.dataset, column, row, planes, inHoles);
    const OwnedPlanes colored(planes[0].width, planes[0].height, planes.size(), s.type);
    for (size_t i = 0; i < planes.size(); ++i) {
        convertPlane(planes[i], colored[i]);
        if (!fillInvalid(colored[i], s.colorsOfHoles[i].value_or(0))) fillInvalid(colored[i], 0);
    }
    s.holes.write(*s.dataset, column, row, colored, 0);
}

std::shared_ptr<RasterSource> RasterWriter::finish(const std::function<void(RasterSource& made)>& complete) {
    State& s = *state_;
    if (!s.dataset) fail(E_UNEXPECTED, s.save.target() + " is finished.");
    const GdalErrors errors(s.save.target());
    s.close(errors);
    if ((s.holes.needsValues() || s.holes.wantsValues()) && s.writeAgain()) s.close(errors);
    bool hasOpacity = false;
    if (!s.format.canCreate) {
        const auto draft = RasterSource::open(s.draft());
        draft->use([&](GDALDataset& dataset) {
            // The pictures in a GeoPackage have no mask beside them.
            const DatasetHandle view =
                s.format.driver == "GPKG" && dataset.GetRasterBand(1)->GetMaskFlags() == GMF_PER_DATASET
                    ? withOpacity(dataset, errors)
                    : nullptr;
            if (view) s.expectedFile.hasPlainBands = false;
            hasOpacity = view != nullptr;
            CPLStringList options = s.optionsOf(s.format, s.shape.options, hasOpacity);
            choosePyramids(s.format, s.type, dataset, options);
            GDALDriver& driver = *GetGDALDriverManager()->GetDriverByName(s.format.driver.c_str());
            const CopySettings settings;
            CopyStatus status{.turn{
                s.format.driver, int64_t{s.shape.columns} * s.shape.rows * GDALGetDataTypeSizeBytes(gdalTypeOf(s.type)),
                s.shape.bands}};
            GDALDataset& shown = view ? *view : dataset;
            const DatasetHandle series =
                SeriesSource::whereNeeded(s.format.driver, shown, [&] { return goesOn(0, nullptr, &status) != FALSE; });
            DatasetHandle copy(driver.CreateCopy(s.save.path().c_str(), series ? series.get() : &shown, FALSE,
                                                 const_cast<char**>(options.List()), goesOn, &status));
            try {
                checkGoesOn(status.status);
                if (!copy) errors.raise("can't be written");
                closeChecked(std::move(copy), errors);
            } catch (...) {
                s.save.freeRoom();
                throw;
            }
        });
        for (const std::string& file : datasetFiles(s.draft())) removeFile(file);
    }
    s.expectedFile.noData = s.holes.noData();
    if (hasOpacity) s.expectedFile.noData.emplace_back();
    // The opacity that was added tells of holes, so the format has to know it as such.
    const auto hasHoles = [&](size_t band) { return band == static_cast<size_t>(s.shape.bands) || s.holes.isIn(band); };
    checkWritten(s.save.target(), s.save.path(), s.expectedFile, hasHoles);
    if (complete) complete(*RasterSource::open(s.save.path()));
    s.save.publish(s.replace);
    return RasterSource::open(s.save.target());
}

}  // namespace vexa
