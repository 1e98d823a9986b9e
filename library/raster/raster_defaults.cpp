// Defaults for analysis: the common extent and cell size of the bands, and the analysis grid.
#include "pixel/map_way.h"
#include "raster/basic_raster.h"

namespace vexa {

// The fold starts from the first band's box, so meeting that box again in the loop changes
// nothing. For x ranges 0 to 10 and 5 to 20, uniting gives 0 to 20 and intersecting gives 5 to 10.
Box2 BasicRaster::bandsExtent(bool unite) const {
    if (bands_.empty()) fail(E_FAIL, "The raster has no bands, and so no extent.");
    const std::vector<Box2> boxes = parts_.extentsIn(place_.reference);
    Box2 all = boxes[0];
    for (const Box2& box : boxes) {
        if (unite) all.add(box);
        else all = all.intersection(box);
    }
    return all;
}

// Measures a cell of the band in the given reference. The band may also be one that the raster
// doesn't hold. Such a band has no entry in bandTransforms_, so its transforms are worked out on
// the spot with default settings.
double BasicRaster::bandCellSize(IRasterBand* band, const SpatialReference& reference, bool width) const {
    const auto [x, y] = cellOf(band);
    const BandPlace place = placeOf(band);
    const auto found = std::find(bands_.begin(), bands_.end(), Ref(band));
    const BandTransforms own = found == bands_.end() ? transformsOfBands({Ref(band)}, {})[0]
                                                     : bandTransforms_[static_cast<size_t>(found - bands_.begin())];
    // The band's extent goes along because the size of a projected cell depends on where it lies.
    const auto [across, down] =
        MapWay(place.reference, own.xform, reference, transformations_).toMap(x, y, place.extent);
    return width ? across : down;
}
// The coarsest band decides, separately for each side. Bands with cells of 10 by 30 and 20 by 15
// give 20 for the width and 30 for the height, a cell that neither band has.
double BasicRaster::largestCellSize(bool width) const {
    if (bands_.empty()) fail(E_FAIL, "The raster has no bands, and so no cells.");
    double largest = 0;
    for (const auto& band : bands_) largest = std::max(largest, bandCellSize(band.get(), place_.reference, width));
    return largest;
}

// Needs width and height to be set already, as it grows the extent to whole cells of that size.
// The lower left corner stays and the right and top sides move out: 0 to 25 with a width of 10
// takes 3 cells and becomes 0 to 30. A side without a cell size is left as given.
void BasicRaster::Analysis::setExtent(Box2 newExtent) {
    if (!isArea(newExtent)) {
        extent = {};
        return;
    }
    // Taking the larger value keeps rounding in the product from cutting off a sliver of the
    // requested extent.
    if (width > 0)
        newExtent.xMax = std::max(newExtent.xMax,
                                  newExtent.xMin + cellsIn(newExtent.width(), width, CellRounding::covering) * width);
    if (height > 0)
        newExtent.yMax = std::max(
            newExtent.yMax, newExtent.yMin + cellsIn(newExtent.height(), height, CellRounding::covering) * height);
    extent = newExtent;
}

// Works the analysis grid out from the given settings alone and changes nothing in the raster, so
// it can try settings that aren't in force yet. The area comes first because projecting a cell
// size needs it.
BasicRaster::Analysis BasicRaster::analysisOf(const RasterSettings& settings) const {
    Analysis analysis;
    // An extent that was set wins over the part that all bands share. Without bands the area stays
    // empty.
    const Box2 area = settings.analysisExtent ? areaIn(*settings.analysisExtent, place_.reference)
                      : bands_.empty()        ? Box2()
                                              : bandsExtent(false);
    const auto cellOf = [&](const RasterSettings::Length& length) {
        double width = length.size, height = length.size;
        if (!moves(length.reference, place_.reference)) return std::pair(width, height);
        // A cell size is projected at a place, so the area is first brought into the reference in
        // which the size was given.
        const Box2 there = isArea(area) ? areaIn({area, place_.reference}, length.reference) : Box2();
        if (!ProjectCellSize(width, height, length.reference, place_.reference, there))
            fail(E_FAIL, "The cell size can't be brought into the new reference.");
        return std::pair(width, height);
    };
    // A cell size that was set for one side applies to both.
    if (settings.analysisWidth || settings.analysisHeight) {
        analysis.width = cellOf(settings.analysisWidth ? *settings.analysisWidth : *settings.analysisHeight).first;
        analysis.height = cellOf(settings.analysisHeight ? *settings.analysisHeight : *settings.analysisWidth).second;
    } else if (isArea(area) && !bands_.empty()) {
        analysis.width = largestCellSize(true);
        analysis.height = largestCellSize(false);
    }
    // Has to come after the cell sizes, since setExtent rounds by them.
    analysis.setExtent(area);
    return analysis;
}
BasicRaster::Analysis& BasicRaster::analysis() {
    if (!analysis_) analysis_ = analysisOf(settings_);
    return *analysis_;
}
// The edit works on a copy, and settings_ is replaced only after the new grid has been worked out.
// If the edit or analysisOf fails, both the settings and the grid stay as they were.
HRESULT BasicRaster::editAnalysisSettings(const std::function<void(RasterSettings&)>& edit) {
    return evaluatedInTurn([&] {
        RasterSettings now = settings_;
        edit(now);
        analysis_ = analysisOf(now);
        settings_ = std::move(now);
    });
}

HRESULT BasicRaster::get_DefaultPixelWidth(double* width) {
    return evaluatedInTurn(width, [&] {
        // A width that was set isn't a default, so it is passed over here in favour of the
        // coarsest band.
        return give(width, !settings_.analysisWidth && analysis().width > 0 ? analysis().width : largestCellSize(true));
    });
}
HRESULT BasicRaster::get_DefaultPixelHeight(double* height) {
    return evaluatedInTurn(height, [&] {
        return give(height,
                    !settings_.analysisHeight && analysis().height > 0 ? analysis().height : largestCellSize(false));
    });
}
HRESULT BasicRaster::get_DefaultUnionExtent(IEnvelope** extent) {
    return evaluatedInNewPlace(extent, [&] {
        // The raster's present extent counts as the default only while no extent was set.
        // Otherwise the bands are asked.
        return give(extent, newEnvelope(!settings_.extent && isArea(place_.extent) ? place_.extent : bandsExtent(true),
                                        newReference(place_.reference).get()));
    });
}
HRESULT BasicRaster::get_DefaultIntersectExtent(IEnvelope** extent) {
    return evaluatedInTurn(extent, [&] {
        // The kept extent was already grown to whole cells, so it can reach a little beyond the
        // plain intersection.
        const bool isKept = !settings_.analysisExtent && isArea(analysis().extent);
        return give(extent,
                    newEnvelope(isKept ? analysis().extent : bandsExtent(false), newReference(place_.reference).get()));
    });
}
HRESULT BasicRaster::get_DefaultSpatialReference(ISpatialReference** reference) {
    return evaluatedInTurn(reference, [&] {
        if (!settings_.reference) return give(reference, newReference(place_.reference));
        // Once a reference was set, the default is that of the first band with a known one, or of
        // band 0 if none is known.
        const int32_t band = referenceBandOf(bandTransforms_);
        return band < 0 ? S_OK
                        : bands_[static_cast<size_t>(band)].query<IGeoDataset>()->get_SpatialReference(reference);
    });
}
HRESULT BasicRaster::ResetToDefault() {
    return evaluatedInTurn([&] {
        if (bands_.empty()) fail(E_FAIL, "The raster has no bands, and so no defaults.");
        update_ = true;
        placeAnew(bands_, settings_.withoutPlace(), true);
    });
}

HRESULT BasicRaster::put_PixelWidth(double width) {
    return editAnalysisSettings([&](RasterSettings& said) {
        // Written as a negation so that not-a-number is refused too.
        if (!(width > 0)) fail(E_FAIL, "The width of the cells isn't above 0.");
        // The size is stored with the reference it was given in, so analysisOf can convert it if
        // the raster later moves to another one.
        said.analysisWidth = {width, place_.reference};
    });
}
HRESULT BasicRaster::put_PixelHeight(double height) {
    return editAnalysisSettings([&](RasterSettings& said) {
        if (!(height > 0)) fail(E_FAIL, "The height of the cells isn't above 0.");
        said.analysisHeight = {height, place_.reference};
    });
}
HRESULT BasicRaster::get_PixelWidth(double* width) {
    // The analysis has no width when there is no area to analyse, and then the coarsest band
    // answers.
    return evaluatedInTurn(
        width, [&] { return give(width, analysis().width > 0 ? analysis().width : largestCellSize(true)); });
}
HRESULT BasicRaster::get_PixelHeight(double* height) {
    return evaluatedInTurn(
        height, [&] { return give(height, analysis().height > 0 ? analysis().height : largestCellSize(false)); });
}
HRESULT BasicRaster::get_AnalysisExtent(IEnvelope** extent) {
    return evaluatedInTurn(extent, [&] {
        const Box2& area = analysis().extent;
        return isArea(area) ? give(extent, newEnvelope(area, newReference(place_.reference).get())) : S_OK;
    });
}
HRESULT BasicRaster::putref_AnalysisExtent(IEnvelope* extent) {
    if (!isArea(boxOf(extent))) return E_FAIL;
    return editAnalysisSettings([&](RasterSettings& said) { said.analysisExtent = areaOf(extent); });
}

}  // namespace vexa
