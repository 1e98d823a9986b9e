// Cameras over an elevation raster in a file: a plain at 100 m with a ridge of 1000 m to the east of them.
#include <vexa/camera.h>
#include <vexa/image_space.h>
#include <vexa/satellite.h>
#include <vexa/xforms.h>

#include "dataset/test_ramps.h"
#include "platform/com/module.h"
#include "platform/core/containers.h"
#include "platform/core/record.h"
#include "platform/core/xml.h"
#include "platform/function_rasters/function_file.h"
#include "platform/geometry/projection.h"
#include "platform/raster_store/georeference/georeference_files.h"
#include "platform/raster_store/raster_source.h"
#include "xform/ground.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

// Camera models are given an elevation raster and asked where their pixels meet it, and the
// answers are compared with simple trigonometry. The fixture writes the raster to a file and
// `place` puts a camera in front of the ridge. A camera gets its elevation raster first, and the
// ground is read from it later, by `Prepare` or when a position is asked for. Further tests store
// cameras in documents and files and load them again, and read a picture through its camera.
constexpr double size = 0.005, west = 10, north = 46.4, ridge = west + 40 * size;
// 80 cells of 0.005 degrees make 0.4 degrees: the raster spans 10 to 10.4 degrees east and 46 to
// 46.4 north, and the ridge begins at 10 + 40 * 0.005 = 10.2.
constexpr int32_t across = 80;

struct CameraGround : RampFolder {
    // The base class goes first, as it provides the workspace in which the raster is created.
    void SetUp() override {
        RampFolder::SetUp();
        Ref<IRasterDataset> dataset;
        check(workspace.query<IRasterWorkspace2>()->CreateRasterDataset(
            Bstr("dem.tif"), Bstr("TIFF"), newPoint({west, north - across * size}).get(), across, across, size, size, 1,
            PT_F32, newReference(SpatialReference::fromCode(4326, SpatialReference::ellipsoidalHeights)).get(),
            VARIANT_TRUE, dataset.out()));
        dem = full(dataset);
        const Ref<IPixelBlock> block = newPixelBlock({1, across, across, PT_F32});
        // Columns 40 and 41 form the ridge over the raster's full height, from 10.2 to 10.21
        // degrees east.
        const auto heights = planesOf(block.get())[0].as<float>();
        for (int32_t row = 0; row < across; ++row)
            for (int32_t column = 0; column < across; ++column)
                heights.at(column, row) = column == 40 || column == 41 ? 1000 : 100;
        check(dem.query<IRasterEdit>()->Write(newPnt(0, 0).get(), block.get()));
        // Tests open or copy the file by its path, so the heights have to be in it and not only in
        // memory.
        check(dataset.query<IRawBlocks>()->Flush());
    }
    // The raster is let go before the base class clears up.
    void TearDown() override { dem = nullptr, RampFolder::TearDown(); }

    // At 700 m, looking east just below the horizon: without the ridge the ray would reach the ground behind it.
    template<class Camera> void place(Camera& camera, double latitude = 46.2) {
        check(camera.SetFieldOfView(30, 30));
        check(camera.SetRelativeOrientation(0, 0));
        check(camera.SetPlatformAttitude(0, -3, 90));
        // This is 0.1 degrees or about 7.7 km west of the ridge. A ray 3 degrees below the horizon
        // falls 600 m to the plain only after about 11.4 km, so it meets the ridge first.
        check(camera.SetPlatformPosition(west + 0.1, latitude, 700));
    }
    Ref<IRaster> dem;
};

TEST_F(CameraGround, IsMetWhereARayFirstMeetsIt) {
    const auto camera = create<ICameraXform>(classes::CameraXform);
    check(camera->SetCameraGeometry(1001, 1001, 0, 0));
    place(*camera);
    const auto sensor = camera.query<ISensorXform2>();
    check(sensor->putref_DEM(dem.get()));
    // Rows count downwards as negative y, so (500, -500) is the middle of 1001 by 1001 pixels. The
    // height -9999 is only there to be replaced.
    WKSPointZ middle{500, -500, -9999}, steep{500, -900, -9999};
    ASSERT_EQ(sensor->ImageToMap(1, &middle), S_OK);
    EXPECT_NEAR(middle.x, ridge, size) << "heights are those of whole cells";
    // Over 7.7 km the ray falls by about 400 m, from 700 m to 300 m, well below the crest.
    EXPECT_NEAR(middle.z, 300, 30);
    ASSERT_EQ(sensor->ImageToMap(1, &steep), S_OK);
    // 400 rows further down the ray is about 15 degrees below the horizon. It reaches the plain
    // after some 2.2 km, long before the ridge.
    EXPECT_LT(steep.x, ridge - 5 * size);
    EXPECT_NEAR(steep.z, 100, 1e-3);

    // The constant height may be above the camera, or so low that rays reach it only beyond the raster.
    for (const double constant : {5000, -9000}) {
        // A copy is changed, so that `sensor` keeps its own constant height for the steps that
        // follow.
        const auto fresh = copyOf(sensor);
        ASSERT_EQ(fresh->put_ConstantZ(constant), S_OK);
        WKSPointZ again{500, -500, -9999};
        ASSERT_EQ(fresh->ImageToMap(1, &again), S_OK);
        EXPECT_NEAR(again.x, middle.x, 1e-6) << constant;
    }

    // Rays at a low angle ask for wide areas, of which only the raster's own is read, also beyond 180 degrees.
    for (const double turn : {0, 360}) {
        // The area is 60 degrees wide, which would be 12000 columns of the raster's cells. With a
        // turn of 360 it names the same places by longitudes from 340 to 400.
        const auto ground = Ground::readArea(dem.get(), {turn - 20, 40, turn + 40, 50}, {},
                                             newReference(SpatialReference::fromCode(4326)).get(), {});
        EXPECT_LT(ground->grid().columns, 2 * across);
        EXPECT_NEAR(ground->heightAt({turn + west + 0.1, 46.2}), 100, 1e-3);
    }

    // The area of ground that is read follows the platform.
    const Ref<IEnvelope> area = newEnvelope({west + 0.05, 46.1, west + 0.35, 46.3});
    ASSERT_EQ(camera.query<IRasterXform>()->Prepare(0, 0, 0, area.get()), S_OK);
    double mean = 0;
    EXPECT_EQ(sensor->get_ConstantZ(&mean), S_OK);
    // This is the middle between the lowest and the highest ground, (100 + 1000) / 2. The average
    // of all cells would be far lower, since the ridge is only two columns wide.
    EXPECT_EQ(mean, 550);
    // The dips are fetched anew on each call, because the camera is moved further down. The index
    // is the azimuth in degrees.
    const auto horizon = [&](size_t azimuth) {
        Ref<IDoubleArray> dips;
        EXPECT_EQ(camera->get_DEMHorizonDip(dips.out()), S_OK);
        return valuesOf(dips.get()).at(azimuth);
    };
    // A degree of longitude is about 77200 m at this latitude, so the middle of the ridge's first
    // column is 0.1025 degrees or 7913 m away.
    const double distance = (ridge + size / 2 - west - 0.1) * 77200;
    // The crest is 300 m above the camera, which makes 2.17 degrees. The curve of the earth takes
    // away half the angle travelled, 7913 / 2 / 111200 = 0.04 degrees.
    EXPECT_NEAR(horizon(90), std::atan(300 / distance) * 57.3 - distance / 2 / 111200, 0.02);
    // To the north there is only the plain, 600 m below.
    EXPECT_LT(horizon(0), 0);
    EXPECT_LT(horizon(0), horizon(270) + 5);
    Ref<IDoubleArray> rows;
    ASSERT_EQ(camera->get_MaskTopRow(rows.out()), S_OK);
    const std::vector<double> tops = valuesOf(rows.get());
    // There is one top row for each column of the image.
    ASSERT_EQ(tops.size(), 1001u);
    const double crest = (horizon(90) + 3) / 57.3;  // above the camera's axis
    // Half the field of view is 15 degrees or 0.2618, so the focal length is 500.5 / tan(0.2618),
    // about 1868 pixels. The crest is 5.14 degrees above the axis, which makes 168 pixels, so the
    // mask begins near row 332.
    EXPECT_NEAR(tops[500], 500 - 500.5 / std::tan(0.2618) * std::tan(crest), 10) << "rays rise to the ridge";
    // From 1500 m the crest is below the camera. The dips must follow the new position without
    // another call of `Prepare`.
    check(camera->SetPlatformPosition(west + 0.1, 46.2, 1500));
    EXPECT_LT(horizon(90), 0);

    // In a valley the constant height may be above the camera. The image's extent isn't in the sky there.
    check(sensor->put_ConstantZ(5000));
    Ref<IEnvelope> extent;
    check(camera->get_ImageExtent(extent.out()));
    EXPECT_TRUE(boxOf(extent.get()).isEmpty());
}

// The map is in degrees: a pixel that was taken for one would leave no heights.
TEST_F(CameraGround, IsPreparedForPixelsOfTheImage) {
    const auto camera = create<ICameraXform>(classes::CameraXform);
    check(camera->SetCameraGeometry(1001, 1001, 0, 0));
    place(*camera);
    const auto sensor = camera.query<ISensorXform2>();
    check(sensor->putref_DEM(dem.get()));
    const auto space = create<IImageCoordinateSystem>(classes::ImageCoordinateSystem);
    check(space->putref_GeodataXform(camera.query<IGeodataXform>().get()));
    // The envelope has the image's space as its reference, which marks its numbers as pixels.
    check(space->PrepareXform(1, 1, newEnvelope({100, -950, 900, -600}, space.get()).get()));
    WKSPointZ middle{500, -500, -9999};
    // Row 500 is above the prepared rows, 600 to 950, and must still find the ridge.
    ASSERT_EQ(sensor->ImageToMap(1, &middle), S_OK);
    EXPECT_NEAR(middle.x, ridge, size);
}

TEST_F(CameraGround, IsKnownToVideo) {
    const auto camera = create<ICameraXform2>(classes::CameraXform2);
    check(camera->SetImageSize(1000, 1000));
    place(*camera);
    // 12 km is enough to reach the ridge, at 7.7 km.
    check(camera->SetMaxRayDistance(12000));
    const auto sensor = camera.query<ISensorXform2>();
    const auto preparing = camera.query<IRasterXform>();
    EXPECT_EQ(preparing->Prepare(0, 0, 0, nullptr), S_FALSE) << "there is no raster yet";
    ASSERT_EQ(sensor->putref_DEM(dem.get()), S_OK);
    double z = 0;
    // Setting the raster doesn't read the ground. Heights are there only after `Prepare`.
    EXPECT_EQ(sensor->GetNearestZ(west + 0.15, 46.2, &z), E_NO_TERRAIN);
    ASSERT_EQ(preparing->Prepare(0, 0, 0, nullptr), S_OK);
    EXPECT_EQ(sensor->GetNearestZ(west + 0.15, 46.2, &z), S_OK);
    EXPECT_NEAR(z, 100, 0.01);
    // A place beyond the raster has an error of its own, different from that of missing ground.
    EXPECT_EQ(sensor->GetNearestZ(0, 0, &z), E_NOT_THERE);
    // With null the question is about the platform itself, here at 700 m and later at 50 m.
    EXPECT_EQ(camera->IsBelowTerrain(nullptr), S_FALSE);

    // The call must succeed for the sky, too, where the coordinates are NaN.
    const auto seenBy = [](const Ref<ICameraXform2>& camera, double y) {
        WKSPointZ point{500, y, 0};
        EXPECT_EQ(camera.query<ISensorXform2>()->ImageToMap(1, &point), S_OK);
        return point;
    };
    const WKSPointZ middle = seenBy(camera, -500);
    // Heights belong to the centres of cells here, and the ground rises evenly from 100 m at ridge
    // - size / 2 to 1000 m one cell further east. The ray arrives at about 300 m, which is (300 -
    // 100) / 900 = 2/9 of the way.
    EXPECT_NEAR(middle.x, ridge - size / 2 + size * 2 / 9, size / 10) << "as between posts";
    // Row 10 looks almost 15 degrees above the axis, and so well above the horizon.
    EXPECT_TRUE(std::isnan(seenBy(camera, -10).x));
    WKSPointZ back = middle;
    ASSERT_EQ(sensor->MapToImage(1, &back), S_OK);
    EXPECT_NEAR(back.y, -500, 1e-3);
    WKSPoint sky{500, -10}, ground{500, -990};
    // The two points start in the sky and on the ground, and are moved towards each other until
    // less than a row lies between them.
    ASSERT_EQ(camera->FindHorizon(&ground, &sky), S_OK);
    EXPECT_LT(std::fabs(sky.y - ground.y), 1);
    Ref<IGeometry> footprint;
    ASSERT_EQ(camera.query<IGeodataXform2>()->ComputeFootprint(TransformForward, nullptr, 60, footprint.out()), S_OK);
    // Rays may be 12 km long, which would reach beyond 10.25 degrees, but the footprint has to end
    // at the ridge.
    EXPECT_LT(extentOf(shapeOf(footprint.get())).xMax, ridge + 2 * size);

    Ref<IEnvelope> whole;
    ASSERT_EQ(preparing->get_FullExtent(whole.out()), S_OK);
    EXPECT_TRUE(boxOf(whole.get()).contains({west + 0.1, 46.2}));

    // Documents store the path of the elevation raster and its area; the ground is read again.
    const auto loaded = fromXml(toXml(camera.get())).query<ICameraXform2>();
    EXPECT_NEAR(seenBy(loaded, -500).x, middle.x, 1e-8);
    const Ref<IBlobStream> memory = newMemoryStream();
    SaveObject(camera.get(), memory.get());
    // Saving leaves the stream at its end, and loading has to begin at the start.
    check(memory->Seek(0, IStream::FromStart, nullptr));
    const Ref<ICameraXform2> streamed = LoadObject<ICameraXform2>(memory.get());
    EXPECT_NEAR(seenBy(streamed, -500).x, middle.x, 1e-6);

    // At 50 m the platform is below the plain of 100 m.
    check(camera->SetPlatformPosition(west + 0.1, 46.2, 50));
    EXPECT_EQ(camera->IsBelowTerrain(nullptr), S_OK);
    check(sensor->putref_DEM(nullptr));
    // Once the raster is taken away, the ground that was read from it must not answer any more.
    EXPECT_EQ(camera->IsBelowTerrain(nullptr), E_NO_TERRAIN);
}

// As if each time another program loaded the document and stored it.
TEST_F(CameraGround, StaysAsLargeInDocuments) {
    const auto video = [&] {
        const auto camera = create<ICameraXform2>(classes::CameraXform2);
        check(camera->SetImageSize(1000, 1000));
        place(*camera);
        check(camera->SetMaxRayDistance(5000));
        check(camera.query<ISensorXform>()->putref_DEM(dem.get()));
        check(camera.query<IRasterXform>()->Prepare(0, 0, 0, nullptr));
        return camera;
    };
    const auto groundOf = [](const Ref<ICameraXform2>& camera) {
        Ref<IEnvelope> extent;
        check(camera.query<IRasterXform>()->get_FullExtent(extent.out()));
        return boxOf(extent.get());
    };
    // The extent and the text come from two separate cameras, so asking for the one can't
    // influence the other.
    const Box2 extent = groundOf(video());
    auto text = toXml(video().get());
    for (int i = 0; i < 4; ++i) {
        // What the module keeps is dropped before each load, so that an earlier round can't supply
        // the ground. Entries may be null.
        for (const auto drop : thisModule.keepers)
            if (drop) drop();
        const auto loaded = fromXml(text).query<ICameraXform2>();
        // The extents must be equal, not just close: a margin added on each load would grow from
        // round to round.
        ASSERT_EQ(groundOf(loaded), extent) << i;
        text = toXml(loaded.get());
    }
}

TEST_F(CameraGround, IsUnderPhotos) {
    const auto photo = [&](double east, const SpatialReference& map) {
        Coord place{west + 0.1, 46.2};
        // The position is converted in place from degrees to the units of the map.
        Projection(SpatialReference::fromCode(4326), map).apply({&place, 1});
        const auto camera = create<IFrameXform5>(classes::FrameXform);
        // The six numbers make 0.1 units of film of each pixel, without shift or rotation. With
        // the focal length of 100, a pixel covers a thousandth of the distance to the ground.
        check(camera->DefineInteriorOrientation(TransformForward,
                                                Variant(std::vector<double>{0, 0.1, 0, 0, 0, 0.1}).get()));
        check(camera->put_FocalLength(100));
        check(camera->PutOrientationAngles(0, 0, 0, VARIANT_TRUE));
        check(camera->putref_SensorPosition(newPoint({place.x + east, place.y}, 3000).get()));
        check(camera.query<ISensorXform>()->putref_DEM(dem.get()));
        // The failed search for ground must not be remembered once the map is known.
        WKSPoint early{};  // asked before the camera knows its map, where it finds no ground
        check(camera->Transform(TransformForward, 1, &early));
        check(camera->putref_SpatialReference(newReference(map).get()));
        return camera;
    };
    const SpatialReference utm = SpatialReference::fromCode(32632);
    const auto left = photo(0, utm), right = photo(600, utm);
    const Box2 whole{-500, -500, 500, 500};
    const Ref<IEnvelope> extent = newEnvelope(whole);
    ASSERT_EQ(left->TransformExtent(TransformForward, extent.get()), S_OK);
    double lowest = 0, highest = 0;
    ASSERT_EQ(left.query<ISensorXform2>()->get_MinimumZ(&lowest), S_OK);
    ASSERT_EQ(left.query<ISensorXform2>()->get_MaximumZ(&highest), S_OK);
    // The photo covers about 2900 m around the camera, and the ridge is 7.7 km away. So the lowest
    // and the highest ground are both the plain.
    EXPECT_NEAR(lowest, 100, 0.01);
    EXPECT_NEAR(highest, 100, 0.01);
    const auto pair = create<IEpipolarXform3>(classes::EpipolarXform);
    ASSERT_EQ(pair->DefineFromStereoPair(left.get(), newEnvelope(whole).get(), right.get(), newEnvelope(whole).get(),
                                         VARIANT_TRUE),
              S_OK);
    double cell = 0;
    ASSERT_EQ(pair->get_Resolution(&cell), S_OK);
    // The distance to the ground is 3000 - 100 = 2900 m, and a thousandth of it is 2.9 m. Without
    // the elevation raster's height it would be 3 m.
    EXPECT_NEAR(cell, 2.9, 1e-4) << "of the ground at 100 m";

    // Heights above sea level: a camera without a vertical reference uses that of the raster.
    double known = 0, unknown = 0;
    // The first camera is told its reference, the second is not.
    for (double* const z : {&known, &unknown}) {
        const auto camera = create<IGeodataXform2>(classes::FrameXform);
        if (z == &known)
            check(camera.query<IGeodataXform>()->putref_SpatialReference(
                newReference(SpatialReference::fromCode(4326)).get()));
        check(camera.query<ISensorXform>()->putref_DEM(dem.get()));
        check(camera.query<ISensorXform>()->put_CorrectGeoid(VARIANT_TRUE));
        ASSERT_EQ(camera->GetZ(west + 0.1, 46.2, z), S_OK);
    }
    // The correction adds about 50 m here to the raster's 100 m.
    EXPECT_NEAR(known, 150, 5);
    EXPECT_EQ(unknown, known);

    // Rays just below the horizon ask for ground far beyond the raster. The cells stay as small as its own.
    EXPECT_LT(Ground::readArea(dem.get(), {-2e6, 3e6, 2e6, 7e6}, {}, newReference(utm).get(), {})->grid().cellWidth,
              500);

    // An image of depths in metres, on a map in feet.
    Ref<IRasterDataset> depths;
    // With this corner and cells of 1, the centre of the first pixel is at (0, 0), where the photo
    // is asked below.
    check(workspace.query<IRasterWorkspace2>()->CreateRasterDataset(Bstr("depths.tif"), Bstr("TIFF"),
                                                                    newPoint({-0.5, -9.5}).get(), 10, 10, 1, 1, 1,
                                                                    PT_F32, nullptr, VARIANT_TRUE, depths.out()));
    const Ref<IPixelBlock> block = newPixelBlock({1, 10, 10, PT_F32});
    const auto values = planesOf(block.get())[0].as<float>();
    std::fill_n(values.pixels, 100, 139.5f);
    check(full(depths).query<IRasterEdit>()->Write(newPnt(0, 0).get(), block.get()));
    const auto feet = photo(0, SpatialReference::fromCode(2263));
    check(feet->put_DepthSource(Variant(Ref<IUnknown>(depths)).get()));
    WKSPointZ point{0, 0, -9999};
    ASSERT_EQ(feet.query<ISensorXform2>()->ImageToMap(1, &point), S_OK);
    // The camera looks straight down, so the depth is the whole difference in height: 139.5 m are
    // about 457.7 feet, at 3937 / 1200 feet to the metre.
    EXPECT_NEAR(3000 - point.z, 139.5 * 3937 / 1200, 1e-6);

    // Over elevations in metres it must see the same as on a map in metres.
    const SpatialReference inFeet = SpatialReference::fromText("+proj=utm +zone=32 +units=us-ft +type=crs");
    const auto high = photo(0, inFeet);
    WKSPointZ ground{0, 0, -9999};
    ASSERT_EQ(high.query<ISensorXform2>()->ImageToMap(1, &ground), S_OK);
    EXPECT_NEAR(ground.z, 100 * 3937 / 1200.0, 0.01);
}

// Companions of images hold XML, and function files JSON.
TEST_F(CameraGround, StaysBelowStoredImages) {
    const auto groundOf = [](const Ref<IUnknown>& stored) {
        Ref<IRaster> ground;
        Ref<IEnvelope> extent;
        check(stored.query<ISensorXform>()->get_DEM(ground.out()));
        // A sensor without a stored raster gives null here, which must not be asked for its
        // extent.
        if (ground) check(ground.query<IRasterProps>()->get_Extent(extent.out()));
        return boxOf(extent.get());
    };
    const Box2 whole{west, north - across * size, west + across * size, north};
    // Each class is stored twice, as XML and within the arguments of a function in a file, and
    // must come back with the whole raster. The file is written anew for each class.
    for (const Guid& id : {classes::FrameXform, classes::CameraXform, classes::CameraXform2, classes::RPCXform,
                           classes::PushbroomXform, classes::SPOT5Xform, classes::Formosat2Xform, classes::ADSXform,
                           classes::RDXform, classes::SARXform, classes::SICDXform}) {
        SCOPED_TRACE(toText(id));
        const auto sensor = create<ISensorXform>(id);
        check(sensor->putref_DEM(dem.get()));
        EXPECT_EQ(groundOf(fromXml(toXml(sensor.get()))), whole);
        const auto arguments = create<IGeometricFunctionArguments>(classes::GeometricFunctionArguments);
        check(arguments->putref_GeodataXform(sensor.query<IGeodataXform>().get()));
        writeFunctionFile(path("image.qfr"), newTemplate({create<IUnknown>(classes::GeometricFunction),
                                                          arguments.query<IRasterFunctionArguments>(), nullptr})
                                                 .get());
        Ref<IGeodataXform> stored;
        check(chainOf(readFunctionFile(path("image.qfr")).get())
                  .arguments.query<IGeometricFunctionArguments>()
                  ->get_GeodataXform(stored.out()));
        EXPECT_EQ(groundOf(stored), whole);
    }

    std::filesystem::copy_file(path("dem.tif"), path("image.tif"));
    const auto sensor = create<ISensorXform>(classes::FrameXform);
    check(sensor->putref_DEM(dem.get()));
    // The image's companion now refers to the raster by the place it has at this moment.
    storeXform(*RasterSource::open(path("image.tif"))->info(), sensor.get());
    std::filesystem::create_directory(path("moved"));
    // Image, companion and raster move together, so only their common folder changes.
    for (const std::string name : {"dem.tif", "image.tif", "image.tif.aux.xml"})
        std::filesystem::rename(path(name), path("moved/" + name));
    // The image is opened anew on each call, because the raster beside it is removed between the
    // two.
    const auto moved = [&] { return storedXform(*RasterSource::open(path("moved/image.tif"))->info()); };
    EXPECT_EQ(groundOf(moved()), whole) << "the folder was moved";
    std::filesystem::remove(path("moved/dem.tif"));
    try {
        double z = 0;
        check(moved().query<IGeodataXform2>()->GetZ(west, 46.2, &z));
        FAIL();
    } catch (const Failure& failure) {
        // With the raster gone from both places, the message names the path it had when the camera
        // was stored.
        EXPECT_EQ(failure.text(), "There is no " + path("dem.tif") + ".");
    }
}

// An image whose pixels hold their longitude, read like any raster.
TEST_F(CameraGround, PicturesAreReadOnTheMap) {
    constexpr int32_t pixels = 300;
    const auto camera = create<ICameraXform2>(classes::CameraXform2);
    check(camera->SetImageSize(pixels, pixels));
    check(camera->SetFieldOfView(60, 60));
    check(camera->SetRelativeOrientation(20, -70));
    check(camera->SetPlatformPosition(ridge, 46.2, 5000));
    check(camera->SetMaxRayDistance(20000));
    check(camera.query<ISensorXform>()->putref_DEM(dem.get()));
    check(camera.query<IRasterXform>()->Prepare(0, 0, 0, nullptr));

    Ref<IRasterDataset> picture;
    // The corner is chosen so that the pixel in a given column and row has its centre at (column,
    // -row), the same coordinates that the camera uses for its image.
    check(workspace.query<IRasterWorkspace2>()->CreateRasterDataset(
        Bstr("picture.tif"), Bstr("TIFF"), newPoint({-0.5, 0.5 - pixels}).get(), pixels, pixels, 1, 1, 1, PT_F64,
        nullptr, VARIANT_TRUE, picture.out()));
    const Ref<IRaster> raster = full(picture);
    const Ref<IPixelBlock> block = newPixelBlock({1, pixels, pixels, PT_F64});
    const auto values = planesOf(block.get())[0].as<double>();
    for (int32_t row = 0; row < pixels; ++row)
        for (int32_t column = 0; column < pixels; ++column) {
            WKSPoint point{double(column), -double(row)};
            // The point is replaced by its place on the map, and its longitude becomes the pixel.
            // Read through the camera, each cell of a map should then show its own longitude.
            check(camera->Transform(TransformForward, 1, &point));
            values.at(column, row) = point.x;
        }
    check(raster.query<IRasterEdit>()->Write(newPnt(0, 0).get(), block.get()));
    check(picture.query<IRawBlocks>()->Flush());

    const auto sensor = camera.query<ISensorXform>();
    check(sensor->putref_DEM(dem.get()));
    // Setting the same raster again must keep the ground that was read.
    EXPECT_NE(camera->IsBelowTerrain(nullptr), E_NO_TERRAIN) << "it is the same raster";
    // Null in between drops the ground, so reading the picture has to fetch it by itself.
    check(sensor->putref_DEM(nullptr));
    check(sensor->putref_DEM(dem.get()));  // the ground isn't read yet
    check(raster.query<IRaster2>()->put_GeodataXform(camera.get()));
    const auto props = raster.query<IRasterProps>();
    // 0.02 degrees over 100 cells make cells of 0.0002 degrees.
    const Box2 area{ridge - 0.01, 46.195, ridge + 0.01, 46.215};
    check(props->put_Extent(newEnvelope(area, nullptr).get()));
    check(props->put_Width(100));
    check(props->put_Height(100));
    const Ref<IPixelBlock> map = read(raster, 0, 0, 100, 100);
    const auto seen = planeOf(map.get(), 0).as<double>();
    int32_t valid = 0, exact = 0;
    for (int32_t row = 0; row < 100; ++row)
        for (int32_t column = 0; column < 100; ++column) {
            if (!seen.isValid(column, row)) continue;
            ++valid;
            // The cell in column 0 is expected to hold 10.19 + 0.5 * 0.0002 = 10.1901. The
            // tolerance of 4e-4 is two cells.
            exact += std::fabs(seen.at(column, row) - (area.xMin + (column + 0.5) * area.width() / 100)) < 4e-4;
        }
    EXPECT_GT(valid, 9000);
    EXPECT_GT(exact, valid * 9 / 10) << "the rest is hidden by the ridge";

    // Over level ground the image's file keeps the camera, also inside of an approximation.
    check(sensor->putref_DEM(nullptr));
    check(sensor->put_ConstantZ(100));
    // The camera is put again after its ground was changed.
    check(raster.query<IRaster2>()->put_GeodataXform(camera.get()));
    const auto near = create<IApproximationXform>(classes::ApproximationXform);
    check(near->putref_GeodataXform(camera.get()));
    Ref<IEnvelope> wanted, stored;
    check(props->get_Extent(wanted.out()));
    for (const Ref<IGeodataXform>& way : {camera.query<IGeodataXform>(), near.query<IGeodataXform>()}) {
        check(picture.query<IGeoDatasetSchemaEdit2>()->AlterGeodataXform(way.get()));
        // The dataset is opened again, so that the extent comes from what the file holds.
        check(full(open("picture.tif")).query<IRasterProps>()->get_Extent(stored.out()));
        EXPECT_NEAR(boxOf(stored.get()).xMin, ridge, 0.1);
        // The extent must be in degrees. In pixels it would be about 300 wide.
        EXPECT_LT(boxOf(stored.get()).width(), 0.5);
    }
}

}  // namespace
}  // namespace vexa
