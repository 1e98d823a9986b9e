// An adjustment on its way into the images of a catalog, and out of them again.
#include <vexa/camera.h>
#include <vexa/mosaic.h>

#include "platform/core/containers.h"
#include "platform/core/pack.h"
#include "platform/core/progress.h"
#include "platform/core/trace.h"
#include "platform/geometry/shape_algebra.h"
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

enum : int32_t { notAdjusted = 0, measured = 1, adjusted = 2 };  // what "Alignment" says of an image

// The outline of an image's footprint as its own pixels, where it stays while the image moves.
class Outline {
public:
    Outline(const CatalogImage& image) : shape_(image.footprint) {
        if (shape_.isEmpty()) return;
        constexpr size_t enough = 24;  // for the ground's and the lens' bends
        if (shape_.points.size() < enough) shape_ = densified(shape_, lengthOf(shape_) / enough);
        shape_.z.clear();
        for (const Coord& p : shape_.points) pixels_.push_back({p.x, p.y, noHeight});
        image.view().toPixels(pixels_);
    }
    // Empty where a part of it shows no ground.
    Shape now(const CatalogImage& image) {
        std::vector<WKSPointZ> places = pixels_;
        for (WKSPointZ& place : places) place.z = noHeight;
        image.view().toMap(places);
        for (size_t i = 0; i < places.size(); ++i) {
            if (!std::isfinite(places[i].x + places[i].y)) return {};
            shape_.points[i] = {places[i].x, places[i].y};
        }
        return shape_;
    }

private:
    Shape shape_;
    std::vector<WKSPointZ> pixels_;
};

// The model as the solution has it, with how exact it is; null where there is none.
Ref<IGeodataXform> modelOf(const SolutionRow& row) {
    if (row.data.empty()) return nullptr;
    const auto model = UnpackObject(Variant(row.data)).query<IGeodataXform>();
    const auto camera = model.query<IFrameXform5>();
    if (!camera) return model;
    check(camera->put_DistortionDirection(1));
    const auto all = [](const auto& values) {
        return std::ranges::none_of(values, [](double v) { return std::isnan(v); });
    };
    const auto& [x, y, z] = row.centreDeviations;
    if (all(row.centreDeviations)) check(camera->PutPosterioriAccuracyXYZ(x, y, z));
    const auto& [omega, phi, kappa] = row.angleDeviations;
    if (!std::isnan(omega)) check(camera->put_PosterioriAccuracyofOmega(omega));
    if (!std::isnan(phi)) check(camera->put_PosterioriAccuracyofPhi(phi));
    if (!std::isnan(kappa)) check(camera->put_PosterioriAccuracyofKappa(kappa));
    if (all(row.rolling)) {
        const bool rolls =
            std::any_of(row.rolling.begin(), row.rolling.end() - 1, [](double rate) { return rate != 0; });
        if (rolls)
            check(camera->put_RollingShutterCorrection(Variant(std::vector(row.rolling.begin(), row.rolling.end()))));
        check(camera->put_RollingShutter(rolls ? VARIANT_TRUE : VARIANT_FALSE));
    }
    return model;
}

// Whether an image that couldn't be adjusted knows its place well enough without that.
bool isMeasured(const CatalogImage& image) {
    const auto dataset = image.dataset();
    const SensorView view = dataset ? SensorView(dataset.get()) : SensorView();
    const auto pose = view.pose();
    if (!pose) return false;
    const OrientationAngles angles = pose->angles();
    double x = 0, y = 0, z = 0;
    check(view.frame()->get_APrioriAccuracyX(&x));
    check(view.frame()->get_APrioriAccuracyY(&y));
    check(view.frame()->get_APrioriAccuracyZ(&z));
    return angles.omega != 0 && angles.phi != 0 && angles.kappa != 0 && x > 0 && y > 0 && z > 0;
}

struct Shown {
    int32_t category = static_cast<int32_t>(ItemCategory::image);
    double coarsest = NAN, coarsestOfImage = NAN;
    void fields(auto& a) { a("Category", category), a("MaxPS", coarsest), a("HighPS", coarsestOfImage); }
};

void reactivate(const Job& job, const Application& application) {
    const Ref<IFeatureClass> catalog = catalogBehind(application.catalog);
    Records<Shown> images(catalog.get(), {"Category", "MaxPS", "HighPS"});
    Query query = queryOf(application.filter, images.table().schema());
    query.where = query.where.empty() ? "Category = 5" : "( " + query.where + " ) AND Category = 5";
    std::optional<PointTable> points;
    if (application.tiePoints) points.emplace(application.tiePoints);

    RasterStatusHelper status(job.cancel);
    TableChanges all;
    all.add(images.table());
    if (points) all.add(points->table());
    auto rows = images.search(query);
    status.FireStart(static_cast<int64_t>(rows.size()), "Reactiving images ...");
    std::set<int32_t> restored;
    for (Shown row; rows.next(row); status.FireSteps()) {
        row.category = static_cast<int32_t>(ItemCategory::image);
        if (!(row.coarsest > 0) && !std::isnan(row.coarsestOfImage)) row.coarsest = 10 * row.coarsestOfImage;
        images.update(rows.id(), row);
        if (points) restorePointStatus(*points, in32Bits(rows.id()), restored);
    }
    if (points && !restored.empty()) restorePointStatus(*points, 0, restored);
    all.commit();
}

Ref<IPropertySet> moveImages(const Job& job, const Application& application) {
    const bool resets = application.mode == Application::reset;
    const bool movesFootprints = job.args().flag("AdjustFootprints"), movesPoints = job.args().flag("AdjustTiepoints");
    std::map<int32_t, SolutionRow> solutions;
    if (application.solution && !resets) solutions = solutionsOf(application.solution);

    const CatalogImages images(application.catalog, application.filter);
    if (images.table().schema().find("Alignment") < 0)
        addField(images.catalog().query<ITable>().get(),
                 {.name = "Alignment", .type = FieldType::integer, .defaultValue = int64_t{notAdjusted}});
    Table catalog = tableBehind(images.catalog().get());
    const int alignment = catalog.schema().find("Alignment");
    std::optional<PointTable> points;
    if (application.tiePoints) points.emplace(application.tiePoints);

    RasterStatusHelper status(job.cancel);
    status.FireStart(static_cast<int64_t>(images.size()),
                     resets ? "Reseting block adjustment ..." : "Applying block adjustment ...");
    TableChanges all;
    all.add(catalog);
    if (points) all.add(points->table());
    Ref<IPropertySet> leftOut;
    const auto leaveOut = [&](const CatalogImage& image, const std::string& why) {
        if (!leftOut) leftOut = newPropertySet();
        setProperty(leftOut.get(), numberText(image.id), why);
        if (traces(1)) writeTrace("Raster.ImageRegistration.ApplyAdjustment", image.name + ": " + why);
    };
    const auto move = [&](const CatalogImage& image) {
        const auto found = solutions.find(image.id);
        const bool isSolved = found != solutions.end();
        Row row = catalog.newRow();
        row.id = image.id;
        std::vector<int> written;
        const auto tell = [&](int32_t state) {
            row.values[static_cast<size_t>(alignment)] = int64_t{state};
            written.push_back(alignment);
        };
        if (isSolved && found->second.rms >= noPlaceRMS) {
            tell(isMeasured(image) ? measured : notAdjusted);
            leaveOut(image, "The points don't settle its place.");
        } else if (isSolved || resets || (!application.solution && application.elevation)) {
            const auto dataset = image.dataset();
            const Ref<IGeodataXform> model = isSolved ? modelOf(found->second) : nullptr;
            if (!dataset) {
                leaveOut(image, "It has no raster.");
            } else if (isSolved && !model) {
                leaveOut(image, "The solution has no model for it.");
            } else {
                std::optional<Outline> outline;
                if (movesFootprints) outline.emplace(image);
                if (const auto camera = model.query<IFrameXform5>()) {
                    const SensorView view(dataset.get());
                    check(camera->put_ImageWidth(view.columns()));
                    check(camera->put_ImageHeight(view.rows()));
                }
                if (const auto properties = dataset.query<IRasterKeyProperties>()) {
                    constexpr auto quality = "AdjustmentQuality";
                    if (resets) properties->RemoveProperty(Bstr(quality));
                    else if (isSolved && !std::isnan(found->second.quality))
                        check(properties->SetProperty(Bstr(quality), Variant(found->second.quality)));
                }
                if (applyAdjustmentXform(job, dataset.get(), model.get(), application.mode, application.elevation,
                                         application.zOffset, isSolved ? found->second.level : NAN) == S_OK) {
                    if (isSolved) tell(adjusted);
                    if (resets) tell(notAdjusted);
                    if (outline)
                        if (row.shape = outline->now(image); !row.shape.isEmpty()) written.push_back(Table::shapePlace);
                    if (points && movesPoints) updateTiePointLocations(*points, image, resets);
                } else if (!resets) {
                    leaveOut(image, "It has no transform that can be adjusted.");
                }
            }
        }
        if (!written.empty()) catalog.update(row, written);
    };
    for (const CatalogImage& image : images) {
        try {
            move(image);
        } catch (const Failure& failure) {  // one file that is gone or damaged mustn't keep all others where they are
            if (!resets || failure.code() == E_CANCELLED) throw;
            leaveOut(image, failure.text());
        }
        status.FireSteps();
    }
    if (points && resets) resetPointStatus(application.tiePoints, job.cancel);
    else if (points && application.solution && application.solutionPoints)
        adjustPointStatus(application.solutionPoints, application.tiePoints, job.cancel);
    all.commit();
    return leftOut;
}

}  // namespace

Ref<IPropertySet> applyAdjustment(const Job& job, const Application& application) {
    const Ref<IFeatureClass> catalog = catalogBehind(application.catalog);
    if (!catalog) fail(E_INVALIDARG, "This is no catalog of images.");
    const auto turn = turnFor(tableBehind(catalog.get()));
    return cancellable([&]() -> Ref<IPropertySet> {
        if (application.mode != Application::reactivate) return moveImages(job, application);
        reactivate(job, application);
        return nullptr;
    });
}

}  // namespace vexa
