// Workers of one job that compute on graphics processors each get one of their own: a file among the temporary ones, held
// for as long as the worker lives or until "Finish", tells the others that it is taken. "GpuInstance" names the job and
// "nGpus" how many processors are tried.
#pragma once

#include <vexa/dataset.h>

#include "command/args.h"

namespace vexa {

// The name as it is to be opened: a function raster gets the worker's processor as its argument "Device". When
// all are taken it stays as it is, and the trace tells why.
Ref<IName> onOwnGpu(const Ref<IName>& name, const Args& args);

// Lets all functions of a chain compute without a graphics processor; false when all did so already.
bool withoutGpus(IName* raster);

void releaseGpus(std::string_view instance = {});  // of the calling thread; all without an instance

}  // namespace vexa
