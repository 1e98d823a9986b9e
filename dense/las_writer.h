// Writes a point cloud with colours and classes as a LAS file of version 1.4. The points go to the disk as they come, so
// that a cloud may be larger than the memory. The file appears when it is complete:
//
//     LasWriter cloud(path, reference, area, cell);
//     for (...) cloud.add(point);
//     cloud.finish();
#pragma once

#include "platform/core/draft.h"
#include "platform/geometry/shape.h"
#include "platform/geometry/spatial_reference.h"
#include "registration/surfaces/las_file.h"

#include <cstdio>
#include <memory>
#include <string>

namespace vexa {

class LasWriter {
public:
    // The points lie in or near `area`, about a `cell` apart, and are stored some hundred times more exactly.
    LasWriter(const std::string& path, const SpatialReference& reference, const Box2& area, double cell);

    void add(const LasPoint& point);
    void finish();  // without it, there is no file
    uint64_t count() const { return count_; }

private:
    struct Close {
        void operator()(std::FILE* file) const { std::fclose(file); }
    };
    std::string header() const;
    void write(const void* bytes, size_t length);

    const std::string path_;
    const Draft draft_;
    std::unique_ptr<std::FILE, Close> file_;
    std::string record_;  // tells the reference
    double scale_;
    Coord offset_;
    WKSPointZ least_{}, most_{};  // in steps of the scale
    uint64_t count_ = 0;
};

}  // namespace vexa
