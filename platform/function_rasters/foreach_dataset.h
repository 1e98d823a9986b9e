// Walks over a chain: from a function raster to all that it is made of. Code that looks for something in chains, or
// changes it, is written as an operator:
//
//     struct Flush final : ForeachOperator {
//         HRESULT Operate(IUnknown* node) override { ... }
//     } flush;
//     ForeachDataset(raster, flush);
//
// Nodes are datasets, templates and, in the second walk, names; a raster leads to its dataset. For each node comes
// BeforeOperate; then its arguments pass through GetObjects, which tells where the walk goes on, and Operate; then the
// nodes below; and at last Operate with the node itself. The nodes are the very objects that are read. Items of a
// mosaic are not entered.
#pragma once

#include "platform/function_rasters/function_template.h"

#include <vector>

namespace vexa {

// A failure, such as E_ABORT, ends the whole walk. S_FALSE from BeforeOperate or GetObjects skips what lies below the
// node.
class ForeachOperator {
public:
    virtual ~ForeachOperator() = default;
    virtual HRESULT BeforeOperate(IUnknown*) { return S_OK; }
    // Gives all arguments that are or lead to rasters, also those in arrays; the argument "Raster" comes first.
    virtual HRESULT GetObjects(IRasterFunctionArguments* arguments, IArray** inputs);
    virtual HRESULT Operate(IUnknown*) { return S_OK; }  // a node or its arguments
};

HRESULT ForeachDataset(IUnknown* root, ForeachOperator& work);      // opens the names that it meets
HRESULT ForeachDatasetName(IUnknown* root, ForeachOperator& work);  // opens no name

// All functions of a class in a chain with their arguments, the outermost first. `classId` may also be the class of the
// arguments.
std::vector<FunctionChain> functionsOfClass(IUnknown* root, const Guid& classId);

Ref<IUnknown> datasetBehind(const Ref<IUnknown>& object);  // the dataset of a raster; any other object as it is
// The dataset of a raster that shows it unchanged; null when the raster shows anything else.
Ref<IDataset> datasetShownBy(const Ref<IRaster>& raster);
// The function of a dataset, a template or a name. `function` is null where the node has none.
FunctionChain functionOf(IUnknown* node);
std::vector<Ref<IUnknown>> inputsOf(IRasterFunctionArguments* arguments);

}  // namespace vexa
