/*
 * Answers catalog questions about a mosaic's members from what the derived class supplies: the
 * members, their attributes and perhaps a table. Ids are the members' indexes plus 1.
 * BuildMultidimensionalInfo keeps the slices a caller has chosen in built_, and slices() prefers
 * them to those derived from all attributes, so that choice also decides what get_SliceCount
 * reports.
 */
#include "mosaic/sliced_mosaic.h"

#include <vexa/dataset.h>
#include <vexa/raster_dataset.h>
#include <vexa/table.h>

#include "platform/com/activation.h"
#include "platform/com/give.h"
#include "platform/core/containers.h"

#include <algorithm>

namespace vexa {

Slices SlicedMosaic::slices() {
    // Chosen slices hold one position per member, so they are used only while the counts agree. A
    // replaced member leaves the count as it was; forgetSlices is for that.
    const size_t members = memberCount();
    return built_ && built_->size() == members ? *built_ : slicesOf(attributes(), members);
}

// ---- IImageCatalog

HRESULT SlicedMosaic::get_Name(BSTR* name) {
    return guarded([&] {
        if (const auto dataset = queryAs<IDataset>(catalog())) return dataset->get_Name(name);
        return give(name, "Simple Collection (" + variableIn(attributes()) + ")");
    });
}
HRESULT SlicedMosaic::get_CatalogKind(int32_t* kind) { return give(kind, 1); }
HRESULT SlicedMosaic::get_MosaicOperatorValue(VARIANT* value) {
    return guarded(value, [&] {
        rstMosaicOperatorType type = MosaicFirst;
        Ref<IMosaicOperator> custom;
        // Both are read, as the type alone doesn't say which custom operator is set. The caller
        // gets the object for MosaicCustom and the number otherwise.
        check(interfaceOfWhole<IMosaicRaster>()->get_MosaicOperatorType(&type));
        check(interfaceOfWhole<IMosaicRaster>()->get_MosaicOperator(custom.out()));
        *value = (type == MosaicCustom ? Variant(custom) : Variant(type)).detach();
    });
}
HRESULT SlicedMosaic::put_MosaicOperatorValue(VARIANT value) {
    return guarded([&] {
        const Variant given(value);
        // A VT_I4 value is a built-in type; other values must hold an operator object. With
        // neither, S_FALSE is returned and the mosaic's operator stays.
        if (given.type() == VT_I4)
            return interfaceOfWhole<IMosaicRaster>()->put_MosaicOperatorType(given.as<int32_t>());
        const auto custom = given.object<IMosaicOperator>();
        return custom ? interfaceOfWhole<IMosaicRaster>()->putref_MosaicOperator(custom.get()) : S_FALSE;
    });
}
HRESULT SlicedMosaic::get_CatalogExtent(IGeometry** extent) {
    return guarded(extent, [&] {
        Ref<IEnvelope> own;
        check(interfaceOfWhole<IRasterProps>()->get_Extent(own.out()));
        return give(extent, own);
    });
}
HRESULT SlicedMosaic::BuildMultidimensionalInfo(BSTR variableKey, BSTR dimensions, IMultidimensionalInfo** info) {
    return guarded(info, [&] {
        if (!attributes()) fail(E_FAIL, "Nothing is known of the members but their pixels.");
        // If slicesAlong raises an error, the assignment doesn't happen and the previous choice
        // stays in force.
        built_ = slicesAlong(attributes(), memberCount(), bstrToUtf8(variableKey), bstrToUtf8(dimensions));
        choiceChanged();
        // Members that are merely numbered have no dimensions to describe, hence S_FALSE. The new
        // choice is kept in built_ all the same.
        return areNumbered(*built_) ? S_FALSE : give(info, newMultidimensionalInfo(built_->distinct()));
    });
}
HRESULT SlicedMosaic::get_Fields(IFields** fields) {
    if (!fields) return E_POINTER;
    *fields = nullptr;
    // The fields of a real table take precedence over those made up from attributes below.
    if (catalog()) return catalog()->get_Fields(fields);
    return guarded([&] {
        if (!attributes()) return;
        const auto newFields = create<IFieldsEdit>(classes::Fields);
        const auto add = [&](const std::string& name, vexaFieldType type, int32_t length = 0) {
            const auto field = create<IFieldEdit>(classes::Field);
            check(field->put_Name(Bstr(name)));
            check(field->put_Type(type));
            if (length > 0) check(field->put_Length(length));
            check(newFields->AddField(field.get()));
        };
        for (const MemberAttribute& one : attributesIn(attributes())) {
            // An attribute holds either texts for the members or one value; both can be text. What
            // isn't text becomes a field of doubles.
            const bool isText = one.texts() || one.value.type() == VT_BSTR;
            add(one.name, isText ? FieldString : FieldDouble, isText ? 256 : 0);
        }
        add("Raster", FieldRaster);
        give(fields, newFields);
    });
}
// Raises E_FAIL for a member that has no IRasterDataset, so callers needn't check for null.
Ref<IRasterDataset> SlicedMosaic::datasetOf(size_t index) {
    Ref<IRasterDataset> dataset;
    if (const auto raster = member(index).query<IRaster2>()) check(raster->get_RasterDataset(dataset.out()));
    if (!dataset) fail(E_FAIL, "The member belongs to no dataset.");
    return dataset;
}
HRESULT SlicedMosaic::GetItemProperties(int32_t id, IPropertySet** properties) {
    return guarded(properties, [&] {
        // For id 0 the unsigned subtraction wraps around, but id < 1 is tested before the index is
        // used.
        const auto index = static_cast<size_t>(id) - 1;
        if (id < 1 || index >= memberCount()) fail(E_INVALIDARG, "There is no such member.");
        const auto own = newPropertySet();
        for (const MemberAttribute& one : attributesIn(attributes())) setProperty(own.get(), one.name, one.of(index));
        setProperty(own.get(), "Raster", Variant(datasetOf(index)));
        give(properties, own);
    });
}
HRESULT SlicedMosaic::get_SliceCount(int32_t* count) {
    // Members at the same position count once, so this can be less than the number of ids.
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
        const auto attribute = std::ranges::find_if(all, [&](const auto& one) { return equalNoCase(one.name, name); });
        const bool isRaster = equalNoCase(name, "Raster");
        // From here on `attribute` may be the end only if the raster column is asked for, and the
        // loop doesn't touch it then.
        if (attribute == all.end() && !isRaster) fail(E_INVALIDARG, "There is no field " + name + ".");
        // A negative count becomes 0. Both 0 and a count above the number of members mean all
        // members; 3 of 5 gives the first three.
        const size_t members = memberCount(), given = static_cast<size_t>(std::max(count, 0));
        const auto found = create<IVariantArray>(classes::VariantArray);
        for (size_t i = 0; i < (given < 1 || given > members ? members : given); ++i)
            check(found->Add(isRaster ? Variant(datasetOf(i)) : attribute->of(i)));
        // Handed over only when complete, so an error at some member leaves the caller with null.
        give(values, found);
    });
}
HRESULT SlicedMosaic::GetItemDataset(int32_t id, VARIANT* dataset) {
    return guarded(dataset, [&] {
        if (id < 1 || static_cast<size_t>(id) > memberCount()) fail(E_INVALIDARG, "There is no such member.");
        *dataset = Variant(datasetOf(static_cast<size_t>(id) - 1)).detach();
    });
}

}  // namespace vexa
