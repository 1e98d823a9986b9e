/*
 * Sets the status of tie points to 0 when a trial adjustment judges them to be blunders. It builds
 * a free network from the active points that aren't control points, has the network's sights
 * judged, and then goes through the table again to write the verdicts. The network has to be built
 * before the judgement, which works on the same block.
 */
#include "adjustment_engine/blunders.h"
#include "registration/orientation/free_network.h"
#include "registration/orientation/operations.h"
#include "platform/core/messages.h"

#include <set>

namespace vexa {
namespace {

struct PointStatus {
    int32_t status = 0;
    void fields(auto& a) { a("Status", status); }
};

}  // namespace

HRESULT detectBlunders(const Job& job, IUnknown* source, IQueryFilter* filter, IUnknown* tiePoints) {
    PointTable table(tiePoints, {"ImageID", "PointID", "V1", "V2", "Type", "Status"});
    // Points that come from matched features were already checked when the features were matched.
    if (table.has("FPID") &&
        table.table().count({.where = "Type = 1 AND Status > 0 AND (FPID IS NULL OR FPID <> 0)"}) > 0)
        return S_OK;
    // A point with even one active row of a type above 1 is left out entirely, including its rows
    // of type 1.
    std::set<int32_t> control;
    PointRow row;
    for (auto rows = table.search({.where = "Type > 1 AND Status > 0"}); rows.nextRecord(row);)
        control.insert(row.point);
    NetworkInput input(job, source, filter, table, [&](const PointRow& one) { return !control.contains(one.point); });
    if (input.points.empty()) return S_OK;
    if (buildNetwork(job, input.block, message::estimatingInitialOrientation, withoutLens(input.block)) < 4)
        return reportNothingDone("The images don't share enough points: no network came of them.");
    const Judgement judgement = judgeSights(input.block);

    TableChange all(table);
    Records<PointStatus> statuses(table.table());
    for (auto rows = table.search({.where = "Type = 1 AND Status > 0"}); rows.nextRecord(row);)
        if (const int32_t at = input.pointOf(row.point); at >= 0 && judgement.points[static_cast<size_t>(at)])
            statuses.update(rows.id(), {0});
    all.commit();
    return S_OK;
}

}  // namespace vexa
