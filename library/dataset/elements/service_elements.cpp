// The elements of services: maps, coverages and images that a server shows. They store where the service is. What hosts
// add beyond that is copied with an element but not stored.
#include "platform/elements/data_element.h"
#include "platform/elements/data_type.h"
#include "platform/raster_store/web_request.h"
#include "platform/core/messages.h"

#include <cctype>
#include <optional>

namespace vexa {
namespace {

// The view that a URL names, in any letter case; empty when it names none.
std::optional<std::string_view> viewIn(std::string_view url) {
    // The lower-case copy is just for searching. The result is cut from the original, because the
    // letter case of an id has to survive; this relies on lowerCase keeping every character's
    // position.
    const std::string lower = lowerCase(url);
    // The "?" or "&" belongs to the mark, so that a longer name such as "previewid=" isn't taken
    // for it.
    for (const std::string_view mark : {"?viewid=", "&viewid="})
        if (const size_t place = lower.find(mark); place != std::string::npos) {
            const std::string_view rest = url.substr(place + mark.size());
            // Ends at the next parameter or, without one, at the end of the URL:
            // "?f=1&ViewID=A%20b&x=2" gives "A%20b", still escaped. "?viewid=" with nothing after
            // it gives an empty view, which isn't the same as none. The view points into `url`, so
            // the caller has to keep that text alive.
            return rest.substr(0, rest.find('&'));
        }
    return std::nullopt;
}

// Replaces each "%" and two hex digits by the byte they stand for, and copies the rest. Broken
// codes stay as they are: "100%" and "A%2" come back unchanged, and "+" remains a plus.
std::string unescapedText(std::string_view text) {
    std::string plainText;
    for (size_t i = 0; i < text.size(); ++i) {
        // Near the end this has fewer than two characters, which the size test below turns down
        // before the digits are touched.
        const auto digits = text.substr(i + 1 < text.size() ? i + 1 : text.size(), 2);
        // The casts are needed because isxdigit is undefined for negative values, which a plain
        // char can have in UTF-8 text.
        const bool isCode = text[i] == '%' && digits.size() == 2 &&
                            std::isxdigit(static_cast<unsigned char>(digits[0])) &&
                            std::isxdigit(static_cast<unsigned char>(digits[1]));
        plainText += isCode ? static_cast<char>(std::stoi(std::string(digits), nullptr, 16)) : text[i];
        // Skips the two digits, and the loop then steps past the "%" position: "a%20b" is read in
        // three rounds.
        if (isCode) i += 2;
    }
    return plainText;
}

struct ServiceState : ElementState, NameState {
    std::string serverObjectType, url;
    Ref<IUnknown> objects[3];
    int32_t code = 0;
    std::string texts[2], viewId;

    void fields(auto& a) {
        elementFields(a);
        nameFields(a);
        a("ServerObjectType", serverObjectType);
        a("URL", url);
        // The seven fields below share these options, which set what hosts add apart from the
        // address and server type above. A new field that is to be stored mustn't use them.
        constexpr FieldOptions keptInBinary{.forms = 0, .shared = true};
        a("ObjectProperty1", objects[0], keptInBinary);
        a("ObjectProperty2", objects[1], keptInBinary);
        a("ObjectProperty3", objects[2], keptInBinary);
        a("ServiceCode", code, keptInBinary);
        a("ServiceText1", texts[0], keptInBinary);
        a("ServiceText2", texts[1], keptInBinary);
        a("ViewID", viewId, keptInBinary);
    }
};

// All operations of all service elements; each interface uses those that it declares.
template<class Self, class Service>
class ServiceElement : public DataElement<Self, Service, IDEServerObject, NamedElement<Self>> {
public:
    using State = ServiceState;
    State state;

    HRESULT get_ServerObjectType(BSTR* type) override { return give(type, state.serverObjectType); }
    HRESULT put_ServerObjectType(BSTR type) override { return this->keep(state.serverObjectType, type); }
    // The view is added while reading, and state.url keeps what was put. So reading the URL twice
    // doesn't add the view twice, and a ViewID put later shows up in the next URL.
    HRESULT get_URL(BSTR* url) override {
        const std::string& plain = state.url;
        return this->guarded([&] {
            // An address that names a view already is given unchanged, as a second viewID would
            // contradict the first.
            if (state.viewId.empty() || viewIn(plain)) return give(url, plain);
            // Starts a query or continues one: with the view "7", "maps" becomes "maps?viewID=7"
            // and "maps?f=1" becomes "maps?f=1&viewID=7".
            return give(
                url, plain + (plain.find('?', 1) == std::string::npos ? '?' : '&') + "viewID=" + inUrl(state.viewId));
        });
    }
    HRESULT put_URL(BSTR url) override { return this->keep(state.url, url); }

    // From here on `override` is missing on purpose. Not every Service interface declares these
    // methods, and the word would stop the template from compiling for those that don't. Where an
    // interface does declare one, the same signature overrides it anyway.
    HRESULT get_ObjectProperty1(IUnknown** object) { return give(object, state.objects[0]); }
    HRESULT putref_ObjectProperty1(IUnknown* object) { return this->keep(state.objects[0], object); }
    HRESULT get_ObjectProperty2(IUnknown** object) { return give(object, state.objects[1]); }
    HRESULT putref_ObjectProperty2(IUnknown* object) { return this->keep(state.objects[1], object); }
    HRESULT get_ObjectProperty3(IUnknown** object) { return give(object, state.objects[2]); }
    HRESULT putref_ObjectProperty3(IUnknown* object) { return this->keep(state.objects[2], object); }
    HRESULT get_ServiceCode(int32_t* code) { return give(code, state.code); }
    HRESULT put_ServiceCode(int32_t code) { return this->keep(state.code, code); }
    HRESULT get_ServiceText1(BSTR* text) { return give(text, state.texts[0]); }
    HRESULT put_ServiceText1(BSTR text) { return this->keep(state.texts[0], text); }
    HRESULT get_ServiceText2(BSTR* text) { return give(text, state.texts[1]); }
    HRESULT put_ServiceText2(BSTR text) { return this->keep(state.texts[1], text); }
    // Counterpart of get_URL: a view that came in as part of the address can be read here without
    // having been put.
    HRESULT get_ViewID(BSTR* id) {
        if (!id) return E_POINTER;
        return this->guarded([&] {
            // An id that was put comes first, and the address is searched if there is none.
            const auto own = state.viewId.empty() ? viewIn(state.url) : std::nullopt;
            // The part from the address is still escaped, so "A%20b" is given as "A b". An id that
            // was put is given as it is, since get_URL does the escaping.
            return give(id, own ? unescapedText(*own) : state.viewId);
        });
    }
    HRESULT put_ViewID(BSTR id) { return this->keep(state.viewId, id); }
};

// The behaviour comes from ServiceElement; this class and the three after it add their ids, name
// and versions. Each is paired with a type class further down: typeId here and valueId there must
// name each other.
class DEWMTS final : public ServiceElement<DEWMTS, IDEWMTS> {
public:
    static constexpr Guid clsid = classes::DEWMTS, typeId = classes::DEWMTSType;
    static constexpr auto className = "DEWMTS";
    static constexpr Versions versions = Versions::from(3);
};
REGISTER_CLASS(DEWMTS);

class DEWCSCoverage final : public ServiceElement<DEWCSCoverage, IDEWCSCoverage> {
public:
    static constexpr Guid clsid = classes::DEWCSCoverage, typeId = classes::DEWCSCoverageType;
    static constexpr auto className = "DEWCSCoverage";
    static constexpr Versions versions = Versions::from(3);
};
REGISTER_CLASS(DEWCSCoverage);

class DEWMSMap final : public ServiceElement<DEWMSMap, IDEWMSMap> {
public:
    static constexpr Guid clsid = classes::DEWMSMap, typeId = classes::DEWMSMapType;
    static constexpr auto className = "DEWMSMap";
    static constexpr Versions versions = Versions::from(5);
};
REGISTER_CLASS(DEWMSMap);

class DEImageServer final : public ServiceElement<DEImageServer, IDEImageServer2> {
public:
    static constexpr Guid clsid = classes::DEImageServer, typeId = classes::DEImageServerType;
    static constexpr auto className = "DEImageServer";
    static constexpr Versions versions = Versions::from(3);
};
REGISTER_CLASS(DEImageServer);

// Web addresses are left to the element types of other libraries.
bool isWebAddress(const std::string& text) { return lowerCase(text).find("http://") != std::string::npos; }

// Each type class ties a service element to its display name and filter, and decides in refuses
// which texts it turns down.
class DEWMTSType final : public DataElementType<DEWMTSType, IDEServerObjectType, IDEWMTSType> {
public:
    // DEWCSCoverageType has the same filterId, so a change to one of them separates the two.
    static constexpr Guid clsid = classes::DEWMTSType, valueId = classes::DEWMTS,
                          filterId{"C5240D58-2127-4E54-8299-903BC71FE33C"};
    static constexpr auto className = "DEWMTSType", valueName = "DEWMTS";
    static constexpr uint32_t displayName = message::wmts;
    static bool refuses(const std::string& text) { return isWebAddress(text); }
};
REGISTER_CLASS(DEWMTSType);

class DEWCSCoverageType final : public DataElementType<DEWCSCoverageType, IDEServerObjectType, IDEWCSCoverageType> {
public:
    static constexpr Guid clsid = classes::DEWCSCoverageType, valueId = classes::DEWCSCoverage,
                          filterId{"C5240D58-2127-4E54-8299-903BC71FE33C"};
    static constexpr auto className = "DEWCSCoverageType", valueName = "DEWCSCoverage";
    static constexpr uint32_t displayName = message::wcsCoverage;
    static bool refuses(const std::string& text) { return isWebAddress(text); }
};
REGISTER_CLASS(DEWCSCoverageType);

class DEWMSMapType final : public DataElementType<DEWMSMapType, IDEServerObjectType, IDEWMSMapType> {
public:
    static constexpr Guid clsid = classes::DEWMSMapType, valueId = classes::DEWMSMap,
                          filterId{"DE622381-4F00-4555-8200-01D886697C67"};
    static constexpr auto className = "DEWMSMapType", valueName = "DEWMSMap";
    static constexpr uint32_t displayName = message::wmsMap;
    static bool refuses(const std::string& text) { return isWebAddress(text); }
};
REGISTER_CLASS(DEWMSMapType);

class DEImageServerType final : public DataElementType<DEImageServerType, IDEServerObjectType, IDEImageServerType> {
public:
    static constexpr Guid clsid = classes::DEImageServerType, valueId = classes::DEImageServer,
                          filterId{"9ADBEEFA-CF26-432F-B87F-33BD5261663E"};
    static constexpr auto className = "DEImageServerType", valueName = "DEImageServer";
    static constexpr uint32_t displayName = message::imageService;
    static bool refuses(const std::string& text) {
        const std::string lower = lowerCase(text);
        return (isWebAddress(text) || lower.find("https://") != std::string::npos) &&
               lower.find("/imageserver") != std::string::npos;
    }
};
REGISTER_CLASS(DEImageServerType);

}  // namespace
}  // namespace vexa
