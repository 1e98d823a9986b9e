// Formosat2Xform: FORMOSAT-2 scenes of level 1A, by the orbit, attitude and look angles in their metadata.
#include "sensor/satellite/scanner_part.h"
#include "xform/control_points.h"

namespace vexa {
namespace {

// Model of one scene. An image point gives a time by its row and a look by its column; orbit and
// attitude are interpolated for that time, and the turned look is followed to the ground. Image y
// is 0 at the top and negative below it, so row 150 stands at y = -150.
struct Formosat2State : ScannerState {
    // referenceTime is in seconds of the day kept in jDay0; referenceLine counts rows from 0.
    double referenceTime = 0, referenceLine = 0;
    // psiX and psiY hold four coefficients each, the constant first. losToPip is a 3 x 3 rotation,
    // stored column after column.
    std::vector<double> psiX, psiY, losToPip;
    Ref<IPolynomialXform> polyXform;  // fitted to the corners; gives the first guess of searches

    void fields(auto& a) {
        sceneFields(a);
        heightFields(a, 0);
    }
    void sceneFields(auto& a) {
        a("jDay0", jDay0);
        imageFields(a);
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
        // Streams and readers get this entry even when it is empty; otherwise an empty polynomial
        // is left out.
        if (a.stream || a.reading || polyXform) a("polyXform", polyXform, {.type = "PolynomialXform"});
    }
    // toGround indexes these lists without testing their length, so a scene that is set must pass
    // here first.
    void check() const {
        checkTrack();
        if (isSet() && (psiX.size() != 4 || psiY.size() != 4 || losToPip.size() != 9))
            fail(E_FAIL, "The look angles of the detectors are damaged.");
    }
    std::vector<Variant> parameters() {
        ParameterList list;
        sceneFields(list);
        // The positions count the entries of sceneFields: jDay0 is 0, imageFields fills 1 to 8,
        // and five more entries lead up to sunAzimuth at 14. An entry added before the sun's
        // angles shifts both numbers.
        std::swap(list.values[14], list.values[15]);  // hosts expect the sun's elevation before its azimuth
        return std::move(list.values);
    }

    static Formosat2State fromMetadata(const std::string& metadata);
    void readCorners(TaggedText frame);
    void readOrbit(TaggedText points);
    void readAngles(TaggedText list);
    void readMounting(const TaggedText& metadata, bool isLaterForm);

    std::optional<Coord> toGround(Coord at, double height) const {
        // With referenceLine 150, referenceTime 1, linePeriod 0.0015 and no offset, y = -250 is
        // 100 rows later and gives 1.15 seconds.
        const double time = (rowOffset - at.y - referenceLine) * linePeriod + referenceTime;
        // valueAt would repeat its end values outside the lists, so a time that attitude or orbit
        // doesn't cover is refused here. The negated test also refuses not-a-number.
        for (const auto* times : {&attTimes, &pvTime})
            if (!(time >= times->front() && time <= times->back())) return std::nullopt;
        // The polynomials count detectors from 1, while x counts from 0.
        const double column = colOffset + at.x + 1;
        const auto angle = [&](const std::vector<double>& c) {  // stored in thousandths
            return 0.001 * (c[0] + column * (c[1] + column * (c[2] + column * c[3])));
        };
        const double look[3] = {std::tan(angle(psiY)), -std::tan(angle(psiX)), 1};
        Geocentric fixed;
        // Product of the matrix and the look: element 3 * k + i belongs to column k and row i.
        for (size_t i = 0; i < 3; ++i)
            fixed[i] = losToPip[i] * look[0] + losToPip[3 + i] * look[1] + losToPip[6 + i] * look[2];
        const Geocentric ray = turned(fixed, valueAt(attTimes, rolls, time), valueAt(attTimes, pitches, time),
                                      valueAt(attTimes, yaws, time));
        return groundOf({valueAt(pvTime, px, time), valueAt(pvTime, py, time), valueAt(pvTime, pz, time)}, ray, height);
    }
    Coord guess(Coord place) const {
        // The polynomial leads from the image to the map, so its reverse direction gives a pixel
        // for a place.
        if (polyXform) moveThrough(*polyXform, TransformReverse, {&place, 1});
        return std::isfinite(place.x) ? place : Coord{columns / 2.0, -rows / 2.0};
    }
};

// Reads a number wherever it stands in the text.
double numberIn(TaggedText text, const std::string& tag) { return text.number(tag); }

// Each section is sought from the top again, so the sections may stand in any order. jDay0 is set
// before the orbit and the angles are read, because their times must count from the same day as
// referenceTime.
Formosat2State Formosat2State::fromMetadata(const std::string& metadata) {
    const TaggedText top(metadata);
    TaggedText position = top;
    const std::string_view profile = position.moveBehind("<METADATA_PROFILE>").value();
    const bool isLaterForm = profile.starts_with("F2_Level_1A");
    if (!isLaterForm && !profile.starts_with("FORMOSAT-2_1A")) fail(E_FAIL, "This is no FORMOSAT-2 scene of level 1A.");

    Formosat2State scene;
    scene.readImage(top);
    scene.numDetectors = scene.columns;
    scene.readCorners((position = top).moveBehind("<Dataset_Frame>"));
    (position = top).moveBehind("<Time_Stamp>");
    // Reading from a copy leaves position behind the section's start, so the order of the entries
    // in it doesn't matter.
    const Moment reference = TaggedText(position).moment("<REFERENCE_TIME>");
    scene.jDay0 = reference.day + julianOffset;
    scene.referenceTime = reference.seconds;
    scene.referenceLine = TaggedText(position).integer("<REFERENCE_LINE>") - 1;
    scene.linePeriod = numberIn(position, "<LINE_PERIOD>");
    (position = top).moveBehind("<Ephemeris>");
    // The corrected orbit is preferred where the later form has one; otherwise the points directly
    // behind <Ephemeris> are used.
    if (isLaterForm && position.has("<Corrected_Ephemeris>")) position.moveBehind("<Corrected_Ephemeris>");
    // The text ends at the first </Point_List>, which keeps the points of a following list out.
    scene.readOrbit(position.part("", "</Point_List>"));
    scene.readAngles((position = top).part("<Corrected_Attitudes>", "</Angle_List>"));
    scene.readMounting(top, isLaterForm);
    scene.check();
    return scene;
}

void Formosat2State::readCorners(TaggedText frame) {
    std::vector<Coord> image, map;
    for (int corner = 0; corner < 4; ++corner) {
        // frame is the method's own copy and moves on with each part, so the four rounds read four
        // different corners.
        const TaggedText vertex = frame.part("<V", "</V");
        // Rows grow downwards in the metadata but y grows upwards, hence the minus: row 300
        // becomes y = -300.
        image.push_back({numberIn(vertex, "<FRAME_COL>"), -numberIn(vertex, "<FRAME_ROW>")});
        map.push_back({numberIn(vertex, "<FRAME_LON>"), numberIn(vertex, "<FRAME_LAT>")});
    }
    const auto polynomial = create<IPolynomialXform>(classes::PolynomialXform);
    // A failed fit is no error, because the polynomial only serves to start searches.
    if (polynomial->DefineFromControlPoints(newPoints(image).get(), newPoints(map).get(), 1) == S_OK)
        polyXform = polynomial;
}

// Appends one entry to each of the seven lists for every point, so that one index means one moment
// in all of them. The points must come in ascending time, as valueAt searches the times by
// halving.
void Formosat2State::readOrbit(TaggedText points) {
    while (points.has("<Point>")) {
        const TaggedText point = points.part("<Point>", "</Point>");
        pvTime.push_back(secondsOf(TaggedText(point).moment("<TIME>")));
        const auto read = [&](const char* part, std::vector<double>& x, std::vector<double>& y,
                              std::vector<double>& z) {
            // Location and velocity use the same tags for their axes, so each is read from a fresh
            // copy placed behind its own heading.
            const TaggedText vector = TaggedText(point).moveBehind(part);
            x.push_back(numberIn(vector, "<X>"));
            y.push_back(numberIn(vector, "<Y>"));
            z.push_back(numberIn(vector, "<Z>"));
        };
        read("<Location>", px, py, pz);
        read("<Velocity>", vx, vy, vz);
    }
}

// The four lists grow together, as in readOrbit, and need ascending times too.
void Formosat2State::readAngles(TaggedText list) {
    while (list.has("<Angle>")) {
        const TaggedText angle = list.part("<Angle>", "</Angle>");
        attTimes.push_back(secondsOf(TaggedText(angle).moment("<TIME>")));
        yaws.push_back(numberIn(angle, "<YAW>"));
        pitches.push_back(numberIn(angle, "<PITCH>"));
        rolls.push_back(numberIn(angle, "<ROLL>"));
    }
    // Angles against the earth's axes jump by a full turn. The jumps are removed, so that interpolation between two
    // values is right.
    for (auto* const angles : {&yaws, &pitches, &rolls})
        for (size_t i = 1; i < angles->size(); ++i)
            (*angles)[i] = (*angles)[i - 1] + std::remainder((*angles)[i] - (*angles)[i - 1], 2 * std::numbers::pi);
}

// How the detectors look out of the instrument, and how it is mounted on the satellite.
void Formosat2State::readMounting(const TaggedText& metadata, bool isLaterForm) {
    const TaggedText look = TaggedText(metadata).moveBehind("<Polynomial_Look_Angles>"),
                     biases = TaggedText(metadata).moveBehind("<Instrument_Biases>");
    for (const char* k : {"0", "1", "2", "3"}) {
        psiX.push_back(numberIn(look, std::string(isLaterForm ? "<PSI_X_" : "<XLOS_") + k + ">"));
        psiY.push_back(numberIn(look, std::string(isLaterForm ? "<PSI_Y_" : "<YLOS_") + k + ">"));
    }
    // The later form gives the mounting angles with the opposite sign.
    const double sign = isLaterForm ? -1 : 1, yaw = sign * numberIn(biases, "<YAW>"),
                 pitch = sign * numberIn(biases, "<PITCH>"), roll = sign * numberIn(biases, "<ROLL>");
    // The turned unit axes are the columns of the rotation matrix. With all three angles 0 the
    // list becomes 1, 0, 0, 0, 1, 0, 0, 0, 1.
    for (const Geocentric& axis : {Geocentric{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}) {
        const Geocentric column = turned(axis, roll, pitch, yaw);
        losToPip.insert(losToPip.end(), column.begin(), column.end());
    }
}

// Adds only the identity and the state; the behaviour shared with other scanners comes from
// ScannerXformClass.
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
