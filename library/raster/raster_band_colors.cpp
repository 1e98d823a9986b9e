// The colours that a file keeps for the values of a band.
#include <vexa/colormap.h>

#include "platform/com/activation.h"
#include "raster/raster_band.h"
#include "raster/value_table.h"
#include "statistics/color_table.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace vexa {

namespace {

// Brings the cells of any column type to double by way of Variant, so that takeColors can compare
// and scale them alike. The result keeps the row order, with one number for each cell.
std::vector<double> numbersOf(const AttributeColumn& column) {
    std::vector<double> numbers;
    std::visit(
        [&](const auto& cells) {
            for (const auto& cell : cells) numbers.push_back(Variant(cell).template as<double>());
        },
        column.cells);
    return numbers;
}

// Takes colours from the columns "Red", "Green" and "Blue" of an attribute table, as numbers up to 255 or fractions up
// to 1.
void takeColors(const AttributeTable& table, Colors& colors) {
    const AttributeColumn* const value = columnNamed(table, "Value");
    std::array<std::vector<double>, 3> channels;
    for (size_t i = 0; i < 3; ++i) {
        const AttributeColumn* const column = columnNamed(table, std::array{"Red", "Green", "Blue"}[i]);
        // A missing column ends the work before `colors` is touched, so the caller keeps what it
        // passed in.
        if (!value || !column) return;
        channels[i] = numbersOf(*column);
    }
    // One number above 1 in any channel makes the whole table count as 0 to 255. Otherwise 1
    // stands for 255, and 0.5 gives 127.5, which rounds to 128.
    const bool isFraction = std::ranges::all_of(
        channels, [](const auto& all) { return std::ranges::all_of(all, [](double one) { return one <= 1; }); });
    const std::vector<double> values = numbersOf(*value);
    for (size_t row = 0; row < values.size(); ++row) {
        // The negated form also leaves out NaN, which fails both comparisons. The upper limit
        // keeps the list to 65536 entries at most.
        if (!(values[row] >= 0 && values[row] < 65536)) continue;
        const auto place = static_cast<size_t>(values[row]);
        // Rows may come in any order: a first row with the value 7 makes eight entries, and those
        // that no row fills keep their defaults. A repeated value overwrites the earlier colour.
        if (colors.size() <= place) colors.resize(place + 1);
        const auto channel = [&](size_t i) {
            return static_cast<uint8_t>(std::clamp(std::round(channels[i][row] * (isFraction ? 255 : 1)), 0.0, 255.0));
        };
        colors[place] = {channel(0), channel(1), channel(2), 255};
    }
}

}  // namespace

HRESULT RasterBand::HasColormap(VARIANT_BOOL* has) {
    return guarded([&] { return give(has, info().hasColors); });
}

HRESULT RasterBand::get_Colormap(IRasterColormap** colormap) {
    return guarded(colormap, [&] {
        // Colours kept in the file win. The value table is opened only when there are none and the
        // band holds whole numbers.
        Colors colors = info().hasColors ? file()->colors(number()) : Colors();
        if (const auto table =
                colors.empty() && isInteger(info().type) ? storedValueTable(file(), number()) : std::nullopt;
            table && table->schema().find("Red") >= 0)
            takeColors(columnsOf(*table), colors);
        // An empty list gives a null colormap here, which the next line turns into S_FALSE.
        give(colormap, newColormap(colors));
        return *colormap ? S_OK : S_FALSE;
    });
}

Ref<IRasterColormap> newColormap(const Colors& colors) {
    if (colors.empty()) return nullptr;
    std::vector<int32_t> packed;
    for (const auto& [red, green, blue, alpha] : colors) packed.push_back(packedColor(red, green, blue, alpha));
    auto colormap = create<IRasterColormap>(classes::RasterColormap);
    check(colormap->put_Colors(Variant(packed)));
    return colormap;
}

Colors colorsOf(IRasterColormap* colormap) {
    Colors colors;
    Variant packedColors;
    int32_t firstValue = 0, last = 0;
    if (const auto byValue = queryAs<IRasterColormap3>(colormap)) {
        check(byValue->get_ColorsByValue(packedColors.out()));
        check(byValue->GetValueRange(&firstValue, &last));
    } else {
        check(colormap->get_Colors(packedColors.out()));
    }
    // firstValue stays 0 for a colormap without IRasterColormap3, so only one that reports its
    // range can fail here.
    if (firstValue < 0) fail(E_INVALIDARG, "A colour stands for a value below 0, which files can't hold.");
    for (const int32_t color : withOpacity(packedColors.list<int32_t>()))
        colors.push_back({channelOf(color, 0), channelOf(color, 1), channelOf(color, 2), channelOf(color, 3)});
    return colors;
}

HRESULT RasterBand::AlterColormap(IRasterColormap* colormap) {
    // A null colormap hands over an empty list of colours instead of being refused.
    return guarded([&] { file()->setColors(number(), colormap ? colorsOf(colormap) : Colors()); });
}

}  // namespace vexa
