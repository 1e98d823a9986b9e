#include "platform/raster_store/raster_writer.h"

#include "platform/core/file.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/gdal.h"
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

// Some drivers answer "done" and have changed the pixels, split the raster or dropped what tells of its holes.
void checkWritten(const std::string& target, const std::string& written, int32_t columns, int32_t rows, int32_t bands,
                  rstPixelType type, const std::function<bool()>& hasHoles) {
    const std::string lost = "The format of " + target + " can't keep this raster: ";
    try {
        const std::shared_ptr<RasterSource> source = RasterSource::open(written);
        const std::shared_ptr<const RasterInfo> info = source->info();
        if (info->columns != columns || info->rows != rows || static_cast<int32_t>(info->bands.size()) != bands)
            fail(E_FAIL, lost + "its size.");
        if (!holdsAll(info->type(), type)) fail(E_FAIL, lost + "its pixel type.");
        const bool unmarked = std::ranges::any_of(info->bands, [](const BandInfo& band) {
            return band.validity == BandInfo::Validity::all && !band.isAlpha;
        });
        if (unmarked && hasHoles()) fail(E_FAIL, lost + "which pixels hold no data.");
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
    int32_t columns = 0, rows = 0, bands = 0;
    bool hasHoles = false;  // something invalid was written, or may be there by its value
};

RasterWriter::RasterWriter(const std::string& path, const RasterFormat& format, const RasterShape& shape,
                           bool replace) {
    if (shape.columns < 1 || shape.rows < 1 || shape.bands < 1)
        fail(E_INVALIDARG, "A raster needs at least one cell and one band.");
    if (!replace && fileExists(path)) fail(E_FAIL, path + " exists.");
    state_ = std::make_unique<State>(path, format, shape, replace);
    State& s = *state_;
    const std::optional<double> noData = usableNoData(shape.noData, s.type);
    s.hasHoles = noData.has_value();
    s.columns = shape.columns;
    s.rows = shape.rows;
    s.bands = shape.bands;
    if (!format.canCreate) s.draft = s.save.path() + ".draft.tif";

    const GdalErrors errors(path);
    const InternalMasks masks;
    const RasterFormat made = s.draft.empty() ? format : formatNamed("TIFF");
    CPLStringList options = creationOptions(made, s.type, s.draft.empty() ? shape.options : std::vector<std::string>());
    // Left to itself, the driver takes the last of four bands for their opacity.
    if (made.driver == "GTiff" && shape.bands > 1) options.SetNameValue("ALPHA", shape.hasAlpha ? "YES" : "NO");
    GDALDriver& driver = *GetGDALDriverManager()->GetDriverByName(made.driver.c_str());
    s.dataset.reset(driver.Create(s.draft.empty() ? s.save.path().c_str() : s.draft.c_str(), shape.columns, shape.rows,
                                  shape.bands, gdalTypeOf(s.type), const_cast<char**>(options.List())));
    if (!s.dataset) errors.raise("can't be written");
    if (shape.transform) s.dataset->SetGeoTransform(const_cast<double*>(shape.transform->data()));
    if (shape.reference.isKnown()) {
        const OGRSpatialReference reference = gdalReferenceOf(shape.reference);
        s.dataset->SetSpatialRef(&reference);
    }
    if (made.driver == "CRF" && shape.hasAlpha)
        s.dataset->GetRasterBand(shape.bands)->SetColorInterpretation(GCI_AlphaBand);
    for (int i = 1; i <= shape.bands; ++i) {
        if (noData) s.dataset->GetRasterBand(i)->SetNoDataValue(*noData);
        if (!shape.colors.empty()) {
            GDALColorTable colors = gdalColorsOf(shape.colors);
            s.dataset->GetRasterBand(i)->SetColorTable(&colors);
        }
    }
    errors.check("can't be written");
    if ((shape.hasHoles || shape.noData) && !noData && s.dataset->GetRasterBand(1)->GetMaskFlags() == GMF_ALL_VALID) {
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
    for (const Plane& plane : planes) s.hasHoles = s.hasHoles || !plane.valid.allValid();
    const GdalErrors errors(s.save.target());
    writePlanes(*s.dataset, 1, column, row, planes, errors);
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
    checkWritten(s.save.target(), s.save.path(), s.columns, s.rows, s.bands, s.type, [&] { return s.hasHoles; });
    s.save.publish(s.replace);
    return RasterSource::open(s.save.target());
}

namespace {

// Block by block through our own planes, which keep what each band says of its pixels.
std::shared_ptr<RasterSource> copyBlocks(const RasterSource& source, const std::string& path,
                                         const RasterFormat& format, const CopyOptions& options) {
    const std::shared_ptr<const RasterInfo> info = source.info();
    const auto bands = static_cast<int32_t>(info->bands.size());
    const CellWindow part = partOf(*info, options);
    const auto columns = static_cast<int32_t>(part.columns), rows = static_cast<int32_t>(part.rows);
    std::optional<std::array<double, 6>> transform = info->transform;
    for (const int at : {0, 3})
        if (transform)
            (*transform)[at] += static_cast<double>(part.column) * (*transform)[at + 1] +
                                static_cast<double>(part.row) * (*transform)[at + 2];
    bool hasHoles = false;
    for (const BandInfo& band : info->bands) hasHoles = hasHoles || band.validity == BandInfo::Validity::byMask;
    const rstPixelType type = options.type.value_or(info->type());
    const bool canHaveColors = type <= PT_U16 && type != PT_S8;
    // One band's value may be data in another. Folders of blocks know each band's holes without any value.
    const std::optional<double> noData = info->bands[0].noData;
    const bool marksAll = format.driver != "CRF" ||
                          std::ranges::all_of(info->bands, [&](const BandInfo& band) { return band.noData == noData; });
    RasterWriter writer(path, format,
                        {.columns = columns,
                         .rows = rows,
                         .bands = bands,
                         .type = type,
                         .transform = transform,
                         .reference = info->reference,
                         .noData = marksAll ? noData : std::nullopt,
                         .hasHoles = hasHoles,
                         .hasAlpha = info->bands.back().isAlpha,
                         .colors = canHaveColors ? source.colors(1) : Colors(),
                         .options = options.options},
                        options.replace);
    double done = 0;
    forEachTile(columns, rows, 2048, 512, [&](int32_t x, int32_t y, int32_t width, int32_t height) {
        std::vector<OwnedPlane> owned;
        std::vector<Plane> planes;
        for (int32_t band = 1; band <= bands; ++band) {
            planes.push_back(owned.emplace_back(width, height, writer.type()).plane());
            source.read(band,
                        {static_cast<double>(part.column + x), static_cast<double>(part.row + y),
                         static_cast<double>(width), static_cast<double>(height)},
                        planes.back());
        }
        writer.write(x, y, planes);
        done += static_cast<double>(width) * height;
        if (options.progress && !options.progress(done / (static_cast<double>(columns) * rows)))
            fail(E_CANCELLED, "Cancelled.");
    });
    const std::shared_ptr<RasterSource> saved = writer.finish();
    for (int32_t band = 1; band <= bands && holdsAll(type, info->type()) && !options.part; ++band)
        if (const auto& statistics = info->bands[static_cast<size_t>(band - 1)].statistics)
            saved->setStatistics(band, *statistics);
    return saved;
}

}  // namespace

std::shared_ptr<RasterSource> saveRaster(const RasterSource& source, const std::string& path,
                                         const RasterFormat& format, const CopyOptions& options) {
    const std::shared_ptr<const RasterInfo> info = source.info();
    const rstPixelType type = storedType(format, options.type.value_or(info->type()));
    // GDAL's own copying knows nothing of a mask for each band, takes statistics and colours along that no longer fit,
    // and signed bytes for unsigned ones.
    const bool special = info->bands[0].hasColors || info->type() == PT_S8;
    const bool changes = !holdsAll(type, info->type()) || (type != info->type() && special);
    if (format.driver == "CRF" || info->driver == "CRF" || changes) return copyBlocks(source, path, format, options);
    if (!options.replace && fileExists(path)) fail(E_FAIL, path + " exists.");

    const CellWindow part = partOf(*info, options);
    SaveFolder save(path);
    source.use([&](GDALDataset& dataset) {
        const GdalErrors errors(path);
        const InternalMasks masks;
        CPLStringList arguments;
        arguments.AddString("-of");
        arguments.AddString(format.driver.c_str());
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
    });
    const auto hasHoles = [&] {
        bool holes = false;
        for (size_t i = 0; i < info->bands.size(); ++i) {
            const BandInfo::Validity validity = info->bands[i].validity;
            holes = holes || validity == BandInfo::Validity::byNoData;
            // A mask may mark nothing; opacity is copied as a band.
            if (holes || validity == BandInfo::Validity::all || info->bands.back().isAlpha) continue;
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
        }
        return holes;
    };
    checkWritten(path, save.path(), static_cast<int32_t>(part.columns), static_cast<int32_t>(part.rows),
                 static_cast<int32_t>(info->bands.size()), type, hasHoles);
    save.publish(options.replace);
    return RasterSource::open(path);
}

}  // namespace vexa
