#include "raster/raster_place.h"

#include <vexa/image_space.h>

#include "pixel/map_way.h"
#include "platform/com/activation.h"
#include "xform/transform_chain.h"

#include <algorithm>

namespace vexa {
namespace {

BandTransforms transformsOf(Ref<IGeodataXform> whole, const SpatialReference& own,
                            IGeoTransformationOperationSet* transformations) {
    const TransformChain chain = TransformChain::of(whole.get());
    if (chain.steps.empty()) return {nullptr, nullptr, own, own};
    const SpatialReference reference = referenceBehind(whole.get(), own);
    const auto last = chain.steps.back().query<ICoordinateXform2>();
    if (!last || chain.approximation) return {whole, whole, reference, reference};
    Ref<IGeoTransformationOperationSet> chosen;
    Ref<ISpatialReference> input, output;
    VARIANT_BOOL movesHeights = VARIANT_FALSE;
    check(last->get_GeoTransformations(chosen.out()));
    check(last->get_InputSpatialReference(input.out()));
    check(last->get_SpatialReference(output.out()));
    if (const auto heights = last.query<IVCSXform>()) check(heights->get_UseVCS(&movesHeights));
    const TransformChain before{{chain.steps.begin(), chain.steps.end() - 1}, nullptr};
    const Ref<IGeodataXform> xform = before.steps.empty() ? nullptr : before.whole();
    const SpatialReference side = referenceBehind(xform.get(), own);
    // A SpatialReference doesn't tell whether its longitudes begin at -180 or at 0, so a step that changes their range
    // has to stay a transform. Longitudes that are computed from a projected map begin at -180.
    const double left = side.isGeographic() ? referenceOf(input.get()).leftLongitude : -180;
    const bool movesLongitudes = reference.isGeographic() && left != referenceOf(output.get()).leftLongitude;
    const bool isPlain = !movesHeights && !movesLongitudes && !output.query<IImageCoordinateSystem>() &&
                         (!chosen || sameObject(chosen.get(), transformations)) && systemOf(input.get()).sameAs(side);
    return isPlain ? BandTransforms{whole, xform, side, reference} : BandTransforms{whole, whole, reference, reference};
}

}  // namespace

RasterPlace RasterPlace::fitted(const SpatialReference& reference, const Box2& extent, double cellWidth,
                                double cellHeight) {
    GridGeometry cells = GridGeometry::fitted(extent, cellWidth, cellHeight);
    cells.columns = std::max(cells.columns, 1);
    cells.rows = std::max(cells.rows, 1);
    return {reference, cells.extent(), cells.columns, cells.rows};
}

Box2 PlacedParts::extentIn(const SpatialReference& reference) const {
    Box2 all;
    for (const Box2& one : extentsIn(reference))
        if (!one.isEmpty()) all.add(one);
    return all;
}

RasterPlace PlacedParts::fittedIn(const SpatialReference& reference) const {
    const Box2 extent = extentIn(reference);
    if (!isArea(extent)) fail(E_FAIL, "The raster can't be shown in this reference.");
    const auto [width, height] = cellIn(reference);
    return RasterPlace::fitted(reference, extent, width, height);
}

Box2 areaIn(const RasterSettings::Area& area, const SpatialReference& reference) {
    return moves(area.reference, reference) ? projected(area.box, Projection(area.reference, reference)) : area.box;
}

RasterPlace placeOf(const PlacedParts& parts, const RasterSettings& said) {
    RasterPlace place{said.reference.value_or(parts.reference), {}, said.columns.value_or(0), said.rows.value_or(0)};
    if (said.extent) place.extent = areaIn(*said.extent, place.reference);
    if (!parts.isEmpty() && !(said.extent && said.columns && said.rows)) {
        const RasterPlace own = parts.own ? *parts.own : parts.fittedIn(place.reference);
        if (!said.columns) place.columns = own.columns;
        if (!said.rows) place.rows = own.rows;
        if (!said.extent)
            place.extent = moves(own.reference, place.reference) ? parts.extentIn(place.reference) : own.extent;
    }
    if ((said.extent || !parts.isEmpty()) && !isArea(place.extent))
        fail(E_FAIL, "The raster can't be shown in this reference.");
    return place;
}

std::vector<BandTransforms> transformsOfBands(const std::vector<Ref<IRasterBand>>& bands, const RasterSettings& said) {
    std::vector<BandTransforms> all;
    Ref<IRasterDataset> last;
    for (const auto& band : bands) {
        Ref<IRasterDataset> dataset;
        check(band->get_RasterDataset(dataset.out()));
        if (dataset && sameObject(dataset.get(), last.get())) {
            all.push_back(all.back());
            continue;
        }
        Ref<IGeodataXform> own;
        if (said.xform) own = *said.xform;
        else if (const auto placed = band.query<IGeoDataset2>()) check(placed->get_GeodataXform(own.out()));
        all.push_back(transformsOf(own, placeOf(band.get()).reference, said.transformations.get()));
        last = std::move(dataset);
    }
    return all;
}

int32_t referenceBandOf(const std::vector<BandTransforms>& transforms) {
    const auto known =
        std::ranges::find_if(transforms, [](const BandTransforms& one) { return one.reference.isKnown(); });
    return known != transforms.end() ? static_cast<int32_t>(known - transforms.begin()) : transforms.empty() ? -1 : 0;
}

PlacedParts partsOf(const std::vector<Ref<IRasterBand>>& bands, const std::vector<BandTransforms>& transforms,
                    const Ref<IGeoTransformationOperationSet>& transformations) {
    if (bands.empty()) return {};
    std::vector<BandPlace> places;
    for (const auto& band : bands) places.push_back(placeOf(band.get()));
    const BandTransforms& first = transforms[static_cast<size_t>(referenceBandOf(transforms))];
    PlacedParts parts{first.reference, {}, {}, {}};
    parts.extentsIn = [places, transforms, transformations](const SpatialReference& reference) {
        std::vector<Box2> all;
        for (size_t i = 0; i < places.size(); ++i)
            all.push_back(
                MapWay(places[i].reference, transforms[i].xform, reference, transformations).toMap(places[i].extent));
        return all;
    };
    parts.cellIn = [place = places[0], cell = cellOf(bands[0].get()), xform = transforms[0].xform,
                    transformations](const SpatialReference& reference) {
        return MapWay(place.reference, xform, reference, transformations).toMap(cell.first, cell.second, place.extent);
    };
    bool isOneGrid = true, isOneReference = true;
    for (size_t i = 0; i < bands.size(); ++i) {
        isOneGrid &= !transforms[i].xform && places[i] == places[0];
        isOneReference &= !moves(transforms[i].side, first.side);
    }
    if (isOneGrid) {
        parts.own = {first.side, places[0].extent, 0, 0};
        const auto properties = bands[0].query<IRasterProps>();
        check(properties->get_Width(&parts.own->columns));
        check(properties->get_Height(&parts.own->rows));
    } else if (isOneReference) {
        parts.own = parts.fittedIn(first.side);
    }
    parts.bands = std::move(places);
    return parts;
}

Ref<IGeodataXform> transformInto(const SpatialReference& map, const BandTransforms& band,
                                 IGeoTransformationOperationSet* transformations) {
    if (!moves(band.reference, map)) {
        if (band.whole) return band.whole;
        const auto identity = create<IGeodataXform>(classes::IdentityXform);
        check(identity->putref_SpatialReference(newReference(map).get()));
        return identity;
    }
    const auto projection = create<ICoordinateXform>(classes::CoordinateXform);
    check(projection->putref_InputSpatialReference(newReference(band.side).get()));
    check(projection->putref_SpatialReference(newReference(map).get()));
    check(projection->putref_GeoTransformations(transformations));
    TransformChain chain = TransformChain::of(band.xform.get());
    chain.append(projection.get());
    return chain.whole();
}

}  // namespace vexa
