// Recognises images whose files were moved to another folder, or copied there before the old ones were deleted. Their
// rows then move with them, and keep their corrections. A new image that could be two missing ones is taken for none.
#pragma once

#include "platform/mosaic/item_record.h"

#include <map>
#include <tuple>

namespace vexa {

// Identifies an image independently of its folder: the name, and the upper left corner in the map.
using ImageMark = std::tuple<std::string, int64_t, int64_t>;
ImageMark markOf(const ItemRecord& image);

// The images of a catalog whose files are gone.
class MovedImages {
public:
    void add(int64_t row, const ItemRecord& missingImage);
    // Returns the row of the same image at its old path, once; 0 if there is none, or several match.
    int64_t popRowOf(const ImageMark& mark, const ItemRecord& image);

private:
    struct MissingFile {
        int64_t row = 0, content = 0, time = 0, stamp = 0;
        bool isSame(const ItemRecord& image) const;
    };
    std::multimap<ImageMark, MissingFile> missingFiles_;
};

}  // namespace vexa
