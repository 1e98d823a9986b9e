// The bands of a raster dataset: the list, which callers may change, their pyramids, access to blocks, and key
// properties.
#include "dataset/raster_dataset.h"
#include "platform/raster_core/bands_in.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_store/key_properties.h"

namespace vexa {

// Keeps an ordered list of bands, in which a member is either the state of a band of the open file
// or a reference to a band from elsewhere. Add and Remove copy the list, change the copy and hand
// it to put(), so a list taken with bandList() stays whole while it is read. Band objects for the
// file's own bands are made on demand from the stored state. Block access goes by a band's number
// in the file, not by its place in the list, so it still reaches bands that callers moved or
// removed.
Ref<IRasterBand> RasterDataset::bandAt(size_t index) { return bandOf(bandList()->at(index)); }
Ref<IRasterBand> RasterDataset::bandOf(const Member& member) {
    return member.foreign ? member.foreign
                          : Ref<IRasterBand>(RasterBand::of(Ref<IRasterDataset2>(this), openDataset_, member.ownState));
}
HRESULT RasterDataset::Item(int32_t index, IRasterBand** band) {
    if (!band) return E_POINTER;
    *band = nullptr;
    // The list is fetched once, so the size test and the access below see the same members even if
    // another thread replaces the list in between.
    const Members all = bandList();
    if (!openDataset_->isOpen() || index < 0 || index >= static_cast<int32_t>(all->size())) return E_FAIL;
    return guarded([&] { return give(band, bandOf((*all)[static_cast<size_t>(index)])); });
}
HRESULT RasterDataset::get_Count(int32_t* count) {
    // The comma operator calls file() first and drops its result. The count is that of the list,
    // so it includes foreign bands and leaves out removed ones.
    return guarded([&] { return give(count, (file(), static_cast<int32_t>(bandList()->size()))); });
}
HRESULT RasterDataset::Add(IRasterBand* band, int32_t index) {
    if (!band) return E_POINTER;
    return guarded([&] {
        file();
        std::vector<Member> members = *bandList();
        // An index equal to the size is allowed and appends: with three bands, 3 puts the new one
        // last and 0 moves all others up by one.
        if (index < 0 || index > static_cast<int32_t>(members.size()))
            fail(E_FAIL, "There is no such place among the bands.");
        // A band of this dataset holds a reference to the dataset. Only the band's state is stored here, as a reference
        // back would keep both alive forever.
        const Ref<RasterBand> own = implementation<RasterBand>(band);
        // The state is null for a band of another class as well as for one that doesn't belong to
        // this open dataset. Both are then stored as foreign bands, by reference.
        const std::shared_ptr<BandState> state = own ? own->stateIn(openDataset_) : nullptr;
        if (state) state->isAttached = true;
        members.insert(members.begin() + index, state ? Member{state, nullptr} : Member{nullptr, Ref(band)});
        put(std::move(members));
    });
}
HRESULT RasterDataset::Remove(int32_t index) {
    return guarded([&] {
        file();
        std::vector<Member> all = *bandList();
        if (index < 0 || index >= static_cast<int32_t>(all.size())) fail(E_FAIL, "There is no such band.");
        const std::shared_ptr<BandState> own = all[static_cast<size_t>(index)].ownState;
        all.erase(all.begin() + index);
        // The same band may be in the list more than once. With A, B, A, removing index 0 leaves A
        // attached, because it is still found at the end; removing that one too detaches it.
        if (own) own->isAttached = std::ranges::any_of(all, [&](const Member& one) { return one.ownState == own; });
        put(std::move(all));
    });
}
HRESULT RasterDataset::Clear() {
    return guarded([&] {
        file();
        dropBands();
    });
}
HRESULT RasterDataset::AppendBands(IRasterBandCollection* bands) {
    if (!bands) return E_POINTER;
    return guarded([&] {
        // The bands go in one by one, so when one fails, those before it stay in the list.
        for (const Ref<IRasterBand>& band : bandsIn(bands)) check(AppendBand(band.get()));
    });
}

HRESULT RasterDataset::get_Present(VARIANT_BOOL* present) {
    if (!present) return E_POINTER;
    return guarded([&] {
        const auto info = file()->info();
        // all_of is true for an empty range, so without the first test a file that has no bands
        // would count as having pyramids.
        return give(present,
                    !info->bands.empty() && std::all_of(info->bands.begin(), info->bands.end(),
                                                        [](const BandInfo& band) { return !band.pyramids.empty(); }));
    });
}
HRESULT RasterDataset::get_Levels(int32_t* levels) {
    // at() in bandAt throws when the list is empty, so there is no access past its end.
    return guarded([&] { return bandAt(0).query<IRasterPyramid>()->get_Levels(levels); });
}
HRESULT RasterDataset::get_CoarsestCellSize(IPnt** size) {
    return guarded([&] { return bandAt(0).query<IRasterPyramid>()->get_CoarsestCellSize(size); });
}
// Building the pyramids of one band builds those of the whole file.
HRESULT RasterDataset::Create() {
    return guarded([&] { return bandAt(0).query<IRasterPyramid>()->Create(); });
}

// ---- blocks and key properties

void RasterDataset::readBlock(int32_t level, int32_t x, int32_t y, int32_t band, IPixelBlock* block) {
    // The cells of a pyramid level are a little smaller than two cells of the level below if that has an odd number of
    // columns or rows.
    const auto shape = file()->shape();
    const GridGeometry grid = gridOfLevel(shape->grid, level);
    // These factors turn cells of the level into cells of the full grid. If 101 columns become 51,
    // a cell spans 1.98 columns, and a block at x = 50 starts at column 99.02; a plain factor of 2
    // would put it at 100.
    const double cellsAcross = static_cast<double>(shape->grid.columns) / grid.columns,
                 cellsDown = static_cast<double>(shape->grid.rows) / grid.rows;
    const std::vector<Plane> planes = planesOf(block);
    // A negative band stands for all bands of the file. Otherwise one band is read, counted from
    // 0: band 2 gives first = 2 and count = 1, which is number 3 in the file.
    const int32_t first = std::max(band, 0), count = band < 0 ? static_cast<int32_t>(shape->bands.size()) : 1;
    // A block with fewer planes than bands gets just the first bands, whereas writeBlock refuses
    // such a block.
    for (int32_t i = 0; i < count && i < static_cast<int32_t>(planes.size()); ++i) {
        const Plane& plane = planes[static_cast<size_t>(i)];
        const Ref<RasterBand> own = ownBand(first + i + 1);
        // A band that was removed from the list has no band object, so its cells are read straight
        // from the file.
        const SourceBands pixels = own ? own->pixels() : SourceBands{file(), first + i + 1, 1};
        pixels.read({x * cellsAcross, y * cellsDown, plane.width * cellsAcross, plane.height * cellsDown}, {&plane, 1});
    }
}
void RasterDataset::writeBlock(int32_t x, int32_t y, int32_t band, IPixelBlock* block) {
    const auto info = file()->info();
    const std::vector<Plane> planes = planesOf(block);
    const size_t count = band < 0 ? info->bands.size() : 1;
    // Tested before the first cell is written, so a block that is too small changes nothing.
    if (planes.size() < count) fail(E_INVALIDARG, "The block has fewer planes than the dataset has bands.");
    const int32_t firstBand = std::max(band, 0) + 1;
    std::vector<Ref<RasterBand>> bands;
    for (size_t i = 0; i < count; ++i) bands.push_back(ownBand(firstBand + static_cast<int32_t>(i)));
    // If no band is stashing, all planes go to the file in a single call. As soon as one is, the
    // planes are written separately, so that each listed band gets its cells through its own
    // writePixels.
    if (std::none_of(bands.begin(), bands.end(), [](const auto& own) { return own && own->isStashing(); }))
        return writeInside(*file(), firstBand, x, y, std::span(planes).first(count));
    for (size_t i = 0; i < count; ++i)
        if (bands[i]) bands[i]->writePixels(x, y, planes[i]);
        else writeInside(*file(), firstBand + static_cast<int32_t>(i), x, y, {&planes[i], 1});
}
Ref<RasterBand> RasterDataset::ownBand(int32_t number) {
    // The search compares numbers, as Add and Remove may have changed the order. The local pointer
    // keeps the list alive during the loop.
    for (const Members all = bandList(); const Member& member : *all)
        if (member.ownState && member.ownState->number == number)
            return RasterBand::of(Ref<IRasterDataset2>(this), openDataset_, member.ownState);
    return nullptr;
}

HRESULT RasterDataset::GetBandProperty(BSTR name, int32_t band, VARIANT* value) {
    return guarded(value, [&] {
        // Callers count bands from 0 and the store counts from 1, so band 0 is looked up as 1. A
        // property that isn't there gives E_FAIL.
        auto found = keyProperty(*file(), bstrToUtf8(name), band + 1);
        return found ? (*value = found->detach(), S_OK) : E_FAIL;
    });
}
HRESULT RasterDataset::SetBandProperty(BSTR name, int32_t band, VARIANT value) {
    return guarded([&] { setKeyProperty(*file(), bstrToUtf8(name), Variant(value), band + 1); });
}
HRESULT RasterDataset::RemoveBandProperty(BSTR name, int32_t band) {
    // Removing is setting without a value.
    return guarded([&] { setKeyProperty(*file(), bstrToUtf8(name), std::nullopt, band + 1); });
}
std::map<std::string, Variant> RasterDataset::propertiesOfBand(int32_t band) {
    return keyProperties(*file(), band + 1);
}

}  // namespace vexa
