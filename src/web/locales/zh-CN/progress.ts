export default {
  compress: '压缩中',
  uncompress: '解压中',
} as const;
