// The connection to GDAL, which reads and writes raster files: it is set up once, its errors become exceptions, and its
// pixel types are converted. No header outside of this folder names GDAL.
#pragma once

#include "platform/com/error.h"
#include "platform/raster_core/pixel_type.h"

#include <gdal_priv.h>

#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace vexa {

// Registers the drivers, unless they are there. The process belongs to the host, which may use GDAL itself. Global settings
// are therefore left alone, and other settings apply to a thread (ThreadOption) or to one task.
void setUpGdal();

// Tells whether this thread should now flush the raster that it reads from GDAL's block cache. GDAL would otherwise
// allocate ever more memory for blocks, which is slow. True each time the thread has filled its share of the cache.
// Only its own raster may be flushed: GDAL might write changed blocks of another one here, while the thread that
// changes them compresses or closes that file.
bool hasBroughtManyBlocks(int64_t cacheUsedBefore);
// Enlarges the block cache so that neighbouring tiles of the raster, read on all cores, find the blocks that they
// share. Otherwise each tile would unpack them again.
void makeRoomFor(GDALDataset& dataset);
void makeRoomFor(GDALDataset& dataset, int32_t blockWidth, int32_t blockHeight);
int64_t roomForBlocks();  // bytes, for the blocks of all open rasters

bool isTiff(GDALDataset& dataset);  // with bands
// True if blocks contain all bands, pixel by pixel (pixel interleaving).
bool holdsBandsTogether(GDALDataset& dataset);

// Sets a GDAL option for this thread as long as the object lives; a null `value` leaves the option as it is.
class ThreadOption {
public:
    ThreadOption(const char* name, const char* value) : name_(value ? name : nullptr) {
        if (!name_) return;
        if (const char* before = CPLGetThreadLocalConfigOption(name_, nullptr)) oldValue_ = before;
        CPLSetThreadLocalConfigOption(name_, value);
    }
    ~ThreadOption() {
        if (name_) CPLSetThreadLocalConfigOption(name_, oldValue_ ? oldValue_->c_str() : nullptr);
    }
    ThreadOption(const ThreadOption&) = delete;

private:
    const char* name_;
    std::optional<std::string> oldValue_;
};

// Keeps GDAL from caching images of servers on the disk for files that this thread opens, as long as the object lives.
// A file that describes such a server also chooses the place of the cache, so it could make GDAL write into any file,
// or empty any folder. That file may also be a companion, such as a mask, or the tile of a scene: GDAL opens these by
// itself, at any time. Options that the host has set stay.
class KeepingNoPictures {
public:
    KeepingNoPictures() { ++count(); }
    ~KeepingNoPictures() { --count(); }
    KeepingNoPictures(const KeepingNoPictures&) = delete;
    static int& count();  // on this thread
};

// Collects GDAL's errors on this thread, instead of having them printed, as long as the object lives. Every call to
// GDAL needs one around it. GDAL also reads and writes companions (.aux.xml) meanwhile, whatever GDAL_PAM_ENABLED says:
// they may hold the place of a raster, or which of its pixels are valid.
//
//     const GdalErrors errors("a.tif");
//     if (band->RasterIO(...) != CE_None) errors.raise("can't be read");
class GdalErrors {
public:
    explicit GdalErrors(std::string_view name);
    ~GdalErrors();
    GdalErrors(const GdalErrors&) = delete;
    GdalErrors& operator=(const GdalErrors&) = delete;

    std::string_view name() const { return name_; }
    bool hasError() const { return state_.hasFailed; }  // true after an error, even if GDAL's call reported success
    // True if GDAL only warned of damaged pixels: most of those that it gave from there on are wrong. It warns whoever
    // decompresses them, but not those who get them from its cache.
    bool hasDamage() const { return state_.hasDamage; }
    bool anyElsewhere() const;  // in GDAL's own threads, which may have worked for another caller
    [[noreturn]] void raise(const char* problem, HRESULT otherwise = E_FAIL) const;
    void check(const char* what) const {
        if (hasError()) raise(what);
    }

private:
    struct State {
        bool hasFailed = false, hasDamage = false;
        int systemError = 0;
        uint64_t failuresElsewhere = 0;  // at the time of construction
        std::string text;                // of the first error, which causes the later ones
    };
    static void keep(CPLErr kind, CPLErrorNum number, const char* text);
    std::string_view name_;
    State state_;
    const ThreadOption companions_;
    const KeepingNoPictures noPictures_;
};

// Lets GDAL compress and decompress TIFF blocks with several threads, or with one if `usesThreads` is false. This holds for
// files that the calling thread opens, creates or copies as long as the object lives.
//
// Files with packing threads bypass GDAL's block cache, as there could be a deadlock otherwise: to make room in the
// cache, a packing thread may have to write a block of another file, whose owner waits for the packing threads. Without the cache, only
// callers that read each block once become faster.
class PackingThreads {
public:
    explicit PackingThreads(bool usesThreads = true);

private:
    const ThreadOption count_, pastCache_;
};

// The settings with which GDAL copies a finished raster, as long as the object lives.
class CopySettings {
    const PackingThreads threads_;
    // COG files would fail by what people export for other programs.
    const ThreadOption colors_{"PHOTOMETRIC_OVERVIEW", ""};
    // GDAL can't read an HDF file that it is writing, so each block has to be complete: a row.
    const ThreadOption blocks_{"HDF4_BLOCK_PIXELS", "1"};
    // After an error or a cancel, GDAL's thread would go on reading into pixels of a JPEG 2000 file that are gone.
    const ThreadOption reading_{"JP2OPENJPEG_USE_THREADED_IO", "NO"};
};

// Rises whenever all open datasets are lost to this process: in a process that was forked from one that uses GDAL, and
// when the host destroys GDAL's drivers. Datasets and tiles of an earlier era must be neither used nor closed.
int datasetEra();

// A forked process doesn't close the datasets of its parent. Closing would write the parent's pixels, or wait for
// threads that exist only in the parent.
struct CloseDataset {
    int era = datasetEra();
    void operator()(GDALDataset* dataset) const;
};
using DatasetHandle = std::unique_ptr<GDALDataset, CloseDataset>;
// Writes the blocks of a changed TIFF and of its mask; call it before each flush and close. GDAL rewrites the header and
// ends the queue of compressed blocks before it writes the last blocks of the mask. Another thread that needs room in
// the cache may be writing one of them at that time.
void writeAllBlocks(GDALDataset& dataset);
// GDAL would write a companion (.aux.xml), too, with the names of the bands. The file itself has them.
void changeHeader(GDALDataset& dataset, const std::function<void()>& change);
// Closes a dataset and raises errors from writing its last bytes, which a destructor would hide.
void closeChecked(DatasetHandle dataset, const GdalErrors& errors);

// The type of a band's pixels. Pixel blocks have no 64-bit integers, so these are read as 64-bit floats.
rstPixelType pixelTypeOf(GDALRasterBand& band);
// GDAL's type for such pixels in memory; GDT_Unknown when there is none.
GDALDataType gdalTypeOf(rstPixelType type);
// GDAL's type of signed bytes. Before version 3.7 it has none: they are GDT_Byte, and are marked by an item or creation
// option, PIXELTYPE=SIGNEDBYTE.
#if GDAL_VERSION_NUM >= GDAL_COMPUTE_VERSION(3, 7, 0)
inline constexpr GDALDataType signedByte = GDT_Int8;
#else
inline constexpr GDALDataType signedByte = GDT_Byte;
#endif
inline constexpr bool marksSignedBytes = signedByte == GDT_Byte;

}  // namespace vexa
