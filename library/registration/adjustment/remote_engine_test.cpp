/*
 * Plays a processing service on a local test server and runs an engine against it through the
 * engine manager. The handler answers by the end of the path and records each path, while the
 * variables for state and file let later runs meet other outcomes with the same handler.
 */
#include "registration/adjustment/engines.h"

#include "platform/com/attach.h"
#include "platform/com/text.h"
#include "platform/core/compress.h"
#include "platform/core/file.h"
#include "platform/core/test_service.h"
#include "platform/raster_store/test_folder.h"

namespace vexa {
namespace {

const Attached attached;

class RemoteEngine : public TestFolder {};

TEST_F(RemoteEngine, IsAJobOfAService) {
    std::vector<std::string> asked;
    std::string state = "vexaJobSucceeded", file = "/solution", self;
    TestService service([&](const std::string& path, const std::string& request) -> std::string {
        asked.push_back(path);
        // An id is given only if the upload holds the two bytes that begin gzip data. Otherwise
        // the empty answer makes the run fail.
        if (path.ends_with("/uploads/upload"))
            return request.find("\x1F\x8B") == std::string::npos ? "{}" : R"({"item": {"itemID": "i\"7"}})";
        // The expected text is the percent-encoded form of {"itemID":"i\"7"}, so the quote in the
        // id must survive both JSON and form encoding.
        if (path.ends_with("/submitJob"))
            return request.find("&bai=%7B%22itemID%22%3A%22i%5C%227%22%7D&options=a%3D1") == std::string::npos
                       ? "{}"
                       : R"({"jobId": "j1"})";
        if (path.ends_with("/jobs/j1"))
            return R"({"jobStatus": ")" + state + R"(", "results": {"bao": {"paramUrl": "results/bao"}}, "messages": [
                {"type": "vexaJobMessageTypeInformative", "description": "fine"},
                {"type": "vexaJobMessageTypeError", "description": "No sun."}]})";
        // A path gets the server's own address in front; a full address is passed on unchanged.
        if (path.ends_with("/jobs/j1/results/bao"))
            return R"({"value": {"url": ")" + (file[0] == '/' ? self : "") + file + "\"}}";
        const std::string text = "the solution";
        const auto packed = compressed({reinterpret_cast<const uint8_t*>(text.data()), text.size()}, Packing::gzip);
        return {packed.begin(), packed.end()};
    });
    // The address is known only once the service exists, so the handler refers to this variable
    // and reads it later.
    self = service.url;
    const auto engines = newEngineManager({{"Far", service.url + "/rest/services/Tools/Adjust/GPServer/Adjust", ""},
                                           {"Nowhere", service.url + "/GPServer/rest/services", ""}});
    replaceFile(path("a.bai"), "the block");
    const auto run = [&](const char* name, const char* to) {
        return engines->Execute(Bstr(name), Bstr(path("a.bai")), Bstr(path(to)), Bstr("a=1"), nullptr);
    };
    ASSERT_EQ(run("far", "a.bao"), S_OK);
    EXPECT_EQ(readFile(path("a.bao")), "the solution");
    EXPECT_EQ(asked[0], "/rest/services/Tools/Adjust/GPServer/uploads/upload");
    EXPECT_EQ(asked[1], "/rest/services/Tools/Adjust/GPServer/Adjust/submitJob");
    // Upload, submission, state, result and file: the job has succeeded at the first look.
    EXPECT_EQ(asked.size(), 5u);
    ASSERT_EQ(run("far", "a.boz"), S_OK);
    // Both forms of the solution are there, and no intermediate file stays behind.
    EXPECT_EQ(listing(), (std::set<std::string>{"a.bai", "a.bao", "a.boz"}));
    EXPECT_EQ(run("Nowhere", "b.bao"), E_INVALIDARG);
    replaceFile(path("a.bpf"), "measurements, which wouldn't get there");
    EXPECT_EQ(run("far", "b.bao"), E_INVALIDARG);
    // Removed so that the runs below get past this check and fail for their own reasons.
    removeFile(path("a.bpf"));

    file = "file:///etc/hostname";
    EXPECT_EQ(run("far", "b.bao"), E_INVALIDARG);
    state = "vexaJobFailed";
    EXPECT_EQ(run("far", "b.bao"), E_FAIL);
    state = "vexaJobCancelled";
    EXPECT_EQ(run("far", "b.bao"), E_ABORT);
    // None of the failed runs has left a file.
    EXPECT_EQ(listing().size(), 3u);
}

}  // namespace
}  // namespace vexa
