/*
 * Finds, appends and saves bands by way of the few methods that each derived class supplies, such
 * as get_Count, Item and Add. Lookup by name rests on get_BandIndex, and both ways of saving end
 * in the class's own SaveAsRasterDatasetEx.
 */
#include "raster/band_collection.h"

#include "platform/com/activation.h"
#include "platform/com/give.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/formats.h"

namespace vexa {

HRESULT BandCollection::get_BandIndex(BSTR name, int32_t* index) {
    if (!index) return E_POINTER;
    *index = -1;
    return guarded([&] {
        // Where no band has the name, "Band_3" is the third band of its dataset.
        const std::string requestedName = bstrToUtf8(name);
        // The first match by number is only remembered while the loop goes on, as a later band
        // that really has the name wins. Indexes count from 0, so 2 in the dataset matches
        // "Band_3".
        int32_t count = 0, numberedIndex = -1;
        check(get_Count(&count));
        for (int32_t i = 0; i < count; ++i) {
            Ref<IRasterBand> band;
            Bstr own;
            check(Item(i, band.out()));
            check(band->get_BandName(own.out()));
            if (own.str() == requestedName) return give(index, i);
            int32_t inDataset = -1;
            if (const auto known = band.query<IRasterBandImpl>()) check(known->get_BandIndex(&inDataset));
            if (numberedIndex < 0 && requestedName == numberedBand(inDataset + 1)) numberedIndex = i;
        }
        return numberedIndex < 0 ? S_FALSE : give(index, numberedIndex);
    });
}

HRESULT BandCollection::get_BandByName(BSTR name, IRasterBand** band) {
    if (!band) return E_POINTER;
    *band = nullptr;
    int32_t index = -1;
    const HRESULT result = get_BandIndex(name, &index);
    // S_FALSE counts as success, so an unknown name becomes E_FAIL here; otherwise the caller
    // would take the null band for a result.
    return result == S_OK ? Item(index, band) : result < 0 ? result : E_FAIL;
}

HRESULT BandCollection::get_Bands(IEnumRasterBand** bands) {
    return guarded(bands, [&] {
        const auto all = create<IRasterBands>(classes::RasterBands);
        check(all->Init(this));
        return give(bands, all.query<IEnumRasterBand>());
    });
}

HRESULT BandCollection::AppendBand(IRasterBand* band) {
    int32_t count = 0;
    const HRESULT result = get_Count(&count);
    // Positions count from 0, so the count is the place after the last band.
    return result < 0 ? result : Add(band, count);
}

HRESULT BandCollection::SaveAs(BSTR name, IWorkspace* workspace, BSTR format, IDataset** dataset) {
    if (!dataset) return E_POINTER;
    *dataset = nullptr;
    Ref<IRasterDataset> saved;
    const HRESULT result = SaveAsRasterDataset(name, workspace, format, nullptr, saved.out());
    if (succeeded(result)) give(dataset, saved.query<IDataset>());
    return result;
}

HRESULT BandCollection::CanSaveAs(BSTR format, VARIANT_BOOL* can) {
    return guarded([&] {
        const auto known = findFormat(bstrToUtf8(format));
        // An unknown format is answered with false, not with an error.
        return give(can, known && known->isWritable());
    });
}

}  // namespace vexa
