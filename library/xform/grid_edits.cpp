/*
 * Gives rasters a new grid by clipping, reprojecting or resampling, and writes them to new
 * datasets. The three grid edits change the caller's raster: they settle a cell size, fit a
 * `GridGeometry` to an extent and apply it with `setGrid`. Rectifying does the same to a clone,
 * saves that and returns a raster of the saved dataset. Saving alone leaves the grid as it is and
 * only decides which bands go along.
 */
#include "platform/com/activation.h"
#include "platform/core/messages.h"
#include "platform/core/path.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/raster_grid.h"
#include "xform/geometry_edits.h"

#include <vexa/dataset.h>
#include <vexa/mosaic_raster.h>
#include <vexa/persist.h>

#include <filesystem>

namespace vexa {
namespace {

// Written as a negation so that NaN is refused too: `size <= 0` would be false for it. Infinity
// passes the first test and needs the second.
void checkCell(double size) {
    if (!(size > 0) || !std::isfinite(size)) fail(E_INVALIDARG, "The size of the cells isn't above 0.");
}

std::pair<double, double> cellOf(IRasterProps& props) {
    Ref<IPnt> size;
    check(props.MeanCellSize(size.out()));
    return coordsOf(size.get());
}

// The mean of overlapping pixels: of the rasters in a mosaic, otherwise of the bands.
Ref<IUnknown> meanOf(IUnknown* raster) {
    Ref<IUnknown> mosaic(raster);
    // A raster that is a mosaic already is changed itself, so `rectify` passes its clone.
    // Otherwise each band becomes a raster of its own in a new mosaic, where the bands lie on top
    // of each other: 10, 20 and 30 in three bands give 20.
    if (!mosaic.query<IMosaicRaster>()) {
        mosaic = create<IUnknown>(classes::MosaicRaster);
        const auto bands = queryAs<IRasterImpl>(raster);
        int32_t count = 0;
        check(bands->get_BandCount(&count));
        for (int32_t band = 0; band < count; ++band) {
            Ref<IRaster> one;
            check(bands->GetRaster(band, one.out()));
            check(mosaic.query<IRasterCollection>()->Append(one.get()));
        }
    }
    check(mosaic.query<IMosaicRaster>()->put_MosaicOperatorType(MosaicMean));
    return mosaic;
}

}  // namespace

HRESULT clipTo(IRaster* raster, IEnvelope* envelope) {
    const EditedRaster edited(raster);
    const auto [width, height] = cellOf(*edited.props);
    GridGeometry grid = GridGeometry::fitted(boxOf(envelope), width, height);
    // An envelope smaller than a cell could be rounded to no cells at all.
    grid.columns = std::max(grid.columns, 1);
    grid.rows = std::max(grid.rows, 1);
    setGrid(raster, grid);
    return S_OK;
}

HRESULT reproject(IRaster* raster, ISpatialReference* reference, rstResamplingTypes method, const VARIANT& cellSize) {
    const EditedRaster editedRaster(raster);
    const Variant given(cellSize);
    double width = 0, height = 0;
    // A number is taken as it is, for both sides, in units of the new reference. Without one, the
    // present cell size is converted.
    if (given.isNumber()) {
        width = height = given.as<double>();
    } else {
        std::tie(width, height) = cellOf(*editedRaster.props);
        // Noted before the conversion, which can stretch the two sides differently. Cells that
        // were square stay so, with the smaller side: 0.00035 by 0.00027 becomes 0.00027 for both.
        const bool square = std::fabs(width - height) < 1e-14;
        if (reference)
            ProjectCellSize(width, height, systemOf(editedRaster.reference().get()), systemOf(reference),
                            editedRaster.extent());
        if (square) width = height = std::min(width, height);
    }
    // Checks the converted size as well as a given one, before anything in the raster is changed.
    checkCell(width);
    checkCell(height);
    check(raster->put_ResampleMethod(method));
    check(editedRaster.props->put_SpatialReference(reference));
    // The extent is asked for again after the new reference was set, as it has to be in the same
    // units as the cells.
    setGrid(raster, GridGeometry::fitted(editedRaster.extent(), width, height, CellRounding::covering));
    return S_OK;
}

HRESULT resample(IRaster* raster, rstResamplingTypes method, double cellSize) {
    checkCell(cellSize);
    const EditedRaster edited(raster);
    GridGeometry grid = GridGeometry::fitted(edited.extent(), cellSize, cellSize);
    grid.columns = std::max(grid.columns, 1);
    grid.rows = std::max(grid.rows, 1);
    check(raster->put_ResampleMethod(method));
    setGrid(raster, grid);
    return S_OK;
}

HRESULT saveRaster(IRaster* raster, const std::string& path, BSTR format) {
    const EditedRaster edited(raster);
    Ref<IRaster> fullRaster(raster);
    // A dataset is saved with all of its bands, even if the raster leaves some out.
    int32_t ownCount = 0, fullCount = 0;
    Ref<IRasterDataset> dataset;
    check(edited.raster->get_RasterDataset(dataset.out()));
    const auto bands = queryAs<IRasterBandCollection>(raster), allBands = dataset.query<IRasterBandCollection>();
    // If either side has no band collection, both counts stay 0, and the raster is saved as given.
    if (bands && allBands) {
        check(bands->get_Count(&ownCount));
        check(allBands->get_Count(&fullCount));
    }
    // Only the counts are compared. With 3 of 7 bands in use, a raster of all 7 is made, and it
    // takes over the properties of the caller's raster.
    if (ownCount != fullCount) {
        check(dataset.query<IRasterDataset2>()->CreateFullRaster(fullRaster.out()));
        check(fullRaster.query<IRasterImpl>()->CopyProperties(raster));
    }
    const PathParts parts = splitPath(path);
    Ref<IWorkspace> workspace;
    Ref<IDataset> saved;
    check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)
              ->OpenFromFile(Bstr(parts.folder), 0, workspace.out()));
    return check(fullRaster.query<ISaveAs>()->SaveAs(Bstr(parts.name), workspace.get(), format, saved.out()));
}

HRESULT rectify(IRaster* raster, const std::string& name, IWorkspace* workspace, const std::string& format,
                double cellSize, ISpatialReference* reference, bool mean, Ref<IRaster>& rectified) {
    checkCell(cellSize);
    // A folder in the name is dropped, as the workspace decides where the dataset goes.
    std::string file = splitPath(name).name;
    if (file.empty()) fail(E_INVALIDARG, "The new dataset needs a name.");
    // A single dot counts as no extension. "map" becomes "map.tif" for TIFF and "map.img" for
    // IMAGINE Image, while a GRID keeps its bare name.
    if (extensionOf(file).size() < 2 && format != "GRID") {
        if (format != "IMAGINE Image" && format != "TIFF")
            fail(E_INVALIDARG, "The name needs an extension in this format.");
        file = withExtension(file, format == "TIFF" ? ".tif" : ".img");
    }
    Bstr folder;
    check(workspace->get_PathName(folder.out()));
    const std::string path = joinPath(bstrToUtf8(folder), file);
    if (std::filesystem::exists(path)) fail(E_FAIL, messageText(message::nameExists));

    Ref<IClone> copy;  // the caller's raster keeps its grid
    check(queryAs<IClone>(raster)->Clone(copy.out()));
    const auto props = copy.query<IRasterProps>();
    // Setting the transform explicitly makes SaveAs resample the pixels. Otherwise it would copy the file's cells
    // together with its transform.
    if (const auto placed = copy.query<IRaster2>()) {
        Ref<IGeodataXform> xform;
        check(placed->get_GeodataXform(xform.out()));
        if (!isIdentity(xform.get())) check(placed->put_GeodataXform(xform.get()));
    }
    if (reference) check(props->put_SpatialReference(reference));
    Ref<IEnvelope> extent;
    check(props->get_Extent(extent.out()));
    // Whole cells, counted from the lower left corner.
    Box2 area = boxOf(extent.get());
    const int32_t columns = cellsIn(area.width(), cellSize, CellRounding::whole),
                  rows = cellsIn(area.height(), cellSize, CellRounding::whole);
    // The grid is placed by its upper edge, so that is derived from the lower one. With yMin = 200
    // and 10 rows of 10 it is 300, even if the extent reached 305.
    setGrid(copy.get(), {area.xMin, area.yMin + rows * cellSize, cellSize, cellSize, columns, rows});
    const Ref<IUnknown> whole = mean ? meanOf(copy.get()) : copy;
    Ref<IDataset> saved;
    check(whole.query<ISaveAs>()->SaveAs(Bstr(file), workspace, Bstr(format), saved.out()));
    const auto dataset = saved.query<IRasterDataset2>();
    // The raster returned comes from the saved dataset, not from the clone. S_FALSE means that the
    // dataset was saved but can't supply a raster this way.
    return dataset ? check(dataset->CreateFullRaster(rectified.out())) : S_FALSE;
}

}  // namespace vexa
