/**
 * Texts for closing, connection results and unlocking. `forgottenText` states what is lost without
 * the security password and that setting the same one again brings back what couldn't be read.
 */
export default {
  tit: '关闭窗口',
  message1: '连接成功',
  message2: '测试成功',
  forgotten: '忘记安全密码？',
  forgottenTitle: '不用安全密码继续？',
  forgottenText:
    '保存的密码、密钥和 Agent 记录将无法读取，云账号会退出登录，服务器列表保留。重新登录并同步后，云端已有的密码和密钥会恢复。读不出的内容仍留在数据中：以后重新设置同一个密码即可恢复，重新输入的内容会取代它们。',
  unlock: '解锁',
  goOnWithout: '不用安全密码继续',
} as const;
