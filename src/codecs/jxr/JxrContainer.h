#pragma once

#include "codecs/jxr/JxrStatus.h"

#include <cstddef>
#include <cstdint>

// Reads the file around JPEG XR images: directories of tagged values, little-endian.
//
// The first error stays; all questions then answer a neutral value.
struct JxrContainer;

JxrContainer* jxr_container_create();                         // null without memory
JxrContainer* jxr_container_destroy(JxrContainer* container); // null is accepted
int jxr_container_parse(JxrContainer* container, const uint8_t* data, int32_t length);
int jxr_container_get_error(const JxrContainer* container);
int jxr_container_image_count(JxrContainer* container); // or the error

// An index into kJxrPixelFormats; 80 when there is none.
int jxr_container_pixel_format(JxrContainer* container, int image);
uint32_t jxr_container_width(JxrContainer* container, int image);
uint32_t jxr_container_height(JxrContainer* container, int image);
uint32_t jxr_container_image_offset(JxrContainer* container, int image);
uint32_t jxr_container_image_byte_count(JxrContainer* container, int image);
uint32_t jxr_container_alpha_offset(JxrContainer* container, int image); // 0: no alpha image
uint32_t jxr_container_alpha_byte_count(JxrContainer* container, int image);
uint8_t jxr_container_image_band_presence(JxrContainer* container, int image); // 255: not said
uint8_t jxr_container_alpha_band_presence(JxrContainer* container, int image);
