// How a host creates objects, by class id or by name. The classes come from the platform library, from raster libraries
// that the host loads, or from the registered one (see the README for a host in thirty lines).
#pragma once

#include <vexa/automation.h>

namespace vexa {

// Creates an object of a class. `context` says in which process the object may live. All objects live in this process,
// so the value is ignored; callers pass 23.
HRESULT JxCreateInstance(const Guid& classId, IUnknown* outerObject, uint32_t context, const Guid& id, void** out);

// Calls `visit` for every class that can be created now: classes of this library and of the loaded servers.
using ClassVisitor = void (*)(void* data, const Guid& classId, const char* program, const char* className);
HRESULT ListClasses(ClassVisitor visit, void* data);

// Program ids of classes that are loaded or registered: "vexaDataSourcesRaster.PixelBlock", or with a version
// "vexaDataSourcesRaster.PixelBlock.1".
HRESULT CLSIDFromProgID(const char16_t* progId, Guid* classId);
HRESULT ProgIDFromCLSID(const Guid& classId, BSTR* progId);

// Loads the raster library at `path`; its classes can then be created whether they are registered or not.
HRESULT LoadServer(const char* path);
// Unloads the servers (raster libraries) that have no living objects. Call it when no other thread is creating or
// releasing objects. A thread that has used a server keeps some of its objects until the thread ends, and they keep the
// server loaded. This call releases only those of the calling thread.
HRESULT FreeUnusedServers();

// Gives the calling thread's error information and removes it from the thread. S_FALSE and null: there is none.
HRESULT GetErrorInfo(uint32_t reserved, IErrorInfo** out);
HRESULT SetErrorInfo(uint32_t reserved, IErrorInfo* info);

}  // namespace vexa
