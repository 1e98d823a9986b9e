// Generates the commands that run a function over rasters, tile by tile or feature by feature.
#pragma once

#include <vexa/table.h>

#include "learning/classify/prepared_function.h"
#include "learning/generate/tile_run.h"
#include "platform/com/object.h"

#include <map>
#include <optional>

namespace vexa {

struct Search {
    Ref<IPropertySet> options;
    Ref<ITable> output;
    Ref<IEnvelope> extent;         // null: the whole raster
    Ref<IRasterInfo> environment;  // gives the cell size; null: the raster's own cells
    Ref<ITable> features;          // the features to classify; null: process whole tiles

    bool classifies() const { return property(options.get(), "Classify", false); }
};

// Commands for one raster after the other. Rasters that only the calling thread can read form runs of their own: see
// `startRun`.
class TableCommands final : public Object<TableCommands, IRasterCommands> {
public:
    TableCommands(const Search& search, const Ref<IUnknown>& raster);

    // Starts the next run. Returns false if there are no commands left. Otherwise, `stays` tells whether the run's
    // commands must be executed on the calling thread.
    bool startRun();
    HRESULT Next(IRasterCommand** command) override;

    // The attributes that the rows of a command get from its raster; nothing for an unknown command.
    std::optional<Ref<IPropertySet>> takeAttributes(int32_t id);
    int64_t expectedCount() const { return static_cast<int64_t>(size()) * std::max(count, 1); }
    const Variant& source() const { return source_->value; }

    int32_t count = 1, openedCount = 0;  // number of rasters in all, and of those opened so far
    bool stays = false;

private:
    struct Chosen {
        std::string clause;
        Variant extent;
    };

    size_t size() const { return search_.features ? chosenFeatures_.size() : windows_.size(); }
    bool findTiles();
    void cut(const Ref<IUnknown>& object);
    Ref<IEnvelope> applyEnvironment();
    void setTileSize(const PreparedFunction& finder);
    Ref<IPropertySet> commonArguments() const;
    void choose(const PreparedFunction& finder, const CellWindow& part, ISpatialReference* place);
    void setRasterAttribute(const char* name, const Variant& value);
    Ref<IFields> fieldsOfRows() const;

    const Search& search_;
    Ref<IUnknown> raster_;  // the first raster, until it was divided into tiles
    Ref<IRasterIterator> rasters_;
    bool inImageSpace_ = false;
    bool wakes_ = false;  // with a GPU, workers get a final command without work
    std::optional<TileSource> source_;
    TileRun run_;
    std::vector<CellWindow> windows_;     // tiles, row by row
    std::vector<Chosen> chosenFeatures_;  // features, by command
    bool ofCaller_ = false;               // whether only the calling thread can read the inputs
    size_t nextIndex_ = 0;
    int32_t id_ = 0;
    Ref<IPropertySet> ofRaster_;
    std::map<int32_t, Ref<IPropertySet>> attributes_;  // of the raster, by command id
};

}  // namespace vexa
