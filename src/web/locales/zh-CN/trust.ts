/**
 * Texts for confirming a server's identity, and the form that sets which values the trust texts
 * take. `{what}` stands directly against the Chinese words, without spaces, so its value should be
 * a bare noun such as “密钥” or “证书”. `changed` and `unknown` both promise that the server has
 * received no login details; this holds only while the check comes before the login.
 * `unencrypted.hint` likewise promises a single question for each server.
 */
export default {
  server: '服务器',
  key: '密钥',
  type: '密钥类型',
  fingerprint: 'SHA-256 指纹',
  unknown: {
    title: '首次连接，请确认服务器身份',
    text: '本机第一次连接 {server}。服务器用下面的指纹证明自己的身份，请与管理员或云服务商控制台给出的指纹核对；两者一致，就没有人冒充它。',
    hint: '尚未向它发送任何登录信息。无法核对时，只在信任当前网络的情况下继续。',
    command: '在服务器上运行此命令可查看指纹：',
    trust: '信任并连接',
    refuse: '不连接',
  },
  changed: {
    title: '服务器{what}已改变，连接已停止',
    text: '{server} 出示的{what}与以前不同。它可能重装过系统或更换过{what}，也可能有人正在冒充它，想截取密码。它没有收到任何登录信息。',
    hint: '请先向服务器管理员确认{what}是否更换过，确认之前不要移除旧{what}。',
    known: '以前的指纹',
    offered: '现在的指纹',
    remove: '{what}确实换过…',
  },
  remove: {
    title: '移除旧{what}？',
    text: '移除后，下次连接 {server} 时会显示新{what}并重新询问。只有确认服务器换过{what}时才移除。',
    confirm: '移除旧{what}',
    done: '旧{what}已移除，请重新连接。',
  },
  certificate: {
    holder: '证书颁发给',
    issuer: '颁发者',
    until: '有效期至',
    title: '请确认服务器的证书',
    unknown:
      '没有权威机构为 {server} 的证书担保：可能是服务器自己签发的，也可能有人在冒充它。请与管理员或服务商给出的指纹核对。',
    type: '证书',
  },
  unencrypted: {
    title: '以明文发送密码？',
    text: '与 {server} 的连接没有加密：途中的任何人（例如同一 Wi-Fi 中的其他人）都能读到密码和所有文件。',
    hint: '如果服务器支持 TLS，请改为在连接设置中选择加密方式。每台服务器只询问一次。',
    trust: '以明文发送',
  },
} as const;
