/*
 * Keeps one current property set per thread; each ServerEnvironment saves the outer one and
 * restores it at its end, so nested objects must end in reverse order, on the thread that made
 * them.
 */
#include "platform/core/server_site.h"

namespace vexa {
namespace {

thread_local IPropertySet* currentEnvironment = nullptr;  // held by the ServerEnvironment

}  // namespace

bool RunningInServerEnvironment(Ref<IPropertySet>* environment) {
    if (environment) *environment = Ref(currentEnvironment);
    return currentEnvironment != nullptr;
}

ServerEnvironment::ServerEnvironment(IPropertySet* environment)
    : outerEnvironment_(Ref<IPropertySet>::attach(currentEnvironment)) {
    // This reference belongs to the raw pointer until the destructor releases it. A null
    // environment hides the outer one meanwhile.
    if (environment) environment->AddRef();
    currentEnvironment = environment;
}
ServerEnvironment::~ServerEnvironment() {
    if (currentEnvironment) currentEnvironment->Release();
    currentEnvironment = outerEnvironment_.detach();
}

}  // namespace vexa
