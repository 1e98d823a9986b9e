// Chooses which images are compared with each other, and where: in square blocks of the ground that several of them see
// or, with one block for each image, as wholes. It only knows footprints and the cameras' places, and reads no pixels.
//
//     TiePointPlan plan(images, options);
//     for (TiePointPlan::Block block; plan.nextBlock(block);) ...   // block.images: the block's own image first, then its partners
//
// The same images and options give the same blocks.
#pragma once

#include "registration/base/mask_areas.h"
#include "registration/base/overlaps.h"
#include "registration/base/sample_grid.h"
#include "registration/tie_points/flight.h"

#include <random>
#include <set>

namespace vexa {

struct PlanOptions {
    int32_t blockSize = 512, blockCount = 9;  // pixels along a side; blocks for each image, 1: whole images
    bool drawsMore = false;                   // adds random places when the fixed ones aren't enough
    int32_t enoughMatched = 0;                // ends an image after so many blocks have matched; 0: all are tried
    bool pairsOnce = false;                   // one block is enough for two images
    bool wantsPartners = true;                // false: a block has all images that see it
    PairMethods methods;
    bool isLowAccuracy = false;  // the cameras' places are inexact: footprints are enlarged
    MaskAreas mask;
    std::set<int32_t> onlyImages;                            // ids; empty: all images
    std::map<std::pair<int32_t, int32_t>, double> likeness;  // of two images by their ids, the lower one first
};

class TiePointPlan {
public:
    // Images without a footprint don't take part. Raises E_FAIL when no image tells a cell size by which blocks could
    // be made.
    TiePointPlan(std::vector<PlannedImage> images, PlanOptions options);

    struct Block {
        int32_t image = 0;  // the image that it was chosen for
        Box2 extent;
        int32_t columns = 0, rows = 0;
        std::vector<int32_t> images;
    };
    bool nextBlock(Block& block);
    void addMatched(int32_t image) { ++matchedBlocks_[image]; }

    size_t finishedCount() const { return nextImage_; }  // how many images are done
    size_t size() const { return images_.size(); }
    const std::vector<PlannedImage>& images() const { return images_; }  // in the order in which they were taken

private:
    struct Candidate {
        size_t image;
        double score, distance;  // covered share of the block; squared distance
    };
    struct Candidates {
        bool hasCurrent = false;  // whether the current image would be one
        std::array<std::vector<Candidate>, 6> directions;
    };
    using Cell = SampleGrid::Cell;

    bool wholeImages() const { return options_.blockCount == 1; }
    void startImage();
    bool chooseCell(Cell& cell);
    bool takeCell(const Cell& cell, Block& block);
    void size(Block& block) const;
    std::optional<Box2> searchArea(size_t image) const;
    std::vector<size_t> partners(const std::optional<Box2>& area, const Box2& extent);
    bool isWanted(size_t image) const;
    Candidates candidatesFor(const std::optional<Box2>& area, const Box2& extent) const;
    void select(const Candidate& one, std::vector<size_t>& selected);
    void selectAround(Candidates& candidates, double minScore, std::vector<size_t>& selectedImages);
    void claim(size_t image, bool isNeeded);
    void addNeighbours(std::vector<size_t>& selectedImages) const;

    std::vector<PlannedImage> images_;
    PlanOptions options_;
    Overlaps footprints_;
    std::map<int32_t, size_t> places_;  // indices of images, by their ids
    std::optional<SampleGrid> grid_;
    std::map<int32_t, int32_t> matchedBlocks_;
    std::mt19937 random_;

    size_t nextImage_ = 0, currentImage_ = 0;
    int32_t left_ = 0;  // blocks that the current image still gets
    CellWindow window_;
    size_t fixedSampleCount_ = 0;
    std::set<Cell> triedCells_;
    Cell cell_;
    bool isPartial_ = false;
    std::vector<std::set<Cell>> claims_;  // the blocks that each image shall use
    std::set<Cell> ownClaims_;            // those of the current image
    std::set<std::pair<size_t, size_t>> pairs_;
};

// The places where blocks are tried first in a window of cells: the middle, the corners, and places between them.
SampleGrid::Cell samplePlace(size_t index, const CellWindow& window);
constexpr size_t samplePlaces = 25;

}  // namespace vexa
