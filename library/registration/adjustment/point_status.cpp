/*
 * Rewrites the status and the ground places of rows in a table of tie points. Adjusting and
 * resetting share one pass over the rows in use, which writes only those whose status changes, so
 * neither brings back a point that is out of use. Restoring and relocating work on one image at a
 * time and can set the status to 1 again.
 */
#include "registration/adjustment/point_status.h"

#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/core/usable_memory.h"

#include <algorithm>
#include <utility>

namespace vexa {
namespace {

struct Status {
    int32_t image = 0, point = 0, status = 1;
    void fields(auto& a) { a("ImageID", image), a("PointID", point), a("Status", status); }
};
using StatusTable = Records<Status>;
constexpr auto inUse = "PointID > 0 AND ImageID > 0 AND Status > 0";
constexpr auto adjustingStatus = "Adjust point status ...";

// `left` returns the new status of a row. Only rows whose status changes are written.
void setStatus(ITable* table, ITrackCancel* cancel, auto&& left) {
    StatusTable points(table, {"Status"});
    RasterStatusHelper progress(cancel);
    auto rows = points.search({.where = inUse});
    progress.FireStart(static_cast<int64_t>(rows.size()), adjustingStatus);
    for (Status row; rows.nextRecord(row); progress.FireSteps())
        if (const int32_t next = left(row); next != row.status) {
            row.status = next;
            points.update(rows.id(), row);
        }
}

}  // namespace

void adjustPointStatus(ITable* solutionPoints, ITable* tiePoints, ITrackCancel* cancel) {
    if (!solutionPoints)
        fail(E_INVALIDARG, "The solution points are missing, which tell what points the adjustment used.");
    std::vector<std::pair<int32_t, int32_t>> usedPoints;
    // Holds each image with a point in the solution, whatever its status, so an image whose points
    // were all rejected still counts as adjusted.
    std::set<int32_t> images;
    {
        auto rows =
            StatusTable(solutionPoints, {"ImageID", "PointID"}).search({.where = "PointID > 0 AND ImageID > 0"});
        // Checked before anything is reserved or written. A pair takes 8 bytes, so 1,000,000 rows
        // need 16 MB of usable memory.
        if (std::cmp_greater(rows.size() * sizeof usedPoints[0], usableMemory() / 2))
            fail(E_OUTOFMEMORY, filledText("Skip adjusting point status: Too many solution points (%ld)",
                                           std::array{std::string_view(numberText(rows.size()))}));
        usedPoints.reserve(rows.size());
        RasterStatusHelper progress(cancel);
        progress.FireStart(static_cast<int64_t>(rows.size()), adjustingStatus);
        for (Status row; rows.nextRecord(row); progress.FireSteps()) {
            images.insert(row.image);
            if (row.status > 0) usedPoints.emplace_back(row.point, row.image);
        }
    }
    // The binary search below needs this order, by point and then by image.
    std::ranges::sort(usedPoints);
    setStatus(tiePoints, cancel, [&](const Status& row) {
        const bool isUsed = std::ranges::binary_search(usedPoints, std::pair(row.point, row.image));
        // Say the solution has points 7 and 8 of image 3, with status 1 and 0. Then 7 keeps its
        // status and 8 gets 0, while point 8 of image 5 stays as it is if the solution has no row
        // for image 5.
        return isUsed || !images.contains(row.image) ? row.status : 0;
    });
}

void resetPointStatus(ITable* tiePoints, ITrackCancel* cancel) {
    setStatus(tiePoints, cancel, [](const Status&) { return 1; });
}

void restorePointStatus(PointTable& tiePoints, int32_t image, std::set<int32_t>& restored) {
    StatusTable points(tiePoints.table(), {"PointID", "Status"});
    auto rows = points.search({.where = "IMAGEID = " + numberText(image) + " AND STATUS = 0"});
    for (Status row; rows.nextRecord(row);) {
        // Call this for the real images first and for image 0 last, with the same set: a row of
        // image 0 comes back only if its point is already in there.
        if (row.point < 0 || (image < 1 && !restored.contains(row.point))) continue;
        restored.insert(row.point);
        row.status = 1;
        points.update(rows.id(), row);
    }
}

void updateTiePointLocations(PointTable& tiePoints, const CatalogImage& image, bool reactivate) {
    const auto dataset = image.dataset();
    if (!dataset) return;
    const SensorView view(dataset.get(), tiePoints.table().schema().reference);
    std::vector<int64_t> ids;
    std::vector<PointRow> rows;
    std::vector<WKSPointZ> places;
    PointRow row;
    for (auto found = tiePoints.search(ofImage(image.id)); found.nextRecord(row);) {
        if (std::isnan(row.v1 + row.v2) || std::isnan(row.place.x)) continue;
        const Coord pixel = view.pixelOf({row.v1, row.v2});
        // The three lists grow together, so one index means the same row in each. They are filled
        // first because the view turns all places into map coordinates in one call.
        places.push_back({pixel.x, pixel.y, -9999});
        ids.push_back(found.id());
        rows.push_back(row);
    }
    view.toMap(places);
    for (size_t i = 0; i < rows.size(); ++i) {
        // The sum is NaN or infinite as soon as one coordinate is, so such a row keeps its old
        // place and status.
        if (!std::isfinite(places[i].x + places[i].y)) continue;  // the image shows no ground there any more
        rows[i].place = places[i];
        if (reactivate) rows[i].status = 1;
        tiePoints.update(ids[i], rows[i]);
    }
}

}  // namespace vexa
