// RasterColormap: a colour for each pixel value of a band. Colours that callers set as fractions keep their precision;
// packed colours are computed from them on request.
#include <vexa/colormap.h>
#include <vexa/table.h>

#include "platform/core/persisted.h"
#include "platform/raster_store/files.h"
#include "statistics/color_table.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

constexpr int32_t noValue = ColorTable::noValue;

// Truncates toward zero, then keeps the low 8 bits, so values outside 0 to 1 wrap instead of
// stopping at the ends: 0.5 gives 127.5 and then 127, 1.5 gives 382 and then 126. The bounds keep
// the conversion to int64_t defined; NaN fails both comparisons and gives 0.
int32_t byteOf(double channel) {
    const double byte = channel * 255;
    return byte > -1e15 && byte < 1e15 ? static_cast<int32_t>(static_cast<int64_t>(byte) & 255) : 0;
}

// The elements of an array of 32-bit integers. Any other value raises.
std::vector<int32_t> longsOf(const VARIANT& value) {
    const SAFEARRAY* array = arrayOf(value);
    if (!array || array->type != VT_I4) fail(E_INVALIDARG, "An array of 32-bit numbers is needed.");
    return Variant(value).list<int32_t>();
}

// The channels are the leading data and the packed colours a copy of them. A change to the
// channels must go through resize, which clears the copy; otherwise packedColors would return
// outdated colours.
struct ColormapState {
    // Red, green and blue as fractions, 1 being full. All three have the same length, and size()
    // relies on that by asking only the first.
    std::vector<double> channels[3];
    // A list that was set also holds the highest byte of each colour, which the channels can't
    // express.
    std::vector<int32_t> colors;  // packed; empty until they are requested or set
    // Parallel to the channels by index. Empty means that each entry has its own index as value.
    // The length may differ from size(), because setValues doesn't compare them.
    std::vector<int32_t> values;
    // 0 to -1 stands for a range that isn't known yet; resize recognises it by first > last.
    int32_t firstValue = 0, lastValue = -1;  // the range of pixel values

    size_t size() const { return channels[0].size(); }
    // With values {5, 7} and three colours, entry 2 has no value of its own and gets noValue, not
    // its index.
    int32_t valueAt(size_t entry) const {
        if (values.empty()) return static_cast<int32_t>(entry);
        return entry < values.size() ? values[entry] : noValue;
    }
    // Has one value for each colour: surplus values are dropped and lacking ones become noValue.
    std::vector<int32_t> allValues() const {
        std::vector<int32_t> all(size());
        for (size_t i = 0; i < all.size(); ++i) all[i] = valueAt(i);
        return all;
    }
    // The range begins at 0 to -1 and only widens, so it includes 0 even if no entry has that
    // value: {5, 7} gives 0 to 7. An empty list, or one with nothing but noValue, leaves the range
    // unknown.
    void setValues(std::vector<int32_t> fresh) {
        values = std::move(fresh);
        firstValue = 0;
        lastValue = -1;
        for (const int32_t value : values)
            if (value != noValue) {
                firstValue = std::min(firstValue, value);
                lastValue = std::max(lastValue, value);
            }
    }
    // Another count sets all channels to 0, while the same count keeps them, so that callers can
    // replace one channel after the other.
    void resize(size_t count) {
        if (count != size())
            for (auto& channel : channels) channel.assign(count, 0);
        // Only an unknown range is filled in, with the indexes as values. A range that setValues
        // found stays.
        if (firstValue > lastValue) {
            firstValue = 0;
            lastValue = static_cast<int32_t>(count) - 1;
        }
        // Needed even if the count is the same, because putChannel replaces a channel right after
        // this.
        colors.clear();
    }
    // An empty list raises before anything changes.
    void setColors(std::vector<int32_t> packed) {
        if (packed.empty()) fail(E_INVALIDARG, "The colour map has no colours.");
        resize(packed.size());
        for (size_t i = 0; i < packed.size(); ++i)
            for (int channel = 0; channel < 3; ++channel) channels[channel][i] = channelOf(packed[i], channel) / 255.0;
        // Comes last because resize clears the packed colours. The list is kept as it came, so
        // that get_Colors returns the highest byte too.
        colors = std::move(packed);
    }
    // Colours made from the channels have 0 in the highest byte: red 0.5 alone gives 0x0000007F.
    // The result isn't stored here; get_Colors does that.
    std::vector<int32_t> packedColors() const {
        if (!colors.empty()) return colors;
        std::vector<int32_t> made(size());
        for (size_t i = 0; i < made.size(); ++i)
            made[i] = packedColor(byteOf(channels[0][i]), byteOf(channels[1][i]), byteOf(channels[2][i]), 0);
        return made;
    }
    // Orders entries by pixel value, beginning with the first one. If several entries have the same value, the last one
    // is used.
    template<class T> std::vector<T> byValue(const std::vector<T>& entries) const {
        // Without values the index is the pixel value, so the list is in order already.
        if (values.empty()) return entries;
        constexpr int64_t most = 1 << 24;
        // In 64 bits, since the distance from -2000000000 to 2000000000 doesn't fit into 32.
        const int64_t length = int64_t{lastValue} - firstValue + 1;
        // Happens if there are values but each of them is noValue: the range is then 0 to -1 and
        // the length 0.
        if (length < 1) fail(E_FAIL, "No colour has a value.");
        if (length > most) fail(E_OUTOFMEMORY, "The values of the colours lie too far apart for a list of all.");
        // Pixel values without an entry keep 0. Colours {red, green} with values {5, 7} give eight
        // elements, red at 5 and green at 7.
        std::vector<T> all(static_cast<size_t>(length));
        // The two lists may differ in length. The index below stays inside the result because
        // setValues widened the range over each value that isn't noValue.
        for (size_t i = 0; i < std::min(entries.size(), values.size()); ++i)
            if (values[i] != noValue) all[static_cast<size_t>(int64_t{values[i]} - firstValue)] = entries[i];
        return all;
    }

    // The first version stored no values: the index of a colour was its pixel value.
    void fields(auto& a) {
        if (!a.stream && !a.text) return;
        // Version 1 has no place for values, so the colours are spread out until index and value
        // agree: {red, green} with {1, 3} is written as {0, red, 0, green}. This can raise if the
        // values lie too far apart.
        const bool old = !a.reading && a.version < 2;
        std::vector<int32_t> storedColors, places;
        if (!a.reading) {
            storedColors = old ? byValue(packedColors()) : packedColors();
            places = allValues();
        }
        if (a.stream) {
            Variant list, colorList;
            // An empty list is written as an empty Variant, which the reading side below skips.
            if (!places.empty()) list = places;
            if (!storedColors.empty()) colorList = storedColors;
            a("Values", list, {.since = 2});
            a("Colors", colorList);
            if (a.reading && !list.empty()) places = longsOf(list);
            if (a.reading && !colorList.empty()) storedColors = longsOf(colorList);
        } else {
            // Only the text form refuses a map without colours; the stream form writes an empty
            // Variant for it.
            if (!a.reading && storedColors.empty()) fail(E_FAIL, "The colour map has no colours.");
            auto size = static_cast<int32_t>(storedColors.size());
            // The number that is read isn't used afterwards; the lengths of the lists count.
            a("ColormapSize", size);
            a("Values", places, {.since = 2});
            a("Colors", storedColors);
        }
        if (!a.reading) return;
        // Values go first, so that setColors fills in a range only if they gave none. A list that
        // is absent leaves what the state already holds.
        if (!places.empty()) setValues(std::move(places));
        if (!storedColors.empty()) setColors(std::move(storedColors));
    }
};

class RasterColormap final
    : public Object<RasterColormap, IRasterColormap4, StreamForm<RasterColormap>, VersionForm<RasterColormap>,
                    XmlForm<RasterColormap>, JsonForm<RasterColormap>, IRasterColormapImpl,
                    JsonStreamForm<RasterColormap>> {
public:
    static constexpr Guid clsid = classes::RasterColormap;
    static constexpr auto className = "RasterColormap";
    static constexpr Versions versions{-1, -1, -1, 1, 1, 2};
    using State = ColormapState;
    State state;

    HRESULT get_RedValues(VARIANT* values) override { return giveList(values, state.channels[0]); }
    HRESULT put_RedValues(VARIANT values) override { return putChannel(0, values); }
    HRESULT get_GreenValues(VARIANT* values) override { return giveList(values, state.channels[1]); }
    HRESULT put_GreenValues(VARIANT values) override { return putChannel(1, values); }
    HRESULT get_BlueValues(VARIANT* values) override { return giveList(values, state.channels[2]); }
    HRESULT put_BlueValues(VARIANT values) override { return putChannel(2, values); }
    HRESULT get_Colors(VARIANT* colors) override {
        return answerWith(colors, [&] {
            if (state.size() == 0) fail(E_FAIL, "The colour map has no colours.");
            // Stores the packed list, so later calls needn't make it again until a channel is set.
            return Variant(state.colors = state.packedColors());
        });
    }
    HRESULT put_Colors(VARIANT colors) override {
        return guarded([&] { state.setColors(longsOf(colors)); });
    }

    HRESULT ValueToIndex(double value, int32_t* position) override {
        if (!position) return E_POINTER;
        // Written so that NaN is refused too. The upper bound lets 2147483647.5 pass, because it
        // is cut to a number that fits.
        if (!(value > INT32_MIN && value < INT32_MAX + 1.0)) return E_INVALIDARG;
        const auto whole = static_cast<int32_t>(value);
        // Finds the first entry with the value, whereas byValue uses the last. With values {5, 7},
        // 7.9 is cut to 7 and gives index 1; 6 matches nothing and is returned itself, as it is
        // for a map without values.
        const auto found = std::ranges::find(state.values, whole);
        *position = found == state.values.end() ? whole : static_cast<int32_t>(found - state.values.begin());
        return S_OK;
    }
    HRESULT SetFromTable(ITable* table) override;
    HRESULT get_ColorsByValue(VARIANT* colors) override {
        return answerWith(colors, [&] {
            if (state.size() == 0) fail(E_FAIL, "The colour map has no colours.");
            return Variant(state.byValue(state.packedColors()));
        });
    }
    HRESULT get_RedValuesByValue(VARIANT* values) override { return giveByValue(values, 0); }
    HRESULT get_GreenValuesByValue(VARIANT* values) override { return giveByValue(values, 1); }
    HRESULT get_BlueValuesByValue(VARIANT* values) override { return giveByValue(values, 2); }
    // Succeeds with a null pointer, so callers must test the pointer and not just the answer.
    HRESULT get_BinFunction(IBinFunction** function) override {
        if (!function) return E_POINTER;
        *function = nullptr;
        return S_OK;
    }

    HRESULT ImportFromFile(BSTR path) override {
        return guarded([&] {
            const std::string name = bstrToUtf8(path);
            if (!files::exists(name)) fail(E_INVALIDARG, "There is no file " + name + ".");
            const std::string content = files::read(name);
            // The length is tested first because size() - 4 would wrap around for a shorter name.
            // Upper and lower case of the ending are treated alike.
            const bool bytes = name.size() >= 4 && equalNoCase(std::string_view(name).substr(name.size() - 4), ".act");
            take(bytes ? colorsInBytes(content) : colorsInText(content));
        });
    }
    HRESULT ExportToFile(BSTR path) override {
        return guarded([&] {
            if (state.size() == 0) fail(E_FAIL, "The colour map has no colours.");
            // Passes the values as they were set, possibly none, unlike get_Values, which fills in
            // indexes. The labels aren't passed.
            files::write(bstrToUtf8(path), textOf({state.packedColors(), state.values, {}}));
        });
    }
    HRESULT get_Values(VARIANT* values) override {
        return answerWith(values, [&] { return Variant(state.allValues()); });
    }
    // May be called before the colours are set, since the number of values isn't compared with the
    // number of colours.
    HRESULT put_Values(VARIANT values) override {
        return guarded([&] { state.setValues(longsOf(values)); });
    }
    HRESULT GetValueRange(int32_t* first, int32_t* last) override {
        if (!first || !last) return E_POINTER;
        *first = state.firstValue;
        *last = state.lastValue;
        return S_OK;
    }
    HRESULT ImportFromString(BSTR text) override {
        return guarded([&] { take(colorsInText(bstrToUtf8(text), ';')); });
    }
    HRESULT get_Size(int32_t* size) override { return give(size, static_cast<int32_t>(state.size())); }

    HRESULT get_ValueArray(ILongArray** values) override {
        if (!values) return E_POINTER;
        return guarded([&] { return give(values, newLongArray(state.allValues())); });
    }
    HRESULT IsEqual(IRasterColormap* other, VARIANT_BOOL* equal) override;
    // Without labels the caller gets a null pointer together with E_FAIL.
    HRESULT get_Labels(IRasterClassNames** labels) override {
        if (!labels) return E_POINTER;
        give(labels, labels_);
        return labels_ ? S_OK : E_FAIL;
    }
    HRESULT putref_Labels(IRasterClassNames* labels) override { return labels_ = Ref(labels), S_OK; }
    HRESULT FromJSONColorList(IUnknown* json) override;
    HRESULT get_HasValues(VARIANT_BOOL* has) override { return give(has, !state.values.empty()); }

    HRESULT SerializeJSONObject(IPropertySet* options, IJSONObject* object) override;
    HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObject* object) override;

private:
    // Detaching hands the content over to the caller; otherwise the temporary Variant would free
    // it at the end of the statement.
    template<class Make> HRESULT answerWith(VARIANT* out, Make&& make) {
        return guarded(out, [&] { *out = make().detach(); });
    }
    // A map without entries answers with an empty Variant instead of an array of length 0.
    HRESULT giveList(VARIANT* out, const std::vector<double>& list) {
        return answerWith(out, [&] { return list.empty() ? Variant() : Variant(list); });
    }
    HRESULT giveByValue(VARIANT* out, int channel) {
        return answerWith(out, [&] { return Variant(state.byValue(state.channels[channel])); });
    }
    // Bytes are scaled to fractions and doubles taken as they are, even outside 0 to 1. Setting a
    // list of another length sets the other two channels to 0.
    HRESULT putChannel(int channel, const VARIANT& values) {
        return guarded([&] {
            const SAFEARRAY* array = arrayOf(values);
            if (!array || (array->type != VT_R8 && array->type != VT_UI1))
                fail(E_INVALIDARG, "The values of a channel are an array of doubles or bytes.");
            std::vector<double> list = Variant(values).list<double>();
            if (array->type == VT_UI1)
                for (double& value : list) value /= 255;
            // Must precede the assignment: size() looks at channel 0, so if that one were replaced
            // first, the other two would keep their old length.
            state.resize(list.size());
            state.channels[channel] = std::move(list);
        });
    }
    // Builds the new state aside, so a table without colours raises and leaves the old map
    // untouched. Labels aren't part of the state and stay.
    void take(ColorTable table) {
        State fresh;
        fresh.setValues(std::move(table.values));
        fresh.setColors(std::move(table.colors));
        state = std::move(fresh);
    }

    // Kept outside the state, so replacing the colours doesn't remove the labels.
    Ref<IRasterClassNames> labels_;
};
REGISTER_CLASS(RasterColormap);

// Row ids begin with 1, entries with 0.
HRESULT RasterColormap::SetFromTable(ITable* table) {
    return guarded([&] {
        // The old values go first: with no table or no field "Value", the entries count by their
        // index again.
        state.setValues({});
        if (!table) return S_FALSE;
        int32_t field = -1;
        check(table->FindField(Bstr("Value"), &field));
        if (field < 0) return S_OK;
        // Sized by the colours, so these must be set before. Entries without a row keep noValue.
        std::vector<int32_t> values(state.size(), noValue);
        Ref<ICursor> rows;
        check(table->Search(nullptr, rows.out()));
        for (;;) {
            Ref<IRow> row;
            int64_t id = 0;
            Variant value;
            if (check(rows->NextRow(row.out())) != S_OK || !row) break;
            check(row->get_OID(&id));
            check(row->get_Value(field, value.out()));
            // Row 3 sets entry 2. Rows beyond the last colour and rows with an empty cell are
            // skipped.
            if (id >= 1 && id <= static_cast<int64_t>(values.size()) && !value.empty())
                values[static_cast<size_t>(id - 1)] = value.as<int32_t>();
        }
        // Stored only after the last row, because setValues also computes the range.
        state.setValues(std::move(values));
        return S_OK;
    });
}

HRESULT RasterColormap::IsEqual(IRasterColormap* other, VARIANT_BOOL* equal) {
    if (!other || !equal) return E_POINTER;
    return guarded([&] {
        const auto more = queryAs<IRasterColormapImpl>(other);
        if (!more) fail(E_INVALIDARG, "This is another kind of colour map.");
        Ref<ILongArray> values;
        Variant colors;
        check(more->get_ValueArray(values.out()));
        // The answer isn't passed to check, which would raise for a map without colours.
        other->get_Colors(colors.out());  // fails if there are no colours
        // Compares the filled-in values, so a map with values {0, 1} equals one that has none.
        // Packed colours are compared whole, including the highest byte.
        const bool same = valuesOf(values.get()) == state.allValues() && colors.list<int32_t>() == state.packedColors();
        return tell(equal, same);
    });
}

HRESULT RasterColormap::FromJSONColorList(IUnknown* json) {
    return guarded([&] {
        const auto array = queryAs<IJSONArray>(json);
        const auto object = queryAs<IJSONObject>(json);
        if (!array && !object) fail(E_INVALIDARG, "The colours are neither a JSON array nor an object that has one.");
        ColorTable table = colorsInList(array ? jsonOf(array.get()) : jsonOf(object.get()));
        // The labels are completed before the colours are taken, so a failure here changes nothing
        // in the map.
        Ref<IRasterClassNames> labels;
        if (!table.labels.empty()) {
            labels = create<IRasterClassNames>(classes::RasterClassNames);
            check(labels->Init(static_cast<int32_t>(table.labels.size())));
            for (size_t i = 0; i < table.labels.size(); ++i)
                check(labels->put_Name(static_cast<int32_t>(i), Bstr(table.labels[i])));
        }
        take(std::move(table));
        // A list without labels leaves the earlier ones in place.
        if (labels) labels_ = labels;
    });
}

HRESULT RasterColormap::SerializeJSONObject(IPropertySet* options, IJSONObject* object) {
    if (!object) return E_INVALIDARG;
    return guarded([&] {
        if (state.size() == 0) fail(E_FAIL, "The colour map has no colours.");
        Json colors = Json::array();
        const bool hex = option(options, "HexColor");
        // Numbers are written signed: opaque red, 0xFF0000FF, becomes -16776961.
        for (const int32_t color : state.packedColors()) colors.push_back(hex ? Json(hexOf(color)) : Json(color));
        Json& json = jsonOf(object);
        json["type"] = className;
        json["values"] = state.allValues();
        json["colors"] = std::move(colors);
    });
}

// Also reads a list [[value, red, green, blue], ...] named "colormap".
HRESULT RasterColormap::DeserializeJSONObject(IPropertySet*, IJSONObject* object) {
    if (!object) return E_INVALIDARG;
    return guarded([&] {
        const Json& json = jsonOf(object);
        // This list takes precedence and replaces the whole state; "values" and "colors" are then
        // not looked at.
        if (const Json& rows = listIn(json, "colormap"); !rows.is_null()) return take(colorsInList(rows));
        const auto longs = [](const Json& list) {
            std::vector<int32_t> all;
            for (const Json& one : list) {
                if (!one.is_number()) fail(E_INVALIDARG, "Invalid color value: " + one.dump());
                // Goes through 64 bits because others write colours unsigned: 4278190335 keeps its
                // low 32 bits and becomes 0xFF0000FF.
                all.push_back(static_cast<int32_t>(one.get<int64_t>()));
            }
            return all;
        };
        // Changes are made to a copy: a list that is absent keeps the current content, and a
        // failure leaves the map as it was.
        State newState = state;
        if (const Json& values = listIn(json, "values"); !values.is_null()) newState.setValues(longs(values));
        // An empty list is skipped like an absent one, since setColors would refuse it. An empty
        // list of values, however, removes the values.
        if (const Json& colors = listIn(json, "colors"); !colors.empty()) {
            // The first element decides for all. A list that begins with "#FF0000" may go on with
            // names, but one that begins with "red" is read as numbers and refused.
            const bool texts = colors.front().is_string() && colors.front().get<std::string>().starts_with('#');
            newState.setColors(texts ? colorsInList(colors).colors : longs(colors));
        }
        state = std::move(newState);
    });
}

}  // namespace
}  // namespace vexa
