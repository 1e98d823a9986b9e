/*
 * Carries error texts across interface calls, which themselves return just a result code. On the
 * way out, `currentFailure` turns the caught exception into a code and leaves its text in
 * `threadError`; on the calling side, `check` takes that text back and raises it with the code.
 * `GetErrorInfo` and `SetErrorInfo` let hosts read and replace the same per-thread content. Taking
 * the text also empties it, so that it isn't reported again for a later failure.
 */
#include "platform/com/error.h"

#include <vexa/error_code.h>

#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/com/thread_value.h"

namespace vexa {
namespace {

struct ErrorDetails {
    HRESULT code = S_OK;
    std::string text, source, helpFile;
    Guid interfaceId;
};

class ErrorInfo final : public Object<ErrorInfo, IErrorInfo, IErrorCode> {
public:
    explicit ErrorInfo(ErrorDetails story) : story(std::move(story)) {}
    HRESULT GetGUID(Guid* id) override { return give(id, story.interfaceId); }
    HRESULT GetSource(BSTR* out) override { return give(out, story.source); }
    HRESULT GetDescription(BSTR* out) override { return give(out, story.text); }
    HRESULT GetHelpFile(BSTR* out) override { return give(out, story.helpFile); }
    HRESULT GetHelpContext(uint32_t* context) override { return give(context, 0); }
    HRESULT get_Code(HRESULT* code) override { return give(code, story.code); }

    const ErrorDetails story;
};

// The error text is a plain string until a host asks for the error object. An error object of the host takes its place.
struct ErrorText {
    ErrorDetails story;
    Ref<IErrorInfo> hostError;
};
thread_local ThreadValue<ErrorText> threadError;

// Takes the text off the thread, also from an error object that the host has set.
std::string takeText(HRESULT code) {
    if (!threadError.ifMade()) return {};
    const auto [story, given] = std::exchange(*threadError, {});
    Bstr text;
    if (given) given->GetDescription(text.out());
    // The codes must match, or a leftover would explain the wrong failure: a text stored with
    // E_FAIL is dropped when E_POINTER is checked. A host's object is used whatever the code.
    return given ? text.str() : story.code == code ? story.text : std::string();
}

}  // namespace

void setErrorText(HRESULT code, const std::string& text, const ErrorSource& source) noexcept {
    try {
        if (threadError.ifMade()) *threadError = {};
        if (text.empty()) return;
        ErrorDetails& story = threadError->story;
        story = {.code = code, .text = text, .interfaceId = source.interfaceId};
        // Program "P" and class "C" give "P.C", with the quotes as part of the text; without a
        // class it is "P".
        if (source.program)
            story.source = std::string("\"") + source.program + (source.className ? "." : "") +
                           (source.className ? source.className : "") + '"';
        if (source.helpFile) story.helpFile = std::string("\"") + source.helpFile + '"';
    } catch (...) {
        // No memory for the text: the host gets the code alone.
    }
}

HRESULT check(HRESULT result, const char* text) {
    if (!failed(result)) return result;
    // Taken even if `text` replaces it, since the exception now carries the error.
    const std::string left = takeText(result);
    fail(result, text ? text : left);
}

HRESULT currentFailure(const ErrorSource& source) noexcept {
    const auto tell = [&](HRESULT code, const char* text) {
        try {
            // Making the std::string can throw before `setErrorText` is entered, and an exception
            // that left this noexcept function would end the program.
            setErrorText(code, code == E_OUTOFMEMORY && !*text ? "There isn't enough memory." : text, source);
        } catch (...) {}
        return code;
    };
    try {
        // Rethrown to sort it by type. Failure and std::bad_alloc derive from std::exception, so
        // their handlers must come first.
        throw;
    } catch (const Failure& failure) {
        return tell(failure.code(), failure.what());
    } catch (const std::bad_alloc&) {
        return tell(E_OUTOFMEMORY, "");
    } catch (const std::exception& other) {
        return tell(E_FAIL, other.what());
    } catch (...) {
        return tell(E_FAIL, "");
    }
}

HRESULT SetErrorInfo(uint32_t, IErrorInfo* info) {
    return guarded([&] { *threadError = {.story = {}, .hostError = Ref(info)}; });
}

HRESULT GetErrorInfo(uint32_t, IErrorInfo** out) {
    return guarded(out, [&] {
        if (!threadError.ifMade()) return S_FALSE;
        // Emptied by the read: a second call in a row returns S_FALSE and null.
        auto [story, given] = std::exchange(*threadError, {});
        if (!given && !story.text.empty()) given = make<ErrorInfo>(std::move(story));
        *out = given.detach();
        return *out ? S_OK : S_FALSE;
    });
}

}  // namespace vexa
