/*
 * Finds groups of images that overlap on the ground but aren't joined by enough common tie points.
 * The footprints are read and sorted by their left edge, and their indexes in that order identify
 * the images in all later steps. Shared points first merge images into groups; a sweep from left
 * to right then looks for overlaps between different groups. Each overlap that is reported merges
 * its groups in a second grouping, so no connection is told twice.
 */
#include "host/untied.h"

#include <vexa/geometry.h>

#include <algorithm>
#include <map>
#include <numeric>

namespace host {
namespace {

constexpr auto doing = "looking for images that nothing joins";

// A group is known by the index of its root, which a later join can change. Results of of() may
// therefore be kept as keys only when no more joins follow.
class Groups {
public:
    explicit Groups(size_t count) : parents_(count) { std::iota(parents_.begin(), parents_.end(), size_t{0}); }
    size_t of(size_t one) {
        while (parents_[one] != one) one = parents_[one] = parents_[parents_[one]];
        return one;
    }
    void join(size_t a, size_t b) { parents_[of(a)] = of(b); }

private:
    std::vector<size_t> parents_;
};

struct Footprint {
    int64_t image = 0;
    Ref<IGeometry> shape;
    double left = 0, bottom = 0, right = 0, top = 0, area = 0;
};

double areaOf(IGeometry* shape) {
    double area = 0;
    const auto measured = queryAs<IAreaCentre>(shape);
    // A shape that can't be measured has area 0 and is treated as empty.
    if (measured) check(measured->get_Area(&area), doing);
    return area;
}

std::vector<Footprint> footprintsIn(const RegistrationTables& tables) {
    std::vector<Footprint> result;
    Ref<ICursor> rows;
    check(tables.catalog()->Search(where(std::string("Alignment = 2 AND ") + imagesInUse).get(), rows.out()), doing);
    // check throws on errors, so the loop ends only at a success code other than S_OK, after the
    // last row.
    for (Ref<IRow> row; check(rows->NextRow(row.out()), doing) == S_OK; row = nullptr) {
        Footprint footprint;
        Ref<IEnvelope> box;
        check(row->get_OID(&footprint.image), doing);
        check(row.query<IFeature>()->get_Shape(footprint.shape.out()), doing);
        if (!footprint.shape) continue;
        check(footprint.shape->get_Envelope(box.out()), doing);
        check(box->QueryCoords(&footprint.left, &footprint.bottom, &footprint.right, &footprint.top), doing);
        footprint.area = areaOf(footprint.shape.get());
        if (footprint.area > 0) result.push_back(std::move(footprint));
    }
    std::ranges::sort(result, {}, &Footprint::left);
    return result;
}

// Groups the images that share enough tie points used by the adjustment (union-find).
Groups joinedByPoints(const RegistrationTables& tables, const std::vector<Footprint>& images) {
    std::map<int64_t, size_t> places;
    for (size_t i = 0; i < images.size(); ++i) places[images[i].image] = i;
    std::vector<std::pair<int64_t, size_t>> sightings;
    if (const Ref<ITable> points = tables.find(RegistrationTables::solutionPoints))
        eachRow(points.get(), "ImageID > 0 AND PointID > 0 AND Status > 0", std::array{"ImageID", "PointID"},
                [&](int64_t, const auto& numbers) {
                    if (const auto found = places.find(std::lround(numbers[0])); found != places.end())
                        sightings.emplace_back(std::lround(numbers[1]), found->second);
                });
    // Brings the sightings of a point together, ordered by image, so a pair of images has the same
    // key at every point.
    std::ranges::sort(sightings);
    constexpr int minShared = 4;  // one or two shared points may be wrong
    std::map<std::pair<size_t, size_t>, int> shared;
    Groups groups(images.size());
    // Pairs each sighting with the earlier ones of the same point: images 0, 2 and 3 give (0, 2),
    // (0, 3) and (2, 3). A pair is joined once, when its count reaches the minimum.
    for (size_t from = 0, to; from < sightings.size(); from = to)
        for (to = from; to < sightings.size() && sightings[to].first == sightings[from].first; ++to)
            for (size_t i = from; i < to; ++i)
                if (++shared[{sightings[i].second, sightings[to].second}] == minShared)
                    groups.join(sightings[i].second, sightings[to].second);
    return groups;
}

bool overlap(const Footprint& a, const Footprint& b) {
    constexpr double enough = 0.1;  // of the smaller image; smaller overlaps may show no common features
    const double width = std::min(a.right, b.right) - std::max(a.left, b.left),
                 height = std::min(a.top, b.top) - std::max(a.bottom, b.bottom),
                 least = enough * std::min(a.area, b.area);
    // The common box can't be smaller than the common area, so this spares the costly intersection
    // for most distant pairs. For areas of 100 and 40, at least 4 must be shared.
    if (!(width > 0) || !(height > 0) || width * height < least) return false;
    Ref<IGeometry> common;
    check(a.shape.query<ITopologicalOperator>()->Intersect(b.shape.get(), common.out()), doing);
    return common && areaOf(common.get()) >= least;
}

}  // namespace

std::vector<Untied> untiedGroups(const RegistrationTables& tables) {
    const std::vector<Footprint> images = footprintsIn(tables);
    // tiedGroups stays as the points made it, while toldGroups also takes in reported overlaps. If
    // A, B and C all overlap, two connections are reported and the third is skipped.
    Groups tiedGroups = joinedByPoints(tables, images), toldGroups = tiedGroups;
    std::map<size_t, std::vector<int64_t>> members;
    for (size_t i = 0; i < images.size(); ++i) members[tiedGroups.of(i)].push_back(images[i].image);
    std::vector<Untied> result;
    if (members.size() < 2) return result;
    for (auto& [group, ids] : members) std::ranges::sort(ids);
    for (size_t i = 0; i < images.size(); ++i)
        for (size_t k = i + 1; k < images.size() && images[k].left < images[i].right; ++k) {
            if (toldGroups.of(i) == toldGroups.of(k) || !overlap(images[i], images[k])) continue;
            toldGroups.join(i, k);
            // The lists come from tiedGroups, so they don't include groups that were merely
            // reported as neighbours. The smaller group is put first.
            Untied groups{members[tiedGroups.of(i)], members[tiedGroups.of(k)]};
            if (groups.images.size() > groups.otherImages.size()) std::swap(groups.images, groups.otherImages);
            result.push_back(std::move(groups));
        }
    return result;
}

}  // namespace host
