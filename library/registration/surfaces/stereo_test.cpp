/*
 * Tests the search for stereo pairs, the commands that work from the pairs' table, and the rules
 * for flights, ranking and tiles. The tests of `StereoTest` write a small catalog of artificial
 * photos, let `computeStereoPairs` fill the table and then step through the commands. The commands
 * are only handed out, not run, so empty files take the place of the clouds they would write.
 * Stepping to the end matters even where the arguments are ignored, because the `Used` field is
 * checked afterwards. The remaining tests need no catalog and check limits with plain numbers.
 */
#include <vexa/image_registration.h>
#include <vexa/satellite.h>

#include "command/new_command.h"
#include "platform/com/attach.h"
#include "platform/com/object.h"
#include "platform/core/file.h"
#include "platform/geometry/shape_algebra.h"
#include "platform/raster_store/test_folder.h"
#include "registration/base/catalog_images.h"
#include "registration/base/test_photos.h"
#include "registration/surfaces/operations.h"
#include "registration/surfaces/stereo_pairs.h"
#include "registration/surfaces/surface_tiles.h"

#include <numbers>

namespace vexa {
namespace {

// At namespace scope, so that it is made before the first test starts and lasts until after the
// last.
const Attached attached;

class StereoTest : public TestFolder {
protected:
    static constexpr int images = 10;  // a strip, and two of the next one

    // Each test gets a catalog of its own, so rows and set-aside images of one test can't reach
    // another.
    void SetUp() override {
        TestFolder::SetUp();
        city = writeTestCatalog(path(""), images);
        check(city->get_Catalog(catalog.out()));
        check(city->get_StereoTable(pairs.out()));
    }
    // The batch size sits in a property set of its own within the parameters. A test can pass a
    // `cell` of 0 to have the parameters refused.
    static Ref<IPropertySet> parameters(const char* method, int32_t batchSize = 1, double cell = 0.25) {
        const auto set = newPropertySet(), options = newPropertySet();
        setProperty(options.get(), "BatchSize", batchSize);
        setProperty(set.get(), "MTCOptions", Variant(options));
        setProperty(set.get(), "Method", method);
        setProperty(set.get(), "GSD", cell);
        setProperty(set.get(), "tdx", 100.0);
        setProperty(set.get(), "tdy", 100.0);
        return set;
    }
    // The arguments of all commands, with those of batches one by one.
    static std::vector<Ref<IPropertySet>> argumentsOf(IRasterCommands* commands, size_t* calls = nullptr) {
        std::vector<Ref<IPropertySet>> all;
        Ref<IRasterCommand> command;
        // The loop ends at the first result other than `S_OK`. By then the commands have been
        // asked once more after the last one, so they know that they are through.
        while (check(commands->Next(command.out())) == S_OK) {
            if (calls) ++*calls;
            Variant argument;
            check(command->get_Argument(argument.out()));
            const auto set = argument.object<IPropertySet>();
            // A command without subcommands is a single one, and its own argument is taken. In a
            // batch, each element wraps its argument once more.
            const auto batch = property(set.get(), "Subcommands").object<IVariantArray>();
            if (!batch) all.push_back(set);
            else
                for (const Variant& one : elementsOf(batch.get()))
                    all.push_back(property(one.object<IPropertySet>().get(), "Argument").object<IPropertySet>());
        }
        return all;
    }
    static std::string text(const Ref<IPropertySet>& set, const char* name) { return property(set.get(), name).text(); }

    Ref<IMosaicDataset> city;
    Ref<IFeatureClass> catalog;
    Ref<ITable> pairs;
};

TEST_F(StereoTest, PairsAreFoundAndHandedOut) {
    const Job job({}, newPropertySet(), nullptr);
    // The strips are flown in opposite directions, so `sameDirection` keeps images of different
    // strips apart.
    computeStereoPairs(job, city.get(), nullptr, {.minimumAngle = 5, .maximumAngle = 20, .sameDirection = true});
    Records<StereoPair> rows(pairs.get());
    const std::vector<StereoPair> found = rows.allRecords();
    // The first strip has eight of the ten images and so seven pairs of neighbours. The two images
    // of the next strip make the eighth.
    ASSERT_EQ(found.size(), 8u);  // neighbours of one strip; the other strip is flown the other way
    for (const StereoPair& pair : found) {
        // Catalog ids start at 1, the cameras of the test block at 0.
        const auto a = TestBlock::cameraOf(pair.firstImage - 1).centre,
                   b = TestBlock::cameraOf(pair.secondImage - 1).centre;
        EXPECT_LT(a[1], b[1]);  // the southern one first
        EXPECT_EQ(pair.firstName, TestBlock::nameOf(pair.firstImage - 1));
        const double base = std::hypot(a[0] - b[0], a[1] - b[1]), height = (a[2] + b[2]) / 2 - TestBlock::level;
        // For views that look almost straight down, a point below one camera is seen from the
        // other at an angle whose tangent is base over height. The tolerance covers the tilt and
        // the fact that the angle is measured at the centroid of the common ground.
        EXPECT_NEAR(pair.angle, std::atan(base / height) * 180 / std::numbers::pi, 1.5);
        // An image covers `rows * height / focalLength` of ground along the strip, and its
        // neighbour is shifted by the base. If it covered 100 m and the base were 40 m, a share of
        // 0.6 would be common.
        EXPECT_NEAR(pair.overlap, 1 - base / (TestBlock::rows * height / TestBlock::focalLength), 0.15);  // they tilt
        const double high = std::max(a[2], b[2]) - TestBlock::level, low = std::min(a[2], b[2]) - TestBlock::level;
        EXPECT_NEAR(pair.diffGSD, high / low, 0.02);  // tilted views make pixels longer
        EXPECT_LT(pair.obliqueness, 4);
        EXPECT_GT(areaOf(pair.commonArea), 0);
    }

    const auto cancel = create<ITrackCancel>(classes::TrackCancel);
    // Cancelled before the start, so the run has to end with `E_ABORT` and leave the eight rows as
    // they were.
    check(cancel->Cancel());
    const Job cancelled({}, newPropertySet(), cancel.get());
    try {
        computeStereoPairs(cancelled, city.get(), nullptr, {});
        ADD_FAILURE();
    } catch (const Failure& failure) {
        EXPECT_EQ(failure.code(), E_ABORT);
    }
    EXPECT_EQ(rows.table().count(), 8);

    // There is one command for each pair, and then the table tells which were used. Each image takes part twice. Another
    // run at the same time has written the pairs once more.
    computeStereoPairs(job, city.get(), nullptr, {.minimumAngle = 5, .maximumAngle = 20, .sameDirection = true});
    // The second run has doubled the rows. Below, the commands must still give each pair once and
    // mark only eight of the sixteen rows.
    ASSERT_EQ(rows.table().count(), 16);
    const auto commands = create<IStereoPairCommands>(classes::StereoPairCommands);
    // Returns the result instead of checking it, because one of the calls below is meant to fail.
    const auto start = [&](const Ref<IPropertySet>& set, double coverage) {
        return commands->Init(Bstr("GenerateDSM"), catalog.get(), nullptr, pairs.get(), Bstr("P"), coverage, 0, 0, 0, 0,
                              set.get());
    };
    ASSERT_EQ(start(parameters("ETM", 3), 2), S_OK);
    size_t calls = 0;
    const auto pairwise = argumentsOf(commands.get(), &calls);
    ASSERT_EQ(pairwise.size(), 8u);
    EXPECT_EQ(calls, 3u);
    EXPECT_EQ(text(pairwise[0], "Path"),
              "P_pair_" + text(pairwise[0], "ImageID") + "_" + text(pairwise[0], "ImageID2") + ".las");
    EXPECT_EQ(UnpackObject(property(pairwise[0].get(), "Image")).query<IItemName>() != nullptr, true);
    EXPECT_EQ(rows.table().count({.where = "Used > 0"}), 8);

    // Asking for less coverage must take fewer pairs. Marks left over from the first run would
    // disturb the choice.
    ASSERT_EQ(start(parameters("ETM"), 1), S_OK);  // the second run begins from nothing
    EXPECT_LT(argumentsOf(commands.get()).size(), 6u);

    // The only difference from the next call is the cell size of 0, which must be refused at the
    // start and not while commands are handed out.
    EXPECT_EQ(start(parameters("MVM", 1, 0), 2), E_INVALIDARG);
    ASSERT_EQ(start(parameters("MVM"), 2), S_OK);
    const auto tilewise = argumentsOf(commands.get());
    ASSERT_GT(tilewise.size(), 3u);
    for (const auto& tile : tilewise) {
        EXPECT_TRUE(text(tile, "Path").ends_with("_f.las"));
        EXPECT_GE(objectsOf<IPropertySet>(property(tile.get(), "StereoPairs").object<IArray>().get()).size(), 1u);
        // The ids and the images are parallel lists, so their lengths have to agree.
        EXPECT_EQ(valuesOf(property(tile.get(), "ImageIDs").object<ILongArray>().get()).size(),
                  objectsOf<IName>(property(tile.get(), "Images").object<IArray>().get()).size());
    }

    // The clouds of pairs are fused into tiles, which are removed once all that was made of them exists.
    const std::string prefix = path("P");
    // The names must match the paths that the pair commands hand out, with the first image's id
    // before the second's. Here the prefix is a full path, as the files are really looked for.
    for (const StereoPair& pair : found)
        replaceFile(prefix + "_pair_" + numberText(pair.firstImage) + "_" + numberText(pair.secondImage) + ".las", "");
    const auto stage = [&](const char* name, IQueryFilter* filter = nullptr) {
        // The caller holds the only reference to the commands. Letting go of it ends the stage,
        // which the checks further down use to trigger the removal of files.
        auto tiles = create<IStereoPairTileCommands>(classes::StereoPairTileCommands);
        check(tiles->Init(Bstr(name), catalog.get(), filter, pairs.get(), Bstr(prefix), newReference(testMap()).get(),
                          0.25, 100, 100, parameters("").get()));
        return tiles;
    };
    const auto fused = argumentsOf(stage("FuseDSM").get());
    ASSERT_GT(fused.size(), 3u);
    for (const auto& tile : fused) replaceFile(text(tile, "Las"), "");
    // The filter matches no image, so no tile may come out even though the clouds of the pairs
    // exist.
    EXPECT_TRUE(argumentsOf(stage("FuseDSM", newQueryFilter("Name = 'nobody'").get()).get()).empty());

    auto filtering = stage("FilterDSM");
    const auto filtered = argumentsOf(filtering.get());
    ASSERT_EQ(filtered.size(), fused.size());
    EXPECT_GT(valuesOf(property(filtered[0].get(), "LasFiles").object<IStringArray>().get()).size(), 1u);
    // Starts at 1 so that the first tile's output stays missing.
    for (size_t i = 1; i < filtered.size(); ++i) replaceFile(text(filtered[i], "Las"), "");
    // Releasing the commands is what would remove the fused tiles. As one output is missing, all
    // of them have to stay.
    filtering = nullptr;  // one is missing
    for (const auto& tile : fused) EXPECT_TRUE(fileExists(text(tile, "Las")));

    auto texturing = stage("TextureDSM");
    const auto textured = argumentsOf(texturing.get());
    ASSERT_EQ(textured.size(), fused.size());
    EXPECT_GT(elementsOf(property(textured[0].get(), "Images").object<IVariantArray>().get()).size(), 0u);
    for (const auto& tile : textured) replaceFile(text(tile, "i3s"), "");
    // This time every output exists, so the release must remove the fused tiles.
    texturing = nullptr;
    for (const auto& tile : fused) EXPECT_FALSE(fileExists(text(tile, "Las")));
}

TEST_F(StereoTest, ImagesThatWereSetAsideTakeNoPart) {
    const Job job({}, newPropertySet(), nullptr);
    const auto find = [&] { computeStereoPairs(job, city.get(), nullptr, {.minimumAngle = 5, .maximumAngle = 20}); };
    find();
    const int64_t all = tableBehind(pairs.get()).count();
    const Query ofSecond{.where = "ImageID1 = 2 OR ImageID2 = 2"};
    const int64_t before = tableBehind(pairs.get()).count(ofSecond);
    // With no such pairs, the counts below would hold without proving anything.
    ASSERT_GT(before, 1);
    CatalogImages(city.get()).setAside({2});
    find();
    EXPECT_EQ(tableBehind(pairs.get()).count(ofSecond), before);
    // The first run wrote `all` rows and the second `all - before`, since it finds no pair with
    // image 2.
    EXPECT_EQ(tableBehind(pairs.get()).count(), 2 * all - before);

    // Earlier pairs with such images take no part either.
    const auto commands = create<IStereoPairCommands>(classes::StereoPairCommands);
    // The coverage is set far higher than the pairs can give, so that every pair allowed is used.
    // Rows from both runs count once, which leaves `all - before`.
    check(commands->Init(Bstr("GenerateDSM"), catalog.get(), nullptr, pairs.get(), Bstr("P"), 50, 0, 0, 0, 0,
                         parameters("ETM").get()));
    const auto given = argumentsOf(commands.get());
    EXPECT_EQ(given.size(), static_cast<size_t>(all - before));
    for (const auto& one : given) EXPECT_TRUE(text(one, "ImageID") != "2" && text(one, "ImageID2") != "2");
}

TEST_F(StereoTest, PairsThatAloneShowSomeGroundAreUsed) {
    computeStereoPairs(Job({}, newPropertySet(), nullptr), city.get(), nullptr, {.minimumAngle = 5});
    // Measures the union of the common areas, so ground that several pairs show counts once.
    const auto shownBy = [&](const char* clause) {
        std::vector<Shape> areas;
        for (const StereoPair& pair : Records<StereoPair>(pairs.get()).allRecords({.where = clause}))
            areas.push_back(pair.commonArea);
        return areaOf(unionOf(areas));
    };
    for (const bool whole : {false, true}) {
        const auto set = parameters("ETM"), wishes = newPropertySet();
        setProperty(wishes.get(), "WholeGround", whole);
        setProperty(set.get(), "Parameters", Variant(wishes));
        const auto commands = create<IStereoPairCommands>(classes::StereoPairCommands);
        check(commands->Init(Bstr("GenerateDSM"), catalog.get(), nullptr, pairs.get(), Bstr("P"), 1, 0, 0, 0, 0,
                             set.get()));
        // The arguments don't matter here. Taking them all is what makes the table tell which
        // pairs were used.
        argumentsOf(commands.get());
        // One comparison serves both rounds: it must fail without the wish and hold with it. The
        // next check makes sure that the wish isn't met by simply using every pair.
        EXPECT_EQ(shownBy("Used > 0") > 0.98 * shownBy(""), whole);
        EXPECT_GT(tableBehind(pairs.get()).count({.where = "Used = 0"}), 0);
    }
}

TEST_F(StereoTest, CloudsOfOtherPairsAreRemoved) {
    const auto find = [&] { computeStereoPairs(Job({}, newPropertySet(), nullptr), city.get(), nullptr, {}); };
    find();
    const auto cloudOf = [&](const StereoPair& pair) {
        return path("P_pair_") + numberText(pair.firstImage) + "_" + numberText(pair.secondImage) + ".las";
    };
    // Every pair gets a cloud, whether it will be chosen or not, so there is something to keep and
    // something to remove.
    for (const StereoPair& pair : Records<StereoPair>(pairs.get()).allRecords()) replaceFile(cloudOf(pair), "");
    const auto set = parameters("ETM"), wishes = newPropertySet();
    for (const char* wish : {"OnlyMissingPairs", "RemoveOtherPairs"}) setProperty(wishes.get(), wish, true);
    setProperty(set.get(), "Parameters", Variant(wishes));
    const auto commands = create<IStereoPairCommands>(classes::StereoPairCommands);
    check(commands->Init(Bstr("GenerateDSM"), catalog.get(), nullptr, pairs.get(), Bstr(path("P")), 1, 0, 0, 0, 0,
                         set.get()));
    // Another run writes the pairs anew before this one has ended.
    check(pairs->DeleteSearchedRows(nullptr));
    find();
    // Each chosen pair already has its cloud, so with `OnlyMissingPairs` there is nothing to make.
    // The clouds of the others are removed nonetheless.
    EXPECT_TRUE(argumentsOf(commands.get()).empty());
    const auto cloudsLeft = [&](const char* clause) {
        return std::ranges::count_if(Records<StereoPair>(pairs.get()).allRecords({.where = clause}),
                                     [&](const StereoPair& pair) { return fileExists(cloudOf(pair)); });
    };
    EXPECT_GT(cloudsLeft("Used > 0"), 1);
    // Together with the next check, this says that a cloud exists exactly for the pairs in use.
    // The checks around them rule out that either group is empty.
    EXPECT_EQ(cloudsLeft("Used > 0"), tableBehind(pairs.get()).count({.where = "Used > 0"}));
    EXPECT_EQ(cloudsLeft("Used = 0"), 0);
    EXPECT_GT(tableBehind(pairs.get()).count({.where = "Used = 0"}), 0);
}

// A line scanner's model that knows only the two properties the test varies. The other methods
// just report that they aren't implemented, as `areOfOneFlight` calls none of them.
class Line final : public Object<Line, IADSXform> {
public:
    static constexpr Guid clsid{"00000000-1111-2222-3333-444444444444"};
    static constexpr auto className = "Line";
    Line(double l0, double yOffset) : l0(l0), yOffset(yOffset) {}
    HRESULT GetProperty(BSTR name, VARIANT* value) override {
        const std::string wanted = bstrToUtf8(name);
        // This also refuses `B0`, so each case below shows as well that a missing property doesn't
        // speak against a pair.
        if (wanted != "L0" && wanted != "YOFFSET") return E_INVALIDARG;
        return *value = Variant(wanted == "L0" ? l0 : yOffset).detach(), S_OK;
    }
    HRESULT get_SpatialReference(ISpatialReference**) override { return E_NOTIMPL; }
    HRESULT putref_SpatialReference(ISpatialReference*) override { return E_NOTIMPL; }
    HRESULT get_Domains(IGeometryCollection**) override { return E_NOTIMPL; }
    HRESULT get_IsIdentity(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT Transform(vexaTransformDirection, int32_t, WKSPoint*) override { return E_NOTIMPL; }
    HRESULT TransformCellsize(vexaTransformDirection, double*, double*, IEnvelope*) override { return E_NOTIMPL; }
    HRESULT TransformExtent(vexaTransformDirection, IEnvelope*) override { return E_NOTIMPL; }
    HRESULT TransformPoints(vexaTransformDirection, IPointCollection*) override { return E_NOTIMPL; }
    HRESULT GetFiles(BSTR*, BSTR*, BSTR*, BSTR*) override { return E_NOTIMPL; }
    HRESULT Init(BSTR, BSTR, BSTR, BSTR) override { return E_NOTIMPL; }

private:
    const double l0, yOffset;
};

TEST(StereoPairs, LinesAreOfOneFlight) {
    // The first image is fixed at 10 and 500 with 20000 lines. Each case changes only the second.
    const auto is = [](double l0, double yOffset, int32_t lines) {
        return areOfOneFlight(*make<Line>(10.0, 500.0), 20000, *make<Line>(l0, yOffset), lines);
    };
    // Both values are just within their limits: 0.00004 of 0.00005, and 1900 of 2000. The next two
    // cases exceed one limit each, with 0.00006 and with 2100.
    EXPECT_TRUE(is(10.00004, 2400, 20000));
    EXPECT_FALSE(is(10.00006, 500, 20000));
    EXPECT_FALSE(is(10, 2600, 20000));
    // Again 2100 apart, but half of the 1000 additional lines is taken off, which leaves 1600.
    EXPECT_TRUE(is(10, 2600, 21000));  // longer to both sides
}

TEST(StereoPairSort, PutsTheBestFirst) {
    const auto order = [](std::vector<RatedPair> pairs, const StereoPairSort& sort = {}) {
        // The ids are the places before sorting. They are strung together without separators, so a
        // case can have at most ten pairs.
        for (size_t i = 0; i < pairs.size(); ++i) pairs[i].id = static_cast<int64_t>(i);
        sort(pairs);
        std::string ids;
        for (const RatedPair& pair : pairs) ids += numberText(pair.id);
        return ids;
    };
    const auto pair = [](double overlap, double angle, double diffGSD = 1, std::optional<int32_t> selected = {}) {
        return RatedPair{.overlap = overlap, .angle = angle, .diffGSD = diffGSD, .selectedRank = selected};
    };
    // 20.4 rounds to 20 and ties with pair 2, whose larger overlap wins. Pairs 0 and 3 are equal
    // and keep their order.
    EXPECT_EQ(order({pair(0.6, 10), pair(0.6, 20.4), pair(0.7, 20), pair(0.6, 10)}), "2103");
    // The angles alone would give the reverse order. Pair 2 has enough overlap, and the others
    // fall into the classes 5 and 4.
    EXPECT_EQ(order({pair(0.44, 30), pair(0.46, 10), pair(0.9, 5)}, {.minimumArea = 0.5}), "210");
    // Pair 2 was chosen by somebody, which outweighs its failed test and small angle. Pair 1
    // passes the test of the cell sizes that pair 0 fails.
    EXPECT_EQ(order({pair(0.6, 30, 3), pair(0.6, 10, 1), pair(0.6, 5, 3, 1)}, {.maximumDiffGSD = 2}), "210");
    // Unknown values go last, even when they come first in the input.
    EXPECT_EQ(order({pair(NAN, NAN), pair(0.6, 10)}, {.minimumArea = 0.5}), "10");
}

TEST(SurfaceTiles, StartsAtWholeTiles) {
    // The left edge goes down from 12345 to 12000, the next multiple of the width. From there to
    // 14100 takes three tiles, the last of them only partly filled.
    const SurfaceTiles grid({12345, 0, 14100, 900}, {.cell = 1, .width = 1000, .height = 1000});
    EXPECT_EQ(grid.left, 12000);
    EXPECT_EQ(grid.columns, 3);
    EXPECT_EQ(grid.tile(1), (Box2{13000, 0, 14000, 1000}));
    // Edges move outward to whole cells, as 10.85 to 10 and 50.5 to 51. A part that reaches only
    // 0.05 into a cell doesn't take it in, so 10.95 becomes 11.
    EXPECT_EQ(grid.fittedPart({0, 0, 100, 100}, {10.95, 10.85, 50.5, 100}), (Box2{11, 10, 51, 100}));
    // With `fromCells` the grid keeps the given left edge instead of moving it to a multiple of
    // the width. The 865.5 units up to 2100 then need two tiles of 500.
    const SurfaceTiles cells({1234.5, 0, 2100, 900}, {.cell = 0.5, .width = 500, .height = 500, .fromCells = true});
    EXPECT_EQ(cells.left, 1234.5);
    EXPECT_EQ(cells.columns, 2);
}

}  // namespace
}  // namespace vexa
