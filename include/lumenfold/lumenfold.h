// All of Lumenfold. Start with LibraryInitialize(0), end with LibraryTerminate().
#pragma once

// Memory, threads, time and text
#include <lumenfold/absent_services.h>
#include <lumenfold/calls.h>
#include <lumenfold/capabilities.h>
#include <lumenfold/errors.h>
#include <lumenfold/globals.h>
#include <lumenfold/memory.h>
#include <lumenfold/os_utilities.h>
#include <lumenfold/startup.h>
#include <lumenfold/system_services.h>
#include <lumenfold/text_utilities.h>
#include <lumenfold/threads.h>
#include <lumenfold/types.h>

// Arithmetic
#include <lumenfold/fixed_math.h>
#include <lumenfold/matrix.h>
#include <lumenfold/wide_math.h>

// Files and components
#include <lumenfold/component_tables.h>
#include <lumenfold/components.h>
#include <lumenfold/file_locators.h>
#include <lumenfold/files.h>
#include <lumenfold/resources.h>

// Media and data handlers
#include <lumenfold/data_handlers.h>
#include <lumenfold/derived_media.h>
#include <lumenfold/media_handlers.h>
#include <lumenfold/media_samples.h>
// Compressed images
#include <lumenfold/base_decompressor.h>
#include <lumenfold/codec_search.h>
#include <lumenfold/color_index_tables.h>
#include <lumenfold/field_merging.h>
#include <lumenfold/graphic_importers.h>
#include <lumenfold/image_codecs.h>
#include <lumenfold/image_descriptions.h>
#include <lumenfold/image_files.h>
#include <lumenfold/image_internals.h>
#include <lumenfold/image_sequences.h>
#include <lumenfold/image_transcoders.h>
#include <lumenfold/image_types.h>
#include <lumenfold/picture_compression.h>
#include <lumenfold/picture_internals.h>
#include <lumenfold/progress_dialog.h>
#include <lumenfold/run_length_codec.h>
#include <lumenfold/screen_alignment.h>
#include <lumenfold/still_images.h>
// Sound
#include <lumenfold/sound_channels.h>
#include <lumenfold/sound_components.h>
#include <lumenfold/sound_converter.h>
#include <lumenfold/sound_files.h>
#include <lumenfold/sound_input.h>
#include <lumenfold/sound_output.h>

// Drawing and the screen
#include <lumenfold/colors.h>
#include <lumenfold/cursors.h>
#include <lumenfold/devices.h>
#include <lumenfold/display.h>
#include <lumenfold/drawing_utilities.h>
#include <lumenfold/geometry.h>
#include <lumenfold/icons.h>
#include <lumenfold/offscreen.h>
#include <lumenfold/pages.h>
#include <lumenfold/palettes.h>
#include <lumenfold/pictures.h>
#include <lumenfold/pixel_maps.h>
#include <lumenfold/ports.h>
#include <lumenfold/regions.h>
#include <lumenfold/shapes.h>
#include <lumenfold/text_drawing.h>
#include <lumenfold/transfers.h>

// The user interface
#include <lumenfold/application_frame.h>
#include <lumenfold/clipboard.h>
#include <lumenfold/compositing.h>
#include <lumenfold/control_components.h>
#include <lumenfold/controls.h>
#include <lumenfold/dialog_utilities.h>
#include <lumenfold/dialogs.h>
#include <lumenfold/effects.h>
#include <lumenfold/events.h>
#include <lumenfold/file_dialogs.h>
#include <lumenfold/lists.h>
#include <lumenfold/menus.h>
#include <lumenfold/movie_presentation.h>
#include <lumenfold/preview_dialogs.h>
#include <lumenfold/settings_panels.h>
#include <lumenfold/sliders.h>
#include <lumenfold/sound_settings.h>
#include <lumenfold/text_edit.h>
#include <lumenfold/tweens.h>
#include <lumenfold/windows.h>
#include <lumenfold/wired_actions.h>

// Movies
#include <lumenfold/atom_containers.h>
#include <lumenfold/media.h>
#include <lumenfold/movie_atoms.h>
#include <lumenfold/movie_clients.h>
#include <lumenfold/movie_controller.h>
#include <lumenfold/movie_display.h>
#include <lumenfold/movie_editing.h>
#include <lumenfold/movie_exchange.h>
#include <lumenfold/movie_files.h>
#include <lumenfold/movie_progress.h>
#include <lumenfold/movie_searches.h>
#include <lumenfold/movie_types.h>
#include <lumenfold/movies.h>
#include <lumenfold/preferences.h>
#include <lumenfold/sample_descriptions.h>
#include <lumenfold/time_bases.h>
#include <lumenfold/track_references.h>
#include <lumenfold/tracks.h>
#include <lumenfold/user_data.h>
