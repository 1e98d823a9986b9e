// The editing operations that a band and a transaction on it have in common. Both stand for the same edits, which lie
// in the band's journal.
#pragma once

#include <vexa/raster_edit.h>

#include "platform/com/object.h"

namespace vexa {

class RasterBand;

class BandTransaction : public IRasterTransaction2 {
public:
    OBJECT_PART(IRasterTransaction2);

    HRESULT put_MaxOperations(int32_t count) override;
    HRESULT Commit() override;
    HRESULT BeginOperation() override;
    HRESULT EndOperation() override;
    HRESULT Undo(int32_t steps, int32_t* left) override;
    HRESULT get_MaxOperations(int32_t* count) override;
    HRESULT IsAreaEdited(int32_t left, int32_t top, int32_t right, int32_t bottom, VARIANT_BOOL* edited) override;
    HRESULT get_EditedExtent(IEnvelope** extent) override;

protected:
    virtual RasterBand& editedBand() = 0;  // raises E_PENDING when there is no band yet
    // The transaction whose open operations are given up when it closes; null for a band, whose operations outlive its
    // object.
    virtual const BandTransaction* closer() const { return nullptr; }
};

}  // namespace vexa
