// The object that hosts see of an operation. A class names itself and its work:
//
//     struct FillOperation final : OperationObject<FillOperation, Fill> {
//         static constexpr Guid clsid = classes::FillOperation;
//         static constexpr auto className = "FillOperation";
//     };
//     REGISTER_CLASS(FillOperation);
#pragma once

#include <vexa/operation.h>

#include "operation/engine/operation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"

namespace vexa {

// Between the engine and the operations alone: it hands over a C++ object.
struct IOperationWork : IUnknown {
    static constexpr Guid iid{"5B0B3F0E-5C55-4B0C-9D6E-2D6C3C7E1A01"};
    virtual Operation& work() = 0;
};

Ref<IArray> datasetsOf(const Operation& operation);  // its results, opened

template<class Self, class Work> class OperationObject : public Object<Self, IBellmanOperation, IOperationWork> {
public:
    static constexpr bool raisesErrors = true;

    HRESULT get_Name(BSTR* name) override { return give(name, name_.empty() ? Self::className : name_); }
    HRESULT put_Name(BSTR name) override {
        return this->guarded([&] { name_ = bstrToUtf8(name); });
    }
    HRESULT Bind(IPropertySet* arguments) override {
        return this->guarded([&] { work_.bind(arguments); });
    }
    // Blocks run in this process, and the engine calls their work directly.
    HRESULT Operate(IPropertySet*, int32_t, VARIANT*) override { return E_NOTIMPL; }
    HRESULT get_OperationType(int32_t* type) override { return give(type, 1); }
    HRESULT get_RasterInfo(IRasterInfo** info) override { return info ? *info = nullptr, E_NOTIMPL : E_POINTER; }
    HRESULT get_InputDatasets(IArray** datasets) override {
        return datasets ? *datasets = nullptr, E_NOTIMPL : E_POINTER;
    }
    HRESULT get_Datasets(IArray** datasets) override {
        return this->guarded([&] { return give(datasets, datasetsOf(work_)); });
    }
    HRESULT get_Arguments(IPropertySet** arguments) override { return give(arguments, Ref(work_.arguments())); }
    HRESULT PrepareForParallelProcessing(int32_t, int32_t) override { return S_OK; }
    HRESULT get_StageCount(int32_t* count) override { return give(count, 1); }
    HRESULT PrepareForNextStage(IPropertySet*, int32_t*, BSTR*, int32_t*, int32_t*, int32_t*, int32_t*,
                                VARIANT*) override {
        return E_NOTIMPL;
    }
    Operation& work() override { return work_; }

private:
    std::string name_;
    Work work_;
};

}  // namespace vexa
