/*
 * Overwrites the camera's facts in a fixed-width SENSRB text. updateSensrb works on a copy inside
 * Fields, whose reads and writes raise E_FAIL when they would leave the text. It walks through the
 * groups in order, since each one's start depends on which earlier ones are there, and copies the
 * result back only when everything has succeeded.
 */
#include "sensor/camera/sensrb_text.h"

#include "platform/com/error.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <numbers>
#include <string>

namespace vexa {
namespace {

class Fields {
public:
    explicit Fields(std::span<const char16_t> text) : text_(text.begin(), text.end()) {}

    char16_t characterAt(size_t place) const { return has(place, 1), text_[place]; }
    void has(size_t place, size_t width) const {
        // The width is compared with what remains, because place + width could overflow.
        if (place > text_.size() || width > text_.size() - place) fail(E_FAIL, "The record ends amid its fields.");
    }
    void put(size_t place, std::string_view value) {
        has(place, value.size());
        std::copy(value.begin(), value.end(), text_.begin() + static_cast<ptrdiff_t>(place));
    }
    // Writes as many decimals as fit into the field.
    void put(size_t place, size_t width, double value) {
        has(place, width);
        char digits[400];
        // Each step drops a digit until the text is as wide as the field: 60 in 8 characters
        // becomes 60.00000, and -612345.25 in 12 becomes -612345.2500.
        for (int decimals = static_cast<int>(width); decimals >= 0; --decimals) {
            const auto end = std::to_chars(digits, std::end(digits), value, std::chars_format::fixed, decimals).ptr;
            if (static_cast<size_t>(end - digits) == width) return put(place, std::string_view(digits, width));
        }
    }
    void putCount(size_t place, double value) {
        std::string digits = std::to_string(static_cast<uint64_t>(std::clamp(std::round(value), 0.0, 1e15)));
        // Eight zeros in front guarantee eight digits to cut from the end: 1080 becomes
        // 000000001080 and then 00001080.
        digits.insert(0, 8, '0');
        put(place, std::string_view(digits).substr(digits.size() - 8));
    }
    const std::u16string& text() const { return text_; }

private:
    std::u16string text_;
};

}  // namespace

bool updateSensrb(std::span<char16_t> text, const SensrbFacts& facts) {
    constexpr size_t header = 11;
    Fields fields(text);
    size_t announced = 0;
    // These five digits count the characters after the header, so 00673 belongs to a text of 684.
    for (size_t i = 6; i < header; ++i) announced = 10 * announced + (fields.characterAt(i) - size_t('0'));
    if (!fields.text().starts_with(u"SENSRB") || text.size() <= header || announced + header != text.size())
        fail(E_FAIL, "This is no SENSRB record.");
    for (const double part : facts.position)
        if (!std::isfinite(part)) fail(E_FAIL, "It isn't known where the camera is.");

    // A missing group takes up one character.
    size_t group = header;
    const auto isThere = [&](size_t width) {
        const bool there = fields.characterAt(group) == u'Y';
        // Checks the whole group at once, before single places in it are read.
        if (there) fields.has(group, width);
        return there;
    };
    // Converts degrees to the record's unit: 180 becomes pi for RAD and 1 for SMC. Without the
    // first group, angles stay in degrees.
    double unit = 1;
    const bool general = isThere(204);
    if (general) {
        const std::u16string_view angles = std::u16string_view(fields.text()).substr(group + 137, 3);
        unit = angles == u"RAD" ? std::numbers::pi / 180 : angles == u"SMC" ? 1 / 180.0 : 1;
        fields.put(group + 126, "WGS84CHAESI");
    }
    group += general ? 204 : 1;
    const bool array = isThere(78);
    if (array) {
        fields.putCount(group + 21, facts.rows);
        fields.putCount(group + 29, facts.columns);
        fields.put(group + 61, 8, facts.rowView * unit);
        fields.put(group + 69, 8, facts.columnView * unit);
    }
    group += array ? 78 : 1;
    group += isThere(122) ? 122 : 1;
    const bool formation = isThere(88);
    // The group's last character counts the parameters of 12 characters that follow it. A
    // character below '0' wraps round to a huge number, so the test for more than 9 catches it
    // too.
    const size_t parameters = formation ? fields.characterAt(group + 87) - size_t('0') : 0;
    if (formation) {
        if (parameters > 9) fail(E_FAIL, "The record doesn't say how many parameters it has.");
        for (const size_t place : {19, 35}) {
            fields.putCount(group + place, facts.rows);
            fields.putCount(group + place + 8, facts.columns);
        }
        fields.put(group + 71, "0000000000000000");
    }
    group += formation ? 88 + 12 * parameters : 1;

    // The last group is required and doesn't begin with a flag; the one at 86 only tells whether
    // it has angles.
    const bool angles = fields.characterAt(group + 86) == u'Y';
    fields.put(group + 28, 11, facts.position[0]);
    fields.put(group + 39, 12, facts.position[1]);
    fields.put(group + 51, 11, facts.position[2]);
    if (angles) {
        const Attitude &sensor = facts.sensor, &platform = facts.platform;
        fields.put(group + 87, "1");
        fields.put(group + 88, 10, sensor.yaw * unit);
        fields.put(group + 98, 9, sensor.pitch * unit);
        fields.put(group + 107, 10, sensor.roll * unit);
        fields.put(group + 117, "Y");
        // Moves a negative yaw into 0 to 360 before the conversion: -90 is written as 270 degrees.
        fields.put(group + 118, 9, (platform.yaw < 0 ? platform.yaw + 360 : platform.yaw) * unit);
        fields.put(group + 127, 9, platform.pitch * unit);
        fields.put(group + 136, 10, platform.roll * unit);
    }
    std::copy(fields.text().begin(), fields.text().end(), text.begin());
    return general && angles;
}

}  // namespace vexa
