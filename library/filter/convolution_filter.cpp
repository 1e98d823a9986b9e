// RasterConvolutionFilter: the convolution with a kernel of the caller or a stock kernel.
#include "filter/convolution.h"

#include "platform/com/safe_array.h"

#include <vexa/pixel_filters.h>

#include <cmath>
#include <numeric>

namespace vexa {
namespace {

// Keeps a window, its weights and a few settings, and hands them to convolve for each plane. The
// weights are either absent or as many as the window has cells, and setWindow keeps the two in
// step. SetSize, SetCenterPosition, PutKernel and put_InPlace set stockKernel_ to -1, so that the
// stock type used before can be loaded again afterwards.
class RasterConvolutionFilter final
    : public Object<RasterConvolutionFilter, FilterOf<RasterConvolutionFilter>, IRasterConvolutionFilter,
                    IStockConvolutionFilter, IRasterConvolutionFilterImpl> {
public:
    static constexpr Guid clsid = classes::RasterConvolutionFilter;
    static constexpr auto className = "RasterConvolutionFilter";

    RasterConvolutionFilter() { window = FilterWindow::centredOn(3, 3); }

    HRESULT GetSize(int32_t* columns, int32_t* rows) override { return BasicFilter::GetSize(columns, rows); }
    HRESULT GetCenterPosition(int32_t* column, int32_t* row) override {
        return BasicFilter::GetCenterPosition(column, row);
    }

    HRESULT SetSize(int32_t columns, int32_t rows) override {
        return guarded([&] {
            setWindow(columns, rows);
            stockKernel_ = -1;
            changed();
        });
    }
    HRESULT SetCenterPosition(int32_t column, int32_t row) override {
        if (column < 0 || row < 0 || column >= window.columns || row >= window.rows) return E_INVALIDARG;
        window.column = column;
        window.row = row;
        stockKernel_ = -1;
        return changed();
    }
    HRESULT PutKernel(SAFEARRAY** kernel) override {
        if (!kernel || !*kernel) return E_POINTER;
        return guarded([&] {
            const SAFEARRAY& array = **kernel;
            const std::span<const double> values = elementsOf<double>(&array);
            const auto count = static_cast<int64_t>(values.size());
            int32_t columns = window.columns, rows = window.rows;
            // A SAFEARRAY descriptor lists its bounds from the last dimension to the first, so
            // bounds[0] belongs to the columns and bounds[1] to the rows.
            if (array.dimensions == 2) {
                rows = static_cast<int32_t>(array.bounds[1].count);
                columns = static_cast<int32_t>(array.bounds[0].count);
            } else if (array.dimensions == 1 && count != int64_t{columns} * rows) {
                // A flat array with as many values as the window has cells keeps the window's
                // shape; otherwise a square is tried. 25 values give 5 x 5, while 15 give 3 x 3,
                // which the next check refuses because 9 isn't 15.
                columns = rows = static_cast<int32_t>(std::sqrt(static_cast<double>(count)));
            }
            // This check precedes every change, so a refused array leaves the kernel as it was.
            // The product is 64-bit because two 32-bit counts could overflow.
            if (array.dimensions > 2 || int64_t{columns} * rows != count)
                fail(E_INVALIDARG, "The array isn't of the kernel's size.");
            // cellAt works with the new window, so the window is set before the weights are
            // stored. This also puts the centre back in the middle.
            setWindow(columns, rows);
            // setWindow leaves cells_ empty if there were no weights before, so room for a first
            // kernel is made here.
            if (count > 0) cells_.resize(values.size());
            for (size_t i = 0; i < values.size(); ++i) cells_[cellAt(i, array.dimensions == 2)] = values[i];
            stockKernel_ = -1;
            isNormalized_ = VARIANT_FALSE;
            changed();
        });
    }
    HRESULT GetKernel(SAFEARRAY** kernel) override {
        if (!kernel || !*kernel) return E_POINTER;
        return guarded([&] {
            needKernel();
            const SAFEARRAY& array = **kernel;
            const std::span<double> values = elementsOf<double>(&array);
            // The caller supplies the array and only its elements are written. With two
            // dimensions, rows and columns must both match; for a flat array the number of values
            // is enough.
            const bool fits = array.dimensions == 2 ? array.bounds[1].count == static_cast<uint32_t>(window.rows) &&
                                                          array.bounds[0].count == static_cast<uint32_t>(window.columns)
                                                    : array.dimensions == 1 && values.size() == cells_.size();
            if (!fits) fail(E_INVALIDARG, "The array isn't of the kernel's size.");
            for (size_t i = 0; i < values.size(); ++i) values[i] = cells_[cellAt(i, array.dimensions == 2)];
        });
    }
    FILTER_SETTING(double, Bias, bias_);
    HRESULT put_InPlace(VARIANT_BOOL inPlace) override {
        inPlace_ = inPlace;
        stockKernel_ = -1;
        return changed();
    }
    HRESULT get_InPlace(VARIANT_BOOL* inPlace) override { return give(inPlace, inPlace_); }
    HRESULT Normalize() override {
        return guarded([&] {
            needKernel();
            const double sum = std::accumulate(cells_.begin(), cells_.end(), 0.0);
            // Weights that add up to 0, as in a gradient kernel, can't be scaled to a sum of 1 and
            // stay as they are. The kernel counts as normalized all the same.
            if (sum != 0)
                for (double& cell : cells_) cell /= sum;
            isNormalized_ = VARIANT_TRUE;
            changed();
        });
    }
    HRESULT get_IsNormalized(VARIANT_BOOL* normalized) override { return give(normalized, isNormalized_); }
    HRESULT ScaleKernel(double factor) override {
        return guarded([&] {
            needKernel();
            for (double& cell : cells_) cell *= factor;
            changed();
        });
    }

    // An unknown type keeps the present kernel and only normalizes it.
    HRESULT put_KernelType(int32_t type) override {
        // Setting the present type again changes nothing, so weights that were scaled in the
        // meantime stay scaled.
        if (type == stockKernel_) return S_OK;
        return guarded([&] {
            if (type >= 0 && type < static_cast<int32_t>(std::size(StockConvolutionKernels))) {
                const auto& [size, cells] = StockConvolutionKernels[type];
                setWindow(size, size);
                // A stock kernel has 81 places but uses the first size * size of them, so 9 for a
                // size of 3.
                cells_.assign(cells, cells + size * size);
            }
            stockKernel_ = type;
            changed();
            // Type -1 leaves the weights alone. Normalize fails without a kernel, so it is skipped
            // then and an unknown type still succeeds.
            if (type != -1 && !cells_.empty()) check(Normalize());
        });
    }
    HRESULT get_KernelType(int32_t* type) override { return give(type, stockKernel_); }
    FILTER_SETTING(VARIANT_BOOL, FillSingleRing, fillSingleRing_);

protected:
    // A kernel whose weights add up to 1 gives means, which keep the scale of the values; differences and sums don't.
    // The tolerance allows for hosts that round 1/9 to 0.11.
    Kept keptMeaning() const override {
        // Nine weights of 0.11 add up to 0.99, which is 0.01 off and passes. A filter without a
        // kernel changes no pixels, so it keeps the values whatever the bias.
        const double sum = std::accumulate(cells_.begin(), cells_.end(), 0.0);
        return cells_.empty() || (bias_ == 0 && std::abs(sum - 1) < 0.02) ? Kept::values : Kept::role;
    }
    std::optional<HRESULT> resultIfIdle(int32_t, rstPixelType) override {
        return cells_.empty() ? std::optional(S_FALSE) : std::nullopt;
    }
    void filterPlane(const Plane& plane, int32_t) override {
        // The comparisons with 0 turn each VARIANT_BOOL into a bool, which list initialization
        // wouldn't do implicitly because it narrows.
        convolve(plane, {window, cells_, bias_, inPlace_ != 0, fillSingleRing_ != 0});
    }

private:
    void needKernel() const {
        if (cells_.empty()) fail(E_FAIL, "The filter has no kernel.");
    }
    // Resizes the kernel. Present weights keep their row and column; new ones are 0.
    void setWindow(int32_t columns, int32_t rows) {
        // The old weights are located with the old window, so window is replaced last. From 3 x 2
        // to 4 x 4, the rows 1 2 3 and 4 5 6 become 1 2 3 0 and 4 5 6 0, followed by two rows of
        // zeros. A size of 0 or less drops the weights.
        std::vector<double> cells;
        if (!cells_.empty() && columns > 0 && rows > 0) {
            const auto width = static_cast<size_t>(columns), oldWidth = static_cast<size_t>(window.columns);
            cells.resize(width * static_cast<size_t>(rows));
            for (size_t row = 0; row < static_cast<size_t>(std::min(rows, window.rows)); ++row)
                std::copy_n(&cells_[row * oldWidth], std::min(width, oldWidth), &cells[row * width]);
        }
        cells_ = std::move(cells);
        window = FilterWindow::centredOn(columns, rows);
    }
    // The kernel cell for element i of an array. In two-dimensional arrays the first index (the row) varies fastest.
    size_t cellAt(size_t i, bool twoDimensions) const {
        const auto rows = static_cast<size_t>(window.rows), columns = static_cast<size_t>(window.columns);
        // With 2 rows and 3 columns, element 1 is in row 1, column 0 and maps to cell 3; element 2
        // is in row 0, column 1 and maps to cell 1.
        return twoDimensions ? i % rows * columns + i / rows : i;
    }

    std::vector<double> cells_;  // row-major; empty: no kernel
    double bias_ = 0;
    VARIANT_BOOL inPlace_ = VARIANT_FALSE, isNormalized_ = VARIANT_FALSE, fillSingleRing_ = VARIANT_FALSE;
    // -1 if no stock type is set. An unknown number given to put_KernelType is kept here too.
    int32_t stockKernel_ = -1;
};
REGISTER_CLASS(RasterConvolutionFilter);

}  // namespace
}  // namespace vexa
