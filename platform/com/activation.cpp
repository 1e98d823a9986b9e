/*
 * Finds class factories by id or type name, creates objects with them, and converts ids to and
 * from text. A search goes through the classes registered here first and then through the list of
 * attached libraries; only when both fail are further libraries loaded and the search repeated.
 * Libraries enter and leave the list through attachServer and detachServer, which count their
 * calls.
 */
#include "platform/com/activation.h"

#include "platform/com/class_entry.h"
#include "platform/com/servers.h"

#include <dlfcn.h>

#include <algorithm>
#include <cstdio>
#include <mutex>

namespace vexa {
namespace {

// The loaded libraries, as a linked list that is read without a lock: objects are created all the time, while libraries
// are rarely loaded or unloaded.
constinit std::atomic<ClassSource*> firstServer = nullptr;
// Guards changes of the list and the attach counts; readers don't take it. constinit sets up both
// variables before any constructor of a static object runs, so such constructors may already
// attach.
constinit std::mutex changingServers;

}  // namespace

// Loads nothing: the result is empty if no class with this id is there yet.
Ref<IClassFactory> loadedClass(const Guid& classId) {
    Ref<IClassFactory> factory;
    if (ClassEntry* entry = ClassEntry::find(classId)) return Ref(&entry->factory());
    for (const ClassSource* server = firstServer; server; server = server->nextSource)
        if (succeeded(server->find(classId, IClassFactory::iid, reinterpret_cast<void**>(factory.out())))) break;
    return factory;
}

Ref<IClassFactory> knownClass(const Guid& classId) {
    Ref<IClassFactory> factory = loadedClass(classId);
    // Loading only makes the class available, so it has to be looked up again.
    if (!factory && loadServerOf(classId)) factory = loadedClass(classId);
    return factory;
}

Ref<IUnknown> newOfType(std::string_view typeName) {
    const auto loadedType = [&] {
        IClassFactory* factory = ClassEntry::findType(typeName);
        for (const ClassSource* server = firstServer; server && !factory; server = server->nextSource)
            factory = server->findType(typeName);
        return factory;
    };
    if (typeName.empty()) fail(E_FAIL, "The text doesn't say of which type an object is.");
    IClassFactory* factory = loadedType();
    if (!factory) {  // type names of unloaded libraries aren't registered, so load all of them
        loadAllServers();
        factory = loadedType();
    }
    if (!factory) fail(E_FAIL, "The type " + std::string(typeName) + " isn't known.");
    Ref<IUnknown> object;
    check(factory->CreateInstance(nullptr, IUnknown::iid, reinterpret_cast<void**>(object.out())));
    return object;
}

void attachServer(ClassSource* source) {
    std::lock_guard lock(changingServers);
    if (source->attachCount++ > 0) return;
    // The link to the rest is set before the source becomes the first, so that a reader who meets
    // it finds the whole list behind it.
    source->nextSource = firstServer.load();
    firstServer = source;
}
void detachServer(ClassSource* source) {
    std::lock_guard lock(changingServers);
    if (--source->attachCount > 0) return;
    // `at` points to the link that leads to the source, be it the head or one inside the list.
    // Taking B out of A, B, C writes C into A's link; B's own link stays, so a reader standing on
    // B still gets to C.
    std::atomic<ClassSource*>* at = &firstServer;
    while (*at && *at != source) at = &at->load()->nextSource;
    if (*at) *at = source->nextSource.load();
}

bool isAttached(const void* address) {
    // Two addresses belong to the same library if dladdr gives the same base for both. This relies
    // on each ClassSource lying in the memory image of its library.
    Dl_info library{}, other{};
    if (!dladdr(address, &library)) return false;
    for (const ClassSource* server = firstServer; server; server = server->nextSource)
        if (dladdr(server, &other) && other.dli_fbase == library.dli_fbase) return true;
    return false;
}

// Only classes that are loaded already are visited; nothing is loaded for the list.
HRESULT ListClasses(ClassVisitor visit, void* data) {
    if (!visit) return E_POINTER;
    return guarded([&] {
        ClassEntry::list(visit, data);
        for (const ClassSource* server = firstServer; server; server = server->nextSource) server->list(visit, data);
    });
}

HRESULT JxCreateInstance(const Guid& classId, IUnknown* outerObject, uint32_t, const Guid& id, void** out) {
    return guarded(out, [&] {
        const Ref<IClassFactory> factory = knownClass(classId);
        if (!factory)
            fail(REGDB_E_CLASSNOTREG, "No class with the id " + toText(classId) +
                                          " is known: no library that has it is loaded or registered.");
        return factory->CreateInstance(outerObject, id, out);
    });
}

std::string toText(const Guid& id) {
    char text[39];
    const auto& d = id.data4;
    std::snprintf(text, sizeof text, "{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", id.data1, id.data2, id.data3,
                  d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7]);
    return text;
}

// Takes the form that toText writes, and also lower case or no braces. `id` changes only on
// success.
bool parseGuid(std::string_view text, Guid& id) {
    if (text.size() == 38 && text.front() == '{' && text.back() == '}') text = text.substr(1, 36);
    if (text.size() != 36) return false;
    uint8_t bytes[16];
    size_t count = 0;
    for (size_t i = 0; i < 36;) {
        // The dashes leave 32 digits, which fill the 16 bytes exactly. Each group has an even
        // length, so a pair of digits doesn't reach across a dash.
        if (i == 8 || i == 13 || i == 18 || i == 23) {
            if (text[i++] != '-') return false;
            continue;
        }
        unsigned value = 0;
        for (int k = 0; k < 2; ++k, ++i) {
            const char c = text[i];
            if (c >= '0' && c <= '9') value = value * 16 + (c - '0');
            else if ((c | 32) >= 'a' && (c | 32) <= 'f') value = value * 16 + ((c | 32) - 'a' + 10);
            else return false;
        }
        bytes[count++] = static_cast<uint8_t>(value);
    }
    // Put together by shifts, so the result doesn't depend on the byte order of the machine. The
    // first byte is widened before its shift, which could otherwise run into the sign of an int.
    id.data1 = static_cast<uint32_t>(bytes[0]) << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
    id.data2 = static_cast<uint16_t>(bytes[4] << 8 | bytes[5]);
    id.data3 = static_cast<uint16_t>(bytes[6] << 8 | bytes[7]);
    std::copy(bytes + 8, bytes + 16, id.data4.begin());
    return true;
}

}  // namespace vexa
