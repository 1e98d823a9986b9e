// Remembers which catalogs have their images as the files are now. A host may open a catalog of catalogs for each request,
// and must not go through all images below it each time.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace vexa {

// A catalog while the calling thread compares its images with their files.
class FollowedCatalog {
public:
    explicit FollowedCatalog(const std::string& path);
    ~FollowedCatalog();
    FollowedCatalog(const FollowedCatalog&) = delete;

    // To follow a catalog among the images, its own images are followed first, and it may be opened several times. Each
    // catalog has its turn only once until the outermost is done. If catalogs were renamed so that one shows itself,
    // this ends where it began.
    bool isNew() const { return isNew_; }
    void add(const std::string& image);
    void remember() const;  // call it if no image has changed

    struct State {
        int64_t ofFile = 0;
        uint64_t foundElsewhere = 0;
        int64_t nextLook = 0;
        std::vector<std::string> catalogs;  // among its images
    };

private:
    const std::string path_;
    const bool isOutermost_, isNew_;
    const int64_t start_;
    State state_;
    int64_t images_ = 0;
};

// Tells whether a catalog and those below it are as they were when they were last followed. Their images are looked at
// again after a while, and as soon as any image was found to differ from its row.
bool isFollowed(const std::string& catalog);

}  // namespace vexa
