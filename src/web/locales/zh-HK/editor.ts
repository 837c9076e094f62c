export default {
  loadFailed: '文件内容加载失败，请重试。',
  saveFailed: '保存失败，修改内容已保留。',
  modified: '未保存修改',
};
