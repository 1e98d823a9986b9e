/*
 * Forwards calls on one open scanner image to C functions that are loaded at run time from the
 * supplier's library. The constructor opens the image and the destructor closes it; in between,
 * the handle is passed to each call. One lock for the whole process covers these calls and the
 * search for the library. Moving points also converts between y upwards and lines downwards, and
 * between degrees and radians.
 */
#include "sensor/satellite/ads_image.h"

#include "platform/com/error.h"
#include "platform/core/settings.h"
#include "xform/supplier_library.h"

#include <cmath>
#include <mutex>
#include <numbers>

namespace vexa {
namespace {

struct Library {
    using Move = int32_t(void* image, double* points, int32_t count);
    void* (*open)(const char* sup, const char* cam, const char* odf, const char* adj) = nullptr;
    void (*close)(void* image) = nullptr;
    int32_t (*property)(void* image, const char* name, double* value) = nullptr;
    Move *toGround = nullptr, *toImage = nullptr;
    int32_t (*table)(void* image, int32_t table, const double** numbers) = nullptr;
    // Has to stay the last member. Members are initialised in the order of their declaration, so
    // the nulls above would otherwise overwrite the pointers that take() fills in.
    bool isThere = SupplierLibrary(setting(RasterRegistry::path, "ADSLibrary").value_or(""))
                       .take("AdsOpen", open, "AdsClose", close, "AdsProperty", property, "AdsImageToGround", toGround,
                             "AdsGroundToImage", toImage, "AdsTable", table);
};
std::mutex calling;
// To be called with the lock held. The library is looked for until it is found, since the setting with its path may be
// made later.
const Library& library() {
    static Library found;
    // A failed search is followed by a new one at the next call, which reads the setting again.
    // Once found, the functions stay for the rest of the process.
    if (!found.isThere) found = Library();
    if (!found.isThere)
        fail(E_FAIL, "Images of ADS scanners need their supplier's library, which the setting \"ADSLibrary\" names.");
    return found;
}

}  // namespace

AdsImage::AdsImage(const std::array<std::string, 4>& files) {
    const std::lock_guard lock(calling);
    image_ = library().open(files[0].c_str(), files[1].c_str(), files[2].c_str(), files[3].c_str());
    // Throwing here means that the destructor won't run, so a null handle is never closed.
    if (!image_) fail(E_FAIL, "The library for ADS scanners can't open " + files[0] + " and the files beside it.");
}
AdsImage::~AdsImage() {
    const std::lock_guard lock(calling);
    library().close(image_);
}

std::optional<double> AdsImage::property(const std::string& name) const {
    const std::lock_guard lock(calling);
    double value = 0;
    return library().property(image_, name.c_str(), &value) ? std::optional(value) : std::nullopt;
}

std::vector<double> AdsImage::table(Table which) const {
    const std::lock_guard lock(calling);
    const double* numbers = nullptr;
    const int32_t count = library().table(image_, which, &numbers);
    if (!numbers || count <= 0) return {};
    // The count is of records, not of numbers: two records of 12 give 24 doubles. They are copied
    // while the lock is still held.
    return {numbers, numbers + static_cast<size_t>(count) * (which == pairs ? 2 : 12)};
}

void AdsImage::move(vexaTransformDirection direction, std::span<WKSPointZ> points) const {
    constexpr double degree = std::numbers::pi / 180;
    const bool toGround = direction == TransformForward;
    std::vector<WKSPointZ> movedPoints;
    // The sum is NAN or infinite as soon as one coordinate is, so one test covers three. Such
    // points are kept from the library.
    for (const WKSPointZ& p : points)
        if (std::isfinite(p.x + p.y + p.z))
            movedPoints.push_back(toGround ? WKSPointZ{p.x, -p.y, p.z} : WKSPointZ{p.x * degree, p.y * degree, p.z});
    {
        const std::lock_guard lock(calling);
        const auto convert = toGround ? library().toGround : library().toImage;
        // The results go to a separate list, so the caller's points are unchanged when this fails.
        if (!movedPoints.empty() && !convert(image_, &movedPoints[0].x, static_cast<int32_t>(movedPoints.size())))
            fail(E_FAIL, "The library for ADS scanners can't move these points.");
    }
    // Walks both lists in step. This works because the test below sees the same unchanged
    // coordinates as the one that filled the list.
    auto nextMoved = movedPoints.begin();
    for (WKSPointZ& p : points) {
        if (!std::isfinite(p.x + p.y + p.z)) {
            p.x = p.y = NAN;
            continue;
        }
        const WKSPointZ& to = *nextMoved++;
        p.x = toGround ? to.x / degree : to.x;
        p.y = toGround ? to.y / degree : -to.y;
    }
}

}  // namespace vexa
