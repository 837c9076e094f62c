/**
 * Words for result counts; `nowAsInFile` marks an entry that took over the file's content.
 */
export default {
  total: '共計',
  succeed: '成功',
  changed: '被覆蓋',
  nowAsInFile: '已改為檔案中的內容',
  unit: '個',
};
