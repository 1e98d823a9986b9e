// The command `vexa tiepoints`: finds points that several images of a mosaic dataset show.
#include <vexa/image_points.h>

#include "host/bands.h"
#include "host/bar.h"
#include "host/dask_workers.h"
#include "host/interrupt.h"
#include "host/lost_photos.h"
#include "host/image_gaps.h"
#include "host/registration_tables.h"
#include "host/rows.h"
#include "host/values.h"

#include <algorithm>
#include <cstdio>
#include <set>

namespace host {
namespace {

using namespace vexa;

// The ids of all control and check points. Their measurements in images have the same type as those of tie points, so
// the ids tell them apart.
std::string surveyedIn(ITable* points) {
    // Returns the ids as text for an SQL list. It starts with 0, because an empty list in NOT IN
    // () would be a syntax error: points 7 and 12 give "0, 7, 12", and no points give "0".
    const auto surveyedPoints = create<IGCPSets>(classes::GCPSets);
    check(surveyedPoints->LoadFromTable(points, where("ImageID = 0").get()), "reading the control points");
    int32_t count = 0;
    check(surveyedPoints->get_Count(&count), "reading the control points");
    std::string ids = "0";
    for (int32_t i = 0; i < count; ++i) {
        Ref<IGCPSet> point;
        int32_t id = 0;
        check(surveyedPoints->get_Element(i, point.out()), "reading the control points");
        check(point->get_PointID(&id), "reading the control points");
        ids += ", " + std::to_string(id);
    }
    return ids;
}

// The names of images without tie points, except those that were left out, which are reported with the reason.
std::vector<std::string> imagesWithout(ITable* points, const RegistrationTables& tables, const std::string& catalog,
                                       const std::vector<std::pair<std::string, std::string>>& leftOut) {
    // Images that were left out count as seen from the start, which keeps them from being reported
    // twice.
    std::set<int64_t> seenImages;
    for (const auto& [id, reason] : leftOut) seenImages.insert(std::stoll(id));
    eachRow(points, "Type = 1 AND Status = 1", std::array{"ImageID"},
            [&](int64_t, const auto& image) { seenImages.insert(std::lround(image[0])); });
    std::vector<std::string> names;
    // The id stands after the last equals sign of an item, so others in the text before it do no
    // harm. In an item without one, npos + 1 is 0 and the whole text is read as the number.
    for (const std::string& item : itemsOf(catalog))
        if (const int64_t id = std::stoll(item.substr(item.rfind('=') + 1)); !seenImages.contains(id))
            names.push_back(imageName(tables, id));
    return names;
}

}  // namespace

// All options of the search. They are checked by this list, because the library ignores unknown names.
std::vector<Option> tiePointOptions() {
    std::vector<Option> options{
        daskOption,
        {"ReduceLimit=", "NUMBER", "the most features that are used of an image; 8192 by default"},
        {"IPSLimit=", "NUMBER", "the most images that one is compared with; 36 by default"},
        {"GPSAccuracy=", "WORD", "of the positions where photos were taken: MEDIUM (default), LOW or VERY_LOW"}};
    // These names are accepted too, but have no placeholder and no explanation.
    for (const char* name : {"BidirectionalMatching=",
                             "CacheNativeFeatures=",
                             "CorrelatorName=",
                             "CrossDistanceFactor=",
                             "DistanceRatioThreshold=",
                             "EstimatorModel=",
                             "EstimatorThreshold=",
                             "ExtractBand=",
                             "ExtractNativeFeatures=",
                             "ExtraKeypoints=",
                             "FrameCamera=",
                             "ImageType=",
                             "InputNativeFeatureTable=",
                             "IPSCoverage=",
                             "IPSDistance=",
                             "IPSSequence=",
                             "IPSSimilarity=",
                             "IPSTiePoints=",
                             "MatchPointBinCount=",
                             "MatchPointDensity=",
                             "MinimumMatchBlocks=",
                             "MTCBatchSize=",
                             "MTCConcurrency=",
                             "MTCMemoryPerInstance=",
                             "OutputNativeFeatureTable=",
                             "ParallelProcessingWorker=",
                             "PeakThreshold=",
                             "ReduceMethod=",
                             "Refine=",
                             "ResolutionFactor=",
                             "SampleBlockCount=",
                             "SampleBlockSize=",
                             "ScaleRatioThreshold=",
                             "ScaleThreshold=",
                             "SearchRadius=",
                             "Similarity=",
                             "SkipLevels=",
                             "ThinRadius=",
                             "ThinScale=",
                             "UseSurfacePoint="})
        options.push_back({name, "", ""});
    return options;
}

// Searches the whole mosaic dataset, then replaces the tie points of earlier runs and reports
// images that remain without any. The new rows are written next to the old ones, and the old ones
// go only after the search has found something, so a failed or cancelled run leaves the table as
// it was.
void findTiePoints(const Arguments& arguments) {
    checkCount(arguments, 1, 1, "a mosaic dataset is needed");
    // Has to outlive the search, since the registration object is given its workers below.
    DaskWorkers distant(arguments, {arguments.words[0]});
    const RegistrationTables tables(arguments.words[0]);
    const auto registration = create<IImageRegistration3>(classes::ImageRegistration);
    const auto choose = [&](const std::string& name, const std::string& value) {
        check(registration->SetParameter(Bstr(name), Value(value)), "choosing " + name);
    };
    // The usual values come first, so that an option of the user with the same name replaces them.
    for (const auto& [name, value] : usualForPhotos) choose(name, value);
    // The option for Dask is meant for DaskWorkers above, not for the library.
    for (const auto& [name, value] : arguments.options)
        if (name != daskOption.name) choose(name, value);
    check(registration->put_ThreadCount(processorCount()), "choosing threads");
    check(registration->putref_ServerObject(distant.workers()), "choosing workers");

    // Control points and their measurements are kept; other tie points are replaced.
    EarlierRows points(tables.open(RegistrationTables::tiePoints));
    const LostPhotosShown lost(tables);  // includes photos without a position, since new points may determine it
    {
        // The block ends the progress bar and the handling of interrupts before anything is
        // printed or deleted.
        const Bar bar;
        Interrupt interrupt;
        check(registration->ComputeAllTiePoints(tables.mosaic().get(), nullptr, nullptr, nullptr, nullptr,
                                                points.table(), &interrupt),
              "finding tie points");
    }
    // Counts only what this run has added. Measurements of an earlier run would otherwise hide
    // that nothing was found.
    const auto measurementCount = static_cast<long long>(points.countNew("Type = 1 AND Status = 1"));
    const auto reasons = leftOutOf(registration.get());
    // Throws before the earlier points are removed, so they survive a search without result. The
    // message gives the first image that was left out, if there is one, as a possible cause.
    if (measurementCount == 0)
        throw std::runtime_error("no place was found that several images show" +
                                 (reasons.empty() ? ""
                                                  : ". " + imageName(tables, std::stoll(reasons[0].first)) +
                                                        " is left out: " + reasons[0].second));
    // The condition applies to the earlier rows only. With a single control point 7, it becomes
    // PointID NOT IN (0, 7): the old measurements of point 7 stay and those of tie point 8 go.
    // This also has to precede the next step, where old tie points would make an image look
    // matched.
    points.remove("Type = 1 AND PointID NOT IN (" + surveyedIn(points.table()) + ")");
    const std::vector<std::string> unmatchedImages = imagesWithout(points.table(), tables, arguments.words[0], reasons);
    // As JSON, the reasons and names are part of the one object on standard output. Otherwise they
    // go to standard error, and standard output has just the line with the count.
    if (arguments.json) {
        std::printf("{\"observations\": %lld, \"unreadable\": %s, \"withoutPoints\": %s}\n", measurementCount,
                    asJson(reasons).c_str(), list(unmatchedImages).c_str());
    } else {
        for (const auto& [id, reason] : reasons)
            std::fprintf(stderr, "%s is left out: %s\n", imageName(tables, std::stoll(id)).c_str(), reason.c_str());
        for (const std::string& name : unmatchedImages)
            std::fprintf(stderr, "%s has no point in common with others\n", name.c_str());
        std::printf("the images have %lld measurements of tie points\n", measurementCount);
    }
}

}  // namespace host
