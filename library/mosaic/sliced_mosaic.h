// The members of a mosaic as slices along dimensions, and as the items of a small catalog. Members that lie at the same place
// are one slice, and are mosaicked together.
#pragma once

#include <vexa/mosaic_raster.h>
#include <vexa/multidimensional.h>

#include "mosaic/member_attributes.h"
#include "platform/com/object.h"

namespace vexa {

class SlicedMosaic : public IMultidimensionalRaster2, public IImageCatalog {
public:
    OBJECT_PART(IMultidimensionalRaster2, IImageCatalog);

    // IMultidimensionalRaster2
    HRESULT get_MultidimensionalDefinition(IMultidimensionalDefinition** definition) override;
    HRESULT putref_MultidimensionalDefinition(IMultidimensionalDefinition* definition) override;
    HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** info) override;
    HRESULT get_Rasters(IEnumRaster** rasters) override;
    HRESULT CreateRasters(IArray** rasters) override;
    HRESULT get_RasterCount(int32_t* count) override;  // also of IRasterCollection
    HRESULT get_Layout(int32_t* layout) override;
    HRESULT CreatePixelBlock(int32_t width, int32_t height, int32_t count, IPixelBlock** block) override;
    HRESULT get_IgnoreMultidimensionalRules(VARIANT_BOOL* ignore) override;
    HRESULT put_IgnoreMultidimensionalRules(VARIANT_BOOL ignore) override;
    HRESULT get_IsMultidimensional(VARIANT_BOOL* is) override;
    HRESULT get_Variables(IStringArray** names) override;
    HRESULT get_Slice(int32_t index, IMultidimensionalDefinition** slice) override;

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
    virtual ITable* catalog() = 0;           // null: the members come from elsewhere
    virtual void choiceChanged() = 0;

    // Those that the definition chooses; none without one: all show.
    std::optional<std::vector<size_t>> chosenMembers();
    void forgetSlices() { built_.reset(); }     // of members that are gone
    void forgetBlocks() { inBlocks_.clear(); }  // the mosaic has changed
    HRESULT readSlices(IPnt* topLeft, IPixelBlock* block);
    void takeChoice(const SlicedMosaic& other) {
        definition_ = other.definition_, ranges_ = other.ranges_, built_ = other.built_;
        ignoresRules_ = other.ignoresRules_;
    }

private:
    Slices slices();                // a place for each member
    std::optional<Slices> shown();  // of the slices that the definition leaves; none without dimensions
    Ref<IRasterDataset> datasetOf(size_t member);
    template<class I> Ref<I> whole() { return queryAs<I>(static_cast<IMultidimensionalRaster2*>(this)); }

    Ref<IMultidimensionalDefinition> definition_;
    std::vector<DimensionRange> ranges_;  // of the definition
    std::vector<Ref<IRaster>> inBlocks_;  // the slices that show, for blocks that hold several
    std::optional<Slices> built_;         // along the dimensions that somebody asked for
    bool ignoresRules_ = false;
};

}  // namespace vexa
