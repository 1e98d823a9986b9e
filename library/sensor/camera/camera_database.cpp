/*
 * Loads cameras and rigs from JSON and finds a camera by its name, with focal length and image
 * size to decide between candidates. The constructor fills cameras_ in the order of the file and
 * enters each joined name in names_, which maps it to a position in cameras_. The lookups build a
 * name with cameraName, collect positions through indicesOf or like, and then compare the numbers.
 * A number of 0 means unknown and rules no camera out.
 */
#include "sensor/camera/camera_database.h"

#include <vexa/camera.h>

#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/core/json.h"
#include "platform/core/path.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

Ref<IPropertySet> recordOf(const Json& object);
// Works together with recordOf: objects become property sets and arrays become variant arrays, to
// whatever depth they are nested. JSON null gives an empty Variant.
Variant valueOf(const Json& json) {
    if (json.is_object()) return Variant(recordOf(json));
    if (json.is_array()) {
        const auto list = create<IVariantArray>(classes::VariantArray);
        for (const Json& item : json) check(list->Add(valueOf(item)));
        return Variant(list);
    }
    if (json.is_boolean()) return Variant(json.get<bool>());
    if (json.is_string()) return Variant(json.get<std::string>());
    // The comparison finds integers that don't survive the conversion to 32 bits. 300 stays an
    // integer, while 3000000000 would wrap to a negative number and so is passed on as a double.
    if (json.is_number_integer() && json == json.get<int32_t>()) return Variant(json.get<int32_t>());
    return json.is_number() ? Variant(json.get<double>()) : Variant();
}
Ref<IPropertySet> recordOf(const Json& object) {
    const Ref<IPropertySet> record = newPropertySet();
    for (const auto& [name, value] : object.items()) setProperty(record.get(), name, valueOf(value));
    return record;
}

// Numbers are accepted as text, since a model may be written as 300 without quotes. The name is
// checked first because reading an absent member of a constant JSON object isn't allowed.
std::string textOf(const Json& object, const char* name) {
    const Variant value = object.contains(name) ? valueOf(object[name]) : Variant();
    return value.type() == VT_BSTR || value.isNumber() ? value.text() : std::string();
}
double numberOf(const Json& object, const char* name) {
    const auto found = object.find(name);
    return found != object.end() && found->is_number() ? found->get<double>() : 0;
}
// The range is checked before the cast, which is undefined for numbers that don't fit. Fractions
// are cut off, and anything below 1 counts as unknown.
int32_t pixelsOf(const Json& object, const char* name) {
    const double number = numberOf(object, name);
    return number >= 1 && number <= INT32_MAX ? static_cast<int32_t>(number) : 0;
}

CameraDatabase::Camera cameraOf(const Json& object) {
    CameraDatabase::Camera camera;
    camera.make = textOf(object, "make");
    camera.model = textOf(object, "model");
    // cameraName is empty as soon as one of the two has no words, so a record needs both a make
    // and a model.
    if (cameraName(camera.make, camera.model).empty())
        fail(E_INVALIDARG, "The make or the model of the camera is missing.");
    camera.focalLength = numberOf(object, "focallength");
    camera.columns = pixelsOf(object, "columns");
    camera.rows = pixelsOf(object, "rows");
    // Just the product of the sides is kept: 6000 by 4000 becomes 24000000, which also stands for
    // the upright image. Entries that lack a side are skipped.
    for (const Json& size : listIn(object, "otherSupportedImageSizes"))
        if (const CameraFacts other{.columns = pixelsOf(size, "columns"), .rows = pixelsOf(size, "rows")};
            other.hasSize())
            camera.otherAreas.push_back(other.area());
    camera.record = recordOf(object);
    return camera;
}

std::vector<std::string> wordsOf(const std::string& name) { return splitList(name, " -/"); }
std::string withoutBlanks(std::string text) { return std::erase(text, ' '), text; }

}  // namespace

std::string cameraName(const std::string& make, const std::string& model) {
    const std::vector<std::string> makeWords = wordsOf(make), modelWords = wordsOf(model);
    if (makeWords.empty() || modelWords.empty()) return {};
    // A model of one word isn't taken for a repeated make, because nothing would be left to tell
    // the camera by: make and model "Kappa" give "Kappa Kappa".
    const bool repeated = modelWords.size() > 1 && equalNoCase(makeWords.front(), modelWords.front());
    return repeated ? model : make + " " + model;
}

std::string withoutComment(const std::string& name) {
    const size_t start = name.ends_with(')') ? name.rfind('(') : std::string::npos;
    if (start == std::string::npos) return name;
    // For "Vox G7 (2019)" the bracket is at 7, the last character before the blanks at 5, and the
    // result has 6 characters. A name that consists of nothing but a comment is returned whole.
    const size_t last = name.find_last_not_of(' ', start ? start - 1 : 0);
    return start == 0 || last == std::string::npos ? name : name.substr(0, last + 1);
}

int32_t likeness(const std::string& a, const std::string& b) {
    const std::vector<std::string> firstWords = wordsOf(a), secondWords = wordsOf(b);
    if (firstWords.empty() || secondWords.empty() || !equalNoCase(firstWords.front(), secondWords.front())) return 0;
    // Catches names that differ in blanks alone, such as "Z 5D" and "Z5D", which word by word
    // would share too little. It outranks any count of words.
    if (equalNoCase(withoutBlanks(a), withoutBlanks(b))) return INT32_MAX;
    const auto shared = std::count_if(firstWords.begin() + 1, firstWords.end(), [&](const std::string& word) {
        return std::any_of(secondWords.begin() + 1, secondWords.end(),
                           [&](const std::string& other) { return equalNoCase(word, other); });
    });
    // Counts the words after the first in the longer name. "Kappa Z 5D" and "Kappa Z 6D" have 2
    // and share 1, which is allowed and scores 1. Against "Kappa Vox G7 X" it is 3 and 0, so the
    // score is 0. "Kappa Z" and "Kappa Y" score 0 as well, since they share nothing but the make.
    const auto most = static_cast<ptrdiff_t>(std::max(firstWords.size(), secondWords.size())) - 1;
    return most - shared > 1 ? 0 : static_cast<int32_t>(shared);
}

CameraDatabase::CameraDatabase(std::string_view text) {
    Json document;
    try {
        document = parseJson(text);
    } catch (const std::exception&) {
        fail(E_FAIL, "Failed to parse the cameara database file.");
    }
    // Both lists are looked up before an entry is read, so a document without "rigs" is refused at
    // once. An empty list is accepted.
    const auto listOf = [&](const char* name) -> const Json& {
        const auto found = document.is_object() ? document.find(name) : document.end();
        if (found == document.end() || !found->is_array()) fail(E_FAIL, "Failed to validate the camera database.");
        return *found;
    };
    // One bad entry fails the whole load. The message names its position counted from 1 and
    // replaces the message of the inner failure.
    const auto readAll = [](const Json& list, const std::string& entryKind, auto&& read) {
        for (size_t i = 0; i < list.size(); ++i) {
            try {
                if (!list[i].is_object()) fail(E_INVALIDARG);
                read(list[i]);
            } catch (const std::exception&) {
                fail(E_FAIL, "Failed to add a " + entryKind + " (#" + std::to_string(i + 1) + ").");
            }
        }
    };
    const Json &cameras = listOf("cameras"), &rigs = listOf("rigs");
    readAll(cameras, "camera", [&](const Json& one) {
        cameras_.push_back(cameraOf(one));
        // emplace keeps the entry that is already there. A later camera of the same name stays in
        // cameras_ but can't be reached by name.
        names_.emplace(cameraName(cameras_.back().make, cameras_.back().model), cameras_.size() - 1);
    });
    readAll(rigs, "rig", [&](const Json& one) {
        rigs_.push_back({textOf(one, "name"), recordOf(one)});
        if (rigs_.back().name.empty()) fail(E_INVALIDARG);
    });
}

std::vector<size_t> CameraDatabase::indicesOf(const std::string& name) const {
    // An exact name wins outright, even if other names match it once their comments are dropped.
    // `name` itself keeps its comment, so one with an unknown year in brackets finds nothing.
    if (const auto exact = names_.find(name); exact != names_.end()) return {exact->second};
    std::vector<size_t> found;
    for (const auto& [known, index] : names_)
        if (equalNoCase(withoutComment(known), name)) found.push_back(index);
    return found;
}

std::vector<size_t> CameraDatabase::like(const std::string& name) const {
    std::vector<std::pair<int32_t, size_t>> scored;
    for (const auto& [known, index] : names_)
        if (const int32_t score = likeness(name, withoutComment(known)); score > 0) scored.push_back({score, index});
    // The sort is stable: cameras with equal scores stay in the natural order of their names.
    std::ranges::stable_sort(scored, std::greater(), &std::pair<int32_t, size_t>::first);
    std::vector<size_t> found;
    for (const auto& [score, index] : scored) found.push_back(index);
    return found;
}

std::optional<size_t> CameraDatabase::find(const CameraFacts& image) const {
    const std::string name = cameraName(image.make, image.model);
    if (name.empty()) fail(E_INVALIDARG, "The make or the model of the camera is missing.");
    const std::vector<size_t> found = indicesOf(name);
    // No match and several matches look the same to the caller. closest relies on this to go on
    // searching in both cases.
    return found.size() == 1 ? std::optional(found.front()) : std::nullopt;
}

size_t CameraDatabase::fitting(const CameraFacts& image) const {
    const std::string name = cameraName(image.make, image.model);
    if (name.empty()) fail(E_INVALIDARG, "The image doesn't tell its camera's make and model.");
    std::optional<size_t> bestIndex;
    // Reports that the name is unknown unless a camera of this name fails a test below. With
    // several misfits the last one decides the code.
    HRESULT wrong = E_NO_SUCH_CAMERA;
    for (const size_t index : indicesOf(name)) {
        const Camera& camera = cameras_[index];
        // Camera files round focal lengths, so a tiny difference is let through. The size test
        // compares areas, which makes 6000 by 4000 fit a camera listed as 4000 by 6000. If several
        // cameras fit, the last in name order is returned.
        if (image.hasFocalLength() && camera.hasFocalLength() &&
            std::fabs(image.focalLength - camera.focalLength) > 1e-6)
            wrong = E_OTHER_FOCAL_LENGTH;
        else if (image.hasSize() && camera.hasSize() && image.area() != camera.area() &&
                 std::ranges::find(camera.otherAreas, image.area()) == camera.otherAreas.end())
            wrong = E_OTHER_IMAGE_SIZE;
        else bestIndex = index;
    }
    if (!bestIndex) fail(wrong);
    return *bestIndex;
}

std::optional<size_t> CameraDatabase::closest(const CameraFacts& image) const {
    const std::string name = cameraName(image.make, image.model);
    if (name.empty()) return std::nullopt;
    // A name that belongs to one camera settles the matter, even if focal length or size disagree.
    if (const auto only = find(image)) return only;
    std::optional<size_t> bestIndex;
    int bestRank = 0;
    for (const size_t index : like(name)) {
        const Camera& camera = cameras_[index];
        // An equal focal length or area adds 2 and a near one adds 1, so the rank goes up to 4. It
        // stays 0 when there was nothing to compare, and such a camera isn't chosen.
        int rank = 0;
        if (image.hasFocalLength() && camera.hasFocalLength()) {
            const double apart = std::fabs(image.focalLength - camera.focalLength);
            // Written as a negation so that a difference that isn't a number is rejected too.
            if (!(apart < 1)) continue;
            rank = apart < 1e-6 ? 2 : 1;
        }
        if (image.hasSize() && camera.hasSize()) {
            // The sides are sorted to ignore the image's orientation. One equal side is enough, as
            // when the image was cropped in one direction.
            const auto [shorter, longer] = std::minmax(image.columns, image.rows);
            const auto [itsShorter, itsLonger] = std::minmax(camera.columns, camera.rows);
            if (shorter != itsShorter && longer != itsLonger) continue;
            rank += image.area() == camera.area() ? 2 : 1;
        }
        // A better rank beats a more similar name. Between equal ranks the earlier camera stays,
        // which is the more similar one.
        if (rank > bestRank) {
            bestIndex = index;
            bestRank = rank;
        }
    }
    return bestIndex;
}

}  // namespace vexa
