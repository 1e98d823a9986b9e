// The base classes for operations on whole rasters. A derived class names its inputs and outputs, and implements the
// work on a block. The rest (grids, reading, writing, statistics, exchange between blocks) is done here:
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
// A block of a StateOperation has its own cells and `margin` cells around them, which belong to its neighbours and are
// read-only. After a run that changed cells near the edge of a block, its neighbours get the new values and run again.
// So an operation whose cells follow from their neighbours by a rule with a unique solution has the same result however
// the raster is divided. Other operations derive from `Operation` and implement BlockWork themselves.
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

// What an input contains, which determines how it is resampled to the cells of the results.
enum class InputKind {
    numbers,  // stored numbers; each cell gets the one at its centre
    amounts,  // nearest neighbour as well, but scaled to true values (value_scale.h): measured or summed quantities
    surface,  // true values, interpolated from the surrounding cells
    places,   // locations of objects, of which none may get lost (places_in_cells.h)
};

struct OperationInput {
    std::string name;
    InputKind kind = InputKind::numbers;
    std::shared_ptr<const PixelSource> source;
    int32_t band = 1;
    const SourceBand& info() const { return shape->bands.at(static_cast<size_t>(band - 1)); }
    std::shared_ptr<const SourceShape> shape;
    Ref<IUnknown> object;                // the caller's object, opened
    std::shared_ptr<RasterSource> file;  // has the attribute table and statistics; null for computed pixels
    ValueScale scale;                    // converts stored numbers to true values; identity for amounts
    SpatialReference reference;          // the input's own, even if it is read in that of the results
    enum class Seen { unread, none, some };
    std::shared_ptr<std::atomic<Seen>> validity = {};  // whether a run has found valid cells so far
};

struct IntegerBins {
    double firstValue = 0;
    int32_t count = 8192;
};

IntegerBins binsBetween(double least, double greatest);  // the default bins if there would be too many
// Bins for a result with the values of an input, if their range is known. None for floating-point values.
std::optional<IntegerBins> binsLike(const OperationInput& input);

struct OperationOutput {
    rstPixelType type = PT_S32;
    std::optional<double> noData;  // without a NoData value, a mask marks invalid cells
    bool noDataMayGo = false;      // a mask replaces the NoData value if a valid cell has that value
    int32_t bands = 1;
    std::optional<IntegerBins> histogram;  // a bin for each integer; dropped if the result contains other values
    std::vector<std::string> bandNames = {};
    // An input with the same meaning of values, whose colours and attribute table are copied.
    const OperationInput* like = nullptr;
};

// An invalid argument, with the number of the message that goes into logs.
class NumberedFailure : public Failure {
public:
    NumberedFailure(HRESULT code, std::string text, int32_t message)
        : Failure(code, std::move(text)), message(message) {}
    int32_t message;
};

class Operation : public BlockWork {
public:
    static constexpr int32_t usualBlock = 1024;

    // Reads the arguments and opens the inputs. Throws if an argument is invalid or no output is requested. `isWritten`
    // means that a user wrote the arguments as text, as through IBellmanOperationHelp; they are then checked strictly.
    void bind(IPropertySet* arguments, bool isWritten = false);
    // Whether the arguments, or the files of inputs, have changed since `bind`. False if the property set names other
    // results by now: then it belongs to another operation, as hosts may bind several with one set before they run the
    // first.
    bool hasNewArguments() const;

    // The blocks of the result, or of the part that a map extent touches.
    virtual BlockGrid grid(const Box2* extent = nullptr) const;
    int32_t blockSize = usualBlock;
    std::optional<int64_t> memory;  // for the state of blocks; by default a share of the free memory

    // Size of temporary files for the state of blocks, in bytes: the expected maximum, and the size in the last run.
    virtual int64_t expectedTemporaryBytes() const { return 0; }
    virtual int64_t temporaryBytes() const { return 0; }

    const SourceShape& shape() const { return shape_; }
    const std::map<std::string, OperationInput>& inputs() const { return inputs_; }
    int32_t threads() const { return argument("Threads", 0); }  // as allowed by the caller; 0: unspecified
    const OperationOutput& mainOutput() const { return outputs_.at(mainOutput_).description; }
    // The datasets that were written, in the order in which the operation defined its outputs. Available after
    // `finish`.
    const std::vector<std::shared_ptr<RasterSource>>& results() const { return results_; }
    struct Notice {
        int32_t type, code;  // as in IBellmanMessage
        std::vector<std::string> values;
        std::string text;  // used if there is no code
    };
    const std::vector<Notice>& notices() const { return notices_; }  // for the caller, available after `finish`

    // The value of an argument. bindInputs must read every argument that the operation knows, as all others are
    // refused.
    Variant argument(const std::string& name) const;
    template<class T> T argument(const std::string& name, T otherwise) const {
        const Variant value = argument(name);
        return value.empty() ? otherwise : as<T>(name, value);
    }
    // The value of an argument with a fixed set of words. The spelling of text that users write is corrected; unknown
    // words are refused.
    std::string word(const std::string& name, std::initializer_list<std::string_view> knownWords) const;
    // Whether the argument exists, whatever its value, except for "false" written by a user.
    bool isThere(const std::string& name) const;
    // A property set, which may also be given as text, such as "Capacity=500, StartCost=20". Null if the argument is
    // missing.
    Ref<IPropertySet> namedValues(const std::string& name, std::span<const std::string_view> knownNames) const;
    bool isWritten() const { return isWritten_; }
    // Replaces what a user wrote by what hosts would pass, since the operation may be stored with its arguments.
    void correctArgument(const std::string& name, const Variant& value);

    void prepare(const BlockGrid& grid) override;
    // Six numbers a cell, for inputs, work and results.
    int64_t bytesFor(int32_t block) const override { return 48 * blocks_.block(block).cells(); }
    void finish() override;
    bool finishReports() const override { return ending().pyramids; }
    // Reads a part of an input in the cells of the results. Cells outside of the processed area are invalid.
    // Thread-safe.
    void readCells(const OperationInput& input, const Box& box, const Plane& target) const;
    OwnedPlane readCells(const OperationInput& input, const Box& box, rstPixelType type = PT_F64) const;
    void abandon();  // deletes unfinished outputs

protected:
    virtual void bindInputs() = 0;
    // To be called in `prepare`; returns how much memory the operation may use until it ends. See MemoryShare.
    int64_t takeMemory(int64_t wanted, bool leavesHalf = true);
    // Result codes for a missing or unreadable input, and for a run without any requested output.
    HRESULT withoutInput = E_INPUT_RASTER, withoutResult = E_INVALIDARG;
    bool resultsKeepPlaces = false;  // the list of results has null for outputs that weren't requested

    // The following functions are for bindInputs. All inputs must be defined before defineFrom.
    const OperationInput& input(const std::string& name, InputKind kind = InputKind::numbers);
    const OperationInput* optionalInput(const std::string& name,
                                        InputKind kind = InputKind::numbers);  // null: not given
    // Restricts places to those that `keepChosen` leaves valid in a plane of PT_F64, and gives them the value that
    // `values` has at their position, or 0 if it has none. Both are optional. `results` is the input whose cells the
    // results will have, if that isn't `values`.
    void choosePlaces(const OperationInput& places, std::function<void(const Plane&)> keepChosen,
                      const OperationInput* values = nullptr, const OperationInput* results = nullptr);
    // Takes over the cells and the reference of this input for the results. All other inputs are resampled to them.
    void defineFrom(const OperationInput& input);
    // Defines an output. Returns false if the caller doesn't want it or if it can't be made.
    bool output(const std::string& name, const OperationOutput& output, bool canBeMade = true);
    bool wants(const std::string& name) const { return outputs_.contains(name); }
    int32_t outputCount() const { return static_cast<int32_t>(outputs_.size()); }
    // Reads numbers from an array, a single number or a text such as "3, 5".
    std::vector<double> numbers(const std::string& name) const;

    // Thread-safe. `source` covers `box`, of which `part` is written: a whole block, or successive pieces of one.
    void write(const std::string& output, const Box& part, const Box& box, const Plane& source) {
        write(output, part, box, {&source, 1});
    }
    void write(const std::string& output, const Box& part, const Box& box, std::span<const Plane> bands);

    double cellWidth() const { return shape_.grid.cellWidth; }
    double cellHeight() const { return shape_.grid.cellHeight; }
    // How many metres a unit of the results' map is. For degrees, the mean of both directions at the raster's centre.
    double metresPerMapUnit() const;
    const BlockGrid& blocks() const { return blocks_; }
    void notice(const std::string& text) { notices_.push_back({50, 0, {}, text}); }
    void warn(int32_t code) { notices_.push_back({50, code, {}, {}}); }
    void addNotice(int32_t code, std::vector<std::string> values) {
        notices_.push_back({0, code, std::move(values), {}});
    }

private:
    // Replaces the input's source.
    void readThrough(const OperationInput& input, std::shared_ptr<const PixelSource> source);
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
        OperationOutput description;
        std::string path;
        std::unique_ptr<RasterWriter> writer;
        std::mutex mutex;
        std::vector<BandStatistics> statistics;     // by band
        std::vector<std::vector<Moments>> moments;  // by block and band; merged in a fixed order at the end
        AttributeTable table;                       // attribute table copied from an input
    };

    Ref<IPropertySet> arguments_;
    Variant boundNames_, boundValues_;                // the contents of the argument set when it was bound
    mutable std::vector<std::string> readArguments_;  // names of the arguments that were read while binding
    bool binding_ = false, isWritten_ = false;
    std::map<std::string, OperationInput> inputs_;
    std::map<std::string, Output> outputs_;
    std::vector<std::string> order_;  // names of all possible outputs
    std::string mainOutput_;
    SourceShape shape_;
    BlockGrid blocks_;
    std::vector<std::shared_ptr<RasterSource>> results_;
    std::vector<Notice> notices_;
    std::optional<MemoryShare> share_;
};

// The cells of a block, as a StateOperation sees them.
struct OperationBlock {
    int32_t index = 0;
    Box ownCells, box;       // its own cells; these with the margin
    bool isFirstRun = true;  // first run in this stage
    Planes planes;           // cover `box`; cells outside of the raster are 0 and invalid

    size_t indexOf(int32_t column, int32_t row) const { return static_cast<size_t>(box.at(column, row)); }
    template<class T> T* cells(size_t plane) const { return static_cast<T*>(planes[plane].plane().pixels); }
    const BitMask& maskOf(size_t plane) const { return planes[plane].plane().mask; }
    // Calls work(index) for each of the block's own cells, row by row.
    template<class Work> void forEachOwn(Work&& work) const {
        for (int32_t row = ownCells.row; row < ownCells.endRow(); ++row) {
            const size_t first = indexOf(ownCells.column, row);
            for (size_t i = first; i < first + static_cast<size_t>(ownCells.width); ++i) work(i);
        }
    }
    // Offset in the planes to the neighbour in a direction (0 to 7, clockwise from east).
    ptrdiff_t step(int direction) const {
        return fmm::rowStep[static_cast<size_t>(direction)] * ptrdiff_t{box.width} +
               fmm::columnStep[static_cast<size_t>(direction)];
    }
};

class StateOperation : public Operation {
public:
    int64_t expectedTemporaryBytes() const override;
    int64_t temporaryBytes() const override { return bytesInFile_; }
    void prepare(const BlockGrid& grid) override;
    std::vector<int32_t> run(int32_t block, bool first) final;
    void save(int32_t block) final;
    // The block's state, and as much again for its results; but some operations have no state.
    int64_t bytesFor(int32_t block) const final {
        return std::max(2 * stateBytes(blocks().block(block)), Operation::bytesFor(block));
    }
    void finish() override;

protected:
    int32_t margin = 1;
    size_t sharedPlaneCount = 1;  // number of planes, from the first on, that neighbours receive

    // Determines only the size of a cell; an operation may store other types of that size.
    virtual std::vector<rstPixelType> layout() const = 0;
    virtual void create(OperationBlock& block) = 0;  // initialises the whole box; the planes are 0 and invalid before
    virtual void relax(OperationBlock& block) = 0;   // computes until nothing changes inside of the block
    virtual void writeResults(const OperationBlock& block) = 0;

    void write(const std::string& output, const OperationBlock& block, const Plane& source) {
        Operation::write(output, block.ownCells, block.box, source);
    }

private:
    struct Strip {
        Box box;
        Planes planes;
    };
    int64_t stateBytes(const Box& own) const;  // of a block, with its margin
    int64_t stateBytes(const BlockGrid& grid) const;
    OperationBlock blockOf(int32_t index) const;
    std::map<int32_t, Strip> strips(const OperationBlock& block) const;  // the parts that each neighbour receives
    bool takeNews(OperationBlock& block);

    std::unique_ptr<StateStore> store_;
    int64_t bytesInFile_ = 0;
    std::vector<std::map<int32_t, Strip>> news_;  // by receiving block and sender
    std::mutex newsMutex_;
};

}  // namespace vexa
