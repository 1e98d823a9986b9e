// A raster among the fields of an object (core/fields.h): a("DEM", StoredRaster{dem}). Any raster can be stored, also one
// whose class has no stored form of its own: as the names of its datasets, its bands and its properties.
#pragma once

#include <vexa/pixel_filter.h>

#include "platform/core/fields.h"

namespace vexa {

// The raster itself where it can be stored, else another one that shows the same. Raises E_FAIL for one that has no
// dataset with a name.
Ref<IRaster> storableRaster(IRaster* raster);

struct StoredRaster {
    Ref<IRaster>& raster;
    ~StoredRaster() {}  // no plain value, which would go into a stream as it lies in memory
};
inline void storeValue(StreamWriter& out, const StoredRaster& stored) {
    out.object(storableRaster(stored.raster.get()).get());
}
inline void loadValue(StreamReader& in, const StoredRaster& stored) { stored.raster = in.object<IRaster>(); }
template<class Element> void storeText(Element& element, const char* name, const StoredRaster& stored) {
    element.set(name, storableRaster(stored.raster.get()).get());
}
template<class Element> bool loadText(const Element& element, const char* name, const StoredRaster& stored) {
    Ref<IUnknown> object;
    if (!element.get(name, object, "Raster")) return false;
    stored.raster = object.query<IRaster>();
    if (object && !stored.raster) fail(E_NOINTERFACE, "The stored object is no raster.");
    return true;
}

}  // namespace vexa
