/*
 * Keeps a thread-local pointer to the innermost question. Each StillWanted puts back the outer one
 * when it ends, so they must end in reverse order, on their own thread.
 */
#include "platform/core/still_wanted.h"

#include <utility>

namespace vexa {
namespace {

thread_local const StillWanted* currentQuestion = nullptr;

}  // namespace

StillWanted::StillWanted(std::function<void()> ask)
    : ask_(std::move(ask)), outerQuestion_(std::exchange(currentQuestion, this)) {}
StillWanted::StillWanted(const StillWanted* caller)
    : StillWanted([caller] {
          if (caller) caller->check();
      }) {}
StillWanted::~StillWanted() { currentQuestion = outerQuestion_; }

const StillWanted* StillWanted::ofThisThread() { return currentQuestion; }

}  // namespace vexa
