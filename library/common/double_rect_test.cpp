/*
 * Checks that a rectangle gives its corners back unmixed through the single properties, through
 * GetCoords and after a round trip over an envelope.
 */
#include "platform/com/activation.h"

#include <vexa/double_rect.h>
#include <vexa/geometry.h>

#include <gtest/gtest.h>

#include <array>

namespace vexa {
namespace {

using Corners = std::array<double, 4>;

TEST(DblRect, KeepsEachNumberInItsPlaceAndItsOrder) {
    const auto rectangle = create<IRect2>(classes::DblRect), copy = create<IRect2>(classes::DblRect);
    // Four different values, so that a mix-up of any two coordinates, or of the minimum and
    // maximum, shows in the comparison.
    EXPECT_EQ(rectangle->SetCoords(1, 2, 3, 4), S_OK);
    Corners each;
    rectangle->get_XMin(&each[0]);
    rectangle->get_YMin(&each[1]);
    rectangle->get_XMax(&each[2]);
    rectangle->get_YMax(&each[3]);
    EXPECT_EQ(each, (Corners{1, 2, 3, 4}));

    const auto envelope = create<IEnvelope>(classes::Envelope);
    EXPECT_EQ(rectangle->CopyTo(envelope.get()), S_OK);
    EXPECT_EQ(copy->CopyFrom(envelope.get()), S_OK);
    EXPECT_EQ(copy->CopyFrom(nullptr), E_POINTER);
    Corners copied;
    EXPECT_EQ(copy->GetCoords(&copied[0], &copied[1], &copied[2], &copied[3]), S_OK);
    EXPECT_EQ(copied, each);
}

}  // namespace
}  // namespace vexa
