// An image of an ADS scanner, as its supplier's library knows it. That library offers these C functions:
//
//     void* AdsOpen(const char* sup, const char* cam, const char* odf, const char* adj);   null when it can't
//     void AdsClose(void* image);
//     int32_t AdsProperty(void* image, const char* name, double* value);                   0 when there is none
//     int32_t AdsImageToGround(void* image, double* points, int32_t count);                0 when it can't
//     int32_t AdsGroundToImage(void* image, double* points, int32_t count);
//     int32_t AdsTable(void* image, int32_t table, const double** numbers);                how many records there are
//
// Points are three doubles each, moved in place: sample, line (which grows downwards) and height; longitude and latitude in
// radians, and height. Tables 0 and 1 have records of 12 doubles, table 2 of two. Nothing is known of the library's threads,
// so it is called by one at a time.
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
    // Its support, camera, orientation and adjusted orientation files. Raises E_FAIL when they can't be opened.
    explicit AdsImage(const std::array<std::string, 4>& files);
    ~AdsImage();
    AdsImage(const AdsImage&) = delete;
    AdsImage& operator=(const AdsImage&) = delete;

    std::optional<double> property(const std::string& name) const;
    enum Table { firstRecords, secondRecords, pairs };
    std::vector<double> table(Table which) const;

    // Between the space of images and degrees, at the heights of the points.
    void move(vexaTransformDirection direction, std::span<WKSPointZ> points) const;

private:
    void* image_;
};

}  // namespace vexa
