// Finds photos that are in a catalog twice, linked to by another name or copied. A photo that is tied to itself says
// nothing about the ground.
#pragma once

#include "platform/core/file_stamp.h"

#include <fstream>
#include <map>
#include <optional>

namespace vexa {

class KnownPhotos {
public:
    // Returns an earlier photo with the same bytes; without one, remembers this photo. Photos that aren't on the disk
    // are always new.
    std::optional<int32_t> find(int32_t id, const std::string& path) {
        const FileStamp stamp = stampOf(path);
        if (stamp.size == 0) return std::nullopt;
        const Key key{stamp.size, middleOf(path, stamp.size)};
        const auto [first, end] = photos_.equal_range(key);
        for (auto known = first; known != end; ++known)
            if (isSame(known->second.path, path)) return known->second.id;
        photos_.emplace(key, Photo{id, path});
        return std::nullopt;
    }

private:
    using Key = std::pair<uint64_t, std::string>;
    struct Photo {
        int32_t id;
        std::string path;
    };
    static std::string middleOf(const std::string& path, uint64_t size) {
        std::string bytes(64, '\0');
        std::ifstream file(path, std::ios::binary);
        file.seekg(static_cast<std::streamoff>(size / 2));
        file.read(bytes.data(), static_cast<std::streamsize>(bytes.size()));
        return bytes;
    }
    static bool isSame(const std::string& a, const std::string& b) {
        std::ifstream firstFile(a, std::ios::binary), secondFile(b, std::ios::binary);
        std::string here(1 << 16, '\0'), there = here;
        do {
            firstFile.read(here.data(), static_cast<std::streamsize>(here.size()));
            secondFile.read(there.data(), static_cast<std::streamsize>(there.size()));
            if (firstFile.gcount() != secondFile.gcount() || here != there) return false;
        } while (firstFile.gcount() > 0);
        return firstFile.eof() && secondFile.eof();
    }

    std::multimap<Key, Photo> photos_;
};

}  // namespace vexa
