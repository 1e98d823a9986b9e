// Who can make objects: each loaded library tells the platform of its class lookup, so that a class id finds the
// classes of all of them. See runtime.h for what hosts call.
#pragma once

#include <vexa/runtime.h>
#include <vexa/ref.h>

#include "platform/com/error.h"

#include <atomic>
#include <string>

namespace vexa {

// What a library shows of its classes; see attach.h.
struct ClassSource {
    HRESULT (*find)(const Guid& classId, const Guid& id, void** out);  // as DllGetClassObject
    IClassFactory* (*findType)(std::string_view typeName);             // by the name in XML and JSON
    void (*list)(ClassVisitor visit, void* data);
    std::atomic<ClassSource*> next = nullptr;  // the platform's
    int attached = 0;                          // how many times; a program with two modules may show its classes twice
};
void attachServer(ClassSource* source);
void detachServer(ClassSource* source);
bool isAttached(const void* address);  // whether the library that this address lies in has shown its classes itself

// The factory of a class of the libraries that are loaded now; null when none of them has it.
Ref<IClassFactory> loadedClass(const Guid& classId);
// Also of those that are registered. Stored data may only make such.
Ref<IClassFactory> knownClass(const Guid& classId);
// A new object of the type that a text form names; raises E_FAIL when no loaded library has it.
Ref<IUnknown> newOfType(std::string_view typeName);

// A new object by class id, asked for interface I; raises what the creation answers.
template<class I> Ref<I> create(const Guid& classId) {
    Ref<I> object;
    check(JxCreateInstance(classId, nullptr, 23, I::iid, reinterpret_cast<void**>(object.out())));
    return object;
}

std::string toText(const Guid& id);               // "{7ACA3D07-0629-11D2-8D24-0000F8780535}"
bool parseGuid(std::string_view text, Guid& id);  // with or without braces

}  // namespace vexa
