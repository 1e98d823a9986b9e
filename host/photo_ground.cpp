// Commands on adjusted photos: depth maps, and the places on the ground of features drawn in photos.
#include "host/bands.h"
#include "host/bar.h"
#include "host/features.h"
#include "host/interrupt.h"
#include "host/registration_tables.h"
#include "host/values.h"

#include <vexa/raster_dataset.h>

#include <cstdio>

namespace host {

void measureDepths(const Arguments& arguments) {
    checkCount(arguments, 1, 1, "a mosaic dataset is needed");
    const std::string& catalog = arguments.words[0];
    // Undoing makes the same call to ComputeDepthMaps as measuring, but with both tables of points
    // left null. It needs no adjustment, so the checks below are for measuring alone.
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
    takeStory();  // of earlier calls
    {
        Interrupt interrupt;
        const Bar bar;
        check(create<IImageOperation>(classes::ImageRegistration)
                  ->ComputeDepthMaps(tables.catalog().get(), nullptr, points.get(), adjustedPoints.get(), nullptr,
                                     &interrupt),
              "measuring depths");
    }
    // After measuring, the story that the call left behind supplies both the text and this result.
    // S_FALSE is a success code, which gets through a check for failures, so it is turned into an
    // error here. After undoing, the result stays S_OK.
    HRESULT result = S_OK;
    const std::string outcome = undo ? "no photo has depths any more" : takeStory(&result);
    if (result == S_FALSE) throw std::runtime_error(outcome + " New tie points need `vexa adjust` first.");
    if (arguments.json)
        std::printf("{\"undone\": %s, \"outcome\": %s}\n", undo ? "true" : "false", host::quoted(outcome).c_str());
    else std::printf("%s\n", outcome.c_str());
}

// Adds the places of shapes drawn in photos to the features that the third word names, and reports
// by how many these have grown.
void projectShapes(const Arguments& arguments) {
    checkCount(arguments, 3, 3, "shapes, a mosaic dataset and features are needed");
    const Ref<IFeatureClass> shapes = openFeatures(arguments.words[0]), features = openFeatures(arguments.words[2]);
    const RegistrationTables tables(arguments.words[1]);
    const std::string dem = arguments.text("elevation");
    const Ref<IRasterDataset> elevation = dem.empty() ? nullptr : openRaster(dem);
    // The count before the call is subtracted from the one after it: 10 features that become 14
    // are reported as 4.
    const int64_t oldCount = countOf(features.get(), "");
    {
        Interrupt interrupt;
        const TellingBar bar;
        Value images(tables.mosaic());
        check(create<IImageOperation>(classes::ImageRegistration)
                  ->ProjectImageShapes(shapes.get(), nullptr, &images.v, elevation.get(), features.get()),
              "finding the places of the shapes");
    }
    // One call serves both formats because each takes exactly one number of the same type.
    std::printf(arguments.json ? "{\"features\": %lld}\n" : "%lld more shapes have a place on the map\n",
                static_cast<long long>(countOf(features.get(), "") - oldCount));
}

}  // namespace host
