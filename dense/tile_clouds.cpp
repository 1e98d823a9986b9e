/*
 * Opens the clouds of a task, keeps those with points, and holds them to one reference: the
 * task's, or else the first that a cloud names, even an empty one.
 */
#include "dense/tile_clouds.h"

#include "platform/com/error.h"

namespace vexa {

TileClouds::TileClouds(const Task& task) : reference_(task.reference) {
    for (const std::string& path : task.clouds) {
        LasFile file(path);
        if (!reference_.isKnown()) reference_ = file.reference();
        if (file.count() == 0) continue;
        // A cloud that names no reference is taken to be in the common one.
        if (file.reference().isKnown() && file.reference() != reference_)
            fail(E_INVALIDARG,
                 path + " has another spatial reference than the surface, which is in " + reference_.name() + ".");
        files_.push_back(std::move(file));
    }
}

}  // namespace vexa
