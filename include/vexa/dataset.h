// How hosts find and manage data of any kind. A name stands for something that isn't open yet, a workspace is the
// folder or other place that holds data, and a dataset is the data itself.
#pragma once

#include <vexa/automation.h>
#include <vexa/containers.h>

namespace vexa {

// IDatasetName hands out an IEnumDatasetName, whose Next hands out an IDatasetName again, and
// IDataset and IEnumDataset refer to each other in the same way. Neither of such a pair can come
// first without a declaration; for pointers in signatures an incomplete type is enough.
struct IDataset;
struct IEnumDataset;
struct IEnumDatasetName;
struct IWorkspace;

using vexaDatasetType = int32_t;
// The constants are plain int32_t values, so the compiler accepts other integers as a type, too.
// They aren't flags and can't be combined: DatasetRaster | DatasetAny is 12 | 1 = 13, which is
// DatasetRasterBand. Zero is none of the kinds.
enum : vexaDatasetType {
    DatasetAny = 1,
    DatasetContainer = 2,  // a workspace
    DatasetFeatureClass = 5,
    DatasetTable = 10,
    DatasetRaster = 12,
    DatasetRasterBand = 13,
    DatasetMosaic = 29,
};

// As in every COM interface, the order of the methods is the layout of the table through which
// callers reach them. Inserting, removing or reordering one breaks programs that were built
// before, while the iid still tells them that nothing changed. An extension therefore needs a new
// interface with its own iid.
struct IName : IUnknown {
    static constexpr Guid iid{"4BA33331-D55F-11D1-8882-0000F877762D"};
    virtual HRESULT put_NameString(BSTR text) = 0;
    virtual HRESULT get_NameString(BSTR* text) = 0;
    // Answers a plain IUnknown, since a name can stand for different kinds of object. The caller
    // asks that for the interface it needs, and releases both.
    virtual HRESULT Open(IUnknown** object) = 0;
};

// Has no Open of its own and doesn't derive from IName. An object such as the class WorkspaceName
// answers both, so QueryInterface leads from the path set here to the call that opens it.
struct IWorkspaceName : IUnknown {
    static constexpr Guid iid{"FADD975C-E36F-11D1-AA81-00C04FA33A15"};
    virtual HRESULT get_PathName(BSTR* path) = 0;
    virtual HRESULT put_PathName(BSTR path) = 0;
    virtual HRESULT get_Type(int32_t* type) = 0;  // 0: a folder
    virtual HRESULT get_ConnectionProperties(IPropertySet** properties) = 0;
    virtual HRESULT putref_ConnectionProperties(IPropertySet* properties) = 0;
    virtual HRESULT get_BrowseName(BSTR* name) = 0;
    virtual HRESULT put_BrowseName(BSTR name) = 0;
};

// Workspace and subsets are given as names again, so a caller can walk from name to name without
// asking for an open dataset. The type can be read but not set here.
struct IDatasetName : IUnknown {
    static constexpr Guid iid{"89E75917-C287-11D1-AA77-00C04FA33A15"};
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT put_Name(BSTR name) = 0;
    virtual HRESULT get_Type(vexaDatasetType* type) = 0;
    virtual HRESULT get_Category(BSTR* category) = 0;
    virtual HRESULT put_Category(BSTR category) = 0;
    virtual HRESULT get_WorkspaceName(IWorkspaceName** name) = 0;
    virtual HRESULT putref_WorkspaceName(IWorkspaceName* name) = 0;
    virtual HRESULT get_SubsetNames(IEnumDatasetName** names) = 0;
};

// The opened counterpart of IDatasetName: subsets and workspace come as objects here, and
// get_FullName leads back to a name.
struct IDataset : IUnknown {
    static constexpr Guid iid{"2D04C042-7766-11D0-B77D-00805F7CED21"};
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_FullName(IName** name) = 0;
    virtual HRESULT get_DisplayName(BSTR* name) = 0;
    virtual HRESULT put_DisplayName(BSTR name) = 0;
    virtual HRESULT get_Type(vexaDatasetType* type) = 0;
    virtual HRESULT get_Category(BSTR* category) = 0;
    virtual HRESULT get_Subsets(IEnumDataset** subsets) = 0;
    virtual HRESULT get_Workspace(IWorkspace** workspace) = 0;
    virtual HRESULT get_PropertySet(IPropertySet** properties) = 0;
    // The answer is in `can`, while the HRESULT tells whether the question itself succeeded, so
    // callers need to look at both. VARIANT_TRUE is -1, not 1: compare with VARIANT_FALSE.
    virtual HRESULT CanCopy(VARIANT_BOOL* can) = 0;
    // CanCopy knows neither `name` nor `target`, so its yes can't vouch for this particular copy.
    // The result still has to be checked.
    virtual HRESULT Copy(BSTR name, IWorkspace* target, IDataset** copy) = 0;
    virtual HRESULT CanDelete(VARIANT_BOOL* can) = 0;
    // Concerns the data, not the COM object, whose references still have to be released
    // afterwards.
    virtual HRESULT Delete() = 0;
    virtual HRESULT CanRename(VARIANT_BOOL* can) = 0;
    virtual HRESULT Rename(BSTR name) = 0;
};

// Enumerators answer S_FALSE and null at the end.
struct IEnumDataset : IUnknown {
    static constexpr Guid iid{"2D04C044-7766-11D0-B77D-00805F7CED21"};
    // S_FALSE counts as success, so a loop that tests SUCCEEDED runs on with a null pointer.
    // Compare with S_OK instead: for two datasets the calls answer S_OK, S_OK, then S_FALSE and
    // null.
    virtual HRESULT Next(IDataset** dataset) = 0;
    // The position belongs to the enumerator, so two loops that share one take items from each
    // other.
    virtual HRESULT Reset() = 0;
};
struct IEnumDatasetName : IUnknown {
    static constexpr Guid iid{"89E75919-C287-11D1-AA77-00C04FA33A15"};
    virtual HRESULT Next(IDatasetName** name) = 0;
    virtual HRESULT Reset() = 0;
};
// Yields IName, which isn't a base of IDatasetName. Who needs the latter has to query each item
// for it.
struct IEnumName : IUnknown {
    static constexpr Guid iid{"EF237A51-CB69-11D2-9F26-00C04F6BC69E"};
    virtual HRESULT Next(IName** name) = 0;
    virtual HRESULT Reset() = 0;
};

// Opens the workspaces of one kind.
struct IWorkspaceFactory : IUnknown {
    static constexpr Guid iid{"F173FC16-D63A-11D1-AA81-00C04FA33A15"};
    virtual HRESULT OpenFromFile(BSTR path, int32_t window, IWorkspace** workspace) = 0;  // `window` is ignored; pass 0
    virtual HRESULT Open(IPropertySet* properties, int32_t window, IWorkspace** workspace) = 0;  // "DATABASE": the path
    virtual HRESULT IsWorkspace(BSTR path, VARIANT_BOOL* is) = 0;
    virtual HRESULT get_WorkspaceClassID(IUID** id) = 0;  // the class id of this factory, which identifies the kind
};

// Offers its content in two forms, as datasets or just as their names, both chosen by type.
// get_WorkspaceFactory leads back to the kind of workspace, which the factory's class id
// identifies.
struct IWorkspace : IUnknown {
    static constexpr Guid iid{"D4803EE1-79F4-11D0-97FC-0080C7F79481"};
    virtual HRESULT get_ConnectionProperties(IPropertySet** properties) = 0;
    virtual HRESULT get_WorkspaceFactory(IWorkspaceFactory** factory) = 0;
    virtual HRESULT get_Datasets(vexaDatasetType type, IEnumDataset** datasets) = 0;
    virtual HRESULT get_DatasetNames(vexaDatasetType type, IEnumDatasetName** names) = 0;
    virtual HRESULT get_PathName(BSTR* path) = 0;
    virtual HRESULT get_Type(int32_t* type) = 0;
    virtual HRESULT IsDirectory(VARIANT_BOOL* is) = 0;
    virtual HRESULT Exists(VARIANT_BOOL* exists) = 0;
    virtual HRESULT ExecuteSQL(BSTR text) = 0;
};

// Tells what a workspace can do, as properties by group and type. An unknown property is answered by S_FALSE and a
// property that isn't supported.
struct IWorkspaceProperty : IUnknown {
    static constexpr Guid iid{"7771B899-02CD-46D1-AAE1-5392B662C8D0"};
    virtual HRESULT get_PropertyValue(VARIANT* value) = 0;
    // The VARIANT is passed by value, but a string or object in it still belongs to the caller. An
    // implementation that keeps it has to make its own copy with VariantCopy.
    virtual HRESULT put_PropertyValue(VARIANT value) = 0;
    virtual HRESULT get_IsReadOnly(VARIANT_BOOL* readOnly) = 0;
    virtual HRESULT put_IsReadOnly(VARIANT_BOOL readOnly) = 0;
    virtual HRESULT get_IsSupported(VARIANT_BOOL* supported) = 0;
    virtual HRESULT put_IsSupported(VARIANT_BOOL supported) = 0;
};
struct IWorkspaceProperties : IUnknown {
    static constexpr Guid iid{"0F1B2257-E2D8-4046-B749-7FF1B058A943"};
    // Group and type identify a property only together. As S_FALSE passes for success, an unknown
    // property still yields an object: ask its get_IsSupported before using the value.
    virtual HRESULT get_Property(int32_t group, int32_t type, IWorkspaceProperty** property) = 0;
    virtual HRESULT put_Property(int32_t group, int32_t type, IWorkspaceProperty* property) = 0;
};

// Passes events on to the listeners of a workspace. Only those who fire and those who hear them know their meaning.
struct IWorkspaceEvents : IUnknown {
    static constexpr Guid iid{"DA10C1C4-09A3-11D4-9FAA-00C04F6BDF0C"};
    virtual HRESULT First(intptr_t a) = 0;
    virtual HRESULT Second(intptr_t a, intptr_t b, intptr_t c) = 0;
    virtual HRESULT Third(intptr_t a) = 0;
};
// Not derived from IWorkspaceEvents, so a listener that wants all four events has to answer both
// interfaces.
struct IWorkspaceEvents2 : IUnknown {
    static constexpr Guid iid{"AA21C2D4-12A3-D1D4-901A-80305F60DFCA"};
    virtual HRESULT Fourth(intptr_t a) = 0;
};
// The sending side: each call has the same arguments as the listener's method of that name,
// without "Fire". FireFourth can reach only listeners that answer IWorkspaceEvents2.
struct IWorkspaceEventsImpl : IUnknown {
    static constexpr Guid iid{"C8404257-0CBD-11D4-9FAC-00C04F6BDF0C"};
    virtual HRESULT FireFirst(intptr_t a) = 0;
    virtual HRESULT FireSecond(intptr_t a, intptr_t b, intptr_t c) = 0;
    virtual HRESULT FireThird(intptr_t a) = 0;
    virtual HRESULT FireFourth(intptr_t a) = 0;
};

// The connection between a workspace and its folder, managed by the workspace factory.
struct IWorkspaceConnection : IUnknown {
    static constexpr Guid iid{"588E5A0F-D09B-11D1-AA7C-00C04FA33A15"};
    // Takes no arguments, so what to connect to has to be set before, through
    // putref_ConnectionProperties.
    virtual HRESULT Connect() = 0;
    virtual HRESULT CreateAndConnect() = 0;
    virtual HRESULT Disconnect() = 0;
    virtual HRESULT get_IsConnected(VARIANT_BOOL* connected) = 0;
    virtual HRESULT IsSameConnection(IPropertySet* other, VARIANT_BOOL* same) = 0;
    virtual HRESULT putref_ConnectionProperties(IPropertySet* properties) = 0;
    virtual HRESULT putref_WorkspaceFactory(IWorkspaceFactory* factory) = 0;
    virtual HRESULT Refresh() = 0;
};

// Metadata: a property set that is kept as an XML document beside the data.
struct IMetadata : IUnknown {
    static constexpr Guid iid{"5DE04A82-24E4-11D3-A641-0008C7D3AE50"};
    virtual HRESULT get_Metadata(IPropertySet** metadata) = 0;
    virtual HRESULT put_Metadata(IPropertySet* metadata) = 0;
    virtual HRESULT Synchronize(int32_t action, int32_t value) = 0;
};
struct IMetadataEdit : IUnknown {
    static constexpr Guid iid{"97FDB978-62A4-49C5-8252-B07837B33EE9"};
    virtual HRESULT get_CanEditMetadata(VARIANT_BOOL* can) = 0;
};

// The metadata of a workspace's datasets, by dataset name.
struct IWorkspaceMetadataImpl : IUnknown {
    static constexpr Guid iid{"C2B10C03-24F7-11D3-A641-0008C7D3AE50"};
    // The methods match those of IMetadata, with type and name added to say which dataset is
    // meant, as the workspace answers for many.
    virtual HRESULT GetMetadata(vexaDatasetType type, BSTR name, IPropertySet** metadata) = 0;
    virtual HRESULT PutMetadata(vexaDatasetType type, BSTR name, IPropertySet* metadata) = 0;
    virtual HRESULT SynchronizeMetadata(vexaDatasetType type, BSTR name, int32_t action, int32_t value) = 0;
};
struct IWorkspaceMetadataEditImpl : IUnknown {
    static constexpr Guid iid{"F11621BD-38FA-4A39-A48D-53AD57E74480"};
    virtual HRESULT CanEditMetadata(vexaDatasetType type, BSTR name, VARIANT_BOOL* can) = 0;
};

struct INativeType : IUnknown {
    static constexpr Guid iid{"BDC57556-F689-4149-A526-B49DEA3F443F"};
    virtual HRESULT get_TypeID(IUID** id) = 0;
    virtual HRESULT get_Name(BSTR* name) = 0;
};
struct INativeTypeSearch : IUnknown {
    static constexpr Guid iid{"12B123E8-895D-4D2F-A7B0-C7C07CF195E0"};
    virtual HRESULT get_Searchable(VARIANT_BOOL* searchable) = 0;
};
struct INativeTypeInfo : IUnknown {
    static constexpr Guid iid{"906DB24A-F0AD-4CA5-871B-5466E54FAB80"};
    virtual HRESULT get_NativeType(INativeType** type) = 0;
};

// Gives by type and name what INativeTypeInfo gives for the object itself. Whether the type is
// searchable is a question for INativeTypeSearch, which has to be queried from the result.
struct IWorkspaceNativeTypeInfoImpl : IUnknown {
    static constexpr Guid iid{"284ACC00-8EDF-4E95-8130-CF9D00B5ADAE"};
    virtual HRESULT get_NativeType(vexaDatasetType type, BSTR name, INativeType** nativeType) = 0;
};

namespace classes {
// Answers INativeType, INativeTypeSearch.
inline constexpr Guid RasterNativeType{"385BA7AE-3491-4AA7-8A5B-83DC6B6BB059"};
// Answers IName, IWorkspaceName.
inline constexpr Guid WorkspaceName{"5A350011-E371-11D1-AA82-00C04FA33A15"};
// Answers IWorkspaceFactory.
inline constexpr Guid RasterWorkspaceFactory{"4C91D963-3390-11D2-8D25-0000F8780535"};
// Answers IPropertySet, IMetadataElements.
inline constexpr Guid MetadataPropertySet{"99F50761-C137-11D2-9F83-00C04F8ED211"};
}  // namespace classes

}  // namespace vexa
