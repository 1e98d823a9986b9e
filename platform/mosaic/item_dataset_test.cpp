// Images of a catalog as datasets, used as in an image registration.
#include <vexa/dataset_edit.h>
#include <vexa/function_raster.h>
#include <vexa/xforms.h>

#include "platform/core/containers.h"
#include "platform/core/pack.h"
#include "platform/mosaic/item_source.h"
#include "platform/mosaic/test_folder.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/save_raster.h"

#include <barrier>
#include <csignal>
#include <future>
#include <thread>

#include <sys/resource.h>

namespace vexa {
namespace {

// Three points that aren't on one line fix a polynomial of the first order exactly. With east =
// 1000, x = 500000 becomes 501000 and y stays, in metres of UTM zone 33.
Ref<IGeodataXform> shiftOf(double east) {
    const auto shift = create<IPolynomialXform>(classes::PolynomialXform);
    const auto corners = [](double x) {
        const Shape points{.kind = ShapeKind::multipoint, .points = {{x, 5e6}, {x + 100, 5e6}, {x, 5e6 + 100}}};
        return newGeometry(points).query<IPointCollection>();
    };
    check(shift->DefineFromControlPoints(corners(500000).get(), corners(500000 + east).get(), 1));
    check(shift->putref_SpatialReference(newReference(SpatialReference::fromCode(32633)).get()));
    return shift;
}

class ItemDatasetTest : public MosaicFolder {};

}  // namespace

// Both images cover the same ground, and the first row lies on top. While its file is missing,
// reading has to fail instead of quietly showing the 9 from below.
TEST_F(ItemDatasetTest, HidesWhatLiesBelowUntilItIsRemoved) {
    MosaicStore city = MosaicStore::create(path("City.qmd"), utm33);
    city.add({image("a.tif", 500000, 7), image("below.tif", 500000, 9)});
    std::filesystem::remove(path("a.tif"));
    EXPECT_ANY_THROW(valueAt(open()));
    Ref<IStringArray> gone;
    // Removes the rows whose images are gone and returns their paths. Only then does the lower
    // image show.
    check(open().query<IMosaicDatasetEdit>()->RemoveMissing(gone.out()));
    EXPECT_EQ(valuesOf(gone.get()), std::vector{path("a.tif")});
    EXPECT_EQ(valueAt(open()), 9);
}

TEST_F(ItemDatasetTest, IsTheSameByEveryRoad) {
    MosaicStore::create(path("City.qmd"), utm33).add({image("a.tif", 500000, 7), image("b.tif", 500200, 9)});
    const auto city = open();
    // Row 2 is b.tif, which starts 200 m east of a.tif. An item that opened the wrong row would
    // show 7 instead of 9.
    const Ref<IRow> row = rowOf(city, 2);

    std::vector<Ref<IUnknown>> items;
    Ref<IRasterDataset> dataset;
    check(row.query<IRasterCatalogItem>()->get_RasterDataset(dataset.out()));
    items.push_back(dataset);
    // The first path gives the id; the second also names the mosaic inside the catalog and finds
    // the row by a condition on another field.
    for (const char* name : {"City.qmd/Raster.OBJECTID=2", "City.qmd/City/Raster.Name = 'b'"}) {
        items.push_back(create<IUnknown>(classes::MosaicItem));
        ASSERT_EQ(items.back().query<IRasterDataset>()->OpenFromFile(Bstr(path(name))), S_OK);
    }
    // The last road leads through a raster workspace: the folder is opened, and the item is named
    // relative to it.
    Ref<IWorkspace> folder;
    check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)->OpenFromFile(Bstr(path("")), 0, folder.out()));
    ASSERT_EQ(folder.query<IRasterWorkspace>()->OpenRasterDataset(Bstr("City.qmd/Raster.OBJECTID=2"), dataset.out()),
              S_OK);
    items.push_back(dataset);
    for (const auto& item : items) {
        EXPECT_EQ(valueAt(item), 9);
        EXPECT_EQ(extentOfDataset(item), (Box2{500200, 4999900, 500300, 5000000}));
        Bstr text;
        ASSERT_EQ(item.query<IRasterDataset>()->get_CompleteName(text.out()), S_OK);
        // Whichever way an item was opened, it gives the path with the id, not the one it was
        // opened by.
        EXPECT_EQ(text.str(), path("City.qmd/Raster.OBJECTID=2"));
        Ref<IStringArray> files;
        ASSERT_EQ(item.query<IDatasetFiles>()->get_Files(files.out()), S_OK);
        // The catalog isn't among the files, only the image.
        EXPECT_EQ(valuesOf(files.get()), std::vector<std::string>{path("b.tif")});
    }

    // A worker gets the packed name, and opens the image without the catalog.
    Ref<IName> name;
    ASSERT_EQ(items[0].query<IDataset>()->get_FullName(name.out()), S_OK);
    int64_t id = 0;
    Bstr text;
    ASSERT_EQ(name.query<IItemName>()->get_ID(&id), S_OK);
    EXPECT_EQ(id, 2);
    ASSERT_EQ(name.query<IItemName>()->get_ItemName(text.out()), S_OK);
    EXPECT_EQ(text.str(), "b");
    const auto other = create<IItemName>(classes::MosaicItemName);  // knows the catalog, but not its table
    Ref<IWorkspaceName> catalog;
    check(name.query<IDatasetName>()->get_WorkspaceName(catalog.out()));
    check(other.query<IDatasetName>()->putref_WorkspaceName(catalog.get()));
    // Row 1 is asked for on purpose. The name came from row 2, so an "a" can only have been looked
    // up in the catalog.
    check(other->put_ID(1));
    ASSERT_EQ(other->get_ItemName(text.out()), S_OK);
    EXPECT_EQ(text.str(), "a");
    // Packed while the catalog is still in place. It is renamed before the name is opened, so the
    // image has to be found from the packed data alone.
    const Variant packed = PackObject(name.get());
    std::filesystem::rename(path("City.qmd"), path("away.qmd"));
    // In the lambda a failed ASSERT_EQ leaves only the lambda; the test goes on after join().
    std::thread([&] {
        Ref<IUnknown> there;
        ASSERT_EQ(UnpackObject(packed).query<IName>()->Open(there.out()), S_OK);
        EXPECT_EQ(valueAt(there), 9);
    }).join();

    const auto none = create<IRasterDataset>(classes::MosaicItem);
    // The catalog has two rows, so a condition can be well formed and still find nothing.
    EXPECT_EQ(none->OpenFromFile(Bstr(path("away.qmd/Raster.OBJECTID=3"))), E_FAIL);
    // Only a condition may follow the dot. Text with a second statement is refused, and the count
    // below shows that the table still has its rows.
    EXPECT_NE(none->OpenFromFile(Bstr(path("away.qmd/Raster.1=1; DROP TABLE QMD_City_CAT"))), S_OK);
    EXPECT_EQ(MosaicStore::open(path("away.qmd")).catalog().count(), 2);
}

// A function raster is an image like any other. One that is computed from its own catalog raises an error instead of an
// endless recursion.
TEST_F(ItemDatasetTest, IsAFunctionRaster) {
    const std::string a = image("a.tif", 500000, 7), b = image("b.tif", 500200, 9);
    // The pyramid is made before the function raster is saved, so that the level of 2 can be
    // expected through b.qfr as well.
    RasterSource::open(b)->buildPyramids(Resampling::nearest, 1);
    // Saves a geometric function over the given dataset, without a transform, so it shows the
    // pixels where they lie. Saving under the same name again replaces the chain.
    const auto save = [&](const char* name, const Ref<IRasterDataset>& of) {
        const auto arguments = create<IRasterFunctionArguments>(classes::GeometricFunctionArguments);
        check(arguments->PutValue(Bstr("Raster"), Variant(of)));
        const auto chain = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
        check(chain->Init(create<IUnknown>(classes::GeometricFunction).get(), arguments.get()));
        check(chain.query<IFunctionRasterFile>()->Save(Bstr(path(name)), nullptr));
        return path(name);
    };
    const auto file = create<IRasterDataset>(classes::RasterDataset);
    check(file->OpenFromFile(Bstr(b)));
    ASSERT_TRUE(MosaicStore::create(path("City.qmd"), utm33).add({a, save("b.qfr", file)}).refusedImages.empty());
    // Cells are 10 m wide and b starts 200 m east of a, so b covers columns 20 to 29 of the
    // mosaic. Column 25 lies inside it.
    EXPECT_EQ(valueAt(open(), 25, 5), 9);
    EXPECT_EQ(openImage(path("b.qfr"))->shape()->levels, std::vector<double>{2});
    Ref<IRasterDataset> item;
    check(rowOf(open(), 2).query<IRasterCatalogItem>()->get_RasterDataset(item.out()));
    EXPECT_EQ(valueAt(item), 9);

    // Now b.qfr is computed from the mosaic that has b.qfr as its second row, which closes the
    // circle.
    save("b.qfr", open().query<IRasterDataset>());
    // The first cell needs only a.tif and still reads 7. Just the cells that b.qfr covers raise
    // the error.
    EXPECT_EQ(valueAt(open()), 7);
    EXPECT_THROW(valueAt(open(), 25, 5), Failure);
}

// The same order as in a block adjustment: the image is saved while a cursor is at its row.
TEST_F(ItemDatasetTest, KeepsAnAdjustment) {
    MosaicStore::create(path("City.qmd"), utm33).add({image("a.tif", 500000, 7)});
    // What this lambda opens is released when it ends, so the checks after it see what was stored
    // and not what an open object remembers.
    const auto change = [&] {
        const auto city = open();
        Ref<IFeatureClass> catalog;
        ASSERT_EQ(city->get_Catalog(catalog.out()), S_OK);
        const auto alignment = create<IFieldEdit>(classes::Field);
        alignment->put_Name(Bstr("Alignment"));
        alignment->put_Type(FieldInteger);
        ASSERT_EQ(catalog->AddField(alignment.get()), S_OK);
        Ref<ICursor> rows;
        Ref<IRow> row;
        ASSERT_EQ(catalog->Update(nullptr, rows.out()), S_OK);
        ASSERT_EQ(rows->NextRow(row.out()), S_OK);
        Ref<IRasterDataset> item;
        ASSERT_EQ(row.query<IRasterCatalogItem>()->get_RasterDataset(item.out()), S_OK);

        Ref<IRasterFunctionArguments> arguments;
        ASSERT_EQ(item.query<IFunctionRasterDataset>()->get_FunctionArguments(arguments.out()), S_OK);
        const auto geometric = arguments.query<IGeometricFunctionArguments>();
        // The transform goes straight into the arguments of the open item, without
        // AlterGeodataXform(). The extent follows at once, but the row has to be written by a
        // save.
        ASSERT_EQ(geometric->putref_GeodataXform(shiftOf(1000).get()), S_OK);
        // An extra argument has to survive under its own name. Save() copies arguments by the
        // names they report, not from a fixed list.
        ASSERT_EQ(arguments->PutValue(Bstr("_xf"), Variant(shiftOf(1))), S_OK);
        // Setting a key property already saves the item, including the transform set above. The
        // explicit Save() below has to work after it as well.
        ASSERT_EQ(item.query<IRasterKeyProperties>()->SetProperty(Bstr("AdjustmentQuality"), Variant(0.25)), S_OK);
        EXPECT_NEAR(extentOfDataset(item).xMin, 501000, 1e-3);
        ASSERT_EQ(item.query<IMemberDatasets>()->Save(), S_OK);

        const Shape footprint = polygonOf({501000, 4999900, 501100, 5000000});
        // The row object was read before the item saved itself. Its update has to add footprint
        // and field without bringing back the older function or transform.
        ASSERT_EQ(row.query<IFeature>()->putref_Shape(newGeometry(footprint).get()), S_OK);
        int32_t field = -1;
        rows->FindField(Bstr("Alignment"), &field);
        ASSERT_EQ(row->put_Value(field, Variant(2)), S_OK);
        ASSERT_EQ(rows->UpdateRow(row.get()), S_OK);
    };
    std::thread(change).join();

    const auto city = open();
    const Ref<IRow> row = rowOf(city, 1);
    Ref<IFields> fields;
    int32_t field = -1;
    Variant value;
    check(row->get_Fields(fields.out())), check(fields->FindField(Bstr("Alignment"), &field));
    ASSERT_EQ(row->get_Value(field, value.out()), S_OK);
    EXPECT_EQ(value.as<int>(), 2);
    Ref<IGeometry> shape;
    row.query<IFeature>()->get_Shape(shape.out());
    // Compared exactly, because the footprint was given as a polygon. The extent of the item is
    // computed through the transform, and is compared within a millimetre.
    EXPECT_EQ(extentOf(shapeOf(shape.get())).xMin, 501000);

    Ref<IRasterDataset> item;
    ASSERT_EQ(row.query<IRasterCatalogItem>()->get_RasterDataset(item.out()), S_OK);
    EXPECT_NEAR(extentOfDataset(item).xMin, 501000, 1e-3);
    EXPECT_EQ(valueAt(item), 7);
    // The name was set with capitals. Key properties are found regardless of case.
    ASSERT_EQ(item.query<IRasterKeyProperties>()->GetProperty(Bstr("adjustmentquality"), value.out()), S_OK);
    EXPECT_EQ(value.as<double>(), 0.25);
    Ref<IRasterFunctionArguments> arguments;
    ASSERT_EQ(item.query<IFunctionRasterDataset>()->get_FunctionArguments(arguments.out()), S_OK);
    ASSERT_EQ(arguments->GetValue(Bstr("_xf"), value.out()), S_OK);
    EXPECT_TRUE(value.object<IPolynomialXform>());
    EXPECT_NEAR(extentOfDataset(city).xMin, 501000, 1e-3) << "the whole shows the image there, too";

    // The catalog describes the image even when its file is gone or empty, and finds it after it was moved.
    std::filesystem::create_directory(path("new"));
    std::filesystem::rename(path("a.tif"), path("new/a.tif"));
    // In the first round nothing lies at the old path, in the second an empty file does. Both
    // times the item opens and knows its extent, and only reading its pixels fails.
    for (const bool isEmpty : {false, true}) {
        if (isEmpty) std::ofstream(path("a.tif")).flush();
        ASSERT_EQ(rowOf(city, 1).query<IRasterCatalogItem>()->get_RasterDataset(item.out()), S_OK);
        EXPECT_NEAR(extentOfDataset(item).xMin, 501000, 1e-3);
        EXPECT_THROW(valueAt(item), Failure);
    }
    // The result counts the changed images. The empty a.tif still lies in the old folder, so
    // reading 7 afterwards proves that the row points to the new one.
    EXPECT_EQ(MosaicStore::open(path("City.qmd")).replaceFolders({{path(""), path("new")}}), 1);
    ASSERT_EQ(rowOf(city, 1).query<IRasterCatalogItem>()->get_RasterDataset(item.out()), S_OK);
    EXPECT_EQ(valueAt(item), 7);
    EXPECT_NEAR(extentOfDataset(item).xMin, 501000, 1e-3);
}

TEST_F(ItemDatasetTest, TakesAnotherPlaceAndProperties) {
    MosaicStore::create(path("City.qmd"), utm33).add({image("a.tif", 500000, 7)});
    const auto opened = [&] {
        Ref<IRasterDataset> item;
        check(rowOf(open(), 1).query<IRasterCatalogItem>()->get_RasterDataset(item.out()));
        return item;
    };
    const auto edit = opened().query<IGeoDatasetSchemaEdit2>();
    // Opened before the changes below, so it keeps the old place. It measures statistics near the
    // end, which must not write that place back.
    const Ref<IRasterDataset> older = opened();
    VARIANT_BOOL can = VARIANT_FALSE;
    ASSERT_EQ(edit->get_CanAlterGeodataXform(&can), S_OK);
    EXPECT_TRUE(can);
    ASSERT_EQ(edit->AlterGeodataXform(shiftOf(1000).get()), S_OK);
    // The coordinates are those of a UTM zone, but the reference counts in degrees. Such a place
    // can't be brought into the catalog's reference.
    const Ref<IGeodataXform> nowhere = shiftOf(2000);
    check(nowhere->putref_SpatialReference(newReference(SpatialReference::fromCode(4326)).get()));
    EXPECT_TRUE(failed(edit->AlterGeodataXform(nowhere.get()))) << "metres aren't degrees";
    // After the refusal both have to be at the former place: the open item, whose chain had
    // already been changed, and the row, read here through a new item.
    EXPECT_NEAR(extentOfDataset(edit.query<IRasterDataset>()).xMin, 501000, 1e-3);
    EXPECT_NEAR(extentOfDataset(opened()).xMin, 501000, 1e-3);
    Ref<IGeometry> shape;
    check(rowOf(open(), 1).query<IFeature>()->get_Shape(shape.out()));
    EXPECT_NEAR(extentOf(shapeOf(shape.get())).xMin, 501000, 1e-3);
    // Adding a known path gives the id of the existing row. The image is looked at again, yet its
    // correction has to stay.
    EXPECT_EQ(MosaicStore::open(path("City.qmd")).add({path("a.tif")}).ids, std::vector<int64_t>{1});
    EXPECT_NEAR(extentOfDataset(opened()).xMin, 501000, 1e-3) << "looked at anew, it lost its place";

    // Changes only the reference and keeps the numbers of the transform: x is still about 501000,
    // but now counted in zone 32.
    ASSERT_EQ(edit->AlterSpatialReference(newReference(SpatialReference::fromCode(32632)).get()), S_OK);
    Ref<ISpatialReference> reference;
    check(opened().query<IGeoDataset>()->get_SpatialReference(reference.out()));
    EXPECT_EQ(systemOf(reference.get()).code(), 32632);
    check(rowOf(open(), 1).query<IFeature>()->get_Shape(shape.out()));
    // The central meridian of zone 32 lies 6 degrees west of that of zone 33, about 470 km at this
    // latitude. In the catalog's zone 33 the image therefore starts near 30000 instead of 501000.
    EXPECT_LT(extentOf(shapeOf(shape.get())).xMin, 200000) << "a zone further west";

    // Set through a third item, so the one opened first doesn't know this property. It must still
    // be there after that one has stored its statistics.
    check(opened().query<IRasterKeyProperties>()->SetProperty(Bstr("Clouds"), Variant(0.5)));
    check(older.query<IRasterDatasetEdit>()->ComputeStatistics(0));
    check(opened().query<IGeoDataset>()->get_SpatialReference(reference.out()));
    EXPECT_EQ(systemOf(reference.get()).code(), 32632) << "statistics say nothing of the place";
    Variant clouds;
    check(opened().query<IRasterKeyProperties>()->GetProperty(Bstr("clouds"), clouds.out()));
    EXPECT_EQ(clouds, Variant(0.5));
}

// A correction leads from the file's georeference to the map. It stays valid if the file gets other pixels, or the same
// georeference with other rounding.
TEST_F(ItemDatasetTest, CorrectsFilesOnlyWhereTheyLay) {
    MosaicStore city = MosaicStore::create(path("City.qmd"), utm33);
    city.add({image("a.tif", 500000, 7)});
    city.catalog().addField({.name = "Alignment", .type = FieldType::integer});
    Table points = city.database().createTable(
        "City_TiePoints",
        {.fields = {{.name = "ImageID", .type = FieldType::integer}, {.name = "Status", .type = FieldType::integer}}});
    // One point belongs to image 1, the other to an image 2 that the catalog doesn't have. The
    // second must stay in use throughout, so the counts below are 2 or 1.
    for (const int64_t id : {1, 2}) points.insert({0, {id, int64_t{1}}, {}});
    const auto item = [&] {
        Ref<IRasterDataset> dataset;
        check(rowOf(open(), 1).query<IRasterCatalogItem>()->get_RasterDataset(dataset.out()));
        return dataset;
    };
    // The file lies at 500000 and the correction shows it at 501000. The checks below tell by this
    // difference whether it was kept.
    EXPECT_EQ(item().query<IGeoDatasetSchemaEdit2>()->AlterGeodataXform(shiftOf(1000).get()), S_OK);
    EXPECT_EQ(item().query<IRasterKeyProperties>()->SetProperty(Bstr("Clouds"), Variant(0.5)), S_OK);
    Table catalog = city.catalog();
    const auto alignment = static_cast<size_t>(catalog.schema().find("Alignment"));
    // Read after both edits of the item, so that writing the row back doesn't undo them.
    Row row = catalog.get(1).value();
    row.values[alignment] = int64_t{2};
    catalog.update(row);

    // A clip of the same map keeps the correction.
    image("whole.tif", 500000, 7);
    files::remove(path("a.tif"));
    // The window starts 3 columns into the image. With cells of 10 m the clip begins at 500030,
    // and with the correction of 1000 m it shows at 501030.
    saveRaster(*RasterSource::open(path("whole.tif")), path("a.tif"), formatNamed("TIFF"),
               {.part = CellWindow{3, 2, 5, 6}});
    city.add({path("a.tif")});
    EXPECT_NEAR(extentOfDataset(item()).xMin, 501030, 1e-3);
    // So does another reference of heights.
    RasterSource::open(path("a.tif"))->setReference(utm33.withVertical(5773));
    city.add({path("a.tif")});
    // Both points are still in use, so neither the clip nor the reference of heights has cost the
    // image its alignment.
    EXPECT_EQ(points.count({.where = "Status = 1"}), 2);

    // The left edge and pixel value of the new file, then what is expected: the left edge shown,
    // the Alignment field, and how many points have status 1.
    struct Case {
        double left;
        int value;
        double shown;
        int64_t alignment, pointsInUse;
    };
    // A file at 500000, or a millionth of a metre beside it, still shows at 501000. The one at
    // 500030 starts where the clip did, but reaches to 500130, beyond the former edge at 500100.
    // It loses the correction: it shows at 500030, the field becomes 0 and the point of image 1
    // drops out. The one at 500040 finds no correction left to lose.
    for (const Case& one : {Case{500000, 8, 501000, 2, 2},
                            {500000.000001, 9, 501000, 2, 2},
                            {500030, 5, 500030, 0, 1},
                            {500040, 6, 500040, 0, 1}}) {
        SCOPED_TRACE(one.left);
        files::remove(path("a.tif"));
        // The path is known, so the row is updated and no second one is added.
        EXPECT_EQ(city.add({image("a.tif", one.left, one.value)}).ids, std::vector<int64_t>{1});
        EXPECT_NEAR(extentOfDataset(item()).xMin, one.shown, 1e-3);
        EXPECT_NEAR(extentOfDataset(open()).xMin, one.shown, 1e-3);
        EXPECT_EQ(valueAt(open()), one.value);
        // The row is read again in each round, because add() has changed it since.
        row = catalog.get(1).value();
        EXPECT_NEAR(extentOf(row.shape).xMin, one.shown, 1e-3);
        EXPECT_EQ(row.values[alignment], Value(one.alignment));
        EXPECT_EQ(points.count({.where = "Status = 1"}), one.pointsInUse);
        Variant clouds;
        EXPECT_EQ(item().query<IRasterKeyProperties>()->GetProperty(Bstr("Clouds"), clouds.out()), S_OK);
        // Properties describe the image and not its place, so they stay even where the correction
        // is lost.
        EXPECT_EQ(clouds, Variant(0.5));
    }

    // An aligned image keeps its own coordinates, and has a transform from these to the map.
    const auto corrected = item();
    Ref<IRasterFunctionArguments> arguments;
    check(corrected.query<IFunctionRasterDataset>()->get_FunctionArguments(arguments.out()));
    // Combined with the file's own georeference, the shift leads from 500040 to 501040.
    check(arguments.query<IGeometricFunctionArguments>()->putref_GeodataXform(shiftOf(1000).get()));
    check(arguments.query<IGeometricFunctionArguments>()->put_CombineXform(VARIANT_TRUE));
    check(corrected.query<IMemberDatasets>()->Save());
    EXPECT_NEAR(extentOfDataset(item()).xMin, 501040, 1e-3);
    const auto file = create<IRasterDataset>(classes::RasterDataset);
    check(file->OpenFromFile(Bstr(path("a.tif"))));
    // This changes the georeference of the file itself, from 500040 to 500060, behind the
    // catalog's back.
    check(file.query<IGeoDatasetSchemaEdit2>()->AlterGeodataXform(shiftOf(20).get()));
    // Finds the change without add(). The correction started from the old georeference and no
    // longer applies, so the image shows at 500060, not at 501060.
    city.followImages();
    EXPECT_NEAR(extentOfDataset(item()).xMin, 500060, 1e-3);
    EXPECT_EQ(points.count({.where = "Status = 1"}), 1);
}

// Elevation models may move with the catalog or by themselves, while the images stay where they are.
TEST_F(ItemDatasetTest, FindsItsHeightsWhereTheyWereMoved) {
    for (const char* folder : {"project/heights", "images"}) std::filesystem::create_directories(path(folder));
    // The elevation model lies in the folder of the catalog and moves with it. The image lies
    // outside and stays where it is.
    const std::string catalog = path("project/City.qmd"), ground = image("project/heights/ground.tif", 500000, 3);
    MosaicStore::create(catalog, utm33).add({image("images/a.tif", 500000, 7)});
    const auto item = [&](const std::string& city) {
        const auto dataset = create<IRasterDataset>(classes::MosaicItem);
        check(dataset->OpenFromFile(Bstr(city + "/Raster.OBJECTID=1")));
        return dataset;
    };
    {
        // The block ends before the folder is renamed, so that no dataset is still open on the old
        // paths.
        const auto heights = create<IRasterDataset>(classes::RasterDataset), image = item(catalog);
        Ref<IRasterFunctionArguments> arguments;
        check(heights->OpenFromFile(Bstr(ground)));
        check(image.query<IFunctionRasterDataset>()->get_FunctionArguments(arguments.out()));
        // The argument takes effect in the open item, and Save() stores it with the path of the
        // model.
        check(arguments->PutValue(Bstr("DEM"), Variant(heights)));
        check(image.query<IMemberDatasets>()->Save());
    }
    const auto shown = [&](const std::string& city) {
        Ref<IStringArray> files;
        check(item(city).query<IDatasetFiles>()->get_Files(files.out()));
        std::vector<std::string> all = valuesOf(files.get());
        // Sorted, so that the expectations don't depend on the order in which the chain is walked.
        std::ranges::sort(all);
        return all;
    };
    EXPECT_EQ(shown(catalog), (std::vector{path("images/a.tif"), ground}));
    std::filesystem::rename(path("project"), path("moved"));
    const std::string moved = path("moved/City.qmd");
    // The row was written when the folder was still called "project". The model has to be found
    // relative to the catalog's new place.
    EXPECT_EQ(shown(moved), (std::vector{path("images/a.tif"), path("moved/heights/ground.tif")}));

    // Any other time will do: the file only has to look changed, so that followImages() describes
    // it anew.
    std::filesystem::last_write_time(path("images/a.tif"), {});
    MosaicStore city = MosaicStore::open(moved);
    const int64_t before = city.item(1).stamp;
    EXPECT_TRUE(city.followImages());
    EXPECT_NE(city.item(1).stamp, before) << "an image that has changed is described anew";
    // Describing the image again must not lose the elevation model of its function.
    EXPECT_EQ(shown(moved), (std::vector{path("images/a.tif"), path("moved/heights/ground.tif")}));

    std::filesystem::create_directory(path("copies"));
    // The original stays in place, so for a while two models exist that could be found.
    std::filesystem::copy(path("moved/heights/ground.tif"), path("copies/ground.tif"));
    // Replaces the folder of an elevation model just like that of an image; the one row that uses
    // it is counted.
    EXPECT_EQ(MosaicStore::open(moved).replaceFolders({{path("moved/heights"), path("copies")}}), 1);
    EXPECT_EQ(shown(moved), (std::vector{path("copies/ground.tif"), path("images/a.tif")}));
    std::filesystem::rename(path("copies"), path("away"));
    // With the copies gone the model counts as missing. The item must not go back to
    // moved/heights, although a model still lies there.
    EXPECT_EQ(shown(moved), std::vector{path("images/a.tif")}) << "those that were copied still exist";
}

// There are three kinds: those from before the image was added, those that its file has got since, and those that were
// computed from the item.
TEST_F(ItemDatasetTest, TellsStatisticsOfItsRow) {
    const auto compute = [](const Ref<IUnknown>& dataset) {
        Ref<IRasterBand> band;
        check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
        check(band->ComputeStatsAndHist());
    };
    const auto file = [&](const char* name) {
        const auto dataset = create<IRasterDataset>(classes::RasterDataset);
        check(dataset->OpenFromFile(Bstr(path(name))));
        return dataset;
    };
    const std::vector<std::string> images{image("a.tif", 500000, 7), image("b.tif", 500200, 9),
                                          image("c.tif", 500400, 5)};
    // The first kind: a.tif has its statistics before the catalog sees it.
    compute(file("a.tif"));
    ASSERT_TRUE(MosaicStore::create(path("City.qmd"), utm33).add(images).refusedImages.empty());
    // The second kind: b.tif gets them after its row was written, so the row can't know them yet.
    compute(file("b.tif"));
    const auto item = [&](int64_t id) {
        Ref<IRasterDataset> dataset;
        check(rowOf(open(), id).query<IRasterCatalogItem>()->get_RasterDataset(dataset.out()));
        return dataset;
    };
    // Opens a new item for each question, so the answer comes from the row and the file, not from
    // an open dataset.
    const auto told = [&](int64_t id) {
        Ref<IRasterBand> band;
        VARIANT_BOOL statistics = VARIANT_FALSE, histogram = VARIANT_FALSE;
        check(item(id).query<IRasterBandCollection>()->Item(0, band.out()));
        check(band->HasStatistics(&statistics));
        check(band.query<IRasterBandImpl>()->HasHistogram(&histogram));
        return std::pair(statistics != 0, histogram != 0);
    };
    EXPECT_EQ(told(1), std::pair(true, true));
    // The row of b has no statistics so far. The item loads the newer ones of the file while it
    // fills itself.
    EXPECT_EQ(told(2), std::pair(true, true));
    EXPECT_EQ(told(3), std::pair(false, false));
    for (const int64_t id : {2, 3}) {
        const auto dataset = item(id);
        // Only c is computed through its item. Saving b without computing shows that what was
        // loaded from the file also gets into the row.
        if (id == 3) compute(dataset);
        ASSERT_EQ(dataset.query<IMemberDatasets>()->Save(), S_OK);
    }
    const MosaicStore city = MosaicStore::open(path("City.qmd"));
    for (const auto& [id, mean] : {std::pair(1, 7), {2, 9}, {3, 5}}) {
        EXPECT_EQ(told(id), std::pair(true, true));
        const ItemRecord record = city.item(id);
        ASSERT_TRUE(record.hasStatistics()) << id;
        // Each image has a single value throughout, so its mean is that value.
        EXPECT_EQ(record.raster.bands[0].statistics->mean, mean);
    }
    // Opened while everything still works. It is used again below, on a full disk and then without
    // its catalog.
    const auto left = item(3);
    rlimit usual;
    ::getrlimit(RLIMIT_FSIZE, &usual);
    // By default this signal ends the process when a file grows beyond the limit. Ignored, it lets
    // the write fail with an error that can be checked.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    // Only the soft limit is lowered. The hard one stays, since a process without privileges
    // couldn't raise it again.
    const rlimit full{4096, usual.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &full);
    // The result is kept and checked only after limit and handler are restored, so that they don't
    // affect what follows.
    const HRESULT onFullDisk = left.query<IRasterDatasetEdit2>()->BuildAttributeTable();
    ::setrlimit(RLIMIT_FSIZE, &usual);
    std::signal(SIGXFSZ, handler);
    EXPECT_EQ(onFullDisk, STG_E_MEDIUMFULL);
    // An image is measured even if its catalog can't keep that.
    std::filesystem::remove(path("City.qmd"));
    compute(left);
    check(left.query<IRasterDatasetEdit2>()->BuildAttributeTable());
}

// A map server opens a mosaic once, and all of its threads ask for their first tile at the same time.
TEST_F(ItemDatasetTest, ThreadsMayShareWhatFillsItself) {
    MosaicStore::create(path("City.qmd"), utm33).add({image("a.tif", 500000, 7), image("b.tif", 500100, 8)});
    // A race shows only now and then, so the test is repeated. Each run opens new objects, because
    // once filled they would no longer be contested.
    for (int run = 0; run < 20; ++run) {
        Ref<IRasterDataset> item;
        check(rowOf(open(), 2).query<IRasterCatalogItem>()->get_RasterDataset(item.out()));
        const auto city = open();
        constexpr int count = 8;
        // Holds the threads back until the eighth has arrived, so that their first calls fall
        // together.
        std::barrier together(count);
        std::vector<std::future<std::string>> threads;
        // The policy must be async. Deferred calls would run one after another in get(), and the
        // first would wait at the barrier forever. The futures are declared last and so destroyed
        // first: should an assertion end the test early, they wait for their threads while
        // barrier, item and mosaic still exist.
        for (int i = 0; i < count; ++i)
            threads.push_back(std::async(std::launch::async, [&] {
                together.arrive_and_wait();
                try {
                    Ref<IMosaicDefinition> definition;
                    int32_t most = 0;
                    check(city->get_Definition(definition.out()));
                    check(definition->get_MaxRasterCount(&most));
                    return std::to_string(valueAt(city)) + std::to_string(valueAt(item)) + std::to_string(most);
                } catch (const Failure& failure) {
                    // A failure becomes the thread's text, so the comparison below reports what
                    // went wrong.
                    return failure.text();
                }
            }));
        // The digits are 7 from the mosaic's first cell, 8 from the item of row 2, and 20 as the
        // raster count that the definition gives.
        for (auto& thread : threads) ASSERT_EQ(thread.get(), "7820");
    }
}

}  // namespace vexa
