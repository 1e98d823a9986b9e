#include "platform/core/counted_changes.h"

#include <utility>

namespace vexa {
namespace {

thread_local uint64_t counted = CountedChanges::all;

}  // namespace

CountedChanges::CountedChanges(uint64_t until) : before_(std::exchange(counted, until)) {}
CountedChanges::~CountedChanges() { counted = before_; }

uint64_t CountedChanges::ofThisThread() { return counted; }

}  // namespace vexa
