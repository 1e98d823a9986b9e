/*
 * Collects the figures of an adjustment report in one pass over a catalog and the tables of its
 * solution. The images come first and fix the report's map, its units and the index of an image by
 * its id. The rows of the solution then mark which images were adjusted, and the point tables give
 * places, residuals and overlaps, all converted into that map and into pixels. The stages share
 * their results through the members of one object, so each relies on those before it. Points are
 * kept as indices into lists, by a map from their ids.
 */
#include "registration/report/gather.h"

#include "platform/com/text.h"
#include "platform/core/json.h"
#include "platform/core/progress.h"
#include "platform/core/trace.h"
#include "platform/geometry/projection.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_store/raster_source.h"
#include "registration/base/apply_adjustment.h"
#include "registration/base/catalog_images.h"
#include "registration/base/ground_units.h"
#include "registration/base/point_table.h"
#include "registration/base/solution_table.h"
#include "sensor/camera/camera_database.h"
#include "xform/through.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <functional>
#include <unordered_map>

namespace vexa {
namespace {

// ---- images

struct Solved {
    int32_t image = 0;
    double rms = NAN, quality = NAN, obliqueness = NAN;
    // Three positions, then three angles. readSolution converts only the first three into the
    // report's units, so this order has to match the names below.
    std::array<double, 6> deviations{NAN, NAN, NAN, NAN, NAN, NAN};
    void fields(auto& a) {
        a("ImageID", image);
        a("RMS", rms);
        a("QUALITY", quality);
        a("ObliquenessAngle", obliqueness);
        const char* names[]{"StdPerspectiveX", "StdPerspectiveY", "StdPerspectiveZ", "StdOmega", "StdPhi", "StdKappa"};
        for (size_t i = 0; i < deviations.size(); ++i) a(names[i], deviations[i]);
    }
};

// ---- points

// The row of a point on the ground in the solution.
struct Ground {
    int32_t image = 0, point = 0, type = tiePoint, status = 1;
    WKSPointZ place{NAN, NAN, NAN};
    void fields(auto& a) {
        a("ImageID", image);
        a("PointID", point);
        a("Type", type);
        a("Status", status);
        a("Shape", place);
    }
};
struct Surveyed {
    int32_t point = 0, type = 0;
    WKSPointZ place{NAN, NAN, NAN};
    double accuracy = NAN, heightAccuracy = NAN;
    std::string tag;
    void fields(auto& a) {
        a("PointID", point);
        a("Type", type);
        a("Shape", place);
        a("V1", accuracy);
        a("V2", heightAccuracy);
        a("Tag", tag);
    }
};
// The length of a pixel in the image's own map. Adjustments use the units of that map, whatever these are on the
// ground.
double metresPerPixel(const SensorView& view) {
    std::array<WKSPointZ, 2> at{{{0, 0, noHeight}, {1, 0, noHeight}}};
    view.toMap(at);
    const Coord a{at[0].x, at[0].y}, b{at[1].x, at[1].y};
    // Degrees are no lengths, so a geographic map needs a distance over the ground. Elsewhere the
    // step between the two pixels is scaled to metres: 0.5 units of 0.3048 m give 0.1524.
    return view.map().isGeographic() ? metresBetween(view.map(), a, b)
                                     : std::hypot(b.x - a.x, b.y - a.y) * view.map().unitFactor();
}

constexpr int32_t measurement = 4;  // the type of measurements of control and check points in tables without image ids

// Serves for a single run, as run moves the gathered data out of it.
class Gathering {
public:
    explicit Gathering(const ReportSources& sources) : sources_(sources) {}

    // The order matters. readImages sets the map, the height unit and the places of images that
    // the rest look up. readSolution marks the adjusted images, without which readObservations
    // would drop their rays. readPoints registers control and check points before
    // readObservations, which takes an id it doesn't know for a tie point. readSurvey only adds to
    // points that are registered already.
    AdjustmentReportData run() {
        data_.project = sources_.project;
        readImages();
        readSolution();
        readPoints();
        readObservations();
        if (sources_.controlPoints) readSurvey();
        for (ReportedPoints* kind : {&data_.control, &data_.checks}) {
            std::vector<Vector3> differences;
            for (const ReportedPoint& point : kind->points)
                if (point.isCompared()) differences.push_back(point.difference());
            // This has to wait for the end: readPoints gives the adjusted places, and readSurvey
            // the surveyed ones.
            kind->differences = spreadOf(differences);
        }
        return std::move(data_);
    }

private:
    void readImages() {
        const CatalogImages catalog(sources_.catalog);
        for (const char* field : {"Raster", "LowPS", "Category"})
            if (catalog.table().schema().find(field) < 0)
                fail(E_INVALIDARG, std::string("The catalog has no field ") + field + ".");
        Box2 extent;
        for (const CatalogImage& image : catalog) extent.add(extentOf(image.footprint));
        constexpr double wide = 1e6;  // metres; over such a distance no map is true to scale
        // The diagonal of all footprints decides. A wide catalog keeps its own reference, and a
        // smaller one gets a measuring map around its centre, so that lengths in the report can be
        // taken from coordinates.
        const bool isWide =
            metresBetween(catalog.reference(), {extent.xMin, extent.yMin}, {extent.xMax, extent.yMax}) > wide;
        data_.map = isWide ? catalog.reference() : measuringMap({catalog.reference()}, extent.centre());
        const Projection toReport(catalog.reference(), data_.map);
        status_.FireStart(static_cast<int64_t>(catalog.size()));
        std::vector<double> sizes;
        std::vector<Vector3> moves;
        // Photos that found no place were set aside for that, and still belong to the block. Photos that users have set
        // aside don't.
        const auto errors = sources_.solution ? errorsOfImages(sources_.solution) : std::map<int32_t, double>();
        // Without a table of the solution the errors are empty and no image counts as lost;
        // readSolution raises the error for the missing table later.
        const auto isLost = [&](int32_t id) {
            const auto found = errors.find(id);
            return found != errors.end() && found->second >= noPlaceRMS;
        };
        for (const CatalogImage& image : catalog) {
            status_.FireSteps();
            // Photos that the adjustment couldn't place still have their earlier footprint and pixel size, which would
            // distort the means of the report.
            const bool hasPlace = numberOf(image.value("Category")) == static_cast<double>(ItemCategory::image);
            if (!hasPlace && !isLost(image.id)) continue;
            if (const Value size = image.value("LowPS"); hasPlace && !isNull(size)) sizes.push_back(numberOf(size));
            // The index is taken before the image is appended, so it is that of the new entry.
            // Skipped images get no index, and later stages ignore their rows because the lookup
            // fails.
            places_[image.id] = data_.images.size();
            ReportedImage& reportedImage = data_.images.emplace_back();
            reportedImage.id = image.id;
            reportedImage.name = image.name;
            if (hasPlace) reportedImage.footprint = projected(image.footprint, toReport);
            try {
                readCamera(image, reportedImage);
            } catch (const Failure& failure) {
                // An image that can't be read stays in the report with whatever was filled in
                // before the failure. Only a cancellation ends the run, so it must pass through
                // here.
                if (failure.code() == E_CANCELLED) throw;
                if (traces(1)) writeTrace("Raster.AdjustmentReport", image.name + ": " + failure.text());
            }
            // A move needs both positions. Lost images and those without an earlier orientation
            // may lack one, and would spoil the spread.
            if (isPlace(reportedImage.oldPosition) && isPlace(reportedImage.newPosition))
                moves.push_back(reportedImage.newPosition - reportedImage.oldPosition);
        }
        // Pixel sizes are means of both axes.
        const Coord unit = isWide ? Coord{1, 1} : groundUnits(catalog.reference(), extent.centre());
        // Turns the mean pixel size from catalog units into lengths on the ground. Take a ground
        // pixel of 0.2 where a catalog unit is 0.5 long in x and 1 in y: it measures 0.4 by 0.2
        // units, so its stored mean is 0.3, and 0.3 * 2 / (2 + 1) gives 0.2 again. Wide catalogs
        // use the factor 1 and keep their own units.
        data_.resolution = ErrorSpread::of(std::move(sizes)).mean * 2 / (1 / unit.x + 1 / unit.y);
        data_.moves = spreadOf(moves);
    }

    void readCamera(const CatalogImage& image, ReportedImage& reportedImage) {
        const auto dataset = image.dataset();
        if (!dataset) return;
        const SensorView currentView(dataset.get(), data_.map);
        if (!currentView.model()) {  // residuals of images that lie in a map are lengths there
            const SpatialReference map = tableBehind(sources_.solutionPoints).schema().reference;
            // The size of a pixel is brought to the unit of the residuals, so that dividing by it
            // later yields pixels. With a projected table in feet, a pixel of 0.3048 m becomes 1.
            // A size that isn't positive leaves the default in place.
            const double pixel = metresPerPixel(SensorView(dataset.get()));
            if (pixel > 0) reportedImage.pixel = map.isProjected() ? pixel / map.unitFactor() : pixel;
        }
        // Heights may have another unit than the report's map. Heights in feet are multiplied by
        // 0.3048 when the report counts in metres.
        const auto rise = [&](const SensorView& view) { return view.heightUnit() / data_.metresPerLength(); };
        const auto centreOf = [&](const SensorView& view, const SensorView::Pose& pose) {
            return Vector3{pose.centre[0], pose.centre[1], pose.centre[2] * rise(view)};
        };
        // The first image with a sensor model settles the height unit for the point tables too;
        // toReportMapFrom reads it later and falls back to 1.
        if (currentView.model() && !rise_) rise_ = rise(currentView);
        const auto pose = currentView.pose();
        if (!pose) return;
        // Runs once, for the first image with a pose: it marks the block as one of frame cameras
        // and notes the unit in which readSolution will find the deviations of positions.
        if (!std::exchange(data_.isFrame, true)) cameraUnit_ = SensorView(currentView.frame().get()).heightUnit();
        if (const std::string path = imagePathOf(dataset.get()); !path.empty()) {
            const auto told = RasterSource::open(path)->metadata();
            const auto text = [&](const char* name) {
                const auto found = told.find(name);
                return found == told.end() ? std::string() : found->second;
            };
            const std::string make = text("EXIF_Make"), model = text("EXIF_Model");
            std::string name = cameraName(make, model);
            if (name.empty()) name = make + model;  // only one of the two is known
            if (!name.empty() && !std::ranges::count(data_.cameraNames, name)) data_.cameraNames.push_back(name);
        }
        const auto first = xformBeforeAdjustment(dataset.get());
        // Without an orientation from before the adjustment, the present one counts as the old
        // position and the new one stays unset. readSolution relies on that when it counts the
        // placed images of a frame block.
        if (!first) {
            reportedImage.oldPosition = centreOf(currentView, *pose);
            return;
        }
        // Both views use the report's map, so the two positions can be subtracted.
        const SensorView firstView(first.get(), data_.map);
        if (const auto earlier = firstView.pose()) reportedImage.oldPosition = centreOf(firstView, *earlier);
        reportedImage.newPosition = centreOf(currentView, *pose);
        Bstr id;
        check(currentView.frame()->get_CameraID(id.out()));
        const std::string name = id.str();
        auto camera =
            std::ranges::find_if(data_.cameras, [&](const ReportedCamera& c) { return equalNoCase(c.name, name); });
        // The first image of a camera supplies its models; later ones only raise the count. insert
        // may move the vector's elements, so the iterator it returns has to replace the old one.
        if (camera == data_.cameras.end())
            camera = data_.cameras.insert(
                camera, {.name = name, .oldModel = firstView.frame(), .newModel = currentView.frame()});
        ++camera->images;
    }

    void readSolution() {
        if (!sources_.solution) fail(E_INVALIDARG, "There is no table of the solution.");
        Records<Solved> table(sources_.solution, {"Data", "RMS", "ImageID", "QUALITY"});
        std::vector<Solved> rows;
        std::unordered_map<int32_t, size_t> last;  // the last row of each image counts
        Solved row;
        // Rows come in the order of their ids, so a later row of an image overwrites the earlier
        // one but keeps its position. Rows for images 7, 9, 7 leave two entries: 7 with the values
        // of the third row, then 9.
        for (auto all = table.search({.orderBy = table.table().schema().idName}); all.nextRecord(row);) {
            const auto [found, isNew] = last.emplace(row.image, rows.size());
            if (isNew) rows.push_back(row);
            else rows[found->second] = row;
        }
        for (auto& range : data_.deviations) range = {NAN, NAN};
        // Turns deviations from the cameras' unit into that of the report, and so needs the
        // cameraUnit_ that readImages has found.
        const double length = cameraUnit_ / data_.metresPerLength();
        size_t oblique = 0;
        for (const Solved& solvedImage : rows) {
            // Leaves out images that the catalog doesn't list or that found no place. In a frame
            // block a quality of zero or NaN rules an image out as well; the negated comparison is
            // what catches NaN.
            const auto place = places_.find(solvedImage.image);
            if (place == places_.end() || solvedImage.rms >= noPlaceRMS ||
                (data_.isFrame && !(std::fabs(solvedImage.quality) > 0)))
                continue;
            ReportedImage& image = data_.images[place->second];
            image.isAdjusted = true;
            image.rms = solvedImage.rms / image.pixel;
            data_.adjustedImages.push_back(place->second);
            // Adds 1 for an angle above 30 degrees. An unknown angle is NaN, compares as false and
            // adds nothing.
            oblique += solvedImage.obliqueness > 30;
            for (size_t i = 0; i < solvedImage.deviations.size(); ++i)
                if (const double d = solvedImage.deviations[i] * (i < 3 ? length : 1); d >= 0) {
                    // The range starts as NaN, which fmin and fmax ignore, so the first valid
                    // deviation sets both ends. Negative and NaN deviations don't get here, and a
                    // range without values stays NaN.
                    auto& [least, most] = data_.deviations[i];
                    least = std::fmin(least, d);
                    most = std::fmax(most, d);
                }
        }
        const size_t count = data_.adjustedImages.size();
        if (count == 0) fail(E_INVALIDARG, "The solution holds no image of this catalog.");
        // More than three tenths of the adjusted images must be oblique: 4 of 10 are enough, 3
        // aren't.
        data_.isOblique = static_cast<double>(oblique) > 0.3 * static_cast<double>(count);
        const auto placed =
            std::ranges::count_if(data_.images, [](const auto& image) { return isPlace(image.newPosition); });
        // In a frame block an image also needs a new position, so the smaller of the two counts is
        // reported. Other blocks have no poses to count.
        data_.adjustedCount =
            static_cast<int32_t>(data_.isFrame ? std::min(count, static_cast<size_t>(placed)) : count);
    }

    // The conversion from a table's reference into the report's map.
    std::function<Vector3(const WKSPointZ&)> toReportMapFrom(const Table& table) const {
        // When either reference is unknown, the map is projected onto itself, and only the heights
        // are scaled.
        const SpatialReference &own = table.schema().reference, &map = data_.map;
        const Projection toMap(own.isKnown() && map.isKnown() ? own : map, map);
        // The function holds copies of the projection and the height factor, so it doesn't depend
        // on the table. It must be made after readImages, which sets both. The point comes by
        // value because apply overwrites it.
        return [rise = rise_.value_or(1), toMap](WKSPointZ p) {
            toMap.apply(&p.x, &p.y, &p.z, 1);
            return Vector3{p.x, p.y, p.z * rise};
        };
    }

    void readPoints() {
        if (!sources_.solutionPoints) fail(E_INVALIDARG, "There is no table of the solution's points.");
        Records<Ground> table(sources_.solutionPoints,
                              {"ImageID", "PointID", "Residual", "Type", "Status", "XResidual", "YResidual"});
        const auto toMap = toReportMapFrom(table.table());
        Ground row;
        for (auto rows = table.search({.where = "Type = 2 OR Type = 3"}); rows.nextRecord(row);) {
            if (row.point < 0 || std::isnan(row.place.x)) continue;
            const bool isControl = row.type == controlPoint;
            auto& list = (isControl ? data_.control : data_.checks).points;
            // The first row of a point settles its kind and its index, which is the list's size
            // before the append. If a later row has the other type, nothing is appended, and its
            // place still goes to the entry from the first row.
            const auto [found, isNew] =
                points_.try_emplace(row.point, Known{isControl ? Known::control : Known::check, list.size()});
            if (isNew) list.push_back({.id = row.point});
            // Points that were found nowhere have the status 0, and stand in the middle of the block.
            if (row.image == 0 && row.status != 0) pointOf(found->second).adjustedPlace = toMap(row.place);
        }
    }

    // What an image sees of a tie point, as indices.
    struct Ray {
        // Indices of 32 bits keep a ray small and let countPairs pack a point and an image into
        // one 64-bit key.
        uint32_t point, image;
        double residual;
    };
    struct Errors {
        double squares = 0, count = 0;
        // Gives NaN for a count of zero. readObservations fails before it could ask for that.
        double mean() const { return squares / count; }
    };

    void readObservations() {
        Errors ofTies, ofControl;
        const std::vector<Ray> rays = readRays(ofControl);
        for (const Ray& ray : rays) {
            add(ray.residual, ofTies);
            ++data_.images[ray.image].observations;
        }
        data_.tieObservations = static_cast<int64_t>(rays.size());
        if (ofTies.count + ofControl.count == 0)
            fail(E_INVALIDARG, "The solution tells of no point that an image sees.");
        countPairs(rays);
        // A residual covers two coordinates of an image, hence the half. Residuals of 0.6 and 0.8
        // pixels have the mean square 0.5, which gives an RMS of 0.5 per coordinate. Control
        // points stand in only when there are no rays of tie points.
        data_.overallRMS = std::sqrt(0.5 * (rays.empty() ? ofControl : ofTies).mean());
        // Points that no image sees aren't unknowns of the adjustment.
        const auto seenPoints = static_cast<double>(tiePoints_) - static_cast<double>(data_.folds[0]),
                   unknowns = 3 * (seenPoints + 2 * static_cast<double>(data_.adjustedImages.size())),
                   spare = 2 * ofTies.count - unknowns;
        // Each ray gives two equations, each seen point has three unknowns and each image six. 400
        // rays, 100 points and 10 images leave 800 - 360 = 440 spare; squares of 110 then give
        // 0.5. Without spare equations the value is unknown. countPairs must have run, as folds[0]
        // holds the points that no image sees.
        data_.sigmaNaught = rays.empty() ? 0 : spare > 0 ? std::sqrt(ofTies.squares / spare) : NAN;
    }
    void add(double residual, Errors& errors) {
        errors.squares += residual * residual;
        ++errors.count;
        // Ten bins of 0.2 pixels and a last one for 2 and above: 0.5 goes to bin 2. A negative or
        // NaN residual has no bin, and readRays lets none through.
        ++data_.histogram[residual > 2 ? 10 : static_cast<size_t>(residual / 0.2)];
    }

    // Reads all rows once, in whatever order they come, as there may be millions. Returns the rays of tie points that
    // have a place in the solution. Control and check points get their observations here.
    std::vector<Ray> readRays(Errors& ofControl) {
        std::vector<Ray> rays;
        std::vector<char> hasPlace;  // for each tie point
        int64_t rows = 0;
        int32_t lastID = -1;
        const Known* point = nullptr;
        const Query all{.fields = "ImageID, PointID, Type, Status, Residual, XResidual, YResidual"};
        tableBehind(sources_.solutionPoints).eachNumbers(all, [&](std::span<const double> row) {
            if (++rows % 65536 == 0) status_.FireSteps(0);
            const auto id = static_cast<int32_t>(row[1]);
            const double type = row[2];
            // A ray is a valid sighting in an image; a ground row tells that the point has a
            // place. A row of the type measurement with an image id can be both. The negated
            // comparison also takes an image id of NaN for a ground row.
            const bool isRay = row[0] > 0 && row[3] == 1 && (type == int32_t{tiePoint} || type == measurement),
                       isGround = type == 0 || type == measurement || !(row[0] > 0);
            if (id < 0 || !(isRay || isGround)) return;  // -1 is the centre of gravity
            // Consecutive rows of one point share a lookup. Negative ids have been turned away, so
            // the first row never matches the initial -1. The pointer stays valid while points_
            // grows, because an unordered_map doesn't move its elements.
            if (id != lastID) {
                const auto [found, isNew] = points_.try_emplace(lastID = id, Known{Known::tie, hasPlace.size()});
                if (isNew) hasPlace.push_back(false);
                point = &found->second;
            }
            if (isGround && point->kind == Known::tie) hasPlace[point->place] = true;
            // Rows without a residual, NaN among them, have already counted as ground rows above,
            // but give no ray.
            if (!isRay || !(row[4] >= 0)) return;
            const auto image = places_.find(static_cast<int32_t>(row[0]));
            if (image == places_.end() || !data_.images[image->second].isAdjusted) return;
            const double pixel = data_.images[image->second].pixel, residual = row[4] / pixel;
            if (point->kind == Known::tie) {
                rays.push_back({static_cast<uint32_t>(point->place), static_cast<uint32_t>(image->second), residual});
                return;
            }
            pointOf(*point).observations.push_back({image->second, row[5] / pixel, row[6] / pixel});
            // Residuals of check points are kept with the point but stay out of the errors and the
            // histogram, as these describe what the adjustment used.
            if (point->kind == Known::control) add(residual, ofControl);
        });
        tiePoints_ = static_cast<size_t>(std::ranges::count(hasPlace, true));
        // A point's ground row may come after its rays, so only now is it known which rays belong
        // to a point with a place.
        std::erase_if(rays, [&](const Ray& ray) { return !hasPlace[ray.point]; });
        return rays;
    }

    void countPairs(const std::vector<Ray>& rays) {
        std::vector<uint64_t> sightings;  // pairs of a point and an image
        for (const Ray& ray : rays) sightings.push_back(uint64_t{ray.point} << 32 | ray.image);
        std::ranges::sort(sightings);
        // Sorting groups the sightings by point and orders the images within it. A point measured
        // twice in one image counts once from here on.
        sightings.erase(std::ranges::unique(sightings).begin(), sightings.end());
        std::unordered_map<uint64_t, int32_t> sharedCounts;
        // folds[n] is the number of tie points seen by n images. All start in folds[0], and each
        // point with sightings moves to its own entry below.
        data_.folds = {static_cast<int64_t>(tiePoints_)};
        const auto imageOf = [](uint64_t one) { return one & 0xFFFFFFFF; };
        for (size_t first = 0, end = 0; first < sightings.size(); first = end) {
            while (end < sightings.size() && sightings[end] >> 32 == sightings[first] >> 32) ++end;
            // A point in images 5, 7 and 9 raises the pairs 5-7, 5-9 and 7-9 and then folds[3].
            // The images are sorted, so the smaller index comes first and a pair has just one key.
            for (size_t i = first; i < end; ++i)
                for (size_t k = i + 1; k < end; ++k)
                    ++sharedCounts[imageOf(sightings[i]) << 32 | imageOf(sightings[k])];
            if (data_.folds.size() <= end - first) data_.folds.resize(end - first + 1);
            ++data_.folds[end - first];
            --data_.folds[0];
        }
        // Only points that at least two images see count as points of the solution.
        for (size_t rays = 2; rays < data_.folds.size(); ++rays) data_.solutionPoints += data_.folds[rays];
        for (const auto& [pair, points] : sharedCounts) data_.pairs.push_back({pair >> 32, imageOf(pair), points});
        std::ranges::sort(data_.pairs, {},
                          [](const auto& pair) { return std::pair(pair.firstImage, pair.secondImage); });
    }

    void readSurvey() {
        Records<Surveyed> table(sources_.controlPoints, {"PointID", "Type"});
        const auto toMap = toReportMapFrom(table.table());
        Surveyed row;
        // Gives null for ids that the solution doesn't know or has as tie points, so that surveyed
        // points outside the adjustment are passed over.
        const auto surveyed = [&](int32_t id) {
            const auto known = points_.find(id);
            return known == points_.end() || known->second.kind == Known::tie ? nullptr : &pointOf(known->second);
        };
        // Measurements of control points in images have the type of tie points, or one of their own in tables without
        // image ids.
        const std::string own = "Type = " + numberText(measurement),
                          measured = table.has("ImageID") ? "(ImageID > 0 OR " + own + ")" : own;
        table.table().eachNumbers({.fields = "PointID", .where = measured}, [&](std::span<const double> row) {
            if (ReportedPoint* const point = surveyed(static_cast<int32_t>(row[0]))) ++point->measurements;
        });
        for (auto rows = table.search({.where = "Type IN (2, 3) AND NOT " + measured}); rows.nextRecord(row);) {
            ReportedPoint* const found = surveyed(row.point);
            if (!found) continue;
            ReportedPoint& point = *found;
            const bool hasHeight = isHeight(row.place.z);
            // A zero stands in for the missing height during the projection; noHeight replaces it
            // afterwards.
            if (!hasHeight) row.place.z = 0;  // the place in plan still counts
            if (!std::isnan(row.place.x) && !(row.accuracy == ReportedPoint::unusedAccuracy &&
                                              row.heightAccuracy == ReportedPoint::unusedAccuracy)) {
                point.surveyedPlace = toMap(row.place);
                if (!hasHeight) point.surveyedPlace[2] = noHeight;
            }
            // Only positive accuracies are lengths to convert. Zero, negative and NaN values pass
            // unchanged, so they keep their meaning.
            const auto length = [&](double metres) { return metres > 0 ? metres / data_.metresPerLength() : metres; };
            point.accuracy = length(row.accuracy);
            point.heightAccuracy = hasHeight ? length(row.heightAccuracy) : ReportedPoint::unusedAccuracy;
            point.label = labelIn(row.tag);
        }
    }

    struct Known {
        enum Kind : uint32_t { tie, control, check } kind;
        size_t place;  // index in its list
    };
    // For control and check points only: the index of a tie point counts in the hasPlace of
    // readRays, not in these lists. The reference lasts until the list grows, which is why points_
    // stores indices.
    ReportedPoint& pointOf(const Known& known) {
        return (known.kind == Known::control ? data_.control : data_.checks).points[known.place];
    }

    const ReportSources& sources_;
    AdjustmentReportData data_;
    RasterStatusHelper status_;
    std::unordered_map<int32_t, size_t> places_;  // indices of images, by id
    std::unordered_map<int32_t, Known> points_;   // by id
    // Tie points with a place on the ground, counted by readRays before countPairs needs them.
    size_t tiePoints_ = 0;
    double cameraUnit_ = 1;       // the unit of the cameras' own map, in metres; their deviations have it, too
    std::optional<double> rise_;  // the unit of heights in tables, in units of the report's map
};

}  // namespace

AdjustmentReportData gatherReport(const ReportSources& sources) { return Gathering(sources).run(); }

}  // namespace vexa
