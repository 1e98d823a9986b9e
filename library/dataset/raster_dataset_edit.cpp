// Edits of the statistics, colours and attribute table of a dataset.
#include "dataset/raster_dataset.h"
#include "platform/core/messages.h"
#include "raster/value_table.h"

namespace vexa {
namespace {

// Changes statistics, colours and attribute tables, partly in the file itself and partly through
// the bands. Edits that store a list of values first make sure that the file has a single band of
// integers. After the file is written, keepMeasured follows for results computed from pixels and
// keepInCatalog for tables that were replaced or dropped; a write that fails ends the call before
// either.
constexpr HRESULT noValueList = static_cast<HRESULT>(0x80048011u), noAttributeTable = static_cast<HRESULT>(0x80048012u);

// The file, if it has a single band of integers; raises `otherwise` for others.
std::shared_ptr<RasterSource> withValues(std::shared_ptr<RasterSource> file, HRESULT otherwise) {
    const auto info = file->info();
    // The caller picks the error, so replacing a table and building one report different codes for
    // the same condition.
    if (info->bands.size() != 1 || !isInteger(info->type())) fail(otherwise, errorMessage(otherwise));
    return file;
}

}  // namespace

HRESULT RasterDataset::ComputeStatistics(int32_t pyramidLevel) {
    return guarded([&] {
        const std::shared_ptr<RasterSource> file = this->file();
        // The file's own bands are gathered and computed in one call, while foreign bands compute
        // theirs at once, during the loop.
        std::vector<int32_t> own;
        for (const Members all = bandList(); const Member& member : *all)
            if (member.ownState) own.push_back(member.ownState->number);
            else check(member.foreign.query<IRasterBandEdit>()->ComputeStatistics(pyramidLevel));
        // The level becomes a step of a power of two: 0 gives 1, 3 gives 8. Negative levels count
        // as 0, 32 wraps round to 0, and 31 is held at 30, because 1 << 31 doesn't fit a positive
        // int.
        computeStatistics(file, own, 1 << std::min(std::max(pyramidLevel, 0) % 32, 30));
        keepMeasured(static_cast<IDataset*>(this));
    });
}

HRESULT RasterDataset::AlterColormap(IRasterColormap* colormap) {
    return guarded([&] {
        int32_t count = 0;
        Ref<IRasterBand> band;
        check(get_Count(&count));
        // With any other number of bands nothing is changed, and S_FALSE says so. A null colormap,
        // from DeleteColormap, takes the same way.
        if (count != 1) return S_FALSE;
        check(Item(0, band.out()));
        return band.query<IRasterBandColormap>()->AlterColormap(colormap);
    });
}

// The rows are copied before anything is written, as they may come from the very table that is replaced.
HRESULT RasterDataset::AlterAttributeTable(ITable* source) {
    if (!source) return E_INVALIDARG;
    return guarded([&] {
        const std::shared_ptr<RasterSource> file = withValues(this->file(), noAttributeTable);
        const Table copy = copyInMemory(source);
        // Tested before writing, so a table without this field leaves the stored one as it was.
        if (copy.schema().find("Value") < 0) fail(E_INVALIDARG, "The attribute table has no field \"Value\".");
        writeValueTable(*file, 1, copy);
        keepInCatalog(static_cast<IDataset*>(this));
    });
}
HRESULT RasterDataset::DeleteAttributeTable() {
    return guarded([&] {
        const std::shared_ptr<RasterSource> file = this->file();
        // A file with several bands has no table to drop, and the call still succeeds.
        if (file->info()->bands.size() == 1) dropValueTable(*file, 1);
        keepInCatalog(static_cast<IDataset*>(this));
    });
}
HRESULT RasterDataset::CanHaveAttributeTable(VARIANT_BOOL* can) {
    if (!can) return E_POINTER;
    return guarded([&] {
        // A file that can't have a table is answered with an error and its message, not with
        // false.
        if (file()->info()->bands.size() != 1) fail(noAttributeTable, errorMessage(noAttributeTable));
        return give(can, true);
    });
}
HRESULT RasterDataset::BuildAttributeTable() {
    return guarded([&] {
        // The test comes first, so that no pixels are counted for a file whose values can't be
        // listed.
        const std::shared_ptr<RasterSource> file = withValues(this->file(), noValueList);
        writeCounts(file, 1, countValues(pixelsOf(bandAt(0).get())));
        keepMeasured(static_cast<IDataset*>(this));
    });
}

}  // namespace vexa
