#include "raster/stored_settings.h"

#include "platform/core/containers.h"
#include "platform/geometry/objects.h"

namespace vexa {
namespace {

constexpr char none[] = "None";  // set to nothing, unlike a setting that was never made

// The list of all settings, used both to write and to read them.
template<class Set> void walk(Set&& set, RasterSettings& said) {
    set.reference("SpatialReference", said.reference);
    set.area("Extent", said.extent);
    set.area("AnalysisExtent", said.analysisExtent);
    set.number("Columns", said.columns);
    set.number("Rows", said.rows);
    set.number("PixelType", said.type);
    set.number("ResamplingMethod", said.method);
    set.length("AnalysisWidth", said.analysisWidth);
    set.length("AnalysisHeight", said.analysisHeight);
}

struct Writer {
    Ref<IPropertySet> all;

    void put(const std::string& name, const Variant& value) {
        if (!all) all = newPropertySet();
        check(all->SetProperty(Bstr(name), value));
    }
    void reference(const std::string& name, const std::optional<SpatialReference>& value) {
        if (value) put(name, value->isKnown() ? Variant(Ref<IUnknown>(newReference(*value))) : Variant(none));
    }
    void area(const std::string& name, const std::optional<RasterSettings::Area>& value) {
        if (!value) return;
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
    IPropertySet* all;

    void reference(const std::string& name, std::optional<SpatialReference>& value) {
        const Variant found = property(all, name.c_str());
        if (!found.empty()) value = systemOf(found.object<ISpatialReference>().get());
    }
    SpatialReference referenceOf(const std::string& name) {
        std::optional<SpatialReference> value;
        reference(name + "Reference", value);
        return value.value_or(SpatialReference());
    }
    void area(const std::string& name, std::optional<RasterSettings::Area>& value) {
        const std::vector<double> box = property(all, name.c_str()).list<double>();
        if (box.size() == 4) value = {{box[0], box[1], box[2], box[3]}, referenceOf(name)};
    }
    void length(const std::string& name, std::optional<RasterSettings::Length>& value) {
        if (const Variant size = property(all, name.c_str()); size.isNumber())
            value = {size.as<double>(), referenceOf(name)};
    }
    template<class T> void number(const std::string& name, std::optional<T>& value) {
        if (const Variant found = property(all, name.c_str()); found.isNumber())
            value = static_cast<T>(found.as<int32_t>());
    }
};

}  // namespace

Ref<IPropertySet> propertiesOf(const RasterSettings& said) {
    Writer writer;
    RasterSettings copy = said;
    walk(writer, copy);
    if (said.noData) writer.put("NoDataValue", said.noData->empty() ? Variant(none) : *said.noData);
    if (said.xform) writer.put("GeodataXform", *said.xform ? Variant(Ref<IUnknown>(*said.xform)) : Variant(none));
    if (said.transformations) writer.put("GeoTransformations", Variant(Ref<IUnknown>(said.transformations)));
    if (said.colormap) writer.put("Colormap", Variant(Ref<IUnknown>(said.colormap)));
    if (said.hint) writer.put("ResamplingHint", Variant(said.hint));
    return writer.all;
}

RasterSettings settingsIn(IPropertySet* properties) {
    RasterSettings said;
    walk(Reader{properties}, said);
    if (const Variant noData = property(properties, "NoDataValue"); !noData.empty())
        said.noData = noData.type() == VT_BSTR ? Variant() : noData;
    if (const Variant xform = property(properties, "GeodataXform"); !xform.empty())
        said.xform = xform.object<IGeodataXform>();
    said.transformations = property(properties, "GeoTransformations").object<IGeoTransformationOperationSet>();
    said.colormap = property(properties, "Colormap").object<IRasterColormap>();
    if (const Variant hint = property(properties, "ResamplingHint"); hint.isNumber()) said.hint = hint.as<int32_t>();
    return said;
}

}  // namespace vexa
