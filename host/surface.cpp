// The command `vexa surface`: interpolates a raster of heights between points.
#include "host/bands.h"
#include "host/bar.h"
#include "host/interrupt.h"
#include "host/registration_tables.h"
#include "host/rows.h"
#include "host/values.h"

#include <vexa/raster_dataset.h>
#include <vexa/spatial_reference.h>

#include <cstdio>
#include <cstdlib>
#include <map>

namespace host {
using namespace vexa;

// Heights without a vertical reference have the unit of their map. On maps in feet, elevation models are often in metres
// all the same, and nothing in the file tells so.
void warnOfUntoldUnit(const Ref<IRasterDataset>& heights, const std::string& name) {
    Ref<ISpatialReference> reference;
    check(heights.query<IGeoDataset>()->get_SpatialReference(reference.out()), "reading the reference");
    if (!reference.query<IProjectedCoordinateSystem>()) return;
    int32_t vertical = 0, map = 0;
    double metresPerUnit = 1;
    check(reference->get_VerticalCode(&vertical), "reading the reference");
    check(reference->get_UnitFactor(&metresPerUnit), "reading the reference");
    if (vertical != 0 || metresPerUnit == 1) return;
    check(reference->get_FactoryCode(&map), "reading the reference");
    std::fprintf(
        stderr,
        "%s doesn't tell the unit of its heights, so they count in that of its map. If they are metres, that is "
        "the wrong unit: fill from a copy that says so. vexa copy %s COPY.tif reference=EPSG:%s+5703 makes it.\n",
        name.c_str(), name.c_str(), map > 0 ? std::to_string(map).c_str() : "CODE");
}

// Earlier versions didn't store how exact heights are. Where photos were taken almost from one place, such heights are
// metres off.
void warnOfUntoldErrors(const Ref<IUnknown>& points, const std::string& catalog) {
    int32_t field = -1;
    check(points.query<ITable>()->FindField(Bstr("StdZ"), &field), "reading the adjusted points");
    if (field < 0)
        std::fprintf(
            stderr,
            "%s doesn't tell how exact its heights are, so the surface may have wrong pits and peaks, above all "
            "at its edge. Run `vexa adjust %s` again, and then this command with a new file name.\n",
            catalog.c_str(), catalog.c_str());
}

void makeSurface(const Arguments& arguments) {
    checkCount(arguments, 2, 2, "points and a new raster are needed");
    const std::string &source = arguments.words[0], &target = arguments.words[1];
    const std::map<std::string, const char*> methods{
        {"triangles", "TRIANGULATION"}, {"natural", "NATURAL_NEIGHBOR"}, {"distances", "IDW"}};
    const auto method = methods.find(arguments.text("method", "triangles"));
    if (method == methods.end())
        throw Usage("there is no method \"" + arguments.text("method") + "\"; known are triangles, natural, distances");
    // A map of photos needs the ground: over a surface that climbs each roof, straight edges become waves.
    const bool isOfImages = endsInExtension(source, ".qmd");
    const std::string otherHeights = arguments.text("fill"),
                      ground = lowerCase(arguments.text("ground", isOfImages ? "yes" : "no"));
    if (ground != "yes" && ground != "no") throw Usage("ground=" + ground + " is neither yes nor no");
    const double cell = arguments.has("cellsize") ? cellSizeIn(arguments) : 0;

    Ref<IUnknown> points;
    if (isOfImages) {
        points = RegistrationTables(source).findInForce(RegistrationTables::solutionPoints);
        if (!points) throw std::runtime_error("there are no adjusted points yet: `vexa adjust` makes them");
        const std::string adjustment = adjustmentOf(source);
        if (adjustment == "POLYORD0") throw std::runtime_error("images that lie in a map already tell no heights");
        if (adjustment == "Frame") warnOfUntoldErrors(points, source);
    } else {
        const auto place = create<IPropertySet>(classes::PropertySet);
        put(place, "path", source);
        points = place;
    }
    const Ref<IRasterDataset> fill = otherHeights.empty() ? nullptr : openRaster(otherHeights);
    if (fill) warnOfUntoldUnit(fill, otherHeights);
    Ref<IDataset> surface;
    Interrupt interrupt;
    const auto registration = create<IImageOperation>(classes::ImageRegistration);
    // Photos show more ground than the points cover. Drawn over a surface that ends before, they would have stairs as
    // edges.
    if (isOfImages && ground == "yes")
        check(registration.query<IImageRegistration>()->SetParameter(Bstr("ExtendToImages"), Value(true)),
              "setting up");
    const TellingBar bar;
    check(registration->InterpolateDSM(Bstr(target), nullptr, points.get(), cell, cell, 0, 0, 0, nullptr, fill.get(),
                                       ground == "yes" ? VARIANT_TRUE : VARIANT_FALSE, Bstr(method->second), 255,
                                       &interrupt, surface.out()),
          "making " + target);
    std::printf(arguments.json ? "{\"target\": %s}\n" : "%s is written\n",
                (arguments.json ? quoted(target) : target).c_str());
}

}  // namespace host
