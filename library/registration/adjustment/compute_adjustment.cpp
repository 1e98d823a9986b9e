// The road of an adjustment: a description, an engine, its solution in tables.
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
#include "server/module.h"

#include <algorithm>

namespace vexa {
namespace {

constexpr auto id = "Raster.ImageRegistration.ComputeBlockAdjustment";
constexpr auto notComputed = "Failed to compute block adjustment.",
               notLoaded = "Failed to load block adjustment solution.";

// What failed says why; where it doesn't, this does.
template<class Work> auto step(const char* what, Work&& work) {
    try {
        return work();
    } catch (const Failure& failure) {
        if (traces(1)) writeTrace(id, what);
        fail(failure.code() == E_CANCELLED ? E_ABORT : failure.code(),
             failure.text().empty() ? notComputed : std::string(notComputed) + "\n" + failure.text());
    }
}

void copyWith(const std::string& from, const std::string& to, const char* beside) {
    if (to.empty() || !fileExists(from)) return;
    try {
        copyFile(from, to);
        const std::string more = withExtension(from, beside), there = withExtension(to, beside);
        if (fileExists(more)) copyFile(more, there);
        else removeFile(there);  // of an earlier one
    } catch (const Failure& failure) {
        if (traces(1)) writeTrace(id, failure.text());
    }
}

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

// Those that come after this.
struct NewRows {
    explicit NewRows(Table of) : table(std::move(of)) {
        for (const int64_t row : table.idsOf({})) last = std::max(last, row);
    }
    void remove() { table.remove({.where = table.schema().idName + " > " + numberText(last)}); }
    Table table;
    int64_t last = 0;
};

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
    if (!solution.images) fail(E_INVALIDARG, "A solution needs a table for its images.");
    const auto turn = turnFor(tableBehind(solution.images));

    AdjustmentOptions options = asked;
    if (options.has("bpf") && isService(engines, block.type))  // it gets one file, with all measurements in it
        options = AdjustmentOptions("bpf=false;" + options.whole());
    if (!options.has("verbose")) options.add("verbose", solution.points ? "true" : "false");
    if (const Variant most = property(job.parameters.get(), "MaximumResidual");
        !options.has("maxResidual") && !most.empty())
        options.add("maxResidual", most.text());
    if (!options.has("batch")) options.add("batch", "true");

    ScratchFileHelper scratch;
    const std::string folder = scratch.makeFolder(), described = folder + "/block.bai", solved = folder + "/block.bao";
    // An earlier solution is there while the engine works, and goes when there is a new one.
    std::vector<NewRows> earlierRows;
    if (const std::string earlier = options.text("__bao"); !earlier.empty()) {
        for (ITable* table : {solution.images, solution.points, solution.pairs})
            if (table) earlierRows.emplace_back(tableBehind(table));
        step(notLoaded, [&] { loadSolution(earlier, block.type, asked, {}, solution, job.cancel); });
    }

    const DescribedBlock description = step("Failed to create block adjustment description.",
                                            [&] { return writeDescription(described, block, options, job.cancel); });
    if (description.images < 1) {
        std::string why = filledText("No image for %s adjustment.", std::array{std::string_view(block.type)});
        if (!description.leftOut.empty()) why += "\n" + description.leftOut.front();
        fail(E_INVALIDARG, why);
    }
    const struct Copies {  // for those who look for a fault, whatever comes of the adjustment
        ~Copies() {
            copyWith(described, options.text("_bai"), ".bpf");
            copyWith(solved, options.text("_bao"), ".brf");
        }
        const AdjustmentOptions& options;
        const std::string &described, &solved;
    } copies{options, described, solved};
    step(notComputed, [&] {
        check(engines.Execute(Bstr(block.type), Bstr(described), Bstr(solved),
                              Bstr("numObjects=" + numberText(description.images)), job.cancel));
    });
    step(notLoaded, [&] {
        TableChanges all;
        for (NewRows& rows : earlierRows) all.add(rows.table), rows.remove();
        loadSolution(solved, block.type, options, description.map, solution, job.cancel);
        all.commit();
    });
    if (!solution.messages) return description.map;
    int32_t told = 0;
    while (findProperty(solution.messages, "Messages[" + numberText(told + 1) + "]")) ++told;
    for (const std::string& text : description.leftOut)
        setProperty(solution.messages, "Messages[" + numberText(++told) + "]", "[WARNING:]" + text);
    return description.map;
}

}  // namespace vexa
