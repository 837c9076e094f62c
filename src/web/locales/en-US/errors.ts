/**
 * Holds texts by error code, so each key has to equal its code. findCodeText looks here when a
 * more specific table has no text, and LOCAL_INTERNAL_ERROR is also the general text for four of
 * those tables, so it can't be removed.
 */
export default {
  LOCAL_CALLER_FORBIDDEN: 'Only the main window can do this.',
  LOCAL_REQUEST_INVALID: 'This request isn’t valid. Check what you have entered.',
  LOCAL_DEVICE_STATE_INVALID:
    'device-state.json in the data folder is damaged. It is kept as it is. Move it elsewhere, then restart the program.',
  LOCAL_STATE_WRITE_FAILED: 'This couldn’t be saved. Check the space and permissions on this computer.',
  LOCAL_OPERATION_CANCELED: 'Canceled.',
  LOCAL_INTERNAL_ERROR: 'That didn’t work. Try again.',
  LOCAL_OPERATION_TIMEOUT: 'This took too long. Check that the disk or the network share answers.',
  LOCAL_AGENT_CALLER_INVALID: 'This window is out of date. Open the main window again.',
};
