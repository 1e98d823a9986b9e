// The commands that create mosaic datasets and add images to them.
#include "host/bands.h"
#include "host/bar.h"
#include "host/interrupt.h"
#include "host/named_images.h"
#include "host/rows.h"

#include <vexa/camera.h>
#include <vexa/mosaic.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <filesystem>
#include <map>
#include <set>
#include <span>

namespace host {
namespace {

using namespace vexa;

// Opens the dataset anew at each call and keeps only its catalog. fillMosaic relies on this: it
// calls again after adding images, so that it counts the rows as they are by then.
Ref<IFeatureClass> catalogOf(const std::string& path) {
    const auto mosaic = create<IMosaicDataset>(classes::MosaicDataset);
    Ref<IFeatureClass> catalog;
    check(mosaic->Open(Bstr(path)), "opening " + path);
    check(mosaic->get_Catalog(catalog.out()), "opening the catalog");
    return catalog;
}

// Gives one entry for each row whose OBJECTID is greater than afterRow, in no particular order, as
// the query asks for none. With 41, row 42 is the first that can appear.
std::vector<std::string> imageNames(ITable* catalog, int64_t afterRow = 0) {
    const auto laterRows = where("OBJECTID > " + std::to_string(afterRow));
    check(laterRows->put_SubFields(Bstr("Name")), "reading the catalog");
    Ref<ICursor> rows;
    int32_t field = -1;
    check(catalog->Search(laterRows.get(), rows.out()), "reading the catalog");
    // The position is looked up in the cursor, not in the table, because the query is limited to
    // this one field and get_Value below is asked by the cursor's row.
    check(rows->FindField(Bstr("Name"), &field), "reading the catalog");
    std::vector<std::string> names;
    for (Ref<IRow> row; check(rows->NextRow(row.out()), "reading the catalog") == S_OK; row = nullptr) {
        Value name;
        check(row->get_Value(field, name.out()), "reading the catalog");
        // A name that is null or isn't text becomes an empty string rather than being skipped, so
        // the list stays as long as the number of rows.
        names.push_back(name.v.vt == VT_BSTR ? bstrToUtf8(name.v.text) : "");
    }
    return names;
}

// A new catalog gets the reference of the first image that has one, or else that of most photos with a GPS position: the
// first photo may still tell a place in another zone, where its receiver was used last.
Ref<ISpatialReference> referenceFor(const std::vector<std::string>& images, std::string& source) {
    Ref<ISpatialReference> reference;
    size_t unreadable = 0;
    std::string reason;
    for (const std::string& image : images) {
        Ref<IRasterDataset> dataset;
        try {
            dataset = openRaster(image);
        } catch (const std::runtime_error& problem) {
            // Only the first failure keeps its text. It is shown only if no image opens at all;
            // otherwise unreadable images are passed over here and get their reason when they are
            // added.
            if (++unreadable == 1) reason = problem.what();
            continue;
        }
        Bstr text;
        reference = referenceOf(dataset);
        if (reference) check(reference->ExportToText(text.out()), "reading a reference");
        // A reference that exports as empty text counts as none, just like a null one, for which
        // the text was never filled. The search then goes on to the next image.
        if (!text.str().empty()) {
            source = image;
            return reference;
        }
    }
    // Reached only if no image had a reference. With 2 of 3 images unreadable the search goes on
    // with the cameras; with 3 of 3 there is nothing left to ask.
    if (unreadable == images.size()) throw std::runtime_error("none of the images can be opened. " + reason);
    struct Photos {
        Ref<ISpatialReference> reference;
        std::string first;
        int count = 0;
    };
    // The key is the exported text, so photos count as one zone if their references read the same,
    // even though each camera hands out an object of its own.
    std::map<std::string, Photos> zones;  // in an order that doesn't depend on that of the photos
    std::set<std::array<double, 3>> places;
    size_t photoCount = 0;
    // Initialize is compared with S_OK instead of being passed to check: an image without a usable
    // camera is no error here, and simply has no vote.
    for (const std::string& image : images)
        if (const auto camera = create<ICustomXform>(classes::FrameXform);
            camera->Initialize(Bstr(image), nullptr) == S_OK) {
            Bstr text;
            check(camera.query<IGeodataXform>()->get_SpatialReference(reference.out()), "reading a reference");
            check(reference->ExportToText(text.out()), "reading a reference");
            Photos& photos = zones[text.str()];
            // The first photo of a zone lends it both its reference and its name, so the name that
            // the user is told later belongs to the reference that was chosen.
            if (++photos.count == 1) photos.reference = reference, photos.first = image;
            Ref<IPoint> position;
            std::array<double, 3> place{};
            check(camera.query<IFrameXform>()->get_SensorPosition(position.out()), "reading a photo's place");
            check(position->QueryCoords(&place[0], &place[1]), "reading a photo's place");
            check(position->get_Z(&place[2]), "reading a photo's place");
            places.insert(place);
            ++photoCount;
        }
    // Warns if there are at least two photos for each distinct place on average: 10 photos at 5
    // places do (10 >= 10), 10 at 6 don't (10 < 12). Places must agree exactly in all three
    // coordinates. Without the first condition, no photos at all would pass as 0 >= 0.
    if (photoCount > 0 && photoCount >= 2 * places.size())
        std::fprintf(stderr,
                     "Photos share their places. If a camera writes a file for each band, make a mosaic dataset of "
                     "each band.\n");
    // Of zones with equally many photos the one whose text sorts first wins, since max_element
    // returns the first of equal elements. So the same set of photos gives the same reference in
    // whatever order they are named.
    const auto largest = std::ranges::max_element(zones, {}, [](const auto& zone) { return zone.second.count; });
    // Here source is still empty, by which referenceOfNew knows that there is no choice to report.
    if (largest == zones.end()) return nullptr;
    source = largest->second.first;
    return largest->second.reference;
}

using Problems = std::vector<std::pair<std::string, std::string>>;  // names of images, and what is wrong with each

// Without problems the result is an empty array, so readers of the output find a list in either
// case.
std::string json(const Problems& problems) {
    std::string text;
    for (const auto& [image, reason] : problems)
        text += (text.empty() ? "{\"image\": " : ", {\"image\": ") + host::quoted(image) +
                ", \"reason\": " + host::quoted(reason) + "}";
    return "[" + text + "]";
}

// Whether an image lies nowhere but in its own pixels, whose middles have whole numbers.
bool liesInPixels(const std::string& image) {
    Ref<IEnvelope> extent;
    double left = 0, bottom = 0, right = 0, top = 0;
    check(openRaster(image).query<IGeoDataset>()->get_Extent(extent.out()), "reading the extent");
    check(extent->QueryCoords(&left, &bottom, &right, &top), "reading the extent");
    // If the middle of the first pixel is at 0, 0, its outer edges are half a pixel away, at -0.5
    // and 0.5. Both numbers are exact in binary, so they can be compared without a tolerance. The
    // right and bottom edges depend on the size and tell nothing.
    return left == -0.5 && top == 0.5;
}

// Photos without a known position that were added to a catalog without a map reference, and why it isn't known.
Problems lostPhotos(const std::vector<std::string>& images, const std::vector<std::string>& refused) {
    // Photos that state a problem go straight to the result, images that tell nothing wait in a
    // second list. A photo with a place and no problem enters neither. Refused images are ruled
    // out before liesInPixels, which has to open the image and would throw for an unreadable one.
    Problems result, silentImages;
    for (const std::string& image : images)
        if (std::ranges::find(refused, image) == refused.end() && liesInPixels(image)) {
            if (const auto photo = photoPlaceOf(image); photo && !photo->problem.empty())
                result.emplace_back(image, photo->problem);
            else if (!photo) silentImages.emplace_back(image, "The image doesn't tell where it lies.");
        }
    // A single one may be a drawing or the first tile of a scan.
    if (silentImages.size() > 1) result.insert(result.end(), silentImages.begin(), silentImages.end());
    return result;
}

// Cancels on Ctrl-C, and collects messages about the added images.
class Listener final : public Interrupt {
public:
    // Requests for ILog are answered with the member log_, so one object serves both as interrupt
    // and as log. The pointer is valid only as long as the listener itself.
    HRESULT QueryInterface(const Guid& id, void** out) override {
        if (id != ILog::iid) return Interrupt::QueryInterface(id, out);
        return *out = static_cast<ILog*>(&log_), S_OK;
    }
    const std::vector<std::string>& messages() const { return log_.messages; }
    const std::vector<std::string>& changedImages() const {
        return log_.changedImages;
    }  // images that were in the catalog before
    const std::string& assumedReference() const { return log_.assumedReference; }  // names images without a reference

private:
    struct Log final : Callback<ILog> {
        HRESULT AddMessage(int32_t level, int32_t code, BSTR text) override {
            // The code is tested before the level: S_FALSE marks the text about an assumed
            // reference at whatever level it comes, and a later one replaces an earlier one. Of
            // the rest, level 3 goes to the changed images.
            if (code == S_FALSE) assumedReference = bstrToUtf8(text);
            else (level == 3 ? changedImages : messages).push_back(bstrToUtf8(text));
            return S_OK;
        }
        std::vector<std::string> messages, changedImages;
        std::string assumedReference;
    } log_;
};

// The parameter json hides the function of that name in here, so the plain list of names is
// written by host::list.
void removeMissing(const std::string& path, bool json) {
    const auto mosaic = create<IMosaicDataset>(classes::MosaicDataset);
    Ref<IStringArray> gone;
    check(mosaic->Open(Bstr(path)), "opening " + path);
    check(mosaic.query<IMosaicDatasetEdit>()->RemoveMissing(gone.out()), "removing images");
    const std::vector<std::string> removedImages = textsIn(gone.get());
    if (json) {
        std::printf("{\"removed\": %s}\n", host::list(removedImages).c_str());
        return;
    }
    // Names go to stderr and the count to stdout, so a script that reads stdout gets a single
    // line.
    for (const std::string& image : removedImages) std::fprintf(stderr, "%s is gone.\n", image.c_str());
    std::printf("%zu removed\n", removedImages.size());
}

Ref<ISpatialReference> referenceOfNew(const std::string& path, const std::vector<std::string>& images,
                                      const std::string& named) {
    // A reference that the user names wins before any image is opened.
    if (!named.empty()) return referenceNamed(named);
    std::string source;
    const Ref<ISpatialReference> reference = referenceFor(images, source);
    // The reference depends on the order of the images, so the user is told which one was chosen.
    if (!source.empty())
        std::fprintf(stderr, "%s gets the reference of %s, %s; reference=... chooses another.\n", path.c_str(),
                     source.c_str(), referenceText(reference.get()).c_str());
    return reference;
}

// A map that was added by its name belongs to the mosaic, also when its folder is added again.
void takeKnownMaps(NamedImages& named, ITable* catalog) {
    // Files are compared with catalog names by their stem, so b/site.tif matches a row called
    // site.
    const auto nameOf = [](const std::string& image) { return std::filesystem::path(image).stem().string(); };
    // Rows of each name, without those of photos: maps that were made of single photos are often named like these.
    std::map<std::string, int64_t> rowCounts;
    for (const std::string& name : imageNames(catalog)) ++rowCounts[name];
    // Each photo takes one row of its name away. With a.jpg among the photos and a.tif among the
    // maps, one row called a leaves 0, and the map stays out; two rows leave 1, and the map is
    // taken. A photo that isn't in the catalog yet leaves -1. This has to be done before maps join
    // named.images below, or they would be subtracted too.
    for (const std::string& photo : named.images) --rowCounts[nameOf(photo)];
    std::erase_if(named.mapsAmongPhotos, [&](const std::string& map) {
        if (rowCounts[nameOf(map)] <= 0) return false;
        named.images.push_back(map);
        return true;
    });
}

struct Outcome {
    int64_t addedCount = 0, knownCount = 0;  // `knownCount` images were in the catalog before
    std::vector<std::string> newNames;       // of images that came to those of an earlier run
    Problems refusedImages, withoutPlace;
    std::vector<std::string> leftOutMaps;  // of folders with photos
};

// The details go to stderr and the closing summary to stdout.
void print(const Outcome& outcome, const Listener& heard) {
    for (const auto& [image, reason] : outcome.refusedImages)
        std::fprintf(stderr, "%s: %s\n", image.c_str(), reason.c_str());
    for (const auto& texts : {heard.messages(), heard.changedImages()})
        for (const std::string& text : texts) std::fprintf(stderr, "%s\n", text.c_str());
    for (const auto& [image, reason] : outcome.withoutPlace)
        std::fprintf(stderr, "%s: %s\n", image.c_str(), reason.c_str());
    if (!outcome.withoutPlace.empty())
        std::fprintf(stderr,
                     "`vexa align` places an image where another shows the same ground, and the command Register of "
                     "`vexa batch` by measured points. Then run `vexa mosaic` again.\n");
    if (!outcome.leftOutMaps.empty())
        std::fprintf(stderr, "left out as maps among photos: %s. To add one, name its file.\n",
                     firstFewOf(outcome.leftOutMaps).c_str());
    // A folder may also hold what nobody wants in the mosaic.
    if (!outcome.newNames.empty()) std::fprintf(stderr, "new: %s\n", firstFewOf(outcome.newNames, 10).c_str());
    std::printf("%lld added", static_cast<long long>(outcome.addedCount));
    if (outcome.knownCount > 0) std::printf(", %lld were there already", static_cast<long long>(outcome.knownCount));
    // A single image here is a photo with a stated problem, since lostPhotos reports images that
    // tell nothing only from two upwards.
    if (outcome.withoutPlace.size() == 1) std::printf("; 1 image has no place, and lies in its own pixels");
    else if (!outcome.withoutPlace.empty())
        std::printf("; %zu images have no place and lie on one another, in pixels", outcome.withoutPlace.size());
    std::printf("\n");
}

// All keys are written each time, with empty lists where there is nothing to tell. The names in
// newNames appear only in the text output.
void printJson(const Outcome& outcome, const Listener& heard) {
    std::printf(
        "{\"added\": %lld, \"refused\": %s, \"known\": %lld, \"withoutPlace\": %s, \"notShown\": %s, "
        "\"changed\": %s, \"leftOut\": %s}\n",
        static_cast<long long>(outcome.addedCount), json(outcome.refusedImages).c_str(),
        static_cast<long long>(outcome.knownCount), json(outcome.withoutPlace).c_str(),
        host::list(heard.messages()).c_str(), host::list(heard.changedImages()).c_str(),
        host::list(outcome.leftOutMaps).c_str());
}

}  // namespace

void fillMosaic(const Arguments& arguments) {
    const std::vector<std::string>& words = arguments.words;
    // Handled before the general count of words, which demands at least one image besides the
    // dataset.
    if (arguments.has("--prune")) {
        checkCount(arguments, 1, 1, "--prune takes a mosaic dataset alone");
        return removeMissing(words[0], arguments.json);
    }
    checkCount(arguments, 2, words.size(), "a mosaic dataset and images are needed");
    const std::string &path = words[0], namedReference = arguments.text("reference");
    // Asked once and kept, because the path exists as soon as the images have been added.
    const bool isNew = !std::filesystem::exists(path);
    if (!isNew && !namedReference.empty())
        throw Usage("reference= is for new mosaic datasets, and " + path +
                    " exists: delete it first, or choose another name");
    NamedImages named = imagesNamedBy(std::span(words).subspan(1), path);
    // Has to come before the names are handed over below, as it may move maps back into
    // named.images, to which images refers.
    if (!isNew && !named.mapsAmongPhotos.empty()) takeKnownMaps(named, catalogOf(path).get());
    const std::vector<std::string>& images = named.images;

    const auto edit = create<IMosaicDatasetEdit>(classes::MosaicDataset);
    const auto names = create<IStringArray>(classes::StringArray);
    for (const std::string& image : images) check(names->Add(Bstr(image)), "naming the images");
    const auto reference = isNew ? referenceOfNew(path, images, namedReference) : Ref<ISpatialReference>();
    // Taken before the images are added: rows beyond this number are how new images are told from
    // known ones afterwards.
    const int64_t lastRow = isNew ? 0 : lastRowOf(catalogOf(path).get());
    Ref<IStringArray> refusedNames, reasons;
    Listener interrupt;
    {
        // The block ends the bar's life before any message is printed.
        const Bar bar;
        check(edit->CreateOf(Bstr(path), reference.get(), names.get(), &interrupt, refusedNames.out(), reasons.out()),
              "adding the images");
    }

    const std::vector<std::string> refusedPaths = textsIn(refusedNames.get()), why = textsIn(reasons.get());
    const auto taken = static_cast<int64_t>(images.size() - refusedPaths.size());
    // If every image was refused, this is skipped, so that the user gets the reason for each
    // instead of this general message.
    if (taken > 0 && countOf(catalogOf(path).get(), "") == 0)
        throw std::runtime_error("none of the images stays in " + path + ": their files aren't found");
    Outcome outcome{.leftOutMaps = named.mapsAmongPhotos};
    // Other processes may add images at the same time, so there may be more new rows than images that were added here.
    outcome.addedCount = std::min(countOf(catalogOf(path).get(), "OBJECTID > " + std::to_string(lastRow)), taken);
    // With 10 images named, 1 refused and 6 new rows, 9 were taken: 6 count as added and 3 as
    // known.
    outcome.knownCount = taken - outcome.addedCount;
    if (!isNew) outcome.newNames = imageNames(catalogOf(path).get(), lastRow);
    const bool isInUnknownMap = taken > 0 && referenceText(referenceOf(openRaster(path)).get()).empty();
    if (isInUnknownMap) outcome.withoutPlace = lostPhotos(images, refusedPaths);
    // The extent isn't that of bare pixels, so the images do have coordinates, only nobody knows
    // in which reference.
    if (isInUnknownMap && !liesInPixels(path))
        std::fprintf(
            stderr,
            "%s has no reference: the images that it was made of tell none. If you know it, delete %s and make "
            "it again with reference=EPSG:CODE.\n",
            path.c_str(), path.c_str());
    if (const std::string& text = interrupt.assumedReference(); !text.empty() && namedReference.empty())
        std::fprintf(stderr,
                     "%s If that is wrong, delete %s, make a mosaic dataset of such images alone with "
                     "reference=EPSG:CODE, and name that one in their place when you make %s again.\n",
                     text.c_str(), path.c_str(), path.c_str());
    // The two lists run in parallel: the reason at a position belongs to the path at the same
    // position.
    for (size_t i = 0; i < refusedPaths.size(); ++i) outcome.refusedImages.emplace_back(refusedPaths[i], why[i]);
    if (arguments.json) printJson(outcome, interrupt);
    else print(outcome, interrupt);
    // Thrown only after the outcome is printed, so a partial failure still reports what was added,
    // and those images stay in the dataset.
    if (!refusedPaths.empty())
        throw Answered(std::to_string(refusedPaths.size()) + " of " + std::to_string(images.size()) +
                       " images can't be added");
}

}  // namespace host
