// test_block FOLDER [CONTROL [displaced]]: writes the made-up flight that tests of registration share, for trials by hand and
// measurements: photos with cameras, the catalog City.qmd, and in it the true tie points, every CONTROLth of them (40) a control
// point. Displaced cameras are those of an aircraft that knows its place badly.
#include <vexa/image_registration.h>

#include "registration/base/test_photos.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>

int main(int count, char** words) {
    using namespace vexa;
    if (count < 2) return std::fprintf(stderr, "usage: test_block FOLDER [CONTROL [displaced]]\n"), 2;
    try {
        const std::string folder = words[1];
        std::filesystem::remove(folder + "/City.qmd");
        std::filesystem::create_directories(folder);
        check(LoadServer(RASTER_LIBRARY));
        const Ref<IMosaicDataset> city =
            writeTestCatalog(folder, TestBlock::images, count > 3 ? displacedCamera : testCamera);
        Ref<IFeatureClass> catalog;
        Ref<IWorkspace> workspace;
        Ref<ITable> points;
        check(city->get_Catalog(catalog.out()));
        check(catalog.query<IDataset>()->get_Workspace(workspace.out()));
        check(create<IImageOperation>(classes::ImageRegistration)
                  ->CreateTiePointTable(workspace.get(), Bstr("City_TiePoints"), newReference(testMap()).get(), nullptr,
                                        points.out()));
        writeTestPoints(points.get(), count > 2 ? std::atoi(words[2]) : 40);
    } catch (const std::exception& failure) {
        return std::fprintf(stderr, "test_block: %s\n", failure.what()), 1;
    }
    return 0;
}
