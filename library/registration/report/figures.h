// Pictures of a block, and its points and links as shapefiles, in the report's scratch folder. They are extras: one that can't
// be made stops nothing but itself, and the report tells that it is missing.
#pragma once

#include "registration/report/report_data.h"

namespace vexa {

// They take the place of those of an earlier report. Also tells the report what its captions need. With `everything` those that
// only pages show are made, too; else a page that lies in the same folder keeps its own.
void makeFigures(AdjustmentReportData& data, bool everything);

}  // namespace vexa
