# The target windows_zip: what a user unpacks.

configure_file(cmake/version.rc.in version.rc @ONLY)
add_library(version_information OBJECT ${CMAKE_BINARY_DIR}/version.rc)
set_target_properties(version_information PROPERTIES COMPILE_OPTIONS "")
target_link_libraries(zurn-velquin PRIVATE $<TARGET_OBJECTS:version_information>)

install(TARGETS zurn-velquin RUNTIME DESTINATION .)
install(DIRECTORY fusion/addin resources ${CMAKE_FIND_ROOT_PATH}/licences DESTINATION . PATTERN __pycache__ EXCLUDE)
install(FILES README.md ARCHITECTURE.md DESTINATION .)
install(FILES fusion/GUESSES.md DESTINATION fusion)  # the README asks whoever has Fusion to check them

set(WINDOWS_ZIP ${CMAKE_BINARY_DIR}/zurn-velquin-windows.zip)
add_custom_target(windows_zip
  COMMAND ${CMAKE_COMMAND} -E rm -rf zurn-velquin
  COMMAND ${CMAKE_COMMAND} --install . --strip --prefix zurn-velquin > install.log
  COMMAND ${CMAKE_COMMAND} -E tar cf ${WINDOWS_ZIP} --format=zip zurn-velquin
  WORKING_DIRECTORY ${CMAKE_BINARY_DIR})
add_dependencies(windows_zip zurn-velquin)
