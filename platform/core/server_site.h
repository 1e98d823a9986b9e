// The environment in which a server process handles requests for a site. This system sets none itself, and classes that
// depend on one work as on a desktop. A host that serves requests sets the environment for each thread that handles
// one.
#pragma once

#include <vexa/containers.h>
#include <vexa/ref.h>

namespace vexa {

// Whether the calling thread handles a request for a site, and its properties: "OrgAndUserId", "requestProperties".
bool RunningInServerEnvironment(Ref<IPropertySet>* environment = nullptr);

class ServerEnvironment {  // sets the environment of this thread while the object lives
public:
    explicit ServerEnvironment(IPropertySet* environment);
    ~ServerEnvironment();
    ServerEnvironment(const ServerEnvironment&) = delete;
    ServerEnvironment& operator=(const ServerEnvironment&) = delete;

private:
    Ref<IPropertySet> outerEnvironment_;
};

}  // namespace vexa
