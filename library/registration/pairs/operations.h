// What the image registration object does with images against each other, and with points that were measured by hand.
#pragma once

#include <vexa/image_points.h>

#include "registration/base/job.h"

namespace vexa {

struct IArray;
struct IPointCollection;
struct IRaster;

// What one raster shows, found in others, wherever it lies within reach. Places are in its own reference, or in that of the first
// other one where it has none. Raises E_FAIL when nothing is found; of several others it is enough to find something in one.
Ref<IImageMatchPoints> registerImages(const Job& job, IRaster* first, const std::vector<Ref<IUnknown>>& others);

// Gives a raster the place that links tell: those of a file or a table, or else what a reference shows, too. The new place is
// kept with its dataset, unless the mode is "CREATE_LINKS"; "RESET" takes it back. S_FALSE and S_OK as hosts see them.
struct RegisterOptions {
    std::string mode;
    int32_t order = 1;  // as IRasterGeometryProc::Warp; -5 and -6 fit a sensor's own place
    std::string linkSource, residualFile;
};
void registerRaster(const Job& job, const Ref<IRaster>& raster, const Ref<IRaster>& reference,
                    const RegisterOptions& options);

// Takes wrong links out of both lists and gives the sources of those; null when the order names no kind of transform that this
// can be told by, or the limit is none.
Ref<IPointCollection> removeBlunders(const Job& job, IPointCollection* from, IPointCollection* to, int32_t order,
                                     double mostRMS);

// Moves the second places of matches to where the other raster shows just what the first one does. Least squares refine all, and
// leave those alone that they can't tell; a plain search looks for the first match only. False when the last one was left alone.
bool matchImagePatch(const Job& job, IRaster* pattern, IRaster* searched, IImageMatchPoints* matches);

// The strongest corner next to a place; null when there is none.
Ref<IImageFeaturePoint> detectCorner(const Job& job, IUnknown* raster, IPoint* location);

// The first image shows the point; the answer is a tie point for each image that shows it too, that of the first one in front.
// They need a sensor's model, unless the setting "RyZMch" is 0: then they are compared as they lie in the map.
Ref<IArray> locateTiePoints(const Job& job, const std::vector<Ref<IUnknown>>& images, const std::vector<int32_t>& ids,
                            IPoint* anchor);
// The same with the pixels around it in the first image, which come from elsewhere: their columns, rows and bytes, packed by four.
// Gives a record for each image, as commands hand it on. A check point tells a better height, and is moved below the anchor.
Ref<IArray> locateAnchorPoint(const Job& job, const std::vector<Ref<IUnknown>>& images, const std::vector<int32_t>& ids,
                              const std::vector<int32_t>& pattern, IPoint* anchor, IPoint* checkPoint);

// Points that were measured on the ground and in an image or more are found in all others of a catalog that show them, and go
// into a table with what was measured.
void locateAllTiePoints(const Job& job, IUnknown* catalog, IQueryFilter* filter, IGCPSets* points, IUnknown* tiePoints);

// How much images have in common, from 0 to 1: by the parameter "Method", "TiePoints" counts the points that they share and
// "BrutalForceMatching" compares their stored features. For one image what commands hand on, null when there is nothing; for many a
// set for each image, with a number for each other one that has something of it.
Ref<IPropertySet> computeImageSimilarity(const Job& job, int32_t image);
Ref<IPropertySet> computeAllImageSimilarity(const Job& job, IUnknown* catalog, IQueryFilter* filter);

// Small pictures around points on the ground, one from each image that shows one: "img_POINT_IMAGE_ROW_COLUMN.jpg". Gives four numbers
// for each: point, image, and the place in image coordinates.
std::vector<double> exportImageChips(const Job& job, IUnknown* catalog, IQueryFilter* filter, IGCPSets* points,
                                     const std::string& folder, int32_t size);

// Brings the bands of camera images onto each other, which see things from a little beside one another: each image by itself, and those
// where that goes wrong like the best one of their flight. Tells how good it is in "BandAlignmentQuality", a field of the catalog: 1, 0
// for such a one, or nothing. Gives a set with "OID" and "Quality" for each image; null when there are none.
Ref<IArray> alignCameraBands(const Job& job, IUnknown* catalog, IQueryFilter* filter);

}  // namespace vexa
