// Dates and times of day, always in universal time.
//
// They travel as days since 1899-12-30, with the time as a fraction; before that day the time still counts forward, so
// -1.25 is six in the morning of the day before. As texts ("2024-02-29T12:30:00.000Z") they sort as they follow each
// other.
#pragma once

#include <cstdint>
#include <string>

namespace vexa {

double dateNow();
std::string dateText(double days);  // to the millisecond; raises outside the years 100 to 9999
bool readDate(const std::string& text,
              double& days);  // also without a time, or with a blank before it; false when it is none

// With all digits of the seconds, where a fraction of a day would lose some: satellites move 7 metres in a millisecond.
struct Moment {
    int32_t day = 0;  // since 1899-12-30
    double seconds = 0;
};
bool readMoment(const std::string& text, Moment& moment);

}  // namespace vexa
