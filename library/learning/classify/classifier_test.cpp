// Each feature is classified by the pixels inside of it, and by none beside it.
#include <vexa/mosaic.h>

#include "learning/classify/prepared_function.h"
#include "learning/classify/test_images.h"
#include "learning/tile_frame.h"
#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/core/persisted.h"
#include "platform/geometry/projection.h"
#include "platform/geometry/shape_algebra.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/raster_grid.h"

#include <atomic>
#include <cmath>
#include <map>

namespace vexa {
namespace {

// Runs the table helper over small synthetic images and compares the rows it writes with known
// answers. The squares drawn into an image have distinct byte values, and MainClass returns the
// most frequent value as the label, so a crop in the wrong place shows up as a wrong label. The
// tests set options on the helper first, above all "Classify" and the name of the label field,
// then call Generate and read the output table back. The call counter of MainClass is shared by
// all of its instances, so a test that relies on it has to reset it first.
class LabelsOfFeatures : public ImagesToSearch {};

// Labels each chip with its most frequent value, apart from 0.
class MainClass final : public Object<MainClass, ITableFunction, Persisted<MainClass>> {
public:
    static constexpr Guid clsid{"00000000-0000-0000-0000-0000000005B1"};
    static constexpr auto className = "MainClass";
    static constexpr Versions versions{1};
    // The state is a member of its own so that a test can change it before the function is put
    // over a raster: the first test sets `fixed` to 0 to get the other answer for "CropSizeFixed".
    struct State {
        int32_t fixed = 1;
        void fields(auto& a) { a("Fixed", fixed); }
    };
    State state;
    // Atomic because Classify may run in several workers at once. StopAfterOneCall reads it to
    // decide when to cancel.
    static inline std::atomic<int> calls = 0;

    // Static, because TwoClasses announces the same output fields without having a MainClass.
    static TableSchema schema() {
        TableSchema schema;
        schema.fields = {{"Label"}, {"Confidence", FieldType::real}};
        return schema;
    }
    HRESULT get_OutputFields(IFields** fields) override { return give(fields, newFields(schema())); }
    // These values tell the caller how to cut the chips: 32 by 32 pixels, in batches of 4, with
    // the pixels around the feature blackened. Classify relies on the last of these when it
    // ignores the value 0.
    HRESULT get_Properties(IPropertySet** properties) override {
        const auto all = newPropertySet();
        for (const auto& [name, value] : {std::pair{"tx", 32},
                                          {"ty", 32},
                                          {"batch_size", 4},
                                          {"BlackenAroundFeature", 1},
                                          {"CropSizeFixed", state.fixed}})
            setProperty(all.get(), name, Variant(value));
        return give(properties, all);
    }
    // Takes the batch of chips from the "rasters" argument of the raster and adds one row per
    // chip, in the order of the chips. The rows have no shape and no reference to a feature, so
    // their order is what connects them with the chips.
    HRESULT Classify(IRect*, IRaster* raster, IUnknown** rows) override {
        ++calls;
        return guarded([&] {
            const auto chips = PreparedFunction(Ref<IUnknown>(raster)).argument("rasters").object<IArray>();
            const auto found = create<IRecordSetInit>(classes::RecordSet);
            Ref<ITable> table;
            check(found->CreateTable(newFields(schema()).get()));
            check(found.query<IRecordSet>()->get_Table(table.out()));
            for (const auto& chip : objectsOf<IRaster>(chips.get())) {
                const GridGeometry grid = gridOf(chip.get());
                const Ref<IPixelBlock> block = readTile(chip.get(), {grid, 0, 0, grid.columns, grid.rows});
                const Plane plane = planeOf(block.get(), 0);
                // One counter for each value of a byte. The pixels are read as uint8_t below, so
                // the chips must have 8 bits per pixel.
                std::vector<int32_t> counts(256);
                for (size_t i = 0; i < plane.size(); ++i) ++counts[static_cast<const uint8_t*>(plane.pixels)[i]];
                // Blackened surroundings can cover more of a chip than the feature does. With 144
                // pixels of 104 and 880 of 0, the label must still be 104.
                counts[0] = 0;
                // Of equally frequent values the lowest wins, because max_element returns the
                // first. A chip of nothing but zeros gets the label 0.
                const auto most = std::ranges::max_element(counts) - counts.begin();
                tableBehind(table.get()).insert({0, {std::to_string(most), 0.5}, {}});
            }
            return give(rows, found.query<IUnknown>());
        });
    }
};
REGISTER_CLASS(MainClass);

// Asks to go on until MainClass has been called once. It depends on the static counter, which must
// be 0 when the run begins.
class StopAfterOneCall final : public Object<StopAfterOneCall, ITrackCancel> {
public:
    HRESULT Cancel() override { return S_OK; }
    HRESULT Reset() override { return S_OK; }
    HRESULT Continue(VARIANT_BOOL* goOn) override {
        // The comma operator first stores the answer and then derives the result from it: S_OK to
        // go on, S_FALSE to stop.
        return *goOn = MainClass::calls == 0 ? VARIANT_TRUE : VARIANT_FALSE, *goOn ? S_OK : S_FALSE;
    }
};

// Returns a confidence for each of two classes.
class TwoClasses final : public Object<TwoClasses, ITableFunction> {
public:
    HRESULT get_OutputFields(IFields** fields) override { return give(fields, newFields(MainClass::schema())); }
    HRESULT get_Properties(IPropertySet**) override { return E_NOTIMPL; }
    // Puts the confidences of both classes into one text, separated by a semicolon. The second
    // value depends on where the tile lies: 0.3 at the left edge of the image and 0.6 elsewhere,
    // so that a threshold of 0.5 gives one class or two.
    HRESULT Classify(IRect* where, IRaster*, IUnknown** rows) override {
        return guarded([&] {
            TableSchema schema;
            schema.fields = {{"Confidence"}};
            const auto found = create<IRecordSetInit>(classes::RecordSet);
            Ref<ITable> table;
            double left = 0;
            check(where->get_XMin(&left));
            check(found->CreateTable(newFields(schema).get()));
            check(found.query<IRecordSet>()->get_Table(table.out()));
            tableBehind(table.get()).insert({0, {std::string(left == 0 ? "0.8;0.3" : "0.8;0.6")}, {}});
            return give(rows, found.query<IUnknown>());
        });
    }
};

TEST_F(LabelsOfFeatures, FeaturesAreWhatTheImageShowsInThem) {
    // Small squares with values 101, 102 and so on, surrounded by others, so that the class of a feature can only be
    // found inside of it.
    std::vector<std::tuple<int32_t, int32_t, int32_t>> squares;
    // The 27 squares go diagonally through the image, from column 30, row 40 with value 101 to
    // column 940, row 638 with value 127.
    for (int32_t i = 0; i < 27; ++i) squares.emplace_back(30 + i * 35, 40 + i * 23, 101 + i);
    const Ref<IUnknown> raster = finderOver("a.tif", {}, make<MainClass>().query<IUnknown>(), squares);
    // Converts pixels to map coordinates with a pixel size of 0.1. A size of 12 gives a side of
    // 1.2 and an area of 1.44, which is checked below.
    const auto square = [](int32_t column, int32_t row, double size) {
        const double left = 500000.1 + column * 0.1, top = 5500000.3 - row * 0.1;
        return polygonOf({left, top - size * 0.1, left + size * 0.1, top});
    };
    TableSchema schema;
    schema.reference = SpatialReference::fromCode(32633);
    schema.fields = {{"Owner"}};
    schema.shape = ShapeKind::polygon;
    // A multiset, so that a row written twice is noticed as well as one that is missing.
    std::multiset<std::string> expected;
    {
        Database base = Database::open(path("found.gpkg"), Database::create);
        Table features = base.createTable("Features", schema);
        // Stops one short of the end, because the last square has no feature of its own: it
        // becomes the second part of feature 25.
        for (size_t i = 0; i + 1 < squares.size(); ++i) {
            const auto& [column, row, value] = squares[i];
            Shape shape = square(column, row, 12);
            // Cuts a hole of 0.2 by 0.2 out of feature 3, which leaves an area of 1.40. The rows
            // found must have 1.44 again.
            if (i == 3) shape = differenceOf(shape, square(column + 5, row + 5, 2));
            if (i == 25) {  // a feature with two parts, which have different classes
                const auto& [nextColumn, nextRow, next] = squares[i + 1];
                // Each part is expected as a row of its own with the same owner: "owner 25 126"
                // and "owner 25 127". That makes 27 expected rows from 26 features.
                shape = unionOf(shape, square(nextColumn, nextRow, 12));
                expected.insert("owner 25 " + std::to_string(next));
            }
            features.insert({0, {"owner " + std::to_string(i)}, shape});
            expected.insert("owner " + std::to_string(i) + " " + std::to_string(value));
        }
        // Lies outside of the image, so it has no entry in `expected` and must not lead to a row.
        features.insert({0, {"far away"}, square(5000, 5000, 12)});
        schema.fields = {{"Owner"}, {"Class"}, {"Confidence", FieldType::real}};
        // The digits are the worker counts used below. Each count needs its own empty table, since
        // the whole table is compared with `expected`.
        for (const char* name : {"Classes0", "Classes1", "Classes2", "Classes8"}) base.createTable(name, schema);
    }
    const auto table = [&](const std::string& name) {
        return newTable(Database::open(path("found.gpkg"), Database::write).table(name));
    };
    set("Features", Variant(table("Features")));
    // Features without "Classify" are refused before anything is run, so Classes0 is still empty
    // for the first case below.
    EXPECT_EQ(helper_->Generate(raster.get(), nullptr, table("Classes0").get(), nullptr), E_INVALIDARG);
    set("Classify", Variant(true));
    set("ClassLabelFieldName", Variant("Class"));
    const auto sized = make<MainClass>();
    sized->state.fixed = 0;
    const auto album = make<Album>();  // asks for images as they were taken, but this one only lies on the map
    album->inImageSpace = true;
    album->rasters = {raster};
    // The same rows are expected whatever the number of workers, whether the crop size is fixed or
    // not, and whether the raster comes directly or from an album.
    for (const auto& [workers, finder] : {std::pair{0, raster},
                                          {8, raster},
                                          {1, over(openDataset(path("a.tif")), sized.query<IUnknown>())},
                                          {2, over(openDataset(path("a.tif")), Ref<ITableFunction>(album))}}) {
        SCOPED_TRACE(workers);
        const Ref<ITable> classes = table("Classes" + std::to_string(workers));
        check(helper_->put_InstanceCount(workers));
        check(helper_->Generate(finder.get(), nullptr, classes.get(), nullptr));
        std::multiset<std::string> found;
        Cursor cursor = tableBehind(classes.get()).search();
        for (Row row; cursor.readNext(row);) {
            found.insert(std::get<std::string>(row.values[0]) + " " + std::get<std::string>(row.values[1]));
            EXPECT_EQ(std::get<double>(row.values[2]), 0.5);
            // For feature 25 this holds because its two parts arrive as separate rows. One row for
            // both would have an area of 2.88.
            EXPECT_NEAR(areaOf(row.shape), 1.44, 1e-6);  // the hole is filled
        }
        EXPECT_EQ(found, expected);
    }
    // The runs above have already counted, and StopAfterOneCall would otherwise stop before the
    // first call.
    MainClass::calls = 0;
    check(helper_->put_InstanceCount(0));
    const Ref<ITrackCancel> cancel = make<StopAfterOneCall>();
    EXPECT_EQ(helper_->Generate(raster.get(), nullptr, table("Classes0").get(), cancel.get()), E_ABORT);
    EXPECT_EQ(MainClass::calls, 1) << "the other features of its command wait for nobody";

    // In whole-image mode all features get the same class. Points get a z value where the table requires one.
    tell(raster, "ProcessFullImage", Variant(true));
    // The output table now wants points with z, while the features are still the polygons set
    // above.
    schema.shape = ShapeKind::point;
    schema.hasZ = true;
    const Table whole = Database::inMemory().createTable("Whole", schema);
    check(helper_->Generate(raster.get(), nullptr, newTable(whole).get(), nullptr));
    std::set<std::string> labels;
    Cursor cursor = whole.search();
    // One row for each of the features 0 to 25. The two parts of feature 25 don't make two rows
    // here, and the one far away still gets none.
    EXPECT_EQ(cursor.size(), 26);
    for (Row row; cursor.readNext(row);) {
        labels.insert(std::get<std::string>(row.values[1]));
        EXPECT_EQ(row.shape.z, std::vector<double>{0});
    }
    EXPECT_EQ(labels.size(), 1);
}

TEST_F(LabelsOfFeatures, PointsAreWhatTheImageShowsThereInAnyUnit) {
    // Origin and pixel size are in degrees here: column 100 begins at 10 + 100 * 0.0001 = 10.01,
    // and row 100 at 50 - 0.01 = 49.99.
    transform_ = {10, 0.0001, 0, 50, 0, -0.0001};
    reference_ = SpatialReference::fromCode(4326);
    const Ref<IUnknown> raster =
        finderOver("a.tif", {}, make<MainClass>().query<IUnknown>(), {{100, 100, 150}, {800, 500, 160}});
    TableSchema schema;
    schema.reference = reference_;
    Database base = Database::open(path("found.gpkg"), Database::create);
    // The centers of the pixels at column 105, row 105 and at column 805, row 505: (10.01055 - 10)
    // / 0.0001 = 105.5. Both lie inside of the squares, which begin 5 pixels before.
    const Coord one{10.01055, 49.98945}, other{10.08055, 49.94945};
    set("Classify", Variant(true));
    set("ClassLabelFieldName", Variant("Class"));
    // Two features with a point each and one feature with two points must give the same two
    // labels, so a multipoint is classified point by point.
    for (const ShapeKind kind : {ShapeKind::point, ShapeKind::multipoint}) {
        const std::string name = kind == ShapeKind::point ? "Points" : "Groups";
        schema.shape = kind;
        schema.fields = {{"Owner"}};
        Table features = base.createTable(name, schema);
        if (kind == ShapeKind::point) {
            features.insert({0, {"a"}, pointShape(one)});
            features.insert({0, {"a"}, pointShape(other)});
        } else features.insert({0, {"a"}, Shape{.kind = kind, .points = {one, other}}});
        // The features are points, but the output table has polygons. `schema` is reused, so it is
        // set up anew for the features at the start of each pass.
        schema.shape = ShapeKind::polygon;
        schema.fields = {{"Class"}};
        const Table classes = base.createTable(name + "Classes", schema);
        set("Features", Variant(newTable(features)));
        check(helper_->Generate(raster.get(), nullptr, newTable(classes).get(), nullptr));
        std::multiset<std::string> found;
        Cursor cursor = classes.search();
        for (Row row; cursor.readNext(row);) found.insert(std::get<std::string>(row.values[0]));
        EXPECT_EQ(found, (std::multiset<std::string>{"150", "160"})) << name;
    }
}

// The image counts longitudes from 0 to 360, so the area of the second case, which crosses Greenwich, lies at both of
// its ends. The table counts from -180.
TEST_F(LabelsOfFeatures, FeaturesLieInTheTurnOfTheirImage) {
    // A pixel is 0.36 degrees wide, so columns 100, 800 and 960 begin at 36, 288 and 345.6
    // degrees. Row 100 begins at 80 - 100 * 0.2 = 60 degrees north.
    transform_ = {0, 0.36, 0, 80, 0, -0.2};
    reference_ = SpatialReference::fromCode(4326);
    const Ref<IUnknown> raster = finderOver("climate.tif", {}, make<MainClass>().query<IUnknown>(),
                                            {{100, 100, 150}, {800, 100, 160}, {960, 100, 170}});
    TableSchema schema;
    schema.reference = reference_;
    schema.shape = ShapeKind::polygon;
    schema.fields = {{"Owner"}};
    Database base = Database::open(path("found.gpkg"), Database::create);
    Table features = base.createTable("Fields", schema);
    // The features are given the way the table counts: 288 becomes -72 and 345.6 becomes -14.4.
    // Each lies half a degree inside of the left side of its square.
    for (const double left : {36.0, 288.0 - 360, 345.6 - 360})
        features.insert({0, {"a"}, polygonOf({left + 0.5, 58, left + 3.5, 59.5})});
    set("Classify", Variant(true));
    set("ClassLabelFieldName", Variant("Class"));
    set("Features", Variant(newTable(features)));
    schema.fields = {{"Class"}};
    const auto reference = newReference(reference_);
    // The second area goes from -30 to 45, which are 330 to 360 and 0 to 45 in the image. It
    // contains the features at 36 and -14.4 but not the one at -72.
    for (const auto& [name, area, expected] :
         {std::tuple("All", Ref<IEnvelope>(), std::map<std::string, double>{{"150", 36}, {"160", -72}, {"170", -14.4}}),
          {"Part", newEnvelope({-30, 20, 45, 70}, reference.get()), {{"150", 36}, {"170", -14.4}}}}) {
        const Table classes = base.createTable(name, schema);
        check(helper_->Generate(raster.get(), area.get(), newTable(classes).get(), nullptr));
        // Maps each class to the left side of its square, once the half degree is subtracted
        // again. A row left in the turn of the image would show 288 instead of -72. Rounding to
        // hundredths allows an exact comparison.
        std::map<std::string, double> found;
        Cursor cursor = classes.search();
        for (Row row; cursor.readNext(row);)
            found[std::get<std::string>(row.values[0])] = std::round((extentOf(row.shape).xMin - 0.5) * 100) / 100;
        EXPECT_EQ(found, expected) << name;
    }
}

TEST_F(LabelsOfFeatures, WindowsMayHaveSeveralClasses) {
    // No features are set in this test, so the tiles of the image themselves are classified.
    const Ref<IUnknown> raster = finderOver("a.tif", {}, Ref<ITableFunction>(make<TwoClasses>()));
    TableSchema schema;
    schema.fields = {{"Class"},
                     {"MultiLabel_Wood", FieldType::integer},
                     {"MultiLabel_Lake", FieldType::integer},
                     {"Confidence_Wood", FieldType::real},
                     {"Confidence_Lake", FieldType::real}};
    const Table table = Database::inMemory().createTable("Classes", schema);
    set("Classify", Variant(true));
    set("ClassLabelFieldName", Variant("Class"));
    // With 0.5, "0.8;0.3" gives Wood alone, and "0.8;0.6" gives both classes.
    tell(raster, "threshold", Variant(0.5));
    check(helper_->Generate(raster.get(), nullptr, newTable(table).get(), nullptr));
    std::vector<std::vector<Value>> found;
    Cursor cursor = table.search();
    for (Row row; cursor.readNext(row);) found.push_back(row.values);
    const std::vector<Value> first{"Wood", int64_t{1}, int64_t{0}, 0.8, 0.3},
        second{"Wood,Lake", int64_t{1}, int64_t{1}, 0.8, 0.6};
    // Four tiles, two beside each other and two below. The left one of each pair has XMin 0 and so
    // one class. The order can be compared because rows are written in the order of the tiles.
    EXPECT_EQ(found, (std::vector{first, second, first, second}));

    // Keeps "Class" and "MultiLabel_Wood". A table that lacks fields for Lake is expected to fail
    // rather than to lose that class silently.
    schema.fields.resize(2);  // the fields of only one of the two classes
    const Table fewer = Database::inMemory().createTable("Classes", schema);
    EXPECT_EQ(helper_->Generate(raster.get(), nullptr, newTable(fewer).get(), nullptr), E_FAIL);
}

// Attributes of the image take precedence over the fields of the feature.
TEST_F(LabelsOfFeatures, ImagesOfCatalogsHaveTheirOwnFeatures) {
    const SpatialReference map = SpatialReference::fromCode(32633);
    const Ref<IUnknown> finder = make<MainClass>().query<IUnknown>();
    const auto album = make<Album>();
    std::vector<std::string> images;
    for (int32_t i = 0; i < 3; ++i) {
        const std::string name = "image" + std::to_string(i) + ".tif";
        // Called for the file it creates; the raster it returns isn't needed. Image i has the
        // value 150 + i at column 100, row 100 and 160 + i at column 495, row 345, so a label
        // tells both the image and the place.
        finderOver(name, {}, finder, {{100, 100, 150 + i}, {495, 345, 160 + i}});
        images.push_back(path(name));
    }
    // Adds the images in order, so that they get the ids 1 to 3 under which they are opened next.
    MosaicStore::create(path("City.qmd"), map).add(images);
    for (int32_t i = 0; i < 3; ++i)
        album->rasters.push_back(over(openDataset(path("City.qmd/Raster.OBJECTID=" + std::to_string(i + 1))), finder));
    const Ref<IUnknown> all = over(openDataset(images[0]), Ref<ITableFunction>(album));

    TableSchema schema;
    schema.idName = "Number of it";
    schema.fields = {{"Name"}};
    schema.shape = ShapeKind::polygon;
    // The features are in degrees while the images are in the projected system of `map`, so the
    // shapes have to be projected to find their pixels.
    schema.reference = SpatialReference::fromCode(4326);
    Database base = Database::open(path("found.gpkg"), Database::create);
    Table features = base.createTable("Features", schema);
    const auto square = [&](int32_t column, int32_t row) {
        const double left = 500000.1 + column * 0.1, top = 5500000.3 - row * 0.1;
        return projected(polygonOf({left, top - 1.2, left + 1.2, top}), Projection(map, schema.reference));
    };
    features.insert({0, {std::string("of the feature")}, square(100, 100)});
    // Changes the schema for the output tables only, because "Features" exists already. `labels`
    // captures it by reference and must be called after this line.
    schema.fields = {{"Name"}, {"SourceOID", FieldType::integer}, {"Class"}};
    set("Classify", Variant(true));
    set("ClassLabelFieldName", Variant("Class"));
    // Classifies the features of one table into a new table and joins name, source id and class of
    // its rows, in the order in which they were written.
    const auto labels = [&](const std::string& name, const Ref<ITable>& of) {
        const Table table = base.createTable(name, schema);
        set("Features", Variant(of));
        check(helper_->Generate(all.get(), nullptr, newTable(table).get(), nullptr));
        std::string found;
        Cursor cursor = table.search();
        for (Row row; cursor.readNext(row);) {
            found += textOf(row.values[0]) + " " + textOf(row.values[1]) + " " + textOf(row.values[2]) + ", ";
        }
        return found;
    };
    // The single feature is found in all three images. Its own name, "of the feature", must not
    // appear, because the image has an attribute "Name", too.
    EXPECT_EQ(labels("Plain", newTable(features)), "image 0 1 150, image 1 2 151, image 2 3 152, ");
    // When the features are the rows of the mosaic's own catalog, each row is classified with its own image only.
    const auto city = create<IMosaicDataset>(classes::MosaicDataset);
    Ref<IFeatureClass> catalog;
    check(city->Open(Bstr(path("City.qmd")))), check(city->get_Catalog(catalog.out()));
    // Three rows and three images give three results, not nine. The classes 160 to 162 come from
    // the squares at column 495, row 345.
    EXPECT_EQ(labels("Images", catalog), "image 0 1 160, image 1 2 161, image 2 3 162, ");
    // A raster that a host opened in its own way names its catalog row in its arguments.
    const Ref<IPropertySet> item = newPropertySet();
    setProperty(item.get(), "Catalog", Variant(create<IName>(classes::TableName)));
    setProperty(item.get(), "OID", Variant(2));
    Ref<IRasterInfo> place;
    // The constant raster gets the place of an existing one, so that it has an extent and pixel
    // size to match the features with.
    check(all.query<IFunctionRasterDataset>()->get_RasterInfo(place.out()));
    const auto arguments = create<IConstantFunctionArguments>(classes::ConstantFunctionArguments);
    check(arguments->put_Constant(Variant(77)));
    check(arguments->putref_RasterInfo(place.get()));
    check(arguments.query<IRasterFunctionArguments>()->PutValue(Bstr("Raster"), Variant(item)));
    const auto read = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(read->Init(create<IUnknown>(classes::ConstantFunction).get(), arguments.get()));
    // Replaces the three images, so one result is expected: the id 2 is the "OID" set above, and
    // 77 is the constant.
    album->rasters = {over(read, finder)};
    EXPECT_EQ(labels("Told", catalog), "image 0 2 77, ");
    set("FeatureFilter", Variant(newQueryFilter("Name = 'none'")));
    // "Features" is still the catalog, but the filter leaves none of its rows. No run starts, and
    // Generate ends with E_ABORT before it writes to the table.
    EXPECT_EQ(helper_->Generate(all.get(), nullptr, newTable(features).get(), nullptr), E_ABORT);
}

}  // namespace
}  // namespace vexa
