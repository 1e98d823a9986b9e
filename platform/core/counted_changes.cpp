/*
 * Each thread has its own limit; objects restore the one they found, so nested ones must end in
 * reverse order.
 */
#include "platform/core/counted_changes.h"

#include <utility>

namespace vexa {
namespace {

thread_local uint64_t revisionLimit = CountedChanges::all;

}  // namespace

CountedChanges::CountedChanges(uint64_t until) : outerRevision_(std::exchange(revisionLimit, until)) {}
CountedChanges::~CountedChanges() { revisionLimit = outerRevision_; }

uint64_t CountedChanges::ofThisThread() { return revisionLimit; }

}  // namespace vexa
