/*
 * Works out where a raster lies: its reference, extent, columns and rows. transformsOfBands finds
 * how each band gets to the map, partsOf turns bands and transforms into functions that measure
 * them in any reference, and placeOf combines the result with the settings. The transforms run
 * parallel to the bands, so both lists must have the same order and length. A last step that
 * merely projects is split off from a band's transform, so that pixels needn't be projected twice.
 * transformInto later joins what remains with a projection into another map.
 */
#include "raster/raster_place.h"

#include <vexa/image_space.h>

#include "pixel/map_way.h"
#include "platform/com/activation.h"
#include "xform/transform_chain.h"

#include <algorithm>

namespace vexa {
namespace {

// Splits a transform into what must be done to the pixels and a final projection that can be
// replaced. After a split, side is the reference before that projection and reference the one
// behind it. Otherwise the transform stays whole and both are the same.
BandTransforms transformsOf(Ref<IGeodataXform> wholeXform, const SpatialReference& ownReference,
                            IGeoTransformationOperationSet* transformations) {
    const TransformChain chain = TransformChain::of(wholeXform.get());
    if (chain.steps.empty()) return {nullptr, nullptr, ownReference, ownReference};
    const SpatialReference reference = referenceBehind(wholeXform.get(), ownReference);
    const auto lastStep = chain.steps.back().query<ICoordinateXform2>();
    // The last step can't be taken off if it isn't a projection or if an approximation stands for
    // the whole chain.
    if (!lastStep || chain.approximation) return {wholeXform, wholeXform, reference, reference};
    Ref<IGeoTransformationOperationSet> chosenTransformations;
    Ref<ISpatialReference> input, output;
    VARIANT_BOOL movesHeights = VARIANT_FALSE;
    check(lastStep->get_GeoTransformations(chosenTransformations.out()));
    check(lastStep->get_InputSpatialReference(input.out()));
    check(lastStep->get_SpatialReference(output.out()));
    if (const auto heights = lastStep.query<IVCSXform>()) check(heights->get_UseVCS(&movesHeights));
    const TransformChain before{{chain.steps.begin(), chain.steps.end() - 1}, nullptr};
    const Ref<IGeodataXform> xform = before.steps.empty() ? nullptr : before.combinedXform();
    const SpatialReference side = referenceBehind(xform.get(), ownReference);
    // A SpatialReference doesn't tell whether its longitudes begin at -180 or at 0, so a step that changes their range
    // has to stay a transform. Longitudes that are computed from a projected map begin at -180.
    const double left = side.isGeographic() ? referenceOf(input.get()).leftLongitude : -180;
    const bool movesLongitudes = reference.isGeographic() && left != referenceOf(output.get()).leftLongitude;
    // The step is dropped only if projecting from side with the raster's own transformations does
    // the same. It must not move heights or longitudes, lead to image coordinates, use other
    // transformations or begin in another system than side.
    const bool isPlain = !movesHeights && !movesLongitudes && !output.query<IImageCoordinateSystem>() &&
                         (!chosenTransformations || sameObject(chosenTransformations.get(), transformations)) &&
                         systemOf(input.get()).sameAs(side);
    return isPlain ? BandTransforms{wholeXform, xform, side, reference}
                   : BandTransforms{wholeXform, wholeXform, reference, reference};
}

}  // namespace

// The extent is that of the whole cells, so it can differ from the one asked for. The counts are
// raised to 1 before it is taken, so even a raster smaller than a cell has a pixel.
RasterPlace RasterPlace::fittedTo(const SpatialReference& reference, const Box2& extent, double cellWidth,
                                  double cellHeight) {
    GridGeometry cells = GridGeometry::fitted(extent, cellWidth, cellHeight);
    cells.columns = std::max(cells.columns, 1);
    cells.rows = std::max(cells.rows, 1);
    return {reference, cells.extent(), cells.columns, cells.rows};
}

// The union of all parts that have an extent here. If none has, the result is empty, which
// fittedIn refuses.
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
    return RasterPlace::fittedTo(reference, extent, width, height);
}

Box2 areaIn(const RasterSettings::Area& area, const SpatialReference& reference) {
    return moves(area.reference, reference) ? projected(area.box, Projection(area.reference, reference)) : area.box;
}

// Each setting wins by itself and the parts fill in the rest: with only 500 columns set, the rows
// and the extent are still the raster's own.
RasterPlace placeOf(const PlacedParts& parts, const RasterSettings& settings) {
    RasterPlace place{
        settings.reference.value_or(parts.reference), {}, settings.columns.value_or(0), settings.rows.value_or(0)};
    if (settings.extent) place.extent = areaIn(*settings.extent, place.reference);
    // With all three set the parts aren't measured, so settings can place a raster whose parts
    // can't be fitted into the reference.
    if (!parts.isEmpty() && !(settings.extent && settings.columns && settings.rows)) {
        const RasterPlace own = parts.ownPlace ? *parts.ownPlace : parts.fittedIn(place.reference);
        if (!settings.columns) place.columns = own.columns;
        if (!settings.rows) place.rows = own.rows;
        if (!settings.extent)
            place.extent = moves(own.reference, place.reference) ? parts.extentIn(place.reference) : own.extent;
    }
    // A raster with neither parts nor a set extent may have an empty place. Any other must cover
    // an area.
    if ((settings.extent || !parts.isEmpty()) && !isArea(place.extent))
        fail(E_FAIL, "The raster can't be shown in this reference.");
    return place;
}

std::vector<BandTransforms> transformsOfBands(const std::vector<Ref<IRasterBand>>& bands,
                                              const RasterSettings& settings) {
    std::vector<BandTransforms> transforms;
    Ref<IRasterDataset> lastDataset;
    for (const auto& band : bands) {
        Ref<IRasterDataset> dataset;
        check(band->get_RasterDataset(dataset.out()));
        // Successive bands of one dataset share their transforms, which saves working them out
        // again. The first band never matches, as lastDataset is still null, so back isn't called
        // on an empty list.
        if (dataset && sameObject(dataset.get(), lastDataset.get())) {
            transforms.push_back(transforms.back());
            continue;
        }
        Ref<IGeodataXform> own;
        // A transform in the settings replaces those of all bands.
        if (settings.xform) own = *settings.xform;
        else if (const auto placed = band.query<IGeoDataset2>()) check(placed->get_GeodataXform(own.out()));
        transforms.push_back(transformsOf(own, placeOf(band.get()).reference, settings.transformations.get()));
        lastDataset = std::move(dataset);
    }
    return transforms;
}

// The first band with a known reference, so an unknown one followed by a known one gives 1. If
// none is known it is band 0, and without bands -1.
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
    const BandTransforms& firstTransforms = transforms[static_cast<size_t>(referenceBandOf(transforms))];
    PlacedParts parts{firstTransforms.reference, {}, {}, {}};
    // Captured by value, because the functions live on in the result after the arguments are gone.
    parts.extentsIn = [places, transforms, transformations](const SpatialReference& reference) {
        std::vector<Box2> all;
        for (size_t i = 0; i < places.size(); ++i)
            all.push_back(
                MapWay(places[i].reference, transforms[i].xform, reference, transformations).toMap(places[i].extent));
        return all;
    };
    // The first band alone sets the cell size for the whole raster.
    parts.cellIn = [place = places[0], cell = cellOf(bands[0].get()), xform = transforms[0].xform,
                    transformations](const SpatialReference& reference) {
        return MapWay(place.reference, xform, reference, transformations).toMap(cell.first, cell.second, place.extent);
    };
    bool isOneGrid = true, isOneReference = true;
    for (size_t i = 0; i < bands.size(); ++i) {
        // Untransformed bands with equal places keep the file's own columns and rows, without any
        // fitting.
        isOneGrid &= !transforms[i].xform && places[i] == places[0];
        isOneReference &= !moves(transforms[i].side, firstTransforms.side);
    }
    if (isOneGrid) {
        parts.ownPlace = {firstTransforms.side, places[0].extent, 0, 0};
        const auto properties = bands[0].query<IRasterProps>();
        check(properties->get_Width(&parts.ownPlace->columns));
        check(properties->get_Height(&parts.ownPlace->rows));
    } else if (isOneReference) {
        // Uses extentsIn and cellIn, so both have to be set by now. If the bands differ in
        // reference, ownPlace stays empty and placeOf fits them into the reference it is given.
        parts.ownPlace = parts.fittedIn(firstTransforms.side);
    }
    parts.bands = std::move(places);
    return parts;
}

// Gives one transform from the band's own coordinates to the map. It is never null: a band that
// needs none gets an identity that carries the map's reference.
Ref<IGeodataXform> transformInto(const SpatialReference& map, const BandTransforms& band,
                                 IGeoTransformationOperationSet* transformations) {
    if (!moves(band.reference, map)) {
        if (band.wholeXform) return band.wholeXform;
        const auto identity = create<IGeodataXform>(classes::IdentityXform);
        check(identity->putref_SpatialReference(newReference(map).get()));
        return identity;
    }
    const auto projection = create<ICoordinateXform>(classes::CoordinateXform);
    check(projection->putref_InputSpatialReference(newReference(band.side).get()));
    check(projection->putref_SpatialReference(newReference(map).get()));
    check(projection->putref_GeoTransformations(transformations));
    // Starts from xform and not from wholeXform, so the new projection takes the place of the one
    // that was split off instead of following it.
    TransformChain chain = TransformChain::of(band.xform.get());
    chain.append(projection.get());
    return chain.combinedXform();
}

}  // namespace vexa
