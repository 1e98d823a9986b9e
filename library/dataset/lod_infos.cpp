// The levels of detail of a tiled raster: finds the level for a resolution, and the resolution of a level. The levels
// are given as a list, as the cell sizes of successive levels, or by an object that knows them.
#include <vexa/pixel_access.h>

#include "platform/com/safe_array.h"
#include "platform/core/persisted.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/reference_questions.h"

#include <cmath>
#include <limits>

namespace vexa {
namespace {

// Chooses the level for a resolution. `finestResolution` is the resolution of the raster itself, which isn't a level. `part`:
// between two levels, the finer one is chosen for cell sizes up to this part of the difference. Empty when there are
// only coarser levels and none is near enough, unless `takesAny`.
std::optional<size_t> chosenLevel(const std::vector<double>& resolutions, double targetResolution,
                                  double finestResolution, double part, bool takesAny) {
    // Keeps the nearest level on each side of the target, so the list may be in any order. With
    // levels 10 and 20 and a part of 0.5, a target of 14 stays with 10, as 4 isn't more than 5,
    // while 16 goes to 20.
    std::optional<size_t> finerLevel, coarserLevel;
    for (size_t i = 0; i < resolutions.size(); ++i) {
        const double one = resolutions[i];
        if (std::abs(one - targetResolution) / targetResolution < 1e-10) return i;
        if (one > targetResolution && (!coarserLevel || one < resolutions[*coarserLevel])) coarserLevel = i;
        // Starting from finestResolution leaves out levels that are no coarser than the raster
        // itself.
        if (one <= targetResolution && one > (finerLevel ? resolutions[*finerLevel] : finestResolution)) finerLevel = i;
    }
    const double below = finerLevel ? resolutions[*finerLevel] : finestResolution;
    if (coarserLevel && targetResolution - below > part * (resolutions[*coarserLevel] - below)) return coarserLevel;
    // Without a finer level the raster itself is the nearer choice, which the caller sees as
    // empty, or as the coarser level if something must be chosen.
    return finerLevel || !takesAny ? finerLevel : coarserLevel;
}

struct Level {
    double resolution = 0;
    int32_t number = 0;
    void fields(auto& a) {
        a("Resolution", resolution);
        a("Level", number);
    }
};

// Answers from the first source that is set. GetLevelEx goes through the fixed level, the list,
// the provider, the single level and then the cell sizes; GetResolution looks in the list, then
// asks the provider, then takes the cell sizes. Setting one source doesn't clear the others, so a
// list goes before a provider that was set later.
class RasterLODInfos final
    : public Object<RasterLODInfos, IRasterLODInfos3, IRasterLODInfosImpl, PersistedInText<RasterLODInfos>> {
public:
    static constexpr Guid clsid = classes::RasterLODInfos;
    static constexpr auto className = "RasterLODInfos";
    static constexpr Versions versions{-1, -1, -1, -1, -1, -1, -1, -1, 1};

    // Held in one struct so that Reset and reading text can replace all settings at once.
    struct State {
        std::vector<Level> levels;
        double dpi = 0, requestDpi = 0;
        std::vector<double> widths, heights;                      // cell sizes of successive levels, from the first on
        std::optional<std::pair<double, double>> singleCellSize;  // cell size of the only level, as of the last request
        double cellWidth = 1, cellHeight = 1;
        int32_t maxLevel = 30, firstLevel = 1, fixedLevel = -1;
        bool isSingle = false;
        Ref<ISpatialReference> reference;
        Ref<ILevelProvider> provider;

        // Keeps maxLevel in step with the list, as get_LevelCount gives maxLevel + 1: after two
        // levels it is 1 and the count 2. A maximum set before is lost.
        void add(int32_t number, double resolution) {
            levels.push_back({resolution, number});
            maxLevel = static_cast<int32_t>(levels.size()) - 1;
        }
        std::vector<double> resolutions() const {
            std::vector<double> all;
            for (const Level& level : levels) all.push_back(level.resolution);
            return all;
        }

        void fields(auto& a) {
            // A stream holds a record for each level and the DPI, and no other settings. Text
            // splits the levels into one list of resolutions and one of numbers.
            a("Records", levels, {.forms = inStream});
            if constexpr (std::remove_reference_t<decltype(a)>::text) {
                if constexpr (std::remove_reference_t<decltype(a)>::reading) readText(a);
                else writeText(a);
            } else {
                a("Dpi", dpi);
            }
        }
        void writeText(auto& a) {
            std::vector<double> sizes = resolutions(), scales;
            std::vector<int32_t> numbers;
            for (const Level& level : levels) numbers.push_back(level.number);
            double shownDpi = dpi;
            // In JSON an object without a list gives the raster's own cell width as the only
            // resolution.
            if (a.json && levels.empty()) sizes = {cellWidth};
            if (a.json && !levels.empty()) {
                // Scales depend on the DPI, so 96 is taken where none is set. A cell of 10 metres
                // then has the scale 10 * 1 * 96 / 0.0254 = 37795. Without a reference the unit is
                // 0 and the list of scales stays empty.
                if (dpi <= 0) shownDpi = 96;
                constexpr double metresPerInch = 0.0254;
                const double unit = reference ? ComputeMetersPerXYUnit(reference.get(), {}) : 0;
                for (const double size : sizes)
                    if (unit > 0) scales.push_back(size * unit * shownDpi / metresPerInch);
            }
            a("Resolutions", sizes);
            if (a.json || !levels.empty()) a("Levels", numbers);
            if (a.json && !levels.empty()) a("scales", scales);
            a("Dpi", shownDpi);
        }
        void readText(auto& a) {
            // Filled apart and moved over at the end, so that a failure leaves the old state.
            // Settings that the text doesn't have go back to their defaults.
            State newState;
            std::vector<double> sizes;
            std::vector<int32_t> numbers;
            if (!a("Resolutions", sizes)) fail(E_FAIL, "The levels have no resolutions.");
            a("Levels", numbers);
            a("Dpi", newState.dpi);
            double finest = std::numeric_limits<double>::max();
            for (size_t i = 0; i < sizes.size(); ++i) {
                // A missing number becomes the position: three resolutions with the numbers {5}
                // get 5, 1 and 2.
                newState.levels.push_back({sizes[i], i < numbers.size() ? numbers[i] : static_cast<int32_t>(i)});
                finest = std::min(finest, sizes[i]);
            }
            newState.cellWidth = newState.cellHeight = finest;
            newState.maxLevel = static_cast<int32_t>(sizes.size()) - 1;
            *this = std::move(newState);
        }
    } state;

    HRESULT get_LevelCount(int32_t* count) override { return give(count, state.maxLevel + 1); }
    HRESULT GetLevel(double width, double height, int32_t* level) override {
        return GetLevelEx(width, height, 0, level);
    }
    HRESULT GetLevelEx(double width, double height, int32_t mode, int32_t* level) override {
        // One part for each mode, for chosenLevel. Between levels 10 and 20, mode 0 leaves 10 only
        // above 19.9, mode 1 above 15 and mode 3 already above 10.1.
        constexpr double parts[] = {0.99, 0.5, 0.99, 0.01, 0.5};
        if (!level) return E_POINTER;
        // Goes before the check of the mode, which doesn't matter for a fixed level.
        if (state.fixedLevel >= 0) return give(level, state.fixedLevel);
        if (mode < 0 || mode >= static_cast<int32_t>(std::size(parts))) return E_INVALIDARG;
        return guarded([&] {
            const double part = parts[mode], requestedSize = (width + height) / 2;
            // A size of 10 asked for at 192 DPI from levels of 96 DPI is looked up as 20. Only the
            // list and the provider get this size; the cell sizes below are compared with the
            // unscaled one.
            const double scaledSize =
                state.dpi > 0 && state.requestDpi > 0 ? requestedSize * state.requestDpi / state.dpi : requestedSize;
            if (!state.levels.empty()) {
                const auto found = chosenLevel(state.resolutions(), scaledSize, 0, part, true);
                return found ? give(level, state.levels[*found].number) : E_FAIL;
            }
            if (state.provider) return state.provider->GetLevel(scaledSize, mode, level);
            if (state.isSingle) {
                // Remembered for GetResolution, since the only level has whatever size was asked
                // for last. Less than twice the raster's cell falls back to that cell: with cells
                // of 1, 1.9 becomes 1 and 2.5 stays.
                state.singleCellSize = {width < 2 * state.cellWidth ? state.cellWidth : width,
                                        height < 2 * state.cellHeight ? state.cellHeight : height};
                return give(level, state.maxLevel);
            }
            if (width < state.cellWidth || height < state.cellHeight) return E_FAIL;
            std::vector<double> means;
            for (size_t i = 0; i < std::min(state.widths.size(), state.heights.size()); ++i)
                means.push_back((state.widths[i] + state.heights[i]) / 2);
            // Positions count from firstLevel. Nothing is found when the raster itself is near
            // enough: with cells of 1, a first level of 2 and mode 1, a request of 1.3 fails, as
            // 0.3 isn't more than 0.5.
            const auto found = chosenLevel(means, requestedSize, (state.cellWidth + state.cellHeight) / 2, part, false);
            return found ? give(level, static_cast<int32_t>(*found) + state.firstLevel) : E_FAIL;
        });
    }
    HRESULT GetResolution(int32_t level, double* width, double* height) override {
        if (!width || !height) return E_POINTER;
        for (const Level& one : state.levels)
            if (one.number == level) return *width = *height = one.resolution, S_OK;
        if (state.provider) {
            const HRESULT result = state.provider->GetResolution(level, width);
            *height = *width;
            return result;
        }
        // In 64 bits, as the difference of two int32_t can overflow for extreme levels.
        const int64_t index = int64_t{level} - state.firstLevel;
        if (index < 0 || index >= state.maxLevel) return E_FAIL;
        // With the defaults of maxLevel and firstLevel this is level 30, the number that
        // GetLevelEx gives for a single level.
        if (state.singleCellSize && index == state.maxLevel - 1)
            return std::tie(*width, *height) = *state.singleCellSize, S_OK;
        if (index >= static_cast<int64_t>(std::min(state.widths.size(), state.heights.size()))) return E_FAIL;
        *width = state.widths[static_cast<size_t>(index)];
        *height = state.heights[static_cast<size_t>(index)];
        return S_OK;
    }

    HRESULT get_SpatialReference(ISpatialReference** reference) override { return give(reference, state.reference); }
    HRESULT putref_SpatialReference(ISpatialReference* reference) override {
        state.reference = Ref(reference);
        return S_OK;
    }
    HRESULT Project(ISpatialReference* target, IEnvelope* extent) override {
        if (!state.reference && !extent) return E_INVALIDARG;
        return guarded([&] {
            // A cell of 1 by 1 is converted, so x and y become the factors for all sizes, and
            // nothing changes before that has succeeded. A level has one resolution for both
            // directions and gets the mean: factors of 2 and 4 make 30 out of 10.
            double x = 1, y = 1;
            const auto project = [&] {
                if (!state.reference) return ProjectCellSize(extent, target, x, y);
                const Box2 area = extent ? boxOf(extent) : Box2{};
                return ProjectCellSize(x, y, systemOf(state.reference.get()), systemOf(target), area);
            };
            if (!project()) fail(E_FAIL, "The resolutions can't be told in this reference.");
            state.cellWidth *= x;
            state.cellHeight *= y;
            for (Level& level : state.levels) level.resolution *= (x + y) / 2;
            for (double& width : state.widths) width *= x;
            for (double& height : state.heights) height *= y;
            if (state.singleCellSize) {
                state.singleCellSize->first *= x;
                state.singleCellSize->second *= y;
            }
            state.reference = Ref(target);  // a later change converts from this reference
        });
    }

    HRESULT put_FixedLevel(int32_t level) override { return state.fixedLevel = level, S_OK; }
    HRESULT ClearFixedLevel() override { return put_FixedLevel(-1); }
    HRESULT put_DPI(double dpi) override { return dpi >= 0 ? (state.dpi = dpi, S_OK) : E_INVALIDARG; }
    HRESULT get_DPI(double* dpi) override { return give(dpi, state.dpi); }
    HRESULT put_RequestDPI(double dpi) override { return dpi >= 0 ? (state.requestDpi = dpi, S_OK) : E_INVALIDARG; }
    HRESULT put_SingleLevel(VARIANT_BOOL single) override { return state.isSingle = single != 0, S_OK; }
    HRESULT putref_LevelProvider(ILevelProvider* provider) override {
        state.provider = Ref(provider);
        return S_OK;
    }
    HRESULT put_CellSizeX(double size) override { return state.cellWidth = size, S_OK; }
    HRESULT put_CellSizeY(double size) override { return state.cellHeight = size, S_OK; }
    HRESULT put_MaxLevel(int32_t level) override { return level >= 1 ? (state.maxLevel = level, S_OK) : E_INVALIDARG; }
    HRESULT put_FirstLevel(int32_t level) override {
        return level >= 1 ? (state.firstLevel = level, S_OK) : E_INVALIDARG;
    }
    HRESULT put_ResolutionsX(SAFEARRAY* sizes) override { return take(sizes, state.widths); }
    HRESULT put_ResolutionsY(SAFEARRAY* sizes) override { return take(sizes, state.heights); }
    HRESULT AddLevel(int32_t level, double resolution) override {
        return guarded([&] { state.add(level, resolution); });
    }
    HRESULT Reset() override {
        return guarded([&] { state = {}; });
    }

    // Adds the stored levels to those that are there.
    HRESULT Load(IStream* stream) override {
        return guarded([&] {
            // Read completely before a level is added. Loading a stream twice lists its levels
            // twice, so Reset has to come first where they should replace the old ones.
            const State stored = PersistedState<RasterLODInfos>::load(stream, {});
            for (const Level& level : stored.levels) state.add(level.number, level.resolution);
            state.dpi = stored.dpi;
        });
    }
    HRESULT Assign(IClone* source) override {
        return source && implementation<RasterLODInfos>(source) ? PersistedInText::Assign(source) : E_INVALIDARG;
    }
    // Whether the other object, of any class, has the levels that are listed here. An object without a list equals
    // none.
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
        if (!equal) return E_POINTER;
        *equal = VARIANT_FALSE;
        const auto infos = queryAs<IRasterLODInfos>(other);
        int32_t count = 0;
        if (!infos || state.levels.empty() || infos->get_LevelCount(&count) != S_OK ||
            count != static_cast<int32_t>(state.levels.size()))
            return S_FALSE;
        // Asks the other object through its interface, so a fixed level there takes part in the
        // answer. Each level has to lead from its resolution to its number and back to the same
        // size, within the tolerance of chosenLevel.
        for (const Level& own : state.levels) {
            int32_t level = 0;
            double width = 0, height = 0;
            const auto isSame = [&](double size) { return std::abs(size / own.resolution - 1) <= 1e-10; };
            if (infos->GetLevel(own.resolution, own.resolution, &level) != S_OK || level != own.number ||
                infos->GetResolution(level, &width, &height) != S_OK || !isSame(width) || !isSame(height))
                return S_FALSE;
        }
        return give(equal, true);
    }

private:
    HRESULT take(SAFEARRAY* sizes, std::vector<double>& to) {
        return guarded([&] {
            // Fails before `to` is touched, so an unsuitable array leaves the old sizes. The
            // values are copied, and the caller keeps its array.
            if (!sizes || sizes->dimensions != 1) fail(E_INVALIDARG, "The cell sizes aren't a list of numbers.");
            const std::span<double> values = elementsOf<double>(sizes);
            to.assign(values.begin(), values.end());
        });
    }
};
REGISTER_CLASS(RasterLODInfos);

}  // namespace
}  // namespace vexa
