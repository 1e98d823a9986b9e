#include "platform/mosaic/common_descriptions.h"

#include "platform/com/text.h"
#include "platform/raster_store/derived_data.h"

#include <algorithm>
#include <set>

namespace vexa {
namespace {

size_t rowsOf(const AttributeTable& table) {
    return table.empty() ? 0 : std::visit([](const auto& cells) { return cells.size(); }, table[0].cells);
}
const std::vector<int64_t>* valuesOf(const AttributeTable& table) {
    const auto found =
        std::ranges::find_if(table, [](const AttributeColumn& column) { return equalNoCase(column.name, "Value"); });
    return found == table.end() ? nullptr : std::get_if<std::vector<int64_t>>(&found->cells);
}

// A table without its counts, which differ from image to image.
AttributeTable withoutCounts(AttributeTable table) {
    std::erase_if(table, [](const AttributeColumn& column) { return isCountColumn(column.name); });
    return table;
}

// Adds the class names of an image. A code that only one side names keeps that name. False when a code means two
// classes.
bool addNames(std::vector<std::string>& all, const std::vector<std::string>& names) {
    all.resize(std::max(all.size(), names.size()));
    for (size_t code = 0; code < names.size(); ++code) {
        if (!all[code].empty() && !names[code].empty() && all[code] != names[code]) return false;
        if (all[code].empty()) all[code] = names[code];
    }
    return true;
}

// Adds the rows of an attribute table by their "Value". False when two tables contradict each other.
bool addRows(AttributeTable& all, const AttributeTable& rows) {
    if (rows.empty()) return true;
    if (all.empty()) return all = rows, true;
    // A table that has only codes and counts says nothing about classes, so it contradicts no other table.
    if (rows.size() == 1 && all.size() > 1) return true;
    if (all.size() == 1 && rows.size() > 1) return all = rows, true;
    const bool sameFields = std::ranges::equal(all, rows, [](const AttributeColumn& a, const AttributeColumn& b) {
        return a.name == b.name && a.cells.index() == b.cells.index();
    });
    const auto *there = valuesOf(all), *values = valuesOf(rows);
    if (!sameFields || !there || !values) return false;
    std::map<int64_t, size_t> places;
    for (size_t row = 0; row < there->size(); ++row) places.emplace((*there)[row], row);
    for (size_t row = 0; row < rowsOf(rows); ++row) {
        const auto known = places.find((*values)[row]);
        for (size_t i = 0; i < all.size(); ++i) {
            const bool agrees = std::visit(
                [&](auto& cells) {
                    const auto& cell = std::get<std::decay_t<decltype(cells)>>(rows[i].cells)[row];
                    if (known != places.end()) return cells[known->second] == cell;
                    cells.push_back(cell);
                    return true;
                },
                all[i].cells);
            if (!agrees) return false;
        }
    }
    return true;
}

}  // namespace

void CommonDescriptions::add(const std::vector<Description>& image) {
    if (!common_) {
        common_ = image;
        for (Description& one : *common_) one.table = withoutCounts(std::move(one.table));
        return;
    }
    common_->resize(std::min(common_->size(), image.size()));
    for (size_t i = 0; i < common_->size(); ++i) {
        Description& all = (*common_)[i];
        const Description& one = image[i];
        keepCommon(all.items, one.items);
        if (all.name != one.name) all.name.clear();
        if (all.unit != one.unit) all.unit.clear();
        scalesAgree_ = scalesAgree_ && all.scale == one.scale && all.offset == one.offset;
        namesAgree_ = namesAgree_ && addNames(all.classNames, one.classNames);
        tablesAgree_ = tablesAgree_ && addRows(all.table, withoutCounts(one.table));
    }
}

void CommonDescriptions::add(const CommonDescriptions& others) {
    if (!others.common_) return;
    add(*others.common_);
    namesAgree_ = namesAgree_ && others.namesAgree_, tablesAgree_ = tablesAgree_ && others.tablesAgree_;
    scalesAgree_ = scalesAgree_ && others.scalesAgree_;
}

std::vector<Description> CommonDescriptions::descriptions(bool keepsCodes) const {
    std::vector<Description> all = common_.value_or(std::vector<Description>());
    for (Description& one : all) {
        if (!scalesAgree_) one.scale = 1, one.offset = 0;
        if (!keepsCodes || !namesAgree_) one.classNames.clear();
        if (!keepsCodes || !tablesAgree_) one.table.clear();
    }
    return all;
}

}  // namespace vexa
