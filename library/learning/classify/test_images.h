// Test images with bright spots to be found, and tables for the results.
#pragma once

#include <vexa/generation.h>
#include <vexa/table_function.h>

#include "platform/com/activation.h"
#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/core/containers.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"
#include "platform/tables/objects.h"

#include <gtest/gtest.h>

#include <set>

namespace vexa {

// A function that iterates over several rasters with names.
class [[gnu::visibility("hidden")]] Album final : public Object<Album, ITableFunction, IRasterIterator> {
public:
    HRESULT get_OutputFields(IFields**) override { return E_NOTIMPL; }
    HRESULT get_Properties(IPropertySet**) override { return E_NOTIMPL; }
    // The album is only iterated over; running it as a function fails.
    HRESULT Classify(IRect*, IRaster*, IUnknown**) override { return E_UNEXPECTED; }
    HRESULT get_Count(int32_t * count) override { return *count = static_cast<int32_t>(rasters.size()), S_OK; }
    HRESULT get_InImageSpace(VARIANT_BOOL * is) override { return give(is, inImageSpace); }
    HRESULT Reset() override { return next_ = 0, S_OK; }
    // Hands out the rasters in order, each with a new property set that names it by its index: the
    // first is image 0. The index is raised only after the name is made, so that both belong
    // together. Past the last raster it returns S_FALSE and leaves the outputs untouched.
    HRESULT Next(IPropertySet * *attributes, IRaster * *raster) override {
        if (next_ == rasters.size()) return S_FALSE;
        const auto own = newPropertySet();
        setProperty(own.get(), "Name", Variant("image " + std::to_string(next_)));
        give(attributes, own);
        return rasters[next_++].query<IRasterDataset2>()->CreateFullRaster(raster);
    }
    std::vector<Ref<IUnknown>> rasters;
    bool inImageSpace = false;

private:
    size_t next_ = 0;
};

// Fixture that writes an image with known bright pixels, puts a function over it, and turns the
// resulting table back into columns and rows to compare with. The helper lives as long as the
// fixture, so an option that is set holds for the rest of the test.
class ImagesToSearch : public TestFolder {
protected:
    // With tiles of 512 pixels, this size leaves 488 pixels for a second column and 188 for a
    // second row, so incomplete tiles occur too.
    static constexpr int32_t columns = 1000, rows = 700;
    using Spot = std::pair<int32_t, int32_t>;

    Ref<IUnknown> finderOver(const std::string& name, const std::vector<Spot>& spots, const Ref<IUnknown>& finder,
                             const std::vector<std::tuple<int32_t, int32_t, int32_t>>& squares = {}) {
        NewRaster shape;
        shape.columns = columns;
        shape.rows = rows;
        shape.type = PT_U8;
        shape.transform = transform_;
        shape.reference = reference_;
        RasterWriter writer(path(name), formatNamed("TIFF"), shape);
        const Ref<IPixelBlock> block = newPixelBlock({1, columns, rows, PT_U8});
        const auto view = planeOf(block.get(), 0).as<uint8_t>();
        // The background stays between 0 and 99, so that spots of 200 stand out.
        for (int32_t y = 0; y < rows; ++y)
            for (int32_t x = 0; x < columns; ++x) view.at(x, y) = static_cast<uint8_t>((x + y) % 100);
        for (const auto& [x, y] : spots) view.at(x, y) = 200;
        // Squares are 12 pixels wide and high: step 30 of the 144 lands 6 to the right and 2 down.
        // They are drawn last and replace spots below them; their corner can be at column 988 and
        // row 688 at most.
        for (const auto& [column, row, value] : squares)
            for (int32_t i = 0; i < 144; ++i) view.at(column + i % 12, row + i / 12) = static_cast<uint8_t>(value);
        writer.write(0, 0, planesOf(block.get()));
        // The file has to be finished before it is opened again as a dataset.
        writer.finish();
        return over(openDataset(path(name)), finder);
    }
    static Ref<IUnknown> over(const Ref<IUnknown>& input, const Ref<IUnknown>& finder) {
        const auto dataset = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
        check(dataset->Init(finder.get(), input.get()));
        return dataset;
    }
    static void tell(const Ref<IUnknown>& raster, const char* name, const Variant& value) {
        Ref<IRasterFunctionArguments> arguments;
        check(raster.query<IFunctionRasterDataset>()->get_FunctionArguments(arguments.out()));
        check(arguments->PutValue(Bstr(name), value));
    }
    void set(const char* name, const Variant& value) {
        Ref<IPropertySet> options;
        check(helper_->get_Properties(options.out()));
        setProperty(options.get(), name, value);
    }
    // "name column row" for each row, in the order of the table.
    static std::vector<std::string> spotsIn(const Ref<ITable>& table) {
        std::vector<std::string> all;
        const Table behind = tableBehind(table.get());
        const int name = behind.schema().find("Name");
        Cursor cursor = behind.search();
        for (Row row; cursor.readNext(row);) {
            const Coord at = row.shape.points.at(0);
            const Value& text = row.values[static_cast<size_t>(name)];
            // Undoes the default transform_, so it only suits images made with that one. The
            // centre of column 511 is at 500051.25, which gives 511.5 and is cut to 511. A null
            // name becomes an empty text.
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
    std::array<double, 6> transform_ = {500000.1, 0.1, 0, 5500000.3, 0, -0.1};  // of new test images
    SpatialReference reference_ = SpatialReference::fromCode(32633);
    const Ref<IGenerateTableHelper> helper_ = create<IGenerateTableHelper>(classes::GenerateTableHelper);
    // The corners of the image, and pixels on both sides of the seams between tiles of 512 pixels,
    // where a spot could be lost or found twice.
    const std::vector<Spot> spots_{{0, 0}, {511, 5}, {512, 5}, {999, 0}, {511, 511}, {512, 512}, {0, 699}, {999, 699}};
};

// Drops the order of the rows but keeps duplicates, so a spot found twice still shows.
inline std::multiset<std::string> sorted(const std::vector<std::string>& all) { return {all.begin(), all.end()}; }

}  // namespace vexa
