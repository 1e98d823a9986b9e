// The common part of transforms whose reverse direction may be interpolated on a grid, within the area that they were
// prepared for. A derived class has `state.approximation` and implements the exact transform as `moveExactly(direction,
// points)`.
#pragma once

#include <vexa/statistics.h>
#include <vexa/xforms.h>

#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/core/fields.h"
#include "platform/geometry/objects.h"
#include "xform/transform_grid.h"

#include <atomic>
#include <cmath>

namespace vexa {

// The settings that are stored with a transform. With the default tolerance of 0 the approximation
// is off, although `approximate` is true.
struct ApproximationState {
    double tolerance = 0;  // set by readers, who know how exact the transform must be; 0: no approximation
    int32_t gridSize = 16;
    bool recalculate = true, approximate = true;
    bool isOn() const { return approximate && tolerance > 0; }

    void fields(auto& a) {
        a("Tolerance", tolerance);
        a("GridSize", gridSize);
        a("RecalculateTolerance", as<int16_t>(recalculate));
        a("Approximation", as<int16_t>(approximate));
    }
    // Keeps stored settings to the same lower limit that put_GridSize enforces.
    void check() const {
        if (gridSize < 1) fail(E_FAIL, "The stored transform has no grid.");
    }
};

// prepareGrid() makes the grid, moveNearly() uses it, and a setter that really changes the
// tolerance, the size or the switch drops it. After such a change points move exactly until the
// next prepareGrid().
template<class Self> struct ApproximatedXform : IGeodataXformApproximation {
    using Interfaces = Answers<IGeodataXformApproximation>;
    HRESULT get_Tolerance(double* tolerance) override { return give(tolerance, settings().tolerance); }
    HRESULT put_Tolerance(double tolerance) override {
        // Written as a negation so that not-a-number is refused too.
        if (!(tolerance >= 0)) return E_INVALIDARG;
        // A change within 0.01 % keeps the old value and the grid: from 1 to 1.00005 nothing
        // happens. Zero skips this test, because it turns the approximation off.
        if (tolerance > 0 && std::fabs(settings().tolerance - tolerance) <= 0.0001 * tolerance) return S_OK;
        return set(settings().tolerance, tolerance);
    }
    HRESULT get_GridSize(int32_t* cells) override { return give(cells, settings().gridSize); }
    HRESULT put_GridSize(int32_t cells) override { return cells < 1 ? E_INVALIDARG : set(settings().gridSize, cells); }
    PROPERTY(VARIANT_BOOL, RecalculateTolerance, settings().recalculate);
    HRESULT get_Approximation(VARIANT_BOOL* approximate) override { return give(approximate, settings().approximate); }
    HRESULT put_Approximation(VARIANT_BOOL approximate) override {
        return set(settings().approximate, approximate != VARIANT_FALSE);
    }

protected:
    void prepareGrid(double cellWidth, double cellHeight, IEnvelope* extent) {
        const ApproximationState& how = settings();
        if (!how.isOn() || !(cellWidth > 0) || !(cellHeight > 0)) return;
        const Box2 window = boxOf(extent);
        // The geometric mean stands for cells that aren't square: 1 by 4 counts as 2.
        const double cell = std::sqrt(cellWidth * cellHeight);
        // A grid that still serves the window is kept. gridOver() may also give none, for instance
        // when it would need too many nodes, and then the points move exactly.
        if (const auto now = grid_.load(); !now || !now->serves(window, cell, how.gridSize))
            grid_.store(
                TransformGrid::gridOver(window, cell, how.gridSize, how.tolerance, exactMove(TransformReverse)));
    }
    void moveNearly(vexaTransformDirection direction, std::span<Coord> points) {
        // The forward direction is exact. The loaded pointer shares ownership, so the grid lives
        // to the end of this call even if another thread replaces or drops it.
        const auto grid = direction == TransformForward || !settings().isOn() ? nullptr : grid_.load();
        // The grid gets the exact transform as well, for points that it can't interpolate.
        if (grid) grid->apply(points, exactMove(direction));
        else exactMove(direction)(points);
    }
    void dropGrid() { grid_.store(nullptr); }

private:
    Self& self() { return static_cast<Self&>(*this); }
    ApproximationState& settings() { return self().state.approximation; }
    // The function holds a plain pointer to this object and must not outlive it.
    TransformGrid::Exact exactMove(vexaTransformDirection direction) {
        return [=, this](std::span<Coord> points) { self().moveExactly(direction, points); };
    }
    // Both arguments must have the same type T. Setting the value that is already there keeps the
    // grid.
    template<class T> HRESULT set(T& place, T value) {
        if (std::exchange(place, value) != value) dropGrid();
        return S_OK;
    }

    std::atomic<std::shared_ptr<const TransformGrid>> grid_;
};

}  // namespace vexa
