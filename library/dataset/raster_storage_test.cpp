/*
 * Changes the stored side of raster datasets (pyramids, georeference, unique values, the file
 * itself and key properties) and checks what reached the disk. The changes go in through a
 * dataset's interfaces, and many of the checks open the file again with a new RasterSource, so
 * that a change that stayed in memory would show. The ramp rasters and the folder they lie in come
 * from RampFolder, and valueAt tells which value a pixel was made with. Within a test the order of
 * steps matters, because later steps work on what earlier ones left behind.
 */
#include <vexa/dataset_edit.h>

#include "dataset/test_ramps.h"
#include "platform/core/containers.h"
#include "platform/core/json.h"
#include "platform/raster_store/raster_source.h"

#include <vexa/statistics.h>

#include <nlohmann/json.hpp>

using namespace vexa;

class RasterStorageTest : public RampFolder {};

TEST_F(RasterStorageTest, TellsAndChangesHowADatasetIsStored) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    const auto storage = dataset.query<IRasterStorage>();
    ASSERT_TRUE(storage);
    Ref<IRasterStorageDef> definition;
    check(storage->get_StorageDef(definition.out()));
    Ref<IPoint> origin;
    check(definition->get_Origin(origin.out()));
    int32_t width = 0, height = 0;
    check(definition->get_TileWidth(&width));
    check(definition->get_TileHeight(&height));
    double x = 0, y = 0;
    check(origin->QueryCoords(&x, &y));
    // The origin is the raster's upper left corner in map coordinates, not a pixel position.
    EXPECT_EQ(std::pair(x, y), std::pair(left, top));
    const auto info = RasterSource::open(path("a.tif"))->info();
    EXPECT_EQ(std::pair(width, height), std::pair(info->bands[0].blockWidth, info->bands[0].blockHeight));
    EXPECT_EQ(width, info->columns);  // tiles aren't larger than the raster

    // The two levels go into a.tif.ovr beside the raster. That file has to be listed exactly once
    // and has to vanish again with DeletePyramids.
    check(storage->BuildPyramids(2, ResampleBilinear, Bstr("DEFLATE"), 0));
    EXPECT_EQ(RasterSource::open(path("a.tif"))->info()->bands[0].pyramids.size(), 2u);
    Ref<IStringArray> files;
    check(storage->get_Files(files.out()));
    EXPECT_EQ(valuesOf(files.get()).front(), path("a.tif"));
    EXPECT_EQ(std::ranges::count(valuesOf(files.get()), path("a.tif.ovr")), 1);
    check(storage->DeletePyramids());
    EXPECT_FALSE(listing().contains("a.tif.ovr"));

    // The six numbers all differ, so two that changed places on the way would show when the array
    // is read back.
    const std::array<double, 6> rotated{7, 1, 2, -7, 100, 200};
    const SafeArray given = SafeArray::of(std::span<const double>(rotated));
    check(storage->put_GeoTransform(given.get()));
    SAFEARRAY* told = nullptr;
    check(storage->get_GeoTransform(&told));
    EXPECT_EQ(Variant(SafeArray(told)).list<double>(), std::vector<double>(rotated.begin(), rotated.end()));

    const auto values = create<IUniqueValues3>(classes::UniqueValues);
    int32_t position = 0;
    // The larger value is added first, yet the table is expected in rising order, 7 before 9. 4e9
    // is beyond the range of int32_t, so a table that kept its second column in 32 bits would lose
    // it.
    check(values->AddValueEx(9, 4e9, &position));
    check(values->AddValue(7, 3, &position));
    check(storage->PutUniqueValues(0, values.get()));
    // Bands count from 0 in PutUniqueValues but from 1 in table(), so both calls mean the first
    // band.
    const AttributeTable table = RasterSource::open(path("a.tif"))->table(1);
    ASSERT_EQ(table.size(), 2u);
    EXPECT_EQ(std::get<std::vector<int64_t>>(table[0].cells), (std::vector<int64_t>{7, 9}));
    EXPECT_EQ(std::get<std::vector<double>>(table[1].cells), (std::vector<double>{3, 4e9}));
}

// An edited copy replaces the dataset's file, and rasters over the dataset go on with it.
TEST_F(RasterStorageTest, IsReplacedByACopy) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    // Made before the files are swapped, so that the read at the end goes through a raster that
    // existed already.
    const Ref<IRaster> raster = full(dataset);
    make("copy.tif");
    EXPECT_EQ(dataset.query<IRasterStorage>()->ReplaceBy(Bstr(path("a.tif"))), E_INVALIDARG);  // its own place
    // Both files hold the same ramp, so without this mark nothing would tell whether the swap took
    // place.
    RasterSource::open(path("copy.tif"))->setMetadata("changed", "yes");
    check(dataset.query<IRasterStorage>()->ReplaceBy(Bstr(path("copy.tif"))));
    EXPECT_EQ(RasterSource::open(path("a.tif"))->metadata()["changed"], "yes");
    EXPECT_FALSE(listing().contains("copy.tif"));
    double value = 0;
    check(dataset.query<IRasterStorage>()->Finish());
    const Ref<IPixelBlock> block = read(raster, 3, 2, 1, 1);
    visitPlane(planeOf(block.get(), 0), [&](auto view) { value = static_cast<double>(view.at(0, 0)); });
    // The value is the same in both files. What counts is that the old raster can still be read
    // after its file was replaced.
    EXPECT_EQ(value, valueAt(3, 2));
}

TEST_F(RasterStorageTest, KeepsObjectsAmongItsKeyProperties) {
    make("a.tif");
    const auto properties = open("a.tif").query<IRasterKeyProperties>();
    // The JSON object and the point aren't plain values like the wavelength, so they need a stored
    // form that can be turned back into objects after the way through b.tif.
    check(properties->SetProperty(Bstr("log"), Variant(newJsonObject(Json::parse(R"({"passes":[1,2]})")))));
    check(properties->SetBandProperty(Bstr("Cell"), 0, Variant(newPnt(3, 4.5))));
    check(properties->SetBandProperty(Bstr("Wavelength"), 0, Variant(0.55)));
    check(open("a.tif").query<IRasterDatasetEdit>()->ComputeStatistics(0));
    Ref<IDataset> saved;
    check(open("a.tif").query<ISaveAs>()->SaveAs(Bstr("b.tif"), place.get(), Bstr("TIFF"), saved.out()));
    Ref<IRasterBand> band;
    VARIANT_BOOL hasHistogram = VARIANT_FALSE;
    check(saved.query<IRasterBandCollection>()->Item(0, band.out()));
    // Nobody computes statistics for the copy. Its histogram has to come along with SaveAs.
    check(band.query<IRasterBandImpl>()->HasHistogram(&hasHistogram));
    EXPECT_TRUE(hasHistogram);
    const auto again = saved.query<IRasterKeyProperties>();
    Variant log, cell, wavelength;
    check(again->GetProperty(Bstr("log"), log.out()));
    // Set as "Cell" and asked for as "CELL": keys are matched whatever their case, also when a
    // property is removed.
    check(again->GetBandProperty(Bstr("CELL"), 0, cell.out()));
    check(again->GetBandProperty(Bstr("wavelength"), 0, wavelength.out()));
    EXPECT_EQ(jsonOf(log.object<IJSONObject>().get()).dump(), R"({"passes":[1,2]})");
    EXPECT_EQ(coordsOf(cell.object<IPnt>().get()), std::pair(3.0, 4.5));
    EXPECT_EQ(wavelength, Variant(0.55));
    check(again->RemoveProperty(Bstr("LOG")));
    EXPECT_EQ(again->GetProperty(Bstr("log"), log.out()), E_FAIL);
}
