// vexaengine IN.bai OUT.bao [OPTIONS]: adjusts a block of images. Who calls it, reads what came of it in the solution.
//
// An answer of 0 stands for a solution. Otherwise the reason goes to where errors go, and nothing is written.
#include "engine/solution.h"

#include "platform/com/error.h"

#include <cstdio>

int main(int count, char** words) {
    if (count < 3 || count > 4) {
        std::fprintf(stderr, "usage: vexaengine IN.bai OUT.bao [OPTIONS]\n");
        return 255;
    }
    try {
        const vexa::BlockDescription asked = vexa::BlockDescription::read(words[1]);
        const std::string kind = asked.type.substr(asked.type.rfind('/') + 1);
        const struct {
            const char* name;
            vexa::Solution (*adjust)(const vexa::BlockDescription&);
        } kinds[]{{"Frame", vexa::adjustFrames}, {"RPC", vexa::adjustScenes}, {"POLYORD", vexa::adjustMaps}};
        for (const auto& [name, adjust] : kinds)
            if (kind.starts_with(name)) {
                adjust(asked).write(words[2], asked);
                return 0;
            }
        vexa::fail(vexa::E_INVALIDARG, "Blocks of the type \"" + asked.type + "\" aren't adjusted here.");
    } catch (const std::exception& error) {
        std::fprintf(stderr, "vexaengine: %s\n", error.what());
        return 255;  // read as a negative number
    }
}
