// Colour maps of bands, and names and definitions of classes.
#pragma once

#include <vexa/automation.h>

namespace vexa {

struct IBinFunction;
struct IArray;
struct IName;
struct IRaster;
struct IRasterDataset;
struct IWorkspace;
struct ILongArray;
struct ITable;

// A colour map: one colour for each entry. An entry's pixel value is its position unless values are given.
struct IRasterColormap : IUnknown {
    static constexpr Guid iid{"7E7E6105-FA34-11D1-8D22-0000F8780535"};
    // Arrays with a number from 0 to 1 for each entry; bytes are accepted, too. An array of
    // another length starts a new map.
    virtual HRESULT get_RedValues(VARIANT* values) = 0;
    virtual HRESULT put_RedValues(VARIANT values) = 0;
    virtual HRESULT get_GreenValues(VARIANT* values) = 0;
    virtual HRESULT put_GreenValues(VARIANT values) = 0;
    virtual HRESULT get_BlueValues(VARIANT* values) = 0;
    virtual HRESULT put_BlueValues(VARIANT values) = 0;
    // An array of 32-bit numbers: red in the lowest byte, then green, blue, opacity. E_FAIL while there are no colours.
    virtual HRESULT get_Colors(VARIANT* colors) = 0;
    virtual HRESULT put_Colors(VARIANT colors) = 0;
};
struct IRasterColormap2 : IRasterColormap {
    using Base = IRasterColormap;
    static constexpr Guid iid{"A4D0D354-B981-4088-9384-2F82A19783A6"};
    // `value` itself, as an integer, when no entry has it.
    virtual HRESULT ValueToIndex(double value, int32_t* position) = 0;
    virtual HRESULT SetFromTable(ITable* table) = 0;  // takes the values of column "Value"; S_FALSE without a table
    // Arrays indexed by pixel value, which begin at the first value of GetValueRange. Values without an entry have 0.
    virtual HRESULT get_ColorsByValue(VARIANT* colors) = 0;
    virtual HRESULT get_RedValuesByValue(VARIANT* values) = 0;
    virtual HRESULT get_GreenValuesByValue(VARIANT* values) = 0;
    virtual HRESULT get_BlueValuesByValue(VARIANT* values) = 0;
    virtual HRESULT get_BinFunction(IBinFunction** function) = 0;  // null: there is none
};
struct IRasterColormap3 : IRasterColormap2 {
    using Base = IRasterColormap2;
    static constexpr Guid iid{"0EAD5A24-A135-46EE-ACC2-2CB6181F1C2B"};
    // Text lines of value, red, green and blue. Tables of 256 colours (".act") can be imported, too.
    virtual HRESULT ImportFromFile(BSTR path) = 0;
    virtual HRESULT ExportToFile(BSTR path) = 0;
    // An array of 32-bit integers; the smallest integer marks an entry without a value.
    virtual HRESULT get_Values(VARIANT* values) = 0;
    virtual HRESULT put_Values(VARIANT values) = 0;
    virtual HRESULT GetValueRange(int32_t* first, int32_t* last) = 0;
};
struct IRasterColormap4 : IRasterColormap3 {
    using Base = IRasterColormap3;
    static constexpr Guid iid{"706F687A-AE96-416F-AEEB-BD234BBB7DC9"};
    virtual HRESULT ImportFromString(BSTR text) = 0;  // "1 0 0 255;2 255 255 255"
    virtual HRESULT get_Size(int32_t* size) = 0;
};

// Names of classes, which are numbered from 0.
struct IRasterClassNames : IUnknown {
    static constexpr Guid iid{"A1F03E11-E88A-11D2-8EF1-00609770AD52"};
    virtual HRESULT Init(int32_t count) = 0;  // clears all names
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT put_Name(int32_t index, BSTR name) = 0;
    virtual HRESULT get_Name(int32_t index, BSTR* name) = 0;  // S_FALSE: there is no such class
    virtual HRESULT ClassOf(double value, int32_t* index) = 0;
    virtual HRESULT get_Names(VARIANT* names) = 0;  // points to the object's own array: valid until the next Init
};

struct IRasterColormapImpl : IUnknown {
    static constexpr Guid iid{"D56B9ACF-18BE-445B-B7A3-C1F803DFF53C"};
    virtual HRESULT get_ValueArray(ILongArray** values) = 0;
    virtual HRESULT IsEqual(IRasterColormap* other, VARIANT_BOOL* equal) = 0;  // S_FALSE: it isn't
    virtual HRESULT get_Labels(IRasterClassNames** labels) = 0;
    virtual HRESULT putref_Labels(IRasterClassNames* labels) = 0;
    // Takes colours like ["red", "#00FF0080", [7, 0, 0, 255]], or an object with such "colors", "values" and "labels".
    virtual HRESULT FromJSONColorList(IUnknown* json) = 0;
    virtual HRESULT get_HasValues(VARIANT_BOOL* has) = 0;
};

// The colour map stored in a band's file.
struct IRasterBandColormap : IUnknown {
    static constexpr Guid iid{"9D6C37EE-982A-4D99-8BA1-4EBDD6D772F8"};
    virtual HRESULT HasColormap(VARIANT_BOOL* has) = 0;
    virtual HRESULT get_Colormap(IRasterColormap** colormap) = 0;
    virtual HRESULT AlterColormap(IRasterColormap* colormap) = 0;  // null removes it
};

// Recodes pixels from one colour map to another.
struct IColormapFilter : IUnknown {
    static constexpr Guid iid{"09D1A037-40EF-42B0-85A6-96C0F4641F19"};
    // Colours that the target lacks are added to it as long as its values stay below `valueCount`; the remaining ones
    // are replaced by the nearest of its colours. 0 or less: as many values as colour maps can have.
    virtual HRESULT Init(IRasterColormap* target, IRasterColormap* source, int32_t valueCount) = 0;
};

// Converts rasters of one band with a colour map into rasters with red, green and blue bands, and back. Inputs are
// datasets or rasters. Saved datasets are given by name.
struct IRasterColormapToRGBConversion : IUnknown {
    static constexpr Guid iid{"2B37ACD6-314F-420B-A2E7-CA85465488FE"};
    virtual HRESULT ConvertFromRGB(IUnknown* input, IWorkspace* workspace, BSTR name, BSTR format, IName** saved) = 0;
    virtual HRESULT ConvertFromRGBEx(IUnknown* input, IWorkspace* workspace, BSTR name, BSTR format, IName** saved) = 0;
    virtual HRESULT ConvertToRGBDataset(IUnknown* input, IWorkspace* workspace, BSTR name, BSTR format,
                                        IName** saved) = 0;
    virtual HRESULT ConvertToRGB(IRasterDataset* dataset, IRaster** raster) = 0;  // computed while it is read
};

// One class of a classification, with the statistics of its samples: an IStatsHistogram for each band.
struct IClassDefinition : IUnknown {
    static constexpr Guid iid{"751613BB-EAA4-4E27-9BE8-F158C016B848"};
    virtual HRESULT get_Value(int32_t* value) = 0;
    virtual HRESULT put_Value(int32_t value) = 0;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT put_Name(BSTR name) = 0;
    virtual HRESULT get_Object(IUnknown** object) = 0;  // anything that the caller attaches
    virtual HRESULT putref_Object(IUnknown* object) = 0;
    virtual HRESULT get_Statistics(IArray** statistics) = 0;
    virtual HRESULT putref_Statistics(IArray* statistics) = 0;
};
// All definitions have to describe the same number of bands as the first one.
struct IClassDefinitions : IUnknown {
    static constexpr Guid iid{"0383EB93-2B8E-41E6-8D15-EC0C11E1976F"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Item(int32_t index, IClassDefinition** definition) = 0;
    virtual HRESULT Add(IClassDefinition* definition) = 0;
    virtual HRESULT put_Item(int32_t index, IClassDefinition* definition) = 0;
    virtual HRESULT Insert(int32_t index, IClassDefinition* definition) = 0;  // negative: at the end
    virtual HRESULT Remove(int32_t index) = 0;
    virtual HRESULT RemoveAll() = 0;
    virtual HRESULT GetSignatures(BSTR* text) = 0;  // means and covariances of each class with two samples or more
};

namespace classes {
// Answers IRasterColormap4, IRasterColormapImpl, ICIMPersistStream.
inline constexpr Guid RasterColormap{"92195722-5732-11D2-AAAD-00C04FA375FB"};
// Answers IRasterClassNames.
inline constexpr Guid RasterClassNames{"EBFE248E-1409-4DA9-B1B1-6434D0F47149"};
// Answers IColormapFilter, IPixelFilter.
inline constexpr Guid ColormapFilter{"F4F73571-4B44-47F3-94FC-E0C81F8BAC8B"};
// Answers IRasterColormapToRGBConversion.
inline constexpr Guid RasterColormapToRGBConverter{"D0A4F887-3497-45E9-925D-C417B7EB6690"};
// Answers IClassDefinition.
inline constexpr Guid ClassDefinition{"F82570BD-F716-4A91-94CE-382E27741BC4"};
// Answers IClassDefinitions.
inline constexpr Guid ClassDefinitions{"C99800B2-4200-4AFF-AD69-A1D3AEAA4469"};
}  // namespace classes

}  // namespace vexa
