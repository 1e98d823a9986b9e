#include "sensor/camera/video_state.h"

namespace vexa {
namespace {

constexpr size_t realFirst[] = {3, 0, 1, 2};

template<size_t N> void putAll(float (&to)[N], const auto& from) {
    for (size_t i = 0; i < N; ++i) to[i] = static_cast<float>(from(i));
}

}  // namespace

ViewMatrices matricesOf(const VideoView& view) {
    ViewMatrices matrices;
    const Vector3 right = plus(view.right, scaled(view.viewDirection, view.principal.x)),
                  up = plus(view.up, scaled(view.viewDirection, view.principal.y));
    for (size_t i = 0; i < 3; ++i) {
        matrices.toSpace[3 * i] = view.rays.axisU[i];
        matrices.toSpace[3 * i + 1] = view.rays.axisV[i];
        matrices.toSpace[3 * i + 2] = view.rays.axisW[i];
        matrices.toImage[i] = right[i];
        matrices.toImage[3 + i] = up[i];
        matrices.toImage[6 + i] = view.viewDirection[i];
    }
    return matrices;
}

void takeImage(VideoCamera& camera, const Box2& image, Coord principal) {
    if (!camera.setImage(image, principal)) fail(E_FAIL, "The stored camera has no image.");
}

CameraMatrices matricesOf(const VideoCamera& camera) {
    const double sx = 2 / camera.image.width(), sy = -2 / camera.image.height();
    return {{sx, 0, -camera.principal.x * sx, 0, sy, -camera.principal.y * sy, 0, 0, 1},
            {0, 0, 1, camera.halfView.x, 0, 0, 0, camera.halfView.y, 0},
            matrixOf(camera.look),
            matrixOf(camera.platform),
            localAxes(camera.position.value)};
}

VideoCamera cameraOf(const CameraMatrices& matrices, const Geocentric& position) {
    VideoCamera camera;
    const Rotation& m = matrices.image;
    takeImage(camera, {0, 2 / m[4], 2 / m[0], 0}, {-m[2] / m[0], -m[5] / m[4]});
    camera.halfView = {matrices.lens[3], matrices.lens[7]};
    camera.look = quaternionOf(matrices.look);
    camera.platform = quaternionOf(matrices.platform);
    camera.placeAt(position);
    return camera;
}

// Reads the position from the fields of double precision only; the single-precision copies beside them are too coarse.
// The matrices are computed from the other numbers as stored.
VideoBlock blockOf(const VideoState& state) {
    const VideoCamera& camera = state.camera;
    const CameraMatrices matrices = matricesOf(camera);
    const bool isPlaced = std::isfinite(camera.position.value[0]);
    VideoBlock block{};
    putAll(block.scale, [&](size_t i) { return matrices.image[4 * i]; });
    putAll(block.offset, [&](size_t i) { return matrices.image[3 * i + 2]; });
    putAll(block.halfView, [&](size_t i) { return i ? camera.halfView.y : camera.halfView.x; });
    const auto put = [](float(&to)[4], const Quaternion& q) { putAll(to, [&](size_t i) { return q[realFirst[i]]; }); };
    put(block.look, camera.look);
    put(block.platform, camera.platform);
    put(block.attitude[0], camera.attitude.value);
    put(block.attitude[1], camera.attitude.rate);
    putAll(block.position, [&](size_t) { return isPlaced ? 0 : NAN; });
    putAll(block.positionRate, [&](size_t i) { return camera.position.rate[std::min<size_t>(i, 2)]; });
    const double gains[] = {camera.attitude.newValue, camera.attitude.newRate};
    for (size_t i = 0; i < 3; ++i) {
        putAll(block.attitudeGains[i], [&](size_t) { return i < 2 ? gains[i] : camera.attitude.jump; });
        putAll(block.positionGains[i], [&](size_t) { return i < 2 ? gains[i] : camera.position.jump; });
    }
    for (size_t i = 0; i < 3; ++i) block.origin[i] = isPlaced ? camera.position.value[i] : 0;
    const double edges[] = {camera.image.xMin, camera.image.xMax, camera.image.yMin, camera.image.yMax};
    putAll(block.image, [&](size_t i) { return edges[i]; });
    block.correctGeoid = state.correctGeoid;
    block.hasTurned = camera.hasTurned;
    block.constantZ = state.constantZ;
    block.maxDistance = static_cast<float>(state.maxDistance);

    VideoState stored;
    copyFrom(stored, block);
    const auto [toSpace, toImage] = matricesOf(stored.camera.view());
    for (size_t row = 0; row < 3; ++row)
        for (size_t column = 0; column < 3; ++column) {
            block.toSpace[row][column] = static_cast<float>(toSpace[3 * column + row]);
            block.toImage[row][column] = static_cast<float>(toImage[3 * column + row]);
        }
    return block;
}

void copyFrom(VideoState& state, const VideoBlock& block) {
    VideoCamera& camera = state.camera = {};
    const Box2 image{block.image[0], block.image[2], block.image[1], block.image[3]};
    takeImage(camera, image, {-block.offset[0] * image.width() / 2, block.offset[1] * image.height() / 2});
    camera.halfView = {block.halfView[0], block.halfView[1]};
    const auto quaternion = [](const float(&from)[4]) {
        Quaternion q;
        for (size_t i = 0; i < 4; ++i) q[realFirst[i]] = from[i];
        return q;
    };
    camera.look = quaternion(block.look);
    camera.platform = quaternion(block.platform);
    camera.attitude.value = quaternion(block.attitude[0]);
    camera.attitude.rate = quaternion(block.attitude[1]);
    for (size_t i = 0; i < 3; ++i) {
        camera.position.value[i] = block.origin[i] + block.position[i];
        camera.position.rate[i] = block.positionRate[i];
    }
    camera.hasTurned = block.hasTurned;
    state.correctGeoid = block.correctGeoid;
    state.constantZ = block.constantZ;
    state.maxDistance = block.maxDistance;
}

}  // namespace vexa
