#include "platform/raster_store/raster_writer.h"

#include <vexa/raster_dataset.h>

#include "platform/core/file.h"
#include "platform/core/trace.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/descriptions.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/save_folder.h"
#include "platform/raster_store/window_read.h"

#include <cpl_string.h>
#include <gdal_utils.h>

#include <algorithm>

namespace vexa {
namespace {

std::string numbersOf(rstPixelType type) {
    const std::string bits = std::to_string(bitsPerPixel(type)) + "-bit ";
    if (isComplex(type)) return bits + "complex numbers";
    if (!isInteger(type)) return bits + "floating-point numbers";
    return (rangeOf(type).least < 0 ? "signed " : "unsigned ") + bits + "integers";
}

rstPixelType storedType(const RasterFormat& format, rstPixelType type) {
    if (!format.isWritable()) fail(E_NOTIMPL, "Rasters can't be written in the format \"" + format.name + "\".");
    if (const auto stored = storableType(format, type)) return *stored;
    fail(E_INVALID_PIXEL_TYPE, "The format \"" + format.name + "\" has no pixels that hold " + numbersOf(type) + ".");
}

bool holdsAll(rstPixelType type, rstPixelType values) { return typeHolding(type, values) == type; }

// The caller's options come last and win.
CPLStringList creationOptions(const RasterFormat& format, rstPixelType type, const std::vector<std::string>& more) {
    CPLStringList options;
    const auto add = [&](const std::string& option) {
        const size_t equals = option.find('=');
        if (equals == std::string::npos) fail(E_INVALIDARG, "\"" + option + "\" is no option: it has no value.");
        options.SetNameValue(option.substr(0, equals).c_str(), option.c_str() + equals + 1);
    };
    if (format.driver == "GTiff") add("TILED=YES");
    if (type < PT_U8) add("NBITS=" + std::to_string(bitsPerPixel(type)));
    if (type == PT_S8) add("PIXELTYPE=SIGNEDBYTE");
    for (const std::string& option : format.options) add(option);
    for (const std::string& option : more) add(option);
    return options;
}

// A value that the pixels can't have marks none of them.
std::optional<double> usableNoData(std::optional<double> value, rstPixelType type) {
    return value && fillPlane(OwnedPlane(1, 1, type).plane(), *value) ? value : std::nullopt;
}

struct Wanted {
    int32_t columns = 0, rows = 0;
    rstPixelType type = PT_U8;
    std::optional<std::array<double, 6>> transform;
    SpatialReference reference;
    std::vector<std::optional<double>> noData;  // of each band
    Colors colors;
};

// To a hundredth of a cell.
bool haveSamePlace(const Wanted& wanted, const RasterInfo& info) {
    if (!wanted.transform) return true;
    if (!info.transform) return false;
    const auto& a = *wanted.transform;
    const auto& b = *info.transform;
    const double room = 0.01 * (std::abs(a[1]) + std::abs(a[2]) + std::abs(a[4]) + std::abs(a[5]));
    for (const double column : {0, wanted.columns})
        for (const double row : {0, wanted.rows})
            for (const int at : {0, 3})
                if (!(std::abs(a[at] - b[at] + column * (a[at + 1] - b[at + 1]) + row * (a[at + 2] - b[at + 2])) <=
                      room))
                    return false;
    return true;
}

// Where the format can't: the pixels are worth more.
void keepColors(RasterSource& raster, const Colors& colors) {
    try {
        raster.setColors(1, colors);
    } catch (const Failure& failure) {
        if (failure.code() != E_NOTIMPL) throw;
        if (traces(1)) writeTrace("raster_store.colors", failure.text());
    }
}

// What the format has no place for goes into the companion of the draft. Raises E_NOTIMPL where nobody would look there.
void complete(RasterSource& draft, const Wanted& wanted) {
    const std::shared_ptr<const RasterInfo> info = draft.info();
    if (!haveSamePlace(wanted, *info)) draft.setTransform(*wanted.transform);
    if (wanted.reference.isKnown() && !info->reference.sameAs(wanted.reference)) try {
            draft.setReference(wanted.reference);
        } catch (const Failure& failure) {
            // Some formats write a reference in words of their own.
            if (failure.code() != E_NOTIMPL || !info->reference.isKnown()) throw;
        }
    for (size_t i = 0; i < wanted.noData.size(); ++i)
        if (const auto& value = wanted.noData[i]; !info->bands[i].isAlpha && !sameNoData(value, info->bands[i].noData))
            draft.setNoData(static_cast<int32_t>(i + 1), value);
    if (!wanted.colors.empty() && !info->bands[0].hasColors) keepColors(draft, wanted.colors);
}

// Some drivers answer "done" and have changed the pixels, split the raster or dropped what tells of its holes or its place.
// `hasHoles` answers for a band, from 0.
void checkWritten(const std::string& target, const std::string& written, const Wanted& wanted,
                  const std::function<bool(size_t band)>& hasHoles) {
    const std::string lost = "The format of " + target + " can't keep this raster: ";
    try {
        const std::shared_ptr<RasterSource> source = RasterSource::open(written);
        std::shared_ptr<const RasterInfo> info = source->info();
        if (info->columns != wanted.columns || info->rows != wanted.rows || info->bands.size() != wanted.noData.size())
            fail(E_FAIL, lost + "its size.");
        if (!holdsAll(info->type(), wanted.type)) fail(E_FAIL, lost + "its pixel type.");
        complete(*source, wanted);
        info = source->info();
        for (size_t i = 0; i < info->bands.size(); ++i)
            if (info->bands[i].validity == BandInfo::Validity::all && !info->bands[i].isAlpha && hasHoles(i))
                fail(E_FAIL, lost + "which pixels hold no data.");
    } catch (const Failure& failure) {
        fail(failure.code(), failure.text().starts_with(lost) ? failure.text() : lost + failure.text());
    }
}

CellWindow partOf(const RasterInfo& info, const CopyOptions& options) {
    const CellWindow all{0, 0, info.columns, info.rows}, part = options.part.value_or(all);
    if (part.isEmpty() || part.common(all) != part) fail(E_INVALIDARG, info.path + " has no such part.");
    return part;
}

int report(double done, const char*, void* progress) { return (*static_cast<const Progress*>(progress))(done); }

}  // namespace

std::array<double, 6> transformOf(const GridGeometry& grid) {
    return {grid.left, grid.cellWidth, 0, grid.top, 0, -grid.cellHeight};
}

struct RasterWriter::State {
    State(const std::string& path, const RasterFormat& format, const RasterShape& shape, bool replace)
        : format(format), type(storedType(format, shape.type)), options(shape.options), replace(replace), save(path) {}

    RasterFormat format;
    rstPixelType type;
    std::vector<std::string> options;
    bool replace;
    SaveFolder save;
    std::string draft;  // for formats that are only written from a finished raster
    DatasetHandle dataset;
    Wanted wanted;
    std::vector<bool> hasHoles;  // of each band: something invalid was written, or may be there by its value
    bool laterNoData = false;    // when the file is finished: its format has one value for all bands
};

namespace {

// What the format refuses here is seen when the raster is finished.
void describeDraft(GDALDataset& dataset, const RasterShape& shape, std::optional<double> noData,
                   std::span<const int32_t> roles) {
    const GdalErrors later(dataset.GetDescription());
    if (shape.transform) dataset.SetGeoTransform(const_cast<double*>(shape.transform->data()));
    if (shape.reference.isKnown()) {
        const OGRSpatialReference reference = gdalReferenceOf(shape.reference);
        dataset.SetSpatialRef(&reference);
    }
    GDALColorTable colors = gdalColorsOf(shape.colors);
    for (int i = 1; i <= shape.bands; ++i) {
        GDALRasterBand& band = *dataset.GetRasterBand(i);
        const auto role = static_cast<GDALColorInterp>(roles[static_cast<size_t>(i - 1)]);
        if (role > GCI_PaletteIndex && role != band.GetColorInterpretation()) band.SetColorInterpretation(role);
        if (noData) band.SetNoDataValue(*noData);
        if (!shape.colors.empty()) band.SetColorTable(&colors);
    }
}

}  // namespace

RasterWriter::RasterWriter(const std::string& path, const RasterFormat& format, const RasterShape& shape,
                           bool replace) {
    if (shape.columns < 1 || shape.rows < 1 || shape.bands < 1)
        fail(E_INVALIDARG, "A raster needs at least one cell and one band.");
    if (!replace && fileExists(path)) fail(E_FAIL, path + " exists.");
    state_ = std::make_unique<State>(path, format, shape, replace);
    State& s = *state_;
    std::optional<double> noData = usableNoData(shape.noData, s.type);
    s.wanted = {shape.columns, shape.rows, s.type, shape.transform, shape.reference, {}, shape.colors};
    s.wanted.noData.assign(static_cast<size_t>(shape.bands), noData);
    for (size_t i = 0; i < shape.noDataOfBands.size() && i < s.wanted.noData.size(); ++i)
        s.wanted.noData[i] = usableNoData(shape.noDataOfBands[i], s.type);
    s.laterNoData = std::ranges::any_of(s.wanted.noData, [&](const auto& value) { return !sameNoData(value, noData); });
    if (s.laterNoData) noData.reset();
    s.hasHoles.assign(static_cast<size_t>(shape.bands), noData.has_value());
    if (!format.canCreate) s.draft = s.save.path() + ".draft.tif";

    const GdalErrors errors(path);
    const InternalMasks masks;
    const RasterFormat made = s.draft.empty() ? format : formatNamed("TIFF");
    CPLStringList options = creationOptions(made, s.type, s.draft.empty() ? shape.options : std::vector<std::string>());
    // Left to itself, the driver takes the last of four bands for their opacity.
    std::vector<int32_t> roles = shape.colorRoles;
    roles.resize(static_cast<size_t>(shape.bands), GCI_Undefined);
    if (shape.hasAlpha) roles.back() = GCI_AlphaBand;
    const bool isRgb =
        shape.bands > 2 && roles[0] == GCI_RedBand && roles[1] == GCI_GreenBand && roles[2] == GCI_BlueBand;
    if (made.driver == "GTiff" && shape.bands > 1) options.SetNameValue("ALPHA", "NO");
    if (made.driver == "GTiff" && !options.FetchNameValue("PHOTOMETRIC"))
        options.SetNameValue("PHOTOMETRIC", isRgb ? "RGB" : "MINISBLACK");
    GDALDriver& driver = *GetGDALDriverManager()->GetDriverByName(made.driver.c_str());
    s.dataset.reset(driver.Create(s.draft.empty() ? s.save.path().c_str() : s.draft.c_str(), shape.columns, shape.rows,
                                  shape.bands, gdalTypeOf(s.type), const_cast<char**>(options.List())));
    if (!s.dataset) errors.raise("can't be written");
    describeDraft(*s.dataset, shape, noData, roles);
    // On a full disk a TIFF without its header would go on to take pixels, and damage memory.
    if (made.driver == "GTiff") s.dataset->FlushCache(false);
    if (errors.any()) s.dataset.reset();  // what else goes wrong then follows from that
    errors.check("can't be written");
    if ((shape.hasHoles || shape.noData) && !noData && !s.laterNoData &&
        s.dataset->GetRasterBand(1)->GetMaskFlags() == GMF_ALL_VALID) {
        const GdalErrors notYet(path);  // a format without masks is good enough while nothing invalid comes
        s.dataset->CreateMaskBand(GMF_PER_DATASET);
    }
}

RasterWriter::~RasterWriter() {
    if (!state_ || !state_->dataset) return;
    const GdalErrors errors(state_->save.target());
    state_->dataset.reset();
}

rstPixelType RasterWriter::type() const { return state_->type; }

void RasterWriter::write(int32_t column, int32_t row, std::span<const Plane> planes) {
    State& s = *state_;
    if (!s.dataset) fail(E_UNEXPECTED, s.save.target() + " is finished.");
    if (planes.size() != static_cast<size_t>(s.dataset->GetRasterCount()))
        fail(E_INVALIDARG, "Each band needs its plane.");
    for (size_t i = 0; i < planes.size(); ++i) s.hasHoles[i] = s.hasHoles[i] || !planes[i].valid.allValid();
    const GdalErrors errors(s.save.target());
    writePlanes(*s.dataset, 1, column, row, planes, errors,
                s.laterNoData ? std::span<const std::optional<double>>(s.wanted.noData)
                              : std::span<const std::optional<double>>());
}

std::shared_ptr<RasterSource> RasterWriter::finish() {
    State& s = *state_;
    if (!s.dataset) fail(E_UNEXPECTED, s.save.target() + " is finished.");
    const GdalErrors errors(s.save.target());
    closeChecked(std::move(s.dataset), errors);
    if (!s.draft.empty()) {
        const auto draft = RasterSource::open(s.draft);
        draft->use([&](GDALDataset& dataset) {
            const CPLStringList options = creationOptions(s.format, s.type, s.options);
            GDALDriver& driver = *GetGDALDriverManager()->GetDriverByName(s.format.driver.c_str());
            DatasetHandle copy(driver.CreateCopy(s.save.path().c_str(), &dataset, FALSE,
                                                 const_cast<char**>(options.List()), nullptr, nullptr));
            if (!copy) errors.raise("can't be written");
            closeChecked(std::move(copy), errors);
        });
        removeFile(s.draft);
    }
    checkWritten(s.save.target(), s.save.path(), s.wanted, [&](size_t band) { return s.hasHoles[band]; });
    s.save.publish(s.replace);
    return RasterSource::open(s.save.target());
}

namespace {

std::optional<std::array<double, 6>> partTransform(const RasterInfo& info, const CellWindow& part) {
    std::optional<std::array<double, 6>> transform = info.transform;
    for (const int at : {0, 3})
        if (transform)
            (*transform)[at] += static_cast<double>(part.column) * (*transform)[at + 1] +
                                static_cast<double>(part.row) * (*transform)[at + 2];
    return transform;
}

bool sameInAll(const RasterInfo& info) {
    return std::ranges::all_of(info.bands, [&](const BandInfo& band) {
        return band.isAlpha || sameNoData(band.noData, info.bands[0].noData);
    });
}

// Block by block through our own planes, which keep what each band says of its pixels.
std::shared_ptr<RasterSource> copyBlocks(const RasterSource& source, const std::string& path,
                                         const RasterFormat& format, const CopyOptions& options,
                                         bool withColors = true) {
    const std::shared_ptr<const RasterInfo> info = source.info();
    const auto bands = static_cast<int32_t>(info->bands.size());
    const CellWindow part = partOf(*info, options);
    const auto columns = static_cast<int32_t>(part.columns), rows = static_cast<int32_t>(part.rows);
    bool hasHoles = false;
    for (const BandInfo& band : info->bands) hasHoles = hasHoles || band.validity == BandInfo::Validity::byMask;
    const rstPixelType type = options.type.value_or(info->type());
    const bool canHaveColors = withColors && type <= PT_U16 && type != PT_S8;
    std::vector<std::optional<double>> noData;  // one band's value may be data in another
    std::vector<int32_t> roles;
    for (const BandInfo& band : info->bands) {
        noData.push_back(band.isAlpha ? std::nullopt : band.noData);
        roles.push_back(band.colorRole);
    }
    // Each band that is computed has holes of its own, but most formats have one mask for all. Of real numbers one is left
    // to tell holes by.
    if (info->driver == computedRasterDriver && bands > 1 && isReal(type) && !isInteger(type) && format.driver != "CRF")
        for (auto& value : noData) value = value.value_or(std::numeric_limits<float>::lowest());
    RasterWriter writer(path, format,
                        {.columns = columns,
                         .rows = rows,
                         .bands = bands,
                         .type = type,
                         .transform = partTransform(*info, part),
                         .reference = info->reference,
                         .noData = noData[0],
                         .hasHoles = hasHoles,
                         .noDataOfBands = sameInAll(*info) ? std::vector<std::optional<double>>() : noData,
                         .colorRoles = roles,
                         .colors = !canHaveColors   ? Colors()
                                   : options.colors ? *options.colors
                                                    : source.colors(1),
                         .options = options.options},
                        options.replace);
    double done = 0;
    forEachTile(columns, rows, 2048, 512, [&](int32_t x, int32_t y, int32_t width, int32_t height) {
        std::vector<OwnedPlane> owned;
        std::vector<Plane> planes;
        for (int32_t band = 1; band <= bands; ++band)
            planes.push_back(owned.emplace_back(width, height, writer.type()).plane());
        source.read(1,
                    {static_cast<double>(part.column + x), static_cast<double>(part.row + y),
                     static_cast<double>(width), static_cast<double>(height)},
                    planes);
        writer.write(x, y, planes);
        done += static_cast<double>(width) * height;
        if (options.progress && !options.progress(done / (static_cast<double>(columns) * rows)))
            fail(E_CANCELLED, "Cancelled.");
    });
    // The new file may take the place of the one that they stand in.
    const std::vector<Description> descriptions =
        info->driver != computedRasterDriver ? descriptionsOf(source) : std::vector<Description>();
    const std::shared_ptr<RasterSource> saved = writer.finish();
    for (int32_t band = 1; band <= bands && holdsAll(type, info->type()) && !options.part; ++band)
        if (const auto& statistics = info->bands[static_cast<size_t>(band - 1)].statistics)
            saved->setStatistics(band, *statistics);
    if (!descriptions.empty()) {
        writeDescriptions(descriptions, path);
        saved->refresh();  // it still tells the names and units from before
    }
    return saved;
}

}  // namespace

namespace {

// By GDAL's own copying, which takes along what only it knows of.
std::shared_ptr<RasterSource> translate(const RasterSource& source, const std::string& path, const RasterFormat& format,
                                        rstPixelType type, const CopyOptions& options) {
    const std::shared_ptr<const RasterInfo> info = source.info();
    const CellWindow part = partOf(*info, options);
    // GDAL takes what some formats give for the lost end of a cut file; our own reading raises an error there.
    const double right = static_cast<double>(part.column + part.columns),
                 low = static_cast<double>(part.row + part.rows);
    try {
        source.read(static_cast<int32_t>(info->bands.size()), {right - 1, low - 1, 1, 1},
                    OwnedPlane(1, 1, info->bands.back().type).plane());
    } catch (const Failure& failure) {
        fail(failure.code(), path + " can't be written from " + source.path() + ": " + failure.text());
    }
    SaveFolder save(path);
    source.use([&](GDALDataset& dataset) {
        const GdalErrors errors(path);
        const InternalMasks masks;
        CPLStringList arguments;
        arguments.AddString("-of");
        arguments.AddString(format.driver.c_str());
        const bool hasOneForAll = format.driver != "HFA" && format.driver != "MRF";
        if (!sameInAll(*info) && hasOneForAll)
            for (const char* word : {"-a_nodata", "none"}) arguments.AddString(word);
        if (type != info->type()) {
            arguments.AddString("-ot");
            arguments.AddString(GDALGetDataTypeName(gdalTypeOf(type)));
        }
        if (options.part) {
            arguments.AddString("-srcwin");
            for (const int64_t number : {part.column, part.row, part.columns, part.rows})
                arguments.AddString(std::to_string(number).c_str());
        }
        const CPLStringList creation = creationOptions(format, type, options.options);
        for (int i = 0; i < creation.size(); ++i) {
            arguments.AddString("-co");
            arguments.AddString(creation[i]);
        }
        const std::unique_ptr<GDALTranslateOptions, void (*)(GDALTranslateOptions*)> how(
            GDALTranslateOptionsNew(arguments.List(), nullptr), GDALTranslateOptionsFree);
        bool cancelled = false;
        const Progress progress = [&](double done) {
            return !(cancelled = options.progress && !options.progress(done));
        };
        GDALTranslateOptionsSetProgress(how.get(), &report, const_cast<Progress*>(&progress));
        int wrongUse = FALSE;
        DatasetHandle copy(GDALDataset::FromHandle(
            GDALTranslate(save.path().c_str(), GDALDataset::ToHandle(&dataset), how.get(), &wrongUse)));
        if (cancelled) fail(E_CANCELLED, "Cancelled.");
        if (!copy) errors.raise(("can't be written from " + source.path()).c_str());
        closeChecked(std::move(copy), errors);
        // This format is unpacked in other threads, whose failures GDAL passes over.
        if (info->driver == "JP2OpenJPEG" && errors.anyElsewhere()) errors.raise("can't be written");
    });
    const auto hasHoles = [&](size_t i) {
        const BandInfo::Validity validity = info->bands[i].validity;
        // A mask may mark nothing; opacity is copied as a band.
        if (validity != BandInfo::Validity::byMask || info->bands.back().isAlpha)
            return validity == BandInfo::Validity::byNoData;
        bool holes = false;
        forEachTile(static_cast<int32_t>(part.columns), static_cast<int32_t>(part.rows), 2048, 512,
                    [&](int32_t x, int32_t y, int32_t width, int32_t height) {
                        if (holes) return;
                        const OwnedPlane read(width, height, info->bands[i].type);
                        source.read(static_cast<int32_t>(i + 1),
                                    {static_cast<double>(part.column + x), static_cast<double>(part.row + y),
                                     static_cast<double>(width), static_cast<double>(height)},
                                    read.plane());
                        holes = !read.plane().valid.allValid();
                    });
        return holes;
    };
    Wanted wanted{static_cast<int32_t>(part.columns),
                  static_cast<int32_t>(part.rows),
                  type,
                  partTransform(*info, part),
                  info->reference,
                  {},
                  {}};
    for (const BandInfo& band : info->bands)
        wanted.noData.push_back(band.isAlpha ? std::nullopt : usableNoData(band.noData, type));
    checkWritten(path, save.path(), wanted, hasHoles);
    save.publish(options.replace);
    return RasterSource::open(path);
}

}  // namespace

std::shared_ptr<RasterSource> saveRaster(const RasterSource& source, const std::string& path,
                                         const RasterFormat& format, const CopyOptions& options) {
    if (datasetClass(path) != classes::RasterDataset)
        fail(E_INVALIDARG, "Pixels can't be saved as " + path + ": the name stands for what is made of other rasters.");
    const std::shared_ptr<const RasterInfo> info = source.info();
    const rstPixelType type = storedType(format, options.type.value_or(info->type()));
    // GDAL's own copying knows nothing of a mask for each band, takes statistics and colours along that no longer fit,
    // and signed bytes for unsigned ones.
    const bool special = info->bands[0].hasColors || info->type() == PT_S8;
    const bool changes = !holdsAll(type, info->type()) || (type != info->type() && special);
    if (format.driver == "CRF" || info->driver == "CRF" || info->driver == computedRasterDriver || changes ||
        options.colors)
        return copyBlocks(source, path, format, options);
    if (!options.replace && fileExists(path)) fail(E_FAIL, path + " exists.");
    try {
        return translate(source, path, format, type, options);
    } catch (const Failure& failure) {
        // A colour table that the format can't hold stops GDAL, and it forgets some masks.
        const bool known = info->bands[0].hasColors || info->bands[0].validity == BandInfo::Validity::byMask;
        if (!known || failure.code() != E_FAIL) throw;
        const auto saved = copyBlocks(source, path, format, options, false);
        keepColors(*saved, source.colors(1));
        return saved;
    }
}

}  // namespace vexa
