/*
 * Tests a mosaic whose members have positions in time and depth: choosing, enumerating and storing
 * its slices, using them in functions, and reading them as a catalog. The fixture gives each image
 * one constant value, so a pixel's value tells which member it came from. `sliced` refers to the
 * mosaic made in SetUp, while the helper row() points the base fixture's `mosaic` and `properties`
 * at whatever raster it is given. Tests that go on with the first mosaic therefore have to set
 * these back.
 */
#include <vexa/function_raster.h>
#include <vexa/multidimensional.h>
#include <vexa/statistics.h>
#include <vexa/table.h>
#include <vexa/text_forms.h>

#include "mosaic/test_mosaic.h"
#include "platform/core/containers.h"
#include "platform/core/test_persisted.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/slices/slices.h"

namespace vexa {
namespace {

// Five images of 6 x 4 cells: two days at two depths, with one position used twice.
class SlicedMosaic : public MosaicRaster {
protected:
    void SetUp() override {
        MosaicRaster::SetUp();
        const Ref<IArray> rasters = newArray();
        // The fifth image lies to the right of the other four, which cover each other. It shares
        // the position of the second, so that slice consists of two images side by side.
        for (int i = 0; i < 5; ++i)
            check(rasters->Add(image("s" + std::to_string(i) + ".tif", i == 4 ? 6 : 0, 0, 6, 4, values[i]).get()));
        const auto attributes = newPropertySet();
        // Arrays have one entry for each member, in the order of the images. A single value, such
        // as Variable and Ship, holds for all members.
        const auto set = [&](const char* name, const Variant& value) { setProperty(attributes.get(), name, value); };
        set("Variable", Variant("temp"));
        set("StdTime", Variant(newStringArray(std::vector<std::string>{"2024-01-02", "2024-01-01", "2024-01-02",
                                                                       "2024-01-01", "2024-01-01"})));
        set("Depth", Variant(newDoubleArray(std::vector<double>{0, 0, 10, 10, 0})));
        set("Ship", Variant("Anna"));
        check(mosaic.query<IMosaicRasterImpl>()->InitFromArguments(rasters.get(), attributes.get()));
        sliced = mosaic.query<IMultidimensionalRaster2>();
    }
    void TearDown() override {
        // Released first, since it is a reference to the mosaic that the base class is about to
        // clean up.
        sliced = nullptr;
        MosaicRaster::TearDown();
    }
    // The pixel value of each image: 20 and 22 are from the second day, 10, 12 and 11 from the
    // first.
    static constexpr int values[] = {20, 10, 22, 12, 11};
    // As an OLE Automation date, 45292 is 2024-01-01; the second day is therefore day + 1.
    static constexpr double day = 45292;  // the first

    // Returns the top left and the bottom right pixel. The first four images compete for the
    // former, only the fifth reaches the latter, and -1 stands for no pixel.
    std::vector<double> row(const Ref<IRaster>& raster) {
        mosaic = raster;
        properties = raster.query<IRasterProps>();
        EXPECT_EQ(size(), std::pair(12, 4)) << "all slices lie in one grid";
        return {at(0, 0), at(11, 3)};
    }
    Ref<IMultidimensionalRaster2> sliced;
};
using Row = std::vector<double>;

}  // namespace

TEST_F(SlicedMosaic, StatisticsSeeAllSlices) {
    Ref<IArray> found;
    check(create<IRasterCalcStatsHistogramImpl>(classes::RasterCalcStatsHistogram)
              ->ComputeStatsHistograms(sliced.query<IUnknown>().get(), VARIANT_TRUE, found.out()));
    const auto statistics = objectsOf<IStatsHistogram>(found.get()).at(0);
    double minimum = 0, maximum = 0, mean = 0, deviation = 0, count = 0;
    check(statistics->Finish());  // they stay open for further slices
    check(statistics->GetStatistics(&minimum, &maximum, &mean, &deviation));
    check(statistics->get_SampleCount(&count));
    // Each of the five images counts with its 24 cells, also where they overlap in the mosaic. The
    // mean is (20 + 10 + 22 + 12 + 11) / 5 = 15.
    EXPECT_EQ((Row{minimum, maximum, mean, count}), (Row{10, 22, 15, 5 * 24}));
}

// Makes several bands out of the slices along one dimension, as tools do.
TEST_F(SlicedMosaic, SlicesAreInputsOfFunctions) {
    const Ref<IArray> slices = newArray();
    // Each round makes a dataset of the single slice at this depth on the first day.
    for (const double depth : {0.0, 10.0}) {
        const auto arguments = create<ISliceFilterFunctionArguments>(classes::SliceFilterFunctionArguments);
        check(arguments->putref_Raster(sliced.get()));
        check(arguments->putref_Definition(
            newDefinition({{"temp", "Depth", {depth}, {depth}}, {"temp", "StdTime", {day}, {day}}}).get()));
        const auto dataset = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
        ASSERT_EQ(dataset->Init(create<IUnknown>(classes::SliceFilterFunction).get(), arguments.get()), S_OK);
        check(slices->Add(dataset.get()));
        // No slice lies at depth 5, so the function refuses to be set up instead of giving an
        // empty raster.
        check(arguments->putref_Definition(newDefinition({{"", "Depth", {5}, {5}}}).get()));
        EXPECT_EQ(create<IFunctionRasterDataset>(classes::FunctionRasterDataset)
                      ->Init(create<IUnknown>(classes::SliceFilterFunction).get(), arguments.get()),
                  E_INVALIDARG);
        // The dataset added above was initialized with this same arguments object, so the valid
        // definition is put back before its pixels are read.
        check(arguments->putref_Definition(
            newDefinition({{"temp", "Depth", {depth}, {depth}}, {"temp", "StdTime", {day}, {day}}}).get()));
    }
    // The bands of the result aren't slices, so a selection of its bands can use all of them.
    const auto selection = create<IBandExtractionFunctionArguments>(classes::BandExtractionFunctionArguments);
    check(selection->putref_Raster(sliced.get()));
    check(selection->putref_Bands(newLongArray(std::vector<int32_t>{0}).get()));
    const auto selected = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(selected->Init(create<IUnknown>(classes::BandExtractionFunction).get(), selection.get()));
    const auto deep = create<ISliceFilterFunctionArguments>(classes::SliceFilterFunctionArguments);
    check(deep->putref_Raster(selected.get()));
    // Succeeds only if the selected band still has its dimensions: the filter finds depth 10
    // through the band selection.
    check(deep->putref_Definition(newDefinition({{"", "Depth", {10}, {10}}}).get()));
    EXPECT_EQ(create<IFunctionRasterDataset>(classes::FunctionRasterDataset)
                  ->Init(create<IUnknown>(classes::SliceFilterFunction).get(), deep.get()),
              S_OK);

    const auto bands = create<IBandCompositeFunctionArguments>(classes::BandCompositeFunctionArguments);
    check(bands->putref_Rasters(slices.get()));
    const auto composite = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    ASSERT_EQ(composite->Init(create<IUnknown>(classes::BandCompositeFunction).get(), bands.get()), S_OK);
    const SourceBands pixels = pixelsOf(composite.get());
    ASSERT_EQ(pixels.count, 2);
    float values[2] = {};
    uint8_t valid[2] = {};
    // Two planes of a single float pixel, each with its own validity byte, to receive the two
    // bands of the composite.
    const Plane planes[] = {{&values[0], {&valid[0], 1}, 1, 1, PT_F32}, {&values[1], {&valid[1], 1}, 1, 1, PT_F32}};
    pixels.source->read(1, {0, 0, 1, 1}, planes);
    // On the first day the second image (10) lies at depth 0 and the fourth (12) at depth 10. The
    // bands follow the order in which the datasets were added.
    EXPECT_EQ(Row(values, values + 2), (Row{10, 12}));

    // The slices in another order, with the same pixels.
    const auto order = create<ISliceOrderFunctionArguments>(classes::SliceOrderFunctionArguments);
    check(order->putref_Raster(sliced.get()));
    const auto turned = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    ASSERT_EQ(turned->Init(create<IUnknown>(classes::SliceOrderFunction).get(), order.get()), S_OK);
    Ref<IMultidimensionalInfo> info;
    int32_t layout = 0, count = 0;
    ASSERT_EQ(turned.query<IMultidimensionalDataset>()->get_MultidimensionalInfo(info.out()), S_OK);
    check(info.query<ISliceQuery>()->get_Layout(&layout));
    check(info.query<ISliceQuery>()->get_SliceCount(&count));
    // Four slices from five images, since two of them share a position.
    EXPECT_EQ(std::pair(layout, count), std::pair(int32_t{SlicesTogether}, 4));
    // Reads into the first plane only and overwrites the 10 from above. The expected 20 is what
    // the mosaic itself shows at this cell.
    pixelsOf(turned.get()).source->read(1, {0, 0, 1, 1}, {&planes[0], 1});
    EXPECT_EQ(values[0], 20);
}

TEST_F(SlicedMosaic, ShowsTheSlicesThatAreAskedFor) {
    // Each case has the ranges, the two corner pixels expected from row() and the number of slices
    // left. Among the chosen members the first in the mosaic wins: depth 10 leaves 22 and 12 and
    // shows 22. Names match in any case. The lists pair up, so {0, 9} and {0, 11} mean 0 to 0 and
    // 9 to 11. An unknown variable, dimension or position leaves no slice and is no error here.
    const struct {
        std::vector<DimensionRange> ranges;
        Row expected;
        int32_t slices;
    } cases[] = {
        {{}, {20, 11}, 4},
        {{{"", "Depth", {10}, {10}}}, {22, -1}, 2},
        {{{"TEMP", "stdtime", {day}, {day}}}, {10, 11}, 2},
        {{{"", "StdTime", {day}, {day + 1}}, {"", "Depth", {5}, {20}}}, {22, -1}, 2},
        {{{"", "Depth", {0, 9}, {0, 11}}}, {20, 11}, 4},
        {{{"temp", "", {}, {}}}, {20, 11}, 4},
        {{{"salt", "", {}, {}}}, {-1, -1}, 0},
        {{{"", "Height", {}, {}}}, {-1, -1}, 0},
        {{{"", "Depth", {5}, {5}}}, {-1, -1}, 0},
    };
    for (const auto& [ranges, expected, slices] : cases) {
        check(sliced->putref_MultidimensionalDefinition(newDefinition(ranges).get()));
        EXPECT_EQ(row(mosaic), expected);
        int32_t count = -1;
        check(sliced->get_RasterCount(&count));
        EXPECT_EQ(count, slices);
        Ref<IPixelBlock> block;
        check(mosaic->CreatePixelBlock(newPnt(2, 2).get(), block.out()));
        // Reading still works when nothing is chosen; S_FALSE tells that the block got no pixels.
        EXPECT_EQ(mosaic->Read(newPnt(0, 0).get(), block.get()), slices ? S_OK : S_FALSE);
        // row() points the fixture at each stored copy, so the mosaic is remembered here and set
        // back at the end of the round.
        const Ref<IRaster> original = mosaic;
        for (const Ref<IRaster>& again : stored()) EXPECT_EQ(row(again), expected);
        row(original);
    }
}

TEST_F(SlicedMosaic, ABlockHoldsSeveralSlices) {
    // With this value, slices that have no pixel at a cell become visible in a block as 99.
    check(properties->put_NoDataValue(Variant(99)));
    Ref<IPixelBlock> block;
    // Returns the values of the block's second pixel, one for each slice. With four slices these
    // are elements 4 to 7, and a block read at (10, 3) yields the pixel at (11, 3).
    const auto valuesAt = [&](int32_t x, int32_t y) {
        check(mosaic->Read(newPnt(x, y).get(), block.get()));
        const auto plane = planeOf(block.get(), 0).as<uint8_t>();
        // Validity belongs to the whole pixel: at (11, 3) it is valid although only one of four
        // slices has a value there.
        EXPECT_TRUE(plane.isValid(1, 0));
        return std::vector<int>(&plane.pixels[plane.elements], &plane.pixels[2 * plane.elements]);
    };
    check(sliced->CreatePixelBlock(2, 1, 0, block.out()));
    // Slices are ordered by day and then by depth, not by member: 10 and 12 are the first day, 20
    // and 22 the second.
    EXPECT_EQ(valuesAt(0, 0), (std::vector{10, 12, 20, 22}));
    EXPECT_EQ(valuesAt(10, 3), (std::vector{11, 99, 99, 99}));
    // A count of 2 holds just the first two slices, where 0 above made room for all four.
    check(sliced->CreatePixelBlock(2, 1, 2, block.out()));
    EXPECT_EQ(valuesAt(0, 0), (std::vector{10, 12}));
    check(sliced->putref_MultidimensionalDefinition(newDefinition({{"", "Depth", {10}, {10}}}).get()));
    // The block made before the choice is filled again. It now gets the two slices at depth 10,
    // the earlier day first.
    EXPECT_EQ(valuesAt(0, 0), (std::vector{12, 22}));
    EXPECT_EQ(sliced->CreatePixelBlock(2, 1, 1 << 20, block.out()), E_INVALIDARG);
}

TEST_F(SlicedMosaic, IsEnumeratedSliceBySlice) {
    Ref<IEnumRaster> slices;
    Ref<IRaster> slice;
    check(sliced->get_Rasters(slices.out()));
    // The first slice has both corners because it is mosaicked from two images; the others end at
    // column 5.
    const Row expected[] = {{10, 11}, {12, -1}, {20, -1}, {22, -1}};
    // Kept because row() below replaces the fixture's mosaic with each slice in turn.
    const Ref<IRaster> whole = mosaic;
    for (const Row& values : expected) {
        ASSERT_EQ(slices->Next(slice.out()), S_OK);
        EXPECT_EQ(row(slice), values);
    }
    EXPECT_EQ(slices->Next(slice.out()), S_FALSE);
    EXPECT_EQ(row(whole), (Row{20, 11})) << "the raster itself still shows all";

    // In reverse order, also after storing.
    const Ref<IMultidimensionalDefinition> definition = newDefinition({{"", "Depth", {0}, {0}}});
    Ref<IPropertySet> order;
    check(definition->get_Properties(order.out()));
    // Set through the property set that the definition hands out, and before the raster gets the
    // definition.
    setProperty(order.get(), "ReverseOrderSlices", Variant(true));
    check(sliced->putref_MultidimensionalDefinition(definition.get()));
    const auto made = create<IEnumRaster2>(classes::EnumRaster);
    Ref<IArray> rest;
    int32_t count = 0;
    // Without Init the enumerator has no raster to count, hence E_PENDING.
    EXPECT_EQ(made->get_Count(&count), E_PENDING);
    check(made->Init(sliced.get()));
    // The enumerator and its copies by record and by XML must behave alike. All three are made
    // before the loop starts, so none has been advanced yet.
    for (const Ref<IUnknown>& one :
         {Ref<IUnknown>(made), fromRecord(recordOf(made.get())), fromXml(toXml(made.get()))}) {
        ASSERT_TRUE(one);
        check(one.query<IEnumRaster>()->Next(slice.out()));
        EXPECT_EQ(row(slice), (Row{20, -1}));
        // Hands out whatever Next hasn't returned, here one slice, and uses it up: the second call
        // gives S_FALSE.
        check(one.query<IEnumRaster2>()->GetRemaining(rest.out()));
        ASSERT_EQ(objectsOf<IRaster>(rest.get()).size(), 1u);
        EXPECT_EQ(row(objectsOf<IRaster>(rest.get())[0]), (Row{10, 11}));
        EXPECT_EQ(one.query<IEnumRaster2>()->GetRemaining(rest.out()), S_FALSE);
    }

    renew();
    // An image appended without attributes has no position, so there are no slices to enumerate
    // and S_FALSE is returned.
    check(members->Append(image("plain.tif", 0, 0, 6, 4, 1).get()));
    EXPECT_EQ(mosaic.query<IMultidimensionalRaster>()->get_Rasters(slices.out()), S_FALSE);
}

TEST_F(SlicedMosaic, IsACatalogOfItsMembers) {
    const auto catalog = mosaic.query<IImageCatalog>();
    Bstr name;
    check(catalog->get_Name(name.out()));
    EXPECT_EQ(name.str(), "Simple Collection (temp)");
    Ref<IPropertySet> item;
    // Ids start at 1, so 3 is the third image, s2.tif, from the second day at depth 10.
    check(catalog->GetItemProperties(3, item.out()));
    EXPECT_EQ(property(item.get(), "Depth").as<double>(), 10);
    EXPECT_EQ(property(item.get(), "StdTime").as<double>(), day + 1);
    EXPECT_EQ(property(item.get(), "Ship").text(), "Anna");
    check(property(item.get(), "Raster").object<IRasterDataset>()->get_CompleteName(name.out()));
    EXPECT_EQ(name.str(), path("s2.tif"));
    // With five members, 6 is the first id past the end.
    EXPECT_EQ(catalog->GetItemProperties(6, item.out()), E_INVALIDARG);
    Ref<IFields> fields;
    int32_t count = 0;
    check(catalog->get_Fields(fields.out()));
    check(fields->get_FieldCount(&count));
    // One of the four is the Raster field, which no attribute stands for.
    EXPECT_EQ(count, 4);
    Ref<IVariantArray> column;
    // The name is found in spite of its small letter, and 3 limits the column to the first three
    // of five members.
    check(catalog->GetColumnValues(Bstr("depth"), 3, column.out()));
    check(column->get_Count(&count));
    EXPECT_EQ(count, 3);

    // Only some of the dimensions.
    Ref<IMultidimensionalInfo> info;
    Ref<IDoubleArray> values;
    // Along Depth alone, images of both days share a position. Five members then make two slices,
    // which get_SliceCount below reports as well.
    check(catalog->BuildMultidimensionalInfo(nullptr, Bstr("Depth"), info.out()));
    check(info->GetValues(Bstr("Depth"), Bstr("temp"), values.out()));
    EXPECT_EQ(valuesOf(values.get()), (std::vector<double>{0, 10}));
    check(catalog->get_SliceCount(&count));
    EXPECT_EQ(count, 2);
    // A dimension that no attribute describes is an error, while naming none at all just leaves
    // the members numbered and gives S_FALSE.
    EXPECT_EQ(catalog->BuildMultidimensionalInfo(nullptr, Bstr("Height"), info.out()), E_INVALIDARG);
    EXPECT_EQ(catalog->BuildMultidimensionalInfo(nullptr, nullptr, info.out()), S_FALSE);
}

// Attributes of a member stay with it when other members are added or removed.
TEST_F(SlicedMosaic, MembersKeepWhatIsSaidOfThem) {
    const auto depths = [&] {
        std::vector<double> all;
        int32_t count = 0;
        check(members->get_RasterCount(&count));
        Ref<IVariantArray> column;
        // A count of 0 asks for the values of all members.
        check(mosaic.query<IImageCatalog>()->GetColumnValues(Bstr("Depth"), 0, column.out()));
        check(column->get_Count(&count));
        for (int32_t i = 0; i < count; ++i) {
            Variant value;
            check(column->get_Element(i, value.out()));
            // A member without a depth has NaN, which equals nothing, so it is turned into -1 for
            // the comparison.
            all.push_back(std::isnan(value.as<double>()) ? -1 : value.as<double>());
        }
        return all;
    };
    Ref<IMultidimensionalInfo> info;
    // Makes the mosaic keep chosen slices for five members, which must not be used any more once
    // members are removed.
    check(mosaic.query<IImageCatalog>()->BuildMultidimensionalInfo(nullptr, Bstr("Depth"), info.out()));
    // Index 0 twice, because the others move up: this removes the first two images and leaves
    // depths 10, 10 and 0.
    check(members->Remove(0));
    check(members->Remove(0));
    EXPECT_EQ(depths(), (Row{10, 10, 0}));
    const auto chosen = newDefinition({{"temp", "Depth", {0}, {0}}});
    check(sliced->putref_MultidimensionalDefinition(chosen.get()));
    // Only the fifth image is left at depth 0, so the left side is empty.
    EXPECT_EQ(row(mosaic), (Row{-1, 11}));

    check(members->Insert(0, image("new.tif", 0, 0, 6, 4, 50).get()));
    // The new image comes first without a depth, and the depths of the others move along with
    // their members.
    EXPECT_EQ(depths(), (Row{-1, 10, 10, 0}));
    VARIANT_BOOL is = VARIANT_TRUE;
    check(sliced->get_IsMultidimensional(&is));
    EXPECT_FALSE(is) << "nobody knows where the new one lies";
}

TEST_F(SlicedMosaic, IsMadeOfText) {
    // Makes the same mosaic anew from JSON and returns the result, so that failing texts can be
    // tested too.
    const auto initialize = [&](const std::string& text) {
        const auto object = create<IJSONObject>(classes::JSONObject);
        check(object->ParseString(Bstr(text)));
        return mosaic.query<IMosaicRasterImpl>()->InitFromJSON(object.get());
    };
    // Left open at the end: each use appends further keys and the closing brace.
    const std::string rasters = R"({"Rasters": [")" + path("s0.tif") + R"(", ")" + path("s1.tif") + R"("], )";
    check(initialize(rasters + R"("Variable": "salt", "Date": ["2024-01-02", "2024-01-01"]})"));
    Ref<IArray> slices;
    check(sliced->CreateRasters(slices.out()));
    ASSERT_EQ(objectsOf<IRaster>(slices.get()).size(), 2u);
    mosaic = objectsOf<IRaster>(slices.get())[0];
    properties = mosaic.query<IRasterProps>();
    // The slices are in order of date, so the first one is the second image, with 10.
    EXPECT_EQ(at(0, 0), 10);
    // Goes back from the slice to the mosaic itself, which the last check reads.
    mosaic = sliced.query<IRaster>();
    properties = mosaic.query<IRasterProps>();
    // One date for two images is refused, and so is a text that isn't a date.
    for (const char* times : {R"(["2024-01-02"])", R"(["2024-01-02", "soon"])"})
        EXPECT_EQ(initialize(rasters + R"("Date": )" + times + "}"), E_INVALIDARG);
    EXPECT_EQ(initialize(R"({"Variable": "salt"})"), E_INVALIDARG);
    // The failed attempts have left the earlier content in place, where the first image lies on
    // top.
    EXPECT_EQ(at(0, 0), 20) << "what it was made of before";
}

TEST_F(SlicedMosaic, ChoicesAndPlacesAreStored) {
    // One dimension with two ranges, 1 to 2 and 5 to 6, and one without any, so that lists of
    // different lengths are stored.
    const Ref<IMultidimensionalDefinition> definition =
        newDefinition({{"temp", "StdTime", {1, 5}, {2, 6}}, {"temp", "Depth", {}, {}}}, 3);
    checkPersisted(definition);
    Ref<IMultidimensionalInfo> info;
    check(sliced->get_MultidimensionalInfo(info.out()));
    checkPersisted(info);

    const auto place = create<IMultidimensionalGeometry>(classes::MultidimensionalGeometry);
    Ref<IEnvelope> envelope;
    // Until it has a location, the place can't answer as a geometry.
    EXPECT_EQ(place.query<IGeometry>()->get_Envelope(envelope.out()), E_PENDING);
    check(place->put_ID(7));
    check(place->put_Distance(2.5));
    check(place->putref_Location(newPoint({3, 4}).get()));
    check(place->putref_MultidimensionalDefinition(definition.get()));
    // Checked once ID, distance, location and definition all differ from their defaults, as a lost
    // field would otherwise go unnoticed.
    checkPersisted(place);
    check(place.query<IGeometry>()->get_Envelope(envelope.out()));
    // The envelope is that of the location, and for a point both of its corners are the point.
    EXPECT_EQ(boxOf(envelope.get()), (Box2{3, 4, 3, 4}));
}

}  // namespace vexa
