// Heights between points. Each cell asks at its centre, whatever its size; so there is nothing to resample.
#include "platform/function_rasters/function_arguments.h"
#include "platform/function_rasters/raster_function.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/triangulation.h"

#include <cmath>

namespace vexa {
namespace {

class PointSurfaceFunctionArguments final
    : public FunctionArguments<PointSurfaceFunctionArguments, IPointSurfaceFunctionArguments> {
public:
    static constexpr Guid clsid = classes::PointSurfaceFunctionArguments;
    static constexpr auto className = "PointSurfaceFunctionArguments";

    HRESULT get_Geometry(IUnknown** geometry) override { return object("Geometry", geometry); }
    HRESULT putref_Geometry(IUnknown* geometry) override { return putObject("Geometry", geometry); }
    HRESULT get_Method(int32_t* method) override { return number("Method", method, SurfaceTriangles); }
    HRESULT put_Method(int32_t method) override { return put("Method", method); }
    HRESULT get_RasterInfo(IRasterInfo** info) override { return object("RasterInfo", info); }
    HRESULT putref_RasterInfo(IRasterInfo* info) override { return putObject("RasterInfo", info); }
    HRESULT get_SearchDistance(double* distance) override { return number("SearchDistance", distance, 0); }
    HRESULT put_SearchDistance(double distance) override { return put("SearchDistance", distance); }
    HRESULT get_Mask(IGeometry** mask) override { return object("Mask", mask); }
    HRESULT putref_Mask(IGeometry* mask) override { return putObject("Mask", mask); }
};
REGISTER_CLASS(PointSurfaceFunctionArguments);

// The nearer a point is the more it counts, by the square of its distance.
double byDistance(const Shape& points, Coord place, double reach) {
    double weights = 0, sum = 0;
    for (size_t i = 0; i < points.points.size(); ++i) {
        const double dx = points.points[i].x - place.x, dy = points.points[i].y - place.y;
        const double square = dx * dx + dy * dy;
        if (square == 0) return points.z[i];
        if (square > reach * reach) continue;
        weights += 1 / square;
        sum += points.z[i] / square;
    }
    return sum / weights;  // not-a-number without any point
}

class SurfaceSource final : public DerivedSource {
public:
    SurfaceSource(SourceShape shape, Shape points, int32_t method, double reach, std::optional<Shape> mask)
        : DerivedSource(std::move(shape), {}),
          points_(std::move(points)),
          method_(method),
          reach_(method == SurfaceNearDistance ? reach : INFINITY),
          mask_(std::move(mask)) {
        if (method == SurfaceTriangles || method == SurfaceNaturalNeighbor) net_.emplace(points_.points);
    }

private:
    void readInside(int32_t, const CellArea& area, std::span<const Plane> planes, Resampling) const override {
        const GridGeometry& grid = shape_->grid;
        const auto first = planes[0].as<float>();
        const double across = area.columns / first.width * grid.cellWidth,
                     down = area.rows / first.height * grid.cellHeight;
        const double left = grid.left + area.column * grid.cellWidth, top = grid.top - area.row * grid.cellHeight;
        Triangulation::Shares shares;
        for (int32_t y = 0; y < first.height; ++y)
            for (int32_t x = 0; x < first.width; ++x) {
                const Coord place{left + (x + 0.5) * across, top - (y + 0.5) * down};
                const double height = mask_ && !containsPoint(*mask_, place) ? NAN : heightAt(place, shares);
                first.at(x, y) = std::isnan(height) ? 0 : static_cast<float>(height);
                first.valid.put(first.index(x, y), !std::isnan(height));
            }
        for (const Plane& plane : planes.subspan(1)) copyPart(planes[0], 0, 0, plane, 0, 0, plane.width, plane.height);
    }
    double heightAt(Coord place, Triangulation::Shares& shares) const {
        if (!net_) return byDistance(points_, place, reach_);
        method_ == SurfaceTriangles ? net_->linear(place, shares) : net_->natural(place, shares);
        return valueOf(shares, points_.z);
    }

    const Shape points_;
    const int32_t method_;
    const double reach_;
    const std::optional<Shape> mask_;
    std::optional<Triangulation> net_;
};

class PointSurfaceFunction final : public RasterFunction<PointSurfaceFunction> {
public:
    static constexpr Guid clsid = classes::PointSurfaceFunction;
    static constexpr auto className = "PointSurfaceFunction";

    static Pixels compute(const FunctionInputs& inputs) {
        const auto method = inputs.number<int32_t>("Method", SurfaceTriangles);
        const auto reach = inputs.number<double>("SearchDistance", 0);
        if (method != SurfaceNearDistance && (method < SurfaceTriangles || method > SurfaceInverseDistance))
            fail(E_NOTIMPL, "There is no surface by the method " + std::to_string(method) + ".");
        if (method == SurfaceNearDistance && !(reach > 0))
            fail(E_INVALIDARG, "The surface needs a distance within which its points count.");
        SourceShape shape = shapeOf(inputs.object<IRasterInfo>("RasterInfo").get());
        for (SourceBand& band : shape.bands) band = {PT_F32, std::nullopt};
        const auto geometry = inputs.object<IGeometry>("Geometry");
        if (!geometry) fail(E_NOTIMPL, "A surface goes through the points of a geometry.");
        const auto mask = inputs.object<IGeometry>("Mask");
        return std::make_shared<SurfaceSource>(
            shape, pointsOf(shapeIn(geometry.get(), shape.reference), inputs), method, reach,
            mask ? std::optional(shapeIn(mask.get(), shape.reference)) : std::nullopt);
    }

private:
    // Those with a height that is asked for.
    static Shape pointsOf(const Shape& all, const FunctionInputs& inputs) {
        const auto least = inputs.number<double>("MinimumZ", -INFINITY),
                   most = inputs.number<double>("MaximumZ", INFINITY);
        Shape points{.kind = ShapeKind::multipoint};
        for (size_t i = 0; i < all.z.size(); ++i)
            if (all.z[i] >= least && all.z[i] <= most) {
                points.points.push_back(all.points[i]);
                points.z.push_back(all.z[i]);
            }
        if (points.points.empty()) fail(E_INVALIDARG, "The surface has no points with heights.");
        return points;
    }
};
REGISTER_CLASS(PointSurfaceFunction);

}  // namespace
}  // namespace vexa
