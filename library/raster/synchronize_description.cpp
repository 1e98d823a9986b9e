/*
 * Fills the metadata of a raster with what its bands, extent and format tell. describe asks a
 * synchronizer whether the action calls for anything, then writes between its Begin and Finish,
 * partly through the synchronizer and partly through Description, which bundles the target with
 * the action and option of this run. synchronizeDescription wraps this for stored metadata: it
 * fetches the set, has it filled in and puts it back if all went well. Some failures come back as
 * a result code, while those raised by fail leave as exceptions, which nothing here catches.
 */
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

// Calls a getter given as a member pointer and turns its failure into that of check, so that a
// property can be read within an expression.
template<class I> std::string textOf(I* object, HRESULT (I::*get)(BSTR*)) {
    Bstr text;
    check((object->*get)(text.out()));
    return text.str();
}
// T follows from the getter's signature, so the result has the type that the interface declares.
template<class T, class I> T valueOf(const Ref<I>& object, HRESULT (I::*get)(T*)) {
    T value{};
    check((object.get()->*get)(&value));
    return value;
}

std::string lengthText(double length) {
    char text[400];  // the largest number has 309 digits before the point
    // At most 309 digits, a sign, a point and 6 decimals make 317 characters, so the conversion
    // can't run out of room and its error code needs no look. Unlike printf, to_chars doesn't
    // follow the locale: 30 gives "30.000000" everywhere.
    return {text, std::to_chars(text, text + sizeof text, length, std::chars_format::fixed, 6).ptr};
}

// The format's title, as people know it.
std::string formatTitle(const std::string& format) {
    const auto list = create<IFormatList>(classes::FormatList);
    const auto count = valueOf(list, &IFormatList::get_Count);
    for (int32_t i = 0; i < count; ++i) {
        Ref<IFormatData> one;
        check(list->get_Format(i, one.out()));
        // Names are compared without regard to case. A format that isn't in the list is described
        // by the name it came with.
        if (equalNoCase(textOf(one.get(), &IFormatData::get_Name), format))
            return textOf(one.get(), &IFormatData::get_DisplayName);
    }
    return format;
}

// Writes the elements of a description for one synchronization.
class Description {
public:
    Description(const Ref<IPropertySet>& metadata, int32_t action, int32_t option)
        : metadata_(metadata), elements_(metadata.query<IMetadataElements>()), option_(option) {
        // The writer learns the action here, before writeProperty can be called. It already
        // exists, as members are initialized before the constructor's body runs.
        check(properties_.query<IMetadataSyncAction>()->put_Action(action));
    }
    IPropertySet* get() const { return metadata_.get(); }
    void writeProperty(const char* name, const Variant& what) const {
        check(properties_->WriteProperty(get(), Bstr(name), what));
    }
    void write(const std::string& path, const std::string& text) const {
        check(elements_->SetElement(Bstr(path), Variant(text), 0, option_, VARIANT_TRUE));
    }
    void writeCells(const std::string& name, const std::string& text) const {
        // Puts the name below the element for raster information: "rowcount" becomes
        // "spdoinfo/rastinfo/rowcount".
        write("spdoinfo/rastinfo/" + name, text);
    }

private:
    const Ref<IPropertySet> metadata_;
    const Ref<IMetadataElements> elements_;
    const Ref<IMetadataPropertyWriter> properties_ = create<IMetadataPropertyWriter>(classes::MetadataPropertyWriter);
    const int32_t option_;
};

// Describes size and cells. The first band stands for all of them, so there must be at least one;
// describe sees to that.
void writeGrid(const Description& description, IRasterDataset* raster, std::span<const Ref<IRasterBand>> bands) {
    const auto shape = bands[0].query<IRasterProps>();
    if (!shape) fail(E_UNEXPECTED, "The first band doesn't tell its size.");
    Ref<IEnvelope> extent;
    check(queryAs<IGeoDataset>(raster)->get_Extent(extent.out()));
    const auto columns = valueOf(shape, &IRasterProps::get_Width), rows = valueOf(shape, &IRasterProps::get_Height);
    // The cell size is the extent divided by the number of cells: 3000 units across 100 columns
    // give "30.000000". The same texts serve as the resolution of the coordinates below.
    const std::string width = lengthText(valueOf(extent, &IEnvelope::get_Width) / columns),
                      height = lengthText(valueOf(extent, &IEnvelope::get_Height) / rows);
    description.writeCells("rowcount", std::to_string(rows));
    description.writeCells("colcount", std::to_string(columns));
    description.writeCells("rastxsz", width);
    description.writeCells("rastysz", height);
    description.writeCells("rastbpp", std::to_string(bitsPerPixel(valueOf(shape, &IRasterProps::get_PixelType))));
    description.writeCells("vrtcount", "1");
    description.writeCells("rastorig", "Upper Left");
    description.writeCells("rastcmap", valueOf(bands[0], &IRasterBand::HasColormap) ? "TRUE" : "FALSE");
    Bstr compression;
    // No check here: a dataset that can't tell its compression is described with "None" instead of
    // ending the whole run.
    const bool isPacked = succeeded(raster->get_CompressionType(compression.out())) && !compression.str().empty();
    description.writeCells("rastcomp", isPacked ? compression.str() : "None");
    description.write("spref/horizsys/planar/planci/plance", "row and column");
    description.write("spref/horizsys/planar/planci/coordrep/absres", width);
    description.write("spref/horizsys/planar/planci/coordrep/ordres", height);
}

// Describes the bands together and passes their attribute tables to the synchronizer. Needs at
// least one band, like writeGrid.
void writeBands(const Description& description, IMetadataSynchronizer& synchronizer,
                std::span<const Ref<IRasterBand>> bands, bool isGrid) {
    description.writeCells("rastband", std::to_string(bands.size()));
    int32_t kind = 0;
    bool hasPyramid = false;
    for (size_t i = 0; i < bands.size(); ++i) {
        hasPyramid = valueOf(bands[i].query<IRasterPyramid>(), &IRasterPyramid::get_Present);
        kind = valueOf(bands[i], &IRasterBand::get_ValueKind);
        if (!valueOf(bands[i], &IRasterBand::HasTable)) continue;  // counting the band's values would take long
        Ref<ITable> table;
        check(bands[i]->get_AttributeTable(table.out()));
        // The getter may succeed without giving a table, so the pointer is tested. Bands are
        // numbered from 0 here.
        if (table) check(synchronizer.WriteTable(table.get(), static_cast<int32_t>(i), description.get()));
    }
    const int bits = bitsPerPixel(valueOf(bands[0].query<IRasterProps>(), &IRasterProps::get_PixelType));
    const char* const ofGrid = kind == 1 ? "matrix values" : "matrix coded";
    const char* const ofPicture = bits < 24 ? "pixel codes" : "pixel RGB";
    description.writeCells("rastdtyp", isGrid ? ofGrid : ofPicture);
    description.writeCells("rastplyr", hasPyramid ? "TRUE" : "FALSE");
}

}  // namespace

HRESULT synchronizeDescription(IRasterDataset* raster, std::span<const Ref<IRasterBand>> bands, int32_t action,
                               int32_t value) {
    const auto description = queryAs<IMetadata>(raster);
    Ref<IPropertySet> metadata;
    check(description->get_Metadata(metadata.out()));
    const HRESULT made = describe(raster, bands, action, value, metadata.get());
    // Stored only on S_OK. With S_FALSE, or when the metadata lacks the needed interface, the
    // result is passed on and put_Metadata isn't called; an exception from describe skips it as
    // well.
    return made == S_OK ? description->put_Metadata(metadata.get()) : made;
}

HRESULT describe(IRasterDataset* raster, std::span<const Ref<IRasterBand>> bands, int32_t action, int32_t value,
                 IPropertySet* metadata) {
    // Tested first, because Description writes its elements through this interface.
    if (!queryAs<IMetadataElements>(metadata)) return E_NOINTERFACE;
    if (bands.empty()) fail(E_UNEXPECTED, "The raster has no band.");

    const auto synchronizer = create<IMetadataSynchronizer>(classes::MetadataSynchronizer);
    MetadataSyncPlan plan;
    // Planning comes before Begin and before the first element is written, so an action that asks
    // for nothing returns without either. The plan also supplies the option that Description
    // passes along with each element.
    check(synchronizer->Plan(metadata, action, value, &plan));
    if (!plan.isNeeded) return S_FALSE;
    const Description description(Ref<IPropertySet>(metadata), action, plan.option);
    check(synchronizer->Begin(metadata));

    // A single band can be passed as the raster. It then gets no location of its own, and its
    // format is written by name instead of by title.
    const bool isBand = queryAs<IRasterBand>(raster) != nullptr;
    const std::string format = textOf(raster, &IRasterDataset::get_Format),
                      path = textOf(raster, &IRasterDataset::get_CompleteName);
    // Decides several texts below and in writeBands, which describe the raster either as a grid of
    // cells or as a picture. The comparison is exact, including case.
    const bool isGrid = format == "GRID";
    description.writeProperty("DatasetName", textOf(queryAs<IDataset>(raster).get(), &IDataset::get_Name));
    if (!isBand) description.writeProperty("DatasetLocation", path);
    description.writeProperty("GeoForm", isGrid ? "raster digital data" : "remote-sensing image");
    Ref<INativeType> native;
    check(queryAs<INativeTypeInfo>(raster)->get_NativeType(native.out()));
    // The type may be missing without an error; the property is then left out.
    if (native) description.writeProperty("NativeForm", textOf(native.get(), &INativeType::get_Name));
    check(synchronizer->WritePlace(queryAs<IGeoDataset>(raster).get(), metadata));
    description.writeProperty("GeometryType", "Raster");
    description.writeCells("rasttype", isGrid ? "Grid Cell" : "Pixel");
    // These two properties take the objects themselves, not texts.
    description.writeProperty("RasterDataset", Variant(Ref<IUnknown>(raster)));
    description.writeProperty("RasterBand", Variant(Ref<IUnknown>(bands[0])));
    writeGrid(description, raster, bands);
    writeBands(description, *synchronizer, bands, isGrid);
    check(synchronizer->WriteFormat(Bstr(path), Bstr(format), metadata));
    description.writeCells("rastifor", isBand ? format : formatTitle(format));
    // Closes what Begin has opened and is reached only if all steps before it succeeded. Its
    // result becomes that of describe, so synchronizeDescription stores nothing unless it is S_OK.
    return check(synchronizer->Finish(metadata));
}

}  // namespace vexa
