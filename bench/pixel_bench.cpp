// Resampling compared with GDAL's warp kernel and OpenCV, and copies of whole planes compared with memcpy. All use the
// same pixels and positions on one thread. Times are processor time, the best of several runs.
#include <vexa/pixel_access.h>

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/vectorized.h"

#include <cpl_conv.h>
#include <gdalwarper.h>
#include <opencv2/imgproc.hpp>

#include <cstdio>
#include <ctime>
#include <random>

namespace vexa {
namespace {

// The benches fill synthetic source blocks, run the same job through the platform's own objects
// and through other libraries, and print the times. sourceOf() makes the pixels; own(), gdal(),
// remap() and resize() prepare their input and hand the repeated call to measure(). Resampling
// turns 2048 pixels a side into 2100, save in reduction(). The contestants do the same work only
// as long as places(), toPlaces() and the maps in remap() follow the same step. main() limits the
// libraries to one thread before the first bench.
constexpr int32_t sourceSize = 2048, targetSize = 2100;
constexpr double step = static_cast<double>(sourceSize) / targetSize;

// Nanoseconds a pixel.
template<class Work> double measure(double pixels, Work&& work) {
    // The clock counts the calling thread alone, so work passed to other threads would seem to
    // cost nothing. main() therefore allows just one.
    const auto now = [] {
        timespec time;
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return static_cast<double>(time.tv_sec) * 1e9 + static_cast<double>(time.tv_nsec);
    };
    double best = 1e300;
    // At least three runs, then more until 0.4 s have passed or 50 are done: a job of 1 ms ends
    // after 50 runs, one of 1 s after three.
    for (double start = now(), run = 0; run < 3 || (now() - start < 4e8 && run < 50); ++run) {
        const double before = now();
        work();
        best = std::min(best, now() - before);
    }
    return best / pixels;
}

// Smooth waves with a little noise; with holes, a twentieth of the pixels is missing in patches of 16 x 16.
Ref<IPixelBlock> sourceOf(rstPixelType type, bool holes) {
    const Ref<IPixelBlock> block = newPixelBlock({1, sourceSize, sourceSize, type});
    // The fixed seed repeats the same pixels in every call for a type. The noise is drawn before
    // the patches, so the values with holes equal those without.
    std::minstd_rand random(1);
    visitPlane(planeOf(block.get(), 0), [&](auto view) {
        // The waves span 20 to 220 and the noise adds up to 7, so each value fits into 8 bits,
        // which colors() needs too.
        for (int32_t y = 0; y < view.height; ++y)
            for (int32_t x = 0; x < view.width; ++x)
                view.at(x, y) =
                    stored<decltype(view.at(0, 0))>(120 + 100 * std::sin(x * 0.05) * std::cos(y * 0.03) + random() % 8);
        for (int patch = 0; holes && patch < sourceSize * sourceSize / 256 / 20; ++patch) {
            // At most 2031, so a patch ends at column 2046 at the latest and its flat range never
            // runs on into the next row.
            const size_t x = random() % (sourceSize - 16), y = random() % (sourceSize - 16);
            for (size_t row = 0; row < 16; ++row) view.valid.fill((y + row) * sourceSize + x, 16, false);
        }
    });
    return block;
}

// Lists the centres of the target pixels in source pixels, x and y in turn, with y negated. The
// separable list has 2100 points, where point c gives the x of column c and the y of row c; that
// is enough, as x depends on the column alone and y on the row. The full list has all 4,410,000
// points, row by row. Both begin with 0.4876, -0.4876.
std::vector<double> places(bool separable) {
    std::vector<double> points;
    for (int32_t r = 0; r < (separable ? 1 : targetSize); ++r)
        for (int32_t c = 0; c < targetSize; ++c)
            points.insert(points.end(), {(c + 0.5) * step, -((separable ? c : r) + 0.5) * step});
    return points;
}

// The warp kernel passes the centres of target pixels and wants source positions back: 0.5 becomes
// 0.4876, as in places(). The direction flag is ignored, since the kernel asks for this direction
// alone.
int toPlaces(void*, int, int count, double* x, double* y, double*, int* good) {
    for (int i = 0; i < count; ++i) x[i] *= step, y[i] *= step, good[i] = TRUE;
    return TRUE;
}

// Drives the warp kernel directly, so that no reading or splitting into chunks enters the time.
// Any type other than PT_U8 and PT_U16 is handled as 32-bit float, so pass only PT_F32 besides
// them.
double gdal(rstPixelType type, const Plane& source, bool holes, GDALResampleAlg method) {
    const GDALDataType gdalType = type == PT_U8 ? GDT_Byte : type == PT_U16 ? GDT_UInt16 : GDT_Float32;
    const size_t bytes = static_cast<size_t>(bytesPerPixel(type)), count = size_t{targetSize} * targetSize;
    std::vector<uint8_t> from((source.size() + 64) * bytes), to((count + 64) * bytes);
    std::memcpy(from.data(), source.pixels, source.size() * bytes);
    // GDAL keeps validity as bits in 32-bit words, where a set bit means valid: pixel 70 is bit 6
    // of word 2. With holes the words start at 0 and the loop sets the bits of the valid pixels.
    std::vector<GUInt32> valid(source.size() / 32 + 64, holes ? 0 : ~0u), targetValid(count / 32 + 64);
    for (size_t i = 0; holes && i < source.size(); ++i)
        if (source.valid.isValid(i)) valid[i / 32] |= 1u << (i % 32);
    GByte *sourceBand = from.data(), *targetBand = to.data();

    GDALWarpKernel kernel;
    kernel.eResample = method;
    kernel.eWorkingDataType = gdalType;
    kernel.nBands = 1;
    kernel.nSrcXSize = kernel.nSrcYSize = sourceSize;
    kernel.nDstXSize = kernel.nDstYSize = targetSize;
    // Target pixels for each source pixel, 2100 / 2048 = 1.025. Below 1 GDAL would widen its
    // filter to smooth the source, which is more work than the others do.
    kernel.dfXScale = kernel.dfYScale = 1 / step;
    kernel.papabySrcImage = &sourceBand;
    kernel.papabyDstImage = &targetBand;
    if (holes) kernel.panUnifiedSrcValid = valid.data(), kernel.panDstValid = targetValid.data();
    kernel.pfnTransformer = toPlaces;
    if (kernel.Validate() != CE_None) fail(E_FAIL, "The warp kernel wants other input.");
    const double time = measure(static_cast<double>(count), [&] { kernel.PerformWarp(); });
    kernel.panUnifiedSrcValid = kernel.panDstValid = nullptr;  // they are ours
    kernel.papabySrcImage = kernel.papabyDstImage = nullptr;
    return time;
}

// Wraps the memory of the plane without copying it, so the block behind it has to outlive the
// image. PT_U32 becomes four channels of 8 bits; a type not listed here is taken as 32-bit float.
cv::Mat imageOf(const Plane& plane) {
    const int type = plane.type == PT_U8    ? CV_8U
                     : plane.type == PT_U16 ? CV_16U
                     : plane.type == PT_U32 ? CV_8UC4
                                            : CV_32F;
    return cv::Mat(plane.height, plane.width, type, plane.pixels);
}
// OpenCV knows no masks: the validity is an image of its own, taken from the nearest pixel.
cv::Mat maskOf(const Plane& plane) {
    cv::Mat mask(plane.height, plane.width, CV_8U);
    for (size_t i = 0; i < plane.size(); ++i) mask.data[i] = plane.valid.isValid(i) ? 255 : 0;
    return mask;
}
// The maps are built before the timing starts. The results live outside the work, so that later
// runs reuse the memory the first one allocated. With holes the time covers both calls.
double remap(const Plane& source, bool holes, int method) {
    cv::Mat x(targetSize, targetSize, CV_32F), y(targetSize, targetSize, CV_32F), to, toMask;
    for (int r = 0; r < targetSize; ++r)
        for (int c = 0; c < targetSize; ++c) {
            // OpenCV puts the centres of pixels at whole numbers, places() puts them at halves,
            // hence the 0.5 taken off: column 0 lies at 0.4876 - 0.5 = -0.0124.
            x.at<float>(r, c) = static_cast<float>((c + 0.5) * step - 0.5);
            y.at<float>(r, c) = static_cast<float>((r + 0.5) * step - 0.5);
        }
    const cv::Mat from = imageOf(source), fromMask = maskOf(source);
    return measure(double{targetSize} * targetSize, [&] {
        cv::remap(from, to, x, y, method);
        if (holes) cv::remap(fromMask, toMask, x, y, cv::INTER_NEAREST);
    });
}
double resize(const Plane& source, bool holes, int method) {
    const cv::Mat from = imageOf(source), fromMask = maskOf(source);
    cv::Mat to, toMask;
    return measure(double{targetSize} * targetSize, [&] {
        cv::resize(from, to, {targetSize, targetSize}, 0, 0, method);
        if (holes) cv::resize(fromMask, toMask, {targetSize, targetSize}, 0, 0, cv::INTER_NEAREST);
    });
}

// Resampler, target and points are made outside the timing, which leaves Resample() alone in it.
// LinearScaling has to agree with the list from places(): true goes with 2100 points, false with a
// point for each target pixel.
double own(IPixelBlock* source, rstPixelType type, rstResamplingTypes method, bool separable) {
    const auto resampler = create<ISimplePixelResampler>(classes::SimplePixelResampler);
    check(resampler->put_ResamplingMethod(method));
    check(resampler->put_LinearScaling(separable ? VARIANT_TRUE : VARIANT_FALSE));
    const Ref<IPixelBlock> target = newPixelBlock({1, targetSize, targetSize, type});
    std::vector<double> points = places(separable);
    return measure(double{targetSize} * targetSize, [&] {
        check(resampler->Resample(0, 0, targetSize, targetSize, points.data(), 0, 0, 1, 1, source, target.get()));
    });
}

void resampling() {
    std::puts(
        "| method | pixels | mask | separable | any places | GDAL | remap | resize "
        "| separable against the better of GDAL and remap |\n|---|---|---|---|---|---|---|---|---|");
    const struct {
        const char* name;
        rstResamplingTypes own;
        GDALResampleAlg gdal;
        int cv;
    } methods[] = {{"nearest", ResampleNearest, GRA_NearestNeighbour, cv::INTER_NEAREST},
                   {"bilinear", ResampleBilinear, GRA_Bilinear, cv::INTER_LINEAR},
                   {"cubic", ResampleCubic, GRA_Cubic, cv::INTER_CUBIC}};
    const struct {
        const char* name;
        rstPixelType type;
    } types[] = {{"8-bit", PT_U8}, {"16-bit", PT_U16}, {"float", PT_F32}};
    for (const auto& method : methods)
        for (const auto& type : types)
            for (const bool holes : {false, true}) {
                const Ref<IPixelBlock> source = sourceOf(type.type, holes);
                const Plane plane = planeOf(source.get(), 0);
                const double separable = own(source.get(), type.type, method.own, true),
                             general = own(source.get(), type.type, method.own, false);
                const double warp = gdal(type.type, plane, holes, method.gdal), mapped = remap(plane, holes, method.cv),
                             sized = resize(plane, holes, method.cv);
                // The last column divides the faster of GDAL and remap by the separable time: 6
                // and 4 ns against 2 ns give 2.0 times. The time of resize is printed but left out
                // of this ratio.
                std::printf("| %s | %s | %s | %.2f | %.2f | %.2f | %.2f | %.2f | %.1f times |\n", method.name,
                            type.name, holes ? "holes" : "", separable, general, warp, mapped, sized,
                            std::min(warp, mapped) / separable);
            }
}

// Colours of four channels. OpenCV mixes them without regard to their opacity.
void colors() {
    std::puts("\n| colours | opaque | half transparent | remap |\n|---|---|---|---|");
    const struct {
        const char* name;
        rstResamplingTypes own;
        int cv;
    } methods[] = {{"bilinear", ResampleBilinear, cv::INTER_LINEAR}, {"cubic", ResampleCubic, cv::INTER_CUBIC}};
    const Ref<IPixelBlock> source = sourceOf(PT_U32, false),
                           target = newPixelBlock({1, targetSize, targetSize, PT_U32});
    const auto view = planeOf(source.get(), 0).as<uint32_t>();
    // Repeats the low byte in the two above it, which makes a grey: 0x78 becomes 0x787878. Nothing
    // carries over, as the values of sourceOf() stay below 256.
    for (size_t i = 0; i < view.size(); ++i) view.pixels[i] *= 0x010101;
    std::vector<double> points = places(false);
    for (const auto& method : methods) {
        const auto resampler = create<IRGB32PixelResampler>(classes::RGB32PixelResampler);
        check(resampler->put_ResamplingMethod(method.own));
        std::printf("| %s |", method.name);
        for (const uint32_t opacity : {0xFF000000u, 0x80000000u}) {
            // Replaces the top byte and keeps the colour, so 0x787878 becomes 0x80787878 in the
            // second round. The remap column then runs on what that round left.
            for (size_t i = 0; i < view.size(); ++i) view.pixels[i] = (view.pixels[i] & 0xFFFFFF) | opacity;
            std::printf(" %.2f |", measure(double{targetSize} * targetSize, [&] {
                            check(resampler->Resample(0, 0, targetSize, targetSize, points.data(), 0, 0, 1, 1,
                                                      source.get(), target.get()));
                        }));
        }
        std::printf(" %.2f |\n", remap({view.pixels, view.valid, sourceSize, sourceSize, PT_U32}, false, method.cv));
    }
}

// A raster made four times smaller, with and without smoothing it first; in nanoseconds a source pixel.
void reduction() {
    std::puts("\n| reduced by 4 | 8-bit | float |\n|---|---|---|");
    std::vector<double> points;
    // The centres of groups of four pixels, as a separable list: point 0 is at 2, -2 and point 511
    // at 2046, -2046. Each lies on the edge between two pixels, so plain bilinear mixes the middle
    // 2 x 2 pixels of each 4 x 4 and passes over the rest.
    for (int i = 0; i < sourceSize / 4; ++i) points.insert(points.end(), {i * 4 + 2.0, -i * 4 - 2.0});
    const auto row = [&](const char* name, auto&& work) {
        std::printf("| %s |", name);
        for (const rstPixelType type : {PT_U8, PT_F32}) {
            const Ref<IPixelBlock> source = sourceOf(type, false),
                                   target = newPixelBlock({1, sourceSize / 4, sourceSize / 4, type});
            std::printf(" %.2f |", measure(double{sourceSize} * sourceSize, [&] { work(source.get(), target.get()); }));
        }
        std::puts("");
    };
    for (const rstResamplingTypes method : {ResampleBilinear, ResampleBilinearGaussBlur}) {
        const char* name = method == ResampleBilinear ? "bilinear" : "smoothed, then bilinear";
        row(name, [&](IPixelBlock* source, IPixelBlock* target) {
            const auto resampler = create<ISimplePixelResampler>(classes::SimplePixelResampler);
            check(resampler->put_ResamplingMethod(method));
            check(resampler->put_LinearScaling(VARIANT_TRUE));
            check(resampler->Resample(0, 0, sourceSize / 4, sourceSize / 4, points.data(), 0, 0, 1, 1, source, target));
        });
    }
    row("OpenCV: blur of 5 x 5, then resize", [](IPixelBlock* source, IPixelBlock*) {
        cv::Mat smooth, small;
        cv::GaussianBlur(imageOf(planeOf(source, 0)), smooth, {5, 5}, 1);
        cv::resize(smooth, small, {sourceSize / 4, sourceSize / 4}, 0, 0, cv::INTER_LINEAR);
    });
}

void majority() {
    const Ref<IPixelBlock> source = sourceOf(PT_U8, false);
    const double separable = own(source.get(), PT_U8, ResampleMajority, true);
    std::printf("\nMajority of 4 x 4 pixels: %.1f; ", separable);
    std::printf("GDAL's mode: %.1f\n", gdal(PT_U8, planeOf(source.get(), 0), false, GRA_Mode));
}

// Times single operations on whole planes with holes. row() makes new blocks for each type, so a
// work that changes its source doesn't disturb the next cell. Within a cell, though, each run
// meets the pixels as the run before left them.
void planes() {
    std::puts("\n| a plane of 2048 x 2048 | 8-bit | 16-bit | float |\n|---|---|---|---|");
    const rstPixelType types[] = {PT_U8, PT_U16, PT_F32};
    const auto row = [&](const char* name, auto&& work) {
        std::printf("| %s |", name);
        for (const rstPixelType type : types) {
            const Ref<IPixelBlock> source = sourceOf(type, true),
                                   target = newPixelBlock({1, sourceSize, sourceSize, type});
            std::printf(" %.3f |", measure(double{sourceSize} * sourceSize, [&] { work(source.get(), target.get()); }));
        }
        std::puts("");
    };
    row("memcpy", [](IPixelBlock* from, IPixelBlock* to) {
        const Plane a = planeOf(from, 0), b = planeOf(to, 0);
        std::memcpy(b.pixels, a.pixels, a.size() * static_cast<size_t>(bytesPerPixel(a.type)));
    });
    row("copy of a block (InitFrom)",
        [](IPixelBlock* from, IPixelBlock* to) { check(queryAs<IPixelBlock4>(to)->InitFrom(from, {})); });
    // The value 120 occurs in all three types: sin(0) is 0, so column 0 holds 120 plus a noise of
    // 0 to 7.
    row("NoData masked",
        [](IPixelBlock* from, IPixelBlock*) { check(queryAs<IPixelBlock3>(from)->Mask(Variant(120).get())); });
    row("valid pixels counted", [](IPixelBlock* from, IPixelBlock*) {
        // The store to a volatile keeps the compiler from dropping the counting as unused.
        [[maybe_unused]] static volatile size_t count;
        count = planeOf(from, 0).valid.countValid();
    });
    row("valid pixels changed by a kernel", [](IPixelBlock* from, IPixelBlock*) {
        visitPlane(planeOf(from, 0), [&](auto view) {
            // Halving and adding 60 draws the values towards 120, so they stay in range however
            // often this runs: 20 becomes 70, then 95, and 220 becomes 170, then 145.
            vectorized(
                [=] { view.forEachValid([](auto& value) { value = stored<decltype(value)>(value * 0.5 + 60); }); });
        });
    });
    // Shared by the next two rows, whose order matters: the first fills the block, the second
    // reads what its last type, float, left there.
    const Ref<IPixelBlock> doubles = newPixelBlock({1, sourceSize, sourceSize, PT_F64});
    row("converted to doubles",
        [&](IPixelBlock* from, IPixelBlock*) { convertPlane(planeOf(from, 0), planeOf(doubles.get(), 0)); });
    row("converted from doubles",
        [&](IPixelBlock*, IPixelBlock* to) { convertPlane(planeOf(doubles.get(), 0), planeOf(to, 0)); });
    const Ref<IPixelBlock> floats = newPixelBlock({1, sourceSize, sourceSize, PT_F32});
    row("converted to floats",
        [&](IPixelBlock* from, IPixelBlock*) { convertPlane(planeOf(from, 0), planeOf(floats.get(), 0)); });

    const double point = measure(1e5, [] {
        for (int i = 0; i < 100000; ++i) newPnt(i, i);
    });
    const double plain = measure(1e5, [] {
        for (int i = 0; i < 100000; ++i) {
            // The volatile pointer keeps the compiler from removing new and delete as a pair
            // without effect.
            auto* volatile pair = new double[8]{};
            delete[] pair;
        }
    });
    std::printf("\nA point made and released: %.0f ns; new and delete: %.0f ns\n", point, plain);
}

}  // namespace
}  // namespace vexa

// bench_pixel [resampling | colors | reduction | majority | planes]
int main(int count, char** names) {
    // Without an argument all benches run, otherwise just the one named. A name that matches none
    // runs nothing, and the program still ends with 0.
    const auto wanted = [&](const char* name) { return count < 2 || std::strcmp(names[1], name) == 0; };
    CPLSetConfigOption("GDAL_NUM_THREADS", "1");
    cv::setNumThreads(1);
    if (wanted("resampling")) vexa::resampling();
    if (wanted("colors")) vexa::colors();
    if (wanted("reduction")) vexa::reduction();
    if (wanted("majority")) vexa::majority();
    if (wanted("planes")) vexa::planes();
}
