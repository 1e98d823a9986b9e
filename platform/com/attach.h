// Makes the classes of this library known to the platform while an `Attached` object lives. The raster library's module
// has one, and so have test programs with classes of their own.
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
