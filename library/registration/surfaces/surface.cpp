// Makes a raster of heights between the points of an adjustment or a laser scanner.
#include <vexa/data_elements.h>
#include <vexa/mosaic.h>
#include <vexa/pixel_filters.h>

#include "platform/com/activation.h"
#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/core/progress.h"
#include "platform/core/still_wanted.h"
#include "platform/core/trace.h"
#include "platform/core/usable_memory.h"
#include "platform/function_rasters/clipped_source.h"
#include "platform/function_rasters/derived_source.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/geometry/shape_algebra.h"
#include "platform/raster_core/as_area.h"
#include "platform/raster_core/cell_source.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/save_raster.h"
#include "registration/base/catalog_images.h"
#include "registration/base/ground_units.h"
#include "registration/base/point_surface.h"
#include "registration/base/point_table.h"
#include "registration/surfaces/agreeing_points.h"
#include "registration/surfaces/bare_ground.h"
#include "registration/surfaces/beyond_points.h"
#include "registration/surfaces/cell_means.h"
#include "registration/surfaces/covered_area.h"
#include "registration/surfaces/drawn_surface.h"
#include "registration/surfaces/las_file.h"
#include "registration/surfaces/operations.h"
#include "xform/ground.h"

#include <algorithm>
#include <memory>
#include <regex>
#include <set>
#include <tuple>
#include <unordered_map>
#include <vector>

#include <sys/sysinfo.h>

namespace vexa {
namespace {

struct Cloud {
    SpatialReference map;
    double unit = 1;  // metres for a unit of height
    Shape points{.kind = ShapeKind::multipoint};
    Box2 extent;

    void add(const WKSPointZ& p) {
        points.points.push_back({p.x, p.y});
        points.z.push_back(p.z);
    }
};

struct Accepted {
    double minHeight = -INFINITY, maxHeight = INFINITY;
    explicit Accepted(const SurfaceToMake& asked) {
        if (asked.maximumZ > asked.minimumZ) {
            minHeight = asked.minimumZ;
            maxHeight = asked.maximumZ;
        }
    }
    bool operator()(const WKSPointZ& p) const {
        return p.z >= minHeight && p.z <= maxHeight && std::isfinite(p.x + p.y);
    }
};

struct GroundPlace {
    int32_t point = 0;
    WKSPointZ place{NAN, NAN, NAN};
    double error = NAN;
    void fields(auto& a) { a("PointID", point), a("Shape", place), a("StdZ", error); }
};
struct PointSeen {
    int32_t point = 0;
    void fields(auto& a) { a("PointID", point); }
};

// How many images see each point.
std::unordered_map<int32_t, int32_t> sightsIn(IUnknown* points) {
    std::unordered_map<int32_t, int32_t> sights;
    const Records<PointSeen> rows(points);
    PointSeen row;
    for (auto found = rows.search({.where = "ImageID > 0 AND Status > 0"}); found.nextRecord(row);) ++sights[row.point];
    return sights;
}

std::string folderOf(IWorkspace* workspace) {
    if (!workspace) return "";
    Bstr path;
    check(workspace->get_PathName(path.out()));
    return path.str();
}

// A mosaic dataset has the photos beside the table of their points. Null for other tables.
Ref<IMosaicDataset> mosaicBeside(IUnknown* points) {
    Ref<IWorkspace> home;
    if (const auto table = queryAs<IDataset>(points)) table->get_Workspace(home.out());
    const std::string path = folderOf(home.get());
    if (!hasExtension(path, ".qmd")) return nullptr;
    auto mosaic = create<IMosaicDataset>(classes::MosaicDataset);
    check(mosaic->Open(Bstr(path)));
    return mosaic;
}

// The unit of the points' heights, in metres. Those of photos don't depend on the map.
double unitOfHeights(IUnknown* points, const SpatialReference& map) {
    const auto mosaic = mosaicBeside(points);
    return mosaic ? heightUnitOf(CatalogImages(mosaic.get())) : metresPerHeight(map);
}

// Adds the points at the height of the ground below them, or at their own, as far as its error allows. Of several points
// in one place, only the lowest is left.
void addSettled(std::vector<SeenPoint> points, bool isTerrain, Cloud& cloud) {
    if (points.empty()) return;
    std::ranges::sort(points, {}, [](const SeenPoint& p) { return std::tuple(p.place.x, p.place.y, p.place.z); });
    const auto others =
        std::ranges::unique(points, {}, [](const SeenPoint& p) { return std::pair(p.place.x, p.place.y); });
    points.erase(others.begin(), others.end());

    const Coord middle = cloud.extent.centre(), unit = groundUnits(cloud.map, middle);
    const double metres = cloud.map.isProjected() ? cloud.map.unitFactor() : 1;
    std::vector<WKSPointZ> places;
    std::vector<double> errors;
    for (const auto& [p, sights, error] : points) {
        cloud.points.points.push_back({p.x, p.y});
        places.push_back({(p.x - middle.x) * unit.x * metres, (p.y - middle.y) * unit.y * metres, p.z * cloud.unit});
        errors.push_back(error * cloud.unit);
    }
    cloud.points.z = isTerrain ? groundBelow(places, errors) : steadyHeights(places, errors);
    for (double& height : cloud.points.z) height /= cloud.unit;
}

Cloud adjustedPoints(const SurfaceToMake& surfaceToMake) {
    const Records<GroundPlace> rows(surfaceToMake.points);
    Query query;
    std::unordered_map<int32_t, int32_t> sights;
    if (rows.has("ImageID") && rows.has("Status")) {
        if (rows.has("PointID")) sights = sightsIn(surfaceToMake.points);
        query.where = "ImageID = 0 AND Status > 0";
        if (surfaceToMake.maximumResidual > 0 && rows.has("Residual"))
            query.where += " AND Residual < " + numberText(surfaceToMake.maximumResidual);
    }
    Cloud cloud{.map = rows.table().schema().reference};
    // When cameras count in another unit than the map's heights, the surface is in metres.
    const double given = unitOfHeights(surfaceToMake.points, cloud.map);
    const bool isToldByMap = std::fabs(given - metresPerHeight(cloud.map)) < 1e-9;
    cloud.unit = isToldByMap ? given : 1;
    const double scale = given / cloud.unit;
    const Accepted accepted(surfaceToMake);
    GroundPlace row;
    std::vector<SeenPoint> points;
    for (auto found = rows.search(query); found.nextRecord(row);) {
        if (std::isfinite(row.place.x + row.place.y)) cloud.extent.add(Coord{row.place.x, row.place.y});
        if (!accepted(row.place)) continue;
        const auto seen = sights.find(row.point);
        points.push_back(
            {row.place, seen == sights.end() ? 0 : seen->second, std::isfinite(row.error) ? row.error : 0});
    }
    points = agreeingPoints(std::move(points));
    for (SeenPoint& point : points) {
        point.place.z *= scale;
        point.error *= scale;
    }
    if (surfaceToMake.isTerrain || std::ranges::any_of(points, [](const SeenPoint& point) { return point.error > 0; }))
        addSettled(std::move(points), surfaceToMake.isTerrain, cloud);
    else
        for (const SeenPoint& point : points) cloud.add(point.place);
    if (surfaceToMake.extent) cloud.extent = boxIn(surfaceToMake.extent, newReference(cloud.map).get());
    return cloud;
}

struct LaserPaths {
    std::vector<std::string> plain, packed;
};

// `name` stands for a file, for all files of a folder, or for those that fit a pattern.
LaserPaths filesAt(const std::string& name) {
    const std::string path = absolutePath(name);
    const auto facts = files::facts(path);
    if (facts && !facts->isFolder) return {{path}};
    const PathParts parts = splitPath(path);
    const std::string folder = facts ? path : parts.folder, pattern = facts ? "*.las" : parts.name;
    LaserPaths paths;
    for (const files::Entry& entry : files::list(folder)) {
        const std::string fileName = splitPath(entry.name).name;
        if (entry.facts.isFolder) continue;
        if (matchesFilter(fileName, pattern)) paths.plain.push_back(folder + "/" + entry.name);
        else if (facts && hasExtension(fileName, ".laz")) paths.packed.push_back(folder + "/" + entry.name);
    }
    if (paths.plain.empty()) paths.plain.swap(paths.packed);  // the error when one is read tells how to unpack it
    if (paths.plain.empty()) fail(STG_E_FILENOTFOUND, "There are no LAS files at " + name + ".");
    std::ranges::sort(paths.plain);
    std::erase_if(paths.packed, [&](const std::string& packed) {  // whose plain file is in the folder, too
        return std::ranges::binary_search(paths.plain, withExtension(packed, "las"));
    });
    return paths;
}

int64_t freeSwap() {
    struct sysinfo system {};
    return ::sysinfo(&system) == 0 ? static_cast<int64_t>(system.freeswap) * system.mem_unit : 0;
}

// Positions of the progress bar, out of 1000, when the laser points are read, and when their triangles are drawn.
constexpr int64_t barWhenRead = 300, barWhenDrawn = 600;

double inTwoDigits(double number) {
    const double scale = std::pow(10, 1 - std::floor(std::log10(number)));
    return std::round(number * scale) / scale;
}

// How far points lie apart where they are typically dense, in two digits.
double distanceBetween(const Box2& extent, double mostCount, auto&& forEachPoint) {
    constexpr ptrdiff_t fewBlocks = 20;
    constexpr int mostRounds = 6;
    double block = 10 * std::sqrt(extent.width() * extent.height() / mostCount), distance = 1;
    if (!(block > 0 && std::isfinite(block))) return distance;  // there will be no surface
    for (int round = 0; round < mostRounds; ++round) {
        const auto columns = static_cast<int64_t>(extent.width() / block) + 1;
        std::unordered_map<int64_t, uint32_t> countOf;
        int64_t last = -1;
        uint32_t* count = nullptr;
        uint64_t all = 0, denser = 0;
        forEachPoint([&](const Coord& point) {
            if (!extent.contains(point)) return;
            const int64_t place = static_cast<int64_t>((point.y - extent.yMin) / block) * columns +
                                  static_cast<int64_t>((point.x - extent.xMin) / block);
            if (place != last) count = &countOf[last = place];
            ++*count;
            ++all;
        });
        if (all == 0) return 1;
        // Half of the points lie in denser blocks. Blocks at an edge have few.
        std::vector<uint32_t> counts;
        for (const auto& entry : countOf) counts.push_back(entry.second);
        std::ranges::sort(counts, std::greater());
        const auto typical = std::ranges::find_if(counts, [&](uint32_t some) { return 2 * (denser += some) >= all; });
        distance = block / std::sqrt(*typical);
        // Points may lie in places far from each other, which only fill a part of such large blocks.
        if (typical - counts.begin() >= fewBlocks || 20 * distance > block) break;
        block = 10 * distance;
    }
    return inTwoDigits(distance);
}

// Between places far from each other, cells as small as the points lie apart could fill whole disks with nothing.
double affordableCell(double distance, const Box2& area, double pointCount, RasterStatusHelper& status) {
    constexpr double manyCells = 1e8, cellsAPoint = 1000;
    const double least = std::sqrt(area.width() * area.height() / std::max(manyCells, cellsAPoint * pointCount));
    if (distance >= least || !std::isfinite(least)) return distance;
    const double cell = inTwoDigits(least);
    status.FireMessage("The points lie in places far from each other. With cells of " + numberText(distance) +
                       ", which suit them, one surface of all would be too large, so its cells are " +
                       numberText(cell) + " wide. Surfaces of single places show more.");
    return cell;
}

// The clouds of photos are called City_3_1.las, and those of single pairs City_pair_7_9.las. Where both are there, the pairs
// have been joined already, without their errors. Lasers' files may have any names.
std::vector<LasFile> withoutJoinedPairs(const std::vector<LasFile>& all) {
    const std::regex numbered(R"((.*)_\d+_\d+(_f)?\.las)");
    const auto seriesOf = [&](const LasFile& file) {
        std::smatch parts;
        return file.isOfPhotos() && std::regex_match(file.path(), parts, numbered) ? parts.str(1) : "";
    };
    std::set<std::string> joined;
    for (const LasFile& file : all) joined.insert(seriesOf(file) + "_pair");
    std::vector<LasFile> rest;
    for (const LasFile& file : all)
        if (!joined.contains(seriesOf(file))) rest.push_back(file);
    return rest;
}

// The files of laser points that a caller gives. Files of several zones come into the map of the first.
class LaserFiles {
public:
    explicit LaserFiles(IUnknown* points) {
        std::string path;
        if (const auto element = queryAs<IDataElement>(points)) {
            Bstr text;
            check(element->get_CatalogPath(text.out()));
            path = text.str();
            Ref<ISpatialReference> reference;
            if (const auto geographic = element.query<IDEGeoDataset>())
                check(geographic->get_SpatialReference(reference.out()));
            map_ = systemOf(reference.get());
        } else if (const auto properties = queryAs<IPropertySet>(points)) {
            path = property(properties.get(), "path").text();
        }
        if (path.empty())
            fail(E_INVALIDARG, "The surface needs points: a feature class, or the path of a point cloud.");
        LaserPaths paths = filesAt(path);
        files_ = withoutJoinedPairs({paths.plain.begin(), paths.plain.end()});
        packedFiles_ = std::move(paths.packed);
        isMapGiven_ = map_.isKnown();
        for (const LasFile& file : files_)
            if (!map_.isKnown()) map_ = file.reference();
        for (const LasFile& file : files_)  // empty files may tell any extent
            areas_.push_back(file.count() > 0 ? projected(file.extent(), toMap(file)) : Box2());
    }

    const SpatialReference& map() const { return map_; }
    const std::vector<std::string>& packedFiles() const { return packedFiles_; }  // they are left out
    int64_t count() const {
        int64_t all = 0;
        for (const LasFile& file : files_) all += static_cast<int64_t>(file.count());
        return all;
    }
    bool areOfPhotos() const { return std::ranges::all_of(files_, &LasFile::isOfPhotos); }
    Box2 extent() const {
        Box2 all;
        for (const Box2& area : areas_) all.add(area);
        return all;
    }
    // Headers may tell a larger area than the points have, which `extent` follows from then on.
    double distance(RasterStatusHelper& status) {
        return distanceBetween(extent(), static_cast<double>(count()), [&](auto&& take) {
            for (size_t i = 0; i < files_.size(); ++i) {
                const Projection onMap = toMap(files_[i]);
                int64_t readCount = 0;
                Box2 area;
                files_[i].readPoints([&](LasPoint point) {
                    if (++readCount % 65536 == 0) status.FireSteps(0);
                    if (!onMap.isIdentity()) onMap.apply(&point.place.x, &point.place.y, &point.place.z, 1);
                    const Coord place{point.place.x, point.place.y};
                    if (areas_[i].contains(place)) area.add(place);
                    if (point.echo <= 1) take(place);
                });
                if (!area.isEmpty()) areas_[i] = area;
            }
        });
    }
    // The outline of the area that the files cover together. Gaps between them belong to it if they are enclosed, or at most
    // `gapWidth` wide. It lies a `margin` beyond the outermost points, so that cells on the edge are inside.
    Shape outline(double gapWidth, double margin) const {
        std::vector<Shape> fileAreas;
        for (const Box2& area : areas_)
            if (!area.isEmpty()) fileAreas.push_back(polygonOf(area.grown(gapWidth / 2, gapWidth / 2)));
        const Shape common = bufferOf(unionOf(fileAreas), margin - gapWidth / 2);
        const std::vector<std::vector<size_t>> around = ringsAround(common);
        Shape outline{.kind = ShapeKind::polygon};
        for (size_t i = 0; i < common.partCount(); ++i)
            if (around[i].empty()) outline.addPart(common.part(i));
        return outline;
    }
    // Calls `take` with the points in an area, on the map, and tells whether there is an earlier echo of the same pulse.
    // After each file, it calls `finish` with the file's path. Returns the extent of these points. Headers may tell
    // another one, so `extent` and `outline` follow the points from then on.
    Box2 readPoints(const Box2& area, RasterStatusHelper& status, auto&& take, auto&& finish) {
        Box2 extent;
        int64_t readCount = 0;
        const int64_t all = count();
        EchoCounts echoCounts(files_.size());
        for (size_t i = 0; i < files_.size(); ++i) {
            if (!area.touches(areas_[i])) continue;
            const LasFile& file = files_[i];
            const Projection onMap = toMap(file);
            const double rise = metresPerHeight(mapOf(file), map_) / metresPerHeight(map_);
            const bool hasFirstEchoes = this->hasFirstEchoes(i, echoCounts);
            Box2 fileExtent, extentBeyond;
            uint64_t beyondCount = 0;
            file.readPoints([&](LasPoint point) {
                if (++readCount % 65536 == 0) status.FirePosition(barWhenRead * readCount / all);
                if (!onMap.isIdentity()) onMap.apply(&point.place.x, &point.place.y, &point.place.z, 1);
                point.place.z *= rise;
                const Coord place{point.place.x, point.place.y};
                if (!area.contains(place)) return extentBeyond.add(place), static_cast<void>(++beyondCount);
                fileExtent.add(place);
                take(point, hasFirstEchoes && point.echo > 1);
            });
            finish(file.path());
            extent.add(fileExtent);
            // Fewer may be errors, such as zeros.
            if (beyondCount > 1 + file.count() / 1000) fileExtent.add(extentBeyond);
            areas_[i] = fileExtent;
        }
        return extent;
    }

private:
    using EchoCounts = std::vector<std::optional<LasFile::EchoCounts>>;  // of each file that was asked so far

    // Whether most pulses whose later echoes are in a file have their first echo there, too, or in another file of the same
    // area: some surveys keep ground points, or last echoes, in files of their own. Where there are no other points, most
    // first echoes are missing.
    bool hasFirstEchoes(size_t file, EchoCounts& counts) const {
        const auto countsIn = [&](size_t i) {
            if (!counts[i]) counts[i] = files_[i].estimateEchoes();
            return *counts[i];
        };
        const auto sizeOf = [](const Box2& area) { return area.width() * area.height(); };
        const double secondCount = countsIn(file).second;
        double firstCount = countsIn(file).first;
        for (size_t i = 0; i < files_.size() && secondCount > 0 && 2 * firstCount <= secondCount; ++i) {
            const double commonSize = sizeOf(areas_[i].intersection(areas_[file]));
            if (i != file && commonSize > 0) firstCount += commonSize / sizeOf(areas_[i]) * countsIn(i).first;
        }
        return 2 * firstCount > secondCount;
    }

    const SpatialReference& mapOf(const LasFile& file) const {
        return isMapGiven_ || !file.reference().isKnown() ? map_ : file.reference();
    }
    Projection toMap(const LasFile& file) const { return {mapOf(file), map_}; }

    std::vector<LasFile> files_;
    std::vector<std::string> packedFiles_;
    std::vector<Box2> areas_;  // of the files, on the map
    SpatialReference map_;
    bool isMapGiven_ = false;
};

struct LaserCloud {
    SpatialReference map;
    Box2 extent;
    Shape outline;                             // beyond it, triangles would join points that are far from each other
    std::unique_ptr<CoveredArea> coveredArea;  // of photos, whose wide gaps are mostly water
    std::unique_ptr<const MemoryShare> memory;
    std::unique_ptr<CellMeans> means;  // one point for each cell
};

// Later echoes come from inside of trees, and from the ground below: with them, a surface would lie between both. Makers'
// own classes are often errors, such as clouds and birds.
bool isWanted(const LasPoint& point, bool isLaterEcho, bool isTerrain) {
    if (isTerrain) return point.kind == LasPoint::ground || point.kind == LasPoint::keyPoint;
    return !isLaterEcho && point.kind != LasPoint::lowNoise && point.kind != LasPoint::highNoise &&
           point.kind <= LasPoint::lastCommon;
}

// `isDrawn` tells that triangles are drawn while the points are taken. Other surfaces need all points in memory.
LaserCloud laserPoints(LaserFiles& files, const SurfaceToMake& surfaceToMake, bool isDrawn,
                       RasterStatusHelper& status) {
    LaserCloud cloud{.map = files.map(), .extent = files.extent()};
    if (surfaceToMake.extent) cloud.extent = boxIn(surfaceToMake.extent, newReference(cloud.map).get());

    // Also reads points beyond the edge, because they shape the surface there. Ground points may be sparse, so the
    // margin is wider for them.
    const double beyond = (surfaceToMake.isTerrain ? 200 : 20) * surfaceToMake.cellWidth;
    const Box2 neededArea = cloud.extent.grown(beyond, beyond);
    // The header of a damaged file may tell any extent.
    if (!(std::max(neededArea.width() / surfaceToMake.cellWidth, neededArea.height() / surfaceToMake.cellHeight) <
          1e12))
        fail(E_INVALIDARG, "The extent of the laser points is too large for these cells.");
    // A surface that doesn't fit is refused while the points are read, not hours later. Swap space counts: a slow
    // surface is better than a refused one.
    constexpr int64_t bytesACell = 150, fewCells = 1'000'000;  // parts with fewer cells would make too many files
    if (isDrawn) cloud.memory = std::make_unique<MemoryShare>(files.count() * CellMeans::bytesACell);
    cloud.means =
        std::make_unique<CellMeans>(neededArea, surfaceToMake.cellWidth, surfaceToMake.cellHeight,
                                    isDrawn ? std::max(cloud.memory->bytes() / CellMeans::bytesACell, fewCells)
                                            : (freeMemory() + freeSwap()) / bytesACell,
                                    isDrawn ? CellMeans::goesToFiles : CellMeans::isRefused);
    if (files.areOfPhotos()) {
        // Behind a house, photos leave gaps of some metres, however high they were taken.
        const double cell = surfaceToMake.cellWidth, metre = 1 / (cloud.map.isProjected() ? cloud.map.unitFactor() : 1);
        cloud.coveredArea = std::make_unique<CoveredArea>(neededArea, 2 * cell, std::max(10 * metre, 10 * cell));
    }
    const Accepted accepted(surfaceToMake);
    int64_t count = 0, wantedCount = 0;
    std::vector<std::string> filesWithoutWanted;
    const Box2 covered = files.readPoints(
        neededArea, status,
        [&](const LasPoint& point, bool isLaterEcho) {
            ++count;
            if (cloud.coveredArea) cloud.coveredArea->add({point.place.x, point.place.y});
            if (!isWanted(point, isLaterEcho, surfaceToMake.isTerrain)) return;
            ++wantedCount;
            if (accepted(point.place)) cloud.means->add(point.place);
        },
        [&, countBefore = count, wantedBefore = wantedCount](const std::string& path) mutable {
            if (count > countBefore && wantedCount == wantedBefore) filesWithoutWanted.push_back(path);
            countBefore = count, wantedBefore = wantedCount;
        });
    if (!surfaceToMake.extent) {
        const Box2 extent = files.extent();
        if (!extent.isEmpty() && !neededArea.holds(extent)) {  // headers told another extent than the points have
            cloud = {};                                        // frees its memory for the next attempt
            return laserPoints(files, surfaceToMake, isDrawn, status);
        }
        cloud.extent = covered;
    }
    if (cloud.coveredArea) {
        cloud.coveredArea->settle();
        if (!surfaceToMake.extent) cloud.extent = cloud.extent.intersection(cloud.coveredArea->extent());
    }
    cloud.outline = files.outline(200 * surfaceToMake.cellWidth, surfaceToMake.cellWidth);
    if (wantedCount == 0 && surfaceToMake.isTerrain && !covered.isEmpty())
        fail(E_INVALIDARG, "None of the laser points is classified as ground.");
    // The surface goes on there, and looks as good as elsewhere.
    if (surfaceToMake.isTerrain && !filesWithoutWanted.empty())
        status.FireMessage("No points are classified as ground in " + std::to_string(filesWithoutWanted.size()) +
                           " of the files, such as " + filesWithoutWanted[0] +
                           ": heights there are interpolated from those around.");
    return cloud;
}

// A surface without what was interpolated across wide gaps between points.
class GappedSurface final : public CellSource {
public:
    GappedSurface(Pixels surface, std::unique_ptr<CoveredArea> area)
        : surface_(std::move(surface)), area_(std::move(area)) {}
    std::shared_ptr<const SourceShape> shape() const override { return surface_->shape(); }
    Origin originOf(int32_t) const override { return {}; }
    bool isCostly() const override { return surface_->isCostly(); }

private:
    void readCells(int32_t, const CellWindow& window, std::span<const Plane> planes) const override {
        surface_->read(1, asArea(window), planes[0]);
        const auto heights = planes[0].as<float>();
        for (int32_t y = 0; y < heights.height; ++y)
            for (int32_t x = 0; x < heights.width; ++x)
                if (!area_->contains(surface_->shape()->grid.centreOf(window.column + x, window.row + y)))
                    heights.mask.put(heights.index(x, y), false);
    }

    const Pixels surface_;
    const std::unique_ptr<CoveredArea> area_;
};

Shape maskOf(IUnknown* features, const SpatialReference& map) {
    if (!features) return {};
    const Table table = tableBehind(features);
    std::vector<Shape> areas;
    Row row;
    for (Cursor rows = table.search(); rows.readNext(row);) areas.push_back(std::move(row.shape));
    const Shape all = unionOf(areas);
    if (!(areaOf(all) > 0)) fail(E_INVALIDARG, "The mask has no area.");
    const SpatialReference& own = table.schema().reference;
    return own.isKnown() && map.isKnown() ? projected(all, Projection(own, map)) : all;
}

// Fills the holes of a surface from another one, and extends it by half its width on all sides. The other surface is
// moved up or down as a whole, by the mean difference where both have heights. A third one, if there is any, has the
// heights where neither of them has any.
class FilledSurface final : public CellSource {
public:
    // `unit` is that of the surface's heights, in metres.
    FilledSurface(Pixels surface, double unit, IUnknown* fill, const Pixels& continued) : surface_(std::move(surface)) {
        SourceShape shape = *surface_->shape();
        const GridGeometry surfaceGrid = shape.grid;
        left_ = surfaceGrid.columns / 2;
        rowsAbove_ = surfaceGrid.rows / 2;
        shape.grid = {surfaceGrid.left - left_ * surfaceGrid.cellWidth,
                      surfaceGrid.top + rowsAbove_ * surfaceGrid.cellHeight,
                      surfaceGrid.cellWidth,
                      surfaceGrid.cellHeight,
                      surfaceGrid.columns + 2 * left_,
                      surfaceGrid.rows + 2 * rowsAbove_};
        shape_ = std::make_shared<const SourceShape>(shape);
        if (continued) continued_.emplace(continued, shape);
        const Ref<IRaster> fillRaster = rasterBehind(Variant(Ref(fill)));
        Ref<ISpatialReference> reference;
        check(fillRaster.query<IRasterProps>()->get_SpatialReference(reference.out()));
        const SpatialReference own = systemOf(reference.get());
        ground_ =
            Ground::readArea(fillRaster.get(), shape.grid.extent(), {surfaceGrid.cellWidth, surfaceGrid.cellHeight},
                             newReference(shape.reference).get(), {.unit = metresPerHeight(own)});
        // Without a reference, the other surface has the unit of this one.
        if (own.isKnown()) scale_ = metresPerHeight(own) / unit;
        compare(surfaceGrid);
    }
    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    Origin originOf(int32_t) const override { return {}; }
    bool isCostly() const override { return true; }
    // False if the other surface has no heights where this one has some, so that it can't be moved to them.
    bool isFitted() const { return meanDifference_.has_value(); }

private:
    void compare(const GridGeometry& inner) {
        const int32_t columns = std::min(inner.columns, 512), rows = std::min(inner.rows, 512);
        const OwnedPlane sample(columns, rows, PT_F32);
        surface_->read(1, {0, 0, double(inner.columns), double(inner.rows)}, sample.plane(), Resampling::bilinear);
        const auto heights = sample.plane().as<float>();
        const GridGeometry places = GridGeometry::divided(inner.extent(), columns, rows);
        double count = 0, heightDifference = 0;
        for (int32_t y = 0; y < rows; ++y)
            for (int32_t x = 0; x < columns; ++x)
                if (const double below = ground_->heightAt(places.centreOf(x, y));
                    isHeight(below) && heights.mask.isValid(heights.index(x, y))) {
                    ++count;
                    heightDifference += heights.at(x, y) - below * scale_;
                }
        if (count > 0) meanDifference_ = heightDifference / count;
    }

    void readCells(int32_t, const CellWindow& window, std::span<const Plane> planes) const override {
        const auto heights = planes[0].as<float>();
        surface_->read(1, asArea({window.column - left_, window.row - rowsAbove_, window.columns, window.rows}),
                       planes[0]);
        for (int32_t y = 0; y < heights.height; ++y)
            for (int32_t x = 0; x < heights.width; ++x) {
                if (heights.mask.isValid(heights.index(x, y))) continue;
                const double below = ground_->heightAt(shape_->grid.centreOf(window.column + x, window.row + y));
                if (!isHeight(below)) continue;
                heights.at(x, y) = static_cast<float>(below * scale_ + meanDifference_.value_or(0));
                heights.mask.put(heights.index(x, y), true);
            }
        if (!continued_) return;
        const OwnedPlane beyond(heights.width, heights.height, PT_F32);
        continued_->read(1, asArea(window), {&beyond.plane(), 1}, Resampling::nearest);
        const auto heightsBeyond = beyond.plane().as<float>();
        for (int32_t y = 0; y < heights.height; ++y)
            for (int32_t x = 0; x < heights.width; ++x) {
                if (heights.mask.isValid(heights.index(x, y))) continue;
                heights.at(x, y) = heightsBeyond.at(x, y);
                heights.mask.put(heights.index(x, y), heightsBeyond.mask.isValid(heightsBeyond.index(x, y)));
            }
    }

    const Pixels surface_;
    std::optional<SourceBelow> continued_;
    std::shared_ptr<const SourceShape> shape_;
    std::shared_ptr<const Ground> ground_;
    int32_t left_ = 0, rowsAbove_ = 0;
    // From the other surface's heights to those of this one.
    double scale_ = 1;
    std::optional<double> meanDifference_;
};

Pixels filteredSurface(const Pixels& surface, int32_t kernel) {
    const auto filter = create<IStockConvolutionFilter>(classes::RasterConvolutionFilter);
    check(filter->put_KernelType(kernel));
    const Ref<IRaster> raster = rasterBehind(Variant(nameOf(surface)));
    check(raster.query<IPixelOperation>()->putref_PixelFilter(filter.query<IPixelFilter>().get()));
    return pixelsOf(raster.get()).source;
}

struct Height {
    WKSPointZ place{NAN, NAN, NAN};
    double residual = NAN;
    void fields(auto& a) { a("Shape", place), a("Residual", residual); }
};

GridGeometry gridOf(const SurfaceToMake& asked, const Box2& extent) {
    if (!(extent.width() > 0 && extent.height() > 0)) fail(E_INVALIDARG, "The points of the surface cover no area.");
    const GridGeometry grid = GridGeometry::fitted(extent, asked.cellWidth, asked.cellHeight, CellRounding::covering);
    if (grid.columns < 1 || grid.rows < 1) fail(E_INVALIDARG, "The surface is smaller than its cells.");
    return grid;
}

Pixels surfaceOf(const SurfaceToMake& asked, const Cloud& cloud, vexaSurfaceMethod method) {
    const GridGeometry grid = gridOf(asked, cloud.extent);
    return pixelsOf(surfaceThrough(cloud.points, grid, cloud.map, method, 0, maskOf(asked.mask, cloud.map)).get())
        .source;
}

// The surface of the same points that goes on up to the edges of the images, so that these can be drawn over it as a
// whole.
Pixels continuedSurface(const SurfaceToMake& asked, IMosaicDataset* mosaic, Cloud cloud, vexaSurfaceMethod method) {
    const GridGeometry grid = gridOf(asked, cloud.extent);
    const CatalogImages images(mosaic, withoutSetAside(mosaic, nullptr).get());
    const double lowest = heightsOf(cloud.points).first * cloud.unit / heightUnitOf(images);
    cloud.extent = grid.extentOf(grid.window(extentWithImages(cloud.extent, cloud.map, images, lowest)));
    const Shape area = areaWithImages(cloud.points, cloud.map, images, lowest);
    if (method != SurfaceInverseDistance)  // inverse distances go on by themselves
        addPointsAround(cloud.points, cloud.extent, cloud.map);
    return pixelsOf(surfaceThrough(cloud.points, gridOf(asked, cloud.extent), cloud.map, method, 0, area).get()).source;
}

Pixels laserSurface(LaserFiles& files, const SurfaceToMake& surfaceToMake, vexaSurfaceMethod method,
                    RasterStatusHelper& status) {
    // The cells have heights of their own. Inverse distances would pull them to the mean of millions of others.
    const bool isDrawn = method != SurfaceNaturalNeighbor;
    if (const size_t count = files.packedFiles().size(); count > 0)
        status.FireMessage("Packed files are left out (" + std::to_string(count) + "), such as " +
                           files.packedFiles()[0] + ". " + LasFile::unpackFirst);
    LaserCloud laser = laserPoints(files, surfaceToMake, isDrawn, status);
    const GridGeometry grid = gridOf(surfaceToMake, laser.extent);
    const auto withGaps = [&](Pixels surface) {
        return laser.coveredArea ? std::make_shared<GappedSurface>(surface, std::move(laser.coveredArea)) : surface;
    };
    if (!isDrawn) {
        Cloud cloud{.map = laser.map, .extent = laser.extent};
        laser.means->take([&](const WKSPointZ& point) { cloud.add(point); });
        return withGaps(clippedSource(surfaceOf(surfaceToMake, cloud, method), grid, laser.outline));
    }
    const Shape mask = maskOf(surfaceToMake.mask, laser.map);
    const auto surface = std::make_shared<DrawnSurface>(grid, laser.map);
    TriangleStream triangles([&](const TriangleStream::Corners& corners) { surface->draw(corners); });
    int64_t drawnCount = 0;
    laser.means->take([&](const WKSPointZ& point) {
        triangles.add(point);
        if (++drawnCount % 1024 != 0) return;
        const double part = std::clamp((point.x - laser.extent.xMin) / laser.extent.width(), 0.0, 1.0);
        status.FirePosition(barWhenRead + std::llround(part * (barWhenDrawn - barWhenRead)));
    });
    if (drawnCount == 0) fail(E_INVALIDARG, "The surface has no points with heights.");
    triangles.finish();
    const Pixels outlinedSurface = withGaps(clippedSource(surface, grid, laser.outline));
    return mask.isEmpty() ? outlinedSurface : clippedSource(outlinedSurface, grid, mask);
}

Ref<IDataset> makeSurface(const Job& job, SurfaceToMake surfaceToMake) {
    const Trace trace(5, "InterpolateDSM", [&] {
        return std::string("Interpolate ") + (surfaceToMake.isTerrain ? "DTM" : "DSM") + " from point cloud.";
    });
    trace.parameters("name", surfaceToMake.name, "dx", surfaceToMake.cellWidth, "dy", surfaceToMake.cellHeight,
                     "interpolation", surfaceToMake.interpolation);
    const std::string wanted = joinPath(folderOf(surfaceToMake.workspace), surfaceToMake.name);
    const auto format = formatOfPath(wanted);
    if (!format) fail(E_INVALIDARG, "There is no format of rasters for " + surfaceToMake.name + ".");
    const std::string path = pathIn(*format, wanted);
    if (fileExists(path)) fail(E_FAIL, path + " exists.");  // before any work is done
    double &width = surfaceToMake.cellWidth, &height = surfaceToMake.cellHeight;
    const bool choosesCells = width == 0 && height == 0;
    if (!choosesCells && !(width > 0 && height > 0)) fail(E_INVALIDARG, "The surface's cells have no size.");

    RasterStatusHelper status(job.cancel);
    status.FireStart(1000);
    const StillWanted asking([&] { status.FireSteps(0); });
    const auto method = equalNoCase(surfaceToMake.interpolation, "IDW")                ? SurfaceInverseDistance
                        : equalNoCase(surfaceToMake.interpolation, "NATURAL_NEIGHBOR") ? SurfaceNaturalNeighbor
                                                                                       : SurfaceTriangles;
    const bool isLaser = !queryAs<IFeatureClass>(surfaceToMake.points);
    const Cloud adjusted = isLaser ? Cloud() : adjustedPoints(surfaceToMake);
    std::optional<LaserFiles> files;
    if (isLaser) files.emplace(surfaceToMake.points);
    if (choosesCells && isLaser) {
        const double distance = files->distance(status);
        const Box2 area =
            surfaceToMake.extent ? boxIn(surfaceToMake.extent, newReference(files->map()).get()) : files->extent();
        width = height = affordableCell(distance, area, static_cast<double>(files->count()), status);
    } else if (choosesCells) {
        const auto count = static_cast<double>(adjusted.points.points.size());
        const double distance = distanceBetween(
            adjusted.extent, count, [&](auto&& take) { std::ranges::for_each(adjusted.points.points, take); });
        width = height = affordableCell(distance, adjusted.extent, count, status);
    }
    const bool isContinued =
        !isLaser && !surfaceToMake.extent && !surfaceToMake.mask && job.args().flag("ExtendToImages");
    const auto mosaic = isContinued ? mosaicBeside(surfaceToMake.points) : nullptr;
    const Pixels continued = mosaic ? continuedSurface(surfaceToMake, mosaic.get(), adjusted, method) : nullptr;
    Pixels pixels = isLaser                            ? laserSurface(*files, surfaceToMake, method, status)
                    : continued && !surfaceToMake.fill ? continued
                                                       : surfaceOf(surfaceToMake, adjusted, method);
    const GridGeometry grid = pixels->shape()->grid;
    const SpatialReference map = pixels->shape()->reference;
    const double unit = isLaser ? metresPerHeight(map) : adjusted.unit;
    if (surfaceToMake.fill) {
        const auto filled = std::make_shared<FilledSurface>(pixels, unit, surfaceToMake.fill, continued);
        if (!filled->isFitted())
            status.FireMessage(
                "The elevation model that fills the surface has no heights where the points lie, so it isn't "
                "raised or lowered to them: the surface may have a cliff where it begins.");
        pixels = filled;
    }
    if (surfaceToMake.filter != SurfaceToMake::noFilter) pixels = filteredSurface(pixels, surfaceToMake.filter);

    SourceShape shape = *pixels->shape();  // other programs must see holes as NoData, and not as a height of 0
    shape.bands[0].noData = std::numeric_limits<float>::lowest();
    // On a map in feet, heights count as feet unless the reference tells that they are metres. Sensors measure them
    // from the ellipsoid.
    if (unit == 1 && metresPerHeight(map) != 1)
        shape.reference = map.withVertical(SpatialReference::ellipsoidalHeights);
    pixels = withShape(pixels, shape);

    CopyOptions options;
    if (format->driver == "GTiff" && std::min(grid.columns, grid.rows) >= 1024)
        options.options = {"BLOCKXSIZE=1024", "BLOCKYSIZE=1024"};
    const int64_t begun = isLaser ? barWhenDrawn : 0;
    options.progress = [&](double done) {
        status.FirePosition(begun + static_cast<int64_t>(done * static_cast<double>(1000 - begun)));
        return true;
    };
    saveRaster(*RasterSource::open(nameOf(pixels)), path, *format, options);
    return openDataset(path).query<IDataset>();
}

}  // namespace

Ref<IDataset> interpolateSurface(const Job& job, const SurfaceToMake& asked) {
    return cancellable([&] { return makeSurface(job, asked); });
}

HRESULT computeZOffset(ITable* table, double height, double* offset, double* residual) {
    if (!table) fail(E_INVALIDARG, "There are no points.");
    double sum = 0, count = 0;
    try {
        for (const Height& point : Records<Height>(table).allRecords({.where = "ImageID = 0 AND PointID = -1"})) {
            if (!std::isnan(point.place.z)) {
                sum += point.place.z;
                ++count;
            }
            if (residual && !std::isnan(point.residual)) *residual = point.residual;
        }
    } catch (const Failure&) {
        return S_FALSE;
    }
    if (offset && height > -9999 && count > 0) *offset = sum / count - height;
    return S_OK;
}

}  // namespace vexa
