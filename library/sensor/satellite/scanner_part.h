// The common part of line scanner transforms for hosts: reading the metadata, the image size, and the limits of the
// search for image points. The state of a class has `fromMetadata` (metadata to a new state), `toGround` and `guess`.
#pragma once

#include <vexa/satellite.h>
#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_core/stored_raster.h"
#include "sensor/satellite/line_scanner.h"
#include "sensor/satellite/tagged_text.h"
#include "xform/xform_class.h"

#include <filesystem>

namespace vexa {

// Stores a list of numbers as an array object.
struct NumberList {
    // Refers to a list of the state and doesn't own it, so one field list can both store the
    // numbers and load into them. It must not outlive the state.
    std::vector<double>& values;
    ~NumberList() {}  // makes the type non-trivial, so that it isn't stored as a plain value
};
// The stream holds one array object for each list; loading replaces the whole list and doesn't
// append.
inline void storeValue(StreamWriter& out, const NumberList& list) { out.object(newDoubleArray(list.values).get()); }
inline void loadValue(StreamReader& in, const NumberList& list) {
    list.values = valuesOf(in.object<IDoubleArray>().get());
}
inline void storeText(XmlElement& element, const char* name, const NumberList& list) {
    element.set(name, newDoubleArray(list.values).get());
}
// JSON gets a plain array of numbers, while XML gets an array object with its type name.
inline void storeText(JsonElement& element, const char* name, const NumberList& list) {
    element.set(name, std::span<const double>(list.values));
}
// If the element is missing, the list stays as it was and the result is false.
inline bool loadText(const XmlElement& element, const char* name, const NumberList& list) {
    Ref<IUnknown> object;
    if (!element.get(name, object, "ArrayOfDouble")) return false;
    list.values = valuesOf(object.query<IDoubleArray>().get());
    return true;
}
inline bool loadText(const JsonElement& element, const char* name, const NumberList& list) {
    return element.get(name, list.values);
}

// Collects the values of a scene's fields for hosts, which know them by their position.
struct ParameterList : FormFacts<false, inStream> {
    // The position of a value follows from the order in which a state lists its fields, so moving
    // or inserting a field there changes what hosts find at a position.
    std::vector<Variant> values;

    ParameterList() : FormFacts{INT_MAX} {}
    // Asks `has` as a stream would, so that fields meant for text alone, such as the spatial
    // reference, take no position.
    void operator()(const char*, const auto& value, FieldOptions options = {}) {
        if (has(options)) add(value);
    }
    void add(const auto& value) { values.emplace_back(value); }
    void add(const NumberList& list) { values.emplace_back(newDoubleArray(list.values)); }
    // Hosts expect flags as VARIANT_BOOL numbers, where true is -1 and not 1.
    void add(const As<int16_t, bool>& flag) { values.emplace_back(static_cast<int16_t>(flag.value ? -1 : 0)); }
};

// The lists run in parallel: entry i of the six position and velocity lists belongs to pvTime[i],
// entry i of the three angle lists to attTimes[i]. `checkTrack` verifies this for a scene read
// from metadata.
struct ScannerState : SensorState {
    int32_t jDay0 = 0, columns = 0, rows = 0, bands = 0, colOffset = 0, rowOffset = 0, numDetectors = 0,
            maxIterations = 5;
    double linePeriod = 0, interpolationThreshold = 0.02, sunAzimuth = 0, sunElevation = 0;
    // The satellite's positions and velocities at the times pvTime, and its angles at the times attTimes.
    std::vector<double> px, py, pz, vx, vy, vz, pvTime, rolls, pitches, yaws, attTimes;

    // The field list marks the reference as text only, so a state loaded from a stream keeps this
    // one.
    ScannerState() { reference = newReference(SpatialReference::fromCode(4326)); }

    void imageFields(auto& a) {
        // The counts are stored for the format's sake. When reading, they end up in these local
        // variables and are dropped, since the lists bring their own lengths.
        auto numAttTimes = static_cast<int32_t>(attTimes.size()), numPVTimes = static_cast<int32_t>(pvTime.size());
        a("SPOTcolumns", columns);
        a("SPOTrows", rows);
        a("SPOTbands", bands);
        a("numAttTimes", numAttTimes);
        a("numPVTimes", numPVTimes);
        a("colOffset", colOffset);
        a("rowOffset", rowOffset);
        a("numDetectors", numDetectors);
    }
    void trackFields(auto& a) {
        a("Px", NumberList{px});
        a("Py", NumberList{py});
        a("Pz", NumberList{pz});
        a("Vx", NumberList{vx});
        a("Vy", NumberList{vy});
        a("Vz", NumberList{vz});
        a("PVTime", NumberList{pvTime});
        a("Rolls", NumberList{rolls});
        a("Pitches", NumberList{pitches});
        a("Yaws", NumberList{yaws});
        a("AttTimes", NumberList{attTimes});
    }
    // These fields came later than the others; `firstVersion` is the version of the class's format
    // since which they exist.
    void heightFields(auto& a, int firstVersion) {
        a("SpatialReference", reference, {.forms = inText, .type = "SpatialReference"});
        a("ConstantZ", constantZ, {.since = firstVersion});
        a("ZFactor", zFactor, {.since = firstVersion});
        a("ZOffset", zOffset, {.since = firstVersion});
        a("CorrectGeoid", as<int16_t>(correctGeoid), {.since = firstVersion});
        a("RequireDEM", as<int16_t>(requireDem), {.since = firstVersion});
        groundField(a, dem, firstVersion);
    }
    // Each value is searched in a fresh copy of the text, so no search depends on where the one
    // before it ended or on the order of the tags.
    void readImage(const TaggedText& metadata) {
        sunAzimuth = TaggedText(metadata).number("<SUN_AZIMUTH>");
        sunElevation = TaggedText(metadata).number("<SUN_ELEVATION>");
        // The three sizes are looked up only behind this tag.
        const TaggedText size = TaggedText(metadata).moveBehind("<Raster_Dimensions>");
        columns = TaggedText(size).integer("<NCOLS>");
        rows = TaggedText(size).integer("<NROWS>");
        bands = TaggedText(size).integer("<NBANDS>");
    }
    // Raises E_FAIL for lists of different lengths or times that don't increase, which come from damaged files.
    void checkTrack() const {
        const size_t places = pvTime.size(), angles = attTimes.size();
        for (const auto* list : {&px, &py, &pz, &vx, &vy, &vz})
            if (list->size() != places) fail(E_FAIL, "The satellite's places and their times are of different number.");
        for (const auto* list : {&rolls, &pitches, &yaws})
            if (list->size() != angles) fail(E_FAIL, "The satellite's angles and their times are of different number.");
        // Equal neighbours are refused as well: 10, 10 fails just like 10, 9. Empty lists pass,
        // which is why `move` still asks `isSet`.
        for (const auto* times : {&pvTime, &attTimes})
            if (std::ranges::adjacent_find(*times, std::greater_equal<>()) != times->end())
                fail(E_FAIL, "The satellite's times don't follow each other.");
    }
    // Both time lists are needed, since a track without angles or angles without a track can't
    // place a line.
    bool isSet() const { return !pvTime.empty() && !attTimes.empty(); }
    // For example, 2000-01-01 is day 36526, and 36526 + 2415019 = 2451545. If jDay0 is 2451545, 30
    // seconds after that midnight gives 30, and the same time a day later 86430.
    double secondsOf(const Moment& moment) const {  // since the start of the reference day
        return (moment.day + julianOffset - jDay0) * 86400.0 + moment.seconds;
    }
    static constexpr int32_t julianOffset = 2415019;  // from days since 1899-12-30 to the Julian day number
};

// The path of "metadata.dim" in a folder. Suppliers write it in upper or lower case.
inline std::string metadataIn(const std::string& folder) {
    // Returns the name as the folder spells it, since file systems may distinguish case. If
    // several spellings exist, the first one met is taken, and the order of a directory_iterator
    // is unspecified.
    for (const auto& entry : std::filesystem::directory_iterator(folder))
        if (const std::string name = entry.path().filename().string(); equalNoCase(name, "metadata.dim"))
            return joinPath(folder, name);
    fail(E_FAIL, "The folder " + folder + " has no metadata.dim.");
}

// `Self` provides the state with its geometry; this part fills it in Initialize and moves points
// with it. Before Initialize or loading there is no scene, and moves fail.
template<class Self, class Lead> struct ScannerPart : SensorXform<Self, Lead>, ICustomXform {
    using Interfaces = Answers<SensorXform<Self, Lead>, ICustomXform>;

    // Accepts the metadata file or its folder; the second argument is ignored. The new state is
    // built and checked aside, so a damaged file leaves the current scene untouched.
    HRESULT Initialize(BSTR path, BSTR) override {
        if (!path) return E_INVALIDARG;
        return guarded([&] {
            std::string file = bstrToUtf8(path);
            if (std::filesystem::is_directory(file)) file = metadataIn(file);
            typename Self::State fresh = Self::State::fromMetadata(readFile(file));
            fresh.checkTrack();
            // Assigns only the SensorState part, so that the reference, the height settings and
            // the DEM which a host has set survive the change of scene. The two search limits
            // belong to ScannerState and are carried over one by one. This must happen before the
            // move below replaces the old state.
            static_cast<SensorState&>(fresh) = state();
            fresh.maxIterations = state().maxIterations;
            fresh.interpolationThreshold = state().interpolationThreshold;
            state() = std::move(fresh);
            // The assignment above also brought the domains of the previous scene along, which
            // don't fit the new one.
            state().domains = nullptr;
        });
    }
    HRESULT get_Approximation(VARIANT_BOOL* approximation) override { return give(approximation, true); }
    // The reference is fixed to the degrees set by the state's constructor.
    HRESULT putref_SpatialReference(ISpatialReference*) override { return E_NOTIMPL; }

    HRESULT get_Columns(int32_t* columns) override { return give(columns, state().columns); }
    HRESULT get_Rows(int32_t* rows) override { return give(rows, state().rows); }
    HRESULT get_SunAzimuth(double* degrees) override { return give(degrees, state().sunAzimuth); }
    HRESULT get_SunElevation(double* degrees) override { return give(degrees, state().sunElevation); }
    PROPERTY(int32_t, MaxIterations, state().maxIterations);
    PROPERTY(double, InterpolationThreshold, state().interpolationThreshold);
    HRESULT GetModelParameters(IVariantArray** parameters) override {
        return guarded(parameters, [&] {
            const auto array = create<IVariantArray>(classes::VariantArray);
            for (const Variant& value : state().parameters()) check(array->Add(value));
            return give(parameters, array);
        });
    }

    // Moves the points in place, each at its own height z, which stays unchanged in both
    // directions.
    void move(vexaTransformDirection direction, std::span<WKSPointZ> points) const {
        const auto& model = static_cast<const Self&>(*this).state;
        if (!model.isSet()) fail(E_FAIL, "The transform has no scene yet.");
        const ScannerSearch search{model.columns, model.rows, model.maxIterations, model.interpolationThreshold};
        for (WKSPointZ& p : points) {
            // A point that is already marked as not movable passes through as it is.
            if (std::isnan(p.x)) continue;
            const auto toGround = [&](Coord at) { return model.toGround(at, p.z); };
            // The model leads only from image to ground. For the reverse, `imageOf` starts at the
            // model's guess and searches for the image point by way of `toGround`, within the
            // limits in `search`.
            const auto moved = direction == TransformForward
                                   ? toGround({p.x, p.y})
                                   : imageOf({p.x, p.y}, model.guess({p.x, p.y}), search, toGround);
            // A point without a result becomes NAN in x and y but keeps its height, and the others
            // go on. A later move then skips it.
            p = moved ? WKSPointZ{moved->x, moved->y, p.z} : WKSPointZ{NAN, NAN, p.z};
        }
    }

protected:
    using SensorXform<Self, Lead>::state;
};

// A class passes itself as `Self` and must have a member `state` of its type `State`, because
// `move` and Initialize reach the model through them.
template<class Self, class Lead> using ScannerXformClass = Object<Self, ScannerPart<Self, Lead>, PersistedInText<Self>>;

}  // namespace vexa
