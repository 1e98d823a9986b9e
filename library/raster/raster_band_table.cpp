// The attribute table of a band: the one that is stored, else what counting its values gives. That one is stored as soon
// as somebody changes it; who only asks doesn't want his files changed.
#include <vexa/statistics.h>

#include "platform/com/activation.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/core/settings.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/tables/objects.h"
#include "raster/raster_band.h"
#include "raster/value_table.h"
#include "statistics/pixel_counts.h"

#include <algorithm>

namespace vexa {
namespace {

AttributeTable countValues(const SourceBands& band) {
    constexpr int32_t tileWidth = 4096, tileHeight = 256;
    const auto most = static_cast<size_t>(std::max(0, GetRegInt(RasterRegistry::path, "grid.max_table_range", 65536)));
    const std::shared_ptr<const SourceShape> shape = band.source->shape();
    const rstPixelType type = shape->bands.at(static_cast<size_t>(band.first - 1)).type;
    RasterStatusHelper status;
    status.FireStart(int64_t{shape->grid.columns} * shape->grid.rows, messageText(642));
    ValueCounts found;
    PixelCounts pixels(found, 0, most);
    forEachTile(shape->grid.columns, shape->grid.rows, tileWidth, tileHeight,
                [&](int32_t x, int32_t y, int32_t width, int32_t height) {
                    if (pixels.isFull()) return;
                    const OwnedPlane tile(width, height, type);
                    band.read({static_cast<double>(x), static_cast<double>(y), static_cast<double>(width),
                               static_cast<double>(height)},
                              {&tile.plane(), 1});
                    pixels.add(tile.plane());
                    status.FireSteps(int64_t{width} * height);
                });
    pixels.finish();
    if (found.size() > most) fail(E_TOO_MANY_VALUES, errorMessage(E_TOO_MANY_VALUES));

    std::vector<std::pair<int64_t, int64_t>> rows;
    for (const ValueCounts::Entry& entry : found.entries())
        rows.emplace_back(static_cast<int64_t>(entry.value.as<double>()), static_cast<int64_t>(entry.count));
    std::ranges::sort(rows);
    std::vector<int64_t> values, counts;
    for (const auto& [value, count] : rows) values.push_back(value), counts.push_back(count);
    return {{"Value", std::move(values)}, {"Count", std::move(counts)}};
}

}  // namespace

AttributeTable RasterBand::countedValues() {
    const SourceBands pixels = this->pixels();
    const uint64_t revision = pixels.source->revision();
    {
        const std::lock_guard lock(state_->scanMutex);
        if (state_->values && state_->values->revision == revision) return state_->values->table;
    }
    // Nothing is locked while pixels are read, as that calls hosts.
    auto fresh = std::make_shared<const BandValues>(BandValues{revision, countValues(pixels)});
    const std::lock_guard lock(state_->scanMutex);
    return (state_->values = std::move(fresh))->table;
}

HRESULT RasterBand::HasTable(VARIANT_BOOL* has) {
    return guarded([&] { return give(has, hasValueTable(*file(), number())); });
}

HRESULT RasterBand::get_AttributeTable(ITable** table) {
    if (!table) return E_POINTER;
    *table = nullptr;
    return guarded([&] {
        if (!isInteger(info().type)) return S_FALSE;
        std::optional<Table> found = openValueTable(file(), number());
        if (!found) found = newValueTable(file(), number(), countedValues());
        return give(table, newTable(*found));
    });
}

HRESULT RasterBand::get_UniqueValues(IUnknown** values) {
    if (!values) return E_POINTER;
    *values = nullptr;
    return guarded([&] {
        if (!isInteger(info().type)) fail(E_FAIL, "Only bands of whole numbers have a list of their values.");
        const std::optional<Table> stored = openValueTable(file(), number());
        const AttributeTable table = stored ? columnsOf(*stored) : countedValues();
        const AttributeColumn *value = columnNamed(table, "Value"), *count = columnNamed(table, "Count");
        if (!value) fail(E_FAIL, "The band's attribute table doesn't tell its values.");
        const auto number = [](const AttributeColumn& column, size_t row) {
            return std::visit([row](const auto& cells) { return Variant(cells[row]).template as<double>(); },
                              column.cells);
        };
        const auto made = create<IUniqueValues>(classes::UniqueValues);
        ValueCounts& found = *valueCountsOf(made.get());
        const size_t rows = std::visit([](const auto& cells) { return cells.size(); }, value->cells);
        for (size_t row = 0; row < rows; ++row) {
            const double one = number(*value, row);
            const bool fits = one == static_cast<int32_t>(std::clamp(one, -2147483648.0, 2147483647.0));
            found.add(fits ? Variant(static_cast<int32_t>(one)) : Variant(one), count ? number(*count, row) : 1);
        }
        return give(values, Ref<IUnknown>(made));
    });
}

}  // namespace vexa
