/*
 * Assigns graphics processors by writing the number of a claimed one into a copy of the raster's
 * name. onOwnGpu asks deviceFor, which returns the processor that the thread already holds for the
 * job or claims the first free one by its lock file. The claims are kept in a list of the thread,
 * so releaseGpus must run on the thread that made them, and before it ends if its processors are
 * to become free.
 */
#include "command/gpu_claims.h"

#include <vexa/function_raster.h>

#include "platform/core/file.h"
#include "platform/core/gpu.h"
#include "platform/core/record.h"
#include "platform/core/scratch.h"
#include "platform/core/server_site.h"
#include "platform/core/trace.h"
#include "platform/function_rasters/foreach_dataset.h"

#include <optional>
#include <unistd.h>

namespace vexa {
namespace {

constexpr uint64_t tooSmall = 0x7FFFFFFF;  // bytes of memory; a smaller processor is skipped

// Owns the locks: a processor stays taken as long as its claim is in the list.
struct Claim {
    std::string instance;
    int32_t device;
    FileLock lock;
    std::optional<FileLock> process;  // shows the site's administrator which process has the processor
};
// A plain pointer without a destructor, because the library may already be unloaded when the thread ends.
thread_local std::vector<Claim>* claims = nullptr;

int32_t deviceFor(const std::string& instance, int32_t count) {
    if (claims)
        for (const Claim& claim : *claims)
            if (claim.instance == instance) return claim.device;
    // The name becomes part of the lock file's path, and a separator could lead out of the
    // temporary folder.
    if (instance.find_first_of("/\\") != std::string::npos)
        fail(E_INVALIDARG, "\"GpuInstance\" is no part of a file name.");

    const std::vector<uint64_t> memory = gpuMemory();
    for (int32_t i = 0; i < count && static_cast<size_t>(i) < memory.size(); ++i) {
        // Exactly 0x7FFFFFFF bytes are still too few; 0x80000000 are enough.
        if (memory[static_cast<size_t>(i)] <= tooSmall) continue;
        FileLock lock(temporaryPath(instance + "__gpuid__" + std::to_string(i)), FileLock::claimed);
        // Another worker has it, so the next one is tried.
        if (!lock) continue;
        Claim claim{instance, i, std::move(lock), std::nullopt};
        if (RunningInServerEnvironment())
            claim.process.emplace(temporaryPath(instance + "__pid__" + std::to_string(::getpid())), FileLock::claimed);
        if (!claims) claims = new std::vector<Claim>();
        claims->push_back(std::move(claim));
        return i;
    }
    fail(E_UNEXPECTED, "All graphics processors are taken.");
}

}  // namespace

Ref<IName> onOwnGpu(const Ref<IName>& name, const Args& args) {
    const Variant instance = args.value("GpuInstance");
    const int32_t count = args.number("nGpus", 0);
    if (!name.query<IFunctionRasterName>() || instance.type() != VT_BSTR || instance.text().empty() || count == 0)
        return name;
    try {
        // The caller's name stays untouched, so that it can be returned unchanged if a later step
        // fails.
        const Ref<IName> nameCopy = copyOf(name);
        Ref<IFunctionTemplate> chain;
        Ref<IRasterFunctionArguments> arguments;
        check(nameCopy.query<IFunctionRasterName>()->get_Template(chain.out()));
        if (chain) check(chain->get_Arguments(arguments.out()));
        if (!arguments) fail(E_UNEXPECTED, "The function has no arguments.");
        check(arguments->PutValue(Bstr("Device"), Variant(deviceFor(instance.text(), count))));
        return nameCopy;
    } catch (const Failure& failure) {
        if (traces(1)) writeTrace("RasterCommander", "Failed to assign GPU id. " + failure.text());
        return name;
    }
}

bool withoutGpus(IName* raster) {
    struct Search final : ForeachOperator {
        HRESULT Operate(IUnknown* node) override {
            const auto arguments = queryAs<IRasterFunctionArguments>(node);
            Variant device;
            if (!arguments || arguments->GetValue(Bstr("Device"), device.out()) != S_OK) return S_OK;
            // A device of -1 counts as none, so a second search over the same chain finds nothing
            // to change.
            if (device.type() != VT_I4 || device.as<int32_t>() < 0) return S_OK;
            hasChanged = true;
            return arguments->PutValue(Bstr("Device"), Variant(-1));
        }
        bool hasChanged = false;
    } search;
    check(ForeachDatasetName(raster, search));
    return search.hasChanged;
}

void releaseGpus(std::string_view instance) {
    if (!claims) return;
    std::erase_if(*claims, [&](const Claim& claim) { return instance.empty() || claim.instance == instance; });
    // The pointer is null again afterwards, and the next claim of the thread starts a new list.
    if (claims->empty()) delete std::exchange(claims, nullptr);
}

}  // namespace vexa
