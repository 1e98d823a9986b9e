// An ordered list of filters that is itself a filter. Derived classes decide how the members are applied: one after the
// other to the same pixels (PixelFilterCollection), or each to one band (MultibandFilter).
#pragma once

#include "filter/basic_filter.h"
#include "filter/filter_reach.h"

namespace vexa {

// The methods that alter the list return changed() once the list has its new content, and leave it
// untouched when they refuse an argument. What has to be known before filtering is passed on
// through tell.
struct FilterList : BasicFilter, IPixelFilterCollection, IMultibandFilter, IPixelFilter2, IPixelFilter3, IFilterMargin {
    using Interfaces =
        Answers<BasicFilter, IPixelFilterCollection, IMultibandFilter, IPixelFilter2, IPixelFilter3, IFilterMargin>;

    HRESULT get_Count(int32_t* count) override { return give(count, members.size()); }
    // A negative index appends, and so does an index equal to the count. With two members, 0 to 2
    // and negative numbers are accepted, while 3 gives E_INVALIDARG.
    HRESULT Insert(int32_t index, IPixelFilter* filter) override {
        const auto count = static_cast<int32_t>(members.size());
        if (!filter || index > count) return E_INVALIDARG;
        // The insertion may throw when memory runs out. changed() stands after it, so it is
        // reached only if the filter is really in the list.
        return guarded([&] { members.insert(members.begin() + (index < 0 ? count : index), Ref(filter)), changed(); });
    }
    HRESULT Add(IPixelFilter* filter) override { return Insert(-1, filter); }
    // Later members move down by one index. Unlike in Insert, a negative index is an error here.
    HRESULT Remove(int32_t index) override {
        if (!has(index)) return E_INVALIDARG;
        members.erase(members.begin() + index);
        return changed();
    }
    // Finds the first place of a filter that is in the list more than once. A missing filter isn't
    // an error: the index is -1 and the answer S_FALSE.
    HRESULT Find(IPixelFilter* filter, int32_t* index) override {
        if (!index) return E_POINTER;
        const auto found = std::find(members.begin(), members.end(), Ref(filter));
        *index = found == members.end() ? -1 : static_cast<int32_t>(found - members.begin());
        return *index < 0 ? S_FALSE : S_OK;
    }
    HRESULT get_Filter(int32_t index, IPixelFilter** filter) override {
        // An index outside the list gives a null filter and S_FALSE. E_POINTER is left for the
        // case that even the null can't be handed over.
        if (!has(index)) return succeeded(give(filter, Ref<IPixelFilter>())) ? S_FALSE : E_POINTER;
        return give(filter, members[static_cast<size_t>(index)]);
    }
    HRESULT put_Filter(int32_t index, IPixelFilter* filter) override {
        if (!filter || !has(index)) return E_INVALIDARG;
        members[static_cast<size_t>(index)] = Ref(filter);
        return changed();
    }
    HRESULT Clear() override {
        members.clear();
        return changed();
    }

    // The window of the first member with a window. It isn't enough to pad blocks for a whole chain; filter_reach.h
    // computes the margin for that.
    HRESULT GetSize(int32_t* columns, int32_t* rows) override {
        if (!columns || !rows) return E_POINTER;
        *columns = *rows = 1;
        for (const auto& member : members) {
            member->GetSize(columns, rows);
            if (*columns > 1 || *rows > 1) break;
        }
        return S_OK;
    }
    // Searches in the same way as GetSize, so that size and centre come from the same member. A
    // centre from another member might lie outside the window that was told.
    HRESULT GetCenterPosition(int32_t* column, int32_t* row) override {
        if (!column || !row) return E_POINTER;
        *column = *row = 0;
        for (const auto& member : members) {
            int32_t columns = 1, rows = 1;
            member->GetSize(&columns, &rows);
            if (columns > 1 || rows > 1) return member->GetCenterPosition(column, row);
        }
        return S_OK;
    }

    // Errors of members are ignored here. They report them again when they filter.
    HRESULT PrepareRaster(int32_t columns, int32_t rows, IEnvelope* extent) override {
        return tell<IPixelFilter2>([&](auto& member) { member.PrepareRaster(columns, rows, extent); });
    }
    HRESULT PrepareBlock(IPnt* topLeft, int32_t columns, int32_t rows) override {
        return tell<IPixelFilter2>([&](auto& member) { member.PrepareBlock(topLeft, columns, rows); });
    }
    HRESULT Prepare(IRaster* raster) override {
        return tell<IPixelFilter3>([&](auto& member) { member.Prepare(raster); });
    }
    HRESULT put_Margin(const FilterReach& margin) override {
        return tell<IFilterMargin>([&](auto& member) { member.put_Margin(margin); });
    }

    // Whoever holds a member can change its settings without a call to this list, so the list's
    // own revision isn't enough. With 7 for the list and 4 and 9 for its members the result is 9.
    uint64_t GetRevision() override {
        uint64_t last = BasicFilter::GetRevision();
        for (const auto& member : members)
            if (const auto own = member.query<IFilterOver>()) last = std::max(last, own->GetRevision());
        return last;
    }

    // Insert and put_Filter keep null out, and the loops above call the members without a test.
    // Code that fills the vector directly has to keep to this too.
    std::vector<Ref<IPixelFilter>> members;

private:
    bool has(int32_t index) const { return index >= 0 && static_cast<size_t>(index) < members.size(); }
    // Members without the interface are passed over. A list within the list has these interfaces
    // itself, so a call also gets to the members further down.
    template<class I, class Tell> HRESULT tell(Tell&& what) {
        for (const auto& member : members)
            if (const auto listener = member.query<I>()) what(*listener);
        return S_OK;
    }
};

}  // namespace vexa
