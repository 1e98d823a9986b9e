// The stored state of the video camera transform. Documents hold it in three layouts: the chain of matrices from the
// image into space with the camera's position before or after it, and a memory image of a block of numbers. The first
// two hold the measured values, not the smoothed ones.
#pragma once

#include "elevation/terrain_service.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/stored_raster.h"
#include "sensor/camera/video_scene.h"

namespace vexa {

// The chain of rotations and scalings, row-major. Each matrix leads to the next space: image, normalised image (-1 to
// 1), camera axes, platform axes, north/east/down, geocentric.
struct CameraMatrices {
    Rotation image, lens, look, platform, earth;
    void fields(auto& a) { a("", image), a("", lens), a("", look), a("", platform), a("", earth); }
};
CameraMatrices matricesOf(const VideoCamera& camera);
void takeImage(VideoCamera& camera, const Box2& image, Coord principal);  // raises E_FAIL for an impossible image
VideoCamera cameraOf(const CameraMatrices& matrices, const Geocentric& position);

// Matrices between image points and directions in space. They are column-major, unlike CameraMatrices.
struct ViewMatrices {
    std::array<double, 9> toSpace, toImage;
};
ViewMatrices matricesOf(const VideoView& view);

struct VideoState;
struct VideoBlock {
    float toSpace[3][4], toImage[3][4];
    float scale[2], offset[2], halfView[2], reserved[2];
    float look[4], platform[4];  // quaternions, the real part first
    float attitude[2][4], attitudeGains[3][4], position[4], positionRate[4], positionGains[3][4];
    double origin[3];
    float image[4];  // left, right, bottom, top
    uint8_t correctGeoid, hasTurned, areaChanged, reserved2[5];
    double constantZ;
    float maxDistance, reserved3;
};
static_assert(sizeof(VideoBlock) == 384);
VideoBlock blockOf(const VideoState& state);
void copyFrom(VideoState& state, const VideoBlock& block);

struct VideoState {
    VideoCamera camera;
    Ref<ISpatialReference> reference = newReference(ellipsoidal());
    Ref<IRaster> dem;
    double constantZ = NAN, maxDistance = 100000;
    bool correctGeoid = false;
    std::shared_ptr<const TerrainHelper> terrain;
    Ref<IEnvelope> terrainArea = newEnvelope({});  // the area of a stored terrain, which is read again after loading

    static SpatialReference ellipsoidal() {
        return SpatialReference::fromCode(4326, SpatialReference::ellipsoidalHeights);
    }
    VideoScene scene() const { return {camera, terrain, constantZ, maxDistance}; }

    void fields(auto& a) {
        using Form = std::remove_reference_t<decltype(a)>;
        // The terrain may be missing when the state is read, so a constant height that replaces it is stored as well.
        double height = constantZ;
        if (!a.reading && terrain)
            if (const double seen = scene().groundAt(camera.image.centre()).height; std::isfinite(seen)) height = seen;
        if (a.reading) constantZ = NAN;
        if constexpr (Form::text) numbers(a, height);
        if constexpr (Form::stream) a.version < 3 ? layers(a, height) : block(a, height);
        if (a.reading) {
            constantZ = height;
            terrain = nullptr;
        }
        if (!a("SpatialReference", reference, {.shared = true, .type = "SpatialReference"}) && a.reading)
            reference = newReference(ellipsoidal());
        if (terrain) terrainArea = newEnvelope(terrain->extent());
        if (!a.text || a.reading || terrain) a("terrainExtent", terrainArea, {.shared = true, .type = "Envelope"});
        groundField(a, dem, 0, "digitalElevationModel");
    }

private:
    void numbers(auto& a, double& height) {
        const Geodetic place = toGeodetic(camera.position.value);
        const auto listed = [](const Attitude& angles) {  // rounded to a millionth of an arc second
            const auto rounded = [](double angle) { return std::round(angle * 1e10) / 1e10; };
            return std::array{rounded(angles.roll), rounded(angles.pitch), rounded(angles.yaw)};
        };
        std::array look = listed(attitudeOf(camera.look)), platform = listed(attitudeOf(camera.platform));
        std::array position = camera.position.value, longLatAlt{place.longitude, place.latitude, place.height};
        std::vector<double> size{camera.image.width(), camera.image.height(), camera.principal.x, camera.principal.y};
        Box2 image = camera.image;  // the image needn't begin at (0, 0)
        std::array edges{image.xMin, image.xMax, image.yMin, image.yMax};
        std::array halfView{camera.halfView.x, camera.halfView.y};
        ViewMatrices view = matricesOf(camera.view());
        Quaternion attitude = camera.attitude.value;
        bool isComplete = a("cameraLook", look);
        isComplete &= a("platformOrientation", platform);
        isComplete &= a("platformPosition", position);
        isComplete &= a("imageDimensions", size);
        isComplete &= a("cameraFOV", halfView);
        a("platformLongLatAlt", longLatAlt);
        const bool hasEdges = a("imageExtent", edges);
        const bool hasMatrices = a("imageToEcef", view.toSpace);
        a("ecefToImage", view.toImage);
        // False for documents without the angles, which then follow from the matrices.
        const bool hasAngles = a("cameraAttitude", attitude);
        a("ConstantZ", height);
        a("CorrectGeoid", correctGeoid);
        if (!a.reading) return;

        if (!isComplete || (size.size() != 2 && size.size() != 4)) fail(E_FAIL, "The stored camera isn't whole.");
        camera = {};
        const auto turn = [](const std::array<double, 3>& angles) {
            return quaternionOf(Attitude{angles[0], angles[1], angles[2]});
        };
        camera.look = turn(look);
        camera.platform = turn(platform);
        camera.halfView = {halfView[0], halfView[1]};
        image = hasEdges ? Box2{edges[0], edges[2], edges[1], edges[3]} : Box2{0, -size[1], size[0], 0};
        takeImage(camera, image, size.size() == 4 ? Coord{size[2], size[3]} : image.centre());
        camera.placeAt(position);
        const auto& m = view.toSpace;
        if (hasAngles) {
            camera.attitude.value = attitude;
            camera.hasTurned = false;
        } else if (hasMatrices)
            camera.lookAlong({position, {m[0], m[3], m[6]}, {m[1], m[4], m[7]}, {m[2], m[5], m[8]}});
    }

    void block(auto& a, double& height) {
        VideoBlock block = blockOf(*this);
        block.constantZ = height;
        a("", block);
        if (a.reading) {
            copyFrom(*this, block);
            height = block.constantZ;
        }
    }

    void layers(auto& a, double& height) {
        CameraMatrices matrices = matricesOf(camera);
        ViewMatrices view = matricesOf(camera.view());
        Geocentric position = camera.position.value;
        if (a.version == 1) {
            int32_t document = a.document;
            a("", document);
            a("", height);
            a("", matrices);
            Rotation lens{0, 1 / camera.halfView.x, 0, 0, 0, 1 / camera.halfView.y, 1, 0, 0};
            Rotation image{camera.image.width() / 2,
                           0,
                           camera.principal.x,
                           0,
                           -camera.image.height() / 2,
                           camera.principal.y,
                           0,
                           0,
                           1};
            a("", lens);
            a("", image);
            a("", position);
        } else {
            a("", view.toSpace);
            a("", matrices);
            a("", view.toImage);
            a("", position);
            a("", height);
            double unused = NAN;
            int32_t five = 5;
            uint8_t unusedByte = 0;
            std::array<double, 6> unusedToo;
            unusedToo.fill(NAN);
            a("", unused);
            a("", five);
            a("", as<uint8_t>(correctGeoid));
            a("", unusedByte);
            a("", unusedToo);
        }
        if (a.reading) camera = cameraOf(matrices, position);
    }
};

}  // namespace vexa
