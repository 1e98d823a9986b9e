// Rasters that are stored as the names of their datasets, including names that can't be opened.
#include <vexa/pixel_filters.h>

#include "dataset/test_ramps.h"
#include "platform/core/xml.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/core/containers.h"
#include "platform/core/pack.h"
#include "platform/core/test_persisted.h"
#include "platform/tables/objects.h"

#include <gdal_priv.h>

namespace vexa {
namespace {

// Builds rasters over ramp files in the test folder. The cells of these files follow
// valueAt(column, row, band), so a wrong band or a shifted cell shows as a wrong number. The
// helpers turn a raster into a text of its names or send it through its stored form and back.
class GenericRasterTest : public RampFolder {
protected:
    // A raster over bands 1 and 2 of a.tif, band 1 of b.tif and band 3 of a.tif.
    Ref<IRaster> mixed() {
        const auto a = make("a.tif", 3).query<IRasterBandCollection>(),
                   b = make("b.tif").query<IRasterBandCollection>();
        const auto raster = create<IRasterBandCollection>(classes::GenericRaster);
        for (const auto& [from, index] : {std::pair(a, 0), {a, 1}, {b, 0}, {a, 2}}) {
            Ref<IRasterBand> band;
            check(from->Item(index, band.out()));
            check(raster->AppendBand(band.get()));
        }
        return raster.query<IRaster>();
    }
    static int32_t bandsOf(const Ref<IRaster>& raster) {
        // Asking for the count is more than reading a number: it makes the raster try again to
        // open datasets that were missing.
        int32_t count = -1;
        EXPECT_EQ(raster.query<IRasterBandCollection>()->get_Count(&count), S_OK);
        return count;
    }
    // The stored names and band numbers as a text: "a.tif 0 1, b.tif 0".
    static std::string namesOf(const Ref<IRaster>& raster) {
        Ref<IArray> names;
        check(raster.query<IRasterBandCollection2>()->get_RasterBandCollectionNames(names.out()));
        std::string text;
        // One name stands for a run of neighbouring bands from the same dataset. mixed() has four
        // bands but gives three names, because b.tif comes between the bands of a.tif; merging the
        // two runs of a.tif would lose the order.
        for (const auto& name : objectsOf<IRasterBandCollectionName>(names.get())) {
            Bstr dataset;
            Ref<ILongArray> bands;
            check(name.query<IDatasetName>()->get_Name(dataset.out()));
            check(name->get_BandIDs(bands.out()));
            text += (text.empty() ? "" : ", ") + dataset.str();
            for (const int32_t band : valuesOf(bands.get())) text += " " + std::to_string(band);
        }
        return text;
    }
    static Ref<IRaster> storedAndLoaded(const Ref<IRaster>& raster) {
        return fromRecord(recordOf(raster.get())).query<IRaster>();
    }
};

TEST_F(GenericRasterTest, IsStoredAsTheNamesOfItsBands) {
    const Ref<IRaster> raster = mixed();
    EXPECT_EQ(namesOf(raster), "a.tif 0 1, b.tif 0, a.tif 2");
    checkPersisted(raster);
    const Ref<IRaster> loaded = storedAndLoaded(raster);
    const Ref<IPixelBlock> block = read(loaded, 0, 0, 10, 10);
    const std::vector<Plane> planes = planesOf(block.get());
    ASSERT_EQ(planes.size(), 4u);
    // Each pair is a plane of the loaded raster and the band it has in its file. Planes 0 and 2
    // are expected to hold the same numbers, so it is the names above that tell a.tif from b.tif.
    for (const auto& [plane, band] : {std::pair(0, 0), {1, 1}, {2, 0}, {3, 2}})
        EXPECT_EQ(planes[static_cast<size_t>(plane)].as<double>().at(7, 3), valueAt(7, 3, band));
}

// Plain rasters have no stored form of their own, so they are stored as a GenericRaster.
TEST_F(GenericRasterTest, StandsForPlainRastersThatTravel) {
    const auto plain = create<IRasterBandCollection>(classes::Raster);
    check(plain->AppendBands(mixed().query<IRasterBandCollection>().get()));
    const Ref<IPropertySet> argument = newPropertySet();
    setProperty(argument.get(), "Raster", plain);
    const auto there = UnpackObject(PackObject(argument.get())).query<IPropertySet>();
    const auto raster = property(there.get(), "Raster").object<IRaster>();
    ASSERT_TRUE(raster);
    EXPECT_EQ(namesOf(raster), "a.tif 0 1, b.tif 0, a.tif 2");
}

// Size, place, pixel type, NoData value and filter are restored, even a filter without a text form.
TEST_F(GenericRasterTest, ComesBackAsItWas) {
    const auto plain = create<IRaster>(classes::Raster);
    check(plain.query<IRasterBandCollection>()->AppendBands(make("a.tif").query<IRasterBandCollection>().get()));
    const auto properties = plain.query<IRasterProps>();
    // The raster gets properties of its own from here on, so opening the file again would not be
    // enough to restore it.
    check(properties->put_SpatialReference(newReference(SpatialReference::fromCode(25833)).get()));
    check(properties->put_Width(30));
    check(properties->put_PixelType(PT_S32));
    check(properties->put_NoDataValue(Variant(valueAt(8, 8)).get()));
    const auto table = create<ILutFilter>(classes::LutFilter);
    check(table->put_Size(20000));
    for (int32_t i = 0; i < 20000; ++i) check(table->put_Value(i, 20000 - i));
    check(plain.query<IPixelOperation>()->putref_PixelFilter(table.query<IPixelFilter>().get()));

    const Ref<IPropertySet> argument = newPropertySet();
    setProperty(argument.get(), "Raster", plain);
    const auto there = UnpackObject(PackObject(argument.get())).query<IPropertySet>();
    const auto travelled = property(there.get(), "Raster").object<IRaster>();
    ASSERT_TRUE(travelled);
    // Made from the raster that has already travelled, so this one has gone through both forms in
    // turn.
    const auto asText = fromXml(toXml(travelled.get())).query<IRaster>();
    ASSERT_TRUE(asText);
    const Ref<IPixelBlock> expected = read(plain, 0, 0, 30, rows);
    for (const Ref<IRaster>& raster : {travelled, asText}) {
        EXPECT_EQ(gridOf(raster.get()), gridOf(plain.get()));
        const Ref<IPixelBlock> found = read(raster, 0, 0, 30, rows);
        const auto a = planeOf(expected.get(), 0), b = planeOf(found.get(), 0);
        ASSERT_EQ(b.type, PT_S32);
        EXPECT_EQ(b.mask.countValid(), a.mask.countValid());
        EXPECT_EQ(b.as<int32_t>().at(20, 20), a.as<int32_t>().at(20, 20));
    }
}

TEST_F(GenericRasterTest, NamesThatCannotBeOpenedNowAreNotLost) {
    const std::string all = "a.tif 0 1, b.tif 0, a.tif 2";
    // Taken while both files are in place. Each load() below starts from this same record, so the
    // results differ only by which files can be found.
    const std::vector<uint8_t> record = recordOf(mixed().get());
    const auto load = [&] { return fromRecord(record).query<IRaster>(); };
    std::filesystem::rename(path("b.tif"), path("elsewhere"));
    const Ref<IRaster> partly = load();
    EXPECT_EQ(bandsOf(partly), 3);
    EXPECT_EQ(namesOf(partly), all);
    // Stored again while b.tif is away, the raster must write the name it could not open, or the
    // band would be lost for good.
    EXPECT_EQ(namesOf(storedAndLoaded(partly)), all);
    Ref<IClone> clone;
    check(partly.query<IClone>()->Clone(clone.out()));
    EXPECT_EQ(namesOf(clone.query<IRaster>()), all);

    std::filesystem::rename(path("a.tif"), path("away"));
    const Ref<IRaster> waiting = load();
    EXPECT_EQ(bandsOf(waiting), 0);
    EXPECT_EQ(namesOf(waiting), all);
    std::filesystem::rename(path("away"), path("a.tif"));
    std::filesystem::rename(path("elsewhere"), path("b.tif"));
    EXPECT_EQ(bandsOf(waiting), 4);  // opens the missing dataset now
    check(waiting.query<IRasterBandCollection>()->Clear());
    EXPECT_EQ(bandsOf(waiting), 0);
    EXPECT_EQ(namesOf(waiting), "");
}

TEST_F(GenericRasterTest, LoadingLeavesNothingOfBefore) {
    const Ref<IBlobStream> stream = newMemoryStream();
    check(mixed().query<IPersistStream>()->Save(stream.get(), 1));
    // Save() leaves the position at the end of what it wrote, and Load() reads from where the
    // stream stands.
    check(stream->Seek(0, IStream::FromStart, nullptr));
    const auto raster = create<IRaster2>(classes::GenericRaster);
    // The object is in use before it is loaded. The saved raster was given no table, so one found
    // afterwards could only be left over from here.
    check(raster->putref_AttributeTable(newTable(Database::inMemory().createTable("values", {})).get()));
    check(raster.query<IPersistStream>()->Load(stream.get()));
    Ref<ITable> table;
    raster->get_AttributeTable(table.out());
    EXPECT_FALSE(table);
}

TEST_F(GenericRasterTest, KeyPropertiesCoverThoseOfTheDatasetAndAreCopiedAndSaved) {
    const Ref<IRaster> raster = mixed();
    const auto dataset = open("a.tif").query<IRasterKeyProperties>();
    // Band 2 of a.tif is band 3 of the raster, both counted from 0, which is why the numbers
    // differ between dataset and raster in this test.
    for (const char* name : {"Wavelength", "Gain", "Unit"})
        check(dataset->SetBandProperty(Bstr(name), 2, Variant(1)));  // the raster's last band
    const auto own = raster.query<IRasterKeyProperties>();
    check(own->SetBandProperty(Bstr("WAVELENGTH"), 3, Variant(2)));
    // Removing hides the dataset's Gain for this raster. Case doesn't matter in these names.
    check(own->RemoveBandProperty(Bstr("gain"), 3));
    check(own->SetBandProperty(Bstr("Gain"), 4, Variant(3)));  // of a band that was removed
    Ref<IClone> clone;
    check(raster.query<IClone>()->Clone(clone.out()));
    Ref<IDataset> saved;
    check(raster.query<ISaveAs>()->SaveAs(Bstr("saved.tif"), place.get(), Bstr("TIFF"), saved.out()));
    for (const auto& shown : {own, clone.query<IRasterKeyProperties>(), saved.query<IRasterKeyProperties>()}) {
        Ref<IStringArray> names;
        Ref<IVariantArray> values;
        Variant value;
        check(shown->GetAllBandProperties(3, names.out(), values.out()));
        // Unit comes from the dataset. WAVELENGTH is the raster's own, in its own spelling, and
        // covers the dataset's Wavelength, so the value below is 2 and not 1.
        EXPECT_EQ(valuesOf(names.get()), (std::vector<std::string>{"Unit", "WAVELENGTH"}));
        EXPECT_EQ(shown->GetBandProperty(Bstr("Wavelength"), 3, value.out()), S_OK);
        EXPECT_EQ(value.as<int32_t>(), 2);
        EXPECT_EQ(shown->GetBandProperty(Bstr("Gain"), 3, value.out()), E_FAIL);
    }
}

TEST_F(GenericRasterTest, TellsTheHeightOfAPlace) {
    const Ref<IRaster> raster = mixed();
    const auto heights = raster.query<IElevation>();
    double z = 0;
    // Values belong to the middles of cells, half a cell from their edges: 10.25 - 0.5 = 9.75 and
    // 7 - 0.5 = 6.5. The point lies between middles, so the height is interpolated.
    ASSERT_EQ(heights->GetZ(newPoint({left + 10.25 * cell, top - 7 * cell}).get(), &z), S_OK);
    EXPECT_NEAR(z, valueAt(9.75, 6.5), 1e-6);
    EXPECT_EQ(heights->GetZ(newPoint({left - 5, top}).get(), &z), E_FAIL);
    // The lower right corner is half a cell beyond the last middle. It still counts as inside, and
    // the height is that of the last cell, not one continued along the ramp.
    const Coord corner{left + columns * cell, top - rows * cell};
    EXPECT_EQ(heights->GetZ(newPoint(corner).get(), &z), S_OK) << "where the next tile begins";
    EXPECT_NEAR(z, valueAt(columns - 1, rows - 1), 1e-6);
    // A NoData value isn't interpolated into its neighbours.
    check(raster.query<IRasterProps>()->put_NoDataValue(Variant(valueAt(10, 7))));
    check(raster->put_ResampleMethod(ResampleBilinear));
    // Counted from the middles, the point is at 9.4 and 7, between cell 9 and cell 10, which has
    // the NoData value. Cell 9 then counts alone instead of with a share of 0.6.
    ASSERT_EQ(heights->GetZ(newPoint({left + 9.9 * cell, top - 7.5 * cell}).get(), &z), S_OK);
    EXPECT_NEAR(z, valueAt(9, 7), 1e-6);

    const Ref<IPixelBlock> unknown = newPixelBlock({3, 1, 1, PT_F64});
    // Cell (20, 20) of the file is overwritten with NaN through another raster. The height is then
    // asked at the middle of that cell, where no neighbour has a share.
    planesOf(unknown.get())[0].as<double>().at(0, 0) = std::nan("");
    const Ref<IRaster> file = full(open("a.tif"));
    check(file.query<IRasterEdit>()->Write(newPnt(20, 20).get(), unknown.get()));
    EXPECT_EQ(heights->GetZ(newPoint({left + 20.5 * cell, top - 20.5 * cell}).get(), &z), E_FAIL);

    // The file stores other numbers than the values, by a scale.
    make("scaled.tif");
    GDALDataset* const scaled = GDALDataset::Open(path("scaled.tif").c_str(), GDAL_OF_UPDATE);
    scaled->GetRasterBand(1)->SetScale(0.1);
    scaled->GetRasterBand(1)->SetOffset(50);
    // Closing writes the scale and offset to the file, which must happen before it is opened again
    // below.
    GDALClose(scaled);
    const auto meant = create<IRasterBandCollection>(classes::GenericRaster);
    check(meant->AppendBands(open("scaled.tif").query<IRasterBandCollection>().get()));
    // The point is the middle of cell (10, 7), so nothing is interpolated and only scale and
    // offset matter.
    ASSERT_EQ(meant.query<IElevation>()->GetZ(newPoint({left + 10.5 * cell, top - 7.5 * cell}).get(), &z), S_OK);
    EXPECT_NEAR(z, 50 + 0.1 * valueAt(10, 7), 1e-6);
}

// Blocks of a single band, and blocks that reach beyond the edges.
TEST_F(GenericRasterTest, GivesAndTakesBlocks) {
    const Ref<IRaster> raster = mixed();
    const auto blocks = raster.query<IRawBlocks>();
    Ref<IPixelBlock> block;
    check(blocks->CreatePixelBlock(block.out()));
    const Ref<IPixelBlock> one = newPixelBlock({1, 100, 100, PT_F64});
    // The last number is the raster's band, here 3, which is band 2 of a.tif.
    check(blocks->ReadBlock(0, 0, 0, 3, one.get()));
    const auto view = planeOf(one.get(), 0).as<double>();
    EXPECT_EQ(view.at(7, 3), valueAt(7, 3, 2));
    // The block is wider than the raster. Columns count from 0, so this is the first cell beyond
    // the right edge, and it must be marked invalid.
    EXPECT_FALSE(view.isValid(columns, 0));
    view.at(7, 3) = -1;
    check(blocks->WriteBlock(0, 0, 0, 3, one.get()));
    check(blocks->Flush());
    const Ref<IPixelBlock> again = read(raster, 0, 0, 10, 10);
    EXPECT_EQ(planeOf(again.get(), 3).as<double>().at(7, 3), -1);
    // Band 0 lies in the same file, so this shows that the block changed only its own band.
    EXPECT_EQ(planeOf(again.get(), 0).as<double>().at(7, 3), valueAt(7, 3, 0));
    EXPECT_EQ(blocks->ReadBlock(0, 1, 0, 3, one.get()), E_INVALIDARG);
}

}  // namespace
}  // namespace vexa
