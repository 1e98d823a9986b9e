// A fixture with a mosaic, and images of a single value to put into it.
#pragma once

#include <vexa/mosaic_raster.h>

#include "dataset/test_ramps.h"
#include "platform/com/variant.h"
#include "platform/core/json.h"
#include "platform/core/pack.h"
#include "platform/core/xml.h"
#include "platform/raster_store/gdal.h"

namespace vexa {

// Builds an empty mosaic before each test and writes small GeoTIFF files with known values for it.
// Its four references are views of one object, so renew() replaces them together and a test can
// start over halfway. The readers size(), type() and at() ask the mosaic itself, while stored()
// gives copies to compare with it.
class MosaicRaster : public RampFolder {
protected:
    void SetUp() override {
        RampFolder::SetUp();
        renew();
    }
    void TearDown() override {
        // References go before the folder is torn down, so that the mosaic no longer holds files
        // in it.
        mosaic = nullptr;
        members = nullptr;
        rules = nullptr;
        properties = nullptr;
        RampFolder::TearDown();
    }
    void renew() {
        mosaic = create<IRaster>(classes::MosaicRaster);
        members = mosaic.query<IRasterCollection>();
        rules = mosaic.query<IMosaicRaster>();
        properties = mosaic.query<IRasterProps>();
    }
    // A file with a single value, this many columns and rows from the common corner.
    Ref<IRaster> image(const std::string& name, int column, int row, int width, int height, double value,
                       GDALDataType type = GDT_Byte, const char* reference = "EPSG:32633") {
        setUpGdal();
        OGRSpatialReference system;
        system.SetFromUserInput(reference);
        // Keeps x before y, whatever axis order the reference defines.
        system.SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
        DatasetHandle file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path(name).c_str(), width, height,
                                                                                    1, type, nullptr));
        // Rows count downwards: column 2 and row 1 put the upper left corner at left + 2 * cell
        // and top - cell.
        double transform[] = {left + column * cell, cell, 0, top - row * cell, 0, -cell};
        file->SetGeoTransform(transform);
        file->SetSpatialRef(&system);
        file->GetRasterBand(1)->Fill(value);
        // Closing the file writes its cells to disk, which has to happen before it is opened
        // again.
        file.reset();
        return full(open(name.c_str()));
    }
    // The mosaic as it comes back from each of its stored forms.
    std::vector<Ref<IRaster>> stored() {
        return {fromJson(toJson(mosaic.get())).query<IRaster>(), fromXml(toXml(mosaic.get())).query<IRaster>(),
                UnpackObject(PackObject(mosaic.get())).query<IRaster>()};
    }
    std::pair<int32_t, int32_t> size() {
        int32_t width = 0, height = 0;
        check(properties->get_Width(&width));
        check(properties->get_Height(&height));
        return {width, height};
    }
    rstPixelType type() {
        rstPixelType type = PT_U8;
        check(properties->get_PixelType(&type));
        return type;
    }
    double at(int32_t x, int32_t y) {
        Variant value;
        check(mosaic.query<IRaster2>()->GetPixelValue(0, x, y, value.out()));
        // A cell without data gives -1, so tests can't tell it from a stored -1.
        return value.empty() ? -1 : value.as<double>();
    }

    Ref<IRaster> mosaic;
    Ref<IRasterCollection> members;
    Ref<IMosaicRaster> rules;
    Ref<IRasterProps> properties;
};

}  // namespace vexa
