// The raster that callers read from. It can be aggregated by an object that completes it.
#include "platform/com/class_entry.h"
#include "raster/basic_raster.h"

namespace vexa {
namespace {

// Adds the analysis interfaces to the basic raster. The questions whether something is set look at
// the optional values in settings_, while the setters below write straight into place_ or the
// analysis values. Setting an extent here therefore doesn't itself fill settings_.extent.
class Raster final : public Object<Raster, BasicRaster, IRasterOption, IRasterAnalysisPrivate1, IRasterAnalysisPrivate2,
                                   ClonedByAsking<Raster>, IPersist> {
public:
    static constexpr Guid clsid = classes::Raster;
    static constexpr auto className = "Raster";
    static constexpr auto typeName = "";  // it has no text form; "Raster" in texts is a GenericRaster
    static constexpr bool raisesErrors = true;

    void takeFrom(IUnknown& other) { BasicRaster::takeFrom(other); }
    HRESULT GetClassID(Guid* classId) override { return give(classId, clsid); }

    // Options of rasters that are levels of a file; a plain list of bands has none.
    HRESULT PutOptionValue(VARIANT_BOOL*) override { return S_FALSE; }
    HRESULT PutOptionFlag(VARIANT_BOOL) override { return S_FALSE; }
    HRESULT DirectOperation(double*, double*) override { return S_FALSE; }

    // IRasterAnalysisPrivate1: the plain values, and whether somebody has set them.
    HRESULT get_Update(VARIANT_BOOL* update) override { return give(update, update_); }
    HRESULT get_IsSpatialReferenceSet(VARIANT_BOOL* set) override { return give(set, settings_.reference.has_value()); }
    HRESULT get_IsExtentSet(VARIANT_BOOL* set) override { return give(set, settings_.extent.has_value()); }
    HRESULT get_IsAnalysisExtentSet(VARIANT_BOOL* set) override {
        return give(set, settings_.analysisExtent.has_value());
    }
    HRESULT get_IsPixelWidthSet(VARIANT_BOOL* set) override { return give(set, settings_.analysisWidth.has_value()); }
    HRESULT get_IsPixelHeightSet(VARIANT_BOOL* set) override { return give(set, settings_.analysisHeight.has_value()); }
    PROPERTY(int32_t, ReferenceBandIndex, referenceBand_);
    // Exchanges the reference without projecting the numbers of the extent here. A caller that
    // sets both begins with the reference, as SetExtent reads its box in the one that is current.
    HRESULT SetSpatialReference(ISpatialReference* reference) override {
        return inTurn([&] { place_.reference = systemOf(reference), invalidate(); });
    }
    HRESULT SetExtent(IEnvelope* extent) override {
        return inTurn([&] {
            const Box2 box = boxIn(extent, newReference(place_.reference).get());
            // Tested before anything is assigned, so a refused box leaves the old extent in place.
            if (!isArea(box)) fail(E_FAIL, "The extent has no width or no height.");
            place_.extent = box;
            invalidate();
        });
    }
    HRESULT SetAnalysisExtent(IEnvelope* extent) override {
        return inTurn([&] { analysis().setExtent(boxIn(extent, newReference(place_.reference).get())); });
    }
    HRESULT SetAnalysisPixelWidth(double width) override {
        // The width has to be assigned first: setting the same extent once more lets setExtent
        // work with the new width. The height is not assigned here, so cells needn't be square.
        return inTurn([&] { analysis().width = width, analysis().setExtent(analysis().extent); });
    }
    HRESULT SetAnalysisPixelHeight(double height) override {
        return inTurn([&] { analysis().height = height, analysis().setExtent(analysis().extent); });
    }
    // The box tells where the size is converted. `extent` wins if both are given and is taken as
    // it stands; `area` is first brought into `from`. ProjectCellSize changes the local width and
    // height, so the results are written only once it has succeeded.
    HRESULT ConvertCellSize(ISpatialReference* from, ISpatialReference* to, IEnvelope* extent, double width,
                            double height, IEnvelope* area, double* newWidth, double* newHeight) override {
        if (!newWidth || !newHeight) return E_POINTER;
        if (!extent && !area) return E_FAIL;
        return guarded([&] {
            const Box2 box = extent ? boxOf(extent) : boxIn(area, from);
            if (!ProjectCellSize(width, height, systemOf(from), systemOf(to), box))
                fail(E_FAIL, "The cell size can't be brought into the other reference.");
            *newWidth = width;
            *newHeight = height;
        });
    }
    HRESULT GetSpatialReference(ISpatialReference** reference) override {
        return inTurn(
            [&] { return give(reference, place_.reference.isKnown() ? newReference(place_.reference) : nullptr); });
    }
    HRESULT GetExtent(IEnvelope** extent) override { return giveBox(place_.extent, extent); }
    // giveBox takes the turn again on the same thread, so renewing_ must be a mutex that allows
    // this. The outer turn is needed because analysis() is called before giveBox is entered.
    HRESULT GetAnalysisExtent(IEnvelope** extent) override {
        return inTurn([&] { return giveBox(analysis().extent, extent); });
    }
    HRESULT GetAnalysisPixelWidth(double* width) override {
        // A negative width is given as 0: -1 becomes 0, and 2.5 stays 2.5.
        return inTurn([&] { return give(width, std::max(analysis().width, 0.0)); });
    }
    HRESULT GetAnalysisPixelHeight(double* height) override {
        return inTurn([&] { return give(height, std::max(analysis().height, 0.0)); });
    }

    // IRasterAnalysisPrivate2: single rules by which the defaults are computed.
    HRESULT GetReferenceBandIndex(int32_t* index) override {
        return inTurn([&] { return give(index, referenceBandOf(bandTransforms())); });
    }
    HRESULT GetMaxBandCellSize(VARIANT_BOOL width, double* size) override {
        // True is -1 in a VARIANT_BOOL, so the flag is compared with 0 and not with 1.
        return evaluatedInTurn([&] { return give(size, largestCellSize(width != 0)); });
    }
    HRESULT GetBandsExtent(VARIANT_BOOL unite, IEnvelope** extent) override {
        return evaluatedInTurn(
            [&] { return give(extent, newEnvelope(bandsExtent(unite != 0), newReference(place_.reference).get())); });
    }
    HRESULT GetBandCellSize(IRasterBand* band, ISpatialReference* reference, VARIANT_BOOL width,
                            double* size) override {
        if (!band || !size) return E_POINTER;
        return inTurn([&] { return give(size, bandCellSize(band, systemOf(reference), width != 0)); });
    }
    HRESULT UpdateDefaults() override {
        return inTurn([&] {
            // With update_ off this succeeds and changes nothing. Otherwise the place is computed
            // from the bands and settings_; what the setters above wrote into place_ is not handed
            // over.
            if (update_) placeAnew(bands_, settings_, true);
        });
    }
    // Nothing to convert: every setting keeps the reference in which it was given.
    HRESULT UpdateExtent(ISpatialReference*) override { return UpdateDefaults(); }
    HRESULT UpdateAnalysisProperties(ISpatialReference*) override { return UpdateDefaults(); }
    // Ends the chain that evaluate() starts: if the outer object passes that query on to this one,
    // there is nothing left to do.
    HRESULT EvaluateSelf() override { return S_OK; }
    HRESULT Refresh() override { return BasicRaster::Refresh(); }

private:
    // Runs the body while holding renewing_. The lock is taken outside guarded, so it is still
    // held while a failure in the body becomes an HRESULT.
    template<class Body> HRESULT inTurn(Body&& body) {
        const std::lock_guard turn(renewing_);
        return guarded(std::forward<Body>(body));
    }
    // An object that aggregates this one may have to create its bands first.
    HRESULT evaluate() override {
        // Standing alone, the raster has nobody to ask. An outer object without the interface
        // counts as ready, and an error from one that has it goes back to the caller.
        if (!isAggregated()) return S_OK;
        const auto whole = queryAs<IRasterAnalysisPrivate2>(outerObject());
        return whole ? whole->EvaluateSelf() : S_OK;
    }
    // The box comes by reference, so GetExtent can name place_.extent without a lock: it is read
    // only once the turn is held. A box without area gives null instead of an envelope.
    HRESULT giveBox(const Box2& box, IEnvelope** extent) {
        return inTurn([&] {
            return give(extent, isArea(box) ? newEnvelope(box, newReference(place_.reference).get()) : nullptr);
        });
    }
};
REGISTER_CLASS(Raster);

}  // namespace
}  // namespace vexa
