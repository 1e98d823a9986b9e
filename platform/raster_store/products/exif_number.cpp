/*
 * Adds up the bracketed numbers of a text with the weights 1, 1/60, 1/3600 and so on, and bounds
 * the rounding error with the same weights.
 */
#include "platform/raster_store/products/exif_number.h"

#include "platform/com/numbers.h"
#include "platform/core/path.h"

#include <cmath>
#include <vector>

namespace vexa {

double exifNumber(const std::string& text) {
    double sum = 0, unit = 1;
    const std::vector<std::string> parts = splitList(text, "() ");
    for (const std::string& part : parts) {
        double number = 0;
        if (!readNumber(part, number)) return NAN;
        // "(47) (30) (36)" gives 47 + 30/60 + 36/3600 = 47.51.
        sum += number * unit;
        unit /= 60;
    }
    return parts.empty() ? NAN : sum;
}

double exifRounding(const std::string& text) {
    double sum = 0, unit = 1;
    for (const std::string& part : splitList(text, "() ")) {
        double number = 0;
        // A whole number counts as exact. For 47.1234 the sixth digit is worth 0.0001, so half of
        // that, 0.00005, is added.
        if (readNumber(part, number) && number != std::round(number))
            sum += unit * std::pow(10, std::floor(std::log10(std::abs(number))) - 5) / 2;
        unit /= 60;
    }
    return sum;
}

}  // namespace vexa
