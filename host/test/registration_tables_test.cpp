// The tables that commands of the host program share, beside those that others have made.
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
}

}  // namespace
