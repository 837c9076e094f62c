export default {
  table: {
    result: '結果',
  },
  total: '共計',
  succeed: '成功',
  error: '失敗',
  unit: '個',
  resultTit: '操作結果',
};
