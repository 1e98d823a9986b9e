// Writes JSON value by value. Only the last block of the text is in memory; full blocks go to a function that the
// caller gives:
//
//     JsonText text([&](std::string_view block) { file.write(block.data(), block.size()); });
//     text.start('{');
//     text.put("name", "a");
//     text.start('[', "places");
//     text.put(0.5);
//     text.end(']');
//     text.end('}');                       // the rest is written now
//
// A value that isn't allowed at its place raises E_INVALIDARG and leaves the text as it was.
#pragma once

#include "platform/com/error.h"

#include <concepts>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace vexa {

class JsonText {
public:
    using Sink = std::function<void(std::string_view block)>;
    JsonText() = default;
    explicit JsonText(Sink sink, bool indented = false) : sink_(std::move(sink)), isIndented_(indented) {}

    void setIndented(bool indented) { isIndented_ = indented; }  // one value a line

    // Starts an object or array that is an element of an array, or the outermost value.
    void start(char kind) { begin(nullptr), open(kind); }  // '{' or '['
    void put(const auto& value) { begin(nullptr), append(value), flushIfFull(); }
    // Starts an object or array that is a member of an object.
    void start(char kind, std::string_view name) { begin(&name), open(kind); }
    void put(std::string_view name, const auto& value) { begin(&name), append(value), flushIfFull(); }

    void putRaw(std::string_view json) { begin(nullptr), text_ += json, flushIfFull(); }  // text that is JSON already
    void putRaw(std::string_view name, std::string_view json) { begin(&name), text_ += json, flushIfFull(); }
    void end(char mark);  // '}' or ']'

private:
    struct Level {
        char mark;  // the bracket that ends it
        bool isEmpty = true;
    };
    void begin(const std::string_view* name);  // writes all that stands in front of a value
    void open(char kind) {
        text_ += kind;
        levels_.push_back({kind == '{' ? '}' : ']'});
    }
    void flushIfFull() {
        if (levels_.empty() || text_.size() >= blockSize) flush();
    }
    void flush();
    void newLine() {
        if (isIndented_) text_.append(1, '\n').append(levels_.size(), ' ');
    }

    void append(std::string_view text);
    void append(const char* text) { append(std::string_view(text)); }
    void append(const std::string& text) { append(std::string_view(text)); }
    void append(double number);  // infinite and not-a-number are written as texts
    void append(int64_t number);
    void append(std::integral auto number) { append(static_cast<int64_t>(number)); }
    void append(bool) = delete;

    static constexpr size_t blockSize = 1 << 16;
    Sink sink_;
    std::string text_;  // not yet written
    std::vector<Level> levels_;
    bool isIndented_ = false, isComplete_ = false;
};

}  // namespace vexa
