/*
 * Finds the functions in a dataset's chain that place an image and rewrites their arguments. A
 * walk over the chain hands each candidate's arguments to a callback, which returns false to let
 * the walk go on. For a geometric function the new heights and transform are worked out first,
 * then the old arguments are saved once, and only then are new ones written. A description
 * function gets a changed description instead. Reset and the lookup of the first transform read
 * the saved values, and the camera fit saves them too.
 */
#include "registration/base/apply_adjustment.h"

#include <vexa/camera.h>
#include <vexa/satellite.h>

#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/core/record.h"
#include "platform/function_rasters/chain_input.h"
#include "platform/function_rasters/foreach_dataset.h"
#include "platform/geometry/heights.h"
#include "platform/geometry/objects.h"
#include "platform/raster_store/path_tests.h"
#include "registration/base/compose_adjustment.h"
#include "registration/base/ground_heights.h"
#include "registration/base/sensor_view.h"
#include "xform/through.h"
#include "xform/transform_chain.h"

#include <functional>

namespace vexa {
namespace {

using Arguments = Ref<IRasterFunctionArguments>;
constexpr auto overwrites = "Overwrite";  // whether the function's transform replaces the raster's own

// A name that can't be read gives an empty value, just like one that was never set, so callers
// test for empty and needn't handle a failure.
Variant valueOf(const Arguments& arguments, const char* name) {
    Variant value;
    return failed(arguments->GetValue(Bstr(name), value.out())) ? Variant() : value;
}
// An empty value or a null object removes the argument. Thus a reset passes {} to delete one, and
// a null transform doesn't stay behind as an entry.
void put(const Arguments& arguments, const char* name, const Variant& value) {
    if (value.empty() || (value.type() == VT_UNKNOWN && !value.object())) check(arguments->Remove(Bstr(name)));
    else check(arguments->PutValue(Bstr(name), value));
}
// A missing height becomes noHeight, which callers test with isHeight. A missing flag, in the next
// function, counts as false.
double heightIn(const Arguments& arguments, const char* name) {
    const Variant value = valueOf(arguments, name);
    return value.empty() ? noHeight : value.as<double>();
}

bool flag(const Arguments& arguments, const char* name) {
    const Variant value = valueOf(arguments, name);
    return !value.empty() && value.as<bool>();
}
// Raises the overwrite marker but never lowers it: once a function has taken over the raster's own
// transform, later adjustments must still know that. Only a reset removes the marker.
void putPlace(const Arguments& arguments, const Ref<IGeodataXform>& xform, bool combines, bool inPlaceOfOwn) {
    put(arguments, "GeodataXform", Variant(xform));
    put(arguments, "CombineXform", combines);
    if (inPlaceOfOwn) put(arguments, overwrites, true);
}

// The arguments that an adjustment may change, and the names under which a reset finds their old values.
constexpr std::pair<const char*, const char*> savedArguments[]{
    {"GeodataXform", "_xf"}, {"CombineXform", "_combine"}, {"ConstantZ", "_z"}, {"ZOffset", "_zoffset"},
    {"MinimumZ", "_minz"},   {"MaximumZ", "_maxz"},        {"DEM", "_DEM"},     {"CorrectGeoid", "_geoid"}};
// The set of saved values lies under the first name. The second name is used inside that set and
// also directly among the function's arguments, so readers look in both places.
constexpr auto backup = "_rfa", oldXform = "_xf";

// Has to run before the first argument is changed. Values that are absent are left out of the set,
// which later tells restore to remove them.
void keep(const Arguments& arguments) {
    if (valueOf(arguments, backup).object() || valueOf(arguments, oldXform).object())
        return;  // the values from before the first adjustment stay
    const auto saved = create<IRasterFunctionArguments>(classes::RasterFunctionArguments);
    for (const auto& [name, as] : savedArguments)
        if (const Variant value = valueOf(arguments, name); !value.empty()) put(saved, as, value);
    put(arguments, backup, Variant(saved));
}
void restore(const Arguments& arguments, const Ref<IGeodataXform>& previousXform) {
    // Three states are told apart: a saved set, an old sensor transform without a set, and neither
    // of them.
    const Variant saved = valueOf(arguments, backup), xform = valueOf(arguments, oldXform);
    if (const Arguments values = saved.object<IRasterFunctionArguments>()) {
        // A name that isn't in the set yields an empty value here, and put then removes what the
        // adjustment had added, such as a DEM for an image that had none.
        for (const auto& [name, as] : savedArguments) put(arguments, name, valueOf(values, as));
    } else if (const auto sensor = xform.object<ISensorXform2>()) {
        // Without a set, the old heights are known only to the old sensor, so they are read from
        // it.
        double z = noHeight, offset = noHeight, minHeight = noHeight, maxHeight = noHeight;
        check(sensor->get_ConstantZ(&z));
        check(sensor->get_ZOffset(&offset));
        check(sensor->get_MinimumZ(&minHeight));
        check(sensor->get_MaximumZ(&maxHeight));
        put(arguments, "ConstantZ", z);
        put(arguments, "ZOffset", offset);
        put(arguments, "MinimumZ", minHeight);
        put(arguments, "MaximumZ", maxHeight);
        put(arguments, "DEM", {});
        put(arguments, "GeodataXform", xform);
    } else if (const auto now = valueOf(arguments, "GeodataXform").object<IGeodataXform>();
               flag(arguments, overwrites) || isAdjustment(now.get())) {
        // Nothing was saved, so the transform goes only if it replaced the raster's own or is an
        // adjustment by itself. Any other one belongs to the image and stays.
        put(arguments, "GeodataXform", {});
    }
    // A given transform wins over the restored one. It stands alone if it contains a sensor.
    // Otherwise it is combined with the raster's own transform.
    if (previousXform) putPlace(arguments, previousXform, !innerXform(previousXform.get(), ISensorXform::iid), false);
    // Comes last, since the steps above read these markers. With them gone, the next adjustment
    // saves a fresh set.
    for (const char* marker : {backup, oldXform, overwrites}) put(arguments, marker, {});
}

// The raster's own transform to the map, which a function may replace or continue; null when the raster lies in the map
// already.
Ref<IGeodataXform> placeOfInput(const Arguments& arguments) {
    const Variant input = FunctionInputs(arguments.get()).value("Raster");
    const auto dataset = datasetBehind(openedInput(input)).query<IGeoDataset2>();
    if (!dataset) fail(E_FAIL, "The function's raster doesn't tell where it lies.");
    Ref<IGeodataXform> xform;
    check(dataset->get_GeodataXform(xform.out()));
    return xform;
}

// Leaves one of the two rasters out by returning an array with just the other. detach passes the
// array's reference to the caller, who has to release it.
HRESULT giveInput(IPansharpeningFunctionArguments& sharpened, bool isFine, IArray** inputs) {
    Ref<IUnknown> raster;
    check(isFine ? sharpened.get_PanchromaticRaster(raster.out()) : sharpened.get_MultispectralRaster(raster.out()));
    Ref<IArray> one = newArray();
    check(one->Add(raster.get()));
    return *inputs = one.detach(), S_OK;
}

// Walks to the first function for which `work` returns true. With `ofEach`, does so in each raster that an image is
// made of.
class FirstMatchingFunction final : public ForeachOperator {
public:
    using Work = std::function<bool(const Arguments&)>;
    FirstMatchingFunction(Work work, int32_t inputs, bool ofEach)
        : work_(std::move(work)), inputs_(inputs), ofEach_(ofEach) {}

    // A single search ends with E_ABORT, which looks like a failure, so the result is checked only
    // if nothing matched or if the walk was meant to go on after a match.
    static bool in(IUnknown* dataset, int32_t inputs, Work work, bool ofEach = false) {
        FirstMatchingFunction walk(std::move(work), inputs, ofEach);
        const HRESULT result = ForeachDataset(dataset, walk);
        if (!walk.isDone_ || ofEach) check(result);
        return walk.isDone_;
    }
    HRESULT BeforeOperate(IUnknown* node) override {
        const Arguments arguments = functionOf(node).arguments;
        if (!arguments.query<IGeometricFunctionArguments>() && !arguments.query<IRasterDescriptionFunctionArguments>())
            return S_OK;
        if (!work_(arguments)) return S_OK;
        isDone_ = true;
        // E_ABORT ends the whole walk. S_FALSE isn't a failure, so the other rasters still get
        // their turn.
        return ofEach_ ? S_FALSE : E_ABORT;
    }
    HRESULT GetObjects(IRasterFunctionArguments* arguments, IArray** inputs) override {
        // The inputs of other functions, and of a pansharpening one when both parts are wanted,
        // come from the base class. Otherwise one part is hidden from the walk, so the functions
        // in it keep their arguments.
        const auto sharpened = queryAs<IPansharpeningFunctionArguments>(arguments);
        if (!sharpened || inputs_ == ApplyOptions::all) return ForeachOperator::GetObjects(arguments, inputs);
        return giveInput(*sharpened, inputs_ == ApplyOptions::panchromatic, inputs);
    }

private:
    const Work work_;
    const int32_t inputs_;
    const bool ofEach_;
    bool isDone_ = false;
};

// Whether heights count from sea level although their raster doesn't say so: this follows from the setting for the
// image's original elevation raster. What an earlier adjustment found out about its raster says nothing about another
// one.
bool areHeightsAboveSea(const Arguments& arguments, const Ref<IUnknown>& elevation) {
    // After a first adjustment the arguments describe the raster of that adjustment, so the
    // image's original setting has to come from the saved set, under its saved names.
    const Arguments saved = valueOf(arguments, backup).object<IRasterFunctionArguments>();
    const auto own = valueOf(saved ? saved : arguments, saved ? "_DEM" : "DEM").object();
    // With the flag set and own heights from a.tif, a.tif counts as above sea level and b.tif
    // doesn't. If the image had no elevation raster of its own, the flag alone decides.
    return flag(saved ? saved : arguments, saved ? "_geoid" : "CorrectGeoid") &&
           (!own || imagePathOf(own.get()) == imagePathOf(elevation.get()));
}

// The heights of the ground after an adjustment.
struct NewHeights {
    double z = noHeight, minHeight = noHeight, maxHeight = noHeight;
    Variant correctGeoid;
    // Whether the elevation raster covers the image. An image beside it would be invisible, and lies on a level plane
    // instead.
    bool areBelow = false;

    // Looks for a height in a fixed order: the elevation raster, the camera's average height, then
    // the given level. A later source is asked only if none before it gave a height. The arguments
    // are only read here, so they are unchanged if a step raises an error.
    NewHeights(const Arguments& arguments, const ApplyOptions& options, const Ref<IGeoDataset>& dataset) {
        const auto camera = options.xform.query<IFrameXform5>();
        const double oldHeight = heightIn(arguments, "ConstantZ");
        const double offset = heightIn(arguments, "ZOffset"),
                     nextOffset = isHeight(options.zOffset) ? options.zOffset : offset;
        if (options.elevation) {
            Ref<IEnvelope> extent;
            Ref<ISpatialReference> map, heights;
            if (dataset) check(dataset->get_Extent(extent.out())), check(dataset->get_SpatialReference(map.out()));
            if (const auto below = options.elevation.query<IGeoDataset>())
                check(below->get_SpatialReference(heights.out()));
            const SpatialReference system = systemOf(heights.get());
            // Next to a camera, heights are taken as ellipsoidal whatever the raster says. The
            // raster's vertical system and the image's old setting matter only without one.
            const bool isAboveEllipsoid = camera || hasEllipsoidalHeights(system),
                       aboveSea = !isAboveEllipsoid &&
                                  (system.verticalCode() != 0 || areHeightsAboveSea(arguments, options.elevation));
            // Stays empty when the stored flag already agrees, and store then leaves that alone.
            // For heights above the ellipsoid, false is written even if no flag was set.
            if (isAboveEllipsoid || aboveSea != flag(arguments, "CorrectGeoid")) correctGeoid = aboveSea;
            const Ref<IUnknown> sensor = camera ? Ref<IUnknown>(camera) : Ref<IUnknown>(dataset);
            const GroundScale scale{.offset = isHeight(nextOffset) ? nextOffset : 0,
                                    .aboveSea = aboveSea,
                                    .unit = sensor ? SensorView(sensor.get()).heightUnit() : 1};
            // No result means that the raster has no ground to offer here: areBelow stays false
            // and the sources below get their turn.
            if (const auto found =
                    GroundHeights::of(options.elevation.get(), boxOf(extent.get()), systemOf(map.get()), scale)) {
                z = found->mean;
                minHeight = found->minimum;
                maxHeight = found->maximum;
                areBelow = true;
            }
        }
        if (!isHeight(z) && camera) {
            double sensorOffset = noHeight;
            check(camera->get_AverageZ(&z));
            const auto sensor = camera.query<ISensorXform2>();
            check(sensor->get_ZOffset(&sensorOffset));
            check(sensor->get_MinimumZ(&minHeight));
            check(sensor->get_MaximumZ(&maxHeight));
            // An average of 300 with a sensor offset of -5 gives 295.
            if (isHeight(z) && isHeight(sensorOffset)) z += sensorOffset;
            // The camera's own limits are used if it has both. If not, the stored ones move with
            // the height: from 300 to 310, a range of 280 to 330 becomes 290 to 340. Without an
            // old height there is no shift to apply, which NAN tells moveRange.
            if (isHeight(z) && !(isHeight(minHeight) && isHeight(maxHeight)))
                moveRange(arguments, isHeight(oldHeight) ? z - oldHeight : NAN);
        }
        // A level is meant for images without an elevation raster, so it is ignored while one is
        // stored among the arguments.
        if (isHeight(options.level) && !isHeight(z) && valueOf(arguments, "DEM").empty()) {
            z = options.level;
            moveRange(arguments, isHeight(oldHeight) ? z - oldHeight : NAN);
        }
        if (isHeight(options.zOffset) && !isHeight(z) && isHeight(oldHeight)) {
            z = oldHeight;
            moveRange(arguments, options.zOffset - (isHeight(offset) ? offset : 0));
        }
    }
    // Writes just what was found. The limits go together or not at all, so an old minimum never
    // meets a new maximum.
    void store(const Arguments& arguments) const {
        if (isHeight(z)) put(arguments, "ConstantZ", z);
        if (isHeight(minHeight) && isHeight(maxHeight)) {
            put(arguments, "MinimumZ", minHeight);
            put(arguments, "MaximumZ", maxHeight);
        }
        if (!correctGeoid.empty()) put(arguments, "CorrectGeoid", correctGeoid);
    }

private:
    // If a limit or the shift is missing, both limits become noHeight, and store leaves the stored
    // range as it was.
    void moveRange(const Arguments& arguments, double by) {
        minHeight = heightIn(arguments, "MinimumZ");
        maxHeight = heightIn(arguments, "MaximumZ");
        if (isHeight(minHeight) && isHeight(maxHeight) && std::isfinite(by)) {
            minHeight += by;
            maxHeight += by;
        } else minHeight = maxHeight = noHeight;
    }
};

// Returns false before it has written anything, so the walk can try the next function. The new
// values are worked out from the old arguments before keep and the writes begin.
bool adjustGeometry(const Arguments& arguments, const ApplyOptions& options, const Ref<IGeoDataset>& dataset) {
    if (options.mode == ApplyOptions::reset) return restore(arguments, options.xform), true;
    Ref<IGeodataXform> currentXform = valueOf(arguments, "GeodataXform").object<IGeodataXform>(), next = options.xform;
    bool inPlaceOfOwn = flag(arguments, overwrites), combines = flag(arguments, "CombineXform");
    const NewHeights heights(arguments, options, dataset);
    const double ground = heights.areBelow ? heights.z : noHeight;
    if (options.mode == ApplyOptions::replace) {
        inPlaceOfOwn = true;
        combines = false;
    } else if (options.xform) {
        if (options.mode == ApplyOptions::beforeSensor) {
            // The function holds no transform to adjust, so the raster's own is taken, adjusted
            // and stored here in its place. If the function holds one without a sensor, the search
            // goes on to other functions.
            if (isIdentity(currentXform.get())) {
                currentXform = placeOfInput(arguments);
                inPlaceOfOwn = true;
            } else if (!innerXform(currentXform.get(), ISensorXform::iid)) return false;
            // The first adjustment of a photo drops its alignment. An alignment that was made after that still counts.
            if (!innerXform(currentXform.get(), IFrameXform5::iid) || !valueOf(arguments, backup).object())
                currentXform = withoutAlignment(currentXform, ground);
        }
        // A correction that is already stored isn't kept: the new one replaces it, so shifts of 7
        // and then 8 at the end give 8, not 15.
        if (isIdentity(currentXform.get()) || isCorrection(currentXform.get())) {
            combines = true;  // the correction is added to the raster's own transform
        } else {
            next = composeAdjustment(
                currentXform.get(), options.xform.get(),
                options.mode == ApplyOptions::beforeSensor ? AdjustmentPlace::beforeSensor : AdjustmentPlace::atEnd);
            // The composed transform already contains the raster's own, which would otherwise be
            // applied twice.
            if (inPlaceOfOwn) combines = false;
        }
    } else if (options.mode == ApplyOptions::beforeSensor && heights.areBelow) {
        // Images were aligned on a level plane. Its true height is known only after the adjustment.
        const bool isOwn = isIdentity(currentXform.get());
        if (isOwn) currentXform = placeOfInput(arguments);
        // next is null up to here, as no transform was given. It becomes null again if there was
        // no alignment to drop, and the stored transform then isn't touched.
        if (innerXform(currentXform.get(), IRPCXform::iid)) next = withoutAlignment(currentXform, ground);
        if (next == currentXform) next = nullptr;
        else if (next && isOwn) {
            inPlaceOfOwn = true;
            combines = false;
        }
    }

    // From here on arguments change, so the old ones are saved first. On a second adjustment this
    // does nothing.
    keep(arguments);
    // A raster that doesn't cover the image also removes the one stored before, rather than
    // leaving the old ground in use.
    if (options.elevation) put(arguments, "DEM", heights.areBelow ? Variant(options.elevation) : Variant());
    if (isHeight(options.zOffset)) put(arguments, "ZOffset", options.zOffset);
    heights.store(arguments);
    // With replace and no transform, this removes the stored transform. In other modes null leaves
    // it as it is.
    if (next || options.mode == ApplyOptions::replace) putPlace(arguments, next, combines, inPlaceOfOwn);
    return true;
}

bool adjustDescription(const Arguments& arguments, const ApplyOptions& options) {
    const auto descriptionArguments = arguments.query<IRasterDescriptionFunctionArguments>();
    Ref<IRasterInfo> description;
    check(descriptionArguments->get_RasterDescription(description.out()));
    if (options.mode == ApplyOptions::reset) {
        if (description && flag(arguments, overwrites))
            check(description.query<IRasterInfoEdit>()->putref_GeodataXform(nullptr));
        put(arguments, overwrites, {});
        return true;
    }
    if (!options.xform) return false;  // a description holds no heights
    // Starts from the input raster each time and not from the description, so a second adjustment
    // replaces the first instead of adding to it.
    Ref<IGeodataXform> currentXform = placeOfInput(arguments);
    if (options.mode == ApplyOptions::beforeSensor) currentXform = withoutAlignment(currentXform, noHeight);
    // The change goes into a copy, so the description that was read above keeps its transform.
    const auto newDescription = description ? copyOf(description) : create<IRasterInfo>(classes::RasterInfo);
    Ref<IGeodataXform> newXform = options.xform;
    // On replace, or where the raster has no transform of its own, the given one is stored as it
    // is.
    if (options.mode != ApplyOptions::replace && !isIdentity(currentXform.get())) {
        const bool isFirst = options.mode == ApplyOptions::beforeSensor;
        newXform = composeAdjustment(currentXform.get(), options.xform.get(),
                                     isFirst ? AdjustmentPlace::beforeSensor : AdjustmentPlace::atEnd);
    }
    check(newDescription.query<IRasterInfoEdit>()->putref_GeodataXform(newXform.get()));
    check(descriptionArguments->putref_RasterDescription(newDescription.get()));
    // Without this marker a reset would leave the new transform in the description.
    put(arguments, overwrites, true);
    return true;
}

}  // namespace

bool applyAdjustment(IUnknown* dataset, const ApplyOptions& options) {
    // In a pansharpened image the panchromatic raster has the sensor, and the colours follow it.
    const int32_t inputs = options.mode == ApplyOptions::beforeSensor && options.inputs == ApplyOptions::all
                               ? ApplyOptions::panchromatic
                               : options.inputs;
    const auto adjust = [&](const Arguments& arguments) {
        return arguments.query<IGeometricFunctionArguments>()
                   ? adjustGeometry(arguments, options, queryAs<IGeoDataset>(dataset))
                   : adjustDescription(arguments, options);
    };
    // The walk goes on after a match, so each image of a mosaic is adjusted. True means that at
    // least one function took the adjustment.
    return FirstMatchingFunction::in(dataset, inputs, adjust, true);
}

Ref<IGeodataXform> xformBeforeAdjustment(IUnknown* dataset) {
    Ref<IGeodataXform> firstXform;
    FirstMatchingFunction::in(dataset, ApplyOptions::panchromatic, [&](const Arguments& arguments) {
        const Arguments saved = valueOf(arguments, backup).object<IRasterFunctionArguments>();
        firstXform = valueOf(saved ? saved : arguments, oldXform).object<IGeodataXform>();
        // A saved set without a transform means that the function had none, so the image lay where
        // its raster placed it. Without any saved value the result stays null.
        if (saved && isIdentity(firstXform.get())) firstXform = placeOfInput(arguments);
        return true;
    });
    return firstXform;
}

void resectImage(IUnknown* dataset, IPointCollection* image, IPointCollection* map) {
    const bool found = FirstMatchingFunction::in(dataset, ApplyOptions::all, [&](const Arguments& arguments) {
        const bool isGeometric = !!arguments.query<IGeometricFunctionArguments>();
        Ref<IGeodataXform> imageXform =
            isGeometric ? valueOf(arguments, "GeodataXform").object<IGeodataXform>() : nullptr;
        const bool isInput = isIdentity(imageXform.get());
        // A stored transform is copied before the fit, so a failing Resect leaves the function's
        // arguments as they were.
        imageXform = isInput ? placeOfInput(arguments) : copyOf(imageXform);
        const auto sensor = innerXform<ISensorXform2>(imageXform.get());
        if (!sensor) fail(E_INVALIDARG, "The image has no sensor model.");
        check(sensor->Resect(image, map));
        if (!isGeometric) return adjustDescription(arguments, {.xform = imageXform, .mode = ApplyOptions::replace});
        keep(arguments);
        // A transform that came from the raster now replaces it and must not be combined with it.
        // One that was stored in the function keeps its flag.
        putPlace(arguments, imageXform, !isInput && flag(arguments, "CombineXform"), isInput);
        return true;
    });
    if (!found) fail(E_INVALIDARG, "No function gives the image a place.");
}

std::string imagePathOf(IUnknown* dataset) {
    struct ImageFileFinder final : ForeachOperator {
        HRESULT GetObjects(IRasterFunctionArguments* arguments, IArray** inputs) override {
            const auto sharpened = queryAs<IPansharpeningFunctionArguments>(arguments);
            if (!sharpened) return ForeachOperator::GetObjects(arguments, inputs);
            return giveInput(*sharpened, true, inputs);
        }
        HRESULT Operate(IUnknown* node) override {
            const auto image = queryAs<IRasterDataset>(node);
            // A node with a function is computed from other rasters. The first raster dataset
            // without one stands for the file and ends the walk.
            if (!image || functionOf(node).function) return S_OK;
            Bstr name;
            check(image->get_CompleteName(name.out()));
            // The name of a subdataset holds more than a path, so only the file's part is taken.
            path = IsSubDataset(name.str()) ? ExtractFileName(name.str()) : name.str();
            return E_ABORT;
        }
        std::string path;
    } first;
    // The walk ends with E_ABORT once a path is found, so its result counts only without one. An
    // empty path after a walk that didn't fail is a valid answer.
    if (const HRESULT result = ForeachDataset(dataset, first); first.path.empty()) check(result);
    return first.path;
}

}  // namespace vexa
