// Tells whether the file behind a raster's name is still the one that it was: one on the disk, also where the name is that of
// a part of it, or one on a server. Servers are asked for the date and the mark that they give; GDAL keeps what it has read
// from them for the whole process, and forgets it here as soon as they tell of another file.
#pragma once

#include "platform/core/file_stamp.h"

#include <chrono>
#include <vector>

namespace vexa {

// A server isn't asked again while its answer is younger than `age`, and one that doesn't answer has the file that it had.
// All 0 for what isn't there, or isn't a file; no time where a server gives neither date nor mark.
FileStamp stampOfRaster(const std::string& path, std::chrono::milliseconds age = std::chrono::milliseconds(100));

// An item of a catalog on the web shows these files on servers: it is another one when one of those that are in use is.
void noteAssets(const std::string& item, std::vector<std::string> files);

// What GDAL has read of a file on a server, and that there was none: after a single failure it would ask no more.
void forgetRemote(const std::string& path);

}  // namespace vexa
