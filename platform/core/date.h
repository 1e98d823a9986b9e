// Dates and times of day, always in universal time.
//
// Dates are days since 1899-12-30, with the time as a fraction. The time counts forward before that day, too: -1.25 is
// six in the morning of 1899-12-29. Date texts ("2024-02-29T12:30:00.000Z") sort in the order of time.
#pragma once

#include <cstdint>
#include <string>

namespace vexa {

double dateNow();
std::string dateText(double days);  // to the millisecond; raises outside the years 100 to 9999
bool readDate(const std::string& text,
              double& days);  // the time may be missing, or follow a blank; false when the text is no date

// A time with all digits of its seconds. Days with a fraction are too coarse for satellites, which move 7 metres in a
// millisecond.
struct Moment {
    int32_t day = 0;  // since 1899-12-30
    double seconds = 0;
};
bool readMoment(const std::string& text, Moment& moment);

}  // namespace vexa
