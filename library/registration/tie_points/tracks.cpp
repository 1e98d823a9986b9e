/*
 * Joins matched features into points with a union-find, and keeps one row for each feature in a
 * memory-mapped temporary file. Each match looks up both features in a hash map, picks or joins
 * their tracks in joinedInto_, and appends rows for features not met before. Rows keep the track
 * they got at first, so a later join touches no row and forEach resolves the final point through
 * rootOf.
 */
#include "registration/tie_points/tracks.h"

#include "platform/core/scratch.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

namespace vexa {

// Each step points a track at its grandparent and moves there, which shortens the chain for later
// calls. This writes to joinedInto_ although the method is const, so concurrent calls need a lock.
uint32_t Tracks::rootOf(uint32_t track) const {
    while (joinedInto_[track] != track) track = joinedInto_[track] = joinedInto_[joinedInto_[track]];
    return track;
}

uint32_t* Tracks::find(const PointRow& row) {
    // The inner cast keeps a negative feature id from spreading its sign bits into the image half.
    // Image 2 with feature 5 gives 0x200000005.
    const uint64_t key = uint64_t{static_cast<uint32_t>(row.image)} << 32 | static_cast<uint32_t>(*row.feature);
    const auto found = tracks_.try_emplace(key, UINT32_MAX).first;
    // The pointer outlives later insertions, as an unordered_map doesn't move its elements on a
    // rehash. add relies on this when it calls find twice.
    return &found->second;
}

void Tracks::append(const PointRow& row, uint32_t track) {
    // True for the first row and whenever the last page is full. Pages are never moved, so growth
    // copies no rows.
    if (count_ == pages_.size() * page) {
        constexpr size_t bytes = page * sizeof(Seen);
        if (file_ < 0) {
            // The file has no name after this block, and goes with the process. If the process ends earlier, the next
            // draft removes the file.
            const Draft named = Draft::fileFor(temporaryPath("tracks"), 0600);
            file_ = ::open(named.path().c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW);
        }
        void* memory = MAP_FAILED;
        // Reserves room on the disk now, as a full disk would end the process later.
        const auto end = static_cast<off_t>(pages_.size() * bytes);
        // posix_fallocate returns its error instead of setting errno, so 0 here together with
        // MAP_FAILED below means that mmap failed.
        const int failure = file_ < 0 ? errno : ::posix_fallocate(file_, end, static_cast<off_t>(bytes));
        if (failure == 0) memory = ::mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_SHARED, file_, end);
        if (memory == MAP_FAILED)
            fail(E_FAIL, temporaryFolder() +
                             " lacks room for the points that images see: " + std::strerror(failure ? failure : errno));
        pages_.push_back(static_cast<Seen*>(memory));
    }
    pages_[count_ / page][count_ % page] = {row.image,   *row.feature, row.scale, row.score, row.place.x,
                                            row.place.y, row.place.z,  row.v1,    row.v2};
    trackOf_.push_back(track);
    ++count_;
}

void Tracks::add(const PointRow& a, const PointRow& b) {
    if (!a.feature || !b.feature) fail(E_INVALIDARG, "A feature has no id, so it can't be followed over images.");
    uint32_t *ofA = find(a), *ofB = find(b);
    const bool newA = *ofA == UINT32_MAX, newB = *ofB == UINT32_MAX;
    const uint32_t trackOfFirst = newA ? UINT32_MAX : rootOf(*ofA), trackOfSecond = newB ? UINT32_MAX : rootOf(*ofB);
    // A new feature counts as UINT32_MAX, so the minimum picks the track that exists: new and 3
    // give 3.
    uint32_t track = std::min(trackOfFirst, trackOfSecond);
    if (track == UINT32_MAX) {
        // Ids leave forEach as int32_t, which sets this limit.
        if (joinedInto_.size() >= INT32_MAX) fail(E_FAIL, "There are more points than ids for them.");
        track = static_cast<uint32_t>(joinedInto_.size());
        joinedInto_.push_back(track);
    } else if (!newA && !newB) {
        // The larger root always goes under the smaller, so chains only descend and can't form a
        // cycle. Roots 5 and 2 make joinedInto_[5] = 2; equal roots stay as they are.
        joinedInto_[std::max(trackOfFirst, trackOfSecond)] = track;
    }
    *ofA = *ofB = track;
    if (newA) append(a, track);
    // If both rows are the same new feature, both pointers are equal and it gets one row.
    if (newB && ofA != ofB) append(b, track);
}

void Tracks::forEach(const std::function<void(const PointRow& row)>& work) const {
    // Sorts the rows by point and image. When one image sees a point twice, the point is wrong.
    std::vector<int32_t> rays(joinedInto_.size());
    std::vector<bool> twice(joinedInto_.size());
    {
        // Root in the high half, image in the low: two features of image 7 in track 3 give equal
        // neighbours after sorting. The block frees this list before the callbacks run.
        std::vector<uint64_t> order(count_);
        for (size_t i = 0; i < count_; ++i)
            order[i] = uint64_t{rootOf(trackOf_[i])} << 32 | static_cast<uint32_t>(sightingAt(i).image);
        std::sort(order.begin(), order.end());
        for (size_t i = 0; i < count_; ++i) {
            // Counts rows, so an image with two features in one track adds two.
            ++rays[order[i] >> 32];
            if (i > 0 && order[i] == order[i - 1]) twice[order[i] >> 32] = true;
        }
    }
    for (size_t i = 0; i < count_; ++i) {
        const Seen& sighting = sightingAt(i);
        const uint32_t track = rootOf(trackOf_[i]);
        work({.image = sighting.image,
              .point = static_cast<int32_t>(track),
              .type = sighting.image < 1 ? controlPoint : tiePoint,
              .status = !twice[track],
              .place = {sighting.x, sighting.y, sighting.z},
              .v1 = sighting.v1,
              .v2 = sighting.v2,
              .score = sighting.score,
              .scale = sighting.scale,
              .rays = rays[track],
              .feature = sighting.feature,
              .tag = {}});
    }
}

void Tracks::clear() {
    for (Seen* memory : pages_) ::munmap(memory, page * sizeof(Seen));
    if (file_ >= 0) ::close(file_);
    file_ = -1;
    count_ = 0;
    pages_.clear();
    // Swapping with an empty vector gives the memory back, while clear() would keep the capacity.
    std::vector<uint32_t>().swap(trackOf_);
    std::vector<uint32_t>().swap(joinedInto_);
    std::unordered_map<uint64_t, uint32_t>().swap(tracks_);
}

}  // namespace vexa
