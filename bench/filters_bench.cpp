// Pixel filters with pixels in memory, compared with OpenCV on one thread: bench_filters [pixels a side]. The peers know
// no NoData.
#include "bench/made_rasters.h"
#include "bench/measure.h"
#include "bench/opencv_images.h"
#include "platform/com/activation.h"
#include "platform/com/safe_array.h"
#include "platform/raster_core/block_planes.h"

#include <vexa/focal_filters.h>
#include <vexa/pixel_filters.h>

#include <opencv2/imgproc.hpp>

#include <cstdlib>
#include <functional>

using namespace vexa;

namespace {

using Peer = std::function<void(const cv::Mat& from, cv::Mat& to)>;

// Both are set in main before the first comparison, and the functions below read them.
int size = 4096, runs = 7;

// Filters leave NoData at the edges and fill holes, so each run gets the validity of the first.
double filterSeconds(IPixelFilter* filter, IPixelBlock* block) {
    // The mask is copied aside and put back by the second function given to bestSeconds, outside
    // the measured work. Pixels aren't put back: they stay as the last run left them, which is why
    // compare() fills the plane again between its two measurements.
    const Plane plane = planeOf(block, 0);
    const std::vector<uint8_t> bits(plane.mask.data(), plane.mask.data() + BitMask::bytesFor(plane.size()));
    return bestSeconds(
        runs, [&] { check(filter->Filter(block)); }, [&] { std::ranges::copy(bits, plane.mask.data()); });
}

// Runs the filter and its peer on the same made pixels for each type, first with all of them valid
// and then with holes. The peer has a single time, as it has no notion of validity.
void compare(const std::string& work, const Ref<IPixelFilter>& filter, const Peer& peer,
             std::span<const MeasuredType> types = measuredTypes) {
    for (const auto& [name, type, opencv] : types) {
        const Ref<IPixelBlock> block = newPixelBlock({1, size, size, type});
        const Plane plane = planeOf(block.get(), 0);
        fillPlane(plane);
        // The clone gives OpenCV pixels of its own, which stay unchanged when our filter rewrites
        // the block in place.
        const cv::Mat image = imageOf(plane).clone();
        cv::Mat result;
        const double theirs = bestSeconds(runs, [&] { peer(image, result); });
        const double whole = filterSeconds(filter.get(), block.get());
        // The first measurement has changed the pixels and perhaps their validity, so the plane is
        // filled afresh before holes are made in it.
        fillPlane(plane);
        makeHoles(plane);
        const double withHoles = filterSeconds(filter.get(), block.get());
        printRow(work + ", " + name, {whole, withHoles}, {theirs});
    }
}

// Kernels of the stock, and kernels of any numbers.
void convolve() {
    struct Case {
        int cells, stock;
        const char* name;
    };
    // A stock number of -1 means that the random kernel is used as it is; other numbers choose a
    // kernel of the stock with the same count of cells.
    for (const auto& [cells, stock, name] : {Case{3, 11, "smoothing"},
                                             {5, 23, "smoothing"},
                                             {9, 25, "smoothing"},
                                             {3, 4, "gradient"},
                                             {3, -1, "any numbers"},
                                             {5, -1, "any numbers"},
                                             {9, -1, "any numbers"}}) {
        const auto filter = create<IRasterConvolutionFilter>(classes::RasterConvolutionFilter);
        cv::Mat kernel(cells, cells, CV_64F);
        cv::randu(kernel, 0, 1);
        // Dividing by the sum makes the weights add up to 1, so results stay in the range of the
        // pixels.
        kernel /= cv::sum(kernel)[0];
        // Detaching hands the array over to this function, which therefore destroys it below.
        SAFEARRAY* array = SafeArray::of(std::span<const double>(kernel.ptr<double>(), kernel.total())).detach();
        check(filter->PutKernel(&array));
        if (stock >= 0) {
            // A stock kernel replaces the random one just put. Its numbers are read back into the
            // matrix, so that OpenCV convolves with the same weights as our filter.
            check(filter.query<IStockConvolutionFilter>()->put_KernelType(stock));
            check(filter->GetKernel(&array));
            std::ranges::copy(elementsOf<double>(array), kernel.ptr<double>());
        }
        SafeArrayDestroy(array);
        compare(std::to_string(cells) + " x " + std::to_string(cells) + ", " + name, filter.query<IPixelFilter>(),
                [&](const cv::Mat& from, cv::Mat& to) {
                    // The -1 keeps the pixel type of the source, the anchor (-1, -1) is the
                    // kernel's centre, and edge pixels are repeated beyond the border.
                    cv::filter2D(from, to, -1, kernel, {-1, -1}, 0, cv::BORDER_REPLICATE);
                });
    }
}

// A window's statistic in place of each pixel.
void summarize() {
    // These lambdas capture nothing, so they convert to the plain function pointer in Case; the
    // window's size is therefore passed as an argument.
    const auto mean = [](const cv::Mat& from, cv::Mat& to, int cells) { cv::blur(from, to, {cells, cells}); };
    const auto minimum = [](const cv::Mat& from, cv::Mat& to, int cells) {
        // Erosion with a rectangle of ones takes the minimum over the whole window.
        cv::erode(from, to, cv::Mat::ones(cells, cells, CV_8U));
    };
    const auto median = [](const cv::Mat& from, cv::Mat& to, int cells) { cv::medianBlur(from, to, cells); };
    struct Case {
        const char* name;
        vexaFocalStatistic statistic;
        int cells;
        void (*peer)(const cv::Mat&, cv::Mat&, int);
    };
    // The median stops at 5 x 5, because cv::medianBlur accepts larger windows for 8-bit images
    // only.
    for (const Case& one : {Case{"mean", FocalMean, 3, mean}, Case{"mean", FocalMean, 25, mean},
                            Case{"minimum", FocalMinimum, 3, minimum}, Case{"minimum", FocalMinimum, 25, minimum},
                            Case{"median", FocalMedian, 3, median}, Case{"median", FocalMedian, 5, median}}) {
        const auto filter = create<IFocalStatisticsFilter2>(classes::FocalStatisticsFilter);
        check(filter->SetSize(one.cells, one.cells));
        check(filter->put_StatisticsType(one.statistic));
        const std::string cells = std::to_string(one.cells);
        // The lambda holds the case by reference, which is enough because compare() calls it
        // before it returns.
        compare(std::string(one.name) + " " + cells + " x " + cells, filter.query<IPixelFilter>(),
                [&](const cv::Mat& from, cv::Mat& to) { one.peer(from, to, one.cells); });
    }
}

void lookUp() {
    const auto filter = create<ILutFilter>(classes::LutFilter);
    cv::Mat table(1, 256, CV_8U);
    check(filter->put_Size(256));
    // Both tables get the same entries: for example, 100 becomes 700 % 256 = 188.
    for (int i = 0; i < 256; ++i) {
        check(filter->put_Value(i, i * 7 % 256));
        table.at<uint8_t>(i) = static_cast<uint8_t>(i * 7 % 256);
    }
    // cv::LUT with 256 entries needs 8-bit pixels, so the comparison is limited to the first of
    // the measured types.
    compare(
        "lookup", filter.query<IPixelFilter>(), [&](const cv::Mat& from, cv::Mat& to) { cv::LUT(from, table, to); },
        std::span(measuredTypes).first(1));
}

}  // namespace

int main(int count, char** words) {
    if (count > 1) size = std::atoi(words[1]);
    // The number of runs depends on the size, so it is chosen after the argument has been read.
    if (size <= 1024) runs = 300;  // some of them take a tenth of a millisecond
    cv::setNumThreads(1);
    printHead({"ours", "with NoData"}, {"OpenCV"});
    convolve();
    summarize();
    lookUp();
}
