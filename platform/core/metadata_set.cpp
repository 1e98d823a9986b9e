// Metadata that is stored as an XML document beside the data. The name of a property is the path of its element
// ("idinfo/citation/title"); missing elements on the path are created. Streams hold the document as text, as the file
// does.
#include "platform/core/metadata_set.h"

#include <vexa/metadata.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"
#include "platform/core/path.h"
#include "platform/core/stream.h"
#include "platform/core/xml_text.h"

#include <algorithm>

namespace vexa {
namespace {

// The root of new sets. A parsed document may have another one, as paths start below the root and
// don't name it.
constexpr auto root = "metadata";
constexpr int deepest = 200;  // nesting of elements; more than any real metadata has

// Bytes from 0x80 on pass unchecked, so that letters in UTF-8 are accepted. "_2nd" is a name;
// "2nd" and an empty text are none.
bool isElementName(std::string_view name) {
    const auto isFirst = [](unsigned char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c == ':' || c >= 0x80;
    };
    return !name.empty() && isFirst(static_cast<unsigned char>(name[0])) &&
           std::all_of(name.begin(), name.end(),
                       [&](unsigned char c) { return isFirst(c) || (c >= '0' && c <= '9') || c == '-' || c == '.'; });
}

// The root element has depth 0, and text counts as a level too. A node at depth 200 ends the walk,
// and traverse() then returns false.
struct TooDeep : pugi::xml_tree_walker {
    bool for_each(pugi::xml_node&) override { return depth() < deepest; }
};

class MetadataPropertySet final : public Object<MetadataPropertySet, IPropertySet, IPersistStream, IMetadataElements> {
public:
    static constexpr Guid clsid = classes::MetadataPropertySet;
    static constexpr auto className = "MetadataPropertySet";

    MetadataPropertySet() { document_.append_child(root); }

    // Counts the elements that have text; those that merely hold other elements don't count.
    HRESULT get_Count(int32_t* count) override { return give(count, static_cast<int32_t>(namedTexts().size())); }
    HRESULT GetProperty(BSTR name, VARIANT* value) override {
        if (!value) return E_POINTER;
        *value = {};
        return guarded([&] {
            // Reading creates nothing. An element without text gives an empty text, and E_FAIL
            // means that the element is missing.
            const pugi::xml_node node = find(name, false);
            if (!node) return E_FAIL;
            *value = Variant(node.text().get()).detach();
            return S_OK;
        });
    }
    HRESULT GetAllProperties(VARIANT* names, VARIANT* values) override {
        if (!names || !values) return E_POINTER;
        return guarded([&] {
            // A plain property set takes the pairs and then builds both arrays in the form that
            // hosts expect.
            const Ref<IPropertySet> plain = newPropertySet();
            for (const auto& [path, text] : namedTexts()) setProperty(plain.get(), path, text);
            return plain->GetAllProperties(names, values);
        });
    }
    HRESULT SetProperty(BSTR name, VARIANT value) override {
        // Replaces the element's own text and leaves its child elements, so "idinfo" can get a
        // text and keep "idinfo/citation".
        return guarded([&] { find(name, true).text().set(Variant(value).text().c_str()); });
    }
    HRESULT SetProperties(VARIANT names, VARIANT values) override {
        return guarded([&] {
            // Compared before the loop, so lists of different length change nothing. The pairs are
            // then set in turn: when a name is refused, those before it stay set.
            if (countOf(names) != countOf(values)) fail(E_INVALIDARG, "The numbers of names and values differ.");
            for (size_t i = 0; i < countOf(names); ++i)
                find(Bstr(elementOf(names, i).text()), true).text().set(elementOf(values, i).text().c_str());
        });
    }

    HRESULT SetElement(BSTR path, VARIANT value, int32_t, int32_t option, VARIANT_BOOL replace) override {
        return guarded([&] {
            const pugi::xml_node there = find(path, false);
            // S_FALSE tells that the text already there was kept. An element that exists without
            // text is treated as missing and gets filled, whatever the option.
            if (there && there.text() && (option == SyncMissing || !replace)) return S_FALSE;
            return SetProperty(path, value);
        });
    }

    HRESULT GetClassID(Guid* classId) override { return give(classId, clsid); }
    // S_OK means "changed" here. No record of changes is kept, so hosts are told to save each
    // time.
    HRESULT IsDirty() override { return S_OK; }
    HRESULT Load(IStream* stream) override {
        if (!stream) return E_POINTER;
        return guarded([&] {
            std::string text;
            // No length stands before the text, so all that is left in the stream is taken, and
            // nothing else may follow the document.
            for (char part[4096];;) {
                uint32_t count = 0;
                check(stream->Read(part, sizeof part, &count));
                text.append(part, count);
                // A short read marks the end: 5000 bytes come as 4096 and 904. After exactly 4096
                // bytes, another read that gives 0 ends the loop.
                if (count < sizeof part) break;
            }
            parse(text);
        });
    }
    HRESULT Save(IStream* stream, BOOL) override {
        return guarded([&] {
            const std::string text = this->text();
            StreamWriter(stream).bytes(text.data(), text.size());
        });
    }
    HRESULT GetSizeMax(uint64_t*) override { return S_OK; }

    std::string text(bool isPart = false) const {
        if (!isPart) return textOf(document_, "  ");
        // Copying the root element alone also leaves out comments and processing instructions that
        // stand beside it.
        pugi::xml_document root;
        root.append_copy(document_.document_element());
        return textOf(root, "  ");
    }
    void parse(const std::string& text) {
        // Everything but the declaration is kept as it was written. References to external files aren't followed.
        constexpr unsigned parts = pugi::parse_default | pugi::parse_comments | pugi::parse_pi | pugi::parse_doctype;
        // Parsed apart, so that a damaged or too deeply nested text leaves the present document as
        // it was.
        pugi::xml_document fresh;
        const pugi::xml_parse_result parsed = fresh.load_buffer(text.data(), text.size(), parts);
        if (!parsed) fail(E_FAIL, std::string("The description is no XML document: ") + parsed.description() + ".");
        if (TooDeep depth; !fresh.traverse(depth)) fail(E_FAIL, "The description is nested too deeply.");
        document_ = std::move(fresh);
    }

private:
    // Follows the path from the root, which is itself the result when there are no names. Without
    // `make`, a missing element gives a null node.
    pugi::xml_node find(BSTR path, bool make) {
        pugi::xml_node node = document_.document_element();
        const std::vector<std::string> names = splitList(bstrToUtf8(path), "/");
        // The whole path is checked before the first element is added, so a refused one leaves no
        // partial branch. At most 199 names pass, which makes 200 levels with the root.
        if (make && (names.size() >= deepest || !std::all_of(names.begin(), names.end(), isElementName)))
            fail(E_INVALIDARG, "\"" + bstrToUtf8(path) + "\" can't be the name of an element.");
        for (const std::string& name : names) {
            // Among siblings of the same name, the first is taken.
            pugi::xml_node next = node.child(name.c_str());
            if (!next && make) next = node.append_child(name.c_str());
            if (!next) return {};
            node = next;
        }
        return node;
    }
    // Lists each element that has text, parents before their children. A title "Soil" within
    // citation within idinfo gives the pair "idinfo/citation/title" and "Soil"; the root's own
    // text would have an empty path. Siblings of the same name give an entry each.
    std::vector<std::pair<std::string, std::string>> namedTexts() const {
        std::vector<std::pair<std::string, std::string>> texts;
        // The lambda gets itself as `self`, since it can't call itself by name. It goes one call
        // deeper per level, which the limit on nesting keeps bounded.
        const auto walk = [&](auto&& self, const pugi::xml_node& node, const std::string& path) -> void {
            // Line breaks and indents between elements don't count as text, as the parser drops
            // them.
            if (node.text()) texts.emplace_back(path, node.text().get());
            for (const pugi::xml_node& child : node.children())
                if (child.type() == pugi::node_element)
                    self(self, child, path.empty() ? child.name() : path + "/" + child.name());
        };
        walk(walk, document_.document_element(), "");
        return texts;
    }

    // Has a root element at all times: the constructor adds one, and parse() replaces the document
    // only by one that was read with success.
    pugi::xml_document document_;
};
REGISTER_CLASS(MetadataPropertySet);

}  // namespace

Ref<IPropertySet> metadataFrom(const std::string& document) {
    const Ref<MetadataPropertySet> metadata = make<MetadataPropertySet>();
    // An empty text must not reach parse(), which refuses a document without a root.
    if (!document.empty()) metadata->parse(document);
    return metadata;
}

std::string documentOf(IPropertySet* metadata, bool isPart) {
    // A set of this class gives its own document, with the comments and the order of elements that
    // a copy by names and values would lose.
    if (const auto own = implementation<MetadataPropertySet>(metadata)) return own->text(isPart);
    const Ref<MetadataPropertySet> made = make<MetadataPropertySet>();
    Variant names, values;
    check(metadata->GetAllProperties(names.out(), values.out()));
    // Names from another kind of set must be valid paths here, or this raises an error. The new
    // document consists of the root element alone, so `isPart` makes no difference.
    check(made->SetProperties(names, values));
    return made->text();
}

}  // namespace vexa
