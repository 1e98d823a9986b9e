/*
 * Checks with two local services that a bearer token registered for one URL accompanies requests
 * to that service and is left out when a redirect or a direct request goes to the other.
 */
#include <vexa/transfer.h>

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/core/test_service.h"
#include "platform/raster_store/stac/stac_address.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

// A token is sent only to the host that it belongs to. Other hosts are asked without it.
TEST(StacCredentials, GoToTheirOwnHostAlone) {
    std::string seenThere, seenHere;
    // Appends each request, so the checks below cover the redirected and the direct one.
    // `seenHere` keeps just the latest.
    TestService there([&](const std::string&, const std::string& request) { return seenThere += request, "{}"; });
    TestService here([&](const std::string& path, const std::string& request) {
        seenHere = request;
        return path == "/moved" ? "Location: " + there.url + "/moved" : std::string("{}");
    });
    const auto manager = create<ICredentialManager2>(classes::CredentialManager);
    check(manager->Add(Variant("{\"url\": \"" + here.url + "\", \"token\": \"secret\"}")));
    EXPECT_EQ(readStacDocument(here.url + "/item"), "{}");
    EXPECT_NE(seenHere.find("Authorization: Bearer secret\r\n"), std::string::npos);
    EXPECT_EQ(readStacDocument(here.url + "/moved"), "{}");
    EXPECT_EQ(readStacDocument(there.url + "/item"), "{}");
    EXPECT_NE(seenThere.find("GET /moved"), std::string::npos);
    EXPECT_EQ(seenThere.find("secret"), std::string::npos);
    // `readStacDocument` takes no manager, so the token lies in shared state and could affect
    // later tests.
    check(manager->Clear());
}

}  // namespace
}  // namespace vexa
