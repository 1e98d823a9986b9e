// Runs the commands with which outside programs make surfaces. All stages run in the same way, and this list tells how
// they differ.
#include <vexa/image_registration.h>

#include "platform/com/activation.h"
#include "platform/core/file.h"
#include "platform/core/messages.h"
#include "platform/core/path.h"
#include "platform/core/trace.h"
#include "platform/core/usable_memory.h"
#include "platform/raster_store/files.h"
#include "registration/base/catalog_images.h"
#include "registration/surfaces/operations.h"

#include <algorithm>
#include <optional>

namespace vexa {
namespace {

constexpr HRESULT noOutputFolder = static_cast<HRESULT>(0x80048066);

struct Stage {
    const char *name, *summary;
    bool fromImages;  // works on pairs or tiles of images; false: on tiles of points
    bool inBatches;
    double objectSize = 0;  // when the caller gives none; 0: the stage needs none
    const char* method = "";
};
constexpr Stage stages[]{
    {"GenerateDSM", "Generate pairwise LAS files from {} images by dense image matching.", true, true, 200},
    {"FuseDSM", "Fuse pairwise LAS files to tiled LAS files.", false, true},
    {"FilterDSM", "Classify ground points from tiled LAS files.", false, true},
    {"TextureDSM", "Texture tiled LAS files.", false, false},
    {"GenerateMesh", "Generate a mesh.", true, false, 0, "MVM"},
};

Ref<IPropertySet> parametersOf(const Stage& stage, const Job& job, const SurfaceOptions& terms) {
    const auto parameters = newPropertySet();
    const auto put = [&](const char* key, const Variant& value) { setProperty(parameters.get(), key, value); };
    put("Parameters", Variant(copyOf(job.parameters)));
    put("GSD", terms.cellSize);
    if (stage.fromImages) put("Method", terms.method.empty() ? stage.method : terms.method);
    if (const double size = terms.objectSize.value_or(stage.objectSize); size > 0) put("ObjectSize", size);
    if (terms.tileWidth > 0) {
        put("tdx", terms.tileWidth);
        put("tdy", terms.tileHeight);
    }
    if (stage.inBatches) put("MTCOptions", Variant(job.batchOptions()));
    if (terms.options) put("Options", *terms.options);
    if (terms.reference) put("SpatialReference", Variant(Ref(terms.reference)));
    return parameters;
}

Ref<IRasterCommands> commandsOf(const Stage& stage, const Job& job, const SurfaceOptions& terms,
                                const Ref<IFeatureClass>& catalog, const Ref<ITable>& pairs) {
    const Ref<IPropertySet> parameters = parametersOf(stage, job, terms);
    const Bstr command(stage.name), path(joinPath(terms.folder, terms.name));
    if (stage.fromImages) {
        const auto made = create<IStereoPairCommands>(classes::StereoPairCommands);
        check(made->Init(command, catalog.get(), terms.filter, pairs.get(), path, terms.coverage, terms.minimumArea,
                         terms.minimumQuality, terms.maximumDiffGSD, terms.maximumDiffOP, parameters.get()));
        return made;
    }
    const auto made = create<IStereoPairTileCommands>(classes::StereoPairTileCommands);
    check(made->Init(command, catalog.get(), terms.filter, pairs.get(), path, terms.reference, terms.cellSize,
                     terms.tileWidth, terms.tileHeight, parameters.get()));
    return made;
}

// What went wrong with single pairs. One photo may be damaged among many, but when pair after pair fails, the cause is
// another one, such as a full disk.
class Failures {
public:
    bool pass(const CommandResult& result) {  // false for a failed one
        if (!failed(result.status)) {
            countInARow_ = 0;
            return true;
        }
        if (result.status == E_ABORT || result.status == E_CANCELLED || ++countInARow_ == tooMany) result.checkStatus();
        try {
            LoadErrorInfoFromBlob(result.value);
            check(result.status);
        } catch (const Failure& failure) {
            if (text_.find(failure.text()) == std::string::npos) text_ += failure.text() + "\n";
        }
        return false;
    }
    const std::string& text() const { return text_; }

private:
    static constexpr int32_t tooMany = 8;
    int32_t countInARow_ = 0;
    std::string text_;
};

// How many programs fit into the memory that is free. Those that match images need more for large ones.
int32_t programsAtOnce(const Stage& stage, const Ref<IFeatureClass>& catalog, IQueryFilter* filter) {
    constexpr int64_t megabyte = 1 << 20, bytesAPixel = 20;
    int64_t needed = 600 * megabyte;
    if (const CatalogImages images(catalog.get(), filter); stage.fromImages && images.size() > 0) {
        const SensorView view = images[0].view();
        needed = 300 * megabyte + bytesAPixel * view.columns() * view.rows();
    }
    return static_cast<int32_t>(std::max<int64_t>(sharedFreeMemory() / needed, 1));
}

}  // namespace

HRESULT runSurfaceStage(const Job& job, const char* name, const SurfaceOptions& terms) {
    const Stage& stage = *std::ranges::find(stages, std::string_view(name), &Stage::name);
    const auto city = queryAs<IMosaicDataset>(terms.mosaic);
    if (!city) fail(E_INVALIDARG, "The images belong to no mosaic dataset, which surfaces need.");
    Ref<IFeatureClass> catalog;
    Ref<ITable> pairs;
    check(city->get_Catalog(catalog.out()));
    check(city->get_StereoTable(pairs.out()));
    if (!pairs) fail(E_INVALIDARG, "The mosaic dataset has no table of stereo pairs.");
    const Trace trace(5, name, [&] {
        std::string summary = stage.summary;
        int64_t images = 0;
        if (const size_t place = summary.find("{}"); place != std::string::npos) {
            check(catalog.query<ITable>()->RowCount(terms.filter, &images));
            summary.replace(place, 2, numberText(images));
        }
        return summary;
    });
    trace.parameters("lasFolder", terms.folder, "lasName", terms.name, "gsd", terms.cellSize, "tdx", terms.tileWidth,
                     "tdy", terms.tileHeight, "method", terms.method, "options", terms.options.value_or(""));

    try {
        if (!isWholeName(terms.folder)) files::makeFolder(terms.folder);
    } catch (const Failure& failure) {
        fail(noOutputFolder, failure.text());
    }
    // Two runs at once would write the same tiles, and the first to end would take away what the other one needs.
    std::optional<FileLock> turn;
    if (const std::string path = joinPath(terms.folder, terms.name); !stage.fromImages && !isWholeName(path))
        if (!turn.emplace(path + ".working", FileLock::claimed))
            fail(E_FAIL, "Another run is working on the tiles of " + path + ".");

    const Ref<IRasterCommands> commands = commandsOf(stage, job, terms, catalog, pairs);
    CommandOptions options = job.commandOptions();
    options.workers = std::min(options.workers, programsAtOnce(stage, catalog, terms.filter));
    if (const auto own = options.executor.query<ICommandRunner>()) check(own->put_InstanceCount(options.workers));
    const bool isCompleted = stage.fromImages && job.args().flag("OnlyMissingPairs");
    options.failuresToo = isCompleted;
    Failures failures;
    bool hasWorked = isCompleted;
    std::string missingTiles;  // tiles that a program has left out; the others exist all the same
    cancellable([&] {
        runCommands(commands.get(), options, [&](CommandResult& result) {
            if (!failures.pass(result)) return;
            hasWorked = true;
            const std::string las = result.args().text("Las");
            if (!las.empty() && !files::exists(las)) missingTiles += messageText(message::missingLasTile, {las}) + "\n";
        });
    });
    missingTiles += failures.text();
    if (!hasWorked)
        missingTiles =
            stage.fromImages
                ? "There are no stereo pairs to work on."
                : "There are no points to work on: an earlier stage makes them, and a later one uses them up.";
    setErrorText(E_FAIL, missingTiles);  // an empty text: nothing is missing
    return S_FALSE;
}

}  // namespace vexa
