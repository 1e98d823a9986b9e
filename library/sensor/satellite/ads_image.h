// An image of an airborne ADS line scanner, read by its supplier's library, which exports these C functions:
//
//     void* AdsOpen(const char* sup, const char* cam, const char* odf, const char* adj);   null when it can't
//     void AdsClose(void* image);
//     int32_t AdsProperty(void* image, const char* name, double* value);                   0 when there is none
//     int32_t AdsImageToGround(void* image, double* points, int32_t count);                0 when it can't
//     int32_t AdsGroundToImage(void* image, double* points, int32_t count);
//     int32_t AdsTable(void* image, int32_t table, const double** numbers);                how many records there are
//
// Points are moved in place. Each has three doubles, in the image sample, line (which grows downwards) and height, on
// the ground longitude and latitude in radians and height. Records of tables 0 and 1 have 12 doubles, those of table 2
// have two. Calls are serialised, because nothing says that the library is thread-safe.
#pragma once

#include <vexa/xform.h>

#include <array>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vexa {

class AdsImage {
public:
    // The support, camera, orientation and adjusted orientation file. Raises E_FAIL when the library can't open them.
    explicit AdsImage(const std::array<std::string, 4>& files);
    ~AdsImage();
    AdsImage(const AdsImage&) = delete;
    AdsImage& operator=(const AdsImage&) = delete;

    std::optional<double> property(const std::string& name) const;
    enum Table { firstRecords, secondRecords, pairs };
    std::vector<double> table(Table which) const;

    // Moves points between image and degrees, at the points' heights.
    void move(vexaTransformDirection direction, std::span<WKSPointZ> points) const;

private:
    void* image_;
};

}  // namespace vexa
