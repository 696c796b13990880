/*
 * Builds the HTML page of an element's frame and the content security policy that goes with it.
 * Both start from a template with names such as $BASE_HREF, which Expand replaces from a map.
 * ElementFramePage escapes values for attributes, picks localized scripts and lists migrations
 * before filling its template. ElementFramePolicy gathers the allowed origins through Sources,
 * which drops entries that would break the header's syntax. The two functions share no state, so
 * they can be called in either order.
 */
#include "syncer/app/handlers/element_frame.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <map>
#include <sstream>
#include <vector>

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/log.h"

namespace syncer {

using proto::handlers::GetElementFrame_Request;

namespace {

constexpr char kControllerFrame[] =
    "<!doctype html><html><head><meta charset='utf-8'></head>"
    "<body class='$BODY_CLASS'>"
    "<script src='$ELEMENTS_MODULE_LOADER_JS_URL' data-api-module-loader='1'>"
    "</script>"
    "<script type='$ELEMENTS_JS_SCRIPT_TYPE' src='$ELEMENTS_JS_URL' "
    "data-api='1'></script></body></html>";

// The base comes before the links, as it decides where their relative addresses lead. Names may
// touch each other, since the next $ ends the one before.
constexpr char kViewFrame[] =
    "<!doctype html><html><head><meta charset='utf-8'>"
    "<base href='$BASE_HREF'>"
    "<link rel='stylesheet' href='$ELEMENTS_CSS_URL' data-api='1'>"
    "$CSS_FILES$MIGRATIONS$JS_PRELOADS</head><body class='$BODY_CLASS'>"
    "<div id='wexa-element-root' data-config-params='$CONFIG_PARAMS'></div>"
    "<div id='wexa-container'></div></body></html>";

// What no directive names falls back to default-src and is blocked. frame-src and child-src have
// no fixed sources here, so their values must not be empty and come from OrNone.
constexpr char kPolicy[] =
    "default-src 'none'; "
    "connect-src $BASE_DOMAINS $CONNECT_SRC $DEBUG_DOMAINS; "
    "font-src $BASE_DOMAINS $FONT_SRC $DEBUG_DOMAINS; "
    "frame-src $FRAME_SRC; "
    "img-src $BASE_DOMAINS data: blob: $IMG_SRC; "
    "media-src $BASE_DOMAINS blob: $MEDIA_SRC; "
    "script-src $BASE_DOMAINS $SCRIPT_SRC $DEBUG_DOMAINS; "
    "child-src $WORKER_SRC; "
    "style-src $BASE_DOMAINS 'unsafe-inline' $STYLE_SRC $DEBUG_DOMAINS; "
    "form-action 'none';";

using Values = std::map<std::string, std::string>;

// Puts the values in the places of their names. What a value holds is never
// taken for a name.
std::string Expand(const std::string& text, const Values& values) {
  // One pass over the template. Values go straight to the result and are not read again, so a
  // "$FOO" inside a value stays as it is.
  std::string expanded;
  for (size_t i = 0; i < text.size();) {
    if (text[i] != '$') {
      expanded += text[i++];
      continue;
    }
    size_t end = i + 1;
    // A name is made of capitals and underscores: in '$BASE_HREF' it ends at the quote.
    while (end < text.size() && (std::isupper(text[end]) || text[end] == '_')) {
      ++end;
    }
    // A name that is missing from the map throws std::out_of_range, so a new name in a template
    // needs its value in the same change. Values that no name asks for do no harm.
    expanded += values.at(text.substr(i + 1, end - i - 1));
    i = end;
  }
  return expanded;
}

// For an attribute between single quotes. Nothing else is changed: values may
// come escaped already.
std::string Attribute(const std::string& value) {
  // "it's" becomes "it&#39;s". An ampersand stays, or "&amp;" would turn into "&amp;amp;".
  std::string escaped;
  for (const char c : value) {
    if (c == '\'') {
      escaped += "&#39;";
    } else {
      escaped += c;
    }
  }
  return escaped;
}

// With a parameter that is new in each process, so that a browser's cache does
// not outlive an update.
std::string Versioned(const std::string& url) {
  // Set at the first call and kept until the process ends, so all pages of one run share the
  // cached files.
  static const std::string version = std::to_string(timestamp());
  // "a.js" gets "?ver=" and "a.js?x=1" gets "&ver=".
  const char separator = url.find('?') == std::string::npos ? '?' : '&';
  return Attribute(url + separator + "ver=" + version);
}

// The localized files of all scripts. Each is named after the hash of its
// original and a language: "dist/HASH-fr-BE.js".
class LocalizedFiles {
 public:
  explicit LocalizedFiles(const ElementResourceManifest& manifest) {
    constexpr size_t kExtensionSize = 3;
    for (const auto& file : manifest.localized_js_files()) {
      const std::string& name = file.name();
      // The subtraction below is unsigned and would wrap around for a shorter name.
      if (name.size() < kExtensionSize) continue;
      // "dist/HASH-fr-BE.js" is filed under "dist/HASH-fr-BE", so that a language code can be
      // matched to the end.
      names_[name.substr(0, name.size() - kExtensionSize)] = name;
    }
  }

  // The file for the first of the user's languages that there is one for: by
  // its whole name, else by its first two letters. English is the original.
  std::string Select(const proto::elements::StaticResource& js_file,
                     const GetElementFrame_Request& request) const {
    const std::string prefix = "dist/" + js_file.hash() + "-";
    for (const std::string& code : request.language_codes()) {
      if (code.empty()) continue;
      // English ends the search even if languages further down the list have files: for "en", "fr"
      // the original is taken.
      if (code == "en") break;
      const auto exact = names_.find(prefix + code);
      if (exact != names_.end()) return exact->second;
      if (code.size() < 2) continue;
      const std::string language = code.substr(0, 2);
      // "en-GB" comes this far only without a file of its own and then counts as English too.
      if (language == "en") break;
      // The names are sorted, so the first one not below the prefix is the first that has it, if
      // there is one. With files for fr-BE and fr-FR, "fr-CA" gets fr-BE.
      const auto first = names_.lower_bound(prefix + language);
      // Without a match the search ends at the next name in order, which may belong to another
      // language or script.
      if (first != names_.end() &&
          first->first.starts_with(prefix + language)) {
        return first->second;
      }
    }
    return js_file.name();
  }

 private:
  // Must stay an ordered map, as Select searches it by prefix.
  std::map<std::string, std::string> names_;  // by the name without extension
};

std::string Preload(const GetElementFrame_Request& request,
                    const std::string& name) {
  // A browser uses a preloaded script only if the later request has the same crossorigin mode.
  // Otherwise it loads the file twice.
  const bool is_development = !request.dev_base_href().empty();
  return "<link rel='preload' href='" + Attribute(name) + "' as='script'" +
         (is_development ? "" : " crossorigin='anonymous'") + ">";
}

// The scripts that bring data of the request's version up to date.
std::string Migrations(const GetElementFrame_Request& request,
                       const ElementConfig& config) {
  // A request without a version gets no migrations at all, not all of them.
  if (!request.has_version_number()) return "";
  std::vector<std::pair<int, std::string>> migrations;
  for (const auto& migration : config.migrations()) {
    // Only newer ones count: version 3 with migrations 5, 3 and 4 gets 4 and 5.
    if (migration.version_number() > request.version_number()) {
      migrations.emplace_back(migration.version_number(),
                              migration.js_file().name());
    }
  }
  // The config may list them in any order. Pairs sort by version first, then by name.
  std::sort(migrations.begin(), migrations.end());
  std::string text;
  for (const auto& [version, name] : migrations) {
    text += Preload(request, name);
  }
  return text;
}

// Sources of a policy. One that would end its directive or the header, or begin
// another one, is left out.
class Sources {
 public:
  explicit Sources(const std::string& element_config_id)
      : element_config_id_(element_config_id) {}

  Sources& Add(const std::string& source) {
    // A semicolon ends a directive, a comma ends a policy within the header and a line break ends
    // the header itself. The character is taken as unsigned because iscntrl is undefined for
    // negative values.
    const bool is_sound =
        std::none_of(source.begin(), source.end(), [](unsigned char c) {
          return c == ';' || c == ',' || std::iscntrl(c);
        });
    if (is_sound) {
      // The blank behind each source lets the template put one list directly after another.
      text_ += source + " ";
    } else {
      LOG(ERROR) << "Left out a malformed source in the policy of element "
                    "config: "
                 << element_config_id_;
    }
    return *this;
  }

  template <typename List>
  Sources& AddAll(const List& sources) {
    for (const std::string& source : sources) Add(source);
    return *this;
  }

  // 'none' has a meaning only as the single source of its directive, so it is given only when
  // nothing was added.
  std::string OrNone() const { return text_.empty() ? "'none'" : text_; }
  const std::string& text() const { return text_; }

 private:
  const std::string element_config_id_;
  std::string text_;
};

// Where developers serve elements from: the environment's
// WEXA_ELEMENT_DEVELOPMENT_ORIGINS, separated by blanks.
std::vector<std::string> DevelopmentOrigins() {
  const char* setting = std::getenv("WEXA_ELEMENT_DEVELOPMENT_ORIGINS");
  // getenv gives null if the variable is not set, and a string must not be made from null.
  std::istringstream words(setting ? setting : "");
  std::vector<std::string> origins;
  // Reading by words skips repeated blanks, so no origin is empty.
  for (std::string origin; words >> origin;) origins.push_back(origin);
  return origins;
}

}  // namespace

std::string ElementFramePage(const GetElementFrame_Request& request,
                             const ElementConfig& config,
                             const ElementResourceManifest& manifest) {
  std::string css_files;
  for (const auto& file : manifest.css_files()) {
    css_files +=
        "<link rel='stylesheet' href='" + Attribute(file.name()) + "'>";
  }
  // Built once for the page, since it goes through all localized files.
  const LocalizedFiles localized_files(manifest);
  std::string js_preloads;
  for (const auto& file : manifest.js_files()) {
    js_preloads += Preload(request, localized_files.Select(file, request));
  }
  // The base of developers is taken whole. Otherwise the path ends in the config's id and the
  // sequence of its resources, such as "/-/element/resource/ID/7/", so new resources get new
  // addresses. The slash at the end matters: without it relative names would replace the last
  // part.
  const std::string base_href =
      !request.dev_base_href().empty()
          ? request.dev_base_href()
          : request.base_href() + "/-/element/resource/" +
                request.element_config_id() + "/" +
                std::to_string(manifest.resources_sequence()) + "/";
  // A path that starts like this gets the type for SystemJS; a full address does not match and is
  // loaded as a plain script.
  const bool is_served_here =
      request.elements_js_url().starts_with("/-/element/api/");
  const bool is_view =
      request.frame_type() == GetElementFrame_Request::VIEW_FRAME;
  // Both templates get the same map, though the controller's uses only part of it. The style
  // sheets, migrations and preloads are finished tags whose attributes were escaped above, so they
  // go in unchanged.
  return Expand(
      is_view ? kViewFrame : kControllerFrame,
      {{"BODY_CLASS", request.is_mobile() ? "mobile" : ""},
       {"ELEMENTS_CSS_URL", Versioned(request.elements_css_url())},
       {"ELEMENTS_JS_URL", Versioned(request.elements_js_url())},
       {"ELEMENTS_MODULE_LOADER_JS_URL",
        Versioned(request.elements_module_loader_js_url())},
       {"ELEMENTS_JS_SCRIPT_TYPE",
        is_served_here ? "systemjs-module" : "text/javascript"},
       {"BASE_HREF", Attribute(base_href)},
       {"CSS_FILES", css_files},
       {"MIGRATIONS", Migrations(request, config)},
       {"JS_PRELOADS", js_preloads},
       {"CONFIG_PARAMS", Attribute(manifest.serialized_config_params())}});
}

std::string ElementFramePolicy(const GetElementFrame_Request& request,
                               const ElementResourceManifest& manifest) {
  const std::string& id = request.element_config_id();
  // These domains are reported but still work: they join the base sources below, and the frame
  // domains join FRAME_SRC.
  for (const std::string& domain : manifest.resource_domains()) {
    LOG(ERROR) << "Deprecated resource domain '" << domain
               << "' in element config: " << id;
  }
  for (const std::string& domain : manifest.frame_src_domains()) {
    LOG(ERROR) << "Deprecated frame_src domain '" << domain
               << "' in element config: " << id;
  }
  // These sources go into six directives. Scripts, styles and fonts are among them, frames and
  // workers are not.
  Sources base(id);
  base.Add("'self'")
      .Add(request.cdn_base_url())
      .AddAll(request.extra_domains())
      .AddAll(manifest.resource_domains());
  if (!request.dev_base_href().empty()) base.Add(request.dev_base_href());

  const auto& sources = manifest.csp_sources();
  // Each list starts from a new Sources, as one collects whatever is added to it. The text is
  // returned as a copy, because its owner is gone after the return.
  const auto list = [&id](const auto& entries) {
    return Sources(id).AddAll(entries).text();
  };
  return Expand(
      kPolicy,
      {{"BASE_DOMAINS", base.text()},
       {"DEBUG_DOMAINS", list(DevelopmentOrigins())},
       {"CONNECT_SRC", list(sources.connect_srcs())},
       {"FONT_SRC", list(sources.font_srcs())},
       {"FRAME_SRC", Sources(id)
                         .AddAll(manifest.frame_src_domains())
                         .AddAll(sources.frame_srcs())
                         .OrNone()},
       {"IMG_SRC", Sources(id)
                       .AddAll(request.img_src())
                       .AddAll(sources.img_srcs())
                       .text()},
       {"MEDIA_SRC", list(sources.media_srcs())},
       {"SCRIPT_SRC", list(sources.script_srcs())},
       {"STYLE_SRC", list(sources.style_srcs())},
       {"WORKER_SRC", Sources(id).AddAll(sources.worker_srcs()).OrNone()}});
}

}  // namespace syncer
