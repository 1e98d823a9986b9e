// SPOT5Xform: SPOT-5 scenes of level 1A, by the orbit, attitude and look angles in their metadata.
#include "sensor/satellite/scanner_part.h"

#include "platform/geometry/vector3.h"

namespace vexa {
namespace {

// Everything needed to place a pixel of the scene on the ground. fromMetadata fills it,
// sceneFields hands the values to whatever visits them, toGround computes with orbit, attitude and
// look angles, and guess gives an approximate way back by the polynomials alone.
struct Spot5State : ScannerState {
    int32_t psiNumIntervals = 0, psiPtsPerInterval = 0;
    double centerTime = 0, sceneCenterLine = 0;
    bool isPanBand = false;
    // Polynomials from line and column to latitude and longitude, and their inverses; the corners; the look angles of
    // the detectors.
    std::vector<double> dpc, dlc, rpc, rlc, cornerLons, cornerLats, psiX0, psiY0, psiXDiff, psiYDiff;

    void fields(auto& a) {
        sceneFields(a);
        heightFields(a, 2);
    }
    // One list of fields serves both fields() and parameters(), so a change of the order here
    // changes both. The first two values go into locals, and whatever is read into them is
    // dropped.
    void sceneFields(auto& a) {
        std::string oldName;
        int16_t oldFlag = 0;
        a("", oldName, {.until = 1, .forms = inStream});
        a("", oldFlag, {.until = 1, .forms = inStream});
        a("jDay0", jDay0);
        a("psiNumIntervals", psiNumIntervals);
        a("psiPtsPerInterval", psiPtsPerInterval);
        a("centerTime", centerTime);
        a("sceneCenterLine", sceneCenterLine);
        a("linePeriod", linePeriod);
        imageFields(a);
        a("isPanBand", as<int16_t>(isPanBand));
        a("maxIterations", maxIterations);
        a("interpolationThreshold", interpolationThreshold);
        a("sunAzimuth", sunAzimuth);
        a("sunElevation", sunElevation);
        trackFields(a);
        a("DPc", NumberList{dpc});
        a("DLc", NumberList{dlc});
        a("RPc", NumberList{rpc});
        a("RLc", NumberList{rlc});
        a("CornerLons", NumberList{cornerLons});
        a("CornerLats", NumberList{cornerLats});
        a("PsiX0", NumberList{psiX0});
        a("PsiY0", NumberList{psiY0});
        a("PsiXDiff", NumberList{psiXDiff});
        a("PsiYDiff", NumberList{psiYDiff});
    }
    // An unset state passes. Otherwise each list of look angles needs one entry per interval,
    // because toGround uses the interval as an index and divides by psiPtsPerInterval, and guess
    // reads six terms. A negative count becomes 0 here instead of a huge size_t. dpc and dlc
    // aren't tested, since neither toGround nor guess reads them.
    void check() const {
        checkTrack();
        if (!isSet()) return;
        const auto intervals = static_cast<size_t>(std::max(psiNumIntervals, 0));
        for (const auto* list : {&psiX0, &psiY0, &psiXDiff, &psiYDiff})
            if (intervals == 0 || psiPtsPerInterval < 1 || list->size() != intervals)
                fail(E_FAIL, "The look angles of the detectors are damaged.");
        for (const auto* list : {&rpc, &rlc})
            if (list->size() != 6) fail(E_FAIL, "The location model of the scene is damaged.");
    }
    std::vector<Variant> parameters() {
        ParameterList list;
        sceneFields(list);
        return std::move(list.values);
    }

    static Spot5State fromMetadata(const std::string& metadata);
    void readOrbit(TaggedText points);
    void readLookAngles(TaggedText list);

    std::optional<Coord> toGround(Coord at, double height) const {
        // Image y decreases from line to line, so the line is rowOffset - at.y. With rowOffset 0,
        // sceneCenterLine 2999 and at.y = -3000 the time is one linePeriod after centerTime.
        const double column = colOffset + at.x, time = (rowOffset - at.y - sceneCenterLine) * linePeriod + centerTime;
        // Orbit and attitude are both looked up by attTimes. That works because readOrbit has
        // computed the orbit at just these times.
        const auto valueNow = [&](const std::vector<double>& list) { return valueAt(attTimes, list, time); };
        const Geocentric place{valueNow(px), valueNow(py), valueNow(pz)},
            speed{valueNow(vx), valueNow(vy), valueNow(vz)};
        // Columns beside the detectors keep the first or last interval and extend its line. With
        // 20 intervals of 600, column 12000 gives 20, is clamped to 19, and lies 600 inside;
        // column -5 gives interval 0 and -5 inside.
        const auto interval = static_cast<size_t>(
            std::clamp(std::floor(column / psiPtsPerInterval), 0.0, static_cast<double>(psiNumIntervals - 1)));
        const double inside = column - static_cast<double>(interval) * psiPtsPerInterval,
                     psiX = psiX0[interval] + inside * psiXDiff[interval],
                     psiY = psiY0[interval] + inside * psiYDiff[interval];
        // With both angles zero the look is (0, 0, -1), straight down, as the third component is
        // measured along `up`. psiX tilts it along the flight and psiY across. Pitch and roll
        // enter with reversed sign, yaw doesn't.
        const Geocentric look =
            turned({-std::tan(psiY), std::tan(psiX), -1}, -valueNow(pitches), -valueNow(rolls), valueNow(yaws));

        // The axes of the orbit: up, across and along the flight.
        const Geocentric up = unit(place), side = cross(unit(speed), up), ahead = cross(up, side);
        Geocentric ray;
        for (size_t i = 0; i < 3; ++i) ray[i] = look[0] * side[i] + look[1] * ahead[i] + look[2] * up[i];
        return groundOf(place, ray, height);
    }
    // Evaluates second-degree polynomials in latitude p and longitude l, with the terms in the
    // order 1, p, l, pl, p², l². The offsets and the sign of the line are undone as toGround
    // applies them, so that both use the same image coordinates.
    Coord guess(Coord place) const {
        const double p = place.y, l = place.x;
        const auto value = [&](const std::vector<double>& c) {
            return c[0] + c[1] * p + c[2] * l + c[3] * p * l + c[4] * p * p + c[5] * l * l;
        };
        return {value(rpc) - colOffset, -(value(rlc) - rowOffset)};
    }
};

// A TaggedText only moves forward, so each section starts from a fresh copy of `top`, and within a
// section the reads must follow the order of the tags in the text. centerTime and attTimes must be
// set before readOrbit, which sorts by the one and interpolates at the other.
Spot5State Spot5State::fromMetadata(const std::string& metadata) {
    const TaggedText top(metadata);
    Spot5State scene;
    TaggedText kind = top;
    if (!kind.moveBehind("<MISSION_INDEX>").value().starts_with('5') ||
        !kind.moveBehind("<INSTRUMENT>").value().starts_with("HRG") ||
        !kind.moveBehind("<PROCESSING_LEVEL>").value().starts_with("1A"))
        fail(E_FAIL, "This is no SPOT-5 scene of level 1A.");

    scene.readImage(top);
    TaggedText position = TaggedText(top).moveBehind("<Dataset_Frame>");
    for (int corner = 0; corner < 4; ++corner) {
        scene.cornerLons.push_back(position.number("<FRAME_LON>"));
        scene.cornerLats.push_back(position.number("<FRAME_LAT>"));
    }
    scene.isPanBand = (position = top).moveBehind("<BAND_DESCRIPTION>").value().starts_with('P');
    // Present only for a part of a scene. Its first column and row count from 1: a COL_MIN of 3001
    // gives colOffset 3000, which toGround adds to the sample. Without the section the offsets
    // stay as they are.
    if ((position = top).has("<Region_Of_Interest>")) {
        position.moveBehind("<Region_Of_Interest>");
        scene.colOffset = position.integer("<COL_MIN>") - 1;
        scene.rowOffset = position.integer("<ROW_MIN>") - 1;
    }
    (position = top).moveBehind("<Simplified_Location_Model>");
    // Both directions of the model use the same tags, and only their order tells them apart: six
    // <lc> and six <pc> for the ground, then six of each for the image.
    for (auto [list, tag] :
         {std::pair(&scene.dlc, "<lc>"), {&scene.dpc, "<pc>"}, {&scene.rlc, "<lc>"}, {&scene.rpc, "<pc>"}})
        for (int term = 0; term < 6; ++term) list->push_back(position.number(tag));
    (position = top).moveBehind("<Time_Stamp>");
    scene.linePeriod = position.number("<LINE_PERIOD>");
    const Moment centre = position.moment("<SCENE_CENTER_TIME>");
    scene.jDay0 = centre.day + julianOffset;
    scene.centerTime = centre.seconds;
    // Counted from 0, like rowOffset, since toGround subtracts one from the other.
    scene.sceneCenterLine = position.integer("<SCENE_CENTER_LINE>") - 1;

    // Only the corrected angles are read. Raw angles may follow them.
    position = TaggedText(top).moveBehind("<Corrected_Attitude>").upToLast("</Corrected_Attitude");
    while (position.has("<YAW>")) {
        scene.attTimes.push_back(scene.secondsOf(position.moment("<TIME>")));
        scene.yaws.push_back(position.number("<YAW>"));
        scene.pitches.push_back(position.number("<PITCH>"));
        scene.rolls.push_back(position.number("<ROLL>"));
    }
    // Cutting the section out keeps readOrbit's search for <X> from running on into later parts of
    // the metadata.
    scene.readOrbit((position = top).part("<Ephemeris>", "</Points>"));
    scene.readLookAngles((position = top).moveBehind("<Look_Angles_List>"));
    scene.check();
    return scene;
}

// Interpolates the orbit at the times of the attitude, by Lagrange's polynomial through the eight points nearest to the
// middle of the scene.
void Spot5State::readOrbit(TaggedText points) {
    struct Point {
        double time, values[6];
    };
    std::vector<Point> orbitPoints;
    while (points.has("<X>")) {
        Point point{};
        // Two triples of the same tags follow each other, first the position and then the
        // velocity, and the time comes after both.
        for (int i = 0; i < 6; i += 3) {
            point.values[i] = points.number("<X>");
            point.values[i + 1] = points.number("<Y>");
            point.values[i + 2] = points.number("<Z>");
        }
        point.time = secondsOf(points.moment("<TIME>"));
        orbitPoints.push_back(point);
    }
    if (orbitPoints.size() < 2) fail(E_FAIL, "The scene's metadata tell no orbit.");
    // Sorting by distance from the middle lets the cut to eight drop the farthest points. The
    // order of the rest doesn't matter to the sums below.
    std::ranges::sort(orbitPoints, {}, [&](const Point& point) { return std::fabs(point.time - centerTime); });
    if (orbitPoints.size() > 8) orbitPoints.resize(8);
    pvTime = attTimes;
    std::vector<double>* const lists[] = {&px, &py, &pz, &vx, &vy, &vz};
    for (const double time : attTimes) {
        double sums[6] = {};
        for (const Point& one : orbitPoints) {
            // The weight is 1 at the point's own time and 0 at the times of the others. With two
            // points at 0 and 30 seconds, time 10 gives them 2/3 and 1/3.
            double weight = 1;
            for (const Point& other : orbitPoints)
                if (other.time != one.time) weight *= (time - other.time) / (one.time - other.time);
            for (int i = 0; i < 6; ++i) sums[i] += weight * one.values[i];
        }
        for (int i = 0; i < 6; ++i) lists[i]->push_back(sums[i]);
    }
}

void Spot5State::readLookAngles(TaggedText list) {
    std::vector<double> x, y;
    // There is a list for each band. Only the first one is read.
    for (int32_t last = 0; list.has("<DETECTOR_ID>");) {
        const int32_t detector = list.integer("<DETECTOR_ID>");
        // Detector numbers rise within a list, so one that doesn't rise starts the next band. As
        // `last` begins at 0, the first number must be at least 1.
        if (detector <= last) break;
        last = detector;
        x.push_back(list.number("<PSI_X>"));
        y.push_back(list.number("<PSI_Y>"));
    }
    numDetectors = static_cast<int32_t>(x.size());
    psiNumIntervals = 20;
    // The division rounds down, and the last interval takes the remainder. Fewer than 40 detectors
    // are refused: with 20, the last interval would start and end at the same detector and its
    // length would be 0.
    psiPtsPerInterval = numDetectors / 20;
    if (psiPtsPerInterval < 2) fail(E_FAIL, "The scene's metadata tell too few look angles.");
    for (int32_t k = 0; k < psiNumIntervals; ++k) {
        const auto start = static_cast<size_t>(k * psiPtsPerInterval);
        // An interval ends at the start of the next, so the lines join. The last has no successor
        // and ends at the last detector: with 12000 detectors it runs from 11400 to 11999, a
        // length of 599.
        const size_t to = k == psiNumIntervals - 1 ? x.size() - 1 : start + static_cast<size_t>(psiPtsPerInterval);
        const auto length = static_cast<double>(to - start);
        psiX0.push_back(x[start]);
        psiY0.push_back(y[start]);
        // The change per detector, which toGround multiplies by the columns inside the interval.
        psiXDiff.push_back((x[to] - x[start]) / length);
        psiYDiff.push_back((y[to] - y[start]) / length);
    }
}

// Adds only the identity of the class and its state; what is particular to these scenes is in
// Spot5State.
class SPOT5Xform final : public ScannerXformClass<SPOT5Xform, ISPOT5Xform> {
public:
    static constexpr Guid clsid = classes::SPOT5Xform;
    static constexpr auto className = "SPOT5Xform";
    static constexpr Versions versions{-1, -1, -1, -1, -1, 2};
    using State = Spot5State;
    State state;
};
REGISTER_CLASS(SPOT5Xform);

}  // namespace
}  // namespace vexa
