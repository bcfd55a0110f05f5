#include "base/http/curl.h"

#include <dlfcn.h>

namespace http {

namespace {

Result<CurlLibrary> start() {
  void* handle = dlopen("libcurl.so.4", RTLD_NOW | RTLD_LOCAL);
  if (!handle) return Errorf("cannot load the HTTP library: {}", dlerror());
  const char* missing = nullptr;
  const auto load = [&](auto& function, const char* name) {
    function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(dlsym(handle, name));
    if (!function) missing = name;
  };
  CurlLibrary library;
  load(library.easy_cleanup, "curl_easy_cleanup");
  load(library.easy_getinfo, "curl_easy_getinfo");
  load(library.easy_init, "curl_easy_init");
  load(library.easy_pause, "curl_easy_pause");
  load(library.easy_reset, "curl_easy_reset");
  load(library.easy_setopt, "curl_easy_setopt");
  load(library.easy_strerror, "curl_easy_strerror");
  load(library.global_init, "curl_global_init");
  load(library.multi_add_handle, "curl_multi_add_handle");
  load(library.multi_cleanup, "curl_multi_cleanup");
  load(library.multi_info_read, "curl_multi_info_read");
  load(library.multi_init, "curl_multi_init");
  load(library.multi_perform, "curl_multi_perform");
  load(library.multi_poll, "curl_multi_poll");
  load(library.multi_remove_handle, "curl_multi_remove_handle");
  load(library.multi_setopt, "curl_multi_setopt");
  load(library.multi_strerror, "curl_multi_strerror");
  load(library.multi_wakeup, "curl_multi_wakeup");
  load(library.share_cleanup, "curl_share_cleanup");
  load(library.share_init, "curl_share_init");
  load(library.share_setopt, "curl_share_setopt");
  load(library.slist_append, "curl_slist_append");
  load(library.slist_free_all, "curl_slist_free_all");
  if (missing) return Errorf("the HTTP library lacks {}", missing);
  if (const CURLcode code = library.global_init(CURL_GLOBAL_ALL); code != CURLE_OK)
    return Errorf("the HTTP library does not start: {}", library.easy_strerror(code));
  return library;
}

const Result<CurlLibrary>& started() {
  static const auto* const library = new Result<CurlLibrary>(start());
  return *library;
}

}  // namespace

Status LoadCurl() {
  if (!started()) return started().error();
  return {};
}

const CurlLibrary& curl() { return *started(); }

}  // namespace http
