// The images of a mosaic dataset, or those that a filter chooses, in order:
//
//     for (const CatalogImage& image : CatalogImages(catalog, filter)) {
//         const SensorView view = image.view();
//         if (const auto pose = view.pose()) ...
//     }
//
// All rows are read at the start; datasets are opened when somebody asks, and belong to the thread that does.
#pragma once

#include <vexa/mosaic.h>

#include "platform/tables/table.h"
#include "registration/base/sensor_view.h"

namespace vexa {

class CatalogImages;

struct CatalogImage {
    int32_t id = 0;
    std::string name;
    Shape footprint;  // in the catalog's reference

    Ref<IRasterDataset> dataset() const;        // null when the row has none
    Ref<IName> datasetName() const;             // the same for other threads, which open the dataset themselves
    SensorView view() const;                    // in the catalog's reference; empty without a dataset
    Value value(std::string_view field) const;  // any other field of the row; nothing when the catalog doesn't have it

private:
    friend class CatalogImages;
    std::vector<Value> values_;
    std::shared_ptr<const struct CatalogTable> table_;
};

// The table of images behind a mosaic dataset. `source` may be the dataset, the table or a name of either; null for
// anything else.
Ref<IFeatureClass> catalogBehind(IUnknown* source);

// Restricts a filter to images that weren't set aside. Comparisons of images with each other use it, as images that
// were set aside take no part.
Ref<IQueryFilter> withoutSetAside(IUnknown* source, IQueryFilter* filter);

class CatalogImages {
public:
    enum Order { byID, byName };  // "img2" before "img10"
    // Raises E_INVALIDARG when `source` isn't a catalog, or has no rasters.
    explicit CatalogImages(IUnknown* source, IQueryFilter* filter = nullptr, Order order = byID);

    auto begin() const { return images_.begin(); }
    auto end() const { return images_.end(); }
    size_t size() const { return images_.size(); }
    const CatalogImage& operator[](size_t index) const { return images_[index]; }
    const CatalogImage* find(int64_t id) const;  // null when the image isn't among them

    // Sets these images aside, all or none: they are no longer shown and take no part. Returns a line for each that
    // exists: its id, a tabulator and its name.
    std::vector<std::string> setAside(const std::vector<int32_t>& ids) const;

    const Ref<IFeatureClass>& catalog() const;
    Table table() const;  // for callers that change rows
    const SpatialReference& reference() const;

private:
    std::shared_ptr<const CatalogTable> table_;
    std::vector<CatalogImage> images_;
    std::vector<size_t> order_;  // indices into images_, sorted by id
};

// How many metres a unit of height is. Heights keep the unit of the images' sensors on their way between maps, whatever
// the unit of the catalog's map.
double heightUnitOf(const CatalogImages& images);

}  // namespace vexa
