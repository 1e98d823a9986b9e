// Functions for the rows of tables.
#pragma once

#include "host/command.h"
#include "host/values.h"

#include <vexa/image_registration.h>
#include <vexa/table.h>

#include <array>
#include <cmath>
#include <cstdio>
#include <string>
#include <utility>
#include <vector>

namespace host {

using namespace vexa;

inline Ref<IQueryFilter> where(const std::string& clause) {
    const auto filter = create<IQueryFilter>(classes::QueryFilter);
    check(filter->put_WhereClause(Bstr(clause)), "setting up");
    return filter;
}

// The highest row id; 0 for an empty table.
inline int64_t lastRowOf(ITable* table) {
    Bstr id;
    check(table->get_OIDFieldName(id.out()), "reading a table");
    const auto filter = create<IQueryFilter>(classes::QueryFilter);
    check(filter->put_SubFields(id), "reading a table");
    check(filter.query<IQueryFilterDefinition>()->put_PostfixClause(Bstr("ORDER BY " + id.str() + " DESC")),
          "reading a table");
    Ref<ICursor> rows;
    Ref<IRow> row;
    int64_t last = 0;
    check(table->Search(filter.get(), rows.out()), "reading a table");
    if (check(rows->NextRow(row.out()), "reading a table") == S_OK) check(row->get_OID(&last), "reading a table");
    return last;
}

// Replaces the rows of a table by those of a new run. The earlier rows are kept until `remove` is called at the end of
// the run. If it isn't called, the new rows are deleted, because a run that was cancelled is incomplete.
class EarlierRows {
public:
    explicit EarlierRows(Ref<ITable> table) : table_(std::move(table)), lastId_(lastRowOf(table_.get())) {
        Bstr id;
        check(table_->get_OIDFieldName(id.out()), "reading a table");
        id_ = id.str();
    }
    ~EarlierRows() {
        try {
            if (!isReplaced_) removeWhere(" > ", {});
        } catch (const std::exception& failure) {
            std::fprintf(stderr, "%s\n", failure.what());
        }
    }
    EarlierRows(const EarlierRows&) = delete;
    ITable* table() const { return table_.get(); }
    std::string newRows(const std::string& condition) const {  // the SQL clause for those of the new run
        return id_ + " > " + std::to_string(lastId_) + " AND " + condition;
    }
    int64_t countNew(const std::string& condition) const;
    void remove(const std::string& condition = {}) {  // deletes all earlier rows, or those that fit the condition
        removeWhere(" <= ", condition.empty() ? condition : " AND " + condition);
        isReplaced_ = true;
    }

private:
    void removeWhere(const char* which, const std::string& condition) const {
        check(table_->DeleteSearchedRows(where(id_ + which + std::to_string(lastId_) + condition).get()),
              "removing rows");
    }

    Ref<ITable> table_;
    std::string id_;
    int64_t lastId_ = 0;
    bool isReplaced_ = false;
};

inline std::vector<std::pair<std::string, std::string>> textsIn(IPropertySet* set) {
    Value names, values;
    std::vector<std::pair<std::string, std::string>> texts;
    check(set->GetAllProperties(names.out(), values.out()), "reading the messages");
    const auto* keys = static_cast<const BSTR*>(names.v.array->data);
    for (uint32_t i = 0; i < names.v.array->bounds[0].count; ++i) {
        Value value;
        check(set->GetProperty(keys[i], value.out()), "reading the messages");
        if (value.v.vt == VT_BSTR) texts.emplace_back(bstrToUtf8(keys[i]), bstrToUtf8(value.v.text));
    }
    return texts;
}

// The images that a registration left out: their ids, and the reason.
inline std::vector<std::pair<std::string, std::string>> leftOutOf(IUnknown* registration) {
    Value found;
    check(queryAs<IImageRegistration>(registration)->GetParameter(Bstr("ReturnValues"), found.out()),
          "reading what was left out");
    const auto images = found.object<IPropertySet>();
    return images ? textsIn(images.get()) : std::vector<std::pair<std::string, std::string>>();
}

inline std::string asJson(const std::vector<std::pair<std::string, std::string>>& texts) {
    std::string json = "{";
    for (const auto& [name, text] : texts)
        json += (json.size() > 1 ? ", " : "") + host::quoted(name) + ": " + host::quoted(text);
    return json + "}";
}

inline int64_t countOf(ITable* table, const std::string& condition) {
    int64_t count = 0;
    check(table->RowCount(where(condition).get(), &count), "counting");
    return count;
}

// Calls `take` with the id of each row and the numbers in these fields. Empty fields and texts give not-a-number.
template<size_t count>
void eachRow(ITable* table, const std::string& condition, const std::array<const char*, count>& fields, auto&& take) {
    constexpr auto doing = "reading a table";
    std::array<int32_t, count> places{};
    Bstr idField;
    check(table->get_OIDFieldName(idField.out()), doing);
    std::string needed = idField.str();  // reading shapes and the like would take most of the time
    for (size_t i = 0; i < count; ++i) {
        check(table->FindField(Bstr(fields[i]), &places[i]), doing);
        needed += std::string(", ") + fields[i];
    }
    const auto filter = where(condition);
    check(filter->put_SubFields(Bstr(needed)), doing);
    Ref<ICursor> rows;
    check(table->Search(filter.get(), rows.out()), doing);
    for (Ref<IRow> row; check(rows->NextRow(row.out()), doing) == S_OK; row = nullptr) {
        std::array<double, count> numbers{};
        for (size_t i = 0; i < count; ++i) {
            Value value;
            check(row->get_Value(places[i], value.out()), doing);
            numbers[i] = value.v.vt == VT_R8   ? value.v.r8
                         : value.v.vt == VT_I8 ? static_cast<double>(value.v.i8)
                         : value.v.vt == VT_I4 ? value.v.i4
                                               : NAN;
        }
        int64_t id = 0;
        check(row->get_OID(&id), doing);
        take(id, numbers);
    }
}

inline std::vector<std::string> textsIn(IStringArray* array) {
    int32_t count = 0;
    check(array->get_Count(&count), "reading the answer");
    std::vector<std::string> texts;
    for (int32_t i = 0; i < count; ++i) {
        Bstr text;
        check(array->get_Element(i, text.out()), "reading the answer");
        texts.push_back(text.str());
    }
    return texts;
}

inline std::string firstFewOf(const std::vector<std::string>& names, size_t most = 5) {
    std::string text;
    for (size_t i = 0; i < names.size() && i < most; ++i) text += (i ? ", " : "") + names[i];
    return names.size() > most ? text + " and " + std::to_string(names.size() - most) + " more" : text;
}

inline int64_t EarlierRows::countNew(const std::string& condition) const {
    return countOf(table_.get(), newRows(condition));
}

}  // namespace host
