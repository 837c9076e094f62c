/**
 * Supplies texts for the window's frame, its panes and tabs, and for two notices: that the window
 * came back after a crash while terminal commands went on, and that a newer version waits for a
 * restart. The restart text promises a question first if commands or transfers are running.
 */
export default {
  crashed: 'The window crashed and has been opened again',
  crashedDetail: 'Commands in terminals haven’t been interrupted. You see what they have printed last.',
  navigation: 'Main navigation',
  foldPane: 'Hide the side pane',
  unfoldPane: 'Show the side pane',
  moreTabs: 'More tabs',
  minimise: 'Minimize',
  maximise: 'Maximize',
  restore: 'Restore',
  reload: 'Reload',
  buildWaiting: 'This window is still the earlier version',
  buildWaitingDetail:
    'Restart to use the version that you have just started. You are asked first if commands or transfers are running.',
  restartLater: 'Later',
};
