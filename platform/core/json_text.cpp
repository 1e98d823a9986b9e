/*
 * Builds the text in `text_` and hands it to the sink when a block is full or the outermost value
 * ends. Each value goes through `begin`, which checks its place before it writes the comma, line
 * break and name. The stack `levels_` tells what is open, and so which bracket may end it and
 * whether a name is needed.
 */
#include "platform/core/json_text.h"

#include "platform/com/numbers.h"
#include "platform/core/json.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <charconv>
#include <cmath>

namespace vexa {

void JsonText::begin(const std::string_view* name) {
    if (!sink_) fail(E_PENDING, "The writer has no stream.");
    if (isComplete_) fail(E_INVALIDARG, "The text is complete.");
    const bool isMember = !levels_.empty() && levels_.back().mark == '}';
    if (isMember != (name != nullptr))
        fail(E_INVALIDARG, isMember ? "A member of an object needs a name." : "Only members of objects have names.");
    if (levels_.empty()) return;
    // Marks the level as filled and tells in the same step whether this value is its first, which
    // gets no comma.
    if (!std::exchange(levels_.back().isEmpty, false)) text_ += ',';
    newLine();
    if (!isMember) return;
    append(*name);
    text_ += isIndented_ ? ": " : ":";
}

void JsonText::end(char mark) {
    if (levels_.empty() || levels_.back().mark != mark) fail(E_INVALIDARG, "There is nothing of this kind to end.");
    const bool empty = levels_.back().isEmpty;
    // The level goes first, so that the closing bracket is indented like the line that opened it.
    levels_.pop_back();
    if (!empty) newLine();
    text_ += mark;
    flushIfFull();
}

void JsonText::flush() {
    // Full blocks are flushed while levels are open, so only an empty stack means the end.
    isComplete_ = levels_.empty();
    sink_(text_);
    text_.clear();
}

void JsonText::append(std::string_view text) {
    const auto isPlain = [](char c) { return c >= ' ' && c < 127 && c != '"' && c != '\\'; };
    if (std::ranges::all_of(text, isPlain)) ((text_ += '"') += text) += '"';
    else text_ += Json(text).dump(-1, ' ', false, Json::error_handler_t::replace);
}

void JsonText::append(double number) {
    if (!std::isfinite(number)) return append(std::string_view(numberText(number)));
    char digits[32];
    const char* end = std::to_chars(digits, digits + sizeof digits, number).ptr;
    const std::string_view written(digits, static_cast<size_t>(end - digits));
    text_ += written;
    if (written.find_first_of(".e") == std::string_view::npos) text_ += ".0";  // marks the number as real for readers
}

void JsonText::append(int64_t number) {
    char digits[24];
    text_.append(digits, std::to_chars(digits, digits + sizeof digits, number).ptr);
}

}  // namespace vexa
