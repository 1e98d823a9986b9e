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
    Ref<IName> datasetName() const;             // the same for other threads, which open it themselves
    SensorView view() const;                    // of places in the catalog's reference; empty without a dataset
    Value value(std::string_view field) const;  // any other of the row; nothing where the catalog has no such field

private:
    friend class CatalogImages;
    std::vector<Value> values_;
    std::shared_ptr<const struct CatalogTable> table_;
};

// The table of images behind a mosaic dataset, itself, or the name of either; null for anything else.
Ref<IFeatureClass> catalogBehind(IUnknown* source);

// Images that were set aside take no part: whoever looks for what images have in common asks by this, whatever filter a caller gives.
Ref<IQueryFilter> shownAmong(IUnknown* source, IQueryFilter* filter);

class CatalogImages {
public:
    enum Order { byID, byName };  // "img2" before "img10"
    // Raises E_INVALIDARG when there is no catalog, and when it has no rasters.
    explicit CatalogImages(IUnknown* source, IQueryFilter* filter = nullptr, Order order = byID);

    auto begin() const { return images_.begin(); }
    auto end() const { return images_.end(); }
    size_t size() const { return images_.size(); }
    const CatalogImage& operator[](size_t index) const { return images_[index]; }
    const CatalogImage* find(int64_t id) const;  // null when it isn't among them

    // These images are shown no more, and take no part; all of them or none. Gives a line for each that is there: its id, a
    // tabulator and its name.
    std::vector<std::string> setAside(const std::vector<int32_t>& ids) const;

    const Ref<IFeatureClass>& catalog() const;
    Table table() const;  // for those who change rows
    const SpatialReference& reference() const;

private:
    std::shared_ptr<const CatalogTable> table_;
    std::vector<CatalogImage> images_;
    std::vector<size_t> order_;  // by id
};

}  // namespace vexa
