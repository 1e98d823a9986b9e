// Repairs GDAL's thread pool after a fork. The threads exist only in the parent process, but the list of them is
// copied. Code that compresses or decompresses blocks in the new process would wait for them forever, including the
// host's own use of GDAL.
#pragma once

namespace vexa {

void noteThreads(bool any);  // call it before a fork; `any`: GDAL has started threads
void replaceThreads();       // call it in the new process: GDAL gets an empty pool, and starts new threads on demand

}  // namespace vexa
