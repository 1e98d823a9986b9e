// The operations of the registration object on whole networks: they find orientations before an adjustment, and tell
// good points and images from bad ones. Sources are catalogs in any form that `catalogBehind` takes. A failure raises
// and has changed nothing. S_FALSE says that there was nothing to do, with a text that says why.
#pragma once

#include <vexa/containers.h>
#include <vexa/mosaic.h>

#include "registration/base/job.h"
#include "xform/through.h"

namespace vexa {

// Finds the orientations of cameras from what their images see alone, and writes them into the rows that the table of
// orientations has. Modes without a name find angles alone.
enum OrientationMode : int32_t {
    adjustWithPositions = 0,  // the recorded positions of the cameras take part in a last adjustment
    takeNetworkPositions = 2  // the cameras get the positions that the network gives them
};
HRESULT estimateOrientation(const Job& job, IUnknown* source, int32_t mode, IQueryFilter* filter, IUnknown* tiePoints,
                            IUnknown* orientations);
// Calibrates the cameras whose lens isn't known yet.
HRESULT calibrateCameras(const Job& job, IUnknown* source, int32_t mode, IQueryFilter* filter, IUnknown* tiePoints,
                         IUnknown* orientations);
// Gives tie points that contradict the others the status 0, in all images that see them. Control points stay.
HRESULT detectBlunders(const Job& job, IUnknown* source, IQueryFilter* filter, IUnknown* tiePoints);
// Raises E_FAIL when a camera has no angles yet.
void checkOrientation(const Job& job, IUnknown* source, IQueryFilter* filter);
// Finds straight strips, and the kappa of the images in them. Without tie points all cameras are taken to be mounted
// the usual way.
void findStripsAndKappa(const Job& job, IUnknown* source, IQueryFilter* filter, IUnknown* tiePoints,
                        IUnknown* orientations);

// Finds how much of each image its tie points cover, and how many other images see them.
void findCoverage(const Job& job, IUnknown* source, IQueryFilter* filter, ITable* tiePoints, ITable* coverage);
struct PairCoverageOptions {
    ITable* mask = nullptr;
    IQueryFilter* maskFilter = nullptr;
    double minimumOverlap = 0;  // as a share of the smaller image; smaller overlaps don't count
    int32_t maximumImages = 4;  // that one area may belong to
};
void findPairCoverage(const Job& job, IUnknown* source, IQueryFilter* filter, ITable* tiePoints, ITable* coverage,
                      const PairCoverageOptions& terms);

// The functions named `exclude...` set images aside in the catalog, and return a line about each of them.
//
// Of two images that nearly hide each other, the one with the lower value in a field stays. The parameter "Priority"
// names the field.
std::vector<std::string> excludeOverlapping(const Job& job, IUnknown* source, IQueryFilter* filter, double overlap);
std::vector<std::string> excludePoorlyAdjusted(const Job& job, IUnknown* source, IQueryFilter* filter, double mostRMS,
                                               ITable* solution);
// Either table may be null.
std::vector<std::string> excludePoorlyCovered(const Job& job, IUnknown* source, IQueryFilter* filter,
                                              double leastCoverage, ITable* coverage, ITable* orientations);

// Updates the cell sizes in the catalog after images have moved. Images that were set aside and have a solution come
// back.
void updateCellSizes(const Job& job, IUnknown* source, IQueryFilter* filter, ITable* solution);
// Writes a 1 into the field "Candidate" of images that look down steeply enough, and a 0 for others.
void selectCandidates(const Job& job, IUnknown* source, IQueryFilter* filter, double mostTilt);
CellSize estimateCellSize(const Job& job, IUnknown* source, IQueryFilter* filter, ITable* solutionPoints,
                          const std::string& options);

// For each image, fits a polynomial that leads from the first to the second place of its points. Points with too large
// residuals are left out. Each image gets a row with its polynomial.
void filterTiePoints(const Job& job, IUnknown* source, IQueryFilter* filter, ITable* points, int32_t order);
// Writes lines from where images see a point to where it is.
void linkTiePoints(const Job& job, ITable* tiePoints, IQueryFilter* filter, ITable* links);
// Makes the tie point closest below each camera a control point, with the height of the ground.
void addElevationControl(const Job& job, IUnknown* source, IQueryFilter* filter, ITable* points, IUnknown* elevation,
                         double accuracy);

}  // namespace vexa
