/*
 * Opens the workspace that a dataset name points to and creates in it the table that takes a
 * function's rows. The fields are collected first, from the function or from the caller's choice,
 * and then completed with those that describe the image. Fields are only added while their name is
 * still free, so earlier sources win over later ones. Failures are thrown, and the table is
 * created last, so a failure before that leaves no table behind.
 */
#include "learning/classify/output_table.h"

#include <vexa/dataset.h>

#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/tables/objects.h"

namespace vexa {
namespace {

// FindField answers a negative place for a name that isn't there.
bool has(IFields* fields, const Bstr& name) {
    int32_t place = -1;
    check(fields->FindField(name, &place));
    return place >= 0;
}

// An existing field of this name stays as it is, even if its type differs from `type`.
void addNew(const Ref<IFieldsEdit>& fields, const char* name, vexaFieldType type) {
    if (has(fields.get(), Bstr(name))) return;
    const auto field = create<IFieldEdit>(classes::Field);
    check(field->put_Name(Bstr(name)));
    check(field->put_Type(type));
    check(fields->AddField(field.get()));
}

}  // namespace

Ref<ITable> createOutputTable(IDatasetName* name, const PreparedFunction& finder, IPropertySet* options) {
    Ref<IWorkspaceName> place;
    Ref<IFeatureWorkspace> workspace;
    Bstr path, tableName;
    check(name->get_WorkspaceName(place.out()));
    if (!place) fail(E_INVALIDARG, "The name says no workspace.");
    check(place->get_PathName(path.out()));
    check(name->get_Name(tableName.out()));
    check(create<ITableWorkspaceFactory>(classes::TableWorkspaceFactory)->Open(path, VARIANT_FALSE, workspace.out()));

    Ref<IFields> functionFields;
    check(finder.function->get_OutputFields(functionFields.out()));
    if (!functionFields) fail(E_INVALIDARG, "The function doesn't tell its fields.");
    const auto fields = create<IFieldsEdit>(classes::Fields);  // a copy, as the function keeps its own fields
    if (const auto wanted = property(options, "Fields").object<IFields>()) {
        // Without a workspace, names aren't shortened; the output's workspace does that itself.
        const auto checker = create<IFieldChecker>(classes::FieldChecker);
        Ref<IFields> corrected;
        check(checker->Validate(wanted.get(), nullptr, corrected.out()));
        // The checker may hand back no corrected fields; the wanted ones are then used as they
        // are.
        for (const auto& field : fieldsIn((corrected ? corrected : wanted).get())) check(fields->AddField(field.get()));
        // These two are carried over from the function even if the caller didn't choose them, but
        // only if the function has them.
        for (const char* always : {"ImageURI", "IShape"}) {
            int32_t at = -1;
            Ref<IField> field;
            check(functionFields->FindField(Bstr(always), &at));
            if (at < 0 || has(fields.get(), Bstr(always))) continue;
            check(functionFields->get_Field(at, field.out()));
            check(fields->AddField(field.get()));
        }
    } else {
        for (const auto& field : fieldsIn(functionFields.get())) check(fields->AddField(field.get()));
    }
    constexpr std::pair<const char*, vexaFieldType> ofImages[]{
        {"ImageID", FieldInteger}, {"Name", FieldString}, {"UriHash", FieldString}};
    // Without options all three are added; with options, a field that isn't mentioned counts as
    // false.
    for (const auto& [field, type] : ofImages)
        if (!options || property(options, field, false)) addNew(fields, field, type);
    if (finder.isTold("explainability_map")) addNew(fields, "ExpMap", FieldBlob);
    Ref<ITable> table;
    check(workspace->CreateTable(tableName, fields.get(), table.out()));
    return table;
}

}  // namespace vexa
