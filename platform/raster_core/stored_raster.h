// Stores a raster in a field of an object (core/fields.h): a("DEM", StoredRaster{dem}). A raster whose class has no
// stored form is stored as the names of its datasets, its bands and its properties.
#pragma once

#include <vexa/pixel_filter.h>

#include "platform/core/fields.h"

namespace vexa {

// The raster itself if it can be stored, or else another one with the same content. Raises E_FAIL when a dataset has no
// name.
Ref<IRaster> storableRaster(IRaster* raster);

struct StoredRaster {
    Ref<IRaster>& raster;
    ~StoredRaster() {}  // makes the type non-trivial, as plain types are written to streams as raw memory
};
inline void storeValue(StreamWriter& out, const StoredRaster& stored) {
    out.object(storableRaster(stored.raster.get()).get());
}
inline void loadValue(StreamReader& in, const StoredRaster& target) { target.raster = in.object<IRaster>(); }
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

// The elevation raster of a sensor model as a field. Plain JSON doesn't name it. Function files do, by this option,
// because an image that is computed by them has no other ground.
constexpr auto withGround = "_Ground";
template<class Form> void groundField(Form& a, Ref<IRaster>& dem, int since = 0, const char* name = "DEM") {
    if (a.json && !a.reading && !a.option(withGround)) return;
    if (!a.text || a.reading || dem) a(name, StoredRaster{dem}, {.since = since});
}

}  // namespace vexa
