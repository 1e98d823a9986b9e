// A JSON text written value by value. Nothing of it is held but its last block, which goes where the writer is told:
//
//     JsonText text([&](std::string_view block) { file.write(block.data(), block.size()); });
//     text.start('{');
//     text.put("name", "a");
//     text.start('[', "places");
//     text.put(0.5);
//     text.end(']');
//     text.end('}');                       // the rest is written now
//
// What can't stand where it is put is refused with E_INVALIDARG, and the text stays as it was.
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
    explicit JsonText(Sink sink, bool indented = false) : sink_(std::move(sink)), indented_(indented) {}

    void setIndented(bool indented) { indented_ = indented; }  // a line for each value

    // Elements, and the outermost value.
    void start(char kind) { begin(nullptr), open(kind); }  // '{' or '['
    void put(const auto& value) { begin(nullptr), append(value), written(); }
    // Members of objects.
    void start(char kind, std::string_view name) { begin(&name), open(kind); }
    void put(std::string_view name, const auto& value) { begin(&name), append(value), written(); }

    void putRaw(std::string_view json) { begin(nullptr), text_ += json, written(); }  // that is JSON already
    void putRaw(std::string_view name, std::string_view json) { begin(&name), text_ += json, written(); }
    void end(char mark);  // '}' or ']'

private:
    struct Level {
        char mark;  // that ends it
        bool empty = true;
    };
    void begin(const std::string_view* name);  // all that stands in front of a value
    void open(char kind) {
        text_ += kind;
        levels_.push_back({kind == '{' ? '}' : ']'});
    }
    void written() {
        if (levels_.empty() || text_.size() >= blockSize) flush();
    }
    void flush();
    void newLine() {
        if (indented_) text_.append(1, '\n').append(levels_.size(), ' ');
    }

    void append(std::string_view text);
    void append(const char* text) { append(std::string_view(text)); }
    void append(const std::string& text) { append(std::string_view(text)); }
    void append(double number);  // one that JSON can't hold as a text
    void append(int64_t number);
    void append(std::integral auto number) { append(static_cast<int64_t>(number)); }
    void append(bool) = delete;

    static constexpr size_t blockSize = 1 << 16;
    Sink sink_;
    std::string text_;  // not yet written
    std::vector<Level> levels_;
    bool indented_ = false, done_ = false;
};

}  // namespace vexa
