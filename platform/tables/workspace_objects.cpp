// Workspace objects for tables in a GeoPackage, in a folder of shapefiles and dBASE files, and in memory.
#include <vexa/dataset.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/core/containers.h"
#include "platform/core/enumerator.h"
#include "platform/core/file.h"
#include "platform/core/trace.h"
#include "platform/tables/dbf.h"
#include "platform/tables/objects.h"
#include "platform/tables/shapefile.h"

#include <algorithm>
#include <filesystem>

namespace vexa {
namespace {

// The common base of database and folder workspaces, which differ in how tables are listed, opened, created and
// deleted.
class BasicWorkspace : public IFeatureWorkspace, public IWorkspace {
public:
    OBJECT_PART(IFeatureWorkspace, IWorkspace);

    HRESULT OpenTable(BSTR name, ITable** table) override {
        return guarded(table, [&] { return give(table, newTable(open(bstrToUtf8(name)), self())); });
    }
    // The subclass returns the new table already open, so the caller gets the same kind of object
    // as from OpenTable.
    HRESULT CreateTable(BSTR name, IFields* fields, ITable** table) override {
        return guarded(table, [&] { return give(table, newTable(make(bstrToUtf8(name), schemaOf(fields)), self())); });
    }
    HRESULT DeleteTable(BSTR name) override {
        return guarded([&] { drop(bstrToUtf8(name)); });
    }

    HRESULT get_ConnectionProperties(IPropertySet** properties) override {
        return guarded([&] {
            const Ref<IPropertySet> made = newPropertySet();
            // Open of the factories below reads the path from the property of this name.
            setProperty(made.get(), "DATABASE", path());
            return give(properties, made);
        });
    }
    HRESULT get_WorkspaceFactory(IWorkspaceFactory** factory) override {
        return guarded([&] {
            // A database in memory has no file that could be opened again. TableWorkspaceFactory
            // is the one that makes such a workspace, from an empty path.
            return give(factory, create<IWorkspaceFactory>(IsFolder()             ? classes::ShapefileWorkspaceFactory
                                                           : path() == ":memory:" ? classes::TableWorkspaceFactory
                                                                                  : classes::PackageWorkspaceFactory));
        });
    }
    // Opens each table that names() lists, even if a single type is asked for, because the type is
    // known only from the opened dataset.
    HRESULT get_Datasets(vexaDatasetType type, IEnumDataset** datasets) override {
        return guarded([&] {
            return give(datasets, enumerate<IEnumDataset>(datasetsOf<IDataset>(type, [&](const std::string& name) {
                            return newTable(open(name), self()).query<IDataset>();
                        })));
        });
    }
    HRESULT get_DatasetNames(vexaDatasetType type, IEnumDatasetName** names) override {
        return guarded([&] {
            return give(names, enumerate<IEnumDatasetName>(datasetsOf<IDatasetName>(type, [&](const std::string& name) {
                            return nameOf(name).template query<IDatasetName>();
                        })));
        });
    }
    HRESULT get_PathName(BSTR* out) override { return give(out, path()); }
    HRESULT get_Type(int32_t* type) override { return give(type, IsFolder() ? 0 : 1); }
    HRESULT IsDirectory(VARIANT_BOOL* is) override { return give(is, IsFolder()); }
    HRESULT Exists(VARIANT_BOOL* exists) override { return give(exists, true); }
    HRESULT ExecuteSQL(BSTR) override { return E_NOTIMPL; }

protected:
    virtual Ref<IFeatureWorkspace> self() { return Ref<IFeatureWorkspace>(this); }
    virtual std::string path() const = 0;
    virtual bool IsFolder() const = 0;
    virtual std::vector<std::string> names() const = 0;
    virtual Table open(const std::string& name) = 0;
    // Opens the table just to get its name object. FolderWorkspace overrides this to avoid that
    // cost.
    virtual Ref<IName> nameOf(const std::string& name) {
        return newTableName(newTable(open(name), self()).query<IDataset>().get());
    }
    virtual Table make(const std::string& name, const TableSchema& schema) = 0;
    virtual void drop(const std::string& name) = 0;

private:
    // `get` turns a table's name into a dataset or a dataset name. A Failure that it throws leaves
    // out this one table, whereas a failing get_Type ends the whole listing. The result keeps the
    // order of names().
    template<class What, class Get> std::vector<Ref<What>> datasetsOf(vexaDatasetType type, const Get& get) {
        std::vector<Ref<What>> datasets;
        for (const std::string& name : names()) {
            Ref<What> dataset;
            try {
                dataset = get(name);
            } catch (const Failure& failure) {
                if (traces(1)) writeTrace("tables.workspace", failure.text());
                continue;  // a damaged table doesn't hide the others
            }
            vexaDatasetType own = 0;
            check(dataset->get_Type(&own));
            if (type == DatasetAny || type == own) datasets.push_back(std::move(dataset));
        }
        return datasets;
    }
};

// Transactions form a stack here: after two calls of StartTransaction, the first commit or abort
// ends the inner one, and the next ends the outer one.
class DatabaseWorkspace final : public Object<DatabaseWorkspace, BasicWorkspace> {
public:
    explicit DatabaseWorkspace(const Database& base) : base_(base) {}
    HRESULT StartTransaction() override {
        return guarded([&] { openTransactions_.push_back(std::make_unique<Transaction>(base_)); });
    }
    HRESULT CommitTransaction() override { return end(true); }
    HRESULT AbortTransaction() override { return end(false); }

protected:
    std::string path() const override { return base_.path(); }
    bool IsFolder() const override { return false; }
    std::vector<std::string> names() const override { return base_.tables(); }
    Table open(const std::string& name) override { return base_.table(name); }
    Table make(const std::string& name, const TableSchema& schema) override { return base_.createTable(name, schema); }
    void drop(const std::string& name) override {
        base_.dropTable(name);
        base_.keep();
    }

private:
    // Takes the innermost transaction off the stack before commit(), so that it's gone from there
    // even if commit() throws. To abort, the transaction is destroyed without a commit when the
    // function returns.
    HRESULT end(bool keep) {
        return guarded([&] {
            // Calling back() on an empty vector would be undefined, so a commit or abort without a
            // start has to fail here.
            if (openTransactions_.empty()) fail(E_UNEXPECTED, "There is no transaction to end.");
            const auto last = std::move(openTransactions_.back());
            openTransactions_.pop_back();
            if (!keep) return;
            last->commit();
            base_.keep();
        });
    }
    Database base_;
    // Declared after base_ and therefore destroyed before it, so transactions that are still open
    // end while base_ exists.
    std::vector<std::unique_ptr<Transaction>> openTransactions_;
};

// A table is called by its file name, with or without the extension. Listing, opening, creating
// and deleting all turn names into paths by fileOf, so a change there affects all of them.
class FolderWorkspace final : public Object<FolderWorkspace, BasicWorkspace> {
public:
    // The path is made absolute so that a later change of the current directory doesn't lead to
    // another folder.
    explicit FolderWorkspace(const std::string& folder) : folder_(std::filesystem::absolute(folder).string()) {}
    // Files are written one by one, so there are no transactions over several tables.
    HRESULT StartTransaction() override { return refuse(); }
    HRESULT CommitTransaction() override { return refuse(); }
    HRESULT AbortTransaction() override { return refuse(); }

protected:
    std::string path() const override { return folder_; }
    bool IsFolder() const override { return true; }
    std::vector<std::string> names() const override {
        std::vector<std::string> tableNames;
        for (const auto& entry : std::filesystem::directory_iterator(folder_)) {
            const std::string name = entry.path().stem().string(), extension = entry.path().extension().string();
            // A shapefile has a dBASE file of the same name beside it. fileOf("roads") prefers
            // roads.shp, so the entry roads.dbf differs from it and is skipped, and the table is
            // listed once.
            if ((equalNoCase(extension, ".dbf") || equalNoCase(extension, ".shp")) && entry.path() == fileOf(name))
                tableNames.push_back(name);
        }
        // The directory iterator gives entries in no particular order.
        std::sort(tableNames.begin(), tableNames.end());
        return tableNames;
    }
    Table open(const std::string& name) override { return open(name, {}); }
    Ref<IName> nameOf(const std::string& name) override {  // doesn't open the table, as that would read all of it
        // The extension alone tells the type. A Failure from the check below makes datasetsOf
        // leave out the file, just as a table that can't be opened is left out of get_Datasets.
        const std::string file = existingFileOf(name);
        (hasShapes(file) ? checkShapefile : checkDbf)(file);
        return newTableName(folder_, name, hasShapes(file) ? DatasetFeatureClass : DatasetTable);
    }
    Table make(const std::string& name, const TableSchema& schema) override {
        // A shapefile includes a dBASE table of its own name, so neither of the two names may be taken.
        const std::string bare = hasShapes(name) ? std::filesystem::path(name).stem().string() : name;
        // For roads.shp, the first test looks at that file alone, while the second looks for roads
        // and so finds a roads.dbf, too.
        if (fileExists(fileOf(name)) || fileExists(fileOf(bare)))
            fail(E_INVALIDARG, "There is a table " + name + " already.");
        const bool isShaped = schema.shape != ShapeKind::none;
        // A name without either extension suits both kinds of tables. One with the wrong extension
        // is refused before anything is written.
        if (isShaped ? equalNoCase(std::filesystem::path(name).extension().string(), ".dbf") : hasShapes(name))
            fail(E_INVALIDARG,
                 "A shapefile has a field of shapes, and a dBASE table none: " + name + " can't be made.");
        // A table "roads" with shapes needs .shp added, since fileOf would choose .dbf for a new
        // name. writeDbf takes a table rather than a schema, so an empty one is first made in
        // memory.
        if (isShaped) createShapefile(fileOf(hasShapes(name) ? name : name + ".shp"), schema);
        else writeDbf(fileOf(name), Database::inMemory().createTable(name, schema));
        return open(name, schema.fields);
    }
    void drop(const std::string& name) override {
        // fileOf returns a path even if there is no such file, so this has to be tested before
        // removing anything.
        if (!fileExists(fileOf(name))) fail(E_FAIL, "There is no table " + name + " in " + folder_ + ".");
        if (hasShapes(fileOf(name))) removeShapefile(fileOf(name));
        else removeDbf(fileOf(name));
    }

private:
    // Together in together.h takes a failing StartTransaction to mean that there are no
    // transactions and goes on without one, so code that uses it works on folders as well.
    HRESULT refuse() {
        return guarded([] { fail(E_NOTIMPL, "Tables in folders have no transactions; those in GeoPackages do."); });
    }
    // `fields` holds the requested fields right after a table was made, and is empty when an
    // existing table is opened by its name alone.
    Table open(const std::string& name, std::span<const Field> fields) const {
        const std::string file = existingFileOf(name);
        return hasShapes(file) ? openShapefile(file, fields) : openDbf(file, {}, fields);
    }
    static bool hasShapes(const std::string& file) {
        return equalNoCase(std::filesystem::path(file).extension().string(), ".shp");
    }
    // Gives a clearer error if the name is that of some other file: for notes.txt, fileOf gives
    // notes.txt.dbf, which is missing, while notes.txt itself exists. If both are missing, the
    // path is returned all the same and the caller has to deal with that.
    std::string existingFileOf(const std::string& name) const {
        const std::string file = fileOf(name), otherFile = (std::filesystem::path(folder_) / name).string();
        if (!fileExists(file) && fileExists(otherFile))
            fail(E_INVALIDARG, otherFile + " is neither a shapefile nor a GeoPackage.");
        return file;
    }
    // Gives the path for a name whether or not the file exists. "roads" becomes roads.shp if there
    // is one, and otherwise roads.dbf, which is also the path for a new table. A name that has one
    // of the two extensions already is used as it stands.
    std::string fileOf(const std::string& name) const {
        // The name is appended to the folder's path, so a separator in it could lead to another
        // folder.
        if (name.empty() || name.find_first_of("/\\") != std::string::npos)
            fail(E_INVALIDARG, "A table can't be called \"" + name + "\".");
        const std::string file = (std::filesystem::path(folder_) / name).string();
        if (hasShapes(name) || equalNoCase(std::filesystem::path(name).extension().string(), ".dbf")) return file;
        // Shapefiles come first, so that a name shared with their dBASE file means the shapefile.
        // Both spellings are tried because file systems may distinguish upper and lower case.
        for (const char* extension : {".shp", ".SHP", ".dbf", ".DBF"})
            if (fileExists(file + extension)) return file + extension;
        return file + ".dbf";
    }
    std::string folder_;
};

// Chooses the workspace by the path: an empty one gives a database in memory, an existing folder a
// folder workspace, and anything else a database file. `create` matters only for the last.
Ref<IFeatureWorkspace> openWorkspace(const std::string& name, bool create) {
    std::error_code none;
    if (name.empty()) return newWorkspace(Database::inMemory());
    // With an error code as argument, a path that can't be examined counts as no folder instead of
    // throwing an exception.
    if (std::filesystem::is_directory(name, none)) return newFolderWorkspace(name);
    return newWorkspace(Database::ofThread(name, create ? Database::create : Database::write));
}

// The common base of workspace factories. Each kind of workspace has its own factory class.
template<class Self> struct BasicFactory : IWorkspaceFactory {
    OBJECT_PART(IWorkspaceFactory);
    HRESULT OpenFromFile(BSTR path, int32_t, IWorkspace** workspace) override {
        return guarded(workspace, [&] {
            const std::string name = bstrToUtf8(path);
            // openWorkspace takes paths of all kinds, so without this test the factory for
            // packages would open a folder as well. Self is the derived class, whose static isOne
            // is chosen at compile time.
            if (!Self::isOne(name)) fail(STG_E_FILENOTFOUND, "There is no workspace of this kind at " + name + ".");
            return give(workspace, openWorkspace(name, false).template query<IWorkspace>());
        });
    }
    HRESULT Open(IPropertySet* properties, int32_t window, IWorkspace** workspace) override {
        // Going through OpenFromFile applies the same test of isOne to the path.
        return guarded([&] { return OpenFromFile(Bstr(property(properties, "DATABASE").text()), window, workspace); });
    }
    HRESULT IsWorkspace(BSTR path, VARIANT_BOOL* is) override {
        return guarded([&] { return give(is, Self::isOne(bstrToUtf8(path))); });
    }
    HRESULT get_WorkspaceClassID(IUID** id) override {
        return guarded([&] { return give(id, newUID(Self::clsid)); });
    }
};

class PackageWorkspaceFactory final : public Object<PackageWorkspaceFactory, BasicFactory<PackageWorkspaceFactory>> {
public:
    static constexpr Guid clsid = classes::PackageWorkspaceFactory;
    static constexpr auto className = "PackageWorkspaceFactory";
    static bool isOne(const std::string& path) { return Database::isOne(path); }
};
REGISTER_CLASS(PackageWorkspaceFactory);

class ShapefileWorkspaceFactory final
    : public Object<ShapefileWorkspaceFactory, BasicFactory<ShapefileWorkspaceFactory>> {
public:
    static constexpr Guid clsid = classes::ShapefileWorkspaceFactory;
    static constexpr auto className = "ShapefileWorkspaceFactory";
    static bool isOne(const std::string& path) {
        std::error_code none;
        return std::filesystem::is_directory(path, none);
    }
};
REGISTER_CLASS(ShapefileWorkspaceFactory);

class TableWorkspaceFactory final
    : public Object<TableWorkspaceFactory, ITableWorkspaceFactory, BasicFactory<TableWorkspaceFactory>> {
public:
    static constexpr Guid clsid = classes::TableWorkspaceFactory;
    static constexpr auto className = "TableWorkspaceFactory";
    static bool isOne(const std::string& path) {
        // The empty path stands for a database in memory, as in openWorkspace.
        return path.empty() || ShapefileWorkspaceFactory::isOne(path) || Database::isOne(path);
    }
    using BasicFactory::Open;
    // Doesn't ask isOne, because a file that is still to be created may not pass that test.
    // Without the using declaration above, this method would hide the Open that takes properties.
    HRESULT Open(BSTR path, VARIANT_BOOL create, IFeatureWorkspace** workspace) override {
        return guarded(workspace, [&] { return give(workspace, openWorkspace(bstrToUtf8(path), create)); });
    }
};
REGISTER_CLASS(TableWorkspaceFactory);

}  // namespace

Ref<IFeatureWorkspace> newWorkspace(const Database& base) { return make<DatabaseWorkspace>(base); }
Ref<IFeatureWorkspace> newFolderWorkspace(const std::string& folder) { return make<FolderWorkspace>(folder); }

}  // namespace vexa
