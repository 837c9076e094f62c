export default {
  compress: 'Compress',
  uncompress: 'Uncompress',
} as const;
