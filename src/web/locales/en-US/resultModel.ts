export default {
  total: 'Total',
  succeed: 'Succeeded',
  unit: '',
};
