// Errors are exceptions inside the libraries and result codes at their interfaces; this is where the one becomes the
// other. `fail` raises a code with a text for the person who reads it; `guarded` wraps the body of every interface
// operation, so that no exception ever leaves one.
#pragma once

#include <vexa/types.h>

#include <exception>
#include <new>
#include <string>
#include <type_traits>
#include <utility>

namespace vexa {

class Failure : public std::exception {
public:
    explicit Failure(HRESULT code, std::string text = {}) : code_(code), text_(std::move(text)) {}
    HRESULT code() const { return code_; }
    const std::string& text() const { return text_; }
    const char* what() const noexcept override { return text_.c_str(); }

private:
    HRESULT code_;
    std::string text_;
};

[[noreturn]] inline void fail(HRESULT code, std::string text = {}) { throw Failure(code, std::move(text)); }

// Raises a failure code that a called interface answered, with the text that the called object left for it unless one
// is given here; success codes (also S_FALSE) pass through. The text is taken off the thread: who catches the failure
// has dealt with it.
HRESULT check(HRESULT result, const char* text = nullptr);

// Who tells of an error, beside its text. The host reads the source as "PROGRAM.CLASS" and the help file, both in
// quotes.
struct ErrorSource {
    const char* program = nullptr;
    const char* className = nullptr;
    const char* helpFile = nullptr;  // null: the class offers no error info of its own
    Guid interfaceId;
};

// Puts a text on the calling thread for the host to read beside the code; an empty text clears what an earlier failure
// left there, so that nobody reads an old story.
void setErrorText(HRESULT code, const std::string& text, const ErrorSource& source = {}) noexcept;

// The code of the exception that is being handled; its text goes to the thread's error info.
HRESULT currentFailure(const ErrorSource& source = {}) noexcept;

template<class Source, class Body> HRESULT guardedFor(Source&& source, Body&& body) noexcept {
    try {
        if constexpr (std::is_void_v<decltype(body())>) {
            body();
            return S_OK;
        } else {
            return body();
        }
    } catch (...) {
        return currentFailure(source());
    }
}

// The body of an interface operation: `return guarded([&] { ...; });`, or with a body that returns its own HRESULT.
template<class Body> HRESULT guarded(Body&& body) noexcept {
    return guardedFor([] { return ErrorSource{}; }, std::forward<Body>(body));
}

}  // namespace vexa
