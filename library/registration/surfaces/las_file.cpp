#include "registration/surfaces/las_file.h"

#include "platform/com/error.h"
#include "platform/geometry/heights.h"
#include "platform/raster_store/files.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <map>

namespace vexa {
namespace {

static_assert(std::endian::native == std::endian::little, "the files are");

template<class T> T numberAt(std::string_view bytes, size_t place) {
    if (place > bytes.size() || bytes.size() - place < sizeof(T)) fail(E_FAIL, "The file of points ends too early.");
    T value;
    std::memcpy(&value, bytes.data() + place, sizeof value);
    return value;
}

constexpr size_t recordHeader = 54;
constexpr uint16_t textRecord = 2112, keyRecord = 34735;

// Makes a reference, or an unknown one when that fails: files may hold outdated codes for heights, or systems that
// nobody knows.
SpatialReference readable(auto&& make) {
    try {
        return make();
    } catch (const Failure&) {
        return {};
    }
}

// Reads the keys of GeoTIFF, a list that holds the codes of systems. `rise` becomes the unit of the file's heights, in
// that of the reference's heights.
SpatialReference referenceOfKeys(std::string_view keys, double& rise) {
    constexpr uint16_t geographic = 2048, projected = 3072, vertical = 4096, heightUnit = 4099, own = 32767;
    const std::map<uint16_t, double> units{{9001, 1}, {9002, 0.3048}, {9003, 1200.0 / 3937}};
    int code = 0, heights = 0;
    uint16_t unit = 0;
    for (size_t i = 1; i <= numberAt<uint16_t>(keys, 6) && i * 8 + 8 <= keys.size(); ++i) {
        const auto key = numberAt<uint16_t>(keys, i * 8), value = numberAt<uint16_t>(keys, i * 8 + 6);
        if (numberAt<uint16_t>(keys, i * 8 + 2) != 0 || value == own) continue;
        if (key == projected || (key == geographic && code == 0)) code = value;
        if (key == vertical) heights = value;
        if (key == heightUnit) unit = value;
    }
    if (code == 0) return {};
    constexpr int formerNewlyn = 5101, formerNavd88 = 5103, navd88 = 5703, navd88InFeet = 8228,
                  navd88InSurveyFeet = 6360;
    if (heights >= formerNewlyn && heights <= formerNavd88) heights += navd88 - formerNavd88;
    if (heights == navd88 && unit == 9002) heights = navd88InFeet;
    if (heights == navd88 && unit == 9003) heights = navd88InSurveyFeet;
    SpatialReference reference = readable([&] { return SpatialReference::fromCode(code, heights); });
    if (!reference.isKnown()) reference = readable([&] { return SpatialReference::fromCode(code); });
    if (const auto told = units.find(unit); reference.isKnown() && told != units.end())
        rise = told->second / metresPerHeight(reference);
    return reference;
}

}  // namespace

LasFile::LasFile(const std::string& path) : path_(path) {
    const std::string head = files::read(path, 0, 375);
    if (!head.starts_with("LASF") || numberAt<uint8_t>(head, 24) != 1) fail(E_FAIL, path + " holds no laser points.");
    const auto kind = numberAt<uint8_t>(head, 104);
    if (kind & 0xC0) fail(E_NOTIMPL, path + " is packed: points are read from plain LAS files.");
    format_ = kind;
    start_ = numberAt<uint32_t>(head, 96);
    length_ = numberAt<uint16_t>(head, 105);
    count_ = numberAt<uint32_t>(head, 107);
    if (numberAt<uint8_t>(head, 25) >= 4) count_ = std::max(count_, numberAt<uint64_t>(head, 247));
    for (size_t i = 0; i < 3; ++i) {
        scale_[i] = numberAt<double>(head, 131 + i * 8);
        offset_[i] = numberAt<double>(head, 155 + i * 8);
    }
    extent_ = {numberAt<double>(head, 187), numberAt<double>(head, 203), numberAt<double>(head, 179),
               numberAt<double>(head, 195)};
    const auto facts = files::facts(path);
    if (format_ > 10 || length_ < (format_ < 6 ? 20u : 30u)) fail(E_FAIL, path + " has points of an unknown kind.");
    if (!facts || start_ > facts->size || count_ > (facts->size - start_) / length_)
        fail(E_FAIL, path + " ends before its last point.");

    const auto headerSize = numberAt<uint16_t>(head, 94);
    const auto records = numberAt<uint32_t>(head, 100);
    if (headerSize >= start_) return;
    const std::string all = files::read(path, headerSize, std::min<uint64_t>(start_ - headerSize, 16 << 20));
    std::string_view remainingBytes = all;
    for (uint32_t i = 0; i < records && remainingBytes.size() >= recordHeader; ++i) {
        const auto id = numberAt<uint16_t>(remainingBytes, 18);
        const size_t length = numberAt<uint16_t>(remainingBytes, 20);
        const bool isPlace = remainingBytes.substr(2, 15) == "LASF_Projection";
        remainingBytes.remove_prefix(recordHeader);
        const std::string_view content = remainingBytes.substr(0, length);
        remainingBytes.remove_prefix(content.size());
        if (isPlace && id == textRecord) {
            const auto told =
                readable([&] { return SpatialReference::fromText(content.substr(0, content.find('\0'))); });
            if (told.isKnown()) reference_ = told, rise_ = 1;
        }
        if (isPlace && id == keyRecord && !reference_.isKnown()) reference_ = referenceOfKeys(content, rise_);
    }
}

void LasFile::readPoints(const std::function<void(const LasPoint& point)>& take) const {
    const uint64_t most = std::max<uint64_t>((16 << 20) / length_, 1);
    const bool isLong = format_ > 5;
    for (uint64_t readCount = 0; readCount < count_;) {
        const uint64_t count = std::min(most, count_ - readCount);
        const std::string bytes =
            files::read(path_, start_ + readCount * length_, static_cast<size_t>(count) * length_);
        if (bytes.size() < count * length_) fail(E_FAIL, path_ + " ends before its last point.");
        for (size_t i = 0; i < count; ++i) {
            const char* point = bytes.data() + i * length_;
            std::array<int32_t, 3> whole;
            std::memcpy(whole.data(), point, sizeof whole);
            const auto flags = static_cast<uint8_t>(point[15]);
            if (flags & (isLong ? 0x04 : 0x80)) continue;
            take({{whole[0] * scale_[0] + offset_[0], whole[1] * scale_[1] + offset_[1],
                   (whole[2] * scale_[2] + offset_[2]) * rise_},
                  isLong ? static_cast<uint8_t>(point[16]) : flags & 0x1F});
        }
        readCount += count;
    }
}

}  // namespace vexa
