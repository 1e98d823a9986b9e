// What comes of adjusted images: stereo pairs, surfaces, distances to the ground, and shapes on the map that were drawn on photos.
#pragma once

#include <vexa/dataset.h>
#include <vexa/mosaic.h>

#include "registration/base/job.h"

namespace vexa {

struct StereoPairOptions {
    double minimumAngle = 10, maximumAngle = 80;   // degrees
    double minimumOverlap = 0.5;                   // of the first image's area
    double minimumQuality = 0;                     // of images that tell how well they were adjusted
    double maximumDiffGSD = 0, maximumDiffOP = 0;  // 0: any
    std::string groupField;                        // only images with the same value there make pairs
    bool sameDirection = false;
};
// Adds all pairs that fit to the mosaic dataset's own table. Those found before a cancel stay.
void computeStereoPairs(const Job& job, IUnknown* mosaic, IQueryFilter* filter, const StereoPairOptions& terms);

// What outside programs make of the pairs, tile by tile and one stage after the other: "GenerateDSM", "FuseDSM", "FilterDSM",
// "TextureDSM" and "GenerateMesh". Which of these a stage takes stands there.
struct SurfaceOptions {
    IUnknown* mosaic;
    IQueryFilter* filter;
    std::string folder, name;  // what all files of all stages are called by
    ISpatialReference* reference;
    double cellSize;
    std::optional<std::string> options;
    double tileWidth = 0, tileHeight = 0;
    std::string method;
    std::optional<double> objectSize;
    double coverage = 2, minimumArea = 0, minimumQuality = 0, maximumDiffGSD = 0, maximumDiffOP = 0;  // of the pairs
};
// S_FALSE when all commands are done; the thread's error info then tells of tiles that a program has left out, or that there was
// nothing to do.
HRESULT runSurfaceStage(const Job& job, const char* stage, const SurfaceOptions& terms);

struct SurfaceToMake {
    std::string name;  // a path when there is no workspace
    IWorkspace* workspace;
    IUnknown*
        points;  // of a feature class, or files of laser points: a data element, or a property set with their "path"
    double cellWidth, cellHeight;
    double minimumZ, maximumZ;  // count when there is something between them
    double maximumResidual;     // of adjusted points; 0: any
    IEnvelope* extent;          // null: that of the points
    IUnknown* fill;             // heights for what lies between and around the points
    bool isTerrain;             // only points on the ground
    std::string interpolation;  // "IDW", "NATURAL_NEIGHBOR", or triangles
    int32_t filter = noFilter;  // a ConvolutionKernel
    IUnknown* mask = nullptr;
    static constexpr int32_t noFilter = 255;
};
// The raster is there when it is whole.
Ref<IDataset> interpolateSurface(const Job& job, const SurfaceToMake& surface);

// How much higher the adjusted points lie than a height; that stays as it is when there are none, or when the height is -9999. The
// residual is that of the last point. S_FALSE when the table can't be searched.
HRESULT computeZOffset(ITable* solutionPoints, double height, double* offset, double* residual);

// Beside each photo, as "photo.tif.dm", how far its camera was from the ground: the first band follows the nearer half of the adjusted
// points, the second all of them. Without both tables the maps are removed.
void computeDepthMaps(const Job& job, IUnknown* source, IQueryFilter* filter, ITable* tiePoints, ITable* solutionPoints,
                      const std::string& options);
void removeDepthMaps(const Job& job, IUnknown* source, IQueryFilter* filter);

// Outlines that were drawn on photos ("IShape": polygons as JSON, in pixels from the upper left corner) become features of the map,
// with the other values of their rows. "ImageID" tells the photo by its place in an IImageCatalog, or by its id in a catalog; else "Name"
// does, and "ImageURI" where several are called so. Rays end on the elevation, if there is one. Features made before a failure stay.
void projectImageShapes(IUnknown* shapes, IQueryFilter* filter, const Variant& images, IUnknown* elevation,
                        IUnknown* output);

}  // namespace vexa
