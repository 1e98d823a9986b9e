// The storage of a raster dataset: its definition, files, geotransform and pyramids.
#include "dataset/raster_dataset.h"
#include "pixel/resampling_method.h"
#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/core/path.h"
#include "platform/geometry/objects.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/turns.h"
#include "platform/raster_store/georeference/world_file.h"
#include "raster/value_table.h"

namespace vexa {

HRESULT RasterDataset::get_StorageDef(IRasterStorageDef** definition) {
    return guarded(definition, [&] {
        const auto info = file()->info();
        const BandInfo band = info->bands.empty() ? BandInfo() : info->bands[0];
        const auto storageDefinition = create<IRasterStorageDef>(classes::RasterStorageDef);
        check(storageDefinition->put_CompressionType(Bstr(info->compression)));
        check(storageDefinition->put_PyramidLevel(static_cast<int32_t>(band.pyramids.size())));
        check(storageDefinition->put_Tiled(band.blockWidth < info->columns ? VARIANT_TRUE : VARIANT_FALSE));
        check(storageDefinition->put_TileWidth(band.blockWidth));
        check(storageDefinition->put_TileHeight(band.blockHeight));
        const GridGeometry grid = info->grid();
        check(storageDefinition->put_Origin(
            newPoint({grid.left, grid.top}, newReference(info->gridReference()).get()).get()));
        return give(definition, storageDefinition);
    });
}

HRESULT RasterDataset::get_Files(IStringArray** paths) {
    if (!paths) return E_POINTER;
    return guarded([&] {
        file();
        return give(paths,
                    newStringArray(IsSubDataset(ownPath()) || isWholeName(ownPath()) ? std::vector{ownPath()}
                                                                                     : filesOfRaster(ownPath())));
    });
}

HRESULT RasterDataset::ReplaceBy(BSTR path) {
    return guarded([&] {
        const std::string copy = absolutePath(bstrToUtf8(path));
        const size_t bands = openFile(copy)->info()->bands.size();  // raises if the copy is no raster
        const auto old = file();
        const auto turn = old->turn();
        old->flush();
        replaceRasterFiles(ownPath(), copy);
        const bool same = bands == file()->info()->bands.size();
        openDataset_->exchange(openFile(ownPath()));  // bands that callers hold go on with the new file
        if (same) return;
        dropBands();
        makeBands();
    });
}

HRESULT RasterDataset::Finish() {
    return guarded([&] { file()->flush(); });
}

HRESULT RasterDataset::get_GeoTransform(SAFEARRAY** transform) {
    return guarded(transform, [&] {
        const auto info = file()->info();
        if (!info->transform) return S_FALSE;
        *transform = SafeArray::of(std::span<const double>(worldFileLines(*info->transform))).detach();
        return S_OK;
    });
}
HRESULT RasterDataset::put_GeoTransform(SAFEARRAY* transform) {
    return guarded([&] {
        if (!transform || transform->type != VT_R8 || elementCount(transform) != 6)
            fail(E_INVALIDARG, "The place of the cells isn't given by six numbers.");
        std::array<double, 6> lines;
        std::copy_n(static_cast<const double*>(transform->data), 6, lines.begin());
        file()->setTransform(fromWorldFile(lines));
    });
}

HRESULT RasterDataset::BuildPyramids(int32_t levels, rstResamplingTypes method, BSTR compression, int32_t quality) {
    return guarded([&] {
        file()->buildPyramids(resamplingMethod(method, ResampleBilinear).sampling, levels, bstrToUtf8(compression),
                              quality);
    });
}
HRESULT RasterDataset::DeletePyramids() {
    return guarded([&] {
        file()->flush();
        file()->dropPyramids();
    });
}

HRESULT RasterDataset::PutUniqueValues(int32_t band, IUnknown* values) {
    return guarded([&] { writeCounts(file(), band + 1, tableOf(countsIn(values))); });
}

}  // namespace vexa
