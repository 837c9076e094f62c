export default {
  tit: '提示',
  message1: '连接成功',
  message2: '测试成功',
  welcome: '输入安全密码',
  forgotten: '忘记密码？',
  forgottenTitle: '不用密码继续',
  forgottenText:
    '保存的密码、密钥和 Agent 记录将无法读取，云账号会退出登录，服务器列表保留。读不出的内容仍留在数据中：以后重新设置同一个密码即可恢复，重新输入的内容会取代它们。',
} as const;
