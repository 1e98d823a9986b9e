// Builds the image space of a dataset from its transform, cells and extent in the map.
#include <vexa/function_raster.h>
#include <vexa/image_space.h>
#include <vexa/mosaic.h>
#include <vexa/multidimensional.h>
#include <vexa/raster_dataset.h>
#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/numbers.h"
#include "platform/core/containers.h"
#include "platform/core/record.h"
#include "platform/function_rasters/foreach_dataset.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/raster_grid.h"
#include "xform/through.h"
#include "xform/transform_chain.h"

#include <numbers>

namespace vexa {
namespace {

// A counterclockwise rotation, with the name by which image spaces recognise this step.
Ref<IGeodataXform> turnAbout(Coord centre, double degrees) {
    // The rotation turns about the origin, so the centre is moved there first and back afterwards.
    // With the centre (100, 50) and 90 degrees, the point (110, 50) becomes (10, 0), then (0, 10),
    // and ends at (100, 60).
    const auto affine = create<IPlanarAffine>(classes::PlanarAffine);
    check(affine->Move(-centre.x, -centre.y));
    check(affine->Rotate(degrees * std::numbers::pi / 180));
    check(affine->Move(centre.x, centre.y));
    const auto made = create<IGeometricXform>(classes::GeometricXform);
    check(made->putref_Transformation(affine.get()));
    // A rotation keeps distances, so cells have the same size on both sides.
    check(made.query<IGeometricXform2>()->put_CellsizeRatio(1));
    check(made.query<IGeodataXformInfo>()->put_Name(Bstr("Topup")));
    return made;
}

// The direction of the image's top in the map, counterclockwise from north.
double topAngle(IGeodataXform& xform, ISpatialReference* map, Coord image, double step) {
    // Sends a point and its neighbour one step further up the image into the map and measures the
    // direction between them there.
    std::vector<Coord> up{image, {image.x, image.y + step}};
    moveThrough(xform, TransformForward, up);
    constexpr double degree = std::numbers::pi / 180;
    // Degrees of longitude shrink with the cosine of the latitude. At 60 degrees north one counts
    // half as much as a degree of latitude, and without the factor the angle would be skewed.
    const double east = systemOf(map).isGeographic() ? std::cos(up[0].y * degree) : 1;  // beside a degree to the north
    // The difference in x is taken backwards to make the angle counterclockwise: a top that points
    // east gives atan2(-1, 0), which is -90, and one that points west gives 90.
    const double angle = std::atan2((up[0].x - up[1].x) * east, up[1].y - up[0].y) / degree;
    // Points that can't be transformed may give NaN here, which counts as no rotation.
    return std::isfinite(angle) ? angle : 0;
}

// Finds the image space of the outermost function that transforms its raster. For pansharpening, the panchromatic
// raster is followed.
struct FindImageSpace final : ForeachOperator {
    // E_ABORT ends the walk at the first transform that does something. An identity doesn't end
    // it, so its values are overwritten if a function further down has an image space too.
    HRESULT BeforeOperate(IUnknown* node) override {
        const auto space = functionOf(node).function.query<IImageSpaceFunction>();
        if (!space) return S_OK;
        check(space->get_GeodataXform(xform.out()));
        check(space->get_NativeExtent(native.out()));
        check(space->get_CellSize(cell.out()));
        return isIdentity(xform.get()) ? S_OK : E_ABORT;
    }
    // Narrows the walk to one input for pansharpening, so the search can't end in the
    // multispectral branch. Other functions keep the default inputs.
    HRESULT GetObjects(IRasterFunctionArguments* arguments, IArray** inputs) override {
        const auto pair = queryAs<IPansharpeningFunctionArguments>(arguments);
        if (!pair) return ForeachOperator::GetObjects(arguments, inputs);
        Ref<IUnknown> fine;
        check(pair->get_PanchromaticRaster(fine.out()));
        const Ref<IArray> only = newArray();
        check(only->Add(fine.get()));
        return give(inputs, only);
    }
    Ref<IGeodataXform> xform;
    Ref<IEnvelope> native;
    Ref<IPnt> cell;
};

// Switches the image space of the functions in a chain. It returns S_OK from each node, unlike the
// search above, because the walk must reach them all.
struct SwitchImageSpace final : ForeachOperator {
    SwitchImageSpace(bool isOn, double elevation) : isOn(isOn), elevation(elevation) {}
    HRESULT BeforeOperate(IUnknown* node) override {
        const FunctionChain chain = functionOf(node);
        const auto space = chain.function.query<IImageSpaceSwitch>();
        if (!space) return S_OK;
        // The property says whether the space is off, hence the reversed values.
        check(space->put_IsOff(isOn ? VARIANT_FALSE : VARIANT_TRUE));
        const auto ground = chain.arguments.query<IGeometricFunctionArguments>();
        // An elevation at noHeight means that none was given, and the functions then keep their
        // own heights. A given one replaces the elevation model, so UseDEM has to be cleared along
        // with it.
        if (elevation > noHeight && ground && chain.function.query<IElevationFunction>()) {
            check(ground->put_ConstantZ(elevation));
            check(chain.arguments->PutValue(Bstr("UseDEM"), Variant(false)));
        }
        return S_OK;
    }
    const bool isOn;
    const double elevation;
};

// Holds one dataset and computes its image space on the first request. The result, or the finding
// that there is none, is kept until Reset or a different dataset. Name, Topup and the dataset
// itself must therefore be set before that first request to have an effect on the space.
class ImageCoordinateSystemHelper final : public Object<ImageCoordinateSystemHelper, IImageCoordinateSystemHelper> {
public:
    static constexpr Guid clsid = classes::ImageCoordinateSystemHelper;
    static constexpr auto className = "ImageCoordinateSystemHelper";

    HRESULT get_Dataset(IUnknown** dataset) override { return give(dataset, dataset_); }
    HRESULT putref_Dataset(IUnknown* dataset) override {
        return guarded([&] {
            // Setting the same dataset again keeps the computed space and the enabled state.
            if (sameObject(dataset, dataset_.get())) return;
            // Reset must come before the lines below, since it also clears isSliced_. The dataset
            // is stored last, so that a failure in between leaves the helper without one.
            Reset();
            if (const auto sliced = queryAs<IMultidimensionalDataset>(dataset)) {
                VARIANT_BOOL is = VARIANT_FALSE;
                check(sliced->get_IsMultidimensional(&is));
                isSliced_ = is != VARIANT_FALSE;
            }
            if (const auto file = queryAs<IRasterDataset2>(dataset)) takeName(*file);
            dataset_ = Ref(dataset);
        });
    }
    HRESULT get_ImageID(int32_t* id) override { return give(id, id_); }
    HRESULT put_ImageID(int32_t id) override {
        id_ = id;
        // The ID serves as the name if there is no other: 42 gives "42". A name that is already
        // set wins.
        if (id >= 1 && name_.empty()) name_ = std::to_string(id);
        return S_OK;
    }
    // Returns S_FALSE if the dataset has no image space and E_PENDING if there is no dataset. The
    // argument may be null, which the other methods use to trigger the computation and test the
    // result.
    HRESULT ComputeImageCoordinateSystem(ISpatialReference** space) override {
        if (space) *space = nullptr;
        if (!dataset_) return E_PENDING;
        return guarded([&] {
            // The flag is set before the work begins, so build runs once per dataset even if it
            // finds nothing or fails. Later calls then answer from space_.
            if (!std::exchange(isComputed_, true)) build();
            if (space) give(space, Ref<ISpatialReference>(space_));
            return space_ ? S_OK : S_FALSE;
        });
    }
    HRESULT get_ImageCoordinateSystem(ISpatialReference** space) override {
        return ComputeImageCoordinateSystem(space);
    }
    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        const auto placed = dataset_.query<IGeoDataset>();
        return placed ? placed->get_SpatialReference(reference) : E_PENDING;
    }
    HRESULT get_HasImageCoordinateSystem(VARIANT_BOOL* has) override {
        // Errors count as no image space here, as does a helper without a dataset.
        return give(has, ComputeImageCoordinateSystem(nullptr) == S_OK);
    }
    HRESULT get_Enabled(VARIANT_BOOL* enabled) override { return give(enabled, isEnabled_); }
    HRESULT put_Enabled(VARIANT_BOOL enabled) override {
        if (!dataset_) return E_PENDING;
        const bool on = enabled != VARIANT_FALSE;
        return guarded([&] {
            // With an elevation given, the functions are switched even if the state stays the
            // same, because this is how a changed elevation reaches them. The flag follows
            // afterwards, so a failed switch leaves it as it was.
            if (on != isEnabled_ || elevation_ > noHeight) switchTo(on);
            isEnabled_ = on;
        });
    }
    HRESULT ForceDisable() override {
        // Pretends that the space is on, so that put_Enabled sees a change and really switches the
        // functions off. They may have been on before this helper got the dataset, when its own
        // flag says off.
        isEnabled_ = true;
        return put_Enabled(VARIANT_FALSE);
    }

    // Shows the raster in the image's own cells: the area that it shows now, with a margin.
    HRESULT ApplyToRaster(IUnknown* target) override {
        if (ComputeImageCoordinateSystem(nullptr) != S_OK) return E_PENDING;
        return guarded([&] {
            const auto raster = queryAs<IRaster2>(target);
            const auto props = queryAs<IRasterProps>(target);
            if (!raster || !props) fail(E_INVALIDARG, "Only a raster can be shown in an image's space.");
            Ref<IPnt> size;
            check(space_->get_CellSize(size.out()));
            const auto [dx, dy] = coordsOf(size.get());
            // Written as a negation so that NaN is refused along with zero and negative sizes,
            // before the grid is fitted with them.
            if (!(dx > 0) || !(dy > 0)) fail(E_FAIL, "The image's cells have no size.");
            Ref<IEnvelope> extent, domain;
            check(props->get_Extent(extent.out()));
            check(space_->get_Domain(domain.out()));
            Ref<ISpatialReference> shownIn;
            Ref<IGeodataXform> rasterXform;
            check(extent->get_SpatialReference(shownIn.out()));
            check(raster->get_GeodataXform(rasterXform.out()));
            // A raster with a known system and a transform of its own can be projected into the
            // image space. Otherwise its extent is taken back to pixels through its transform, if
            // it has one, and then turned by topup_, which is null for an image that isn't turned.
            if (systemOf(shownIn.get()).isKnown() && !isIdentity(rasterXform.get())) {
                check(extent->Project(space_.get()));
            } else {  // it may show the image's own pixels already
                for (const auto& [xform, direction] :
                     {std::pair(rasterXform, TransformReverse), {topup_, TransformForward}})
                    if (xform) check(xform->TransformExtent(direction, extent.get()));
            }
            Box2 area = boxOf(extent.get());
            // The margin is the extent's own width and height, cut off at the image's domain. If
            // the raster shows nothing, or lies beside the image, the whole domain is used
            // instead.
            area = area.isEmpty() ? area : area.grown(area.width(), area.height()).intersection(boxOf(domain.get()));
            if (area.isEmpty()) area = boxOf(domain.get());

            // The raster gets a copy, because the next line changes the transform's reference and
            // topup_ has to stay as it is for later calls.
            const Ref<IGeodataXform> xform = topup_ ? copyOf(topup_) : create<IGeodataXform>(classes::IdentityXform);
            check(xform->putref_SpatialReference(space_.get()));
            GridGeometry grid = GridGeometry::fitted(area, dx, dy);
            // A very small area could round to no cells at all, so the grid keeps at least one
            // column and one row.
            grid.columns = std::max(grid.columns, 1);
            grid.rows = std::max(grid.rows, 1);
            check(raster->put_GeodataXform(xform.get()));
            check(props->put_SpatialReference(space_.get()));
            setGrid(target, grid);  // the raster's reference is the image space now
        });
    }
    // Forgets the dataset and what was derived from it. The name, ID, elevation and Topup setting
    // belong to the caller and survive.
    HRESULT Reset() override {
        dataset_ = nullptr;
        space_ = nullptr;
        topup_ = nullptr;
        isEnabled_ = isComputed_ = isSliced_ = false;
        return S_OK;
    }
    HRESULT get_GeodataXform(IGeodataXform** xform) override {
        const auto placed = dataset_.query<IGeoDataset2>();
        // A function raster's own transform may be the identity while its image space is on, so
        // the answer comes from its functions. Other datasets answer for themselves.
        if (!dataset_.query<IFunctionRasterDataset>()) return placed ? placed->get_GeodataXform(xform) : E_PENDING;
        return guarded([&] { return give(xform, spaceOfChain().xform); });
    }
    HRESULT ComputeTopAngle(IEnvelope* extent, double* degrees) override {
        if (!extent || !degrees) return E_POINTER;
        if (ComputeImageCoordinateSystem(nullptr) != S_OK) return S_FALSE;
        return guarded([&] {
            Ref<IGeodataXform> xform;
            Ref<ISpatialReference> map;
            check(space_->get_GeodataXform(xform.out()));
            check(space_->get_MapSpatialReference(map.out()));
            // The angle varies across an image, so it is measured at the centre of the extent,
            // which is brought into the map's system and from there back into the image.
            Coord image = boxIn(extent, map.get()).centre();
            moveThrough(*xform, TransformReverse, {&image, 1});
            *degrees = topAngle(*xform, map.get(), image, 1);
        });
    }
    HRESULT get_Name(BSTR* name) override { return give(name, name_); }
    HRESULT put_Name(BSTR name) override {
        return name ? guarded([&] { name_ = bstrToUtf8(name); }) : E_INVALIDARG;
    }
    HRESULT get_Topup(VARIANT_BOOL* topup) override { return give(topup, turnsUp_); }
    HRESULT put_Topup(VARIANT_BOOL topup) override {
        // Returns S_FALSE if the setting was the same before, which tells the caller whether
        // anything changed.
        return std::exchange(turnsUp_, topup != VARIANT_FALSE) == (topup != VARIANT_FALSE) ? S_FALSE : S_OK;
    }
    PROPERTY(double, ConstantElevation, elevation_);

private:
    // Takes the name from the dataset's id and name if it is an image of a catalog.
    void takeName(IRasterDataset2& dataset) {
        Ref<IName> full;
        Bstr text;
        int64_t id = -1;
        if (const auto named = queryAs<IDataset>(&dataset); named && succeeded(named->get_FullName(full.out())))
            if (const auto item = full.query<IItemName>()) {
                check(item->get_ID(&id));
                check(item->get_ItemName(text.out()));
                name_ = text.str();
            }
        // The item's name is set by now, so put_ImageID replaces it with the number only if it is
        // empty. Without a valid ID, the dataset's complete name is taken instead.
        if (id >= 1) return void(check(put_ImageID(in32Bits(id))));
        check(dataset.get_CompleteName(text.out()));
        name_ = text.str();
    }
    // Functions know their image space even while it is switched on and their dataset lies in it.
    FindImageSpace spaceOfChain() const {
        FindImageSpace search;
        if (!dataset_.query<IFunctionRasterDataset>()) return search;
        // E_ABORT is how the search reports a find, so it isn't an error here. If nothing is
        // found, the fields stay null or hold an identity.
        if (const HRESULT result = ForeachDataset(dataset_.get(), search); result != E_ABORT) check(result);
        return search;
    }
    // Switches all functions first and binds the chain once afterwards.
    void switchTo(bool on) {
        const auto file = dataset_.query<IFunctionRasterFile>();
        // Without a function chain there is nothing to switch. This counts as success, and
        // put_Enabled still records the state.
        if (!file) return;
        SwitchImageSpace work(on, elevation_);
        check(ForeachDataset(dataset_.get(), work));
        check(file->Refresh());
    }
    // Fills space_ and, if the image is turned, topup_. The early returns leave space_ null, which
    // callers see as S_FALSE.
    void build() {
        const auto geoDataset = dataset_.query<IGeoDataset2>();
        if (!geoDataset || isSliced_) return;  // slices have no common image
        Ref<IGeodataXform> datasetXform;
        Ref<IEnvelope> native, map;
        check(geoDataset->get_GeodataXform(datasetXform.out()));
        const FindImageSpace ofChain = spaceOfChain();
        // If the functions have a transform but the dataset shows none, its image space is
        // switched on and its coordinates are already those of the image.
        const bool liesInIt = ofChain.xform && isIdentity(datasetXform.get());
        if (ofChain.xform) datasetXform = ofChain.xform;
        // An approximation is replaced by the transform that it wraps.
        if (const auto approximation = datasetXform.query<IApproximationXform>())
            check(approximation->get_GeodataXform(datasetXform.out()));
        if (isIdentity(datasetXform.get())) return;
        // The dataset lies in an image space already.
        if (referenceBehind(*datasetXform, TransformForward).query<IImageCoordinateSystem>()) return;
        check(geoDataset->get_NativeExtent(native.out()));
        if (ofChain.native) native = ofChain.native;
        check(geoDataset->get_Extent(map.out()));
        const Box2 box = boxOf(native.get());
        // The dataset's extent is then in image coordinates too, so the extent in the map is
        // computed from the native one.
        if (liesInIt)  // while the image space is on
            map = newEnvelope(boxThrough(*datasetXform, TransformForward, box),
                              referenceBehind(*datasetXform, TransformForward).get());

        // A step may be inserted below, so the chain is made from a copy and not from the
        // dataset's own transform.
        TransformChain chain = TransformChain::of(copyOf(datasetXform).get());
        Ref<IEnvelope> domain = newEnvelope(box);
        Ref<ISpatialReference> reference;
        check(map.query<IGeometry>()->get_SpatialReference(reference.out()));
        // The step is a hundredth of the image's height, so 80 for a height of 8000, and the angle
        // describes the middle of the image.
        const double angle = turnsUp_ ? topAngle(*datasetXform, reference.get(), box.centre(), box.height() / 100) : 0;
        if (angle != 0) {
            // If the top points east, the angle is -90 and topup_ turns the image clockwise by 90
            // degrees, which brings its northern left side to the top.
            topup_ = turnAbout(box.centre(), angle);
            const Ref<IGeodataXform> back = turnAbout(box.centre(), -angle);
            // The chain leads from the image space to the map, so turning back to the original
            // pixels must be its first step.
            chain.steps.insert(chain.steps.begin(), back);
            // The domain is the native extent after the turn: 6000 by 4000 becomes 4000 by 6000
            // for a quarter turn.
            check(back->TransformExtent(TransformReverse, domain.get()));
        }
        const auto space = create<IImageCoordinateSystem>(classes::ImageCoordinateSystem);
        // The suffix keeps the names of turned and unturned spaces of the same image apart.
        check(space->put_Name(Bstr(name_ + (turnsUp_ ? "" : "_s"))));
        check(space->putref_GeodataXform(chain.combinedXform().get()));
        check(space->putref_NativeExtent(native.get()));
        if (const Ref<IPnt> cell = ofChain.cell ? ofChain.cell : cellSize(box)) check(space->put_CellSize(cell.get()));
        check(space->putref_Extent(map.get()));
        check(space->putref_Domain(domain.get()));
        // Stored last, so a failure above can't leave a half-filled space behind.
        space_ = space;
    }
    Ref<IPnt> cellSize(const Box2& native) const {
        Ref<IRasterBand> band = dataset_.query<IRasterBand>();
        // For a dataset with several bands, the first one stands for the size of the others.
        if (const auto bands = dataset_.query<IRasterBandCollection>()) check(bands->Item(0, band.out()));
        const auto props = band.query<IRasterProps>();
        if (!props) return nullptr;
        int32_t columns = 0, rows = 0;
        check(props->get_Width(&columns));
        check(props->get_Height(&rows));
        // An extent 6000 wide with 3000 columns gives cells 2 wide.
        return newPnt(native.width() / columns, native.height() / rows);
    }

    std::string name_;
    Ref<IUnknown> dataset_;
    Ref<IImageCoordinateSystem> space_;
    Ref<IGeodataXform> topup_;  // rotates the image's cells so that north is up
    bool isEnabled_ = false, isComputed_ = false, turnsUp_ = threadOption("Topup");
    bool isSliced_ = false;
    // Values above noHeight are passed to the functions at the next put_Enabled.
    double elevation_ = noHeight;
    int32_t id_ = -1;
};
REGISTER_CLASS(ImageCoordinateSystemHelper);

}  // namespace
}  // namespace vexa
