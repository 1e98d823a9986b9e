/*
 * Tests the search for blunders on random links whose wrong ones are known, and the link files on
 * texts in several styles. The random numbers have fixed seeds, so each run sees the same links.
 */
#include "registration/pairs/links.h"

#include "platform/core/file.h"
#include "platform/raster_store/test_folder.h"

#include <random>

namespace vexa {
namespace {

// Exactly the wrong links are found, whatever their number and the kind of transformation.
TEST(Links, BlundersAreFound) {
    for (const int32_t order : {-3, -2, 1, 2, 3})
        for (size_t wrong = 0; wrong < 5; ++wrong) {
            SCOPED_TRACE("order " + std::to_string(order) + ", " + std::to_string(wrong) + " wrong ones");
            std::mt19937 random(static_cast<uint32_t>(7 + wrong));
            // Evenly spread from -`most` to `most`, as 4294967295 is the generator's largest
            // number.
            const auto some = [&](double most) { return (random() / 4294967295.0 * 2 - 1) * most; };
            Links links;
            for (int i = 0; i < 30; ++i) {
                const Coord p{400000 + some(1000), 5000000 + some(1000)};
                // Both lie between -1 and 1, which keeps the higher powers below as small as the
                // linear terms.
                const double x = (p.x - 400000) / 1000, y = (p.y - 5000000) / 1000;
                Coord q{p.x + 30, p.y - 12};
                if (order != -2) {
                    q.x += 40 * x - 90 * y;
                    q.y += 70 * x + 20 * y;
                }
                if (order == -3) q = {400000 + 1000 * x / (1 + 0.1 * x), 5000000 + 1000 * y / (1 + 0.1 * x)};
                if (order >= 2) {
                    q.x += 5 * x * x - 4 * x * y;
                    q.y += 6 * y * y;
                }
                if (order == 3) q.y += 3 * x * x * x;
                // The noise stays below the tolerance of 0.5, while the smallest planted error is
                // 15.
                links.add({p.x + some(0.4), p.y + some(0.4)}, q);
            }
            std::vector<size_t> planted;
            for (size_t i = 0; i < wrong; ++i) {
                // Put in front, so that the order is that of the result: for three wrong links,
                // 16, 10 and 4.
                planted.insert(planted.begin(), 4 + 6 * i);
                links.to[4 + 6 * i].x += 15 + 9 * double(i);
            }
            EXPECT_EQ(findBlunders(links, order, 3.3, 0.5), planted);
        }
}

class LinkFiles : public TestFolder {};

TEST_F(LinkFiles, AreReadAsPeopleWriteThem) {
    const Links wanted{{{512.25, -7}, {3, 4}}, {{1, 2}, {5, 6}}, {}};
    // The first text has a byte order mark, a title, ids and a link behind the zeros, which must
    // not be read.
    for (const char* text :
         {"\xEF\xBB\xBFLink table\n1\t512.25\t-7\t1\t2\n2\t3\t4\t5\t6\n0\t0\t0\t0\t0\n7\t7\t7\t7\t7\n",
          "512.25,-7,1,2\r\n3,4,5,6\r\n", "1,512.25,-7,1,2\n2,3,4,5,6\n"}) {
        replaceFile(path("links.txt"), text);
        const Links read = readLinkFile(path("links.txt"));
        EXPECT_EQ(read.from, wanted.from) << text;
        EXPECT_EQ(read.to, wanted.to) << text;
    }
    // The source (3, 4) has whole numbers, so this also checks that 3 isn't read back as an id.
    writeLinkFile(path("links.txt"), wanted, wanted.to);
    EXPECT_EQ(readLinkFile(path("links.txt")).from, wanted.from);
}

}  // namespace
}  // namespace vexa
