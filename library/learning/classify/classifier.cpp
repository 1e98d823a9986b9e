// Classifies features with a model: for each feature, or for each of its parts, a chip of the image is cut out around
// its centre, and the function says what the chip shows. Several chips go into one call: the function gets the first
// one as its raster, and all of them as the argument "rasters" of the dataset behind it.
#include <vexa/generation.h>

#include "command/args.h"
#include "command/commander.h"
#include "command/new_command.h"
#include "command/open_input.h"
#include "command/raster_sources.h"
#include "learning/classify/prepared_function.h"
#include "learning/tile_frame.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/text.h"
#include "platform/core/progress.h"
#include "platform/core/record.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/geometry/shape_algebra.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/memory_source.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/tables/objects.h"

#include <algorithm>

namespace vexa {
namespace {

// The command handler at the end opens the inputs and hands them, with an empty recordset, to a
// helper object, which needs both before it can start a Classification run. With a cursor of
// features, the run collects candidates and their chips side by side until a batch is full;
// without one, it gives a single window of the raster to the function directly. Both ways end in
// the same method, which calls the function and writes one record for each candidate, pairing them
// by position. A candidate, its chip, its answered row and its slice of the confidences therefore
// share one index. The records end in a target table or are returned as the recordset.
constexpr std::string_view classPrefix = "MultiLabel_", confidencePrefix = "Confidence_";

// What one output record is made for. Both references are null if a whole window is classified,
// and a null `feature` is how later steps recognize that case. Several candidates may share a
// feature, one for each of its parts.
struct Candidate {
    Ref<IRow> feature;
    Ref<IGeometry> part;
};

// The position in the list of fields is also the index of the field in the table, so the list must
// stay complete and in order.
struct OutputField {
    std::string name;
    vexaFieldType type = FieldString;
    bool hasHeights = false;  // whether a geometry field has z values
};

// A field without a geometry definition keeps `hasHeights` false.
std::vector<OutputField> fieldsOf(ITable* table) {
    Ref<IFields> fields;
    check(table->get_Fields(fields.out()));
    std::vector<OutputField> outputFields;
    for (const Ref<IField>& field : fieldsIn(fields.get())) {
        Ref<IGeometryDef> shapes;
        VARIANT_BOOL hasZ = VARIANT_FALSE;
        check(field->get_GeometryDef(shapes.out()));
        if (shapes) check(shapes->get_HasZ(&hasZ));
        outputFields.push_back({nameOf(field), typeOf(field), hasZ != VARIANT_FALSE});
    }
    return outputFields;
}

// No result means that there is no row or no such field, and lets the caller look elsewhere. An
// empty Variant means that the field is there but holds nothing, and callers treat it as an
// answer.
std::optional<Variant> valueIn(IRow* row, const std::string& field) {
    Ref<IFields> fields;
    int32_t place = -1;
    if (!row) return std::nullopt;
    check(row->get_Fields(fields.out())), check(fields->FindField(Bstr(field), &place));
    if (place < 0) return std::nullopt;
    Variant value;
    check(row->get_Value(place, value.out()));
    return value;
}

// Appends a number, or several numbers separated by ";".
void addNumbers(const Variant& value, std::vector<double>& numbers) {
    if (value.empty()) return;
    if (value.type() != VT_BSTR) return numbers.push_back(value.as<double>());
    const std::string text = value.text();
    // "0.25;0.5" gives 0.25 from characters 0 to 3, then 0.5 from 5 to 7. The end is limited to
    // the size of the text because `npos + 1` would wrap to 0 and start over forever. A separator
    // at the very end adds no number.
    for (size_t at = 0; at < text.size();) {
        const size_t end = std::min(text.find(';', at), text.size());
        numbers.push_back(Variant(text.substr(at, end - at)).as<double>());
        at = end + 1;
    }
}

// One run over one raster and one output table. It keeps chips and the prepared function raster
// from batch to batch, because setting them up again for each call would be wasted work.
class Classification {
public:
    Classification(const Args& args, const Ref<ITable>& output)
        : args_(args),
          raster_(args.object<IRaster>("Raster")),
          finder_(raster_),
          output_(output),
          fields_(fieldsOf(output.get())),
          label_(args.text("ClassLabelFieldName")),
          hasCaptions_(equalNoCase(args.text("SingleLabelFieldFound"), "Caption")) {
        if (label_.empty()) fail(E_INVALIDARG, "Nobody says which field gets the label.");
        check(raster_.query<IRasterProps>()->get_SpatialReference(reference_.out()));
        // A field "MultiLabel_Car" declares the class "Car". The order of these fields is the
        // order in which the function's confidences are read: the first number belongs to the
        // first such field.
        for (const OutputField& field : fields_)
            if (field.name.starts_with(classPrefix)) classes_.push_back(field.name.substr(classPrefix.size()));
        // The function may use either name for its threshold. With neither, the threshold stays 0
        // and any positive confidence counts.
        Variant threshold = finder_.argument("threshold");
        if (threshold.empty()) threshold = finder_.argument("score_threshold");
        if (!threshold.empty()) threshold_ = threshold.as<double>();
    }

    // Uses neither chips nor batches: the function reads from the raster itself. The one candidate
    // is empty, so geometry and attributes can only come from the answer, and an answer without
    // rows isn't an error.
    void wholeWindow() {
        const Box2 tile = requestedArea();
        const Ref<IRect> where = placeTile(raster_.get(), tile, args_.number("Width", 0), args_.number("Height", 0));
        classifyWindow(where.get(), raster_.get(), {Candidate{}});
    }

    // Features without a shape, outside of the area or over invalid pixels get no record, so there
    // may be fewer records than features. A feature with several parts may get several.
    void features(ICursor* cursor) {
        GridGeometry grid = gridOf(raster_.get());
        const bool isWhole = isAsTaken() || finder_.processesWholeImage(grid);
        const bool isFixed = finder_.number("CropSizeFixed", 1) == 1;
        const int32_t chipWidth = finder_.number("tx", 0), chipHeight = finder_.number("ty", 0);
        if (!isWhole && (chipWidth < 1 || chipHeight < 1))
            fail(E_INVALIDARG, "The function doesn't say how large a chip is.");
        // The chips of a batch share one window, which is taken from the first chip, so they must
        // have the same size. Chips that are fitted to their features differ in size and go one by
        // one. A whole image is a single chip, which can't stand for several features in one call.
        const auto batch = static_cast<size_t>(isWhole || !isFixed ? 1 : std::max(1, finder_.number("batch_size", 1)));
        const auto [dx, dy] = coordsOf(args_.object<IPnt>("Cellsize").get());
        // Chip sizes are counted in cells of this grid. With a requested cell size of 0.5, a chip
        // of 256 cells covers 128 map units, whatever the resolution of the raster. If either size
        // is 0, the raster's own cells are kept.
        if (dx > 0 && dy > 0) grid = GridGeometry::fitted(grid.extent(), dx, dy);
        const Shape area = polygonOf(args_.has("Extent") ? requestedArea() : grid.extent());
        const SpatialReference system = systemOf(reference_.get());
        // Points get a small polygon around them. The upper limit of 0.1 map units would be far too wide in degrees,
        // and would move the centre of a part that is clipped to the area.
        const double aroundPoint = std::min(0.1, std::min(grid.cellWidth, grid.cellHeight) / 2);

        std::vector<Candidate> candidates;
        // Keeps candidates and chips in step: the chip is stored at the index that the candidate
        // is about to get. A part that is rejected must therefore leave before either of them is
        // stored.
        const auto add = [&](const Ref<IRow>& row, const Ref<IGeometry>& part, const TileFrame& frame,
                             const Shape* outline) {
            if (!isWhole || chips_.empty()) {  // in whole-image mode the chip is the same for all features
                const Ref<IPixelBlock> chip = readTile(raster_.get(), frame, ResampleBilinear);
                const std::vector<Plane> planes = planesOf(chip.get());
                // The first band decides whether there is anything to see.
                if (!planes.at(0).mask.anyValid()) return;
                if (outline && finder_.number("BlackenAroundFeature", 0) == 1)
                    blackenAround(frame.inPixels(*outline), planes);
                show(candidates.size(), planes, grid);
            }
            candidates.push_back({row, part});
            // The list is emptied in the same step, so the next chip goes to place 0 again. With a
            // batch size of 4, ten parts make calls of 4, 4 and 2, the last one after the loop.
            if (candidates.size() == batch) classifyBatch(std::exchange(candidates, {}));
        };
        for (Ref<IRow> row; check(cursor->NextRow(row.out())) == S_OK; row = nullptr) {
            Ref<IGeometry> shape;
            if (const auto feature = row.query<IFeature>()) check(feature->get_Shape(shape.out()));
            if (!shape) continue;
            if (isWhole) {
                // The part is the complete shape in its own reference, neither clipped nor turned.
                // There is no outline, since blackening the surroundings of one feature would
                // spoil the chip for the others.
                add(row, copyOf(shape), {grid, 0, 0, grid.columns, grid.rows}, nullptr);
                continue;
            }
            // Clipping compares plain coordinates, so the shape must first be in the raster's
            // reference and in the same range of longitudes as the area. Otherwise a feature at
            // -170 would miss an image that has the same place at 190.
            const Shape own = shapeIn(shape.get(), reference_.get()), there = inTurnOf(extentOf(area), own, system);
            // Whether image and table count longitudes in different ranges, such as 0 to 360 and -180 to 180.
            const bool isTurned = extentOf(there).xMin != extentOf(own).xMin;
            for (const Shape& part : partsInside(area, there, aroundPoint)) {
                const Box2 box = extentOf(part);
                // Without a fixed size, the extent is rounded to whole cells: a length of 7 with
                // cells of 2 gives 3.5 + 0.5, so 4 cells. A tiny part still gets one cell, and a
                // large one is cut to `atMost`. The check above ensures that `atMost` is at least
                // 1, as `std::clamp` needs.
                const auto cells = [&](double length, double cell, int32_t atMost) {
                    return isFixed ? atMost
                                   : static_cast<int32_t>(std::clamp(length / cell + 0.5, 1.0, double(atMost)));
                };
                // The chip is cut where the image has the part, while the stored geometry is
                // turned back to longitudes from -180. The outline stays in the image's range
                // because it is drawn onto the chip.
                add(row, newGeometry(isTurned ? folded(part, system, -180) : part, reference_.get()),
                    TileFrame::frameAround(grid, box.centre(), cells(box.width(), grid.cellWidth, chipWidth),
                                           cells(box.height(), grid.cellHeight, chipHeight)),
                    &part);
            }
        }
        if (!candidates.empty()) classifyBatch(candidates);
    }

private:
    // Orthophotos, for example, only have their place on the map, even if the caller asks for images as they were taken.
    bool isAsTaken() const { return args_.flag("ImageSpace") && !systemOf(reference_.get()).isKnown(); }
    // Coordinates of an image as taken have no known reference, so they are used as they stand.
    // Others are converted to the raster's reference, which the constructor must have read before.
    Box2 requestedArea() const {
        const auto extent = args_.object<IEnvelope>("Extent");
        return isAsTaken() ? boxOf(extent.get()) : boxIn(extent.get(), reference_.get());
    }

    // The parts of a feature inside of the area: each outer ring by itself, without its holes.
    static std::vector<Shape> partsInside(const Shape& area, const Shape& shape, double aroundPoint) {
        // A point has no area that could be clipped or measured, so it becomes a small polygon
        // first. With cells of 0.5 it is widened by 0.1, with cells of 0.00001 by 0.000005.
        const bool isOfPoints = shape.kind == ShapeKind::point || shape.kind == ShapeKind::multipoint;
        const Shape wide = isOfPoints ? bufferOf(shape, aroundPoint) : shape;
        // Comparing extents is enough to skip the intersection, because the callers' area is a
        // rectangle. For an area of another form, a polygon could lie inside its extent and still
        // cross its border.
        const bool isInside = wide.kind == ShapeKind::polygon && extentOf(area).holds(extentOf(wide));
        const Shape cut = isInside ? wide : intersectionOf(wide, area);
        // Lines stay lines when they are clipped, and shapes outside leave nothing. Neither gives
        // a part.
        return cut.kind == ShapeKind::polygon ? partsOf(cut) : std::vector<Shape>();
    }

    // Copies a chip's pixels into a raster. The rasters are reused for the next batch.
    void show(size_t place, const std::vector<Plane>& planes, const GridGeometry& cells) {
        // The chip takes the origin of the whole grid and not its true place on the map. Chips of
        // the same size thus have equal grids, and one raster can show them one after the other.
        const GridGeometry grid{cells.left,       cells.top,       cells.cellWidth,
                                cells.cellHeight, planes[0].width, planes[0].height};
        // `place` is at most the number of chips, as they are added in order. A chip of another
        // size is dropped together with those behind it, and so is the function raster, which
        // still refers to the old ones.
        if (place == chips_.size() || !(chips_[place].pixels->shape()->grid == grid)) {
            chips_.resize(place);
            shownChips_ = {};
            // The raster opened here reads from this memory, and the chip holds on to both. Later
            // chips are shown by overwriting the pixels, without opening anything again.
            const auto pixels = std::make_shared<MemorySource>(SourceShape{
                grid, systemOf(reference_.get()), std::vector<SourceBand>(planes.size(), {planes[0].type})});
            const auto opened = create<IRasterDataset2>(classes::RasterDataset);
            check(opened->OpenFromFile(Bstr(nameOf(std::shared_ptr<const PixelSource>(pixels)))));
            chips_.push_back({pixels, rasterOf(opened.get(), false)});
        }
        // Bands count from 1, planes from 0. All bands were created with the type of the first
        // plane, so others are converted to it.
        for (size_t i = 0; i < planes.size(); ++i)
            convertPlane(planes[i], chips_[place].pixels->plane(static_cast<int32_t>(i) + 1));
    }

    void classifyBatch(const std::vector<Candidate>& batch) {
        // While the count stays the same, the chips' new pixels are enough and the function raster
        // is kept. It is made again for the smaller last batch, and after `show` has replaced a
        // chip, which sets the count to 0.
        if (shownChips_.count != batch.size()) {
            const auto arguments = create<IRasterFunctionArguments>(classes::RasterFunctionArguments);
            // The arguments are copied into a new set, so that adding the chips doesn't change the
            // function's own.
            if (finder_.arguments) {
                Ref<IStringArray> names;
                check(finder_.arguments->get_Names(names.out()));
                for (const std::string& name : valuesOf(names.get()))
                    check(arguments->PutValue(Bstr(name), finder_.argument(name)));
            }
            const Ref<IArray> chips = newArray();
            for (size_t i = 0; i < batch.size(); ++i) check(chips->Add(chips_[i].raster.get()));
            // These come after the copied arguments, so that the chips take the place of a raster
            // the function was set up with.
            check(arguments->PutValue(Bstr("Raster"), Variant(chips_[0].raster)));
            check(arguments->PutValue(Bstr("rasters"), Variant(chips)));
            const auto prepared = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
            check(prepared->Init(finder_.function.get(), arguments.get()));
            shownChips_ = {batch.size(), rasterOf(prepared.get(), false)};
        }
        const GridGeometry& grid = chips_[0].pixels->shape()->grid;
        // In pixels of a chip, not in map units. It holds for the complete batch because its chips
        // are equally large.
        const auto where = create<IRect2>(classes::DblRect);
        check(where->SetCoords(0, 0, grid.columns, grid.rows));
        classifyWindow(where.get(), shownChips_.chipRaster.get(), batch);
    }

    // Expects the answer's rows in the order of the batch; further rows get no record. `batch`
    // must not be empty.
    void classifyWindow(IRect* where, IRaster* raster, const std::vector<Candidate>& batch) {
        if (status_.IsCancelled()) fail(E_ABORT);  // a command has many features, and a model may be slow
        Ref<IUnknown> answer;
        check(finder_.function->Classify(where, raster, answer.out()));
        // No answer at all counts as nothing found, even for features.
        if (!answer) return;
        std::vector<Ref<IRow>> rows;
        const Ref<ICursor> cursor = rowsIn(answer);
        for (Ref<IRow> row; check(cursor->NextRow(row.out())) == S_OK; row = nullptr) rows.push_back(row);
        if (rows.size() < batch.size()) {
            if (!batch.front().feature) return;  // nothing found in this window
            fail(E_FAIL, "The function answered fewer rows than it got features.");
        }
        // The numbers of all rows, one after the other. With 3 classes, the second feature has the
        // numbers 3 to 5.
        std::vector<double> confidences;
        // Captions come without confidences. Together with fields for classes, they lead to the
        // failure below.
        if (!hasCaptions_)
            for (const auto& row : rows)
                if (const auto value = valueIn(row.get(), "Confidence")) addNumbers(*value, confidences);
        if (confidences.size() / batch.size() != classes_.size() && !classes_.empty())
            fail(E_FAIL, "The function answered another number of confidences than there are fields of classes.");

        Ref<ICursor> target;
        check(output_->Insert(target.out()));
        for (size_t i = 0; i < batch.size(); ++i) {
            Ref<IRow> record;
            check(output_->CreateRowBuffer(record.out()));
            const std::span<const double> featureConfidences =
                classes_.empty() ? std::span<const double>()
                                 : std::span(confidences).subspan(i * classes_.size(), classes_.size());
            // The table assigns object IDs itself.
            for (size_t field = 0; field < fields_.size(); ++field)
                if (fields_[field].type != FieldOID)
                    check(record->put_Value(static_cast<int32_t>(field),
                                            valueFor(fields_[field], batch[i], rows[i].get(), featureConfidences)));
            check(target->InsertRow(record.get(), nullptr));
        }
        // The caller counts the table's rows next, so buffered ones must have arrived, and errors
        // in writing them must show up here.
        check(target->Flush());
    }

    // The order of the cases decides who wins when names coincide: the function's label and single
    // confidence come before the feature's attributes, and the other fields of the answer come
    // last. Without a part, a geometry field falls through to the geometry that the function
    // answered.
    Variant valueFor(const OutputField& field, const Candidate& of, IRow* answer,
                     std::span<const double> confidences) const {
        if (field.type == FieldGeometry && of.part) return Variant(shapeFor(of.part.get(), field.hasHeights));
        if (equalNoCase(field.name, label_)) {
            // With confidences for classes, the label is derived from them and the answer's own
            // label isn't read. It may be an empty text if no class is above the threshold, which
            // isn't a failure.
            if (!confidences.empty()) return Variant(labelsAbove(confidences));
            const auto label = valueIn(answer, hasCaptions_ ? "Caption" : "Label");
            // For a window without a feature, a missing label is acceptable and leaves the field
            // empty.
            if (of.feature && (!label || label->empty())) fail(E_FAIL, "The function left a feature without a label.");
            return label.value_or(Variant());
        }
        if (!hasCaptions_ && confidences.empty() && equalNoCase(field.name, "confidence")) {
            std::vector<double> numbers;
            addNumbers(valueIn(answer, field.name).value_or(Variant()), numbers);
            return numbers.empty() ? Variant() : Variant(numbers[0]);
        }
        // A field that the feature has ends the search even if its value is empty, so empty
        // attributes stay empty.
        if (const auto value = valueIn(of.feature.get(), field.name)) return *value;
        // With a threshold of 0.5, a confidence of 0.7 for "Car" puts 0.7 into "Confidence_Car"
        // and 1 into "MultiLabel_Car". Exactly 0.5 gives 0.
        for (size_t i = 0; i < confidences.size(); ++i) {
            if (equalNoCase(field.name, std::string(confidencePrefix) + classes_[i])) return Variant(confidences[i]);
            if (equalNoCase(field.name, std::string(classPrefix) + classes_[i]))
                return Variant(int32_t{confidences[i] > threshold_});
        }
        return valueIn(answer, field.name).value_or(Variant());
    }
    // Confidences of 0.9, 0.2 and 0.6 for Car, Truck and Bus give "Car,Bus" with a threshold of
    // 0.5. `confidences` must not be longer than `classes_`.
    std::string labelsAbove(std::span<const double> confidences) const {
        std::string all;
        for (size_t i = 0; i < confidences.size(); ++i)
            if (confidences[i] > threshold_) all += (all.empty() ? "" : ",") + classes_[i];
        return all;
    }
    // A point table can't store the polygon that was classified, so it gets the centroid. If the
    // output isn't a feature class or doesn't tell its type, the part is passed on unchanged.
    Ref<IGeometry> shapeFor(IGeometry* part, bool hasHeights) const {
        vexaGeometryType type{};
        const auto features = output_.query<IFeatureClass>();
        if (!features || failed(features->get_ShapeType(&type)) || type != GeometryPoint) return Ref(part);
        Ref<ISpatialReference> reference;
        check(part->get_SpatialReference(reference.out()));
        Shape middle = pointShape(centroidOf(shapeIn(part, reference.get())));
        // The field demands z values, but the centroid is computed without one.
        if (hasHeights) middle.z = {0};
        return newGeometry(middle, reference.get());
    }

    // Members are initialized in this order, and `finder_` is made from `raster_`, so it must come
    // after it.
    const Args args_;
    const Ref<IRaster> raster_;
    const PreparedFunction finder_;
    const Ref<ITable> output_;
    const std::vector<OutputField> fields_;
    const std::string label_;
    const bool hasCaptions_;
    Ref<ISpatialReference> reference_;
    std::vector<std::string> classes_;  // class names, if the function returns a confidence for each class
    double threshold_ = 0;
    RasterStatusHelper status_;

    struct Chip {
        std::shared_ptr<MemorySource> pixels;
        Ref<IRaster> raster;
    };
    // Indexed by the place in the batch. May be longer than the current batch, since chips are
    // kept for later ones.
    std::vector<Chip> chips_;
    struct {
        size_t count = 0;
        Ref<IRaster> chipRaster;  // shows the function raster that was made for `count` chips
    } shownChips_;
};

// Both properties must be set before `Classify`. A recordset that was returned as the result no
// longer belongs to the helper, so the next call needs a new one.
class ObjectClassifierHelper final : public Object<ObjectClassifierHelper, IObjectClassifierHelper> {
public:
    static constexpr Guid clsid = classes::ObjectClassifierHelper;
    static constexpr auto className = "ObjectClassifierHelper";
    static constexpr bool raisesErrors = true;

    HRESULT putref_OutRecordset(IUnknown* rows) override { return keep(rows_, queryAs<IRecordSet>(rows)); }
    HRESULT Classify(VARIANT* result) override {
        if (!result) return E_POINTER;
        if (!rows_ || !parameters_) return E_PENDING;
        return guarded([&] {
            const Args args{Variant(parameters_)};
            Ref<ITable> output;
            check(rows_->get_Table(output.out()));
            Classification run(args.required("Raster"), output);
            // Only the presence of a cursor decides between features and a whole window.
            if (const auto cursor = args.object<ICursor>("Cursor")) run.features(cursor.get());
            else run.wholeWindow();
            int64_t count = 0;
            check(output->RowCount(nullptr, &count));
            // Nothing was written, so the result stays untouched and S_FALSE tells the caller.
            if (count == 0) return S_FALSE;
            // With a target table, the recordset is just a stopover: its rows are copied, and no
            // result is returned.
            if (const auto target = args.object<ITable>("OutputFeatureClass")) {
                CopyRows(rowsIn(rows_).get(), args.object<IPropertySet>("Attributes").get(), target.get());
                return S_OK;
            }
            return give(result, Variant(std::exchange(rows_, nullptr)));
        });
    }
    PROPERTY_OBJECT(IPropertySet, Parameters, parameters_);

private:
    Ref<IRecordSet> rows_;
    Ref<IPropertySet> parameters_;
};
REGISTER_CLASS(ObjectClassifierHelper);

// Translates the command's arguments into the properties that the helper reads. The caller's set
// is copied first, because opened objects replace the names in it.
HRESULT classify(const Args& args, Variant& result) {
    args.required("Raster").required("Extent");
    const Ref<IPropertySet> terms = copyOfValues(args.set());
    const auto put = [&](const char* name, const Variant& value) { setProperty(terms.get(), name, value); };
    put("Raster", Variant(rasterOf(openInput<IRasterDataset2>(args, "Raster", true).get(), args.flag("ImageSpace"))));
    if (args.has("Table")) put("OutputFeatureClass", Variant(openTable(args, "Table")));
    // Missing sizes become 0, which keeps the cells of the raster.
    put("Cellsize", Variant(newPnt(args.number("DX", 0.0), args.number("DY", 0.0))));
    if (args.has("Features")) {
        const std::string where = args.text("WhereClause");
        // Demanding a condition keeps a forgotten one from running the model on the entire table.
        if (where.empty()) fail(E_INVALIDARG, "The command needs \"WhereClause\" to choose features.");
        Ref<ICursor> cursor;
        check(openTable(args, "Features")->Search(newQueryFilter(where).get(), cursor.out()));
        put("Cursor", Variant(cursor));
    }
    const auto rows = create<IRecordSetInit>(classes::RecordSet);
    check(rows->CreateTable(args.required("OutRecordsetFields").object<IFields>("OutRecordsetFields").get()));
    const auto classifier = create<IObjectClassifierHelper>(classes::ObjectClassifierHelper);
    check(classifier->putref_Parameters(terms.get()));
    check(classifier->putref_OutRecordset(rows.get()));
    return check(classifier->Classify(result.out()));
}
// "Cursor", "Cellsize" and "OutputFeatureClass" aren't listed because the handler derives them
// from "Features", "DX" and "DY", and "Table".
CommandHandler classifying{"Classify", &classify,
                           "Raster Extent OutRecordsetFields [ImageSpace:flag Table Attributes DX:number DY:number "
                           "Features WhereClause:text Width:number Height:number ClassLabelFieldName:text "
                           "SingleLabelFieldFound:text]"};

}  // namespace
}  // namespace vexa
