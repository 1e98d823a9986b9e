// Applies an adjustment to the images of a catalog, and takes it back.
#include <vexa/camera.h>

#include "platform/core/containers.h"
#include "platform/core/pack.h"
#include "platform/core/progress.h"
#include "platform/core/trace.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/tables/objects.h"
#include "registration/adjustment/operations.h"
#include "registration/adjustment/point_status.h"
#include "registration/base/turn.h"
#include "registration/base/registration_tables.h"
#include "registration/base/solution_table.h"
#include "xform/through.h"

#include <algorithm>

namespace vexa {
namespace {

// A newly added field starts at 0, and a reset writes 0 again. An image gets 1 when the points
// don't settle its place but its own record does, and 2 once a row of the solution has been
// applied.
enum : int32_t { notAdjusted = 0, measured = 1, adjusted = 2 };  // values of the field "Alignment"

// The outline of an image's footprint in the image's own pixels, which stay the same when the image moves.
class Outline {
public:
    // Must run before the image is moved, because the pixels are found through the view as it is
    // now. An empty footprint leaves no pixels, and currentOutline then returns an empty shape.
    Outline(const CatalogImage& image) : shape_(image.footprint) {
        if (shape_.isEmpty()) return;
        constexpr size_t enough = 24;  // vertices that follow the relief and the lens
        // A rectangle with a perimeter of 2400 has too few vertices, so it is densified with a
        // step of 2400 / 24 = 100. Its corners alone couldn't show edges that bend after the move.
        if (shape_.points.size() < enough) shape_ = densified(shape_, lengthOf(shape_) / enough);
        // currentOutline writes only x and y, so heights kept here would belong to the old place.
        shape_.z.clear();
        for (const Coord& p : shape_.points) pixels_.push_back({p.x, p.y, noHeight});
        image.view().toPixels(pixels_);
    }
    // The footprint as the image lies now; empty when a part of it shows no ground.
    Shape currentOutline(const CatalogImage& image) {
        std::vector<WKSPointZ> places = pixels_;
        // Only the pixel positions are carried over; the heights are unset again, whatever
        // toPixels left in them.
        for (WKSPointZ& place : places) place.z = noHeight;
        image.view().toMap(places);
        for (size_t i = 0; i < places.size(); ++i) {
            // The sum isn't finite as soon as x or y is NaN or infinite, so one test covers both.
            if (!std::isfinite(places[i].x + places[i].y)) return {};
            shape_.points[i] = {places[i].x, places[i].y};
        }
        return shape_;
    }

private:
    Shape shape_;
    std::vector<WKSPointZ> pixels_;
};

// The adjusted model in a row of the solution, with its accuracy; null when there is none.
Ref<IGeodataXform> modelOf(const SolutionRow& row) {
    // Null is also the result when the unpacked object is no transform; place() reports both cases
    // as a missing model.
    if (row.data.empty()) return nullptr;
    const auto model = UnpackObject(Variant(row.data)).query<IGeodataXform>();
    const auto camera = model.query<IFrameXform5>();
    // The deviations below can be stored only in a frame camera; other models are returned as they
    // were unpacked.
    if (!camera) return model;
    check(camera->put_DistortionDirection(1));
    const auto all = [](const auto& values) {
        return std::ranges::none_of(values, [](double v) { return std::isnan(v); });
    };
    const auto& [x, y, z] = row.centreDeviations;
    // One call takes all three deviations of the centre, so a single NaN leaves them all unset.
    // The angles have a setter each and are therefore tested one by one.
    if (all(row.centreDeviations)) check(camera->PutPosterioriAccuracyXYZ(x, y, z));
    const auto& [omega, phi, kappa] = row.angleDeviations;
    if (!std::isnan(omega)) check(camera->put_PosterioriAccuracyofOmega(omega));
    if (!std::isnan(phi)) check(camera->put_PosterioriAccuracyofPhi(phi));
    if (!std::isnan(kappa)) check(camera->put_PosterioriAccuracyofKappa(kappa));
    // The last value has no say in whether the shutter rolls: with zeros before it, the correction
    // is switched off whatever it holds. If any value is NaN, the camera keeps the setting it was
    // unpacked with.
    if (all(row.rolling)) {
        const bool rolls =
            std::any_of(row.rolling.begin(), row.rolling.end() - 1, [](double rate) { return rate != 0; });
        if (rolls)
            check(camera->put_RollingShutterCorrection(Variant(std::vector(row.rolling.begin(), row.rolling.end()))));
        // Written in both cases, so that a setting packed with the camera can't contradict the
        // row.
        check(camera->put_RollingShutter(rolls ? VARIANT_TRUE : VARIANT_FALSE));
    }
    return model;
}

// Whether the recorded place of an image that couldn't be adjusted is exact enough by itself.
bool isMeasured(const CatalogImage& image) {
    const auto dataset = image.dataset();
    const SensorView view = dataset ? SensorView(dataset.get()) : SensorView();
    const auto pose = view.pose();
    // Without a pose there is nothing to judge, so the image counts as not adjusted.
    if (!pose) return false;
    const OrientationAngles angles = pose->angles();
    double x = 0, y = 0, z = 0;
    check(view.frame()->get_APrioriAccuracyX(&x));
    check(view.frame()->get_APrioriAccuracyY(&y));
    check(view.frame()->get_APrioriAccuracyZ(&z));
    // An angle of exactly 0 counts as not recorded, so angles of 0.1, 0 and 90 fail whatever the
    // accuracies are. The comparisons with 0 also turn down an accuracy that is NaN.
    return angles.omega != 0 && angles.phi != 0 && angles.kappa != 0 && x > 0 && y > 0 && z > 0;
}

// The part of a catalog row that reactivate reads and writes back; fields() ties each member to
// its column.
struct Shown {
    int32_t category = static_cast<int32_t>(ItemCategory::image);
    double coarsest = NAN, coarsestOfImage = NAN;
    void fields(auto& a) { a("Category", category), a("MaxPS", coarsest), a("HighPS", coarsestOfImage); }
};

// Turns the chosen rows of Category 5 back into ordinary images and restores the status of their
// tie points. No image is moved and no transform is touched.
void reactivate(const Job& job, const Application& application) {
    const Ref<IFeatureClass> catalog = catalogBehind(application.catalog);
    Records<Shown> images(catalog.get(), {"Category", "MaxPS", "HighPS"});
    Query query = queryOf(application.filter, images.table().schema());
    // The parentheses keep an OR in the filter together. Without them, "A = 1 OR B = 2" would also
    // select rows with A = 1 that have another category.
    query.where = query.where.empty() ? "Category = 5" : "( " + query.where + " ) AND Category = 5";
    std::optional<PointTable> points;
    if (application.tiePoints) points.emplace(application.tiePoints);

    RasterStatusHelper status(job.cancel);
    TableChanges changes;
    changes.add(images.table());
    if (points) changes.add(points->table());
    auto rows = images.search(query);
    status.FireStart(static_cast<int64_t>(rows.size()), "Reactiving images ...");
    std::set<int32_t> restoredPoints;
    for (Shown row; rows.nextRecord(row); status.FireSteps()) {
        row.category = static_cast<int32_t>(ItemCategory::image);
        // The negated test is also true for NaN. With HighPS at 0.5 a missing MaxPS becomes 5;
        // without a HighPS it stays as it is.
        if (!(row.coarsest > 0) && !std::isnan(row.coarsestOfImage)) row.coarsest = 10 * row.coarsestOfImage;
        images.update(rows.id(), row);
        // The same set is handed over for every image, so that the closing call with 0 instead of
        // an image's id covers the points of all of them.
        if (points) restorePointStatus(*points, in32Bits(rows.id()), restoredPoints);
    }
    if (points && !restoredPoints.empty()) restorePointStatus(*points, 0, restoredPoints);
    changes.commit();
}

// Moves the images of a catalog one by one, and notes in their rows what has become of each.
class ImageMover {
public:
    // The field "Alignment" must exist by now, since its index is looked up just once and later
    // used unchecked. The job, the application and the points are kept by reference and must
    // outlive the mover.
    ImageMover(const Job& job, const Application& application, const Table& catalog, std::optional<PointTable>& points)
        : job_(job),
          application_(application),
          catalog_(catalog),
          points_(points),
          alignment_(catalog.schema().find("Alignment")),
          resets_(application.mode == Application::reset),
          movesFootprints_(job.args().flag("AdjustFootprints")),
          movesPoints_(job.args().flag("AdjustTiepoints")) {
        // On a reset the map stays empty, so move() finds no row for any image and place() gets a
        // null solution.
        if (application.solution && !resets_) solutions_ = solutionsOf(application.solution);
    }

    void move(const CatalogImage& image) {
        const auto found = solutions_.find(image.id);
        const SolutionRow* const solution = found == solutions_.end() ? nullptr : &found->second;
        Change change{catalog_.newRow(), {}};
        change.row.id = image.id;
        // Such a row has a result too poor to use: the image stays put, and only its state and the
        // reason are noted.
        if (solution && solution->rms >= noPlaceRMS) {
            setAlignment(change, isMeasured(image) ? measured : notAdjusted);
            leaveOut(image, "The points don't settle its place.");
        } else if (solution || resets_ || (!application_.solution && application_.elevation)) {
            // Without a solution, images are placed on a reset or to apply an elevation alone. An
            // image that a given solution doesn't mention is passed over, with no change to its
            // row and no reason noted.
            place(image, solution, change);
        }
        // Only the fields listed in the change are written; the others in this new row are unset
        // and must not reach the catalog.
        if (!change.fields.empty()) catalog_.update(change.row, change.fields);
    }
    void leaveOut(const CatalogImage& image, const std::string& why) {
        // Created with the first reason, so that null can mean there are none.
        if (!leftOut_) leftOut_ = newPropertySet();
        setProperty(leftOut_.get(), numberText(image.id), why);
        if (traces(1)) writeTrace("Raster.ImageRegistration.ApplyAdjustment", image.name + ": " + why);
    }
    // The reasons why images stayed where they were, by their ids; null if all were moved.
    const Ref<IPropertySet>& leftOut() const { return leftOut_; }

private:
    struct Change {
        Row row;
        std::vector<int> fields;  // of the row, which are written
    };

    void setAlignment(Change& change, int32_t state) const {
        change.row.values[static_cast<size_t>(alignment_)] = int64_t{state};
        change.fields.push_back(alignment_);
    }
    // The order matters: the outline is taken from the old place, then the transform is applied,
    // and only then are the footprint and tie points derived from the new place.
    void place(const CatalogImage& image, const SolutionRow* solution, Change& change) {
        const auto dataset = image.dataset();
        if (!dataset) return leaveOut(image, "It has no raster.");
        Ref<IGeodataXform> model;
        try {
            if (solution) model = modelOf(*solution);
        } catch (const Failure& failure) {  // the other images have entries of their own
            return leaveOut(image, "The solution's entry for it is damaged: " + failure.text());
        }
        if (solution && !model) return leaveOut(image, "The solution has no model for it.");

        std::optional<Outline> outline;
        if (movesFootprints_) outline.emplace(image);
        // The model is null on a reset or with an elevation alone. Otherwise a camera takes its
        // image size from the raster it is about to be applied to.
        if (const auto camera = model.query<IFrameXform5>()) {
            const SensorView view(dataset.get());
            check(camera->put_ImageWidth(view.columns()));
            check(camera->put_ImageHeight(view.rows()));
        }
        // Has to come before applyAdjustmentXform, which saves the item as its last step; a
        // property set afterwards would miss that save.
        keepQuality(dataset.query<IRasterKeyProperties>(), solution);
        const double level = solution ? solution->level : NAN;
        try {
            if (applyAdjustmentXform(job_, dataset.get(), model.get(), application_.mode, application_.elevation,
                                     application_.zOffset, level) != S_OK) {
                // On a reset, S_FALSE just means there was nothing to take back, so it is no
                // reason to report. The row stays as it is either way.
                if (!resets_) leaveOut(image, "It has no transform that can be adjusted.");
                return;
            }
        } catch (const Failure& failure) {
            // The points may turn a photo so far up that it shows no ground. All others lie where they should.
            if (resets_ || failure.code() != E_FAIL || !model.query<IFrameXform5>()) throw;
            return leaveOut(image, failure.text());
        }
        // At most one of these two applies, as a reset has no solution. Applying an elevation
        // alone leaves the state unchanged.
        if (solution) setAlignment(change, adjusted);
        if (resets_) setAlignment(change, notAdjusted);
        if (outline) {
            change.row.shape = outline->currentOutline(image);
            // An empty outline isn't written, so the catalog keeps the former footprint.
            if (!change.row.shape.isEmpty()) change.fields.push_back(Table::shapePlace);
        }
        if (points_ && movesPoints_) updateTiePointLocations(*points_, image, resets_);
    }
    void keepQuality(const Ref<IRasterKeyProperties>& properties, const SolutionRow* solution) const {
        const Bstr quality("AdjustmentQuality");
        if (!properties) return;
        // The result isn't checked, so an image that never had the property doesn't stop the
        // reset.
        if (resets_) properties->RemoveProperty(quality);
        else if (solution && !std::isnan(solution->quality))
            check(properties->SetProperty(quality, Variant(solution->quality)));
    }

    const Job& job_;
    const Application& application_;
    Table catalog_;
    std::optional<PointTable>& points_;
    const int alignment_;  // the field
    const bool resets_, movesFootprints_, movesPoints_;
    std::map<int32_t, SolutionRow> solutions_;  // by the ids of the images
    Ref<IPropertySet> leftOut_;
};

Ref<IPropertySet> moveImages(const Job& job, const Application& application) {
    const bool resets = application.mode == Application::reset;
    const CatalogImages images(application.catalog, application.filter);
    if (images.table().schema().find("Alignment") < 0)
        addField(images.catalog().query<ITable>().get(),
                 {.name = "Alignment", .type = FieldType::integer, .defaultValue = int64_t{notAdjusted}});
    // Fetched after the field was added, so that the mover finds "Alignment" in the schema.
    const Table catalog = tableBehind(images.catalog().get());
    std::optional<PointTable> points;
    if (application.tiePoints) points.emplace(application.tiePoints);
    ImageMover mover(job, application, catalog, points);

    RasterStatusHelper status(job.cancel);
    status.FireStart(static_cast<int64_t>(images.size()),
                     resets ? "Reseting block adjustment ..." : "Applying block adjustment ...");
    TableChanges changes;
    changes.add(catalog);
    if (points) changes.add(points->table());
    for (const CatalogImage& image : images) {
        try {
            mover.move(image);
        } catch (const Failure& failure) {
            // While images are reset, a missing or damaged file mustn't keep the others from it.
            if (!resets || failure.code() == E_CANCELLED) throw;
            mover.leaveOut(image, failure.text());
        }
        status.FireSteps();
    }
    // The status of the points is settled after all images are done, but before the commit that
    // covers both tables.
    if (points && resets) resetPointStatus(application.tiePoints, job.cancel);
    else if (points && application.solution && application.solutionPoints)
        adjustPointStatus(application.solutionPoints, application.tiePoints, job.cancel);
    changes.commit();
    return mover.leftOut();
}

}  // namespace

Ref<IPropertySet> applyAdjustment(const Job& job, const Application& application) {
    const Ref<IFeatureClass> catalog = catalogBehind(application.catalog);
    if (!catalog) fail(E_INVALIDARG, "This is no catalog of images.");
    // Held until the function returns, so it spans the whole run including the commit.
    const auto turn = turnFor(tableBehind(catalog.get()));
    return cancellable([&]() -> Ref<IPropertySet> {
        if (application.mode != Application::reactivate) return moveImages(job, application);
        reactivate(job, application);
        return nullptr;
    });
}

}  // namespace vexa
