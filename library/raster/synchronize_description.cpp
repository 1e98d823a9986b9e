#include "raster/synchronize_description.h"

#include "platform/com/activation.h"
#include "platform/com/text.h"
#include "platform/com/variant.h"
#include "platform/raster_core/pixel_type.h"

#include <vexa/formats.h>
#include <vexa/metadata.h>
#include <vexa/table.h>

#include <charconv>

namespace vexa {
namespace {

template<class I> std::string textOf(I* object, HRESULT (I::*get)(BSTR*)) {
    Bstr text;
    check((object->*get)(text.out()));
    return text.str();
}
template<class T, class I> T valueOf(const Ref<I>& object, HRESULT (I::*get)(T*)) {
    T value{};
    check((object.get()->*get)(&value));
    return value;
}

std::string lengthText(double length) {
    char text[400];  // the largest number has 309 digits before the point
    return {text, std::to_chars(text, text + sizeof text, length, std::chars_format::fixed, 6).ptr};
}

// As people know the format.
std::string formatTitle(const std::string& format) {
    const auto list = create<IFormatList>(classes::FormatList);
    const auto count = valueOf(list, &IFormatList::get_Count);
    for (int32_t i = 0; i < count; ++i) {
        Ref<IFormatData> one;
        check(list->get_Format(i, one.out()));
        if (equalNoCase(textOf(one.get(), &IFormatData::get_Name), format))
            return textOf(one.get(), &IFormatData::get_DisplayName);
    }
    return format;
}

}  // namespace

HRESULT synchronizeDescription(IRasterDataset* raster, std::span<const Ref<IRasterBand>> bands, int32_t action,
                               int32_t value) {
    const auto description = queryAs<IMetadata>(raster);
    Ref<IPropertySet> metadata;
    check(description->get_Metadata(metadata.out()));
    const auto elements = queryAs<IMetadataElements>(metadata.get());
    if (!elements) return E_NOINTERFACE;
    if (bands.empty()) fail(E_UNEXPECTED, "The raster has no band.");

    const auto synchronizer = create<IMetadataSynchronizer>(classes::MetadataSynchronizer);
    MetadataSyncPlan plan;
    check(synchronizer->Plan(metadata.get(), action, value, &plan));
    if (!plan.isNeeded) return S_FALSE;
    const auto properties = create<IMetadataPropertyWriter>(classes::MetadataPropertyWriter);
    check(properties.query<IMetadataSyncAction>()->put_Action(action));
    check(synchronizer->Begin(metadata.get()));
    const auto tell = [&](const char* name, const Variant& what) {
        check(properties->WriteProperty(metadata.get(), Bstr(name), what));
    };
    const auto write = [&](const char* path, const std::string& text) {
        check(elements->SetElement(Bstr(path), Variant(text), 0, plan.option, VARIANT_TRUE));
    };

    const bool isBand = queryAs<IRasterBand>(raster) != nullptr;
    const std::string format = textOf(raster, &IRasterDataset::get_Format),
                      path = textOf(raster, &IRasterDataset::get_CompleteName);
    const bool isGrid = format == "GRID";
    tell("DatasetName", textOf(queryAs<IDataset>(raster).get(), &IDataset::get_Name));
    if (!isBand) tell("DatasetLocation", path);
    tell("GeoForm", isGrid ? "raster digital data" : "remote-sensing image");
    Ref<INativeType> native;
    check(queryAs<INativeTypeInfo>(raster)->get_NativeType(native.out()));
    if (native) tell("NativeForm", textOf(native.get(), &INativeType::get_Name));
    const auto place = queryAs<IGeoDataset>(raster);
    check(synchronizer->WritePlace(place.get(), metadata.get()));
    tell("GeometryType", "Raster");
    write("spdoinfo/rastinfo/rasttype", isGrid ? "Grid Cell" : "Pixel");
    tell("RasterDataset", Variant(Ref<IUnknown>(raster)));
    tell("RasterBand", Variant(Ref<IUnknown>(bands[0])));

    const auto shape = bands[0].query<IRasterProps>();
    if (!shape) fail(E_UNEXPECTED, "The first band doesn't tell its size.");
    Ref<IEnvelope> extent;
    check(place->get_Extent(extent.out()));
    const auto columns = valueOf(shape, &IRasterProps::get_Width), rows = valueOf(shape, &IRasterProps::get_Height);
    const std::string width = lengthText(valueOf(extent, &IEnvelope::get_Width) / columns),
                      height = lengthText(valueOf(extent, &IEnvelope::get_Height) / rows);
    const int bits = bitsPerPixel(valueOf(shape, &IRasterProps::get_PixelType));
    write("spdoinfo/rastinfo/rowcount", std::to_string(rows));
    write("spdoinfo/rastinfo/colcount", std::to_string(columns));
    write("spdoinfo/rastinfo/rastxsz", width);
    write("spdoinfo/rastinfo/rastysz", height);
    write("spdoinfo/rastinfo/rastbpp", std::to_string(bits));
    write("spdoinfo/rastinfo/vrtcount", "1");
    write("spdoinfo/rastinfo/rastorig", "Upper Left");
    write("spdoinfo/rastinfo/rastcmap", valueOf(bands[0], &IRasterBand::HasColormap) ? "TRUE" : "FALSE");
    Bstr compression;
    const bool isTold = succeeded(raster->get_CompressionType(compression.out()));
    write("spdoinfo/rastinfo/rastcomp", isTold ? compression.str() : "None");
    write("spref/horizsys/planar/planci/plance", "row and column");
    write("spref/horizsys/planar/planci/coordrep/absres", width);
    write("spref/horizsys/planar/planci/coordrep/ordres", height);
    write("spdoinfo/rastinfo/rastband", std::to_string(bands.size()));

    int32_t kind = 0;
    bool hasPyramid = false;
    for (size_t i = 0; i < bands.size(); ++i) {
        hasPyramid = valueOf(bands[i].query<IRasterPyramid>(), &IRasterPyramid::get_Present);
        kind = valueOf(bands[i], &IRasterBand::get_ValueKind);
        if (!valueOf(bands[i], &IRasterBand::HasTable)) continue;  // counting its values would take long
        Ref<ITable> table;
        check(bands[i]->get_AttributeTable(table.out()));
        if (table) check(synchronizer->WriteTable(table.get(), static_cast<int32_t>(i), metadata.get()));
    }
    write("spdoinfo/rastinfo/rastdtyp", isGrid      ? kind == 1 ? "matrix values" : "matrix coded"
                                        : bits < 24 ? "pixel codes"
                                                    : "pixel RGB");
    write("spdoinfo/rastinfo/rastplyr", hasPyramid ? "TRUE" : "FALSE");
    check(synchronizer->WriteFormat(Bstr(path), Bstr(format), metadata.get()));
    write("spdoinfo/rastinfo/rastifor", isBand ? format : formatTitle(format));
    check(synchronizer->Finish(metadata.get()));
    return description->put_Metadata(metadata.get());
}

}  // namespace vexa
