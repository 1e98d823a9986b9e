/*
 * Passes the editing calls of a band or its transaction on to the journal of the band that
 * editedBand gives, so both see the same edits. The band is asked for inside guarded in each call,
 * because there may be none yet. Begin and end also hand over closer(), by which the journal can
 * tell a transaction's operations from the band's own.
 */
#include "raster/band_transaction.h"

#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"
#include "raster/edited_band.h"
#include "raster/raster_band.h"

namespace vexa {

HRESULT BandTransaction::put_MaxOperations(int32_t count) {
    return guarded([&] {
        const auto edits = editedBand().edits();
        // Setting the count that already applies leaves the journal untouched.
        if (count != edits->maxOperations()) edits->start(count);
    });
}
HRESULT BandTransaction::get_MaxOperations(int32_t* count) {
    if (!count) return E_POINTER;
    return guarded([&] { return give(count, editedBand().edits()->maxOperations()); });
}
HRESULT BandTransaction::BeginOperation() {
    return guarded([&] { editedBand().edits()->begin(closer()); });
}
HRESULT BandTransaction::EndOperation() {
    return guarded([&] { editedBand().edits()->end(closer()); });
}
HRESULT BandTransaction::Undo(int32_t steps, int32_t* left) {
    return guarded([&] {
        const auto edits = editedBand().edits();
        edits->undo(steps);
        // The number of steps that remain is optional, so null is fine here.
        if (left) *left = edits->undoable();
    });
}
HRESULT BandTransaction::Commit() {
    return guarded([&] { editedBand().commitEdits(); });
}

HRESULT BandTransaction::IsAreaEdited(int32_t left, int32_t top, int32_t right, int32_t bottom, VARIANT_BOOL* edited) {
    return guarded([&] {
        const std::vector<EditedArea> areas = editedBand().edits()->editedAreas();
        const bool isEdited = std::any_of(areas.begin(), areas.end(), [&](const EditedArea& area) {
            return left <= area.right && right >= area.left && top <= area.bottom && bottom >= area.top;
        });
        if (edited) *edited = isEdited ? VARIANT_TRUE : VARIANT_FALSE;
        // The answer is also the result code, so callers may pass null for edited.
        return isEdited ? S_OK : S_FALSE;
    });
}
HRESULT BandTransaction::get_EditedExtent(IEnvelope** extent) {
    if (!extent) return E_INVALIDARG;
    *extent = nullptr;
    return guarded([&] {
        RasterBand& band = editedBand();
        EditedArea commonArea;
        for (const EditedArea& area : band.edits()->editedAreas()) commonArea = commonArea.with(area);
        Ref<IEnvelope> box;
        Ref<IPnt> cell;
        check(band.get_Extent(box.out()));
        check(band.MeanCellSize(cell.out()));
        const Box2 map = boxOf(box.get());
        const auto [width, height] = coordsOf(cell.get());
        // Without edits the envelope is empty, which is no error. Otherwise cells become map
        // coordinates, rows counting down from the top: with yMax 1000 and cells 5 high, bottom 20
        // gives 900.
        if (commonArea.isEmpty()) check(box->SetEmpty());
        else
            check(box->PutCoords(map.xMin + commonArea.left * width, map.yMax - commonArea.bottom * height,
                                 map.xMin + commonArea.right * width, map.yMax - commonArea.top * height));
        return give(extent, box);
    });
}

}  // namespace vexa
