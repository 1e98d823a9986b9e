// An open raster: what it is, and its pixels at any place and any size. Any number of threads may read one source at
// the same time; each gets a handle of its own from a small pool, because GDAL's datasets serve one thread at a time.
//
//     const auto source = RasterSource::open("dem.tif");
//     source->read(1, {0, 0, 1000, 1000}, plane);   // 1000 x 1000 cells, at the size of the plane
//
// Changes go through the source, too: readers see them at once, and the file is whole again after `flush`.
#pragma once

#include "platform/raster_core/plane_view.h"
#include "platform/raster_store/raster_info.h"

#include <functional>
#include <memory>
#include <span>

class GDALDataset;

namespace vexa {

// The first codes of the resampling methods; all further methods sample like one of these.
enum class Resampling { nearest = 0, bilinear = 1, cubic = 2, majority = 3 };

// A part of a raster in cells from its upper left corner. It may begin and end within cells and reach
// beyond the raster.
struct CellArea {
    double column = 0, row = 0, columns = 0, rows = 0;
};

class RasterSource {
public:
    // Raises STG_E_FILENOTFOUND when there is nothing, E_FAIL when it is no raster.
    static std::shared_ptr<RasterSource> open(const std::string& path);
    ~RasterSource();
    RasterSource(const RasterSource&) = delete;
    RasterSource& operator=(const RasterSource&) = delete;

    const std::string& path() const;
    std::shared_ptr<const RasterInfo> info() const;  // of now; later changes make a new one

    // Fills the plane, which may have any size and any pixel type; bands count from 1. A cell is valid when the pixel
    // that its centre lies on is; cells beyond the raster are 0 and invalid. Coarser cells are taken from the pyramids.
    void read(int32_t band, const CellArea& area, const Plane& target,
              Resampling resampling = Resampling::nearest) const;

    // Band 0 stands for the raster itself, here and in setMetadata.
    std::map<std::string, std::string> metadata(const std::string& domain = "", int32_t band = 0) const;
    Colors colors(int32_t band) const;
    AttributeTable table(int32_t band) const;
    std::optional<BandHistogram> histogram(int32_t band) const;  // as stored

    // Writes a plane of any pixel type with its upper left cell at (column, row). A file that had no holes gets a mask
    // with the first invalid pixel.
    void write(int32_t band, int32_t column, int32_t row, const Plane& source) {
        write(band, column, row, {&source, 1});
    }
    // The bands from `first` on together: a mask that they share knows the pixels that are valid in any of them.
    void write(int32_t first, int32_t column, int32_t row, std::span<const Plane> planes);
    void flush();  // after writing; raises what went wrong with it

    // None takes the value away, here and below.
    void setMetadata(const std::string& name, const std::optional<std::string>& value, int32_t band = 0);
    void setStatistics(int32_t band, const StoredStatistics& statistics);
    void setHistogram(int32_t band, const BandHistogram& histogram);
    void setColors(int32_t band, const Colors& colors);
    void setNoData(int32_t band, std::optional<double> value);
    void setReference(const SpatialReference& reference);
    void setTransform(const std::array<double, 6>& transform);
    // Levels of half the size each, until one side is below 256 cells; no levels takes them away. Those asked for end
    // with a single cell.
    void buildPyramids(Resampling resampling = Resampling::nearest, int32_t levels = -1);

    // The file was changed behind this object's back: looks at it again.
    void refresh();
    // Another number after each change, and none that another source has: who keeps what he found in the pixels can tell
    // by it whether they are still the same.
    uint64_t revision() const;

    // For this folder: work on a handle of its own. `change` is alone with the file, and closes it again.
    void use(const std::function<void(GDALDataset&)>& work) const;
    void change(const std::function<void(GDALDataset&)>& work, bool inPlace);

private:
    struct State;
    explicit RasterSource(std::unique_ptr<State> state);
    std::unique_ptr<State> state_;
};

}  // namespace vexa
