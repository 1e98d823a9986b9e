/*
 * Tests how the statistics of single images are combined into those of a mosaic, and what the
 * target, the measurements and the stretch before the correction make of them. Most tests build
 * item records in memory, add them to a survey and compare the finished colours with numbers that
 * follow from evenly distributed values. Two tests fill the colours of a mosaic by hand, since
 * they look at the measuring of an image and at the cells of a target. Refusals are compared by
 * parts of their text.
 */
#include "color/survey.h"

#include "color/balance/mosaic_target.h"
#include "color/measure_image.h"
#include "platform/raster_core/memory_source.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

namespace vexa {
namespace {

const SpatialReference utm33 = SpatialReference::fromCode(32633);

// An image of 100 x 100 cells with evenly distributed values from `low` to `low + width`.
ItemRecord image(rstPixelType type, double left, double low, double width, size_t bins, int bands = 1) {
    // The record covers 200 x 200 map units, as its cells are 2 units wide. The histogram starts
    // half a level below `low`, so that whole values lie in the middle of their levels. The
    // deviation is that of an even distribution, the width divided by the root of 12. `bins`
    // should divide 10000 if the counts are to add up to all cells: 250 bins get 40 each, but 256
    // bins get 39 and lose 16 cells.
    ItemRecord record;
    record.raster.columns = record.raster.rows = 100;
    record.raster.reference = utm33;
    record.raster.transform = {left, 2, 0, 5000000, 0, -2};
    for (int band = 0; band < bands; ++band) {
        BandInfo& info = record.raster.bands.emplace_back();
        info.type = type;
        info.hasHistogram = true;
        info.statistics = StoredStatistics{low, low + width - 1, low + (width - 1) / 2, width / std::sqrt(12)};
        record.histograms.push_back(
            BandHistogram{low - 0.5, low + width - 0.5, std::vector<uint64_t>(bins, 10000 / bins)});
    }
    return record;
}

// Returns the text of the refusal, or an empty string if all images are accepted. Ids count up
// from 7, so the second image is called 8 in a message and the third 9. The call of finish()
// belongs inside the try block, because an empty list is refused there and not by add().
std::string refusalOf(const std::vector<ItemRecord>& images) {
    try {
        SurveyOfColors survey(utm33);
        for (int64_t id = 7; const ItemRecord& one : images) survey.add(id++, one);
        survey.finish();
    } catch (const NotCorrected& reason) {
        return reason.text();
    }
    return "";
}

}  // namespace

// Images with different ranges and histogram bins: their values have to be added at the right levels.
TEST(SurveyOfColors, AddsValuesOfAllImages) {
    SurveyOfColors survey(utm33);
    // The finest cell is given as 1 here, while the next image leaves it to be computed from its
    // extent.
    survey.add(7, image(PT_U16, 500000, 1000, 1000, 250), 1);
    survey.add(9, image(PT_U16, 500100, 3000, 500, 125));
    const auto [images, mosaic] = survey.finish();
    EXPECT_EQ(mosaic.extent, (Box2{500000, 4999800, 500300, 5000000}));
    EXPECT_EQ(mosaic.cellSize, 1) << "of the finest image";
    EXPECT_EQ(images[1].id, 9);
    // The mean of the two minimums, 1000 and 3000.
    EXPECT_EQ(mosaic.averages[0].minimum, 2000);
    // Both images have 10000 cells. A quarter of all 20000 is cut off below, which is the lower
    // half of the first image and leads to 1500. Above, 12000 are cut off: the whole second image
    // and the top 2000 of the first, whose values end at 1800.
    const BandColors part = clippedColors(mosaic.histograms[0], 0.25, 0.6);
    EXPECT_NEAR(part.minimum, 1500, 20);
    EXPECT_NEAR(part.maximum, 1800, 20);
    EXPECT_NEAR(part.mean, 1650, 20);
    EXPECT_EQ(mosaic.range.minimum, 1000);
    EXPECT_EQ(mosaic.range.maximum, 3499);
    // A histogram without counts gives zeros instead of a division by nothing.
    EXPECT_EQ(clippedColors({}, 0.1, 0.1).maximum, 0);

    SurveyOfColors echoes(utm33);  // in hundredths of decibels
    echoes.add(1, image(PT_S16, 500000, -3000, 1000, 250));
    const ValueRange range = echoes.finish().mosaic.range;
    EXPECT_EQ(std::pair(range.minimum, range.maximum), std::pair(-3000.0, -2001.0));
}

TEST(SurveyOfColors, WideImagesBesideAFineOneAreLookedAtInFewCells) {
    SurveyOfColors survey(utm33);
    survey.add(1, image(PT_U8, 500000, 0, 256, 256));
    // In cells of 0.001, each image would be 200000 cells wide. The mosaic's cells have to be at
    // least 0.04 for the limit of 5000.
    survey.add(2, image(PT_U8, 500050, 0, 256, 256), 0.001);
    EXPECT_LE(200 / survey.finish().mosaic.cellSize, 5000);
}

// If the averaging areas differed, the contrast between light and dark parts of a large image would grow wherever small
// images lie beside it.
TEST(MeasureImage, SeesAsMuchOfTheSceneAsTheTarget) {
    const GridGeometry grid{500000, 5000000, 1, 1, 1000, 1000};
    const auto fields = std::make_shared<MemorySource>(SourceShape{grid, utm33, {{PT_U8}}});
    // Stripes of 60 cells, alternately 150 and 60. An averaging area wider than a stripe would mix
    // both values, and the local means would no longer come within 5 of them.
    for (int y = 0; y < 1000; ++y)
        for (int x = 0; x < 1000; ++x) fields->plane(1).as<uint8_t>().at(x, y) = x / 60 % 2 ? 60 : 150;
    MosaicColors mosaic;
    mosaic.reference = utm33;
    mosaic.extent = grid.extent();
    mosaic.cellSize = 1;
    mosaic.tellsOpacity = {false};
    mosaic.averages.resize(1);
    const ImageMeasures seen = measureImage({fields, 1, 1}, {1, grid.extent(), {{60, 150, 105, 45}}}, mosaic,
                                            GridGeometry::divided(grid.extent(), 40, 40), {});
    const auto [least, most] = std::ranges::minmax(seen.localSurface.means);
    EXPECT_NEAR(least, 60, 5);
    EXPECT_NEAR(most, 150, 5);
}

// If the target were too coarse, fields and forests along a long flight would get the same brightness.
TEST(MosaicTarget, TellsAsMuchOfALongFlightAsOfABlock) {
    MosaicColors mosaic;
    std::vector<ImageColors> images;
    // Each image is 1000 wide and begins 600 after the one before, so the flight is 60400 long but
    // only 1000 high.
    for (int i = 0; i < 100; ++i)
        mosaic.extent.add(images.emplace_back(i, Box2{i * 600.0, 0, i * 600.0 + 1000, 1000}).extent);
    mosaic.cellSize = 1;
    mosaic.tellsOpacity = {false};
    std::vector<size_t> all(images.size());
    std::iota(all.begin(), all.end(), 0);
    const std::vector<TargetGroup> groups = targetGroups(mosaic, images, all, {}, true);
    ASSERT_EQ(groups.size(), 1U);
    // More than 15 cells of the target have to fit across one image, however long the mosaic is.
    EXPECT_LT(MosaicTarget(mosaic, images, groups[0], {}).grid().cellWidth, 1000 / 15);
}

// An additional image must not change the target that others were corrected to.
TEST(SurveyOfColors, LeavesTheAimOfCorrectedImages) {
    const auto survey = [](bool isMore) {
        SurveyOfColors survey(utm33);
        survey.add(1, image(PT_U16, 500000, 300, 1000, 250));
        // Brighter, wider in range and finer than the first image, so that it would change each of
        // the compared values if it counted.
        if (isMore) survey.add(2, image(PT_U16, 500100, 2000, 5000, 250), 0.1, true);
        return survey.finish();
    };
    const auto [images, mosaic] = survey(true);
    const MosaicColors alone = survey(false).mosaic;
    EXPECT_EQ(images[1].bands[0].minimum, 2000);
    EXPECT_EQ(mosaic.range.maximum, alone.range.maximum);
    EXPECT_EQ(mosaic.averages[0].mean, alone.averages[0].mean);
    EXPECT_EQ(mosaic.clippedBands[0].maximum, alone.clippedBands[0].maximum);
    EXPECT_EQ(mosaic.cellSize, alone.cellSize);
}

// Images of a group share the mean of their ranges, so some images have pixels beyond it.
TEST(SurveyOfColors, BrightPixelsOfAGroupStayBright) {
    SurveyOfColors survey(utm33);
    survey.add(7, image(PT_U8, 500000, 0, 150, 150));
    survey.putIntoGroup("June");
    survey.add(8, image(PT_U8, 500100, 60, 190, 190));
    survey.putIntoGroup("June");
    survey.add(9, image(PT_U8, 500100, 90, 40, 40));
    const auto [images, mosaic] = survey.finish();
    // The ranges 0 to 149 and 60 to 249 have the mean 30 to 199, so this image has levels well
    // above the shared end. They must stay at the top: a table that overflowed there would fall
    // from one level to the next.
    const LevelMap map = preStretchOf(images[1], mosaic, {.preStretch = StretchByPercent}).value();
    for (int level = 1; level < 256; ++level) EXPECT_GE(map(0, level), map(0, level - 1)) << level;

    // A gamma brightens what was stretched, but makes no more pixels white.
    ImageColors plain = images[2];
    // The expected values fit a stretch over two deviations on either side of the mean of 109.5,
    // which is 99.5 to 119.5. So 110 lies near the middle, 117 stays below white in spite of the
    // gamma, and 120 is beyond the end.
    plain.bands[0].deviation = 5;
    const LevelMap bright = preStretchOf(plain, mosaic, {.preStretch = StretchByDeviation, .gamma = 1.9}).value();
    EXPECT_NEAR(bright(0, 110), 255 * std::pow(0.5, 1 / 1.9), 5);
    EXPECT_LT(bright(0, 117), 250);
    EXPECT_EQ(bright(0, 120), 255);
}

TEST(SurveyOfColors, TellsWhichImageDoesNotFit) {
    const ItemRecord plain = image(PT_U8, 500000, 0, 256, 256);
    ItemRecord bare = plain, colored = plain, white = plain;
    // Equal minimum and maximum make the image blank.
    white.raster.bands[0].statistics = StoredStatistics{255, 255, 255, 0};
    bare.raster.bands[0].statistics.reset();
    colored.raster.bands[0].hasColors = true;
    EXPECT_EQ(refusalOf({plain, plain}), "");
    EXPECT_EQ(refusalOf({white, plain, white, plain}), "") << "what shows nothing is left out, also as the first one";
    // With a width of 1 the image is black throughout. If it set the type and the number of bands,
    // the plain image after it would be refused.
    EXPECT_EQ(refusalOf({image(PT_U16, 0, 0, 1, 1, 2), plain}), "") << "nor do its bands and type count";
    EXPECT_NE(refusalOf({}).find("No row"), std::string::npos);
    EXPECT_NE(refusalOf({plain, image(PT_U8, 0, 0, 256, 256, 2)}).find("8."), std::string::npos);
    EXPECT_NE(refusalOf({plain, image(PT_U16, 0, 0, 256, 256)}).find("pixel type"), std::string::npos);
    EXPECT_NE(refusalOf({plain, plain, bare}).find("9. Use the Build Pyramids"), std::string::npos);
    EXPECT_NE(refusalOf({colored}).find("colormaps"), std::string::npos);
    EXPECT_NE(refusalOf({image(PT_F32, 0, 0, 256, 256)}).find("pixel type"), std::string::npos);
}

}  // namespace vexa
