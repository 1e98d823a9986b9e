/*
 * Starts a program in a process group of its own, polls until it ends and turns its wait status
 * into an exit code. runProgram hands the new process id to a Child at once, so that leaving the
 * polling loop by an exception runs the destructor, which ends what is still running. reasonIn
 * then splits the text that a program left in its error file.
 */
#include "platform/core/process.h"

#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/core/progress.h"

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace vexa {
namespace {

using namespace std::chrono_literals;

class Child {
public:
    explicit Child(pid_t id) : id_(id) {}
    // Signals go to the negative id, which means the whole group. Nothing is sent once the program
    // has been waited for, as the system may then give its id to another process.
    ~Child() {
        if (hasEnded_) return;
        ::kill(-id_, SIGTERM);  // lets the program clean up
        // An early end cuts the waiting short, but SIGKILL follows all the same, for processes of
        // the group that outlived SIGTERM.
        for (auto waited = 0ms; !hasEnded_ && waited < 300ms; waited += 10ms) wait(10ms);
        ::kill(-id_, SIGKILL);
        while (!hasEnded_) wait(10ms);
    }
    Child(const Child&) = delete;

    // Must not be called again after it has returned true: waitpid would fail with ECHILD, and the
    // known exit code would be lost.
    bool wait(std::chrono::milliseconds time) {
        const pid_t found = ::waitpid(id_, &state_, WNOHANG);
        isKnown_ = found == id_;
        // With ECHILD, the host has waited for the program already, or ignores SIGCHLD.
        hasEnded_ = isKnown_ || (found < 0 && errno == ECHILD);
        if (!hasEnded_) std::this_thread::sleep_for(time);
        return hasEnded_;
    }
    std::optional<int> exitCode() const {
        if (!isKnown_) return std::nullopt;
        // A program that calls exit(3) gives 3; one ended by SIGKILL, number 9, gives 137.
        return WIFSIGNALED(state_) ? 128 + WTERMSIG(state_) : WEXITSTATUS(state_);
    }

private:
    const pid_t id_;  // also the id of its process group
    int state_ = 0;
    bool hasEnded_ = false, isKnown_ = false;
};

}  // namespace

std::optional<int> runProgram(const std::string& program, const std::vector<std::string>& arguments,
                              RasterStatusHelper* status, const std::string& errorFile,
                              const std::function<void()>& meanwhile) {
    std::vector<char*> list{const_cast<char*>(program.c_str())};
    for (const std::string& argument : arguments) list.push_back(const_cast<char*>(argument.c_str()));
    list.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawnattr_t attributes;
    posix_spawn_file_actions_init(&files);
    posix_spawnattr_init(&attributes);
    posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    if (!errorFile.empty())
        posix_spawn_file_actions_addopen(&files, STDERR_FILENO, errorFile.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
    // Resets SIGCHLD to its default. A program that inherits "ignore" loses its own children's exit codes, and may take
    // their failures for successes.
    sigset_t ofChildren;
    sigemptyset(&ofChildren);
    sigaddset(&ofChildren, SIGCHLD);
    posix_spawnattr_setsigdefault(&attributes, &ofChildren);
    // As no group id is set, the program leads a new group whose id is its own, which Child relies
    // on.
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP | POSIX_SPAWN_SETSIGDEF);
    pid_t id = 0;
    const int error = ::posix_spawnp(&id, program.c_str(), &files, &attributes, list.data(), environ);
    posix_spawn_file_actions_destroy(&files);
    posix_spawnattr_destroy(&attributes);
    // posix_spawnp returns its error number instead of setting errno, where failWithErrno needs
    // it.
    if (error) {
        errno = error;
        failWithErrno(program, "can't be started");
    }

    Child child(id);
    auto pause = 1ms;  // short at first, so that short programs aren't delayed
    while (!child.wait(pause)) {
        if (status && status->IsCancelled()) fail(E_CANCELLED, program + " was stopped.");
        if (meanwhile) meanwhile();
        // The pauses are 1, 2, 4, 8, 16 and 32 ms, then 50 ms each, which also bounds how long a
        // cancellation goes unnoticed between two questions.
        pause = std::min(pause * 2, 50ms);
    }
    return child.exitCode();
}

std::string reasonIn(const std::string& errorFile, bool hasFailed) {
    std::string said;
    if (!readFileIfThere(errorFile, said)) return "";
    // Text of nothing but blanks and line ends becomes empty, because npos + 1 is 0.
    said.resize(said.find_last_not_of(" \r\n") + 1);
    // After a failure, "a\nb" gives 2: "a" is printed and "b" returned. A single line gives 0 and
    // is returned whole. After a success everything is printed and the result is empty.
    const size_t last = hasFailed ? said.rfind('\n') + 1 : said.size();
    if (last > 0) std::fprintf(stderr, "%.*s\n", static_cast<int>(last), said.c_str());
    return said.substr(last);
}

}  // namespace vexa
