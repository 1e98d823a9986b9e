// Writes a report in all of its forms.
#pragma once

#include "registration/report/report_data.h"

namespace vexa {

// JSON texts. The short one is for programs that only judge the adjustment. Members have the names that those programs
// know, and unknown values are null.
std::string jsonReport(const AdjustmentReportData& data);
std::string shortJsonReport(const AdjustmentReportData& data);

// An HTML page. Its figures come from the scratch folder. They are embedded unless the page lies in that folder, too.
std::string pageReport(const AdjustmentReportData& data);

std::string reportTime();  // the current local time

}  // namespace vexa
