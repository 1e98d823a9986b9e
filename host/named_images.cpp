#include "host/named_images.h"

#include "host/bands.h"
#include "host/command.h"
#include "host/values.h"

#include <vexa/dataset_edit.h>
#include <vexa/raster_dataset.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <future>
#include <set>

namespace host {
namespace {

using namespace vexa;

bool isCalledLikeImage(const std::filesystem::path& file) {
    const std::string ending = lowerCase(file.extension().string());
    return !file.filename().string().starts_with('.') && !std::filesystem::is_directory(file) &&
           std::ranges::count(std::array{".tif", ".tiff", ".jpg", ".jpeg", ".jp2", ".png"}, ending) > 0;
}

// Whether `vexa depths` has made the file. The photo beside it may have been deleted since.
bool isDepthMap(const std::filesystem::path& file) { return file.extension() == ".dm" && file.stem().has_extension(); }

// The paths of the rasters in a folder; empty if the folder itself is a raster.
std::vector<std::string> imagesOfFolder(const std::string& folder) {
    std::vector<std::string> images;
    if (!std::filesystem::is_directory(folder)) return images;
    try {
        openRaster(folder);
        return images;
    } catch (const std::runtime_error&) {}
    Ref<IEnumDatasetName> names;
    check(workspaceOf(folder)->get_DatasetNames(DatasetRaster, names.out()), "reading " + folder);
    for (Ref<IDatasetName> one; check(names->Next(one.out()), "reading " + folder) == S_OK;) {
        Bstr name;
        check(one->get_Name(name.out()), "reading " + folder);
        images.push_back((std::filesystem::path(folder) / name.str()).string());
    }
    // Files that are empty or may not be read aren't taken for rasters. They are added, so that they are refused with
    // their reason: otherwise nobody would know of the hole in the map.
    const std::set<std::string> rasters(images.begin(), images.end());
    std::set<std::string> unreadableImages;
    for (const auto& entry : std::filesystem::directory_iterator(folder))
        if (const std::string path = entry.path().string(); !rasters.contains(path) && isCalledLikeImage(entry.path()))
            unreadableImages.insert(path);
    images.insert(images.end(), unreadableImages.begin(), unreadableImages.end());
    if (images.empty()) throw std::runtime_error("there are no images in " + folder);
    if (!std::ranges::all_of(images, isDepthMap)) std::erase_if(images, isDepthMap);
    return images;
}

enum class Kind { photo, map, other };

// Where a photo lies is told by its camera or by the model of a sensor, and where a map lies by its grid. An image with
// both may have been placed by hand, and one with neither may have been aligned to others.
Kind kindOf(const std::string& image) {
    try {
        const Ref<IRasterDataset> dataset = openRaster(image);
        const Ref<IGeodataXform> transform = transformOf(dataset);
        VARIANT_BOOL hasGrid = VARIANT_FALSE;
        if (const auto file = dataset.query<IRasterDatasetImpl>())
            check(file->get_IsGeoreferenced(&hasGrid), "reading the place of " + image);
        Value latitude;
        const auto properties = dataset.query<IRasterKeyProperties>();
        const bool isInMap = hasGrid && !transform,
                   isByCamera = modelIn(transform) || (properties && properties->GetProperty(Bstr("EXIF_GPSLatitude"),
                                                                                             latitude.out()) == S_OK);
        return isInMap == isByCamera ? Kind::other : isInMap ? Kind::map : Kind::photo;
    } catch (const std::runtime_error&) {
        return Kind::other;  // adding the image will report the failure
    }
}

// Opening an image is mostly waiting where its drive is slow, so several are opened at once then. Elsewhere, starting threads
// would take longer.
std::vector<Kind> kindsOf(std::span<const std::string> images) {
    using namespace std::chrono_literals;
    std::vector<Kind> kinds(images.size());
    std::atomic<size_t> next = 0;
    const auto lookUntil = [&](std::chrono::steady_clock::time_point end) {
        while (std::chrono::steady_clock::now() < end)
            if (const size_t i = next++; i < images.size()) kinds[i] = kindOf(images[i]);
            else return;
    };
    lookUntil(std::chrono::steady_clock::now() + 50ms);
    if (next >= images.size()) return kinds;
    std::array<std::future<void>, 8> workers;
    for (std::future<void>& worker : workers)
        worker = std::async(std::launch::async, lookUntil, std::chrono::steady_clock::time_point::max());
    for (std::future<void>& worker : workers) worker.get();
    return kinds;
}

// If a folder has more photos than maps, removes the maps from its images, and returns them.
std::vector<std::string> removeMapsAmongPhotos(std::vector<std::string>& images) {
    std::set<std::string> maps;
    size_t photoCount = 0;
    // So many more maps than photos tell a folder of map tiles. Opening thousands of them could take long.
    constexpr size_t enough = 10, atOnce = 100;
    std::span<const std::string> some;
    for (size_t next = 0; next < images.size() && maps.size() <= photoCount + enough; next += some.size()) {
        some = std::span(images).subspan(next, std::min(next == 0 ? enough + 1 : atOnce, images.size() - next));
        const std::vector<Kind> kinds = kindsOf(some);
        for (size_t i = 0; i < some.size(); ++i)
            if (kinds[i] == Kind::map) maps.insert(some[i]);
        photoCount += static_cast<size_t>(std::ranges::count(kinds, Kind::photo));
    }
    if (maps.size() >= photoCount) return {};
    std::erase_if(images, [&](const std::string& image) { return maps.contains(image); });
    return {maps.begin(), maps.end()};
}

// Reads a list with one path in each line.
std::vector<std::string> linesOf(const std::string& path) {
    std::ifstream file(path);
    std::vector<std::string> lines;
    for (std::string line; std::getline(file, line);) {
        // Some text editors begin a file with a byte order mark.
        if (lines.empty() && line.starts_with("\xEF\xBB\xBF")) line.erase(0, 3);
        if (line.ends_with('\r')) line.pop_back();
        if (!line.empty()) lines.push_back(line);
    }
    if (!file.eof()) throw std::runtime_error(path + " can't be read");
    return lines;
}

bool areSameFile(const std::string& a, const std::string& b) {
    std::error_code none;
    return std::filesystem::equivalent(a, b, none);
}

}  // namespace

NamedImages imagesNamedBy(std::span<const std::string> words, const std::string& catalog) {
    NamedImages named;
    auto& [images, maps] = named;
    const auto add = [&](const std::string& word) {
        std::vector<std::string> inside = imagesOfFolder(word);
        if (inside.empty()) images.push_back(word);
        const std::vector<std::string> mapsInside = removeMapsAmongPhotos(inside);
        images.insert(images.end(), inside.begin(), inside.end());
        maps.insert(maps.end(), mapsInside.begin(), mapsInside.end());
    };
    constexpr std::string_view list = "list=";
    for (const std::string& word : words)
        if (word.starts_with(list)) std::ranges::for_each(linesOf(word.substr(list.size())), add);
        else add(word);
    std::erase_if(images, [&](const std::string& image) { return areSameFile(image, catalog); });  // in "*"
    std::erase_if(maps, [&](const std::string& map) {
        const std::string name = std::filesystem::path(map).filename().string();
        return std::ranges::any_of(
            images, [&](const std::string& image) { return image.ends_with(name) && areSameFile(image, map); });
    });
    // "*" includes depth maps beside photos. These aren't images of the ground, so they are added only if they are named
    // alone.
    const std::set<std::string> all(images.begin(), images.end());
    std::erase_if(images, [&](const std::string& image) {
        return image.ends_with(".dm") && all.contains(image.substr(0, image.size() - 3));
    });
    if (images.empty()) throw std::runtime_error("there is no image among these files that can be added");
    return named;
}

}  // namespace host
