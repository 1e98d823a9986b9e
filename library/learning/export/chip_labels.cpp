/*
 * Reads the polygon features of an area once and then finds, for each chip, the parts of them that
 * it shows. The constructor simplifies or clips the shapes and lists them by index under the cells
 * of a coarse grid. labelsOn looks up the cells under a chip, cuts the features found there to the
 * area shown, converts them to pixels and drops parts without a visible pixel. It changes no
 * member, so one object can serve many chips. The text functions need nothing but the resulting
 * labels, and write one entry for each box.
 */
#include "learning/export/chip_labels.h"

#include "platform/com/numbers.h"
#include "platform/geometry/shape_algebra.h"

#include <algorithm>
#include <cstdio>

namespace vexa {
namespace {

// Valid for simplified shapes only, in which holes run in the opposite direction.
bool isHole(std::span<const Coord> ring) { return signedArea(ring) > 0; }

// The parts of a feature of which at least the given share lies inside of the area.
Shape shownEnough(const Shape& shape, const Shape& area, double share) {
    // A shape without area fails even if the share is 0. With a share of 0.5, an area of 100 needs
    // at least 50 inside.
    const auto isShown = [&](const Shape& one) {
        const double all = areaOf(one);
        return all > 0 && areaOf(intersectionOf(one, area)) >= share * all;
    };
    // A hole among the parts makes the loop stop with `isOne` set, and the shape is then kept or
    // dropped as a whole. Judged apart from its hole, an outer ring would count too much area.
    bool isOne = shape.partCount() < 2;
    for (size_t i = 0; i < shape.partCount() && !isOne; ++i) isOne = isHole(shape.part(i));
    if (isOne) return isShown(shape) ? shape : Shape();
    // Without holes each part stands for itself. With a share of 0.5 and two parts of which 60%
    // and 10% are inside, just the first one is returned.
    Shape shownParts;
    for (size_t i = 0; i < shape.partCount(); ++i) {
        Shape part;
        part.kind = shownParts.kind = ShapeKind::polygon;
        part.addPart(shape.part(i));
        if (isShown(part)) shownParts.addPart(shape.part(i));
    }
    return shownParts;
}

// Whether any pixel of a ring is visible. A ring that covers no pixel's centre has the pixel in which it lies.
bool isVisible(std::span<const Coord> ring, const Box2& box, const TileFrame& chip, const BitMask& visiblePixels) {
    // The mask holds the pixels row by row: in a chip 256 pixels wide, x = 3 and y = 2 give index
    // 515.
    const auto width = static_cast<size_t>(chip.width);
    const auto indexOf = [&](int32_t x, int32_t y) { return static_cast<size_t>(y) * width + static_cast<size_t>(x); };
    Shape polygon{.kind = ShapeKind::polygon};
    polygon.addPart(ring);
    PolygonRasterizer pixels = pixelsIn(polygon, chip.width, chip.height);
    // The loop sets this after a run without visible pixels, so it stays false just when the ring
    // has no runs at all. The test of the single pixel below is meant for that case.
    bool isLarge = false;
    for (PolygonRasterizer::Run run; pixels.nextRun(run); isLarge = true) {
        const size_t end = indexOf(run.lastColumn, run.row) + 1;
        if (visiblePixels.nextValid(indexOf(run.firstColumn, run.row), end) < end) return true;
    }
    // The box is already clipped to the chip. The limits keep the index inside the mask even if
    // the centre comes to lie on the right or lower edge.
    const Coord centre = box.centre();
    return !isLarge && visiblePixels.isValid(indexOf(std::min(static_cast<int32_t>(centre.x), chip.width - 1),
                                                     std::min(static_cast<int32_t>(centre.y), chip.height - 1)));
}

// Formats with a decimal point, whatever the host's locale is.
template<class... Values> std::string printedText(const char* form, Values... values) {
    // Longer texts are cut to 255 characters. The form must not contain commas of its own, as they
    // would become points, too.
    char text[256];
    std::snprintf(text, sizeof text, form, values...);
    std::string line = text;
    std::ranges::replace(line, ',', '.');
    return line;
}

// Quotes stay as they are, so the result suits the content of an element but not an attribute. The
// cast matters for UTF-8: where char is signed, bytes from 0x80 on would be negative and get lost
// with the control characters.
std::string escapedText(const std::string& text) {
    std::string safe;
    for (const char c : text)
        if (c == '&') safe += "&amp;";
        else if (c == '<') safe += "&lt;";
        else if (c == '>') safe += "&gt;";
        else if (static_cast<unsigned char>(c) >= 0x20) safe += c;
    return safe;
}

}  // namespace

// With a prefix the smallest share is 0, so "MinPolygonOverlapRatio" affects the features without
// a prefix alone.
LabelledFeatures::LabelledFeatures(const Args& args, const GridGeometry& raster, const CellWindow& area,
                                   const ChipOptions& chip, const ImagePlace& image, const std::string& prefix)
    : rasterExtent_(raster.extent()), leastShare_(prefix.empty() ? args.number("MinPolygonOverlapRatio", 0.0) : 0) {
    const Box2 extent = raster.extentOf(area);
    places_ = GridGeometry::fitted(extent, chip.width * raster.cellWidth, chip.height * raster.cellHeight,
                                   CellRounding::covering);
    // The ids of grid cells begin with 1, hence the - 1 wherever this list is accessed.
    featuresByCell_.resize(static_cast<size_t>(places_.cellCount()));
    const auto add = [&](IRow*, int32_t value, Shape shape) {
        if (shape.kind != ShapeKind::polygon) return;
        // Simplify or clip each shape once, and not again for every chip. Clipped shapes are no use if the visible
        // share matters.
        shape = leastShare_ > 0 ? madeSimple(shape) : intersectionOf(shape, polygonOf(extent));
        if (shape.isEmpty()) return;
        const Box2 featureExtent = extentOf(shape);
        // Simplified shapes aren't clipped and may reach beyond the grid, so the window is limited
        // to cells that exist.
        const CellWindow places = places_.window(featureExtent).intersection({0, 0, places_.columns, places_.rows});
        for (int64_t y = places.row; y < places.row + places.rows; ++y)
            for (int64_t x = places.column; x < places.column + places.columns; ++x)
                featuresByCell_[static_cast<size_t>(places_.idOf(x, y) - 1)].push_back(
                    static_cast<uint32_t>(features_.size()));
        // The loop above has stored the current size as this feature's index, so the feature must
        // be added after it, and nothing may be removed later.
        features_.push_back({value, std::move(shape), featureExtent});
    };
    FeatureSource(args, args.object<IFeatureClass>(prefix + "FeatureClass"), image, prefix).forEachFeature(extent, add);
}

std::vector<ChipLabel> LabelledFeatures::labelsOn(const TileFrame& chip, const BitMask* visiblePixels) const {
    Shape shownArea = chip.footprint();
    const Box2 shownExtent = extentOf(shownArea);
    // Beyond the edge of the raster a chip has no image, so what lies there doesn't count as
    // shown.
    if (!rasterExtent_.holds(shownExtent)) shownArea = intersectionOf(shownArea, polygonOf(rasterExtent_));
    std::vector<uint32_t> nearFeatures;
    const CellWindow places = places_.window(shownExtent).intersection({0, 0, places_.columns, places_.rows});
    for (int64_t y = places.row; y < places.row + places.rows; ++y)
        for (int64_t x = places.column; x < places.column + places.columns; ++x) {
            const auto& some = featuresByCell_[static_cast<size_t>(places_.idOf(x, y) - 1)];
            nearFeatures.insert(nearFeatures.end(), some.begin(), some.end());
        }
    // A feature is listed in each cell that its extent meets. Sorting brings the repeats together
    // for `unique`, so 3, 1, 3 becomes 1, 3, and keeps the labels in the order of reading.
    std::ranges::sort(nearFeatures);
    nearFeatures.erase(std::unique(nearFeatures.begin(), nearFeatures.end()), nearFeatures.end());

    std::vector<ChipLabel> labels;
    const double cell = chip.cells.cellWidth * chip.cells.cellHeight;
    for (const uint32_t i : nearFeatures) {
        const Feature& feature = features_[i];
        if (!feature.extent.touches(shownExtent)) continue;
        // Cutting would change nothing here, so it is skipped. A turned chip doesn't qualify,
        // because its extent is larger than its footprint.
        const bool isWhole = chip.angle == 0 && rasterExtent_.holds(shownExtent) && shownExtent.holds(feature.extent);
        Shape visibleShape = feature.shape;
        if (!isWhole) {
            // The share is measured before the shape is cut, as the cut shape would lie inside
            // completely.
            if (leastShare_ > 0) visibleShape = shownEnough(visibleShape, shownArea, leastShare_);
            if (!visibleShape.isEmpty()) visibleShape = intersectionOf(visibleShape, shownArea);
        }
        if (visibleShape.kind != ShapeKind::polygon || visibleShape.isEmpty()) continue;
        const Shape shape = chip.inPixels(visibleShape);
        ChipLabel label{feature.value, {.kind = ShapeKind::polygon}, {}, {}, {}};
        // Keeps its value from an outer ring to the holes after it, so that they are added or left
        // out together.
        bool isShown = false;
        for (size_t part = 0; part < shape.partCount(); ++part) {
            // Asks the ring in map units, as y points down in pixels, which reverses the direction
            // of rings. Both shapes must therefore have the same parts in the same order.
            if (!isHole(visibleShape.part(part))) {  // its holes follow it
                Box2 box;
                for (const Coord& point : shape.part(part)) box.add(point);
                box = box.intersection({0, 0, static_cast<double>(chip.width), static_cast<double>(chip.height)});
                isShown = box.width() > 0 && box.height() > 0 &&
                          (!visiblePixels || isVisible(shape.part(part), box, chip, *visiblePixels));
                if (isShown) {
                    label.boxes.push_back(box);
                    label.areas.push_back(std::abs(signedArea(shape.part(part))) * cell);
                }
            }
            if (isShown) label.shape.addPart(shape.part(part));
        }
        if (!label.boxes.empty()) labels.push_back(std::move(label));
    }
    return labels;
}

// A feature with three visible parts gives three lines with the same class value. Fields for which
// there is no data are 0.
std::string kittiText(const std::vector<ChipLabel>& labels) {
    std::string text;
    for (const ChipLabel& label : labels)
        for (const Box2& box : label.boxes)
            text += printedText("%3d 0.00 0 0 %7.2f %7.2f %7.2f %7.2f 0 0 0 0 0 0 0\n", label.value, box.xMin, box.yMin,
                                box.xMax, box.yMax);
    return text;
}

// A label without a name shows its class value instead. The coordinates are pixels of the chip
// with two decimals.
std::string vocText(const std::vector<ChipLabel>& labels, const std::string& image, int32_t width, int32_t height,
                    int32_t bands) {
    std::string text = "<?xml version=\"1.0\"?>\n<annotation>\n    <filename>" + image +
                       "</filename>\n    <source>\n        <annotation>VEXA Quorin Ludra</annotation>\n"
                       "    </source>\n    <size>\n        <width>" +
                       numberText(width) + "</width>\n        <height>" + numberText(height) +
                       "</height>\n        <depth>" + numberText(bands) + "</depth>\n    </size>\n";
    for (const ChipLabel& label : labels)
        for (const Box2& box : label.boxes)
            text += "    <object>\n        <name>" +
                    (label.name.empty() ? numberText(label.value) : escapedText(label.name)) +
                    "</name>\n        <bndbox>\n" +
                    printedText(
                        "            <xmin>%.2f</xmin>\n            <ymin>%.2f</ymin>\n"
                        "            <xmax>%.2f</xmax>\n            <ymax>%.2f</ymax>\n",
                        box.xMin, box.yMin, box.xMax, box.yMax) +
                    "        </bndbox>\n    </object>\n";
    return text + "</annotation>\n";
}

}  // namespace vexa
