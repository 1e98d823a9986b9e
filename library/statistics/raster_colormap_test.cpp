/*
 * Checks colour maps through their public interfaces: packed colours against channels, lookup by
 * pixel value, the stored forms, and colours read from JSON, strings and files. Small helpers
 * build a map from two lists and read lists back, raising on failure, so the tests compare plain
 * vectors. Two more tests cover class names and the text of class signatures, for which a helper
 * makes classes with computed statistics. Only the file test touches the disk, in a folder it
 * makes and removes.
 */
#include <vexa/colormap.h>

#include "platform/core/containers.h"
#include "platform/core/test_persisted.h"
#include "platform/raster_store/files.h"
#include "statistics/stats_histogram.h"

#include <nlohmann/json.hpp>

#include <unistd.h>

#include <filesystem>

namespace vexa {
namespace {

using Longs = std::vector<int32_t>;
using Doubles = std::vector<double>;
// Red is in the lowest byte, then green, blue and opacity in the highest. The casts are needed
// because the opacity bit makes these numbers too large for a positive int32_t; white has all bits
// set and so is -1.
constexpr auto red = static_cast<int32_t>(0xFF0000FF), green = static_cast<int32_t>(0xFF00FF00),
               blue = static_cast<int32_t>(0xFFFF0000), white = -1;

// Empty lists aren't passed on, because put_Colors refuses them; without arguments the map stays
// as it was created.
Ref<IRasterColormap4> newColormap(const Longs& colors = {}, const Longs& values = {}) {
    const auto made = create<IRasterColormap4>(classes::RasterColormap);
    if (!values.empty()) check(made->put_Values(Variant(values)));
    if (!colors.empty()) check(made->put_Colors(Variant(colors)));
    return made;
}
// Takes the getter as a member pointer, so that one helper serves get_Colors, get_Values and
// get_ColorsByValue.
template<class I> Longs longsIn(const Ref<I>& colormap, HRESULT (I::*get)(VARIANT*)) {
    Variant list;
    check((colormap.get()->*get)(list.out()));
    return list.list<int32_t>();
}
Longs colorsOf(const Ref<IRasterColormap4>& colormap) {
    return longsIn<IRasterColormap4>(colormap, &IRasterColormap4::get_Colors);
}
Longs valuesOf(const Ref<IRasterColormap4>& colormap) {
    return longsIn<IRasterColormap4>(colormap, &IRasterColormap4::get_Values);
}

TEST(RasterColormap, HasPackedColoursAndChannels) {
    const auto colormap = newColormap();
    Variant list;
    EXPECT_EQ(colormap->get_Colors(list.out()), E_FAIL);
    // Doubles are refused here, though the channels take them.
    EXPECT_EQ(colormap->put_Colors(Variant(Doubles{1})), E_INVALIDARG);
    check(colormap->put_Colors(Variant(Longs{red, 0x0000FF00})));
    EXPECT_EQ(colorsOf(colormap), (Longs{red, 0x0000FF00})) << "with their opacity";
    check(colormap->get_GreenValues(list.out()));
    EXPECT_EQ(list.list<double>(), (Doubles{0, 1}));
    // 0.5 * 255 is 127.5 and is cut to 0x7F; the second colour has full red and green, hence
    // 0xFFFF. Setting a channel also drops the opacity that the first colour had.
    check(colormap->put_RedValues(Variant(Doubles{0.5, 1})));
    EXPECT_EQ(colorsOf(colormap), (Longs{0x7F, 0xFFFF}));
    // Three bytes meet two entries, so green and blue begin again at 0 and only red is left in the
    // packed numbers.
    check(colormap->put_RedValues(Variant(std::vector<uint8_t>{1, 2, 255})));
    EXPECT_EQ(colorsOf(colormap), (Longs{1, 2, 255})) << "another length begins anew";
}

TEST(RasterColormap, FindsColoursByValue) {
    const auto colormap = newColormap({red, green}, {5, 7});
    int32_t first = 1, last = 0, position = 0;
    check(colormap->GetValueRange(&first, &last));
    // The range begins at 0 although the smallest value is 5.
    EXPECT_EQ(std::pair(first, last), std::pair(0, 7));
    EXPECT_EQ(longsIn<IRasterColormap4>(colormap, &IRasterColormap4::get_ColorsByValue),
              (Longs{0, 0, 0, 0, 0, red, 0, green}));
    // 7.9 is cut to 7, which is the value of entry 1; rounding would give 8 and find nothing.
    check(colormap->ValueToIndex(7.9, &position));
    EXPECT_EQ(position, 1);
    check(colormap->ValueToIndex(6, &position));
    EXPECT_EQ(position, 6) << "nothing matches";
    EXPECT_EQ(colormap->ValueToIndex(1e300, &position), E_INVALIDARG);
    Variant all;
    // The values span 4000000001 numbers, far above the limit of 16777216 for one list.
    EXPECT_EQ(newColormap({red, green}, {-2000000000, 2000000000})->get_ColorsByValue(all.out()), E_OUTOFMEMORY);
}

TEST(RasterColormap, KeepsItsColoursInEveryForm) {
    // Mixes a colour without opacity, a negative value and the smallest integer, in no order.
    checkPersisted(newColormap({red, 0x0000FF00, white}, {5, INT32_MIN, -7}));
    // Here the map has no values of its own, only indexes.
    checkPersisted(newColormap({red, green}));
    const auto colormap = newColormap({red, static_cast<int32_t>(0x80FF0000)});
    // The numbers are signed: 0xFF0000FF is -16776961 and 0x80FF0000 is -2130771968.
    EXPECT_EQ(toJson(colormap.get()), R"({"type":"RasterColormap","values":[0,1],"colors":[-16776961,-2130771968]})");
    const Ref<IPropertySet> options = newPropertySet();
    // As text, full opacity is left out, while 0x80 is appended after blue.
    setProperty(options.get(), "HexColor", true);
    EXPECT_EQ(toJson(colormap.get(), options.get()),
              R"({"type":"RasterColormap","values":[0,1],"colors":["#FF0000","#0000FF80"]})");

    // The oldest documents store colours without values.
    const Ref<IBlobStream> memory = newMemoryStream(4);
    const auto stream = newColormap({red, green}, {1, 3}).query<IPersistStream>();
    ASSERT_EQ(stream->Save(memory.get(), 0), S_OK);
    // Saving leaves the position at the end, so the stream is rewound before it is loaded.
    memory->Seek(0, IStream::FromStart, nullptr);
    const auto old = create<IRasterColormap4>(classes::RasterColormap);
    ASSERT_EQ(old.query<IPersistStream>()->Load(memory.get()), S_OK);
    // The values 1 and 3 have become positions, and the gaps at 0 and 2 are filled with 0.
    EXPECT_EQ(colorsOf(old), (Longs{0, red, 0, green}));
    EXPECT_EQ(stream->Save(newMemoryStream(2).get(), 0), E_FAIL);
}

TEST(RasterColormap, ReadsTextsOfOthers) {
    // Colours and values matter only where the answer is S_OK. In the second case 300 wraps to
    // 0x2C and -1 to 0xFF. "red" ahead of "#00FF00" fails because the first element must begin
    // with # for a list of texts.
    struct {
        const char* json;
        HRESULT answer;
        Longs colors, values;
    } const cases[] = {
        {R"({"colors": ["#FF0000", "lime", "#0000FF80"]})",
         S_OK,
         {red, green, static_cast<int32_t>(0x80FF0000)},
         {0, 1, 2}},
        {R"({"colormap": [[3, 255, 0, 0], [9, 300, -1, 0]]})", S_OK, {red, static_cast<int32_t>(0xFF00FF2C)}, {3, 9}},
        {R"({"colors": ["red", "#00FF00"]})", E_INVALIDARG, {}, {}},
        {R"({"colors": ["#FFF"]})", E_INVALIDARG, {}, {}},
        {R"({"values": [4], "colors": [4278190335]})", S_OK, {red}, {4}},
    };
    for (const auto& [json, answer, colors, values] : cases) {
        const auto colormap = create<IRasterColormap4>(classes::RasterColormap);
        // A new map for each case, because lists that are absent from the JSON would leave earlier
        // content in place.
        const auto object = newJsonObject(parseJson(json));
        EXPECT_EQ(colormap.query<IJSONRasterSerialize>()->DeserializeJSONObject(nullptr, object.get()), answer) << json;
        if (answer != S_OK) continue;
        EXPECT_EQ(colorsOf(colormap), colors) << json;
        EXPECT_EQ(valuesOf(colormap), values) << json;
    }
    const auto colormap = newColormap();
    const auto more = colormap.query<IRasterColormapImpl>();
    // The third colour brings its own value 7, which wins over the 30 in "values". Names are found
    // in either case, and there may be fewer labels than colours.
    const auto list = newJsonObject(parseJson(
        R"({"colors": ["Red", "#0000FF", [7, 255, 255, 255]], "values": [10, 20, 30], "labels": ["a", "b"]})"));
    ASSERT_EQ(more->FromJSONColorList(list.get()), S_OK);
    EXPECT_EQ(colorsOf(colormap), (Longs{red, blue, white}));
    EXPECT_EQ(valuesOf(colormap), (Longs{10, 20, 7}));
    Ref<IRasterClassNames> labels;
    Bstr name;
    check(more->get_Labels(labels.out()));
    EXPECT_EQ(labels->get_Name(1, name.out()), S_OK);
    EXPECT_EQ(name.str(), "b");
    EXPECT_EQ(more->FromJSONColorList(newJsonArray(parseJson(R"(["reddish"])")).get()), E_INVALIDARG);
    // The last part has too few numbers and adds no colour; the map then holds only the two new
    // ones.
    check(colormap->ImportFromString(Bstr("1 0 0 255;2 255 255 255; 3 0 0")));
    EXPECT_EQ(colorsOf(colormap), (Longs{blue, white}));
    VARIANT_BOOL equal = VARIANT_FALSE;
    EXPECT_EQ(more->IsEqual(newColormap({blue, white}, {1, 2}).get(), &equal), S_OK);
    // Without values the indexes 0 and 1 count, and these differ from 1 and 2. The answer itself
    // tells the result: S_OK for equal, S_FALSE for different.
    EXPECT_EQ(more->IsEqual(newColormap({blue, white}).get(), &equal), S_FALSE);
}

TEST(RasterColormap, GoesIntoFilesAndComesFromThem) {
    // The process number keeps test runs at the same time out of each other's folder.
    const std::string folder = std::filesystem::temp_directory_path() / ("colours" + std::to_string(getpid()));
    files::makeFolder(folder);
    const auto colormap = newColormap({red, green}, {0, 5});
    // The ending in capitals checks that case doesn't matter when the kind of file is chosen.
    const std::string text = folder + "/a.clr", table = folder + "/a.ACT";
    ASSERT_EQ(colormap->ExportToFile(Bstr(text)), S_OK);
    EXPECT_EQ(files::read(text), "0 255 0 0\n5 0 255 0\n");
    // Has a byte order mark, both kinds of line ends, a comment, an incomplete row, a tab and
    // trailing words; only the rows for 3 and 6 count. The mark is a literal of its own because
    // the digit 3 would otherwise continue the hex escape.
    files::write(text,
                 "\xEF\xBB\xBF"
                 "3 255 0 0\r\n# a comment 1 2 3\n4 1 2\n6\t0  255 0 and more");
    ASSERT_EQ(colormap->ImportFromFile(Bstr(text)), S_OK);
    EXPECT_EQ(valuesOf(colormap), (Longs{3, 6}));
    EXPECT_EQ(colorsOf(colormap), (Longs{red, green}));
    // 256 colours of three bytes take 768 bytes; the two bytes after them add no colour.
    files::write(table, std::string(768, '\xFF') + "\1\2");
    ASSERT_EQ(colormap->ImportFromFile(Bstr(table)), S_OK);
    EXPECT_EQ(colorsOf(colormap), Longs(256, white));
    EXPECT_EQ(colormap->ImportFromFile(Bstr(folder + "/none.clr")), E_INVALIDARG);
    EXPECT_EQ(newColormap()->ExportToFile(Bstr(text)), E_FAIL);
    files::remove(folder);
}

TEST(RasterClassNames, AreAnArrayThatCallersLookAt) {
    const auto names = create<IRasterClassNames>(classes::RasterClassNames);
    VARIANT all;
    // Before Init there is no array to give.
    EXPECT_EQ(names->get_Names(&all), E_POINTER);
    check(names->Init(3));
    check(names->put_Name(1, Bstr("water")));
    // Three classes have the indexes 0 to 2. Writing beyond them is an error, whereas reading
    // there, further below, answers S_FALSE.
    EXPECT_EQ(names->put_Name(3, Bstr("more")), E_INVALIDARG);
    check(names->get_Names(&all));
    EXPECT_EQ(elementOf(all, 1).text(), "water");
    Bstr name;
    EXPECT_EQ(names->get_Name(0, name.out()), S_OK);
    EXPECT_EQ(names->get_Name(3, name.out()), S_FALSE);
    // The expected numbers fit adding 0.5 and cutting toward zero: -0.7 becomes -0.2 and then 0,
    // -1.7 becomes -1.2 and then -1. Rounding to the nearest would give -1 and -2.
    for (const auto& [value, wanted] : {std::pair(2.5, 3), {2.49, 2}, {-0.7, 0}, {-1.7, -1}}) {
        // Starts with a number that no case expects, so a result that isn't written shows up.
        int32_t found = 9;
        EXPECT_EQ(names->ClassOf(value, &found), S_OK);
        EXPECT_EQ(found, wanted) << value;
    }
}

// Each band gets the samples 0, 0.25, 0.5 and so on, so two samples have the mean 0.125 and three
// have 0.25.
Ref<IClassDefinition> classOf(int32_t value, const char* name, int samples, int bands = 2) {
    const auto made = create<IClassDefinition>(classes::ClassDefinition);
    const Ref<IArray> statistics = newArray();
    for (int band = 0; band < bands; ++band) {
        const auto one = create<IStatsHistogram>(classes::StatsHistogram);
        // A reference into the histogram object, which must outlive it; the array takes the object
        // at the end of the loop.
        BandStatistics& found = statisticsOf(one.get());
        for (int i = 0; i < samples; ++i) found.add(0.25 * i);
        found.finish();
        found.setCovarianceValues({1e-7, 2});
        check(statistics->Add(one.get()));
    }
    check(made->put_Value(value));
    check(made->put_Name(Bstr(name)));
    check(made->putref_Statistics(statistics.get()));
    return made;
}

TEST(ClassDefinitions, WriteSignaturesOfClassesWithSamples) {
    const auto all = create<IClassDefinitions>(classes::ClassDefinitions);
    // A class without statistics is refused.
    EXPECT_EQ(all->Add(create<IClassDefinition>(classes::ClassDefinition).get()), E_INVALIDARG);
    // The first class fixes the number of bands at two, so the class with one band is refused
    // below. The line break in its name must come out as a space, since names share a line with
    // numbers.
    EXPECT_EQ(all->Add(classOf(2, "deep\nforest", 3).get()), S_OK);
    EXPECT_EQ(all->Insert(0, classOf(1, "water", 2).get()), S_OK);
    // With a single sample this class is accepted, but the signatures leave it out.
    EXPECT_EQ(all->Insert(1, classOf(7, "alone", 1).get()), S_OK);
    EXPECT_EQ(all->Add(classOf(3, "other", 3, 1).get()), E_INVALIDARG);
    // There are three classes, so 3 is one past the last index.
    EXPECT_EQ(all->Remove(3), E_INVALIDARG);
    Bstr text;
    ASSERT_EQ(all->GetSignatures(text.out()), S_OK);
    EXPECT_EQ(text.str(),
              "# Signatures\n1 2 2 2\n"
              "1 2 water\n0.125 0.125 \n1 1e-07 2 \n2 1e-07 2 \n"
              "2 3 deep forest\n0.25 0.25 \n1 1e-07 2 \n2 1e-07 2 \n");
    check(all->RemoveAll());
    EXPECT_EQ(all->Add(classOf(3, "other", 3, 1).get()), E_INVALIDARG) << "the first class decided";
}

}  // namespace
}  // namespace vexa
