// Creates objects by class id. Each loaded library gives the platform a function that finds its classes. Hosts call the
// functions of runtime.h.
#pragma once

#include <vexa/runtime.h>
#include <vexa/ref.h>

#include "platform/com/error.h"

#include <atomic>
#include <string>

namespace vexa {

// The functions by which a library offers its classes; see attach.h.
struct ClassSource {
    HRESULT (*find)(const Guid& classId, const Guid& id, void** out);  // like DllGetClassObject
    IClassFactory* (*findType)(std::string_view typeName);             // by the name in XML and JSON
    void (*list)(ClassVisitor visit, void* data);
    std::atomic<ClassSource*> nextSource = nullptr;  // set by the platform
    // Number of attachments; a program with two modules may attach its classes twice.
    int attachCount = 0;
};
void attachServer(ClassSource* source);
void detachServer(ClassSource* source);
bool isAttached(const void* address);  // whether the library that contains this address has attached its own classes

// The factory of a class in the loaded libraries; null when none of them has it.
Ref<IClassFactory> loadedClass(const Guid& classId);
// Also finds classes of registered libraries, and loads these. Stored data can't create objects of any other class.
Ref<IClassFactory> knownClass(const Guid& classId);
// Creates an object by the type name in its XML or JSON form; raises E_FAIL when no loaded library has the type.
Ref<IUnknown> newOfType(std::string_view typeName);

// Creates an object by its class id and queries interface I; a failure of the creation is raised.
template<class I> Ref<I> create(const Guid& classId) {
    Ref<I> object;
    check(JxCreateInstance(classId, nullptr, 23, I::iid, reinterpret_cast<void**>(object.out())));
    return object;
}

std::string toText(const Guid& id);               // "{7ACA3D07-0629-11D2-8D24-0000F8780535}"
bool parseGuid(std::string_view text, Guid& id);  // with or without braces

}  // namespace vexa
