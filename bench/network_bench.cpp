// Builds an image network (structure from motion) from tracks on standard input: the camera (focal length, principal
// point, K1, K2, P1, P2), the numbers of images, points and observations, and each observation as image, point, x and
// y. Prints the time in seconds, and the position of each image that could be placed.
#include "adjustment_engine/network.h"
#include "bench/measure.h"

int main() {
    vexa::Block block;
    vexa::BlockCamera camera;
    size_t images = 0, points = 0, sights = 0;
    if (std::scanf("%lf %lf %lf %lf %lf %lf %lf %zu %zu %zu", &camera.focalLength, &camera.principalPoint.x,
                   &camera.principalPoint.y, &camera.lens[1], &camera.lens[2], &camera.lens[4], &camera.lens[5],
                   &images, &points, &sights) != 10)
        return 1;
    block.cameras = {camera};
    block.images.resize(images), block.points.resize(points), block.sights.resize(sights);
    for (vexa::Sight& sight : block.sights)
        if (std::scanf("%d %d %lf %lf", &sight.image, &sight.point, &sight.pixel.x, &sight.pixel.y) != 4) return 1;
    std::printf("%.3f\n", bestSeconds(1, [&] { vexa::buildNetwork(block); }));
    for (size_t i = 0; i < images; ++i)
        if (const auto& [x, y, z] = block.images[i].centre; block.images[i].isPlaced)
            std::printf("%zu %.9f %.9f %.9f\n", i, x, y, z);
}
