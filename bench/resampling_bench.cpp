// Resamples planes to slightly more pixels, compared with GDAL's warp kernel and OpenCV's remap, on one thread:
// bench_resampling [pixels a side]
#include <vexa/pixel_access.h>

#include "bench/made_rasters.h"
#include "bench/measure.h"
#include "bench/opencv_images.h"
#include "platform/com/activation.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_store/gdal.h"

#include <cpl_conv.h>
#include <gdalwarper.h>
#include <opencv2/imgproc.hpp>

#include <cstdlib>

using namespace vexa;

namespace {

constexpr double step = 0.975;  // between new pixels, in old ones
constexpr int runs = 5;
// Globals rather than parameters, because the warp, the remap and the resampler all read them;
// main sets both before the first plane is made.
int32_t sourceSize = 2048, targetSize = 2100;

// `separable`: a place for each column and each row, instead of one for each pixel.
double resample(IPixelBlock* source, rstResamplingTypes method, bool separable) {
    const auto resampler = create<ISimplePixelResampler>(classes::SimplePixelResampler);
    check(resampler->put_ResamplingMethod(method));
    check(resampler->put_LinearScaling(separable ? VARIANT_TRUE : VARIANT_FALSE));
    const Ref<IPixelBlock> target = newPixelBlock({1, targetSize, targetSize, shapeOf(source).type});
    std::vector<double> points;
    // Pairs of x and y at the centres of the new pixels, in old pixels, with y falling as the rows
    // go down. Separable, there are `targetSize` pairs, and pair c holds the x of column c and the
    // y of row c: the first is 0.4875, -0.4875. Otherwise there is a pair for each pixel, row by
    // row.
    for (int32_t r = 0; r < (separable ? 1 : targetSize); ++r)
        for (int32_t c = 0; c < targetSize; ++c)
            points.insert(points.end(), {(c + 0.5) * step, -((separable ? c : r) + 0.5) * step});
    return bestSeconds(runs, [&] {
        check(resampler->Resample(0, 0, targetSize, targetSize, points.data(), 0, 0, 1, 1, source, target.get()));
    });
}

// The kernel calls this with places in the target and wants them in the source, changed in place.
// GDAL counts from the corner of a pixel, its centre being at 0.5, so a plain factor is enough and
// no half pixel has to be moved. The direction and the heights are ignored, and all the places are
// reported as good.
int toSource(void*, int, int count, double* x, double* y, double*, int* good) {
    for (int i = 0; i < count; ++i) {
        x[i] *= step;
        y[i] *= step;
        good[i] = TRUE;
    }
    return TRUE;
}

double warp(const Plane& source, bool hasHoles, GDALResampleAlg method) {
    // The cast comes before the multiplication, so that the product is formed in size_t and not in
    // 32 bits.
    const size_t bytes = static_cast<size_t>(bytesPerPixel(source.type)), count = size_t(targetSize) * targetSize;
    // The kernel reads a little beyond the ends of its arrays.
    std::vector<uint8_t> from((source.size() + 64) * bytes), to((count + 64) * bytes);
    std::memcpy(from.data(), source.pixels, source.size() * bytes);
    // GDAL's masks hold a bit for each pixel, 32 in a word, the lowest first: pixel 70 is bit 6 of
    // word 2. The extra words also take in the remainder that the division drops.
    std::vector<GUInt32> valid(source.size() / 32 + 64), targetValid(count / 32 + 64);
    for (size_t i = 0; i < source.size(); ++i)
        if (source.mask.isValid(i)) valid[i / 32] |= 1u << (i % 32);
    // The kernel takes arrays of band pointers; with a single band, the address of one pointer is
    // such an array.
    GByte *sourceBand = from.data(), *targetBand = to.data();

    GDALWarpKernel kernel;
    kernel.eResample = method;
    kernel.eWorkingDataType = gdalTypeOf(source.type);
    kernel.nBands = 1;
    kernel.nSrcXSize = kernel.nSrcYSize = sourceSize;
    kernel.nDstXSize = kernel.nDstYSize = targetSize;
    // Target pixels for each source pixel, about 1.026 here. Below 1 the kernel would take it for
    // shrinking and widen its filter.
    kernel.dfXScale = kernel.dfYScale = 1 / step;
    kernel.papabySrcImage = &sourceBand;
    kernel.papabyDstImage = &targetBand;
    // Left null, the masks tell the kernel that all pixels are valid, and it skips the tests for
    // them.
    if (hasHoles) {
        kernel.panUnifiedSrcValid = valid.data();
        kernel.panDstValid = targetValid.data();
    }
    kernel.pfnTransformer = toSource;
    if (kernel.Validate() != CE_None) std::abort();
    const double seconds = bestSeconds(runs, [&] { kernel.PerformWarp(); });
    kernel.panUnifiedSrcValid = kernel.panDstValid = nullptr;  // they are ours
    kernel.papabySrcImage = kernel.papabyDstImage = nullptr;
    return seconds;
}

// OpenCV knows no masks: the validity is an image of its own, taken from the nearest pixel.
double remap(const Plane& source, bool hasHoles, int method) {
    cv::Mat x(targetSize, targetSize, CV_32F), y(targetSize, targetSize, CV_32F), to, toMask;
    for (int r = 0; r < targetSize; ++r)
        for (int c = 0; c < targetSize; ++c) {
            // OpenCV puts the centre of a pixel at a whole number, hence the half taken off at the
            // end: column 10 lies at 10.5 * 0.975 - 0.5 = 9.7375.
            x.at<float>(r, c) = static_cast<float>((c + 0.5) * step - 0.5);
            y.at<float>(r, c) = static_cast<float>((r + 0.5) * step - 0.5);
        }
    const cv::Mat from = imageOf(source), fromMask = maskOf(source);
    return bestSeconds(runs, [&] {
        // The first run allocates the results; later ones find them with the right size and type
        // and reuse them, so the best time is free of the allocation.
        cv::remap(from, to, x, y, method);
        if (hasHoles) cv::remap(fromMask, toMask, x, y, cv::INTER_NEAREST);
    });
}

}  // namespace

int main(int count, char** words) {
    if (count > 1) sourceSize = std::atoi(words[1]);
    // Rounded down, so that the last centre stays within the source: 2048 / 0.975 gives 2100, and
    // 2099.5 * 0.975 is about 2047.01.
    targetSize = static_cast<int32_t>(sourceSize / step);
    // Both limits have to be set before the first measurement, or the libraries could spread their
    // work over several threads.
    CPLSetConfigOption("GDAL_NUM_THREADS", "1");
    cv::setNumThreads(1);
    struct Method {
        const char* name;
        rstResamplingTypes own;
        GDALResampleAlg gdal;
        int opencv;
    };
    printHead({"separable", "any places"}, {"GDAL's kernel", "OpenCV's remap"});
    for (const auto& [name, own, gdal, opencv] :
         {Method{"nearest", ResampleNearest, GRA_NearestNeighbour, cv::INTER_NEAREST},
          {"bilinear", ResampleBilinear, GRA_Bilinear, cv::INTER_LINEAR},
          {"cubic", ResampleCubic, GRA_Cubic, cv::INTER_CUBIC}})
        for (const auto& [typeName, type, opencvType] : measuredTypes)
            for (const bool hasHoles : {false, true}) {
                const Ref<IPixelBlock> source = newPixelBlock({1, sourceSize, sourceSize, type});
                const Plane plane = planeOf(source.get(), 0);
                fillPlane(plane);
                if (hasHoles) makeHoles(plane);
                const double kernel = warp(plane, hasHoles, gdal), mapped = remap(plane, hasHoles, opencv);
                // The times stand in the order of the titles given to printHead: separable, any
                // places, then the two libraries.
                printRow(std::string(name) + ", " + typeName + (hasHoles ? ", with NoData" : ""),
                         {resample(source.get(), own, true), resample(source.get(), own, false)}, {kernel, mapped});
            }
}
