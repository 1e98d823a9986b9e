#include "registration/adjustment/rig.h"

#include "platform/com/text.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace vexa {
namespace {

Rotation product(const Rotation& a, const Rotation& b, bool turnedB) {
    Rotation c{};
    for (size_t i = 0; i < 3; ++i)
        for (size_t k = 0; k < 3; ++k)
            for (size_t n = 0; n < 3; ++n) c[3 * i + k] += a[3 * i + n] * (turnedB ? b[3 * k + n] : b[3 * n + k]);
    return c;
}

bool areTogether(const Vector3& a, const Vector3& b) { return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]) < 0.5; }

OrientationAngles boresightOf(const Rotation& turn) {
    OrientationAngles angles = anglesOf(turn, true);
    if (angles.kappa < -135) angles.kappa += 360;
    for (double* angle : {&angles.omega, &angles.phi, &angles.kappa})
        if (std::fabs(*angle) < 1e-4) *angle = 0;
    return angles;
}

}  // namespace

Rig Rig::of(std::span<const RigImage> images, bool boresightPerImage) {
    struct Camera {
        std::string name;
        double tilt = 0;
        int32_t images = 0;
        OrientationAngles boresight{};
        int32_t measured = 0;
    };
    std::vector<Camera> cameras;
    std::vector<size_t> cameraOf;
    for (const RigImage& image : images) {
        const size_t at =
            static_cast<size_t>(std::ranges::find(cameras, image.camera, &Camera::name) - cameras.begin());
        if (at == cameras.size()) cameras.push_back({image.camera});
        const OrientationAngles angles = anglesOf(image.rotation, true);
        cameras[at].tilt += std::fabs(angles.omega) + std::fabs(angles.phi);
        ++cameras[at].images;
        cameraOf.push_back(at);
    }
    Rig rig;
    rig.members.resize(images.size());
    if (images.empty()) return rig;
    const auto straightest = std::ranges::min_element(cameras, {}, [](const Camera& c) { return c.tilt / c.images; });
    const std::string& master = straightest->name;

    std::vector<std::optional<OrientationAngles>> turns(images.size());
    std::vector<size_t> inOrder;  // in the order in which they joined exposures
    // Groups an image with those that were exposed at the same time. Returns the group; the image itself comes last.
    const auto gather = [&](size_t image, size_t from, auto&& mayJoin) {
        std::vector<size_t> joined;
        for (size_t other = from; other < images.size() && joined.size() + 1 < cameras.size(); ++other)
            if (other != image && rig.members[other].exposure == 0 && mayJoin(other) &&
                areTogether(images[image].centre, images[other].centre))
                joined.push_back(other);
        joined.push_back(image);
        rig.exposures.emplace_back();
        for (const size_t member : joined) {
            rig.members[member].exposure = static_cast<int32_t>(rig.exposures.size());
            inOrder.push_back(member);
        }
        return joined;
    };
    const auto isMaster = [&](size_t image) { return equalNoCase(images[image].camera, master); };
    for (size_t i = 0; i < images.size(); ++i) {
        if (!isMaster(i) || rig.members[i].exposure != 0) continue;
        for (const size_t member : gather(i, 0, [&](size_t other) { return !isMaster(other); })) {
            turns[member] = member == i ? OrientationAngles{}
                                        : boresightOf(product(images[i].rotation, images[member].rotation, true));
            Camera& camera = cameras[cameraOf[member]];
            camera.boresight.omega += turns[member]->omega;
            camera.boresight.phi += turns[member]->phi;
            camera.boresight.kappa += turns[member]->kappa;
            ++camera.measured;
        }
        rig.exposures.back() = {images[i].centre, images[i].rotation};
    }
    for (Camera& camera : cameras)
        if (camera.measured > 0)
            for (double* angle : {&camera.boresight.omega, &camera.boresight.phi, &camera.boresight.kappa})
                *angle /= camera.measured;
    for (size_t i = 0; i < images.size(); ++i) {
        if (rig.members[i].exposure != 0) continue;
        const std::vector<size_t> joined = gather(i, i + 1, [](size_t) { return true; });
        const size_t first = *std::ranges::min_element(joined);
        const OrientationAngles& turn = cameras[cameraOf[first]].boresight;
        rig.exposures.back() = {images[first].centre, product(rotationOf(turn.omega, turn.phi, turn.kappa, true),
                                                              images[first].rotation, false)};
    }

    if (boresightPerImage) {
        rig.boresights.resize(images.size());
        for (size_t n = 0; n < inOrder.size(); ++n) {
            const size_t image = inOrder[n];
            rig.members[image].boresight = static_cast<int32_t>(n + 1);
            rig.boresights[n] = turns[image].value_or(cameras[cameraOf[image]].boresight);
        }
    } else {
        for (const Camera& camera : cameras) rig.boresights.push_back(camera.boresight);
        for (size_t i = 0; i < images.size(); ++i) rig.members[i].boresight = static_cast<int32_t>(cameraOf[i] + 1);
    }
    return rig;
}

}  // namespace vexa
