// The ordinary raster dataset inside of a dataset whose pixels come from elsewhere (the "whole"). It is created on
// first use, aggregated into the whole, and answers all interfaces that the whole doesn't implement. If threads share
// the whole, one of them creates and fills the dataset inside, and the others wait.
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
    void be(const Guid& kind) { kind_ = kind; }  // sets its class; call it before first use

    // Call it from the whole's `answer`. Null if the dataset inside doesn't have the interface either.
    void* answer(IUnknown* whole, const Guid& id) {
        void* found = nullptr;
        if (failed(make(whole)) || !dataset_ || failed(dataset_->QueryInterface(id, &found))) return nullptr;
        whole->Release();  // QueryInterface has counted a reference for the caller, who counts it again
        return found;
    }
    // An interface of the dataset inside, even if the whole implements it as well.
    template<class I> Ref<I> as(IUnknown* whole) {
        const HRESULT made = make(whole);
        if (made == REGDB_E_CLASSNOTREG) fail(E_FAIL, "This dataset needs the raster library, which isn't loaded.");
        check(made);
        Ref<I> part = dataset_.query<I>();
        if (!part) fail(E_NOINTERFACE, "This dataset can't do that.");
        return part;
    }
    // Call it when the whole loses its last reference. The dataset inside may still ask the whole for interfaces while
    // it ends.
    void end() {
        isEnding_ = true;
        dataset_ = nullptr;
    }
    bool isEnding() const { return isEnding_; }

    // The mutex that is locked while the dataset inside is created or filled. Code that holds it may call datasets
    // below this one, but never those above.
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

// The dataset interfaces of such a whole, answered by the dataset inside. The whole overrides those that it answers
// itself. It implements either `fill`, which is called on first use, or `prepare`, which is called before each answer.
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
    // IRasterDataset2 declares the same function.
    HRESULT CanCopy(VARIANT_BOOL* can) override { return pass(&IDataset::CanCopy, can); }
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
    virtual IUnknown* wholeObject() const = 0;
    virtual void fill() {}
    virtual void prepare() {
        if (isFilled_ || innerDataset_.isEnding()) return;
        const std::lock_guard turn(innerDataset_.filling());
        if (isFilled_ || isFilling_) return;
        struct Filling {  // while it is filled, calls from the same thread don't fill it again
            explicit Filling(bool& flag) : flag(flag) { flag = true; }
            ~Filling() { flag = false; }
            bool& flag;
        } const filling(isFilling_);
        fill();
        isFilled_ = true;
    }
    void fillAnew() { isFilled_ = false; }

    template<class I> Ref<I> innerAs() { return innerDataset_.as<I>(wholeObject()); }
    template<class I, class... Parameters, class... Values>
    HRESULT pass(HRESULT (I::*operation)(Parameters...), Values... values) {
        return guarded([&] {
            prepare();
            return (innerAs<I>().get()->*operation)(values...);
        });
    }
    // Call it from the whole's `answer`. If filling fails, the outdated dataset isn't returned. A whole that isn't open
    // yet (E_PENDING) returns an empty one.
    void* answerInside(const Guid& id) {
        void* const found = innerDataset_.answer(wholeObject(), id);
        const HRESULT filled = found ? guarded([&] { prepare(); }) : S_OK;
        return failed(filled) && filled != E_PENDING ? nullptr : found;
    }

    InnerDataset innerDataset_;

private:
    std::atomic<bool> isFilled_ = false;
    bool isFilling_ = false;  // on the thread that holds filling()
};

}  // namespace vexa
