// A folder for a test, with small images of a single value.
#pragma once

#include <vexa/mosaic.h>

#include "platform/com/activation.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"

namespace vexa {

class MosaicFolder : public TestFolder {
protected:
    const SpatialReference utm33 = SpatialReference::fromCode(32633);

    void SetUp() override {
        TestFolder::SetUp();
        // A failed assertion in SetUp is fatal to the test, so its body doesn't run without the
        // library.
        ASSERT_EQ(LoadServer(RASTER_LIBRARY), S_OK);
    }
    // An image of 10 x 10 cells. They are 10 m wide unless the shape has another transform.
    std::string image(const std::string& name, double left, int value, NewRaster shape = {}) {
        // Size and reference are overwritten whatever the caller passes; other fields, such as the
        // number of bands, are kept.
        shape.columns = shape.rows = 10;
        shape.reference = utm33;
        // Ten cells of 10 m make 100 m, so images whose `left` differs by 100 touch, and by 50
        // overlap by half.
        if (!shape.transform) shape.transform = transformOf({left, 5000000, 10, 10, 10, 10});
        RasterWriter writer(path(name), formatNamed("TIFF"), shape);
        const OwnedPlane pixels(10, 10, PT_U8);
        const Plane plane = pixels.plane();
        // The value has to fit into a byte: 256 would be stored as 0.
        std::fill_n(static_cast<uint8_t*>(plane.pixels), 100, static_cast<uint8_t>(value));
        plane.mask.fill(0, 100, true);
        // Each band gets the same view, so all bands hold the same value. `pixels` owns the memory
        // and must live until the writing is done.
        writer.write(0, 0, std::vector<Plane>(static_cast<size_t>(shape.bands), plane));
        writer.finish();
        return path(name);
    }
    // The test must have created City.qmd in its folder before. Each call makes a new dataset
    // object.
    Ref<IMosaicDataset> open() {
        const auto city = create<IMosaicDataset>(classes::MosaicDataset);
        check(city->Open(Bstr(path("City.qmd"))));
        return city;
    }
    static Ref<IRow> rowOf(const Ref<IMosaicDataset>& city, int64_t id) {
        Ref<IFeatureClass> catalog;
        Ref<IRow> row;
        check(city->get_Catalog(catalog.out()));
        check(catalog->GetRow(id, row.out()));
        return row;
    }
    static Box2 extentOfDataset(const Ref<IUnknown>& dataset) {
        Ref<IEnvelope> extent;
        check(dataset.query<IGeoDataset>()->get_Extent(extent.out()));
        return boxOf(extent.get());
    }
    // The value in the dataset's raster, counted from its upper left corner; -1 if the pixel is invalid.
    static int valueAt(const Ref<IUnknown>& dataset, double column = 0, double row = 0) {
        Ref<IRaster> raster;
        check(dataset.query<IRasterDataset2>()->CreateFullRaster(raster.out()));
        const OwnedPlane read(1, 1, PT_U8);
        const Plane plane = read.plane();
        // Reads an area of one cell into one plane. The position is a double, so it may also lie
        // between cells.
        pixelsOf(raster.get()).read({column, row, 1, 1}, {&plane, 1});
        // No byte is negative, so -1 can't be mistaken for a value.
        return plane.mask.isValid(0) ? *static_cast<const uint8_t*>(plane.pixels) : -1;
    }
};

}  // namespace vexa
