// Image configurations: what an image runs, and how its layers came to be. ImageConfig is the OCI form, which
// the rest of the tool works with; the Schema2 records are Docker's, older and with more members. Both forms
// share their main members, so one document can be read as either.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/digest.h"
#include "base/json.h"
#include "base/time.h"

namespace manifest {

using StringSet = std::map<std::string, json::Empty>;

// ---- OCI ----

struct ContainerConfig {
  std::string User;
  // Only the keys of a StringSet carry information, here ports such as "80/tcp"; in JSON each
  // value is an empty object.
  StringSet ExposedPorts;
  std::vector<std::string> Env;
  // The process started is Entrypoint followed by Cmd, so with ["sh"] and ["-c", "ls"] it is "sh
  // -c ls".
  std::vector<std::string> Entrypoint;
  std::vector<std::string> Cmd;
  StringSet Volumes;
  std::string WorkingDir;
  std::map<std::string, std::string> Labels;
  std::string StopSignal;
  bool ArgsEscaped = false;

  static constexpr auto JsonFields() {
    using T = ContainerConfig;
    // Every field is left out when empty, so a default ContainerConfig has no members in JSON.
    return std::tuple(Field("User", &T::User, OmitEmpty), Field("ExposedPorts", &T::ExposedPorts, OmitEmpty),
                      Field("Env", &T::Env, OmitEmpty), Field("Entrypoint", &T::Entrypoint, OmitEmpty),
                      Field("Cmd", &T::Cmd, OmitEmpty), Field("Volumes", &T::Volumes, OmitEmpty),
                      Field("WorkingDir", &T::WorkingDir, OmitEmpty), Field("Labels", &T::Labels, OmitEmpty),
                      Field("StopSignal", &T::StopSignal, OmitEmpty),
                      Field("ArgsEscaped", &T::ArgsEscaped, OmitEmpty));
  }
};

struct RootFS {
  std::string Type;
  // The order matters: together with the history it tells which step made which layer.
  std::vector<digest::Digest> DiffIDs;  // of the uncompressed layers, base layer first

  static constexpr auto JsonFields() {
    // Both members are written even when empty, unlike in Schema2RootFS, which drops an empty
    // diff_ids.
    return std::tuple(Field("type", &RootFS::Type), Field("diff_ids", &RootFS::DiffIDs));
  }
};

struct History {
  // Optional, so an unknown time differs from the zero time and can be left out.
  std::optional<Time> Created;
  std::string CreatedBy;
  std::string Author;
  std::string Comment;
  // Only steps with false here use up a DiffID. Three steps of which the second is empty go with
  // two DiffIDs, for steps one and three.
  bool EmptyLayer = false;  // the step made no layer

  static constexpr auto JsonFields() {
    using T = History;
    return std::tuple(Field("created", &T::Created, OmitEmpty), Field("created_by", &T::CreatedBy, OmitEmpty),
                      Field("author", &T::Author, OmitEmpty), Field("comment", &T::Comment, OmitEmpty),
                      Field("empty_layer", &T::EmptyLayer, OmitEmpty));
  }
};

struct ImageConfig {
  std::optional<Time> Created;
  std::string Author;
  std::string Architecture;
  std::string OS;
  std::string OSVersion;
  std::vector<std::string> OSFeatures;
  std::string Variant;
  ContainerConfig Config;
  // The type needs its namespace because the member has the same name and hides it inside the
  // struct; History below is the same case.
  manifest::RootFS RootFS;
  std::vector<manifest::History> History;  // oldest step first

  static constexpr auto JsonFields() {
    using T = ImageConfig;
    // Architecture, os, config and rootfs are written even when empty; the rest disappear. The dot
    // in "os.version" is part of the key and does not mean a nested object.
    return std::tuple(Field("created", &T::Created, OmitEmpty), Field("author", &T::Author, OmitEmpty),
                      Field("architecture", &T::Architecture), Field("os", &T::OS),
                      Field("os.version", &T::OSVersion, OmitEmpty),
                      Field("os.features", &T::OSFeatures, OmitEmpty),
                      Field("variant", &T::Variant, OmitEmpty), Field("config", &T::Config),
                      Field("rootfs", &T::RootFS), Field("history", &T::History, OmitEmpty));
  }
};

// ---- Docker ----

// A list of words that older documents also write as a single string.
struct StrSlice : std::vector<std::string> {
  using std::vector<std::string>::vector;
  // Only fields declared as StrSlice get this decoding. Cmd and Entrypoint of the OCI
  // ContainerConfig are plain vectors and do not pass through it.
  Status DecodeJson(std::string_view value);
};

struct Schema2HealthConfig {
  std::vector<std::string> Test;
  // Counted in nanoseconds, so 30 seconds is 30000000000. Zero is treated as not set and left out.
  std::chrono::nanoseconds StartPeriod{}, StartInterval{}, Interval{}, Timeout{};
  int64_t Retries = 0;

  static constexpr auto JsonFields() {
    using T = Schema2HealthConfig;
    return std::tuple(Field("Test", &T::Test, OmitEmpty), Field("StartPeriod", &T::StartPeriod, OmitEmpty),
                      Field("StartInterval", &T::StartInterval, OmitEmpty),
                      Field("Interval", &T::Interval, OmitEmpty), Field("Timeout", &T::Timeout, OmitEmpty),
                      Field("Retries", &T::Retries, OmitEmpty));
  }
};

// What cannot be left out is written as null when it is absent.
struct Schema2Config {
  std::string Hostname, Domainname, User;
  bool AttachStdin = false, AttachStdout = false, AttachStderr = false;
  StringSet ExposedPorts;
  bool Tty = false, OpenStdin = false, StdinOnce = false;
  // Optional because null and an empty list are different texts in JSON. A configuration blob is
  // named by the digest of its bytes, so turning one into the other would give the image a new ID.
  std::optional<std::vector<std::string>> Env;
  std::optional<StrSlice> Cmd;
  // An absent health check is left out altogether, where an absent Env or Cmd still appears as
  // null.
  std::optional<Schema2HealthConfig> Healthcheck;
  bool ArgsEscaped = false;
  std::string Image;
  std::optional<StringSet> Volumes;
  std::string WorkingDir;
  std::optional<StrSlice> Entrypoint;
  bool NetworkDisabled = false;
  std::string MacAddress;
  std::optional<std::vector<std::string>> OnBuild;
  std::optional<std::map<std::string, std::string>> Labels;
  std::string StopSignal;
  // Optional, so a timeout of 0 can be told from none given.
  std::optional<int64_t> StopTimeout;
  // Not optional, so an empty list and an absent one are the same here, and both are left out.
  StrSlice Shell;

  static constexpr auto JsonFields() {
    using T = Schema2Config;
    // Which fields carry OmitEmpty is part of the format: adding or removing one changes the bytes
    // written, and with them the digest of the configuration.
    return std::tuple(
        Field("Hostname", &T::Hostname), Field("Domainname", &T::Domainname), Field("User", &T::User),
        Field("AttachStdin", &T::AttachStdin), Field("AttachStdout", &T::AttachStdout),
        Field("AttachStderr", &T::AttachStderr), Field("ExposedPorts", &T::ExposedPorts, OmitEmpty),
        Field("Tty", &T::Tty), Field("OpenStdin", &T::OpenStdin), Field("StdinOnce", &T::StdinOnce),
        Field("Env", &T::Env), Field("Cmd", &T::Cmd), Field("Healthcheck", &T::Healthcheck, OmitEmpty),
        Field("ArgsEscaped", &T::ArgsEscaped, OmitEmpty), Field("Image", &T::Image),
        Field("Volumes", &T::Volumes), Field("WorkingDir", &T::WorkingDir),
        Field("Entrypoint", &T::Entrypoint), Field("NetworkDisabled", &T::NetworkDisabled, OmitEmpty),
        Field("MacAddress", &T::MacAddress, OmitEmpty), Field("OnBuild", &T::OnBuild),
        Field("Labels", &T::Labels), Field("StopSignal", &T::StopSignal, OmitEmpty),
        Field("StopTimeout", &T::StopTimeout, OmitEmpty), Field("Shell", &T::Shell, OmitEmpty));
  }
};

// The legacy image record, also the content of each history entry of a schema 1 manifest.
struct Schema2V1Image {
  std::string ID, Parent, Comment;
  // Not optional, unlike in ImageConfig: "created" is written even for the zero time.
  Time Created;
  std::string Container;
  // Inside this struct the name means this member, not the OCI type ContainerConfig. It is written
  // even when it holds only defaults.
  Schema2Config ContainerConfig;  // of the container that was committed
  std::string DockerVersion, Author;
  // May be absent, so readers have to test it first, as inspectV1Image does.
  std::optional<Schema2Config> Config;  // for containers of this image
  std::string Architecture, Variant, OS;
  int64_t Size = 0;

  static constexpr auto JsonFields() {
    using T = Schema2V1Image;
    // "Size" is the one key here with a capital letter.
    return std::tuple(
        Field("id", &T::ID, OmitEmpty), Field("parent", &T::Parent, OmitEmpty),
        Field("comment", &T::Comment, OmitEmpty), Field("created", &T::Created),
        Field("container", &T::Container, OmitEmpty), Field("container_config", &T::ContainerConfig),
        Field("docker_version", &T::DockerVersion, OmitEmpty), Field("author", &T::Author, OmitEmpty),
        Field("config", &T::Config, OmitEmpty), Field("architecture", &T::Architecture, OmitEmpty),
        Field("variant", &T::Variant, OmitEmpty), Field("os", &T::OS, OmitEmpty),
        Field("Size", &T::Size, OmitEmpty));
  }
};

struct Schema2RootFS {
  std::string Type;
  std::vector<digest::Digest> DiffIDs;

  static constexpr auto JsonFields() {
    // An image without layers is written with a type and no diff_ids.
    return std::tuple(Field("type", &Schema2RootFS::Type),
                      Field("diff_ids", &Schema2RootFS::DiffIDs, OmitEmpty));
  }
};

struct Schema2History {
  // Always written, where the OCI History can leave the time out.
  Time Created;
  std::string Author, CreatedBy, Comment;
  bool EmptyLayer = false;

  static constexpr auto JsonFields() {
    using T = Schema2History;
    return std::tuple(Field("created", &T::Created), Field("author", &T::Author, OmitEmpty),
                      Field("created_by", &T::CreatedBy, OmitEmpty), Field("comment", &T::Comment, OmitEmpty),
                      Field("empty_layer", &T::EmptyLayer, OmitEmpty));
  }
};

// The configuration blob of a schema 2 image. Its "parent" is the outer one.
struct Schema2Image : Schema2V1Image {
  // Hides the inherited string of the same name: image.Parent is this digest, and the legacy value
  // is reached as image.Schema2V1Image::Parent.
  digest::Digest Parent;
  // Absent is different from present without layers, and only the absent one drops the "rootfs"
  // key.
  std::optional<Schema2RootFS> RootFS;
  std::vector<Schema2History> History;
  std::string OSVersion;
  std::vector<std::string> OSFeatures;

  static constexpr auto JsonFields() {
    using T = Schema2Image;
    // The legacy record's fields are listed through its own JsonFields, so a field added there
    // also appears in this configuration.
    return std::tuple(Embedded<Schema2V1Image>(), Field("parent", &T::Parent, OmitEmpty),
                      Field("rootfs", &T::RootFS, OmitEmpty), Field("history", &T::History, OmitEmpty),
                      Field("os.version", &T::OSVersion, OmitEmpty),
                      Field("os.features", &T::OSFeatures, OmitEmpty));
  }
};

}  // namespace manifest
