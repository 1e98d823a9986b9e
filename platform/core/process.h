// Runs external programs. Arguments are passed one by one, never through a shell: blanks, quotes and wildcards in a
// path have no special meaning.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace vexa {

class RasterStatusHelper;

// Waits for the program and gives its exit code, or 128 plus the signal's number when a signal ended it. The result is
// empty where the host ignores SIGCHLD, as daemons do, or waits for all children itself: the exit code is lost then,
// and only the program's output files tell whether it succeeded. A program that can't be started raises an error. The
// program has no input and none of our open files; it shares our standard output, and its error output goes to
// `errorFile` if one is named.
//
// With `status`, a cancelled operation ends the program with all processes that it started, and raises E_CANCELLED.
// `meanwhile` is called again and again until the program ends. What it raises ends the program as well.
std::optional<int> runProgram(const std::string& program, const std::vector<std::string>& arguments,
                              RasterStatusHelper* status = nullptr, const std::string& errorFile = {},
                              const std::function<void()>& meanwhile = {});

// The last line that a failed program wrote into its `errorFile`, which tells why it failed: hosts may have no terminal.
// All other lines go to standard error as ever.
std::string reasonIn(const std::string& errorFile, bool hasFailed);

}  // namespace vexa
