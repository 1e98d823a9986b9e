// The elements of raster files and folders: datasets, their bands and their attribute tables.
#include "platform/elements/data_element.h"

namespace vexa {
namespace {

class DERasterDataset final : public DataElement<DERasterDataset, NamedElement<DERasterDataset>,
                                                 GeoElement<DERasterDataset>, IDERasterDataset2, IDERasterStorage> {
public:
    static constexpr Guid clsid = classes::DERasterDataset, typeId = classes::DERasterDatasetType;
    static constexpr auto className = "DERasterDataset";
    static constexpr Versions versions{1};
    struct State : ElementState, NameState, GeoState {
        std::string format, compressionType, sensorType;
        int32_t bandCount = 0;
        bool permanent = true;
        Ref<IRasterStorageDef> storage;
        void fields(auto& a) {
            elementFields(a);
            nameFields(a);
            geoFields(a);
            a("Format", format);
            a("CompressionType", compressionType);
            a("SensorType", sensorType);
            a("BandCount", bandCount);
            a("Permanent", permanent);
            a("StorageDef", storage);
        }
    };
    State state;

    HRESULT get_Format(BSTR* format) override { return give(format, state.format); }
    HRESULT put_Format(BSTR format) override { return set(state.format, format); }
    HRESULT get_CompressionType(BSTR* type) override { return give(type, state.compressionType); }
    HRESULT put_CompressionType(BSTR type) override { return set(state.compressionType, type); }
    HRESULT get_SensorType(BSTR* type) override { return give(type, state.sensorType); }
    HRESULT put_SensorType(BSTR type) override { return set(state.sensorType, type); }
    HRESULT get_BandCount(int32_t* count) override { return give(count, state.bandCount); }
    HRESULT put_BandCount(int32_t count) override { return set(state.bandCount, count); }
    HRESULT get_Permanent(VARIANT_BOOL* permanent) override { return give(permanent, state.permanent); }
    HRESULT put_Permanent(VARIANT_BOOL permanent) override { return set(state.permanent, permanent); }
    HRESULT get_StorageDef(IRasterStorageDef** definition) override { return give(definition, state.storage); }
    HRESULT putref_StorageDef(IRasterStorageDef* definition) override { return set(state.storage, definition); }
};
REGISTER_CLASS(DERasterDataset);

class DERasterBand final : public DataElement<DERasterBand, NamedElement<DERasterBand>, GeoElement<DERasterBand>,
                                              TableElement<DERasterBand>, IDERasterBand> {
public:
    static constexpr Guid clsid = classes::DERasterBand, typeId = classes::DERasterBandType;
    static constexpr auto className = "DERasterBand";
    static constexpr Versions versions{1};
    struct State : ElementState, NameState, GeoState, TableState {
        int32_t width = 0, height = 0, tableKind = NoValueTable, primaryField = 0;
        rstPixelType pixelType = 0;
        Variant noDataValue;
        double meanCellHeight = 0, meanCellWidth = 0;
        bool isInteger = false;
        void fields(auto& a) {
            elementFields(a);
            nameFields(a);
            geoFields(a);
            tableFields(a);
            a("Width", width);
            a("Height", height);
            a("PixelType", pixelType);
            a("NoDataValue", noDataValue);
            a("MeanCellHeight", meanCellHeight);
            a("MeanCellWidth", meanCellWidth);
            a("IsInteger", isInteger);
            a("TableKind", tableKind);
            a("PrimaryField", primaryField);
        }
    };
    State state;

    HRESULT get_Width(int32_t* width) override { return give(width, state.width); }
    HRESULT put_Width(int32_t width) override { return set(state.width, width); }
    HRESULT get_Height(int32_t* height) override { return give(height, state.height); }
    HRESULT put_Height(int32_t height) override { return set(state.height, height); }
    HRESULT get_PixelType(rstPixelType* type) override { return give(type, state.pixelType); }
    HRESULT put_PixelType(rstPixelType type) override { return set(state.pixelType, type); }
    HRESULT get_NoDataValue(VARIANT* value) override { return give(value, state.noDataValue); }
    HRESULT put_NoDataValue(VARIANT value) override { return set(state.noDataValue, value); }
    HRESULT get_MeanCellHeight(double* height) override { return give(height, state.meanCellHeight); }
    HRESULT get_MeanCellWidth(double* width) override { return give(width, state.meanCellWidth); }
    HRESULT put_MeanCellHeight(double height) override { return set(state.meanCellHeight, height); }
    HRESULT put_MeanCellWidth(double width) override { return set(state.meanCellWidth, width); }
    HRESULT get_IsInteger(VARIANT_BOOL* integer) override { return give(integer, state.isInteger); }
    HRESULT put_IsInteger(VARIANT_BOOL integer) override { return set(state.isInteger, integer); }
    HRESULT get_TableKind(int32_t* kind) override { return give(kind, state.tableKind); }
    HRESULT put_TableKind(int32_t kind) override { return set(state.tableKind, kind); }
    HRESULT get_PrimaryField(int32_t* field) override { return give(field, state.primaryField); }
    HRESULT put_PrimaryField(int32_t field) override { return set(state.primaryField, field); }
};
REGISTER_CLASS(DERasterBand);

class DETable final : public DataElement<DETable, TableElement<DETable>> {
public:
    static constexpr Guid clsid = classes::DETable;
    static constexpr auto className = "DETable";
    static constexpr Versions versions{1};
    struct State : ElementState, TableState {
        void fields(auto& a) {
            elementFields(a);
            tableFields(a);
        }
    };
    State state;
};
REGISTER_CLASS(DETable);

class DERasterCatalog final : public DataElement<DERasterCatalog, GeoElement<DERasterCatalog>,
                                                 TableElement<DERasterCatalog>, IDERasterCatalog> {
public:
    static constexpr Guid clsid = classes::DERasterCatalog;
    static constexpr auto className = "DERasterCatalog";
    static constexpr Versions versions{1};
    struct State : ElementState, GeoState, TableState {
        void fields(auto& a) {
            elementFields(a);
            geoFields(a);
            tableFields(a);
        }
    };
    State state;
};
REGISTER_CLASS(DERasterCatalog);

class DEWorkspace final : public DataElement<DEWorkspace, NamedElement<DEWorkspace>> {
public:
    static constexpr Guid clsid = classes::DEWorkspace;
    static constexpr auto className = "DEWorkspace";
    static constexpr Versions versions{1};
    struct State : ElementState, NameState {
        void fields(auto& a) {
            elementFields(a);
            nameFields(a);
        }
    };
    State state;
};
REGISTER_CLASS(DEWorkspace);

}  // namespace
}  // namespace vexa
