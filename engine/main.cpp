// vexaengine IN.bai OUT.bao [OPTIONS]: adjusts a block of images. Its callers read the results from the solution.
//
// The program returns 0 when it has written a solution. Otherwise the reason goes to standard error, and there is no
// solution.
#include "engine/solution.h"

#include "adjustment_engine/documents.h"
#include "platform/com/error.h"
#include "platform/core/path.h"

#include <cstdio>

int main(int count, char** words) {
    if (count < 3 || count > 4) {
        std::fprintf(stderr, "usage: vexaengine IN.bai OUT.bao [OPTIONS]\n");
        return 255;
    }
    try {
        const std::string solution = words[2];
        vexa::Progress progress(vexa::withExtension(solution, vexa::names::progressEnding));
        progress.beginStage(0.1);
        const vexa::BlockDescription description = vexa::BlockDescription::read(words[1]);
        const std::string kind = description.type.substr(description.type.rfind('/') + 1);
        const struct {
            const char* name;
            vexa::Solution (*adjust)(const vexa::BlockDescription&, vexa::Progress&);
        } kinds[]{{"Frame", vexa::adjustFrames}, {"RPC", vexa::adjustScenes}, {"POLYORD", vexa::adjustMaps}};
        for (const auto& [name, adjust] : kinds)
            if (kind.starts_with(name)) {
                adjust(description, progress).write(solution, description);
                return 0;
            }
        vexa::fail(vexa::E_INVALIDARG, "Blocks of the type \"" + description.type + "\" aren't adjusted here.");
    } catch (const std::exception& error) {
        std::fprintf(stderr, "vexaengine: %s\n", error.what());
        return 255;  // callers read it as -1
    }
}
