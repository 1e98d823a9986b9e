// Ways to walk over rasters, to read them at other sizes, and to convert and resample pixel blocks.
#pragma once

#include <vexa/raster.h>
#include <vexa/raster_dataset.h>

namespace vexa {

// The order in which a PixelBlockCursor walks.
using vexaRasterScanModeEnum = int32_t;
enum : vexaRasterScanModeEnum {
    ScanRows = 0,     // left to right, then down
    ScanColumns = 1,  // down, then left to right
};

struct IPixelBlockCursor : IUnknown {
    static constexpr Guid iid{"54DFC56A-BC14-46AC-A815-07DEA8CB9CFB"};
    virtual HRESULT InitByRawPixels(IRawPixels* pixels, int32_t blockWidth, int32_t blockHeight) = 0;
    virtual HRESULT InitByRaster(IRaster* raster) = 0;
    virtual HRESULT UpdateBlockSize(int32_t width, int32_t height) = 0;  // applies to the blocks that follow
    virtual HRESULT QueryState(int32_t* blockWidth, int32_t* blockHeight) = 0;
    // Set it before the first Next: a later change starts again from the first block.
    virtual HRESULT put_ScanMode(vexaRasterScanModeEnum mode) = 0;
    virtual HRESULT Next(int32_t* left, int32_t* top, int32_t* width, int32_t* height, IPixelBlock** block) = 0;
};

// Divides the extent of a tiled source into its tiles. The host implements ITilingSource, which the cursor calls.
struct ITilingSource : IUnknown {
    static constexpr Guid iid{"3E51F7D3-61A5-4E6B-8E0B-6C7A5B1D90F2"};
    virtual HRESULT get_TileWidth(int32_t* cells) = 0;
    virtual HRESULT get_TileHeight(int32_t* cells) = 0;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;
    virtual HRESULT get_CellSize(IPnt** size) = 0;
};
struct ITileCursor : IUnknown {
    static constexpr Guid iid{"B2B15E20-1119-4F48-A1C7-84D1E0ED0AEB"};
    virtual HRESULT Init(ITilingSource* source, int32_t keepCellSize, IEnvelope* extent) = 0;
    virtual HRESULT Next(IEnvelope** tile) = 0;  // S_FALSE at the end
    virtual HRESULT get_TileWidth(int32_t* cells) = 0;
    virtual HRESULT get_TileHeight(int32_t* cells) = 0;
};

struct IRasterCursorImpl : IUnknown {
    static constexpr Guid iid{"50F2A12B-B334-489C-88C4-65338C4E00DD"};
    virtual HRESULT Init(IRaster* raster, IPnt* blockSize) = 0;
    virtual HRESULT InitEx(IRaster* raster, IPnt* blockSize, int32_t column, int32_t row, int32_t width,
                           int32_t height) = 0;
    virtual HRESULT get_TrimBlocks(VARIANT_BOOL* trim) = 0;
    virtual HRESULT put_TrimBlocks(VARIANT_BOOL trim) = 0;
};

// Keeps a limited number of objects by number; when it is full, the one stored longest ago is dropped.
struct ICache : IUnknown {
    static constexpr Guid iid{"856FF101-1591-4B9D-BB6A-85BCF0617B79"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Capacity(int32_t* capacity) = 0;
    virtual HRESULT put_Capacity(int32_t capacity) = 0;
    virtual HRESULT Add(int32_t key, IUnknown* object) = 0;
    virtual HRESULT Lookup(int32_t key, IUnknown** object) = 0;
    virtual HRESULT AdvanceClock() = 0;
    virtual HRESULT Clear() = 0;
};

// Reads a raster at pyramid levels. A level's cells are 2^level times the raster's, or as the dataset's own levels say.
struct IPixelReader : IUnknown {
    static constexpr Guid iid{"8A3B7C7C-4ACE-4628-8C24-F67834FA2577"};
    virtual HRESULT get_PixelType(rstPixelType* type) = 0;
    virtual HRESULT get_BandCount(int32_t* count) = 0;
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;
    virtual HRESULT get_CellSize(IPnt** size) = 0;
    virtual HRESULT get_MaxLevel(int32_t* level) = 0;
    virtual HRESULT get_MinLevel(int32_t* level) = 0;
    virtual HRESULT get_Level(int32_t* level) = 0;
    virtual HRESULT put_Level(int32_t level) = 0;
    virtual HRESULT Read(IPnt* topLeft, IPixelBlock* block) = 0;
    virtual HRESULT FindLevel(double cellWidth, double cellHeight, int32_t* level) = 0;
    virtual HRESULT QueryLevelCellSize(int32_t level, double* cellWidth, double* cellHeight) = 0;
};
struct IPixelReader2 : IPixelReader {
    using Base = IPixelReader;
    static constexpr Guid iid{"E0F724C5-5ABE-4A4D-8916-702CDA40EAA8"};
    virtual HRESULT SelectLevel(double cellWidth, double cellHeight, int32_t hint, int32_t* level) = 0;
};
struct ISimplePixelReader : IPixelReader {
    using Base = IPixelReader;
    static constexpr Guid iid{"6D4BE802-E5D0-4DAD-B022-B58366952794"};
    virtual HRESULT put_PixelType(rstPixelType type) = 0;
    virtual HRESULT put_BandCount(int32_t count) = 0;
    virtual HRESULT put_Extent(IEnvelope* extent) = 0;
    virtual HRESULT put_CellSize(IPnt* size) = 0;
    virtual HRESULT put_MaxLevel(int32_t level) = 0;
    virtual HRESULT put_MinLevel(int32_t level) = 0;
    virtual HRESULT putref_ReadSource(IRaster* source) = 0;  // is read when there is no raster
    virtual HRESULT putref_Raster(IRaster* raster) = 0;
};

// The pyramid levels of a dataset whose cell size doesn't simply double from level to level. Class RasterLODInfos.
struct IRasterLODInfos : IUnknown {
    static constexpr Guid iid{"2EE0F992-E4CB-429D-B663-7A12213B0CD1"};
    virtual HRESULT get_LevelCount(int32_t* count) = 0;
    virtual HRESULT GetLevel(double cellWidth, double cellHeight, int32_t* level) = 0;  // GetLevelEx with mode 0
    virtual HRESULT GetResolution(int32_t level, double* cellWidth, double* cellHeight) = 0;
    // Chooses between the two levels around a cell size. Modes 0 and 2 take the finer one unless the
    // coarser one hardly differs from the wanted size; 1 and 4 take the nearer; 3 takes the coarser one
    // unless the finer one hardly differs.
    virtual HRESULT GetLevelEx(double cellWidth, double cellHeight, int32_t mode, int32_t* level) = 0;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
    virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;
    // Converts the cell sizes into another reference.
    virtual HRESULT Project(ISpatialReference* target, IEnvelope* extent) = 0;
};
struct IRasterLODInfos2 : IRasterLODInfos {
    using Base = IRasterLODInfos;
    static constexpr Guid iid{"85BC9BC4-A306-45CF-A2EF-2C9603D7B13D"};
};
struct IRasterLODInfos3 : IRasterLODInfos2 {
    using Base = IRasterLODInfos2;
    static constexpr Guid iid{"B30FB91C-0F5F-47A5-B5E2-2F2CDBCB5331"};
};
// Gives the resolutions of levels that an IRasterLODInfos doesn't list.
struct ILevelProvider : IUnknown {
    virtual HRESULT Reserved() = 0;
    virtual HRESULT GetResolution(int32_t level, double* resolution) = 0;
    virtual HRESULT Reserved2() = 0;
    virtual HRESULT GetLevel(double resolution, int32_t mode, int32_t* level) = 0;
};
struct IRasterLODInfosImpl : IUnknown {
    static constexpr Guid iid{"1C89A62D-C2BD-436F-95F5-627DCE972C07"};
    virtual HRESULT put_FixedLevel(int32_t level) = 0;  // the answer to all requests, unless it is negative
    virtual HRESULT ClearFixedLevel() = 0;
    virtual HRESULT put_DPI(double dpi) = 0;         // screen resolution for which the cell sizes hold
    virtual HRESULT put_RequestDPI(double dpi) = 0;  // screen resolution of those who ask; cell sizes are scaled by it
    virtual HRESULT put_SingleLevel(VARIANT_BOOL single) = 0;
    virtual HRESULT putref_LevelProvider(ILevelProvider* provider) = 0;
    virtual HRESULT put_CellSizeX(double size) = 0;
    virtual HRESULT put_CellSizeY(double size) = 0;
    virtual HRESULT put_MaxLevel(int32_t level) = 0;
    virtual HRESULT put_FirstLevel(int32_t level) = 0;
    virtual HRESULT put_ResolutionsX(SAFEARRAY* sizes) = 0;  // one for each level, from the first on
    virtual HRESULT put_ResolutionsY(SAFEARRAY* sizes) = 0;
    virtual HRESULT get_DPI(double* dpi) = 0;
    virtual HRESULT AddLevel(int32_t level, double resolution) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
    virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;
    virtual HRESULT Project(ISpatialReference* target, IEnvelope* extent) = 0;
};

struct IPixelConverter : IUnknown {
    static constexpr Guid iid{"8050B99F-C33C-4830-9471-46A5D25836CF"};
    virtual HRESULT CanConvert(rstPixelType from, rstPixelType to, VARIANT_BOOL* can) = 0;
    // Converts the first plane; S_FALSE when there is no conversion between these types.
    virtual HRESULT Convert(IPixelBlock* source, IPixelBlock* target) = 0;
};
struct IPyramidPixelConverter : IPixelConverter {
    using Base = IPixelConverter;
    static constexpr Guid iid{"644D8072-6663-43EB-B93B-D6C7DF71579E"};
};
struct IRGB32PixelConverter : IPixelConverter {
    using Base = IPixelConverter;
    static constexpr Guid iid{"4290BD49-4FBE-48BC-B58F-7379749A9BC0"};
    virtual HRESULT Reserved() = 0;
    virtual HRESULT put_Colormap(SAFEARRAY** colors) = 0;
    virtual HRESULT SetValueRange(int32_t first, int32_t last) = 0;
    virtual HRESULT GetValueRange(int32_t* first, int32_t* last) = 0;
};

// Fills a region of the target with the source's pixels at given map positions.
struct IPixelResampler : IUnknown {
    static constexpr Guid iid{"25C98A24-1331-49A0-BCF2-4F5155E1E016"};
    virtual HRESULT get_SupportsLinearScaling(VARIANT_BOOL* supports) = 0;
    // How `points` is laid out. True: column c takes its x from pair c, row r its y from pair r. False: there is a pair
    // for each pixel, row by row.
    virtual HRESULT get_LinearScaling(VARIANT_BOOL* linear) = 0;
    virtual HRESULT put_LinearScaling(VARIANT_BOOL linear) = 0;
    virtual HRESULT get_KernelSize(int32_t* pixels) = 0;
    virtual HRESULT get_PrefersFinerLevel(VARIANT_BOOL* prefers) = 0;
    // `x`, `y`: the upper left corner of the source; `dx`, `dy`: its cell size. Target pixels outside
    // the source stay unchanged.
    virtual HRESULT Resample(int32_t column, int32_t row, int32_t columns, int32_t rows, double* points, double x,
                             double y, double dx, double dy, IPixelBlock* source, IPixelBlock* target) = 0;
};
struct IPixelResampler2 : IUnknown {
    static constexpr Guid iid{"D6EBCF23-3C98-40D2-B4BF-86149D348115"};
    virtual HRESULT get_ResamplingMethod(rstResamplingTypes* method) = 0;
    virtual HRESULT put_ResamplingMethod(rstResamplingTypes method) = 0;
};
struct ISimplePixelResampler : IPixelResampler {
    using Base = IPixelResampler;
    static constexpr Guid iid{"DDB8B2BA-A3E9-40CD-8D69-1F720A4C8E7B"};
    virtual HRESULT get_ResamplingMethod(rstResamplingTypes* method) = 0;
    virtual HRESULT put_ResamplingMethod(rstResamplingTypes method) = 0;
    virtual HRESULT get_CubicParameter(double* a) = 0;
    virtual HRESULT put_CubicParameter(double a) = 0;
    virtual HRESULT put_MajorityWindowSize(int32_t pixels) = 0;
};
struct IRGB32PixelResampler : IPixelResampler {
    using Base = IPixelResampler;
    static constexpr Guid iid{"7B45924F-D423-446A-BC51-2338DD853E23"};
    virtual HRESULT get_ResamplingMethod(rstResamplingTypes* method) = 0;
    virtual HRESULT put_ResamplingMethod(rstResamplingTypes method) = 0;
    virtual HRESULT get_FillColor(VARIANT* color) = 0;
    virtual HRESULT put_FillColor(VARIANT color) = 0;  // the colour of invalid pixels, as VT_UI4
};

namespace classes {
// Answers IPixelBlockCursor.
inline constexpr Guid PixelBlockCursor{"A0DC85B9-FB40-4839-B4FB-AA0EA4FB4229"};
// Answers ITileCursor.
inline constexpr Guid TileCursor{"400AF419-0108-44C3-955A-C72E988A791C"};
// Answers IMemoizer.
inline constexpr Guid RasterObjectCache{"A8805EE5-2694-40D8-8008-01935DF017D9"};
// Answers ICache.
inline constexpr Guid TinyCache{"B2A440CB-91E9-40FF-A142-CC46824B4647"};
// Answers IRasterLODInfos3, IRasterLODInfosImpl.
inline constexpr Guid RasterLODInfos{"94731FD9-83E6-43A6-908F-AD3592A9A9A0"};
// Answers IPixelReader2, ISimplePixelReader.
inline constexpr Guid SimplePixelReader{"E7B8A209-1EA3-426E-83F7-77740A000E24"};
// Answers IPyramidPixelConverter.
inline constexpr Guid PyramidPixelConverter{"0753BA49-C44A-4821-B2E9-D5082336AC37"};
// Answers IRGB32PixelConverter.
inline constexpr Guid RGB32PixelConverter{"E355A292-5B45-4B06-99C2-4E636423541B"};
// Answers IRGB32PixelResampler.
inline constexpr Guid RGB32PixelResampler{"FE5D7778-565C-449E-A194-1A35432CC156"};
// Answers IPixelResampler2, IRGB32PixelResampler.
inline constexpr Guid RGB32PixelResampler2{"152B9A5E-9FA8-4C00-A538-82E309E5B48A"};
// Answers IPixelResampler2, ISimplePixelResampler.
inline constexpr Guid SimplePixelResampler{"461E899B-F634-4BE1-A45B-DC62A3E71B4B"};
}  // namespace classes

}  // namespace vexa
