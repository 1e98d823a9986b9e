// Tells which commands of a list may run at once. Most may. But a command that reads a file waits for all earlier ones
// that write it, and one that writes a file for all earlier ones that read it. Commands that write into the same file run
// at once, since each has its own part of it. So do those that complete it, by pyramids or statistics: between the ones
// that write its cells and the ones that read it. A command that both writes and completes a file, or reads what it
// writes, has the file for itself.
#pragma once

#include <deque>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace host {

class CommandOrder {
public:
    // Adds the next command of the list.
    void add(const std::set<std::string>& written, const std::set<std::string>& completed,
             const std::set<std::string>& read);

    // The first command that may begin now, by its place in the list.
    std::optional<size_t> next();
    void finish(size_t command);

private:
    enum Use : unsigned { Reads = 1, Writes = 2, Completes = 4 };
    // Commands that follow each other in the list and use a file in the same way.
    struct Step {
        unsigned use = 0;
        bool isFirst = false;  // of its file
        std::vector<size_t> commands;
        size_t unfinished = 0;
        Step* next = nullptr;
    };
    struct Entry {
        std::vector<Step*> steps;  // one for each of its files
        size_t closed = 0;         // how many of these can't begin yet
    };

    std::deque<Step> steps_;
    std::map<std::string, Step*> lastSteps_;  // of each file
    std::vector<Entry> commands_;
    std::set<size_t> ready_;
};

}  // namespace host
