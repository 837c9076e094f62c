export default {
  verTit: '發現新版本',
  tipTitle: '叮咚，新版本上線啦~',
  currentVersion: '目前版本',
  latestVersion: '最新版本',
  updateTime: '更新日期',
  later: '稍後提醒',
  checkboxLabel: '下次不再提醒(關閉後在版本更新開啟提醒)',
  cancel: '忽略目前更新',
  affirm: '立即更新',
};
