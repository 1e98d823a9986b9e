// A pansharpened image is made of two: one in colours, with large pixels, and a fine grey one.
#pragma once

#include <vexa/function_raster.h>

#include "platform/function_rasters/foreach_dataset.h"

#include <vector>

namespace vexa {

struct SharpenedParts {
    Ref<IUnknown> colours, fine;  // rasters, datasets or their names
};

// Those of each sharpening in the image, the outermost first; none in any other image.
inline std::vector<SharpenedParts> sharpenedParts(IUnknown* dataset) {
    std::vector<SharpenedParts> all;
    for (const FunctionChain& sharpened : functionsOfClass(dataset, classes::PansharpeningFunction)) {
        const auto arguments = sharpened.arguments.query<IPansharpeningFunctionArguments>();
        SharpenedParts& parts = all.emplace_back();
        check(arguments->get_MultispectralRaster(parts.colours.out()));
        check(arguments->get_PanchromaticRaster(parts.fine.out()));
    }
    return all;
}

}  // namespace vexa
