/*
 * Writes and reads JSON through an IStream piece by piece, without building the whole document as
 * one Json value. The writer hands each call to a JsonText, whose blocks go to the stream. The
 * reader pulls tokens from the nlohmann lexer, which gets its bytes from the stream through
 * Characters. It holds one token that is scanned but not yet consumed: the properties describe
 * this token, and the methods check it and move past it. SetStream has to come before any reading
 * and puts the reader at the first token.
 */
#include <vexa/json_stream.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/json.h"
#include "platform/core/json_text.h"
#include "platform/core/stream.h"

#include <nlohmann/json.hpp>

#include <optional>

namespace vexa {
namespace {

constexpr size_t blockSize = 1 << 16;
constexpr size_t deepest = 1000;  // the same limit as for texts that are parsed as a whole

class JSONWriter final : public Object<JSONWriter, IJSONWriter> {
public:
    static constexpr Guid clsid = classes::JSONWriter;
    static constexpr auto className = "JSONWriter";

    HRESULT SetStream(IStream* stream) override {
        if (!stream) return E_POINTER;
        // The callback holds its own reference, so the stream lives as long as this JsonText. The
        // indentation is passed along because the new JsonText knows nothing of an earlier
        // put_Indented.
        text_ = JsonText(
            [to = Ref(stream)](std::string_view block) { StreamWriter(to.get()).bytes(block.data(), block.size()); },
            isIndented_);
        return S_OK;
    }
    HRESULT put_Indented(VARIANT_BOOL indented) override {
        text_.setIndented(isIndented_ = indented != VARIANT_FALSE);
        return S_OK;
    }

    HRESULT StartObject(BSTR name) override { return start(name, '{'); }
    HRESULT EndObject() override {
        return guarded([&] { text_.end('}'); });
    }
    HRESULT StartArray(BSTR name) override { return start(name, '['); }
    HRESULT EndArray() override {
        return guarded([&] { text_.end(']'); });
    }
    HRESULT WriteString(BSTR name, BSTR value) override { return write(name, bstrToUtf8(value)); }
    HRESULT WriteLong(BSTR name, int32_t value) override { return write(name, value); }
    HRESULT WriteDouble(BSTR name, double value) override { return write(name, value); }
    HRESULT WriteObject(BSTR name, IJSONObject* value) override {
        return value ? guarded([&] { put(name, jsonOf(value)); }) : E_POINTER;
    }
    HRESULT WriteArray(BSTR name, IJSONArray* value) override {
        return value ? guarded([&] { put(name, jsonOf(value)); }) : E_POINTER;
    }
    HRESULT WriteStringElement(BSTR value) override { return WriteString(nullptr, value); }
    HRESULT WriteDoubleElement(double value) override { return WriteDouble(nullptr, value); }

private:
    HRESULT start(BSTR name, char kind) {
        // A null name means no name, as for an element of an array or the outermost value.
        return guarded([&] { name ? text_.start(kind, bstrToUtf8(name)) : text_.start(kind); });
    }
    template<class T> HRESULT write(BSTR name, const T& value) {
        return guarded([&] { name ? text_.put(bstrToUtf8(name), value) : text_.put(value); });
    }
    void put(BSTR name, const Json& value) {
        // The value is dumped without line breaks even where Indented is set. Bytes that are no
        // valid UTF-8 become replacement characters; by default the library would throw.
        const std::string json = value.dump(-1, ' ', false, Json::error_handler_t::replace);
        name ? text_.putRaw(bstrToUtf8(name), json) : text_.putRaw(json);
    }

    JsonText text_;
    bool isIndented_ = false;
};
REGISTER_CLASS(JSONWriter);

// Feeds a stream to the JSON lexer character by character.
class Characters {
public:
    using char_type = char;
    explicit Characters(IStream* stream) : stream_(stream), block_(blockSize) {}
    std::char_traits<char>::int_type get_character() {
        if (position_ == count_) {
            position_ = count_ = 0;
            // A read may return fewer bytes than asked for; only a count of zero ends the text.
            // Reading in blocks can leave the stream's position up to 65536 bytes ahead of the
            // token in hand.
            check(stream_->Read(block_.data(), static_cast<uint32_t>(block_.size()), &count_));
            if (count_ == 0) return std::char_traits<char>::eof();
        }
        // Without the conversion, a byte 0xFF in a signed char would be taken for the end of the
        // text.
        return std::char_traits<char>::to_int_type(block_[position_++]);
    }

private:
    Ref<IStream> stream_;
    std::vector<char> block_;
    uint32_t position_ = 0, count_ = 0;
};

// For {"a":[1,2]}, Advance enters the object, NextMember gives "a" and stops at the array, Advance
// enters the array, ReadValue gives 1 and then 2, Advance leaves the array, and NextMember returns
// S_FALSE. ReadValue at the array would instead take it whole.
class JSONReader final : public Object<JSONReader, IJSONReader> {
public:
    static constexpr Guid clsid = classes::JSONReader;
    static constexpr auto className = "JSONReader";

    HRESULT SetStream(IStream* stream) override {
        if (!stream) return E_POINTER;
        return guarded([&] {
            closingBrackets_.clear();
            expectsName_ = false;
            lexer_.emplace(Characters(stream));
            scan();
            if (!isValue()) refuse();
        });
    }
    HRESULT get_IsObjectStart(VARIANT_BOOL* is) override { return give(is, token_ == Token::begin_object); }
    HRESULT get_IsArrayStart(VARIANT_BOOL* is) override { return give(is, token_ == Token::begin_array); }
    HRESULT get_IsArrayEnd(VARIANT_BOOL* is) override { return give(is, token_ == Token::end_array); }
    HRESULT Advance() override {
        return guarded([&] { advance(); });
    }
    HRESULT NextMember(BSTR* name) override {
        return guarded(name, [&] {
            // This also steps past the closing brace, so the caller must not call Advance for it.
            if (token_ == Token::end_object) return advance(), S_FALSE;
            return give(name, memberName());
        });
    }
    HRESULT ReadValue(VARIANT* value) override {
        if (!value) return E_POINTER;
        return guarded([&] {
            // The array of one element is there only to use GetValue for the conversion to a
            // VARIANT.
            Json one = Json::array({read()});
            return newJsonArray(std::move(one))->GetValue(0, value);
        });
    }

private:
    using Lexer = nlohmann::detail::lexer<Json, Characters>;
    using Token = Lexer::token_type;

    [[noreturn]] void refuse() {
        // This token is neither a value nor an end, so later reads fail too until SetStream is
        // called again.
        token_ = Token::parse_error;
        fail(E_FAIL, "The text is no JSON: it can't be read at byte " +
                         std::to_string(lexer_ ? lexer_->get_position().chars_read_total : 0) + ".");
    }
    void scan() {
        token_ = Token::parse_error;  // unless a read succeeds
        token_ = lexer_->scan();
        if (token_ == Token::parse_error) refuse();
    }
    bool atName() const { return expectsName_ && token_ == Token::value_string; }

    std::string memberName() {
        if (!atName()) fail(E_INVALIDARG, "The reader doesn't stand in front of a member.");
        // The name is taken out first because the next scan reuses the lexer's buffer.
        std::string name = std::move(lexer_->get_string());
        scan();
        if (token_ != Token::name_separator) refuse();
        // From here on a text is a value: in {"a":"b"}, "b" must not pass for a name.
        expectsName_ = false;
        scan();
        if (!isValue()) refuse();
        return name;
    }
    // Relies on the order of the library's token types, where literals, text, numbers and the two
    // opening brackets are adjacent.
    bool isValue() const { return token_ >= Token::literal_true && token_ <= Token::begin_object; }
    bool isEnd() const { return token_ == Token::end_array || token_ == Token::end_object; }

    void advance() {
        if (atName() || !(isValue() || isEnd()))
            fail(E_INVALIDARG, atName() ? "A member is read by its name first." : "There is nothing more to read.");
        if (token_ == Token::begin_array || token_ == Token::begin_object) {
            // A thousand objects and arrays may be open, and the next one fails. This also bounds
            // the recursion of read.
            if (closingBrackets_.size() >= deepest) fail(E_FAIL, "The JSON text nests too deeply.");
            closingBrackets_.push_back(token_ == Token::begin_array ? Token::end_array : Token::end_object);
            scan();
            checkStart();
            return;
        }
        // An end token is accepted only if it matches the innermost open bracket, so there is one
        // to remove.
        if (isEnd()) closingBrackets_.pop_back();
        scan();
        if (closingBrackets_.empty()) {
            // The stream must hold a single value, with nothing but white space after it.
            if (token_ != Token::end_of_input) refuse();
        } else if (token_ == Token::value_separator) {
            scan();
            // Refuses a comma before a closing bracket, as in [1,], which checkStart would accept
            // as the end.
            if (isEnd()) refuse();
            checkStart();
        } else if (token_ != closingBrackets_.back()) {
            // For [1 2], the 2 is neither a comma nor the closing bracket, and the error names
            // byte 4.
            refuse();
        }
    }
    // Checks that the token may stand at the start of a member or element, or ends the object or array.
    void checkStart() {
        expectsName_ = closingBrackets_.back() == Token::end_object;
        if (token_ != closingBrackets_.back() && !(expectsName_ ? token_ == Token::value_string : isValue())) refuse();
    }

    Json read() {
        Json value;
        // Without this check, the name of a member would be returned as a value.
        if (atName()) fail(E_INVALIDARG, "A member is read by its name first.");
        switch (token_) {
            case Token::literal_true: value = true; break;
            case Token::literal_false: value = false; break;
            case Token::literal_null: break;
            case Token::value_string: value = std::move(lexer_->get_string()); break;
            // Whole numbers that don't fit in 64 bits arrive as value_float and lose digits.
            case Token::value_unsigned: value = lexer_->get_number_unsigned(); break;
            case Token::value_integer: value = lexer_->get_number_integer(); break;
            case Token::value_float: value = lexer_->get_number_float(); break;
            case Token::begin_array:
                value = Json::array();
                // The loop needs no step of its own, since each read ends with advance, which also
                // skips the comma.
                for (advance(); token_ != Token::end_array;) value.push_back(read());
                break;
            case Token::begin_object:
                value = Json::object();
                for (advance(); token_ != Token::end_object;) {
                    const std::string name = memberName();
                    // If a name occurs twice, the last value wins but keeps the first place.
                    value[name] = read();
                }
                break;
            default: fail(E_INVALIDARG, "The reader doesn't stand at a value.");
        }
        // The token's content must be copied out before this. An error in what follows the value
        // makes the whole read fail.
        advance();
        return value;
    }

    std::optional<Lexer> lexer_;
    Token token_ = Token::uninitialized;
    std::vector<Token> closingBrackets_;  // closing brackets of the open objects and arrays
    bool expectsName_ = false;            // whether a text here is the name of a member
};
REGISTER_CLASS(JSONReader);

}  // namespace
}  // namespace vexa
