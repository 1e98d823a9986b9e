// Puts an image elsewhere by what its dataset is made of: the first function that gives it a place gets another transform. An image
// of a catalog keeps that once its dataset is saved (IMemberDatasets); its files stay as they are.
#pragma once

#include <vexa/geometry.h>
#include <vexa/xform.h>
#include <vexa/ref.h>

#include <string>

namespace vexa {

struct ApplyOptions {
    enum Mode : int32_t {
        beforeSensor = -1,  // as composeAdjustment
        atEnd = 0,
        replace = 1,
        reset = 2,  // as it was before the first adjustment, or to this transform
    };
    enum Inputs : int32_t { panchromatic = 1, multispectral = 2, all = 3 };  // of pansharpened images

    Ref<IGeodataXform> xform;  // null: heights alone
    Ref<IUnknown> elevation;   // a raster of the ground, or null
    double zOffset = -9999;    // none
    double level = -9999;      // of the ground, where the image lies over no raster of it
    Mode mode = beforeSensor;
    Inputs inputs = all;
};

// False when the dataset has no such function, or none that this can be done to: then nothing has changed.
bool applyAdjustment(IUnknown* dataset, const ApplyOptions& options);

// The image's way to the map as it was before the first adjustment; null for one that was never adjusted.
Ref<IGeodataXform> xformBeforeAdjustment(IUnknown* dataset);

// Fits the sensor's own place to points that were found in the image and on the map; raises what the sensor says when that
// can't be done, E_INVALIDARG when there is none.
void resectImage(IUnknown* dataset, IPointCollection* image, IPointCollection* map);

// The file behind an image, whatever functions stand before it, of a pansharpened one the fine grey part; "" when it has none.
std::string imagePathOf(IUnknown* dataset);

}  // namespace vexa
