// Which camera took an image: cameras are found by the make and model that images tell, and where several have much the same
// name, by focal length and size.
//
// Makers and programs write the names of one camera in several ways. Names count without regard to letter case, without a
// make that the model repeats, and without a comment in brackets behind them.
#pragma once

#include <vexa/containers.h>
#include <vexa/ref.h>

#include "platform/com/text.h"

#include <map>
#include <optional>
#include <string>
#include <vector>

namespace vexa {

// What an image tells of its camera, and what is known of a camera; 0 where nothing is.
struct CameraFacts {
    std::string make, model;
    double focalLength = 0;  // in millimetres
    int32_t columns = 0, rows = 0;

    bool hasFocalLength() const { return focalLength > 1e-6; }
    bool hasSize() const { return columns > 0 && rows > 0; }
    int64_t area() const { return int64_t{columns} * rows; }
};

// The order that people expect of names, without regard to letter case.
struct CameraNameLess {
    bool operator()(std::string_view a, std::string_view b) const {
        return naturalOrder(lowerCase(a), lowerCase(b)) < 0;
    }
};
std::string cameraName(const std::string& make, const std::string& model);  // empty without both
std::string withoutComment(const std::string& name);
// How many words they share behind the first one, which has to be the same; one may differ. 0: they are different names.
int32_t likeness(const std::string& a, const std::string& b);

class CameraDatabase {
public:
    struct Camera : CameraFacts {
        std::vector<int64_t> otherAreas;  // of images that it can take as well, in pixels
        Ref<IPropertySet> record;         // all that the database says
    };
    struct Rig {
        std::string name;
        Ref<IPropertySet> record;
    };

    CameraDatabase() = default;
    explicit CameraDatabase(std::string_view text);  // JSON with the lists "cameras" and "rigs"

    const std::vector<Camera>& cameras() const { return cameras_; }
    const std::vector<Rig>& rigs() const { return rigs_; }
    // The first camera of each name.
    const std::map<std::string, size_t, CameraNameLess>& names() const { return names_; }

    std::vector<size_t> named(const std::string& name) const;  // several when only their comments differ
    std::vector<size_t> like(const std::string& name) const;   // the best first

    // By its name alone; none when several have it.
    std::optional<size_t> find(const CameraFacts& image) const;
    // One of this name that fits the image; raises the code that tells what is wrong with the others.
    size_t fitting(const CameraFacts& image) const;
    // The one that is most like it, which must agree in focal length or size unless the name settles it.
    std::optional<size_t> closest(const CameraFacts& image) const;

private:
    std::vector<Camera> cameras_;
    std::vector<Rig> rigs_;
    std::map<std::string, size_t, CameraNameLess> names_;
};

}  // namespace vexa
