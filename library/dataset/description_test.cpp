/*
 * Checks the descriptions that datasets, bands and computed rasters carry as property sets, whose
 * keys are paths separated by slashes. The tests make their files in a RampFolder, let Synchronize
 * derive the elements from the raster, and read them back as text through elementOf. Synchronize
 * has to come before the comparisons, since a band that was not synchronized yet answers "none".
 * The later tests follow where a description is kept: in an .xml file beside a computed raster,
 * and with its raster when that is renamed or deleted.
 */
#include <vexa/function_raster.h>
#include <vexa/metadata.h>
#include <vexa/mosaic.h>

#include "dataset/test_ramps.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"

#include <filesystem>

namespace vexa {
namespace {

using Description = RampFolder;

// Gives "none" for an element that GetProperty doesn't find, so that a missing element can be
// compared like any other text. The raster must have a property set to hand out.
std::string elementOf(const Ref<IUnknown>& raster, const char* path) {
    Ref<IPropertySet> description;
    check(raster.query<IMetadata>()->get_Metadata(description.out()));
    Variant text;
    return description->GetProperty(Bstr(path), text.out()) == S_OK ? text.text() : "none";
}

TEST_F(Description, SaysWhatTheRasterIs) {
    const Ref<IRasterDataset> dataset = make("a.tif", 2, PT_U16);
    const auto metadata = dataset.query<IMetadata>();
    Ref<IRasterBand> second;
    check(dataset.query<IRasterBandCollection>()->Item(1, second.out()));
    // These elements are the same for the dataset and for its second band, so one table serves
    // both. Elements that differ between them, such as rastband, are compared after the loop.
    // Numbers are stored as text, with six decimals for lengths and angles.
    const std::pair<const char*, const char*> both[] = {
        {"idinfo/citation/citeinfo/geoform", "remote-sensing image"},
        {"spdoinfo/direct", "Raster"},
        {"spdoinfo/rastinfo/rasttype", "Pixel"},
        {"spdoinfo/rastinfo/rowcount", "40"},
        {"spdoinfo/rastinfo/colcount", "60"},
        {"spdoinfo/rastinfo/rastxsz", "10.000000"},
        {"spdoinfo/rastinfo/rastbpp", "16"},
        {"spdoinfo/rastinfo/rastcmap", "FALSE"},
        {"spdoinfo/rastinfo/rastcomp", "None"},
        {"spdoinfo/rastinfo/rastdtyp", "pixel codes"},
        {"spref/horizsys/planar/planci/coordrep/ordres", "10.000000"},
        {"idinfo/spdom/bounding/westbc", "15.000000"},  // the central meridian of its zone
    };
    // For an action that it doesn't carry out, Synchronize returns S_FALSE, which isn't a failure
    // code, and leaves no .xml file behind.
    EXPECT_EQ(metadata->Synchronize(7, 0), S_FALSE);
    EXPECT_FALSE(std::filesystem::exists(path("a.tif.xml")));
    for (const Ref<IUnknown>& raster : {Ref<IUnknown>(dataset), Ref<IUnknown>(second)}) {
        ASSERT_EQ(raster.query<IMetadata>()->Synchronize(SyncAll, 0), S_OK);
        for (const auto& [path, text] : both) EXPECT_EQ(elementOf(raster, path), text) << path;
    }
    EXPECT_EQ(elementOf(dataset, "spdoinfo/rastinfo/rastband"), "2");
    EXPECT_EQ(elementOf(second, "spdoinfo/rastinfo/rastband"), "1");
    EXPECT_EQ(elementOf(dataset, "idinfo/citation/citeinfo/title"), "a.tif");
    EXPECT_EQ(elementOf(dataset, "idinfo/citation/citeinfo/onlink"), path("a.tif"));

    // Texts that people wrote are kept if the caller asks for it.
    Ref<IPropertySet> description;
    check(metadata->get_Metadata(description.out()));
    // The title is "a.tif" from the first synchronization. The changed set has to be handed back
    // with put_Metadata before SyncMissing runs, which then finds a title in place and leaves it
    // alone.
    setProperty(description.get(), "idinfo/citation/citeinfo/title", "Ramps");
    check(metadata->put_Metadata(description.get()));
    ASSERT_EQ(metadata->Synchronize(SyncMissing, 0), S_OK);
    EXPECT_EQ(elementOf(dataset, "idinfo/citation/citeinfo/title"), "Ramps");
}

// The raster inside of a mosaic or a function is computed, and has no file of its own.
TEST_F(Description, OfAComputedRasterLiesBesideItsFile) {
    // The mosaic and the function both rest on this one raster of 60 columns, so both descriptions
    // must show 60 although neither file holds pixels.
    const Ref<IRasterDataset> dataset = make("a.tif", 2);
    const auto mosaic = create<IMosaicDatasetEdit>(classes::MosaicDataset);
    check(mosaic->CreateOf(Bstr(path("all.qmd")), nullptr, newStringArray(std::vector{path("a.tif")}).get(), nullptr,
                           nullptr, nullptr));
    const auto function = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    const auto bands = create<IBandExtractionFunctionArguments>(classes::BandExtractionFunctionArguments);
    check(bands->putref_Raster(dataset.query<IUnknown>().get()));
    check(bands->putref_Bands(newLongArray(std::vector<int32_t>{1}).get()));
    check(function->Init(create<IUnknown>(classes::BandExtractionFunction).get(), bands.get()));
    check(function.query<IFunctionRasterFile>()->Save(Bstr(path("same.qfr")), nullptr));
    for (const char* name : {"all.qmd", "same.qfr"}) {
        Ref<IPropertySet> description;
        const Ref<IRasterDataset> raster = open(name);
        ASSERT_EQ(raster.query<IMetadata>()->Synchronize(SyncAll, 0), S_OK) << name;
        EXPECT_EQ(elementOf(raster, "spdoinfo/rastinfo/colcount"), "60");
        // The link must name the file that was opened, not the a.tif below it, and the description
        // of all.qmd lies in all.qmd.xml.
        EXPECT_EQ(elementOf(raster, "idinfo/citation/citeinfo/onlink"), path(name));
        EXPECT_TRUE(std::filesystem::exists(path(name) + ".xml"));
        Ref<IName> full;
        check(raster.query<IDataset>()->get_FullName(full.out()));
        // A name object need not offer IMetadata. Where it does, it must give the same description
        // as the raster that it names.
        if (full.query<IMetadata>()) {
            EXPECT_EQ(elementOf(full, "spdoinfo/rastinfo/colcount"), "60");
        }
    }
}

// Each band has a description of its own, which is copied and moved with its raster.
TEST_F(Description, OfABandBelongsToItsRaster) {
    const Ref<IRasterDataset> one = make("a.tif", 2), other = make("b.tif", 2);
    // Asks the dataset for its second band anew on each call, so the checks below depend on what
    // the dataset gives out later and not on one band object being kept.
    const auto bandOf = [](const Ref<IRasterDataset>& dataset) {
        Ref<IRasterBand> band;
        check(dataset.query<IRasterBandCollection>()->Item(1, band.out()));
        return band;
    };
    ASSERT_EQ(bandOf(one).query<IMetadata>()->Synchronize(SyncAll, 0), S_OK);
    EXPECT_EQ(elementOf(bandOf(other), "spdoinfo/rastinfo/rowcount"), "none");
    check(one.query<IDataset>()->Rename(Bstr("c.tif")));
    // The band was described while the file was still a.tif, so 40 rows can be found here only if
    // the description came along to c.tif.
    EXPECT_EQ(elementOf(bandOf(one), "spdoinfo/rastinfo/rowcount"), "40");
    check(one.query<IDataset>()->Delete());
    // Whatever is left must begin with "b.tif". A file beside the raster that was left under a.tif
    // or c.tif fails here.
    for (const auto& entry : std::filesystem::directory_iterator(path("")))
        EXPECT_EQ(entry.path().filename().string().substr(0, 5), "b.tif");

    VARIANT_BOOL can = VARIANT_FALSE;
    Ref<IPropertySet> nothing;
    // The workspace is taken away after the file is opened, and the band is fetched last. Reading
    // the description then succeeds with nothing, while writing one by Synchronize fails.
    const auto alone = create<IRasterDataset>(classes::RasterDataset);  // in no workspace
    check(alone->OpenFromFile(Bstr(path("b.tif"))));
    check(alone.query<IRasterDatasetPrivate>()->putref_Workspace(nullptr));
    const auto band = bandOf(alone);
    // The flag is set to true even though the call returns E_NOINTERFACE, so callers can't take an
    // error to mean that it was left alone.
    EXPECT_EQ(band.query<IMetadataEdit>()->get_CanEditMetadata(&can), E_NOINTERFACE);
    EXPECT_TRUE(can);
    EXPECT_EQ(band.query<IMetadata>()->get_Metadata(nothing.out()), S_OK);
    EXPECT_FALSE(nothing);
    EXPECT_EQ(band.query<IMetadata>()->Synchronize(SyncAll, 0), E_NOINTERFACE);
}

}  // namespace
}  // namespace vexa
