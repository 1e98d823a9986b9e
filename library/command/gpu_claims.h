// Gives each worker of a job a graphics processor of its own. A lock file among the temporary files marks a processor
// as taken until the worker ends or runs "Finish". The argument "GpuInstance" names the job, "nGpus" the number of
// processors to try.
#pragma once

#include <vexa/dataset.h>

#include "command/args.h"

namespace vexa {

// Returns the raster's name; for a function raster, with the worker's processor as the argument "Device". If all
// processors are taken, the name isn't changed, and the reason is traced.
Ref<IName> onOwnGpu(const Ref<IName>& name, const Args& args);

// Makes all functions of a chain compute without a graphics processor; false if none of them used one.
bool withoutGpus(IName* raster);

void releaseGpus(std::string_view instance = {});  // of the calling thread; without an instance those of all jobs

}  // namespace vexa
