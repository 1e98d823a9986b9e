// The objects by which hosts list the slices of a multidimensional raster, and select some of them.
#include "platform/core/containers.h"
#include "platform/core/persisted.h"
#include "platform/raster_store/slices/slices.h"

namespace vexa {
namespace {

// Holds one DimensionRange as an object that hosts can fill and store as text. Its State derives
// from DimensionRange, so it has the fields of the range, and newDefinition can assign a whole
// range to it.
class DimensionFilter final : public Object<DimensionFilter, IDimensionFilter, PersistedInText<DimensionFilter>> {
public:
    static constexpr Guid clsid = classes::DimensionFilter;
    static constexpr auto className = "DimensionFilter";
    static constexpr Versions versions{1};
    struct State : DimensionRange {
        void check() const {
            // Slices::isChosen walks minValues and reads maxValues at the same index, so a shorter
            // second list would make it read past the end.
            if (minValues.size() != maxValues.size()) fail(E_FAIL, "The stored dimension filter is damaged.");
        }
    };
    State state;

    PROPERTY(BSTR, VariableName, state.variable);
    PROPERTY(BSTR, DimensionName, state.dimension);
    HRESULT get_Values(IDoubleArray** from, IDoubleArray** to) override {
        if (!from || !to) return E_POINTER;
        return guarded([&] {
            give(from, newDoubleArray(state.minValues));
            give(to, newDoubleArray(state.maxValues));
        });
    }
    HRESULT putref_Values(IDoubleArray* from, IDoubleArray* to) override {
        return guarded([&] {
            // Without `to`, each value is a range of its own: {0, 50} selects 0 and 50, but not
            // what lies between. Both lists are built and compared before the state changes, so a
            // failure leaves the earlier ranges in place.
            std::vector<double> first = valuesOf(from), last = to ? valuesOf(to) : first;
            if (first.size() != last.size()) fail(E_INVALIDARG, "A range of values lacks one of its ends.");
            state.minValues = std::move(first);
            state.maxValues = std::move(last);
        });
    }
};
REGISTER_CLASS(DimensionFilter);

// A list of filters, with the index of a slice if the definition stands for a single one. rangesOf
// turns the filters into ranges for Slices, and newDefinition goes the other way.
class MultidimensionalDefinition final : public Object<MultidimensionalDefinition, IMultidimensionalDefinition,
                                                       ISliceDefinition, PersistedInText<MultidimensionalDefinition>> {
public:
    static constexpr Guid clsid = classes::MultidimensionalDefinition;
    static constexpr auto className = "MultidimensionalDefinition";
    static constexpr Versions versions{1};
    struct State {
        std::vector<Ref<IDimensionFilter>> filters;
        Ref<IPropertySet> properties;
        int32_t slice = -1;
        void fields(auto& a) {
            a("Filters", filters);
            a("Properties", properties, {.type = "PropertySet"});
            a("SliceIndex", slice);
        }
        void check() const {
            // get_VariableName calls the first filter without testing it, so no null may get into
            // the list. Add refuses null as well.
            for (const auto& filter : filters)
                if (!filter) fail(E_FAIL, "The stored definition is damaged.");
        }
    };
    State state;

    HRESULT get_Count(int32_t* count) override { return give(count, static_cast<int32_t>(state.filters.size())); }
    HRESULT get_Filter(int32_t index, IDimensionFilter** filter) override {
        if (!filter) return E_POINTER;
        *filter = nullptr;
        // An index out of range isn't an error but gives S_FALSE and a null filter, so callers
        // have to look at the pointer, as rangesOf does.
        if (index < 0 || static_cast<size_t>(index) >= state.filters.size()) return S_FALSE;
        return give(filter, state.filters[static_cast<size_t>(index)]);
    }
    HRESULT Add(IDimensionFilter* filter) override {
        if (!filter) return E_INVALIDARG;
        // The list refers to the caller's filter and doesn't copy it, so later changes of the
        // filter also change the definition.
        return guarded([&] { state.filters.emplace_back(filter); });
    }
    HRESULT get_Properties(IPropertySet** properties) override {
        if (!properties) return E_POINTER;
        return guarded([&] {
            // The set is created at the first request and kept, so that what a caller puts into it
            // stays with the definition.
            if (!state.properties) state.properties = newPropertySet();
            return give(properties, state.properties);
        });
    }
    PROPERTY(int32_t, SliceIndex, state.slice);
    HRESULT get_VariableName(BSTR* name) override {
        return state.filters.empty() ? give(name, "") : state.filters[0]->get_VariableName(name);
    }
};
REGISTER_CLASS(MultidimensionalDefinition);

// Offers the coordinates of one variable's slices to hosts. Names of variables and dimensions are
// compared without regard to case, and an unknown one gives S_FALSE and no array.
class MultidimensionalInfo final
    : public Object<MultidimensionalInfo, IMultidimensionalInfo, ISliceQuery, PersistedInText<MultidimensionalInfo>> {
public:
    static constexpr Guid clsid = classes::MultidimensionalInfo;
    static constexpr auto className = "MultidimensionalInfo";
    static constexpr Versions versions{1};
    using State = Slices;
    State state;

    HRESULT get_Variables(IStringArray** names) override {
        return guarded([&] { return give(names, newStringArray(std::vector{state.variable})); });
    }
    HRESULT GetDimensions(BSTR variable, IStringArray** names) override {
        if (!names) return E_POINTER;
        *names = nullptr;
        if (!equalNoCase(bstrToUtf8(variable), state.variable)) return S_FALSE;
        return guarded([&] {
            std::vector<std::string> all;
            for (const SliceDimension& dimension : state.dimensions) all.push_back(dimension.name);
            return give(names, newStringArray(all));
        });
    }
    HRESULT GetValues(BSTR dimension, BSTR variable, IDoubleArray** values) override {
        return guarded(values, [&] {
            const std::string name = bstrToUtf8(dimension);
            if (!equalNoCase(bstrToUtf8(variable), state.variable)) return S_FALSE;
            // A dimension has one value for each slice, often with repeats. Calling distinct() on
            // a Slices with only this dimension sorts them and drops the repeats: {5, 5, 6, 6}
            // becomes {5, 6}.
            for (const SliceDimension& own : state.dimensions)
                if (equalNoCase(own.name, name))
                    return give(
                        values,
                        newDoubleArray(Slices{.variable = "", .dimensions = {own}}.distinct().dimensions[0].values));
            return S_FALSE;
        });
    }

    HRESULT get_SliceCount(int32_t* count) override { return give(count, static_cast<int32_t>(state.size())); }
    HRESULT GetSlices(BSTR order, IArray** definitions) override {
        return guarded(definitions, [&] {
            const std::string asked = bstrToUtf8(order);
            const bool isReverse = asked == "*reverse*";
            if (asked != "*" && !isReverse) fail(E_INVALIDARG, "There is no order of slices named " + asked + ".");
            const Ref<IArray> all = newArray();
            for (size_t i = 0; i < state.size(); ++i) {
                const size_t slice = isReverse ? state.size() - 1 - i : i;
                // The definition names the slice both by its coordinates and by its index. The
                // index isn't renumbered in reverse order: with three slices, *reverse* gives 2,
                // 1, 0.
                check(all->Add(newDefinition(state.placeOf(slice), static_cast<int32_t>(slice)).get()));
            }
            return give(definitions, all);
        });
    }
    HRESULT get_Layout(int32_t* layout) override { return give(layout, state.layout); }
    HRESULT Filter(IMultidimensionalDefinition* definition, IMultidimensionalInfo** chosen) override {
        if (!chosen) return E_POINTER;
        *chosen = nullptr;
        // A null definition gives no ranges and so keeps all slices. If no slice fits, the new
        // object still has its dimensions, but without values and with a count of 0. It numbers
        // its slices from 0, so an index of this object doesn't hold there.
        return guarded(
            [&] { return give(chosen, newMultidimensionalInfo(state.subset(state.slicesIn(rangesOf(definition))))); });
    }
};
REGISTER_CLASS(MultidimensionalInfo);

}  // namespace

// Reads the filters through their interface alone, so they may be of another class than
// DimensionFilter. That is why the lengths of the two lists are compared here again.
std::vector<DimensionRange> rangesOf(IMultidimensionalDefinition* definition) {
    std::vector<DimensionRange> ranges;
    int32_t count = 0;
    if (definition) check(definition->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        Ref<IDimensionFilter> filter;
        Bstr variable, dimension;
        Ref<IDoubleArray> from, to;
        check(definition->get_Filter(i, filter.out()));
        if (!filter) fail(E_FAIL, "The definition lacks one of its filters.");
        check(filter->get_VariableName(variable.out()));
        check(filter->get_DimensionName(dimension.out()));
        check(filter->get_Values(from.out(), to.out()));
        ranges.push_back({variable.str(), dimension.str(), valuesOf(from.get()), valuesOf(to.get())});
        if (ranges.back().minValues.size() != ranges.back().maxValues.size())
            fail(E_INVALIDARG, "A range of values lacks one of its ends.");
    }
    return ranges;
}

Ref<IMultidimensionalDefinition> newDefinition(const std::vector<DimensionRange>& ranges, int32_t slice) {
    const Ref<MultidimensionalDefinition> result = make<MultidimensionalDefinition>();
    for (const DimensionRange& range : ranges) {
        const Ref<DimensionFilter> filter = make<DimensionFilter>();
        static_cast<DimensionRange&>(filter->state) = range;
        result->state.filters.push_back(filter);
    }
    result->state.slice = slice;
    return result;
}

// A definition without ISliceDefinition leaves the index at -1, as does one that was never given a
// slice.
int32_t sliceIndexOf(IMultidimensionalDefinition* definition) {
    int32_t index = -1;
    if (const auto slice = queryAs<ISliceDefinition>(definition)) check(slice->get_SliceIndex(&index));
    return index;
}

Ref<IMultidimensionalInfo> newMultidimensionalInfo(Slices slices) {
    const Ref<MultidimensionalInfo> made = make<MultidimensionalInfo>();
    made->state = std::move(slices);
    return made;
}
std::optional<Slices> slicesOfInfo(IMultidimensionalInfo* info) {
    const auto own = implementation<MultidimensionalInfo>(info);
    // The caller gets a copy, so changing it leaves the object as it is.
    return own ? std::optional(own->state) : std::nullopt;
}

}  // namespace vexa
