#include <vexa/raster.h>

#include "platform/core/containers.h"
#include "platform/core/pack.h"
#include "platform/core/record.h"
#include "platform/tables/objects.h"
#include "platform/tables/together.h"

#include <algorithm>

namespace vexa {
namespace {

// Objects that can be stored are packed for blob fields.
Variant asValue(const Variant& attribute, vexaFieldType type) {
    const auto stored = type == FieldBlob ? attribute.object<IPersistStream>() : nullptr;
    return stored && !attribute.object<IBlobStream>() ? PackObject(stored.get()) : attribute;
}

// Projects shapes to the map that were found in an image's own space, as described by the attribute "RasterInfo". The
// cursor's fields can't express this space.
struct ImageSpace {
    explicit ImageSpace(IPropertySet* attributes) {
        Ref<ISpatialReference> reference;
        if (const auto image = property(attributes, "RasterInfo").object<IRasterInfo>())
            check(image->get_SpatialReference(reference.out()));
        space = reference.query<ILocalCoordinateSystem>();
        if (space) check(space->get_MapSpatialReference(map.out()));
    }
    Variant onMap(const Variant& value) const {
        const auto shape = space ? value.object<IGeometry>() : nullptr;
        if (!shape) return value;
        const Ref<IGeometry> moved = copyOf(shape);
        check(moved->putref_SpatialReference(space.get()));
        check(moved->Project(map.get()));
        return Variant(moved);
    }
    Ref<ILocalCoordinateSystem> space;
    Ref<ISpatialReference> map;
};

// The index of the shape field, which may have any name; -1 without one. No table has more than one.
int32_t placeOfShape(ICursor* rows) {
    Ref<IFields> fields;
    check(rows->get_Fields(fields.out()));
    const std::vector<Ref<IField>> all = fieldsIn(fields.get());
    const auto shape = std::ranges::find(all, FieldGeometry, typeOf);
    return shape == all.end() ? -1 : static_cast<int32_t>(shape - all.begin());
}

}  // namespace

void CopyRows(ICursor* rows, IPropertySet* attributes, ITable* table) {
    if (!rows || !table) fail(E_POINTER);
    Ref<IFields> fields;
    check(table->get_Fields(fields.out()));
    struct Copied {
        int32_t sourceField = -1, targetField = 0;  // indices of the field in the rows and in the table
        Variant attribute;
    };
    std::vector<Copied> copiedFields;
    for (int32_t to = 0; const Ref<IField>& field : fieldsIn(fields.get())) {
        const vexaFieldType type = typeOf(field);
        const std::string name = nameOf(field);
        Copied one{.targetField = to++, .attribute = asValue(property(attributes, name), type)};
        if (type == FieldOID) continue;
        if (type == FieldGeometry) one.sourceField = placeOfShape(rows);
        else check(rows->FindField(Bstr(name), &one.sourceField));
        if (one.sourceField >= 0 || !one.attribute.empty()) copiedFields.push_back(std::move(one));
    }
    const ImageSpace space(attributes);
    Together transaction(table);
    Ref<ICursor> target;
    check(table->Insert(target.out()));
    for (Ref<IRow> row, copy; check(rows->NextRow(row.out())) == S_OK; row = nullptr) {
        check(table->CreateRowBuffer(copy.out()));
        for (const Copied& field : copiedFields) {
            Variant value;
            if (field.sourceField >= 0) check(row->get_Value(field.sourceField, value.out()));
            check(copy->put_Value(field.targetField, value.empty() ? field.attribute : space.onMap(value)));
        }
        check(target->InsertRow(copy.get(), nullptr));
    }
    transaction.commit();
    check(target->Flush());
}

}  // namespace vexa
