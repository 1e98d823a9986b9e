// Reads what an adjustment left in a catalog and in its tables.
#pragma once

#include <vexa/mosaic.h>

#include "registration/report/report_data.h"

namespace vexa {

struct ReportSources {
    IUnknown* catalog = nullptr;
    ITable *solution = nullptr, *solutionPoints = nullptr;
    IUnknown* controlPoints = nullptr;  // any table of points with the surveyed places among them; may be null
    std::string project;
};

// Raises E_INVALIDARG when a table is missing or lacks a field, and when nothing was adjusted. One image whose file can't be read
// stops nothing.
AdjustmentReportData gatherReport(const ReportSources& sources);

}  // namespace vexa
