// Keeps threads from reading one file through the same GDAL dataset.
//
// Scenes that are delivered in tiles, lists of images and virtual rasters open the files that they show when these are
// first read. GDAL opens each file once for a thread, and shares it among all rasters that the thread has opened. But
// here rasters pass from thread to thread (HandlePool). Two of them would then read the file at once: pixels are wrong,
// or the process crashes.
//
// So each raster gets a number, and GDAL takes the calling thread for the one with this number as long as an object of
// this class lives. It has to live whenever the raster is opened or used. GDAL does the same in its own threads, but
// doesn't export the function for it.
#pragma once

#include <cpl_port.h>

namespace vexa {

class PretendedThread {
public:
    explicit PretendedThread(GIntBig number);
    ~PretendedThread();
    PretendedThread(const PretendedThread&) = delete;

    static GIntBig newNumber();  // not that of any thread

private:
    const GIntBig oldNumber_;
};

}  // namespace vexa
