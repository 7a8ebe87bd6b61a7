# The static FFmpeg, built once a machine and outside the build tree; other options, another directory.
set(cache_directory $ENV{XDG_CACHE_HOME})
if(NOT cache_directory)
  set(cache_directory $ENV{HOME}/.cache)
endif()
set(build_ffmpeg ${CMAKE_CURRENT_SOURCE_DIR}/tools/build_ffmpeg)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${build_ffmpeg})
file(SHA256 ${build_ffmpeg} key)
string(SUBSTRING ${key} 0 12 key)
set(ffmpeg_directory ${cache_directory}/chat_engine/ffmpeg-${key})
add_custom_target(build_ffmpeg COMMAND ${build_ffmpeg} ${ffmpeg_directory} VERBATIM)

add_library(ffmpeg INTERFACE)
add_dependencies(ffmpeg build_ffmpeg)
target_include_directories(ffmpeg SYSTEM INTERFACE ${ffmpeg_directory}/include)
target_link_directories(ffmpeg INTERFACE ${ffmpeg_directory}/lib)
target_link_libraries(ffmpeg INTERFACE
  avformat avcodec swresample avutil
  # Its assembly refers to its own symbols directly, also inside a shared library.
  -Wl,-Bsymbolic Threads::Threads m)
