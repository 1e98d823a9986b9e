#include "platform/core/counted_changes.h"

#include <utility>

namespace vexa {
namespace {

thread_local uint64_t lastRevision = CountedChanges::all;

}  // namespace

CountedChanges::CountedChanges(uint64_t until) : outerRevision_(std::exchange(lastRevision, until)) {}
CountedChanges::~CountedChanges() { lastRevision = outerRevision_; }

uint64_t CountedChanges::ofThisThread() { return lastRevision; }

}  // namespace vexa
