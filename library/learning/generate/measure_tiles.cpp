/*
 * Runs a command over the tiles of a raster to gather either band statistics or counts of distinct
 * values, and stores the merged result with the dataset. Both paths take their tile layout from
 * TileSettings::runOver, add their own arguments and let runTiles hand the results to a callback.
 * The callback merges into one accumulator, which is stored only after the last tile. In a raster
 * with slices, each command covers one slice, and the slice index selects the band or column its
 * result belongs to.
 */
#include "learning/generate/measure_tiles.h"

#include "command/pyramids_statistics.h"
#include "platform/core/containers.h"
#include "platform/core/messages.h"
#include "platform/raster_store/raster_input.h"
#include "raster/value_table.h"
#include "statistics/pixel_counts.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace vexa {
// The histograms stand in band order, because add and keepWith find a band by its position.
TileStatistics::TileStatistics(int32_t bands, bool covariances) : statistics_(newArray()) {
    for (int32_t i = 0; i < bands; ++i) {
        const auto one = create<IStatsHistogram3>(classes::StatsHistogram);
        if (covariances && bands > 1) check(one->SetCovarianceCount(bands));
        check(statistics_->Add(one.get()));
    }
}

// Merges the tile's histograms with as many of this object's, starting at firstBand: if the result
// for slice 3 holds one histogram, it goes with the fourth here. A result without an array adds
// nothing.
void TileStatistics::add(const CommandResult& result, size_t firstBand) const {
    const auto tileStatistics = result.value.object<IArray>();
    if (!tileStatistics) return;
    const auto all = objectsOf<IUnknown>(statistics_.get());
    const Ref<IArray> own = newArray();
    int32_t count = 0;
    check(tileStatistics->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) check(own->Add(all.at(firstBand + static_cast<size_t>(i)).get()));
    check(merger_->MergeStatsHistograms(tileStatistics.get(), own.get()));
}

bool TileStatistics::keepWith(const Ref<IRasterDataset>& dataset, int32_t skipX, int32_t skipY,
                              const std::vector<double>& ignored) const {
    const auto bands = objectsOf<IStatsHistogram3>(statistics_.get());
    for (size_t band = 0; band < bands.size(); ++band) {
        const Ref<IStatsHistogram3>& bandStatistics = bands[band];
        // Finishing comes after the last merge and before the reads, so keepWith is called once,
        // when all tiles are in.
        check(bandStatistics->Finish());
        check(bandStatistics->FinishCovariances());
        double minimum = 0, maximum = 0, mean = 0, deviation = 0;
        Variant values;
        // Any answer but S_OK, S_FALSE included, leaves this band's covariances as they are.
        if (bandStatistics->get_Covariances(values.out()) != S_OK ||
            bandStatistics->GetStatistics(&minimum, &maximum, &mean, &deviation) != S_OK)
            continue;
        std::vector<double> covariances = values.list<double>();
        // The variance on the diagonal covers all valid pixels of the band, as its deviation does.
        covariances.at(band) = deviation * deviation;
        values = Variant(covariances);
        check(bandStatistics->put_Covariances(const_cast<VARIANT*>(&values.get())));
    }
    return keepStatistics(dataset, statistics_.get(), skipX, skipY, ignored);
}

void measureTiles(const TileSettings& settings, const Ref<IRasterDataset>& dataset, const TileSample& sample,
                  ITrackCancel* cancel) {
    SourceShape shape = shapeOf(dataset);
    const GridGeometry wholeGrid = shape.grid;
    std::vector<CellWindow> parts{{0, 0, wholeGrid.columns, wholeGrid.rows}};
    // This extra run only supplies the transform and reference that turn the extent into cells of
    // the full grid. If that gives two windows, both feed the same statistics.
    if (sample.extent) {
        const TileRun all = settings.runOver(dataset, shape);
        parts = windowsIn(extentOnTiles(sample.extent, all).get(), all.reference.get(), wholeGrid);
    }
    if (parts.empty()) fail(E_INVALIDARG, "The raster has no pixels in this area.");
    // Number of cells after the halvings and the skip, at least 1. For 10000 columns, two halvings
    // and a skip of 3 it is 10000 >> 2 = 2500, then 2500 / 3 = 833.
    const auto coarser = [&](int64_t cells, int32_t skip) {
        return std::max(1, (static_cast<int32_t>(cells) >> settings.halvings()) / skip);
    };
    const auto slices = slicesIn(dataset);
    const TileSource source(dataset);
    // Covariances need all bands in one result, which a command for a single slice doesn't
    // deliver.
    const TileStatistics statistics(static_cast<int32_t>(shape.bands.size()), slices.empty());
    for (const CellWindow& part : parts) {
        shape.grid = GridGeometry::divided(wholeGrid.extentOf(part), coarser(part.columns, sample.skipX),
                                           coarser(part.rows, sample.skipY));
        TileRun run = settings.runOver(dataset, shape, slices.empty() ? 0 : 1);
        run.slices = slices;
        run.places = sample.everywhere ? TileGrid::placesIn(run.tiles.allTiles()) : settings.placesOf(dataset, run);
        put(run, "Raster", source.value);
        // Takes the place of the settings' resampling: nearest uses values that occur in the
        // raster, where averaging would narrow the deviation.
        put(run, "ResamplingType", static_cast<int32_t>(ResampleNearest));
        put(run, "OutputURI", "*");
        put(run, "ComputeStatistics", true);
        if (!sample.ignoredValues.empty()) put(run, "IgnoreValues", Variant(sample.ignoredValues));
        runTiles(run, settings.commandOptions(source, message::computingStatistics, cancel),
                 [&](TilePlace, size_t slice, CommandResult& result) { statistics.add(result, slice); });
    }
    if (!statistics.keepWith(dataset, sample.skipX, sample.skipY, sample.ignoredValues) && !sample.everywhere)
        fail(E_FAIL, "A band has no valid pixels.");
}

void countTiles(const TileSettings& settings, const Ref<IRasterDataset>& dataset, ITrackCancel* cancel) {
    const auto storage = dataset.query<IRasterStorage>();
    if (!storage) fail(E_INVALIDARG, "This kind of dataset keeps no attribute table.");
    const SourceShape shape = shapeOf(dataset);
    if (!isInteger(shape.bands.at(0).type))
        fail(E_INVALIDARG, "The raster doesn't hold whole numbers, so it can't have an attribute table.");
    const auto slices = slicesIn(dataset);
    TileRun run = settings.runOver(dataset, shape, slices.empty() ? 0 : 1);
    run.slices = slices;
    // Only the mask limits the count; the Boundary option that placesOf applies has no effect
    // here.
    run.places = placesUnmasked(dataset, run);
    const TileSource source(dataset);
    put(run, "Raster", source.value);
    put(run, "OutputURI", "*");
    put(run, "ComputeUniqueValues", true);
    // Replaces the level set by runOver, so that the cells are counted at full resolution.
    put(run, "LOD", 0);
    const auto total = create<IUniqueValues3>(classes::UniqueValues);
    std::vector<std::map<int64_t, int64_t>> counts(slices.size());  // for each slice: number of cells by value
    runTiles(run, settings.commandOptions(source, message::buildingAttributeTable, cancel),
             [&](TilePlace, size_t slice, CommandResult& result) {
                 const auto found = result.value.object<IUniqueValues3>();
                 if (!found) return;
                 check(total->Merge(found.get()));
                 // Without slices, counts is empty and must not be indexed.
                 if (slices.empty()) return;
                 for (const auto& [value, count] : countsIn(found.get())) counts[slice][value] += count;
             });
    int32_t found = 0;
    check(total->get_UniqueCount(&found));
    if (static_cast<size_t>(found) > mostTableValues()) fail(E_TOO_MANY_VALUES, errorMessage(E_TOO_MANY_VALUES));
    if (slices.empty()) {
        check(storage->PutUniqueValues(0, total.get()));
    } else {
        const std::map<int64_t, int64_t> all = countsIn(total.get());
        AttributeTable columns = tableOf(all);
        for (const std::map<int64_t, int64_t>& slice : counts) {
            std::vector<double> cells;
            // A column has one cell for each value of the total, in the same order, to line up
            // with the others. For the values 1, 2 and 5, a slice without 2 gets count, NAN,
            // count.
            for (const auto& [value, count] : all)
                cells.push_back(slice.contains(value) ? static_cast<double>(slice.at(value)) : NAN);
            // Two columns precede those of the slices, so a size of 2 gives Count_S0 and 3 gives
            // Count_S1.
            columns.push_back({"Count_S" + std::to_string(columns.size() - 2), std::move(cells)});
        }
        writeCounts(fileBehind(dataset), 1, columns);
    }
    check(storage->Finish());
}

}  // namespace vexa
