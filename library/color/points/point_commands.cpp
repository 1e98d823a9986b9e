// The command that reads the colours of one image at places on the ground, and the generator that makes such a command
// for each image of a job. A command has either a single image, or also the neighbours in which its places are
// searched.
#include <vexa/color_correction.h>

#include "color/points/point_request.h"
#include "command/commander.h"
#include "command/new_command.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/text.h"

namespace vexa {
namespace {

// Init stores a job with its images, isReady checks it and copies its counts into fields, and Next
// then hands out one command per call until no image is left. Each command carries a property set
// that Next fills, with help from addNeighbours if the job is paired. On the worker's side,
// matchPointColor passes such a set to answerPoints. The property names written by Next and
// addNeighbours must therefore agree with the pattern given to the handler at the end.
constexpr auto commandName = "ParaMatchPointColor";

class ColorBMCommands final : public Object<ColorBMCommands, IColorBMCommands> {
public:
    static constexpr Guid clsid = classes::ColorBMCommands;
    static constexpr auto className = "ColorBMCommands";
    static constexpr bool raisesErrors = true;

    // Returns S_FALSE for a job that is incomplete or inconsistent.
    HRESULT Init(BSTR name, IPropertySet* job, IUnknown* images) override {
        if (!job || !images) return E_POINTER;
        return guarded([&] {
            name_ = bstrToUtf8(name);
            job_ = Ref(job);
            images_ = queryAs<IUnknownArray>(images);
            nextImage_ = 0;
            try {
                // A rejected job remains stored, but total_ is then 0, so Next makes no command
                // for it.
                return isReady(Args(Variant(job_))) ? S_OK : S_FALSE;
            } catch (const Failure&) {
                return S_FALSE;
            }
        });
    }
    HRESULT get_TotalPairs(int32_t* count) override { return give(count, pairs_); }
    // The count can't change once a job is set, because the job's list of partners depends on it.
    HRESULT put_TotalPairs(int32_t count) override {
        // This also applies after Init has answered S_FALSE, since the job is stored before it is
        // checked.
        if (job_) return E_FAIL;
        return pairs_ = count, S_OK;
    }
    HRESULT Next(IRasterCommand** command) override {
        if (!command) return E_POINTER;
        *command = nullptr;
        if (name_.empty()) return E_FAIL;
        // An unknown command name gives S_OK with a null command, whereas S_FALSE means that no
        // command is left.
        if (!equalNoCase(name_, commandName)) return S_OK;
        if (!job_ || !images_) return S_FALSE;
        return guarded([&] {
            while (nextImage_ < total_) {
                // The index advances before the image is examined, so an image skipped below isn't
                // visited again by the next call.
                const int32_t image = nextImage_++;
                const auto set = newPropertySet();
                // The same property holds the image itself here, but an array of images in a
                // paired job.
                if (!isPaired_) setProperty(set.get(), "GitOneImageNeighbors", Variant(imageAt(image)));
                else if (!addNeighbours(set.get(), image)) continue;
                // Image numbers in properties count from 1, while nextImage_ and imageAt count
                // from 0.
                setProperty(set.get(), "CurrentImgID", Variant(image + 1));
                setProperty(set.get(), "GetPixelType", Variant(mode_));
                return give(command, newCommand(commandName, image + 1, Variant(set)));
            }
            return S_FALSE;
        });
    }

private:
    // Sets total_ only after every check has passed. A missing number, a number below its minimum
    // or a missing array gives false, and Init treats a Failure thrown on the way in the same
    // manner.
    bool isReady(const Args& job) {
        const auto take = [&](const char* name, int32_t least, int32_t& to) {
            return job.has(name) && (to = job.number<int32_t>(name, 0)) >= least;
        };
        int32_t count = 0;
        total_ = 0;
        if (!take("TotalImages", 3, count) || !take("GetPixelType", 0, mode_) || !images_) return false;
        isPaired_ = mode_ == 1;
        int32_t given = 0;
        check(images_->get_Count(&given));
        // More images than TotalImages are accepted, and the surplus is ignored.
        if (given < count) return false;
        if (isPaired_) {
            int32_t number = 0;
            // In a paired job this replaces a count set through put_TotalPairs.
            if (!take("TotalPairs", 2, pairs_)) return false;
            for (const char* name : {"TotalGrdPts", "TotalBufPts", "PointDensity"})
                if (!take(name, 3, number)) return false;
            for (const char* name : {"GitGrdPtIndex", "GitGrdImgIndex", "GitImgPtIndex"})
                if (!job.object<ILongArray>(name)) return false;
            if (!job.object<IDoubleArray>("GitGroundCoord")) return false;
            const auto partners = job.object<ILongArray>("GitPartners");
            if (!partners) return false;
            partners_ = valuesOf(partners.get());
            for (const int32_t partner : partners_)
                if (partner > count) return false;
        }
        total_ = count;
        return true;
    }
    Ref<IUnknown> imageAt(int32_t index) const {
        Ref<IUnknown> image;
        check(images_->get_Element(index, image.out()));
        return image;
    }
    // Returns false for an image without neighbours.
    bool addNeighbours(IPropertySet* set, int32_t image) const {
        std::vector<int32_t> ownPartners;
        const auto sets = create<IUnknownArray>(classes::UnknownArray);
        // The image itself comes first, followed by its neighbours in the order of the partner
        // list.
        check(sets->Add(imageAt(image).get()));
        // With two pairs, image 1 owns the entries 2 and 3. The product is formed as size_t so
        // that it can't overflow int32_t, and the limit lets a list that is too short simply yield
        // fewer partners.
        const size_t begin = std::min(static_cast<size_t>(image) * static_cast<size_t>(pairs_), partners_.size());
        for (size_t i = begin; i < std::min(begin + static_cast<size_t>(pairs_), partners_.size()); ++i) {
            if (partners_[i] < 1) continue;
            ownPartners.push_back(partners_[i]);
            check(sets->Add(imageAt(partners_[i] - 1).get()));
        }
        if (ownPartners.empty()) return false;
        for (const char* name : {"TotalPairs", "TotalGrdPts", "TotalBufPts", "PointDensity", "GitGrdPtIndex",
                                 "GitGrdImgIndex", "GitImgPtIndex", "GitGroundCoord", "SpatialReference"})
            if (const auto value = findProperty(job_.get(), name)) setProperty(set, name, *value);
        // Empty slots were dropped, so this count can be lower than TotalPairs, and GitPartners
        // holds just this image's partners.
        setProperty(set, "CurrentPairs", Variant(static_cast<int32_t>(ownPartners.size())));
        setProperty(set, "GitPartners", Variant(newLongArray(ownPartners)));
        setProperty(set, "GitOneImageNeighbors", Variant(sets));
        return true;
    }

    std::string name_;
    Ref<IPropertySet> job_;
    Ref<IUnknownArray> images_;
    std::vector<int32_t> partners_;  // `pairs_` image numbers for each image; below 1: none
    // total_ is the number of images Next may go through, and nextImage_ is the index of the one
    // it looks at next.
    int32_t pairs_ = 0, total_ = 0, mode_ = 0, nextImage_ = 0;
    bool isPaired_ = false;
};
REGISTER_CLASS(ColorBMCommands);

HRESULT matchPointColor(const Args& args, Variant& result) {
    try {
        result = Variant(answerPoints(args));
        return S_OK;
    } catch (const Failure& failure) {
        // A cancellation keeps its own code, and any other failure is reported as E_FAIL with its
        // text.
        fail(failure.code() == E_CANCELLED ? E_CANCELLED : E_FAIL, failure.text());
    }
}
// The properties in brackets are the ones addNeighbours adds. A command for a single image has
// only the first three.
CommandHandler matching{commandName, &matchPointColor,
                        "CurrentImgID:number GetPixelType:number GitOneImageNeighbors "
                        "[TotalPairs:number CurrentPairs:number TotalGrdPts:number TotalBufPts:number "
                        "PointDensity:number GitPartners GitGrdPtIndex GitGrdImgIndex GitImgPtIndex GitGroundCoord "
                        "SpatialReference]"};

}  // namespace
}  // namespace vexa
