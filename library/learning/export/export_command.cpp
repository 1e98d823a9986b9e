// The command "ExportTrainingData", which exports one block of chips. It opens the inputs and runs the export helper.
#include <vexa/table.h>
#include <vexa/training_data.h>

#include "command/commander.h"
#include "command/new_command.h"
#include "command/open_input.h"
#include "command/raster_sources.h"
#include "platform/com/text.h"
#include "platform/core/path.h"

namespace vexa {
namespace {

// Gives the slices along a dimension as one raster. A raster that offers the multidimensional
// interface is sliced directly; otherwise the variable is opened by a path of its own.
Ref<IRaster> slicesOf(const Args& args, bool inImageSpace) {
    const std::string path = args.text("MultiDimRasterFilename"), variable = args.text("VariableName");
    const std::string dimension = args.text("DimensionName");
    if (const auto sliced = openRaster(path, inImageSpace).query<IMultidimensionalRaster2>())
        return slicesAsBands(sliced.get(), variable, dimension);
    // Without a variable the path is used as it is, because it may already lead to one.
    return openVariable(variable.empty() ? path : joinPath(path, variable), dimension, inImageSpace);
}

// Replaces the names of inputs by opened objects and hands everything to the helper. All errors
// are raised before the export starts or come from the helper itself.
HRESULT exportTrainingData(const Args& args, Variant& result) {
    const bool inImageSpace = equalNoCase(args.text("ImageSpaceMode"), "PIXEL_SPACE");
    // The opened inputs go into a copy, so the caller's arguments keep their names. `args` still
    // reads the originals, and the tests below don't see what was put into the copy.
    const Ref<IPropertySet> openedArguments = copyOfValues(args.set());
    const auto put = [&](const char* name, const Ref<IRaster>& raster) {
        setProperty(openedArguments.get(), name, Variant(raster));
    };
    // An input that wasn't given stays absent from the copy. A band is picked if the input has a
    // parameter for it and this is set; otherwise the raster keeps all its bands.
    const auto open = [&](const char* name, const char* band) {
        if (!args.has(name)) return;
        const Ref<IRaster> raster = rasterOf(openInput<IRasterDataset2>(args, name, true).get(), inImageSpace);
        put(name, band && args.has(band) ? bandOf(raster.get(), args.number<int32_t>(band, 0)) : raster);
    };
    const std::string image = args.text("CurrentImageInSequence");
    // For an image of a sequence, the companion is the file of the same name in the given folder,
    // so both folders must use the same names. Without an image or a folder, the input is opened
    // by its own parameter.
    const auto openBeside = [&](const char* name, const char* band, const char* folder) {
        if (image.empty() || !args.has(folder)) return open(name, band);
        put(name, openRaster(joinPath(args.text(folder), splitPath(image).name), inImageSpace));
    };
    // The image of a sequence comes first, then the slices of a multidimensional raster, then
    // "Raster". An earlier choice replaces a "Raster" that was given as well.
    if (!image.empty()) put("Raster", openRaster(image, inImageSpace));
    else if (args.flag("InRasterIsMultiDim") && args.has("MultiDimRasterFilename"))
        put("Raster", slicesOf(args, inImageSpace));
    else open("Raster", "SelectBandFromRaster");
    openBeside("Raster2", "SelectBandFromRaster2", "Image2Folder");
    openBeside("ClassifiedRaster", nullptr, "ClassifiedImageFolder");
    for (const char* name : {"FeatureClass", "InstanceFeatureClass"}) {
        if (!args.has(name)) continue;
        auto table = args.value(name).object<IFeatureClass>();  // a host's own table, which can't be opened by name
        // A table without shapes can be opened but lacks the interface, so `table` is null after
        // this and the next line reports it.
        if (!table) table = openTable(args, name, true).query<IFeatureClass>();
        if (!table) fail(E_INVALIDARG, "The command needs features as \"" + std::string(name) + "\".");
        setProperty(openedArguments.get(), name, Variant(table));
    }
    // The helper must have its parameters before Export, which reads the opened inputs from them.
    const auto helper = create<IExportTrainingDataHelper>(classes::ExportTrainingDataHelper);
    check(helper->putref_Parameters(openedArguments.get()));
    return helper->Export(result.out());
}
// "Raster" stands among the arguments in brackets because "CurrentImageInSequence" or
// "MultiDimRasterFilename" can take its place.
CommandHandler exporting{
    "ExportTrainingData", &exportTrainingData,
    "OutputFolder:text MetaDataFormat:text TileSizeX:number TileSizeY:number StrideX:number StrideY:number ",
    "[Raster Extent Width:number Height:number CurrentImageInSequence:text Image2Folder:text "
    "ClassifiedImageFolder:text EnvExtent EnvCellsize ClassDataExtent InRasterIsMultiDim:flag "
    "MultiDimRasterFilename:text VariableName:text DimensionName:text SingleImageFilename:text "
    "PixelCooBlobFieldIndex:number "
    "nPosX:number nPosY:number nTilesXCurr:number nTilesYCurr:number SubExtent CropTileModeName:text "
    "BlackenAroundFeature:number ClassNameFieldIndex:number nStartTileIndexThisBundle:number StrideDegree:number "
    "ImageFormat:text ImageSpaceMode:text Raster2 "
    "ClassifiedRaster SelectBandFromRaster:number SelectBandFromRaster2:number MaskPolygon FeatureClass FeatureFilter "
    "HasClassData:number ClassValueFieldIndex:number DefaultSingleClassValue:number NumClasses:number "
    "ClassValuesArray ClassNamesArray BufferRadius:number MinPolygonOverlapRatio:number OutputNoFeatureTiles:number "
    "InstanceFeatureClass InstanceNumClasses:number InstanceClassValueFieldIndex:number InstanceClassValuesArray "
    "InstanceClassNamesArray StartTileIndex:number NextTileIndex:number NumTilesRead:number NumTilesTotal:number "
    "JumpToFeatureMode:number "
    "ProcessIShapeBlob:number ProcessMDItemsSeparately:number RunDistributed:number]"};

}  // namespace
}  // namespace vexa
