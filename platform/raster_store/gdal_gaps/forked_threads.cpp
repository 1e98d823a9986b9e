#include "platform/raster_store/gdal_gaps/forked_threads.h"

#include <cpl_port.h>

// GDAL exports these symbols, but has no public header for them.
class CPL_DLL CPLWorkerThreadPool {
public:
    CPLWorkerThreadPool();
};
CPLWorkerThreadPool* GDALGetGlobalThreadPool(int threads);

namespace vexa {
namespace {

CPLWorkerThreadPool* list = nullptr;

}  // namespace

// Asked before each fork, as the host may have ended GDAL's threads in between.
void noteThreads(bool any) { list = any ? GDALGetGlobalThreadPool(1) : nullptr; }

// The memory of the old pool is lost: its destructor would wait for the threads.
void replaceThreads() {
    if (list) new (list) CPLWorkerThreadPool;
}

}  // namespace vexa
