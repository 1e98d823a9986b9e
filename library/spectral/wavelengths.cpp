/*
 * Reads the wavelengths of raster bands from their key properties and works out the unit. bandsOf
 * takes both limits of each band or else its centre, and finally asks unitsOf for the unit, which
 * falls back on the size of the collected numbers. A band with neither ends the whole call with an
 * error. unitFactor is independent of this and converts between the two known units.
 */
#include "spectral/wavelengths.h"

#include <vexa/raster.h>

#include "platform/com/activation.h"
#include "platform/com/text.h"
#include "platform/com/variant.h"
#include "platform/core/messages.h"

#include <algorithm>
#include <numeric>
#include <optional>

namespace vexa {
namespace {

constexpr HRESULT E_NO_WAVELENGTHS = static_cast<HRESULT>(0x8004825B);

// Includes the micro sign, the Greek letter mu, and the micro sign in Latin-1.
constexpr std::string_view micrometres[] = {"um",      "\u00B5m",    "\u03BCm",     "\xB5m",      "micron",
                                            "microns", "micrometer", "micrometers", "micrometre", "micrometres"};
constexpr std::string_view nanometres[] = {"nm", "nanometer", "nanometers", "nanometre", "nanometres"};

std::optional<double> wavelengthOf(IRasterKeyProperties& keys, const char* name, int32_t band) {
    Variant value;
    // A result other than S_OK counts as a missing property, which lets the caller try another
    // one. A property that exists but holds no usable number ends the whole call below.
    if (keys.GetBandProperty(Bstr(name), band, value.out()) != S_OK) return std::nullopt;
    Variant number;
    // The negated comparison rejects NaN as well as negative numbers.
    if (failed(VariantChangeType(number.out(), &value.get(), VT_R8)) || !(number.get().r8 >= 0))
        fail(E_NO_WAVELENGTHS, errorMessage(E_NO_WAVELENGTHS));
    return number.get().r8;
}

std::string textOf(IRasterKeyProperties& keys, const char* name) {
    Variant value;
    return keys.GetProperty(Bstr(name), value.out()) == S_OK && value.type() == VT_BSTR ? value.text() : std::string();
}

}  // namespace

int32_t unitsOf(std::string_view name, const std::vector<double>& wavelengths) {
    const auto isNamed = [&](std::string_view known) { return equalNoCase(name, known); };
    if (std::ranges::any_of(micrometres, isNamed)) return Micrometers;
    if (std::ranges::any_of(nanometres, isNamed)) return Nanometers;
    const double sum = std::accumulate(wavelengths.begin(), wavelengths.end(), 0.0);
    // A mean of 20 divides the units: 0.4 and 2.5 have a mean of 1.45 and are micrometers, 400 and
    // 2500 have 1450 and are nanometers. An empty list is tested first, which avoids dividing by
    // 0, and gives nanometers.
    return wavelengths.empty() || sum / static_cast<double>(wavelengths.size()) >= 20 ? Nanometers : Micrometers;
}

double unitFactor(int32_t from, int32_t to) {
    // Comes first, so two equal units give 1 even if they are unknown.
    if (from == to) return 1;
    if (from == Micrometers && to == Nanometers) return 1000;
    if (from == Nanometers && to == Micrometers) return 0.001;
    fail(E_NOTIMPL, "Wavelengths can't be turned into units that aren't known.");
}

RasterBandSet bandsOf(IUnknown* raster) {
    const auto bands = queryAs<IRasterBandCollection>(raster);
    auto keys = queryAs<IRasterKeyProperties>(raster);
    if (bands && !keys) {  // for a plain raster, a second one over the same bands gives the properties in their files
        const auto telling = create<IRasterBandCollection>(classes::GenericRaster);
        check(telling->AppendBands(bands.get()));
        keys = telling.query<IRasterKeyProperties>();
    }
    if (!bands || !keys) fail(E_INVALIDARG, "The object is no raster whose bands have properties.");
    int32_t count = 0;
    check(bands->get_Count(&count));

    RasterBandSet set{.name = textOf(*keys, wavelengthKeys::sensor)};
    std::vector<double> wavelengths;
    for (int32_t band = 0; band < count; ++band) {
        const auto lower = wavelengthOf(*keys, wavelengthKeys::lowerLimit, band);
        const auto upper = wavelengthOf(*keys, wavelengthKeys::upperLimit, band);
        // A band with just one limit goes on to its centre. If only the middle one of three bands
        // lacks limits, `lower` and `upper` get two numbers and `centres` one, so an index there
        // isn't a band number.
        if (lower && upper) {
            set.lower.push_back(*lower);
            set.upper.push_back(*upper);
            wavelengths.insert(wavelengths.end(), {*lower, *upper});
            continue;
        }
        const auto centre = wavelengthOf(*keys, wavelengthKeys::centre, band);
        if (!centre) fail(E_NO_WAVELENGTHS, errorMessage(E_NO_WAVELENGTHS));
        set.centres.push_back(*centre);
        wavelengths.push_back(*centre);
    }
    // Comes last, because an unknown unit name is resolved by the numbers gathered above.
    set.units = unitsOf(textOf(*keys, wavelengthKeys::units), wavelengths);
    return set;
}

}  // namespace vexa
