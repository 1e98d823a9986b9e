// The folders of a job as hosts see them: here they are marked, and on other machines the marks are checked.
#include <vexa/distant_workers.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/core/shared_folder.h"

#include <list>

namespace vexa {
namespace {

// Holds the marked folders of a job for its host. Both methods switch the whole process to
// sharing, and it stays so after the object is gone.
class SharedFolders final : public Object<SharedFolders, ISharedFolders> {
public:
    static constexpr Guid clsid = classes::SharedFolders;
    static constexpr auto className = "SharedFolders";
    static constexpr bool raisesErrors = true;

    HRESULT Mark(BSTR folder, VARIANT_BOOL needsLocks, BSTR* mark) override {
        if (!mark) return E_POINTER;
        return guarded([&] {
            shareWithMachines();
            folders_.emplace_back(bstrToUtf8(folder), needsLocks != VARIANT_FALSE);
            return give(mark, folders_.back().mark());
        });
    }
    HRESULT Check(BSTR mark, BSTR* trouble) override {
        if (!trouble) return E_POINTER;
        return guarded([&] {
            shareWithMachines();
            helpAnotherMachine();
            const std::string text = troubleWith(bstrToUtf8(mark));
            check(give(trouble, text));
            // Both are success codes, so a caller must compare with S_FALSE or look at the text to
            // learn of trouble.
            return text.empty() ? S_OK : S_FALSE;
        });
    }

private:
    // Each entry keeps its mark and lock until this object goes, so the host must hold it while
    // other machines work. A list never moves its entries.
    std::list<SharedFolder> folders_;
};
REGISTER_CLASS(SharedFolders);

}  // namespace
}  // namespace vexa
