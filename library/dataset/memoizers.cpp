// Caches of datasets that a thread has built and may need again, by a key: one for datasets made by functions, one for
// those of services.
#include "platform/com/class_entry.h"
#include "platform/core/memoizer.h"

namespace vexa {
namespace {

class RasterDatasetMemoizer final : public Object<RasterDatasetMemoizer, MemoizerPart> {
public:
    static constexpr Guid clsid = classes::RasterDatasetMemoizer;
    static constexpr auto className = "RasterDatasetMemoizer";
    static constexpr bool perThread = true;
};
REGISTER_CLASS(RasterDatasetMemoizer);

class RasterServiceDatasetMemoizer final : public Object<RasterServiceDatasetMemoizer, MemoizerPart> {
public:
    static constexpr Guid clsid = classes::RasterServiceDatasetMemoizer;
    static constexpr auto className = "RasterServiceDatasetMemoizer";
    static constexpr bool perThread = true;
};
REGISTER_CLASS(RasterServiceDatasetMemoizer);

}  // namespace
}  // namespace vexa
