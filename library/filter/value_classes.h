// A classification of values by ranges. If ranges overlap, the first one is used. A range [minimum, maximum) contains
// its minimum; if both are equal it is that single value. The range of a value is found by binary search.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <set>
#include <span>
#include <vector>

namespace vexa {

struct ValueClass {
    double minimum, maximum;
    double value;  // replaces the values of the range; NaN for NoData
};

class ValueClasses {
public:
    explicit ValueClasses(std::span<const ValueClass> classes) {
        struct Bound {
            double value;
            bool begins;
            int32_t index;
        };
        std::vector<Bound> bounds;
        constexpr double infinity = std::numeric_limits<double>::infinity();
        for (size_t i = 0; i < classes.size(); ++i) {
            const auto& [minimum, maximum, value] = classes[i];
            if (std::isnan(minimum)) continue;
            bounds.push_back({minimum, true, static_cast<int32_t>(i)});
            const double end = maximum > minimum ? maximum : std::nextafter(minimum, infinity);
            if (end > minimum) bounds.push_back({end, false, static_cast<int32_t>(i)});
        }
        std::sort(bounds.begin(), bounds.end(), [](const Bound& a, const Bound& b) { return a.value < b.value; });
        std::set<int32_t> openClasses;
        for (size_t i = 0; i < bounds.size();) {
            const double at = bounds[i].value;
            for (; i < bounds.size() && bounds[i].value == at; ++i) {
                if (bounds[i].begins) openClasses.insert(bounds[i].index);
                else openClasses.erase(bounds[i].index);
            }
            starts_.push_back(at);
            classes_.push_back(openClasses.empty() ? -1 : *openClasses.begin());
        }
    }

    // The index of the value's range, or -1. NaN is in no range.
    int32_t find(double value) const {
        const auto after = std::upper_bound(starts_.begin(), starts_.end(), value);
        return after == starts_.begin() || std::isnan(value)
                   ? -1
                   : classes_[static_cast<size_t>(after - starts_.begin()) - 1];
    }

private:
    std::vector<double> starts_;    // the values at which the range changes
    std::vector<int32_t> classes_;  // the range from each of these values on
};

}  // namespace vexa
