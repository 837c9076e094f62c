export default {
  table: {
    name: '结果',
    result: 'Result',
  },
  total: '个',
  succeed: 'Succeed',
  error: '失败',
  unit: 'Unit',
  resultTit: 'Result tit',
};
