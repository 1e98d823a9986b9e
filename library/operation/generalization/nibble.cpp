// Replaces the cells outside of a mask by the nearest cell inside of it. Among equally near cells, the one with fewer
// steps along rows and columns is used, then the one with the lower value.
#include "operation/distance/source_table.h"
#include "operation/framework/operation_object.h"
#include "operation/generalization/nearest_source.h"

namespace vexa {
namespace {

class Nibble final : public NearestSourceOperation {
    void bindInputs() override {
        withoutResult = E_OUTPUT_RASTER;
        raster_ = &input("Raster");
        mask_ = &input("Mask");
        zones_ = optionalInput("Zone");
        defineFrom(*raster_);
        if (!isReal(raster_->info().type)) fail(E_NOTIMPL, "The cells of \"Raster\" aren't real numbers.");
        spreadNoData_ = argument("UseNoData", true);
        replaceNoData_ = argument("NibbleNoData", false);
        fewestStepsFirst = true;
        keepChosen_ = keepChosenBy(*raster_, argument("Raster.QueryFilter"));
        output("Nibble", {.type = raster_->info().type,
                          .noData = raster_->info().noData,
                          .histogram = binsLike(*raster_),
                          .like = raster_});
    }
    // With zones, the nearest cell depends on paths through the zone, which may cross many blocks. So there is a single
    // block.
    BlockGrid grid(const Box2* extent) const override {
        if (!zones_) return NearestSourceOperation::grid(extent);
        const Box area = Operation::grid(extent).area;
        return {area, std::max(1, area.width), std::max(1, area.height)};
    }

    std::vector<int32_t> run(int32_t index, bool first) override {
        return zones_ ? std::vector<int32_t>() : NearestSourceOperation::run(index, first);
    }
    void save(int32_t index) override {
        if (!zones_) return NearestSourceOperation::save(index);
        const Box own = blocks().block(index);
        const OwnedPlane nearest(own.width, own.height, PT_F64);
        writeNearest({index, own, own, true, {}}, nearest.plane());
    }

    void findSources(const OperationBlock& block, const std::function<void(size_t, double)>& addSource) override {
        const OwnedPlane values(block.box.width, block.box.height, PT_F64), mask = readCells(*mask_, block.box, PT_U8);
        readChosen(*this, *raster_, keepChosen_, block.box, values.plane());
        block.forEachOwn([&](size_t i) {
            if (!mask.plane().mask.isValid(i)) return;
            if (values.plane().mask.isValid(i)) addSource(i, static_cast<const double*>(values.plane().pixels)[i]);
            else if (spreadNoData_) addSource(i, noValue);
        });
    }

    void writeNearest(const OperationBlock& block, const Plane& nearest) override {
        const OwnedPlane resultPlane(block.ownCells.width, block.ownCells.height, PT_F64),
            mask = readCells(*mask_, block.ownCells, PT_U8);
        readChosen(*this, *raster_, keepChosen_, block.ownCells, resultPlane.plane());
        const PlaneView<double> values = resultPlane.plane().as<double>(), found = nearest.as<double>();
        if (zones_) findInZones(block.ownCells, values, mask.plane().mask, found);
        for (size_t i = 0; i < values.size(); ++i) {
            if (mask.plane().mask.isValid(i) || (!replaceNoData_ && !values.mask.isValid(i))) continue;
            const bool has = found.mask.isValid(i) && found.pixels[i] != noValue;
            if (has) values.pixels[i] = found.pixels[i];
            values.mask.put(i, has);
        }
        Operation::write("Nibble", block.ownCells, block.ownCells, resultPlane.plane());
    }

    // Repeatedly takes over the nearest source of neighbours in the same zone, until nothing changes.
    void findInZones(const Box& box, const PlaneView<double>& values, const BitMask& mask,
                     const PlaneView<double>& found) {
        const OwnedPlane owned = readCells(*zones_, box);
        const PlaneView<double> zones = owned.plane().as<double>();
        constexpr int32_t unreached = 1 << 30;
        struct SourceOffset {
            int32_t columns = unreached, rows = unreached;
            int64_t squaredLength() const { return int64_t{columns} * columns + int64_t{rows} * rows; }
            int64_t steps() const { return std::abs(int64_t{columns}) + std::abs(int64_t{rows}); }
        };
        std::vector<SourceOffset> sourceOffsets(values.size());
        found.mask.clearAll();
        for (size_t i = 0; i < values.size(); ++i) {
            if (!mask.isValid(i) || (!values.mask.isValid(i) && !spreadNoData_)) continue;
            found.pixels[i] = values.mask.isValid(i) ? values.pixels[i] : noValue;
            found.mask.set(i);
            sourceOffsets[i] = {0, 0};
        }
        const auto sameZone = [&](size_t a, size_t b) {
            return zones.mask.isValid(a) ? zones.mask.isValid(b) && zones.pixels[a] == zones.pixels[b]
                                         : !zones.mask.isValid(b);
        };
        bool hasChanged = true;
        for (unsigned pass = 0; hasChanged; ++pass) {
            hasChanged = false;
            for (int32_t y = 0; y < box.height; ++y) {
                if (y % 64 == 0) {
                    stopIfCancelled();
                    // The number of passes is unknown; each counts as a quarter of the remaining progress.
                    const double part = static_cast<double>(y) / box.height;
                    reportProgress(1 - std::pow(0.75, pass) * (1 - part / 4));
                }
                for (int32_t x = 0; x < box.width; ++x) {
                    const int32_t column = pass & 1 ? box.width - 1 - x : x, row = pass & 2 ? box.height - 1 - y : y;
                    const size_t i = found.index(column, row);
                    if (mask.isValid(i)) continue;
                    for (size_t k = 0; k < 8; ++k) {
                        const int32_t c = column + fmm::columnStep[k], r = row + fmm::rowStep[k];
                        if (c < 0 || r < 0 || c >= box.width || r >= box.height) continue;
                        const size_t n = found.index(c, r);
                        if (!found.mask.isValid(n) || !sameZone(i, n)) continue;
                        const SourceOffset offer{sourceOffsets[n].columns + fmm::columnStep[k],
                                                 sourceOffsets[n].rows + fmm::rowStep[k]};
                        const auto rank = [](const SourceOffset& a, double value) {
                            return std::tuple(a.squaredLength(), a.steps(), value);
                        };
                        if (found.mask.isValid(i) &&
                            rank(offer, found.pixels[n]) >= rank(sourceOffsets[i], found.pixels[i]))
                            continue;
                        sourceOffsets[i] = offer;
                        found.pixels[i] = found.pixels[n];
                        found.mask.set(i);
                        hasChanged = true;
                    }
                }
            }
        }
    }

    const OperationInput *raster_ = nullptr, *mask_ = nullptr, *zones_ = nullptr;
    std::function<void(const Plane&)> keepChosen_;  // by value; other cells count as NoData
    bool spreadNoData_ = true, replaceNoData_ = false;
};

struct NibbleOperation final : OperationObject<NibbleOperation, Nibble> {
    static constexpr Guid clsid = classes::NibbleOperation;
    static constexpr auto className = "NibbleOperation";
    static constexpr auto purpose = "replaces cells outside of a mask by their nearest neighbours";
    static constexpr auto usage = "Raster Mask [Zone UseNoData NibbleNoData Raster.QueryFilter] -> Nibble";
    static constexpr auto details =
        "  Mask                    cells with data in it stay as they are\n"
        "  Zone                    others take only what lies in their own zone; needs 36 bytes of memory a cell\n"
        "  UseNoData=false         holes inside of the mask don't spread\n"
        "  NibbleNoData=true       holes outside of it are filled, too\n"
        "  Raster.QueryFilter=\"Value > 3\"\n"
        "                          the values that count, by the raster's table; others are holes\n";
};
REGISTER_CLASS(NibbleOperation);

}  // namespace
}  // namespace vexa
