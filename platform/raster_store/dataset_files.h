// The files that make up one raster on the disk: the one that it is named by, and its companions (georeference,
// statistics, pyramids, tables, descriptions). They are copied, renamed and removed together. At no moment of that is
// anything missing: a killed process leaves the old raster or the new one, at worst with a companion too many.
#pragma once

#include "platform/core/file_stamp.h"

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

namespace vexa {

class FolderNames;

// The raster itself first. `others`: files that its format needs beside it, as the open raster told; those of other
// names or in other folders belong to somebody else and are left out.
std::vector<std::string> datasetFiles(const std::string& path, const std::vector<std::string>& others = {});
std::vector<std::string> filesOfRaster(const std::string& path);  // opens it to ask
// Whether it shows pixels of files that aren't its own, as a virtual raster does: it can't be read from another folder.
bool showsOtherFiles(const std::string& path);

// Of a raster's files, to see later whether one has changed; none where these don't tell all. `names` spares those who ask for
// thousands most looks at the disk.
std::vector<FileStamp> companionsOf(const std::string& path, FolderNames* names = nullptr);
int64_t stampOfAll(const std::vector<FileStamp>& files);  // copies that keep their times have it, too

// By which a workspace keeps what describes a band: a.tif.band2 has the description a.tif.band2.xml.
std::string nameOfBand(const std::string& path, int32_t band);

// Where a companion belongs when the raster is called `newPath`: a.tif.aux.xml becomes b.tif.aux.xml,
// a.tfw becomes b.tfw.
std::string companionOf(const std::string& newPath, const std::string& oldPath, const std::string& companion);
// Companions that are named by the stem may serve other rasters beside this one, too: a.tif and a.img share a.rpb.
bool isShared(const std::string& path, const std::string& companion);
// Raises E_FAIL where another raster would read new ones in place of its own: a.bil and a.bip both know a.hdr. What says
// the same is shared. `companions`: the files to come, by the names that they will have.
void checkCompanions(const std::string& path, const std::map<std::string, std::string>& companions);

// With the first and the last letter of the extension: a.tfw for a.tif, and for a.TIF unless there is an a.TFW; empty without an
// extension.
std::string worldFileOf(const std::string& path);
// All that formats may read the place from, in texts that people correct: a.tfw, a.tifw, a.wld, a.hdr, a.tif.hdr, a.sgrd.
std::vector<std::string> placeFilesOf(const std::string& path);

// All three raise an error and leave everything as it was when the new name is taken or a file can't be written.
void copyRasterFiles(const std::string& from, const std::string& to);
void moveRasterFiles(const std::string& from, const std::string& to);
void replaceRasterFiles(const std::string& path, const std::string& by);  // which goes
void removeRasterFiles(const std::string& path);

// Lets `edit` change a copy, which then takes the raster's place. Nobody has to wait that long to read or write the
// raster: when somebody wrote, `edit` is asked again, with a copy that has it.
void editRasterFiles(const std::string& path, const std::function<void(const std::string& copy)>& edit);
// The same with a raster that `make` writes anew under the name that it is given.
void remakeRasterFiles(const std::string& path, const std::function<void(const std::string& made)>& make);

}  // namespace vexa
