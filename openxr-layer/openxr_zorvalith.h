/*
 * The OpenXR extensions of the layer XR_APILAYER_ZORVALITH_hand_tracking, for applications that use them.
 * Include openxr/openxr.h first.
 */
#ifndef OPENXR_ZORVALITH_H
#define OPENXR_ZORVALITH_H

#ifdef __cplusplus
extern "C" {
#endif

/* Hands with the elbow: a hand tracker with this joint set has the 26 joints of XR_EXT_hand_tracking and one
 * more. */
#define XR_ZORVALITH_hand_tracking_forearm 1
#define XR_ZORVALITH_hand_tracking_forearm_SPEC_VERSION 1
#define XR_ZORVALITH_HAND_TRACKING_FOREARM_EXTENSION_NAME "XR_ZORVALITH_hand_tracking_forearm"

#define XR_HAND_JOINT_SET_HAND_WITH_FOREARM_ZORVALITH ((XrHandJointSetEXT)1000149000)
#define XR_HAND_FOREARM_JOINT_COUNT_ZORVALITH 27
#define XR_HAND_FOREARM_JOINT_ELBOW_ZORVALITH 26

/* Tells the tracking service what the application is doing, so that it can choose a fitting model. */
#define XR_ZORVALITH_hand_tracking_hints 1
#define XR_ZORVALITH_hand_tracking_hints_SPEC_VERSION 1
#define XR_ZORVALITH_HAND_TRACKING_HINTS_EXTENSION_NAME "XR_ZORVALITH_hand_tracking_hints"

#define XR_TYPE_HAND_TRACKING_HINTS_INFO_ZORVALITH ((XrStructureType)1000150000)
#define XR_HAND_TRACKING_HINTS_MAX_NAME_SIZE_ZORVALITH 256 /* characters of one hint */

typedef struct XrHandTrackingHintsInfoZORVALITH {
  XrStructureType type;
  const void* next;
  uint32_t hintCount;
  const char* const* hints;
} XrHandTrackingHintsInfoZORVALITH;

/* Replaces the hints of the whole application. No hints at all are fine, too. */
typedef XrResult(XRAPI_PTR* PFN_xrSetHandTrackingHintsZORVALITH)(
    const XrHandTrackingHintsInfoZORVALITH* hintsInfo);

#ifdef __cplusplus
}
#endif

#endif
