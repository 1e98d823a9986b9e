// The commands that make point clouds and scenes of adjusted photos. `vexa scene` without a step does all that a cloud
// needs. What each pair of photos shows stays in the folder "pairs" beside the cloud, so that a later run only matches
// pairs that are new, or whose cameras have moved.
#include "host/bands.h"
#include "host/bar.h"
#include "host/cloud_notes.h"
#include "host/dask_workers.h"
#include "host/image_gaps.h"
#include "host/interrupt.h"
#include "host/registration_tables.h"
#include "host/rows.h"
#include "host/values.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <map>
#include <regex>
#include <set>

namespace host {
namespace {

namespace fs = std::filesystem;

int64_t findPairsAmong(const RegistrationTables& tables, IQueryFilter* images) {
    Ref<ITable> pairs;
    check(tables.mosaic()->get_StereoTable(pairs.out()), "opening the stereo pairs");
    EarlierRows earlierRows(pairs);
    {
        constexpr double leastAngle = 5, mostAngle = 80, leastOverlap = 0.3;
        Interrupt interrupt;
        const Bar bar;
        check(create<IImageOperation>(classes::ImageRegistration)
                  ->ComputeStereoPairs(tables.mosaic().get(), images, leastAngle, mostAngle, leastOverlap, 0, 0, 0,
                                       nullptr, VARIANT_FALSE, &interrupt),
              "finding stereo pairs");
    }
    earlierRows.remove();
    return countOf(pairs.get(), "");
}

// On a map in feet, heights count as feet unless the reference tells that they are metres. Photos measure them from the
// ellipsoid.
Ref<ISpatialReference> mapOfSurfaces(const RegistrationTables& tables) {
    constexpr auto doing = "reading the reference";
    constexpr int32_t ellipsoidalHeights = 115700;
    Ref<ISpatialReference> own;
    Ref<IClone> copy;
    check(tables.catalog().query<IGeoDataset>()->get_SpatialReference(own.out()), doing);
    check(own.query<IClone>()->Clone(copy.out()), doing);
    const auto map = copy.query<ISpatialReference>();
    double metresPerUnit = 1;
    int32_t heights = 0;
    check(map->get_UnitFactor(&metresPerUnit), doing);
    check(map->get_VerticalCode(&heights), doing);
    if (map.query<IProjectedCoordinateSystem>() && metresPerUnit != 1 && heights == 0)
        check(map->put_VerticalCode(ellipsoidalHeights), doing);
    return map;
}

void checkMap(const RegistrationTables& tables, const std::string& path) {
    Ref<ISpatialReference> map;
    check(tables.catalog().query<IGeoDataset>()->get_SpatialReference(map.out()), "reading the reference");
    if (map.query<IGeographicCoordinateSystem>())
        throw std::runtime_error(path +
                                 " is in degrees, and surfaces need metres or feet. Make a new mosaic dataset by "
                                 "`vexa mosaic NEW.qmd PHOTOS reference=EPSG:CODE`, and adjust that one.");
}

// The steps in which programs make clouds and scenes. Their files lie in a folder and begin with the same name.
class Steps {
public:
    Steps(const RegistrationTables& tables, const std::string& folder, std::string name, double cell,
          const Arguments& arguments, DaskWorkers& distant)
        : tables_(tables),
          folder_(folder),
          name_(name),
          cell_(cell),
          method_(arguments.text("method", "SGM")),
          options_(arguments.text("options")),
          reference_(mapOfSurfaces(tables)) {
        check(registration_->put_ThreadCount(processorCount()), "choosing threads");
        check(registration_->putref_ServerObject(distant.workers()), "choosing workers");
    }
    void set(const char* parameter, const Value& value) {
        check(registration_->SetParameter(Bstr(parameter), value), "setting up");
    }
    // Uses these photos alone, whatever pairs another program finds meanwhile.
    void limitTo(const std::string& photos) { photos_ = where(photos); }
    // Returns what was left out, and why.
    std::string run(const std::string& step) {
        // Among the pairs that overlap by so much, those with the widest angles are used, as they tell heights best.
        // At wider angles, photos look too different to be matched. So does a photo from far above or aside, which may
        // show all of another one. Other pairs are only used where these are missing.
        constexpr double overlap = 0.8, pairsAnImage = 3, mostDiffGSD = 1.4, mostDiffOP = 22,
                         largestObject = 50;  // metres
        IUnknown* const city = tables_.mosaic().get();
        ISpatialReference* const map = reference_.get();
        const double tile = cell_ * 1000;
        double metresPerUnit = 1;
        check(map->get_UnitFactor(&metresPerUnit), "reading the reference");
        Interrupt interrupt;
        const Bar bar;
        if (step == "match")
            check(registration_->GenerateDSM(city, photos_.get(), folder_, name_, map, cell_, method_, pairsAnImage,
                                             overlap, 0, mostDiffGSD, mostDiffOP, options_, &interrupt),
                  "matching images");
        else if (step == "fuse")
            check(registration_->FuseDSM(city, photos_.get(), folder_, name_, map, cell_, tile, tile, options_,
                                         &interrupt),
                  "joining points");
        else if (step == "ground")
            check(registration_->FilterDSM(city, nullptr, folder_, name_, map, cell_, largestObject / metresPerUnit,
                                           tile, tile, options_, &interrupt),
                  "finding the ground");
        else if (step == "texture")
            check(
                registration_->TextureDSM(city, nullptr, folder_, name_, map, cell_, tile, tile, options_, &interrupt),
                "making scenes");
        else if (step == "mesh")
            check(registration_->GenerateMesh(city, nullptr, folder_, name_, map, cell_, tile, tile, pairsAnImage,
                                              overlap, 0, mostDiffGSD, mostDiffOP, options_, &interrupt),
                  "making scenes");
        else throw Usage("there is no step \"" + step + "\"; known are match, fuse, ground, texture and mesh");
        return takeStory();
    }

private:
    const RegistrationTables& tables_;
    const Bstr folder_, name_;
    const double cell_;
    const Bstr method_, options_;
    const Ref<ISpatialReference> reference_;
    Ref<IQueryFilter> photos_;
    const Ref<IImageOperation> registration_ = create<IImageOperation>(classes::ImageRegistration);
};

// The adjusted photos of a mosaic dataset.
struct AdjustedPhotos {
    explicit AdjustedPhotos(const RegistrationTables& tables) {
        const Ref<ITable> solution = tables.findInForce(RegistrationTables::solution);
        if (!solution)
            throw std::runtime_error("the photos aren't adjusted: run `vexa tiepoints` and `vexa adjust` first");
        std::map<int64_t, std::string> cameraOf;
        eachRow(solution.get(), "RMS < " + std::to_string(noPlaceRMS),
                std::array{"ImageID", "PerspectiveX", "PerspectiveY", "PerspectiveZ", "Omega", "Phi", "Kappa"},
                [&](int64_t, const auto& row) {
                    if (std::isnan(row[1])) return;  // it has no camera
                    std::string& camera = cameraOf[std::lround(row[0])];
                    for (size_t i = 1; i < row.size(); ++i) camera += " " + numberText(row[i], i < 4 ? 1e-4 : 1e-6);
                });
        std::string ids = "0";
        std::vector<std::string> others;
        std::vector<double> sizes;
        eachRow(tables.catalog().get(), imagesInUse, std::array{"LowPS"}, [&](int64_t image, const auto& row) {
            const auto camera = cameraOf.find(image);
            if (camera == cameraOf.end()) return others.push_back(imageName(tables, image));
            ids += ", " + std::to_string(image);
            cameras += std::to_string(image) + camera->second + "\n";
            sizes.push_back(row[0]);
        });
        if (sizes.empty()) throw std::runtime_error("only photos can be matched, and no adjusted image is one");
        if (!others.empty())
            std::fprintf(stderr, "only adjusted photos can be matched, so these are left out: %s\n",
                         firstFewOf(others).c_str());
        selection = "OBJECTID IN (" + ids + ")";
        const auto middle = sizes.begin() + static_cast<ptrdiff_t>(sizes.size() / 2);
        std::ranges::nth_element(sizes, middle);
        pixelSize = *middle;
    }

    std::string selection;  // the SQL clause for their rows in the catalog
    std::string cameras;    // a line for each, which changes when it moves
    double pixelSize = 0;   // on the ground
};

// Where these photos lie. One that was left out may lie in another country, with millions of empty tiles between.
Ref<IEnvelope> areaOf(const RegistrationTables& tables, const std::string& selection) {
    constexpr auto doing = "reading where the images lie";
    const auto area = create<IEnvelope>(classes::Envelope);
    Ref<ISpatialReference> reference;
    check(tables.catalog().query<IGeoDataset>()->get_SpatialReference(reference.out()), doing);
    check(area->putref_SpatialReference(reference.get()), doing);
    Ref<ICursor> rows;
    check(tables.catalog()->Search(where(selection).get(), rows.out()), doing);
    for (Ref<IRow> row; check(rows->NextRow(row.out()), doing) == S_OK; row = nullptr) {
        Ref<IGeometry> footprint;
        Ref<IEnvelope> box;
        check(row.query<IFeature>()->get_Shape(footprint.out()), doing);
        if (!footprint) continue;
        check(footprint->get_Envelope(box.out()), doing);
        check(area->Union(box.get()), doing);
    }
    return area;
}

// The distance between points that suits photos, in two digits. Heights of single pixels are hardly more than noise.
double suitedDistance(double pixelSize) {
    const double distance = 3 * pixelSize, scale = std::pow(10, 1 - std::floor(std::log10(distance)));
    return std::round(distance * scale) / scale;
}

// Photos have no more points than pixels. In smaller cells, most points would have no neighbours, and be dropped as specks.
void checkCells(double cell, double pixelSize) {
    constexpr double leastPart = 0.7;
    if (cell < leastPart * pixelSize)
        throw std::runtime_error("cellsize=" + numberText(cell) + " is smaller than the photos' pixels; " +
                                 numberText(suitedDistance(pixelSize)) + " suits them");
}

constexpr auto tiles = R"(_\d+_\d+\.las)", unfinishedFiles = R"(_\d+_\d+(_f)?\.las)",
               allFiles = R"((_pair)?_\d+_\d+(_f)?\.las)";

// The files whose names begin with `stem` and go on like this.
std::vector<fs::path> filesIn(const fs::path& folder, const std::string& stem, const char* rest) {
    std::vector<fs::path> files;
    for (const auto& entry : fs::directory_iterator(folder))
        if (const std::string name = entry.path().filename();
            name.starts_with(stem) && std::regex_match(name.substr(stem.size()), std::regex(rest)))
            files.push_back(entry.path());
    return files;
}

// LAS files tell where their points begin.
bool hasPoints(const fs::path& cloud) {
    constexpr int place = 96;
    uint32_t start = 0;
    std::ifstream file(cloud, std::ios::binary);
    file.seekg(place).read(reinterpret_cast<char*>(&start), sizeof start);
    return file && fs::file_size(cloud) > start;
}

// Surfaces are made of all points in a folder, whose names tell whose they are.
void tellOtherPoints(const fs::path& folder, const std::string& stem) {
    std::set<std::string> others;
    for (const auto& entry : fs::directory_iterator(folder))
        if (const std::string name = entry.path().filename(); name.ends_with(".las"))
            others.insert(std::regex_replace(name, std::regex(tiles), ""));
    others.erase(stem);
    if (!others.empty())
        std::fprintf(stderr,
                     "%s also has the points of %s. `vexa surface` joins all points in a folder, so choose another one "
                     "if you want to compare them.\n",
                     folder.c_str(), firstFewOf({others.begin(), others.end()}).c_str());
}

// Makes the tiles of a cloud, unless they are there.
void makeTiles(const Arguments& arguments, const RegistrationTables& tables, const AdjustedPhotos& photos,
               const std::string& stem, double cell, DaskWorkers& distant) {
    const fs::path folder = arguments.words[1], pairs = folder / "pairs";
    fs::create_directories(pairs);
    tellOtherPoints(folder, stem);
    const CloudNotes notes(pairs / (stem + ".txt"), arguments.words[0],
                           "cellsize=" + numberText(cell) + " method=" + arguments.text("method") +
                               " options=" + arguments.text("options") + "\n" + photos.cameras);
    if (notes.isComplete() && !filesIn(folder, stem, tiles).empty()) return;
    for (const fs::path& old : filesIn(pairs, stem, notes.isBegun() ? unfinishedFiles : allFiles)) fs::remove(old);
    notes.begin();

    if (findPairsAmong(tables, where(photos.selection).get()) == 0)
        throw std::runtime_error("no photos overlap enough to be matched");
    Steps steps(tables, pairs, stem, cell, arguments, distant);
    steps.limitTo(photos.selection);
    steps.set("OnlyMissingPairs", true);
    steps.set("WholeGround", true);
    steps.set("RemoveOtherPairs", true);  // earlier releases preferred photos that look too different
    steps.set("aoi", areaOf(tables, photos.selection));
    const std::string failures = steps.run("match");
    std::fprintf(stderr, "%s", failures.c_str());
    if (filesIn(pairs, stem, R"(_pair_\d+_\d+\.las)").empty())
        throw std::runtime_error("no photos were matched; those that look aside by more than 30 degrees never are");
    for (const char* step : {"fuse", "ground"})
        if (const std::string problem = steps.run(step); !problem.empty()) throw std::runtime_error(problem);

    const std::vector<fs::path> newTiles = filesIn(pairs, stem, tiles);
    if (std::ranges::none_of(newTiles, hasPoints))
        throw std::runtime_error("no heights were found: the photos show nothing that can be told apart, or cells of " +
                                 numberText(cell) + " are too large for them");
    std::vector<fs::path> oldTiles = filesIn(folder, stem, tiles);
    for (const fs::path& tile : newTiles) {
        const fs::path target = folder / tile.filename();
        fs::rename(tile, target);
        std::erase(oldTiles, target);
    }
    for (const fs::path& old : oldTiles) fs::remove(old);
    if (failures.empty()) notes.finish();
}

}  // namespace

void findStereoPairs(const Arguments& arguments) {
    checkCount(arguments, 1, 1, "a mosaic dataset is needed");
    const int64_t count = findPairsAmong(RegistrationTables(arguments.words[0]), nullptr);
    std::printf(arguments.json ? "{\"pairs\": %lld}\n" : "%lld pairs of images show the ground from two sides\n",
                static_cast<long long>(count));
}

void runSurfaceTools(const Arguments& arguments) {
    checkCount(arguments, 2, 3, "a mosaic dataset and a folder are needed");
    if (const std::string method = lowerCase(arguments.text("method", "SGM"));
        method != "sgm" && method != "etm" && method != "mvm")
        throw Usage("there is no method \"" + method + "\"; known are SGM, ETM and MVM");
    const std::string &path = arguments.words[0], &folder = arguments.words[1], stem = fs::path(path).stem();
    if (fs::is_regular_file(folder))
        throw Usage(folder +
                    " is a file, and points need a folder. `vexa surface FOLDER NEW.tif` makes a raster of them");
    DaskWorkers distant(arguments, {path, folder + "/pairs/" + stem});
    const RegistrationTables tables(path);
    if (arguments.words.size() == 2) {
        checkMap(tables, path);
        const AdjustedPhotos photos(tables);
        const double cell = arguments.has("cellsize") ? cellSizeIn(arguments) : suitedDistance(photos.pixelSize);
        checkCells(cell, photos.pixelSize);
        makeTiles(arguments, tables, photos, stem, cell, distant);
        if (arguments.json) std::printf("{\"cellSize\": %s}\n", json(cell).c_str());
        else std::printf("%s has a point for each cell of %s now\n", folder.c_str(), numberText(cell).c_str());
        return;
    }
    if (!arguments.has("cellsize")) throw Usage("cellsize=SIZE is missing, which a single step needs");
    Steps steps(tables, folder, stem, cellSizeIn(arguments), arguments, distant);
    if (const std::string problem = steps.run(arguments.words[2]); !problem.empty()) throw std::runtime_error(problem);
    int files = 0;
    std::error_code elsewhere;  // folders in stores can't be listed here
    for (const auto& entry : fs::directory_iterator(folder, elsewhere))
        files += entry.path().filename().string().starts_with(stem + "_");
    if (elsewhere) std::printf(arguments.json ? "{}\n" : "done\n");
    else std::printf(arguments.json ? "{\"files\": %d}\n" : "%d files are there now\n", files);
}

}  // namespace host
