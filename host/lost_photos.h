// Handles photos for which an adjustment found no position. They would cover other images at a wrong place, so they are
// excluded from the mosaic dataset until the next adjustment or until it is undone. Images that users excluded stay
// excluded. The solution table tells them apart, because it lists only the former.
#pragma once

#include "host/registration_tables.h"
#include "host/rows.h"

#include <array>
#include <cmath>
#include <string>
#include <vector>

namespace host {

class LostPhotos {
public:
    explicit LostPhotos(const RegistrationTables& tables) : tables_(tables) {}

    std::vector<std::string> setAside(const std::string& among = imagesInUse) const {  // returns their names
        const Ref<ITable> solution = tables_.find(RegistrationTables::solution);
        if (!solution) return {};
        Ref<IStringArray> names;
        check(registration_->ExcludeImagesByRMS(tables_.catalog().get(), where(among).get(), noPlaceRMS - 1,
                                                solution.get(), nullptr, names.out()),
              "setting photos aside");
        std::vector<std::string> all = names ? textsIn(names.get()) : std::vector<std::string>();
        for (std::string& one : all) one.erase(0, one.find('\t') + 1);
        return all;
    }
    std::string bringBack() const {  // returns the SQL clause that selects them
        std::string lost = "0", returnedIds = "0";
        if (const Ref<ITable> solution = tables_.find(RegistrationTables::solution))
            eachRow(solution.get(), "RMS >= " + std::to_string(noPlaceRMS), std::array{"ImageID"},
                    [&](int64_t, const auto& image) { lost += ", " + std::to_string(std::lround(image[0])); });
        eachRow(tables_.catalog().get(), "Category = 5 AND OBJECTID IN (" + lost + ")", std::array<const char*, 0>{},
                [&](int64_t image, const auto&) { returnedIds += ", " + std::to_string(image); });
        const std::string clause = "OBJECTID IN (" + returnedIds + ")";
        constexpr int32_t reactivate = 4;
        if (returnedIds != "0")
            check(registration_->ApplyAdjustment(tables_.catalog().get(), where(clause).get(), reactivate, nullptr,
                                                 nullptr, nullptr, 0, nullptr, nullptr, nullptr),
                  "bringing photos back");
        return clause;
    }
    void forget() const {  // from now on, these photos count as excluded by the user
        if (const Ref<ITable> solution = tables_.find(RegistrationTables::solution))
            check(solution->DeleteSearchedRows(where("RMS >= " + std::to_string(noPlaceRMS)).get()),
                  "forgetting photos");
    }

private:
    const RegistrationTables& tables_;
    const Ref<IImageOperation> registration_ = create<IImageOperation>(classes::ImageRegistration);
};

// Includes the lost photos for the lifetime of this object, for operations that need all images.
class LostPhotosShown {
public:
    explicit LostPhotosShown(const RegistrationTables& tables) : photos_(tables), selection_(photos_.bringBack()) {}
    ~LostPhotosShown() {
        try {
            photos_.setAside(selection_);
        } catch (const std::exception& failure) {
            std::fprintf(stderr, "%s\n", failure.what());
        }
    }
    LostPhotosShown(const LostPhotosShown&) = delete;

private:
    LostPhotos photos_;
    std::string selection_;
};

}  // namespace host
