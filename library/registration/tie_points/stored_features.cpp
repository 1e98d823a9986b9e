/*
 * Writes sets of image features into table rows, reads them back, and walks through pairs of
 * stored sets whose areas touch. saveFeatures stores a set as the bytes of its object, and
 * featuresIn makes the object again from such a row. StoredFeatures first reads ids and outlines
 * alone, sorted by image, and fetches the features of a row when nextPair needs them. Between
 * calls, nextPair keeps its place in two indexes and holds on to the first set of the current
 * pair.
 */
#include "registration/tie_points/stored_features.h"

#include "platform/core/pack.h"
#include "platform/core/record.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/tables/objects.h"

#include <algorithm>
#include <cstring>

namespace vexa {
namespace {

// Names just two fields, so that the first pass over a table doesn't ask for the feature bytes.
struct Outline {
    int32_t image = 0;
    Shape shape;
    void fields(auto& a) { a("ImageID", image), a("Shape", shape); }
};

}  // namespace

Blob bytesIn(IUnknown* blobStream) {
    const auto stream = queryAs<IBlobStream>(blobStream);
    if (!stream) fail(E_INVALIDARG, "The features aren't there as bytes.");
    const std::span<const uint8_t> bytes = bytesIn(*stream);
    // The bytes are copied, so the result stays valid after the stream is gone.
    return {bytes.begin(), bytes.end()};
}

void saveFeatures(Records<FeatureRow>& table, IImageFeaturePoints* points, int32_t image) {
    FeatureRow row{.image = image, .count = 0, .data = {}, .shape = {}};
    check(points->get_Count(&row.count));
    const TableSchema& schema = table.table().schema();
    // A set without points leaves the data empty, which featuresIn turns into null.
    if (row.count > 0) {
        const Ref<IBlobStream> memory = newMemoryStream();
        SaveObject(points, memory.get());
        row.data = bytesIn(memory.get());
    }
    Ref<IEnvelope> extent;
    Ref<ISpatialReference> map;
    check(points->get_Extent(extent.out()));
    if (extent) check(extent->get_SpatialReference(map.out()));
    if (schema.shape == ShapeKind::polygon) {
        if (extent) row.shape = polygonOf(boxOf(extent.get()));
    } else if (schema.shape != ShapeKind::none) {
        row.shape.kind = ShapeKind::multipoint;
        for (int32_t i = 0; i < row.count; ++i) {
            Ref<IImageFeaturePoint> point;
            Ref<IPoint> location;
            Coord place{};
            check(points->get_Element(i, point.out()));
            if (point) check(point->get_Location(location.out()));
            // Features without a place are left out, so the shape can have fewer points than the
            // row's count.
            if (!location) continue;
            check(location->QueryCoords(&place.x, &place.y));
            row.shape.points.push_back(place);
        }
    }
    // Coordinates are projected when both references are known. Otherwise they are stored as they
    // are.
    if (const SpatialReference own = systemOf(map.get()); own.isKnown() && schema.reference.isKnown())
        row.shape = projected(row.shape, Projection(own, schema.reference));
    table.insert(row);
}

Ref<IImageFeaturePoints> featuresIn(const FeatureRow& row) {
    if (row.data.empty()) return nullptr;
    // Tables may come from anywhere: no object of another class is ever made of what they hold.
    constexpr Guid wanted = classes::ImageFeaturePoints;
    if (row.data.size() < sizeof wanted || std::memcmp(row.data.data(), &wanted, sizeof wanted) != 0)
        fail(E_FAIL, "The row of image " + numberText(row.image) + " holds no features.");
    const Ref<IBlobStream> memory = newBlobStream(row.data);
    auto points = LoadObject<IImageFeaturePoints>(memory.get());
    int32_t count = 0;
    if (points) check(points->get_Count(&count));
    if (count < 1) return nullptr;
    // The id comes from the row, whatever the stored object says.
    check(points->put_ImageID(row.image));
    return points;
}

StoredFeatures::StoredFeatures(IUnknown* table, IQueryFilter* filter) : table_(table, {"ImageID", "Data"}) {
    const Records<Outline> outlines(table_.table());
    auto rows = outlines.search(queryOf(filter, table_.table().schema()));
    for (Outline outline; rows.nextRecord(outline);)
        rows_.push_back({rows.id(), outline.image, extentOf(outline.shape)});
    // The order by image lets nextPair look for higher ids just behind the current row.
    std::ranges::stable_sort(rows_, {}, &Place::image);
}

Ref<IImageFeaturePoints> StoredFeatures::readPoints(const Place& place) const {
    auto rows = table_.search({.ids = std::vector{place.row}});
    FeatureRow row;
    return rows.nextRecord(row) ? featuresIn(row) : nullptr;
}

bool StoredFeatures::nextPair(Pair& pair) {
    for (; fromIndex_ < rows_.size(); ++fromIndex_, toIndex_ = 0, points_ = nullptr) {
        // 0 means that this first row is new. A later call finds toIndex_ above 0 and goes on
        // where the last one returned.
        if (toIndex_ == 0) toIndex_ = fromIndex_ + 1;
        while (toIndex_ < rows_.size()) {
            const Place &from = rows_[fromIndex_], &to = rows_[toIndex_++];
            // Several rows may belong to one image. They lie next to each other and aren't paired
            // among themselves.
            if (to.image <= from.image || !from.extent.touches(to.extent)) continue;
            // The first set is read once, when a touching partner turns up, and kept for its other
            // partners. If it has no features, the walk moves on to the next first row.
            if (!points_ && !(points_ = readPoints(from))) break;
            pair = {from.image, to.image, points_, readPoints(to)};
            // A partner without features is passed over, so `pair` may have been changed even when
            // the walk ends with false.
            if (pair.to) return true;
        }
    }
    return false;
}

}  // namespace vexa
