/*
 * Looks up a sensor by name in a fixed table and returns the limits of its bands. The table holds
 * pairs of numbers in two notations, and the sensor's units decide which one applies. Both are
 * converted to lower and upper limits in the sensor's own units, so callers must consider `units`
 * before they compare limits of different sensors.
 */
#include "spectral/known_sensors.h"

#include "platform/com/text.h"

#include <span>

namespace vexa {
namespace {

// Holds lower and upper limit for sensors in micrometres, but centre and full width for sensors in
// nanometres.
struct Pair {
    double first, second;
};

// Lower and upper limits in micrometres.
constexpr Pair oli[] = {{0.43, 0.45}, {0.45, 0.51}, {0.53, 0.59}, {0.64, 0.67},
                        {0.85, 0.88}, {1.57, 1.65}, {2.11, 2.29}};
// Differs from `tm` only in the fourth and sixth band.
constexpr Pair etm[] = {{0.45, 0.52}, {0.52, 0.60}, {0.63, 0.69}, {0.77, 0.90}, {1.55, 1.75}, {2.09, 2.35}};
constexpr Pair tm[] = {{0.45, 0.52}, {0.52, 0.60}, {0.63, 0.69}, {0.76, 0.90}, {1.55, 1.75}, {2.08, 2.35}};
// There are ten entries, because the range from 0.78 to 0.86 occurs twice. Both are needed to keep
// the later bands in their positions.
constexpr Pair aster[] = {{0.52, 0.60},   {0.63, 0.69},   {0.78, 0.86},   {0.78, 0.86},   {1.60, 1.70},
                          {2.145, 2.185}, {2.185, 2.225}, {2.235, 2.285}, {2.295, 2.365}, {2.36, 2.43}};

// Centres and widths in nanometres.
constexpr Pair msiA[] = {{442.7, 20},  {492.7, 65}, {559.8, 35}, {664.6, 30},  {704.1, 14},  {740.5, 14},  {782.8, 19},
                         {832.8, 105}, {864.7, 21}, {945.1, 19}, {1373.5, 29}, {1613.7, 90}, {2202.4, 174}};
constexpr Pair msiB[] = {{442.3, 20},  {492.3, 65}, {558.9, 35}, {664.9, 31},  {703.8, 15},  {739.1, 13},  {779.7, 19},
                         {832.9, 104}, {864.0, 21}, {943.2, 20}, {1376.9, 29}, {1610.4, 94}, {2185.7, 184}};
constexpr Pair olci[] = {{400.0, 15},   {412.5, 10},    {442.5, 10},   {490.0, 10},   {510.0, 10},  {560.0, 10},
                         {620.0, 10},   {665.0, 10},    {673.75, 7.5}, {681.25, 7.5}, {708.75, 10}, {753.75, 7.5},
                         {761.25, 2.5}, {764.38, 3.75}, {767.5, 2.5},  {778.75, 15},  {865.0, 20},  {885.0, 10},
                         {900.0, 10},   {940.0, 20},    {1020.0, 40}};

// `units` also selects how the pairs are read, so a new sensor with limits in nanometres can't
// simply be added to the table. `bands` only refers to one of the arrays above, which sensors may
// share.
struct Sensor {
    std::string_view name;
    Guid id;
    int32_t units;
    std::span<const Pair> bands;
};
// The ids are constants, so a sensor has the same id at every lookup.
constexpr Sensor sensors[] = {
    {"Landsat-9", {"F854C9E4-1193-45AB-8292-B4057E4D1177"}, Micrometers, oli},
    {"Landsat-8", {"F3AC1760-B8C3-42BB-A30B-41FD594FDCC5"}, Micrometers, oli},
    {"Landsat-7_no_thermal", {"EC2E156B-009A-4337-83A5-C1C724D08896"}, Micrometers, etm},
    {"Landsat-5_no_thermal", {"010925E5-4822-4DD3-AB31-00D736C3DE79"}, Micrometers, tm},
    {"Landsat-4_no_thermal", {"904BE6AB-83EB-4996-93C8-46A903ADBEC1"}, Micrometers, tm},
    {"Sentinel-2A", {"EED266EB-9EAF-4A9D-850D-71FC349659AE"}, Nanometers, msiA},
    {"Sentinel-2B", {"F9BC12D3-A4FF-49EB-AAF4-EA1CBE329951"}, Nanometers, msiB},
    {"Sentinel-3", {"81E9E2A2-E40A-48C8-A133-B3DCE3DF8288"}, Nanometers, olci},
    {"Aster_bands_1_to_9", {"081E050D-8A86-474E-8434-FF0BD00B112C"}, Micrometers, aster},
};

}  // namespace

std::optional<KnownSensor> knownSensor(std::string_view name) {
    for (const Sensor& sensor : sensors) {
        if (!equalNoCase(sensor.name, name)) continue;
        KnownSensor knownSensor{.id = sensor.id, .units = sensor.units};
        for (const auto& [first, second] : sensor.bands) {
            const bool limits = sensor.units == Micrometers;
            // The pair {442.7, 20} in nanometres becomes 432.7 to 452.7, while {0.43, 0.45} in
            // micrometres is taken as it is.
            knownSensor.lower.push_back(limits ? first : first - second / 2);
            knownSensor.upper.push_back(limits ? second : first + second / 2);
        }
        return knownSensor;
    }
    return std::nullopt;
}

}  // namespace vexa
