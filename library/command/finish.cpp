// The command "Finish", which runs on every worker at the end: closes what the thread kept open.
#include "command/commander.h"
#include "command/gpu_claims.h"
#include "command/open_input.h"

#include <unistd.h>

namespace vexa {
namespace {

HRESULT finish(const Args& args, Variant& result) {
    bool released = false;
    for (const char* name : {"Raster", "OutputURI", "Table"}) released = releaseKept(args, name) || released;
    if (const Variant job = args.value("GpuInstance"); job.type() == VT_BSTR) releaseGpus(job.text());
    result = Variant(released ? static_cast<int32_t>(::getpid()) : 0);
    return released ? S_OK : S_FALSE;
}
CommandHandler finishing{"Finish", &finish, "[Raster OutputURI Table]"};

}  // namespace
}  // namespace vexa
