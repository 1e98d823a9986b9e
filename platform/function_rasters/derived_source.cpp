/*
 * Builds sources of pixels on top of others without storing pixels: a read goes down to the inputs
 * when it is asked for. DerivedSource answers questions about colours and descriptions with the
 * help of keptBand, which names the band of an input that a band passes on. SourceBelow carries
 * areas from the grid of the result into that of an input. The free functions at the end combine
 * these parts into sources with other bands, shapes or pixel types.
 */
#include "platform/function_rasters/derived_source.h"

#include "platform/raster_store/filled_windows.h"

#include <gdal.h>

#include <cmath>

namespace vexa {

uint64_t DerivedSource::revision() const {
    uint64_t last = 0;
    for (const Pixels& input : inputs_) last = std::max(last, input->revision());
    return last;
}

// One serial input makes the whole source serial, since reads go through to that input.
bool DerivedSource::isSerial() const {
    return std::ranges::any_of(inputs_, [](const Pixels& input) { return input->isSerial(); });
}

Colors DerivedSource::colors(int32_t band) const {
    const SourceBands kept = keptBand(band);
    return kept.source ? colorsOf(*kept.source, kept.firstBand) : Colors();
}
int32_t DerivedSource::colorRole(int32_t band) const {
    const SourceBands kept = keptBand(band);
    const int32_t role = kept.source ? colorRoleOf(*kept.source, kept.firstBand) : 0;
    // If bands 4 and 1 are selected from an image whose band 4 is alpha, the alpha band comes
    // first and gets role 0. In the order 1, 4 it keeps its role.
    const bool isLast = band > 1 && static_cast<size_t>(band) == shape_->bands.size();
    return role == GCI_AlphaBand && !isLast ? 0 : role;  // an alpha band must be the last of several
}
std::vector<Description> DerivedSource::descriptions() const {
    std::vector<SourceBands> kept;
    for (size_t band = 1; band <= shape_->bands.size(); ++band) kept.push_back(keptBand(static_cast<int32_t>(band)));
    return descriptionsOver(inputs_, kept);
}

SourceBelow::SourceBelow(Pixels source, const SourceShape& target) : source_(std::move(source)) {
    const auto sourceShape = source_->shape();
    // A reference that isn't known is let through: the coordinates are then taken to be alike.
    if (sourceShape->reference.isKnown() && target.reference.isKnown() && !(sourceShape->reference == target.reference))
        fail(E_INVALIDARG, "The rasters that a function brings together lie in different references.");
    // Grids that were computed in different ways differ in their last digits, so nearly whole numbers of cells count as
    // whole.
    const auto exact = [](double cells) {
        const double whole = std::round(cells);
        return std::abs(cells - whole) < 1e-6 ? whole : cells;
    };
    const Coord corner = sourceShape->grid.cellsAt({target.grid.left, target.grid.top});
    // The bound is tighter than for the corner because an error in the step grows with the column:
    // 1e-9 adds up to 1e-4 cells over 100000 columns.
    const auto size = [](double ratio) { return std::abs(ratio - 1) < 1e-9 ? 1 : ratio; };
    x_ = SampleAxis::makeExact(exact(corner.x), size(target.grid.cellWidth / sourceShape->grid.cellWidth),
                               target.grid.columns);
    y_ = SampleAxis::makeExact(exact(corner.y), size(target.grid.cellHeight / sourceShape->grid.cellHeight),
                               target.grid.rows);
}
void SourceBelow::read(int32_t first, const CellArea& area, std::span<const Plane> planes,
                       Resampling resampling) const {
    // If the target starts 3 cells into the source and its cells are twice as wide, start is 3 and
    // step is 2. An area from column 4 with 5 columns then becomes one from column 11 with 10
    // columns.
    source_->read(
        first,
        {x_.start + area.column * x_.step, y_.start + area.row * y_.step, area.columns * x_.step, area.rows * y_.step},
        planes, resampling);
}

rstPixelType workType(const SourceShape& shape) {
    rstPixelType type = PT_F32;
    for (const SourceBand& band : shape.bands) {
        if (!isReal(band.type)) fail(E_NOTIMPL, "The pixels aren't real numbers, which this function needs.");
        // One band that F32 can't hold, as typeHolding tells, is enough to take F64 for all. F32
        // keeps whole numbers exact up to 16777216.
        if (typeHolding(band.type, PT_F32) != PT_F32) type = PT_F64;
    }
    return type;
}

GridGeometry partOf(const GridGeometry& grid, const CellWindow& window) {
    // The window may reach over the edges: column -5 with 15 columns is cut to column 0 with 10.
    // The top falls as the row grows, so row 20 of cells 10 high moves it down by 200.
    const CellWindow part = window.intersection({0, 0, grid.columns, grid.rows});
    if (part.isEmpty()) fail(E_FAIL, "Nothing of the raster lies in the area that is asked for.");
    return {grid.left + static_cast<double>(part.column) * grid.cellWidth,
            grid.top - static_cast<double>(part.row) * grid.cellHeight,
            grid.cellWidth,
            grid.cellHeight,
            static_cast<int32_t>(part.columns),
            static_cast<int32_t>(part.rows)};
}

namespace {

// Bands of several sources.
class ChosenBands final : public DerivedSource, public PartlyFilled {
public:
    using Band = std::pair<size_t, int32_t>;  // the index of an input, and the number of a band in it

    ChosenBands(SourceShape shape, std::vector<Pixels> inputs, std::vector<Band> bands)
        : DerivedSource(std::move(shape), std::move(inputs)), bands_(std::move(bands)) {
        // Uses shape_, as the parameter `shape` has been moved from by now.
        for (const Pixels& input : inputs_) alignedInputs_.emplace_back(input, *shape_);
    }
    std::optional<std::vector<CellWindow>> filledWindows() const override {
        return filledWindowsIn(shape_->grid, inputs_);
    }
    bool keepsFractions() const override { return true; }

private:
    // Bands that follow each other in an input are read in one call.
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        const std::span wanted = std::span(bands_).subspan(static_cast<size_t>(firstBand - 1), planes.size());
        for (size_t i = 0, end; i < wanted.size(); i = end) {
            const auto [input, number] = wanted[i];
            // For the bands (0, 1), (0, 2), (0, 4) and (1, 5) this makes three reads: bands 1 and
            // 2 of input 0 together, then its band 4, then band 5 of input 1.
            end = i + 1;
            while (end < wanted.size() && wanted[end] == Band(input, number + static_cast<int32_t>(end - i))) ++end;
            alignedInputs_[input].read(number, area, planes.subspan(i, end - i), resampling);
        }
    }
    SourceBands keptBand(int32_t band) const override {
        const auto [input, number] = bands_.at(static_cast<size_t>(band - 1));
        return {inputs_[input], number, 1};
    }
    const std::vector<Band> bands_;
    std::vector<SourceBelow> alignedInputs_;
};

// The pixels of a source under another shape. Its readers convert pixels to the type of their planes anyway.
class DescribedSource final : public DerivedSource, public PartlyFilled {
public:
    using DerivedSource::DerivedSource;
    std::optional<std::vector<CellWindow>> filledWindows() const override { return filledWindowsOf(*inputs_[0]); }
    bool keepsFractions() const override {  // other types limit or round the values
        return std::ranges::equal(shape_->bands, inputs_[0]->shape()->bands, {}, &SourceBand::type, &SourceBand::type);
    }

private:
    SourceBands keptBand(int32_t band) const override { return {inputs_[0], band, 1}; }
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        inputs_[0]->read(firstBand, area, planes, resampling);
    }
};

}  // namespace

// Bands may be given in any order and more than once, with numbers from 1.
Pixels selectBands(const Pixels& source, const std::vector<int32_t>& bands) {
    SourceShape shape = *source->shape();
    std::vector<SourceBand> bandShapes;
    std::vector<ChosenBands::Band> chosenBands;
    for (const int32_t band : bands) {
        if (band < 1 || static_cast<size_t>(band) > shape.bands.size())
            fail(E_INVALIDARG, "The raster has no band " + std::to_string(band) + ".");
        bandShapes.push_back(shape.bands[static_cast<size_t>(band - 1)]);
        chosenBands.emplace_back(0, band);
    }
    if (bandShapes.empty()) fail(E_INVALIDARG, "No band is selected.");
    shape.bands = std::move(bandShapes);
    return std::make_shared<ChosenBands>(std::move(shape), std::vector{source}, std::move(chosenBands));
}

// Grid and reference come from the first source, which must exist. The others are brought onto
// that grid as they are read, and one in another known reference is refused. After a source with 3
// bands, band 1 of the next becomes band 4.
Pixels joinBands(const std::vector<Pixels>& sources) {
    SourceShape shape = *sources.at(0)->shape();
    shape.bands.clear();
    std::vector<ChosenBands::Band> chosenBands;
    for (size_t i = 0; i < sources.size(); ++i) {
        const auto more = sources[i]->shape();
        shape.bands.insert(shape.bands.end(), more->bands.begin(), more->bands.end());
        for (size_t band = 1; band <= more->bands.size(); ++band)
            chosenBands.emplace_back(i, static_cast<int32_t>(band));
    }
    return std::make_shared<ChosenBands>(std::move(shape), sources, std::move(chosenBands));
}

// The new shape must describe the same cells and the same number of bands, since areas and band
// numbers are passed to the source unchanged.
Pixels withShape(const Pixels& source, SourceShape shape) {
    return std::make_shared<DescribedSource>(std::move(shape), std::vector{source});
}

Pixels inPixelType(const Pixels& source, rstPixelType type) {
    // A negative type asks for no conversion.
    if (type < 0) return source;
    if (!isPixelType(type)) fail(E_INVALID_PIXEL_TYPE, "There is no pixel type " + std::to_string(type) + ".");
    SourceShape shape = *source->shape();
    bool same = true;
    for (SourceBand& band : shape.bands) {
        same = same && band.type == type;
        if (band.type != type) band = {type, std::nullopt};  // a clamped value might equal the old NoData
    }
    return same ? source : withShape(source, std::move(shape));
}

}  // namespace vexa
