// The object that hosts see: its settings, and a line for each operation. The work is done by free functions in the
// modules beside this one, each with its own copy of the settings.
#include <vexa/image_points.h>
#include <vexa/image_registration.h>
#include <vexa/pixel.h>
#include <vexa/raster.h>
#include <vexa/raster_dataset.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/numbers.h"
#include "platform/core/containers.h"
#include "platform/raster_core/block_planes.h"
#include "registration/adjustment/operations.h"
#include "registration/base/job.h"
#include "registration/base/registration_tables.h"
#include "registration/orientation/operations.h"
#include "registration/pairs/operations.h"
#include "registration/report/operations.h"
#include "registration/surfaces/operations.h"
#include "registration/tie_points/harris_correlator.h"
#include "registration/tie_points/operations.h"

#include <strings.h>

namespace vexa {
namespace {

// Each operation follows the same path: job() packs the settings, the parameters and the caller's
// cancel tracker, a free function does the work within guarded(), and the outcome becomes a result
// code or an object. Between calls the object keeps the settings, the parameters, where some
// operations leave "ReturnValues" for the host, and the map of the last block adjustment, which
// LoadBlockAdjustmentSolution needs.
class ImageRegistration final
    : public Object<ImageRegistration, IImageRegistration3, IImageOperation, IRasterCommandResults3> {
public:
    static constexpr Guid clsid = classes::ImageRegistration;
    static constexpr auto className = "ImageRegistration";
    static constexpr bool raisesErrors = true;

    // These properties go straight to the settings and don't appear among the parameters, so
    // GetParameter doesn't find a value that was put here.
    PROPERTY(int32_t, MatchMethod, settings_.matchMethod);
    PROPERTY(int32_t, GenerationMode, settings_.generationMode);
    PROPERTY(int32_t, ThreadCount, settings_.threads);
    PROPERTY_OBJECT(IUnknown, ServerObject, settings_.server);

    HRESULT get_Parameters(IPropertySet** parameters) override { return give(parameters, parameters_); }
    HRESULT putref_Parameters(IPropertySet* parameters) override {
        return guarded([&] {
            // Null gives an empty set, so that parameters_ is never null; other methods use it
            // without a test.
            parameters_ = parameters ? Ref(parameters) : newPropertySet();
            // A new set changes only the settings that it names. The others keep their values from
            // before, rather than going back to defaults.
            for (const char* name : {"SampleBlockSize", "SampleBlockCount", "CorrelatorName"})
                if (const Variant value = property(parameters, name); !value.empty()) follow(name, value);
        });
    }
    // Answers from the parameters and not from the settings, so it returns a value as it was put,
    // even one that follow() didn't accept.
    HRESULT GetParameter(BSTR name, VARIANT* value) override { return parameters_->GetProperty(name, value); }
    HRESULT SetParameter(BSTR name, VARIANT value) override {
        return guarded([&] {
            // The setting follows first, then the value is stored whether or not it made sense.
            // Apart from putref_Parameters, this is the one way by which a parameter reaches the
            // settings.
            follow(bstrToUtf8(name), Variant(value));
            return parameters_->SetProperty(name, value);
        });
    }

    // Operations run the commands that they make, so that none is ever left to be fetched here.
    HRESULT Next(IUnknown** result) override { return result ? *result = nullptr, S_FALSE : E_POINTER; }
    HRESULT Reserved() override { return E_NOTIMPL; }
    // Nothing is queued here either, so the answer is null and S_FALSE, the sign for the end of
    // the results.
    HRESULT NextResult(int32_t, IRasterCommandResult** result) override {
        return result ? *result = nullptr, S_FALSE : E_POINTER;
    }

// Defines one method for each kind of table: TABLE(Link, links) makes CreateLinkTable, which calls
// createTable with RegistrationTable::links. The unnamed BSTR of the interface is ignored. The
// static_assert at the end takes up the semicolon that follows each use.
#define TABLE(Name, kind)                                                                                             \
    HRESULT Create##Name##Table(IWorkspace* workspace, BSTR name, ISpatialReference* reference, BSTR, ITable** table) \
        override {                                                                                                    \
        return createTable(RegistrationTable::kind, workspace, name, reference, table);                               \
    }                                                                                                                 \
    static_assert(true)
    TABLE(FeaturePoint, featurePoints);
    TABLE(TiePoint, tiePoints);
    TABLE(Solution, solution);
    TABLE(SolutionPoint, solutionPoints);
    TABLE(Link, links);
    TABLE(PairCoverage, pairCoverage);
    TABLE(Coverage, coverage);
    TABLE(Orientation, orientation);
    TABLE(PairQuality, pairQuality);
#undef TABLE

    // Features, matches and tie points
    HRESULT ExtractFeaturePoints(IRaster* raster, IImageFeaturePoints** points) override {
        return guarded(points, [&] {
            // The parameter chooses between two ways. Without it the points are handed over as an
            // object; with it `points` gets nothing from this code, and the description of what
            // was extracted goes to "ReturnValues".
            if (!option(parameters_.get(), "ExtractNativeFeatures")) {
                const auto found = extractFeaturePoints(job(), raster);
                return found ? give(points, found) : S_FALSE;
            }
            Ref<IRasterDataset> dataset;
            // The native way works on a dataset, so a raster that can't name the one behind it is
            // refused with E_INVALIDARG.
            if (const auto whole = queryAs<IRaster2>(raster)) check(whole->get_RasterDataset(dataset.out()));
            if (!dataset) return E_INVALIDARG;
            // The host may name the image by the parameter "OID"; without it the id is -1.
            const auto found = extractNativeFeatures(job(), dataset.get(), property(parameters_.get(), "OID", -1));
            setProperty(parameters_.get(), "ReturnValues", Variant(found));
            // "ReturnValues" is set by now even if no point was found, so a host can read it after
            // S_FALSE as well.
            return property(found.get(), "PointCount", 0) > 0 ? S_OK : S_FALSE;
        });
    }
    HRESULT MatchFeaturePoints(IImageFeaturePoints* first, IImageFeaturePoints* second,
                               IImageMatchPoints** matches) override {
        // S_FALSE tells that nothing matched, as against an error; giveFound makes it of an empty
        // result.
        return giveFound(matches, [&] { return matchFeaturePoints(job(), first, second); });
    }
    HRESULT ComputeAllFeaturePoints(IUnknown* catalog, IQueryFilter* filter, ITable* mask, IQueryFilter* maskFilter,
                                    ITable* featurePoints, ITrackCancel* cancel) override {
        // The images that had to be left out are no error. They are listed in "ReturnValues",
        // which the host has to read before the next operation replaces it.
        return guarded(
            [&] { leftOut(computeAllFeaturePoints(job(cancel), catalog, filter, mask, maskFilter, featurePoints)); });
    }
    HRESULT MatchAllFeaturePoints(ITable* featurePoints, IQueryFilter* filter, ITable* tiePoints,
                                  ITrackCancel* cancel) override {
        // Works from the table of features alone and opens no catalog, so there is no list of
        // images left out.
        return guarded([&] { matchAllFeaturePoints(job(cancel), featurePoints, filter, tiePoints); });
    }
    HRESULT ComputeMatchPoints(IArray* datasets, IEnvelope* extent, ILongArray* imageIDs, IArray** featurePoints,
                               IArray** matchPoints) override {
        // The matches are required, the features optional. Whether they are wanted is passed on as
        // the last argument of computeMatchPoints.
        if (!matchPoints) return E_POINTER;
        return guarded([&] {
            const FoundPoints found = computeMatchPoints(job(), objectsOf<IUnknown>(datasets), extent,
                                                         valuesOf(imageIDs), featurePoints != nullptr);
            // Tested before anything is handed over, so that a caller never gets matches of just
            // some of the images.
            if (found.unreadable) fail(E_FAIL, "Some of the images can't be read.");
            // Given before the matches; if this fails, check raises and the matches aren't handed
            // over.
            if (featurePoints) check(give(featurePoints, found.features));
            return give(matchPoints, found.matches);
        });
    }
    HRESULT ComputeAllTiePoints(IUnknown* catalog, IQueryFilter* filter, ITable* mask, IQueryFilter* maskFilter,
                                ITable* featurePoints, ITable* tiePoints, ITrackCancel* cancel) override {
        return guarded([&] {
            // Unlike in the neighbouring methods the job is a named variable, which has to live
            // until computeAllTiePoints returns.
            Job own = job(cancel);
            leftOut(computeAllTiePoints(own, catalog, filter, mask, maskFilter, featurePoints, tiePoints));
        });
    }
    HRESULT ComputeControlPointMatches(IUnknown* catalog, IQueryFilter* filter, IUnknown* reference,
                                       ITable* featurePoints, ITable* tiePoints, ITrackCancel* cancel) override {
        return guarded([&] {
            // As in the other operations on a whole catalog, the images left out end up in
            // "ReturnValues".
            leftOut(computeControlPointMatches(job(cancel), catalog, filter, reference, featurePoints, tiePoints));
        });
    }

    HRESULT ComputeControlPoints(ITable* tiePoints, IUnknown* controlPoints, IUnknown* filter, BSTR heightField,
                                 BSTR tagField, IUnknown* elevation) override {
        return guarded([&] {
            // The interface has no cancel tracker here, so job() carries a null one. The braces
            // fill an options struct by position: the order must stay that of its members.
            computeControlPoints(job(), tiePoints, {controlPoints, filter, heightField, tagField, elevation});
        });
    }
    HRESULT ComputeCoverage(IUnknown* source, IQueryFilter* filter, ITable* tiePoints, ITable* coverage,
                            ITrackCancel* cancel) override {
        return guarded([&] { findCoverage(job(cancel), source, filter, tiePoints, coverage); });
    }
    HRESULT ComputePairCoverage(IUnknown* source, IQueryFilter* filter, ITable* mask, IQueryFilter* maskFilter,
                                ITable* tiePoints, double overlap, ITable* coverage, ITrackCancel* cancel) override {
        // The shorter form is the longer one with 4 for `images`. Changes belong in the longer
        // one, so that both keep agreeing.
        return ComputePairCoverage(source, filter, mask, maskFilter, tiePoints, overlap, 4, coverage, cancel);
    }
    HRESULT ComputePairCoverage(IUnknown* source, IQueryFilter* filter, ITable* mask, IQueryFilter* maskFilter,
                                ITable* tiePoints, double overlap, int32_t images, ITable* coverage,
                                ITrackCancel* cancel) override {
        return guarded([&] {
            findPairCoverage(job(cancel), source, filter, tiePoints, coverage, {mask, maskFilter, overlap, images});
        });
    }

    // Registration of single images, and tie points at given places
    HRESULT RegisterImagePair(IRaster* first, IRaster* second, IImageMatchPoints** matches) override {
        // A pair is a list with one other image, and so takes the same path as
        // RegisterImageToImages.
        return giveFound(matches, [&] { return registerImages(job(), first, {Ref<IUnknown>(second)}); });
    }
    HRESULT RegisterImageToImages(IRaster* first, IArray* others, IImageMatchPoints** matches) override {
        // A missing list is refused before objectsOf would read it. A null `matches` is left to
        // giveFound.
        if (matches && !others) return E_INVALIDARG;
        return giveFound(matches, [&] { return registerImages(job(), first, objectsOf<IUnknown>(others)); });
    }
    HRESULT DetectHarrisCorners(IUnknown* raster, IPoint* location, IImageFeaturePoint** corner) override {
        if (!corner) return E_POINTER;
        return guarded([&] {
            const auto found = detectCorner(job(), raster, location);
            // No corner is reported as -1. That is negative and thus a failure to callers that
            // test with FAILED, unlike the S_FALSE that other methods return when they find
            // nothing.
            return found ? give(corner, found) : static_cast<HRESULT>(0xFFFFFFFF);
        });
    }
    HRESULT MatchImagePatch(IRaster* pattern, IRaster* searched, IImageMatchPoints* matches) override {
        if (!pattern || !searched || !matches) return E_INVALIDARG;
        // Patches can be matched by two methods alone. With another MatchMethod nothing is tried
        // and `matches` stays untouched; S_FALSE says so, the same as for a patch that wasn't
        // found.
        if (settings_.matchMethod != LeastSquaresMatching && settings_.matchMethod != TemplateMatching) return S_FALSE;
        // `matches` comes from the caller and is handed on to be filled, which is why it must not
        // be null, in contrast to the usual result pointers.
        return guarded([&] { return matchImagePatch(job(), pattern, searched, matches) ? S_OK : S_FALSE; });
    }
    HRESULT RegisterRaster(IRaster* raster, IRaster* reference, BSTR mode, int32_t order, BSTR linkSource,
                           BSTR residualFile) override {
        // The reference may be null at this point; only the raster and the mode are required here.
        if (!raster || !mode) return E_INVALIDARG;
        return guarded([&] {
            // The text that registerRaster returns goes out as the error text, together with S_OK,
            // since the method has no parameter for it. A host can read it after success.
            setErrorText(S_OK, registerRaster(job(), Ref(raster), Ref(reference),
                                              {text(mode), order, text(linkSource), text(residualFile)}));
        });
    }
    HRESULT RemoveBlunders(IPointCollection* from, IPointCollection* to, int32_t order, double mostRMS,
                           IPointCollection** removed) override {
        // Cleared first, so that the caller holds null and no stale pointer if the work fails or
        // finds nothing.
        if (removed) *removed = nullptr;
        return guarded([&] {
            const auto found = removeBlunders(job(), from, to, order, mostRMS);
            // The caller may pass null for `removed` and learn from S_OK or S_FALSE alone whether
            // there is a result.
            if (removed && found) check(give(removed, found));
            return found ? S_OK : S_FALSE;
        });
    }
    HRESULT LocateTiePoints(IArray* images, ILongArray* ids, IPoint* anchor, IArray** tiePoints) override {
        // The arrays of the host become vectors here, so that locateTiePoints deals with plain
        // values. No tracker is passed, so the caller can't cancel it.
        return giveFound(tiePoints,
                         [&] { return locateTiePoints(job(), objectsOf<IUnknown>(images), valuesOf(ids), anchor); });
    }
    HRESULT LocateAnchorPoint(IArray* images, ILongArray* ids, ILongArray* pattern, IPoint* anchor, IPoint* checkPoint,
                              IArray** records) override {
        return giveFound(records, [&] {
            // The ids and the pattern are both lists of integers next to each other; swapping them
            // would compile and give wrong records.
            return locateAnchorPoint(job(), objectsOf<IUnknown>(images), valuesOf(ids), valuesOf(pattern), anchor,
                                     checkPoint);
        });
    }
    HRESULT LocateAllTiePoints(IUnknown* catalog, IQueryFilter* filter, IGCPSets* points,
                               IUnknown* tiePoints) override {
        return guarded([&] { locateAllTiePoints(job(), catalog, filter, points, tiePoints); });
    }
    HRESULT AlignMultispectralCamera(IUnknown* catalog, IQueryFilter* filter, ITrackCancel* cancel,
                                     IArray** results) override {
        // `results` comes last in this signature, after the tracker, while giveFound takes it
        // first.
        return giveFound(results, [&] { return alignCameraBands(job(cancel), catalog, filter); });
    }
    HRESULT ComputeAllImageSimilarity(IUnknown* catalog, IQueryFilter* filter, ITrackCancel* cancel,
                                      IPropertySet** similarity) override {
        return giveFound(similarity, [&] { return computeAllImageSimilarity(job(cancel), catalog, filter); });
    }
    HRESULT ComputeImageSimilarity(IName*, int32_t id, ITrackCancel* cancel, IPropertySet** similarity) override {
        // The name that the interface passes is ignored. The image is known by its id alone, and
        // whatever else the work needs has to come with the job, from the parameters.
        return giveFound(similarity, [&] { return computeImageSimilarity(job(cancel), id); });
    }
    HRESULT ExportImageChips(IUnknown* catalog, IQueryFilter* filter, IGCPSets* points, BSTR folder, int32_t size,
                             ITrackCancel* cancel, IDoubleArray** records) override {
        // The folder is required, and chips need a size of at least one pixel: 0 and negative
        // sizes are refused before any work.
        if (!points || !folder || !records || size < 1) return E_INVALIDARG;
        return giveFound(records, [&] {
            // The numbers are wrapped in an array object, as giveFound hands over objects only.
            return newDoubleArray(exportImageChips(job(cancel), catalog, filter, points, text(folder), size));
        });
    }

    // Networks of images
    HRESULT ComputeTiePointLinks(ITable* tiePoints, IQueryFilter* filter, ITable* links,
                                 ITrackCancel* cancel) override {
        // The links go into a table of the caller's, so there is nothing to hand back but success
        // or failure.
        return guarded([&] { linkTiePoints(job(cancel), tiePoints, filter, links); });
    }
    HRESULT FilterTiePoints(IUnknown* source, IQueryFilter* filter, ITable* points, int32_t order,
                            ITrackCancel* cancel) override {
        return guarded([&] { filterTiePoints(job(cancel), source, filter, points, order); });
    }
    HRESULT ExcludeImagesByOverlap(IUnknown* source, IQueryFilter* filter, double overlap, ITrackCancel* cancel,
                                   IStringArray** names) override {
        // Excluding no image counts as plain success here, S_OK, whereas the two methods that
        // exclude by coverage and by RMS return S_FALSE then. Hosts may tell the cases apart by
        // it, so the difference has to stay.
        return giveExcluded(names, S_OK, [&] { return excludeOverlapping(job(cancel), source, filter, overlap); });
    }
    HRESULT ComputeStripsAndKappa(IUnknown* source, IQueryFilter* filter, IUnknown* tiePoints, IUnknown* orientations,
                                  ITrackCancel* cancel) override {
        return guarded([&] { findStripsAndKappa(job(cancel), source, filter, tiePoints, orientations); });
    }
    HRESULT ExcludeImagesByCoverage(IUnknown* source, IQueryFilter* filter, double least, ITable* coverage,
                                    ITable* orientations, ITrackCancel* cancel, IStringArray** names) override {
        // S_FALSE means that no image was covered worse than `least` allows; `names` then gets an
        // empty list.
        return giveExcluded(names, S_FALSE, [&] {
            return excludePoorlyCovered(job(cancel), source, filter, least, coverage, orientations);
        });
    }
    HRESULT ExcludeImagesByRMS(IUnknown* source, IQueryFilter* filter, double most, ITable* solution,
                               ITrackCancel* cancel, IStringArray** names) override {
        // As with the coverage, S_FALSE says that no image had to go. `most` is an upper limit
        // here, while `least` above is a lower one.
        return giveExcluded(names, S_FALSE,
                            [&] { return excludePoorlyAdjusted(job(cancel), source, filter, most, solution); });
    }
    HRESULT UpdateCellSizeRanges(IUnknown* source, IQueryFilter* filter, ITable* solution,
                                 ITrackCancel* cancel) override {
        return guarded([&] { updateCellSizes(job(cancel), source, filter, solution); });
    }
    HRESULT EstimateInitialOrientation(IUnknown* source, int32_t mode, IQueryFilter* filter, IUnknown* tiePoints,
                                       IUnknown* orientations, ITrackCancel* cancel) override {
        // The result of estimateOrientation becomes that of the method, so it can report more than
        // success. Dropping the inner return would turn such results into S_OK.
        return guarded([&] { return estimateOrientation(job(cancel), source, mode, filter, tiePoints, orientations); });
    }
    HRESULT CalibrateCameraParameters(IUnknown* source, int32_t mode, IQueryFilter* filter, IUnknown* tiePoints,
                                      IUnknown* orientations, ITrackCancel* cancel) override {
        // Takes the same arguments as EstimateInitialOrientation and also passes on the result of
        // the work.
        return guarded([&] { return calibrateCameras(job(cancel), source, mode, filter, tiePoints, orientations); });
    }
    HRESULT CheckExteriorOrientation(IUnknown* source, IUnknown*, IQueryFilter* filter, ITrackCancel* cancel) override {
        // The second argument of the interface is ignored; the check works from the source and the
        // filter.
        return guarded([&] { checkOrientation(job(cancel), source, filter); });
    }
    HRESULT DetectTiePointBlunders(IUnknown* source, IQueryFilter* filter, IUnknown* tiePoints,
                                   ITrackCancel* cancel) override {
        // The result of detectBlunders is passed on as it is.
        return guarded([&] { return detectBlunders(job(cancel), source, filter, tiePoints); });
    }
    HRESULT AddElevationControlPoints(IUnknown* source, IQueryFilter* filter, ITrackCancel* cancel, ITable* points,
                                      IUnknown* elevation, double accuracy) override {
        // The tracker stands in the middle of the interface's arguments but goes into the job, so
        // the order of the arguments differs between the two calls.
        return guarded([&] { addElevationControl(job(cancel), source, filter, points, elevation, accuracy); });
    }
    HRESULT SelectCandidateImages(IUnknown* source, IQueryFilter* filter, ITrackCancel* cancel,
                                  double mostTilt) override {
        return guarded([&] { selectCandidates(job(cancel), source, filter, mostTilt); });
    }
    HRESULT EstimateCellSize(IUnknown* source, IQueryFilter* filter, ITable* solutionPoints, BSTR options,
                             IPnt** size) override {
        // The two sides of the cell travel as an IPnt, the width as its x and the height as its y.
        return giveFound(size, [&] {
            const CellSize found = estimateCellSize(job(), source, filter, solutionPoints, text(options));
            return newPnt(found.width, found.height);
        });
    }

    // Adjustments
    HRESULT ComputeBlockAdjustment(IUnknown* catalog, IQueryFilter* filter, ITable* points, IQueryFilter* pointFilter,
                                   BSTR type, BSTR options, ITable* solution, ITable* solutionPoints,
                                   IPropertySet* messages, ITrackCancel* cancel) override {
        // The form without tables for orientation and quality passes null for both, and leaves the
        // rest to the longer one.
        return ComputeBlockAdjustment(catalog, filter, points, pointFilter, nullptr, type, options, solution,
                                      solutionPoints, nullptr, messages, cancel);
    }
    HRESULT ComputeBlockAdjustment(IUnknown* catalog, IQueryFilter* filter, ITable* points, IQueryFilter* pointFilter,
                                   ITable* orientation, BSTR type, BSTR options, ITable* solution,
                                   ITable* solutionPoints, ITable* quality, IPropertySet* messages,
                                   ITrackCancel* cancel) override {
        return guarded([&] {
            // Made anew for each adjustment and held until computeBlockAdjustment has returned, as
            // that gets a mere reference.
            const auto engines = create<IBlockAdjustmentEngineManager>(classes::BlockAdjustmentEngineManager);
            // The map is kept for LoadBlockAdjustmentSolution. An adjustment that raises an error
            // or is cancelled doesn't get as far as the assignment, so the map of the one before
            // it stays.
            solvedMap_ = computeBlockAdjustment(
                job(cancel), *engines, {catalog, filter, points, pointFilter, orientation, text(type)},
                AdjustmentOptions(text(options)), {solution, solutionPoints, quality, messages});
        });
    }
    HRESULT ApplyAdjustment(IUnknown* catalog, IQueryFilter* filter, int32_t mode, ITable* solution,
                            ITrackCancel* cancel) override {
        // The shorter form has no points, elevation or tie points and passes null for them, with
        // -9999 as the offset in height.
        return ApplyAdjustment(catalog, filter, mode, solution, nullptr, nullptr, -9999, nullptr, nullptr, cancel);
    }
    HRESULT ApplyAdjustment(IUnknown* catalog, IQueryFilter* filter, int32_t mode, ITable* solution,
                            ITable* solutionPoints, IUnknown* elevation, double zOffset, IUnknown*, ITable* tiePoints,
                            ITrackCancel* cancel) override {
        return guarded([&] {
            // The unnamed argument between the offset and the tie points is ignored. Images to
            // which the solution couldn't be applied are listed in "ReturnValues".
            leftOut(applyAdjustment(job(cancel),
                                    {catalog, filter, mode, solution, solutionPoints, elevation, zOffset, tiePoints}));
        });
    }
    HRESULT ApplyAdjustmentXform(IUnknown* dataset, IUnknown* xform, int32_t mode, IUnknown* elevation,
                                 double zOffset) override {
        // Works on a single dataset with a transformation that the caller has, so no tables are
        // involved. The result of the work is passed on.
        return guarded([&] { return applyAdjustmentXform(job(), dataset, xform, mode, elevation, zOffset); });
    }
    HRESULT LoadBlockAdjustmentSolution(BSTR path, BSTR type, BSTR options, ITable* solution, ITable* solutionPoints,
                                        ITable* quality, IPropertySet* messages, ITrackCancel* cancel) override {
        return guarded([&] {
            // solvedMap_ comes from the last ComputeBlockAdjustment of this same object; in a new
            // object it is still a default SpatialReference. The tracker is passed by itself
            // instead of a job, so neither settings nor parameters have a say here.
            loadSolution(text(path), text(type), AdjustmentOptions(text(options)), solvedMap_,
                         {solution, solutionPoints, quality, messages}, cancel);
        });
    }

    // Stereo pairs, surfaces and shapes
    HRESULT ComputeStereoPairs(IUnknown* mosaic, IQueryFilter* filter, double minimumAngle, double maximumAngle,
                               double minimumOverlap, double minimumQuality, double maximumDiffGSD,
                               double maximumDiffOP, BSTR groupField, VARIANT_BOOL sameDirection,
                               ITrackCancel* cancel) override {
        return guarded([&] {
            // The limits are filled in by position, and six of them are doubles in a row: a
            // swapped pair would compile. Any value but 0 counts as true for `sameDirection`, as
            // VARIANT_TRUE is -1.
            computeStereoPairs(job(cancel), mosaic, filter,
                               {minimumAngle, maximumAngle, minimumOverlap, minimumQuality, maximumDiffGSD,
                                maximumDiffOP, text(groupField), sameDirection != 0});
        });
    }
    HRESULT GenerateDSM(IUnknown* mosaic, IQueryFilter* filter, BSTR folder, BSTR name, ISpatialReference* reference,
                        double cellSize, BSTR method, double coverage, double minimumArea, double minimumQuality,
                        double maximumDiffGSD, double maximumDiffOP, BSTR options, ITrackCancel* cancel) override {
        // The options are shared by the five surface stages and filled in by position. This one
        // has no width, height or object size, so 0, 0 and nullopt hold their places for the
        // members after them.
        return surfaceStage(
            "GenerateDSM", cancel,
            {mosaic, filter, text(folder), text(name), reference, cellSize, optional(options), 0, 0, text(method),
             std::nullopt, coverage, minimumArea, minimumQuality, maximumDiffGSD, maximumDiffOP});
    }
    HRESULT FuseDSM(IUnknown* mosaic, IQueryFilter* filter, BSTR folder, BSTR name, ISpatialReference* reference,
                    double cellSize, double width, double height, BSTR options, ITrackCancel* cancel) override {
        // The list ends with the height; the members after it keep the defaults of SurfaceOptions.
        return surfaceStage(
            "FuseDSM", cancel,
            {mosaic, filter, text(folder), text(name), reference, cellSize, optional(options), width, height});
    }
    HRESULT FilterDSM(IUnknown* mosaic, IQueryFilter* filter, BSTR folder, BSTR name, ISpatialReference* reference,
                      double cellSize, double objectSize, double width, double height, BSTR options,
                      ITrackCancel* cancel) override {
        // The empty text stands in the place of the method, so that the object size lands in the
        // member after it. GenerateDSM leaves that one empty.
        return surfaceStage("FilterDSM", cancel,
                            {mosaic, filter, text(folder), text(name), reference, cellSize, optional(options), width,
                             height, "", objectSize});
    }
    HRESULT InterpolateDSM(BSTR name, IWorkspace* workspace, IUnknown* points, double cellWidth, double cellHeight,
                           double minimumZ, double maximumZ, double maximumResidual, IEnvelope* extent, IUnknown* fill,
                           VARIANT_BOOL terrain, BSTR interpolation, int32_t filter, ITrackCancel* cancel,
                           IDataset** result) override {
        // The same as the form with a mask, given null for it.
        return InterpolateDSMWithMask(name, workspace, points, cellWidth, cellHeight, minimumZ, maximumZ,
                                      maximumResidual, extent, fill, terrain, interpolation, filter, nullptr, cancel,
                                      result);
    }
    HRESULT InterpolateDSMWithMask(BSTR name, IWorkspace* workspace, IUnknown* points, double cellWidth,
                                   double cellHeight, double minimumZ, double maximumZ, double maximumResidual,
                                   IEnvelope* extent, IUnknown* fill, VARIANT_BOOL terrain, BSTR interpolation,
                                   int32_t filter, IUnknown* mask, ITrackCancel* cancel, IDataset** result) override {
        return giveFound(result, [&] {
            // The texts and the flag are converted here, and the surface comes back as a dataset.
            // Without one, giveFound returns S_FALSE.
            return interpolateSurface(
                job(cancel), {text(name), workspace, points, cellWidth, cellHeight, minimumZ, maximumZ, maximumResidual,
                              extent, fill, terrain != 0, text(interpolation), filter, mask});
        });
    }
    HRESULT ComputeZOffset(ITable* solutionPoints, double height, double* offset, double* residual) override {
        // Needs neither settings nor parameters, hence no job. The pointers for the offset and the
        // residual go on to computeZOffset, whose result is passed on.
        return guarded([&] { return computeZOffset(solutionPoints, height, offset, residual); });
    }
    HRESULT TextureDSM(IUnknown* mosaic, IQueryFilter* filter, BSTR folder, BSTR name, ISpatialReference* reference,
                       double cellSize, double width, double height, BSTR options, ITrackCancel* cancel) override {
        // Takes the same terms as FuseDSM; the name of the stage is what tells them apart.
        return surfaceStage(
            "TextureDSM", cancel,
            {mosaic, filter, text(folder), text(name), reference, cellSize, optional(options), width, height});
    }
    HRESULT GenerateMesh(IUnknown* mosaic, IQueryFilter* filter, BSTR folder, BSTR name, ISpatialReference* reference,
                         double cellSize, double width, double height, double coverage, double minimumArea,
                         double minimumQuality, double maximumDiffGSD, double maximumDiffOP, BSTR options,
                         ITrackCancel* cancel) override {
        // Has a width and a height as well as the limits for pairs, but neither a method nor an
        // object size: the empty text and nullopt keep the five limits in their places.
        return surfaceStage(
            "GenerateMesh", cancel,
            {mosaic, filter, text(folder), text(name), reference, cellSize, optional(options), width, height, "",
             std::nullopt, coverage, minimumArea, minimumQuality, maximumDiffGSD, maximumDiffOP});
    }
    HRESULT ComputeDepthMaps(IUnknown* source, IQueryFilter* filter, ITable* tiePoints, ITable* solutionPoints,
                             BSTR options, ITrackCancel* cancel) override {
        // Here null options become a text like any other, whereas the surface stages keep apart
        // whether options were given.
        return guarded(
            [&] { computeDepthMaps(job(cancel), source, filter, tiePoints, solutionPoints, text(options)); });
    }
    HRESULT RemoveDepthMaps(IUnknown* source, IQueryFilter* filter, BSTR, ITrackCancel* cancel) override {
        // The unnamed text of the interface is ignored: what is removed depends on the source and
        // the filter, and on the job.
        return guarded([&] { removeDepthMaps(job(cancel), source, filter); });
    }
    HRESULT ProjectImageShapes(IUnknown* shapes, IQueryFilter* filter, VARIANT* images, IUnknown* elevation,
                               IUnknown* output) override {
        // Tested first because the pointer is followed below to copy the variant.
        if (!images) return E_INVALIDARG;
        return guarded([&] { projectImageShapes(shapes, filter, Variant(*images), elevation, output); });
    }

    // Texts for other programs
    HRESULT OutputEOIOParameters(IUnknown* source, IQueryFilter* filter, BSTR path, ITrackCancel* cancel,
                                 VARIANT folder, VARIANT extension, VARIANT prefix, VARIANT zeroCalibration) override {
        return guarded([&] {
            // Holds only for a 16-bit integer of -1. An argument that the host omits has another
            // type and so leaves it off.
            const bool without = zeroCalibration.vt == VT_I2 && zeroCalibration.i2 == -1;
            exportOrientations(job(cancel), source, filter, text(path), naming(folder, extension, prefix), without);
        });
    }
    HRESULT OutputSensorModels(IUnknown* source, IQueryFilter* filter, BSTR path, ITrackCancel* cancel, VARIANT folder,
                               VARIANT extension, VARIANT prefix) override {
        // The three naming arguments are optional and treated as in OutputEOIOParameters.
        return guarded(
            [&] { exportSensorModels(job(cancel), source, filter, text(path), naming(folder, extension, prefix)); });
    }

private:
    // An operation that its caller cancels ends with E_ABORT.
    template<class Body> HRESULT guarded(Body&& body) noexcept {
        // Hides the method of the same name in Object, so that bodies in this class run within
        // cancellable(), inside the handler that turns exceptions into results. Calling
        // Object::guarded directly would leave out the handling of cancelling.
        return Object::guarded([&] { return cancellable(body); });
    }
    // The same for methods that hand over an object; the base gets the result pointer too.
    template<class Result, class Body> HRESULT guarded(Result** result, Body&& body) noexcept {
        return Object::guarded(result, [&] { return cancellable(body); });
    }
    // Hands over the object that `work` returns. The result is S_FALSE when there is none.
    template<class Result, class Work> HRESULT giveFound(Result** result, Work&& work) {
        return guarded(result, [&] {
            const auto found = work();
            // `found` has to be something that can be tested like a pointer. Errors don't come
            // this way: they are raised by `work` and handled by guarded.
            return found ? give(result, found) : S_FALSE;
        });
    }
    // Built anew for each call, so a setting that is changed afterwards counts from the next
    // operation on.
    Job job(ITrackCancel* cancel = nullptr) const { return {settings_, parameters_, cancel}; }
    static std::string text(BSTR value) { return bstrToUtf8(value); }
    // Keeps a null BSTR apart from an empty one: null becomes nullopt, for options that weren't
    // given, and an empty string remains a value.
    static std::optional<std::string> optional(BSTR value) { return value ? std::optional(text(value)) : std::nullopt; }
    // The common path of GenerateDSM, FuseDSM, FilterDSM, TextureDSM and GenerateMesh. The stage
    // is chosen by name, so the text must be one that runSurfaceStage knows.
    HRESULT surfaceStage(const char* stage, ITrackCancel* cancel, const SurfaceOptions& terms) {
        return guarded([&] { return runSurfaceStage(job(cancel), stage, terms); });
    }

    static ImageNaming naming(const VARIANT& folder, const VARIANT& extension, const VARIANT& prefix) {
        // These arguments are optional for hosts. One that is omitted, or isn't a string, becomes
        // an empty text instead of an error.
        const auto text = [](const VARIANT& value) { return value.vt == VT_BSTR ? bstrToUtf8(value.text) : ""; };
        return {text(folder), text(extension), text(prefix)};
    }

    // `none` is the result when no image was excluded.
    template<class Exclude> HRESULT giveExcluded(IStringArray** names, HRESULT none, Exclude&& exclude) {
        return guarded([&] {
            const std::vector<std::string> excluded = exclude();
            // The list is handed over even if it is empty. detach passes the reference on to the
            // caller, who has to release it; with a null `names` only the result tells the
            // outcome.
            if (names) *names = newStringArray(excluded).detach();
            return excluded.empty() ? none : S_OK;
        });
    }
    void leftOut(const Ref<IPropertySet>& images) {
        // Written even if there are no such images: the empty value replaces what an earlier
        // operation left, which a host would otherwise take for the outcome of this one.
        setProperty(parameters_.get(), "ReturnValues", images ? Variant(images) : Variant());
    }

    // Some parameters are settings as well. A value that makes no sense stays among the parameters, and the setting
    // keeps its value.
    void follow(const std::string& name, const Variant& value) {
        // Names are compared without regard to case, so "sampleblocksize" works too.
        const auto is = [&](const char* wanted) { return strcasecmp(name.c_str(), wanted) == 0; };
        if (is("CorrelatorName")) {
            // The present correlator goes along as the one to fall back on.
            settings_.correlator = correlatorNamed(value.text(), settings_.correlator);
        } else if (is("SampleBlockSize") || is("SampleBlockCount")) {
            int64_t number = 0;
            // Numbers may come as text, as "12" does. They are read into 64 bits and then
            // compared, so that 3000000000 is refused instead of wrapping around; 0 and negative
            // numbers are refused as well.
            if ((value.isNumber() || value.type() == VT_BSTR) && readInteger(value.text(), number) && number > 0 &&
                number <= INT32_MAX)
                (is("SampleBlockSize") ? settings_.sampleBlockSize : settings_.sampleBlockCount) =
                    static_cast<int32_t>(number);
        }
    }
    HRESULT createTable(RegistrationTable kind, IUnknown* workspace, BSTR name, ISpatialReference* reference,
                        ITable** table) {
        // Where all methods made by the macro TABLE end up; they differ in nothing but `kind`.
        return giveFound(table, [&] { return createRegistrationTable(kind, workspace, text(name), reference); });
    }

    // Changed by the properties and by follow(); operations get it through job().
    JobSettings settings_;
    // Never null: it starts as an empty set, and putref_Parameters replaces null by another.
    Ref<IPropertySet> parameters_ = newPropertySet();
    SpatialReference solvedMap_;  // the map of the last adjustment
};
REGISTER_CLASS(ImageRegistration);

}  // namespace
}  // namespace vexa
