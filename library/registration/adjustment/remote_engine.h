// Runs engines that are tasks of a processing service: the packed description goes there, a job works on it, and its
// solution comes back packed.
#pragma once

#include "registration/adjustment/engines.h"

#include <optional>

namespace vexa {

class RasterStatusHelper;

// `description` is a ".biz" file; the solution is written to `solution`, a ".boz" file.
void runRemoteEngine(const AdjustmentEngine& engine, const std::string& description, const std::string& solution,
                     const std::optional<std::string>& options, RasterStatusHelper& status);

}  // namespace vexa
