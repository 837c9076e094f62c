/**
 * Words for a result count: total, succeeded and overwritten, with `unit` as the Chinese measure
 * word after a number.
 */
export default {
  total: '共计',
  succeed: '成功',
  changed: '被覆盖',
  nowAsInFile: '已改为文件中的内容',
  unit: '个',
} as const;
