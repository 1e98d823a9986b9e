/*
 * The tests build models from a sample record, or from copies in which a piece of text was
 * replaced, to reach each image formation and each kind of damage. They compare places on the
 * ground with known coordinates, lead them back to pixels, and check the side of the flight and
 * the errors.
 */
#include "sensor/radar/sicd_model.h"

#include "platform/com/error.h"
#include "platform/core/file.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

std::string record() { return readFile(RADAR_SAMPLES "/sicd.xml"); }

// Replaces the first occurrence only. If the text isn't found, the expectation names it, and
// replace then throws, so no test goes on with an unchanged record.
std::string replaced(std::string text, const std::string& from, const std::string& to) {
    const size_t at = text.find(from);
    EXPECT_NE(at, std::string::npos) << from;
    return text.replace(at, from.size(), to);
}

TEST(SicdModel, PlacesPixelsWhereTheRecordSays) {
    const SicdModel model = SicdModel::fromXml(record());
    // Row 747 and column 861 are the scene's centre, which lies on the equator at longitude 0. Its
    // distance from the earth's centre is thus the ellipsoid's larger half axis.
    const auto centre = model.toGround({747, 861}, 0);
    ASSERT_TRUE(centre);
    EXPECT_LT(lengthOf(minus(toGeocentric(*centre), {6378137, 0, 0})), 1e-3);

    const struct {
        double row, column, latitude, longitude;
    } corners[] = {{0, 0, 0.00807813, -0.00612000},
                   {0, 1722, 0.00567236, 0.00742951},
                   {1493, 1722, -0.00806358, 0.00612570},
                   {1493, 0, -0.00565726, -0.00743422}};
    for (const auto& corner : corners) {
        const auto place = model.toGround({corner.row, corner.column}, 0);
        ASSERT_TRUE(place);
        // 1e-8 degrees are about a millimetre on the ground.
        EXPECT_NEAR(place->latitude, corner.latitude, 1e-8);
        EXPECT_NEAR(place->longitude, corner.longitude, 1e-8);
    }
}

// The grid type stays RGAZIM, so the algorithm's name alone leads to the other formation. The
// polar parameters remain in the record but aren't read.
std::string compressed() {
    return replaced(replaced(record(), ">PFA<", ">RGAZCOMP<"), "</SICD>",
                    "<RgAzComp><AzSF>-5.789e-7</AzSF></RgAzComp></SICD>");
}

// So far away, circles around the antenna are nearly straight.
TEST(SicdModel, PlacesCompressedRangeAndAzimuthLikeAnImageInAPlane) {
    const SicdModel model = SicdModel::fromXml(compressed()),
                    plane = SicdModel::fromXml(replaced(record(), ">RGAZIM<", ">PLANE<"));
    for (const SicdModel::Pixel corner : {SicdModel::Pixel{0, 0}, {0, 1722}, {1493, 1722}, {1493, 0}}) {
        const auto place = model.toGround(corner, 0), there = plane.toGround(corner, 0);
        ASSERT_TRUE(place && there);
        EXPECT_LT(lengthOf(minus(toGeocentric(*place), toGeocentric(*there))), 1);
    }
}

TEST(SicdModel, LeadsBackFromTheGroundHoweverTheImageWasFormed) {
    // The time of closest approach depends on the column in metres: 1000 metres aside it is 1.5 +
    // 0.1 = 1.6 seconds.
    const std::string polar = record(), inverse =
                                            "<RMA><INCA><TimeCAPoly><Coef exponent1=\"0\">1.5</Coef>"
                                            "<Coef exponent1=\"1\">0.0001</Coef></TimeCAPoly><DRateSFPoly>"
                                            "<Coef exponent1=\"0\" exponent2=\"0\">0.95</Coef></DRateSFPoly>"
                                            "<R_CA_SCP>1675000</R_CA_SCP></INCA></RMA></SICD>";
    const std::string records[] = {polar, replaced(polar, ">RGAZIM<", ">PLANE<"), compressed(),
                                   replaced(replaced(polar, ">RGAZIM<", ">RGZERO<"), "</SICD>", inverse)};
    // The four records cover the four cases of contourAt.
    for (const std::string& text : records) {
        const SicdModel model = SicdModel::fromXml(text);
        for (const SicdModel::Pixel pixel : {SicdModel::Pixel{0, 0}, {1400.25, 30}, {747, 861}, {12, 1700.5}}) {
            // A height other than zero shows that the way back relies on the place itself and not
            // on the ellipsoid's surface.
            const auto place = model.toGround(pixel, 321);
            ASSERT_TRUE(place);
            const SicdModel::Pixel back = model.toImage(toGeocentric(*place));
            EXPECT_NEAR(back.row, pixel.row, 2e-3);
            EXPECT_NEAR(back.column, pixel.column, 2e-3);
        }
    }
}

TEST(SicdModel, SeesOneSideOfTheFlightAlone) {
    // Both records give the same ranges and rates, so only the side tells them apart. The place
    // found on the right has a matching pixel in the left model too, which toImage must reject.
    const SicdModel left = SicdModel::fromXml(record()),
                    right = SicdModel::fromXml(replaced(record(), "<SideOfTrack>L<", "<SideOfTrack>R<"));
    const Geocentric place = toGeocentric(*right.toGround({747, 861}, 0));
    EXPECT_NEAR(right.toImage(place).row, 747, 0.01);
    EXPECT_TRUE(std::isnan(left.toImage(place).row));
}

TEST(SicdModel, DamagedRecordsAreRefused) {
    const std::string text = record();
    // Each line meets another check: the XML itself, a negative count, an exponent above 60, an
    // unknown grid type and a missing element. The exponent of two billion still fits into an int,
    // so it reaches the check unchanged.
    EXPECT_THROW(SicdModel::fromXml("no record"), Failure);
    EXPECT_THROW(SicdModel::fromXml(replaced(text, "<FirstRow>0", "<FirstRow>-5")), Failure);
    EXPECT_THROW(SicdModel::fromXml(replaced(text, "exponent1=\"5\"", "exponent1=\"2000000000\"")), Failure);
    EXPECT_THROW(SicdModel::fromXml(replaced(text, "RGAZIM", "OTHER")), Failure);
    EXPECT_THROW(SicdModel::fromXml(replaced(text, "<SideOfTrack>L</SideOfTrack>", "")), Failure);
}

}  // namespace
}  // namespace vexa
