// Stored forms as bytes: StreamWriter and StreamReader put values into an IStream and take them out, little-endian, and
// raise what goes wrong. Texts are a count of UTF-16 units and these units.
//
// Whatever is read may be damaged or hostile: a reader knows how many bytes are left (of the record that it stands in,
// see record.h) and refuses counts that can't be true before anything is allocated for them.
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
    void count(size_t count);  // in 32 bits; more than they hold is refused
    void text(std::string_view text);
    void object(IUnknown* object) { SaveObject(object, stream_, clearDirty_); }
    void variant(const VARIANT& value);  // its type as 16 bits, then the value; an array with its bounds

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

    void bytes(void* data, size_t count);  // all of them, or E_FAIL
    template<Plain T> T get() {
        T value;
        bytes(&value, sizeof value);
        return value;
    }
    std::string text();
    template<class I> Ref<I> object() { return LoadObject<I>(stream_); }
    Variant variant();

    // A 32-bit count of things that take at least `bytesEach`, refused when there can't be so many.
    size_t count(size_t bytesEach) { return checked(get<int32_t>(), bytesEach); }
    size_t checked(int64_t count, size_t bytesEach) const;
    template<Plain T> std::vector<T> list(int64_t count) {
        std::vector<T> values(checked(count, sizeof(T)));
        bytes(values.data(), values.size() * sizeof(T));
        return values;
    }

    IStream* stream() const { return stream_; }

private:
    IStream* stream_;
};

}  // namespace vexa
