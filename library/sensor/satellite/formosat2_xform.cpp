// Formosat2Xform: FORMOSAT-2 scenes of level 1A, by the orbit, attitude and look angles in their metadata.
#include "sensor/satellite/scanner_part.h"
#include "xform/control_points.h"

namespace vexa {
namespace {

struct Formosat2State : ScannerState {
    double referenceTime = 0, referenceLine = 0;
    std::vector<double> psiX, psiY, losToPip;
    Ref<IPolynomialXform> polyXform;  // fitted to the corners; gives the first guess of searches

    void fields(auto& a) {
        auto numAttTimes = static_cast<int32_t>(attTimes.size()), numPVTimes = static_cast<int32_t>(pvTime.size());
        a("jDay0", jDay0);
        a("SPOTcolumns", columns);
        a("SPOTrows", rows);
        a("SPOTbands", bands);
        a("numAttTimes", numAttTimes);
        a("numPVTimes", numPVTimes);
        a("colOffset", colOffset);
        a("rowOffset", rowOffset);
        a("numDetectors", numDetectors);
        a("maxIterations", maxIterations);
        a("referenceTime", referenceTime);
        a("referenceLine", referenceLine);
        a("linePeriod", linePeriod);
        a("interpolationThreshold", interpolationThreshold);
        a("sunAzimuth", sunAzimuth);
        a("sunElevation", sunElevation);
        trackFields(a);
        a("psiX", NumberList{psiX});
        a("psiY", NumberList{psiY});
        a("losToPip", NumberList{losToPip});
        if (a.stream || a.reading || polyXform) a("polyXform", polyXform, {.type = "PolynomialXform"});
        heightFields(a, 0);
    }
    void check() const {
        checkTrack();
        if (isSet() && (psiX.size() != 4 || psiY.size() != 4 || losToPip.size() != 9))
            fail(E_FAIL, "The look angles of the detectors are damaged.");
    }
    std::vector<Variant> parameters() const {
        std::vector<Variant> all{jDay0,
                                 columns,
                                 rows,
                                 bands,
                                 static_cast<int32_t>(attTimes.size()),
                                 static_cast<int32_t>(pvTime.size()),
                                 colOffset,
                                 rowOffset,
                                 numDetectors,
                                 maxIterations,
                                 referenceTime,
                                 referenceLine,
                                 linePeriod,
                                 interpolationThreshold,
                                 sunElevation,
                                 sunAzimuth};
        for (const auto* list :
             {&px, &py, &pz, &vx, &vy, &vz, &pvTime, &rolls, &pitches, &yaws, &attTimes, &psiX, &psiY, &losToPip})
            all.emplace_back(newDoubleArray(*list));
        all.emplace_back(polyXform);
        return all;
    }

    static Formosat2State read(const std::string& metadata);

    std::optional<Coord> toGround(Coord at, double height) const {
        const double time = (rowOffset - at.y - referenceLine) * linePeriod + referenceTime;
        for (const auto* times : {&attTimes, &pvTime})
            if (!(time >= times->front() && time <= times->back())) return std::nullopt;
        const double column = colOffset + at.x + 1;
        const auto angle = [&](const std::vector<double>& c) {  // stored in thousandths
            return 0.001 * (c[0] + column * (c[1] + column * (c[2] + column * c[3])));
        };
        const double look[3] = {std::tan(angle(psiY)), -std::tan(angle(psiX)), 1};
        Geocentric fixed;
        for (size_t i = 0; i < 3; ++i)
            fixed[i] = losToPip[i] * look[0] + losToPip[3 + i] * look[1] + losToPip[6 + i] * look[2];
        const Geocentric ray = turned(fixed, valueAt(attTimes, rolls, time), valueAt(attTimes, pitches, time),
                                      valueAt(attTimes, yaws, time));
        return groundOf({valueAt(pvTime, px, time), valueAt(pvTime, py, time), valueAt(pvTime, pz, time)}, ray, height);
    }
    Coord guess(Coord place) const {
        if (polyXform) moveThrough(*polyXform, TransformReverse, {&place, 1});
        return std::isfinite(place.x) ? place : Coord{columns / 2.0, -rows / 2.0};
    }
};

Formosat2State Formosat2State::read(const std::string& metadata) {
    const TaggedText top(metadata);
    TaggedText at = top;
    const std::string_view profile = at.to("<METADATA_PROFILE>").value();
    const bool later = profile.starts_with("F2_Level_1A");
    if (!later && !profile.starts_with("FORMOSAT-2_1A")) fail(E_FAIL, "This is no FORMOSAT-2 scene of level 1A.");

    Formosat2State scene;
    const auto number = [](TaggedText from, const std::string& tag) { return from.number(tag); };
    scene.sunAzimuth = number(top, "<SUN_AZIMUTH>");
    scene.sunElevation = number(top, "<SUN_ELEVATION>");
    (at = top).to("<Dataset_Frame>");
    std::vector<Coord> image, map;
    for (int corner = 0; corner < 4; ++corner) {
        const TaggedText vertex = at.part("<V", "</V");
        image.push_back({number(vertex, "<FRAME_COL>"), -number(vertex, "<FRAME_ROW>")});
        map.push_back({number(vertex, "<FRAME_LON>"), number(vertex, "<FRAME_LAT>")});
    }
    const auto polynomial = create<IPolynomialXform>(classes::PolynomialXform);
    if (polynomial->DefineFromControlPoints(newPoints(image).get(), newPoints(map).get(), 1) == S_OK)
        scene.polyXform = polynomial;
    (at = top).to("<Raster_Dimensions>");
    scene.columns = scene.numDetectors = TaggedText(at).integer("<NCOLS>");
    scene.rows = TaggedText(at).integer("<NROWS>");
    scene.bands = TaggedText(at).integer("<NBANDS>");
    (at = top).to("<Time_Stamp>");
    const Moment reference = TaggedText(at).moment("<REFERENCE_TIME>");
    scene.jDay0 = reference.day + julianOffset;
    scene.referenceTime = reference.seconds;
    scene.referenceLine = TaggedText(at).integer("<REFERENCE_LINE>") - 1;
    scene.linePeriod = number(at, "<LINE_PERIOD>");

    (at = top).to("<Ephemeris>");
    if (later && at.has("<Corrected_Ephemeris>")) at.to("<Corrected_Ephemeris>");
    for (TaggedText points = at.part("", "</Point_List>"); points.has("<Point>");) {
        TaggedText point = points.part("<Point>", "</Point>");
        scene.pvTime.push_back(scene.secondsOf(TaggedText(point).moment("<TIME>")));
        TaggedText place = point, speed = point;
        place.to("<Location>");
        speed.to("<Velocity>");
        scene.px.push_back(number(place, "<X>"));
        scene.vx.push_back(number(speed, "<X>"));
        scene.py.push_back(number(place, "<Y>"));
        scene.vy.push_back(number(speed, "<Y>"));
        scene.pz.push_back(number(place, "<Z>"));
        scene.vz.push_back(number(speed, "<Z>"));
    }
    for (TaggedText angles = (at = top).part("<Corrected_Attitudes>", "</Angle_List>"); angles.has("<Angle>");) {
        const TaggedText angle = angles.part("<Angle>", "</Angle>");
        scene.attTimes.push_back(scene.secondsOf(TaggedText(angle).moment("<TIME>")));
        scene.yaws.push_back(number(angle, "<YAW>"));
        scene.pitches.push_back(number(angle, "<PITCH>"));
        scene.rolls.push_back(number(angle, "<ROLL>"));
    }
    // Angles against the earth's axes jump by a full turn. The jumps are removed, so that interpolation between two
    // values is right.
    for (auto* const list : {&scene.yaws, &scene.pitches, &scene.rolls})
        for (size_t i = 1; i < list->size(); ++i)
            (*list)[i] = (*list)[i - 1] + std::remainder((*list)[i] - (*list)[i - 1], 2 * std::numbers::pi);
    (at = top).to("<Polynomial_Look_Angles>");
    for (const char* k : {"0", "1", "2", "3"}) {
        scene.psiX.push_back(number(at, std::string(later ? "<PSI_X_" : "<XLOS_") + k + ">"));
        scene.psiY.push_back(number(at, std::string(later ? "<PSI_Y_" : "<YLOS_") + k + ">"));
    }
    (at = top).to("<Instrument_Biases>");
    const double sign = later ? -1 : 1, yaw = sign * number(at, "<YAW>"), pitch = sign * number(at, "<PITCH>"),
                 roll = sign * number(at, "<ROLL>");
    for (const Geocentric& axis : {Geocentric{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}) {
        const Geocentric column = turned(axis, roll, pitch, yaw);
        scene.losToPip.insert(scene.losToPip.end(), column.begin(), column.end());
    }
    scene.check();
    return scene;
}

class Formosat2Xform final : public ScannerXformClass<Formosat2Xform, IFormosat2Xform> {
public:
    static constexpr Guid clsid = classes::Formosat2Xform;
    static constexpr auto className = "Formosat2Xform";
    static constexpr Versions versions{-1, -1, -1, -1, -1, 1};
    using State = Formosat2State;
    State state;
};
REGISTER_CLASS(Formosat2Xform);

}  // namespace
}  // namespace vexa
