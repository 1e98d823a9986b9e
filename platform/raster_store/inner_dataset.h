// The ordinary raster dataset inside of one whose pixels come from elsewhere. It is made when it is first needed, as a part of
// the whole, and answers all interfaces that the whole doesn't have itself. Threads may share the whole: one of them makes and
// fills what is inside, and the others wait for it.
#pragma once

#include <vexa/raster_dataset.h>

#include "platform/com/activation.h"
#include "platform/com/give.h"
#include "platform/com/object.h"

#include <atomic>
#include <mutex>

namespace vexa {

class InnerDataset {
public:
    void be(const Guid& kind) { kind_ = kind; }  // before it is made

    // For the whole's own `answer`; null where the dataset doesn't know the interface, either.
    void* answer(IUnknown* whole, const Guid& id) {
        void* found = nullptr;
        if (failed(make(whole)) || !dataset_ || failed(dataset_->QueryInterface(id, &found))) return nullptr;
        whole->Release();  // who asks counts
        return found;
    }
    // Of the dataset inside, also where the whole answers for itself.
    template<class I> Ref<I> as(IUnknown* whole) {
        const HRESULT made = make(whole);
        if (made == REGDB_E_CLASSNOTREG) fail(E_FAIL, "This dataset needs the raster library, which isn't loaded.");
        check(made);
        Ref<I> part = dataset_.query<I>();
        if (!part) fail(E_NOINTERFACE, "This dataset can't do that.");
        return part;
    }
    // With the whole's last reference: the dataset inside may ask for the whole once more.
    void end() {
        isEnding_ = true;
        dataset_ = nullptr;
    }
    bool isEnding() const { return isEnding_; }

    // Held by whoever makes or fills it. What is below may be asked meanwhile, what is above never.
    std::recursive_mutex& filling() { return filling_; }

private:
    HRESULT make(IUnknown* whole) {
        if (isMade_ || isEnding_) return S_OK;
        const std::lock_guard turn(filling_);
        if (dataset_) return S_OK;
        const HRESULT made =
            JxCreateInstance(kind_, whole, 23, IUnknown::iid, reinterpret_cast<void**>(dataset_.out()));
        isMade_ = dataset_ != nullptr;
        return made;
    }

    Guid kind_ = classes::RasterDataset;
    std::recursive_mutex filling_;
    Ref<IUnknown> dataset_;
    std::atomic<bool> isMade_ = false;
    bool isEnding_ = false;
};

// What such a whole answers as a dataset: that comes from the dataset inside. The whole overrides what it knows better, and
// either fills the dataset inside when somebody first needs it, or has a rule of its own for when it is ready.
struct DatasetAround : IDataset, IRasterDataset2 {
    OBJECT_PART(IDataset, IRasterDataset2);

    HRESULT get_Name(BSTR* name) override { return pass(&IDataset::get_Name, name); }
    HRESULT get_FullName(IName** fullName) override { return pass(&IDataset::get_FullName, fullName); }
    HRESULT get_DisplayName(BSTR* name) override { return get_Name(name); }
    HRESULT put_DisplayName(BSTR) override { return E_NOTIMPL; }
    HRESULT get_Type(vexaDatasetType* type) override { return pass(&IDataset::get_Type, type); }
    HRESULT get_Category(BSTR* category) override { return pass(&IDataset::get_Category, category); }
    HRESULT get_Subsets(IEnumDataset** subsets) override { return pass(&IDataset::get_Subsets, subsets); }
    HRESULT get_Workspace(IWorkspace** workspace) override { return pass(&IDataset::get_Workspace, workspace); }
    HRESULT get_PropertySet(IPropertySet** properties) override { return pass(&IDataset::get_PropertySet, properties); }
    HRESULT CanCopy(VARIANT_BOOL* can) override { return pass(&IDataset::CanCopy, can); }  // also of IRasterDataset2
    HRESULT Copy(BSTR name, IWorkspace* target, IDataset** copy) override {
        return pass(&IDataset::Copy, name, target, copy);
    }
    HRESULT CanDelete(VARIANT_BOOL* can) override { return give(can, false); }
    HRESULT Delete() override { return E_NOTIMPL; }
    HRESULT CanRename(VARIANT_BOOL* can) override { return give(can, false); }
    HRESULT Rename(BSTR) override { return E_NOTIMPL; }

    HRESULT OpenFromFileEx(BSTR path) override { return OpenFromFile(path); }
    HRESULT get_CompleteName(BSTR* path) override { return pass(&IRasterDataset2::get_CompleteName, path); }
    HRESULT CreateDefaultRaster(IRaster** raster) override {
        return pass(&IRasterDataset2::CreateDefaultRaster, raster);
    }
    HRESULT CreateFullRaster(IRaster** raster) override { return pass(&IRasterDataset2::CreateFullRaster, raster); }
    HRESULT CreateEmptyRaster(IRaster** raster) override { return pass(&IRasterDataset2::CreateEmptyRaster, raster); }
    HRESULT get_Format(BSTR* format) override { return pass(&IRasterDataset2::get_Format, format); }
    HRESULT get_SensorType(BSTR* type) override { return pass(&IRasterDataset2::get_SensorType, type); }
    HRESULT get_CompressionType(BSTR* type) override { return pass(&IRasterDataset2::get_CompressionType, type); }
    HRESULT PrecalculateStats(VARIANT) override { return E_NOTIMPL; }
    HRESULT get_IsEmpty(VARIANT_BOOL* empty) override { return pass(&IRasterDataset2::get_IsEmpty, empty); }

protected:
    virtual IUnknown* whole() const = 0;
    virtual void fill() {}
    virtual void ready() {
        if (isFilled_ || inside_.isEnding()) return;
        const std::lock_guard turn(inside_.filling());
        if (isFilled_ || isFilling_) return;
        struct Filling {  // questions that come meanwhile are answered as things are
            explicit Filling(bool& now) : now(now) { now = true; }
            ~Filling() { now = false; }
            bool& now;
        } const filling(isFilling_);
        fill();
        isFilled_ = true;
    }
    void fillAnew() { isFilled_ = false; }

    template<class I> Ref<I> within() { return inside_.as<I>(whole()); }
    template<class I, class... Parameters, class... Values>
    HRESULT pass(HRESULT (I::*operation)(Parameters...), Values... values) {
        return guarded([&] {
            ready();
            return (within<I>().get()->*operation)(values...);
        });
    }
    // For the whole's `answer`. What can't be filled anew isn't handed out as it was before; one that isn't open yet is empty.
    void* answerInside(const Guid& id) {
        void* const found = inside_.answer(whole(), id);
        const HRESULT filled = found ? guarded([&] { ready(); }) : S_OK;
        return failed(filled) && filled != E_PENDING ? nullptr : found;
    }

    InnerDataset inside_;

private:
    std::atomic<bool> isFilled_ = false;
    bool isFilling_ = false;  // by the thread that asks
};

}  // namespace vexa
