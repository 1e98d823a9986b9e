// Pixel filters compared with OpenCV, GDAL and numpy, on one thread with pixels in memory. Prints a Markdown table with
// the best time of several runs in milliseconds.
//
//     bench_filters [SIZE [PART]]       of the square planes, 4096 without an argument; convolution, focal, lookup or
//     pansharpening

#include "bench/stopwatch.h"
#include "filter/test_block.h"
#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/com/safe_array.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/convert.h"

#include <vexa/focal_filters.h>
#include <vexa/pixel_filters.h>

#include <gdal_priv.h>
#include <gdalpansharpen.h>
#include <opencv2/imgproc.hpp>

#include <cstdio>
#include <cstdlib>
#include <random>

using namespace vexa;

namespace {

int runs = 7;

template<class Work> double milliseconds(Work&& work) { return bestSeconds(runs, work) * 1000; }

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
    std::printf("| %s | %s | %.2f | %.2f | %.2f (%s) | %.2f | %.2f |\n", work, type, whole, masked, peer, name,
                whole / peer, masked / peer);
    std::fflush(stdout);
}

// The same filter over a block without NoData and over one with it. Filters leave NoData at the edges and fill holes:
// each run gets the validity of the first.
std::pair<double, double> both(IPixelFilter* filter, int size, rstPixelType type, int planes = 1) {
    const auto take = [&](bool masked) {
        const Ref<IPixelBlock> block = randomBlock(size, planes, type, masked);
        std::vector<std::vector<uint8_t>> bits;
        for (const Plane& plane : planesOf(block.get()))
            bits.emplace_back(plane.valid.data(), plane.valid.data() + BitMask::bytesFor(plane.size()));
        const auto restore = [&] {
            for (size_t i = 0; i < bits.size(); ++i)
                std::ranges::copy(bits[i], planeOf(block.get(), static_cast<int>(i)).valid.data());
        };
        return bestSeconds(
                   runs, [&] { check(filter->Filter(block.get())); }, restore) *
               1000;
    };
    const double whole = take(false);
    return {whole, take(true)};
}

void convolution(int size) {
    // Kernels of the stock, and kernels of any numbers.
    const struct {
        int cells, stock;
        const char* name;
    } cases[] = {{3, 11, "smoothing"},   {5, 23, "smoothing"},   {9, 25, "smoothing"},  {3, 4, "gradient"},
                 {3, -1, "any numbers"}, {5, -1, "any numbers"}, {9, -1, "any numbers"}};
    for (const auto& [cells, stock, kind] : cases) {
        const auto filter = create<IRasterConvolutionFilter>(classes::RasterConvolutionFilter);
        cv::Mat kernel(cells, cells, CV_64F);
        cv::randu(kernel, 0, 1);
        kernel /= cv::sum(kernel)[0];
        SAFEARRAY* array = SafeArray::of(std::span<const double>(kernel.ptr<double>(), kernel.total())).detach();
        check(filter->PutKernel(&array));
        if (stock >= 0) {
            check(filter.query<IStockConvolutionFilter>()->put_KernelType(stock));
            check(filter->GetKernel(&array));
            std::ranges::copy(elementsOf<double>(array), kernel.ptr<double>());
        }
        SafeArrayDestroy(array);
        for (const auto& [name, type, cvs] : types) {
            const auto [whole, masked] = both(filter.query<IPixelFilter>().get(), size, type);
            cv::Mat source(size, size, cvs), result;
            cv::randu(source, 0, 200);
            const double peer = milliseconds([&] {
                cv::filter2D(source, result, -1, kernel, {-1, -1}, 0, cv::BORDER_REPLICATE);
            });
            const std::string text = std::to_string(cells) + " x " + std::to_string(cells) + ", " + kind;
            row(text.c_str(), name, whole, masked, peer, "OpenCV filter2D");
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

// A table for every value; `take` is of numpy, which also looks 16-bit pixels and whole floats up.
void lookup(int size) {
    for (const auto& [name, type, cvs] : types) {
        const auto filter = create<ILutFilter>(classes::LutFilter);
        check(filter->put_Size(256));
        cv::Mat table(1, 256, CV_8U);
        for (int i = 0; i < 256; ++i) {
            check(filter->put_Value(i, i * 7 % 256));
            table.at<uint8_t>(i) = static_cast<uint8_t>(i * 7 % 256);
        }
        const auto [whole, masked] = both(filter.query<IPixelFilter>().get(), size, type);
        double peer = 0;
        if (type == PT_U8) {
            cv::Mat source(size, size, cvs), result;
            cv::randu(source, 0, 200);
            peer = milliseconds([&] { cv::LUT(source, table, result); });
        } else {
            const std::string numpy =
                "/usr/bin/python3 -c 'import time, numpy as np; n = " + std::to_string(size) + "; t = np.dtype(\"" +
                (type == PT_U16 ? "u2" : "f4") + "\")\np = np.random.randint(0, 200, (n, n)).astype(t); " +
                "l = (np.arange(256) * 7 % 256).astype(t); b = 9e9\nfor i in range(7):\n s = time.perf_counter(); " +
                "np.take(l, p if t.kind == \"u\" else p.astype(np.int32)); b = min(b, time.perf_counter() - "
                "s)\nprint(b * 1e3)'";
            FILE* pipe = popen(numpy.c_str(), "r");
            if (!pipe || std::fscanf(pipe, "%lf", &peer) != 1) throw std::runtime_error("numpy gave no time");
            pclose(pipe);
        }
        row("lookup", name, whole, masked, peer, type == PT_U8 ? "OpenCV LUT" : "numpy take");
    }
}

// A panchromatic band in memory, on the grid that is asked for.
class Pan final : public Object<Pan, IRaster, IRasterProps> {
public:
    static constexpr Guid clsid{"5C0DE5A1-0000-4000-8000-000000000014"};
    static constexpr auto className = "Pan";
    Ref<IPixelBlock> pixels;

    HRESULT Read(IPnt*, IPixelBlock* block) override {
        return guarded([&] { convertPlane(planeOf(pixels.get(), 0), planeOf(block, 0)); });
    }
    HRESULT CreatePixelBlock(IPnt* size, IPixelBlock** block) override {
        return guarded([&] {
            const auto [width, height] = coordsOf(size);
            give(block, newPixelBlock({1, static_cast<int32_t>(width), static_cast<int32_t>(height),
                                       shapeOf(pixels.get()).type}));
        });
    }
    HRESULT get_PixelType(rstPixelType* type) override { return give(type, shapeOf(pixels.get()).type); }
    HRESULT get_NoDataValue(VARIANT* noData) override { return *noData = {}, S_OK; }
    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        return give(reference, Ref<ISpatialReference>());
    }
    HRESULT put_Width(int32_t) override { return S_OK; }
    HRESULT put_Height(int32_t) override { return S_OK; }
    HRESULT put_PixelType(rstPixelType) override { return S_OK; }
    HRESULT put_SpatialReference(ISpatialReference*) override { return S_OK; }
    HRESULT put_Extent(IEnvelope*) override { return S_OK; }
    HRESULT CreateCursor(IRasterCursor**) override { return E_NOTIMPL; }
    HRESULT get_ResampleMethod(rstResamplingTypes*) override { return E_NOTIMPL; }
    HRESULT put_ResampleMethod(rstResamplingTypes) override { return E_NOTIMPL; }
    HRESULT get_Width(int32_t*) override { return E_NOTIMPL; }
    HRESULT get_Height(int32_t*) override { return E_NOTIMPL; }
    HRESULT get_MapModel(IUnknown**) override { return E_NOTIMPL; }
    HRESULT put_MapModel(IUnknown*) override { return E_NOTIMPL; }
    HRESULT put_NoDataValue(VARIANT) override { return E_NOTIMPL; }
    HRESULT MeanCellSize(IPnt**) override { return E_NOTIMPL; }
    HRESULT get_IsInteger(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT get_Extent(IEnvelope**) override { return E_NOTIMPL; }
};

// Red, green, blue and infrared with the panchromatic band on the same grid, which both read from memory.
void pansharpening(int size) {
    GDALAllRegister();
    for (const auto& [name, type, cvs] : types) {
        if (type == PT_F32) continue;
        const auto filter = create<IPansharpeningFilter2>(classes::PansharpeningFilter);
        const Ref<Pan> pan = make<Pan>();
        pan->pixels = randomBlock(size, 1, type, false);
        check(filter->putref_PanchromaticRaster(pan.get()));
        check(filter->put_SharpeningMethod(SharpenBrovey));
        check(filter->PutWeights(1, 1, 1, 1));
        check(filter.query<IPixelFilter2>()->PrepareRaster(size, size,
                                                           newEnvelope({0, 0, 1.0 * size, 1.0 * size}).get()));
        check(filter.query<IPixelFilter2>()->PrepareBlock(newPnt(0, 0).get(), size, size));
        const auto [whole, masked] = both(filter.query<IPixelFilter>().get(), size, type, 4);

        const Ref<IPixelBlock> bands = randomBlock(size, 4, type, false);
        const GDALDataType pixels = type == PT_U8 ? GDT_Byte : GDT_UInt16;
        GDALDriver* memory = GetGDALDriverManager()->GetDriverByName("MEM");
        const auto datasetOf = [&](IPixelBlock* block) {
            GDALDataset* dataset = memory->Create("", size, size, 0, pixels, nullptr);
            double grid[] = {0, 1, 0, 0, 0, -1};
            dataset->SetGeoTransform(grid);
            for (const Plane& plane : planesOf(block)) {
                char pointer[64];
                pointer[CPLPrintPointer(pointer, plane.pixels, sizeof pointer)] = 0;
                const std::string option = std::string("DATAPOINTER=") + pointer;
                const char* options[] = {option.c_str(), nullptr};
                dataset->AddBand(pixels, const_cast<char**>(options));
            }
            return dataset;
        };
        GDALDataset *spectral = datasetOf(bands.get()), *fine = datasetOf(pan->pixels.get());
        GDALPansharpenOptions* options = GDALCreatePansharpenOptions();
        options->ePansharpenAlg = GDAL_PSH_WEIGHTED_BROVEY;
        options->eResampleAlg = GRIORA_NearestNeighbour;
        options->nWeightCount = options->nInputSpectralBands = options->nOutPansharpenedBands = 4;
        options->padfWeights = static_cast<double*>(CPLMalloc(4 * sizeof(double)));
        options->pahInputSpectralBands = static_cast<GDALRasterBandH*>(CPLMalloc(4 * sizeof(GDALRasterBandH)));
        options->panOutPansharpenedBands = static_cast<int*>(CPLMalloc(4 * sizeof(int)));
        for (int i = 0; i < 4; ++i) {
            options->padfWeights[i] = 0.25;
            options->pahInputSpectralBands[i] = spectral->GetRasterBand(i + 1);
            options->panOutPansharpenedBands[i] = i;
        }
        options->hPanchroBand = fine->GetRasterBand(1);
        options->nThreads = 1;
        const GDALPansharpenOperationH operation = GDALCreatePansharpenOperation(options);
        if (!operation) throw std::runtime_error("GDAL can't pansharpen");
        std::vector<uint16_t> result(size_t{4} * size * size);
        const double peer =
            milliseconds([&] { GDALPansharpenProcessRegion(operation, 0, 0, size, size, result.data(), pixels); });
        row("Brovey, 4 bands", name, whole, masked, peer, "GDAL");
        GDALDestroyPansharpenOperation(operation);
        GDALDestroyPansharpenOptions(options);
        GDALClose(spectral);
        GDALClose(fine);
    }
}

}  // namespace

int main(int count, char** arguments) {
    const int size = count > 1 ? std::atoi(arguments[1]) : 4096;
    if (size <= 1024) runs = 300;  // of a tenth of a millisecond, some of them
    cv::setNumThreads(1);
    std::printf(
        "| filter | pixels | ms | ms with NoData | peer, ms | ratio | ratio with NoData "
        "|\n|---|---|---|---|---|---|---|\n");
    const std::string only = count > 2 ? arguments[2] : "";
    if (only.empty() || only == "convolution") convolution(size);
    if (only.empty() || only == "focal") focal(size);
    if (only.empty() || only == "lookup") lookup(size);
    if (only.empty() || only == "pansharpening") pansharpening(size);
}
