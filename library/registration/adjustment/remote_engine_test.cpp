#include "registration/adjustment/engines.h"

#include "platform/com/attach.h"
#include "platform/com/text.h"
#include "platform/core/compress.h"
#include "platform/core/file.h"
#include "platform/raster_store/test_folder.h"

#include <arpa/inet.h>
#include <functional>
#include <thread>

namespace vexa {
namespace {

const Attached attached;

// A web server that answers one request after the other.
class Service {
public:
    using Answer = std::function<std::string(const std::string& path, const std::string& request)>;
    explicit Service(Answer answer)
        : answer_(std::move(answer)), socket_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        sockaddr_in place{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof place;
        auto* address = reinterpret_cast<sockaddr*>(&place);
        if (::bind(socket_, address, size) != 0 || ::listen(socket_, 8) != 0 ||
            ::getsockname(socket_, address, &size) != 0)
            throw std::runtime_error("no port for the test");
        url = "http://127.0.0.1:" + std::to_string(ntohs(place.sin_port));
        thread_ = std::thread([this] {
            for (int one; (one = ::accept(socket_, nullptr, nullptr)) >= 0; ::close(one)) serve(one);
        });
    }
    ~Service() {
        ::shutdown(socket_, SHUT_RDWR);
        thread_.join();
        ::close(socket_);
    }
    std::string url;

private:
    void serve(int connection) {
        std::string request;
        char block[4096];
        for (size_t wanted = std::string::npos; request.size() < wanted;) {
            const ssize_t count = ::recv(connection, block, sizeof block, 0);
            if (count <= 0) return;
            request.append(block, static_cast<size_t>(count));
            const size_t body = request.find("\r\n\r\n"), length = request.find("Content-Length: ");
            if (body != std::string::npos)
                wanted = body + 4 + (length < body ? std::stoul(request.substr(length + 16)) : 0);
        }
        const size_t from = request.find(' ') + 1;
        std::string path = request.substr(from, request.find(' ', from) - from);
        const std::string text = answer_(path, request);
        const std::string answer =
            "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: " + std::to_string(text.size()) + "\r\n\r\n" +
            text;
        ::send(connection, answer.data(), answer.size(), MSG_NOSIGNAL);
    }
    const Answer answer_;
    const int socket_;
    std::thread thread_;
};

class RemoteEngine : public TestFolder {};

TEST_F(RemoteEngine, IsAJobOfAService) {
    std::vector<std::string> asked;
    std::string state = "vexaJobSucceeded", file = "/solution", self;
    Service service([&](const std::string& path, const std::string& request) -> std::string {
        asked.push_back(path);
        if (path.ends_with("/uploads/upload"))
            return request.find("\x1F\x8B") == std::string::npos ? "{}" : R"({"item": {"itemID": "i\"7"}})";
        if (path.ends_with("/submitJob"))
            return request.find(R"({"itemID":"i\"7"})") == std::string::npos || request.find("a=1") == std::string::npos
                       ? "{}"
                       : R"({"jobId": "j1"})";
        if (path.ends_with("/jobs/j1"))
            return R"({"jobStatus": ")" + state + R"(", "results": {"bao": {"paramUrl": "results/bao"}}, "messages": [
                {"type": "vexaJobMessageTypeInformative", "description": "fine"},
                {"type": "vexaJobMessageTypeError", "description": "No sun."}]})";
        if (path.ends_with("/jobs/j1/results/bao"))
            return R"({"value": {"url": ")" + (file[0] == '/' ? self : "") + file + "\"}}";
        const std::string text = "the solution";
        const auto packed = compressed({reinterpret_cast<const uint8_t*>(text.data()), text.size()}, Packing::gzip);
        return {packed.begin(), packed.end()};
    });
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
    EXPECT_EQ(asked.size(), 5u);
    ASSERT_EQ(run("far", "a.boz"), S_OK);
    EXPECT_EQ(listing(), (std::set<std::string>{"a.bai", "a.bao", "a.boz"}));
    EXPECT_EQ(run("Nowhere", "b.bao"), E_INVALIDARG);

    file = "file:///etc/hostname";
    EXPECT_EQ(run("far", "b.bao"), E_INVALIDARG);
    state = "vexaJobFailed";
    EXPECT_EQ(run("far", "b.bao"), E_FAIL);
    state = "vexaJobCancelled";
    EXPECT_EQ(run("far", "b.bao"), E_ABORT);
    EXPECT_EQ(listing().size(), 3u);
}

}  // namespace
}  // namespace vexa
