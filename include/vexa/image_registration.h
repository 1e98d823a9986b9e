// Registers images of a mosaic dataset to each other and to the ground: extracts features, finds tie points
// that several images see, adjusts the whole block of images, and makes surfaces and other products of
// them. Class ImageRegistration.
//
//     const auto registration = create<IImageOperation>(classes::ImageRegistration);
//     check(registration->put_ThreadCount(8));
//     for (const auto& [name, text] : usualForPhotos) {
//         const Bstr told(text);
//         VARIANT value{.vt = VT_BSTR};
//         value.text = told;
//         check(registration->SetParameter(Bstr(name), value));
//     }
//     Ref<IFeatureClass> catalog;
//     Ref<IWorkspace> file;  // the tables may also be in another workspace
//     Ref<ITable> points, solution, solved;
//     check(city->get_Catalog(catalog.out()));
//     check(catalog.query<IDataset>()->get_Workspace(file.out()));
//     check(registration->CreateTiePointTable(file.get(), Bstr("Points"), reference.get(), nullptr, points.out()));
//     check(registration->CreateSolutionTable(file.get(), Bstr("Solution"), reference.get(), nullptr, solution.out()));
//     check(registration->CreateSolutionPointTable(file.get(), Bstr("Solved"), reference.get(), nullptr, solved.out()));
//     check(registration->ComputeAllTiePoints(city.get(), nullptr, nullptr, nullptr, nullptr, points.get(), cancel.get()));
//     check(registration->ComputeBlockAdjustment(city.get(), nullptr, points.get(), nullptr, nullptr, Bstr("Frame"),
//                                                Bstr("CalibrateF=1;CalibrateK=1"), solution.get(), solved.get(), nullptr,
//                                                nullptr, cancel.get()));
//     check(registration->ApplyAdjustment(city.get(), nullptr, ApplySolution, solution.get(), nullptr, nullptr, -9999,
//                                         nullptr, nullptr, cancel.get()));
//     Ref<IStringArray> lost;  // photos that couldn't be placed would cover the others
//     check(registration->ExcludeImagesByRMS(city.get(), nullptr, noPlaceRMS - 1, solution.get(), cancel.get(), lost.out()));
//
// Operations add their results to the rows that a table has. To run an operation again, remove the earlier rows
// once the new ones are there.
//
// These parameters control how tie points are found:
//   SampleBlockCount, SampleBlockSize
//                           the number of parts of an image (blocks) that are compared, and their size in pixels; 1:
//                           the image is compared as a whole
//   ExtractNativeFeatures, CacheNativeFeatures
//                           for whole images: 1 extracts features in the image's own pixels; 1 extracts them once for
//                           all pairs
//   CorrelatorName          "SIFT", or "RyZMch": corners, for images that lie nearly where they should
//   TiePoints               only for ComputeMatchPoints with "RyZMch": a table of known points, whose positions are
//                           refined
//   ReduceLimit             the number of features that are kept of an image; by default all
//   PeakThreshold           the least contrast between a feature and its surroundings (0.005); 1 is the image's whole
//                           range of brightness
//   SkipLevels              2: doesn't search for features that are only a pixel wide. This takes a third to half less
//                           time, but cameras are placed up to three times less exactly, above all over woods
//   ScaleThreshold          the largest ratio between the pixel sizes of two images (1.2); 0: any
//   BidirectionalMatching   1: a match has to be the best one in both directions
//   DistanceRatioThreshold  the largest ratio between the squared distances of the best and the second-best match (0.5)
//   EstimatorModel, EstimatorThreshold
//                           the geometry that all matches of a pair must satisfy, within this number of pixels:
//                           "RANSAC_Homography" (flat ground), "RANSAC_Fundamental" (any ground) or "None"
//   Refine                  1: finds more matches, and more exact ones, around the first ones: "MatchPointDensity" in
//                           each of "MatchPointBinCount" parts of a block. With "FrameCamera=1" only matches stay that
//                           agree with two frame cameras
//   IPSLimit                the largest number of images that an image is compared with
//   ExtractBand             1: images whose key property "ReferenceBandName" names a band are compared in that band
//                           alone. All others are compared in grey
// Images that can't be read are skipped, and images that an adjustment can't move stay where they are. The parameter
// "ReturnValues", a property set, has the reason for each of them afterwards, by image id. With "AdjustFootprints",
// footprints that somebody has drawn move with their images; otherwise the images' outlines replace them.
//
// Catalogs are mosaic datasets, their tables of images, or names of either; a null filter selects all images. Further
// settings of an operation are named parameters (SetParameter).
#pragma once

#include <vexa/commands.h>

#include <utility>

namespace vexa {

struct IDataset;
struct IEnvelope;
struct IGCPSets;
struct IImageFeaturePoint;
struct IImageFeaturePoints;
struct IImageMatchPoints;
struct IName;
struct IPnt;
struct IPoint;
struct IPointCollection;
struct IQueryFilter;
struct IRaster;
struct ISpatialReference;
struct ITable;
struct IWorkspace;

// The best parameters to find tie points of photos. Features are extracted once from each whole image, and the
// strongest ones in all of its parts are kept. Matches are allowed on any ground and between any pixel sizes, and are
// found in dark land beside clouds, too. Without these parameters the search takes several times as long, misses some
// tie points, and assumes flat ground. They suit satellite scenes and maps as well.
inline constexpr std::pair<const char*, const char*> usualForPhotos[] = {{"CorrelatorName", "SIFT"},
                                                                         {"SampleBlockCount", "1"},
                                                                         {"ExtractNativeFeatures", "1"},
                                                                         {"CacheNativeFeatures", "1"},
                                                                         {"ReduceLimit", "8192"},
                                                                         {"BidirectionalMatching", "1"},
                                                                         {"EstimatorModel", "RANSAC_Fundamental"},
                                                                         {"EstimatorThreshold", "1"},
                                                                         {"IPSLimit", "36"},
                                                                         {"ScaleThreshold", "0"},
                                                                         {"PeakThreshold", "0.0003"}};

// The RMS error that solutions have for images which an adjustment couldn't place.
inline constexpr double noPlaceRMS = 999;

// How ApplyAdjustment moves images.
enum ApplyAdjustmentMode : int32_t {
    CorrectPixels = -1,  // applies the solution's transforms before the sensor model, in the image's pixels
    CorrectPlaces = 0,   // applies them after all other transforms, in the map
    ReplaceXform = 1,    // replaces the image's own transform by them
    UndoAdjustment = 2,  // restores the state before the first adjustment; needs no solution
    ApplySolution = 3,   // the usual mode: CorrectPixels or CorrectPlaces, whichever fits the transform
    ShowAgain = 4,       // shows images that were excluded (Category 5) again; moves none
};

enum ImageMatchMethod : int32_t { LeastSquaresMatching = 1, TemplateMatching = 2 };

struct IImageRegistration : IUnknown {
    static constexpr Guid iid{"EC48C884-EBEB-4D94-849E-F1533A0A32DA"};
    virtual HRESULT get_MatchMethod(int32_t* method) = 0;
    virtual HRESULT put_MatchMethod(int32_t method) = 0;
    virtual HRESULT get_Parameters(IPropertySet** parameters) = 0;
    virtual HRESULT putref_Parameters(IPropertySet* parameters) = 0;
    virtual HRESULT GetParameter(BSTR name, VARIANT* value) = 0;
    virtual HRESULT SetParameter(BSTR name, VARIANT value) = 0;
    virtual HRESULT get_GenerationMode(int32_t* mode) = 0;
    virtual HRESULT put_GenerationMode(int32_t mode) = 0;
    virtual HRESULT get_ThreadCount(int32_t* count) = 0;
    virtual HRESULT put_ThreadCount(int32_t count) = 0;
    virtual HRESULT get_ServerObject(IUnknown** server) = 0;
    virtual HRESULT putref_ServerObject(IUnknown* server) = 0;

    // Operations on one image or a pair
    virtual HRESULT ExtractFeaturePoints(IRaster* raster, IImageFeaturePoints** points) = 0;
    virtual HRESULT MatchFeaturePoints(IImageFeaturePoints* first, IImageFeaturePoints* second,
                                       IImageMatchPoints** matches) = 0;
    virtual HRESULT RegisterImagePair(IRaster* first, IRaster* second, IImageMatchPoints** matches) = 0;
    virtual HRESULT RegisterImageToImages(IRaster* first, IArray* others, IImageMatchPoints** matches) = 0;
    virtual HRESULT DetectHarrisCorners(IUnknown* raster, IPoint* location, IImageFeaturePoint** corner) = 0;
    // S_FALSE: the rasters don't show the last match alike, and it stays as it was.
    virtual HRESULT MatchImagePatch(IRaster* pattern, IRaster* searched, IImageMatchPoints* matches) = 0;

    // Tables, and the operations that fill them
    virtual HRESULT CreateFeaturePointTable(IWorkspace* workspace, BSTR name, ISpatialReference* reference,
                                            BSTR keyword, ITable** table) = 0;
    virtual HRESULT CreateTiePointTable(IWorkspace* workspace, BSTR name, ISpatialReference* reference, BSTR keyword,
                                        ITable** table) = 0;
    virtual HRESULT CreateSolutionTable(IWorkspace* workspace, BSTR name, ISpatialReference* reference, BSTR keyword,
                                        ITable** table) = 0;
    virtual HRESULT ComputeAllFeaturePoints(IUnknown* catalog, IQueryFilter* filter, ITable* mask,
                                            IQueryFilter* maskFilter, ITable* featurePoints, ITrackCancel* cancel) = 0;
    virtual HRESULT MatchAllFeaturePoints(ITable* featurePoints, IQueryFilter* filter, ITable* tiePoints,
                                          ITrackCancel* cancel) = 0;
    virtual HRESULT ComputeTiePointLinks(ITable* tiePoints, IQueryFilter* filter, ITable* links,
                                         ITrackCancel* cancel) = 0;
    virtual HRESULT FilterTiePoints(IUnknown* catalog, IQueryFilter* filter, ITable* points, int32_t order,
                                    ITrackCancel* cancel) = 0;
    virtual HRESULT ApplyAdjustment(IUnknown* catalog, IQueryFilter* filter, int32_t mode, ITable* solution,
                                    ITrackCancel* cancel) = 0;
};
struct IImageRegistration2 : IImageRegistration {
    using Base = IImageRegistration;
    static constexpr Guid iid{"9AF06ADE-D877-4D6F-9C12-968094028115"};
    virtual HRESULT CreateSolutionPointTable(IWorkspace* workspace, BSTR name, ISpatialReference* reference,
                                             BSTR keyword, ITable** table) = 0;
    virtual HRESULT CreateLinkTable(IWorkspace* workspace, BSTR name, ISpatialReference* reference, BSTR keyword,
                                    ITable** table) = 0;
    virtual HRESULT CreatePairCoverageTable(IWorkspace* workspace, BSTR name, ISpatialReference* reference,
                                            BSTR keyword, ITable** table) = 0;
    virtual HRESULT CreateCoverageTable(IWorkspace* workspace, BSTR name, ISpatialReference* reference, BSTR keyword,
                                        ITable** table) = 0;
    virtual HRESULT ComputeAllTiePoints(IUnknown* catalog, IQueryFilter* filter, ITable* mask, IQueryFilter* maskFilter,
                                        ITable* featurePoints, ITable* tiePoints, ITrackCancel* cancel) = 0;
    virtual HRESULT ComputeControlPointMatches(IUnknown* catalog, IQueryFilter* filter, IUnknown* reference,
                                               ITable* featurePoints, ITable* tiePoints, ITrackCancel* cancel) = 0;
    // `mode` is "RESET", "REGISTER_MS" or "CREATE_LINKS". If few details of both images match, the place may be
    // wrong: the answer is still S_OK, and GetErrorInfo tells it.
    virtual HRESULT RegisterRaster(IRaster* raster, IRaster* reference, BSTR mode, int32_t order, BSTR linkSource,
                                   BSTR residualFile) = 0;
    virtual HRESULT RemoveBlunders(IPointCollection* from, IPointCollection* to, int32_t order, double maximumRMS,
                                   IPointCollection** removed) = 0;
};
struct IImageRegistration3 : IImageRegistration2 {
    using Base = IImageRegistration2;
    static constexpr Guid iid{"A5CFB5D2-E658-41DF-85D9-D1D9D8406D8C"};
    // Adjusts a block of images. `controlPoints` is the table of tie points, which holds control points and
    // check points, too. `solution` gets a row for each image; `solutionPoints` gets a row for each point,
    // and for each image that sees it. `messages` tells the accuracy. `adjustmentType` is the name of an
    // engine (BlockAdjustmentEngines.dat): "Frame", "RPC", or "POLYORD1" for images that lie in a map, with
    // the order of their polynomials.
    // Options, "name=value;name=value":
    //   - CalibrateF, CalibratePP, CalibrateK: 1 calibrates the focal length, the principal point, the lens distortion.
    //   - CameraCalibration: 1 calibrates all three.
    //   - TurnMaps: 1 lets "POLYORD0" turn and stretch images as well, if shifts alone leave them apart.
    //   - maxResidual: in pixels (5); measurements with residuals of five times this value have no weight.
    //   - bpf: true passes the measurements to the engine as numbers in a separate file.
    //   - _bai, _bao: paths for copies of the engine's input and output.
    // All other options are passed to the engine unchanged.
    virtual HRESULT ComputeBlockAdjustment(IUnknown* catalog, IQueryFilter* filter, ITable* controlPoints,
                                           IQueryFilter* controlPointFilter, BSTR adjustmentType, BSTR options,
                                           ITable* solution, ITable* solutionPoints, IPropertySet* messages,
                                           ITrackCancel* cancel) = 0;
    virtual HRESULT ComputeControlPoints(ITable* tiePoints, IUnknown* controlPoints, IUnknown* filter, BSTR heightField,
                                         BSTR tagField, IUnknown* elevation) = 0;
    virtual HRESULT ComputePairCoverage(IUnknown* catalog, IQueryFilter* filter, ITable* mask, IQueryFilter* maskFilter,
                                        ITable* tiePoints, double minimumOverlap, ITable* pairCoverage,
                                        ITrackCancel* cancel) = 0;
    virtual HRESULT ComputeCoverage(IUnknown* catalog, IQueryFilter* filter, ITable* tiePoints, ITable* coverage,
                                    ITrackCancel* cancel) = 0;
    virtual HRESULT ComputeMatchPoints(IArray* datasets, IEnvelope* extent, ILongArray* imageIDs,
                                       IArray** featurePoints, IArray** matchPoints) = 0;
    virtual HRESULT LocateTiePoints(IArray* rasters, ILongArray* imageIDs, IPoint* anchor, IArray** tiePoints) = 0;
};

// All operations on whole catalogs. The class ImageRegistration answers this, too.
struct IImageOperation : IUnknown {
    static constexpr Guid iid{"BC767A64-FDE2-4A61-89AD-10A55B55859C"};
    virtual HRESULT get_Parameters(IPropertySet** parameters) = 0;
    virtual HRESULT putref_Parameters(IPropertySet* parameters) = 0;
    virtual HRESULT GetParameter(BSTR name, VARIANT* value) = 0;
    virtual HRESULT SetParameter(BSTR name, VARIANT value) = 0;
    virtual HRESULT get_GenerationMode(int32_t* mode) = 0;
    virtual HRESULT put_GenerationMode(int32_t mode) = 0;
    virtual HRESULT get_ThreadCount(int32_t* count) = 0;
    virtual HRESULT put_ThreadCount(int32_t count) = 0;
    virtual HRESULT get_ServerObject(IUnknown** server) = 0;
    virtual HRESULT putref_ServerObject(IUnknown* server) = 0;

    virtual HRESULT CreateFeaturePointTable(IWorkspace* workspace, BSTR name, ISpatialReference* reference,
                                            BSTR keyword, ITable** table) = 0;
    virtual HRESULT CreateTiePointTable(IWorkspace* workspace, BSTR name, ISpatialReference* reference, BSTR keyword,
                                        ITable** table) = 0;
    virtual HRESULT CreateSolutionTable(IWorkspace* workspace, BSTR name, ISpatialReference* reference, BSTR keyword,
                                        ITable** table) = 0;
    virtual HRESULT CreateSolutionPointTable(IWorkspace* workspace, BSTR name, ISpatialReference* reference,
                                             BSTR keyword, ITable** table) = 0;
    virtual HRESULT CreatePairCoverageTable(IWorkspace* workspace, BSTR name, ISpatialReference* reference,
                                            BSTR keyword, ITable** table) = 0;
    virtual HRESULT CreateCoverageTable(IWorkspace* workspace, BSTR name, ISpatialReference* reference, BSTR keyword,
                                        ITable** table) = 0;
    virtual HRESULT CreateOrientationTable(IWorkspace* workspace, BSTR name, ISpatialReference* reference, BSTR keyword,
                                           ITable** table) = 0;
    virtual HRESULT CreatePairQualityTable(IWorkspace* workspace, BSTR name, ISpatialReference* reference, BSTR keyword,
                                           ITable** table) = 0;

    virtual HRESULT ComputeMatchPoints(IArray* datasets, IEnvelope* extent, ILongArray* imageIDs,
                                       IArray** featurePoints, IArray** matchPoints) = 0;
    virtual HRESULT ComputeAllTiePoints(IUnknown* catalog, IQueryFilter* filter, ITable* mask, IQueryFilter* maskFilter,
                                        ITable* featurePoints, ITable* tiePoints, ITrackCancel* cancel) = 0;
    virtual HRESULT ComputeControlPointMatches(IUnknown* catalog, IQueryFilter* filter, IUnknown* reference,
                                               ITable* featurePoints, ITable* tiePoints, ITrackCancel* cancel) = 0;
    virtual HRESULT ComputeControlPoints(ITable* tiePoints, IUnknown* controlPoints, IUnknown* filter, BSTR heightField,
                                         BSTR tagField, IUnknown* elevation) = 0;
    virtual HRESULT ComputePairCoverage(IUnknown* catalog, IQueryFilter* filter, ITable* mask, IQueryFilter* maskFilter,
                                        ITable* tiePoints, double minimumOverlap, int32_t maximumImages,
                                        ITable* pairCoverage, ITrackCancel* cancel) = 0;
    virtual HRESULT ComputeCoverage(IUnknown* catalog, IQueryFilter* filter, ITable* tiePoints, ITable* coverage,
                                    ITrackCancel* cancel) = 0;
    virtual HRESULT ExcludeImagesByOverlap(IUnknown* catalog, IQueryFilter* filter, double overlap,
                                           ITrackCancel* cancel, IStringArray** names) = 0;
    virtual HRESULT ComputeStripsAndKappa(IUnknown* catalog, IQueryFilter* filter, IUnknown* tiePoints,
                                          IUnknown* orientation, ITrackCancel* cancel) = 0;
    virtual HRESULT ExcludeImagesByCoverage(IUnknown* catalog, IQueryFilter* filter, double minimumCoverage,
                                            ITable* coverage, ITable* orientation, ITrackCancel* cancel,
                                            IStringArray** names) = 0;
    virtual HRESULT ExcludeImagesByRMS(IUnknown* catalog, IQueryFilter* filter, double maximumRMS, ITable* solution,
                                       ITrackCancel* cancel, IStringArray** names) = 0;
    virtual HRESULT ApplyAdjustment(IUnknown* catalog, IQueryFilter* filter, int32_t mode, ITable* solution,
                                    ITable* solutionPoints, IUnknown* elevation, double zOffset, IUnknown* unused,
                                    ITable* tiePoints, ITrackCancel* cancel) = 0;
    virtual HRESULT ComputeBlockAdjustment(IUnknown* catalog, IQueryFilter* filter, ITable* controlPoints,
                                           IQueryFilter* controlPointFilter, ITable* orientation, BSTR adjustmentType,
                                           BSTR options, ITable* solution, ITable* solutionPoints, ITable* quality,
                                           IPropertySet* messages, ITrackCancel* cancel) = 0;
    virtual HRESULT ComputeStereoPairs(IUnknown* mosaic, IQueryFilter* filter, double minimumAngle, double maximumAngle,
                                       double minimumOverlap, double minimumQuality, double maximumDiffGSD,
                                       double maximumDiffOP, BSTR groupField, VARIANT_BOOL sameDirection,
                                       ITrackCancel* cancel) = 0;

    // Surfaces from images, tile by tile. All use external programs except InterpolateDSM, whose `filterType` is a
    // ConvolutionKernel (pixel_filters.h), or 255 for none. Surfaces end at their outermost points, unless the parameter
    // "ExtendToImages" is true. Then those of adjusted points in a mosaic dataset go on as far as its images show ground,
    // by half their width at most, with heights like those of the nearest points. An extent or a mask prevents this. With
    // cells of 0 x 0, InterpolateDSM makes them as large as the points lie apart, or larger where these lie in places so far
    // from each other that the raster would have next to nothing but holes.
    // If the parameter "OnlyMissingPairs" is true, GenerateDSM keeps the clouds of pairs that exist, and goes on when a
    // pair fails. The error info then tells of such pairs, though the operation succeeds. If "WholeGround" is true, it also
    // matches pairs that alone show some of the ground, however often their images are used. If "RemoveOtherPairs" is true,
    // it first removes the clouds of pairs in its area that it doesn't choose: FuseDSM would join what earlier runs have left
    // of them. If the table has pairs with "Selected" = 1, it only looks at these, and all others keep their clouds.
    virtual HRESULT GenerateDSM(IUnknown* mosaic, IQueryFilter* filter, BSTR folder, BSTR name,
                                ISpatialReference* reference, double cellSize, BSTR method, double coverage,
                                double minimumArea, double minimumQuality, double maximumDiffGSD, double maximumDiffOP,
                                BSTR options, ITrackCancel* cancel) = 0;
    virtual HRESULT FuseDSM(IUnknown* mosaic, IQueryFilter* filter, BSTR folder, BSTR name,
                            ISpatialReference* reference, double cellSize, double tileWidth, double tileHeight,
                            BSTR options, ITrackCancel* cancel) = 0;
    virtual HRESULT FilterDSM(IUnknown* mosaic, IQueryFilter* filter, BSTR folder, BSTR name,
                              ISpatialReference* reference, double cellSize, double objectSize, double tileWidth,
                              double tileHeight, BSTR options, ITrackCancel* cancel) = 0;
    virtual HRESULT InterpolateDSM(BSTR name, IWorkspace* workspace, IUnknown* points, double cellWidth,
                                   double cellHeight, double minimumZ, double maximumZ, double maximumResidual,
                                   IEnvelope* extent, IUnknown* fillDem, VARIANT_BOOL terrain, BSTR interpolation,
                                   int32_t filterType, ITrackCancel* cancel, IDataset** result) = 0;
    virtual HRESULT InterpolateDSMWithMask(BSTR name, IWorkspace* workspace, IUnknown* points, double cellWidth,
                                           double cellHeight, double minimumZ, double maximumZ, double maximumResidual,
                                           IEnvelope* extent, IUnknown* fillDem, VARIANT_BOOL terrain,
                                           BSTR interpolation, int32_t filterType, IUnknown* mask, ITrackCancel* cancel,
                                           IDataset** result) = 0;
    virtual HRESULT ComputeZOffset(ITable* solutionPoints, double referenceZ, double* offset, double* residual) = 0;
    virtual HRESULT UpdateCellSizeRanges(IUnknown* catalog, IQueryFilter* filter, ITable* solution,
                                         ITrackCancel* cancel) = 0;
    virtual HRESULT TextureDSM(IUnknown* mosaic, IQueryFilter* filter, BSTR folder, BSTR name,
                               ISpatialReference* reference, double cellSize, double tileWidth, double tileHeight,
                               BSTR options, ITrackCancel* cancel) = 0;

    virtual HRESULT ApplyAdjustmentXform(IUnknown* dataset, IUnknown* xform, int32_t mode, IUnknown* elevation,
                                         double zOffset) = 0;
    virtual HRESULT LocateAnchorPoint(IArray* rasters, ILongArray* imageIDs, ILongArray* pattern, IPoint* anchor,
                                      IPoint* checkPoint, IArray** records) = 0;
    virtual HRESULT LocateAllTiePoints(IUnknown* catalog, IQueryFilter* filter, IGCPSets* points,
                                       IUnknown* tiePoints) = 0;
    virtual HRESULT GenerateMesh(IUnknown* mosaic, IQueryFilter* filter, BSTR folder, BSTR name,
                                 ISpatialReference* reference, double cellSize, double tileWidth, double tileHeight,
                                 double coverage, double minimumArea, double minimumQuality, double maximumDiffGSD,
                                 double maximumDiffOP, BSTR options, ITrackCancel* cancel) = 0;
    virtual HRESULT LoadBlockAdjustmentSolution(BSTR path, BSTR adjustmentType, BSTR options, ITable* solution,
                                                ITable* solutionPoints, ITable* quality, IPropertySet* messages,
                                                ITrackCancel* cancel) = 0;
    virtual HRESULT AlignMultispectralCamera(IUnknown* catalog, IQueryFilter* filter, ITrackCancel* cancel,
                                             IArray** results) = 0;

    // Orientations that follow from tie points alone
    virtual HRESULT EstimateInitialOrientation(IUnknown* catalog, int32_t mode, IQueryFilter* filter,
                                               IUnknown* tiePoints, IUnknown* orientation, ITrackCancel* cancel) = 0;
    virtual HRESULT CalibrateCameraParameters(IUnknown* catalog, int32_t mode, IQueryFilter* filter,
                                              IUnknown* tiePoints, IUnknown* orientation, ITrackCancel* cancel) = 0;
    // E_FAIL: an image has no angles.
    virtual HRESULT CheckExteriorOrientation(IUnknown* catalog, IUnknown* unused, IQueryFilter* filter,
                                             ITrackCancel* cancel) = 0;
    virtual HRESULT DetectTiePointBlunders(IUnknown* catalog, IQueryFilter* filter, IUnknown* tiePoints,
                                           ITrackCancel* cancel) = 0;
    // Writes from where and by which cameras the images were taken: a table, or camera matrices if `path` ends in ".txt".
    // Each of the last four arguments may be empty. Images are named by the paths of their files or, once there is a
    // folder or an extension, by the catalog ("North" with the extension "jpg": North.jpg). A prefix then replaces the
    // catalog's name by itself and the image's id ("img_" and 7: img_7.jpg). `zeroCalibration` is a VT_I2: with -1, the
    // table has zeros for the principal point and the distortion.
    virtual HRESULT OutputEOIOParameters(IUnknown* catalog, IQueryFilter* filter, BSTR path, ITrackCancel* cancel,
                                         VARIANT imageFolder, VARIANT imageExtension, VARIANT imagePrefix,
                                         VARIANT zeroCalibration) = 0;

    virtual HRESULT ComputeAllImageSimilarity(IUnknown* catalog, IQueryFilter* filter, ITrackCancel* cancel,
                                              IPropertySet** similarity) = 0;
    virtual HRESULT ComputeImageSimilarity(IName* raster, int32_t id, ITrackCancel* cancel,
                                           IPropertySet** similarity) = 0;
    virtual HRESULT AddElevationControlPoints(IUnknown* catalog, IQueryFilter* filter, ITrackCancel* cancel,
                                              ITable* points, IUnknown* elevation, double accuracy) = 0;
    virtual HRESULT SelectCandidateImages(IUnknown* catalog, IQueryFilter* filter, ITrackCancel* cancel,
                                          double maximumTilt) = 0;
    // GetErrorInfo tells how many images got depth maps, and why others didn't. IErrorCode gives S_FALSE for that text if
    // no image got one.
    virtual HRESULT ComputeDepthMaps(IUnknown* catalog, IQueryFilter* filter, ITable* tiePoints, ITable* solutionPoints,
                                     BSTR options, ITrackCancel* cancel) = 0;
    virtual HRESULT RemoveDepthMaps(IUnknown* catalog, IQueryFilter* filter, BSTR options, ITrackCancel* cancel) = 0;
    virtual HRESULT OutputSensorModels(IUnknown* catalog, IQueryFilter* filter, BSTR path, ITrackCancel* cancel,
                                       VARIANT imageFolder, VARIANT imageExtension, VARIANT imagePrefix) = 0;
    virtual HRESULT EstimateCellSize(IUnknown* catalog, IQueryFilter* filter, ITable* solutionPoints, BSTR options,
                                     IPnt** cellSize) = 0;
    virtual HRESULT ExportImageChips(IUnknown* catalog, IQueryFilter* filter, IGCPSets* points, BSTR folder,
                                     int32_t chipSize, ITrackCancel* cancel, IDoubleArray** records) = 0;
    virtual HRESULT ProjectImageShapes(IUnknown* shapes, IQueryFilter* filter, VARIANT* collection, IUnknown* elevation,
                                       IUnknown* output) = 0;
};

// Commands that make surfaces -----------------------------------------------------------------------------------------

// Makes a command for each stereo pair, or for each tile with its pairs. Class StereoPairCommands.
struct IStereoPairCommands : IRasterCommands {
    using Base = IRasterCommands;
    static constexpr Guid iid{"F62529D2-C893-4E19-A121-D6DAD1F5FE9E"};
    virtual HRESULT Init(BSTR name, IUnknown* catalog, IQueryFilter* filter, ITable* stereoPairs, BSTR outputPath,
                         double coverage, double minimumArea, double minimumQuality, double maximumDiffGSD,
                         double maximumDiffOP, IPropertySet* parameters) = 0;
};
// Makes a command for each tile of the results of all stereo pairs. Class StereoPairTileCommands.
struct IStereoPairTileCommands : IRasterCommands {
    using Base = IRasterCommands;
    static constexpr Guid iid{"F0846A88-2064-415F-BB3F-451015B25B67"};
    virtual HRESULT Init(BSTR name, IUnknown* catalog, IQueryFilter* filter, ITable* stereoPairs, BSTR outputPath,
                         ISpatialReference* reference, double cellSize, double tileWidth, double tileHeight,
                         IPropertySet* parameters) = 0;
};

// Tells where neural networks and their runtime are installed. The host implements it, and shares it under its key
// (ISharedRasterProperties). The folder is passed to reconstruction engines, unless the environment variable
// QRN_DL_ENV_PATH names another one.
struct IDeepLearningEnvironment : IUnknown {
    static constexpr Guid iid{"8DB82F8D-768F-4B67-939A-BF60600A317B"};
    static constexpr auto key = u"{8DB82F8D-768F-4B67-939A-BF60600A317B}";
    virtual HRESULT Reserved1() { return E_NOTIMPL; }
    virtual HRESULT get_Folder(BSTR* folder) = 0;
};

namespace classes {
// Answers IImageRegistration3, IImageOperation, IRasterCommandResults3.
inline constexpr Guid ImageRegistration{"3688D80C-3154-4719-958C-68C7FD9D976D"};
// Answers IStereoPairCommands.
inline constexpr Guid StereoPairCommands{"F19458C2-AA7C-4504-9CE8-BF660DA57BD1"};
// Answers IStereoPairTileCommands.
inline constexpr Guid StereoPairTileCommands{"3A26DD0B-7259-465F-9BB7-3F48CFFF3B39"};
}  // namespace classes

}  // namespace vexa
