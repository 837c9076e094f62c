/**
 * Messages about whether a server's host key or certificate is trusted, most of them saying that
 * no connection was made. Fingerprints and reasons come in as named values, which `textOf` passes
 * through `shownName` before they are inserted. `HOST_KEY_CHANGED` needs both `before` and
 * `fingerprint`, while `CERTIFICATE_CHANGED` has just the current `fingerprint`, so the two can't
 * be called alike. `CERTIFICATE_OF_AUTHORITY` is a phrase that describes a certificate, not a
 * sentence about a failure. A placeholder renamed here has to change in all three languages and at
 * the callers.
 */
export const TRUST_TEXTS = {
  TRUST_QUESTION_GONE: ['该询问已失效', 'This question is no longer open', '該詢問已失效'],
  HOST_KEY_UNTRUSTED: [
    '服务器的主机密钥未获信任，连接已拒绝。指纹：{fingerprint}',
    'You haven’t trusted the server’s host key, so nothing was connected. Fingerprint: {fingerprint}',
    '伺服器的主機金鑰未獲信任，連線已拒絕。指紋：{fingerprint}',
  ],
  HOST_KEY_CHANGED: [
    '服务器的主机密钥已改变，连接已拒绝。已知指纹：{before}；当前指纹：{fingerprint}',
    'The server’s host key has changed, so nothing was connected. Known fingerprint: {before}; now: {fingerprint}',
    '伺服器的主機金鑰已改變，連線已拒絕。已知指紋：{before}；目前指紋：{fingerprint}',
  ],
  HOST_KEY_REVOKED: [
    '服务器使用了已吊销的主机密钥，连接已拒绝。',
    'The server uses a host key that was revoked, so nothing was connected.',
    '伺服器使用了已吊銷的主機金鑰，連線已拒絕。',
  ],
  HOST_KEYS_UNREADABLE: [
    '无法读取已知主机密钥，连接已拒绝：{reason}',
    'The known host keys can’t be read, so nothing was connected: {reason}',
    '無法讀取已知主機金鑰，連線已拒絕：{reason}',
  ],
  CERTIFICATE_UNTRUSTED: [
    '服务器的证书不受信任，已停止连接',
    'The server’s certificate isn’t trusted, so nothing was connected',
    '伺服器的證書不受信任，已停止連線',
  ],
  CERTIFICATE_EXPIRED: [
    '服务器的证书已过期，已停止连接',
    'The server’s certificate has expired, so nothing was connected',
    '伺服器的證書已過期，已停止連線',
  ],
  CERTIFICATE_CHANGED: [
    '服务器的证书已改变，连接已拒绝。当前指纹：{fingerprint}',
    'The server’s certificate has changed, so nothing was connected. Fingerprint now: {fingerprint}',
    '伺服器的證書已改變，連線已拒絕。目前指紋：{fingerprint}',
  ],
  CERTIFICATE_OF_AUTHORITY: [
    '由权威机构签发的证书',
    'A certificate signed by an authority',
    '由權威機構簽發的證書',
  ],
  KNOWN_SERVERS_UNREADABLE: [
    '无法读取已信任的服务器，连接已拒绝：{reason}',
    'The trusted servers can’t be read, so nothing was connected: {reason}',
    '無法讀取已信任的伺服器，連線已拒絕：{reason}',
  ],
  UNENCRYPTED_REFUSED: [
    '未同意以明文发送密码，已停止连接',
    'You didn’t agree to send the password unencrypted, so nothing was connected',
    '未同意以明文傳送密碼，已停止連線',
  ],
} as const;
