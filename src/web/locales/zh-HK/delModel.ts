export default {
  tit: '删除文件',
  txt: '请点击“确认删除”四个字，将彻底删除数据，无法恢复',
  handle: '确认删除',
};
