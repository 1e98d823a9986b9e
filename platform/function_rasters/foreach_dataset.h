// The walk over a chain: from a function raster to all that it is made of. Who wants to know or to change something in
// chains writes an operator:
//
//     struct Flush final : ForeachOperator {
//         HRESULT Operate(IUnknown* node) override { ... }
//     } flush;
//     ForeachDataset(raster, flush);
//
// Nodes are datasets, templates and, in the second walk, names; a raster leads to its dataset. For each node comes
// BeforeOperate; then its arguments pass through GetObjects, which tells where the walk goes on, and Operate; then the
// nodes below; and at last Operate with the node itself. The nodes are the very objects that are read. Items of a mosaic
// are not entered.
#pragma once

#include "platform/function_rasters/function_template.h"

#include <vector>

namespace vexa {

// A failure, such as E_ABORT, ends the whole walk. S_FALSE from the first two lets it pass over what lies below.
class ForeachOperator {
public:
    virtual ~ForeachOperator() = default;
    virtual HRESULT BeforeOperate(IUnknown*) { return S_OK; }
    // All that is or leads to a raster, also in arrays; the argument "Raster" first.
    virtual HRESULT GetObjects(IRasterFunctionArguments* arguments, IArray** inputs);
    virtual HRESULT Operate(IUnknown*) { return S_OK; }  // a node or its arguments
};

HRESULT ForeachDataset(IUnknown* root, ForeachOperator& work);      // opens the names that it meets
HRESULT ForeachDatasetName(IUnknown* root, ForeachOperator& work);  // opens none

// The functions of a class in a chain with their arguments, the outermost first. The id may be that of the arguments, too.
std::vector<FunctionChain> functionsOfClass(IUnknown* root, const Guid& classId);

Ref<IUnknown> datasetBehind(const Ref<IUnknown>& object);  // of a raster; anything else as it is
// Of a raster that shows just what its dataset does; null for any other.
Ref<IDataset> datasetShownBy(const Ref<IRaster>& raster);
// Of a dataset, a template or a name; no function where it has none.
FunctionChain functionOf(IUnknown* node);
std::vector<Ref<IUnknown>> inputsOf(IRasterFunctionArguments* arguments);

}  // namespace vexa
