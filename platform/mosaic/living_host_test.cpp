// Hosts that live on while catalogs change under them, and the library comes and goes.
#include "platform/mosaic/test_folder.h"

#include <dlfcn.h>

#include <thread>

namespace vexa {
namespace {

class LivingHost : public MosaicFolder {};

void put(const Ref<IRow>& row, const char* field, int32_t value) {
    Ref<IFields> fields;
    int32_t place = -1;
    check(row->get_Fields(fields.out()));
    check(fields->FindField(Bstr(field), &place));
    check(row->put_Value(place, Variant(value)));
    check(row->Store());
}

}  // namespace

TEST_F(LivingHost, ShowsTheImagesThatTheCatalogHasNow) {
    const auto at = [&](const char* name, int value) { return image(name, 500000, value); };
    MosaicStore::create(path("City.qmd"), utm33).add({at("a.tif", 7), at("b.tif", 9), at("c.tif", 5)});
    const auto city = open();
    Ref<IRaster> layer;
    check(city.query<IRasterDataset2>()->CreateFullRaster(layer.out()));
    const auto shown = [&] {
        const OwnedPlane pixel(1, 1, PT_U8);
        pixelsOf(layer.get()).read({0, 0, 1, 1}, {&pixel.plane(), 1});
        return int{pixel.plane().as<uint8_t>().at(0, 0)};
    };
    EXPECT_EQ(valueAt(city), 7);
    put(rowOf(city, 1), "Category", 5);
    EXPECT_EQ(shown(), 9) << "a map holds its layers";
    EXPECT_EQ(valueAt(city), 9);
    check(rowOf(city, 2)->Delete());
    EXPECT_EQ(shown(), 5);
    EXPECT_EQ(valueAt(city), 5);
    std::jthread([&] { put(rowOf(open(), 1), "Category", 1); }).join();  // by a connection of its own, as others do
    EXPECT_EQ(valueAt(city), 7);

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

TEST_F(LivingHost, OpensMosaicsEachTimeTheLibraryIsBack) {
    MosaicStore::create(path("City.qmd"), utm33).add({image("a.tif", 500000, 7)});
    MosaicStore::create(path("Land.qmd"), utm33).add({path("City.qmd")});
    for (int round = 0; round < 20; ++round) {
        ASSERT_EQ(LoadServer(RASTER_LIBRARY), S_OK);
        for (const char* name : {"City.qmd", "Land.qmd"}) {
            const auto mosaic = create<IMosaicDataset>(classes::MosaicDataset);
            ASSERT_EQ(mosaic->Open(Bstr(path(name))), S_OK);
            ASSERT_EQ(valueAt(mosaic), 7) << name << " in round " << round;
        }
        ASSERT_EQ(FreeUnusedServers(), S_OK);
        ASSERT_FALSE(dlopen(RASTER_LIBRARY, RTLD_NOW | RTLD_NOLOAD)) << "it is still there";
    }
}

}  // namespace vexa
