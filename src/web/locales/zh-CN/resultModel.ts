export default {
  total: '共计',
  succeed: '成功',
  unit: '个',
} as const;
