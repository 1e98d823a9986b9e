// RDXform: the range-Doppler model as a transform for hosts. Properties are kept as the objects that callers hand in.
// The model is made from them when points are first moved, and again after each change.
#include <vexa/satellite.h>
#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/raster_core/stored_raster.h"
#include "sensor/radar/radar_image.h"
#include "xform/control_points.h"
#include "xform/xform_class.h"

namespace vexa {
namespace {

std::vector<Geocentric> vectorsOf(IPointCollection* points) {
    if (!points) return {};
    std::vector<Geocentric> vectors;
    for (const WKSPointZ& p : highPointsOf(points)) vectors.push_back({p.x, p.y, p.z});
    return vectors;
}
Ref<IPointCollection> newVectors(const std::vector<Geocentric>& vectors) {
    std::vector<WKSPointZ> places;
    for (const Geocentric& v : vectors) places.push_back({v[0], v[1], v[2]});
    const auto points = create<IPointCollectionZ>(classes::Multipoint);
    check(points->SetPoints(static_cast<int32_t>(places.size()), places.data()));
    return points.query<IPointCollection>();
}

struct RdState : SensorState {
    Ref<IGeodataXform> forward;
    SarProduct product;  // without its lists, which are the callers' objects below
    Ref<IPointCollection> positions, velocities;
    Ref<IDoubleArray> times, conversionTimes, groundOrigins, slantOrigins;
    Ref<IArray> toGround, toSlant;
    Ref<IPoint> target;

    RdState() { reference = newReference(SpatialReference::fromCode(4326, SpatialReference::ellipsoidalHeights)); }

    void fields(auto& a) {
        a("SpatialReference", reference, {.forms = inText, .type = "SpatialReference"});
        a("ForwardXform", forward, {.forms = inStream, .shared = true});
        a("ConstantZ", constantZ);
        a("ZFactor", zFactor);
        a("ZOffset", zOffset);
        a("CorrectGeoid", as<int16_t>(correctGeoid));
        a("RequireDEM", as<int16_t>(requireDem));
        if (a.reading || forward) a("ForwardXform", forward, {.forms = inText, .shared = true, .type = "GeodataXform"});
        groundField(a, dem, 2);
        if (a.text) modelInText(a);
        const auto model = [&](auto& value, int since = 1) {
            a("", value, {.since = since, .forms = inStream, .shared = true});
        };
        const auto list = [&](Ref<IArray>& objects, int since) {
            std::vector<Ref<IUnknown>> items = objectsOf<IUnknown>(objects.get());
            model(items, since);
            if (!a.reading || a.version < since) return;
            objects = newArray();
            for (const auto& item : items) check(objects->Add(item.get()));
        };
        model(product.radarFrequency);
        model(product.azimuthTimeInterval);
        model(product.rangePixelSpacing);
        model(product.firstLineTime);
        model(product.lastLineTime);
        model(product.rows);
        model(product.columns);
        model(positions);
        model(velocities);
        model(times);
        model(conversionTimes);
        model(groundOrigins);
        model(slantOrigins);
        if (a.stream) list(toGround, 1);
        model(product.productType, 3);
        model(product.slantRangeTime, 3);
        model(product.lineTimeOrdering, 4);
        model(product.pixelTimeOrdering, 4);
        if (a.stream) list(toSlant, 4);
        model(product.missionId, 4);
        model(product.inflationHeight, 4);
        model(target, 4);
        model(reference, 4);
    }
    // Writes the model into texts. Versions that don't know this element skip it.
    void modelInText(auto& a) {
        if (!a.reading && !positions) return;
        SarProduct all = a.reading ? SarProduct() : completeProduct();
        if (a("Model", all) && a.reading) take(all);
    }

    SarProduct completeProduct() const {
        SarProduct completed = product;
        completed.orbitTimes = valuesOf(times.get());
        completed.orbitPositions = vectorsOf(positions.get());
        completed.orbitVelocities = vectorsOf(velocities.get());
        if (target) {
            Geocentric place{};
            check(target->QueryCoords(&place[0], &place[1]));
            check(target->get_Z(&place[2]));
            completed.targetPosition = place;
        }
        const auto records = valuesOf(conversionTimes.get()), ground = valuesOf(groundOrigins.get()),
                   slant = valuesOf(slantOrigins.get());
        const auto there = objectsOf<IDoubleArray>(toGround.get()), back = objectsOf<IDoubleArray>(toSlant.get());
        if (ground.size() != records.size() || slant.size() != records.size() || there.size() != records.size() ||
            (!back.empty() && back.size() != records.size()))
            fail(E_FAIL, "The lists that tell of ground ranges have different lengths.");
        for (size_t i = 0; i < records.size(); ++i)
            completed.conversions.push_back({records[i], ground[i], slant[i], valuesOf(there[i].get()),
                                             back.empty() ? std::vector<double>() : valuesOf(back[i].get())});
        return completed;
    }
    void take(const SarProduct& completeProduct) {
        product = completeProduct;
        times = newDoubleArray(completeProduct.orbitTimes);
        positions = newVectors(completeProduct.orbitPositions);
        velocities = newVectors(completeProduct.orbitVelocities);
        if (completeProduct.targetPosition) {
            const auto& [x, y, z] = *completeProduct.targetPosition;
            target = newPoint({x, y}, z);
        }
        std::vector<double> records, ground, slant;
        toGround = newArray();
        toSlant = nullptr;
        for (const auto& record : completeProduct.conversions) {
            records.push_back(record.time);
            ground.push_back(record.groundOrigin);
            slant.push_back(record.slantOrigin);
            check(toGround->Add(newDoubleArray(record.toGround).get()));
            if (record.toSlant.empty()) continue;
            if (!toSlant) toSlant = newArray();
            check(toSlant->Add(newDoubleArray(record.toSlant).get()));
        }
        conversionTimes = newDoubleArray(records), groundOrigins = newDoubleArray(ground),
        slantOrigins = newDoubleArray(slant);
        product.orbitTimes.clear();
        product.orbitPositions.clear();
        product.orbitVelocities.clear();
        product.conversions.clear();
        product.targetPosition.reset();
    }
};

class RDXform final : public SensorXformClass<RDXform, IRDXform> {
public:
    static constexpr Guid clsid = classes::RDXform;
    static constexpr auto className = "RDXform";
    static constexpr Versions versions{-1, -1, 4};  // earlier versions don't store the product's type
    using VersionWord = int32_t;
    using State = RdState;
    State state;

    void afterStateChange() { model_.store(nullptr); }

    // ---- the model's properties
    PROPERTY(BSTR, ProductType, state.product.productType);
    PROPERTY(BSTR, MissionId, state.product.missionId);
    PROPERTY(BSTR, LineTimeOrdering, state.product.lineTimeOrdering);
    PROPERTY(BSTR, PixelTimeOrdering, state.product.pixelTimeOrdering);
    PROPERTY_OBJECT(IPointCollection, OrbitPositions, state.positions);
    PROPERTY_OBJECT(IDoubleArray, OrbitTimes, state.times);
    PROPERTY_OBJECT(IPointCollection, OrbitVelocities, state.velocities);
    PROPERTY(double, RadarFrequency, state.product.radarFrequency);
    PROPERTY(double, InflationHeight, state.product.inflationHeight);
    PROPERTY(double, AzimuthTimeInterval, state.product.azimuthTimeInterval);
    PROPERTY(double, FirstLineTime, state.product.firstLineTime);
    PROPERTY(double, LastLineTime, state.product.lastLineTime);
    PROPERTY(int32_t, Rows, state.product.rows);
    PROPERTY(int32_t, Cols, state.product.columns);
    PROPERTY(double, RangePixelSpacing, state.product.rangePixelSpacing);
    PROPERTY_OBJECT(IPoint, TargetPosition, state.target);
    PROPERTY_OBJECT(IDoubleArray, ConversionAzimuthTimes, state.conversionTimes);
    PROPERTY_OBJECT(IDoubleArray, GroundRangeOrigins, state.groundOrigins);
    PROPERTY_OBJECT(IDoubleArray, SlantRangeOrigins, state.slantOrigins);
    PROPERTY_OBJECT(IArray, SlantToGroundCoefficients, state.toGround);
    PROPERTY_OBJECT(IArray, GroundToSlantCoefficients, state.toSlant);
    PROPERTY(double, SlantRangeTime, state.product.slantRangeTime);
    PROPERTY_OBJECT(IGeodataXform, ForwardXform, state.forward);

    HRESULT InitFromKeyProperties(IRasterKeyProperties* properties) override {
        if (!properties) return E_INVALIDARG;
        return guarded([&] {
            const SarProduct product = SarProduct::fromProperties([&](const std::string& name) -> Json {
                Variant value;
                if (properties->GetProperty(Bstr("SAR_Product_" + name), value.out()) != S_OK) return {};
                if (const auto array = value.object<IJSONArray>()) return jsonOf(array.get());
                if (const auto object = value.object<IJSONObject>()) return jsonOf(object.get());
                if (value.type() == VT_BSTR) {
                    const std::string text = value.text();
                    // In files, lists and records are stored as JSON texts.
                    return text.starts_with('[') || text.starts_with('{') ? parseJson(text) : Json(text);
                }
                return value.empty() ? Json() : Json(value.as<double>());
            });
            product.scene();  // raises for unusable values
            state.take(product);
            afterStateChange();
        });
    }

    // ---- points
    HRESULT DefineForwardXform(IEnvelope* extent) override {
        return guarded([&] {
            Ref<IGeodataXform> simpler;
            const auto helper = create<IRasterXformHelper2>(classes::RasterXformHelper);
            const HRESULT result = helper->ApproximateAffine(this, extent, simpler.out());
            if (result == S_OK) putref_ForwardXform(simpler.get());
            return result;
        });
    }
    HRESULT CreateRPCApproximation(IEnvelope* extent, int32_t count, IGeodataXform** xform) override {
        return guarded([&] {
            return create<IRasterXformHelper2>(classes::RasterXformHelper)->ApproximateRPC(this, extent, count, xform);
        });
    }
    HRESULT Transform3D(vexaTransformDirection direction, int32_t count, WKSPointZ* points) override {
        return Transform3DEx(direction, VARIANT_FALSE, count, points);
    }
    HRESULT Transform3DEx(vexaTransformDirection direction, VARIANT_BOOL timeAsAzimuth, int32_t count,
                          WKSPointZ* points) override {
        if (isIdentity()) return S_OK;
        if (!points || count <= 0) return S_FALSE;
        const HRESULT result = SensorXform::Transform3D(direction, count, points);
        if (result != S_OK || direction == TransformForward || !timeAsAzimuth) return result;
        const auto ready = model();
        for (WKSPointZ& p : coordsOf(count, points)) {
            if (ready->product().isSicd()) p.x = ready->model().timeOf(p.x);
            else if (!ready->product().isGeocoded()) p.y = ready->model().timeOf(-p.y);
        }
        return result;
    }

    void move(vexaTransformDirection direction, std::span<WKSPointZ> points) const {
        const auto ready = model();
        if (direction == TransformForward && !ready->product().looksRight && !ready->product().isGeocoded())
            fail(E_PENDING, "It isn't known to which side of its flight the radar looks: call DefineForwardXform.");
        ready->move(direction, points);
    }

protected:
    HRESULT movePoints(vexaTransformDirection direction, std::span<Coord> points) override {
        if (direction == TransformForward && !state.forward)
            fail(E_PENDING, "The way to the map needs a first guess: call DefineForwardXform.");
        return SensorXform::movePoints(direction, points);
    }

private:
    std::shared_ptr<const RadarImage> model() const {
        std::shared_ptr<const RadarImage> preparedModel = model_.load();
        if (preparedModel) return preparedModel;
        SarProduct product = state.completeProduct();
        if (!product.looksRight) product.looksRight = looksRight(product);
        preparedModel = std::make_shared<const RadarImage>(product, systemOf(state.reference.get()));
        model_.store(preparedModel);
        return preparedModel;
    }
    // The properties of this transform don't say to which side the antenna looks. It is found by a place that is known
    // to lie in the image.
    std::optional<bool> looksRight(const SarProduct& product) const {
        std::optional<Geocentric> visiblePlace = product.targetPosition;
        if (!visiblePlace && state.forward) {
            Coord place{(product.columns - 1) / 2.0, -(product.rows - 1) / 2.0};
            moveThrough(*state.forward, TransformForward, {&place, 1});
            const SpatialReference map = systemOf(referenceBehind(*state.forward, TransformForward).get());
            if (map.isKnown() && !map.isGeographic())
                Projection(map, SpatialReference::fromCode(4326)).apply({&place, 1});
            if (std::isfinite(place.x) && std::isfinite(place.y)) visiblePlace = toGeocentric({place.x, place.y, 0});
        }
        if (!visiblePlace) return std::nullopt;
        const Orbit::State middle = Orbit(product.orbitTimes, product.orbitPositions, product.orbitVelocities)
                                        .stateAt((product.firstLineTime + product.lastLineTime) / 2);
        return dot(minus(*visiblePlace, middle.position), cross(middle.velocity, middle.position)) > 0;
    }

    // Called by PROPERTY: what was computed from the old value is dropped.
    HRESULT keep(auto& property, const auto& value) {
        const HRESULT result = vexa::keep(property, value);
        return afterStateChange(), result;
    }

    mutable std::atomic<std::shared_ptr<const RadarImage>> model_;
};
REGISTER_CLASS(RDXform);

}  // namespace
}  // namespace vexa
