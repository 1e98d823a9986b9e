// The database of known cameras. An image's camera is looked up by the make and model in its metadata. Where several
// cameras have similar names, focal length and image size decide.
//
// Makers and programs write the name of one camera in several ways. Comparisons therefore ignore letter case, a make
// that is repeated in the model, and a comment in brackets at the end.
#pragma once

#include <vexa/containers.h>
#include <vexa/ref.h>

#include "platform/com/text.h"

#include <map>
#include <optional>
#include <string>
#include <vector>

namespace vexa {

// A camera as an image's metadata or the database describes it. Numbers that aren't known are 0.
struct CameraFacts {
    std::string make, model;
    double focalLength = 0;  // in millimetres
    int32_t columns = 0, rows = 0;

    bool hasFocalLength() const { return focalLength > 1e-6; }
    bool hasSize() const { return columns > 0 && rows > 0; }
    int64_t area() const { return int64_t{columns} * rows; }
};

// Natural order of names ("A9" before "A10"), without regard to letter case.
struct CameraNameLess {
    bool operator()(std::string_view a, std::string_view b) const {
        return naturalOrder(lowerCase(a), lowerCase(b)) < 0;
    }
};
std::string cameraName(const std::string& make, const std::string& model);  // "make model"; empty when both are empty
std::string withoutComment(const std::string& name);
// How many words two names share after the first one. The first word must be the same, and one other word may differ. 0
// means that the names belong to different cameras.
int32_t likeness(const std::string& a, const std::string& b);

class CameraDatabase {
public:
    struct Camera : CameraFacts {
        std::vector<int64_t> otherAreas;  // sizes in pixels of the other images that the camera can take
        Ref<IPropertySet> record;         // the whole record of the database
    };
    struct Rig {
        std::string name;
        Ref<IPropertySet> record;
    };

    CameraDatabase() = default;
    explicit CameraDatabase(std::string_view text);  // JSON with the lists "cameras" and "rigs"

    const std::vector<Camera>& cameras() const { return cameras_; }
    const std::vector<Rig>& rigs() const { return rigs_; }
    // Cameras by name. If several have the same name, this is the first of them.
    const std::map<std::string, size_t, CameraNameLess>& names() const { return names_; }

    std::vector<size_t> indicesOf(const std::string& name) const;  // several when their names differ in comments only
    std::vector<size_t> like(const std::string& name) const;       // sorted, the most similar first

    // Finds the camera by name alone; empty when several cameras have the name.
    std::optional<size_t> find(const CameraFacts& image) const;
    // The camera of this name whose focal length and size fit the image. If there is none, a Failure tells by its code
    // what doesn't fit.
    size_t fitting(const CameraFacts& image) const;
    // The camera with the most similar name. It must agree in focal length or size unless the name alone settles it.
    std::optional<size_t> closest(const CameraFacts& image) const;

private:
    std::vector<Camera> cameras_;
    std::vector<Rig> rigs_;
    std::map<std::string, size_t, CameraNameLess> names_;
};

}  // namespace vexa
