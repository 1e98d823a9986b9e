// Adjusts a mosaic dataset: its images are described to an engine, whose solution goes into tables, and from there into
// the images themselves. A reset puts the images back.
#pragma once

#include <vexa/block_adjustment.h>

#include "registration/adjustment/description.h"

namespace vexa {

struct SolutionTables {
    ITable* images = nullptr;
    ITable* points = nullptr;  // this and the next two may be null
    ITable* pairs = nullptr;
    IPropertySet* messages = nullptr;  // receives the quality of the solution and the messages of the engine
};

// Returns the map that the solution's places are in. After a failure all tables are as before.
SpatialReference computeBlockAdjustment(const Job& job, IBlockAdjustmentEngineManager& engines,
                                        const BlockToAdjust& block, const AdjustmentOptions& asked,
                                        const SolutionTables& solution);

// Loads the file that an engine has written. Its places are in the map that it tells, or else in the given one, or else
// in that of the table of points.
void loadSolution(const std::string& path, const std::string& type, const AdjustmentOptions& options,
                  const SpatialReference& map, const SolutionTables& into, ITrackCancel* cancel);

struct Application {
    enum : int32_t { reset = 2, byTransform = 3, reactivate = 4 };  // modes in addition to those of ApplyOptions
    IUnknown* catalog = nullptr;
    IQueryFilter* filter = nullptr;  // chooses the images that are moved
    int32_t mode = byTransform;
    ITable *solution = nullptr, *solutionPoints = nullptr;
    IUnknown* elevation = nullptr;
    double zOffset = -9999;
    ITable* tiePoints = nullptr;
};
// Moves all images or none, except those that the solution can't move. Returns the reason for each of these by its id,
// or null. The parameters "AdjustFootprints" and "AdjustTiepoints" of the job tell whether footprints and tie points
// follow.
Ref<IPropertySet> applyAdjustment(const Job& job, const Application& application);

// Moves a single image and keeps the result in its catalog. S_FALSE when nothing in it can be adjusted this way.
// `level` is that of ApplyOptions.
HRESULT applyAdjustmentXform(const Job& job, IUnknown* dataset, IUnknown* xform, int32_t mode, IUnknown* elevation,
                             double zOffset, double level = -9999);

}  // namespace vexa
