// A transaction in which a caller stashes blocks of edits and lays them over pixels itself. The edits are those of the
// band: as long as the transaction is open, everyone who reads the band sees them.
#include "platform/com/class_entry.h"
#include "platform/raster_core/block_planes.h"
#include "raster/edit_journal.h"
#include "raster/raster_band.h"

#include <cmath>

namespace vexa {
namespace {

// Holds at most one band at a time. Open sets band_ and opens the band's edits, Close does the
// reverse, and the methods that touch pixels reach the journal through editedBand(), which refuses
// while there is no band.
class RasterTransaction final : public Object<RasterTransaction, IStash, BandTransaction> {
public:
    static constexpr Guid clsid = classes::RasterTransaction;
    static constexpr auto className = "RasterTransaction";

    // A caller that drops its last reference without calling Close still gives the band's edits
    // back.
    void lastRelease() override { Close(); }

    HRESULT Open(IRasterBand* band, int16_t) override {
        const Ref<RasterBand> own = band ? implementation<RasterBand>(band) : nullptr;
        if (!own) return E_INVALIDARG;
        // The new band is checked before this, so a bad argument leaves the current band open.
        // band_ is set after openEdits has succeeded, or else Close would later give back an
        // opening that never took place.
        Close();
        return guarded([&] {
            own->openEdits();
            band_ = own;
        });
    }
    HRESULT Close() override {
        return guarded([&] {
            // band_ is emptied before closeEdits runs, so a second Close finds nothing to do.
            if (const Ref<RasterBand> band = std::exchange(band_, nullptr)) band->closeEdits(*this);
        });
    }
    HRESULT ApplyEdits(IPnt* topLeft, IPixelBlock* block) override {
        if (!topLeft || !block) return E_POINTER;
        return guarded([&] {
            const auto edits = editedBand().edits();
            if (edits->undoable() == 0 && !edits->hasEdits()) fail(E_FAIL, "Nothing was edited.");
            const auto [x, y] = coordsOf(topLeft);
            // Rounds to the nearest pixel, whereas StashBlock cuts the fraction off: 3.9 becomes 4
            // here and 3 there.
            return withPosition(
                std::floor(x + 0.5), std::floor(y + 0.5), planeOf(block, 0),
                [&](int32_t column, int32_t row, const Plane& plane) { edits->apply(column, row, plane); });
        });
    }
    HRESULT StashBlock(IPnt* topLeft, IPixelBlock* block) override {
        if (!topLeft || !block) return E_POINTER;
        return guarded([&] {
            const auto edits = editedBand().edits();
            const auto [x, y] = coordsOf(topLeft);
            return withPosition(std::trunc(x), std::trunc(y), planeOf(block, 0),
                                [&](int32_t column, int32_t row, const Plane& plane) {
                                    if (!edits->stash(column, row, plane))
                                        fail(E_FAIL, "No operation is open that could take the pixels.");
                                });
        });
    }
    // The answer is given twice, so committing may be null and the result still tells it.
    HRESULT get_IsCommitting(VARIANT_BOOL* committing) override {
        const bool is = band_ && band_->isCommitting();
        if (committing) *committing = is ? VARIANT_TRUE : VARIANT_FALSE;
        return is ? S_OK : S_FALSE;
    }

private:
    RasterBand& editedBand() override {
        // Has to leave the method, since the next line dereferences band_. Callers run inside
        // guarded, which turns the failure into their result.
        if (!band_) fail(E_PENDING, "The transaction has no band yet.");
        return *band_;
    }
    const BandTransaction* closer() const override { return this; }
    // Blocks at a position far to the left or above are callers' mark for "no position".
    template<class Work> static HRESULT withPosition(double x, double y, const Plane& plane, Work&& work) {
        constexpr double nowhere = -(1 << 30);
        // The right and lower edges are compared with -1073741824. A block 2 pixels wide at x =
        // -2e9 ends at -1999999998, so it is skipped without an error.
        if (x + plane.width < nowhere || y + plane.height < nowhere) return S_FALSE;
        // The condition is negated as a whole so that NaN, for which each comparison is false,
        // fails too. The sums are doubles and can't overflow, and what passes fits the casts
        // below.
        if (!(x >= INT32_MIN && y >= INT32_MIN && x + plane.width <= INT32_MAX && y + plane.height <= INT32_MAX))
            fail(E_INVALIDARG, "There is no such pixel.");
        work(static_cast<int32_t>(x), static_cast<int32_t>(y), plane);
        return S_OK;
    }

    Ref<RasterBand> band_;
};
REGISTER_CLASS(RasterTransaction);

}  // namespace
}  // namespace vexa
