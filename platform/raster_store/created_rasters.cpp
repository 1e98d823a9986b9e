/*
 * Maps the identity in a raster's state to what was noted at its creation, in one table for the
 * whole process behind a mutex. Entries don't follow a path by themselves: when a change gives a
 * raster another identity, passOnCreated has to move its entry.
 */
#include "platform/raster_store/created_rasters.h"

#include "platform/core/file.h"
#include "platform/raster_store/waiting_edits.h"

#include <map>
#include <mutex>

namespace vexa {
namespace {

struct All {
    std::mutex mutex;
    std::map<std::string, CreatedRaster, std::less<>> byIdentity;
};
All& all() {
    static All& created = *new All;  // sources may outlive main
    return created;
}

}  // namespace

void noteCreated(const std::string& path, const CreatedRaster& raster) {
    if (!fileExists(path)) return;  // it is in a cloud store
    const std::string identity = identityIn(stateOfRaster(path));
    const std::lock_guard lock(all().mutex);
    all().byIdentity.insert_or_assign(identity, raster);
}

std::optional<CreatedRaster> createdRaster(const std::string& path) {
    const std::string identity = identityIn(stateOfRaster(path));
    const std::lock_guard lock(all().mutex);
    const auto known = all().byIdentity.find(identity);
    return known == all().byIdentity.end() ? std::nullopt : std::optional(known->second);
}

void noteCreatedCopy(const std::string& copy, const std::string& raster) {
    // A raster of unknown origin must not get the default, which would claim open holes for its
    // copy.
    noteCreated(copy, createdRaster(raster).value_or(CreatedRaster{.hasOpenHoles = false}));
}

void passOnCreated(std::string_view oldState, std::string_view newState) {
    const std::string now = identityIn(newState);
    const std::lock_guard lock(all().mutex);
    const auto old = all().byIdentity.extract(identityIn(oldState));
    // An entry already noted for the new state wins over the old one. If the old state was
    // unknown, the new one is forgotten too, even if noteCreatedCopy has noted it.
    if (old) all().byIdentity.try_emplace(now, old.mapped());
    else all().byIdentity.erase(now);
}

}  // namespace vexa
