/*
 * Keeps the memory sizes behind a mutex, so that one thread can set them while others get copies.
 */
#include "platform/core/gpu.h"

#include "platform/core/test_gpu.h"

#include <mutex>

namespace vexa {
namespace {

std::mutex mutex;
std::vector<uint64_t> memorySizes;

}  // namespace

std::vector<uint64_t> gpuMemory() {
    const std::lock_guard lock(mutex);
    return memorySizes;
}
void setGpuMemory(std::vector<uint64_t> bytes) {
    const std::lock_guard lock(mutex);
    memorySizes.swap(bytes);
}

}  // namespace vexa
