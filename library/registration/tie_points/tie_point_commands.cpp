// Makes the commands that look for tie points: one for each block that is compared in several images, or for each pair
// of feature sets in a table.
#include <vexa/image_points.h>
#include <vexa/image_registration.h>
#include <vexa/mosaic.h>

#include "command/args.h"
#include "command/batcher.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/text.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/core/properties_in.h"
#include "platform/core/trace.h"
#include "platform/geometry/objects.h"
#include "platform/tables/objects.h"
#include "registration/base/records.h"
#include "registration/tie_points/catalog_survey.h"
#include "registration/tie_points/planner.h"
#include "registration/tie_points/stored_features.h"

#include <algorithm>

namespace vexa {
namespace {

// A row of the mask table, read by planBlocks. The image is optional, since a row may leave it
// empty.
struct MaskRow {
    int32_t mask = 0;
    std::optional<int32_t> image;
    void fields(auto& a) { a("Mask", mask), a("ImageID", image); }
};

// Init replaces other spellings of this name by this one, so that the rest of the class can
// compare with ==, which heeds case.
constexpr auto matchingCommand = "ComputeMatchPoints";

// Turns a catalog into a stream of commands. Init decides on the source: a raster catalog gives a
// plan of blocks, another feature class gives pairs of stored feature sets. Next then hands out
// commands, which Batcher makes from the items of nextBlock or nextPair, until it returns S_FALSE.
// Each item has its own copy of the pattern with the values for one command added.
class TiePointCommands final : public Object<TiePointCommands, ITiePointCommands, ILeftOut> {
public:
    static constexpr Guid clsid = classes::TiePointCommands;
    static constexpr auto className = "TiePointCommands";
    static constexpr bool raisesErrors = true;

    // These are to be set before Init, which makes the plan from them. The block size is read
    // again for each command, so a change in between would make commands differ from the plan.
    PROPERTY(int32_t, SampleBlockCount, blockCount_);
    PROPERTY(int32_t, SampleBlockSize, blockSize_);
    PROPERTY(int32_t, BlockSelectionMode, mode_);
    PROPERTY(int32_t, MinimumMatchBlocks, enoughMatched_);
    HRESULT get_ResolutionFactor(double* factor) override { return give(factor, factor_); }
    // The comparison is also false for NaN, so that is refused like values below 1, and the former
    // factor stays.
    HRESULT put_ResolutionFactor(double factor) override { return factor >= 1 ? factor_ = factor, S_OK : E_INVALIDARG; }
    HRESULT get_LeftOut(IPropertySet** images) override { return give(images, survey_.reasonsByID); }
    // Lets the caller report an image that has matched while commands are still being fetched.
    // Without a plan, as for feature sets, the report is ignored and still succeeds.
    HRESULT AddMatchedBlock(int32_t image) override {
        if (plan_) plan_->addMatched(image);
        return S_OK;
    }

    // Can be called again to start over. The former plan, feature sets and waiting commands are
    // dropped before new ones are made, so that Next returns E_FAIL if planning fails, rather than
    // going on with the old source.
    HRESULT Init(BSTR name, IPropertySet* pattern, IFeatureClass* catalog, IQueryFilter* filter, IUnknown* mask,
                 IQueryFilter* maskFilter) override {
        if (!name || !*name || !catalog) return E_INVALIDARG;
        return guarded([&] {
            name_ = bstrToUtf8(name);
            if (equalNoCase(name_, matchingCommand)) name_ = matchingCommand;
            // A copy, because values are changed below and the caller's set must stay as it is.
            pattern_ = copyOfValues(pattern);
            plan_.reset();
            waitingCommands_.clear();
            sets_.reset();
            status_.Reset();
            const Trace trace(100, "TiePointCommands.Init", [&] { return "Initialize " + name_ + " commands."; });
            if (queryAs<IRasterCatalog>(catalog)) planBlocks(catalog, filter, mask, maskFilter);
            else sets_.emplace(Ref<IUnknown>(catalog).get(), filter);
            // Has to come after planBlocks, because compareWholes still takes the server object
            // from the pattern.
            setProperty(pattern_.get(), "ServerObjectName", Variant());  // commands that have it couldn't be stored
            // The native flag is looked at only when there is a plan, since planBlocks sets it and
            // feature sets leave it as it was.
            status_.FireStart(static_cast<int64_t>(plan_ ? plan_->size() : sets_->size()),
                              messageText(!plan_                     ? message::matchingFeatures
                                          : name_ != matchingCommand ? message::extractingFeatures
                                          : isNative_                ? message::matchingFeatures
                                                                     : message::extractingTiePoints));
        });
    }

    // Sets the result to null before anything can fail. E_FAIL tells that there is nothing to
    // iterate over, S_FALSE that all commands have been handed out, which also ends the progress.
    HRESULT Next(IRasterCommand** command) override {
        if (!command) return E_POINTER;
        *command = nullptr;
        if (!plan_ && !sets_) return E_FAIL;
        return guarded([&] {
            const HRESULT result =
                Batcher(name_, pattern_.get())
                    .next([&](Batcher::Item& item) { return plan_ ? nextBlock(item) : nextPair(item); }, command);
            if (result == S_FALSE) status_.Reset();
            return result;
        });
    }

private:
    // Surveys the images of the catalog, gathers the options and gives both to the plan. The order
    // matters: the caller's parameters are read first, the flight may then add to the methods, and
    // compareWholes asks which of them are on.
    void planBlocks(IFeatureClass* catalog, IQueryFilter* filter, IUnknown* mask, IQueryFilter* maskFilter) {
        const CatalogImages images(catalog, filter);
        survey_ = CatalogSurvey::of(images);
        reference_ = newReference(images.reference());

        // Other commands work on one image at a time, so they need neither partners nor a number
        // of matches that is enough.
        PlanOptions options{.blockSize = blockSize_,
                            .blockCount = blockCount_,
                            .drawsMore = mode_ == 1,
                            .enoughMatched = name_ == matchingCommand ? enoughMatched_ : 0,
                            .wantsPartners = name_ == matchingCommand};
        const Args parameters{Variant(property(pattern_.get(), "Parameters").object<IPropertySet>())};
        readOptions(parameters, options);
        // A single block stands for whole images that are compared with each other. Masks aren't
        // looked at in this case.
        if (blockCount_ == 1) {
            const std::string type = Args(Variant(pattern_)).text("ImageType");
            sortByFlight(survey_.images);
            classifyFlight(survey_.images, equalNoCase(type, "ScannedAerial") || equalNoCase(type, "Scanned Aerial"),
                           options.methods);
            compareWholes(parameters, catalog, filter, options);
        } else if (const auto areas = queryAs<IFeatureClass>(mask)) {
            // The mask table is used twice: for its areas, and for rows with mask 2, which limit
            // the plan to the images they name.
            options.mask = MaskAreas::of(areas.get(), maskFilter, images.reference());
            const Records<MaskRow> rows(areas.get());
            for (const MaskRow& row : rows.allRecords(queryOf(maskFilter, rows.table().schema())))
                if (row.mask == 2 && row.image) options.onlyImages.insert(*row.image);
        }
        // Moves the images out of the survey, so whatever needs them has to come before. Names,
        // reasons and the way to the map stay in survey_ for the commands.
        plan_.emplace(std::move(survey_.images), std::move(options));
    }

    // Translates the caller's parameters into plan options. Later steps override earlier ones:
    // IPSLimit replaces the radius from GPSAccuracy, and VERY_LOW has the last word on two of the
    // methods.
    void readOptions(const Args& parameters, PlanOptions& options) {
        const std::string accuracy = parameters.text("GPSAccuracy");
        const auto is = [&](const char* wanted) { return equalNoCase(accuracy, wanted); };
        int32_t& radius = options.methods.radius;
        // An accuracy that is missing or has another name leaves the radius at its default.
        radius = is("MEDIUM") ? 6 : is("LOW") ? 12 : is("VERY_LOW") ? 20 : radius;
        if (!accuracy.empty())
            traceText([&] { return "Set search radius to " + numberText(radius) + " according to GPSAccuracy."; });
        options.isLowAccuracy = is("LOW");
        if (const int32_t limit = parameters.number("IPSLimit", 0); limit > 0) {
            // Divides by 6 and rounds up: a limit of 6 gives 1, 7 gives 2 and 20 gives 4. A limit
            // of 0 or less counts as not given.
            radius = (limit - 1) / 6 + 1;
            traceText([&] { return "Adjusted search radius to " + numberText(radius) + " according to IPSLimit"; });
        }
        // Needs whole images, the SIFT correlator and no refinement. It is assigned in each case,
        // so nothing is left over from an earlier Init.
        isNative_ = blockCount_ == 1 && equalNoCase(parameters.text("CorrelatorName"), siftCorrelator) &&
                    parameters.flag("ExtractNativeFeatures") && !parameters.flag("Refine");
        if (isNative_) traceText([] { return "Feature points will be extracted in native image space."; });
        options.pairsOnce = isNative_;
        constexpr std::pair<const char*, uint32_t> methods[]{{"IPSSequence", PairMethods::sequence},
                                                             {"IPSCoverage", PairMethods::coverage},
                                                             {"IPSDistance", PairMethods::distance},
                                                             {"IPSTiePoints", PairMethods::tiePoints},
                                                             {"IPSSimilarity", PairMethods::similarity}};
        // A method that is given as 0 is still recorded as the caller's choice, which differs from
        // not naming it. Only values above 0 enable it.
        for (const auto& [name, method] : methods)
            if (parameters.has(name)) options.methods.callersChoice[method] = parameters.number(name, 0);
        for (const auto& [method, value] : options.methods.callersChoice)
            if (value > 0) options.methods.enable(method);
        // Comes after the caller's choices, so coverage is switched off even if IPSCoverage asked
        // for it.
        if (is("VERY_LOW")) {
            options.methods.chosenMethods &= ~uint32_t{PairMethods::coverage};
            options.methods.enable(PairMethods::similarity);
            traceText([] {
                return "Disabled footprint coverage and enabled image similarity for pair selection due to VERY_LOW "
                       "GPSAccuracy.";
            });
        }
    }
    // Takes a function rather than a text, so that the text is built only when the trace level
    // asks for it.
    static void traceText(auto&& text) {
        if (traces(100)) writeTrace("TiePointCommands.Init", text());
    }

    // Computes how similar images are, by their tie points or by their features, when these exist.
    void compareWholes(const Args& parameters, IFeatureClass* catalog, IQueryFilter* filter, PlanOptions& options) {
        // A method needs both to be enabled and to have its data among the parameters. Tie points
        // go first when both could be used. With neither, the likeness stays empty and nothing is
        // computed.
        const char* method = options.methods.has(PairMethods::tiePoints) && parameters.has("TiePoints") ? "TiePoints"
                             : options.methods.has(PairMethods::similarity) && parameters.has("NativeFeaturePoints")
                                 ? "BrutalForceMatching"
                                 : nullptr;
        if (!method) return;
        const Args pattern{Variant(pattern_)};
        // Works on a copy, so that Method doesn't end up in the caller's parameters, which are
        // also part of the pattern for the commands.
        const Ref<IPropertySet> measureOptions = copyOfValues(parameters.set());
        setProperty(measureOptions.get(), "Method", method);
        const auto registration = create<IImageOperation>(classes::ImageRegistration);
        check(registration->put_ThreadCount(pattern.number("ThreadCount", 0)));
        check(registration->putref_ServerObject(pattern.value("ServerObjectName").object().get()));
        check(registration->putref_Parameters(measureOptions.get()));
        Ref<IPropertySet> found;
        // A failure here is thrown and makes Init fail, so no plan is made without the likeness
        // that was asked for.
        check(registration->ComputeAllImageSimilarity(catalog, filter, nullptr, found.out()),
              messageText(message::similarityFailed));
        // The property names are image ids written as text. One that doesn't fit into 32 bits is
        // an error.
        const auto idIn = [](const std::string& name) { return in32Bits(parseInteger(name), "image id"); };
        for (const auto& [from, others] : propertiesIn(found.get()))
            for (const auto& [to, likeness] : propertiesIn(others.object<IPropertySet>().get())) {
                const double weight = likeness.as<double>();
                // The smaller id goes first, so both directions share one entry: with 0.8 from 3
                // to 5 and 0.6 from 5 to 3, the pair (3, 5) ends up with 0.6. The result of minmax
                // refers to temporaries that end with this statement, so it mustn't be kept in a
                // variable.
                const auto [pair, isNew] = options.likeness.try_emplace(std::minmax(idIn(from), idIn(to)), weight);
                if (!isNew) pair->second = std::min(pair->second, weight);
            }
    }

    // Gives the next item, or false at the end of the plan. For matching, a block makes one
    // command with all its images. For other commands it makes one for each image, and these wait
    // here, so a new block is fetched only when none are left.
    bool nextBlock(Batcher::Item& item) {
        if (waitingCommands_.empty()) {
            TiePointPlan::Block block;
            if (!plan_->nextBlock(block)) return false;
            status_.FirePosition(static_cast<int64_t>(plan_->finishedCount()));
            const Ref<IPropertySet> argument = copyOfValues(pattern_.get());
            // The plan has the extent in terms of one of its images, while commands get it on the
            // map, in the reference of the catalog.
            setProperty(argument.get(), "Extent",
                        Variant(newEnvelope(survey_.onMap(block.extent, block.image), reference_.get())));
            setProperty(argument.get(), "SampleBlockSize", blockSize_);
            if (name_ == matchingCommand) {
                const auto rasters = create<IVariantArray>(classes::VariantArray);
                // Rasters and ImageIDs are filled from the same list and so have the same order,
                // which must be kept if either changes.
                for (const int32_t id : block.images) check(rasters->Add(survey_.names.at(id)));
                setProperty(argument.get(), "Rasters", Variant(rasters));
                setProperty(argument.get(), "ImageIDs", Variant(newLongArray(block.images)));
                setProperty(argument.get(), "nColumns", block.columns);
                setProperty(argument.get(), "nRows", block.rows);
                item = {block.image, argument};
                return true;
            }
            // Goes backwards because items are taken from the end: images 4, 7, 9 are stored as 9,
            // 7, 4 and handed out as 4, 7, 9.
            for (auto id = block.images.rbegin(); id != block.images.rend(); ++id) {
                // Each image needs its own copy, as they would otherwise all share the Raster that
                // was set last.
                const Ref<IPropertySet> own = copyOfValues(argument.get());
                setProperty(own.get(), "Raster", survey_.names.at(*id));
                waitingCommands_.push_back({*id, own});
            }
        }
        item = std::move(waitingCommands_.back());
        waitingCommands_.pop_back();
        return true;
    }
    // The counterpart of nextBlock for stored features. The item goes under the id of the second
    // set, and the command gets both sets of points along with the ids of their images.
    bool nextPair(Batcher::Item& item) {
        StoredFeatures::Pair pair;
        if (!sets_->nextPair(pair)) return false;
        status_.FirePosition(static_cast<int64_t>(sets_->finishedCount()));
        item = {pair.toID, copyOfValues(pattern_.get())};
        setProperty(item.argument.get(), "FromImageID", pair.fromID);
        setProperty(item.argument.get(), "ToImageID", pair.toID);
        setProperty(item.argument.get(), "Points", Variant(pair.from));
        setProperty(item.argument.get(), "OtherPoints", Variant(pair.to));
        return true;
    }

    // The defaults, which hold for properties that the caller doesn't set before Init.
    int32_t blockCount_ = 9, blockSize_ = 512, mode_ = 2, enoughMatched_ = 0;
    double factor_ = 1;

    // Kept as Init normalized it. It tells nextBlock whether a block makes one command or several.
    std::string name_;
    // The values that all commands share. It is copied for each item and no longer changed once
    // Init is done.
    Ref<IPropertySet> pattern_;
    Ref<ISpatialReference> reference_;
    bool isNative_ = false;
    // After a successful Init, either this or sets_ has a value, never both. Next chooses its
    // source by that.
    std::optional<TiePointPlan> plan_;
    CatalogSurvey survey_;                        // without its images, which the plan has
    std::vector<Batcher::Item> waitingCommands_;  // commands of one block, the last one first
    std::optional<StoredFeatures> sets_;
    RasterStatusHelper status_;
};
REGISTER_CLASS(TiePointCommands);

}  // namespace
}  // namespace vexa
