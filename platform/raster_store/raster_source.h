// An open raster: what it is, and its pixels at any place and any size. Each thread that reads gets a handle of its own
// from a small pool, because GDAL's datasets serve one thread at a time.
//
//     const auto source = RasterSource::open("dem.tif");
//     source->read(1, {0, 0, 1000, 1000}, plane);   // 1000 x 1000 cells, at the size of the plane
//
// Changes go through the source, too: readers see them at once, and the file is whole again after `flush`. Who opens a
// file that is open already, by whatever name, gets the same source. Other processes wait while pixels are written and
// not yet flushed, and see what has changed.
#pragma once

#include "platform/raster_core/pixel_source.h"
#include "platform/raster_store/raster_info.h"

#include <functional>
#include <memory>
#include <mutex>
#include <span>

class GDALDataset;

namespace vexa {

class Turns;
struct FileChange;

SourceShape shapeOf(const RasterInfo& info);  // of the raster that it describes
// A raster's name that is still good when the process works in another folder.
std::string fromAnyFolder(const std::string& path);

struct StatisticsOfBand {
    int32_t band;
    StoredStatistics statistics;
    std::optional<BandHistogram> histogram;  // none: that which is there stays
};

class RasterSource final : public PixelSource {
public:
    // Raises STG_E_FILENOTFOUND when there is nothing, E_FAIL when it is no raster.
    static std::shared_ptr<RasterSource> open(const std::string& path);
    // A raster that somebody has described before isn't described again while it has the stamp that it had then.
    static std::shared_ptr<RasterSource> open(const RasterInfo& known, int64_t stamp);
    int64_t stamp() const;  // changes with its files; 0 when these don't tell all
    ~RasterSource() override;

    const std::string& path() const;
    std::shared_ptr<const RasterInfo> info() const;  // as it was known last: the same in the middle of a piece of work
    // Looks now and then whether other programs have changed the files; never raises. So do `shape` and reading.
    void follow() const;
    std::shared_ptr<const SourceShape> shape() const override;
    Origin originOf(int32_t) const override { return {}; }

    // Band 0 stands for the raster itself, here and in setMetadata.
    std::map<std::string, std::string> metadata(const std::string& domain = "", int32_t band = 0) const;
    Colors colors(int32_t band) const;
    std::vector<std::string> classNames(int32_t band) const;  // of the values 0, 1, 2, ...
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
    // Several may write at once, and whoever flushes first does it for all. Each of them asks for the losses before it writes
    // and flushes with them: it then hears of pixels that were lost while others had their turn, as its own may be among them.
    uint64_t losses() const;
    void flush(uint64_t lossesBefore);

    // None takes the value away, here and below.
    void setMetadata(const std::string& name, const std::optional<std::string>& value, int32_t band = 0);
    void setStatistics(const std::vector<StatisticsOfBand>& bands);  // all in one change
    void setStatistics(int32_t band, const StoredStatistics& statistics,
                       const std::optional<BandHistogram>& histogram = {}) {
        setStatistics({{band, statistics, histogram}});
    }
    void setHistogram(int32_t band, const BandHistogram& histogram);
    void setTable(int32_t band, const AttributeTable& table);
    void setColors(int32_t band, const Colors& colors);
    void setClassNames(int32_t band, const std::vector<std::string>& names);
    void setNoData(int32_t band, std::optional<double> value);
    void setReference(const SpatialReference& reference);
    void setTransform(const std::array<double, 6>& transform);
    // Levels of half the size each, until one side is below 256 cells; no levels takes them away. Those asked for end
    // with a single cell. `skipFirst`: without the largest one.
    void buildPyramids(Resampling resampling = Resampling::nearest, int32_t levels = -1,
                       const std::string& compression = "", int32_t quality = 0, bool skipFirst = false);
    void dropPyramids();

    // The file was changed behind this object's back: looks at it again.
    void refresh();
    // How often any raster of the process got other cells or another reference while somebody had it open.
    static uint64_t moves();
    static void noteMove();              // by whoever lets another one take a raster's place
    uint64_t revision() const override;  // none that another source has
    bool isSerial() const override;      // what is computed may be
    bool isCostly() const override;

    void checkIsWhole() const;  // raises E_FAIL when the file lacks some of its pixels

    // Held by whoever changes more than pixels, or lets another file take this one's place, from before he begins: all that he
    // waits for later may be held by another one who does so.
    std::unique_lock<Turns> turn() const;
    // While somebody holds it, nobody else in this process begins to write pixels: for those whom others come in between again
    // and again. Taken after the turn.
    std::unique_lock<std::mutex> alone() const;

    // While nobody writes into the file, here or elsewhere, and all that was written is in it: its state on the disk means
    // something then.
    void whileAtRest(const std::function<void()>& work);

    // For this folder: work on a handle of its own.
    void use(const std::function<void(GDALDataset&)>& work, bool isStraight = false) const;

private:
    void readInside(int32_t first, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override;

    struct State;
    explicit RasterSource(std::unique_ptr<State> state);
    void change(const FileChange& change);
    void forgetPyramidsOfOthers();
    bool isStillTrue();  // after a look at the files; false when another raster has their place
    std::unique_ptr<State> state_;
};

}  // namespace vexa
