#include "dataset/pixel_table/pixel_search.h"

#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/core/in_order.h"
#include "platform/core/path.h"

#include <algorithm>
#include <numeric>

namespace vexa {
namespace {

constexpr int64_t blockSide = 512, cellsAtOnce = blockSide * blockSide;

}  // namespace

CellWindow cellOfRow(const GridGeometry& grid, int64_t id) {
    if (id < 1 || id > grid.cellCount()) in32Bits(id);
    const int64_t place = id - 1, behind = place < 0 ? grid.columns - 1 : 0;  // rounded down, also before the first
    const int64_t row = (place - behind) / grid.columns;
    return {place - row * grid.columns, row, 1, 1};
}

PixelSearch::PixelSearch(const SourceBands& pixels, const TableSchema& schema, const Query& query)
    : pixels_(pixels), grid_(pixels.source->shape()->grid) {
    const std::vector<std::string> fields = splitList(query.fields, ",");
    const bool all = fields.empty() || std::find(fields.begin(), fields.end(), "*") != fields.end();
    if (all && pixels.count > 0) needBand(1), needBand(pixels.count);
    for (const std::string& field : fields)
        if (const int place = schema.find(field); place >= 0) needBand(place + 1);

    Clause clause(query.where);
    std::vector<int32_t> bands;
    for (const std::string& column : clause.columns()) {
        const int place = schema.find(column);
        if (place < 0 && !equalNoCase(column, schema.idName))
            fail(E_NO_SUCH_FIELD, "There is no field " + column + " that can be compared.");
        bands.push_back(place < 0 ? CellClause::number : place + 1);
        if (place >= 0) needBand(place + 1);
    }
    clause_ = CellClause(std::move(clause), std::move(bands), grid_);

    window_ = {0, 0, grid_.columns, grid_.rows};
    if (query.area) {
        relation_ = std::make_shared<const CellRelation>(query, grid_);
        window_ = relation_->window();
    }
    if (query.ids) addBlocksOf(*query.ids);
    // Without anything to read there is no reason to leave the order of the rows.
    blockColumns_ = std::clamp<int64_t>(window_.columns, 1, readsBands() ? blockSide : cellsAtOnce);
    blockRows_ =
        std::min(std::max<int64_t>(window_.rows, 1), readsBands()                      ? blockSide
                                                     : blockColumns_ < window_.columns ? 1
                                                                                       : cellsAtOnce / blockColumns_);
}

void PixelSearch::needBand(int32_t band) {
    firstBand_ = firstBand_ ? std::min(firstBand_, band) : band;
    lastBand_ = std::max(lastBand_, band);
}

// Neighbours in a row are read together, and so are rows below each other that have the same ones.
void PixelSearch::addBlocksOf(const std::vector<int64_t>& ids) {
    idCount_ = static_cast<int64_t>(ids.size());
    std::vector<CellWindow>& blocks = ofIds_.emplace();
    for (const int64_t id : ids) {
        const CellWindow cell = cellOfRow(grid_, id);
        if (!blocks.empty() && blocks.back().rows == 1 && blocks.back().row == cell.row &&
            blocks.back().column + blocks.back().columns == cell.column && blocks.back().columns < blockSide)
            ++blocks.back().columns;
        else blocks.push_back(cell);
        if (blocks.size() < 2) continue;
        CellWindow &above = blocks[blocks.size() - 2], &last = blocks.back();
        if (above.column == last.column && above.columns == last.columns && above.row + above.rows == last.row &&
            last.rows == 1 && above.rows < blockSide)
            ++above.rows, blocks.pop_back();
    }
}

size_t PixelSearch::blockCount() const {
    if (ofIds_) return ofIds_->size();
    if (window_.isEmpty()) return 0;
    return static_cast<size_t>(((window_.columns - 1) / blockColumns_ + 1) * ((window_.rows - 1) / blockRows_ + 1));
}

CellWindow PixelSearch::windowOf(size_t index) const {
    if (ofIds_) return (*ofIds_)[index];
    const int64_t across = (window_.columns - 1) / blockColumns_ + 1, place = static_cast<int64_t>(index);
    return CellWindow{window_.column + place % across * blockColumns_, window_.row + place / across * blockRows_,
                      blockColumns_, blockRows_}
        .common(window_);
}

std::shared_ptr<const CellBlock> PixelSearch::block(size_t index) const {
    const auto block = std::make_shared<CellBlock>();
    const CellWindow& window = block->window = windowOf(index);
    if (relation_ || !clause_.isEmpty()) block->marks.assign(static_cast<size_t>(window.columns * window.rows), 1);
    if (relation_) {
        relation_->unmark(window, block->marks.data());
        if (std::find(block->marks.begin(), block->marks.end(), 1) == block->marks.end()) return block;
    }
    if (readsBands()) {
        const std::shared_ptr<const SourceShape> shape = pixels_.source->shape();
        block->first = firstBand_;
        const auto columns = static_cast<int32_t>(window.columns), rows = static_cast<int32_t>(window.rows);
        std::vector<Plane> planes;
        for (int32_t band = firstBand_; band <= lastBand_; ++band) {
            const rstPixelType type = shape->bands[static_cast<size_t>(pixels_.first + band - 2)].type;
            planes.push_back(block->planes.emplace_back(columns, rows, type).plane());
        }
        pixels_.source->read(pixels_.first + firstBand_ - 1,
                             {static_cast<double>(window.column), static_cast<double>(window.row),
                              static_cast<double>(columns), static_cast<double>(rows)},
                             planes);
        clause_.unmark(window, firstBand_, planes, block->marks.data());
    } else {
        clause_.unmark(window, 1, {}, block->marks.data());
    }
    return block;
}

int64_t PixelSearch::count() const {
    const bool all = clause_.isEmpty() && !relation_;
    if (ofIds_ && all) return idCount_;
    if (!ofIds_ && (all || (clause_.isEmpty() && relation_->isWindow()))) return window_.columns * window_.rows;
    int64_t found = 0;
    const size_t threads = pixels_.source->isSerial() ? 0 : std::thread::hardware_concurrency();
    inOrder(
        blockCount(), threads,
        [&](size_t i) {
            const std::shared_ptr<const CellBlock> block = this->block(i);
            return std::accumulate(block->marks.begin(), block->marks.end(), int64_t{0});
        },
        [&](size_t, int64_t cells) { found += cells; });
    return found;
}

}  // namespace vexa
