// The two images that a pansharpened one is made of: one in colours, with large pixels, and a fine panchromatic one.
#pragma once

#include <vexa/function_raster.h>

#include "platform/function_rasters/foreach_dataset.h"

#include <vector>

namespace vexa {

struct SharpenedParts {
    Ref<IUnknown> colours, fine;  // rasters, datasets or their names
};

// The parts of each pansharpening in an image, the outermost first. Empty for other images.
inline std::vector<SharpenedParts> sharpenedParts(IUnknown* dataset) {
    std::vector<SharpenedParts> partsOfAll;
    for (const FunctionChain& sharpened : functionsOfClass(dataset, classes::PansharpeningFunction)) {
        const auto arguments = sharpened.arguments.query<IPansharpeningFunctionArguments>();
        SharpenedParts& parts = partsOfAll.emplace_back();
        check(arguments->get_MultispectralRaster(parts.colours.out()));
        check(arguments->get_PanchromaticRaster(parts.fine.out()));
    }
    return partsOfAll;
}

}  // namespace vexa
