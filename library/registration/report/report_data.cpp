/*
 * Turns values gathered beforehand into the summaries and verdicts of a report. Lists of numbers
 * pass through ErrorSpread::of, which drops what isn't finite, so NaN can mark a missing value
 * from a single point up to a summary. The checks compare such summaries with fixed limits or with
 * multiples of the resolution. They read the stored differences of control and check points as
 * they are, so these must be filled in first.
 */
#include "registration/report/report_data.h"

#include "platform/com/error.h"

#include <algorithm>

namespace vexa {

// Works on its own copy, as it filters and sorts. Without a finite value, count is 0 and the rest
// stays NaN.
ErrorSpread ErrorSpread::of(std::vector<double> values) {
    std::erase_if(values, [](double v) { return !std::isfinite(v); });
    ErrorSpread s{.count = values.size()};
    if (values.empty()) return s;
    std::ranges::sort(values);
    const auto count = static_cast<double>(s.count);
    const size_t half = s.count / 2;
    s.minimum = values.front();
    s.maximum = values.back();
    // Needs the sorted order. An even count averages the middle two: 1, 2, 4, 9 give (2 + 4) / 2 =
    // 3.
    s.median = s.count % 2 ? values[half] : (values[half - 1] + values[half]) / 2;
    double sum = 0, squares = 0, squaredDeviations = 0;
    for (const double v : values) {
        sum += v;
        squares += v * v;
    }
    s.mean = sum / count;
    s.rms = std::sqrt(squares / count);
    // A second pass, because the mean must be known first. The divisor is count, not count - 1.
    for (const double v : values) squaredDeviations += (v - s.mean) * (v - s.mean);
    s.deviation = std::sqrt(squaredDeviations / count);
    return s;
}

// Each axis is filtered on its own, so a point without a height still counts in x and y, and the
// three counts may differ.
std::array<ErrorSpread, 3> spreadOf(const std::vector<Vector3>& differences) {
    std::array<ErrorSpread, 3> result;
    for (size_t axis = 0; axis < 3; ++axis) {
        std::vector<double> values;
        for (const Vector3& d : differences) values.push_back(d[axis]);
        result[axis] = ErrorSpread::of(std::move(values));
    }
    return result;
}

Vector3 ReportedPoint::difference() const {
    Vector3 d = adjustedPlace - surveyedPlace;
    // NaN keeps the value out of every spread, and isFarOff() doesn't flag it, since comparisons
    // with NaN are false.
    if (accuracy == unusedAccuracy) d[0] = d[1] = NAN;
    if (heightAccuracy == unusedAccuracy) d[2] = NAN;
    return d;
}

double ReportedPoint::reprojectionError() const {
    double sum = 0;
    for (const Observation& o : observations) sum += o.x * o.x + o.y * o.y;
    // Each observation has two components: a single one with residuals 3 and 4 gives sqrt(25 / 2),
    // about 3.54. Without observations, 0 / 0 gives NaN.
    return std::sqrt(sum / (2 * static_cast<double>(observations.size())));
}

bool ReportedPoint::isFarOff(double resolution) const {
    return std::ranges::any_of(difference(), [&](double d) { return std::fabs(d) > 3 * resolution; });
}

size_t ReportedPoints::observedCount() const {
    return static_cast<size_t>(std::ranges::count_if(points, [](const auto& p) { return !p.observations.empty(); }));
}

ErrorSpread ReportedPoints::observations() const {
    std::vector<double> counts;
    for (const ReportedPoint& p : points)
        if (!p.observations.empty()) counts.push_back(static_cast<double>(p.observations.size()));
    return ErrorSpread::of(std::move(counts));
}

std::array<double, 2> ReportedPoints::residuals() const {
    std::vector<double> x, y;
    for (const ReportedPoint& p : points)
        for (const auto& o : p.observations) {
            x.push_back(o.x);
            y.push_back(o.y);
        }
    return {ErrorSpread::of(std::move(x)).rms, ErrorSpread::of(std::move(y)).rms};
}

bool ReportedPoints::areLabelled() const {
    return std::ranges::none_of(points, [](const auto& p) { return p.label.empty(); });
}

std::string AdjustmentReportData::verticalName() const {
    const std::string text = map.text();
    constexpr std::string_view start = "VERTCRS[\"";
    const size_t found = text.find(start);
    if (found == std::string::npos) return {};
    const size_t from = found + start.size();
    return text.substr(from, text.find('"', from) - from);
}

ErrorSpread AdjustmentReportData::observationsPerImage() const {
    std::vector<double> counts;
    for (const size_t image : adjustedImages) counts.push_back(images[image].observations);
    return ErrorSpread::of(std::move(counts));
}

const ReportedCamera* AdjustmentReportData::mainCamera() const {
    // Among cameras with equally many images the first wins. The pointer leads into the vector, so
    // it is good only until that changes.
    const auto found = std::ranges::max_element(cameras, {}, &ReportedCamera::images);
    return found == cameras.end() ? nullptr : &*found;
}

// In these checks, an unknown value never passes.

CheckResult AdjustmentReportData::cameraCheck() const {
    const ReportedCamera* camera = mainCamera();
    double before = NAN, after = NAN;
    if (!camera || !camera->oldModel) return CheckResult::notUsed;
    check(camera->oldModel->get_FocalLength(&before));
    check(camera->newModel->get_FocalLength(&after));
    // The change is relative to the old value: from 50 to 60 is 0.2 and passes, from 50 to 65 is
    // 0.3 and warns.
    return std::fabs(before - after) / before < 0.25 ? CheckResult::pass : CheckResult::warning;
}

CheckResult AdjustmentReportData::errorCheck() const {
    if (overallRMS < (isOblique ? 1.0 : 0.5)) return CheckResult::pass;
    // The second comparison isn't redundant: NaN fails it and so ends as an error.
    return !isOblique && overallRMS >= 0.5 ? CheckResult::warning : CheckResult::error;
}

CheckResult AdjustmentReportData::imageCheck() const {
    // 19 of 20 images make 0.95, which isn't above the limit, so that is a warning. Without images
    // the share is NaN, an error.
    const double share = adjustedCount / static_cast<double>(images.size());
    return share > 0.95 ? CheckResult::pass : share > 0.5 ? CheckResult::warning : CheckResult::error;
}

CheckResult AdjustmentReportData::observationCheck() const {
    const double mean = meanObservations();
    return mean < 2.3 ? CheckResult::error : mean < 2.8 ? CheckResult::warning : CheckResult::pass;
}

namespace {
CheckResult resultFor(const std::array<ErrorSpread, 3>& differences, double limit) {
    // One axis without any comparable value has a NaN here and is enough for a warning.
    const bool all = std::ranges::all_of(differences, [&](const ErrorSpread& s) { return s.rms < limit; });
    return all ? CheckResult::pass : CheckResult::warning;
}
}  // namespace

CheckResult AdjustmentReportData::controlCheck() const {
    return hasControl() ? resultFor(control.differences, 3 * resolution) : CheckResult::notUsed;
}

CheckResult AdjustmentReportData::residualCheck() const {
    const auto [x, y] = control.residuals();
    return x < 1 && y < 1 ? CheckResult::pass : CheckResult::warning;
}

CheckResult AdjustmentReportData::pointCheck() const {
    return checks.differences[0].count > 0 ? resultFor(checks.differences, 5 * resolution) : CheckResult::notUsed;
}

}  // namespace vexa
