# The static FFmpeg that "./run setup" builds: only the decoders, encoders and file formats in use.
set(cache_directory $ENV{XDG_CACHE_HOME})
if(NOT cache_directory)
  set(cache_directory $ENV{HOME}/.cache)
endif()
set(FFMPEG_DIRECTORY ${cache_directory}/chat_engine/ffmpeg CACHE PATH "where ./run setup puts FFmpeg")
if(NOT EXISTS ${FFMPEG_DIRECTORY}/lib/libavcodec.a)
  message(FATAL_ERROR "FFmpeg is missing in ${FFMPEG_DIRECTORY}: start ./run setup")
endif()

add_library(ffmpeg INTERFACE)
target_include_directories(ffmpeg SYSTEM INTERFACE ${FFMPEG_DIRECTORY}/include)
target_link_libraries(ffmpeg INTERFACE
  ${FFMPEG_DIRECTORY}/lib/libavformat.a ${FFMPEG_DIRECTORY}/lib/libavcodec.a
  ${FFMPEG_DIRECTORY}/lib/libswresample.a ${FFMPEG_DIRECTORY}/lib/libavutil.a
  # Its assembly refers to its own symbols directly, also inside a shared library.
  -Wl,-Bsymbolic Threads::Threads m)
