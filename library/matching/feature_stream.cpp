/*
 * Turns a feature set into bytes and back. The writer appends a header of magic number, tag,
 * version, method name and count, then the record size and the records. The reader takes the same
 * fields in the same order through a cursor that raises E_FAIL when the bytes run out. Nothing in
 * the bytes names a field, so a changed order or width in one function needs the same change in
 * the other.
 */
#include "matching/feature_stream.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>

namespace vexa {
namespace {

constexpr uint32_t magic = 120121;
constexpr std::string_view tag = "FEATUREPOINTS";
// The 32 bytes are id 4, column 8, row 8, orientation 4, scale 4 and descriptor length 4.
constexpr size_t letters = 32, head = 32;  // characters of a name; bytes of a record before its descriptor

// Appends the bytes of a value, little-endian.
void put(std::vector<uint8_t>& bytes, auto value) {
    // The type of the argument decides how many bytes are written, hence the casts at the calls.
    const auto* const first = reinterpret_cast<const uint8_t*>(&value);
    bytes.insert(bytes.end(), first, first + sizeof value);
}
void putName(std::vector<uint8_t>& bytes, std::string_view name) {
    // A name takes 64 bytes whatever its length: shorter ones are padded with zeros, longer ones
    // cut off without a closing zero.
    for (size_t i = 0; i < letters; ++i) put(bytes, static_cast<uint16_t>(i < name.size() ? name[i] : 0));
}

struct Reader {
    std::span<const uint8_t> left;

    std::span<const uint8_t> take(uint64_t count) {
        // Compared before anything is narrowed or cut, so that a huge count from damaged bytes
        // can't reach past the end.
        if (count > left.size()) fail(E_FAIL, "The stored features end too early.");
        const auto taken = left.first(count);
        left = left.subspan(count);
        return taken;
    }
    template<class Value> Value get() {
        Value value;
        // Copied rather than cast, because a field may start at an address that isn't aligned for
        // its type.
        std::memcpy(&value, take(sizeof value).data(), sizeof value);
        return value;
    }
    std::string name() {
        std::string text;
        bool ended = false;
        for (size_t i = 0; i < letters; ++i) {
            const auto letter = get<uint16_t>();
            // Letters behind the first zero are still read, though not kept, so that the next
            // field starts at its place.
            ended = ended || letter == 0;
            if (!ended) text += letter < 128 ? static_cast<char>(letter) : '?';
        }
        return text;
    }
};

}  // namespace

std::vector<uint8_t> WriteFeaturePoints(const FeatureSet& set) {
    if (set.correlator != siftCorrelator) fail(E_INVALIDARG, "Features of \"" + set.correlator + "\" aren't stored.");
    std::vector<uint8_t> bytes;
    put(bytes, magic);
    putName(bytes, tag);
    put(bytes, uint16_t{1});
    putName(bytes, set.correlator);
    put(bytes, in32Bits(static_cast<int64_t>(set.features.size()), "count"));
    // An empty set ends with its count. The reader returns at the same point, before it would ask
    // for a record size.
    if (set.features.empty()) return bytes;

    const auto length = static_cast<uint32_t>(set.descriptorLength);
    put(bytes, static_cast<uint32_t>(head + length));
    bytes.reserve(bytes.size() + set.features.size() * (head + length));
    for (size_t i = 0; i < set.features.size(); ++i) {
        const Feature& feature = set.features[i];
        put(bytes, feature.id);
        put(bytes, feature.column);
        put(bytes, feature.row);
        put(bytes, feature.orientation);
        put(bytes, feature.scale);
        put(bytes, length);
        const auto descriptor = set.descriptor(i);
        bytes.insert(bytes.end(), descriptor.begin(), descriptor.end());
    }
    return bytes;
}

FeatureSet ReadFeaturePoints(std::span<const uint8_t> bytes, int32_t maxCount) {
    Reader reader{bytes};
    if (reader.get<uint32_t>() != magic || reader.name() != tag) fail(E_FAIL, "These are no stored features.");
    reader.get<uint16_t>();  // the version: there is only one
    std::string correlator = reader.name();
    std::transform(correlator.begin(), correlator.end(), correlator.begin(),
                   [](char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 0x20) : c; });
    int32_t count = reader.get<int32_t>();
    FeatureSet set{siftCorrelator, {}, 0, {}};
    // Tested before the method, so an empty set of another method is accepted too.
    if (count <= 0) return set;
    // Features of other methods are matched at once by the method that found them, and never stored.
    if (correlator != siftCorrelator) fail(E_FAIL, "Stored features of \"" + correlator + "\" can't be matched.");
    // Lowered before the records are taken, so only those asked for have to be present.
    if (maxCount > 0) count = std::min(count, maxCount);

    const auto size = reader.get<uint32_t>();
    if (size < head) fail(E_FAIL, "The stored features are damaged.");
    set.descriptorLength = size - head;
    // One check covers all records before memory is spent on them. The product is made in 64 bits,
    // as 32 could wrap to a small number that passes.
    Reader records{reader.take(uint64_t{size} * static_cast<uint64_t>(count))};
    for (int32_t i = 0; i < count; ++i) {
        Feature feature;
        feature.id = records.get<int32_t>();
        feature.column = records.get<double>();
        feature.row = records.get<double>();
        feature.orientation = records.get<float>();
        feature.scale = records.get<float>();
        // The sum isn't finite if either coordinate is NaN or infinite, so one test serves both.
        if (records.get<uint32_t>() != set.descriptorLength || !std::isfinite(feature.column + feature.row))
            fail(E_FAIL, "The stored features are damaged.");
        const auto descriptor = records.take(set.descriptorLength);
        set.features.push_back(feature);
        set.descriptors.insert(set.descriptors.end(), descriptor.begin(), descriptor.end());
    }
    return set;
}

}  // namespace vexa
