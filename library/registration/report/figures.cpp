/*
 * Draws a block's positions, tie point matches, control points and overlap, and writes its points
 * and links as shapefiles. Figures::make first removes what an earlier report left and then makes
 * each figure by itself through attempt, which notes a failure in the report data and lets the
 * next one start. The drawing methods also put their scales and overlap counts into that data, so
 * the captions have to be written after them. Nothing is returned: the results are the files in
 * the scratch folder and the changed data.
 */
#include "registration/report/figures.h"

#include "platform/core/file.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/core/trace.h"
#include "platform/raster_core/polygon_rasterizer.h"
#include "platform/tables/shapefile.h"
#include "registration/base/records.h"
#include "registration/report/canvas.h"

#include <algorithm>
#include <functional>

namespace vexa {
namespace {

constexpr Canvas::Colour paper{255, 254, 224}, grey{128, 128, 128}, red{225, 0, 0}, green{0, 225, 0}, cyan{0, 225, 225};
// At 96 pixels to the inch, a dot of 12 points is 16 pixels.
constexpr double symbolUnit = 96 / 72.0;  // pixels in a typographic point

Coord flat(const Vector3& place) { return {place[0], place[1]}; }

// ---- shapefiles

struct ImageFeature {
    int32_t image = 0;
    std::string calibrationState;
    WKSPointZ place{};
    // Ties the columns to the members. The names must match the fields that writePositions
    // declares and the shape name in writeShapefile. Shapefiles allow ten characters for a name,
    // and CALIBRATED takes up all of them.
    void fields(auto& a) { a("IMAGEID", image), a("CALIBRATED", calibrationState), a("SHAPE", place); }
};
struct LinkFeature {
    int32_t from = 0, to = 0, matches = 0;
    Shape line;
    void fields(auto& a) { a("FMIMAGEID", from), a("TOIMAGEID", to), a("MATCHES", matches), a("SHAPE", line); }
};
struct PointFeature {
    int32_t point = 0;
    WKSPointZ place{};
    void fields(auto& a) { a("POINTID", point), a("SHAPE", place); }
};

// The type of the features decides the geometry: links become flat lines, the others points with
// heights. The table has to exist before Records can open it, and the commit comes after the last
// insertion.
template<class Feature>
void writeShapefile(const std::string& path, const SpatialReference& map, std::vector<Field> fields,
                    const std::vector<Feature>& features) {
    constexpr bool isLine = std::is_same_v<Feature, LinkFeature>;
    createShapefile(path, {.fields = std::move(fields),
                           .shapeName = "SHAPE",
                           .shape = isLine ? ShapeKind::line : ShapeKind::point,
                           .hasZ = !isLine,
                           .reference = map});
    Records<Feature> table(openShapefile(path));
    TableChange all(table);
    for (const Feature& feature : features) table.insert(feature);
    all.commit();
}

// Works on the caller's data and keeps no copy, so the data must outlive it.
class Figures {
public:
    explicit Figures(AdjustmentReportData& data) : data_(data) {}

    void make(bool everything) {
        const auto part = [&](const char* name) { return data_.scratchFolder + "/" + name; };
        // Removing runs through attempt as well, so a file that can't be deleted is reported and
        // doesn't stop the others.
        const auto remove = [&](std::initializer_list<const char*> shapefiles,
                                std::initializer_list<const char*> pictures) {
            for (const char* name : shapefiles)
                if (fileExists(part(name))) attempt(name, [&] { removeShapefile(part(name)); });
            for (const char* name : pictures) attempt(name, [&] { removeFile(part(name)); });
        };
        // These go even if the block has no frame cameras. Nothing would replace them then, and
        // the folder would show another block's figures.
        remove({"AdjustedPositions.shp", "OriginalPositions.shp", "TiePointMatches.shp"},
               {"Positions.png", "Matches.png"});
        if (everything) remove({"AdjustedGCPs.shp", "OriginalGCPs.shp"}, {"GCPs.png", "Overlap.png"});

        // Joins the folder to the name, and keeps the bare name as the key under which a failure
        // is noted.
        const auto make = [&](const char* name, auto&& work) { attempt(name, [&] { work(part(name)); }); };
        if (data_.isFrame) {
            make("AdjustedPositions.shp", [&](auto path) { writePositions(path, &ReportedImage::newPosition); });
            make("OriginalPositions.shp", [&](auto path) { writePositions(path, &ReportedImage::oldPosition); });
            make("TiePointMatches.shp", [&](auto path) { writeLinks(path); });
            make("Positions.png", [&](auto path) { drawPositions(path); });
            make("Matches.png", [&](auto path) { drawMatches(path); });
        }
        if (!everything) return;
        if (data_.hasControl()) {
            make("AdjustedGCPs.shp", [&](auto path) { writeControl(path, &ReportedPoint::adjustedPlace); });
            make("OriginalGCPs.shp", [&](auto path) { writeControl(path, &ReportedPoint::surveyedPlace); });
            make("GCPs.png", [&](auto path) { drawControl(path); });
        }
        // Needs only footprints, so it is made without control points and for other sensors, too.
        make("Overlap.png", [&](auto path) { drawOverlap(path); });
    }

private:
    // Only a Failure is caught, and a cancel is thrown on, so that the user's stop ends the whole
    // report and doesn't pass for a missing figure.
    void attempt(const char* name, const std::function<void()>& work) {
        try {
            work();
        } catch (const Failure& failure) {
            if (failure.code() == E_CANCELLED) throw;
            if (traces(1)) writeTrace("Raster.AdjustmentReport", failure.text());
            data_.missingFigures.emplace(name, failure.text());
        }
    }

    // The member pointer chooses between the old and the new positions. Images without that
    // position are left out, so the two files can differ in length.
    void writePositions(const std::string& path, Vector3 ReportedImage::*place) const {
        std::vector<ImageFeature> features;
        for (const ReportedImage& image : data_.images)
            if (const auto& [x, y, z] = image.*place; isPlace(image.*place))
                features.push_back({image.id, image.isAdjusted ? "Calibrated" : "Uncalibrated", {x, y, z}});
        writeShapefile(path, data_.map, {{"IMAGEID", FieldType::integer}, {"CALIBRATED", FieldType::text}}, features);
    }
    // A point needs an adjusted place even in the file of surveyed ones, so each point of that
    // file is also in the adjusted one.
    void writeControl(const std::string& path, Vector3 ReportedPoint::*place) const {
        std::vector<PointFeature> features;
        for (const ReportedPoint& point : data_.control.points)
            if (const auto& [x, y, z] = point.*place; isPlace(point.*place) && isPlace(point.adjustedPlace))
                features.push_back({point.id, {x, y, z}});
        std::ranges::sort(features, {}, &PointFeature::point);
        writeShapefile(path, data_.map, {{"POINTID", FieldType::integer}}, features);
    }
    void writeLinks(const std::string& path) const {
        std::vector<LinkFeature> features;
        for (const auto& [first, second, points] : data_.pairs) {
            // Pairs hold indices into the images, while the shapefile gets the images' own
            // numbers.
            const ReportedImage &from = data_.images[first], &to = data_.images[second];
            if (!isPlace(from.newPosition) || !isPlace(to.newPosition)) continue;
            LinkFeature& link = features.emplace_back(LinkFeature{from.id, to.id, points, {.kind = ShapeKind::line}});
            link.line.addPart(std::array{flat(from.newPosition), flat(to.newPosition)});
        }
        writeShapefile(
            path, data_.map,
            {{"FMIMAGEID", FieldType::integer}, {"TOIMAGEID", FieldType::integer}, {"MATCHES", FieldType::integer}},
            features);
    }

    // ---- pictures

    static Canvas canvasOf(const Box2& area, double margin) {
        // Half of the margin goes to each side: with 1.1, an area 1000 wide grows by 50 on the
        // left and on the right.
        Canvas canvas(3200, 2400, paper);
        canvas.show(area.grown((margin - 1) / 2 * area.width(), (margin - 1) / 2 * area.height()));
        return canvas;
    }

    // By how much moves are exaggerated in the figure, as they are small beside the block.
    static double exaggeration(const Box2& area, double longest) {
        // The longest move should cover about 5 percent of the longer side. For a block of 2000
        // and a move of 0.3, that is 100 / 0.3, rounded to 333. Moves that are long enough, or all
        // zero, keep their true size, which also avoids a division by zero.
        const double wanted = 0.05 * std::max(area.width(), area.height());
        return longest > 0 && wanted > longest ? std::floor(wanted / longest + 0.5) : 1;
    }
    struct Move {
        Coord from, to;
        // If false, the place gets its dot but no line, and its move has no say in the scale.
        bool counts;
    };
    // Finds the longest move first, since the scale must be known before a line is drawn. The dots
    // come last and lie on top of the lines. Returns the scale for the caption.
    static double drawMoves(Canvas& canvas, const Box2& area, const std::vector<Move>& moves) {
        double longest = 0;
        for (const auto& [from, to, counts] : moves)
            if (counts) longest = std::max(longest, std::hypot(to.x - from.x, to.y - from.y));
        const double scale = exaggeration(area, longest);
        for (const auto& [from, to, counts] : moves)
            if (counts)
                canvas.line(from, {from.x + (to.x - from.x) * scale, from.y + (to.y - from.y) * scale}, 5 * symbolUnit,
                            grey);
        for (const Move& move : moves) canvas.dot(move.from, 12 * symbolUnit, red);
        return scale;
    }

    void drawPositions(const std::string& path) {
        std::vector<Move> moves;
        std::vector<Coord> otherPlaces;
        Box2 area;
        for (const ReportedImage& image : data_.images) {
            // One adjusted image without both positions gives up the whole picture. An image that
            // wasn't adjusted may lack them, and just gets no square.
            if (image.isAdjusted && !(isPlace(image.oldPosition) && isPlace(image.newPosition)))
                fail(E_INVALIDARG, "Nobody knows where " + image.name + " was taken.");
            if (image.isAdjusted) moves.push_back({flat(image.oldPosition), flat(image.newPosition), true});
            else if (isPlace(image.oldPosition)) otherPlaces.push_back(flat(image.oldPosition));
            for (const Vector3& place : {image.oldPosition, image.newPosition})
                if (isPlace(place)) area.add(flat(place));
        }
        // The area holds the true ends of the moves, not the exaggerated ones. The margin adds 5
        // percent at each end of the longer side, about as much as the longest line needs there.
        Canvas canvas = canvasOf(area, 1.1);
        data_.positionScale = drawMoves(canvas, area, moves);
        for (const Coord place : otherPlaces) canvas.square(place, 10 * symbolUnit, cyan);
        canvas.save(path);
    }

    void drawMatches(const std::string& path) const {
        Box2 area;
        for (const ReportedImage& image : data_.images)
            if (isPlace(image.newPosition)) area.add(flat(image.newPosition));
        if (area.isEmpty() || data_.pairs.empty()) fail(E_INVALIDARG, "No images share tie points.");
        Canvas canvas = canvasOf(area, 1.01);
        const auto [least, most] = std::ranges::minmax(data_.pairs, {}, &AdjustmentReportData::Pair::points);
        // If all pairs have the same number of points, this keeps the divisor at 1, and all lines
        // are black.
        const int64_t lowest = least.points == most.points ? most.points - 1 : least.points;
        for (const auto& [first, second, points] : data_.pairs) {
            const Vector3 &from = data_.images[first].newPosition, &to = data_.images[second].newPosition;
            // The most points give black and the fewest white. Between 10 and 60, a pair with 35
            // gets 255 - 25 * 255 / 50 = 128, as the division drops the fraction.
            const auto shade = static_cast<uint8_t>(255 - (points - lowest) * 255 / (most.points - lowest));
            if (isPlace(from) && isPlace(to)) canvas.line(flat(from), flat(to), 5 * symbolUnit, {shade, shade, shade});
        }
        // Drawn after the lines, which would otherwise run across the dots.
        for (const size_t image : data_.adjustedImages)
            if (isPlace(data_.images[image].newPosition))
                canvas.dot(flat(data_.images[image].newPosition), 25 * symbolUnit, green);
        canvas.save(path);
    }

    void drawControl(const std::string& path) {
        std::vector<Move> moves;
        Box2 area;
        for (const ReportedPoint& point : data_.control.points) {
            if (!isPlace(point.surveyedPlace) || !isPlace(point.adjustedPlace)) continue;
            // Points that the adjustment didn't use are shown, but their moves, which may be
            // large, don't shrink the scale for the others.
            moves.push_back({flat(point.surveyedPlace), flat(point.adjustedPlace),
                             point.accuracy != ReportedPoint::unusedAccuracy});
            area.add(moves.back().from);
            area.add(moves.back().to);
        }
        if (moves.empty()) fail(E_INVALIDARG, "No control point has a surveyed place.");
        Canvas canvas = canvasOf(area, 1.1);
        data_.controlScale = drawMoves(canvas, area, moves);
        canvas.save(path);
    }

    void drawOverlap(const std::string& path) {
        constexpr int32_t longerSide = 1024;
        Box2 area;
        for (const ReportedImage& image : data_.images)
            if (!image.footprint.isEmpty()) area.add(extentOf(image.footprint));
        const double w = area.width(), h = area.height();
        int32_t columns = longerSide, rows = longerSide;
        // The longer side gets 1024 cells. An area of 2000 by 1000 has 512 rows. For a tall one,
        // the columns are rounded up to a multiple of 8: 300 by 1000 gives 307 and then 312.
        if (w > h) rows = static_cast<int32_t>(h * longerSide / w);
        else if (h > 0) columns = (static_cast<int32_t>(w * longerSide / h) + 7) / 8 * 8;
        // A very narrow area can end up with no columns or rows, and fails here like an empty one.
        if (!(w > 0 && h > 0) || columns == 0 || rows == 0) fail(E_INVALIDARG, "The images cover no area.");
        // The larger of the two sizes keeps the cells square and still covers the area both ways.
        const double cell = std::max(w / columns, h / rows);
        // Shifts the grid by half a cell, so that an image covers a cell if it covers the cell's lower left corner.
        const GridGeometry grid{area.xMin - cell / 2, area.yMin + (rows - 0.5) * cell, cell, cell, columns, rows};
        std::vector<int32_t> counts(static_cast<size_t>(grid.cellCount()));
        RasterStatusHelper status;
        status.FireStart(static_cast<int64_t>(data_.images.size()), messageText(message::generatingOverlapMap));
        for (const ReportedImage& image : data_.images) {
            // Each image has its own rasterizer, so its runs add to the counts apart from those of
            // other images. Runs include their last column, and cell numbers start at 1.
            PolygonRasterizer cells(grid, {0, 0, columns, rows});
            cells.add(image.footprint);
            for (PolygonRasterizer::Run run; cells.nextRun(run);)
                for (int32_t column = run.firstColumn; column <= run.lastColumn; ++column)
                    ++counts[static_cast<size_t>(grid.idOf(column, run.row) - 1)];
            status.FireSteps();
        }
        constexpr std::array<Canvas::Colour, 6> colours{
            {{255, 128, 0}, {255, 171, 0}, {255, 213, 0}, {192, 255, 0}, {128, 255, 0}, {0, 255, 0}}};
        Canvas canvas(columns, rows, paper);
        data_.mostOverlap = *std::ranges::max_element(counts);
        // Starts at the most, and only cells with two or more images lower it. Counts of 0, 1, 2
        // and 5 give 2 and 5. Where nothing overlaps, both values are the same.
        data_.leastOverlap = data_.mostOverlap;
        for (size_t i = 0; i < counts.size(); ++i) {
            if (counts[i] == 0) continue;
            if (counts[i] > 1) data_.leastOverlap = std::min(data_.leastOverlap, counts[i]);
            // The index runs along the rows, so remainder and quotient give the column and the
            // row. Six images or more share the last colour, and cells without any keep the
            // paper's.
            canvas.put(static_cast<int32_t>(i) % columns, static_cast<int32_t>(i) / columns,
                       colours[static_cast<size_t>(std::min(counts[i], 6) - 1)]);
        }
        canvas.save(path);
    }

    AdjustmentReportData& data_;
};

}  // namespace

void makeFigures(AdjustmentReportData& data, bool everything) { Figures(data).make(everything); }

}  // namespace vexa
