/*
 * Datum transformations are kept as lists of text steps, which this code finds, joins, reverses
 * and runs. A search or an EPSG code yields PROJ operations that pipelineOf turns into text, and
 * operationOf turns text back into a PROJ object on whichever thread applies it. A
 * DatumTransformation therefore owns no PROJ object and can be copied and stored as plain values.
 * Points pass through the steps in list order, each step working on the result of the one before.
 */
#include "platform/geometry/transformation.h"

#include "platform/geometry/proj_context.h"
#include "platform/geometry/transformation_choice.h"

#include <algorithm>

namespace vexa {
namespace {

// Between two references in WKT, this stands for the best operation at each place.
constexpr std::string_view bestTo = " => ";

// The thread's cache owns the returned object, so callers must not destroy it. Steps come here
// without their leading minus, so both directions share one entry.
PJ* operationOf(const std::string& step) {
    static thread_local ThreadValue<PjCache<std::string>> known;
    return known->get(step, [&] {
        if (const size_t end = step.find(bestTo); end != std::string::npos)
            return bestOperations(SpatialReference::fromText(step.substr(0, end)),
                                  SpatialReference::fromText(step.substr(end + bestTo.size())));
        PjPtr operation(proj_create(projContext(), step.c_str()));
        // proj_create also accepts the text of a coordinate system, which can't transform points
        // by itself, so that is refused like unreadable text.
        if (!operation || proj_is_crs(operation.get()))
            fail(E_FAIL, "The transformation can't be used here: " + projError());
        return operation;
    });
}

// Normalizing gives the order x, y that the steps promise, whatever the authority defines. The
// text belongs to `plain`, so it is returned as a copy. Empty text becomes a no-op, since
// operationOf needs something to create.
std::string pipelineOf(const PJ* operation) {
    const PjPtr plain(proj_normalize_for_visualization(projContext(), operation));
    const char* text = plain ? proj_as_proj_string(projContext(), plain.get(), PJ_PROJ_5, nullptr) : nullptr;
    if (!text)
        fail(E_FAIL,
             std::string("The transformation ") + proj_get_name(operation) + " can't be carried out: " + projError());
    return *text ? text : "+proj=noop";
}

// Toggles the mark, so reversing twice restores the text: "+proj=noop" becomes "-+proj=noop" and
// then "+proj=noop" again.
std::string reversedStep(const std::string& step) { return step.starts_with('-') ? step.substr(1) : "-" + step; }

}  // namespace

std::vector<PjPtr> operationsBetween(const SpatialReference& from, const SpatialReference& to, const Box2& area,
                                     bool withGuesses) {
    struct Destroy {
        void operator()(PJ_OBJ_LIST* list) const { proj_list_destroy(list); }
        void operator()(PJ_OPERATION_FACTORY_CONTEXT* factory) const {
            proj_operation_factory_context_destroy(factory);
        }
    };
    PJ_CONTEXT* proj = projContext();
    const std::unique_ptr<PJ_OPERATION_FACTORY_CONTEXT, Destroy> factory(
        proj_create_operation_factory_context(proj, nullptr));
    proj_operation_factory_context_set_allow_ballpark_transformations(proj, factory.get(), withGuesses);
    // With network access, PROJ can fetch a grid that isn't installed, so operations that need one
    // count; without it they are dropped.
    proj_operation_factory_context_set_grid_availability_use(
        proj, factory.get(),
        proj_context_is_network_enabled(proj) ? PROJ_GRID_AVAILABILITY_KNOWN_AVAILABLE
                                              : PROJ_GRID_AVAILABILITY_DISCARD_OPERATION_IF_MISSING_GRID);
    // An operation needs only to overlap the area, not to contain it.
    proj_operation_factory_context_set_spatial_criterion(proj, factory.get(),
                                                         PROJ_SPATIAL_CRITERION_PARTIAL_INTERSECTION);
    if (!area.isEmpty())
        proj_operation_factory_context_set_area_of_interest(proj, factory.get(), area.xMin, area.yMin, area.xMax,
                                                            area.yMax);
    const std::unique_ptr<PJ_OBJ_LIST, Destroy> found(
        proj_create_operations(proj, from.handle(), to.handle(), factory.get()));
    std::vector<PjPtr> all;
    for (int i = 0; found && i < proj_list_get_count(found.get()); ++i)
        all.emplace_back(proj_list_get(proj, found.get(), i));
    std::erase_if(all, [&](const PjPtr& one) { return !proj_coordoperation_is_instantiable(proj, one.get()); });
    return all;
}

DatumTransformation::DatumTransformation(std::string name, SpatialReference from, SpatialReference to,
                                         std::vector<std::string> steps)
    : name_(std::move(name)), source_(std::move(from)), target_(std::move(to)), steps_(std::move(steps)) {
    // Creates each step once, so that text PROJ can't use raises here and not at the first apply.
    for (const std::string& step : steps_) operationOf(step.starts_with('-') ? step.substr(1) : step);
}

DatumTransformation DatumTransformation::findBest(const SpatialReference& from, const SpatialReference& to,
                                                  const Box2& area) {
    if (area.isEmpty()) {
        const Projection best(from, to);
        return {from.name() + " to " + to.name(),
                from,
                to,
                {best.source().text() + std::string(bestTo) + best.target().text()}};
    }
    std::vector<PjPtr> operations = operationsBetween(from, to, area);
    // Ballpark operations get a turn only when the strict search found nothing, and then without
    // the vertical systems.
    if (operations.empty() && worksWithoutDatumShift(from, to))
        operations = operationsBetween(from.withVertical(0), to.withVertical(0), area, true);
    if (operations.empty()) failWithoutTransformation(from, to);
    // PROJ sorts its results with the most relevant first. failWithoutTransformation has to raise,
    // as the first element is read here.
    return {proj_get_name(operations[0].get()), from, to, {pipelineOf(operations[0].get())}};
}

// Only a lone step counts: two such steps joined by followedBy give false, as does an empty list.
// A leading minus makes no difference.
bool isBestEverywhere(const DatumTransformation& transformation) {
    return transformation.steps().size() == 1 && transformation.steps()[0].find(bestTo) != std::string::npos;
}

DatumTransformation DatumTransformation::fromCode(int code) {
    PJ_CONTEXT* proj = projContext();
    const PjPtr operation(proj_create_from_database(proj, "EPSG", std::to_string(code).c_str(),
                                                    PJ_CATEGORY_COORDINATE_OPERATION, 1, nullptr));
    const PjPtr source(operation ? proj_get_source_crs(proj, operation.get()) : nullptr);
    const PjPtr target(operation ? proj_get_target_crs(proj, operation.get()) : nullptr);
    if (!source || !target)
        fail(E_INVALIDARG, "There is no transformation with the code " + std::to_string(code) + ".");
    const auto reference = [&](const PJ* crs) {
        return SpatialReference::fromText(proj_as_wkt(proj, crs, PJ_WKT2_2019, nullptr));
    };
    return {proj_get_name(operation.get()),
            reference(source.get()),
            reference(target.get()),
            {pipelineOf(operation.get())}};
}

// In reverse, `next` is inverted first: {A} followed by {B, C} gives {A, -C, -B}. When this list
// is empty, the source is taken from the second transformation.
DatumTransformation DatumTransformation::followedBy(const DatumTransformation& next, vexaTransformDirection direction,
                                                    std::string name) const {
    const DatumTransformation second = direction == TransformForward ? next : next.inverse();
    std::vector<std::string> steps = steps_;
    steps.insert(steps.end(), second.steps_.begin(), second.steps_.end());
    return {std::move(name), steps_.empty() ? second.source_ : source_, second.target_, std::move(steps)};
}

// The last step must be undone first, so {A, -B} becomes {B, -A}.
DatumTransformation DatumTransformation::inverse() const {
    std::vector<std::string> steps(steps_.rbegin(), steps_.rend());
    std::transform(steps.begin(), steps.end(), steps.begin(), reversedStep);
    return {name_, target_, source_, std::move(steps)};
}

void DatumTransformation::apply(std::span<Coord> points, double* z, vexaTransformDirection direction) const {
    if (direction != TransformForward) return inverse().apply(points, z);
    for (const std::string& step : steps_) {
        const bool backwards = step.starts_with('-');
        transformPoints(operationOf(backwards ? step.substr(1) : step), backwards ? TransformReverse : TransformForward,
                        points, z);
    }
}

Shape projected(const Shape& shape, const SpatialReference& from, const DatumTransformation& datums,
                vexaTransformDirection direction, const SpatialReference& to) {
    // In reverse the datums run from their target to their source, so the ends that `before` and
    // `after` connect to are swapped.
    const bool forward = direction == TransformForward;
    const Projection before(from, forward ? datums.source() : datums.target()),
        after(forward ? datums.target() : datums.source(), to.inDegrees());
    Shape result = moved(
        shape,
        [&](std::span<Coord> points, double* z) {
            before.apply(points, z);
            datums.apply(points, z, direction);
            after.apply(points, z);
        },
        to.isGeographic());
    // `after` delivered degrees, so this returns to the unit of `to`. With grads, at 0.9 degrees
    // each, 45 becomes 50.
    if (const double unit = to.degreesPerUnit(); unit != 1)
        for (Coord& p : result.points) p = {p.x / unit, p.y / unit};
    return result;
}

}  // namespace vexa
