/*
 * Checks how an object maps cell sizes of a raster to level numbers and back. The fixture reaches
 * one object through two interfaces: settings go in through `impl`, answers are mostly read
 * through `infos`. Each test gets a fresh fixture, but the steps within a test build on each
 * other, so moving a setting changes what later expectations see.
 */
#include <vexa/pixel_access.h>

#include "platform/com/safe_array.h"
#include "platform/core/test_persisted.h"
#include "platform/geometry/objects.h"

namespace vexa {
namespace {

struct LevelsTest : testing::Test {
    const Ref<IRasterLODInfos3> infos = create<IRasterLODInfos3>(classes::RasterLODInfos);
    // Queried from `infos`, so it has to stay declared after it.
    const Ref<IRasterLODInfosImpl> impl = infos.query<IRasterLODInfosImpl>();

    // The level for a cell size; -1 if it is refused with E_FAIL.
    int32_t levelOf(double size, int32_t mode = 0) {
        // A result of -2 would show a success that wrote no level. Failures other than E_FAIL go
        // to `check` and aren't mistaken for a refusal.
        int32_t level = -2;
        const HRESULT result = infos->GetLevelEx(size, size, mode, &level);
        return result == E_FAIL ? -1 : (check(result), level);
    }
    std::pair<double, double> sizeOf(int32_t level) {
        std::pair<double, double> size{-1, -1};
        // The result is ignored on purpose: a level that isn't served leaves -1 in both sizes.
        infos->GetResolution(level, &size.first, &size.second);
        return size;
    }
    void fillFromFirst(std::vector<double> sizes) {
        const SafeArray list = SafeArray::of(std::span<const double>(sizes));
        check(impl->put_ResolutionsX(list.get()));
        check(impl->put_ResolutionsY(list.get()));
    }
};

TEST_F(LevelsTest, ServeResolutionsBetweenThem) {
    int32_t count = 0;
    check(infos->get_LevelCount(&count));
    EXPECT_EQ(count, 31);
    EXPECT_EQ(levelOf(1), -1);
    EXPECT_EQ(infos->GetResolution(1, nullptr, nullptr), E_POINTER);

    fillFromFirst({2, 4, 8});
    // Levels 1 to 3 have the sizes 2, 4 and 8. Mode 0 takes the finer level for 3.9, but 3.99 is
    // close enough to 4 for level 2. For 2.1, mode 3 goes to the coarser level and mode 4 to the
    // finer one.
    const struct {
        double size;
        int32_t mode, level;
    } cases[] = {{3.9, 0, 1}, {3.99, 0, 2}, {3.9, 1, 2},  {4, 0, 2},  {4, 3, 2},
                 {2.1, 3, 2}, {2.1, 4, 1},  {0.5, 0, -1}, {100, 0, 3}};
    for (const auto& [size, mode, level] : cases) EXPECT_EQ(levelOf(size, mode), level) << size << ", " << mode;
    EXPECT_EQ(sizeOf(3), std::pair(8.0, 8.0));
    EXPECT_EQ(sizeOf(4).first, -1);
    int32_t level = 0;
    for (const int32_t mode : {-1, 5}) EXPECT_EQ(infos->GetLevelEx(4, 4, mode, &level), E_INVALIDARG);

    // Listed levels take precedence. They are scaled to the resolution of the screen that they are made for.
    check(impl->AddLevel(12, 2));
    check(impl->AddLevel(11, 4));
    EXPECT_EQ(levelOf(2), 12);
    EXPECT_EQ(levelOf(0.1), 12);
    check(impl->put_DPI(96));
    check(impl->put_RequestDPI(192));
    // At 192 dpi against 96, a request for 2 matches the level listed with 4, as 4 * 96 / 192 = 2.
    EXPECT_EQ(levelOf(2), 11);
    check(impl->put_FixedLevel(7));
    EXPECT_EQ(levelOf(2), 7);
}

TEST_F(LevelsTest, OfARasterWithOneLevelFollowTheRequest) {
    check(impl->put_SingleLevel(VARIANT_TRUE));
    EXPECT_EQ(levelOf(1.5), 30);
    EXPECT_EQ(sizeOf(30), std::pair(1.0, 1.0));
    int32_t level = 0;
    // Unlike the `GetLevelEx` call in `levelOf`, which left the size at 1, `GetLevel` makes the
    // requested size that of the level.
    check(infos->GetLevel(3, 5, &level));
    EXPECT_EQ(sizeOf(30), std::pair(3.0, 5.0));
}

TEST_F(LevelsTest, AreStoredProjectedAndCompared) {
    EXPECT_NE(toJson(infos.get()).find("\"resolutions\":[1.0]"), std::string::npos) << toJson(infos.get());
    check(impl->AddLevel(3, 10));
    check(impl->AddLevel(4, 20));
    const Ref<ISpatialReference> reference = newReference(SpatialReference::fromCode(32633));
    check(impl->putref_SpatialReference(reference.get()));
    const std::string json = toJson(infos.get());
    EXPECT_NE(json.find("\"dpi\":96.0"), std::string::npos) << json;
    // A cell of 10 m at 96 dots per inch of 0.0254 m gives 10 * 96 / 0.0254 = 37795.27.
    EXPECT_NE(json.find("\"scales\":[37795.27"), std::string::npos) << json;
    check(impl->put_DPI(120));
    check(impl->putref_SpatialReference(nullptr));  // scales of a map can't be computed without a reference
    checkPersisted(infos);
    check(impl->putref_SpatialReference(reference.get()));

    const auto cloning = infos.query<IClone>();
    Ref<IClone> copy;
    VARIANT_BOOL equal = VARIANT_FALSE;
    check(cloning->Clone(copy.out()));
    EXPECT_EQ(cloning->IsEqual(copy.get(), &equal), S_OK);
    check(copy.query<IRasterLODInfosImpl>()->Reset());
    EXPECT_EQ(cloning->IsEqual(copy.get(), &equal), S_FALSE);

    const Ref<IEnvelope> area = newEnvelope({500000, 5500000, 500100, 5500100}, nullptr);
    check(infos->Project(newReference(SpatialReference::fromCode(4326)).get(), area.get()));
    // A degree here is about 111 km northwards and 72 km eastwards. 90 km lies between them, and
    // the tolerance admits both.
    EXPECT_NEAR(sizeOf(3).first, 10 / 90000.0, 3e-5);
    EXPECT_EQ(cloning->Assign(copy.get()), S_OK);  // assigns an object without levels
    EXPECT_EQ(levelOf(10), -1);
}

}  // namespace
}  // namespace vexa
