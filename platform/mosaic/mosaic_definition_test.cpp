// The settings that say how a mosaic dataset shows its images, and the data that is stored with them.
#include <vexa/colormap.h>
#include <vexa/empty_raster.h>
#include <vexa/function_raster.h>

#include "platform/core/containers.h"
#include "platform/mosaic/test_folder.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_store/gdal.h"
#include "platform/tables/raster_field.h"

#include <gdal_priv.h>

namespace vexa {
namespace {

class MosaicDefinitionTest : public MosaicFolder {
protected:
    void SetUp() override {
        MosaicFolder::SetUp();
        MosaicStore city = MosaicStore::create(path("City.qmd"), utm33);
        city.add({image("a.tif", 500000, 7), image("b.tif", 500050, 9)});
        Table rows = city.catalog();
        // The new field is added last, which is why values.back() reaches it below. Its name has a
        // space, so ordering by it also tests how field names are quoted.
        rows.addField({"On top", FieldType::integer});
        const auto time = static_cast<size_t>(rows.schema().find("ItemTS"));
        // The ids follow the order of adding, 1 for a.tif and 2 for b.tif. They get the times 10
        // and 20 but -1 and -2 in the new field, so ordering by the field is the reverse of
        // ordering by time.
        for (int64_t id : {1, 2}) {
            Row row = rows.get(id).value();
            row.values[time] = id * 10.0;
            row.values.back() = -id;
            rows.update(row);
        }
    }
    // Failures throw through check(), so callers can use the result without a test.
    Ref<IMosaicDefinition> definitionOf(const Ref<IMosaicDataset>& city) {
        Ref<IMosaicDefinition> definition;
        check(city->get_Definition(definition.out()));
        return definition;
    }
};

}  // namespace

// Sets order field, direction, base value and operator together and reads a cell that both images
// cover.
TEST_F(MosaicDefinitionTest, SaysWhichImageLiesOnTop) {
    // By name, ascending, a.tif comes first and gives 7. By the new field, -2 comes before -1, so
    // b.tif gives 9. The mean is (7 + 9) / 2 = 8. With the base 18.5 the distance counts: the
    // times 10 and 20 are 8.5 and 1.5 away, so ascending order starts with b.tif, though its time
    // is the later one.
    const struct Case {
        const char* field;
        bool ascending;
        Variant base;
        rstMosaicOperatorType type;
        int value;
    } cases[] = {{"Name", true, {}, MosaicFirst, 7},
                 {"name", false, {}, MosaicFirst, 9},
                 {"OBJECTID", true, {}, MosaicLast, 9},
                 {"OBJECTID", false, {}, MosaicLast, 7},
                 {"On top", true, {}, MosaicFirst, 9},
                 {"", true, {}, MosaicMean, 8},
                 {"ItemTS", true, Variant(18.5), MosaicFirst, 9},
                 {"ItemTS", false, Variant(18.5), MosaicFirst, 7}};
    const auto city = open();
    const auto definition = definitionOf(city);
    for (const Case& one : cases) {
        // All four settings are written for each case, because they stay in the dataset and would
        // otherwise carry over to the next one.
        ASSERT_EQ(definition->put_OrderField(Bstr(one.field)), S_OK);
        ASSERT_EQ(definition->put_Ascending(one.ascending ? VARIANT_TRUE : VARIANT_FALSE), S_OK);
        ASSERT_EQ(definition->put_OrderBaseValue(one.base), S_OK);
        ASSERT_EQ(definition->put_MosaicOperatorType(one.type), S_OK);
        // The open mosaic has to follow its definition at once, without being opened again.
        EXPECT_EQ(valueAt(city, 7), one.value) << one.field << one.ascending << one.type;
        // A second object reads the setting from the file, not from the memory of the first.
        EXPECT_EQ(valueAt(open(), 7), one.value) << "it is kept";
    }
    // A refused value must be reported as an invalid argument, both for an unknown field and for a
    // type out of range.
    EXPECT_EQ(definition->put_OrderField(Bstr("Nothing")), E_INVALIDARG);
    EXPECT_EQ(definition->put_MosaicOperatorType(MosaicCustom), E_INVALIDARG);
    double size = 0;
    // No size was set, so the result comes from the MaxPS of the two images.
    EXPECT_EQ(definition->get_CellSize(&size), S_OK);
    EXPECT_EQ(size, 100);
}

// Gives a.tif a footprint smaller than its pixels and compares clipping by each image's own
// footprint with clipping by the boundary of the mosaic.
TEST_F(MosaicDefinitionTest, ClipsImages) {
    const auto city = open();
    const auto feature = rowOf(city, 1).query<IFeature>();
    // The new footprint ends at 500080 and 4999950, so with cells of 10 units it covers columns 0
    // to 7 and rows 0 to 4 of the image.
    ASSERT_EQ(feature->putref_Shape(newGeometry(polygonOf({500000, 4999950, 500080, 5000000})).get()), S_OK);
    ASSERT_EQ(feature->Store(), S_OK);
    const auto definition = definitionOf(city);
    // Row 7 is outside of the new footprint, but clipping is still off and the pixel shows.
    EXPECT_EQ(valueAt(city, 2, 7), 7);
    ASSERT_EQ(definition->put_ClipToFootprint(VARIANT_TRUE), S_OK);
    EXPECT_EQ(valueAt(city, 2, 2), 7);
    // Outside of its footprint a.tif is cut away, and b.tif only starts at column 5, so there is
    // no data.
    EXPECT_EQ(valueAt(city, 2, 7), -1);
    EXPECT_EQ(valueAt(city, 7, 2), 7);
    // Both images have pixels here. With a.tif cut off below row 4, the one beneath it appears.
    EXPECT_EQ(valueAt(city, 7, 7), 9);
    // Column 9 starts at 500090, to the right of the footprint's edge at 500080.
    EXPECT_EQ(valueAt(city, 9, 2), 9);
    {  // another program removes the footprint of the other image
        MosaicStore store = MosaicStore::open(path("City.qmd"));
        Table rows = store.catalog();
        Row row = rows.get(2).value();
        // The exchange keeps the shape for later and leaves the row without one, which the update
        // then writes.
        const Shape footprint = std::exchange(row.shape, {});
        rows.update(row);
        // A missing footprint must not keep the mosaic from being opened and read while clipping
        // is on.
        EXPECT_EQ(valueAt(open(), 7, 2), 7);
        // The footprint is put back because the boundary checks below depend on it.
        row.shape = footprint;
        rows.update(row);
    }
    // Only one kind of clipping is on at a time, so that its effect is seen alone.
    ASSERT_EQ(definition->put_ClipToFootprint(VARIANT_FALSE), S_OK);
    ASSERT_EQ(definition->put_ClipToBoundary(VARIANT_TRUE), S_OK);
    EXPECT_EQ(valueAt(city, 2, 7), -1);
    // With clipping by footprint this cell gave 9. The boundary includes the footprint of b.tif,
    // and inside of it the upper image shows even where its own footprint has ended.
    EXPECT_EQ(valueAt(city, 7, 7), 7) << "inside of the other image's footprint";
}

// Writes a property and a table through one object, lets it go at the end of the block and looks
// for both through another.
TEST_F(MosaicDefinitionTest, KeepsPropertiesAndTables) {
    {
        const auto city = open();
        ASSERT_EQ(city.query<IRasterKeyProperties>()->SetProperty(Bstr("ImageType"), Variant(3)), S_OK);
        Ref<ITable> table;
        // A table that doesn't exist yet is no error: the call succeeds and gives null.
        ASSERT_EQ(city->get_ColorCorrectionTable(table.out()), S_OK);
        EXPECT_FALSE(table);
        EXPECT_EQ(city.query<IMosaicTables>()->CreateColorCorrectionTable(), S_OK);
        // Creating the table twice is harmless, and S_FALSE says that it was already there.
        EXPECT_EQ(city.query<IMosaicTables>()->CreateColorCorrectionTable(), S_FALSE);
    }
    const auto city = open();
    Variant value;
    // The key is looked up in another case than it was written in.
    ASSERT_EQ(city.query<IRasterKeyProperties>()->GetProperty(Bstr("imagetype"), value.out()), S_OK);
    EXPECT_EQ(value, Variant(3));
    Ref<ITable> table;
    Ref<IFields> fields;
    ASSERT_EQ(city->get_ColorCorrectionTable(table.out()), S_OK);
    ASSERT_EQ(table->get_Fields(fields.out()), S_OK);
    int32_t index = -1;
    ASSERT_EQ(fields->FindFieldByAliasName(Bstr("Associated OID"), &index), S_OK);
    // The field has to exist and must not be the first column.
    EXPECT_GT(index, 0);

    Ref<IEnumDataset> members;
    Ref<IDataset> member;
    ASSERT_EQ(city.query<IMemberDatasets>()->get_Members(members.out()), S_OK);
    // Members come in the order of the catalog. S_FALSE marks the end after the second one.
    for (const int wanted : {7, 9}) {
        ASSERT_EQ(members->Next(member.out()), S_OK);
        EXPECT_EQ(valueAt(member), wanted);
    }
    EXPECT_EQ(members->Next(member.out()), S_FALSE);
}

// Stores a raster in a row, deletes its file and reads the pixels back, which must be the same to
// the last bit.
TEST_F(MosaicDefinitionTest, HoldsPixelsInItsTables) {
    // The values would suffer in a narrower type or as text: 0.1 and 1/3 have no exact binary
    // form, -1e300 is beyond the range of float, and 5e-320 is a subnormal double.
    const double values[] = {0.1, -1e300, 1 / 3.0, 0, 5e-320, 7};
    const OwnedPlane planes[] = {{3, 2, PT_F64}, {3, 2, PT_F64}, {3, 2, PT_F64}};
    {
        RasterWriter writer(path("surface.tif"), formatNamed("TIFF"),
                            {.columns = 3,
                             .rows = 2,
                             .bands = 3,
                             .type = PT_F64,
                             .transform = transformOf({500000, 5000000, 40, 40, 3, 2}),
                             .reference = utm33,
                             .noData = -1});
        std::vector<Plane> all;
        for (const OwnedPlane& owned : planes) {
            // The vector grows first, so its size is the number of the band, and the values are
            // multiplied by it: 0.1 becomes 0.2 in the second band. The plane is only a view, and
            // its memory belongs to planes.
            const Plane plane = all.emplace_back(owned.plane());
            for (int i = 0; i < 6; ++i)
                static_cast<double*>(plane.pixels)[i] = values[i] * static_cast<double>(all.size());
            plane.mask.fill(0, 6, true);
        }
        // One cell is missing in the second band alone, so a mask shared by the bands would be
        // noticed.
        all[1].mask.fill(3, 1, false);
        writer.write(0, 0, all);
        writer.finish();

        const auto city = open();
        ASSERT_EQ(city.query<IMosaicTables>()->CreateColorCorrectionTable(), S_OK);
        Ref<ITable> table;
        Ref<IRow> row;
        Ref<IRaster> raster;
        const auto surface = create<IRasterDataset2>(classes::RasterDataset);
        ASSERT_EQ(surface->OpenFromFile(Bstr(path("surface.tif"))), S_OK);
        ASSERT_EQ(surface->CreateFullRaster(raster.out()), S_OK);
        const auto value = create<IRasterValue>(classes::RasterValue);
        ASSERT_EQ(value->putref_Raster(raster.get()), S_OK);
        // The pixels themselves take 3 * 6 * 8 = 144 bytes. The limit leaves room for what
        // describes them but not for a large padded tile.
        EXPECT_LT(value.query<IKeptInRow>()->bytes().size(), 4000U) << "a tile takes more than all of its pixels";
        ASSERT_EQ(city->get_ColorCorrectionTable(table.out()), S_OK);
        ASSERT_EQ(table->CreateRowBuffer(row.out()), S_OK);
        ASSERT_EQ(row->put_Value(1, Variant(value)), S_OK);
        ASSERT_EQ(row->Store(), S_OK);
    }
    // The block above has let go of the raster and the mosaic. From here on the pixels can only
    // come from the table.
    std::filesystem::remove(path("surface.tif"));
    // Declared outside of the block, so the dataset has to go on working after its row, table and
    // mosaic have been released.
    Ref<IRasterDataset> dataset;
    {
        Ref<ITable> table;
        Ref<IRow> row;
        ASSERT_EQ(open()->get_ColorCorrectionTable(table.out()), S_OK);
        ASSERT_EQ(table->GetRow(1, row.out()), S_OK);
        ASSERT_EQ(row.query<IRasterCatalogItem>()->get_RasterDataset(dataset.out()), S_OK);
    }
    // Three columns and two rows of 40 units make 120 x 80, which gives the right edge 500120 and
    // the lower edge 4999920.
    EXPECT_EQ(extentOfDataset(dataset), (Box2{500000, 4999920, 500120, 5000000}));
    Bstr name;
    ASSERT_EQ(dataset->get_CompleteName(name.out()), S_OK);
    // The row has id 1, as a.tif has in the catalog. A name looked up by id alone would be that of
    // the wrong image.
    EXPECT_EQ(name.str(), "") << "the catalog's row of this number is another image";
    Ref<IRaster> raster;
    ASSERT_EQ(dataset.query<IRasterDataset2>()->CreateFullRaster(raster.out()), S_OK);
    std::vector<Plane> all;
    for (const OwnedPlane& owned : planes) {
        all.push_back(owned.plane());
        // The planes still hold the written values. They are overwritten with -1, which isn't
        // among the expected ones, so a read that does nothing can't pass.
        std::fill_n(static_cast<double*>(all.back().pixels), 6, -1);
    }
    pixelsOf(raster.get()).read({0, 0, 3, 2}, all);
    for (size_t band = 0; band < 3; ++band)
        for (size_t i = 0; i < 6; ++i) {
            // The bands count from zero here, so band 1 is the second one, whose cell 3 was marked
            // as missing.
            ASSERT_EQ(all[band].mask.isValid(i), band != 1 || i != 3) << band << i;
            if (!all[band].mask.isValid(i)) continue;
            EXPECT_EQ(static_cast<double*>(all[band].pixels)[i], values[i] * static_cast<double>(band + 1));
        }
}

// A loader reserves a place for a raster whose pixels are written later.
TEST_F(MosaicDefinitionTest, TakesRastersFromALoader) {
    // The loader describes a raster of two bands, 4 x 3 cells of 20 units, and is used once
    // without pixels and once with them.
    const auto city = open();
    Ref<ITable> table;
    Ref<IRow> row;
    check(city.query<IMosaicTables>()->CreateColorCorrectionTable());
    check(city->get_ColorCorrectionTable(table.out()));
    check(table->CreateRowBuffer(row.out()));

    const auto loader = create<IEmptyRasterLoaderHelper>(classes::EmptyRasterLoaderHelper);
    check(loader->put_BandCount(2));
    check(loader->put_PixelType(PT_F64));
    check(loader->put_ColumnCount(4));
    check(loader->put_RowCount(3));
    check(loader->putref_Extent(newEnvelope({500000, 4999940, 500080, 5000000}).get()));
    check(loader->putref_SpatialReference(newReference(utm33).get()));
    const Ref<IPixelBlock> block = newPixelBlock({2, 4, 3, PT_F64});
    // The planes point into the block, so writing to them fills it. Sevenths are used because they
    // have no exact binary form.
    for (const Plane& plane : planesOf(block.get()))
        for (int i = 0; i < 12; ++i) static_cast<double*>(plane.pixels)[i] = i / 7.0;
    // The same row buffer is stored twice. The first store creates row 1 and the second replaces
    // its raster, so GetRow(1) finds the empty raster first and the filled one afterwards.
    for (const bool isFilled : {false, true}) {
        const auto value = create<IRasterValue>(classes::RasterValue);
        if (isFilled) check(loader->putref_Pixels(block.get()));
        ASSERT_EQ(value.query<IRasterValueLoading>()->putref_Loader(loader.query<IRasterLoaderHelper>().get()), S_OK);
        check(row->put_Value(1, Variant(value)));
        check(row->Store());

        Ref<IRow> stored;
        Ref<IRasterDataset> dataset;
        check(table->GetRow(1, stored.out()));
        check(stored.query<IRasterCatalogItem>()->get_RasterDataset(dataset.out()));
        EXPECT_EQ(extentOfDataset(dataset), (Box2{500000, 4999940, 500080, 5000000}));
        Ref<IRaster> raster;
        check(dataset.query<IRasterDataset2>()->CreateFullRaster(raster.out()));
        const OwnedPlane planes[] = {{4, 3, PT_F64}, {4, 3, PT_F64}};
        pixelsOf(raster.get()).read({0, 0, 4, 3}, std::vector{planes[0].plane(), planes[1].plane()});
        for (const OwnedPlane& plane : planes) {
            // A reserved raster has its place and size but no valid cell. A filled one has all 4 *
            // 3 = 12.
            EXPECT_EQ(plane.plane().mask.countValid(), isFilled ? 12u : 0u);
            if (isFilled) {
                EXPECT_EQ(static_cast<double*>(plane.plane().pixels)[11], 11 / 7.0);
            }
        }
    }
    // The block still has 4 columns, so the loader now contradicts itself and the value has to
    // refuse it.
    check(loader->put_ColumnCount(5));
    EXPECT_EQ(
        create<IRasterValueLoading>(classes::RasterValue)->putref_Loader(loader.query<IRasterLoaderHelper>().get()),
        E_INVALIDARG)
        << "it has other pixels";

    // A reserved place takes no room, however large it is.
    const auto later = create<IRasterValueLoading>(classes::RasterValue);
    // The old block is taken away first, since it wouldn't fit the new size.
    check(loader->putref_Pixels(nullptr));
    // The loop goes over two setters, given as member pointers, and sets both sides to 2000.
    // Written out, the two bands of doubles would take 2000 * 2000 * 2 * 8 = 64 million bytes, and
    // the check below allows less than 10000.
    for (const auto put : {&IEmptyRasterLoaderHelper::put_ColumnCount, &IEmptyRasterLoaderHelper::put_RowCount})
        check((loader.get()->*put)(2000));
    check(later->putref_Loader(loader.query<IRasterLoaderHelper>().get()));
    EXPECT_LT(later.query<IKeptInRow>()->bytes().size(), 10000u);
}

// The mosaic has the cells of the finest image, whichever was added first.
TEST_F(MosaicDefinitionTest, LosesNoDetail) {
    // The coarse image is 10 * 40 = 400 units wide and is added first. If the mosaic took its
    // cells from the first image, it would have 10 columns instead of 400 / 10 = 40.
    const std::string coarse =
        image("coarse.tif", 0, 30, {.transform = transformOf({500000, 5000000, 40, 40, 10, 10})});
    MosaicStore::create(path("Town.qmd"), utm33).add({coarse, path("a.tif"), path("b.tif")});
    const auto town = create<IMosaicDataset>(classes::MosaicDataset);
    ASSERT_EQ(town->Open(Bstr(path("Town.qmd"))), S_OK);
    Ref<IRaster> raster;
    ASSERT_EQ(town.query<IRasterDataset2>()->CreateFullRaster(raster.out()), S_OK);
    int32_t width = 0;
    ASSERT_EQ(raster.query<IRasterProps>()->get_Width(&width), S_OK);
    EXPECT_EQ(width, 40);
    // The last cell lies in the coarse image only, which has to be resampled to the finer cells.
    EXPECT_EQ(valueAt(town, 39, 39), 30);

    // An image with tiny cells doesn't set the cell size of its mosaic, which would have too many cells.
    const std::string tiny =
        image("tiny.tif", 0, 40, {.transform = transformOf({500000, 5000000, 1e-7, 1e-7, 10, 10})});
    // The image is accepted as a row. If its cells set the size, the mosaic would need 400 / 1e-7
    // = 4 billion columns, more than a 32-bit width can hold.
    ASSERT_EQ(MosaicStore::open(path("Town.qmd")).add({tiny}).ids.size(), 1u);
    const auto again = create<IMosaicDataset>(classes::MosaicDataset);
    ASSERT_EQ(again->Open(Bstr(path("Town.qmd"))), S_OK);
    EXPECT_EQ(valueAt(again, 9, 9), 30);
}

// The images are rotated, placed by control points, and a raster with a palette.
TEST_F(MosaicDefinitionTest, ShowsImagesWhereTheyAre) {
    // The first image is turned by 45 degrees: a step along a row moves 10 units right and 10 up,
    // a step down a column 10 right and 10 down. Its corners are 501000, 5000000, then 501100,
    // 5000100, then 501200, 5000000 and 501100, 4999900. The second has the identity transform, so
    // its place has to come from the control points added below.
    const std::string turned = image("turned.tif", 0, 50, {.transform = {{501000, 10, 10, 5000000, 10, -10}}}),
                      points = image("points.tif", 0, 60, {.transform = {{0, 1, 0, 0, 0, 1}}}),
                      codes = image("codes.tif", 502000, 1, {.colors = {{1, 2, 3}, {200, 100, 50}}});
    {
        const GdalErrors errors(points);
        // The file is closed at the end of the block, which writes the control points before the
        // mosaic reads them.
        const std::unique_ptr<GDALDataset> file(GDALDataset::Open(points.c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE));
        std::vector<GDAL_GCP> corners(4);
        GDALInitGCPs(4, corners.data());
        // The remainder of i picks the column and the quotient the row of a corner. For i = 3 the
        // pixel 10, 10 is tied to 503200, 4999800, so a cell measures 20 units.
        for (size_t i = 0; i < 4; ++i) {
            corners[i].dfGCPPixel = i % 2 * 10.0;
            corners[i].dfGCPLine = i / 2 * 10.0;
            corners[i].dfGCPX = 503000 + i % 2 * 200.0;
            corners[i].dfGCPY = 5000000 - i / 2 * 200.0;
        }
        OGRSpatialReference reference;
        reference.importFromEPSG(32633);
        ASSERT_EQ(file->SetGCPs(4, corners.data(), &reference), CE_None);
        // Frees the strings that GDALInitGCPs allocated. The dataset has its own copy of the
        // points by now.
        GDALDeinitGCPs(4, corners.data());
    }
    MosaicStore city = MosaicStore::create(path("Town.qmd"), utm33);
    const auto added = city.add({turned, points, codes});
    // The reason is only looked up if the check fails, so an empty list of refusals does no harm.
    ASSERT_EQ(added.ids.size(), 3u) << added.refusedImages.at(0).reason;
    const Shape footprint = city.catalog().get(added.ids[0])->shape;
    // The diagonals of the turned square are 200 units long, so its area is 200 * 200 / 2 = 20000.
    // The box around it would have 40000.
    EXPECT_NEAR(areaOf(footprint), 20000, 1);
    const Box2 extent = extentOf(footprint), ofPoints = extentOf(city.catalog().get(added.ids[1])->shape);
    EXPECT_NEAR(extent.xMin, 501000, 1e-6);
    EXPECT_NEAR(extent.yMax, 5000100, 1e-6);
    EXPECT_NEAR(ofPoints.xMin, 503000, 1e-6);
    EXPECT_NEAR(ofPoints.yMin, 4999800, 1e-6);

    const auto town = create<IMosaicDataset>(classes::MosaicDataset);
    ASSERT_EQ(town->Open(Bstr(path("Town.qmd"))), S_OK);
    Ref<IRaster> raster;
    ASSERT_EQ(town.query<IRasterDataset2>()->CreateFullRaster(raster.out()), S_OK);
    const auto shown = raster.query<IRaster2>();
    // Looks up a cell by map coordinates, so the test needn't know the mosaic's grid. An empty
    // variant means no data and becomes -1.
    const auto valueThere = [&](double x, double y) {
        int32_t column = 0, row = 0;
        Variant value;
        check(shown->MapToPixel(x, y, &column, &row));
        check(shown->GetPixelValue(0, column, row, value.out()));
        return value.empty() ? -1 : value.as<int>();
    };
    EXPECT_EQ(valueThere(501100, 5000000), 50);
    // The point is inside the box around the turned image but not in the image: 20 units from the
    // left corner it reaches only 20 units up, and the point is 80 up.
    EXPECT_EQ(valueThere(501020, 5000080), -1);
    EXPECT_EQ(valueThere(503100, 4999900), 60);
    EXPECT_EQ(valueThere(502050, 4999950), 1);
    Ref<IRasterColormap> colors;
    ASSERT_EQ(shown->get_Colormap(colors.out()), S_OK);
    // The mosaic offers a colormap although only one of its three images has a palette.
    EXPECT_TRUE(colors);
}

// The same code has another colour in each image. All are shown in their own colours, also if one file is missing.
TEST_F(MosaicDefinitionTest, ShowsEachImageInItsOwnColours) {
    // Every pixel has the code 1, which means green, red, blue and green in the four images. The
    // mosaic may give out other codes, as long as each leads to the right colour.
    const ColorEntry red{200, 0, 0}, green{0, 200, 0}, blue{0, 0, 200};
    const Colors palettes[] = {{red, green}, {green, red}, {green, blue}, {red, green}};
    MosaicStore town = MosaicStore::create(path("Town.qmd"), utm33);
    for (int i = 0; i < 4; ++i)
        town.add({image(std::to_string(i) + ".tif", 500000 + i * 100, 1, {.colors = palettes[i]})});
    for (const bool isFirstThere : {true, false}) {
        if (!isFirstThere) {  // and rows of older versions have no colours
            // With the colours gone from the rows, they have to be read from the image files, and
            // the first of these no longer exists. One missing file must not cost the others their
            // colours.
            std::filesystem::remove(path("0.tif"));
            Table rows = town.catalog();
            const auto field = static_cast<size_t>(rows.schema().findRaster());
            for (int64_t id = 1; id <= 4; ++id) {
                // The raster column holds a packed record. It is unpacked, stripped of its colours
                // and packed again, and the rest of the row stays as it was.
                ItemRecord item = town.item(id);
                item.colors.clear();
                Row row = rows.get(id).value();
                row.values[field] = item.pack();
                rows.update(row);
            }
        }
        const auto city = create<IMosaicDataset>(classes::MosaicDataset);
        ASSERT_EQ(city->Open(Bstr(path("Town.qmd"))), S_OK);
        Ref<IRaster> raster;
        Ref<IRasterColormap> colormap;
        Variant colors;
        check(city.query<IRasterDataset2>()->CreateFullRaster(raster.out()));
        check(raster.query<IRaster2>()->get_Colormap(colormap.out()));
        check(colormap->get_Colors(colors.out()));
        // The first image has no pixels left to check once its file is removed.
        for (int i = isFirstThere ? 0 : 1; i < 4; ++i) {
            const auto [red, green, blue, alpha] = palettes[i][1];
            // The images are 10 columns wide, so column i * 10 is the first of image i. The value
            // there is the place in the list of colours. Red is in the lowest byte, so green 200
            // gives 200 << 8 = 51200, and the mask drops the top byte, which isn't compared.
            EXPECT_EQ(colors.list<int32_t>().at(static_cast<size_t>(valueAt(city, i * 10))) & 0xFFFFFF,
                      red | green << 8 | blue << 16)
                << i;
        }
    }
}

// Codes are kept if a palette only lacks colours of another one, or if two classes look alike.
TEST_F(MosaicDefinitionTest, KeepsCodesThatMeanTheSameInAllImages) {
    // Black stands for an entry without a colour. The palettes differ at code 1 (red and none),
    // code 2 (none and blue) and code 5 (only in the second), but no code has two real colours. In
    // the first palette codes 0 and 1 are both red, and they still must not be merged.
    const ColorEntry red{200, 0, 0}, green{0, 200, 0}, blue{0, 0, 200}, none{0, 0, 0};
    MosaicStore town = MosaicStore::create(path("Town.qmd"), utm33);
    town.add({image("0.tif", 500000, 1, {.noData = 0, .colors = {red, red, none, none, green}}),
              image("1.tif", 500100, 2, {.colors = {red, none, blue, none, green, red}})});
    const auto city = create<IMosaicDataset>(classes::MosaicDataset);
    ASSERT_EQ(city->Open(Bstr(path("Town.qmd"))), S_OK);
    // Columns 0 and 10 are the first of each image. Both give the code from the file, so nothing
    // was renumbered.
    EXPECT_EQ(valueAt(city, 0), 1);
    EXPECT_EQ(valueAt(city, 10), 2);
}

// The name of a computed raster is only valid in this process. A row with it could never be opened again.
TEST_F(MosaicDefinitionTest, RowsRefuseComputedRastersThatNoFileHolds) {
    // Wraps a raster from a file in a function raster, whose input is passed as an array in the
    // argument called Rasters.
    const auto image = create<IRasterDataset2>(classes::RasterDataset);
    check(image->OpenFromFile(Bstr(path("a.tif"))));
    Ref<IRaster> raster;
    check(image->CreateFullRaster(raster.out()));
    const auto rasters = newArray();
    check(rasters->Add(raster.get()));
    const auto arguments = create<IRasterFunctionArguments>(classes::BandCompositeFunctionArguments);
    check(arguments->PutValue(Bstr("Rasters"), Variant(rasters.query<IUnknown>())));
    const auto computed = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(computed->Init(create<IUnknown>(classes::BandCompositeFunction).get(), arguments.get()));
    const auto value = create<IRasterValue>(classes::RasterValue);
    // The refusal comes when the raster is set, before a row could be stored with it.
    EXPECT_EQ(value->putref_RasterDataset(computed.query<IRasterDataset>().get()), E_INVALIDARG);
    // The input of the function is accepted by the same value object, so the refusal is due to the
    // computed raster and leaves the object usable.
    EXPECT_EQ(value->putref_RasterDataset(image.query<IRasterDataset>().get()), S_OK);
}

}  // namespace vexa
