// Features of images in tables: either as objects, in rows with the image's area, or as bytes, in rows with the image's
// size.
#pragma once

#include <vexa/image_points.h>
#include <vexa/persist.h>

#include "matching/feature_set.h"
#include "platform/geometry/shape.h"
#include "registration/base/records.h"

namespace vexa {

struct FeatureRow {
    int32_t image = 0, count = 0;
    Blob data;
    Shape shape;
    void fields(auto& a) { a("ImageID", image), a("PointCount", count), a("Data", data), a("Shape", shape); }
};
struct NativeFeatureRow {
    int32_t image = 0, columns = 0, rows = 0, count = 0;
    Blob data;
    void fields(auto& a) {
        a("ImageID", image);
        a("ImageWidth", columns);
        a("ImageHeight", rows);
        a("PointCount", count);
        a("Data", data);
    }
};

Blob bytesIn(IUnknown* blobStream);  // raises E_INVALIDARG for anything but a stream of bytes

// Writes a set of features. The row's shape is the area in which they were found or, when the table has shapes of
// points, the place of each feature.
void saveFeatures(Records<FeatureRow>& table, IImageFeaturePoints* points, int32_t image);
// Null for a row without features. Raises E_FAIL for bytes that hold something else.
Ref<IImageFeaturePoints> featuresIn(const FeatureRow& row);

// Walks through all pairs of sets whose areas touch, each once, from the lower to the higher id.
class StoredFeatures {
public:
    explicit StoredFeatures(IUnknown* table, IQueryFilter* filter);

    struct Pair {
        int32_t fromID = 0, toID = 0;
        Ref<IImageFeaturePoints> from, to;
    };
    bool nextPair(Pair& pair);
    size_t finishedCount() const { return fromIndex_; }
    size_t size() const { return rows_.size(); }

private:
    struct Place {
        int64_t row;
        int32_t image;
        Box2 extent;
    };
    Ref<IImageFeaturePoints> readPoints(const Place& place) const;

    Records<FeatureRow> table_;
    std::vector<Place> rows_;
    size_t fromIndex_ = 0, toIndex_ = 0;
    Ref<IImageFeaturePoints> points_;  // of the image at from_
};

}  // namespace vexa
