/*
 * Compares whole pages and whole policy values with the expected text, so a change of order,
 * blanks or quoting shows up as a failure. Page and Policy turn short text records into messages,
 * call the function under test and return its string. Page also evens out the number that differs
 * between processes, which lets the expected pages be constants. The policy tests capture the log
 * as well, since a source can be reported there. One test builds its manifest in a loop and limits
 * processor time instead of comparing text.
 */
#include "syncer/app/handlers/element_frame.h"

#include <gtest/gtest.h>
#include <re2/re2.h>

#include <cstdlib>

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "testing/handler_text.h"
#include "testing/log_lines.h"
#include "testing/record.h"

namespace syncer {
namespace {

using proto::handlers::GetElementFrame_Request;

// With "ver=N" for the number that each process has of its own.
std::string Page(const std::string& request, const std::string& config,
                 const std::string& manifest) {
  std::string page = ElementFramePage(
      HandlerMessage<GetElementFrame_Request>(request),
      Record<ElementConfig>(config), Record<ElementResourceManifest>(manifest));
  // Only digits are replaced, so a URL that lost its number, or got something else there, still
  // fails the comparison.
  RE2::GlobalReplace(&page, "ver=[0-9]+", "ver=N");
  return page;
}

std::string Policy(const std::string& request, const std::string& manifest) {
  return ElementFramePolicy(HandlerMessage<GetElementFrame_Request>(request),
                            Record<ElementResourceManifest>(manifest));
}

TEST(ElementFrame, OfTheController) {
  // The manifest's a.js and a.css must not turn up here, as this page has the API scripts only.
  // The loader's URL already has a query, so its number is joined with an ampersand; the other URL
  // gets a question mark.
  EXPECT_EQ(Page("elements_js_url: '/-/element/api/a.js' is_mobile: true "
                 "elements_module_loader_js_url: 'https://x/l.js?a=1'",
                 "", "js_files { name: 'a.js' } css_files { name: 'a.css' }"),
            "<!doctype html><html><head><meta charset='utf-8'></head>"
            "<body class='mobile'>"
            "<script src='https://x/l.js?a=1&ver=N' data-api-module-loader='1'>"
            "</script><script type='systemjs-module' "
            "src='/-/element/api/a.js?ver=N' data-api='1'></script>"
            "</body></html>");
  // With an absolute script URL and no module loader, the script is an ordinary one.
  EXPECT_NE(Page("elements_js_url: 'https://x/-/element/api/a.js'", "", "")
                .find("type='text/javascript'"),
            std::string::npos);
}

TEST(ElementFrame, OfTheView) {
  const std::string request =
      "frame_type: VIEW_FRAME element_config_id: 'E' base_href: 'https://x' "
      "elements_css_url: 'c.css' version_number: 1 ";
  // The request is at version 1, so m1 is left out and the migrations to 2 and 3 are preloaded in
  // rising order. The two of version 2 come out as m2a, m2b although the config lists them the
  // other way round.
  const std::string config =
      "migrations { version_number: 3 js_file { name: 'm3' } } "
      "migrations { version_number: 1 js_file { name: 'm1' } } "
      "migrations { version_number: 2 js_file { name: 'm2b' } } "
      "migrations { version_number: 2 js_file { name: 'm2a' } }";
  // Texts that end an attribute, name a part of the page, or mean something in
  // a regular expression.
  const std::string manifest = R"(
      resources_sequence: 7 js_files { name: 'a.js' }
      css_files { name: 'b.css' } css_files { name: 'a\'$JS_PRELOADS.css' }
      serialized_config_params: '{"a":"\\\\0 \\\\"$BODY_CLASS\'>&#39;"}')";
  // The API's stylesheet gets the number, the element's own files do not. The single quote is
  // escaped because it would end the href; $JS_PRELOADS has to stay plain text and not be filled
  // in.
  const std::string styles =
      "<link rel='stylesheet' href='c.css?ver=N' data-api='1'>"
      "<link rel='stylesheet' href='b.css'>"
      "<link rel='stylesheet' href='a&#39;$JS_PRELOADS.css'>";
  // After parsing, the params hold a backslash before the 0, which in an RE2 rewrite string would
  // stand for the whole match. It must arrive unchanged, as must $BODY_CLASS.
  const std::string body =
      "</head><body class=''><div id='wexa-element-root' "
      R"(data-config-params='{"a":"\\0 \\"$BODY_CLASS&#39;>&#39;"}'></div>)"
      "<div id='wexa-container'></div></body></html>";
  EXPECT_EQ(
      Page(request, config, manifest),
      "<!doctype html><html><head><meta charset='utf-8'>"
      "<base href='https://x/-/element/resource/E/7/'>" +
          styles +
          "<link rel='preload' href='m2a' as='script' crossorigin='anonymous'>"
          "<link rel='preload' href='m2b' as='script' crossorigin='anonymous'>"
          "<link rel='preload' href='m3' as='script' crossorigin='anonymous'>"
          "<link rel='preload' href='a.js' as='script' "
          "crossorigin='anonymous'>" +
          body);
  // A development address replaces the whole base, without id or sequence, and the preloads then
  // lose their crossorigin attribute. The empty config leaves no migrations to preload.
  EXPECT_EQ(Page(request + "dev_base_href: 'https://dev/'", "", manifest),
            "<!doctype html><html><head><meta charset='utf-8'>"
            "<base href='https://dev/'>" +
                styles + "<link rel='preload' href='a.js' as='script'>" + body);
}

// A localized file belongs to a script through the hash in its name: dist/h-fr.js is the French
// form of the script with hash h. The user's languages are tried in their order until one fits,
// else the script itself is preloaded.
TEST(ElementFrame, PreloadsScriptsInTheUsersLanguage) {
  const struct {
    const char* languages;
    const char* file;
  } cases[] = {
      {"", "a.js"},
      {"language_codes: 'pt'", "a.js"},
      {"language_codes: 'fr'", "dist/h-fr.js"},
      {"language_codes: 'fr-BE'", "dist/h-fr-BE.js"},
      // The first one that begins alike.
      {"language_codes: 'fr-CA'", "dist/h-fr.js"},
      {"language_codes: 'de-CH'", "dist/h-de-AT.js"},
      // English is the original.
      {"language_codes: 'en-US' language_codes: 'fr'", "a.js"},
      {"language_codes: 'p' language_codes: 'pt' language_codes: 'de'",
       "dist/h-de-AT.js"},
  };
  for (const auto& c : cases) {
    // The order in the manifest must not matter: de-DE stands before de-AT, yet de-CH gets de-AT,
    // the first by name. The last two entries are traps, one without a language and one whose hash
    // is not that of a.js, so 'pt' finds nothing. The file for 'en' must stay unused too.
    const std::string page =
        Page(std::string("frame_type: VIEW_FRAME ") + c.languages, "",
             "js_files { name: 'a.js' hash: 'h' } "
             "localized_js_files { name: 'dist/h-fr-BE.js' } "
             "localized_js_files { name: 'dist/h-fr.js' } "
             "localized_js_files { name: 'dist/h-en.js' } "
             "localized_js_files { name: 'dist/h-de-DE.js' } "
             "localized_js_files { name: 'dist/h-de-AT.js' } "
             "localized_js_files { name: 'dist/h-.js' } "
             "localized_js_files { name: 'dist/other-pt.js' }");
    std::string file;
    EXPECT_TRUE(RE2::PartialMatch(page, "rel='preload' href='([^']*)'", &file));
    EXPECT_EQ(file, c.file) << c.languages;
  }
}

// All scripts share one hash, so each has 5000 candidates. Comparing every script with every
// candidate would take 25 million steps, which the time limit is there to catch.
TEST(ElementFrame, TakesAnyNumberOfScripts) {
  ElementResourceManifest manifest;
  for (int i = 0; i < 5000; ++i) {
    manifest.add_js_files()->set_hash("h");
    manifest.add_localized_js_files()->set_name("dist/h-" + std::to_string(i) +
                                                ".js");
  }
  const auto request = HandlerMessage<GetElementFrame_Request>(
      "frame_type: VIEW_FRAME language_codes: '4999'");
  // std::clock counts processor time, so waiting for other processes does not use up the half
  // second.
  const std::clock_t start = std::clock();
  std::string page = ElementFramePage(request, ElementConfig(), manifest);
  EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC / 2);
  // GlobalReplace returns how often it replaced, which gives the number of scripts that got the
  // localized file.
  EXPECT_EQ(RE2::GlobalReplace(&page, "href='dist/h-4999.js'", ""), 5000);
}

// The development origins join the connect, font, script and style sources, but not those of
// frames, images, media or workers. The worker sources come out under child-src, and frame-src has
// neither 'self' nor the CDN.
TEST(ElementFrame, PolicyNamesAllSources) {
  setenv("WEXA_ELEMENT_DEVELOPMENT_ORIGINS", "https://d1 wss://d2", 1);
  const LogLines log;
  EXPECT_EQ(
      Policy("element_config_id: 'E' cdn_base_url: 'cdn' extra_domains: 'x' "
             "img_src: 'i1' dev_base_href: 'dev'",
             "resource_domains: 'r' frame_src_domains: 'f1' csp_sources { "
             "connect_srcs: 'c1' connect_srcs: 'c2' font_srcs: 'fo' "
             "frame_srcs: 'f2' img_srcs: 'i2' media_srcs: 'm' "
             "script_srcs: 'sc' style_srcs: 'st' worker_srcs: 'w' }"),
      "default-src 'none'; "
      "connect-src 'self' cdn x r dev  c1 c2  https://d1 wss://d2 ; "
      "font-src 'self' cdn x r dev  fo  https://d1 wss://d2 ; "
      "frame-src f1 f2 ; "
      "img-src 'self' cdn x r dev  data: blob: i1 i2 ; "
      "media-src 'self' cdn x r dev  blob: m ; "
      "script-src 'self' cdn x r dev  sc  https://d1 wss://d2 ; "
      "child-src w ; "
      "style-src 'self' cdn x r dev  'unsafe-inline' st  "
      "https://d1 wss://d2 ; form-action 'none';");
  // Later tests in this process expect policies without these origins. The check above does not
  // end the test when it fails, so this line is still reached.
  unsetenv("WEXA_ELEMENT_DEVELOPMENT_ORIGINS");
  // The old manifest fields are reported but still work: r and f1 are both in the policy above.
  EXPECT_EQ(log.errors(),
            (std::vector<std::string>{
                "Deprecated resource domain 'r' in element config: E",
                "Deprecated frame_src domain 'f1' in element config: E"}));
}

// A semicolon would start a new directive, a comma a new policy, and a line break a new header. A
// source with one of these is dropped whole, not cut, and a list of frame or worker sources that
// ends up empty becomes 'none'. $SCRIPT_SRC is harmless text and must not be filled in.
TEST(ElementFrame, PolicyKeepsItsDirectives) {
  const LogLines log;
  // The blank after 'self' is that of the empty CDN address.
  EXPECT_EQ(Policy("extra_domains: 'a,b' img_src: 'a\\r\\nSet-Cookie: b'",
                   "csp_sources { connect_srcs: 'https://x; script-src *' "
                   "connect_srcs: 'https://$SCRIPT_SRC' "
                   "script_srcs: 'https://y' frame_srcs: 'a;' }"),
            "default-src 'none'; connect-src 'self'   https://$SCRIPT_SRC  ; "
            "font-src 'self'    ; frame-src 'none'; "
            "img-src 'self'   data: blob: ; media-src 'self'   blob: ; "
            "script-src 'self'   https://y  ; child-src 'none'; "
            "style-src 'self'   'unsafe-inline'  ; form-action 'none';");
  // One error for each dropped source: those of extra_domains, img_src, connect_srcs and
  // frame_srcs.
  EXPECT_EQ(log.errors().size(), 4);
}

}  // namespace
}  // namespace syncer
