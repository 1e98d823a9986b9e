// Mosaic datasets: catalogs of images, each stored in one GeoPackage that other programs read, too.
//
//     const auto city = create<IMosaicDataset>(classes::MosaicDataset);
//     check(city.query<IMosaicDatasetEdit>()->Create(Bstr("City.qmd"), reference));
//     check(city.query<IMosaicDatasetEdit>()->AddItems(images, cancel, refused.out(), reasons.out()));
//
// The catalog is a feature class like others, with a row for each image: Shape is its footprint, LowPS and HighPS are its
// finest and its coarsest cell size, MinPS and MaxPS the cell sizes at which it shows.
#pragma once

#include <vexa/raster_dataset.h>
#include <vexa/table.h>
#include <vexa/track_cancel.h>

namespace vexa {

// It is a raster dataset, too, which shows all images that aren't set aside as one; workspaces open it by its file. Its
// tables belong to the thread that opened it: another opens the file anew.
struct IMosaicDataset : IUnknown {
    static constexpr Guid iid{"73B65B1D-3314-444D-A1E1-64BAE578DF7A"};
    virtual HRESULT Open(BSTR path) = 0;
    virtual HRESULT get_Catalog(IFeatureClass** catalog) = 0;
    virtual HRESULT get_StereoTable(ITable** pairs) = 0;     // images that make stereo pairs
    virtual HRESULT get_Boundary(IGeometry** boundary) = 0;  // the area of all images that aren't set aside
};

struct IMosaicDatasetEdit : IUnknown {
    static constexpr Guid iid{"0D9B7C52-6E1F-4B83-A7D4-5C2E91F0384B"};
    virtual HRESULT Create(BSTR path, ISpatialReference* reference) = 0;  // and opens it; E_FAIL when the file exists
    // Images that can't be opened, or lie nowhere in the map, are told with the reasons; all others are added. Both lists
    // may be null. When the caller cancels, none is added.
    virtual HRESULT AddItems(IStringArray* images, ITrackCancel* cancel, IStringArray** refused,
                             IStringArray** reasons) = 0;
    // For images that were moved: folders as they were, and in the same order as they are now. The longest that fits
    // counts. All images follow or none.
    virtual HRESULT ReplaceFolders(IStringArray* from, IStringArray* to, ITrackCancel* cancel) = 0;
};

// Answered by every table with a field of rasters.
struct IRasterCatalog : IUnknown {
    static constexpr Guid iid{"BA56286B-9344-4E5C-8EEE-119583764885"};
    virtual HRESULT get_RasterFieldName(BSTR* name) = 0;
    virtual HRESULT get_RasterFieldIndex(int32_t* index) = 0;
    virtual HRESULT GetRasterDataset(int64_t id, IRasterDataset** dataset) = 0;
};
// Answered by the rows of such a table. Both give S_FALSE and null when the row has no raster.
struct IRasterCatalogItem : IUnknown {
    static constexpr Guid iid{"6E0577D2-8FE5-44D6-B18C-222687A19025"};
    virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;
};

// The value of a field of rasters.
struct IRasterValue : IUnknown {
    static constexpr Guid iid{"6B2D0243-7100-4E3F-AA02-5EC12DAF6980"};
    virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;
};

namespace classes {
inline constexpr Guid MosaicDataset{"018EA77B-8F1B-4FF9-91C1-9E590D6FC0D6"};
inline constexpr Guid RasterValue{"93D0B191-6BF1-418F-AB89-6F290278C245"};
}  // namespace classes

}  // namespace vexa
