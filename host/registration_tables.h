// The tables of an adjustment in the mosaic dataset's own file: City_TiePoints, City_Orientation, City_Solution,
// City_SolutionPoints and City_PairQuality. All commands find them by this class, so that each can use the results of
// the others.
#pragma once

#include "host/rows.h"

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
        name_ = name.str();  // "QMD_City_CAT", even if the file was renamed
        if (name_.starts_with("QMD_") && name_.ends_with("_CAT") && name_.size() > 8)
            name_ = name_.substr(4, name_.size() - 8);
    }

    const vexa::Ref<vexa::IMosaicDataset>& mosaic() const { return mosaic_; }
    const vexa::Ref<vexa::IFeatureClass>& catalog() const { return catalog_; }

    vexa::Ref<vexa::ITable> find(Kind kind) const {  // null if no command has created the table yet
        vexa::Ref<vexa::ITable> table;
        return workspace_.query<vexa::IFeatureWorkspace>()->OpenTable(vexa::Bstr(nameOf(kind)), table.out()) ==
                       vexa::S_OK
                   ? table
                   : nullptr;
    }
    // Also null when the adjustment was undone: its tables are kept, but the images are at other places.
    vexa::Ref<vexa::ITable> findInForce(Kind kind) const {
        int32_t field = -1;
        check(catalog_->FindField(vexa::Bstr("Alignment"), &field), "reading the catalog");
        return field >= 0 && countOf(catalog_.get(), "Alignment = 2") > 0 ? find(kind) : nullptr;
    }
    vexa::Ref<vexa::ITable> open(Kind kind) const {  // creates the table if needed
        const vexa::Ref<vexa::ITable> table = find(kind);
        if (!table) return make(kind, nameOf(kind));
        // Creates and discards a trial table, so that missing rights to write are reported before the work and not
        // after it.
        const Trial trial(workspace_.query<vexa::IFeatureWorkspace>());
        make(kind, nameOf(kind) + "_Trial");
        return table;
    }

private:
    class Trial {  // a transaction that is always rolled back
    public:
        explicit Trial(vexa::Ref<vexa::IFeatureWorkspace> workspace) : workspace_(std::move(workspace)) {
            check(workspace_->StartTransaction(), "writing into the mosaic dataset");
        }
        ~Trial() { workspace_->AbortTransaction(); }
        Trial(const Trial&) = delete;

    private:
        vexa::Ref<vexa::IFeatureWorkspace> workspace_;
    };

    vexa::Ref<vexa::ITable> make(Kind kind, const std::string& name) const {
        using namespace vexa;
        constexpr decltype(&IImageOperation::CreateTiePointTable) makers[]{
            &IImageOperation::CreateTiePointTable, &IImageOperation::CreateOrientationTable,
            &IImageOperation::CreateSolutionTable, &IImageOperation::CreateSolutionPointTable,
            &IImageOperation::CreatePairQualityTable};
        const auto registration = create<IImageOperation>(classes::ImageRegistration);
        Ref<ITable> table;
        // Read before the call, because builds with GCC's sanitizer would use the first element for each kind.
        const auto maker = makers[kind];
        check((registration.get()->*maker)(workspace_.get(), Bstr(name), reference_.get(), nullptr, table.out()),
              "making " + name);
        return table;
    }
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

// The type of adjustment for the images of a mosaic dataset: "Frame" or "RPC", by the first image with a sensor model,
// or "POLYORD0" if all images are already on the map. Then images are only shifted, and no heights are computed.
std::string adjustmentOf(const std::string& catalog);

}  // namespace host
