/*
 * Numbers the camera models for VeskC.h, where VESK_DEVICE_INFO carries one as `pid` and
 * VeskDevicePIDToString takes one. Both use a plain uint32_t, so the type also admits numbers that
 * are not listed here.
 */
#ifndef VESKC_DEVICE_PID_H
#define VESKC_DEVICE_PID_H

/* The product ids by which clients tell camera models apart. Part of the public interface: never renumber. */
typedef enum eVeskDevicePID {
  eVeskDevicePID_Alder = 0x0110, /* the KVN */
  eVeskDevicePID_CameraBootloader = 0x0120,
  eVeskDevicePID_Vantor = 0x0130,
  eVeskDevicePID_Grumel = 0x0140,
  eVeskDevicePID_Orphane = 0x0150,
  eVeskDevicePID_Quessa = 0x0160,
  eVeskDevicePID_BriskV2 = 0x0172,
  eVeskDevicePID_BriskV4 = 0x0174,
  eVeskDevicePID_Quillon = 0x0180,
  eVeskDevicePID_Sorrel = 0x0190,
  eVeskDevicePID_TQ880 = 0x01A0,
  eVeskDevicePID_6Wz = 0x01B0,
  eVeskDevicePID_VeskSensor2 = 0x01C0,
  eVeskDevicePID_QVTP = 0x01D0,
  eVeskDevicePID_QVTPEmb = 0x01D1,
  eVeskDevicePID_QVTPV4Emb = 0x01D4,
  eVeskDevicePID_Tillet = 0x01E0,
  eVeskDevicePID_CameraBootProgrammer = 0x01F0,
  eVeskDevicePID_HILRig = 0x0200,
  eVeskDevicePID_LegacyAlder = 0x0210,
  /* The last digit repeats the number in the name: Dev03 is 0x0213, Dev06 is 0x0216. */
  eVeskDevicePID_Dev03Alder = 0x0213,
  eVeskDevicePID_Dev04Alder = 0x0214,
  eVeskDevicePID_Dev05Alder = 0x0215,
  eVeskDevicePID_Dev06Alder = 0x0216
} eVeskDevicePID;

#endif
