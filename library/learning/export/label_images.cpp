/*
 * Turns the shapes of labels into runs of pixels along rows and fills these in 16-bit images. The
 * same walk over the runs serves for drawing and for testing whether a place is still free. In the
 * images of single labels 0 means free, so their numbers start at 1.
 */
#include "learning/export/label_images.h"

#include "learning/tile_frame.h"

#include <algorithm>

namespace vexa {
namespace {

// The whole mask is set, so that the background counts as valid pixels too.
OwnedPlane canvas(int32_t width, int32_t height, int32_t value) {
    OwnedPlane drawn(width, height, PT_U16);
    const auto view = drawn.plane().as<uint16_t>();
    std::fill_n(view.pixels, view.size(), static_cast<uint16_t>(value));
    view.mask.setAll();
    return drawn;
}

// Calls work(pixels) for each run of pixels inside of the shape, until it returns false.
template<class Work> bool eachRun(PolygonRasterizer& shape, const OwnedPlane& image, Work&& work) {
    const auto view = image.plane().as<uint16_t>();
    // One shape is walked several times, for testing bands and then for drawing, so each walk must
    // start anew.
    shape.restart();
    for (PolygonRasterizer::Run run; shape.nextRun(run);)
        if (!work(std::span(view.row(run.row) + run.firstColumn, view.row(run.row) + run.lastColumn + 1))) return false;
    return true;
}
void draw(PolygonRasterizer& shape, int32_t value, const OwnedPlane& on) {
    // The comma makes the result true, so that the walk goes on to the last run.
    eachRun(shape, on, [&](auto pixels) { return std::ranges::fill(pixels, static_cast<uint16_t>(value)), true; });
}

}  // namespace

bool hasContent(std::span<const Plane> planes) {
    return std::ranges::any_of(planes, [](const Plane& plane) {
        return visitPlane(plane, [](auto view) {
            bool found = false;
            view.forEachValid([&](const auto& value) { found = found || value != 0; });
            return found;
        });
    });
}

OwnedPlane imageOfClasses(const std::vector<ChipLabel>& labels, bool haveClasses, int32_t background, int32_t width,
                          int32_t height) {
    OwnedPlane drawn = canvas(width, height, background);
    for (const ChipLabel& label : labels) {
        PolygonRasterizer shape = pixelsIn(label.shape, width, height);
        draw(shape, haveClasses ? label.value : 1, drawn);
    }
    return drawn;
}

// Each label goes into the first band where all its pixels are free. If B overlaps A, and C
// overlaps neither, A becomes 1 in the first band, B becomes 1 in the second, and C becomes 2 in
// the first.
std::vector<OwnedPlane> imageOfEach(const std::vector<const ChipLabel*>& labels, int32_t width, int32_t height) {
    constexpr int32_t maxNumber = 65535;  // the highest 16-bit number
    std::vector<OwnedPlane> bands;
    std::vector<int32_t> numbers;  // last number used in each band
    for (const ChipLabel* label : labels) {
        PolygonRasterizer shape = pixelsIn(label->shape, width, height);
        // Tested before a band is chosen, so that an empty shape uses up no number and adds no
        // band.
        if (PolygonRasterizer::Run run; !shape.nextRun(run)) continue;
        const auto isFree = [&](const OwnedPlane& band) {
            return eachRun(shape, band, [](auto pixels) {
                return std::ranges::all_of(pixels, [](auto value) { return value == 0; });
            });
        };
        // A band whose numbers have reached 65535 is passed over as well, since the next number
        // would wrap to 0 and look free.
        size_t band = 0;
        while (band < bands.size() && (numbers[band] == maxNumber || !isFree(bands[band]))) ++band;
        if (band == bands.size()) {
            bands.push_back(canvas(width, height, 0));
            numbers.push_back(0);
        }
        draw(shape, ++numbers[band], bands[band]);
    }
    return bands;
}

}  // namespace vexa
