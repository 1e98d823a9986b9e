// Errors are exceptions inside the libraries and result codes at their interfaces; this file converts between them.
// `fail` raises a code with a text for the user; `guarded` wraps the body of every interface operation, so that no
// exception ever leaves one.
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

// Raises a failure code that a called interface returned; success codes, including S_FALSE, are returned. The error
// text is the one given here, or the one that the called object left on the thread. It is removed from the thread,
// since the exception carries it on.
HRESULT check(HRESULT result, const char* text = nullptr);

// The source that an error names beside its text. Hosts read it as "PROGRAM.CLASS" and a help file.
struct ErrorSource {
    const char* program = nullptr;
    const char* className = nullptr;
    const char* helpFile = nullptr;  // null: the class offers no error info of its own
    Guid interfaceId;
};

// Sets the calling thread's error text, which hosts read beside the code. An empty text clears what an earlier failure
// left there.
void setErrorText(HRESULT code, const std::string& text, const ErrorSource& source = {}) noexcept;

// Returns the code of the current exception, and sets the thread's error info to its text. Only for use in a catch
// block.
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

// An operation with one answer, which is empty until the body gives it.
template<class Source, class T, class Body> HRESULT guardedFor(Source&& source, T* answer, Body&& body) noexcept {
    if (!answer) return E_POINTER;
    *answer = {};
    return guardedFor(std::forward<Source>(source), std::forward<Body>(body));
}

// The body of an interface operation: `return guarded([&] { ...; });`, or with a body that returns its own HRESULT.
// With an answer, `return guarded(answer, [&] { ...; });`, a missing pointer is E_POINTER.
template<class... Work> HRESULT guarded(Work&&... work) noexcept {
    return guardedFor([] { return ErrorSource{}; }, std::forward<Work>(work)...);
}

}  // namespace vexa
