// The name object of a table. It identifies the table without opening it, and can be sent to other processes.
#include <vexa/dataset.h>

#include "platform/com/activation.h"
#include "platform/core/path.h"
#include "platform/core/persisted.h"
#include "platform/tables/objects.h"

#include <algorithm>

namespace vexa {
namespace {

// Setting and reading a name works on `state` and checks nothing against the disk. `Open` is what
// looks for the workspace and the table, so a name may stand for a table that doesn't exist.
class TableName final : public Object<TableName, IDatasetName, IName, PersistedInText<TableName>> {
public:
    static constexpr Guid clsid = classes::TableName;
    static constexpr auto className = "TableName";
    static constexpr Versions versions{1};
    // `newTableName` fills these members by position, so their order matters there: path, name,
    // category, type.
    struct State {
        std::string path, name, category = "Table";
        vexaDatasetType type = DatasetTable;
        // The test is compiled for saving alone, so reading a stored name isn't affected by it.
        void fields(auto& a) {
            // A stored name of a table in memory would lead nowhere. Commands with such names can't be stored, so
            // workers get the command object itself.
            if constexpr (std::is_same_v<decltype(a), StreamSaver&>)
                if (path == ":memory:") fail(E_FAIL, "The table " + name + " is in memory alone, and can't be stored.");
            a("PathName", path);
            a("Name", name);
            a("Category", category);
            a("DatasetType", type);
        }
    };
    State state;

    PROPERTY(BSTR, Name, state.name);
    HRESULT get_Type(vexaDatasetType* type) override { return give(type, state.type); }
    PROPERTY(BSTR, Category, state.category);
    HRESULT get_WorkspaceName(IWorkspaceName** name) override {
        return guarded([&] {
            const auto made = create<IWorkspaceName>(classes::WorkspaceName);
            check(made->put_PathName(Bstr(state.path)));
            return give(name, made);
        });
    }
    // Copies the path and keeps no reference: later changes to the given object don't reach this
    // name.
    HRESULT putref_WorkspaceName(IWorkspaceName* name) override {
        if (!name) return E_POINTER;
        return guarded([&] {
            Bstr path;
            check(name->get_PathName(path.out()));
            state.path = path.str();
        });
    }
    HRESULT get_SubsetNames(IEnumDatasetName** names) override { return give(names, Ref<IEnumDatasetName>()); }

    // The path of the workspace with the table's name appended.
    HRESULT get_NameString(BSTR* text) override { return give(text, state.path + "/" + state.name); }
    // Splits at the last slash of either kind: "data/town.gpkg/Places" gives the path
    // "data/town.gpkg" and the name "Places". Category and type stay as they were. A text without
    // a slash is refused before the state is touched.
    HRESULT put_NameString(BSTR text) override {
        return guarded([&] {
            const std::string whole = bstrToUtf8(text);
            const size_t end = whole.find_last_of("/\\");
            if (end == std::string::npos) fail(E_INVALIDARG, "The name says no workspace: " + whole + ".");
            state.path = whole.substr(0, end);
            state.name = whole.substr(end + 1);
        });
    }
    // The workspace is opened from its path first, then the table by its name within it; a failure
    // of either step is raised by `check` and ends the call.
    HRESULT Open(IUnknown** object) override {
        return guarded(object, [&] {
            if (state.path.empty()) fail(E_PENDING, "The name says no workspace.");
            Ref<IFeatureWorkspace> workspace;
            Ref<ITable> table;
            const auto factory = create<ITableWorkspaceFactory>(classes::TableWorkspaceFactory);
            check(factory->Open(Bstr(state.path), VARIANT_FALSE, workspace.out()));
            check(workspace->OpenTable(Bstr(state.name), table.out()));
            return give(object, table);
        });
    }
};
REGISTER_CLASS(TableName);

}  // namespace

// For a GeoPackage the path names no table, so the first one with shapes of the wanted kind is
// taken; `none` accepts shapes of whatever kind. With Notes (no shapes), Roads (lines) and Parcels
// (polygons), asking for polygons gives Parcels, and asking for `none` gives Roads. For other
// files, the folder serves as the workspace and the file name as the table.
Ref<ITable> openTable(const std::string& path, ShapeKind kind) {
    std::string tablePath = absolutePath(path);
    if (Database::isOne(path)) {
        const Database base = Database::ofThread(path, Database::read);
        const std::vector<std::string> names = base.tables();
        const auto found = std::ranges::find_if(names, [&](const std::string& name) {
            const ShapeKind own = base.table(name).schema().shape;
            return own != ShapeKind::none && (kind == ShapeKind::none || own == kind);
        });
        if (found == names.end())
            fail(E_INVALIDARG, path + " holds no " + (kind == ShapeKind::polygon ? "polygons." : "features."));
        tablePath += "/" + *found;
    }
    const Ref<TableName> name = make<TableName>();
    Ref<IUnknown> table;
    check(name->put_NameString(Bstr(tablePath)));
    check(name->Open(table.out()));
    return table.query<ITable>();
}

// The category follows from the type: types other than a feature class are called "Table".
Ref<IName> newTableName(const std::string& workspace, const std::string& name, vexaDatasetType type) {
    const Ref<TableName> made = make<TableName>();
    made->state = {workspace, name, type == DatasetFeatureClass ? "Feature Class" : "Table", type};
    return made;
}

// Asks the open table for its parts, and its workspace for the path. Each answer is checked, so a
// name that is filled in halfway isn't returned.
Ref<IName> newTableName(IDataset* table) {
    const Ref<TableName> tableName = make<TableName>();
    Ref<IWorkspace> workspace;
    Bstr name, path, category;
    check(table->get_Workspace(workspace.out())), check(workspace->get_PathName(path.out()));
    check(table->get_Name(name.out())), check(table->get_Category(category.out())),
        check(table->get_Type(&tableName->state.type));
    tableName->state.name = name.str();
    tableName->state.path = path.str();
    tableName->state.category = category.str();
    return tableName;
}

}  // namespace vexa
