// Fills in the metadata that all kinds of data share. Rasters add their own.
#include <vexa/metadata.h>
#include <vexa/raster.h>
#include <vexa/table.h>

#include "platform/com/class_entry.h"
#include "platform/com/variant.h"
#include "platform/geometry/objects.h"

#include <array>
#include <charconv>
#include <chrono>

namespace vexa {
namespace {

// Stores a text at a slash-separated element path. Failures go through fail and check, so callers
// run this within guarded.
void write(IPropertySet* metadata, const char* path, const std::string& text, int32_t option) {
    const auto elements = queryAs<IMetadataElements>(metadata);
    if (!elements) fail(E_NOINTERFACE, "This description has no elements.");
    check(elements->SetElement(Bstr(path), Variant(text), 0, option, VARIANT_TRUE));
}

// Translates five property names into element paths. The action set beforehand is passed on as the
// option of each write, and is SyncAll until put_Action changes it.
class MetadataPropertyWriter final
    : public Object<MetadataPropertyWriter, IMetadataPropertyWriter, IMetadataSyncAction> {
public:
    static constexpr Guid clsid = classes::MetadataPropertyWriter;
    static constexpr auto className = "MetadataPropertyWriter";

    HRESULT put_Action(int32_t action) override { return action_ = action, S_OK; }
    HRESULT WriteProperty(IPropertySet* metadata, BSTR name, VARIANT value) override {
        if (!metadata) return E_POINTER;
        return guarded([&] {
            static constexpr std::array<std::pair<std::string_view, const char*>, 5> known{{
                {"DatasetName", "idinfo/citation/citeinfo/title"},
                {"DatasetLocation", "idinfo/citation/citeinfo/onlink"},
                {"GeoForm", "idinfo/citation/citeinfo/geoform"},
                {"NativeForm", "idinfo/native"},
                {"GeometryType", "spdoinfo/direct"},
            }};
            // Values that aren't strings count as empty text. Empty text and unknown names write
            // nothing and return S_FALSE, so an element that is already there isn't overwritten
            // with nothing.
            const std::string text = value.vt == VT_BSTR ? bstrToUtf8(value.text) : "";
            // Names must match exactly, including capitals.
            for (const auto& [property, path] : known)
                if (!text.empty() && property == bstrToUtf8(name)) return write(metadata, path, text, action_), S_OK;
            return S_FALSE;
        });
    }

private:
    int32_t action_ = SyncAll;
};
REGISTER_CLASS(MetadataPropertyWriter);

// Writes the shared elements in separate steps, which depend on each other only through option_.
// Plan sets it, so it has to come before the steps that are to follow the requested action.
class MetadataSynchronizer final : public Object<MetadataSynchronizer, IMetadataSynchronizer> {
public:
    static constexpr Guid clsid = classes::MetadataSynchronizer;
    static constexpr auto className = "MetadataSynchronizer";

    // Keeps the action for the later writes, even when the plan's first field turns out false
    // because the action is neither SyncAll nor SyncMissing. The metadata is only checked for null
    // here, and the third parameter is ignored.
    HRESULT Plan(IPropertySet* metadata, int32_t action, int32_t, MetadataSyncPlan* plan) override {
        if (!metadata || !plan) return E_POINTER;
        option_ = action;
        *plan = {action == SyncAll || action == SyncMissing, action};
        return S_OK;
    }
    HRESULT Begin(IPropertySet* metadata) override {
        return guarded([&] {
            write(metadata, "metainfo/metstdn", "FGDC Content Standard for Digital Geospatial Metadata", option_);
            write(metadata, "metainfo/metstdv", "FGDC-STD-001-1998", option_);
        });
    }
    // Writes the data's extent as four bounding edges in degrees. S_FALSE means that nothing was
    // written because there is no usable place, whereas failing calls go through check.
    HRESULT WritePlace(IGeoDataset* data, IPropertySet* metadata) override {
        if (!data) return E_POINTER;
        return guarded([&] {
            Ref<IEnvelope> extent;
            Ref<ISpatialReference> reference;
            check(data->get_SpatialReference(reference.out()));
            check(data->get_Extent(extent.out()));
            const SpatialReference system = systemOf(reference.get());
            if (!extent || (!system.isGeographic() && !system.isProjected())) return S_FALSE;  // not georeferenced
            // Code 4326 is WGS 84, so data in any projection or geographic system gets bounds in
            // the same degrees.
            const Ref<ISpatialReference> degrees = newReference(SpatialReference::fromCode(4326));
            const Box2 box = boxIn(extent.get(), degrees.get());
            if (box.isEmpty()) return S_FALSE;
            const std::pair<const char*, double> edges[] = {
                {"westbc", box.xMin}, {"eastbc", box.xMax}, {"northbc", box.yMax}, {"southbc", box.yMin}};
            for (const auto& [edge, degree] : edges) {
                char text[32];
                // std::to_chars uses a decimal point in every locale, so 9.5 becomes 9.500000. It
                // adds no terminating zero, which is why the text is built from the start and the
                // returned end.
                const auto end = std::to_chars(text, text + sizeof text, degree, std::chars_format::fixed, 6).ptr;
                write(metadata, ("idinfo/spdom/bounding/" + std::string(edge)).c_str(), {text, end}, option_);
            }
            return S_OK;
        });
    }
    // Lists the names of all fields in table order, separated by commas, in a single element. A
    // table without fields gives an empty text, which is written all the same.
    HRESULT WriteTable(ITable* table, int32_t band, IPropertySet* metadata) override {
        if (!table) return E_POINTER;
        // Returned before the table is read, so later bands neither replace the names from band 0
        // nor count as failures.
        if (band > 0) return S_FALSE;  // the metadata has room for one band only
        return guarded([&] {
            Ref<IFields> fields;
            int32_t count = 0;
            std::string names;
            check(table->get_Fields(fields.out()));
            check(fields->get_FieldCount(&count));
            for (int32_t i = 0; i < count; ++i) {
                Ref<IField> field;
                Bstr name;
                check(fields->get_Field(i, field.out()));
                check(field->get_Name(name.out()));
                names += (i > 0 ? ", " : "") + name.str();
            }
            write(metadata, "eainfo/overview/eaover", names, option_);
            return S_OK;
        });
    }
    // Only the second text, the format, is stored. The first parameter is ignored.
    HRESULT WriteFormat(BSTR, BSTR format, IPropertySet* metadata) override {
        return guarded(
            [&] { write(metadata, "distinfo/stdorder/digform/digtinfo/formname", bstrToUtf8(format), option_); });
    }
    // Stamps the metadata with the current day, as the last step of a synchronization.
    HRESULT Finish(IPropertySet* metadata) override {
        return guarded([&] {
            using namespace std::chrono;
            // The system clock counts in UTC, so the day may differ from the local one around
            // midnight.
            const year_month_day today(floor<days>(system_clock::now()));
            // Puts year, month and day into one number of the form YYYYMMDD. Month 3 and day 7 add
            // 307 to the year times 10000, so the zeros before single digits appear without any
            // padding.
            const int number =
                int{today.year()} * 10000 + static_cast<int>(unsigned{today.month()} * 100 + unsigned{today.day()});
            // Uses SyncAll rather than option_, so the date is passed on with the same option
            // whatever action was planned.
            write(metadata, "metainfo/metd", std::to_string(number), SyncAll);
        });
    }

private:
    // Until Plan is called, the steps write with SyncAll.
    int32_t option_ = SyncAll;
};
REGISTER_CLASS(MetadataSynchronizer);

}  // namespace
}  // namespace vexa
