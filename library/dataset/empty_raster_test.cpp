/*
 * Checks how empty rasters are recognised and how the loader helper describes one. The first test
 * needs just the definition object and tries values close to the limits. The others drive the
 * helper through its two interfaces, one for setting and one for reading, and compare extents,
 * buffer sizes and colormap bytes with numbers worked out by hand.
 */
#include <vexa/empty_raster.h>

#include "dataset/test_ramps.h"
#include "platform/com/variant.h"
#include "platform/core/test_persisted.h"

namespace vexa {
namespace {

TEST(EmptyRaster, IsKnownByItsPlaceAndCells) {
    const auto def = create<IEmptyRasterDef>(classes::EmptyRasterDef);
    const auto origin = [&](double x, double y) {
        // Starts as neither VARIANT_TRUE nor VARIANT_FALSE, so an S_OK that leaves the answer
        // unwritten fails the comparison below.
        VARIANT_BOOL is = 1;
        const HRESULT result = def->IsEmptyOrigin(x, y, &is);
        EXPECT_EQ(result == S_OK, is == VARIANT_TRUE);
        return result;
    };
    const auto cells = [&](double width, double height) {
        VARIANT_BOOL is = 1;
        const HRESULT result = def->IsEmptyCellSize(width, height, &is);
        EXPECT_EQ(result == S_OK, is == VARIANT_TRUE);
        return result;
    };
    // This x is off by 0.000001, within the tolerance of 0.00001; the 41.1 further down is not.
    EXPECT_EQ(origin(41.000001, 31), S_OK);
    EXPECT_EQ(origin(10920808, 10920808), S_OK);
    EXPECT_EQ(origin(41.1, 31), S_FALSE);
    // One side that isn't above zero is enough, whatever the other is.
    EXPECT_EQ(cells(0, 5), S_OK);
    EXPECT_EQ(cells(5, -1), S_OK);
    EXPECT_EQ(cells(10600614, 10600614), S_OK);
    // Here one side matches the marking size, but both have to.
    EXPECT_EQ(cells(10600614, 30), S_FALSE);
}

class EmptyRasterLoader : public RampFolder {};

TEST_F(EmptyRasterLoader, AnswersAsOneCellWithoutData) {
    const auto helper = create<IRasterLoaderHelper>(classes::EmptyRasterLoaderHelper);
    const auto edit = helper.query<IEmptyRasterLoaderHelper>();
    Ref<IEnvelope> extent;
    check(helper->get_Extent(extent.out()));
    // Read before anything is set, so this is the extent a new helper starts with.
    EXPECT_EQ(boxOf(extent.get()), (Box2{41, 31 - 10600614.0, 41 + 10600614.0, 31}));

    check(edit->put_ColumnCount(10));
    check(edit->put_BandCount(3));
    int32_t rowBytes = 0, maskBytes = 0;
    uint8_t *row = nullptr, *mask = nullptr;
    check(helper->GetRowBuffers(&rowBytes, &row, &maskBytes, &mask));
    // Three bands are set, yet the size is that of one band: 10 cells of one byte.
    EXPECT_EQ(rowBytes, 10);
    EXPECT_EQ(std::vector<uint8_t>(mask, mask + maskBytes), std::vector<uint8_t>(2));
    check(edit->put_PixelType(PT_U1));
    check(helper->GetRowBuffers(&rowBytes, &row, &maskBytes, &mask));
    // Ten cells of one bit fill 2 bytes, rounded up.
    EXPECT_EQ(rowBytes, 2);

    const auto colors = create<IRasterColormap>(classes::RasterColormap);
    check(colors->put_Colors(Variant(std::vector<int32_t>{0x030201, 0x0a0b0c})));
    check(edit->putref_Colormap(colors.get()));
    int32_t count = 0;
    uint8_t* bytes = nullptr;
    check(helper->GetColormapBytes(&count, &bytes));
    // Six color bytes, lowest byte first, then 0 and 1 as 32-bit values with the low byte in
    // front. Just the colors were put, so these values come from the colormap itself.
    EXPECT_EQ(std::vector<uint8_t>(bytes, bytes + count),
              (std::vector<uint8_t>{1, 2, 3, 12, 11, 10, 0, 0, 0, 0, 1, 0, 0, 0}));
}

TEST_F(EmptyRasterLoader, TakesTheCellsOfARasterOrADefinition) {
    const auto helper = create<IRasterLoaderHelper>(classes::EmptyRasterLoaderHelper);
    const Ref<IRaster> raster = full(make("a.tif"));
    // Off the grid of 10 on every side, so each edge has to move.
    check(raster.query<IRasterProps>()->put_Extent(newEnvelope({3, -97, 103, 7}).get()));
    check(helper->putref_Raster(raster.get()));
    check(helper->SnapToGrid(0, 0, 10, 10));
    // The first round asks the helper and the second the raster, as SnapToGrid must leave both
    // with the same grid.
    for (const bool own : {true, false}) {
        Ref<IEnvelope> extent;
        int32_t width = 0, height = 0;
        const auto properties = raster.query<IRasterProps>();
        check(own ? helper->get_Extent(extent.out()) : properties->get_Extent(extent.out()));
        check(own ? helper->get_ColumnCount(&width) : properties->get_Width(&width));
        check(own ? helper->get_RowCount(&height) : properties->get_Height(&height));
        EXPECT_EQ(boxOf(extent.get()), (Box2{0, -100, 100, 10}));
        EXPECT_EQ(std::pair(width, height), std::pair(10, 11));
    }
    const auto storage = create<IRasterStorageDef>(classes::RasterStorageDef);
    check(storage->put_Origin(newPoint({5, 6}).get()));
    check(storage.query<IRasterCellSizeDef>()->putref_CellSize(newPnt(2, 3).get()));
    checkPersisted(storage);
    check(helper.query<IEmptyRasterLoaderHelper>()->SetFromDefinition(storage.get(), VARIANT_TRUE));
    Ref<IEnvelope> extent;
    check(helper->get_Extent(extent.out()));
    // The origin is the upper left corner, so the cell height of 3 is taken off its y: 6 - 3 = 3.
    EXPECT_EQ(boxOf(extent.get()), (Box2{5, 3, 7, 6}));
}

}  // namespace
}  // namespace vexa
