// Empties GDAL's cache while GDAL copies a raster to a plain, IMAGINE or PCIDSK file. GDAL would leave all blocks there until
// all threads have filled the cache. From then on, each new block of any thread is searched a place among thousands of small
// blocks that belong to others: three copies at once took 50 times as long as one.
#pragma once

#include "platform/raster_store/gdal.h"

#include <string>

namespace vexa {

// The file at `path`, which GDAL makes in this thread while the object lives.
class CopiedFile {
public:
    explicit CopiedFile(std::string path);
    ~CopiedFile();
    CopiedFile(const CopiedFile&) = delete;

    // For GDAL's calls that tell the progress, from 0 to 1: the file is complete up to there. False after an error.
    bool writeBlocks(double done);

private:
    const std::string path_;
    double written_ = 0;
};

void noteCopiedFiles();  // call it when GDAL's drivers are registered

}  // namespace vexa
