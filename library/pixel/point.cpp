// A pair of numbers as an object: the position or size of a block, or the size of a cell.
#include <vexa/pixel.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/geometry/objects.h"

namespace vexa {
namespace {

// Both classes below share this pair: whichever interface sets x_ and y_, the others see the same
// numbers. A new object holds (0, 0).
struct BasicPnt : IPnt2, ICellsizeConversion {
    OBJECT_PART(IPnt2, ICellsizeConversion);

    PROPERTY(double, X, x_);
    PROPERTY(double, Y, y_);
    HRESULT SetCoords(double x, double y) override { return x_ = x, y_ = y, S_OK; }
    HRESULT PutCoords(double x, double y) override { return SetCoords(x, y); }
    HRESULT QueryCoords(double* x, double* y) override {
        // Both pointers are checked before either is written, so a failing call leaves no half
        // result.
        if (!x || !y) return E_POINTER;
        *x = x_;
        *y = y_;
        return S_OK;
    }
    HRESULT SetFromPoint(IPoint* point) override { return point ? point->QueryCoords(&x_, &y_) : E_POINTER; }
    HRESULT CopyToPoint(IPoint* point) override { return point ? point->PutCoords(x_, y_) : E_POINTER; }
    HRESULT ProjectCellsize(ISpatialReference* from, ISpatialReference* to) override {
        // guarded turns a call of fail into the HRESULT that is returned.
        return guarded([&] {
            if (!ProjectCellSize(x_, y_, systemOf(from), systemOf(to)))
                fail(E_FAIL, "The cell size can't be brought into the other reference.");
        });
    }

private:
    double x_ = 0, y_ = 0;
};

class Pnt final : public Object<Pnt, BasicPnt> {
public:
    static constexpr Guid clsid = classes::Pnt;
    static constexpr auto className = "Pnt";
};
REGISTER_CLASS(Pnt);

// Differs from Pnt in its identity and in hides, which is true for IPnt2 alone.
class DblPnt final : public Object<DblPnt, BasicPnt> {
public:
    static constexpr Guid clsid = classes::DblPnt;
    static constexpr auto className = "DblPnt";
    static bool hides(const Guid& id) { return id == IPnt2::iid; }
};
REGISTER_CLASS(DblPnt);

}  // namespace
}  // namespace vexa
