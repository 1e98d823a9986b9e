// A raster whose parts are slices along dimensions such as time and depth: bands of a variable, or members of a mosaic.
// Parts with the same position in all dimensions are one slice.
#pragma once

#include <vexa/multidimensional.h>
#include <vexa/raster.h>

#include "platform/com/object.h"
#include "platform/raster_store/slices/slices.h"

#include <optional>
#include <vector>

namespace vexa {

class SlicedRaster : public IMultidimensionalRaster2 {
public:
    OBJECT_PART(IMultidimensionalRaster2);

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

protected:
    ~SlicedRaster() = default;
    virtual Slices slices() = 0;  // the position of each part
    virtual bool hasDimensions(const Slices& slices) { return slices.size() > 0; }
    virtual void choiceChanged() = 0;  // an exception leaves the choice as it was

    // The indices of the parts that the definition chooses; empty without a definition, when all show.
    std::optional<std::vector<size_t>> chosenSlices();
    std::optional<Slices> shownSlices();                    // the chosen slices; empty without dimensions
    void forgetBlocks() { inBlocks_.clear(); }              // to be called when the raster has changed
    HRESULT readSlices(IPnt* topLeft, IPixelBlock* block);  // into a block whose pixels hold a value of each slice
    void forgetChoice() { definition_ = nullptr, ranges_.clear(); }
    void takeChoice(const SlicedRaster& other) {
        definition_ = other.definition_;
        ranges_ = other.ranges_;
        ignoresRules_ = other.ignoresRules_;
    }
    template<class I> Ref<I> interfaceOfWhole() { return queryAs<I>(static_cast<IMultidimensionalRaster2*>(this)); }

private:
    Ref<IMultidimensionalDefinition> definition_;
    std::vector<DimensionRange> ranges_;  // the ranges of `definition_`
    std::vector<Ref<IRaster>> inBlocks_;  // the slices that show, for blocks that hold several
    bool ignoresRules_ = false;
};

}  // namespace vexa
