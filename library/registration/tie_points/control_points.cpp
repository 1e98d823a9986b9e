/*
 * Brings control points from a source table into a table of tie points. computeControlPoints()
 * prepares the target first, then lets one collection load the points and save them.
 */
#include "platform/com/activation.h"
#include "registration/base/turn.h"
#include "registration/tie_points/operations.h"

namespace vexa {

void computeControlPoints(const Job& job, ITable* tiePoints, const ControlPointSource& source) {
    if (!tiePoints || !source.table)
        fail(E_INVALIDARG, "The table that control points come from, or the one that they go to, is missing.");
    // Kept in a variable so that it lasts until the points are saved, and covers the new field
    // too.
    const auto turn = turnToAddPoints(tiePoints);
    Table table = tableBehind(tiePoints);
    if (!bstrToUtf8(source.tagField).empty() && table.schema().find("Tag") < 0)
        table.addField({.name = "Tag", .type = FieldType::text, .length = 256});

    const auto points = create<ITiePointOperation4>(classes::TiePointCollection);
    check(points->put_CorrectGeoid(job.args().flag("CorrectGeoid") ? VARIANT_TRUE : VARIANT_FALSE));
    // An option of a single character counts as none.
    if (const std::string option = job.args().text("ControlPointOption"); option.size() > 1)
        check(points->put_Options(Bstr(option)));
    check(points->LoadFrom(source.table, source.filter, source.heightField, source.tagField, source.elevation));
    check(points->SaveTo(tiePoints));
}

}  // namespace vexa
