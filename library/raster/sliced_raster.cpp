/*
 * Lets a user choose slices of a raster by a definition, list them, and read several at once into
 * blocks whose pixels hold one value per slice. The derived class supplies the position of each
 * part; the ranges of the definition pick from these, and parts at the same position are merged.
 * Work on a single slice is done by clones of the whole object, each given a definition of its
 * own, so the choice made here stays untouched. The clones used for reading are kept until
 * forgetBlocks is called.
 */
#include "raster/sliced_raster.h"

#include <vexa/persist.h>

#include "platform/com/activation.h"
#include "platform/com/give.h"
#include "platform/core/containers.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/nodata.h"

#include <algorithm>

namespace vexa {

constexpr int32_t mostInBlock = 0x7FFF;  // a pixel type can't have more elements

// Merging comes after choosing, so the result can be shorter than the list of chosen parts, and
// its indices don't fit slices().
std::optional<Slices> SlicedRaster::shownSlices() {
    const Slices all = slices();
    if (!hasDimensions(all)) return std::nullopt;
    return all.subset(all.slicesIn(ranges_)).distinct();
}
// These indices count the parts before equal positions are merged, so they fit slices() but not
// shownSlices().
std::optional<std::vector<size_t>> SlicedRaster::chosenSlices() {
    return definition_ ? std::optional(slices().slicesIn(ranges_)) : std::nullopt;
}

HRESULT SlicedRaster::get_MultidimensionalDefinition(IMultidimensionalDefinition** definition) {
    if (!definition) return E_POINTER;
    give(definition, definition_);
    return definition_ ? S_OK : S_FALSE;
}
HRESULT SlicedRaster::putref_MultidimensionalDefinition(IMultidimensionalDefinition* definition) {
    return guarded([&] {
        // Read before anything is changed: if the definition can't be turned into ranges, the
        // former choice still stands.
        std::vector<DimensionRange> ranges = rangesOf(definition);
        Ref<IMultidimensionalDefinition> newDefinition(definition);
        std::swap(definition_, newDefinition);
        std::swap(ranges_, ranges);
        try {
            // Called with the new choice in place, so that an override can ask chosenSlices or
            // shownSlices for it. After the swaps the local variables hold the former choice,
            // which the handler puts back.
            choiceChanged();
        } catch (...) {
            definition_ = newDefinition;
            ranges_ = ranges;
            throw;
        }
    });
}
HRESULT SlicedRaster::get_MultidimensionalInfo(IMultidimensionalInfo** info) {
    return guarded(info, [&] {
        std::optional<Slices> all = shownSlices();
        return all ? give(info, newMultidimensionalInfo(std::move(*all))) : S_FALSE;
    });
}
HRESULT SlicedRaster::get_Rasters(IEnumRaster** rasters) {
    return guarded(rasters, [&] {
        const auto made = create<IEnumRaster2>(classes::EnumRaster);
        const HRESULT ready = check(made->Init(this));
        // A success code other than S_OK is passed on, and no enumerator is given.
        return ready == S_OK ? give(rasters, made) : ready;
    });
}
HRESULT SlicedRaster::CreateRasters(IArray** rasters) {
    return guarded(rasters, [&] {
        int32_t count = 0;
        const Ref<IArray> slicedRasters = newArray();
        // Counts all slices, whatever the current choice is. get_Slice indexes the same merged
        // list, so each i below the count is valid there.
        count = static_cast<int32_t>(slices().distinct().size());
        for (int32_t i = 0; i < count; ++i) {
            Ref<IMultidimensionalDefinition> slice;
            Ref<IClone> copy;
            check(get_Slice(i, slice.out()));
            check(interfaceOfWhole<IClone>()->Clone(copy.out()));
            check(copy.query<IMultidimensionalRaster>()->putref_MultidimensionalDefinition(slice.get()));
            check(slicedRasters->Add(copy.get()));
        }
        return count > 0 ? give(rasters, slicedRasters) : S_FALSE;
    });
}
HRESULT SlicedRaster::get_RasterCount(int32_t* count) {
    return guarded([&] {
        // A definition that stands for one slice by its index, as get_Slice makes them, counts as
        // one raster. Otherwise the chosen slices count, or all parts where there are no
        // dimensions.
        if (sliceIndexOf(definition_.get()) >= 0) return give(count, 1);
        const std::optional<Slices> all = shownSlices();
        return give(count, static_cast<int32_t>(all ? all->size() : slices().size()));
    });
}
HRESULT SlicedRaster::get_Layout(int32_t* layout) {
    return guarded([&] {
        const bool has = shownSlices().has_value();
        const HRESULT given = give(layout, has ? 1 : 0);
        // Without dimensions the caller gets both the layout 0 and S_FALSE, but a failure to hand
        // over the value takes precedence.
        return given == S_OK && !has ? S_FALSE : given;
    });
}
HRESULT SlicedRaster::CreatePixelBlock(int32_t width, int32_t height, int32_t count, IPixelBlock** block) {
    return guarded(block, [&] {
        // A count below 1 asks for room for all chosen slices. With fewer than 2 the raster's
        // ordinary block will do.
        if (count < 1) {
            const std::optional<Slices> all = shownSlices();
            count = all ? static_cast<int32_t>(all->size()) : 1;
        }
        if (count < 2) return interfaceOfWhole<IRaster>()->CreatePixelBlock(newPnt(width, height).get(), block);
        if (count > mostInBlock) fail(E_INVALIDARG, "A block doesn't hold that many slices.");
        const auto raster = interfaceOfWhole<IRasterProps>();
        rstPixelType type = PT_U8;
        int32_t bands = 0;
        check(raster->get_PixelType(&type));
        check(raster.query<IRasterImpl>()->get_BandCount(&bands));
        // The number of elements has one place in the pixel type, which such a raster already uses
        // itself.
        if (elementCount(type) > 1) fail(E_NOTIMPL, "The pixels of this raster are lists of values already.");
        // The number of slices sits above the low byte of the type: 12 slices add 12 << 8 = 3072.
        // The limit of 0x7FFF keeps the sum within 23 bits.
        return give(block, newPixelBlock({bands, width, height, count << 8 | type}));
    });
}
HRESULT SlicedRaster::readSlices(IPnt* topLeft, IPixelBlock* block) {
    // putref_MultidimensionalDefinition doesn't empty this list itself, so a derived class has to
    // call forgetBlocks when the choice changes. Otherwise the clones of the former slices would
    // be read.
    if (inBlocks_.empty()) {
        const std::optional<Slices> shownList = shownSlices();
        if (!shownList) fail(E_INVALIDARG, "The raster has no dimensions along which it has slices.");
        for (size_t i = 0; i < shownList->size(); ++i) {
            Ref<IClone> copy;
            check(interfaceOfWhole<IClone>()->Clone(copy.out()));
            check(copy.query<IMultidimensionalRaster>()->putref_MultidimensionalDefinition(
                newDefinition(shownList->placeOf(i)).get()));
            inBlocks_.push_back(copy.query<IRaster>());
        }
    }
    const BlockShape shape = shapeOf(block);
    const std::vector<Plane> planes = planesOf(block);
    Variant noData;
    check(interfaceOfWhole<IRasterProps>()->get_NoDataValue(noData.out()));
    for (size_t i = 0; i < planes.size(); ++i) {
        // Slices may leave gaps, so the planes first get the band's no-data value with no pixel
        // marked as valid. 0 is used where there is no such value or the plane can't take it.
        planes[i].mask.clearAll();
        const auto missing = noDataOf(noData, static_cast<int32_t>(i));
        if (!missing || !fillPlane(planes[i], *missing)) fillPlane(planes[i], 0);
    }
    const auto count = static_cast<size_t>(elementCount(shape.type));
    // Holds one slice at a time and is reused for the next. Its type is that of a single element,
    // which lets the copy below use the same T on both sides.
    const Ref<IPixelBlock> own = newPixelBlock({shape.planes, shape.width, shape.height, elementType(shape.type)});
    // Slices beyond the block's elements are left out; elements beyond the last slice keep the
    // no-data value.
    for (size_t slice = 0; slice < std::min(count, inBlocks_.size()); ++slice) {
        check(inBlocks_[slice]->Read(topLeft, own.get()));
        const std::vector<Plane> read = planesOf(own.get());
        for (size_t i = 0; i < planes.size(); ++i)
            visitPlane(read[i], [&]<class T>(const PlaneView<T>& from) {
                const auto each = static_cast<size_t>(from.elements);
                T* const to = planes[i].as<T>().pixels;
                from.mask.forEachRun(true, 0, from.size(), [&](size_t first, size_t end) {
                    for (size_t at = first; at < end; ++at)
                        std::copy_n(from.pixels + at * each, each, to + (at * count + slice) * each);
                    // One slice with a value is enough to make the pixel valid. The elements of
                    // slices without one keep what was filled in above.
                    planes[i].mask.fill(first, end - first, true);
                });
            });
    }
    // The choice may match no slice at all; the block then holds nothing but the fill value.
    return inBlocks_.empty() ? S_FALSE : S_OK;
}
HRESULT SlicedRaster::get_IgnoreMultidimensionalRules(VARIANT_BOOL* ignore) { return give(ignore, ignoresRules_); }
HRESULT SlicedRaster::put_IgnoreMultidimensionalRules(VARIANT_BOOL ignore) {
    return ignoresRules_ = ignore != VARIANT_FALSE, S_OK;
}
HRESULT SlicedRaster::get_IsMultidimensional(VARIANT_BOOL* is) {
    return guarded([&] { return give(is, shownSlices().has_value()); });
}
HRESULT SlicedRaster::get_Variables(IStringArray** names) {
    return guarded(names, [&] {
        const std::optional<Slices> all = shownSlices();
        return all ? give(names, newStringArray(std::vector{all->variable})) : S_FALSE;
    });
}
HRESULT SlicedRaster::get_Slice(int32_t index, IMultidimensionalDefinition** slice) {
    return guarded(slice, [&] {
        const Slices all = slices().distinct();
        if (index < 0 || static_cast<size_t>(index) >= all.size()) return S_FALSE;
        // The index goes into the definition, which lets get_RasterCount recognize a single slice.
        return give(slice, newDefinition(all.placeOf(static_cast<size_t>(index)), index));
    });
}

}  // namespace vexa
