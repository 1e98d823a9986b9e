/*
 * Adds images to catalogs in a test folder and checks which ones are refused, and whether the
 * catalog can be opened afterwards. The second test brings about a catalog that can't be opened,
 * by removing its first image, and expects the error to name the distant file.
 */
#include "platform/mosaic/far_images.h"

#include "platform/com/error.h"
#include "platform/mosaic/catalog_raster.h"
#include "platform/mosaic/test_folder.h"

namespace vexa {

class FarImagesTest : public MosaicFolder {
protected:
    std::string fine(const std::string& name, double left) {
        return image(name, left, 3, {.transform = transformOf({left, 5000000, 0.01, 0.01, 10, 10})});
    }
};

// The mosaic has the cells of its finest image, or those of the first if the finest would be too many.
TEST_F(FarImagesTest, AreRefusedIfTheMosaicCouldNotBeOpened) {
    const std::string a = image("a.tif", 500000, 7), b = image("b.tif", 500100, 7);
    // The two lie about 30,000,000 apart, which is 3,000,000,000 cells of 0.01 and more than
    // INT32_MAX.
    const std::string tiny = fine("tiny.tif", 30500000), near = fine("near.tif", 500010);
    const std::string world = image("world.tif", 0, 7, {.transform = transformOf({-4e7, 4e7, 8e6, 8e6, 10, 10})});
    // The order decides: tiny.tif is refused if it comes before a.tif and b.tif, but not after
    // a.tif, because the mosaic can then take the coarser cells of a.tif. If tiny.tif is already
    // in the catalog, it stays and the others are refused.
    const struct {
        std::vector<std::string> former, added, refused;
    } cases[] = {{{}, {tiny, a, b}, {tiny}}, {{}, {near, tiny, a}, {tiny}}, {{near}, {a, tiny, b}, {tiny}},
                 {{tiny}, {a, b}, {a, b}},   {{a}, {tiny, near}, {}},       {{}, {a, tiny, b}, {}},
                 {{world}, {near, tiny}, {}}};
    for (const auto& [former, added, refused] : cases) {
        SCOPED_TRACE(std::to_string(former.size()) + " images, then " + added.front());
        std::filesystem::remove(path("City.qmd"));
        MosaicStore city = MosaicStore::create(path("City.qmd"), utm33);
        city.add(former);
        const MosaicStore::Added result = city.add(added);
        std::vector<std::string> refusedNames;
        for (const MosaicStore::Refused& one : result.refusedImages) refusedNames.push_back(one.image);
        EXPECT_EQ(refusedNames, refused);
        EXPECT_EQ(result.ids.size(), added.size() - refused.size());
        EXPECT_EQ(city.images().size(), former.size() + result.ids.size());
        EXPECT_NO_THROW(extentOfDataset(open()));
    }
}

// Another image may come first later, and older catalogs have such images.
TEST_F(FarImagesTest, AreNamedToWhoCantOpenTheCatalog) {
    MosaicStore city = MosaicStore::create(path("City.qmd"), utm33);
    city.add(
        {image("a.tif", 500000, 7), fine("tiny.tif", 30500000), image("b.tif", 500100, 7), image("c.tif", 500200, 7)});
    // Now tiny.tif comes first, so there are no coarser cells to fall back on.
    city.remove({1});
    try {
        newCatalogSource(city);
        FAIL();
    } catch (const Failure& failure) {
        EXPECT_NE(failure.text().find(path("tiny.tif")), std::string::npos) << failure.text();
    }
    // The file has to be gone before removeMissing, which then drops its row.
    std::filesystem::remove(path("tiny.tif"));
    city.removeMissing();
    EXPECT_EQ(valueAt(open()), 7);
}

}  // namespace vexa
