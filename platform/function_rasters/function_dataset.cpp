// A dataset around a function. It takes in an ordinary raster dataset, which reads the function's pixels as those of a file
// and answers for all that datasets do; here is only what a chain adds to that.
#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/core/persisted.h"
#include "platform/function_rasters/chain_input.h"
#include "platform/function_rasters/function_arguments.h"
#include "platform/function_rasters/function_template.h"
#include "platform/function_rasters/raster_info_object.h"
#include "platform/raster_store/computed_raster.h"

namespace vexa {
namespace {

class FunctionRasterDataset final
    : public Object<FunctionRasterDataset, IFunctionRasterDataset, IDataset, IRasterKeyProperties, IPixelSource> {
public:
    static constexpr Guid clsid = classes::FunctionRasterDataset;
    static constexpr auto className = "FunctionRasterDataset";
    static constexpr bool raisesErrors = true;

    void open(FunctionChain chain) {
        if (!chain.properties) chain.properties = newPropertySet();
        const Pixels pixels = bindFunction(chain.function.get(), chain.arguments.get());
        // Nobody finds it by the name that it has for this moment.
        check(inner<IRasterDatasetPrivate>()->put_Registered(VARIANT_FALSE));
        check(inner<IRasterDataset2>()->OpenFromFile(Bstr(nameOf(pixels))));
        pixels_ = pixels;
        chain_ = std::move(chain);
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
            open(std::move(chain));
        });
    }
    HRESULT get_Function(IUnknown** function) override { return give(function, chain_.function); }
    HRESULT get_FunctionArguments(IRasterFunctionArguments** arguments) override {
        return give(arguments, chain_.arguments);
    }
    HRESULT get_Properties(IPropertySet** properties) override { return give(properties, chain_.properties); }
    HRESULT get_RasterInfo(IRasterInfo** info) override {
        return guarded([&] { return give(info, newRasterInfo(*pixels()->shape())); });
    }
    HRESULT get_Reserved1(IUnknown** nothing) override { return give(nothing, Ref<IUnknown>()); }
    HRESULT get_Reserved2(IUnknown** nothing) override { return give(nothing, Ref<IUnknown>()); }
    HRESULT get_Reserved3(IUnknown** nothing) override { return give(nothing, Ref<IUnknown>()); }

    HRESULT GetPixelSource(SourceBands* bands) override {
        if (!bands) return E_POINTER;
        return guarded([&] { *bands = {pixels(), 1, static_cast<int32_t>(pixels()->shape()->bands.size())}; });
    }

    // IDataset: it has a name of its own.
    HRESULT get_FullName(IName** fullName) override {
        if (!fullName) return E_POINTER;
        *fullName = nullptr;
        return guarded([&] {
            pixels();
            Bstr name;
            check(get_Name(name.out()));
            const auto made = create<IFunctionRasterName>(classes::FunctionRasterName);
            check(made->putref_Template(newTemplate(chain_).get()));
            check(made.query<IDatasetName>()->put_Name(name));
            return give(fullName, made.query<IName>());
        });
    }
    HRESULT get_Name(BSTR* name) override { return pass(&IDataset::get_Name, name); }
    HRESULT get_DisplayName(BSTR* name) override { return pass(&IDataset::get_DisplayName, name); }
    HRESULT put_DisplayName(BSTR name) override { return pass(&IDataset::put_DisplayName, name); }
    HRESULT get_Type(vexaDatasetType* type) override { return give(type, DatasetRaster); }
    HRESULT get_Category(BSTR* category) override { return pass(&IDataset::get_Category, category); }
    HRESULT get_Subsets(IEnumDataset** subsets) override { return pass(&IDataset::get_Subsets, subsets); }
    HRESULT get_Workspace(IWorkspace** workspace) override { return pass(&IDataset::get_Workspace, workspace); }
    HRESULT get_PropertySet(IPropertySet** properties) override { return pass(&IDataset::get_PropertySet, properties); }
    HRESULT CanCopy(VARIANT_BOOL* can) override { return pass(&IDataset::CanCopy, can); }
    HRESULT Copy(BSTR name, IWorkspace* target, IDataset** copy) override {
        return pass(&IDataset::Copy, name, target, copy);
    }
    HRESULT CanDelete(VARIANT_BOOL* can) override { return give(can, false); }
    HRESULT Delete() override { return E_NOTIMPL; }
    HRESULT CanRename(VARIANT_BOOL* can) override { return give(can, false); }
    HRESULT Rename(BSTR) override { return E_NOTIMPL; }

    // IRasterKeyProperties: its own, then those of the raster that it is made of.
    HRESULT GetProperty(BSTR name, VARIANT* value) override {
        if (!value) return E_POINTER;
        VariantInit(value);
        return guarded([&] {
            if (const auto own = findProperty(chain_.properties.get(), bstrToUtf8(name)))
                return VariantCopy(value, &own->get());
            const auto below = input();
            return below ? below->GetProperty(name, value) : E_FAIL;
        });
    }
    HRESULT SetProperty(BSTR name, VARIANT value) override {
        return chain_.properties ? chain_.properties->SetProperty(name, value) : E_PENDING;
    }
    HRESULT RemoveProperty(BSTR name) override {
        const auto own = chain_.properties.query<IPropertySet2>();
        return own ? own->RemoveProperty(name) : E_PENDING;
    }
    HRESULT GetAllProperties(IStringArray** names, IVariantArray** values) override {
        if (!names || !values) return E_POINTER;
        return guarded([&] {
            Ref<IStringArray> allNames = newStringArray();
            auto allValues = create<IVariantArray>(classes::VariantArray);
            if (const auto below = input()) check(below->GetAllProperties(allNames.out(), allValues.out()));
            Variant ownNames, ownValues;
            if (chain_.properties) check(chain_.properties->GetAllProperties(ownNames.out(), ownValues.out()));
            const std::vector<std::string> known = valuesOf(allNames.get());
            for (size_t i = 0; i < countOf(ownNames); ++i) {
                const std::string name = elementOf(ownNames, i).text();
                const auto same =
                    std::ranges::find_if(known, [&](const auto& other) { return equalNoCase(other, name); });
                if (same != known.end()) {
                    check(allValues->put_Element(static_cast<int32_t>(same - known.begin()), elementOf(ownValues, i)));
                    continue;
                }
                check(allNames->Add(Bstr(name)));
                check(allValues->Add(elementOf(ownValues, i)));
            }
            give(names, allNames);
            give(values, allValues);
        });
    }
    HRESULT GetBandProperty(BSTR name, int32_t band, VARIANT* value) override {
        return band < 0 ? GetProperty(name, value) : pass(&IRasterKeyProperties::GetBandProperty, name, band, value);
    }
    HRESULT SetBandProperty(BSTR name, int32_t band, VARIANT value) override {
        return band < 0 ? SetProperty(name, value) : E_NOTIMPL;
    }
    HRESULT RemoveBandProperty(BSTR name, int32_t band) override { return band < 0 ? RemoveProperty(name) : E_NOTIMPL; }
    HRESULT GetAllBandProperties(int32_t band, IStringArray** names, IVariantArray** values) override {
        return band < 0 ? GetAllProperties(names, values)
                        : pass(&IRasterKeyProperties::GetAllBandProperties, band, names, values);
    }

protected:
    void* answer(const Guid& id) override {
        if (void* own = Object::answer(id)) return own;
        void* found = nullptr;
        if (!dataset() || failed(dataset_->QueryInterface(id, &found))) return nullptr;
        outer()->Release();  // who asks counts
        return found;
    }
    void lastRelease() override {
        ending_ = true;  // the dataset inside may ask for the whole once more
        dataset_ = nullptr;
    }

private:
    IUnknown* dataset() {
        if (!dataset_ && !ending_)
            JxCreateInstance(classes::RasterDataset, outer(), 23, IUnknown::iid,
                             reinterpret_cast<void**>(dataset_.out()));
        return dataset_.get();
    }
    // Of the dataset inside, also where the whole answers for itself.
    template<class I> Ref<I> inner() {
        Ref<I> part = queryAs<I>(dataset());
        if (!part) fail(E_FAIL, "Function rasters need the raster library, which isn't loaded.");
        return part;
    }
    template<class I, class... Parameters, class... Values>
    HRESULT pass(HRESULT (I::*operation)(Parameters...), Values... values) {
        return guarded([&] { return (inner<I>().get()->*operation)(values...); });
    }

    const Pixels& pixels() const {
        if (!pixels_) fail(E_PENDING, "The function raster has no function yet.");
        return pixels_;
    }
    Ref<IRasterKeyProperties> input() const {
        Variant raster;
        if (!chain_.arguments || chain_.arguments->GetValue(Bstr("Raster"), raster.out()) != S_OK) return nullptr;
        if (const auto shown = raster.object<IRaster2>()) {
            Ref<IRasterDataset> behind;
            check(shown->get_RasterDataset(behind.out()));
            return behind.query<IRasterKeyProperties>();
        }
        return raster.object<IRasterKeyProperties>();
    }

    Ref<IUnknown> dataset_;
    bool ending_ = false;
    FunctionChain chain_;
    Pixels pixels_;
};
REGISTER_CLASS(FunctionRasterDataset);

}  // namespace

Ref<IUnknown> newFunctionRaster(IFunctionTemplate* chain) {
    const Ref<FunctionRasterDataset> made = make<FunctionRasterDataset>();
    made->open(chainOf(chain));
    return Ref<IUnknown>(static_cast<IDataset*>(made.get()));
}

}  // namespace vexa
