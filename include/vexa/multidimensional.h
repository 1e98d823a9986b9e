// Rasters that consist of slices, one for each place along dimensions such as time or depth. A raster
// describes its slices (IMultidimensionalInfo) and shows those that are selected
// (IMultidimensionalDefinition). All slices have the same grid.
//
//     const auto raster = create<IRasterBandCollection>(classes::GenericRaster);  // datasets' own can't select slices
//     check(raster->AppendBands(ocean.query<IRasterBandCollection>().get()));     // `ocean` is "ocean.nc/temp"
//     const auto month = create<IDimensionFilter>(classes::DimensionFilter);
//     check(month->put_DimensionName(Bstr("time")));        // the file's own name; in mosaics it is "StdTime"
//     check(month->putref_Values(from.get(), to.get()));    // lists of equal length
//     const auto shown = create<IMultidimensionalDefinition>(classes::MultidimensionalDefinition);
//     check(shown->Add(month.get()));
//     check(raster.query<IMultidimensionalRaster>()->putref_MultidimensionalDefinition(shown.get()));
//
// A file may hold several variables. "ocean.nc" opens the one with the most cells; IWorkspaceImpl2::get_NamesIn of the
// folder lists all (raster_dataset.h). Pixels are the numbers in the file. If it packs its values, the true ones are
// number * "scale_factor" + "add_offset", two texts that IRasterKeyProperties::GetBandProperty gives (raster.h).
// Times are days since 1899-12-30. In a pixel block for several slices, each pixel holds one value for each slice; a
// slice without data has the NoData value there.
#pragma once

#include <vexa/containers.h>
#include <vexa/geometry.h>

namespace vexa {

struct IPixelBlock;
struct IRaster;

// Selects values of one dimension.
struct IDimensionFilter : IUnknown {
    static constexpr Guid iid{"30E433E7-F5B1-4595-93FC-E3A3A16E1889"};
    virtual HRESULT get_VariableName(BSTR* name) = 0;  // empty: any variable
    virtual HRESULT put_VariableName(BSTR name) = 0;
    virtual HRESULT get_DimensionName(BSTR* name) = 0;  // empty: the variable as a whole
    virtual HRESULT put_DimensionName(BSTR name) = 0;
    // Ranges of values, both ends included. Without ranges all values are selected.
    virtual HRESULT get_Values(IDoubleArray** from, IDoubleArray** to) = 0;
    virtual HRESULT putref_Values(IDoubleArray* from, IDoubleArray* to) = 0;  // null `to`: exactly the values in `from`
};

// Selects slices: each dimension that the filters name must have one of the values given for it.
struct IMultidimensionalDefinition : IUnknown {
    static constexpr Guid iid{"2576990B-04EA-436F-93FE-F301AD80CF76"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    // The filter itself; S_FALSE: there is no such filter.
    virtual HRESULT get_Filter(int32_t index, IDimensionFilter** filter) = 0;
    virtual HRESULT Add(IDimensionFilter* filter) = 0;
    // With the property "ReverseOrderSlices" enumerations begin at the end.
    virtual HRESULT get_Properties(IPropertySet** properties) = 0;
};
struct ISliceDefinition : IUnknown {
    static constexpr Guid iid{"472DD2CD-C4E8-48E9-90A2-FBCC22BEC75C"};
    virtual HRESULT get_SliceIndex(int32_t* index) = 0;  // -1 unless this stands for one slice of a raster
    virtual HRESULT put_SliceIndex(int32_t index) = 0;
    virtual HRESULT get_VariableName(BSTR* name) = 0;  // of the first filter
};

// The order in which the pixels of several slices are read.
enum vexaSliceLayout : int32_t {
    SliceAfterSlice = 1,
    SlicesTogether = 2,  // all slices of one place, then those of the next place
};

struct IMultidimensionalInfo : IUnknown {
    static constexpr Guid iid{"583C9454-50F0-4DEF-BAD5-C9B39ADD39D2"};
    virtual HRESULT get_Variables(IStringArray** names) = 0;
    virtual HRESULT GetDimensions(BSTR variable, IStringArray** names) = 0;  // S_FALSE: there is no such variable
    // Each value once, in rising order.
    virtual HRESULT GetValues(BSTR dimension, BSTR variable, IDoubleArray** values) = 0;
};
struct ISliceQuery : IUnknown {
    static constexpr Guid iid{"CA498124-469B-4BE1-9E25-1A78BE553F78"};
    virtual HRESULT get_SliceCount(int32_t* count) = 0;
    // `order` "*": rising, with the last dimension changing fastest; "*reverse*": the opposite.
    virtual HRESULT GetSlices(BSTR order, IArray** definitions) = 0;
    virtual HRESULT Filter(IMultidimensionalDefinition* definition, IMultidimensionalInfo** chosen) = 0;
    virtual HRESULT get_Layout(int32_t* layout) = 0;  // of vexaSliceLayout
};

// Answered by datasets that may have slices.
struct IMultidimensionalDataset : IUnknown {
    static constexpr Guid iid{"54CEA947-0DA1-4EFD-AE5A-119E15AF7DB4"};
    virtual HRESULT Reserved1() { return E_NOTIMPL; }
    virtual HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** info) = 0;  // S_FALSE and null: there are none
    virtual HRESULT get_IsMultidimensional(VARIANT_BOOL* is) = 0;
};
// Answered by the description of a raster (IRasterInfo).
struct IMultidimensionalRasterInfo : IUnknown {
    static constexpr Guid iid{"DB36E6A7-50F4-46F6-B87F-D2754698F391"};
    virtual HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** info) = 0;
};

struct IEnumRaster : IUnknown {
    static constexpr Guid iid{"FE75D32B-DAF5-465A-BF74-7CB46ED73A6F"};
    virtual HRESULT Next(IRaster** raster) = 0;  // S_FALSE and null at the end
    virtual HRESULT Reset() = 0;
};
struct IMultidimensionalRaster;
// Enumerates the slices of a raster as rasters of their own.
struct IEnumRaster2 : IEnumRaster {
    using Base = IEnumRaster;
    static constexpr Guid iid{"F0600C72-3980-4E95-9AD0-D6C02B747C37"};
    virtual HRESULT get_Raster(IMultidimensionalRaster** raster) = 0;
    virtual HRESULT Init(IMultidimensionalRaster* raster) = 0;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT GetRemaining(IArray** rasters) = 0;  // S_FALSE and null at the end
};

struct IMultidimensionalRaster : IUnknown {
    static constexpr Guid iid{"C36CB5B7-ECEE-429A-9856-56513B04DC06"};
    // S_FALSE: all slices are shown.
    virtual HRESULT get_MultidimensionalDefinition(IMultidimensionalDefinition** definition) = 0;
    virtual HRESULT putref_MultidimensionalDefinition(IMultidimensionalDefinition* definition) = 0;
    virtual HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** info) = 0;  // only of the slices that are shown
    virtual HRESULT get_Rasters(IEnumRaster** rasters) = 0;
    virtual HRESULT CreateRasters(IArray** rasters) = 0;
};
struct IMultidimensionalRaster2 : IMultidimensionalRaster {
    using Base = IMultidimensionalRaster;
    static constexpr Guid iid{"C733AA49-C849-40FC-9054-9E6D0BB02CB0"};
    virtual HRESULT get_RasterCount(int32_t* count) = 0;
    virtual HRESULT get_Layout(int32_t* layout) = 0;  // a vexaSliceLayout; S_FALSE and 0: there are no dimensions
    virtual HRESULT CreatePixelBlock(int32_t width, int32_t height, int32_t count, IPixelBlock** block) = 0;
    virtual HRESULT get_IgnoreMultidimensionalRules(VARIANT_BOOL* ignore) = 0;  // stored, but has no effect
    virtual HRESULT put_IgnoreMultidimensionalRules(VARIANT_BOOL ignore) = 0;
    virtual HRESULT get_IsMultidimensional(VARIANT_BOOL* is) = 0;
    virtual HRESULT get_Variables(IStringArray** names) = 0;
    virtual HRESULT get_Slice(int32_t index, IMultidimensionalDefinition** slice) = 0;
};

// A location with an id and a distance, and its place along other dimensions. The object is the
// geometry of the location, too.
struct IMultidimensionalGeometry : IUnknown {
    static constexpr Guid iid{"6C12F476-0B3F-41F4-B0C7-9D77012CC9E4"};
    virtual HRESULT get_ID(int32_t* id) = 0;
    virtual HRESULT put_ID(int32_t id) = 0;
    virtual HRESULT get_Location(IGeometry** location) = 0;
    virtual HRESULT putref_Location(IGeometry* location) = 0;
    virtual HRESULT get_MultidimensionalDefinition(IMultidimensionalDefinition** definition) = 0;
    virtual HRESULT putref_MultidimensionalDefinition(IMultidimensionalDefinition* definition) = 0;
    virtual HRESULT get_Distance(double* distance) = 0;
    virtual HRESULT put_Distance(double distance) = 0;
};

namespace classes {
// Answers IDimensionFilter.
inline constexpr Guid DimensionFilter{"6877A80A-99A5-4A57-9398-06EB8FCD5A5D"};
// Answers IMultidimensionalDefinition, ISliceDefinition.
inline constexpr Guid MultidimensionalDefinition{"27AEBDC9-D676-4015-8F2C-424F54B47B58"};
// Answers IMultidimensionalInfo, ISliceQuery.
inline constexpr Guid MultidimensionalInfo{"6CFDCC77-373A-4A99-8E5B-14AC99D71692"};
// Answers IEnumRaster2.
inline constexpr Guid EnumRaster{"F6903353-D391-42C7-99C4-7195560249A0"};
// Answers IMultidimensionalGeometry, IGeometry.
inline constexpr Guid MultidimensionalGeometry{"ABBE1875-C6B8-4C79-9F24-97BD3842E958"};
}  // namespace classes

}  // namespace vexa
