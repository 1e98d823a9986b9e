// Finds items of STAC catalogs, and follows their links. An item can be opened by a path, or by these names:
//
//     https://host/scene/item.json              an item whose address ends in .json or .geojson
//     StacItemHref+https://host/items/7         an item with any other address
//     scenes.qstac/COLLECTION/ID, or /ID        an item of an API
//     scenes.qstac/scene/item.json              an item of a catalog of files
//
// scenes.qstac is a connection file with the address of the API or catalog: {"url": "https://host/v1"}. It contains no
// secrets. The CredentialManager's token for an address is sent only to that address.
#pragma once

#include <string>

namespace vexa {

// Translates such a path to the name by which the item opens; other paths are returned unchanged.
std::string stacItemNamed(const std::string& path);
std::string addressOfStacItem(const std::string& name);  // the URL in the name of an item; empty for all other names

// The target of a link in a document. Documents may come from strangers, so links can only lead to web servers or, from
// a document on the disk, to other files there. Any other target is returned as empty.
std::string linkFrom(const std::string& document, const std::string& link);
std::string readStacDocument(const std::string& address);  // a path or a URL

}  // namespace vexa
