// Blocks of cells that operations exchange. Their boxes and pixels may come from files, so every copy is clipped to the
// pixels that exist.
#include <vexa/operation_blocks.h>

#include "operation/framework/block_grid.h"
#include "platform/core/file.h"
#include "platform/core/pack.h"
#include "platform/core/path.h"
#include "platform/core/persisted.h"
#include "platform/core/scratch.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/owned_plane.h"

#include <filesystem>

namespace vexa {
namespace {

// Directions are numbered the same way in get_Position() and strip(): 0 to 3 are left, top, right
// and bottom, 4 to 7 are the corners, clockwise from the top left.
constexpr size_t sides = 8;
constexpr Versions blockVersions = Versions::from(9, 2);

struct PlacedBox {
    int32_t column = 0, row = 0, width = 0, height = 0;
    operator Box() const { return {column, row, width, height}; }
    // With 2^29 = 536870912 as the limit, column + width reaches at most 2^30, and so does the
    // doubled width in get_Position(); both fit into 32 bits. A size of zero passes.
    void check() const {
        constexpr int32_t most = 1 << 29;  // prevents overflow in sums of these numbers
        for (const int32_t place : {column, row})
            if (place < -most || place > most) fail(E_INVALIDARG, "A block lies too far away.");
        for (const int32_t size : {width, height})
            if (size < 0 || size > most) fail(E_INVALIDARG, "A block has no such size.");
    }
};

// The cells are cleared at once because copyOverlap() writes only where two boxes meet and leaves
// the rest of the target as it was.
Ref<IPixelBlock> emptyPixels(int32_t planes, const Box& box, rstPixelType type) {
    Ref<IPixelBlock> pixels = newPixelBlock({planes, box.width, box.height, type});
    check(pixels.query<IPixelBlockImpl>()->Clear());
    return pixels;
}

// The smaller of both sizes counts. A box of 100 x 100 cells whose pixel block has only 64 x 64
// yields 64 x 64 at the same origin, and pixels beyond the box are ignored as well.
Box coveredBy(IPixelBlock* pixels, const Box& box) {
    const BlockShape shape = shapeOf(pixels);
    return {box.column, box.row, std::min(box.width, shape.width), std::min(box.height, shape.height)};
}

// Copies the pixels that lie in both boxes.
void copyOverlap(IPixelBlock* from, const Box& fromBox, IPixelBlock* to, const Box& toBox) {
    // Both boxes are in cells of the raster. If the source covers columns 0 to 99 and the target
    // columns 90 to 139, the common box has columns 90 to 99, which are read at offset 90 and
    // written at offset 0.
    const Box commonBox = fmm::intersection(coveredBy(from, fromBox), coveredBy(to, toBox));
    if (commonBox.empty()) return;
    const std::vector<Plane> source = planesOf(from), target = planesOf(to);
    // Planes are matched by index. Surplus planes of the target keep their values, and those of
    // the source are left out.
    for (size_t i = 0; i < std::min(source.size(), target.size()); ++i) {
        // Two planes of the common size lie between source and target: the first has the source's
        // type, the second the target's. So copyPart() only deals with offsets and convertPlane()
        // only with types.
        const OwnedPlane part(commonBox.width, commonBox.height, source[i].type);
        copyPart(source[i], commonBox.column - fromBox.column, commonBox.row - fromBox.row, part.plane(), 0, 0,
                 commonBox.width, commonBox.height);
        const OwnedPlane converted(commonBox.width, commonBox.height, target[i].type);
        convertPlane(part.plane(), converted.plane());
        copyPart(converted.plane(), 0, 0, target[i], commonBox.column - toBox.column, commonBox.row - toBox.row,
                 commonBox.width, commonBox.height);
    }
}

// Holds a block's pixels while they aren't in memory.
class PixelFile {
public:
    // Writes the blocks one after another without a count. load() reads as many objects as its
    // span has elements, so both need spans of the same length and order.
    void save(const std::string& folder, std::span<const Ref<IPixelBlock>> blocks) {
        if (folder.empty() || !std::filesystem::is_directory(folder))
            fail(E_INVALIDARG, "There is no folder \"" + folder + "\" for a block's pixels.");
        const Ref<IBlobStream> stream = newMemoryStream();
        for (const Ref<IPixelBlock>& block : blocks) SaveObject(block.get(), stream.get(), true);
        const std::span<const uint8_t> bytes = bytesIn(*stream);
        const std::string path = joinPath(folder, GetUniqueName("block_") + ".dat");
        // file_ and path_ are replaced only after the write has succeeded, so that a failed save
        // leaves the previous file in place for load().
        ScratchFileHelper file(path);
        // The mode 0600 lets only the file's owner read and write it.
        replaceFile(path, {reinterpret_cast<const char*>(bytes.data()), bytes.size()}, 0600);
        file_ = std::move(file);  // the previous file is deleted
        path_ = path;
    }
    // The objects are collected in a vector first and moved to the caller when the last one has
    // been read, so a failure halfway doesn't leave a mixture of old and new blocks.
    void load(std::span<Ref<IPixelBlock>> blocks) const {
        if (path_.empty()) fail(E_FAIL, "Missing block file");
        try {
            const std::string content = readFile(path_);
            const Ref<IBlobStream> stream =
                newBlobStream({reinterpret_cast<const uint8_t*>(content.data()), content.size()});
            std::vector<Ref<IPixelBlock>> found;
            for (size_t i = 0; i < blocks.size(); ++i) found.push_back(LoadObject<IPixelBlock>(stream.get()));
            std::ranges::move(found, blocks.begin());
        } catch (const Failure& failure) {
            // The digit in parentheses tells whether the file still exists, which distinguishes a
            // lost file from a damaged one.
            fail(failure.code(), "Failed to load block file: " + path_ + " (" + (fileExists(path_) ? "1" : "0") + ") " +
                                     failure.text());
        }
    }
    // Stays true after load(), as the path is kept. It means that pixels were saved at some time,
    // not that they are absent from memory; loadPixels() checks the latter.
    bool holdsPixels() const { return !path_.empty(); }

private:
    std::string path_;
    ScratchFileHelper file_;
};

// The common part of both kinds of blocks. `Self` provides `box()`, `pixels()` (a single pixel block, or one for each
// side), and the rest of the interface.
template<class Self> class ExchangeBlock : public IBellmanBlock {
public:
    OBJECT_PART(IBellmanBlock);

    HRESULT get_Extent(int32_t* column, int32_t* row, int32_t* width, int32_t* height) override {
        const PlacedBox& box = self().state.box;
        if (column) *column = box.column;
        if (row) *row = box.row;
        if (width) *width = box.width;
        if (height) *height = box.height;
        return S_OK;
    }
    // Dropping the file is as important as resetting the state: with the old path, holdsPixels()
    // would remain true and the next access could load old pixels into a new box.
    HRESULT Clear() override {
        self().state = {};
        file_ = {};
        return S_OK;
    }
    HRESULT get_Position(int32_t* column, int32_t* row) override {
        // The position of each side and corner, in halves of the box's width and height.
        static constexpr std::array<int32_t, sides> right{0, 1, 2, 1, 0, 2, 2, 0}, down{1, 0, 1, 2, 0, 0, 2, 2};
        // The conversion to unsigned turns negative directions into large numbers, so one
        // comparison rejects both ends. State::check() doesn't look at the direction, so a bad one
        // from a stream is noticed here.
        const auto side = static_cast<uint32_t>(self().state.direction);
        if (side >= sides) return E_FAIL;
        const PlacedBox& box = self().state.box;
        // For column 10 and width 5, the left side gives 10, the middle 10 + 5 / 2 = 12 and the
        // right side 15. The last is one cell past the box, so it already belongs to the
        // neighbour.
        if (column) *column = box.column + box.width * right[side] / 2;
        if (row) *row = box.row + box.height * down[side] / 2;
        return S_OK;
    }
    PROPERTY(int32_t, Direction, self().state.direction);
    HRESULT LoadFromFile() override {
        return guarded([&] { loadPixels(); });
    }
    HRESULT SaveToFile(BSTR folder) override {
        return guarded([&] {
            const std::string place = bstrToUtf8(folder);
            // This is a view of the state's own references, so setting its elements to null below
            // releases the pixels. That happens after the save, which throws on failure and
            // thereby keeps them in memory.
            auto blocks = self().state.pixels();
            // A second call in a row does nothing, since the pixels are already in the file. A
            // block that never had pixels ends here too.
            if (!inMemory()) return;
            file_.save(place, blocks);
            for (Ref<IPixelBlock>& block : blocks) block = nullptr;
        });
    }

protected:
    // One strip is enough as evidence, because saving and loading treat the blocks as a whole.
    // Asking for all of them would be wrong: strips without cells are null even in memory.
    bool inMemory() {
        return std::ranges::any_of(self().state.pixels(), [](const auto& block) { return bool(block); });
    }
    // Fails if there are neither pixels nor a file. Callers for which a block without pixels is
    // acceptable therefore ask holdsPixels() first.
    void loadPixels() {
        if (!inMemory()) file_.load(self().state.pixels());
    }
    PixelFile file_;

private:
    Self& self() { return static_cast<Self&>(*this); }
};

class BellmanBlock final
    : public Object<BellmanBlock, ExchangeBlock<BellmanBlock>, StreamForm<BellmanBlock>, VersionForm<BellmanBlock>> {
public:
    static constexpr Guid clsid = classes::BellmanBlock;
    static constexpr auto className = "BellmanBlock";
    static constexpr bool raisesErrors = true;
    static constexpr Versions versions = blockVersions;

    struct State {
        PlacedBox box;
        int32_t direction = 0;
        Ref<IPixelBlock> block;
        std::span<Ref<IPixelBlock>> pixels() { return {&block, 1}; }
        void fields(auto& a) {
            a("Column", box.column);
            a("Row", box.row);
            a("Direction", direction);
            a("PixelBlock", block);
            // Before version 2 the size wasn't stored and follows from the pixels, which is why
            // these have to be handled before this step.
            if (a.version < 2 && block) {
                const BlockShape shape = shapeOf(block.get());
                box.width = shape.width;
                box.height = shape.height;
            }
            a("Width", box.width, {.since = 2});
            a("Height", box.height, {.since = 2});
        }
        void check() const { box.check(); }
    };
    State state;

    HRESULT Create(int32_t column, int32_t row, int32_t width, int32_t height, int32_t planes,
                   rstPixelType type) override {
        return guarded([&] {
            // Comes before the checks, so a call with invalid arguments leaves an empty block, not
            // the former one.
            ExchangeBlock::Clear();
            const PlacedBox box{column, row, width, height};
            box.check();
            Ref<IPixelBlock> pixels;
            // Without planes, or with the type -1, the block has a box but no pixels.
            // CreateSubBlock() then answers E_PENDING.
            if (planes >= 1 && static_cast<int32_t>(type) != -1) pixels = emptyPixels(planes, box, type);
            state = {box, 0, std::move(pixels)};
        });
    }
    // Gives out the block's own pixels, not a copy: BellmanBlockWithSharedRaster::CreateSubBlock()
    // fills a new block through them.
    HRESULT get_PixelBlock(IPixelBlock** pixels) override {
        return guarded([&] {
            if (file_.holdsPixels()) loadPixels();
            return give(pixels, state.block);
        });
    }
    HRESULT CreateSubBlock(int32_t column, int32_t row, int32_t width, int32_t height, int32_t direction,
                           IBellmanBlock** block) override {
        return guarded([&]() -> HRESULT {
            if (file_.holdsPixels()) loadPixels();
            if (!state.block) return E_PENDING;
            // The new box needn't lie inside of this block. If the block has columns 0 to 99 and
            // the part has columns 90 to 109, the first ten are copied and the others stay as
            // emptyPixels() made them.
            const PlacedBox box{column, row, width, height};
            box.check();
            const BlockShape shape = shapeOf(state.block.get());
            const Ref<BellmanBlock> part = make<BellmanBlock>();
            part->state = {box, direction, emptyPixels(shape.planes, box, shape.type)};
            copyOverlap(state.block.get(), state.box, part->state.block.get(), box);
            return give(block, part);
        });
    }
    HRESULT Save(IStream* stream, BOOL clearDirty) override {
        return guarded([&] {
            // While the pixels are in the file, the state has only null references, and these
            // would be written to the stream in their place.
            if (file_.holdsPixels()) loadPixels();
            check(StreamForm::Save(stream, clearDirty));
        });
    }
};
REGISTER_CLASS(BellmanBlock);

// Keeps only the cells along its edges, in eight strips. The cells inside stay in a raster that
// callers pass to each Read(), Write() or CreateSubBlock(), so this object holds no reference to
// it.
class BellmanBlockWithSharedRaster final
    : public Object<BellmanBlockWithSharedRaster, ExchangeBlock<BellmanBlockWithSharedRaster>,
                    IBellmanBlockWithSharedRaster, StreamForm<BellmanBlockWithSharedRaster>,
                    VersionForm<BellmanBlockWithSharedRaster>> {
public:
    static constexpr Guid clsid = classes::BellmanBlockWithSharedRaster;
    static constexpr auto className = "BellmanBlockWithSharedRaster";
    static constexpr bool raisesErrors = true;
    static constexpr Versions versions = blockVersions;

    struct State {
        PlacedBox box;
        int32_t marginWidth = 0, marginHeight = 0, direction = 0;
        // By direction. A strip is null if it has no cells, for example because the margin is 0,
        // or if the block was created without planes.
        std::array<Ref<IPixelBlock>, sides> strips;
        std::span<Ref<IPixelBlock>> pixels() { return strips; }
        void fields(auto& a) {
            a("Column", box.column);
            a("Row", box.row);
            a("Width", box.width);
            a("Height", box.height);
            a("MarginWidth", marginWidth);
            a("MarginHeight", marginHeight);
            a("Direction", direction);
            a("Strips", strips);
            if (a.reading && a.version < 2) fail(E_FAIL, "There were no such blocks before version 2.");
        }
        void check() const {
            box.check();
            // The margins may meet but not overlap: a width of 10 allows margins of 5, which leave
            // nothing inside, but not 6. They have no upper limit of their own, so doubling them
            // needs 64 bits.
            if (marginWidth < 0 || marginHeight < 0 || 2 * int64_t{marginWidth} > box.width ||
                2 * int64_t{marginHeight} > box.height)
                fail(E_INVALIDARG, "The edges of a block don't fit into it.");
        }
        Box innerBox() const { return Box(box).grown(-marginWidth, -marginHeight); }
        // The sides leave out the corners, so the strips and the inner box cover the block without
        // overlap. A box of 10 x 8 cells with margins of 2 and 1 has 6 x 6 cells inside, two sides
        // of 2 x 6, two of 6 x 1 and four corners of 2 x 1: 36 + 24 + 12 + 8 = 80.
        Box strip(size_t side) const {
            const Box inner = innerBox();
            const int32_t right = inner.endColumn(), bottom = inner.endRow();
            switch (side) {
                case 0: return {box.column, inner.row, marginWidth, inner.height};
                case 1: return {inner.column, box.row, inner.width, marginHeight};
                case 2: return {right, inner.row, marginWidth, inner.height};
                case 3: return {inner.column, bottom, inner.width, marginHeight};
                case 4: return {box.column, box.row, marginWidth, marginHeight};
                case 5: return {right, box.row, marginWidth, marginHeight};
                case 6: return {right, bottom, marginWidth, marginHeight};
                default: return {box.column, bottom, marginWidth, marginHeight};
            }
        }
    };
    State state;

    // IBellmanBlock
    HRESULT Create(int32_t, int32_t, int32_t, int32_t, int32_t, rstPixelType) override { return E_NOTIMPL; }
    // There is no single pixel block to give, as the cells are spread over the strips and the
    // shared raster. The caller's pointer is set to null before the error is returned.
    HRESULT get_PixelBlock(IPixelBlock** pixels) override { return pixels ? *pixels = nullptr, E_NOTIMPL : E_POINTER; }
    HRESULT CreateSubBlock(int32_t, int32_t, int32_t, int32_t, int32_t, IBellmanBlock** block) override {
        return block ? *block = nullptr, E_NOTIMPL : E_POINTER;
    }
    using ExchangeBlock::get_Extent;

    // IBellmanBlockWithSharedRaster
    HRESULT Create(int32_t column, int32_t row, int32_t width, int32_t height, int32_t planes, rstPixelType type,
                   int32_t marginWidth, int32_t marginHeight) override {
        return guarded([&] {
            ExchangeBlock::Clear();
            // Built separately and moved into the state at the end, so that a failure while the
            // strips are created doesn't leave some of them behind.
            State newState{{column, row, width, height}, marginWidth, marginHeight, 0, {}};
            newState.check();
            if (planes >= 1 && static_cast<int32_t>(type) != -1)
                for (size_t i = 0; i < sides; ++i)
                    if (const Box strip = newState.strip(i); !strip.empty())
                        newState.strips[i] = emptyPixels(planes, strip, type);
            state = std::move(newState);
        });
    }
    HRESULT get_Extent(int32_t* column, int32_t* row, int32_t* width, int32_t* height, int32_t* marginWidth,
                       int32_t* marginHeight) override {
        if (marginWidth) *marginWidth = state.marginWidth;
        if (marginHeight) *marginHeight = state.marginHeight;
        return get_Extent(column, row, width, height);
    }
    HRESULT get_EdgeBlock(int32_t direction, int32_t* column, int32_t* row, IPixelBlock** pixels) override {
        return guarded([&] {
            if (static_cast<uint32_t>(direction) >= sides) fail(E_INVALIDARG, "A block has eight sides and corners.");
            if (file_.holdsPixels()) loadPixels();
            const auto side = static_cast<size_t>(direction);
            const Box strip = state.strip(side);
            if (column) *column = strip.column;
            if (row) *row = strip.row;
            return give(pixels, state.strips[side]);
        });
    }
    HRESULT CreateSubBlock(int32_t column, int32_t row, int32_t width, int32_t height, int32_t direction,
                           IRaster* shared, IBellmanBlock** block) override {
        return guarded([&]() -> HRESULT {
            Ref<IPixelBlock> strip, pixels;
            check(get_EdgeBlock(direction, nullptr, nullptr, strip.out()));
            // The strip in this direction determines the planes and the type of the new block, so
            // nothing can be created without it, even if the requested cells lie elsewhere.
            if (!strip) return E_PENDING;
            const BlockShape shape = shapeOf(strip.get());
            const Ref<BellmanBlock> part = make<BellmanBlock>();
            check(part->Create(column, row, width, height, shape.planes, shape.type));
            check(part->put_Direction(direction));
            // These are the pixels of the new block itself, so the following Read() fills it
            // directly.
            check(part->get_PixelBlock(pixels.out()));
            check(Read(column, row, width, height, pixels.get(), shared));
            return give(block, part);
        });
    }
    HRESULT Read(int32_t column, int32_t row, int32_t width, int32_t height, IPixelBlock* pixels,
                 IRaster* shared) override {
        return guarded([&] {
            const Box box = boxFor(column, row, width, height, pixels);
            // Strips and inner box don't overlap, so the order of these copies doesn't matter.
            // Requested cells outside of the block are not touched here.
            for (size_t i = 0; i < sides; ++i)
                if (state.strips[i]) copyOverlap(state.strips[i].get(), state.strip(i), pixels, box);
            const Box sharedPart = fmm::intersection(state.innerBox(), box);
            // A request that stays within the edges needs no shared raster, so null is accepted up
            // to this point.
            if (sharedPart.empty()) return;
            if (!shared) fail(E_POINTER, "The cells inside of the block are in a raster that wasn't given.");
            // No strip contributed anything, so the raster can write straight into the caller's
            // pixels.
            if (sharedPart == box) {
                check(shared->Read(newPnt(sharedPart.column, sharedPart.row).get(), pixels));
                return;
            }
            // The raster's cells need a detour, as they don't start at the corner of the request.
            // In a block from column 0 with a margin of 2, a request for columns 0 to 4 takes 0
            // and 1 from strips; columns 2 to 4 are read into a part that is 3 wide and copied to
            // offset 2.
            const Ref<IPixelBlock> part = partOf(*shared, sharedPart);
            check(shared->Read(newPnt(sharedPart.column, sharedPart.row).get(), part.get()));
            copyOverlap(part.get(), sharedPart, pixels, box);
        });
    }
    HRESULT Write(int32_t column, int32_t row, int32_t width, int32_t height, IPixelBlock* pixels,
                  IRaster* shared) override {
        return guarded([&] {
            const Box box = boxFor(column, row, width, height, pixels);
            for (size_t i = 0; i < sides; ++i)
                if (state.strips[i]) copyOverlap(pixels, box, state.strips[i].get(), state.strip(i));
            const Box sharedPart = fmm::intersection(state.innerBox(), box);
            if (sharedPart.empty()) return;
            const auto edit = queryAs<IRasterEdit>(shared);
            if (!edit) fail(E_INVALIDARG, "The raster with the cells inside of the block can't be written.");
            Ref<IPixelBlock> part(pixels);
            // If the request reaches beyond the inner box, only its inner cells may go to the
            // raster; the others belong to the strips or to nobody here.
            if (sharedPart != box) {
                part = partOf(*shared, sharedPart);
                copyOverlap(pixels, box, part.get(), sharedPart);
            }
            check(edit->Write(newPnt(sharedPart.column, sharedPart.row).get(), part.get()));
            // Flushing is optional: a raster without IRawBlocks is written all the same.
            if (const auto blocks = queryAs<IRawBlocks>(shared)) check(blocks->Flush());
        });
    }
    HRESULT Save(IStream* stream, BOOL clearDirty) override {
        return guarded([&] {
            if (file_.holdsPixels()) loadPixels();
            check(StreamForm::Save(stream, clearDirty));
        });
    }

private:
    // The box of these pixels. Makes sure that the strips are in memory.
    Box boxFor(int32_t column, int32_t row, int32_t width, int32_t height, IPixelBlock* pixels) {
        if (!pixels) fail(E_POINTER);
        const PlacedBox box{column, row, width, height};
        box.check();
        // Read() and Write() skip strips that are null. Without loading them first, the cells on
        // the edges would be left out without an error.
        if (file_.holdsPixels()) loadPixels();
        return coveredBy(pixels, box);
    }
    static Ref<IPixelBlock> partOf(IRaster& shared, const Box& box) {
        Ref<IPixelBlock> part;
        // The raster creates the pixels itself, so their planes and type needn't match those of
        // the caller; copyOverlap() converts between them.
        check(shared.CreatePixelBlock(newPnt(box.width, box.height).get(), part.out()));
        return part;
    }
};
REGISTER_CLASS(BellmanBlockWithSharedRaster);

}  // namespace
}  // namespace vexa
