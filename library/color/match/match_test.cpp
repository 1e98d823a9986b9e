// Matches photos of one scene from cameras with different responses. All of them must look like the first photo,
// however far from it they lie.
#include "color/match/match_order.h"
#include "color/test_city.h"

#include <numeric>

namespace vexa {
namespace {

// Larger photos than in `MatchTest`, so that a strip of 14 cells is just about 2 % of their width.
class TilesTest : public PhotographedCity {
protected:
    TilesTest() : PhotographedCity(600) {}
};

// Photos 90 cells wide at a distance of 60, so that direct neighbours share a strip of 30 cells, a
// third of their area. Diagonal neighbours share 30 x 30 cells, a ninth.
class MatchTest : public PhotographedCity {
protected:
    static constexpr int step = 60;
    MatchTest() : PhotographedCity(90) {}

    void photograph(const std::vector<Place>& at, bool isWide = false) {
        std::mt19937 random(11);
        const auto between = [&](double low, double high) {
            return std::uniform_real_distribution<double>(low, high)(random);
        };
        PhotographedCity::photograph(at, isWide, [&](const Place&) {
            // Drawn once per photo and captured by value, so that one response holds for the whole
            // photo.
            const double gain = between(0.8, 1.15), offset = between(-12, 12), gamma = between(0.8, 1.25);
            return [=](int x, int y) {
                const double scene = 115 + 45 * std::sin(x / 9.0) * std::cos(y / 11.0) + 25 * std::sin((x + y) / 31.0);
                // The scene lies between 45 and 185. The darkest possible camera (gamma 1.25, gain
                // 0.8, offset -12) turns 45 into about 11, and the brightest turns 185 into about
                // 239, so these limits cut nothing off.
                return std::clamp(255 * std::pow(scene / 255, gamma) * gain + offset, 1.0, 254.0);
            };
        });
    }
    // Matches the images to the one with id 1, which is the photo at index 0. The result is
    // returned unchecked, because some tests expect S_FALSE, and the text is left in `message`.
    HRESULT match(ColorMatchingMethod method, int32_t threads = 4, ColorPreStretch stretch = NoPreStretch) {
        const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
        check(correction->put_ColorMatchingMethod(method));
        check(correction->put_PreStretch(stretch));
        check(correction->put_ThreadCount(threads));
        check(correction->put_TargetRasterOID(1));
        const HRESULT done = correction->PrepareMosaicDataset(nullptr, nullptr, city.get());
        Bstr text;
        check(correction->get_Message(text.out()));
        message = text.str();
        return done;
    }

    std::string message;
};

}  // namespace

TEST_F(MatchTest, ColorsReachTheFarthestImage) {
    // In the chain the last photo is seven matches away from the first. In the ring, two ways lead
    // from the first photo to photo 4, and the errors of both meet there.
    const std::vector<Place> chain{{0, 0},        {step, 0},     {2 * step, 0}, {3 * step, 0},
                                   {4 * step, 0}, {5 * step, 0}, {6 * step, 0}, {7 * step, 0}};
    const std::vector<Place> ring{
        {0, 0},           {step, 0},     {2 * step, 0}, {2 * step, step}, {2 * step, 2 * step},
        {step, 2 * step}, {0, 2 * step}, {0, step}};
    for (const bool isWide : {false, true})
        for (const auto& at : {chain, ring}) {
            photograph(at, isWide);
            for (const ColorMatchingMethod method : {MatchDeviations, MatchHistograms, MatchLevels}) {
                ASSERT_EQ(match(method), S_OK) << message;
                const auto all = corrected();
                EXPECT_EQ(all[0], pixels[0]);
                double before = 0, after = 0;
                // Starts at photo 3 to judge pairs at a distance from the target, where the errors
                // of several matches have added up.
                for (size_t i = 3; i + 1 < at.size(); ++i) {
                    before += difference(pixels, i, i + 1);
                    after += difference(all, i, i + 1);
                }
                EXPECT_LT(after, before / 5) << isWide << " " << method;
            }
        }
}

TEST_F(MatchTest, ColorsMeetInTheMiddleOrComeToOneImage) {
    photograph({{0, 0}, {step, 0}, {0, step}, {step, step}, {2 * step, step}});
    // Reference 1 is the id of the first photo. With -1 no image is the reference, and the first
    // photo has to change as well.
    for (const auto& [reference, surface] : {std::pair(-1, GridSurface), {1, GridSurface}, {-1, ThirdOrderSurface}}) {
        const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
        check(correction->put_BalanceMethod(BalanceAtPoints));
        check(correction->put_SurfaceType(surface));
        check(correction->put_MatchingReferenceOID(reference));
        ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
        const auto all = corrected();
        double before = 0, after = 0;
        // These pairs share a strip along a whole side. Pairs that meet at a corner, such as 0 and
        // 3, are left out.
        for (const auto& [one, other] : {std::pair(0, 1), {0, 2}, {1, 3}, {2, 3}, {3, 4}}) {
            before += difference(pixels, one, other);
            after += difference(all, one, other);
        }
        EXPECT_LT(after, before / 5) << reference << " " << surface;
        // Checks both directions: the first photo stays exactly as it was if it is the reference,
        // and changes if it isn't.
        EXPECT_EQ(all[0] == pixels[0], reference == 1);
        // The five photos have ids 1 to 5. A run that fails for this reason must leave the stored
        // corrections alone.
        check(correction->put_MatchingReferenceOID(9));
        EXPECT_EQ(correction->Reprepare(), S_FALSE) << "there is no such image";
        EXPECT_EQ(corrected(), all);
    }
}

// A black photo, taken with the lens covered, has the most neighbours. It must not be the one that all others are
// matched to.
TEST_F(MatchTest, BlackFramesGiveNobodyTheirColors) {
    // The middle of the 3 x 3 grid, index 4 and id 5. It overlaps all eight others, while a photo
    // at a side overlaps five and one at a corner three.
    const Place covered{step, step};
    std::vector<Place> at;
    for (int i = 0; i < 9; ++i) at.push_back({i % 3 * step, i / 3 * step});
    PhotographedCity::photograph(at, false, [&](const Place& place) {
        return [=](int x, int y) {
            const bool isBlack = place.x == covered.x && place.y == covered.y;
            // The black photo alternates between 2 and 3, so it isn't constant. The others lie
            // between 70 and 160, plus 0, 6 or 12 depending on their column.
            return isBlack ? 2 + (x + y) % 2 : 115 + 45 * std::sin(x / 9.0) * std::cos(y / 11.0) + place.x / 10.0;
        };
    });
    for (const bool isAtPoints : {false, true}) {
        const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
        check(isAtPoints ? correction->put_BalanceMethod(BalanceAtPoints)
                         : correction->put_ColorMatchingMethod(MatchHistograms));
        ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
        Bstr text;
        check(correction->get_Message(text.out()));
        EXPECT_TRUE(text.str().ends_with("keep their colors: 5 (i4)")) << text.str();
        const Photos all = corrected();
        // The first pixel stands for the whole photo: unchanged in the black one, within 20 levels
        // in the others. Had these followed the black photo, they would now be near 2 or 3.
        for (size_t i = 0; i < all.size(); ++i)
            EXPECT_NEAR(all[i][0], pixels[i][0], i == 4 ? 0 : 20) << i << " " << isAtPoints;
        if (isAtPoints) continue;
        // No target was set, so the object has to choose one and report it: an existing image, but
        // not the black one.
        int32_t model = 0;
        Ref<IUnknown> image;
        check(correction->get_TargetRasterOID(&model));
        check(correction->get_TargetRasterDataset(image.out()));
        EXPECT_TRUE(model > 0 && model != 5 && image.query<IRasterDataset>()) << model;
    }
}

// Every photo is brighter on its right side, and none is brighter than the others as a whole.
TEST_F(MatchTest, LightOnOneSideDoesNotGrowFromTheImageThatStays) {
    std::vector<Place> strip;
    for (int i = 0; i < 8; ++i) strip.push_back({i * step, 0});
    PhotographedCity::photograph(strip, false, [](const Place& place) {
        return [=](int x, int y) {
            // The factor runs from 0.95 at the left edge to about 1.05 at the right. In the middle
            // of an overlap the left photo is 3.3 % too bright and the right one 3.3 % too dark, a
            // ratio of 1.069. Passed on from photo to photo, this would make the last one 1.069^7,
            // or about 1.6 times, as bright.
            return (100 + 30 * std::sin(x / 9.0) * std::cos(y / 11.0)) * (1 + 0.1 * (x - place.x - 45) / 90.0);
        };
    });
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    check(correction->put_BalanceMethod(BalanceAtPoints));
    check(correction->put_MatchingReferenceOID(1));
    ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
    const Photos all = corrected();
    EXPECT_EQ(all[0], pixels[0]);
    const auto lightOf = [](const std::vector<uint16_t>& photo) {
        return std::accumulate(photo.begin(), photo.end(), 0.0) / static_cast<double>(photo.size());
    };
    EXPECT_NEAR(lightOf(all[7]), lightOf(pixels[7]), 2.5);
}

TEST_F(MatchTest, TheImageThatStaysGivesItsLightToThoseThatAreTiedToItAlone) {
    int next = 0;
    // The photos form two separate pairs: the first pair ends at 150 and the second starts at 300.
    // The first photo alone has a gain of 1.4.
    PhotographedCity::photograph({{0, 0}, {step, 0}, {5 * step, 0}, {6 * step, 0}}, false, [&](const Place&) {
        return [gain = next++ == 0 ? 1.4 : 1](int x, int y) {
            return gain * (100 + 30 * std::sin(x / 9.0) * std::cos(y / 11.0));
        };
    });
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    check(correction->put_BalanceMethod(BalanceAtPoints));
    check(correction->put_MatchingReferenceOID(1));
    ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
    const Photos all = corrected();
    // Photos 2 and 3 agree with each other already and share nothing with the bright first photo,
    // so its light must not move them by more than 2 levels.
    for (const size_t photo : {2, 3})
        for (size_t i = 0; i < all[photo].size(); ++i) ASSERT_NEAR(all[photo][i], pixels[photo][i], 2);
}

// The tiles overlap by narrow strips only.
TEST_F(TilesTest, MeetWhereTheyOverlapByNarrowStrips) {
    int next = 0;
    // Tiles of 600 cells at a distance of 586 share strips of 14 cells. Their gains are 1, 1.1,
    // 1.2 and 1 again, so tiles that share a side always differ.
    PhotographedCity::photograph({{0, 0}, {586, 0}, {0, 586}, {586, 586}}, false, [&](const Place&) {
        return [gain = 1 + 0.1 * (next++ % 3)](int x, int y) {
            return gain * (115 + 45 * std::sin(x / 9.0) * std::cos(y / 11.0));
        };
    });
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    check(correction->put_BalanceMethod(BalanceAtPoints));
    ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
    EXPECT_LT(difference(corrected()), difference(pixels) / 5);
}

// Badly positioned photos show different ground at the same place. Matching must not flatten their contrast.
TEST_F(MatchTest, ImagesBesideTheirPlaceKeepTheirContrast) {
    int next = 0;
    // The pattern moves by 14 cells per photo, in x about a quarter of a wave (14 / 9 = 1.56
    // radians), though the places claim that the ground is the same. Levels at the same place
    // therefore hardly belong together.
    PhotographedCity::photograph({{0, 0}, {20, 0}, {0, 20}, {20, 20}}, false, [&](const Place&) {
        return [off = 14 * next++](int x, int y) {
            return 120 + 50 * std::sin((x + off) / 9.0) * std::cos((y - off) / 11.0);
        };
    });
    // The range from the darkest to the brightest pixel, about 100 in the photos as taken. A fit
    // that follows unrelated levels tends towards their mean and would shrink this range.
    const auto spreadOf = [](const std::vector<uint16_t>& photo) {
        const auto [least, most] = std::ranges::minmax_element(photo);
        return *most - *least;
    };
    for (const bool isAtPoints : {true, false}) {
        const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
        if (isAtPoints) check(correction->put_BalanceMethod(BalanceAtPoints));
        else check(correction->put_ColorMatchingMethod(MatchLevels));
        ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
        const Photos all = corrected();
        for (size_t i = 0; i < all.size(); ++i)
            EXPECT_GT(spreadOf(all[i]), 0.7 * spreadOf(pixels[i])) << i << " " << isAtPoints;
    }
}

// The second photo is stored in tenths. The mosaic shows true values then, and corrects these.
TEST_F(MatchTest, DifferentlyScaledImagesMeetInTrueValues) {
    const auto scene = [](int x, int y) { return 115 + 45 * std::sin(x / 9.0) * std::cos(y / 11.0); };
    PhotographedCity::photograph({{0, 0}, {step, 0}}, true, [&](const Place& place) {
        // The second photo stores 8 times the scene, which the scale of 0.1 turns into 0.8 times.
        // By stored values it would look eight times as bright as the first, by true values a
        // fifth darker.
        return [&, gain = place.x > 0 ? 8 : 1](int x, int y) { return gain * scene(x, y); };
    });
    // The temporary handle ends with this statement, before the file is added to the mosaic below.
    DatasetHandle(GDALDataset::Open(path("i1.tif").c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE))
        ->GetRasterBand(1)
        ->SetScale(0.1);
    add({path("i1.tif")});
    Ref<IMosaicDefinition> definition;
    check(city->get_Definition(definition.out()));
    check(definition->put_ApplyColorCorrection(VARIANT_TRUE));
    ASSERT_EQ(match(MatchDeviations), S_OK) << message;
    Ref<IRaster> raster;
    check(city.query<IRasterDataset2>()->CreateFullRaster(raster.out()));
    const OwnedPlane shown(step + side, side, PT_F32);
    pixelsOf(raster.get()).read({0, 0, double(step + side), double(side)}, {&shown.plane(), 1});
    // x = 10 lies in the first photo alone, 70 in the overlap, 120 and 140 in the second photo
    // alone. The same formula must hold for all of them, as the second photo takes on the first
    // one's levels.
    for (const int x : {10, 70, 120, 140})
        EXPECT_NEAR(shown.plane().as<float>().row(20)[x], 16 * scene(x, 20), 40) << x;
}

// The extents of the two images overlap widely, but the second one covers only a corner of the first one's ground.
TEST(MatchOrder, GoesByWhatImagesShare) {
    const auto turned = [](double x, double y) {  // a strip that goes up to the right
        Shape strip{.kind = ShapeKind::polygon};
        strip.addPart(std::vector<Coord>{{x, y + 20}, {x + 80, y + 100}, {x + 100, y + 80}, {x + 20, y}});
        return strip;
    };
    // Image 1 shares 5 % of its strip with image 0, a step of 20. Image 2 shares 60 % with image
    // 0, a step of 1.67, and 45 % with image 1, a step of 2.22. The way over image 2 has length
    // 3.89 and wins, so image 1 comes last, although its extent has 81 x 81 of 100 x 100 in common
    // with that of image 0.
    const std::vector footprints{turned(0, 0), turned(19, -19), turned(8, -8)};
    std::vector<ImageColors> images;
    for (const Shape& footprint : footprints) images.push_back({.extent = extentOf(footprint), .bands = {}});
    EXPECT_EQ(matchOrder(neighboursOf(images, footprints, 1), {0}), (std::vector<size_t>{0, 2, 1}));
}

// With a stretch before the match, the stored map contains both steps.
TEST_F(MatchTest, TheTableIsTheSameOnAnyNumberOfThreadsAndStaysWhenNothingFits) {
    photograph({{0, 0}, {step, 0}, {0, step}, {step, step}, {2 * step, step}});
    ASSERT_EQ(match(MatchHistograms, 1, StretchByDeviation), S_OK);
    const auto first = corrected();
    for (size_t i = 1; i < places.size(); ++i) EXPECT_LT(difference(first, i - 1, i), 2) << i;
    // The stretch applies to the target too, so here even the first photo doesn't keep its stored
    // pixels.
    EXPECT_NE(first[0], pixels[0]);
    ASSERT_EQ(match(MatchHistograms, 8, StretchByDeviation), S_OK);
    EXPECT_EQ(corrected(), first);

    // The other photos end at 210 in x and 150 in y, so this one has no neighbour and the match
    // stops before anything is stored.
    image("far.tif", 1000, 1000, side, side, 90);
    write("far.tif", pixels[0]);
    add({path("far.tif")});
    EXPECT_EQ(match(MatchHistograms), S_FALSE);
    EXPECT_NE(message.find("Not all of the raster datasets overlap"), std::string::npos) << message;
    EXPECT_EQ(corrected(), first);

    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    check(correction->put_BalanceMethod(BalanceLocally));
    check(correction->put_ColorMatchingMethod(MatchHistograms));
    // A match that isn't possible doesn't undo the balance: the call succeeds, the stored
    // corrections change, and the message says which step is missing.
    EXPECT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK) << "the images are balanced";
    EXPECT_NE(corrected(), first);
    Bstr text;
    check(correction->get_Message(text.out()));
    EXPECT_EQ(text.str(), "The images are balanced, but not matched. Not all of the raster datasets overlap. ");
}

// Corrected images keep their corrections, and the new image is matched to them.
TEST_F(MatchTest, NewImagesComeToTheOthers) {
    photograph({{0, 0}, {step, 0}, {0, step}, {step, step}, {2 * step, step}});
    for (const bool isAtPoints : {false, true}) {
        const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
        if (isAtPoints) check(correction->put_BalanceMethod(BalanceAtPoints));
        else check(correction->put_ColorMatchingMethod(MatchHistograms));
        ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
        const auto first = corrected();
        // Removes the correction of photo 3, which has id 4, so that it looks like a newly added
        // image. It overlaps the other four, which are compared with it below.
        MosaicStore::open(path("City.qmd")).colorCorrection()->remove({.where = "ASSOCOBJECTID = 4"});
        check(correction->put_Incremental(VARIANT_TRUE));
        ASSERT_EQ(correction->Reprepare(), S_OK);
        const auto all = corrected();
        double before = 0, after = 0;
        for (const size_t i : {0, 1, 2, 4}) {
            EXPECT_EQ(all[i], first[i]) << i;
            before += difference(pixels, i, 3);
            after += difference(all, i, 3);
        }
        EXPECT_LT(after, before / 5) << isAtPoints;
    }
}

// A host that opens stored corrections gets their balance as its settings. A match that it chooses then replaces it.
TEST_F(MatchTest, AnOldBalanceIsNoPartOfTheMatch) {
    photograph({{0, 0}, {step, 0}, {0, step}, {step, step}, {2 * step, step}});
    ASSERT_EQ(match(MatchHistograms), S_OK);
    const Photos alone = corrected();
    for (const ColorBalanceMethod method : {BalanceLocally, BalanceHistograms, BalanceAtPoints}) {
        const auto balance = create<IRasterColorCorrection>(classes::RasterColorCorrection);
        check(balance->put_BalanceMethod(method));
        check(balance->put_PreStretch(method == BalanceHistograms ? StretchByDeviation : NoPreStretch));
        ASSERT_EQ(balance->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
        const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
        Ref<ITable> stored;
        check(city->get_ColorCorrectionTable(stored.out()));
        ASSERT_EQ(correction->putref_ColorCorrectionTable(stored.get()), S_OK);
        check(correction->put_ColorMatchingMethod(MatchHistograms));
        // This is the same target that `match` sets by id 1, now given as a dataset. With another
        // target the result couldn't equal `alone`.
        check(correction->putref_TargetRasterDataset(open("i0.tif").get()));
        ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
        EXPECT_EQ(corrected(), alone) << method;

        Ref<IUnknown> target;
        Bstr name;
        // An id that is set later takes the place of the dataset given above, and the getter then
        // returns the image with this id.
        check(correction->put_TargetRasterOID(2));
        check(correction->get_TargetRasterDataset(target.out()));
        check(target.query<IRasterDataset>()->get_CompleteName(name.out()));
        EXPECT_TRUE(name.str().ends_with("OBJECTID=2")) << name.str();
    }
}

// A mosaic dataset can be an image of another mosaic dataset. The statistics computed for its pixels are used there.
TEST_F(MatchTest, MosaicDatasetsAreMatchedToEachOther) {
    photograph({{0, 0}, {step, 0}, {0, step}, {step, step}});
    std::vector<std::string> parts;
    for (const int row : {0, 1}) {
        const auto part = create<IMosaicDataset>(classes::MosaicDataset);
        const std::vector images{path("i" + std::to_string(2 * row) + ".tif"),
                                 path("i" + std::to_string(2 * row + 1) + ".tif")};
        parts.push_back(path("Row" + std::to_string(row) + ".qmd"));
        check(part.query<IMosaicDatasetEdit>()->Create(Bstr(parts.back()), newReference(utm33).get()));
        check(part.query<IMosaicDatasetEdit>()->AddItems(newStringArray(images).get(), nullptr, nullptr, nullptr));
    }
    // Replaces the fixture's mosaic dataset, so that `match` now works on the one whose two images
    // are the rows.
    city = create<IMosaicDataset>(classes::MosaicDataset);
    check(city.query<IMosaicDatasetEdit>()->Create(Bstr(path("Whole.qmd")), newReference(utm33).get()));
    check(city.query<IMosaicDatasetEdit>()->AddItems(newStringArray(parts).get(), nullptr, nullptr, nullptr));
    // The rows have no statistics yet, and the message has to say so. Once they are computed, the
    // same call succeeds.
    EXPECT_EQ(match(MatchHistograms), S_FALSE);
    EXPECT_NE(message.find("statistics"), std::string::npos) << message;
    for (const std::string& part : parts) {
        const Ref<IPropertySet> job = newPropertySet();
        Variant answer;
        setProperty(job.get(), "Raster", Variant(part));
        check(create<IRasterCommander>(classes::RasterCommander)
                  ->Execute(Bstr("CalculateStatistics"), Variant(job).get(), answer.out()));
    }
    EXPECT_EQ(match(MatchHistograms), S_OK) << message;
}

// The match on top of a surface can't be stored in the table. It lasts as long as the correction object.
TEST_F(MatchTest, ImagesAreMatchedOnTopOfSurfaces) {
    photograph({{0, 0}, {step, 0}, {0, step}, {step, step}, {2 * step, step}});
    for (const ColorBalanceMethod method : {BalanceLocally, BalanceAtPoints}) {
        const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
        check(correction->put_BalanceMethod(method));
        check(correction->put_ColorMatchingMethod(MatchHistograms));
        ASSERT_EQ(correction->PrepareMosaicDataset(nullptr, nullptr, city.get()), S_OK);
        Bstr text;
        check(correction->get_Message(text.out()));
        EXPECT_NE(text.str().find("as long as"), std::string::npos);
        // Asks the correction object for the corrections instead of reading the table, because the
        // match on top exists in that object alone.
        const auto shownNow = [&] {
            return corrected([&](int64_t image) {
                std::shared_ptr<const PlaneCorrection> own;
                check(correction.query<IItemCorrections>()->CorrectionOf(image, &own));
                return own;
            });
        };
        const Photos stored = corrected(), shown = shownNow();
        EXPECT_NE(shown, stored);
        // A balance may leave almost nothing to improve, so a difference below 1 is enough: 5 has
        // to fall below 4.5, but 0.8 just has to stay below 1.
        EXPECT_LT(difference(shown), std::max(0.9 * difference(stored), 1.0)) << method;
        check(correction->put_ColorMatchingMethod(NoMatching));
        ASSERT_EQ(correction->Reprepare(), S_OK);
        EXPECT_EQ(shownNow(), stored) << "what was matched before still shows";
    }
}

}  // namespace vexa
