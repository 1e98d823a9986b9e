// Limits the recursion by which objects that hold objects are read and written, as files from outside could make it
// overflow the stack. The limit of 256 levels lets chains of sixty function rasters through, which need 400 kB of
// stack. Malicious documents could need 2 MB; a thread with a smaller stack refuses them earlier.
#pragma once

namespace vexa {

class DepthGuard {
public:
    DepthGuard();  // raises E_FAIL at the limit
    ~DepthGuard();
    DepthGuard(const DepthGuard&) = delete;
    DepthGuard& operator=(const DepthGuard&) = delete;
};

}  // namespace vexa
