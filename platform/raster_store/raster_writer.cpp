#include "platform/raster_store/raster_writer.h"

#include "platform/core/file.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/save_folder.h"
#include "platform/raster_store/window_read.h"
#include "platform/raster_store/written_file.h"

#include <algorithm>

namespace vexa {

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
    WantedFile wanted;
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

}  // namespace vexa
