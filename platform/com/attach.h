// Makes the classes of this library known to the platform for as long as an `Attached` lives: one in the raster
// library's module, one in a test program that has classes of its own.
#pragma once

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"

#pragma GCC visibility push(hidden)
namespace vexa {

class Attached {
public:
    Attached() { attachServer(&source); }
    ~Attached() { detachServer(&source); }
    Attached(const Attached&) = delete;

    static HRESULT find(const Guid& classId, const Guid& id, void** out) {
        ClassEntry* entry = ClassEntry::find(classId);
        return entry ? entry->factory().QueryInterface(id, out) : CLASS_E_CLASSNOTAVAILABLE;
    }

private:
    static inline constinit ClassSource source{&find, &ClassEntry::findType, &ClassEntry::list};
};

}  // namespace vexa
#pragma GCC visibility pop
