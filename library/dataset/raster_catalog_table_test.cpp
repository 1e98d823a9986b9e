/*
 * Tests the image catalog with real files. The fixture makes one raster, copies it into a
 * subfolder and builds a table in a database beside them. One test follows differently written
 * paths to the images and through a failure to open; the other loads one catalog again and again
 * with changing clauses and tables, to show that nothing stale is left.
 */
#include <vexa/catalog_table.h>

#include "dataset/test_ramps.h"
#include "platform/tables/objects.h"

#include <cstdlib>
#include <filesystem>

namespace vexa {
namespace {

class RasterCatalogTableTest : public RampFolder {
protected:
    void SetUp() override {
        RampFolder::SetUp();
        std::filesystem::create_directory(path("images"));
        make("a.tif");
        std::filesystem::copy(path("a.tif"), path("images/b.tif"));
        // The environment belongs to the whole process, so TearDown removes the variable again.
        setenv("VEXA_TEST_IMAGES", path("images").c_str(), 1);
    }
    void TearDown() override {
        unsetenv("VEXA_TEST_IMAGES");
        RampFolder::TearDown();
    }
    // A table in a database beside the images.
    Ref<ITable> table(std::initializer_list<std::pair<const char*, Box2>> images) {
        Table rows = Database::open(path("catalog.gpkg"), Database::create)
                         .createTable("images", {.fields = {{.name = "Image"},
                                                            {.name = "XMin", .type = FieldType::real},
                                                            {.name = "YMin", .type = FieldType::real},
                                                            {.name = "XMax", .type = FieldType::real},
                                                            {.name = "YMax", .type = FieldType::real}}});
        for (const auto& [image, box] : images) {
            // An empty box becomes four empty values, which makes a row that Load skips.
            const auto side = [&](double x) { return box.isEmpty() ? Value() : Value(x); };
            rows.insert(
                {.values = {std::string(image), side(box.xMin), side(box.yMin), side(box.xMax), side(box.yMax)}});
        }
        return newTable(rows);
    }
    static Ref<IRasterCatalogTable> catalogOf(const Ref<ITable>& table) {
        const auto catalog = create<IRasterCatalogTable>(classes::RasterCatalogTable);
        EXPECT_EQ(catalog->putref_Table(table.get()), S_OK);
        return catalog;
    }
    static Box2 extentOf(const Ref<IRasterCatalogTable>& catalog) {
        Ref<IEnvelope> extent;
        check(catalog.query<IGeoDataset>()->get_Extent(extent.out()));
        return boxOf(extent.get());
    }
    // Rows run downwards, so the lower edge lies rows times cell below the top.
    static inline const Box2 real{left, top - rows* cell, left + columns* cell, top};
};

TEST_F(RasterCatalogTableTest, OpensImagesWhereverTheirPathsLead) {
    const auto catalog = catalogOf(table({{"a.tif", {0, 0, 1, 1}},
                                          {"images\\b.tif", {5, 5, 9, 9}},
                                          {"$VEXA_TEST_IMAGES/b.tif", {0, 0, 1, 1}},
                                          {"%VEXA_TEST_IMAGES%\\b.tif", {0, 0, 1, 1}},
                                          {"without an extent.tif", {}},
                                          {"missing.tif", {-3, 0, 1, 1}}}));
    EXPECT_EQ(catalog->Load(), S_OK);
    int32_t count = 0;
    check(catalog->get_Count(&count));
    // Of the six rows, the one without a box is skipped. The missing file still counts, as Load
    // reads the table and opens no image.
    ASSERT_EQ(count, 5);
    // The union of the five boxes in the table: -3 comes from the missing file and 9 from the
    // second row. Asking for it opens the first image to find the reference, which corrects that
    // image's box but not the union.
    EXPECT_EQ(extentOf(catalog), (Box2{-3, 0, 9, 9}));

    Ref<IRasterDataset> image;
    Ref<IEnvelope> extent;
    int64_t id = 0;
    // These four rows lead to a.tif or its copy, so they share one true extent, whatever the table
    // says.
    for (int32_t i = 0; i < 4; ++i) {
        check(catalog->GetOID(i, &id));
        EXPECT_EQ(catalog->OpenImage(id, image.out()), S_OK) << i;
        check(catalog->GetImageExtent(id, extent.out()));
        EXPECT_EQ(boxOf(extent.get()), real);  // the extent is corrected from the image
    }
    Ref<ISpatialReference> reference;
    EXPECT_EQ(catalog.query<IGeoDataset>()->get_SpatialReference(reference.out()), S_OK);
    EXPECT_EQ(systemOf(reference.get()).code(), 32633);

    check(catalog->GetOID(4, &id));
    EXPECT_EQ(catalog->OpenImage(id, image.out()), E_FAIL);
    // The file exists from here on, but the failure above is remembered until the next Load.
    make("missing.tif");
    EXPECT_EQ(catalog->OpenImage(id, image.out()), E_FAIL);
    check(catalog->Load());
    EXPECT_EQ(catalog->OpenImage(id, image.out()), S_OK);
    EXPECT_EQ(catalog->GetOID(5, &id), E_FAIL);
    EXPECT_EQ(catalog->GetOID(-1, &id), E_FAIL);
    Bstr path;
    EXPECT_EQ(catalog->GetImagePath(99, path.out()), S_FALSE);
}

TEST_F(RasterCatalogTableTest, EachLoadBeginsAnew) {
    const auto catalog = create<IRasterCatalogTable>(classes::RasterCatalogTable);
    EXPECT_EQ(catalog->Load(), E_FAIL);
    // A table without the needed fields is refused with S_FALSE, not with an error code.
    EXPECT_EQ(catalog->putref_Table(newTable(Database::inMemory().createTable("other", {})).get()), S_FALSE);
    EXPECT_EQ(catalog->putref_Table(table({{"a.tif", {0, 0, 1, 1}}, {"images/b.tif", {2, 2, 3, 3}}}).get()), S_OK);

    // The table must not remember that it had no reference while it was empty.
    Ref<ISpatialReference> reference;
    int32_t count = 0;
    // The boxes begin at x = 0 and x = 2, so no row passes this clause, while the one below lets
    // the second row through.
    check(catalog->put_WhereClause(Bstr("XMIN > 5")));
    check(catalog->Load());
    EXPECT_EQ(catalog.query<IGeoDataset>()->get_SpatialReference(reference.out()), S_FALSE);
    EXPECT_TRUE(extentOf(catalog).isEmpty());
    check(catalog->put_WhereClause(Bstr("XMIN > 1")));
    check(catalog->Load());
    check(catalog->get_Count(&count));
    EXPECT_EQ(count, 1);
    EXPECT_EQ(catalog.query<IGeoDataset>()->get_SpatialReference(reference.out()), S_OK);

    // Null empties the catalog even though the call reports E_FAIL.
    EXPECT_EQ(catalog->putref_Table(nullptr), E_FAIL);
    check(catalog->get_Count(&count));
    EXPECT_EQ(count, 0);
}

}  // namespace
}  // namespace vexa
