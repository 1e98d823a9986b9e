// Histogram specification: gives each band the distribution of another histogram by a lookup table.
#include "filter/basic_filter.h"
#include "filter/histogram_match.h"
#include "filter/value_map.h"

#include "platform/core/persisted.h"

#include <vexa/collection.h>
#include <vexa/pixel_filters.h>

namespace vexa {
namespace {

// The elements of an IArray or of a collection object.
std::vector<Ref<IUnknown>> elementsOf(const Ref<IUnknown>& list) {
    // An object that offers both interfaces is read as an IArray.
    const auto array = list.query<IArray>();
    const auto collection = list.query<IXMLObjectArrayImpl>();
    if (!array && !collection) fail(E_INVALIDARG, "The histograms aren't an array.");
    int32_t count = 0;
    check(array ? array->get_Count(&count) : collection->get_Count(&count));
    std::vector<Ref<IUnknown>> elements;
    for (int32_t i = 0; i < count; ++i) {
        // The empty reference is added first and then filled in place. It is used only until the
        // next one is added, which may move the elements.
        Ref<IUnknown>& element = elements.emplace_back();
        check(array ? array->get_Element(i, element.out()) : collection->get_Element(i, element.out()));
    }
    return elements;
}

CountedValues countsOf(const Ref<IUnknown>& element) {
    auto histogram = element.query<IRasterHistogram>();
    // Statistics are converted to a raster histogram, which replaces whatever the first query
    // found.
    if (const auto statistics = element.query<IStatsHistogram3>())
        check(statistics->ToRasterHistogram(histogram.out()));
    const auto layout = histogram.query<IRasterHistogramImpl>();
    if (!layout) fail(E_INVALIDARG, "Some bands have no histogram with bins.");
    Variant counts;
    check(histogram->get_Counts(counts.out()));
    // Only an array of doubles is accepted, since the list is read as such.
    if (counts.type() != (VT_ARRAY | VT_R8)) fail(E_INVALIDARG, "A histogram has no counts.");
    CountedValues values{counts.list<double>()};
    // GetRange also reports the number of bins, but the length of the counts is what the matching
    // goes by.
    int32_t bins = 0;
    check(layout->GetRange(&bins, &values.minimum, &values.maximum));
    return values;
}

// Set both lists of histograms, then call BuildLookupTables: it alone reads them and makes the
// tables that filterPlane applies. Changes inside a histogram have no effect until the tables are
// built again.
class HistogramSpecification final
    : public Object<HistogramSpecification, FilterOfBands<HistogramSpecification>, IHistogramSpecification,
                    StreamForm<HistogramSpecification>, VersionForm<HistogramSpecification>> {
public:
    static constexpr Guid clsid = classes::HistogramSpecification;
    static constexpr auto className = "HistogramSpecification";
    static constexpr Versions versions = Versions::from(5);

    // Histograms belong to one image, so they aren't stored with the filter.
    struct State {
        void fields(auto&) {}
    };
    State state;
    // The tables aren't part of the state, so those from before a change of state are dropped and
    // must be built again.
    void afterStateChange() { tables_.clear(), changed(); }
    std::vector<std::vector<int32_t>>& ofBands() { return tables_; }

    HRESULT putref_InputHistograms(IUnknown* histograms) override { return keep(input_, histograms); }
    HRESULT get_InputHistograms(IUnknown** histograms) override { return giveHeld(histograms, input_); }
    HRESULT putref_TargetHistograms(IUnknown* histograms) override { return keep(target_, histograms); }
    HRESULT get_TargetHistograms(IUnknown** histograms) override { return giveHeld(histograms, target_); }

    HRESULT BuildLookupTables() override {
        return guarded([&] {
            // The old tables go first, so after a failure there are none, rather than tables that
            // don't fit the present histograms.
            tables_.clear();
            changed();
            if (!input_ || !target_) fail(E_PENDING, "The histograms of the data, or the wanted ones, aren't set yet.");
            const auto input = elementsOf(input_), target = elementsOf(target_);
            if (input.empty() || input.size() != target.size())
                fail(E_INVALIDARG,
                     "The data and the wanted result have histograms for different numbers of bands, or none.");
            // Collected aside, so that an error in a later band doesn't leave tables for just the
            // first ones.
            std::vector<std::vector<int32_t>> tables;
            // Histograms are paired by position: entry i of both lists belongs to band i.
            for (size_t i = 0; i < input.size(); ++i)
                tables.push_back(matchHistograms(countsOf(input[i]), countsOf(target[i])));
            tables_ = std::move(tables);
            changed();
        });
    }
    HRESULT get_LookupTable(int32_t band, VARIANT* table) override {
        if (band < 0 || static_cast<size_t>(band) >= tables_.size()) return E_INVALIDARG;
        if (!table) return E_POINTER;
        // detach hands the content over to the caller, who has to clear the variant.
        return guarded([&] { *table = Variant(tables_[static_cast<size_t>(band)]).detach(); });
    }

protected:
    Kept keptMeaning() const override { return Kept::role; }
    std::optional<HRESULT> resultIfIdle(int32_t bands, rstPixelType) override {
        // Too few tables are no error here, unlike a wrong number of histograms in
        // BuildLookupTables. Before the tables are built, an image of three bands gets S_OK.
        // filterPlane relies on this test for its index.
        return tables_.size() < static_cast<size_t>(bands) ? std::optional(S_OK) : std::nullopt;
    }
    void filterPlane(const Plane& plane, int32_t band) override {
        // A table has at least one entry, because matchHistograms refuses empty counts, so size()
        // - 1 can't wrap around.
        const std::vector<int32_t>& table = tables_[static_cast<size_t>(band)];
        const auto look = [&]<class T>(const PlaneView<T>& view) {
            // Values beyond the table are mapped like its last entry. Results are clamped, because the other histogram
            // may have values beyond the pixel type.
            mapValues(view, Which::valid, [entries = table.data(), last = table.size() - 1](T value) {
                // The comparison uses 64 bits, since the greatest 32-bit pixel doesn't fit the
                // table's int32_t. For 8-bit pixels, an entry of 300 becomes 255.
                constexpr int64_t greatest = std::numeric_limits<T>::max();
                return static_cast<T>(std::min<int64_t>(entries[std::min<size_t>(value, last)], greatest));
            });
        };
        // Tables start at value 0, so they serve as direct indices for these unsigned types.
        // Planes of other types keep their pixels.
        if (plane.type == PT_U8) look(plane.as<uint8_t>());
        if (plane.type == PT_U16) look(plane.as<uint16_t>());
        if (plane.type == PT_U32) look(plane.as<uint32_t>());
    }

private:
    // S_FALSE tells the caller that the call succeeded but no list has been set. Errors from give
    // are passed on.
    static HRESULT giveHeld(IUnknown** out, const Ref<IUnknown>& object) {
        const HRESULT result = give(out, object);
        return result == S_OK && !object ? S_FALSE : result;
    }

    Ref<IUnknown> input_, target_;
    // One table for each band, indexed by the old pixel value; empty until BuildLookupTables
    // succeeds.
    std::vector<std::vector<int32_t>> tables_;
};
REGISTER_CLASS(HistogramSpecification);

}  // namespace
}  // namespace vexa
