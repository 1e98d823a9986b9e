// Mosaic datasets as hosts use them.
#include <vexa/mosaic.h>

#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/geometry/objects.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"

namespace vexa {
namespace {

class MosaicDatasetTest : public TestFolder {
protected:
    void SetUp() override {
        TestFolder::SetUp();
        ASSERT_EQ(LoadServer(RASTER_LIBRARY), S_OK);
    }
    std::string image(const std::string& name, double left) {
        const GridGeometry grid{left, 5000000, 10, 10, 20, 30};
        RasterWriter writer(path(name), formatNamed("TIFF"),
                            {.columns = 20,
                             .rows = 30,
                             .transform = transformOf(grid),
                             .reference = SpatialReference::fromCode(32633)});
        writer.finish();
        return path(name);
    }
};

}  // namespace

TEST_F(MosaicDatasetTest, GivesTheRastersOfItsRows) {
    const auto made = create<IMosaicDataset>(classes::MosaicDataset);
    const auto edit = made.query<IMosaicDatasetEdit>();
    const std::vector<std::string> images{image("a.tif", 500000), path("none.tif"), image("b.tif", 500200)};
    Ref<IStringArray> refused, reasons;
    EXPECT_EQ(edit->AddItems(newStringArray(images).get(), nullptr, refused.out(), reasons.out()), E_PENDING);
    ASSERT_EQ(edit->Create(Bstr(path("City.qmd")), newReference(SpatialReference::fromCode(32633)).get()), S_OK);
    ASSERT_EQ(edit->AddItems(newStringArray(images).get(), nullptr, refused.out(), reasons.out()), S_OK);
    EXPECT_EQ(valuesOf(refused.get()), std::vector<std::string>{path("none.tif")});
    EXPECT_EQ(valuesOf(reasons.get()).size(), 1u);

    const auto city = create<IMosaicDataset>(classes::MosaicDataset);
    ASSERT_EQ(city->Open(Bstr(path("City.qmd"))), S_OK);
    EXPECT_FALSE(city.query<IFeatureClass>()) << "callers would take it for the catalog";
    Ref<IEnvelope> extent;
    ASSERT_EQ(city.query<IGeoDataset>()->get_Extent(extent.out()), S_OK);
    EXPECT_EQ(boxOf(extent.get()), (Box2{500000, 4999700, 500400, 5000000}));
    Ref<IGeometry> boundary;
    ASSERT_EQ(city->get_Boundary(boundary.out()), S_OK);
    EXPECT_EQ(areaOf(shapeOf(boundary.get())), 400 * 300);

    Ref<IFeatureClass> catalog;
    Ref<ICursor> rows;
    Ref<IRow> row;
    Ref<IRasterDataset> raster;
    Bstr name;
    int32_t field = -1;
    ASSERT_EQ(city->get_Catalog(catalog.out()), S_OK);
    ASSERT_EQ(catalog.query<IRasterCatalog>()->get_RasterFieldName(name.out()), S_OK);
    EXPECT_EQ(name.str(), "Raster");
    ASSERT_EQ(catalog.query<IRasterCatalog>()->get_RasterFieldIndex(&field), S_OK);
    EXPECT_EQ(field, 2);
    ASSERT_EQ(catalog->Search(nullptr, rows.out()), S_OK);
    for (const char* wanted : {"a.tif", "b.tif"}) {
        ASSERT_EQ(rows->NextRow(row.out()), S_OK);
        ASSERT_EQ(row.query<IRasterCatalogItem>()->get_RasterDataset(raster.out()), S_OK);
        ASSERT_EQ(raster->get_CompleteName(name.out()), S_OK);
        EXPECT_EQ(name.str(), path(wanted));
    }
    int64_t id = 0;
    row->get_OID(&id);
    EXPECT_EQ(catalog.query<IRasterCatalog>()->GetRasterDataset(id, raster.out()), S_OK);

    // A row that nobody gave an image, and a table without any.
    ASSERT_EQ(catalog->CreateRowBuffer(row.out()), S_OK);
    EXPECT_EQ(row.query<IRasterCatalogItem>()->get_RasterDataset(raster.out()), S_FALSE);
    EXPECT_FALSE(raster);
    Ref<ITable> pairs;
    ASSERT_EQ(city->get_StereoTable(pairs.out()), S_OK);
    EXPECT_FALSE(pairs.query<IRasterCatalog>());
}

}  // namespace vexa
