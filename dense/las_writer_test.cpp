/*
 * Sends clouds through LasWriter and back through LasFile, and compares points, extent and
 * reference. Each pair of a map and a height code makes the whole trip and removes its file
 * afterwards, so the folder must be empty once a writer without finish() is gone as well.
 */
#include "dense/test_clouds.h"

#include "platform/geometry/heights.h"

namespace vexa {
namespace {

using LasWriterTest = CloudTest;

TEST_F(LasWriterTest, PointsAndReferencesAreReadAsTheyWereWritten) {
    constexpr int baltic = 5705, longIsland = 2263, feet = 6360;
    for (const auto& [map, heights] : {std::pair(32633, 0), std::pair(32633, baltic), std::pair(longIsland, feet),
                                       std::pair(32633, SpatialReference::ellipsoidalHeights)}) {
        const SpatialReference reference = SpatialReference::fromCode(map, heights);
        // A cell of 0.5 gives steps of 0.001, so these places are stored without loss. The colours
        // cover both ends of the range and a value that uses both bytes.
        const LasPoint wanted{.place = {east + 1.234, north + 5.678, -3.21}, .kind = 2, .color = {65535, 257, 0}};
        {
            LasWriter cloud(path("a.las"), reference, placed({0, 0, 10, 10}), cell);
            cloud.add({.place = {east + 9, north + 9, 9}, .kind = 1});
            cloud.add(wanted);
            EXPECT_FALSE(fileExists(path("a.las")));
            cloud.finish();
        }
        const LasFile file(path("a.las"));
        EXPECT_EQ(file.count(), 2u);
        EXPECT_NEAR(file.extent().xMin, wanted.place.x, 1e-6);
        EXPECT_NEAR(file.extent().yMax, north + 9, 1e-6);
        EXPECT_TRUE(file.reference().sameAs(reference)) << map << " " << heights << "\n" << file.reference().text();
        EXPECT_EQ(metresPerHeight(file.reference()), metresPerHeight(reference)) << heights;
        LasPoint found;
        // Keeps the last point only, which is why the wanted one is added second.
        file.readPoints([&](const LasPoint& point) { found = point; });
        EXPECT_NEAR(found.place.x, wanted.place.x, 1e-6);
        EXPECT_NEAR(found.place.z, wanted.place.z, 1e-6);
        EXPECT_EQ(found.kind, wanted.kind);
        EXPECT_EQ(found.color, wanted.color);
        removeFile(path("a.las"));
    }
    { LasWriter unfinished(path("b.las"), {}, placed({0, 0, 10, 10}), cell); }
    EXPECT_TRUE(std::filesystem::is_empty(path("")));
    // Without any height no point is added, yet finish() must leave a readable file.
    EXPECT_EQ(LasFile(writeCloud("none.las", {0, 0, 10, 10}, [](double, double) { return NAN; })).count(), 0u);
}

}  // namespace
}  // namespace vexa
