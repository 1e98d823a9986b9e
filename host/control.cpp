// The command `vexa control`: finds points that were measured in one image of a mosaic dataset in all other images.
#include <vexa/image_points.h>

#include "host/bar.h"
#include "host/registration_tables.h"
#include "host/rows.h"

#include <cstdio>
#include <filesystem>

namespace host {

using namespace vexa;

namespace {

struct Given {
    int32_t id = 0;
    bool isPlaced = false;
    std::vector<int32_t> images;  // the images in which it was measured
};

std::vector<Given> givenIn(IGCPSets* points) {
    int32_t count = 0;
    check(points->get_Count(&count), "reading the points");
    std::vector<Given> result(static_cast<size_t>(count));
    for (int32_t i = 0; i < count; ++i) {
        Given& entry = result[static_cast<size_t>(i)];
        Ref<IGCPSet> point;
        Ref<IPoint> ground;
        Ref<IArray> photos;
        int32_t photoCount = 0;
        check(points->get_Element(i, point.out()), "reading the points");
        check(point->get_PointID(&entry.id), "reading the points");
        check(point->get_GCP(ground.out()), "reading the points");
        entry.isPlaced = !!ground;
        check(point->get_ImagePoints(photos.out()), "reading the points");
        if (photos) check(photos->get_Count(&photoCount), "reading the points");
        for (int32_t k = 0; k < photoCount; ++k) {
            Ref<IUnknown> photo;
            check(photos->get_Element(k, photo.out()), "reading the points");
            check(photo.query<ITiePoint>()->get_ImageID(&entry.images.emplace_back()), "reading the points");
        }
    }
    return result;
}

bool has(ITable* catalog, int32_t image) {
    Bstr id;
    check(catalog->get_OIDFieldName(id.out()), "reading the catalog");
    return countOf(catalog, id.str() + " = " + std::to_string(image)) > 0;
}

}  // namespace

void findControlPoints(const Arguments& arguments) {
    checkCount(arguments, 2, 2, "a mosaic dataset and the points are needed");
    // The library would take the name of a missing file for the points themselves, so this is checked here.
    if (!std::filesystem::exists(arguments.words[1]))
        throw std::runtime_error("there is no file " + arguments.words[1]);
    const RegistrationTables tables(arguments.words[0]);
    const auto points = create<IGCPSets>(classes::GCPSets);
    check(points->FromJSON(Bstr(arguments.words[1])), "reading " + arguments.words[1]);
    const std::string ignored = takeStory();
    if (!ignored.empty()) std::fprintf(stderr, "%s: %s\n", arguments.words[1].c_str(), ignored.c_str());
    const std::vector<Given> givenPoints = givenIn(points.get());
    for (const Given& point : givenPoints) {
        if (!point.isPlaced) throw std::runtime_error("point " + std::to_string(point.id) + " lacks its x and y");
        for (const int32_t image : point.images)
            if (!has(tables.catalog().get(), image))
                throw std::runtime_error("point " + std::to_string(point.id) + " was measured in image " +
                                         std::to_string(image) + ", which " + arguments.words[0] + " doesn't have");
    }
    const Ref<ITable> table = tables.open(RegistrationTables::tiePoints);
    const auto registration = create<IImageOperation>(classes::ImageRegistration);
    check(registration->put_ThreadCount(processorCount()), "choosing threads");
    {
        const Bar bar;
        check(registration->LocateAllTiePoints(tables.catalog().get(), nullptr, points.get(), table.get()),
              "finding the points");
    }
    const auto known = create<IGCPSets>(classes::GCPSets);
    check(known->LoadFromTable(table.get(), nullptr), "reading the points");
    // The table numbers its points differently, but the new ones come last and in the same order.
    const std::vector<Given> stored = givenIn(known.get());
    if (stored.size() < givenPoints.size()) throw std::runtime_error("not all points were kept");
    const Given* storedPoints = stored.data() + (stored.size() - givenPoints.size());
    if (arguments.json) std::printf("[");
    for (size_t i = 0; i < givenPoints.size(); ++i) {
        const int32_t id = givenPoints[i].id;
        const size_t imageCount = storedPoints[i].images.size();
        if (arguments.json)
            std::printf("%s{\"pointID\": %d, \"images\": %zu, \"storedAs\": %d}", i ? ", " : "", id, imageCount,
                        storedPoints[i].id);
        else if (givenPoints[i].images.empty())
            std::printf("point %d: in no image; it has to be measured in one (imagePoints)\n", id);
        else
            std::printf("point %d: in %zu image%s (in reports it is point %d)\n", id, imageCount,
                        imageCount == 1 ? "" : "s", storedPoints[i].id);
    }
    if (arguments.json) std::printf("]\n");
}

}  // namespace host
