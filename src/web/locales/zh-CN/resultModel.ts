export default {
  table: {
    result: '结果',
  },
  total: '共计',
  succeed: '成功',
  error: '失败',
  unit: '个',
  resultTit: '操作结果',
} as const;
