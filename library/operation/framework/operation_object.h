// The object through which hosts use an operation. A derived class defines its names and the class that does the work:
//
//     struct FillOperation final : OperationObject<FillOperation, Fill> {
//         static constexpr Guid clsid = classes::FillOperation;
//         static constexpr auto className = "FillOperation";
//         static constexpr auto purpose = "raises the cells ...";
//         static constexpr auto usage = "Surface [Mask] -> Fill";  // all arguments; optional ones in brackets
//         static constexpr auto details = "  Mask    ...\n";         // lines on single arguments; may be missing
//     };
//     REGISTER_CLASS(FillOperation);
#pragma once

#include <vexa/operation.h>

#include "operation/framework/operation.h"
#include "platform/core/persisted.h"

#include <cmath>

namespace vexa {

// Internal to the library: gives the engine access to the C++ object.
struct IOperationWork : IUnknown {
    static constexpr Guid iid{"5B0B3F0E-5C55-4B0C-9D6E-2D6C3C7E1A01"};
    virtual Operation& work() = 0;
    // Prepares a new run: binds the operation again if arguments or inputs may have changed since it was bound.
    virtual Operation& workForRun() = 0;
};

Ref<IArray> datasetsOf(const Operation& operation);   // the results, opened
Ref<IArray> inputsOf(const Operation& operation);     // all inputs that are datasets
Ref<IRasterInfo> infoOf(const Operation& operation);  // of the result, as a single block
// Runs the whole operation as the task of a single block, for hosts that call IBellmanOperation::Operate directly.
Ref<IPropertySet> runTask(IOperationWork& operation, IPropertySet* task, int32_t block);

// The object is stored with its class and its arguments, which are bound when it is first used.
template<class Self, class Work>
class OperationObject : public Object<Self, IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp,
                                      IOperationWork, StreamForm<Self>, VersionForm<Self>> {
public:
    static constexpr bool raisesErrors = true;
    static constexpr Versions versions = Versions::from(9);

    struct State {
        std::string name = Self::className;
        Ref<IPropertySet> arguments;
        void fields(auto& a) {
            a("Name", name);
            a("Arguments", arguments);
        }
    };
    State state;
    void afterStateChange() { isBound_ = false; }

    PROPERTY(BSTR, Name, state.name);
    HRESULT Bind(IPropertySet* arguments) override {
        return this->guarded([&] {
            state.arguments = Ref(arguments);
            isBound_ = false;
            work();
        });
    }
    HRESULT Operate(IPropertySet* task, int32_t block, VARIANT* result) override {
        if (!result) return E_POINTER;
        return this->guarded([&] { return give(result, Variant(runTask(*this, task, block))); });
    }
    HRESULT get_OperationType(int32_t* type) override { return give(type, 5); }
    HRESULT get_RasterInfo(IRasterInfo** info) override {
        return this->guarded([&] { return give(info, infoOf(work())); });
    }
    HRESULT get_InputDatasets(IArray** datasets) override {
        return this->guarded([&] { return give(datasets, inputsOf(work())); });
    }
    HRESULT get_Datasets(IArray** datasets) override {
        return this->guarded([&] { return give(datasets, datasetsOf(work_)); });
    }
    HRESULT get_Arguments(IPropertySet** arguments) override { return give(arguments, state.arguments); }
    HRESULT PrepareForParallelProcessing(int32_t, int32_t) override { return S_OK; }
    HRESULT get_StageCount(int32_t* count) override { return give(count, 1); }
    HRESULT PrepareForNextStage(IPropertySet*, int32_t* stage, BSTR*, int32_t*, int32_t*, int32_t*, int32_t*,
                                VARIANT*) override {
        return give(stage, 1);  // there is a single stage
    }

    HRESULT get_EstimatedTempMB(uint32_t* megabytes) override {
        return this->guarded([&] { return give(megabytes, inMegabytes(work().expectedTemporaryBytes())); });
    }
    HRESULT get_ActualTempMB(uint32_t* megabytes) override {
        return give(megabytes, inMegabytes(work_.temporaryBytes()));
    }
    HRESULT get_Purpose(BSTR* line) override { return give(line, std::string(Self::purpose)); }
    HRESULT get_Usage(BSTR* arguments) override {
        std::string text = Self::usage;
        if constexpr (requires { Self::details; }) text += std::string("\n") + Self::details;
        return give(arguments, text);
    }
    HRESULT BindWritten(IPropertySet* arguments) override {
        return this->guarded([&] {
            state.arguments = Ref(arguments);
            bindWork(true);
        });
    }
    HRESULT get_WorkerSeconds(double* seconds) override { return give(seconds, work_.effort.workingSeconds); }
    HRESULT get_RequestSeconds(double* seconds) override { return give(seconds, work_.effort.waitingSeconds); }

    Operation& work() override {
        if (!isBound_) bindWork(false);
        return work_;
    }
    Operation& workForRun() override {
        if (!isBound_ || hasRun_ || work_.hasNewArguments()) bindWork(isBound_ && work_.isWritten());
        hasRun_ = true;
        return work_;
    }

private:
    void bindWork(bool written) {
        isBound_ = false;
        work_.bind(state.arguments.get(), written);
        isBound_ = true;
        hasRun_ = false;
    }
    static uint32_t inMegabytes(int64_t bytes) { return static_cast<uint32_t>((bytes + (1 << 20) - 1) >> 20); }

    Work work_;
    bool isBound_ = false, hasRun_ = false;
};

}  // namespace vexa
