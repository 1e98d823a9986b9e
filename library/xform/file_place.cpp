#include "xform/file_place.h"

#include <vexa/satellite.h>

#include <algorithm>
#include <cmath>

#include "pixel/map_way.h"
#include "platform/com/activation.h"
#include "platform/geometry/objects.h"
#include "platform/raster_store/georeference/georeference_files.h"
#include "platform/com/numbers.h"
#include "platform/geometry/projection.h"
#include "xform/control_points.h"
#include "xform/geometry_edits.h"
#include "xform/poly2.h"
#include "xform/rpc_model.h"

namespace vexa {
namespace {

// Converts the six numbers of a file to an affine transform for pixel coordinates, whose origin is the centre of the
// first pixel and whose y axis points up.
Affine tiltOf(const std::array<double, 6>& t) {
    return {t[1], -t[2], t[0] + (t[1] + t[2]) / 2, t[4], -t[5], t[3] + (t[4] + t[5]) / 2};
}

// Fits a polynomial from pixels to the map to ground control points.
Ref<IGeodataXform> fittedPolynomial(const std::vector<GroundPoint>& ground, ISpatialReference* reference) {
    std::vector<Coord> image, map;
    for (const GroundPoint& p : ground) {
        image.push_back({p.column - 0.5, 0.5 - p.row});
        map.push_back({p.x, p.y});
    }
    const Ref<IPointCollection> from = newPoints(image), to = newPoints(map);
    const ControlPoints points = ControlPoints::of(from.get(), to.get());
    // Polynomials of the third order would oscillate too much between few points. Those of the second do so if the
    // points lie in two rows, as the ticks on the edges of a map sheet.
    int32_t order = points.size() >= 6 ? 2 : points.size() >= 3 ? 1 : 0;
    if (order == 2 && Poly2::errorGrowth(order, points.from, points.to) > Poly2::mostErrorGrowth) order = 1;
    const auto made = create<IPolynomialXform>(classes::PolynomialXform);
    check(made->DefineFromControlPoints(from.get(), to.get(), order));
    check(made->putref_SpatialReference(reference));
    return made;
}

// Converts the coordinates of one grid to those of another grid with as many cells.
Affine gridToGrid(const GridGeometry& from, const GridGeometry& to) {
    const double x = to.cellWidth / from.cellWidth, y = to.cellHeight / from.cellHeight;
    return {x, 0, to.left - from.left * x, 0, y, to.top - from.top * y};
}

// The supplier's RPC model of a satellite image, from a text file beside it or its own tags. It is used even if the
// image already has map coordinates: these were computed without elevations, and the model is more exact.
Ref<IGeodataXform> suppliersModel(const RasterInfo& info) {
    const auto coefficients = readCoefficients(info.path);
    if (!coefficients) return nullptr;
    const auto model = create<IRPCXform>(classes::RPCXform);
    check(model->PutCoefficients(coefficients->data()));
    // Until somebody sets an elevation, the model's mean height is used: with a height of 0 the image would lie far
    // off.
    check(model.query<ISensorXform>()->put_ConstantZ((*coefficients)[4]));
    Ref<ISpatialReference> degrees;
    check(model->get_SpatialReference(degrees.out()));

    const GridGeometry fileGrid = info.grid(), pixels{-0.5, 0.5, 1, 1, info.columns, info.rows};
    const SpatialReference reference = info.gridReference();
    TransformChain chain{{model}, create<IApproximationXform>(classes::ApproximationXform)};
    if (!reference.isKnown()) {
        const std::vector<GroundPoint> ground = readControlPoints(info.path, info.columns, info.rows);
        double z = 0;
        for (const GroundPoint& p : ground) z += p.z / static_cast<double>(ground.size());
        if (!ground.empty()) check(model.query<ISensorXform>()->put_ConstantZ(z));
        return chain.combinedXform();
    }
    chain.steps.insert(chain.steps.begin(), affineXform(gridToGrid(fileGrid, pixels), nullptr));
    const auto toMap = create<ICoordinateXform>(classes::CoordinateXform);
    check(toMap->putref_InputSpatialReference(degrees.get()));
    check(toMap->putref_SpatialReference(newReference(reference).get()));
    chain.append(toMap.get());
    return chain.combinedXform();
}

// A lattice over all cells with `steps` + 1 lines each way, in columns and rows from the upper left corner.
std::vector<Coord> latticeOver(const GridGeometry& cells, int steps) {
    std::vector<Coord> corners;
    for (int row = 0; row <= steps; ++row)
        for (int column = 0; column <= steps; ++column)
            corners.push_back({cells.columns * (column / static_cast<double>(steps)),
                               cells.rows * (row / static_cast<double>(steps))});
    return corners;
}

std::vector<Coord> inMap(IGeodataXform* xform, const GridGeometry& cells, std::vector<Coord> places) {
    for (Coord& p : places) p = {cells.left + p.x * cells.cellWidth, cells.top - p.y * cells.cellHeight};
    if (!isIdentity(xform)) moveThrough(*xform, TransformForward, places);
    return places;
}

// Whether two sets of places agree to a hundredth of a cell.
bool areSame(const std::vector<Coord>& a, const std::vector<Coord>& b, const GridGeometry& cells) {
    const double size = std::min(std::hypot(a.back().x - a.front().x, a.back().y - a.front().y),
                                 std::hypot(b.back().x - b.front().x, b.back().y - b.front().y)) /
                        std::hypot(cells.columns, cells.rows);
    for (size_t i = 0; i < a.size(); ++i)
        if (!(std::hypot(a[i].x - b[i].x, a[i].y - b[i].y) <= 0.01 * size)) return false;
    return true;
}

SpatialReference referenceOf(const RasterInfo& file, IGeodataXform* xform) {
    return isIdentity(xform) ? file.reference : referenceBehind(xform, file.gridReference());
}

bool haveSamePlaces(const RasterInfo& file, IGeodataXform* xform, const GridGeometry& cells) {
    const Ref<IGeodataXform> own = ownTransform(file);
    const SpatialReference here = referenceOf(file, own.get()), there = referenceOf(file, xform);
    const bool isSame = !there.isKnown() || here.sameAs(there);
    const std::vector<Coord> places = latticeOver(cells, 4);
    return isSame && areSame(inMap(own.get(), file.grid(), places), inMap(xform, cells, places), cells);
}

// RPC coefficients fitted to a satellite image's model together with all edits behind it, so that the result still
// depends on elevations.
std::map<std::string, std::string> coefficientsOf(IGeodataXform& xform, const GridGeometry& cells,
                                                  const SpatialReference& map) {
    const auto inside = innerXform<IRPCXform>(&xform);
    if (!inside || !map.isKnown()) return {};
    RpcModel model;
    check(inside->QueryCoefficients(model.values.data()));
    std::vector<Coord> image;
    std::vector<WKSPointZ> ground;
    const std::vector<Coord> area = inMap(&xform, cells, latticeOver(cells, 12));
    for (const double layer : {-1.0, -0.5, 0.0, 0.5, 1.0})
        for (const Coord p : area) ground.push_back({p.x, p.y, model.height() + layer * model.values[9]});
    std::vector<WKSPointZ> there = ground;
    moveThrough(xform, TransformReverse, there);
    for (const WKSPointZ& p : there) {
        const Coord corner = cells.cellsAt({p.x, p.y});
        image.push_back({corner.x - 0.5, 0.5 - corner.y});
    }
    std::vector<Coord> degrees;
    for (const WKSPointZ& p : ground) degrees.push_back({p.x, p.y});
    Projection(map, SpatialReference::fromCode(4326)).apply(degrees);
    for (size_t i = 0; i < ground.size(); ++i) {
        ground[i].x = degrees[i].x;
        ground[i].y = degrees[i].y;
    }
    model = RpcModel::fit(ground, image);

    std::map<std::string, std::string> coefficients;
    size_t at = 0;
    for (const char* name : {"LINE_OFF", "SAMP_OFF", "LAT_OFF", "LONG_OFF", "HEIGHT_OFF", "LINE_SCALE", "SAMP_SCALE",
                             "LAT_SCALE", "LONG_SCALE", "HEIGHT_SCALE"})
        coefficients[name] = numberText(model.values[at++]);
    for (const char* name : {"LINE_NUM_COEFF", "LINE_DEN_COEFF", "SAMP_NUM_COEFF", "SAMP_DEN_COEFF"})
        for (int i = 0; i < 20; ++i) coefficients[name] += (i ? " " : "") + numberText(model.values[at++]);
    return coefficients;
}

}  // namespace

Ref<IGeodataXform> ownTransform(const RasterInfo& info) {
    const Ref<ISpatialReference> reference = newReference(info.reference);
    if (info.isTilted()) return affineXform(tiltOf(*info.transform), reference.get());
    try {
        if (!info.transform && !info.groundPoints.empty()) return fittedPolynomial(info.groundPoints, reference.get());
        return suppliersModel(info);
    } catch (const Failure&) {
        return nullptr;  // a model that can't be computed is ignored
    }
}

bool hasControlPoints(IGeodataXform* xform) {
    const TransformChain chain = TransformChain::of(xform);
    return std::ranges::any_of(chain.steps, [](const auto& step) {
        Ref<IPointCollection> from, to;
        return controlPointsOf(step.get(), from, to) == S_OK;
    });
}

Ref<IGeodataXform> xformOfFile(const RasterInfo& info) {
    auto savedXform = storedXform(info).query<IGeodataXform>();
    if (!savedXform) return ownTransform(info);
    if (isIdentity(savedXform.get())) return nullptr;
    // The file may have been given a reference after the transform was stored.
    if (!referenceBehind(savedXform.get(), {}).isKnown()) {
        const SpatialReference told =
            info.reference.isKnown() || info.transform ? info.reference : referenceBeside(info.path);
        if (told.isKnown()) check(savedXform->putref_SpatialReference(newReference(told).get()));
    }
    return savedXform;
}

std::optional<std::array<double, 6>> sixNumbersOf(IGeodataXform* xform, const GridGeometry& cells) {
    const double columns = cells.columns, rows = cells.rows;
    const auto corners = inMap(xform, cells, {{0, 0}, {columns, 0}, {0, rows}});
    std::array<double, 6> t{
        corners[0].x, (corners[1].x - corners[0].x) / columns, (corners[2].x - corners[0].x) / rows,
        corners[0].y, (corners[1].y - corners[0].y) / columns, (corners[2].y - corners[0].y) / rows};
    // Numbers that are nearly exact are rounded, as other programs test with all digits whether a raster is upright and
    // its cells are square.
    const double size = std::hypot(t[1], t[4]), longest = std::max(columns, rows);
    for (const int at : {1, 2, 4, 5})
        for (const double exact :
             {0.0, cells.cellWidth, -cells.cellWidth, cells.cellHeight, -cells.cellHeight, size, -size})
            if (std::abs(t[static_cast<size_t>(at)] - exact) * longest < 1e-4 * size) {
                t[static_cast<size_t>(at)] = exact;
                break;
            }
    const std::vector<Coord> places = latticeOver(cells, 4);
    std::vector<Coord> straight;
    for (const Coord p : places) straight.push_back({t[0] + p.x * t[1] + p.y * t[2], t[3] + p.x * t[4] + p.y * t[5]});
    return areSame(inMap(xform, cells, places), straight, cells) ? std::optional(t) : std::nullopt;
}

std::optional<FilePlace> placeToWrite(const RasterInfo& file, IGeodataXform* xform) {
    const GridGeometry cells = file.grid();
    if (haveSamePlaces(file, xform, cells)) return std::nullopt;
    FilePlace place{referenceOf(file, xform)};
    const bool seesHeights = innerXform<ISensorXform>(xform) != nullptr;
    if (!seesHeights) place.transform = sixNumbersOf(xform, cells);
    if (place.transform) return place;
    try {
        if (seesHeights) place.coefficients = coefficientsOf(*xform, cells, place.reference);
    } catch (const Failure&) {  // no RPC model is close enough
    }
    // The coefficients lead to degrees and need no other reference.
    if (!place.coefficients.empty()) place.reference = {};
    if (seesHeights) return place.coefficients.empty() ? std::nullopt : std::optional(place);
    const std::vector<Coord> corners = latticeOver(cells, 4), map = inMap(xform, cells, corners);
    for (size_t i = 0; i < corners.size(); ++i)
        if (std::isfinite(map[i].x + map[i].y))
            place.groundPoints.push_back({corners[i].x, corners[i].y, map[i].x, map[i].y});
    return place;
}

Ref<IGeodataXform> transformForCompanion(const RasterInfo& file, IGeodataXform* xform, const GridGeometry& cells,
                                         bool keepsControlPoints) {
    if (haveSamePlaces(file, xform, cells) && !(keepsControlPoints && hasControlPoints(xform))) return nullptr;
    if (file.grid() == cells) return Ref(xform);
    TransformChain chain = TransformChain::of(xform);
    chain.steps.insert(chain.steps.begin(), affineXform(gridToGrid(file.grid(), cells), nullptr));
    return chain.combinedXform();
}

void writePlaceIntoFile(const std::string& path) {
    const std::shared_ptr<RasterSource> file = RasterSource::open(path);
    const std::shared_ptr<const RasterInfo> info = file->info();
    const GridGeometry cells = info->grid();
    const Ref<IGeodataXform> xform = xformOfFile(*info);
    const std::optional<FilePlace> place = placeToWrite(*info, xform.get());
    if (!place) return;
    try {
        if (place->reference.isKnown() && !place->reference.sameAs(info->reference))
            file->setReference(place->reference);
        place->inFormat(formatNamed(info->driver), cells.columns, cells.rows).writeInto(*file);
    } catch (const Failure& failure) {
        if (failure.code() != E_NOTIMPL) throw;
    }
    const Ref<IGeodataXform> whole = xform ? xform : create<IGeodataXform>(classes::IdentityXform);
    storeXform(*file->info(), transformForCompanion(*file->info(), whole.get(), cells, true).get());
}

}  // namespace vexa
