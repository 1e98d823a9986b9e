// The tables that the commands of the host program share, next to tables of other programs.
#include "host/registration_tables.h"

#include <gtest/gtest.h>

namespace {

using host::RegistrationTables;

TEST(RegistrationTables, AreThoseOfTheMosaicDataset) {
    const std::string path = testing::internal::GetArgvs().back();
    vexa::check(vexa::LoadServer(RASTER_LIBRARY));
    int64_t points = 0;
    vexa::check(RegistrationTables(path).find(RegistrationTables::tiePoints)->RowCount(nullptr, &points));
    EXPECT_GT(points, 3000);
    EXPECT_FALSE(RegistrationTables(path).find(RegistrationTables::solution));
    for (const auto kind : {RegistrationTables::orientation, RegistrationTables::solution,
                            RegistrationTables::solutionPoints, RegistrationTables::pairQuality}) {
        EXPECT_TRUE(RegistrationTables(path).open(kind));
        EXPECT_TRUE(RegistrationTables(path).find(kind));
    }

    // The rows of a cancelled run are deleted; those of a complete run replace the earlier rows.
    const auto pairs = RegistrationTables(path).find(RegistrationTables::pairQuality);
    const auto addTo = [&] {
        vexa::Ref<vexa::IRow> row;
        vexa::Ref<vexa::ICursor> rows;
        int64_t id = 0;
        vexa::check(pairs->CreateRowBuffer(row.out()));
        vexa::check(pairs->Insert(rows.out()));
        vexa::check(rows->InsertRow(row.get(), &id));
    };
    addTo();
    for (const bool isWhole : {false, true}) {
        host::EarlierRows earlier(pairs);
        addTo();
        addTo();
        if (isWhole) earlier.remove();
        else EXPECT_EQ(host::countOf(pairs.get(), ""), 3);
    }
    EXPECT_EQ(host::countOf(pairs.get(), ""), 2);
    vexa::check(pairs->DeleteSearchedRows(nullptr));
}

}  // namespace
