// What operations on whole rasters stand on. One names its inputs and outputs, and writes what it does with a block; the
// rest (grids, reading, writing, statistics, what crosses the edges of blocks) is done here:
//
//     class Ridge final : public StateOperation {
//         void bindInputs() override {
//             surface_ = &input("Surface");
//             defineFrom(*surface_);
//             output("Ridge", {.type = PT_U8});
//         }
//         std::vector<rstPixelType> layout() const override { return {PT_F32, PT_U8}; }
//         void create(OperationBlock& block) override { read(*surface_, block.box, block.planes[0].plane()); }
//         void relax(OperationBlock& block) override { ... }  // until nothing changes inside of it
//         void writeResults(const OperationBlock& block) override {
//             write("Ridge", block, block.planes[1].plane());
//         }
//     };
//
// A block of a StateOperation holds its own cells and `margin` cells around them. Those around it belong to its neighbours:
// it reads them and never changes them; after a run that changed the outer cells of one block, the others see them as
// they are now and run again. So an operation whose cells follow from those beside them by a rule with one answer has the
// same result however the raster is cut. Operations that want something else stand on `Operation` itself and say what a
// block does in BlockWork's own terms.
#pragma once

#include <vexa/operation.h>

#include "operation/framework/block_work.h"
#include "operation/framework/ending.h"
#include "operation/framework/state_store.h"
#include "platform/core/containers.h"
#include "platform/core/usable_memory.h"
#include "platform/raster_core/pixel_source.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/value_scale.h"
#include "statistics/band_statistics.h"

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <optional>

namespace vexa {

// What the cells of an input are, and so how they come onto those of the results where theirs are others.
enum class InputKind {
    numbers,  // as they are stored; each cell gets that of the one that its middle lies in
    amounts,  // the same, in the values that they stand for (value_scale.h): what is measured or added up
    surface,  // amounts that are mixed from the cells around
    places,   // where something is: none gets lost (places_in_cells.h)
};

struct OperationInput {
    std::string name;
    InputKind kind = InputKind::numbers;
    std::shared_ptr<const PixelSource> source;
    int32_t band = 1;
    const SourceBand& info() const { return shape->bands.at(static_cast<size_t>(band - 1)); }
    std::shared_ptr<const SourceShape> shape;
    Ref<IUnknown> object;                // what the caller gave, opened
    std::shared_ptr<RasterSource> file;  // which has its table and its statistics; null where pixels are computed
    ValueScale scale;                    // what its numbers stand for; plain for amounts
    SpatialReference reference;          // its own, also where it is read in that of the results
    enum class Seen { unread, none, some };
    std::shared_ptr<std::atomic<Seen>> seen = {};  // what a run has found of its cells with data so far
};

struct IntegerBins {
    double first = 0;
    int32_t count = 8192;
};

IntegerBins binsBetween(double least, double greatest);  // the usual ones where these are too many
// For results with the values of an input, as far as somebody knows them. None for fractions.
std::optional<IntegerBins> binsLike(const OperationInput& input);

struct OperationOutput {
    rstPixelType type = PT_S32;
    std::optional<double> noData;  // without one, a mask tells of cells without data
    bool noDataMayGo = false;      // so it does where a cell has that value
    int32_t bands = 1;
    std::optional<IntegerBins> histogram;  // with a bin for each; there is none when the result has others, too
    std::vector<std::string> bandNames = {};
    const OperationInput* like =
        nullptr;  // an input whose numbers it has: they mean the same, and have the same colours
};

// Of arguments, with the number of the text that tells logs of it.
class ToldFailure : public Failure {
public:
    ToldFailure(HRESULT code, std::string text, int32_t message) : Failure(code, std::move(text)), message(message) {}
    int32_t message;
};

class Operation : public BlockWork {
public:
    static constexpr int32_t usualBlock = 1024;

    // Raises what is wrong with the arguments: a raster that can't be opened, none to make. `written`: by a person, as
    // IBellmanOperationHelp has it.
    void bind(IPropertySet* arguments, bool written = false);
    // Whether arguments, or the files of inputs, have changed since. Where the set names other results by now, it belongs to
    // another operation: hosts may bind several with one set before they run the first.
    bool hasNewArguments() const;

    // Of the raster that comes out, or of the part of it that a map extent touches.
    virtual BlockGrid grid(const Box2* extent = nullptr) const;
    int32_t blockSize = usualBlock;
    std::optional<int64_t> memory;  // for the states of blocks; else its share of what is free

    // What the states of blocks need in temporary files, in bytes: all together, and in the latest run.
    virtual int64_t expectedTemporaryBytes() const { return 0; }
    virtual int64_t temporaryBytes() const { return 0; }

    const SourceShape& shape() const { return shape_; }
    const std::map<std::string, OperationInput>& inputs() const { return inputs_; }
    int32_t threads() const { return argument("Threads", 0); }  // that the caller allows it; 0: he didn't say
    const OperationOutput& mainOutput() const { return outputs_.at(mainOutput_).what; }
    // After `finish`, in the order in which the operation named them.
    const std::vector<std::shared_ptr<RasterSource>>& results() const { return results_; }
    struct Notice {
        int32_t type, code;  // as IBellmanMessage has them
        std::vector<std::string> values;
        std::string text;  // without a code
    };
    const std::vector<Notice>& notices() const { return notices_; }  // for the caller, after `finish`

    // Ask for all that the operation knows of in bindInputs: arguments that nobody asks for there are refused.
    Variant argument(const std::string& name) const;
    template<class T> T argument(const std::string& name, T otherwise) const {
        const Variant value = argument(name);
        return value.empty() ? otherwise : as<T>(name, value);
    }
    // One of some words, of which callers know the spelling. What a person wrote is brought to it, or refused.
    std::string word(const std::string& name, std::initializer_list<std::string_view> known) const;
    bool isThere(
        const std::string& name) const;  // a switch that counts whatever its value is, but for a person's "false"
    // A property set; or a text such as "Capacity=500, StartCost=20" for those who can only give texts. Null: not given.
    Ref<IPropertySet> namedValues(const std::string& name, std::span<const std::string_view> known) const;
    bool isWritten() const { return written_; }

    void prepare(const BlockGrid& grid) override;
    void finish() override;
    // A part of an input, at the cells of the results; those outside of what is worked on are invalid. On any thread.
    void read(const OperationInput& input, const Box& box, const Plane& target) const;
    void abandon();  // leaves no trace of outputs that aren't finished

protected:
    virtual void bindInputs() = 0;
    int64_t takeMemory(int64_t wanted);  // in `prepare`: how much of it, for as long as the work lasts
    // What callers hear when an input is missing or can't be read, and when they want no result at all.
    HRESULT withoutInput = E_INPUT_RASTER, withoutResult = E_INVALIDARG;
    bool resultsKeepPlaces = false;  // among the results stands null for each that isn't wanted

    // For bindInputs. All inputs come before defineFrom.
    const OperationInput& input(const std::string& name, InputKind kind = InputKind::numbers);
    const OperationInput* optionalInput(const std::string& name,
                                        InputKind kind = InputKind::numbers);  // null: not given
    // Some of the places alone, by their values; and other values for them, of what lies there: where that is nothing, they
    // have 0. Both may be missing. `results`: whose cells the results will have, if not those of the values.
    void choosePlaces(const OperationInput& places, std::function<bool(double)> counts,
                      const OperationInput* values = nullptr, const OperationInput* results = nullptr);
    // The results have its cells and its reference, and all inputs are read in these.
    void defineFrom(const OperationInput& input);
    // False when the caller doesn't want it, or can't have it.
    bool output(const std::string& name, const OperationOutput& output, bool canBeMade = true);
    bool wants(const std::string& name) const { return outputs_.contains(name); }
    int32_t outputCount() const { return static_cast<int32_t>(outputs_.size()); }
    std::vector<double> numbers(const std::string& name) const;  // an array, one number, or a text such as "3, 5"

    // For runs, on any thread.
    // A plane that covers `box`, of which `part` is written: a block, or one piece of it after the other.
    void write(const std::string& output, const Box& part, const Box& box, const Plane& source) {
        write(output, part, box, {&source, 1});
    }
    void write(const std::string& output, const Box& part, const Box& box, std::span<const Plane> bands);

    double cellWidth() const { return shape_.grid.cellWidth; }
    double cellHeight() const { return shape_.grid.cellHeight; }
    const BlockGrid& blocks() const { return blocks_; }
    void notice(const std::string& text) { notices_.push_back({50, 0, {}, text}); }
    void warn(int32_t code) { notices_.push_back({50, code, {}, {}}); }
    void tell(int32_t code, std::vector<std::string> values) { notices_.push_back({0, code, std::move(values), {}}); }

private:
    void readThrough(const OperationInput& input, std::shared_ptr<const PixelSource> source);  // instead of its own
    template<class T> static T as(const std::string& name, const Variant& value) {
        try {
            return value.as<T>();
        } catch (const Failure&) {
            fail(E_INVALIDARG,
                 "\"" + name + "\" has to be " + (std::is_same_v<T, bool> ? "true or false." : "a number."));
        }
    }
    Ending ending() const;
    void describeLike(const OperationInput& input, NewRaster& shape, AttributeTable& table) const;
    void checkScale(const std::string& name, RasterSource& made);
    std::string knownNames() const;
    void refuseUnknown() const;

    struct Output {
        OperationOutput what;
        std::string path;
        std::unique_ptr<RasterWriter> writer;
        std::mutex mutex;
        std::vector<BandStatistics> statistics;     // of each band
        std::vector<std::vector<Moments>> moments;  // of each block and band, so that the order of blocks never matters
        AttributeTable table;                       // of the classes that it shares with an input
    };

    Ref<IPropertySet> arguments_;
    Variant boundNames_, boundValues_;        // what the set held when it was bound
    mutable std::vector<std::string> asked_;  // while it is bound
    bool binding_ = false, written_ = false;
    std::map<std::string, OperationInput> inputs_;
    std::map<std::string, Output> outputs_;
    std::vector<std::string> order_;  // of all that there could be
    std::string mainOutput_;
    SourceShape shape_;
    BlockGrid blocks_;
    std::vector<std::shared_ptr<RasterSource>> results_;
    std::vector<Notice> notices_;
    std::optional<MemoryShare> share_;
};

// A block's cells as a StateOperation sees them.
struct OperationBlock {
    int32_t index = 0;
    Box own, box;       // its own cells; with those around it
    bool first = true;  // in this stage
    Planes planes;      // over `box`; those outside the raster are 0 and invalid

    size_t at(int32_t column, int32_t row) const { return static_cast<size_t>(box.at(column, row)); }
    template<class T> T* cells(size_t plane) const { return static_cast<T*>(planes[plane].plane().pixels); }
    const BitMask& valid(size_t plane) const { return planes[plane].plane().valid; }
    // work(index) for each of its own cells, row by row.
    template<class Work> void forEachOwn(Work&& work) const {
        for (int32_t row = own.row; row < own.endRow(); ++row) {
            const size_t first = at(own.column, row);
            for (size_t i = first; i < first + static_cast<size_t>(own.width); ++i) work(i);
        }
    }
    // How far the neighbour in a direction (0 to 7, clockwise from east) is away in the planes.
    ptrdiff_t step(int direction) const {
        return fmm::rowStep[static_cast<size_t>(direction)] * ptrdiff_t{box.width} +
               fmm::columnStep[static_cast<size_t>(direction)];
    }
};

class StateOperation : public Operation {
public:
    int64_t expectedTemporaryBytes() const override;
    int64_t temporaryBytes() const override { return filed_; }
    void prepare(const BlockGrid& grid) override;
    std::vector<int32_t> run(int32_t block, bool first) final;
    void save(int32_t block) final;
    int64_t bytesFor(int32_t block) const final { return 2 * stateBytes(blockOf(block).box.cells()); }  // and results
    void finish() override;

protected:
    int32_t margin = 1;
    size_t shared = 1;  // so many of the first planes are seen by the neighbours

    virtual std::vector<rstPixelType> layout() const = 0;  // the type says how wide a cell is; what it holds is yours
    virtual void create(OperationBlock& block) = 0;        // all of its box; the planes are 0 and invalid before
    virtual void relax(OperationBlock& block) = 0;         // until nothing changes inside of it
    virtual void writeResults(const OperationBlock& block) = 0;

    void write(const std::string& output, const OperationBlock& block, const Plane& source) {
        Operation::write(output, block.own, block.box, source);
    }

private:
    struct Strip {
        Box box;
        Planes planes;
    };
    int64_t stateBytes(int64_t cells) const;
    OperationBlock blockOf(int32_t index) const;
    std::map<int32_t, Strip> strips(const OperationBlock& block) const;  // what each neighbour sees of it
    bool takeNews(OperationBlock& block);

    std::unique_ptr<StateStore> store_;
    int64_t filed_ = 0;
    std::vector<std::map<int32_t, Strip>> news_;  // for each block, by its neighbours
    std::mutex newsMutex_;
};

}  // namespace vexa
