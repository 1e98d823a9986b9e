// The common part of sensor models: transforms that depend on the height of the ground. A model implements its maths
// for points with heights:
//
//     class FrameXform final : public SensorXformClass<FrameXform, IFrameXform> {
//         struct State : SensorState { ... };
//         State state;
//         // Into the image: z is the height of the ground at the point. To the map: the point's ray is followed to the
//         // height z. In both ways z stays.
//         void move(vexaTransformDirection direction, std::span<WKSPointZ> points) const;
//
// and never has to get the heights. These are the caller's, or else one constant height, or the ground of an elevation
// raster, which `Prepare` reads for a whole area. A model that is exact only from the map to the image computes the
// other direction by `refineForward` (forward_refine.h).
#pragma once

#include "platform/com/give.h"
#include "xform/ground.h"
#include "xform/transform_base.h"

#include <cmath>

namespace vexa {

struct SensorState : XformState {
    double constantZ = 0, zFactor = 1, zOffset = 0;
    double minimumZ = noHeight, maximumZ = noHeight;
    bool requireDem = false, correctGeoid = false;
    bool applyDem = true, rigorous = false;
    Ref<IRaster> dem;
    double leftLongitude = -180, rightLongitude = 180;
};

template<class Self, class Lead>
struct SensorXform : BasicXform<Self, Lead>, IGeodataXform2, IRasterXform3, ISensorXform2 {
    OBJECT_PART(BasicXform<Self, Lead>, IGeodataXform2, IRasterXform3, ISensorXform2);

    // Drops what was computed for the old reference, such as the ground that was read.
    HRESULT putref_SpatialReference(ISpatialReference* reference) override {
        Self& self = this->self();
        self.state.reference = Ref(reference);
        if constexpr (requires { self.afterStateChange(); }) self.afterStateChange();
        return forgetGround();
    }
    // The cell size is measured on level ground, as a single slope in the middle of the image isn't typical of its
    // cells.
    HRESULT TransformCellsize(vexaTransformDirection direction, double* width, double* height,
                              IEnvelope* area) override {
        if (!usesDem() || !width || !height)
            return BasicXform<Self, Lead>::TransformCellsize(direction, width, height, area);
        return guarded([&] {
            const CellSize size = cellSizeThrough(*this, direction, {*width, *height}, boxOf(area), true);
            *width = size.width;
            *height = size.height;
        });
    }
    HRESULT Transform3D(vexaTransformDirection direction, int32_t count, WKSPointZ* points) override {
        if (lacksArray(count, points)) return E_POINTER;
        if (this->isIdentity()) return S_OK;
        return guarded([&] { moveWithHeights(direction, coordsOf(count, points)); });
    }
    HRESULT Transform3DPoints(vexaTransformDirection direction, IPointCollection* points) override {
        if (!points) return E_POINTER;
        if (this->isIdentity()) return S_OK;
        return guarded([&] { shapeThrough3D(*this, direction, points); });
    }
    HRESULT ComputeFootprint(vexaTransformDirection direction, IGeometry* area, int32_t density,
                             IGeometry** footprint) override {
        if (!footprint) return E_POINTER;
        if (!area) return E_INVALIDARG;
        *footprint = nullptr;
        return guarded([&] { return give(footprint, footprintThrough(*this, direction, area, density)); });
    }
    HRESULT GetZ(double x, double y, double* z) override { return giveZ({x, y}, z, &Ground::heightAt); }
    HRESULT Simplify(IGeodataXform** simplified) override {
        return give(simplified, Ref<IGeodataXform>(static_cast<IGeodataXform*>(static_cast<Lead*>(this))));
    }

    HRESULT get_FullExtent(IEnvelope** extent) override { return give(extent, fullExtent_); }
    HRESULT put_FullExtent(IEnvelope* extent) override {
        return guarded([&] { fullExtent_ = extent ? newEnvelope(boxOf(extent), state().reference.get()) : nullptr; });
    }
    HRESULT Prepare(int32_t, double cellWidth, double cellHeight, IEnvelope* extent) override {
        return guarded([&] {
            if (const Box2 area = boxOf(extent); usesDem() && !area.isEmpty()) groundOf(area, {cellWidth, cellHeight});
        });
    }
    HRESULT Finish() override { return S_OK; }  // the ground stays in memory for the next block
    HRESULT Prepared(int32_t, double cellWidth, double cellHeight, IEnvelope* extent, VARIANT_BOOL* prepared) override {
        return guarded([&] {
            return give(prepared, !usesDem() || grounds_.has(boxOf(extent), {cellWidth, cellHeight}));
        });
    }
    PROPERTY(VARIANT_BOOL, ApplyDEM, state().applyDem);
    PROPERTY(VARIANT_BOOL, Rigorious, state().rigorous);
    HRESULT QueryLongitudeExtent(double* minimum, double* maximum) override {
        if (!minimum || !maximum) return E_POINTER;
        *minimum = state().leftLongitude;
        *maximum = state().rightLongitude;
        return S_OK;
    }
    HRESULT PutLongitudeExtent(double minimum, double maximum) override {
        state().leftLongitude = minimum;
        state().rightLongitude = maximum;
        return S_OK;
    }

    HRESULT get_ConstantZ(double* z) override { return give(z, state().constantZ); }
    // A constant height replaces the requirement of an elevation raster.
    HRESULT put_ConstantZ(double z) override {
        if (z == state().constantZ) return S_OK;
        return state().constantZ = z, this->put_RequireDEM(VARIANT_FALSE);
    }
    HRESULT get_ZFactor(double* factor) override { return give(factor, state().zFactor); }
    HRESULT put_ZFactor(double factor) override { return state().zFactor = factor, forgetGround(); }
    HRESULT get_ZOffset(double* offset) override { return give(offset, state().zOffset); }
    HRESULT put_ZOffset(double offset) override { return state().zOffset = offset, forgetGround(); }
    HRESULT get_DEM(IRaster** dem) override { return give(dem, state().dem); }
    HRESULT putref_DEM(IRaster* dem) override { return state().dem = Ref(dem), forgetGround(); }
    PROPERTY(VARIANT_BOOL, RequireDEM, state().requireDem);
    HRESULT get_CorrectGeoid(VARIANT_BOOL* correct) override { return give(correct, state().correctGeoid); }
    HRESULT put_CorrectGeoid(VARIANT_BOOL correct) override {
        return state().correctGeoid = correct != VARIANT_FALSE, forgetGround();
    }
    PROPERTY(double, MinimumZ, state().minimumZ);
    PROPERTY(double, MaximumZ, state().maximumZ);
    HRESULT ComputeMinimumMaximumZ(IEnvelope* area, double cellWidth, double cellHeight) override {
        if (!area) return E_INVALIDARG;
        return guarded([&] {
            const Box2 box = boxOf(area);
            if (usesDem() && box.isEmpty()) return;  // no ground lies below it, so a later area is still to be measured
            state().minimumZ = state().maximumZ = state().constantZ;
            if (!usesDem()) return;
            const auto [lowest, highest] = groundOf(box, {cellWidth, cellHeight})->heightsIn(box);
            if (lowest != noHeight) {
                state().minimumZ = lowest;
                state().maximumZ = highest;
            }
        });
    }
    HRESULT ImageToMap(int32_t count, WKSPointZ* points) override {
        return Transform3D(TransformForward, count, points);
    }
    HRESULT MapToImage(int32_t count, WKSPointZ* points) override {
        return Transform3D(TransformReverse, count, points);
    }
    HRESULT GetNearestZ(double x, double y, double* z) override { return giveZ({x, y}, z, &Ground::nearestHeight); }
    HRESULT Resect(IPointCollection*, IPointCollection*) override { return E_NOTIMPL; }

protected:
    auto& state() { return this->self().state; }
    bool isIdentity() override { return state().requireDem && !state().dem; }
    bool usesDem() { return state().dem && state().applyDem; }
    HRESULT forgetGround() { return grounds_.clear(), S_OK; }

    std::shared_ptr<const Ground> groundOf(const Box2& area, CellSize cell = {}) {
        return grounds_.groundFor(area, cell, [&](const Box2& wanted) { return readGround(wanted, cell); });
    }
    // The ground under all points that aren't not-a-number, with a margin of `more` times its size on each side.
    std::shared_ptr<const Ground> groundUnder(std::span<const WKSPointZ> points, double more = 0) {
        Box2 area;
        for (const WKSPointZ& p : points)
            if (std::isfinite(p.x) && std::isfinite(p.y)) area.add(Coord{p.x, p.y});
        return area.isEmpty() ? nullptr : groundOf(area.grown(more * area.width(), more * area.height()));
    }

    // Moves longitudes into the range around `around`, so that places on both sides of the date line are near each
    // other and little ground is read for them. If `around` is not-a-number, it is set to the first longitude.
    void joinTurns(std::span<WKSPointZ> places, double& around) {
        if (!systemOf(state().reference.get()).isGeographic()) return;
        for (WKSPointZ& p : places) {
            if (std::isnan(around) && std::isfinite(p.x)) around = p.x;
            if (const double away = p.x - around; std::fabs(away) > 180) p.x -= 360 * std::round(away / 360);
        }
    }

    void joinScene(std::span<WKSPointZ> places) {
        if (systemOf(state().reference.get()).isGeographic()) joinOverDateLine(places);
    }

    HRESULT movePoints(vexaTransformDirection direction, std::span<Coord> points) override {
        std::vector<WKSPointZ> high;
        high.reserve(points.size());
        for (const Coord p : points) high.push_back({p.x, p.y, noHeight});
        moveWithHeights(direction, high);
        for (size_t i = 0; i < points.size(); ++i) points[i] = {high[i].x, high[i].y};
        return S_OK;
    }

    // Points with heights keep them; the others are put on the ground.
    virtual void moveWithHeights(vexaTransformDirection direction, std::span<WKSPointZ> points) {
        const Self& model = this->self();
        double nearLongitude = NAN;
        if (!usesDem()) {
            for (WKSPointZ& p : points)
                if (!isHeight(p.z)) p.z = state().constantZ;
            model.move(direction, points);
            if (direction == TransformForward) joinScene(points);
        } else if (direction == TransformForward) {
            const auto toHeight = [&](std::span<WKSPointZ> rays) {
                model.move(direction, rays);
                joinTurns(rays, nearLongitude);
            };
            std::vector<WKSPointZ> levelPoints;
            const auto groundAtLevel = [&](double height) {
                levelPoints.assign(points.begin(), points.end());
                for (WKSPointZ& p : levelPoints)
                    if (!isHeight(p.z)) p.z = height;
                toHeight(levelPoints);
                return groundUnder(levelPoints, 1 / 16.0);  // elevations will move the points
            };
            auto ground = groundAtLevel(state().constantZ);
            // Rays that meet the raster's ground may seem to miss it when the constant height is far from the true one.
            if (ground && isHeight(ground->heightBeside())) {
                const std::vector<WKSPointZ> level = levelPoints;
                ground = groundAtLevel(ground->heightBeside());
                if (!ground || !isHeight(ground->minHeight())) levelPoints = level;
            }
            double sensorHeight = INFINITY;
            if constexpr (requires { model.sensorHeight(); }) sensorHeight = model.sensorHeight();
            if (std::isfinite(sensorHeight) &&
                !(ground && isHeight(ground->minHeight()) && ground->minHeight() < sensorHeight)) {
                // The constant height is above the sensor, or the rays reach it only beyond the edge of the elevation
                // raster or far inside a hill. The ground is looked for all the way from the sensor.
                std::vector<WKSPointZ> searched = levelPoints;
                for (const double beside : {-1, 1}) {  // rays fall or rise
                    std::vector<WKSPointZ> starts(points.begin(), points.end());
                    for (WKSPointZ& p : starts) p.z = sensorHeight + beside;
                    toHeight(starts);
                    searched.insert(searched.end(), starts.begin(), starts.end());
                }
                ground = groundUnder(searched);
            }
            for (int reads = 0; ground && isHeight(ground->minHeight()) && reads < 8; ++reads) {
                levelPoints.assign(points.begin(), points.end());
                Box2 area = followToGround(levelPoints, *ground, toHeight, sensorHeight);
                if (area.isEmpty()) break;
                area.add(ground->grid().extent());
                ground = groundOf(area);
            }
            joinScene(levelPoints);
            std::copy(levelPoints.begin(), levelPoints.end(), points.begin());
        } else {
            joinTurns(points, nearLongitude);
            if (const auto ground = groundUnder(points)) ground->lift(points);
            model.move(direction, points);
        }
    }

private:
    std::shared_ptr<const Ground> readGround(const Box2& area, CellSize cell) {
        GroundScale scale{state().zFactor, state().zOffset, state().correctGeoid};
        if constexpr (requires(const Self& model) { model.metresPerHeight(); })
            scale.unit = this->self().metresPerHeight();
        return Ground::readArea(state().dem.get(), area, cell, state().reference.get(), scale);
    }
    HRESULT giveZ(Coord place, double* z, double (Ground::*height)(Coord) const) {
        if (!z) return E_POINTER;
        return guarded([&] {
            *z = usesDem() ? (groundOf({place.x, place.y, place.x, place.y}).get()->*height)(place) : state().constantZ;
            return *z == noHeight ? S_FALSE : S_OK;
        });
    }
    Grounds grounds_;
    Ref<IEnvelope> fullExtent_;
};

}  // namespace vexa
