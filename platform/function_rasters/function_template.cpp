// Three classes: a function with its arguments in one object, a variable among the arguments, and the name of a
// function raster.
#include "platform/function_rasters/function_template.h"

#include <vexa/table_function.h>

#include "platform/core/persisted.h"

namespace vexa {
namespace {

// Each class keeps its data in a nested State, whose fields() gives the names under which the
// members are stored as text, while the COM properties read and write the same members.
// newTemplate packs the parts of a chain into one FunctionTemplate, and chainOf takes them out
// again. A FunctionRasterName holds such a template and gets a new dataset from a copy of it on
// each Open, so the template has to be set before the name is opened.
class RasterFunctionVariable final
    : public Object<RasterFunctionVariable, IRasterFunctionVariable, PersistedInText<RasterFunctionVariable>> {
public:
    static constexpr Guid clsid = classes::RasterFunctionVariable;
    static constexpr auto className = "RasterFunctionVariable";
    static constexpr Versions versions{1};
    struct State {
        std::string name;
        Variant value;
        void fields(auto& a) {
            a("Name", name);
            a("Value", value);
        }
    };
    State state;

    PROPERTY(BSTR, Name, state.name);
    HRESULT get_Value(VARIANT* value) override { return give(value, state.value); }
    HRESULT put_Value(VARIANT value) override {
        return guarded([&] { state.value = Variant(value); });
    }
};
REGISTER_CLASS(RasterFunctionVariable);

class FunctionTemplate final : public Object<FunctionTemplate, IFunctionTemplate, PersistedInText<FunctionTemplate>> {
public:
    static constexpr Guid clsid = classes::FunctionTemplate;
    static constexpr auto className = "FunctionTemplate";
    static constexpr Versions versions{1};
    struct State {
        Ref<IUnknown> function;
        Ref<IRasterFunctionArguments> arguments;
        // No COM property gives these out: they are stored with the rest, and chainOf takes them
        // straight from the state.
        Ref<IPropertySet> properties;
        void fields(auto& a) {
            a("Function", function);
            a("Arguments", arguments);
            a("Properties", properties);
        }
        // One matching interface is enough, so the function may itself be a template or a table
        // function. Missing arguments or properties are let through.
        void check() const {  // the form may come from a file that anybody wrote
            if (!function.query<IRasterFunction>() && !function.query<IFunctionTemplate>() &&
                !function.query<ITableFunction>())
                fail(E_FAIL, "A stored function raster has no raster function.");
        }
    };
    State state;

    PROPERTY_OBJECT(IUnknown, Function, state.function);
    PROPERTY_OBJECT(IRasterFunctionArguments, Arguments, state.arguments);
};
REGISTER_CLASS(FunctionTemplate);

class FunctionRasterName final
    : public Object<FunctionRasterName, IDatasetName, IName, IFunctionRasterName, PersistedInText<FunctionRasterName>> {
public:
    static constexpr Guid clsid = classes::FunctionRasterName;
    static constexpr auto className = "FunctionRasterName";
    static constexpr Versions versions{1};
    struct State {
        std::string name, category = "Raster Dataset";
        Ref<IFunctionTemplate> chain;
        void fields(auto& a) {
            a("Name", name);
            a("Category", category);
            a("Template", chain);
        }
    };
    State state;

    PROPERTY(BSTR, Name, state.name);
    HRESULT get_Type(vexaDatasetType* type) override { return give(type, DatasetRaster); }
    PROPERTY(BSTR, Category, state.category);
    // The name belongs to no workspace: the getter hands out a null reference and the setter
    // refuses.
    HRESULT get_WorkspaceName(IWorkspaceName** name) override { return give(name, Ref<IWorkspaceName>()); }
    HRESULT putref_WorkspaceName(IWorkspaceName*) override { return E_NOTIMPL; }
    HRESULT get_SubsetNames(IEnumDatasetName** names) override { return give(names, Ref<IEnumDatasetName>()); }
    // Both names are one text, so setting either changes the other.
    HRESULT get_NameString(BSTR* text) override { return get_Name(text); }
    HRESULT put_NameString(BSTR text) override { return put_Name(text); }

    PROPERTY_OBJECT(IFunctionTemplate, Template, state.chain);

    // Each opened dataset gets a copy of the arguments, which its caller may change.
    HRESULT Open(IUnknown** object) override {
        return guarded(object, [&] {
            if (!state.chain) fail(E_PENDING, "The name of a function raster says no function.");
            // The temporary copy lives until the end of the full expression, so the raw pointer
            // from get() stays valid throughout the call.
            return give(object, newFunctionRaster(copyOf(state.chain).get()));
        });
    }
};
REGISTER_CLASS(FunctionRasterName);

}  // namespace

Ref<IFunctionTemplate> newTemplate(const FunctionChain& chain) {
    const Ref<FunctionTemplate> made = make<FunctionTemplate>();
    // The braces fill State in the order its members are declared, so a reordered State needs a
    // reordered list here.
    made->state = {chain.function, chain.arguments, chain.properties};
    return made;
}
FunctionChain chainOf(IFunctionTemplate* chain) {
    if (!chain) fail(E_INVALIDARG, "There is no function.");
    FunctionChain parts;
    check(chain->get_Function(parts.function.out()));
    check(chain->get_Arguments(parts.arguments.out()));
    // The properties are reached through the class, not the interface; with another implementation
    // they stay unset and the chain is still returned.
    if (const auto own = implementation<FunctionTemplate>(chain)) parts.properties = own->state.properties;
    return parts;
}

}  // namespace vexa
