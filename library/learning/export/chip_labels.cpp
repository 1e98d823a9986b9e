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
    const auto isShown = [&](const Shape& one) {
        const double all = areaOf(one);
        return all > 0 && areaOf(intersectionOf(one, area)) >= share * all;
    };
    bool isOne = shape.partCount() < 2;
    for (size_t i = 0; i < shape.partCount() && !isOne; ++i) isOne = isHole(shape.part(i));
    if (isOne) return isShown(shape) ? shape : Shape();
    Shape shown;
    for (size_t i = 0; i < shape.partCount(); ++i) {
        Shape part;
        part.kind = shown.kind = ShapeKind::polygon;
        part.addPart(shape.part(i));
        if (isShown(part)) shown.addPart(shape.part(i));
    }
    return shown;
}

// Formats with a decimal point, whatever the host's locale is.
template<class... Values> std::string printed(const char* form, Values... values) {
    char text[256];
    std::snprintf(text, sizeof text, form, values...);
    std::string line = text;
    std::ranges::replace(line, ',', '.');
    return line;
}

std::string escaped(const std::string& text) {
    std::string safe;
    for (const char c : text)
        if (c == '&') safe += "&amp;";
        else if (c == '<') safe += "&lt;";
        else if (c == '>') safe += "&gt;";
        else if (static_cast<unsigned char>(c) >= 0x20) safe += c;
    return safe;
}

}  // namespace

LabelledFeatures::LabelledFeatures(const Args& args, const GridGeometry& raster, const CellWindow& area,
                                   const ChipOptions& chip, const ImagePlace& image, const std::string& prefix)
    : whole_(raster.extent()), leastShare_(prefix.empty() ? args.number("MinPolygonOverlapRatio", 0.0) : 0) {
    const Box2 extent = raster.extentOf(area);
    places_ = GridGeometry::fitted(extent, chip.width * raster.cellWidth, chip.height * raster.cellHeight,
                                   CellRounding::covering);
    touched_.resize(static_cast<size_t>(places_.cellCount()));
    const auto add = [&](IRow*, int32_t value, Shape shape) {
        if (shape.kind != ShapeKind::polygon) return;
        // Simplify or clip each shape once, and not again for every chip. Clipped shapes are no use if the visible
        // share matters.
        shape = leastShare_ > 0 ? madeSimple(shape) : intersectionOf(shape, polygonOf(extent));
        if (shape.isEmpty()) return;
        const Box2 around = extentOf(shape);
        const CellWindow places = places_.window(around).common({0, 0, places_.columns, places_.rows});
        for (int64_t y = places.row; y < places.row + places.rows; ++y)
            for (int64_t x = places.column; x < places.column + places.columns; ++x)
                touched_[static_cast<size_t>(places_.idOf(x, y) - 1)].push_back(
                    static_cast<uint32_t>(features_.size()));
        features_.push_back({value, std::move(shape), around});
    };
    FeatureSource(args, args.object<IFeatureClass>(prefix + "FeatureClass"), image, prefix).each(extent, add);
}

std::vector<ChipLabel> LabelledFeatures::on(const TileFrame& chip) const {
    Shape shown = chip.footprint();
    const Box2 around = extentOf(shown);
    if (!whole_.holds(around)) shown = intersectionOf(shown, polygonOf(whole_));
    std::vector<uint32_t> near;
    const CellWindow places = places_.window(around).common({0, 0, places_.columns, places_.rows});
    for (int64_t y = places.row; y < places.row + places.rows; ++y)
        for (int64_t x = places.column; x < places.column + places.columns; ++x) {
            const auto& some = touched_[static_cast<size_t>(places_.idOf(x, y) - 1)];
            near.insert(near.end(), some.begin(), some.end());
        }
    std::ranges::sort(near);
    near.erase(std::unique(near.begin(), near.end()), near.end());

    std::vector<ChipLabel> labels;
    const double cell = chip.cells.cellWidth * chip.cells.cellHeight;
    for (const uint32_t i : near) {
        const Feature& feature = features_[i];
        if (!feature.extent.touches(around)) continue;
        const bool isWhole = chip.angle == 0 && whole_.holds(around) && around.holds(feature.extent);
        Shape seen = feature.shape;
        if (!isWhole) {
            if (leastShare_ > 0) seen = shownEnough(seen, shown, leastShare_);
            if (!seen.isEmpty()) seen = intersectionOf(seen, shown);
        }
        if (seen.kind != ShapeKind::polygon || seen.isEmpty()) continue;
        ChipLabel label{feature.value, chip.inPixels(seen), {}, {}, {}};
        for (size_t part = 0; part < label.shape.partCount(); ++part) {
            if (isHole(seen.part(part))) continue;
            Box2 box;
            for (const Coord& point : label.shape.part(part)) box.add(point);
            box = box.common({0, 0, static_cast<double>(chip.width), static_cast<double>(chip.height)});
            if (!(box.width() > 0 && box.height() > 0)) continue;
            label.boxes.push_back(box);
            label.areas.push_back(std::abs(signedArea(label.shape.part(part))) * cell);
        }
        if (!label.boxes.empty()) labels.push_back(std::move(label));
    }
    return labels;
}

std::string kittiText(const std::vector<ChipLabel>& labels) {
    std::string text;
    for (const ChipLabel& label : labels)
        for (const Box2& box : label.boxes)
            text += printed("%3d 0.00 0 0 %7.2f %7.2f %7.2f %7.2f 0 0 0 0 0 0 0\n", label.value, box.xMin, box.yMin,
                            box.xMax, box.yMax);
    return text;
}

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
                    (label.name.empty() ? numberText(label.value) : escaped(label.name)) +
                    "</name>\n        <bndbox>\n" +
                    printed(
                        "            <xmin>%.2f</xmin>\n            <ymin>%.2f</ymin>\n"
                        "            <xmax>%.2f</xmax>\n            <ymax>%.2f</ymax>\n",
                        box.xMin, box.yMin, box.xMax, box.yMax) +
                    "        </bndbox>\n    </object>\n";
    return text + "</annotation>\n";
}

}  // namespace vexa
