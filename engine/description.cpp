/*
 * Turns a JSON document about a block of images into a BlockDescription. BlockDescription::read
 * walks the top-level members with a streaming reader and hands each element of the three long
 * lists to imageOf, cameraOf or controlPointOf, while smaller members are read whole. The helpers
 * at the top replace missing or mistyped members with a fallback, so absence shows up later as
 * NaN, infinity, -1 or 0 and not as an error. Measurements from the binary file are added last,
 * because they are matched to images by id.
 */
#include "engine/description.h"

#include "adjustment_engine/documents.h"

#include <vexa/json_stream.h>
#include <vexa/persist.h>

#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/variant.h"
#include "platform/core/file.h"
#include "platform/core/json.h"
#include "platform/core/path.h"

#include <nlohmann/json.hpp>

#include <cstring>

namespace vexa {
namespace {

double numberIn(const Json& object, const char* member, double otherwise) {
    const auto found = object.find(member);
    return found != object.end() && found->is_number() ? found->get<double>() : otherwise;
}
// Drops any fraction, so 3.9 becomes 3. The comparison is negated so that NaN fails as well, and
// the check has to precede the cast, which is undefined for values out of range.
int32_t integerIn(const Json& object, const char* member, int32_t otherwise) {
    const double number = numberIn(object, member, otherwise);
    if (!(std::fabs(number) <= INT32_MAX)) fail(E_INVALIDARG, std::string("\"") + member + "\" is too large.");
    return static_cast<int32_t>(number);
}
// Takes the first `count` elements and ignores further ones. A list that is too short leaves
// `numbers` untouched, but a non-number further on leaves the elements before it already
// overwritten.
template<size_t count> bool numbersIn(const Json& object, const char* member, std::array<double, count>& numbers) {
    const Json& list = listIn(object, member);
    if (list.size() < count) return false;
    for (size_t i = 0; i < count; ++i) {
        if (!list[i].is_number()) return false;
        numbers[i] = list[i].get<double>();
    }
    return true;
}
// Returns the first of the members that holds an accuracy.
double deviationIn(const Json& object, std::initializer_list<const char*> members) {
    // Order matters: callers name the most specific member first. Zero and negative values count
    // as absent, so the search goes on to the next name.
    for (const char* member : members)
        if (const double found = numberIn(object, member, -1); found > 0) return found;
    return INFINITY;
}

BlockDescription::Image imageOf(const Json& json) {
    BlockDescription::Image image;
    image.id = integerIn(json, names::imageId, -1);
    image.name = textIn(json, names::name);
    image.columns = integerIn(json, names::columns, 0);
    image.rows = integerIn(json, names::rows, 0);
    const Json& model = objectIn(json, names::model);
    // For any other type of model the camera fields keep their defaults: NaN for centre and
    // angles, infinity for deviations.
    if (model.is_object() && textIn(model, names::type) == names::frame) {
        image.camera = textIn(model, names::cameraId);
        numbersIn(model, names::perspectiveCenter, image.centre);
        numbersIn(model, names::affine, image.film);
        image.angles = {numberIn(model, names::omega, NAN), numberIn(model, names::phi, NAN),
                        numberIn(model, names::kappa, NAN)};
        image.clockwise = numberIn(model, names::rotation, 1) > 0;
        // The angles and the place that the camera recorded take precedence over those of an earlier adjustment, which
        // may have been wrong.
        if (const Json& first = objectIn(json, names::initialModel);
            first.is_object() && image.clockwise && numbersIn(first, names::perspectiveCenter, image.centre))
            image.angles = {numberIn(first, names::omega, NAN), numberIn(first, names::phi, NAN),
                            numberIn(first, names::kappa, NAN)};
        image.polarity = integerIn(model, names::polarity, -1) > 0 ? 1 : -1;
        image.rollingShutter = numberIn(model, names::rollingShutter, 0) == 1;
        // With only a common accuracy of 5 for all three axes, this gives {5, 5, 5}. One for x and
        // y alone leaves the height at infinity.
        image.centreDeviations = {deviationIn(model, {names::accuracyX, names::accuracyXY, names::accuracyXYZ}),
                                  deviationIn(model, {names::accuracyY, names::accuracyXY, names::accuracyXYZ}),
                                  deviationIn(model, {names::accuracyZ, names::accuracyXYZ})};
        image.angleDeviations = {deviationIn(model, {names::accuracyOmega, names::accuracyOmegaPhi}),
                                 deviationIn(model, {names::accuracyPhi, names::accuracyOmegaPhi}),
                                 deviationIn(model, {names::accuracyKappa})};
    }
    // Goes through a local array so that `rational` is either empty or holds exactly 90 numbers,
    // never a part of them.
    if (std::array<double, 90> numbers;
        textIn(model, names::type) == names::rational && numbersIn(model, names::parameters, numbers))
        image.rational.assign(numbers.begin(), numbers.end());
    constexpr double unknown = -9999;
    // Only a level above the marker is taken; otherwise the field stays NaN.
    if (const double level = numberIn(json, names::meanZ, unknown); level > unknown) image.level = level;
    for (const Json& point : listIn(json, names::tiePoints))
        if (point.is_object())
            image.points.push_back({integerIn(point, names::pointId, -1),
                                    {numberIn(point, names::x, NAN), numberIn(point, names::y, NAN)},
                                    numberIn(point, names::groundZ, NAN)});
    return image;
}

// Reads the file of measurements: a tag and the number of points, then for each point its id and the images that see
// it, with the pixels.
void readPoints(const std::string& path, std::vector<BlockDescription::Image>& images) {
    // Holds pointers into `images`, so that vector must not grow while the map is in use.
    // Appending to an image's own points is fine. If two images share an id, the first one gets
    // the points.
    std::map<int32_t, BlockDescription::Image*> byID;
    for (BlockDescription::Image& image : images) byID.emplace(image.id, &image);
    const std::string bytes = readFile(path);
    size_t at = 0;
    // The argument only selects the type to read. `at` never passes the end, so the subtraction
    // can't wrap around. Numbers are copied out because they may lie unaligned, and are taken in
    // the machine's own byte order.
    const auto next = [&]<class Number>(Number) {
        Number value;
        if (bytes.size() - at < sizeof value) fail(E_FAIL, path + " ends too early.");
        std::memcpy(&value, bytes.data() + at, sizeof value);
        at += sizeof value;
        return value;
    };
    const auto count = [&] {
        const auto told = next(int32_t());
        if (told < 0) fail(E_FAIL, path + " is damaged.");
        return told;
    };
    if (next(int32_t()) != names::measurementsTag) fail(E_FAIL, path + " holds no measurements.");
    for (int32_t left = count(); left > 0; --left) {
        const auto point = next(int32_t());
        for (int32_t rays = count(); rays > 0; --rays) {
            const auto image = byID.find(next(int32_t()));
            // Each ray takes 4 + 8 + 8 + 4 = 24 bytes, all of which must be read even when the
            // image is unknown, or the next ray would start at the wrong place. Separate
            // declarations fix that x is read before y.
            const double x = next(double()), y = next(double());
            next(int32_t());  // the point's type, which the document holds for control points
            if (image != byID.end()) image->second->points.push_back({point, {x, y}});
        }
    }
}

BlockDescription::Camera cameraOf(const Json& json) {
    BlockDescription::Camera camera;
    camera.focalLength = numberIn(json, names::focalLength, 0);
    // Without a recorded first length the present one stands in, so that the two don't seem to
    // differ.
    camera.firstFocalLength = numberIn(json, names::firstFocalLength, camera.focalLength);
    camera.measuredFocalLength = numberIn(json, names::measuredFocalLength, 0);
    std::array<double, 2> middle{};
    numbersIn(json, names::principalPoint, middle);
    camera.principalPoint = {middle[0], middle[1]};
    numbersIn(json, names::konradyParameters, camera.lens);
    return camera;
}

BlockDescription::ControlPoint controlPointOf(const Json& json) {
    constexpr double unused = -2;
    // An accuracy of 0.02 stays as it is, -2 becomes infinity (the coordinate says nothing), and
    // 0, -1 or a missing member become NaN (unknown).
    const auto deviation = [&](const char* name) {
        const double told = numberIn(json, name, NAN);
        return told > 0 ? told : told == unused ? INFINITY : NAN;
    };
    BlockDescription::ControlPoint point{
        integerIn(json, names::pointId, -1),
        integerIn(json, names::type, 2),
        {numberIn(json, names::x, NAN), numberIn(json, names::y, NAN), numberIn(json, names::z, 0)},
        deviation(names::alongGround),
        deviation(names::inHeight),
        textIn(json, names::name)};
    // An accuracy of -1 in plan beside a known one in height marks a point whose height was read off an elevation
    // raster. Its place on the map is arbitrary, and gets no weight.
    if (numberIn(json, names::alongGround, 0) == -1 && std::isfinite(point.height))
        point.horizontalDeviation = INFINITY;
    return point;
}

}  // namespace

BlockDescription BlockDescription::read(const std::string& path) {
    BlockDescription description;
    const auto file = create<IFileStream>(classes::FileStream);
    check(file->Open(Bstr(path), IFileStream::Reading));
    const auto reader = create<IJSONReader>(classes::JSONReader);
    check(reader->SetStream(file.get()));
    VARIANT_BOOL is = 0;
    check(reader->get_IsObjectStart(&is));
    if (!is) fail(E_INVALIDARG, path + " describes no block.");
    check(reader->Advance());
    // Reads the value at the reader's position in one piece. The loop in `each` has no step of its
    // own between elements and relies on this call to move on.
    const auto value = [&] {
        Variant whole;
        check(reader->ReadValue(whole.out()));
        return whole;
    };
    // Expects the reader at the start of a member's value. Elements that aren't objects are
    // dropped. The last Advance steps over the end of the list, so that NextMember finds the
    // following name.
    const auto each = [&](auto take) {
        check(reader->get_IsArrayStart(&is));
        if (!is) fail(E_INVALIDARG, path + " holds something else in place of a list.");
        check(reader->Advance());
        while (check(reader->get_IsArrayEnd(&is)), !is)
            if (const auto object = value().object<IJSONObject>()) take(jsonOf(object.get()));
        check(reader->Advance());
    };
    // Members may come in any order, so nothing in this loop may depend on one that was read
    // before.
    for (Bstr name; check(reader->NextMember(name.out())) == S_OK;) {
        const std::string member = name.str();
        if (member == names::images) {
            each([&](const Json& json) { description.images.push_back(imageOf(json)); });
        } else if (member == names::cameras) {
            // A later camera with the same id replaces the earlier one.
            each([&](const Json& json) { description.cameras[textIn(json, names::cameraId)] = cameraOf(json); });
        } else if (member == names::controlPoints) {
            each([&](const Json& json) { description.controlPoints.push_back(controlPointOf(json)); });
        } else {
            // Read even when the member is of no interest, since the reader has to get past it.
            const Variant whole = value();
            if (member == names::adjustmentType) description.type = whole.text();
            const auto object = whole.object<IJSONObject>();
            if (!object) continue;
            const Json& json = jsonOf(object.get());
            if (member == names::srs) {
                description.unit = textIn(json, names::unit);
                description.map = json;
            }
            // Only text counts as an option: "1" is kept, a bare number 1 is skipped.
            if (member == names::options)
                for (const auto& [option, text] : json.items())
                    if (text.is_string()) description.options[option] = text.get<std::string>();
        }
    }
    // Has to wait until the loop is done: the options may follow the images in the document, and
    // readPoints needs the complete list. For "flight.bai" it reads "flight.bpf" and adds to the
    // points that the document itself gave.
    if (description.hasOption(names::bpf, "true")) readPoints(withExtension(path, ".bpf"), description.images);
    return description;
}

}  // namespace vexa
