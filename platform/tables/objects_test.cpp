#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/core/persisted_check.h"
#include "platform/geometry/objects.h"
#include "platform/tables/objects.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

Ref<IField> field(const char* name, vexaFieldType type) {
    const auto made = create<IField>(classes::Field);
    made->put_Name(Bstr(name));
    made->put_Type(type);
    return made;
}

Ref<ITable> stones() {
    const auto fields = create<IFields>(classes::Fields);
    const Ref<IField> shape = field("Shape", FieldGeometry);
    shape->put_GeometryType(GeometryPoint);
    shape->putref_SpatialReference(newReference(SpatialReference::fromCode(4326)).get());
    for (const auto& one : {shape, field("Name", FieldString), field("Status", FieldInteger), field("Data", FieldBlob)}) fields->AddField(one.get());
    Ref<IFeatureWorkspace> workspace;
    check(create<ITableWorkspaceFactory>(classes::TableWorkspaceFactory)->Open(nullptr, VARIANT_TRUE, workspace.out()));
    Ref<ITable> table;
    check(workspace->CreateTable(Bstr("Stones"), fields.get(), table.out()));
    return table;
}

TEST(TableObjects, TakeGiveAndFind) {
    const Ref<ITable> table = stones();
    EXPECT_TRUE(table.query<IFeatureClass>());
    Ref<ICursor> insert;
    ASSERT_EQ(table->Insert(insert.out()), S_OK);
    const Ref<ISpatialReference> utm = newReference(SpatialReference::fromCode(32633));
    for (int i = 0; i < 10; ++i) {
        Ref<IRow> row;
        table->CreateRowBuffer(row.out());
        row.query<IFeature>()->putref_Shape(newPoint({500000 + i * 1000.0, 5600000}, utm.get()).get());
        row->put_Value(2, Variant("s" + std::to_string(i)).get());
        row->put_Value(3, Variant(0).get());
        row->put_Value(4, Variant(std::vector<uint8_t>{1, 2}).get());
        int64_t id = 0;
        ASSERT_EQ(insert->InsertRow(row.get(), &id), S_OK);
        EXPECT_EQ(id, i + 1);
    }
    ASSERT_EQ(insert->Flush(), S_OK);

    const auto near = create<ISpatialFilter>(classes::SpatialFilter);
    near->putref_Geometry(newEnvelope({499000, 5599000, 503500, 5601000}, utm.get()).get());
    near.query<IQueryFilter>()->put_WhereClause(Bstr("Name <> 's1'"));
    int64_t count = 0;
    ASSERT_EQ(table->RowCount(near.query<IQueryFilter>().get(), &count), S_OK);
    EXPECT_EQ(count, 3);

    // Each update takes its row out of the selection.
    Ref<ICursor> update;
    ASSERT_EQ(table->Update(newQueryFilter("Status = 0", "ORDER BY Name DESC").get(), update.out()), S_OK);
    Ref<IRow> row;
    std::string names;
    for (HRESULT next; (next = update->NextRow(row.out())) != S_FALSE;) {
        ASSERT_EQ(next, S_OK);
        Variant name;
        row->get_Value(2, name.out());
        names += name.text()[1];
        row->put_Value(3, Variant(1).get());
        ASSERT_EQ(update->UpdateRow(row.get()), S_OK);
    }
    EXPECT_EQ(names, "9876543210");
    update->Flush();
    table->RowCount(newQueryFilter("Status = 1").get(), &count);
    EXPECT_EQ(count, 10);
    Variant data;
    table->GetRow(4, row.out());
    row->get_Value(4, data.out());
    EXPECT_TRUE(data.object<IBlobStream>());
    EXPECT_EQ(table->Search(newQueryFilter("Status = ").get(), update.out()), E_INVALID_CLAUSE);
    Ref<ICursor> search;
    table->Search(nullptr, search.out());
    search->NextRow(row.out());
    EXPECT_EQ(search->DeleteRow(), E_ACCESSDENIED);
}

// Longer names first; the next field is only asked when this one settles nothing.
class ByLength final : public Object<ByLength, ITableSortCallBack> {
public:
    HRESULT Compare(VARIANT a, VARIANT b, int32_t, int32_t place, int32_t* result) override {
        asked[place]++;
        *result = place == 0 ? static_cast<int32_t>(Variant(b).text().size()) - static_cast<int32_t>(Variant(a).text().size()) : Variant(a).as<int32_t>() - Variant(b).as<int32_t>();
        return S_OK;
    }
    int asked[2] = {};
};

TEST(TableObjects, SortAndSelect) {
    const Ref<ITable> table = stones();
    for (const auto& [name, status] : {std::pair{"aa", 2}, {"b", 1}, {"cc", 1}, {"dddd", 5}}) {
        Ref<IRow> row;
        table->CreateRowBuffer(row.out());
        row->put_Value(2, Variant(name).get());
        row->put_Value(3, Variant(status).get());
        ASSERT_EQ(row->Store(), S_OK);
    }
    const auto sort = create<ITableSort>(classes::TableSort);
    sort->putref_Table(table.get());
    sort->put_Fields(Bstr("name, Status"));
    const Ref<ByLength> order = make<ByLength>();
    sort->putref_Compare(order.get());
    ASSERT_EQ(sort->Sort(), S_OK);
    Ref<ICursor> rows;
    sort->get_Rows(rows.out());
    std::string ids;
    for (Ref<IRow> row; rows->NextRow(row.out()) == S_OK;) {
        int64_t id;
        row->get_OID(&id);
        ids += std::to_string(id);
    }
    EXPECT_EQ(ids, "4312");
    EXPECT_LT(order->asked[1], order->asked[0]);

    Ref<ISelectionSet> ones, some;
    ASSERT_EQ(table->Select(newQueryFilter("Status = 1").get(), ones.out()), S_OK);
    ASSERT_EQ(ones->Select(newQueryFilter("Name = 'cc' OR Name = 'aa'").get(), some.out()), S_OK);
    Ref<IFIDSet> set;
    some->get_IDs(set.out());
    EXPECT_EQ(idsOf(set.get()), std::vector<int64_t>{3});
    Ref<IFIDSet> rest;
    newFIDSet({1, 2, 3, 3}).query<IFIDSetOperations>()->Difference(set.get(), rest.out());
    EXPECT_EQ(idsOf(rest.get()), (std::vector<int64_t>{1, 2}));
}

TEST(TableObjects, FiltersPersistAndCombine) {
    const auto filter = create<ISpatialFilter>(classes::SpatialFilter);
    filter->putref_Geometry(newEnvelope({1, 2, 3, 4}).get());
    filter.query<IIDFilter>()->putref_FIDSet(newFIDSet({5, 6}).get());
    checkPersisted(filter);
    checkPersisted(newQueryFilter("A = 'b'", "ORDER BY A"));
    checkPersisted(field("Name", FieldString));
    const Ref<IQueryFilter> both = CombineQueryFilters(newQueryFilter("A = 1 OR B = 2").get(), newQueryFilter("C = 3").get());
    Bstr clause;
    both->get_WhereClause(clause.out());
    EXPECT_EQ(clause.str(), "(A = 1 OR B = 2) AND (C = 3)");
}

}  // namespace
}  // namespace vexa
