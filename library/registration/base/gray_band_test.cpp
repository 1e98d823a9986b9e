/*
 * Runs `grayBand` over test photos with other bands, depths and opacities, and compares the range,
 * mean and number of valid pixels of the results. A helper reads each band whole and checks its
 * range itself, so that the test body compares only means and counts. The last part reads one
 * pixel without stretching and works out the expected grey from the colours of the test scene.
 */
#include "registration/base/gray_band.h"

#include "platform/com/attach.h"
#include "platform/raster_store/test_folder.h"
#include "registration/base/test_photos.h"

namespace vexa {
namespace {

const Attached attached;

class GrayBandTest : public TestFolder {};

// Matching sees no difference between images with other bands, depths and opacities.
TEST_F(GrayBandTest, IsOneForAllImages) {
    const std::vector<std::string> photos = writeTestPhotos(path(""));
    const Variant named(photos[5]);
    const auto dataset = create<IRasterDataset>(classes::RasterDataset);
    check(dataset->OpenFromFile(Bstr(photos[5])));
    // With this property `extractBand` has a band to find. The same dataset without the option is
    // still mixed from its bands, so the two results must differ.
    check(dataset.query<IRasterKeyProperties>()->SetProperty(Bstr(referenceBandProperty), Variant("Band_2")));
    const auto meanOf = [](const Variant& image, GrayOptions options = {}) {
        const auto gray = grayBand(image, options);
        EXPECT_EQ(gray->shape()->bands.size(), 1u);
        EXPECT_EQ(gray->shape()->grid.columns, TestBlock::columns);
        const OwnedPlane read(TestBlock::columns, TestBlock::rows, PT_F32);
        gray->read(1, {0, 0, TestBlock::columns, TestBlock::rows}, read.plane());
        double sum = 0, least = INFINITY, most = 0, count = 0;
        read.plane().as<float>().forEachValid([&](float value) {
            sum += value;
            least = std::min<double>(least, value);
            most = std::max<double>(most, value);
            ++count;
        });
        // The ends are compared exactly: stretching cuts off the outermost thousandth, so some
        // pixels lie right at 0 and at the top.
        EXPECT_EQ(least, 0);
        EXPECT_EQ(most, options.bytes ? 255 : 1);
        return std::pair(sum / count, count);
    };
    const double all = TestBlock::columns * TestBlock::rows;
    for (const int image : {0, +TestBlock::of16Bits, +TestBlock::greyWithAlpha}) {
        const auto [mean, count] = meanOf(Variant(photos[static_cast<size_t>(image)]));
        EXPECT_NEAR(mean, 0.5, 0.1) << image;
        // The photo with opacity has 20 columns without data. They must be missing from the count,
        // not read as black.
        EXPECT_EQ(count, image == TestBlock::greyWithAlpha ? all - 20 * TestBlock::rows : all) << image;
    }
    // Bytes are whole numbers, so their mean may differ a little from 255 times the mean of the
    // floats.
    EXPECT_NEAR(meanOf(named, {.bytes = true}).first, 255 * meanOf(named).first, 1);
    EXPECT_NE(meanOf(Variant(dataset), {.extractBand = true}), meanOf(Variant(dataset)));

    const auto unchanged = grayBand(Variant(photos[TestBlock::of16Bits]), {.keepsValues = true});
    const OwnedPlane pixel(1, 1, PT_F32);
    unchanged->read(1, {300, 200, 1, 1}, pixel.plane());
    const TestBlock::Place ground = TestBlock::groundAt(TestBlock::cameraOf(TestBlock::of16Bits), 300, 200);
    const double grey = 0.299 * TestBlock::colourAt(ground, 0) + 0.587 * TestBlock::colourAt(ground, 1) +
                        0.114 * TestBlock::colourAt(ground, 2);
    // The photo of 16 bits holds 4000 times the scene's colour. A grey of 0.5 would be read as
    // 2000 here, not as a value from 0 to 1.
    EXPECT_NEAR(*static_cast<const float*>(pixel.plane().pixels), 4000 * grey, 1);
}

}  // namespace
}  // namespace vexa
