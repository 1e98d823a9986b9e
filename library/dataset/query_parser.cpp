/*
 * Tests the properties of a raster against a where clause. Setting the clause only stores its
 * text; the next evaluation parses it and keeps the result until the text changes, so a malformed
 * clause is reported there and not on setting. An evaluation fetches a value for each column of
 * the clause, converts it to the type of the comparison, and answers S_OK if the clause holds and
 * S_FALSE if it doesn't.
 */
#include <vexa/query_parser.h>

#include "dataset/variant_conversion.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/tables/clause.h"
#include "platform/tables/objects.h"

namespace vexa {
namespace {

class RasterQueryParser final : public Object<RasterQueryParser, IRasterQueryParser2> {
public:
    static constexpr Guid clsid = classes::RasterQueryParser;
    static constexpr auto className = "RasterQueryParser";

    HRESULT get_WhereClause(BSTR* clause) override {
        if (!clause) return E_POINTER;
        *clause = nullptr;
        return asksNothing() ? S_FALSE : give(clause, text_);
    }
    HRESULT put_WhereClause(BSTR clause) override {
        return guarded([&] {
            std::string text = bstrToUtf8(clause);
            if (text == text_) return S_FALSE;  // compared with letter case, as the clause may contain texts
            text_ = std::move(text);
            // Makes the next evaluation parse the new text and rebuild ofDates_ with it.
            clause_.reset();
            return S_OK;
        });
    }
    HRESULT Evaluate(IRasterKeyProperties* values) override { return evaluate(Ref(values)); }
    HRESULT EvaluateProperties(IPropertySet* values) override { return evaluate(Ref(values)); }

private:
    // Even one character, such as a lone space, counts as no clause; evaluation then succeeds
    // without reading any value.
    bool asksNothing() const { return text_.size() < 2; }

    template<class Source> HRESULT evaluate(const Ref<Source>& source) {
        if (asksNothing()) return S_OK;
        return guarded([&] {
            if (!clause_) {
                clause_.emplace(text_);
                ofDates_.clear();
                for (const Clause::Type type : clause_->columnTypes()) ofDates_.push_back(type == Clause::Type::date);
            }
            std::vector<Value> row;
            for (const std::string& name : clause_->columns()) {
                Variant value;
                // A null source or a property that can't be read counts as null, so "Bands IS
                // NULL" holds for both.
                if (source && failed(source->GetProperty(Bstr(name), value.out()))) value = Variant();
                // The row's size before the append is the index of the column being converted.
                row.push_back(convertedValue(value, row.size()));
            }
            return clause_->holds([&](size_t column) { return row[column]; }) ? S_OK : S_FALSE;
        });
    }

    // Converts a value to the type with which the clause compares it. A value that can't be converted stays as it is.
    Value convertedValue(const Variant& value, size_t column) {
        using Type = Clause::Type;
        if (value.empty()) return {};
        // The clause can only test whether such a value is null.
        if (value.isArray() || value.type() == VT_UNKNOWN) return Blob();
        // A date can meet a clause that gives only plain texts, as in "Acquired > '2024-2-28'".
        // The clause is then told to treat this one column as dates, and the flag keeps that for
        // later evaluations.
        if (value.type() == VT_DATE && !ofDates_[column]) {
            clause_->readDates([&](size_t other) { return other == column; });
            ofDates_[column] = true;
        }
        if (ofDates_[column]) {
            double days;
            const bool isDate =
                value.type() == VT_BSTR ? readDate(value.text(), days) : (days = value.as<double>(), true);
            // isDate must be tested first, as days is unset when a text can't be read. The bounds
            // are exclusive: 2958465.75, still on 9999-12-31, becomes a date text, while 2958466
            // stays as it was.
            return isDate && days > -657435 && days < 2958466 ? Value(dateText(days)) : valueOf(value);
        }
        const Type type = clause_->columnTypes()[column];
        if (type == Type::unknown || type == Type::bytes) return valueOf(value);
        // For "SunElevation > 5" the text "41.5" becomes the number 41.5, since as texts "41.5"
        // would sort before "5". For "Bands = '8'" the number 8 becomes a text instead.
        const VARTYPE wanted = type == Type::truth ? VT_BOOL : type == Type::number ? VT_R8 : VT_BSTR;
        Variant converted;
        return valueOf(succeeded(ChangeVariantType(converted.out(), &value.get(), wanted)) ? converted : value);
    }

    std::string text_;
    std::optional<Clause> clause_;
    std::vector<char> ofDates_;  // for each column: whether it holds dates
};
REGISTER_CLASS(RasterQueryParser);

}  // namespace
}  // namespace vexa
