// Measures one image for a colour correction that runs in another process. It receives the correction's settings and
// returns the measurements, both as parameter sets.
#pragma once

#include "color/measure_image.h"
#include "command/args.h"

namespace vexa {

class ColorWorker {
public:
    // Raises E_INVALIDARG for inconsistent parameters.
    explicit ColorWorker(IColorCorrectionParameters* parameters);
    // `job` contains the statistics of the image, "RasMinMax" and "RasMeanStdv", and its row id, "DatasetOID".
    Ref<IColorCorrectionParameters> measure(const SourceBands& pixels, const Args& job) const;

private:
    ImageColors imageIn(const Args& job, const SourceBands& pixels) const;
    ColorSettings settings_;
    MosaicColors mosaic_;
    GridGeometry target_;  // without cells if no target was requested
    SourceBands mask_;
    std::vector<int32_t> maskedImages_;
    std::optional<std::vector<int64_t>> wantedImages_;  // ids of the images to measure in an incremental run
};

}  // namespace vexa
