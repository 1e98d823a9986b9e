// A raster's way to the map as a plain list of steps, whatever objects stand around them: none, a single transform, a
// chain, or an approximation of either. All edits of a raster's place change such a list and put it back as a whole.
#pragma once

#include <vexa/raster_dataset.h>
#include <vexa/xforms.h>
#include <vexa/ref.h>

#include "platform/geometry/planar.h"

namespace vexa {

struct TransformChain {
    std::vector<Ref<IGeodataXform>> steps;   // the first is the first on the way to the map
    Ref<IApproximationXform> approximation;  // what stood around them

    // Only a true identity is no step: a model that waits for its heights changes nothing either, but will.
    static TransformChain of(IGeodataXform* xform);
    static TransformChain of(IRaster* raster);

    Ref<IGeodataXform> whole() const;   // new objects around the steps; an identity when there are none
    void append(IGeodataXform* xform);  // an approximation takes the place of the one around the chain
};

bool isIdentity(IGeodataXform* xform);  // a true one, or none at all

// What edits ask of a raster and of the dataset below it.
struct EditedRaster {
    Ref<IRaster2> raster;
    Ref<IRasterProps> props;
    Ref<IGeoDataset2> dataset;  // null when the bands come from several

    explicit EditedRaster(IRaster* raster);
    Box2 extent() const;
    Ref<ISpatialReference> reference() const;
    Box2 nativeExtent() const;        // of the dataset, before any transform
    TransformChain ownChain() const;  // the dataset's

    // The dataset's area through the chain.
    Box2 extentThrough(IGeodataXform& whole) const;
    // The raster shows all of its dataset, or so much more, through this whole way to the map, in cells that take in as many of
    // the dataset's as before. S_FALSE, and nothing but the way is set, without a dataset that tells its own extent.
    HRESULT set(const TransformChain& chain) const;
    void set(IGeodataXform* whole, Coord more = {0, 0}) const;  // null: the dataset's own
};

// A polynomial of the first order that does this, in the raster's reference.
Ref<IPolynomialXform> affineXform(const Affine& affine, ISpatialReference* reference);

}  // namespace vexa
