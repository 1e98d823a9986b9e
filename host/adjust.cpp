// Puts the images of a mosaic dataset where the ground is, by the points that they share, and back.
#include "host/bar.h"
#include "host/interrupt.h"
#include "host/registration_tables.h"

#include <algorithm>
#include <cstdio>

namespace host {
namespace {

using namespace vexa;

VARIANT flag() {
    VARIANT value{};
    value.vt = VT_BOOL;
    value.boolean = VARIANT_TRUE;
    return value;
}

// Earlier solutions stay until there is a new one.
class EarlierRows {
public:
    explicit EarlierRows(Ref<ITable> table) : table_(std::move(table)) {
        Bstr id;
        check(table_->get_OIDFieldName(id.out()), "reading a table");
        id_ = id.str();
        const auto filter = create<IQueryFilter>(classes::QueryFilter);
        check(filter->put_SubFields(id), "reading a table");
        check(filter.query<IQueryFilterDefinition>()->put_PostfixClause(Bstr("ORDER BY " + id_ + " DESC")),
              "reading a table");
        Ref<ICursor> rows;
        Ref<IRow> row;
        check(table_->Search(filter.get(), rows.out()), "reading a table");
        if (check(rows->NextRow(row.out()), "reading a table") == S_OK) check(row->get_OID(&last_), "reading a table");
    }
    ITable* table() const { return table_.get(); }
    void remove() const {
        const auto filter = create<IQueryFilter>(classes::QueryFilter);
        check(filter->put_WhereClause(Bstr(id_ + " <= " + std::to_string(last_))), "removing an earlier solution");
        check(table_->DeleteSearchedRows(filter.get()), "removing an earlier solution");
    }

private:
    Ref<ITable> table_;
    std::string id_;
    int64_t last_ = 0;
};

std::vector<std::pair<std::string, std::string>> textsIn(IPropertySet* set) {
    VARIANT names{}, values{};
    std::vector<std::pair<std::string, std::string>> texts;
    check(set->GetAllProperties(&names, &values), "reading the messages");
    const auto* keys = static_cast<const BSTR*>(names.array->data);
    for (uint32_t i = 0; i < names.array->bounds[0].count; ++i) {
        VARIANT value{};
        check(set->GetProperty(keys[i], &value), "reading the messages");
        if (value.vt == VT_BSTR) texts.emplace_back(bstrToUtf8(keys[i]), bstrToUtf8(value.text));
        VariantClear(&value);
    }
    VariantClear(&names);
    VariantClear(&values);
    return texts;
}

int64_t countOf(ITable* table, const char* where) {
    const auto filter = create<IQueryFilter>(classes::QueryFilter);
    int64_t count = 0;
    check(filter->put_WhereClause(Bstr(where)), "counting");
    check(table->RowCount(filter.get(), &count), "counting");
    return count;
}

}  // namespace

void adjustMosaic(const Arguments& arguments) {
    std::vector<std::string> words = arguments.words;
    const bool undo = std::erase(words, "--undo") > 0;
    if (words.size() != 1) throw Usage("one mosaic dataset is needed");
    const RegistrationTables tables(words[0]);
    const auto registration = create<IImageOperation>(classes::ImageRegistration);
    check(registration.query<IImageRegistration>()->SetParameter(Bstr("AdjustFootprints"), flag()), "setting up");
    constexpr int32_t byTransform = 3, reset = 2;
    constexpr double noOffset = -9999;
    const auto apply = [&](int32_t mode, ITable* solution) {
        Interrupt interrupt;
        const Bar bar;
        check(registration->ApplyAdjustment(tables.catalog().get(), nullptr, mode, solution, nullptr, nullptr, noOffset,
                                            nullptr, nullptr, &interrupt),
              "moving the images");
    };
    if (undo) {
        apply(reset, nullptr);
        std::printf(arguments.json ? "{\"undone\": true}\n" : "all images are back in their first places\n");
        return;
    }
    const Ref<ITable> points = tables.find(RegistrationTables::tiePoints);
    if (!points) throw std::runtime_error("there are no tie points yet: `vexa tiepoints` finds them");
    const EarlierRows solution(tables.open(RegistrationTables::solution)),
        solutionPoints(tables.open(RegistrationTables::solutionPoints)),
        pairs(tables.open(RegistrationTables::pairQuality));
    const auto messages = create<IPropertySet>(classes::PropertySet);
    {
        Interrupt interrupt;
        const Bar bar;
        check(registration->ComputeBlockAdjustment(tables.catalog().get(), nullptr, points.get(), nullptr,
                                                   tables.find(RegistrationTables::orientation).get(), Bstr("Frame"),
                                                   nullptr, solution.table(), solutionPoints.table(), pairs.table(),
                                                   messages.get(), &interrupt),
              "adjusting");
    }
    for (const EarlierRows* earlier : {&solution, &solutionPoints, &pairs}) earlier->remove();
    apply(byTransform, solution.table());

    const int64_t moved = countOf(tables.catalog().get(), "Alignment = 2"), all = countOf(tables.catalog().get(), "");
    const auto told = textsIn(messages.get());
    if (arguments.json) {
        std::printf("{\"adjusted\": %lld, \"images\": %lld", static_cast<long long>(moved),
                    static_cast<long long>(all));
        for (const auto& [name, text] : told) std::printf(", %s: %s", quoted(name).c_str(), quoted(text).c_str());
        std::printf("}\n");
    } else {
        for (const auto& [name, text] : told) std::printf("%s: %s\n", name.c_str(), text.c_str());
        std::printf("%lld of %lld images lie where the ground is\n", static_cast<long long>(moved),
                    static_cast<long long>(all));
    }
}

}  // namespace host
