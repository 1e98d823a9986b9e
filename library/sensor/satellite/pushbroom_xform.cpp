// PushbroomXform: pushbroom scanners as a transform for hosts, and the rational polynomials (RPC) that replace the
// model in stored texts.
#include "sensor/satellite/pushbroom.h"
#include "sensor/satellite/scanner_part.h"
#include "sensor/satellite/scene_ground.h"

#include <atomic>

namespace vexa {
namespace {

// What is stored of a transform: the scene as it was put, and the polynomials derived from it.
// After loading from XML or JSON only the polynomials are there, and isDescribed tells the two
// cases apart.
struct PushbroomState : SensorState {
    PushbroomScene scene;
    double minHeight = -500, maxHeight = 1500;
    ScenePolynomials polynomials;
    bool isFitted = false;  // the polynomials belong to the present scene

    PushbroomState() {
        reference = newReference(SpatialReference::fromCode(4326, SpatialReference::ellipsoidalHeights));
        // The middle of the default heights from -500 to 1500; the setters for heights keep this
        // relation.
        constantZ = 500;
    }

    // XML and JSON hold the polynomials, not the scene.
    void fields(auto& a) {
        ScenePolynomials polynomialsToStore = polynomials;
        int32_t isReady = isFitted;
        // Writing needs polynomials that belong to the present scene, so they are fitted first if
        // necessary. The result goes into a local copy, which leaves the state unchanged by
        // saving. Reading skips this step.
        if (!a.reading && (a.stream || a.text)) {
            try {
                polynomialsToStore = fit();
                isReady = true;
            } catch (const Failure&) {}  // an incomplete scene is stored with the polynomials that it had
        }
        if constexpr (std::remove_reference_t<decltype(a)>::stream) {
            // These fields have no names, so their order is the format: reading and writing run
            // through the same lines, and moving one would make stored streams unreadable.
            a("", isReady);
            sceneFields(a);
            a("", polynomialsToStore.toImage.values);
            a("", polynomialsToStore.toMap.values);
        }
        a("SpatialReference", reference, {.forms = inText, .type = "SpatialReference"});
        a("ConstantZ", constantZ);
        a("ZFactor", zFactor);
        a("ZOffset", zOffset);
        a("CorrectGeoid", as<int16_t>(correctGeoid));
        a("RequireDEM", as<int16_t>(requireDem));
        a("RPC", polynomialsToStore.toImage.values, {.forms = inText});
        groundField(a, dem, 2);
        if (!a.reading) return;
        polynomials = polynomialsToStore;
        // Texts hold just the polynomials from ground to image. Without the opposite ones the pair
        // isn't complete and doesn't count as fitted.
        isFitted = isReady != 0 && polynomialsToStore.toMap.isSet();
    }

    ScenePolynomials fit() const {
        // Without a scene there is nothing to fit, and polynomials loaded from a text are returned
        // as they are. Otherwise the constructor of Pushbroom raises a failure for an incomplete
        // scene. Nothing is stored here; fittedPolynomials does that.
        if (isFitted || !scene.isDescribed()) return polynomials;
        const Pushbroom model(scene);
        return model.fit(model.pairs(minHeight, maxHeight));
    }

private:
    void sceneFields(auto& a) {
        auto places = static_cast<int32_t>(scene.positions.size() / 3),
             turns = static_cast<int32_t>(scene.attitudes.size() / 4);
        for (double* number : {&scene.firstLineTime, &scene.lineRate, &scene.orbitStart, &scene.orbitStep,
                               &scene.attitudeStart, &scene.attitudeStep, &scene.focalLength})
            a("", *number);
        a("", scene.alignmentOffset);
        a("", scene.alignment);
        a("", scene.lineTimeCount);
        a("", scene.lineTimeBase);
        a("", scene.lineTimes);
        a("", minHeight);
        a("", maxHeight);
        a("", scene.rows);
        a("", scene.columns);
        for (double* number : {&scene.offsetX, &scene.offsetY, &scene.rotation, &scene.pixelSize}) a("", *number);
        a("", places);
        a("", NumberList{scene.positions});
        a("", NumberList{scene.velocities});
        a("", turns);
        a("", NumberList{scene.attitudes});
        // lineTimes has room for three pairs, and QueryLineTimes copies as many as this count
        // says, so a larger number from a stream must not get through.
        if (scene.lineTimeCount < 0 || scene.lineTimeCount > 3)
            fail(E_FAIL, "The scene has more than three measured lines.");
        // The counts are stored beside the arrays and must agree with them after reading. A
        // negative count becomes a huge size_t and fails too. When writing, the check refuses
        // arrays that aren't whole triples or quadruples.
        if (3 * size_t(places) != scene.positions.size() || 4 * size_t(turns) != scene.attitudes.size() ||
            scene.velocities.size() != scene.positions.size())
            fail(E_FAIL, "The satellite's places or attitudes are of another number than stored.");
    }
};

// Setters go through put, which marks the polynomials as outdated and drops the cached model. The
// next use builds the model from the scene again, so an impossible combination of values is
// reported there and not by the setter.
class PushbroomXform final : public SensorXformClass<PushbroomXform, IPushbroomXform, NamedXform<PushbroomXform>> {
public:
    static constexpr Guid clsid = classes::PushbroomXform;
    static constexpr auto className = "PushbroomXform";
    static constexpr Versions versions{-1, -1, 1, 1, 1, 2};
    using VersionWord = int32_t;
    using State = PushbroomState;
    State state;

    // The model and the domains are both derived from the scene and would describe the old one if
    // they were kept after a change.
    void afterStateChange() { model_.store(nullptr), state.domains = nullptr; }

    void move(vexaTransformDirection direction, std::span<WKSPointZ> points) const {
        if (direction != TransformForward && direction != TransformReverse)
            fail(E_INVALIDARG, "The direction is neither forward nor reverse.");
        // A transform loaded from a text has no scene and answers from its polynomials instead.
        if (!state.scene.isDescribed()) {
            const RpcModel& rpc = state.polynomials.toImage;
            if (!rpc.isSet()) fail(E_INVALIDARG, "The scene isn't described yet.");
            return direction == TransformForward ? rpc.toMap(points) : rpc.toImage(points);
        }
        // The shared pointer is held for the whole loop, so the model stays alive even if the
        // cache is emptied meanwhile.
        const auto scene = model();
        for (WKSPointZ& p : points) {
            if (std::isnan(p.x)) continue;
            const auto moved = direction == TransformForward ? scene->toGround({p.x, p.y}, p.z) : scene->toImage(p);
            // A point that can't be transformed becomes NaN but keeps its height, and the
            // remaining points are still processed. Points that arrive as NaN are skipped above.
            p = moved ? WKSPointZ{moved->x, moved->y, p.z} : WKSPointZ{NAN, NAN, p.z};
        }
    }

    HRESULT putref_SpatialReference(ISpatialReference*) override { return E_INVALIDARG; }
    HRESULT put_ConstantZ(double z) override {
        if (z == state.constantZ) return S_OK;
        // The range of heights keeps its width and moves to the new middle: -500 to 1500 with z =
        // 200 becomes -800 to 1200.
        const double half = (state.maxHeight - state.minHeight) / 2;
        state.minHeight = z - half;
        state.maxHeight = z + half;
        return SensorXform::put_ConstantZ(z);
    }
    HRESULT get_Domains(IGeometryCollection** domains) override {
        return guarded([&] {
            const Coord size = state.scene.isDescribed() ? Coord(state.scene.columns, state.scene.rows)
                                                         : state.polynomials.toImage.imageSize();
            // Computed on first demand and kept until afterStateChange. Columns that were never
            // put are -1, so no ground is computed for them.
            if (!state.domains && size.x > 0) state.domains = groundOfScene(*this, size, state.reference.get());
            return give(domains, state.domains);
        });
    }

    // ---- the scene
    HRESULT PutHeightRange(double minimumZ, double maximumZ) override {
        // The comparison also refuses NaN and an empty range. The constant height follows as the
        // middle.
        return put(minimumZ < maximumZ, [&] {
            state.minHeight = minimumZ;
            state.maxHeight = maximumZ;
            state.constantZ = (minimumZ + maximumZ) / 2;
        });
    }
    HRESULT PutEphemeris(int32_t count, double startTime, double interval, IDoubleArray* positions,
                         IDoubleArray* velocities) override {
        if (!positions || !velocities) return E_INVALIDARG;
        return guarded([&] {
            // The arrays are copied before the state is touched, so a failure while reading them
            // leaves the old orbit in place.
            std::vector<double> places = valuesOf(positions), speeds = valuesOf(velocities);
            // Three numbers for each place: 7 places need 21 positions and 21 velocities. The test
            // of count comes first, so a negative one never reaches the conversion to size_t.
            return put(count >= 5 && places.size() == 3 * size_t(count) && speeds.size() == places.size(), [&] {
                state.scene.orbitStart = startTime;
                state.scene.orbitStep = interval;
                state.scene.positions = std::move(places);
                state.scene.velocities = std::move(speeds);
            });
        });
    }
    HRESULT PutAttitude(int32_t count, double startTime, double interval, IDoubleArray* quaternions) override {
        if (!quaternions) return E_INVALIDARG;
        return guarded([&] {
            std::vector<double> turns = valuesOf(quaternions);
            return put(count >= 5 && turns.size() == 4 * size_t(count), [&] {
                state.scene.attitudeStart = startTime;
                state.scene.attitudeStep = interval;
                state.scene.attitudes = std::move(turns);
            });
        });
    }
    HRESULT PutSensorAlignment(const double* offset, const double* quaternion) override {
        // Checks just the pointers. A quaternion of length zero is refused later by the
        // constructor of Pushbroom.
        return put(offset && quaternion, [&] {
            std::copy_n(offset, 3, state.scene.alignmentOffset.begin());
            std::copy_n(quaternion, 4, state.scene.alignment.begin());
        });
    }
    HRESULT PutImageTiming(int32_t rows, int32_t columns, double firstLineTime, double lineRate) override {
        return put(rows >= 1 && columns >= 1 && firstLineTime > 0 && lineRate > 0, [&] {
            state.scene.rows = rows;
            state.scene.columns = columns;
            state.scene.firstLineTime = firstLineTime;
            state.scene.lineRate = lineRate;
        });
    }
    HRESULT PutCameraGeometry(double focalLength, double pixelSize, double offsetX, double offsetY,
                              double detectorRotation) override {
        return put(focalLength > 0 && pixelSize > 0, [&] {
            state.scene.focalLength = focalLength;
            state.scene.pixelSize = pixelSize;
            state.scene.offsetX = offsetX;
            state.scene.offsetY = offsetY;
            state.scene.rotation = detectorRotation;
        });
    }
    HRESULT PutLineTimes(int32_t count, double lineTimeBase, const double* pairs) override {
        return put(count >= 2 && pairs, [&] {
            auto& keptTimes = state.scene.lineTimes;
            state.scene.lineTimeBase = lineTimeBase;
            // Of more than three pairs the first, the middle and the last are kept. With count = 5
            // these are pairs 0, 2 and 4: the first copy also brings in pair 1, which the middle
            // one then overwrites. With count = 2 the third slot keeps old numbers, which aren't
            // read because the stored count is 2.
            state.scene.lineTimeCount = std::min(count, 3);
            std::copy_n(pairs, 4, keptTimes.begin());
            if (count == 2) return;
            std::copy_n(pairs + 2 * (count / 2), 2, keptTimes.begin() + 2);
            std::copy_n(pairs + 2 * (size_t(count) - 1), 2, keptTimes.begin() + 4);
        });
    }

    HRESULT QueryLineTimes(int32_t* count, double* lineTimeBase, double* pairs) override {
        if (!count || !lineTimeBase || !pairs) return E_INVALIDARG;
        *count = state.scene.lineTimeCount;
        *lineTimeBase = state.scene.lineTimeBase;
        // The caller's array needs room for two numbers per pair, so six at most.
        std::copy_n(state.scene.lineTimes.begin(), 2 * *count, pairs);
        return S_OK;
    }
    HRESULT QueryHeightRange(double* minimumZ, double* maximumZ) override {
        if (!minimumZ || !maximumZ) return E_INVALIDARG;
        *minimumZ = state.minHeight;
        *maximumZ = state.maxHeight;
        return S_OK;
    }
    HRESULT QueryEphemeris(int32_t* count, double* startTime, double* interval, IDoubleArray** positions,
                           IDoubleArray** velocities) override {
        if (!count || !startTime || !interval || !positions || !velocities) return E_INVALIDARG;
        *count = 0;
        if (state.scene.positions.empty()) return E_FAIL;
        return guarded([&] {
            // Both arrays are made before an output is written; if that fails, count is still 0.
            const auto places = newDoubleArray(state.scene.positions), speeds = newDoubleArray(state.scene.velocities);
            *count = static_cast<int32_t>(state.scene.positions.size() / 3);
            *startTime = state.scene.orbitStart;
            *interval = state.scene.orbitStep;
            give(positions, places);
            give(velocities, speeds);
        });
    }
    HRESULT QueryAttitude(int32_t* count, double* startTime, double* interval, IDoubleArray** quaternions) override {
        if (!count || !startTime || !interval || !quaternions) return E_INVALIDARG;
        *count = 0;
        if (state.scene.attitudes.empty()) return E_FAIL;
        return guarded([&] {
            give(quaternions, newDoubleArray(state.scene.attitudes));
            *count = static_cast<int32_t>(state.scene.attitudes.size() / 4);
            *startTime = state.scene.attitudeStart;
            *interval = state.scene.attitudeStep;
        });
    }
    HRESULT QuerySensorAlignment(double* offset, double* quaternion) override {
        if (!offset || !quaternion) return E_INVALIDARG;
        std::ranges::copy(state.scene.alignmentOffset, offset);
        std::ranges::copy(state.scene.alignment, quaternion);
        return S_OK;
    }
    HRESULT QueryImageTiming(int32_t* rows, int32_t* columns, double* firstLineTime, double* lineRate) override {
        // Numbers that were never put come back as -1 with S_OK, whereas QueryEphemeris and
        // QueryAttitude fail without data.
        if (!rows || !columns || !firstLineTime || !lineRate) return E_INVALIDARG;
        *rows = state.scene.rows;
        *columns = state.scene.columns;
        *firstLineTime = state.scene.firstLineTime;
        *lineRate = state.scene.lineRate;
        return S_OK;
    }
    HRESULT QueryCameraGeometry(double* focalLength, double* pixelSize, double* offsetX, double* offsetY,
                                double* detectorRotation) override {
        if (!focalLength || !pixelSize || !offsetX || !offsetY || !detectorRotation) return E_INVALIDARG;
        *focalLength = state.scene.focalLength;
        *pixelSize = state.scene.pixelSize;
        *offsetX = state.scene.offsetX;
        *offsetY = state.scene.offsetY;
        *detectorRotation = state.scene.rotation;
        return S_OK;
    }

    // ---- the scene's rational polynomials
    HRESULT ComputeModel(int32_t* pointCount, double** groundPoints, double** imagePoints) override {
        return guarded([&] {
            const auto scene = model();
            const Pushbroom::Pairs pairs = scene->pairs(state.minHeight, state.maxHeight);
            // The fit is done anew on every call and kept in the state, even when the caller
            // passes no pointers for the points and wants nothing but the computation.
            state.polynomials = scene->fit(pairs);
            state.isFitted = true;
            if (!pointCount || !groundPoints || !imagePoints) return;
            const size_t count = pairs.ground.size();
            // Until both allocations and the copying are done the arrays belong to the unique
            // pointers, so a failure frees them. After release the caller owns them and has to use
            // delete[].
            auto ground = std::make_unique<double[]>(3 * count), image = std::make_unique<double[]>(2 * count);
            for (size_t i = 0; i < count; ++i) {
                const auto& [x, y, z] = pairs.ground[i];
                ground[3 * i] = x;
                ground[3 * i + 1] = y;
                ground[3 * i + 2] = z;
                image[2 * i] = pairs.image[i].x;
                // Hosts get the line as a positive number, while the model counts y downwards as
                // negative.
                image[2 * i + 1] = -pairs.image[i].y;
            }
            *pointCount = static_cast<int32_t>(count);
            *groundPoints = ground.release();
            *imagePoints = image.release();
        });
    }
    HRESULT CreateRPCXform(IGeodataXform** rpcXform) override {
        if (!rpcXform) return E_POINTER;
        const HRESULT result = guarded([&] {
            if (!fittedPolynomials().toImage.isSet()) fail(E_PENDING, "The scene isn't described yet.");
            const auto made = create<IRPCXform>(classes::RPCXform);
            check(made->PutCoefficients(fittedPolynomials().toImage.values.data()));
            check(made.query<ISensorXform>()->put_ConstantZ(state.constantZ));
            return give(rpcXform, made);
        });
        return result == S_OK ? S_OK : E_POINTER;  // callers know no other error code
    }
    HRESULT QueryRPC(double* groundToImage, double* imageToGround) override {
        if (!groundToImage || !imageToGround) return E_INVALIDARG;
        const HRESULT result = guarded([&] {
            const ScenePolynomials& both = fittedPolynomials();
            // A transform loaded from a text has polynomials for one direction only and fails
            // here, while CreateRPCXform needs just that direction and succeeds.
            if (!both.toMap.isSet()) fail(E_PENDING, "The scene isn't described yet.");
            std::ranges::copy(both.toImage.values, groundToImage);
            std::ranges::copy(both.toMap.values, imageToGround);
        });
        return result == S_OK ? S_OK : E_FAIL;
    }

private:
    // Stores the values only if they are valid, so a refused call changes nothing. The polynomials
    // stay in the state as outdated ones; saving falls back on them when the new scene is still
    // incomplete.
    HRESULT put(bool valid, const auto& store) {
        if (!valid) return E_INVALIDARG;
        store();
        state.isFitted = false;
        return afterStateChange(), S_OK;
    }
    const ScenePolynomials& fittedPolynomials() {
        // Fits on first demand. If the fit raises a failure, isFitted stays false and the next
        // call tries again. Without a scene the result may be unset, which is why callers test
        // isSet.
        if (!state.isFitted && state.scene.isDescribed()) {
            state.polynomials = state.fit();
            state.isFitted = true;
        }
        return state.polynomials;
    }
    std::shared_ptr<const Pushbroom> model() const {
        std::shared_ptr<const Pushbroom> ready = model_.load();
        // Two threads may both find the cache empty and each build a model. Both models come from
        // the same scene, so it doesn't matter which one stays. If the constructor raises a
        // failure, the cache stays empty.
        if (!ready) model_.store(ready = std::make_shared<const Pushbroom>(state.scene));
        return ready;
    }
    // Mutable because transforming is const but fills this cache, and atomic because several
    // threads may do so at once.
    mutable std::atomic<std::shared_ptr<const Pushbroom>> model_;
};
REGISTER_CLASS(PushbroomXform);

}  // namespace
}  // namespace vexa
