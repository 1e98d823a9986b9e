// A selection of rows in any table, including tables of a host's own class. The ids are stored here, and the table does
// the searching.
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/tables/objects.h"

namespace vexa {
namespace {

class SelectionSet final : public Object<SelectionSet, ISelectionSet2, ISelectionSetInit> {
public:
    static constexpr Guid clsid = classes::SelectionSet;
    static constexpr auto className = "SelectionSet";

    HRESULT Init(ITable* table, IQueryFilter* filter) override {
        if (!table) return E_POINTER;
        return guarded([&] {
            ids_ = newFIDSet(idsOf(table, filter));
            table_ = Ref(table);
        });
    }
    HRESULT get_Target(ITable** table) override { return give(table, table_); }
    HRESULT get_Count(int64_t* count) override { return ids_ ? ids_->get_Count(count) : E_PENDING; }
    HRESULT get_IDs(IFIDSet** ids) override { return ids_ ? give(ids, ids_) : E_PENDING; }
    HRESULT Search(IQueryFilter* filter, ICursor** cursor) override {
        if (!table_) return E_PENDING;
        return guarded([&] {
            const std::vector<int64_t> ids = idsOf(ids_.get());
            // Some tables take a filter with an empty list of ids for one that selects all rows, so an empty selection
            // is read by its ids.
            return ids.empty() ? table_->GetRows(Variant(ids), cursor)
                               : table_->Search(filterWithin(filter, ids).get(), cursor);
        });
    }
    HRESULT Select(IQueryFilter* filter, ISelectionSet** selection) override {
        if (!table_) return E_PENDING;
        return guarded([&] {
            const Ref<SelectionSet> made = make<SelectionSet>();
            Ref<ICursor> rows;
            check(Search(filter, rows.out()));
            made->table_ = table_;
            made->ids_ = newFIDSet(idsOf(rows.get()));
            return give(selection, made);
        });
    }

private:
    Ref<ITable> table_;
    Ref<IFIDSet> ids_;
};
REGISTER_CLASS(SelectionSet);

}  // namespace

std::vector<int64_t> idsOf(ICursor* rows) {
    std::vector<int64_t> ids;
    for (Ref<IRow> row; check(rows->NextRow(row.out())) == S_OK; row = nullptr)
        check(row->get_OID(&ids.emplace_back()));
    return ids;
}
std::vector<int64_t> idsOf(ITable* table, IQueryFilter* filter) {
    Ref<ICursor> rows;
    check(table->Search(filter, rows.out()));
    return idsOf(rows.get());
}

}  // namespace vexa
