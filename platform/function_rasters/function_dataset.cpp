// A dataset around a function. An ordinary raster dataset inside reads the function's pixels like those of a file, and
// answers all usual calls; this class adds what chains need.
#include <vexa/dataset_edit.h>

#include "platform/com/activation.h"
#include "platform/core/coarse_time.h"
#include "platform/core/containers.h"
#include "platform/core/path.h"
#include "platform/function_rasters/chain_input.h"
#include "platform/function_rasters/foreach_dataset.h"
#include "platform/function_rasters/function_arguments.h"
#include "platform/function_rasters/function_file.h"
#include "platform/geometry/extent_through.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_core/raster_info_object.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/inner_dataset.h"
#include "platform/raster_store/own_key_properties.h"

#include <map>

namespace vexa {
namespace {

// The dataset behind each raster among the arguments; null for a raster with bands of several datasets.
using ShownDatasets = std::map<IRaster2*, Ref<IRasterDataset>>;

// The number of the last change to any function or argument in a chain. Datasets among the arguments keep such a number
// themselves.
uint64_t lastChangeIn(const FunctionChain& chain, ShownDatasets& datasets) {
    const DepthGuard here;
    uint64_t lastChange = 0;
    if (chain.arguments)
        for (const Ref<IUnknown>& input : inputsOf(chain.arguments.get())) {
            Ref<IRasterDataset> shownDataset;
            if (const auto raster = input.query<IRaster2>()) {
                const auto [known, isNew] = datasets.try_emplace(raster.get());
                if (isNew) raster->get_RasterDataset(known->second.out());
                shownDataset = known->second;
            }
            const auto known = (shownDataset ? Ref<IUnknown>(shownDataset) : input).query<IArgumentsRevision>();
            lastChange =
                std::max(lastChange, known ? known->revision() : lastChangeIn(functionOf(input.get()), datasets));
        }
    if (chain.function.query<IFunctionTemplate>())
        lastChange = std::max(lastChange, lastChangeIn(functionOf(chain.function.get()), datasets));
    // The arguments and the function itself are asked last: a function that derived settings from pixels compares the
    // revisions of its files, which the inputs above have just updated.
    for (const auto& own : {chain.arguments.query<IArgumentsRevision>(), chain.function.query<IArgumentsRevision>()})
        if (own) lastChange = std::max(lastChange, own->revision());
    return lastChange;
}

class FunctionRasterDataset final
    : public Object<FunctionRasterDataset, IFunctionRasterDataset, IFunctionRasterFile, IAutoRefresh, DatasetAround,
                    IRasterDatasetImpl, IGeoDataset2, ISaveAs2, IMultidimensionalDataset, OwnKeyProperties,
                    IPixelSource, IArgumentsRevision> {
    using ObjectBase::guarded;

public:
    static constexpr Guid clsid = classes::FunctionRasterDataset;
    static constexpr auto className = "FunctionRasterDataset";
    static constexpr bool raisesErrors = true;

    void open(FunctionChain chain, const std::string& file) {
        if (!chain.properties) chain.properties = newPropertySet();
        const std::lock_guard turn(innerDataset_.filling());
        bind(chain);
        chain_ = std::move(chain);
        file_ = file;
    }

    // IFunctionRasterDataset
    HRESULT get_Template(IFunctionTemplate** chain) override {
        return guarded([&] { return give(chain, newTemplate(chain_)); });
    }
    HRESULT Init(IUnknown* function, IUnknown* arguments) override {
        if (!function) return E_INVALIDARG;
        return guarded([&] {
            FunctionChain chain{Ref(function), queryAs<IRasterFunctionArguments>(arguments), nullptr};
            if (arguments && !chain.arguments) {
                chain.arguments = create<IRasterFunctionArguments>(classes::RasterFunctionArguments);
                check(chain.arguments->PutValue(Bstr("Raster"), Variant(Ref(arguments))));
            }
            if (const auto whole = queryAs<IFunctionTemplate>(function); whole && !arguments)
                chain = chainOf(whole.get());
            open(std::move(chain), "");
        });
    }
    HRESULT get_Function(IUnknown** function) override { return give(function, chain_.function); }
    HRESULT get_FunctionArguments(IRasterFunctionArguments** arguments) override {
        return give(arguments, chain_.arguments);
    }
    HRESULT get_Properties(IPropertySet** properties) override { return give(properties, chain_.properties); }
    HRESULT get_RasterInfo(IRasterInfo** info) override {
        return guarded([&] {
            return give(info, newRasterInfo(*bound().pixels->shape(), bound().place.get(), bound().slices.get()));
        });
    }
    HRESULT FindFunctionArguments(IUID* classId, IArray** arguments) override {
        if (!classId || !arguments) return E_POINTER;
        return guarded([&] {
            Guid id{};
            check(classId->get_Value(&id));
            const Ref<IArray> all = newArray();
            for (const FunctionChain& found : functionsOfClass(static_cast<IDataset*>(this), id))
                check(all->Add(found.arguments.get()));
            return give(arguments, all);
        });
    }

    // IFunctionRasterFile, IAutoRefresh
    HRESULT Save(BSTR path, IWorkspace* workspace) override {
        if (!path || !*path) return E_INVALIDARG;
        return guarded([&] {
            Bstr folder;
            if (workspace) check(workspace->get_PathName(folder.out()));
            const std::string file = absolutePath(joinPath(folder.str(), bstrToUtf8(path)));
            if (!isFunctionFile(file))
                fail(E_INVALIDARG, "The name of the function raster's file doesn't end with .qfr or .qfrx.");
            bound();
            writeFunctionFile(file, newTemplate(chain_).get());
            file_ = file;
        });
    }
    HRESULT Refresh() override {
        return guarded([&] { rebind(); });
    }
    HRESULT put_AutoRefresh(VARIANT_BOOL on) override { return refreshes_ = on != 0, S_OK; }
    HRESULT get_AutoRefresh(VARIANT_BOOL* on) override { return give(on, refreshes_); }

    // The number of the last change to anything that this dataset is computed from. All datasets above ask for it, and
    // a search of the whole chain takes long. So the chain is searched only after a change of any arguments, and at
    // intervals for changed files.
    uint64_t revision() override {
        const std::lock_guard turn(innerDataset_.filling());
        const uint64_t now = lastArgumentsRevision();
        const bool isChanged = std::exchange(lookedAt_, now) != now;
        if (const int64_t start = hundredthsOfSecond(); start >= nextLook_ || isChanged) {
            if (isChanged) lastChange_ = now;  // counts as changed if the search below fails
            nextLook_ = start + 1;
            lastChange_ = lastChangeIn(chain_, datasets_);
            nextLook_ = nextCheckAfter(start, 1);
        }
        return lastChange_;
    }

    HRESULT GetPixelSource(SourceBands* bands) override {
        if (!bands) return E_POINTER;
        return guarded([&] {
            const std::lock_guard turn(innerDataset_.filling());
            if (binding_) fail(E_INVALIDARG, "A function raster can't read itself.");
            const Pixels pixels = bound().pixels;
            *bands = {pixels, 1, static_cast<int32_t>(pixels->shape()->bands.size())};
        });
    }

    // IDataset
    HRESULT get_FullName(IName** fullName) override {
        return guarded(fullName, [&] {
            bound();
            Bstr name;
            check(get_Name(name.out()));
            const auto made = create<IFunctionRasterName>(classes::FunctionRasterName);
            check(made->putref_Template(newTemplate(chain_).get()));
            check(made.query<IDatasetName>()->put_Name(name));
            return give(fullName, made.query<IName>());
        });
    }
    HRESULT get_Name(BSTR* name) override {
        return file_.empty() ? pass(&IDataset::get_Name, name) : give(name, splitPath(file_).name);
    }
    HRESULT get_Type(vexaDatasetType* type) override { return give(type, DatasetRaster); }
    HRESULT CanCopy(VARIANT_BOOL* can) override { return give(can, true); }
    HRESULT Copy(BSTR name, IWorkspace* target, IDataset** copy) override {
        return SaveAs(name, target, nullptr, copy);
    }

    // IRasterDataset2
    HRESULT OpenFromFile(BSTR path) override {
        if (!path) return E_INVALIDARG;
        return guarded([&] {
            const std::string file = absolutePath(bstrToUtf8(path));
            if (!isFunctionFile(file)) fail(E_FAIL, file + " is no file of a function raster.");
            open(chainOf(readFunctionFile(file).get()), file);
        });
    }
    HRESULT get_CompleteName(BSTR* path) override {
        return file_.empty() ? pass(&IRasterDataset2::get_CompleteName, path) : give(path, file_);
    }
    HRESULT CreateDefaultRaster(IRaster** raster) override {
        const HostCall now;
        return placeRaster(pass(&IRasterDataset2::CreateDefaultRaster, raster), raster);
    }
    HRESULT CreateFullRaster(IRaster** raster) override {
        const HostCall now;
        return placeRaster(pass(&IRasterDataset2::CreateFullRaster, raster), raster);
    }

    // IRasterDatasetImpl
    HRESULT CopyTo(IUnknown* target) override { return pass(&IRasterDatasetImpl::CopyTo, target); }
    HRESULT get_IsGeoreferenced(VARIANT_BOOL* is) override {
        return pass(&IRasterDatasetImpl::get_IsGeoreferenced, is);
    }
    HRESULT GetTableLocation(BSTR* name, IWorkspace** workspace) override {
        return pass(&IRasterDatasetImpl::GetTableLocation, name, workspace);
    }
    HRESULT get_AttributeTable(ITable** table) override { return pass(&IRasterDatasetImpl::get_AttributeTable, table); }
    HRESULT get_Reserved1(VARIANT_BOOL* nothing) override { return pass(&IRasterDatasetImpl::get_Reserved1, nothing); }
    HRESULT get_Reserved7(VARIANT_BOOL* nothing) override { return pass(&IRasterDatasetImpl::get_Reserved7, nothing); }
    HRESULT Reserved2() override { return E_NOTIMPL; }  // Reserved2 to Reserved9 belong to several interfaces
    HRESULT Reserved3() override { return E_NOTIMPL; }
    HRESULT Reserved4() override { return E_NOTIMPL; }
    HRESULT Reserved5() override { return E_NOTIMPL; }
    HRESULT Reserved6() override { return E_NOTIMPL; }
    HRESULT Reserved8() override { return E_NOTIMPL; }
    HRESULT Reserved9() override { return E_NOTIMPL; }
    HRESULT GetInputDataset(int32_t index, IUnknown** dataset) override {
        return guarded(dataset, [&] {
            const Ref<IUnknown> found = input(index);
            return found ? give(dataset, found) : S_FALSE;
        });
    }

    // IGeoDataset2: if a transform leads to the map, extent and reference are those of the map.
    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        if (!reference) return E_POINTER;
        return guarded([&] {
            Ref<ISpatialReference> map;  // the transform may name none if the raster has one
            if (const auto place = bound().place) check(place->get_SpatialReference(map.out()));
            return systemOf(map.get()).isKnown() ? give(reference, map) : get_NativeSpatialReference(reference);
        });
    }
    HRESULT get_Extent(IEnvelope** extent) override {
        if (!extent) return E_POINTER;
        return guarded([&] {
            Ref<IEnvelope> area;
            Ref<ISpatialReference> reference;
            check(get_NativeExtent(area.out()));
            const auto place = bound().place;
            if (!place) return give(extent, area);
            check(get_SpatialReference(reference.out()));
            return give(extent, newEnvelope(extentThrough(*place, boxOf(area.get())), reference.get()));
        });
    }
    HRESULT get_GeodataXform(IGeodataXform** xform) override {
        return guarded([&] { return give(xform, bound().place); });
    }
    HRESULT get_NativeSpatialReference(ISpatialReference** reference) override {
        return pass(&IGeoDataset2::get_NativeSpatialReference, reference);
    }
    HRESULT get_NativeExtent(IEnvelope** extent) override { return pass(&IGeoDataset2::get_NativeExtent, extent); }

    // IMultidimensionalDataset
    HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** info) override {
        return guarded(info, [&] { return bound().slices ? give(info, bound().slices) : S_FALSE; });
    }
    HRESULT get_IsMultidimensional(VARIANT_BOOL* is) override {
        return guarded([&] { return give(is, bound().slices != nullptr); });
    }

    // ISaveAs2: saves what the dataset's full raster shows.
    HRESULT SaveAs(BSTR name, IWorkspace* workspace, BSTR format, IDataset** dataset) override {
        return guarded([&] { return rasterAs<ISaveAs>()->SaveAs(name, workspace, format, dataset); });
    }
    HRESULT CanSaveAs(BSTR format, VARIANT_BOOL* can) override { return pass(&ISaveAs2::CanSaveAs, format, can); }
    HRESULT SaveAsRasterDataset(BSTR name, IWorkspace* workspace, BSTR format, IRasterStorageDef* storage,
                                IRasterDataset** dataset) override {
        return guarded(
            [&] { return rasterAs<ISaveAs2>()->SaveAsRasterDataset(name, workspace, format, storage, dataset); });
    }

protected:
    void* answer(const Guid& id) override {
        if (void* own = Object::answer(id)) return own;
        return answerInside(id);
    }
    void lastRelease() override { innerDataset_.end(); }
    IUnknown* wholeObject() const override { return outerObject(); }
    void prepare() override { rebindIfChanged(); }

    Ref<IPropertySet> ownProperties() override { return chain_.properties; }
    Ref<IRasterKeyProperties> propertiesBelow() override { return input(0).query<IRasterKeyProperties>(); }
    Ref<IRasterKeyProperties> bandProperties() override {
        rebindIfChanged();
        return innerAs<IRasterKeyProperties>();
    }

private:
    struct Binding {  // While it lives, rebindIfChanged doesn't bind the dataset again.
        explicit Binding(FunctionRasterDataset& of)
            : isBinding(of.binding_), wasBinding(std::exchange(isBinding, true)) {}
        ~Binding() { isBinding = wasBinding; }
        Binding(const Binding&) = delete;
        bool& isBinding;
        const bool wasBinding;
    };

    void bind(const FunctionChain& chain) {
        const Binding binding(*this);
        const HostCall all;  // covers all questions to what lies below
        const uint64_t oldRevision = lastArgumentsRevision(), ownBefore = argumentChangesOfThisThread();
        const PlacedPixels bound = bindFunction(chain.function.get(), chain.arguments.get());
        // The name is temporary, so the dataset isn't registered under it.
        check(innerAs<IRasterDatasetPrivate>()->put_Registered(VARIANT_FALSE));
        check(innerAs<IRasterDataset2>()->OpenFromFile(Bstr(nameOf(bound.pixels))));
        bound_ = bound;
        // The list is filled now and not during a read, because the host may be using its rasters then.
        datasets_.clear();
        try {
            lastChangeIn(chain, datasets_);
        } catch (const Failure&) {}  // arguments of hosts may fail to tell what is below
        // Changes that other threads made during the binding may be missing in it, so the dataset counts as bound
        // before these changes.
        const uint64_t after = lastArgumentsRevision();
        seenRevision_ = boundAt_ =
            after - oldRevision == argumentChangesOfThisThread() - ownBefore ? after : oldRevision;
        lookedAt_ = 0;
    }
    // Binds the same chain again. `chain_` isn't replaced: other threads may be reading it.
    void rebind() {
        const std::lock_guard turn(innerDataset_.filling());
        if (!chain_.function) fail(E_PENDING, "The function raster has no function yet.");
        try {
            bind(chain_);
        } catch (...) {
            // The old pixels must not pass for those of the new arguments.
            bound_ = {};
            boundAt_ = 0;
            seenRevision_ = lastArgumentsRevision();
            const Binding binding(*this);
            innerAs<IRasterDataset4>()->Close();
            throw;
        }
    }
    // Binds the chain again if its arguments or files have changed. Files are checked at intervals even if no argument
    // has changed, because another program may have georeferenced one anew.
    void rebindIfChanged() {
        const uint64_t newRevision = lastArgumentsRevision();
        const int64_t time = hundredthsOfSecond();
        if (!refreshes_ || (seenRevision_ == newRevision && seenWhen_.exchange(time) == time)) return;
        const std::lock_guard turn(innerDataset_.filling());
        if (binding_ || !chain_.function) return;
        uint64_t lastChange = 0;
        try {
            lastChange = revision();
        } catch (const Failure&) {
            if (seenRevision_ != newRevision) throw;  // arguments of hosts may fail to tell what is below
        }
        if (lastChange > boundAt_ && boundAt_ < lastArgumentsRevision()) rebind();
        else seenRevision_ = newRevision;
    }
    PlacedPixels bound() {  // a copy: another thread may bind it anew meanwhile
        const std::lock_guard turn(innerDataset_.filling());
        rebindIfChanged();
        if (!bound_.pixels) fail(E_PENDING, "The function raster has no function yet, or can't be bound.");
        return bound_;
    }

    template<class I> Ref<I> rasterAs() {
        Ref<IRaster> raster;
        check(CreateFullRaster(raster.out()));
        return raster.query<I>();
    }
    // Sets the raster to where the chain puts it, and to the cell size that the properties of the dataset ask for.
    HRESULT placeRaster(HRESULT made, IRaster** raster) {
        if (made != S_OK) return made;
        return guarded([&] {
            if (const auto place = bound().place) check(queryAs<IRaster2>(*raster)->put_GeodataXform(place.get()));
            const auto size = property(chain_.properties.get(), "_cellsize").object<IPoint>();
            const Variant native = property(chain_.properties.get(), "_native");
            if (!size || (!native.empty() && native.as<bool>())) return;
            double width = 0, height = 0;
            check(size->QueryCoords(&width, &height));
            setGrid(*raster, GridGeometry::fitted(gridOf(*raster).extent(), width, height));
        });
    }
    // The dataset behind one of the function's inputs; null where there are no more.
    Ref<IUnknown> input(int32_t index) {
        rebindIfChanged();
        if (!chain_.arguments || index < 0) return nullptr;
        const std::vector<Ref<IUnknown>> inputs = inputsOf(chain_.arguments.get());
        return static_cast<size_t>(index) < inputs.size() ? datasetBehind(inputs[static_cast<size_t>(index)]) : nullptr;
    }

    FunctionChain chain_;
    PlacedPixels bound_;
    ShownDatasets datasets_;
    std::string file_;      // the file that it was read from or saved to
    uint64_t boundAt_ = 0;  // number of the last change of arguments that is bound
    std::atomic<uint64_t> seenRevision_ = 0;
    std::atomic<int64_t> seenWhen_ = 0;
    uint64_t lookedAt_ = 0, lastChange_ = 0;
    int64_t nextLook_ = 0;
    bool refreshes_ = true, binding_ = false;
};
REGISTER_CLASS(FunctionRasterDataset);

}  // namespace

Ref<IUnknown> newFunctionRaster(IFunctionTemplate* chain) {
    const Ref<FunctionRasterDataset> made = make<FunctionRasterDataset>();
    made->open(chainOf(chain), "");
    return Ref<IUnknown>(static_cast<IDataset*>(made.get()));
}

}  // namespace vexa
