#include "platform/raster_store/dataset_files.h"

#include "platform/com/error.h"
#include "platform/com/text.h"
#include "platform/core/draft.h"
#include "platform/core/file.h"
#include "platform/core/file_rights.h"
#include "platform/core/folder_names.h"
#include "platform/core/path.h"
#include "platform/core/scratch.h"
#include "platform/geometry/spatial_reference.h"
#include "platform/raster_store/aux_file.h"
#include "platform/raster_store/block_store.h"
#include "platform/raster_store/created_rasters.h"
#include "platform/raster_store/derived_data.h"
#include "platform/raster_store/file_change.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/georeference/georeference_files.h"
#include "platform/raster_store/open_raster.h"
#include "platform/raster_store/gdal_gaps/imagine_file.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/save_folder.h"
#include "platform/raster_store/waiting_edits.h"
#include "platform/raster_store/write_claim.h"
#include "platform/tables/table.h"

#include <cpl_string.h>
#include <ogrsf_frmts.h>

#include <algorithm>
#include <cctype>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <ranges>

namespace vexa {
namespace fs = std::filesystem;
namespace {

std::string upperCase(std::string text) {
    for (char& letter : text) letter = static_cast<char>(std::toupper(static_cast<unsigned char>(letter)));
    return text;
}

// Removes the last extension. Extensions of folders stay.
std::string withoutExtension(const std::string& path) { return fs::path(path).replace_extension().string(); }

bool isThere(const std::string& path) { return isWholeName(path) ? files::exists(path) : fileExists(path); }

std::vector<std::string> filesOfStem(const std::string& path) {
    std::vector<std::string> result;
    const auto look = [&](const std::string& other) {
        if (other != path && stemOf(other) == stemOf(path)) result.push_back(other);
    };
    if (isWholeName(path)) {
        const std::string folder = path.substr(0, path.rfind('/'));
        for (const files::Entry& entry : files::list(folder)) look(folder + "/" + entry.name);
        return result;
    }
    std::error_code ignored;
    const PathParts parts = splitPath(path);
    for (const fs::directory_entry& entry : fs::directory_iterator(parts.folder.empty() ? "." : parts.folder, ignored))
        look(joinPath(parts.folder, entry.path().filename().string()));
    return result;
}

// The rasters that may read companions named by the stem, such as a.img beside a.tif.
std::vector<std::string> rastersBeside(const std::string& path) {
    std::vector<std::string> files = filesOfStem(path);
    std::erase_if(files, [](const std::string& file) {
        // A .json file reads no companions itself: it describes files that have companions of their own.
        return hasExtension(file, ".json") || !IsRasterFile(file);
    });
    return files;
}

bool isPrj(const std::string& path) { return equalNoCase(extensionOf(path), ".prj"); }

// The shapefile, points or drawing whose reference a .prj file contains; empty if there is none.
std::string dataWithPrj(const std::string& prj) {
    for (const char* extension :
         {"shp", "SHP", "csv", "CSV", "las", "LAS", "laz", "LAZ", "zlas", "dxf", "DXF", "dwg", "DWG"})
        if (std::string file = withExtension(prj, extension); isThere(file)) return file;
    return "";
}

// The files that the format lists, and the descriptions of bands; empty for a damaged file or one that is no raster.
std::vector<std::string> filesListedByFormat(const std::string& path) {
    std::vector<std::string> files;
    try {
        const DatasetHandle dataset = openRasterFile(path);
        const GdalErrors errors(path);
        const CPLStringList list(dataset->GetFileList());
        for (int i = 0; i < list.size(); ++i) files.emplace_back(list[i]);
        if (!ownReferenceOf(*dataset).isKnown() && referenceBeside(path, *dataset).isKnown())
            files.push_back(prjFileOf(path));
        if (const std::string colors = withExtension(path, "clr");
            EQUAL(dataset->GetDriverName(), "EHdr") && isThere(colors))
            files.push_back(colors);
        for (int band = 1; band <= dataset->GetRasterCount(); ++band)
            if (std::string file = nameOfBand(path, band) + ".xml"; isThere(file)) files.push_back(std::move(file));
    } catch (const Failure&) {}
    return files;
}

// The pixels of an .ers header have the same name without an extension.
bool isPixelsOfHeader(const std::string& path, const std::string& file) {
    return hasExtension(path, ".ers") && file == withoutExtension(path);
}

// Companions may hold all pixels of a raster, so they are compared piece by piece.
bool haveSameBytes(const std::string& companion, const std::string& other) {
    if (stampOf(companion).size != stampOf(other).size) return false;
    std::ifstream bytes(companion, std::ios::binary), otherBytes(other, std::ios::binary);
    std::vector<char> piece(1 << 16), otherPiece(piece.size());
    const auto size = static_cast<std::streamsize>(piece.size());
    while (bytes && otherBytes) {
        bytes.read(piece.data(), size);
        otherBytes.read(otherPiece.data(), size);
        if (bytes.gcount() != otherBytes.gcount() || piece != otherPiece) return false;
    }
    return bytes.eof() && otherBytes.eof();
}

// Tells whether two companions have the same meaning for their readers: formats write the same reference in different
// words. An empty .prj file stands for one that is removed.
bool hasSameMeaning(const std::string& companion, const std::string& other) {
    if (!fileExists(other)) return false;
    return haveSameBytes(companion, other) ||
           (isPrj(companion) && stampOf(companion).size > 0 &&
            SpatialReference::fromPrjFile(companion) == SpatialReference::fromPrjFile(other));
}

// A name without an extension is itself a stem: dem.prj and dem.xml may belong to dem.tif, and not to dem.
bool isNamedByStem(const std::string& path, const std::string& companion) {
    return !companion.starts_with(path) ||
           (extensionOf(path).empty() && (companion == path + ".prj" || companion == path + ".xml"));
}

}  // namespace

bool isShared(const std::string& path, const std::string& companion) {
    if (!isNamedByStem(path, companion)) return false;
    if (isPrj(companion)) {
        // A .prj file isn't the raster's alone if there is other data with the same stem: shapes, models, point clouds.
        const std::vector<std::string> own = filesOfRaster(path);
        if (std::ranges::any_of(filesOfStem(companion),
                                [&](const std::string& other) { return std::ranges::count(own, other) == 0; }))
            return true;
    }
    return std::ranges::any_of(rastersBeside(path), [&](const std::string& other) {
        return other != companion &&
               (companion.starts_with(path) || std::ranges::count(filesOfRaster(other), companion) > 0);
    });
}

// Opens each raster beside this one in a temporary folder, with the new companions in place of its own, and looks which
// it reads.
void checkCompanions(const std::string& path, const std::map<std::string, std::string>& companions) {
    std::vector<std::string> news;
    for (const auto& [name, file] : companions)
        if (isNamedByStem(path, name) && !hasSameMeaning(file, name)) news.push_back(name);
    if (news.empty()) return;
    // Some formats keep their pixels in a file with the raster's name and no extension, which may already be another
    // raster.
    for (const std::string& name : news)
        if (!filesListedByFormat(name).empty() &&
            (!fileExists(path) || std::ranges::count(filesOfRaster(path), name) == 0))
            fail(E_FAIL, name + " is another raster, and would be overwritten.");
    for (const std::string& name : news)
        if (const std::string other = isPrj(name) && fileExists(name) ? dataWithPrj(name) : ""; !other.empty())
            fail(E_FAIL, name + " belongs to " + other + ", which would lie elsewhere.");
    for (const std::string& other : rastersBeside(path)) {
        const std::vector<std::string> listedFiles = filesListedByFormat(other),
                                       ownFiles = datasetFiles(other, listedFiles);
        if (companions.contains(other) || listedFiles.empty()) continue;  // the other raster is damaged anyway
        ScratchFileHelper scratch;
        const std::string folder = scratch.makeFolder();
        const auto link = [&](const std::string& name, const std::string& file) {
            const std::string there = joinPath(folder, splitPath(name).name);
            std::error_code isThere;
            fs::create_symlink(fs::absolute(file), there, isThere);
            return there;
        };
        for (const std::string& name : news) link(name, companions.at(name));
        for (const std::string& file : ownFiles) link(file, file);
        const std::vector<std::string> read = filesListedByFormat(link(other, other));
        for (const std::string& name : news)
            if (read.empty() || std::ranges::count(isPrj(name) ? listedFiles : ownFiles, name) > 0 ||
                std::ranges::count(read, joinPath(folder, splitPath(name).name)) > 0)
                fail(E_FAIL, name + " belongs to another raster, " + other + ".");
    }
}

namespace {

// The names of the rasters in a file that holds several, and of feature layers.
std::vector<std::string> partsIn(const std::string& path) {
    std::vector<std::string> parts;
    const GdalErrors unheard(path);
    const std::string driver = driverOf(path);
    const char* const own[] = {driver.c_str(), nullptr};
    // GDAL also shows the bands or dates of a netCDF raster as a table.
    const unsigned kinds = driver == "netCDF" ? GDAL_OF_RASTER : GDAL_OF_RASTER | GDAL_OF_VECTOR;
    const DatasetHandle file(GDALDataset::Open(path.c_str(), kinds, own));
    if (!file) return parts;
    const CPLStringList rasters(CSLDuplicate(file->GetMetadata("SUBDATASETS")));
    for (int i = 1; const char* name = rasters.FetchNameValue(CPLSPrintf("SUBDATASET_%d_NAME", i)); ++i)
        parts.emplace_back(name);
    for (OGRLayer* layer : file->GetLayers()) parts.emplace_back(layer->GetName());
    return parts;
}

}  // namespace

void checkKeepsParts(const std::string& path, const std::string& by) {
    const std::vector<std::string> parts = partsIn(path);
    if (!parts.empty() && partsIn(by).size() < parts.size())
        fail(E_FAIL, path + " holds more than this raster, such as " + parts.back() + ", which would be lost.");
}

std::string nameOfBand(const std::string& path, int32_t band) { return path + ".band" + std::to_string(band); }
std::string numberedBand(int32_t number) { return "Band_" + std::to_string(number); }

std::string worldFileOf(const std::string& path) {
    const std::string extension = fs::path(path).extension().string();
    if (extension.size() < 3) return "";
    const std::string letters{extension[1], extension.back(), 'w'}, stem = withoutExtension(path) + ".";
    const std::string small = stem + lowerCase(letters);
    if (stem + letters == small) return small;
    // In large folders GDAL looks for these two names only: A.tfw, then A.TFW.
    const std::string capital = stem + upperCase(letters);
    return !isThere(small) && isThere(capital) ? capital : small;
}

std::vector<std::string> worldFilesOf(const std::string& path) {
    std::vector<std::string> files, names{withExtension(path, "wld")};
    if (!extensionOf(path).empty()) names.insert(names.begin(), {worldFileOf(path), path + "w"});
    for (const std::string& name : names)
        for (const std::string& file : {name, withExtension(name, upperCase(extensionOf(name)))})
            if (!file.empty() && std::ranges::count(files, file) == 0 && isThere(file)) files.push_back(file);
    return files;
}

std::vector<std::string> placeFilesOf(const std::string& path) {
    std::vector<std::string> files{worldFileOf(path), withExtension(path, "hdr"), path + ".hdr"};
    for (const std::string& extension : {extensionOf(path) + "w", std::string("wld"), std::string("sgrd")})
        files.push_back(withExtension(path, extension));
    return files;
}

namespace {

std::vector<std::string> filesNamedBy(const std::string& path, const std::vector<std::string>& otherFiles,
                                      FolderNames* names) {
    std::vector<std::string> files{path};
    const auto add = [&](const std::string& file) {
        if (!file.empty() && std::find(files.begin(), files.end(), file) == files.end() &&
            (!names || names->mayHave(file)) && isThere(file))
            files.push_back(file);
    };
    for (const char* end : {".aux.xml", ".xml", ".ovr", ".msk", ".msk.ovr", ".vat.dbf", ".vat.cpg", ".vat.CPG", ".stk"})
        add(path + end);
    std::string stem = withoutExtension(path);
    if (!extensionOf(stem).empty() && IsRasterFile(stem)) stem = path;  // a.tif.aux belongs to a.tif, not to a.tif.dm
    if (stem != path) {
        for (const char* end : {".RPB", ".rpb", ".IMD", ".imd", ".rrd", ".aux", "_rpc.txt", "_RPC.TXT", "_gcp.txt",
                                "_GCP.TXT", "_metadata.txt", "_METADATA.TXT"})
            add(stem + end);
        add(worldFileOf(path));
        if (equalNoCase(path.substr(stem.size()), ".mrf"))  // its driver doesn't list the file with the pixels
            for (const std::string_view end : besideMrf) add(stem + std::string(end));
    }
    const std::string folder = splitPath(path).folder;
    for (const std::string& file : otherFiles)
        if (splitPath(file).folder == folder &&
            (file.starts_with(path + ".") || (stem != path && file.starts_with(stem + ".") && !IsRasterFile(file)) ||
             isPixelsOfHeader(path, file)))
            add(file);
    return files;
}

}  // namespace

std::vector<std::string> datasetFiles(const std::string& path, const std::vector<std::string>& others) {
    std::vector<std::string> files = filesNamedBy(path, others, nullptr);
    // A .prj file that is left behind would georeference the next raster with this name. Project files of other
    // programs have the same extension, so the file must contain a reference.
    if (std::string prj = prjFileOf(path); !prj.empty() && std::ranges::count(files, prj) == 0 &&
                                           dataWithPrj(prj).empty() && referenceBeside(path).isKnown())
        files.push_back(std::move(prj));
    return files;
}

std::vector<std::string> filesOfRaster(const std::string& path) {
    return datasetFiles(path, filesListedByFormat(path));
}

namespace {

std::vector<std::string> filesOfOthers(const std::string& path) {
    std::vector<std::string> listedFiles = filesListedByFormat(path);
    const std::vector<std::string> ownFiles = datasetFiles(path, listedFiles);
    std::error_code none;
    std::erase_if(listedFiles, [&](const std::string& file) {
        // The second test finds the raster's own file behind a symbolic link.
        return std::ranges::find(ownFiles, file) != ownFiles.end() || fs::equivalent(file, path, none);
    });
    return listedFiles;
}

// Tells whether files outside of the raster's own hold pixels. Suppliers put texts beside the images of a scene, which
// describe all of them.
bool havePixels(const std::vector<std::string>& otherFiles, const std::string& path) {
    static constexpr std::string_view texts[] = {".txt", ".xml", ".dim", ".imd", ".rpb", ".rpc", ".pvl", ".pass"};
    const auto isText = [](const std::string& file) {
        return std::ranges::any_of(texts, [&](std::string_view extension) { return hasExtension(file, extension); });
    };
    if (otherFiles.empty()) return false;
    return !std::ranges::all_of(otherFiles, isText) ||
           driverOf(path) == "VRT";  // a virtual raster shows files of any kind
}

}  // namespace

bool showsOtherFiles(const std::string& path) { return havePixels(filesOfOthers(path), path); }

std::string companionOf(const std::string& newPath, const std::string& oldPath, const std::string& companion) {
    if (companion.starts_with(oldPath)) return newPath + companion.substr(oldPath.size());
    if (companion == worldFileOf(oldPath)) return worldFileOf(newPath);
    return withoutExtension(newPath) + companion.substr(withoutExtension(oldPath).size());
}

namespace {

void checkLeaves(const std::string& from, const std::string& to) {
    if (!fileExists(from)) fail(STG_E_FILENOTFOUND, "There is no " + from + ".");
    if (splitPath(from).folder != splitPath(to).folder && showsOtherFiles(from))
        fail(E_FAIL, from + " shows other files and wouldn't find them from another folder. It can be saved there.");
}

// Copies rational polynomial coefficients into the raster, if they are in a supplier's text that stays behind.
void keepCoefficients(const std::string& from, const std::string& raster) {
    const std::vector<std::string> others = filesOfOthers(from);
    if (others.empty() || havePixels(others, from)) return;
    const CPLStringList told(CSLDuplicate(openRasterFile(from)->GetMetadata("RPC")));
    if (told.empty()) return;
    changeFile(
        raster,
        {.make = [&](GDALDataset& dataset) { return dataset.SetMetadata(const_cast<char**>(told.List()), "RPC"); },
         .isThere = [&](GDALDataset& dataset) { return CSLCount(dataset.GetMetadata("RPC")) >= told.size(); }});
}

bool canBeRead(const std::string& path) {
    try {
        const DatasetHandle dataset = openRasterFile(path);
        const GdalErrors errors(path);
        double pixel[2];
        for (GDALRasterBand* band : {dataset->GetRasterBand(1), dataset->GetRasterBand(dataset->GetRasterCount())})
            if (band->RasterIO(GF_Read, 0, 0, 1, 1, pixel, 1, 1, GDT_CFloat64, 0, 0, nullptr) != CE_None) return false;
        return !errors.hasError();
    } catch (const Failure&) {
        return false;
    }
}

// Raises E_FAIL when the raster can't be read under its new name, since some headers contain the names of their pixel
// files. `left`: the raster's own files that will lie beside the new one, `newPath`.
void checkFindsPixels(const std::string& oldPath, const std::string& newPath, const std::vector<std::string>& left) {
    const std::vector<std::string> ownFiles = filesOfRaster(oldPath);
    if (fs::is_directory(oldPath) || driverOf(oldPath) == "HFA" || !filesOfOthers(oldPath).empty())
        return;  // ImagineNames changes the names inside of IMAGINE files
    std::vector<std::string> links;
    std::error_code isThere;
    for (const std::string& file : left) {
        const std::string there = joinPath(splitPath(newPath).folder, splitPath(file).name);
        fs::create_symlink(fs::absolute(file), there, isThere);
        if (!isThere) links.push_back(there);
    }
    const std::vector<std::string> listedFiles = filesListedByFormat(newPath);
    const bool finds = canBeRead(newPath) && std::ranges::none_of(listedFiles, [&](const std::string& file) {
                           // If a header contains the absolute path of its pixels, the copy would go on to read the old
                           // ones.
                           return std::ranges::count(ownFiles, file) > std::ranges::count(left, file);
                       });
    for (const std::string& link : links) removeFile(link);
    if (!finds && canBeRead(oldPath))
        fail(E_FAIL, oldPath + " names its files, and wouldn't find them under another name. It can be saved there.");
}

}  // namespace

void copyRasterFiles(const std::string& from, const std::string& to) {
    checkLeaves(from, to);
    const std::vector<std::string> files = filesOfRaster(from);
    SaveFolder save(to);
    for (const std::string& file : files) {
        if (file != from && !mayRead(file)) continue;
        const std::string copy = companionOf(save.path(), from, file);
        if (!fs::is_directory(file)) {
            if (!Database::copyWithJournal(file, copy)) copyFile(file, copy);
            continue;
        }
        std::error_code error;
        fs::copy(file, copy, fs::copy_options::recursive, error);
        if (!error) continue;
        errno = error.value();
        failWithErrno(to, "can't be written");
    }
    for (const std::string& file : files) {
        const std::string copy = companionOf(save.path(), from, file);
        ImagineNames(copy, copy).take(copy);
    }
    const bool isBeside = splitPath(absolutePath(from)).folder == splitPath(withoutDrafts(absolutePath(to))).folder;
    if (splitPath(from).name != splitPath(to).name || !isBeside)
        checkFindsPixels(from, save.path(), isBeside ? files : std::vector<std::string>());
    if (isAuxOutdated(from)) dropAuxStatistics(save.path(), true);  // the copies no longer show which file is older
    keepCoefficients(from, save.path());
    save.publish(false);
}

void moveRasterFiles(const std::string& from, const std::string& to) {
    checkLeaves(from, to);
    if (fileExists(to)) fail(E_FAIL, to + " exists.");
    keepCoefficients(from, from);
    const std::vector<std::string> files = filesOfRaster(from);
    SaveFolder save(to);
    std::vector<std::string> oldFiles;
    std::map<std::string, ImagineNames> names{{to, ImagineNames(from, to)}};
    for (auto file = files.begin() + 1; file != files.end(); ++file) {
        if (companionOf(to, from, *file) == *file) continue;
        if (!isShared(from, *file)) {
            oldFiles.push_back(absolutePath(*file));
            const std::string next = companionOf(to, from, *file);
            names.emplace(next, ImagineNames(*file, next));
        }
        const std::string made = companionOf(save.path(), from, *file);
        std::error_code error;
        fs::create_hard_link(*file, made, error);
        if (error) copyFile(*file, made);
    }
    std::error_code error;
    if (fs::create_hard_link(from, save.path(), error); !error) {
        checkFindsPixels(from, save.path(), {});
        save.keepPlace();
        removeFile(save.path());
    }
    save.publishMoved(from, oldFiles);
    for (const auto& [file, own] : names) own.take(file);
}

void replaceRasterFiles(const std::string& path, const std::string& source) {
    checkLeaves(source, path);
    const PathParts own = splitPath(absolutePath(path)), other = splitPath(absolutePath(source));
    std::error_code none;
    if (own.name == other.name && fs::equivalent(own.folder, other.folder, none))
        fail(E_INVALIDARG, path + " can't take its own place.");
    for (const std::string& file : filesOfRaster(path)) checkMayRead(file);
    SaveFolder save(path, SaveFolder::Others::wait);
    copyRasterFiles(source, save.path());
    save.publish(true);
    removeRasterFiles(source);
}

namespace {

void replaceByDraft(const std::string& path, bool beginsWithCopy,
                    const std::function<void(const std::string& next)>& work) {
    if (IsSubDataset(path)) fail(E_FAIL, path + " is a part of a file, and can't be written anew.");
    std::error_code none;
    const std::string found = fs::canonical(path, none).string();
    const std::string realPath = none ? path : found;  // a symbolic link stays, and leads to the new raster
    const auto stamps = [&] {
        std::vector<FileStamp> all;
        for (const std::string& file : datasetFiles(realPath)) all.push_back(stampOf(file));
        return all;
    };
    SaveFolder save(realPath, SaveFolder::Others::wait);
    const auto patience =
        std::chrono::steady_clock::now() + std::chrono::seconds(5);  // if others write again and again
    for (int turns = 3; turns > 0 || std::chrono::steady_clock::now() < patience; --turns) {
        std::vector<FileStamp> oldStamps;
        {
            const WriteClaim claim(realPath);  // also checks whether this user may write it
            for (const std::string& file : filesOfRaster(realPath)) checkMayRead(file);
            oldStamps = stamps();
            if (beginsWithCopy) {
                copyRasterFiles(realPath, save.path());
                noteCreatedCopy(save.path(), realPath);
            }
        }
        work(save.path());
        const WriteClaim claim(realPath);
        if (stamps() == oldStamps) {
            const WaitingEdits edits(realPath);
            save.publish(true);
            if (realPath != path) dropDerivedCompanions(path);
            return;
        }
        removeRasterFiles(save.path());
    }
    fail(STG_E_ACCESSDENIED, path + " is being written by somebody else.");
}

}  // namespace

void editRasterFiles(const std::string& path, const std::function<void(const std::string& copy)>& edit) {
    replaceByDraft(path, true, edit);
}
void remakeRasterFiles(const std::string& path, const std::function<void(const std::string& made)>& make) {
    replaceByDraft(path, false, make);
}

void removeRasterFiles(const std::string& name) {
    const std::string path = files::gdalName(name);
    if (!isThere(path)) fail(STG_E_FILENOTFOUND, "There is no " + path + ".");
    const bool isFolder = fs::is_directory(path) && !fs::is_symlink(path);
    if (isFolder && !IsVexaGrid(path) && !IsCRF(path) && !IsRasterFile(path)) fail(E_FAIL, path + " is not a raster.");
    std::vector<std::string> files = filesOfRaster(path);
    std::erase_if(files,
                  [&](const std::string& file) { return file != path && (!mayRead(file) || isShared(path, file)); });
    if (isFolder) {
        // The folder is renamed before it is deleted: a half deleted one must never be taken for a raster.
        const std::string doomed = Draft::nameBeside(path);
        renameFile(path, doomed);
        std::error_code error;
        fs::remove_all(doomed, error);
        files.erase(files.begin());
    }
    for (const std::string& file : files) isWholeName(file) ? files::remove(file) : removeFile(file);
}

std::vector<FileStamp> companionsOf(const std::string& path, FolderNames* names) {
    std::vector<FileStamp> stamps;
    if (isWholeName(path) || !fileExists(path)) return stamps;
    for (const std::string& file : filesNamedBy(path, {}, names)) stamps.push_back(BlockStore::stampOf(file));
    stamps.push_back(stampOf(withExtension(path, "hdr")));
    constexpr size_t known = 2;  // the first two are among `stamps` already
    for (const std::string& file : placeFilesOf(path) | std::views::drop(known))
        if ((!names || names->mayHave(file)) && fileExists(file)) stamps.push_back(stampOf(file));
    if (hasExtension(path, ".ers")) stamps.push_back(stampOf(withoutExtension(path)));
    if (!names || names->mayHave(withExtension(path, "prj")))
        if (const std::string prj = prjFileOf(path); !prj.empty()) stamps.push_back(stampOf(prj));
    return stamps;
}

int64_t stampOfAll(const std::vector<FileStamp>& files) {
    uint64_t stamp = 0xCBF29CE484222325;
    for (const FileStamp& file : files)
        for (const uint64_t part :
             {file.size, static_cast<uint64_t>(file.seconds), static_cast<uint64_t>(file.nanoseconds)}) {
            stamp = (stamp ^ part) * 0x9E3779B97F4A7C15;
            stamp ^= stamp >> 32;
        }
    return static_cast<int64_t>(stamp);
}

}  // namespace vexa
