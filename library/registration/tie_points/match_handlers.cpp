// The commands that find features and match them: one for each image, pair or block.
#include <vexa/raster.h>
#include <vexa/raster_dataset.h>

#include "command/commander.h"
#include "command/open_input.h"
#include "registration/tie_points/harris_correlator.h"
#include "registration/tie_points/operations.h"

namespace vexa {
namespace {

// The settings of the job, as the registration object would have them.
Job jobOf(const Args& args) {
    // The settings come from within the "Parameters" object. Arguments of the command itself, such
    // as its own "SampleBlockSize", aren't seen here.
    const auto parameters = args.object<IPropertySet>("Parameters");
    const Args given{Variant(parameters)};
    JobSettings settings;
    // Values below 1 are raised, so that -5 becomes 1.
    settings.sampleBlockSize = std::max(given.number("SampleBlockSize", settings.sampleBlockSize), 1);
    settings.sampleBlockCount = std::max(given.number("SampleBlockCount", settings.sampleBlockCount), 1);
    settings.correlator = correlatorNamed(given.text("CorrelatorName"), settings.correlator);
    // Without "Parameters" the job still gets an empty set, as `extract` and `compute` write into
    // it.
    return {settings, parameters ? parameters : newPropertySet(), nullptr};
}

HRESULT extract(const Args& args, Variant& result) {
    Job job = jobOf(args);
    const auto dataset = openInput<IRasterDataset2>(args, "Raster");
    if (args.flag("ExtractNativeFeatures")) {
        // The usage text has these as optional, since they are needed for whole images alone.
        args.required("OID").required("ResolutionFactor").required("Parameters");
        // `extractNativeFeatures` takes the factor from the job's arguments and not from the
        // command's.
        setProperty(job.parameters.get(), "ResolutionFactor", args.number("ResolutionFactor", 0.0));
        result = Variant(extractNativeFeatures(job, dataset.get(), args.number("OID", -1)));
        return S_OK;
    }
    Ref<IRaster> raster;
    check(dataset->CreateFullRaster(raster.out()));
    // Both sizes fall back on "SampleBlockSize" and that on 0. A size of 512 with nColumns 256
    // gives 256 x 512; without any size the raster keeps its own grid, even if there is an extent.
    const auto size = args.number("SampleBlockSize", 0), columns = args.number("nColumns", size),
               rows = args.number("nRows", size);
    if (const auto extent = args.object<IEnvelope>("Extent"); extent && columns > 0 && rows > 0) {
        const auto props = raster.query<IRasterProps>();
        Ref<ISpatialReference> reference;
        check(extent->get_SpatialReference(reference.out()));
        if (reference) check(props->put_SpatialReference(reference.get()));
        check(props->put_Width(columns));
        check(props->put_Height(rows));
        check(props->put_Extent(extent.get()));
        check(raster->put_ResampleMethod(ResampleBilinear));
    }
    // Without features `result` stays as it was, and the command still succeeds.
    if (const auto points = extractFeaturePoints(job, raster.get())) result = Variant(points);
    return S_OK;
}

HRESULT match(const Args& args, Variant& result) {
    // Absent sets aren't tested here, as `matchFeaturePoints` refuses them.
    const auto first = args.object<IImageFeaturePoints>("Points"),
               second = args.object<IImageFeaturePoints>("OtherPoints");
    result = Variant(matchFeaturePoints(jobOf(args), first.get(), second.get()));
    return S_OK;
}

HRESULT compute(const Args& args, Variant& result) {
    Job job = jobOf(args);
    std::vector<Ref<IUnknown>> datasets;
    std::vector<int32_t> ids;
    // Both lists grow together, because `computeMatchPoints` takes the id of an image by the index
    // of its dataset.
    for (const InputDataset& input : openDatasets(args)) {
        datasets.push_back(input.dataset);
        ids.push_back(input.id);
    }
    const int32_t size = args.number("SampleBlockSize", 512);
    // `computeMatchPoints` finds the block's size in the parameters. SampleBlockSize 256 with
    // nColumns 300 gives 300 x 256.
    for (const char* name : {"nColumns", "nRows"}) setProperty(job.parameters.get(), name, args.number(name, size));
    const FoundPoints found = computeMatchPoints(job, datasets, args.object<IEnvelope>("Extent").get(), ids,
                                                 args.flag("ReturnFeaturePoints"));
    // The matches are always first. What comes second depends on the call: the features if they
    // were asked for, otherwise the unreadable images if there are some.
    const auto both = newArray();
    check(both->Add(found.matches.get()));
    if (found.features) check(both->Add(found.features.get()));
    if (found.unreadable) check(both->Add(found.unreadable.get()));
    result = Variant(both);
    return S_OK;
}

CommandHandler extracting{"ExtractFeaturePoints", &extract,
                          "Raster [Extent SampleBlockSize:number nColumns:number nRows:number Parameters "
                          "ExtractNativeFeatures:flag OID:number ResolutionFactor:number]"};
CommandHandler matching{"MatchFeaturePoints", &match, "Points OtherPoints [Parameters]"};
CommandHandler computing{"ComputeMatchPoints", &compute,
                         "Extent [Rasters Images ImageIDs SampleBlockSize:number nColumns:number nRows:number "
                         "Parameters ReturnFeaturePoints:flag]"};

}  // namespace
}  // namespace vexa
