/*
 * Checks the alignment of camera bands from end to end on synthetic photos. It draws four images
 * whose bands are displaced by known transformations, writes them as TIFF files, gathers them in a
 * mosaic dataset and runs alignCameraBands on its catalog. It then measures the remaining shift
 * between the bands through the catalog's own rasters, and runs the alignment again to see that
 * finished images are left out.
 */
#include "matching/band_shift.h"
#include "platform/com/attach.h"
#include "platform/function_rasters/chain_input.h"
#include "platform/raster_store/test_folder.h"
#include "registration/base/catalog_images.h"
#include "registration/base/test_photos.h"
#include "registration/pairs/operations.h"

namespace vexa {
namespace {

const Attached attached;

class CameraBands : public TestFolder {};

// Four lenses side by side, rotated a little. The third band is a negative. Another camera with a single lens flew
// along, and a flight over water, which shows nothing to align by and mustn't be aligned like the others.
TEST_F(CameraBands, AreBroughtOntoEachOther) {
    constexpr int32_t columns = 900, rows = 700, bands = 4;
    const std::array<Affine, bands> truth{Affine{}, Affine{1.002, 0.004, 12.3, -0.004, 1.002, -7.6},
                                          Affine{0.998, -0.01, -21.4, 0.01, 0.998, 15.2},
                                          Affine{1, 0, 3.5, 0, 1, 0.25}};
    std::vector<std::string> paths;
    for (int image = 0; image < 4; ++image) {
        std::vector<OwnedPlane> owned;
        std::vector<Plane> planes;
        for (int32_t band = 0; band < (image == 2 ? 1 : bands); ++band) {
            owned.emplace_back(columns, rows, PT_U8);
            const Plane& plane = planes.emplace_back(owned.back().plane());
            plane.mask.setAll();
            const auto view = plane.as<uint8_t>();
            // A band's pixel shows the ground that the first band shows at the inversely
            // transformed place, so truth leads from the first band to this one. In the fourth
            // band, what the first shows at (100, 100) appears at (103.5, 100.25).
            const Affine back = truth[static_cast<size_t>(band)].inverse();
            for (int32_t row = 0; row < rows; ++row)
                for (int32_t column = 0; column < columns; ++column) {
                    const Coord at = back({double(column), double(row)});
                    // Each pixel covers 0.2 units of ground, and north decreases as rows go down.
                    const double value =
                        TestBlock::colourAt({TestBlock::east + at.x * 0.2, TestBlock::north - at.y * 0.2, 0}, band);
                    // The third band gets darker where the others get brighter: a value of 0.5
                    // gives 140 there and 120 elsewhere. The last image is a uniform 20 in all
                    // bands.
                    view.at(column, row) =
                        image == 3 ? 20 : static_cast<uint8_t>(band == 2 ? 230 - 180 * value : 20 + 200 * value);
                }
        }
        paths.push_back(path("camera" + std::to_string(image) + ".tif"));
        RasterWriter writer(paths.back(), formatNamed("TIFF"),
                            {.columns = columns, .rows = rows, .bands = image == 2 ? 1 : bands, .hasHoles = false},
                            true);
        writer.write(0, 0, planes);
        writer.finish();
        const auto dataset = create<IRasterDataset>(classes::RasterDataset);
        check(dataset->OpenFromFile(Bstr(paths.back())));
        check(dataset.query<IGeoDatasetSchemaEdit2>()->AlterGeodataXform(testCamera(image).get()));
        // The number instead of a text also tests the conversion in keyOf. Without a flight of its
        // own, this four-band image would borrow the alignment of the first two.
        if (image == 3) check(dataset.query<IRasterKeyProperties>()->SetProperty(Bstr("FlightID"), Variant(7)));
    }
    const auto city = create<IMosaicDataset>(classes::MosaicDataset);
    Ref<IStringArray> refused, reasons;
    check(city.query<IMosaicDatasetEdit>()->CreateOf(Bstr(path("City.qmd")), newReference(testMap()).get(),
                                                     newStringArray(paths).get(), nullptr, refused.out(),
                                                     reasons.out()));
    Ref<IFeatureClass> catalog;
    check(city->get_Catalog(catalog.out()));

    const Job job({}, newPropertySet(), nullptr);
    const auto results = objectsOf<IPropertySet>(alignCameraBands(job, catalog.get(), nullptr).get());
    // Images that couldn't be aligned have an entry too.
    ASSERT_EQ(results.size(), 4u);
    EXPECT_EQ(property(results[1].get(), "Quality", -1.0), 1);
    EXPECT_TRUE(property(results[3].get(), "Quality").empty());
    const CatalogImages images(catalog.get());
    EXPECT_EQ(pixelsBehind(Variant(images[2].dataset()))->shape()->bands.size(), 1u);
    EXPECT_EQ(numberOf(images[0].value("BandAlignmentQuality")), 1);
    const auto pixels = pixelsBehind(Variant(images[0].dataset()));
    const CellWindow all{0, 0, columns, rows};
    // Band 1 is the reference, so each other band is matched against it. After the alignment, the
    // transformation found may move places near the four corners by less than 0.2 pixels.
    for (int32_t band = 2; band <= bands; ++band) {
        const auto left = findBandShift(readGray(*pixels, 1, all), readGray(*pixels, band, all));
        ASSERT_TRUE(left) << band;
        for (const Coord corner : {Coord{50, 50}, {850, 50}, {50, 650}, {850, 650}}) {
            const Coord at = left->transform(corner);
            EXPECT_LT(std::hypot(at.x - corner.x, at.y - corner.y), 0.2) << band;
        }
    }
    // An image is aligned only once.
    EXPECT_EQ(objectsOf<IPropertySet>(alignCameraBands(job, catalog.get(), nullptr).get()).size(), 2u);
}

}  // namespace
}  // namespace vexa
