export default {
  total: '共計',
  succeed: '成功',
  unit: '個',
};
