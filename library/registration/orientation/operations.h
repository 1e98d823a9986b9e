// What is known of images before an adjustment, and what of it is good: the operations of the registration object on whole
// networks. Sources are catalogs in any form that `catalogBehind` takes. What fails raises and has changed nothing; S_FALSE says
// that there was nothing to do, with a text why.
#pragma once

#include <vexa/containers.h>
#include <vexa/mosaic.h>

#include "registration/base/job.h"
#include "xform/through.h"

namespace vexa {

// How the cameras stood, from what their images see alone; written into the rows that the table of orientations has.
enum OrientationMode : int32_t { withPlaces = 0, fittedToPlaces = 2 };  // others: angles alone
HRESULT estimateOrientation(const Job& job, IUnknown* source, int32_t mode, IQueryFilter* filter, IUnknown* tiePoints,
                            IUnknown* orientations);
// Cameras whose lens nobody knows yet.
HRESULT calibrateCameras(const Job& job, IUnknown* source, int32_t mode, IQueryFilter* filter, IUnknown* tiePoints,
                         IUnknown* orientations);
// Tie points that contradict the others get the status 0, with all that images see of them. Control points stay.
HRESULT detectBlunders(const Job& job, IUnknown* source, IQueryFilter* filter, IUnknown* tiePoints);
// E_FAIL when a camera has no angles yet.
void checkOrientation(const Job& job, IUnknown* source, IQueryFilter* filter);
// Straight strips, and how images lie in them; without tie points as if all cameras were mounted the usual way.
void findStripsAndKappa(const Job& job, IUnknown* source, IQueryFilter* filter, IUnknown* tiePoints,
                        IUnknown* orientations);

// How much of each image its tie points span, and how many others see them.
void findCoverage(const Job& job, IUnknown* source, IQueryFilter* filter, ITable* tiePoints, ITable* coverage);
struct PairCoverageOptions {
    ITable* mask = nullptr;
    IQueryFilter* maskFilter = nullptr;
    double minimumOverlap = 0;  // of the smaller image; what overlaps no more doesn't count
    int32_t maximumImages = 4;  // for one area
};
void findPairCoverage(const Job& job, IUnknown* source, IQueryFilter* filter, ITable* tiePoints, ITable* coverage,
                      const PairCoverageOptions& terms);

// Sets images aside, and gives a line for each. Of images that nearly hide each other the parameter "Priority" names a field
// whose lower value stays.
std::vector<std::string> excludeOverlapping(const Job& job, IUnknown* source, IQueryFilter* filter, double overlap);
std::vector<std::string> excludePoorlyAdjusted(const Job& job, IUnknown* source, IQueryFilter* filter, double mostRMS,
                                               ITable* solution);
// Either table may be null.
std::vector<std::string> excludePoorlyCovered(const Job& job, IUnknown* source, IQueryFilter* filter,
                                              double leastCoverage, ITable* coverage, ITable* orientations);

// What the catalog says of cell sizes follows the images' places; those that were set aside and have a solution come back.
void updateCellSizes(const Job& job, IUnknown* source, IQueryFilter* filter, ITable* solution);
// Images that look down steeply enough get a 1 in the field "Candidate", others a 0.
void selectCandidates(const Job& job, IUnknown* source, IQueryFilter* filter, double mostTilt);
CellSize estimateCellSize(const Job& job, IUnknown* source, IQueryFilter* filter, ITable* solutionPoints,
                          const std::string& options);

// Points that a polynomial from their first place to their second can't follow get no residual; each image gets a row with its
// polynomial.
void filterTiePoints(const Job& job, IUnknown* source, IQueryFilter* filter, ITable* points, int32_t order);
// Lines from where images see a point to where it is.
void linkTiePoints(const Job& job, ITable* tiePoints, IQueryFilter* filter, ITable* links);
// Of each image the tie point closest below its camera becomes a control point with the height of the ground.
void addElevationControl(const Job& job, IUnknown* source, IQueryFilter* filter, ITable* points, IUnknown* elevation,
                         double accuracy);

}  // namespace vexa
