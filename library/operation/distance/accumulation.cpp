// Cost distance: the least accumulated cost from a source to each cell, over a cost raster and a surface, with factors
// for direction and slope, planar or geodesic. The distance engine solves single blocks. Here blocks exchange their
// edge cells in rounds, so that the result is the same on any number of threads.
#include "distance_engine/frame/engine.h"
#include "operation/distance/factor_arguments.h"
#include "operation/distance/source_characteristics.h"
#include "operation/distance/source_table.h"
#include "operation/distance/wrap_seam.h"
#include "operation/framework/operation_object.h"
#include "platform/core/draft.h"
#include "platform/core/messages.h"
#include "platform/core/usable_cores.h"
#include "platform/core/usable_memory.h"
#include "platform/geometry/heights.h"
#include "platform/geometry/horizon.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_core/read_tiles.h"

#include <atomic>
#include <chrono>
#include <cmath>

namespace vexa {
namespace {

// Turns the arguments into engine settings, cuts the raster into blocks and solves these in
// rounds. bindInputs fills the settings and prepare completes them for the chosen grid. run then
// solves a block together with its margin and leaves changed edges in news_, which nextStage hands
// over as the inbox_ of the next round. Once no block has news, save writes each block and finish
// gives the warnings gathered on the way. The engine reaches rasters and projection only through
// Host, which passes its calls on to readInput, writeOutput and toGeographic_.
class Accumulation final : public Operation {
public:
    Accumulation() { blockSize = 4096; }

private:
    // Gives the engine access to inputs and outputs for one block.
    class Host final : public fmm::Host {
    public:
        Host(const Accumulation& operation, const Box& block)
            : operation_(operation), cells_(static_cast<double>(block.cells())) {}

        void readInput(fmm::Input input, const Box& box, fmm::InputPixels& pixels) override {
            operation_.readInput(input, box, pixels);
            // Only the cost input counts, so that optional inputs don't push the share of reading
            // beyond the cells of the block.
            if (input == fmm::Input::cost) readCount_ += box.cells();
            reportReading();
        }
        void writeOutput(fmm::Output output, const Box& box, const fmm::OutputPixels& pixels) override {
            // The host keeps a const reference, as reading changes nothing in the operation. The
            // cast is valid because run passes an operation that isn't const.
            const_cast<Accumulation&>(operation_).writeOutput(output, box, pixels);
            writtenCount_ += box.cells();
            // Each output adds an equal share: with four outputs, the first one brings this to
            // 0.25 when it is complete.
            reportProgress(static_cast<double>(writtenCount_) / cells_ / operation_.outputCount());
        }
        void progress(double done) override {
            // Hosts may take a while to answer, so they are asked by the clock.
            if (const auto now = Clock::now(); now - lastQuestion_ > std::chrono::milliseconds(50)) {
                // Set before asking, so that the pause is counted from the start of a question.
                lastQuestion_ = now;
                stopIfCancelled();
            }
            // A negative value means that there is no share of solving to report yet. Otherwise
            // solving fills what reading leaves: half done gives 0.2 + 0.8 * 0.5 = 0.6.
            if (done < 0) reportReading();
            else reportProgress(reading + (1 - reading) * done);
        }
        // Forward leads from the map to longitude and latitude, because bindPlaces builds the
        // projection in that order. It exists only after binding with GEODESIC, so neither
        // direction may be used for planar distances.
        void toGeographic(std::span<std::array<double, 2>> points) override { project(points, TransformForward); }
        void toMap(std::span<std::array<double, 2>> points) override { project(points, TransformReverse); }

    private:
        void project(std::span<std::array<double, 2>> points, vexaTransformDirection direction) const {
            std::vector<Coord> places;
            for (const auto& [x, y] : points) places.push_back({x, y});
            operation_.toGeographic_->apply(places, nullptr, direction);
            for (size_t i = 0; i < points.size(); ++i) points[i] = {places[i].x, places[i].y};
        }
        static constexpr double reading = 0.2;  // estimated share of reading in a block's first run
        void reportReading() const {
            // Capped at 1, as the engine may read cells more than once and progress must not pass
            // the share of reading.
            reportProgress(reading * std::min(1.0, static_cast<double>(readCount_) / cells_));
        }

        const Accumulation& operation_;
        const double cells_;  // number of cells in the block
        std::atomic<int64_t> readCount_ = 0;
        int64_t writtenCount_ = 0;
        using Clock = std::chrono::steady_clock;
        Clock::time_point lastQuestion_;
    };

    struct BlockCells {
        BlockCells(const Accumulation& operation, const Box& box)
            : host(operation, box), tiles(operation.settings_, host, box) {}
        // Has to stand before tiles, which receives it when constructed: members are built in this
        // order and destroyed in reverse.
        Host host;
        fmm::Tiles tiles;
    };
    using News = std::map<int32_t, std::vector<fmm::StatePixels>>;  // edge cells, by the block that sent them

    // The order of steps matters. Inputs come first, then the grid they define, then units and
    // method, then the factors that need those units, and last the outputs, which depend on the
    // kind of distance.
    void bindInputs() override {
        withoutInput = E_INVALIDARG;
        resultsKeepPlaces = true;
        // Starts from defaults, so that no setting of an earlier binding remains, such as source
        // numbers from a table.
        settings_ = {};
        const OperationInput& source = input("Source", InputKind::places);
        inputs_ = {{fmm::Input::source, &source}};
        const OperationInput* const values = optionalInput("Value");
        // Records an input only if it was given and returns whether it was. So the flags in
        // settings_.inputs agree with the keys of inputs_, and the engine doesn't ask for an input
        // that isn't there.
        const auto bound = [&](fmm::Input which, const char* name, InputKind kind) {
            const OperationInput* const found = optionalInput(name, kind);
            if (found) inputs_[which] = found;
            return found != nullptr;
        };
        inputs_[fmm::Input::cost] = &input("Cost", InputKind::amounts);
        settings_.inputs.cost = true;
        settings_.inputs.surface = bound(fmm::Input::surface, "Surface", InputKind::surface);
        settings_.inputs.horizontal = bound(fmm::Input::horizontal, "Horizontal", InputKind::amounts);
        settings_.inputs.vertical = bound(fmm::Input::vertical, "Vertical", InputKind::surface);
        settings_.inputs.destinations = bound(fmm::Input::destinations, "Destinations", InputKind::places);
        for (const auto& [name, found] : inputs())
            if (!isReal(found.info().type)) fail(E_NOTIMPL, "The cells of \"" + name + "\" have to be real numbers.");
        const SourceCharacteristics found = readSourceCharacteristics(*this, source);
        settings_.defaultCharacteristics = found.defaults;
        settings_.sourceCharacteristics = found.bySource;
        // A "Value" raster takes precedence over the field of the table: with it, sourceIds stays
        // empty.
        if (!values) settings_.sourceIds = readSourceIds(source, argument("ValueField"), {});
        choosePlaces(source, {}, values, inputs_[fmm::Input::cost]);
        // The result takes its grid from the cost raster, not from the sources.
        defineFrom(*inputs_[fmm::Input::cost]);
        // Accepts the arguments that processes with a shared working folder get. They have no effect here.
        for (const char* name : {"WorkData", "Messages", "MessageManager"}) argument(name);
        isWhole_ = argument("SingleBlock", false);

        // Has to run before the factors are read: it sets metresPerUnit for the vertical factor
        // and geodesic for the choice of network distance.
        bindPlaces();
        const auto horizontal = horizontalFactorOf(*this, settings_.inputs.horizontal);
        const auto vertical = verticalFactorOf(*this, settings_.inputs.vertical, settings_.metresPerUnit);
        if (horizontal) settings_.horizontalFactor = *horizontal;
        if (vertical) settings_.verticalFactor = *vertical;
        // On the ellipsoid the argument has no effect, and paths stay free of the cells'
        // directions.
        settings_.networkDistance = isThere("UseNetworkDistance") && !settings_.geodesic;
        // The cached answer belongs to the source raster of the previous binding.
        severalSources_.reset();
        // Free paths with factors need cells further away than direct neighbours. The margin also
        // sets the least size of a block in grid().
        settings_.margin = settings_.hasFactors() && !settings_.networkDistance ? 4 : 1;
        // The caller's number comes first, then the general setting if it is positive, then all
        // usable cores.
        threads_ = argument("ThreadsPerOperation", threads() > 0 ? threads() : static_cast<int32_t>(usableCores()));
        bindOutputs(values ? *values : source);
    }

    void bindPlaces() {
        const GridGeometry& grid = shape().grid;
        const SpatialReference& reference = shape().reference;
        settings_.cellWidth = grid.cellWidth;
        settings_.cellHeight = grid.cellHeight;
        settings_.west = grid.left;
        settings_.north = grid.top;
        // Without a coordinate system a map unit counts as a metre, so planar distances still
        // work.
        settings_.metresPerUnit = reference.isProjected() || reference.isGeographic() ? metresPerMapUnit() : 1;
        // An input that isn't bound gets 1, a neutral factor, so the map operator can't add a null
        // entry for it.
        const auto heightsOf = [&](fmm::Input which) {
            return inputs_.contains(which) ? metresPerHeight(inputs_[which]->reference) : 1;
        };
        settings_.surfaceMetresPerUnit = heightsOf(fmm::Input::surface);
        settings_.verticalMetresPerUnit = heightsOf(fmm::Input::vertical);

        // The method's name is case-sensitive for hosts. Any unknown value means planar.
        const std::string method = word("DistanceMethod", {"PLANAR", "GEODESIC"});
        const bool seamless = argument("WrapAroundSupport", true);
        isTorn_ = isRound_ = false;
        settings_.geodesic = method == "GEODESIC";
        // Everything below serves distances on the ellipsoid only, so planar runs never wrap
        // around.
        if (!settings_.geodesic) return;
        if (reference.isGeographic()) settings_.metresPerUnit = 1;  // distances on the ground are in metres then
        if (!reference.isGeographic() && !reference.isProjected())
            fail(E_FAIL, "The raster has no coordinate system, which distances on the ground need.");
        const SpatialReference geographic = reference.geographic();
        toGeographic_.emplace(reference, geographic);
        settings_.semiMajorAxis = reference.ellipsoid().semiMajorAxis;
        settings_.flattening = reference.ellipsoid().flattening;
        settings_.radiansPerUnit = geographic.unitFactor();
        settings_.inDegrees = reference.isGeographic();
        const double width = grid.columns * grid.cellWidth;
        isTorn_ = seamless && isTornAround(reference, grid.left, grid.left + width, grid.cellWidth);
        // A raster that wraps must reach around the world in its own map units. Otherwise both
        // sides remain edges.
        if (!seamless || !wrapsAround(reference, grid.left, grid.left + width, grid.cellWidth)) return;
        isRound_ = true;
        const auto [left, right] = *turnOf(reference);
        // What the columns leave uncovered of a full turn, in map units: a turn from -180 to 180
        // and a raster 359.5 wide leave a gap of 0.5.
        settings_.seamGap = right - left - width;
    }

    void bindOutputs(const OperationInput& values) {
        fmm::WantedOutputs& wantedOutputs = settings_.outputs;
        wantedOutputs.localDirectionAsBand = isThere("LocalDirectionAsBand");
        wantedOutputs.sourceLocationAsBand = isThere("SourceLocationAsBand");
        // The least float marks cells without data, as costs and directions don't come near it.
        const double nothing = rangeOf(PT_F32).minimum;
        wantedOutputs.distance = output(
            "Distance", {.type = PT_F32, .noData = nothing, .bands = wantedOutputs.localDirectionAsBand ? 2 : 1});
        wantedOutputs.localDirection = output("LocalDirection", {.type = PT_F32, .noData = nothing});
        // The type that fits the sources' numbers is sought only if "Allocation" is asked for.
        // Otherwise any type will do, since nothing is written.
        const rstPixelType numbers =
            argument("Allocation").empty()
                ? PT_S32
                : typeForNumbers(values, settings_.sourceIds, wantedOutputs.sourceLocationAsBand);
        wantedOutputs.allocation = output(
            "Allocation", ofSources(values, settings_.sourceIds, numbers, wantedOutputs.sourceLocationAsBand ? 3 : 1));
        wantedOutputs.globalDirection = output("GlobalDirection", {.type = PT_U16, .noData = rangeOf(PT_U16).maximum});
        wantedOutputs.sourceLocation =
            output("SourceLocation", {.type = PT_S32, .noData = -1, .bands = 2, .bandNames = {"row", "col"}});
        // Backlinks exist only if paths run from cell to cell. Other paths may cross cells in any direction.
        hasLinks_ = settings_.networkDistance || argument("Backlink").empty();
        // hasLinks_ is false only if "Backlink" was asked for without network distance. If results
        // are being written, that is an error. Otherwise the output is bound as unavailable and
        // prepare gives a notice.
        if (!hasLinks_ && isWritten())
            fail(withoutResult,
                 "\"Backlink\" needs UseNetworkDistance=true, and DistanceMethod=PLANAR: else no way leads "
                 "from cell to cell.");
        wantedOutputs.backlink = output("Backlink", {.type = PT_S16, .noData = -1}, hasLinks_);
    }

    // Blocks are the unit of parallel work, but each one delays the spreading of the result a little: about four along
    // each side keep all cores busy. A block receives its margin only from direct neighbours, so it must not be
    // narrower than the margin.
    BlockGrid grid(const Box2* extent) const override {
        BlockGrid grid = Operation::grid(extent);
        // The lower limit of 1 keeps an empty area from giving blocks of size 0, by which the
        // number of blocks couldn't be computed.
        const BlockGrid singleBlock{grid.area, std::max(1, grid.area.width), std::max(1, grid.area.height)};
        if (isWhole_ || !settings_.canBeCut()) return singleBlock;
        // Fits the block size along one side. The last block holds the remainder, which must not
        // be narrower than twice the margin, so the size grows until it isn't. With a margin of 4,
        // 1026 cells in blocks of 256 leave 2, too few; blocks of 257 leave 255.
        const auto fit = [&](int32_t size, int32_t all) {
            // A quarter of the side, raised to the next multiple of 256: 10000 cells give 2500 /
            // 256 = 9, so (9 + 1) * 256 = 2560.
            const int32_t least = 2 * settings_.margin, quarter = (all / 4 / 256 + 1) * 256;
            // The smaller limit wins over a large default, but the least width wins over both, as
            // neighbours can only supply margins from their own cells.
            size = std::max(std::min(size, std::max(quarter, usualBlock)), least);
            while (size < all && all % size != 0 && all % size < least) ++size;
            return size;
        };
        grid.blockWidth = fit(grid.blockWidth, grid.area.width);
        grid.blockHeight = fit(grid.blockHeight, grid.area.height);
        // Free paths from several sources are solved in one block. The question about sources
        // stands last because it may read the whole source raster, and it is skipped where the
        // answer can't matter.
        return grid.count() > 1 && !settings_.networkDistance && hasSeveralSources() ? singleBlock : grid;
    }
    // Stops at the second distinct number, so only a raster with a single source is read to its
    // end.
    bool hasSeveralSources() const {
        if (severalSources_) return *severalSources_;
        const OperationInput& ids = *inputs_.at(fmm::Input::source);
        std::optional<double> firstId;
        bool several = false;
        readTiles(*ids.source, 1024, 1024, [&](const CellWindow&, std::span<const Plane> bands) {
            visitPlane(bands[static_cast<size_t>(ids.band - 1)], [&](const auto& cells) {
                for (size_t i = 0; i < cells.size() && !several; ++i) {
                    if (!cells.mask.isValid(i)) continue;
                    // Numbers count without their fraction: 3.2 and 3.9 are both source 3.
                    const double id = std::trunc(static_cast<double>(cells.pixels[i]));
                    // The first valid number is stored and compared with itself, which gives
                    // false. For 7, 7, 9 the results are false, false, true. NaN is passed over,
                    // as it differs even from itself.
                    if (!std::isnan(id)) several = id != *(firstId ? firstId : firstId = id);
                }
            });
            // Returning false ends the reading of further tiles.
            return !several;
        });
        severalSources_ = several;
        return several;
    }

    void prepare(const BlockGrid& grid) override {
        Operation::prepare(grid);
        settings_.raster = grid.area;
        // Only an area of full width has neighbours across the seam. A part of the raster ends at
        // its own edges.
        settings_.wrapAround = isRound_ && grid.area.width == shape().grid.columns;
        settings_.singleBlock = grid.count() == 1;
        // One serial input is enough to keep the engine on a single thread, since several would
        // read from it at once.
        const bool serial =
            std::ranges::any_of(inputs_, [](const auto& input) { return input.second->source->isSerial(); });
        // Cores are used at one level only: several blocks run side by side with one thread each,
        // while a single block gets all threads for itself.
        settings_.threads = settings_.singleBlock && !serial ? threads_ : 1;
        // The largest block with its margin decides, because each block gets the same budget.
        int64_t blockBytes = 0;
        for (int32_t block = 0; block < grid.count(); ++block)
            blockBytes =
                std::max(blockBytes, fmm::Tiles::bytesFor(settings_, grid.block(block).grown(settings_.margin)));
        // All blocks stay in memory through all rounds, so the memory is taken for all at once and
        // shared out evenly. If 8 blocks receive 400 MB in all, each may use 50 MB. The limit of 1
        // keeps the budget positive.
        settings_.memoryBudget = std::max<int64_t>(1, takeMemory(blockBytes * grid.count(), false) / grid.count());
        settings_.bytesForOthers = freeMemory() / 2;
        settings_.scratchFolder = Draft::folderOnDisk();
        const auto count = static_cast<size_t>(grid.count());
        // A fresh vector of null pointers, by which run recognizes the first round. Unique
        // pointers can't be copied, so assign wouldn't compile.
        cells_ = decltype(cells_)(count);
        inbox_.assign(count, {});
        news_.assign(count, {});
        hasRaisedCosts_ = false;
        ignoredSources_ = 0;
        // Needs the raster and wrapAround from above, and has to be done before the first run, as
        // readInput looks the seams up.
        fillSeams();
        if (!settings_.geodesic && !shape().reference.isProjected()) warn(message::notProjected);
        // One factor serves both directions here, though a degree of longitude shrinks towards the
        // poles. A metresPerUnit of 111195 is shown as 111 km.
        if (!settings_.geodesic && shape().reference.isGeographic() &&
            (settings_.inputs.surface || settings_.inputs.vertical))
            notice("Slopes take a degree for " + std::to_string(std::lround(settings_.metresPerUnit / 1000)) +
                   " km in all directions: with DistanceMethod=GEODESIC they are exact.");
        if (isTorn_) warn(message::pathsEndAtEdges);
        if (!hasLinks_)
            notice("\"Backlink\" isn't made: only with \"UseNetworkDistance\" do ways lead from cell to cell.");
        for (const auto& [which, name] :
             {std::pair(fmm::Input::surface, "Surface"), {fmm::Input::vertical, "Vertical"}})
            if (inputs_.contains(which)) warnOfUntoldUnit(name, inputs_[which]->reference);
    }
    // On maps in feet, elevation models are often in metres all the same, and nothing in the file tells so.
    void warnOfUntoldUnit(const std::string& name, const SpatialReference& map) {
        // A vertical reference tells the unit, and on a map in metres the assumed unit is metres
        // already. Neither case needs a notice.
        if (map.verticalCode() != 0 || metresPerHeight(map) == 1) return;
        notice("\"" + name + "\" doesn't tell the unit of its heights, so they count in that of its map. If they are " +
               "metres, that is the wrong unit: use a copy whose reference says so, as EPSG:" +
               (map.code() > 0 ? std::to_string(map.code()) : "CODE") + "+5703 does.");
    }

    int64_t bytesFor(int32_t) const override { return 0; }  // `prepare` has taken the memory for all blocks
    // Several blocks go on until none has news, so the number of their rounds can't be told in
    // advance.
    int32_t stages() const override { return blocks().count() == 1 ? 1 : 0; }

    // A block is run in the first round and later only if a neighbour sent something. Without news
    // its result can't change, so it returns at once.
    std::vector<int32_t> run(int32_t index, bool) override {
        const auto position = static_cast<size_t>(index);
        const bool isFirst = !cells_[position];
        if (isFirst) {
            // The margin overlaps the neighbours, and the strips received later refer to this
            // shared zone.
            cells_[position] = std::make_unique<BlockCells>(*this, blocks().block(index).grown(settings_.margin));
            fmm::CreateEngineBlock(cells_[position]->tiles);
            // Counted when the block is created, so that later rounds don't add the same cells
            // again.
            ignoredSources_ += cells_[position]->tiles.sourcesDropped();
        } else if (inbox_[position].empty()) {
            return {};
        }
        // Undoes the releaseAddresses at the end of the previous run. Both run and save have to do
        // this before they use the tiles.
        cells_[position]->tiles.wake();
        // These pointers lead into inbox_, which stays unchanged during a round, as other blocks
        // write to news_ only. So neither a copy nor a lock is needed.
        std::vector<const fmm::StatePixels*> strips;
        for (const auto& [from, parts] : inbox_[position])
            for (const fmm::StatePixels& part : parts) strips.push_back(&part);
        const fmm::RunReport report = fmm::runEngineBlock(cells_[position]->tiles, {isFirst, strips});
        if (report.valueWarning) hasRaisedCosts_ = true;
        // Four edges and four corners. Sending only what changed lets the exchange come to an end.
        for (size_t side = 0; side < 8; ++side)
            if (report.changes[side] > 0) sendState(index, side);
        cells_[position]->tiles.releaseAddresses();
        return {};
    }

    // Sends the cells along one side or at one corner to the block there.
    void sendState(int32_t index, size_t side) {
        // Blocks are numbered row by row: with 4 columns, index 5 is column 1 of row 1.
        int32_t column = index % blocks().columns() + fmm::blocksAround[side].column;
        const int32_t row = index / blocks().columns() + fmm::blocksAround[side].row;
        // Adding the number of columns first keeps the remainder from being negative: with 4
        // columns, -1 becomes 3 and 4 becomes 0. Rows are never joined.
        if (settings_.wrapAround) column = (column + blocks().columns()) % blocks().columns();
        if (column < 0 || column >= blocks().columns() || row < 0 || row >= blocks().rows()) return;
        // Copied before the lock is taken, so that threads wait for each other only while the
        // strip is stored.
        fmm::StatePixels state = cells_[static_cast<size_t>(index)]->tiles.stateFor(side);
        const std::lock_guard lock(mutex_);
        // The map orders strips by sender, so the receiver gets them in the same order whichever
        // block finishes first. One sender may add several: with two columns that wrap around, the
        // same neighbour lies on both sides.
        news_[static_cast<size_t>(row * blocks().columns() + column)][index].push_back(std::move(state));
    }

    bool nextStage() override {
        // Blocks see only what was sent in the previous round, not what others send meanwhile. The
        // exchange takes no lock, so it must not overlap with a run.
        inbox_ = std::exchange(news_, std::vector<News>(inbox_.size()));
        return std::ranges::any_of(inbox_, [](const News& news) { return !news.empty(); });
    }

    void save(int32_t index) override {
        // Taking the block out of the list frees its memory when this method returns. It can't be
        // continued afterwards, as run would take it for a new one.
        const std::unique_ptr<BlockCells> cells = std::move(cells_[static_cast<size_t>(index)]);
        cells->tiles.wake();
        fmm::WriteEngineOutputs(cells->tiles);
    }

    // Warnings are given here, once for the whole raster, instead of by each block that met the
    // problem.
    void finish() override {
        if (hasRaisedCosts_) warn(message::costsNotPositive);
        if (ignoredSources_ > 0) {
            warn(message::sourcesWithoutCost);
            notice("Cells of sources that were left out: " + std::to_string(ignoredSources_));
        }
        Operation::finish();
    }

    // Fills the seam of a raster that covers all longitudes, for all inputs on which the cost of a move depends.
    void fillSeams() {
        // Cleared even if nothing follows, since readInput applies any seam it finds.
        seams_.clear();
        const Box& raster = settings_.raster;
        // With fewer than four columns, the two at the west side and the two at the east side
        // would overlap.
        if (!settings_.wrapAround || raster.width < 4) return;
        const auto columns = [&](fmm::Input which, int32_t first) {
            return readCells(*inputs_.at(which), {first, raster.row, 2, raster.height});
        };
        for (const fmm::Input which :
             {fmm::Input::cost, fmm::Input::surface, fmm::Input::horizontal, fmm::Input::vertical}) {
            if (!inputs_.contains(which)) continue;
            // Two columns at each side, over the full height: for columns 0 to 359 these are 0 and
            // 1, and 358 and 359.
            const OwnedPlane west = columns(which, raster.column), east = columns(which, raster.endColumn() - 2);
            // The gap is passed in cells: 0.5 map units with cells of 0.25 make 2. The last
            // argument sets "Horizontal" apart, because its cells are directions in degrees, where
            // 359 and 1 are close together.
            seams_.emplace(which, WrapSeam(west.plane().as<double>(), east.plane().as<double>(),
                                           settings_.seamGap / settings_.cellWidth, which == fmm::Input::horizontal));
        }
    }

    // In a raster that covers all longitudes, columns beyond one side are read from the other side.
    void readInput(fmm::Input input, const Box& box, fmm::InputPixels& pixels) const {
        stopIfCancelled();
        // Cells beyond the raster aren't visited below, so they stay 0 and invalid.
        pixels.values.assign(static_cast<size_t>(box.cells()), 0);
        pixels.validity.assign(static_cast<size_t>(box.cells()), 0);
        const Box& raster = settings_.raster;
        // The box is tried one raster width to the west, in place, and one to the east. With
        // columns 0 to 359, a box that starts at -4 finds its first four cells at 356 to 359 in
        // turn 1, and the others in turn 0.
        for (int32_t turn = settings_.wrapAround ? -1 : 0; turn <= (settings_.wrapAround ? 1 : 0); ++turn) {
            Box shiftedBox = box;
            shiftedBox.column += turn * raster.width;
            const Box part = fmm::intersection(shiftedBox, raster);
            if (part.empty()) continue;
            const OwnedPlane plane = readCells(*inputs_.at(input), part);
            const PlaneView<double> cells = plane.plane().as<double>();
            // Changes the cells just read, before they are copied, so that each block sees the
            // same values at the seam.
            if (const auto seam = seams_.find(input); seam != seams_.end()) seam->second.fill(part, raster, cells);
            for (int32_t y = 0; y < part.height; ++y)
                for (int32_t x = 0; x < part.width; ++x) {
                    // The shifted box has the size of the requested one, so a position in it is
                    // also the position in the result.
                    const auto to = static_cast<size_t>(shiftedBox.at(part.column + x, part.row + y));
                    pixels.values[to] = cells.at(x, y);
                    pixels.validity[to] = cells.isValid(x, y);
                }
        }
    }

    void writeOutput(fmm::Output output, const Box& box, const fmm::OutputPixels& pixels) {
        // Indexed by the value of fmm::Output, so the names must keep the order of that
        // enumeration.
        static constexpr const char* names[] = {"Distance",        "LocalDirection", "Allocation",
                                                "GlobalDirection", "SourceLocation", "Backlink"};
        stopIfCancelled();
        // Doubles hold 32-bit integers and floats exactly, so one cell type serves all outputs on
        // their way to write.
        const OwnedPlanes bands(box.width, box.height, pixels.bands.size(), PT_F64);
        for (size_t band = 0; band < pixels.bands.size(); ++band) {
            const PlaneView<double> cells = bands[band].as<double>();
            // Bands may hold different number types, so the copy is made for the type that each
            // one has.
            std::visit([&](const auto& values) { std::ranges::copy(values, cells.pixels); }, pixels.bands[band]);
            // All bands of an output share one validity: a cell has data in all of them or in
            // none.
            for (size_t i = 0; i < cells.size(); ++i) cells.mask.put(i, pixels.validity[i]);
        }
        write(names[static_cast<size_t>(output)], box, box, bands);
    }

    // Filled by bindInputs and completed by prepare. The blocks are created from it, so it must
    // not change between rounds.
    fmm::DistanceSettings settings_;
    // Refers to inputs that the base class keeps. An optional input that wasn't given has no
    // entry.
    std::map<fmm::Input, const OperationInput*> inputs_;
    int32_t threads_ = 1;   // for a raster that is processed as a single block
    bool isWhole_ = false;  // requested by the caller
    bool isRound_ = false;  // the raster covers all longitudes, so its first and last columns are neighbours
    bool isTorn_ = false;   // the raster covers all longitudes, but its projection doesn't allow joining both sides
    bool hasLinks_ = true;
    std::optional<Projection> toGeographic_;
    // Mutable because grid() is const and asks for it.
    mutable std::optional<bool> severalSources_;  // computed when it is first needed
    // An entry is null before the first run of its block and again after save.
    std::vector<std::unique_ptr<BlockCells>> cells_;
    std::vector<News> inbox_, news_;  // by block: received for this round, and for the next
    // Guards news_, to which several blocks may send at the same time.
    std::mutex mutex_;
    std::map<fmm::Input, WrapSeam> seams_;
    // Atomic, like the count below, since blocks that run in parallel report to both.
    std::atomic<bool> hasRaisedCosts_ = false;
    std::atomic<int64_t> ignoredSources_ = 0;  // number of source cells that were ignored
};

// Gives the operation its identity and help text; the work is all in Accumulation.
struct ZhaoDistanceOperation final : OperationObject<ZhaoDistanceOperation, Accumulation> {
    static constexpr Guid clsid = classes::ZhaoDistanceOperation;
    static constexpr auto className = "ZhaoDistanceOperation";
    static constexpr auto purpose = "cost distance: what the cheapest way to a source costs";
    // Names have to match those that the binding methods look up, such as "ValueField" or
    // "SingleBlock". Brackets hold what may be left out, and outputs follow the arrow.
    static constexpr auto usage =
        "Source Cost [Value Surface Horizontal Vertical Destinations MaximumDistance DistanceMethod ValueField "
        "SourceCharacteristics HorizontalFactor VerticalFactor UseNetworkDistance WrapAroundSupport SingleBlock "
        "LocalDirectionAsBand SourceLocationAsBand] -> Distance, LocalDirection, Allocation, GlobalDirection, "
        "SourceLocation, Backlink";
    // States rules that the code above enforces, such as network distance for "Backlink", so a
    // change to one needs a change to the other.
    static constexpr auto details =
        "  Source                  all its cells with data are sources: a background of 0 has to be NoData\n"
        "  Surface                 heights: ways are as long as the ground between the cells\n"
        "  Destinations            with SingleBlock=true the run ends once all of its cells with data are reached\n"
        "  MaximumDistance=5000    the greatest cost that counts, in the unit of the map times that of the costs\n"
        "  DistanceMethod=GEODESIC measures on the ellipsoid; by default PLANAR, on the map\n"
        "  ValueField=Zone         a field of the sources' table with their numbers\n"
        "  SourceCharacteristics=\"Capacity=500, StartCost=20\"\n"
        "                          what sources impose: numbers, or fields of their table\n"
        "      Capacity            as MaximumDistance, for each source\n"
        "      StartCost           what it costs to begin\n"
        "      CostMultiplier      makes all costs dearer, or cheaper\n"
        "      ResistanceRate      by which part costs grow with every move; with UseNetworkDistance\n"
        "      MotionFromSource    false: factors are those of the way to the source, not from it\n"
        "  HorizontalFactor=\"Kind=2, Zero=0.5, Side=1\"\n"
        "                          what it costs to go in a direction that isn't that of \"Horizontal\", whose cells "
        "have\n"
        "                          degrees clockwise from north, as the map shows them. There is no way over NoData:\n"
        "                          where the ground has no direction, as on plains and lakes, write a negative "
        "number,\n"
        "                          and the factor is 1 there. Elsewhere, by the angle between the two:\n"
        "      Kind=1              Zero up to the angle Cut, and no way beyond\n"
        "      Kind=2              Zero below 45 degrees, Side below 90, and no way beyond\n"
        "      Kind=3              Zero + Coefficient * angle, up to Cut\n"
        "      Kind=4              1 / (Zero + Coefficient * angle), up to Cut\n"
        "      Kind=5              the file Path, with an angle from 0 to 180 and its factor a line\n"
        "  VerticalFactor=\"Kind=11, Low=-45, Hi=45\"\n"
        "                          what it costs to go up and down on the heights in \"Vertical\". Low and Hi are the\n"
        "                          steepest slopes in degrees that can be gone, down and up:\n"
        "      Kind=1              Zero\n"
        "      Kind=2, 3           Zero + Coefficient * slope, or 1 divided by it\n"
        "      Kind=5, 6           the same, up and down alike\n"
        "      Kind=4              the file Path, with a slope from -90 to 90 and its factor a line\n"
        "      Kind=7 to 10        the cosine of the slope to the power of CosPow downhill, its secant to that of "
        "SecPow\n"
        "                          uphill\n"
        "      Kind=11, 12         hours of a walk from the source, or the mean of there and back\n"
        "                          With factors, costs where the grounds of two sources meet may be off by some "
        "percent\n"
        "                          when the ground is rough, and beside dense sources by more. Sources that have "
        "numbers of\n"
        "                          their own are more exact than those that share one.\n"
        "  UseNetworkDistance=true ways lead from cell to cell, as \"Backlink\" needs it, and not straight over the "
        "ground\n"
        "  WrapAroundSupport=false no path crosses the edge of a world map; only with GEODESIC\n"
        "  LocalDirectionAsBand, SourceLocationAsBand=true\n"
        "                          further bands of \"Distance\", and row and column of the source in \"Allocation\"\n";
};
// The class is in an unnamed namespace, so other files can't name it and depend on this
// registration.
REGISTER_CLASS(ZhaoDistanceOperation);

}  // namespace
}  // namespace vexa
