// ColormapFilter: converts pixel values from one colour map to another, so that rasters with different colour maps can
// be shown as one. Colours that the target lacks are added, those farthest from all present colours first. If there
// isn't room for all, the remaining ones are replaced by the nearest colour, and their errors are small.
#include <vexa/colormap.h>
#include <vexa/pixel_filters.h>

#include "filter/basic_filter.h"
#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "statistics/color_table.h"

#include <algorithm>
#include <map>

namespace vexa {
namespace {

constexpr int32_t mostValues = 65536;

struct Code {
    int32_t value, color;
};
using Codes = std::vector<Code>;  // in ascending order of the values

// If several entries have the same value, the last one is used.
Codes codesOf(IRasterColormap* colormap) {
    Variant packed, places;
    check(colormap->get_Colors(packed.out()));
    if (const auto more = queryAs<IRasterColormap3>(colormap)) check(more->get_Values(places.out()));
    const std::vector<int32_t> colors = withOpacity(packed.list<int32_t>()), values = places.list<int32_t>();
    std::map<int32_t, int32_t> byValue;
    for (size_t i = 0; i < colors.size(); ++i) {
        const int32_t value = places.empty()      ? static_cast<int32_t>(i)
                              : i < values.size() ? values[i]
                                                  : ColorTable::noValue;
        if (value != ColorTable::noValue) byValue[value] = colors[i];
    }
    Codes codes;
    for (const auto& [value, color] : byValue) codes.push_back({value, color});
    return codes;
}

// Files pad their palettes with black. These entries are dropped, since otherwise there would rarely be room for new
// colours.
void dropFilling(Codes& codes) {
    const auto isBlack = [](const Code& code) { return (code.color & 0xFFFFFF) == 0; };
    while (codes.size() > 1 && isBlack(codes.back()) && isBlack(codes[codes.size() - 2])) codes.pop_back();
}

int distanceOf(int32_t a, int32_t b) {
    int most = 0;
    for (int channel = 0; channel < 3; ++channel)
        most = std::max(most, std::abs(channelOf(a, channel) - channelOf(b, channel)));
    return most;
}

// Returns the target's values for the colours of the source, in the same order. New colours get values below `end`.
std::vector<int32_t> matchedValues(const Codes& source, Codes& target, int32_t end) {
    struct Nearest {
        int distance = 256;
        size_t code = 0,
               comparedCount = 0;  // indexes in the target: the nearest colour, and the first one not yet compared
        bool isDone = false;
    };
    std::vector<Nearest> nearestColors(source.size());
    int32_t nextValue = target.empty() ? 0 : std::clamp(target.back().value, -1, end - 1) + 1;
    for (int minDistance = 20; minDistance > 0;) {
        int largestDistance = 0;
        for (size_t i = 0; i < source.size(); ++i) {
            Nearest& match = nearestColors[i];
            if (match.isDone) continue;
            for (; match.comparedCount < target.size() && match.distance > 0; ++match.comparedCount)
                if (const int distance = distanceOf(source[i].color, target[match.comparedCount].color);
                    distance < match.distance) {
                    match.distance = distance;
                    match.code = match.comparedCount;
                }
            if (nextValue < end && match.distance >= minDistance) {
                match.code = target.size();
                target.push_back({nextValue++, source[i].color});
                match.isDone = true;
            } else if (nextValue >= end || match.distance == 0) {
                match.isDone = true;
            } else {
                largestDistance = std::max(largestDistance, match.distance);
            }
        }
        minDistance = largestDistance;
    }
    std::vector<int32_t> values;
    for (const Nearest& one : nearestColors) values.push_back(target[one.code].value);
    return values;
}

void putCodes(IRasterColormap* colormap, const Codes& codes) {
    std::vector<int32_t> values, colors;
    for (const auto& [value, color] : codes) {
        values.push_back(value);
        colors.push_back(color);
    }
    if (const auto more = queryAs<IRasterColormap3>(colormap)) check(more->put_Values(Variant(values)));
    else if (values.front() != 0 || values.back() != static_cast<int32_t>(values.size()) - 1)
        fail(E_INVALIDARG, "This colour map has no place for the values of its colours.");
    check(colormap->put_Colors(Variant(colors)));
}

class ColormapFilter final : public Object<ColormapFilter, BasicFilter, IColormapFilter> {
public:
    static constexpr Guid clsid = classes::ColormapFilter;
    static constexpr auto className = "ColormapFilter";

    HRESULT Init(IRasterColormap* target, IRasterColormap* source, int32_t valueCount) override {
        if (!target || !source) return E_INVALIDARG;
        return guarded([&] {
            const Codes sourceCodes = codesOf(source);
            Codes targetCodes;
            Variant colors;
            if (succeeded(target->get_Colors(colors.out()))) targetCodes = codesOf(target);
            dropFilling(targetCodes);
            if (sourceCodes.empty()) fail(E_INVALIDARG, "No colour has a value.");
            const int64_t size = int64_t{sourceCodes.back().value} - sourceCodes.front().value + 1;
            if (size > mostValues) fail(E_INVALIDARG, "The values of the colours lie too far apart.");

            const size_t oldSize = targetCodes.size();
            const std::vector<int32_t> values =
                matchedValues(sourceCodes, targetCodes, valueCount < 1 ? mostValues : std::min(valueCount, mostValues));
            const auto table = create<ILutFilter>(classes::LutFilter);
            check(table->put_Offset(sourceCodes.front().value));
            check(table->put_Size(static_cast<int32_t>(size)));
            for (size_t i = 0; i < sourceCodes.size(); ++i) check(table->put_Value(sourceCodes[i].value, values[i]));
            if (targetCodes.size() > oldSize) putCodes(target, targetCodes);
            table_ = table.query<IPixelFilter>();
            maxValue_ = *std::ranges::max_element(values);
            changed();
        });
    }

    OpenPixels Over(const OpenPixels& source, rstResamplingTypes method) override {
        if (!table_) return source;
        checkRoom(source->shape()->type());
        return sourceOver(source, table_.get(), method);
    }

private:
    HRESULT filterBlock(IPixelBlock* block) override {
        if (!table_) return S_FALSE;
        checkRoom(shapeOf(block).type);
        return check(table_->Filter(block));
    }
    void checkRoom(rstPixelType type) const {
        if (maxValue_ > rangeOf(type).maximum)
            fail(E_INVALID_PIXEL_TYPE, "The pixel type has no room for all values of the colour map.");
    }

    Ref<IPixelFilter> table_;
    int32_t maxValue_ = 0;
};
REGISTER_CLASS(ColormapFilter);

}  // namespace
}  // namespace vexa
