// The command `vexa align`: moves an image to where another image shows the same ground. The alignment stays valid when
// a DEM is used later.
#include <vexa/dataset_edit.h>
#include <vexa/image_registration.h>
#include <vexa/mosaic.h>
#include <vexa/raster_geometry.h>
#include <vexa/xforms.h>

#include "host/bands.h"
#include "host/bar.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

namespace host {

using namespace vexa;

namespace {

Ref<ISpatialReference> referenceOf(const Ref<IRaster>& raster) {  // null if it isn't known
    Ref<ISpatialReference> reference;
    check(raster.query<IRasterProps>()->get_SpatialReference(reference.out()), "reading the reference");
    return reference && !reference.query<IUnknownCoordinateSystem>() ? reference : nullptr;
}

Box extentOf(const Ref<IRaster>& raster) {
    Ref<IEnvelope> extent;
    check(raster.query<IRasterProps>()->get_Extent(extent.out()), "reading the extent");
    return boxOf(extent);
}

// Whether the file has a georeference. Pixel coordinates don't count.
bool isPlaced(const std::string& path) {
    VARIANT_BOOL is = VARIANT_TRUE;
    if (const auto dataset = openRaster(path).query<IRasterDatasetImpl>())
        check(dataset->get_IsGeoreferenced(&is), "reading the place of " + path);
    return is != VARIANT_FALSE;
}

Ref<IPointCollection> cornersOf(const Ref<IRaster>& raster) {
    const auto [west, south, east, north] = extentOf(raster);
    const auto corners = create<IPointCollection>(classes::Multipoint);
    const WKSPoint points[]{{west, north}, {east, north}, {east, south}, {west, south}};
    check(corners->AddPoints(4, points), "reading the extent");
    check(corners.query<IGeometry>()->putref_SpatialReference(referenceOf(raster).get()), "reading the extent");
    return corners;
}

void printPlace(const Ref<IRaster>& image, bool json) {
    const auto [west, south, east, north] = extentOf(image);
    Ref<IPnt> cell;
    double width = 0;
    check(image.query<IRasterProps>()->MeanCellSize(cell.out()), "reading the cell size");
    check(cell->get_X(&width), "reading the cell size");
    const auto textOf = [&](double place) { return json ? numberText(place) : numberText(place, width / 1000); };
    const std::string places[]{textOf(west), textOf(south), textOf(east), textOf(north)};
    std::printf(
        json ? "{\"xmin\": %s, \"ymin\": %s, \"xmax\": %s, \"ymax\": %s}\n" : "the image now lies in %s %s %s %s\n",
        places[0].c_str(), places[1].c_str(), places[2].c_str(), places[3].c_str());
}

std::vector<WKSPointZ> pointsOf(const Ref<IPointCollection>& points, double z) {
    int32_t count = 0;
    check(points->get_PointCount(&count), "reading the alignment");
    std::vector<WKSPoint> flat(static_cast<size_t>(count));
    check(points->QueryPoints(0, count, flat.data()), "reading the alignment");
    std::vector<WKSPointZ> high;
    for (const WKSPoint& p : flat) high.push_back({p.x, p.y, z});
    return high;
}

// Fits a correction in pixels to most of the links and drops outliers, because the search for links doesn't notice
// wrong ones in hilly terrain.
Ref<IPolynomialXform> correctionBetween(std::vector<WKSPoint> from, std::vector<WKSPoint> to) {
    const auto correction = create<IPolynomialXform>(classes::PolynomialXform);
    for (size_t oldCount = 0; oldCount != from.size();) {
        const auto count = static_cast<int32_t>(from.size());
        const auto sourcePoints = create<IPointCollection>(classes::Multipoint),
                   targetPoints = create<IPointCollection>(classes::Multipoint);
        check(sourcePoints->AddPoints(count, from.data()), "aligning the image");
        check(targetPoints->AddPoints(count, to.data()), "aligning the image");
        constexpr int32_t shift = 0;  // used if the links lie in a line
        if (count < 3 || correction->DefineFromControlPoints(sourcePoints.get(), targetPoints.get(), 1) != S_OK)
            check(correction->DefineFromControlPoints(sourcePoints.get(), targetPoints.get(), shift),
                  "aligning the image");
        std::vector<WKSPoint> moved = from;
        check(correction->Transform(TransformForward, count, moved.data()), "aligning the image");
        std::vector<double> distances;
        for (size_t i = 0; i < to.size(); ++i)
            distances.push_back(std::hypot(moved[i].x - to[i].x, moved[i].y - to[i].y));
        std::vector<double> sorted = distances;
        std::ranges::sort(sorted);
        const double most = std::max(4 * sorted[sorted.size() / 2], 0.5);
        oldCount = from.size();
        size_t i = 0, k = 0;
        std::erase_if(from, [&](const WKSPoint&) { return distances[i++] > most; });
        std::erase_if(to, [&](const WKSPoint&) { return distances[k++] > most; });
    }
    return correction;
}

}  // namespace

// An alignment is computed for level ground at the height used at that time, so that it takes hills for a tilt of the
// image. With a DEM it is computed again from the same links: the correction is the distance between each link and the
// place where the sensor model sees it.
Ref<IGeodataXform> alignedOverHeights(const Ref<IRaster>& raster, const Ref<IGeodataXform>& transform) {
    constexpr double onGround = -9999;
    Ref<IGeodataXform> whole = transform;
    if (const auto nearly = transform.query<IApproximationXform>())
        check(nearly->get_GeodataXform(whole.out()), "reading the way to the map");
    const auto chain = whole.query<ICompositeXform>();  // the steps of the sensor, and the alignment as the last step
    int32_t count = 0;
    if (chain) check(chain->get_Count(&count), "reading the way to the map");
    std::vector<Ref<IGeodataXform>> steps(static_cast<size_t>(std::max(count - 1, 0)));
    for (int32_t i = 0; i + 1 < count; ++i)
        check(chain->get_Xform(i, steps[static_cast<size_t>(i)].out()), "reading the way to the map");
    // The sensor model isn't always the last step: others may lead from it back to the image's original map.
    const auto sensorStep = std::ranges::find_if(steps, [](const auto& step) { return !!modelIn(step); });
    const auto sensor = sensorStep == steps.end() ? nullptr : modelIn(*sensorStep).query<IGeodataXform2>();
    Ref<IPointCollection> pixelPoints, places;
    double level = 0;
    check(transform.query<ISensorXform>()->get_ConstantZ(&level), "reading the way to the map");
    if (!sensor || level == onGround ||
        check(create<IDatasetXformOps>(classes::RasterGeometryProc)
                  ->GetControlPoints(raster.get(), pixelPoints.out(), places.out()),
              "reading the alignment") != S_OK)
        return transform;
    for (const auto& points : {pixelPoints, places})
        for (auto step = steps.end(); --step != sensorStep;)
            check((*step)->TransformPoints(TransformReverse, points.get()), "finding the alignment's pixels");
    std::vector<WKSPointZ> pixels = pointsOf(pixelPoints, level), groundPoints = pointsOf(places, onGround);
    for (std::vector<WKSPointZ>* points : {&pixels, &groundPoints})
        check(sensor->Transform3D(TransformReverse, static_cast<int32_t>(points->size()), points->data()),
              "finding the alignment's pixels");
    std::vector<WKSPoint> from, to;
    for (size_t i = 0; i < groundPoints.size(); ++i)
        if (std::isfinite(pixels[i].x + pixels[i].y + groundPoints[i].x + groundPoints[i].y)) {
            from.push_back({pixels[i].x, pixels[i].y});
            to.push_back({groundPoints[i].x, groundPoints[i].y});
        }
    const auto correction = from.empty() ? nullptr : correctionBetween(from, to);
    if (!correction) return transform;
    steps.insert(sensorStep, correction);
    const auto aligned = create<ICompositeXform>(classes::CompositeXform);
    for (const auto& step : steps) check(aligned->Add(step.get()), "aligning the image");
    return aligned;
}

void alignImage(const Arguments& arguments) {
    const std::vector<std::string>& words = arguments.words;
    const bool undo = arguments.has("--undo");
    checkCount(arguments, undo ? 1 : 2, undo ? 1 : 2, "an image and a reference are needed, or an image and --undo");
    if (openRaster(words[0]).query<IMosaicDataset>())
        throw std::runtime_error(words[0] + " is a mosaic dataset: align its images one by one");
    const auto align = [](const Ref<IRaster>& image, const Ref<IRaster>& reference, const char* mode) {
        takeStory();  // of earlier calls
        {
            const Bar bar;
            check(create<IImageRegistration2>(classes::ImageRegistration)
                      ->RegisterRaster(image.get(), reference.get(), Bstr(mode), 1, nullptr, nullptr),
                  "aligning the image");
        }
        if (const std::string doubt = takeStory(); !doubt.empty()) std::fprintf(stderr, "%s\n", doubt.c_str());
    };
    if (undo) {
        align(wholeRaster(words[0]), nullptr, "RESET");
        return printPlace(wholeRaster(words[0]), arguments.json);
    }
    Ref<IRaster> image = wholeRaster(words[0]);
    const Ref<IRaster> reference = wholeRaster(words[1]);
    // Pixel coordinates would be stored as a position and hide the position in the photo's metadata.
    if (!referenceOf(reference) && !isPlaced(words[1]))
        throw std::runtime_error(words[1] + " has no georeference that the image could get");
    const bool isLost = !referenceOf(image) && referenceOf(reference);
    // Map tiles often have a world file but no reference. If a tile overlaps the other image's extent, it is taken to
    // have the same reference.
    if (isLost && isPlaced(words[0]) && doOverlap(extentOf(image), extentOf(reference))) {
        try {
            align(image, reference, "ALIGN");
            return printPlace(image, arguments.json);
        } catch (const std::runtime_error&) {  // the image may be far away from the other one
            image = wholeRaster(words[0]);
        }
    }
    if (isLost)
        check(create<IRasterGeometryProc>(classes::RasterGeometryProc)
                  ->Warp(cornersOf(image).get(), cornersOf(reference).get(), 1, image.get()),
              "laying the image over the reference");
    try {
        align(image, reference, "ALIGN");
    } catch (const Error& failure) {
        if (failure.code != E_FAIL || !openRaster(words[1]).query<IMosaicDataset>()) throw;
        throw std::runtime_error(std::string(failure.what()) + " If the photos of " + words[1] +
                                 " only have GPS places, run `vexa tiepoints` and `vexa adjust` on it first.");
    }
    printPlace(image, arguments.json);
}

}  // namespace host
