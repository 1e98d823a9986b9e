/*
 * Checks the elevation object and the manager through their public interfaces, with small constant
 * sources instead of real rasters. The manager outlives a single test, so its list is cleared
 * between scenarios. The order of requests matters, because the manager remembers its last source.
 */
#include <vexa/elevation.h>

#include "platform/com/activation.h"
#include "platform/com/give.h"
#include "platform/geometry/objects.h"
#include "platform/raster_store/test_folder.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

// Such a source is no raster, so the manager takes the size of its extent as its cell size. A
// `code` of 0 means no reference.
Ref<IElevation> source(const Box2& extent, double z, int code = 0) {
    const auto made = create<IElevation2>(classes::Elevation);
    check(made->put_ConstantZ(z));
    check(made->put_Extent(
        newEnvelope(extent, code ? newReference(SpatialReference::fromCode(code)).get() : nullptr).get()));
    return made;
}

std::pair<HRESULT, double> heightAt(const auto& from, Coord place, int code = 0) {
    double z = 0;
    const Ref<IPoint> point = newPoint(place, code ? newReference(SpatialReference::fromCode(code)).get() : nullptr);
    const HRESULT result = from->GetZ(point.get(), &z);
    return {result, z};
}
using Answer = std::pair<HRESULT, double>;

TEST(Elevation, AdjustsItsSurface) {
    const auto elevation = create<IElevation2>(classes::Elevation);
    // Neither a surface nor a constant is set yet.
    EXPECT_EQ(heightAt(elevation, {1, 1}), Answer(S_FALSE, -9999));
    check(elevation->putref_Surface(source({0, 0, 9, 9}, 57).get()));
    check(elevation->put_ZFactor(2));
    check(elevation->put_ZOffset(10));
    // 57 * 2 + 10 = 124.
    EXPECT_EQ(heightAt(elevation, {1, 1}), Answer(S_OK, 124));
    // This surface answers S_FALSE, so the constant 3 comes back, not 3 * 2 + 10 = 16.
    check(elevation->putref_Surface(source({0, 0, 9, 9}, -9999).get()));
    check(elevation->put_ConstantZ(3));
    EXPECT_EQ(heightAt(elevation, {1, 1}), Answer(S_OK, 3)) << "its own height stays as it is";

    const Ref<IEnvelope> extent = newEnvelope({0, 0, 9, 9});
    check(elevation->put_Extent(extent.get()));
    // Changes the caller's envelope after it was handed over; the stored copy must not follow.
    check(extent->put_XMax(20));
    Ref<IEnvelope> kept;
    check(elevation->get_Extent(kept.out()));
    EXPECT_EQ(boxOf(kept.get()), (Box2{0, 0, 9, 9}));
}

TEST(ElevationManager, TakesTheFinestSource) {
    const auto manager = create<IElevationManager>(classes::ElevationManager);
    EXPECT_EQ(create<IElevationManager>(classes::ElevationManager), manager) << "one for each thread";
    check(manager->RemoveAll());
    check(manager->Add(source({0, 0, 100, 100}, 1).get()));
    check(manager->Add(source({20, 20, 60, 60}, 2).get()));
    // The extents count as cells of 100 and 40, so the second source is the finer one.
    EXPECT_EQ(heightAt(manager, {30, 30}), Answer(S_OK, 2));
    EXPECT_EQ(heightAt(manager, {500, 500}), Answer(S_FALSE, -9999));
    EXPECT_EQ(heightAt(manager, {30, 30}), Answer(S_OK, 2)) << "inside again";
    EXPECT_EQ(heightAt(manager, {80, 30}), Answer(S_OK, 1));

    double distance = 0;
    Ref<IElevation> best;
    EXPECT_EQ(manager->FindBestSource(newEnvelope({30, 30, 50, 50}).get(), 40, 40, &distance, best.out()), S_OK);
    // The second source's extent is 40 by 40, exactly the size asked for.
    EXPECT_EQ(distance, 0);
    EXPECT_EQ(heightAt(best, {30, 30}).second, 2);
    // Neither source reaches to -30, and holding a part of the area doesn't count.
    EXPECT_EQ(manager->FindBestSource(newEnvelope({-30, 30, 50, 50}).get(), 40, 40, &distance, best.out()), E_FAIL);

    // The first source became current at {80, 30} and holds this point too; FindBestSource hasn't
    // changed that.
    EXPECT_EQ(heightAt(manager, {30, 30}), Answer(S_OK, 1)) << "the current source serves as long as it can";
    // A point outside all sources drops the current one, so the next request searches again.
    EXPECT_EQ(heightAt(manager, {500, 500}), Answer(S_FALSE, -9999));
    EXPECT_EQ(heightAt(manager, {30, 30}), Answer(S_OK, 2));
    check(manager->Remove(1));
    EXPECT_EQ(heightAt(manager, {30, 30}), Answer(S_OK, 1)) << "the other one is gone";
    EXPECT_EQ(manager->Remove(1), E_INVALIDARG);
    check(manager->RemoveAll());
    EXPECT_EQ(heightAt(manager, {30, 30}), Answer(S_FALSE, -9999));

    check(manager->Add(source({10, 45, 11, 46}, 5, 4326).get()));
    // About 10.5 degrees east and 45.5 north, near the middle of the source.
    EXPECT_EQ(heightAt(manager, {1168854, 5700000}, 3857), Answer(S_OK, 5)) << "in its own reference";
    check(manager->RemoveAll());

    check(manager->Add(source({-180, -90, 180, 90}, 6, 4326).get()));
    check(manager->Add(source({179, -17, 181, -15}, 7, 4326).get()));
    EXPECT_EQ(heightAt(manager, {-179.5, -16}, 4326), Answer(S_OK, 7)) << "the other side of the date line";
    // -178 + 360 = 182 lies outside of 179 to 181, so the world source takes over.
    EXPECT_EQ(heightAt(manager, {-178, -16}, 4326), Answer(S_OK, 6));
    check(manager->RemoveAll());
}

struct WorldElevation : TestFolder {};

TEST_F(WorldElevation, IsFoundWhereTheProductIsInstalled) {
    // The variable must be set before this manager first asks for the folder, as it keeps the
    // answer.
    const auto manager = create<IElevationManager>(classes::ElevationManager);
    ::setenv("VEXA_Quorin_Raster_Data_InstallDir", path("").c_str(), 1);
    Bstr file;
    EXPECT_EQ(manager->get_DefaultElevationPath(file.out()), S_FALSE);
    std::filesystem::create_directories(path("WorldElevation"));
    // The temporary stream creates an empty file and closes it at once; its existence is all that
    // is tested.
    std::ofstream(path("WorldElevation/SRTM_GMTED_20_gcs.mrf"));
    EXPECT_EQ(manager->get_DefaultElevationPath(file.out()), S_OK);
    EXPECT_EQ(manager->IsDefaultElevation(file), S_OK);
    EXPECT_EQ(manager->IsDefaultElevation(Bstr("/x/WORLDelevation/srtm_gmted_20_GCS.mrf")), S_OK);
    // Refused because nothing precedes the folder name.
    EXPECT_EQ(manager->IsDefaultElevation(Bstr("WorldElevation/SRTM_GMTED_20_gcs.mrf")), S_FALSE);
    EXPECT_EQ(manager->IsDefaultElevation(Bstr("/x/SRTM_GMTED_20_gcs.mrf")), S_FALSE);
}

}  // namespace
}  // namespace vexa
