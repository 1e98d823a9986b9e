#include <vexa/elevation.h>
#include <vexa/function_raster.h>
#include <vexa/text_forms.h>

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"

#include <gtest/gtest.h>

#include <numbers>

using namespace vexa;

// Points on a cone, measured with the interface that hosts use for surfaces.
TEST(PointSurface, HasTheVolumeOfACone) {
    ASSERT_EQ(LoadServer(RASTER_LIBRARY), S_OK);
    constexpr double radius = 100, height = 60;
    Shape points{.kind = ShapeKind::multipoint, .points = {{0, 0}}, .z = {height}};
    for (int ring = 1; ring <= 11; ++ring)
        for (int step = 0; step < 72; ++step) {
            const double angle = step * std::numbers::pi / 36, far = ring * radius / 10;
            points.points.push_back({far * std::cos(angle), far * std::sin(angle)});
            points.z.push_back(std::max(0.0, height * (1 - far / radius)));
        }
    const auto info = create<IRasterInfoEdit>(classes::RasterInfo);
    check(info->put_CellSize(newPnt(1, 1).get()));
    check(info->putref_Extent(newEnvelope({-110, -110, 110, 110}).get()));
    for (const int32_t method : {SurfaceTriangles, SurfaceNaturalNeighbor}) {
        const auto arguments = create<IPointSurfaceFunctionArguments>(classes::PointSurfaceFunctionArguments);
        check(arguments->putref_Geometry(newGeometry(points).get()));
        check(arguments->put_Method(method));
        check(arguments->putref_RasterInfo(info.query<IRasterInfo>().get()));
        const auto surface = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
        check(surface->Init(create<IUnknown>(classes::PointSurfaceFunction).get(), arguments.get()));
        Ref<IJSONObject> result;
        check(create<IVolumeCalculator>(classes::VolumeCalculator)
                  ->CalculateVolume(newEnvelope({-105, -105, 105, 105}).get(), Variant(surface), 0, 0, 0, 0,
                                    result.out()));
        double cut = 0;
        VARIANT_BOOL found = VARIANT_FALSE;
        check(result->GetDouble(Bstr("cut"), &cut, &found));
        const double whole = std::numbers::pi * radius * radius * height / 3;
        EXPECT_NEAR(cut, whole, whole * 0.005) << method;
    }
}
