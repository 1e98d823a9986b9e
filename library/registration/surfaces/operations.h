// Operations that follow an adjustment: stereo pairs, surfaces, depth maps, and shapes on the map that were drawn on
// photos.
#pragma once

#include <vexa/dataset.h>
#include <vexa/mosaic.h>

#include "registration/base/job.h"

namespace vexa {

struct StereoPairOptions {
    double minimumAngle = 10, maximumAngle = 80;   // degrees
    double minimumOverlap = 0.5;                   // as a share of the first image's area
    double minimumQuality = 0;                     // least quality of the adjustment, for images that tell it
    double maximumDiffGSD = 0, maximumDiffOP = 0;  // 0: any
    std::string groupField;                        // a field: only images with the same value in it make pairs
    bool sameDirection = false;
};
// Adds all suitable pairs to the mosaic dataset's own table. Pairs that were found before a cancel stay.
void computeStereoPairs(const Job& job, IUnknown* mosaic, IQueryFilter* filter, const StereoPairOptions& terms);

// The stages in which outside programs make surfaces of stereo pairs, tile by tile: "GenerateDSM", "FuseDSM",
// "FilterDSM", "TextureDSM" and "GenerateMesh". The list in surface_runs.cpp tells how they differ.
struct SurfaceOptions {
    IUnknown* mosaic;
    IQueryFilter* filter;
    std::string folder, name;  // how the files of all stages begin
    ISpatialReference* reference;
    double cellSize;
    std::optional<std::string> options;
    double tileWidth = 0, tileHeight = 0;
    std::string method;
    std::optional<double> objectSize;
    // Limits for the pairs that are used.
    double coverage = 2, minimumArea = 0, minimumQuality = 0, maximumDiffGSD = 0, maximumDiffOP = 0;
};
// Returns S_FALSE when all commands are done. The thread's error info then tells of tiles that a program has left out,
// or that there was nothing to do.
HRESULT runSurfaceStage(const Job& job, const char* stage, const SurfaceOptions& terms);

struct SurfaceToMake {
    std::string name;  // a path when there is no workspace
    IWorkspace* workspace;
    // A feature class or laser files: a data element, or a property set with their "path".
    IUnknown* points;
    double cellWidth, cellHeight;
    double minimumZ, maximumZ;  // only count when the maximum is above the minimum
    double maximumResidual;     // of adjusted points; 0: any
    IEnvelope* extent;          // null: that of the points
    IUnknown* fill;             // a surface for areas between and around the points
    bool isTerrain;             // without what stands on the ground
    std::string interpolation;  // "NATURAL_NEIGHBOR", or "IDW" for adjusted points; any other text: triangles
    int32_t filter = noFilter;  // a ConvolutionKernel that is applied in the end
    IUnknown* mask = nullptr;
    static constexpr int32_t noFilter = 255;
};
// Interpolates a raster of heights. Its file only appears when it is complete.
Ref<IDataset> interpolateSurface(const Job& job, const SurfaceToMake& surface);

// How much higher the adjusted points lie than a height. `offset` stays as it is when there are no points, or when the
// height is -9999. `residual` is that of the last point. S_FALSE when the table can't be searched.
HRESULT computeZOffset(ITable* solutionPoints, double height, double* offset, double* residual);

// Writes a depth map beside each photo, as "photo.tif.dm": the distance between its camera and the ground. The first
// band follows the nearer half of the adjusted points, the second all of them. Without both tables, depth maps are
// removed.
void computeDepthMaps(const Job& job, IUnknown* source, IQueryFilter* filter, ITable* tiePoints, ITable* solutionPoints,
                      const std::string& options);
void removeDepthMaps(const Job& job, IUnknown* source, IQueryFilter* filter);

// Brings outlines that were drawn on photos ("IShape": polygons as JSON, in pixels from the upper left corner) onto the
// map, as features with the other values of their rows. "ImageID" tells the photo by its place in an IImageCatalog, or
// by its id in a catalog. Without it "Name" does, and "ImageURI" where several photos have that name. Rays end on the
// elevation, if there is one. Features that were made before a failure stay.
void projectImageShapes(IUnknown* shapes, IQueryFilter* filter, const Variant& images, IUnknown* elevation,
                        IUnknown* output);

}  // namespace vexa
