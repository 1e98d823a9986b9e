/*
 * Tests the LRU cache alone, then the object that wraps it, then the enumerator over a list of
 * objects. The cache tests use capacities of 1 and 2, so that a store soon pushes something out
 * and the order of use shows in what is left.
 */
#include "platform/core/memoizer.h"

#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/core/enumerator.h"

#include <gtest/gtest.h>

#include <memory>

namespace vexa {
namespace {

TEST(LastUsed, ForgetsWhatWasNotAskedForLongest) {
    LastUsed<int> memory(2);
    memory.store("a", 1);
    memory.store("b", 2);
    // Finding "a" moves it in front of "b", while `has` moves nothing, so "c" pushes out "b".
    EXPECT_EQ(*memory.find("a"), 1);
    EXPECT_TRUE(memory.has("b"));
    memory.store("c", 3);
    EXPECT_FALSE(memory.has("b"));
    memory.store("a", 4);
    EXPECT_EQ(*memory.find("a"), 4);
    EXPECT_TRUE(memory.has("c")) << "a new value for a known key takes no room";
    memory.setCapacity(1);
    EXPECT_FALSE(memory.has("c"));
    EXPECT_FALSE(memory.drop("c"));
    EXPECT_TRUE(memory.drop("a"));
}

TEST(LastUsed, MayBeAskedByWhatDies) {
    LastUsed<std::shared_ptr<void>> memory(1);
    // A shared_ptr with a deleter calls it even for a null pointer, so each value made here stores
    // "last" as it dies.
    const auto asking = [&] { return std::shared_ptr<void>(nullptr, [&](void*) { memory.store("last", nullptr); }); };
    memory.store("a", asking());
    // "b" pushes out "a", whose deleter stores "last"; that pushes out "b", whose deleter stores
    // "last" once more.
    memory.store("b", asking());
    EXPECT_TRUE(memory.has("last"));
    memory.store("c", asking());
    memory.clear();
    EXPECT_TRUE(memory.has("last"));
}

TEST(Memoizer, KeepsObjectsByText) {
    const Ref<IMemoizer> memo = create<IMemoizer>(classes::Memoizer);
    const Ref<IArray> object = newArray();
    EXPECT_EQ(memo->Store(Variant("Dem.tif"), object.get()), S_OK);
    EXPECT_EQ(memo->Store(Variant("none"), nullptr), E_INVALIDARG);
    // An object has no text that could be a key.
    EXPECT_EQ(memo->Store(Variant(object), object.get()), DISP_E_TYPEMISMATCH);
    Ref<IUnknown> found;
    EXPECT_EQ(memo->Lookup(Variant("Dem.tif"), found.out()), S_OK);
    EXPECT_TRUE(sameObject(found.get(), object.get()));
    // Keys differ by case, and a miss empties `found`.
    EXPECT_EQ(memo->Lookup(Variant("dem.tif"), found.out()), S_FALSE);
    EXPECT_FALSE(found);
    EXPECT_EQ(memo->put_Capacity(0), E_INVALIDARG);
}

struct IEnumArrays : IUnknown {
    static constexpr Guid iid{"89E75919-C287-11D1-AA77-00C04FA33A15"};
    virtual HRESULT Next(IArray** array) = 0;
    virtual HRESULT Reset() = 0;
};

TEST(Enumerator, GoesThroughOnceAndAgain) {
    const Ref<IArray> only = newArray();
    const Ref<IEnumArrays> arrays = enumerate<IEnumArrays>({only});
    Ref<IArray> next;
    for (int pass = 0; pass < 2; ++pass) {
        EXPECT_EQ(arrays->Next(next.out()), S_OK);
        EXPECT_EQ(next, only);
        EXPECT_EQ(arrays->Next(next.out()), S_FALSE);
        EXPECT_FALSE(next);
        arrays->Reset();
    }
    EXPECT_EQ(enumerate<IEnumArrays>()->Next(next.out()), S_FALSE);
}

}  // namespace
}  // namespace vexa
