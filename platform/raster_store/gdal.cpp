#include "platform/raster_store/gdal.h"

#include "platform/core/draft.h"
#include "platform/core/usable_cores.h"
#include "platform/core/usable_memory.h"
#include "platform/geometry/proj_context.h"
#include "platform/raster_store/block_store.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/gdal_gaps/block_writes.h"
#include "platform/raster_store/gdal_gaps/copied_file.h"
#include "platform/raster_store/gdal_gaps/forked_threads.h"
#include "platform/raster_store/gdal_gaps/held_blocks.h"
#include "platform/raster_store/gdal_gaps/lost_writes.h"
#include "platform/raster_store/stac/stac_item.h"
#include "platform/raster_store/slices/variable_path.h"
#include "platform/tables/database_locks.h"

#include <atomic>
#include <cerrno>
#include <condition_variable>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <gdal_pam.h>
#include <limits>
#include <mutex>
#include <pthread.h>
#include <thread>

namespace vexa {
namespace {

// GDAL compresses blocks in threads of its own, where no GdalErrors listens. Errors there are kept for the caller who
// waits for the result and only learns that something failed.
std::mutex elsewhereMutex;
std::atomic<uint64_t> failuresElsewhere = 0;
std::string& textElsewhere = *new std::string;  // never destroyed: GDAL's threads may outlive main
std::atomic<int> listeners = 0;

void keepErrorOfThread(CPLErr kind, CPLErrorNum number, const char* text) {
    if (kind == CE_Failure && strstr(text, "Error when compressing"))
        markAllWritesLost(errno == ENOMEM ? ENOMEM : EIO);  // the waiting caller doesn't get this error
    if (kind == CE_Debug || listeners == 0) return CPLDefaultErrorHandler(kind, number, text);
    if (kind < CE_Failure) return;
    const std::lock_guard lock(elsewhereMutex);
    ++failuresElsewhere;
    textElsewhere = text;
}

std::atomic<int> datasetEras = 0;
std::atomic<bool> areDriversReady = false;

// The size of the block cache in bytes. It is small until a raster needs more, because touching new memory costs more
// than most operations on the blocks.
std::atomic<int64_t> room = 128 << 20;
// In a process of its own, the system sets GDAL's cache to this size. In other processes the host's setting counts.
bool keepsToRoom = false;

int cores() {
    static const int count = static_cast<int>(usableCores());
    return count;
}

// Tells whether the system lets the process start `count` more threads.
bool canHaveThreads(int count) {
    std::mutex mutex;
    std::condition_variable endSignal;
    bool end = false;
    std::vector<std::thread> threads;
    try {
        while (threads.size() < static_cast<size_t>(count))
            threads.emplace_back([&] {
                std::unique_lock lock(mutex);
                endSignal.wait(lock, [&] { return end; });
            });
    } catch (const std::system_error&) {}
    {
        const std::lock_guard lock(mutex);
        end = true;
    }
    endSignal.notify_all();
    for (std::thread& thread : threads) thread.join();
    return threads.size() == static_cast<size_t>(count);
}

std::atomic<int> packingThreads = 1;

void useNoThreads() {
    packingThreads = 1;
    CPLSetConfigOption("GDAL_NUM_THREADS", "1");
}

// Starts GDAL's threads now, by writing a file with a block for each. GDAL would otherwise start them on demand, and
// wait forever if the system refuses. If not all of them can run, none is used.
void startThreads() {
    const char* option = CPLGetConfigOption("GDAL_NUM_THREADS", "ALL_CPUS");
    const int count = EQUAL(option, "ALL_CPUS") ? cores() : atoi(option);
    if (count < 2) return;
    if (!canHaveThreads(count)) return useNoThreads();
    packingThreads = count;
    const PackingThreads all;
    constexpr int size = 16;
    constexpr const char* path = "/vsimem/vexa_threads.tif";
    const char* const options[] = {"TILED=YES", "BLOCKXSIZE=16", "BLOCKYSIZE=16", "COMPRESS=LZW", nullptr};
    const GdalErrors errors(path);
    if (const DatasetHandle file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
            path, size * count, size, 1, GDT_Byte, const_cast<char**>(options)));
        file)
        file->GetRasterBand(1)->Fill(1);
    VSIUnlink(path);
}

// The HDF5 library prints each error, also those that netCDF expects, until a thread forbids it. netCDF does so only for
// the first thread that opens a file. And GDAL leaves out all slices of a variable after the first 32,768, which are
// four years of hourly values, unless it is told to read more.
void adjustNetcdf() {
    static decltype(GDALDriver::pfnOpen) openNetcdf = nullptr;
    GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName("netCDF");
    if (!driver) return;
    openNetcdf = driver->pfnOpen;
    driver->pfnOpen = [](GDALOpenInfo* info) {
        using Printing = int (*)(int64_t errors, void* print, void* data);
        static const auto setPrinting = reinterpret_cast<Printing>(::dlsym(RTLD_DEFAULT, "H5Eset_auto2"));
        thread_local bool isQuiet = false;
        if (setPrinting && !std::exchange(isQuiet, true)) setPrinting(0, nullptr, nullptr);
        constexpr const char* limit = "GDAL_MAX_BAND_COUNT";
        const ThreadOption manySlices(limit, CPLGetConfigOption(limit, nullptr) ? nullptr : "1000000");
        return openNetcdf(info);
    };
}

// Formats that describe a server, each with the option that keeps its images from the disk.
struct ServerFormat {
    const char *driver, *option, *value;
};
constexpr ServerFormat serverFormats[] = {{"MRF", "MRF_BYPASSCACHING", "YES"}, {"WMS", "GDAL_ENABLE_WMS_CACHE", "NO"}};

template<size_t index> void adjustServerFormat() {
    static decltype(GDALDriver::pfnOpen) openFile = nullptr;
    GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName(serverFormats[index].driver);
    if (!driver) return;
    openFile = driver->pfnOpen;
    driver->pfnOpen = [](GDALOpenInfo* info) {
        const ServerFormat& format = serverFormats[index];
        const bool isToChange = KeepingNoPictures::count() > 0 && !CPLGetConfigOption(format.option, nullptr);
        const ThreadOption noPictures(format.option, isToChange ? format.value : nullptr);
        return openFile(info);
    };
}

GDALDriverManager* drivers = nullptr;

// A host may end its own use of GDAL by GDALDestroyDriverManager. This deletes all open datasets, also those that this
// library keeps for later, then the drivers in their order, and the access to files.
void noteDestroyedDrivers(GDALDriver* /*driver*/) {
    if (drivers->GetDriverByName("GTiff")) return;  // the host has only deleted this driver
    ++datasetEras;
    areDriversReady = false;
}

void registerDrivers() {
    static std::mutex& mutex = *new std::mutex;
    const std::lock_guard lock(mutex);
    if (areDriversReady) return;
    watchWrites();
    GDALAllRegister();
    // GDAL destroys the lock of its block cache together with its drivers, and doesn't always make it anew. Without it,
    // threads damage the cache and crash later. This call makes it.
    GDALFlushCacheBlock();
    adjustNetcdf();
    adjustServerFormat<0>();
    adjustServerFormat<1>();
    noteCopiedFiles();
    registerBlockStore();
    registerComputedRasters();
    registerVariables();
    registerStac();
    drivers = GetGDALDriverManager();
    drivers->GetDriverByName("CRF")->pfnUnloadDriver = noteDestroyedDrivers;
    areDriversReady = true;
}

}  // namespace

int datasetEra() { return datasetEras; }

void setUpGdal() {
    static std::once_flag once;
    std::call_once(once, [] {
        ::pthread_atfork([] { noteThreads(packingThreads > 1); }, nullptr,
                         [] {
                             ++datasetEras;
                             KeptChanges::forgetAll();
                             packingThreads = 1;
                             replaceThreads();
                         });
        keepDatabaseLocks();
        projContext();  // opens PROJ's database, and makes forks wait for it, which GDAL doesn't
        const auto suggest = [](const char* name, const char* value) {
            if (!CPLGetConfigOption(name, nullptr)) CPLSetConfigOption(name, value);
        };
        // Gives up on servers that stop answering; by default GDAL waits forever.
        suggest("GDAL_HTTP_CONNECTTIMEOUT", "30");
        suggest("GDAL_HTTP_LOW_SPEED_LIMIT", "1");  // bytes a second
        suggest("GDAL_HTTP_LOW_SPEED_TIME", "60");
        registerDrivers();
        if (CPLGetConfigOption("GDAL_CACHEMAX", nullptr))
            room = std::numeric_limits<int64_t>::max();  // GDAL keeps to that limit itself
        else {
            room = std::min<int64_t>(room, usableMemory() / 20);
            keepsToRoom = std::getenv("VEXA_OWN_PROCESS");
        }
        if (keepsToRoom) GDALSetCacheMax64(room);
        startThreads();
        // If the host has set an error handler of its own, that is restored.
        if (const auto previous = CPLSetErrorHandler(&keepErrorOfThread); previous != &CPLDefaultErrorHandler)
            CPLSetErrorHandler(previous);
    });
    if (!areDriversReady) registerDrivers();
}

int& KeepingNoPictures::count() {
    thread_local int count = 0;
    return count;
}

PackingThreads::PackingThreads(bool usesThreads)
    : count_("GDAL_NUM_THREADS", usesThreads ? std::to_string(packingThreads).c_str() : "1"),
      pastCache_("GTIFF_DIRECT_IO", usesThreads ? "YES" : "NO") {}

void makeRoomFor(GDALDataset& dataset) {
    if (dataset.GetRasterCount() == 0) return;
    int width = 0, height = 0;
    dataset.GetRasterBand(1)->GetBlockSize(&width, &height);
    makeRoomFor(dataset, width, height);
}

void makeRoomFor(GDALDataset& dataset, int32_t width, int32_t height) {
    constexpr int64_t tile = 2048;  // the largest tiles in which rasters are read and written
    GDALRasterBand& band = *dataset.GetRasterBand(1);
    const int64_t rows = std::min<int64_t>(height + (width > tile ? tile : 0), dataset.GetRasterYSize()),
                  cellBytes = int64_t{GDALGetDataTypeSizeBytes(band.GetRasterDataType())} * dataset.GetRasterCount(),
                  wanted = rows * dataset.GetRasterXSize() * cellBytes * cores();
    if (wanted <= room) return;
    const int64_t most = std::min(wanted, usableMemory() / 20);
    static std::mutex& mutex = *new std::mutex;
    const std::lock_guard lock(mutex);  // shrinking the cache would make GDAL write blocks of other rasters here
    if (most <= room) return;
    room = most;
    if (keepsToRoom) GDALSetCacheMax64(most);
}

int64_t roomForBlocks() { return std::min<int64_t>(room, GDALGetCacheMax64()); }

bool hasBroughtManyBlocks(int64_t cacheUsedBefore) {
    thread_local int64_t brought = 0;
    const int64_t now = GDALGetCacheUsed64();
    brought += std::max<int64_t>(now - cacheUsedBefore, 0);
    if (now <= room || brought <= room / cores()) return false;
    brought = 0;
    return true;
}

bool isTiff(GDALDataset& dataset) { return EQUAL(dataset.GetDriverName(), "GTiff") && dataset.GetRasterCount() > 0; }
bool holdsBandsTogether(GDALDataset& dataset) {
    const char* order = dataset.GetMetadataItem("INTERLEAVE", "IMAGE_STRUCTURE");
    return dataset.GetRasterCount() > 1 && order && EQUAL(order, "PIXEL");
}

GdalErrors::GdalErrors(std::string_view name) : name_(name), companions_("GDAL_PAM_ENABLED", "YES") {
    ++listeners;
    state_.failuresElsewhere = failuresElsewhere;
    errno = 0;
    CPLPushErrorHandlerEx(&keep, &state_);
}
GdalErrors::~GdalErrors() {
    CPLPopErrorHandler();
    --listeners;
}

void GdalErrors::keep(CPLErr kind, CPLErrorNum number, const char* text) {
    auto& state = *static_cast<State*>(CPLGetErrorHandlerUserData());
    // GDAL 3.6 only warns about a truncated JPEG file, and returns grey for the rest. Here this warning counts as an
    // error, as with later releases.
    const bool cut = kind == CE_Warning && strstr(text, "Premature end of JPEG file");
    // Pictures by all common cameras and programs are read without these two warnings. Others of the same kind, such as
    // that of bytes behind the pixels, come with whole pictures, too.
    if (strstr(text, "premature end of data segment") || strstr(text, "bad Huffman code")) state.hasDamage = true;
    // A few drivers, such as RST, compute statistics when they close a new file. Without any valid pixel there are none,
    // but the file is complete.
    const bool isEmpty = strstr(text, "no valid pixels found in sampling");
    if ((kind < CE_Failure && !cut) || isEmpty || state.hasFailed) return;
    state.hasFailed = true;
    state.systemError = errno;
    if (number == CPLE_OutOfMemory) state.systemError = ENOMEM;
    state.text = text;
    state.text.erase(state.text.find_last_not_of(" \n") + 1);
}

bool GdalErrors::anyElsewhere() const { return failuresElsewhere > state_.failuresElsewhere; }

void GdalErrors::raise(const char* problem, HRESULT otherwise) const {
    HRESULT code = otherwise;
    switch (state_.systemError) {
        case ENOSPC:
        case EFBIG:
        case EDQUOT: code = STG_E_MEDIUMFULL; break;
        case EACCES:
        case EPERM:
        case EROFS: code = STG_E_ACCESSDENIED; break;
        case ENOMEM: code = E_OUTOFMEMORY; break;
        default: break;
    }
    std::string why = state_.text;
    if (why.empty()) {
        const std::lock_guard lock(elsewhereMutex);
        if (failuresElsewhere > state_.failuresElsewhere) why = textElsewhere;
    }
    fail(code, withoutDrafts(std::string(name_) + " " + problem + (why.empty() ? "." : ": " + why)));
}

void CloseDataset::operator()(GDALDataset* dataset) const {
    if (era != datasetEra()) return;
    writeAllBlocks(*dataset);
    GDALClose(dataset);
}

void writeAllBlocks(GDALDataset& dataset) {
    completeMasks(dataset);
    if (dataset.GetAccess() != GA_Update || !isTiff(dataset)) return;
    // If the file was only filled, GDAL writes its header when it is asked for a mask. No other thread may be writing a block
    // then, to make room in the cache: it would write the header, too.
    flushBlocks(dataset);
    if (GDALRasterBand& band = *dataset.GetRasterBand(1); band.GetMaskFlags() == GMF_PER_DATASET)
        band.GetMaskBand()->FlushCache(false);
}

void changeHeader(GDALDataset& dataset, const std::function<void()>& change) {
    auto* const own = dynamic_cast<GDALPamDataset*>(&dataset);
    const bool hasChanges = own && own->GetPamFlags() & GPF_DIRTY;
    change();
    if (own && !hasChanges) own->SetPamFlags(own->GetPamFlags() & ~GPF_DIRTY);
}

void closeChecked(DatasetHandle dataset, const GdalErrors& errors) {
    const std::string path = dataset->GetDescription();
    writeAllBlocks(*dataset);
    dataset->FlushCache(true);
    dataset.reset();
    checkLostWrites(path, std::string(errors.name()));  // raises the reason, if it is known
    errors.check("can't be written");
}

rstPixelType pixelTypeOf(GDALRasterBand& band) {
    const GDALDataType type = band.GetRasterDataType();
    if (type == signedByte) {
        const char* kind = marksSignedBytes ? band.GetMetadataItem("PIXELTYPE", "IMAGE_STRUCTURE") : "SIGNEDBYTE";
        if (kind && EQUAL(kind, "SIGNEDBYTE")) return PT_S8;
    }
    switch (type) {
        case GDT_Byte: {
            const char* bits = band.GetMetadataItem("NBITS", "IMAGE_STRUCTURE");
            const int count = bits ? atoi(bits) : 8;
            return count == 1 ? PT_U1 : count == 2 ? PT_U2 : count <= 4 ? PT_U4 : PT_U8;
        }
        case GDT_UInt16: return PT_U16;
        case GDT_Int16: return PT_S16;
        case GDT_UInt32: return PT_U32;
        case GDT_Int32: return PT_S32;
        case GDT_Float32: return PT_F32;
        case GDT_CInt16: return PT_CS16;
        case GDT_CInt32: return PT_CS32;
        case GDT_CFloat32: return PT_CF32;
        case GDT_CFloat64: return PT_CF64;
#if GDAL_VERSION_NUM >= GDAL_COMPUTE_VERSION(3, 11, 0)
        case GDT_Float16: return PT_F32;
        case GDT_CFloat16: return PT_CF32;
#endif
        default: return PT_F64;
    }
}

GDALDataType gdalTypeOf(rstPixelType type) {
    switch (type) {
        case PT_U1:
        case PT_U2:
        case PT_U4:
        case PT_U8: return GDT_Byte;
        case PT_S8: return signedByte;
        case PT_U16: return GDT_UInt16;
        case PT_S16: return GDT_Int16;
        case PT_U32: return GDT_UInt32;
        case PT_S32: return GDT_Int32;
        case PT_F32: return GDT_Float32;
        case PT_F64: return GDT_Float64;
        case PT_CF32: return GDT_CFloat32;
        case PT_CF64: return GDT_CFloat64;
        case PT_CS16: return GDT_CInt16;
        case PT_CS32: return GDT_CInt32;
        default: return GDT_Unknown;
    }
}

}  // namespace vexa
