// GDAL, which reads and writes the files of rasters, as this folder uses it: set up once, its errors turned into ours,
// its pixel types told in ours. No header outside of this folder names it.
#pragma once

#include "platform/com/error.h"
#include "platform/raster_core/pixel_type.h"

#include <gdal_priv.h>

#include <memory>
#include <optional>
#include <string>

namespace vexa {

// Registers the drivers, once a process. The process is the host's, who uses GDAL as well: what is set for all of it stays as
// it was, and what only we want is set for a thread (ThreadOption) or a piece of work.
void setUpGdal();

// GDAL keeps unpacked blocks, and would go on to take new memory for more, which is slow. So a thread that has brought its share of
// the room empties the raster that it reads. Never another one: GDAL would write changed blocks here, while the thread that changes
// them packs or closes that file.
bool hasBroughtManyBlocks(int64_t cacheUsedBefore);  // since it was last told so
// There is room for as many as parts of this raster share that lie beside each other, on each thread. Otherwise they would be
// unpacked anew for each part.
void makeRoomFor(GDALDataset& dataset);
int64_t roomForBlocks();  // bytes, of all rasters that were opened so far

// Whether each block holds all bands, pixel by pixel.
bool holdsBandsTogether(GDALDataset& dataset);

// While it lives, GDAL's errors on this thread are kept instead of printed. Every call of GDAL stands under one.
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
    bool any() const { return state_.failed; }  // something went wrong, whatever the call answered
    bool anyElsewhere() const;                  // in GDAL's own threads, perhaps while they worked for somebody else
    [[noreturn]] void raise(const char* what, HRESULT otherwise = E_FAIL) const;
    void check(const char* what) const {
        if (any()) raise(what);
    }

private:
    struct State {
        bool failed = false;
        int systemError = 0;
        uint64_t failuresElsewhere = 0;  // before this one
        std::string text;                // of the first failure: the later ones follow from it
    };
    static void keep(CPLErr kind, CPLErrorNum number, const char* text);
    std::string_view name_;
    State state_;
};

// An option of GDAL's for what this thread does while it lives; null leaves it as it is.
class ThreadOption {
public:
    ThreadOption(const char* name, const char* value) : name_(value ? name : nullptr) {
        if (!name_) return;
        if (const char* before = CPLGetThreadLocalConfigOption(name_, nullptr)) before_ = before;
        CPLSetThreadLocalConfigOption(name_, value);
    }
    ~ThreadOption() {
        if (name_) CPLSetThreadLocalConfigOption(name_, before_ ? before_->c_str() : nullptr);
    }
    ThreadOption(const ThreadOption&) = delete;

private:
    const char* name_;
    std::optional<std::string> before_;
};

// A file that shows pictures of a server can name where they are kept for later. They would go into any file, or into any folder,
// from which all that is older would be removed. Not by what this thread opens while this lives.
class KeepingNoPictures {
public:
    KeepingNoPictures();

private:
    const ThreadOption rasters_, maps_;
};

// Whether GDAL's own threads pack and unpack the blocks of the TIFF files that this thread opens, makes or copies while it
// lives. Nothing else gives them to a file.
//
// What they unpack must go past GDAL's cache. To make room there, one of them would write a block of some other file, whose
// owner waits for these very threads: none would ever go on. So such a file is read past the cache, and is for those who
// read each block once; all others unpack on threads of their own.
class PackingThreads {
public:
    explicit PackingThreads(bool wanted = true);

private:
    const ThreadOption count_, pastCache_;
};

// 0, and one more in a process forked off from one that uses GDAL already.
int processNumber();

// What a forked process got from its parent stays the parent's: closing it would write the parent's pixels, or wait for
// threads that only the parent has.
struct CloseDataset {
    int process = processNumber();
    void operator()(GDALDataset* dataset) const;
};
using DatasetHandle = std::unique_ptr<GDALDataset, CloseDataset>;
// Stands before each flush and close of a TIFF that was changed. GDAL rewrites its header, and gives up the queue that packs its
// blocks, before it writes the last ones of its mask; another thread that needs room may be writing one of them just then.
void writeMasks(GDALDataset& dataset);
// Closes and raises what went wrong when the last bytes were written, which a destructor would hide.
void closeChecked(DatasetHandle dataset, const GdalErrors& errors);

// The type of a band's pixels; 64-bit integers, which blocks don't have, are read as 64-bit floats.
rstPixelType pixelTypeOf(GDALRasterBand& band);
// How GDAL passes pixels of this type in memory; GDT_Unknown when it has nothing like it. A PT_S8 goes as the
// byte it is.
GDALDataType gdalTypeOf(rstPixelType type);

}  // namespace vexa
