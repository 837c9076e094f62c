export default {
  connectNow: '立即连接',
  testConnect: '测试连接',
  cancel: '取消',
  save: '保存',
  login: '确认',
} as const;
