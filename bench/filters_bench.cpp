// Pixel filters beside OpenCV, GDAL and numpy: one thread, pixels in memory, everybody the same. Prints a Markdown table of
// milliseconds, the best of several runs each.
//
//     bench_filters [SIZE [convolution | focal]]       of the square planes; 4096 without an argument

#include "filter/test_block.h"
#include "platform/com/safe_array.h"

#include <vexa/focal_filters.h>
#include <vexa/pixel_filters.h>

#include <opencv2/imgproc.hpp>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <random>

using namespace vexa;

namespace {

template<class Work>
double milliseconds(Work&& work) {
    double best = 1e9;
    for (int run = 0; run < 7; ++run) {
        const auto start = std::chrono::steady_clock::now();
        work();
        best =
            std::min(best, std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

struct Type {
    const char* name;
    rstPixelType ours;
    int cvs;
};
const Type types[] = {{"8-bit", PT_U8, CV_8U}, {"16-bit", PT_U16, CV_16U}, {"float", PT_F32, CV_32F}};

// NoData outside a scene that lies askew in its raster, and in the small clouds over it.
bool hasData(int x, int y, int size) {
    const double u = (x + 0.3 * y) / size, v = (y - 0.3 * x) / size;
    return u > 0.25 && u < 1.05 && v > -0.05 && v < 0.75 && (x / 64 * 7 + y / 64 * 13) % 41 != 0;
}

Ref<IPixelBlock> randomBlock(int size, int planes, rstPixelType type, bool masked) {
    const Ref<IPixelBlock> block = newPixelBlock({planes, size, size, type});
    std::mt19937 random(1);
    for (const Plane& plane : planesOf(block.get()))
        visitPlane(plane, [&](auto view) {
            for (size_t i = 0; i < view.size(); ++i)
                view.pixels[i] = static_cast<typename decltype(view)::Value>(random() % 200);
            for (int y = 0; masked && y < size; ++y)
                for (int x = 0; x < size; ++x) view.valid.put(view.index(x, y), hasData(x, y, size));
        });
    return block;
}

void row(const char* work, const char* type, double whole, double masked, double peer, const char* name) {
    std::printf("| %s | %s | %.1f | %.1f | %.1f (%s) | %.2f | %.2f |\n", work, type, whole, masked, peer, name,
                whole / peer, masked / peer);
    std::fflush(stdout);
}

// The same filter over a block without NoData and over one with it. NoData comes back for every run.
std::pair<double, double> both(IPixelFilter* filter, int size, rstPixelType type, int planes = 1) {
    const Ref<IPixelBlock> whole = randomBlock(size, planes, type, false),
                           masked = randomBlock(size, planes, type, true);
    return {milliseconds([&] { check(filter->Filter(whole.get())); }),
            milliseconds([&] { check(filter->Filter(masked.get())); })};
}

void convolution(int size) {
    for (const int cells : {3, 5, 9}) {
        cv::Mat kernel(cells, cells, CV_64F);
        cv::randu(kernel, 0, 1);
        kernel /= cv::sum(kernel)[0];
        const auto filter = create<IRasterConvolutionFilter>(classes::RasterConvolutionFilter);
        SAFEARRAY* array = SafeArray::of(std::span<const double>(kernel.ptr<double>(), kernel.total())).detach();
        check(filter->PutKernel(&array));
        SafeArrayDestroy(array);
        for (const auto& [name, type, cvs] : types) {
            const auto [whole, masked] = both(filter.query<IPixelFilter>().get(), size, type);
            cv::Mat source(size, size, cvs), result;
            cv::randu(source, 0, 200);
            const double peer = milliseconds([&] {
                cv::filter2D(source, result, -1, kernel, {-1, -1}, 0, cv::BORDER_REPLICATE);
            });
            row(("convolution " + std::to_string(cells) + " x " + std::to_string(cells)).c_str(), name, whole, masked,
                peer, "OpenCV filter2D");
        }
    }
}

// A window's statistic in place of each pixel; the peers have no NoData.
void focal(int size) {
    const struct {
        const char* name;
        vexaFocalStatistic statistic;
        int cells;
        void (*peer)(const cv::Mat&, cv::Mat&, int);
    } cases[] = {
        {"mean", FocalMean, 3,
         [](auto& in, auto& out, int n) {
             cv::blur(in, out, {n, n});
         }},
        {"mean", FocalMean, 25,
         [](auto& in, auto& out, int n) {
             cv::blur(in, out, {n, n});
         }},
        {"minimum", FocalMinimum, 3,
         [](auto& in, auto& out, int n) { cv::erode(in, out, cv::Mat::ones(n, n, CV_8U)); }},
        {"minimum", FocalMinimum, 25,
         [](auto& in, auto& out, int n) { cv::erode(in, out, cv::Mat::ones(n, n, CV_8U)); }},
        {"median", FocalMedian, 3, [](auto& in, auto& out, int n) { cv::medianBlur(in, out, n); }},
        {"median", FocalMedian, 5, [](auto& in, auto& out, int n) { cv::medianBlur(in, out, n); }},
    };
    for (const auto& c : cases) {
        const auto filter = create<IFocalStatisticsFilter2>(classes::FocalStatisticsFilter);
        check(filter->SetSize(c.cells, c.cells));
        check(filter->put_StatisticsType(c.statistic));
        for (const auto& [name, type, cvs] : types) {
            const auto [whole, masked] = both(filter.query<IPixelFilter>().get(), size, type);
            cv::Mat source(size, size, cvs), result;
            cv::randu(source, 0, 200);
            const double peer = milliseconds([&] { c.peer(source, result, c.cells); });
            const std::string cells = std::to_string(c.cells);
            row((std::string(c.name) + " " + cells + " x " + cells).c_str(), name, whole, masked, peer, "OpenCV");
        }
    }
}

}  // namespace

int main(int count, char** arguments) {
    const int size = count > 1 ? std::atoi(arguments[1]) : 4096;
    cv::setNumThreads(1);
    std::printf(
        "| filter | pixels | ms | ms with NoData | peer, ms | ratio | ratio with NoData "
        "|\n|---|---|---|---|---|---|---|\n");
    const std::string only = count > 2 ? arguments[2] : "";
    if (only.empty() || only == "convolution") convolution(size);
    if (only.empty() || only == "focal") focal(size);
}
