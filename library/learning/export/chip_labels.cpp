#include "learning/export/chip_labels.h"

#include "platform/com/activation.h"
#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/shape_algebra.h"
#include "platform/tables/objects.h"

#include <algorithm>
#include <cstdio>
#include <functional>

namespace vexa {
namespace {

bool isHole(const Shape& polygon, size_t ring) { return ringsAround(polygon, ring).size() % 2 == 1; }

// What of a feature lies in the area to at least this share; of several parts each by itself.
Shape shownEnough(const Shape& shape, const Shape& area, double share) {
    const auto isShown = [&](const Shape& one) {
        const double all = areaOf(one);
        return all > 0 && areaOf(intersectionOf(one, area)) >= share * all;
    };
    bool isOne = shape.partCount() < 2;
    for (size_t i = 0; i < shape.partCount() && !isOne; ++i) isOne = isHole(shape, i);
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

// With a point whatever the locale of the host is.
template<class... Values> std::string printed(const char* form, Values... values) {
    char text[256];
    std::snprintf(text, sizeof text, form, values...);
    std::string line = text;
    std::ranges::replace(line, ',', '.');
    return line;
}

// The features near an area, on the raster's map.
void eachFeature(const Args& args, const Ref<IFeatureClass>& table, const std::string& prefix, const Box2& area,
                 const Ref<ISpatialReference>& reference,
                 const std::function<void(IRow* row, int32_t value, Shape shape)>& take) {
    if (!table) fail(E_INVALIDARG, "Labels need features.");
    const double buffer = args.number("BufferRadius", 0.0);
    const auto field = args.number<int32_t>(prefix + "ClassValueFieldIndex", -1);
    const auto otherwise = args.number<int32_t>("DefaultSingleClassValue", 1);
    Ref<IFields> fields;
    check(table->get_Fields(fields.out()));
    const Ref<ISpatialReference> own = newReference(schemaOf(fields.get()).reference);
    const Box2 searched = boxIn(newEnvelope(area, reference.get()).get(), own.get()).grown(buffer, buffer);
    const auto within = create<ISpatialFilter>(classes::SpatialFilter);
    check(within->putref_Geometry(newGeometry(polygonOf(searched), own.get()).get()));
    check(within->put_SpatialRel(SpatialEnvelopeIntersects));
    const auto wanted = prefix.empty() ? args.object<IQueryFilter>("FeatureFilter") : Ref<IQueryFilter>();
    Ref<ICursor> rows;
    check(table->Search(CombineQueryFilters(wanted.get(), within.get()).get(), rows.out()));
    if (!rows) fail(E_FAIL, "The features can't be read.");
    for (Ref<IRow> row; check(rows->NextRow(row.out())) == S_OK; row = nullptr) {
        Ref<IGeometry> geometry;
        check(row.query<IFeature>()->get_Shape(geometry.out()));
        if (!geometry) continue;
        if (buffer > 0) geometry = newGeometry(bufferOf(shapeOf(geometry.get()), buffer), own.get());
        Shape shape = shapeIn(geometry.get(), reference.get());
        if (shape.isEmpty()) continue;
        Variant value(otherwise);
        if (field >= 0) check(row->get_Value(field, value.out()));
        if (value.empty()) fail(E_FAIL, "A feature has no class.");
        take(row.get(), value.as<int32_t>(), std::move(shape));
    }
}

// The classes that a row names: in one field, or by a field for each, "MultiLabel_Roof", that is above 0.
class RowNames {
public:
    RowNames(const Args& args, const Ref<IFeatureClass>& table)
        : one_(args.number<int32_t>("ClassNameFieldIndex", -1)) {
        for (const char* name : {"ClassName", "Class_Name", "ClassLabel", "Class_Label", "Caption"})
            if (one_ < 0) one_ = fieldIndex(table.get(), name);
        if (one_ >= 0) return;
        constexpr std::string_view start = "MultiLabel_";
        Ref<IFields> fields;
        int32_t count = 0;
        check(table->get_Fields(fields.out()));
        check(fields->get_FieldCount(&count));
        for (int32_t i = 0; i < count; ++i) {
            Ref<IField> field;
            Bstr name;
            check(fields->get_Field(i, field.out()));
            check(field->get_Name(name.out()));
            const std::string text = name.str();
            if (equalNoCase(text.substr(0, start.size()), start)) each_.emplace_back(i, text.substr(start.size()));
        }
        if (each_.empty()) fail(E_INVALIDARG, "The features have no field with names of their classes.");
    }
    std::string of(IRow* row) const {
        Variant value;
        if (one_ >= 0) {
            check(row->get_Value(one_, value.out()));
            return value.type() == VT_BSTR ? value.text() : "";
        }
        std::string names;
        for (const auto& [field, name] : each_) {
            check(row->get_Value(field, value.out()));
            if (!value.empty() && value.as<int32_t>() > 0) names += (names.empty() ? "" : ",") + name;
        }
        return names;
    }

private:
    int32_t one_;
    std::vector<std::pair<int32_t, std::string>> each_;
};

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

bool belongsTo(const Box2& area, const Box2& whole, Coord place) {
    return place.x >= area.xMin && (place.x < area.xMax || (area.xMax == whole.xMax && place.x == area.xMax)) &&
           place.y >= area.yMin && (place.y < area.yMax || (area.yMax == whole.yMax && place.y == area.yMax));
}

std::vector<CentredFeature> centredFeatures(const Args& args, const Ref<IFeatureClass>& table, const Box2& raster,
                                            const Box2& area, const Ref<ISpatialReference>& reference, bool haveNames) {
    std::vector<CentredFeature> found;
    std::optional<RowNames> names;
    if (haveNames && table) names.emplace(args, table);
    eachFeature(args, table, {}, area, reference, [&](IRow* row, int32_t value, const Shape& shape) {
        const std::string name = names ? names->of(row) : "";
        if (names && name.empty()) return;
        const auto add = [&](Shape part) {
            CentredFeature one{value, name, std::move(part)};
            if (belongsTo(area, raster, one.centre())) found.push_back(std::move(one));
        };
        if (shape.kind == ShapeKind::point || shape.kind == ShapeKind::multipoint)
            for (const Coord& point : shape.points) add(pointShape(point));
        for (size_t i = 0; i < shape.partCount(); ++i) {
            if (shape.kind == ShapeKind::polygon && isHole(shape, i)) continue;
            Shape part;
            part.kind = shape.kind;
            part.addPart(shape.part(i));
            add(std::move(part));
        }
    });
    return found;
}

LabelledFeatures::LabelledFeatures(const Args& args, const GridGeometry& raster, const CellWindow& area,
                                   const ChipTerms& chip, const Ref<ISpatialReference>& reference,
                                   const std::string& prefix)
    : whole_(raster.extent()), leastShare_(prefix.empty() ? args.number("MinPolygonOverlapRatio", 0.0) : 0) {
    const Box2 extent = raster.extentOf(area);
    places_ = GridGeometry::fitted(extent, chip.width * raster.cellWidth, chip.height * raster.cellHeight,
                                   CellCount::covering);
    touched_.resize(static_cast<size_t>(places_.cellCount()));
    const auto add = [&](IRow*, int32_t value, Shape shape) {
        if (shape.kind != ShapeKind::polygon) return;
        const Box2 around = extentOf(shape);
        const CellWindow places = places_.window(around).common({0, 0, places_.columns, places_.rows});
        for (int64_t y = places.row; y < places.row + places.rows; ++y)
            for (int64_t x = places.column; x < places.column + places.columns; ++x)
                touched_[static_cast<size_t>(places_.idOf(x, y) - 1)].push_back(
                    static_cast<uint32_t>(features_.size()));
        features_.push_back({value, std::move(shape), around});
    };
    eachFeature(args, args.object<IFeatureClass>(prefix + "FeatureClass"), prefix, extent, reference, add);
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
            if (label.shape.partCount() > 1 && isHole(label.shape, part)) continue;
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
