// Loads the solution of an engine into tables. It is a JSON document (".bao"), which is read member by member. Blocks
// with sensors have all points and their observations in a binary file beside it (".brf"), unless a service solved them.
#include <vexa/camera.h>
#include <vexa/json_stream.h>

#include "adjustment_engine/documents.h"
#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/core/file.h"
#include "platform/core/json.h"
#include "platform/core/pack.h"
#include "platform/core/path.h"
#include "platform/core/progress.h"
#include "platform/core/trace.h"
#include "platform/geometry/projection.h"
#include "registration/adjustment/adjusted_model.h"
#include "registration/adjustment/members.h"
#include "registration/adjustment/operations.h"
#include "registration/base/point_cloud.h"
#include "registration/base/point_table.h"
#include "registration/base/registration_tables.h"
#include "registration/base/solution_table.h"
#include "sensor/camera/frame_camera.h"
#include "xform/through.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <unordered_map>

namespace vexa {
namespace {

struct ResultRow : SolutionPointRow {
    Vector3 deviations{NAN, NAN, NAN};
    void fields(auto& a) {
        SolutionPointRow::fields(a);
        size_t i = 0;
        for (const char* name : deviationFields) a(name, deviations[i++]);
    }
    static constexpr const char* deviationFields[]{"StdX", "StdY", "StdZ"};
};
using ResultTable = Records<ResultRow>;

struct PairRow {
    int32_t image = 0;
    std::string otherID, id;
    std::optional<int32_t> points, blunders;
    double ratio = NAN, angle = NAN, gsd = NAN, meanError = NAN, error = NAN, distance = NAN;
    void fields(auto& a) {
        a("ImageID", image);
        a("ImageID2", otherID);
        a("ID", id);
        a("PointCount", points);
        a("BlunderCount", blunders);
        a("BHR", ratio);
        a("ViewAngle", angle);
        a("MaximumGSD", gsd);
        a("MosaicMeanError", meanError);
        a("MosaicRMSE", error);
        a("EpipolarDistanceRMSE", distance);
    }
};

// Reads little-endian numbers one after the other. Counts are only believed when the rest of the file can hold so many.
class Numbers {
public:
    explicit Numbers(const std::string& path) : path_(path), file_(path, std::ios::binary) {
        if (!file_) failWithErrno(path, "can't be opened");
        left_ = static_cast<int64_t>(std::filesystem::file_size(path));
    }
    int64_t left() const { return left_; }
    template<class T> T nextNumber() {
        T value;
        if (position_ + sizeof value > block_.size()) refill(sizeof value);
        std::memcpy(&value, block_.data() + position_, sizeof value);
        position_ += sizeof value;
        left_ -= sizeof value;
        return value;
    }
    int32_t count(int64_t bytesEach) {
        const auto number = nextNumber<int32_t>();
        if (number < 0 || number > left_ / bytesEach) fail(E_FAIL, path_ + " is damaged: it ends too early.");
        return number;
    }

private:
    void refill(size_t needed) {
        if (left_ < static_cast<int64_t>(needed)) fail(E_FAIL, path_ + " is damaged: it ends too early.");
        const size_t kept = block_.size() - position_,
                     more = static_cast<size_t>(std::min<int64_t>(left_ - static_cast<int64_t>(kept), 1 << 20));
        block_.erase(0, position_);
        position_ = 0;
        block_.resize(kept + more);
        if (!file_.read(block_.data() + kept, static_cast<std::streamsize>(more)))
            failWithErrno(path_, "can't be read");
    }
    const std::string path_;
    std::ifstream file_;
    std::string block_;
    size_t position_ = 0;
    int64_t left_ = 0;
};

class Loader {
public:
    Loader(const std::string& type, const AdjustmentOptions& options, const SpatialReference& map,
           const SolutionTables& into, ITrackCancel* cancel)
        : type_(type),
          isFrame_(isAdjustmentKind(type, names::frame)),
          isFlat_(isAdjustmentKind(type, "POLYORD")),
          solutionTables_(into),
          images_(into.images, {"ImageID", "Data"}),
          status_(cancel) {
        if (queryAs<IFeatureClass>(into.points))
            points_.emplace(into.points, std::initializer_list<const char*>{"ImageID", "PointID"});
        if (into.pairs) pairs_.emplace(into.pairs, std::initializer_list<const char*>{"ImageID", "ImageID2", "ID"});
        const double most = 5 * options.number("maxResidual", 5);
        if (most >= 3) residualLimit_ = most;
        const SpatialReference own = points_ ? points_->table().schema().reference : SpatialReference();
        if (isFlat_ && own.isProjected() && own.unitFactor() > 1e-4) unitScale_ = 1 / own.unitFactor();
        placeIn(map.isKnown() ? map : own);
    }

    void load(const std::string& path) {
        status_.FireStart(0, "Loading block adjustment output ...");
        const auto file = create<IFileStream>(classes::FileStream);
        check(file->Open(Bstr(path), IFileStream::Reading));
        reader_ = create<IJSONReader>(classes::JSONReader);
        check(reader_->SetStream(file.get()));
        VARIANT_BOOL is = VARIANT_FALSE;
        check(reader_->get_IsObjectStart(&is));
        if (!is) fail(E_INVALIDARG, path + " is no solution of an adjustment.");

        if (isFrame_) addFields(images_, solutionTables_.images, SolutionRow::cameraFields);
        if (isAdjustmentKind(type_, names::rational))
            addFields(images_, solutionTables_.images, SolutionRow::levelFields);
        std::optional<Numbers> cloud;
        const std::string cloudPath = withExtension(path, ".brf");
        const bool needsCloud = points_ && !isFlat_;
        if (needsCloud && fileExists(cloudPath)) {
            cloud.emplace(cloudPath);
            const auto tag = cloud->nextNumber<int32_t>();
            hasDeviations_ = tag == names::exactPointsTag;
            if (tag != names::pointsTag && !hasDeviations_)
                fail(E_FAIL, "The points of " + path + " are of another kind.");
            if (hasDeviations_) addFields(*points_, solutionTables_.points, ResultRow::deviationFields);
        }
        TableChanges changes;
        changes.add(images_.table());
        if (points_) changes.add(points_->table());
        if (pairs_) changes.add(pairs_->table());
        check(reader_->Advance());
        for (Bstr name; check(reader_->NextMember(name.out())) == S_OK;) readMember(name.str());
        // A service gives a single file, with all points in it. Without any points the missing file is an error.
        if (needsCloud && !cloud && supports_.empty()) cloud.emplace(cloudPath);
        if (points_) {
            for (const GroundPoint& point : ground_) insertGround(point);
            if (cloud) readPoints(*cloud);
            if (needsCloud) insertControlPoints();
        }
        insertImages();
        changes.commit();
        if (solutionTables_.messages)
            for (const auto& [name, value] : messageTexts_) setProperty(solutionTables_.messages, name, value);
    }

private:
    void placeIn(const SpatialReference& map) {
        if (!map.isKnown()) return;
        map_ = newReference(map);
        if (!points_) return;
        if (const SpatialReference& own = points_->table().schema().reference; own.isKnown())
            toPoints_.emplace(map, own);
    }

    void readMap(const Json& json) {
        const std::string text = textIn(json, names::prj);
        const int32_t heights = integerIn(json, names::verticalCode).value_or(0);
        const SpatialReference known = systemOf(map_.get());
        // The text leaves out datum shifts and the unit of heights without a code, which the known map may have.
        if (text.empty() || (text == known.prjText() && heights == known.verticalCode())) return;
        placeIn(SpatialReference::fromText(text).withVertical(std::max(heights, 0)));
    }

    struct Support {
        int32_t count = 0;
        double largestResidual = 0;
        void add(double residual) { ++count, largestResidual = std::max(largestResidual, residual); }
    };
    struct GroundPoint {
        int32_t id = -1, type = 0, status = 1;
        WKSPointZ place{NAN, NAN, NAN};
        double heightResidual = NAN;
    };
    struct Found {
        SolutionRow row;
        Ref<IGeodataXform> model;
        double averageZ = NAN;
    };

    template<class Record> static void addFields(Records<Record>& records, ITable* table, const auto& names) {
        for (const char* name : names)
            if (!records.has(name)) addField(table, {.name = name, .type = FieldType::real});
        records = Records<Record>(table);
    }

    // ---- the document

    void readMember(const std::string& name) {
        const auto is = [&](const char* wanted) { return equalNoCase(name, wanted); };
        if (is(names::controlPoints)) {
            forEachObject([&](const Json& json) { readControlPoint(json); });
        } else if (is(names::adjustments)) {
            forEachObject([&](const Json& json) { readImage(json); });
        } else if (is(names::gridCorrections)) {
            forEachObject([&](const Json& json) { readFilmCorrection(json); });
        } else if (is(names::groundPoints) || is(names::gravityCenter)) {
            forEachObject([&](const Json& json) { readGroundPoint(json, is(names::gravityCenter)); });
        } else {
            const Json value = nextValue();
            if (is(names::srs)) readMap(value);
            else if (is(names::qualityDetails)) readPairs(value);
            else if (is(names::quality)) readQuality(value);
            else if (is(names::errors)) addMessages(value, "Error");
            else if (is(names::warnings)) addMessages(value, "WARNING:");
            else if (is(names::messages)) addMessages(value, "Info");
        }
    }

    Json nextValue() {
        Variant value;
        check(reader_->ReadValue(value.out()));
        if (const auto object = value.object<IJSONObject>()) return std::move(jsonOf(object.get()));
        if (const auto array = value.object<IJSONArray>()) return std::move(jsonOf(array.get()));
        return nullptr;  // members that matter are objects or arrays
    }
    void forEachObject(auto&& take) {
        VARIANT_BOOL is = VARIANT_FALSE;
        check(reader_->get_IsArrayStart(&is));
        if (!is) fail(E_INVALIDARG, "The solution holds something else in place of a list.");
        check(reader_->Advance());
        while (check(reader_->get_IsArrayEnd(&is)), !is) {
            status_.FireSteps(0);
            if (const Json json = nextValue(); json.is_object()) take(json);
            else fail(E_INVALIDARG, "A list of the solution holds something else than objects.");
        }
        check(reader_->Advance());
    }

    void readControlPoint(const Json& json) {
        std::string id = textIn(json, names::pointId);
        if (id.empty()) fail(E_INVALIDARG, "A control point of the solution has no id.");
        const auto type = integerIn(json, names::type);
        if (!type) fail(E_FAIL, "A control point of the solution has no type.");
        if (*type != controlPoint) return;
        const double number = numberOf(Value(std::move(id)));
        if (!(std::abs(number) <= INT32_MAX)) fail(E_INVALIDARG, "A control point of the solution has a wrong id.");
        const auto at = [&](const char* name) { return numberIn(json, name).value_or(0); };
        controlPoints_[static_cast<int32_t>(number)] = {at(names::x), at(names::y), at(names::z)};
    }

    void readFilmCorrection(const Json& json) {
        if (!isFrame_) return;
        std::vector<WKSPoint> from, to;
        for (const Json& one : listIn(json, names::gridCorrection)) {
            const auto at = [&](const char* name) { return one.is_object() ? numberIn(one, name) : std::nullopt; };
            const auto dy = at(names::dy);
            if (!dy) continue;
            const double x = at(names::x).value_or(0), y = at(names::y).value_or(0);
            from.push_back({1000 * x, 1000 * y});
            to.push_back({1000 * (x - at(names::dx).value_or(0)), 1000 * (y - *dy)});
        }
        if (from.empty()) return;
        const auto camera = create<IFrameXform3>(classes::FrameXform);
        check(camera->DefineFilmCorrection(from.data(), to.data(), static_cast<int32_t>(from.size())));
        check(camera->get_FilmCorrection(filmCorrections_[textIn(json, names::cameraId)].out()));
    }

    void readImage(const Json& json) {
        const auto id = integerIn(json, names::imageId);
        if (!id) fail(E_FAIL, "An image of the solution has no id.");
        const Json& model = objectIn(json, names::model);
        if (!model.is_object()) fail(E_INVALIDARG, "An image of the solution has no model.");
        Found foundImage{.model = adjustedModel(model, map_.get())};
        if (const auto named = foundImage.model.query<IGeodataXformInfo>())
            check(named->put_Name(Bstr("ADJUSTMENT/" + type_)));
        if (const auto camera = foundImage.model.query<IFrameXform5>()) {
            Bstr name;
            check(camera->get_CameraID(name.out()));
            const auto correction = filmCorrections_.find(name.str().empty() ? "1" : name.str());
            if (correction != filmCorrections_.end()) check(camera->putref_FilmCorrection(correction->second.get()));
        }
        foundImage.row.image = *id;
        const double rms = numberIn(json, names::rms).value_or(NAN);
        foundImage.row.rms = rms * unitScale_;
        const double given = numberIn(json, names::pointsGiven).value_or(0);
        if (given > 0) {
            foundImage.row.quality = numberIn(json, names::pointsUsed).value_or(1) / given;
            foundImage.row.points = static_cast<int32_t>(std::min(given, 2e9));
        }
        foundImage.averageZ = numberIn(json, names::averageZ).value_or(NAN);
        const bool failed = rms >= noPlaceRMS;
        if (failed) failedImages_.insert(*id);
        if (points_)
            for (const Json& one : listIn(json, names::residuals))
                if (one.is_object()) readResidual(one, *id, failed);
        foundImages_.push_back(std::move(foundImage));
    }

    void readResidual(const Json& json, int32_t image, bool imageFailed) {
        ResultRow row;
        row.image = image;
        row.point = integerIn(json, names::pointId).value_or(-1);
        row.status = integerIn(json, names::status).value_or(1);
        if (const auto dx = numberIn(json, names::dx), dy = numberIn(json, names::dy); dx && dy) {
            const double residual = std::hypot(*dx, *dy);
            row.residual = residual * unitScale_;
            row.xResidual = *dx * unitScale_;
            row.yResidual = *dy * unitScale_;
            if (!imageFailed && row.status > 0 && residual < residualLimit_) supports_[row.point].add(row.residual);
        }
        points_->insert(row);
    }

    void readGroundPoint(const Json& json, bool isCentre) {
        GroundPoint point{integerIn(json, names::pointId).value_or(-1), integerIn(json, names::type).value_or(0),
                          integerIn(json, names::status).value_or(1)};
        const auto x = numberIn(json, names::x), y = numberIn(json, names::y), z = numberIn(json, names::z);
        if (x && y) point.place = {*x, *y, z.value_or(0)};
        if (isCentre) {
            point.heightResidual = numberIn(json, names::rmsZ).value_or(NAN);
            if (isFrame_ && x && y && z) centreZ_ = *z;
        }
        if (points_) ground_.push_back(point);
    }

    void readPairs(const Json& json) {
        if (!pairs_ || !json.is_object()) return;
        for (const Json& pairObject : listIn(json, names::imagePairs)) {
            if (!pairObject.is_object()) continue;
            PairRow row;
            const auto value = [&](const char* name) { return numberIn(pairObject, name).value_or(NAN); };
            const auto length = [&](const char* name) {
                const std::vector<double> two = numbersIn(pairObject, name);
                return two.size() < 2 ? NAN : std::hypot(two[0], two[1]);
            };
            if (const auto second = integerIn(pairObject, names::secondImage)) {
                const int32_t first = integerIn(pairObject, names::firstImage).value_or(-1);
                row.image = std::min(first, *second);
                row.otherID = numberText(std::max(first, *second));
                row.id = numberText(row.image) + "." + row.otherID;
            }
            row.ratio = value(names::baseToHeight);
            row.angle = value(names::viewAngle);
            row.gsd = value(names::maxGSD);
            row.meanError = length(names::mosaicMeanError);
            row.error = length(names::mosaicRMSE);
            row.distance = value(names::epipolarDistanceRMSE);
            if (const auto kept = integerIn(pairObject, names::pointsUsed)) {
                row.points = integerIn(pairObject, names::pointsGiven).value_or(0);
                row.blunders = *row.points - *kept;
            }
            pairs_->insert(row);
        }
    }

    void readQuality(const Json& json) {
        if (!json.is_object()) return;
        for (const auto& [name, value] : json.items()) {
            std::string text = value.is_string() ? value.get<std::string>() : value.dump();
            if (text.empty() || name.empty()) continue;
            if (isFlat_ && equalNoCase(name, names::rms)) text = shortNumber(numberOf(Value(text)));
            if (isFlat_ && (equalNoCase(name, names::controlRms) || equalNoCase(name, names::checkRms))) {
                const size_t first = text.find_first_not_of("[ "), comma = text.find(',');
                const auto part = [&](size_t at) {  // null stands for heights, which maps don't have
                    return text.compare(at, 4, "null") == 0 ? "null" : shortNumber(numberOf(Value(text.substr(at))));
                };
                if (first != std::string::npos && comma != std::string::npos)
                    text = "[" + part(first) + "," + part(comma + 1) + "]";
            }
            std::string property = name;
            if (property[0] >= 'a' && property[0] <= 'z') property[0] = static_cast<char>(property[0] - 'a' + 'A');
            messageTexts_.emplace_back(property, text);
        }
    }
    std::string shortNumber(double metres) const {
        std::array<char, 400> text;
        return {text.data(),
                std::to_chars(text.data(), text.data() + text.size(), metres * unitScale_, std::chars_format::fixed, 6)
                    .ptr};
    }

    void addMessages(const Json& texts, const char* kind) {
        if (!texts.is_array()) return;
        for (const Json& text : texts)
            if (text.is_string())
                messageTexts_.emplace_back("Messages[" + numberText(++messages_) + "]",
                                           "[" + std::string(kind) + "]" + text.get<std::string>());
    }

    // ---- points

    WKSPointZ inTable(WKSPointZ place) const {
        if (toPoints_) toPoints_->apply(&place.x, &place.y, &place.z, 1);
        return place;
    }

    void insertGround(const GroundPoint& point) {
        ResultRow row;
        row.point = point.id;
        row.type = point.type;
        const auto found = supports_.find(point.id);
        const int32_t needed = point.type == controlPoint || point.type == checkPoint ? 1 : 2;
        row.status = point.status > 0 && found != supports_.end() && found->second.count >= needed ? point.status : 0;
        if (row.status > 0) row.residual = found->second.largestResidual;
        if (!std::isnan(point.heightResidual)) row.residual = point.heightResidual;
        if (!std::isnan(point.place.x)) row.place = inTable(point.place);
        points_->insert(row);
    }

    struct CloudPoint {
        int32_t id = 0, type = 0;
        WKSPointZ place{};
        Vector3 deviations{NAN, NAN, NAN};
        Support support;
    };

    void readPoints(Numbers& file) {
        const int32_t count = file.count(hasDeviations_ ? 60 : 36);
        if (count == 0) fail(E_INVALIDARG, "The solution holds no adjusted points.");

        std::vector<CloudPoint> cloud(static_cast<size_t>(count));
        WKSPointZ centre{};
        int32_t pointCount = 0;
        status_.FireStart(2 * int64_t{count}, "Loading block adjustment output ...");
        for (CloudPoint& point : cloud) {
            status_.FireSteps();
            point.id = file.nextNumber<int32_t>();
            for (double* value : {&point.place.x, &point.place.y, &point.place.z}) *value = file.nextNumber<double>();
            if (hasDeviations_)
                for (double& value : point.deviations) value = file.nextNumber<double>();
            point.type = file.nextNumber<int32_t>();
            if (point.type >= 2 && point.type <= 4) point.support.count = 1;
            if (isOnGround(point.place)) {
                centre.x += point.place.x;
                centre.y += point.place.y;
                centre.z += point.place.z;
                ++pointCount;
            }
            ResultRow row;
            row.point = point.id;
            for (int32_t left = file.count(24); left > 0; --left) {
                row.image = file.nextNumber<int32_t>();
                row.xResidual = file.nextNumber<double>();
                row.yResidual = file.nextNumber<double>();
                row.status = file.nextNumber<int32_t>();
                row.residual = std::hypot(row.xResidual, row.yResidual);
                if (row.status > 0 && row.residual < residualLimit_ && !failedImages_.contains(row.image))
                    point.support.add(row.residual);
                points_->insert(row);
            }
        }
        if (pointCount < 2) fail(E_INVALIDARG, "The solution tells of no places on the ground.");
        centre = inTable({centre.x / pointCount, centre.y / pointCount, centre.z / pointCount});

        const std::vector<char> doubtful = doubtfulPoints(cloud);
        for (size_t i = 0; i < cloud.size(); ++i) {
            status_.FireSteps();
            const CloudPoint& point = cloud[i];
            ResultRow row;
            row.point = point.id;
            row.type = point.type;
            row.deviations = point.deviations;
            row.status = point.type >= 2 || (doubtful.empty() ? point.support.count > 1 : !doubtful[i]) ? 1 : 0;
            row.place = inTable(point.place);
            if (!isOnGround(point.place) || !std::isfinite(row.place.x + row.place.y + row.place.z)) {
                row.place = centre;
                row.status = 0;
            }
            if (row.status > 0) row.residual = point.support.largestResidual;
            points_->insert(row);
        }
    }

    void insertControlPoints() {
        for (const auto& [id, place] : controlPoints_) {
            ResultRow row;
            row.image = -1;
            row.point = id;
            row.type = controlPoint;
            row.place = inTable(place);
            points_->insert(row);
        }
    }

    // Marks points that lie far off the others, and points with a single ray. Marks none when that would be most of them.
    std::vector<char> doubtfulPoints(const std::vector<CloudPoint>& cloud) const {
        if (!isFrame_) return {};
        std::vector<WKSPointZ> places;
        for (const CloudPoint& point : cloud) places.push_back(point.place);
        std::vector<char> marks = farOffPoints(places);
        for (size_t i = 0; i < cloud.size(); ++i)
            if (cloud[i].support.count < 2) marks[i] = 1;
        const auto many = static_cast<size_t>(std::ranges::count(marks, char{1}));
        return many > cloud.size() / 2 ? std::vector<char>() : marks;
    }

    // ---- images

    void insertImages() {
        for (Found& found : foundImages_) {
            if (const auto camera = found.model.query<IFrameXform5>()) {
                if (isHeight(centreZ_)) {  // heights around the block count from its middle
                    const auto sensor = camera.query<ISensorXform>();
                    check(sensor->put_ConstantZ(centreZ_));
                    if (!std::isnan(found.averageZ)) check(sensor->put_ZOffset(found.averageZ - centreZ_));
                }
                describe(*camera, found.row);
            } else {
                found.row.level = found.averageZ;
            }
            found.row.data = PackObject(found.model.get()).list<uint8_t>();
            images_.insert(found.row);
        }
    }

    static void describe(IFrameXform5& camera, SolutionRow& row) {
        Ref<IPoint> place;
        check(camera.get_SensorPosition(place.out()));
        if (place) {
            check(place->QueryCoords(&row.centre[0], &row.centre[1]));
            check(place->get_Z(&row.centre[2]));
        }
        VARIANT_BOOL clockwise = VARIANT_TRUE, rolls = VARIANT_FALSE;
        check(camera.QueryOrientationAngles(&row.angles[0], &row.angles[1], &row.angles[2], &clockwise));
        auto& [x, y, z] = row.centreDeviations;
        check(camera.QueryPosterioriAccuracyXYZ(&x, &y, &z));
        check(camera.get_PosterioriAccuracyofOmega(&row.angleDeviations[0]));
        check(camera.get_PosterioriAccuracyofPhi(&row.angleDeviations[1]));
        check(camera.get_PosterioriAccuracyofKappa(&row.angleDeviations[2]));
        check(camera.get_Tilt(&row.obliqueness));
        check(camera.get_RollingShutter(&rolls));
        row.rolling.fill(0);
        if (rolls) check(camera.QueryRollingShutterCorrection(row.rolling.data()));
    }

    const std::string type_;
    const bool isFrame_, isFlat_;
    const SolutionTables& solutionTables_;
    Ref<ISpatialReference> map_;
    SolutionTable images_;
    std::optional<ResultTable> points_;
    std::optional<Records<PairRow>> pairs_;
    std::optional<Projection> toPoints_;
    RasterStatusHelper status_;
    Ref<IJSONReader> reader_;
    bool hasDeviations_ = false;
    double residualLimit_ = 999, unitScale_ = 1, centreZ_ = noHeight;

    std::map<std::string, Ref<IGeodataXform>> filmCorrections_;  // by camera
    std::vector<Found> foundImages_;
    std::set<int32_t> failedImages_;  // ids of images
    std::unordered_map<int32_t, Support> supports_;
    std::vector<GroundPoint> ground_;
    std::map<int32_t, WKSPointZ> controlPoints_;
    std::vector<std::pair<std::string, std::string>> messageTexts_;
    int32_t messages_ = 0;
};

}  // namespace

void loadSolution(const std::string& path, const std::string& type, const AdjustmentOptions& options,
                  const SpatialReference& map, const SolutionTables& into, ITrackCancel* cancel) {
    const Trace trace(5, "Raster.ImageRegistration.LoadBlockAdjustmentSolution",
                      [&] { return "Load block adjustment solution from bao file: " + path + "."; });
    if (!into.images) fail(E_INVALIDARG, "The table for the images of the solution is missing.");
    cancellable([&] { Loader(type, options, map, into, cancel).load(path); });
}

}  // namespace vexa
