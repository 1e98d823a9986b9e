// Flow directions of a surface. On flat areas, water takes the shortest path to a cell from which it can descend. Cells
// at the edge of the data drain outwards, unless a neighbour is lower.
#include "operation/framework/operation_object.h"
#include "operation/hydrology/d8.h"
#include "operation/hydrology/flow_estimate.h"
#include "operation/hydrology/monotone_queue.h"
#include "platform/core/messages.h"
#include "platform/geometry/heights.h"

namespace vexa {
namespace {

// Path lengths over flat areas are integers, so that sums don't depend on the order of additions. The unit is 1/985 of
// the cell's shorter side, because 1393/985 approximates the square root of 2 to within 4e-7.
constexpr uint32_t sideLength = 985, endless = 0xFFFFFFFF;

// Finds for each cell where its water goes and derives up to five outputs from that. Creating a
// block settles the cells that have a lower neighbour or lie beside missing data. Relaxing it then
// spreads path lengths and drops from those cells over neighbours of equal height, while blocks
// exchange these two planes, so a flat area may span several blocks. Directions across flats
// aren't stored: writing the results reads them back from the finished lengths and drops, which
// must therefore have settled in all blocks. A cell that no path reaches stays undecided.
class FlowDirection final : public StateOperation {
    // Planes: length of the path over flat ground to a cell with a lower neighbour, the drop there, height and
    // direction.
    enum : size_t { length, drop, height, decided };
    // `decided` contains the direction plus 1, or 0 for cells on flat areas.
    static constexpr uint8_t flat = 0;

    void bindInputs() override {
        surface_ = &input("Surface");  // unscaled, so that equal heights and drops compare as equal
        defineFrom(*surface_);
        // Slopes need heights in the unit of the map.
        const SpatialReference& map = shape().reference;
        // Turns differences of stored numbers into units of the map. With heights in feet, a scale
        // of 1 and a map in metres, it is 0.3048. Without a projected or geographic reference,
        // only the scale applies.
        rise_ = surface_->scale.factor;
        if (map.isProjected() || map.isGeographic()) rise_ *= metresPerHeight(surface_->reference) / metresPerMapUnit();
        const rstPixelType type = surface_->info().type;
        if (!isReal(type)) fail(E_NOTIMPL, "The surface holds complex numbers.");
        // A float holds whole numbers exactly only up to 2^24. In floats, 16777216 and 16777217
        // would become equal and form a false flat area.
        hasDoubles_ = type == PT_U32 || type == PT_S32 || type == PT_F64;
        force_ = argument("ForceFlow", false);
        // Only length and drop, the first two planes, pass between blocks. Heights are read with
        // their border from the surface, and decided is only looked up for a block's own cells.
        sharedPlaneCount = 2;
        side_ = std::min(cellWidth(), cellHeight());
        for (int k = 0; k < 8; ++k) {
            steps_[size_t(k)] = stepLength(k, cellWidth() / side_, cellHeight() / side_);
            // Square cells give 985 for sides and 1393 for diagonals. The limit of 100 keeps a
            // step of very elongated cells at 98500 or less.
            lengths_[size_t(k)] = static_cast<uint32_t>(std::lround(sideLength * std::min(steps_[size_t(k)], 100.0)));
        }
        const double lowest = rangeOf(PT_F32).minimum;
        output("Direction", {.type = PT_U8, .noData = 0});
        output("MFD", {.type = PT_U8, .bands = 8});
        output("Dinfinity", {.type = PT_F32, .noData = lowest});
        output("Partition", {.type = PT_U8, .bands = 10});
        output("Drop", {.type = PT_F32, .noData = lowest});
    }
    void prepare(const BlockGrid& grid) override {
        StateOperation::prepare(grid);
        if (shape().reference.isGeographic()) warn(message::notProjected);
    }
    std::vector<rstPixelType> layout() const override { return {PT_U32, PT_F32, hasDoubles_ ? PT_F64 : PT_F32, PT_U8}; }

    // Calls work with a pointer to the heights in the type that layout chose; both must test the
    // same flag.
    template<class Work> void withHeights(const OperationBlock& block, Work&& work) const {
        hasDoubles_ ? work(block.cells<double>(height)) : work(block.cells<float>(height));
    }

    // Settles the block's own cells that don't need a path over flat ground. The others keep an
    // endless length and rely on decided being 0 from the start.
    void create(OperationBlock& block) override {
        readCells(*surface_, block.box, block.planes[height].plane());
        const BitMask& valid = block.maskOf(height);
        for (const size_t plane : {length, drop}) block.maskOf(plane).copy(0, valid, 0, valid.size());
        // Border cells start as endless too, so they offer no path until the neighbouring block's
        // lengths arrive.
        std::fill_n(block.cells<uint32_t>(length), valid.size(), endless);
        withHeights(block, [&](const auto* heights) {
            block.forEachOwn([&](size_t i) {
                if (!valid.isValid(i)) return;
                const Descent down = descent(block, heights, i);
                if (down.direction < 0) return;
                block.cells<uint8_t>(decided)[i] = static_cast<uint8_t>(down.direction + 1);
                // The step down counts as part of the path, so a settled cell in a square grid
                // starts with 985 or 1393, not 0.
                block.cells<uint32_t>(length)[i] = lengths_[size_t(down.direction)];
                block.cells<float>(drop)[i] = static_cast<float>(down.drop);
            });
        });
    }

    // The drop to each neighbour in units of the map, positive if the neighbour is lower and NaN
    // if it has no data. The cell must be one of the block's own, so that its neighbours lie
    // within the box.
    template<class Number> Drops dropsOf(const OperationBlock& block, const Number* heights, size_t i) const {
        Drops drops;
        const BitMask& valid = block.maskOf(height);
        for (int k = 0; k < 8; ++k) {
            const size_t n = i + static_cast<size_t>(block.step(k));
            drops[k] = valid.isValid(n) ? (static_cast<double>(heights[i]) - static_cast<double>(heights[n])) * rise_
                                        : std::numeric_limits<double>::quiet_NaN();
        }
        return drops;
    }
    // The descent from a cell that isn't on a flat area or in a pit.
    template<class Number> Descent descent(const OperationBlock& block, const Number* heights, size_t i) const {
        const Drops drops = dropsOf(block, heights, i);
        const Descent down = steepest(drops, steps_);
        // With ForceFlow, a lower neighbour doesn't settle the matter yet, because missing data
        // beside the cell takes precedence.
        if (down.direction >= 0 && !force_) return down;
        // Sides come before corners, so a cell that lacks neighbours 1 and 2 drains towards 2. The
        // drop outwards is 0, as no height is known there.
        for (const int k : {0, 2, 4, 6, 1, 3, 5, 7})
            if (std::isnan(drops[k])) return {k, 0};
        return down;
    }

    void relax(OperationBlock& block) override {
        withHeights(block, [&](const auto* heights) { crossFlats(block, heights); });
    }
    // Shortest paths by Dijkstra's method, started from neighbours that already have a length,
    // including border cells. Repeated runs are harmless: a length can only shrink, or stay while
    // its drop grows, and without such a change the queue stays empty.
    template<class Number> void crossFlats(OperationBlock& block, const Number* heights) {
        const BitMask& mask = block.maskOf(height);
        uint32_t* const lengths = block.cells<uint32_t>(length);
        float* const drops = block.cells<float>(drop);
        const uint8_t* const directions = block.cells<uint8_t>(decided);
        MonotoneQueue<uint32_t, uint32_t> queue;
        // Takes over the path through neighbour `n` if it is better.
        const auto improve = [&](size_t i, size_t n, int back) {
            // `back` is the direction from cell `i` to `n`. Both must have the same height, so a
            // path never leaves its flat area before the final descent.
            if (!mask.isValid(i) || directions[i] != flat || heights[i] != heights[n]) return;
            // Callers must not pass an endless neighbour: adding 985 to it would wrap around to
            // 984 and look like a very short path.
            const uint32_t length = lengths[n] + lengths_[size_t(back)];
            // Among paths of equal length, the larger drop wins, so the result doesn't depend on
            // the order in which cells are visited.
            if (length > lengths[i] || (length == lengths[i] && drops[n] <= drops[i])) return;
            lengths[i] = length;
            drops[i] = drops[n];
            queue.add(length, static_cast<uint32_t>(i));
        };
        block.forEachOwn([&](size_t i) {
            if (!mask.isValid(i) || directions[i] != flat) return;
            for (int k = 0; k < 8; ++k) {
                const size_t n = i + static_cast<size_t>(block.step(k));
                if (mask.isValid(n) && lengths[n] != endless) improve(i, n, k);
            }
        });
        while (!queue.empty()) {
            const size_t n = queue.pop();
            for (int k = 0; k < 8; ++k) {
                const size_t i = n + static_cast<size_t>(block.step(k));
                const auto column = block.box.column + static_cast<int32_t>(i % static_cast<size_t>(block.box.width)),
                           row = block.box.row + static_cast<int32_t>(i / static_cast<size_t>(block.box.width));
                // Border cells belong to other blocks and are only read here. As they never enter
                // the queue, the neighbours of a queued cell are always inside the box.
                if (block.ownCells.contains(column, row)) improve(i, n, fmm::opposite(k));
            }
        }
    }

    // Finds the next cell of the path by matching sums: a cell with length 2378 may lead to a
    // diagonal neighbour with 985, because 985 + 1393 = 2378. Exact comparison works because
    // lengths are integers and drops are copied unchanged along the path. If several neighbours
    // match, the lowest direction wins; -1 means that there is no way out.
    template<class Number> int directionOf(const OperationBlock& block, const Number* heights, size_t i) const {
        const uint32_t* const lengths = block.cells<uint32_t>(length);
        const float* const drops = block.cells<float>(drop);
        if (const uint8_t own = block.cells<uint8_t>(decided)[i]; own != flat) return own - 1;
        if (lengths[i] != endless)
            for (int k = 0; k < 8; ++k) {
                const size_t n = i + static_cast<size_t>(block.step(k));
                if (block.maskOf(height).isValid(n) && heights[n] == heights[i] && lengths[n] != endless &&
                    lengths[n] + lengths_[size_t(k)] == lengths[i] && drops[n] == drops[i])
                    return k;
            }
        return -1;
    }

    void writeResults(const OperationBlock& block) override {
        withHeights(block, [&](const auto* heights) { writeAll(block, heights); });
    }
    template<class Number> void writeAll(const OperationBlock& block, const Number* heights) {
        const BitMask& mask = block.maskOf(height);
        const auto planes = [&](const char* name, int32_t count, rstPixelType type) {
            std::vector<OwnedPlane> made;
            // Outputs that nobody wants get no planes, and the empty vector later skips both their
            // computation and their writing.
            for (int32_t i = 0; i < count && wants(name); ++i) {
                made.emplace_back(block.box.width, block.box.height, type);
                made.back().plane().mask.copy(0, mask, 0, mask.size());
            }
            return made;
        };
        const auto codes = planes("Direction", 1, PT_U8), weights = planes("MFD", 8, PT_U8),
                   angles = planes("Dinfinity", 1, PT_F32), parts = planes("Partition", 10, PT_U8),
                   slopes = planes("Drop", 1, PT_F32);
        // The type of the value decides how the pixels are addressed, so it must match the type of
        // the plane. A double passed for a PT_F32 plane would write over the next pixel.
        const auto put = [](const OwnedPlane& plane, size_t i, auto value) {
            static_cast<decltype(value)*>(plane.plane().pixels)[i] = value;
        };
        // From here on, `height` is the size of a cell and hides the plane index of that name.
        const double width = cellWidth(), height = cellHeight();
        block.forEachOwn([&](size_t i) {
            if (!mask.isValid(i)) return;
            const int direction = directionOf(block, heights, i);
            const uint8_t code = direction < 0 ? d8::undecidedCode : d8::codeOf(direction);
            if (!codes.empty()) put(codes[0], i, code);
            const uint32_t far = block.cells<uint32_t>(length)[i];
            const bool isFlat = block.cells<uint8_t>(decided)[i] == flat;
            // The average slope over the whole path. With sides of 10 and a drop of 5, it is 50
            // percent for a length of 985, and about 16.7 for 2955, after two more cells of flat
            // ground.
            double percent = far == endless ? 0
                                            : 200.0 * static_cast<double>(block.cells<float>(drop)[i]) /
                                                  (2 * side_ * far / sideLength);
            if (!weights.empty() || !angles.empty() || !parts.empty()) {
                const Drops drops = dropsOf(block, heights, i);
                // Flow is only divided where the cell really has a lower neighbour and isn't
                // forced out over the edge; otherwise it follows the single direction.
                const bool descends = steepest(drops, steps_).direction >= 0 && !isFlat &&
                                      !(force_ && std::ranges::any_of(drops, [](double d) { return std::isnan(d); }));
                if (!angles.empty()) {
                    Slope slope = descends ? infiniteDirections(drops, width, height) : Slope();
                    if (slope.angle < 0 && direction >= 0) slope = {d8::angleOf(direction), percent / 100};
                    percent = 100 * slope.slope;
                    put(angles[0], i, static_cast<float>(slope.angle));
                }
                for (size_t k = 0; k < weights.size(); ++k) {
                    const double slope = drops[k] / stepLength(int(k), width, height);
                    // A slope of 0.1 gives 20. Slopes too small to round to 1 still give 1, so
                    // that 0 only means "not lower"; missing neighbours also give 0, since NaN
                    // isn't greater than 0.
                    put(weights[k], i,
                        slope > 0 ? uint8_t(std::clamp(std::floor(200 * slope + 0.5), 1.0, 255.0)) : uint8_t{0});
                }
                if (!parts.empty()) {
                    auto shares = descends ? partitions(drops, width, height) : std::array<uint8_t, 8>();
                    // A single receiver gets the whole share of 200, but a cell that drains out of
                    // the data gives no share to any neighbour.
                    if (!descends && direction >= 0 && !std::isnan(drops[size_t(direction)]))
                        shares[size_t(direction)] = 200;
                    for (size_t k = 0; k < 8; ++k) put(parts[k], i, shares[k]);
                    put(parts[8], i, direction < 0 ? uint8_t{0} : code);
                    // The last band marks cells on flat areas and in pits, even if a path gave
                    // them a direction.
                    put(parts[9], i, isFlat ? d8::undecidedCode : uint8_t{0});
                }
            }
            if (!slopes.empty()) put(slopes[0], i, static_cast<float>(percent));
        });
        const auto save = [&](const char* name, const std::vector<OwnedPlane>& made) {
            std::vector<Plane> bands;
            for (const OwnedPlane& plane : made) bands.push_back(plane.plane());
            if (!bands.empty()) Operation::write(name, block.ownCells, block.box, bands);
        };
        save("Direction", codes);
        save("MFD", weights);
        save("Dinfinity", angles);
        save("Partition", parts);
        save("Drop", slopes);
    }

    const OperationInput* surface_ = nullptr;
    bool hasDoubles_ = false, force_ = false;
    double side_ = 1;                  // the shorter side of a cell
    double rise_ = 1;                  // how high a stored number is, in units of the map
    std::array<double, 8> steps_;      // length by direction, in units of the shorter side
    std::array<uint32_t, 8> lengths_;  // the same as integers, for paths over flat areas
};

// Offers the operation under its class id, with its help text. The names in the usage must match
// those that bindInputs asks for.
struct FlowDirectionOperation final : OperationObject<FlowDirectionOperation, FlowDirection> {
    static constexpr Guid clsid = classes::FlowDirectionOperation;
    static constexpr auto className = "FlowDirectionOperation";
    static constexpr auto purpose = "tells in which direction water flows from each cell";
    static constexpr auto usage = "Surface [ForceFlow] -> Direction, MFD, Dinfinity, Partition, Drop";
    static constexpr auto details =
        "  Direction               1, 2, 4 ... 128, clockwise from east\n"
        "  MFD                     8 bands, one for each neighbour clockwise from east: the slope down to it in half\n"
        "                          percent, up to 255; 0 if it isn't lower\n"
        "  Drop                    the slope of the way that the water takes, in percent\n"
        "  Dinfinity, Partition    how flow is split, which FlowAccumulation and FlowDistance can follow\n"
        "  ForceFlow=true          cells at the edge always flow out\n";
};
REGISTER_CLASS(FlowDirectionOperation);

}  // namespace
}  // namespace vexa
