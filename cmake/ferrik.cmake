# The libraries, tests and program of `ferrik`. Arrows point down only: each folder links those listed for it.
add_library(ferrik_flags INTERFACE)
target_include_directories(ferrik_flags INTERFACE ${CMAKE_SOURCE_DIR})
target_compile_options(ferrik_flags INTERFACE -Wall -Wextra -Werror -Wno-missing-field-initializers
  -fno-strict-aliasing -fstack-protector-strong)
target_compile_definitions(ferrik_flags INTERFACE _FILE_OFFSET_BITS=64)
target_link_libraries(ferrik_flags INTERFACE Threads::Threads)
set(CMAKE_CXX_FLAGS_SANITIZE "-O1 -g1")
if(SANITIZE)
  target_compile_options(ferrik_flags INTERFACE -fsanitize=${SANITIZE} -fno-omit-frame-pointer
    -fno-sanitize-recover=all)
  target_link_options(ferrik_flags INTERFACE -fsanitize=${SANITIZE})
  # A view that is moved past its end touches no memory yet: only the library's own checks see it.
  target_compile_definitions(ferrik_flags INTERFACE _GLIBCXX_ASSERTIONS)
  # g++ 12 reports false positives for these when sanitizers rearrange the code.
  target_compile_options(ferrik_flags INTERFACE -Wno-maybe-uninitialized -Wno-stringop-overflow -Wno-array-bounds
    -Wno-restrict)
endif()

pkg_check_modules(LIBS REQUIRED IMPORTED_TARGET fmt openssl libisal libdeflate libzstd liblzma re2 sqlite3
  gpgme libsodium libselinux yaml-cpp tomlplusplus zlib)
pkg_check_modules(P11 REQUIRED p11-kit-1)   # only its pkcs11.h is used
find_library(BZ2 bz2 REQUIRED)

# What must run before main in every program that starts itself again in a user namespace. An object file: the
# linker would drop it out of a static library, since nothing refers to it.
add_library(userns_constructor OBJECT storage/unshare/constructor.c)
target_link_libraries(userns_constructor PRIVATE ferrik_flags)

# ferrik_folder(NAME LINKS...): the library of a folder, and its test program if it has tests.
function(ferrik_folder name)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${name}/*.cc)
  set(tests ${sources})
  list(FILTER sources EXCLUDE REGEX "_test(ing)?\\.cc$|/ferrik/main\\.cc$")
  list(FILTER tests INCLUDE REGEX "_test(ing)?\\.cc$")
  add_library(${name} STATIC ${sources})
  target_link_libraries(${name} PUBLIC ferrik_flags ${ARGN})
  if(tests)
    add_executable(${name}_test ${tests})
    target_link_libraries(${name}_test PRIVATE ${name} test_main test_server)
    add_test(NAME ${name} COMMAND ${name}_test WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
    set_tests_properties(${name} PROPERTIES TIMEOUT 2400)
    # The tests of what several threads share, again in the build with the thread sanitizer.
    if(SANITIZE STREQUAL thread AND name MATCHES "^(base|storage|image)$")
      add_test(NAME ${name}_threads WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}
        COMMAND ${name}_test --gtest_filter=Pipe.*:Stages.*:CopyBlob.*:Context.*:RwLock.*:Codec.*:Process.*:*Cache*:*Threads*)
      set_tests_properties(${name}_threads PROPERTIES TIMEOUT 2400 LABELS threads)
    endif()
  endif()
endfunction()

find_package(GTest REQUIRED)
add_library(test_main STATIC tests/support/main.cc)
target_link_libraries(test_main PUBLIC base GTest::gtest GTest::gmock)

# The HTTP server that the tests of several folders use.
add_library(test_server STATIC tests/support/http_server.cc)
target_link_libraries(test_server PUBLIC base)

ferrik_folder(base PkgConfig::LIBS ${BZ2} ${CMAKE_DL_LIBS})
ferrik_folder(keylon base)
ferrik_folder(mirkal base)
target_include_directories(mirkal SYSTEM PUBLIC ${P11_INCLUDE_DIRS})
ferrik_folder(storage base)
target_sources(storage_test PRIVATE $<TARGET_OBJECTS:userns_constructor>)
ferrik_folder(image storage mirkal keylon base)

# The registry and the images that the tests of image/ and of the folders above it use.
add_library(test_registry STATIC tests/support/registry.cc tests/support/images.cc)
target_link_libraries(test_registry PUBLIC image test_main test_server)

ferrik_folder(common image)
target_link_libraries(image_test PRIVATE test_registry)
target_link_libraries(common_test PRIVATE test_registry)

ferrik_folder(cmd common)
if(FERRIK_COMMIT)
  target_compile_definitions(cmd PRIVATE FERRIK_COMMIT="${FERRIK_COMMIT}")
endif()

add_executable(ferrik cmd/ferrik/main.cc $<TARGET_OBJECTS:userns_constructor>)
target_link_libraries(ferrik PRIVATE cmd)
add_custom_command(TARGET ferrik POST_BUILD COMMAND ferrik completion bash > ferrik.bash BYPRODUCTS ferrik.bash)

# `cmake --install`. The policy is an example only: what a machine trusts is for its owner to say.
include(GNUInstallDirs)
set(CMAKE_INSTALL_DEFAULT_COMPONENT_NAME ferrik)
install(CODE "set(CMAKE_INSTALL_DO_STRIP ON)")
install(TARGETS ferrik)
install(DIRECTORY man/ DESTINATION ${CMAKE_INSTALL_MANDIR}/man1 FILES_MATCHING PATTERN *.1)
install(DIRECTORY man/ DESTINATION ${CMAKE_INSTALL_MANDIR}/man5 FILES_MATCHING PATTERN *.5)
install(FILES ${CMAKE_BINARY_DIR}/ferrik.bash DESTINATION ${CMAKE_INSTALL_DATADIR}/bash-completion/completions
  RENAME ferrik)
install(FILES examples/policy.json DESTINATION ${CMAKE_INSTALL_DOCDIR}/examples)

# The built program as a user runs it, against real counterparts.
file(GLOB end_to_end CONFIGURE_DEPENDS tests/ferrik/*.cc)
add_executable(end_to_end_test ${end_to_end})
target_link_libraries(end_to_end_test PRIVATE test_registry)
target_compile_definitions(end_to_end_test PRIVATE FERRIK="$<TARGET_FILE:ferrik>" SOURCE="${CMAKE_SOURCE_DIR}")
add_dependencies(end_to_end_test ferrik)
add_test(NAME end_to_end COMMAND end_to_end_test)
set_tests_properties(end_to_end PROPERTIES TIMEOUT 2400 LABELS end-to-end)

# `ninja bench` builds the programs that measure us beside what a user would type: bench/NAME_bench.cc becomes
# build/bench/NAME_bench. They are no part of `all`.
file(GLOB benches CONFIGURE_DEPENDS bench/*_bench.cc)
add_custom_target(bench)
foreach(source ${benches})
  get_filename_component(name ${source} NAME_WE)
  add_executable(${name} EXCLUDE_FROM_ALL ${source})
  target_link_libraries(${name} PRIVATE common test_server)
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bench)
  add_dependencies(bench ${name})
endforeach()
