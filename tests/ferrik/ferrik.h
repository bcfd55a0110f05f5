// The built program, run by a user who has nothing but a home directory and a policy that trusts every image.
#pragma once

#include <string>
#include <vector>

#include "base/process.h"
#include "tests/support/scratch.h"

// An image in the tree, and what is known of it.
inline const std::string kHello = std::string("dir:") + SOURCE "/examples/hello";
inline const std::string kHelloDigest =
    "sha256:4d244e4772d4ccca4134b3e753834b2ec75f07c45c8048a225462ce87ac30053";
inline const std::string kHelloLayer =
    "sha256:402b263d9a3e93f5704fe469c248564cd32aa4d3d137d0f14ec0d7ed97a265b5";

class Ferrik {
 public:
  Ferrik();

  struct Outcome {
    int status;
    std::string out, err;
  };
  Outcome Run(const std::vector<std::string>& arguments, std::string_view input = "") const;
  // The output of a run that must succeed.
  std::string Output(const std::vector<std::string>& arguments, std::string_view input = "") const;
  // "STATUS MESSAGE" of a run that ends with an error.
  std::string Failure(const std::vector<std::string>& arguments, std::string_view input = "") const;

  // For those who start it themselves.
  ProcessCommand Command(const std::vector<std::string>& arguments) const;

  const Scratch home;  // and the working directory
};
