// The command `vexa tiepoints`: finds points that several images of a mosaic dataset show.
#include <vexa/image_points.h>

#include "host/bands.h"
#include "host/bar.h"
#include "host/interrupt.h"
#include "host/lost_photos.h"
#include "host/image_gaps.h"
#include "host/registration_tables.h"
#include "host/rows.h"
#include "host/values.h"

#include <strings.h>

#include <algorithm>
#include <cstdio>
#include <set>

namespace host {
namespace {

using namespace vexa;

// The known options of the search. They are checked here, because the library ignores unknown names.
constexpr const char* known[] = {"BidirectionalMatching",
                                 "CacheNativeFeatures",
                                 "CorrelatorName",
                                 "CrossDistanceFactor",
                                 "DistanceRatioThreshold",
                                 "EstimatorModel",
                                 "EstimatorThreshold",
                                 "ExtractBand",
                                 "ExtractNativeFeatures",
                                 "ExtraKeypoints",
                                 "FrameCamera",
                                 "GPSAccuracy",
                                 "ImageType",
                                 "InputNativeFeatureTable",
                                 "IPSCoverage",
                                 "IPSDistance",
                                 "IPSLimit",
                                 "IPSSequence",
                                 "IPSSimilarity",
                                 "IPSTiePoints",
                                 "MatchPointBinCount",
                                 "MatchPointDensity",
                                 "MinimumMatchBlocks",
                                 "MTCBatchSize",
                                 "MTCConcurrency",
                                 "MTCMemoryPerInstance",
                                 "OutputNativeFeatureTable",
                                 "ParallelProcessingWorker",
                                 "PeakThreshold",
                                 "ReduceLimit",
                                 "ReduceMethod",
                                 "Refine",
                                 "ResolutionFactor",
                                 "SampleBlockCount",
                                 "SampleBlockSize",
                                 "ScaleRatioThreshold",
                                 "ScaleThreshold",
                                 "SearchRadius",
                                 "Similarity",
                                 "SkipLevels",
                                 "ThinRadius",
                                 "ThinScale",
                                 "UseSurfacePoint"};

void checkName(const std::string& name) {
    if (std::ranges::any_of(known, [&](const char* one) { return strcasecmp(one, name.c_str()) == 0; })) return;
    std::string all;
    for (const char* one : known) all += (all.empty() ? "" : ", ") + std::string(one);
    throw Usage("\"" + name + "\" is none of the options. Known are " + all);
}

// The ids of all control and check points. Their measurements in images have the same type as those of tie points, so
// the ids tell them apart.
std::string surveyedIn(ITable* points) {
    const auto surveyed = create<IGCPSets>(classes::GCPSets);
    check(surveyed->LoadFromTable(points, where("ImageID = 0").get()), "reading the control points");
    int32_t count = 0;
    check(surveyed->get_Count(&count), "reading the control points");
    std::string ids = "0";
    for (int32_t i = 0; i < count; ++i) {
        Ref<IGCPSet> point;
        int32_t id = 0;
        check(surveyed->get_Element(i, point.out()), "reading the control points");
        check(point->get_PointID(&id), "reading the control points");
        ids += ", " + std::to_string(id);
    }
    return ids;
}

// The names of images without tie points, except those that were left out, which are reported with the reason.
std::vector<std::string> imagesWithout(ITable* points, const RegistrationTables& tables, const std::string& catalog,
                                       const std::vector<std::pair<std::string, std::string>>& leftOut) {
    std::set<int64_t> seen;
    for (const auto& [id, reason] : leftOut) seen.insert(std::stoll(id));
    eachRow(points, "Type = 1 AND Status = 1", std::array{"ImageID"},
            [&](int64_t, const auto& image) { seen.insert(std::lround(image[0])); });
    std::vector<std::string> names;
    for (const std::string& item : itemsOf(catalog))
        if (const int64_t id = std::stoll(item.substr(item.rfind('=') + 1)); !seen.contains(id))
            names.push_back(imageName(tables, id));
    return names;
}

}  // namespace

void findTiePoints(const Arguments& arguments) {
    if (arguments.words.empty()) throw Usage("which mosaic dataset?");
    const RegistrationTables tables(arguments.words[0]);
    const auto registration = create<IImageRegistration3>(classes::ImageRegistration);
    std::vector<std::string> terms;
    for (const auto& [name, text] : usualForPhotos) terms.push_back(name + std::string("=") + text);
    terms.insert(terms.end(), arguments.words.begin() + 1, arguments.words.end());
    for (const std::string& term : terms) {
        const size_t equals = term.find('=');
        if (equals == std::string::npos || equals == 0) throw Usage("\"" + term + "\" is no KEY=VALUE");
        checkName(term.substr(0, equals));
        check(registration->SetParameter(Bstr(term.substr(0, equals)), Value(term.substr(equals + 1))),
              "choosing a parameter");
    }
    check(registration->put_ThreadCount(processorCount()), "choosing threads");

    // Control points and their measurements are kept; other tie points are replaced.
    EarlierRows points(tables.open(RegistrationTables::tiePoints));
    const LostPhotosShown lost(tables);  // includes photos without a position, since new points may determine it
    {
        const Bar bar;
        Interrupt interrupt;
        check(registration->ComputeAllTiePoints(tables.mosaic().get(), nullptr, nullptr, nullptr, nullptr,
                                                points.table(), &interrupt),
              "finding tie points");
    }
    const auto found = static_cast<long long>(points.countNew("Type = 1 AND Status = 1"));
    if (found == 0) throw std::runtime_error("the images have nothing in common");
    points.remove("Type = 1 AND PointID NOT IN (" + surveyedIn(points.table()) + ")");
    const auto reasons = leftOutOf(registration.get());
    const std::vector<std::string> alone = imagesWithout(points.table(), tables, arguments.words[0], reasons);
    if (arguments.json) {
        std::printf("{\"observations\": %lld, \"unreadable\": %s, \"withoutPoints\": %s}\n", found,
                    asJson(reasons).c_str(), list(alone).c_str());
    } else {
        for (const auto& [id, reason] : reasons)
            std::fprintf(stderr, "%s is left out: %s\n", imageName(tables, std::stoll(id)).c_str(), reason.c_str());
        for (const std::string& name : alone)
            std::fprintf(stderr, "%s has no point in common with others\n", name.c_str());
        std::printf("the images have %lld measurements of tie points\n", found);
    }
}

}  // namespace host
