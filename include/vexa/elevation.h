// Heights from several sources, and volumes between surfaces.
#pragma once

#include <vexa/raster_dataset.h>
#include <vexa/text_forms.h>

namespace vexa {

// Where there is no height, every GetZ below gives -9999 and answers S_FALSE.

// A surface with an offset and a factor for its heights, and a constant height for places where it
// has none. Class Elevation.
struct IElevation2 : IElevation {
    using Base = IElevation;
    static constexpr Guid iid{"E00887C1-4E46-447A-8984-FA4BF20F59B7"};
    virtual HRESULT get_Surface(IUnknown** surface) = 0;
    virtual HRESULT putref_Surface(IUnknown* surface) = 0;  // any IElevation, such as a GenericRaster
    virtual HRESULT get_ConstantZ(double* z) = 0;
    virtual HRESULT put_ConstantZ(double z) = 0;
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;
    virtual HRESULT put_Extent(IEnvelope* extent) = 0;  // copies it
    virtual HRESULT get_ZOffset(double* offset) = 0;
    virtual HRESULT put_ZOffset(double offset) = 0;
    virtual HRESULT get_ZFactor(double* factor) = 0;
    virtual HRESULT put_ZFactor(double factor) = 0;
};

// The elevation sources of a thread. GetZ chooses the finest source that covers a place, and stays with it for the
// places after that, as long as it covers them. Class ElevationManager.
struct IElevationManager : IUnknown {
    static constexpr Guid iid{"F1737364-A9CF-4F3D-AAC8-D7CFC6AD438A"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, IElevation** source) = 0;
    virtual HRESULT Add(IElevation* source) = 0;  // has to answer IGeoDataset, too
    virtual HRESULT Remove(int32_t index) = 0;
    // Finds the source that covers the whole extent and whose cell size is nearest to the given one; coarser cells
    // count as farther away than finer ones. `distance` is the difference in cell size. E_FAIL when there is none.
    virtual HRESULT FindBestSource(IEnvelope* extent, double cellWidth, double cellHeight, double* distance,
                                   IElevation** source) = 0;
    virtual HRESULT RemoveAll() = 0;
    // Whether a source covers the raster's area with about its cell size; S_FALSE: none does.
    virtual HRESULT IsCovered(IUnknown* raster, VARIANT_BOOL* covered) = 0;
    virtual HRESULT GetZ(IPoint* point, double* z) = 0;
    virtual HRESULT get_InstallFolder(BSTR* folder) = 0;       // S_FALSE: nothing is installed
    virtual HRESULT get_DefaultElevationPath(BSTR* path) = 0;  // the installed heights of the whole world
    virtual HRESULT IsDefaultElevation(BSTR path) = 0;         // S_FALSE: it is another file
};

// The reference that a surface is compared with.
enum vexaVolumeReference : int32_t {
    VolumeBoundarySurface = 1,  // interpolated from the heights of the surface around the zone
    VolumeLowestPlane = 2,      // a plane at the lowest height around the zone
    VolumeHighestPlane = 3,
    VolumeMeanPlane = 4,
    VolumeOwnBoundarySurface = 6,  // interpolated from the heights at the zone's own vertices
    VolumeOtherSurface = 7,        // in CalculateVolumes: the second surface; any other code is a plane at `height`
};

// Computes how much of a surface lies above a reference (cut) and how much is missing below it (fill, negative).
// Surfaces are paths, names, datasets or rasters; zones are polygons and envelopes. Results have the members "area",
// "cut", "fill", "cutCellCount", "fillCellCount", "minz", "maxz" and "meanz", in metres if the units of the surface's
// reference are known. Heights without a vertical reference are taken for metres, even on a map in feet. Unless both of
// two surfaces have a vertical reference, the heights of the second are taken to be in the unit of the first. Areas are
// those of the map, which may differ from those on the ground: Web Mercator enlarges them towards the poles, and in a
// reference in degrees they are square degrees. A cell size of 0 stands for the surface's own.
struct IVolumeCalculator : IUnknown {
    static constexpr Guid iid{"5D79FEFC-EE2E-400D-8394-58537FFC2530"};
    virtual HRESULT CalculateVolume(IUnknown* zone, VARIANT surface, double cellWidth, double cellHeight, double height,
                                    int32_t reference, IJSONObject** result) = 0;
    virtual HRESULT CalculateZonalVolumes(VARIANT zones, VARIANT surface, double cellWidth, double cellHeight,
                                          double height, int32_t reference, IJSONArray** results) = 0;
    // `zones` is a geometry, an array of them, a feature class or its path or name, or an array of a feature
    // class and a query filter. Results of features have their "id". The differences in height are written into
    // `output` unless it is null.
    virtual HRESULT CalculateVolumes(VARIANT surface, VARIANT zones, double cellWidth, double cellHeight, double height,
                                     int32_t reference, IRasterDataset* output, IJSONArray** results) = 0;
};

namespace classes {
// Answers IElevation2, IGeoDataset.
inline constexpr Guid Elevation{"28259ECE-937E-4952-9139-0CE38379C2EB"};
// Answers IElevationManager.
inline constexpr Guid ElevationManager{"AAF16E10-B587-4EA4-BEE1-93F67F3F429A"};
// Answers IVolumeCalculator.
inline constexpr Guid VolumeCalculator{"269908A5-902D-4A18-8CA8-8D7365D35298"};
}  // namespace classes

}  // namespace vexa
