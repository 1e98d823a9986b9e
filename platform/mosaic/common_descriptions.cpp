/*
 * Merges the band descriptions of many images into one list that holds for them together. The
 * first image is taken as it is, apart from its tables; later ones remove what differs and add
 * classes that are new. A contradiction in scales, class names or tables clears a flag for good,
 * and the data affected stays half merged until descriptions() leaves it out of its copy. The
 * codes that images list are collected beside the descriptions, by the same band index, because
 * reduced tables no longer tell them.
 */
#include "platform/mosaic/common_descriptions.h"

#include "platform/com/text.h"
#include "platform/raster_store/derived_data.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace vexa {
namespace {

// Counted in the first column, so columns must be equally long. The functions here that add rows
// keep them so.
size_t rowsOf(const AttributeTable& table) {
    return table.empty() ? 0 : std::visit([](const auto& cells) { return cells.size(); }, table[0].cells);
}
// Null if there is no such column, or if its cells aren't integers. The pointer leads into the
// table, and is valid as long as that column stays in place.
const std::vector<int64_t>* valuesOf(const AttributeTable& table) {
    const auto found =
        std::ranges::find_if(table, [](const AttributeColumn& column) { return equalNoCase(column.name, "Value"); });
    return found == table.end() ? nullptr : std::get_if<std::vector<int64_t>>(&found->cells);
}

// The table if it says more of classes than their codes, without its counts, which differ from image to image.
AttributeTable classesIn(AttributeTable table) {
    // A table of just codes and counts is left with one column, and so becomes empty.
    std::erase_if(table, [](const AttributeColumn& column) { return isCountColumn(column.name); });
    return table.size() > 1 ? table : AttributeTable();
}

// Whether the table may lack new codes, because pixels have changed since it was counted.
bool awaitsCounts(const AttributeTable& table) {
    return std::ranges::any_of(table, [](const AttributeColumn& column) {
        // Only integer counts are looked at. A count column without rows passes too, as 0 of 0
        // cells are zero.
        const auto* const counts = std::get_if<std::vector<int64_t>>(&column.cells);
        return counts && isCountColumn(column.name) && std::ranges::count(*counts, 0) == std::ssize(*counts);
    });
}

// Adds the class names of an image. A code that only one side names keeps that name. False when a code means two
// classes.
bool addNames(std::vector<std::string>& all, const std::vector<std::string>& names) {
    // The index is the code. {"", "Water"} and {"Soil"} give {"Soil", "Water"}; "Water" and
    // "Forest" for one code give false, and names merged before that stay in the list.
    all.resize(std::max(all.size(), names.size()));
    for (size_t code = 0; code < names.size(); ++code) {
        if (!all[code].empty() && !names[code].empty() && all[code] != names[code]) return false;
        if (all[code].empty()) all[code] = names[code];
    }
    return true;
}

// Adds the rows of an attribute table by their "Value". False when two tables contradict each other.
bool addRows(AttributeTable& commonTable, const AttributeTable& rows) {
    if (rows.empty()) return true;
    if (commonTable.empty()) return commonTable = rows, true;
    // Names, order and cell types have to match, because cells are compared column by column
    // below, and std::get raises an exception for another type.
    const bool sameFields =
        std::ranges::equal(commonTable, rows, [](const AttributeColumn& a, const AttributeColumn& b) {
            return a.name == b.name && a.cells.index() == b.cells.index();
        });
    const auto *there = valuesOf(commonTable), *values = valuesOf(rows);
    if (!sameFields || !there || !values) return false;
    std::map<int64_t, size_t> places;
    for (size_t row = 0; row < there->size(); ++row) places.emplace((*there)[row], row);
    // Rows 1 Water and 2 Forest, joined by 2 Forest and 3 Sand, give three rows; 2 Sand would
    // contradict. This can only happen in a row that is known, where nothing is appended, so the
    // columns stay equally long even then.
    for (size_t row = 0; row < rowsOf(rows); ++row) {
        const auto known = places.find((*values)[row]);
        for (size_t i = 0; i < commonTable.size(); ++i) {
            const bool agrees = std::visit(
                [&](auto& cells) {
                    const auto& cell = std::get<std::decay_t<decltype(cells)>>(rows[i].cells)[row];
                    if (known != places.end()) return cells[known->second] == cell;
                    cells.push_back(cell);
                    return true;
                },
                commonTable[i].cells);
            if (!agrees) return false;
        }
    }
    return true;
}

// Adds rows for codes that have none. Their other cells are empty.
void addCodes(AttributeTable& table, std::set<int64_t> codes) {
    if (table.empty()) table = {{"Value", std::vector<int64_t>()}};
    const std::vector<int64_t>* const values = valuesOf(table);
    if (!values) return;
    // Leaves the codes without a row. With 1 and 2 in the table and 2 and 3 given, only 3 is
    // added.
    for (const int64_t known : *values) codes.erase(known);
    const auto add = [&](auto& cells) {
        using Cell = typename std::decay_t<decltype(cells)>::value_type;
        // The address tells the "Value" column from other integer columns: it gets the code, those
        // get 0. Each column grows by the same number of cells.
        for (const int64_t code : codes)
            if constexpr (std::is_same_v<Cell, int64_t>) cells.push_back(&cells == values ? code : 0);
            else if constexpr (std::is_same_v<Cell, double>) cells.push_back(NAN);
            else cells.emplace_back();
    };
    for (AttributeColumn& column : table) std::visit(add, column.cells);
}

}  // namespace

void CommonDescriptions::add(const std::vector<Description>& image) {
    std::vector<Codes> codes;
    for (const Description& one : image) {
        const std::vector<int64_t>* const values = valuesOf(one.table);
        // Read from the full table, since the count columns that awaitsCounts needs are dropped
        // later. A table without integer codes, or with counts that are all zero, doesn't count as
        // a full list.
        codes.push_back({values ? std::set(values->begin(), values->end()) : std::set<int64_t>(),
                         values && !awaitsCounts(one.table)});
    }
    add(image, codes);
}

void CommonDescriptions::add(const std::vector<Description>& image, const std::vector<Codes>& codes) {
    if (!descriptions_) {
        descriptions_ = image;
        codes_ = codes;
        for (Description& one : *descriptions_) one.table = classesIn(std::move(one.table));
        return;
    }
    // Bands that one image lacks are dropped. codes_ may stay longer, but is used only up to this
    // size.
    descriptions_->resize(std::min(descriptions_->size(), image.size()));
    for (size_t i = 0; i < descriptions_->size(); ++i) {
        Description& commonBand = (*descriptions_)[i];
        const Description& imageBand = image[i];
        keepCommon(commonBand.items, imageBand.items);
        // An image without a name or unit also clears it, and it stays cleared.
        if (commonBand.name != imageBand.name) commonBand.name.clear();
        if (commonBand.unit != imageBand.unit) commonBand.unit.clear();
        scalesAgree_ = scalesAgree_ && commonBand.scale == imageBand.scale && commonBand.offset == imageBand.offset;
        // After the first contradiction nothing more is merged, and the flag holds for all bands
        // together.
        namesAgree_ = namesAgree_ && addNames(commonBand.classNames, imageBand.classNames);
        tablesAgree_ = tablesAgree_ && addRows(commonBand.table, classesIn(imageBand.table));
        codes_[i].listedCodes.insert(codes[i].listedCodes.begin(), codes[i].listedCodes.end());
        codes_[i].areAll = codes_[i].areAll && codes[i].areAll;
    }
}

void CommonDescriptions::add(const CommonDescriptions& others) {
    if (!others.descriptions_) return;
    // The flags have to be taken over separately, since half merged names and tables don't show
    // that they contradicted each other.
    add(*others.descriptions_, others.codes_);
    namesAgree_ = namesAgree_ && others.namesAgree_;
    tablesAgree_ = tablesAgree_ && others.tablesAgree_;
    scalesAgree_ = scalesAgree_ && others.scalesAgree_;
}

std::vector<Description> CommonDescriptions::descriptions(bool keepsCodes) const {
    std::vector<Description> result = descriptions_.value_or(std::vector<Description>());
    for (size_t i = 0; i < result.size(); ++i) {
        Description& description = result[i];
        if (!scalesAgree_) {
            // Scale 1 and offset 0 leave values as they are stored, as no single scale fits them
            // all.
            description.scale = 1;
            description.offset = 0;
        }
        if (!keepsCodes || !namesAgree_) description.classNames.clear();
        // If images list 1, 2 and 2, 3 without naming classes, the result is a table of 1, 2 and
        // 3. If one of them has no full list, the table stays empty.
        if (!keepsCodes || !tablesAgree_) description.table.clear();
        // A list of the codes of only some images would hide others. Without a table, the whole is counted.
        else if (!description.table.empty() || codes_[i].areAll) addCodes(description.table, codes_[i].listedCodes);
    }
    return result;
}

}  // namespace vexa
