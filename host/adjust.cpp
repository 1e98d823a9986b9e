// Puts the images of a mosaic dataset where the ground is, by the points that they share, and back.
#include "host/bands.h"
#include "host/bar.h"
#include "host/interrupt.h"
#include "host/registration_tables.h"
#include "host/rows.h"

#include <vexa/raster_dataset.h>

#include <algorithm>
#include <cstdio>

namespace host {
namespace {

using namespace vexa;

VARIANT flag() {
    VARIANT value{};
    value.vt = VT_BOOL;
    value.boolean = VARIANT_TRUE;
    return value;
}

}  // namespace

std::string adjustmentOf(const std::string& catalog) {
    for (const std::string& image : itemsOf(catalog)) {
        Ref<IGeodataXform> way;
        if (const auto placed = openRaster(image).query<IGeoDataset2>())
            check(placed->get_GeodataXform(way.out()), "reading the way to the map");
        if (const std::string sensor = way ? sensorIn(way) : ""; !sensor.empty())
            return sensor.starts_with("rational") ? "RPC" : "Frame";
    }
    return "POLYORD0";
}

void adjustMosaic(const Arguments& arguments) {
    std::vector<std::string> words = arguments.words;
    const bool undo = std::erase(words, "--undo") > 0;
    if (words.size() != 1) throw Usage("one mosaic dataset is needed");
    const RegistrationTables tables(words[0]);
    const auto registration = create<IImageOperation>(classes::ImageRegistration);
    check(registration.query<IImageRegistration>()->SetParameter(Bstr("AdjustFootprints"), flag()), "setting up");
    constexpr int32_t byTransform = 3, reset = 2;
    constexpr double noOffset = -9999;
    Interrupt interrupt;  // until the end: between two steps somebody may want to stop, too
    const auto apply = [&](int32_t mode, ITable* solution) {
        const Bar bar;
        check(registration->ApplyAdjustment(tables.catalog().get(), nullptr, mode, solution, nullptr, nullptr, noOffset,
                                            nullptr, nullptr, &interrupt),
              "moving the images");
    };
    if (undo) {
        apply(reset, nullptr);
        std::printf(arguments.json ? "{\"undone\": true}\n" : "all images are back in their first places\n");
        return;
    }
    const Ref<ITable> points = tables.find(RegistrationTables::tiePoints);
    if (!points) throw std::runtime_error("there are no tie points yet: `vexa tiepoints` finds them");
    EarlierRows solution(tables.open(RegistrationTables::solution)),
        solutionPoints(tables.open(RegistrationTables::solutionPoints)),
        pairs(tables.open(RegistrationTables::pairQuality));
    constexpr auto shown = "Category = 1";  // others were set aside
    const auto filter = create<IQueryFilter>(classes::QueryFilter);
    check(filter->put_WhereClause(Bstr(shown)), "setting up");
    const std::string type = adjustmentOf(words[0]);
    // Lenses are seldom known as well as the points show them; what those don't settle stays as it is.
    const Bstr options(type == "Frame" ? "CalibrateF=1;CalibrateK=1" : "");
    const auto messages = create<IPropertySet>(classes::PropertySet);
    {
        const Bar bar;
        check(registration->ComputeBlockAdjustment(tables.catalog().get(), filter.get(), points.get(), nullptr,
                                                   tables.find(RegistrationTables::orientation).get(), Bstr(type),
                                                   options, solution.table(), solutionPoints.table(), pairs.table(),
                                                   messages.get(), &interrupt),
              "adjusting");
    }
    apply(byTransform, solution.table());
    for (EarlierRows* rows : {&solution, &solutionPoints, &pairs}) rows->remove();

    const int64_t moved = countOf(tables.catalog().get(), "Alignment = 2 AND Category = 1"),
                  all = countOf(tables.catalog().get(), shown);
    const auto told = textsIn(messages.get()), leftOut = leftOutOf(registration.get());
    if (arguments.json) {
        std::printf("{\"adjusted\": %lld, \"images\": %lld", static_cast<long long>(moved),
                    static_cast<long long>(all));
        for (const auto& [name, text] : told) std::printf(", %s: %s", quoted(name).c_str(), quoted(text).c_str());
        std::printf(", \"leftOut\": %s}\n", asJson(leftOut).c_str());
    } else {
        for (const auto& [id, reason] : leftOut)
            std::fprintf(stderr, "image %s stays where it was: %s\n", id.c_str(), reason.c_str());
        for (const auto& [name, text] : told)  // "Messages[1]" says "[Info]24 images ..."
            if (name.starts_with("Messages[")) std::printf("%s\n", text.substr(text.find(']') + 1).c_str());
            else std::printf("%s: %s\n", name.c_str(), text.c_str());
        std::printf("%lld of %lld images lie where the ground is\n", static_cast<long long>(moved),
                    static_cast<long long>(all));
    }
}

}  // namespace host
