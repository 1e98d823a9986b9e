// Interpolates a surface of heights between points: over triangles, by natural neighbours or by inverse distances. Each
// cell gets the height at its centre, whatever its size, so nothing is resampled.
#include <vexa/table.h>

#include "platform/core/still_wanted.h"
#include "platform/function_rasters/clipped_source.h"
#include "platform/function_rasters/function_arguments.h"
#include "platform/function_rasters/raster_function.h"
#include "platform/geometry/inverse_distances.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/triangulation.h"
#include "platform/raster_core/owned_mask.h"
#include "platform/raster_store/own_key_properties.h"

#include <cmath>

namespace vexa {
namespace {

class PointSurfaceFunctionArguments final
    : public FunctionArguments<PointSurfaceFunctionArguments, IPointSurfaceFunctionArguments2> {
public:
    static constexpr Guid clsid = classes::PointSurfaceFunctionArguments;
    static constexpr auto className = "PointSurfaceFunctionArguments";

    ARGUMENT_OBJECT(IUnknown, Geometry);
    ARGUMENT_NUMBER(int32_t, Method, SurfaceTriangles);
    ARGUMENT_OBJECT(IRasterInfo, RasterInfo);
    ARGUMENT_NUMBER(double, SearchDistance, 0);
    ARGUMENT_OBJECT(IGeometry, Mask);
};
REGISTER_CLASS(PointSurfaceFunctionArguments);

// The share of a triangle's area that lies above a height, from the heights of its corners.
double shareAbove(std::array<double, 3> z, double height) {
    std::ranges::sort(z);
    const auto [low, middle, high] = z;
    if (low >= height) return 1;
    if (high <= height) return 0;
    return middle <= height ? (high - height) / (high - low) * ((high - height) / (high - middle))
                            : 1 - (height - low) / (high - low) * ((height - low) / (middle - low));
}

class TriangulatedSurface final : public Object<TriangulatedSurface, ITriangulatedSurface> {
public:
    static constexpr Guid clsid{"73B80FC3-FF33-11D1-A549-0000F8774F0F"};
    static constexpr auto className = "TriangulatedSurface";

    TriangulatedSurface(std::shared_ptr<const Triangulation> net, Shape points)
        : net_(std::move(net)), points_(std::move(points)) {}

    HRESULT GetProjectedArea(double height, int32_t side, double* area) override {
        if (side != 0) return E_NOTIMPL;
        const auto corners = net_->corners();
        double sum = 0;
        for (size_t i = 0; i < corners.size(); i += 3) {
            const auto a = static_cast<size_t>(corners[i]), b = static_cast<size_t>(corners[i + 1]),
                       c = static_cast<size_t>(corners[i + 2]);
            const Coord &p = points_.points[a], &q = points_.points[b], &r = points_.points[c];
            sum += std::abs((q.x - p.x) * (r.y - p.y) - (r.x - p.x) * (q.y - p.y)) / 2 *
                   shareAbove({points_.z[a], points_.z[b], points_.z[c]}, height);
        }
        return give(area, sum);
    }

private:
    const std::shared_ptr<const Triangulation> net_;
    const Shape points_;
};

class SurfaceSource final : public DerivedSource {
public:
    SurfaceSource(SourceShape shape, Shape points, std::shared_ptr<const Triangulation> net, int32_t method,
                  double reach, std::optional<Shape> mask)
        : DerivedSource(std::move(shape), {}),
          points_(std::move(points)),
          inverseDistances_(net ? Shape() : points_),
          method_(method),
          reach_(method == SurfaceNearDistance ? reach : INFINITY),
          mask_(std::move(mask)),
          net_(std::move(net)) {}

private:
    void readInside(int32_t, const CellArea& area, std::span<const Plane> planes, Resampling) const override {
        const GridGeometry& grid = shape_->grid;
        const auto target = planes[0].as<float>();
        const double columnStep = area.columns / target.width * grid.cellWidth,
                     rowStep = area.rows / target.height * grid.cellHeight;
        const double left = grid.left + area.column * grid.cellWidth, top = grid.top - area.row * grid.cellHeight;
        Triangulation::Shares shares;
        const OwnedMask neededPixels(target.size(), !mask_);
        if (mask_) fillInside(neededPixels, grid, area, target.width, target.height, *mask_, true);
        for (int32_t y = 0; y < target.height; ++y) {
            checkWanted();
            for (int32_t x = 0; x < target.width; ++x) {
                const Coord place{left + (x + 0.5) * columnStep, top - (y + 0.5) * rowStep};
                const double height = neededPixels.isValid(target.index(x, y)) ? heightAt(place, shares) : NAN;
                target.at(x, y) = std::isnan(height) ? 0 : static_cast<float>(height);
                target.mask.put(target.index(x, y), !std::isnan(height));
            }
        }
        for (const Plane& plane : planes.subspan(1)) copyPart(planes[0], 0, 0, plane, 0, 0, plane.width, plane.height);
    }
    double heightAt(Coord place, Triangulation::Shares& shares) const {
        if (!net_) return inverseDistances_.valueAt(place, reach_);
        method_ == SurfaceTriangles ? net_->linear(place, shares) : net_->natural(place, shares);
        return valueOf(shares, points_.z);
    }

    const Shape points_;
    const InverseDistances inverseDistances_;  // used without a net
    const int32_t method_;
    const double reach_;
    const std::optional<Shape> mask_;
    const std::shared_ptr<const Triangulation> net_;  // null: heights are weighted by inverse distance
};

class PointSurfaceFunction final : public RasterFunction<PointSurfaceFunction, OwnKeyProperties> {
public:
    static constexpr Guid clsid = classes::PointSurfaceFunction;
    static constexpr auto className = "PointSurfaceFunction";

    Pixels compute(const FunctionInputs& inputs) {
        const auto method = inputs.number<int32_t>("Method", SurfaceTriangles);
        const auto reach = inputs.number<double>("SearchDistance", 0);
        if (method != SurfaceNearDistance && (method < SurfaceTriangles || method > SurfaceInverseDistance))
            fail(E_NOTIMPL, "There is no surface by the method " + std::to_string(method) + ".");
        if (method == SurfaceNearDistance && !(reach > 0))
            fail(E_INVALIDARG, "The surface needs a distance within which its points count.");
        SourceShape shape = shapeOf(inputs.object<IRasterInfo>("RasterInfo").get());
        for (SourceBand& band : shape.bands) band = {PT_F32, std::nullopt};
        const auto mask = inputs.object<IGeometry>("Mask");
        const Shape points = pointsOf(inputs, shape.reference);
        std::shared_ptr<const Triangulation> net;
        properties_ = newPropertySet();
        if (method == SurfaceTriangles || method == SurfaceNaturalNeighbor) {
            net = std::make_shared<const Triangulation>(points.points);
            setProperty(properties_.get(), "_TIN",
                        Variant(Ref<ITriangulatedSurface>(make<TriangulatedSurface>(net, points))));
        }
        return std::make_shared<SurfaceSource>(
            shape, points, net, method, reach,
            mask ? std::optional(shapeIn(mask.get(), shape.reference)) : std::nullopt);
    }

protected:
    Ref<IPropertySet> ownProperties() override { return properties_; }
    Ref<IRasterKeyProperties> propertiesBelow() override { return nullptr; }
    Ref<IRasterKeyProperties> bandProperties() override {
        fail(E_NOTIMPL, "The bands of a surface have no properties.");
    }

private:
    static std::vector<Shape> shapesOf(const FunctionInputs& inputs, const SpatialReference& reference) {
        const Ref<IUnknown> given = inputs.dataset("Geometry");
        if (const auto geometry = given.query<IGeometry>()) return {shapeIn(geometry.get(), reference)};
        const auto features = given.query<IFeatureClass>();
        if (!features) fail(E_INVALIDARG, "A surface goes through the points of a geometry or a feature class.");
        const auto chosen = create<IQueryFilter>(classes::QueryFilter);
        check(chosen->put_WhereClause(Bstr(inputs.value("Where").text())));
        Ref<ICursor> rows;
        check(features->Search(chosen.get(), rows.out()));
        std::vector<Shape> shapes;
        for (Ref<IRow> row; check(rows->NextRow(row.out())) == S_OK; row = nullptr) {
            Ref<IGeometry> geometry;
            if (const auto feature = row.query<IFeature>()) check(feature->get_Shape(geometry.out()));
            if (geometry) shapes.push_back(shapeIn(geometry.get(), reference));
        }
        return shapes;
    }
    // The points whose heights lie between MinimumZ and MaximumZ.
    static Shape pointsOf(const FunctionInputs& inputs, const SpatialReference& reference) {
        const auto least = inputs.number<double>("MinimumZ", -INFINITY),
                   most = inputs.number<double>("MaximumZ", INFINITY);
        Shape points{.kind = ShapeKind::multipoint};
        for (const Shape& all : shapesOf(inputs, reference))
            for (size_t i = 0; i < all.z.size(); ++i)
                if (all.z[i] >= least && all.z[i] <= most) {
                    points.points.push_back(all.points[i]);
                    points.z.push_back(all.z[i]);
                }
        if (points.points.empty()) fail(E_INVALIDARG, "The surface has no points with heights.");
        return points;
    }

    Ref<IPropertySet> properties_;
};
REGISTER_CLASS(PointSurfaceFunction);

}  // namespace
}  // namespace vexa
