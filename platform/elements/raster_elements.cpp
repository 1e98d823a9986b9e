// The elements of raster files and folders: datasets, their bands and their attribute tables.
#include "platform/elements/data_element.h"

namespace vexa {
namespace {

// Puts the element classes together from shared parts: a name, a geographic side and a table. Each
// class lists the parts it takes as bases and joins the matching structs in its State. The fields
// method of the State hands each value with its text name to a visitor, first those of the shared
// parts, then the class's own. The properties read and write the same State, so both ways lead to
// one set of values.
class DERasterDataset final : public DataElement<DERasterDataset, NamedElement<DERasterDataset>,
                                                 GeoElement<DERasterDataset>, IDERasterDataset2, IDERasterStorage> {
public:
    // typeId leads to the type of these elements, and that type's valueId leads back here. The two
    // have to be kept in step.
    static constexpr Guid clsid = classes::DERasterDataset, typeId = classes::DERasterDatasetType;
    static constexpr auto className = "DERasterDataset";
    static constexpr Versions versions{1};
    // The structs joined here must fit the bases of the class: a part added there needs its State
    // here and its call in fields. A new value needs a member, a line in fields and a property.
    struct State : ElementState, NameState, GeoState {
        std::string format, compressionType, sensorType;
        int32_t bandCount = 0;
        bool permanent = true;
        // A reference to an object, not a copy of its values, and null until one is set.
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

    PROPERTY(BSTR, Format, state.format);
    PROPERTY(BSTR, CompressionType, state.compressionType);
    PROPERTY(BSTR, SensorType, state.sensorType);
    PROPERTY(int32_t, BandCount, state.bandCount);
    PROPERTY(VARIANT_BOOL, Permanent, state.permanent);
    PROPERTY_OBJECT(IRasterStorageDef, StorageDef, state.storage);
};
REGISTER_CLASS(DERasterDataset);

// Takes all three shared parts, because a band can carry an attribute table besides its name and
// its place.
class DERasterBand final : public DataElement<DERasterBand, NamedElement<DERasterBand>, GeoElement<DERasterBand>,
                                              TableElement<DERasterBand>, IDERasterBand> {
public:
    static constexpr Guid clsid = classes::DERasterBand, typeId = classes::DERasterBandType;
    static constexpr auto className = "DERasterBand";
    static constexpr Versions versions{1};
    struct State : ElementState, NameState, GeoState, TableState {
        // A band says NoValueTable until a table kind is set.
        int32_t width = 0, height = 0, tableKind = NoValueTable, primaryField = 0;
        rstPixelType pixelType = 0;
        // A Variant and not a number, so that it can also be empty.
        Variant noDataValue;
        double meanCellHeight = 0, meanCellWidth = 0;
        // Held apart from pixelType, and nothing here derives one from the other. Code that sets
        // the pixel type must set this as well, as describeCells does for mosaic datasets.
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
            // Visitors see the order of these calls, not that of the declarations: tableKind is
            // declared right after height but comes eighth among the band's own values.
            a("TableKind", tableKind);
            a("PrimaryField", primaryField);
        }
    };
    State state;

    PROPERTY(int32_t, Width, state.width);
    PROPERTY(int32_t, Height, state.height);
    PROPERTY(rstPixelType, PixelType, state.pixelType);
    PROPERTY(VARIANT, NoDataValue, state.noDataValue);
    PROPERTY(double, MeanCellHeight, state.meanCellHeight);
    PROPERTY(double, MeanCellWidth, state.meanCellWidth);
    PROPERTY(VARIANT_BOOL, IsInteger, state.isInteger);
    PROPERTY(int32_t, TableKind, state.tableKind);
    PROPERTY(int32_t, PrimaryField, state.primaryField);
};
REGISTER_CLASS(DERasterBand);

// Has only the table part and adds no values of its own. Unlike the dataset and the band, it
// declares no typeId.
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

// catalogElement fills this one for the catalog of a mosaic dataset: extent and spatial reference
// go to the geographic part, ID field and field list to the table part.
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

// Has a name but no geographic part, so a workspace element carries no extent or spatial
// reference.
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
