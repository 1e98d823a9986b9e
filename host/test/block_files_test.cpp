// test_block FOLDER [CONTROL [displaced]]: writes the simulated flight of the registration tests to files, for manual
// trials and measurements: photos with cameras, and the catalog City.qmd with the true tie points. Every CONTROLth
// (40th) of them is a control point. With "displaced", the cameras have the errors of an aircraft's inaccurate
// navigation.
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
