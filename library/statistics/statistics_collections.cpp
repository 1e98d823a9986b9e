// RasterStatisticsArray, RasterHistograms and RasterHistogramArray: the statistics and histograms of all bands. The two
// collections of histograms are the same but for their name, and stored documents have both. XML has one type name for
// them, which is read as RasterHistograms: older documents can hold that, too, and it answers for both.
#include <vexa/statistics.h>

#include "platform/core/collection.h"

namespace vexa {
namespace {

class RasterStatisticsArray final
    : public Object<RasterStatisticsArray,
                    Collection<RasterStatisticsArray, IRasterStatisticsArray, IRasterStatistics>> {
public:
    static constexpr Guid clsid = classes::RasterStatisticsArray;
    static constexpr auto className = "RasterStatisticsArray";
    static constexpr auto elementName = "RasterStatistics";
    static constexpr auto typeName = "ArrayOfRasterStatistics";
    static constexpr Versions versions = Versions::from(6);
};
REGISTER_CLASS(RasterStatisticsArray);

struct EitherHistograms : IRasterHistograms, IRasterHistogramArray {
    OBJECT_PART(IRasterHistograms, IRasterHistogramArray);
};

class RasterHistograms final
    : public Object<RasterHistograms, Collection<RasterHistograms, EitherHistograms, IRasterHistogram>> {
public:
    static constexpr Guid clsid = classes::RasterHistograms;
    static constexpr auto className = "RasterHistograms";
    static constexpr auto elementName = "RasterHistogram";
    static constexpr auto typeName = "ArrayOfRasterHistogram";
    static constexpr Versions versions = Versions::from(5);
};
REGISTER_CLASS(RasterHistograms);

class RasterHistogramArray final
    : public Object<RasterHistogramArray, Collection<RasterHistogramArray, IRasterHistogramArray, IRasterHistogram>> {
public:
    static constexpr Guid clsid = classes::RasterHistogramArray;
    static constexpr auto className = "RasterHistogramArray";
    static constexpr auto elementName = "RasterHistogram";
    static constexpr auto typeName = "ArrayOfRasterHistogram";
    static constexpr Versions versions = Versions::from(6);
};
ClassEntry entry([] {
    ClassEntry::Facts facts = factsOf<RasterHistogramArray>();
    facts.typeName = "";
    return facts;
}());

}  // namespace
}  // namespace vexa
