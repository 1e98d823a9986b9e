/*
 * Does the part of reading that all sources share. A read checks the request, cuts it down to the
 * cells whose centres lie in the raster, and decides for each plane whether it can be filled
 * directly or needs an intermediate plane of another size or type. Intermediate planes are
 * converted and copied to their place at the end. If a complex band is wanted as interpolated
 * amplitudes, sampleCoarser fills the planes through nested reads instead of readInside.
 */
#include "platform/raster_core/pixel_source.h"

#include "platform/core/still_wanted.h"
#include "platform/raster_core/cell_source.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"

#include <atomic>
#include <cmath>

namespace vexa {
namespace {

// Finds the cells whose centres lie inside the raster, when a length is divided into cells. A centre on the boundary of
// two pixels, within rounding errors, belongs to the second, as in cell_source.cpp. After the last pixel there is none.
struct Inside {
    int32_t firstCell, count;
    double start, length;  // of the cells inside the raster

    // With origin -1.5 and 4 cells of length 1, the centres are -1, 0, 1 and 2. Cell 1, centred on
    // 0, is the first inside. The start becomes -0.5 and, if the raster is long enough, the length
    // 3.
    Inside(double origin, double fullLength, int32_t cells, int32_t size) {
        const double step = fullLength / cells;
        const auto cellAt = [&](double place) {
            return static_cast<int32_t>(
                std::clamp(std::ceil((place - origin) / step - 0.5 - 1e-9), 0.0, static_cast<double>(cells)));
        };
        firstCell = cellAt(0);
        count = cellAt(size) - firstCell;
        start = origin + firstCell * step;
        // Multiplying the step back may not give exactly fullLength, and the test for reading cell
        // for cell compares the length with the count exactly.
        length = count == cells ? fullLength : count * step;
    }
};

}  // namespace

bool SourceBand::operator==(const SourceBand& other) const {
    return type == other.type && sameNoData(noData, other.noData);
}

void PixelSource::read(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                       Resampling resampling) const {
    if (planes.empty()) return;
    checkWanted();
    const std::shared_ptr<const SourceShape> shape = this->shape();
    if (firstBand < 1 || static_cast<size_t>(firstBand - 1) + planes.size() > shape->bands.size())
        fail(E_INVALIDARG,
             "There is no band " + std::to_string(firstBand - 1 + static_cast<int64_t>(planes.size())) + " to read.");
    // Negated so that not-a-number is refused, too.
    if (!(area.columns > 0) || !(area.rows > 0)) fail(E_INVALIDARG, "The area to read is empty.");
    const int32_t width = planes[0].width, height = planes[0].height;
    for (const Plane& plane : planes)
        if (plane.width != width || plane.height != height)
            fail(E_INVALIDARG, "The planes to read into differ in size.");
    if (width < 1 || height < 1) return;

    const Inside x(area.column, area.columns, width, shape->grid.columns),
        y(area.row, area.rows, height, shape->grid.rows);
    const bool isInside = x.count == width && y.count == height;
    if (!isInside) {
        // Cells outside the raster keep these zeros, as only the part inside is copied over them
        // later.
        for (const Plane& plane : planes) clearPlane(plane);
        if (x.count <= 0 || y.count <= 0) return;
    }

    const CellArea inside{x.start, y.start, x.length, y.length};
    const bool isCellForCell = inside.columns == x.count && inside.rows == y.count &&
                               inside.column == std::floor(inside.column) && inside.row == std::floor(inside.row);
    const bool mayKeepFractions = isInterpolating(resampling) && !isCellForCell && keepsFractions();
    // The mean of complex pixels is near 0, as neighbours differ in phase. Where amplitudes are wanted, these are mixed.
    std::vector<OwnedPlane> own;
    std::vector<Plane> direct(planes.begin(), planes.end());
    own.reserve(planes.size());
    bool mixesAmplitudes = false;
    for (size_t i = 0; i < planes.size(); ++i) {
        const rstPixelType bandType = shape->bands[static_cast<size_t>(firstBand - 1) + i].type;
        const bool isAmplitude = isInterpolating(resampling) && isComplex(bandType) && isReal(planes[i].type);
        const bool hasFractions =
            mayKeepFractions && isInteger(bandType) && isReal(planes[i].type) && !isInteger(planes[i].type);
        // A PT_U8 band interpolated into PT_F32 is read as PT_F32 if the source keeps fractions,
        // otherwise as PT_U8 and converted afterwards.
        const rstPixelType type = isAmplitude || hasFractions ? planes[i].type : bandType;
        if (!isInside || planes[i].type != type) direct[i] = own.emplace_back(x.count, y.count, type).plane();
        mixesAmplitudes |= isAmplitude;
    }
    if (mixesAmplitudes) {
        // At 5 cells per pixel, levels of 2, 4 and 8 give 4. The direction with fewer cells per
        // pixel decides, so that neither loses detail.
        double level = 1;
        for (const double one : shape->levels)
            if (one <= std::min(area.columns / width, area.rows / height) * 1.0001) level = std::max(level, one);
        // The nested read takes the nearest pixels, so complex ones become amplitudes before
        // sampleCoarser mixes them, and this branch isn't reached again.
        sampleCoarser(level, shape->grid, inside, direct, resampling,
                      [&](const CellArea& part, std::span<const Plane> cells) { read(firstBand, part, cells); });
    } else {
        readInside(firstBand, inside, direct, resampling);
    }

    for (size_t i = 0; i < planes.size(); ++i) {
        const Plane &readPlane = direct[i], &target = planes[i];
        if (readPlane.pixels == target.pixels) continue;
        if (isInside) {
            convertPlane(readPlane, target);
        } else if (readPlane.type == target.type) {
            copyPart(readPlane, 0, 0, target, x.firstCell, y.firstCell, x.count, y.count);
        } else {
            const OwnedPlane converted(x.count, y.count, target.type);
            convertPlane(readPlane, converted.plane());
            copyPart(converted.plane(), 0, 0, target, x.firstCell, y.firstCell, x.count, y.count);
        }
    }
}

uint64_t newRevision() {
    // The first result is 1, above the default revision of 0. The atomic increment gives each
    // thread a different value.
    static std::atomic<uint64_t> last = 0;
    return ++last;
}

}  // namespace vexa
