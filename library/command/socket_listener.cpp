// SocketListener: sends the events of a job to another process.
#include <vexa/job_listeners.h>

#include "command/status_listener.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/numbers.h"
#include "platform/core/path.h"

#include <cerrno>
#include <chrono>
#include <cstring>
#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace vexa {
namespace {

using Clock = std::chrono::steady_clock;
constexpr std::chrono::seconds patience{1};  // a client that doesn't read for this time is disconnected

// The connection to a client. Sending never waits for long and never raises a signal.
class Socket {
public:
    Socket() = default;
    // Tries the host's addresses in turn until one connects. Failure raises nothing: the handle
    // stays negative and the object converts to false.
    Socket(const std::string& host, const std::string& port) {
        addrinfo wanted{}, *addresses = nullptr;
        wanted.ai_socktype = SOCK_STREAM;
        if (::getaddrinfo(host.c_str(), port.c_str(), &wanted, &addresses) != 0) return;
        for (const addrinfo* at = addresses; at && handle_ < 0; at = at->ai_next) {
            // Without blocking, connect and send return at once, and all waiting happens in
            // isReady with its time limit. SOCK_CLOEXEC keeps the connection out of programs that
            // this process starts.
            handle_ = ::socket(at->ai_family, at->ai_socktype | SOCK_NONBLOCK | SOCK_CLOEXEC, at->ai_protocol);
            if (handle_ < 0) continue;
            int error = 0;
            socklen_t size = sizeof error;
            // A pending connection becomes writable when the attempt ends, also when it failed, so
            // SO_ERROR must tell the outcome. Each address has its own second: three dead ones can
            // take three seconds.
            const bool connected = ::connect(handle_, at->ai_addr, at->ai_addrlen) == 0 ||
                                   (errno == EINPROGRESS && isReady(Clock::now() + patience) &&
                                    ::getsockopt(handle_, SOL_SOCKET, SO_ERROR, &error, &size) == 0 && error == 0);
            // This resets the handle to -1, which lets the loop go on to the next address.
            if (!connected) close();
        }
        ::freeaddrinfo(addresses);
    }
    ~Socket() { close(); }
    Socket(const Socket&) = delete;
    Socket& operator=(Socket&& other) noexcept {
        // The old connection moves into the temporary on the right side, whose destructor closes
        // it.
        std::swap(handle_, other.handle_);
        return *this;
    }

    explicit operator bool() const { return handle_ >= 0; }
    void close() {
        // The handle is reset first, so that a second call can't close a number that the system
        // has given to something else.
        if (handle_ >= 0) ::close(std::exchange(handle_, -1));
    }
    bool send(std::string_view bytes) {
        // The limit is for the whole message, however many pieces it takes.
        const auto end = Clock::now() + patience;
        while (!bytes.empty()) {
            // Without MSG_NOSIGNAL, writing to a client that has gone would raise SIGPIPE, which
            // by default ends the process.
            const ssize_t sent = ::send(handle_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
            // A call may take only a part of the bytes. An interrupted call is repeated, a full
            // buffer is waited for until the limit, and other errors give up.
            if (sent > 0) bytes.remove_prefix(static_cast<size_t>(sent));
            else if (errno != EINTR && ((errno != EAGAIN && errno != EWOULDBLOCK) || !isReady(end))) return false;
        }
        return true;
    }

private:
    bool isReady(Clock::time_point end) const {
        pollfd waiting{.fd = handle_, .events = POLLOUT, .revents = 0};
        for (;;) {
            // Computed anew in each round, so that signals can't prolong the wait.
            const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end - Clock::now()).count();
            const int ready = left > 0 ? ::poll(&waiting, 1, static_cast<int>(left)) : 0;
            if (ready >= 0 || errno != EINTR) return ready > 0;
        }
    }
    int handle_ = -1;
};

class SocketListener final : public Object<SocketListener, ISocketListener, StatusListener> {
public:
    static constexpr Guid clsid = classes::SocketListener;
    static constexpr auto className = "SocketListener";

    SocketListener() { listen(static_cast<ISocketListener*>(this)); }
    void lastRelease() override { stopListening(); }

    HRESULT get_Address(BSTR* address) override { return give(address, address_); }
    // Takes "host:port", or a port alone for this machine. The current address again keeps its
    // connection. After a failure address_ is empty, so setting the same address tries anew.
    HRESULT put_Address(BSTR address) override {
        return guarded([&] {
            const std::string requestedAddress = bstrToUtf8(address);
            if (equalNoCase(requestedAddress, address_)) return S_OK;
            // The old connection ends before the new address is checked, so an invalid one
            // disconnects as well.
            socket_.close();
            address_.clear();
            const std::vector<std::string> items = splitList(requestedAddress, ":");
            int64_t port = 0;
            if (items.empty() || !readInteger(items.back(), port) || port < 1 || port > 65535) return E_INVALIDARG;
            socket_ = Socket(items.size() > 1 ? items.front() : "localhost", std::to_string(port));
            if (socket_) address_ = requestedAddress;
            return S_OK;  // an unreachable client must not stop the job
        });
    }

    HRESULT Start(int32_t minimum, int32_t maximum) override {
        return send("START " + numberText(minimum) + " " + numberText(maximum));
    }
    HRESULT Step(int32_t position) override { return send("STEP " + numberText(position)); }
    HRESULT Stop() override { return send("STOP"); }
    // A null text sends nothing and succeeds, even without a client.
    HRESULT Title(BSTR text) override { return text ? send("TITLE " + bstrToUtf8(text)) : S_OK; }
    HRESULT Message(BSTR text) override { return text ? send("MESSAGE " + bstrToUtf8(text)) : S_OK; }
    // Nothing is read back from the client. The answer is set before sending, so it is yes even
    // when the client is lost.
    HRESULT Continue(VARIANT_BOOL* goOn) override {
        if (!goOn) return E_POINTER;
        *goOn = VARIANT_TRUE;
        return send("CONTINUE");
    }

private:
    // A message is a 4-byte length in the machine's byte order, then UTF-16 text with a closing
    // zero. The length counts the zero but not itself: "STOP" has 2 * 4 + 2 = 10, so 14 bytes are
    // sent. Without a client the result is E_PENDING.
    HRESULT send(const std::string& text) {
        if (!socket_) return E_PENDING;
        return guarded([&] {
            const std::u16string wide = toUtf16(text);
            const auto length = static_cast<uint32_t>(2 * wide.size() + 2);
            // Filled with zeros, so the last two bytes already end the text.
            std::string bytes(sizeof length + length, '\0');
            std::memcpy(bytes.data(), &length, sizeof length);
            std::memcpy(bytes.data() + sizeof length, wide.data(), 2 * wide.size());
            if (socket_.send(bytes)) return S_OK;
            socket_.close();  // after half a message the client couldn't read the next one
            address_.clear();
            return E_FAIL;
        });
    }

    Socket socket_;
    std::string address_;
};
REGISTER_CLASS(SocketListener);

}  // namespace
}  // namespace vexa
