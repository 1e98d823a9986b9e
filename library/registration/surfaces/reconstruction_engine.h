// Loads the library "zn", which reconstructs scenes from photos. It is a foreign library with a C interface, and looked
// for beside this one first.
//
//     zn::Engine engine(folder, [](const zn::LogMsg& message) { ... });
//     engine.Process(zn::ResolveVsiPath(task), [](double done) { ... });   // returns when it is done
//
// Other threads may call Cancel meanwhile; the work then ends with ProcessingCancelled. Exceptions in the caller's
// functions don't stop the engine, which only learns that they failed. The library is never unloaded, as threads of its
// own may go on.
#pragma once

#include <vexa/containers.h>

#include "platform/com/error.h"

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vexa::zn {

struct LogMsg {
    int64_t time;  // in units of 100 nanoseconds, from the engine's own beginning
    int32_t level;
    std::optional<Guid> id;
    std::string text;
};
using Log = std::function<void(const LogMsg& message)>;

struct ProcessingCancelled : Failure {
    ProcessingCancelled() : Failure(E_ABORT, "Processing cancelled") {}
};

// A place in a store, such as "/vsis3/bucket/", and the path in there. Other paths have no prefix.
struct VsiPath {
    std::string prefix, path;
    bool operator==(const VsiPath&) const = default;
};
VsiPath ParseVsiPath(const std::string& path);
VsiPath ResolveVsiPath(const std::string& path);  // also knows the names that stores have elsewhere
std::string ToEnginePath(const VsiPath& path);

class Engine {
public:
    explicit Engine(const std::string& folder = {}, Log log = {});
    ~Engine();
    Engine(const Engine&) = delete;

    void SetProjectionEngineDataHomes(std::span<const std::string> folders);
    void SetDeepLearningEnvironment(const std::string& folder);
    void SetProcessingDirectory(const std::string& folder);
    void SetVsiPathOptions(const VsiPath& place, const std::map<std::string, std::string>& options);
    // `credentials` holds a property set for each path, with the options for access to it.
    HRESULT ApplyVsiCredentials(IPropertySet* credentials);
    void Process(const VsiPath& task, const std::function<void(double done)>& progress = {});
    void Cancel();

private:
    struct Library;
    void CheckResult(int32_t status) const;

    const std::unique_ptr<const Library> library_;
    const Log log_;
    void* handle_ = nullptr;
};

}  // namespace vexa::zn
