// A satellite on a circular orbit above the meridian of Greenwich looks straight down. The tests write its scenes in
// the suppliers' formats, and the transforms must find the ground below it.
#include <vexa/satellite.h>

#include "platform/com/activation.h"
#include "platform/raster_store/files.h"
#include "platform/core/path.h"
#include "platform/core/scratch.h"
#include "platform/core/test_persisted.h"
#include "platform/geometry/geodesy.h"
#include "platform/geometry/objects.h"

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>

namespace vexa {
namespace {

// Orbit radius in metres, radians a second, seconds a line.
constexpr double radius = 7.2e6, speed = 0.00103, period = 0.0015;
// The metadata below repeat these sizes as literal text, and the expected middle {200, -150} is
// half of them, so all must change together.
constexpr int columns = 400, rows = 300;

// The satellite's latitude; time 0 is the middle of the scene.
double angleAt(double seconds) { return 0.6 + speed * seconds; }

std::string text(double value) {
    char buffer[40];
    std::snprintf(buffer, sizeof buffer, "%.12g", value);
    return buffer;
}
std::string time(double seconds) {  // the middle of the scene is a second after midnight
    const double of = seconds + 1;
    char buffer[60];
    // For seconds = -30, of is -29 and the text reads 2007-03-04T23:59:31.000000. This form holds
    // while of stays between -60 and 60 seconds.
    std::snprintf(buffer, sizeof buffer, "<TIME>2007-03-%sT%s:%s:%09.6f</TIME>", of < 0 ? "04" : "05",
                  of < 0 ? "23" : "00", of < 0 ? "59" : "00", of < 0 ? of + 60 : of);
    return buffer;
}
// The velocity is the derivative of the location: its length is radius * speed, or 7416 metres a
// second. Y stays 0, which keeps the orbit above the meridian.
std::string point(double seconds, const char* location, const char* velocity) {
    const double a = angleAt(seconds), v = radius * speed;
    return std::string(location) + "<X>" + text(radius * std::cos(a)) + "</X><Y>0</Y><Z>" + text(radius * std::sin(a)) +
           "</Z>" + velocity + "<X>" + text(-v * std::sin(a)) + "</X><Y>0</Y><Z>" + text(v * std::cos(a)) + "</Z>";
}
// The look goes to the earth's centre, so the ground has the geocentric latitude 0.6 radians,
// about 34.4 degrees. The conversion gives the geodetic latitude that the transforms return;
// 6.37e6 metres lies close to the surface there.
double groundLatitude() { return toGeodetic({std::cos(0.6) * 6.37e6, 0, std::sin(0.6) * 6.37e6}).latitude; }

// Closing tags are shortened to a letter, so a value has to be read without comparing the name of
// its closing tag.
std::string spot() {
    std::string all =
        "<MISSION_INDEX>5</M><INSTRUMENT>HRG</I><PROCESSING_LEVEL>1A</P><SUN_AZIMUTH>150.5</S>"
        "<SUN_ELEVATION>40</S><Dataset_Frame>";
    for (int i = 0; i < 4; ++i) all += "<FRAME_LON>0</F><FRAME_LAT>34</F>";
    all +=
        "<Raster_Dimensions><NCOLS>400</N><NROWS>300</N><NBANDS>1</N><BAND_DESCRIPTION>PAN</"
        "B><Simplified_Location_Model>";
    for (int list = 0; list < 4; ++list) {
        const char* tag = list % 2 ? "<pc>" : "<lc>";
        const char* first = list == 2 ? "150" : list == 3 ? "200" : "0";  // the guess is the middle of the image
        for (int i = 0; i < 6; ++i) all += std::string(tag) + (i ? "0" : first) + "</c>";
    }
    all += "<Time_Stamp><LINE_PERIOD>" + text(period) +
           "</L><SCENE_CENTER_TIME>2007-03-05T00:00:01.000000</S>"
           "<SCENE_CENTER_LINE>151</S><Ephemeris><Points>";
    for (int i = -6; i <= 6; ++i) all += point(i * 5, "<Location>", "<Velocity>") + time(i * 5);
    all += "</Points></Ephemeris><Corrected_Attitude>";
    // The angles cover 1.25 seconds on either side of the middle; the 300 lines take only 0.45
    // seconds in all.
    for (int i = -10; i <= 10; ++i) all += time(i * 0.125) + "<YAW>0</Y><PITCH>0</P><ROLL>0</R>";
    // The raw angles and the mounting angles of the instrument must be ignored.
    all +=
        "</Corrected_Attitude></Corrected_Attitudes><Raw_Attitudes>" + time(-2) + "<YAW>1</Y><PITCH>1</P><ROLL>1</R>";
    all += "</Raw_Attitudes><Instrument_Biases><YAW>1</Y><PITCH>1</P><ROLL>1</R></Instrument_Biases>";
    all += "<Look_Angles_List>";
    // Detector 201, at x = 200, looks straight down, and its neighbours differ by 1e-5 radians.
    // Using the second list by mistake would tilt the look by 0.1 radians and miss the expected
    // ground by far.
    for (const double shift : {0.0, 0.1})  // one list for each band, of which only the first is used
        for (int i = 0; i < columns; ++i)
            all += "<DETECTOR_ID>" + std::to_string(i + 1) + "</D><PSI_X>0</P><PSI_Y>" +
                   text((i - 200) * 1e-5 + shift) + "</P>";
    return all;
}

std::string file(const char* name) {
    // Both statics last until the program ends, so all tests share one folder and must use
    // different file names. The helper has to be made before its folder.
    static ScratchFileHelper scratch;
    static const std::string folder = scratch.makeFolder();
    return joinPath(folder, name);
}

// Loads a scene and compares it with the known geometry: the middle must show the ground below the
// satellite, the two sides must mirror each other, and forward followed by reverse must lead back
// to the pixel.
template<class I> void check(const Guid& id, const std::string& file, WKSPoint middle) {
    const auto scene = create<I>(id);
    ASSERT_EQ(scene.template query<ICustomXform>()->Initialize(Bstr(file), nullptr), S_OK);
    int32_t width = 0;
    ASSERT_EQ(scene->get_Columns(&width), S_OK);
    EXPECT_EQ(width, columns);
    WKSPoint ground = middle;
    ASSERT_EQ(scene->Transform(TransformForward, 1, &ground), S_OK);
    EXPECT_NEAR(ground.x, 0, 1e-6);
    // Straight down towards the earth's centre.
    EXPECT_NEAR(ground.y, groundLatitude(), 1e-4);
    WKSPoint sides[]{{middle.x - 190, middle.y}, {middle.x + 190, middle.y}};
    ASSERT_EQ(scene->Transform(TransformForward, 2, sides), S_OK);
    // Without this, two longitudes of 0 would pass the comparison of the sides that follows.
    EXPECT_GT(std::fabs(sides[0].x), 0.01);
    EXPECT_NEAR(sides[0].x, -sides[1].x, 1e-6);
    // Takes pixels near two opposite corners, the middle and one between whole pixels. The same
    // point goes through both directions, so the reverse starts from the ground just found.
    for (const WKSPoint pixel : {WKSPoint{3, -2}, {390, -290}, {200, -150}, {17.5, -222.25}}) {
        WKSPoint point = pixel;
        ASSERT_EQ(scene->Transform(TransformForward, 1, &point), S_OK);
        ASSERT_EQ(scene->Transform(TransformReverse, 1, &point), S_OK);
        EXPECT_NEAR(point.x, pixel.x, 0.02);
        EXPECT_NEAR(point.y, pixel.y, 0.02);
    }
    checkPersisted(scene);
}

TEST(LineScanners, Spot5LooksDownFromItsOrbit) {
    files::write(file("spot5.dim"), spot());
    check<ISPOT5Xform>(classes::SPOT5Xform, file("spot5.dim"), {200, -150});
    std::string other = spot();
    // The first ">5<" in the text is the mission index, so this makes a scene of another mission,
    // which must be refused.
    other.replace(other.find(">5<"), 3, ">4<");
    files::write(file("spot4.dim"), other);
    const auto scene = create<ICustomXform>(classes::SPOT5Xform);
    EXPECT_EQ(scene->Initialize(Bstr(file("spot4.dim")), nullptr), E_FAIL);
    // The cut text ends before the look angles begin, so the scene is incomplete.
    files::write(file("short.dim"), spot().substr(0, 3000));
    EXPECT_EQ(scene->Initialize(Bstr(file("short.dim")), nullptr), E_FAIL);
    EXPECT_EQ(scene->Initialize(nullptr, nullptr), E_INVALIDARG);

    const std::string delivery = file("delivery");
    std::filesystem::create_directory(delivery);
    // An empty folder fails; once METADATA.DIM is written into it, the folder itself can be given
    // in place of the file.
    EXPECT_EQ(scene->Initialize(Bstr(delivery), nullptr), E_FAIL);
    files::write(delivery + "/METADATA.DIM", spot());
    const auto model = scene.query<ISPOT5Xform>();
    // Set before the scene is loaded, to show that loading keeps the caller's number of
    // iterations.
    ASSERT_EQ(model->put_MaxIterations(9), S_OK);
    ASSERT_EQ(scene->Initialize(Bstr(delivery), nullptr), S_OK);
    int32_t most = 0;
    ASSERT_EQ(model->get_MaxIterations(&most), S_OK);
    EXPECT_EQ(most, 9);
}

TEST(LineScanners, SeeOnePieceOfGroundAtTheDateLine) {
    std::string other = spot();  // on the other side of the earth
    // Changes the sign of every X, in locations and velocities alike, which moves the orbit to
    // longitude 180. Each round first steps over the three characters of the tag, so the next
    // search finds the following one.
    for (size_t x = other.find("<X>"); x != std::string::npos; x = other.find("<X>", x))
        if (other[x += 3] == '-') other.erase(x, 1);
        else other.insert(x, "-");
    files::write(file("other.dim"), other);
    const auto scene = create<IGeodataXform>(classes::SPOT5Xform);
    ASSERT_EQ(scene.query<ICustomXform>()->Initialize(Bstr(file("other.dim")), nullptr), S_OK);
    // Reaches half a pixel beyond the centres of the outer pixels: x from -0.5 to 399.5 and y from
    // -299.5 to 0.5.
    const Ref<IEnvelope> extent = newEnvelope({-0.5, 0.5 - rows, columns - 0.5, 0.5});
    ASSERT_EQ(scene->TransformExtent(TransformForward, extent.get()), S_OK);
    // The scene lies across longitude 180. If places at 179.99 and -179.99 weren't brought
    // together, the width would be nearly 360 degrees.
    EXPECT_LT(boxOf(extent.get()).width(), 0.1);
    EXPECT_TRUE(boxOf(extent.get()).contains({180, groundLatitude()}));
}

TEST(LineScanners, Formosat2LooksDownFromItsOrbit) {
    const double latitude = groundLatitude();
    std::string all = "<METADATA_PROFILE>FORMOSAT-2_1A</M><SUN_AZIMUTH>1</S><SUN_ELEVATION>2</S><Dataset_Frame>";
    // The corners lie only roughly where the model sees them, 0.02 degrees to each side of the
    // meridian, as they serve for the first guess. Latitude grows with the row because the
    // satellite flies north.
    for (const auto& [column, row] : {std::pair(0, 0), {400, 0}, {400, 300}, {0, 300}})
        all += "<Vertex><FRAME_LON>" + text((column - 200) * 1e-4) + "</F><FRAME_LAT>" +
               text(latitude + (row - 150) * 1e-4) + "</F><FRAME_ROW>" + std::to_string(row) + "</F><FRAME_COL>" +
               std::to_string(column) + "</F></Vertex>";
    all +=
        "<Raster_Dimensions><NCOLS>400</N><NROWS>300</N><NBANDS>4</N><Time_Stamp>"
        "<REFERENCE_TIME>2007-03-05T00:00:01.000000</R><REFERENCE_LINE>151</R><LINE_PERIOD>" +
        text(period) + "</L><Ephemeris><Point_List>";
    for (int i = -8; i <= 8; ++i)
        all += "<Point>" + time(i * 0.125) + point(i * 0.125, "<Location>", "<Velocity>") + "</Point>";
    // At the middle the pitch is -pi / 2 - 0.6, which turns the axis (0, 0, 1) into (-cos 0.6, 0,
    // -sin 0.6), towards the earth's centre. The roll alternates between 0 and a full turn: the
    // same attitude, but interpolating between the raw values would roll the satellite over.
    all += "</Point_List><Corrected_Attitudes><Angle_List>";
    // The attitude is given relative to the earth's axes. The sensor's z axis points down.
    for (int i = -8; i <= 8; ++i)
        all += "<Angle>" + time(i * 0.125) + "<YAW>0</Y><PITCH>" + text(-M_PI / 2 - angleAt(i * 0.125)) + "</P><ROLL>" +
               (i % 2 ? "6.283185307179586" : "0") + "</R></Angle>";
    all += "</Angle_List><Polynomial_Look_Angles>";
    // In thousandths of a radian the angle is -2.01 + 0.01 * column, which is 0 for column 201, at
    // x = 200. One pixel is again 1e-5 radians.
    for (int k = 0; k < 4; ++k)
        all += "<XLOS_" + std::to_string(k) + ">" +
               (k == 0   ? "-2.01"
                : k == 1 ? "0.01"
                         : "0") +
               "</X><YLOS_" + std::to_string(k) + ">0</Y>";
    all += "<Instrument_Biases><YAW>0</Y><PITCH>0</P><ROLL>0</R>";
    files::write(file("formosat2.dim"), all);
    check<IFormosat2Xform>(classes::Formosat2Xform, file("formosat2.dim"), {200, -150});
}

// The first call passes no place for seconds and fixes the day; the second reads a time one second
// before that day began and gets -1.
TEST(PushbroomUtilities, CountSecondsFromTheDayThatWasReadFirst) {
    const auto utilities = create<IPushbroomUtilities>(classes::PushbroomUtilities);
    int32_t day = 0;
    double seconds = 0;
    ASSERT_EQ(utilities->ParseTime("2007-03-05T00:00:01.5", &day, nullptr), S_OK);
    ASSERT_EQ(utilities->ParseTime("2007-03-04T23:59:59", nullptr, &seconds), S_OK);
    EXPECT_EQ(seconds, -1);
    EXPECT_EQ(utilities->ParseTime("soon", nullptr, &seconds), E_INVALIDARG);

    const double from[3] = {7e6, 0, 0}, down[3] = {-1, 0, 0}, away[3] = {1, 0, 0};
    double longitude = 1, latitude = 1;
    ASSERT_EQ(utilities->IntersectEllipsoid(from, down, 0, &longitude, &latitude), S_OK);
    EXPECT_NEAR(longitude, 0, 1e-12);
    // A ray that misses the earth is no error: the call succeeds and returns not-a-number.
    ASSERT_EQ(utilities->IntersectEllipsoid(from, away, 0, &longitude, &latitude), S_OK);
    EXPECT_TRUE(std::isnan(longitude));
    double turned[3];
    // A quarter turn about z alone leads the x axis to the y axis, which settles the sense of the
    // rotation.
    ASSERT_EQ(utilities->RotateVector(away, 0, 0, M_PI / 2, turned), S_OK);
    EXPECT_NEAR(turned[1], 1, 1e-12);
}

}  // namespace
}  // namespace vexa
