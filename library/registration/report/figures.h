// Writes pictures of a block, and its points and links as shapefiles, into the report's scratch folder. A figure that
// can't be made stops nothing else, and the report tells that it is missing.
#pragma once

#include "registration/report/report_data.h"

namespace vexa {

// Replaces the figures of an earlier report, and gives this one what its captions need. With `everything`, figures that
// only pages show are made as well. Otherwise a page that lies in the same folder keeps its own.
void makeFigures(AdjustmentReportData& data, bool everything);

}  // namespace vexa
