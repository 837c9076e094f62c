/**
 * Texts for the notice of a new version; `later` puts it off.
 */
export default {
  tipTitle: '叮咚，新版本上線啦~',
  latestVersion: '最新版本',
  updateTime: '更新日期',
  later: '稍後提醒',
};
