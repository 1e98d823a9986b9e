/*
 * Draws a film and its scans from formulas, so that the true spot of each mark is known exactly.
 * `filmAt` gives the film's value at a place in millimetres, with `markAt` for the marks on it,
 * and `wayTo` leads from the film to the scan. A scan is drawn backwards: each pixel goes through
 * the inverse of `wayTo` and asks the film for its value. The first test gives such images to
 * `locateMarks` in memory. The second writes them to files and runs the command, first with a
 * table of marks and then without, when it must answer from what it stored.
 */
#include "registration/pairs/film_marks.h"

#include <vexa/commands.h>
#include <vexa/geometry.h>
#include <vexa/raster_dataset.h>

#include "platform/com/activation.h"
#include "platform/com/attach.h"
#include "platform/core/containers.h"
#include "platform/geometry/planar.h"
#include "platform/raster_core/memory_source.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"
#include "registration/tie_points/matched_image.h"
#include "xform/control_points.h"

#include <cmath>

namespace vexa {
namespace {

// A film of 230 mm with a mark in each corner and at each side, scanned askew on a larger plate with writing in its
// margin.
constexpr double pixel = 0.2;
// A scan covers 1250 * 0.2 = 250 mm, which leaves room around the film's 230 mm. The picture's
// side is odd, so that pixel 20 is its very middle.
constexpr int32_t side = 1250, pictureSide = 41;
constexpr Coord marks[] = {{-106, 106}, {106, 106}, {106, -106}, {-106, -106},
                           {-110, 0},   {0, 110},   {110, 0},    {0, -110}};

// A cross in a ring; a notch tells where up is.
double markAt(double x, double y) {
    const double r = std::hypot(x, y);
    // The ring lies from 2.1 to 2.6 mm off the middle. Without the notch, 1.8 mm wide, the mark
    // would look the same after each quarter turn.
    if (r < 2.6 && r > 2.1 && !(y > 0 && std::fabs(x) < 0.9)) return 0.9;
    return (std::fabs(x) < 0.25 || std::fabs(y) < 0.25) && r < 1.6 ? 0.9 : 0.1;
}
double filmAt(Coord at) {
    // No two marks are closer than 8 mm, so the first one within 4 mm is the only one. Marks come
    // before the writing, which thus never runs through them.
    for (const Coord mark : marks)
        if (std::hypot(at.x - mark.x, at.y - mark.y) < 4) return markAt(at.x - mark.x, at.y - mark.y);
    // The larger coordinate makes square zones: the photo up to 102 mm, the dark margin up to 115
    // and the bright plate beyond. Writing ends at 113.
    const double most = std::max(std::fabs(at.x), std::fabs(at.y));
    if (most < 102) return 0.5 + 0.2 * std::sin(at.x / 3.1) * std::cos(at.y / 2.3) + 0.15 * std::sin(at.x * at.y / 90);
    const bool isWritten =
        most < 113 && std::fmod(std::fabs(at.x * 1.7) + 3, 5) < 1.2 && std::fmod(std::fabs(at.y), 7) < 4;
    return most < 115 ? (isWritten ? 0.85 : 0.1) : 1;
}
// The value of a pixel as a scanner sees it: the mean over its area.
template<class Value> float smooth(double x, double y, Value&& value) {
    double sum = 0;
    // Samples lie at -0.375, -0.125, 0.125 and 0.375 of a pixel from its middle, both ways. Whole
    // coordinates are therefore the middles of pixels.
    for (int i = 0; i < 16; ++i) sum += value(Coord{x + (i % 4 - 1.5) / 4, y + (i / 4 - 1.5) / 4});
    return static_cast<float>(sum / 16);
}

// From the film to the scan, after so many quarter turns counterclockwise.
Affine wayTo(int turns) {
    // The factor for y is negative, as y goes up on the film while rows go down. The two small
    // shears and the scales differ, so a mere rotation with one scale wouldn't fit; it takes an
    // affine transformation.
    const Affine askew = Affine{1 / pixel, 0.006 / pixel, 0, 0.005 / pixel, -1.001 / pixel, 0};
    Affine way = askew;
    // Each round leads (1, 0) to (0, -1), from right to up where rows go downwards, which is
    // counterclockwise.
    for (int i = 0; i < turns; ++i) way = Affine{0, 1, 0, -1, 0, 0}.after(way);
    // The shift comes last, so the turns go around the film's middle, which lies at (632.3, 613.4)
    // in every scan.
    return Affine{1, 0, side / 2.0 + 7.3, 0, 1, side / 2.0 - 11.6}.after(way);
}
template<class Value> std::shared_ptr<MemorySource> imageOf(int32_t size, Value&& value) {
    const auto image = std::make_shared<MemorySource>(SourceShape{{-0.5, 0.5, 1, 1, size, size}, {}, {{PT_F32, {}}}});
    image->plane(1).mask.setAll();
    for (int32_t y = 0; y < size; ++y)
        for (int32_t x = 0; x < size; ++x)
            static_cast<float*>(image->plane(1).pixels)[y * size + x] = smooth(x, y, value);
    return image;
}
auto scanOf(int turns) {
    // The inverse is made once, in the capture, and not for each of the 25 million samples of a
    // scan.
    return imageOf(side, [back = wayTo(turns).inverse()](Coord at) { return filmAt(back(at)); });
}
auto picture() {
    // Rows are turned round so that y goes up, as `markAt` expects. The picture reaches 4 mm from
    // its middle, just as far as a mark reaches in `filmAt`.
    return imageOf(pictureSide,
                   [](Coord at) { return markAt((at.x - pictureSide / 2) * pixel, (pictureSide / 2 - at.y) * pixel); });
}

TEST(FilmMarks, AreFoundHoweverTheScanIsTurned) {
    std::vector<FilmMark> film;
    const GrayImage look = readGray(*picture(), 1, {0, 0, pictureSide, pictureSide});
    for (const Coord mark : marks) film.push_back({mark, look, {pictureSide / 2, pictureSide / 2}});
    for (int turns = 0; turns < 4; ++turns) {
        SCOPED_TRACE(turns);
        // The turns aren't passed on, so they have to be found from the marks alone.
        const LocatedMarks found = locateMarks(*scanOf(turns), film, pixel);
        ASSERT_EQ(found.visibleCount, std::size(marks));
        EXPECT_LT(found.error, 0.1);
        for (size_t i = 0; i < std::size(marks); ++i) {
            const Coord truth = wayTo(turns)(marks[i]);
            EXPECT_LT(std::hypot(found.places[i].pixel.x - truth.x, found.places[i].pixel.y - truth.y), 0.1);
        }
    }
    // Only the film above y = 50 is left. Of the first four marks, those in the corners, two are
    // there, too few for a result but still counted.
    const auto torn = imageOf(side, [back = wayTo(0).inverse()](Coord at) {
        const Coord place = back(at);
        return place.y > 50 ? filmAt(place) : 0.1;
    });
    EXPECT_EQ(locateMarks(*torn, std::span(film).first(4), pixel).visibleCount, 2);
}

const Attached attached;

class ScansOfFilm : public TestFolder {
protected:
    std::string write(const std::string& name, const MemorySource& image) const {
        const int32_t size = image.shape()->grid.columns;
        const OwnedPlane bytes(size, size, PT_U8);
        // Adding 0.5 rounds to the nearest byte. The largest value, 1, gives 255.5, which is cut
        // to 255 and doesn't wrap around.
        for (size_t i = 0; i < bytes.plane().size(); ++i)
            static_cast<uint8_t*>(bytes.plane().pixels)[i] =
                static_cast<uint8_t>(static_cast<const float*>(image.plane(1).pixels)[i] * 255 + 0.5F);
        bytes.plane().mask.setAll();
        RasterWriter writer(path(name), formatNamed("TIFF"), {.columns = size, .rows = size, .hasHoles = false}, true);
        writer.write(0, 0, {&bytes.plane(), 1});
        writer.finish();
        return path(name);
    }
    static Variant run(std::initializer_list<std::pair<const char*, Variant>> arguments) {
        const auto all = newPropertySet();
        for (const auto& [name, value] : arguments) setProperty(all.get(), name, value);
        Variant result;
        check(create<IRasterCommander>(classes::RasterCommander)
                  ->Execute(Bstr("LocateFiducials"), Variant(all), result.out()));
        return result;
    }
};

TEST_F(ScansOfFilm, KeepTheirMarks) {
    TableSchema schema;
    // There are no fields for the middle of the mark in its picture, so the command has to take
    // the middle of the picture.
    schema.fields = {
        {"CameraID"}, {"X", FieldType::real}, {"Y", FieldType::real}, {"Picture"}, {"PixelSize", FieldType::real}};
    Table table = Database::open(path("cameras.gpkg"), Database::create).createTable("Marks", schema);
    const std::string look = write("mark.tif", *picture());
    for (const Coord mark : marks) table.insert({0, {std::string("old"), mark.x, mark.y, look, pixel}, {}});

    const std::string scan = write("scan.tif", *scanOf(1)), tablePath = path("cameras.gpkg/Marks");
    // The order matters: the first run finds the marks and stores them with the scan, and the
    // second has nothing else to answer from. An `FCS` of 2 stands for one quarter turn, as in
    // `scanOf(1)`.
    for (const bool isNew : {true, false}) {
        const Variant result = isNew ? run({{"Raster", scan}, {"TemplateTable", tablePath}, {"FCS", int32_t{2}}})
                                     : run({{"Raster", scan}});
        const auto found = result.object<IPropertySet>();
        // The default is the wrong answer, so that a missing property fails the test too.
        EXPECT_EQ(property(found.get(), "ComputeFromRaster", !isNew), isNew);
        EXPECT_LT(property(found.get(), "RMSE", 9.0), 0.1);
        const auto places = pointsOf(property(found.get(), "ImageFiducials").object<IPointCollection>().get());
        ASSERT_EQ(places.size(), std::size(marks));
        const Coord truth = wayTo(1)(marks[0]);
        EXPECT_NEAR(places[0].x, truth.x, 0.1);
        // The command returns y upwards, hence the minus.
        EXPECT_NEAR(places[0].y, -truth.y, 0.1);
    }
    // Nothing outside the marks is matched, although there is much writing.
    const auto dataset = create<IRasterDataset>(classes::RasterDataset);
    check(dataset->OpenFromFile(Bstr(scan)));
    MatchedImage image(1, dataset.get(), {}, 1);
    image.extract(Args(Variant(newPropertySet())));
    ASSERT_FALSE(image.features.features.empty());
    for (const Feature& feature : image.features.features) {
        // Features are in pixels of the scan and are taken back to the film, where the limit is in
        // millimetres.
        const Coord at = wayTo(1).inverse()({feature.column, feature.row});
        EXPECT_LT(std::max(std::fabs(at.x), std::fabs(at.y)), 112);
    }

    const auto refused = [&](const std::string& image) {
        try {
            run({{"Raster", image}, {"TemplateTable", tablePath}});
        } catch (const Failure& failure) {
            return failure.text();
        }
        return std::string("nothing");
    };
    // Smooth waves without any mark. The command must refuse them and say how many of the eight it
    // found.
    const auto ground = [](Coord at) { return 0.5 + 0.3 * std::sin(at.x / 9) * std::cos(at.y / 7 + at.x / 31); };
    const std::string photo = write("photo.tif", *imageOf(side, ground));
    EXPECT_NE(refused(photo).find("of the 8 marks"), std::string::npos) << refused(photo);
}

}  // namespace
}  // namespace vexa
