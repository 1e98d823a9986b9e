// One image measured for a correction that runs elsewhere: the settings come in one set of parameters, and what the image
// shows goes back in another.
#pragma once

#include "color/measure_image.h"
#include "command/args.h"

namespace vexa {

class ColorWorker {
public:
    // Raises E_INVALIDARG for parameters that don't belong together.
    explicit ColorWorker(IColorCorrectionParameters* parameters);
    // `job` has the image's own statistics, "RasMinMax" and "RasMeanStdv", and its row, "DatasetOID".
    Ref<IColorCorrectionParameters> measure(const SourceBands& pixels, const Args& job) const;

private:
    bool isWanted(int64_t image) const;
    ColorSettings settings_;
    MosaicColors mosaic_;
    GridGeometry target_;  // without cells when nobody asks for a target
    SourceBands mask_;
    std::vector<int32_t> masked_;
    std::optional<std::vector<int64_t>> wanted_;  // of a run that adds images
};

}  // namespace vexa
