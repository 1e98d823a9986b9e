// Base class of datasets that show the pixels of other datasets: a catalog, or an image in a catalog. Pyramids are
// built and deleted in the files that hold the pixels. Questions about grid and tiles go to the dataset inside.
#pragma once

#include <vexa/mosaic.h>

#include "platform/raster_store/inner_dataset.h"

namespace vexa {

struct DatasetOfImages : DatasetAround, IMemberDatasets, IRasterStorage {
    OBJECT_PART(DatasetAround, IMemberDatasets, IRasterStorage);

    HRESULT get_StorageDef(IRasterStorageDef** definition) override {
        return pass(&IRasterStorage::get_StorageDef, definition);
    }
    HRESULT ReplaceBy(BSTR) override { return E_NOTIMPL; }
    HRESULT Finish() override { return Save(); }
    HRESULT get_GeoTransform(SAFEARRAY** transform) override {
        return pass(&IRasterStorage::get_GeoTransform, transform);
    }
    HRESULT put_GeoTransform(SAFEARRAY*) override { return E_NOTIMPL; }
    HRESULT BuildPyramids(int32_t levels, rstResamplingTypes method, BSTR compression, int32_t quality) override {
        return forEachImage(
            [&](IRasterStorage& image) { return image.BuildPyramids(levels, method, compression, quality); });
    }
    HRESULT DeletePyramids() override {
        return forEachImage([](IRasterStorage& image) { return image.DeletePyramids(); });
    }
    HRESULT get_MaxLevel(int32_t* level) override { return pass(&IRasterStorage::get_MaxLevel, level); }
    HRESULT get_MinLevel(int32_t* level) override { return pass(&IRasterStorage::get_MinLevel, level); }
    HRESULT get_Levels(IUnknown** levels) override { return pass(&IRasterStorage::get_Levels, levels); }
    HRESULT PutUniqueValues(int32_t band, IUnknown* values) override {
        return pass(&IRasterStorage::PutUniqueValues, band, values);
    }

private:
    template<class Work> HRESULT forEachImage(Work&& work) {
        return guarded([&] {
            Ref<IEnumDataset> images;
            check(get_Members(images.out()));
            for (Ref<IDataset> image; check(images->Next(image.out())) == S_OK && image;)
                if (const auto storage = image.query<IRasterStorage>()) check(work(*storage));
        });
    }
};

}  // namespace vexa
