/*
 * Builds an HTML page by appending lines to one string. A table is opened by startTable, filled by
 * header and row, and closed by endTable, which may add a caption; the calls must come in that
 * order, as nothing checks it. Texts of cells and elements are escaped here, while headings and
 * captions go in as markup.
 */
#include "registration/report/html_page.h"

#include "platform/core/json.h"

#include <nlohmann/json.hpp>

namespace vexa {
namespace {

// A tick, a triangle and a disc, 16 pixels each, as PNG files.
constexpr std::array<std::pair<const char*, const char*>, 3> icons{{
    {"Pass",
     "iVBORw0KGgoAAAANSUhEUgAAABAAAAAQCAYAAAAf8/9hAAAAVElEQVR42mNgGHpgprExGJOpOQ2I/0OxMTk2/6fEAGTNM0nVfAZJ"
     "8xl8is5gEZ9JjOY0rIpQxQn4G92ZmJrTSPUriZpxGzKTnARzBn+gEZvqhgQAADW3XT3MAUUhAAAAAElFTkSuQmCC"},
    {"Warning",
     "iVBORw0KGgoAAAANSUhEUgAAABAAAAAQCAYAAAAf8/9hAAAAcUlEQVR42mNgGNTgQw9DGgiTq9kYiP9DsTE5BsxEMmAmubanQTFp"
     "rgAqPgPShMQHGXCGZL+jGUCcK2C24zDgDDHR9h+PAf/xRiuy7VgCEb8rsCjEZQB2V2CxHZcXMF2Bw5b/UEPP4JBLw0jzpGKqZDgA"
     "/pbfv8CH4y8AAAAASUVORK5CYII="},
    {"Error",
     "iVBORw0KGgoAAAANSUhEUgAAABAAAAAQCAYAAAAf8/9hAAAAQUlEQVR42mNgoBWYxsCQhoxJ1fgfB04jpHkmHs0wPJMcmwm7hATN"
     "YEyJ7ZiuGAYGUByIVIlGihMSVZIyVTITqQAAFH/aNcVZXvAAAAAASUVORK5CYII="},
}};

}  // namespace

// Serialising with replacement swaps invalid bytes for the Unicode replacement character, and
// parsing gives the plain text back. Going byte by byte is fine for UTF-8, since the bytes of
// longer characters never equal an ASCII sign. Quotes stay as they are, so the result suits text
// between tags.
std::string escapedText(std::string_view text) {
    // Names of catalogs and images may hold any bytes, but the page must be UTF-8.
    const std::string clean = Json(text).dump(-1, ' ', false, Json::error_handler_t::replace);
    std::string result;
    for (const char c : parseJson(clean).get<std::string>()) {
        if (c == '&') result += "&amp;";
        else if (c == '<') result += "&lt;";
        else if (c == '>') result += "&gt;";
        else result += c;
    }
    return result;
}

void HtmlPage::element(const char* tag, const char* id, std::string_view text) {
    addLine("<" + std::string(tag) + " id=\"" + id + "\">" + escapedText(text) + "</" + tag + ">");
}

void HtmlPage::heading(std::string_view title, std::string_view id) {
    addLine("<h2 id=\"" + std::string(id) + "\">" + std::string(title) + "</h2>");
}

void HtmlPage::startTable(std::string_view title, const char* headingId, const char* tableId) {
    heading(title, headingId);
    addLine("<table id=\"" + std::string(tableId) + "\" cellspacing=\"0\" cellpadding=\"0\">");
    addLine("  <tbody>");
}

void HtmlPage::header(const Cells& cells) {
    addLine("    <thead>");
    addLine("    <tr>");
    // The first column has its own class, here and in row, so that headers and values line up
    // alike.
    for (size_t i = 0; i < cells.size(); ++i)
        addLine((i == 0 ? "      <th class=\"laligh\">" : "      <th>") + escapedText(cells[i]) + "</th>");
    addLine("    </tr>");
    addLine("    </thead>");
}

// A status adds one more cell after the given ones, so a header above needs a title for it.
void HtmlPage::row(const Cells& cells, bool bold, std::optional<CheckResult> status) {
    addLine("    <tr>");
    for (size_t i = 0; i < cells.size(); ++i)
        addLine(std::string("      <td") + (i == 0 ? " class=\"laligh\"" : "") +
                (bold ? " style=\"font-weight:bold;\"" : "") + ">" + escapedText(cells[i]) + "</td>");
    if (status) {  // a value that wasn't checked is worth a warning
        // Results other than notUsed serve as the index, so the order of the icons must follow the
        // numbers of CheckResult.
        const auto& [name, icon] = icons[*status == CheckResult::notUsed ? 1 : static_cast<size_t>(*status)];
        addLine("      <td class=\"" + std::string(name) + "\"><img style=\"width:16px;\"src=\"data:image/png;base64," +
                icon + "\"/></td>");
    }
    addLine("    </tr>");
}

// Closes both elements that startTable opened; the caption stands below the table.
void HtmlPage::endTable(std::string_view text) {
    addLine("  </tbody>");
    addLine("</table>");
    if (!text.empty()) caption(text);
}

void HtmlPage::caption(std::string_view markup) {
    addLine("<br><h5 class=\"caption\">" + std::string(markup) + "</h5>");
}

}  // namespace vexa
