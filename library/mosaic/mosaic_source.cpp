#include "mosaic/mosaic_source.h"

#include "mosaic/common_grid.h"
#include "mosaic/operated_pixels.h"
#include "mosaic/overlap.h"
#include "mosaic/seams.h"
#include "platform/core/in_order.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/cell_source.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_core/seen_cells.h"

#include <gdal.h>

#include <cmath>

namespace vexa {
namespace {

const SourceBand& bandOf(const SourceBands& image, const SourceShape& shape, int32_t band) {
    return shape.bands.at(static_cast<size_t>(image.firstBand - 1 + band));
}

// Gives the mosaic all pyramid levels, as each image is read at the resolution that is asked for, from its own pyramids
// if it has some. A reader that shows the mosaic much smaller can then ask for fewer pixels.
std::shared_ptr<const SourceShape> withLevels(SourceShape shape, std::span<const SourceBands> images) {
    shape.levels.clear();
    shape.coarsestStored = 1;
    for (const SourceBands& image : images) {
        if (!image.source) continue;
        const auto own = image.source->shape();
        // Computed images may have a cheaper way to coarse cells, though they tell no levels.
        if (image.source->isCostly()) shape.coarsestStored = std::numeric_limits<double>::infinity();
        else if (!own->levels.empty())
            shape.coarsestStored = std::max(shape.coarsestStored, std::ranges::max(own->levels));
    }
    for (double level = 2; level <= std::max(shape.grid.columns, shape.grid.rows); level *= 2)
        shape.levels.push_back(level);
    return std::make_shared<const SourceShape>(std::move(shape));
}

// The pyramid levels of an image that fit the mosaic's grid: no cell of the level reaches beyond the image into a
// neighbour. Bit n stands for the level of 2^n cells.
uint32_t levelsAt(const CellWindow& place, const SourceShape& image, const GridGeometry& grid) {
    uint32_t levels = 0;
    for (const double level : image.levels) {
        const double power = std::round(std::log2(level));
        if (!(power >= 1 && power < 31) || std::abs(level / std::exp2(power) - 1) > 0.01) continue;
        const uint32_t size = 1U << static_cast<int>(power);
        const auto fits = [&](int64_t start, int64_t cells, int64_t all) {
            return start % size == 0 && ((start + cells) % size == 0 || start + cells >= all);
        };
        if (fits(place.column, place.columns, grid.columns) && fits(place.row, place.rows, grid.rows)) levels |= size;
    }
    return levels;
}

}  // namespace

// The part of a plane in which an image lies; the outermost pixels may be empty.
struct MosaicSource::Part {
    const Image* image;
    int32_t x, y, width, height;

    bool isFilledIn(const Plane& plane) const {
        for (int32_t row = y; row < y + height; ++row) {
            const size_t from = static_cast<size_t>(row) * static_cast<size_t>(plane.width) + static_cast<size_t>(x),
                         end = from + static_cast<size_t>(width);
            if (plane.mask.nextInvalid(from, end) < end) return false;
        }
        return true;
    }
    void readPart(int32_t first, const CellArea& area, int32_t columns, int32_t rows, std::span<const Plane> planes,
                  Resampling resampling) const {
        const double stepX = area.columns / columns, stepY = area.rows / rows;
        image->pixels.source->read(
            image->pixels.firstBand - 1 + first,
            {area.column + x * stepX - static_cast<double>(image->place.column),
             area.row + y * stepY - static_cast<double>(image->place.row), width * stepX, height * stepY},
            planes, resampling);
    }
};

std::vector<SourceBand> bandsOfAll(std::span<const SourceBands> images) {
    if (images.empty()) fail(E_INVALIDARG, "There is no image to make a mosaic of.");
    std::vector<SourceBand> bands;
    for (const SourceBands& image : images) {
        const std::shared_ptr<const SourceShape> shape = image.source->shape();
        if (&image != &images.front() && static_cast<size_t>(image.count) != bands.size())
            fail(E_INVALIDARG, "The images of the mosaic have different numbers of bands.");
        for (int32_t i = 0; i < image.count; ++i) {
            const SourceBand& band = bandOf(image, *shape, i);
            if (&image == &images.front()) {
                bands.push_back(band);
                continue;
            }
            SourceBand& whole = bands[static_cast<size_t>(i)];
            whole.type = typeHolding(whole.type, band.type);
            if (!sameNoData(whole.noData, band.noData)) whole.noData.reset();  // in the other image it is a valid value
        }
    }
    return bands;
}

bool isPicture(const SourceShape& mosaic, std::span<const int32_t> colorRoles) {
    return (mosaic.bands.size() > 2 && mosaic.type() == PT_U8) || std::ranges::count(colorRoles, GCI_AlphaBand) > 0;
}

MosaicSource::MosaicSource(SourceShape shape, std::vector<SourceBands> images, MosaicRule rule)
    : shape_(rule.tellsAllLevels ? withLevels(std::move(shape), images)
                                 : std::make_shared<SourceShape>(std::move(shape))),
      overlap_(rule.overlap),
      blendWidth_(rule.blendWidth),
      custom_(std::move(rule.custom)),
      colors_(std::move(rule.colors)),
      colorRoles_(std::move(rule.colorRoles)),
      isOneGrid_(rule.isOneGrid),
      descriptions_(std::move(rule.descriptions)),
      operating_(std::move(rule.operating)) {
    const GridGeometry& grid = shape_->grid;
    rule.footprints.resize(images.size());
    for (size_t i = 0; i < images.size(); ++i) {
        SourceBands& image = images[i];
        if (!image.source) continue;
        const auto ofImage = image.source->shape();
        const GridGeometry& own = ofImage->grid;
        servesCoarser_ = servesCoarser_ || !ofImage->levels.empty() || image.source->isCostly();
        if (std::abs(own.cellWidth / grid.cellWidth - 1) * own.columns > 0.1 ||
            std::abs(own.cellHeight / grid.cellHeight - 1) * own.rows > 0.1)
            fail(E_INVALIDARG, "An image hasn't the cells of the mosaic.");
        images_.push_back({std::move(image), windowOf(own, grid), std::move(rule.footprints[i])});
        const CellWindow& place = images_.back().place;
        commonLevels_ &= levelsAt(place, *ofImage, grid);
        if (images_.size() % groupSize == 1) groups_.push_back(place);
        CellWindow& groupWindow = groups_.back();
        const int64_t right = std::max(groupWindow.column + groupWindow.columns, place.column + place.columns),
                      bottom = std::max(groupWindow.row + groupWindow.rows, place.row + place.rows);
        groupWindow.column = std::min(groupWindow.column, place.column);
        groupWindow.row = std::min(groupWindow.row, place.row);
        groupWindow.columns = right - groupWindow.column;
        groupWindow.rows = bottom - groupWindow.row;
    }
}

bool MosaicSource::isSerial() const {
    return std::any_of(images_.begin(), images_.end(),
                       [](const Image& image) { return image.pixels.source->isSerial(); });
}

uint64_t MosaicSource::revision() const {
    uint64_t last = 0;
    for (const Image& image : images_) last = std::max(last, image.pixels.source->revision());
    return last;
}

std::optional<std::vector<CellWindow>> MosaicSource::filledWindows() const {
    std::vector<CellWindow> windows;
    for (const Image& image : images_) {
        const auto ofImage = filledWindowsOf(*image.pixels.source);  // known if the image is a mosaic itself
        if (!ofImage) windows.push_back(image.place);
        else
            for (const CellWindow& window : *ofImage)
                windows.push_back(
                    {image.place.column + window.column, image.place.row + window.row, window.columns, window.rows});
    }
    return windows;
}

std::vector<MosaicSource::Part> MosaicSource::partsIn(const CellArea& area, int32_t width, int32_t height) const {
    const auto across = [](double from, double length, int32_t cells, int64_t start, int64_t size) {
        const double step = length / cells, first = (static_cast<double>(start) - from) / step,
                     end = first + static_cast<double>(size) / step;
        const auto cell = [&](double at) { return static_cast<int32_t>(std::clamp<double>(at, 0, cells)); };
        return std::pair(cell(std::floor(first + 1e-9)), cell(std::ceil(end - 1e-9)));
    };
    const CellWindow touched{
        static_cast<int64_t>(std::floor(area.column)) - 1, static_cast<int64_t>(std::floor(area.row)) - 1,
        static_cast<int64_t>(std::ceil(area.columns)) + 3, static_cast<int64_t>(std::ceil(area.rows)) + 3};
    std::vector<Part> parts;
    for (size_t i = 0; i < images_.size(); ++i) {
        if (i % groupSize == 0 && groups_[i / groupSize].intersection(touched).isEmpty()) {
            i += groupSize - 1;
            continue;
        }
        const Image& image = images_[i];
        const auto [left, right] = across(area.column, area.columns, width, image.place.column, image.place.columns);
        const auto [top, bottom] = across(area.row, area.rows, height, image.place.row, image.place.rows);
        if (left < right && top < bottom) parts.push_back({&image, left, top, right - left, bottom - top});
    }
    return parts;
}

// Resamples heights and classes across the edges of images: pixels of another size are interpolated from cells of the
// whole mosaic, because edges would show if each image were resampled by itself. For much coarser pixels, the mosaic is
// first read at a coarser level, either of at most half the pixel size or a pyramid level whose cells end where the
// images do. Pictures are resampled image by image: otherwise they would take up to six times as long and lose the soft
// edges of their alpha band.
void MosaicSource::readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                              Resampling resampling) const {
    const double stepX = area.columns / planes[0].width, stepY = area.rows / planes[0].height,
                 step = std::min(stepX, stepY);
    // Whether each pixel is taken from a single cell, without any interpolation.
    const bool picks =
        resampling == Resampling::nearest || (resampling == Resampling::majority && std::max(stepX, stepY) <= 1 + 1e-9);
    const bool mixesTwice = !isOneGrid_ && step < 4;  // resampling twice would blur more than the edges show
    if (picks || mixesTwice || images_.size() < 2 || isPicture(*shape_, colorRoles_))
        return readCells(firstBand, area, planes, resampling);
    // Ground without images may be nearly all of a mosaic. Pixels mix cells up to two pixels away.
    const CellArea mixedArea{area.column - 4 * stepX, area.row - 4 * stepY, area.columns + 8 * stepX,
                             area.rows + 8 * stepY};
    if (partsIn(mixedArea, 1, 1).empty()) {
        for (const Plane& plane : planes) clearPlane(plane);
        return;
    }
    // A majority is that of all cells, as long as those of a single pixel fit into memory.
    constexpr double maxSide = 16384;
    const bool countsAll = resampling == Resampling::majority && std::max(stepX, stepY) <= maxSide;
    const bool readsAll = step < 4 || (!servesCoarser_ && (step < 64 || countsAll));
    double unit = readsAll ? 1 : std::exp2(std::floor(std::log2(step / 2 + 1e-6)));
    for (double level = 2; level <= std::min(step * 1.001, 0x1p30); level *= 2)
        if (commonLevels_ & static_cast<uint32_t>(level)) unit = std::max(unit, level);
    sampleCoarser(unit, shape_->grid, area, planes, resampling, [&](const CellArea& part, std::span<const Plane> read) {
        readCells(firstBand, part, read, unit > 1 ? resampling : Resampling::nearest);
    });
}

void MosaicSource::readCells(int32_t first, const CellArea& area, std::span<const Plane> planes,
                             Resampling resampling) const {
    switch (overlap_) {
        case Overlap::first:
        case Overlap::last: return readOnTop(first, area, planes, resampling);
        case Overlap::blend: return readBlended(first, area, planes, resampling);
        case Overlap::custom: return readByOperator(first, area, planes, resampling);
        default: return readMerged(first, area, planes, resampling);
    }
}

// Reads the images from the top down; images that are wholly hidden aren't read.
void MosaicSource::readOnTop(int32_t first, const CellArea& area, std::span<const Plane> planes,
                             Resampling resampling) const {
    const int32_t width = planes[0].width, height = planes[0].height;
    std::vector<Part> parts = partsIn(area, width, height);
    if (overlap_ == Overlap::last) std::reverse(parts.begin(), parts.end());
    if (!parts.empty() && parts[0].width == width && parts[0].height == height) {
        parts[0].readPart(first, area, width, height, planes, resampling);
        parts.erase(parts.begin());
    } else
        for (const Plane& plane : planes) clearPlane(plane);
    const auto pixelsIn = [&](const Part& part) {
        auto own = std::make_unique<const OwnedPlanes>(part.width, part.height, planes);
        part.readPart(first, area, width, height, *own, resampling);
        return own;
    };
    const auto lay = [&](const Part& part, const OwnedPlanes& own) {
        for (size_t i = 0; i < planes.size(); ++i)
            visitPlane(planes[i], [&]<class T>(const PlaneView<T>& whole) {
                mergePlane(own[i].as<T>(), whole, part.x, part.y, [](size_t, T*, const T*, size_t) {});
            });
    };
    const auto isHidden = [&](const Part& part) {
        return std::ranges::all_of(planes, [&](const Plane& plane) { return part.isFilledIn(plane); });
    };
    if (isSharedWork(parts, planes))
        return inOrder(
            parts.size(), std::thread::hardware_concurrency(),
            [&](size_t i) -> std::unique_ptr<const OwnedPlanes> {
                try {
                    return pixelsIn(parts[i]);
                } catch (const Failure&) {
                    // The failure matters only if the image shows. Then it is read again below, which raises it.
                    return nullptr;
                }
            },
            [&](size_t i, const std::unique_ptr<const OwnedPlanes>& own) {
                if (!isHidden(parts[i])) lay(parts[i], own ? *own : *pixelsIn(parts[i]));
            });
    for (const Part& part : parts)
        if (!isHidden(part)) lay(part, *pixelsIn(part));
}

// Whether the images are read on all cores. It pays for large reads of images whose pixels are computed, such as
// corrected colours. Tiles of servers and of passes over a raster are smaller, and are read on several threads already.
// If the images hide each other, most needn't be read at all.
bool MosaicSource::isSharedWork(std::span<const Part> parts, std::span<const Plane> planes) const {
    constexpr size_t fewest = size_t{8} << 20;  // values
    if (planes.size() * planes[0].size() < fewest || parts.size() < 2 || isSerial()) return false;
    size_t cells = 0;
    for (const Part& part : parts) cells += static_cast<size_t>(part.width) * static_cast<size_t>(part.height);
    return cells < planes[0].size() / 4 * 5 &&
           std::ranges::any_of(parts, [](const Part& part) { return part.image->pixels.source->isCostly(); });
}

void MosaicSource::readMerged(int32_t first, const CellArea& area, std::span<const Plane> planes,
                              Resampling resampling) const {
    const int32_t width = planes[0].width, height = planes[0].height;
    for (const Plane& plane : planes) {
        if (isComplex(plane.type) && overlap_ != Overlap::mean && overlap_ != Overlap::sum)
            fail(E_NOTIMPL, "The pixels are complex numbers, which have no least or greatest one.");
        clearPlane(plane);
    }
    std::vector<std::vector<uint16_t>> counts(planes.size());  // how many pixels each mean has so far
    std::vector<std::vector<int16_t>> rests(planes.size());
    for (const Part& part : partsIn(area, width, height)) {
        const OwnedPlanes own(part.width, part.height, planes);
        part.readPart(first, area, width, height, own, resampling);
        for (size_t i = 0; i < planes.size(); ++i)
            visitPlane(planes[i], [&]<class T>(const PlaneView<T>& whole) {
                const auto merge = [&](auto&& both) { mergePlane(own[i].as<T>(), whole, part.x, part.y, both); };
                const auto merged = [&](auto&& rule) {
                    merge([&](size_t, T* old, const T* next, size_t count) {
                        for (size_t k = 0; k < count; ++k) old[k] = rule(old[k], next[k]);
                    });
                };
                switch (overlap_) {
                    case Overlap::least: return merged([](T old, T next) { return next < old ? next : old; });
                    case Overlap::greatest: return merged([](T old, T next) { return next > old ? next : old; });
                    case Overlap::sum:
                        return merged(
                            [range = rangeOf(planes[i].type)](T old, T next) { return clampedSum(old, next, range); });
                    default: break;
                }
                const auto each = static_cast<size_t>(whole.elements);
                if (counts[i].empty()) {
                    counts[i].assign(whole.size(), 1);
                    rests[i].resize(whole.size() * each);
                }
                merge([&](size_t at, T* old, const T* next, size_t count) {
                    uint16_t* counted = counts[i].data() + at;
                    int16_t* rest = rests[i].data() + at * each;
                    for (size_t k = 0; k < count; k += each, ++counted) {
                        for (size_t e = k; e < k + each; ++e) old[e] = meanWith(old[e], next[e], *counted, rest[e]);
                        if (*counted < mostCounted) ++*counted;
                    }
                });
            });
    }
    for (size_t i = 0; i < planes.size(); ++i)
        visitPlane(planes[i], [&](const auto& whole) {
            const auto each = static_cast<size_t>(whole.elements);
            for (size_t k = 0; k < rests[i].size(); ++k)
                whole.pixels[k] = roundedMean(whole.pixels[k], rests[i][k], counts[i][k / each]);
        });
}

void MosaicSource::readByOperator(int32_t first, const CellArea& area, std::span<const Plane> planes,
                                  Resampling resampling) const {
    if (!custom_) return readOnTop(first, area, planes, resampling);
    const BlockShape shape{static_cast<int32_t>(shape_->bands.size()), planes[0].width, planes[0].height,
                           planes[0].type};
    const Ref<IPixelBlock> mosaicBlock = newPixelBlock(shape);
    const std::vector<Plane> mosaicPlanes = planesOf(mosaicBlock.get());
    for (const Plane& plane : mosaicPlanes) clearPlane(plane);
    const std::lock_guard lock(*operating_);
    check(custom_->Init(shape.planes, shape.width, shape.height));
    for (const Part& part : partsIn(area, shape.width, shape.height)) {
        const Ref<IPixelBlock> image = newPixelBlock({shape.planes, part.width, part.height, shape.type});
        part.readPart(1, area, shape.width, shape.height, planesOf(image.get()), resampling);
        mergeByOperator(*custom_.get(), image.get(), mosaicBlock.get(), part.x, part.y);
    }
    for (size_t i = 0; i < planes.size(); ++i)
        convertPlane(mosaicPlanes[static_cast<size_t>(first - 1) + i], planes[i]);
}

// Whether an image below continues beyond this one's edges. This is decided by their extents alone, so that the result
// is the same for all windows.
bool MosaicSource::hasSeams(const Image& image) const {
    const CellWindow &own = image.place, around{own.column - 1, own.row - 1, own.columns + 2, own.rows + 2};
    return std::any_of(images_.data(), &image, [&](const Image& below) {
        const CellWindow common = below.place.intersection(around);
        return !common.isEmpty() && below.place.intersection(own) != below.place;
    });
}

// Reads the window with a margin, as the blending zone of a seam outside of the window may reach into it.
void MosaicSource::readBlended(int32_t first, const CellArea& area, std::span<const Plane> planes,
                               Resampling resampling) const {
    const double stepX = area.columns / planes[0].width, stepY = area.rows / planes[0].height;
    const BlendZone zone{std::max(blendWidth_ / stepX, 1e-3), std::max(blendWidth_ / stepY, 1e-3)};
    // The margin needn't be larger than the mosaic.
    const auto margin = [](double reach, double cells) {
        return static_cast<int32_t>(std::ceil(std::min({reach, cells, 1e8}))) + 1;
    };
    const int32_t marginX = margin(zone.x, shape_->grid.columns / stepX),
                  marginY = margin(zone.y, shape_->grid.rows / stepY);
    const int32_t width = planes[0].width + 2 * marginX, height = planes[0].height + 2 * marginY;
    const CellArea areaWithMargin{area.column - marginX * stepX, area.row - marginY * stepY, width * stepX,
                                  height * stepY};
    const SeenCells cells(shape_->grid, areaWithMargin, width, height);
    const std::vector<Part> parts = partsIn(areaWithMargin, width, height);
    if (parts.size() < 2) return readOnTop(first, area, planes, resampling);
    const OwnedPlanes mosaicPlanes(width, height, planes);
    for (const Plane& plane : mosaicPlanes) clearPlane(plane);
    for (const Part& part : parts) {
        const OwnedPlanes imagePlanes(part.width, part.height, planes);
        part.readPart(first, areaWithMargin, width, height, imagePlanes, resampling);
        const Shape& footprint = part.image->footprint;
        const bool blends = !footprint.isEmpty() || hasSeams(*part.image);
        std::vector<double> weights;
        if (!footprint.isEmpty())
            weights = footprintWeights(
                footprint, cells.grid,
                {cells.window.column + part.x, cells.window.row + part.y, part.width, part.height}, zone);
        for (size_t i = 0; i < planes.size(); ++i) {
            const Plane &image = imagePlanes[i], &whole = mosaicPlanes[i];
            if (blends && footprint.isEmpty()) weights = seamWeights(image, whole, part.x, part.y, zone);
            visitPlane(whole, [&]<class T>(const PlaneView<T>& target) {
                const auto each = static_cast<size_t>(target.elements);
                mergePlane(image.as<T>(), target, part.x, part.y, [&](size_t at, T* old, const T* next, size_t count) {
                    if (!blends) return;
                    if (weights.empty()) return static_cast<void>(std::memcpy(old, next, count * sizeof(T)));
                    const size_t row = at / static_cast<size_t>(width) - static_cast<size_t>(part.y),
                                 column = at % static_cast<size_t>(width) - static_cast<size_t>(part.x);
                    const double* weight = weights.data() + row * static_cast<size_t>(part.width) + column;
                    for (size_t k = 0; k < count; ++k) old[k] = blended(old[k], next[k], weight[k / each]);
                });
            });
        }
    }
    for (size_t i = 0; i < planes.size(); ++i)
        copyPart(mosaicPlanes[i], marginX, marginY, planes[i], 0, 0, planes[i].width, planes[i].height);
}

}  // namespace vexa
