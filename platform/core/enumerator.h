// Enumerators for lists of objects, for any interface with the operations Next and Reset:
//     return give(names, enumerate<IEnumDatasetName>(found));
#pragma once

#include "platform/com/give.h"
#include "platform/com/object.h"

#include <vector>

#pragma GCC visibility push(hidden)
namespace vexa {

template<class IEnum, class I> class Enumerator final : public Object<Enumerator<IEnum, I>, IEnum> {
public:
    explicit Enumerator(std::vector<Ref<I>> objects) : objects_(std::move(objects)) {}

    HRESULT Next(I** object) override {
        if (!object) return E_POINTER;
        *object = nullptr;
        return nextIndex_ < objects_.size() ? give(object, objects_[nextIndex_++]) : S_FALSE;
    }
    HRESULT Reset() override {
        nextIndex_ = 0;
        return S_OK;
    }

private:
    const std::vector<Ref<I>> objects_;
    size_t nextIndex_ = 0;
};

template<class IEnum, class I> I elementOfNext(HRESULT (IEnum::*)(I**));
template<class IEnum> using ElementOf = decltype(elementOfNext(&IEnum::Next));

// An enumerator of no objects, unless some are given.
template<class IEnum> Ref<IEnum> enumerate(std::vector<Ref<ElementOf<IEnum>>> objects = {}) {
    return make<Enumerator<IEnum, ElementOf<IEnum>>>(std::move(objects));
}

}  // namespace vexa
#pragma GCC visibility pop
