/**
 * Labels the counts in a summary of results, such as succeeded and overwritten.
 */
export default {
  total: 'Total',
  succeed: 'Succeeded',
  changed: 'Overwritten',
  nowAsInFile: 'Now as in the file',
  unit: '',
};
