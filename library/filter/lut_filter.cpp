// LutFilter: replaces integers by means of a lookup table. Values outside the table become NoData.
#include "filter/basic_filter.h"
#include "filter/value_map.h"

#include "platform/core/persisted.h"

#include <vexa/pixel_filters.h>

namespace vexa {
namespace {

// Keeps a table of integers whose entry 0 belongs to the pixel value Offset, and replaces the
// pixels of real planes by their entries. get_Value and put_Value reach an entry through entryOf,
// while filterPlane does its own lookup on a captured pointer and copies of the table's size,
// offset and marker. On both paths an entry equal to the unset marker counts as unassigned.
// Setters that alter the table end in changed().
class LutFilter final
    : public Object<LutFilter, FilterOf<LutFilter>, ILutFilter, StreamForm<LutFilter>, VersionForm<LutFilter>> {
public:
    static constexpr Guid clsid = classes::LutFilter;
    static constexpr auto className = "LutFilter";
    static constexpr Versions versions = Versions::from(4);

    struct State {
        int32_t unset = static_cast<int32_t>(0x80808080);  // marks entries without an assigned value
        int32_t offset = 0;                                // the pixel value of entry 0
        std::vector<int32_t> entries;
        // The marker is stored along with the entries, since unassigned ones can only be told
        // apart by it.
        void fields(auto& a) {
            a("Unset", unset);
            a("Offset", offset);
            a("Entries", entries);
        }
    };
    State state;
    void afterStateChange() { changed(); }

    FILTER_SETTING(int32_t, Offset, state.offset);
    HRESULT get_Size(int32_t* size) override { return give(size, state.entries.size()); }
    HRESULT put_Size(int32_t size) override {
        if (size < 0) return E_INVALIDARG;
        if (static_cast<size_t>(size) == state.entries.size()) return S_OK;
        return guarded([&] {
            // Emptied first, because resize alone would keep the old values and mark only the
            // added entries. A new size thus drops all assignments, while setting the same size
            // again keeps them.
            state.entries = {};
            state.entries.resize(static_cast<size_t>(size), state.unset);
            changed();
        });
    }
    HRESULT get_Value(int32_t input, int32_t* output) override {
        if (!output) return E_POINTER;
        const int32_t* entry = entryOf(input);
        if (!entry) return E_INVALIDARG;
        *output = *entry;
        return *entry == state.unset ? S_FALSE : S_OK;
    }
    HRESULT put_Value(int32_t input, int32_t output) override {
        int32_t* entry = entryOf(input);
        if (!entry) return E_INVALIDARG;
        *entry = output;
        return changed();
    }

protected:
    Kept keptMeaning() const override { return Kept::role; }
    std::optional<HRESULT> resultIfIdle(int32_t, rstPixelType) override {
        return state.entries.empty() ? std::optional(S_FALSE) : std::nullopt;
    }
    void filterPlane(const Plane& plane, int32_t) override {
        if (!isReal(plane.type)) return;
        visitPlane(plane, [&](auto view) {
            using T = typename decltype(view)::Value;
            mapValues(view, Which::all,
                      [entries = state.entries.data(), size = state.entries.size(), offset = state.offset,
                       unset = state.unset](T value, bool& isValid) {
                          isValid = false;
                          // The cast to int32_t below is only defined within these bounds.
                          // Not-a-number fails the comparisons as well and so becomes NoData. The
                          // cast drops fractions: 12.7 looks up 12.
                          if constexpr (std::is_floating_point_v<T>)
                              if (!(value > -2147483649.0 && value < 2147483648.0)) return value;
                          // Unsigned subtraction wraps around, so that one comparison finds values below and above the
                          // table.
                          const uint32_t entry =
                              static_cast<uint32_t>(static_cast<int32_t>(value)) - static_cast<uint32_t>(offset);
                          // With offset 10 and 5 entries, 12 gives entry 2, while 9 wraps around
                          // to 4294967295 and fails the first test.
                          if (entry >= size || entries[entry] == unset) return value;
                          isValid = true;
                          return static_cast<T>(entries[entry]);
                      });
        });
    }

private:
    int32_t* entryOf(int32_t input) {
        // In 64 bits the difference can't overflow: input 2147483647 with offset -1 gives
        // 2147483648.
        const int64_t entry = int64_t{input} - state.offset;
        return entry >= 0 && entry < static_cast<int64_t>(state.entries.size())
                   ? &state.entries[static_cast<size_t>(entry)]
                   : nullptr;
    }
};
REGISTER_CLASS(LutFilter);

}  // namespace
}  // namespace vexa
