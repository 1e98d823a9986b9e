#include "platform/com/attach.h"
#include "platform/com/object.h"
#include "platform/raster_store/test_folder.h"
#include "registration/base/sensor_view.h"
#include "registration/base/test_photos.h"
#include "registration/pairs/operations.h"

#include <functional>

namespace vexa {
namespace {

const Attached attached;

class Registering : public TestFolder {
protected:
    // An image whose pixels truly lie where `truth` says, and that claims to lie in a grid of its own, or nowhere.
    Ref<IRasterDataset> write(const char* name, int32_t columns, int32_t rows,
                              const std::function<Coord(Coord pixel)>& truth, const GridGeometry* claimed,
                              double gain = 200, double water = -1) {
        const OwnedPlane pixels(columns, rows, PT_U8);
        pixels.plane().valid.fill(0, pixels.plane().size(), true);
        const auto view = pixels.plane().as<uint8_t>();
        for (int32_t row = 0; row < rows; ++row)
            for (int32_t column = 0; column < columns; ++column) {
                const Coord place = truth({double(column), double(row)});
                view.at(column, row) = static_cast<uint8_t>(
                    place.x < water ? 40 : 20 + gain * TestBlock::colourAt({place.x, place.y, 0}, 0));
            }
        NewRaster about{.columns = columns, .rows = rows, .type = PT_U8, .hasHoles = false};
        if (claimed) about.transform = transformOf(*claimed), about.reference = testMap();
        RasterWriter writer(path(name), formatNamed("TIFF"), about, true);
        writer.write(0, 0, {&pixels.plane(), 1});
        writer.finish();
        const auto dataset = create<IRasterDataset>(classes::RasterDataset);
        check(dataset->OpenFromFile(Bstr(path(name))));
        return dataset;
    }
    static Ref<IRaster> full(const Ref<IRasterDataset>& dataset) {
        Ref<IRaster> raster;
        check(dataset.query<IRasterDataset2>()->CreateFullRaster(raster.out()));
        return raster;
    }
};

TEST_F(Registering, AnImageTakesItsPlaceFromAnother) {
    const double east = TestBlock::east, north = TestBlock::north;
    const GridGeometry grid{east - 120, north + 100, 0.25, 0.25, 1000, 800};
    const auto reference = write(
        "map.tif", grid.columns, grid.rows, [&](Coord p) { return grid.centreOf(int64_t(p.x), int64_t(p.y)); }, &grid);
    for (const double degrees : {0.0, 14.0, -80.0}) {
        SCOPED_TRACE(degrees);
        const double turn = degrees * 3.14159265358979 / 180, c = 0.3 * std::cos(turn), s = 0.3 * std::sin(turn);
        const auto truth = [&](Coord p) {
            const double x = p.x - 250, y = 200 - p.y;
            return Coord{east + 10.07 + c * x - s * y, north - 8.03 + s * x + c * y};
        };
        const GridGeometry claimed{east - 75 + 21, north + 60 - 17, 0.3, 0.3, 500, 400};
        const auto image = write("image.tif", 500, 400, truth, &claimed, 110);
        const Job job({}, newPropertySet(), nullptr);
        registerRaster(job, full(image), full(reference), {"", 1, "", path("residuals.txt")});

        const auto again = create<IRasterDataset>(classes::RasterDataset);
        check(again->OpenFromFile(Bstr(path("image.tif"))));
        std::vector<WKSPointZ> corners{{5, 5, 0}, {494, 5, 0}, {494, 394, 0}, {250, 200, 0}}, places = corners;
        SensorView(again.get(), testMap()).toMap(places);
        for (size_t i = 0; i < corners.size(); ++i) {
            const Coord there = truth({corners[i].x, corners[i].y});
            EXPECT_LT(std::hypot(places[i].x - there.x, places[i].y - there.y) / 0.3, 0.05);
        }
        // It is back where it was.
        registerRaster(job, full(again), nullptr, {"reset", 1, "", ""});
        check(again->OpenFromFile(Bstr(path("image.tif"))));
        places = corners;
        SensorView(again.get(), testMap()).toMap(places);
        EXPECT_NEAR(places[3].x, claimed.centreOf(250, 200).x, 1e-6);
    }
}

}  // namespace
}  // namespace vexa
