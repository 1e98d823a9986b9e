// An open raster file: its description, and its pixels for any area at any resolution. Each reading thread gets a GDAL
// dataset of its own from a pool, because these serve one thread at a time.
//
//     const auto source = RasterSource::open("dem.tif");
//     source->read(1, {0, 0, 1000, 1000}, plane);   // 1000 x 1000 cells, at the size of the plane
//
// Changes are made through the source as well. Readers see them at once; the file is complete after `flush`. Opening a
// file that is open already, by whatever name, returns the same source. Other processes wait until written pixels are
// flushed, and notice the change.
#pragma once

#include "platform/raster_core/pixel_source.h"
#include "platform/raster_store/raster_info.h"

#include <functional>
#include <memory>
#include <mutex>
#include <span>

class GDALDataset;

namespace vexa {

class GdalErrors;
class Turns;
struct FileChange;

SourceShape shapeOf(const RasterInfo& info);  // the grid, reference and bands of the raster
// A raster's path or name as an absolute one, which stays valid if the process changes its current folder.
std::string fromAnyFolder(const std::string& path);

struct StatisticsOfBand {
    int32_t band;
    StoredStatistics statistics;
    std::optional<BandHistogram> histogram;  // empty: an existing one stays
};

class RasterSource final : public PixelSource {
public:
    // Raises STG_E_FILENOTFOUND when the file doesn't exist, and E_FAIL when it is no raster.
    static std::shared_ptr<RasterSource> open(const std::string& path);
    // Opens a raster with a description that was made before. It is only described again if its stamp has changed.
    static std::shared_ptr<RasterSource> open(const RasterInfo& description, int64_t stamp);
    int64_t stamp() const;  // changes with the raster's files; 0 if they can't detect every change
    ~RasterSource() override;

    const std::string& path() const;
    // The last description. It doesn't change during a task unless something else looks at the files.
    std::shared_ptr<const RasterInfo> info() const;
    // Checks at intervals whether other programs have changed the files; never raises. `shape` and reads do the same.
    void follow() const;
    std::shared_ptr<const SourceShape> shape() const override;
    Origin originOf(int32_t) const override { return {}; }

    // Band 0 is the raster itself, also in setMetadata and setNoData.
    std::map<std::string, std::string> metadata(const std::string& domain = "", int32_t band = 0) const;
    Colors colors(int32_t band) const;
    std::vector<std::string> classNames(int32_t band) const;  // of the values 0, 1, 2, ...
    AttributeTable table(int32_t band) const;
    std::optional<BandHistogram> histogram(int32_t band) const;  // as stored

    // Writes a plane of any pixel type with its upper left cell at (column, row). A file without a mask or NoData value
    // gets a mask with the first invalid pixel.
    void write(int32_t band, int32_t column, int32_t row, const Plane& source) {
        write(band, column, row, {&source, 1});
    }
    // Writes several bands at once, starting with `firstBand`. In a mask that they share, a pixel is valid if any of them
    // has a value.
    void write(int32_t firstBand, int32_t column, int32_t row, std::span<const Plane> planes);
    void flush() const;  // call it after writing; raises errors from writing
    // For several threads that write at the same time: the first flush writes the pixels of all of them. Each thread
    // gets the number of losses before it writes, and passes it to its flush. If other pixels were lost in between,
    // that flush raises as well, since this thread's may be among them.
    uint64_t losses() const;
    void flush(uint64_t lossesBefore);
    // Lets `work` write pixels and pyramids that take effect together at the end, or not at all if it raises. Other
    // threads can read meanwhile, but not write. Only databases can do that: for other files it returns false at once.
    bool writeTogether(const std::function<void()>& work);

    // An empty value removes the old one, also in the functions below.
    void setMetadata(const std::string& name, const std::optional<std::string>& value, int32_t band = 0);
    void setStatistics(const std::vector<StatisticsOfBand>& bands);  // all in one change of the file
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
    // Builds pyramids. Each level has half the size of the one before, until both sides are below 256 cells. With
    // `levels`, their number is fixed; 0 removes them, and the last has one cell or a few. `skipFirst` leaves out the
    // largest level.
    void buildPyramids(Resampling resampling = Resampling::nearest, int32_t levels = -1,
                       const std::string& compression = "", int32_t quality = 0, bool skipFirst = false);
    void dropPyramids();

    // Describes the file again after other code has changed it.
    void refresh();
    // How often any open raster of the process got another grid, reference or scale.
    static uint64_t moves();
    static void noteMove();              // call it after replacing a raster by another one
    uint64_t revision() const override;  // unique among all sources
    bool isSerial() const override;      // true for some computed rasters
    bool isCostly() const override;
    bool keepsFractions() const override { return true; }

    void checkIsWhole() const;  // raises E_FAIL when some pixels are missing in the file

    // Whether any reader, in any thread, has met damaged pixels in this picture. Reads give what is left of it, so those
    // who can't use wrong pixels ask after they have read.
    bool isDamaged() const;
    void noteDamage() const;  // for code of this folder that lets GDAL read by itself

    // The lock for changes of more than pixels, and for replacing the file. Take it before all other locks: another
    // thread that does the same may hold those.
    std::unique_lock<Turns> turn() const;
    // A lock that keeps all other threads of the process from writing pixels, for threads that others overtake again and
    // again. Take it after turn().
    std::unique_lock<std::recursive_mutex> exclusiveLock() const;

    // Calls `work` while nobody writes to the file, in any process, and all written pixels are in it. Its state on the
    // disk is then valid.
    void whileAtRest(const std::function<void()>& work);

    // Calls `work` with a GDAL dataset of its own. Only for code of this folder.
    void use(const std::function<void(GDALDataset&)>& work, bool isStraight = false) const;
    void changePixels(const std::function<void(GDALDataset&, const GdalErrors&)>& work);  // the same for changes

private:
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override;

    struct State;
    explicit RasterSource(std::unique_ptr<State> state);
    void change(const FileChange& change);
    void forgetPyramidsOfOthers();
    bool isStillTrue();  // checks the files; false if another raster has replaced this one
    std::unique_ptr<State> state_;
};

}  // namespace vexa
