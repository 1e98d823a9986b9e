// Works on whole catalogs: finds the features of all images, matches those that overlap, and makes tie points of the
// matches.
#include <vexa/command_generators.h>
#include <vexa/mosaic.h>
#include <vexa/table.h>

#include "command/new_command.h"
#include "platform/com/object.h"
#include "platform/core/messages.h"
#include "platform/core/scratch.h"
#include "platform/core/trace.h"
#include "platform/geometry/objects.h"
#include "platform/tables/objects.h"
#include "registration/base/catalog_images.h"
#include "registration/base/registration_tables.h"
#include "registration/base/turn.h"
#include "registration/tie_points/catalog_survey.h"
#include "registration/tie_points/operations.h"
#include "registration/tie_points/stored_features.h"

#include <algorithm>
#include <deque>
#include <filesystem>

namespace vexa {
namespace {

// Tells a generator the results of its commands with a fixed delay, as if the same number of commands were always on
// their way. The blocks that it chooses then don't depend on the number of workers.
class SteadyCommands final : public Object<SteadyCommands, IRasterCommands> {
public:
    // Learning is on when the job asks for a MinimumMatchBlocks above 0, see Run::save. Otherwise
    // Next passes each request straight on, and the lessons that are queued are not run.
    SteadyCommands(Ref<IRasterCommands> commands, bool learns) : commands_(std::move(commands)), learns_(learns) {}
    HRESULT Next(IRasterCommand** command) override {
        if (!learns_) return commands_->Next(command);
        // Command n, counted from 0, has to wait for result n - 8. With 8 commands given and no
        // result, 8 >= 0 + 8 holds and the caller must come back later; with one result, 8 >= 1 +
        // 8 fails. Without the wait, a slow worker's lesson could be missing below where a quicker
        // one's is there.
        if (givenCount_ >= answeredCount_ + late) return E_COMMANDS_IN_FLIGHT;
        // Before command n is chosen, exactly the lessons of results 0 to n - 8 have been applied.
        // The ninth command (n = 8) knows result 0 and nothing of results 1 to 7, even if they
        // have already come in.
        while (!queuedWork_.empty() && queuedWork_.front().first + late <= givenCount_) {
            queuedWork_.front().second();
            queuedWork_.pop_front();
        }
        const HRESULT result = commands_->Next(command);
        // A status other than S_OK hands out no command, so no result will follow that could raise
        // answeredCount_.
        givenCount_ += result == S_OK;
        return result;
    }
    // Queues what the generator can learn from one result. Must be called for every result, in the order of the
    // commands.
    void queueResult(std::function<void()> lesson) {
        // A lesson is kept with the number of its result, counted from 0. A result without a
        // lesson still raises the count: otherwise the lessons after it would get too low a number
        // and be applied too early.
        if (lesson) queuedWork_.emplace_back(answeredCount_, std::move(lesson));
        ++answeredCount_;
    }

private:
    // While the generator learns, this is also the largest number of commands under way at once,
    // so more than 8 workers gain nothing. Another value changes which blocks are chosen.
    static constexpr size_t late = 8;
    const Ref<IRasterCommands> commands_;
    const bool learns_;
    size_t givenCount_ = 0, answeredCount_ = 0;
    // Ordered by result number, so Next can stop at the first lesson that isn't due yet.
    std::deque<std::pair<size_t, std::function<void()>>> queuedWork_;
};

// Turns a missing catalog, and an object with no catalog behind it, into the same E_INVALIDARG, so
// callers can use the result without a check for null.
Ref<IFeatureClass> neededCatalog(IUnknown* catalog) {
    const Ref<IFeatureClass> found = catalog ? catalogBehind(catalog) : nullptr;
    if (!found) fail(E_INVALIDARG, "Catalog");
    return found;
}

Ref<IUnknown> nameOf(ITable* table) {
    Ref<IName> name;
    check(queryAs<IDataset>(table)->get_FullName(name.out()));
    return name;
}

// Splits the path of a table in a database, such as "Folder/City.gpkg/Features".
std::pair<std::string, std::string> placeOf(const std::string& path) {
    const size_t slash = path.rfind('/');
    // Both parts must have text: "/Features" has no database before its slash, and "City.gpkg/" no
    // table after it.
    if (slash == path.npos || slash == 0 || slash + 1 == path.size())
        fail(E_INVALIDARG, "\"" + path + "\" names no table in a database.");
    return {path.substr(0, slash), path.substr(slash + 1)};
}

// Opens a table of features that can be used again; null when there is none.
Ref<ITable> oldFeatures(const std::string& path) {
    const auto [base, name] = placeOf(path);
    // Looks for the database before it is opened. Null isn't an error here: computeAllTiePoints
    // then computes the features anew. A path that placeOf can't split fails all the same.
    if (!std::filesystem::exists(base)) return nullptr;
    const Database database = Database::ofThread(base, Database::read);
    // A table without rows counts as none, so that its features are computed instead of matching
    // nothing.
    if (!database.has(name) || database.table(name).count() == 0) return nullptr;
    const Ref<ITable> table = newTable(database.table(name));
    return isNativeFeatureTable(table.get()) ? table : nullptr;
}

Ref<ITable> newFeatures(const std::string& path) {
    const auto [base, name] = placeOf(path);
    Database database = Database::ofThread(base, Database::create);
    if (database.has(name)) {
        // An existing table is replaced only if it holds native features. Anything else under that
        // name makes the call fail before dropTable, so a mistyped path doesn't cost the user
        // other data.
        if (!isNativeFeatureTable(newTable(database.table(name)).get()))
            fail(E_INVALIDARG, path + " is there already, and holds something else than features.");
        database.dropTable(name);
    }
    return createRegistrationTable(RegistrationTable::nativeFeatures, newWorkspace(database).get(), name);
}

// Adds the tie points of a block, as few or as many as the job wants. Returns how many matched.
int32_t savePoints(const Job& job, IArray* matches, ITiePointOperation4* points, IEnvelope* extent) {
    if (!matches || !extent) fail(E_INVALIDARG, "A block's matches need its extent.");
    const Box2 area = boxOf(extent);
    // The same collection serves one block after the other, so what the last block left in it has
    // to go first.
    check(points->Clear());
    // A quarter of a cell, if the block is sampleBlockSize cells wide and high: an extent of 40 by
    // 40 with 200 cells a side gives 80 / 200 * 0.125 = 0.05, and a cell is 0.2.
    check(points->put_Tolerance((area.width() + area.height()) / std::max(job.sampleBlockSize, 1) * 0.125));
    int32_t trackedCount = 0;
    for (const auto& pair : objectsOf<IImageMatchPoints>(matches)) {
        int32_t count = 0;
        if (pair) check(pair->get_Count(&count));
        if (count < 1) continue;
        check(points->AddMatchPoints(pair.get()));
        trackedCount += count;
    }
    if (trackedCount == 0) return 0;
    // The density is rounded to a whole number, so 0.4 becomes 0 and 0.5 becomes 1. With 0, which
    // is also the default, the points aren't thinned out.
    const int32_t bins = job.args().number("MatchPointBinCount", 9),
                  density = static_cast<int32_t>(job.args().number("MatchPointDensity", 0.0) + 0.5);
    if (bins > 0 && density > 0 && area.width() > 0 && area.height() > 0) {
        const bool isTall = area.height() > area.width();
        const double ratio = isTall ? area.width() / area.height() : area.height() / area.width();
        // Spreads the bins so that their cells are roughly square, with fewer along the short
        // side. For 9 bins and an extent of 400 by 100, the ratio is 0.25, the root of 2.25 is
        // 1.5, few is 2 and many is 9 / 2 = 4: a grid of 4 by 2, which may have fewer cells than
        // asked for, as here. The clamp keeps few at 1 or more, so the division is defined.
        const int32_t few = std::clamp(static_cast<int32_t>(std::ceil(std::sqrt(ratio * bins))), 1, bins),
                      many = std::max(bins / few, 1);
        check(points->SelectByGrid(extent, isTall ? few : many, isTall ? many : few, density));
    }
    check(points->SaveTo(nullptr));
    // Counts the matches before the grid thinned them out, so a low density doesn't make a block
    // look unmatched to Run::save.
    return trackedCount;
}

// Joins two property sets that hold, by image id, the reason why an image was left out. The first reason for an image
// counts.
Ref<IPropertySet> joinedReasons(const Ref<IPropertySet>& all, const Ref<IPropertySet>& more) {
    // Either side may be null, and the result is null when both are. That is how callers learn
    // that no image was left out.
    if (!all || !more) return all ? all : more;
    Variant names, values;
    check(all->GetAllProperties(names.out(), values.out()));
    // Writes the older reasons over the newer ones, which is why the first one wins. The set
    // passed as `more` is changed and returned; `all` stays as it is.
    if (countOf(names) > 0) check(more->SetProperties(names, values));
    return more;
}

class Run {
public:
    // Keeps a reference to the job, which must therefore outlive the Run. The pattern is what the
    // generators get in Init; callers may add to it through pattern() before that.
    explicit Run(const Job& job) : job_(job), pattern_(newPropertySet()) {
        setProperty(pattern_.get(), "Parameters", Variant(job.parameters));
        setProperty(pattern_.get(), "ThreadCount", job.threads);
        if (job.server) setProperty(pattern_.get(), "ServerObjectName", Variant(job.server));
    }
    IPropertySet* pattern() const { return pattern_.get(); }

    // Makes a generator with the block settings of the job. It still needs its Init from the
    // caller, because the arguments differ between the kinds of commands.
    template<class I> Ref<I> commands(const Guid& classId) const {
        const auto made = create<I>(classId);
        check(made->put_SampleBlockCount(job_.sampleBlockCount));
        check(made->put_SampleBlockSize(job_.sampleBlockSize));
        check(made->put_BlockSelectionMode(job_.generationMode));
        if (const int32_t enough = enoughBlocks(); enough > 0) check(made->put_MinimumMatchBlocks(enough));
        return made;
    }
    int32_t enoughBlocks() const { return job_.args().number("MinimumMatchBlocks", 0); }

    // Runs the commands, and saves what they find as tie points and as features. Images that can't be read are added to
    // `unreadable`.
    template<class I>
    void save(const Ref<I>& commands, ITiePointOperation4* points, ITable* featurePoints,
              Ref<IPropertySet>& unreadable) const {
        std::optional<Records<FeatureRow>> features;
        if (featurePoints) features.emplace(featurePoints, std::initializer_list<const char*>{"ImageID", "Data"});
        Ref<IPropertySet> leftOut;
        // Asks for the images that Init already left out, so Init must have been called before
        // save. Reasons that the caller brings along in `unreadable` go before these.
        check(commands.template query<ILeftOut>()->get_LeftOut(leftOut.out()));
        unreadable = joinedReasons(unreadable, leftOut);
        const auto steady = make<SteadyCommands>(commands, enoughBlocks() > 0);
        runCommands(steady.get(), job_.commandOptions(), [&](CommandResult& result) {
            // A result is an array with two kinds of members. Its property sets hold reasons for
            // images that were left out; of its arrays, the first holds the matches and the
            // second, if there is one, the sets of features.
            const auto whole = result.value.object<IArray>();
            const std::vector<Ref<IArray>> resultLists = objectsOf<IArray>(whole.get());
            for (const auto& reasons : objectsOf<IPropertySet>(whole.get()))
                unreadable = joinedReasons(unreadable, reasons);
            int32_t id = 0;
            check(result.command->get_ID(&id));
            int32_t tracked = 0;
            if (!resultLists.empty())
                tracked =
                    savePoints(job_, resultLists[0].get(), points, result.args().object<IEnvelope>("Extent").get());
            // A block counts as matched from three matches on. The generator isn't told at once
            // but through the queue, and blocks with fewer matches are queued as well, with
            // nullptr, to keep the count of results right.
            steady->queueResult(tracked > 2 ? std::function([commands, id] { check(commands->AddMatchedBlock(id)); })
                                            : nullptr);
            if (features && resultLists.size() > 1 && resultLists[1])
                for (const auto& set : objectsOf<IImageFeaturePoints>(resultLists[1].get())) {
                    int32_t image = -1;
                    check(set->get_ImageID(&image));
                    saveFeatures(*features, set.get(), image);
                }
        });
    }

private:
    const Job& job_;
    const Ref<IPropertySet> pattern_;
};

// Checks the results of commands that read one image each. Images that can't be read are left out and reported, unless
// no image can be read: then the fault lies elsewhere.
class ReadImages {
public:
    bool isRead(CommandResult& result) {
        if (!failed(result.status)) return ++readCount_, true;
        // A cancel is no fault of an image. checkStatus throws here, which ends the whole run
        // instead of adding each remaining image to the list.
        if (result.status == E_CANCELLED || result.status == E_ABORT) result.checkStatus();
        // Kept so that unreadable() can raise the original error if no image at all could be read.
        if (!firstResult_) firstResult_ = result;
        int32_t id = 0;
        check(result.command->get_ID(&id));
        if (!unreadable_) unreadable_ = newPropertySet();
        // The failure is thrown and caught on the spot to get its text, which is stored under the
        // image's id as a string, such as "2".
        try {
            result.checkStatus();
        } catch (const Failure& failure) {
            setProperty(unreadable_.get(), numberText(id), failure.text());
        }
        return false;
    }
    // To be called when all results are in, and before the commit: if it throws, the change of the
    // table isn't committed. Without any results it returns null.
    Ref<IPropertySet> unreadable() {
        if (readCount_ == 0 && firstResult_) firstResult_->checkStatus();
        return unreadable_;
    }

private:
    size_t readCount_ = 0;
    std::optional<CommandResult> firstResult_;
    Ref<IPropertySet> unreadable_;
};

// Finds the features of whole images, with a command for each.
Ref<IPropertySet> computeNativeFeatures(const Job& job, IFeatureClass* catalog, IQueryFilter* filter, ITable* table) {
    const Ref<IPropertySet> pattern = newPropertySet();
    setProperty(pattern.get(), "ExtractNativeFeatures", true);
    setProperty(pattern.get(), "ResolutionFactor", job.args().number("ResolutionFactor", 1.0));
    setProperty(pattern.get(), "Parameters", Variant(job.parameters));
    int32_t field = -1;
    int64_t count = 0;
    Ref<ICursor> rows;
    const auto images = queryAs<ITable>(catalog);
    check(queryAs<IRasterCatalog>(catalog)->get_RasterFieldIndex(&field));
    // The number of images goes into expectedCount below, since the cursor alone doesn't tell how
    // many rows will come.
    check(images->RowCount(filter, &count));
    check(images->Search(filter, rows.out()));
    const auto commands = create<ISimpleRasterCommands>(classes::SimpleRasterCommands);
    check(commands->Init(Bstr("ExtractFeaturePoints"), pattern.get(), field, rows.get()));

    Records<NativeFeatureRow> features(table);
    TableChange transaction(features);
    ReadImages reading;
    CommandOptions options = job.commandOptions();
    // Lets failed commands reach the callback, where isRead sorts them out, instead of ending the
    // run at the first bad image.
    options.failuresToo = true;
    options.expectedCount = count;
    options.message = messageText(message::extractingFeatures);
    runCommands(commands.get(), options, [&](CommandResult& result) {
        if (!reading.isRead(result)) return;
        int32_t id = 0;
        check(result.command->get_ID(&id));
        const Args found(result.value);
        features.insert({.image = id,
                         .columns = found.number("Cols", 0),
                         .rows = found.number("Rows", 0),
                         .count = found.number("PointCount", 0),
                         .data = bytesIn(found.value("Data").object().get())});
    });
    const Ref<IPropertySet> unreadable = reading.unreadable();
    transaction.commit();
    return unreadable;
}

}  // namespace

Ref<IPropertySet> computeAllFeaturePoints(const Job& job, IUnknown* catalog, IQueryFilter* filter, ITable* mask,
                                          IQueryFilter* maskFilter, ITable* featurePoints) {
    const Ref<IFeatureClass> images = neededCatalog(catalog);
    if (!featurePoints) fail(E_INVALIDARG, "The features need a table.");
    const Ref<IQueryFilter> shown = withoutSetAside(images.get(), filter);
    Records<FeatureRow> table(featurePoints, {"ImageID", "Data"});
    const Run run(job);
    const auto commands = run.commands<ITiePointCommands>(classes::TiePointCommands);
    check(commands->Init(Bstr("ExtractFeaturePoints"), run.pattern(), images.get(), shown.get(), mask, maskFilter));
    TableChange transaction(table);
    ReadImages reading;
    CommandOptions options = job.commandOptions();
    options.failuresToo = true;
    runCommands(commands.get(), options, [&](CommandResult& result) {
        // A command can succeed and still give no points. Its image then counts as read but gets
        // no row.
        const auto points = reading.isRead(result) ? result.value.object<IImageFeaturePoints>() : nullptr;
        if (!points) return;
        int32_t id = 0;
        check(result.command->get_ID(&id));
        check(points->put_ImageID(id));
        saveFeatures(table, points.get(), id);
    });
    Ref<IPropertySet> leftOut;
    check(commands.query<ILeftOut>()->get_LeftOut(leftOut.out()));
    // Images that the generator left out in Init keep its reason; those whose commands failed are
    // added. As in computeNativeFeatures, this comes before the commit because unreadable() may
    // throw.
    leftOut = joinedReasons(leftOut, reading.unreadable());
    transaction.commit();
    return leftOut;
}

void matchAllFeaturePoints(const Job& job, ITable* featurePoints, IQueryFilter* filter, ITable* tiePoints) {
    const auto sets = queryAs<IFeatureClass>(featurePoints);
    if (!sets || !tiePoints) fail(E_INVALIDARG, "Tables of features and of tie points are needed.");
    const auto turn = turnToAddPoints(tiePoints);
    const auto points = create<ITiePointOperation4>(classes::TiePointCollection);
    check(points->SetTable(tiePoints));
    const Run run(job);
    const auto commands = run.commands<ITiePointCommands>(classes::TiePointCommands);
    check(commands->Init(Bstr("MatchFeaturePoints"), run.pattern(), sets.get(), filter, nullptr, nullptr));
    runCommands(commands.get(), job.commandOptions(), [&](CommandResult& result) {
        if (const auto matches = result.value.object<IImageMatchPoints>()) check(points->AddMatchPoints(matches.get()));
    });
    // Unlike savePoints, this saves once, after the matches of all pairs have been collected. If a
    // command fails before, SaveTo isn't reached.
    check(points->SaveTo(nullptr));
}

// Takes the job by reference because it writes NativeFeaturePoints into its parameters, where the
// entry stays after the call. Returns the reasons by image id, or null if no image was left out.
Ref<IPropertySet> computeAllTiePoints(Job& job, IUnknown* catalog, IQueryFilter* filter, ITable* mask,
                                      IQueryFilter* maskFilter, ITable* featurePoints, ITable* tiePoints) {
    const Ref<IFeatureClass> images = neededCatalog(catalog);
    if (!tiePoints) fail(E_INVALIDARG, "TiePointTable");
    const Trace trace(5, "ImageRegistration.ComputeAllTiePoints", [] { return "Compute tie points."; });
    const Ref<IQueryFilter> activeImages = withoutSetAside(images.get(), filter);
    int64_t count = 0;
    check(images.query<ITable>()->RowCount(activeImages.get(), &count));
    // Checked before anything is created or written, so an empty selection leaves no files or rows
    // behind.
    if (count == 0) fail(E_INVALIDARG, "There are no images to be tied.");
    const auto turn = turnToAddPoints(tiePoints);

    const bool isNative = job.usesNativeFeatures() && job.args().flag("ExtractNativeFeatures"),
               isFollowed = isNative && !job.args().flag("Refine");
    // Declared at this level so that it lasts until the matching is done: the table made below may
    // lie in its folder, and the commands use that table.
    ScratchFileHelper scratch;
    Ref<IPropertySet> failedImages;
    if (isNative && job.args().flag("CacheNativeFeatures")) {
        Ref<ITable> table;
        if (const std::string path = job.args().text("InputNativeFeatureTable"); !path.empty())
            table = oldFeatures(path);
        if (!table) {
            const std::string path = job.args().text("OutputNativeFeatureTable");
            // Called only if no output path is given, so no folder is made next to the catalog's
            // database when the features go elsewhere.
            const auto ownFolder = [&] {
                return scratch.makeFolderForWorkers(tableBehind(images.get()).database().path() + ".features",
                                                    "features_");
            };
            table = newFeatures(path.empty() ? ownFolder() + "/Features.gpkg/Features" : path);
            failedImages = computeNativeFeatures(job, images.get(), activeImages.get(), table.get());
        }
        // Has to be set before the generator's Init, which gets these parameters within the
        // pattern of the Run below.
        setProperty(job.parameters.get(), "NativeFeaturePoints", Variant(nameOf(table.get())));
    }

    const Run run(job);
    setProperty(run.pattern(), "ReturnFeaturePoints", featurePoints != nullptr);
    setProperty(run.pattern(), "MTCOptions", Variant(job.batchOptions()));
    if (const auto properties = queryAs<IMosaicDataset>(catalog).query<IRasterKeyProperties>()) {
        Variant type;
        if (succeeded(properties->GetProperty(Bstr("ImageType"), type.out())) && !type.empty())
            setProperty(run.pattern(), "ImageType", type);
    }
    const auto commands = run.commands<ITiePointCommands>(classes::TiePointCommands);
    // A factor below 1 isn't handed to this generator, though computeNativeFeatures passes on any
    // value.
    if (const double factor = job.args().number("ResolutionFactor", 1.0); factor >= 1)
        check(commands->put_ResolutionFactor(factor));
    check(
        commands->Init(Bstr("ComputeMatchPoints"), run.pattern(), images.get(), activeImages.get(), mask, maskFilter));

    const auto points = create<ITiePointOperation4>(classes::TiePointCollection);
    check(points->SetTable(tiePoints));
    check(points->put_UseSurfacePoint(job.args().flag("UseSurfacePoint") ? VARIANT_TRUE : VARIANT_FALSE));
    // The points are saved without a transaction of their own, since `all` below spans both tables
    // and commits them together.
    check(points->put_Options(Bstr(isFollowed ? "FeatureGraph;NoTransaction" : "NoTransaction")));
    TableChanges all;
    if (featurePoints) all.add(tableBehind(featurePoints));
    all.add(tableBehind(tiePoints));
    run.save(commands, points.get(), featurePoints, failedImages);
    // Comes before the commit, so that whatever it still writes belongs to the same change as the
    // points.
    check(points->Finish());
    all.commit();
    return failedImages;
}

// Works like computeAllTiePoints, but against a reference and without a table of native features
// made beforehand. Both tables are committed together, and the result is again null if no image
// was left out.
Ref<IPropertySet> computeControlPointMatches(const Job& job, IUnknown* catalog, IQueryFilter* filter,
                                             IUnknown* reference, ITable* featurePoints, ITable* tiePoints) {
    const Ref<IFeatureClass> images = neededCatalog(catalog);
    if (!tiePoints || !reference) fail(E_INVALIDARG, "A reference and a table of tie points are needed.");
    const auto turn = turnToAddPoints(tiePoints);
    const Run run(job);
    setProperty(run.pattern(), "ReturnFeaturePoints", featurePoints != nullptr);
    const auto commands = run.commands<IControlPointCommands>(classes::ControlPointCommands);
    check(commands->Init(Bstr("ComputeMatchPoints"), run.pattern(), images.get(),
                         withoutSetAside(images.get(), filter).get(), reference));
    const auto points = create<ITiePointOperation4>(classes::TiePointCollection);
    check(points->SetTable(tiePoints));
    TableChanges all;
    if (featurePoints) all.add(tableBehind(featurePoints));
    all.add(tableBehind(tiePoints));
    Ref<IPropertySet> unreadable;
    run.save(commands, points.get(), featurePoints, unreadable);
    all.commit();
    return unreadable;
}

}  // namespace vexa
