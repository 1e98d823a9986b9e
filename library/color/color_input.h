// The images that a host wants corrected: a mosaic dataset, a catalog, a selection of its rows, or named rasters. All
// of them are presented as rows of a table. Only a mosaic dataset can store corrections; the other kinds get a scratch
// catalog for them.
#pragma once

#include <vexa/table.h>

#include "color/own_catalog.h"

#include <map>
#include <memory>
#include <mutex>

namespace vexa {

std::string pathOf(IRaster* raster);
Ref<ITable> catalogOf(const Ref<IUnknown>& mosaic);
Ref<ITable> correctionsOf(const Ref<IUnknown>& mosaic);  // null if the mosaic dataset has no corrections

class ColorInput {
public:
    static ColorInput ofMosaic(IUnknown* mosaic);
    static ColorInput ofCatalog(IUnknown* catalog);
    static ColorInput ofSelection(ISelectionSet* selection);
    // Takes named rasters. With an empty `reference`, the catalog gets that of the first raster.
    static ColorInput ofNames(IUnknown* names, SpatialReference reference);

    Ref<IUnknown> mosaic, target;
    Ref<IQueryFilter> filter;

    bool isGiven() const { return table_ != nullptr; }
    Table table() const;         // raises NotCorrected when there is none
    Query chosenImages() const;  // the chosen rows of the table
    Table home();                // the same images in a catalog that can store corrections
    bool storesCorrections() const { return !ownCatalog_; }

    // The row of the image with this path: part of the path for images of a catalog, else looked up by file. 0 if the
    // image isn't part of the input. Thread-safe.
    int64_t rowOf(const std::string& path) const;
    int64_t rowOfImage(Ref<IUnknown> image) const;  // takes a dataset or its name
    Ref<IUnknown> imageIn(int64_t row) const;
    void refresh();  // call after images were added to the catalog

private:
    struct KnownPaths {
        std::mutex mutex;
        std::map<std::string, int64_t> rows;
    };
    Ref<ITable> table_;
    Ref<ISelectionSet> selection_;
    bool isCatalog_ = false;
    std::shared_ptr<OwnCatalog> ownCatalog_;
    std::shared_ptr<KnownPaths> knownPaths_ = std::make_shared<KnownPaths>();
};

}  // namespace vexa
