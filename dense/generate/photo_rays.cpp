/*
 * Converts between pixels of a photo and rays from its camera. The constructor reads the camera
 * from JSON, inverts the affine map to the film and refuses incomplete numbers. After that, rayAt
 * goes from the pixel to the film, takes out the lens and turns the result into a direction;
 * pixelOf takes the same steps backwards. Image coordinates count upwards and rows downwards,
 * hence the minus signs at each row.
 */
#include "dense/generate/photo_rays.h"

#include "adjustment_engine/documents.h"
#include "platform/com/error.h"

#include <nlohmann/json.hpp>

namespace vexa {
namespace {

double numberIn(const Json& model, const char* member) {
    const auto found = model.find(member);
    if (found == model.end() || !found->is_number())
        fail(E_INVALIDARG, std::string("its camera has no \"") + member + "\".");
    return found->get<double>();
}
// Takes the first `count` numbers and ignores further ones. An entry that isn't a number becomes
// not-a-number instead of failing here; for the position and the film, the sum in the constructor
// catches it.
template<size_t count> std::array<double, count> numbersIn(const Json& model, const char* member) {
    const auto found = model.find(member);
    std::array<double, count> numbers{};
    if (found == model.end() || !found->is_array() || found->size() < count)
        fail(E_INVALIDARG, std::string("its camera has no \"") + member + "\".");
    for (size_t i = 0; i < count; ++i) numbers[i] = found->at(i).is_number() ? found->at(i).get<double>() : NAN;
    return numbers;
}

}  // namespace

PhotoRays::PhotoRays(const Json& model, int32_t columns, int32_t rows) : columns_(columns), rows_(rows) {
    camera_.position = numbersIn<3>(model, names::perspectiveCenter);
    camera_.rotation = rotationOf(numberIn(model, names::omega), numberIn(model, names::phi),
                                  numberIn(model, names::kappa), numberIn(model, names::rotation) > 0);
    camera_.polarity = numberIn(model, names::polarity) > 0 ? 1 : -1;
    camera_.focalLength = numberIn(model, names::focalLength);
    const auto [x, y] = numbersIn<2>(model, names::principalPoint);
    camera_.principalPoint = {x, y};
    // The pose stands at zero, so that rays are directions from the camera; its place in the map
    // stays in `camera_.position`.
    pose_ = {{}, camera_.rotation};

    film_ = numbersIn<6>(model, names::affine);
    const auto& a = film_;
    // The mean length of one step along a row and one down a column. With steps of 0.01 and 0.01,
    // a focal length of 100 is 10,000 pixels.
    pixel_ = (std::hypot(a[1], a[4]) + std::hypot(a[2], a[5])) / 2;
    const double size = a[1] * a[5] - a[2] * a[4];
    // The inverse by Cramer's rule. For a film of {-60, 0.01, 0, 40, 0, 0.01}, it is {6000, 100,
    // 0, -4000, 0, 100}, and the film place (-60, 40) gives pixel (0, 0).
    image_ = {(a[2] * a[3] - a[0] * a[5]) / size, a[5] / size,  -a[2] / size,
              (a[0] * a[4] - a[1] * a[3]) / size, -a[4] / size, a[1] / size};
    // One infinite number or not-a-number spoils the whole sum, so a single test covers them all.
    // Dividing by `size` includes films whose axes are parallel, where it is 0.
    double sum = camera_.focalLength / size;
    for (const double number : camera_.position) sum += number;
    for (const double number : camera_.rotation) sum += number;
    for (const double number : film_) sum += number;
    if (!std::isfinite(sum) || !(camera_.focalLength > 0)) fail(E_INVALIDARG, "its camera isn't described in full.");

    if (model.contains(names::konradyParameters)) {
        Box2 frame;
        for (const double column : {0.0, columns - 1.0})
            for (const double row : {0.0, rows - 1.0})
                frame.add(Coord{a[0] + a[1] * column - a[2] * row - x, a[3] + a[4] * column - a[5] * row - y});
        // The lens goes on beyond the frame, so that places between a pixel outside and one inside can be interpolated.
        camera_.lens.emplace(numbersIn<6>(model, names::konradyParameters), true, frame, pixel_, false);
    }
}

Vector3 PhotoRays::rayAt(Coord pixel) const {
    const auto& a = film_;
    const Coord film{a[0] + a[1] * pixel.x - a[2] * pixel.y, a[3] + a[4] * pixel.x - a[5] * pixel.y};
    return camera_.directionOf(pose_, camera_.withoutLens(film));
}

Coord PhotoRays::pixelOf(const Vector3& ray) const {
    const auto seen = camera_.filmOf(pose_, ray);
    if (!seen) return {NAN, NAN};
    const Coord film = camera_.withLens(*seen);
    const auto& b = image_;
    return {b[0] + b[1] * film.x + b[2] * film.y, -(b[3] + b[4] * film.x + b[5] * film.y)};
}

}  // namespace vexa
