// RasterCalcUniqueValues: counts the distinct values of a band, a block or a table's column. A raster of floats may
// have as many values as pixels, so there is a limit. A scan that exceeds it fails, and its values are then incomplete.
#include <vexa/statistics.h>
#include <vexa/table.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/core/settings.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/pixel_source_object.h"
#include "statistics/pixel_counts.h"
#include "statistics/unique_values.h"

#include <cmath>

namespace vexa {
namespace {

constexpr int32_t calculating = message::calculatingUniqueValues;

class RasterCalcUniqueValues final : public Object<RasterCalcUniqueValues, IRasterCalcUniqueValues3> {
public:
    static constexpr Guid clsid = classes::RasterCalcUniqueValues;
    static constexpr auto className = "RasterCalcUniqueValues";
    static constexpr bool raisesErrors = true;

    HRESULT AddFromTable(ICursor* cursor, int32_t valueField, int32_t countField, IUniqueValues* values) override {
        if (!cursor) return E_INVALIDARG;
        return fill(values, [&](ValueCounts& found) { scanTable(*cursor, valueField, countField, found); });
    }
    HRESULT AddFromRaster(IRaster* raster, int32_t band, IUniqueValues* values) override {
        return AddFromRasterEx(raster, band, 0, values);
    }
    HRESULT AddFromRasterEx(IRaster* raster, int32_t band, double interval, IUniqueValues* values) override {
        return fill(values, [&](ValueCounts& found) { scanRaster(raster, band, interval, found); });
    }
    // Stops without an error at the limit, because counting in a filter must not prevent the raster from being read.
    // The set then has more values than the limit.
    HRESULT AddFromPixelBlock(IPixelBlock* block, double interval, IUniqueValues* values) override {
        if (!block) return E_INVALIDARG;
        return fill(values, [&](ValueCounts& found) {
            const Plane plane = planeOf(block, 0);
            const bool limited = !isInteger(plane.type) || plane.type == PT_U32;
            PixelCounts pixels(found, interval, limited ? limit() : SIZE_MAX);
            pixels.add(plane);
            pixels.finish();
        });
    }

    PROPERTY(int32_t, MaxUniqueValueCount, maxValues_);
    PROPERTY_OBJECT(IPnt, BlockSize, blockSize_);

private:
    // Calls work(ValueCounts&) with the values of the caller's object. If the object isn't of this library, the values
    // are copied to it at the end.
    template<class Work> HRESULT fill(IUniqueValues* values, Work&& work) {
        if (!values) return E_INVALIDARG;
        return guarded([&] {
            if (ValueCounts* own = valueCountsOf(values)) return work(*own);
            const auto found = create<IUniqueValues>(classes::UniqueValues);
            const auto foreign = queryAs<IUniqueValues3>(values);
            if (!foreign) fail(E_INVALIDARG, "These unique values can't take others over.");
            work(*valueCountsOf(found.get()));
            check(foreign->Merge(found.get()));
        });
    }

    void scanRaster(IRaster* raster, int32_t band, double interval, ValueCounts& counts) {
        const auto properties = queryAs<IRasterImpl>(raster);
        if (!properties) fail(E_INVALIDARG, "There is no raster whose values could be counted.");
        int32_t bands = 0, width = 0, height = 0;
        check(properties->get_BandCount(&bands));
        check(properties->get_Width(&width));
        check(properties->get_Height(&height));
        Ref<IRaster> source(raster);
        if (bands > 1) check(properties->GetRaster(band, source.out()));

        // Blocks are whole rows, in which values without an order have always been listed. Only very long rows are cut.
        constexpr int32_t maxWidth = 65536, usualHeight = 256;
        int32_t blockWidth = std::clamp(width, 1, maxWidth), blockHeight = std::clamp(height, 1, usualHeight);
        if (blockSize_) {
            const auto [across, down] = coordsOf(blockSize_.get());
            if (!(across >= 0.5 && down >= 0.5)) fail(E_INVALIDARG, "The block has no pixels.");
            blockWidth = static_cast<int32_t>(std::lround(std::min<double>(across, width)));
            blockHeight = static_cast<int32_t>(std::lround(std::min<double>(down, height)));
        }
        PixelCounts(counts, interval, limit()).addAll(pixelsOf(source.get()), blockWidth, blockHeight);
        checkLimit(counts.size());
    }

    // For tables the limit applies to rows, since a table of values has one row for each.
    void scanTable(ICursor& cursor, int32_t valueField, int32_t countField, ValueCounts& counts) {
        RasterStatusHelper status;
        status.FireStart(1000, messageText(calculating));
        for (size_t rows = 1;; ++rows) {
            Ref<IRow> row;
            if (check(cursor.NextRow(row.out())) != S_OK) return;
            Variant value, count(1);
            check(row->get_Value(valueField, value.out()));
            if (countField >= 0) check(row->get_Value(countField, count.out()));
            if (!value.empty() && count.isNumber()) counts.add(value, std::trunc(count.as<double>()));
            // Approaches 1000, since the number of rows isn't known.
            status.FirePosition(static_cast<int64_t>(1000 * rows / (rows + 10000)));
            checkLimit(rows);
        }
    }

    size_t limit() const { return maxValues_ > 0 ? static_cast<size_t>(maxValues_) : SIZE_MAX; }
    void checkLimit(size_t count) const {
        if (count > limit()) fail(E_TOO_MANY_VALUES, errorMessage(E_TOO_MANY_VALUES));
    }

    int32_t maxValues_ = GetRegInt(RasterRegistry::path, "grid.max_table_range", 65536);  // 0: no limit
    Ref<IPnt> blockSize_;
};
REGISTER_CLASS(RasterCalcUniqueValues);

}  // namespace
}  // namespace vexa
