// Aligns images with each other: finds links between them, and moves an image by its links.
#include <vexa/mosaic.h>
#include <vexa/raster_geometry.h>

#include "command/commander.h"
#include "command/new_command.h"
#include "command/open_input.h"
#include "platform/com/text.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_store/raster_input.h"
#include "registration/base/apply_adjustment.h"
#include "registration/base/point_table.h"
#include "registration/base/sharpened_parts.h"
#include "registration/pairs/links.h"
#include "registration/pairs/operations.h"
#include "registration/pairs/register_pair.h"
#include "registration/tie_points/matched_image.h"
#include "xform/control_points.h"
#include "xform/file_place.h"
#include "xform/geometry_edits.h"
#include "xform/poly2.h"

#include <cfloat>
#include <numeric>

namespace vexa {
namespace {

// `map` is the reference that both ends of the links are given in. It stays unknown when neither
// raster has one.
struct FoundLinks {
    std::vector<MapLink> links;
    SpatialReference map;
    bool hasFewDetails;
};
// Matches two rasters. The links are in the first raster's reference, if it has one.
FoundLinks linksBetween(const Job& job, IRaster* first, IRaster* second) {
    const Args args = job.args();
    const SpatialReference firstReference = systemOf(referenceShown(first).get()),
                           secondReference = systemOf(referenceShown(second).get());
    // Generation mode 0 compares one block, whatever block count the job carries. The other
    // settings come from the job's parameters, each with a default for when it is absent.
    PairOptions options{.blockSize = job.sampleBlockSize,
                        .blockCount = job.generationMode == 0 ? 1 : job.sampleBlockCount,
                        .density = args.number("MatchPointDensity", 1.0),
                        .expand = args.number("ExpandDistance", -1),
                        .looksCoarse = args.flag("DownSampling", true),
                        .coarseIsEnough = args.flag("Approximation"),
                        .extractBand = args.flag("ExtractBand")};
    // Both sizes must be positive, so a single one is ignored. The matching runs in the second
    // raster's reference, so the size is converted from the first one's reference to that.
    if (const Coord cell{args.number("DownSampleX", 0.0), args.number("DownSampleY", 0.0)}; cell.x > 0 && cell.y > 0) {
        options.coarseCell = cell;
        ProjectCellSize(options.coarseCell.x, options.coarseCell.y, firstReference, secondReference);
    }
    ImageLinks imageLinks = matchImages(first, second, secondReference, options);
    FoundLinks foundLinks{std::move(imageLinks.links), firstReference.isKnown() ? firstReference : secondReference,
                          imageLinks.hasFewDetails};
    // The links come back in the second raster's reference, so both ends are converted to the
    // first's. When a reference is unknown there is nothing to convert between, and the
    // coordinates stay as they are.
    if (firstReference.isKnown() && secondReference.isKnown()) {
        const Projection projection(secondReference, firstReference);
        for (MapLink& link : foundLinks.links) {
            link.from = projection.apply(link.from);
            link.to = projection.apply(link.to);
        }
    }
    return foundLinks;
}

using RasterPair = std::pair<Ref<IRaster>, Ref<IRaster>>;
// The multispectral and the panchromatic raster of a pansharpened image; nothing for other images.
std::optional<RasterPair> pansharpeningInputs(IUnknown* dataset) {
    const std::vector<SharpenedParts> sharpened = sharpenedParts(dataset);
    // Anything but exactly one sharpened image is ambiguous or no sharpening at all, and counts as
    // having no parts.
    if (sharpened.size() != 1) return std::nullopt;
    return RasterPair{rasterBehind(Variant(sharpened[0].colours)), rasterBehind(Variant(sharpened[0].fine))};
}

// Opens the table of a path such as "City.qmd/City_TiePoints"; nothing for any other path.
std::optional<Table> tableAt(const std::string& path) {
    // Splits at the last separator: "City.qmd/City_TiePoints" gives the database "City.qmd" and
    // the table "City_TiePoints". A link file in an ordinary folder fails the database test, and
    // the caller then reads it as text.
    const size_t end = path.find_last_of("/\\");
    if (end == std::string::npos || !Database::isOne(path.substr(0, end))) return std::nullopt;
    return Database::ofThread(path.substr(0, end), Database::read).table(path.substr(end + 1));
}

// The links' places are in `map`, whatever the table's own reference.
Links linksInTable(const Table& table, int32_t image, bool isMeasuredInImage, const SpatialReference& map) {
    const PointTable points(table, {"PointID", "V1", "V2"});
    const SpatialReference& own = table.schema().reference;
    // If either reference is unknown this projects from `map` to itself, so that the coordinates
    // pass through unchanged.
    const Projection projection(own.isKnown() && map.isKnown() ? own : map, map);
    Links links;
    // A link is spread over two records with the same PointID: one of the image, and one with
    // ImageID 0 that holds the place on the ground. Both need a Status above 0, or the point gives
    // no link.
    for (const PointRow& row : points.allRecords({.where = "ImageID = " + numberText(image) + " AND Status > 0"})) {
        const auto ground =
            points.firstRecord({.where = "PointID = " + numberText(row.point) + " AND ImageID = 0 AND Status > 0"});
        // Places measured in the image are not map coordinates and must not be projected.
        const Coord from =
            isMeasuredInImage ? Coord{row.v1, row.v2} : projection.apply(Coord{row.place.x, row.place.y});
        // The sum is not finite as soon as one of its three terms is NaN or infinite, so one test
        // covers them all. The height is not part of it and may be missing.
        if (ground && row.point >= 0 && std::isfinite(from.x + from.y + ground->place.x))
            links.add(from, projection.apply(Coord{ground->place.x, ground->place.y}), ground->place.z);
    }
    return links;
}

// Gives targets without a height that of the ground under the image. Link files have no heights.
void putOnGround(Links& links, const Ref<IRasterDataset>& dataset) {
    Ref<IGeodataXform> transform;
    check(dataset.query<IGeoDataset2>()->get_GeodataXform(transform.out()));
    const auto sensor = innerXform<ISensorXform2>(transform.get());
    // Without a sensor model the loop does not run and heights stay missing. Heights that are
    // already there are kept, since only the gaps are asked from the model.
    for (size_t i = 0; sensor && i < links.size(); ++i)
        if (!isHeight(links.heights[i])) check(sensor->GetNearestZ(links.to[i].x, links.to[i].y, &links.heights[i]));
}

// Packs the targets as one multipoint in `map`, with the heights as its z values. The heights must
// therefore be as many as the targets.
Ref<IPointCollection> collectionOf(const Links& links, const SpatialReference& map) {
    Shape shape;
    shape.kind = ShapeKind::multipoint;
    shape.points = links.to;
    shape.z = links.heights;
    return newGeometry(shape, newReference(map).get()).query<IPointCollection>();
}

// Removes wrong links. Calls `removed` for each, with the index that it has at that moment.
template<class Removed>
void removeWrong(const Job& job, Links& links, int32_t order, double tolerance, bool isLimit, Removed&& removed) {
    // `removed` runs before the link goes, so a callback can still read the link at that index.
    // Each index applies to the list as the earlier removals left it.
    const auto remove = [&](const std::vector<size_t>& wrong) {
        for (const size_t i : wrong) {
            removed(i);
            links.remove(i);
        }
    };
    remove(findBlunders(links, order, job.args().number("Sigma", 3.3), tolerance));
    // The second pass sees only what the blunder search left. It runs only when the caller set a
    // limit, not for a tolerance that was derived from the cell size.
    if (isLimit) remove(findWorst(links, order, tolerance));
}
// Orders whose links can be tested against a fit: 2 passes, while -5 does not.
bool isFitted(int32_t order) { return order == -3 || order == -2 || (order >= 1 && order <= 3); }

// Links of a scan without a place count its pixels. Once the scan has a place, they would move it by thousands of
// kilometres.
void checkBeginOn(const Ref<IRaster>& raster, const Links& links) {
    Ref<IEnvelope> extent;
    check(raster.query<IRasterProps>()->get_Extent(extent.out()));
    const Box2 box = boxOf(extent.get());
    // One link that begins inside is enough. An empty list passes too, because the caller reports
    // that itself.
    if (links.size() == 0 || std::ranges::any_of(links.from, [&](Coord p) { return box.contains(p); })) return;
    // Tells a flipped y from links that are wrong altogether: a start at y = 5 that lies in the
    // extent only as -5 gets the hint about the direction.
    if (std::ranges::any_of(links.from, [&](Coord p) { return box.contains({p.x, -p.y}); }))
        fail(E_INVALIDARG, "None of the links begins on the raster. Count their y upwards: row 5 is -5.");
    fail(E_INVALIDARG,
         "None of the links begins on the raster, which lies in a map. Links that count pixels are for one without "
         "a place: RESET takes an earlier registration back.");
}

// The transform of an image before anybody aligned it: that of its file or, in a catalog, that of the image behind it.
TransformChain xformBeforeAlignment(const Ref<IRasterDataset>& dataset) {
    Ref<IGeodataXform> transform;
    if (const auto item = dataset.query<IMemberDatasets>()) {
        Ref<IEnumDataset> images;
        Ref<IDataset> image;
        check(item->get_Members(images.out()));
        // The enumerator succeeds without S_OK when it has no image, hence the comparison. Only
        // the first member is looked at.
        if (check(images->Next(image.out())) == S_OK && image.query<IGeoDataset2>())
            check(image.query<IGeoDataset2>()->get_GeodataXform(transform.out()));
    } else if (const auto file = fileBehind(dataset)) {
        transform = ownTransform(*file->info());
    }
    return TransformChain::of(transform.get());
}

// Takes the newest alignment back; false when there is none. A sensor model is no alignment, whoever adjusted it.
bool takeBackAlignment(const Ref<IRaster>& raster) {
    const EditedRaster editedRaster(raster.get());
    Ref<IRasterDataset> dataset;
    check(editedRaster.raster->get_RasterDataset(dataset.out()));
    TransformChain chain = editedRaster.ownChain();
    const TransformChain chainBefore = xformBeforeAlignment(dataset);
    VARIANT_BOOL isSame = VARIANT_FALSE;
    // An equal transform means that the control points came with the file itself. They are no
    // alignment that was added later, so they must stay.
    if (controlPointStep(chain) >= 0)
        check(
            chain.combinedXform().query<IClone>()->IsEqual(chainBefore.combinedXform().query<IClone>().get(), &isSame));
    if (isSame || controlPointStep(chain) < 0) return false;
    // Drops the last step. If that leaves fewer steps than the image began with, its first chain
    // is put back whole: with two steps then and two now, one would remain, so the earlier two are
    // set instead.
    chain.steps.pop_back();
    return editedRaster.set(chain.steps.size() < chainBefore.steps.size() ? chainBefore : chain) == S_OK;
}

HRESULT registerByCommand(const Args& args, Variant& result) {
    const auto dataset = openInput<IRasterDataset2>(args, "Raster");
    Ref<IRaster> raster, reference;
    check(dataset->CreateFullRaster(raster.out()));
    // Without this argument `reference` stays null, and registerRaster then needs a link source or
    // a pansharpened image.
    if (const auto other = openDataset(args, "ReferenceRaster").query<IRasterDataset2>();
        other && args.has("ReferenceRaster"))
        check(other->CreateFullRaster(reference.out()));
    const auto parameters = args.object<IPropertySet>("Parameters");
    const Job job({}, parameters ? parameters : newPropertySet(), nullptr);
    // registerRaster looks for a link table only when IMAGEID is set, so without an OID, or with a
    // negative one, a link path is read as a file, unless Parameters already hold an IMAGEID.
    if (args.number("OID", -1) >= 0) setProperty(job.parameters.get(), "IMAGEID", args.number("OID", -1));
    registerRaster(
        job, raster, reference,
        {args.text("Mode"), args.number("GeoTransformType", 1), args.text("LinkFile"), args.text("OutputLinkFile")});
    Ref<IName> name;
    check(dataset.query<IDataset>()->get_FullName(name.out()));
    result = Variant(name);
    return S_OK;
}
CommandHandler registering{"Register", &registerByCommand,
                           "Raster [ReferenceRaster Mode:RESET|REGISTER_MS|CREATE_LINKS GeoTransformType:number "
                           "LinkFile OutputLinkFile OID:number "
                           "Parameters]"};

}  // namespace

// Compares the first image with each of the others and collects all links in one list. Null
// entries are skipped.
Ref<IImageMatchPoints> registerImages(const Job& job, IRaster* first, const std::vector<Ref<IUnknown>>& others) {
    PairMatches pairMatches;
    SpatialReference map = systemOf(referenceShown(first).get());
    // Keeps the first failure only. It is thrown after the loop if no image gave a match; one that
    // did makes the call succeed.
    std::optional<Failure> failure;
    for (const Ref<IUnknown>& other : others) {
        if (!other) continue;
        try {
            const FoundLinks found = linksBetween(job, first, rasterBehind(Variant(other)).get());
            // A first image without a reference takes that of the links found, so that the result
            // can still lie in a map.
            if (!map.isKnown()) map = found.map;
            for (const MapLink& link : found.links) {
                const auto row = [&](Coord place) {
                    // A closer match gets a smaller score: a correlation of 0.9 becomes 0.1. The
                    // places carry no height.
                    return PointRow{
                        .place = {place.x, place.y, NAN}, .v1 = DBL_MAX, .v2 = DBL_MAX, .score = 1 - link.correlation};
                };
                pairMatches.matches.push_back({row(link.from), row(link.to)});
            }
        } catch (const Failure& problem) {  // the other images may still match
            // Cancelling concerns the whole job, so it ends the loop instead of counting as one
            // image's failure.
            if (problem.code() == E_CANCELLED || problem.code() == E_ABORT) throw;
            if (!failure) failure = problem;
        }
    }
    if (pairMatches.matches.empty() && failure) throw *failure;
    if (pairMatches.matches.empty()) fail(E_FAIL, "There is no image to compare with.");
    return newMatchPoints(pairMatches, map);
}

// Gets links from a table, a file or a comparison of images, then places the raster by them:
// orders -5 and -6 adjust a sensor, the others warp or shift. Returns a remark for the user, empty
// when there is nothing to say. Changes reach the dataset only through `store`, or through the
// catalog item's Save for sensors.
std::string registerRaster(const Job& job, const Ref<IRaster>& given, const Ref<IRaster>& other,
                           const RegisterOptions& options) {
    const auto proc = create<IRasterGeometryProc>(classes::RasterGeometryProc);
    const auto fits = proc.query<IDatasetXformOps>();
    Ref<IRaster> raster = given, reference = other;
    Ref<IRasterDataset> dataset;
    check(raster.query<IRaster2>()->get_RasterDataset(dataset.out()));
    // A status such as S_FALSE is no error to `check`, but it means that nothing was stored, so it
    // must not pass silently.
    const auto store = [&] {
        if (check(proc->StoreGeoreference(raster.get())) != S_OK)
            fail(E_FAIL, "The raster has no dataset that could keep its place.");
    };
    if (equalNoCase(options.mode, "RESET")) {
        if (takeBackAlignment(raster)) store();
        // A pansharpened image may have been aligned as a whole or by its multispectral part, so
        // both are taken back.
        if (const auto inputs = pansharpeningInputs(dataset.get())) {
            raster = inputs->first;
            if (takeBackAlignment(raster)) store();
        }
        return {};
    }
    // With no second raster to compare, the multispectral part becomes the raster that moves and
    // the panchromatic one its reference. Without such parts and without links there is nothing to
    // do.
    if (!reference && (equalNoCase(options.mode, "REGISTER_MS") || options.linkSource.empty())) {
        if (const auto inputs = pansharpeningInputs(dataset.get())) std::tie(raster, reference) = *inputs;
        else if (options.linkSource.empty()) return {};
    }

    const Args args = job.args();
    // Must follow the exchange above, so that this is the reference of the raster that really
    // moves.
    SpatialReference map = systemOf(referenceShown(raster.get()).get());
    const bool resects = options.order == -5 || options.order == -6;
    Links links;
    std::string remark;
    if (!options.linkSource.empty()) {
        const auto table = args.has("IMAGEID") ? tableAt(options.linkSource) : std::nullopt;
        // Only orders that adjust a sensor take their starts from the measured image coordinates.
        links =
            table ? linksInTable(*table, args.number("IMAGEID", 0), resects, map) : readLinkFile(options.linkSource);
        if (!table && !resects) checkBeginOn(raster, links);
    } else {
        const FoundLinks found = linksBetween(job, raster.get(), reference.get());
        for (const MapLink& link : found.links) links.add(link.from, link.to);
        map = found.map;
        if (found.hasFewDetails) remark = "Few details match, so the place may be wrong. Look whether it is right.";
    }
    if (resects) {
        // Tested before anything is changed, as is the empty list further down.
        if (links.size() < 3)
            fail(E_INVALIDARG, "There are fewer than three links, which the place of a sensor needs.");
        putOnGround(links, dataset);
        resectImage(dataset.get(), newPoints(links.from).get(), collectionOf(links, map).get());
        if (const auto item = dataset.query<IMemberDatasets>(); item && !equalNoCase(options.mode, "CREATE_LINKS"))
            check(item->Save());
        return remark;
    }

    const GridGeometry grid = gridOf(raster.get());
    // A cell is measured by the mean of its width and height, so one number serves as the scale of
    // the tolerances below.
    const double limit = args.number("MaximumRMS", -1.0), mean = (grid.cellWidth + grid.cellHeight) / 2;
    // By default the tolerance is half a cell, and it never falls below 0.3 of one. With cells of
    // 0.3 that is 0.15, and a MaximumRMS of 0.05 is raised to 0.09. A MaximumRMS of 0 keeps every
    // link.
    if (isFitted(options.order) && limit != 0)
        removeWrong(job, links, options.order, std::max(limit < 0 ? mean / 2 : limit, mean * 0.3), limit > 0,
                    [](size_t) {});
    if (links.size() == 0) fail(E_INVALIDARG, "There are no links.");

    // A new fit starts from the dataset's own place, so points are first converted to the place before an earlier fit.
    VARIANT_BOOL isFittedAlready = VARIANT_FALSE;
    check(fits->HasControlPointTransform(raster.get(), &isFittedAlready));
    // Maps points between the dataset's own place and its present one: VARIANT_FALSE leads back,
    // VARIANT_TRUE forward. Which call does so depends on whether a fit was there at the start.
    const auto moved = [&](const Ref<IPointCollection>& points, VARIANT_BOOL forward) {
        Ref<IPointCollection> result;
        check(isFittedAlready
                  ? fits->MapPointsThroughControlPointTransform(points.get(), forward, raster.get(), result.out())
                  : proc->MapPointsThroughEdits(points.get(), forward, raster.get(), result.out()));
        return result;
    };
    // The repeated pair goes into a copy, because `links` itself is used again below.
    Links ends = links;
    if (links.size() == 2) ends.add(links.from[1], links.to[1], links.heights[1]);  // a similarity takes a third pair
    const Ref<IPointCollection> from = newPoints(ends.from), to = collectionOf(ends, map),
                                own = moved(from, VARIANT_FALSE);
    constexpr int32_t shift = -2, similarity = -4;
    // The number of links overrules the order: two always give a similarity and one gives a shift.
    // From three on the requested order counts.
    const int32_t kind = links.size() > 2 ? options.order : links.size() == 2 ? similarity : shift;
    if (kind == shift && isFittedAlready) {  // a shift alone would lose the cell size that the earlier fit gave
        // The links go in as they are, not led back to the dataset's own place, because this shift
        // is added to the present one.
        const Poly2 by = Poly2::fit(Poly2::shift, links.from, links.to);
        check(proc->Shift(by.x[0], by.y[0], raster.get()));
    } else {
        check(proc->Warp(own.get(), to.get(), kind, raster.get()));
    }
    // Leads the starts forward again after the change, so that the file shows where each link now
    // ends up beside its target.
    if (!options.residualFile.empty())
        writeLinkFile(options.residualFile, links, pointsOf(moved(own, VARIANT_TRUE).get()));
    // CREATE_LINKS stops here: the link file is written, but the dataset keeps its place.
    if (!equalNoCase(options.mode, "CREATE_LINKS")) store();
    return remark;
}

// Takes wrong links out of both collections in place and returns where the removed ones began.
// Null means that nothing was tested, which differs from an empty result.
Ref<IPointCollection> removeBlunders(const Job& job, IPointCollection* from, IPointCollection* to, int32_t order,
                                     double mostRMS) {
    if (!from || !to) fail(E_INVALIDARG, "The points where the links begin or end are missing.");
    Links links{pointsOf(from), pointsOf(to), {}};
    if (links.from.empty() || links.from.size() != links.to.size())
        fail(E_INVALIDARG, "There are no links, or some have one end only.");
    // Gives each link a height entry, so that the three lists have the same length.
    links.heights.resize(links.size());
    // Written as a negation so that NaN is turned away as well.
    if (!(mostRMS > 0) || !isFitted(order)) return nullptr;
    std::vector<Coord> removedPoints;
    // `left[i]` is the index that link i had in the collections. It is erased in step with the
    // links: after link 5 of 12 goes, `left[5]` is 6.
    std::vector<int32_t> left(links.size());
    std::iota(left.begin(), left.end(), 0);
    removeWrong(job, links, order, mostRMS, true, [&](size_t i) {
        removedPoints.push_back(links.from[i]);
        left.erase(left.begin() + static_cast<ptrdiff_t>(i));
    });
    for (IPointCollection* const end : {from, to}) {
        if (removedPoints.empty()) break;
        // All points that stay are fetched before the collection is emptied, for afterwards the
        // old indexes mean nothing.
        std::vector<Ref<IPoint>> points(left.size());  // with their heights, where they have some
        for (size_t i = 0; i < left.size(); ++i) check(end->get_Point(left[i], points[i].out()));
        check(end->SetPoints(0, nullptr));
        for (const auto& point : points) check(end->AddPoint(point.get()));
    }
    return newPoints(removedPoints);
}

}  // namespace vexa
