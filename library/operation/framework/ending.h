// The final steps of an operation, both for built-in ones and those of hosts: the statistics and pyramids that the
// arguments request, and the clean-up after a failure or cancellation.
#pragma once

#include "pixel/resampling_method.h"
#include "platform/com/error.h"
#include "platform/raster_store/raster_source.h"

namespace vexa {

struct Ending {
    bool statistics, pyramids;
    rstResamplingTypes resampling;
    int32_t levels;
    bool skipsFirst;

    // argument(name, otherwise) returns an argument of the operation.
    template<class Argument> static Ending of(Argument&& argument) {
        return {argument("ComputeStatistics", true), argument("BuildPyramid", false),
                argument("PyramidResamplingType", int32_t{ResampleNearest}), argument("PyramidLevels", int32_t{-1}),
                argument("PyramidSkipFirst", false)};
    }
    void buildPyramids(RasterSource& made) const {
        if (pyramids)
            made.buildPyramids(resamplingMethod(resampling, ResampleBilinear).sampling, levels, "", 0, skipsFirst);
    }
};

// Calls `clean` if the run fails or is cancelled. A cancelled run raises E_ABORT.
template<class Run, class Clean> void runWhole(Run&& run, Clean&& clean) {
    try {
        run();
    } catch (const Failure& failure) {
        clean();
        fail(failure.code() == E_CANCELLED ? E_ABORT : failure.code(), failure.text());
    } catch (...) {
        clean();
        throw;
    }
}

}  // namespace vexa
