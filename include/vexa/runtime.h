// How a host gets objects: by class id or by name, from the platform library, from a loaded raster library, or from the
// one that is registered (see the README for a host in thirty lines).
#pragma once

#include <vexa/automation.h>

namespace vexa {

// The creation function of the framework. `context` says where the object may live; all objects live in the process
// here, so it is accepted and not looked at. Callers pass 23.
HRESULT JxCreateInstance(const Guid& classId, IUnknown* outer, uint32_t context, const Guid& id, void** out);

// Calls `visit` for every class that can be created now: those of this library and of the loaded servers.
using ClassVisitor = void (*)(void* data, const Guid& classId, const char* program, const char* className);
HRESULT ListClasses(ClassVisitor visit, void* data);

// Program names, "vexaDataSourcesRaster.PixelBlock" or with its version "vexaDataSourcesRaster.PixelBlock.1", of the
// classes that are loaded or registered.
HRESULT CLSIDFromProgID(const char16_t* progId, Guid* classId);
HRESULT ProgIDFromCLSID(const Guid& classId, BSTR* progId);

// Loads the raster library at `path`; its classes can then be created whether they are registered or not.
HRESULT LoadServer(const char* path);
// Unloads the servers that say that nothing of theirs is alive. Call it when no other thread is making or releasing
// objects. A thread that has used a server keeps some objects of it until it ends, and the server with them; only those of
// the thread that calls are let go here.
HRESULT FreeUnusedServers();

HRESULT GetErrorInfo(uint32_t reserved,
                     IErrorInfo** out);  // S_FALSE and null when there is none; takes it off the thread
HRESULT SetErrorInfo(uint32_t reserved, IErrorInfo* info);

}  // namespace vexa
