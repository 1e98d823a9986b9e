// Tables of rows, with or without geometries: workspaces that hold them, filters that select rows, and
// cursors that read and write rows.
#pragma once

#include <vexa/containers.h>
#include <vexa/geometry.h>

namespace vexa {

enum vexaFieldType : int32_t {
    FieldSmallInteger = 0,
    FieldInteger = 1,
    FieldSingle = 2,
    FieldDouble = 3,
    FieldString = 4,
    FieldDate = 5,
    FieldOID = 6,
    FieldGeometry = 7,
    FieldBlob = 8,
    FieldRaster = 9,
    FieldGUID = 10,
    FieldBigInteger = 13,
};

// Describes a field of geometries.
struct IGeometryDef : IUnknown {
    static constexpr Guid iid{"439A0D51-3915-11D1-9CA7-0000F8780619"};
    virtual HRESULT get_GeometryType(vexaGeometryType* type) = 0;
    virtual HRESULT put_GeometryType(vexaGeometryType type) = 0;
    virtual HRESULT get_HasZ(VARIANT_BOOL* hasZ) = 0;
    virtual HRESULT put_HasZ(VARIANT_BOOL hasZ) = 0;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
    virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;
};

// Where the rasters of a raster field are stored.
struct IRasterFieldDef : IUnknown {
    static constexpr Guid iid{"E7841A16-32CF-4E95-8530-0D778D3D25B2"};
    virtual HRESULT get_IsStoredWithRow(VARIANT_BOOL* stored) = 0;
};

struct IField : IUnknown {
    static constexpr Guid iid{"FCB01CB3-9F0B-11D0-BEC7-00805F7C4268"};
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_AliasName(BSTR* name) = 0;  // the name unless another was given
    virtual HRESULT get_Type(vexaFieldType* type) = 0;
    virtual HRESULT get_Length(int32_t* length) = 0;  // of texts; 0: any length
    virtual HRESULT get_IsNullable(VARIANT_BOOL* nullable) = 0;
    virtual HRESULT get_GeometryDef(IGeometryDef** definition) = 0;   // null unless it is a field of geometries
    virtual HRESULT get_DefaultValue(VARIANT* value) = 0;             // the value that new rows begin with
    virtual HRESULT get_RasterDef(IRasterFieldDef** definition) = 0;  // null unless it is a field of rasters
};
struct IFieldEdit : IField {
    using Base = IField;
    static constexpr Guid iid{"300AA631-B207-11D0-BECA-00805F7C4268"};
    virtual HRESULT put_Name(BSTR name) = 0;
    virtual HRESULT put_AliasName(BSTR name) = 0;
    virtual HRESULT put_Type(vexaFieldType type) = 0;
    virtual HRESULT put_Length(int32_t length) = 0;
    virtual HRESULT put_IsNullable(VARIANT_BOOL nullable) = 0;
    virtual HRESULT putref_GeometryDef(IGeometryDef* definition) = 0;
    virtual HRESULT put_DefaultValue(VARIANT value) = 0;
};

struct IFields : IUnknown {
    static constexpr Guid iid{"6B2072E3-23F7-11D1-89D8-006097AFF44E"};
    virtual HRESULT get_FieldCount(int32_t* count) = 0;
    virtual HRESULT get_Field(int32_t index, IField** field) = 0;
    virtual HRESULT FindField(BSTR name, int32_t* index) = 0;  // -1 when there is none; letter case doesn't matter
    virtual HRESULT FindFieldByAliasName(BSTR name, int32_t* index) = 0;  // -1 when there is none
};
struct IFieldsEdit : IFields {
    using Base = IFields;
    static constexpr Guid iid{"6B2072E4-23F7-11D1-89D8-006097AFF44E"};
    virtual HRESULT AddField(IField* field) = 0;  // keeps this object, not a copy
};

struct ITable;

// A row. Field 0 is the id; the geometry follows if there is one, then the others. The value of a blob is a BlobStream,
// that of a geometry an IGeometry, that of a raster a RasterValue. Fields without a value are empty.
struct IRow : IUnknown {
    static constexpr Guid iid{"FCB01CB4-9F0B-11D0-BEC7-00805F7C4268"};
    virtual HRESULT get_Value(int32_t field, VARIANT* value) = 0;
    virtual HRESULT put_Value(int32_t field, VARIANT value) = 0;
    virtual HRESULT get_Fields(IFields** fields) = 0;
    virtual HRESULT get_OID(int64_t* id) = 0;  // 0: not stored yet
    virtual HRESULT get_Table(ITable** table) = 0;
    virtual HRESULT Store() = 0;
    virtual HRESULT Delete() = 0;
};
struct IFeature : IRow {
    using Base = IRow;
    static constexpr Guid iid{"D4803EE9-79F4-11D0-97FC-0080C7F79481"};
    virtual HRESULT get_Shape(IGeometry** shape) = 0;
    virtual HRESULT putref_Shape(IGeometry* shape) = 0;  // projected into the table's reference
};
// Only the values of a row. All rows answer this and IRow.
struct IRowBuffer : IUnknown {
    static constexpr Guid iid{"93684651-1A83-11D1-8802-0000F877762D"};
    virtual HRESULT get_Value(int32_t field, VARIANT* value) = 0;
    virtual HRESULT put_Value(int32_t field, VARIANT value) = 0;
    virtual HRESULT get_Fields(IFields** fields) = 0;
};
struct IRow64 : IRowBuffer {
    using Base = IRowBuffer;
    static constexpr Guid iid{"48007814-923C-4BD3-ABAD-4C2D38A6D562"};
    virtual HRESULT get_OID(int64_t* id) = 0;
};

// Reads and writes rows one by one. Row objects are reused: one that the caller releases before the next NextRow may
// come back with new values.
struct ICursor : IUnknown {
    static constexpr Guid iid{"D4803EE7-79F4-11D0-97FC-0080C7F79481"};
    virtual HRESULT FindField(BSTR name, int32_t* index) = 0;
    virtual HRESULT get_Fields(IFields** fields) = 0;
    virtual HRESULT NextRow(IRow** row) = 0;  // S_FALSE and null at the end; failures have other codes
    virtual HRESULT UpdateRow(IRow* row) = 0;
    virtual HRESULT DeleteRow() = 0;  // the row that NextRow gave last
    virtual HRESULT InsertRow(IRow* row, int64_t* id) = 0;
    virtual HRESULT Flush() = 0;  // makes sure that all changes are stored
};

// A cursor over rows with geometries. All cursors answer this and ICursor.
struct IFeatureCursor : IUnknown {
    static constexpr Guid iid{"D4803EF8-79F4-11D0-97FC-0080C7F79481"};
    virtual HRESULT FindField(BSTR name, int32_t* index) = 0;
    virtual HRESULT get_Fields(IFields** fields) = 0;
    virtual HRESULT NextFeature(IFeature** feature) = 0;
    virtual HRESULT UpdateFeature(IFeature* feature) = 0;
    virtual HRESULT DeleteFeature() = 0;
    virtual HRESULT InsertFeature(IFeature* feature, int64_t* id) = 0;
    virtual HRESULT Flush() = 0;
};

// Selects rows. Changing a filter doesn't affect cursors that were created with it.
struct IQueryFilter : IUnknown {
    static constexpr Guid iid{"FDFEBD93-ED75-11D0-9A95-080009EC734B"};
    virtual HRESULT get_SubFields(BSTR* names) = 0;
    virtual HRESULT put_SubFields(BSTR names) = 0;  // "NAME, HEIGHT": a search reads only these; "*": all
    virtual HRESULT get_WhereClause(BSTR* clause) = 0;
    virtual HRESULT put_WhereClause(BSTR clause) = 0;  // over the table's own fields: KIND = 3 AND NAME LIKE 'A%'
    // The reference in which a search returns the geometries; null: their own.
    virtual HRESULT get_OutputSpatialReference(BSTR field, ISpatialReference** reference) = 0;
    virtual HRESULT putref_OutputSpatialReference(BSTR field, ISpatialReference* reference) = 0;
};
struct IQueryFilterDefinition : IUnknown {
    static constexpr Guid iid{"90F3C7CA-30D5-454B-AB33-FB869991EDFE"};
    virtual HRESULT get_PostfixClause(BSTR* clause) = 0;
    virtual HRESULT put_PostfixClause(BSTR clause) = 0;  // "ORDER BY NAME DESC"
};
struct IFIDSet;
struct IIDFilter : IUnknown {
    static constexpr Guid iid{"4430BBBE-47B7-11D4-9F52-00C04F79927C"};
    virtual HRESULT get_FIDSet(IFIDSet** ids) = 0;
    virtual HRESULT putref_FIDSet(IFIDSet* ids) = 0;  // only rows with these ids; null: all
};

enum vexaSpatialRelation : int32_t {
    SpatialNone = 0,
    SpatialIntersects = 1,
    SpatialEnvelopeIntersects = 2,
    SpatialIndexIntersects = 3,
    SpatialTouches = 4,
    SpatialOverlaps = 5,
    SpatialCrosses = 6,
    SpatialWithin = 7,
    SpatialContains = 8,
    SpatialRelation = 9,  // by SpatialRelDescription
};
struct ISpatialFilter : IQueryFilter {
    using Base = IQueryFilter;
    static constexpr Guid iid{"FDFEBD94-ED75-11D0-9A95-080009EC734B"};
    virtual HRESULT get_Geometry(IGeometry** shape) = 0;
    virtual HRESULT putref_Geometry(IGeometry* shape) = 0;
    virtual HRESULT get_SpatialRel(vexaSpatialRelation* relation) = 0;  // of the filter's shape to the row's
    virtual HRESULT put_SpatialRel(vexaSpatialRelation relation) = 0;
    // A DE-9IM pattern of nine characters, for SpatialRelation.
    virtual HRESULT get_SpatialRelDescription(BSTR* matrix) = 0;
    virtual HRESULT put_SpatialRelDescription(BSTR matrix) = 0;
};

// A set of row ids, in rising order.
struct IFIDSet : IUnknown {
    static constexpr Guid iid{"D79BDAF1-CAA8-11D2-B2BE-0000F878229E"};
    virtual HRESULT Add(int64_t id) = 0;
    virtual HRESULT AddList(VARIANT ids) = 0;  // an array of whole numbers
    virtual HRESULT Remove(int64_t id) = 0;
    virtual HRESULT Find(int64_t id, VARIANT_BOOL* found) = 0;
    virtual HRESULT get_Count(int64_t* count) = 0;
    virtual HRESULT Next(int64_t* id) = 0;  // S_FALSE at the end
    virtual HRESULT Reset() = 0;
    virtual HRESULT SetEmpty() = 0;
};
struct IFIDSetOperations : IUnknown {
    static constexpr Guid iid{"ED3C0C61-0C11-49E1-9D71-F3D2CAFF085F"};
    virtual HRESULT Union(IFIDSet* other, IFIDSet** result) = 0;
    virtual HRESULT Intersect(IFIDSet* other, IFIDSet** result) = 0;
    virtual HRESULT Difference(IFIDSet* other, IFIDSet** result) = 0;  // ids that only this set has
};

// A selection of a table's rows.
struct ISelectionSet : IUnknown {
    static constexpr Guid iid{"F7AD47D1-D55E-11D1-8882-0000F877762D"};
    virtual HRESULT get_Target(ITable** table) = 0;
    virtual HRESULT get_Count(int64_t* count) = 0;
    virtual HRESULT get_IDs(IFIDSet** ids) = 0;  // the selection's own set: adding an id selects the row
    virtual HRESULT Search(IQueryFilter* filter, ICursor** cursor) = 0;
    virtual HRESULT Select(IQueryFilter* filter, ISelectionSet** selection) = 0;
};
struct ISelectionSet2 : ISelectionSet {  // adds no operations
    using Base = ISelectionSet;
    static constexpr Guid iid{"098AF83F-8390-11D4-9FD1-00C04F6BDF0C"};
};
struct ISelectionSetInit : IUnknown {
    static constexpr Guid iid{"F87875E1-D8B4-11D1-89EA-006097AFF44E"};
    virtual HRESULT Init(ITable* table, IQueryFilter* filter) = 0;
};

// The fields of a table. All tables answer this and ITable.
struct IClass : IUnknown {
    static constexpr Guid iid{"1AFCDB32-AC09-11D2-8A1E-006097AFF44E"};
    virtual HRESULT FindField(BSTR name, int32_t* index) = 0;
    virtual HRESULT get_Fields(IFields** fields) = 0;
    virtual HRESULT get_OIDFieldName(BSTR* name) = 0;
    virtual HRESULT AddField(IField* field) = 0;
    virtual HRESULT AddIndex(BSTR field) = 0;
};
struct IObjectClass : IClass {
    using Base = IClass;
    static constexpr Guid iid{"1AFCDB31-AC09-11D2-8A1E-006097AFF44E"};
};

// A table. A null filter selects all rows.
struct ITable : IUnknown {
    static constexpr Guid iid{"FCB01CB5-9F0B-11D0-BEC7-00805F7C4268"};
    virtual HRESULT FindField(BSTR name, int32_t* index) = 0;
    virtual HRESULT get_Fields(IFields** fields) = 0;
    virtual HRESULT get_OIDFieldName(BSTR* name) = 0;
    virtual HRESULT AddField(IField* field) = 0;
    virtual HRESULT AddIndex(BSTR field) = 0;
    virtual HRESULT CreateRowBuffer(IRow** row) = 0;
    virtual HRESULT GetRow(int64_t id, IRow** row) = 0;
    virtual HRESULT GetRows(VARIANT ids, ICursor** cursor) = 0;
    virtual HRESULT RowCount(IQueryFilter* filter, int64_t* count) = 0;
    virtual HRESULT Search(IQueryFilter* filter, ICursor** cursor) = 0;
    virtual HRESULT Update(IQueryFilter* filter, ICursor** cursor) = 0;  // the cursor can change and delete rows
    virtual HRESULT Insert(ICursor** cursor) = 0;
    // `values` is a row buffer; only fields that were put into it change.
    virtual HRESULT UpdateSearchedRows(IQueryFilter* filter, IRow* values) = 0;
    virtual HRESULT DeleteSearchedRows(IQueryFilter* filter) = 0;
    virtual HRESULT Select(IQueryFilter* filter, ISelectionSet** selection) = 0;
};
struct IFeatureClass : ITable {
    using Base = ITable;
    static constexpr Guid iid{"D4803EE6-79F4-11D0-97FC-0080C7F79481"};
    virtual HRESULT get_ShapeType(vexaGeometryType* type) = 0;
    virtual HRESULT get_ShapeFieldName(BSTR* name) = 0;
};

// A workspace that holds tables. Changes between StartTransaction and CommitTransaction are stored together or not at
// all. Folders have no transactions (E_NOTIMPL).
struct IFeatureWorkspace : IUnknown {
    static constexpr Guid iid{"D9CAB491-3F69-11D1-B095-0000F8780820"};
    virtual HRESULT OpenTable(BSTR name, ITable** table) = 0;
    // A field of geometries makes it a feature class.
    virtual HRESULT CreateTable(BSTR name, IFields* fields, ITable** table) = 0;
    virtual HRESULT DeleteTable(BSTR name) = 0;
    virtual HRESULT StartTransaction() = 0;
    virtual HRESULT CommitTransaction() = 0;
    virtual HRESULT AbortTransaction() = 0;
};
struct ITableWorkspaceFactory : IUnknown {
    static constexpr Guid iid{"F0A95170-96A8-48DF-BC60-DA9C5638E1C8"};
    // Opens a GeoPackage by its path, and creates it if there is none and `create` is true. A folder is a workspace of
    // shapefiles and dBASE files. An empty path opens a workspace in memory. The workspace answers IWorkspace, too.
    virtual HRESULT Open(BSTR path, VARIANT_BOOL create, IFeatureWorkspace** workspace) = 0;
};

// An independent table in memory that can be stored and passed on as one object.
struct IRecordSet : IUnknown {
    static constexpr Guid iid{"4510A65B-ACD1-4046-B8B0-10F9D0DA673F"};
    virtual HRESULT get_Fields(IFields** fields) = 0;
    virtual HRESULT get_Cursor(ICursor** cursor) = 0;  // over all rows
    virtual HRESULT get_Table(ITable** table) = 0;     // E_PENDING until there are fields
};
struct IRecordSetInit : IUnknown {
    static constexpr Guid iid{"40D32697-0B40-4023-8D73-20E004B5377B"};
    virtual HRESULT CreateTable(IFields* fields) = 0;                         // drops what was there
    virtual HRESULT SetSourceTable(ITable* table, IQueryFilter* filter) = 0;  // copies the rows
};

// Checks the fields planned for a table, and corrects what a workspace can't store.
struct IWorkspace;
struct IFieldChecker : IUnknown {
    static constexpr Guid iid{"7370629B-3E8F-11D2-AAE0-00C04FA33C20"};
    virtual HRESULT putref_Workspace(IWorkspace* workspace) = 0;
    // Gives the fields with names that are present, unique and short enough. `errors` lists what
    // had to change; it may be null.
    virtual HRESULT Validate(IFields* fields, IStringArray** errors, IFields** correctedFields) = 0;
};

// Compares two values of a field for sorting: `result` is negative, 0 or positive. Only after 0
// the next field is compared.
struct ITableSortCallBack : IUnknown {
    static constexpr Guid iid{"341943F3-9450-11D2-A087-0000F8775BF9"};
    virtual HRESULT Compare(VARIANT a, VARIANT b, int32_t field, int32_t fieldPlace, int32_t* result) = 0;
};
struct ITableSort : IUnknown {
    static constexpr Guid iid{"2D0F935E-32F5-11D2-A06F-0000F8775BF9"};
    virtual HRESULT putref_Table(ITable* table) = 0;
    virtual HRESULT putref_QueryFilter(IQueryFilter* filter) = 0;
    virtual HRESULT put_Fields(BSTR names) = 0;  // "NAME, HEIGHT"
    virtual HRESULT put_Ascending(BSTR field, VARIANT_BOOL ascending) = 0;
    virtual HRESULT putref_Compare(ITableSortCallBack* callBack) = 0;
    virtual HRESULT Sort() = 0;
    virtual HRESULT get_Rows(ICursor** rows) = 0;
};

namespace classes {
// Answers IGeometryDef.
inline constexpr Guid GeometryDef{"439A0D52-3915-11D1-9CA7-0000F8780619"};
// Answers IFieldEdit.
inline constexpr Guid Field{"F94F7534-9FDF-11D0-BEC7-00805F7C4268"};
// Answers IFieldChecker.
inline constexpr Guid FieldChecker{"84CF806B-3E95-11D2-AAE0-00C04FA33C20"};
// Answers IFieldsEdit.
inline constexpr Guid Fields{"F94F7535-9FDF-11D0-BEC7-00805F7C4268"};
// Answers IQueryFilter, IQueryFilterDefinition, IIDFilter.
inline constexpr Guid QueryFilter{"FDFEBD95-ED75-11D0-9A95-080009EC734B"};
// Answers IQueryFilterDefinition, IIDFilter, ISpatialFilter.
inline constexpr Guid SpatialFilter{"FDFEBD96-ED75-11D0-9A95-080009EC734B"};
// Answers IFIDSet, IFIDSetOperations.
inline constexpr Guid FIDSet{"D79BDAF0-CAA8-11D2-B2BE-0000F878229E"};
// Answers ISelectionSet2, ISelectionSetInit.
inline constexpr Guid SelectionSet{"DA8B5B26-8BBD-41E8-A4AC-54C980F56119"};
// Answers IRecordSet, IRecordSetInit.
inline constexpr Guid RecordSet{"B517E8C7-6EC0-46E0-80BB-D61ED691C5CE"};
// Answers ITableSort.
inline constexpr Guid TableSort{"2D0F935D-32F5-11D2-A06F-0000F8775BF9"};
// Answers IName, IDatasetName.
inline constexpr Guid TableName{"1D1D0580-39BB-4ADE-B647-BC33302692AA"};
// Answers ITableWorkspaceFactory, IWorkspaceFactory.
inline constexpr Guid TableWorkspaceFactory{"C00E846D-3870-4815-9230-97C7BAAA05AC"};  // opens all kinds
// Answers IWorkspaceFactory.
inline constexpr Guid PackageWorkspaceFactory{"71FE75F0-EA0C-4406-873E-B7D53748AE7E"};  // opens GeoPackages
// Answers IWorkspaceFactory.
inline constexpr Guid ShapefileWorkspaceFactory{"A06ADB96-D95C-11D1-AA81-00C04FA33A15"};  // opens folders
}  // namespace classes

}  // namespace vexa
