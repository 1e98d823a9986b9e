// A request to a worker of a site, and its response, for tests.
#pragma once

#include <vexa/command_messages.h>

#include "platform/com/give.h"
#include "platform/com/object.h"

#include <string>

namespace vexa {

// One object implements both sides, so a test can use the same class to fill a request's body and
// to look at what a handler put into a response.
class [[gnu::visibility("hidden")]] Message final : public Object<Message, IDCRequest, IDCResponse> {
public:
    HRESULT get_ID(BSTR * id) override { return give(id, std::string_view("r7")); }
    HRESULT put_ID(BSTR) override { return E_NOTIMPL; }
    HRESULT get_Body(IStream * *out) override { return give(out, body); }
    HRESULT putref_Body(IStream * stream) override { return body = Ref(stream), S_OK; }
    HRESULT get_Succeeded(int32_t * out) override { return give(out, successCount); }
    HRESULT put_Succeeded(int32_t value) override { return successCount = value, S_OK; }
    // Copies the bytes of the body, which must be a stream that offers IBlobStream.
    std::string text() const {
        const uint8_t* bytes = nullptr;
        uint32_t count = 0;
        check(body.query<IBlobStream>()->GetBuffer(&bytes, &count));
        return {reinterpret_cast<const char*>(bytes), count};
    }
    Ref<IStream> body;
    // Stays -1 until a handler sets a count, which tells "not set" from zero.
    int32_t successCount = -1;
};

}  // namespace vexa
