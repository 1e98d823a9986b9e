/*
 * Turns the images, points and orientations of a catalog into the JSON text that an adjustment
 * engine reads, with an optional binary file of measurements beside it. `Writer` streams the text
 * as it goes, so order matters: images are gathered first, which settles the common map and leaves
 * out unusable or distant ones. Writing the images then collects the cameras, the extent and the
 * measurements, whose parts come later. Places, heights and orientations are brought into the
 * block's map on the way. `writeDescription` returns that map with the images that were left out
 * or set aside.
 */
#include "registration/adjustment/description.h"

#include "adjustment_engine/documents.h"

#include <vexa/elevation.h>
#include <vexa/satellite.h>

#include "pixel/sensor_heights.h"
#include "platform/com/activation.h"
#include "platform/core/file.h"
#include "platform/core/json_text.h"
#include "platform/core/median.h"
#include "platform/core/path.h"
#include "platform/core/progress.h"
#include "platform/core/trace.h"
#include "platform/geometry/projection.h"
#include "platform/tables/objects.h"
#include "registration/adjustment/rig.h"
#include "registration/base/apply_adjustment.h"
#include "registration/base/compose_adjustment.h"
#include "registration/base/ground_units.h"
#include "registration/base/lens_terms.h"
#include "registration/base/orientation_table.h"
#include "registration/base/point_table.h"
#include "registration/base/stereo_angle.h"
#include "sensor/camera/photo_camera.h"
#include "xform/control_points.h"
#include "xform/through.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <set>
#include <unordered_map>

namespace vexa {
namespace {

// Owns the handle, so copying is forbidden: two owners would close it twice. Output is buffered,
// and a full disk may show only when it is flushed; call `close` to learn of that, as the
// destructor ignores errors and is there for exceptions.
class NewFile {
public:
    explicit NewFile(std::string path) : path_(std::move(path)), file_(std::fopen(path_.c_str(), "wbe")) {
        if (!file_) failWithErrno(path_, "can't be written");
    }
    ~NewFile() {
        if (file_) std::fclose(file_);
    }
    NewFile(const NewFile&) = delete;
    void write(std::string_view bytes) {
        if (std::fwrite(bytes.data(), 1, bytes.size(), file_) != bytes.size()) failWithErrno(path_, "can't be written");
    }
    void close() {
        // The handle is cleared first, so the destructor doesn't close it again if this fails.
        if (std::fclose(std::exchange(file_, nullptr)) != 0) failWithErrno(path_, "can't be written");
    }

private:
    const std::string path_;
    std::FILE* file_;
};

// A row of the table of points: what an image shows of a point on the ground.
struct Measurement {
    // ID of the row, filled in from the cursor and not by `fields`; it ends up as the ID of the
    // tie point.
    int64_t row = 0;
    int32_t image = 0, point = 0, type = tiePoint;
    double score = NAN, x = NAN, y = NAN, z = 0;  // image coordinates; for images without sensors, a place on the map

    void fields(auto& a) {
        a("ImageID", image);
        a("PointID", point);
        a("Type", type);
        a("Score", score);
        a("V1", x);
        a("V2", y);
    }
};

// An image that takes part, with what `gather` found out about it. The raw pointers lead into
// `images_` and `orientations_`, which don't change while the `Writer` lives.
struct Member {
    const CatalogImage* image = nullptr;
    SensorView view;
    const OrientationRow* knownOrientation = nullptr;
    std::optional<int32_t> strip;
    // In the block's map, with the centre's height converted by `inBlock`. Cameras without a pose
    // are dropped before anything is written about them.
    std::optional<SensorView::Pose> pose;
    bool isFarOff = false;  // the map of the other images would stretch what this one shows
    Ref<IFrameXform5> camera,
        firstCamera;                 // `firstCamera` is the camera before any adjustment; null when there was none
    Ref<IGeodataXform> xformBefore;  // the transform to the map with the first camera, and an alignment behind it
};

// Fetches a value through a COM getter and throws when that fails. `T` is named by the caller;
// getters of the base interface `IFrameXform4` fit too.
template<class T, class Getter> T valueOf(IFrameXform5& camera, Getter getter) {
    T value{};
    check((camera.*getter)(&value));
    return value;
}

// The transformation from image coordinates to the film: x is a[0] + x a[1] + y a[2], y is a[3] + x a[4] + y a[5].
std::vector<double> filmOf(IFrameXform5& camera) {
    Ref<IGeodataXform> interior;
    check(camera.get_InteriorOrientation(interior.out()));
    if (!interior) return {};
    // A polynomial of first order has three coefficients per axis and gives them exactly. Anything
    // else, higher orders included, is probed below.
    if (const auto polynomial = interior.query<IPolynomialXform>()) {
        Variant table;
        if (polynomial->GetCoefficients(TransformForward, table.out()) == S_OK)
            if (const auto columns = columnsOf(table); columns.size() == 2 && columns[0].size() == 3)
                return {columns[0][0], columns[0][1], columns[0][2], columns[1][0], columns[1][1], columns[1][2]};
    }
    // Three probes give the offset and the two steps: if (0, 0) falls on -1597.5 and (1, 0) on
    // -1592.5, then a[0] is -1597.5 and a[1] is 5. For a curved transform this holds only near the
    // origin.
    std::array<Coord, 3> at{{{0, 0}, {1, 0}, {0, 1}}};
    moveThrough(*interior, TransformForward, at);
    return {at[0].x, at[1].x - at[0].x, at[2].x - at[0].x, at[0].y, at[1].y - at[0].y, at[2].y - at[0].y};
}

// The two feet differ by about 6e-7 metres, so the tolerance of 1e-9 can't confuse them. For
// another unit the result is null, and `writeMap` leaves the entry out.
const char* unitOf(const SpatialReference& map) {
    if (map.isGeographic()) return "Degree";
    const double metres = map.unitFactor();
    return metres == 1                               ? "Meter"
           : metres == 0.3048                        ? "Foot"
           : std::fabs(metres - 0.3048006096) < 1e-9 ? "Foot_US"
                                                     : nullptr;
}

class Writer {
public:
    // Members are initialised in the order of their declaration, not of this list, and several
    // need earlier ones: `hasPointFile_` needs `options_`, `heightUnit_` needs `images_`, `file_`
    // needs `path_`. The images of a frame block come by name, others by ID.
    Writer(const std::string& path, const BlockToAdjust& block, AdjustmentOptions options, ITrackCancel* cancel)
        : block_(block),
          options_(std::move(options)),
          status_(cancel),
          cancel_(cancel),
          isFrame_(is(names::frame)),
          isRpc_(is(names::rational)),
          isFlat_(is("POLY")),
          hasPointFile_(options_.is(names::bpf, "true")),
          images_(block.catalog, block.filter, isFrame_ ? CatalogImages::byName : CatalogImages::byID),
          heightUnit_(isFrame_ ? heightUnitOf(images_) : 1),
          points_(block.points, {"PointID", "ImageID", "Score"}),
          orientations_(orientationsOf(block.orientation)),
          path_(path),
          file_(path),
          out_([this](std::string_view text) { file_.write(text); }) {
        if (block.pointFilter) pointClause_ = queryOf(block.pointFilter, points_.table().schema()).where;
    }

    // Can run only once for each `Writer`, as the file is closed and the facts are moved out at
    // the end.
    DescribedBlock write() {
        status_.FireStart(static_cast<int64_t>(images_.size()), "Creating block adjustment input ...");
        addOptions();
        out_.start('{');
        out_.put(names::projectName, projectName());
        out_.start('{', names::options);
        for (const auto& [name, value] : options_.forEngine()) out_.put(name, value);
        out_.end('}');
        out_.put(names::adjustmentType, block_.type);
        // Settles the map, on which the conversions below depend.
        const std::vector<Member> members = gather();
        const bool isRig = isFrame_ && options_.number("rigCamera", 0) == 1;
        // `writeCamera` looks up each image's place in the rig, so the rig has to be known before
        // the first image.
        if (isRig) makeRig(members);
        out_.start('[', names::images);
        constexpr int64_t mostRows = 16'000'000;  // the most that are kept in memory
        // Example: 40 million rows give 40 / 16 + 1 = 3 turns. With 100 images that makes 100 / 3
        // + 1 = 34 per turn, so the table is read for 34, 34 and 32 images. The added 1 keeps
        // `many` above 0.
        const auto turns = static_cast<size_t>(points_.table().count() / mostRows + 1),
                   many = members.size() / turns + 1;
        for (size_t i = 0; i < members.size(); ++i) {
            if (i % many == 0) readAhead(std::span(members).subspan(i, std::min(many, members.size() - i)));
            writeImage(members[i]);
            status_.FireSteps();
        }
        out_.end(']');
        if (options_.number("rigCamera", 0) == 1) writeBoresights();
        // Cameras get their numbers while the images are written, so their list can only follow
        // now.
        if (!cameras_.empty()) writeCameras();
        writeControlPoints(members);
        writeMap();
        out_.end('}');
        file_.close();
        if (hasPointFile_) writeMeasurements();
        descriptionFacts_.images = static_cast<int32_t>(members.size());
        return std::move(descriptionFacts_);
    }

private:
    using PointRows = Records<PointRow>;
    bool is(const char* kind) const { return isAdjustmentKind(block_.type, kind); }

    // The filter goes into brackets, or an OR in it would let rows past the added clause.
    std::string whereClause(std::string clause) const {
        return pointClause_.empty() ? clause : "( " + pointClause_ + " ) AND " + clause;
    }

    // Adds options for the engine that follow from the points themselves.
    void addOptions() {
        const Table& table = points_.table();
        if (!points_.has("Type")) return;
        const std::string ground = "IMAGEID = 0 AND TYPE = 2";
        const int64_t all = table.count({.where = ground});
        if (all > 0 && isRpc_ && hasStereoPair(images_, {}, cancel_)) options_.add("stereoAdjustment", "true");
        if (options_.has("gcpBadConsistency") || !points_.has("V1") || !points_.has("V2")) return;
        // A point counts as inexact when both accuracies are missing or negative. More than a
        // quarter must be so: with 10 points, 10 / 4 is 2, and it takes 3. Without points nothing
        // is added.
        const int64_t inexact =
            table.count({.where = ground + " AND (V1 IS NULL OR V1 < 0) AND (V2 IS NULL OR V2 < 0)"});
        if (inexact > all / 4) options_.add("gcpBadConsistency", "true");
    }

    // `QMD_North_CAT` becomes `North`; a table without these marks keeps its name.
    std::string projectName() const {
        std::string name = images_.table().name();
        if (name.starts_with("QMD_")) name.erase(0, 4);
        if (name.ends_with("_CAT")) name.resize(name.size() - 4);
        return name;
    }

    // ---- images

    void leaveOut(const std::string& why, const CatalogImage& image) {
        descriptionFacts_.leftOut.push_back(why + " at ImageID = " + numberText(image.id) +
                                            (image.name.empty() ? "." : " (" + image.name + ")."));
        if (traces(1))
            writeTrace("Raster.ImageRegistration.CreateBlockAdjustmentDescription", descriptionFacts_.leftOut.back());
    }

    std::vector<Member> gather() {
        // Flat images share the reference found among them, and for cameras the photo in the
        // middle decides. Otherwise the first image that `findSensor` accepts so far settles the
        // map.
        if (isFlat_) descriptionFacts_.map = commonReference();
        if (isFrame_) chooseMap();
        std::vector<Member> members;
        for (const CatalogImage& image : images_) {
            status_.FireSteps(0);
            if (!takesPart(image)) continue;
            Member member{.image = &image};
            if (const auto known = orientations_.find(image.id); known != orientations_.end())
                member.knownOrientation = &known->second;
            if (!findStrip(member)) continue;
            const auto dataset = image.dataset();
            if (!dataset) {
                leaveOut("Invalid raster rataset (Null)", image);
                continue;
            }
            if (isFlat_) {
                member.view = SensorView(dataset.get(), descriptionFacts_.map).withoutCorrection();
            } else if (const char* why = findSensor(member, dataset)) {
                leaveOut(why, image);
                continue;
            }
            members.push_back(std::move(member));
        }
        // The extra pass through the points is made only when some camera is far off.
        if (std::ranges::any_of(members, &Member::isFarOff)) leaveOutDistantImages(members);
        return members;
    }

    // An empty set stands for all images.
    bool takesPart(const CatalogImage& image) const {
        return block_.onlyImages.empty() || block_.onlyImages.contains(image.id);
    }

    // Chooses the map of the photo in the middle of the block. If the first photo recorded a wrong place, the map for
    // that place would distort all others. Among cameras in metres and in feet, it is one that counts heights like the
    // table of points: after the adjustment all cameras have this map, and those heights must stay right.
    void chooseMap() {
        std::vector<double> x, y;
        std::vector<std::pair<Coord, const CatalogImage*>> placedImages;
        for (const CatalogImage& image : images_)
            if (const Coord at = extentOf(image.footprint).centre(); takesPart(image) && std::isfinite(at.x + at.y)) {
                x.push_back(at.x);
                y.push_back(at.y);
                placedImages.emplace_back(at, &image);
            }
        // Fewer than three places have no meaningful middle; the first photo that `gather` meets
        // then settles the map.
        if (placedImages.size() < 3) return;
        // The medians of x and y are taken apart, so a single wrong place hardly matters: of 10,
        // 11 and 5000 it takes 11.
        const Coord middle{upperMedian(x), upperMedian(y)};
        std::ranges::stable_sort(placedImages, {}, [&](const auto& one) {
            return std::hypot(one.first.x - middle.x, one.first.y - middle.y);
        });
        for (const auto& [at, image] : placedImages) {
            const auto dataset = image->dataset();
            if (!dataset) return;  // then the first photo chooses the map
            if (SensorView(dataset.get(), images_.reference()).heightUnit() != heightUnit_) continue;
            Member usual{.image = image};
            // Called for its side effects: it sets the map and, through `isFarOff`, the place that
            // distances are measured from. The `Member` itself is thrown away, and `gather` makes
            // a new one.
            findSensor(usual, dataset);
            return;
        }
    }

    // A unit of heights, in metres, as a part of the unit of the block's map. Cameras need one unit in all directions,
    // and may come with different ones.
    double inBlock(double heightUnit) const {
        // Example: heights in feet on a map in metres give 0.3048, so 1000 becomes 304.8. On
        // geographic maps and in blocks of other types heights stay as they are, hence 1.
        return isFrame_ && descriptionFacts_.map.isProjected() ? heightUnit / descriptionFacts_.map.unitFactor() : 1;
    }
    std::optional<SensorView::Pose> poseOf(const SensorView& view) const {
        auto pose = view.pose();
        if (pose) pose->centre[2] *= inBlock(view.heightUnit());
        return pose;
    }

    // Leaves out images that are far from the others. An image that shares points with these stays: only its recorded
    // place is wrong.
    void leaveOutDistantImages(std::vector<Member>& members) {
        constexpr std::ptrdiff_t minCommonPoints = 12;
        std::unordered_map<int32_t, std::vector<int32_t>> farOff;  // points of each such image
        std::set<int32_t> nearImages, visiblePoints;
        for (const Member& member : members)
            if (member.isFarOff) farOff[member.image->id];
            else nearImages.insert(member.image->id);
        auto rows = Records<Measurement>(points_.table()).search({.where = whereClause("STATUS > 0")});
        for (Measurement next; rows.nextRecord(next);) {
            status_.FireSteps(0);
            if (next.point < 1) continue;
            if (nearImages.contains(next.image)) visiblePoints.insert(next.point);
            else if (const auto image = farOff.find(next.image); image != farOff.end())
                image->second.push_back(next.point);
        }
        // When an image joins, its points count as visible as well. So an image that shares 12
        // points only with this one can join in turn.
        const auto joins = [&](const auto& image) {
            if (std::ranges::count_if(image.second, [&](int32_t point) { return visiblePoints.contains(point); }) <
                minCommonPoints)
                return false;
            visiblePoints.insert(image.second.begin(), image.second.end());
            return true;
        };
        // Repeated until a pass adds no image, since the order in the map mustn't decide who
        // joins. It ends, as each further pass needs at least one image removed.
        while (std::erase_if(farOff, joins) > 0) {}
        // What is still in `farOff` goes to `distantImages`, from which the caller makes another
        // flight. An image that joined stays, but only if its pose could be computed.
        std::erase_if(members, [&](const Member& member) {
            const bool isElsewhere = farOff.contains(member.image->id);
            if (isElsewhere) descriptionFacts_.distantImages.insert(member.image->id);
            else if (member.isFarOff && !member.pose) leaveOut("Missing sensor model", *member.image);
            return isElsewhere || (member.isFarOff && !member.pose);
        });
    }

    // The reference of all images or, when they differ, that of the table of points.
    SpatialReference commonReference() const {
        SpatialReference commonMap;
        for (const CatalogImage& image : images_) {
            const auto dataset = image.dataset().query<IGeoDataset>();
            if (!dataset) continue;
            Ref<ISpatialReference> own;
            check(dataset->get_SpatialReference(own.out()));
            // The first known reference is compared with the later ones; at the first difference
            // the table's reference is taken at once.
            if (const SpatialReference next = systemOf(own.get()); !commonMap.isKnown()) commonMap = next;
            else if (!(next == commonMap)) return points_.table().schema().reference;
        }
        return commonMap;
    }

    // Finds the sensor model of an image. Returns null, or why the image can't take part.
    const char* findSensor(Member& member, const Ref<IRasterDataset>& dataset) {
        // Also settles the block's map and first place when they aren't known yet, so the order of
        // calls matters. `source` is kept because the view is made a second time once the map is
        // known.
        Ref<IUnknown> source = dataset;
        member.view = SensorView(source.get());
        if (isFrame_ && !member.view.frame()) {  // then the photo's own metadata describes the camera
            const auto camera = create<ICustomXform>(classes::FrameXform);
            const std::string path = imagePathOf(dataset.get());
            if (path.empty() || camera->Initialize(Bstr(path), nullptr) != S_OK) return "Missing sensor model";
            member.view = SensorView((source = camera).get());
        }
        const Ref<IGeodataXform> model = member.view.model();
        if (!model) return "Missing sensor model";
        if (is("CSM") || (isRpc_ && !model.query<IRPCXform>())) return "Wrong sensor type";
        member.camera = member.view.frame();
        if (member.camera) member.xformBefore = xformBeforeAdjustment(dataset.get());
        member.firstCamera = innerXform<IFrameXform5>(member.xformBefore.get());
        Ref<ISpatialReference> reference;
        check(model->get_SpatialReference(reference.out()));
        SpatialReference ownReference = systemOf(reference.get());
        if (!ownReference.isKnown()) ownReference = member.view.map();
        // The first image that gets here decides the map for all. For a camera the centre of its
        // footprint has a say in it; any other image gives its own reference.
        if (!descriptionFacts_.map.isKnown())
            descriptionFacts_.map = member.camera ? measuringMap({ownReference, images_.reference()},
                                                                 extentOf(member.image->footprint).centre())
                                                  : ownReference;
        // Cameras are moved to the block's map below. Other models must already have its
        // reference, heights aside.
        if (!member.camera && !ownReference.sameAs(descriptionFacts_.map, SpatialReference::exceptHeights))
            return "Mismatch spatial reference";
        member.view = SensorView(source.get(), descriptionFacts_.map);  // all cameras are brought into one map
        member.pose = poseOf(member.view);
        member.isFarOff = member.camera && isFarOff(extentOf(member.image->footprint).centre());
        // A far-off camera may lack its pose for now: it either goes to another flight or is left
        // out by `leaveOutDistantImages`.
        return member.camera && !member.pose && !member.isFarOff ? "Missing sensor model" : nullptr;
    }

    // Whether lengths at this place differ from those near the first photo: a projection is only true to scale around
    // one place.
    bool isFarOff(Coord place) {
        // Made on first use, because the map isn't known when the `Writer` is constructed;
        // `addToExtent` shares it.
        if (!toExtent_ && images_.reference().isKnown()) toExtent_.emplace(images_.reference(), descriptionFacts_.map);
        if (!toExtent_ || !std::isfinite(place.x + place.y)) return false;
        const Coord at = toExtent_->apply(place);
        // The first photo is never far off, or no image would be left.
        if (!firstPlace_) return firstPlace_ = at, false;
        constexpr double near = 100'000, trifle = 0.01;  // metres; a difference of scale that nobody sees in heights
        // Converted to metres, as the map may be in feet: 300,000 feet are 91,440 metres and still
        // near.
        if (std::hypot(at.x - firstPlace_->x, at.y - firstPlace_->y) * descriptionFacts_.map.unitFactor() < near)
            return false;
        const Coord here = groundUnits(descriptionFacts_.map, at),
                    there = groundUnits(descriptionFacts_.map, *firstPlace_);
        // Far off only if lengths differ as well: a unit of 1.000 here and 1.004 there is still
        // fine, 1.000 and 1.020 isn't. Written as a negation so that NaN counts as far off.
        return !(std::fabs(here.x - there.x) < trifle && std::fabs(here.y - there.y) < trifle);
    }

    // False when the image belongs to no strip, like those taken during a turn.
    bool findStrip(Member& member) {
        // The strip from the table of orientations comes first, unless `estimateStrip` is `false`;
        // then the catalog's own fields are asked before it.
        if (!options_.is("estimateStrip", "false") && member.knownOrientation) {
            if (member.knownOrientation->strip < 0) return false;
            member.strip = newStripNumber(member.knownOrientation->strip);
            return true;
        }
        // The first field that the catalog has decides, even when it is empty; the others aren't
        // looked at.
        for (const char* field : {"StripID", "StripName", "StripNum"}) {
            if (images_.table().schema().find(field) < 0) continue;
            const Value value = member.image->value(field);
            if (isNull(value)) return true;
            int64_t number = 0;
            // Names that aren't numbers are numbered from 0 by first appearance: `A`, `B`, `A`
            // give 0, 1, 0. A text such as `7` goes on as a number.
            if (!isNumber(value) && !readInteger(textOf(value), number)) {
                const auto at = std::ranges::find(stripNames_, textOf(value));
                member.strip = static_cast<int32_t>(at - stripNames_.begin());
                if (at == stripNames_.end()) stripNames_.push_back(textOf(value));
                return true;
            }
            if (isNumber(value)) number = static_cast<int64_t>(numberOf(value));
            if (number >= 0) member.strip = newStripNumber(in32Bits(number, "strip"));
            return number >= 0;
        }
        if (member.knownOrientation && member.knownOrientation->strip >= 0)
            member.strip = newStripNumber(member.knownOrientation->strip);
        return true;
    }
    // Numbers strips from 1 by first appearance: 12, 15, 12 become 1, 2, 1. Zero and negative
    // numbers stay as they are.
    int32_t newStripNumber(int32_t strip) {
        if (strip < 1) return strip;
        const auto at = std::ranges::find(strips_, strip);
        const auto number = static_cast<int32_t>(at - strips_.begin()) + 1;
        if (at == strips_.end()) strips_.push_back(strip);
        return number;
    }

    void writeImage(const Member& member) {
        addToExtent(*member.image);
        out_.start('{');
        out_.put(names::imageId, member.image->id);
        if (images_.table().schema().find("Name") >= 0) out_.put(names::name, member.image->name);
        // The engine gets the bare rational model, without an alignment or other transforms around
        // it.
        const auto rational =
            isRpc_ ? innerXform<IRPCXform>(withoutAlignment(member.view.way(), noHeight).get()) : nullptr;
        if (rational) {
            double z = noHeight;
            check(rational.query<ISensorXform>()->get_ConstantZ(&z));
            number(names::meanZ, z);
        }
        if (member.strip) out_.put(names::stripId, *member.strip);
        if (member.view.columns() > 0) {
            out_.put(names::columns, member.view.columns());
            out_.put(names::rows, member.view.rows());
        }
        if (!isFlat_) {
            out_.start('{', names::model);
            if (rational) {
                double all[90];
                check(rational->QueryCoefficients(all));
                out_.put(names::type, names::rational);
                numbers(names::parameters, all);
            } else if (member.camera) {
                writeCamera(member);
            }
            out_.end('}');
        }
        if (member.camera) writeFirstPlace(member);
        const std::vector<Measurement> measurements = measurementsOf(member);
        if (hasPointFile_) {
            // With a point file the measurements wait for `writeMeasurements`, which can only sort
            // them by point when all images are done. Otherwise they stand inside their image.
            measurements_.insert(measurements_.end(), measurements.begin(), measurements.end());
        } else {
            out_.start('[', names::tiePoints);
            // Either empty or of the same length as `measurements`, so one index serves both.
            const std::vector<double> ground = groundBelow(member, measurements);
            for (size_t i = 0; i < measurements.size(); ++i) {
                const Measurement& measurement = measurements[i];
                out_.start('{');
                out_.put(names::id, measurement.row);
                out_.put(names::pointId, measurement.point);
                number(names::score, measurement.score);
                out_.put(names::x, measurement.x);
                out_.put(names::y, measurement.y);
                out_.put(names::z, measurement.z);
                if (!ground.empty()) number(names::groundZ, ground[i]);
                out_.end('}');
            }
            out_.end(']');
        }
        out_.end('}');
    }

    // The angles for the camera's own film. A film that is seen from the other side is turned about its x axis.
    static OrientationAngles anglesFor(const Rotation& rotation, int32_t polarity) {
        return anglesOf(polarity > 0 ? lookingForward(rotation) : rotation, true);
    }

    // Chooses the orientation to start from: a complete known one, else that of the exposure in
    // the rig, else the camera's own pose, in which a known kappa may replace its own. `pose` can
    // be used unchecked, as `gather` keeps no camera without one.
    void writeCamera(const Member& member) {
        IFrameXform5& camera = *member.camera;
        const auto polarity = valueOf<int32_t>(camera, &IFrameXform5::get_Polarity);
        Vector3 centre = member.pose->centre;
        OrientationAngles angles = anglesFor(member.pose->rotation, polarity);
        const OrientationRow* knownOrientation = member.knownOrientation;
        const auto inRig = rigPlaces_.find(member.image->id);
        // The sum is NaN as soon as one of the six values is missing, so a partly known
        // orientation isn't used here.
        if (knownOrientation &&
            !std::isnan(knownOrientation->omega + knownOrientation->phi + knownOrientation->kappa +
                        knownOrientation->centre.x + knownOrientation->centre.y + knownOrientation->centre.z)) {
            centre = {knownOrientation->centre.x, knownOrientation->centre.y, knownOrientation->centre.z};
            angles = anglesFor(
                rotationOf(knownOrientation->omega, knownOrientation->phi, knownOrientation->kappa, true), polarity);
        } else if (inRig != rigPlaces_.end()) {
            const Rig::Exposure& exposure = rig_.exposures[static_cast<size_t>(inRig->second.exposure - 1)];
            centre = exposure.centre;
            angles = anglesFor(exposure.rotation, polarity);
        } else if (knownOrientation && options_.number("estimateOPK", 0) != 0 &&
                   !options_.is("estimateKappa", "false") && !std::isnan(knownOrientation->kappa)) {
            // Omega and phi stay those of the camera and only kappa is replaced. The angles are
            // taken before the turn for polarity, which `anglesFor` then applies once.
            const OrientationAngles film = anglesOf(member.pose->rotation, true);
            angles = anglesFor(rotationOf(film.omega, film.phi, knownOrientation->kappa, true), polarity);
        }
        out_.put(names::type, names::frame);
        numbers(names::perspectiveCenter, centre);
        // Lengths of the camera come in its own unit of heights and are multiplied by this; angles
        // aren't.
        const double own = inBlock(SensorView(&camera).heightUnit());
        out_.put(names::averageZ, valueOf<double>(camera, &IFrameXform5::get_AverageZ) * own);
        number(names::omega, angles.omega);
        number(names::phi, angles.phi);
        number(names::kappa, angles.kappa);
        constexpr std::pair<const char*, HRESULT (IFrameXform4::*)(double*)> lengths[]{
            {names::accuracyX, &IFrameXform4::get_APrioriAccuracyX},
            {names::accuracyY, &IFrameXform4::get_APrioriAccuracyY},
            {names::accuracyZ, &IFrameXform4::get_APrioriAccuracyZ},
            {names::accuracyXY, &IFrameXform4::get_APrioriAccuracyXY},
            {names::accuracyXYZ, &IFrameXform4::get_APrioriAccuracyXYZ}},
            turns[]{{names::accuracyOmega, &IFrameXform4::get_APrioriAccuracyOmega},
                    {names::accuracyPhi, &IFrameXform4::get_APrioriAccuracyPhi},
                    {names::accuracyOmegaPhi, &IFrameXform4::get_APrioriAccuracyOmegaPhi},
                    {names::accuracyKappa, &IFrameXform4::get_APrioriAccuracyKappa}};
        for (const auto& [name, getter] : lengths)
            if (const auto value = valueOf<double>(camera, getter); value != -1) number(name, value * own);
        for (const auto& [name, getter] : turns)
            if (const auto value = valueOf<double>(camera, getter); value != -1) number(name, value);
        out_.put(names::rotation, 1);
        out_.put(names::polarity, polarity);
        numbers(names::affine, filmOf(camera));
        // Also enters the camera into `cameras_`, from which `writeCameras` makes its list later.
        out_.put(names::cameraId, numberText(cameraNumber(member)));
        if (options_.number("rollingshutter", 0) == 1) {
            Variant rates;
            check(camera.get_RollingShutterCorrection(rates.out()));
            // Without rates the engine still gets six zeros; another number of values is an error.
            const std::vector<double> six = rates.empty() ? std::vector<double>(6) : rates.list<double>();
            if (six.size() != 6) fail(E_INVALIDARG, "The rolling shutter doesn't have six parameters.");
            out_.put(names::rollingShutter, 1);
            numbers(names::rollingShutterParameters, six);
        }
        if (inRig != rigPlaces_.end()) {
            out_.put(names::instanceId, inRig->second.exposure);
            out_.put(names::boresightId, inRig->second.boresight);
        }
        if (const auto time = valueOf<double>(camera, &IFrameXform5::get_GPSTime); time != 0)
            number(names::gpsTime, time);
        if (const auto time = valueOf<double>(camera, &IFrameXform5::get_IMUTime); time != 0)
            number(names::imuTime, time);
    }

    // Writes the orientation from before any adjustment: that of the camera's own instruments, or of an alignment.
    void writeFirstPlace(const Member& member) {
        // Written only for a camera with a model from before an adjustment. The whole transform is
        // viewed, not just the camera in it, so that an alignment behind it counts.
        const auto pose =
            member.firstCamera ? poseOf(SensorView(member.xformBefore.get(), descriptionFacts_.map)) : std::nullopt;
        if (!pose) return;
        const OrientationAngles angles =
            anglesFor(pose->rotation, valueOf<int32_t>(*member.firstCamera, &IFrameXform5::get_Polarity));
        out_.start('{', names::initialModel);
        numbers(names::perspectiveCenter, pose->centre);
        number(names::omega, angles.omega);
        number(names::phi, angles.phi);
        number(names::kappa, angles.kappa);
        out_.end('}');
    }

    // ---- measurements

    struct Seen {
        std::vector<Measurement> measurements;
        std::vector<int64_t> rowsWithoutMeasurement;  // rows that only have a place on the ground
    };
    // Reads the rows of many images in one pass, as they are scattered over the table. An index would only lead back
    // and forth.
    void readAhead(std::span<const Member> members) {
        sightsByImage_.clear();
        // An entry for each image, even if no row follows, limits the pass to this batch: rows of
        // other images find none and are skipped.
        for (const Member& member : members) sightsByImage_[member.image->id];
        auto rows = Records<Measurement>(points_.table()).search({.where = whereClause("STATUS > 0")});
        for (Measurement measurement; rows.nextRecord(measurement);) {
            status_.FireSteps(0);
            const auto image = sightsByImage_.find(measurement.image);
            if (image == sightsByImage_.end() || measurement.point < 1) continue;
            measurement.row = rows.id();
            // For flat images each row is computed again from its place. For others, one missing
            // coordinate makes the sum NaN and sends the row the same way.
            if (isFlat_ || std::isnan(measurement.x + measurement.y))
                image->second.rowsWithoutMeasurement.push_back(measurement.row);
            else image->second.measurements.push_back(measurement);
        }
    }

    std::vector<Measurement> measurementsOf(const Member& member) {
        Seen& seen = sightsByImage_[member.image->id];
        // Moves the list out, so this works once per image after each `readAhead`.
        std::vector<Measurement> measurements = std::move(seen.measurements);
        const std::vector<int64_t>& rowsToCompute = seen.rowsWithoutMeasurement;
        if (rowsToCompute.empty()) return measurements;

        // The remaining rows only have a place on the ground. When an image that lies in a map was adjusted or reset
        // since, that place is outdated: its pixels tell more reliably where it shows the point.
        const bool asPixels = isFlat_ && !member.view.model();
        std::vector<size_t> seenAsPixels;
        std::vector<WKSPointZ> places, pixels;
        std::vector<Measurement> computed;
        PointRow row;
        // A second search fetches the complete rows, with the ground place that `Measurement`
        // doesn't hold. Rows without a point or a place are dropped.
        for (auto found = points_.search({.ids = rowsToCompute}); found.nextRecord(row);) {
            if (row.point <= 0 || std::isnan(row.place.x)) continue;
            places.push_back(toMap(row.place));
            computed.push_back({found.id(), row.image, row.point, row.type, row.score});
            const Coord pixel = member.view.pixelOf({row.v1, row.v2});
            if (asPixels && member.view.shows(pixel)) {
                seenAsPixels.push_back(places.size() - 1);
                pixels.push_back({pixel.x, pixel.y, noHeight});
            }
        }
        member.view.toMap(pixels);
        for (size_t i = 0; i < pixels.size(); ++i)
            places[seenAsPixels[i]].x = pixels[i].x, places[seenAsPixels[i]].y = pixels[i].y;
        if (!isFlat_) {
            for (WKSPointZ& place : places) {
                if (!isHeight(place.z)) place.z = heightAt({&member, 1}, {place.x, place.y});
                // `toPixels` wants heights in the unit of the view, so the conversion is undone:
                // 304.8 metres divided by 0.3048 are 1000 feet.
                if (isHeight(place.z)) place.z /= inBlock(member.view.heightUnit());
            }
            member.view.toPixels(places);
        }
        for (size_t i = 0; i < places.size(); ++i) {
            if (!std::isfinite(places[i].x + places[i].y)) continue;
            const Coord at =
                isFlat_ ? Coord{places[i].x, places[i].y} : member.view.imageCoords({places[i].x, places[i].y});
            computed[i].x = at.x;
            computed[i].y = at.y;
            if (isFlat_ && isHeight(places[i].z)) computed[i].z = places[i].z;
            measurements.push_back(computed[i]);
        }
        return measurements;
    }
    // The height of the ground at each point of a satellite image that lies over an elevation raster. When all images
    // look from the same side, nothing else tells heights.
    std::vector<double> groundBelow(const Member& member, const std::vector<Measurement>& seen) const {
        // An empty list means no ground heights, and the entry is left out for the whole image.
        if (!isRpc_ || !elevationOf(member.view.model().get())) return {};
        std::vector<WKSPointZ> places;
        for (const Measurement& one : seen) {
            const Coord pixel = member.view.pixelOf({one.x, one.y});
            // No height is given, so that the view has to find it from the elevation raster.
            places.push_back({pixel.x, pixel.y, noHeight});
        }
        member.view.toMap(places);
        std::vector<double> ground;
        // Unknown heights become NaN and aren't skipped, to keep the positions in step with
        // `seen`.
        for (const WKSPointZ& place : places)
            ground.push_back(isHeight(place.z) && std::isfinite(place.x) ? place.z : NAN);
        return ground;
    }
    // Brings a place from the table of points to the block's map.
    WKSPointZ toMap(WKSPointZ place) const {
        const SpatialReference& own = points_.table().schema().reference;
        if (!toMap_ && own.isKnown() && descriptionFacts_.map.isKnown()) toMap_.emplace(own, descriptionFacts_.map);
        // A missing height takes part as 0 so that x and y can still be projected; the last line
        // then gives the missing height back.
        double z = isHeight(place.z) ? place.z : 0, unit = heightUnit_;
        Coord at{place.x, place.y};
        if (toMap_ && !toMap_->isIdentity()) {
            toMap_->apply({&at, 1}, &z);
            // With vertical references on both sides the projection has converted the height as
            // well, so it is now in the unit of the map's vertical reference. Otherwise it is
            // still in the unit of the table.
            if (own.verticalCode() && descriptionFacts_.map.verticalCode())
                unit = descriptionFacts_.map.verticalUnitFactor();
        }
        return {at.x, at.y, isHeight(place.z) ? z * inBlock(unit) : place.z};
    }

    // The height of the ground from the images' own elevation model, else from the one that came with the installation.
    double heightAt(std::span<const Member> members, Coord place) const {
        double z = noHeight;
        // The first model that knows a height here wins.
        for (const Member& member : members)
            if (const auto model = member.view.model().query<IGeodataXform2>())
                if (model->GetZ(place.x, place.y, &z) == S_OK && isHeight(z))
                    return z * inBlock(member.view.heightUnit());
        if (!elevations_) elevations_ = create<IElevationManager>(classes::ElevationManager);
        const auto point = newPoint(place, newReference(descriptionFacts_.map).get());
        const double unit = members.empty() ? 1 : members[0].view.heightUnit();
        // The installation's heights are taken as metres. For cameras on a map in feet, 100 metres
        // become 100 / 0.3048 = 328.08, whatever the unit of the images; where `inBlock` gives 1,
        // the unit of the first image counts.
        return elevations_->GetZ(point.get(), &z) == S_OK && isHeight(z) ? z / unit * inBlock(unit) : noHeight;
    }

    struct PointGroup {
        int32_t point, count;
    };
    void writeMeasurements() {
        // Brings all measurements of a point together, as the file lists them by point; image and
        // row make the order the same each time.
        std::ranges::sort(measurements_, {}, [](const Measurement& m) { return std::tuple(m.point, m.image, m.row); });
        NewFile file(withExtension(path_, ".bpf"));
        std::string block;
        // Copies the bytes of the value as they lie in memory, so the type of the argument fixes
        // the layout. Hence the cast to 32 bits for the count.
        const auto put = [&](const auto& value) { block.append(reinterpret_cast<const char*>(&value), sizeof value); };
        int32_t points = 0;
        // Counts where a new point begins: 3, 3, 5 gives 2. The count stands before the data, so
        // it is needed in advance.
        for (size_t i = 0; i < measurements_.size(); ++i)
            points += i == 0 || measurements_[i].point != measurements_[i - 1].point;
        put(names::measurementsTag);
        put(points);
        // Each point takes 8 bytes for its number and count, then 24 per measurement: 4 for the
        // image, 8 each for x and y, 4 for the type. Three measurements need 80 bytes.
        for (size_t i = 0; i < measurements_.size();) {
            size_t end = i;
            while (end < measurements_.size() && measurements_[end].point == measurements_[i].point) ++end;
            put(measurements_[i].point);
            put(static_cast<int32_t>(end - i));
            for (; i < end; ++i) {
                put(measurements_[i].image);
                put(measurements_[i].x);
                put(measurements_[i].y);
                put(measurements_[i].type);
            }
            // Written in portions of a little over 64 KB; the rest, or just the header when there
            // are no points, follows after the loop.
            if (block.size() > 1 << 16) {
                file.write(block);
                block.clear();
            }
        }
        file.write(block);
        file.close();
    }

    // ---- cameras

    // A camera is identified by its model from before any adjustment, as photos that were added later have no other.
    struct Camera {
        // `firstModel` tells cameras apart, and `bestModel` gives the values that are written.
        Ref<IFrameXform5> firstModel, bestModel;
        bool isAdjusted;
        double measuredLength;  // 0 if no photo tells it
    };
    static double measuredLengthOf(IFrameXform5& camera) {
        Variant length;
        const bool isTold = camera.GetCustomProperty(Bstr(measuredFocalLength), length.out()) == S_OK;
        return isTold && length.isNumber() ? length.as<double>() : 0;
    }
    int32_t cameraNumber(const Member& member) {
        const Ref<IFrameXform5>& firstModel = member.firstCamera ? member.firstCamera : member.camera;
        Camera ownCamera{firstModel, member.camera, !!member.firstCamera, measuredLengthOf(*firstModel)};
        for (size_t i = 0; i < cameras_.size(); ++i) {
            VARIANT_BOOL same = VARIANT_FALSE;
            check(cameras_[i].firstModel->IsSameCamera(ownCamera.firstModel.get(), &same));
            double& measured = cameras_[i].measuredLength;
            // Two cameras of a kind have different lenses. Photos that don't tell theirs may be of any of them.
            if (!same || (ownCamera.measuredLength > 0 && measured > 0 && ownCamera.measuredLength != measured))
                continue;
            // A known length is passed to both sides, so it is kept when the entry is replaced on
            // the next line: 0 and 50.2 become 50.2.
            measured = ownCamera.measuredLength = std::max(measured, ownCamera.measuredLength);
            // The first adjusted photo of a camera takes over the entry from an unadjusted one.
            // The number stays, as earlier images already carry it.
            if (ownCamera.isAdjusted && !cameras_[i].isAdjusted) cameras_[i] = ownCamera;
            return static_cast<int32_t>(i + 1);
        }
        cameras_.push_back(ownCamera);
        if (cameras_.size() == 6) descriptionFacts_.leftOut.push_back("Too many unqie cameras (> 5)");
        return static_cast<int32_t>(cameras_.size());
    }

    void writeCameras() {
        std::map<std::string, const OrientationRow*> calibratedCameras;  // the first row that names a camera counts
        for (const CatalogImage& image : images_)
            if (const auto known = orientations_.find(image.id); known != orientations_.end())
                calibratedCameras.emplace(known->second.camera, &known->second);
        const bool calibratesAll = options_.is(names::calibrateAll, "1");
        out_.start('[', names::cameras);
        for (size_t i = 0; i < cameras_.size(); ++i) {
            IFrameXform5& camera = *cameras_[i].bestModel;
            Bstr id;
            check(camera.get_CameraID(id.out()));
            const std::string number = numberText(i + 1), name = id.str();
            const auto found = calibratedCameras.find(name.empty() ? number : name);
            // Gives the row of the calibration only when there is one and either the single option
            // or the one for all is on; null means that the model's own values stay.
            const auto takes = [&](const char* option) {
                return found != calibratedCameras.end() && (calibratesAll || options_.is(option, "1")) ? found->second
                                                                                                       : nullptr;
            };
            const auto orElse = [](double value, double otherwise) { return std::isnan(value) ? otherwise : value; };

            out_.start('{');
            out_.put(names::cameraId, number);
            out_.put(names::cameraName, name);
            const auto focalLength = valueOf<double>(camera, &IFrameXform5::get_FocalLength);
            const OrientationRow* row = takes(names::calibrateF);
            out_.put(names::focalLength, row ? orElse(row->focalLength, focalLength) : focalLength);
            // The first and the measured length are left out when the table gives the focal
            // length.
            if (!row && cameras_[i].isAdjusted)
                out_.put(names::firstFocalLength,
                         valueOf<double>(*cameras_[i].firstModel, &IFrameXform5::get_FocalLength));
            if (!row && cameras_[i].measuredLength > 0)
                out_.put(names::measuredFocalLength, cameras_[i].measuredLength);
            if (const std::vector<double> c = filmOf(camera); !c.empty()) {
                const double sx = std::hypot(c[1], c[4]), sy = std::hypot(c[2], c[5]);
                int32_t columns = valueOf<int32_t>(camera, &IFrameXform5::get_ImageWidth),
                        rows = valueOf<int32_t>(camera, &IFrameXform5::get_ImageHeight);
                // For film coordinates that are 0 in the middle, the size follows from the offset:
                // with c[0] = -1597.5 and a step of 5, 2 * 319.5 + 0.5 is 639.5, cut to 639, plus
                // 1 gives 640 columns. The limit of 1e9 keeps the cast within 32 bits when a step
                // is nearly 0.
                if (columns <= 1) columns = static_cast<int32_t>(std::min(2 * std::fabs(c[0] / sx) + 0.5, 1e9)) + 1;
                if (rows <= 1) rows = static_cast<int32_t>(std::min(2 * std::fabs(c[3] / sy) + 0.5, 1e9)) + 1;
                out_.put(names::pixelSize, (sx + sy) / 2);
                out_.put(names::width, columns);
                out_.put(names::height, rows);
            }
            Ref<IPoint> middle;
            check(camera.get_PrincipalPoint(middle.out()));
            Coord principal = planeOf(middle.get());
            if ((row = takes(names::calibratePP)))
                principal = {orElse(row->principalX, principal.x), orElse(row->principalY, principal.y)};
            numbers(names::principalPoint, std::array{principal.x, principal.y});
            out_.put(names::konradyType, valueOf<int32_t>(camera, &IFrameXform5::get_KonradyType));
            KonradyLens::Terms lens = termsOntoFilm(camera);
            // Unlike with the focal length, a missing term becomes 0 and not the model's value, so
            // terms from the two sources don't mix.
            if ((row = takes(names::calibrateK))) {
                lens[0] = 0;
                for (size_t k = 0; k < 5; ++k) lens[k + 1] = orElse(row->distortion[k], 0);
            }
            numbers(names::konradyParameters, lens);
            out_.end('}');
        }
        out_.end(']');
    }

    void makeRig(const std::vector<Member>& members) {
        std::vector<RigImage> images;
        std::vector<int32_t> ids;
        for (const Member& member : members) {
            if (!member.camera) continue;
            Bstr name;
            check(member.camera->get_CameraID(name.out()));
            images.push_back({name.str(), member.pose->centre, member.pose->rotation});
            ids.push_back(member.image->id);
        }
        rig_ = Rig::of(images, options_.number("multiBoresights", 0) == 1);
        // Relies on `Rig::of` giving its members in the order of `images`, to which `ids` runs
        // parallel.
        for (size_t i = 0; i < ids.size(); ++i) rigPlaces_[ids[i]] = rig_.members[i];
    }
    void writeBoresights() {
        out_.start('[', names::boresights);
        for (size_t i = 0; i < rig_.boresights.size(); ++i) {
            const OrientationAngles& turn = rig_.boresights[i];
            const std::array<double, 6> six{0, 0, 0, turn.omega, turn.phi, turn.kappa};
            out_.start('{');
            out_.put(names::boresightId, i + 1);
            // 1 only when some angle is at least 1e-6 in size, so a camera without a turn is
            // written with 0.
            out_.put(names::calibration,
                     std::ranges::any_of(six, [](double angle) { return std::fabs(angle) >= 1e-6; }) ? 1 : 0);
            numbers(names::boresightParameters, six);
            out_.end('}');
        }
        out_.end(']');
    }

    // ---- the ground

    // Writes each control point once: from its own row, else from that of the first image that shows it, which has no
    // accuracies.
    void writeControlPoints(const std::vector<Member>& members) {
        out_.start('[', names::controlPoints);
        std::set<int32_t> writtenPoints;
        PointRow row;
        // Without types, only rows of image 0 are control points, and the second round finds
        // nothing.
        const std::string control =
            points_.has("Type") ? "( TYPE = 2 OR TYPE = 3 ) AND STATUS > 0" : "STATUS > 0 AND IMAGEID = 0";
        // Rows of the points themselves come before those of images, so `writtenPoints` lets them
        // win.
        for (const char* which : {" AND IMAGEID <= 0", " AND IMAGEID > 0"})
            for (auto rows = points_.search({.where = whereClause(control + which)}); rows.nextRecord(row);) {
                status_.FireSteps(0);
                if (std::isnan(row.place.x) || writtenPoints.contains(row.point)) continue;
                WKSPointZ place = toMap(row.place);
                constexpr double unused = -2;  // accuracy of heights that nobody measured: they are only a start
                // Must be settled before the next line fills in a height, or a computed height
                // would pass for a measured one.
                const double heightAccuracy = isHeight(place.z) ? row.v2 : unused;
                if (!isHeight(place.z)) place.z = isFlat_ ? 0 : heightAt(members, {place.x, place.y});
                if (!isHeight(place.z) || !std::isfinite(place.x + place.y)) continue;
                // Entered only now, so that a row without a usable place doesn't keep a later row
                // of the same point out.
                writtenPoints.insert(row.point);
                out_.start('{');
                out_.put(names::pointId, row.point);
                out_.put(names::type, points_.has("Type") ? row.type : controlPoint);
                out_.put(names::x, place.x);
                out_.put(names::y, place.y);
                out_.put(names::z, place.z);
                // Rows of images hold image coordinates in `v1` and `v2`, so only ground rows give
                // accuracies.
                if (row.isGround()) {
                    number(names::alongGround, row.v1);
                    number(names::inHeight, heightAccuracy);
                }
                if (const std::string name = labelIn(row.tag); !name.empty()) out_.put(names::name, name);
                out_.end('}');
            }
        out_.end(']');
    }

    void addToExtent(const CatalogImage& image) {
        // Images without a footprint, or with one that can't be projected, don't widen the extent.
        if (image.footprint.isEmpty()) return;
        if (!toExtent_) {
            if (!images_.reference().isKnown() || !descriptionFacts_.map.isKnown()) return;
            toExtent_.emplace(images_.reference(), descriptionFacts_.map);
        }
        const Box2 box = projected(extentOf(image.footprint), *toExtent_);
        if (std::isfinite(box.xMin + box.yMin + box.xMax + box.yMax)) extent_.add(box);
    }

    void writeMap() {
        if (const SpatialReference& map = descriptionFacts_.map; map.isKnown()) {
            const int vertical = map.verticalCode();
            out_.start('{', names::srs);
            out_.put(names::name, map.name());
            out_.put(names::code, map.code());
            out_.put(names::verticalCode, vertical);
            if (const char* unit = unitOf(map)) out_.put(names::unit, unit);
            out_.put(names::prj, map.prjText());
            out_.end('}');
        }
        if (extent_.isEmpty()) return;
        out_.put(names::minX, extent_.xMin);
        out_.put(names::minY, extent_.yMin);
        out_.put(names::maxX, extent_.xMax);
        out_.put(names::maxY, extent_.yMax);
    }

    // Leaves out numbers that aren't known, as engines expect numbers.
    void number(std::string_view name, double value) {
        if (std::isfinite(value)) out_.put(name, value);
    }
    // Unknown values are written as 0 and not left out, because the position in the list tells
    // what each one is.
    void numbers(std::string_view name, std::span<const double> values) {
        out_.start('[', name);
        for (const double value : values) out_.put(std::isfinite(value) ? value : 0.0);
        out_.end(']');
    }

    // Only a reference: the caller's block has to outlive the `Writer`.
    const BlockToAdjust& block_;
    AdjustmentOptions options_;
    RasterStatusHelper status_;
    ITrackCancel* const cancel_;
    const bool isFrame_, isRpc_, isFlat_, hasPointFile_;
    const CatalogImages images_;
    const double heightUnit_;  // of the table of points, in metres
    const PointRows points_;
    const std::map<int32_t, OrientationRow> orientations_;
    std::string pointClause_;
    const std::string path_;
    NewFile file_;
    // Writes into `file_`, so it is declared behind it and destroyed first.
    JsonText out_;

    DescribedBlock descriptionFacts_;
    // The position of a strip's old number plus 1 is its new one.
    std::vector<int32_t> strips_;
    std::vector<std::string> stripNames_;
    std::vector<Camera> cameras_;
    std::unordered_map<int32_t, Seen> sightsByImage_;  // by image
    std::vector<Measurement> measurements_;
    Rig rig_;
    std::map<int32_t, Rig::Member> rigPlaces_;
    // Mutable, as `toMap` is const but makes it on first use, when the map is known.
    mutable std::optional<Projection> toMap_;
    std::optional<Projection> toExtent_;
    std::optional<Coord> firstPlace_;  // of the first photo, in the map
    mutable Ref<IElevationManager> elevations_;
    Box2 extent_;
};

}  // namespace

DescribedBlock writeDescription(const std::string& path, const BlockToAdjust& block, AdjustmentOptions options,
                                ITrackCancel* cancel) {
    const Trace trace(5, "Raster.ImageRegistration.CreateBlockAdjustmentDescription",
                      [&] { return "Create block adjustment description to bai file: " + path + "."; });
    // The `Writer` lasts for this call only. If it throws, its `NewFile` closes the file, but what
    // was written so far stays on disk.
    return Writer(path, block, std::move(options), cancel).write();
}

}  // namespace vexa
