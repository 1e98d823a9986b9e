// Moves an image on the map without changing its files: in the dataset's chain of functions, the first one that
// georeferences the image gets another transform. An image of a catalog keeps its new place once its dataset is saved
// (IMemberDatasets). Its files stay as they are.
#pragma once

#include <vexa/geometry.h>
#include <vexa/xform.h>
#include <vexa/ref.h>

#include <string>

namespace vexa {

struct ApplyOptions {
    enum Mode : int32_t {
        beforeSensor = -1,  // as in composeAdjustment
        atEnd = 0,
        replace = 1,
        reset = 2,  // as before the first adjustment, or to the given transform
    };
    enum Inputs : int32_t { panchromatic = 1, multispectral = 2, all = 3 };  // parts of pansharpened images

    Ref<IGeodataXform> xform;  // null: only heights change
    Ref<IUnknown> elevation;   // an elevation raster, or null
    double zOffset = -9999;    // -9999: no change
    double level = -9999;      // height of the ground for an image that no elevation raster covers
    Mode mode = beforeSensor;
    Inputs inputs = all;
};

// False when the dataset has no function that can be adjusted this way. Nothing has changed then.
bool applyAdjustment(IUnknown* dataset, const ApplyOptions& options);

// The image's transform to the map before the first adjustment; null when it was never adjusted.
Ref<IGeodataXform> xformBeforeAdjustment(IUnknown* dataset);

// Fits the sensor's orientation to points that were measured in the image and on the map. Raises the sensor's own
// failure when that isn't possible, E_INVALIDARG when there is no sensor.
void resectImage(IUnknown* dataset, IPointCollection* image, IPointCollection* map);

// The path of the file behind an image, whatever functions stand before it. For a pansharpened image this is the
// panchromatic part. "" when there is no file.
std::string imagePathOf(IUnknown* dataset);

}  // namespace vexa
