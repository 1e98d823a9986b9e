// A rectangle of four independent numbers: nothing keeps a minimum below its maximum. Class DblRect.
#pragma once

#include <vexa/unknown.h>

namespace vexa {

struct IEnvelope;

struct IRect : IUnknown {
    static constexpr Guid iid{"A10A39E8-B9CA-11D2-8E30-00A0249480F0"};
    virtual HRESULT get_XMax(double* value) = 0;
    virtual HRESULT put_XMax(double value) = 0;
    virtual HRESULT get_XMin(double* value) = 0;
    virtual HRESULT put_XMin(double value) = 0;
    virtual HRESULT get_YMax(double* value) = 0;
    virtual HRESULT put_YMax(double value) = 0;
    virtual HRESULT get_YMin(double* value) = 0;
    virtual HRESULT put_YMin(double value) = 0;
};
struct IRect2 : IRect {
    using Base = IRect;
    static constexpr Guid iid{"391275E4-082E-489F-BEEC-AE0767953E1F"};
    virtual HRESULT CopyFrom(IEnvelope* envelope) = 0;
    virtual HRESULT CopyTo(IEnvelope* envelope) = 0;
    virtual HRESULT SetCoords(double xMin, double yMin, double xMax, double yMax) = 0;
    virtual HRESULT GetCoords(double* xMin, double* yMin, double* xMax, double* yMax) = 0;
};

namespace classes {
// Answers IRect2.
inline constexpr Guid DblRect{"4EA0BFBF-90CF-4983-9B3E-5C1F367E946B"};
}  // namespace classes

}  // namespace vexa
