// Exports image chips with labels, to train detectors and classifiers.
//
//     const auto parameters = create<IPropertySet>(classes::PropertySet);
//     for (const auto& [name, value] : {std::pair("OutputFolder", "chips"), {"MetaDataFormat", "KITTI_rectangles"},
//                                       {"TileSizeX", "256"}, {"TileSizeY", "256"}, {"StrideX", "128"}, {"StrideY", "128"},
//                                       {"HasClassData", "1"}}) {
//         const Bstr text(value);
//         VARIANT told{.vt = VT_BSTR};
//         told.text = text;
//         check(parameters->SetProperty(Bstr(name), told));
//     }
//     const auto whole = create<IExportTrainingData>(classes::ExportTrainingData);
//     check(whole->put_NumWorkers(8));
//     Ref<IPropertySet> result;
//     check(whole->Export(dataset.get(), nullptr, nullptr, features.get(), nullptr, parameters.get(), cancel.get(),
//                         result.out()));
//
// The folder gets images/000000000000.tif and so on, labels/, and "map.txt", which lists each image with its labels.
// All image files have their place in the map, except MRF files of rotated chips. Further chips may be added to a
// folder if they have the same size and formats: scripts pair files by their names. In labels that are images, pixels
// without a class are 0, or 65535 if 0 is one of the classes; these must be the same in all of a folder, too.
//
//     OutputFolder                   the folder for the chips, also in a cloud store: "s3://bucket/chips"
//     MetaDataFormat                 the format of the labels: "PASCAL_VOC_rectangles", "KITTI_rectangles",
//                                    "Export_Tiles"; as images: "Classified_Tiles", "RCNN_Masks",
//                                    "Panoptic_Segmentation"; with a chip for each feature: "Labeled_Tiles",
//                                    "MultiLabeled_Tiles", "Imagenet"
//     ImageFormat                    "TIFF", "PNG", "JPEG", "MRF" or "CRF"
//     TileSizeX, TileSizeY           the size of a chip, in pixels
//     StrideX, StrideY               the distance from one chip to the next, in pixels
//     StrideDegree                   the angle between rotated chips of the same place (360: only one chip)
//     StartTileIndex                 the number of the first chip; by default it follows the highest one in the folder.
//                                    Chips that have such a number already are replaced
//     HasClassData                   1: features have classes
//     ClassValueFieldIndex, NumClasses, ClassValuesArray, ClassNamesArray
//                                    the field with the classes of features, and a list of all classes. With "Instance"
//                                    in front, the same for the single objects of "Panoptic_Segmentation"
//     DefaultSingleClassValue        the class of features without such a field (1)
//     ClassNameFieldIndex            the field with the classes of "MultiLabeled_Tiles". By default this is a field
//                                    "ClassName", or one field for each class: "MultiLabel_Roof"
//     FeatureFilter                  selects features
//     MaskPolygon                    only chips inside this area are exported
//     BufferRadius                   the size that points and lines get, which have no area of their own
//     MinPolygonOverlapRatio         the part of a feature that a chip has to show
//     OutputNoFeatureTiles           1: chips without features are exported, too
//     CropTileModeName               "FIXED_SIZE": chips of small features have the full size, too
//     BlackenAroundFeature           1: pixels outside the feature are black
//     ImageSequenceStringArray       single images in place of the raster: paths, or "City.qmd/Raster.OBJECTID=7".
//                                    "EnvExtent" and "EnvCellsize" set the part of them and its cell size.
//                                    "Image2Folder" and "ClassifiedImageFolder" are folders with further images of the
//                                    same names
//     ProcessMDItemsSeparately       1: features belong only to the image whose path is their "ImageURI"
//     ProcessIShapeBlob, PixelCooBlobFieldIndex
//                                    1: the same, with outlines in the image's pixels: JSON in this field of bytes
//     ImageSpaceMode                 "PIXEL_SPACE": images as they were taken
#pragma once

#include <vexa/commands.h>

namespace vexa {

struct IName;

// Exports all chips. A second raster gives further images of the same ground; a classified raster gives labels in place
// of features. The result tells the numbers of chips and labels. Class ExportTrainingData.
struct IExportTrainingData : IUnknown {
    static constexpr Guid iid{"96279FB9-2543-4334-B5DC-216CBB9F9415"};
    virtual HRESULT Export(IUnknown* raster, IUnknown* secondRaster, IUnknown* classifiedRaster, IUnknown* features,
                           IUnknown* instanceFeatures, IPropertySet* parameters, ITrackCancel* cancel,
                           IPropertySet** result) = 0;
    virtual HRESULT get_NumWorkers(int32_t* count) = 0;
    virtual HRESULT put_NumWorkers(int32_t count) = 0;
    virtual HRESULT get_ServerObjectName(IName** name) = 0;
    virtual HRESULT putref_ServerObjectName(IName* name) = 0;
    virtual HRESULT get_ParallelProcessingWorker(BSTR* worker) = 0;
    virtual HRESULT put_ParallelProcessingWorker(BSTR worker) = 0;
    virtual HRESULT put_Option(VARIANT_BOOL option) = 0;
    virtual HRESULT get_Option(VARIANT_BOOL* option) = 0;
};
// Makes a command for each block of tiles. Class ExportTrainingDataCommands.
struct IExportTrainingDataCommands : IRasterCommands {
    using Base = IRasterCommands;
    static constexpr Guid iid{"34A34E8A-F6CC-4BB7-BA2A-A954166FF250"};
    virtual HRESULT Init(BSTR name, IPropertySet* parameters, IUnknown* raster, IUnknown* features,
                         int32_t workers) = 0;
    virtual HRESULT get_RunInParallel(VARIANT_BOOL* parallel) = 0;
    virtual HRESULT put_RunInParallel(VARIANT_BOOL parallel) = 0;
};
// Runs one of these commands. Class ExportTrainingDataHelper.
struct IExportTrainingDataHelper : IUnknown {
    static constexpr Guid iid{"07A84829-FE6E-4AE7-B5E1-669E67EFCB33"};
    virtual HRESULT Export(VARIANT* result) = 0;
    virtual HRESULT get_Parameters(IPropertySet** parameters) = 0;
    virtual HRESULT putref_Parameters(IPropertySet* parameters) = 0;
};

namespace classes {
// Answers IExportTrainingData, IRasterCommandResults.
inline constexpr Guid ExportTrainingData{"6EC42563-B22D-4C48-ACFD-935543534691"};
// Answers IExportTrainingDataCommands.
inline constexpr Guid ExportTrainingDataCommands{"53AD6070-30FE-4429-A535-6A5C768C6DB7"};
// Answers IExportTrainingDataHelper.
inline constexpr Guid ExportTrainingDataHelper{"99D7179E-F33B-41A2-8B7E-D893C646C0FF"};
}  // namespace classes

}  // namespace vexa
