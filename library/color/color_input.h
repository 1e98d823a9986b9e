// What a correction works on, as hosts give it: a mosaic dataset, a catalog, a selection of its rows, or rasters by their
// names. All are rows of a table. Only a mosaic dataset has a place for corrections; the others get one of their own.
#pragma once

#include <vexa/table.h>

#include "color/own_catalog.h"

#include <map>
#include <memory>
#include <mutex>

namespace vexa {

std::string pathOf(IRaster* raster);
Ref<ITable> catalogOf(const Ref<IUnknown>& mosaic);
Ref<ITable> correctionsOf(const Ref<IUnknown>& mosaic);  // null: it has none

class ColorInput {
public:
    static ColorInput ofMosaic(IUnknown* mosaic);
    static ColorInput ofCatalog(IUnknown* catalog);
    static ColorInput ofSelection(ISelectionSet* selection);
    static ColorInput ofNames(IUnknown* names, SpatialReference reference);  // unknown: that of the first raster

    Ref<IUnknown> mosaic, target;
    Ref<IQueryFilter> filter;

    bool isGiven() const { return table_ != nullptr; }
    Table table() const;   // raises NotCorrected when there is none
    Query chosen() const;  // of its rows
    Table home();          // the same images, with a place for their corrections beside them
    bool isAtHome() const { return !own_; }

    // An image of a catalog has its row in its path; of others the rows know the paths. 0: it is in none. From any thread.
    int64_t rowOf(const std::string& path) const;
    Ref<IUnknown> imageIn(int64_t row) const;
    void refresh();  // the catalog may have got more images

private:
    struct KnownPaths {
        std::mutex mutex;
        std::map<std::string, int64_t> rows;
    };
    Ref<ITable> table_;
    Ref<ISelectionSet> selection_;
    bool isCatalog_ = false;
    std::shared_ptr<OwnCatalog> own_;
    std::shared_ptr<KnownPaths> known_ = std::make_shared<KnownPaths>();
};

}  // namespace vexa
