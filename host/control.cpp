// Finds points that were measured in one image of a mosaic dataset in all others.
#include <vexa/image_points.h>

#include "host/bar.h"
#include "host/registration_tables.h"

#include <cstdio>
#include <filesystem>
#include <thread>

namespace host {

using namespace vexa;
void findControlPoints(const Arguments& arguments) {
    if (arguments.words.size() != 2) throw Usage("a mosaic dataset and the points are needed");
    // What names no file would be read as the points themselves.
    if (!std::filesystem::exists(arguments.words[1]))
        throw std::runtime_error("there is no file " + arguments.words[1]);
    const RegistrationTables tables(arguments.words[0]);
    const auto points = create<IGCPSets>(classes::GCPSets);
    check(points->FromJSON(Bstr(arguments.words[1])), "reading " + arguments.words[1]);
    const Ref<ITable> table = tables.open(RegistrationTables::tiePoints);
    const auto registration = create<IImageOperation>(classes::ImageRegistration);
    check(registration->put_ThreadCount(static_cast<int32_t>(std::thread::hardware_concurrency())), "choosing threads");
    {
        const Bar bar;
        check(registration->LocateAllTiePoints(tables.catalog().get(), nullptr, points.get(), table.get()),
              "finding the points");
    }
    const auto known = create<IGCPSets>(classes::GCPSets);
    int32_t count = 0;
    check(known->LoadFromTable(table.get(), nullptr), "reading the points");
    check(known->get_Count(&count), "reading the points");
    if (arguments.json) std::printf("[");
    for (int32_t i = 0; i < count; ++i) {
        Ref<IGCPSet> point;
        Ref<IArray> images;
        int32_t id = 0, seen = 0;
        check(known->get_Element(i, point.out()), "reading the points");
        check(point->get_PointID(&id), "reading the points");
        check(point->get_ImagePoints(images.out()), "reading the points");
        check(images->get_Count(&seen), "reading the points");
        if (arguments.json) std::printf("%s{\"pointID\": %d, \"images\": %d}", i ? ", " : "", id, seen);
        else std::printf("point %d: in %d images\n", id, seen);
    }
    if (arguments.json) std::printf("]\n");
}

}  // namespace host
