// The tables that an adjustment of a mosaic dataset goes through, in its own file: City_TiePoints, City_Orientation, City_Solution,
// City_SolutionPoints and City_PairQuality. All commands find them here, and so what one has made.
#pragma once

#include <vexa/host.h>
#include <vexa/image_registration.h>
#include <vexa/mosaic.h>

#include <string>

namespace host {

class RegistrationTables {
public:
    enum Kind { tiePoints, orientation, solution, solutionPoints, pairQuality };

    explicit RegistrationTables(const std::string& path) {
        using namespace vexa;
        mosaic_ = create<IMosaicDataset>(classes::MosaicDataset);
        check(mosaic_->Open(Bstr(path)), "opening " + path);
        Ref<IWorkspace> workspace;
        Bstr name;
        check(mosaic_->get_Catalog(catalog_.out()), "opening the catalog");
        check(catalog_.query<IDataset>()->get_Workspace(workspace.out()), "opening the catalog");
        check(catalog_.query<IDataset>()->get_Name(name.out()), "opening the catalog");
        check(catalog_.query<IGeoDataset>()->get_SpatialReference(reference_.out()), "reading the reference");
        workspace_ = workspace;
        name_ = name.str();  // "QMD_City_CAT", whatever the file is called by now
        if (name_.starts_with("QMD_") && name_.ends_with("_CAT") && name_.size() > 8)
            name_ = name_.substr(4, name_.size() - 8);
    }

    const vexa::Ref<vexa::IMosaicDataset>& mosaic() const { return mosaic_; }
    const vexa::Ref<vexa::IFeatureClass>& catalog() const { return catalog_; }

    vexa::Ref<vexa::ITable> find(Kind kind) const {  // null when no command has made it yet
        vexa::Ref<vexa::ITable> table;
        return workspace_.query<vexa::IFeatureWorkspace>()->OpenTable(vexa::Bstr(nameOf(kind)), table.out()) ==
                       vexa::S_OK
                   ? table
                   : nullptr;
    }
    vexa::Ref<vexa::ITable> open(Kind kind) const {  // makes it when it isn't there
        using namespace vexa;
        if (Ref<ITable> table = find(kind)) return table;
        constexpr decltype(&IImageOperation::CreateTiePointTable) makers[]{
            &IImageOperation::CreateTiePointTable, &IImageOperation::CreateOrientationTable,
            &IImageOperation::CreateSolutionTable, &IImageOperation::CreateSolutionPointTable,
            &IImageOperation::CreatePairQualityTable};
        const auto registration = create<IImageOperation>(classes::ImageRegistration);
        Ref<ITable> table;
        check((registration.get()->*makers[kind])(workspace_.get(), Bstr(nameOf(kind)), reference_.get(), nullptr,
                                                  table.out()),
              "making " + nameOf(kind));
        return table;
    }

private:
    std::string nameOf(Kind kind) const {
        constexpr const char* names[]{"_TiePoints", "_Orientation", "_Solution", "_SolutionPoints", "_PairQuality"};
        return name_ + names[kind];
    }
    vexa::Ref<vexa::IMosaicDataset> mosaic_;
    vexa::Ref<vexa::IFeatureClass> catalog_;
    vexa::Ref<vexa::IWorkspace> workspace_;
    vexa::Ref<vexa::ISpatialReference> reference_;
    std::string name_;
};

// What stands in a table already stays until there is something new.
class EarlierRows {
public:
    explicit EarlierRows(vexa::Ref<vexa::ITable> table) : table_(std::move(table)) {
        vexa::Bstr id;
        check(table_->get_OIDFieldName(id.out()), "reading a table");
        id_ = id.str();
        const auto filter = create<vexa::IQueryFilter>(vexa::classes::QueryFilter);
        check(filter->put_SubFields(id), "reading a table");
        check(filter.query<vexa::IQueryFilterDefinition>()->put_PostfixClause(vexa::Bstr("ORDER BY " + id_ + " DESC")),
              "reading a table");
        vexa::Ref<vexa::ICursor> rows;
        vexa::Ref<vexa::IRow> row;
        check(table_->Search(filter.get(), rows.out()), "reading a table");
        if (check(rows->NextRow(row.out()), "reading a table") == vexa::S_OK)
            check(row->get_OID(&last_), "reading a table");
    }
    vexa::ITable* table() const { return table_.get(); }
    void remove(const std::string& condition = {}) const {  // all of it, or what fits
        const auto filter = create<vexa::IQueryFilter>(vexa::classes::QueryFilter);
        const std::string earlier = id_ + " <= " + std::to_string(last_);
        check(filter->put_WhereClause(vexa::Bstr(condition.empty() ? earlier : earlier + " AND " + condition)),
              "removing earlier rows");
        check(table_->DeleteSearchedRows(filter.get()), "removing earlier rows");
    }

private:
    vexa::Ref<vexa::ITable> table_;
    std::string id_;
    int64_t last_ = 0;
};

inline std::vector<std::pair<std::string, std::string>> textsIn(vexa::IPropertySet* set) {
    vexa::VARIANT names{}, values{};
    std::vector<std::pair<std::string, std::string>> texts;
    check(set->GetAllProperties(&names, &values), "reading the messages");
    const auto* keys = static_cast<const vexa::BSTR*>(names.array->data);
    for (uint32_t i = 0; i < names.array->bounds[0].count; ++i) {
        vexa::VARIANT value{};
        check(set->GetProperty(keys[i], &value), "reading the messages");
        if (value.vt == vexa::VT_BSTR) texts.emplace_back(vexa::bstrToUtf8(keys[i]), vexa::bstrToUtf8(value.text));
        vexa::VariantClear(&value);
    }
    vexa::VariantClear(&names);
    vexa::VariantClear(&values);
    return texts;
}

inline int64_t countOf(vexa::ITable* table, const char* where) {
    const auto filter = create<vexa::IQueryFilter>(vexa::classes::QueryFilter);
    int64_t count = 0;
    check(filter->put_WhereClause(vexa::Bstr(where)), "counting");
    check(table->RowCount(filter.get(), &count), "counting");
    return count;
}

}  // namespace host
