// The properties of a colour correction that hosts set and read.
#pragma once

#include <vexa/color_correction.h>
#include <vexa/raster.h>
#include <vexa/table.h>

#include "platform/com/give.h"
#include "platform/com/object.h"

#include <algorithm>
#include <optional>

namespace vexa {

// The equality covers all fields, so a new field takes part in it by itself. whatToDo() instead
// names the fields it compares and has to be extended by hand; it leaves out contrast,
// addsContrast and sigmoid.
struct ColorSettings {
    int32_t matching = NoMatching, balance = NoBalance, surface = GridSurface, preStretch = NoPreStretch;
    double gamma = 1, lowClip = 0.05, highClip = 0.05;
    double contrast = 0;
    bool addsContrast = false;
    int32_t sigmoid = 0;
    bool isIncremental = false;
    std::string grouping;
    bool operator==(const ColorSettings&) const = default;
};

// Holds the properties for a class that derives from it and supplies drawingChanged(). Setters
// check a value before they store it where a range applies, so a refused value leaves the old one
// in place.
struct ColorSettingsPart : IRasterColorCorrection {
    OBJECT_PART(IRasterColorCorrection);

    HRESULT put_ColorMatchingMethod(int32_t value) override {
        const HRESULT chosen = choose(settings.matching, value, NoMatching);
        // This relies on the flags that the setters of balance and stretch keep. If the balance
        // comes from earlier corrections, choosing a matching method resets it to NoBalance. If
        // the host put it, before or after the matching method, it stays.
        if (settings.matching != NoMatching && !isBalanceChosen_) settings.balance = NoBalance;
        if (settings.matching != NoMatching && !isStretchChosen_) settings.preStretch = NoPreStretch;
        return chosen;
    }
    HRESULT get_ColorMatchingMethod(int32_t* value) override { return give(value, settings.matching); }
    HRESULT put_Balance(VARIANT_BOOL value) override {
        if (!value) return S_OK;
        // A method that is already set is kept, and BalanceLocally is only the fallback. Going
        // through put_BalanceMethod marks the balance as the host's choice, so a matching method
        // won't remove it.
        return put_BalanceMethod(settings.balance == NoBalance ? BalanceLocally : settings.balance);
    }
    HRESULT get_Balance(VARIANT_BOOL* value) override { return give(value, settings.balance != NoBalance); }
    HRESULT put_BalanceMethod(int32_t value) override {
        // Putting NoBalance also takes back the mark that the host has chosen a balance.
        return isBalanceChosen_ = value != NoBalance, choose(settings.balance, value, NoBalance);
    }
    HRESULT get_BalanceMethod(int32_t* value) override { return give(value, settings.balance); }
    PROPERTY(int32_t, ReservedNumber, reservedThreads_);
    // The value is in place before drawingChanged() runs, and the result of that call goes back to
    // the host.
    HRESULT put_MosaicStatsValue(double value) override { return settings.contrast = value, drawingChanged(); }
    HRESULT get_MosaicStatsValue(double* value) override { return give(value, settings.contrast); }
    HRESULT put_MosaicStatsOption(VARIANT_BOOL value) override {
        return settings.addsContrast = value != VARIANT_FALSE, drawingChanged();
    }
    HRESULT get_MosaicStatsOption(VARIANT_BOOL* value) override { return give(value, settings.addsContrast); }
    HRESULT put_SigmoidStrength(int32_t value) override {
        // Values out of range are moved to the nearest limit instead of being refused: 9 becomes 6
        // and -2 becomes 0.
        return settings.sigmoid = std::clamp(value, 0, 6), drawingChanged();
    }
    HRESULT get_SigmoidStrength(int32_t* value) override { return give(value, settings.sigmoid); }
    HRESULT put_SurfaceType(int32_t value) override { return choose(settings.surface, value, ThirdOrderSurface); }
    HRESULT get_SurfaceType(int32_t* value) override { return give(value, settings.surface); }
    HRESULT put_LowClipFraction(double value) override { return clip(settings.lowClip, value); }
    HRESULT get_LowClipFraction(double* value) override { return give(value, settings.lowClip); }
    HRESULT put_HighClipFraction(double value) override { return clip(settings.highClip, value); }
    HRESULT get_HighClipFraction(double* value) override { return give(value, settings.highClip); }
    HRESULT put_PreStretch(int32_t value) override {
        return isStretchChosen_ = value != NoPreStretch, choose(settings.preStretch, value, NoPreStretch);
    }
    HRESULT get_PreStretch(int32_t* value) override { return give(value, settings.preStretch); }
    HRESULT put_PreStretchGamma(double value) override {
        // Zero is accepted but keeps the present gamma. Negative values and not-a-number fail both
        // comparisons and give E_INVALIDARG.
        if (value > 0) settings.gamma = value;
        return value >= 0 ? S_OK : E_INVALIDARG;
    }
    HRESULT get_PreStretchGamma(double* value) override { return give(value, settings.gamma); }
    PROPERTY(VARIANT_BOOL, Incremental, settings.isIncremental);
    PROPERTY(BSTR, GroupingField, settings.grouping);
    PROPERTY(VARIANT_BOOL, UseTargetRaster, usesTarget_);
    PROPERTY(VARIANT_BOOL, FullRaster, isFull_);
    PROPERTY(VARIANT_BOOL, ProgressFinished, isFinished_);
    PROPERTY(VARIANT_BOOL, ShowProgress, showsProgress_);

    HRESULT get_TargetRasterOID(int32_t* id) override { return give(id, target_); }
    // Any negative id is stored as -1 and switches the target off, while 0 counts as a valid row
    // here. UseTargetRaster can later be changed on its own without losing the id.
    HRESULT put_TargetRasterOID(int32_t id) override { return target_ = std::max(id, -1), usesTarget_ = id >= 0, S_OK; }

    // Matching at ground points
    PROPERTY(int32_t, MatchingReferenceOID, reference_);
    // Getters that use giveIfAny return S_FALSE with a null object when nothing was set, so hosts
    // have to test for more than success.
    HRESULT get_MatchingTable(ITable** value) override { return giveIfAny(value, points_); }
    HRESULT putref_MatchingTable(ITable* value) override { return keep(points_, value); }
    HRESULT get_DEM(IRaster** value) override { return giveIfAny(value, ground_); }
    HRESULT putref_DEM(IRaster* value) override { return keep(ground_, value); }
    PROPERTY(VARIANT_BOOL, CorrectGeoid, correctsGeoid_);
    PROPERTY(VARIANT_BOOL, MatchTiePoints, matchesTiePoints_);
    PROPERTY(VARIANT_BOOL, ExcludeDark, excludesDark_);
    PROPERTY(VARIANT_BOOL, ExcludeBright, excludesBright_);
    PROPERTY(double, ZFactor, factor_);
    PROPERTY(double, ZOffset, offset_);
    HRESULT get_TargetColorRaster(IRaster** value) override { return giveIfAny(value, colors_); }
    HRESULT putref_TargetColorRaster(IRaster* value) override { return keep(colors_, value); }
    HRESULT putref_ReservedObject(IUnknown* object) override {
        // Null is ignored and the earlier object stays, unlike in the setters that replace what
        // they hold.
        if (object) reservedObject_ = Ref(object);
        return S_OK;
    }
    HRESULT putref_SourceMask(IUnknown* ids, IRaster* mask) override {
        // The ids and the mask are replaced together, so that a mask is never paired with the ids
        // of an earlier call.
        return maskIds_ = Ref(ids), mask_ = Ref(mask), S_OK;
    }

    // Workers
    HRESULT put_ThreadCount(int32_t value) override { return threads_ = value, isThreadCountTold_ = true, S_OK; }
    // Gives 1 until the host sets a count; isThreadCountTold_ tells such a default from a 1 that
    // the host asked for.
    HRESULT get_ThreadCount(int32_t* value) override { return give(value, threads_); }
    PROPERTY_OBJECT(IUnknown, ExecutorOptions, options_);

protected:
    virtual HRESULT drawingChanged() = 0;  // called when a display setting has changed, which is never stored

    ColorSettings settings;
    Ref<IRaster> mask_, colors_, ground_;
    Ref<IUnknown> maskIds_, options_, reservedObject_;
    Ref<ITable> points_;
    // A target_ of -1 stands for no target raster.
    int32_t target_ = -1, reference_ = -1, threads_ = 1, reservedThreads_ = 51;
    bool isThreadCountTold_ = false;  // otherwise all processors are used
    bool usesTarget_ = false, isFull_ = false, isFinished_ = false, showsProgress_ = false;
    bool correctsGeoid_ = false, matchesTiePoints_ = false, excludesDark_ = false, excludesBright_ = false;
    double factor_ = 1, offset_ = 0;

private:
    // A matching method replaces a balance or stretch that the host hasn't chosen, but earlier corrections had.
    bool isBalanceChosen_ = false, isStretchChosen_ = false;

    template<class I> static HRESULT giveIfAny(I** out, const Ref<I>& object) {
        const HRESULT given = give(out, object);
        // Only a successful call with a null object is turned into S_FALSE; error codes pass
        // through unchanged.
        return given == S_OK && !object ? S_FALSE : given;
    }
    // `last` is itself allowed, so it has to be the greatest constant of its enumeration.
    static HRESULT choose(int32_t& own, int32_t value, int32_t last) {
        if (value < 0 || value > last) return E_INVALIDARG;
        return own = value, S_OK;
    }
    static HRESULT clip(double& own, double value) {
        // The comparison is negated so that not-a-number is refused too. 0 clips nothing and is
        // allowed, 1 is not.
        if (!(value >= 0 && value < 1)) return E_INVALIDARG;
        return own = value, S_OK;
    }
};

}  // namespace vexa
