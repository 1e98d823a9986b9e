/*
 * Works out how large the pixels of catalog images are on the ground and which images are upright
 * enough to be candidates. Two of the functions write to the catalog table, each inside one change
 * that is committed after its loop; the third only reads and returns a cell size. The first
 * projects the middle pixel through the image's view, while the estimate uses the distances from
 * the camera to adjusted ground points.
 */
#include <vexa/image_registration.h>

#include "platform/core/progress.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_store/raster_input.h"
#include "registration/base/adjustment_options.h"
#include "registration/base/catalog_images.h"
#include "registration/base/ground_units.h"
#include "registration/base/point_table.h"
#include "registration/base/solution_table.h"
#include "registration/base/two_groups.h"
#include "registration/orientation/operations.h"

#include <algorithm>
#include <map>

namespace vexa {
namespace {

struct Scales {
    int32_t category = 1;
    double lowCellSize = NAN, highCellSize = NAN, minCellSize = NAN, maxCellSize = NAN;
    void fields(auto& a) {
        a("Category", category);
        a("LowPS", lowCellSize);
        a("HighPS", highCellSize);
        a("MinPS", minCellSize);
        a("MaxPS", maxCellSize);
    }
};
struct Candidate {
    int32_t is = 0;
    void fields(auto& a) { a("Candidate", is); }
};

// The size of the middle pixel on the ground, in the catalog's units; NaN when the image has no place.
double groundSizeOf(const SensorView& view) {
    // With 101 columns and 51 rows the middle is (50, 25), and its neighbours are (51, 25) and
    // (50, 26). If they lie 0.2 and 0.3 away on the map, the size is 0.25.
    const double x = (view.columns() - 1) / 2.0, y = (view.rows() - 1) / 2.0;
    std::array<WKSPointZ, 3> p{{{x, y, noHeight}, {x + 1, y, noHeight}, {x, y + 1, noHeight}}};
    view.toMap(p);
    return (std::hypot(p[1].x - p[0].x, p[1].y - p[0].y) + std::hypot(p[2].x - p[0].x, p[2].y - p[0].y)) / 2;
}

// The mean distance of the larger of two groups of points, as some may show something else.
double usualDistance(const std::vector<double>& distances) {
    const TwoGroups groups(distances);
    const auto near = std::ranges::count_if(distances, [&](double d) { return d <= groups.border(); });
    // A tie goes to the nearer group: with 5 of 10 distances up to the border the low mean is
    // taken, with 4 of 10 the high one.
    return 2 * near >= std::ssize(distances) ? groups.lowMean : groups.highMean;
}

}  // namespace

void updateCellSizes(const Job& job, IUnknown* source, IQueryFilter* filter, ITable* solution) {
    const CatalogImages images(source, filter);
    Records<Scales> table(images.table(), {"LowPS", "HighPS"});
    const std::map<int32_t, double> errorsByImage = solution ? errorsOfImages(solution) : std::map<int32_t, double>();
    RasterStatusHelper status(job.cancel);
    status.FireStart(static_cast<int64_t>(images.size()));
    TableChange transaction(table);
    Scales row;
    for (auto rows = table.search(queryOf(filter, table.table().schema())); rows.nextRecord(row);) {
        status.FireSteps();
        if (row.category == static_cast<int32_t>(ItemCategory::setAside)) {
            const auto found = errorsByImage.find(static_cast<int32_t>(rows.id()));
            // Given a solution, an image that was set aside returns only if it has an error below
            // the limit; the negated comparison also turns away NaN. Without a solution it returns
            // unchecked.
            if (solution && (found == errorsByImage.end() || !(found->second < noPlaceRMS))) continue;
            row.category = static_cast<int32_t>(ItemCategory::image);
        }
        const CatalogImage* image = images.find(rows.id());
        double size = NAN;
        try {
            if (image) size = groundSizeOf(image->view());
        } catch (const Failure& failure) {  // its file may be damaged
            if (failure.code() == E_CANCELLED) throw;
        }
        // Nothing is written without a size, so an image set aside also keeps its category in the
        // table.
        if (!std::isfinite(size)) continue;
        // Taken before the low size is overwritten, as the other sizes grow by the same factor.
        // From 0.5 to 0.6 the ratio is 1.2, and a high size of 2 becomes 2.4. A low size that is
        // NaN or not positive gives 1.
        const double ratio = row.lowCellSize > 0 ? size / row.lowCellSize : 1;
        row.lowCellSize = size;
        row.highCellSize = std::isnan(row.highCellSize) ? size : row.highCellSize * ratio;
        row.minCellSize = std::isnan(row.minCellSize) ? 0 : row.minCellSize * ratio;
        // Relies on the new high size. With that at 2.4, an old maximum of 30 exceeds 24 and
        // becomes 36, while 20 or NaN becomes 24.
        row.maxCellSize = row.maxCellSize > 10 * row.highCellSize ? row.maxCellSize * ratio : 10 * row.highCellSize;
        table.update(rows.id(), row);
    }
    transaction.commit();
}

void selectCandidates(const Job& job, IUnknown* source, IQueryFilter* filter, double mostTilt) {
    const CatalogImages images(source, filter);
    Table shown = images.table();
    // The column must exist before the records are opened on it, and it is added outside the
    // change below.
    if (shown.schema().find("Candidate") < 0) shown.addField({.name = "Candidate", .type = FieldType::integer});
    Records<Candidate> table(shown);
    RasterStatusHelper status(job.cancel);
    status.FireStart(static_cast<int64_t>(images.size()));
    TableChange transaction(table);
    for (const CatalogImage& image : images) {
        status.FireSteps();
        const auto pose = image.view().pose();
        // An image without a pose counts as a candidate, since it has no tilt to judge by. The
        // small allowance keeps rounding from excluding a tilt equal to the limit.
        table.update(image.id, {!pose || pose->tilt() <= mostTilt + 1e-9});
    }
    transaction.commit();
}

CellSize estimateCellSize(const Job& job, IUnknown* source, IQueryFilter* filter, ITable* solutionPoints,
                          const std::string& options) {
    if (!solutionPoints) {
        const GridGeometry grid = gridOf(rasterBehind(Variant(Ref(source))).get());
        return {grid.cellWidth, grid.cellHeight};
    }
    // Never below 1, so that an image that passes the count has at least one distance to average.
    const double minPoints = std::max(1.0, AdjustmentOptions(options).number("minPoints", 500));
    const CatalogImages images(source, filter);
    const SolutionPointTable points(solutionPoints, {"ImageID", "PointID", "Status", "Residual"});
    std::map<int32_t, WKSPointZ> ground;
    // Rows with image 0 hold the ground places, which the rows of each image then find by point
    // number.
    for (const SolutionPointRow& row : points.allRecords({.where = "ImageID = 0 AND Status > 0 AND Residual < 2"}))
        if (std::isfinite(row.place.x + row.place.z)) ground[row.point] = row.place;
    RasterStatusHelper status(job.cancel);
    status.FireStart(static_cast<int64_t>(images.size()));
    std::vector<std::pair<double, double>> sizes;
    int otherCount = 0;
    for (const CatalogImage& image : images) {
        status.FireSteps();
        const SensorView view(image.dataset().get(), points.table().schema().reference);
        const auto pose = view.pose();
        const Coord pixel = view.pixelSize();
        if (!pose || !(pixel.x > 0) || !(pixel.y > 0)) {
            // The second image without a pose or a positive pixel size ends the search, and the
            // call fails; a single one is passed over.
            if (++otherCount == 2) break;
            continue;
        }
        // Differences along x, y and z are brought to a common unit before they are combined into
        // one distance.
        const Coord unit = groundUnits(view.map(), {pose->centre[0], pose->centre[1]});
        const double height = view.heightUnit() / (view.map().isProjected() ? view.map().unitFactor() : 1);
        std::vector<double> distances;
        for (const SolutionPointRow& row : points.allRecords({.where = ofImage(image.id).where + " AND Status > 0"}))
            if (const auto found = ground.find(row.point); found != ground.end())
                distances.push_back(std::hypot((found->second.x - pose->centre[0]) * unit.x,
                                               (found->second.y - pose->centre[1]) * unit.y,
                                               (found->second.z - pose->centre[2]) * height));
        if (static_cast<double>(distances.size()) < minPoints) continue;
        double focalLength = 0;
        check(view.frame()->get_FocalLength(&focalLength));
        const double scale = usualDistance(distances) / focalLength;
        // A distance of 1000 and a focal length of 0.1 give a scale of 10000, so a pixel of
        // 0.00001 covers 0.1. Dividing by the unit leads back to map units.
        sizes.push_back({pixel.x * scale / unit.x, pixel.y * scale / unit.y});
        if (sizes.size() < 3) continue;
        // Three images are enough, and the rest aren't read. Sorting goes by width, so of 0.1, 0.5
        // and 0.12 the 0.12 is returned, with the height from that same image; one outlier can't
        // decide the result.
        std::ranges::sort(sizes);
        return {sizes[1].first, sizes[1].second};
    }
    fail(E_FAIL, "Fewer than three images have enough adjusted points.");
}

}  // namespace vexa
