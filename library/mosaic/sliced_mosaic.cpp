#include "mosaic/sliced_mosaic.h"

#include <vexa/dataset.h>
#include <vexa/raster_dataset.h>
#include <vexa/table.h>

#include "platform/com/activation.h"
#include "platform/com/give.h"
#include "platform/core/containers.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/nodata.h"

#include <algorithm>

namespace vexa {

constexpr int32_t mostInBlock = 0x7FFF;  // as many as a pixel type can tell

Slices SlicedMosaic::slices() {
    const size_t members = memberCount();
    return built_ && built_->size() == members ? *built_ : slicesOf(attributes(), members);
}
std::optional<Slices> SlicedMosaic::shown() {
    const Slices all = slices();
    if (all.size() == 0 || areNumbered(all)) return std::nullopt;
    return all.only(all.chosen(ranges_)).distinct();
}
std::optional<std::vector<size_t>> SlicedMosaic::chosenMembers() {
    return definition_ ? std::optional(slices().chosen(ranges_)) : std::nullopt;
}

HRESULT SlicedMosaic::get_MultidimensionalDefinition(IMultidimensionalDefinition** definition) {
    if (!definition) return E_POINTER;
    give(definition, definition_);
    return definition_ ? S_OK : S_FALSE;
}
HRESULT SlicedMosaic::putref_MultidimensionalDefinition(IMultidimensionalDefinition* definition) {
    return guarded([&] {
        std::vector<DimensionRange> ranges = rangesOf(definition);
        definition_ = Ref(definition), ranges_ = std::move(ranges);
        choiceChanged();
    });
}
HRESULT SlicedMosaic::get_MultidimensionalInfo(IMultidimensionalInfo** info) {
    if (!info) return E_POINTER;
    *info = nullptr;
    return guarded([&] {
        std::optional<Slices> all = shown();
        return all ? give(info, newMultidimensionalInfo(std::move(*all))) : S_FALSE;
    });
}
HRESULT SlicedMosaic::get_Rasters(IEnumRaster** rasters) {
    if (!rasters) return E_POINTER;
    *rasters = nullptr;
    return guarded([&] {
        const auto made = create<IEnumRaster2>(classes::EnumRaster);
        const HRESULT ready = check(made->Init(this));
        return ready == S_OK ? give(rasters, made) : ready;
    });
}
HRESULT SlicedMosaic::CreateRasters(IArray** rasters) {
    if (!rasters) return E_POINTER;
    *rasters = nullptr;
    return guarded([&] {
        int32_t count = 0;
        const Ref<IArray> all = newArray();
        check(get_SliceCount(&count));
        for (int32_t i = 0; i < count; ++i) {
            Ref<IMultidimensionalDefinition> slice;
            Ref<IClone> copy;
            check(get_Slice(i, slice.out()));
            check(whole<IClone>()->Clone(copy.out()));
            check(copy.query<IMultidimensionalRaster>()->putref_MultidimensionalDefinition(slice.get()));
            check(all->Add(copy.get()));
        }
        return count > 0 ? give(rasters, all) : S_FALSE;
    });
}
HRESULT SlicedMosaic::get_RasterCount(int32_t* count) {
    return guarded([&] {
        if (sliceIndexOf(definition_.get()) >= 0) return give(count, 1);
        const std::optional<Slices> all = shown();
        return give(count, static_cast<int32_t>(all ? all->size() : memberCount()));
    });
}
HRESULT SlicedMosaic::get_Layout(int32_t* layout) {
    return guarded([&] {
        const bool has = shown().has_value();
        const HRESULT given = give(layout, has ? 1 : 0);
        return given == S_OK && !has ? S_FALSE : given;
    });
}
HRESULT SlicedMosaic::CreatePixelBlock(int32_t width, int32_t height, int32_t count, IPixelBlock** block) {
    if (!block) return E_POINTER;
    *block = nullptr;
    return guarded([&] {
        if (count < 1) {
            const std::optional<Slices> all = shown();
            count = all ? static_cast<int32_t>(all->size()) : 1;
        }
        if (count < 2) return whole<IRaster>()->CreatePixelBlock(newPnt(width, height).get(), block);
        if (count > mostInBlock) fail(E_INVALIDARG, "A block doesn't hold that many slices.");
        const auto raster = whole<IRasterProps>();
        rstPixelType type = PT_U8;
        int32_t bands = 0;
        check(raster->get_PixelType(&type));
        check(raster.query<IRasterImpl>()->get_BandCount(&bands));
        if (elementCount(type) > 1) fail(E_NOTIMPL, "The pixels of this mosaic are lists of values already.");
        return give(block, newPixelBlock({bands, width, height, count << 8 | type}));
    });
}
HRESULT SlicedMosaic::readSlices(IPnt* topLeft, IPixelBlock* block) {
    if (inBlocks_.empty()) {
        const std::optional<Slices> all = shown();
        if (!all) fail(E_INVALIDARG, "The mosaic has no dimensions along which it has slices.");
        for (size_t i = 0; i < all->size(); ++i) {
            Ref<IClone> copy;
            check(whole<IClone>()->Clone(copy.out()));
            check(copy.query<IMultidimensionalRaster>()->putref_MultidimensionalDefinition(
                newDefinition(all->placeOf(i)).get()));
            inBlocks_.push_back(copy.query<IRaster>());
        }
    }
    const BlockShape shape = shapeOf(block);
    const std::vector<Plane> planes = planesOf(block);
    Variant noData;
    check(whole<IRasterProps>()->get_NoDataValue(noData.out()));
    for (size_t i = 0; i < planes.size(); ++i) {
        planes[i].valid.clearAll();
        const auto missing = noDataOf(noData, static_cast<int32_t>(i));
        if (!missing || !fillPlane(planes[i], *missing)) fillPlane(planes[i], 0);
    }
    const auto count = static_cast<size_t>(elementCount(shape.type));
    const Ref<IPixelBlock> own = newPixelBlock({shape.planes, shape.width, shape.height, elementType(shape.type)});
    for (size_t slice = 0; slice < std::min(count, inBlocks_.size()); ++slice) {
        check(inBlocks_[slice]->Read(topLeft, own.get()));
        const std::vector<Plane> read = planesOf(own.get());
        for (size_t i = 0; i < planes.size(); ++i)
            visitPlane(read[i], [&]<class T>(const PlaneView<T>& from) {
                const auto each = static_cast<size_t>(from.elements);
                T* const to = planes[i].as<T>().pixels;
                from.valid.forEachRun(true, 0, from.size(), [&](size_t first, size_t end) {
                    for (size_t at = first; at < end; ++at)
                        std::copy_n(from.pixels + at * each, each, to + (at * count + slice) * each);
                    planes[i].valid.fill(first, end - first, true);
                });
            });
    }
    return inBlocks_.empty() ? S_FALSE : S_OK;
}
HRESULT SlicedMosaic::get_IgnoreMultidimensionalRules(VARIANT_BOOL* ignore) { return give(ignore, ignoresRules_); }
HRESULT SlicedMosaic::put_IgnoreMultidimensionalRules(VARIANT_BOOL ignore) {
    return ignoresRules_ = ignore != VARIANT_FALSE, S_OK;
}
HRESULT SlicedMosaic::get_IsMultidimensional(VARIANT_BOOL* is) {
    return guarded([&] { return give(is, shown().has_value()); });
}
HRESULT SlicedMosaic::get_Variables(IStringArray** names) {
    if (!names) return E_POINTER;
    *names = nullptr;
    return guarded([&] {
        const std::optional<Slices> all = shown();
        return all ? give(names, newStringArray(std::vector{all->variable})) : S_FALSE;
    });
}
HRESULT SlicedMosaic::get_Slice(int32_t index, IMultidimensionalDefinition** slice) {
    if (!slice) return E_POINTER;
    *slice = nullptr;
    return guarded([&] {
        const Slices all = slices().distinct();
        if (index < 0 || static_cast<size_t>(index) >= all.size()) return S_FALSE;
        return give(slice, newDefinition(all.placeOf(static_cast<size_t>(index)), index));
    });
}

// ---- as a catalog

HRESULT SlicedMosaic::get_Name(BSTR* name) {
    return guarded([&] {
        if (const auto dataset = queryAs<IDataset>(catalog())) return dataset->get_Name(name);
        return give(name, "Simple Collection (" + variableIn(attributes()) + ")");
    });
}
HRESULT SlicedMosaic::get_CatalogKind(int32_t* kind) { return give(kind, 1); }
HRESULT SlicedMosaic::get_MosaicOperatorValue(VARIANT* value) {
    if (!value) return E_POINTER;
    *value = {};
    return guarded([&] {
        rstMosaicOperatorType type = MosaicFirst;
        Ref<IMosaicOperator> custom;
        check(whole<IMosaicRaster>()->get_MosaicOperatorType(&type));
        check(whole<IMosaicRaster>()->get_MosaicOperator(custom.out()));
        *value = (type == MosaicCustom ? Variant(custom) : Variant(type)).detach();
    });
}
HRESULT SlicedMosaic::put_MosaicOperatorValue(VARIANT value) {
    return guarded([&] {
        const Variant given(value);
        if (given.type() == VT_I4) return whole<IMosaicRaster>()->put_MosaicOperatorType(given.as<int32_t>());
        const auto custom = given.object<IMosaicOperator>();
        return custom ? whole<IMosaicRaster>()->putref_MosaicOperator(custom.get()) : S_FALSE;
    });
}
HRESULT SlicedMosaic::get_CatalogExtent(IGeometry** extent) {
    if (!extent) return E_POINTER;
    *extent = nullptr;
    return guarded([&] {
        Ref<IEnvelope> own;
        check(whole<IRasterProps>()->get_Extent(own.out()));
        return give(extent, own);
    });
}
HRESULT SlicedMosaic::BuildMultidimensionalInfo(BSTR variableKey, BSTR dimensions, IMultidimensionalInfo** info) {
    if (!info) return E_POINTER;
    *info = nullptr;
    return guarded([&] {
        if (!attributes()) fail(E_FAIL, "Nothing is known of the members but their pixels.");
        built_ = slicesAlong(attributes(), memberCount(), bstrToUtf8(variableKey), bstrToUtf8(dimensions));
        choiceChanged();
        return areNumbered(*built_) ? S_FALSE : give(info, newMultidimensionalInfo(built_->distinct()));
    });
}
HRESULT SlicedMosaic::get_Fields(IFields** fields) {
    if (!fields) return E_POINTER;
    *fields = nullptr;
    if (catalog()) return catalog()->get_Fields(fields);
    return guarded([&] {
        if (!attributes()) return;
        const auto all = create<IFieldsEdit>(classes::Fields);
        const auto add = [&](const std::string& name, vexaFieldType type, int32_t length = 0) {
            const auto field = create<IFieldEdit>(classes::Field);
            check(field->put_Name(Bstr(name)));
            check(field->put_Type(type));
            if (length > 0) check(field->put_Length(length));
            check(all->AddField(field.get()));
        };
        for (const MemberAttribute& one : attributesIn(attributes())) {
            const bool isText = one.texts() || one.value.type() == VT_BSTR;
            add(one.name, isText ? FieldString : FieldDouble, isText ? 256 : 0);
        }
        add("Raster", FieldRaster);
        give(fields, all);
    });
}
Ref<IRasterDataset> SlicedMosaic::datasetOf(size_t index) {
    Ref<IRasterDataset> dataset;
    if (const auto raster = member(index).query<IRaster2>()) check(raster->get_RasterDataset(dataset.out()));
    if (!dataset) fail(E_FAIL, "The member belongs to no dataset.");
    return dataset;
}
HRESULT SlicedMosaic::GetItemProperties(int32_t id, IPropertySet** properties) {
    if (!properties) return E_POINTER;
    *properties = nullptr;
    return guarded([&] {
        const auto index = static_cast<size_t>(id) - 1;
        if (id < 1 || index >= memberCount()) fail(E_INVALIDARG, "There is no such member.");
        const auto own = newPropertySet();
        for (const MemberAttribute& one : attributesIn(attributes())) setProperty(own.get(), one.name, one.of(index));
        setProperty(own.get(), "Raster", Variant(datasetOf(index)));
        give(properties, own);
    });
}
HRESULT SlicedMosaic::get_SliceCount(int32_t* count) {
    return guarded([&] { return give(count, static_cast<int32_t>(slices().distinct().size())); });
}
HRESULT SlicedMosaic::get_ItemIDs(ILongArray** ids) {
    if (!ids) return E_POINTER;
    return guarded([&] {
        std::vector<int32_t> all(memberCount());
        for (size_t i = 0; i < all.size(); ++i) all[i] = static_cast<int32_t>(i + 1);
        return give(ids, newLongArray(all));
    });
}
HRESULT SlicedMosaic::GetColumnValues(BSTR field, int32_t count, IVariantArray** values) {
    if (!values) return E_POINTER;
    *values = nullptr;
    if (!field) return E_INVALIDARG;
    return guarded([&] {
        const std::string name = bstrToUtf8(field);
        const std::vector<MemberAttribute> all = attributesIn(attributes());
        const auto own = std::ranges::find_if(all, [&](const auto& one) { return equalNoCase(one.name, name); });
        const bool isRaster = equalNoCase(name, "Raster");
        if (own == all.end() && !isRaster) fail(E_INVALIDARG, "There is no field " + name + ".");
        const size_t members = memberCount(), given = static_cast<size_t>(std::max(count, 0));
        const auto found = create<IVariantArray>(classes::VariantArray);
        for (size_t i = 0; i < (given < 1 || given > members ? members : given); ++i)
            check(found->Add(isRaster ? Variant(datasetOf(i)) : own->of(i)));
        give(values, found);
    });
}
HRESULT SlicedMosaic::GetItemDataset(int32_t id, VARIANT* dataset) {
    if (!dataset) return E_POINTER;
    *dataset = {};
    return guarded([&] {
        if (id < 1 || static_cast<size_t>(id) > memberCount()) fail(E_INVALIDARG, "There is no such member.");
        *dataset = Variant(datasetOf(static_cast<size_t>(id) - 1)).detach();
    });
}

}  // namespace vexa
