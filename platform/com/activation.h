// Who can make objects: each loaded library tells the platform of its class lookup, so that a class id finds the classes of
// all of them. See runtime.h for what hosts call.
#pragma once

#include <vexa/runtime.h>

#include "platform/com/error.h"
#include "platform/com/ref.h"

#include <string>

namespace vexa {

using ClassLookup = HRESULT (*)(const Guid& classId, const Guid& id, void** out);  // as DllGetClassObject
void attachServer(ClassLookup lookup);
void detachServer(ClassLookup lookup);

// A new object by class id, asked for interface I; raises what the creation answers.
template<class I>
Ref<I> create(const Guid& classId) {
    Ref<I> object;
    check(JxCreateInstance(classId, nullptr, 23, I::iid, reinterpret_cast<void**>(object.out())));
    return object;
}

std::string toText(const Guid& id);  // "{7ACA3D07-0629-11D2-8D24-0000F8780535}"
bool parseGuid(std::string_view text, Guid& id);  // with or without braces

}  // namespace vexa
