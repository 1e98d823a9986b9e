/*
 * Lists the files behind a raster: the images and ground files of a mosaic dataset, the inputs of
 * a function file or the sources of a VRT. rastersIn collects the names, RealPaths makes them
 * absolute and resolves links, and a set sorts them and drops duplicates. Other rasters give an
 * empty list.
 */
#include <vexa/shown_files.h>

#include "platform/com/give.h"
#include "platform/core/containers.h"
#include "platform/core/path.h"
#include "platform/function_rasters/function_file.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_store/files_below.h"
#include "platform/raster_store/path_tests.h"

#include <filesystem>
#include <map>
#include <set>

namespace vexa {
namespace {

std::vector<std::string> rastersIn(const std::string& path) {
    try {
        const std::string folder = splitPath(path).folder;
        const std::string catalog = IsMosaicDataset(folder) ? folder : path;  // "City.qmd/City" is also a name for it
        if (IsMosaicDataset(catalog)) {
            std::vector<std::string> names;
            const std::string home = splitPath(catalog).folder;
            MosaicStore::open(catalog, Database::read).forEachImage([&](int64_t, const ItemRecord& image) {
                names.push_back(image.raster.path);
                // Ground files are joined to the folder that contains the catalog, whereas image
                // paths are taken as they stand.
                if (!image.groundFrom.empty()) names.push_back(joinPath(home, image.groundFrom));
            });
            return names;
        }
        if (isFunctionFile(path)) return inputsOf(path);
        // A failure midway also drops the names gathered so far, since they are local to the
        // block.
        if (hasExtension(path, ".vrt")) return sourcesOf(path).value_or(std::vector<std::string>());
    } catch (const Failure&) {}  // whoever reads its pixels is told why
    return {};
}

// A network drive needs some 20 ms for each answer, so it is asked once for a folder, not for each of its files.
class RealPaths {
public:
    std::string of(const std::string& name) {
        std::error_code none;  // texts that are no paths do no harm
        const std::filesystem::path path = std::filesystem::absolute(name, none);
        // The key is the folder as written, before links are resolved, so two spellings of one
        // folder are each looked up once.
        const auto [found, isNew] = folders_.try_emplace(path.parent_path().string());
        auto& [folder, links] = found->second;
        if (isNew) {
            folder = std::filesystem::weakly_canonical(path.parent_path(), none);
            // A folder that can't be listed gives the end iterator at once, and its files then
            // count as plain ones.
            for (std::filesystem::directory_iterator file(folder, none), end; file != end; file.increment(none))
                if (file->is_symlink(none)) links.insert(file->path().filename().string());
        }
        const std::filesystem::path real = folder / path.filename();
        // Just the links cost another query. If /maps leads to /disk, the plain file /maps/a.tif
        // becomes /disk/a.tif from the stored folder alone.
        return (links.contains(path.filename().string()) ? std::filesystem::weakly_canonical(real, none) : real)
            .string();
    }

private:
    struct Folder {
        std::filesystem::path path;
        std::set<std::string> links;
    };
    std::map<std::string, Folder> folders_;
};

}  // namespace

HRESULT ListShownFiles(BSTR raster, IStringArray** files) {
    return guarded(files, [&] {
        std::set<std::string> found;
        RealPaths realPaths;
        for (const std::string& name : rastersIn(bstrToUtf8(raster))) found.insert(realPaths.of(ExtractFileName(name)));
        return give(files, newStringArray(std::vector(found.begin(), found.end())));
    });
}

}  // namespace vexa
