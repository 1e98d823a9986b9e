// GDAL's threads stay with the parent of a forked process, but not GDAL's list of them: whoever packs or unpacks on threads there
// would wait for them for ever, the host's own GDAL as well.
#pragma once

namespace vexa {

void noteThreads(bool any);  // before a fork: whether GDAL has made some
void replaceThreads();       // in the new process: GDAL has none, and makes others when it needs them

}  // namespace vexa
