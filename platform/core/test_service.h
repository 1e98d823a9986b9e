// A web server for tests, on this machine alone. It handles one request at a time.
//
//     TestService service([](const std::string& path, const std::string& request) { return "hello"; });
//     ... service.url + "/greeting" ...
#pragma once

#include <arpa/inet.h>
#include <functional>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace vexa {

// The constructor opens the port and starts a thread that accepts connections and passes them to
// `serve`, one after another. The answer function runs on that thread, so data it shares with the
// test needs care.
class TestService {
public:
    // An empty answer becomes status 404, and "Busy" status 503. "Location: URL" redirects the caller. Range and HEAD
    // requests are answered from the whole text.
    using Answer = std::function<std::optional<std::string>(const std::string& path, const std::string& request)>;
    explicit TestService(Answer answer)
        : answer_(std::move(answer)), socket_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        // The port stays 0, so the system picks a free one; getsockname writes it back into
        // `place` for the URL.
        sockaddr_in place{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof place;
        auto* address = reinterpret_cast<sockaddr*>(&place);
        // The socket listens before the thread starts, so callers can connect as soon as the
        // constructor returns.
        if (::bind(socket_, address, size) != 0 || ::listen(socket_, 8) != 0 ||
            ::getsockname(socket_, address, &size) != 0)
            throw std::runtime_error("no port for the test");
        url = "http://127.0.0.1:" + std::to_string(ntohs(place.sin_port));
        thread_ = std::thread([this] {
            // The loop ends when accept fails, which the destructor brings about by shutting the
            // socket down.
            for (int one; (one = ::accept(socket_, nullptr, nullptr)) >= 0; ::close(one)) serve(one);
        });
    }
    ~TestService() {
        ::shutdown(socket_, SHUT_RDWR);
        // A request in progress is finished first. The socket is closed only after the join,
        // because the thread still uses its number until then.
        thread_.join();
        ::close(socket_);
    }
    // The thread holds `this`, so the object must stay where it is.
    TestService(const TestService&) = delete;
    std::string url;
    std::string headers;  // added to all answers, as "ETag: 1\r\n"; change them only while no request runs

private:
    void serve(int connection) {
        constexpr std::string_view goOn = "HTTP/1.1 100 Continue\r\n\r\n";
        std::string request;
        char block[4096];
        // The full size is unknown until the header has arrived; until then `wanted` is the
        // largest size_t and the loop goes on.
        for (size_t wanted = std::string::npos; request.size() < wanted;) {
            const ssize_t count = ::recv(connection, block, sizeof block, 0);
            if (count <= 0) return;
            request.append(block, static_cast<size_t>(count));
            const size_t body = request.find("\r\n\r\n"), length = request.find("Content-Length: ");
            if (body == std::string::npos) continue;
            // If the blank line is at 100 and the content length is 20, 100 + 4 + 20 = 124 bytes
            // are wanted. A "Content-Length" found only in the body doesn't count.
            wanted = body + 4 + (length < body ? std::stoul(request.substr(length + 16)) : 0);
            // A caller that sent only its header may be waiting for this reply before it sends the
            // body.
            if (request.size() == body + 4 && request.find("Expect: 100-continue") < body)
                ::send(connection, goOn.data(), goOn.size(), MSG_NOSIGNAL);
        }
        const size_t from = request.find(' ') + 1;
        const std::string path = request.substr(from, request.find(' ', from) - from);
        const std::optional<std::string> found = answer_(path, request);
        std::string text = found.value_or(""), status = found ? "200 OK" : "404 Not Found";
        std::string more = headers;
        // The answer itself becomes a header line, and the body is left empty.
        if (text.starts_with("Location: ")) status = "302 Found", more += std::exchange(text, "") + "\r\n";
        if (text == "Busy") status = "503 Service Unavailable", text.clear();
        const size_t range = request.find("\r\nRange: bytes=");
        // An empty text has no last byte: size() - 1 would wrap.
        if (range < request.find("\r\n\r\n") && !text.empty()) {
            size_t first = 0, last = 0;
            // Both ends must be given; "bytes=5-" matches one number only and gets the whole text.
            if (std::sscanf(request.c_str() + range, "\r\nRange: bytes=%zu-%zu", &first, &last) == 2) {
                last = std::min(last, text.size() - 1);
                status = "206 Partial Content";
                more += "Content-Range: bytes " + std::to_string(first) + "-" + std::to_string(last) + "/" +
                        std::to_string(text.size()) + "\r\n";
                // Both ends are inclusive: for 10 bytes, "4-99" becomes 4 to 9, which is 6 bytes.
                text = text.substr(std::min(first, text.size()), last + 1 - first);
            }
        }
        // GDAL 3.13 overlooks a range in the first line.
        std::string answer = "HTTP/1.1 " + status + "\r\nConnection: close\r\n" + more +
                             "Content-Length: " + std::to_string(text.size()) + "\r\n\r\n";
        // HEAD gets the same header, with the length of the text, but no body.
        if (!request.starts_with("HEAD ")) answer += text;
        ::send(connection, answer.data(), answer.size(), MSG_NOSIGNAL);
    }
    const Answer answer_;
    const int socket_;
    std::thread thread_;
};

}  // namespace vexa
