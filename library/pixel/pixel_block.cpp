// The pixel block that hosts hold. The pixels are in its store (pixel_store.h). The arrays that it returns by reference
// are headers over them, which are made anew whenever the layout changes.
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/persisted.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/nodata.h"
#include "pixel/pixel_store.h"

namespace vexa {
namespace {

// Everything rests on store_: its shape answers the layout questions, and each plane holds its
// pixels followed by a mask with one bit a pixel, set for valid. A change of layout goes through
// take(), which replaces the store, drops the block mask and has describe() build new array
// headers. reinterpret() calls describe() alone and so keeps the block mask. Work that can throw
// runs inside guarded(), which turns it into a result code. A block without planes is empty, and
// its loops over planes do nothing.
class PixelBlock final : public Object<PixelBlock, IPixelBlock, IPixelBlock2, IPixelBlock3, IPixelBlock4, IPixelBlock5,
                                       IPixelBlockImpl, IDraftPixelBlockImpl, IPersistStream, VersionForm<PixelBlock>> {
public:
    static constexpr Guid clsid = classes::PixelBlock;
    static constexpr auto className = "PixelBlock";
    static constexpr Versions versions = Versions::from(7);

    // The shape
    HRESULT get_PlaneCount(int32_t* count) override { return give(count, shape().planes); }
    HRESULT get_Width(int32_t* width) override { return give(width, shape().width); }
    HRESULT get_Height(int32_t* height) override { return give(height, shape().height); }
    // A plane that isn't there gives S_FALSE, which counts as success, and type is left as it was.
    // In an empty block that goes for plane 0 too.
    HRESULT get_PixelType(int32_t plane, rstPixelType* type) override {
        return store_.has(plane) ? give(type, shape().type) : S_FALSE;
    }
    // No pixel is converted: another type means a new layout with new pixels. The same type
    // returns before Init, which would clear the block. The plane number is ignored, as all planes
    // share one type.
    HRESULT put_PixelType(int32_t, rstPixelType type) override {
        return type == shape().type ? S_OK : Init(shape().planes, shape().width, shape().height, type);
    }
    HRESULT get_BytesPerPixel(int32_t* bytes) override { return give(bytes, bytesPerPixel(shape().type)); }

    // If the layout stays, a used block is cleared and all pixels are invalid; with a new layout, all are valid.
    HRESULT Init(int32_t planes, int32_t width, int32_t height, rstPixelType type) override {
        return guarded([&] {
            const BlockShape requestedShape{planes, width, height, type};
            // All checks come before the first take(), so a refused call leaves the pixels as they
            // were.
            if (planes < 1 || width < 1 || height < 1) fail(E_INVALIDARG, "The pixel block has no pixels.");
            if (!isPixelType(type)) fail(E_INVALID_PIXEL_TYPE, "There is no pixel type " + std::to_string(type) + ".");
            if (requestedShape == shape()) {
                check(Clear());
                return;
            }
            if (ExceedsMaxBlockSize(width, height, type))
                fail(E_BLOCK_TOO_LARGE, "So many pixels don't fit into a block.");
            // From here on there is no way back: if the new store can't be allocated, the block
            // stays empty.
            take({});  // releases the old pixels first, so that two large blocks needn't fit into memory at once
            take(PixelStore(requestedShape));
        });
    }
    HRESULT InitFrom(IPixelBlock* source, VARIANT noData) override {
        if (!source) return E_POINTER;
        return guarded([&] {
            // A block that is its own source already has the pixels, so only the masking at the
            // end is left to do. Copying would give memcpy two overlapping ranges, which it
            // doesn't allow.
            if (!sameObject(source, static_cast<IPixelBlock*>(this))) {
                const std::vector<Plane> planes = planesOf(source);
                const BlockShape requestedShape = shapeOf(source);
                // An equal layout needs no Init, since pixels and masks are overwritten in full
                // below; only the block mask must be reset here. An empty source is sent to Init
                // even if this block is empty too, because Init refuses it with E_INVALIDARG.
                if (requestedShape != shape() || requestedShape.planes < 1)
                    check(
                        Init(requestedShape.planes, requestedShape.width, requestedShape.height, requestedShape.type));
                else if (blockMask_) blockMask().setAll();
                for (int32_t i = 0; i < shape().planes; ++i) {
                    const Plane& from = planes[static_cast<size_t>(i)];
                    std::memcpy(store_.bytes(i), from.pixels, store_.pixelBytes());
                    std::memcpy(store_.mask(i).data(), from.mask.data(), store_.maskBytes());
                }
            }
            // With a NoData value the masks just copied don't count, as maskPlanes sets them to
            // valid before it compares. Without one they stay as the source had them.
            if (countOf(noData) > 0) maskPlanes(noData, true);
        });
    }
    // The two kinds of mask go opposite ways: the planes become invalid throughout, while the
    // block mask, if there is one, goes back to all valid.
    HRESULT Clear() override {
        for (int32_t i = 0; i < shape().planes; ++i) store_.clear(i);
        if (blockMask_) blockMask().setAll();
        return S_OK;
    }

    // Pixels and masks as arrays
    HRESULT get_PixelDataByRef(int32_t plane, VARIANT* pixels) override {
        return arrayByRef(pixelArrays_, plane, pixels);
    }
    HRESULT get_NoDataMaskByRef(int32_t plane, VARIANT* mask) override { return arrayByRef(maskArrays_, plane, mask); }
    HRESULT get_PixelData(int32_t plane, VARIANT* pixels) override { return arrayCopy(pixelArrays_, plane, pixels); }
    HRESULT get_NoDataMask(int32_t plane, VARIANT* mask) override { return arrayCopy(maskArrays_, plane, mask); }
    HRESULT put_PixelData(int32_t plane, VARIANT pixels) override { return takeArray(pixelArrays_, plane, pixels); }
    HRESULT put_NoDataMask(int32_t plane, VARIANT mask) override { return takeArray(maskArrays_, plane, mask); }
    HRESULT get_SafeArray(int32_t plane, VARIANT* pixels) override { return get_PixelData(plane, pixels); }
    HRESULT put_SafeArray(int32_t plane, VARIANT pixels) override { return put_PixelData(plane, pixels); }

    HRESULT GetVal(int32_t plane, int32_t x, int32_t y, VARIANT* value) override {
        if (!value) return E_POINTER;
        *value = {};
        if (!has(plane, x, y)) return E_INVALIDARG;
        // Pixels lie row by row: in a block 2 wide, x = 1 and y = 1 give 1 * 2 + 1 = 3. The cast
        // comes first so that the product is computed in size_t and not in int32_t.
        const size_t index = static_cast<size_t>(y) * shape().width + x;
        // S_FALSE comes with an empty variant, so a caller has to compare with S_OK; a mere test
        // for success would take it for a value.
        if (!store_.mask(plane).isValid(index)) return S_FALSE;
        return guarded([&] {
            const rstPixelType type = shape().type;
            const auto size = static_cast<size_t>(bytesPerPixel(type));
            const uint8_t* pixel = store_.bytes(plane) + index * size;
            // Types above PT_CS32 are handed out as an array of their raw bytes. A complex pixel
            // becomes its amplitude as a double, so 3 and -4 give 5. The others keep their own
            // type.
            if (type > PT_CS32) {
                *value = Variant(SafeArray::of(std::span(pixel, size))).detach();
            } else if (isComplex(type)) {
                value->vt = VT_R8;
                ComputeAmplitude(pixel, &value->r8, type, 1);
            } else {
                value->vt = elementVartype(type);
                // The members of the variant's union share one address, so the bytes of a shorter
                // value land in its own member too.
                std::memcpy(&value->i8, pixel, size);
            }
        });
    }
    // Gives 1 for a valid pixel and 0 for an invalid one, with S_OK for both, whereas GetVal tells
    // them apart by its result.
    HRESULT GetNoDataMaskVal(int32_t plane, int32_t x, int32_t y, VARIANT* valid) override {
        if (!valid) return E_POINTER;
        if (!has(plane, x, y)) return E_INVALIDARG;
        *valid = Variant(static_cast<uint8_t>(store_.mask(plane).isValid(static_cast<size_t>(y) * shape().width + x)))
                     .detach();
        return S_OK;
    }

    // Validity
    HRESULT HasNoData(int32_t plane, VARIANT_BOOL* any) override {
        return store_.has(plane) ? tell(any, !store_.mask(plane).allValid()) : E_INVALIDARG;
    }
    // In an empty block this and HasValidPixels both answer false, since there is no plane to pass
    // the test.
    HRESULT HasNoData(VARIANT_BOOL* any) override {
        return tell(any, anyPlane([](const BitMask& mask) { return !mask.allValid(); }));
    }
    HRESULT HasValidPixels(VARIANT_BOOL* any) override { return tell(any, anyPlane(&BitMask::anyValid)); }
    HRESULT ClearPlane(int32_t plane) override {
        if (!store_.has(plane)) return E_INVALIDARG;
        store_.clear(plane);
        return S_OK;
    }
    HRESULT Mask(VARIANT noData) override {
        return guarded([&] { maskPlanes(noData, true); });
    }
    // The second pass doesn't reset the masks, so a pixel ends up invalid if it equals either
    // value. An empty second value leaves the result of the first pass.
    HRESULT MaskEx(VARIANT noData, VARIANT noData2) override {
        return guarded([&] {
            maskPlanes(noData, true);
            if (countOf(noData2) > 0) maskPlanes(noData2, false);
        });
    }
    HRESULT ClearPlaneToNoData(int32_t plane, VARIANT noData) override {
        if (!store_.has(plane)) return E_INVALIDARG;
        return guarded([&] {
            // Clearing makes the whole plane invalid, and it stays so: the fill below writes only
            // pixel values. Types whose elements lie beyond PT_F64 are cleared but not filled.
            store_.clear(plane);
            const std::optional<double> value = noDataOf(noData, plane);
            if (value && elementType(shape().type) <= PT_F64) fillPlane(store_.plane(plane), *value);
        });
    }
    HRESULT ClearToNoData(VARIANT noData) override {
        return guarded([&] {
            for (int32_t i = 0; i < shape().planes; ++i) check(ClearPlaneToNoData(i, noData));
            // ClearPlaneToNoData leaves the block mask alone, so it is reset once here, as in
            // Clear.
            if (blockMask_) blockMask().setAll();
        });
    }
    HRESULT get_AnyValidMask(VARIANT* mask) override { return combinedMask(mask, false); }
    HRESULT get_AllValidMask(VARIANT* mask) override { return combinedMask(mask, true); }

    // The whole block as bytes
    HRESULT get_Bytes(SAFEARRAY** bytes) override {
        if (!bytes) return E_POINTER;
        return guarded([&] {
            // The planes follow one another without gaps, each with its mask behind its pixels.
            // Two planes of 5 by 3 pixels of 4 bytes make 2 * (60 + 2) = 124 bytes.
            SafeArray all(SafeArrayCreateVector(VT_UI1, 0, byteCount()));
            if (!all) fail(E_OUTOFMEMORY);
            for (int32_t i = 0; i < shape().planes; ++i)
                std::memcpy(static_cast<uint8_t*>(all.get()->data) + static_cast<size_t>(i) * store_.planeBytes(),
                            store_.bytes(i), store_.planeBytes());
            *bytes = all.detach();
        });
    }
    // Expects the order that get_Bytes gives, masks included. The bytes are copied, so the array
    // stays the caller's. The block mask isn't among them and doesn't change.
    HRESULT put_Bytes(SAFEARRAY** bytes) override {
        if (!bytes || !*bytes) return E_INVALIDARG;
        return guarded([&] {
            // byteCount() comes from the present shape, so the block must have been given its
            // layout before.
            if (elementCount(*bytes) != byteCount() || (*bytes)->elementSize != 1)
                fail(E_INVALIDARG, "The bytes are of a block of another layout.");
            for (int32_t i = 0; i < shape().planes; ++i)
                std::memcpy(store_.bytes(i),
                            static_cast<uint8_t*>((*bytes)->data) + static_cast<size_t>(i) * store_.planeBytes(),
                            store_.planeBytes());
        });
    }
    HRESULT ReinterpretAsInt32() override { return reinterpret(PT_S32); }
    HRESULT ReinterpretAsFloat32() override { return reinterpret(PT_F32); }

    // A mask for the block as a whole
    HRESULT get_BlockMaskByRef(VARIANT* mask) override {
        if (!mask) return E_POINTER;
        *mask = {};
        if (!blockMask_) return S_FALSE;
        mask->vt = VT_BYREF | VT_ARRAY | VT_UI1;
        // The variant points to a member of this object and owns nothing. Once the block mask is
        // dropped, a caller that still holds the variant finds a null pointer there.
        mask->arrayRef = &blockMaskHeader_;
        return S_OK;
    }
    // Enabling twice keeps the mask with its contents. A change of layout drops it, after which it
    // must be enabled again.
    HRESULT EnableBlockMask(VARIANT_BOOL enable) override {
        return guarded([&] {
            if (!enable) dropBlockMask();
            if (!enable || blockMask_) return;
            blockMask_ = SafeArray(SafeArrayCreateVector(VT_UI1, 0, static_cast<uint32_t>(store_.maskBytes())));
            if (!blockMask_) fail(E_OUTOFMEMORY);
            blockMaskHeader_ = blockMask_.get();
            blockMask().setAll();
        });
    }
    HRESULT BlockMaskHasNoData(VARIANT_BOOL* any) override { return tell(any, blockMask_ && !blockMask().allValid()); }

    // The attached object and value belong to the block and not to its pixels: Init, InitFrom and
    // Load leave them alone, and Save doesn't write them.
    HRESULT putref_AttachedObject(IUnknown* object) override {
        attachedObject_ = Ref(object);
        return S_OK;
    }
    HRESULT get_AttachedObject(IUnknown** object) override { return give(object, attachedObject_); }
    HRESULT put_AttachedValue(double value) override {
        attachedValue_ = value;
        return S_OK;
    }
    HRESULT get_AttachedValue(double* value) override { return give(value, attachedValue_); }

    // The stored form: version, shape, then every plane as it lies in memory.
    HRESULT GetClassID(Guid* classId) override { return give(classId, clsid); }
    // For IsDirty, S_OK means changed, so a host that asks is told each time that there is
    // something to save.
    HRESULT IsDirty() override { return S_OK; }
    HRESULT GetSizeMax(uint64_t*) override { return S_OK; }
    HRESULT Save(IStream* stream, BOOL) override {
        return guarded([&] {
            StreamWriter out(stream);
            const int version = versions.at(documentVersionOf(stream));
            if (version < 1) fail(E_FAIL, "A document of this version can't hold a pixel block.");
            // Load reads these fields in the same order and with the same widths. Width and height
            // come before the number of planes, unlike in BlockShape.
            out.put(static_cast<int16_t>(version));
            out.put(shape().width);
            out.put(shape().height);
            out.put(shape().planes);
            out.put(shape().type);
            for (int32_t i = 0; i < shape().planes; ++i) out.bytes(store_.bytes(i), store_.planeBytes());
        });
    }
    HRESULT Load(IStream* stream) override {
        return guarded([&] {
            StreamReader reader(stream);
            if (reader.get<int16_t>() > versions.newestVersion())
                fail(E_FAIL, "The stored pixel block is of a newer version than is known here.");
            BlockShape storedShape;
            storedShape.width = reader.get<int32_t>();
            storedShape.height = reader.get<int32_t>();
            storedShape.planes = reader.get<int32_t>();
            storedShape.type = reader.get<rstPixelType>();
            // An empty block is stored as its header alone. The test comes after all four fields
            // are read, so the stream stands behind the block in this case as well.
            if (storedShape.planes == 0) return take({});
            if (storedShape.planes < 0 || storedShape.width < 1 || storedShape.height < 1 ||
                !isPixelType(storedShape.type))
                fail(E_FAIL, "The stored pixel block is damaged.");
            if (ExceedsMaxBlockSize(storedShape.width, storedShape.height, storedShape.type))
                fail(E_BLOCK_TOO_LARGE, "The stored pixel block is too large.");
            // The bytes of one stored plane, with the mask rounded up to whole bytes: 15 pixels of
            // 4 bytes give 60 + 22 / 8 = 62. The product is formed in 64 bits, as width times
            // height can exceed 32.
            const int64_t pixels = int64_t{storedShape.width} * storedShape.height,
                          each = bytesPerPixel(storedShape.type);
            reader.checkedCount(storedShape.planes, static_cast<size_t>(pixels * each + (pixels + 7) / 8));
            // The planes are read into a store of their own and taken over only when complete, so
            // a stream that breaks off leaves the old pixels in place.
            PixelStore fresh(storedShape);
            for (int32_t i = 0; i < storedShape.planes; ++i) reader.bytes(fresh.bytes(i), fresh.planeBytes());
            take(std::move(fresh));
        });
    }

private:
    const BlockShape& shape() const { return store_.shape(); }
    bool has(int32_t plane, int32_t x, int32_t y) const {
        return store_.has(plane) && x >= 0 && y >= 0 && x < shape().width && y < shape().height;
    }

    // Replaces the pixels, and makes new headers over them for the arrays that callers see.
    void take(PixelStore store) {
        store_ = std::move(store);
        dropBlockMask();
        describe();
    }
    void describe() {
        pixelArrays_.clear();
        maskArrays_.clear();
        // Columns are the first dimension and rows the second, both counted from 0. takeArray
        // compares what callers bring with these bounds.
        const SAFEARRAYBOUND cells[] = {{static_cast<uint32_t>(shape().width), 0},
                                        {static_cast<uint32_t>(shape().height), 0}};
        const SAFEARRAYBOUND bytes{static_cast<uint32_t>(store_.maskBytes()), 0};
        for (int32_t i = 0; i < shape().planes; ++i) {
            const auto size = static_cast<uint32_t>(bytesPerPixel(shape().type));
            pixelArrays_.emplace_back(newArrayHeader(elementVartype(shape().type), size, 2, cells, store_.bytes(i)));
            maskArrays_.emplace_back(newArrayHeader(VT_UI1, 1, 1, &bytes, store_.mask(i).data()));
            if (!pixelArrays_.back() || !maskArrays_.back()) fail(E_OUTOFMEMORY);
        }
        // Arrays that callers hold stay valid as long as the block keeps its size.
        headers_.resize(static_cast<size_t>(shape().planes) * 2);
        for (size_t i = 0; i < headers_.size(); ++i) headers_[i] = (i % 2 ? maskArrays_ : pixelArrays_)[i / 2].get();
    }

    using Arrays = std::vector<SafeArray>;
    HRESULT arrayByRef(const Arrays& arrays, int32_t plane, VARIANT* value) {
        if (!value) return E_POINTER;
        *value = {};
        if (!store_.has(plane)) return E_INVALIDARG;
        // The address tells which arrays are meant and adds 1 for masks, so callers must pass the
        // member itself and not a copy.
        SAFEARRAY*& header = headers_[static_cast<size_t>(plane) * 2 + (&arrays == &maskArrays_)];
        // Sets the slot again on each call, so a pointer that a caller wrote through the reference
        // doesn't last.
        header = arrays[static_cast<size_t>(plane)].get();
        value->vt = static_cast<VARTYPE>(VT_BYREF | VT_ARRAY | header->type);
        value->arrayRef = &header;
        return S_OK;
    }
    HRESULT arrayCopy(const Arrays& arrays, int32_t plane, VARIANT* value) {
        if (!value) return E_POINTER;
        *value = {};
        if (!store_.has(plane)) return E_INVALIDARG;
        SAFEARRAY* array = arrays[static_cast<size_t>(plane)].get();
        const HRESULT result = SafeArrayCopy(array, &value->array);
        // The type is set only after the copy has succeeded; until then the variant counts as
        // empty.
        if (succeeded(result)) value->vt = static_cast<VARTYPE>(VT_ARRAY | array->type);
        return result;
    }
    // Copies into the block's own memory and never adopts the caller's array. Type, element size,
    // number of dimensions, counts and lower bounds must all agree, so a mask is refused as pixels
    // even where both consist of bytes: it has one dimension instead of two.
    HRESULT takeArray(const Arrays& arrays, int32_t plane, const VARIANT& value) {
        if (!store_.has(plane) || !(value.vt & VT_ARRAY)) return E_INVALIDARG;
        const auto place = value.vt & VT_BYREF ? value.arrayRef : &value.array;
        const SAFEARRAY* givenArray = place ? *place : nullptr;
        if (!givenArray) return E_POINTER;
        const SAFEARRAY* ownArray = arrays[static_cast<size_t>(plane)].get();
        if (givenArray->type != ownArray->type || givenArray->elementSize != ownArray->elementSize ||
            givenArray->dimensions != ownArray->dimensions)
            return E_INVALIDARG;
        for (uint32_t i = 0; i < ownArray->dimensions; ++i)
            if (givenArray->bounds[i].count != ownArray->bounds[i].count ||
                givenArray->bounds[i].lower != ownArray->bounds[i].lower)
                return E_INVALIDARG;
        // The given array may be the block's own, obtained by reference. Then source and target
        // are the same memory, which memmove permits.
        std::memmove(ownArray->data, givenArray->data, elementCount(ownArray) * ownArray->elementSize);
        return S_OK;
    }

    // std::invoke accepts both a lambda and a member function such as BitMask::anyValid. The
    // search ends at the first plane that passes.
    template<class Test> bool anyPlane(Test test) const {
        for (int32_t i = 0; i < shape().planes; ++i)
            if (std::invoke(test, store_.mask(i))) return true;
        return false;
    }
    // The reset comes before the type is looked at, so masking a block of plain bytes, or masking
    // with an empty value, still makes every pixel valid.
    void maskPlanes(const VARIANT& noData, bool reset) {
        for (int32_t i = 0; reset && i < shape().planes; ++i) store_.mask(i).setAll();
        // Plain bytes have no NoData value.
        if (countOf(noData) == 0 || elementType(shape().type) >= PT_BYTES_FIRST) return;
        for (int32_t i = 0; i < shape().planes; ++i) {
            // A single value serves all planes, an array needs one entry for each. The planes are
            // masked in turn, so with one entry for two planes the first is already masked when
            // the second fails.
            if ((noData.vt & VT_ARRAY) && static_cast<size_t>(i) >= countOf(noData))
                fail(E_FAIL, "There is no NoData value for each plane.");
            if (const std::optional<double> value = noDataOf(noData, i)) maskNoData(store_.plane(i), *value);
        }
    }
    HRESULT combinedMask(VARIANT* value, bool all) {
        return guarded(value, [&] {
            // The start value is the one that changes nothing: all ones for AND, all zeros for OR.
            std::vector<uint8_t> bytes(store_.maskBytes(), all ? 0xFF : 0);
            for (int32_t i = 0; i < shape().planes; ++i) {
                const uint8_t* mask = store_.mask(i).data();
                for (size_t k = 0; k < bytes.size(); ++k) bytes[k] = all ? bytes[k] & mask[k] : bytes[k] | mask[k];
            }
            *value = Variant(bytes).detach();
        });
    }
    // Fails by throwing, so it may be called only inside guarded(). The product is formed in 64
    // bits and then checked, because the array is created with a 32-bit count.
    uint32_t byteCount() const {
        const uint64_t count = uint64_t{store_.planeBytes()} * static_cast<uint64_t>(shape().planes);
        if (count > UINT32_MAX) fail(E_FAIL, "The pixel block is too large to be handed out as bytes.");
        return static_cast<uint32_t>(count);
    }
    // The bits stay and only their type changes, which needs pixels of equal size. The headers
    // carry the element type and so have to be made anew.
    HRESULT reinterpret(rstPixelType type) {
        return guarded([&] {
            store_.reinterpret(type);
            describe();
        });
    }
    // A view without memory of its own. Call it only while blockMask_ is set, as it reads the
    // array's data pointer.
    BitMask blockMask() const { return {static_cast<uint8_t*>(blockMask_.get()->data), store_.pixelCount()}; }
    void dropBlockMask() {
        blockMask_ = {};
        blockMaskHeader_ = nullptr;
    }

    // Declared before the arrays and so destroyed after them: their headers point into its memory.
    PixelStore store_;
    Arrays pixelArrays_, maskArrays_;
    std::vector<SAFEARRAY*> headers_;  // the targets of the by-reference variants
    SafeArray blockMask_;
    SAFEARRAY* blockMaskHeader_ = nullptr;
    Ref<IUnknown> attachedObject_;
    double attachedValue_ = 0;
};
REGISTER_CLASS(PixelBlock);

}  // namespace
}  // namespace vexa
