// Puts an image that lies wrong where another one shows the same ground.
#include <vexa/dataset_edit.h>
#include <vexa/image_registration.h>
#include <vexa/mosaic.h>
#include <vexa/raster_geometry.h>

#include "host/bands.h"
#include "host/bar.h"

#include <cstdio>

namespace host {

using namespace vexa;

namespace {

Ref<IRaster> rasterAt(const std::string& path) {
    Ref<IRaster> raster;
    check(openRaster(path).query<IRasterDataset2>()->CreateFullRaster(raster.out()), "opening " + path);
    return raster;
}

Ref<ISpatialReference> referenceOf(const Ref<IRaster>& raster) {  // null when nobody knows it
    Ref<ISpatialReference> reference;
    check(raster.query<IRasterProps>()->get_SpatialReference(reference.out()), "reading the reference");
    return reference && !reference.query<IUnknownCoordinateSystem>() ? reference : nullptr;
}

Ref<IPointCollection> cornersOf(const Ref<IRaster>& raster) {
    Ref<IEnvelope> extent;
    double west = 0, south = 0, east = 0, north = 0;
    check(raster.query<IRasterProps>()->get_Extent(extent.out()), "reading the extent");
    check(extent->QueryCoords(&west, &south, &east, &north), "reading the extent");
    const auto corners = create<IPointCollection>(classes::Multipoint);
    const WKSPoint points[]{{west, north}, {east, north}, {east, south}, {west, south}};
    check(corners->AddPoints(4, points), "reading the extent");
    check(corners.query<IGeometry>()->putref_SpatialReference(referenceOf(raster).get()), "reading the extent");
    return corners;
}

void tellPlace(const Ref<IRaster>& image, bool json) {
    Ref<IEnvelope> extent;
    double west = 0, south = 0, east = 0, north = 0;
    check(image.query<IRasterProps>()->get_Extent(extent.out()), "reading the extent");
    check(extent->QueryCoords(&west, &south, &east, &north), "reading the extent");
    const std::string places[]{number(west), number(south), number(east), number(north)};
    std::printf(
        json ? "{\"xmin\": %s, \"ymin\": %s, \"xmax\": %s, \"ymax\": %s}\n" : "the image now lies in %s %s %s %s\n",
        places[0].c_str(), places[1].c_str(), places[2].c_str(), places[3].c_str());
}

}  // namespace

void alignImage(const Arguments& arguments) {
    std::vector<std::string> words = arguments.words;
    const bool undo = std::erase(words, "--undo") > 0;
    if (words.size() != (undo ? 1 : 2)) throw Usage("an image and a reference are needed, or an image and --undo");
    if (openRaster(words[0]).query<IMosaicDataset>())
        throw std::runtime_error(words[0] + " is a mosaic dataset: the images in it are aligned one by one");
    const auto align = [](const Ref<IRaster>& image, const Ref<IRaster>& reference, const char* mode) {
        const Bar bar;
        check(create<IImageRegistration2>(classes::ImageRegistration)
                  ->RegisterRaster(image.get(), reference.get(), Bstr(mode), 1, nullptr, nullptr),
              "aligning the image");
    };
    if (undo) {
        align(rasterAt(words[0]), nullptr, "RESET");
        return tellPlace(rasterAt(words[0]), arguments.json);
    }
    const Ref<IRaster> image = rasterAt(words[0]), reference = rasterAt(words[1]);
    // Columns and rows would become a place that hides where a photo was taken.
    VARIANT_BOOL isPlaced = VARIANT_TRUE;
    if (const auto dataset = openRaster(words[1]).query<IRasterDatasetImpl>(); dataset && !referenceOf(reference))
        check(dataset->get_IsGeoreferenced(&isPlaced), "reading the reference");
    if (!isPlaced) throw std::runtime_error(words[1] + " lies nowhere itself");
    if (!referenceOf(image) && referenceOf(reference))
        check(create<IRasterGeometryProc>(classes::RasterGeometryProc)
                  ->Warp(cornersOf(image).get(), cornersOf(reference).get(), 1, image.get()),
              "laying the image over the reference");
    align(image, reference, "ALIGN");
    tellPlace(image, arguments.json);
}

}  // namespace host
