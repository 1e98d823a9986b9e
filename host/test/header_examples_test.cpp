// Compiles the examples in the headers, with the variables that they use.
#include <vexa/color_correction.h>
#include <vexa/command_generators.h>
#include <vexa/data_elements.h>
#include <vexa/distant_workers.h>
#include <vexa/double_rect.h>
#include <vexa/function_raster.h>
#include <vexa/generation.h>
#include <vexa/host.h>
#include <vexa/image_registration.h>
#include <vexa/job_listeners.h>
#include <vexa/json_stream.h>
#include <vexa/mosaic.h>
#include <vexa/operation.h>
#include <vexa/pixel.h>
#include <vexa/pixel_filter.h>
#include <vexa/raster_edit.h>
#include <vexa/raster_loader.h>
#include <vexa/spatial_reference.h>
#include <vexa/table_function.h>
#include <vexa/training_data.h>
#include <vexa/transfer.h>

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

namespace {

using namespace vexa;

// The examples are compiled against these variables, so names and types have to match those in the
// headers. main sets them step by step, and several get a new value between two examples, so the
// order of the calls there matters.
Ref<ITrackCancel> cancel;
Ref<IWorkspace> folder;
Ref<IRasterDataset> dataset, ocean;
Ref<IRaster> raster;
Ref<IRasterBand> band;
Ref<IPnt> topLeft;
Ref<IPixelBlock> block;
std::vector<Ref<IRaster>> rasters;
Ref<IMosaicDataset> city;
Ref<ISpatialReference> reference;
Ref<IStringArray> paths;
Ref<IGeometry> field;
Ref<IFeatureClass> features;
Ref<IFields> fields;
Ref<ITable> table;
Ref<IRasterCommands> commands;
Ref<IDoubleArray> from, to;
Ref<IStream> text;
std::vector<Ref<IJSONObject>> images;

#include "header_examples.inc"

// Reads a block of one pixel at half the width and height, rounded down: an image of 5 by 4 pixels
// is read at column 2, row 2. The band counts from 0.
double valueInMiddle(const Ref<IRaster>& image, int32_t band) {
    int32_t width = 0, height = 0;
    check(image.query<IRasterProps>()->get_Width(&width));
    check(image.query<IRasterProps>()->get_Height(&height));
    const auto corner = create<IPnt>(classes::Pnt), size = create<IPnt>(classes::Pnt);
    Ref<IPixelBlock> pixel;
    VARIANT value;
    check(corner->SetCoords(width / 2, height / 2));
    check(size->SetCoords(1, 1));
    check(image->CreatePixelBlock(size.get(), pixel.out()));
    check(image->Read(corner.get(), pixel.get()));
    check(pixel->GetVal(band, 0, 0, &value));
    // The variant comes in the type of the pixels. It is converted in place, because r8 may be
    // read only when the variant holds a double.
    check(VariantChangeType(&value, &value, VT_R8));
    return value.r8;
}

}  // namespace

// Runs the examples that need only a folder with the rasters a.tif and b.tif and the mosaic dataset Photos.qmd.
int main(int, char** words) try {
    check(LoadServer(words[1]));
    {
        const auto open = [](const char* name) {
            Ref<IRasterDataset> opened;
            // The name goes to check as well, so that a failure tells which file couldn't be
            // opened.
            check(folder.query<IRasterWorkspace>()->OpenRasterDataset(Bstr(name), opened.out()), name);
            return opened;
        };
        // The folder is the current directory, so the program has to be started where the rasters
        // are.
        check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)->OpenFromFile(Bstr("."), 0, folder.out()));
        cancel = create<ITrackCancel>(classes::TrackCancel);
        paths = create<IStringArray>(classes::StringArray);
        // After the loop, dataset and raster belong to b.tif, while rasters and paths hold both
        // files in this order.
        for (const char* name : {"a.tif", "b.tif"}) {
            dataset = open(name);
            check(dataset->CreateDefaultRaster(raster.out()));
            rasters.push_back(raster);
            check(paths->Add(Bstr(name)));
        }
        check(dataset.query<IGeoDataset>()->get_SpatialReference(reference.out()));
        // The images have no infrared, for which their green stands here.
        check(dataset.query<IRasterBandCollection>()->Item(1, band.out()));
        check(dataset->CreateDefaultRaster(raster.out()));
        check(raster.query<IRasterBandCollection>()->AppendBand(band.get()));
        // Both values are read before the example runs, because raster is then replaced by the
        // example's result, ndvi.tif. For red 50 and green 150, the expected index is 100 / 200 =
        // 0.5.
        const double red = valueInMiddle(raster, 0), green = valueInMiddle(raster, 1);
        pixel_filter_h();
        check(open("ndvi.tif")->CreateDefaultRaster(raster.out()));
        // The negated comparison also throws when the difference is NaN, as it is when red and
        // green are both 0.
        if (!(std::abs(valueInMiddle(raster, 0) - (green - red) / (green + red)) < 1e-6))
            throw std::runtime_error("the filter of pixel_filter.h computes another index");
        raster_dataset_h();
        // Starts with a value that fails the test below, so the test passes only if the query sets
        // another one.
        vexaBandValidity validity = AllCellsValid;
        check(open("heights.tif").query<IRasterBandCollection>()->Item(0, band.out()));
        check(band.query<IRasterBandValidity>()->get_Validity(&validity));
        if (validity != ValidByNoData)
            throw std::runtime_error("the dataset of raster_dataset.h has no value for no data");
        // raster still shows ndvi.tif, so the examples that follow get the raster of a.tif again.
        raster = rasters[0];
        job_listeners_h();
        mosaic_h();
        city = create<IMosaicDataset>(classes::MosaicDataset);
        // main needs no City.qmd beforehand, so one of the examples above has to create it. This
        // call therefore can't move before them.
        check(city->Open(Bstr("City.qmd")));
        color_correction_h();
        Ref<IFeatureClass> catalog;
        check(city->get_Catalog(catalog.out()));
        // The table and the feature class are two interfaces of the same catalog, not copies.
        table = catalog.query<ITable>();
        features = catalog;
        mosaic_raster_h();
        check(city->get_Boundary(field.out()));
        function_raster_h();
        data_elements_h();
        operation_h();
        training_data_h();
        raster_loader_h();
        // main last set band to that of heights.tif. The editing example gets the first band of
        // dataset instead.
        check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
        topLeft = create<IPnt>(classes::Pnt);
        // The point serves first as the size of the block, 8 by 8 pixels, and keeps these
        // coordinates when the next example runs.
        check(topLeft->SetCoords(8, 8));
        check(band.query<IRawPixels>()->CreatePixelBlock(topLeft.get(), block.out()));
        raster_edit_h();
        // DeletePyramids fails on these files, because it needs another argument.
        const auto perFile = create<IFileCommands>(classes::FileCommands);
        check(perFile->Init(Bstr("DeletePyramids"), Bstr("."), Bstr("*.tif"),
                            create<IPropertySet>(classes::PropertySet).get()));
        commands = perFile;
        commands_h();
        text = create<IStream>(classes::BlobStream);
        images = {create<IJSONObject>(classes::JSONObject)};
        json_stream_h();
        // A new object is opened for Photos.qmd, so the one that holds City.qmd isn't opened a
        // second time.
        city = create<IMosaicDataset>(classes::MosaicDataset);
        check(city->Open(Bstr("Photos.qmd")));
        image_registration_h();
    }
    return 0;
} catch (const std::exception& problem) {
    std::fprintf(stderr, "%s\n", problem.what());
    return 1;
}
