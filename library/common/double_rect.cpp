/*
 * Keeps a rectangle as four doubles that start at 0, and exchanges them one by one, all at once or
 * through an envelope. SetCoords neither sorts nor checks its numbers, so a minimum above its
 * maximum is kept as given.
 */
#include <vexa/double_rect.h>
#include <vexa/geometry.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"

namespace vexa {
namespace {

class DblRect final : public Object<DblRect, IRect2> {
public:
    static constexpr Guid clsid = classes::DblRect;
    static constexpr auto className = "DblRect";

    PROPERTY(double, XMax, xMax_);
    PROPERTY(double, XMin, xMin_);
    PROPERTY(double, YMax, yMax_);
    PROPERTY(double, YMin, yMin_);
    HRESULT CopyFrom(IEnvelope* envelope) override {
        return envelope ? envelope->QueryCoords(&xMin_, &yMin_, &xMax_, &yMax_) : E_POINTER;
    }
    HRESULT CopyTo(IEnvelope* envelope) override {
        return envelope ? envelope->PutCoords(xMin_, yMin_, xMax_, yMax_) : E_POINTER;
    }
    HRESULT SetCoords(double xMin, double yMin, double xMax, double yMax) override {
        xMin_ = xMin;
        yMin_ = yMin;
        xMax_ = xMax;
        yMax_ = yMax;
        return S_OK;
    }
    HRESULT GetCoords(double* xMin, double* yMin, double* xMax, double* yMax) override {
        // All four pointers are checked before the first write, so a refused call leaves the
        // caller's variables untouched.
        if (!xMin || !yMin || !xMax || !yMax) return E_POINTER;
        *xMin = xMin_;
        *yMin = yMin_;
        *xMax = xMax_;
        *yMax = yMax_;
        return S_OK;
    }

private:
    double xMax_ = 0, xMin_ = 0, yMax_ = 0, yMin_ = 0;
};
REGISTER_CLASS(DblRect);

}  // namespace
}  // namespace vexa
