// Point clouds in the folder of a test, and tasks on them.
#pragma once

#include "dense/las_writer.h"
#include "dense/task.h"
#include "platform/core/file.h"
#include "platform/raster_store/test_folder.h"

#include <functional>

namespace vexa {

class CloudTest : public TestFolder {
protected:
    static constexpr double east = 500000, north = 5500000, cell = 0.5;

    static Box2 placed(const Box2& box) {
        return {east + box.xMin, north + box.yMin, east + box.xMax, north + box.yMax};
    }
    // Writes a cloud with a point in the middle of each cell. Where `height` gives none, there is a gap.
    std::string writeCloud(const std::string& name, const Box2& box,
                           const std::function<double(double x, double y)>& height,
                           std::array<uint16_t, 3> color = {}) const {
        LasWriter cloud(path(name), SpatialReference::fromCode(32633), placed(box), cell);
        for (double y = box.yMin + cell / 2; y < box.yMax; y += cell)
            for (double x = box.xMin + cell / 2; x < box.xMax; x += cell)
                if (const double z = height(x, y); !std::isnan(z))
                    cloud.add({.place = {east + x, north + y, z}, .kind = 1, .color = color});
        cloud.finish();
        return path(name);
    }
    // Runs a program's work on some clouds, and returns the points of the new one, with places in the test's own count.
    std::vector<LasPoint> run(void (*work)(const Task& task), const std::vector<std::string>& clouds, const Box2& box,
                              Json options = Json::object()) const {
        const Box2 extent = placed(box);
        options["path"] = path("made.las");
        options["demGSD"] = cell;
        options["minx"] = extent.xMin;
        options["miny"] = extent.yMin;
        options["maxx"] = extent.xMax;
        options["maxy"] = extent.yMax;
        options["lasFiles"] = clouds;
        replaceFile(path("task.json"), options.dump());
        work(Task(path("task.json")));
        std::vector<LasPoint> points;
        LasFile(path("made.las")).readPoints([&](LasPoint point) {
            point.place.x -= east;
            point.place.y -= north;
            points.push_back(point);
        });
        return points;
    }
};

}  // namespace vexa
