/*
 * Writes raster settings into a property set and reads them back under the same names. A setting
 * can be in three states: never made, which leaves no property; set to nothing, which is stored as
 * a text; or set to a value. Most settings go through walk, which calls methods of the same names
 * on a Writer or a Reader. The others, whose types need their own handling, are listed in both
 * propertiesOf and settingsIn, and these two lists have to agree.
 */
#include "raster/stored_settings.h"

#include "platform/core/containers.h"
#include "platform/geometry/objects.h"

namespace vexa {
namespace {

constexpr char noSetting[] = "None";  // set to nothing, unlike a setting that was never made

// The list of all settings, used both to write and to read them.
template<class Set> void walk(Set&& set, RasterSettings& settings) {
    set.reference("SpatialReference", settings.reference);
    set.area("Extent", settings.extent);
    set.area("AnalysisExtent", settings.analysisExtent);
    set.number("Columns", settings.columns);
    set.number("Rows", settings.rows);
    set.number("PixelType", settings.type);
    set.number("ResamplingMethod", settings.method);
    set.length("AnalysisWidth", settings.analysisWidth);
    set.length("AnalysisHeight", settings.analysisHeight);
}

struct Writer {
    Ref<IPropertySet> properties;

    void put(const std::string& name, const Variant& value) {
        // Made with the first property, so the set stays null if no setting was made.
        if (!properties) properties = newPropertySet();
        check(properties->SetProperty(Bstr(name), value));
    }
    void reference(const std::string& name, const std::optional<SpatialReference>& value) {
        // An unknown reference was set all the same, so it is stored as the text; leaving it out
        // would make it look as if never set.
        if (value) put(name, value->isKnown() ? Variant(Ref<IUnknown>(newReference(*value))) : Variant(noSetting));
    }
    void area(const std::string& name, const std::optional<RasterSettings::Area>& value) {
        if (!value) return;
        // Reader::area relies on this order of the four numbers. The reference goes beside them
        // under a longer name, such as "ExtentReference" for "Extent".
        put(name, Variant(std::vector<double>{value->box.xMin, value->box.yMin, value->box.xMax, value->box.yMax}));
        reference(name + "Reference", value->reference);
    }
    void length(const std::string& name, const std::optional<RasterSettings::Length>& value) {
        if (!value) return;
        put(name, Variant(value->size));
        reference(name + "Reference", value->reference);
    }
    template<class T> void number(const std::string& name, const std::optional<T>& value) {
        if (value) put(name, Variant(static_cast<int32_t>(*value)));
    }
};

struct Reader {
    IPropertySet* properties;

    void reference(const std::string& name, std::optional<SpatialReference>& value) {
        const Variant found = property(properties, name.c_str());
        // Assigned whenever the property is there, even if it holds a text and no object. That way
        // a reference set to nothing doesn't come back as one never made.
        if (!found.empty()) value = systemOf(found.object<ISpatialReference>().get());
    }
    SpatialReference referenceOf(const std::string& name) {
        std::optional<SpatialReference> value;
        reference(name + "Reference", value);
        // An area or length stored without a reference can still be read; it gets a default one.
        return value.value_or(SpatialReference());
    }
    void area(const std::string& name, std::optional<RasterSettings::Area>& value) {
        const std::vector<double> box = property(properties, name.c_str()).list<double>();
        // A list that doesn't have exactly four numbers is ignored, and the setting counts as
        // never made.
        if (box.size() == 4) value = {{box[0], box[1], box[2], box[3]}, referenceOf(name)};
    }
    void length(const std::string& name, std::optional<RasterSettings::Length>& value) {
        if (const Variant size = property(properties, name.c_str()); size.isNumber())
            value = {size.as<double>(), referenceOf(name)};
    }
    template<class T> void number(const std::string& name, std::optional<T>& value) {
        if (const Variant found = property(properties, name.c_str()); found.isNumber())
            value = static_cast<T>(found.as<int32_t>());
    }
};

}  // namespace

Ref<IPropertySet> propertiesOf(const RasterSettings& settings) {
    Writer writer;
    // walk needs settings it could change, while the caller's are const.
    RasterSettings copy = settings;
    walk(writer, copy);
    if (settings.noData) writer.put("NoDataValue", settings.noData->empty() ? Variant(noSetting) : *settings.noData);
    if (settings.xform)
        writer.put("GeodataXform", *settings.xform ? Variant(Ref<IUnknown>(*settings.xform)) : Variant(noSetting));
    if (settings.transformations) writer.put("GeoTransformations", Variant(Ref<IUnknown>(settings.transformations)));
    if (settings.colormap) writer.put("Colormap", Variant(Ref<IUnknown>(settings.colormap)));
    if (settings.hint) writer.put("ResamplingHint", Variant(settings.hint));
    return writer.properties;
}

RasterSettings settingsIn(IPropertySet* properties) {
    RasterSettings settings;
    walk(Reader{properties}, settings);
    if (const Variant noData = property(properties, "NoDataValue"); !noData.empty())
        settings.noData = noData.type() == VT_BSTR ? Variant() : noData;
    if (const Variant xform = property(properties, "GeodataXform"); !xform.empty())
        settings.xform = xform.object<IGeodataXform>();
    settings.transformations = property(properties, "GeoTransformations").object<IGeoTransformationOperationSet>();
    settings.colormap = property(properties, "Colormap").object<IRasterColormap>();
    if (const Variant hint = property(properties, "ResamplingHint"); hint.isNumber())
        settings.hint = hint.as<int32_t>();
    return settings;
}

}  // namespace vexa
