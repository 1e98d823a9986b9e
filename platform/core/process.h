// Programs outside this system. They get their arguments one by one, never through a shell: blanks, quotes and
// wildcards in a path mean nothing.
#pragma once

#include <optional>
#include <string>
#include <vector>

namespace vexa {

class RasterStatusHelper;

// Waits for the program and gives its exit code; 128 and a signal's number when that ended it. Nothing where the host
// ignores SIGCHLD, as daemons do, or waits for all children itself: nobody knows then how the program ended, and only
// what it should have made tells whether it did. One that can't be started raises. The program has no
// input, none of our open files, and its output goes where ours does; what it says of its errors goes into a file, if one is
// named.
//
// With a status, the caller's wish to stop ends the program with all that it started, and raises E_CANCELLED.
std::optional<int> runProgram(const std::string& program, const std::vector<std::string>& arguments,
                              RasterStatusHelper* status = nullptr, const std::string& errorFile = {});

}  // namespace vexa
