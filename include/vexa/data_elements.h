// Data elements are descriptions that stand for data. Tools, catalogs and dialogs use them in place of datasets and
// services, store them, and ask them for properties by name. Each kind of element has a type object, which names the
// kind and creates elements from texts.
//
//     Ref<IName> name;  // the name of `dataset`, which lies in `folder`
//     Ref<IDataElement> element;
//     VARIANT count;
//     check(dataset.query<IDataset>()->get_FullName(name.out()));
//     check(folder.query<IWorkspaceDataElements2>()->get_DatasetElement(name.get(), nullptr, element.out()));
//     check(element.query<IGPDescribe>()->Describe(Bstr("BandCount"), &count));
#pragma once

#include <vexa/dataset.h>
#include <vexa/geometry.h>
#include <vexa/raster_dataset.h>
#include <vexa/table.h>

namespace vexa {

struct IGPDataType;
struct IGPDataTypeFactory;

// ---- what all elements answer

struct IGPValue : IUnknown {
    static constexpr Guid iid{"92EE08B6-C757-4178-803C-67CD665AC801"};
    virtual HRESULT get_DataType(IGPDataType** type) = 0;
    virtual HRESULT IsEmpty(VARIANT_BOOL* empty) = 0;
    virtual HRESULT Empty() = 0;
    virtual HRESULT GetAsText(BSTR* text) = 0;  // the catalog path
    virtual HRESULT SetAsText(BSTR text) = 0;
};
// Gives a property by its name; letter case doesn't matter. S_FALSE, with `value` unchanged: there is no such property.
struct IGPDescribe : IUnknown {
    static constexpr Guid iid{"63C74CF4-C042-433E-840D-C66B6C813031"};
    virtual HRESULT Describe(BSTR name, VARIANT* value) = 0;
};

struct IDataElement : IUnknown {
    static constexpr Guid iid{"E2C87DF0-33D9-4A47-9B67-FA54B2FD7966"};
    virtual HRESULT get_Type(BSTR* type) = 0;  // as shown to users: "Raster Dataset"
    virtual HRESULT put_Type(BSTR type) = 0;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT put_Name(BSTR name) = 0;
    virtual HRESULT get_CatalogPath(BSTR* path) = 0;
    virtual HRESULT put_CatalogPath(BSTR path) = 0;
    virtual HRESULT get_Children(IArray** children) = 0;
    virtual HRESULT putref_Children(IArray* children) = 0;
    virtual HRESULT get_ChildrenExpanded(VARIANT_BOOL* expanded) = 0;  // whether Children was filled in
    virtual HRESULT put_ChildrenExpanded(VARIANT_BOOL expanded) = 0;
    virtual HRESULT get_MetadataRetrieved(VARIANT_BOOL* retrieved) = 0;
    virtual HRESULT put_MetadataRetrieved(VARIANT_BOOL retrieved) = 0;
    virtual HRESULT get_FullPropsRetrieved(VARIANT_BOOL* retrieved) = 0;  // false: only path, name and type are known
    virtual HRESULT put_FullPropsRetrieved(VARIANT_BOOL retrieved) = 0;
    virtual HRESULT GetPath(BSTR* folder) = 0;  // parts of the catalog path
    virtual HRESULT GetFile(BSTR* file) = 0;
    virtual HRESULT GetBaseName(BSTR* name) = 0;
    virtual HRESULT GetExtension(BSTR* extension) = 0;  // without its dot
};
// The names (IName) that open the described data and its container.
struct IDataElementImpl : IUnknown {
    static constexpr Guid iid{"8A0EDD7A-516E-4615-A613-8A36C65145E8"};
    virtual HRESULT get_FullName(IName** name) = 0;
    virtual HRESULT putref_FullName(IName* name) = 0;
    virtual HRESULT get_FullParentName(IName** name) = 0;
    virtual HRESULT putref_FullParentName(IName* name) = 0;
    virtual HRESULT SetCatalogPath(BSTR path) = 0;
};

// ---- datasets

struct IDEDataset : IUnknown {
    static constexpr Guid iid{"29FBED10-A332-11D5-931B-0080C71A3226"};
    virtual HRESULT get_DatasetType(vexaDatasetType* type) = 0;
    virtual HRESULT put_DatasetType(vexaDatasetType type) = 0;
};
// IDEDataset3 and IDEDataset4 add no operations: hosts ask for any of the three ids, and an element answers all.
struct IDEDataset3 : IDEDataset {
    using Base = IDEDataset;
    static constexpr Guid iid{"90532B92-762B-4D10-B2A7-C42C852991AD"};
};
struct IDEDataset4 : IDEDataset3 {
    using Base = IDEDataset3;
    static constexpr Guid iid{"90532B92-762B-4D10-B2A7-C420852991AD"};
};
struct IDEGeoDataset : IUnknown {
    static constexpr Guid iid{"5ED64E50-A2F2-11D5-931B-0080C71A3226"};
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;
    virtual HRESULT putref_Extent(IEnvelope* extent) = 0;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
    virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;
};
struct IDETable : IUnknown {
    static constexpr Guid iid{"D7FCBB04-8E59-4FFB-9EE5-EC670AA892E0"};
    virtual HRESULT get_HasOID(VARIANT_BOOL* has) = 0;
    virtual HRESULT put_HasOID(VARIANT_BOOL has) = 0;
    virtual HRESULT get_OIDFieldName(BSTR* name) = 0;
    virtual HRESULT put_OIDFieldName(BSTR name) = 0;
    virtual HRESULT get_Fields(IFields** fields) = 0;
    virtual HRESULT putref_Fields(IFields* fields) = 0;
};
struct IDERasterCatalog : IUnknown {
    static constexpr Guid iid{"8F9C9DC8-9AB1-49ED-B1CC-C6FBFDE09567"};
};

struct IDERasterDataset : IUnknown {
    static constexpr Guid iid{"533C75E5-7CA0-40B5-9B20-5F6C1D4B4019"};
    virtual HRESULT get_Format(BSTR* format) = 0;
    virtual HRESULT put_Format(BSTR format) = 0;
    virtual HRESULT get_CompressionType(BSTR* type) = 0;
    virtual HRESULT put_CompressionType(BSTR type) = 0;
    virtual HRESULT get_SensorType(BSTR* type) = 0;
    virtual HRESULT put_SensorType(BSTR type) = 0;
    virtual HRESULT get_BandCount(int32_t* count) = 0;
    virtual HRESULT put_BandCount(int32_t count) = 0;
    virtual HRESULT get_Permanent(VARIANT_BOOL* permanent) = 0;
    virtual HRESULT put_Permanent(VARIANT_BOOL permanent) = 0;
};
// Answered by elements that hold these properties themselves. Those of mosaic datasets answer IDERasterDataset alone,
// with fixed values for most of them.
struct IDERasterDataset2 : IDERasterDataset {
    using Base = IDERasterDataset;
    static constexpr Guid iid{"87B29FBF-ECD2-459A-BB5C-1B3FD49D767E"};
};
struct IDERasterStorage : IUnknown {
    static constexpr Guid iid{"7622A8D7-7D51-4192-8FC6-74A4E10C6F9E"};
    virtual HRESULT get_StorageDef(IRasterStorageDef** definition) = 0;
    virtual HRESULT putref_StorageDef(IRasterStorageDef* definition) = 0;
};

// Whether a band has a table of its values: stored as its attribute table, or computed from its pixels.
enum vexaValueTableKind : int32_t {
    DirectValueTable = 0,  // the attribute table of a GRID
    ValueTable = 1,
    NoValueTable = 99,  // the pixels aren't integers
};
struct IDERasterBand : IUnknown {
    static constexpr Guid iid{"638D8014-8901-47CF-BB50-5790F3CEF350"};
    virtual HRESULT get_Width(int32_t* width) = 0;
    virtual HRESULT put_Width(int32_t width) = 0;
    virtual HRESULT get_Height(int32_t* height) = 0;
    virtual HRESULT put_Height(int32_t height) = 0;
    virtual HRESULT get_PixelType(rstPixelType* type) = 0;
    virtual HRESULT put_PixelType(rstPixelType type) = 0;
    virtual HRESULT get_NoDataValue(VARIANT* value) = 0;
    virtual HRESULT put_NoDataValue(VARIANT value) = 0;
    virtual HRESULT get_MeanCellHeight(double* height) = 0;
    virtual HRESULT get_MeanCellWidth(double* width) = 0;
    virtual HRESULT put_MeanCellHeight(double height) = 0;
    virtual HRESULT put_MeanCellWidth(double width) = 0;
    virtual HRESULT get_IsInteger(VARIANT_BOOL* integer) = 0;
    virtual HRESULT put_IsInteger(VARIANT_BOOL integer) = 0;
    virtual HRESULT get_TableKind(int32_t* kind) = 0;
    virtual HRESULT put_TableKind(int32_t kind) = 0;
    virtual HRESULT get_PrimaryField(int32_t* field) = 0;
    virtual HRESULT put_PrimaryField(int32_t field) = 0;
};

// ---- mosaic datasets

struct IDEMosaicDataset : IUnknown {
    static constexpr Guid iid{"B29E01E9-F293-4B0F-9F1A-3BDAFC647EA4"};
    virtual HRESULT get_Content(VARIANT* content) = 0;  // the dataset's stored form, as bytes
    virtual HRESULT put_Content(VARIANT content) = 0;
    virtual HRESULT get_Referenced(VARIANT_BOOL* referenced) = 0;
    virtual HRESULT put_Referenced(VARIANT_BOOL referenced) = 0;
    virtual HRESULT get_ChildrenNames(IStringArray** names) = 0;
    virtual HRESULT putref_ChildrenNames(IStringArray* names) = 0;
    virtual HRESULT get_RasterCatalog(IDERasterCatalog** catalog) = 0;
    virtual HRESULT putref_RasterCatalog(IDERasterCatalog* catalog) = 0;
    // The host may attach a text and an object. The element keeps them, but doesn't store them.
    virtual HRESULT get_TextProperty(BSTR* text) = 0;
    virtual HRESULT put_TextProperty(BSTR text) = 0;
    virtual HRESULT get_ObjectProperty(IUnknown** object) = 0;
    virtual HRESULT putref_ObjectProperty(IUnknown* object) = 0;
};
struct IDEMosaicDataset2 : IDEMosaicDataset {
    using Base = IDEMosaicDataset;
    static constexpr Guid iid{"661474E7-4926-4BCB-B655-052C890EE010"};
    virtual HRESULT get_AttributeTable(IDETable** table) = 0;
    virtual HRESULT putref_AttributeTable(IDETable* table) = 0;
};
// When nobody has set the cell size or IsInteger, they are looked up in the dataset. If it can't be opened, they
// stay 0 and -9999 (unknown).
struct IDEMosaicDataset3 : IDEMosaicDataset2 {
    using Base = IDEMosaicDataset2;
    static constexpr Guid iid{"A75C50A6-512A-45BE-99E5-2F14E8BCD0C9"};
    virtual HRESULT get_MeanCellHeight(double* height) = 0;
    virtual HRESULT get_MeanCellWidth(double* width) = 0;
    virtual HRESULT put_MeanCellHeight(double height) = 0;
    virtual HRESULT put_MeanCellWidth(double width) = 0;
    virtual HRESULT get_IsInteger(VARIANT_BOOL* integer) = 0;
    virtual HRESULT put_IsInteger(VARIANT_BOOL integer) = 0;
};
struct IDEMosaicDatasetImpl : IUnknown {
    static constexpr Guid iid{"AEA1D74B-29DD-4193-990C-D75C2AE8EA06"};
    virtual HRESULT put_GeodatabaseVersion(int32_t version) = 0;
    virtual HRESULT get_MeanCellHeight(double* height) = 0;
    virtual HRESULT get_MeanCellWidth(double* width) = 0;
    virtual HRESULT put_MeanCellHeight(double height) = 0;
    virtual HRESULT put_MeanCellWidth(double width) = 0;
    virtual HRESULT get_IsInteger(VARIANT_BOOL* integer) = 0;
    virtual HRESULT put_IsInteger(VARIANT_BOOL integer) = 0;
    virtual HRESULT get_DataType(rstPixelType* type) = 0;
    virtual HRESULT put_DataType(rstPixelType type) = 0;
};
struct IDEMosaicDatasetGDBImpl : IUnknown {
    static constexpr Guid iid{"4784557A-27EB-453A-961E-25BB01D6F0FC"};
    virtual HRESULT get_RasterCatalog(IDERasterCatalog** catalog) = 0;
};
struct IGeodatabaseVersionSupportImpl : IUnknown {
    static constexpr Guid iid{"43D4528B-764A-422B-B893-37590DFF6CEE"};
    virtual HRESULT get_IsSupportedAtGeodatabaseVersion(int32_t version, VARIANT_BOOL* supported) = 0;
    virtual HRESULT get_GeodatabaseVersion(int32_t* version) = 0;
};

// Selects which paths of an element's data are given: the dataset's, or only those of its workspace.
struct IItemPathsOptions : IUnknown {
    static constexpr Guid iid{"03AB09FC-CC80-4F8B-B09C-E0AC241E5912"};
    virtual HRESULT get_WorkspaceOnly(VARIANT_BOOL* only) = 0;
    virtual HRESULT put_WorkspaceOnly(VARIANT_BOOL only) = 0;
};
struct IItemPaths : IUnknown {
    static constexpr Guid iid{"CAFD4E87-0672-43E0-B92D-175306C1A309"};
    virtual HRESULT GetPaths(IStringArray** paths) = 0;
    virtual HRESULT ReplacePaths(IStringArray* from, IStringArray* to) = 0;  // files, or folders that contain them
};
struct IItemPaths2 : IItemPaths {
    using Base = IItemPaths;
    static constexpr Guid iid{"9C76B127-61AC-4E66-99B0-8C14A9A386EA"};
    virtual HRESULT GetPathsWithOptions(IItemPathsOptions* options, IStringArray** paths) = 0;  // `options` may be null
};

// ---- web services. The host defines the meaning of their objects, codes and texts; they aren't stored.

struct IDEServerObject : IUnknown {
    static constexpr Guid iid{"97FCF277-10A5-4DCD-B098-8A3934A258A1"};
    virtual HRESULT get_ServerObjectType(BSTR* type) = 0;
    virtual HRESULT put_ServerObjectType(BSTR type) = 0;
    virtual HRESULT get_URL(BSTR* url) = 0;  // the URL of an image service names its view, too
    virtual HRESULT put_URL(BSTR url) = 0;
};

struct IServiceObjects : IUnknown {
    virtual HRESULT get_ObjectProperty1(IUnknown** object) = 0;
    virtual HRESULT putref_ObjectProperty1(IUnknown* object) = 0;
    virtual HRESULT get_ObjectProperty2(IUnknown** object) = 0;
    virtual HRESULT putref_ObjectProperty2(IUnknown* object) = 0;
};
struct ICodedServiceObjects : IServiceObjects {
    virtual HRESULT get_ServiceCode(int32_t* code) = 0;
    virtual HRESULT put_ServiceCode(int32_t code) = 0;
};
struct IDEWMTS : IServiceObjects {
    static constexpr Guid iid{"04C13776-E231-4526-ADB0-3FE0A12F8416"};
};
struct IDEWCSCoverage : ICodedServiceObjects {
    static constexpr Guid iid{"DB9431B1-B871-44D0-A8B9-8AA0E07DBC0D"};
};
struct IDEWMSMap : ICodedServiceObjects {
    static constexpr Guid iid{"6B0B1818-47D6-4551-BA69-6F595DF5EC81"};
    virtual HRESULT get_ObjectProperty3(IUnknown** object) = 0;
    virtual HRESULT putref_ObjectProperty3(IUnknown* object) = 0;
};
struct IDEImageServer : ICodedServiceObjects {
    static constexpr Guid iid{"9B872FB3-190A-400F-ADBC-759712F27C39"};
    virtual HRESULT get_ServiceText1(BSTR* text) = 0;
    virtual HRESULT put_ServiceText1(BSTR text) = 0;
    virtual HRESULT get_ServiceText2(BSTR* text) = 0;
    virtual HRESULT put_ServiceText2(BSTR text) = 0;
};
struct IDEImageServer2 : IDEImageServer {
    using Base = IDEImageServer;
    static constexpr Guid iid{"B1BA308C-5393-41F6-99D9-AC76768E583D"};
    virtual HRESULT get_ViewID(BSTR* id) = 0;  // the URL's view when none was set
    virtual HRESULT put_ViewID(BSTR id) = 0;
};

// ---- data types of arguments and elements

struct IGPDataType : IUnknown {
    static constexpr Guid iid{"172A93A9-AFC1-432D-8F04-54B7309BA432"};
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_DisplayName(BSTR* name) = 0;
    virtual HRESULT get_ControlCLSID(IUID** id) = 0;  // of the control that edits such values
    virtual HRESULT get_FullName(IName** name) = 0;   // the name by which the type's factory finds it
    virtual HRESULT get_HelpFile(BSTR* file) = 0;
    virtual HRESULT get_HelpContext(int32_t* context) = 0;
    virtual HRESULT get_MetadataFile(BSTR* file) = 0;
    // E_FAIL when the text describes data of another kind.
    virtual HRESULT CreateValue(BSTR text, IGPValue** value) = 0;
    virtual HRESULT ValidateDataType(IGPDataType* type, VARIANT_BOOL* valid) = 0;
    virtual HRESULT ValidateValue(IGPValue* value, VARIANT_BOOL* valid) = 0;
};
struct IDataElementType : IUnknown {
    static constexpr Guid iid{"4926A958-7885-484C-811B-2C8B12B0C1A2"};
    virtual HRESULT CreateOutputDataElement(BSTR path, IDataElement** element) = 0;
};
// Filters with which a host's catalog shows only data of this type; null when the host has none.
struct IGxFilterInfo : IUnknown {
    static constexpr Guid iid{"691BE63C-024F-4958-8F9B-D8252342E915"};
    virtual HRESULT GetFilters(IArray** filters) = 0;
    virtual HRESULT GetFiltersEx(IArray** filters) = 0;
};
// Marker interfaces without operations, which tell the kind of a type.
struct IDEServerObjectType : IUnknown {
    static constexpr Guid iid{"F0600029-8EE8-4ACC-8AE9-F7791572807F"};
};
struct IDEWMTSType : IUnknown {
    static constexpr Guid iid{"FDD24DF4-939A-4BC6-9146-10FE2A06ED0D"};
};
struct IDEWCSCoverageType : IUnknown {
    static constexpr Guid iid{"C1BFA658-6F83-40D6-B4A3-9A43D75A8073"};
};
struct IDEWMSMapType : IUnknown {
    static constexpr Guid iid{"B0008E51-FA4F-4E1D-BB09-35A55C6ADF80"};
};
struct IDEImageServerType : IUnknown {
    static constexpr Guid iid{"74F74D37-CCA3-48A2-BAE0-0CD2395884D7"};
};
struct IDEDatasetType : IUnknown {
    static constexpr Guid iid{"2EA85780-A626-11D5-931D-0080C71A3226"};
};
struct IDEGeoDatasetType : IUnknown {
    static constexpr Guid iid{"264D4C00-A628-11D5-931D-0080C71A3226"};
};
struct IDERasterDatasetType : IUnknown {
    static constexpr Guid iid{"4A4A7C1E-7133-456B-85CF-47724861D8A3"};
};
struct IDEMosaicDatasetType : IUnknown {
    static constexpr Guid iid{"445BEC21-30AF-421A-B163-E272B2E9DAF2"};
};

// The name of a type: what lists show of the type before it is created. The object answers IName, too.
struct IGPName : IUnknown {
    static constexpr Guid iid{"17A47938-E1ED-4D82-A1D1-D274465FCBC4"};
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT put_Name(BSTR name) = 0;
    virtual HRESULT get_DisplayName(BSTR* name) = 0;
    virtual HRESULT put_DisplayName(BSTR name) = 0;
    virtual HRESULT get_Description(BSTR* text) = 0;
    virtual HRESULT put_Description(BSTR text) = 0;
    virtual HRESULT get_Category(BSTR* category) = 0;
    virtual HRESULT put_Category(BSTR category) = 0;
    virtual HRESULT get_Factory(IGPDataTypeFactory** factory) = 0;
    virtual HRESULT putref_Factory(IGPDataTypeFactory* factory) = 0;
};
struct IEnumGPName : IUnknown {
    static constexpr Guid iid{"4DAA55F1-B959-4C53-990B-A871B19BA3D6"};
    virtual HRESULT Next(IGPName** name) = 0;  // S_FALSE and null at the end
    virtual HRESULT Reset() = 0;
};
struct IGPDataTypeFactory : IUnknown {
    static constexpr Guid iid{"1AFF0D88-E9B8-4571-8DF1-217DCAF48A50"};
    virtual HRESULT get_CLSID(IUID** id) = 0;
    virtual HRESULT GetDataType(BSTR name, IGPDataType** type) = 0;  // E_FAIL when it has none of this name
    virtual HRESULT GetDataTypeName(BSTR name, IGPName** typeName) = 0;
    virtual HRESULT GetDataTypeNames(IEnumGPName** names) = 0;
};

// ---- from data to elements

struct IDERasterUtilities : IUnknown {
    static constexpr Guid iid{"0715B5C1-F163-4458-BC1B-EFFEEAA14B70"};
    virtual HRESULT FillRasterDatasetElement(IRasterDataset* dataset, IDataElement* element) = 0;
    virtual HRESULT FillRasterBandElement(IRasterBand* band, IDataElement* element) = 0;
};
// Creates and fills elements by dataset type; E_FAIL for types that it doesn't know.
struct IWorkspaceDataElementsExtension : IUnknown {
    static constexpr Guid iid{"52469F9D-77E1-459F-89D0-D400B2E2495D"};
    virtual HRESULT CreateDataElement(vexaDatasetType type, IDataElement** element) = 0;
    virtual HRESULT FillDataElement(vexaDatasetType type, IUnknown* dataset, IDataElement* element) = 0;
};

// How detailed an element is. Null options give a full description without children.
struct IDEBrowseOptions : IUnknown {
    static constexpr Guid iid{"25E52C75-56A2-4631-9CA3-2DE46103EBFB"};
    // Describes the bands of a dataset and the datasets of a workspace, too.
    virtual HRESULT get_ExpandChildren(VARIANT_BOOL* expand) = 0;
    virtual HRESULT put_ExpandChildren(VARIANT_BOOL expand) = 0;
    virtual HRESULT get_RetrieveFullProperties(VARIANT_BOOL* retrieve) = 0;  // false: no dataset is opened
    virtual HRESULT put_RetrieveFullProperties(VARIANT_BOOL retrieve) = 0;
    virtual HRESULT get_RetrieveMetadata(VARIANT_BOOL* retrieve) = 0;
    virtual HRESULT put_RetrieveMetadata(VARIANT_BOOL retrieve) = 0;
};
struct IDataElementBuilder : IUnknown {
    static constexpr Guid iid{"EEFC1AA9-004C-4BC1-AD0F-B6D767EC2ABB"};
    virtual HRESULT BuildWorkspaceElement(IWorkspace* workspace, IDEBrowseOptions* options, IDataElement** element) = 0;
    // `name` is the IDatasetName of the dataset.
    virtual HRESULT BuildDatasetElement(IWorkspace* workspace, IUnknown* name, IDEBrowseOptions* options,
                                        IDataElement** element) = 0;
    virtual HRESULT BuildDatasetElements(IWorkspace* workspace, IDEBrowseOptions* options, IArray** elements) = 0;
};
// Answered by workspaces of rasters.
struct IWorkspaceDataElements : IUnknown {
    static constexpr Guid iid{"8C205305-1F0E-4133-8419-845DE172CD7A"};
    virtual HRESULT get_WorkspaceElement(IDEBrowseOptions* options, IDataElement** element) = 0;
    virtual HRESULT get_DatasetElement(IUnknown* name, IDEBrowseOptions* options, IDataElement** element) = 0;
    virtual HRESULT get_DatasetElements(IDEBrowseOptions* options, IArray** elements) = 0;
};
struct IWorkspaceDataElements2 : IWorkspaceDataElements {
    using Base = IWorkspaceDataElements;
    static constexpr Guid iid{"94DDE7CE-AA25-4682-8290-F7DDFFEE5D98"};
};

namespace classes {
// Answers IGPValue, IGPDescribe, IDataElement, IDataElementImpl, IDEDataset4, IDEGeoDataset, IDERasterDataset2,
// IDERasterStorage, IMetadata.
inline constexpr Guid DERasterDataset{"8295BB68-F200-4CA6-803F-979952D732BD"};
// Answers IGPValue, IGPDescribe, IDataElement, IDataElementImpl, IDEDataset4, IDEGeoDataset, IDETable,
// IDERasterBand, IMetadata.
inline constexpr Guid DERasterBand{"37C63B33-C7D6-4311-91D5-9E98A2A0E39A"};
// Answers IGPValue, IGPDescribe, IDataElement, IDEDataset4, IDEGeoDataset, IDERasterDataset, IDEMosaicDataset3,
// IDEMosaicDatasetImpl, IDEMosaicDatasetGDBImpl, IGeodatabaseVersionSupportImpl, IItemPaths2, IMetadata.
inline constexpr Guid DEMosaicDataset{"F5B0862D-3E81-45F7-9C79-52236743C95D"};
// Answers IGPValue, IGPDescribe, IDataElement, IDEDataset4, IDEGeoDataset, IDETable, IDERasterCatalog, IMetadata.
inline constexpr Guid DERasterCatalog{"5E2C1F0A-93D4-4B7C-8A16-0F6B4D2E7C31"};
// Answers IGPValue, IGPDescribe, IDataElement, IDETable, IMetadata.
inline constexpr Guid DETable{"5E2C1F0B-93D4-4B7C-8A16-0F6B4D2E7C31"};
// Answers IGPValue, IGPDescribe, IDataElement, IDataElementImpl, IMetadata.
inline constexpr Guid DEWorkspace{"5E2C1F0C-93D4-4B7C-8A16-0F6B4D2E7C31"};
// Answers IGPValue, IGPDescribe, IDataElement, IDataElementImpl, IDEServerObject, IDEWMTS, IMetadata.
inline constexpr Guid DEWMTS{"60E73DCC-592E-4A32-81DE-5F9C7F1F2C3D"};
// Answers IGPValue, IGPDescribe, IDataElement, IDataElementImpl, IDEServerObject, IDEWCSCoverage, IMetadata.
inline constexpr Guid DEWCSCoverage{"54E1883E-3F44-4FC7-B588-A299B68CA9D4"};
// Answers IGPValue, IGPDescribe, IDataElement, IDataElementImpl, IDEServerObject, IDEWMSMap, IMetadata.
inline constexpr Guid DEWMSMap{"0957B24F-209D-4372-B29B-61A708249CA7"};
// Answers IGPValue, IGPDescribe, IDataElement, IDataElementImpl, IDEServerObject, IDEImageServer2, IMetadata.
inline constexpr Guid DEImageServer{"2DA8815F-1C55-4791-BA69-7856AF60F995"};
// Answers IGPDataType, IDataElementType, IGxFilterInfo, IDEDatasetType, IDEGeoDatasetType, IDERasterDatasetType.
inline constexpr Guid DERasterDatasetType{"71414275-578C-466D-B0BE-699747D0D502"};
// Answers IGPDataType, IDataElementType, IGxFilterInfo, IDEDatasetType, IDEGeoDatasetType.
inline constexpr Guid DERasterBandType{"14114930-A62A-11D5-931D-0080C71A3226"};
// Answers IGPDataType, IDataElementType, IGxFilterInfo, IDEDatasetType, IDEGeoDatasetType, IDERasterDatasetType,
// IDEMosaicDatasetType.
inline constexpr Guid DEMosaicDatasetType{"704B42CB-266C-4169-BB3E-F4CA3A3256A0"};
// Answers IGPDataType, IDataElementType, IGxFilterInfo, IDEServerObjectType, IDEWMTSType.
inline constexpr Guid DEWMTSType{"07587893-F042-4992-A155-86B42B87AEFD"};
// Answers IGPDataType, IDataElementType, IGxFilterInfo, IDEServerObjectType, IDEWCSCoverageType.
inline constexpr Guid DEWCSCoverageType{"7D78E744-3499-4124-BD1B-369965EE500C"};
// Answers IGPDataType, IDataElementType, IGxFilterInfo, IDEServerObjectType, IDEWMSMapType.
inline constexpr Guid DEWMSMapType{"3B36C081-2A17-4B08-BAB1-B88ACAE72640"};
// Answers IGPDataType, IDataElementType, IGxFilterInfo, IDEServerObjectType, IDEImageServerType.
inline constexpr Guid DEImageServerType{"50FECFEB-6E65-4D46-AAD9-66CA5E2D918E"};
// Answers IGPDataTypeFactory.
inline constexpr Guid DERasterDataTypeFactory{"F5B8BC0A-7E4A-4AB8-8671-88C43BA03BC7"};
// Answers IDERasterUtilities, IWorkspaceDataElementsExtension.
inline constexpr Guid DERasterUtilities{"DF5DAF98-6E9D-4703-81B8-F543AC47FAAF"};
// Answers IGPName, IName.
inline constexpr Guid GPName{"960CB02A-8CAF-442B-ACF7-6B6256FC19F9"};
// Answers IDataElementBuilder.
inline constexpr Guid DataElementBuilder{"33A0A35C-4DDA-431B-878A-21761C3A353D"};
// Answers IDEBrowseOptions.
inline constexpr Guid DEBrowseOptions{"0592F426-4F2C-4016-ADC7-0A84ED2E1BC0"};
// Answers IItemPathsOptions.
inline constexpr Guid ItemPathsOptions{"21A197DB-67E1-4F40-88C4-FB8518F9EF6F"};
}  // namespace classes

}  // namespace vexa
