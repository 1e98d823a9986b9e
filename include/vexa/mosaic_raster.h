// Mosaics: many rasters read as one. A mosaic takes rasters of any grid and reference; where several have a pixel, its
// operator decides. What callers don't set follows from the members: the reference and cell size of the first, the
// extent of all, the smallest pixel type that holds all of their values.
//
//     const auto mosaic = create<IRaster>(classes::MosaicRaster);
//     const auto members = mosaic.query<IRasterCollection>();
//     for (const auto& raster : rasters) check(members->Append(raster.get()));
//
// The members can also come from a catalog, which is any table with a raster field:
//
//     check(mosaic.query<IMosaicRaster>()->putref_Catalog(table.get()));
#pragma once

#include <vexa/containers.h>
#include <vexa/geometry.h>
#include <vexa/multidimensional.h>
#include <vexa/raster.h>

namespace vexa {

struct IFields;
struct IJSONObject;

using rstMosaicOperatorType = int32_t;
enum : rstMosaicOperatorType {
    MosaicFirst = 1,
    MosaicLast = 2,
    MosaicMin = 3,
    MosaicMax = 4,
    MosaicMean = 5,
    MosaicBlend = 6,  // each raster's weight rises from its edges inwards
    MosaicSum = 7,
    MosaicCustom = 64,  // an operator set by putref_MosaicOperator
};

// Combines two pixels. `pixel` is the result so far, and is changed; `value` is the pixel of the next raster. It is
// called only where both are valid. x and y are positions in the block that is being read. Copies of a mosaic share its
// operator, which is called by one thread at a time.
struct IMosaicOperator : IUnknown {
    static constexpr Guid iid{"7D94E2C9-CD9A-41A6-BB5B-64EF0E7F784D"};
    virtual HRESULT get_Properties(IPropertySet** properties) = 0;
    virtual HRESULT put_Properties(IPropertySet* properties) = 0;
    virtual HRESULT Init(int32_t planes, int32_t width, int32_t height) = 0;  // called before each block
    virtual HRESULT put_Plane(int32_t plane) = 0;                             // counts from 0
    virtual HRESULT Combine(int32_t x, int32_t y, int32_t value, int32_t* pixel) = 0;
};
struct IMosaicOperator2 : IUnknown {
    static constexpr Guid iid{"54C7EC1D-AFE2-40EC-87CD-8136364EEAD6"};
    virtual HRESULT CombineDouble(int32_t x, int32_t y, double value, double* pixel) = 0;
};
// Called before the pixels of each raster, for each plane.
struct IMosaicOperator3 : IUnknown {
    static constexpr Guid iid{"7A7D028C-C5D4-450C-9460-8AD92008C235"};
    virtual HRESULT BeginSource(int32_t x, int32_t y, IPixelBlock* source, IPixelBlock* destination) = 0;
};

// An operator that blends each raster into those before it. Its seams run along the raster's footprint, which is set
// before the first plane. Without a footprint they run where other rasters continue beside it.
struct IBlendMosaicker : IUnknown {
    static constexpr Guid iid{"50082893-79A5-4217-9356-4DB6DA6F6365"};
    virtual HRESULT SetFootprint(int32_t width, int32_t height, IEnvelope* area, IGeometry* footprint) = 0;
    virtual HRESULT get_BlendWidth(int32_t* width) = 0;  // in pixels
    virtual HRESULT put_BlendWidth(int32_t width) = 0;
    virtual HRESULT get_Value(int32_t* value) = 0;  // stored, but has no effect
    virtual HRESULT put_Value(int32_t value) = 0;
};

// The members of a mosaic, in the order in which they overlay each other. Rasters that can be cloned are copied, so
// later changes to the caller's raster don't reach the mosaic.
struct IRasterCollection : IUnknown {
    static constexpr Guid iid{"BD52F6E3-FC16-4C2C-9472-94CABF907FD0"};
    virtual HRESULT get_RasterCount(int32_t* count) = 0;
    virtual HRESULT Insert(int32_t index, IRaster* raster) = 0;  // -1: at the end
    virtual HRESULT Append(IRaster* raster) = 0;
    virtual HRESULT Remove(int32_t index) = 0;
    // Finds this very object; S_FALSE and -1: it is no member.
    virtual HRESULT Find(IRaster* raster, int32_t* index) = 0;
    virtual HRESULT get_Raster(int32_t index, IRaster** raster) = 0;  // S_FALSE: there is no such member
    virtual HRESULT putref_Raster(int32_t index, IRaster* raster) = 0;
    virtual HRESULT Empty() = 0;  // keeps the grid
    // For a catalog: reads it again, and lists here only the members that touch the area; null: all. Pixels are read
    // from all members in any case.
    virtual HRESULT Prepare(IEnvelope* area) = 0;
};

// Properties that follow from the members answer E_PENDING while there is no member.
//
// With a catalog, the rows that the where clause selects are the members, in the order of a field. They are
// read when the mosaic is first used, and each image is opened when its pixels are needed. Such a mosaic
// can't be cloned or stored.
struct IMosaicRaster : IUnknown {
    static constexpr Guid iid{"6CCD314B-1153-42B5-A5F1-AA56E070159C"};
    virtual HRESULT get_Catalog(IUnknown** catalog) = 0;  // S_FALSE: there is none
    virtual HRESULT putref_Catalog(IUnknown* catalog) = 0;
    virtual HRESULT get_WhereClause(BSTR* clause) = 0;
    virtual HRESULT put_WhereClause(BSTR clause) = 0;
    virtual HRESULT get_OrderByField(BSTR* field) = 0;
    virtual HRESULT put_OrderByField(BSTR field) = 0;
    virtual HRESULT get_Ascending(VARIANT_BOOL* ascending) = 0;
    virtual HRESULT put_Ascending(VARIANT_BOOL ascending) = 0;
    virtual HRESULT get_MosaicOperatorType(rstMosaicOperatorType* type) = 0;
    virtual HRESULT put_MosaicOperatorType(rstMosaicOperatorType type) = 0;
    virtual HRESULT get_MosaicOperator(IMosaicOperator** mosaicOperator) = 0;
    virtual HRESULT putref_MosaicOperator(IMosaicOperator* mosaicOperator) = 0;
    // The colour map of the mosaic. 0: none; 1: that of the first raster that has one; 2: of the last; 3: a common one,
    // to which all pixels are recoded. Any other number is stored, and treated as 1.
    virtual HRESULT get_ColormapMode(int32_t* mode) = 0;
    virtual HRESULT put_ColormapMode(int32_t mode) = 0;
    virtual HRESULT get_Colormap(IRasterColormap** colormap) = 0;
    virtual HRESULT putref_Colormap(IRasterColormap* colormap) = 0;
};

// A host's rasters by their ids, which a mosaic reads like those of a table.
struct IMosaicItems : IUnknown {
    static constexpr Guid iid{"C41B0E6A-5D27-4F8E-9A33-7B1E2C60D9F4"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_ID(int32_t index, int32_t* id) = 0;
    virtual HRESULT GetItem(int32_t id, IRasterDataset** dataset) = 0;
    virtual HRESULT GetFootprint(int32_t id, IGeometry** footprint) = 0;
};

struct IMosaicRaster2 : IUnknown {
    static constexpr Guid iid{"77D428CF-3F55-497D-BD5C-9FB7B2D708A9"};
    virtual HRESULT get_ItemSource(IUnknown** source) = 0;
    virtual HRESULT putref_ItemSource(IUnknown* source) = 0;  // an IMosaicItems, which replaces the catalog
    // Derives the cell size from the members: 1: the smallest; 2: the largest; 3: their mean.
    // The upper left corner stays.
    virtual HRESULT DeriveCellSize(int32_t rule) = 0;
};

// How a mosaic blends, and the footprints of its members.
struct IMosaicRasterImpl : IUnknown {
    static constexpr Guid iid{"E47D7D22-E953-4549-AEF4-22367E7E5E92"};
    virtual HRESULT AddFootprint(IGeometry* footprint) = 0;  // of the first member without one; it may be added later
    virtual HRESULT get_BlendWidth(double* width) = 0;
    virtual HRESULT put_BlendWidth(double width) = 0;
    virtual HRESULT get_BlendWidthUnit(int32_t* unit) = 0;  // 1: pixels; 2: units of the map
    virtual HRESULT put_BlendWidthUnit(int32_t unit) = 0;
    // Replaces the members by rasters, datasets or their names. Attributes are lists with a value for each
    // member, under any names. Numbers and times ("StdTime") are dimensions along which the members lie.
    // "Variable" names what they show.
    virtual HRESULT InitFromArguments(IArray* rasters, IPropertySet* attributes) = 0;
    virtual HRESULT Reserved() = 0;
    // Takes the same from a JSON object like this:
    // {"rasters": ["a.tif", "b.tif"], "Variable": "temp", "StdTime": ["2024-01-01", "2024-01-02"]}
    virtual HRESULT InitFromJSON(IJSONObject* object) = 0;
};

// Presents a mosaic as a small catalog of its members, whose ids count from 1. The fields are "Raster" and the
// attributes that InitFromArguments was given.
struct IImageCatalog : IUnknown {
    static constexpr Guid iid{"8606C338-6DB1-416F-A561-C4727177D4B3"};
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_CatalogKind(int32_t* kind) = 0;  // 1
    virtual HRESULT get_WhereClause(BSTR* clause) = 0;   // that of IMosaicRaster
    virtual HRESULT put_WhereClause(BSTR clause) = 0;
    virtual HRESULT Reserved1() { return E_NOTIMPL; }
    virtual HRESULT Reserved2() { return E_NOTIMPL; }
    // Gives a rstMosaicOperatorType, or the operator that was set.
    virtual HRESULT get_MosaicOperatorValue(VARIANT* value) = 0;
    virtual HRESULT put_MosaicOperatorValue(VARIANT value) = 0;  // S_FALSE, with nothing changed, for any other value
    virtual HRESULT get_CatalogExtent(IGeometry** extent) = 0;
    // Describes the members as slices of a variable. `dimensions` lists attributes ("StdTime, Depth"; empty: those that
    // the attribute "Dimensions" names), `variableKey` is the attribute with the variable's name (empty: "Variable").
    // S_FALSE and null: there is nothing but the members' ids.
    virtual HRESULT BuildMultidimensionalInfo(BSTR variableKey, BSTR dimensions, IMultidimensionalInfo** info) = 0;
    virtual HRESULT get_Fields(IFields** fields) = 0;
    virtual HRESULT GetItemProperties(int32_t id, IPropertySet** properties) = 0;
    virtual HRESULT get_SliceCount(int32_t* count) = 0;
    virtual HRESULT get_ItemIDs(ILongArray** ids) = 0;
    // Values of the first `count` members; 0: of all.
    virtual HRESULT GetColumnValues(BSTR field, int32_t count, IVariantArray** values) = 0;
    virtual HRESULT GetItemDataset(int32_t id, VARIANT* dataset) = 0;
    virtual HRESULT Reserved3() { return E_NOTIMPL; }
};

namespace classes {
// Answers IRasterCollection, IMosaicRaster, IMosaicRaster2, IMosaicRasterImpl, IImageCatalog,
// IMultidimensionalRaster2, IRaster, IRaster2, IRasterProps, IRasterImpl, IGeoDataset2, ISaveAs2, ISaveAsImpl,
// IPixelOperation.
inline constexpr Guid MosaicRaster{"1375C45E-1F1E-4687-A62F-13EA270772C5"};
// Answers IMosaicOperator, IMosaicOperator2.
inline constexpr Guid MeanMosaicker{"8B65A2E0-EFB3-4E14-8B82-7499331B691A"};
// Answers IMosaicOperator, IMosaicOperator2, IMosaicOperator3, IBlendMosaicker.
inline constexpr Guid BlendMosaicker{"E94B7EFB-45F9-4C1E-B9B2-AC31588733BA"};
}  // namespace classes

}  // namespace vexa
