// The images that the words of `vexa mosaic` name: files, folders, and lists of both.
#pragma once

#include <span>
#include <string>
#include <vector>

namespace host {

struct NamedImages {
    std::vector<std::string> images;
    // Maps in a folder of photos, unless they are named themselves. Mostly they were made of these photos, and would cover
    // them in the next mosaic.
    std::vector<std::string> mapsAmongPhotos;
};
NamedImages imagesNamedBy(std::span<const std::string> words, const std::string& catalog);

}  // namespace host
