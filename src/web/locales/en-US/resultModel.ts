export default {
  table: {
    name: 'Name',
    result: 'Result',
  },
  total: 'Total',
  succeed: 'Succeeded',
  error: 'Failed',
  unit: '',
  resultTit: 'Result',
};
