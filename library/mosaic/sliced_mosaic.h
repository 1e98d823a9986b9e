// The members of a mosaic as slices along dimensions, and as the items of a small catalog. Members with the same
// position in all dimensions are one slice and are mosaicked together.
#pragma once

#include <vexa/mosaic_raster.h>

#include "mosaic/member_attributes.h"
#include "raster/sliced_raster.h"

namespace vexa {

class SlicedMosaic : public SlicedRaster, public IImageCatalog {
public:
    OBJECT_PART(SlicedRaster, IImageCatalog);

    // IImageCatalog
    HRESULT get_Name(BSTR* name) override;
    HRESULT get_CatalogKind(int32_t* kind) override;
    HRESULT get_MosaicOperatorValue(VARIANT* value) override;
    HRESULT put_MosaicOperatorValue(VARIANT value) override;
    HRESULT get_CatalogExtent(IGeometry** extent) override;
    HRESULT BuildMultidimensionalInfo(BSTR variableKey, BSTR dimensions, IMultidimensionalInfo** info) override;
    HRESULT get_Fields(IFields** fields) override;
    HRESULT GetItemProperties(int32_t id, IPropertySet** properties) override;
    HRESULT get_SliceCount(int32_t* count) override;
    HRESULT get_ItemIDs(ILongArray** ids) override;
    HRESULT GetColumnValues(BSTR field, int32_t count, IVariantArray** values) override;
    HRESULT GetItemDataset(int32_t id, VARIANT* dataset) override;

protected:
    ~SlicedMosaic() = default;
    virtual size_t memberCount() = 0;
    virtual Ref<IRaster> member(size_t index) = 0;
    virtual IPropertySet* attributes() = 0;  // null: there are none
    virtual ITable* catalog() = 0;           // null: the members don't come from a table

    void forgetSlices() { built_.reset(); }  // to be called when members have changed
    void takeChoice(const SlicedMosaic& other) {
        SlicedRaster::takeChoice(other);
        built_ = other.built_;
    }

private:
    Slices slices() override;  // the position of each member
    bool hasDimensions(const Slices& slices) override { return slices.size() > 0 && !areNumbered(slices); }
    Ref<IRasterDataset> datasetOf(size_t member);

    std::optional<Slices> built_;  // slices along the dimensions that a caller has chosen
};

}  // namespace vexa
