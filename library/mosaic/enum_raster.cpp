// Enumerates the slices of a raster. Each slice is a copy of the raster that shows only this one.
#include <vexa/multidimensional.h>
#include <vexa/raster.h>

#include "platform/core/clone.h"
#include "platform/core/persisted.h"

namespace vexa {
namespace {

// Init, a copy from another enumeration and a loaded state all end in readSlices, which asks the
// raster for the definitions of its slices. Next then turns one definition at a time into a
// raster, so a slice costs nothing until it is reached. Until slices have been read, checkReady
// raises E_PENDING.
class EnumRaster final : public Object<EnumRaster, IEnumRaster2, ClonedByAsking<EnumRaster>, StreamForm<EnumRaster>,
                                       VersionForm<EnumRaster>, XmlForm<EnumRaster>, JsonForm<EnumRaster>> {
public:
    static constexpr Guid clsid = classes::EnumRaster;
    static constexpr auto className = "EnumRaster";
    static constexpr Versions versions = Versions::from(10);
    struct State {
        Ref<IMultidimensionalRaster> raster;
        Ref<IMultidimensionalDefinition> definition;  // of the whole raster
        void fields(auto& a) {
            a("MdRaster", raster, {.type = "Raster"});
            a("MdDef", definition, {.type = "MultidimensionalDefinition"});
        }
    };
    State state;

    HRESULT Next(IRaster** raster) override {
        return guarded(raster, [&] {
            checkReady();
            if (nextIndex_ == slices_->size()) return S_FALSE;
            Ref<IClone> copy;
            // The definition is set on a copy, because setting it on the original would change the
            // raster that all other slices are made from.
            const auto original = state.raster.query<IClone>();
            if (!original) fail(E_NOINTERFACE, "The raster can't be copied.");
            check(original->Clone(copy.out()));
            const auto slice = copy.query<IMultidimensionalRaster>();
            if (!slice) fail(E_FAIL, "The raster's copy has no slices.");
            check(slice->putref_MultidimensionalDefinition((*slices_)[nextIndex_].get()));
            // The position moves on only once the slice has been set, so a call that fails before
            // this tries the same slice again next time.
            ++nextIndex_;
            return give(raster, slice.query<IRaster>());
        });
    }
    HRESULT Reset() override {
        return guarded([&] {
            checkReady();
            // The slices aren't read again; only the position returns to the first one.
            nextIndex_ = 0;
        });
    }
    HRESULT get_Raster(IMultidimensionalRaster** raster) override { return give(raster, state.raster); }
    HRESULT Init(IMultidimensionalRaster* raster) override {
        if (!raster) return E_INVALIDARG;
        return guarded([&] { return readSlices(Ref(raster)); });
    }
    HRESULT get_Count(int32_t* count) override {
        if (!count) return E_INVALIDARG;
        *count = -1;
        return guarded([&] {
            checkReady();
            return give(count, static_cast<int32_t>(slices_->size()));
        });
    }
    HRESULT GetRemaining(IArray** rasters) override {
        if (!rasters) return E_INVALIDARG;
        *rasters = nullptr;
        return guarded([&] {
            const Ref<IArray> all = newArray();
            checkReady();
            if (nextIndex_ == slices_->size()) return S_FALSE;
            // Next moves the shared position, so the enumeration is at its end afterwards. The
            // S_FALSE that Next returns there ends the loop.
            for (Ref<IRaster> raster; check(Next(raster.out())) == S_OK;) check(all->Add(raster.get()));
            return give(rasters, all);
        });
    }
    HRESULT GetSizeMax(uint64_t*) override { return E_NOTIMPL; }

    // Only the raster is taken over. The slices are read anew from it, and the copy begins at the
    // first slice wherever the other one stands.
    void takeFrom(IUnknown& source) {
        const auto other = queryAs<IEnumRaster2>(&source);
        Ref<IMultidimensionalRaster> raster;
        if (!other) fail(E_INVALIDARG, "Only another enumeration of slices can be copied.");
        check(other->get_Raster(raster.out()));
        if (!raster) fail(E_INVALIDARG, "The enumeration has no raster.");
        readSlices(raster);
    }
    void afterStateChange() {
        // The state is moved out first because readSlices empties it and fills it again only on
        // success. `stored` keeps the raster and definition alive meanwhile.
        const State stored = std::exchange(state, {});
        if (!stored.raster) fail(E_INVALIDARG, "The enumeration has no raster.");
        // readSlices asks the raster for its definition, so the stored one has to be set before.
        if (stored.definition) check(stored.raster->putref_MultidimensionalDefinition(stored.definition.get()));
        readSlices(stored.raster);
    }

private:
    void checkReady() const {
        if (!slices_) fail(E_PENDING, "The enumeration has no raster yet.");
    }
    // S_FALSE for a raster without dimensions. Then, and after a failure, there is nothing to enumerate.
    HRESULT readSlices(const Ref<IMultidimensionalRaster>& raster) {
        // `raster` must not refer to state.raster, which is emptied here before the parameter is
        // used.
        state = {};
        slices_.reset();
        nextIndex_ = 0;
        Ref<IMultidimensionalInfo> info;
        Ref<IMultidimensionalDefinition> definition;
        Ref<IArray> slices;
        check(raster->get_MultidimensionalInfo(info.out()));
        if (!info) return S_FALSE;
        check(raster->get_MultidimensionalDefinition(definition.out()));
        bool isReverse = false;
        if (definition) {
            Ref<IPropertySet> properties;
            check(definition->get_Properties(properties.out()));
            // Either of the two properties reverses the order; without a definition the order
            // stays forward.
            isReverse = option(properties.get(), "ReverseOrderSlices") ||
                        option(properties.get(), "reverseOrderAndFreshSlices");
        }
        const auto query = info.query<ISliceQuery>();
        if (!query) fail(E_NOINTERFACE, "The raster doesn't tell its slices.");
        check(query->GetSlices(Bstr(isReverse ? "*reverse*" : "*"), slices.out()));
        // Set after all calls that can fail, so that a failed reading leaves the enumeration
        // without slices instead of half filled. An empty list still counts as ready: Next then
        // returns S_FALSE at once.
        slices_ = objectsOf<IMultidimensionalDefinition>(slices.get());
        state = {raster, definition};
        return S_OK;
    }

    std::optional<std::vector<Ref<IMultidimensionalDefinition>>> slices_;
    size_t nextIndex_ = 0;
};
REGISTER_CLASS(EnumRaster);

}  // namespace
}  // namespace vexa
