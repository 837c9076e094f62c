/**
 * Texts for the notice of a new version, in a casual tone.
 */
export default {
  tipTitle: '叮咚，新版本上线啦~',
  latestVersion: '最新版本',
  updateTime: '更新日期',
  later: '稍后提醒',
} as const;
