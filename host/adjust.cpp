// The command `vexa adjust`: moves the images of a mosaic dataset to their places on the ground by means of their tie
// points, and undoes it.
#include "host/bands.h"
#include "host/bar.h"
#include "host/height_levels.h"
#include "host/interrupt.h"
#include "host/lost_photos.h"
#include "host/image_gaps.h"
#include "host/photo_order.h"
#include "host/registration_tables.h"
#include "host/rows.h"
#include "host/untied.h"
#include "host/values.h"

#include <vexa/raster_dataset.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <set>

namespace host {
namespace {

using namespace vexa;

std::string rounded(double metres) {  // to two significant digits
    std::array<char, 32> text{};
    std::snprintf(text.data(), text.size(), "%.*f", metres < 0.1 ? 2 : metres < 10 ? 1 : 0, metres);
    return text.data();
}

std::string withRoundedNumbers(const std::string& text) {  // "[0.0123,null]" becomes "[0.01,null]"
    std::string shortText;
    for (const char* rest = text.c_str(); *rest;) {
        char* end = nullptr;
        const double number = std::strtod(rest, &end);
        shortText += end == rest ? std::string(1, *rest) : rounded(number);
        rest = std::max<const char*>(end, rest + 1);
    }
    return shortText;
}

// Empty if no image has a sensor model.
std::string firstSensor(const std::string& catalog, bool& isPlaced) {
    for (const std::string& image : itemsOf(catalog)) {
        const auto dataset = openRaster(image);
        if (std::string sensor = sensorIn(transformOf(dataset)); !sensor.empty()) return sensor;
        isPlaced = isPlaced || !referenceText(referenceOf(dataset).get()).empty();
    }
    return {};
}

// Finds images whose tie points are all outdated. The catalog marks points as unused when an image's file was replaced
// by one with other coordinates.
std::set<int64_t> imagesWithOldPoints(ITable* points) {
    std::set<int64_t> images;
    eachRow(points, "Status = 0 AND ImageID > 0", std::array{"ImageID"},
            [&](int64_t, const auto& image) { images.insert(std::lround(image[0])); });
    std::erase_if(images, [&](int64_t image) {
        return countOf(points, "Status > 0 AND ImageID = " + std::to_string(image)) > 0;
    });
    return images;
}
constexpr const char* needsPoints = "it needs new tie points, as its file has changed: `vexa tiepoints` finds them";

std::vector<std::string> namesOf(const RegistrationTables& tables, const std::vector<int64_t>& images) {
    std::vector<std::string> names;
    for (const int64_t image : images) names.push_back(imageName(tables, image));
    return names;
}

// The results of an adjustment.
struct Outcome {
    int64_t movedCount = 0, imageCount = 0;
    std::vector<std::string> lostOnes;
    std::vector<std::pair<std::string, std::string>> messages, leftOut;
    std::optional<ImageGaps> gaps;
    std::vector<Untied> untiedParts;
    std::string heights;      // the DEM below the images; empty for level ground
    double raisedBy = 0;      // metres by which the DEM was raised, as it counts from another level
    double hiddenPart = 0;    // the part of the images' area that the DEM doesn't cover
    bool mayBeHilly = false;  // neighbours lie apart, which may be due to hills
};

constexpr std::string_view isWrong = "[Error]";  // a message with this prefix makes the command fail

std::string faultsIn(const Outcome& outcome, bool isNoMap) {
    std::string faults;
    for (const auto& [name, text] : outcome.messages)
        if (text.starts_with(isWrong)) faults += (faults.empty() ? "" : " ") + text.substr(isWrong.size());
    if (isNoMap) {
        faults += std::string(faults.empty() ? "" : " ") +
                  "Neighbours lie so far apart that this is no map: what images tell of their places is wrong";
        // Each adjustment may have a height level of its own, for example after photos were added. A DEM that was made
        // from an earlier adjustment then no longer fits.
        if (!outcome.heights.empty())
            faults +=
                ", or " + outcome.heights + " has other heights than they show: `vexa surface` makes one that fits";
        faults += ".";
    }
    return faults;
}

void printJson(const Outcome& outcome, const RegistrationTables& tables, const std::string& wrong) {
    std::printf("{\"adjusted\": %lld, \"images\": %lld", static_cast<long long>(outcome.movedCount),
                static_cast<long long>(outcome.imageCount));
    for (const auto& [name, text] : outcome.messages)
        std::printf(", %s: %s", quoted(name).c_str(), quoted(text).c_str());
    if (outcome.gaps)
        std::printf(", \"meeting\": {\"usual\": %s, \"most\": %s, \"images\": [%s, %s]}",
                    json(outcome.gaps->usualGap).c_str(), json(outcome.gaps->worstGap).c_str(),
                    quoted(outcome.gaps->worstPair[0]).c_str(), quoted(outcome.gaps->worstPair[1]).c_str());
    if (!outcome.heights.empty())
        std::printf(", \"raisedBy\": %s, \"hidden\": %s", json(outcome.raisedBy).c_str(),
                    json(outcome.hiddenPart).c_str());
    if (!outcome.untiedParts.empty()) {
        std::string groups;
        for (const Untied& one : outcome.untiedParts)
            groups += (groups.empty() ? "" : ", ") + list(namesOf(tables, one.images));
        std::printf(", \"untied\": [%s]", groups.c_str());
    }
    if (!wrong.empty()) std::printf(", \"error\": %s", quoted(wrong).c_str());
    std::printf(", \"leftOut\": %s}\n", asJson(outcome.leftOut).c_str());
}

// The unit of the errors at control and check points. Images that lie in a map tell them as that map counts.
const char* unitOfErrors(const std::string& catalog) {
    const Ref<ISpatialReference> map = referenceOf(openRaster(catalog));
    double metres = 1;
    if (adjustmentOf(catalog) == "POLYORD0" && map.query<IProjectedCoordinateSystem>())
        check(map->get_UnitFactor(&metres), "reading the reference");
    return metres == 1 ? "m" : "units of the map";
}

void warnOfHiddenPart(double hiddenPart, const std::string& heights) {
    if (hiddenPart > 0.005)
        std::fprintf(stderr, "%.0f %% of what the images show is hidden, as %s has no heights there\n",
                     100 * hiddenPart, heights.c_str());
}

void print(const Outcome& outcome, const RegistrationTables& tables, ITable* points, const std::string& catalog) {
    for (const auto& [name, text] : outcome.messages)  // "Messages[1]" is "[Info]24 images ..."
        if (text.starts_with(isWrong)) continue;
        else if (name.starts_with("Messages[")) std::printf("%s\n", text.substr(text.find(']') + 1).c_str());
        else if (name == "ControlRMS" || name == "CheckRMS")
            std::printf("%s: %s %s, in plan and in height\n", name.c_str(), withRoundedNumbers(text).c_str(),
                        unitOfErrors(catalog));
        else if (name == "RMS")
            std::printf("RMS: %s %s\n", withRoundedNumbers(text).c_str(),
                        adjustmentOf(catalog) == "POLYORD0" ? unitOfErrors(catalog) : "pixels");
        else std::printf("%s: %s\n", name.c_str(), text.c_str());
    for (const auto& [id, reason] : outcome.leftOut)
        if (const std::string name = imageName(tables, std::stoll(id));
            std::ranges::find(outcome.lostOnes, name) == outcome.lostOnes.end())
            std::fprintf(stderr, "%s stays where it was: %s\n", name.c_str(), reason.c_str());
    for (const std::string& name : outcome.lostOnes)
        std::fprintf(stderr, "%s isn't shown until an adjustment finds its place\n", name.c_str());
    std::vector<std::string> newNames;  // new images have higher ids than all that `vexa tiepoints` has seen
    for (const auto& [id, reason] : outcome.leftOut)
        if (countOf(points, "ImageID >= " + id) == 0) newNames.push_back(imageName(tables, std::stoll(id)));
    if (!newNames.empty())
        std::fprintf(stderr, "%s: no tie points. If images were added since `vexa tiepoints` ran, run it again\n",
                     firstFewOf(newNames).c_str());
    for (const Untied& one : outcome.untiedParts)
        std::fprintf(stderr, "%s overlap %s on the map, but too few tie points join them: they may lie apart\n",
                     firstFewOf(namesOf(tables, one.images)).c_str(),
                     firstFewOf(namesOf(tables, one.otherImages)).c_str());
    Ref<ITable> corrections;
    check(tables.mosaic()->get_ColorCorrectionTable(corrections.out()), "looking for corrected colours");
    if (corrections && countOf(corrections.get(), "ASSOCOBJECTID > 0 AND Raster IS NOT NULL") > 0)
        std::fprintf(
            stderr, "the colours were matched where the images lay before: run `vexa match` or `vexa balance` again\n");
    // Parts that hardly hang together lie apart over level ground, too, and their points would become hills.
    if (outcome.mayBeHilly && outcome.untiedParts.empty())
        std::fprintf(
            stderr, "neighbours lie %s\n",
            outcome.gaps->areTooLarge()
                ? "far apart: the ground is too steep to be shown as if it were level, or what images tell of "
                  "their places is wrong; `vexa surface` and `vexa adjust --heights` show steep ground as it is"
                : "apart, as the ground isn't level, but shown as if it were; `vexa surface` and `vexa "
                  "adjust --heights` show it as it is");
    if (outcome.raisedBy != 0)
        std::fprintf(stderr, "%s counts heights from another level than the images: it lies %s m %s now\n",
                     outcome.heights.c_str(), numberText(std::fabs(outcome.raisedBy), 0.1).c_str(),
                     outcome.raisedBy > 0 ? "higher" : "lower");
    warnOfHiddenPart(outcome.hiddenPart, outcome.heights);
    std::printf("%lld of %lld images adjusted", static_cast<long long>(outcome.movedCount),
                static_cast<long long>(outcome.imageCount));
    if (outcome.gaps)
        std::printf("; neighbours meet within %s m, %s m at most (%s and %s)", rounded(outcome.gaps->usualGap).c_str(),
                    rounded(outcome.gaps->worstGap).c_str(), outcome.gaps->worstPair[0].c_str(),
                    outcome.gaps->worstPair[1].c_str());
    std::printf("\n");
}

}  // namespace

std::string adjustmentOf(const std::string& catalog) {
    bool isPlaced = false;
    if (const std::string sensor = firstSensor(catalog, isPlaced); !sensor.empty())
        return sensor.starts_with("rational") ? "RPC" : "Frame";
    if (!isPlaced)
        throw std::runtime_error(
            "the images tell no place in any map, from which an adjustment could begin: `vexa info "
            "IMAGE` says what a photo lacks, and `vexa align` puts one where another shows the ground");
    return "POLYORD0";
}

namespace {

constexpr int32_t resetToFirstPlaces = 2, byTransform = 3;

// A single bar for all operations of an adjustment, which each would fill a bar of their own.
class AdjustmentBar final : public Bar {
public:
    AdjustmentBar() { Bar::Start(0, whole); }
    ~AdjustmentBar() { Bar::Stop(); }
    HRESULT Start(int32_t minimum, int32_t maximum) override {
        // The usual ends of the first three: the engine, which comes second, takes longest by far. Nobody knows how many
        // follow.
        constexpr double ends[]{0.05, 0.8, 0.9};
        begin_ = end_;
        end_ = count_ < std::size(ends) ? ends[count_] : (1 + end_) / 2;
        ++count_;
        return minimum_ = minimum, maximum_ = maximum, S_OK;
    }
    HRESULT Step(int32_t position) override {
        const double part = maximum_ > minimum_ ? double(position - minimum_) / (maximum_ - minimum_) : 0;
        return Bar::Step(static_cast<int32_t>(whole * std::lerp(begin_, end_, part)));
    }
    HRESULT Stop() override { return S_OK; }

private:
    static constexpr int32_t whole = 1000;
    size_t count_ = 0;
    double begin_ = 0, end_ = 0;
    int32_t minimum_ = 0, maximum_ = 0;
};

// Moves the images of a mosaic dataset, and updates their pixel sizes in the catalog.
class ImageMover {
public:
    ImageMover(const RegistrationTables& tables, const std::string& catalog, const Ref<IRasterDataset>& surface,
               Interrupt& interrupt)
        : tables_(tables), catalog_(catalog), surface_(surface), interrupt_(interrupt) {
        check(registration.query<IImageRegistration>()->SetParameter(Bstr("AdjustFootprints"), Value(true)),
              "setting up");
    }
    void apply(int32_t mode, ITable* solution) {
        constexpr double noOffset = -9999;
        check(registration->ApplyAdjustment(tables_.catalog().get(), nullptr, mode, solution, nullptr, surface_.get(),
                                            surface_ ? level.inImageUnits : noOffset, nullptr, nullptr, &interrupt_),
              "moving the images");
        // The pixel size of a photo on the ground depends on its height above the ground, so it has changed.
        if (bool isPlaced = false; !firstSensor(catalog_, isPlaced).empty())
            check(registration->UpdateCellSizeRanges(tables_.catalog().get(), where(imagesInUse).get(), nullptr,
                                                     &interrupt_),
                  "measuring pixels on the ground");
    }
    const Ref<IImageOperation> registration = create<IImageOperation>(classes::ImageRegistration);
    LevelDifference level;  // by which the DEM is raised

private:
    const RegistrationTables& tables_;
    const std::string& catalog_;
    const Ref<IRasterDataset>& surface_;
    Interrupt& interrupt_;
};

void undoAdjustment(ImageMover& images, const RegistrationTables& tables, const LostPhotos& lost, bool json) {
    lost.bringBack();
    {
        const Bar bar;
        images.apply(resetToFirstPlaces, nullptr);
    }
    restorePhotoOrder(tables);
    lost.forget();
    const auto leftOut = leftOutOf(images.registration.get());
    for (const auto& [id, reason] : leftOut)
        std::fprintf(stderr, "%s stays where it was: %s\n", imageName(tables, std::stoll(id)).c_str(), reason.c_str());
    std::printf(json              ? "{\"undone\": true}\n"
                : leftOut.empty() ? "all images are back in their first places\n"
                                  : "all others are back in their first places\n");
}

// Satellite images tell their places well enough to be shown over a DEM without any tie points.
void layOverHeights(ImageMover& images, const RegistrationTables& tables, const std::string& catalog,
                    const std::string& heights, bool json) {
    {
        const Bar bar;
        images.apply(byTransform, nullptr);
    }
    if (!arePlacedOverDem(catalog)) throw std::runtime_error(liesElsewhere);
    const double hiddenPart = hiddenPartOf(catalog);
    if (json) {
        std::printf("{\"adjusted\": 0, \"images\": %lld, \"hidden\": %s}\n",
                    static_cast<long long>(countOf(tables.catalog().get(), imagesInUse)),
                    host::json(hiddenPart).c_str());
        return;
    }
    warnOfHiddenPart(hiddenPart, heights);
    std::printf("the images lie over %s now; to fit them to each other as well, run `vexa tiepoints` first\n",
                heights.c_str());
}

// Computes an adjustment and moves the images accordingly. If this fails, the tables of the earlier adjustment are
// restored.
void computeAndApply(ImageMover& images, const RegistrationTables& tables, ITable* points, const std::string& catalog,
                     const std::string& type, const Ref<IRasterDataset>& surface, IPropertySet* messages,
                     Interrupt& interrupt) {
    EarlierRows solution(tables.open(RegistrationTables::solution)),
        solutionPoints(tables.open(RegistrationTables::solutionPoints)),
        pairs(tables.open(RegistrationTables::pairQuality));
    const bool isOfPhotos = type == "Frame";
    const AdjustmentBar bar;
    // Satellites often look from one side only. Then the height of the ground comes from the DEM, since the images
    // don't determine it.
    if (surface && type == "RPC") {
        images.apply(byTransform, nullptr);
        if (!arePlacedOverDem(catalog)) throw std::runtime_error(liesElsewhere);
        images.level = levelBelowScenes(catalog, points);
        if (images.level.metres != 0) images.apply(byTransform, nullptr);
    }
    // The calibration of a lens is seldom as good as the tie points, so it is refined. Parameters that the points don't
    // determine aren't changed.
    const Bstr options(isOfPhotos ? "CalibrateF=1;CalibratePP=1;CalibrateK=1" : "TurnMaps=1");
    check(images.registration->ComputeBlockAdjustment(tables.catalog().get(), where(imagesInUse).get(), points, nullptr,
                                                      tables.find(RegistrationTables::orientation).get(), Bstr(type),
                                                      options, solution.table(), solutionPoints.table(), pairs.table(),
                                                      messages, &interrupt),
          "adjusting");
    // Removes a DEM that an earlier adjustment has set, since it would still be used.
    if (!surface && isOfPhotos && arePlacedOverDem(catalog)) images.apply(resetToFirstPlaces, nullptr);
    if (surface && isOfPhotos)
        images.level = levelBelowPhotos(catalog, surface, solutionPoints.table(),
                                        solutionPoints.newRows("ImageID = 0 AND Status > 0"));
    images.apply(byTransform, solution.table());
    for (EarlierRows* rows : {&solution, &solutionPoints, &pairs}) rows->remove();
    if (isOfPhotos) layObliquePhotosBelow(tables);
}

}  // namespace

void adjustMosaic(const Arguments& arguments) {
    checkCount(arguments, 1, 1, "a mosaic dataset is needed");
    const std::string &catalog = arguments.words[0], heights = arguments.text("--heights");
    const Ref<IRasterDataset> surface = heights.empty() ? nullptr : openRaster(heights);
    const RegistrationTables tables(catalog);
    Interrupt interrupt;  // until the end, so that the command can also be cancelled between two steps
    ImageMover images(tables, catalog, surface, interrupt);
    const LostPhotos lostImages(tables);
    if (arguments.has("--undo")) return undoAdjustment(images, tables, lostImages, arguments.json);

    const Ref<ITable> points = tables.find(RegistrationTables::tiePoints);
    const bool hasPoints = points && countOf(points.get(), "") > 0;
    const std::string type = hasPoints || surface ? adjustmentOf(catalog) : "";
    if (!hasPoints && type == "RPC") return layOverHeights(images, tables, catalog, heights, arguments.json);
    if (!hasPoints) throw std::runtime_error("there are no tie points yet: `vexa tiepoints` finds them");
    const bool isOfPhotos = type == "Frame";  // other images are near their right places even without an adjustment
    const auto messages = create<IPropertySet>(classes::PropertySet);
    const std::set<int64_t> withOldPoints = imagesWithOldPoints(points.get());
    lostImages.bringBack();
    try {
        computeAndApply(images, tables, points.get(), catalog, type, surface, messages.get(), interrupt);
    } catch (...) {
        if (isOfPhotos) lostImages.setAside();
        for (const int64_t image : withOldPoints)
            std::fprintf(stderr, "%s: %s\n", imageName(tables, image).c_str(), needsPoints);
        throw;
    }

    Outcome outcome{.movedCount = countOf(tables.catalog().get(), std::string("Alignment = 2 AND ") + imagesInUse),
                    .imageCount = countOf(tables.catalog().get(), imagesInUse),
                    .lostOnes = isOfPhotos ? lostImages.setAside() : std::vector<std::string>(),
                    .messages = textsIn(messages.get()),
                    .leftOut = leftOutOf(images.registration.get()),
                    .gaps = gapsBetweenImages(tables, catalog),
                    .untiedParts = untiedGroups(tables),
                    .heights = heights,
                    .raisedBy = images.level.metres};
    for (auto& [id, reason] : outcome.leftOut)
        if (withOldPoints.contains(std::stoll(id))) reason = needsPoints;
    if (surface) outcome.hiddenPart = hiddenPartOf(catalog);
    // On hilly ground that is treated as level, images don't fit together, however well they are placed.
    const bool isFar = outcome.gaps && outcome.gaps->areTooLarge(), hasSensors = type != "POLYORD0";
    outcome.mayBeHilly = outcome.gaps && outcome.gaps->areVisible() && !surface && hasSensors;
    const std::string wrong = faultsIn(outcome, isFar && !outcome.mayBeHilly);
    if (arguments.json) {
        printJson(outcome, tables, wrong);
        if (!wrong.empty()) throw Answered(wrong);
    } else {
        for (const int64_t image : withOldPoints)
            if (const std::string name = imageName(tables, image); std::ranges::count(outcome.lostOnes, name) > 0)
                std::fprintf(stderr, "%s: %s\n", name.c_str(), needsPoints);
        print(outcome, tables, points.get(), catalog);
        if (!wrong.empty()) throw std::runtime_error(wrong);
    }
}

}  // namespace host
