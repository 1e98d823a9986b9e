// The transforms that come with the library, each with what it can be asked beside IGeodataXform.
#pragma once

#include <vexa/containers.h>
#include <vexa/xform.h>

namespace vexa {

// Leaves everything where it is.
struct IIdentityXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"476EA691-0668-4A2D-B575-9B1FA74455E4"};
};

// Polynomials of x and y, up to the third order, each way with its own coefficients. Order 0 is a shift, -4 a shift with
// a turn and one scale. Coefficients come as a table with a row for each term (1, x, y, x², xy, y², x³, x²y, xy², y³)
// and the columns x and y, residuals with a row for each control point and the columns x, y and distance.
struct IPolynomialXform : IGeodataXform {
    using Base = IGeodataXform;
    static constexpr Guid iid{"B8A34DB7-E73B-4A09-8815-A7B729E33504"};
    virtual HRESULT DefineFromControlPoints(IPointCollection* from, IPointCollection* to, int32_t order) = 0;
    // Up to the first order one way settles the other, which may be null.
    virtual HRESULT DefineFromCoefficients(const VARIANT* forward, const VARIANT* reverse, int32_t order) = 0;
    virtual HRESULT GetControlPoints(IPointCollection** from, IPointCollection** to) = 0;
    virtual HRESULT get_Order(int32_t* order) = 0;
    virtual HRESULT GetCoefficients(vexaTransformDirection direction, VARIANT* coefficients) = 0;
    virtual HRESULT GetResiduals(vexaTransformDirection direction, VARIANT* residuals) = 0;
    virtual HRESULT GetRMSError(vexaTransformDirection direction, double* error) = 0;
    // Between two sets of points; the polynomials have no part in it.
    virtual HRESULT ComputeResiduals(IPointCollection* a, IPointCollection* b, vexaTransformDirection direction,
                                     VARIANT* residuals, double* error) = 0;
    // Added to what one way does: behind the way to the map, in front of the way back. Only up to the first order.
    virtual HRESULT Rotate(vexaTransformDirection direction, IPoint* pivot, double degrees) = 0;  // against the clock
    virtual HRESULT Move(vexaTransformDirection direction, double dx, double dy) = 0;
    virtual HRESULT Scale(vexaTransformDirection direction, double x, double y) = 0;
};

namespace classes {
inline constexpr Guid IdentityXform{"C4709A2E-299E-4609-9904-6C595319B30F"};
inline constexpr Guid PolynomialXform{"B3CAA849-5523-4490-AA2D-780ACA41E1DD"};
}  // namespace classes

}  // namespace vexa
