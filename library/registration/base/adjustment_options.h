// The type and the options of an adjustment. The last part of a type such as "Frame/Bundle" begins with the kind of
// sensors. Options are one text, "name=value;name=value", in which values may hold "=", as paths do. The letter case of
// names doesn't matter, and the first of equal names counts. Names that begin with "_" are for the caller and never
// reach an engine.
#pragma once

#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/tables/value.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

namespace vexa {

inline bool isAdjustmentKind(std::string_view type, std::string_view kind) {
    return type.substr(type.rfind('/') + 1).starts_with(kind);  // the whole type when it has no "/"
}

class AdjustmentOptions {
public:
    AdjustmentOptions() = default;
    explicit AdjustmentOptions(std::string text) : text_(std::move(text)) {}

    const std::string& text() const { return text_; }
    bool has(std::string_view name) const { return find(name).has_value(); }
    std::string text(std::string_view name) const { return find(name).value_or(""); }
    bool is(std::string_view name, std::string_view value) const { return find(name) == value; }
    // Reads the number that the value begins with; 0 when there is none.
    double number(std::string_view name, double otherwise) const {
        const auto found = find(name);
        return found ? numberOf(Value(*found)) : otherwise;
    }
    void add(std::string_view name, std::string_view value) {
        if (!text_.empty()) text_ += ';';
        (text_ += name) += '=';
        text_ += value;
    }

    // The options for an engine, in which "&" and "|" separate them, too.
    std::vector<std::pair<std::string, std::string>> forEngine() const {
        std::vector<std::pair<std::string, std::string>> all;
        for (auto& pair : pairs(";&|")) {
            const auto isSame = [&](const auto& known) { return equalNoCase(known.first, pair.first); };
            if (!pair.first.starts_with('_') && std::ranges::none_of(all, isSame)) all.push_back(std::move(pair));
        }
        return all;
    }

private:
    std::vector<std::pair<std::string, std::string>> pairs(const char* ends) const {
        std::vector<std::pair<std::string, std::string>> pairList;
        for (size_t from = 0; from < text_.size();) {
            const size_t end = std::min(text_.find_first_of(ends, from), text_.size()), middle = text_.find('=', from);
            if (middle < end && middle > from)
                pairList.emplace_back(text_.substr(from, middle - from), text_.substr(middle + 1, end - middle - 1));
            from = end + 1;
        }
        return pairList;
    }
    std::optional<std::string> find(std::string_view name) const {
        for (auto& [own, value] : pairs(";"))
            if (equalNoCase(own, name)) return std::move(value);
        return std::nullopt;
    }

    std::string text_;
};

}  // namespace vexa
