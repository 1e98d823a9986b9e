// Writes an HTML page element by element. Each element is whole, so that a missing figure or value never breaks what
// follows.
//
//     HtmlPage page;
//     page.startTable("Summary of Tie Points", "Adjustment_TiePoint", "Tie_Point");
//     page.row({"Min", "3"});
//     page.endTable("What it means");
#pragma once

#include "registration/report/report_data.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vexa {

std::string escapedText(std::string_view text);

class HtmlPage {
public:
    using Cells = std::vector<std::string>;

    void addLine(std::string_view markup) { (text_ += markup) += '\n'; }  // a line
    void element(const char* tag, const char* id, std::string_view text);
    void heading(std::string_view title, std::string_view id);

    void startTable(std::string_view title, const char* headingId, const char* tableId);
    void header(const Cells& cells);
    void row(const Cells& cells, bool bold = false, std::optional<CheckResult> status = {});
    void endTable(std::string_view caption = {});
    void caption(std::string_view markup);

    const std::string& text() const { return text_; }

private:
    std::string text_;
};

}  // namespace vexa
