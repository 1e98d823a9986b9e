/*
 * Moves each band of a raster by an affine transform of its own, so that bands which lie slightly
 * apart cover each other. The function checks the numbers once, in compute, and hands them to a
 * source that has the same shape as its input. Pixels are worked out only when they are read: a
 * band with the identity transform is passed through, and others are read over a larger area and
 * interpolated between four pixels. The source relies on compute for one transform per band and
 * does not check this itself.
 */
#include "platform/function_rasters/band_alignment.h"

#include "platform/core/containers.h"
#include "platform/function_rasters/raster_function.h"
#include "platform/raster_core/convert.h"

#include <cmath>

namespace vexa {
namespace {

class AlignedBands final : public DerivedSource {
public:
    AlignedBands(const Pixels& source, std::vector<Affine> alignments)
        : DerivedSource(*source->shape(), {source}), alignments_(std::move(alignments)) {}

private:
    SourceBands keptBand(int32_t band) const override { return {inputs_[0], band, 1}; }
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        for (size_t i = 0; i < planes.size(); ++i) {
            const int32_t band = firstBand + static_cast<int32_t>(i);
            // Bands count from 1 and `alignments_` from 0: with `firstBand` 2, the plane at `i` =
            // 1 is band 3 and uses `alignments_[2]`.
            const Affine& into = alignments_[static_cast<size_t>(band - 1)];
            // A band that stays in place keeps its exact pixels and the requested resampling. A
            // moved band is read bilinearly, whatever was requested.
            if (into.a == 1 && into.b == 0 && into.c == 0 && into.d == 0 && into.e == 1 && into.f == 0)
                inputs_[0]->read(band, area, planes[i], resampling);
            else readMoved(band, into, area, planes[i]);
        }
    }
    // `into` leads from cells of the result into the band.
    void readMoved(int32_t band, const Affine& into, const CellArea& area, const Plane& target) const {
        const double columnStep = area.columns / target.width, rowStep = area.rows / target.height;
        // Gives the place in the band, in cells, of the centre of a target pixel. Whole numbers
        // are centres of cells here, hence the two halves.
        const auto placeOf = [&](double column, double row) {
            return into({area.column + (column + 0.5) * columnStep - 0.5, area.row + (row + 0.5) * rowStep - 0.5});
        };
        // An affine transform takes the corners of a rectangle to the corners of a parallelogram,
        // so four corners bound all places. They lie one pixel outside the target, to leave room
        // for neighbours.
        Box2 seen;
        for (const double column : {-1.0, double(target.width)})
            for (const double row : {-1.0, double(target.height)}) seen.add(placeOf(column, row));
        // The corner is rounded down to a multiple of the step. With a step of 1, an `xMin` of
        // 9.25 gives `left` = 9.
        const double left = std::floor(seen.xMin / columnStep) * columnStep,
                     top = std::floor(seen.yMin / rowStep) * rowStep;
        // The two extra pixels also keep the plane at least 2 wide and high, which the clamping
        // below needs.
        const OwnedPlane read(static_cast<int32_t>(std::ceil((seen.xMax - left) / columnStep)) + 2,
                              static_cast<int32_t>(std::ceil((seen.yMax - top) / rowStep)) + 2, PT_F64);
        const Plane& plane = read.plane();
        inputs_[0]->read(band, {left, top, plane.width * columnStep, plane.height * rowStep}, plane,
                         Resampling::bilinear);
        const auto* pixels = static_cast<const double*>(plane.pixels);
        const OwnedPlane alignedPlane(target.width, target.height, PT_F64);
        auto* result = static_cast<double*>(alignedPlane.plane().pixels);
        for (int32_t row = 0; row < target.height; ++row)
            for (int32_t column = 0; column < target.width; ++column) {
                const size_t place =
                    static_cast<size_t>(row) * static_cast<size_t>(target.width) + static_cast<size_t>(column);
                const Coord at = placeOf(column, row);
                // From cells of the band to pixels of the plane that was read. With `left` = 9 and
                // a step of 1, 10.25 becomes 1.25: a quarter of the way from pixel 1 to pixel 2.
                const double x = (at.x + 0.5 - left) / columnStep - 0.5, y = (at.y + 0.5 - top) / rowStep - 0.5;
                // Stops one short of the last column and row, because the pixels to the right and
                // below are read too.
                const double c = std::clamp(std::floor(x), 0.0, plane.width - 2.0),
                             r = std::clamp(std::floor(y), 0.0, plane.height - 2.0);
                const double u = x - c, v = y - r;
                const size_t upper = static_cast<size_t>(r) * static_cast<size_t>(plane.width) + static_cast<size_t>(c),
                             lower = upper + static_cast<size_t>(plane.width);
                // One invalid neighbour makes the result invalid, even if its weight is zero.
                const bool isWhole = plane.mask.isValid(upper) && plane.mask.isValid(upper + 1) &&
                                     plane.mask.isValid(lower) && plane.mask.isValid(lower + 1);
                alignedPlane.plane().mask.put(place, isWhole);
                const double above = pixels[upper] + u * (pixels[upper + 1] - pixels[upper]),
                             below = pixels[lower] + u * (pixels[lower + 1] - pixels[lower]);
                result[place] = isWhole ? above + v * (below - above) : 0;
            }
        convertPlane(alignedPlane.plane(), target);
    }
    const std::vector<Affine> alignments_;
};

class BandAlignmentFunction final : public RasterFunction<BandAlignmentFunction> {
public:
    static constexpr Guid clsid = BandAlignmentFunctionId;
    static constexpr auto className = "BandAlignmentFunction";

    static Pixels compute(const FunctionInputs& inputs) {
        const Pixels source = inputs.raster();
        const std::vector<double> numbers = valuesOf(inputs.object<IDoubleArray>(alignmentOfBands).get());
        if (numbers.size() != 6 * source->shape()->bands.size())
            fail(E_INVALIDARG, "Each band needs six numbers that tell where it lies.");
        std::vector<Affine> alignments;
        for (size_t i = 0; i < numbers.size(); i += 6) {
            // The negated test also refuses NaN, as comparisons with NaN are false. Within these
            // limits a * e is above 0.25 and b * d below it, so the determinant stays positive. A
            // first number of 1.2 passes, 1.5 doesn't.
            const double* n = numbers.data() + i;
            alignments.push_back({n[0], n[1], n[2], n[3], n[4], n[5]});
            // Alignments shift bands a little; they never fold, mirror or stretch them.
            if (!(std::fabs(n[0] - 1) < 0.5 && std::fabs(n[4] - 1) < 0.5 && std::fabs(n[1]) < 0.5 &&
                  std::fabs(n[3]) < 0.5 && std::isfinite(n[2] + n[5])))
                fail(E_INVALIDARG, "The place of a band makes no sense.");
        }
        return std::make_shared<AlignedBands>(source, std::move(alignments));
    }
};
REGISTER_CLASS(BandAlignmentFunction);

}  // namespace
}  // namespace vexa
