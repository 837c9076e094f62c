export default {
  table: {
    name: '名称',
    result: '结果',
  },
  total: '共计',
  succeed: '成功',
  error: '失败',
  unit: '个',
  resultTit: '操作结果',
} as const;
