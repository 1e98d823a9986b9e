#include <vexa/raster.h>

#include "platform/core/containers.h"
#include "platform/core/pack.h"
#include "platform/core/record.h"
#include "platform/geometry/objects.h"
#include "platform/tables/objects.h"
#include "platform/tables/together.h"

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
    int32_t count = 0;
    check(fields->get_FieldCount(&count));
    for (int32_t i = 0; i < count; ++i) {
        Ref<IField> field;
        vexaFieldType type = FieldString;
        check(fields->get_Field(i, field.out())), check(field->get_Type(&type));
        if (type == FieldGeometry) return i;
    }
    return -1;
}

}  // namespace

void CopyRows(ICursor* rows, IPropertySet* attributes, ITable* table) {
    if (!rows || !table) fail(E_POINTER);
    Ref<IFields> fields;
    check(table->get_Fields(fields.out()));
    int32_t count = 0;
    check(fields->get_FieldCount(&count));
    struct Way {
        int32_t from, to;
        Variant attribute;
    };
    std::vector<Way> ways;
    for (int32_t i = 0; i < count; ++i) {
        Ref<IField> field;
        Bstr name;
        vexaFieldType type = FieldString;
        check(fields->get_Field(i, field.out())), check(field->get_Name(name.out())), check(field->get_Type(&type));
        Way way{-1, i, asValue(property(attributes, name.str()), type)};
        if (type == FieldOID) continue;
        if (type == FieldGeometry) way.from = placeOfShape(rows);
        else check(rows->FindField(name, &way.from));
        if (way.from >= 0 || !way.attribute.empty()) ways.push_back(std::move(way));
    }
    const ImageSpace space(attributes);
    Together all(table);
    Ref<ICursor> target;
    check(table->Insert(target.out()));
    for (Ref<IRow> row, copy; check(rows->NextRow(row.out())) == S_OK; row = nullptr) {
        check(table->CreateRowBuffer(copy.out()));
        for (const Way& way : ways) {
            Variant value;
            if (way.from >= 0) check(row->get_Value(way.from, value.out()));
            check(copy->put_Value(way.to, value.empty() ? way.attribute : space.onMap(value)));
        }
        check(target->InsertRow(copy.get(), nullptr));
    }
    all.commit();
    check(target->Flush());
}

}  // namespace vexa
