// Binary serialisation: StreamWriter and StreamReader write values to an IStream and read them, little-endian, and
// raise errors as exceptions. Texts are a count of UTF-16 units followed by the units.
//
// Streams may be damaged or hostile. A reader knows how many bytes are left (in its record, see record.h), and refuses
// impossible counts before it allocates memory for them.
#pragma once

#include "platform/com/variant.h"
#include "platform/core/record.h"

#include <bit>
#include <string>
#include <type_traits>
#include <vector>

namespace vexa {

static_assert(std::endian::native == std::endian::little, "stored forms are written as they lie in memory");

template<class T>
concept Plain = std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>;

class StreamWriter {
public:
    explicit StreamWriter(IStream* stream, bool clearDirty = false) : stream_(stream), clearDirty_(clearDirty) {
        if (!stream) fail(E_POINTER);
    }

    void bytes(const void* data, size_t count);
    template<Plain T> void put(const T& value) { bytes(&value, sizeof value); }
    void count(size_t count);  // as 32 bits; larger counts are refused
    void text(std::string_view text);
    void object(IUnknown* object) { SaveObject(object, stream_, clearDirty_); }
    void variant(const VARIANT& value);  // the type as 16 bits, then the value; an array with its bounds

    IStream* stream() const { return stream_; }

private:
    IStream* stream_;
    bool clearDirty_;
};

class StreamReader {
public:
    explicit StreamReader(IStream* stream) : stream_(stream) {
        if (!stream) fail(E_POINTER);
    }

    void bytes(void* data, size_t count);  // reads all of them, or raises E_FAIL
    template<Plain T> T get() {
        T value;
        bytes(&value, sizeof value);
        return value;
    }
    std::string text();
    template<class I> Ref<I> object() { return LoadObject<I>(stream_); }
    Variant variant();

    // Reads a 32-bit count of items that take at least `bytesEach`. Raises when the rest of the stream is too short for
    // them.
    size_t count(size_t bytesEach) { return checkedCount(get<int32_t>(), bytesEach); }
    size_t checkedCount(int64_t count, size_t bytesEach) const;
    template<Plain T> std::vector<T> list(int64_t count) {
        std::vector<T> values(checkedCount(count, sizeof(T)));
        bytes(values.data(), values.size() * sizeof(T));
        return values;
    }

    IStream* stream() const { return stream_; }

private:
    IStream* stream_;
};

}  // namespace vexa
