// Fills the elements of raster datasets and bands from the data. Values that a dataset doesn't know stay as they are in
// the element.
#include <vexa/data_elements.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/variant.h"

namespace vexa {
namespace {

// Copies a value from a getter to a setter, if the getter succeeds.
template<class From, class To, class T, class Source>
void carry(const Source& from, HRESULT (From::*get)(T*), const Ref<To>& to, HRESULT (To::*put)(T)) {
    T value{};
    // A getter that fails is no error here, while a setter that fails raises one.
    if (failed((static_cast<From*>(from.get())->*get)(&value))) return;
    if constexpr (std::is_same_v<T, BSTR>) {
        // The getter hands over a string that the receiver has to free. `owned` takes it, so it's
        // freed even if the setter fails and check leaves the function.
        Bstr owned;
        *owned.out() = value;
        check((to.get()->*put)(owned));
    } else {
        check((to.get()->*put)(value));
    }
}

Ref<IField> newColumn(const char* name, vexaFieldType type) {
    const auto field = create<IFieldEdit>(classes::Field);
    check(field->put_Name(Bstr(name)));
    check(field->put_Type(type));
    return field;
}

// Describes the columns that a table of the band's values would have, without counting the values.
void describeValues(IRasterBand* band, IDataElement* element) {
    Ref<IRasterDataset> dataset;
    Bstr format;
    check(band->get_RasterDataset(dataset.out()));
    // A band without a dataset leaves the format empty, which then counts as not "GRID".
    if (dataset) check(dataset->get_Format(format.out()));
    const bool isGrid = equalNoCase(format.str(), "GRID");
    const auto described = queryAs<IDERasterBand>(element);
    // The kind of table belongs to the band and is set before the test for IDETable, so it's kept
    // even for an element that can't hold columns.
    check(described->put_TableKind(isGrid ? DirectValueTable : ValueTable));
    check(described->put_PrimaryField(1));
    const auto table = queryAs<IDETable>(element);
    if (!table) return;
    const auto fields = create<IFieldsEdit>(classes::Fields);
    check(fields->AddField(newColumn("Value", FieldInteger).get()));
    // The type of the counts depends on the format: integers for "GRID", doubles otherwise.
    check(fields->AddField(newColumn("Count", isGrid ? FieldInteger : FieldDouble).get()));
    // The table has just the two columns above, so there are no row ids to announce.
    check(table->put_HasOID(VARIANT_FALSE));
    check(table->putref_Fields(fields.get()));
}

void describeTable(IRasterBand* band, IDataElement* element) {
    Ref<ITable> rows;
    Ref<IFields> fields;
    Bstr id;
    const auto bandElement = queryAs<IDERasterBand>(element);
    const auto table = queryAs<IDETable>(element);
    check(band->get_AttributeTable(rows.out()));
    // If the band gives no table or the element can't hold one, the element stays as it is, its
    // table kind included.
    if (!rows || !table) return;
    check(rows->get_Fields(fields.out()));
    check(rows->get_OIDFieldName(id.out()));
    check(bandElement->put_TableKind(ValueTable));
    check(bandElement->put_PrimaryField(1));
    check(table->putref_Fields(fields.get()));
    // An empty name for the id column means that the rows have no ids, so the flag is derived from
    // the name and both always agree.
    check(table->put_HasOID(id.str().empty() ? VARIANT_FALSE : VARIANT_TRUE));
    check(table->put_OIDFieldName(id));
}

class DERasterUtilities final : public Object<DERasterUtilities, IDERasterUtilities, IWorkspaceDataElementsExtension> {
public:
    static constexpr Guid clsid = classes::DERasterUtilities;
    static constexpr auto className = "DERasterUtilities";

    HRESULT FillRasterDatasetElement(IRasterDataset* dataset, IDataElement* element) override {
        if (!dataset || !element) return E_POINTER;
        const auto described = queryAs<IDERasterDataset2>(element);
        // An element of another kind is left alone and isn't an error; a null argument is.
        if (!described) return S_OK;
        return guarded([&] {
            const Ref<IRasterDataset> from(dataset);
            // carry takes the element's interface both from the Ref and from the setter, and the
            // two must be the same type. The setters used here belong to IDERasterDataset, hence
            // this second Ref.
            const Ref<IDERasterDataset> datasetElement = described;
            carry(from, &IRasterDataset::get_Format, datasetElement, &IDERasterDataset::put_Format);
            carry(from, &IRasterDataset::get_CompressionType, datasetElement, &IDERasterDataset::put_CompressionType);
            carry(from, &IRasterDataset::get_SensorType, datasetElement, &IDERasterDataset::put_SensorType);
            Ref<IRasterStorageDef> definition;
            const auto storage = from.query<IRasterStorage>();
            const auto keeper = queryAs<IDERasterStorage>(element);
            // Needs both sides: a dataset that tells its storage and an element that can keep it.
            // If either is missing, the rest is still filled in.
            if (storage && keeper && succeeded(storage->get_StorageDef(definition.out())))
                check(keeper->putref_StorageDef(definition.get()));
            if (const auto bands = from.query<IRasterBandCollection>())
                carry(bands, &IRasterBandCollection::get_Count, datasetElement, &IDERasterDataset::put_BandCount);
            VARIANT_BOOL temporary = VARIANT_FALSE;
            // The element stores the opposite of what the dataset tells: temporary becomes not
            // permanent. A dataset that doesn't offer ITemporaryDataset leaves the element's value
            // alone.
            const auto life = from.query<ITemporaryDataset>();
            if (life && succeeded(life->get_IsTemporary(&temporary)))
                check(datasetElement->put_Permanent(temporary ? VARIANT_FALSE : VARIANT_TRUE));
        });
    }
    HRESULT FillRasterBandElement(IRasterBand* band, IDataElement* element) override {
        if (!band || !element) return E_POINTER;
        const auto bandElement = queryAs<IDERasterBand>(element);
        if (!bandElement) return S_OK;
        return guarded([&] {
            // Both flags start as false, so a band without IRasterProps gets no made-up value
            // table further down.
            VARIANT_BOOL isInteger = VARIANT_FALSE, hasTable = VARIANT_FALSE;
            if (const auto pixels = queryAs<IRasterProps>(band)) {
                check(pixels->get_IsInteger(&isInteger));
                check(bandElement->put_IsInteger(isInteger));
                // This comes before the test for a real table, so that describeTable can still
                // replace it with ValueTable.
                if (!isInteger) check(bandElement->put_TableKind(NoValueTable));
                Ref<IPnt> cell;
                // The call may succeed without giving a cell, so both are tested before the sizes
                // are taken.
                if (succeeded(pixels->MeanCellSize(cell.out())) && cell) {
                    carry(cell, &IPnt::get_X, bandElement, &IDERasterBand::put_MeanCellWidth);
                    carry(cell, &IPnt::get_Y, bandElement, &IDERasterBand::put_MeanCellHeight);
                }
                carry(pixels, &IRasterProps::get_Width, bandElement, &IDERasterBand::put_Width);
                carry(pixels, &IRasterProps::get_Height, bandElement, &IDERasterBand::put_Height);
                carry(pixels, &IRasterProps::get_PixelType, bandElement, &IDERasterBand::put_PixelType);
                Variant noData;
                if (succeeded(pixels->get_NoDataValue(noData.out()))) check(bandElement->put_NoDataValue(noData));
            }
            if (const auto dataset = queryAs<IDataset>(band))
                carry(dataset, &IDataset::get_Name, Ref(element), &IDataElement::put_Name);
            check(band->HasTable(&hasTable));
            // A real table takes precedence. An integer band without one gets the "Value" and
            // "Count" columns that it would have, and a band of fractions without one stays at
            // NoValueTable.
            if (hasTable) describeTable(band, element);
            else if (isInteger) describeValues(band, element);
        });
    }

    HRESULT CreateDataElement(vexaDatasetType type, IDataElement** element) override {
        return guarded(element, [&] {
            const Guid* const made = type == DatasetRaster       ? &classes::DERasterDataset
                                     : type == DatasetRasterBand ? &classes::DERasterBand
                                     : type == DatasetMosaic     ? &classes::DEMosaicDataset
                                                                 : nullptr;
            // Raised before `element` is given anything, as create would need a class id.
            if (!made) fail(E_FAIL, "The data is no raster, band or mosaic dataset, so it can't be described here.");
            return give(element, create<IDataElement>(*made));
        });
    }
    HRESULT FillDataElement(vexaDatasetType type, IUnknown* dataset, IDataElement* element) override {
        // An object of the wrong kind becomes null here, which the called method answers with
        // E_POINTER. The temporary Ref lives until the call is over, so the bare pointer stays
        // valid during it.
        if (type == DatasetRaster) return FillRasterDatasetElement(queryAs<IRasterDataset>(dataset).get(), element);
        if (type == DatasetRasterBand) return FillRasterBandElement(queryAs<IRasterBand>(dataset).get(), element);
        // Mosaic datasets end here too: CreateDataElement makes their element, but this class
        // doesn't fill it.
        return E_FAIL;
    }
};
REGISTER_CLASS(DERasterUtilities);

}  // namespace
}  // namespace vexa
