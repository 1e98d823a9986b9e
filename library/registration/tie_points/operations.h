// What the image registration object does about tie points. Each takes a job: settings of its own, and whom to ask whether to
// go on.
#pragma once

#include <vexa/image_points.h>

#include "registration/base/job.h"

namespace vexa {

struct IArray;
struct IEnvelope;
struct IRaster;
struct IRasterDataset;

// Of a raster as it is shown; null when it has no features.
Ref<IImageFeaturePoints> extractFeaturePoints(const Job& job, IRaster* raster);
Ref<IImageMatchPoints> matchFeaturePoints(const Job& job, IImageFeaturePoints* first, IImageFeaturePoints* second);

// The features of a whole image in its own pixels, as a row of a table of native features has them.
Ref<IPropertySet> extractNativeFeatures(const Job& job, IUnknown* dataset, int32_t id);

// The first image is compared with all others, in a part of the map or as a whole.
struct FoundPoints {
    Ref<IArray> matches;           // an IImageMatchPoints for each pair
    Ref<IArray> features;          // an IImageFeaturePoints for each image, when they are wanted
    Ref<IPropertySet> unreadable;  // images that were left out, by their ids, and why; null when all could be read
};
FoundPoints computeMatchPoints(const Job& job, const std::vector<Ref<IUnknown>>& datasets, IEnvelope* extent,
                               const std::vector<int32_t>& ids, bool wantsFeatures);

// Of whole catalogs. All rows come into the table together, or none, and those who write the same tie points take turns. Answers
// which images couldn't be read, by their ids, and why; null when all could.
Ref<IPropertySet> computeAllFeaturePoints(const Job& job, IUnknown* catalog, IQueryFilter* filter, ITable* mask,
                                          IQueryFilter* maskFilter, ITable* featurePoints);
void matchAllFeaturePoints(const Job& job, ITable* featurePoints, IQueryFilter* filter, ITable* tiePoints);
Ref<IPropertySet> computeAllTiePoints(Job& job, IUnknown* catalog, IQueryFilter* filter, ITable* mask,
                                      IQueryFilter* maskFilter, ITable* featurePoints, ITable* tiePoints);
Ref<IPropertySet> computeControlPointMatches(const Job& job, IUnknown* catalog, IQueryFilter* filter,
                                             IUnknown* reference, ITable* featurePoints, ITable* tiePoints);
// Points of another table into that of the tie points: heights and tags from the fields that are named, or heights from
// elevations.
struct ControlPointSource {
    IUnknown* table = nullptr;
    IUnknown* filter = nullptr;
    BSTR heightField = nullptr, tagField = nullptr;
    IUnknown* elevation = nullptr;
};
void computeControlPoints(const Job& job, ITable* tiePoints, const ControlPointSource& source);

}  // namespace vexa
