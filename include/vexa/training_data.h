// Image chips with labels, for the training of detectors and classifiers.
//
//     const auto parameters = create<IPropertySet>(classes::PropertySet);
//     for (const auto& [name, value] : {std::pair("OutputFolder", "chips"), {"MetaDataFormat", "KITTI_rectangles"},
//                                       {"TileSizeX", "256"}, {"TileSizeY", "256"}, {"StrideX", "128"}, {"StrideY", "128"}}) {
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
// The folder gets images/000000000000.tif and so on, labels/ and "map.txt", which lists each image with its labels. Each file
// tells where it lies, but MRF files of turned chips. Further ones may come into a folder that has some, if they have the same
// size and formats: scripts pair files by their names.
//
//     OutputFolder                   also in a cloud store: "s3://bucket/chips"
//     MetaDataFormat                 how labels are written: "PASCAL_VOC_rectangles", "KITTI_rectangles", "Export_Tiles";
//                                    as images "Classified_Tiles", "RCNN_Masks", "Panoptic_Segmentation"; with chips for
//                                    each feature "Labeled_Tiles", "MultiLabeled_Tiles", "Imagenet"
//     ImageFormat                    "TIFF", "PNG", "JPEG", "MRF" or "CRF"
//     TileSizeX, TileSizeY           of a chip, in pixels
//     StrideX, StrideY, StrideDegree from one to the next, and by how much further ones of each place are turned (360)
//     StartTileIndex                 the first chip's number; else the one after the highest in the folder. Chips that have
//                                    such a number already are replaced
//     HasClassData                   1: features are labelled
//     ClassValueFieldIndex, NumClasses, ClassValuesArray, ClassNamesArray
//                                    the field with their classes, and all of these; with "Instance" before it the same
//                                    of single things, for "Panoptic_Segmentation"
//     DefaultSingleClassValue        of features without such a field (1)
//     ClassNameFieldIndex            of "MultiLabeled_Tiles"; else a field "ClassName", or one for each: "MultiLabel_Roof"
//     FeatureFilter, MaskPolygon     only some features; only chips inside of an area
//     BufferRadius                   around points and lines, which have no area else
//     MinPolygonOverlapRatio         how much of a feature a chip must show
//     OutputNoFeatureTiles           1: also chips without features
//     CropTileModeName, BlackenAroundFeature
//                                    "FIXED_SIZE": chips of features are no smaller for small ones; 1: show it alone
//     ImageSequenceStringArray       images one by one in place of the raster: paths, or "City.qmd/Raster.OBJECTID=7";
//                                    "EnvExtent" and "EnvCellsize" say what of them, "Image2Folder" and
//                                    "ClassifiedImageFolder" where further ones of the same names lie
//     ProcessMDItemsSeparately       1: features belong to the image whose path is their "ImageURI"
//     ProcessIShapeBlob, PixelCooBlobFieldIndex
//                                    1: the same, and they are drawn in its pixels: JSON in this field of bytes
//     ImageSpaceMode                 "PIXEL_SPACE": images as they were taken
#pragma once

#include <vexa/commands.h>

namespace vexa {

struct IName;

// The whole export. A second raster gives further images of the same ground, a classified one labels in place of features.
// The result tells how many chips and labels there are. Class ExportTrainingData.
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
// A command for each block of tiles. Class ExportTrainingDataCommands.
struct IExportTrainingDataCommands : IRasterCommands {
    using Base = IRasterCommands;
    static constexpr Guid iid{"34A34E8A-F6CC-4BB7-BA2A-A954166FF250"};
    virtual HRESULT Init(BSTR name, IPropertySet* parameters, IUnknown* raster, IUnknown* features,
                         int32_t workers) = 0;
    virtual HRESULT get_RunInParallel(VARIANT_BOOL* parallel) = 0;
    virtual HRESULT put_RunInParallel(VARIANT_BOOL parallel) = 0;
};
// One such command, carried out. Class ExportTrainingDataHelper.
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
