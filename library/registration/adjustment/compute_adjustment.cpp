// Computes a block adjustment: writes the description, runs an engine and loads its solution into tables.
#include "platform/com/text.h"
#include "platform/core/containers.h"
#include "platform/core/file.h"
#include "platform/core/messages.h"
#include "platform/core/path.h"
#include "platform/core/scratch.h"
#include "platform/core/trace.h"
#include "platform/tables/objects.h"
#include "registration/adjustment/engines.h"
#include "registration/adjustment/operations.h"
#include "registration/base/turn.h"
#include "registration/base/records.h"
#include "common/module.h"

#include <algorithm>

namespace vexa {
namespace {

constexpr auto id = "Raster.ImageRegistration.ComputeBlockAdjustment";
constexpr auto notComputed = "Failed to compute block adjustment.",
               notLoaded = "Failed to load block adjustment solution.";

// Runs a step. When it fails, `what` is traced, and the text of the error begins with the general message
// `notComputed`.
template<class Work> auto step(const char* what, Work&& work) {
    try {
        return work();
    } catch (const Failure& failure) {
        if (traces(1)) writeTrace(id, what);
        // `E_CANCELLED` becomes `E_ABORT`, the one code that `adjustFlights` looks for to stop the
        // remaining flights; other codes pass unchanged.
        fail(failure.code() == E_CANCELLED ? E_ABORT : failure.code(),
             failure.text().empty() ? notComputed : std::string(notComputed) + "\n" + failure.text());
    }
}

// Failures are only traced, since these copies must not turn a finished adjustment into a failed
// one, and the caller makes them in a destructor. An empty `to` means that nobody asked for the
// copy.
void copyWith(const std::string& from, const std::string& to, const char* beside) {
    if (to.empty() || !fileExists(from)) return;
    try {
        copyFile(from, to);
        // The companion travels along: for `block.bai` it is `block.bpf`, the file of measurements
        // beside it.
        const std::string more = withExtension(from, beside), there = withExtension(to, beside);
        if (fileExists(more)) copyFile(more, there);
        else removeFile(there);  // left over from an earlier adjustment
    } catch (const Failure& failure) {
        if (traces(1)) writeTrace(id, failure.text());
    }
}

// A name that no engine has gives false. Whether an engine is remote is asked of an
// `AdjustmentEngine` that has nothing but its path filled in.
bool isService(IBlockAdjustmentEngineManager& engines, const std::string& name) {
    int32_t count = 0;
    check(engines.get_EngineCount(&count));
    for (int32_t i = 0; i < count; ++i) {
        Bstr own, path;
        check(engines.get_EngineName(i, own.out()));
        if (!equalNoCase(own.str(), name)) continue;
        check(engines.get_EnginePath(i, path.out()));
        return AdjustmentEngine{.path = path.str()}.isRemote();
    }
    return false;
}

// Removes all rows on request that were added to a table after this object was made.
struct NewRows {
    // Takes the highest ID as the mark between old and new rows: with IDs up to 41, `remove`
    // deletes from 42 on. An empty table leaves the mark at 0. This only works if the object is
    // made before the new rows are added.
    explicit NewRows(Table of) : table(std::move(of)) {
        for (const int64_t row : table.idsOf({})) lastID = std::max(lastID, row);
    }
    void remove() { table.remove({.where = table.schema().idName + " > " + numberText(lastID)}); }
    Table table;
    int64_t lastID = 0;
};

std::vector<std::string> messagesIn(IPropertySet* set) {
    // Numbers start at 1, and the first gap ends the list.
    std::vector<std::string> all;
    while (const auto next = findProperty(set, "Messages[" + numberText(all.size() + 1) + "]"))
        all.push_back(next->text());
    return all;
}

// Images that were adjusted together, in one map.
struct Flight {
    DescribedBlock description;
    std::string solutionPath;
};

// Adjusts flights that are far from each other one by one, so that a failure in one doesn't stop the others. The first
// has its files where the caller wants them.
std::vector<Flight> adjustFlights(const Job& job, IBlockAdjustmentEngineManager& engines, BlockToAdjust block,
                                  const AdjustmentOptions& options, const std::string& first,
                                  const std::string& solved) {
    std::vector<Flight> flights;
    std::vector<std::string> failures;
    // At least one round runs. `onlyImages` starts as the caller gave it; later it holds the
    // images that `writeDescription` set aside as too distant, until none are left.
    do {
        // Rounds with a set of images put its size before the extension, such as `12.bai` for 12
        // images, to keep the files of the flights apart.
        const std::string number = block.onlyImages.empty() ? "" : numberText(block.onlyImages.size()),
                          path = withExtension(first, number + ".bai");
        Flight flight{step("Failed to create block adjustment description.",
                           [&] { return writeDescription(path, block, options, job.cancel); }),
                      withExtension(solved, number + ".bao")};
        // Taken over before the engine runs, so the next flight still gets its turn when this one
        // fails.
        block.onlyImages = flight.description.distantImages;
        try {
            if (flight.description.images < 1) {
                std::string why = filledText("No image for %s adjustment.", std::array{std::string_view(block.type)});
                if (!flight.description.leftOut.empty()) why += "\n" + flight.description.leftOut.front();
                fail(E_INVALIDARG, why);
            }
            step(notComputed, [&] {
                check(engines.Execute(Bstr(block.type), Bstr(path), Bstr(flight.solutionPath),
                                      Bstr("numObjects=" + numberText(flight.description.images)), job.cancel));
            });
            flights.push_back(std::move(flight));
        } catch (const Failure& failure) {
            // Cancelling ends everything. Another failure is fatal only when no flight has
            // succeeded and none is left to try, so `flights` has at least one element after the
            // loop.
            if (failure.code() == E_ABORT || (flights.empty() && block.onlyImages.empty())) throw;
            failures.push_back(numberText(flight.description.images) +
                               " images far from all others: " + failure.text());
        }
    } while (!block.onlyImages.empty());
    // The caller turns `leftOut` into warnings, which is how failed flights are told to the user.
    auto& told = flights[0].description.leftOut;
    told.insert(told.end(), failures.begin(), failures.end());
    return flights;
}

}  // namespace

SpatialReference computeBlockAdjustment(const Job& job, IBlockAdjustmentEngineManager& engines,
                                        const BlockToAdjust& block, const AdjustmentOptions& asked,
                                        const SolutionTables& solution) {
    const Trace trace(5, id, [&] { return "Compute block adjustment of type " + block.type + "."; });
    VARIANT_BOOL exists = VARIANT_FALSE;
    if (engines.EngineExists(Bstr(block.type), &exists) != S_OK || !exists) {
        const std::string list = libraryFolder() + "/BlockAdjustmentEngines.dat";
        fail(E_FAIL, "Unsupported block adjustment type." +
                         (fileExists(list) ? "" : " " + list + ", which names the engines, isn't there."));
    }
    if (!solution.images) fail(E_INVALIDARG, "The table for the images of the solution is missing.");
    const auto turn = turnFor(tableBehind(solution.images));

    AdjustmentOptions options = asked;
    // A service gets a single file, with all measurements in it, and gives a single one with all points.
    if (isService(engines, block.type)) options = AdjustmentOptions("bpf=false;verbose=false;" + options.text());
    // These defaults fill only options that aren't set yet. For a service `verbose` is set just
    // above, so the table of points no longer decides it.
    if (!options.has("verbose")) options.add("verbose", solution.points ? "true" : "false");
    if (const Variant most = property(job.parameters.get(), "MaximumResidual");
        !options.has("maxResidual") && !most.empty())
        options.add("maxResidual", most.text());
    if (!options.has("batch")) options.add("batch", "true");

    ScratchFileHelper scratch;
    const std::string folder = scratch.makeFolder(), descriptionPath = folder + "/block.bai",
                      solutionPath = folder + "/block.bao";
    // An earlier solution is loaded while the engine works, and removed when there is a new one.
    std::vector<NewRows> earlierRows;
    // Each `NewRows` has to be made before the earlier solution is loaded, or its mark would lie
    // above the rows that it has to remove later.
    if (const std::string earlier = options.text("__bao"); !earlier.empty()) {
        for (ITable* table : {solution.images, solution.points, solution.pairs})
            if (table) earlierRows.emplace_back(tableBehind(table));
        step(notLoaded, [&] { loadSolution(earlier, block.type, asked, {}, solution, job.cancel); });
    }

    // Copies the files for debugging, whatever comes of the adjustment.
    const struct Copies {
        // The object is declared after the scratch folder and the paths, so this runs while they
        // still exist, also when an exception leaves the function.
        ~Copies() {
            copyWith(descriptionPath, options.text("_bai"), ".bpf");
            copyWith(solutionPath, options.text("_bao"), ".brf");
        }
        const AdjustmentOptions& options;
        const std::string &descriptionPath, &solutionPath;
    } copies{options, descriptionPath, solutionPath};
    // Throws before any row is removed when no flight succeeds, so the earlier solution then stays
    // in the tables.
    const std::vector<Flight> flights = adjustFlights(job, engines, block, options, descriptionPath, solutionPath);
    std::vector<std::string> messages;
    step(notLoaded, [&] {
        // The removal of the earlier rows and the loading of all flights share one commit, which
        // is reached only when each of them succeeded.
        TableChanges changes;
        for (NewRows& rows : earlierRows) {
            changes.add(rows.table);
            rows.remove();
        }
        for (const Flight& flight : flights) {
            SolutionTables into = solution;
            // The first flight writes to the caller's messages directly. The others get a set of
            // their own, whose texts are appended below, so that equal numbers can't overwrite
            // each other.
            const Ref<IPropertySet> own = &flight == &flights[0] ? nullptr : newPropertySet();
            if (own && solution.messages) into.messages = own.get();
            loadSolution(flight.solutionPath, block.type, options, flight.description.map, into, job.cancel);
            for (const std::string& text : messagesIn(own.get())) messages.push_back(text);
            for (const std::string& text : flight.description.leftOut) messages.push_back("[WARNING:]" + text);
        }
        changes.commit();
    });
    // Continues behind the messages that are there: after `Messages[3]` comes `Messages[4]`.
    size_t count = messagesIn(solution.messages).size();
    for (const std::string& text : messages)
        if (solution.messages) setProperty(solution.messages, "Messages[" + numberText(++count) + "]", text);
    return flights[0].description.map;
}

}  // namespace vexa
