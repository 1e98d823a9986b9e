#include "platform/com/thread_exit.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace vexa {
namespace {

struct Pending {
    std::vector<std::pair<void (*)(void*), void*>> works;
    ~Pending() {
        while (!works.empty()) {
            const auto [work, data] = works.back();
            works.pop_back();
            work(data);
        }
    }
};
thread_local Pending pending;

}  // namespace

void atThreadExit(void (*work)(void*), void* data) { pending.works.emplace_back(work, data); }

void forgetThreadExit(void (*work)(void*), void* data) {
    auto& works = pending.works;
    const auto found = std::find(works.begin(), works.end(), std::pair{work, data});
    if (found != works.end()) works.erase(found);
}

}  // namespace vexa
