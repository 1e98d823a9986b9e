// Commands on adjusted photos: depth maps, the places on the ground of features drawn in photos, and stereo pairs for
// external programs.
#include "host/bands.h"
#include "host/bar.h"
#include "host/features.h"
#include "host/interrupt.h"
#include "host/registration_tables.h"
#include "host/values.h"

#include <vexa/raster_dataset.h>

#include <cstdio>
#include <filesystem>

namespace host {

void measureDepths(const Arguments& arguments) {
    checkCount(arguments, 1, 1, "a mosaic dataset is needed");
    const std::string& catalog = arguments.words[0];
    const bool undo = arguments.has("--undo");
    const RegistrationTables tables(catalog);
    Ref<ITable> points, adjustedPoints;
    if (!undo) {
        points = tables.find(RegistrationTables::tiePoints);
        adjustedPoints = tables.findInForce(RegistrationTables::solutionPoints);
        if (!points || !adjustedPoints)
            throw std::runtime_error("there is no adjustment yet: `vexa adjust` computes it");
        if (adjustmentOf(catalog) != "Frame")
            throw std::runtime_error(catalog + " has no photos, whose cameras tell how far the ground was");
    }
    {
        Interrupt interrupt;
        const Bar bar;
        check(create<IImageOperation>(classes::ImageRegistration)
                  ->ComputeDepthMaps(tables.catalog().get(), nullptr, points.get(), adjustedPoints.get(), nullptr,
                                     &interrupt),
              "measuring depths");
    }
    std::printf(arguments.json ? "{\"undone\": %s}\n"
                : undo         ? "no photo has depths any more\n"
                               : "depths lie beside the adjusted photos, as PHOTO.dm\n",
                undo ? "true" : "false");
}

void projectShapes(const Arguments& arguments) {
    checkCount(arguments, 3, 3, "shapes, a mosaic dataset and features are needed");
    const Ref<IFeatureClass> shapes = openFeatures(arguments.words[0]), features = openFeatures(arguments.words[2]);
    const RegistrationTables tables(arguments.words[1]);
    const std::string dem = arguments.text("elevation");
    const Ref<IRasterDataset> elevation = dem.empty() ? nullptr : openRaster(dem);
    const int64_t oldCount = countOf(features.get(), "");
    {
        Interrupt interrupt;
        const TellingBar bar;
        Value images(tables.mosaic());
        check(create<IImageOperation>(classes::ImageRegistration)
                  ->ProjectImageShapes(shapes.get(), nullptr, &images.v, elevation.get(), features.get()),
              "finding the places of the shapes");
    }
    std::printf(arguments.json ? "{\"features\": %lld}\n" : "%lld more shapes have a place on the map\n",
                static_cast<long long>(countOf(features.get(), "") - oldCount));
}

void runSurfaceTools(const Arguments& arguments) {
    checkCount(arguments, 3, 3, "a mosaic dataset, a folder and a step are needed");
    const std::string &path = arguments.words[0], &folder = arguments.words[1], &step = arguments.words[2];
    const double cell = cellSizeIn(arguments), tile = cell * 1000, coverage = 2;
    const RegistrationTables tables(path);
    Ref<ISpatialReference> reference;
    check(tables.catalog().query<IGeoDataset>()->get_SpatialReference(reference.out()), "reading the reference");
    const std::string stem = std::filesystem::path(path).stem();
    const Bstr home(folder), name(stem), method(arguments.text("method", "ETM")),
        moreOptions(arguments.text("options"));
    IUnknown* const city = tables.mosaic().get();
    std::string problem;
    {
        Interrupt interrupt;
        const Bar bar;
        const auto tools = create<IImageOperation>(classes::ImageRegistration);
        const auto onTiles = [&](auto operation) {
            return (tools.get()->*operation)(city, nullptr, home, name, reference.get(), cell, tile, tile, moreOptions,
                                             &interrupt);
        };
        if (step == "match")
            check(tools->GenerateDSM(city, nullptr, home, name, reference.get(), cell, method, coverage, 0, 0, 0, 0,
                                     moreOptions, &interrupt),
                  "matching images");
        else if (step == "fuse") check(onTiles(&IImageOperation::FuseDSM), "joining points");
        else if (step == "ground")
            check(tools->FilterDSM(city, nullptr, home, name, reference.get(), cell, 50, tile, tile, moreOptions,
                                   &interrupt),
                  "finding the ground");
        else if (step == "texture") check(onTiles(&IImageOperation::TextureDSM), "making scenes");
        else if (step == "mesh")
            check(tools->GenerateMesh(city, nullptr, home, name, reference.get(), cell, tile, tile, coverage, 0, 0, 0,
                                      0, moreOptions, &interrupt),
                  "making scenes");
        else throw Usage("there is no step \"" + step + "\"; known are match, fuse, ground, texture and mesh");
        problem = takeStory();
    }
    if (!problem.empty()) throw std::runtime_error(problem);
    int files = 0;
    std::error_code elsewhere;  // folders in stores can't be listed here
    for (const auto& entry : std::filesystem::directory_iterator(folder, elsewhere))
        files += entry.path().filename().string().starts_with(stem + "_");
    if (elsewhere) std::printf(arguments.json ? "{}\n" : "done\n");
    else std::printf(arguments.json ? "{\"files\": %d}\n" : "%d files are there now\n", files);
}

}  // namespace host
