/*
 * Sends a web request through GDAL's HTTP client and returns the answer as a string or stores it
 * in a file. Both ways share one routine that checks the URL and token, builds the options and
 * turns a failed transfer into an error. They differ in the callback that receives the data piece
 * by piece: by accepting fewer bytes than it was given, it ends the transfer.
 */
#include "platform/raster_store/web_request.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/core/draft.h"
#include "platform/core/file.h"
#include "platform/core/progress.h"
#include "platform/raster_store/gdal.h"

#include <cpl_http.h>
#include <cpl_string.h>

#include <cctype>
#include <cstdio>
#include <memory>

namespace vexa {

// Works byte by byte, so a UTF-8 "é" becomes "%C3%A9", and a blank becomes "%20" rather than "+".
std::string inUrl(std::string_view text) {
    constexpr std::string_view plain = "-._~", digits = "0123456789ABCDEF";
    std::string safe;
    for (const char c : text) {
        const auto byte = static_cast<unsigned char>(c);
        // Bytes from 0x80 on are excluded first, because isalnum may accept them in some locales.
        if ((byte < 0x80 && std::isalnum(byte)) || plain.find(c) != std::string_view::npos) safe += c;
        else safe += {'%', digits[byte >> 4], digits[byte & 15]};
    }
    return safe;
}

namespace {

void fetchTo(const WebRequest& request, RasterStatusHelper& status, CPLHTTPFetchWriteFunc write, void* target) {
    if (!request.url.starts_with("http://") && !request.url.starts_with("https://"))
        fail(E_INVALIDARG, "Services are asked by http and https alone, not by " + request.url + ".");
    setUpGdal();  // also sets the timeouts
    const GdalErrors errors(request.url);
    CPLStringList options;
    if (request.file.empty()) {  // GDAL's multipart forms would begin with an unnamed part
        std::string text;
        for (const auto& [name, value] : request.form)
            text += (text.empty() ? "" : "&") + inUrl(name) + "=" + inUrl(value);
        if (!text.empty()) options.SetNameValue("POSTFIELDS", text.c_str());
    } else {
        options.SetNameValue("FORM_FILE_PATH", request.file.c_str());
        options.SetNameValue("FORM_FILE_NAME", "file");
        for (size_t i = 0; i < request.form.size(); ++i) {
            options.SetNameValue(("FORM_KEY_" + numberText(i)).c_str(), request.form[i].first.c_str());
            options.SetNameValue(("FORM_VALUE_" + numberText(i)).c_str(), request.form[i].second.c_str());
        }
        if (!request.form.empty()) options.SetNameValue("FORM_ITEM_COUNT", numberText(request.form.size()).c_str());
    }
    // A line break would end the header below and begin another one.
    if (request.token.find_first_of("\r\n") != std::string::npos) fail(E_INVALIDARG, "The token has several lines.");
    if (!request.token.empty()) options.SetNameValue("HEADERS", ("Authorization: Bearer " + request.token).c_str());
    // Returning 0 makes GDAL stop the transfer.
    const auto goesOn = [](double, const char*, void* asked) -> int {
        return !static_cast<RasterStatusHelper*>(asked)->IsCancelled();
    };
    const std::unique_ptr<CPLHTTPResult, decltype(&CPLHTTPDestroyResult)> answer(
        CPLHTTPFetchEx(request.url.c_str(), options.List(), goesOn, &status, write, target), CPLHTTPDestroyResult);
    // Asked first, because a cancelled transfer also ends with an error, which would be reported
    // as E_FAIL.
    if (status.IsCancelled()) fail(E_CANCELLED, "The request was stopped.");
    if (!answer || answer->nStatus != 0 || answer->pszErrBuf)
        fail(E_FAIL, request.url + " can't be read: " +
                         (answer && answer->pszErrBuf ? answer->pszErrBuf : "there is no answer") + ".");
}

}  // namespace

std::string fetch(const WebRequest& request, RasterStatusHelper& status) {
    struct Answer {
        std::string text;
        const size_t maxSize;
        bool isTooLong = false;
    } answer{{}, request.maxSize};
    try {
        fetchTo(
            request, status,
            [](void* data, size_t size, size_t count, void* to) -> size_t {
                auto& [text, most, isTooLong] = *static_cast<Answer*>(to);
                // The text never exceeds `most`, so the subtraction can't wrap around, as a sum of
                // sizes could. With a limit of 10 and 8 bytes stored, a piece of 3 is refused,
                // since 3 > 2.
                isTooLong = size * count > most - text.size();
                if (isTooLong) return 0;
                text.append(static_cast<const char*>(data), size * count);
                return size * count;
            },
            &answer);
    } catch (const Failure&) {
        // The refused piece only shows up as a general write error, so the flag supplies the real
        // reason.
        if (answer.isTooLong) fail(E_FAIL, request.url + " answers with too much.");
        throw;
    }
    // A member isn't moved implicitly on return, so without std::move the text would be copied.
    return std::move(answer.text);
}

void fetchFile(const WebRequest& request, const std::string& path, RasterStatusHelper& status) {
    const Draft draft = Draft::fileFor(path);
    std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(draft.path().c_str(), "wbe"), std::fclose);
    if (!file) failWithErrno(path, "can't be written");
    fetchTo(
        request, status,
        [](void* data, size_t size, size_t count, void* to) {
            // fwrite counts items, but bytes are expected. A full disk gives a smaller number,
            // which ends the transfer.
            return size * std::fwrite(data, size, count, static_cast<std::FILE*>(to));
        },
        file.get());
    // Closing writes out what is still buffered, so a full disk may be noticed only here. It must
    // succeed before the rename, or `path` could get an incomplete file. release() prevents a
    // second fclose.
    if (std::fclose(file.release()) != 0) failWithErrno(path, "can't be written");
    renameFile(draft.path(), path);
}

}  // namespace vexa
