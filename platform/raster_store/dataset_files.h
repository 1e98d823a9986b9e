// The files that make up a raster: the one that names it, and its companions (georeference, statistics, pyramids,
// tables, descriptions). They are copied, renamed and deleted together, and at no time is one missing: a process that
// is killed leaves the old raster or the new one, at worst with a companion too many.
#pragma once

#include "platform/core/file_stamp.h"

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

namespace vexa {

class FolderNames;

// The raster's own file comes first. `others` are files that the open raster lists as necessary. Those with other names
// or in other folders don't belong to this raster alone, and are left out.
std::vector<std::string> datasetFiles(const std::string& path, const std::vector<std::string>& others = {});
std::vector<std::string> filesOfRaster(const std::string& path);  // opens the raster to ask for `others`
// True if a raster shows pixels of other files, as a virtual raster does. It can't be read from another folder.
bool showsOtherFiles(const std::string& path);

// Stamps of a raster's files, which tell later whether one has changed; empty where they can't detect every change.
// `names` caches folder listings for callers that ask for thousands of rasters.
std::vector<FileStamp> companionsOf(const std::string& path, FolderNames* names = nullptr);
int64_t stampOfAll(const std::vector<FileStamp>& files);  // copies that keep their times have the same stamp

// The name under which a workspace stores the description of a band: a.tif.band2 is described in a.tif.band2.xml.
std::string nameOfBand(const std::string& path, int32_t band);
// "Band_3", which stands for a band that has no name, or shares it with others.
std::string numberedBand(int32_t number);

// The companion's name after the raster is renamed to `newPath`: a.tif.aux.xml becomes b.tif.aux.xml, and a.tfw becomes
// b.tfw.
std::string companionOf(const std::string& newPath, const std::string& oldPath, const std::string& companion);
// True if a companion serves other rasters beside this one as well, because it is named by the stem: a.tif and a.img
// share a.rpb.
bool isShared(const std::string& path, const std::string& companion);
// Raises E_FAIL if a new companion would also be read for another raster, in place of its own: a.bil and a.bip both
// read a.hdr. A companion with the same content may be shared. `companions` has the files to be written, by their
// future names.
void checkCompanions(const std::string& path, const std::map<std::string, std::string>& companions);

// Raises E_FAIL if `path` holds several rasters, or features, and `by`, which is to replace it, holds fewer.
void checkKeepsParts(const std::string& path, const std::string& by);

// The path of the world file, with the first and last letter of the extension: a.tfw for a.tif. It is also a.tfw for
// a.TIF, unless a.TFW exists. Empty without an extension.
std::string worldFileOf(const std::string& path);
// The existing files that formats may read as the raster's world file: a.tfw, a.tifw and a.wld, also in capital letters.
// Other rasters with the same stem may read them, too.
std::vector<std::string> worldFilesOf(const std::string& path);
// All text files from which formats may read the georeference: a.tfw, a.tifw, a.wld, a.hdr, a.tif.hdr, a.sgrd.
std::vector<std::string> placeFilesOf(const std::string& path);

// The first three raise an error and change nothing when the new name is taken or a file can't be written.
void copyRasterFiles(const std::string& from, const std::string& to);
void moveRasterFiles(const std::string& from, const std::string& to);
void replaceRasterFiles(const std::string& path, const std::string& source);  // `source` no longer exists afterwards
void removeRasterFiles(const std::string& path);

// Lets `edit` change a copy, which then replaces the raster. Others can read and write the raster meanwhile. If it was
// written to, `edit` is called again with a new copy.
void editRasterFiles(const std::string& path, const std::function<void(const std::string& copy)>& edit);
// The same, but `make` writes a new raster at the path that it is given.
void remakeRasterFiles(const std::string& path, const std::function<void(const std::string& made)>& make);

}  // namespace vexa
