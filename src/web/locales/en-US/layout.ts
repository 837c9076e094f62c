export default {
  crashed: 'The window crashed and has been opened again',
  crashedDetail: 'Commands in terminals have not been interrupted. You see what they have printed last.',
  navigation: 'Main navigation',
  foldPane: 'Hide the side pane',
  unfoldPane: 'Show the side pane',
  moreTabs: 'More tabs',
  minimise: 'Minimize',
  maximise: 'Maximize',
  restore: 'Restore',
  reload: 'Reload',
} as const;
