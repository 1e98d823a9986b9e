/*
 * Writes values as raw bytes and reads them back. The two `variant` methods mirror each other:
 * type, number of dimensions, bounds, elements, so a change to one needs the same change to the
 * other. storeElement and loadElement handle single values and call back into `text`, `object` and
 * `variant` for those that aren't plain bytes. The reader compares counts with the bytes left
 * before it allocates.
 */
#include "platform/core/stream.h"

#include "platform/core/depth.h"

#include <algorithm>

namespace vexa {

void StreamWriter::bytes(const void* data, size_t count) {
    auto* nextByte = static_cast<const uint8_t*>(data);
    while (count > 0) {
        // The stream takes 32-bit sizes, so large blocks go in pieces of at most 1 GiB: 2.5 GiB
        // take three calls.
        const auto piece = static_cast<uint32_t>(std::min<size_t>(count, 1u << 30));
        uint32_t written = 0;
        check(stream_->Write(nextByte, piece, &written));
        if (written != piece) fail(STG_E_MEDIUMFULL, "The stream took only a part of what was written.");
        nextByte += piece;
        count -= piece;
    }
}

void StreamWriter::count(size_t count) {
    // The reader takes the count as a signed 32-bit number, so a larger one would come back wrong.
    if (count > INT32_MAX) fail(E_FAIL, "A stored form holds at most 2147483647 values or letters in a row.");
    put(static_cast<int32_t>(count));
}

void StreamWriter::text(std::string_view text) {
    const std::u16string wide = toUtf16(text);
    count(wide.size());
    bytes(wide.data(), wide.size() * 2);
}

void StreamReader::bytes(void* data, size_t count) {
    auto* nextByte = static_cast<uint8_t*>(data);
    while (count > 0) {
        const auto piece = static_cast<uint32_t>(std::min<size_t>(count, 1u << 30));
        uint32_t read = 0;
        check(stream_->Read(nextByte, piece, &read));
        if (read != piece) fail(E_FAIL, "The stored data ends too early.");
        nextByte += piece;
        count -= piece;
    }
}

std::string StreamReader::text() {
    // A unit takes two bytes: with 100 bytes left, a count of 51 is refused before the string is
    // allocated.
    const size_t units = count(2);
    std::u16string wide(units, 0);
    bytes(wide.data(), units * 2);
    return toUtf8(wide);
}

size_t StreamReader::checkedCount(int64_t count, size_t bytesEach) const {
    uint64_t size = 0, position = 0;
    check(stream_->GetSize(&size));
    check(stream_->Seek(0, IStream::FromCurrent, &position));
    // A position behind the end counts as nothing left; the unsigned difference would wrap to a
    // huge number.
    const uint64_t left = size > position ? size - position : 0;
    // Dividing avoids the overflow that count * bytesEach could have. With 10 bytes left and 4 for
    // each item, 10 / 4 = 2, so a count of 3 is refused.
    if (count < 0 || (bytesEach > 0 && static_cast<uint64_t>(count) > left / bytesEach))
        fail(E_FAIL, "The stored data is damaged: it announces more than it holds.");
    return static_cast<size_t>(count);
}

namespace {

void storeElement(StreamWriter& out, VARTYPE type, const void* element) {
    if (type == VT_BSTR) out.text(bstrToUtf8(*static_cast<const BSTR*>(element)));
    else if (type == VT_UNKNOWN) out.object(*static_cast<IUnknown* const*>(element));
    else if (type == VT_VARIANT) out.variant(*static_cast<const VARIANT*>(element));
    else out.bytes(element, sizeOfVartype(type));
}

// Overwrites the element without releasing what it held, so it must be empty, as in a new array.
// The element then owns the text, object or VARIANT that was detached into it.
void loadElement(StreamReader& in, VARTYPE type, void* element) {
    if (type == VT_BSTR) *static_cast<BSTR*>(element) = Bstr(in.text()).detach();
    else if (type == VT_UNKNOWN) *static_cast<IUnknown**>(element) = in.object<IUnknown>().detach();
    else if (type == VT_VARIANT) *static_cast<VARIANT*>(element) = in.variant().detach();
    else in.bytes(element, sizeOfVartype(type));
}

bool isFlat(VARTYPE type) { return type != VT_BSTR && type != VT_UNKNOWN && type != VT_VARIANT; }

}  // namespace

void StreamWriter::variant(const VARIANT& value) {
    // An array of VARIANTs leads back here through storeElement, so the depth of nesting is
    // guarded.
    const DepthGuard here;
    const Variant direct(value);
    const VARIANT& v = direct.get();
    // The reader derives the element size from the type alone and would misread other sizes.
    if (const SAFEARRAY* array = arrayOf(v); array && array->elementSize != sizeOfVartype(array->type))
        fail(E_FAIL, "An array of several values an element has no stored form.");
    put(v.vt);
    if (v.vt == VT_EMPTY || v.vt == VT_NULL) return;
    if (!(v.vt & VT_ARRAY)) {
        storeElement(*this, v.vt, &v.i8);
        return;
    }
    // A null array is stored as zero dimensions, which the reader turns into an empty Variant.
    put(v.array ? v.array->dimensions : uint16_t{0});
    if (!v.array) return;
    // A SAFEARRAY keeps its bounds in reverse order, while SafeArrayCreate takes them from the
    // first dimension on. Writing them backwards lets the reader pass them on as they come.
    for (uint32_t i = v.array->dimensions; i-- > 0;) put(v.array->bounds[i]);
    const size_t count = elementCount(v.array);
    const auto* data = static_cast<const uint8_t*>(v.array->data);
    if (isFlat(v.array->type)) bytes(data, count * v.array->elementSize);
    else
        for (size_t i = 0; i < count; ++i) storeElement(*this, v.array->type, data + i * v.array->elementSize);
}

Variant StreamReader::variant() {
    const DepthGuard here;
    VARIANT v;
    const VARTYPE type = get<VARTYPE>();
    if (type == VT_EMPTY || type == VT_NULL) {
        v.vt = type;
        return Variant(v);
    }
    const auto element = static_cast<VARTYPE>(type & ~VT_ARRAY);
    const uint32_t size = sizeOfVartype(element);
    if (size == 0 || type == VT_VARIANT)  // a VARIANT can't hold another VARIANT by value
        fail(E_FAIL, "The stored value is of an unknown type.");
    Variant value;
    if (!(type & VT_ARRAY)) {
        loadElement(*this, element, &v.i8);
        v.vt = type;
        *value.out() = v;
        return value;
    }
    const uint16_t dimensions = get<uint16_t>();
    if (dimensions == 0) return value;
    if (dimensions > 60) fail(E_FAIL, "The stored array has too many dimensions.");
    const std::vector<SAFEARRAYBOUND> bounds = list<SAFEARRAYBOUND>(dimensions);
    int64_t count = 1;
    for (const SAFEARRAYBOUND& bound : bounds)
        if (__builtin_mul_overflow(count, int64_t{bound.count}, &count)) fail(E_FAIL, "The stored array is damaged.");
    // Elements that aren't flat have no fixed size. 2 is a lower limit: an empty VARIANT is stored
    // as its 16-bit type alone. This must come before SafeArrayCreate, which allocates for the
    // announced count.
    checkedCount(count, isFlat(element) ? size : 2);
    SafeArray array(SafeArrayCreate(element, dimensions, bounds.data()));
    if (!array) fail(E_OUTOFMEMORY);
    auto* data = static_cast<uint8_t*>(array.get()->data);
    if (isFlat(element)) bytes(data, static_cast<size_t>(count) * size);
    else
        for (int64_t i = 0; i < count; ++i) loadElement(*this, element, data + i * size);
    return Variant(std::move(array));
}

}  // namespace vexa
