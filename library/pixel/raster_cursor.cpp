// Reads a raster block by block into one pixel block. Each read is timed. The totals are written to the raster log at
// the end, or at the first failure.
#include <vexa/pixel_access.h>

#include "pixel/block_walk.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/raster_core/block_planes.h"
#include "common/raster_log.h"

#include <chrono>
#include <cstdio>

namespace vexa {
namespace {

// The code is negative, so it counts as a failure if the repeated read returns it too.
constexpr HRESULT readAgain = static_cast<HRESULT>(0x80045320);

// Rounds halves up: 127.5 gives 128. Sizes below 0.5, not-a-number and sizes from 2147483647 on
// give 0, which InitEx refuses. The bounds are tested first, as a cast out of range is undefined.
int32_t roundedSize(double size) { return size >= 0.5 && size < 2147483647 ? static_cast<int32_t>(size + 0.5) : 0; }

class ReadTimes {
public:
    HRESULT measure(auto&& read) {
        const auto start = std::chrono::steady_clock::now();
        const HRESULT result = read();
        // Each read adds its whole milliseconds: one of 1.9 ms adds 1.
        milliseconds_ +=
            std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start).count();
        ++count_;
        return result;
    }
    void report() {
        // Without reads there is no average, so nothing is written. As the totals are zeroed
        // below, a second report in a row is silent. Three reads of 500 ms give a total of 1.500
        // and an average of 0.500.
        if (count_ == 0) return;
        const auto total = static_cast<double>(milliseconds_);
        char line[200];
        std::snprintf(line, sizeof line,
                      "RasterCursor::Next: total = %.3f seconds, average = %.3f seconds, count = %lld", total / 1000,
                      total / static_cast<double>(count_) / 1000, static_cast<long long>(count_));
        *this = {};
        WriteRasterLog(line);
    }

private:
    int64_t milliseconds_ = 0, count_ = 0;
};

// InitEx plans the walk and already reads the first block, so a caller uses that block before it
// calls Next. Next moves `walk_` on, fits `block_` to the area, sets `topLeft_` to its corner and
// reads.
class RasterCursor final : public Object<RasterCursor, IRasterCursor, IRasterCursorImpl> {
public:
    static constexpr Guid clsid = classes::RasterCursor;
    static constexpr auto className = "RasterCursor";

    HRESULT get_TopLeft(IPnt** topLeft) override { return give(topLeft, topLeft_); }
    HRESULT get_PixelBlock(IPixelBlock** block) override { return give(block, block_); }
    PROPERTY(VARIANT_BOOL, TrimBlocks, trim_);

    HRESULT Init(IRaster* raster, IPnt* blockSize) override { return InitEx(raster, blockSize, 0, 0, 0, 0); }
    HRESULT InitEx(IRaster* raster, IPnt* blockSize, int32_t column, int32_t row, int32_t width,
                   int32_t height) override {
        return guarded([&] {
            // Forgets everything about an earlier raster.
            raster_ = Ref(raster);
            // A block made by the earlier raster mustn't serve the new one, which makeBlock would
            // allow if the sizes were equal.
            block_ = nullptr;
            walk_ = {};
            isFirst_ = false;
            if (!raster) fail(E_INVALIDARG, "There is no raster to read.");
            const auto properties = queryAs<IRasterImpl>(raster);
            if (!properties) fail(E_INVALIDARG, "This raster doesn't tell its size.");
            int32_t bands = 0;
            check(properties->get_BandCount(&bands));
            if (bands == 0) return E_PENDING;

            // One size below 1 is enough for both to be taken from the raster.
            if (width < 1 || height < 1) {
                check(properties->get_Width(&width));
                check(properties->get_Height(&height));
            }
            // Without a given block size the area is read in strips: 1000 by 300 pixels give
            // blocks of 1000 by 128.
            int32_t blockWidth = width, blockHeight = std::min(height, 128);
            if (blockSize) {
                const auto [x, y] = coordsOf(blockSize);
                blockWidth = roundedSize(x);
                blockHeight = roundedSize(y);
                if (blockWidth < 1 || blockHeight < 1) fail(E_INVALIDARG, "The block has no pixels.");
            }
            // Blocks of 256 by 256 for an area of 100 by 300 become 100 by 256.
            if (trim_) {
                blockWidth = std::min(blockWidth, width);
                blockHeight = std::min(blockHeight, height);
            }
            walk_ = BlockWalk({column, row, width, height}, blockWidth, blockHeight);
            times_ = {};
            return Next(nullptr);
        });
    }

    HRESULT Reset() override {
        // The first block is still in `block_`, so it needn't be read again.
        if (isFirst_) return S_OK;
        walk_.restart();
        return Next(nullptr);
    }

    HRESULT Next(VARIANT_BOOL* more) override {
        if (more) *more = VARIANT_FALSE;
        return guarded([&] {
            // Asked before nextBlock moves the walk on. `isFirst_` becomes true only after a
            // successful read; otherwise Reset would take a failed first block for one already
            // read.
            const bool isFirst = !walk_.hasStarted();
            isFirst_ = false;
            CellWindow area;
            if (!walk_.nextBlock(area)) {
                times_.report();
                return S_FALSE;
            }
            // The inner guard turns a failure into a code, so that the times are still reported
            // before it is returned.
            const HRESULT result = vexa::guarded([&] {
                makeBlock(area);
                check(topLeft_->SetCoords(static_cast<double>(area.column), static_cast<double>(area.row)));
            });
            if (result < 0) {
                times_.report();
                return result;
            }
            const auto read = [&] { return raster_->Read(topLeft_.get(), block_.get()); };
            HRESULT status = times_.measure(read);
            // Repeated once only. Both reads count in the times.
            if (status == readAgain) {
                WriteRasterLog("RasterCursor::Next: got return code = " + std::to_string(status) + ", retry...");
                status = times_.measure(read);
            }
            if (status < 0) {
                times_.report();
                WriteRasterLog("RasterCursor::Next: error = " + std::to_string(status));
                return status;
            }
            isFirst_ = isFirst;
            if (more) *more = VARIANT_TRUE;
            return S_OK;
        });
    }

private:
    // With `trim_`, smaller blocks at the edges get a pixel block of their own size; otherwise one of full size serves
    // all.
    void makeBlock(const CellWindow& area) {
        const int64_t width = trim_ ? area.columns : walk_.blockWidth(),
                      height = trim_ ? area.rows : walk_.blockHeight();
        // With `trim_`, blocks of 256 columns over an area 600 wide end with one of 88, which
        // needs a new pixel block.
        if (block_ && width == width_ && height == height_) return;
        // If the creation fails, no block of the old size remains that a later call could reuse.
        block_ = nullptr;
        check(raster_->CreatePixelBlock(newPnt(width, height).get(), block_.out()));
        if (!block_) fail(E_FAIL, "The raster made no block to read into.");
        width_ = width;
        height_ = height;
    }

    Ref<IRaster> raster_;
    Ref<IPixelBlock> block_;
    const Ref<IPnt> topLeft_ = newPnt(0, 0);
    BlockWalk walk_;
    bool isFirst_ = false;  // true while the cursor stands on the first block, which is already read
    int64_t width_ = 0, height_ = 0;
    bool trim_ = true;
    ReadTimes times_;
};
REGISTER_CLASS(RasterCursor);

}  // namespace
}  // namespace vexa
