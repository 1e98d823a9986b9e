// The registry of who owns which attribute table. An owner is held while it is registered, so that no caller is handed
// one that has ended: a table may end on another thread than the one whose manager lists it.
#include <vexa/attribute_table.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"

#include <map>
#include <mutex>

namespace vexa {
namespace {

class RasterAttributeTableManager final
    : public Object<RasterAttributeTableManager, IRasterAttributeTableManager, IRasterAttributeTableManagerImpl> {
public:
    static constexpr Guid clsid = classes::RasterAttributeTableManager;
    static constexpr auto className = "RasterAttributeTableManager";
    static constexpr bool perThread = true;

    HRESULT FindOwner(int64_t table, IUnknown** owner) override {
        const std::lock_guard lock(mutex_);
        const auto found = owners_.find(table);
        return give(owner, found == owners_.end() ? Ref<IUnknown>() : found->second);
    }
    HRESULT Register(int64_t table, IUnknown* owner) override { return exchange(table, Ref<IUnknown>(owner)); }
    HRESULT Unregister(int64_t table) override { return exchange(table, {}); }

private:
    // The old owner is released after the lock, as its destructor may call this object again.
    HRESULT exchange(int64_t table, Ref<IUnknown> owner) {
        return guarded([&] {
            const std::lock_guard lock(mutex_);
            if (owner) std::swap(owners_[table], owner);
            else if (const auto found = owners_.extract(table)) owner = found.mapped();
        });
    }
    std::mutex mutex_;
    std::map<int64_t, Ref<IUnknown>> owners_;
};
REGISTER_CLASS(RasterAttributeTableManager);

}  // namespace
}  // namespace vexa
