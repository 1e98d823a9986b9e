/*
 * Runs an adjustment as a job of a web processing service. The description is uploaded first,
 * because the job is submitted with the id that the upload returns. Then the job's state is asked
 * for until it ends, and on success two more requests lead to the solution file. A missing id,
 * state or address raises an error at the step where it is noticed.
 */
#include "registration/adjustment/remote_engine.h"

#include "platform/com/error.h"
#include "platform/com/text.h"
#include "platform/core/json.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/raster_store/web_request.h"

#include <nlohmann/json.hpp>

namespace vexa {
namespace {

using namespace std::chrono_literals;

Json requestJson(const WebRequest& request, RasterStatusHelper& status) {
    Json answer = parseJson(fetch(request, status));
    if (!answer.is_object()) fail(E_FAIL, request.url + " gives an answer that isn't understood.");
    return answer;
}

std::string requiredText(std::string text, const char* what) {
    if (text.empty()) fail(E_FAIL, std::string("The service's answer has no ") + what + ".");
    return text;
}

// Raises the first error message that has a description, and a bare E_FAIL when the job gives
// none.
[[noreturn]] void failAs(const Json& job) {
    for (const Json& message : listIn(job, "messages"))
        if (equalNoCase(textIn(message, "type"), "vexaJobMessageTypeError") && !textIn(message, "description").empty())
            fail(E_FAIL, textIn(message, "description"));
    fail(E_FAIL);
}

}  // namespace

void runRemoteEngine(const AdjustmentEngine& engine, const std::string& description, const std::string& solution,
                     const std::optional<std::string>& options, RasterStatusHelper& status) {
    constexpr std::string_view services = "/rest/services", server = "/GPServer";
    const size_t from = engine.path.find(services), to = engine.path.find(server);
    // There must be a service name between the two parts, in this order. An address with
    // "/rest/services/GPServer" fails, as nothing stands between them.
    if (from == std::string::npos || to == std::string::npos || to <= from + services.size())
        fail(E_INVALIDARG, engine.path + " isn't the address of a processing service.");
    // Uploads belong to the whole service, but jobs to one task of it. For
    // ".../Tools/Adjust/GPServer/Adjust" this keeps ".../Tools/Adjust/GPServer".
    const std::string service = engine.path.substr(0, to + server.size());
    const std::pair<std::string, std::string> asJson{"f", "json"};

    const Json sent = requestJson({service + "/uploads/upload", {asJson}, description}, status);
    const std::string item = requiredText(textIn(objectIn(sent, "item"), "itemID"), "id for the description");
    std::vector<std::pair<std::string, std::string>> form{
        asJson, {"name", engine.name}, {"bai", Json{{"itemID", item}}.dump()}};
    if (options) form.emplace_back("options", *options);
    const std::string job =
        engine.path + "/jobs/" +
        requiredText(textIn(requestJson({engine.path + "/submitJob", form}, status), "jobId"), "job");
    status.FireMessage(messageText(message::adjustingBlock));
    for (;;) {
        const Json now = requestJson({job, {asJson}}, status);
        const std::string state = requiredText(textIn(now, "jobStatus"), "state of the job");
        if (state == "vexaJobCancelled") fail(E_ABORT, "The job was cancelled at the service.");
        if (state == "vexaJobFailed" || state == "vexaJobDeleted" || state == "vexaJobTimedOut") failAs(now);
        if (state == "vexaJobSucceeded") {
            // The job only names a path relative to itself. Asking there gives the address of the
            // file.
            const std::string result =
                requiredText(textIn(objectIn(objectIn(now, "results"), "bao"), "paramUrl"), "result");
            const Json place = requestJson({job + "/" + result, {asJson}}, status);
            return fetchFile({requiredText(textIn(objectIn(place, "value"), "url"), "address of the solution")},
                             solution, status);
        }
        // Waits 2 seconds between requests in 40 short steps, so that a cancellation is noticed
        // within about 50 ms. A state not handled above counts as still running.
        for (auto waited = 0ms; waited < 2s; waited += 50ms) {
            if (status.IsCancelled()) fail(E_CANCELLED, "The adjustment was stopped.");
            std::this_thread::sleep_for(50ms);
        }
    }
}

}  // namespace vexa
