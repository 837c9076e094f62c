export default {
  table: {
    result: 'Result',
  },
  total: 'Total',
  succeed: 'Succeeded',
  error: 'Failed',
  unit: '',
  resultTit: 'Result',
};
