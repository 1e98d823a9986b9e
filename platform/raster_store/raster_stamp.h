// Tells whether the file behind a raster's name is still the same. The file may be on a disk (also if the name is that
// of a part of it) or on a server. Servers are asked for its date and ETag. GDAL caches what it reads from servers for
// the life of the process; that cache is cleared here when the server reports another file.
#pragma once

#include "platform/core/file_stamp.h"

#include <chrono>
#include <vector>

namespace vexa {

// A server isn't asked again while its answer is younger than `age`. If it doesn't answer, the file counts as
// unchanged. The stamp is all 0 if the file doesn't exist or isn't a file, and has no time if the server gives neither
// date nor ETag.
FileStamp stampOfRaster(const std::string& path, std::chrono::milliseconds age = std::chrono::milliseconds(100));

// Sets the files on servers that a STAC item shows. The item's stamp changes when one of them does.
void noteAssets(const std::string& item, std::vector<std::string> files);

double secondsSince(const FileStamp& change);  // by this computer's clock

// Clears GDAL's cache for a file on a server. It also remembers that a file is missing, and after a single failure it
// would never ask again.
void forgetRemote(const std::string& path);

}  // namespace vexa
