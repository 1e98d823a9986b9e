// Descriptions of data, kept as XML documents beside it: a property is an element by its path ("idinfo/citation/title"), the
// elements on the way are made as they are needed. A stream holds the document as text, just as the file does.
#include <vexa/containers.h>
#include <vexa/dataset.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"
#include "platform/core/path.h"
#include "platform/core/stream.h"

#include <pugixml.hpp>

#include <sstream>

namespace vexa {
namespace {

constexpr auto root = "metadata";

class MetadataPropertySet final : public Object<MetadataPropertySet, IPropertySet, IPersistStream> {
public:
    static constexpr Guid clsid = classes::MetadataPropertySet;
    static constexpr auto className = "MetadataPropertySet";

    MetadataPropertySet() { document_.append_child(root); }

    HRESULT get_Count(int32_t* count) override { return give(count, static_cast<int32_t>(all().size())); }
    HRESULT GetProperty(BSTR name, VARIANT* value) override {
        if (!value) return E_POINTER;
        *value = {};
        return guarded([&] {
            const pugi::xml_node node = find(name, false);
            if (!node) return E_FAIL;
            *value = Variant(node.text().get()).detach();
            return S_OK;
        });
    }
    HRESULT GetAllProperties(VARIANT* names, VARIANT* values) override {
        if (!names || !values) return E_POINTER;
        return guarded([&] {
            const Ref<IPropertySet> plain = newPropertySet();
            for (const auto& [path, text] : all()) setProperty(plain.get(), path, text);
            return plain->GetAllProperties(names, values);
        });
    }
    HRESULT SetProperty(BSTR name, VARIANT value) override {
        return guarded([&] { find(name, true).text().set(Variant(value).text().c_str()); });
    }
    HRESULT SetProperties(VARIANT names, VARIANT values) override {
        return guarded([&] {
            if (countOf(names) != countOf(values)) fail(E_INVALIDARG, "There must be as many values as names.");
            for (size_t i = 0; i < countOf(names); ++i) find(Bstr(elementOf(names, i).text()), true).text().set(elementOf(values, i).text().c_str());
        });
    }

    HRESULT GetClassID(Guid* classId) override { return give(classId, clsid); }
    HRESULT IsDirty() override { return S_OK; }
    HRESULT Load(IStream* stream) override {
        return guarded([&] {
            std::string text;
            for (char part[4096];;) {
                uint32_t count = 0;
                check(stream->Read(part, sizeof part, &count));
                text.append(part, count);
                if (count < sizeof part) break;
            }
            pugi::xml_document fresh;
            const pugi::xml_parse_result parsed = fresh.load_buffer(text.data(), text.size());  // follows no references to other files
            if (!parsed) fail(E_FAIL, std::string("The description is no XML document: ") + parsed.description() + ".");
            document_ = std::move(fresh);
        });
    }
    HRESULT Save(IStream* stream, BOOL) override {
        return guarded([&] {
            std::ostringstream text;
            document_.save(text, "  ");
            StreamWriter(stream).bytes(text.str().data(), text.str().size());
        });
    }
    HRESULT GetSizeMax(uint64_t*) override { return S_OK; }

private:
    pugi::xml_node find(BSTR path, bool make) {
        pugi::xml_node node = document_.document_element();
        for (const std::string& name : splitList(bstrToUtf8(path), "/")) {
            pugi::xml_node next = node.child(name.c_str());
            if (!next && make) next = node.append_child(name.c_str());
            if (!next) return {};
            node = next;
        }
        return node;
    }
    std::vector<std::pair<std::string, std::string>> all() const {
        std::vector<std::pair<std::string, std::string>> found;
        const auto walk = [&](auto&& self, const pugi::xml_node& node, const std::string& path) -> void {
            if (node.text()) found.emplace_back(path, node.text().get());
            for (const pugi::xml_node& child : node.children())
                if (child.type() == pugi::node_element) self(self, child, path.empty() ? child.name() : path + "/" + child.name());
        };
        walk(walk, document_.document_element(), "");
        return found;
    }

    pugi::xml_document document_;
};
REGISTER_CLASS(MetadataPropertySet);

}  // namespace
}  // namespace vexa
