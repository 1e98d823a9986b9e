// Editing the pixels of a band with undo. Every band of a raster dataset answers IRasterTransaction2:
//
//     const auto edit = band.query<IRasterTransaction2>();
//     check(edit->put_MaxOperations(20));        // edits of earlier sessions are available again
//     check(edit->BeginOperation());             // from here on, pixels written into the band are kept aside,
//     check(band.query<IRawPixels>()->Write(topLeft.get(), block.get()));   // but all who read the band see them
//     check(edit->EndOperation());
//     check(edit->Undo(1, nullptr));             // Undo(-1, ...) redoes it
//     check(edit->Commit());                     // writes the edits into the dataset
//
// Statistics and histograms describe the stored dataset, so they include edits only after Commit. Uncommitted edits
// belong to the raster that they were made in. If another file has taken its place, they are kept until the first one is
// back, and the log tells where. Another raster of the same size that is written into the same file isn't noticed.
#pragma once

#include <vexa/raster_dataset.h>

namespace vexa {

struct IRasterTransaction : IUnknown {
    static constexpr Guid iid{"3BE922F3-6934-40A5-A82E-C368CB13995B"};
    // How many operations can be undone; older ones become final. Setting another number drops all edits.
    virtual HRESULT put_MaxOperations(int32_t count) = 0;
    virtual HRESULT Commit() = 0;
    virtual HRESULT BeginOperation() = 0;  // a nested operation becomes part of the outer one
    virtual HRESULT EndOperation() = 0;
    virtual HRESULT Undo(int32_t steps, int32_t* left) = 0;  // `left`: how many could still be undone
    virtual HRESULT get_MaxOperations(int32_t* count) = 0;
};
struct IRasterTransaction2 : IRasterTransaction {
    using Base = IRasterTransaction;
    static constexpr Guid iid{"67DC87A5-3ADD-4724-BE20-4FAED8EEFAA3"};
    // S_FALSE when the area has no edits. Edits that only touch the area count, too.
    virtual HRESULT IsAreaEdited(int32_t left, int32_t top, int32_t right, int32_t bottom, VARIANT_BOOL* edited) = 0;
    virtual HRESULT get_EditedExtent(IEnvelope** extent) = 0;  // in map coordinates; empty without edits
};

// Gives the same edits to callers that handle blocks themselves. Class RasterTransaction.
struct IStash : IUnknown {
    static constexpr Guid iid{"10318D36-5615-481C-B773-1886C8089890"};
    virtual HRESULT Open(IRasterBand* band, int16_t mode) = 0;
    // The edits are kept for the next time, and other open transactions go on with them. An operation that this object
    // has begun and not ended is dropped.
    virtual HRESULT Close() = 0;
    virtual HRESULT ApplyEdits(IPnt* topLeft, IPixelBlock* block) = 0;  // lays the edits over the block
    // Adds the block to the edits of the current operation.
    virtual HRESULT StashBlock(IPnt* topLeft, IPixelBlock* block) = 0;
    virtual HRESULT get_IsCommitting(VARIANT_BOOL* committing) = 0;
};

namespace classes {
// Answers IRasterTransaction2, IStash.
inline constexpr Guid RasterTransaction{"6678CF73-6A0C-418E-8903-A34B21A4A382"};
}  // namespace classes

}  // namespace vexa
