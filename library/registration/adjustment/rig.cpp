#include "registration/adjustment/rig.h"

#include "platform/com/text.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <optional>
#include <utility>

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

// Finds out which images were exposed together, and how the cameras of a rig stand to one another. The steps build on each
// other and are called in their order.
class RigMaker {
public:
    explicit RigMaker(std::span<const RigImage> images) : images_(images), turns_(images.size()) {
        rig.members.resize(images.size());
        for (const RigImage& image : images) {
            const size_t cameraIndex =
                static_cast<size_t>(std::ranges::find(cameras_, image.camera, &Camera::name) - cameras_.begin());
            if (cameraIndex == cameras_.size()) cameras_.push_back({image.camera});
            const OrientationAngles angles = anglesOf(image.rotation, true);
            cameras_[cameraIndex].tilt += std::fabs(angles.omega) + std::fabs(angles.phi);
            ++cameras_[cameraIndex].images;
            cameraOf_.push_back(cameraIndex);
        }
    }

    // Groups each image of the master camera, which looks straightest down, with those of the other cameras. The mean turn
    // between them is the boresight of a camera.
    void measureBoresights() {
        const auto meanTilt = [](const Camera& camera) { return camera.tilt / camera.images; };
        const std::string& master = std::ranges::min_element(cameras_, {}, meanTilt)->name;
        const auto isMaster = [&](size_t image) { return equalNoCase(images_[image].camera, master); };
        for (size_t i = 0; i < images_.size(); ++i) {
            if (!isMaster(i) || rig.members[i].exposure != 0) continue;
            for (const size_t member : gather(i, 0, std::not_fn(isMaster))) addTurn(member, i);
            rig.exposures.back() = {images_[i].centre, images_[i].rotation};
        }
        for (Camera& camera : cameras_)
            if (camera.measuredCount > 0)
                for (double* angle : {&camera.boresight.omega, &camera.boresight.phi, &camera.boresight.kappa})
                    *angle /= camera.measuredCount;
    }

    // Groups the images that were exposed without the master camera. Their first one and its boresight tell how the rig
    // stood.
    void groupOthers() {
        for (size_t i = 0; i < images_.size(); ++i) {
            if (rig.members[i].exposure != 0) continue;
            const std::vector<size_t> joined = gather(i, i + 1, [](size_t) { return true; });
            const size_t first = *std::ranges::min_element(joined);
            const OrientationAngles& turn = cameras_[cameraOf_[first]].boresight;
            rig.exposures.back() = {images_[first].centre, product(rotationOf(turn.omega, turn.phi, turn.kappa, true),
                                                                   images_[first].rotation, false)};
        }
    }

    void keepBoresightPerImage() {
        rig.boresights.resize(images_.size());
        for (size_t n = 0; n < inOrder_.size(); ++n) {
            const size_t image = inOrder_[n];
            rig.members[image].boresight = static_cast<int32_t>(n + 1);
            rig.boresights[n] = turns_[image].value_or(cameras_[cameraOf_[image]].boresight);
        }
    }

    void keepBoresightPerCamera() {
        for (const Camera& camera : cameras_) rig.boresights.push_back(camera.boresight);
        for (size_t i = 0; i < images_.size(); ++i) rig.members[i].boresight = static_cast<int32_t>(cameraOf_[i] + 1);
    }

    Rig rig;

private:
    struct Camera {
        std::string name;
        double tilt = 0;
        int32_t images = 0;
        OrientationAngles boresight{};
        int32_t measuredCount = 0;
    };

    // Groups an image with those that were exposed at the same time. Returns the group; the image itself comes last.
    std::vector<size_t> gather(size_t image, size_t from, auto&& mayJoin) {
        std::vector<size_t> exposedTogether;
        for (size_t other = from; other < images_.size() && exposedTogether.size() + 1 < cameras_.size(); ++other)
            if (other != image && rig.members[other].exposure == 0 && mayJoin(other) &&
                areTogether(images_[image].centre, images_[other].centre))
                exposedTogether.push_back(other);
        exposedTogether.push_back(image);
        rig.exposures.emplace_back();
        for (const size_t member : exposedTogether) {
            rig.members[member].exposure = static_cast<int32_t>(rig.exposures.size());
            inOrder_.push_back(member);
        }
        return exposedTogether;
    }

    // Adds the turn between an image and the master's image of the same exposure to the boresight of its camera.
    void addTurn(size_t image, size_t masters) {
        const OrientationAngles turn =
            image == masters ? OrientationAngles{}
                             : boresightOf(product(images_[masters].rotation, images_[image].rotation, true));
        turns_[image] = turn;
        Camera& camera = cameras_[cameraOf_[image]];
        camera.boresight.omega += turn.omega;
        camera.boresight.phi += turn.phi;
        camera.boresight.kappa += turn.kappa;
        ++camera.measuredCount;
    }

    const std::span<const RigImage> images_;
    std::vector<Camera> cameras_;
    std::vector<size_t> cameraOf_;
    std::vector<std::optional<OrientationAngles>> turns_;
    std::vector<size_t> inOrder_;  // in the order in which they joined exposures
};

}  // namespace

Rig Rig::of(std::span<const RigImage> images, bool boresightPerImage) {
    if (images.empty()) return {};
    RigMaker maker(images);
    maker.measureBoresights();
    maker.groupOthers();
    if (boresightPerImage) maker.keepBoresightPerImage();
    else maker.keepBoresightPerCamera();
    return std::move(maker.rig);
}

}  // namespace vexa
