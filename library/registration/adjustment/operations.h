// Adjusting a mosaic dataset: its images are described to an engine, what that finds goes into tables, and from there into the
// images themselves, which an undo puts back.
#pragma once

#include <vexa/block_adjustment.h>

#include "registration/adjustment/description.h"

namespace vexa {

struct SolutionTables {
    ITable* images = nullptr;
    ITable* points = nullptr;  // these three may be null
    ITable* pairs = nullptr;
    IPropertySet* messages = nullptr;  // how good the solution is, and what the engine has to say
};

// Raises what went wrong; then all tables are as before. Gives the map that the solution counts in.
SpatialReference computeBlockAdjustment(const Job& job, IBlockAdjustmentEngineManager& engines,
                                        const BlockToAdjust& block, const AdjustmentOptions& asked,
                                        const SolutionTables& solution);

// What an engine left in a file. Without a known map its places are taken to be in that of the table of points.
void loadSolution(const std::string& path, const std::string& type, const AdjustmentOptions& options,
                  SpatialReference map, const SolutionTables& into, ITrackCancel* cancel);

struct Application {
    enum : int32_t { reset = 2, byTransform = 3, reactivate = 4 };  // modes beside those of ApplyOptions
    IUnknown* catalog = nullptr;
    IQueryFilter* filter = nullptr;  // no other image is touched
    int32_t mode = byTransform;
    ITable *solution = nullptr, *solutionPoints = nullptr;
    IUnknown* elevation = nullptr;
    double zOffset = -9999;
    ITable* tiePoints = nullptr;
};
// All images or none, but for those that the solution can't move: gives the reason of each by its id, or null. The parameters
// "AdjustFootprints" and "AdjustTiepoints" of the job tell what follows them.
Ref<IPropertySet> applyAdjustment(const Job& job, const Application& application);

// Of one image; keeps it in its catalog. S_FALSE when nothing in it can be adjusted so. `level` as in ApplyOptions.
HRESULT applyAdjustmentXform(const Job& job, IUnknown* dataset, IUnknown* xform, int32_t mode, IUnknown* elevation,
                             double zOffset, double level = -9999);

}  // namespace vexa
