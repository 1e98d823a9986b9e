// The commands by which a function looks through rasters, tile by tile or feature by feature.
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
    Ref<IEnvelope> extent;         // null: all
    Ref<IRasterInfo> environment;  // null: the raster's own cells
    Ref<ITable> features;          // null: whole tiles are looked through

    bool classifies() const { return property(options.get(), "Classify", false); }
};

// One raster after the other. Those that only this thread can read are a run of their own: see `begin`.
class TableCommands final : public Object<TableCommands, IRasterCommands> {
public:
    TableCommands(const Search& search, const Ref<IUnknown>& raster);

    // Whether there are commands left; `stays` tells of the next ones whether they have to run on the calling thread.
    bool begin();
    HRESULT Next(IRasterCommand** command) override;

    // What the rows of a command are told of its raster; nothing for one that finds none.
    std::optional<Ref<IPropertySet>> takeAttributes(int32_t id);
    int64_t expected() const { return static_cast<int64_t>(size()) * std::max(count, 1); }
    const Variant& source() const { return source_->value; }

    int32_t count = 1, opened = 0;  // rasters
    bool stays = false;

private:
    struct Chosen {
        std::string clause;
        Variant extent;
    };

    size_t size() const { return search_.features ? chosen_.size() : windows_.size(); }
    bool findTiles();
    void cut(const Ref<IUnknown>& object);
    void choose(const PreparedFunction& finder, const CellWindow& part, ISpatialReference* place);
    void tellOfRaster(const char* name, const Variant& value);
    Ref<IFields> fieldsOfRows() const;

    const Search& search_;
    Ref<IUnknown> raster_;  // the only one, until it is cut
    Ref<IRasterIterator> rasters_;
    bool inImageSpace_ = false;
    bool wakes_ = false;  // graphics processors have their own last command
    std::optional<TileSource> source_;
    TileRun run_;
    std::vector<CellWindow> windows_;  // one after the other
    std::vector<Chosen> chosen_;       // features of a part of the raster
    bool ofCaller_ = false;            // only the calling thread can read what these commands need
    size_t next_ = 0;
    int32_t id_ = 0;
    Ref<IPropertySet> ofRaster_;
    std::map<int32_t, Ref<IPropertySet>> attributes_;  // of the raster, by command
};

}  // namespace vexa
