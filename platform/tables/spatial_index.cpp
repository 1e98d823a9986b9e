/*
 * Fills and empties SQLite R*Tree indexes of boxes. A small batch goes in through ordinary
 * inserts, and SQLite arranges the tree. A large batch is merged in memory with the entries
 * already there, and a tightly packed tree is then written straight into the tables that SQLite
 * keeps behind the index. For that, the index must be emptied first, and the write protection of
 * those tables must be off while they are written.
 */
#include "platform/tables/spatial_index.h"

#include "platform/com/error.h"
#include "platform/core/usable_memory.h"
#include "platform/tables/connection.h"

#include <algorithm>
#include <bit>

namespace vexa {
namespace {

// The cast rounds to the nearest float, which may lie above the value: 0.1 becomes 0.1000000015,
// so the next lower float, 0.0999999940, is taken. A stored box thus never becomes smaller than
// the real one, and searches miss nothing.
float roundedDown(double value) {
    const auto near = static_cast<float>(value);
    return near > value ? std::nextafter(near, -std::numeric_limits<float>::infinity()) : near;
}
float roundedUp(double value) { return -roundedDown(-value); }

// The highest byte comes first: 258 in two bytes gives 1, 2.
void put(Blob& bytes, uint64_t value, int size) {
    while (size-- > 0) bytes.push_back(static_cast<uint8_t>(value >> (8 * size)));
}

// A node in the format of SQLite's R*Tree module: the height of the tree (in the root only), the number of cells, the
// cells, and zeros up to the fixed node size.
Blob nodeOf(std::span<const IndexEntry> cells, int height, size_t size) {
    Blob bytes;
    bytes.reserve(size);
    put(bytes, static_cast<uint64_t>(height), 2);
    put(bytes, cells.size(), 2);
    for (const IndexEntry& cell : cells) {
        put(bytes, static_cast<uint64_t>(cell.id), 8);
        for (const float side : {cell.xMin, cell.xMax, cell.yMin, cell.yMax})
            put(bytes, std::bit_cast<uint32_t>(side), 4);
    }
    // The cells must fit into `size`, or this would cut off the last ones instead of adding zeros.
    bytes.resize(size);
    return bytes;
}

// Sorts entries by the Sort-Tile-Recursive method (Leutenegger et al. 1997): into vertical strips, and within each
// strip from bottom to top. Neighbouring entries then share a node.
void sortIntoTiles(std::vector<IndexEntry>& entries, size_t each) {
    const double nodes = std::ceil(static_cast<double>(entries.size()) / static_cast<double>(each));
    // A strip holds a whole number of nodes, so that no node spans two strips. For 10000 entries
    // at 40 each, there are 250 nodes, hence 16 strips of up to 640 entries.
    const size_t strip = static_cast<size_t>(std::ceil(std::sqrt(nodes))) * each;
    // The sum of two sides is twice the centre, which gives the same order.
    std::sort(entries.begin(), entries.end(),
              [](const auto& a, const auto& b) { return a.xMin + a.xMax < b.xMin + b.xMax; });
    for (size_t begin = 0; begin < entries.size(); begin += strip)
        std::sort(entries.begin() + static_cast<ptrdiff_t>(begin),
                  entries.begin() + static_cast<ptrdiff_t>(std::min(begin + strip, entries.size())),
                  [](const auto& a, const auto& b) { return a.yMin + a.yMax < b.yMin + b.yMax; });
}

// Builds the whole tree from the leaves up to the root, which is node 1.
void buildTree(Connection& base, const std::string& index, std::vector<IndexEntry> entries) {
    // The caller must have emptied the index, since the inserts into `_rowid` below fail on
    // numbers that are still there.
    const std::string nodes = quotedName(index + "_node");
    const size_t size = [&] {
        Statement root(base, "SELECT length(data) FROM " + nodes + " WHERE nodeno = 1");
        root.step();
        return static_cast<size_t>(root.integer(0));
    }();
    // A node has 4 bytes of header and 24 for each cell. With 1228 bytes there is room for 51
    // cells, of which 40 are filled.
    const size_t room = size > 4 ? (size - 4) / 24 : 0, nodeSize = room * 4 / 5;  // leaves room for later insertions
    // With one cell in each node, a level would have as many nodes as the one below, and the loop
    // would never reach a root.
    if (nodeSize < 2) fail(E_FAIL, "The spatial index " + index + " is damaged.");
    base.run("DELETE FROM " + nodes + " WHERE nodeno > 1");
    base.run("DELETE FROM " + quotedName(index + "_parent"));
    Statement node(base, "INSERT OR REPLACE INTO " + nodes + " VALUES (?, ?)");
    int64_t nextId = 2;
    // Each round writes one level, and its nodes become the cells of the next. With room for 51,
    // 10000 entries give 250 leaves, then 7 nodes, then the root at height 2.
    for (int height = 0;; ++height) {
        const bool isRoot = entries.size() <= room;
        if (!isRoot) sortIntoTiles(entries, nodeSize);
        std::vector<IndexEntry> parents;
        std::vector<std::pair<int64_t, int64_t>> homes;
        for (size_t begin = 0; begin < entries.size(); begin += isRoot ? room : nodeSize) {
            const auto cells =
                std::span(entries).subspan(begin, std::min(isRoot ? room : nodeSize, entries.size() - begin));
            IndexEntry parent = cells[0];
            parent.id = isRoot ? 1 : nextId++;
            for (const IndexEntry& cell : cells) {
                parent.xMin = std::min(parent.xMin, cell.xMin);
                parent.xMax = std::max(parent.xMax, cell.xMax);
                parent.yMin = std::min(parent.yMin, cell.yMin);
                parent.yMax = std::max(parent.yMax, cell.yMax);
                homes.emplace_back(cell.id, parent.id);
            }
            node.bind(1, parent.id);
            node.bind(2, nodeOf(cells, isRoot ? height : 0, size));
            node.step();
            node.restart();
            parents.push_back(parent);
        }
        // Rows inserted in the order of their key are appended to the table, which is faster than
        // scattered inserts.
        std::sort(homes.begin(), homes.end());
        // Leaf cells carry row numbers, higher cells carry node numbers, and SQLite looks up their
        // nodes in different tables.
        Statement home(base,
                       "INSERT INTO " + quotedName(index + (height == 0 ? "_rowid" : "_parent")) + " VALUES (?, ?)");
        for (const auto& [id, where] : homes) {
            home.bind(1, id);
            home.bind(2, where);
            home.step();
            home.restart();
        }
        if (isRoot) return;
        entries = std::move(parents);
    }
}

// Temporarily permits writing to the tables behind a spatial index, which SQLite protects.
struct Opened {
    explicit Opened(sqlite3* handle) : handle(handle) {
        sqlite3_db_config(handle, SQLITE_DBCONFIG_DEFENSIVE, 0, nullptr);
    }
    // Protection is switched on whatever it was before, so an inner object would end the
    // permission of an outer one.
    ~Opened() { sqlite3_db_config(handle, SQLITE_DBCONFIG_DEFENSIVE, 1, nullptr); }
    sqlite3* handle;
};

}  // namespace

IndexEntry::IndexEntry(int64_t id, const Box2& box)
    : id(id),
      xMin(roundedDown(box.xMin)),
      xMax(roundedUp(box.xMax)),
      yMin(roundedDown(box.yMin)),
      yMax(roundedUp(box.yMax)) {}

void addToIndex(Connection& base, const std::string& index, const std::vector<IndexEntry>& entries) {
    constexpr size_t worthATree = 1000, worthAgain = 4;  // so many old entries for each new one
    // Looks for one row after the first `count`, which avoids counting the whole table.
    const auto hasMoreThan = [&](size_t count) {
        return Statement(base,
                         "SELECT 1 FROM " + quotedName(index + "_rowid") + " LIMIT 1 OFFSET " + std::to_string(count))
            .step();
    };
    // For 1000 new entries, at most 4000 old ones are accepted, and the estimated 500000 bytes
    // must be less than half of the free memory.
    const auto canTakeAll = [&] {
        constexpr size_t bytesEach = 100;
        return !hasMoreThan(worthAgain * entries.size()) &&
               (worthAgain + 1) * entries.size() * bytesEach < static_cast<size_t>(freeMemory()) / 2;
    };
    if (entries.size() >= worthATree && (!hasMoreThan(0) || canTakeAll())) {
        std::vector<IndexEntry> all = entries;
        {
            Statement old(base, "SELECT * FROM " + quotedName(index));
            while (old.step())
                all.emplace_back(old.integer(0), Box2{old.number(1), old.number(3), old.number(2), old.number(4)});
        }
        // Other programs may have removed rows without their entries. New rows with the same numbers replace these.
        std::ranges::stable_sort(all, {}, &IndexEntry::id);
        // The new entries were put first and the sort is stable, so of equal numbers the new one
        // stays.
        const auto replaced = std::ranges::unique(all, {}, &IndexEntry::id);
        all.erase(replaced.begin(), replaced.end());
        clearIndex(base, index);
        // This must follow `clearIndex`, which turns the protection on again when it returns.
        const Opened opened(base.handle());
        return buildTree(base, index, std::move(all));
    }
    Statement insertion(base, "INSERT OR REPLACE INTO " + quotedName(index) + " VALUES (?, ?, ?, ?, ?)");
    for (const IndexEntry& entry : entries) {
        insertion.bind(1, entry.id);
        int place = 2;
        for (const float side : {entry.xMin, entry.xMax, entry.yMin, entry.yMax}) insertion.bind(place++, double{side});
        insertion.step();
        insertion.restart();
    }
}

void clearIndex(Connection& base, const std::string& index) {
    const Opened opened(base.handle());
    const std::string nodes = quotedName(index + "_node");
    base.run("DELETE FROM " + quotedName(index + "_rowid"));
    base.run("DELETE FROM " + quotedName(index + "_parent"));
    base.run("DELETE FROM " + nodes + " WHERE nodeno > 1");
    // The length must stay, because `buildTree` takes the node size from it.
    base.run("UPDATE " + nodes + " SET data = zeroblob(length(data))");  // an empty root
}

}  // namespace vexa
