// A local cloud store for tests: a server with the bucket "store" that speaks the S3 protocol.
//
//     TestStore store;
//     store.files["in/a.las"] = "...";    // is "/vsis3/store/in/a.las" for the whole process
#pragma once

#include "platform/core/test_service.h"
#include "platform/raster_store/files.h"

#include <cpl_string.h>
#include <cpl_vsi.h>
#include <cstring>
#include <map>
#include <set>

namespace vexa {

// Uploads, copies and deletions change `files` itself, so a test can check them there, and what it
// puts in is found by the next request.
class TestStore {
public:
    TestStore() {
        // With virtual hosting off, the bucket stays in the path, as in /store/in/a.las, and
        // answer() relies on that when it cuts 7 characters.
        files::setAccess(place, {{"AWS_S3_ENDPOINT", service_.url.substr(7)},
                                 {"AWS_HTTPS", "NO"},
                                 {"AWS_VIRTUAL_HOSTING", "FALSE"},
                                 {"AWS_ACCESS_KEY_ID", "me"},
                                 {"AWS_SECRET_ACCESS_KEY", "secret"}});
    }
    // The options belong to the process and would otherwise still lead to this server after it has
    // gone.
    ~TestStore() { VSIClearPathSpecificOptions(place); }

    static constexpr auto place = "/vsis3/store/";
    std::map<std::string, std::string> files;  // access this only while no one else uses the store
    bool isFull = false;

private:
    std::optional<std::string> answer(const std::string& path, const std::string& request) {
        const size_t question = path.find('?');
        // Cut at the question mark before unescaping, so that an escaped one in a name isn't taken
        // for the start of the query.
        char* const unescaped = CPLUnescapeString(path.substr(0, question).c_str(), nullptr, CPLES_URL);
        // "/store/in/a.las" becomes "in/a.las". A shorter path such as "/store" gives an empty
        // name, which asks for a listing.
        const std::string name = std::string(unescaped).substr(std::min<size_t>(7, std::strlen(unescaped)));
        CPLFree(unescaped);
        if (name.empty()) return listing(question == std::string::npos ? "" : path.substr(question));
        if (request.starts_with("PUT ") && isFull) return std::nullopt;
        if (request.starts_with("PUT ")) {
            // A copy has no content of its own: the name behind this header's 26 characters, up to
            // the end of its line, tells which file to take it from.
            const size_t source = request.find("x-amz-copy-source: /store/");
            std::string content = request.substr(request.find("\r\n\r\n") + 4);
            if (source != std::string::npos)
                content = files[request.substr(source + 26, request.find('\r', source) - source - 26)];
            files[name] = std::move(content);
            return "<CopyObjectResult/>";
        }
        if (request.starts_with("DELETE ")) return files.erase(name), "";
        const auto found = files.find(name);
        return found == files.end() ? std::nullopt : std::optional(found->second);
    }
    std::string listing(const std::string& question) const {
        const size_t at = question.find("prefix=");
        char* const unescaped = CPLUnescapeString(
            at == std::string::npos ? "" : question.substr(at + 7, question.find('&', at) - at - 7).c_str(), nullptr,
            CPLES_URL);
        const std::string prefix = unescaped;
        CPLFree(unescaped);
        std::string xml =
            "<ListBucketResult><Name>store</Name><Prefix>" + prefix + "</Prefix><IsTruncated>false</IsTruncated>";
        std::set<std::string> folders;
        for (const auto& [name, content] : files) {
            if (!name.starts_with(prefix)) continue;
            // With the prefix "in/", "in/b/c.las" counts as the folder "in/b/", which the set
            // keeps once however many files are in it.
            if (const size_t slash = name.find('/', prefix.size()); slash != std::string::npos)
                folders.insert(name.substr(0, slash + 1));
            else
                xml += "<Contents><Key>" + name + "</Key><LastModified>2026-01-01T00:00:00.000Z</LastModified><Size>" +
                       std::to_string(content.size()) + "</Size></Contents>";
        }
        for (const std::string& folder : folders)
            xml += "<CommonPrefixes><Prefix>" + folder + "</Prefix></CommonPrefixes>";
        return xml + "</ListBucketResult>";
    }
    // Declared last, so that it is made after the members that its answers use, and destroyed
    // before them.
    TestService service_{[this](const std::string& path, const std::string& request) { return answer(path, request); }};
};

}  // namespace vexa
