// All that is known of a video camera as a transform, and its stored forms. Documents have held it in three layouts: as the chain of
// matrices that lead from the image into space, with the camera's place in front or at the end, and as a block of numbers just as
// they lay in memory. The first two keep what was measured, not what was smoothed.
#pragma once

#include "elevation/terrain_service.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/stored_raster.h"
#include "sensor/camera/video_scene.h"

namespace vexa {

// Row by row, each from one space to the next: image, -1 to 1 across it, the camera's axes, the platform's, north, east and down, and
// the earth's.
struct CameraMatrices {
    Rotation image, lens, look, platform, earth;
    void fields(auto& a) { a("", image), a("", lens), a("", look), a("", platform), a("", earth); }
};
CameraMatrices matricesOf(const VideoCamera& camera);
void takeImage(VideoCamera& camera, const Box2& image, Coord principal);  // raises E_FAIL for one that can't be
VideoCamera cameraOf(const CameraMatrices& matrices, const Geocentric& position);

// Both ways between image points and directions in space. Column by column, as texts and the second layout have them.
struct ViewMatrices {
    std::array<double, 9> toSpace, toImage;
};
ViewMatrices matricesOf(const VideoView& view);

struct VideoState;
struct VideoBlock {
    float toSpace[3][4], toImage[3][4];
    float scale[2], offset[2], halfView[2], reserved[2];
    float look[4], platform[4];  // the real part first
    float attitude[2][4], attitudeGains[3][4], position[4], positionRate[4], positionGains[3][4];
    double origin[3];
    float image[4];  // left, right, bottom, top
    uint8_t correctGeoid, turned, areaChanged, reserved2[5];
    double constantZ;
    float farthest, reserved3;
};
static_assert(sizeof(VideoBlock) == 384);
VideoBlock blockOf(const VideoState& state);
void take(VideoState& state, const VideoBlock& block);

struct VideoState {
    VideoCamera camera;
    Ref<ISpatialReference> reference = newReference(ellipsoidal());
    Ref<IRaster> dem;
    double constantZ = NAN, farthest = 100000;
    bool correctGeoid = false;
    std::shared_ptr<const TerrainHelper> terrain;
    Ref<IEnvelope> terrainArea = newEnvelope({});  // of a terrain that was stored and is to be made again

    static SpatialReference ellipsoidal() {
        return SpatialReference::fromCode(4326, SpatialReference::ellipsoidalHeights);
    }
    VideoScene scene() const { return {camera, terrain, constantZ, farthest}; }

    void fields(auto& a) {
        using Form = std::remove_reference_t<decltype(a)>;
        // Where there is a terrain, readers that can't have it again get the height in the middle of the image.
        double height = constantZ;
        if (!a.reading && terrain)
            if (const double seen = scene().groundAt(camera.image.centre()).height; std::isfinite(seen)) height = seen;
        if (a.reading) constantZ = NAN;
        if constexpr (Form::text) numbers(a, height);
        if constexpr (Form::stream) a.version < 3 ? layers(a, height) : block(a, height);
        if (a.reading) constantZ = height, terrain = nullptr;
        if (!a("SpatialReference", reference, {.shared = true, .type = "SpatialReference"}) && a.reading)
            reference = newReference(ellipsoidal());
        if (terrain) terrainArea = newEnvelope(terrain->extent());
        if (!a.text || a.reading || terrain) a("terrainExtent", terrainArea, {.shared = true, .type = "Envelope"});
        if (!a.text || a.reading || dem) a("digitalElevationModel", StoredRaster{dem}, {.forms = inStream | inXml});
    }

private:
    void numbers(auto& a, double& height) {
        const Geodetic place = toGeodetic(camera.position.value);
        const auto listed = [](const Attitude& angles) {  // to a millionth of a second of arc
            const auto rounded = [](double angle) { return std::round(angle * 1e10) / 1e10; };
            return std::array{rounded(angles.roll), rounded(angles.pitch), rounded(angles.yaw)};
        };
        std::array look = listed(attitudeOf(camera.look)), platform = listed(attitudeOf(camera.platform));
        std::array position = camera.position.value, longLatAlt{place.longitude, place.latitude, place.height};
        std::vector<double> size{camera.image.width(), camera.image.height(), camera.principal.x, camera.principal.y};
        Box2 image = camera.image;  // which needn't begin at its corner
        std::array edges{image.xMin, image.xMax, image.yMin, image.yMax};
        std::array halfView{camera.halfView.x, camera.halfView.y};
        ViewMatrices view = matricesOf(camera.view());
        Quaternion attitude = camera.attitude.value;
        bool whole = a("cameraLook", look);
        whole &= a("platformOrientation", platform);
        whole &= a("platformPosition", position);
        whole &= a("imageDimensions", size);
        whole &= a("cameraFOV", halfView);
        a("platformLongLatAlt", longLatAlt);
        const bool hasEdges = a("imageExtent", edges);
        const bool seen = a("imageToEcef", view.toSpace);
        a("ecefToImage", view.toImage);
        const bool exact = a("cameraAttitude", attitude);  // what the matrices were made of
        a("ConstantZ", height);
        a("CorrectGeoid", correctGeoid);
        if (!a.reading) return;

        if (!whole || (size.size() != 2 && size.size() != 4)) fail(E_FAIL, "The stored camera isn't whole.");
        camera = {};
        const auto turn = [](const std::array<double, 3>& angles) {
            return quaternionOf(Attitude{angles[0], angles[1], angles[2]});
        };
        camera.look = turn(look), camera.platform = turn(platform);
        camera.halfView = {halfView[0], halfView[1]};
        image = hasEdges ? Box2{edges[0], edges[2], edges[1], edges[3]} : Box2{0, -size[1], size[0], 0};
        takeImage(camera, image, size.size() == 4 ? Coord{size[2], size[3]} : image.centre());
        camera.placeAt(position);
        const auto& m = view.toSpace;
        if (exact) camera.attitude.value = attitude, camera.turned = false;
        else if (seen) camera.lookAlong({position, {m[0], m[3], m[6]}, {m[1], m[4], m[7]}, {m[2], m[5], m[8]}});
    }

    void block(auto& a, double& height) {
        VideoBlock block = blockOf(*this);
        block.constantZ = height;
        a("", block);
        if (a.reading) take(*this, block), height = block.constantZ;
    }

    void layers(auto& a, double& height) {
        CameraMatrices matrices = matricesOf(camera);
        ViewMatrices view = matricesOf(camera.view());
        Geocentric position = camera.position.value;
        if (a.version == 1) {
            int32_t document = a.document;
            a("", document), a("", height), a("", matrices);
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
            a("", lens), a("", image), a("", position);
        } else {
            a("", view.toSpace), a("", matrices), a("", view.toImage), a("", position), a("", height);
            double unused = NAN;
            int32_t five = 5;
            uint8_t none = 0;
            std::array<double, 6> unusedToo;
            unusedToo.fill(NAN);
            a("", unused), a("", five), a("", as<uint8_t>(correctGeoid)), a("", none), a("", unusedToo);
        }
        if (a.reading) camera = cameraOf(matrices, position);
    }
};

}  // namespace vexa
