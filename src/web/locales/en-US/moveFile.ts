export default {
  tit: 'Tit',
  subtitle: 'Subtitle',
  path: 'Path',
  pla: 'Pla',
};
