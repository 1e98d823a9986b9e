// Each thing that a function finds becomes one row, with what its own image brings, however the work is shared out.
#include <vexa/double_rect.h>
#include <vexa/generation.h>

#include "learning/classify/prepared_function.h"
#include "learning/tile_frame.h"
#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/persisted.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/shape_algebra.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"
#include "platform/tables/objects.h"

#include <gtest/gtest.h>

#include <functional>
#include <set>

namespace vexa {

void withFunctionOfHost(IFields* fields, void (*use)(ITableFunction* function, void* data), void* data);

namespace {

TableSchema schemaOfSpots() {
    TableSchema schema;
    schema.fields = {{"Brightness", FieldType::integer}};
    schema.shape = ShapeKind::point;
    schema.reference = SpatialReference::fromCode(32633);
    return schema;
}

// A row for each pixel that is brighter than all around it should be.
class BrightSpots final : public Object<BrightSpots, ITableFunction, Persisted<BrightSpots>> {
public:
    static constexpr Guid clsid{"00000000-0000-0000-0000-0000000005B0"};
    static constexpr auto className = "BrightSpots";
    static constexpr Versions versions{1};
    struct State {
        int32_t above = 100;
        void fields(auto& a) { a("Above", above); }
    };
    State state;

    HRESULT get_OutputFields(IFields** fields) override { return give(fields, newFields(schemaOfSpots())); }
    HRESULT get_Properties(IPropertySet** properties) override { return give(properties, Ref<IPropertySet>()); }
    HRESULT Classify(IRect* where, IRaster* raster, IUnknown** rows) override {
        return guarded([&] {
            double left = 0, top = 0, right = 0, bottom = 0;
            check(queryAs<IRect2>(where)->GetCoords(&left, &top, &right, &bottom));
            const GridGeometry grid = gridOf(raster);
            const Ref<IPixelBlock> block = readTile(
                raster, {grid, left, top, static_cast<int32_t>(right - left), static_cast<int32_t>(bottom - top)});
            const auto pixels = planeOf(block.get(), 0).as<uint8_t>();
            const auto found = create<IRecordSetInit>(classes::RecordSet);
            Ref<ITable> table;
            for (int32_t y = 0; y < pixels.height; ++y)
                for (int32_t x = 0; x < pixels.width; ++x) {
                    if (pixels.at(x, y) <= state.above) continue;
                    if (!table) {
                        check(found->CreateTable(newFields(schemaOfSpots()).get()));
                        check(found.query<IRecordSet>()->get_Table(table.out()));
                    }
                    const Coord place = grid.centreOf(static_cast<int64_t>(left) + x, static_cast<int64_t>(top) + y);
                    tableBehind(table.get()).insert({0, {int64_t{pixels.at(x, y)}}, pointShape(place)});
                }
            return give(rows, table ? found.query<IUnknown>() : Ref<IUnknown>());
        });
    }
};
REGISTER_CLASS(BrightSpots);

// Leads through several rasters, each with a name.
class Album final : public Object<Album, ITableFunction, IRasterIterator> {
public:
    HRESULT get_OutputFields(IFields**) override { return E_NOTIMPL; }
    HRESULT get_Properties(IPropertySet**) override { return E_NOTIMPL; }
    HRESULT Classify(IRect*, IRaster*, IUnknown**) override { return E_UNEXPECTED; }
    HRESULT get_Count(int32_t* count) override { return *count = static_cast<int32_t>(rasters.size()), S_OK; }
    HRESULT get_InImageSpace(VARIANT_BOOL* is) override { return *is = VARIANT_FALSE, S_OK; }
    HRESULT Reset() override { return next_ = 0, S_OK; }
    HRESULT Next(IPropertySet** attributes, IRaster** raster) override {
        if (next_ == rasters.size()) return S_FALSE;
        const auto own = newPropertySet();
        setProperty(own.get(), "Name", Variant("image " + std::to_string(next_)));
        give(attributes, own);
        return rasters[next_++].query<IRasterDataset2>()->CreateFullRaster(raster);
    }
    std::vector<Ref<IUnknown>> rasters;

private:
    size_t next_ = 0;
};

// Says of each chip which value it has most of, but for black.
class MainClass final : public Object<MainClass, ITableFunction, Persisted<MainClass>> {
public:
    static constexpr Guid clsid{"00000000-0000-0000-0000-0000000005B1"};
    static constexpr auto className = "MainClass";
    static constexpr Versions versions{1};
    struct State {
        void fields(auto&) {}
    };
    State state;

    static TableSchema schema() {
        TableSchema schema;
        schema.fields = {{"Label"}, {"Confidence", FieldType::real}};
        return schema;
    }
    HRESULT get_OutputFields(IFields** fields) override { return give(fields, newFields(schema())); }
    HRESULT get_Properties(IPropertySet** properties) override {
        const auto all = newPropertySet();
        for (const auto& [name, value] :
             {std::pair{"tx", 32}, {"ty", 32}, {"batch_size", 4}, {"BlackenAroundFeature", 1}})
            setProperty(all.get(), name, Variant(value));
        return give(properties, all);
    }
    HRESULT Classify(IRect*, IRaster* raster, IUnknown** rows) override {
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
                std::vector<int32_t> counts(256);
                for (size_t i = 0; i < plane.size(); ++i) ++counts[static_cast<const uint8_t*>(plane.pixels)[i]];
                counts[0] = 0;
                const auto most = std::ranges::max_element(counts) - counts.begin();
                tableBehind(table.get()).insert({0, {std::to_string(most), 0.5}, {}});
            }
            return give(rows, found.query<IUnknown>());
        });
    }
};
REGISTER_CLASS(MainClass);

// Tells of a window how sure it is of each of two classes.
class TwoClasses final : public Object<TwoClasses, ITableFunction> {
public:
    HRESULT get_OutputFields(IFields** fields) override { return give(fields, newFields(MainClass::schema())); }
    HRESULT get_Properties(IPropertySet**) override { return E_NOTIMPL; }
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

class Stop final : public Object<Stop, ITrackCancel> {
public:
    HRESULT Cancel() override { return S_OK; }
    HRESULT Reset() override { return S_OK; }
    HRESULT Continue(VARIANT_BOOL* goOn) override { return *goOn = VARIANT_FALSE, S_FALSE; }
};

class RowsFromImages : public TestFolder {
protected:
    static constexpr int32_t columns = 1000, rows = 700;
    using Spot = std::pair<int32_t, int32_t>;

    Ref<IUnknown> finderOver(const std::string& name, const std::vector<Spot>& spots, const Ref<IUnknown>& finder,
                             const std::vector<std::tuple<int32_t, int32_t, int32_t>>& squares = {}) {
        NewRaster shape;
        shape.columns = columns, shape.rows = rows, shape.type = PT_U8;
        shape.transform = {500000.1, 0.1, 0, 5500000.3, 0, -0.1};
        shape.reference = SpatialReference::fromCode(32633);
        RasterWriter writer(path(name), formatNamed("TIFF"), shape);
        const Ref<IPixelBlock> block = newPixelBlock({1, columns, rows, PT_U8});
        const auto view = planeOf(block.get(), 0).as<uint8_t>();
        for (int32_t y = 0; y < rows; ++y)
            for (int32_t x = 0; x < columns; ++x) view.at(x, y) = static_cast<uint8_t>((x + y) % 100);
        for (const auto& [x, y] : spots) view.at(x, y) = 200;
        for (const auto& [column, row, value] : squares)
            for (int32_t i = 0; i < 144; ++i) view.at(column + i % 12, row + i / 12) = static_cast<uint8_t>(value);
        writer.write(0, 0, planesOf(block.get()));
        writer.finish();
        const auto dataset = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
        check(dataset->Init(finder.get(), openDataset(path(name)).get()));
        return dataset;
    }
    // "name column row" of each row, in their order.
    static std::vector<std::string> spotsIn(const Ref<ITable>& table) {
        std::vector<std::string> all;
        const Table behind = tableBehind(table.get());
        const int name = behind.schema().find("Name");
        Cursor cursor = behind.search();
        for (Row row; cursor.next(row);) {
            const Coord at = row.shape.points.at(0);
            const Value& text = row.values[static_cast<size_t>(name)];
            all.push_back((isNull(text) ? "" : std::get<std::string>(text)) + " " +
                          std::to_string(static_cast<int32_t>((at.x - 500000.1) / 0.1)) + " " +
                          std::to_string(static_cast<int32_t>((5500000.3 - at.y) / 0.1)));
        }
        return all;
    }
    Ref<ITable> tableFor(const Ref<IUnknown>& raster, const std::string& name) {
        Ref<IFeatureWorkspace> workspace;
        check(create<ITableWorkspaceFactory>(classes::TableWorkspaceFactory)
                  ->Open(Bstr(path("found.gpkg")), VARIANT_TRUE, workspace.out()));
        const auto where = create<IName>(classes::TableName);
        check(where->put_NameString(Bstr(path("found.gpkg") + "/" + name)));
        Ref<ITable> table;
        check(helper_->CreateOutputTable(where.get(), raster.get(), nullptr, table.out()));
        return table;
    }
    const Ref<IGenerateTableHelper> helper_ = create<IGenerateTableHelper>(classes::GenerateTableHelper);
    const std::vector<Spot> spots_{{0, 0}, {511, 5}, {512, 5}, {999, 0}, {511, 511}, {512, 512}, {0, 699}, {999, 699}};
};

std::multiset<std::string> sorted(const std::vector<std::string>& all) { return {all.begin(), all.end()}; }

TEST_F(RowsFromImages, EachSpotIsOneRowWithTheNameOfItsImage) {
    const Ref<IUnknown> finder = make<BrightSpots>().query<IUnknown>();
    const auto album = make<Album>();
    const std::vector<Spot> last{{3, 4}, {700, 600}};
    album->rasters = {finderOver("a.tif", spots_, finder), finderOver("b.tif", {}, finder),
                      finderOver("c.tif", last, finder)};
    const auto all = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(all->Init(Ref<ITableFunction>(album).get(), openDataset(path("a.tif")).get()));
    std::multiset<std::string> expected;
    for (const auto& [x, y] : spots_) expected.insert("image 0 " + std::to_string(x) + " " + std::to_string(y));
    for (const auto& [x, y] : last) expected.insert("image 2 " + std::to_string(x) + " " + std::to_string(y));
    std::vector<std::string> first;
    for (const int32_t workers : {0, 1, 8}) {
        SCOPED_TRACE(workers);
        const Ref<ITable> table = tableFor(album->rasters[0], "Spots" + std::to_string(workers));
        check(helper_->put_InstanceCount(workers));
        check(helper_->Generate(all.get(), nullptr, table.get(), nullptr));
        const std::vector<std::string> found = spotsIn(table);
        EXPECT_EQ(sorted(found), expected);
        if (first.empty()) first = found;
        EXPECT_EQ(found, first);
    }
}

TEST_F(RowsFromImages, FunctionsOfHostsRunOnTheCallingThread) {
    std::function<void(ITableFunction*)> search = [&](ITableFunction* function) {
        const Ref<IUnknown> raster = finderOver("a.tif", spots_, Ref<IUnknown>(function));
        const Ref<ITable> table = tableFor(raster, "Spots");
        check(helper_->put_InstanceCount(8));
        check(helper_->Generate(raster.get(), nullptr, table.get(), nullptr));
        std::multiset<std::string> expected;
        for (const auto& [x, y] : spots_) expected.insert(" " + std::to_string(x) + " " + std::to_string(y));
        EXPECT_EQ(sorted(spotsIn(table)), expected);
    };
    withFunctionOfHost(
        newFields(schemaOfSpots()).get(),
        [](ITableFunction* function, void* data) {
            (*static_cast<std::function<void(ITableFunction*)>*>(data))(function);
        },
        &search);
}

TEST_F(RowsFromImages, OnlyTheAreaIsSearched) {
    const Ref<IUnknown> raster = finderOver("a.tif", spots_, make<BrightSpots>().query<IUnknown>());
    const Ref<ITable> table = tableFor(raster, "Spots");
    const auto reference = newReference(SpatialReference::fromCode(32633));
    const auto in = [&](const Box2& area) {
        return helper_->Generate(raster.get(), newEnvelope(area, reference.get()).get(), table.get(), nullptr);
    };
    check(in({500000.1 + 51.2, 5500000.3 - 1, 500000.1 + 200, 5500000.3 + 5}));  // columns from 512, rows to 9
    EXPECT_EQ(sorted(spotsIn(table)), (std::multiset<std::string>{" 512 5", " 999 0"}));
    EXPECT_EQ(in({0, 0, 10, 10}), E_FAIL);
    EXPECT_EQ(helper_->Generate(raster.get(), nullptr, table.get(), Ref<ITrackCancel>(make<Stop>()).get()), E_ABORT);
    EXPECT_EQ(helper_->Generate(openDataset(path("a.tif")).get(), nullptr, table.get(), nullptr), E_INVALIDARG);
}

TEST_F(RowsFromImages, FeaturesAreWhatTheImageShowsInThem) {
    // Classes 101, 102 ... in small squares on a ground of others, so that only what lies in a feature tells its class.
    std::vector<std::tuple<int32_t, int32_t, int32_t>> squares;
    for (int32_t i = 0; i < 27; ++i) squares.emplace_back(30 + i * 35, 40 + i * 23, 101 + i);
    const Ref<IUnknown> raster = finderOver("a.tif", {}, make<MainClass>().query<IUnknown>(), squares);
    const auto square = [](int32_t column, int32_t row, double size) {
        const double left = 500000.1 + column * 0.1, top = 5500000.3 - row * 0.1;
        return polygonOf({left, top - size * 0.1, left + size * 0.1, top});
    };
    TableSchema schema = schemaOfSpots();
    schema.fields = {{"Owner"}};
    schema.shape = ShapeKind::polygon;
    std::multiset<std::string> expected;
    {
        Database base = Database::open(path("found.gpkg"), Database::create);
        Table features = base.createTable("Features", schema);
        for (size_t i = 0; i + 1 < squares.size(); ++i) {
            const auto& [column, row, value] = squares[i];
            Shape shape = square(column, row, 12);
            if (i == 3) shape = differenceOf(shape, square(column + 5, row + 5, 2));
            if (i == 25) {  // of two parts, each with a class of its own
                const auto& [nextColumn, nextRow, next] = squares[i + 1];
                shape = unionOf(shape, square(nextColumn, nextRow, 12));
                expected.insert("owner 25 " + std::to_string(next));
            }
            features.insert({0, {"owner " + std::to_string(i)}, shape});
            expected.insert("owner " + std::to_string(i) + " " + std::to_string(value));
        }
        features.insert({0, {"far away"}, square(5000, 5000, 12)});
        schema.fields = {{"Owner"}, {"Class"}, {"Confidence", FieldType::real}};
        for (const char* name : {"Classes0", "Classes8"}) base.createTable(name, schema);
    }
    Ref<IFeatureWorkspace> workspace;
    check(create<ITableWorkspaceFactory>(classes::TableWorkspaceFactory)
              ->Open(Bstr(path("found.gpkg")), VARIANT_FALSE, workspace.out()));
    Ref<ITable> features;
    Ref<IPropertySet> options;
    check(workspace->OpenTable(Bstr("Features"), features.out()));
    check(helper_->get_Properties(options.out()));
    setProperty(options.get(), "Features", Variant(features));
    Ref<ITable> table;
    check(workspace->OpenTable(Bstr("Classes0"), table.out()));
    EXPECT_EQ(helper_->Generate(raster.get(), nullptr, table.get(), nullptr), E_INVALIDARG);
    setProperty(options.get(), "Classify", Variant(true));
    setProperty(options.get(), "ClassLabelFieldName", Variant("Class"));
    for (const int32_t workers : {0, 8}) {
        SCOPED_TRACE(workers);
        check(workspace->OpenTable(Bstr("Classes" + std::to_string(workers)), table.out()));
        check(helper_->put_InstanceCount(workers));
        check(helper_->Generate(raster.get(), nullptr, table.get(), nullptr));
        std::multiset<std::string> found;
        Cursor cursor = tableBehind(table.get()).search();
        for (Row row; cursor.next(row);) {
            found.insert(std::get<std::string>(row.values[0]) + " " + std::get<std::string>(row.values[1]));
            EXPECT_EQ(std::get<double>(row.values[2]), 0.5);
            EXPECT_NEAR(areaOf(row.shape), 1.44, 1e-6);  // without its hole
        }
        EXPECT_EQ(found, expected);
    }
}

TEST_F(RowsFromImages, WindowsMayHaveSeveralClasses) {
    const Ref<IUnknown> raster = finderOver("a.tif", {}, Ref<ITableFunction>(make<TwoClasses>()));
    TableSchema schema;
    schema.fields = {{"Class"},
                     {"MultiLabel_Wood", FieldType::integer},
                     {"MultiLabel_Lake", FieldType::integer},
                     {"Confidence_Wood", FieldType::real},
                     {"Confidence_Lake", FieldType::real}};
    const Table table = Database::inMemory().createTable("Classes", schema);
    Ref<IPropertySet> options;
    check(helper_->get_Properties(options.out()));
    setProperty(options.get(), "Classify", Variant(true));
    setProperty(options.get(), "ClassLabelFieldName", Variant("Class"));
    Ref<IRasterFunctionArguments> arguments;
    check(raster.query<IFunctionRasterDataset>()->get_FunctionArguments(arguments.out()));
    check(arguments->PutValue(Bstr("threshold"), Variant(0.5)));
    check(helper_->Generate(raster.get(), nullptr, newTable(table).get(), nullptr));
    std::vector<std::vector<Value>> found;
    Cursor cursor = table.search();
    for (Row row; cursor.next(row);) found.push_back(row.values);
    const std::vector<Value> first{"Wood", int64_t{1}, int64_t{0}, 0.8, 0.3},
        second{"Wood,Lake", int64_t{1}, int64_t{1}, 0.8, 0.6};
    EXPECT_EQ(found, (std::vector{first, second, first, second}));
}

}  // namespace
}  // namespace vexa
