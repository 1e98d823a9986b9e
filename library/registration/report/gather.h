// Reads the data of a report from a catalog and the tables of its adjustment.
#pragma once

#include <vexa/mosaic.h>

#include "registration/report/report_data.h"

namespace vexa {

struct ReportSources {
    IUnknown* catalog = nullptr;
    ITable *solution = nullptr, *solutionPoints = nullptr;
    IUnknown* controlPoints = nullptr;  // a table of points with the surveyed places among them; may be null
    std::string project;
};

// Raises E_INVALIDARG when a table is missing or lacks a field, and when nothing was adjusted. An image whose file
// can't be read doesn't stop the report.
AdjustmentReportData gatherReport(const ReportSources& sources);

}  // namespace vexa
