// Makes valid field names for a table: not empty, unique and not too long.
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
        : maxSize_(longest), cut_(std::move(cut)) {}
    // Reserves a name, which is cut and numbered if necessary.
    std::string reserve(const std::string& name) {
        const std::string wanted = name.empty() ? "Field" : name;
        std::string free = cut_(wanted, maxSize_);
        for (int n = 1; !usedNames_.insert(lowerCase(free)).second; ++n) {
            const std::string number = "_" + std::to_string(n);
            free = cut_(wanted, maxSize_ - number.size()) + number;
        }
        return free;
    }

private:
    static std::string betweenCharacters(const std::string& name, size_t end) {
        if (end >= name.size()) return name;
        while (end > 0 && (name[end] & 0xC0) == 0x80) --end;
        return name.substr(0, end);
    }
    const size_t maxSize_;
    const Cut cut_;
    std::set<std::string> usedNames_;
};

}  // namespace vexa
