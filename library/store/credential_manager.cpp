// CredentialManager: tokens for web resources. They are kept in the thread's memory only, and are never stored or
// logged.
#include <vexa/transfer.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/variant.h"
#include "store/url_prefix.h"

#include <algorithm>
#include <vector>

namespace vexa {
namespace {

HRESULT textOf(IJSONObject& credential, const char* name, BSTR* value) {
    VARIANT_BOOL found = VARIANT_FALSE;
    check(credential.GetString(Bstr(name), value, &found));
    return found ? S_OK : S_FALSE;
}

class CredentialManager final : public Object<CredentialManager, ICredentialManager2> {
public:
    static constexpr Guid clsid = classes::CredentialManager;
    static constexpr auto className = "CredentialManager";
    static constexpr bool raisesErrors = true;
    static constexpr bool perThread = true;

    HRESULT get_Count(int32_t* count) override { return give(count, static_cast<int32_t>(credentials_.size())); }

    HRESULT Add(VARIANT credential) override {
        return guarded([&] {
            const Variant given(credential);
            Ref<IJSONObject> object = given.object<IJSONObject>();
            if (given.type() == VT_BSTR) {
                object = create<IJSONObject>(classes::JSONObject);
                if (failed(object->ParseString(given.get().text)))
                    fail(E_INVALIDARG, "The credential is no JSON object.");
            }
            Bstr url;
            if (!object || textOf(*object, "url", url.out()) != S_OK)
                fail(E_INVALIDARG, "A credential is a JSON object with a \"url\".");
            const auto same = std::ranges::find_if(
                credentials_, [&](const Credential& old) { return equalNoCase(old.url, url.str()); });
            if (same == credentials_.end()) credentials_.push_back({url.str(), object});
            else same->object = object;
        });
    }

    HRESULT GetCredential(BSTR url, BSTR* token, BSTR* referer) override {
        if (!token || !referer) return E_POINTER;
        *token = *referer = nullptr;
        return guarded([&] {
            Ref<IJSONObject> found;
            if (const HRESULT answer = Find(url, found.out()); answer != S_OK) return answer;
            const HRESULT hasToken = textOf(*found, "token", token);
            return hasToken == S_OK ? textOf(*found, "referer", referer) : hasToken;
        });
    }

    HRESULT Clear() override {
        credentials_.clear();
        return S_OK;
    }

    HRESULT Find(BSTR url, IJSONObject** credential) override {
        if (!credential) return E_POINTER;
        return guarded([&] {
            const std::string wanted = bstrToUtf8(url);
            if (wanted.empty()) return E_INVALIDARG;
            for (const Credential& one : credentials_)
                if (liesBelow(wanted, one.url)) return give(credential, one.object);
            return S_FALSE;
        });
    }

private:
    struct Credential {
        std::string url;
        Ref<IJSONObject> object;
    };
    std::vector<Credential> credentials_;
};
REGISTER_CLASS(CredentialManager);

}  // namespace
}  // namespace vexa
