// Reads laser points from LAS files of the versions 1.0 to 1.4. Compressed files raise E_NOTIMPL.
//
//     const LasFile file(path);
//     file.readPoints([&](const LasPoint& point) { if (point.kind == LasPoint::ground) use(point.place); });
#pragma once

#include <vexa/geometry.h>

#include "platform/geometry/spatial_reference.h"

#include <array>
#include <functional>
#include <string>

namespace vexa {

struct LasPoint {
    enum : int32_t { ground = 2, lowNoise = 7, keyPoint = 8, highNoise = 18, lastCommon = 31 };  // later: makers' own
    WKSPointZ place;
    int32_t kind;
    int32_t echo = 1, echoCount = 1;  // which of its pulse's echoes it is, from 1; files may tell 0
    std::array<uint16_t, 3> color{};  // red, green and blue; black in files without colours
};

class LasFile {
public:
    static constexpr const char* unpackFirst =
        "Points are read from plain LAS files: `pdal translate PACKED.laz PLAIN.las` makes one.";

    // Raises E_FAIL for a file that isn't LAS, or ends too early.
    explicit LasFile(const std::string& path);

    const std::string& path() const { return path_; }
    const Box2& extent() const { return extent_; }
    uint64_t count() const { return count_; }
    const SpatialReference& reference() const { return reference_; }  // unknown when the file doesn't tell
    bool isOfPhotos() const { return isOfPhotos_; }                   // made by our own programs, and by no laser
    void readPoints(const std::function<void(const LasPoint& point)>& take) const;  // all points that weren't withdrawn
    // How many points are the first and the second echo of a pulse with several echoes.
    struct EchoCounts {
        double first = 0, second = 0;
    };
    EchoCounts estimateEchoes() const;

private:
    void readPoints(const std::function<void(const LasPoint& point)>& take, uint64_t first, uint64_t end) const;

    const std::string path_;
    uint64_t start_ = 0, count_ = 0;
    size_t length_ = 0;  // of a point
    int32_t format_ = 0;
    bool isOfPhotos_ = false;
    std::array<double, 3> scale_{}, offset_{};
    double rise_ = 1;  // the unit of the file's heights, in that of the reference
    Box2 extent_;
    SpatialReference reference_;
};

}  // namespace vexa
