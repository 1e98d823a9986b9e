#include "platform/core/still_wanted.h"

#include <utility>

namespace vexa {
namespace {

thread_local const StillWanted* current = nullptr;

}  // namespace

StillWanted::StillWanted(std::function<void()> ask) : ask_(std::move(ask)), before_(std::exchange(current, this)) {}
StillWanted::StillWanted(const StillWanted* caller)
    : StillWanted([caller] {
          if (caller) caller->check();
      }) {}
StillWanted::~StillWanted() { current = before_; }

const StillWanted* StillWanted::ofThisThread() { return current; }

}  // namespace vexa
