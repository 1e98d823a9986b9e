/*
 * Turns the rows of a feature table into labelled shapes in the coordinates of an image. A search
 * picks rows by filter and, unless shapes are drawn in a field of bytes, by their nearness to an
 * area; each row then gives shapes that are buffered, brought into the image's reference and
 * passed on with a class value. For centred features these shapes are split into parts, which are
 * kept only if their centre belongs to the area. ImagePlace supplies the grid and the reference to
 * which all of this relates.
 */
#include "learning/export/feature_source.h"

#include <vexa/image_space.h>
#include <vexa/persist.h>
#include <vexa/raster_dataset.h>

#include "learning/export/label_formats.h"
#include "learning/tile_frame.h"
#include "platform/com/activation.h"
#include "platform/com/text.h"
#include "platform/core/pack.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/geometry/shape_algebra.h"
#include "platform/geometry/shape_json.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/tables/objects.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <ranges>

namespace vexa {
namespace {

// Doubles each quote inside the text, as SQL demands: O'Hara becomes 'O''Hara'. Without this, such
// a file name would end the literal early and break the filter.
std::string quotedText(const std::string& text) {
    std::string safe = "'";
    for (const char c : text) safe += c == '\'' ? "''" : std::string(1, c);
    return safe + "'";
}

// The classes of a row by name: from a single field, or from a field for each class, such as "MultiLabel_Roof", whose
// value is above 0.
class RowNames {
public:
    // An index in args comes first, then the first of the five names that the table has. Fields
    // for single classes are looked for only if both fail, so a table with "ClassName" and
    // "MultiLabel_Roof" uses just "ClassName".
    RowNames(const Args& args, const Ref<IFeatureClass>& table)
        : singleField_(args.number<int32_t>("ClassNameFieldIndex", -1)) {
        for (const char* name : {"ClassName", "Class_Name", "ClassLabel", "Class_Label", "Caption"})
            if (singleField_ < 0) singleField_ = fieldIndex(table.get(), name);
        if (singleField_ >= 0) return;
        constexpr std::string_view start = "MultiLabel_";
        Ref<IFields> fields;
        check(table->get_Fields(fields.out()));
        // place counts every field, including those that don't match, because get_Value() later
        // needs the position in the whole table.
        for (int32_t place = 0; const Ref<IField>& field : fieldsIn(fields.get())) {
            const std::string name = nameOf(field);
            if (equalNoCase(name.substr(0, start.size()), start))
                classFields_.emplace_back(place, name.substr(start.size()));
            ++place;
        }
        if (classFields_.empty()) fail(E_INVALIDARG, "The features have no field with names of their classes.");
    }
    // Gives an empty text for a row without a class, which centredFeatures() leaves out. With 1 in
    // "MultiLabel_Roof", 0 in "MultiLabel_Tree" and 2 in "MultiLabel_Road", the result is
    // "Roof,Road".
    std::string of(IRow* row) const {
        Variant value;
        if (singleField_ >= 0) {
            check(row->get_Value(singleField_, value.out()));
            if (value.empty()) return "";
            // The field's type doesn't tell: GeoPackages keep text in fields of any type.
            if (value.type() != VT_BSTR)
                fail(E_INVALIDARG, "Classes need names, but the field " + fieldName(row) + " has no text.");
            return value.text();
        }
        std::string names;
        for (const auto& [field, name] : classFields_) {
            check(row->get_Value(field, value.out()));
            if (!value.empty() && value.as<int32_t>() > 0) names += (names.empty() ? "" : ",") + name;
        }
        return names;
    }

private:
    std::string fieldName(IRow* row) const {
        Ref<IFields> fields;
        check(row->get_Fields(fields.out()));
        return nameOf(fieldsIn(fields.get()).at(static_cast<size_t>(singleField_)));
    }

    // Below 0 if the classes have a field each; classFields_ then has at least one entry.
    int32_t singleField_;
    std::vector<std::pair<int32_t, std::string>> classFields_;
};

}  // namespace

// In image space the reference of the raster is replaced by the image coordinate system of its
// dataset. If the helper answers with anything but S_OK, the raster's reference stays.
ImagePlace::ImagePlace(IUnknown* raster, bool inImageSpace) : cells(gridOf(raster)) {
    check(queryAs<IRasterProps>(raster)->get_SpatialReference(reference.out()));
    if (!inImageSpace) return;
    Ref<IRasterDataset> image;
    Ref<ISpatialReference> own;
    check(queryAs<IRaster2>(raster)->get_RasterDataset(image.out()));
    const auto space = create<IImageCoordinateSystemHelper>(classes::ImageCoordinateSystemHelper);
    check(space->put_Topup(VARIANT_FALSE));  // rows count downwards, as in the raster
    check(space->putref_Dataset(image.get()));
    if (check(space->get_ImageCoordinateSystem(own.out())) == S_OK) reference = own;
}

FeatureSource::FeatureSource(const Args& args, Ref<IFeatureClass> table, ImagePlace image, const std::string& prefix)
    : table_(std::move(table)),
      image_(std::move(image)),
      buffer_(args.number("BufferRadius", 0.0)),
      valueField_(args.number<int32_t>(prefix + "ClassValueFieldIndex", -1)),
      defaultValue_(args.number<int32_t>("DefaultSingleClassValue", 1)) {
    if (!table_) fail(E_INVALIDARG, "The features for the labels are missing.");
    Ref<IFields> fields;
    check(table_->get_Fields(fields.out()));
    const TableSchema schema = schemaOf(fields.get());
    tableReference_ = newReference(schema.reference);
    // With a prefix, only the field of the class value has a name of its own. The filter and the
    // settings for drawn shapes belong to the table without a prefix and aren't read for others.
    if (!prefix.empty()) return;
    filter_ = args.object<IQueryFilter>("FeatureFilter");
    const bool areDrawn = args.number("ProcessIShapeBlob", 0) > 0;
    if (areDrawn) drawnField_ = args.number<int32_t>("PixelCooBlobFieldIndex", -1);
    if (schema.shape != ShapeKind::none) drawnKind_ = schema.shape;
    if (!areDrawn && args.number("ProcessMDItemsSeparately", 0) <= 0) return;
    const std::string name = args.text("CurrentImageInSequence", args.text("SingleImageFilename"));
    // Checked before the name, so a table without "ImageURI" is used without a choice by image and
    // needs no file name.
    if (fieldIndex(table_.get(), "ImageURI") < 0) return;
    if (name.empty()) fail(E_INVALIDARG, "Features of one image are chosen by \"SingleImageFilename\".");
    filter_ = CombineQueryFilters(filter_.get(), newQueryFilter("ImageURI = " + quotedText(name)).get());
}

// Drawn shapes are stored in pixels, so the area can't be compared with the table's geometry. In
// that case it is ignored, and the caller gets all rows that pass the filter.
Ref<ICursor> FeatureSource::search(const Box2& area) const {
    Ref<IQueryFilter> filter = filter_;
    if (drawnField_ < 0) {
        // The longitudes of the table may begin at -180 or at 0. An area that crosses their end becomes two parts.
        const double half = 180 / systemOf(tableReference_.get()).degreesPerUnit();
        std::vector<Shape> nearShapes;
        for (const Box2& box :
             boxesIn(newEnvelope(area, image_.reference.get()).get(), tableReference_.get(), {-half, 0, 2 * half, 0}))
            nearShapes.push_back(polygonOf(box.grown(buffer_, buffer_)));
        const auto within = create<ISpatialFilter>(classes::SpatialFilter);
        check(within->putref_Geometry(
            newGeometry(nearShapes.size() == 1 ? nearShapes[0] : unionOf(nearShapes), tableReference_.get()).get()));
        // For a single box, comparing envelopes is enough. Two parts at opposite ends of the
        // longitudes have a common envelope that spans everything between them, so there the
        // shapes themselves must be compared.
        check(within->put_SpatialRel(nearShapes.size() == 1 ? SpatialEnvelopeIntersects : SpatialIntersects));
        filter = filter_.query<ISpatialFilter>()  // two spatial filters can't be combined, so one is resolved to ids
                     ? filterWithin(filter_.get(), idsOf(table_.get(), within.get()))
                     : CombineQueryFilters(filter_.get(), within.get());
    }
    Ref<ICursor> rows;
    check(table_->Search(filter.get(), rows.out()));
    if (!rows) fail(E_FAIL, "The features can't be read.");
    return rows;
}

// Stops at the first row. As a search with one box compares envelopes only, true doesn't prove
// that a shape touches the area.
bool FeatureSource::areNear(const Box2& area) const {
    Ref<IRow> row;
    return check(search(area)->NextRow(row.out())) == S_OK;
}

std::vector<Shape> FeatureSource::shapesOf(IRow* row) const {
    if (drawnField_ < 0) {
        Ref<IGeometry> geometry;
        check(queryAs<IFeature>(row)->get_Shape(geometry.out()));
        if (!geometry) return {};
        // Buffered before the projection, so the radius counts in units of the table, as it does
        // in search().
        if (buffer_ > 0) geometry = newGeometry(bufferOf(shapeOf(geometry.get()), buffer_), tableReference_.get());
        return {inTurnOf(image_.cells.extent(), shapeIn(geometry.get(), image_.reference.get()),
                         systemOf(image_.reference.get()))};
    }
    Variant value;
    check(row->get_Value(drawnField_, value.out()));
    if (value.empty()) return {};
    const auto blob = value.object<IBlobStream>();
    if (!blob) fail(E_FAIL, "A feature isn't drawn in its field of bytes.");
    const std::span<const uint8_t> bytes = bytesIn(*blob);
    std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    // The text may end with a zero byte, which the parser mustn't see. text only points into the
    // blob's bytes, so the blob has to live until the parsing is done.
    text = text.substr(0, text.find('\0'));
    const Json json = parseJson(text);
    std::vector<Shape> shapes;
    const auto add = [&](const Json& one) {
        Shape shape = shapeFromPlainJson(one, drawnKind_);
        // Pixel positions become map coordinates, with y counting downwards. With left 500, top
        // 200 and cells of 0.5, the point (10, 4) becomes (505, 198). The buffer comes after this
        // and therefore counts in units of the image.
        for (Coord& point : shape.points)
            point = {image_.cells.left + point.x * image_.cells.cellWidth,
                     image_.cells.top - point.y * image_.cells.cellHeight};
        shapes.push_back(buffer_ > 0 ? bufferOf(shape, buffer_) : std::move(shape));
    };
    const auto several = json.find("geometries");
    if (several != json.end() && several->is_array()) std::ranges::for_each(*several, add);
    else add(json);
    return shapes;
}

void FeatureSource::forEachFeature(const Box2& area,
                                   const std::function<void(IRow* row, int32_t value, Shape shape)>& take) const {
    const Ref<ICursor> rows = search(area);
    for (Ref<IRow> row; check(rows->NextRow(row.out())) == S_OK; row = nullptr)
        for (Shape& shape : shapesOf(row.get())) {
            // Skipped before the class is read, so that a row without a shape doesn't fail for
            // lack of a class.
            if (shape.isEmpty()) continue;
            Variant value(defaultValue_);
            // Overwrites the default, so an empty value in an existing field is an error and
            // doesn't fall back to it.
            if (valueField_ >= 0) check(row->get_Value(valueField_, value.out()));
            if (value.empty()) fail(E_FAIL, "A feature has no class.");
            take(row.get(), value.as<int32_t>(), std::move(shape));
        }
}

// Lower edges belong to an area, upper ones only at the end of the whole. If 0 to 20 is divided at
// 10, x = 10 belongs to the second area alone, and x = 20 belongs to it as well. The edges are
// compared exactly, so area and whole must hold the same number there.
bool belongsTo(const Box2& area, const Box2& whole, Coord place) {
    return place.x >= area.xMin && (place.x < area.xMax || (area.xMax == whole.xMax && place.x == area.xMax)) &&
           place.y >= area.yMin && (place.y < area.yMax || (area.yMax == whole.yMax && place.y == area.yMax));
}

std::vector<CentredFeature> centredFeatures(const Args& args, const Ref<IFeatureClass>& table, const ImagePlace& image,
                                            const Box2& whole, const Box2& area) {
    std::vector<CentredFeature> features;
    const FeatureSource source(args, table, image);
    std::optional<RowNames> names;
    const bool areNamed = labelFormatNamed(args.text("MetaDataFormat")).classes == ClassUse::named;
    // Names are read only if the format needs them and no field of class values is given;
    // otherwise the name stays empty and no row is left out for it.
    if (areNamed && args.number("ClassValueFieldIndex", -1) < 0) names.emplace(args, table);
    source.forEachFeature(area, [&](IRow* row, int32_t value, const Shape& shape) {
        const std::string name = names ? names->of(row) : "";
        if (names && name.empty()) return;
        const auto add = [&](Shape part) {
            CentredFeature one{value, name, std::move(part)};
            // The search finds a feature for each area that it touches. The test of the centre
            // assigns a part to one of adjoining areas, so it isn't exported twice.
            if (belongsTo(area, whole, one.centre())) features.push_back(std::move(one));
        };
        if (shape.kind == ShapeKind::point || shape.kind == ShapeKind::multipoint)
            for (const Coord& point : shape.points) add(pointShape(point));
        std::vector<Shape> parts = partsOf(shape);
        for (Shape& part : std::views::reverse(parts)) add(std::move(part));
    });
    return features;
}

}  // namespace vexa
