// Objects inside streams. A record is the 16-byte class id, the length of the data as a 32-bit number (0 when it isn't
// known) and the data that the object's own IPersistStream wrote; a null object is an empty id.
//
// Records can be read from untrusted bytes: only classes of loaded or registered libraries that are meant to be stored
// are created, no object reads past its record, and the depth of nested records is limited (depth.h).
#pragma once

#include <vexa/persist.h>
#include <vexa/ref.h>

#include "platform/com/error.h"

namespace vexa {

// A failed save leaves the stream as it was.
void SaveObject(IUnknown* object, IStream* stream, bool clearDirty = false);
Ref<IUnknown> loadAnyObject(IStream* stream);

template<class I> Ref<I> LoadObject(IStream* stream) {
    const Ref<IUnknown> object = loadAnyObject(stream);
    Ref<I> wanted = object.query<I>();
    if (object && !wanted) fail(E_NOINTERFACE, "The stored object is of another kind than expected here.");
    return wanted;
}

// An empty stream in memory, for a document of the given version.
Ref<IBlobStream> newMemoryStream(vexaQuorinVersion version = currentDocumentVersion);
vexaQuorinVersion documentVersionOf(IStream* stream);

// Copies by the object's own IClone, else by storing and loading it. An object that supports neither, such as an open
// dataset, is returned itself. Null gives null.
Ref<IUnknown> copyOfObject(IUnknown* object);
template<class I> Ref<I> copyOf(const Ref<I>& object) { return copyOfObject(object.get()).template query<I>(); }

}  // namespace vexa
