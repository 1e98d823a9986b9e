// The forms that a report is written in.
#pragma once

#include "registration/report/report_data.h"

namespace vexa {

// Texts of JSON. The short one is for programs that only judge the adjustment. Members are called as those programs know them,
// and what isn't known is null.
std::string jsonReport(const AdjustmentReportData& data);
std::string shortJsonReport(const AdjustmentReportData& data);

// A page of HTML. Figures come from the scratch folder, and are a part of it unless the page lies there, too.
std::string pageReport(const AdjustmentReportData& data);

std::string reportTime();  // now, as clocks here show it

}  // namespace vexa
