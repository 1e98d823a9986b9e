// Heights from many sources, and the volumes between surfaces.
#pragma once

#include <vexa/raster_dataset.h>
#include <vexa/text_forms.h>

namespace vexa {

// The height where there is none: -9999. Every GetZ below then answers S_FALSE.

// Adjusts the heights of a surface, and has one of its own where the surface has none. Class Elevation.
struct IElevation2 : IElevation {
    using Base = IElevation;
    static constexpr Guid iid{"E00887C1-4E46-447A-8984-FA4BF20F59B7"};
    virtual HRESULT get_Surface(IUnknown** surface) = 0;
    virtual HRESULT putref_Surface(IUnknown* surface) = 0;  // anything that answers IElevation, a GenericRaster for one
    virtual HRESULT get_ConstantZ(double* z) = 0;
    virtual HRESULT put_ConstantZ(double z) = 0;
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;
    virtual HRESULT put_Extent(IEnvelope* extent) = 0;  // a copy is kept
    virtual HRESULT get_ZOffset(double* offset) = 0;
    virtual HRESULT put_ZOffset(double offset) = 0;
    virtual HRESULT get_ZFactor(double* factor) = 0;
    virtual HRESULT put_ZFactor(double factor) = 0;
};

// The elevation sources of a thread; a height comes from the finest one that covers the place. Class ElevationManager.
struct IElevationManager : IUnknown {
    static constexpr Guid iid{"F1737364-A9CF-4F3D-AAC8-D7CFC6AD438A"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, IElevation** source) = 0;
    virtual HRESULT Add(IElevation* source) = 0;  // one that answers IGeoDataset, too
    virtual HRESULT Remove(int32_t index) = 0;
    // The source over the whole extent whose cells are nearest to this size; finer ones count as nearer than coarser ones.
    // `distance` tells how far they are from it. E_FAIL when there is none.
    virtual HRESULT FindBestSource(IEnvelope* extent, double cellWidth, double cellHeight, double* distance,
                                   IElevation** source) = 0;
    virtual HRESULT RemoveAll() = 0;
    // Whether a source has heights for the raster's area in about its cell size; S_FALSE when not.
    virtual HRESULT IsCovered(IUnknown* raster, VARIANT_BOOL* covered) = 0;
    virtual HRESULT GetZ(IPoint* point, double* z) = 0;
    virtual HRESULT get_InstallFolder(BSTR* folder) = 0;       // S_FALSE when nothing is installed
    virtual HRESULT get_DefaultElevationPath(BSTR* path) = 0;  // of the heights of the whole world that come with it
    virtual HRESULT IsDefaultElevation(BSTR path) = 0;         // S_FALSE when it is another file
};

// With what a surface is compared.
enum vexaVolumeReference : int32_t {
    VolumeBoundarySurface = 1,  // through the heights of the surface around the zone
    VolumeLowestPlane = 2,      // at the lowest of those heights
    VolumeHighestPlane = 3,
    VolumeMeanPlane = 4,
    VolumeOwnBoundarySurface = 6,  // through the zone's own heights
    VolumeOtherSurface = 7,  // in CalculateVolumes: the second surface; any other code is a plane at the height given
};

// How much of a surface lies above its reference (cut) and how much is missing below it (fill, below 0). Surfaces are
// paths, names, datasets or rasters; zones are polygons and envelopes. Results have the members "area", "cut", "fill",
// "cutCellCount", "fillCellCount", "minz", "maxz" and "meanz", in metres where the reference of the surface tells its
// units. Cell sizes of 0 take the surface's own.
struct IVolumeCalculator : IUnknown {
    static constexpr Guid iid{"5D79FEFC-EE2E-400D-8394-58537FFC2530"};
    virtual HRESULT CalculateVolume(IUnknown* zone, VARIANT surface, double cellWidth, double cellHeight, double height,
                                    int32_t reference, IJSONObject** result) = 0;
    virtual HRESULT CalculateZonalVolumes(VARIANT zones, VARIANT surface, double cellWidth, double cellHeight,
                                          double height, int32_t reference, IJSONArray** results) = 0;
    // Zones: a geometry, an array of them, a feature class or its path or name, or an array of a feature class and a query
    // filter; their results have the "id" of the feature. The differences are written into `output` unless it is null.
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
