/*
 * Turns a search into a sequence of commands, opening a raster only when the commands of the
 * previous one are used up. Both startRun and Next go through findTiles, which calls cut for a new
 * raster; cut refills run_, windows_ and chosenFeatures_, and nextIndex_ walks through the list
 * that size counts. A command carries either one tile or a clause with the ids of some features.
 * Next ends a run when ofCaller_ of the next raster differs from stays, so the caller has to call
 * startRun before it can go on.
 */
#include "learning/classify/table_commands.h"

#include "command/new_command.h"
#include "command/raster_sources.h"
#include "learning/tile_frame.h"
#include "platform/com/give.h"
#include "platform/com/numbers.h"
#include "platform/core/messages.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/reference_questions.h"
#include "platform/geometry/shape_algebra.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/tables/connection.h"
#include "platform/tables/objects.h"

#include <algorithm>

namespace vexa {
namespace {

// The number of chips for a feature: one for each outer ring.
size_t chipsOf(const Ref<IRow>& row) {
    Ref<IGeometry> geometry;
    if (const auto feature = row.query<IFeature>()) check(feature->get_Shape(geometry.out()));
    const Shape shape = shapeOf(geometry.get());
    // A polygon without parts still counts as one chip, as does a row of another kind, so each row
    // brings its command closer to the limit.
    return shape.kind == ShapeKind::polygon ? std::max<size_t>(partsOf(shape).size(), 1) : 1;
}

// The area in the longitude range of the table, which may begin at -180 or at 0. An area that crosses its end becomes
// two parts.
Ref<IGeometry> areaInLongitudesOf(ITable* features, const Ref<IEnvelope>& area) {
    Ref<IFields> fields;
    check(features->get_Fields(fields.out()));
    const Ref<ISpatialReference> own = newReference(schemaOf(fields.get()).reference);
    const double half = 180 / systemOf(own.get()).degreesPerUnit();
    std::vector<Shape> boxes;
    for (const Box2& box : boxesIn(area.get(), own.get(), {-half, 0, 2 * half, 0})) boxes.push_back(polygonOf(box));
    return boxes.size() > 1 ? newGeometry(unionOf(boxes), own.get()) : area.query<IGeometry>();
}

}  // namespace

// Only keeps the inputs and rewinds the iterator; no raster is divided before the first startRun
// or Next. The search is held by reference, so it must outlive this object.
TableCommands::TableCommands(const Search& search, const Ref<IUnknown>& raster)
    : search_(search),
      raster_(raster),
      rasters_(PreparedFunction(raster).rasters),
      wakes_(property(search.options.get(), "_UseGPU_", false)) {
    if (!rasters_) return;
    VARIANT_BOOL inImageSpace = VARIANT_FALSE;
    check(rasters_->get_InImageSpace(&inImageSpace));
    check(rasters_->get_Count(&count));
    check(rasters_->Reset());
    inImageSpace_ = inImageSpace;
}

// Looks ahead without using up a command: findTiles may open the next raster, which updates
// ofCaller_, and the run takes its kind from there.
bool TableCommands::startRun() {
    if (!findTiles()) return false;
    stays = ofCaller_;
    return true;
}

HRESULT TableCommands::Next(IRasterCommand** command) {
    return guarded(command, [&] {
        // At the end, the exchange lets the command without work out once at most, and the call
        // after it gets S_FALSE. The id of that command has no entry in attributes_.
        if (!findTiles())
            return std::exchange(wakes_, false) ? give(command, newCommand("NoOp", ++id_, Variant(newPropertySet())))
                                                : S_FALSE;
        // Nothing is consumed here, so the same tile is handed out first once startRun has set
        // stays anew.
        if (ofCaller_ != stays) return S_FALSE;
        // Ids begin at 1 and go on across rasters. The entry is made before the command leaves,
        // and is null if the raster has no attributes.
        attributes_[++id_] = ofRaster_;
        const size_t at = nextIndex_++;
        if (!search_.features) return give(command, newTileCommand(run_, windows_[at], id_));
        const Ref<IPropertySet> argument = copyOfValues(run_.commonArguments.get());
        setProperty(argument.get(), "WhereClause", Variant(chosenFeatures_[at].clause));
        setProperty(argument.get(), "Extent", chosenFeatures_[at].extent);
        return give(command, newCommand(run_.command, id_, Variant(argument)));
    });
}

// Extraction makes this work once per id: a second call gets nothing. A known command whose raster
// has no attributes yields a null reference, which isn't the same as nothing.
std::optional<Ref<IPropertySet>> TableCommands::takeAttributes(int32_t id) {
    const auto found = attributes_.extract(id);
    return found ? std::optional(found.mapped()) : std::nullopt;
}

bool TableCommands::findTiles() {
    // A loop, since a raster without matching features has a size of 0 and is passed over at once.
    // Before the first raster both sides are 0 too, which is what opens it.
    while (nextIndex_ == size()) {
        Ref<IUnknown> raster = std::exchange(raster_, nullptr);
        ofRaster_ = nullptr;
        if (rasters_) {
            Ref<IRaster> next;
            raster = nullptr;
            const HRESULT result = rasters_->Next(ofRaster_.out(), next.out());
            if (check(result, "The next of the function's rasters can't be had.") == S_OK) raster = next;
            else rasters_ = nullptr;
        }
        if (!raster) return false;
        cut(raster);
        ++openedCount;
    }
    return true;
}

void TableCommands::cut(const Ref<IUnknown>& object) {
    const PreparedFunction finder(object);
    source_.emplace(finder.dataset.query<IRasterDataset>());
    ofCaller_ = source_->stays;
    const Ref<IRaster> raster = rasterOf(finder.dataset.get(), inImageSpace_);
    run_ = {};
    nextIndex_ = 0;
    windows_.clear();
    chosenFeatures_.clear();
    run_.command = search_.classifies() ? "Classify" : "GenerateTable";
    check(raster.query<IRasterProps>()->get_SpatialReference(run_.reference.out()));
    // A reference, so that the steps below see the cell size that applyEnvironment may set. That
    // call has to precede setTileSize, which asks by the grid whether the image is processed as a
    // whole.
    const GridGeometry& cells = run_.tiles.cells = gridOf(raster.get());
    Ref<ISpatialReference> place = run_.reference;
    if (inImageSpace_) {
        const Ref<IRasterInfo> info = infoInSpace(finder.dataset, raster.get());
        check(info->get_SpatialReference(place.out()));
        if (!search_.features) setRasterAttribute("RasterInfo", Variant(info));
    }
    const Ref<IEnvelope> extent = applyEnvironment();
    setTileSize(finder);

    std::vector<CellWindow> parts{{0, 0, cells.columns, cells.rows}};
    if (extent) parts = windowsIn(extent.get(), place.get(), cells, CellRounding::nearest);
    // Tiles are clipped to the part: one that spans columns 512 to 1023 keeps 488 of them if the
    // part ends with column 999.
    for (const CellWindow& part : parts)
        for (const TilePlace& at : TileGrid::placesIn(run_.tiles.window(cells.extentOf(part))))
            windows_.push_back(run_.tiles.cellsOf(at).intersection(part));
    // An empty area is an error for a single raster only; with an iterator, findTiles goes on to
    // the next.
    if (windows_.empty() && !rasters_) fail(E_FAIL, "The raster has no pixels in this area.");

    run_.commonArguments = commonArguments();
    if (search_.classifies() && search_.features)
        for (const CellWindow& part : parts) choose(finder, part, place.get());
}

// Gives the raster the environment's cell size, which is in map units. Returns the searched area; null: all.
Ref<IEnvelope> TableCommands::applyEnvironment() {
    Ref<IEnvelope> extent = search_.extent;
    if (!search_.environment) return extent;
    Ref<IPnt> size;
    if (!extent) check(search_.environment->get_Extent(extent.out()));
    check(search_.environment->get_CellSize(size.out()));
    auto [width, height] = coordsOf(size.get());
    if (extent) ProjectCellSize(extent.get(), run_.reference.get(), width, height);
    GridGeometry& cells = run_.tiles.cells;
    if (width > 0 && height > 0 && !inImageSpace_) cells = GridGeometry::fitted(cells.extent(), width, height);
    return extent;
}

void TableCommands::setTileSize(const PreparedFunction& finder) {
    TileGrid& tiles = run_.tiles;
    const bool isWhole = finder.processesWholeImage(tiles.cells);
    tiles.width = isWhole ? tiles.cells.columns : finder.number("tx", 512);
    tiles.height = isWhole ? tiles.cells.rows : finder.number("ty", 512);
    constexpr auto noTiles = static_cast<HRESULT>(0x800482C8);
    if (tiles.width < 1 || tiles.height < 1) fail(noTiles, errorMessage(noTiles));
}

Ref<IPropertySet> TableCommands::commonArguments() const {
    const Ref<IPropertySet> commonSet = newPropertySet();
    const auto put = [&](const char* name, const Variant& value) { setProperty(commonSet.get(), name, value); };
    put("Raster", source_->value);
    put("ImageSpace", inImageSpace_);
    passOn(search_.options.get(), commonSet.get());
    if (!search_.classifies()) return commonSet;
    for (const char* name : {"ClassLabelFieldName", "SingleLabelFieldFound"})
        if (const Variant value = property(search_.options.get(), name); !value.empty()) put(name, value);
    Ref<IFields> fields;
    check(search_.output->get_Fields(fields.out()));
    put("OutRecordsetFields", Variant(fields));
    return commonSet;
}

// Selects the features that this part of the raster shows, and divides them among commands.
void TableCommands::choose(const PreparedFunction& finder, const CellWindow& part, ISpatialReference* place) {
    const TableSource features(search_.features);
    // If the table ties the work to the calling thread, this holds for the raster's commands as a
    // whole, as ofCaller_ isn't kept per command.
    ofCaller_ = ofCaller_ || features.stays;
    const GridGeometry& cells = run_.tiles.cells;
    const Box2 area = cells.extentOf(part);
    const auto put = [&](const char* name, const Variant& value) {
        setProperty(run_.commonArguments.get(), name, value);
    };
    put("Features", features.value);
    const Variant extent(newEnvelope(area, run_.reference.get()));
    put("DX", cells.cellWidth);
    put("DY", cells.cellHeight);
    const auto areaFilter = create<ISpatialFilter>(classes::SpatialFilter);
    // The filter takes the area in the system of the place, while the Extent argument keeps the
    // run's reference; the two can differ in image space.
    check(areaFilter->putref_Geometry(areaInLongitudesOf(search_.features.get(), newEnvelope(area, place)).get()));
    check(areaFilter->put_SpatialRel(SpatialIntersects));
    const auto wanted = property(search_.options.get(), "FeatureFilter").object<IQueryFilter>();
    ITable* const table = search_.features.get();
    // Two spatial filters can't be combined, so one is resolved to ids.
    const Ref<IQueryFilter> combinedFilter = wanted.query<ISpatialFilter>()
                                                 ? filterWithin(areaFilter.get(), idsOf(table, wanted.get()))
                                                 : CombineQueryFilters(areaFilter.get(), wanted.get());
    const SearchedImage image(finder, table);
    // Has to precede fieldsOfRows, which leaves out the fields named after attributes of the
    // raster, SourceOID among them.
    if (image.id >= 0) setRasterAttribute("SourceOID", Variant(in32Bits(image.id)));
    put("OutRecordsetFields", Variant(fieldsOfRows()));

    Bstr idName;
    Ref<ICursor> rows;
    check(table->get_OIDFieldName(idName.out())), check(table->Search(combinedFilter.get(), rows.out()));
    const size_t firstNew = chosenFeatures_.size();
    // With the default batch size of 4, the limit is 20 chips; the clamp keeps it between 5 and
    // 5000.
    const auto maxChips = static_cast<size_t>(5 * std::clamp(finder.number("batch_size", 4), 1, 1000));
    // Starting full makes the first row open a new clause instead of extending one from an earlier
    // part, which is closed already.
    size_t chips = maxChips;  // number of chips in the last command's clause
    for (Ref<IRow> row; check(rows->NextRow(row.out())) == S_OK; row = nullptr) {
        int64_t id = 0;
        check(row->get_OID(&id));
        if (image.isFeature && id != image.id) continue;
        // The test comes before the row is added, so a feature is never split: at 19 chips of 20,
        // one with 3 rings still joins and makes 22.
        const bool isFull = chips >= maxChips;
        if (isFull) {
            chosenFeatures_.push_back({"", extent});
            chips = 0;
        }
        // For the ids 3 and 8, the text after the quoted name grows to IN (3, 8 and gets its
        // closing bracket once the rows are read.
        chosenFeatures_.back().clause += (isFull ? quotedName(idName.str()) + " IN (" : ", ") + std::to_string(id);
        chips += chipsOf(row);
    }
    for (size_t i = firstNew; i < chosenFeatures_.size(); ++i) chosenFeatures_[i].clause += ")";
}

// Copies the property set first, as it may belong to the host.
void TableCommands::setRasterAttribute(const char* name, const Variant& value) {
    ofRaster_ = copyOfValues(ofRaster_.get());
    setProperty(ofRaster_.get(), name, value);
}

// The output fields without those that are filled with attributes of the image: a feature's field of the same name must
// not override them.
Ref<IFields> TableCommands::fieldsOfRows() const {
    Ref<IFields> all;
    check(search_.output->get_Fields(all.out()));
    if (!ofRaster_) return all;
    const auto keptFields = create<IFieldsEdit>(classes::Fields);
    for (const Ref<IField>& field : fieldsIn(all.get())) {
        const std::string name = nameOf(field);
        const vexaFieldType type = typeOf(field);
        const bool isOfImage =
            equalNoCase(name, "IShape") || equalNoCase(name, "ImageURI") || !property(ofRaster_.get(), name).empty();
        if (type == FieldGeometry || type == FieldOID || !isOfImage) check(keptFields->AddField(field.get()));
    }
    return keptFields;
}

}  // namespace vexa
