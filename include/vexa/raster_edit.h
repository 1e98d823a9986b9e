// Editing the pixels of a band with undo. Every band of a raster dataset answers IRasterTransaction2:
//
//     const auto edit = band.query<IRasterTransaction2>();
//     check(edit->put_MaxOperations(20));        // edits of an earlier day are there again
//     check(edit->BeginOperation());             // from here on, what is written into the band is kept aside;
//     check(band.query<IRawPixels>()->Write(topLeft.get(), block.get()));   // whoever reads it sees it
//     check(edit->EndOperation());
//     check(edit->Undo(1, nullptr));             // Undo(-1, ...) does it again
//     check(edit->Commit());                     // into the dataset
//
// Statistics and histograms tell of the dataset, and so know of edits once they are committed. Edits that aren't committed belong to
// the raster that they were made in: where another one has taken its file's place they are kept until it is back, and the log
// names where.
#pragma once

#include <vexa/raster_dataset.h>

namespace vexa {

struct IRasterTransaction : IUnknown {
    static constexpr Guid iid{"3BE922F3-6934-40A5-A82E-C368CB13995B"};
    // How many operations can be undone; older ones stay for good. Another number than now drops all edits.
    virtual HRESULT put_MaxOperations(int32_t count) = 0;
    virtual HRESULT Commit() = 0;
    virtual HRESULT BeginOperation() = 0;  // one within another belongs to that
    virtual HRESULT EndOperation() = 0;
    virtual HRESULT Undo(int32_t steps, int32_t* left) = 0;  // `left`: how many could still be undone
    virtual HRESULT get_MaxOperations(int32_t* count) = 0;
};
struct IRasterTransaction2 : IRasterTransaction {
    using Base = IRasterTransaction;
    static constexpr Guid iid{"67DC87A5-3ADD-4724-BE20-4FAED8EEFAA3"};
    // S_FALSE when it isn't. Areas that only touch count, too.
    virtual HRESULT IsAreaEdited(int32_t left, int32_t top, int32_t right, int32_t bottom, VARIANT_BOOL* edited) = 0;
    virtual HRESULT get_EditedExtent(IEnvelope** extent) = 0;  // on the map; empty without edits
};

// The same edits, block by block. Class RasterTransaction.
struct IStash : IUnknown {
    static constexpr Guid iid{"10318D36-5615-481C-B773-1886C8089890"};
    virtual HRESULT Open(IRasterBand* band, int16_t mode) = 0;
    // The edits wait for the next time; others go on with them. An operation that this object has begun and not ended is given up.
    virtual HRESULT Close() = 0;
    virtual HRESULT ApplyEdits(IPnt* topLeft, IPixelBlock* block) = 0;
    virtual HRESULT StashBlock(IPnt* topLeft, IPixelBlock* block) = 0;
    virtual HRESULT get_IsCommitting(VARIANT_BOOL* committing) = 0;
};

namespace classes {
// Answers IRasterTransaction2, IStash.
inline constexpr Guid RasterTransaction{"6678CF73-6A0C-418E-8903-A34B21A4A382"};
}  // namespace classes

}  // namespace vexa
