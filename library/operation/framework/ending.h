// How the work of an operation ends, whoever wrote it: what its arguments want done with the results, and what becomes of
// work that fails or is stopped.
#pragma once

#include "platform/com/error.h"
#include "platform/raster_store/raster_source.h"

namespace vexa {

struct Ending {
    bool statistics, pyramids;
    Resampling resampling;
    int32_t levels;
    bool skipsFirst;

    // argument(name, otherwise) reads one.
    template<class Argument> static Ending of(Argument&& argument) {
        return {argument("ComputeStatistics", true), argument("BuildPyramid", false),
                static_cast<Resampling>(argument("PyramidResamplingType", int32_t{0})),
                argument("PyramidLevels", int32_t{-1}), argument("PyramidSkipFirst", false)};
    }
    void buildPyramids(RasterSource& made) const {
        if (pyramids) made.buildPyramids(resampling, levels, "", 0, skipsFirst);
    }
};

// `clean` runs after a run that didn't come to its end. Whoever stopped it hears E_ABORT.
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
