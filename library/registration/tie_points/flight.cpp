/*
 * Judges from places, dates, cameras and tilts how partners of an image are to be found.
 * classifyFlight() counts with Knowledge what the frame photos lack, takes the first case whose
 * share is exceeded, and changes the caller's PairMethods through MethodChoice. The searches for
 * several cameras in one plane and for untidy flight run only in the cases that need them.
 * Stations are pointers into the caller's images, so that vector must stay unchanged meanwhile.
 * Flight lines are read from the order of the images, which sortByFlight() sets up.
 */
#include "registration/tie_points/flight.h"

#include "platform/com/text.h"
#include "platform/core/trace.h"
#include "registration/base/flight_strips.h"

#include <algorithm>
#include <numbers>

namespace vexa {
namespace {

using Stations = std::vector<const PlannedImage*>;

// Measures over the ground only, without the height. Both images need a centre, as those in
// Knowledge::stations have.
double distanceBetween(const PlannedImage& a, const PlannedImage& b) {
    return std::hypot((*a.centre)[0] - (*b.centre)[0], (*a.centre)[1] - (*b.centre)[1]);
}
// NaN never equals itself, so two unknown dates need the second test to count as the same time.
bool atOnce(const PlannedImage& a, const PlannedImage& b) {
    return a.date == b.date || (std::isnan(a.date) && std::isnan(b.date));
}

// Counts for each station how many others near it fit. A grid over the ground finds those nearby.
template<class Fits> std::vector<size_t> neighbours(const Stations& stations, double reach, Fits&& fits) {
    // Cells are as wide as the reach, so whatever lies within it is in the cell of the image or
    // the eight around it. Those cells also hold places farther away: with a reach of 3, an image
    // at 7 is compared with places from 3 up to 12 along that axis. So fits has to test the
    // distance itself. It must also turn down the image paired with itself, which both callers do
    // by camera or by time.
    std::map<std::pair<int64_t, int64_t>, std::vector<const PlannedImage*>> cells;
    const auto cellOf = [&](const PlannedImage& image) {
        return std::pair(static_cast<int64_t>(std::floor((*image.centre)[0] / reach)),
                         static_cast<int64_t>(std::floor((*image.centre)[1] / reach)));
    };
    for (const PlannedImage* image : stations) cells[cellOf(*image)].push_back(image);
    std::vector<size_t> counts;
    for (const PlannedImage* image : stations) {
        const auto [column, row] = cellOf(*image);
        size_t& count = counts.emplace_back(0);
        for (int64_t x = column - 1; x <= column + 1; ++x)
            for (int64_t y = row - 1; y <= row + 1; ++y)
                if (const auto cell = cells.find({x, y}); cell != cells.end())
                    count += static_cast<size_t>(
                        std::ranges::count_if(cell->second, [&](const auto* other) { return fits(*image, *other); }));
    }
    return counts;
}

// The share has to be exceeded: 6 of 10 aren't many at 0.6, but 7 are. Without the first test, 0
// of 0 would divide by zero.
bool isMany(size_t count, size_t of, double share) {
    return of > 0 && static_cast<double>(count) / static_cast<double>(of) > share;
}

// The headings along one flight line.
struct Line {
    size_t count = 0;
    // Directions are added rather than angles, so headings of 359 and 1 degrees average to 0 and
    // not to 180.
    double x = 0, y = 0;  // sum of the headings' directions
    double heading() const { return std::atan2(y, x); }
    // 0 when all headings agree, near 1 when they cancel out. Headings of 0 and 90 degrees give 1
    // - 1.414 / 2, about 0.29.
    double scatter() const { return 1 - std::hypot(x, y) / static_cast<double>(count); }
};

std::vector<Line> linesOf(const Stations& stations) {
    std::vector<Coord> places;
    for (const PlannedImage* image : stations) places.push_back({(*image->centre)[0], (*image->centre)[1]});
    std::vector<Line> lines;
    int32_t currentStrip = 0;
    for (const StripPlace& place : flightStrips(places)) {
        if (place.strip != 0 && !std::isnan(place.heading)) {
            if (place.strip != currentStrip) lines.emplace_back();
            Line& line = lines.back();
            ++line.count;
            line.x += std::cos(place.heading);
            line.y += std::sin(place.heading);
        }
        currentStrip = place.strip;
    }
    return lines;
}

// What is known of the photos of frame cameras, as the number of those that lack it.
struct Knowledge {
    size_t frames = 0, withoutPlace = 0, withoutRotation = 0, levelPhotos = 0, tiltedPhotos = 0, obliquePhotos = 0;
    Stations stations;  // photos with a place

    explicit Knowledge(const std::vector<PlannedImage>& images) {
        for (const PlannedImage& image : images) {
            if (!image.isFrame) continue;
            ++frames;
            withoutPlace += !image.centre;
            withoutRotation += !image.knowsRotation;
            levelPhotos += image.centre && !image.knowsHeight;
            // The limits lie just below 30 and 60 so that a rounded 30 still counts. A photo
            // tilted by 60 degrees counts in both numbers.
            tiltedPhotos += image.tilt > 29.999;
            obliquePhotos += image.tilt > 59.999;
            if (image.centre) stations.push_back(&image);
        }
    }
};

void traceChoice(const std::string& text) {
    if (traces(100)) writeTrace("TiePointCommands.LoadCatalog", text);
}
bool traceIfThere(const char* pattern, bool isThere) {
    if (isThere) traceChoice(std::string("Detected ") + pattern + ".");
    return isThere;
}

// Changes the methods by which pairs are chosen, and tells so.
struct MethodChoice {
    PairMethods& methods;

    void disable(uint32_t those) const {
        // Clears bits whatever the caller chose: 15 without coverage is 13, and without distance
        // as well 9.
        methods.chosenMethods &= ~those;
        traceChoice(those & PairMethods::distance ? "Disabled footprint coverage and image distance for pair selection."
                                                  : "Disabled footprint coverage for pair selection.");
    }
    void compareAll() const {
        // Goes through enable(), so a caller who set similarity to 0 keeps it off.
        methods.enable(PairMethods::similarity);
        traceChoice("Enabled image similarity for pair selection.");
    }
    void reach(int32_t least, int32_t factor = 1) const {
        // The minimum applies before the factor: a radius of 3 with least 6 and factor 5 becomes
        // 30, and a radius of 8 becomes 40.
        methods.radius = factor * std::max(methods.radius, least);
        traceChoice("Set search radius to " + std::to_string(methods.radius) + ".");
    }
};

}  // namespace

void sortByFlight(std::vector<PlannedImage>& images) {
    // One missing date makes all images go by name. Comparing with NaN would give no consistent
    // order.
    const bool dated = std::ranges::none_of(images, [](const PlannedImage& image) { return std::isnan(image.date); });
    // The second sort is stable, so images alike in date and name stay in the order of their ids.
    std::ranges::stable_sort(images, {}, &PlannedImage::id);
    std::ranges::stable_sort(images, [&](const PlannedImage& a, const PlannedImage& b) {
        return dated && a.date != b.date ? a.date < b.date : naturalOrder(a.name, b.name) < 0;
    });
}

bool isMultiHeadCamera(const Stations& stations) {
    // Looks for another camera that took a photo at the same time less than 1 metre away, height
    // included. Of 100 stations, 2 with such a partner are enough, 1 isn't.
    const std::vector<size_t> beside = neighbours(stations, 1, [](const PlannedImage& a, const PlannedImage& b) {
        return !equalNoCase(a.camera, b.camera) && atOnce(a, b) &&
               std::hypot(distanceBetween(a, b), (*a.centre)[2] - (*b.centre)[2]) < 1;
    });
    return isMany(static_cast<size_t>(std::ranges::count_if(beside, [](size_t count) { return count > 0; })),
                  stations.size(), 0.01);
}

bool isUnstructuredFlight(const Stations& stations) {
    // The first sign is a camera that comes back: more than two other photos of it within 3
    // metres, taken at other times. Images without dates all count as taken at once and never show
    // it.
    const std::vector<size_t> again = neighbours(stations, 3, [](const PlannedImage& a, const PlannedImage& b) {
        return equalNoCase(a.camera, b.camera) && !atOnce(a, b) && distanceBetween(a, b) < 3;
    });
    if (isMany(static_cast<size_t>(std::ranges::count_if(again, [](size_t count) { return count > 2; })),
               stations.size(), 0.01))
        return true;

    std::map<std::string, Stations> cameras;
    // Names are lowered because cameras are compared without regard to case elsewhere. Each list
    // keeps the order of the stations, which the flight lines need.
    for (const PlannedImage* image : stations) cameras[lowerCase(image->camera)].push_back(image);
    size_t astray = 0;
    for (const auto& [name, own] : cameras) {
        if (own.size() < 2) continue;
        const std::vector<Line> lines = linesOf(own);
        for (size_t k = 0; k < lines.size(); ++k) {
            // A single line is enough here: its headings cancel out so far that their mean
            // direction is shorter than 0.4.
            if (lines[k].scatter() > 0.6) return true;
            size_t comparedCount = 0, parallelCount = 0;
            // Compares with up to three lines on either side. Taking the smaller of k and 3 keeps
            // the unsigned index from falling below 0.
            for (size_t j = k - std::min<size_t>(k, 3); j < std::min(k + 4, lines.size()); ++j) {
                if (j == k) continue;
                ++comparedCount;
                // The sine is small near 0 and near 180 degrees alike, so strips flown back count
                // as parallel.
                parallelCount += std::sin(angleBetween(lines[j].heading(), lines[k].heading())) <
                                 std::sin(10 * std::numbers::pi / 180);
            }
            // At most six lines are compared, and 0.16 * 6 is 0.96, so one parallel line is enough
            // to clear this one. A line without others to compare isn't judged.
            if (comparedCount > 0 && static_cast<double>(parallelCount) < 0.16 * static_cast<double>(comparedCount))
                astray += lines[k].count;
        }
    }
    return isMany(astray, stations.size(), 0.09);
}

void classifyFlight(const std::vector<PlannedImage>& images, bool isScanned, PairMethods& methods) {
    const Knowledge knowledge(images);
    if (knowledge.frames == 0) return;
    const auto areMany = [&](size_t count, double share) { return isMany(count, knowledge.frames, share); };
    const auto of = [&](size_t count) {
        return " (" + std::to_string(count) + "/" + std::to_string(knowledge.frames) + ").";
    };
    const MethodChoice choice{methods};
    // For scanned films both tests are false without a search.
    const auto isRig = [&] {
        return !isScanned && traceIfThere("multi-head camera", isMultiHeadCamera(knowledge.stations));
    };
    const auto isWild = [&] {
        return !isScanned && traceIfThere("unstructured flight pattern", isUnstructuredFlight(knowledge.stations));
    };

    // The cases run from the least knowledge to the most, and only the first that fits applies.
    // When none does, the methods stay as they were. This one turns the default 15 into 25 and the
    // radius 3 into 6.
    if (areMany(knowledge.withoutPlace, 0.6)) {
        traceChoice("Unknown position information for most images" + of(knowledge.withoutPlace));
        choice.disable(PairMethods::coverage | PairMethods::distance);
        choice.compareAll();
        choice.reach(6);
    } else if (areMany(knowledge.withoutRotation, 0.6)) {
        traceChoice("Unknown rotation information for most images" + of(knowledge.withoutRotation));
        choice.disable(PairMethods::coverage);
        // The untidy flight is looked for only when there is no rig. If neither is found, the
        // radius stays as it is.
        const bool rig = isRig();
        if (rig || isWild()) {
            choice.compareAll();
            choice.reach(6, rig ? 5 : 1);
        }
    } else if (areMany(knowledge.obliquePhotos, 0.01)) {
        // Has to come before the case of tilted photos, whose number includes these.
        traceChoice("Part of images are oblique which are greater than 60 degree" + of(knowledge.obliquePhotos));
        const bool wild = isWild();
        choice.disable(PairMethods::coverage);
        choice.compareAll();
        choice.reach(wild ? 12 : 6);
    } else if (areMany(knowledge.tiltedPhotos, 0.01)) {
        traceChoice("Part of images are oblique which are greater than 30 degree" + of(knowledge.tiltedPhotos));
        const bool rig = isRig(), wild = !rig && isWild();
        if (areMany(knowledge.levelPhotos, 0.6)) {
            traceChoice("Unknown flight height for most images" + of(knowledge.levelPhotos));
            choice.disable(PairMethods::coverage);
            if (rig || wild) choice.compareAll();
        }
        // Applies even when the footprints are still used.
        choice.reach(6, rig ? 5 : 1);
    }
}

}  // namespace vexa
