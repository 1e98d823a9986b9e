// The ordinary raster dataset inside of one whose pixels come from elsewhere. It is made when it is first needed, as a part of
// the whole, and answers all interfaces that the whole doesn't have itself.
#pragma once

#include <vexa/raster_dataset.h>

#include "platform/com/activation.h"

namespace vexa {

class InnerDataset {
public:
    // For the whole's own `answer`; null where the dataset doesn't know the interface, either.
    void* answer(IUnknown* whole, const Guid& id) {
        void* found = nullptr;
        if (!made(whole) || failed(dataset_->QueryInterface(id, &found))) return nullptr;
        whole->Release();  // who asks counts
        return found;
    }
    // Of the dataset inside, also where the whole answers for itself.
    template<class I> Ref<I> as(IUnknown* whole) {
        Ref<I> part = queryAs<I>(made(whole));
        if (!part) fail(E_FAIL, "This dataset needs the raster library, which isn't loaded.");
        return part;
    }
    // With the whole's last reference: the dataset inside may ask for the whole once more.
    void end() {
        isEnding_ = true;
        dataset_ = nullptr;
    }
    bool isEnding() const { return isEnding_; }

private:
    IUnknown* made(IUnknown* whole) {
        if (!dataset_ && !isEnding_)
            JxCreateInstance(classes::RasterDataset, whole, 23, IUnknown::iid,
                             reinterpret_cast<void**>(dataset_.out()));
        return dataset_.get();
    }

    Ref<IUnknown> dataset_;
    bool isEnding_ = false;
};

}  // namespace vexa
