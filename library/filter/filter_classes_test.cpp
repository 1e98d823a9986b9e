// Each filter class has the right interfaces for storage and document versions.
#include "platform/com/activation.h"

#include <vexa/persist.h>
#include <vexa/pixel_filters.h>

#include <gtest/gtest.h>

namespace vexa {
namespace {

// Each row is checked against a newly created object, so no state passes from one class to the
// next. An interface that a class shouldn't have must be answered with null, not just fail when it
// is called.
TEST(FilterClasses, AnswerWhatTheyKeep) {
    const struct {
        Guid id;
        bool stored;
        // The first document version that can hold the filter; 0: the class has no version interface.
        vexaQuorinVersion since;
    } all[] = {{classes::LutFilter, true, 4},
               {classes::VEXARasterStretchFilter, true, 5},
               {classes::HistogramSpecification, true, 5},
               {classes::PansharpeningFilter, true, 5},
               {classes::SpeckleFilter, false, 5},
               {classes::NoDataFilter, false, 0},
               {classes::RemapFilter, false, 0},
               {classes::RasterConvolutionFilter, false, 0},
               {classes::StatsHistogramFilter, false, 0},
               {classes::PixelFilterCollection, false, 0},
               {classes::MultibandFilter, false, 0}};
    for (const auto& [id, stored, since] : all) {
        SCOPED_TRACE(toText(id));
        const auto filter = create<IPixelFilter>(id);
        const auto stream = filter.query<IPersistStream>();
        const auto versions = filter.query<IDocumentVersionSupport>();
        EXPECT_EQ(static_cast<bool>(stream), stored);
        EXPECT_EQ(static_cast<bool>(versions), since > 0);
        // The right side is true for the StatsHistogramFilter row alone, so the other classes must
        // answer null here.
        EXPECT_EQ(static_cast<bool>(filter.query<IFilterAccess>()), id == classes::StatsHistogramFilter);
        EXPECT_EQ(filter->Filter(nullptr), E_INVALIDARG);
        Guid said;
        // Classes that aren't stored have no stream to ask. For the others the id must be that of
        // the created class, since COM readers create the object from the id that GetClassID gave
        // the writer.
        if (stream) {
            EXPECT_EQ(stream->GetClassID(&said), S_OK);
            EXPECT_EQ(said, id);
        }
        // Runs only for classes with the version interface. Versions 0 to 7 lie on both sides of
        // each limit: with 4 as the first version, 0 to 3 must be refused and 4 to 7 accepted.
        for (vexaQuorinVersion version = 0; versions && version < 8; ++version) {
            VARIANT_BOOL supported = VARIANT_FALSE;
            EXPECT_EQ(versions->IsSupportedAtVersion(version, &supported), S_OK);
            EXPECT_EQ(supported != 0, version >= since) << version;
        }
    }
}

}  // namespace
}  // namespace vexa
