/* Prints once a second how fast the hands are tracked, and where their palms are. Ends on Ctrl-C. */
#include <VeskC/VeskC.h>
#include <signal.h>
#include <stdio.h>

static volatile sig_atomic_t stopped = 0;

static void stop(int number) {
  (void)number;
  stopped = 1;
}

static void print_hands(const VESK_TRACKING_EVENT* frame) {
  uint32_t i;
  printf("%.0f frames per second, %u hands\n", frame->frame_rate, frame->hand_count);
  for (i = 0; i < frame->hand_count; ++i) {
    const VESK_HAND* hand = &frame->hands[i];
    const VESK_VECTOR palm = hand->palm.position;
    printf("  %s palm at x %d, y %d, z %d mm\n", hand->type == eVeskHandType_Left ? "left" : "right",
           (int)palm.x, (int)palm.y, (int)palm.z);
  }
  fflush(stdout);
}

int main(void) {
  VESK_CONNECTION connection;
  VESK_CONNECTION_MESSAGE message;
  int64_t next = 0;
  int mode_chosen = 0;

  signal(SIGINT, stop);
  signal(SIGTERM, stop);
  if (VeskCreateConnection(NULL, &connection) != eVeskRS_Success) return 1;
  VeskOpenConnection(connection);
  puts("Waiting for the tracking service");

  while (!stopped) {
    /* This also connects, the first time and whenever the service comes back. */
    if (VeskPollConnection(connection, 1000, &message) != eVeskRS_Success) continue;
    if (message.type == eVeskEventType_Connection) {
      puts("Connected");
      next = VeskGetNow() + 1000000; /* the first frames don't know their rate yet */
    }
    if (message.type == eVeskEventType_ConnectionLost) puts("The tracking service has gone, waiting for it");
    /* A camera keeps the mode that the last application asked for, which may have been one for headsets. Ask
       once: from then on, another application may need another mode. */
    if (message.type == eVeskEventType_Device && !mode_chosen) {
      VeskSetTrackingMode(connection, eVeskTrackingMode_Desktop);
      mode_chosen = 1;
    }
    if (message.type == eVeskEventType_Tracking && VeskGetNow() >= next) {
      const VESK_TRACKING_EVENT* frame = (const VESK_TRACKING_EVENT*)message.event;
      if (frame->frame_rate > 0) print_hands(frame); /* a camera that has just come tells it a second later */
      next = VeskGetNow() + 1000000;
    }
  }
  VeskDestroyConnection(connection);
  return 0;
}
