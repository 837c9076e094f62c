export default {
  loadFailed: '文件内容加载失败，请重试。',
  saveFailed: '保存失败，修改内容已保留。',
  modified: '未保存修改',
  notUtf8: '此文件不是有效的 UTF-8 文本，保存会损坏其内容，因此仅供查看。',
} as const;
