/*
 * Drives tables, cursors, filters, selections, sorts and record sets through the interfaces a host
 * would use, and checks the outcome through those or through the native tables behind them. Most
 * tests start from one six-field table built by the helpers below, and they address its fields by
 * bare position, so the field order there is part of what they rely on. Tests that need files make
 * their own temporary folder and remove it at the end. Reopening a table is the usual way to show
 * that a change has reached the file and isn't only held by an object.
 */
#include <vexa/dataset.h>
#include <vexa/raster.h>

#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/core/file.h"
#include "platform/core/test_persisted.h"
#include "platform/core/record.h"
#include "platform/geometry/objects.h"
#include "platform/tables/connection.h"
#include "platform/tables/objects.h"
#include "platform/tables/raster_field.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

namespace vexa {
namespace {

// Sets only name and type. Callers add a geometry definition, alias or default to the returned
// object before they hand it to AddField.
Ref<IFieldEdit> field(const char* name, vexaFieldType type) {
    const auto made = create<IFieldEdit>(classes::Field);
    made->put_Name(Bstr(name));
    made->put_Type(type);
    return made;
}

// The order fixes the positions used throughout: OID 0, Shape 1, Name 2, Status 3, Data 4, Seen 5.
// A field added to the table later lands at 6.
Ref<IFields> fieldsOfStones() {
    const auto fields = create<IFieldsEdit>(classes::Fields);
    const auto definition = create<IGeometryDef>(classes::GeometryDef);
    definition->put_GeometryType(GeometryPoint);
    // The table keeps longitude and latitude, so tests that put in UTM points also exercise the
    // conversion on the way in and out.
    definition->putref_SpatialReference(newReference(SpatialReference::fromCode(4326)).get());
    const auto shape = field("Shape", FieldGeometry);
    shape->putref_GeometryDef(definition.get());
    for (const auto& one : {field("OID", FieldOID), shape, field("Name", FieldString), field("Status", FieldInteger),
                            field("Data", FieldBlob), field("Seen", FieldDate)})
        fields->AddField(one.get());
    return fields;
}

// Callers pass a file that may not exist yet, one that does, or a folder. Two calls with the same
// path in one thread have to give workspaces that work on the same connection.
Ref<IFeatureWorkspace> workspaceAt(const std::string& path) {
    Ref<IFeatureWorkspace> workspace;
    check(create<ITableWorkspaceFactory>(classes::TableWorkspaceFactory)
              ->Open(Bstr(path), VARIANT_TRUE, workspace.out()));
    return workspace;
}

// The workspace is a temporary that is gone after the CreateTable statement, so the returned table
// has to keep its database open by itself.
Ref<ITable> stones(const std::string& path = {}) {
    Ref<ITable> table;
    check(workspaceAt(path)->CreateTable(Bstr("Stones"), fieldsOfStones().get(), table.out()));
    return table;
}

// Returns a row that isn't in the table yet: the caller stores it, gives it to an insert cursor,
// or uses it as the set of new values for an update. An empty Variant as name puts null into Name.
Ref<IRow> stone(ITable* table, const Variant& name, int status) {
    Ref<IRow> row;
    check(table->CreateRowBuffer(row.out()));
    check(row->put_Value(2, name.get()));
    check(row->put_Value(3, Variant(status).get()));
    return row;
}

// A field that is null or wasn't read gives an empty Variant, not a failure, so expectations can
// test for it directly.
Variant valueAt(IRow* row, int32_t place) {
    Variant value;
    check(row->get_Value(place, value.out()));
    return value;
}

// Follows ten rows through insert, count, update, search and delete, each step relying on the rows
// that the one before has left.
TEST(TableObjects, TakeGiveAndFind) {
    const Ref<ITable> table = stones();
    EXPECT_TRUE(table.query<IFeatureClass>());
    Ref<ICursor> insert;
    ASSERT_EQ(table->Insert(insert.out()), S_OK);
    const Ref<ISpatialReference> utm = newReference(SpatialReference::fromCode(32633));
    for (int i = 0; i < 10; ++i) {
        const Ref<IRow> row = stone(table.get(), "s" + std::to_string(i), 0);
        // The points lie 1000 m apart in UTM zone 33, from s0 at x = 500000 to s9 at 509000, while
        // the table's own reference is in degrees.
        row.query<IFeature>()->putref_Shape(newPoint({500000 + i * 1000.0, 5600000}, utm.get()).get());
        row->put_Value(4, Variant(std::vector<uint8_t>{1, 2}).get());
        // Put in as a plain number, but the field is a date: further down it has to come back as
        // VT_DATE. Day 45351.5 is noon on 29 February 2024.
        row->put_Value(5, Variant(45351.5).get());
        int64_t id = 0;
        ASSERT_EQ(insert->InsertRow(row.get(), &id), S_OK);
        // Ids start at 1, so a row's id is one more than the digit in its name: row 4 is s3.
        EXPECT_EQ(id, i + 1);
    }
    // Flushing first keeps the count below from depending on when the cursor writes its rows.
    ASSERT_EQ(insert->Flush(), S_OK);

    const auto near = create<ISpatialFilter>(classes::SpatialFilter);
    // The envelope ends at x = 503500, so it holds s0 to s3; the clause then takes s1 away, which
    // leaves 3. It is given in UTM and has to be compared with shapes kept in degrees.
    near->putref_Geometry(newEnvelope({499000, 5599000, 503500, 5601000}, utm.get()).get());
    near->put_WhereClause(Bstr("Name <> 's1'"));
    int64_t count = 0;
    ASSERT_EQ(table->RowCount(near.get(), &count), S_OK);
    EXPECT_EQ(count, 3);

    // Each update makes a row leave the selection, and the filter object is changed meanwhile. Fields that the search
    // doesn't read keep their values in the table.
    Ref<ICursor> update;
    // OID isn't among the fields asked for, yet UpdateRow must still know which row it writes to.
    const Ref<IQueryFilter> filter = newQueryFilter("Status = 0", "ORDER BY Name DESC", "Name, Status");
    ASSERT_EQ(table->Update(filter.get(), update.out()), S_OK);
    // No row has status 7. A cursor that looked at the filter again after it was opened would end
    // at once, and `names` would stay empty.
    filter->put_WhereClause(Bstr("Status = 7"));
    Ref<IRow> row;
    std::string names;
    for (HRESULT next; (next = update->NextRow(row.out())) != S_FALSE;) {
        ASSERT_EQ(next, S_OK);
        // The second character of the name is its digit, so the collected string shows the order
        // of the walk.
        names += valueAt(row.get(), 2).text()[1];
        // Data and Shape weren't asked for and read as empty. UpdateRow mustn't take that for null
        // and wipe them; the checks on row 4 below prove it for Data.
        EXPECT_TRUE(valueAt(row.get(), 4).empty() && valueAt(row.get(), 1).empty());
        row->put_Value(3, Variant(1).get());
        ASSERT_EQ(update->UpdateRow(row.get()), S_OK);
    }
    EXPECT_EQ(names, "9876543210");
    ASSERT_EQ(table->GetRow(4, row.out()), S_OK);
    EXPECT_EQ(valueAt(row.get(), 3), Variant(1));
    EXPECT_TRUE(valueAt(row.get(), 4).object<IBlobStream>());
    EXPECT_EQ(valueAt(row.get(), 5), Variant(45351.5).convertedTo(VT_DATE));

    // Asks for shapes in UTM. The filter keeps its envelope from above, and s3 at 503000 still
    // lies inside it.
    near->putref_OutputSpatialReference(nullptr, utm.get());
    near->put_WhereClause(Bstr("Name = 's3'"));
    Ref<ICursor> search;
    ASSERT_EQ(table->Search(near.get(), search.out()), S_OK);
    ASSERT_EQ(search->NextRow(row.out()), S_OK);
    double x = 0, y = 0;
    valueAt(row.get(), 1).object<IPoint>()->QueryCoords(&x, &y);
    // The point has gone from metres to degrees and back, so it is compared within a millimetre
    // and not exactly.
    EXPECT_NEAR(x, 503000, 0.001);
    EXPECT_EQ(search->DeleteRow(), E_READ_ONLY_CURSOR);

    // The null name marks rows 9 and 10, the only ones with OID > 8. Deleting by IS NULL then
    // removes just these two, and 8 of 10 remain.
    const Ref<IRow> values = stone(table.get(), Variant(), 0);
    ASSERT_EQ(table->UpdateSearchedRows(newQueryFilter("OID > 8").get(), values.get()), S_OK);
    ASSERT_EQ(table->DeleteSearchedRows(newQueryFilter("Name IS NULL").get()), S_OK);
    table->RowCount(nullptr, &count);
    EXPECT_EQ(count, 8);
    // An incomplete clause and an unknown field have separate error codes, and both come from
    // Search itself, before a row is asked for.
    EXPECT_EQ(table->Search(newQueryFilter("Status = ").get(), search.out()), E_INVALID_CLAUSE);
    EXPECT_EQ(table->Search(newQueryFilter("Colour = 1").get(), search.out()), E_NO_SUCH_FIELD);
    // A date put into a text field turns into ISO text at once, without a Store: 0.75 of a day is
    // 18:00.
    row->put_Value(2, Variant(45413.75).convertedTo(VT_DATE).get());
    EXPECT_EQ(valueAt(row.get(), 2), Variant("2024-05-01T18:00:00.000Z"));
    ASSERT_EQ(table->AddField(field("More", FieldDouble).get()), S_OK);
    // The name is found whatever its case, and the new field follows the six at 0 to 5.
    EXPECT_EQ(fieldIndex(table.get(), "MORE"), 6);
}

// A host's table object and native tables work on the same data here, and each has to notice
// schema changes made through another.
TEST(TableObjects, KnowWhatFieldsOthersAddOrTakeBack) {
    const Ref<ITable> table = stones();
    const Field later{.name = "Later", .type = FieldType::integer};
    // `second` is copied before the field is added, and nothing tells it of the change.
    Table first = tableBehind(table.get()), second = first;
    {
        // The transaction ends with this block and is never committed, so the field vanishes again
        // after the host's object has already seen it at 6. If that object went on believing in
        // it, the Store that follows would fail on a column that isn't there.
        const Transaction takenBack(first.database());
        first.addField(later);
        EXPECT_EQ(fieldIndex(table.get(), "Later"), 6);
    }
    EXPECT_EQ(stone(table.get(), "a", 1)->Store(), S_OK);
    first.addField(later);
    Ref<IEnvelope> extent;
    Ref<ISpatialReference> reference;
    // The row stored so far has no shape, but the extent still has to carry the table's reference.
    check(table.query<IGeoDataset>()->get_Extent(extent.out()));
    check(extent->get_SpatialReference(reference.out()));
    EXPECT_EQ(systemOf(reference.get()).code(), 4326);
    EXPECT_GE(tableBehind(table.get()).schema().find("Later"), 0);
    EXPECT_THROW(second.addField(later), Failure);  // the field exists already, though another object has added it
    // This buffer is created after the field was added for good, so it has a place 6. Row "a" has
    // no value there, which is why the count finds one row.
    const Ref<IRow> row = stone(table.get(), "b", 1);
    EXPECT_EQ(row->put_Value(6, Variant(7).get()), S_OK);
    EXPECT_EQ(row->Store(), S_OK);
    EXPECT_EQ(first.count({.where = "Later = 7"}), 1);
}

// A host's comparison: longer names come first, and equal lengths are decided by the next field.
class ByLength final : public Object<ByLength, ITableSortCallBack> {
public:
    // A positive result puts b first: for "aa" and "dddd" the first field gives 4 - 2 = 2, so the
    // longer name leads. `place` is the position in the list of sort fields and has to be 0 or 1
    // to fit `asked`.
    HRESULT Compare(VARIANT a, VARIANT b, int32_t, int32_t place, int32_t* result) override {
        asked[place]++;
        *result = place == 0
                      ? static_cast<int32_t>(Variant(b).text().size()) - static_cast<int32_t>(Variant(a).text().size())
                      : Variant(a).as<int32_t>() - Variant(b).as<int32_t>();
        return S_OK;
    }
    // Counts the calls for each sort field, so that the test can see how often the second one was
    // needed.
    int asked[2] = {};
};

TEST(TableObjects, SortAndSelect) {
    const Ref<ITable> table = stones();
    // In order of storing: row 1 is aa with status 2, row 2 is b with 1, row 3 is cc with 1, row 4
    // is dddd with 5.
    for (const auto& [name, status] : {std::pair{"aa", 2}, {"b", 1}, {"cc", 1}, {"dddd", 5}})
        ASSERT_EQ(stone(table.get(), name, status)->Store(), S_OK);
    const auto sort = create<ITableSort>(classes::TableSort);
    sort->putref_Table(table.get());
    // Written in another case here than in put_Ascending below, which must still find the same
    // field.
    sort->put_Fields(Bstr("name, Status"));
    const Ref<ByLength> order = make<ByLength>();
    // Sorts afresh on each call, so changed directions or a new comparison take effect, and joins
    // the ids of the rows in the order they come.
    const auto sortedIds = [&] {
        EXPECT_EQ(sort->Sort(), S_OK);
        Ref<ICursor> rows;
        sort->get_Rows(rows.out());
        std::string ids;
        for (Ref<IRow> row; rows->NextRow(row.out()) == S_OK;) ids += valueAt(row.get(), 0).text();
        return ids;
    };
    sort->put_Ascending(Bstr("NAME"), VARIANT_FALSE);
    // Names in descending order are dddd, cc, b, aa.
    EXPECT_EQ(sortedIds(), "4321");
    sort->put_Ascending(Bstr("NAME"), VARIANT_TRUE);
    sort->putref_Compare(order.get());
    // dddd is longest. aa and cc tie at two letters, and the lower status puts cc, row 3, before
    // aa, row 1; b comes last.
    EXPECT_EQ(sortedIds(), "4312");
    // The second field should be asked about only where the first one ties, so it gets fewer
    // calls.
    EXPECT_LT(order->asked[1], order->asked[0]);

    Ref<ISelectionSet> ones, some;
    ASSERT_EQ(table->Select(newQueryFilter("Status = 1").get(), ones.out()), S_OK);
    // Narrows the selection of rows 2 and 3. aa matches the new clause but isn't in that
    // selection, so only row 3 is left.
    ASSERT_EQ(ones->Select(newQueryFilter("Name = 'cc' OR Name = 'aa'").get(), some.out()), S_OK);
    Ref<IFIDSet> set, rest;
    some->get_IDs(set.out());
    EXPECT_EQ(idsOf(set.get()), std::vector<int64_t>{3});
    // The set is the selection's own and not a copy: emptying it empties the selection. A search
    // in an empty selection must then give no rows, not all rows as if nothing restricted it.
    set->SetEmpty();
    Ref<ICursor> nothing;
    Ref<IRow> row;
    ASSERT_EQ(some->Search(nullptr, nothing.out()), S_OK);
    EXPECT_EQ(nothing->NextRow(row.out()), S_FALSE);
    set->Add(3);
    // The id given twice counts once or is removed twice; either way no 3 may be left over.
    newFIDSet({1, 2, 3, 3}).query<IFIDSetOperations>()->Difference(set.get(), rest.out());
    EXPECT_EQ(idsOf(rest.get()), (std::vector<int64_t>{1, 2}));
    std::string walked;
    // Each id is removed right after it was read. A walk that counted positions would skip 2,
    // which moves into the place of 1.
    for (int64_t id; rest->Next(&id) == S_OK; rest->Remove(id)) walked += std::to_string(id);
    EXPECT_EQ(walked, "12") << "a set may change while it is walked through";
}

// Two workspace objects for one path must act as one within a thread: a transaction begun through
// one covers writes through the other, and a table deleted through one is gone for the other.
TEST(TableObjects, AreSharedWithinAThread) {
    // mkdtemp writes the folder's name over the X's, so this has to be a writable array and not a
    // pointer to a literal.
    char pattern[] = "/tmp/vexa-tables-XXXXXX";
    const std::string folder = mkdtemp(pattern), path = folder + "/base.gpkg";
    {
        // Everything that uses the database lives in this block, so the last connection is closed
        // before the folder is looked at.
        const Ref<ITable> table = stones(path);
        const Ref<IFeatureWorkspace> workspace = workspaceAt(path);
        Ref<ITable> again;
        // Begun on `workspace`, while the row is stored through a table that came from another
        // workspace object. The abort has to take that row back too, hence the count of 0.
        ASSERT_EQ(workspace->StartTransaction(), S_OK);
        ASSERT_EQ(stone(table.get(), "by the other door", 1)->Store(), S_OK)
            << "waits for ever where each door has its own lock";
        ASSERT_EQ(workspace->AbortTransaction(), S_OK);
        ASSERT_EQ(workspace->OpenTable(Bstr("stones"), again.out()), S_OK);
        // Starts at -1 so that a RowCount that sets nothing can't pass for an empty table.
        int64_t count = -1;
        again->RowCount(nullptr, &count);
        EXPECT_EQ(count, 0);
        Ref<IWorkspace> home;
        table.query<IDataset>()->get_Workspace(home.out());
        Bstr place;
        home->get_PathName(place.out());
        EXPECT_EQ(place.str(), path);
        Ref<IName> name;
        Ref<IUnknown> opened;
        // The name must be enough to find the table again by itself, and the table it opens must
        // still be known as one with shapes.
        ASSERT_EQ(table.query<IDataset>()->get_FullName(name.out()), S_OK);
        checkPersisted(name);
        ASSERT_EQ(name->Open(opened.out()), S_OK);
        EXPECT_TRUE(opened.query<IFeatureClass>());
        Ref<IWorkspaceName> homeName;
        name.query<IDatasetName>()->get_WorkspaceName(homeName.out());
        ASSERT_EQ(homeName.query<IName>()->Open(opened.out()), S_OK);
        EXPECT_TRUE(opened.query<IFeatureWorkspace>());
        opened = nullptr;
        ASSERT_EQ(table.query<IDataset>()->Delete(), S_OK);
        EXPECT_TRUE(failed(workspace->OpenTable(Bstr("stones"), again.out())));
    }
    // SQLite removes the write-ahead file when the last connection closes, so one that remains
    // would mean that some object still holds the database.
    EXPECT_FALSE(std::filesystem::exists(path + "-wal")) << "one plain file is left";
    std::filesystem::remove_all(folder);
}

// Two objects for the same row each write only the fields that were set. Row ids of other programs may be 0.
TEST(TableObjects, WriteOnlyWhatWasPutIn) {
    char pattern[] = "/tmp/vexa-tables-XXXXXX";
    const std::string folder = mkdtemp(pattern), path = folder + "/zero.gpkg";
    {
        const Ref<ITable> table = stones(path);
        ASSERT_EQ(stone(table.get(), "zero", 1)->Store(), S_OK);
    }
    // Turns row 1 into row 0 behind the table objects' back, after the block above has let go of
    // them. Code that took id 0 for "not stored yet" would insert a second row below.
    Connection(path, SQLITE_OPEN_READWRITE).runScript("UPDATE Stones SET OID = 0");
    Ref<ITable> table;
    ASSERT_EQ(workspaceAt(path)->OpenTable(Bstr("Stones"), table.out()), S_OK);
    Ref<ICursor> update;
    Ref<IRow> row, same;
    ASSERT_EQ(table->Update(nullptr, update.out()), S_OK);
    ASSERT_EQ(update->NextRow(row.out()), S_OK);
    // `row` was read before this object changes the name, so it still holds "zero". If UpdateRow
    // wrote all its values and not just Status, the new name would be lost.
    ASSERT_EQ(table->GetRow(0, same.out()), S_OK);
    same->put_Value(2, Variant("changed meanwhile").get());
    ASSERT_EQ(same->Store(), S_OK);
    row->put_Value(3, Variant(2).get());
    ASSERT_EQ(update->UpdateRow(row.get()), S_OK);
    int64_t count = 0;
    table->RowCount(nullptr, &count);
    EXPECT_EQ(count, 1) << "it was changed, not copied";
    ASSERT_EQ(table->GetRow(0, same.out()), S_OK);
    EXPECT_EQ(valueAt(same.get(), 2), Variant("changed meanwhile"));
    EXPECT_EQ(valueAt(same.get(), 3), Variant(2));
    // Deleting through the cursor has to accept id 0 as well.
    EXPECT_EQ(update->DeleteRow(), S_OK);
    std::filesystem::remove_all(folder);
}

TEST(TableObjects, HoldRastersAliasesAndDefaults) {
    char pattern[] = "/tmp/vexa-tables-XXXXXX";
    const std::string folder = mkdtemp(pattern), path = folder + "/catalog.gpkg";
    // No OID field is given, so the table adds one at 0 and the others move up: ASSOCOBJECTID 1,
    // Raster 2, Place 3. Alignment, added later, gets 4.
    const auto fields = create<IFieldsEdit>(classes::Fields);
    const auto id = field("ASSOCOBJECTID", FieldInteger), place = field("Place", FieldString);
    id->put_AliasName(Bstr("Associated OID"));
    // The apostrophe would end an SQL literal early if the default went into the table's
    // definition without quoting.
    place->put_DefaultValue(Variant("it's here").get());
    for (const auto& one : {id, field("Raster", FieldRaster), place}) fields->AddField(one.get());
    {
        Ref<ITable> table;
        Ref<IRow> row;
        ASSERT_EQ(workspaceAt(path)->CreateTable(Bstr("CCA"), fields.get(), table.out()), S_OK);
        ASSERT_EQ(table->CreateRowBuffer(row.out()), S_OK);
        // A raster field takes plain bytes here; after reopening, the same value is read as an
        // object.
        row->put_Value(2, Variant(std::vector<uint8_t>{7}).get());
        ASSERT_EQ(row->Store(), S_OK);
        const auto later = field("Alignment", FieldInteger);
        // The table already has a row, and SQLite adds a NOT NULL column only together with a
        // default that isn't null. The old row then reads as 0.
        later->put_DefaultValue(Variant(0).get());
        later->put_IsNullable(VARIANT_FALSE);
        ASSERT_EQ(table->AddField(later.get()), S_OK);
    }
    // The objects that made the table are gone, so alias, raster definition and defaults have to
    // come out of the file.
    const Ref<IFeatureWorkspace> workspace = workspaceAt(path);
    Ref<ITable> table;
    Ref<IFields> known;
    Ref<IField> one;
    Ref<IRow> row;
    ASSERT_EQ(workspace->OpenTable(Bstr("CCA"), table.out()), S_OK);
    table->get_Fields(known.out());
    int32_t found = -1;
    known->FindFieldByAliasName(Bstr("associated oid"), &found);
    EXPECT_EQ(found, 1);
    known->get_Field(2, one.out());
    Ref<IRasterFieldDef> definition;
    VARIANT_BOOL stored = VARIANT_FALSE;
    one->get_RasterDef(definition.out());
    ASSERT_TRUE(definition);
    definition->get_IsStoredWithRow(&stored);
    EXPECT_TRUE(stored);
    ASSERT_EQ(table->GetRow(1, row.out()), S_OK);
    // Place was never put in, so the default was filled in for the stored row.
    EXPECT_EQ(valueAt(row.get(), 3), Variant("it's here"));
    EXPECT_EQ(valueAt(row.get(), 4), Variant(0));
    const Variant raster = valueAt(row.get(), 2);
    EXPECT_EQ(raster.object<IKeptInRow>()->bytes(), (Blob{7}));
    // The object that was read goes back into the field, and what lands in the table has to be its
    // bytes.
    row->put_Value(2, raster.get());
    ASSERT_EQ(row->Store(), S_OK);
    // A native row keeps its id apart from its values, so position 2 of the host's row is index 1
    // here.
    EXPECT_EQ(Database::open(path).table("CCA").get(1)->values[1], Value(Blob{7}));

    // A workspace has to lead back to the factory class that opened it, both for a package file
    // and for a folder.
    for (const auto& [where, kind] :
         {std::pair(path, classes::PackageWorkspaceFactory), std::pair(folder, classes::ShapefileWorkspaceFactory)}) {
        Ref<IWorkspace> home;
        Ref<IWorkspaceFactory> factory;
        Ref<IUID> told;
        Guid value;
        ASSERT_EQ(create<IWorkspaceFactory>(kind)->OpenFromFile(Bstr(where), 0, home.out()), S_OK);
        ASSERT_EQ(home->get_WorkspaceFactory(factory.out()), S_OK);
        ASSERT_EQ(factory->get_WorkspaceClassID(told.out()), S_OK);
        told->get_Value(&value);
        EXPECT_EQ(value, kind);
    }
    std::filesystem::remove_all(folder);
}

TEST(TableObjects, KeepFoldersOfShapefiles) {
    char pattern[] = "/tmp/vexa-tables-XXXXXX";
    const std::string folder = mkdtemp(pattern);
    Ref<IWorkspace> home;
    ASSERT_EQ(create<IWorkspaceFactory>(classes::ShapefileWorkspaceFactory)->OpenFromFile(Bstr(folder), 0, home.out()),
              S_OK);
    const auto workspace = home.query<IFeatureWorkspace>();
    const auto definition = create<IGeometryDef>(classes::GeometryDef);
    definition->put_GeometryType(GeometryPoint);
    definition->put_HasZ(VARIANT_TRUE);
    definition->putref_SpatialReference(newReference(SpatialReference::fromCode(32633)).get());
    const auto shape = field("SHAPE", FieldGeometry);
    shape->putref_GeometryDef(definition.get());
    const auto all = create<IFieldsEdit>(classes::Fields);
    for (const auto& one : {field("OBJECTID", FieldOID), shape, field("IMAGEID", FieldInteger),
                            field("CALIBRATED BY", FieldString), field("Seen", FieldDate)})
        all->AddField(one.get());
    Ref<ITable> table;
    Ref<IRow> row;
    ASSERT_EQ(workspace->CreateTable(Bstr("AdjustedPositions.shp"), all.get(), table.out()), S_OK);
    int32_t place = -1;
    table->FindField(Bstr("CALIBRATED BY"), &place);
    // The name has 13 characters where a dBASE field name has room for 10, but the table that was
    // just created still finds it in full.
    EXPECT_EQ(place, 3);
    for (int i = 0; i < 4; ++i) {
        ASSERT_EQ(table->CreateRowBuffer(row.out()), S_OK);
        ASSERT_EQ(row.query<IFeature>()->putref_Shape(newPoint({500000.0 + i, 5600000}, 100.5).get()), S_OK);
        row->put_Value(2, Variant(i).get());
        // Text outside ASCII, given as UTF-8, has to survive the attribute file's encoding.
        row->put_Value(3, Variant(std::string("M\xC3\xBCll")).get());
        row->put_Value(4, Variant(45351.0).convertedTo(VT_DATE).get());
        ASSERT_EQ(row->Store(), S_OK);
    }
    // Removes row 2. The open table keeps its numbers, so row 3 is still the one with IMAGEID 2,
    // which now becomes 20.
    ASSERT_EQ(table->DeleteSearchedRows(newQueryFilter("IMAGEID = 1").get()), S_OK);
    ASSERT_EQ(table->GetRow(3, row.out()), S_OK);
    row->put_Value(2, Variant(20).get());
    ASSERT_EQ(row->Store(), S_OK);

    // The files have removed the deleted record: row 3 is now the second, and the last row is unchanged.
    ASSERT_EQ(workspace->OpenTable(Bstr("AdjustedPositions"), table.out()), S_OK);
    ASSERT_TRUE(table.query<IFeatureClass>());
    int64_t count = 0;
    table->RowCount(nullptr, &count);
    EXPECT_EQ(count, 3);
    // The remaining records hold IMAGEID 0, 20 and 3, and are numbered 1 to 3 after reopening.
    ASSERT_EQ(table->GetRow(3, row.out()), S_OK);
    EXPECT_EQ(valueAt(row.get(), 2), Variant(3));
    ASSERT_EQ(table->GetRow(2, row.out()), S_OK);
    EXPECT_EQ(valueAt(row.get(), 2), Variant(20));
    EXPECT_EQ(valueAt(row.get(), 3), Variant(std::string("M\xC3\xBCll")));
    EXPECT_EQ(valueAt(row.get(), 4), Variant(45351.0).convertedTo(VT_DATE));
    Ref<IGeometry> point;
    row.query<IFeature>()->get_Shape(point.out());
    // x = 500002 belongs to the row made with i = 2, so shapes and attributes have moved up
    // together.
    EXPECT_EQ(shapeOf(point.get()).points[0], (Coord{500002, 5600000}));
    EXPECT_EQ(shapeOf(point.get()).z[0], 100.5);
    Ref<ISpatialReference> reference;
    table.query<IGeoDataset>()->get_SpatialReference(reference.out());
    EXPECT_EQ(systemOf(reference.get()).code(), 32633);
    // Lets GDAL's own reader judge the files where it is installed; elsewhere this part is
    // skipped.
    if (std::system("which ogrinfo >/dev/null 2>&1") == 0) {
        FILE* pipe = popen(("ogrinfo -al " + folder + "/AdjustedPositions.shp 2>&1").c_str(), "r");
        // Only the first 9000 bytes of the output are kept, so the expected parts have to appear
        // within them.
        std::string text(9000, 0);
        text.resize(fread(text.data(), 1, text.size(), pipe));
        pclose(pipe);
        for (const char* part : {"3D Point", "Feature Count: 3", "POINT Z (500002 5600000 100.5)", "ID[\"EPSG\",32633]",
                                 "IMAGEID (Integer) = 20", "Seen (Date) = 2024/02/29"})
            EXPECT_NE(text.find(part), std::string::npos) << part << " in " << text;
    }
    Ref<IEnumDatasetName> names;
    Ref<IDatasetName> name;
    ASSERT_EQ(home->get_DatasetNames(DatasetAny, names.out()), S_OK);
    EXPECT_EQ(names->Next(name.out()), S_OK);
    EXPECT_EQ(names->Next(name.out()), S_FALSE) << "its dBASE file is a part of it";
    ASSERT_EQ(workspace->DeleteTable(Bstr("AdjustedPositions")), S_OK);
    // Deleting must take all the companion files along, not just the .shp.
    EXPECT_TRUE(std::filesystem::is_empty(folder));
    // An extension in capitals must not keep DeleteTable from finding the files by the bare name.
    ASSERT_EQ(workspace->CreateTable(Bstr("OLD.SHP"), all.get(), table.out()), S_OK);
    ASSERT_EQ(workspace->DeleteTable(Bstr("OLD")), S_OK);
    EXPECT_TRUE(std::filesystem::is_empty(folder));
    std::filesystem::remove_all(folder);
}

// Alters a stored list of fields so that one entry holds no object, and expects reading to refuse
// it as a whole.
TEST(TableObjects, RefuseStoredFieldsWithAnEmptyPlace) {
    const auto fields = create<IFieldsEdit>(classes::Fields);
    fields->AddField(field("A", FieldInteger).get());
    std::vector<uint8_t> record = recordOf(fields.get());
    const auto* id = reinterpret_cast<const uint8_t*>(&classes::Field);
    // Looks for the field's class id as it lies in memory. The assertion below has to stop the
    // test if it isn't found, since the fill would otherwise write past the end.
    const auto found = std::search(record.begin(), record.end(), id, id + sizeof(Guid));
    ASSERT_NE(found, record.end());
    std::fill_n(found, sizeof(Guid), uint8_t{0});  // a null object
    EXPECT_FALSE(fromRecord(record));
}

TEST(TableObjects, KeepFoldersOfDbaseTables) {
    char pattern[] = "/tmp/vexa-tables-XXXXXX";
    const std::string folder = mkdtemp(pattern);
    const Ref<IFeatureWorkspace> workspace = workspaceAt(folder);
    const auto given = create<IFieldsEdit>(classes::Fields);
    // The third name differs from the first only in case, and the last is longer than ten
    // characters: two reasons for the checker to object, hence two errors.
    for (const auto& one : {field("Value", FieldInteger), field("Count", FieldDouble), field("value", FieldInteger),
                            field("Longer than ten", FieldString)})
        given->AddField(one.get());
    const auto checker = create<IFieldChecker>(classes::FieldChecker);
    Ref<IStringArray> errors;
    Ref<IFields> fields;
    checker->putref_Workspace(workspace.query<IWorkspace>().get());
    ASSERT_EQ(checker->Validate(given.get(), errors.out(), fields.out()), S_OK);
    EXPECT_EQ(valuesOf(errors.get()).size(), 2u);
    int32_t place = -1;
    // The checker renames without reordering: the repeated name gets a suffix and stays at 2, the
    // long one is cut to ten characters and stays at 3.
    fields->FindField(Bstr("value_1"), &place);
    EXPECT_EQ(place, 2);
    fields->FindField(Bstr("Longer tha"), &place);
    EXPECT_EQ(place, 3);
    Ref<ITable> table, again;
    const auto longer = create<IFieldsEdit>(classes::Fields);
    // Both names have the same first ten characters, so cutting them alone would give the file two
    // equal names. The added OID moves them to 1 and 2.
    for (const char* name : {"Longer than ten", "Longer than both"}) longer->AddField(field(name, FieldString).get());
    ASSERT_EQ(workspace->CreateTable(Bstr("longer"), longer.get(), table.out()), S_OK);
    table->FindField(Bstr("Longer than both"), &place);
    EXPECT_EQ(place, 2) << "whoever made it finds what the file has no room for";
    // A shapefile keeps its attributes in a .dbf of the same name, and longer.dbf exists already.
    EXPECT_EQ(workspace->CreateTable(Bstr("longer.shp"), fieldsOfStones().get(), again.out()), E_INVALIDARG);
    EXPECT_FALSE(std::filesystem::exists(folder + "/longer.shp")) << "its attributes would take the place of the table";
    EXPECT_EQ(workspace->CreateTable(Bstr("plain.shp"), longer.get(), again.out()), E_INVALIDARG);
    EXPECT_FALSE(std::filesystem::exists(folder + "/plain.shp")) << "a dBASE table by this name can't be read";
    // A field of bytes beside a shape: the refusal must not leave a .shp behind.
    const auto bytes =
        newFields({.fields = {{"Data", FieldType::blob}}, .shapeName = "Shape", .shape = ShapeKind::point});
    EXPECT_EQ(workspace->CreateTable(Bstr("bytes"), bytes.get(), again.out()), E_INVALIDARG);
    EXPECT_FALSE(std::filesystem::exists(folder + "/bytes.shp"));
    ASSERT_EQ(workspace->DeleteTable(Bstr("longer")), S_OK);
    // The dots belong to the name; the file becomes ground.tif.vat.dbf. With the OID in front,
    // Value is at 1 and Count at 2.
    ASSERT_EQ(workspace->CreateTable(Bstr("ground.tif.vat"), fields.get(), table.out()), S_OK);
    Ref<ICursor> insert;
    table->Insert(insert.out());
    for (int i = 0; i < 3; ++i) {
        Ref<IRow> row;
        table->CreateRowBuffer(row.out());
        row->put_Value(1, Variant(i).get());
        row->put_Value(2, Variant(i * 100.0).get());
        ASSERT_EQ(insert->InsertRow(row.get(), nullptr), S_OK);
    }
    ASSERT_EQ(insert->Flush(), S_OK);
    // Deletes row 2. Unlike the rows of the shapefile above, the later ones don't close up when
    // the table is opened again.
    ASSERT_EQ(table->DeleteSearchedRows(newQueryFilter("Value = 1").get()), S_OK);
    ASSERT_EQ(workspace->OpenTable(Bstr("ground.tif.vat"), again.out()), S_OK);
    Ref<IRow> row;
    ASSERT_EQ(again->GetRow(3, row.out()), S_OK) << "rows keep their numbers";
    EXPECT_EQ(valueAt(row.get(), 1), Variant(2));
    EXPECT_EQ(valueAt(row.get(), 2), Variant(200.0));
    Ref<ICursor> update;
    ASSERT_EQ(again->Update(nullptr, update.out()), S_OK);
    // There is no Flush after this loop: reaching the end of the rows has to be enough for the
    // changes to be written.
    while (update->NextRow(row.out()) == S_OK) {
        row->put_Value(2, Variant(5.0).get());
        ASSERT_EQ(update->UpdateRow(row.get()), S_OK);
    }
    ASSERT_EQ(workspace->OpenTable(Bstr("ground.tif.vat"), again.out()), S_OK);
    ASSERT_EQ(again->GetRow(3, row.out()), S_OK);
    EXPECT_EQ(valueAt(row.get(), 2), Variant(5.0)) << "the end of the rows writes what was changed";
    ASSERT_EQ(again->Update(nullptr, update.out()), S_OK);
    ASSERT_EQ(update->NextRow(row.out()), S_OK);
    row->put_Value(2, Variant(6.0).get());
    ASSERT_EQ(update->UpdateRow(row.get()), S_OK);
    // The cursor has changed one row and is released before its end, without a Flush.
    update = nullptr;
    ASSERT_EQ(workspace->OpenTable(Bstr("ground.tif.vat"), again.out()), S_OK);
    ASSERT_EQ(again->GetRow(1, row.out()), S_OK);
    EXPECT_EQ(valueAt(row.get(), 2), Variant(6.0)) << "so does a cursor that is dropped midway";
    // A table's name mustn't lead out of the workspace's folder.
    EXPECT_EQ(workspace->OpenTable(Bstr("../secret"), again.out()), E_INVALIDARG);
    // With the extension in capitals, the table must still be listed, opened and deleted.
    std::filesystem::rename(folder + "/ground.tif.vat.dbf", folder + "/ground.tif.vat.DBF");
    Ref<IEnumDatasetName> listed;
    Ref<IDatasetName> one;
    Ref<IUnknown> opened;
    // A file that can't be read as a table mustn't make the whole listing fail. It is gone before
    // the first name is opened, so that name has to be the renamed table's.
    replaceFile(folder + "/damaged.dbf", "no table");
    ASSERT_EQ(workspace.query<IWorkspace>()->get_DatasetNames(DatasetAny, listed.out()), S_OK);
    std::filesystem::remove(folder + "/damaged.dbf");
    ASSERT_EQ(listed->Next(one.out()), S_OK);
    EXPECT_EQ(one.query<IName>()->Open(opened.out()), S_OK);
    ASSERT_EQ(opened.query<ITable>()->Update(nullptr, update.out()), S_OK);
    ASSERT_EQ(update->NextRow(row.out()), S_OK);
    // The deletion may still be waiting in the cursor when the table itself is deleted. Releasing
    // the cursor afterwards must not write the file anew, which the second DeleteTable checks by
    // failing.
    ASSERT_EQ(update->DeleteRow(), S_OK);
    ASSERT_EQ(workspace->DeleteTable(Bstr("ground.tif.vat")), S_OK);
    update = nullptr;
    EXPECT_TRUE(failed(workspace->DeleteTable(Bstr("ground.tif.vat")))) << "nothing brings it back";

    // dBASE files have no type for large integers; they are recognised by the values in the rows.
    const auto large = create<IFieldsEdit>(classes::Fields);
    large->AddField(field("Large", FieldBigInteger).get());
    ASSERT_EQ(workspaceAt("")->CreateTable(Bstr("large"), large.get(), table.out()), S_OK);
    ASSERT_EQ(table->CreateRowBuffer(row.out()), S_OK);
    // The largest 64-bit integer has 19 digits. Copying it to the dBASE folder is refused, and no
    // file of the copy may stay.
    row->put_Value(1, Variant(INT64_MAX).get());
    ASSERT_EQ(row->Store(), S_OK);
    Ref<IDataset> copy;
    EXPECT_EQ(table.query<IDataset>()->Copy(Bstr("copy"), workspace.query<IWorkspace>().get(), copy.out()),
              E_INVALIDARG);
    EXPECT_TRUE(std::filesystem::is_empty(folder));
    std::filesystem::remove_all(folder);
}

// A relative path has to be resolved when the workspace is opened; later changes of the current
// folder mustn't redirect reads or writes.
TEST(TableObjects, StayInTheirFolderWhenTheHostWorksInAnother) {
    namespace fs = std::filesystem;
    char pattern[] = "/tmp/vexa-tables-XXXXXX";
    const fs::path folder = mkdtemp(pattern), before = fs::current_path();
    // Both folders get a "data" folder, so a path resolved too late would quietly write into the
    // wrong one instead of failing. The check for an empty folder at the end catches that.
    for (const char* name : {"one", "other"}) fs::create_directories(folder / name / "data");
    // Covers both kinds of workspace: a folder of tables and a single database file.
    for (const char* place : {"data", "stones.gpkg"}) {
        fs::current_path(folder / "one");
        const Ref<IFeatureWorkspace> workspace = workspaceAt(place);
        const auto fields = create<IFieldsEdit>(classes::Fields);
        for (const auto& one : {field("OID", FieldOID), field("Weight", FieldInteger)}) fields->AddField(one.get());
        Ref<ITable> table, same;
        check(workspace->CreateTable(Bstr("Stones"), fields.get(), table.out()));
        fs::current_path(folder / "other");
        Ref<ICursor> insert;
        Ref<IRow> row;
        check(table->Insert(insert.out()));
        check(table->CreateRowBuffer(row.out()));
        int64_t id = 0;
        EXPECT_EQ(insert->InsertRow(row.get(), &id), S_OK) << place;
        EXPECT_EQ(insert->Flush(), S_OK) << place;
        EXPECT_EQ(workspace->OpenTable(Bstr("Stones"), same.out()), S_OK) << place;
    }
    EXPECT_TRUE(fs::is_empty(folder / "other" / "data"));
    // The current folder belongs to the whole process, so it is restored before the temporary one
    // is removed.
    fs::current_path(before);
    fs::remove_all(folder);
}

// The table is made without a path, so a stored reference would have nothing to lead back to.
// SaveObject has to throw and not write one.
TEST(TableObjects, RefuseToBeStoredWhereNobodyWouldFindThem) {
    const Ref<ITable> table = stones();
    EXPECT_THROW(SaveObject(table.get(), newMemoryStream().get()), Failure);
}

TEST(TableObjects, FiltersPersistAndCombine) {
    const auto filter = create<ISpatialFilter>(classes::SpatialFilter);
    filter->putref_Geometry(newEnvelope({1, 2, 3, 4}).get());
    // One object is a spatial filter and an id filter at once, and both parts have to survive
    // being stored.
    filter.query<IIDFilter>()->putref_FIDSet(newFIDSet({5, 6}).get());
    checkPersisted(filter);
    checkPersisted(newQueryFilter("A = 'b'", "ORDER BY A"));
    checkPersisted(fieldsOfStones());
    // The brackets matter because AND binds more tightly than OR: without them, a row with A = 1
    // would pass whatever its C is.
    const Ref<IQueryFilter> both =
        CombineQueryFilters(newQueryFilter("A = 1 OR B = 2").get(), newQueryFilter("C = 3").get());
    Bstr clause;
    both->get_WhereClause(clause.out());
    EXPECT_EQ(clause.str(), "(A = 1 OR B = 2) AND (C = 3)");
    // Only the clauses can be joined with AND; two filters that each bring a geometry and ids are
    // refused.
    EXPECT_THROW(CombineQueryFilters(filter.query<IQueryFilter>().get(), filter.query<IQueryFilter>().get()), Failure);
}

// Takes a row from a table into a record set, through a clone and a stream, and from there into
// another table.
TEST(TableObjects, RecordSetsTravel) {
    const Ref<ITable> table = stones();
    const Ref<IRow> row = stone(table.get(), "one", 1);
    row.query<IFeature>()->putref_Shape(newPoint({15, 50}).get());
    row->put_Value(4, Variant(std::vector<uint8_t>{1, 2}).get());
    ASSERT_EQ(row->Store(), S_OK);
    const auto records = create<IRecordSetInit>(classes::RecordSet);
    Ref<IFields> none;
    // Until a source or a table is set, there are no fields to tell of, which has its own result
    // code.
    EXPECT_EQ(records.query<IRecordSet>()->get_Fields(none.out()), E_PENDING);
    ASSERT_EQ(records->SetSourceTable(table.get(), newQueryFilter("Status = 1").get()), S_OK);
    Ref<IClone> copy;
    ASSERT_EQ(records.query<IClone>()->Clone(copy.out()), S_OK);
    // Gives the cloned record set a new, empty table. The clone must keep its row all the same.
    ASSERT_EQ(records->CreateTable(fieldsOfStones().get()), S_OK);

    checkPersisted(copy);
    const Ref<IBlobStream> memory = newMemoryStream();
    SaveObject(copy.get(), memory.get());
    // Saving leaves the stream at its end, so it has to be rewound before loading.
    memory->Seek(0, 0, nullptr);
    Ref<ITable> back, target = stones();
    ASSERT_EQ(LoadObject<IRecordSet>(memory.get())->get_Table(back.out()), S_OK);
    const Ref<IPropertySet> attributes = newPropertySet();
    // The property names are in lower case and must still match the fields Seen and Status.
    setProperty(attributes.get(), "seen", Variant(45351.5).convertedTo(VT_DATE));
    setProperty(attributes.get(), "status", 9);
    Ref<ICursor> rows;
    ASSERT_EQ(back->Search(nullptr, rows.out()), S_OK);
    // The row brings Status 1, which wins over the attribute's 9; Seen is empty in the row, so the
    // attribute fills it.
    CopyRows(rows.get(), attributes.get(), target.get());
    Ref<IRow> arrived;
    ASSERT_EQ(target->GetRow(1, arrived.out()), S_OK);
    EXPECT_EQ(valueAt(arrived.get(), 2), Variant("one"));
    EXPECT_EQ(valueAt(arrived.get(), 3), Variant(1)) << "an attribute only fills what is empty";
    EXPECT_EQ(valueAt(arrived.get(), 5).text(), Variant(45351.5).convertedTo(VT_DATE).text());
    EXPECT_TRUE(valueAt(arrived.get(), 1).object<IPoint>());

    // The source has no shape field at all, so the shape of the second copied row can come only
    // from the attributes.
    const Ref<ITable> withoutShapes = newTable(Database::inMemory().createTable("t", {.fields = {{"Name"}}}));
    ASSERT_EQ(withoutShapes->CreateRowBuffer(arrived.out()), S_OK);
    ASSERT_EQ(arrived->Store(), S_OK);
    ASSERT_EQ(withoutShapes->Search(nullptr, rows.out()), S_OK);
    setProperty(attributes.get(), "Shape", Variant(newPoint({15, 50})));
    CopyRows(rows.get(), attributes.get(), target.get());
    ASSERT_EQ(target->GetRow(2, arrived.out()), S_OK);
    EXPECT_TRUE(valueAt(arrived.get(), 1).object<IPoint>());
}

}  // namespace
}  // namespace vexa
