// The version of a class's stored form, by the version of the document that contains it:
//
//     Versions{-1, -1, 1, 2}     can't be stored in documents 0 and 1, is at version 1 in document 2 and at version 2 in
//                                all that follow
//     Versions::from(320)        version 1 from that document on
//     Versions::since({{0, 1}, {205, 2}, {361, Versions::none}})     version 2 from document 205 on, but not after 360
#pragma once

#include <vexa/persist.h>

#include <algorithm>
#include <array>
#include <initializer_list>

namespace vexa {

class Versions {
public:
    static constexpr int none = -1;
    struct Step {
        vexaQuorinVersion document;
        int version;
    };

    constexpr Versions(std::initializer_list<int> table) {
        for (const int version : table) add({static_cast<vexaQuorinVersion>(count_), version});
    }
    static constexpr Versions since(std::initializer_list<Step> steps) {
        Versions all{};
        for (const Step step : steps) all.add(step);
        return all;
    }
    static constexpr Versions from(vexaQuorinVersion document, int version = 1) { return since({{document, version}}); }

    constexpr int at(vexaQuorinVersion document) const {
        int version = none;
        for (size_t i = 0; i < count_ && steps_[i].document <= document; ++i) version = steps_[i].version;
        return version;
    }
    constexpr bool supports(vexaQuorinVersion document) const { return at(document) >= 1; }
    constexpr int newestVersion() const {
        int version = none;
        for (size_t i = 0; i < count_; ++i) version = std::max(version, steps_[i].version);
        return version;
    }
    constexpr vexaQuorinVersion firstDocument() const {
        size_t first = 0;
        while (steps_[first].version < 1) ++first;
        return steps_[first].document;
    }

private:
    constexpr void add(Step step) { steps_[count_++] = step; }

    std::array<Step, 24> steps_{};
    size_t count_ = 0;
};

}  // namespace vexa
