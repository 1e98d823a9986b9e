// The command `vexa serve`: runs commands for `vexa --dask` on another machine. dask_worker.py starts it there, with the
// caller's folder and settings. Each connection to its socket brings a stored command and takes the answer; one without a
// command ends the server. It also ends by itself when nobody has asked for anything for a while.
#include <vexa/distant_workers.h>

#include "host/dask_workers.h"
#include "host/interrupt.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <list>
#include <span>
#include <thread>

#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace host {
namespace {

using namespace vexa;
using namespace std::chrono_literals;

constexpr auto patience = 10s;  // a new server is soon there

class Connection final : public Callback<ITrackCancel> {
public:
    Connection(int file, IDistantWorkers* workers, std::atomic<bool>& isEnding)
        : file_(file), workers_(workers), isEnding_(isEnding), thread_(&Connection::serve, this) {}
    ~Connection() {
        ::shutdown(file_, SHUT_RD);  // its command may never have come
        thread_.join();
        ::close(file_);
    }
    bool isAtWork() const { return isAtWork_; }
    bool isDone() const { return isDone_; }

    HRESULT Cancel() override { return E_NOTIMPL; }
    HRESULT Reset() override { return E_NOTIMPL; }
    // Nobody waits for the answer any more when the other side has closed the connection, or has died.
    HRESULT Continue(VARIANT_BOOL* goOn) override {
        pollfd state{file_, 0, 0};
        const bool isOver = isEnding_ || (::poll(&state, 1, 0) > 0 && (state.revents & (POLLHUP | POLLERR)));
        return *goOn = isOver ? VARIANT_FALSE : VARIANT_TRUE, S_OK;
    }

private:
    void serve() {
        try {
            std::vector<uint8_t> command(1 << 16);
            size_t size = 0;
            for (ssize_t count = 1; count != 0; size += static_cast<size_t>(count)) {
                if (size == command.size()) command.resize(2 * size);
                count = ::recv(file_, command.data() + size, command.size() - size, 0);
                if (count < 0) throw std::runtime_error("the command is cut off");
            }
            if (size == 0) isEnding_ = true;
            else answer(command.data(), static_cast<uint32_t>(size));
        } catch (const std::exception& problem) {
            std::fprintf(stderr, "vexa serve: %s\n", problem.what());  // the caller runs the command itself
        }
        ::shutdown(file_, SHUT_RDWR);
        isAtWork_ = false;
        isDone_ = true;
    }
    void answer(const uint8_t* bytes, uint32_t size) {
        const auto command = create<IBlobStream>(classes::BlobStream);
        Ref<IBlobStream> answer;
        check(command->SetBuffer(bytes, size));
        const HRESULT code = workers_->Run(command.get(), this, answer.out());
        if (code == E_ABORT) return;
        isAtWork_ = false;
        check(code, "running a command");
        check(answer->GetBuffer(&bytes, &size));
        while (size > 0) {
            const ssize_t sent = ::send(file_, bytes, size, MSG_NOSIGNAL);
            if (sent <= 0) return;
            bytes += sent;
            size -= static_cast<uint32_t>(sent);
        }
    }

    const int file_;
    IDistantWorkers* const workers_;
    std::atomic<bool>& isEnding_;
    std::atomic<bool> isAtWork_ = true, isDone_ = false;
    std::thread thread_;
};

// A socket with a name but no file, so that nothing is left of it.
int listenAt(const std::string& name) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    if (name.size() + 1 > sizeof address.sun_path) throw Usage("the name of the socket is too long");
    std::ranges::copy(name, address.sun_path + 1);
    const int file = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const auto length = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 + name.size());
    if (file < 0 || ::bind(file, reinterpret_cast<const sockaddr*>(&address), length) != 0 ||
        ::listen(file, 1024) != 0) {
        const int error = errno;
        if (file >= 0) ::close(file);
        if (error == EADDRINUSE) return -1;
        throw std::runtime_error("the socket can't be made: " + std::string(std::strerror(error)));
    }
    return file;
}

// Why this machine can't do the work, as in "pc3 isn't used: it doesn't have the folder /photos". Empty if it can.
std::string troubleWith(std::span<const std::string> needs) {
    const auto folders = create<ISharedFolders>(classes::SharedFolders);
    for (const std::string& need : needs) {
        Bstr trouble;
        if (need.starts_with(neededFile)) {
            const std::string file = need.substr(neededFile.size());
            if (!std::filesystem::exists(file)) return "it doesn't have " + file;
        } else if (check(folders->Check(Bstr(need), trouble.out()), "looking at a folder") != S_OK)
            return trouble.str();
    }
    return "";
}

bool isOfThisUser(int connection) {
    ucred other{};
    socklen_t size = sizeof other;
    return ::getsockopt(connection, SOL_SOCKET, SO_PEERCRED, &other, &size) == 0 && other.uid == ::geteuid();
}

}  // namespace

void serveCommands(const Arguments& arguments) {
    checkCount(arguments, 1, SIZE_MAX, "a socket is needed");
    std::vector<std::string> marks(arguments.words.begin() + 1, arguments.words.end());
    const std::string trouble = troubleWith(marks);
    std::erase_if(marks, [](const std::string& need) { return need.starts_with(neededFile); });
    const int listener = trouble.empty() ? listenAt(arguments.words[0]) : -1;
    // Tells dask_worker.py that it can connect, or why not. If another process was faster, its server does the work.
    std::printf("%s\n", trouble.c_str());
    std::fflush(stdout);
    if (listener < 0) return;

    const Interrupt interrupt;
    const auto executor = create<ICommandExecutor>(classes::CommandExecutor);
    ptrdiff_t threads = 0;
    const auto workers = executor.query<IDistantWorkers>();
    std::atomic<bool> isEnding = false;
    std::list<Connection> connections;
    auto lastUse = std::chrono::steady_clock::now(), lastLook = lastUse;
    while (!isEnding && std::chrono::steady_clock::now() - lastUse < patience) {
        pollfd state{listener, POLLIN, 0};
        if (::poll(&state, 1, 100) > 0) {
            const int file = ::accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
            if (file >= 0 && !isOfThisUser(file)) ::close(file);
            else if (file >= 0) {
                connections.emplace_back(file, workers.get(), isEnding);
                // A thread for each that Dask gives work at once. Those of a former number end after their commands.
                threads = std::max(threads, std::ranges::count_if(connections, &Connection::isAtWork));
                check(executor->put_InstanceCount(static_cast<int32_t>(threads)), "choosing threads");
            }
        }
        connections.remove_if([](const Connection& one) { return one.isDone(); });
        const auto now = std::chrono::steady_clock::now();
        if (!connections.empty()) lastUse = now;
        // The marks of the folders go with the caller. A machine that Dask can't reach any more learns of the end by them.
        if (now - lastLook > 1s) {
            lastLook = now;
            if (!troubleWith(marks).empty()) isEnding = true;
        }
        if (isInterrupted) isEnding = true;
    }
    isEnding = true;  // the rest ends as soon as it notices
}

}  // namespace host
