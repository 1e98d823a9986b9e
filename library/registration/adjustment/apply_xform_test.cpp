/*
 * Checks that `applyAdjustmentXform` moves, replaces and resets the sensor model of an image,
 * whatever wraps that model. Small builders make a rational model, a correction and a function
 * raster around `frame1.tif`; the fixture reads back the pixel of a ground point or the packed
 * transform. The test records both for each model in each chain, applies corrections, swaps in
 * another model, then resets and compares the bytes. Each step runs on the dataset as the one
 * before left it.
 */
#include "registration/adjustment/adjusted_model.h"
#include "registration/adjustment/operations.h"

#include <vexa/function_raster.h>
#include <vexa/satellite.h>
#include <vexa/xforms.h>

#include "platform/com/attach.h"
#include "platform/core/pack.h"
#include "platform/raster_store/test_folder.h"
#include "registration/base/sensor_view.h"
#include "registration/base/test_photos.h"
#include "xform/control_points.h"

#include <nlohmann/json.hpp>

namespace vexa {
namespace {

const Attached attached;

// Uses the usual RPC order: ten offsets and scales, then four polynomials of 20 coefficients from
// 10, 30, 50 and 70, where the two denominators are the constant 1. The column is the scaled
// longitude plus 0.05 times the scaled height, times 320, plus `sampleOffset`. At height 300 the
// height term is 0, so offsets of 320 and 300 put the same ground point 20 columns apart.
Ref<IGeodataXform> rational(double sampleOffset) {
    std::vector<double> all(90);
    const double head[10]{240, sampleOffset, 47, 12, 300, 240, 320, 0.002, 0.003, 700};
    std::copy(head, head + 10, all.begin());
    all[10 + 2] = -1;
    all[10 + 3] = 0.001;
    all[30] = 1;
    all[50 + 1] = 1;
    all[50 + 3] = 0.05;
    all[70] = 1;
    const auto xform = create<IRPCXform>(classes::RPCXform);
    check(xform->PutCoefficients(all.data()));
    check(xform.query<ISensorXform>()->put_ConstantZ(300));
    return xform;
}

Ref<IGeodataXform> named(Ref<IGeodataXform> xform) {
    if (const auto info = xform.query<IGeodataXformInfo>()) check(info->put_Name(Bstr("ADJUSTMENT/Own")));
    return xform;
}
// A correction that moves image points to the right on their way back from the map.
Ref<IGeodataXform> correction(double right) {
    return named(adjustedModel({{"type", "RPC"}, {"parameters", {right, 0, 0, 0, 0, 0}}}, nullptr));
}

Ref<IUnknown> datasetOf(const Guid& function, const Ref<IUnknown>& arguments) {
    const auto dataset = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(dataset->Init(create<IUnknown>(function).get(), arguments.get()));
    return dataset;
}

class ApplyXformTest : public TestFolder {
protected:
    Ref<IUnknown> photoIn(const Ref<IGeodataXform>& xform) const {
        const auto file = create<IRasterDataset>(classes::RasterDataset);
        check(file->OpenFromFile(Bstr(path("frame1.tif"))));
        const auto arguments = create<IGeometricFunctionArguments>(classes::GeometricFunctionArguments);
        check(arguments->putref_Raster(file.get()));
        check(arguments.query<IRasterFunctionArguments>()->PutValue(Bstr("GeodataXform"), Variant(xform)));
        return datasetOf(classes::GeometricFunction, arguments);
    }
    // Rounds to hundredths of a pixel, which the tolerance of 0.02 in the test allows for.
    static Coord pixelOf(const Ref<IUnknown>& dataset, const WKSPointZ& ground) {
        std::vector<WKSPointZ> at{ground};
        SensorView(dataset.get()).toPixels(at);
        return {std::round(at[0].x * 100) / 100, std::round(at[0].y * 100) / 100};
    }
    // Packs the transform into bytes, so that two states are compared in all that was packed, not
    // just in where one point falls.
    static std::vector<uint8_t> placeOf(const Ref<IUnknown>& dataset) {
        Ref<IRasterFunctionArguments> arguments;
        Variant xform;
        check(dataset.query<IFunctionRasterDataset>()->get_FunctionArguments(arguments.out()));
        check(arguments->GetValue(Bstr("GeodataXform"), xform.out()));
        return PackObject(xform.object().get()).list<uint8_t>();
    }
    // With `colours` left at 0, the test expects the colours and the panchromatic image to move by
    // the same number of pixels.
    static HRESULT apply(const Ref<IUnknown>& dataset, const Ref<IGeodataXform>& xform, int32_t mode,
                         double colours = 0) {
        const Job job({}, newPropertySet(), nullptr);
        setProperty(job.parameters.get(), "PanToMSScalingFactor", colours);
        return applyAdjustmentXform(job, dataset.get(), xform.get(), mode, nullptr, -9999);
    }
};

// An adjustment finds an image's model whatever functions stand around it, and a reset leaves no trace.
TEST_F(ApplyXformTest, FindsTheModelInAnyChain) {
    // `photoIn` opens `frame1.tif` from this folder, so the photos have to be written first.
    writeTestPhotos(path(""), 1);
    const auto moved = testCamera(0);
    // The better camera gets film coordinates of -1597.5 + 5x and 1197.5 + 5y, which are 0 at x =
    // 319.5 and y = -239.5, and below it a centre 3 units beyond `camera.centre` along x.
    check(moved->DefineInteriorOrientation(TransformForward,
                                           Variant(std::vector<double>{-1597.5, 5, 0, 1197.5, 0, 5}).get()));
    const TestBlock::Camera camera = TestBlock::cameraOf(0);
    check(moved->putref_SensorPosition(newPoint({camera.centre[0] + 3, camera.centre[1]}, camera.centre[2]).get()));
    const struct {
        const char* name;
        Ref<IGeodataXform> own, better;
    } models[]{{"frame", testCamera(0), named(moved)}, {"RPC", rational(320), named(rational(300))}};
    for (const auto& [name, own, better] : models)
        for (const std::string chain : {"plain", "composite", "approximated", "aligned", "pansharpened"}) {
            SCOPED_TRACE(std::string(name) + ", " + chain);
            Ref<IGeodataXform> xform = own;
            if (chain == "composite") {
                const auto steps = create<ICompositeXform>(classes::CompositeXform);
                // A correction by 0 moves nothing, yet it puts the model second in the chain.
                check(steps->Add(correction(0).get()));
                check(steps->Add(own.get()));
                xform = steps;
            } else if (chain == "approximated") {
                const auto around = create<IApproximationXform>(classes::ApproximationXform);
                check(around->putref_GeodataXform(own.get()));
                xform = around;
            } else if (chain == "aligned") {
                const auto moved = create<IPolynomialXform>(classes::PolynomialXform);
                // The rational model maps to degrees: 1e-4 over a longitude scale of 0.003, times
                // 320, is about 10.7 columns, far more than the tolerance.
                const double by = own.query<IRPCXform>() ? 1e-4 : 5;
                check(moved->DefineFromControlPoints(newPoints(std::array{Coord{0, 0}}).get(),
                                                     newPoints(std::array{Coord{by, by}}).get(), 0));
                const auto steps = create<ICompositeXform>(classes::CompositeXform);
                check(steps->Add(own.get()));
                check(steps->Add(moved.get()));
                xform = steps;
            }
            const Ref<IUnknown> image = photoIn(xform), colours = photoIn(xform);
            Ref<IUnknown> whole = image;
            if (chain == "pansharpened") {
                const auto pair = create<IPansharpeningFunctionArguments>(classes::PansharpeningFunctionArguments);
                check(pair->putref_MultispectralRaster(colours.get()));
                check(pair->putref_PanchromaticRaster(image.get()));
                whole = datasetOf(classes::PansharpeningFunction, pair);
            }
            // Starts as pixel 320, 240 with height 300; `toMap` replaces it by the ground point
            // that the checks below follow.
            std::vector<WKSPointZ> ground{{320, 240, 300}};
            SensorView(own.get()).toMap(ground);
            // Corrections start from the current model. A rational one moves to where its image was aligned.
            const Coord before = pixelOf(own.query<IRPCXform>() ? image : photoIn(own), ground[0]);
            // Kept from before the first correction, as the reset at the end has to bring back
            // these bytes.
            const std::vector<uint8_t> stored = placeOf(image);
            // The second correction replaces the first: after 10 and then 7 the point must lie at
            // `before.x` + 7, not + 17.
            for (const double right : {10, 7}) {
                ASSERT_EQ(apply(whole, correction(right), Application::byTransform), S_OK);
                EXPECT_NEAR(pixelOf(image, ground[0]).x, before.x + right, 0.02);
                EXPECT_NEAR(pixelOf(image, ground[0]).y, before.y, 0.02);
                if (chain == "pansharpened") {
                    EXPECT_NEAR(pixelOf(colours, ground[0]).x, before.x + right, 0.02);
                }
            }
            if (chain == "pansharpened") {  // the colours have pixels four times as large
                // 8 panchromatic pixels times 0.25 give 2 colour pixels.
                ASSERT_EQ(apply(whole, correction(8), Application::byTransform, 0.25), S_OK);
                EXPECT_NEAR(pixelOf(image, ground[0]).x, before.x + 8, 0.02);
                EXPECT_NEAR(pixelOf(colours, ground[0]).x, before.x + 2, 0.02);
            }
            // A full model instead of a correction: the point must fall where `better` itself puts
            // it, whatever corrections came before.
            ASSERT_EQ(apply(whole, better, Application::byTransform), S_OK);
            std::vector<WKSPointZ> expected = ground;
            SensorView(better.get()).toPixels(expected);
            EXPECT_NEAR(pixelOf(image, ground[0]).x, expected[0].x, 0.02);
            ASSERT_EQ(apply(whole, nullptr, Application::reset), S_OK);
            EXPECT_EQ(placeOf(image), stored);
        }
    EXPECT_THROW(apply(nullptr, nullptr, Application::reset), Failure);
}

}  // namespace
}  // namespace vexa
