// Smooths the boundaries between zones by morphological closing: zones expand into their neighbours and shrink back, so
// that thin parts vanish. Where zones meet, the one with the higher priority wins; a second run gives precedence to the
// lower priority.
#include "operation/framework/operation_object.h"
#include "operation/generalization/zone_smoothing.h"

#include <vexa/persist.h>

#include <map>

namespace vexa {
namespace {

// bindInputs turns the arguments into twice_ and the two maps, and save reads them for each block.
// As blocks are independent, run has nothing to do, and save reads a margin of cells around its
// block instead of waiting for neighbours.
class BoundaryClean final : public Operation {
    void bindInputs() override {
        withoutResult = E_OUTPUT_RASTER;
        raster_ = &input("Raster");
        defineFrom(*raster_);
        if (!isInteger(raster_->info().type)) fail(E_INVALIDARG, "The zones aren't whole numbers.");
        // Hosts pass a boolean, or a number that counts as one. Whoever writes 1 wants a single run.
        if (isWritten() && argument("NumberOfRuns") == Variant(std::string("1")))
            correctArgument("NumberOfRuns", false);
        // Must follow the correction above, since it reads the same argument again.
        twice_ = argument("NumberOfRuns", true);
        // Leftover entries of an earlier call would make the loop below skip new pairs, as it
        // keeps what is already there.
        priorities_.clear();
        zones_.clear();
        const auto sort = argument("SortType", int32_t{-1});
        const bool hasKeys = !argument("RemapKeys").empty(), hasValues = !argument("RemapValues").empty();
        if (sort == 2 || sort == 3) {
            const std::vector<int32_t> keys = words("RemapKeys"), values = words("RemapValues");
            if (values.size() < keys.size())
                fail(E_INVALIDARG, "\"RemapValues\" has fewer entries than \"RemapKeys\".");
            // A pair is entered only if both its zone and its priority are new, so each map is the
            // exact inverse of the other and the way back is unambiguous. Keys 1, 2, 2 with values
            // 5, 5, 6 give 1-5 and 2-6: the middle pair is skipped because priority 5 is taken.
            // Values beyond the last key are ignored.
            for (size_t i = 0; i < keys.size(); ++i)
                if (!priorities_.contains(keys[i]) && !zones_.contains(values[i]))
                    priorities_[keys[i]] = values[i], zones_[values[i]] = keys[i];
        } else if (isWritten() && (hasKeys || hasValues)) {
            fail(E_INVALIDARG, "Priorities count only with a \"SortType\" of 2 or 3.");
        }
        output("OutputDataset", {.type = raster_->info().type,
                                 .noData = raster_->info().noData,
                                 .histogram = binsLike(*raster_),
                                 .like = raster_});
    }
    // Accepts a list of numbers or a blob of 32-bit integers. Numbers from a list lose their
    // fraction: 2.7 becomes 2.
    std::vector<int32_t> words(const std::string& name) const {
        const auto stream = argument(name).object<IBlobStream>();
        if (!stream) {
            const std::vector<double> found = numbers(name);
            if (found.empty()) fail(E_INVALIDARG, "The sort needs \"" + name + "\".");
            return {found.begin(), found.end()};
        }
        const uint8_t* bytes = nullptr;
        uint32_t count = 0;
        check(stream->GetBuffer(&bytes, &count));
        // Bytes after the last whole word are dropped: 10 bytes give 2 words. The words are copied
        // as they lie in memory, so they must have the byte order of the machine.
        std::vector<int32_t> words(count / 4);
        std::memcpy(words.data(), bytes, words.size() * 4);
        return words;
    }

    std::vector<int32_t> run(int32_t, bool) override { return {}; }  // blocks don't depend on each other's results

    void save(int32_t index) override {
        // What becomes of a cell depends on its surroundings, so four more cells are read on each
        // side: a block of 100 by 100 cells is worked on as 108 by 108. Only its own cells are
        // written at the end, so the margins of neighbouring blocks may overlap.
        const Box ownCells = blocks().block(index), box = ownCells.grown(4);
        const OwnedPlane pixels = readCells(*raster_, box);
        const PlaneView<double> plane = pixels.plane().as<double>();
        Zones zones{
            box, blocks().area, {plane.pixels, plane.pixels + plane.size()}, std::vector<uint8_t>(plane.size())};
        // Exchanges values in place, for both directions. Without priorities the maps are empty
        // and the values stay. Cells without data are skipped, because their numbers mean nothing
        // and would not be found in the map.
        const auto replace = [&](const std::map<double, double>& by) {
            if (by.empty()) return;
            for (size_t i = 0; i < zones.values.size(); ++i) {
                if (!zones.hasData[i]) continue;
                const auto found = by.find(zones.values[i]);
                if (found == by.end()) fail(E_INVALIDARG, "\"RemapKeys\" lacks one of the raster's zones.");
                zones.values[i] = found->second;
            }
        };
        for (size_t i = 0; i < plane.size(); ++i) zones.hasData[i] = plane.mask.isValid(i);
        // Smoothing compares the numbers in zones.values, so priorities have to stand there before
        // it starts, and zones must be put back after the last run. With keys 1, 2, 7 and values
        // 3, 1, 2, zone 1 enters as 3 and prevails over the others in the first run; afterwards 3
        // becomes 1 again.
        replace(priorities_);
        zones.growAndShrinkBack();
        if (twice_) zones.shrinkAndGrowBack();
        replace(zones_);
        // Smoothing may also move the border of the data, so the mask is written back along with
        // the values. The view shares its memory with `pixels`, which is what gets written.
        for (size_t i = 0; i < plane.size(); ++i) plane.mask.put(i, zones.hasData[i]);
        std::ranges::copy(zones.values, plane.pixels);
        write("OutputDataset", ownCells, box, pixels.plane());
    }

    const OperationInput* raster_ = nullptr;
    bool twice_ = true;
    std::map<double, double> priorities_, zones_;  // priority by zone, and zone by priority
};

struct BoundaryCleanOperation final : OperationObject<BoundaryCleanOperation, BoundaryClean> {
    static constexpr Guid clsid = classes::BoundaryCleanOperation;
    static constexpr auto className = "BoundaryCleanOperation";
    static constexpr auto purpose = "smooths the boundaries between zones";
    static constexpr auto usage = "Raster [NumberOfRuns SortType RemapKeys RemapValues] -> OutputDataset";
    static constexpr auto details =
        "  NumberOfRuns=1          one run, in which greater values win; by default, lesser ones win in a second run\n"
        "  SortType=2              or 3: priorities decide instead of values. \"RemapKeys\" lists the zones,\n"
        "                          \"RemapValues\" the priority of each: \"1, 2, 7\"\n";
};
REGISTER_CLASS(BoundaryCleanOperation);

}  // namespace
}  // namespace vexa
