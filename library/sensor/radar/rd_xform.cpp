// RDXform: the range-Doppler model as a transform for hosts. Properties are kept as the objects that callers hand in.
// The model is made from them when points are first moved, and again after each change.
#include <vexa/satellite.h>
#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/raster_core/stored_raster.h"
#include "sensor/radar/radar_image.h"
#include "xform/xform_class.h"

namespace vexa {
namespace {

std::vector<Geocentric> vectorsOf(IPointCollection* points) {
    if (!points) return {};
    int32_t count = 0;
    check(points->get_PointCount(&count));
    std::vector<WKSPointZ> places(static_cast<size_t>(count));
    check(queryAs<IPointCollectionZ>(points)->QueryPoints(0, count, places.data()));
    std::vector<Geocentric> vectors;
    for (const WKSPointZ& p : places) vectors.push_back({p.x, p.y, p.z});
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
        SarProduct all = a.reading ? SarProduct() : whole();
        if (a("Model", all) && a.reading) take(all);
    }

    SarProduct whole() const {
        SarProduct all = product;
        all.orbitTimes = valuesOf(times.get());
        all.orbitPositions = vectorsOf(positions.get());
        all.orbitVelocities = vectorsOf(velocities.get());
        if (target) {
            Geocentric place{};
            check(target->QueryCoords(&place[0], &place[1]));
            check(target->get_Z(&place[2]));
            all.targetPosition = place;
        }
        const auto records = valuesOf(conversionTimes.get()), ground = valuesOf(groundOrigins.get()),
                   slant = valuesOf(slantOrigins.get());
        const auto there = objectsOf<IDoubleArray>(toGround.get()), back = objectsOf<IDoubleArray>(toSlant.get());
        if (ground.size() != records.size() || slant.size() != records.size() || there.size() != records.size() ||
            (!back.empty() && back.size() != records.size()))
            fail(E_FAIL, "The lists that tell of ground ranges have different lengths.");
        for (size_t i = 0; i < records.size(); ++i)
            all.conversions.push_back({records[i], ground[i], slant[i], valuesOf(there[i].get()),
                                       back.empty() ? std::vector<double>() : valuesOf(back[i].get())});
        return all;
    }
    void take(const SarProduct& all) {
        product = all;
        times = newDoubleArray(all.orbitTimes);
        positions = newVectors(all.orbitPositions);
        velocities = newVectors(all.orbitVelocities);
        if (all.targetPosition) {
            const auto& [x, y, z] = *all.targetPosition;
            target = newPoint({x, y}, z);
        }
        std::vector<double> records, ground, slant;
        toGround = newArray();
        toSlant = nullptr;
        for (const auto& record : all.conversions) {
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
    HRESULT get_ProductType(BSTR* type) override { return give(type, state.product.productType); }
    HRESULT put_ProductType(BSTR type) override { return put(state.product.productType, type); }
    HRESULT get_MissionId(BSTR* mission) override { return give(mission, state.product.missionId); }
    HRESULT put_MissionId(BSTR mission) override { return put(state.product.missionId, mission); }
    HRESULT get_LineTimeOrdering(BSTR* ordering) override { return give(ordering, state.product.lineTimeOrdering); }
    HRESULT put_LineTimeOrdering(BSTR ordering) override { return put(state.product.lineTimeOrdering, ordering); }
    HRESULT get_PixelTimeOrdering(BSTR* ordering) override { return give(ordering, state.product.pixelTimeOrdering); }
    HRESULT put_PixelTimeOrdering(BSTR ordering) override { return put(state.product.pixelTimeOrdering, ordering); }
    HRESULT get_OrbitPositions(IPointCollection** positions) override { return give(positions, state.positions); }
    HRESULT putref_OrbitPositions(IPointCollection* positions) override { return put(state.positions, positions); }
    HRESULT get_OrbitTimes(IDoubleArray** times) override { return give(times, state.times); }
    HRESULT putref_OrbitTimes(IDoubleArray* times) override { return put(state.times, times); }
    HRESULT get_OrbitVelocities(IPointCollection** velocities) override { return give(velocities, state.velocities); }
    HRESULT putref_OrbitVelocities(IPointCollection* velocities) override { return put(state.velocities, velocities); }
    HRESULT get_RadarFrequency(double* frequency) override { return give(frequency, state.product.radarFrequency); }
    HRESULT put_RadarFrequency(double frequency) override { return put(state.product.radarFrequency, frequency); }
    HRESULT get_InflationHeight(double* height) override { return give(height, state.product.inflationHeight); }
    HRESULT put_InflationHeight(double height) override { return put(state.product.inflationHeight, height); }
    HRESULT get_AzimuthTimeInterval(double* interval) override {
        return give(interval, state.product.azimuthTimeInterval);
    }
    HRESULT put_AzimuthTimeInterval(double interval) override {
        return put(state.product.azimuthTimeInterval, interval);
    }
    HRESULT get_FirstLineTime(double* time) override { return give(time, state.product.firstLineTime); }
    HRESULT put_FirstLineTime(double time) override { return put(state.product.firstLineTime, time); }
    HRESULT get_LastLineTime(double* time) override { return give(time, state.product.lastLineTime); }
    HRESULT put_LastLineTime(double time) override { return put(state.product.lastLineTime, time); }
    HRESULT get_Rows(int32_t* rows) override { return give(rows, state.product.rows); }
    HRESULT put_Rows(int32_t rows) override { return put(state.product.rows, rows); }
    HRESULT get_Cols(int32_t* columns) override { return give(columns, state.product.columns); }
    HRESULT put_Cols(int32_t columns) override { return put(state.product.columns, columns); }
    HRESULT get_RangePixelSpacing(double* spacing) override { return give(spacing, state.product.rangePixelSpacing); }
    HRESULT put_RangePixelSpacing(double spacing) override { return put(state.product.rangePixelSpacing, spacing); }
    HRESULT get_TargetPosition(IPoint** target) override { return give(target, state.target); }
    HRESULT putref_TargetPosition(IPoint* target) override { return put(state.target, target); }
    HRESULT get_ConversionAzimuthTimes(IDoubleArray** times) override { return give(times, state.conversionTimes); }
    HRESULT putref_ConversionAzimuthTimes(IDoubleArray* times) override { return put(state.conversionTimes, times); }
    HRESULT get_GroundRangeOrigins(IDoubleArray** origins) override { return give(origins, state.groundOrigins); }
    HRESULT putref_GroundRangeOrigins(IDoubleArray* origins) override { return put(state.groundOrigins, origins); }
    HRESULT get_SlantRangeOrigins(IDoubleArray** origins) override { return give(origins, state.slantOrigins); }
    HRESULT putref_SlantRangeOrigins(IDoubleArray* origins) override { return put(state.slantOrigins, origins); }
    HRESULT get_SlantToGroundCoefficients(IArray** lists) override { return give(lists, state.toGround); }
    HRESULT putref_SlantToGroundCoefficients(IArray* lists) override { return put(state.toGround, lists); }
    HRESULT get_GroundToSlantCoefficients(IArray** lists) override { return give(lists, state.toSlant); }
    HRESULT putref_GroundToSlantCoefficients(IArray* lists) override { return put(state.toSlant, lists); }
    HRESULT get_SlantRangeTime(double* time) override { return give(time, state.product.slantRangeTime); }
    HRESULT put_SlantRangeTime(double time) override { return put(state.product.slantRangeTime, time); }
    HRESULT get_ForwardXform(IGeodataXform** xform) override { return give(xform, state.forward); }
    HRESULT putref_ForwardXform(IGeodataXform* xform) override { return put(state.forward, xform); }

    HRESULT InitFromKeyProperties(IRasterKeyProperties* properties) override {
        if (!properties) return E_INVALIDARG;
        return guarded([&] {
            const SarProduct product = SarProduct::read([&](const std::string& name) -> Json {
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
        std::shared_ptr<const RadarImage> ready = model_.load();
        if (ready) return ready;
        SarProduct product = state.whole();
        if (!product.looksRight) product.looksRight = looksRight(product);
        ready = std::make_shared<const RadarImage>(product, systemOf(state.reference.get()));
        model_.store(ready);
        return ready;
    }
    // The properties of this transform don't say to which side the antenna looks. It is found by a place that is known
    // to lie in the image.
    std::optional<bool> looksRight(const SarProduct& product) const {
        std::optional<Geocentric> seen = product.targetPosition;
        if (!seen && state.forward) {
            Coord place{(product.columns - 1) / 2.0, -(product.rows - 1) / 2.0};
            moveThrough(*state.forward, TransformForward, {&place, 1});
            const SpatialReference map = systemOf(referenceBehind(*state.forward, TransformForward).get());
            if (map.isKnown() && !map.isGeographic())
                Projection(map, SpatialReference::fromCode(4326)).apply({&place, 1});
            if (std::isfinite(place.x) && std::isfinite(place.y)) seen = toGeocentric({place.x, place.y, 0});
        }
        if (!seen) return std::nullopt;
        const Orbit::State middle = Orbit(product.orbitTimes, product.orbitPositions, product.orbitVelocities)
                                        .at((product.firstLineTime + product.lastLineTime) / 2);
        return dot(minus(*seen, middle.position), cross(middle.velocity, middle.position)) > 0;
    }

    template<class T> HRESULT put(T& property, const T& value) { return property = value, afterStateChange(), S_OK; }
    template<class I> HRESULT put(Ref<I>& property, I* value) {
        return property = Ref(value), afterStateChange(), S_OK;
    }
    HRESULT put(std::string& property, BSTR value) { return property = bstrToUtf8(value), afterStateChange(), S_OK; }

    mutable std::atomic<std::shared_ptr<const RadarImage>> model_;
};
REGISTER_CLASS(RDXform);

}  // namespace
}  // namespace vexa
