/*
 * Keeps the matches between two images, each made of two feature points and a score, and stores
 * them in two ways. In older streams and in text the list of objects is left to `Collection`. From
 * version 2 on, `ImagePair` copies the matches into plain structures to write them, and makes
 * objects from these after reading. The order of the calls in each `fields` is the order in the
 * stream.
 */
#include <vexa/image_points.h>

#include "platform/core/collection.h"
#include "registration/base/stored_place.h"

namespace vexa {
namespace {

class ImageMatchPoint final : public Object<ImageMatchPoint, IImageMatchPoint, StreamForm<ImageMatchPoint>,
                                            VersionForm<ImageMatchPoint>, XmlForm<ImageMatchPoint>> {
public:
    static constexpr Guid clsid = classes::ImageMatchPoint;
    static constexpr auto className = "ImageMatchPoint";
    static constexpr Versions versions{-1, -1, -1, -1, -1, 1, 1, 1, 1, 1, 1, 1, 2};

    // The stored form of a match as an object with two point objects inside, which the older lists
    // consist of.
    struct State {
        Ref<IImageFeaturePoint> from, to;
        double score = 0;
        void fields(auto& a) {
            a("From", from, {.type = "ImageFeaturePoint"});
            a("To", to, {.type = "ImageFeaturePoint"});
            a("Score", score);
        }
    };
    State state;

    PROPERTY_OBJECT(IImageFeaturePoint, From, state.from);
    PROPERTY_OBJECT(IImageFeaturePoint, To, state.to);
    PROPERTY(double, Score, state.score);
};
REGISTER_CLASS(ImageMatchPoint);

// From version 2 on a match is stored as plain numbers instead of three objects.
struct CompactPoint {
    Ref<IImageFeaturePoint> point;

    // Works in both directions: when writing, the values are taken from the point before the calls
    // of `a`; when reading, a new point is filled from them afterwards. A field added here needs a
    // line in all three parts.
    void fields(auto& a) {
        Ref<IPoint> location;
        Variant signature;
        double x = 0, y = 0, scale = 0;
        int32_t id = 0;
        auto completePoint = point.template query<IImageFeaturePoint2>();
        // When reading, `point` is still empty, so its absence is an error only when writing. This
        // form has no mark for a missing point.
        if (!a.reading) {
            if (!completePoint) fail(E_INVALIDARG, "A match to be stored lacks one of its points.");
            check(completePoint->get_Location(location.out()));
            check(completePoint->get_Signature(signature.out()));
            check(completePoint->QueryImageCoords(&x, &y));
            check(completePoint->get_FeaturePointID(&id));
            check(completePoint->get_Scale(&scale));
        }
        // The flag is true here, where `ImageFeaturePoint` passes `a.stream`, because this form is
        // used in streams only.
        placeFields(a, location, true);
        a("Signature", signature);
        a("ImageX", x);
        a("ImageY", y);
        a("FeaturePointID", id);
        a("Scale", scale);
        if (a.reading) {
            completePoint = create<IImageFeaturePoint2>(classes::ImageFeaturePoint);
            check(completePoint->putref_Location(location.get()));
            check(completePoint->put_Signature(signature));
            check(completePoint->PutImageCoords(x, y));
            check(completePoint->put_FeaturePointID(id));
            check(completePoint->put_Scale(scale));
            point = completePoint;
        }
    }
};
struct CompactMatch {
    CompactPoint from, to;
    double score = 0;

    void fields(auto& a) {
        a("From", from);
        a("To", to);
        a("Score", score);
    }
};

// The two image numbers and, from version 2 on, the matches too. `fields` returns true when it has
// handled the items itself and false when `Collection` must do so.
struct ImagePair {
    int32_t fromID = -1, toID = -1;

    bool fields(auto& a, std::vector<Ref<IImageMatchPoint>>& items) {
        a("FromImageID", fromID, {.forms = inStream});
        a("ToImageID", toID, {.forms = inStream});
        // Text has the list of objects in every version.
        if (!a.stream) return false;
        if (a.version < 2) {
            int16_t version = 1;  // version of the plain list that follows
            a("Version", version);
            // The number has to be in the stream for the older layout, but its value decides
            // nothing here.
            return false;
        }
        std::vector<CompactMatch> matches;
        if (!a.reading) {
            for (const Ref<IImageMatchPoint>& item : items) {
                CompactMatch& match = matches.emplace_back();
                // Found before any match is written. A match that lacks a point is noticed only
                // later, when `CompactPoint` writes it.
                if (!item) fail(E_INVALIDARG, "A list with an empty place can't be stored.");
                check(item->get_From(match.from.point.out()));
                check(item->get_To(match.to.point.out()));
                check(item->get_Score(&match.score));
            }
        }
        // Writes the filled list, or fills the empty one when reading.
        a("Matches", matches);
        if (a.reading) {
            for (const CompactMatch& match : matches) {
                // Each match becomes an object again and is appended, so callers see no difference
                // between the stored forms.
                items.push_back(create<IImageMatchPoint>(classes::ImageMatchPoint));
                check(items.back()->putref_From(match.from.point.get()));
                check(items.back()->putref_To(match.to.point.get()));
                check(items.back()->put_Score(match.score));
            }
        }
        return true;
    }
};

class ImageMatchPoints final
    : public Object<ImageMatchPoints, Collection<ImageMatchPoints, IImageMatchPoints, IImageMatchPoint, ImagePair>> {
public:
    static constexpr Guid clsid = classes::ImageMatchPoints;
    static constexpr auto className = "ImageMatchPoints";
    static constexpr auto elementName = "ImageMatchPoint";
    static constexpr auto typeName = "ArrayOfImageMatchPoint";
    // The final entry is the version at which `ImagePair` changes to plain numbers. Its test for
    // `a.version < 2` must fit these entries.
    static constexpr Versions versions{-1, -1, -1, -1, -1, 1, 1, 1, 1, 1, 1, 1, 2};

    PROPERTY(int32_t, FromImageID, state.fromID);
    PROPERTY(int32_t, ToImageID, state.toID);
};
REGISTER_CLASS(ImageMatchPoints);

}  // namespace
}  // namespace vexa
