/*
 * Keeps, for the whole process, the state in which catalogs were last found unchanged. A thread
 * makes a FollowedCatalog, adds the images while it compares them, and calls remember() at the
 * end. isFollowed() then compares the stored state with the present one, down through the catalogs
 * below.
 */
#include "platform/mosaic/followed_catalog.h"

#include "platform/core/coarse_time.h"
#include "platform/core/depth.h"
#include "platform/mosaic/catalog_state.h"
#include "platform/mosaic/item_source.h"
#include "platform/raster_store/path_tests.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <set>

namespace vexa {
namespace {

thread_local std::set<std::string> followedNow;

// Never destroyed: catalogs may be read after the end of main.
std::mutex& mutex = *new std::mutex;
auto& knownStates = *new std::map<std::string, FollowedCatalog::State>;

}  // namespace

// Members are initialised in the order of their declaration, and isOutermost_ has to see the set
// before the path is inserted. The state is taken before the images are compared, so a change of
// the catalog's file in the meantime is noticed later.
FollowedCatalog::FollowedCatalog(const std::string& path)
    : path_(path),
      isOutermost_(followedNow.empty()),
      isNew_(followedNow.insert(path).second),
      start_(hundredthsOfSecond()),
      state_{.ofFile = stateOfCatalog(path), .foundElsewhere = imagesFoundElsewhere()} {}

FollowedCatalog::~FollowedCatalog() {
    if (isOutermost_) followedNow.clear();
}

void FollowedCatalog::add(const std::string& image) {
    ++images_;
    if (IsMosaicDataset(image)) state_.catalogs.push_back(image);
}

void FollowedCatalog::remember() const {
    State state = state_;
    state.nextLook = nextCheckAfter(start_, 2 + images_ / 2);
    const std::lock_guard lock(mutex);
    knownStates[path_] = std::move(state);
}

bool isFollowed(const std::string& catalog) {
    const DepthGuard here;  // a catalog may show itself
    FollowedCatalog::State last;
    {
        // The lock ends before the recursion below, which takes the same mutex again and would
        // block.
        const std::lock_guard lock(mutex);
        if (const auto known = knownStates.find(catalog); known != knownStates.end()) last = known->second;
    }
    // A catalog that isn't known has nextLook 0 and so counts as due.
    return hundredthsOfSecond() < last.nextLook && last.foundElsewhere == imagesFoundElsewhere() &&
           last.ofFile == stateOfCatalog(catalog) && std::ranges::all_of(last.catalogs, isFollowed);
}

}  // namespace vexa
