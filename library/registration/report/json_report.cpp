/*
 * Writes the data of a report as JSON, either in full or as a short form with the summary figures.
 * Both forms start one object, call the same helpers for shared groups of fields, and end it; the
 * helpers write straight to a common JSON writer, so the order of calls is the order of the
 * fields. Figures that aren't finite become a stated substitute or null. Lists of points and
 * images refer to each other by ids and by positions, which the full form spells out in index
 * lists.
 */
#include "platform/core/json.h"
#include "platform/core/json_text.h"
#include "platform/geometry/heights.h"
#include "platform/geometry/objects.h"
#include "registration/report/digits.h"
#include "registration/report/documents.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <ctime>

namespace vexa {

// Local time. The month and the day have no leading zeros, while hours, minutes and seconds have
// two digits. tm counts years from 1900 and months from 0, hence the additions.
std::string reportTime() {
    const std::time_t now = std::time(nullptr);
    std::tm t{};
    ::localtime_r(&now, &t);
    std::array<char, 64> text;
    std::snprintf(text.data(), text.size(), "%d-%d-%d %02d:%02d:%02d", t.tm_year + 1900, t.tm_mon + 1, t.tm_mday,
                  t.tm_hour, t.tm_min, t.tm_sec);
    return text.data();
}

namespace {

// Stands for a missing maximum, with a minus sign, or a missing minimum, so that any real value
// would replace it in a comparison.
constexpr double largestNumber = std::numeric_limits<double>::max();

// Good for one report, as both forms move the text out.
class JsonReport {
public:
    // Heights of a report have the unit of the map, so no vertical reference in another unit may stand with them.
    explicit JsonReport(const AdjustmentReportData& data)
        : data_(data),
          map_(newReference(metresPerHeight(data.map) == data.metresPerLength() ? data.map
                                                                                : data.map.withVertical(0))) {}

    std::string fullReport() {
        out_.start('{');
        out_.put("sScratchFolder", data_.scratchFolder);
        out_.put("sProjectName", data_.project);
        out_.put("sOutputFolder", data_.outputFolder);
        out_.put("sAdjustmentType", data_.isFrame ? "Frame" : "Satellite");
        counts();
        flag("bGCPAvailable", data_.hasControl());
        out_.put("m_strSRS", data_.map.isKnown() ? data_.map.name() : "");
        out_.put("m_strVCS", data_.verticalName());
        number("m_dMettersPerUnit_SRS", data_.metresPerUnit());
        out_.put("ReportTime", reportTime());
        // The member pointer picks one figure of the spread for the three axes, giving names such
        // as Max_dX. The substitute is written when no image has both positions.
        const auto moves = [&](const char* name, double ErrorSpread::*part, double otherwise) {
            for (size_t axis = 0; axis < 3; ++axis)
                number(std::string(name) + "_d" + "XYZ"[axis], data_.moves[axis].*part, otherwise);
        };
        moves("Max", &ErrorSpread::maximum, -largestNumber);
        moves("Min", &ErrorSpread::minimum, largestNumber);
        moves("Average", &ErrorSpread::mean, NAN);
        moves("Median", &ErrorSpread::median, NAN);
        tiePoints();
        folds();
        out_.put("nCameras", data_.cameras.size());
        list("CameraParameters", data_.cameras, [&](const ReportedCamera& camera) {
            // The model is parsed again only to add the camera's name to its object. The name may
            // hold invalid bytes, on which dump would throw by default; here they are replaced.
            Json json = parseJson(toJson(camera.newModel.get()));
            json["cameraid"] = camera.name;
            out_.putRaw("FrameXForm", json.dump(-1, ' ', false, Json::error_handler_t::replace));
        });
        // An overlap of zero or less means there is no figure, and the field is left out.
        if (data_.mostOverlap > 0) out_.put("nMaxOverlap", data_.mostOverlap);
        if (data_.leastOverlap > 0) out_.put("nMinOverlap", data_.leastOverlap);
        const ReportedPoints &control = data_.control, &checks = data_.checks;
        flag("ControlPointsAvailable", !control.points.empty());
        flag("CheckPointsAvailable", !checks.points.empty());
        out_.put("nControlPoints", control.points.size());
        out_.put("nCheckPoints", checks.points.size());
        out_.put("nUsedControlPoints", control.observedCount());
        const auto id = [&](const ReportedPoint& point) { out_.put("ID", point.id); };
        list("ControlPointsIDs", control.points, id);
        list("CheckPointsIDs", checks.points, id);
        const ErrorSpread seen = control.observations();
        // With nothing counted the spread has no largest or smallest value to convert, so 0 is
        // written.
        out_.put("MaxControlObservations", seen.count ? static_cast<int64_t>(seen.maximum) : 0);
        out_.put("MinControlObservations", seen.count ? static_cast<int64_t>(seen.minimum) : 0);
        number("AverageControlObservations", seen.mean);
        points(control, "Control", "ControlID_ReprojectionError");
        points(checks, "Check", "ChecklID_ReprojectionError");
        differences(control, "GCP");
        differences(checks, "Check");
        deviations();

        list("ImageID_Names", data_.images, [&](const ReportedImage& image) {
            out_.put("ImageID", image.id);
            out_.put("Name", image.name);
        });
        // Gives the position of each image in adjustedImages, sorted by the index of the image in
        // the catalog's list. For adjustedImages of 4, 1, 3 the order is 1, 2, 0, so the first
        // entry names image 1 with Index 1. These positions point into the three lists below,
        // which keep the order of the solution.
        std::vector<size_t> order(data_.adjustedImages.size());
        for (size_t i = 0; i < order.size(); ++i) order[i] = i;
        std::ranges::sort(order, {}, [&](size_t i) { return data_.adjustedImages[i]; });
        list("AdjustedImageID_Index", order, [&](size_t i) {
            out_.put("ImageID", data_.images[data_.adjustedImages[i]].id);
            out_.put("Index", i);
        });
        const auto adjusted = [&](const char* name, auto&& put) {
            list(name, data_.adjustedImages, [&](size_t i) { put(data_.images[i]); });
        };
        adjusted("AdjustedImageIDs", [&](const auto& image) { out_.put("ImageID", image.id); });
        adjusted("nEachImageTiePoints", [&](const auto& image) { out_.put("nTiePoints", image.observations); });
        // Without rays of tie points the list stays empty, but its name is still there for
        // readers.
        if (data_.tieObservations > 0) adjusted("dImageRMS", [&](const auto& image) { number("RMS", image.rms); });
        else list("dImageRMS", std::vector<int>(), [](int) {});
        positions("ID_InitialImagePositions", &ReportedImage::oldPosition);
        positions("ID_AdjustedImagePositions", &ReportedImage::newPosition);

        observations(control, "Control");
        observations(checks, "Check");
        qualityChecks();
        out_.end('}');
        return std::move(text_);
    }

    std::string shortReport() {
        out_.start('{');
        counts();
        tiePoints();
        number("m_dMettersPerUnit_SRS", data_.metresPerUnit());
        folds();
        // The same figures as in the full form under other names: minDX here, Min_dX there.
        const auto moves = [&](const char* name, double ErrorSpread::*part, double otherwise) {
            for (size_t axis = 0; axis < 3; ++axis)
                number(std::string(name) + "D" + "XYZ"[axis], data_.moves[axis].*part, otherwise);
        };
        moves("min", &ErrorSpread::minimum, largestNumber);
        moves("max", &ErrorSpread::maximum, -largestNumber);
        moves("median", &ErrorSpread::median, NAN);
        moves("average", &ErrorSpread::mean, NAN);
        differences(data_.control, "GCP");
        residuals(data_.control, "Control");
        errors(data_.control, "Control", "ControlID_ReprojectionError");
        differences(data_.checks, "Check");
        residuals(data_.checks, "Check");
        errors(data_.checks, "Check", "ChecklID_ReprojectionError");
        deviations();
        qualityChecks();
        out_.end('}');
        return std::move(text_);
    }

private:
    // JSON has no NaN or infinity. Such a value gives way to the substitute, and if that isn't
    // finite either, as with the default, null is written.
    void number(const std::string& name, double value, double otherwise = NAN) {
        if (!std::isfinite(value)) value = otherwise;
        if (std::isfinite(value)) out_.put(name, value);
        else out_.putRaw(name, "null");
    }
    void flag(const char* name, bool value) { out_.putRaw(name, value ? "true" : "false"); }
    // Wraps each value in an object of its own, so put only has to write the fields and the
    // brackets stay balanced.
    void list(const std::string& name, const auto& values, auto&& put) {
        out_.start('[', name);
        for (const auto& value : values) {
            out_.start('{');
            put(value);
            out_.end('}');
        }
        out_.end(']');
    }

    void counts() {
        out_.put("nInputImages", data_.images.size());
        out_.put("nAdjustedImages", data_.adjustedCount);
        number("dOverallRMS", data_.overallRMS);
        number("dSigmaNaught", data_.sigmaNaught);
        number("dResolution", data_.resolution);
        out_.put("nSolutionPoints", data_.solutionPoints);
        out_.put("nTiePoints", data_.tieObservations);
    }
    void tiePoints() {
        const ErrorSpread each = data_.observationsPerImage();
        // Cuts off the fraction: a mean of 12.9 is written as 12.
        const auto whole = [](double value) { return static_cast<int64_t>(value); };
        out_.put("nMaxNumTiePoints", whole(each.maximum));
        out_.put("nMinNumTiePoints", whole(each.minimum));
        out_.put("nAverageNumTiePoints", whole(each.mean));
        out_.put("nMedianNumTiePoints", whole(each.median));
    }
    void folds() {
        // The list starts with the points seen by no image, so its last index is the highest fold:
        // entries 2, 0, 5 give 2. The list must not be empty, or the subtraction would wrap
        // around; gathering always leaves the first entry.
        out_.put("nMaxFolds", data_.folds.size() - 1);
        list("nFolds", data_.folds, [&](int64_t points) { out_.put("Fold", points); });
    }

    void points(const ReportedPoints& all, const std::string& kind, const char* errorsName) {
        // The member pointer chooses between surveyed and adjusted places. Points without the
        // chosen place are left out of that list, so the two lists can differ in length and must
        // be matched by ID.
        const auto places = [&](const char* name, Vector3 ReportedPoint::*place) {
            list(kind + name, sortedPoints(all, [&](const auto& p) { return isPlace(p.*place); }),
                 [&](const auto* point) {
                     const auto& [x, y, z] = point->*place;
                     out_.put("ID", point->id);
                     out_.putRaw("Coords", toJson(newPoint({x, y}, z, map_.get()).get()));
                 });
        };
        places("ID_Coords", &ReportedPoint::surveyedPlace);
        list(kind + "ID_Name", sortedPoints(all, [](const auto& p) { return !p.label.empty(); }),
             [&](const auto* point) {
                 out_.put("ID", point->id);
                 out_.put("Name", point->label);
             });
        places("ID_AdjCoords", &ReportedPoint::adjustedPlace);
        errors(all, kind, errorsName);
    }
    void errors(const ReportedPoints& all, const std::string& kind, const char* errorsName) {
        list(errorsName, sortedPoints(all, [](const auto& p) { return !p.observations.empty(); }),
             [&](const auto* point) {
                 out_.put("ID", point->id);
                 number("ReprojectonError", point->reprojectionError());
             });
        // Only points that can be compared get a flag, measured against the size of a pixel on the
        // ground. A missing ID therefore means unknown, not good.
        list(kind + "ID_Flags", sortedPoints(all, [](const auto& p) { return p.isCompared(); }),
             [&](const auto* point) {
                 out_.put("ID", point->id);
                 flag("Flag", point->isFarOff(data_.resolution));
             });
    }
    // Returns pointers into the given list, sorted by id, and leaves the list itself in its order,
    // on which the Index of observations depends.
    static std::vector<const ReportedPoint*> sortedPoints(const ReportedPoints& all, auto&& counts) {
        std::vector<const ReportedPoint*> found;
        for (const ReportedPoint& point : all.points)
            if (counts(point)) found.push_back(&point);
        std::ranges::sort(found, {}, [](const auto* point) { return point->id; });
        return found;
    }

    void differences(const ReportedPoints& all, const char* kind) {
        // Without an adjusted place there is nothing to compare, and the fields are left out
        // altogether instead of being null.
        if (std::ranges::none_of(all.points, [](const auto& p) { return isPlace(p.adjustedPlace); })) return;
        const std::pair<const char*, double ErrorSpread::*> parts[]{{"RMSE", &ErrorSpread::rms},
                                                                    {"Std", &ErrorSpread::deviation},
                                                                    {"Average", &ErrorSpread::mean},
                                                                    {"Median", &ErrorSpread::median}};
        // Yields names such as m_GCPRMSEX, with the kind, the figure and the axis in a row.
        for (const auto& [name, part] : parts)
            for (size_t axis = 0; axis < 3; ++axis)
                number("m_" + std::string(kind) + name + "XYZ"[axis], all.differences[axis].*part);
    }

    void deviations() {
        // The angles O, P and K come before the positions X, Y and Z, and within each group the
        // largest values before the smallest. The bool is the index into the range: 0 for the
        // least, 1 for the most. Ranges without values are NaN and become -1 and 99999.
        for (const size_t first : {3, 0})
            for (const bool isMost : {true, false})
                for (size_t i = first; i < first + 3; ++i)
                    number(std::string(isMost ? "max" : "min") + "_std_" + "XYZOPK"[i], data_.deviations[i][isMost],
                           isMost ? -1 : 99999);
    }

    void positions(const std::string& name, Vector3 ReportedImage::*place) {
        std::vector<const ReportedImage*> placedImages;
        for (const ReportedImage& image : data_.images)
            if (isPlace(image.*place)) placedImages.push_back(&image);
        out_.start('{', name + "SR");
        // The reference is null when no image has the position or the map is unknown; the object
        // around it is written in either case.
        out_.putRaw("sr", placedImages.empty() || !data_.map.isKnown() ? "null" : toJson(map_.get()));
        out_.end('}');
        list(name, placedImages, [&](const ReportedImage* image) {
            out_.put("id", image->id);
            std::string text;
            // Joins the three coordinates with commas into one string, with no comma before the
            // first.
            for (const double value : image->*place) text += (text.empty() ? "" : ",") + fixedText(value, 6);
            out_.put("xyz", text);
        });
    }

    void residuals(const ReportedPoints& all, const std::string& kind) {
        lists(kind + "ObservationResiduals", all, [&](const ReportedPoint::Observation& seen) {
            number("XResidual", seen.x);
            number("YResidual", seen.y);
        });
    }
    void observations(const ReportedPoints& all, const std::string& kind) {
        residuals(all, kind);
        // Index is the position in the unsorted list, which is also the order of the nested arrays
        // that lists writes. Points with the ids 9 and 4 are listed as 4 with Index 1, then 9 with
        // Index 0.
        const auto* first = all.points.data();
        list(kind + "ID_Index", sortedPoints(all, [](const auto&) { return true; }), [&](const auto* point) {
            out_.put("ID", point->id);
            out_.put("Index", point - first);
        });
        lists(kind + "PointImages", all,
              [&](const ReportedPoint::Observation& seen) { out_.put("Image", data_.images[seen.image].id); });
    }
    // Writes one inner array per point, even an empty one, since leaving any out would shift the
    // positions that Index refers to.
    void lists(const std::string& name, const ReportedPoints& all, auto&& put) {
        out_.start('[', name);
        for (const ReportedPoint& point : all.points) {
            out_.start('[');
            for (const auto& seen : point.observations) {
                out_.start('{');
                put(seen);
                out_.end('}');
            }
            out_.end(']');
        }
        out_.end(']');
    }

    void qualityChecks() {
        // Blocks without frame cameras have no checks and get an empty list. The camera is checked
        // only if there is a main one.
        std::vector<std::pair<const char*, CheckResult>> checks;
        if (data_.isFrame) {
            checks = {{"AverageObservations", data_.observationCheck()}, {"CalibratedImages", data_.imageCheck()}};
            if (data_.mainCamera()) checks.emplace_back("CameraCalibration", data_.cameraCheck());
            checks.emplace_back("CheckPoint", data_.pointCheck());
            checks.emplace_back("Control", data_.controlCheck());
            checks.emplace_back("MeanReprojectionError", data_.errorCheck());
        }
        list("QualityChecks", checks, [&](const auto& one) {
            out_.put("Name", one.first);
            out_.put("Flag", static_cast<int32_t>(one.second));
        });
    }

    // Held by reference, so the data must outlive the report.
    const AdjustmentReportData& data_;
    const Ref<ISpatialReference> map_;
    std::string text_;
    // The writer passes its blocks to text_ through this object. It is declared after text_, so
    // the text exists for as long as the writer does, and the object must not be copied or moved
    // while in use.
    JsonText out_{[this](std::string_view block) { text_ += block; }};
};

}  // namespace

std::string jsonReport(const AdjustmentReportData& data) { return JsonReport(data).fullReport(); }
std::string shortJsonReport(const AdjustmentReportData& data) { return JsonReport(data).shortReport(); }

}  // namespace vexa
