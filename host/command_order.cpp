/*
 * Keeps a chain of steps for each file, and lets a command begin once its step is open in all of
 * its chains. Add the whole list before the first finish(): a step that is appended to a finished
 * one would never open.
 */
#include "host/command_order.h"

#include <bit>

namespace host {

void CommandOrder::add(const std::set<std::string>& written, const std::set<std::string>& completed,
                       const std::set<std::string>& read) {
    std::map<std::string, unsigned> uses;
    for (const std::string& file : read) uses[file] = Reads;
    for (const std::string& file : completed) uses[file] = Completes;
    // Combines with an earlier use: a file that is read and written gets 1 | 2 = 3, which is no
    // single bit and so gets a step of its own.
    for (const std::string& file : written) uses[file] |= Writes;
    const size_t number = commands_.size();
    Entry& command = commands_.emplace_back();
    for (const auto& [file, use] : uses) {
        Step*& last = lastSteps_[file];
        if (!last || last->use != use || !std::has_single_bit(use)) {
            // Growing a deque at its end doesn't move its elements, so pointers to steps stay
            // valid.
            Step& step = steps_.emplace_back(Step{.use = use, .isFirst = !last});
            if (last) last->next = &step;
            last = &step;
        }
        last->commands.push_back(number);
        ++last->unfinished;
        if (!last->isFirst) ++command.closed;
        command.steps.push_back(last);
    }
    if (command.closed == 0) ready_.insert(number);
}

std::optional<size_t> CommandOrder::next() {
    if (ready_.empty()) return std::nullopt;
    return ready_.extract(ready_.begin()).value();
}

void CommandOrder::finish(size_t command) {
    for (Step* const step : commands_.at(command).steps) {
        // If command 0 writes a file that 1 and 2 read, finishing 0 opens the step of both.
        if (--step->unfinished > 0 || !step->next) continue;
        for (const size_t waiting : step->next->commands)
            if (--commands_[waiting].closed == 0) ready_.insert(waiting);
    }
}

}  // namespace host
