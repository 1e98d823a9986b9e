// A cache of the most recently used objects, each under a key. Class Memoizer.
#pragma once

#include <vexa/automation.h>

namespace vexa {

// Keys are texts; a number counts as its text. Letter case matters.
struct IMemoizer : IUnknown {
    static constexpr Guid iid{"70E17160-11C3-40F5-87FD-3E58826B3B3A"};
    virtual HRESULT Store(VARIANT key, IUnknown* object) = 0;    // replaces the object that the key held
    virtual HRESULT Lookup(VARIANT key, IUnknown** object) = 0;  // S_FALSE and null when the key holds nothing
    virtual HRESULT Has(VARIANT key, VARIANT_BOOL* has) = 0;     // doesn't count as use
    virtual HRESULT Clear() = 0;
    virtual HRESULT Drop(VARIANT key) = 0;            // S_FALSE when the key holds nothing
    virtual HRESULT put_Capacity(int32_t count) = 0;  // at least 1
};

namespace classes {
// Answers IMemoizer.
inline constexpr Guid Memoizer{"3A857A42-5EBE-41B0-8AB2-4E6CD573201F"};
// One object per thread.
// Answers IMemoizer.
inline constexpr Guid RasterDatasetMemoizer{"C3AD4010-B5E2-4D43-8CC1-C37F482AA247"};
// Answers IMemoizer.
inline constexpr Guid RasterServiceDatasetMemoizer{"0B356383-6954-44DF-803B-952BD7C96584"};
}  // namespace classes

}  // namespace vexa
