// "ExportTrainingData": opens what the chips of a block are made of.
#include <vexa/table.h>
#include <vexa/training_data.h>

#include "command/commander.h"
#include "command/new_command.h"
#include "command/open_input.h"
#include "command/raster_sources.h"
#include "platform/com/text.h"

namespace vexa {
namespace {

HRESULT exportTrainingData(const Args& args, Variant& result) {
    const bool inImageSpace = equalNoCase(args.text("ImageSpaceMode"), "PIXEL_SPACE");
    const Ref<IPropertySet> opened = copyOfValues(args.set());
    const auto open = [&](const char* name, const char* band) {
        if (!args.has(name)) return;
        const Ref<IRaster> raster = openRaster(args, name, inImageSpace);
        const bool isOne = band && args.has(band);
        setProperty(opened.get(), name, Variant(isOne ? bandOf(raster.get(), args.number<int32_t>(band, 0)) : raster));
    };
    open("Raster", "SelectBandFromRaster");
    open("Raster2", "SelectBandFromRaster2");
    open("ClassifiedRaster", nullptr);
    for (const char* name : {"FeatureClass", "InstanceFeatureClass"}) {
        if (!args.has(name)) continue;
        auto table = args.value(name).object<IFeatureClass>();  // perhaps a host's own, which has no name
        if (!table) table = openInput<IFeatureClass>(args, name, true);
        setProperty(opened.get(), name, Variant(table));
    }
    const auto helper = create<IExportTrainingDataHelper>(classes::ExportTrainingDataHelper);
    check(helper->putref_Parameters(opened.get()));
    return helper->Export(result.out());
}
CommandHandler exporting{
    "ExportTrainingData", &exportTrainingData,
    "Raster OutputFolder:text MetaDataFormat:text TileSizeX:number TileSizeY:number StrideX:number StrideY:number "
    "Extent Width:number Height:number ",
    "[nPosX:number nPosY:number nTilesXCurr:number nTilesYCurr:number SubExtent CropTileModeName:text "
    "BlackenAroundFeature:number ClassNameFieldIndex:number nStartTileIndexThisBundle:number StrideDegree:number "
    "ImageFormat:text ImageSpaceMode:text Raster2 "
    "ClassifiedRaster SelectBandFromRaster:number SelectBandFromRaster2:number MaskPolygon FeatureClass FeatureFilter "
    "HasClassData:number ClassValueFieldIndex:number DefaultSingleClassValue:number NumClasses:number "
    "ClassValuesArray ClassNamesArray BufferRadius:number MinPolygonOverlapRatio:number OutputNoFeatureTiles:number "
    "InstanceFeatureClass InstanceNumClasses:number InstanceClassValueFieldIndex:number InstanceClassValuesArray "
    "InstanceClassNamesArray StartTileIndex:number NumTilesRead:number NumTilesTotal:number JumpToFeatureMode:number "
    "ProcessIShapeBlob:number ProcessMDItemsSeparately:number RunDistributed:number]"};

}  // namespace
}  // namespace vexa
