/*
 * Answers a host's COM calls about one band of a raster dataset and passes its changes on to the
 * open file. Access to the file runs through number(), which raises E_FAIL for a detached band,
 * and file(), which can bring a computed dataset up to date; info(), grid() and pixels() build on
 * these two. What a host overrides, such as names, extent, value kind and masks, goes into the
 * shared BandState and not into the file, so other objects for the same band see it. Writes are
 * cut to the file by forPartInside and tested by checkHoles first, because bands may share one
 * mask. A new NoData value passes through storeNoData, which looks after the other bands, before
 * the pixels are marked.
 */
#include "raster/raster_band.h"

#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/geometry/extent_through.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/as_area.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_mask.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_core/read_tiles.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/holes/new_raster.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/turns.h"
#include "raster/synchronize_description.h"
#include "raster/value_table.h"

namespace vexa {
namespace {

// A file whose band was given another extent.
class MovedFile final : public PixelSource {
public:
    // The new extent is divided into as many columns and rows as the file has, so cells change
    // their size and place but not their number. An extent 200 wide over 100 columns gives cells 2
    // wide. The shape is copied here once and doesn't follow later changes of the file's shape.
    MovedFile(std::shared_ptr<const PixelSource> file, const Box2& extent) : file_(std::move(file)) {
        SourceShape shape = *file_->shape();
        shape.grid = GridGeometry::divided(extent, shape.grid.columns, shape.grid.rows);
        shape_ = std::make_shared<const SourceShape>(std::move(shape));
    }
    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    // Names the file beneath, with the same band number, since the pixels themselves aren't
    // changed by the move.
    Origin originOf(int32_t band) const override { return {file_, band}; }
    bool isSerial() const override { return file_->isSerial(); }
    bool isCostly() const override { return file_->isCostly(); }
    bool keepsFractions() const override { return true; }
    uint64_t revision() const override { return file_->revision(); }

private:
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        // The area counts in cells, and those are numbered as in the file, so it needs no
        // conversion.
        file_->read(firstBand, area, planes, resampling);
    }
    const std::shared_ptr<const PixelSource> file_;
    std::shared_ptr<const SourceShape> shape_;
};

}  // namespace

REGISTER_CLASS(RasterBand);

// The three members belong together: the methods take it that a band with a dataset has a state,
// too. An object that a host creates itself has none of them until OpenFromFile sets them, and
// number() raises for it.
Ref<RasterBand> RasterBand::of(Ref<IRasterDataset2> dataset, std::shared_ptr<OpenDataset> open,
                               std::shared_ptr<BandState> state) {
    Ref<RasterBand> band = make<RasterBand>();
    band->dataset_ = std::move(dataset);
    band->openDataset_ = std::move(open);
    band->state_ = std::move(state);
    return band;
}

// First come the cases in which a shared mask raises no question, then those in which no plane
// needs the mask. What remains is a comparison: the holes can be kept if all bands have them in
// the same pixels.
bool keepsHoles(const RasterSource& file, int32_t first, int32_t column, int32_t row, std::span<const Plane> planes) {
    const auto info = file.info();
    const auto hasValue = [](const BandInfo& band) { return band.validity == BandInfo::Validity::byNoData; };
    // With lossy compression no NoData value would come back as it was written.
    const bool changesPixels = info->driver == "GTiff" && info->compression.find("JPEG") != std::string::npos;
    // True here means that the comparison doesn't apply: there is a single band, a mask for each
    // band, an alpha band, or compression that changes the pixels anyway.
    if (info->bands.size() < 2 || hasMaskForEachBand(info->driver) || changesPixels ||
        std::ranges::any_of(info->bands, &BandInfo::isAlpha))
        return true;
    bool needsMask = false;
    // Plane i goes to band first + i, which has index first - 1 + i in the list. With first = 2,
    // plane 0 belongs to index 1. The mask is needed as soon as a plane has holes and its band has
    // no NoData value to mark them with.
    for (size_t i = 0, band = static_cast<size_t>(first - 1); i < planes.size() && band < info->bands.size();
         ++i, ++band)
        needsMask = needsMask || (!hasValue(info->bands[band]) && !planes[i].mask.allValid());
    if (!needsMask) return true;
    if (std::ranges::any_of(info->bands, hasValue)) return false;  // these bands would lose their NoData pixels
    const OwnedMask inAny = validInAny(planes);
    const auto count = static_cast<int32_t>(planes.size());
    // When only some of the bands are written, the mask in the file still serves the others. One
    // of them is enough to learn it: with three bands, writing band 1 reads band 2, and writing
    // from band 2 on reads band 1. Just the mask of this plane is used afterwards, not its values.
    if (count < static_cast<int32_t>(info->bands.size())) {
        const OwnedPlane other(planes[0].width, planes[0].height, PT_U8);
        file.read(first > 1 ? 1 : first + count, asArea({column, row, planes[0].width, planes[0].height}),
                  other.plane());
        inAny.add(other.plane().mask);
    }
    // The valid pixels of a plane are a subset of those in the union, so equal counts mean equal
    // masks. If two planes have 10 valid pixels each but share only 8, the union has 12, and the
    // answer is false.
    const size_t valid = inAny.countValid();
    return std::ranges::all_of(planes, [&](const Plane& plane) { return plane.mask.countValid() == valid; });
}
void checkHoles(const RasterSource& file, int32_t first, int32_t column, int32_t row, std::span<const Plane> planes) {
    if (!keepsHoles(file, first, column, row, planes))
        fail(E_NOTIMPL, file.path() + " has one mask for all of its bands. Holes of some need a value for no data.");
}

// The holes are checked on the part that was cut, as pixels outside of the file won't be stored.
// The check precedes the write, so a refused block changes nothing in the file.
void writeInside(RasterSource& file, int32_t first, double column, double row, std::span<const Plane> planes) {
    forPartInside(file, column, row, planes, [&](int32_t left, int32_t top, std::span<const Plane> inside) {
        checkHoles(file, first, left, top, inside);
        file.write(first, left, top, inside);
    });
}
void forPartInside(const RasterSource& file, double column, double row, std::span<const Plane> planes,
                   const std::function<void(int32_t, int32_t, std::span<const Plane>)>& work) {
    // The first plane stands for the size of all, so callers must pass planes of equal size.
    if (planes.empty()) return;
    const auto info = file.info();
    const int32_t width = planes[0].width, height = planes[0].height;
    constexpr double far = 1e15;
    // The condition is negated so that NaN fails as well, since comparisons with it are false. The
    // limit also keeps the conversions to 64-bit integers below within range.
    if (!(std::abs(column) < far && std::abs(row) < far)) fail(E_INVALIDARG, "There is no such pixel.");
    // The conversion cuts towards zero, so -0.5 would become 0. Callers with fractions round down
    // before, as Read and Write of the band do.
    const CellWindow block{static_cast<int64_t>(column), static_cast<int64_t>(row), width, height};
    const CellWindow insideWindow = block.intersection({0, 0, info->columns, info->rows});
    if (insideWindow.isEmpty()) fail(E_INVALIDARG, "The pixels to write lie outside of " + file.path() + ".");
    const auto left = static_cast<int32_t>(insideWindow.column), top = static_cast<int32_t>(insideWindow.row);
    // A block that lies wholly inside is passed on as it is, without a copy.
    if (insideWindow == block) return work(left, top, planes);
    const OwnedPlanes cut(static_cast<int32_t>(insideWindow.columns), static_cast<int32_t>(insideWindow.rows), planes);
    // Copies from the offset at which the inside begins. A block of 5 columns at column -2 has its
    // inside at column 0, so copying starts at its column 0 - (-2) = 2 and takes 3 columns.
    for (size_t i = 0; i < planes.size(); ++i)
        copyPart(planes[i], static_cast<int32_t>(insideWindow.column - block.column),
                 static_cast<int32_t>(insideWindow.row - block.row), cut[i], 0, 0, cut[i].width, cut[i].height);
    work(left, top, cut);
}

// A null source closes the dataset. It leaves shape_ as it was, so that a file opened later is
// compared with the last one, even if the dataset was closed in between.
std::shared_ptr<RasterSource> OpenDataset::exchange(std::shared_ptr<RasterSource> source) {
    const auto shape = source ? source->shape() : nullptr;
    if (source) isComputed_ = isComputedRaster(source->path());
    const std::lock_guard lock(mutex_);
    // The first file that is opened isn't a move, as there is no earlier shape to compare it with.
    if (shape && shape_ &&
        !(shape->grid == shape_->grid && shape->reference == shape_->reference && shape->bands == shape_->bands))
        RasterSource::noteMove();
    if (shape) shape_ = shape;
    // The former file goes to the caller instead of being released here under the lock. Threads
    // that got it from file() hold references of their own.
    return std::exchange(source_, std::move(source));
}

// The gate for the other methods. Many call it just for its check, before they touch state_, which
// is null in an object without a dataset.
int32_t RasterBand::number() const {
    if (!state_ || !state_->isAttached) fail(E_FAIL, "This band doesn't belong to a raster dataset.");
    return state_->number;
}
std::shared_ptr<RasterSource> RasterBand::file() const {
    number();
    // Asking a computed dataset for an inner interface brings it up to date. Its bands may be others then, so the
    // number is checked again.
    if (openDataset_->isComputed() && dataset_.query<IRasterDatasetPrivate>()) number();
    return openDataset_->file();
}
// Band numbers begin at 1 and the list at 0. at() raises if the file has fewer bands than the
// number says.
BandInfo RasterBand::info() const { return file()->info()->bands.at(static_cast<size_t>(number() - 1)); }
GridGeometry RasterBand::grid() const {
    const GridGeometry grid = file()->info()->grid();
    // An extent set by the host replaces the file's, while the counts of cells stay: 500 units
    // over 250 columns make cells 2 wide.
    return state_->extent ? GridGeometry::divided(*state_->extent, grid.columns, grid.rows) : grid;
}
// Edits are laid over the file first and the extent is applied last. Edits thus count in the
// file's cells and move along with them.
SourceBands RasterBand::pixels() const {
    const std::shared_ptr<const PixelSource> shown = withEdits(file());
    if (!state_->extent) return {shown, number(), 1};
    return {std::make_shared<MovedFile>(shown, *state_->extent), number(), 1};
}
// An empty name in the state means that the host gave none, so putting an empty BandName brings
// back the name from the file.
std::string RasterBand::name() const { return state_ && !state_->name.empty() ? state_->name : info().name; }

HRESULT RasterBand::get_Name(BSTR* name) {
    // Gives the name in the file even if the host has set another; get_BandName gives the host's.
    return guarded([&] { return give(name, info().name); });
}
HRESULT RasterBand::get_BandName(BSTR* name) {
    return guarded([&] { return give(name, this->name()); });
}
HRESULT RasterBand::put_BandName(BSTR name) {
    return guarded([&] {
        number();
        state_->name = bstrToUtf8(name);
    });
}
HRESULT RasterBand::get_DisplayName(BSTR* name) {
    return guarded([&] {
        // Asked for before state_ is used: name() raises for an object without a state, so the
        // next line can rely on having one.
        const std::string own = this->name();
        if (!state_->displayName.empty()) return give(name, state_->displayName);
        Bstr datasetName;
        if (const auto dataset = this->dataset<IDataset>()) check(dataset->get_Name(datasetName.out()));
        return give(name, datasetName.str().empty() ? own : datasetName.str() + " - " + own);
    });
}
HRESULT RasterBand::put_DisplayName(BSTR name) {
    return guarded([&] {
        number();
        state_->displayName = bstrToUtf8(name);
    });
}

HRESULT RasterBand::get_FullName(IName** name) {
    return guarded(name, [&] {
        const auto dataset = this->dataset<IDataset>();
        if (!dataset) fail(E_FAIL, "A band of its own has no full name.");
        Ref<IName> datasetName;
        Ref<IWorkspace> workspace;
        Bstr datasetText, path;
        check(dataset->get_Name(datasetText.out()));
        check(dataset->get_FullName(datasetName.out()));
        check(dataset->get_Workspace(workspace.out()));
        check(workspace->get_PathName(path.out()));

        // Bands of many formats share their names, and a name opens the first of them. A name that a host has given the
        // band isn't in the file.
        const auto info = file()->info();
        // If no band in the file has this name, the search ends at the count of bands, which can't
        // equal number() - 1. If three bands share a name, the search finds index 0, so band 3
        // gets its numbered name instead, and band 1 keeps the shared one.
        const auto named = std::ranges::find(info->bands, this->name(), &BandInfo::name) - info->bands.begin();
        const std::string own = named == number() - 1 ? this->name() : numberedBand(number());

        const auto bandName = create<IDatasetName>(classes::RasterBandName);
        const std::string text = datasetText.str() + "\\" + own;
        check(bandName->put_Name(Bstr(text)));
        check(bandName->put_Category(Bstr("Raster Band")));
        check(bandName.query<IRasterBandName>()->putref_RasterDatasetName(datasetName.query<IDatasetName>().get()));
        const auto full = bandName.query<IName>();
        check(full->put_NameString(Bstr("RASTER: Workspace = " + path.str() + "; RasterDataset = " + datasetText.str() +
                                        "; RasterBand = " + text + ";")));
        return give(name, full);
    });
}

HRESULT RasterBand::get_Workspace(IWorkspace** workspace) {
    if (!workspace) return E_POINTER;
    const auto dataset = this->dataset<IDataset>();
    // S_FALSE counts as success, and the pointer isn't written then.
    return dataset ? dataset->get_Workspace(workspace) : S_FALSE;
}

Ref<IWorkspace> RasterBand::describingWorkspace() {
    Ref<IWorkspace> workspace;
    // Without a dataset the call succeeds with S_FALSE and the reference is still null, so both
    // outcomes give null.
    return succeeded(get_Workspace(workspace.out())) ? workspace : nullptr;
}
// The name is made of path and number, as bands of different rasters may share a name, and a name in a file may be any
// text.
RasterBand::DescribedData RasterBand::describedData() {
    return {DatasetRasterBand, nameOfBand(file()->path(), number())};
}
HRESULT RasterBand::Synchronize(int32_t action, int32_t value) {
    return guarded([&] {
        const Ref<IRasterBand> self(this);
        return synchronizeDescription(this, {&self, 1}, action, value);
    });
}
HRESULT RasterBand::get_PropertySet(IPropertySet** properties) {
    if (!properties) return E_POINTER;
    return guarded([&] {
        const Ref<IPropertySet> set = newPropertySet();
        setProperty(set.get(), "KIND", "BAND");
        // Stored as a 16-bit integer with -1 for true, as VARIANT_BOOL has it.
        setProperty(set.get(), "HAS_TABLE", static_cast<int16_t>(hasValueTable(*file(), number()) ? -1 : 0));
        return give(properties, set);
    });
}

HRESULT RasterBand::get_ValueKind(int32_t* kind) {
    return guarded([&] {
        number();
        return give(kind, state_->valueKind);
    });
}
HRESULT RasterBand::put_ValueKind(int32_t kind) {
    return guarded([&] {
        number();
        // Kept in the shared state and not written to the file. It decides with pyramidMethod()
        // how pyramids are built.
        state_->valueKind = kind;
    });
}
HRESULT RasterBand::get_Unit(BSTR* unit) {
    return guarded([&] { return give(unit, info().unit); });
}
HRESULT RasterBand::get_BandIndex(int32_t* index) {
    return guarded([&] { return give(index, number() - 1); });
}
HRESULT RasterBand::Refresh() {
    return guarded([&] { file()->refresh(); });
}

HRESULT RasterBand::get_Width(int32_t* width) {
    return guarded([&] { return give(width, file()->info()->columns); });
}
HRESULT RasterBand::get_Height(int32_t* height) {
    return guarded([&] { return give(height, file()->info()->rows); });
}
HRESULT RasterBand::get_PixelType(rstPixelType* type) {
    return guarded([&] { return give(type, info().type); });
}
HRESULT RasterBand::get_IsInteger(VARIANT_BOOL* integer) {
    return guarded([&] { return give(integer, isInteger(info().type)); });
}

HRESULT RasterBand::get_NoDataValue(VARIANT* noData) {
    if (!noData) return E_POINTER;
    return guarded([&] {
        // Without a value the host gets an empty VARIANT. The old content of the argument is
        // overwritten, not cleared.
        const std::optional<double> value = info().noData;
        *noData = value ? Variant(*value).detach() : VARIANT{};
    });
}

namespace {

// Sets the value of one band, and leaves those of the others as they are.
void storeNoData(RasterSource& file, int32_t number, std::optional<double> requestedValue) {
    // Holds the values from before the change. file.info() is asked again after changes, and the
    // two are compared to see what else has changed.
    const auto oldInfo = file.info();
    const auto ownIndex = static_cast<size_t>(number - 1);
    // Raises if another band marks holes by a value that differs from the requested one and really
    // has such pixels. It has to run while the file holds the old values, or the holes wouldn't be
    // found.
    const auto checkOtherBands = [&] {
        if (hasOpenHoles(file)) return;  // they will get the new value, too
        for (size_t band = 0; band < oldInfo->bands.size(); ++band)
            if (const BandInfo& oldBand = oldInfo->bands[band];
                band != ownIndex && oldBand.validity == BandInfo::Validity::byNoData &&
                !sameNoData(oldBand.noData, requestedValue) && hasHoles(file, static_cast<int32_t>(band + 1)))
                fail(E_NOTIMPL, file.path() + " has one value that stands for no data for all of its bands.");
    };
    if (hasOneNoData(oldInfo->driver)) checkOtherBands();  // a change that is undone would cost the pyramids
    file.setNoData(number, requestedValue);
    // The headers of many formats have one NoData value for all bands. A change for this band would then change the
    // others, too.
    const std::optional<double> writtenValue = file.info()->bands.at(ownIndex).noData;
    bool isForAll = false;
    for (size_t band = 0; band < oldInfo->bands.size(); ++band) {
        const BandInfo& oldBand = oldInfo->bands[band];
        // Bands that had no value, alpha bands and those that kept theirs need no restoring.
        if (band == ownIndex || !oldBand.noData || oldBand.isAlpha ||
            sameNoData(oldBand.noData, file.info()->bands.at(band).noData))
            continue;
        try {
            // Gives the other band its old value back. E_NOTIMPL tells that the format can't hold
            // a value for it alone; other failures go to the caller.
            if (!isForAll) file.setNoData(static_cast<int32_t>(band + 1), oldBand.noData);
        } catch (const Failure& failure) {
            if (failure.code() != E_NOTIMPL) throw;
            isForAll = true;
        }
        // Restoring one band may have changed ours. Say band 1 gets 0 and band 2 had -9999: if
        // band 2 turns to 0, and putting back -9999 turns band 1 to -9999, there is one value for
        // all. The remaining bands aren't set after that.
        isForAll = isForAll || !sameNoData(file.info()->bands.at(ownIndex).noData, writtenValue);
    }
    if (!isForAll) return;
    // Restores the old value, so that the others' NoData pixels can be counted. If they have none, the new value is
    // set for all bands.
    file.setNoData(number, oldInfo->bands[ownIndex].noData);
    // If this raises, the old value has already been put back.
    checkOtherBands();
    file.setNoData(number, requestedValue);
}

}  // namespace

HRESULT RasterBand::put_NoDataValue(VARIANT noData) {
    return guarded([&] {
        const auto file = this->file();
        // Held until the end of the lambda, so it spans storing the value, marking the pixels and,
        // after a failure, restoring.
        const auto turn = file->turn();
        const std::optional<double> oldValue = info().noData, newValue = noDataOf(noData, 0);
        storeNoData(*file, number(), newValue);
        // An equal value needs no marking, as the same pixels stand for no data as before.
        if (sameNoData(oldValue, newValue)) return;
        try {
            markByNoData(*file, oldValue);
        } catch (const Failure&) {  // the value would have no effect
            // The inner guard turns a second failure into a result that is dropped, so the caller
            // gets the first one.
            guarded([&] { storeNoData(*file, number(), oldValue); });
            throw;
        }
    });
}

HRESULT RasterBand::MeanCellSize(IPnt** size) {
    if (!size) return E_POINTER;
    return guarded([&] {
        const GridGeometry grid = this->grid();
        double width = grid.cellWidth, height = grid.cellHeight;
        // The grid measures cells before the transform. Where one leads to the map, it converts
        // both lengths, with the band's extent as the place to measure at.
        if (const auto toMap = xform())
            check(toMap->TransformCellsize(TransformForward, &width, &height, newEnvelope(grid.extent()).get()));
        return give(size, newPnt(width, height));
    });
}

HRESULT RasterBand::get_SpatialReference(ISpatialReference** reference) {
    const auto dataset = this->dataset<IGeoDataset>();
    return dataset ? dataset->get_SpatialReference(reference) : get_NativeSpatialReference(reference);
}
HRESULT RasterBand::get_NativeSpatialReference(ISpatialReference** reference) {
    if (!reference) return E_POINTER;
    return guarded([&] { return give(reference, newReference(file()->info()->gridReference())); });
}
HRESULT RasterBand::put_SpatialReference(ISpatialReference* reference) {
    // The reference belongs to the file and not to the state of this band.
    return guarded([&] { file()->setReference(systemOf(reference)); });
}
HRESULT RasterBand::get_GeodataXform(IGeodataXform** xform) {
    if (!xform) return E_POINTER;
    *xform = nullptr;
    const auto dataset = this->dataset<IGeoDataset2>();
    // An extent set by the host already says where the cells lie, so the dataset's transform no
    // longer applies. The answer is then S_OK with null, which callers must expect.
    return dataset && !state_->extent ? dataset->get_GeodataXform(xform) : S_OK;
}
Ref<IGeodataXform> RasterBand::xform() {
    VARIANT_BOOL simple = VARIANT_FALSE;
    // If the dataset calls the way to the map simple, no transform is asked for. Without this
    // interface simple stays false, and get_GeodataXform decides.
    if (const auto ops = dataset<IRasterGeometryOps>()) check(ops->get_IsPixelToMapSimple(&simple));
    Ref<IGeodataXform> xform;
    if (!simple) check(get_GeodataXform(xform.out()));
    return xform;
}
HRESULT RasterBand::get_Extent(IEnvelope** extent) {
    if (!extent) return E_POINTER;
    return guarded([&] {
        Ref<ISpatialReference> reference;
        check(get_SpatialReference(reference.out()));
        const auto toMap = xform();
        const Box2 box = grid().extent();
        return give(extent, newEnvelope(toMap ? extentThrough(*toMap, box) : box, reference.get()));
    });
}
HRESULT RasterBand::get_NativeExtent(IEnvelope** extent) {
    if (!extent) return E_POINTER;
    return guarded([&] {
        // Like get_Extent, but before the transform and in the reference of the file's grid. An
        // extent set by the host counts here, too.
        return give(extent, newEnvelope(grid().extent(), newReference(file()->info()->gridReference()).get()));
    });
}
HRESULT RasterBand::put_Extent(IEnvelope* extent) {
    if (!extent) return E_POINTER;
    return guarded([&] {
        const auto info = file()->info();
        // Unlike SetExtent, this changes the file. The extent in the state is dropped only
        // afterwards, so it stays in effect if the file refuses the new transform.
        file()->setTransform(transformOf(GridGeometry::divided(boxOf(extent), info->columns, info->rows)));
        state_->extent.reset();
    });
}
// Changes the shared state alone. With reset the extent is ignored and may be null, and the file's
// extent shows again.
HRESULT RasterBand::SetExtent(IEnvelope* extent, VARIANT_BOOL reset) {
    if (!extent && !reset) return E_POINTER;
    return guarded([&] {
        if (!reset) GridGeometry::divided(boxOf(extent), 1, 1);  // raises for an extent without area
        number();
        state_->extent = reset ? std::nullopt : std::optional(boxOf(extent));
    });
}
HRESULT RasterBand::get_IsPixelToMapSimple(VARIANT_BOOL* simple) {
    return guarded([&] { return give(simple, file()->info()->isUpright() && !xform()); });
}

HRESULT RasterBand::get_Format(BSTR* format) {
    return guarded([&] { return give(format, file()->info()->format); });
}
HRESULT RasterBand::get_SensorType(BSTR* type) { return dataset_ ? dataset_->get_SensorType(type) : E_FAIL; }
HRESULT RasterBand::get_CompressionType(BSTR* type) {
    return guarded([&] { return give(type, file()->info()->compression); });
}
HRESULT RasterBand::get_CompleteName(BSTR* path) {
    return guarded([&] { return give(path, file()->path() + "(" + name() + ")"); });
}
HRESULT RasterBand::CreateDefaultRaster(IRaster** raster) {
    if (!raster) return E_POINTER;
    return guarded([&] {
        number();
        const Ref<IRaster> made = create<IRaster>(classes::Raster);
        // The new raster gets this very object as its first band, with the state it shares.
        check(made.query<IRasterBandCollection>()->Add(this, 0));
        return give(raster, made);
    });
}
HRESULT RasterBand::OpenFromFile(BSTR path) {
    return guarded([&] {
        const Ref<IRasterDataset2> dataset = create<IRasterDataset2>(classes::RasterDataset);
        check(dataset->OpenFromFile(path));
        Ref<IRasterBand> first;
        check(dataset.query<IRasterBandCollection>()->Item(0, first.out()));
        const Ref<RasterBand> band = implementation<RasterBand>(first.get());
        if (!band) fail(E_FAIL, "The file has no band.");
        // The members are replaced only after all steps have succeeded, so a failed call leaves
        // the band on its former file. State and open file come from the dataset's first band,
        // whose object isn't needed any longer.
        dataset_ = dataset;
        openDataset_ = band->openDataset_;
        state_ = band->state_;
    });
}

HRESULT RasterBand::CreatePixelBlock(IPnt* size, IPixelBlock** block) {
    if (!size || !block) return E_POINTER;
    return guarded([&] {
        const auto [width, height] = coordsOf(size);
        // The block has one plane of the band's pixel type. Fractions of the size are cut off:
        // 256.7 gives 256.
        return give(block, newPixelBlock({1, static_cast<int32_t>(width), static_cast<int32_t>(height), info().type}));
    });
}
HRESULT RasterBand::Read(IPnt* topLeft, IPixelBlock* block) {
    if (!topLeft || !block) return E_POINTER;
    return guarded([&] {
        const auto [column, row] = coordsOf(topLeft);
        const Plane plane = planeOf(block, 0);
        // Reads through pixels(), so uncommitted edits show. Rounding down keeps positions left of
        // the file apart from its first column: -0.5 becomes -1, not 0. The size comes from the
        // block's first plane.
        pixels().read(
            {std::floor(column), std::floor(row), static_cast<double>(plane.width), static_cast<double>(plane.height)},
            {&plane, 1});
    });
}
HRESULT RasterBand::Write(IPnt* topLeft, IPixelBlock* block) {
    if (!topLeft || !block) return E_POINTER;
    return guarded([&] {
        const auto [column, row] = coordsOf(topLeft);
        const Plane plane = planeOf(block, 0);
        // Handed to writePixels and not straight to the file, because pixels written during an
        // open edit have to wait for the commit.
        writePixels(std::floor(column), std::floor(row), plane);
    });
}
HRESULT RasterBand::Flush() {
    return guarded([&] { file()->flush(); });
}

HRESULT RasterBand::get_Present(VARIANT_BOOL* present) {
    return guarded([&] { return give(present, !info().pyramids.empty()); });
}
HRESULT RasterBand::get_Levels(int32_t* levels) {
    return guarded([&] { return give(levels, static_cast<int32_t>(info().pyramids.size())); });
}
HRESULT RasterBand::get_CoarsestCellSize(IPnt** size) {
    if (!size) return E_POINTER;
    return guarded([&] {
        const BandInfo band = info();
        const Box2 box = grid().extent();
        // The last pyramid is taken as the coarsest; without pyramids the file's own size counts.
        // For an extent 1000 wide and a last level of 50 columns, the cell is 20 wide.
        const auto [columns, rows] =
            band.pyramids.empty() ? std::pair(file()->info()->columns, file()->info()->rows) : band.pyramids.back();
        return give(size, newPnt(box.width() / columns, box.height() / rows));
    });
}
HRESULT RasterBand::Create() {
    return guarded([&] { file()->buildPyramids(pyramidMethod()); });
}
// Interpolation needs a valueKind of 1, the default, and a band without colours.
Resampling RasterBand::pyramidMethod() const {
    // Colormap indices and class codes can't be interpolated.
    return info().hasColors || state_->valueKind != 1 ? Resampling::nearest : Resampling::bilinear;
}

HRESULT RasterBand::keepMask(size_t which, IUnknown* area) {
    return guarded([&] {
        number();
        // The index is 0 or 1, for the first or second mask, and null removes the mask. The object
        // is kept as it comes; giveMask asks it for its geometry.
        state_->masks[which] = Ref(area);
    });
}
HRESULT RasterBand::giveMask(size_t which, IGeometry** area) {
    return guarded(area, [&] {
        number();
        const Ref<IUnknown>& kept = state_->masks[which];
        // A mask that was never set or was removed is answered with E_FAIL, not with a null
        // geometry and success.
        return !kept ? E_FAIL : give(area, kept.query<IGeometry>());
    });
}

}  // namespace vexa
