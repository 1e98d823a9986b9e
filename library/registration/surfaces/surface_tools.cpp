// The commands with which outside programs match images, join and classify point clouds, and make scenes of them. Each
// program gets a text file with its task and the name of another one for its answer, and writes its product to the
// "path" in the task. Both files lie beside the product and are removed with the command. Products and inputs in a
// cloud store are worked on in a local folder.
#include <vexa/dataset_edit.h>
#include <vexa/function_raster.h>
#include <vexa/image_registration.h>
#include <vexa/raster.h>

#include "command/commander.h"
#include "command/dataset_lock.h"
#include "command/images_below.h"
#include "command/new_command.h"
#include "command/open_input.h"
#include "command/sensor_model.h"
#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/core/file_stamp.h"
#include "platform/core/json.h"
#include "platform/core/pack.h"
#include "platform/core/path.h"
#include "platform/core/process.h"
#include "platform/core/progress.h"
#include "platform/core/properties_in.h"
#include "platform/core/scratch.h"
#include "platform/core/trace.h"
#include "platform/function_rasters/chain_input.h"
#include "platform/raster_core/as_area.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/geometry/objects.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/path_tests.h"
#include "registration/base/adjustment_options.h"
#include "registration/surfaces/natural_colors.h"
#include "common/module.h"
#include "store/copy_file.h"
#include "store/stores_below.h"

#include <nlohmann/json.hpp>

namespace vexa {
namespace {

// Turns the arguments of a command into a JSON task, runs an outside program on it and brings the
// product to where it was asked for. A command function makes a ToolRun, which reads the arguments
// common to the commands, then adds clouds, references and images to its json, and calls run last,
// because the task is written out there. Pixels, sensors and references come from the functions
// between, which turn objects of this library into paths and JSON that another program can read.
// Errors travel as exceptions, so a run that returns has succeeded.
struct Tool {
    const char* name;
    const char *options, *result;  // endings of the files for its task and its answer
    const char* path;              // the argument that tells where its product goes
};
// ToolRun tells these apart by their addresses, as in `&tool == &filterDSM`. A copy with the same
// content would lose the special cases of its program.
constexpr Tool generateDSM{"GenerateDSM", "dsi", "dso", "Path"}, fuseDSM{"FuseDSM", "moi", "moo", "Las"},
    filterDSM{"FilterDSM", "foi", "foo", "Las"}, textureDSM{"TextureDSM", "i3i", "i3o", "i3s"},
    generateMesh{"GenerateMesh", "i3i", "i3o", "Path"};

// A program beside the library goes before one of the same name elsewhere. If neither exists, the
// bare name is returned all the same, so a missing program shows when it is started and not here.
std::string programFor(const std::string& name) {
    const std::string own = libraryFolder() + "/" + name;
    return fileExists(own) ? own : name;  // else the system searches for it
}

// One run of one program. It keeps references to the tool and the arguments, so both must live at
// least as long as it does.
class ToolRun {
public:
    ToolRun(const Tool& tool, const Args& args) : tool_(tool), args_(args) {
        output_ = args.required(tool.path).text(tool.path);
        const auto cellSize = args.required("GSD").number("GSD", 0.0);
        // "AOI" goes before "Extent". Without either, "Extent" is the one that is required, and
        // the one that an error names.
        const char* const extent = args.has("AOI") ? "AOI" : "Extent";
        const auto area = args.required(extent).object<IEnvelope>(extent);
        check(area->get_SpatialReference(reference_.out()));
        isStaged_ = IsCloudStorage(output_);
        localOutput_ = isStaged_ ? joinedTo(stagingFolder(), nameOf(output_)) : output_;
        // The start of the names of all helper files. It is unique, so that runs for products in
        // the same folder don't overwrite each other's tasks. It needs localOutput_, which must be
        // set before.
        ownPath_ = joinPath(splitPath(localOutput_).folder, GetUniqueName());

        const Box2 box = boxOf(area.get());
        // What is set before the loop over the options can't be replaced by them: the method, the
        // path, the object size and the cell size.
        if (args.has("Method")) json["method"] = args.text("Method");
        json["path"] = localOutput_;
        if (&tool == &filterDSM)
            json["objectSize"] = args.value("ObjectSize").isNumber() ? args.number("ObjectSize", 0.0) : 50.0;
        json["demGSD"] = cellSize;
        for (const auto& [name, value] : AdjustmentOptions(args.text("Options")).forEngine())
            if (!json.contains(name)) json[name] = value;  // an option can't change the product's path
        // These follow the options and overwrite any of the same names, so the box is that of the
        // given area in every case.
        json["minx"] = box.xMin;
        json["miny"] = box.yMin;
        json["maxx"] = box.xMax;
        json["maxy"] = box.yMax;
    }

    // Open to the command functions, which add what their program needs. Entries made after run
    // has written the task no longer reach the program.
    Json json;
    const Ref<ISpatialReference>& reference() const { return reference_; }
    // Gives the path of a helper file and notes it for removal, so callers needn't clean up, even
    // when they end with an exception.
    std::string fileBeside(const std::string& ending) { return scratch_.add(ownPath_ + ending); }

    // Adds the point clouds. Those in stores are fetched with the files that belong to them.
    void addClouds() {
        const Variant value = args_.required("LasFiles").value("LasFiles");
        // A single text isn't taken for a list. It becomes null here, answers neither of the two
        // queries below and so ends in the error.
        const Ref<IUnknown> given = value.type() == VT_BSTR ? nullptr : UnpackObject(value);
        std::vector<std::string> clouds = valuesOf(given.query<IStringArray>().get());
        if (const auto any = given.query<IVariantArray>())
            for (const Variant& path : elementsOf(any.get())) clouds.push_back(path.text());
        else if (!given.query<IStringArray>()) fail(E_INVALIDARG, "\"LasFiles\" is no list of paths.");
        // An array from the start, so that an empty list is written as [] and not as null.
        Json list = Json::array();
        // TextureDSM gets paths in stores as they are; for the others the files are fetched. The
        // count of paths so far serves as the number of the folder for the next one.
        for (const std::string& path : clouds)
            list.push_back(IsCloudStorage(path) && &tool_ != &textureDSM ? fetchedFile(path, list.size()) : path);
        json["lasFiles"] = std::move(list);
    }

    // `more` are further arguments of the program.
    HRESULT run(const std::vector<std::string>& more = {}) {
        // Two programs would mix their points in one file.
        const auto [folder, name] = splitPath(localOutput_);
        // For "/a/tile.las" the lock is "/a/.tile.las.working". It is held until the end of this
        // function, and so also while a failed product is removed or a finished one is copied to
        // its store.
        const FileLock turn(joinPath(folder, "." + name + ".working"), FileLock::claimed);
        if (!turn) fail(E_FAIL, "Another program is writing " + localOutput_ + ".");
        // Programs take the task first and the answer second, such as "….moi" and "….moo" for
        // FuseDSM. Anything in `more` comes from the third place on.
        std::vector<std::string> arguments{fileBeside("." + std::string(tool_.options)),
                                           fileBeside("." + std::string(tool_.result))};
        arguments.insert(arguments.end(), more.begin(), more.end());
        // The indent of 1 puts each entry on a line of its own. The mode lets no other user read
        // the task.
        replaceFile(arguments[0], json.dump(1), 0600);
        if (traces(200)) {
            std::string line = "Command line: " + std::string(tool_.name);
            for (const std::string& argument : arguments) line += " \"" + argument + "\"";
            writeTrace(tool_.name, line);
        }
        // Must be asked before the program starts. A folder that was there already isn't removed
        // after a failure, as it may hold more than this run has made.
        const bool wasFolder = std::filesystem::is_directory(localOutput_);
        // The time of the task file, not of the clock: it lies in the same folder as the product,
        // so both times come from the same file system and can be compared.
        const FileStamp start = stampOf(arguments[0]);
        // A cancelled program arrives here as an exception, too. An older product that the program
        // hasn't touched stays, because its time lies before the start.
        try {
            execute(arguments, start);
        } catch (...) {
            // Later stages would take a half-finished product for a whole one, and remove what it was made of.
            if (!wasFolder && isSince(start, localOutput_)) ScratchFileHelper(localOutput_).Clear();
            throw;
        }
        // Comes after a success alone, so a failed program leaves the store as it was. Everything
        // with the product's stem goes up, such as "tile.prj" with "tile.las".
        if (isStaged_)
            for (const std::string& name : companionsOf(localOutput_))
                transferFile(joinPath(staging_, name), joinedTo(folderOf(output_), name), true, goOn());
        return S_OK;
    }

private:
    // Runs the program and decides whether it has succeeded. It returns after a success and raises
    // an error with the best reason at hand otherwise.
    void execute(const std::vector<std::string>& arguments, const FileStamp& start) {
        const std::string failure = "Failed to execute " + std::string(tool_.name) + ".";
        const std::string errorFile = fileBeside(".err");
        std::optional<int> code;
        try {
            code = runProgram(programFor(tool_.name), arguments, &status_, errorFile);
        } catch (const Failure& cause) {
            // A cancel passes unchanged, so that callers still know it by its code. Other failures
            // keep their code, but get the program's name before their text.
            if (cause.code() == E_CANCELLED) throw;
            fail(cause.code(), failure + " " + cause.text());
        }
        // With an exit code, 0 alone is a success, and the product isn't looked at. Without one, a
        // product written since the start has to prove it.
        const bool hasFailed = code ? *code != 0 : !hasNewProduct(start);
        std::string reason = reasonIn(errorFile, hasFailed);
        if (!hasFailed) return;
        // Drops the program's own name from the front, as the message has it already: "FuseDSM: no
        // space" gives "Failed to execute FuseDSM. no space". The `start` in this condition is a
        // text and hides the time of the same name.
        if (const std::string start = std::string(tool_.name) + ": "; reason.starts_with(start))
            reason.erase(0, start.size());
        if (!reason.empty()) fail(E_FAIL, failure + " " + reason);
        fail(E_FAIL, failure + (code ? " It ended with " + numberText(*code) + "." : " It made nothing."));
    }
    // Made on first use, so that a run without stores gets no such folder. The product and the
    // fetched clouds share it.
    const std::string& stagingFolder() {
        if (staging_.empty()) staging_ = scratch_.makeFolder(tool_.name);
        return staging_;
    }
    // Whether the program has written its product: an older one may lie there.
    bool hasNewProduct(const FileStamp& start) const {
        // Files with the product's stem count as well, since a program may choose another
        // extension or write several files. The helper files don't, as their names begin with
        // ownPath_ instead.
        return isSince(start, localOutput_) ||
               std::ranges::any_of(companionsOf(localOutput_), [&](const std::string& name) {
                   return isSince(start, joinedTo(folderOf(localOutput_), name));
               });
    }
    static bool isSince(const FileStamp& start, const std::string& path) {
        const FileStamp file = stampOf(path);
        // Seconds decide first, then nanoseconds. Equal times count as new, because a fast program
        // may finish within the same tick of the file system's clock: with a start at (10, 500), a
        // file at (10, 500) is new and one at (10, 499) is old.
        return std::pair(file.seconds, file.nanoseconds) >= std::pair(start.seconds, start.nanoseconds);
    }
    std::function<bool()> goOn() {
        // Holds a pointer to this object, so it mustn't be kept beyond the run.
        return [&] { return !status_.IsCancelled(); };
    }
    static std::string joinedTo(const std::string& folder, const std::string& name) { return folder + "/" + name; }
    // All files in the folder with the same name, whatever their extensions.
    static std::vector<std::string> companionsOf(const std::string& path) {
        std::vector<std::string> names;
        // The dot behind the stem matters: "a.las" brings "a.prj" along, but not "ab.las". The
        // names come without their folder, and the file itself is among them if it exists.
        for (const files::Entry& entry : files::list(folderOf(path)))
            if (entry.name.starts_with(stemOf(path) + ".")) names.push_back(entry.name);
        return names;
    }
    // The next two functions split paths in cloud stores, too. The path functions of the platform leave those whole.
    static std::string folderOf(const std::string& path) { return path.substr(0, path.find_last_of('/')); }
    // Without a slash, npos + 1 is 0, and the whole text is the name.
    static std::string nameOf(const std::string& path) { return path.substr(path.find_last_of('/') + 1); }
    // Each file comes into a folder of its own, as files from several folders may have the same name.
    std::string fetchedFile(const std::string& path, size_t number) {
        // Clouds number 0 and 1 that are both named "a.las" come to "0/a.las" and "1/a.las". If a
        // cloud doesn't exist, nothing is copied, but its path is returned nevertheless; the
        // program then has to report that it can't read it.
        const std::string folder = stagingFolder() + "/" + numberText(number);
        makeFolders(folder);
        for (const std::string& name : companionsOf(path))
            transferFile(joinedTo(folderOf(path), name), joinedTo(folder, name), true, goOn());
        return joinedTo(folder, nameOf(path));
    }

    const Tool& tool_;
    const Args& args_;
    // Where the product was asked for, where the program writes it, the folder for staging, and
    // the start of the helper files' names. The first two are equal unless the product goes to a
    // store, and staging_ is empty until it is needed.
    std::string output_, localOutput_, staging_, ownPath_;
    bool isStaged_ = false;
    Ref<ISpatialReference> reference_;
    ScratchFileHelper scratch_;
    // Shared by the program and the copies to and from stores, so that one cancel ends whichever
    // is under way.
    RasterStatusHelper status_;
};

// ---- images

const InputDataset& withID(const InputDataset& image) {
    if (image.id < 0) fail(E_INVALIDARG, "Each image needs an id.");
    return image;
}

// The image that a dataset shows. Other programs know it by its path. Without its file, the mosaic dataset still describes
// it, and reading a pixel raises an error that tells which file is missing.
Ref<IRasterDataset> shownImage(IDataset* dataset) {
    // Null if there is no image below. Matching and meshes then take the dataset itself, whereas
    // texturing needs a file and fails.
    const Ref<IRasterDataset> image = imageBelow(dataset);
    if (image && isComputedRaster(completeName(image.get())))
        pixelsBehind(Variant(image))->read(1, asArea({0, 0, 1, 1}), OwnedPlanes(1, 1, 1, PT_U8));
    return image;
}

// Gives a null Json if the dataset has no sensor model. Callers must test for that and leave "XF"
// out. With `withParameters`, the model includes such things as the focal length.
Json sensorOf(const Ref<IDataset>& dataset, bool withParameters) {
    Ref<IGeodataXform> xform;
    if (const auto placed = dataset.query<IGeoDataset2>()) check(placed->get_GeodataXform(xform.out()));
    return xform ? sensorJson(xform.get(), withParameters) : Json();
}

Ref<IRasterDataset> datasetThrough(const Guid& function, const Ref<IUnknown>& arguments,
                                   rstPixelType type = static_cast<rstPixelType>(-1)) {
    const auto maker = create<IRasterFunction>(function);
    // The default of -1 is no pixel type and leaves the choice to the function.
    if (type >= 0) check(maker->put_PixelType(type));
    const auto dataset = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(dataset->Init(maker.get(), arguments.get()));
    return dataset.query<IRasterDataset>();
}

// The path of a file from which an external program can read the image. A computed image has no file yet, so its chain
// of functions is saved as one, with `value` as the key property `name`.
std::string fileOf(ToolRun& run, const Ref<IRasterDataset>& image, const std::string& role, const char* name,
                   const Variant& value) {
    const auto chain = image.query<IFunctionRasterFile>();
    if (!chain) return completeName(image.get());
    // Has to come before the saving, or the file wouldn't contain the property. An image that is a
    // plain file has returned above and gets none.
    if (const auto properties = image.query<IRasterKeyProperties>()) check(properties->SetProperty(Bstr(name), value));
    const std::string path = run.fileBeside("_" + role + ".qfr");
    check(chain->Save(Bstr(path), nullptr));
    return path;
}

// Converts an image to three bands of bytes, as matching wants them.
Ref<IRasterDataset> forMatching(Ref<IRasterDataset> image, IRasterInfo& info) {
    int32_t bands = 0;
    rstPixelType type = PT_U8;
    check(info.get_BandCount(&bands));
    check(info.get_PixelType(&type));
    // Bands are chosen first, so that the stretch below has no more than three to work on. `info`
    // describes the image as it came, which still holds for the pixel type, as choosing bands
    // doesn't change it.
    if (bands > 3) {
        const auto arguments = create<IBandExtractionFunctionArguments>(classes::BandExtractionFunctionArguments);
        check(arguments->putref_Raster(image.get()));
        check(arguments->putref_Bands(newLongArray(naturalColors(image)).get()));
        image = datasetThrough(classes::BandExtractionFunction, arguments);
    }
    // Wider types are stretched to 0 to 255 and stored as bytes. An image of bytes with up to
    // three bands passes through unchanged and keeps its own file.
    if (type > PT_U8) {
        constexpr int32_t toWholeRange = 5;
        const auto arguments = create<IStretchFunctionArguments>(classes::StretchFunctionArguments);
        check(arguments->putref_Raster(image.get()));
        check(arguments->put_StretchType(toWholeRange));
        check(arguments->put_Minimum(0));
        check(arguments->put_Maximum(255));
        check(arguments->put_StatisticsOption1(VARIANT_TRUE));
        image = datasetThrough(classes::StretchFunction, arguments, PT_U8);
    }
    return image;
}

// For a pair, the role is the key of the raster in the task. For a list it is the id as text and
// merely keeps the names of saved files apart.
struct MatchedRaster {
    InputDataset input;
    std::string role;
};
constexpr auto colorRole = "RGB";

bool matchesPair(const Args& args) { return !args.has("Images") && !args.has("Rasters"); }

std::vector<MatchedRaster> rastersToMatch(const Args& args) {
    std::vector<MatchedRaster> rasters;
    if (!matchesPair(args)) {
        for (InputDataset& input : openDatasets(args)) rasters.push_back({withID(input), numberText(input.id)});
        return rasters;
    }
    // In a pair the ids may be missing. They are then -1 in the task, which withID would refuse
    // for a list.
    rasters.push_back({{openInput<IDataset>(args, "Image"), args.number("ImageID", -1)}, "limage"});
    rasters.push_back({{openInput<IDataset>(args, "Image2"), args.number("ImageID2", -1)}, "rimage"});
    // The program colours the points by the left image's source, as it is before any function is applied.
    Ref<IUnknown> inner;
    if (const auto left = rasters[0].input.dataset.query<IRasterDatasetImpl>()) left->GetInputDataset(0, inner.out());
    // The source has the id of the left image and comes last, after both images. An image without
    // a dataset below it, such as a plain file, adds nothing here.
    if (inner.query<IRawBlocks>()) rasters.push_back({{inner.query<IDataset>(), rasters[0].input.id}, colorRole});
    return rasters;
}

// How the program reaches the cloud stores of the images: a JSON text for each store.
class StoreConnections {
public:
    void add(IDataset* dataset) {
        for (const auto& [name, info] : propertiesIn(cloudStoresBelow(dataset).get()))
            setProperty(stores_.get(), name, jsonOf(info.object<IJSONObject>().get()).dump());
    }
    // The file holds keys: only this user can read it, and it only exists while the program runs.
    void write(const std::string& path) const {
        // Without stores no file is written, though the program still gets its path as an
        // argument.
        if (propertiesIn(stores_.get()).empty()) return;
        const Ref<IBlobStream> stream = newMemoryStream();
        check(stores_.query<IPersistStream>()->Save(stream.get(), 1));
        const std::span<const uint8_t> bytes = bytesIn(*stream);
        replaceFile(path, {reinterpret_cast<const char*>(bytes.data()), bytes.size()}, 0600);
    }

private:
    const Ref<IPropertySet> stores_ = newPropertySet();
};

double cellSizeOf(IRasterInfo& info) {
    Ref<IPnt> size;
    check(info.get_CellSize(size.out()));
    const auto [width, height] = coordsOf(size.get());
    // The side of a square with the same area: cells of 2 by 8 give 4.
    return std::sqrt(width * height);
}

Json stereoPairsIn(IArray* pairs) {
    Json pairList = Json::array();
    // A pair whose angle is no number is left out. Missing ids and overlaps become 0.
    for (const auto& pair : objectsOf<IPropertySet>(pairs))
        if (const Variant angle = property(pair.get(), "Angle"); angle.isNumber())
            pairList.push_back({{"iid1", property(pair.get(), "ImageID1", 0)},
                                {"iid2", property(pair.get(), "ImageID2", 0)},
                                {"overlap", property(pair.get(), "Overlap", 0.0)},
                                {"angle", angle.as<double>()}});
    return pairList;
}

HRESULT matchImages(const Args& args, Variant&) {
    const std::vector<MatchedRaster> rasters = rastersToMatch(args);
    ToolRun run(generateDSM, args);
    if (!systemOf(run.reference().get()).isProjected())
        fail(E_INVALIDARG, "The reference is in degrees; points need one in metres or feet.");
    const std::string method = args.text("Method", "ETM");
    // The coarse method gets computed images at one common cell size and sensors without
    // parameters. All others get them in their native cells, with the full sensor.
    const bool isCoarse = equalNoCase(method, "ETM");
    // Replaces what the constructor has set, so that the default is told as well when no method
    // was given.
    run.json["method"] = method;

    double cell = 0;
    StoreConnections stores;
    Json list = Json::array();
    for (const auto& [input, role] : rasters) {
        stores.add(input.dataset.get());
        const bool isColor = role == colorRole;
        // The source of the colours is taken as it is, since looking for the image below it could
        // lead past it.
        Ref<IRasterDataset> image = isColor ? nullptr : shownImage(input.dataset.get());
        if (!image) image = input.dataset.query<IRasterDataset>();
        const auto blocks = image.query<IRawBlocks>();
        if (!blocks) fail(E_INVALIDARG, "Only images can be matched.");
        Ref<IRasterInfo> info;
        Ref<ISpatialReference> reference;
        check(blocks->get_RasterInfo(info.out()));
        check(info->get_SpatialReference(reference.out()));
        if (!(cell > 0)) cell = cellSizeOf(*info);  // the first image's cell size holds for all
        image = forMatching(image, *info);
        Json rasterFacts;
        rasterFacts["name"] = isCoarse || isColor ? fileOf(run, image, role, "_cellsize",
                                                           Variant(newPoint({cell, cell}, reference.get())))
                                                  : fileOf(run, image, role, "_native", Variant(true));
        // The entry for the colours ends up with a name and an id alone; its sensor would repeat
        // that of the left image.
        rasterFacts["iid"] = input.id;
        if (Json sensor = isColor ? Json() : sensorOf(input.dataset, !isCoarse); !sensor.is_null())
            rasterFacts["XF"] = std::move(sensor);
        if (matchesPair(args)) run.json[role] = std::move(rasterFacts);
        else list.push_back(std::move(rasterFacts));
    }
    if (!matchesPair(args)) run.json["images"] = std::move(list);
    if (const auto pairs = args.object<IArray>("StereoPairs")) run.json["stereoPairs"] = stereoPairsIn(pairs.get());
    run.json["pcs"] = toolJson(run.reference().get());

    const std::string connections = run.fileBeside(".csc");
    stores.write(connections);
    return run.run({connections});
}
CommandHandler matching{
    "GenerateDSM", &matchImages,
    "Path:text GSD:number Extent [Rasters Images ImageIDs Image Image2 ImageID:number ImageID2:number "
    "StereoPairs Method:ETM|SGM|MVM Options:text]"};

// ---- clouds

HRESULT joinClouds(const Args& args, Variant&) {
    ToolRun run(fuseDSM, args);
    run.addClouds();
    return run.run();
}
CommandHandler joining{"FuseDSM", &joinClouds, "LasFiles Extent Las:text GSD:number [Options:text]"};

HRESULT classifyGroundPoints(const Args& args, Variant&) {
    ToolRun run(filterDSM, args);
    run.addClouds();
    // The reference of the area may be missing, and "pcs" with it. "srs" is another one, for the
    // output, and is told if the parameters contain it.
    if (run.reference()) run.json["pcs"] = toolJson(run.reference().get());
    const auto more = args.value("Parameters").object<IPropertySet>();
    if (const auto output = UnpackObject(property(more.get(), "OutputSpatialReference")).query<ISpatialReference>())
        run.json["srs"] = toolJson(output.get());
    return run.run();
}
CommandHandler sorting{"FilterDSM", &classifyGroundPoints,
                       "LasFiles Extent Las:text GSD:number [ObjectSize Parameters Options:text]"};

// ---- scenes

void addReference(ToolRun& run) {
    if (!run.reference()) return;
    // Scenes are told the horizontal reference alone. Erasing a key that isn't there does nothing,
    // so this holds for references without heights, too.
    Json told = toolJson(newReference(systemOf(run.reference().get()).withVertical(0)).get());
    told.erase("vcsCode");
    run.json["srs"] = std::move(told);
}

void addImage(ToolRun& run, const InputDataset& input, const std::string& name) {
    Json told;
    told["name"] = name;
    if (Json sensor = sensorOf(input.dataset, true); !sensor.is_null()) told["XF"] = std::move(sensor);
    // Images stand in the task by id, next to the other entries: {"9": {"name": …}, "imageCount":
    // 3}. Ids must differ, as a second image with the same one would replace the first.
    run.json[numberText(withID(input).id)] = std::move(told);
}

HRESULT texture(const Args& args, Variant&) {
    const std::vector<InputDataset> images = openDatasets(args);
    ToolRun run(textureDSM, args);
    addReference(run);
    run.addClouds();
    run.json["imageCount"] = images.size();
    for (const InputDataset& input : images) {
        const Ref<IRasterDataset> image = shownImage(input.dataset.get());
        if (!image) fail(E_FAIL, "The image with the id " + numberText(input.id) + " has no file.");
        addImage(run, input, completeName(image.get()));
    }
    return run.run();
}
CommandHandler texturing{"TextureDSM", &texture,
                         "LasFiles Extent i3s:text GSD:number [Rasters Images ImageIDs Options:text]"};

HRESULT makeMesh(const Args& args, Variant&) {
    const std::vector<InputDataset> images = openDatasets(args);
    // Leaves before a ToolRun exists, so no task is written and no program starts.
    if (images.size() < 2) return S_FALSE;
    ToolRun run(generateMesh, args);
    addReference(run);
    run.json["imageCount"] = images.size();
    for (const InputDataset& input : images) {
        Ref<IRasterDataset> image = shownImage(input.dataset.get());
        if (!image) image = input.dataset.query<IRasterDataset>();
        // A computed image is saved under its id, such as "…_8.qfr"; one with a file is told by
        // its path.
        addImage(run, input, fileOf(run, image, numberText(input.id), "_native", Variant(true)));
    }
    return run.run();
}
CommandHandler meshing{"GenerateMesh", &makeMesh,
                       "Path:text GSD:number [AOI Extent Rasters Images ImageIDs Options:text]"};

}  // namespace
}  // namespace vexa
