/*
 * Converts by `std::to_chars` and `std::from_chars`. The reading functions all go through `read`,
 * which answers bad text with false; the parse functions turn that into an exception that quotes
 * the text.
 */
#include "platform/com/numbers.h"

#include "platform/com/error.h"

#include <charconv>

namespace vexa {
namespace {

template<class T> std::string write(T value) {
    // The shortest form of a double takes at most 24 characters, so the conversion can't run out
    // of room.
    char text[32];
    return {text, std::to_chars(text, text + sizeof text, value).ptr};
}

template<class T> bool read(std::string_view text, T& value) {
    constexpr std::string_view blanks = " \t\r\n";
    const size_t first = text.find_first_not_of(blanks);
    if (first == std::string_view::npos) return false;
    text = text.substr(first, text.find_last_not_of(blanks) - first + 1);
    // `std::from_chars` accepts no plus sign, so one is dropped: "+5" gives 5, while "+-5" keeps
    // its plus and is refused.
    if (text.starts_with('+') && text.size() > 1 && text[1] != '-') text.remove_prefix(1);
    T result;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), result);
    // Numbers out of range for T fail here, and so does text left over: "12 3" stops after 12.
    if (error != std::errc() || end != text.data() + text.size()) return false;
    value = result;
    return true;
}

}  // namespace

std::string numberText(double value) { return write(value); }
std::string numberText(float value) { return write(value); }
bool readNumber(std::string_view text, double& value) { return read(text, value); }
bool readNumber(std::string_view text, float& value) { return read(text, value); }
bool readInteger(std::string_view text, int64_t& value) { return read(text, value); }
bool readInteger(std::string_view text, uint64_t& value) { return read(text, value); }

double parseNumber(std::string_view text) {
    double value = 0;
    if (!readNumber(text, value)) fail(E_FAIL, "\"" + std::string(text) + "\" is no number.");
    return value;
}
int64_t parseInteger(std::string_view text) {
    int64_t value = 0;
    if (!readInteger(text, value)) fail(E_FAIL, "\"" + std::string(text) + "\" is no whole number.");
    return value;
}

int32_t in32Bits(int64_t number, const char* what) {
    // The cast wraps numbers that don't fit: 2147483648 becomes -2147483648, which differs and is
    // refused.
    if (number != static_cast<int32_t>(number))
        fail(E_NOT_IN_32_BITS, std::string("The ") + what + " " + numberText(number) + " needs more than 32 bits.");
    return static_cast<int32_t>(number);
}

}  // namespace vexa
