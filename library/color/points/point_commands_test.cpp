// Checks the commands that are made for jobs with ground points, and the colours that workers return for them.
#include "color/test_city.h"
#include "command/run_commands.h"
#include "platform/core/record.h"

#include <vexa/dataset.h>

#include <bit>

namespace vexa {
namespace {

// Builds jobs from three overlapping photos of a test city, runs their commands and compares the
// returned colours with the known pixels. SetUp makes the photos and the basic job, imageSet
// describes one photo with its points, and run passes everything through the command generator to
// the workers. The tests add their own properties to the shared job before they call run. The last
// part of the second test calls the colour correction directly, with damaged copies of a request
// that worked.
class PointCommandsTest : public PhotographedCity {
protected:
    static constexpr int step = 40;
    PointCommandsTest() : PhotographedCity(90) {}

    void SetUp() override {
        PhotographedCity::SetUp();
        if (!places.empty()) return;
        photograph({{0, 0}, {step, 0}, {0, step}}, false, [](const Place&) {
            // The remainder keeps values between 20 and 230 for coordinates from 0 up. They change
            // strongly from pixel to pixel, for example from 20 at (0, 0) to 132 at (1, 0), so a
            // colour read at a wrong place is likely to be noticed.
            return [](int x, int y) { return 20 + (x * 7919 + y * 104729 + x * y * 31) % 211; };
        });
        job = newPropertySet();
        setProperty(job.get(), "TotalImages", Variant(3));
    }
    // Each point consists of five numbers.
    Ref<IPropertySet> imageSet(int image, const std::vector<int32_t>& points) {
        std::vector<int32_t> numbers(25);
        numbers[2] = static_cast<int32_t>(points.size() / 5);
        numbers[5] = 1;
        numbers[12] = numbers[13] = side;
        // The array holds integers only, so the two floats are stored by their bit patterns.
        numbers[21] = numbers[22] = std::bit_cast<int32_t>(1.0f);
        const auto set = newPropertySet();
        Ref<IName> name;
        check(open(("i" + std::to_string(image) + ".tif").c_str()).query<IDataset>()->get_FullName(name.out()));
        setProperty(set.get(), "GitImgLongPar", Variant(newLongArray(numbers)));
        // Rows run downwards while ground coordinates grow upwards, so y is subtracted from the
        // top. The photo at (0, 40) starts 40 cells below the first one.
        setProperty(set.get(), "GitImgDoblPar",
                    Variant(newDoubleArray(std::vector<double>{left + places[image].x * cell, 0, 0,
                                                               top - places[image].y * cell, cell, cell})));
        // One zero for each point. The answer has a property of the same name, in which the tests
        // find the colours.
        setProperty(set.get(), "GitImgPixelValue", Variant(newLongArray(std::vector<int32_t>(points.size() / 5))));
        setProperty(set.get(), "GitImgPointList", Variant(newLongArray(points)));
        setProperty(set.get(), "GitRasterName", Variant(name));
        return set;
    }
    // Returns what Init returned. Commands run only after S_OK, so a rejected job leaves the
    // results as they were. New results are appended, which is why a caller that runs several jobs
    // must clear the list.
    HRESULT run(const std::vector<Ref<IPropertySet>>& images, std::vector<CommandResult>& results) {
        const auto sets = create<IUnknownArray>(classes::UnknownArray);
        for (const auto& image : images) check(sets->Add(image.get()));
        const auto commands = create<IColorBMCommands>(classes::ColorBMCommands);
        const HRESULT ready = commands->Init(Bstr("ParaMatchPointColor"), job.get(), sets.get());
        if (ready == S_OK)
            runCommands(commands.get(), {.workers = 2, .failuresToo = true},
                        [&](CommandResult& result) { results.push_back(result); });
        return ready;
    }
    static std::vector<int32_t> numbersIn(const Ref<IUnknown>& set, const char* name) {
        return valuesOf(property(set.query<IPropertySet>().get(), name).object<ILongArray>().get());
    }
    // Pixels are stored row by row, so row 2 begins at index 2 * side.
    float valueAt(size_t image, int column, int row) const {
        return pixels[image][static_cast<size_t>(row * side + column)];
    }

    Ref<IPropertySet> job;
};

TEST_F(PointCommandsTest, EachImageTellsItsColors) {
    // Any mode other than 1 makes a command for each image alone, without partners or ground
    // points.
    setProperty(job.get(), "GetPixelType", Variant(2));
    // Each point starts with its number, its column and its row. The third one already has a
    // negative number.
    const std::vector<int32_t> points{1, 20, 30, 0,  4,  2, 0, 30,
                                      0, 4,  -3, 40, 40, 0, 4};  // the second point lies at the image's edge
    std::vector<CommandResult> results;
    ASSERT_EQ(run({imageSet(0, points), imageSet(1, points), imageSet(2, points)}, results), S_OK);
    ASSERT_EQ(results.size(), 3U);
    for (size_t image = 0; image < 3; ++image) {
        results[image].checkStatus();
        const auto answer = results[image].value.object<IPropertySet>();
        // This expects the results in the order of the images, although two workers run the
        // commands.
        EXPECT_EQ(property(answer.get(), "GitRetCheckID", 0), static_cast<int>(image) + 1);
        const Ref<IUnknown> own = property(answer.get(), "GitOneNeighbReturn").object();
        // Colours come back as the bit patterns of floats in an integer array.
        EXPECT_EQ(std::bit_cast<float>(numbersIn(own, "GitImgPixelValue")[0]), valueAt(image, 20, 30));
        const std::vector<int32_t> listed = numbersIn(own, "GitImgPointList");
        // Indices 0, 5 and 10 are the numbers of the three points. The one at the edge comes back
        // negated, and the one that was negative stays so.
        EXPECT_EQ((std::vector{listed[0], listed[5], listed[10]}), (std::vector{1, -2, -3}));
    }
}

// The points given for the second image are six columns and four rows off. The third image has no neighbours.
TEST_F(PointCommandsTest, PlacesAreFoundInNeighbours) {
    const std::vector<std::pair<int, int>> ground{{60, 30}, {70, 50}, {65, 70}};
    // Ground points count from 1, so entry 0 is an empty range and its coordinates are three
    // zeros. The finished starts are {0, 0, 2, 4, 6}: point 1 has the entries 0 and 1 of the two
    // lists, point 2 the entries 2 and 3.
    std::vector<int32_t> first, second, starts{0, 0}, images, indices;
    std::vector<double> coords(3);
    for (int32_t i = 0; i < 3; ++i) {
        const auto [x, y] = ground[static_cast<size_t>(i)];
        first.insert(first.end(), {i + 1, x, y, 0, 4});
        // The second photo begins 40 columns further right. The first place is truly at column 20
        // and row 30 there, but is given as column 26 and row 26.
        second.insert(second.end(), {i + 1, x - step + 6, y - 4, 0, 4});
        images.insert(images.end(), {0, 1});
        // Both photos list the points in the same order, so point i has index i in each of them.
        indices.insert(indices.end(), {i, i});
        starts.push_back(static_cast<int32_t>(images.size()));
        coords.insert(coords.end(), {left + x * cell, top - y * cell, 0.0});
    }
    const auto put = [&](const char* name, const Variant& value) { setProperty(job.get(), name, value); };
    put("GetPixelType", Variant(1));
    put("TotalPairs", Variant(2));
    // Three places and the empty entry 0 make 4 ground points, and three places seen in two photos
    // make the 6 entries below.
    put("TotalGrdPts", Variant(4));
    put("TotalBufPts", Variant(6));
    put("PointDensity", Variant(20));
    put("GitGrdPtIndex", Variant(newLongArray(starts))), put("GitGrdImgIndex", Variant(newLongArray(images)));
    put("GitImgPtIndex", Variant(newLongArray(indices))), put("GitGroundCoord", Variant(newDoubleArray(coords)));
    std::vector<CommandResult> results;
    const auto start = [&](const std::vector<int32_t>& partners) {
        put("GitPartners", Variant(newLongArray(partners)));
        results.clear();
        return run({imageSet(0, first), imageSet(1, second), imageSet(2, {})}, results);
    };
    EXPECT_EQ(start({2, 0, 0, 0, 9, 0}), S_FALSE);  // there are only three images
    // Each image has two slots. The first image has an empty one and then image 2, which shows
    // that a gap before a partner is skipped. The others have no partners, so just one command is
    // made.
    ASSERT_EQ(start({0, 2, 0, 0, 0, 0}), S_OK);
    ASSERT_EQ(results.size(), 1U);
    results[0].checkStatus();
    const auto answer = results[0].value.object<IPropertySet>();
    EXPECT_EQ(property(answer.get(), "GitReturnItems", 0), 2);
    const auto items = property(answer.get(), "GitOneNeighbReturn").object<IUnknownArray>();
    Ref<IUnknown> neighbour, own;
    // The answer lists the neighbour before the image itself, while the request has the image
    // first.
    check(items->get_Element(0, neighbour.out())), check(items->get_Element(1, own.out()));
    for (size_t i = 0; i < 3; ++i) {
        const auto [x, y] = ground[i];
        const std::vector<int32_t> point = numbersIn(neighbour, "GitImgPointList");
        // The column and row must be the true ones, not the shifted ones that were given.
        EXPECT_EQ(point[5 * i + 1], x - step) << i;
        EXPECT_EQ(point[5 * i + 2], y) << i;
        EXPECT_EQ(point[5 * i + 4], 100 << 16 | 0xFFFF) << i;
        EXPECT_EQ(std::bit_cast<float>(numbersIn(neighbour, "GitImgPixelValue")[i]), valueAt(1, x - step, y));
        EXPECT_EQ(std::bit_cast<float>(numbersIn(own, "GitImgPixelValue")[i]), valueAt(0, x, y));
    }

    // Random numbers in the job and in the data of an image must not lead outside of any array.
    std::mt19937 random(9);
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    int answered = 0;
    for (int round = 0; round < 400; ++round) {
        // Every round starts from the request that worked, so that its result depends on one
        // damaged array.
        const auto request = copyOf(Ref<IPropertySet>(results[0].args().set()));
        Ref<IUnknown> image;
        check(property(request.get(), "GitOneImageNeighbors")
                  .object<IUnknownArray>()
                  ->get_Element(round % 2, image.out()));
        // Two of three rounds damage the data of an image, alternating between the image itself
        // and its neighbour. The others damage an array of the job.
        const bool isImage = round % 3 > 0;
        constexpr const char* ofJob[] = {"GitGrdPtIndex", "GitGrdImgIndex", "GitImgPtIndex", "GitPartners"};
        constexpr const char* ofImage[] = {"GitImgLongPar", "GitImgPointList", "GitImgPixelValue"};
        const Ref<IPropertySet> changed = isImage ? image.query<IPropertySet>() : request;
        const char* name = isImage ? ofImage[random() % 3] : ofJob[random() % 4];
        std::vector<int32_t> numbers = numbersIn(changed, name);
        // About a quarter of the rounds also cut the array to a random length, possibly to
        // nothing.
        if (random() % 4 == 0) numbers.resize(random() % (numbers.size() + 1));
        const int32_t wild[] = {-1, 0, 6, 1000, INT32_MIN, INT32_MAX, static_cast<int32_t>(random())};
        // An empty array is left alone, because a remainder by zero is undefined.
        if (!numbers.empty()) numbers[random() % numbers.size()] = wild[random() % 7];
        setProperty(changed.get(), name, Variant(newLongArray(numbers)));
        Ref<IUnknown> reply;
        const HRESULT result = correction->MatchPointColor(request.get(), reply.out());
        // A request that can't be answered must give S_FALSE and no reply, never an error code.
        EXPECT_EQ(result, reply ? S_OK : S_FALSE);
        answered += reply ? 1 : 0;
    }
    // Both outcomes must occur: more than half of the requests are still answered and at least one
    // is refused. Otherwise the loop would pass even if everything were refused or no damage were
    // noticed.
    EXPECT_GT(answered, 200);
    EXPECT_LT(answered, 400);
}

}  // namespace
}  // namespace vexa
