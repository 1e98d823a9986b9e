#include <vexa/dataset.h>

#include "platform/core/containers.h"
#include "platform/tables/objects.h"

namespace vexa {
namespace {

// All rows or none, where the workspace can do that.
class Together {
public:
    explicit Together(ITable* table) {
        const auto dataset = queryAs<IDataset>(table);
        Ref<IWorkspace> workspace;
        if (dataset && succeeded(dataset->get_Workspace(workspace.out())))
            workspace_ = workspace.query<IFeatureWorkspace>();
        if (workspace_ && failed(workspace_->StartTransaction())) workspace_ = nullptr;
    }
    ~Together() {
        if (workspace_) workspace_->AbortTransaction();
    }
    Together(const Together&) = delete;
    void commit() {
        if (const auto workspace = std::exchange(workspace_, {})) check(workspace->CommitTransaction());
    }

private:
    Ref<IFeatureWorkspace> workspace_;
};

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
        Way way{-1, i, property(attributes, name.str())};
        if (type == FieldOID) continue;
        check(rows->FindField(name, &way.from));
        if (way.from >= 0 || !way.attribute.empty()) ways.push_back(std::move(way));
    }
    Together all(table);
    Ref<ICursor> target;
    check(table->Insert(target.out()));
    for (Ref<IRow> row, copy; check(rows->NextRow(row.out())) == S_OK; row = nullptr) {
        check(table->CreateRowBuffer(copy.out()));
        for (const Way& way : ways) {
            Variant value;
            if (way.from >= 0) check(row->get_Value(way.from, value.out()));
            check(copy->put_Value(way.to, value.empty() ? way.attribute : value));
        }
        check(target->InsertRow(copy.get(), nullptr));
    }
    all.commit();
    check(target->Flush());
}

}  // namespace vexa
