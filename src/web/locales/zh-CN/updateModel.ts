export default {
  verTit: '发现新版本',
  tipTitle: '叮咚，新版本上线啦~',
  currentVersion: '当前版本',
  latestVersion: '最新版本',
  updateTime: '更新日期',
  later: '稍后提醒',
  checkboxLabel: '下次不再提醒(关闭后在版本更新打开提醒)',
  cancel: '忽略当前更新',
  affirm: '立即更新',
} as const;
