// The field objects that describe columns to hosts.
#include "platform/core/persisted.h"
#include "platform/geometry/objects.h"
#include "platform/tables/objects.h"

#include <algorithm>

namespace vexa {
namespace {

constexpr std::pair<vexaGeometryType, ShapeKind> shapeKinds[] = {{GeometryPoint, ShapeKind::point},
                                                                 {GeometryMultipoint, ShapeKind::multipoint},
                                                                 {GeometryPolyline, ShapeKind::line},
                                                                 {GeometryPolygon, ShapeKind::polygon}};

class GeometryDef final : public Object<GeometryDef, IGeometryDef, PersistedInText<GeometryDef>> {
public:
    static constexpr Guid clsid = classes::GeometryDef;
    static constexpr auto className = "GeometryDef";
    static constexpr Versions versions{1};
    struct State {
        vexaGeometryType geometry = GeometryPolygon;
        bool hasZ = false;
        Ref<ISpatialReference> reference;
        void fields(auto& a) {
            a("GeometryType", geometry);
            a("HasZ", hasZ);
            a("SpatialReference", reference, {.shared = true});
        }
    };
    State state;

    HRESULT get_GeometryType(vexaGeometryType* type) override {
        return type ? (*type = state.geometry, S_OK) : E_POINTER;
    }
    HRESULT put_GeometryType(vexaGeometryType type) override { return state.geometry = type, S_OK; }
    PROPERTY(VARIANT_BOOL, HasZ, state.hasZ);
    PROPERTY_OBJECT(ISpatialReference, SpatialReference, state.reference);
};
REGISTER_CLASS(GeometryDef);

class RasterFieldDef final : public Object<RasterFieldDef, IRasterFieldDef> {
public:
    HRESULT get_IsStoredWithRow(VARIANT_BOOL* stored) override { return give(stored, true); }
};

class FieldObject final : public Object<FieldObject, IFieldEdit, PersistedInText<FieldObject>> {
public:
    static constexpr Guid clsid = classes::Field;
    static constexpr auto className = "Field";
    static constexpr Versions versions{2};
    struct State {
        std::string name, alias;
        vexaFieldType type = FieldString;
        int32_t length = 0;
        bool nullable = true;
        Ref<IGeometryDef> definition;
        Variant defaultValue;
        void fields(auto& a) {
            a("Name", name);
            a("AliasName", alias);
            a("FieldType", type);
            a("Length", length);
            a("IsNullable", nullable);
            a("GeometryDef", definition);
            a("DefaultValue", defaultValue, {.since = 2});
        }
    };
    State state;

    PROPERTY(BSTR, Name, state.name);
    HRESULT get_AliasName(BSTR* name) override { return give(name, state.alias.empty() ? state.name : state.alias); }
    HRESULT put_AliasName(BSTR name) override { return keep(state.alias, name); }
    HRESULT get_Type(vexaFieldType* type) override { return type ? (*type = state.type, S_OK) : E_POINTER; }
    HRESULT put_Type(vexaFieldType type) override { return state.type = type, S_OK; }
    HRESULT get_Length(int32_t* length) override { return give(length, state.length); }
    HRESULT put_Length(int32_t length) override { return length < 0 ? E_INVALIDARG : (state.length = length, S_OK); }
    PROPERTY(VARIANT_BOOL, IsNullable, state.nullable);
    PROPERTY_OBJECT(IGeometryDef, GeometryDef, state.definition);
    HRESULT get_DefaultValue(VARIANT* value) override {
        if (!value) return E_POINTER;
        return guarded([&] { *value = Variant(state.defaultValue).detach(); });
    }
    HRESULT put_DefaultValue(VARIANT value) override {
        return guarded([&] { state.defaultValue = Variant(value); });
    }
    HRESULT get_RasterDef(IRasterFieldDef** definition) override {
        return guarded([&] {
            return give(definition, state.type == FieldRaster ? make<RasterFieldDef>() : Ref<RasterFieldDef>());
        });
    }
};
REGISTER_CLASS(FieldObject);

class Fields final : public Object<Fields, IFieldsEdit, PersistedInText<Fields>> {
public:
    static constexpr Guid clsid = classes::Fields;
    static constexpr auto className = "Fields";
    static constexpr Versions versions{1};
    struct State {
        std::vector<Ref<IField>> items;
        void fields(auto& a) {
            a("Fields", items);
            if (std::find(items.begin(), items.end(), nullptr) != items.end())
                fail(E_FAIL, "A stored list of fields is damaged.");
        }
    };
    State state;

    HRESULT get_FieldCount(int32_t* count) override { return give(count, state.items.size()); }
    HRESULT get_Field(int32_t index, IField** field) override {
        if (index < 0 || static_cast<size_t>(index) >= state.items.size()) return E_INVALIDARG;
        return give(field, state.items[static_cast<size_t>(index)]);
    }
    HRESULT FindField(BSTR name, int32_t* index) override { return find(name, &IField::get_Name, index); }
    HRESULT FindFieldByAliasName(BSTR name, int32_t* index) override {
        return find(name, &IField::get_AliasName, index);
    }
    HRESULT AddField(IField* field) override {
        if (!field) return E_POINTER;
        return guarded([&] { state.items.emplace_back(field); });
    }

private:
    HRESULT find(BSTR name, HRESULT (IField::*get)(BSTR*), int32_t* index) {
        return guarded([&] {
            const std::string wanted = bstrToUtf8(name);
            const auto found = std::find_if(state.items.begin(), state.items.end(), [&](const Ref<IField>& field) {
                Bstr own;
                check((field.get()->*get)(own.out()));
                return equalNoCase(own.str(), wanted);
            });
            return give(index, found == state.items.end() ? -1 : static_cast<int32_t>(found - state.items.begin()));
        });
    }
};
REGISTER_CLASS(Fields);

}  // namespace

Ref<IFields> newFields(const TableSchema& schema) {
    const Ref<Fields> fields = make<Fields>();
    const auto add = [&](FieldObject::State state) {
        const Ref<FieldObject> field = make<FieldObject>();
        field->state = std::move(state);
        fields->state.items.push_back(field);
    };
    add({.name = schema.idName, .type = FieldOID, .nullable = false});
    if (schema.shape != ShapeKind::none) {
        const Ref<GeometryDef> definition = make<GeometryDef>();
        const auto* type = std::find_if(std::begin(shapeKinds), std::end(shapeKinds),
                                        [&](const auto& k) { return k.second == schema.shape; });
        definition->state = {type->first, schema.hasZ, newReference(schema.reference)};
        add({.name = schema.shapeName, .type = FieldGeometry, .definition = definition});
    }
    for (const Field& field : schema.fields)
        add({.name = field.name,
             .alias = field.alias,
             .type = static_cast<vexaFieldType>(field.type),
             .length = field.length,
             .nullable = field.nullable,
             .defaultValue = variantOf(field.defaultValue, field.type)});
    return fields;
}

int32_t fieldIndex(const TableSchema& schema, std::string_view name) {
    const bool hasShape = schema.shape != ShapeKind::none;
    if (equalNoCase(name, schema.idName)) return 0;
    if (hasShape && equalNoCase(name, schema.shapeName)) return 1;
    const int32_t place = schema.find(name);
    return place < 0 ? -1 : place + 1 + hasShape;
}

std::vector<Ref<IField>> fieldsIn(IFields* fields) {
    int32_t count = 0;
    check(fields->get_FieldCount(&count));
    std::vector<Ref<IField>> all(static_cast<size_t>(count));
    for (int32_t i = 0; i < count; ++i) check(fields->get_Field(i, all[static_cast<size_t>(i)].out()));
    return all;
}
std::string nameOf(const Ref<IField>& field) {
    Bstr name;
    check(field->get_Name(name.out()));
    return name.str();
}
vexaFieldType typeOf(const Ref<IField>& field) {
    vexaFieldType type = FieldString;
    check(field->get_Type(&type));
    return type;
}

TableSchema schemaOf(IFields* fields) {
    if (!fields) fail(E_POINTER, "The fields of the table are missing.");
    TableSchema schema;
    for (const Ref<IField>& field : fieldsIn(fields)) {
        const std::string name = nameOf(field);
        const vexaFieldType type = typeOf(field);
        Bstr alias;
        Variant defaultValue;
        int32_t length = 0;
        VARIANT_BOOL nullable = VARIANT_TRUE;
        check(field->get_Length(&length));
        check(field->get_IsNullable(&nullable));
        check(field->get_AliasName(alias.out()));
        check(field->get_DefaultValue(defaultValue.out()));
        if (type == FieldOID) {
            schema.idName = name;
        } else if (type == FieldGeometry) {
            Ref<IGeometryDef> definition;
            check(field->get_GeometryDef(definition.out()));
            if (!definition) fail(E_INVALIDARG, "The field " + name + " doesn't say what shapes it holds.");
            vexaGeometryType geometry = GeometryNull;
            VARIANT_BOOL hasZ = VARIANT_FALSE;
            Ref<ISpatialReference> reference;
            check(definition->get_GeometryType(&geometry)), check(definition->get_HasZ(&hasZ)),
                check(definition->get_SpatialReference(reference.out()));
            for (const auto& [known, kind] : shapeKinds)
                if (known == geometry) schema.shape = kind;
            if (schema.shape == ShapeKind::none) fail(E_INVALIDARG, "A table can't hold shapes of this kind.");
            schema.shapeName = name;
            schema.hasZ = hasZ != 0;
            schema.reference = systemOf(reference.get());
        } else {
            schema.fields.push_back({.name = name,
                                     .type = static_cast<FieldType>(type),
                                     .length = length,
                                     .nullable = nullable != 0,
                                     .alias = alias.str() == name ? "" : alias.str(),
                                     .defaultValue = valueOf(defaultValue)});
        }
    }
    return schema;
}

}  // namespace vexa
