#include "platform/raster_store/gdal_gaps/pretended_thread.h"

#include <cpl_conv.h>
#include <cpl_multiproc.h>

#include <atomic>
#include <utility>

namespace vexa {
namespace {

// GDAL keeps the number among the thread's own data, and frees it with the thread.
GIntBig exchangeNumber(GIntBig number) {
    auto* known = static_cast<GIntBig*>(CPLGetTLS(CTLS_RESPONSIBLEPID));
    if (!known) {
        known = static_cast<GIntBig*>(CPLMalloc(sizeof(GIntBig)));
        *known = CPLGetPID();
        CPLSetTLS(CTLS_RESPONSIBLEPID, known, TRUE);
    }
    return std::exchange(*known, number);
}

}  // namespace

PretendedThread::PretendedThread(GIntBig number) : oldNumber_(exchangeNumber(number)) {}
PretendedThread::~PretendedThread() { exchangeNumber(oldNumber_); }

// The numbers of threads are addresses, and -1 means none.
GIntBig PretendedThread::newNumber() {
    static std::atomic<GIntBig> last = -1;
    return --last;
}

}  // namespace vexa
