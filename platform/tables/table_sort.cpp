// Sorts the rows of any table by fields, or by a comparison of the caller.
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/path.h"
#include "platform/tables/objects.h"

#include <algorithm>

namespace vexa {
namespace {

// A cursor over the sorted rows.
class SortedRows final : public Object<SortedRows, ICursor> {
public:
    SortedRows(const Ref<ITable>& table, std::vector<Ref<IRow>> rows) : table_(table), rows_(std::move(rows)) {}
    HRESULT FindField(BSTR name, int32_t* index) override { return table_->FindField(name, index); }
    HRESULT get_Fields(IFields** fields) override { return table_->get_Fields(fields); }
    HRESULT NextRow(IRow** row) override {
        if (!row) return E_POINTER;
        *row = nullptr;
        return nextIndex_ < rows_.size() ? give(row, rows_[nextIndex_++]) : S_FALSE;
    }
    HRESULT UpdateRow(IRow*) override { return E_READ_ONLY_CURSOR; }
    HRESULT DeleteRow() override { return E_READ_ONLY_CURSOR; }
    HRESULT InsertRow(IRow*, int64_t*) override { return E_READ_ONLY_CURSOR; }
    HRESULT Flush() override { return E_READ_ONLY_CURSOR; }

private:
    Ref<ITable> table_;
    std::vector<Ref<IRow>> rows_;
    size_t nextIndex_ = 0;
};

// The fields are set first, then their directions, then Sort is called, then get_Rows. Setting the
// fields again makes every key ascending, and a change of keys after Sort takes effect at the next
// Sort.
class TableSort final : public Object<TableSort, ITableSort> {
public:
    static constexpr Guid clsid = classes::TableSort;
    static constexpr auto className = "TableSort";

    HRESULT putref_Table(ITable* table) override { return table_ = Ref(table), S_OK; }
    HRESULT putref_QueryFilter(IQueryFilter* filter) override { return filter_ = Ref(filter), S_OK; }
    HRESULT put_Fields(BSTR names) override {
        return guarded([&] {
            keys_.clear();
            for (const std::string& name : splitList(bstrToUtf8(names), ",")) keys_.push_back({name});
        });
    }
    HRESULT put_Ascending(BSTR field, VARIANT_BOOL ascending) override {
        return guarded([&] {
            const std::string name = bstrToUtf8(field);
            // Changes the first key of that name; a name that isn't among the keys is refused.
            for (Key& key : keys_)
                if (equalNoCase(key.name, name)) return key.ascending = ascending != 0, S_OK;
            return E_INVALIDARG;
        });
    }
    HRESULT putref_Compare(ITableSortCallBack* callBack) override { return callBack_ = Ref(callBack), S_OK; }

    HRESULT Sort() override {
        if (!table_) return E_PENDING;
        return guarded([&] {
            // The indexes are looked up at each Sort, as the table may have been set after the
            // fields.
            for (Key& key : keys_)
                if ((key.field = fieldIndex(table_.get(), key.name)) < 0)
                    fail(E_NO_SUCH_FIELD, "There is no field " + key.name + " to sort by.");
            // Holds a row with its key values, read once, so that comparisons don't fetch them
            // again.
            struct Line {
                Ref<IRow> row;
                std::vector<Variant> keys;
            };
            std::vector<Line> lines;
            Ref<ICursor> rows;
            check(table_->Search(filter_.get(), rows.out()));
            // S_FALSE, the end of the cursor, passes check and ends the loop.
            for (Ref<IRow> row; check(rows->NextRow(row.out())) == S_OK;) {
                Line line{row, {}};
                for (const Key& key : keys_) check(row->get_Value(key.field, line.keys.emplace_back().out()));
                lines.push_back(std::move(line));
            }
            // Merge sort is safe with inconsistent comparisons: a faulty call-back gives an arbitrary order, not a
            // crash.
            std::stable_sort(lines.begin(), lines.end(), [&](const Line& a, const Line& b) {
                // The first key that differs decides. Rows equal in all keys keep the order of the
                // search, as the sort is stable; without keys that is the whole order.
                for (size_t i = 0; i < keys_.size(); ++i)
                    if (const int order = compare(a.keys[i], b.keys[i], i); order != 0)
                        return keys_[i].ascending ? order < 0 : order > 0;
                return false;
            });
            // The old result is replaced after reading and sorting have succeeded, so a Sort that
            // fails there keeps the previous rows.
            sortedRows_.emplace();
            for (Line& line : lines) sortedRows_->push_back(std::move(line.row));
        });
    }
    HRESULT get_Rows(ICursor** rows) override {
        if (!sortedRows_) return E_PENDING;
        // The cursor gets its own copy of the list, so a later Sort or a second cursor doesn't
        // disturb it.
        return guarded([&] { return give(rows, make<SortedRows>(table_, *sortedRows_)); });
    }

private:
    struct Key {
        std::string name;
        bool ascending = true;
        int32_t field = -1;
    };
    // Negative means that a comes first. A call-back replaces the rules below, but Sort still
    // turns its answer round for a descending key.
    int compare(const Variant& a, const Variant& b, size_t place) const {
        int32_t order = 0;
        if (callBack_) {
            check(callBack_->Compare(a.get(), b.get(), keys_[place].field, static_cast<int32_t>(place), &order));
            return order;
        }
        // An empty a against a filled b gives 0 - 1 = -1, and two empty ones give 0. In a
        // descending key the empty ones therefore come last.
        if (a.empty() || b.empty())
            return static_cast<int>(b.empty()) - static_cast<int>(a.empty());  // rows without a value come first
        if (a.type() == VT_BSTR || b.type() == VT_BSTR) return a.text().compare(b.text());
        // 64-bit integers aren't turned into doubles, which can't tell 9007199254740992 from
        // 9007199254740993. The type of a is enough, as both values come from the same field.
        if (a.type() == VT_I8) {
            const int64_t x = a.as<int64_t>(), y = b.as<int64_t>();
            return x < y ? -1 : x > y;
        }
        // A NaN is neither less nor greater, so it counts as equal to every number.
        const double x = a.as<double>(), y = b.as<double>();
        return x < y ? -1 : x > y;
    }
    Ref<ITable> table_;
    Ref<IQueryFilter> filter_;
    Ref<ITableSortCallBack> callBack_;
    std::vector<Key> keys_;
    // Has no value until a Sort succeeds, which keeps "not sorted yet" apart from "sorted, but no
    // rows found".
    std::optional<std::vector<Ref<IRow>>> sortedRows_;
};
REGISTER_CLASS(TableSort);

}  // namespace

// The index stays -1 if FindField leaves it alone, and Sort takes a negative one as a missing
// field.
int32_t fieldIndex(ITable* table, std::string_view name) {
    int32_t index = -1;
    check(table->FindField(Bstr(name), &index));
    return index;
}

}  // namespace vexa
