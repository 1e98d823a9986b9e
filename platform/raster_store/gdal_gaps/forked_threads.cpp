#include "platform/raster_store/gdal_gaps/forked_threads.h"

#include <cpl_port.h>

#include <new>

// GDAL exports both, but has no header for them.
class CPL_DLL CPLWorkerThreadPool {
public:
    CPLWorkerThreadPool();
};
CPLWorkerThreadPool* GDALGetGlobalThreadPool(int threads);

namespace vexa {
namespace {

CPLWorkerThreadPool* list = nullptr;

}  // namespace

// Asked anew each time, as the host may have ended GDAL's threads meanwhile.
void noteThreads(bool any) { list = any ? GDALGetGlobalThreadPool(1) : nullptr; }

// What the old one holds can't be given back: that would wait for its threads, too.
void replaceThreads() {
    if (list) new (list) CPLWorkerThreadPool;
}

}  // namespace vexa
