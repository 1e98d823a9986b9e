// The operations of the registration object that hold images against each other, and those on points that were measured
// by hand.
#pragma once

#include <vexa/image_points.h>

#include "registration/base/job.h"

namespace vexa {

struct IArray;
struct IPointCollection;
struct IRaster;

// Finds what a raster shows in others, wherever it lies within reach. Places are in its own reference, or in that of
// the first other raster when it has none. Raises E_FAIL when nothing is found. With several others, a match in one is
// enough.
Ref<IImageMatchPoints> registerImages(const Job& job, IRaster* first, const std::vector<Ref<IUnknown>>& others);

// Aligns a raster by links from a file or a table, or else by comparing it with a reference. The new place is kept with
// its dataset, unless the mode is "CREATE_LINKS". "RESET" takes it back. Returns a remark for the user if the place may be
// wrong.
struct RegisterOptions {
    std::string mode;
    int32_t order = 1;  // as in IRasterGeometryProc::Warp; -5 and -6 fit the sensor's own orientation
    std::string linkSource, residualFile;
};
std::string registerRaster(const Job& job, const Ref<IRaster>& raster, const Ref<IRaster>& reference,
                           const RegisterOptions& options);

// Takes wrong links out of both lists and returns their sources. Null without a limit, or when `order` doesn't allow to
// find wrong links.
Ref<IPointCollection> removeBlunders(const Job& job, IPointCollection* from, IPointCollection* to, int32_t order,
                                     double mostRMS);

// Moves the second place of each match to where the other raster shows the same as the first one. Least-squares
// matching refines all matches, and leaves those alone that it can't settle. Template matching only searches for the
// first match. False when the last match was left alone.
bool matchImagePatch(const Job& job, IRaster* pattern, IRaster* searchedRaster, IImageMatchPoints* matches);

// The strongest corner near a place; null when there is none.
Ref<IImageFeaturePoint> detectCorner(const Job& job, IUnknown* raster, IPoint* location);

// Finds a point of the first image in the others. Returns a tie point for each image that shows it, that of the first
// image in front. Images need a sensor model, unless the setting "RyZMch" is 0: then they are compared as they lie in
// the map.
Ref<IArray> locateTiePoints(const Job& job, const std::vector<Ref<IUnknown>>& images, const std::vector<int32_t>& ids,
                            IPoint* anchor);
// Finds a point like locateTiePoints, but by given pixels around it in the first image: their columns, rows and bytes,
// packed by four. Returns a record for each image, as commands hand it on. A check point tells a better height, and is
// moved below the anchor.
Ref<IArray> locateAnchorPoint(const Job& job, const std::vector<Ref<IUnknown>>& images, const std::vector<int32_t>& ids,
                              const std::vector<int32_t>& pattern, IPoint* anchor, IPoint* checkPoint);

// Takes points that were measured on the ground and in one or more images, and finds them in all other images of a
// catalog that show them. The results go into a table, together with what was measured.
void locateAllTiePoints(const Job& job, IUnknown* catalog, IQueryFilter* filter, IGCPSets* points, IUnknown* tiePoints);

// How much images have in common, from 0 to 1. The parameter "Method" chooses how: "TiePoints" counts the points that
// they share, "BrutalForceMatching" compares their stored features. For one image, returns the form that commands
// exchange, or null if there is nothing. For all images returns a set for each, with a number for each other image that
// has something in common with it.
Ref<IPropertySet> computeImageSimilarity(const Job& job, int32_t image);
Ref<IPropertySet> computeAllImageSimilarity(const Job& job, IUnknown* catalog, IQueryFilter* filter);

// Writes small pictures around points on the ground, one from each image that shows a point:
// "img_POINT_IMAGE_ROW_COLUMN.jpg". Returns four numbers for each picture: point, image, and the place in image
// coordinates.
std::vector<double> exportImageChips(const Job& job, IUnknown* catalog, IQueryFilter* filter, IGCPSets* points,
                                     const std::string& folder, int32_t size);

// Aligns the bands of cameras that have a lens for each band, and therefore see things from slightly different places.
// Each image is aligned by itself; when that fails, it gets the best alignment of its flight. The catalog's field
// "BandAlignmentQuality" then has 1 for an image's own alignment, 0 for that of the flight, and no value without any.
// Returns a set with "OID" and "Quality" for each image; null when there are none.
Ref<IArray> alignCameraBands(const Job& job, IUnknown* catalog, IQueryFilter* filter);

}  // namespace vexa
