// The HTML page of a report, with a section for each thing that somebody who has adjusted a block wants to know.
#include "platform/com/numbers.h"
#include "platform/core/file.h"
#include "platform/core/messages.h"
#include "platform/core/pack.h"
#include "platform/core/settings.h"
#include "registration/base/sensor_view.h"
#include "registration/report/digits.h"
#include "registration/report/documents.h"
#include "registration/report/html_page.h"

#include <algorithm>
#include <filesystem>

namespace vexa {
namespace {

constexpr auto style = R"(<style>
body {
font-family: Arial, Helvetica, sans-serif;
font-size:14px;
padding:1em;
max-width:960px;
margin: 0 auto;
}
h1 {
color: #007AC2;
font-size: 30px;
}
h1#Adjustment_Subtitle {
color: #007AC2;
font-size: 20px;
margin-top:1em;
}
h2 {
background-color: #d9dd69;
font-size: 16px;
line-height: 20px;
padding: 3px;
padding-left: 6px;
margin-top:1.8em;
}
h2#Adjustment_Summary {
color: white;
background-color: #007AC2;
}
table {
border-collapse: collapse;
border:1px solid #ccc;
width:95%;
margin: 0 0 0 5%;
}
table tbody tr td {
border-bottom:1px solid #ccc;
}
table tbody tr td {
width:auto;
border-left:1px solid #ccc;
padding: 5px;
font-size:14px;
color: #444;
}
table tbody tr td:nth-child(2n) {
background-color:#eee;
}
table thead tr th {
border-left:1px solid #ccc;
padding:5px 3px;
font-size:14px;
text-align:left;
border-top:#ccc 1px solid;
}
table thead tr th {
background-color:#e9eea9;
}
table#Summary thead tr th {
background-color:#66aad6;
color:white;
}
table#Overlap tbody tr td {
background-color:white;
border:none;
}
table#Overlap {
border:none;
}
div.center img {
max-width:95%;
margin:0 0 0 5%;
border: none;
}
h5.caption {
margin:0 0 0 5%;
}
.overlap_scale #one {
width: 30px;
height: 15px;
background-color: rgb(255,128,0);
}
.overlap_scale #two {
width: 30px;
height: 15px;
background-color: rgb(255,171,0);
}
.overlap_scale #three {
width: 30px;
height: 15px;
background-color: rgb(255,213,0);
}
.overlap_scale #four {
width: 30px;
height: 15px;
background-color: rgb(192,255,0);
}
.overlap_scale #five {
width: 30px;
height: 15px;
background-color: rgb(128,255,0);
}
.overlap_scale #six {
width: 30px;
height: 15px;
background-color: rgb(0,255,0);
}
</style>)";

using Cells = HtmlPage::Cells;

std::string text(int32_t id) { return messageText(id); }
std::string count(std::integral auto value) { return numberText(value); }
// Writes several values into one cell. An unknown value is a dash.
std::string joinedNumbers(std::initializer_list<double> values, int digits, const char* between = ", ") {
    std::string all;
    for (const double value : values)
        all += (all.empty() ? "" : between) + (std::isfinite(value) ? fixedText(value, digits) : std::string("-"));
    return all;
}

class PageReport {
public:
    explicit PageReport(const AdjustmentReportData& data) : data_(data) {
        const double unit = data.metresPerUnit();
        unit_ = unit == 1                                     ? "(m)"
                : unit == 0.3048                              ? "(ft)"
                : std::fabs(unit - 0.3048006096012192) < 1e-7 ? "(US ft)"
                                                              : "";
    }

    std::string write() {
        const bool hasStyle = fileExists(data_.outputFolder + "/style.css");
        page_.addLine("\xEF\xBB\xBF<html>\n<head>\n<title>" + text(message::reportTitle) + "</title>");
        page_.addLine(hasStyle ? "<link href =\"style.css\" rel=\"stylesheet\" type=\"text/css\">" : style);
        page_.addLine("<meta http-equiv = \"Content-Type\" content = \"text/html; charset=utf-8\">");
        page_.addLine(
            "<meta http-equiv = \"X-UA-Compatible\" content = \"IE=11,IE=10,IE=9,IE=Edge\"/>\n</head>\n<body>");
        if (std::string logo; !hasStyle && readFileIfThere(data_.outputFolder + "/logo.jpg", logo))
            page_.addLine("<div class=\"left\">\n<img style=\"width:119px;\" src=\"data:image/jpg;base64," +
                          encodedFile(logo) + "\"/>\n</div>");
        page_.element("h1", "Adjustment_Report", text(message::reportHeading));
        page_.element("h1", "Adjustment_Subtitle", "Project Name: " + data_.project);

        summary();
        if (data_.isFrame) qualityChecks();
        if (static_cast<int64_t>(data_.images.size()) != data_.adjustedCount) imagesNotAdjusted();
        if (data_.tieObservations > 0) {
            tiePoints();
            residuals();
            rays();
            imageErrors();
        }
        if (data_.isFrame) {
            uncertainties();
            cameras();
            moves();
            figure(text(message::imagePositions), "Positions.png",
                   scaledCaption(message::positionsCaption, data_.positionScale));
            figure(text(message::crossMatches), "Matches.png", text(message::crossMatchesCaption));
        }
        overlap();
        if (data_.hasControl()) {
            controlSummary();
            controlDifferences();
            figure(text(message::controlPositions), "GCPs.png",
                   scaledCaption(message::controlPositionsCaption, data_.controlScale));
            controlResiduals();
        }
        if (!data_.checks.points.empty()) checkPoints();
        page_.addLine("</body>\n</html>");
        return page_.text();
    }

private:
    std::string withUnit(const std::string& label) const { return unit_.empty() ? label : label + " " + unit_; }
    static std::string encodedFile(const std::string& file) {
        return base64({reinterpret_cast<const uint8_t*>(file.data()), file.size()});
    }
    static std::string scaledCaption(int32_t caption, double scale) {
        return messageText(caption, {count(static_cast<int64_t>(scale))});
    }
    static Cells differenceCells(const Vector3& d) {
        return {fixedText(d[0], 3), fixedText(d[1], 3), fixedText(d[2], 3)};
    }
    // Writes a row with a value for each direction.
    void spreadRow(int32_t label, const std::array<ErrorSpread, 3>& spread, double ErrorSpread::*part, size_t before,
                   size_t after, bool bold = false) {
        Cells cells{text(label)};
        cells.insert(cells.end(), before, " ");
        for (const ErrorSpread& one : spread) cells.push_back(fixedText(one.*part, 3));
        cells.insert(cells.end(), after, " ");
        page_.row(cells, bold);
    }
    std::string threeErrors(const ReportedPoints& points) const {
        const auto& d = points.differences;
        return joinedNumbers({d[0].rms, d[1].rms, d[2].rms}, 3);
    }

    void summary() {
        page_.startTable(text(message::adjustmentSummary), "Adjustment_Summary", "Summary");
        page_.row({text(message::projectName), data_.project});
        page_.row({text(message::reportTime), reportTime()});
        page_.row({text(message::inputImages), count(data_.images.size())});
        page_.row({text(message::adjustedImages), count(data_.adjustedCount)});
        if (data_.isFrame && !data_.cameraNames.empty()) {
            std::string names;
            for (const std::string& name : data_.cameraNames) names += (names.empty() ? "" : ";\n") + name;
            page_.row({text(message::camera), names + "\n"});
        }
        if (data_.map.isKnown()) {
            const std::string heights = data_.verticalName();
            page_.row({text(message::spatialReference), data_.map.name() + (heights.empty() ? "" : "/VCS:" + heights)});
        }
        if (data_.tieObservations > 0) {
            page_.row({text(message::tiePointCount), count(data_.tieObservations)});
            page_.row({text(message::solutionPointCount), count(data_.solutionPoints)});
            page_.row(
                {text(message::meanError) + " / " + text(message::sigmaNaught) + " (" + text(message::pixel) + ")",
                 joinedNumbers({data_.overallRMS, data_.sigmaNaught}, 2, " / ")});
        }
        page_.row({withUnit(text(message::groundResolution)), fixedText(data_.resolution, 3)});
        page_.row({text(message::adjustmentType), data_.isFrame ? "Frame" : "Satellite"});
        if (!data_.isFrame) {
            page_.row({text(message::controlPointsUsed), data_.hasControl() ? "Yes" : "No"});
            if (data_.hasControl()) page_.row({withUnit(text(message::controlRmse)), threeErrors(data_.control)});
            if (data_.checks.differences[0].count > 0)
                page_.row({withUnit(text(message::checkRmse)), threeErrors(data_.checks)});
        }
        page_.endTable();
    }

    void qualityChecks() {
        page_.startTable(text(message::qualityChecks), "Adjustment_QualityCheck", "Quality_Check");
        const auto row = [&](const std::string& label, const std::string& value, CheckResult result) {
            page_.row({label, value}, false, result);
        };
        row(text(message::tiePointRmse), fixedText(data_.overallRMS, 2), data_.errorCheck());
        row(text(message::calibratedImages),
            count(data_.adjustedCount) + "/" + count(data_.images.size()) + " images calibrated", data_.imageCheck());
        if (const ReportedCamera* camera = data_.mainCamera())
            row(text(message::cameraCalibration) + " (" + text(message::focalLength) + ")",
                joinedNumbers({millimetres(camera->newModel)}, 3) + "/(" +
                    joinedNumbers({millimetres(camera->oldModel)}, 3) + "), " + camera->name,
                data_.cameraCheck());
        row(text(message::meanObservations), fixedText(data_.meanObservations(), 2), data_.observationCheck());
        const auto rms = [&](const ReportedPoints& points, const char* kind) {
            return count(points.points.size()) + " " + kind + "; X, Y, Z RMSE " + unit_ + ": " + threeErrors(points);
        };
        if (data_.hasControl()) {
            row(text(message::controlPointsUsed), rms(data_.control, "GCPs"), data_.controlCheck());
            const auto [x, y] = data_.control.residuals();
            row(text(message::controlResiduals) + " (pixel)", joinedNumbers({x, y}, 3), data_.residualCheck());
        } else {
            row(text(message::controlPointsUsed), text(message::notUsed), CheckResult::notUsed);
        }
        const CheckResult checks = data_.pointCheck();
        row(text(message::checkPoints),
            checks == CheckResult::notUsed ? text(message::notUsed) : rms(data_.checks, "CPs"), checks);
        const auto help = setting(RasterRegistry::path, "AdjustmentReportHelp");  // the address of a page of help
        std::string quoted = escapedText(help.value_or(""));
        for (size_t at = 0; (at = quoted.find('"', at)) != std::string::npos;) quoted.replace(at, 1, "&quot;");
        page_.endTable(quoted.empty() ? ""
                                      : text(message::click) + " <a href=\"" + quoted + "\">" + text(message::here) +
                                            "</a> " + text(message::learnMore) + ".");
    }

    void imagesNotAdjusted() {
        page_.startTable(text(message::imagesNotAdjusted), "Adjustment_ImageNotAdjusted", "Image_NoAdjust");
        page_.header({text(message::imageId), text(message::imageName)});
        for (const ReportedImage& image : data_.images)
            if (!image.isAdjusted) page_.row({count(image.id), image.name});
        page_.endTable();
    }

    void tiePoints() {
        const ErrorSpread observationSpread = data_.observationsPerImage();
        const auto whole = [](double value) { return count(static_cast<int64_t>(value)); };
        page_.startTable(text(message::tiePointSummary), "Adjustment_TiePoint", "Tie_Point");
        page_.row({text(message::minimum), whole(observationSpread.minimum)});
        page_.row({text(message::maximum), whole(observationSpread.maximum)});
        page_.row({text(message::median), whole(observationSpread.median)});
        page_.row({text(message::average), whole(observationSpread.mean)});
        page_.row({text(message::meanObservations), fixedText(data_.meanObservations(), 2)});
        page_.endTable();
    }

    void residuals() {
        page_.startTable(text(message::residualDistribution), "Adjustment_TP_Residual_Distribution",
                         "TP_Residual_Distribution");
        page_.header({text(message::tiePointResidual), text(message::observationCount), text(message::percentage)});
        double all = 0;
        for (const int64_t cell : data_.histogram) all += static_cast<double>(cell);
        int64_t sum = 0;
        const auto share = [&](int64_t part) { return fixedText(100 * static_cast<double>(part) / all, 2) + "%"; };
        for (size_t i = 0; i < data_.histogram.size(); ++i) {
            const double from = 0.2 * static_cast<double>(i);
            const int64_t cell = data_.histogram[i];
            sum += cell;
            page_.row({i < 10 ? fixedText(from, 2) + " - " + fixedText(from + 0.2, 2) : "> 2.0", count(cell),
                       share(cell) + " (" + share(sum) + ")"});
        }
        page_.endTable();
    }

    void rays() {
        page_.startTable(text(message::solutionPointSummary), "Adjustment_Fold", "Fold");
        for (size_t i = 2; i < data_.folds.size(); ++i) page_.row({count(i) + "-Rays", count(data_.folds[i])});
        page_.endTable();
    }

    // Whether there are so few images that each gets a row.
    bool isSmall() const { return data_.adjustedCount < 50; }

    void imageErrors() {
        page_.startTable(text(message::errorPerImage), "Adjustment_StereoMatching", "Stereo_Matching");
        std::vector<const ReportedImage*> adjustedImages;
        for (const ReportedImage& image : data_.images)
            if (image.isAdjusted) adjustedImages.push_back(&image);
        if (isSmall()) {
            page_.header({text(message::imageId), text(message::imageName), text(message::tiePointCount),
                          text(message::meanErrorInPixels)});
            for (const auto* image : adjustedImages)
                page_.row({count(image->id), image->name, count(image->observations), fixedText(image->rms, 2)});
        } else {
            std::erase_if(adjustedImages, [](const auto* image) { return std::isnan(image->rms); });
            const auto label = [](int32_t id) { return text(id) + " (" + text(message::pixel) + ")"; };
            const auto named = [](const ReportedImage* image) {
                return fixedText(image->rms, 2) + " (" + image->name + ")";
            };
            const auto rms = [](const auto* image) { return image->rms; };
            std::vector<double> values;
            for (const auto* image : adjustedImages) values.push_back(image->rms);
            if (!adjustedImages.empty()) {
                page_.row({label(message::minimum), named(*std::ranges::min_element(adjustedImages, {}, rms))});
                page_.row({label(message::maximum), named(*std::ranges::max_element(adjustedImages, {}, rms))});
            }
            page_.row({label(message::median), fixedText(ErrorSpread::of(std::move(values)).median, 2)});
            page_.row({label(message::average), fixedText(data_.overallRMS, 2)});
        }
        page_.endTable();
    }

    void uncertainties() {
        page_.startTable(text(message::orientationUncertainties), "Adjustment_StdEO", "Std_EO");
        page_.header(
            {" ", withUnit("X"), withUnit("Y"), withUnit("Z"), "Omega (degree)", "Phi (degree)", "Kappa (degree)"});
        for (const size_t part : {0, 1}) {
            Cells cells{text(part == 0 ? message::minimum : message::maximum)};
            for (const auto& range : data_.deviations) cells.push_back(fixedText(range[part], 3));
            page_.row(cells);
        }
        page_.endTable(text(message::orientationNote));
    }

    static double millimetres(const Ref<IFrameXform5>& camera) {
        double length = NAN;
        if (camera) check(camera->get_FocalLength(&length));
        return length / 1000;
    }

    void cameras() {
        page_.startTable(text(message::cameraCalibration), "Adjustment_CameraCalib", "Camera_Calib");
        page_.header({text(message::camera), text(message::focalLength), text(message::principalPointX),
                      text(message::principalPointY), text(message::distortion), text(message::pixelSize),
                      text(message::imagesUsed)});
        for (const ReportedCamera& camera : data_.cameras) {
            const double newLength = millimetres(camera.newModel), oldLength = millimetres(camera.oldModel);
            Ref<IPoint> principal;
            check(camera.newModel->get_PrincipalPoint(principal.out()));
            const Coord centre = planeOf(principal.get());
            std::array<double, 6> lens{};
            check(camera.newModel->QueryKonradyParameters(lens.data()));
            std::string terms;
            constexpr std::array<double, 6> scales{1, 1e6, 1e12, 1e18, 1e3, 1e3};  // from micrometres
            for (size_t i = 0; i < lens.size(); ++i) terms += (i == 0 ? "" : ", ") + powerText(lens[i] * scales[i], 3);
            const Coord pixel = SensorView(camera.newModel.get()).pixelSize();
            page_.row({camera.name,
                       joinedNumbers({newLength, oldLength}, 3, "/") + " (" +
                           joinedNumbers({100 * std::fabs((oldLength - newLength) / newLength)}, 3) + "%)",
                       fixedText(centre.x / 1000, 3), fixedText(centre.y / 1000, 3), terms,
                       fixedText((pixel.x + pixel.y) / 2, 3),
                       count(camera.images) + " / " + count(data_.images.size())});
        }
        page_.endTable(text(message::calibrationNote));
    }

    void moves() {
        page_.startTable(text(message::positionDeviations), "Adjustment_GPSAccuracy", "GPS_Accuracy");
        page_.header({isSmall() ? text(message::imageId) : " ", withUnit(text(message::differenceX)),
                      withUnit(text(message::differenceY)), withUnit(text(message::differenceZ))});
        if (isSmall())
            for (const size_t place : data_.adjustedImages) {
                const ReportedImage& image = data_.images[place];
                if (!isPlace(image.oldPosition) || !isPlace(image.newPosition)) continue;
                Cells cells = differenceCells(image.newPosition - image.oldPosition);
                cells.insert(cells.begin(), count(image.id));
                page_.row(cells);
            }
        spreadRow(message::minimum, data_.moves, &ErrorSpread::minimum, 0, 0, isSmall());
        spreadRow(message::maximum, data_.moves, &ErrorSpread::maximum, 0, 0, isSmall());
        spreadRow(message::median, data_.moves, &ErrorSpread::median, 0, 0, isSmall());
        spreadRow(message::average, data_.moves, &ErrorSpread::mean, 0, 0, isSmall());
        page_.endTable(text(message::positionsNote));
    }

    // ---- figures

    // The source of a figure in the page: the name of a file beside the page, or the embedded picture. Empty when there
    // is none.
    std::string sourceOf(const std::string& name) const {
        std::string file;
        if (data_.scratchFolder.empty() || !readFileIfThere(data_.scratchFolder + "/" + name, file)) return {};
        std::error_code unknown;
        return std::filesystem::equivalent(data_.scratchFolder, data_.outputFolder, unknown)
                   ? name
                   : "data:image/png;base64," + encodedFile(file);
    }

    void explainMissing(const std::string& name) {
        if (const auto missing = data_.missingFigures.find(name); missing != data_.missingFigures.end())
            page_.caption(escapedText(name + " couldn't be made: " + missing->second));
    }
    void figure(const std::string& title, const std::string& name, const std::string& caption) {
        page_.heading(title, title);
        const std::string source = sourceOf(name);
        if (source.empty()) return explainMissing(name);
        page_.addLine("<div class=\"center\">\n<img style=\"width:800px;\" src=\"" + source + "\"/>\n</div>");
        page_.caption(caption);
    }

    void overlap() {
        const std::string source = sourceOf("Overlap.png");
        if (source.empty()) {
            page_.heading(text(message::overlapMap), "Adjustment_Overlap");
            return explainMissing("Overlap.png");
        }
        page_.startTable(text(message::overlapMap), "Adjustment_Overlap", "Overlap");
        page_.addLine("<tr>\n  <td><img style=\"width:600px;\" src=\"" + source + "\"/></td>");
        page_.addLine("  <td>\n    <table class =\"overlap_scale\">");
        constexpr std::pair<const char*, const char*> scale[]{{"six", "6+"},  {"five", "5"}, {"four", "4"},
                                                              {"three", "3"}, {"two", "2"},  {"one", "1"}};
        for (const auto& [id, label] : scale)
            page_.addLine("    <tr><th id=\"" + std::string(id) + "\"></th><td>" + label + "</td></tr>");
        page_.addLine("    </table>\n  </td>\n</tr>");
        page_.endTable(text(message::maximumOverlap) + count(data_.mostOverlap) + "; " + text(message::minimumOverlap) +
                       count(data_.leastOverlap));
    }

    // ---- control and check points

    static std::string nameOf(const ReportedPoint& point, bool labelled, bool withId = true) {
        const std::string id = count(point.id);
        return !labelled ? id : withId ? point.label + " (" + id + ")" : point.label;
    }

    void controlSummary() {
        const ReportedPoints& control = data_.control;
        page_.startTable(text(message::controlSummary), "Adjustment_GCPSummary", "GCP_Summary");
        page_.row({text(message::inputControlPoints), count(control.observedCount())});
        if (control.observedCount() < 20) {
            std::string names;
            for (const ReportedPoint& point : control.points)
                if (!point.observations.empty())
                    names += (names.empty() ? "" : ", ") + nameOf(point, control.areLabelled(), false);
            page_.row({text(message::controlPointsUsed), names});
        }
        const ErrorSpread seen = control.observations();
        page_.row({text(message::fewestObservations), fixedText(seen.minimum, 0)});
        page_.row({text(message::mostObservations), fixedText(seen.maximum, 0)});
        page_.row({text(message::averageObservations), fixedText(seen.mean, 1)});
        page_.endTable();
    }

    static std::string accuracyText(double value) {
        return value == ReportedPoint::unusedAccuracy ? "NULL" : value >= 0 ? fixedText(value, 3) : "Unknown";
    }

    void detailedHeader() {
        page_.header({text(message::pointId), withUnit(text(message::accuracySetting)),
                      withUnit(text(message::differenceX)), withUnit(text(message::differenceY)),
                      withUnit(text(message::differenceZ)), text(message::measurements),
                      text(message::meanErrorInPixels)});
    }
    void detailedRows(const ReportedPoints& points) {
        for (const ReportedPoint& point : points.points) {
            if (!point.isCompared()) continue;
            Cells cells{nameOf(point, points.areLabelled()),
                        accuracyText(point.accuracy) + "; " + accuracyText(point.heightAccuracy)};
            std::ranges::move(differenceCells(point.difference()), std::back_inserter(cells));
            cells.push_back(count(point.observations.size()) + " / " + count(point.measurements));
            cells.push_back(fixedText(point.reprojectionError(), 2));
            page_.row(cells, point.isFarOff(data_.resolution));
        }
    }

    static constexpr size_t maxRows = 100;  // rows; of more points only the largest errors are shown

    void controlDifferences() {
        const ReportedPoints& control = data_.control;
        const bool isDetailed = control.points.size() < maxRows;
        page_.startTable(text(message::controlDeviations), "Adjustment_GCPDev", "GCP_Dev");
        if (isDetailed) {
            detailedHeader();
            detailedRows(control);
        } else {
            page_.header({text(message::pointId), withUnit(text(message::differenceX)),
                          withUnit(text(message::differenceY)), withUnit(text(message::differenceZ))});
            std::vector<std::pair<double, const ReportedPoint*>> farthest;
            for (const ReportedPoint& point : control.points)
                if (const Vector3 d = point.difference(); point.isCompared() && isPlace(d))
                    farthest.emplace_back(d[0] * d[0] + d[1] * d[1] + d[2] * d[2], &point);
            for (const auto& [distance, point] : largestOnly(farthest)) {
                Cells cells = differenceCells(point->difference());
                cells.insert(cells.begin(), nameOf(*point, control.areLabelled()));
                page_.row(cells, point->isFarOff(data_.resolution));
            }
        }
        const std::pair<int32_t, double ErrorSpread::*> rows[]{{message::minimum, &ErrorSpread::minimum},
                                                               {message::maximum, &ErrorSpread::maximum},
                                                               {message::average, &ErrorSpread::mean},
                                                               {message::standardDeviation, &ErrorSpread::deviation},
                                                               {message::rmse, &ErrorSpread::rms}};
        for (const auto& [label, part] : rows)
            spreadRow(label, control.differences, part, isDetailed ? 1 : 0, isDetailed ? 2 : 0);
        page_.endTable(text(message::controlNote));
    }

    template<class What>
    static std::vector<std::pair<double, What>>& largestOnly(std::vector<std::pair<double, What>>& values) {
        std::ranges::stable_sort(values, std::greater(), &std::pair<double, What>::first);
        if (values.size() > maxRows) values.resize(maxRows);
        return values;
    }

    void controlResiduals() {
        page_.startTable(text(message::controlResiduals), "Adjustment_GCPRes", "GCP_Res");
        page_.header({text(message::pointId), text(message::imageId), text(message::imageName),
                      text(message::residualX), text(message::residualY)});
        using Seen = std::pair<const ReportedPoint*, const ReportedPoint::Observation*>;
        std::vector<std::pair<double, Seen>> all;
        for (const ReportedPoint& point : data_.control.points)
            for (const auto& seen : point.observations)
                all.emplace_back(seen.x * seen.x + seen.y * seen.y, Seen{&point, &seen});
        if (all.size() >= maxRows) largestOnly(all);
        for (const auto& [square, seen] : all) {
            const ReportedImage& image = data_.images[seen.second->image];
            page_.row({nameOf(*seen.first, data_.control.areLabelled(), false), count(image.id), image.name,
                       fixedText(seen.second->x, 3), fixedText(seen.second->y, 3)});
        }
        page_.endTable();
    }

    void checkPoints() {
        page_.startTable(text(message::checkDeviations), "Adjustment_CheckDev", "Check_Dev");
        detailedHeader();
        detailedRows(data_.checks);
        if (std::ranges::any_of(data_.checks.points, &ReportedPoint::isCompared)) {
            spreadRow(message::average, data_.checks.differences, &ErrorSpread::mean, 1, 2);
            spreadRow(message::standardDeviation, data_.checks.differences, &ErrorSpread::deviation, 1, 2);
            spreadRow(message::rmse, data_.checks.differences, &ErrorSpread::rms, 1, 2);
        }
        page_.endTable(text(message::checkNote));
    }

    const AdjustmentReportData& data_;
    std::string unit_;
    HtmlPage page_;
};

}  // namespace

std::string pageReport(const AdjustmentReportData& data) { return PageReport(data).write(); }

}  // namespace vexa
