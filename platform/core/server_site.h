// What a process that serves a site for others tells of it. This one doesn't: nobody sets an environment, and whatever
// depends on one takes its ordinary road. A host that serves requests sets it for each thread that handles one.
#pragma once

#include <vexa/containers.h>
#include <vexa/ref.h>

namespace vexa {

// Whether the calling thread works for a site, and with what: "OrgAndUserId", "requestProperties".
bool RunningInServerEnvironment(Ref<IPropertySet>* environment = nullptr);

class ServerEnvironment {  // for as long as it lives
public:
    explicit ServerEnvironment(IPropertySet* environment);
    ~ServerEnvironment();
    ServerEnvironment(const ServerEnvironment&) = delete;
    ServerEnvironment& operator=(const ServerEnvironment&) = delete;

private:
    Ref<IPropertySet> outer_;
};

}  // namespace vexa
