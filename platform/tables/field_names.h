// Names for the fields of one table: none empty, none twice, none longer than its place.
#pragma once

#include "platform/com/text.h"

#include <functional>
#include <set>
#include <string>

namespace vexa {

class FieldNames {
public:
    using Cut = std::function<std::string(const std::string& name, size_t size)>;
    explicit FieldNames(size_t longest = std::string::npos, Cut cut = betweenCharacters)
        : longest_(longest), cut_(std::move(cut)) {}
    // The name, cut and with a number where that is needed; taken from now on.
    std::string take(const std::string& name) {
        const std::string wanted = name.empty() ? "Field" : name;
        std::string free = cut_(wanted, longest_);
        for (int n = 1; !taken_.insert(lowerCase(free)).second; ++n) {
            const std::string number = "_" + std::to_string(n);
            free = cut_(wanted, longest_ - number.size()) + number;
        }
        return free;
    }

private:
    static std::string betweenCharacters(const std::string& name, size_t end) {
        if (end >= name.size()) return name;
        while (end > 0 && (name[end] & 0xC0) == 0x80) --end;
        return name.substr(0, end);
    }
    const size_t longest_;
    const Cut cut_;
    std::set<std::string> taken_;
};

}  // namespace vexa
