// The command `vexa fill`: computes a raster into an existing file, tile by tile.
#include "host/bands.h"
#include "host/bar.h"
#include "host/command.h"
#include "host/interrupt.h"
#include "host/values.h"

#include <vexa/generation.h>

namespace host {

using namespace vexa;

// Opens both rasters, so the target has to exist already, and lets a helper generate the source
// into it with one instance per processor. The bar and the interrupt are made just before the work
// and live until the result is printed.
void fillRaster(const Arguments& arguments) {
    const std::vector<std::string>& words = arguments.words;
    checkCount(arguments, 2, 2, "a source and a target are needed");
    const auto source = openRaster(words[0]), target = openRaster(words[1]);
    const auto helper = create<IGenerateRasterHelper>(classes::GenerateRasterHelper);
    Ref<IPropertySet> options;
    check(helper->get_Options(options.out()), "choosing options");
    // Names that aren't wanted are left out rather than put as 0. Without either option, `_Retry_`
    // and `NOFILL` are set; `--clear` drops `NOFILL`, and `--rest` adds `_Fill_`.
    for (const auto& [name, isWanted] :
         {std::pair("_Retry_", true), {"_Fill_", arguments.has("--rest")}, {"NOFILL", !arguments.has("--clear")}})
        if (isWanted) put(options, name, 1);
    check(helper->put_InstanceCount(processorCount()), "choosing options");
    const Bar bar;
    Interrupt interrupt;
    check(helper->Generate(source.get(), nullptr, target.get(), &interrupt), "filling " + words[1]);
    if (arguments.json) std::printf("{\"target\": %s}\n", quoted(words[1]).c_str());
    else std::printf("%s is filled\n", words[1].c_str());
}

}  // namespace host
