// The operations of the registration object for tie points. Each takes a job, with settings of its own and a way to be
// cancelled.
#pragma once

#include <vexa/image_points.h>

#include "registration/base/job.h"

namespace vexa {

struct IArray;
struct IEnvelope;
struct IRaster;
struct IRasterDataset;

// Finds the features of a raster as it is shown; null when it has none.
Ref<IImageFeaturePoints> extractFeaturePoints(const Job& job, IRaster* raster);
Ref<IImageMatchPoints> matchFeaturePoints(const Job& job, IImageFeaturePoints* firstPoints,
                                          IImageFeaturePoints* secondPoints);

// Finds the features of a whole image in its own pixels, as a row for a table of native features.
Ref<IPropertySet> extractNativeFeatures(const Job& job, IUnknown* dataset, int32_t id);

// Compares the first image with all others, in a part of the map or as a whole.
struct FoundPoints {
    Ref<IArray> matches;           // an IImageMatchPoints for each pair
    Ref<IArray> features;          // an IImageFeaturePoints for each image, when they are wanted
    Ref<IPropertySet> unreadable;  // images that were left out, by their ids, and why; null when all could be read
};
FoundPoints computeMatchPoints(const Job& job, const std::vector<Ref<IUnknown>>& datasets, IEnvelope* extent,
                               const std::vector<int32_t>& ids, bool wantsFeatures);

// Operations on whole catalogs. All rows come into a table together, or none, and only one operation at a time writes
// the same tie points. The results tell which images couldn't be read, and why, by their ids; null when all could.
Ref<IPropertySet> computeAllFeaturePoints(const Job& job, IUnknown* catalog, IQueryFilter* filter, ITable* mask,
                                          IQueryFilter* maskFilter, ITable* featurePoints);
void matchAllFeaturePoints(const Job& job, ITable* featurePoints, IQueryFilter* filter, ITable* tiePoints);
Ref<IPropertySet> computeAllTiePoints(Job& job, IUnknown* catalog, IQueryFilter* filter, ITable* mask,
                                      IQueryFilter* maskFilter, ITable* featurePoints, ITable* tiePoints);
Ref<IPropertySet> computeControlPointMatches(const Job& job, IUnknown* catalog, IQueryFilter* filter,
                                             IUnknown* reference, ITable* featurePoints, ITable* tiePoints);
// Copies points of another table into that of the tie points. Heights and tags come from the fields that are named, or
// heights from an elevation raster.
struct ControlPointSource {
    IUnknown* table = nullptr;
    IUnknown* filter = nullptr;
    BSTR heightField = nullptr, tagField = nullptr;
    IUnknown* elevation = nullptr;
};
void computeControlPoints(const Job& job, ITable* tiePoints, const ControlPointSource& source);

}  // namespace vexa
