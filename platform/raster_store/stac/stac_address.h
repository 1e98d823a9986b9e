// Where items of STAC catalogs are found, and what their links lead to. Beside paths they have these names:
//
//     https://host/scene/item.json              any whose address says that it is JSON
//     StacItemHref+https://host/items/7         any other
//     scenes.qstac/COLLECTION/ID                or ID alone, of the API that a connection file names: {"url": "https://host/v1"}
//     scenes.qstac/scene/item.json              from the catalog that it names
//
// A connection holds no secrets. The token that the CredentialManager has for an address goes there and nowhere else.
#pragma once

#include <string>

namespace vexa {

// The name by which such a path opens; all others are given back as they are.
std::string stacItemNamed(const std::string& path);
std::string addressOfStacItem(const std::string& name);  // the URL in it; empty for all other names

// Where a link of a document leads; empty for places in which somebody else's text has no say: it may name what lies on web
// servers, and one on the disk other files there.
std::string linkFrom(const std::string& document, const std::string& link);
std::string readStacDocument(const std::string& address);  // a path or a URL

}  // namespace vexa
