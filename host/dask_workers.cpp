/*
 * Runs commands on the workers of a Dask scheduler by way of a Python program that vexa starts and
 * talks to over a socket pair. DaskWorkers first collects what a worker machine must be able to
 * reach, as marks in folders and paths of files, and the first call of workers() hands that list
 * to a new Bridge. Calls of Run send numbered commands and wait, while one reader thread takes in
 * the messages and wakes the caller whose number they carry. When the connection ends, the waits
 * end too, and the count of workers falls to 0.
 */
#include "host/dask_workers.h"

#include "host/bands.h"
#include "host/rows.h"
#include "host/values.h"

#include <vexa/mosaic.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <condition_variable>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <thread>

#include <fcntl.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

namespace host {
namespace {

using namespace vexa;
using namespace std::chrono_literals;

// As in dask_bridge.py.
struct Message {
    // Both directions count their kinds from 0, so Run and Answer are the same number. The order
    // of the names is part of the protocol.
    enum ToBridge : uint32_t { Run, Cancel, GiveBack };
    enum FromBridge : uint32_t { Answer, Lost, Count, Note, Failure };
    // The struct travels as its 16 bytes in memory, followed by `length` bytes of content.
    uint32_t command, kind;  // for GiveBack, how many commands
    uint64_t length;
};

class Socket {
public:
    explicit Socket(int file) : file_(file) {}
    ~Socket() { ::close(file_); }
    Socket(const Socket&) = delete;

    // The kernel may take only part of the data, so the loop goes on from there. MSG_NOSIGNAL
    // turns a closed connection into a false result, where SIGPIPE would end vexa.
    bool send(const void* data, size_t size) const {
        for (auto at = static_cast<const char*>(data); size > 0;) {
            const ssize_t sent = ::send(file_, at, size, MSG_NOSIGNAL);
            if (sent < 0 && errno == EINTR) continue;
            if (sent <= 0) return false;
            at += sent;
            size -= static_cast<size_t>(sent);
        }
        return true;
    }
    bool receive(void* data, size_t size) const {
        for (auto at = static_cast<char*>(data); size > 0;) {
            const ssize_t count = ::recv(file_, at, size, 0);
            if (count < 0 && errno == EINTR) continue;
            // 0 means that the other side has closed; a message cut short by that counts as
            // failed, too.
            if (count <= 0) return false;
            at += count;
            size -= static_cast<size_t>(count);
        }
        return true;
    }
    // Shutting down wakes a thread that is blocked in receive(), and the descriptor stays valid
    // for it until the destructor.
    void close() const { ::shutdown(file_, SHUT_RDWR); }

private:
    const int file_;
};

// Starts the program in a session of its own, so that Ctrl-C reaches vexa alone, which then ends it in order.
pid_t startBridge(const std::string& address, const std::vector<std::string>& needs, int input) {
    // The script is looked for beside the running program: /opt/bin/vexa starts
    // /opt/bin/dask_bridge.py.
    const std::string program = std::filesystem::read_symlink("/proc/self/exe").string(),
                      script = std::filesystem::path(program).replace_filename("dask_bridge.py").string(),
                      version = "vexa " VEXA_VERSION;
    std::vector<const char*> words{"python3", script.c_str(), address.c_str(), program.c_str(), version.c_str()};
    for (const std::string& need : needs) words.push_back(need.c_str());
    words.push_back(nullptr);
    posix_spawn_file_actions_t files;
    posix_spawnattr_t attributes;
    posix_spawn_file_actions_init(&files);
    posix_spawnattr_init(&attributes);
    // The socket is made with close-on-exec; its duplicate as standard input is what the program
    // keeps.
    posix_spawn_file_actions_adddup2(&files, input, STDIN_FILENO);
    posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);  // ours has the answer
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID);
    pid_t id = 0;
    // The error is the return value here, not errno.
    const int error =
        ::posix_spawnp(&id, words[0], &files, &attributes, const_cast<char* const*>(words.data()), environ);
    posix_spawn_file_actions_destroy(&files);
    posix_spawnattr_destroy(&attributes);
    if (error)
        throw std::runtime_error("python3 can't be started, which --dask needs: " + std::string(strerror(error)));
    return id;
}

// On a terminal, the line is cleared first, so that a note doesn't run into a progress bar.
void tell(const std::string& note) {
    const bool hasBar = ::isatty(STDERR_FILENO);
    std::fprintf(stderr, "%s%s\n", hasBar ? "\r\033[K" : "", note.c_str());
}

}  // namespace

class DaskWorkers::Bridge final : public Callback<IDistantWorkers, IBusyWorkers, IName> {
public:
    Bridge(const std::string& address, const std::vector<std::string>& needs) {
        int ends[2];
        if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
            throw std::runtime_error("no socket can be made: " + std::string(strerror(errno)));
        socket_.emplace(ends[0]);
        // Closes our copy of the program's end when the constructor is left. If it stayed open,
        // the reader would never see that the program has ended.
        const Socket other(ends[1]);
        program_ = startBridge(address, needs, ends[1]);
        reader_ = std::thread(&Bridge::read, this);
    }
    ~Bridge() {
        // The order matters: the shutdown ends the reader's loop so that it can be joined, and
        // gives the program the end of its input before we wait for its exit.
        socket_->close();
        reader_.join();
        while (::waitpid(program_, nullptr, 0) < 0 && errno == EINTR) {}
    }

    void connect() {
        std::unique_lock lock(mutex_);
        // A count of 0 workers is an answer, too; only -1 means that none has come. The short
        // waits let an interrupt be noticed.
        while (count_ < 0 && !isClosed_) {
            news_.wait_for(lock, 50ms);
            if (isInterrupted) throw std::runtime_error("The operation was cancelled.");
        }
        if (count_ < 0) throw std::runtime_error(failure_.empty() ? "the client of Dask has failed" : failure_);
    }

    HRESULT get_Count(int32_t* count) override { return *count = std::max(0, count_.load()), S_OK; }

    HRESULT Run(IBlobStream* command, ITrackCancel* cancel, IBlobStream** answer) override try {
        *answer = nullptr;
        const uint8_t* commandBytes = nullptr;
        uint32_t size = 0;
        check(command->GetBuffer(&commandBytes, &size));
        std::unique_lock lock(mutex_);
        const uint32_t number = ++last_;
        // The entry exists before the command is sent, so that even the fastest answer finds it.
        // References into a map stay valid while other threads add and remove their own entries.
        Wait& wait = waits_[number];
        // Sending may block until the program reads on, and the reader needs this mutex meanwhile
        // to take in messages.
        lock.unlock();
        send({number, Message::Run, size}, commandBytes);
        lock.lock();
        bool isCancelled = false;
        while (!wait.isOver && !isClosed_) {
            // The time limit serves two ends: asking `cancel` regularly, and noticing isClosed_,
            // for which read() doesn't notify this condition.
            wait.news.wait_for(lock, 50ms);
            VARIANT_BOOL goOn = VARIANT_TRUE;
            lock.unlock();
            cancel->Continue(&goOn);
            // Cancel is sent once. The wait then goes on until the bridge tells that the command
            // is over.
            if (!goOn && !std::exchange(isCancelled, true)) send({number, Message::Cancel, 0}, nullptr);
            lock.lock();
        }
        const std::string bytes = std::move(waits_.extract(number).mapped().answer);
        lock.unlock();
        if (bytes.empty()) return E_FAIL;
        const auto blob = create<IBlobStream>(classes::BlobStream);
        check(blob->SetBuffer(reinterpret_cast<const uint8_t*>(bytes.data()), static_cast<uint32_t>(bytes.size())));
        *answer = Ref(blob).detach();
        return S_OK;
    } catch (const std::exception&) {
        return E_FAIL;
    }

    HRESULT GiveBack(int32_t count) override {
        return send({static_cast<uint32_t>(count), Message::GiveBack, 0}, nullptr), S_OK;
    }

    HRESULT put_NameString(BSTR) override { return E_NOTIMPL; }
    HRESULT get_NameString(BSTR*) override { return E_NOTIMPL; }
    HRESULT Open(IUnknown**) override { return E_NOTIMPL; }

private:
    struct Wait {
        std::condition_variable news;
        bool isOver = false;
        std::string answer;  // empty if the command was lost
    };

    void send(const Message& message, const uint8_t* bytes) {
        // Header and content go out under one lock, or messages of several threads would mix.
        // Failure isn't reported here; waiting callers learn of it by isClosed_.
        const std::lock_guard lock(sending_);
        if (socket_->send(&message, sizeof message)) socket_->send(bytes, message.length);
    }

    void read() {
        for (Message message; socket_->receive(&message, sizeof message);) {
            std::string bytes(message.length, '\0');
            if (!socket_->receive(bytes.data(), bytes.size())) break;
            if (message.kind == Message::Note) tell(bytes);
            const std::lock_guard lock(mutex_);
            if (message.kind == Message::Failure) failure_ = bytes;
            if (message.kind == Message::Count) {
                int32_t count = 0;
                std::memcpy(&count, bytes.data(), std::min(bytes.size(), sizeof count));
                count_ = count;
            }
            // Any kind of message with a waiting command's number ends that wait; without an
            // Answer its text stays empty, and Run fails. Numbers start at 1.
            if (const auto wait = waits_.find(message.command); wait != waits_.end()) {
                wait->second.isOver = true;
                wait->second.news.notify_one();
                if (message.kind == Message::Answer) wait->second.answer = std::move(bytes);
            }
            news_.notify_all();
        }
        const std::lock_guard lock(mutex_);
        isClosed_ = true;
        // -1 stays as it is, by which connect() tells a failed start from lost workers.
        if (count_ > 0) count_ = 0;
        news_.notify_all();
    }

    std::optional<Socket> socket_;
    pid_t program_ = 0;
    std::thread reader_;
    // `sending_` guards writing to the socket, `mutex_` the fields below. Neither is locked while
    // the other is held.
    std::mutex sending_, mutex_;
    std::condition_variable news_;
    std::map<uint32_t, Wait> waits_;  // commands on their way, by number
    uint32_t last_ = 0;
    std::atomic<int32_t> count_ = -1;  // until the scheduler has answered
    std::string failure_;
    bool isClosed_ = false;
};

DaskWorkers::DaskWorkers(const Arguments& arguments, const std::vector<std::string>& files, bool writeTogether)
    : address_(arguments.text(daskOption.name)), files_(files) {
    // Without the option folders_ stays null, and workers() returns null.
    if (!arguments.has(daskOption.name)) return;
    if (address_.empty()) throw Usage("--dask needs the address of a scheduler");
    interrupt_.emplace();
    folders_ = create<ISharedFolders>(classes::SharedFolders);
    constexpr size_t most = 100;  // each mark keeps files open
    std::set<std::filesystem::path> marked;
    for (const std::string& file : files_) {
        if (file.starts_with("/vsi")) continue;  // a cloud store is the same for all
        // Relative names count from the working folder there, too.
        std::filesystem::path folder = std::filesystem::path(file).parent_path();
        while (!folder.empty() && !std::filesystem::is_directory(folder)) folder = folder.parent_path();
        if (folder.empty()) folder = ".";
        // Each folder counts once, and those after the first hundred are left out.
        if (marked.size() == most || !marked.insert(folder).second) continue;
        Bstr mark;
        // Where no mark can be written, the folder's own path has to do.
        if (::access(folder.c_str(), W_OK) != 0) needs_.push_back(std::string(neededFile) + folder.string());
        else {
            check(folders_->Mark(Bstr(folder.string()), writeTogether ? VARIANT_TRUE : VARIANT_FALSE, mark.out()),
                  "marking a folder");
            needs_.push_back(mark.str());
        }
    }
}
// Defined here because deleting the Bridge needs its complete type.
DaskWorkers::~DaskWorkers() = default;

IName* DaskWorkers::workers() {
    if (!folders_ || bridge_) return bridge_.get();
    for (const std::string& file : files_) {
        // The images of a mosaic dataset may lie elsewhere. A few of them tell whether a machine has their disk.
        if (!endsInExtension(file, ".qmd")) continue;
        const std::vector<std::string> images = itemsOf(file);
        // Takes ten images at most, spread evenly: 25 images give steps of 3, so 9 are opened.
        for (size_t i = 0; i < images.size(); i += images.size() / 10 + 1) try {
                Ref<IStringArray> paths;
                check(openRaster(images[i]).query<IDatasetFiles>()->get_Files(paths.out()));
                for (const std::string& path : textsIn(paths.get()))
                    if (std::filesystem::exists(path)) needs_.push_back(std::string(neededFile) + path);
            } catch (const std::exception&) {}  // the commands tell of images that can't be read
    }
    // The needs go to the program as arguments, so the list has to be complete by now.
    bridge_ = std::make_unique<Bridge>(address_, needs_);
    bridge_->connect();
    return bridge_.get();
}

}  // namespace host
