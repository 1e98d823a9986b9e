// Finds points of one image in others.
#include <vexa/image_registration.h>
#include <vexa/raster_dataset.h>

#include "command/commander.h"
#include "command/new_command.h"
#include "command/open_input.h"
#include "matching/robust_fit.h"
#include "platform/core/in_order.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/core/settings.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/raster_store/raster_input.h"
#include "registration/base/catalog_images.h"
#include "registration/base/ground_units.h"
#include "registration/base/point_table.h"
#include "registration/base/turn.h"
#include "registration/pairs/located_points.h"
#include "registration/pairs/measured_points.h"
#include "registration/pairs/operations.h"
#include "xform/through.h"

#include <bit>
#include <cfloat>
#include <functional>
#include <map>

namespace vexa {
namespace {

// A located point in the form in which processes exchange it.
struct Record {
    // With three candidates the fields take 12 + 12 + 72 + 72 + 32 = 200 bytes, just the size of
    // fifty numbers. The first six numbers fill 24 bytes, so the places begin on a multiple of
    // eight and no padding arises.
    int32_t image = 0, count = 0, index = 0;
    int32_t scores[LocatedPoint::maxCandidates]{};
    WKSPointZ images[LocatedPoint::maxCandidates]{}, ground[LocatedPoint::maxCandidates]{};
    // Zeros that bring the 42 numbers before them to fifty.
    int32_t nothing[8]{};
};
using RecordNumbers = std::array<int32_t, 50>;
// std::bit_cast needs equal sizes. A change to the fields or to maxCandidates must keep this sum,
// and the readers of the records must follow it.
static_assert(sizeof(Record) == sizeof(RecordNumbers));

// Packs a point into fifty numbers. Slots beyond count stay zero, so a reader must go by count and
// not by the contents. The point must not have more than maxCandidates candidates, since the loop
// fills arrays of that length.
Ref<ILongArray> recordOf(const LocatedPoint& point, size_t index) {
    Record record{.image = point.image,
                  .count = static_cast<int32_t>(point.candidates.size()),
                  .index = static_cast<int32_t>(index)};
    for (size_t i = 0; i < point.candidates.size(); ++i) {
        const LocatedPoint::Candidate& one = point.candidates[i];
        record.scores[i] = one.score;
        record.images[i] = one.image;
        record.ground[i] = one.ground;
    }
    return newLongArray(std::bit_cast<RecordNumbers>(record));
}

// A place without a height gets that of the ground, as the image knows it.
WKSPointZ onGround(const SensorView& view, const WKSPointZ& place) {
    // A given height leaves the place untouched. Otherwise the place goes to its pixel and back to
    // the ground, so x and y also come from the image's view and not only z.
    if (isHeight(place.z)) return place;
    return view.groundAt(view.pixelAt({place.x, place.y, noHeight}));
}

// The point to be found, as plain coordinates together with the map they are in. The place isn't
// projected here.
struct Anchor {
    SpatialReference map;
    WKSPointZ place{};

    explicit Anchor(IPoint* point) {
        Ref<ISpatialReference> reference;
        if (!point) fail(E_INVALIDARG, "There is no point to be found.");
        check(point->get_SpatialReference(reference.out()));
        check(point->QueryCoords(&place.x, &place.y));
        // A Z that can't be read and a Z that is NaN both become noHeight, so later code needs no
        // other test than isHeight.
        if (failed(point->get_Z(&place.z)) || std::isnan(place.z)) place.z = noHeight;
        map = systemOf(reference.get());
    }
};

// Threads beyond the first one: 8 gives 7, while 1, 0 and negative numbers give 0.
size_t helpersOf(const Job& job) { return static_cast<size_t>(std::max(job.threads, 1) - 1); }

// Opens the images. Those without a sensor model are left out, except that the first must have one.
std::vector<LocatingImage> imagesOf(const Job& job, const std::vector<Ref<IUnknown>>& datasets,
                                    const std::vector<int32_t>& ids, const SpatialReference& map) {
    // There may be more ids than datasets; the surplus is ignored here. Fewer would leave an image
    // without its id.
    if (datasets.size() < 2 || ids.size() < datasets.size())
        fail(E_INVALIDARG, "A point of one image is found in others: two images and their ids are needed at least.");
    const bool extractBand = job.args().flag("ExtractBand");
    const auto open = [&](size_t i) {
        if (!datasets[i].query<IRasterDataset>())
            fail(E_FAIL, messageText(message::rasterNotOpened, {numberText(i), numberText(datasets.size())}));
        return LocatingImage(ids[i], datasets[i].get(), map, extractBand);
    };
    std::vector<LocatingImage> images;
    // Results must arrive in the order of the datasets, because callers take images[0] for the
    // image that shows the point. Other images may drop out, so a position in the result isn't a
    // position in datasets or ids; the id inside each LocatingImage is what links them. The result
    // may hold the first image alone.
    inOrder(datasets.size(), helpersOf(job), open, [&](size_t i, LocatingImage image) {
        if (image.view.model()) images.push_back(std::move(image));
        else if (i == 0) fail(E_INVALIDARG, "The image that shows the point has no sensor model.");
    });
    return images;
}

// The perspective from the first image to each other one; none where it isn't known.
using Perspectives = std::function<std::optional<Projective>(const LocatingImage&)>;

// The result starts with the point as the first image shows it, followed by one entry for each
// other image in their order, whether or not it has candidates. There must be at least one image,
// since images.size() - 1 would wrap around for none.
std::vector<LocatedPoint> locateIn(const Job& job, const std::vector<LocatingImage>& images, const Pattern& pattern,
                                   const WKSPointZ& anchor, const Perspectives& perspectiveTo = {}) {
    RasterStatusHelper status(job.cancel);
    std::vector<LocatedPoint> locatedPoints{shownBy(images[0], anchor)};
    inOrder(
        images.size() - 1, helpersOf(job),
        [&](size_t i) {
            const LocatingImage& image = images[i + 1];
            // This runs in the function given to the helpers, so perspectiveTo must bear calls
            // from several threads at once. An empty function counts as no known perspective for
            // any image.
            return locate(images[0], image, pattern, anchor, perspectiveTo ? perspectiveTo(image) : std::nullopt);
        },
        [&](size_t, LocatedPoint one) {
            // Cancelling is noticed when a result is taken over, not during a comparison, and
            // gives up the whole search instead of returning a part of it.
            if (status.IsCancelled()) fail(E_ABORT);
            locatedPoints.push_back(std::move(one));
        });
    return locatedPoints;
}

// Turns the first candidate into a tie point. The point needs at least one candidate, or at()
// throws.
Ref<ITiePoint3> tiePointOf(const LocatedPoint& locatedPoint, const SensorView& view, ISpatialReference* map) {
    const LocatedPoint::Candidate& bestCandidate = locatedPoint.candidates.at(0);
    // The location is worked out anew from the image coordinates, using the candidate's image.z as
    // the height, so that location and image coordinates belong to the same spot.
    const WKSPointZ place =
        view.groundAt(view.pixelOf({bestCandidate.image.x, bestCandidate.image.y}), bestCandidate.image.z);
    const auto point = create<ITiePoint3>(classes::TiePoint);
    check(point->put_ImageID(locatedPoint.image));
    check(point->putref_Location(newPoint({place.x, place.y}, place.z, map).get()));
    check(point->PutImageCoords(bestCandidate.image.x, bestCandidate.image.y));
    // Percent become a fraction of at most 0.99: a score of 87 gives 0.87, and 100 gives 0.99
    // instead of 1.
    check(point->put_Score(std::min(0.99, bestCandidate.score * 0.01)));
    return point;
}

// Cuts the pattern from the first image around the anchor, looks for it in the others and turns
// what ConsolidateLocatedPoints leaves into tie points. The anchor should have its height already,
// since it is used as it is.
std::vector<Ref<ITiePoint3>> locatedIn(const Job& job, const std::vector<LocatingImage>& images,
                                       const WKSPointZ& anchor, size_t most, const Perspectives& perspectiveTo = {}) {
    std::vector<LocatedPoint> found = locateIn(job, images, patternOf(images[0], anchor), anchor, perspectiveTo);
    ConsolidateLocatedPoints(found, most);
    const Ref<ISpatialReference> map = newReference(images[0].view.map());
    std::vector<Ref<ITiePoint3>> points;
    for (const LocatedPoint& one : found) {
        // Each point must carry the id of one of these images, as the iterator is used without a
        // test. When two images share an id, the first one's view is taken.
        const auto image = std::ranges::find(images, one.image, &LocatingImage::id);
        points.push_back(tiePointOf(one, image->view, map.get()));
    }
    return points;
}

// Runs locateAnchorPoint for a command, with a job that has no arguments of its own. CheckPoint is
// input and output: its coordinates may be changed on the way.
HRESULT locateByCommand(const Args& args, Variant& result) {
    args.required("ManualPoint").required("CheckPoint");
    std::vector<Ref<IUnknown>> datasets;
    std::vector<int32_t> ids;
    // Both lists grow together, so that equal positions mean the same image.
    for (const InputDataset& input : openDatasets(args)) {
        datasets.emplace_back(input.dataset);
        ids.push_back(input.id);
    }
    const auto records = locateAnchorPoint(
        Job({}, newPropertySet(), nullptr), datasets, ids, valuesOf(args.object<ILongArray>("PixelValues").get()),
        args.object<IPoint>("ManualPoint").get(), args.object<IPoint>("CheckPoint").get());
    const auto list = create<IVariantArray>(classes::VariantArray);
    for (const auto& record : objectsOf<ILongArray>(records.get())) check(list->Add(Variant(record)));
    result = Variant(list);
    return S_OK;
}
CommandHandler locating{"LocateTiePoints", &locateByCommand,
                        "PixelValues ManualPoint CheckPoint [Rasters Images ImageIDs Similarity]"};

// Compares what the images show around the point in the map, each image by itself. This needs no sensor models.
Ref<IArray> locateByPatches(const Job& job, const std::vector<Ref<IUnknown>>& datasets, const std::vector<int32_t>& ids,
                            const Ref<IPoint>& anchor) {
    // The method is changed in a copy, which leaves the caller's job with its own matchMethod.
    Job patchJob = job;
    patchJob.matchMethod = TemplateMatching;
    setProperty(patchJob.parameters.get(), "SearchExt_W", 33);
    setProperty(patchJob.parameters.get(), "SearchExt_H", 33);
    const auto tiePoints = newArray();
    // Takes the position of the image in datasets, which is also the position of its id.
    const auto add = [&](size_t image, const Ref<IPoint>& place, double score) {
        const auto point = create<ITiePoint3>(classes::TiePoint);
        check(point->put_ImageID(ids[image]));
        check(point->putref_Location(place.get()));
        check(point->put_Score(score));
        check(tiePoints->Add(point.get()));
    };
    const Ref<IRaster> firstRaster = rasterBehind(Variant(datasets[0]));
    for (size_t i = 1; i < datasets.size(); ++i) {
        const auto matches = create<IImageMatchPoints>(classes::ImageMatchPoints);
        const auto match = create<IImageMatchPoint>(classes::ImageMatchPoint);
        const auto from = create<IImageFeaturePoint>(classes::ImageFeaturePoint),
                   to = create<IImageFeaturePoint>(classes::ImageFeaturePoint);
        check(from->putref_Location(anchor.get()));
        // The match reads its result back from this end, while the anchor itself is used for each
        // further image and for the last tie point. Hence this end gets a copy.
        check(to->putref_Location(copyOf(anchor).get()));
        check(match->putref_From(from.get()));
        check(match->putref_To(to.get()));
        check(matches->Add(match.get()));
        double score = 0;
        Ref<IPoint> place;
        try {
            matchImagePatch(patchJob, firstRaster.get(), rasterBehind(Variant(datasets[i])).get(), matches.get());
        } catch (const Failure& failure) {  // this image doesn't show the point
            // Cancelling must get out. Treated like an image without the point, it would merely
            // lead on to the next image.
            if (failure.code() == E_CANCELLED || failure.code() == E_ABORT) throw;
            continue;
        }
        check(match->get_Score(&score));
        check(to->get_Location(place.out()));
        // Half of the full score is the least that counts: 0.5 is taken, 0.49 is not.
        if (score >= 0.5) add(i, place, score);
    }
    int32_t count = 0;
    check(tiePoints->get_Count(&count));
    // The first image comes last, with full score, and only when another image matched. Without a
    // match the array stays empty instead of holding a lone point that ties nothing.
    if (count > 0) add(0, anchor, 1);
    return tiePoints;
}

}  // namespace

// Uses the sensor models unless the setting is 0, in which case patches around the point are
// compared. Both ways return an array of tie points, but only the patches do without models.
Ref<IArray> locateTiePoints(const Job& job, const std::vector<Ref<IUnknown>>& datasets, const std::vector<int32_t>& ids,
                            IPoint* point) {
    const Anchor anchor(point);
    if (RasterRegistry::GetDword("RyZMch", 1) == 0) {
        // The comparison by patches doesn't pass through imagesOf, which makes this test for the
        // other way.
        if (datasets.size() < 2 || ids.size() < datasets.size())
            fail(E_INVALIDARG, "Two images and their ids are needed at least.");
        return locateByPatches(job, datasets, ids, Ref(point));
    }
    const std::vector<LocatingImage> images = imagesOf(job, datasets, ids, anchor.map);
    const auto found = newArray();
    for (const auto& one : locatedIn(job, images, onGround(images[0].view, anchor.place), 25))
        check(found->Add(one.get()));
    return found;
}

// Like locateTiePoints, but the pixels to look for come from the caller and the result is raw
// records with all candidates. The numbers hold columns, rows and then the pixels, four bytes to a
// number.
Ref<IArray> locateAnchorPoint(const Job& job, const std::vector<Ref<IUnknown>>& datasets,
                              const std::vector<int32_t>& ids, const std::vector<int32_t>& numbers, IPoint* point,
                              IPoint* checkPoint) {
    // With fewer than two numbers both sizes become 0 and fail the test below, so numbers[0] and
    // numbers[1] are never read from a shorter list.
    const int64_t columns = numbers.size() < 2 ? 0 : numbers[0], rows = numbers.size() < 2 ? 0 : numbers[1];
    // The pixels are rounded up to whole numbers and the two sizes are added: 41 x 41 = 1681
    // pixels need 421 + 2 = 423 numbers. The limit of 4096 keeps the product small, and the order
    // of the tests makes it positive before the cast.
    if (columns < 1 || rows < 1 || columns > 4096 || rows > 4096 ||
        static_cast<size_t>(columns * rows + 3) / 4 + 2 > numbers.size())
        fail(E_INVALIDARG, "The pixels around the point are fewer than their columns and rows say.");
    Anchor anchor(point);
    const std::vector<LocatingImage> images = imagesOf(job, datasets, ids, anchor.map);
    anchor.place = onGround(images[0].view, anchor.place);
    // Marks a check point that wasn't given. Coordinates at or below -9990 count as not given
    // either. This test comes first below and so also keeps a null checkPoint from being asked for
    // its height.
    Coord given{-9999, -9999};
    double height = noHeight;
    if (checkPoint) check(checkPoint->QueryCoords(&given.x, &given.y));
    if (given.x > -9990 && given.y > -9990 && !failed(checkPoint->get_Z(&height)) && isHeight(height)) {
        // Keeps the pixel and changes the height: the anchor moves to where the first image sees
        // that pixel at the check point's height. The new x and y go back to the caller through
        // checkPoint.
        anchor.place = images[0].view.groundAt(images[0].view.pixelAt(anchor.place), height);
        check(checkPoint->PutCoords(anchor.place.x, anchor.place.y));
    }
    Pattern pattern;
    // Must follow the last change of anchor.place, since the cells are measured around it.
    measureCells(images[0].view, anchor.place, pattern);
    GrayImage pixels(static_cast<int32_t>(columns), static_cast<int32_t>(rows));
    const auto* bytes = reinterpret_cast<const uint8_t*>(numbers.data() + 2);
    // Bytes are taken in the order in which they lie in memory. The test of the sizes above made
    // sure that there are enough of them.
    std::copy_n(bytes, pixels.pixels.size(), pixels.pixels.begin());
    constexpr int32_t side = Pattern::side;
    // The middle of the given pixels becomes the middle of the pattern. A block of exactly side
    // columns starts at 0; a larger one loses its margins evenly.
    pattern.pixels = pixels.part({columns / 2 - side / 2, rows / 2 - side / 2, side, side});

    const std::vector<LocatedPoint> found = locateIn(job, images, pattern, anchor.place);
    const auto records = newArray();
    // Images without a candidate get no record. The index is the position in the caller's ids, not
    // in images, from which those without a sensor model have gone. Of equal ids the first
    // position is given.
    for (const LocatedPoint& one : found)
        if (!one.candidates.empty())
            check(records->Add(
                recordOf(one, static_cast<size_t>(std::ranges::find(ids, one.image) - ids.begin())).get()));
    return records;
}

namespace {

// Whether a point comes from a table of these images, whose heights have the images' own unit. Such points have their
// photos in the same map.
bool isFromTable(IGCPSet* point, const SpatialReference& map) {
    Ref<ISpatialReference> photos;
    // Only S_OK counts. Another success code, such as S_FALSE, means that no reference was given.
    return point->GetImagePointSpatialReference(nullptr, photos.out()) == S_OK && systemOf(photos.get()) == map;
}

}  // namespace

// Brings the ground place of a control point to the map and its height to heightUnit. Without a
// ground point x and y are NaN, which callers test for; a place that can't be projected is an
// error instead.
WKSPointZ measuredGround(IGCPSet* point, const SpatialReference& map, double heightUnit) {
    Ref<IPoint> givenPoint;
    VARIANT_BOOL isEmpty = VARIANT_TRUE;
    int32_t id = 0;
    check(point->get_PointID(&id));
    check(point->get_GCP(givenPoint.out()));
    if (givenPoint) check(givenPoint->get_IsEmpty(&isEmpty));
    if (isEmpty) return {NAN, NAN, noHeight};
    const Anchor place(givenPoint.get());
    std::array<Coord, 1> position{{{place.place.x, place.place.y}}};
    // The projection needs some number, so 0 stands in for a missing height. The return statement
    // puts noHeight back.
    double z = isHeight(place.place.z) ? place.place.z : 0;
    const SpatialReference own = place.map.isKnown() ? place.map : SpatialReference::fromCode(4326);
    Projection(own, map).apply(position, &z);
    // Heights go through metres to the images' unit: 100 with 1 metre per height and a heightUnit
    // of 0.3048 becomes about 328.08. Points from a table have that unit already and would be
    // scaled twice.
    if (!(own == map && isFromTable(point, map))) z *= metresPerHeight(own, map) / heightUnit;
    // The sum is finite only if both coordinates are, so one test covers NaN and infinity in
    // either.
    if (!std::isfinite(position[0].x + position[0].y))
        fail(E_INVALIDARG,
             "Point " + numberText(id) + " lies nowhere on the map. Without a spatial reference places are degrees.");
    return {position[0].x, position[0].y, isHeight(place.place.z) ? z : noHeight};
}

namespace {

// The place where an image shows a point that was measured in it, in pixels; NaN when that isn't known.
Coord measuredIn(IGCPSet* set, ITiePoint3* photo, const CatalogImage& image, const SensorView& view) {
    // DBL_MAX marks image coordinates that the photo doesn't have. Then the location has to tell
    // the pixel.
    double u = DBL_MAX, v = DBL_MAX;
    check(photo->QueryImageCoords(&u, &v));
    Ref<IPoint> location;
    Coord recordedPlace{};
    VARIANT_BOOL isEmpty = VARIANT_TRUE;
    check(photo->get_Location(location.out()));
    if (location) check(location->get_IsEmpty(&isEmpty));
    if (!isEmpty) check(location->QueryCoords(&recordedPlace.x, &recordedPlace.y));
    if (u < DBL_MAX && v < DBL_MAX) {
        // People measure pixels in any image. For an image that lies in a map, tables hold places on the map instead.
        // Places in degrees may look like pixels.
        const Coord pixel{u, -v}, there = view.pixelOf({u, v});
        // The numbers are a place only if the recorded location repeats them almost exactly. For
        // 500000 and 4000000 the two may differ by about 0.004.
        const bool isPlace = !view.model() && !isEmpty && view.shows(there) &&
                             std::hypot(recordedPlace.x - u, recordedPlace.y - v) < 1e-9 * std::hypot(u, v);
        // Pixels win when both readings are possible. The other reading may lie beyond the image,
        // so the caller must still ask shows().
        return view.shows(pixel) && !isPlace ? pixel : there;
    }
    if (isEmpty) return {NAN, NAN};
    Ref<ISpatialReference> space;
    check(set->GetImagePointSpatialReference(image.dataset().get(), space.out()));
    const auto place = copyOf(location);
    const Ref<ISpatialReference> map = newReference(view.map());
    // The location lies in the image's own space, and Project starts from the reference a geometry
    // has, so that must be set first. A copy is used because the measured location must not
    // change.
    check(place.query<IGeometry>()->putref_SpatialReference(space.get()));
    check(place.query<IGeometry>()->Project(map.get()));
    check(place->QueryCoords(&recordedPlace.x, &recordedPlace.y));
    return view.pixelAt({recordedPlace.x, recordedPlace.y, noHeight});
}

// A copy of a measured point, with places on the map.
class MeasuredPoint {
public:
    // The order matters: add() names the point in its messages and starts from the ground, so
    // name_ and ground must be set before the photos are copied.
    MeasuredPoint(IGCPSet* measuredSet, const CatalogImages& images, const SpatialReference& map, double heightUnit)
        : set_(create<IGCPSet>(classes::GCPSet)) {
        int32_t type = 0;
        double xy = 0, z = 0;
        Bstr tag;
        Ref<IArray> imagePoints;
        check(measuredSet->get_PointID(&id_));
        check(measuredSet->get_GCPType(&type));
        check(measuredSet->get_Accuracy(&xy, &z));
        check(measuredSet->get_Tag(tag.out()));
        name_ = labelIn(tag.str());
        if (name_.empty()) name_ = numberText(id_);
        check(measuredSet->get_ImagePoints(imagePoints.out()));
        const Ref<ISpatialReference> reference = newReference(map);
        ground = measuredGround(measuredSet, map, heightUnit);
        check(set_->put_PointID(id_));
        check(set_->put_GCPType(type));
        check(set_->put_Accuracy(xy, z));
        check(set_->put_Tag(tag));
        if (!std::isnan(ground.x))
            check(set_->putref_GCP(newPoint({ground.x, ground.y}, ground.z, reference.get()).get()));
        check(set_->putref_ImagePointSpatialReference(reference.get()));
        // The set gets the array while it is still empty. Photos added later, here or by the
        // public add(), go into this same array.
        check(set_->putref_ImagePoints(photos_.get()));
        for (const auto& photo : objectsOf<ITiePoint3>(imagePoints.get()))
            if (photo) add(measuredSet, copyOf(photo), images, map);
    }

    struct Photo {
        // Points into the CatalogImages, which must outlive the photo. The search also compares
        // this address to leave out images that were measured already.
        const CatalogImage* image;
        SensorView view;
        Coord pixel;
    };
    std::vector<Photo> photos;  // those whose images exist
    WKSPointZ ground{NAN, NAN, noHeight};

    const Ref<IGCPSet>& set() const { return set_; }
    // Adds a point found by the search. It goes to the set only, not to photos, which keep to what
    // was measured.
    void add(const Ref<ITiePoint3>& found) {
        check(found->put_PointID(id_));
        check(photos_->Add(found.get()));
    }

private:
    void add(IGCPSet* measuredSet, const Ref<ITiePoint3>& photo, const CatalogImages& images,
             const SpatialReference& map) {
        int32_t id = 0;
        check(photo->get_ImageID(&id));
        // The photo stays in the set even if its image isn't in the catalog or its pixel isn't
        // known. It then gets the ground point as its location, if there is one.
        check(photos_->Add(photo.get()));
        WKSPointZ place = ground;
        if (const CatalogImage* image = images.find(id)) {
            SensorView view(image->dataset().get(), map);
            if (const Coord pixel = measuredIn(measuredSet, photo.get(), *image, view);
                std::isfinite(pixel.x + pixel.y)) {
                if (!view.shows(pixel))
                    fail(E_INVALIDARG, "Point " + name_ + " was measured beyond image " + numberText(id) +
                                           ", which has " + numberText(view.columns()) + " x " +
                                           numberText(view.rows()) + " pixels. They count to the right and up.");
                const Coord coords = view.imageCoords(pixel);
                check(photo->PutImageCoords(coords.x, coords.y));
                place = view.groundAt(pixel, ground.z);
                // The view is moved away here, so this has to be its last use.
                photos.push_back({image, std::move(view), pixel});
            }
        }
        if (std::isfinite(place.x))
            check(photo->putref_Location(newPoint({place.x, place.y}, place.z, newReference(map).get()).get()));
    }

    int32_t id_ = 0;
    std::string name_;  // in messages
    Ref<IGCPSet> set_;
    Ref<IArray> photos_ = newArray();
};

// The tie points around a place in an image, as other images see them. They tell better than a GPS position or a height
// where these images show the place.
class TiesAround {
public:
    // Collects in two steps: first the ties of this image, nearest to the pixel first, then for
    // each of the nearest 200 its sights in other images. A point seen in images 5, 7 and 9 adds,
    // for image 5, one pair to 7 and one to 9. Without a table nothing is known.
    TiesAround(const std::optional<PointTable>& points, int32_t image, const SensorView& view, Coord pixel) {
        if (!points) return;
        constexpr size_t maxCount = 200;
        struct Tie {
            double distance;
            int32_t point;
            Coord pixel;
        };
        std::vector<Tie> ties;
        eachTie(*points, ofImage(image), [&](const PointRow& row) {
            const Coord at = view.pixelOf({row.v1, row.v2});
            ties.push_back({std::hypot(at.x - pixel.x, at.y - pixel.y), row.point, at});
        });
        std::ranges::stable_sort(ties, {}, &Tie::distance);
        if (ties.size() > maxCount) ties.resize(maxCount);
        for (const Tie& tie : ties)
            eachTie(*points, ofPoint(tie.point), [&](const PointRow& row) {
                if (row.image != image) sights_[row.image].push_back({tie.pixel, {row.v1, row.v2}});
            });
    }

    bool areKnown() const {
        return std::ranges::any_of(sights_, [](const auto& one) { return one.second.size() >= minCount; });
    }
    bool areSeenBy(int32_t image) const {
        const auto sights = sights_.find(image);
        return sights != sights_.end() && sights->second.size() >= minCount;
    }

    // From pixels around the place to those of another image; none when it sees too few of the points.
    std::optional<Projective> perspectiveTo(const LocatingImage& image) const {
        if (!areSeenBy(image.id)) return std::nullopt;
        // A copy, because the pairs hold image coordinates of the other image until its view turns
        // them into pixels. The sights themselves stay as they are, also for calls at the same
        // time.
        std::vector<PlacePair> pairs = sights_.at(image.id);
        for (PlacePair& pair : pairs) pair.to = image.view.pixelOf(pair.to);
        // The ground isn't level, and things stand on it: the finer the pixels, the more of them points may be off.
        const double tolerance = std::max(image.view.columns(), image.view.rows()) / 150.0;
        const auto fit = robustFit<PerspectiveModel>(pairs, tolerance);
        // At least ten pairs and half of all must fit: 12 pairs need 10, 50 need 25. A perspective
        // with less support is dropped, and the search does without.
        return fit && fit->count >= std::max(minCount, pairs.size() / 2) ? std::optional(fit->model.transform)
                                                                         : std::nullopt;
    }

private:
    static constexpr size_t minCount = 10;

    // Passes on rows with a positive status and finite image coordinates that aren't ground
    // points.
    static void eachTie(const PointTable& points, const Query& query, const auto& use) {
        PointRow row;
        for (auto rows = points.search(query); rows.nextRecord(row);)
            if (!row.isGround() && row.status > 0 && std::isfinite(row.v1 + row.v2)) use(row);
    }

    std::map<int32_t, std::vector<PlacePair>> sights_;  // by image; from pixels to its image coordinates
};

}  // namespace

// Copies each control point, looks for it in further images starting from its first measured
// photo, and adds what was found to the copy. The given points aren't changed.
void locateAllTiePoints(const Job& job, IUnknown* catalog, IQueryFilter* filter, IGCPSets* points,
                        IUnknown* tiePoints) {
    if (!points) fail(E_INVALIDARG, "There are no control points.");
    const CatalogImages images(catalog, filter);
    const auto table = queryAs<ITable>(tiePoints);
    if (tiePoints && !table) fail(E_INVALIDARG, "The tie points need a table.");
    // Lives until the function returns, and so spans reading the known points as well as saving
    // the new ones.
    const auto turn = table ? turnToAddPoints(table.get()) : std::nullopt;
    SpatialReference map = images.reference();
    // A table with shapes decides the map, since the points are to be stored in it. Otherwise the
    // images' reference is used.
    if (const TableSchema schema = table ? tableBehind(table.get()).schema() : TableSchema();
        schema.shape != ShapeKind::none)
        map = schema.reference;
    if (!map.isKnown()) fail(E_INVALIDARG, "The images or the table of points lack a spatial reference.");
    // 0, also for a missing or negative setting, means no limit.
    const auto limit = static_cast<size_t>(std::max(job.args().number("IPSLimit", 0), 0));
    const Projection toCatalog(map, images.reference());
    const double heightUnit = heightUnitOf(images);
    const std::optional<PointTable> knownPoints = table ? std::optional<PointTable>(table.get()) : std::nullopt;

    int32_t count = 0;
    check(points->get_Count(&count));
    const auto sets = create<IGCPSets>(classes::GCPSets);
    RasterStatusHelper status(job.cancel);
    status.FireStart(count);
    for (int32_t i = 0; i < count; ++i) {
        status.FirePosition(i);
        Ref<IGCPSet> given;
        check(points->get_Element(i, given.out()));
        if (!given) continue;
        MeasuredPoint point(given.get(), images, map, heightUnit);
        // Added before the search, so that points which can't be searched for are saved too, with
        // just the photos they came with.
        check(sets->Add(point.set().get()));
        if (point.photos.empty() || std::isnan(point.ground.x)) continue;

        const MeasuredPoint::Photo& firstPhoto = point.photos[0];
        double height = point.ground.z;
        // Without a given height the first two photos have to tell it, from where their sights
        // meet. Further photos don't count.
        if (!isHeight(height) && point.photos.size() > 1)
            height = meetingOf(sightOf(firstPhoto.view, firstPhoto.pixel, 0),
                               sightOf(point.photos[1].view, point.photos[1].pixel, 0), map)
                         .z;
        const TiesAround ties(knownPoints, firstPhoto.image->id, firstPhoto.view, firstPhoto.pixel);
        const auto locateFrom = [&](const WKSPointZ& anchor) -> std::vector<Ref<ITiePoint3>> {
            if (!std::isfinite(anchor.x + anchor.y)) return {};
            // Images from right above the point show it best.
            const Coord catalogPlace = toCatalog.apply(Coord{anchor.x, anchor.y}),
                        unit = groundUnits(images.reference(), catalogPlace);
            std::vector<std::pair<double, const CatalogImage*>> otherImages;
            for (const CatalogImage& image : images) {
                // Leaves out images in which the point was measured already, and those that
                // neither contain the place nor share enough ties with the first photo.
                if (std::ranges::find(point.photos, &image, &MeasuredPoint::Photo::image) != point.photos.end() ||
                    !(containsPoint(image.footprint, catalogPlace) || ties.areSeenBy(image.id)))
                    continue;
                const Coord middle = centroidOf(image.footprint);
                otherImages.emplace_back(
                    std::hypot((middle.x - catalogPlace.x) * unit.x, (middle.y - catalogPlace.y) * unit.y), &image);
            }
            std::ranges::stable_sort(otherImages, {}, &std::pair<double, const CatalogImage*>::first);
            // A third more than the limit is tried, to make up for images that drop out or don't
            // show the point: a limit of 9 lets 12 through.
            if (limit > 0 && otherImages.size() > limit + limit / 3) otherImages.resize(limit + limit / 3);

            std::vector<Ref<IUnknown>> datasets;
            std::vector<int32_t> ids;
            // Put in front after sorting and cutting, so that the first photo's image can't be cut
            // off and becomes images[0].
            otherImages.insert(otherImages.begin(), {0, firstPhoto.image});
            for (const auto& [distance, image] : otherImages)
                if (const auto dataset = image->dataset(); dataset && SensorView(dataset.get(), map).model()) {
                    datasets.emplace_back(dataset);
                    ids.push_back(image->id);
                }
            // If the first photo's image has no sensor model, another id stands in front.
            // Returning nothing here lets the other control points go on, where imagesOf would
            // fail for the whole run.
            if (ids.size() < 2 || ids[0] != firstPhoto.image->id) return {};
            return locatedIn(job, imagesOf(job, datasets, ids, map), anchor, limit > 0 ? limit : ids.size(),
                             [&](const LocatingImage& image) { return ties.perspectiveTo(image); });
        };
        // Many surveys count heights from another level than the photos do. Where tie points tell where to search, no
        // height is needed. Elsewhere the ground may also be where the photo itself expects it.
        std::vector<Ref<ITiePoint3>> found;
        if (isHeight(height) && !ties.areKnown())
            found = locateFrom(firstPhoto.view.groundAt(firstPhoto.pixel, height));
        // The second start wins only with more points; when both find equally many, the one from
        // the given height stays.
        if (auto others = locateFrom(firstPhoto.view.groundAt(firstPhoto.pixel)); others.size() > found.size())
            found = std::move(others);
        // Skips the first entry, which stands for the photo that the search started from and is in
        // the set already.
        for (size_t k = 1; k < found.size(); ++k) point.add(found[k]);
    }
    // Saved once, after the last point. When an error or cancelling ends the loop early, nothing
    // has been saved.
    if (table) check(sets->SaveToTable(table.get()));
}

}  // namespace vexa
