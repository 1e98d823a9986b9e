// A raster's transform to the map as a plain list of steps, whether it is none, a single transform, a chain, or an
// approximation of either. All edits of a raster's georeference change such a list and set it as a whole.
#pragma once

#include <vexa/raster_dataset.h>
#include <vexa/xforms.h>
#include <vexa/ref.h>

#include "platform/geometry/planar.h"

namespace vexa {

struct TransformChain {
    std::vector<Ref<IGeodataXform>> steps;   // in order, beginning at the image
    Ref<IApproximationXform> approximation;  // the approximation around the steps; null: none

    // Only a true identity is left out. A sensor model that still waits for elevations changes nothing either, but will
    // later.
    static TransformChain of(IGeodataXform* xform);
    static TransformChain of(IRaster* raster);

    Ref<IGeodataXform> combinedXform() const;  // a new transform made of the steps; an identity without any
    void append(IGeodataXform* xform);         // an approximation replaces the chain's own
};

bool isIdentity(IGeodataXform* xform);  // also true for null; false for a model that waits for elevations
bool sameXform(IGeodataXform* a, IGeodataXform* b);

// The interfaces of a raster and its dataset that edits need.
struct EditedRaster {
    Ref<IRaster2> raster;
    Ref<IRasterProps> props;
    Ref<IGeoDataset2> dataset;  // null when the bands come from several

    explicit EditedRaster(IRaster* raster);
    Box2 extent() const;
    Ref<ISpatialReference> reference() const;
    Box2 nativeExtent() const;        // of the dataset, before any transform
    TransformChain ownChain() const;  // that of the dataset

    // The extent of the dataset after the transform.
    Box2 extentThrough(IGeodataXform& whole) const;
    // Sets the transform and shows the whole dataset, with a margin of `margin`, in cells that cover as many of the
    // dataset's cells as before. S_FALSE, with only the transform set, when there is no single dataset. Raises E_FAIL if
    // the bands have different transforms: the new one would be that of all bands.
    HRESULT set(const TransformChain& chain) const;
    void set(IGeodataXform* newXform, Coord margin = {0, 0}) const;  // null: the dataset's own transform
};

// A polynomial of the first order with these coefficients, in the given reference.
Ref<IPolynomialXform> affineXform(const Affine& affine, ISpatialReference* reference);

}  // namespace vexa
