// A host that finds the library only by its registration.
#include <vexa/host.h>
#include <vexa/pixel.h>

#include <cstdio>

int main() try {
    using namespace vexa;
    {
        const auto block = create<IPixelBlock>(classes::PixelBlock);
        check(block.query<IPixelBlockImpl>()->Init(3, 512, 512, PT_U8));
    }
    check(FreeUnusedServers());
    std::printf("A block is made.\n");
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
