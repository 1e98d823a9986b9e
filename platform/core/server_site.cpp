#include "platform/core/server_site.h"

namespace vexa {
namespace {

thread_local IPropertySet* current = nullptr;  // held by the ServerEnvironment

}  // namespace

bool RunningInServerEnvironment(Ref<IPropertySet>* environment) {
    if (environment) *environment = Ref(current);
    return current != nullptr;
}

ServerEnvironment::ServerEnvironment(IPropertySet* environment) : outer_(Ref<IPropertySet>::attach(current)) {
    if (environment) environment->AddRef();
    current = environment;
}
ServerEnvironment::~ServerEnvironment() {
    if (current) current->Release();
    current = outer_.detach();
}

}  // namespace vexa
