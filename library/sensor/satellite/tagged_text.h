// Reads a scene's metadata, a text with tags, from front to back. Tags of one name occur in many places, and the next
// one behind the current position is meant. A missing tag raises E_FAIL.
#pragma once

#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/core/date.h"

#include <string>
#include <string_view>

namespace vexa {

class TaggedText {
public:
    explicit TaggedText(std::string_view text) : text_(text) {}

    bool has(std::string_view tag) const { return text_.find(tag, position_) != std::string_view::npos; }
    TaggedText& moveBehind(std::string_view tag) {
        const size_t found = text_.find(tag, position_);
        if (found == std::string_view::npos) fail(E_FAIL, "The scene's metadata lacks " + std::string(tag) + ".");
        position_ = found + tag.size();
        return *this;
    }
    // Returns the text between the next two tags and moves behind it.
    TaggedText part(std::string_view from, std::string_view end) {
        const size_t start = moveBehind(from).position_;
        moveBehind(end);
        return TaggedText(text_.substr(start, position_ - end.size() - start));
    }
    // Returns the text up to the last occurrence of `end`, or all of it if there is none.
    TaggedText upToLast(std::string_view end) const {
        const std::string_view rest = text_.substr(position_);
        return TaggedText(rest.substr(0, rest.rfind(end)));
    }
    std::string_view value() const { return text_.substr(position_, text_.find('<', position_) - position_); }

    double number(std::string_view tag) { return parseNumber(moveBehind(tag).value()); }
    int32_t integer(std::string_view tag) { return static_cast<int32_t>(parseInteger(moveBehind(tag).value())); }
    Moment moment(std::string_view tag) {
        Moment moment;
        if (!readMoment(std::string(moveBehind(tag).value()), moment))
            fail(E_FAIL, "A time of the scene's metadata is none.");
        return moment;
    }

private:
    std::string_view text_;
    size_t position_ = 0;
};

}  // namespace vexa
