// The images of TestBlock as files, with their cameras in sidecar files; a catalog of them; and the truth about them as
// rows of tables.
#pragma once

#include <vexa/camera.h>
#include <vexa/mosaic.h>
#include <vexa/raster_dataset.h>

#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/core/in_order.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/raster_writer.h"
#include "registration/base/point_table.h"
#include "registration/base/registration_tables.h"
#include "registration/base/test_block.h"

#include <array>

namespace vexa {

// Made on the first call and shared from then on; callers get a reference to the same object.
inline const SpatialReference& testMap() {
    static const SpatialReference map = SpatialReference::fromCode(32633);
    return map;
}

// Turns a camera of TestBlock into a frame transformation, with the film in micrometres and the
// exterior orientation in a map. For images 0 to 22 that is testMap(); the camera of image 23 is
// first expressed in another one. Each call makes a new object, so callers may change theirs.
inline Ref<IFrameXform5> testCamera(int image) {
    TestBlock::Camera camera = TestBlock::cameraOf(image);
    SpatialReference map = testMap();
    if (image == TestBlock::elsewhere) {  // in the next zone, where north differs
        map = SpatialReference::fromCode(32632);
        // The centre and a place 100 m north of it go through the projection, to see where the old
        // north points in the new map. The height stays as it is.
        const Projection way(testMap(), map);
        const Coord at = way.apply(Coord{camera.centre[0], camera.centre[1]}),
                    north = way.apply(Coord{camera.centre[0], camera.centre[1] + 100});
        // The clockwise angle from the new map's north to the old one. If the 100 m became 5 east
        // and 99.9 north, turn is atan2(5, 99.9), about 0.05 or 2.9 degrees.
        const double turn = std::atan2(north.x - at.x, north.y - at.y), c = std::cos(turn), s = std::sin(turn);
        camera.centre[0] = at.x;
        camera.centre[1] = at.y;
        // The rows are the film's axes in map coordinates, so each turns by the same angle about
        // the vertical and keeps its third number. A row (0, 1, z) becomes (s, c, z), the
        // direction found above.
        for (size_t row = 0; row < 9; row += 3) {
            const double x = camera.rotation[row], y = camera.rotation[row + 1];
            camera.rotation[row] = c * x + s * y;
            camera.rotation[row + 1] = c * y - s * x;
        }
    }
    constexpr double pixel = 5;  // micrometres
    const auto xform = create<IFrameXform5>(classes::FrameXform);
    // Film x is -1597.5 + 5 * column, so columns 0 and 639 lie at -1597.5 and 1597.5. Film y is
    // 1197.5 + 5 * y with y counted upwards: row 479 is y = -479 and lies at -1197.5. The origin
    // is thus the middle of the image, as in TestBlock::pixelOf.
    const std::vector<double> interior{(1 - TestBlock::columns) / 2.0 * pixel, pixel, 0,
                                       (TestBlock::rows - 1) / 2.0 * pixel,    0,     pixel};
    check(xform->DefineInteriorOrientation(TransformForward, Variant(interior).get()));
    // In the unit of the interior orientation: 700 * 5 = 3500 micrometres. With different units
    // the angles of the rays would change.
    check(xform->put_FocalLength(TestBlock::focalLength * pixel));
    check(xform->putref_SensorPosition(newPoint({camera.centre[0], camera.centre[1]}, camera.centre[2]).get()));
    check(xform->put_ExteriorOrientation(Variant(std::vector<double>(camera.rotation.begin(), camera.rotation.end()))));
    check(xform->put_AverageZ(TestBlock::level));
    check(xform->put_ImageWidth(TestBlock::columns));
    check(xform->put_ImageHeight(TestBlock::rows));
    check(xform->put_CameraID(Bstr("Test 3.5mm")));
    // Has to be the map in which the centre and the rotation were expressed above.
    check(xform->putref_SpatialReference(newReference(map).get()));
    return xform;
}

// The same camera elsewhere, in metres, and rotated further, in degrees.
inline Ref<IFrameXform5> movedCamera(int image, Coord move, std::array<double, 3> turns) {
    const Ref<IFrameXform5> camera = testCamera(image);
    Ref<IPoint> place;
    WKSPointZ at{};
    double omega = 0, phi = 0, kappa = 0;
    VARIANT_BOOL clockwise = VARIANT_TRUE;
    check(camera->get_SensorPosition(place.out()));
    check(place->QueryCoords(&at.x, &at.y));
    check(place->get_Z(&at.z));
    // The same flag goes to both calls, so that the angles are put back in the sense in which they
    // were read.
    check(camera->QueryOrientationAngles(&omega, &phi, &kappa, &clockwise));
    // The move is in the camera's own map, which for image 23 isn't testMap().
    check(camera->putref_SensorPosition(newPoint({at.x + move.x, at.y + move.y}, at.z).get()));
    check(camera->PutOrientationAngles(omega + turns[0], phi + turns[1], kappa + turns[2], clockwise));
    return camera;
}

// The same camera with errors like those of a small aircraft's instruments: 5 m away and rotated by a degree.
inline Ref<IFrameXform5> displacedCamera(int image) {
    // Neighbours err in opposite directions, image 0 by (-4, 3) and image 1 by (4, 3), so no
    // common shift of the block removes the errors.
    const double side = image % 2 ? 1 : -1;
    return movedCamera(image, {4 * side, 3}, {0.6 * side, -0.6, 0.5});
}

// Writes the files "frame1.tif" and so on, and returns their paths.
using CameraOfImage = Ref<IFrameXform5> (*)(int image);
// The pictures are rendered with the true cameras, whatever `cameraOf` is; that one only supplies
// the camera stored with each file. A small count leaves out the special images: with 4, there is
// none of 16 bits.
inline std::vector<std::string> writeTestPhotos(const std::string& folder, int count = TestBlock::images,
                                                CameraOfImage cameraOf = testCamera) {
    const auto render = [](size_t i) {
        const int image = static_cast<int>(i);
        const bool isGrey = image == TestBlock::greyWithAlpha;
        const rstPixelType type = image == TestBlock::of16Bits ? PT_U16 : PT_U8;
        // The brightest 16-bit value is 4000, far below what the type can hold.
        const double most = type == PT_U16 ? 4000 : 255;
        std::vector<OwnedPlane> planes;
        for (int band = 0; band < (isGrey ? 2 : 3); ++band) {
            planes.emplace_back(TestBlock::columns, TestBlock::rows, type);
            planes.back().plane().mask.fill(0, planes.back().plane().size(), true);
        }
        const TestBlock::Camera camera = TestBlock::cameraOf(image);
        for (int row = 0; row < TestBlock::rows; ++row)
            for (int column = 0; column < TestBlock::columns; ++column) {
                // Found once per pixel and used for its bands, as groundAt takes 12 rounds to meet
                // the hills.
                const TestBlock::Place ground = TestBlock::groundAt(camera, column, row);
                for (int band = 0; band < static_cast<int>(planes.size()); ++band) {
                    double value = TestBlock::colourAt(ground, band);
                    if (isGrey && band == 1) value = column < 20 ? 0 : 1;  // a strip without data
                    visitPlane(planes[static_cast<size_t>(band)].plane(), [&](auto view) {
                        // Adding 0.5 rounds, as the cast truncates: 0.5 becomes 128 in 8 bits. A
                        // value of 1 gives 255.5 and so 255, which still fits.
                        view.at(column, row) =
                            static_cast<std::remove_reference_t<decltype(view.at(0, 0))>>(value * most + 0.5);
                    });
                }
            }
        return planes;
    };
    std::vector<std::string> paths;
    // The paths must be added in the order of the images, since the ids in the catalog follow from
    // it.
    inOrder(static_cast<size_t>(count), 6, render, [&](size_t i, const std::vector<OwnedPlane>& made) {
        const int image = static_cast<int>(i);
        std::vector<Plane> planes;
        for (const OwnedPlane& one : made) planes.push_back(one.plane());
        const std::string path = folder + "/" + TestBlock::nameOf(image) + ".tif";
        RasterWriter writer(path, formatNamed("TIFF"),
                            {.columns = TestBlock::columns,
                             .rows = TestBlock::rows,
                             .bands = static_cast<int32_t>(planes.size()),
                             .type = planes[0].type,
                             .hasHoles = false,
                             .hasAlpha = planes.size() == 2},
                            true);
        writer.write(0, 0, planes);
        // The file has to be complete before it is opened again below to get its camera.
        writer.finish();
        const auto dataset = create<IRasterDataset>(classes::RasterDataset);
        check(dataset->OpenFromFile(Bstr(path)));
        check(dataset.query<IGeoDatasetSchemaEdit2>()->AlterGeodataXform(cameraOf(image).get()));
        paths.push_back(path);
    });
    return paths;
}

inline Ref<IMosaicDataset> catalogOfPhotos(const std::string& path, const std::vector<std::string>& photos,
                                           const SpatialReference& map) {
    const auto city = create<IMosaicDataset>(classes::MosaicDataset);
    Ref<IStringArray> refused, reasons;
    check(city.query<IMosaicDatasetEdit>()->CreateOf(Bstr(path), newReference(map).get(), newStringArray(photos).get(),
                                                     nullptr, refused.out(), reasons.out()));
    // One refused image ends the test setup with its reason, as ids would no longer match the
    // images.
    for (const std::string& reason : valuesOf(reasons.get())) fail(E_FAIL, reason);
    return city;
}
// Makes a catalog "City.qmd" in the folder. Image i has the id i + 1 in it.
inline Ref<IMosaicDataset> writeTestCatalog(const std::string& folder, int count = TestBlock::images,
                                            CameraOfImage cameraOf = testCamera,
                                            const SpatialReference& map = testMap()) {
    return catalogOfPhotos(folder + "/City.qmd", writeTestPhotos(folder, count, cameraOf), map);
}

// Writes a picture that lies in the map.
inline Ref<IRasterDataset> writeTestMap(const std::string& path, const GridGeometry& grid, std::span<const Plane> bands,
                                        const SpatialReference& map = testMap()) {
    // The type is that of the first band, so there must be at least one, and the others must have
    // the same type.
    RasterWriter writer(path, formatNamed("TIFF"),
                        {.columns = grid.columns,
                         .rows = grid.rows,
                         .bands = static_cast<int32_t>(bands.size()),
                         .type = bands[0].type,
                         .transform = transformOf(grid),
                         .reference = map,
                         .hasHoles = false},
                        true);
    writer.write(0, 0, bands);
    writer.finish();
    const auto dataset = create<IRasterDataset>(classes::RasterDataset);
    check(dataset->OpenFromFile(Bstr(path)));
    return dataset;
}
inline Ref<IRasterDataset> writeTestMap(const std::string& path, const GridGeometry& grid, const Plane& plane,
                                        const SpatialReference& map = testMap()) {
    return writeTestMap(path, grid, std::span(&plane, 1), map);
}

// Makes an empty table for registrations, by itself or in a workspace.
inline Ref<ITable> newTestTable(RegistrationTable kind, const char* name = "Points",
                                const Ref<IUnknown>& home = newWorkspace(Database::inMemory())) {
    // The default for `home` is evaluated at each call, so tables made without one lie in separate
    // databases. Pass a workspace to have several in the same.
    return createRegistrationTable(kind, home.get(), name, newReference(testMap()).get());
}

// Writes what each image sees of the points, exactly, as tie points. Every `controlStep`th is a control point on the
// ground as well.
inline void writeTestPoints(ITable* table, int controlStep = 0) {
    PointTable rows(table);
    TableChange all(rows);
    for (const TestBlock::Point& point : TestBlock::points()) {
        // The first condition also keeps a step of 0 from being a divisor. With a step of 5,
        // points 5, 10, 15 and so on are control points.
        const bool isControl = controlStep > 0 && point.id % controlStep == 0;
        const auto [x, y, z] = point.ground;
        const auto put = [&](int32_t image, double v1, double v2) {
            rows.insert({.image = image,
                         .point = point.id,
                         .type = isControl ? controlPoint : tiePoint,
                         .place = {x, y, z},
                         .v1 = v1,
                         .v2 = v2,
                         .rays = static_cast<int32_t>(point.seenBy.size())});
        };
        // Image 0 stands for the ground, as images in the catalog start at 1. This row isn't
        // counted in `rays`.
        if (isControl) put(0, 0.01, 0.01);
        // Rows count down but y goes up, hence the sign: column 100, row 50 of image 0 is stored
        // as image 1 with 100 and -50.
        for (const auto& [image, pixel] : point.seenBy) put(image + 1, pixel.column, -pixel.row);
    }
    all.commit();
}

}  // namespace vexa
