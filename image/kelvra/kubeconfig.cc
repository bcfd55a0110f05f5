/*
 * Turns a list of YAML files into the server address, credentials and TLS settings of one client.
 * loadClientConfig has load read each path into a Configuration and merge the records by name,
 * then follows the current context to one user and one cluster, validates these and copies them
 * into a restConfig. restClientFor makes the base URL and HTTP options from that, and reads the
 * contents of certificate and key files only then. Problems in files and records are collected, so
 * that one error can report several. Credentials and trust settings are copied only for an https
 * server.
 */
#include "image/kelvra/kubeconfig.h"

#include <fcntl.h>

#include <map>

#include "base/environment.h"
#include "base/file.h"
#include "base/limits.h"
#include "base/path.h"
#include "base/text.h"
#include "base/yaml.h"
#include "storage/unshare/unshare.h"

namespace kelvra {

namespace {

// The lowest in rank: KUBERNETES_MASTER replaces it, and the selected cluster's own server
// replaces both.
constexpr char kDefaultServer[] = "http://localhost:8080";

// Each record of a file has a list of its fields, so that records can be merged: a field that is set replaces
// the other one's, an empty one never does.
template <class T>
void mergeField(T& to, const T& from) {
  // A Secret is asked whether it is empty, other types are compared with their default value. For
  // a bool, false therefore counts as not set: an insecure-skip-tls-verify of true in one file
  // cannot be undone by false in a later one.
  if constexpr (std::is_same_v<T, Secret>) {
    if (!from.Empty()) to = from;
  } else {
    if (from != T()) to = from;
  }
}
template <class Record>
void merge(Record& to, const Record& from) {
  // Goes through the member pointers of Fields() and merges field by field. A new member that is
  // not added to its record's Fields() is silently lost here.
  std::apply([&](auto... field) { (mergeField(to.*field, from.*field), ...); }, Record::Fields());
}

// The certificate data is held decoded, while certificate_authority is a path, made absolute by
// load.
struct Cluster {
  std::string origin;  // the file it came from
  std::string server, certificate_authority, certificate_authority_data;
  bool insecure = false;
  static constexpr auto Fields() {
    using T = Cluster;
    return std::tuple(&T::origin, &T::server, &T::certificate_authority, &T::certificate_authority_data,
                      &T::insecure);
  }
};

// As with Cluster, the data fields hold decoded bytes and the others of that name hold paths. What
// must not be logged is kept as a Secret.
struct User {
  std::string origin;
  std::string client_certificate, client_certificate_data, client_key;
  Secret client_key_data, token, password;
  std::string username;
  static constexpr auto Fields() {
    using T = User;
    return std::tuple(&T::origin, &T::client_certificate, &T::client_certificate_data, &T::client_key,
                      &T::client_key_data, &T::token, &T::password, &T::username);
  }
};

// Holds names only. Whether such a cluster or user exists is not checked when the file is read;
// find settles it after the merge.
struct NamedContext {
  std::string cluster, user;
  static constexpr auto Fields() { return std::tuple(&NamedContext::cluster, &NamedContext::user); }
};

// Used for a single file as well as for the merged result of all. The records are keyed by the
// names that the contexts refer to.
struct Configuration {
  std::map<std::string, Cluster> clusters;
  std::map<std::string, User> users;
  std::map<std::string, NamedContext> contexts;
  std::string current_context;
};

// ---- Reading a file ----

Result<std::string> bytes(const YamlValue& mapping, const char* key) {
  // A key that is absent leaves the text empty, which decodes to empty data and so counts as not
  // set.
  std::string text;
  TRY(mapping.Take(key, text));
  return TRY(FromBase64(text), "decoding {}", key);
}

Status read(const YamlValue& mapping, Cluster& cluster) {
  TRY(mapping.Take("server", cluster.server));
  TRY(mapping.Take("certificate-authority", cluster.certificate_authority));
  cluster.certificate_authority_data = TRY(bytes(mapping, "certificate-authority-data"));
  // Read as an optional, so that a file without the key gives false.
  std::optional<bool> insecure;
  TRY(mapping.Take("insecure-skip-tls-verify", insecure));
  cluster.insecure = insecure.value_or(false);
  return {};
}

Status read(const YamlValue& mapping, User& user) {
  TRY(mapping.Take("client-certificate", user.client_certificate));
  user.client_certificate_data = TRY(bytes(mapping, "client-certificate-data"));
  TRY(mapping.Take("client-key", user.client_key));
  user.client_key_data = Secret(TRY(bytes(mapping, "client-key-data")));
  TRY(mapping.Take("token", user.token));
  TRY(mapping.Take("username", user.username));
  return mapping.Take("password", user.password);
}

Status read(const YamlValue& mapping, NamedContext& context) {
  TRY(mapping.Take("cluster", context.cluster));
  return mapping.Take("user", context.user);
}

// Under KINDs, a list of {name: N, KIND: record}; the last one of a name counts.
template <class Record>
Status readList(const YamlValue& file, const std::string& kind, std::map<std::string, Record>& to) {
  const YamlValue list = TRY(file.Member(kind + "s"));
  for (const YamlValue& entry : TRY(list.List())) {
    std::string name;
    TRY(entry.Take("name", name));
    Record record;
    TRY(read(TRY(entry.Member(kind)), record));
    // Within one file a repeated name replaces the whole earlier record. Only records of different
    // files are merged field by field.
    to[name] = std::move(record);
  }
  return {};
}

Result<Configuration> loadFromFile(const std::string& path) {
  // The size limit keeps a huge file from being read whole. A failure of ReadFile is passed on as
  // it is, because load has to recognize a file that does not exist.
  const Result<YamlValue> file = YamlValue::Parse(TRY(ReadFile(path, limits::kConfigurationFile)));
  // The parser's own words may quote the content, which may be a secret.
  if (!file)
    return Errorf("line {}: not what a kubeconfig file has there", file.error().As<YamlError>()->line);
  Configuration configuration;
  TRY(readList(*file, "cluster", configuration.clusters));
  TRY(readList(*file, "user", configuration.users));
  TRY(readList(*file, "context", configuration.contexts));
  TRY(file->Take("current-context", configuration.current_context));
  // Relative paths in a record are later resolved against the directory of its origin.
  for (auto& [name, cluster] : configuration.clusters) cluster.origin = path;
  for (auto& [name, user] : configuration.users) user.origin = path;
  return configuration;
}

// ---- All files ----

Error aggregate(const std::vector<Error>& errors) { return JoinErrors("[", ", ", "]", errors); }

// Rewrites the paths in place. With an origin of /home/me/.kube/config, ca.pem becomes
// /home/me/.kube/ca.pem; empty and absolute paths stay as they are.
Status resolve(const std::string& origin, std::initializer_list<std::string*> paths) {
  for (std::string* file : paths) {
    if (file->empty() || file->starts_with('/')) continue;
    const std::string base = TRY(path::Absolute(path::Dir(origin)),
                                 "Could not determine the absolute path of config file {}", origin);
    *file = path::Join(base, *file);
  }
  return {};
}

// Goes on after a file that fails, to report the errors of all files together, but then returns no
// configuration at all.
Result<Configuration> load(const std::vector<std::string>& paths) {
  Configuration all;
  std::vector<Error> errors;
  for (const std::string& path : paths) {
    // A list split at colons can have empty parts, which name no file.
    if (path.empty()) continue;
    const auto one = loadFromFile(path);
    if (!one) {
      if (!IsNotExist(one.error()))
        errors.push_back(Errorf("loading config file {}: {}", Quote(path), Wrap(one.error())));
      continue;
    }
    // The first file that sets a current context wins, whereas in the records below a later file's
    // fields win.
    if (all.current_context.empty()) all.current_context = one->current_context;
    for (const auto& [name, cluster] : one->clusters) merge(all.clusters[name], cluster);
    for (const auto& [name, user] : one->users) merge(all.users[name], user);
    for (const auto& [name, context] : one->contexts) merge(all.contexts[name], context);
  }
  // Runs after the merge, over all records and not just the selected ones. It stops at the first
  // path that cannot be resolved and adds that one error to those of the files.
  const auto resolveAll = [&all]() -> Status {
    for (auto& [name, cluster] : all.clusters) TRY(resolve(cluster.origin, {&cluster.certificate_authority}));
    for (auto& [name, user] : all.users)
      TRY(resolve(user.origin, {&user.client_certificate, &user.client_key}));
    return {};
  };
  if (const Status resolved = resolveAll(); !resolved) errors.push_back(resolved.error());
  if (!errors.empty()) return aggregate(errors);
  return all;
}

// ---- What is selected ----

template <class Record>
Record find(const std::map<std::string, Record>& records, const std::string& name) {
  const auto found = records.find(name);
  return found == records.end() ? Record() : found->second;
}

std::vector<Error> validateUser(const std::string& name, const User& user) {
  std::vector<Error> errors;
  // Opens the file just to see whether that works; the descriptor is closed again at once. The
  // content is read later, by restClientFor.
  const auto unreadable = [&](const char* what, const std::string& path) {
    if (path.empty()) return;
    if (const auto file = Open(path, O_RDONLY); !file)
      errors.push_back(Errorf("unable to read {} {} for {} due to {}", what, path, name, Wrap(file.error())));
  };
  const bool certificate_file = !user.client_certificate.empty();
  const bool key_file = !user.client_key.empty(), key_data = !user.client_key_data.Empty();
  // A key without a certificate is not examined, and loadClientConfig does not copy it either.
  if (certificate_file || !user.client_certificate_data.empty()) {
    if (certificate_file && !user.client_certificate_data.empty()) {
      errors.push_back(
          Errorf("client-cert-data and client-cert are both specified for {}. client-cert-data will override",
                 name));
    }
    if (key_file && key_data) {
      errors.push_back(Errorf(
          "client-key-data and client-key are both specified for {}; client-key-data will override", name));
    }
    if (!key_file && !key_data) {
      errors.push_back(
          Errorf("client-key-data or client-key must be specified for {} to use the clientCert "
                 "authentication method",
                 name));
    }
    unreadable("client-cert", user.client_certificate);
    unreadable("client-key", user.client_key);
  }
  // Either a username or a password is enough to count as basic authentication, so a token with
  // just a username is refused too.
  if (!user.token.Empty() && (!user.username.empty() || !user.password.Empty())) {
    errors.push_back(Errorf(
        "more than one authentication method found for {}; found [token basicAuth], only one is allowed",
        name));
  }
  return errors;
}

std::vector<Error> validateCluster(const std::string& name, const Cluster& cluster) {
  std::vector<Error> errors;
  const std::string& file = cluster.certificate_authority;
  if (!file.empty() && !cluster.certificate_authority_data.empty()) {
    errors.push_back(
        Errorf("certificate-authority-data and certificate-authority are both specified for {}. "
               "certificate-authority-data will override",
               name));
  }
  // An empty Fd stands for success when no file is named, so that only a failed Open adds an
  // error.
  if (const auto opened = file.empty() ? Fd() : Open(file, O_RDONLY); !opened)
    errors.push_back(
        Errorf("unable to read certificate-authority {} for {} due to {}", file, name, Wrap(opened.error())));
  return errors;
}

// The address of a server as users write it: a URL, or host and port, which then count as TLS when that was
// set up.
Result<Url> serverURL(const restConfig& config) {
  const auto url = Url::Parse(config.Host);
  // Both parts are needed, as a host and port may also parse as a URL, with the host taken for the
  // scheme.
  if (url && !url->scheme.empty() && !url->host.empty()) return *url;
  const bool tls = config.HasCA() || config.HasCertAuth() || config.Insecure;
  const Url completed = TRY(Url::Parse((tls ? "https://" : "http://") + config.Host));
  // An address without a scheme may end in a slash but have no further path: k.test:6443/ passes,
  // k.test:6443/api does not.
  if (!completed.path.empty() && completed.path != "/")
    return Errorf("host must be a URL or a host:port pair: {}", Quote(config.Host));
  return completed;
}

// Data given inline wins over the file, which is then not read. With neither, the result is empty.
Result<std::string> dataOrFile(const std::string& data, const std::string& file) {
  if (!data.empty() || file.empty()) return data;
  return ReadFile(file, limits::kCertificates);
}

}  // namespace

std::vector<std::string> kubeconfigPaths() {
  if (const std::string paths = Getenv("KUBECONFIG"); !paths.empty()) return Split(paths, ":");
  if (const auto home = storage::unshare::HomeDir()) return {path::Join(*home, ".kube/config")};
  return {};
}

// A secret that is set is shown as a fixed mask and one that is not as "none", so the log still
// tells which credentials were in use. The address is redacted as well, since a URL can carry a
// password.
std::string restConfig::Describe() const {
  const auto masked = [](const Secret& secret) { return secret.Empty() ? "none" : "--- REDACTED ---"; };
  return fmt::format(
      "host {}, user {}, password {}, token {}, CA file {}, certificate file {}, key file {}, key data {}, "
      "insecure {}",
      Quote(RedactUrl(Host)), Quote(Username), masked(Password), masked(BearerToken), Quote(CAFile),
      Quote(CertFile), Quote(KeyFile), masked(KeyData), Insecure);
}

Result<restConfig> loadClientConfig(const std::vector<std::string>& paths) {
  const Configuration all = TRY(load(paths));
  const NamedContext context = find(all.contexts, all.current_context);
  const User user = find(all.users, context.user);
  Cluster cluster{.server = kDefaultServer};
  // Goes through merge so that an empty variable leaves the default in place.
  if (const char* server = getenv("KUBERNETES_MASTER")) merge(cluster, Cluster{.server = server});
  merge(cluster, find(all.clusters, context.cluster));

  // Only the selected user and cluster are validated. A contradiction in another record of the
  // files does no harm.
  std::vector<Error> problems = validateUser(context.user, user);
  for (Error& problem : validateCluster(context.cluster, cluster)) problems.push_back(std::move(problem));
  if (!problems.empty()) return Errorf("invalid configuration: {}", Wrap(aggregate(problems)));

  restConfig config;
  config.Host = cluster.server;
  if (auto url = Url::Parse(cluster.server); url && url->path.size() > 1) {
    url->query.clear(), url->fragment.clear();
    config.Host = url->String();
  }
  // Credentials and trust matter under TLS only: in the clear nothing is sent that others must not see.
  const auto url = serverURL(config);
  // An address that makes no sense is no error yet: restClientFor calls serverURL again and
  // reports it.
  if (!url || url->scheme != "https") return config;
  config.BearerToken = user.token;
  // Certificate and key are copied together, and validateUser has made sure that a certificate
  // comes with a key.
  if (!user.client_certificate.empty() || !user.client_certificate_data.empty()) {
    config.CertFile = user.client_certificate, config.CertData = user.client_certificate_data;
    config.KeyFile = user.client_key, config.KeyData = user.client_key_data;
  }
  config.Username = user.username, config.Password = user.password;
  config.CAFile = cluster.certificate_authority, config.CAData = cluster.certificate_authority_data;
  config.Insecure = cluster.insecure;
  return config;
}

Result<restClient> restClientFor(const restConfig& config) {
  restClient client{.base = TRY(serverURL(config))};
  // Without TLS settings of its own, the client keeps the default options.
  if (!config.HasCA() && !config.HasCertAuth() && !config.Insecure) return client;
  if (config.HasCA() && config.Insecure)
    return Errorf("specifying a root certificates file with the insecure flag is not allowed");
  const std::string roots = TRY(dataOrFile(config.CAData, config.CAFile));
  const std::string certificate = TRY(dataOrFile(config.CertData, config.CertFile));
  const Secret key(TRY(dataOrFile(config.KeyData.Reveal(), config.KeyFile)));
  http::TlsConfig& tls = client.options.tls;
  tls.skip_verify = config.Insecure;
  // A cluster with its own roots is checked against these alone, not the system's in addition.
  if (!roots.empty()) {
    tls.system_roots = false;
    tls.AddRoots(roots);
  }
  if (!certificate.empty()) TRY(tls.AddKeyPair(certificate, key));
  // Any value that is not empty turns HTTP/2 off, even "0".
  client.options.version = Getenv("DISABLE_HTTP2").empty() ? http::Version::k2 : http::Version::k1;
  return client;
}

}  // namespace kelvra
