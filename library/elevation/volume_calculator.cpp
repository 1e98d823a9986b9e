/*
 * Computes the volumes by which a surface lies above and below a plane, a surface spanned by a
 * zone's boundary or a second surface, and returns them as JSON in metres. Inputs are first opened
 * into pixel sources with their units. A zone is then projected to the surface's reference and
 * measured by volumeOf, while two surfaces are compared cell by cell by cutAndFill. Both ways end
 * in resultOf, which turns sums over cells into volumes. If a dataset for the differences is
 * given, its corner must be known before the grid is laid out, since blocks are written to it
 * while the sums are being made.
 */
#include <vexa/table.h>

#include "elevation/zone_volume.h"
#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/numbers.h"
#include "platform/com/variant.h"
#include "platform/core/json.h"
#include "platform/geometry/projection.h"
#include "platform/geometry/reference_questions.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/value_scale.h"

#include <vexa/persist.h>

#include <nlohmann/json.hpp>

namespace vexa {
namespace {

// A surface with its units: metres per horizontal unit and per unit of height.
struct Surface {
    // The scale of the values is read from the object as it was given, before a dataset is
    // replaced by its raster. The pixels then deliver true values, so later code needs to consider
    // only units.
    explicit Surface(const Variant& given) : object(openedInput(given)) {
        const ValueScale scale = scaleOf(object);
        if (object.query<IRasterDataset>()) object = rasterBehind(Variant(object));
        try {
            pixels = trueValues(pixelsOf(object.get()), scale);
        } catch (const Failure& failure) {
            // Whatever code the failure had, a surface without usable pixels is reported as an
            // invalid argument. The text is kept. Errors while cells are read later don't pass
            // here and keep their own code.
            fail(E_INVALIDARG, failure.text());
        }
        const SpatialReference reference = this->reference();
        // For geographic or unknown references the unit stays 1. Areas are then in squares of the
        // reference's own unit, for example square degrees.
        if (reference.isProjected()) unit = reference.unitFactor();
        tellsHeightUnit = reference.verticalCode() != 0;
        if (tellsHeightUnit) heightUnit = reference.verticalUnitFactor();
    }
    const SpatialReference& reference() const { return pixels.source->shape()->reference; }

    Ref<IUnknown> object;
    SourceBands pixels;
    double unit = 1, heightUnit = 1;
    // Separates heights known to be in metres from heights of unknown unit, as heightUnit is 1 in
    // both cases. otherSurface converts only if both surfaces tell their unit.
    bool tellsHeightUnit = false;
};

// Writes the differences into an existing dataset with the same cell size. Cells without a difference keep their value,
// which may come from another zone. Differences beyond the dataset are left out.
class Output {
public:
    explicit Output(IRasterDataset* dataset) {
        const auto full = queryAs<IRasterDataset2>(dataset);
        if (!full) fail(E_INVALIDARG, "The differences can't be written into this dataset.");
        check(full->CreateFullRaster(raster_.out()));
        outputGrid_ = pixelsOf(raster_.get()).source->shape()->grid;
    }
    // Grids for differences must start from this corner, so that their cells coincide with those
    // of the dataset and write() can round to whole cells.
    Coord corner() const { return {outputGrid_.left, outputGrid_.top}; }

    // The plane holds some rows of the grid, and `row` is the grid row of its first one.
    void write(const GridGeometry& grid, int32_t row, const Plane& differences) const {
        // The comparison is relative. A deviation of 1e-6 shifts the last of 10000 cells by only a
        // hundredth of a cell.
        if (std::abs(grid.cellWidth / outputGrid_.cellWidth - 1) > 1e-6 ||
            std::abs(grid.cellHeight / outputGrid_.cellHeight - 1) > 1e-6)
            fail(E_INVALIDARG, "The dataset for the differences has cells of another size.");
        // The position is a whole number of cells except for rounding errors, which llround
        // removes. If the grid begins 10 cells right of and 5 below the dataset's corner, row 3 of
        // the grid is row 8 of the dataset.
        const Coord first = outputGrid_.cellsAt({grid.left, grid.top});
        const CellWindow differenceCells{std::llround(first.x), std::llround(first.y) + row, differences.width,
                                         differences.height},
            inside = differenceCells.intersection({0, 0, outputGrid_.columns, outputGrid_.rows});
        if (inside.isEmpty()) return;
        const Ref<IPnt> corner = newPnt(static_cast<double>(inside.column), static_cast<double>(inside.row));
        const Ref<IPixelBlock> block =
            newPixelBlock({1, static_cast<int32_t>(inside.columns), static_cast<int32_t>(inside.rows), PT_F32});
        // The present values are read first, because the whole block is written back. Without
        // this, cells that have no difference would lose what an earlier zone left there.
        check(raster_->Read(corner.get(), block.get()));
        const auto outputValues = planeOf(block.get(), 0).as<float>(), newValues = differences.as<float>();
        for (int32_t y = 0; y < outputValues.height; ++y)
            for (int32_t x = 0; x < outputValues.width; ++x) {
                // Skips the part of the plane that lies outside the dataset. If the plane begins
                // at column -3, inside.column is 0 and x = 0 takes the value at column 3 of the
                // plane.
                const size_t from = newValues.index(x + static_cast<int32_t>(inside.column - differenceCells.column),
                                                    y + static_cast<int32_t>(inside.row - differenceCells.row));
                if (!newValues.mask.isValid(from)) continue;
                outputValues.at(x, y) = newValues.pixels[from];
                // The cell may have been without a value until now, so its mask must be set along
                // with the pixel.
                outputValues.mask.set(outputValues.index(x, y));
            }
        check(raster_.query<IRasterEdit>()->Write(corner.get(), block.get()));
    }

private:
    Ref<IRaster> raster_;
    GridGeometry outputGrid_;
};

// Only the cell size of the grid is used. The area must already be in square metres, whereas sums
// and heights are still in the surface's units. Fill sums are negative and stay so in the result.
Json resultOf(const Surface& surface, const GridGeometry& grid, double area, const CutFill& sums, double lowest,
              double highest, double mean) {
    // The horizontal unit counts twice, the vertical one once. With cells of 1 x 1 foot and
    // heights in metres, a sum of 1000 gives 1000 * 0.3048 * 0.3048 = 92.9 cubic metres.
    const double cell = surface.unit * surface.unit * grid.cellWidth * grid.cellHeight,
                 volume = cell * surface.heightUnit;
    // The marker for an undefined height must not be scaled, or it would look like an ordinary
    // height.
    const auto height = [&](double z) { return IsUndefinedElevation(z) ? z : z * surface.heightUnit; };
    return {{"area", area},
            {"cut", sums.cutSum * volume},
            {"fill", sums.fillSum * volume},
            {"cutCellCount", sums.cutCells},
            {"fillCellCount", sums.fillCells},
            {"minz", height(lowest)},
            {"maxz", height(highest)},
            {"meanz", height(mean)}};
}

// Cell sizes count only if both are positive. Otherwise the surface's own cell size is used in
// both directions.
struct Request {
    double cellWidth, cellHeight, height;
    int32_t reference;
};

// Projects a zone to longitudes that are centred on the surface, so that a zone across the date line isn't divided.
Shape zoneOver(const GridGeometry& surface, const SpatialReference& system, IGeometry* zone) {
    if (!system.isGeographic()) return shapeIn(zone, system);
    ReferenceState reference(system);
    // The range of longitudes begins half a turn west of the surface's centre. For a surface
    // around 170 degrees it runs from -10 to 350, so a zone from 170 to -170 becomes one piece
    // from 170 to 190.
    reference.leftLongitude = surface.extent().centre().x * system.degreesPerUnit() - 180;
    return folded(shapeIn(zone, newReference(reference).get()), system, reference.leftLongitude);
}

Json zoneResult(const Surface& surface, IUnknown* given, const Request& request, const Output* output) {
    const auto geometry = queryAs<IGeometry>(given);
    if (!geometry) fail(E_INVALIDARG, "A zone is neither a polygon nor an envelope.");
    const GridGeometry& surfaceGrid = surface.pixels.source->shape()->grid;
    const Shape zone = zoneOver(surfaceGrid, surface.reference(), geometry.get());
    // Points outside the domain of a projection can become infinite or NaN. This is checked before
    // any grid is derived from the zone's extent.
    if (!std::ranges::all_of(zone.points, [](Coord p) { return std::isfinite(p.x) && std::isfinite(p.y); }))
        fail(E_FAIL, "The zone can't be brought into the reference of the surface.");
    const bool sized = request.cellWidth > 0 && request.cellHeight > 0;
    VolumeOptions options{sized ? request.cellWidth : surfaceGrid.cellWidth,
                          sized ? request.cellHeight : surfaceGrid.cellHeight,
                          request.reference,
                          request.height,
                          {}};
    TakeDifferences take;
    if (output) {
        // Without this corner the grid could lie between the dataset's cells, and the values would
        // be written up to half a cell away from their place.
        options.corner = output->corner();
        take = [&](const GridGeometry& grid, int32_t row, const Plane& differences) {
            output->write(grid, row, differences);
        };
    }
    const ZoneVolume volume = volumeOf(surface.pixels, zone, options, take);
    // This grid only carries the cell size to resultOf; its position and its single cell have no
    // meaning.
    return resultOf(surface, {0, 0, options.cellWidth, options.cellHeight, 1, 1},
                    volume.area * surface.unit * surface.unit, volume.differences, volume.minHeight, volume.maxHeight,
                    volume.meanHeight);
}

// The second surface, projected to the reference of the first one and converted to its unit of height.
Surface otherSurface(const Variant& given, const Surface& surface) {
    Surface converted(given);
    const SpatialReference reference = surface.reference();
    // Multiplies the second surface's heights so that they are in the first one's unit. If the
    // second is in feet and the first in metres, the factor is 0.3048 and 328.08 becomes 100. If
    // either unit is unknown, heights are compared as they are.
    const ValueScale units{
        surface.tellsHeightUnit && converted.tellsHeightUnit ? converted.heightUnit / surface.heightUnit : 1, 0};
    // If a reference is unknown, both surfaces are taken to share their coordinates. A difference
    // in the vertical part alone needs no projection, as the factor above deals with it.
    if (!reference.isKnown() || !converted.reference().isKnown() ||
        reference.sameAs(converted.reference(), SpatialReference::exceptHeights)) {
        converted.pixels = trueValues(converted.pixels, units);
        return converted;
    }
    Ref<IClone> copy;
    const auto cloning = converted.object.query<IClone>();
    if (!cloning) fail(E_INVALIDARG, "The second surface lies in another reference.");
    // The new reference is set on a copy, so that the caller's raster keeps its own.
    check(cloning->Clone(copy.out()));
    check(copy.query<IRasterProps>()->put_SpatialReference(newReference(reference).get()));
    // Opened again to get pixels in the new reference. The factor still comes from the surface as
    // it was given, because the copy now has the first surface's reference.
    Surface moved{Variant(copy)};
    moved.pixels = trueValues(moved.pixels, units);
    return moved;
}

Json differenceOf(const Surface& surface, const Surface& other, const Request& request, const Output* output) {
    const GridGeometry &surfaceGrid = surface.pixels.source->shape()->grid,
                       &otherGrid = other.pixels.source->shape()->grid;
    const bool sized = request.cellWidth > 0 && request.cellHeight > 0;
    const Box2 common = surfaceGrid.extent().intersection(otherGrid.extent());
    if (common.isEmpty()) fail(E_INVALIDARG, "The surfaces don't overlap.");
    // Covers only the ground that both surfaces share. The first one decides the cell size if none
    // is requested.
    const GridGeometry grid = cellsOver(common, sized ? request.cellWidth : surfaceGrid.cellWidth,
                                        sized ? request.cellHeight : surfaceGrid.cellHeight,
                                        output ? std::optional(output->corner()) : std::nullopt);
    std::function<void(int32_t, const Plane&)> take;
    if (output) take = [&](int32_t row, const Plane& differences) { output->write(grid, row, differences); };
    const CutFill sums = cutAndFill(grid, heightsOf(surface.pixels), heightsOf(other.pixels), take);
    // The area is that of the counted cells, not of the common extent.
    const double area =
        static_cast<double>(sums.cells) * surface.unit * surface.unit * grid.cellWidth * grid.cellHeight;
    // No zone was measured here, so the requested height stands in for the lowest, highest and
    // mean height.
    return resultOf(surface, grid, area, sums, request.height, request.height, request.height);
}

Ref<IGeometry> polygonOf(const Ref<IJSONObject>& json) {
    Ref<IGeometry> polygon;
    check(create<IGeometryJSONConverter>(classes::GeometryJSONConverter)
              ->ReadGeometry(json.get(), GeometryPolygon, nullptr, polygon.out()));
    return polygon;
}

// Calls work(zone, id) for each zone; the id is 0 for zones that aren't features.
void forEachZone(const Variant& given, const std::function<void(IUnknown*, int64_t)>& work) {
    // `zones` is replaced by whatever may lead to a table, while `object` stays as given for the
    // later attempts with JSON and geometries.
    Ref<IUnknown> object = given.object(), zones = object;
    Ref<IQueryFilter> filter;
    if (given.type() == VT_BSTR) {
        const auto name = create<IName>(classes::TableName);
        check(name->put_NameString(given.get().text));
        zones = name;
    } else if (const auto list = object.query<IArray>()) {
        // The array holds a table and, optionally, a filter. If the second element is missing or
        // isn't a filter, all rows are searched.
        int32_t count = 0;
        Ref<IUnknown> second;
        check(list->get_Count(&count));
        if (count > 0) check(list->get_Element(0, zones.out()));
        if (count > 1) check(list->get_Element(1, second.out()));
        filter = second.query<IQueryFilter>();
    }
    if (zones) zones = openedInput(Variant(zones));
    if (const auto features = zones.query<IFeatureClass>()) {
        Ref<ICursor> cursor;
        check(features->Search(filter.get(), cursor.out()));
        // The cursor's end is a success code other than S_OK, so it ends the loop, whereas check()
        // throws on errors.
        for (Ref<IRow> row; check(cursor->NextRow(row.out())) == S_OK;) {
            int64_t id = 0;
            Ref<IGeometry> shape;
            check(row->get_OID(&id));
            // The shape stays null for a row that isn't a feature, and the work is still called
            // with it.
            if (const auto feature = row.query<IFeature>()) check(feature->get_Shape(shape.out()));
            work(shape.get(), in32Bits(id));
        }
        return;
    }
    if (const auto json = object.query<IJSONObject>()) return work(polygonOf(json).get(), 0);
    if (const auto list = object.query<IJSONArray>()) {
        if (jsonOf(list.get()).empty()) fail(E_INVALIDARG, "There are no zones.");
        for (const Json& json : jsonOf(list.get())) work(polygonOf(newJsonObject(json)).get(), 0);
        return;
    }
    const auto shapes = object.query<IGeometryArray>();
    // Anything else is passed on as a single zone; zoneResult rejects it if it isn't a geometry.
    if (!shapes) return work(object.get(), 0);
    int32_t count = 0;
    check(shapes->get_Count(&count));
    if (count < 1) fail(E_INVALIDARG, "There are no zones.");
    for (int32_t i = 0; i < count; ++i) {
        Ref<IGeometry> shape;
        check(shapes->get_Element(i, shape.out()));
        work(shape.get(), 0);
    }
}

class VolumeCalculator final : public Object<VolumeCalculator, IVolumeCalculator> {
public:
    static constexpr Guid clsid = classes::VolumeCalculator;
    static constexpr auto className = "VolumeCalculator";

    HRESULT CalculateVolume(IUnknown* zone, VARIANT surface, double cellWidth, double cellHeight, double height,
                            int32_t reference, IJSONObject** result) override {
        if (!result) return E_POINTER;
        return guarded([&] {
            // The temporary surface lives until the statement ends, so zoneResult can safely take
            // it by reference.
            return give(result, newJsonObject(zoneResult(Surface(Variant(surface)), zone,
                                                         {cellWidth, cellHeight, height, reference}, nullptr)));
        });
    }
    HRESULT CalculateZonalVolumes(VARIANT zones, VARIANT surface, double cellWidth, double cellHeight, double height,
                                  int32_t reference, IJSONArray** results) override {
        // The two methods take surface and zones in opposite order, hence the exchange.
        return CalculateVolumes(surface, zones, cellWidth, cellHeight, height, reference, nullptr, results);
    }
    HRESULT CalculateVolumes(VARIANT given, VARIANT zones, double cellWidth, double cellHeight, double height,
                             int32_t reference, IRasterDataset* output, IJSONArray** results) override {
        if (!results) return E_POINTER;
        return guarded([&] {
            const Surface surface{Variant(given)};
            const Request request{cellWidth, cellHeight, height, reference};
            const std::optional<Output> target = output ? std::optional<Output>(std::in_place, output) : std::nullopt;
            const Output* const outputTarget = target ? &*target : nullptr;
            Json zoneResults = Json::array();
            // In this mode the argument for the zones is the second surface, and the result has a
            // single element.
            if (reference == VolumeOtherSurface) {
                zoneResults.push_back(
                    differenceOf(surface, otherSurface(Variant(zones), surface), request, outputTarget));
            } else {
                // The zones share one dataset. Where they overlap, the difference of the later
                // zone replaces that of the earlier one. If a zone fails, no results are returned,
                // but blocks written before stay in the dataset.
                forEachZone(Variant(zones), [&](IUnknown* zone, int64_t id) {
                    Json result = zoneResult(surface, zone, request, outputTarget);
                    if (id > 0) result["id"] = id;
                    zoneResults.push_back(std::move(result));
                });
            }
            return give(results, newJsonArray(std::move(zoneResults)));
        });
    }
};
REGISTER_CLASS(VolumeCalculator);

}  // namespace
}  // namespace vexa
