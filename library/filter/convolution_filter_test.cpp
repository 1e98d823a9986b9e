/*
 * Checks convolve on single planes, then the filter object that wraps it. The plane tests compare
 * results with sums worked out pixel by pixel, with rounding and clamping cases, and with the
 * values that NoData pixels are given. The filter tests each drive one object through a series of
 * calls, so their steps depend on the state left by earlier ones and can't be reordered freely.
 */
#include "filter/convolution.h"
#include "filter/test_block.h"
#include "filter/test_kernel.h"

#include <limits>
#include <random>

namespace vexa {
namespace {

// Reads the kernel through a flat array of count zeros, so a refused call gives back zeros. detach
// hands the array over to this function, which therefore has to destroy it, after the values have
// been copied out.
Kernel kernelOf(const Ref<IRasterConvolutionFilter>& filter, size_t count, HRESULT answer = S_OK) {
    SAFEARRAY* array = SafeArray::of(std::span<const double>(Kernel(count))).detach();
    EXPECT_EQ(filter->GetKernel(&array), answer);
    const auto values = elementsOf<double>(array);
    Kernel kernel(values.begin(), values.end());
    SafeArrayDestroy(array);
    return kernel;
}
// Returns columns, rows, centre column and centre row, in that order.
std::vector<int32_t> windowOf(const Ref<IRasterConvolutionFilter>& filter) {
    int32_t columns = 0, rows = 0, column = 0, row = 0;
    check(filter->GetSize(&columns, &rows));
    check(filter->GetCenterPosition(&column, &row));
    return {columns, rows, column, row};
}

TEST(Convolution, AddsUpEveryWindow) {
    // The fixed seed repeats the same sequence of random numbers on every run.
    std::mt19937 random(3);
    // The windows include ones with the centre in a corner or on an edge, one of a single cell,
    // and one of 3 x 3 on a plane 2 pixels wide, where no window fits and valid pixels have to
    // stay as they are.
    const struct {
        int32_t width, height;
        FilterWindow window;
        bool holes;
    } cases[] = {{300, 7, FilterWindow::centredOn(3, 3), false},
                 {70, 12, {5, 5, 4, 4}, false},
                 {41, 9, FilterWindow::centredOn(5, 3), true},
                 {20, 20, FilterWindow::centredOn(9, 9), true},
                 {30, 5, {1, 4, 0, 3}, true},
                 {64, 3, {1, 1, 0, 0}, true},
                 {2, 9, FilterWindow::centredOn(3, 3), true}};
    for (const auto& [width, height, window, holes] : cases) {
        Convolution convolution{window};
        // The weights run from -0.405 to 0.585 in steps of 0.01. The odd half step means that none
        // of them is 0.
        for (int i = 0; i < window.columns * window.rows; ++i)
            convolution.cells.push_back(static_cast<double>(random() % 100) / 100 - 0.405);
        // Cases with holes get one zero weight as well. For the window of a single cell it is the
        // only weight, so each valid result there is the bias alone: 5.25, or 5 in integer types.
        if (holes) convolution.cells[0] = 0;
        convolution.bias = 5.25;
        for (const rstPixelType type : realTypes) {
            Pixels pixels;
            // Values stay below 128, so they fit even a signed 8-bit type. In cases with holes
            // about one pixel in eight is NoData.
            for (int32_t i = 0; i < width * height; ++i)
                pixels.emplace_back(static_cast<double>(random() % 128), !holes || random() % 8 != 0);
            const Ref<IPixelBlock> block = newBlock(type, width, {pixels});
            convolve(planeOf(block.get(), 0), convolution);
            const Pixels results = pixelsOf(block.get());

            // The expected sums use the filled values. A kernel that copies its centre shows which values NoData pixels
            // were given.
            Convolution filling{window, Kernel(convolution.cells.size())};
            filling.cells[static_cast<size_t>(window.row * window.columns + window.column)] = 1;
            const Ref<IPixelBlock> filled = newBlock(type, width, {pixels});
            convolve(planeOf(filled.get(), 0), filling);
            const Pixels sources = pixelsOf(filled.get());
            // Types of 1, 2 and 4 bits are expected to clamp at the range of PT_U8, not at that of
            // their own few bits.
            const ValueRange range = rangeOf(type == PT_U1 || type == PT_U2 || type == PT_U4 ? PT_U8 : type);
            for (int32_t y = 0; y < height; ++y)
                for (int32_t x = 0; x < width; ++x) {
                    const auto i = static_cast<size_t>(y * width + x);
                    // NoData pixels have to stay NoData even though they were given a value. That
                    // value isn't compared with a sum, but it does count in the windows of its
                    // neighbours.
                    ASSERT_EQ(results[i].valid, pixels[i].valid);
                    if (!pixels[i].valid) continue;
                    // Filling must leave valid pixels alone, or the sums expected below would
                    // start from wrong sources.
                    ASSERT_EQ(sources[i], pixels[i]);
                    const int32_t left = x - window.column, top = y - window.row;
                    // A pixel whose window crosses an edge of the plane keeps its value, without
                    // weights or bias.
                    double expected = pixels[i].value;
                    if (left >= 0 && top >= 0 && left + window.columns <= width && top + window.rows <= height) {
                        expected = convolution.bias;
                        for (int32_t r = 0; r < window.rows; ++r)
                            for (int32_t c = 0; c < window.columns; ++c)
                                expected += convolution.cells[static_cast<size_t>(r * window.columns + c)] *
                                            sources[static_cast<size_t>((top + r) * width + left + c)].value;
                        // Adding 0.5 and taking the floor rounds -2.5 to -2, where std::round
                        // would give -3.
                        if (isInteger(type))
                            expected = std::clamp(std::floor(expected + 0.5), range.minimum, range.maximum);
                    }
                    // PT_F32 results are rounded to single precision, so they need the wider
                    // tolerance.
                    ASSERT_NEAR(results[i].value, expected, type == PT_F32 ? 1e-4 : 1e-9)
                        << type << " at " << x << ", " << y;
                }
        }
    }
}

TEST(Convolution, RoundsHalvesUpAndStaysInRange) {
    const double nan = std::numeric_limits<double>::quiet_NaN(), infinity = std::numeric_limits<double>::infinity();
    // Each case is one pixel under one weight. 255 x 0.5 = 127.5 gives 128, and 5 x -0.5 = -2.5
    // gives -2, since halves go up and not away from zero. 30000 x -2 = -60000 stops at -32768.
    // Floating-point types clamp too: 3e38 x 2 ends at the greatest float, not at infinity. NaN
    // stays NaN in PT_F32 but becomes the maximum in PT_S32.
    const struct {
        rstPixelType type;
        double value, weight, bias, result;
    } cases[] = {{PT_U8, 255, 0.5, 0, 128},
                 {PT_U8, 1, 0, 254.5, 255},
                 {PT_U8, 3, 100, 0, 255},
                 {PT_U8, 1, -0.4, 0, 0},
                 {PT_U8, 1, -5, 0, 0},
                 {PT_S8, 5, -0.5, 0, -2},
                 {PT_S8, 1, -2.6, 0, -3},
                 {PT_S16, 30000, -2, 0, -32768},
                 {PT_U32, 4294967295, 1, 0, 4294967295},
                 {PT_U32, 4294967295, 2, 0, 4294967295},
                 {PT_S32, -2147483648, 1, 0, -2147483648},
                 {PT_S32, 1, nan, 0, 2147483647},
                 {PT_F32, 1, 2.5, 0, 2.5},
                 {PT_F32, 3e38, 2, 0, std::numeric_limits<float>::max()},
                 {PT_F32, nan, 1, 0, nan},
                 {PT_F64, infinity, -1, 0, std::numeric_limits<double>::lowest()}};
    for (const auto& [type, value, weight, bias, result] : cases) {
        const Ref<IPixelBlock> block = newBlock(type, {value});
        convolve(planeOf(block.get(), 0), {FilterWindow{}, {weight}, bias});
        EXPECT_EQ(pixelsOf(block.get()), Pixels{result}) << type << ": " << value << " x " << weight;
    }
}

TEST(Convolution, FillsNoDataFromItsNeighbours) {
    // Convolves with a weight of 1 at the centre and 0 elsewhere, so a sum is just the centre's
    // value. What differs afterwards is what the filling wrote into NoData pixels.
    const auto filled = [](int32_t width, const Pixels& pixels, FilterWindow window, bool singleRing) {
        const Ref<IPixelBlock> block = newBlock(PT_S16, width, {pixels});
        Convolution nothing{window, Kernel(static_cast<size_t>(window.columns * window.rows)), 0, false, singleRing};
        nothing.cells[static_cast<size_t>(window.row * window.columns + window.column)] = 1;
        convolve(planeOf(block.get(), 0), nothing);
        std::vector<double> values;
        for (const Pixel& pixel : pixelsOf(block.get())) values.push_back(pixel.value);
        return values;
    };
    const FilterWindow three = FilterWindow::centredOn(3, 3), five = FilterWindow::centredOn(5, 5);
    const Pixels row = {10, no(0), no(0), 20};
    // The plane is one row high, so no window of 3 x 3 fits, yet the gaps are filled. Here the 10
    // spreads over both of them.
    EXPECT_EQ(filled(4, row, three, false), (std::vector<double>{10, 10, 10, 20}));
    // With a single ring, each gap takes the value of the valid pixel beside it: 10 on the left
    // and 20 on the right.
    EXPECT_EQ(filled(4, row, three, true), (std::vector<double>{10, 10, 20, 20}));
    // The default window fills nothing, so the gaps keep their 0.
    EXPECT_EQ(filled(4, row, FilterWindow{}, false), (std::vector<double>{10, 0, 0, 20}));
    // In each pass, values spread by one pixel to the left and up, and by two to the right and down.
    const Pixels corner = {no(0), no(1), no(2), no(3), no(4), no(5), no(6), no(7), 9, no(8), no(8), no(8)};
    // The plane is 3 wide and 4 high, with its only valid pixel, the 9, at the end of the third
    // row. The window of 3 x 3 leaves the first row and the start of the second with their old
    // values; the one of 5 x 5 gets the 9 to every pixel.
    EXPECT_EQ(filled(3, corner, three, false), (std::vector<double>{0, 1, 2, 3, 9, 9, 9, 9, 9, 9, 9, 9}));
    EXPECT_EQ(filled(3, corner, five, false), (std::vector<double>{9, 9, 9, 9, 9, 9, 9, 9, 9, 9, 9, 9}));
    // Without a valid pixel there is nothing to spread, and the old values stay.
    EXPECT_EQ(filled(3, Pixels(6, no(4)), five, false), std::vector<double>(6, 4));
}

TEST(ConvolutionFilter, TakesKernelsOfAnyShape) {
    const auto filter = create<IRasterConvolutionFilter>(classes::RasterConvolutionFilter);
    EXPECT_EQ(windowOf(filter), (std::vector{3, 3, 1, 1}));
    // Without a kernel the filter answers S_FALSE and leaves the pixels alone, while methods that
    // need weights answer E_FAIL.
    EXPECT_EQ(filtered(filter, PT_U8, {1, 2}, S_FALSE), (Pixels{1, 2}));
    EXPECT_EQ(filter->Normalize(), E_FAIL);
    EXPECT_EQ(filter->ScaleKernel(2), E_FAIL);
    kernelOf(filter, 9, E_FAIL);
    // 15 values match neither the 9 cells of the window nor a square.
    put(filter, Kernel(15), E_INVALIDARG);
    put(filter, Kernel(25, 1));
    EXPECT_EQ(windowOf(filter), (std::vector{5, 5, 2, 2}));
    check(filter->SetSize(3, 2));
    EXPECT_EQ(filter->SetCenterPosition(3, 0), E_INVALIDARG);
    // The centre is moved to the corner so that the next kernel can show that it goes back to the
    // middle, column 1 and row 1.
    check(filter->SetCenterPosition(0, 0));
    put(filter, {1, 2, 3, 4, 5, 6});
    EXPECT_EQ(windowOf(filter), (std::vector{3, 2, 1, 1}));

    // An array indexed by (row, column), in which the row varies fastest.
    const SAFEARRAYBOUND bounds[] = {{2, 0}, {3, 5}};
    SAFEARRAY* table = SafeArrayCreate(VT_R8, 2, bounds);
    check(filter->GetKernel(&table));
    const auto cells = elementsOf<double>(table);
    // The rows are 1 2 3 and 4 5 6. Reading down the columns gives 1 4, 2 5 and 3 6.
    EXPECT_EQ(Kernel(cells.begin(), cells.end()), (Kernel{1, 4, 2, 5, 3, 6}));
    check(filter->SetSize(4, 4));
    // The refused call leaves the table as it was, so PutKernel can use it below to bring back the
    // kernel of 3 x 2.
    EXPECT_EQ(filter->GetKernel(&table), E_INVALIDARG);
    EXPECT_EQ(kernelOf(filter, 16), (Kernel{1, 2, 3, 0, 4, 5, 6, 0, 0, 0, 0, 0, 0, 0, 0, 0}));
    check(filter->PutKernel(&table));
    EXPECT_EQ(kernelOf(filter, 6), (Kernel{1, 2, 3, 4, 5, 6}));
    SafeArrayDestroy(table);
    // The weights add up to 21, so dividing by 21 and multiplying by 42 doubles each of them.
    check(filter->Normalize());
    check(filter->ScaleKernel(42));
    EXPECT_EQ(kernelOf(filter, 6), (Kernel{2, 4, 6, 8, 10, 12}));

    const Ref<IPixelBlock> complexBlock = newBlock(PT_CF32, {complex(1, 2)});
    EXPECT_EQ(filter.query<IPixelFilter>()->Filter(complexBlock.get()), E_FAIL);
    // A negative size is accepted and drops the kernel, after which the filter reaches no
    // neighbouring pixels.
    check(filter->SetSize(-3, -3));
    EXPECT_EQ(reachOf(filter.query<IPixelFilter>().get()), FilterReach{});
}

TEST(ConvolutionFilter, HasAStockOfKernels) {
    const auto filter = create<IRasterConvolutionFilter>(classes::RasterConvolutionFilter);
    const auto stock = filter.query<IStockConvolutionFilter>();
    int32_t type = 0;
    VARIANT_BOOL normalized = VARIANT_TRUE;
    // An unknown type is accepted even without a kernel. Nothing is normalized then, and
    // normalized starts as true to show that the getter really writes it.
    EXPECT_EQ(stock->put_KernelType(30), S_OK);
    check(filter->get_IsNormalized(&normalized));
    EXPECT_FALSE(normalized);
    const double sums[] = {0, 0, 0, 0, 0, 0, 0, 0, 0,     0,  1,   16,   60,
                           1, 1, 0, 1, 0, 0, 1, 1, 1.823, 16, 256, 4096, 65536};
    for (int32_t i = 0; i < 26; ++i) {
        const auto& [size, cells] = StockConvolutionKernels[i];
        double sum = 0;
        // The sum covers all 81 places, so a stray weight behind the first size * size would show
        // up here.
        for (const double cell : cells) sum += cell;
        EXPECT_NEAR(sum, sums[i], 1e-12) << i;
        check(stock->put_KernelType(i));
        EXPECT_EQ(windowOf(filter), (std::vector{size, size, size / 2, size / 2}));
        const Kernel kernel = kernelOf(filter, static_cast<size_t>(size * size));
        // Selecting a stock kernel normalizes it: weights are divided by their sum, or left as
        // they are if that is 0.
        for (size_t k = 0; k < kernel.size(); ++k)
            ASSERT_NEAR(kernel[k], cells[k] / (sums[i] == 0 ? 1 : sums[i]), 1e-15) << i;
    }
    // Each gradient kernel gives its greatest positive value on a ramp in the direction of its name.
    const struct {
        ConvolutionKernel kernel;
        int right, down;
    } gradients[] = {{GradientDown, 0, 1},    {GradientRight, 1, 0},     {GradientLeft, -1, 0},
                     {GradientUp, 0, -1},     {GradientDownLeft, -1, 1}, {GradientDownRight, 1, 1},
                     {GradientDownToo, 0, 1}, {GradientRightToo, 1, 0}};
    // across is the kernel's response to values that grow by 1 per column, along to values that
    // grow by 1 per row. For GradientDown, with rows -1 -2 -1, 0 0 0 and 1 2 1, across is 0 and
    // along is 4 + 4 = 8. A response has to be 0 exactly where the direction has no part, and
    // otherwise share its sign.
    for (const auto& [kernel, right, down] : gradients) {
        double across = 0, along = 0;
        for (int k = 0; k < 9; ++k) {
            across += StockConvolutionKernels[kernel].cells[k] * (k % 3 - 1);
            along += StockConvolutionKernels[kernel].cells[k] * (k / 3 - 1);
        }
        EXPECT_TRUE(across * right >= 0 && along * down >= 0 && (across != 0) == (right != 0) &&
                    (along != 0) == (down != 0))
            << kernel;
    }
    check(stock->put_KernelType(GradientDown));
    // Scaling keeps the stock type, so setting that type again returns early and the doubled
    // weights remain. Another type in between makes the stock weights load afresh.
    check(filter->ScaleKernel(2));
    check(stock->put_KernelType(GradientDown));  // this type is already set
    EXPECT_EQ(kernelOf(filter, 9), (Kernel{-2, -4, -2, 0, 0, 0, 2, 4, 2}));
    check(stock->put_KernelType(OwnKernel));
    check(stock->put_KernelType(GradientDown));
    EXPECT_EQ(kernelOf(filter, 9), (Kernel{-1, -2, -1, 0, 0, 0, 1, 2, 1}));
    check(filter->put_InPlace(VARIANT_TRUE));
    check(stock->get_KernelType(&type));
    EXPECT_EQ(type, -1);

    // In place, the right sum includes the result of the left one.
    check(filter->SetSize(3, 1));
    put(filter, {1, 1, 1});
    // The NoData pixel is given the 3 to its left. The second pixel becomes 1 + 2 + 3 = 6, the
    // third 6 + 3 + 3 = 12, and the fifth 3 + 5 + 6 = 14. The NoData pixel gets no sum, and the
    // windows of the two end pixels don't fit.
    EXPECT_EQ(filtered(filter, PT_S32, {1, 2, 3, no(4), 5, 6}), (Pixels{1, 6, 12, no(3), 14, 6}));
}

}  // namespace
}  // namespace vexa
