/*
 * Reads a LAS file in two steps. The constructor checks the header and works out where the points
 * lie, how they are scaled and which reference they have; readPoints then reads them from the path
 * in blocks and hands them one by one to a callback. Because the constructor refuses unknown
 * formats, points that are too short and files that are too small, readPoints uses places within a
 * point without checking them again. The reference comes from a text record if one is readable,
 * else from numeric keys, and only the keys can change `rise_`, by which heights are multiplied.
 */
#include "registration/surfaces/las_file.h"

#include "platform/com/error.h"
#include "platform/geometry/heights.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/small_tiff.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <map>
#include <vector>

namespace vexa {
namespace {

static_assert(std::endian::native == std::endian::little, "the files are");

// Numbers in the file aren't aligned, as the scales from byte 131 on show, so they are copied and
// not cast. The check subtracts only after comparing `place` with the size, so it can't wrap
// around.
template<class T> T numberAt(std::string_view bytes, size_t place) {
    if (place > bytes.size() || bytes.size() - place < sizeof(T)) fail(E_FAIL, "The file of points ends too early.");
    T value;
    std::memcpy(&value, bytes.data() + place, sizeof value);
    return value;
}

// Where the colour begins in points of each format; 0 in those that have none.
constexpr std::array<size_t, 11> colorPlaces{0, 0, 20, 28, 0, 28, 0, 30, 30, 0, 30};

constexpr size_t recordHeader = 54;
constexpr uint16_t textRecord = 2112, keyCodes = 34735, keyNumbers = 34736, keyTexts = 34737;

// Makes a reference, or an unknown one when that fails: files may hold outdated codes for heights, or systems that
// nobody knows.
SpatialReference readable(auto&& make) {
    try {
        return make();
    } catch (const Failure&) {
        return {};
    }
}

template<class T> std::vector<T> numbersIn(std::string_view bytes) {
    std::vector<T> numbers(bytes.size() / sizeof(T));
    std::memcpy(numbers.data(), bytes.data(), numbers.size() * sizeof(T));
    return numbers;
}

// `rise` becomes the unit of the file's heights, in that of the reference's heights. Heights may have outdated
// codes, or a unit and no code.
SpatialReference referenceOfKeys(GeoKeys keys, double& rise) {
    constexpr uint16_t geographic = 2048, projected = 3072, lengthUnit = 3076, vertical = 4096, heightUnit = 4099,
                       metre = 9001, own = 32767;
    const std::map<uint16_t, double> units{{metre, 1}, {9002, 0.3048}, {9003, 1200.0 / 3937}};
    int code = 0, heights = 0;
    uint16_t mapUnit = metre, unit = 0;
    std::vector<uint16_t> mapCodes;
    // The first four numbers tell the version and how many keys follow.
    for (size_t i = 0; i + 4 <= keys.codes.size() && i / 4 <= keys.codes[3]; i += 4) {
        const uint16_t key = keys.codes[i], value = keys.codes[i + 3];
        // A projected code wins over a geographic one in either order: it overwrites, while the
        // geographic one only fills a gap.
        if (key == projected || (key == geographic && code == 0)) code = value;
        if (key == lengthUnit && value != 0) mapUnit = value;
        // Each key takes four numbers: the key, where its value is stored, a count and the value.
        // Keys of heights are held back from GDAL and handled below. They only count when the
        // second number is 0, since the fourth is otherwise a place in another record and no code.
        if (i == 0 || key < vertical) mapCodes.insert(mapCodes.end(), &keys.codes[i], &keys.codes[i] + 4);
        else if (keys.codes[i + 1] != 0 || value == own) continue;
        else if (key == vertical) heights = value;
        else if (key == heightUnit) unit = value;
    }
    if (mapCodes.size() <= 4) return {};
    // The header must tell the number of keys that are left: with 20 numbers, 20 / 4 - 1 = 4 keys.
    mapCodes[3] = static_cast<uint16_t>(mapCodes.size() / 4 - 1);
    keys.codes = std::move(mapCodes);
    // Many files have a code and less beside it than GDAL needs. It reads maps without a code, and those whose code
    // is that of a map in metres, though they are in feet.
    SpatialReference map = readable([&] { return SpatialReference::fromCode(code); });
    if (!map.isKnown() || (map.isProjected() && map.unitFactor() == 1 && mapUnit != metre)) map = referenceOf(keys);
    if (!map.isProjected() && !map.isGeographic()) return {};

    constexpr int firstEllipsoid = 5001, lastEllipsoid = 5033, formerNewlyn = 5101, formerNavd88 = 5103, navd88 = 5703,
                  navd88InFeet = 8228, navd88InSurveyFeet = 6360;
    if (heights >= firstEllipsoid && heights <= lastEllipsoid) heights = SpatialReference::ellipsoidalHeights;
    // Adds 600, so 5103 becomes 5703. This must come before the next two lines, so that an
    // outdated code with a unit in feet also gets the code for feet.
    if (heights >= formerNewlyn && heights <= formerNavd88) heights += navd88 - formerNavd88;
    if (heights == navd88 && unit == 9002) heights = navd88InFeet;
    if (heights == navd88 && unit == 9003) heights = navd88InSurveyFeet;
    SpatialReference reference = map;
    if (heights != 0) reference = readable([&] { return map.withVertical(heights); });
    if (!reference.isKnown()) reference = map;
    // Feet in the file over a reference with heights in metres give 0.3048 / 1; over one in the
    // same feet they give 1. A unit that isn't in the table leaves `rise` as it was.
    if (const auto told = units.find(unit); told != units.end()) rise = told->second / metresPerHeight(reference);
    return reference;
}

}  // namespace

LasFile::LasFile(const std::string& path) : path_(path) {
    const std::string head = files::read(path, 0, 375);
    if (!head.starts_with("LASF") || numberAt<uint8_t>(head, 24) != 1) fail(E_FAIL, path + " holds no laser points.");
    const auto kind = numberAt<uint8_t>(head, 104);
    if (kind & 0xC0) fail(E_NOTIMPL, path + " is packed. " + unpackFirst);
    format_ = kind;
    // The reads further on in the header have succeeded by now, so substr can't start behind its
    // end.
    isOfPhotos_ = std::string_view(head).substr(58, 32).starts_with("vexa");
    start_ = numberAt<uint32_t>(head, 96);
    length_ = numberAt<uint16_t>(head, 105);
    count_ = numberAt<uint32_t>(head, 107);
    // The 32-bit count can be 0 or too small in files of version 1.4, which have a 64-bit one as
    // well.
    if (numberAt<uint8_t>(head, 25) >= 4) count_ = std::max(count_, numberAt<uint64_t>(head, 247));
    for (size_t i = 0; i < 3; ++i) {
        scale_[i] = numberAt<double>(head, 131 + i * 8);
        offset_[i] = numberAt<double>(head, 155 + i * 8);
    }
    // The header has each maximum before its minimum, hence the crossed places.
    extent_ = {numberAt<double>(head, 187), numberAt<double>(head, 203), numberAt<double>(head, 179),
               numberAt<double>(head, 195)};
    const auto facts = files::facts(path);
    // This also keeps the length from being 0 in the division below, and the format within
    // `colorPlaces`.
    if (format_ > 10 || length_ < (format_ < 6 ? 20u : 30u)) fail(E_FAIL, path + " has points of an unknown kind.");
    // Dividing avoids the overflow that a huge count times the length could cause. With 1,000,000
    // bytes after the start and 20 bytes a point, up to 50,000 points pass.
    if (!facts || start_ > facts->size || count_ > (facts->size - start_) / length_)
        fail(E_FAIL, path + " ends before its last point.");

    const auto headerSize = numberAt<uint16_t>(head, 94);
    const auto records = numberAt<uint32_t>(head, 100);
    if (headerSize >= start_) return;
    const std::string all = files::read(path, headerSize, std::min<uint64_t>(start_ - headerSize, 16 << 20));
    std::string_view remainingBytes = all;
    GeoKeys keys;
    for (uint32_t i = 0; i < records && remainingBytes.size() >= recordHeader; ++i) {
        const auto id = numberAt<uint16_t>(remainingBytes, 18);
        const size_t length = numberAt<uint16_t>(remainingBytes, 20);
        const bool isPlace = remainingBytes.substr(2, 15) == "LASF_Projection";
        remainingBytes.remove_prefix(recordHeader);
        // A record that claims more than is left is cut short, and the prefix is then removed by
        // the size of what was found. The loop ends after it.
        const std::string_view content = remainingBytes.substr(0, length);
        remainingBytes.remove_prefix(content.size());
        if (isPlace && id == textRecord) {
            const auto told =
                readable([&] { return SpatialReference::fromText(content.substr(0, content.find('\0'))); });
            if (told.isKnown()) reference_ = told;
        }
        if (isPlace && id == keyCodes) keys.codes = numbersIn<uint16_t>(content);
        if (isPlace && id == keyNumbers) keys.numbers = numbersIn<double>(content);
        if (isPlace && id == keyTexts) keys.texts = content;
    }
    // The keys are only a fallback. With a text, `rise_` stays 1 and heights are taken as they
    // are.
    if (!reference_.isKnown()) reference_ = referenceOfKeys(std::move(keys), rise_);
}

LasFile::EchoCounts LasFile::estimateEchoes() const {
    // Files may be sorted by class, height or echo, so points from all parts of the file are counted.
    constexpr uint64_t partCount = 64, pointsAPart = 8192;
    EchoCounts counts;
    uint64_t readCount = 0;
    for (uint64_t part = 0; part < partCount; ++part) {
        // Of 6,400,000 points, each part spans 100,000 and its first 8192 are read, so part 1
        // covers 100,000 to 108,192. Parts of small files are read whole, which makes the result
        // exact.
        const uint64_t first = count_ * part / partCount,
                       end = std::min(count_ * (part + 1) / partCount, first + pointsAPart);
        readPoints(
            [&](const LasPoint& point) {
                counts.first += point.echo == 1 && point.echoCount > 1;
                counts.second += point.echo == 2;
            },
            first, end);
        // Withdrawn points are counted here though the callback doesn't get them, because `count_`
        // includes them too.
        readCount += end - first;
    }
    // An empty file gives 0 here and not 0 / 0.
    const double scale = readCount > 0 ? static_cast<double>(count_) / static_cast<double>(readCount) : 0;
    return {counts.first * scale, counts.second * scale};
}

void LasFile::readPoints(const std::function<void(const LasPoint& point)>& take) const { readPoints(take, 0, count_); }

void LasFile::readPoints(const std::function<void(const LasPoint& point)>& take, uint64_t first, uint64_t end) const {
    // Blocks have at most 16 MiB: with 34 bytes a point, 493,447 points.
    const uint64_t most = std::max<uint64_t>((16 << 20) / length_, 1);
    const bool isLong = format_ > 5;
    const size_t colorPlace = colorPlaces.at(static_cast<size_t>(format_));
    // Points may be shorter than their format asks for. Then the colour stays black, and nothing
    // is read from the next point.
    const bool isColored = colorPlace > 0 && colorPlace + sizeof(LasPoint::color) <= length_;
    while (first < end) {
        const uint64_t count = std::min(most, end - first);
        const std::string bytes = files::read(path_, start_ + first * length_, static_cast<size_t>(count) * length_);
        // The constructor has compared the sizes, but the file may have changed since.
        if (bytes.size() < count * length_) fail(E_FAIL, path_ + " ends before its last point.");
        for (size_t i = 0; i < count; ++i) {
            const char* point = bytes.data() + i * length_;
            std::array<int32_t, 3> whole;
            std::memcpy(whole.data(), point, sizeof whole);
            // Short formats pack the echo into bits 0 to 2 and the number of echoes into bits 3 to
            // 5: 0x51 is echo 1 of 2. Long formats use four bits for each, so there it is 0x21.
            // Their class has a byte of its own, while short formats keep it in the lower five
            // bits of the flags.
            const auto echoes = static_cast<uint8_t>(point[14]), flags = static_cast<uint8_t>(point[15]);
            if (flags & (isLong ? 0x04 : 0x80)) continue;
            std::array<uint16_t, 3> color{};
            if (isColored) std::memcpy(color.data(), point + colorPlace, sizeof color);
            // The offset is in the file's unit, so `rise_` applies to the finished sum: 1000 *
            // 0.01 + 0 feet become 3.048 metres.
            take({{whole[0] * scale_[0] + offset_[0], whole[1] * scale_[1] + offset_[1],
                   (whole[2] * scale_[2] + offset_[2]) * rise_},
                  isLong ? static_cast<uint8_t>(point[16]) : flags & 0x1F,
                  isLong ? echoes & 0x0F : echoes & 0x07,
                  isLong ? echoes >> 4 : echoes >> 3 & 0x07,
                  color});
        }
        first += count;
    }
}

}  // namespace vexa
