export default {
  table: {
    name: 'Name',
    result: 'Result',
  },
  total: 'Total',
  succeed: 'Succeed',
  error: 'Failed',
  unit: 'Unit',
  resultTit: 'Result tit',
};
