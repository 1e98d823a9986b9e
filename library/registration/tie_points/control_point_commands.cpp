// Makes the commands that compare images of a catalog with a reference: one for each block.
#include <vexa/image_points.h>
#include <vexa/mosaic.h>
#include <vexa/raster_dataset.h>

#include "command/batcher.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "registration/tie_points/catalog_survey.h"
#include "registration/tie_points/control_planner.h"

namespace vexa {
namespace {

// Init() surveys the catalog and builds the plan, and Next() packs the plan's blocks into commands
// until none is left. The plan knows images only by index: those of the catalog in survey_.images,
// those of the reference in references_. So these three are replaced together, and their order
// must not change in between.
class ControlPointCommands final : public Object<ControlPointCommands, IControlPointCommands, ILeftOut> {
public:
    static constexpr Guid clsid = classes::ControlPointCommands;
    static constexpr auto className = "ControlPointCommands";
    static constexpr bool raisesErrors = true;

    // The plan keeps its own copy of the options, so a value set after Init() has no effect until
    // Init() is called again.
    PROPERTY(int32_t, SampleBlockCount, options_.blockCount);
    PROPERTY(int32_t, SampleBlockSize, options_.blockSize);
    PROPERTY(int32_t, BlockSelectionMode, mode_);
    PROPERTY(int32_t, MinimumMatchBlocks, options_.enoughMatched);
    HRESULT get_LeftOut(IPropertySet** images) override { return give(images, survey_.reasonsByID); }
    // The number is compared with the plan's current window, the same that take() puts into the
    // item. A match reported for an earlier window changes nothing, and before Init() the call
    // does nothing.
    HRESULT AddMatchedBlock(int32_t command) override {
        if (plan_) plan_->addMatched(command);
        return S_OK;
    }

    HRESULT Init(BSTR name, IPropertySet* pattern, IFeatureClass* catalog, IQueryFilter* filter,
                 IUnknown* reference) override {
        if (!name || !*name || !queryAs<IRasterCatalog>(catalog) || !reference) return E_INVALIDARG;
        return guarded([&] {
            name_ = bstrToUtf8(name);
            pattern_ = copyOfValues(pattern);
            setProperty(pattern_.get(), "ServerObjectName", Variant());  // commands that have it couldn't be stored
            // Dropped before the steps that can fail. If one of them does, Next() returns E_FAIL
            // instead of using the old plan with a new survey.
            plan_.reset();
            const CatalogImages images(catalog, filter);
            survey_ = CatalogSurvey::of(images);
            map_ = newReference(images.reference());
            std::vector<Shape> areas;  // of the images, then of the reference
            std::vector<double> cellSizes;
            // Both lists follow the order of survey_.images, because the plan's cell sizes and the
            // indices in its blocks rely on it.
            for (const PlannedImage& image : survey_.images) {
                areas.push_back(image.footprint);
                cellSizes.push_back(image.cellSize);
            }

            references_.clear();
            const Ref<IFeatureClass> referenceCatalog = catalogBehind(reference);
            if (referenceCatalog.query<IRasterCatalog>()) {
                const CatalogImages all(referenceCatalog.get(), withoutSetAside(referenceCatalog.get(), nullptr).get());
                CatalogSurvey survey = CatalogSurvey::of(all);
                const Projection projection(all.reference(), images.reference());
                // Each footprint is brought into the reference of the catalog and gets its name at
                // the same index, which is how take() finds the raster of a block.
                for (const PlannedImage& image : survey.images) {
                    areas.push_back(projected(image.footprint, projection));
                    references_.push_back(survey.names.at(image.id));
                }
            } else {
                const auto dataset = queryAs<IRasterDataset>(reference);
                if (!dataset) fail(E_INVALIDARG, "The reference is neither a raster nor a catalog of them.");
                Ref<IEnvelope> extent;
                Ref<IName> own;
                check(dataset.query<IGeoDataset>()->get_Extent(extent.out()));
                check(dataset.query<IDataset>()->get_FullName(own.out()));
                // The extent of a single raster is the only area, so its name is entry 0, the
                // index that the plan gives for a reference that isn't a catalog.
                areas.push_back(shapeIn(extent.query<IGeometry>().get(), map_.get()));
                references_.emplace_back(own);
            }
            // Any other mode draws the blocks at random.
            options_.startsInOrder = mode_ == 2;
            areas = besideEachOther(areas, images.reference());
            // cellSizes has one entry for each image of the catalog, so its size marks where the
            // reference begins: with 5 images and 2 of the reference, areas 0 to 4 are footprints
            // and 5 and 6 the reference.
            const auto known = areas.begin() + static_cast<ptrdiff_t>(cellSizes.size());
            plan_.emplace(std::vector(areas.begin(), known), cellSizes, std::vector(known, areas.end()),
                          referenceCatalog.query<IRasterCatalog>() != nullptr, options_);
            status_.Reset();
            // Progress counts windows, not blocks, since the number of blocks isn't known
            // beforehand.
            status_.FireStart(static_cast<int64_t>(plan_->size()), messageText(message::extractingControlPoints));
        });
    }

    HRESULT Next(IRasterCommand** command) override {
        if (!command) return E_POINTER;
        *command = nullptr;
        if (!plan_) return E_FAIL;
        return guarded([&] {
            // The batcher lives for one call only. What has been handed out is remembered by
            // plan_, so the next call goes on from there.
            const HRESULT result =
                Batcher(name_, pattern_.get()).next([&](Batcher::Item& item) { return take(item); }, command);
            if (result == S_FALSE) status_.Reset();
            return result;
        });
    }

private:
    bool take(Batcher::Item& item) {
        ControlPointPlan::Block block;
        if (!plan_->nextBlock(block)) return false;
        // Windows count from 1, so this is the number of windows begun before this one.
        status_.FirePosition(block.window - 1);
        const auto rasters = create<IVariantArray>(classes::VariantArray);
        // ids and rasters run in parallel: images 12 and 15 give the ids 0, 12 and 15, with the
        // reference's raster first.
        std::vector<int32_t> ids{0};  // 0 stands for the reference on the ground
        check(rasters->Add(references_[block.reference]));
        for (const size_t i : block.images) {
            ids.push_back(survey_.images[i].id);
            check(rasters->Add(survey_.names.at(ids.back())));
        }
        // Every item gets its own copy of the pattern, as the values set below differ from block
        // to block.
        item = {block.window, copyOfValues(pattern_.get())};
        // ids[1] is the first image of the block. It exists because the plan returns only blocks
        // that at least one image sees.
        const auto set = [&](const char* name, const Variant& value) { setProperty(item.argument.get(), name, value); };
        set("Rasters", Variant(rasters));
        set("ImageIDs", Variant(newLongArray(ids)));
        set("Extent", Variant(newEnvelope(survey_.onMap(block.extent, ids[1]), map_.get())));
        set("SampleBlockSize", std::max(block.columns, block.rows));
        set("nColumns", block.columns);
        set("nRows", block.rows);
        return true;
    }

    ControlOptions options_;
    int32_t mode_ = 1;

    std::string name_;
    Ref<IPropertySet> pattern_;
    Ref<ISpatialReference> map_;
    CatalogSurvey survey_;
    std::vector<Variant> references_;
    // Empty until Init() has succeeded.
    std::optional<ControlPointPlan> plan_;
    RasterStatusHelper status_;
};
REGISTER_CLASS(ControlPointCommands);

}  // namespace
}  // namespace vexa
