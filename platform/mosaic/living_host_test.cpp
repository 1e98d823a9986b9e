// Hosts keep running while catalogs change, and while the library is loaded and unloaded.
#include <vexa/function_raster.h>
#include <vexa/mosaic_raster.h>
#include <vexa/statistics.h>

#include "platform/mosaic/test_folder.h"
#include "platform/core/containers.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_store/raster_input.h"

#include <dlfcn.h>
#include <gdal_priv.h>
#include <unistd.h>

#include <thread>

namespace vexa {
namespace {

// Opens a mosaic, a raster or a function raster, changes the files or catalog rows below it, and
// checks what the object that stayed open, or one opened afresh, now answers. Changes come from
// the test itself, from a thread with its own connection, or through GDAL as another program would
// make them. Images hold one value throughout, so a single cell tells which image, scale or
// pyramid was read. Where the library may lag behind, tests poll with comesTrue; a plain EXPECT_EQ
// after a change means that the very next read must be right.
class LivingHost : public MosaicFolder {
protected:
    // Waits for what others have done to be shown. After each look at the files, the library rests for 20 times as long as
    // that took, which is many seconds on a busy machine.
    static bool comesTrue(const std::function<bool()>& isTrue) {
        // The limit is tested only after a look that failed, so isTrue is called at least once,
        // and a slow look that ends in success still counts.
        const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
        while (!isTrue()) {
            if (std::chrono::steady_clock::now() > end) return false;
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        }
        return true;
    }
};

// For its lifetime, this process may read a folder, but not write to it.
class Guest {
public:
    // The folder loses its write bits first, while this process is still allowed to change them,
    // and only then does the effective user change. Read and execute stay open to others, so user
    // 65534 can still list the folder and enter it.
    explicit Guest(const std::string& folder) : folder_(folder) {
        using enum std::filesystem::perms;
        std::filesystem::permissions(folder_,
                                     owner_read | owner_exec | group_read | group_exec | others_read | others_exec);
        EXPECT_EQ(::seteuid(user_ == 0 ? 65534 : user_), 0);  // root could write there
    }
    // Goes back in reverse order: the effective user must be restored before the permissions,
    // which only the owner or root may change. The folder ends with all rights for everybody, not
    // with the mode it had before.
    ~Guest() {
        EXPECT_EQ(::seteuid(user_), 0);
        std::filesystem::permissions(folder_, std::filesystem::perms::all);
    }
    // A copy would give the rights back at its own end, while the first guest still counts on not
    // having them.
    Guest(const Guest&) = delete;

private:
    const std::string folder_;
    // Initialized before the constructor's body calls seteuid, so it holds the user to return to.
    const uid_t user_ = ::geteuid();
};

// Finds the column by its name, sets the value and stores the row. Other objects that show the
// catalog are told nothing; the tests check that they notice by themselves.
void put(const Ref<IRow>& row, const char* field, int32_t value) {
    Ref<IFields> fields;
    int32_t place = -1;
    check(row->get_Fields(fields.out()));
    check(fields->FindField(Bstr(field), &place));
    check(row->put_Value(place, Variant(value)));
    check(row->Store());
}

// Saves a function raster whose values are larger than those of the raster by 1.
void saveNext(const std::string& raster, const std::string& functionFile) {
    // The raster is passed as a path and not as an open dataset, so a test can later put another
    // file at that path and expect the saved function to follow. The arguments name no operation;
    // the callers count on a sum, so 7 becomes 8.
    const auto terms = create<IRasterFunctionArguments>(classes::ArithmeticFunctionArguments);
    const auto sum = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(terms->PutValue(Bstr("Raster"), Variant(raster)));
    check(terms->PutValue(Bstr("Raster2"), Variant(1)));
    check(sum->Init(create<IUnknown>(classes::ArithmeticFunction).get(), terms.get()));
    check(sum.query<IFunctionRasterFile>()->Save(Bstr(functionFile), nullptr));
}

}  // namespace

TEST_F(LivingHost, ShowsTheImagesThatTheCatalogHasNow) {
    // All images lie at the same place, so the value of one cell tells which row is shown there.
    const auto at = [&](const char* name, int value) { return image(name, 500000, value); };
    MosaicStore::create(path("City.qmd"), utm33).add({at("a.tif", 7), at("b.tif", 9), at("c.tif", 5)});
    const auto city = open();
    Ref<IRaster> layer;
    check(city.query<IRasterDataset2>()->CreateFullRaster(layer.out()));
    // Reads from the raster that was created before the changes, while valueAt asks the dataset.
    // Both ways have to notice a change.
    const auto shown = [&] {
        const OwnedPlane pixel(1, 1, PT_U8);
        pixelsOf(layer.get()).read({0, 0, 1, 1}, {&pixel.plane(), 1});
        return int{pixel.plane().as<uint8_t>().at(0, 0)};
    };
    EXPECT_EQ(valueAt(city), 7);
    // Category 5 takes a row out of what the mosaic shows, and 1 brings it back. So 7 gives way to
    // 9 here, deleting row 2 leaves 5, and the last change shows 7 again.
    put(rowOf(city, 1), "Category", 5);
    EXPECT_EQ(shown(), 9) << "a map holds its layers";
    EXPECT_EQ(valueAt(city), 9);
    check(rowOf(city, 2)->Delete());
    EXPECT_EQ(shown(), 5);
    EXPECT_EQ(valueAt(city), 5);
    // The other thread uses a connection of its own, like another program.
    std::jthread([&] { put(rowOf(open(), 1), "Category", 1); }).join();
    EXPECT_EQ(valueAt(city), 7);

    // This table belongs to the first file. The dataset has to move on to the new file of the same
    // name, but a table handed out earlier must fail and not return rows of a catalog that it
    // never belonged to.
    Ref<IFeatureClass> before;
    int64_t count = 0;
    check(city->get_Catalog(before.out()));
    std::jthread([&] {
        std::filesystem::remove(path("City.qmd"));
        MosaicStore::create(path("City.qmd"), utm33).add({at("d.tif", 11)});
    }).join();
    EXPECT_EQ(valueAt(city), 11);
    EXPECT_EQ(valueAt(open()), 11);
    EXPECT_EQ(before->RowCount(nullptr, &count), E_FAIL) << "its file is gone";
}

// The tables of a catalog have the name under which it was made. A copy over another catalog brings them into the file
// that the host has open. SQLite takes them for the old ones if there are as many.
TEST_F(LivingHost, ShowsACatalogThatWasCopiedOverAnother) {
    const std::string file = path("City.qmd"), other = path("Town.qmd"), before = image("a.tif", 500000, 7),
                      after = image("b.tif", 500000, 9);
    for (const bool hasMoreTables : {false, true}) {
        SCOPED_TRACE(hasMoreTables);
        // Each case starts without files. The dataset of the previous turn has already been
        // released at the end of the loop's body.
        std::filesystem::remove(file);
        std::filesystem::remove(other);
        MosaicStore::createOf(file, utm33, {before});
        const auto city = open();
        Ref<IFeatureClass> catalog;
        ASSERT_EQ(valueAt(city), 7);
        ASSERT_EQ(city->get_Catalog(catalog.out()), S_OK);
        MosaicStore::createOf(other, utm33, {after});
        if (hasMoreTables) MosaicStore::open(other).createColorCorrection();
        // Both catalogs were created by the same steps. Four more writes, each through a
        // connection of its own, set the history of the copy apart from that of the file that the
        // host has open.
        for (const char* const value : {"1", "2", "3", "4"}) MosaicStore::open(other).setValue("Any", value);
        // Overwriting puts new content into the existing file, so a descriptor that is already
        // open reads the copy. Removing the file and creating another, as in the test above, would
        // leave that descriptor with the old content.
        std::filesystem::copy_file(other, file, std::filesystem::copy_options::overwrite_existing);
        EXPECT_EQ(valueAt(city), 9);
        EXPECT_EQ(city->get_Catalog(catalog.out()), S_OK);
    }
}

// Columns refer to the grid that the host has seen, until it asks for the grid again.
TEST_F(LivingHost, ReadsEachPlaceWhereItWasTold) {
    // Returns -1 where the block has no value, so that a cell outside all images can be told from
    // a real value.
    const auto pixel = [](const Ref<IRaster>& raster, int32_t column) {
        Ref<IPixelBlock> block;
        Variant value;
        check(raster->CreatePixelBlock(newPnt(1, 1).get(), block.out()));
        check(raster->Read(newPnt(column, 5).get(), block.get()));
        return block->GetVal(0, 0, 0, value.out()) == S_OK ? value.as<int>() : -1;
    };
    // Asking for the extent is more than a check here: it tells the raster's user the present
    // grid, and columns count from that grid afterwards.
    const auto left = [](const Ref<IUnknown>& raster) { return extentOfDataset(raster).xMin; };
    const std::string east = image("east.tif", 500000, 11), west = image("west.tif", 499900, 111);
    MosaicStore::create(path("City.qmd"), utm33).add({east});
    const auto city = open();
    // The first change adds an image on the left, which moves the left edge from 500000 to 499900.
    // The second takes that image, row 2, out of the mosaic again, and the edge moves back.
    const std::function<void()> changes[] = {
        [&] { std::jthread([&] { MosaicStore::open(path("City.qmd")).add({west}); }).join(); },  // like another program
        [&] { put(rowOf(city, 2), "Category", 5); }};
    // The left edge that the rasters reported last. It swaps between the two values at each
    // change.
    double told = 500000;
    for (const auto& change : changes) {
        Ref<IRaster> layer, saved, asked;
        const auto joined = create<IRaster>(classes::MosaicRaster);
        // Three rasters of the same catalog take different ways: one is read, one is saved, and
        // one becomes a member of a mosaic raster. All three are told the old grid before the
        // change.
        for (Ref<IRaster>* one : {&layer, &saved, &asked}) {
            check(city.query<IRasterDataset2>()->CreateFullRaster(one->out()));
            ASSERT_EQ(left(*one), told);
        }
        const Ref<IArray> members = newArray();
        check(members->Add(asked.get()));
        check(joined.query<IMosaicRasterImpl>()->InitFromArguments(members.get(), nullptr));
        ASSERT_EQ(left(joined), told);
        Ref<IRaster> held;  // this member isn't asked for anything after the change, so it keeps its grid
        check(joined.query<IRasterCollection>()->get_Raster(0, held.out()));
        // The column of one fixed place in the eastern image, in the grid known before the change.
        // Cells are 10 wide: column 5 from 500000 and column 15 from 499900 both begin at 500050.
        const int32_t inEast = told == 500000 ? 5 : 15;
        change();
        // The old column must still lead to the eastern image. Reading repeatedly shows that a
        // read doesn't switch the raster to the new grid for the next one.
        for (int turn = 0; turn < 3; ++turn)
            for (const auto& one : {layer, joined}) EXPECT_EQ(pixel(one, inEast), 11) << turn;
        Ref<IDataset> file;
        // Both turns save under this name, so the file of the first must be gone before the
        // second.
        std::filesystem::remove(path("s.tif"));
        check(saved.query<ISaveAs>()->SaveAs(Bstr(path("s.tif")), nullptr, nullptr, file.out()));
        told = told == 500000 ? 499900 : 500000;
        EXPECT_EQ(left(file), told) << "all that it shows now";
        // Saving wrote the new grid to the file, but told the user of the raster nothing, so its
        // columns still count from the old edge.
        EXPECT_EQ(pixel(saved, inEast), 11);
        // The call of left has to come before the pixel. From then on column 5 counts from the new
        // edge: from 500000 it begins at 500050 and has 11, from 499900 it begins at 499950 and
        // has 111.
        for (const auto& one : {asked, layer, saved, joined}) {
            EXPECT_EQ(left(one), told);
            EXPECT_EQ(pixel(one, 5), told == 500000 ? 11 : 111);
        }
    }

    // A file is replaced by another one with a different georeference.
    image("a.tif", 500000, 7);
    Ref<IRaster> fixed;
    const Ref<IUnknown> dataset = openDataset(path("a.tif"));
    check(dataset.query<IRasterDataset2>()->CreateFullRaster(fixed.out()));
    // Sets the extent that the raster has anyway. The numbers don't change, but the grid is now
    // one that the user has chosen, and it has to stay when the file moves.
    check(fixed.query<IRasterProps>()->put_Extent(newEnvelope(extentOfDataset(fixed), nullptr).get()));
    ASSERT_EQ(pixel(fixed, 2), 7);
    std::filesystem::rename(image("b.tif", 500050, 9), path("a.tif"));
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    // The new image begins at 500050. In the fixed grid column 2 begins at 500020, where there is
    // nothing now, and column 7 at 500070, inside the image.
    for (int turn = 0; turn < 3; ++turn) EXPECT_EQ(pixel(fixed, 2), -1) << turn;
    EXPECT_EQ(pixel(fixed, 7), 9);
}

// Another program changes the georeference of a file, its pixels or its companions. All objects that show the file
// return the new state, whichever property is asked first.
TEST_F(LivingHost, ShowsWhatOthersHaveMadeOfAFile) {
    struct Shown {
        const char* name;
        Ref<IUnknown> object;
        int more;  // larger than the file's value by this
    };
    // A mosaic raster is used as it is. Datasets get a new raster at each call, so no grid told
    // earlier plays a part in their answers.
    const auto rasterOf = [](const Ref<IUnknown>& object) {
        Ref<IRaster> raster = object.query<IRaster>();
        if (!raster) check(object.query<IRasterDataset2>()->CreateFullRaster(raster.out()));
        return raster;
    };
    // Reads a square of that many cells into a single pixel. With 1 this is a cell of the image
    // itself; with 2 the read is at half the resolution, where a pyramid level of factor 2 can
    // serve it. A masked pixel gives -1.
    const auto valueIn = [&](const Ref<IUnknown>& object, double cells) {
        const OwnedPlane read(1, 1, PT_U8);
        pixelsOf(rasterOf(object).get()).read({0, 0, cells, cells}, {&read.plane(), 1});
        return read.plane().mask.isValid(0) ? int{read.plane().as<uint8_t>().at(0, 0)} : -1;
    };
    // Each question turns its answer into a whole number, so that one comparison serves them all.
    const std::pair<const char*, std::function<int(const Ref<IUnknown>&)>> questions[] = {
        {"extent", [](const auto& object) { return static_cast<int>(extentOfDataset(object).xMin); }},
        {"statistics",
         [](const auto& object) {
             Ref<IRasterBand> band;
             Ref<IRasterStatistics> found;
             double mean = 0;
             const auto bands = object.template query<IRasterBandCollection>();
             // An object without bands has no statistics to ask for. The comparison below accepts
             // -1 for this question alone.
             if (!bands) return -1;
             check(bands->Item(0, band.out()));
             check(band->get_Statistics(found.out()));
             check(found->get_Mean(&mean));
             return static_cast<int>(mean);
         }},
        {"pixel", [&](const auto& object) { return valueIn(object, 1); }},
        {"pyramid", [&](const auto& object) { return valueIn(object, 2); }}};

    // The answer to one question might refresh what the next one needs and so hide that the next
    // can't do it alone. Each question therefore gets a turn as the first one, with a new file and
    // new objects.
    for (const auto& [first, ask] : questions) {
        SCOPED_TRACE(std::string(first) + " first");
        const std::string name = std::string(first) + ".tif", file = image(name, 500000, 7);
        std::filesystem::remove(path("City.qmd"));
        MosaicStore::create(path("City.qmd"), utm33).add({file});
        const auto terms = create<IRasterFunctionArguments>(classes::ArithmeticFunctionArguments);
        const auto sum = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
        const auto joined = create<IRaster>(classes::MosaicRaster);
        // The dataset, the function and the mosaic each call openDataset themselves, and the
        // catalog refers to the file by its path. So four different ways lead to the same file.
        const Ref<IUnknown> dataset = openDataset(file);
        check(terms->PutValue(Bstr("Raster"), Variant(openDataset(file))));
        check(terms->PutValue(Bstr("Raster2"), Variant(1)));
        check(sum->Init(create<IUnknown>(classes::ArithmeticFunction).get(), terms.get()));
        check(joined.query<IRasterCollection>()->Append(rasterOf(openDataset(file)).get()));
        const Shown all[] = {{"dataset", dataset, 0}, {"sum", sum, 1}, {"mosaic", joined, 0}, {"catalog", open(), 0}};
        const auto expect = [&](const auto& question, const Shown& shown, int left, int value, int zoomed) {
            const std::string asked = question.first;
            // The extent doesn't depend on the function, but values do. With cells of 7 and a
            // pyramid of 8, the sum must answer 8 for a pixel and 9 for the pyramid. The mean
            // equals the value because all cells are alike.
            const int right = asked == "extent" ? left : shown.more + (asked == "pyramid" ? zoomed : value);
            int answer = 0;
            const auto isRight = [&] {
                answer = question.second(shown.object);
                return answer == right || (answer == -1 && asked == "statistics");
            };
            if (HasFailure()) return;  // to wait for each of the others would take hours
            EXPECT_TRUE(comesTrue(isRight)) << asked << " of the " << shown.name << ": " << answer << ", not " << right;
        };
        const auto askAll = [&](int left, int value, int zoomed) {
            // After a look of 7.5 ms the library rests for 150 ms, so after quicker looks this
            // pause is enough for the first question to meet a library that is ready to look
            // again. Slower ones are left to comesTrue.
            std::this_thread::sleep_for(std::chrono::milliseconds(150));
            for (const Shown& shown : all) {
                // The chosen question comes first for every object, and then all of them follow,
                // that one included, to show that the answers also agree afterwards.
                expect(std::pair(first, ask), shown, left, value, zoomed);
                for (const auto& question : questions) expect(question, shown, left, value, zoomed);
            }
        };
        // Works on the file through a GDAL dataset of its own. The dataset is closed on return,
        // which writes what GDAL still holds in memory, so the questions that follow meet a
        // finished file.
        const auto byAnother = [&](unsigned access, const auto& work) {
            const GDALDatasetUniquePtr opened(GDALDataset::Open(file.c_str(), GDAL_OF_RASTER | access));
            work(*opened);
        };
        // Opened for reading only, GDAL stores the overviews in a file with the ending .ovr and
        // leaves the image alone. Filling them with a value that the image doesn't have shows
        // whether a read used the pyramid.
        const auto buildPyramid = [&](int value) {
            byAnother(GDAL_OF_READONLY, [&](GDALDataset& other) {
                int levels[] = {2};
                ASSERT_EQ(other.BuildOverviews("NEAREST", 1, levels, 0, nullptr, nullptr, nullptr), CE_None);
                ASSERT_EQ(other.GetRasterBand(1)->GetOverview(0)->Fill(value), CE_None);
            });
        };
        askAll(500000, 7, 7);
        buildPyramid(8);
        askAll(500000, 7, 8);
        // Moves the image by 100 and fills it with 9, but leaves the pyramid's file alone. That is
        // why the pyramid is still expected to return 8.
        byAnother(GDAL_OF_UPDATE, [](GDALDataset& other) {
            double place[] = {500100, 10, 0, 5000000, 0, -10};
            ASSERT_EQ(other.SetGeoTransform(place), CE_None);
            ASSERT_EQ(other.GetRasterBand(1)->Fill(9), CE_None);
        });
        askAll(500100, 9, 8);
        // Without the old file, the next pyramid is a new companion, and the image itself isn't
        // written this time. Whoever looks only at the image would go on showing 8.
        std::filesystem::remove(file + ".ovr");
        buildPyramid(10);
        askAll(500100, 9, 10);
    }
}

// Each forecast packs its values by a scale of its own. Whatever shows the file reads new cells by the new scale.
TEST_F(LivingHost, ReadsNewCellsByTheirOwnScale) {
    // The stored cells are 100 in both files, and only the scale differs. The first description is
    // left empty, and the second one is that of the band.
    const auto packed = [&](const char* name, double left, double scale) {
        return image(name, left, 100, {.descriptions = {{}, {.scale = scale}}});
    };
    // The second image, with a scale of 2, makes the mosaics combine different scales, so they
    // can't pass the stored cells on as they are.
    const std::string now = packed("now.tif", 500000, 0.5), other = packed("other.tif", 500100, 2);
    const auto rasterOf = [](const Ref<IUnknown>& dataset) {
        Ref<IRaster> raster;
        check(dataset.query<IRasterDataset2>()->CreateFullRaster(raster.out()));
        return raster;
    };
    const auto terms = create<IRasterFunctionArguments>(classes::ArithmeticFunctionArguments);
    const auto sum = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(terms->PutValue(Bstr("Raster"), Variant(openDataset(now))));
    // Adding 0 keeps the value and still sends it through a function.
    check(terms->PutValue(Bstr("Raster2"), Variant(0)));
    check(sum->Init(create<IUnknown>(classes::ArithmeticFunction).get(), terms.get()));
    const auto joined = create<IRaster>(classes::MosaicRaster);
    for (const std::string& file : {now, other})
        check(joined.query<IRasterCollection>()->Append(rasterOf(openDataset(file)).get()));
    MosaicStore::create(path("Inner.qmd"), utm33).add({now});
    MosaicStore::create(path("City.qmd"), utm33).add({path("Inner.qmd"), other});
    const std::pair<const char*, Ref<IRaster>> all[] = {
        {"sum", rasterOf(sum)}, {"mosaic", joined}, {"catalog of a catalog", rasterOf(open())}};
    const auto expectAll = [&](int value) {
        for (const auto& [name, raster] : all) {
            int shown = 0;
            const auto isRight = [&] {
                const OwnedPlane pixel(1, 1, PT_U8);
                pixelsOf(raster.get()).read({0, 0, 1, 1}, {&pixel.plane(), 1});
                shown = pixel.plane().as<uint8_t>().at(0, 0);
                return shown == value;
            };
            EXPECT_TRUE(comesTrue(isRight)) << name << ": " << shown << ", not " << value;
        }
    };
    expectAll(50);
    // The new file takes the place of the old one in a single step. The cells are 100 as before,
    // so 100 * 0.5 = 50 has to become 100 * 0.25 = 25, and a scale kept from the old file would
    // show as 50.
    std::filesystem::rename(packed("next.tif", 500000, 0.25), now);
    expectAll(25);
}

// The rows of a catalog are updated later than its files, and never for a reader without write access. The value stays the
// same here, 50, so whoever sees another one has mixed up two scales.
TEST_F(LivingHost, ReadsNewCellsByTheScaleOfAnOldRow) {
    // Number and scale are chosen so that their product stays 50: 100 * 0.5 before and 200 * 0.25
    // after. New cells with the old scale would give 100, old cells with the new scale 25.
    const auto packed = [&](const char* name, int number, double scale) {
        return image(name, 500000, number, {.descriptions = {{}, {.scale = scale}}});
    };
    const std::string now = packed("now.tif", 100, 0.5);
    const auto bands = create<IRasterFunctionArguments>(classes::BandExtractionFunctionArguments);
    const auto taken = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(bands->PutValue(Bstr("Raster"), Variant(now)));
    check(bands->PutValue(Bstr("Bands"), Variant(newLongArray(std::vector<int32_t>{0}))));
    check(taken->Init(create<IUnknown>(classes::BandExtractionFunction).get(), bands.get()));
    check(taken.query<IFunctionRasterFile>()->Save(Bstr(path("taken.qfr")), nullptr));
    // The order matters: the last catalog contains the first, which must exist by then. The names
    // also label failures, by the same index as the rasters.
    const std::pair<const char*, const char*> catalogs[] = {
        {"File.qmd", "now.tif"}, {"Function.qmd", "taken.qfr"}, {"Catalog.qmd", "File.qmd"}};
    for (const auto& [name, image] : catalogs) MosaicStore::create(path(name), utm33).add({path(image)});
    const auto rasters = [&] {
        std::vector<Ref<IRaster>> all;
        for (const auto& [name, image] : catalogs)
            check(openDataset(path(name)).query<IRasterDataset2>()->CreateFullRaster(all.emplace_back().out()));
        return all;
    };
    const auto expectSame = [&](const std::vector<Ref<IRaster>>& all) {
        for (size_t i = 0; i < all.size(); ++i) {
            // Cells and scale are taken from the same object. Calling pixelsOf again for the scale
            // could return a newer state than the one that the cell was read from.
            const SourceBands pixels = pixelsOf(all[i].get());
            const OwnedPlane pixel(1, 1, PT_F64);
            pixels.read({0, 0, 1, 1}, {&pixel.plane(), 1});
            EXPECT_EQ(pixel.plane().as<double>().at(0, 0) * descriptionsOf(*pixels.source).at(1).scale, 50)
                << catalogs[i].first;
        }
    };
    // These rasters are opened while the folder can be written to, those of the reader while it
    // can't. Both sets are kept across the change of the file.
    const std::vector<Ref<IRaster>> ofWriter = rasters();
    std::vector<Ref<IRaster>> ofReader;
    expectSame(ofWriter);
    {
        const Guest guest(path(""));
        expectSame(ofReader = rasters());
    }
    // Happens between two guests, since replacing a file needs write access to its folder.
    std::filesystem::rename(packed("next.tif", 200, 0.25), now);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    // The reader can't bring the rows up to date, so both the rasters it kept and new ones have to
    // combine an old row with the new file.
    for (int turn = 0; turn < 3; ++turn) {
        const Guest guest(path(""));
        expectSame(ofReader);
        expectSame(rasters());
    }
    // The writer's rows may be updated at some point during these turns. The value has to be 50
    // before, during and after that.
    for (int turn = 0; turn < 20; ++turn) {
        expectSame(ofWriter);
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
}

// A mosaic of images with different scales has real numbers, which needn't be rounded for an image without a scale.
TEST_F(LivingHost, KeepsFractionsOfAnImageThatGetsAScale) {
    const std::string plain = image("plain.tif", 500000, 101);
    MosaicStore::create(path("City.qmd"), utm33)
        .add({plain, image("scaled.tif", 500100, 100, {.descriptions = {{}, {.scale = 0.5}}})});
    // Replaced after the catalog was made, so the row still describes an image without a scale. As
    // a guest, the host can't correct the row. The true value is 101 * 0.01 = 1.01, and rounding
    // it like a whole number would give 1.
    std::filesystem::rename(image("next.tif", 500000, 101, {.descriptions = {{}, {.scale = 0.01}}}), plain);
    const Guest guest(path(""));
    Ref<IRaster> raster;
    check(open().query<IRasterDataset2>()->CreateFullRaster(raster.out()));
    const OwnedPlane pixel(1, 1, PT_F32);
    pixelsOf(raster.get()).read({0, 0, 1, 1}, {&pixel.plane(), 1});
    EXPECT_FLOAT_EQ(pixel.plane().as<float>().at(0, 0), 1.01F);
}

// The virtual rasters' own files stay as they are.
TEST_F(LivingHost, ShowsNewFilesBelowVirtualRasters) {
    const auto virtualRaster = [&](const char* name, const char* below) {
        // The stream is a temporary that is closed at the end of the statement, so the file is
        // complete before anything opens it.
        std::ofstream(path(name)) << "<VRTDataset rasterXSize=\"10\" rasterYSize=\"10\"><SRS>EPSG:32633</SRS>"
                                     "<GeoTransform>500000,10,0,5000000,0,-10</GeoTransform><VRTRasterBand "
                                     "dataType=\"Byte\" band=\"1\"><SimpleSource><SourceFilename relativeToVRT=\"1\">"
                                  << below << "</SourceFilename></SimpleSource></VRTRasterBand></VRTDataset>";
        return path(name);
    };
    const std::string file = image("a.tif", 500000, 7);
    virtualRaster("inner.vrt", "a.tif");
    virtualRaster("outer.vrt", "inner.vrt");
    std::filesystem::create_directory(path("latest"));  // GDAL looks for sources beside the file, not beside its link
    // The target of the link is relative to the folder of the link. The catalog thus reaches the
    // image through the link, the outer and the inner virtual raster.
    std::filesystem::create_symlink("../outer.vrt", path("latest/all.vrt"));
    MosaicStore::create(path("City.qmd"), utm33).add({path("latest/all.vrt")});
    const auto city = open();
    ASSERT_EQ(valueAt(city), 7);
    // Only the image at the end of this chain is replaced.
    std::filesystem::rename(image("b.tif", 500000, 9), file);
    EXPECT_TRUE(comesTrue([&] { return valueAt(city) == 9; })) << valueAt(city);
}

// Only what the inner mosaic shows counts. Its file also changes when its statistics are stored, for example.
TEST_F(LivingHost, ShowsAMosaicThatGrowsWithinAnother) {
    MosaicStore inner = MosaicStore::create(path("Inner.qmd"), utm33);
    inner.add({image("a.tif", 500000, 7)});
    MosaicStore::create(path("City.qmd"), utm33).add({path("Inner.qmd")});
    EXPECT_EQ(valueAt(open()), 7);
    // Taken after the first read. If opening the outer catalog rewrote it because the inner file
    // had changed in some way, this time would move.
    const auto time = std::filesystem::last_write_time(path("City.qmd"));
    inner.setStatistics("of all");
    // The change has to reach the file before the next open, or there would be nothing to be
    // misled by.
    inner.database().flush();
    EXPECT_EQ(valueAt(open()), 7);
    EXPECT_EQ(std::filesystem::last_write_time(path("City.qmd")), time);
    // Now the inner mosaic does show more. The new image begins at 500100, which is column 10, and
    // column 0 must keep its value.
    inner.add({image("b.tif", 500100, 9)});
    EXPECT_EQ(valueAt(open(), 10), 9);
    EXPECT_EQ(valueAt(open()), 7);
}

// The inner mosaic keeps its grid when an image fills a gap, or when one is gone.
TEST_F(LivingHost, ShowsWhatComesAndGoesWithinAnInnerMosaic) {
    MosaicStore inner = MosaicStore::create(path("Inner.qmd"), utm33);
    // The images cover columns 0 to 9 and 20 to 29. The gap between them is where an image comes
    // and goes, without moving the outer edges.
    inner.add({image("a.tif", 500000, 7), image("c.tif", 500200, 5)});
    MosaicStore::create(path("City.qmd"), utm33).add({path("Inner.qmd")});
    const auto terms = create<IRasterFunctionArguments>(classes::ArithmeticFunctionArguments);
    const auto sum = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(terms->PutValue(Bstr("Raster"), Variant(path("Inner.qmd"))));
    check(terms->PutValue(Bstr("Raster2"), Variant(0)));
    check(sum->Init(create<IUnknown>(classes::ArithmeticFunction).get(), terms.get()));
    const std::pair<const char*, Ref<IUnknown>> all[] = {{"catalog", open()}, {"sum", sum}};
    // Looks at column 10, in the gap. A failed read gives -2, because -1 already means that there
    // is no value, and the last check must not take a failure for an empty place.
    const auto shownIn = [](const Ref<IUnknown>& dataset) {
        try {
            return valueAt(dataset, 10);
        } catch (const Failure&) {
            return -2;  // until the file that is gone is known to be pruned
        }
    };
    const auto expectAll = [&](int value) {
        for (const auto& one : all)
            EXPECT_TRUE(comesTrue([&] { return shownIn(one.second) == value; }))
                << one.first << ": " << shownIn(one.second) << ", not " << value;
    };
    expectAll(-1);
    const std::string file = image("b.tif", 500100, 9);
    inner.add({file});
    expectAll(9);
    // The file goes first, and its row is removed afterwards. In between, a host may try to read
    // an image that no longer exists.
    std::filesystem::remove(file);
    inner.removeMissing();
    expectAll(-1);
}

// The file of a function raster stays as it is when the raster below it moves.
TEST_F(LivingHost, ShowsFunctionRastersWhereTheyLieNow) {
    const std::string file = image("a.tif", 500000, 7);
    saveNext(file, path("a.qfr"));
    MosaicStore::create(path("City.qmd"), utm33).add({path("a.qfr")});
    // Replaced before the catalog is opened, so the first read already has to find the new place
    // and value, 9 + 1 = 10, although the catalog was made with the image at 500000.
    std::filesystem::rename(image("b.tif", 500100, 9), file);
    const auto city = open();
    EXPECT_EQ(valueAt(city), 10);
    EXPECT_EQ(extentOfDataset(city).xMin, 500100);
    std::filesystem::rename(image("c.tif", 500200, 11), file);
    EXPECT_TRUE(comesTrue([&] { return valueAt(city) == 12; })) << valueAt(city);
    // Once the new value is shown, the extent has to fit it without further waiting.
    EXPECT_EQ(extentOfDataset(city).xMin, 500200);
}

// Hundreds of functions may each have a mosaic below them, and any thread may look at it.
TEST_F(LivingHost, ClosesDatabasesBelowFunctionsAfterEachLook) {
    const std::string inner = path("Inner.qmd");
    MosaicStore::create(inner, utm33).add({image("a.tif", 500000, 7)});
    saveNext(inner, path("a.qfr"));
    MosaicStore::create(path("City.qmd"), utm33).add({path("a.qfr")});
    const auto city = open();
    std::vector<std::jthread> readers;
    // Eight threads share one dataset. The pauses spread their reads, so that looks at the inner
    // mosaic come from different threads and at different times.
    for (int i = 0; i < 8; ++i)
        readers.emplace_back([&] {
            for (int turn = 0; turn < 20; ++turn) {
                EXPECT_EQ(valueAt(city), 8);
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
            }
        });
    // Destroying the threads joins them, so nothing is reading while the open files are counted.
    readers.clear();
    std::error_code none;
    // Each entry in this folder is a link to a file that the process has open. The dataset is
    // still alive here, yet the inner catalog must not be among them. An entry that can't be read
    // as a link gives an empty path and doesn't count.
    EXPECT_EQ(std::ranges::count_if(std::filesystem::directory_iterator("/proc/self/fd"),
                                    [&](const auto& file) { return read_symlink(file.path(), none) == inner; }),
              0);
}

// A change far below is seen at the first read, though only the innermost catalog was written.
TEST_F(LivingHost, ShowsAMosaicThatGrowsFarBelow) {
    MosaicStore inner = MosaicStore::create(path("Inner.qmd"), utm33);
    inner.add({image("a.tif", 500000, 7)});
    MosaicStore::create(path("Middle.qmd"), utm33).add({path("Inner.qmd")});
    MosaicStore::create(path("Upper.qmd"), utm33).add({path("Middle.qmd")});
    // Four catalogs lie above each other, and the image is added to the lowest. The last read
    // opens the top one and gets no time to catch up.
    MosaicStore::create(path("City.qmd"), utm33).add({path("Upper.qmd")});
    EXPECT_EQ(valueAt(open()), 7);
    inner.add({image("b.tif", 500100, 9)});
    EXPECT_EQ(valueAt(open(), 10), 9);
}

// A new row reaches SQLite's log before others can read it. A host that looks just then has to look again.
TEST_F(LivingHost, ShowsImagesThatComeWhileItLooks) {
    MosaicStore::create(path("City.qmd"), utm33).add({image("a.tif", 500000, 7)});
    const auto city = open();
    const auto shows = [&](double right) { return extentOfDataset(city).xMax == right; };
    for (int i = 1; i <= 5; ++i) {
        // The first image ends at 500100, and each new one continues on the right: the first turn
        // expects 500200, the last 500600.
        const double right = 500100 + 100 * i;
        const std::string file = image(std::to_string(i) + ".tif", right - 100, 7);
        {
            // Asks without a pause, so that some look is likely to fall into the moment of the
            // write. At the end of the block the thread is told to stop and is joined, so it can't
            // spin forever if the image isn't noticed.
            const std::jthread looks([&](const std::stop_token& end) {
                while (!end.stop_requested() && !shows(right)) {}
            });
            MosaicStore::open(path("City.qmd")).add({file});
        }
        ASSERT_TRUE(comesTrue([&] { return shows(right); })) << i;
    }
}

// An image was moved while another program writes to the catalog, or while the catalog is read-only. It is shown as
// before.
TEST_F(LivingHost, NeitherWaitsForAMovedImageNorLosesIt) {
    const std::string file = image("a.tif", 500000, 7);
    MosaicStore::create(path("City.qmd"), utm33).add({file});
    const auto city = open();
    ASSERT_EQ(valueAt(city), 7);
    const auto start = std::chrono::steady_clock::now();
    {
        const Database other = Database::open(path("City.qmd"));
        // Keeps the catalog locked for other writers until the end of this block, so the host
        // can't update the row of the moved image in the meantime.
        const Transaction writing(other);
        double place[] = {500100, 10, 0, 5000000, 0, -10};
        // The dataset is closed at the end of the statement, so the image has really moved before
        // the first turn.
        ASSERT_EQ(GDALDatasetUniquePtr(GDALDataset::Open(file.c_str(), GDAL_OF_UPDATE))->SetGeoTransform(place),
                  CE_None);
        for (int turn = 0; turn < 3; ++turn) {
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            // While the row can't be updated, the host keeps the old place along with the value.
            // Reading the new place by the old row would find nothing in the first cell.
            EXPECT_EQ(valueAt(city), 7) << turn;
            EXPECT_EQ(extentOfDataset(city).xMin, 500000) << turn;
        }
    }
    // Waiting for the other writer would take 30 seconds.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
    // With the lock gone, the host can update the row, and the image appears at its new place with
    // the same value.
    EXPECT_TRUE(comesTrue([&] { return extentOfDataset(city).xMin == 500100; })) << extentOfDataset(city).xMin;
    EXPECT_EQ(valueAt(city), 7);
}

// One thread reads a raster, another a mosaic with it, while the catalog grows.
TEST_F(LivingHost, ReadsARasterAndItsMosaicAtOnce) {
    MosaicStore::create(path("City.qmd"), utm33).add({image("a.tif", 500000, 11)});
    Ref<IRaster> layer;
    check(open().query<IRasterDataset2>()->CreateFullRaster(layer.out()));
    const auto joined = create<IRaster>(classes::MosaicRaster);
    const auto members = joined.query<IRasterCollection>();
    // The member as the mosaic returns it. One thread reads it directly while another reads it
    // through the mosaic, so both work on the same raster at once.
    Ref<IRaster> held;
    check(members->Append(layer.get()));
    check(members->get_Raster(0, held.out()));
    // The mosaic gets its grid when it is first asked for anything.
    int32_t columns = 0;
    check(joined.query<IRasterProps>()->get_Width(&columns));
    std::atomic<bool> stop = false;
    // The thread keeps a reference of its own to the raster, but shares the flag, which therefore
    // has to outlive it. Neither thread asks for the grid again, so column 5 has to stay in the
    // first image.
    const auto keepReading = [&](const Ref<IRaster>& raster) {
        return std::jthread([&stop, raster] {
            while (!stop) {
                Ref<IPixelBlock> block;
                Variant value;
                check(raster->CreatePixelBlock(newPnt(1, 1).get(), block.out()));
                check(raster->Read(newPnt(5, 5).get(), block.get()));
                check(block->GetVal(0, 0, 0, value.out()));
                EXPECT_EQ(value.as<int>(), 11);
            }
        });
    };
    const std::jthread readers[] = {keepReading(held), keepReading(joined)};
    for (int i = 1; i <= 8; ++i) {
        // Each image lies 100 further left and has a value from 51 to 58. If the grid moved under
        // a reader, column 5 would lie in one of these and not show 11.
        MosaicStore::open(path("City.qmd")).add({image("w" + std::to_string(i) + ".tif", 500000 - 100 * i, 50 + i)});
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    // Must come before the threads are destroyed: their destructors wait for them, and the loops
    // end by this flag alone.
    stop = true;
}

TEST_F(LivingHost, OpensMosaicsEachTimeTheLibraryIsBack) {
    MosaicStore::create(path("City.qmd"), utm33).add({image("a.tif", 500000, 7)});
    MosaicStore::create(path("Land.qmd"), utm33).add({path("City.qmd")});
    for (int round = 0; round < 20; ++round) {
        ASSERT_EQ(LoadServer(RASTER_LIBRARY), S_OK);
        for (const char* name : {"City.qmd", "Land.qmd"}) {
            // The mosaic is released at the end of each turn, before the library is asked to
            // unload, since an object still in use would need the library's code.
            const auto mosaic = create<IMosaicDataset>(classes::MosaicDataset);
            ASSERT_EQ(mosaic->Open(Bstr(path(name))), S_OK);
            ASSERT_EQ(valueAt(mosaic), 7) << name << " in round " << round;
        }
        ASSERT_EQ(FreeUnusedServers(), S_OK);
        // With RTLD_NOLOAD, dlopen loads nothing and returns a handle only if the library is still
        // in memory. Without this check, the next round might reuse the old library and prove
        // nothing about loading it again.
        ASSERT_FALSE(dlopen(RASTER_LIBRARY, RTLD_NOW | RTLD_NOLOAD)) << "it is still there";
    }
}

}  // namespace vexa
